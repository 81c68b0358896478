/*
 * Handles a line in conversation: a second caller waiting, a swap between two calls, holding and
 * resuming, and a transfer asked for by the far end. The enclosing state picks its child from the
 * numbers of active and held calls, and the children hand over to one another by similar counts,
 * so a change to the call lists has to come before the decision that rests on it. A swap runs
 * through the holding and then the unholding state, with a timer on the wait for the far end.
 * Tones, timers and flash commands are withdrawn in the exit actions, so that they do not outlast
 * their state.
 */
#include "FxsInterface/CFxsInterfaceState.h"

// A telephone in conversation: with a waiting call, with a held one, and sent on by the far end.
namespace JxTech
{

namespace
{

class CFxsConnectedComplexState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    unsigned ActivatedChildState() const override
    {
        // 1 active and 0 held gives the plain call, 1 and 1 the second-call state, 0 and 1 the
        // state that resumes the held call. Waiting callers play no part in the choice.
        if (GetNbrOfHold() == 0)
        {
            return eFXS_CONNECTED_CALL;
        }
        return GetNbrOfActive() > 0 ? eFXS_CONNECTED_SECONDCALL : eFXS_CONNECTED_UNHOLDING;
    }
    // A digit string may still be under way when the conversation ends.
    void ExitAction() override { m_dialer.Stop(); }

    // A call that is held or waiting makes the telephone ring.
    void OnHook() override
    {
        // A called user may put the handset down for a while and keep the call, if a delay is set.
        // With a delay of 0, with no active call or with a call he made himself, the active calls
        // end at once.
        if (GetNbrOfActive() > 0 && Services().m_uCalleeHangupDelayMs != 0 && IsCalleeCallDirection(GetFirstActiveId()))
        {
            TransitionTo(eFXS_CALLEE_HANGUP_SUPERVISION);
            return;
        }
        TerminateActiveCalls();
        TransitionTo(eFXS_ONHOOK_COMPLEX);
    }

    void Dtmf(char cDigit) override
    {
        // The length has to be given, as a single char has no terminating zero.
        const CString strDigit(&cDigit, 1);
        // Ends at the first index for which GetCall gives 0. With two active calls both get the
        // digit.
        for (unsigned uIndex = 0; const unsigned uCallId = Calls().GetCall(CCallsStates::eACTIVE, uIndex); ++uIndex)
        {
            SendCallMessageA<CCallMessageInfoDtmf>(uCallId, strDigit);
        }
    }

    void ReceiveDtmfString(unsigned uCallId, const CString& rstrDigits) override
    {
        // Digits that come for a call which is held or waiting are dropped, as they would be heard
        // in another conversation.
        if (Calls().GetState(uCallId) == CCallsStates::eACTIVE)
        {
            m_dialer.Dial(rstrDigits);
        }
    }
    // The dialer goes on both when a string has been sent and when the pause timer runs out, so
    // OnTimer comes here too.
    void DialDtmfStringTerminated() override { m_dialer.Continue(); }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_DTMF_PAUSE ? DialDtmfStringTerminated() : CFxsInterfaceState::OnTimer(uTimer);
    }

    bool IsCalleeCallDirection(unsigned uCallId) const
    {
        const CCallTableLock table = m_rContext.LockCallTable();
        const CCall* const pCall = table->GetCall(uCallId);
        // For call 7 a source id of 7 gives false and one of 4 gives true. A call that has left
        // the table counts as not called, so hanging up ends it without delay. The lock lasts
        // until the return, which covers the use of pCall.
        return pCall != nullptr && pCall->GetSrcCallId() != uCallId;
    }

    CDtmfDialer m_dialer{m_rContext};
};

// The handset is down but the active call goes on, until it is lifted again, the far end hangs up
// or the timer runs out.
class CFxsCalleeHangupSupervisionState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION);
        StartTimer(eTIMER_CALLEE_HANGUP, Services().m_uCalleeHangupDelayMs);
    }
    void ExitAction() override { StopTimer(eTIMER_CALLEE_HANGUP); }

    void OffHook() override
    {
        JX_ASSERT(GetNbrOfActive() > 0);
        // The enclosing state chooses its child afresh, so a user who also had a held call is back
        // in the second-call state.
        TransitionTo(eFXS_CONNECTED_COMPLEX);
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstActiveId()}))
        {
            TransitionTo(eFXS_ONHOOK_COMPLEX);
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_CALLEE_HANGUP)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        TerminateCallA(GetFirstActiveId());
        TransitionTo(eFXS_ONHOOK_COMPLEX);
    }
};

