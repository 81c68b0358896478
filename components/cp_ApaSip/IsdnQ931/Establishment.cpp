/*
 * Holds the rows that bring a call from its first SETUP to the active state, for the calling and
 * the called side and for user (U) and network (N) states alike, and those that carry further
 * digits in INFORMATION. The functions ahead of the table are its conditions and actions.
 * RunTransition takes the first row that fits, so a row with a condition must stand before the
 * general row for the same input and state. Within a row the timers, messages and indications come
 * first, then the action, and the change of state last.
 */
#include "IsdnQ931/Transitions.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnIe/TextIes.h"
#include "IsdnL3/CIsdnGlobalState.h"
#include "IsdnQ931/CIsdnMsn.h"

namespace JxTech::Q931
{

namespace
{

// Keeps the elements of the SETUP in the call. On the calling side they are needed again:
// RepeatSetup sends them after the first expiry of T303, and SendSetupOverNewLink when the link
// fails before the peer has answered.
void KeepSetup(CIsdnStep& rStep)
{
    rStep.m_rCall.m_setupIes = rStep.m_rIes;
}

// Looks at the global calls of both directions, as a restart may have been begun from either side.
// A restart whose elements lack the class indication checked here does not hold up a SETUP. The
// row that asks this has no In and stands before the other SETUP rows, so it applies in every
// state.
bool IsChannelRestarting(const CIsdnStep& rStep)
{
    return std::ranges::any_of(std::array{eISDN_INBOUND, eISDN_OUTBOUND}, [&](EIsdnCallDirection eDirection) {
        const CIsdnGlobalCall& rGlobal = rStep.m_rCall.m_rIf.GetGlobalCall(eDirection);
        return rGlobal.IsRestarting() && CIsdnGlobalState::IsClassIndChanRestartIndPresent(rGlobal.m_restart.m_ies);
    });
}

// Only traces. The row still counts as fitting, so RunTransition returns true, the peer gets no
// answer and the call keeps its state.
void IgnoreSetupInRestart(CIsdnStep& rStep)
{
    IsdnL3StateTrace(eTRACE_WARNING, "ISDN if %d: Ignoring SETUP while restart procedure is in progress.",
                     rStep.GetIfNum());
}

// Belongs to the last SETUP row, which has neither a state nor a condition. The rows before it
// take SETUP in U0 and N0, so what arrives here came in some other state. For example, a second
// SETUP in U6 is traced and the call stays in U6.
void IgnoreRepeatedSetup(CIsdnStep& rStep)
{
    const CIsdnCall& rCall = rStep.m_rCall;
    IsdnL3StateTrace(eTRACE_WARNING, "ISDN if %d, call %d (%s): Ignoring SETUP received in state %s.", rStep.GetIfNum(),
                     rCall.m_nCallRef, GetBoundText(rCall.m_eDirection), CallStatetoText(rCall.m_eState));
}

// True only when the MSN service is on and the SETUP names a number that is not subscribed. The
// row that asks this does nothing, so such a SETUP is dropped in U0 without an answer to the peer
// or an indication to the service.
bool IsForAnotherTerminal(const CIsdnStep& rStep)
{
    const bool bEnabled = CIsdnMsn::IsMsnEnabled(rStep.m_rCall);
    IsdnL3MsgTrace(eTRACE_DEBUG, "Msn service (Multiple Subscriber Number) is %s.", bEnabled ? "enabled" : "disabled");
    // With the service off no number is looked up, and the SETUP goes on to the row that indicates
    // the call.
    if (!bEnabled)
    {
        return false;
    }
    const auto* pNumber = rStep.m_rIes.GetIe<CIsdnIeCalledPartyNumber>();
    // A SETUP without a called number, or with an empty one, counts as meant for this terminal.
    // The null test must come first, since the two tests after it read the number.
    const bool bSubscribed = pNumber == nullptr || pNumber->GetDigits().IsEmpty() ||
                             CIsdnMsn::IsMsnNumberSubscribed(rStep.m_rCall, pNumber->GetDigits());
    IsdnL3MsgTrace(eTRACE_DEBUG, "Called Party Number is %s.", bSubscribed ? "subscribed" : "not subscribed");
    return !bSubscribed;
}

// Tells an element that came but could not be used from one that did not come at all. It needs
// m_pMessage, which holds here because both callers serve a row whose input is CALL PROCEEDING.
bool HasFaultyChannel(const CIsdnStep& rStep)
{
    return rStep.m_pMessage->m_erroneousIes.GetIe(eISDN_IE_CHANNEL_IDENTIFICATION) != nullptr;
}

// Asked only in U1, where CALL PROCEEDING is the first answer to the SETUP. In U2 the general row
// takes the message without this check.
bool LacksChannel(const CIsdnStep& rStep)
{
    return HasFaultyChannel(rStep) || rStep.m_rIes.GetIe(eISDN_IE_CHANNEL_IDENTIFICATION) == nullptr;
}

// Answers with a STATUS and leaves the call as it was: the row stops no timer and names no next
// state. T303 therefore runs on in U1, and a later CALL PROCEEDING with a good channel still takes
// the next row to U3. If none comes, the expiry of T303 repeats the SETUP or gives the call up.
void DemandChannel(CIsdnStep& rStep)
{
    const bool bFaulty = HasFaultyChannel(rStep);
    rStep.SendStatus(rStep.Cause(bFaulty ? eISDN_CAUSE_INVALID_IE_CONTENTS : eISDN_CAUSE_MANDATORY_IE_MISSING,
                                 eISDN_IE_CHANNEL_IDENTIFICATION));
    IsdnL3MsgTrace(eTRACE_ERROR, "ISDN if %d, call %d: Mandatory channel identification %s from CALL PROCEEDING",
                   rStep.GetIfNum(), rStep.m_rCall.m_nCallRef, bFaulty ? "content error" : "missing");
}

// The user side confirms a CONNECT by itself, after the service has been told. An action is used
// because the Send of a row would pass the elements of the CONNECT back to the peer. The network
// side has no such action: it waits in N8 for the service's eISDN_SETUP_COMPLETE_REQUEST.
void AcknowledgeConnect(CIsdnStep& rStep)
{
    rStep.Send(eISDN_MSG_CONNECT_ACKNOWLEDGE);
}

// To stop a timer that does not run does nothing, so one row serves states that differ only in what runs there.
constexpr CTransition aESTABLISHMENT[] = {
    // This side calls.
    On(eISDN_SETUP_REQUEST).In(U0).Send(eISDN_MSG_SETUP).Start(T303).Do(KeepSetup).To(U1),
    On(eISDN_SETUP_REQUEST).In(N0).Send(eISDN_MSG_SETUP).Start(T303).Do(KeepSetup).To(N6),

    On(eISDN_MSG_SETUP_ACKNOWLEDGE).In(U1).Stop(T303).Start(T304).Up(eISDN_MORE_INFO_INDICATION).To(U2),
    On(eISDN_MSG_SETUP_ACKNOWLEDGE).In(N6).Stop(T303).Start(T304).Up(eISDN_MORE_INFO_INDICATION).To(N25),

    On(eISDN_MSG_CALL_PROCEEDING).In(U1).If(LacksChannel).Do(DemandChannel),
    On(eISDN_MSG_CALL_PROCEEDING).In(U1, U2).Stop(T303, T304).Start(T310).Up(eISDN_PROCEEDING_INDICATION).To(U3),
    On(eISDN_MSG_CALL_PROCEEDING).In(N6, N25).Stop(T303, T304).Start(T310).Up(eISDN_PROCEEDING_INDICATION).To(N9),

    On(eISDN_MSG_ALERTING).In(U1, U2).If(Not<IsQsig>).Stop(T303, T304).Up(eISDN_ALERTING_INDICATION).To(U4),
    On(eISDN_MSG_ALERTING).In(U1, U2, U3).Stop(T303, T304, T310).Start(T301).Up(eISDN_ALERTING_INDICATION).To(U4),
    On(eISDN_MSG_ALERTING).In(N6, N9, N25).Stop(T303, T304, T310).Start(T301).Up(eISDN_ALERTING_INDICATION).To(N7),

    On(eISDN_MSG_PROGRESS).In(U2).Stop(T304).Up(eISDN_PROGRESS_INDICATION),
    On(eISDN_MSG_PROGRESS).In(U3, U4, N7, N9, N25).Stop(T310).Up(eISDN_PROGRESS_INDICATION),

    On(eISDN_MSG_CONNECT).In(U1).Stop(T303).Up(eISDN_SETUP_CONFIRM).Do(AcknowledgeConnect).To(U10),
    On(eISDN_MSG_CONNECT).In(U2, U3, U4).Stop(T310).Up(eISDN_SETUP_CONFIRM, 0).Do(AcknowledgeConnect).To(U10),
    On(eISDN_MSG_CONNECT).In(N6).Stop(T303).Up(eISDN_SETUP_CONFIRM, 0).To(N8),
    On(eISDN_MSG_CONNECT).In(N7, N9, N25).Stop(T301, T304, T310).Up(eISDN_SETUP_CONFIRM).To(N8),
    On(eISDN_SETUP_COMPLETE_REQUEST).In(N8).Send(eISDN_MSG_CONNECT_ACKNOWLEDGE).To(N10),

    // The peer calls.
    On(eISDN_MSG_SETUP).If(IsChannelRestarting).Do(IgnoreSetupInRestart),
    On(eISDN_MSG_SETUP).In(U0).If(IsForAnotherTerminal),
    On(eISDN_MSG_SETUP).In(U0).Up(eISDN_SETUP_INDICATION).Do(KeepSetup).To(U6),
    On(eISDN_MSG_SETUP).In(N0).Up(eISDN_SETUP_INDICATION).Do(KeepSetup).To(N1),
    On(eISDN_MSG_SETUP).Do(IgnoreRepeatedSetup),

    On(eISDN_REJECT_REQUEST).In(U6).Send(eISDN_MSG_RELEASE_COMPLETE).To(U0),
    On(eISDN_REJECT_REQUEST).In(N1).Send(eISDN_MSG_RELEASE_COMPLETE).To(N0),

    On(eISDN_MORE_INFO_REQUEST).In(U6).Send(eISDN_MSG_SETUP_ACKNOWLEDGE).Start(T302).To(U25),
    On(eISDN_MORE_INFO_REQUEST).In(N1).Send(eISDN_MSG_SETUP_ACKNOWLEDGE).Start(T302).To(N2),

    On(eISDN_PROCEEDING_REQUEST).In(U6, U25).Stop(T302).Send(eISDN_MSG_CALL_PROCEEDING).To(U9),
    On(eISDN_PROCEEDING_REQUEST).In(N1, N2).Stop(T302).Send(eISDN_MSG_CALL_PROCEEDING).To(N3),

    On(eISDN_ALERTING_REQUEST).In(U6, U9, U25).Stop(T302).Send(eISDN_MSG_ALERTING).To(U7),
    On(eISDN_ALERTING_REQUEST).In(N2, N3).Stop(T302).Send(eISDN_MSG_ALERTING).To(N4),

    On(eISDN_PROGRESS_REQUEST).In(U7, U9, N2, N3, N4).Send(eISDN_MSG_PROGRESS),
    On(eISDN_PROGRESS_REQUEST).In(U25).Stop(T302).Send(eISDN_MSG_PROGRESS),
    On(eISDN_PROGRESS_REQUEST).In(U10).If(IsQsig).Send(eISDN_MSG_PROGRESS),

    On(eISDN_SETUP_RESPONSE).In(U6, U7, U9, U25).Stop(T302).Send(eISDN_MSG_CONNECT).Start(T313).To(U8),
    On(eISDN_SETUP_RESPONSE).In(N2, N3, N4).Stop(T302).Send(eISDN_MSG_CONNECT).To(N10),
    On(eISDN_MSG_CONNECT_ACKNOWLEDGE).In(U8).Stop(T313).Up(eISDN_SETUP_COMPLETE_INDICATION, 0).To(U10),
    On(eISDN_MSG_CONNECT_ACKNOWLEDGE).In(N10),

    // Digits, and what else INFORMATION carries.
    On(eISDN_MORE_INFO_REQUEST).In(N25).Stop(T304).Send(eISDN_MSG_INFORMATION).Start(T304),
    On(eISDN_INFO_REQUEST).In(U1, N6),
    On(eISDN_INFO_REQUEST).In(U2).Stop(T304).Send(eISDN_MSG_INFORMATION).Start(T304),
    On(eISDN_INFO_REQUEST).In(U3, U4, U7, U8, U9, U10, U11, U12, U25).If(Not<IsQsig>).Send(eISDN_MSG_INFORMATION),
    On(eISDN_INFO_REQUEST).In(N2, N3, N4, N7, N8, N9, N10, N11, N12).Send(eISDN_MSG_INFORMATION),

    On(eISDN_MSG_INFORMATION).In(U25, N2).Stop(T302).Start(T302).Up(eISDN_INFO_INDICATION),
    On(eISDN_MSG_INFORMATION).In(U2, U3, U4, U6, U8, U9, U10, U11, U12, U15, U19).Up(eISDN_INFO_INDICATION),
    On(eISDN_MSG_INFORMATION).In(N3, N4, N7, N8, N9, N10, N11, N12, N19, N25).Up(eISDN_INFO_INDICATION),
};

} // namespace

// An outgoing user call may run like this: SETUP starts T303 in U1, SETUP ACKNOWLEDGE replaces it
// with T304 in U2, CALL PROCEEDING replaces that with T310 in U3, ALERTING starts T301 in U4, and
// CONNECT leads to U10. While digits are being collected, rows stop and start the same timer, so
// each INFORMATION gives the full time again.
const TTransitions g_establishment = aESTABLISHMENT;

} // namespace JxTech::Q931
