#include "IsdnQ931/Transitions.h"

namespace JxTech::Q931
{

namespace
{

// The service holds CALL PROCEEDING back, and clears with DISCONNECT all the same.
bool DelaysProceeding(const CIsdnStep& rStep)
{
    return rStep.GetInfo().m_bCallProceedingDelay;
}

// Only the terminal can bring its link back, and a DISCONNECT would wait for that.
bool IsTerminalAway(const CIsdnStep& rStep)
{
    return rStep.GetInfo().IsMultipoint() && rStep.IsRunning(T309);
}

void EndWithoutTerminal(CIsdnStep& rStep)
{
    rStep.End(eISDN_RELEASE_INDICATION, rStep.m_rIes);
}

CIsdnIes SetLocalLocation(const CIsdnStep& rStep, CIsdnIes causes)
{
    for (CIsdnIeCause* pCause : causes.GetIes<CIsdnIeCause>())
    {
        pCause->m_eLocation = rStep.GetInfo().m_eLocation;
    }
    return causes;
}

void Disconnect(CIsdnStep& rStep)
{
    rStep.SendDisconnect(rStep.m_rIes);
}

void DisconnectWithTones(CIsdnStep& rStep)
{
    const bool bInBand =
        std::ranges::any_of(rStep.m_rIes.GetIes<CIsdnIeProgressIndicator>(), [](const auto* pProgress) {
            return pProgress->m_eDescription == ePROGRESS_NOT_END_TO_END ||
                   pProgress->m_eDescription == ePROGRESS_IN_BAND;
        });
    rStep.SendDisconnect(rStep.m_rIes, bInBand ? T306 : T305);
}

void Release(CIsdnStep& rStep)
{
    rStep.SendRelease(rStep.m_rIes);
}

// The service has refused or cleared the call before it could see this, and may know nothing of it any more.
void AnswerDisconnect(CIsdnStep& rStep)
{
    rStep.SendRelease(CopyCauses(rStep.m_rIes));
}

// Two DISCONNECTs have crossed.
void ReleaseAsUser(CIsdnStep& rStep)
{
    rStep.SendRelease(rStep.m_rCall.m_discCauseIes);
}

void ReleaseAsNetwork(CIsdnStep& rStep)
{
    rStep.SendRelease(SetLocalLocation(rStep, rStep.m_rCall.m_discCauseIes));
}

void RefuseCallReference(CIsdnStep& rStep)
{
    rStep.Send(eISDN_MSG_RELEASE_COMPLETE, rStep.Cause(eISDN_CAUSE_INVALID_CALL_REFERENCE));
}

void Forget(CIsdnStep& rStep)
{
    while (!rStep.m_rCall.m_lstCes.empty())
    {
        rStep.DeleteTerminal(rStep.m_rCall.m_lstCes.front());
    }
    rStep.End();
}

bool IsDss1Pri(const CIsdnStep& rStep)
{
    return rStep.GetInfo().m_eSwitchType == eSWITCH_DSS1_PRI;
}

bool IsEnquiring(const CIsdnStep& rStep)
{
    return rStep.IsRunning(T322);
}

void AnswerEnquiry(CIsdnStep& rStep)
{
    rStep.SendStatus(rStep.Cause(eISDN_CAUSE_STATUS_ENQUIRY_RESPONSE));
}

bool HasLastCause(const CIsdnStep& rStep, EIsdnIeCauseValue eCause)
{
    const auto vecpCauses = rStep.m_rIes.GetIes<CIsdnIeCause>();
    return !vecpCauses.empty() && vecpCauses.back()->m_eValue == eCause;
}

bool IsEnquiryNotUnderstood(const CIsdnStep& rStep)
{
    return IsEnquiring(rStep) && (HasLastCause(rStep, eISDN_CAUSE_UNKNOWN_MESSAGE) ||
                                  HasLastCause(rStep, eISDN_CAUSE_WRONG_OR_UNKNOWN_MESSAGE));
}

void EndEnquiry(CIsdnStep& rStep)
{
    if (HasLastCause(rStep, eISDN_CAUSE_STATUS_ENQUIRY_RESPONSE))
    {
        rStep.Stop(T322);
    }
}

void ReleasePeersCall(CIsdnStep& rStep)
{
    if (rStep.m_rIes.GetIe<CIsdnIeCallState>() != nullptr && !HasPeerNoCall(rStep))
    {
        rStep.SendRelease(rStep.Cause(eISDN_CAUSE_WRONG_CALL_STATE));
    }
}

void EndWithPeer(CIsdnStep& rStep)
{
    rStep.Up(eISDN_STATUS_INDICATION, {}, 1);
    rStep.End(eISDN_RELEASE_INDICATION, rStep.Cause(eISDN_CAUSE_TEMPORARY_FAILURE));
}

void ReleaseIncompatible(CIsdnStep& rStep)
{
    EndEnquiry(rStep);
    const CIsdnIes cause = rStep.Cause(eISDN_CAUSE_WRONG_CALL_STATE);
    rStep.Up(eISDN_STATUS_INDICATION, {}, 1);
    rStep.Up(eISDN_RELEASE_INDICATION, cause);
    rStep.SendRelease(cause);
}

constexpr CTransition aCLEARING[] = {
    // This side clears.
    On(eISDN_DISCONNECT_REQUEST).In(U1, U2, U3, U4, U7, U8, U9, U10, U25).Stop(T302, T303, T304, T313).Do(Disconnect),
    On(eISDN_DISCONNECT_REQUEST).In(U6).If(DelaysProceeding).Do(Disconnect),
    On(eISDN_DISCONNECT_REQUEST).In(N1).If(DelaysProceeding).Do(DisconnectWithTones),
    On(eISDN_DISCONNECT_REQUEST).In(N10).If(IsTerminalAway).Do(EndWithoutTerminal),
    On(eISDN_DISCONNECT_REQUEST).In(N2, N3, N4, N6, N10, N15).Stop(T302, T303).Do(DisconnectWithTones),
    On(eISDN_DISCONNECT_REQUEST).In(N7, N8, N9, N25).Stop(T301, T304, T310).Do(Disconnect),

    On(eISDN_DISCONNECT_REQUEST).In(U12, N11).Do(AnswerDisconnect),
    On(eISDN_REJECT_REQUEST).In(U12, N11).Do(AnswerDisconnect),

    On(eISDN_RELEASE_REQUEST).In(U1).If(IsQsig).Do(Release),
    On(eISDN_RELEASE_REQUEST).In(U2, U3, U12, N11).Stop(T304, T310).Do(Release),
    On(eISDN_RELEASE_REQUEST).In(U19, N19),

    On(eISDN_Q931_RESTART_REQUEST).Do(Forget),

    // The peer clears.
    On(eISDN_MSG_DISCONNECT)
        .In(U1, U2, U3, U4, U6, U7, U8, U9, U10, U15, U25)
        .Stop(T302, T303, T304, T313, T319, T322)
        .Do(ReportDisconnect)
        .To(U12),
    On(eISDN_MSG_DISCONNECT)
        .In(N1, N2, N3, N4, N6, N7, N8, N9, N10, N17, N25)
        .Stop(T301, T302, T304, T310, T322)
        .Do(ReportDisconnect)
        .To(N11),
    On(eISDN_MSG_DISCONNECT).In(U11, U17).Stop(T305, T318, T322).Do(ReleaseAsUser),
    On(eISDN_MSG_DISCONNECT).In(N12).Stop(T305, T306, T322).Do(ReleaseAsNetwork),
    On(eISDN_MSG_DISCONNECT).In(U19, N19).Stop(T322),

    On(eISDN_MSG_RELEASE).In(U0, N0).Do(RefuseCallReference),
    On(eISDN_MSG_RELEASE)
        .In(U1, U2, U3, U4, U6, U7, U8, U9, U10, U11, U12, U15, U17)
        .Up(eISDN_RELEASE_INDICATION)
        .Do(CompleteRelease)
        .To(U0),
    On(eISDN_MSG_RELEASE)
        .In(N1, N2, N3, N4, N6, N7, N8, N9, N10, N11, N12, N25)
        .Up(eISDN_RELEASE_INDICATION)
        .Do(CompleteRelease)
        .To(N0),
    On(eISDN_MSG_RELEASE).In(U19).Up(eISDN_RELEASE_CONFIRM, 0).To(U0),
    On(eISDN_MSG_RELEASE).In(N19).Up(eISDN_RELEASE_CONFIRM, 0).To(N0),

    On(eISDN_MSG_RELEASE_COMPLETE).In(U0, N0),
    On(eISDN_MSG_RELEASE_COMPLETE).In(U1).Up(eISDN_REJECT_INDICATION).To(U0),
    On(eISDN_MSG_RELEASE_COMPLETE)
        .In(U2, U3, U4, U6, U7, U8, U9, U10, U11, U12, U15, U17)
        .Up(eISDN_RELEASE_INDICATION)
        .To(U0),
    On(eISDN_MSG_RELEASE_COMPLETE)
        .In(N1, N2, N3, N4, N6, N7, N8, N9, N10, N11, N12, N25)
        .Up(eISDN_RELEASE_INDICATION)
        .To(N0),
    On(eISDN_MSG_RELEASE_COMPLETE).In(U19, U25).Up(eISDN_RELEASE_CONFIRM, 0).To(U0),
    On(eISDN_MSG_RELEASE_COMPLETE).In(N19).Up(eISDN_RELEASE_CONFIRM, 0).To(N0),

    // The two sides compare their states.
    On(eISDN_STATUS_ENQUIRY_REQUEST).If(IsEnquiring),
    On(eISDN_STATUS_ENQUIRY_REQUEST).Send(eISDN_MSG_STATUS_ENQUIRY).Start(T322),

    On(eISDN_MSG_STATUS_ENQUIRY).In(U0, N0).If(IsDss1Pri).Do(RefuseCallReference),
    On(eISDN_MSG_STATUS_ENQUIRY).Do(AnswerEnquiry),

    On(eISDN_MSG_STATUS).In(U0, N0).Do(ReleasePeersCall),
    On(eISDN_MSG_STATUS).In(U19, N19).If(HasPeerNoCall).Do(EndWithPeer),
    On(eISDN_MSG_STATUS).In(U19),
    On(eISDN_MSG_STATUS).In(N19).Do(EndEnquiry),
    On(eISDN_MSG_STATUS).If(IsEnquiryNotUnderstood).Do(KeepCauses),
    On(eISDN_MSG_STATUS).If(HasPeerNoCall).Do(EndWithPeer),
    On(eISDN_MSG_STATUS).If(IsPeersStateCompatible).Up(eISDN_STATUS_INDICATION, 0).Do(EndEnquiry),
    On(eISDN_MSG_STATUS).Do(ReleaseIncompatible),
};

} // namespace

const TTransitions g_clearing = aCLEARING;

void ReportDisconnect(CIsdnStep& rStep)
{
    rStep.m_rCall.m_discCauseIes = CopyCauses(rStep.m_rIes);
    rStep.Up(eISDN_DISCONNECT_INDICATION, rStep.m_rIes);
}

void KeepCauses(CIsdnStep& rStep)
{
    rStep.m_rCall.m_releaseCauseIes = CopyCauses(rStep.m_rIes);
}

void CompleteRelease(CIsdnStep& rStep)
{
    rStep.Send(eISDN_MSG_RELEASE_COMPLETE, SetLocalLocation(rStep, CopyCauses(rStep.m_rIes)));
}

bool HasPeerNoCall(const CIsdnStep& rStep)
{
    const auto* pState = rStep.m_rIes.GetIe<CIsdnIeCallState>();
    return pState != nullptr && pState->m_eValue == eCALL_STATE_NULL;
}

bool IsPeersStateCompatible(const CIsdnStep& rStep)
{
    const auto* pState = rStep.m_rIes.GetIe<CIsdnIeCallState>();
    const EIsdnIeCsValue eOwn = CIsdnIeCallState::ConvertCallState(rStep.m_rCall.m_eState);
    return pState != nullptr &&
           CIsdnIeCallState::IsCompatibleCallState(eOwn, pState->m_eValue, rStep.GetInfo().m_eSwitchType);
}

} // namespace JxTech::Q931
