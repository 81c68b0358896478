/*
 * Takes a call from the PSTN along one of two branches. A caller who may come in waits out the
 * delays, is answered, dials command digits and is put through; one who may not is answered after
 * the same kind of delay and hears a congestion tone, from which a key may lead to voice
 * information. The delay and answer steps are templates that differ in the state they lead to.
 * While the line is not taken, the delaying states and CONTROL COMPLEX watch the pauses between
 * rings to notice a caller who has given up.
 */
#include "FxoInterface/CFxoInterfaceState.h"

// A call from the PSTN is answered: to lead it on, or to tell its caller that the line is not available.
namespace JxTech
{

namespace
{

// The country's delay always counts; the operator's may be cut short by the caller's identity.
template <EFxoState eNEXT>
class CFxoDelayingAnswerState : public CFxoInterfaceState
{
public:
    using CFxoInterfaceState::CFxoInterfaceState;

    void EntryAction() override
    {
        // The state object serves one call after another, so both flags must start afresh.
        m_bCountryDelayExpired = m_bUserDelayExpired = false;
        ClearCall();
        StartTimer(eTIMER_ANSWER_COUNTRY, IFxoProvision::eTIMEOUT_BEFORE_ANSWERING_COUNTRY);
        StartTimer(eTIMER_ANSWER_USER, IFxoProvision::eTIMEOUT_BEFORE_ANSWERING);
        RingOnDetect();
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_WAIT_RING);
        StopTimer(eTIMER_ANSWER_COUNTRY);
        StopTimer(eTIMER_ANSWER_USER);
    }

    void RingOnDetect() override { StartTimer(eTIMER_WAIT_RING, uRING_PAUSE_MS); }
    void RemotePartyHangUp() override { GoOnHook(); }

    void CallerIdDetected(const CCallerIdInfo& rCallerId) override
    {
        NoteCallerId(rCallerId);
        AnswerIfDue();
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_ANSWER_COUNTRY && uTimer != eTIMER_ANSWER_USER)
        {
            uTimer == eTIMER_WAIT_RING ? GoOnHook() : CFxoInterfaceState::OnTimer(uTimer);
            return;
        }
        (uTimer == eTIMER_ANSWER_COUNTRY ? m_bCountryDelayExpired : m_bUserDelayExpired) = true;
        AnswerIfDue();
    }

private:
    void AnswerIfDue() const
    {
        // With 1 s for the country and 3 s for the operator, the answer comes at 3 s. If the
        // identity may cut this short, one received at 0.5 s gives 1 s, and one received at 2 s
        // gives 2 s. A country delay of 4 s would put off the answer to 4 s in these cases.
        if (m_bCountryDelayExpired &&
            (m_bUserDelayExpired || (m_rContext.m_stCallerId && m_rContext.m_bFeatureRespondAfterCallerId)))
        {
            TransitionTo(eNEXT);
        }
    }

    bool m_bCountryDelayExpired = false;
    bool m_bUserDelayExpired = false;
};

// Takes the line and goes on to eNEXT: at once where the line counts as taken or need not be taken
// yet, else with LineTaken. If no current shows in time, the line goes on hook, and the idle state
// gives it back.
template <EFxoState eNEXT>
class CFxoAnsweringState : public CFxoInterfaceState
{
public:
    using CFxoInterfaceState::CFxoInterfaceState;

    void ActivatedActivity() override
    {
        ClearCall();
        if (!TakesLineNow() || TakeLine())
        {
            TransitionTo(eNEXT);
        }
    }
    void ExitAction() override { StopTimer(eTIMER_TAKE_LINE); }

    void LineTaken() override { TransitionTo(eNEXT); }
    void RemotePartyHangUp() override { GoOnHook(); }
    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_TAKE_LINE ? GoOnHook() : CFxoInterfaceState::OnTimer(uTimer);
    }

private:
    virtual bool TakesLineNow() const { return true; }
};

// The caller's keys, and their timers, belong to the command digits.
class CFxoCollectingState : public CFxoInterfaceState
{
public:
    using CFxoInterfaceState::CFxoInterfaceState;

    void ExitAction() override
    {
        m_rContext.m_commandDigits.Terminate();
        StopTimer(eTIMER_CALL_FAILURE);
    }