// The user talks with the active call, and may offer commands by flash and digit.
class CFxsTalkingState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

    // A derived class that overrides this has to call it too, or the hold tone and the flash
    // commands would outlast the state.
    void ExitAction() override
    {
        StopHoldTone();
        m_rContext.m_flashEventMgr.Disable();
    }

    void RemoteHold(unsigned uCallId, bool) override
    {
        // The tone of a waiting call goes first.
        if (IsFor(uCallId, {GetFirstActiveId()}, __func__) && GetNbrOfUnanswered() == 0)
        {
            UpdateHoldTone(uCallId);
        }
    }

    void TransferRequest(unsigned uCallId) override
    {
        // Just the party the user is talking to may send him on. A request from another call, such
        // as a held one, is refused and the conversation is not disturbed.
        uCallId == GetFirstActiveId() ? TransitionTo(eFXS_CONNECTED_TRANSFEREE) : TransferRejectA(uCallId);
    }
};

// Covers three situations: a call alone, a call with a second caller waiting, and a waiting caller
// left over after the active party hung up. The counts tell them apart, so the line can pass from
// one to the next without a transition.
class CFxsConnectedCallState final : public CFxsTalkingState
{
    using CFxsTalkingState::CFxsTalkingState;

    void ActivatedActivity() override
    {
        Settle({.m_uUnanswered = 1, .m_uActive = 1}, eMODE_CONVERSATION);
        // A caller who is already waiting on entry needs his tone and timers started here, as
        // CallSetup does not run for him again.
        GetNbrOfUnanswered() > 0 ? BeginCallWaiting() : UpdateHoldTone(GetFirstActiveId());
    }

    void ExitAction() override
    {
        StopCallWaitingTone();
        StopAnswerTimer();
        CFxsTalkingState::ExitAction();
    }

    void CallSetup(unsigned uCallId) override
    {
        if (ForwardUnconditional(uCallId))
        {
            return;
        }
        // There is room for one waiting caller: with 1 unanswered already, the next one gets busy.
        // Forwarding comes first, so it works even where call waiting is not allowed.
        if (!MayUse(&SServices::m_bCallWaiting) || GetNbrOfUnanswered() > 0)
        {
            RefuseAsBusy(uCallId);
        }
        else if (NewIncommingCall(uCallId))
        {
            // The new call has to be in the unanswered list by now, because the tone takes its
            // caller ID from the first call there.
            BeginCallWaiting();
            RingNewUnansweredCall(false);
            ServiceNotification(eNOTIFY_CALL_WAITING, uCallId);
        }
    }

    void Flash(EFlashCommand eFlashCommand) override
    {
        // With the relay on, a flash is passed to the far end and has no local effect, not even
        // with a caller waiting.
        if (Services().m_bHookFlashRelay)
        {
            SendCallMessageA<CCallMessageInfoHookFlash>(GetFirstActiveId());
        }
        else if (GetNbrOfActive() == 0 && GetNbrOfUnanswered() == 1)
        {
            // Must come before EndCallWaiting, which would otherwise count 0 active calls and
            // leave for eFXS_TERM_COMPLEX.
            AcceptCallA(GetFirstUnansweredId());
            EndCallWaiting();
        }
        else if (MayUse(&SServices::m_bHold))
        {
            JX_ASSERT(eFlashCommand == eFLASH_COMMAND_GENERIC || eFlashCommand == eFLASH_COMMAND_SECOND_CALL);
            // If a caller is waiting, the holding state accepts him once the active call is on
            // hold.
            TransitionTo(eFXS_CONNECTED_HOLDING);
        }
    }

