/*
 * Holds the line while it carries no call, and catches what other states leave unhandled. The line
 * starts out deactivated, is verified once the port is usable, and rests in ON HOOK IDLE, from
 * where a ring or a call setup leads away. Entering that state wipes what the last call left in
 * the context. After a conversation, or when a ring is not to be answered, a waiting state can
 * keep outgoing calls off for a while.
 */
#include "FxoInterface/CFxoInterfaceState.h"

// The top of a network line's tree, and the states between its calls.
namespace JxTech
{

namespace
{

// Last stop for events that the states below pass up. A forced lock or an activated bypass ends
// whatever is going on, while an unforced lock is ignored here and leaves the call alone. New
// calls are refused with a cause, other call events merely traced.
class CFxoRootState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void DisableLine(bool bForced) override { DeactivateIf(bForced); }
    void LockLine(bool bForced) override { DeactivateIf(bForced); }
    void BypassActivated(bool bActive) override { DeactivateIf(bActive); }

    void CallSetup(unsigned uCallId) override
    {
        SendCallReleaseA(uCallId, uCAUSE_RESOURCE_UNAVAILABLE);
        SyslogUnexpectedCalls(uCallId, __func__);
    }
    void CallRinging(unsigned uCallId, bool, bool) override { Drop(uCallId, "CallProgressRinging"); }
    void CallConnect(unsigned uCallId) override { Drop(uCallId, __func__); }
    void CallRelease(unsigned uCallId, unsigned) override { Drop(uCallId, __func__); }

    void TransferRequest(unsigned uCallId) override
    {
        TransferRejectA(uCallId);
        TraceNotHandled(__func__);
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_BYPASS_AVAILABLE)
        {
            TraceNotHandled(__func__);
        }
        else if (m_rContext.m_spBypass && !m_rContext.IsInUse())
        {
            m_rContext.m_spBypass->SetPortAvailable(true);
        }
    }

    void DeactivateIf(bool bNow) const
    {
        if (bNow)
        {
            ClearCall();
            SendReleaseLineA();
            // LINE DEACTIVATED clears the call and the line on entry, but not the channel, so that
            // is freed here.
            FreeChannel();
            TransitionTo(eFXO_LINE_DEACTIVATED);
        }
    }

    void Drop(unsigned uCallId, const char* pszEvent) const
    {
        TraceNotHandled(pszEvent);
        SyslogUnexpectedCalls(uCallId, pszEvent);
    }
};

// Waits for the port to become usable. Enabling, unlocking and a bypass change lead to the same
// check, and so does the entry, since the port may be usable already. One event may not be enough:
// a port enabled while still locked stays here until UnlockLine.
class CFxoLineDeactivatedState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void ActivatedActivity() override
    {
        ClearCall();
        SendReleaseLineA();
        LeaveIfUsable();
    }
    void ExitAction() override { LineTrace(eTRACE_DEBUG, "%s - Port usable."); }

    void EnableLine() override { LeaveIfUsable(); }
    void UnlockLine() override { LeaveIfUsable(); }
    void BypassActivated(bool) override { LeaveIfUsable(); }
    // Taken and dropped: passed up, a forced one would make the root ask for this state again.
    void DisableLine(bool) override {}
    void LockLine(bool) override {}

    void RingOnDetect() override
    {
        if (!m_rContext.IsBypassActivated() && !m_rContext.m_bStopping)
        {
            // The order matters: a channel is reserved only if the caller is to be answered with a
            // tone.
            TransitionTo(AnswersToRefuse() && ReserveChannel() ? eFXO_UNAVAILABLE_COMPLEX : eFXO_DO_NOT_ANSWER);
        }
    }

    void LeaveIfUsable() const
    {
        if (m_rContext.IsPortUsable())
        {
            TransitionTo(eFXO_VERIFYING_LINE);
        }
    }
};

// A line without current stays seized, so that it is seen to be plugged in.
class CFxoVerifyingLineState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void ActivatedActivity() override
    {
        UpdateLineStatus(IFxoInterfaceMgr::eLINK_UNKNOWN);
        if (!m_rContext.m_bFeatureLineVerification)
        {
            GoOnHook();
            return;
        }
        ClearCall();
        TakeLine();
    }
    void ExitAction() override { StopTimer(eTIMER_TAKE_LINE); }

    void LineTaken() override
    {
        UpdateLineStatus(IFxoInterfaceMgr::eLINK_UP);
        GoOnHook();
    }

    void OnTimer(unsigned uTimer) override
    {
        // The link is reported down, but the state stays and keeps the line seized. A LineTaken
        // that comes later, with the cable back, still reports it up and leads to idle.
        uTimer == eTIMER_TAKE_LINE ? UpdateLineStatus(IFxoInterfaceMgr::eLINK_DOWN)
                                   : CFxoInterfaceState::OnTimer(uTimer);
    }

    void UpdateLineStatus(IFxoInterfaceMgr::ELineStatus eStatus) const
    {
        m_rContext.m_pFxoInterfaceMgr->SetLinkStatusA(m_rContext.m_id, eStatus);
    }
};