    void DtmfDetect(char cDigit) override { m_rContext.m_commandDigits.Dtmf(cDigit); }
    void DtmfTerminated(char cDigit) override { m_rContext.m_commandDigits.DtmfOff(cDigit); }
    void CommandFailed() override { StartTimer(eTIMER_CALL_FAILURE, eTIMEOUT_END_ON_CALL_FAILURE); }

    void OnTimer(unsigned uTimer) override
    {
        // Timers are told apart by number: 1999 would go to the command digits, 2010 is the call
        // failure handled here, and the others from 2000 up go to the base class.
        if (uTimer < eTIMER_FIRST)
        {
            m_rContext.m_commandDigits.Timer(uTimer);
            return;
        }
        uTimer == eTIMER_CALL_FAILURE ? GoOnHook() : CFxoInterfaceState::OnTimer(uTimer);
    }
};

using CFxoWaitBeforeAnsweringState = CFxoDelayingAnswerState<eFXO_TAKING_LINE_FROM_PSTN>;

class CFxoTakingLineFromPstnState final : public CFxoAnsweringState<eFXO_CONTROL_COMPLEX>
{
    using CFxoAnsweringState::CFxoAnsweringState;

    // To wait for the callee means to let the line ring on: CONTROL PROGRESSING then takes it when
    // the callee has answered.
    bool TakesLineNow() const override { return !m_rContext.IsFeatureEnabled(IFxoProvision::eFEATURE_WAIT_FOR_CALLEE); }
};

// Parent of the states that lead a caller on. It holds two limits for them, the connection guard,
// which each of the three starts again on entry, and the ring timer, and hangs up when either runs
// out. HangUp releases the placed call too, if there is one.
class CFxoControlComplexState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void EntryAction() override
    {
        ResetLineToProtocolConnectionGuard();
        RingOnDetect();
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_WAIT_RING);
        StopTimer(eTIMER_CONNECTION_GUARD);
    }

    // Until the line is taken, only its ringing shows that the caller is still there.
    void RingOnDetect() override
    {
        if (!m_rContext.m_bLineTaken)
        {
            StartTimer(eTIMER_WAIT_RING, uRING_PAUSE_MS);
        }
    }

    // An identity that comes so late may be that of another caller, when the one before him has given up.
    void CallerIdDetected(const CCallerIdInfo& rCallerId) override
    {
        // No identity counts the same as an empty one. None before and 100 now differ, so the
        // digits start again for the new caller; none before and an empty one now are equal, and
        // nothing is disturbed.
        const auto stBefore = m_rContext.m_stCallerId.value_or(CFxoInterfaceContext::SCallerId());
        NoteCallerId(rCallerId);
        if (!m_rContext.m_bLineSeized && m_rContext.m_stCallerId != stBefore)
        {
            TransitionTo(eFXO_CONTROL_DIAL);
        }
    }

    void DialToneDetected() override { HangUp(); } // The exchange's: the caller is gone, or there was none.
    void RemotePartyHangUp() override { HangUp(); }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_CONNECTION_GUARD || uTimer == eTIMER_WAIT_RING ? HangUp()
                                                                        : CFxoInterfaceState::OnTimer(uTimer);
    }
};

// Lets the caller choose his callee by command digits, and places the call under the identity the
// network gave, or under the one provisioned for the line if it gave none.
class CFxoControlDialState final : public CFxoCollectingState
{
    using CFxoCollectingState::CFxoCollectingState;

    void EntryAction() override
    {
        m_rContext.m_commandDigits.Reset(CCommandDigitsInterface::eNORMAL);
        ResetLineToProtocolConnectionGuard();
        ClearCall();
    }

    void MakeCall(const CCallProperties& rCalled) override
    {
        m_rContext.m_uCallId = PlaceCall(GetCaller(), rCalled);
        TransitionTo(eFXO_CONTROL_PROGRESSING);
    }

    void CommandFailed() override
    {
        // Without the feature the failure is dropped and the state stays; the parent's connection
        // guard remains the limit.
        if (m_rContext.m_bFeatureForceEndOnFailure)
        {
            CFxoCollectingState::CommandFailed();
        }
    }

    CCallProperties GetCaller() const
    {
        CCallProperties caller;
        // An identity without number or name still counts, and the provisioned one is not put in
        // its place.
        if (const auto& rstCallerId = m_rContext.m_stCallerId)
        {
            caller.SetPropertyStr(uCP_E164, rstCallerId->m_strNumber);
            caller.SetPropertyStr(uCP_NAME, rstCallerId->m_strName);
            if (rstCallerId->m_bHidden)
            {
                caller.SetPropertyInt(uCP_PI, CCallProperties::ePI_RESTRICTED);
            }
        }
        else
        {
            m_rContext.m_pFxoProvision->GetCallerIdentityProperties(m_rContext.m_id, caller);
        }
        return caller;
    }
};

