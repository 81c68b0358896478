/*
 * Carries a call out to the telephone network, and then the conversation of either direction. An
 * outgoing call seizes the line, may wait for the exchange's dial tone, pauses, sends the digits
 * and reports the connection; incoming calls join at IN PROGRESS. From there a transfer runs a
 * second call beside the first and comes back with the one that is left. The call's id and number
 * are kept in the context, while dialers, ringback and the target's id belong to single states,
 * which clean them up on exit.
 */
#include "FxoInterface/CFxoInterfaceState.h"

// A call to the PSTN is dialled; and the conversation, whichever side has called.
namespace JxTech
{

namespace
{

// The far end may end the call at any moment.
class CFxoWithCallState : public CFxoInterfaceState
{
public:
    using CFxoInterfaceState::CFxoInterfaceState;

    void RemotePartyHangUp() override { HangUp(); }

    // A release of some other call goes up the tree. For the call in hand the id is forgotten
    // before OnCallGone, so that the next state does not release once more what has already ended.
    void CallRelease(unsigned uCallId, unsigned uCause) override
    {
        if (!IsCurrent(uCallId))
        {
            CFxoInterfaceState::CallRelease(uCallId, uCause);
            return;
        }
        m_rContext.ForgetCall(uCallId);
        OnCallGone();
    }

private:
    virtual void OnCallGone() const { GoOnHook(); }
};

// Seizes the line for an outgoing call. The way on is LineTaken and then, with the feature on, the
// dial tone. If a ring comes instead, or no dial tone in time, the line is taken to belong to an
// incoming call, which goes first.
class CFxoTakingLineOnPstnState final : public CFxoWithCallState
{
    using CFxoWithCallState::CFxoWithCallState;

    void ActivatedActivity() override
    {
        // If TakeLine says true, no event is awaited and the step is made by hand.
        if (TakeLine())
        {
            LineTaken();
        }
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_DIAL_TONE_DETECTION);
        StopTimer(eTIMER_TAKE_LINE);
    }

    void LineTaken() override
    {
        StopTimer(eTIMER_TAKE_LINE);
        m_rContext.m_bFeatureDialToneDetection ? StartTimer(eTIMER_DIAL_TONE_DETECTION, eTIMEOUT_DIAL_TONE_DETECTION)
                                               : TransitionTo(eFXO_DIAL_ON_PSTN_COMPLEX);
    }

    void DialToneDetected() override
    {
        if (m_rContext.m_bFeatureDialToneDetection)
        {
            TransitionTo(eFXO_DIAL_ON_PSTN_COMPLEX);
        }
    }

    void RingOnDetect() override
    {
        if (m_rContext.m_bLineTaken)
        {
            YieldToCaller();
        }
    }

    void RemotePartyHangUp() override { HangUp(uCAUSE_RESOURCE_UNAVAILABLE); }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer == eTIMER_TAKE_LINE)
        {
            // Released first, because SendTakeLineA asks nothing while m_bLineSeized is set, and
            // the verifying state has to seize the line afresh.
            SendReleaseLineA();
            SendCallReleaseA(GetCallId(), uCAUSE_RESOURCE_UNAVAILABLE);
            FreeChannel(); // The cable may stay out for months.
            TransitionTo(eFXO_VERIFYING_LINE);
            return;
        }
        uTimer == eTIMER_DIAL_TONE_DETECTION ? YieldToCaller() : CFxoInterfaceState::OnTimer(uTimer);
    }

    // The line was seized just as somebody was calling it.
    void YieldToCaller() const
    {
        SendCallReleaseA(GetCallId(), uCAUSE_RESOURCE_UNAVAILABLE);
        if (m_rContext.IsFeatureEnabled(IFxoProvision::eFEATURE_INCOMING_CALLS))
        {
            TransitionTo(m_rContext.m_bLineTaken ? eFXO_CONTROL_COMPLEX : eFXO_TAKING_LINE_FROM_PSTN);
        }
        else if (AnswersToRefuse())
        {
            TransitionTo(eFXO_UNAVAILABLE_COMPLEX);
        }
        else
        {
            // DO NOT ANSWER does not give the line back by itself.
            SendReleaseLineA();
            TransitionTo(eFXO_DO_NOT_ANSWER);
        }
    }
};

using CFxoDialOnPstnComplexState = CFxoWithCallState;

class CFxoWaitBeforeDialingOnPstnState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void ActivatedActivity() override
    {
        SendCallProgressA(GetCallId(), std::make_unique<CCallProgressInfoProceed>());
        // The longer of the two pauses counts: 500 ms and 1200 ms make 1200 ms, not their sum.
        StartTimer(eTIMER_WAIT_BEFORE_DIALING, std::max(m_rContext.GetTimeout(eTIMEOUT_PRE_DIAL),
                                                        m_rContext.GetTimeout(eTIMEOUT_PRE_DIAL_COUNTRY)));
    }
    void ExitAction() override { StopTimer(eTIMER_WAIT_BEFORE_DIALING); }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_WAIT_BEFORE_DIALING)
        {
            CFxoInterfaceState::OnTimer(uTimer);
        }
        else if (m_rContext.m_strCalledNumber.IsEmpty())
        {
            // Nothing to dial: the caller is connected straight away and dials for himself.
            SendCallConnectA(GetCallId());
            TransitionTo(eFXO_IN_PROGRESS);
        }
        else
        {
            TransitionTo(eFXO_DIALING_ON_PSTN);
        }
    }
};