    // A waiting call outlasts the active one, and a flash then answers it.
    void CallRelease(unsigned uCallId, unsigned) override
    {
        // Read before TakeRelease, since the released call may no longer be in the list
        // afterwards.
        const unsigned uWaitingId = GetFirstUnansweredId();
        if (!TakeRelease(uCallId, {uWaitingId, GetFirstActiveId()}))
        {
            return;
        }
        if (uCallId == uWaitingId)
        {
            EndCallWaiting();
        }
        else if (uWaitingId == uNO_CALL)
        {
            // The active party has gone and nobody waits. With a caller waiting neither branch
            // runs, and his tone and timers go on.
            TransitionTo(eFXS_TERM_COMPLEX);
        }
    }

    // The call waits at the far end's exchange.
    void CallWaitingToneRelay(unsigned uCallId, bool bPlay, const CString& rstrNumber, const CString& rstrName) override
    {
        if (!IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            return;
        }
        if (bPlay)
        {
            StartCallWaitingTone(rstrNumber, rstrName);
            return;
        }
        StopCallWaitingTone();
        UpdateHoldTone(uCallId);
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_NO_ANSWER && uTimer != eTIMER_AUTO_CANCEL)
        {
            CFxsInterfaceState::OnTimer(uTimer);
        }
        else if (OnAnswerTimer(uTimer))
        {
            EndCallWaiting();
        }
    }

    void StartCallWaitingTone(const CString& rstrNumber = {}, const CString& rstrName = {}) const
    {
        StopHoldTone();
        CCallerIdInfo callerId;
        // The line's own waiting caller goes before a number and name relayed by the far end. With
        // neither, the tone still starts, with the caller ID as constructed.
        if (GetNbrOfUnanswered() > 0)
        {
            callerId = GetCallerId(GetFirstUnansweredId());
        }
        else if (!rstrNumber.IsEmpty() || !rstrName.IsEmpty())
        {
            callerId = MakeCallerId(rstrNumber, rstrName);
        }
        Pots().StartCallWaitingToneA(GetChannelId(), &callerId);
    }

    // StopToneA is not told which tone to stop, so where the conversation goes on, UpdateHoldTone
    // has to follow.
    void StopCallWaitingTone() const { StopToneA(); }

    void BeginCallWaiting() const
    {
        StartCallWaitingTone();
        StartAnswerTimer();
        m_rContext.m_flashEventMgr.Enable(eFLASH_COMMAND_SECOND_CALL);
    }

    void EndCallWaiting() const
    {
        StopCallWaitingTone();
        StopAnswerTimer();
        m_rContext.m_flashEventMgr.Disable();
        // With 0 active calls nobody is left to talk to. After a flash has accepted the caller the
        // count is 1, and the state goes on as a plain call.
        GetNbrOfActive() > 0 ? UpdateHoldTone(GetFirstActiveId()) : TransitionTo(eFXS_TERM_COMPLEX);
    }
};

