#include "FxsInterface/CFxsInterfaceState.h"

// A telephone at rest, one that rings, and one that was lifted when no DSP channel was free.
namespace JxTech
{

namespace
{

class CFxsNoRessourceState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uRETRY_MS = 1000;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_IDLE);
        StartTimer(eTIMER_CHANNEL_RETRY, uRETRY_MS);
    }
    void ExitAction() override { StopTimer(eTIMER_CHANNEL_RETRY); }

    void OnHook() override { TransitionTo(eFXS_ONHOOK_COMPLEX); }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_CHANNEL_RETRY)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        ReserveChannel() ? TransitionTo(eFXS_CONTROL_COMPLEX) : StartTimer(eTIMER_CHANNEL_RETRY, uRETRY_MS);
    }
};

class CFxsOnHookComplexState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    unsigned ActivatedChildState() const override
    {
        return GetNbrOfHold() + GetNbrOfUnanswered() > 0 ? eFXS_ONHOOK_RINGING : eFXS_ONHOOK_IDLE;
    }

    void OnHook() override { UserInterfaceFault("Receive a OnHook when we are already on hook"); }
};

class CFxsOnHookIdleState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uVMWI_REFRESH_MS = 30 * 60'000; // A telephone may have been plugged in meanwhile.
    static constexpr unsigned uVMWI_RETRY_MS = 5000;
    static constexpr unsigned uVMWI_END_MS = 5000;
    static constexpr unsigned uCALL_COMPLETION_RETRY_MS = 60'000;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_IDLE);
        if (!JX_ASSERT(!m_rContext.m_stCallCompletionToPoll))
        {
            LineTrace(eTRACE_ERROR, "%s - %s - A call completion to poll is present. Terminate it.", GetDisplayName());
            CallCompletionPollingResult(eCC_POLL_ABANDONED);
        }
        m_rContext.m_bMarkedCall = false;

        if (!m_rContext.m_bEnabled || m_rContext.m_bLocked)
        {
            LeaveService();
        }
        else if (m_rContext.m_bOffHook)
        {
            LineTrace(eTRACE_WARNING, "%s - The off hook flag is set. This case is normal only at the start-up of the "
                                      "FxsInterface if the phone is off hook.");
            OffHook();
        }
        else if (!m_rContext.m_stCallCompletionToExecute || !RingForCallCompletion())
        {
            UpdateMwi();
        }
    }

    void ExitAction() override
    {
        StopVmwiTimers();
        m_bSendingVmwi = false;
        StopTimer(eTIMER_CC_RETRY);
        m_rContext.ResetConfig();
    }

    void DisableLine(bool) override { LeaveService(); }
    void LockLine(bool) override { LeaveService(); }
    void OffHook() override { TransitionTo(ReserveChannel() ? eFXS_CONTROL_COMPLEX : eFXS_NORESSOURCE); }

    void CallSetup(unsigned uCallId) override
    {
        if (ForwardUnconditional(uCallId))
        {
            return;
        }
        const bool bHadChannel = m_rContext.m_bChannelReserved;
        if (!ReserveChannel())
        {
            if (!ForwardOnBusy(uCallId, uCAUSE_NO_CIRCUIT) && !ForwardOnNoAnswer(uCallId, uCAUSE_NO_CIRCUIT))
            {
                TerminateCallA(uCallId, uCAUSE_NO_CIRCUIT);
            }
        }
        else if (NewIncommingCall(uCallId))
        {
            ResetCallCompletionActivation();
            TransitionTo(eFXS_ONHOOK_RINGING);
        }
        else if (!bHadChannel)
        {
            FreeChannel();
        }
    }

    // The channel of the last call is given back here, or when the lamp has been set through it.
    void UpdateMwi() override
    {
        // One at a time: the end of the first would take the channel away from the second.
        if (m_bSendingVmwi)
        {
            return;
        }
        StopVmwiTimers();
        const bool bEnabled = m_rContext.IsFeatureEnabled(IFxsProvision::eFEATURE_MWI_VISUAL);
        if (!bEnabled && !m_rContext.m_bVmwiSent)
        {
            FreeChannel();
            return;
        }
        if (!ReserveChannel(false))
        {
            RetryVmwi("because the channel resource cannot be taken");
            return;
        }
        m_rContext.m_bVmwiSent = IsLampWanted();
        m_bSendingVmwi = true;
        Pots().SetVmwiA(GetChannelId(), m_rContext.m_bVmwiSent, nullptr);
        StartTimer(eTIMER_VMWI_END, uVMWI_END_MS);
        if (bEnabled)
        {
            StartTimer(eTIMER_VMWI_UPDATE, uVMWI_REFRESH_MS);
        }
    }

    void VmwiTerminated(bool bSuccess) override
    {
        StopTimer(eTIMER_VMWI_END);
        m_bSendingVmwi = false;
        if (m_rContext.m_bVmwiSent != IsLampWanted())
        {
            UpdateMwi();
            return;
        }
        FreeChannel();
        if (!bSuccess)
        {
            RetryVmwi("for unknown reason");
        }
    }

    void ExecuteCallCompletion() override
    {
        if (!m_rContext.m_stCallCompletionToExecute)
        {
            LineTrace(eTRACE_WARNING,
                      "%s - Cannot execute call completion because that no informations are available.");
            return;
        }
        RingForCallCompletion();
    }

    void PollCallCompletion() override
    {
        if (!JX_ASSERT(m_rContext.m_stCallCompletionToPoll))
        {
            LineTrace(eTRACE_WARNING, "%s - Cannot poll call completion because that no informations are available.");
        }
        else if (!ReserveChannel())
        {
            LineTrace(eTRACE_WARNING, "%s - Cannot reserve the channel to poll call completion.");
            CallCompletionPollingResult(eCC_POLL_ABANDONED);
        }
        else
        {
            TransitionTo(eFXS_ONHOOK_CC_POLLING);
        }
    }

    void CancelCallCompletion() override { StopTimer(eTIMER_CC_RETRY); }

    void OnTimer(unsigned uTimer) override
    {
        switch (uTimer)
        {
        case eTIMER_VMWI_UPDATE:
            UpdateMwi();
            break;
        case eTIMER_VMWI_END:
            LineTrace(eTRACE_ERROR, "%s - The VMWI generation confirmation don't came in %d ms. Assume confirmation.",
                      uVMWI_END_MS);
            VmwiTerminated(true);
            break;
        case eTIMER_CC_RETRY:
            ExecuteCallCompletion();
            break;
        default:
            CFxsInterfaceState::OnTimer(uTimer);
        }
    }

    void LeaveService() const
    {
        FreeChannel();
        TransitionTo(eFXS_DISABLED_COMPLEX);
    }

    bool RingForCallCompletion() const
    {
        if (!ReserveChannel())
        {
            LineTrace(eTRACE_WARNING, "%s - Cannot reserve the channel for the call completion. Retry in %d ms",
                      uCALL_COMPLETION_RETRY_MS);
            StartTimer(eTIMER_CC_RETRY, uCALL_COMPLETION_RETRY_MS);
            return false;
        }
        TransitionTo(eFXS_ONHOOK_CC_RINGING);
        return true;
    }

    bool IsLampWanted() const
    {
        return m_rContext.m_bMessageIsWaiting && m_rContext.IsFeatureEnabled(IFxsProvision::eFEATURE_MWI_VISUAL);
    }

    void RetryVmwi(const char* pszWhy) const
    {
        LineTrace(eTRACE_WARNING, "%s - The VMWI cannot be updated %s. Retry in %d ms.", pszWhy, uVMWI_RETRY_MS);
        StartTimer(eTIMER_VMWI_UPDATE, uVMWI_RETRY_MS);
    }

    void StopVmwiTimers() const
    {
        StopTimer(eTIMER_VMWI_END);
        StopTimer(eTIMER_VMWI_UPDATE);
    }

    bool m_bSendingVmwi = false;
};

