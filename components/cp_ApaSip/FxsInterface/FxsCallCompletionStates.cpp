#include "FxsInterface/CFxsInterfaceState.h"

// The line completes a call that once found its party busy or absent, while the handset is on hook.
namespace JxTech
{

namespace
{

// What both states do with the call by which the party is polled, which is the active one.
class CFxsCallCompletionState : public CFxsInterfaceState
{
public:
    using CFxsInterfaceState::CFxsInterfaceState;

    void CancelCallCompletion() override { GiveUp(eCC_POLL_CANCELLED); }

    // The lock itself ends only calls, and there may be none yet.
    void LockLine(bool bForced) override
    {
        bForced ? GiveUp(eCC_POLL_ABANDONED) : CFxsInterfaceState::LockLine(bForced);
    }

protected:
    static constexpr unsigned uPATIENCE_MS = 60'000;

    // Any other call is ended.
    bool IsPollCall(unsigned uCallId, const char* pszEvent) const
    {
        if (!IsFor(uCallId, {GetFirstActiveId()}, pszEvent))
        {
            TerminateCallA(uCallId);
            return false;
        }
        return true;
    }

    // False when the sound that the far end offers is to be taken for its busy tone.
    bool NoteRinging(unsigned uCallId, bool bStreamOn, bool bProgress)
    {
        JX_ASSERT((bProgress && bStreamOn) || !bProgress);
        if (bProgress && m_rContext.IsServiceEnabled(eSERVICE_CC_EARLY_MEDIA_CCBS))
        {
            GiveUp(eCC_POLL_BUSY);
            return false;
        }
        const ECallProgression eRinging = bStreamOn ? ePROGRESSION_RINGING_WITH_STREAM : ePROGRESSION_RINGING;
        SetCallprogressionFlag(uCallId, bProgress ? ePROGRESSION_PROGRESSING : eRinging);
        return true;
    }

    void SetCallprogressionFlag(unsigned uCallId, ECallProgression eProgression) const
    {
        WithCall(uCallId, "SetCallprogressionFlag - Unable to set call progression information", [=](CCall& rCall) {
            rCall.GetCallPeer(uCallId)->GetProperties().SetPropertyInt(uCP_CC_PROGRESSION, eProgression);
        });
    }

    void GiveUp(EPollCallCompletionResult eResult, EFxsState eState = eFXS_ONHOOK_COMPLEX)
    {
        m_ePollResult = eResult;
        TransitionTo(eState);
    }

    // Leaves the poll and its call to the next state.
    void HandOver(EFxsState eState)
    {
        m_ePollResult.reset();
        TransitionTo(eState);
    }

    void EndPollUnlessHandedOver() const
    {
        if (m_ePollResult && m_rContext.m_stCallCompletionToPoll)
        {
            TerminateActiveCalls();
            CallCompletionPollingResult(*m_ePollResult);
        }
    }

    std::optional<EPollCallCompletionResult> m_ePollResult; // What the exit reports.
};

class CFxsOnHookCallCompletionPollingState final : public CFxsCallCompletionState
{
    using CFxsCallCompletionState::CFxsCallCompletionState;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_IDLE);
        m_ePollResult = eCC_POLL_NO_ANSWER;
        if (!JX_ASSERT(m_rContext.m_stCallCompletionToPoll))
        {
            LineTrace(eTRACE_WARNING,
                      "%s - %s - Cannot poll call completion because that no informations are available.",
                      GetDisplayName());
            TransitionTo(eFXS_ONHOOK_IDLE);
            return;
        }
        CreateCall(m_rContext.m_stCallCompletionToPoll->m_destination, eCC_ACTION_POLL);
        StartTimer(eTIMER_CC_POLLING, uPATIENCE_MS);
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_CC_POLLING);
        EndPollUnlessHandedOver();
    }

    void OffHook() override { GiveUp(eCC_POLL_ABANDONED, eFXS_CONTROL_COMPLEX); }

    // The line has its channel already.
    void CallSetup(unsigned uCallId) override
    {
        if (!ForwardUnconditional(uCallId) && NewIncommingCall(uCallId))
        {
            ResetCallCompletionActivation();
            GiveUp(eCC_POLL_ABANDONED, eFXS_ONHOOK_RINGING);
        }
    }

    void CallRinging(unsigned uCallId, bool bStreamOn, bool bProgress) override
    {
        if (IsPollCall(uCallId, __func__) && NoteRinging(uCallId, bStreamOn, bProgress) &&
            (!bProgress || m_rContext.IsServiceEnabled(eSERVICE_CC_EARLY_MEDIA_CCNR)))
        {
            HandOver(eFXS_ONHOOK_CC_RINGING);
        }
    }

    void CallConnect(unsigned uCallId) override
    {
        if (IsPollCall(uCallId, __func__))
        {
            SetCallprogressionFlag(uCallId, ePROGRESSION_CONNECTED);
            HandOver(eFXS_ONHOOK_CC_RINGING);
        }
    }

    void CallRelease(unsigned uCallId, unsigned uCause) override
    {
        if (TakeRelease(uCallId, {GetFirstActiveId()}))
        {
            GiveUp(uCause == uCAUSE_USER_BUSY ? eCC_POLL_BUSY : eCC_POLL_NO_ANSWER);
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_CC_POLLING)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        LineTrace(eTRACE_DEBUG, "%s - %s - The call completion polling is canceled because the user doesn't respond.",
                  GetDisplayName());
        GiveUp(eCC_POLL_NO_ANSWER);
    }
};