class CFxsConnectedSecondCallState final : public CFxsTalkingState
{
    using CFxsTalkingState::CFxsTalkingState;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_CONVERSATION);
        UpdateHoldTone(GetFirstActiveId());

        // The commands are bits in one set. Releasing the active call is on offer in each case,
        // while a marked call takes the swap away. An unmarked call with conference but no
        // transfer allowed gives three: release, second call and conference.
        unsigned uCommands = eFLASH_COMMAND_RELEASE_ACTIVE;
        uCommands |= m_rContext.m_bMarkedCall ? 0U : eFLASH_COMMAND_SECOND_CALL;
        uCommands |= MayConfer() ? eFLASH_COMMAND_CONFERENCE : 0U;
        uCommands |= MayUse(&SServices::m_bAttendedTransfer) ? eFLASH_COMMAND_TRANSFER : 0U;
        m_rContext.m_flashEventMgr.Enable(uCommands);
        LineTrace(eTRACE_DEBUG, "%s - Call waiting = %s", m_rContext.m_bCallWaiting ? "true" : "false");
    }

    // A caller who was waiting has nothing to do with the other party: neither a flash nor hanging up joins them.
    void Flash(EFlashCommand eFlashCommand) override
    {
        switch (eFlashCommand)
        {
        case eFLASH_COMMAND_GENERIC:
            // A plain flash has one meaning at a time: a conference where that is allowed,
            // otherwise a swap. A caller who had been waiting gets the swap even where conferences
            // are allowed.
            if (!m_rContext.m_bCallWaiting && MayConfer())
            {
                Confer();
            }
            else if (MayUse(&SServices::m_bHold))
            {
                TransitionTo(eFXS_CONNECTED_HOLDING);
            }
            break;
        case eFLASH_COMMAND_RELEASE_ACTIVE:
            TerminateCallA(GetFirstActiveId());
            // The held party has to be resumed by request before the user can talk to it, so the
            // line cannot go straight to the plain call.
            TransitionTo(eFXS_CONNECTED_UNHOLDING);
            break;
        case eFLASH_COMMAND_SECOND_CALL:
            // A swap takes two steps. With A held and B active, the holding state makes that two
            // held calls, and the unholding state then resumes GetFirstHoldId, which must be A,
            // the one held longer, for the swap to work.
            TransitionTo(eFXS_CONNECTED_HOLDING);
            break;
        case eFLASH_COMMAND_CONFERENCE:
            Confer();
            break;
        case eFLASH_COMMAND_TRANSFER:
            Transfer();
        }
    }

    void OnHook() override
    {
        const bool bJoinsThem = !m_rContext.m_bCallWaiting && TransfersOnHook();
        bJoinsThem ? Transfer() : CFxsInterfaceState::OnHook();
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstHoldId(), GetFirstActiveId()}))
        {
            // If the held party left, the active call goes on alone. If the active one left, the
            // held one is not resumed by itself: the user hears a tone and gets it back with a
            // flash.
            TransitionTo(GetNbrOfActive() > 0 ? eFXS_CONNECTED_CALL : eFXS_CONNECTED_TERMINATED);
        }
    }

    bool MayConfer() const
    {
        return MayUse(&SServices::m_bLocalConference) || MayUse(&SServices::m_bExternalConference);
    }
    void Confer() const
    {
        // An external conference goes before a local one where both are allowed.
        TransitionTo(MayUse(&SServices::m_bExternalConference) ? eFXS_EC_COMPLEX : eFXS_CONFERENCE_COMPLEX);
    }
    void Transfer() const { RequestTransfer(eNOTIFY_ATTENDED_TRANSFER, GetFirstActiveId(), GetFirstHoldId()); }
};

class CFxsConnectedHoldingState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override
    {
        // A total of 2 leaves room beside the active call for a held or a waiting one, but not for
        // both.
        Settle({.m_uUnanswered = 1, .m_uActive = 1, .m_uHold = 1, .m_uTotal = 2}, eMODE_CONVERSATION);
        if (Require(GetNbrOfActive() > 0))
        {
            HoldCallA(GetFirstActiveId());
            StartTimer(eTIMER_HOLD_ANSWER, uHOLD_ANSWER_MS);
        }
    }
    void ExitAction() override { StopTimer(eTIMER_HOLD_ANSWER); }

    // A second flash must not ask for another hold while the first request is still open.
    void Flash(EFlashCommand) override {}

    void CallHoldResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetFirstActiveId()}, __func__))
        {
            return;
        }
        if (!bOk)
        {
            ValidateCalls(ms_stACTIVE_AND_HELD); // A waiting caller finds the line busy after all.
            GoToConversation();
            return;
        }

        Calls().SetHold(uCallId);
        // The call just set on hold is counted. Two held calls mean a swap, so the other one is
        // resumed. One held with a caller waiting means that he is accepted. One held alone leads
        // to a new call if the user may make one, otherwise to a plain hold.
        if (GetNbrOfHold() == 2)
        {
            TransitionTo(eFXS_CONNECTED_UNHOLDING);
        }
        else if (GetNbrOfUnanswered() > 0)
        {
            AcceptCallA(GetFirstUnansweredId());
            // Set before the transition, as the second-call state goes by it to keep this caller
            // from being joined with the held party.
            m_rContext.m_bCallWaiting = true;
            TransitionTo(eFXS_CONNECTED_SECONDCALL);
        }
        else
        {
            TransitionTo(MayUse(&SServices::m_bSecondCall) ? eFXS_CONNECTED_CONTROL_COMPLEX : eFXS_CONNECTED_HOLD);
        }
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstActiveId()}))
        {
            GoToOtherCall();
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_HOLD_ANSWER)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        GiveUpHolding(GetFirstActiveId());
        GoToOtherCall();
    }

    // The call that was to be held is gone. A waiting caller is accepted and becomes a plain call;
    // without one the held call is next.
    void GoToOtherCall() const
    {
        if (GetNbrOfUnanswered() == 0)
        {
            GoToHeldCall();
            return;
        }
        AcceptCallA(GetFirstUnansweredId());
        TransitionTo(eFXS_CONNECTED_CALL);
    }
};