class CFxoOnHookIdleState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    // Puts the context back to nothing before the next call. GoOnHook leads here, so the states
    // that call it need not give back the line or the channel themselves.
    void EntryAction() override
    {
        ClearCall();
        SendReleaseLineA();
        FreeChannel();
        m_rContext.m_stCallerId.reset();
        m_rContext.m_strCalledNumber.EraseAll();
        m_rContext.m_uLastCause = uCAUSE_NONE;
        m_rContext.m_bCallFromPstn = false;
    }

    void ActivatedActivity() override
    {
        // A lock that was not forced takes effect here. Say it comes during a conversation: the
        // root ignores it, the call ends, and the line gets here and finds the port not usable.
        if (!m_rContext.IsPortUsable())
        {
            TransitionTo(eFXO_LINE_DEACTIVATED);
        }
    }

    void DisableLine(bool) override { TransitionTo(eFXO_LINE_DEACTIVATED); }
    void LockLine(bool) override { TransitionTo(eFXO_LINE_DEACTIVATED); }
    void CallerIdDetected(const CCallerIdInfo& rCallerId) override { NoteCallerId(rCallerId); }

    void RingOnDetect() override
    {
        m_rContext.UpdateCurrentFeature();
        if (!m_rContext.IsFeatureEnabled(IFxoProvision::eFEATURE_INCOMING_CALLS))
        {
            const bool bAnswer = AnswersToRefuse() && PrepareTo("play tone unavailable to", eTRACE_DEBUG);
            TransitionTo(bAnswer ? eFXO_UNAVAILABLE_COMPLEX : eFXO_DO_NOT_ANSWER);
        }
        else if (!PrepareTo("respond call from", eTRACE_WARNING))
        {
            TransitionTo(eFXO_DO_NOT_ANSWER);
        }
        else
        {
            TransitionTo(eFXO_WAIT_BEFORE_ANSWERING);
            LineTrace(eTRACE_DEBUG, "%s  - Call from FXO line start processing.");
        }
    }

    bool PrepareTo(const char* pszWhat, ESyslogTracesLevel eBypassLevel) const
    {
        // Checked before ReserveChannel, so that this refusal leaves no channel reserved.
        if (m_rContext.IsBypassActivated())
        {
            LineTrace(eBypassLevel, "%s - Cannot %s the FXO since the bypass is activated.", pszWhat);
            return false;
        }
        if (!ReserveChannel())
        {
            LineTrace(eTRACE_DEBUG, "%s - Cannot %s the FXO because not channel ressource are available", pszWhat);
            return false;
        }
        return true;
    }

    void CallSetup(unsigned uCallId) override
    {
        // The call is not stored in the context until number, bypass and channel have all passed,
        // so a refused one leaves the line idle. Once AddRefCall has succeeded, a refusal goes
        // through SendCallReleaseA with a cause.
        if (!AddRefCall(uCallId))
        {
            LineTrace(eTRACE_DEBUG, "%s  - Cannot create the new call %d. It doesn't exist.", uCallId);
            return;
        }

        const std::optional<CString> strNumber = GetE164Number(uCallId);
        if (!strNumber)
        {
            SendCallReleaseA(uCallId, uCAUSE_INVALID_NUMBER_FORMAT);
        }
        else if (m_rContext.IsBypassActivated())
        {
            LineTrace(eTRACE_WARNING, "%s - Cannot initiate call to FXO because the bypass is activated.");
            SendCallReleaseA(uCallId, uCAUSE_NO_CIRCUIT);
        }
        else if (!ReserveChannel())
        {
            LineTrace(eTRACE_DEBUG, "%s - Cannot initiate call to FXO because not channel ressource are available");
            SendCallReleaseA(uCallId, uCAUSE_NO_CIRCUIT);
        }
        else
        {
            m_rContext.m_uCallId = uCallId;
            m_rContext.m_strCalledNumber = *strNumber;
            m_rContext.UpdateCurrentFeature();
            LineTrace(eTRACE_DEBUG, "%s - Call %i to FXO line start processing.", uCallId);
            TransitionTo(eFXO_TAKING_LINE_ON_PSTN);
        }
    }

    // An empty one will do: the caller then gets the exchange's dial tone.
    std::optional<CString> GetE164Number(unsigned uCallId) const
    {
        CString strNumber;
        {
            const CCallTableLock table = m_rContext.LockCallTable();
            const CCall* const pCall = table->GetCall(uCallId);
            if (!JX_ASSERT(pCall != nullptr &&
                           pCall->GetDstCallPeer()->GetProperties().GetPropertyStr(uCP_E164, strNumber)))
            {
                return std::nullopt;
            }
        }
        // Digits, the keys * # and A to D, and the signs , ; P p pass. So 0,123 is accepted, while
        // +41 and 555-0100 are not, because of the plus and the hyphen. An empty string has no
        // wrong character and passes as well.
        if (strNumber.View().find_first_not_of("0123456789*#ABCDabcd,;Pp") != std::string_view::npos)
        {
            LineTrace(eTRACE_DEBUG, "%s - Invalid E164 number: %s.", strNumber.CStr());
            return std::nullopt;
        }
        return strNumber;
    }
};

