#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnQ931/Transitions.h"

namespace JxTech::Q931
{

namespace
{

// The network offers a call to all terminals of a bus. Each that answers gets a record (a CES) and a machine of its
// own, which takes its further messages: so the messages in this table are all from terminals that have none. Once one
// terminal is chosen, the call goes on with it as on a point-to-point line, while the others are cleared.

constexpr CTransition OnReport(EIsdnPrimitive ePrimitive)
{
    return On(STerminalReport{ePrimitive});
}

void Offer(CIsdnStep& rStep)
{
    rStep.Start(T303);
    rStep.Start(T312);
    rStep.m_rSignaling.SendMessage(rStep.m_rCall, nGROUP_TEI, eISDN_MSG_SETUP, rStep.m_rCall.m_setupIes, true);
}

void OfferFirst(CIsdnStep& rStep)
{
    rStep.m_rCall.m_setupIes = rStep.m_rIes;
    Offer(rStep);
}

void OfferAgain(CIsdnStep& rStep)
{
    rStep.m_rCall.m_bSetupRepeated = true;
    Offer(rStep);
}

bool IsWorthRepeating(const CIsdnStep& rStep)
{
    return !rStep.m_rCall.m_bSetupRepeated && !rStep.m_rCall.m_bReleaseCompleteReceived;
}

void ReportNoResponse(CIsdnStep& rStep)
{
    const CIsdnIes& rRefusal = rStep.m_rCall.m_releaseCauseIes;
    rStep.Up(eISDN_RELEASE_INDICATION,
             rRefusal.GetIe<CIsdnIeCause>() != nullptr ? rRefusal : rStep.Cause(eISDN_CAUSE_NO_USER_RESPONDING));
}

// Only what its user has to do with is worth telling the caller: most refuse because the call is not for them.
void NoteRefusal(CIsdnStep& rStep)
{
    rStep.m_rCall.m_bReleaseCompleteReceived = true;
    const auto* pCause = rStep.m_rIes.GetIe<CIsdnIeCause>();
    if (pCause != nullptr &&
        (pCause->m_eValue == eISDN_CAUSE_USER_BUSY || pCause->m_eValue == eISDN_CAUSE_CALL_REJECTED))
    {
        KeepCauses(rStep);
    }
}

void AddTerminal(CIsdnStep& rStep)
{
    CIsdnCes& rCes = rStep.m_rCall.AddCes(rStep.m_nTei);
    rCes.m_answerIes = rStep.m_rIes;
    switch (rStep.m_pMessage->m_eType)
    {
    case eISDN_MSG_SETUP_ACKNOWLEDGE:
        return rStep.m_rTerminals.IntSetupAcknowledgeRequest(rCes);
    case eISDN_MSG_CALL_PROCEEDING:
        return rStep.m_rTerminals.IntProceedingRequest(rCes);
    case eISDN_MSG_ALERTING:
        return rStep.m_rTerminals.IntAlertingRequest(rCes);
    default:
        rStep.m_rCall.m_pSelectedCes = &rCes;
        return rStep.m_rTerminals.IntConnectRequest(rCes);
    }
}

template <EIsdnIeCauseValue eCAUSE>
void TurnAway(CIsdnStep& rStep)
{
    rStep.m_rTerminals.IntReleaseRequest(rStep.m_rCall.AddCes(rStep.m_nTei), rStep.Cause(eCAUSE));
}

void TurnAwayLate(CIsdnStep& rStep)
{
    rStep.m_rCall.m_eState == N8 ? TurnAway<eISDN_CAUSE_NON_SELECTED_USER_CLEARING>(rStep)
                                 : TurnAway<eISDN_CAUSE_TIMER_EXPIRY>(rStep);
}

void RefuseMessage(CIsdnStep& rStep)
{
    rStep.SendStatus(rStep.Cause(eISDN_CAUSE_WRONG_CALL_STATE));
}

void RefuseDisconnect(CIsdnStep& rStep)
{
    CIsdnIes ies = rStep.Cause(eISDN_CAUSE_WRONG_CALL_STATE);
    ies.Add(CIsdnIeCallState(eCALL_STATE_CALL_PRESENT));
    rStep.SendStatus(std::move(ies));
}

// So says an old terminal that it is busy.
void TakeDisconnectAsRefusal(CIsdnStep& rStep)
{
    NoteRefusal(rStep);
    rStep.m_rTerminals.IntReleaseRequest(rStep.m_rCall.AddCes(rStep.m_nTei), {});
}

// The call may have gone to the channel of another terminal that rings. Who names none takes the one that was offered.
void ReportAnswer(CIsdnStep& rStep)
{
    CIsdnIes ies = rStep.m_rIes;
    for (const CIsdnIes* pEarlier : {&rStep.m_rCall.m_pSelectedCes->m_answerIes, &rStep.m_rCall.m_setupIes})
    {
        const auto* pChannel = pEarlier->GetIe<CIsdnIeChannelIdentification>();
        if (pChannel != nullptr && ies.GetIe<CIsdnIeChannelIdentification>() == nullptr)
        {
            ies.Add(*pChannel);
        }
    }
    rStep.Up(eISDN_SETUP_CONFIRM, std::move(ies));
}

void TakeFirstAnswer(CIsdnStep& rStep)
{
    AddTerminal(rStep);
    ReportAnswer(rStep);
}

void Select(CIsdnStep& rStep)
{
    rStep.m_rCall.m_pSelectedCes = rStep.m_pCes;
    ReportAnswer(rStep);
}

bool IsSelected(const CIsdnStep& rStep)
{
    return rStep.m_pCes == rStep.m_rCall.m_pSelectedCes;
}

void ReleaseTerminals(CIsdnStep& rStep, const CIsdnIes& rIes)
{
    for (CIsdnCes& rCes : rStep.m_rCall.m_lstCes)
    {
        if (rCes.IsInProgress())
        {
            rStep.m_rTerminals.IntReleaseRequest(rCes, rIes);
        }
    }
}

void Award(CIsdnStep& rStep)
{
    CIsdnCall& rCall = rStep.m_rCall;
    rStep.m_nTei = rCall.m_nTei = rCall.m_pSelectedCes->m_nTei;
    rStep.Send(eISDN_MSG_CONNECT_ACKNOWLEDGE, rStep.m_rIes);
    rStep.DeleteTerminal(*rCall.m_pSelectedCes);
    ReleaseTerminals(rStep, rStep.Cause(eISDN_CAUSE_NON_SELECTED_USER_CLEARING));
}

void InformTerminals(CIsdnStep& rStep)
{
    for (CIsdnCes& rCes : rStep.m_rCall.m_lstCes)
    {
        rStep.m_rTerminals.IntInfoRequest(rCes, rStep.m_rIes);
    }
}

void AskTerminals(CIsdnStep& rStep)
{
    for (CIsdnCes& rCes : rStep.m_rCall.m_lstCes)
    {
        rStep.m_rTerminals.IntStatusEnquiryRequest(rCes, rStep.m_rIes);
    }
}

// While T312 runs more terminals may answer, and the call must be there to turn them away.
void Abort(CIsdnStep& rStep, const CIsdnIes& rIes)
{
    ReleaseTerminals(rStep, rIes);
    rStep.ChangeState(rStep.IsRunning(T312) ? N22 : N0);
}

void Withdraw(CIsdnStep& rStep)
{
    Abort(rStep, rStep.m_rIes);
    if (rStep.IsNull())
    {
        rStep.Up(eISDN_RELEASE_INDICATION, rStep.m_rIes);
    }
}

void AbortWithSelected(CIsdnStep& rStep)
{
    Abort(rStep, rStep.Cause(eISDN_CAUSE_NON_SELECTED_USER_CLEARING));
}

void AbortUnalerted(CIsdnStep& rStep)
{
    rStep.Up(eISDN_RELEASE_INDICATION, rStep.ExpiryCause(T310));
    Abort(rStep, rStep.ExpiryCause(T310));
}

// No terminal but the one that reports is left, and no other will come.
bool IsDeserted(const CIsdnStep& rStep)
{
    return !rStep.IsRunning(T312) && std::ranges::none_of(rStep.m_rCall.m_lstCes, [&](const CIsdnCes& rCes) {
        return &rCes != rStep.m_pCes && rCes.IsInProgress();
    });
}

void EndWithKeptCauses(CIsdnStep& rStep)
{
    rStep.End(eISDN_RELEASE_INDICATION, rStep.m_rCall.m_releaseCauseIes);
}

void EndAbort(CIsdnStep& rStep)
{
    if (rStep.m_rCall.m_lstCes.size() > (rStep.m_pCes != nullptr ? 1 : 0))
    {
        return;
    }
    rStep.m_rCall.m_bDisconnectRequested ? rStep.End(eISDN_RELEASE_INDICATION, rStep.m_rIes) : rStep.End();
}

constexpr CTransition aBROADCAST[] = {
    On(eISDN_SETUP_REQUEST).In(N0).Do(OfferFirst).To(N6),
    On(T303).In(N6).If(IsWorthRepeating).Stop(T312).Do(OfferAgain),
    On(T303).In(N6).Do(ReportNoResponse).To(N22),

    // The first answer of a terminal.
    On(eISDN_MSG_SETUP_ACKNOWLEDGE)
        .In(N6)
        .Stop(T303)
        .Start(T304)
        .Up(eISDN_MORE_INFO_INDICATION)
        .Do(AddTerminal)
        .To(N25),
    On(eISDN_MSG_SETUP_ACKNOWLEDGE).In(N7, N9).Stop(T304).Do(AddTerminal),
    On(eISDN_MSG_SETUP_ACKNOWLEDGE).In(N25).Do(AddTerminal),
    On(eISDN_MSG_SETUP_ACKNOWLEDGE).In(N8, N22).Do(TurnAwayLate),

    On(eISDN_MSG_CALL_PROCEEDING)
        .In(N6, N25)
        .Stop(T303)
        .Start(T310)
        .Up(eISDN_PROCEEDING_INDICATION)
        .Do(AddTerminal)
        .To(N9),
    On(eISDN_MSG_CALL_PROCEEDING).In(N7, N9).Do(AddTerminal),
    On(eISDN_MSG_CALL_PROCEEDING).In(N8, N22).Do(TurnAwayLate),

    On(eISDN_MSG_ALERTING)
        .In(N6, N9, N25)
        .Stop(T303, T310)
        .Start(T301)
        .Up(eISDN_ALERTING_INDICATION)
        .Do(AddTerminal)
        .To(N7),
    On(eISDN_MSG_ALERTING).In(N7).Do(AddTerminal),
    On(eISDN_MSG_ALERTING).In(N8, N22).Do(TurnAwayLate),

    On(eISDN_MSG_CONNECT).In(N6).Stop(T303).Up(eISDN_SETUP_CONFIRM, 0).Do(AddTerminal).To(N8),
    On(eISDN_MSG_CONNECT).In(N7, N9, N25).Stop(T301, T310).Do(TakeFirstAnswer).To(N8),
    On(eISDN_MSG_CONNECT).In(N8, N22).Do(TurnAwayLate),

    // What else a terminal may begin with. None of it ends the call for those that ring.
    On(eISDN_MSG_PROGRESS).In(N7, N9, N25).Do(RefuseMessage),
    On(eISDN_MSG_INFORMATION).In(N7, N8, N9, N25).Do(RefuseMessage),
    On(eISDN_MSG_DISCONNECT).In(N6).Do(TakeDisconnectAsRefusal),
    On(eISDN_MSG_DISCONNECT).In(N7, N8, N9, N25).Do(RefuseDisconnect),
    On(eISDN_MSG_RELEASE).In(N6, N7, N8, N9, N22, N25).Do(CompleteRelease),
    On(eISDN_MSG_RELEASE_COMPLETE).In(N6, N7, N8, N9, N22, N25).Do(NoteRefusal),
    On(eISDN_MSG_STATUS).In(N6, N7, N8, N9, N22, N25).If(HasPeerNoCall),
    On(eISDN_MSG_STATUS)
        .In(N6, N7, N8, N9, N22, N25)
        .If(Not<IsPeersStateCompatible>)
        .Do(TurnAway<eISDN_CAUSE_WRONG_CALL_STATE>),

    // Its later answers.
    OnReport(eISDN_PROCEEDING_INDICATION).In(N25).Start(T310).Up(eISDN_PROCEEDING_INDICATION).To(N9),
    OnReport(eISDN_PROCEEDING_INDICATION).In(N7, N8, N9),
    OnReport(eISDN_ALERTING_INDICATION).In(N9, N25).Stop(T310).Start(T301).Up(eISDN_ALERTING_INDICATION).To(N7),
    OnReport(eISDN_ALERTING_INDICATION).In(N7, N8),
    OnReport(eISDN_CONNECT_INDICATION).In(N7, N9, N25).Stop(T301, T310).Do(Select).To(N8),
    OnReport(eISDN_CONNECT_INDICATION).In(N8),
    OnReport(eISDN_PROGRESS_INDICATION).In(N7, N8, N9, N25).Up(eISDN_PROGRESS_INDICATION),
    OnReport(eISDN_INFO_INDICATION).In(N7, N8, N9, N19, N25).Up(eISDN_INFO_INDICATION),

    // A terminal drops out.
    OnReport(eISDN_RELEASE_INDICATION).In(N7, N9, N25).If(IsDeserted).Up(eISDN_RELEASE_INDICATION).To(N0),
    OnReport(eISDN_RELEASE_INDICATION).In(N7, N9, N25).Do(KeepCauses),
    OnReport(eISDN_RELEASE_INDICATION).In(N8).If(IsSelected).Up(eISDN_RELEASE_INDICATION).Do(AbortWithSelected),
    OnReport(eISDN_RELEASE_INDICATION).In(N8),

    // It is gone, and its record is about to be deleted. One that its own machine has released reports only this.
    OnReport(eISDN_RELEASE_CONFIRM).In(N7, N9, N25).If(IsDeserted).Do(EndWithKeptCauses),
    OnReport(eISDN_RELEASE_CONFIRM).In(N8).If(IsSelected).Up(eISDN_RELEASE_INDICATION).Do(AbortWithSelected),
    OnReport(eISDN_RELEASE_CONFIRM).In(N22).Do(EndAbort),
    OnReport(eISDN_RELEASE_CONFIRM),

    On(eISDN_SETUP_COMPLETE_REQUEST).In(N8).Do(Award).To(N10),
    On(eISDN_INFO_REQUEST).In(N7, N8, N9).Do(InformTerminals),
    On(eISDN_MORE_INFO_REQUEST).In(N25).Do(InformTerminals),
    On(eISDN_STATUS_ENQUIRY_REQUEST).In(N6, N7, N8, N9, N19, N25).Do(AskTerminals),
    On(eISDN_DISCONNECT_REQUEST).In(N6, N7, N8, N9, N25).Stop(T301, T303, T304, T310).Do(Withdraw),

    On(T310).In(N9).Do(AbortUnalerted),
    On(T312).In(N7, N9, N25).If(IsDeserted).Do(EndWithKeptCauses),
    On(T312).In(N22).Do(EndAbort),
    On(T312),

    // These end with their terminals, or by their timers.
    On(eDL_RELEASE_INDICATION).In(N7, N8, N9, N11, N12, N19, N22, N25),
    On(eDL_ESTABLISH_INDICATION).In(N25),
};

} // namespace

const TTransitions g_broadcast = aBROADCAST;

} // namespace JxTech::Q931