// The user has a held call and no conversation until he flashes. The state with the tone derives
// from this one and keeps its handling of flash and release.
class CFxsConnectedHoldState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override { Settle(ms_stTWO_HELD, eMODE_CONVERSATION); }

    void Flash(EFlashCommand) override { TransitionTo(eFXS_CONNECTED_UNHOLDING); }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstHoldId()}))
        {
            TransitionTo(eFXS_TERM_COMPLEX);
        }
    }
};

// The same, with a tone.
class CFxsConnectedTerminatedState final : public CFxsConnectedHoldState
{
    using CFxsConnectedHoldState::CFxsConnectedHoldState;

    void ActivatedActivity() override
    {
        Settle(ms_stONE_HELD, eMODE_CONVERSATION);
        JX_ASSERT(GetNbrOfHold() == 1);
        PlayToneA(eSCENARIO_FAR_END_GONE);
    }
    void ExitAction() override { StopToneA(); }
};

class CFxsConnectedUnholdingState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uRESUME_AGAIN_MS = 1000; // The call may just be agreeing on something else.

    void ActivatedActivity() override
    {
        Settle(ms_stTWO_HELD, eMODE_CONVERSATION);
        // Cleared on entry, or a retry used up on an earlier visit would make the first refusal
        // final.
        m_bRepeated = false;
        if (Require(GetNbrOfHold() > 0))
        {
            UnholdCallA(GetFirstHoldId());
            // Not started again for the second attempt, so it limits both attempts together.
            StartTimer(eTIMER_HOLD_ANSWER, uHOLD_ANSWER_MS);
        }
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_HOLD_ANSWER);
        StopTimer(eTIMER_RESUME_AGAIN);
    }

    void Flash(EFlashCommand) override {}

    void CallUnholdResult(unsigned uCallId, bool bOk) override
    {
        if (!IsFor(uCallId, {GetFirstHoldId()}, __func__))
        {
            return;
        }
        if (bOk)
        {
            Calls().SetActive(uCallId);
            GoToConversation();
        }
        else if (!std::exchange(m_bRepeated, true))
        {
            // At the first refusal the exchange gives false, and the call is asked again after
            // 1000 ms. At the second it gives true, so the call is ended and another held one may
            // get its turn.
            StartTimer(eTIMER_RESUME_AGAIN, uRESUME_AGAIN_MS);
        }
        else
        {
            TerminateCallA(uCallId);
            GoToHeldCall();
        }
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstHoldId()}))
        {
            GoToHeldCall();
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer == eTIMER_RESUME_AGAIN)
        {
            UnholdCallA(GetFirstHoldId());
            return;
        }
        if (uTimer != eTIMER_HOLD_ANSWER)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        LineTrace(eTRACE_ERROR, "%s - Don't receive unhold result in allowed time. Release call %d.", GetFirstHoldId());
        TerminateCallA(GetFirstHoldId());
        GoToHeldCall();
    }

    bool m_bRepeated = false;
};