class CFxsOnHookCallCompletionRingingState final : public CFxsCallCompletionState
{
    using CFxsCallCompletionState::CFxsCallCompletionState;

    void ActivatedActivity() override
    {
        m_ePollResult = eCC_POLL_NO_ANSWER;
        if (!m_rContext.m_stCallCompletionToExecute && !m_rContext.m_stCallCompletionToPoll)
        {
            Fail("No call completion informations available.");
            return;
        }
        m_rContext.SetLineMode(eMODE_IN_USE);
        Pots().StartRingA(GetChannelId(), RING_BELLCORE_DR2, nullptr);
        StartTimer(eTIMER_CC_RINGING, uPATIENCE_MS);
        m_rContext.m_stCallCompletionToExecute ? BeginExecution() : TakeOverPoll();
    }

    void BeginExecution() const
    {
        ValidateCalls(ms_stNO_CALL);
        if (m_rContext.m_stCallCompletionToPoll)
        {
            CallCompletionPollingResult(eCC_POLL_ABANDONED);
            LineTrace(eTRACE_ERROR, "%s - Call completion to poll and execute present.");
        }
    }

    void TakeOverPoll()
    {
        ValidateCalls(ms_stONE_ACTIVE);
        if (GetNbrOfActive() == 0)
        {
            Fail("No call present for the call completion polling.");
        }
        else if (GetCallCompletionAction(GetFirstActiveId()) != eCC_ACTION_POLL)
        {
            Fail("The call does not contain the valid call completion action.");
        }
        else if (GetCallProgressionFlag(GetFirstActiveId()) == ePROGRESSION_CONNECTED)
        {
            LetThePartyHearRingback();
        }
    }

    void ExitAction() override
    {
        if (std::exchange(m_bTonePlaying, false))
        {
            StopToneA();
        }
        EndPollUnlessHandedOver();
        Pots().StopRingA(GetChannelId());
        StopTimer(eTIMER_CC_RINGING);
    }

    void OffHook() override { HandOver(eFXS_CONTROL_COMPLEX); }

    void CallRinging(unsigned uCallId, bool bStreamOn, bool bProgress) override
    {
        if (IsPollCall(uCallId, __func__))
        {
            m_rContext.m_stCallCompletionToPoll ? static_cast<void>(NoteRinging(uCallId, bStreamOn, bProgress))
                                                : Fail("Unexpected call progress.");
        }
    }

    void CallConnect(unsigned uCallId) override
    {
        if (!IsPollCall(uCallId, __func__))
        {
            return;
        }
        if (!m_rContext.m_stCallCompletionToPoll)
        {
            Fail("Unexpected call connect.");
            return;
        }
        SetCallprogressionFlag(uCallId, ePROGRESSION_CONNECTED);
        LetThePartyHearRingback();
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (!TakeRelease(uCallId, {GetFirstActiveId()}))
        {
            return;
        }
        if (JX_ASSERT(m_rContext.m_stCallCompletionToPoll))
        {
            EndCallCompletion(m_rContext.m_stCallCompletionToPoll, eCC_END_DEACTIVATED);
            LineTrace(eTRACE_WARNING,
                      "%s - %s - Receive a negative response after a ringing. Deactivate the call completion.",
                      GetDisplayName());
        }
        else
        {
            LineTrace(eTRACE_ERROR, "%s - %s - Unexpected call release.", GetDisplayName());
        }
        TransitionTo(eFXS_ONHOOK_COMPLEX);
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_CC_RINGING)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        LineTrace(eTRACE_DEBUG, "%s - The call completion is canceled because the user doesn't respond.");
        EndCallCompletion(m_rContext.m_stCallCompletionToExecute, eCC_END_EXPIRED);
        EndCallCompletion(m_rContext.m_stCallCompletionToPoll, eCC_END_EXPIRED);
        TerminateActiveCalls();
        TransitionTo(eFXS_ONHOOK_COMPLEX);
    }

    // It has answered before the user.
    void LetThePartyHearRingback()
    {
        if (!std::exchange(m_bTonePlaying, true))
        {
            PlayToneA(eSCENARIO_RINGBACK_FOR_CALLER);
        }
    }

    void Fail(const char* pszWhy)
    {
        LineTrace(eTRACE_ERROR, "%s - %s", pszWhy);
        JX_ASSERT_MSG(false, pszWhy);
        GiveUp(eCC_POLL_ABANDONED);
    }

    bool m_bTonePlaying = false;
};

} // namespace

void AddFxsCallCompletionStates(CFxsInterfaceContext& r)
{
    r.AddState<CFxsOnHookCallCompletionPollingState>(eFXS_ONHOOK_CC_POLLING, "ONHOOK CALLCOMPLETIONPOLLING",
                                                     eFXS_ONHOOK_COMPLEX);
    r.AddState<CFxsOnHookCallCompletionRingingState>(eFXS_ONHOOK_CC_RINGING, "ONHOOK CALLCOMPLETIONRINGING",
                                                     eFXS_ONHOOK_COMPLEX);
}

} // namespace JxTech