// Waits for the callee and follows his ringing with a local ringback. Two things must come
// together for IN PROGRESS, the callee's answer and a taken line. m_bConnected marks the first, so
// that an early LineTaken is not mistaken for both.
class CFxoControlProgressingState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void ActivatedActivity() override
    {
        ResetLineToProtocolConnectionGuard();
        m_bConnected = false;
    }

    void ExitAction() override
    {
        m_ringback.Stop();
        StopTimer(eTIMER_TAKE_LINE);
    }

    void CallRinging(unsigned uCallId, bool bStreamOn, bool bProgress) override
    {
        IsCurrent(uCallId) ? m_ringback.Follow(bStreamOn)
                           : CFxoInterfaceState::CallRinging(uCallId, bStreamOn, bProgress);
    }

    void CallConnect(unsigned uCallId) override
    {
        if (!IsCurrent(uCallId))
        {
            CFxoInterfaceState::CallConnect(uCallId);
            return;
        }
        m_bConnected = true;
        StopTimer(eTIMER_WAIT_RING); // Seizing the line ends the ringing.
        // True straight away if the line was taken before the callee was called. If it was left
        // ringing, it is seized now, and with verification its current has to be awaited.
        if (TakeLine())
        {
            TransitionTo(eFXO_IN_PROGRESS);
        }
    }

    // A line that is not verified is taken before its current is seen.
    void LineTaken() override
    {
        if (!m_bConnected)
        {
            LineTrace(eTRACE_DEBUG, "%s - LineTaken received before CallConnect in state %s.", GetDisplayName());
            return;
        }
        TransitionTo(eFXO_IN_PROGRESS);
    }

    void CallRelease(unsigned uCallId, unsigned uCause) override
    {
        if (!IsCurrent(uCallId))
        {
            CFxoInterfaceState::CallRelease(uCallId, uCause);
            return;
        }
        // Kept across the transition for the error state, which sets it back when it is left.
        m_rContext.m_uLastCause = uCause;
        m_rContext.ForgetCall(uCallId);
        TransitionTo(eFXO_CONTROL_STATUS_ERROR);
    }

    void OnTimer(unsigned uTimer) override
    {
        // The callee has answered but the line shows no current, so his call is released as well.
        uTimer == eTIMER_TAKE_LINE ? HangUp() : CFxoInterfaceState::OnTimer(uTimer);
    }

    bool m_bConnected = false;
    CLocalRingback m_ringback{*this};
};

// Plays a failure tone to the caller. The end comes with eTIMER_CALL_FAILURE if the feature is on,
// else with the parent's connection guard.
class CFxoControlStatusErrorState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void EntryAction() override
    {
        ClearCall();
        ResetLineToProtocolConnectionGuard();
        if (m_rContext.m_bFeatureForceEndOnFailure)
        {
            StartTimer(eTIMER_CALL_FAILURE, eTIMEOUT_END_ON_CALL_FAILURE);
        }
        PlayFailureTone();
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_CALL_FAILURE);
        StopToneA();
        m_rContext.m_uLastCause = uCAUSE_NONE;
    }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_CALL_FAILURE ? HangUp() : CFxoInterfaceState::OnTimer(uTimer);
    }
};

class CFxoLineUnavailableComplexState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    unsigned ActivatedChildState() const override
    {
        // A caller met while dialing out is already on the line and hears the tone at once; one
        // who has just rung goes through the delays first.
        return m_rContext.m_bLineTaken ? eFXO_UNAVAILABLE_PLAY_ERROR_TONE : eFXO_UNAVAILABLE_WAIT_BEFORE_ANSWERING;
    }

    void RemotePartyHangUp() override { GoOnHook(); }
};

using CFxoLineUnavailableWaitBeforeAnsweringState = CFxoDelayingAnswerState<eFXO_UNAVAILABLE_TAKING_LINE>;
using CFxoLineUnavailableTakingLineState = CFxoAnsweringState<eFXO_UNAVAILABLE_PLAY_ERROR_TONE>;