// The far end has sent the user on to another party. The old call stays active until the new one
// answers, so that the user can go back to it if the transfer fails.
class CFxsConnectedTransfereeState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override
    {
        m_uTargetCallId =
            CallTransferTarget(GetFirstActiveId(), {uCP_CALLER_ID_SHOWN, uCP_RINGING_REPORTED, uCP_REMOTE_HOLD});
        if (m_uTargetCallId == uNO_CALL)
        {
            // Without a target call there is nothing to wait for, so the line goes back to where
            // the request found it.
            TransitionTo(m_rContext.m_ePreviousState);
        }
    }

    void ExitAction() override
    {
        if (m_uTargetCallId != uNO_CALL)
        {
            // Ends a target that has not been answered. CallConnect empties the id beforehand, so
            // an answered call survives the exit.
            TerminateCallA(std::exchange(m_uTargetCallId, uNO_CALL));
        }
        m_ringback.Stop();
    }

    void Flash(EFlashCommand) override {}

    // The lock itself ends only the calls in the lists.
    void LockLine(bool bForced) override
    {
        // Leaving runs ExitAction, which ends the target call.
        bForced ? TransitionTo(eFXS_TERM_COMPLEX) : CFxsInterfaceState::LockLine(bForced);
    }

    void CallRinging(unsigned uCallId, bool bStreamOn, bool) override
    {
        if (IsFor(uCallId, {m_uTargetCallId}, __func__))
        {
            m_ringback.Follow(bStreamOn);
        }
    }

    void CallConnect(unsigned uCallId) override
    {
        if (!IsFor(uCallId, {m_uTargetCallId}, __func__))
        {
            return;
        }
        // The party who asked for the transfer may have gone by now, in which case there is no old
        // call to end.
        if (GetNbrOfActive() > 0)
        {
            TerminateCallA(GetFirstActiveId(), uCAUSE_NORMAL_CLEARING,
                           std::make_unique<CCallReleaseTransfereeTransferor>());
        }
        // Added after the old call has been ended, as GetFirstActiveId above has to name that one
        // and not the target.
        Calls().AddCall(std::exchange(m_uTargetCallId, uNO_CALL), CCallsStates::eACTIVE);
        GoToConversation();
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        // TakeRelease would not do here, as the target is in none of the lists.
        if (!IsFor(uCallId, {m_uTargetCallId}, __func__))
        {
            return;
        }
        if (GetNbrOfActive() > 0)
        {
            // Lets the far end know that its transfer has failed; the conversation with it then
            // goes on.
            TransferRejectA(GetFirstActiveId());
        }
        else if (GetNbrOfHold() == 0 && GetNbrOfUnanswered() > 0)
        {
            // Nobody else is left to talk to, so the waiting caller is answered. This has to
            // precede the count below, which then finds him active.
            AcceptCallA(GetFirstUnansweredId());
        }
        GetNbrOfActive() > 0 ? GoToConversation() : GoToHeldCall();
    }

    unsigned m_uTargetCallId = uNO_CALL; // In none of the line's lists until it is answered.
    CLocalRingback m_ringback{*this};
};

} // namespace

void AddFxsConnectedStates(CFxsInterfaceContext& r)
{
    constexpr EFxsState eFAMILY = eFXS_CONNECTED_COMPLEX;
    // Placed beside the connected family and not in it, as the handset is down here while the
    // family's hang-up handling is for one that is up.
    r.AddState<CFxsCalleeHangupSupervisionState>(eFXS_CALLEE_HANGUP_SUPERVISION, "CALLEE HANGUP SUPERVISION",
                                                 eFXS_ROOT);
    // None of the children is marked as the default, since ActivatedChildState makes the choice.
    r.AddState<CFxsConnectedComplexState>(eFAMILY, "CONNECTED COMPLEX", eFXS_ROOT);
    r.AddState<CFxsConnectedCallState>(eFXS_CONNECTED_CALL, "CONNECTED CALL", eFAMILY);
    r.AddState<CFxsConnectedHoldingState>(eFXS_CONNECTED_HOLDING, "CONNECTED HOLDING", eFAMILY);
    r.AddState<CFxsConnectedHoldState>(eFXS_CONNECTED_HOLD, "CONNECTED HOLD", eFAMILY);
    r.AddState<CFxsConnectedUnholdingState>(eFXS_CONNECTED_UNHOLDING, "CONNECTED UNHOLDING", eFAMILY);
    r.AddState<CFxsConnectedSecondCallState>(eFXS_CONNECTED_SECONDCALL, "CONNECTED SECONDCALL", eFAMILY);
    r.AddState<CFxsConnectedTerminatedState>(eFXS_CONNECTED_TERMINATED, "CONNECTED TERMINATED", eFAMILY);
    r.AddState<CFxsConnectedTransfereeState>(eFXS_CONNECTED_TRANSFEREE, "CONNECTED TRANSFEREE", eFAMILY);
}

} // namespace JxTech