class CFxsOnHookRingingState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override
    {
        JX_ASSERT(GetNbrOfHold() + GetNbrOfUnanswered() > 0);
        Settle({.m_uUnanswered = 1, .m_uHold = 1, .m_uTotal = 1}, eMODE_IN_USE);
        const bool bIsNew = GetNbrOfHold() == 0;
        const unsigned uCallId = bIsNew ? GetFirstUnansweredId() : GetFirstHoldId();

        m_bRingbackPlaying =
            m_rContext.IsFeatureEnabled(IFxsProvision::eFEATURE_INBAND_RINGBACK) && !IsMemberOfAHuntGroup(uCallId);
        RingNewUnansweredCall(m_bRingbackPlaying);
        const CCallerIdInfo callerId = bIsNew ? GetCallerId(uCallId) : CCallerIdInfo();
        Pots().StartRingA(GetChannelId(), GetRingPattern(uCallId), callerId.IsValid() ? &callerId : nullptr);
        if (m_bRingbackPlaying)
        {
            PlayToneA(eSCENARIO_RINGBACK_FOR_CALLER);
        }
        bIsNew ? StartAnswerTimer() : StartHeldCallTimer();
    }

    void ExitAction() override
    {
        if (std::exchange(m_bRingbackPlaying, false))
        {
            StopToneA();
        }
        Pots().StopRingA(GetChannelId());
        StopAnswerTimer();
    }

    void OffHook() override
    {
        if (GetNbrOfHold() == 0)
        {
            if (!Require(GetNbrOfUnanswered() > 0, eFXS_ONHOOK_IDLE))
            {
                return;
            }
            AcceptCallA(GetFirstUnansweredId());
        }
        TransitionTo(eFXS_CONNECTED_COMPLEX);
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (TakeRelease(uCallId, {GetFirstHoldId(), GetFirstUnansweredId()}))
        {
            TransitionTo(eFXS_ONHOOK_IDLE);
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_NO_ANSWER && uTimer != eTIMER_AUTO_CANCEL)
        {
            CFxsInterfaceState::OnTimer(uTimer);
        }
        else if (GetNbrOfHold() > 0 ? OnHeldCallTimer() : OnAnswerTimer(uTimer))
        {
            TransitionTo(eFXS_ONHOOK_COMPLEX);
        }
    }

    // A caller may wait on hold for as long as he likes. One whom the telephone has called does not, as nobody may have
    // answered: a network line cannot tell. Nor does one who holds the call himself: two telephones that were both hung
    // up would ring each other for ever.
    void StartHeldCallTimer() const
    {
        if (const unsigned uCancelMs = Services().m_uAutoCancelTimeoutMs)
        {
            StartTimer(eTIMER_AUTO_CANCEL, uCancelMs);
        }
    }

    // True: the call is gone.
    bool OnHeldCallTimer() const
    {
        const unsigned uCallId = GetFirstHoldId();
        if (!IsHeldByFarEnd(uCallId) && !HasPlaced(uCallId))
        {
            StartHeldCallTimer();
            return false;
        }
        ServiceNotification(eNOTIFY_AUTO_CANCEL_TIMEOUT, uCallId);
        TerminateCallA(uCallId, uCAUSE_NO_ANSWER);
        return true;
    }

    bool HasPlaced(unsigned uCallId) const
    {
        return WithCall(uCallId, "Unable to get the direction", [this](const CCall& rCall) {
            return rCall.GetSrcCallPeer()->GetInterfaceId() == m_rContext.m_id;
        });
    }

    // Lines that ring together cannot all play their ring-back to the one caller.
    bool IsMemberOfAHuntGroup(unsigned uCallId) const
    {
        return WithCall(uCallId, "Unable to get the group information",
                        [=](CCall& rCall) { return rCall.GetCallPeer(uCallId)->m_uCallGroupId != 0; });
    }

    ERingType GetRingPattern(unsigned uCallId) const
    {
        static constexpr std::pair<const char*, ERingType> astPATTERNS[] = {
            {"", RING_NORMAL},
            {"//127.0.0.1/Bellcore-dr2", RING_BELLCORE_DR2},
            {"//127.0.0.1/Bellcore-dr3", RING_BELLCORE_DR3},
            {"//127.0.0.1/Bellcore-dr4", RING_BELLCORE_DR4}};

        const CString strPattern = WithCall(uCallId, "Unable to get calling information", [](const CCall& rCall) {
            return rCall.GetSrcCallPeer()->GetProperties().GetStr(uCP_DR);
        });
        for (const auto& [pszPattern, eRingType] : astPATTERNS)
        {
            if (strPattern == pszPattern)
            {
                return eRingType;
            }
        }
        LineTrace(eTRACE_DEBUG,
                  "%s - Unsupported distinctive ring pattern '%s' for call %d. Normal ring pattern is used.",
                  strPattern.CStr(), uCallId);
        return RING_NORMAL;
    }

    bool m_bRingbackPlaying = false;
};

} // namespace

void AddFxsOnHookStates(CFxsInterfaceContext& r)
{
    r.AddState<CFxsNoRessourceState>(eFXS_NORESSOURCE, "NORESSOURCE", eFXS_ROOT);
    r.AddState<CFxsOnHookComplexState>(eFXS_ONHOOK_COMPLEX, "ONHOOK COMPLEX", eFXS_ROOT);
    r.AddState<CFxsOnHookIdleState>(eFXS_ONHOOK_IDLE, "ONHOOK IDLE", eFXS_ONHOOK_COMPLEX);
    r.AddState<CFxsOnHookRingingState>(eFXS_ONHOOK_RINGING, "ONHOOK RINGING", eFXS_ONHOOK_COMPLEX);
}

} // namespace JxTech