// The tone runs for 10 s and then the line goes on hook, unless the caller presses * before that
// and voice information exists. The timer and the tone both stop on exit.
class CFxoLineUnavailablePlayErrorToneState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    static constexpr unsigned uTONE_MS = 10'000;

    void EntryAction() override
    {
        ClearCall();
        StartTimer(eTIMER_LINE_UNAVAILABLE, uTONE_MS);
        PlayToneA(eSCENARIO_CONGESTION);
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_LINE_UNAVAILABLE);
        StopToneA();
    }

    void DtmfDetect(char cDigit) override
    {
        if (cDigit == '*' && HasVoiceInformation())
        {
            TransitionTo(eFXO_UNAVAILABLE_VOICE_INFO);
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_LINE_UNAVAILABLE ? GoOnHook() : CFxoInterfaceState::OnTimer(uTimer);
    }
};

// Gives voice information and passes the caller's keys to the command digits. The parent here has
// no connection guard, unlike CONTROL COMPLEX, so this state starts, handles and stops it alone.
class CFxoLineUnavailableVoiceInfoState final : public CFxoCollectingState
{
    using CFxoCollectingState::CFxoCollectingState;

    void EntryAction() override
    {
        StartVoiceInformation();
        ResetLineToProtocolConnectionGuard();
        ClearCall();
    }

    void ExitAction() override
    {
        // Overriding hides the base's clean-up, so it is called by name to terminate the command
        // digits.
        CFxoCollectingState::ExitAction();
        StopTimer(eTIMER_CONNECTION_GUARD);
    }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_CONNECTION_GUARD ? GoOnHook() : CFxoCollectingState::OnTimer(uTimer);
    }
};

} // namespace

// CONTROL COMPLEX begins with its default, CONTROL DIAL. LINE UNAVAILABLE COMPLEX is given no
// default, as it picks its child in ActivatedChildState. The delay and answer templates are used
// twice, under the root and under the latter, with different targets.
void AddFxoIncomingStates(CFxoInterfaceContext& r)
{
    r.AddState<CFxoWaitBeforeAnsweringState>(eFXO_WAIT_BEFORE_ANSWERING, "WAIT BEFORE ANSWERING", eFXO_ROOT);
    r.AddState<CFxoTakingLineFromPstnState>(eFXO_TAKING_LINE_FROM_PSTN, "TAKING LINE FROM PSTN", eFXO_ROOT);

    constexpr EFxoState eCONTROL = eFXO_CONTROL_COMPLEX;
    r.AddState<CFxoControlComplexState>(eCONTROL, "CONTROL COMPLEX", eFXO_ROOT);
    r.AddState<CFxoControlDialState>(eFXO_CONTROL_DIAL, "CONTROL DIAL", eCONTROL, r.eDEFAULT_SUB_STATE);
    r.AddState<CFxoControlProgressingState>(eFXO_CONTROL_PROGRESSING, "CONTROL PROGRESSING", eCONTROL);
    r.AddState<CFxoControlStatusErrorState>(eFXO_CONTROL_STATUS_ERROR, "CONTROL STATUS ERROR", eCONTROL);

    constexpr EFxoState eUNAVAILABLE = eFXO_UNAVAILABLE_COMPLEX;
    r.AddState<CFxoLineUnavailableComplexState>(eUNAVAILABLE, "LINE UNAVAILABLE COMPLEX", eFXO_ROOT);
    r.AddState<CFxoLineUnavailableWaitBeforeAnsweringState>(eFXO_UNAVAILABLE_WAIT_BEFORE_ANSWERING,
                                                            "LINE UNAVAILABLE WAIT BEFORE ANSWERING", eUNAVAILABLE);
    r.AddState<CFxoLineUnavailableTakingLineState>(eFXO_UNAVAILABLE_TAKING_LINE, "LINE UNAVAILABLE TAKING LINE",
                                                   eUNAVAILABLE);
    r.AddState<CFxoLineUnavailablePlayErrorToneState>(eFXO_UNAVAILABLE_PLAY_ERROR_TONE,
                                                      "LINE UNAVAILABLE PLAY ERROR TONE", eUNAVAILABLE);
    r.AddState<CFxoLineUnavailableVoiceInfoState>(eFXO_UNAVAILABLE_VOICE_INFO, "LINE UNAVAILABLE VOICE INFO",
                                                  eUNAVAILABLE);
}

} // namespace JxTech