// Sends the number piece by piece. The end of a digit string and the end of a pause both lead to
// Continue, and when that returns false the call is reported as connected, without awaiting an
// answer from the far end. A hang-up or a release is handled by the parent state.
class CFxoDialingOnPstnState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void ActivatedActivity() override { m_dialer.Dial(m_rContext.m_strCalledNumber); }
    void ExitAction() override { m_dialer.Stop(); }

    void DialDtmfStringTerminated() override
    {
        if (!m_dialer.Continue())
        {
            SendCallConnectA(GetCallId());
            TransitionTo(eFXO_IN_PROGRESS);
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_DIAL_DTMF_PAUSE ? DialDtmfStringTerminated() : CFxoInterfaceState::OnTimer(uTimer);
    }

    CDtmfDialer m_dialer{m_rContext};
};

class CFxoInProgressState final : public CFxoWithCallState
{
    using CFxoWithCallState::CFxoWithCallState;

    void ActivatedActivity() override
    {
        if (GetCallId() == uNO_CALL) // It has ended during a transfer that failed.
        {
            // OnCallGone makes the transition. Going on would fail the assertion in IsSource,
            // which needs a call.
            OnCallGone();
            return;
        }
        // Kept in the context, because RELEASE BLOCKING picks its first delay by it after this
        // state is left.
        m_rContext.m_bCallFromPstn = IsSource();
        m_bCallerMayBeGone = m_rContext.m_bCallFromPstn;
        if (m_bCallerMayBeGone)
        {
            StartTimer(eTIMER_DIAL_TONE_DETECTION, uGONE_CALLER_MS);
        }
        // Done on entry too, as the tone stops on exit and a failed transfer comes back here.
        UpdateHoldTone(GetCallId());
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_DIAL_TONE_DETECTION);
        m_dialer.Stop();
        StopHoldTone();
    }

    void OnCallGone() const override
    {
        const bool bBlock = m_rContext.IsFeatureEnabled(IFxoProvision::eFEATURE_BLOCKING_AFTER_CALL);
        TransitionTo(bBlock ? eFXO_RELEASE_BLOCKING : eFXO_ON_HOOK_IDLE);
    }

    // The exchange's: the caller had given up before he was answered. Later in a call it may follow a flash, or keys by
    // which a PBX transfers it.
    void DialToneDetected() override
    {
        if (m_bCallerMayBeGone)
        {
            HangUp();
        }
    }

    void DtmfDetect(char cDigit) override { SendCallMessageA<CCallMessageInfoDtmf>(GetCallId(), CString(&cDigit, 1)); }

    void ReceiveDtmfString(unsigned uCallId, const CString& rstrDigits) override
    {
        if (!IsCurrent(uCallId))
        {
            CFxoInterfaceState::ReceiveDtmfString(uCallId, rstrDigits);
            return;
        }
        // From now on a dial tone may be the answer to these keys, so it no longer ends the call.
        m_bCallerMayBeGone = false;
        m_dialer.Dial(rstrDigits);
    }
    void DialDtmfStringTerminated() override { m_dialer.Continue(); }

    void ReceiveHookFlash(unsigned uCallId) override
    {
        IsCurrent(uCallId) ? m_rContext.m_pPstnCtrl->GenerateFlashA(m_rContext.m_uChannelId)
                           : CFxoInterfaceState::ReceiveHookFlash(uCallId);
    }

    void RemoteHold(unsigned uCallId, bool) override
    {
        IsCurrent(uCallId) ? UpdateHoldTone(uCallId) : SyslogUnexpectedCalls(uCallId, __func__);
    }

    void TransferRequest(unsigned uCallId) override
    {
        IsCurrent(uCallId) ? TransitionTo(eFXO_TRANSFERING) : TransferRejectA(uCallId);
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer == eTIMER_DIAL_TONE_DETECTION)
        {
            m_bCallerMayBeGone = false;
            return;
        }
        uTimer == eTIMER_DIAL_DTMF_PAUSE ? DialDtmfStringTerminated() : CFxoInterfaceState::OnTimer(uTimer);
    }

    bool IsSource() const
    {
        const CCallTableLock table = m_rContext.LockCallTable();
        // The lock is held until the comparison is done, as pCall comes from the table.
        const CCall* const pCall = table->GetCall(GetCallId());
        return JX_ASSERT(pCall != nullptr) && pCall->GetSrcCallPeer()->GetInterfaceId() == m_rContext.m_id;
    }

    // The tone begins at once. It must last for 3 s, and one with pauses takes up to 6 s. Most keys are not told here.
    static constexpr unsigned uGONE_CALLER_MS = 7000;

    bool m_bCallerMayBeGone = false;
    CDtmfDialer m_dialer{m_rContext};
};