// Lets the line ring out. A ring starts the 7 s again, so rings 5 s apart keep the state, and 7 s
// of silence or a hang-up put the line on hook. Call setups meanwhile go up to the root and are
// refused.
class CFxoDoNotAnswerState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void EntryAction() override
    {
        RingOnDetect();
        ClearCall();
    }
    void ExitAction() override { StopTimer(eTIMER_WAIT_RING); }

    void RingOnDetect() override { StartTimer(eTIMER_WAIT_RING, uRING_PAUSE_MS); }
    void RemotePartyHangUp() override { GoOnHook(); }
    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_WAIT_RING ? GoOnHook() : CFxoInterfaceState::OnTimer(uTimer);
    }
};

// After a call from the PSTN the line is seized once more, to hear whether the exchange has let go of it.
class CFxoReleaseBlockingState final : public CFxoInterfaceState
{
    using CFxoInterfaceState::CFxoInterfaceState;

    void EntryAction() override
    {
        ClearCall();
        SendReleaseLineA();
        // A call from the PSTN runs through three waits: line free, line seized to listen, line
        // free again. After a call to the PSTN there is just one, since eTIMEOUT_BLOCKING_SECOND
        // matches neither phase tested in OnTimer and so ends on the hook.
        Wait(m_rContext.m_bCallFromPstn ? eTIMEOUT_BLOCKING_FIRST : eTIMEOUT_BLOCKING_SECOND);
    }
    void ExitAction() override { StopTimer(eTIMER_RELEASE_BLOCKING); }

    // While the line is seized, a ring means a new caller who is already on it and goes on to the
    // command digits. Otherwise the line goes idle, ready for the next ring.
    void RingOnDetect() override { m_rContext.m_bLineSeized ? TransitionTo(eFXO_CONTROL_COMPLEX) : GoOnHook(); }
    void RemotePartyHangUp() override { GoOnHook(); }
    void DialToneDetected() override { GoOnHook(); }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_RELEASE_BLOCKING)
        {
            CFxoInterfaceState::OnTimer(uTimer);
        }
        else if (m_ePhase == eTIMEOUT_BLOCKING_FIRST)
        {
            SendTakeLineA();
            Wait(eTIMEOUT_DIAL_TONE_DETECTION);
        }
        else if (m_ePhase == eTIMEOUT_DIAL_TONE_DETECTION)
        {
            SendReleaseLineA();
            Wait(eTIMEOUT_BLOCKING_THIRD);
        }
        else
        {
            GoOnHook();
        }
    }

    void Wait(IFxoProvision::ETimeout ePhase)
    {
        m_ePhase = ePhase;
        StartTimer(eTIMER_RELEASE_BLOCKING, ePhase);
    }

    IFxoProvision::ETimeout m_ePhase = eTIMEOUT_BLOCKING_FIRST;
};

} // namespace

// The root has no parent. LINE DEACTIVATED is its default, so a line starts there and must prove
// usable before it takes calls.
void AddFxoIdleStates(CFxoInterfaceContext& r)
{
    r.AddState<CFxoRootState>(eFXO_ROOT, "ROOT", r.uNO_STATE);
    r.AddState<CFxoLineDeactivatedState>(eFXO_LINE_DEACTIVATED, "LINE DEACTIVATED", eFXO_ROOT, r.eDEFAULT_SUB_STATE);
    r.AddState<CFxoVerifyingLineState>(eFXO_VERIFYING_LINE, "VERIFYING LINE", eFXO_ROOT);
    r.AddState<CFxoOnHookIdleState>(eFXO_ON_HOOK_IDLE, "ON HOOK IDLE", eFXO_ROOT);
    r.AddState<CFxoDoNotAnswerState>(eFXO_DO_NOT_ANSWER, "DO NOT ANSWER", eFXO_ROOT);
    r.AddState<CFxoReleaseBlockingState>(eFXO_RELEASE_BLOCKING, "RELEASE BLOCKING", eFXO_ROOT);
}

} // namespace JxTech
