/*
 * Holds the rows for what happens beside setting up and clearing a call: notifications,
 * facilities, restart messages that arrive on a call, and suspending and resuming. Where an input
 * has both a conditional row and a plain one for the same state, the conditional one stands first
 * and the plain one is the fallback. The actions serve mainly for refusals, which carry a cause of
 * their own instead of the elements that came with the input.
 */
#include "IsdnQ931/Transitions.h"

namespace JxTech::Q931
{

namespace
{

// The parameter of Suspend Confirm and Resume Confirm.
constexpr int nDONE = 0;
constexpr int nREJECTED = 1;
// Reported when T319 or T318 expires, whereas nREJECTED needs a reject message from the peer.
constexpr int nNO_ANSWER = 2;

// Without facility services the two directions differ: a request of the service is swallowed by
// the row that follows, while a FACILITY from the peer is reported as not implemented.
bool HasFacilities(const CIsdnStep& rStep)
{
    return rStep.GetInfo().m_bFacilityServices;
}

// On other lines a request to suspend or resume fits no row of this table, and a RESUME that
// arrives in N0 goes to RefuseResume.
bool IsDss1Bri(const CIsdnStep& rStep)
{
    return rStep.GetInfo().m_eSwitchType == eSWITCH_DSS1_BRI;
}

void NotImplemented(CIsdnStep& rStep)
{
    rStep.ReportMessageNotImplemented();
}

void RefuseRestart(CIsdnStep& rStep)
{
    rStep.SendStatus(rStep.Cause(eISDN_CAUSE_WRONG_OR_UNKNOWN_MESSAGE));
}

// The row names no next state, so the call stays active in N10 after the refusal.
void RefuseSuspend(CIsdnStep& rStep)
{
    rStep.Send(eISDN_MSG_SUSPEND_REJECT, rStep.Cause(eISDN_CAUSE_UNKNOWN_MESSAGE));
}

void RefuseResume(CIsdnStep& rStep)
{
    rStep.SendRelease(rStep.Cause(eISDN_CAUSE_INVALID_CALL_REFERENCE));
}

// Runs after the row's indication, so the service learns of nNO_ANSWER before the RELEASE goes
// out.
void GiveUpResume(CIsdnStep& rStep)
{
    rStep.SendRelease(rStep.ExpiryCause(T318));
}

constexpr CTransition aSERVICES[] = {
    On(eISDN_NOTIFY_REQUEST).In(U10, N10, N15).If(Not<IsQsig>).Send(eISDN_MSG_NOTIFY),
    On(eISDN_NOTIFY_REQUEST).In(N0),
    On(eISDN_MSG_NOTIFY).In(U10, U11, U15).If(IsQsig).Do(NotImplemented),
    On(eISDN_MSG_NOTIFY).In(U10, U11, U15, N10).Up(eISDN_NOTIFY_INDICATION),
    On(eISDN_MSG_NOTIFY),

    On(eISDN_FACILITY_REQUEST).If(HasFacilities).Send(eISDN_MSG_FACILITY),
    On(eISDN_FACILITY_REQUEST),
    On(eISDN_MSG_FACILITY).If(HasFacilities).Up(eISDN_FACILITY_INDICATION),
    On(eISDN_MSG_FACILITY).Do(NotImplemented),

    On(eISDN_MSG_USER_INFORMATION).Do(NotImplemented),
    On(eISDN_MSG_RESTART).Do(RefuseRestart),
    On(eISDN_MSG_RESTART_ACKNOWLEDGE).Do(RefuseRestart),

    // A terminal parks its call, and takes it up again.
    On(eISDN_SUSPEND_REQUEST).In(U10).If(IsDss1Bri).Send(eISDN_MSG_SUSPEND).Start(T319).To(U15),
    On(eISDN_MSG_SUSPEND_ACKNOWLEDGE).In(U15).Up(eISDN_SUSPEND_CONFIRM, nDONE).To(U0),
    On(eISDN_MSG_SUSPEND_REJECT).In(U15).Stop(T319).Up(eISDN_SUSPEND_CONFIRM, nREJECTED).To(U10),
    On(T319).In(U15).Up(eISDN_SUSPEND_CONFIRM, nNO_ANSWER).To(U10),

    On(eISDN_RESUME_REQUEST).In(U0).If(IsDss1Bri).Send(eISDN_MSG_RESUME).Start(T318).To(U17),
    On(eISDN_MSG_RESUME_ACKNOWLEDGE).In(U17).Stop(T318).Up(eISDN_RESUME_CONFIRM, nDONE).To(U10),
    On(eISDN_MSG_RESUME_REJECT).In(U17).Up(eISDN_RESUME_CONFIRM, nREJECTED).To(U0),
    On(T318).In(U17).Up(eISDN_RESUME_CONFIRM, nNO_ANSWER).Do(GiveUpResume),

    // The network's part in that.
    On(eISDN_MSG_SUSPEND).In(N10).Do(RefuseSuspend),
    On(eISDN_SUSPEND_RESPONSE).In(N15).Send(eISDN_MSG_SUSPEND_ACKNOWLEDGE).To(N0),
    On(eISDN_SUSPEND_REJECT_REQUEST).In(N15).Send(eISDN_MSG_SUSPEND_REJECT).To(N10),

    On(eISDN_MSG_RESUME).In(N0).If(IsDss1Bri).Up(eISDN_RESUME_INDICATION).To(N17),
    On(eISDN_MSG_RESUME).In(N0).Do(RefuseResume),
    On(eISDN_RESUME_RESPONSE).In(N17).Stop(T307).Send(eISDN_MSG_RESUME_ACKNOWLEDGE).To(N10),
    On(eISDN_RESUME_REJECT_REQUEST).In(N17).Send(eISDN_MSG_RESUME_REJECT).To(N0),
    On(eISDN_REJECT_REQUEST).In(N17).Send(eISDN_MSG_RESUME_REJECT).To(N0),
};

} // namespace

// To trace a suspension: the request in U10 sends SUSPEND, starts T319 and leads to U15. An
// acknowledgement then confirms with 0 and ends in U0, a reject confirms with 1, and an expiry
// with 2, the last two both returning to U10.
const TTransitions g_services = aSERVICES;

} // namespace JxTech::Q931