// Runs two calls at once: the transferor's stays in m_uCallId, the target's in m_uTargetCallId.
// When the target answers, it takes the transferor's place; when it fails, the transferor gets the
// line back. The transferor may leave first, and then the target rings on alone.
class CFxoTransferingState final : public CFxoWithCallState
{
    using CFxoWithCallState::CFxoWithCallState;

    void ActivatedActivity() override
    {
        ResetLineToProtocolConnectionGuard();
        m_uTargetCallId = CallTransferTarget(GetCallId(), {uCP_REMOTE_HOLD});
        // No target, no transfer: the first call goes on, and the exit stops the guard.
        if (m_uTargetCallId == uNO_CALL)
        {
            TransitionTo(eFXO_IN_PROGRESS);
        }
    }

    void ExitAction() override
    {
        // Does nothing where the id was already cleared, as after an answer or a release.
        ReleaseTarget(uCAUSE_NORMAL_CLEARING);
        StopTimer(eTIMER_CONNECTION_GUARD);
        m_ringback.Stop();
    }

    void OnCallGone() const override {} // The transferor need not wait for the target's answer.

    void RemotePartyHangUp() override
    {
        ReleaseTarget(uCAUSE_NORMAL_CLEARING);
        HangUp();
    }

    void CallRinging(unsigned uCallId, bool bStreamOn, bool) override
    {
        uCallId == m_uTargetCallId ? m_ringback.Follow(bStreamOn)
                                   : SyslogUnexpectedCalls(uCallId, "CallProgressRinging");
    }

    void CallConnect(unsigned uCallId) override
    {
        if (uCallId != m_uTargetCallId)
        {
            CFxoInterfaceState::CallConnect(uCallId);
            return;
        }
        if (GetCallId() != uNO_CALL)
        {
            SendCallReleaseA(GetCallId(), uCAUSE_NORMAL_CLEARING, std::make_unique<CCallReleaseTransfereeTransferor>());
        }
        // The target's id is cleared before the transition, or ExitAction would release the very
        // call that was just connected.
        m_rContext.m_uCallId = std::exchange(m_uTargetCallId, uNO_CALL);
        TransitionTo(eFXO_IN_PROGRESS);
    }

    void CallRelease(unsigned uCallId, unsigned uCause) override
    {
        if (uCallId != m_uTargetCallId)
        {
            CFxoWithCallState::CallRelease(uCallId, uCause);
            return;
        }
        m_uTargetCallId = uNO_CALL;
        if (GetCallId() != uNO_CALL)
        {
            TransferRejectA(GetCallId());
        }
        // With the transferor gone too, IN PROGRESS finds no call and ends there.
        TransitionTo(eFXO_IN_PROGRESS);
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_CONNECTION_GUARD)
        {
            CFxoInterfaceState::OnTimer(uTimer);
            return;
        }
        // Released here with its own cause; left to ExitAction, it would go as a normal clearing.
        ReleaseTarget(uCAUSE_NO_USER_RESPONDING);
        TransitionTo(eFXO_IN_PROGRESS);
    }

    void ReleaseTarget(unsigned uCause)
    {
        if (m_uTargetCallId != uNO_CALL)
        {
            SendCallReleaseA(std::exchange(m_uTargetCallId, uNO_CALL), uCause);
        }
    }

    unsigned m_uTargetCallId = uNO_CALL; // Until it has answered or ended.
    CLocalRingback m_ringback{*this};
};

} // namespace

// The two dialing states hang below DIAL ON PSTN COMPLEX, which handles hang-up and release for
// both. The waiting one is its default and so comes first.
void AddFxoCallStates(CFxoInterfaceContext& r)
{
    constexpr EFxoState eDIAL = eFXO_DIAL_ON_PSTN_COMPLEX;
    r.AddState<CFxoTakingLineOnPstnState>(eFXO_TAKING_LINE_ON_PSTN, "TAKING LINE ON PSTN", eFXO_ROOT);
    r.AddState<CFxoDialOnPstnComplexState>(eDIAL, "DIAL ON PSTN COMPLEX", eFXO_ROOT);
    r.AddState<CFxoWaitBeforeDialingOnPstnState>(eFXO_WAIT_BEFORE_DIALING_ON_PSTN, "WAIT BEFORE DIALING ON PSTN", eDIAL,
                                                 r.eDEFAULT_SUB_STATE);
    r.AddState<CFxoDialingOnPstnState>(eFXO_DIALING_ON_PSTN, "DIALING ON PSTN", eDIAL);
    r.AddState<CFxoInProgressState>(eFXO_IN_PROGRESS, "IN PROGRESS", eFXO_ROOT);
    r.AddState<CFxoTransferingState>(eFXO_TRANSFERING, "TRANSFERING", eFXO_ROOT);
}

} // namespace JxTech
