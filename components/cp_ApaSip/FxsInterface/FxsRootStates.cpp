#include "FxsInterface/CFxsInterfaceState.h"

// The top of a telephone's tree, its start, the transfer of a call, and what follows the last call.
namespace JxTech
{

namespace
{

class CFxsRootState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void OnHook() override { TransitionTo(eFXS_ONHOOK_COMPLEX); }
    void OffHook() override { UserInterfaceFault("Receive a OffHook when we are already off hook."); }
    void PollCallCompletion() override { CallCompletionPollingResult(eCC_POLL_ABANDONED); }
    void TransferRequest(unsigned uCallId) override { TransferRejectA(uCallId); }

    // The user has just taken the party back, but the target was faster.
    void CallTransferResult(unsigned uCallId, bool bOk) override
    {
        TraceNotHandled("TransferResult");
        if (bOk && Calls().IsCallExist(uCallId))
        {
            m_rContext.GetCurrentState()->CallRelease(uCallId, uCAUSE_NORMAL_CLEARING);
            TerminateCallA(uCallId);
        }
    }

    // The user has hung up since he asked for it, and may have taken the call back: it must not stay silent.
    void CallHoldResult(unsigned uCallId, bool bOk) override
    {
        TraceNotHandled(__func__);
        if (bOk && Calls().GetState(uCallId) == CCallsStates::eACTIVE)
        {
            Calls().SetHold(uCallId);
            TransitionTo(m_rContext.m_bOffHook ? eFXS_CONNECTED_COMPLEX : eFXS_ONHOOK_COMPLEX);
        }
    }

    void DisableLine(bool bForced) override
    {
        if (bForced)
        {
            TransitionTo(eFXS_DISABLED_COMPLEX);
        }
    }

    void CallSetup(unsigned uCallId) override
    {
        if (!ForwardUnconditional(uCallId))
        {
            RefuseAsBusy(uCallId);
        }
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        TraceNotHandled(__func__);
        SyslogUnexpectedCalls(uCallId, __func__);
    }
};

class CFxsStartingState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uSTART_MS = 2000;

    void ActivatedActivity() override
    {
        ValidateCalls(ms_stNO_CALL);
        StartTimer(eTIMER_STARTING, uSTART_MS);
    }
    void ExitAction() override { StopTimer(eTIMER_STARTING); }

    void OnHook() override {}
    void OffHook() override {}

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_STARTING)
        {
            CFxsInterfaceState::OnTimer(uTimer);
        }
        else if (m_rContext.m_bLocked || !m_rContext.m_bEnabled || IsBypassInUse())
        {
            TransitionTo(eFXS_DISABLED_COMPLEX);
        }
        else
        {
            ActivateBypass(false);
            TransitionTo(eFXS_ONHOOK_COMPLEX);
        }
    }
};

class CFxsTransferingState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uTRANSFER_MS = 240'000;
    static constexpr unsigned uOUTCOME_MS = 5000;

    void ActivatedActivity() override
    {
        Settle(ms_stACTIVE_AND_HELD, eMODE_IN_USE);
        m_bTargetHasAnswered = m_rContext.m_ePreviousState != eFXS_CONNECTED_CONTROL_WAITRES;
        JX_ASSERT(GetNbrOfActive() > 0 && GetNbrOfHold() > 0);
        Transfer();
        StartTimer(eTIMER_TRANSFER, uTRANSFER_MS);
    }

    void ExitAction() override
    {
        if (GetNbrOfActive() > 0)
        {
            TerminateCallA(GetFirstActiveId(), uCAUSE_NORMAL_CLEARING,
                           std::make_unique<CCallReleaseTransferorTarget>());
        }
        StopTimer(eTIMER_TRANSFER);
    }

    void OnHook() override {}

    // Once the target has answered, the two are on their way to each other: who took one back would part them for good.
    void OffHook() override { m_bTargetHasAnswered ? StartTimer(eTIMER_TRANSFER, uOUTCOME_MS) : Finish(); }
    void CallConnect(unsigned) override { m_bTargetHasAnswered = true; }

    void CallTransferResult(unsigned, bool bOk) override
    {
        if (bOk)
        {
            TerminateCallA(GetFirstHoldId());
        }
        else if (GetNbrOfActive() > 0 && GetFarEndId(GetFirstActiveId()) != m_uTargetId)
        {
            Transfer(); // The target's phone is forwarded, or was one of a hunt: somebody else is called now.
            return;
        }
        Finish();
    }

    void CallRelease(unsigned uCallId, unsigned) override
    {
        if (m_bTargetHasAnswered && uCallId == GetFirstActiveId())
        {
            StartTimer(eTIMER_TRANSFER, uOUTCOME_MS); // The other party has him. Not every server tells so.
        }
        else if (TakeRelease(uCallId, {GetFirstHoldId()}))
        {
            Finish();
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_TRANSFER)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        TerminateCallA(GetFirstHoldId());
        Finish();
    }

    void Transfer()
    {
        m_uTargetId = GetFarEndId(GetFirstActiveId());
        SendCallMessageA<CCallMessageInfoTransferorTransferRequest>(GetFirstHoldId(), m_uTargetId);
    }

    unsigned GetFarEndId(unsigned uCallId) const
    {
        const CCallTableLock table = m_rContext.LockCallTable();
        const CCall* const pCall = table->GetCall(uCallId);
        return JX_ASSERT(pCall != nullptr) ? pCall->GetPeerCallId(uCallId) : uNO_CALL;
    }

    // A party that is still held gets the user back.
    void Finish() const
    {
        const EFxsState eOffHook = GetNbrOfHold() > 0 ? eFXS_CONNECTED_COMPLEX : eFXS_TERM_COMPLEX;
        TransitionTo(m_rContext.m_bOffHook ? eOffHook : eFXS_ONHOOK_COMPLEX);
    }

    unsigned m_uTargetId = uNO_CALL;
    bool m_bTargetHasAnswered = false;
};

class CFxsTerminatedComplexState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void Flash(EFlashCommand) override { TransitionTo(eFXS_CONTROL_COMPLEX); }
    void OnHook() override { TransitionTo(eFXS_ONHOOK_COMPLEX); }
};

class CFxsTerminatedSignalState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uSIGNAL_MS = 1000;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_DISCONNECT_SIGNAL);
        const bool bDropsPower = m_rContext.m_eLineSupervisionMode == IFxsProvision::eSUPERVISION_DROP_ON_DISCONNECT;
        StartTimer(eTIMER_DISCONNECT_SIGNAL,
                   bDropsPower ? m_rContext.GetTimeout(IFxsProvision::eTIMEOUT_POWER_DROP_ON_DISCONNECT) : uSIGNAL_MS);
    }
    void ExitAction() override { StopTimer(eTIMER_DISCONNECT_SIGNAL); }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_DISCONNECT_SIGNAL ? TransitionTo(eFXS_TERM_TONE) : CFxsInterfaceState::OnTimer(uTimer);
    }
};

class CFxsTerminatedToneState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uTONE_MS = 30'000;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_DISCONNECTED);
        StartTimer(eTIMER_DISCONNECT_TONE, uTONE_MS);
        PlayToneA(eSCENARIO_FAR_END_GONE);
    }

    void ExitAction() override
    {
        StopTimer(eTIMER_DISCONNECT_TONE);
        StopToneA();
    }

    void OnTimer(unsigned uTimer) override
    {
        uTimer == eTIMER_DISCONNECT_TONE ? TransitionTo(eFXS_TERM_DEADLINE) : CFxsInterfaceState::OnTimer(uTimer);
    }
};

class CFxsTerminatedDeadLineState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override { Settle(ms_stNO_CALL, eMODE_DISCONNECTED); }
};

} // namespace

void AddFxsRootStates(CFxsInterfaceContext& r)
{
    r.AddState<CFxsRootState>(eFXS_ROOT, "ROOT", r.uNO_STATE);
    r.AddState<CFxsStartingState>(eFXS_STARTING, "STARTING", eFXS_ROOT, r.eDEFAULT_SUB_STATE);
    r.AddState<CFxsTransferingState>(eFXS_TRANSFERING, "TRANSFERING", eFXS_ROOT);
    r.AddState<CFxsTerminatedComplexState>(eFXS_TERM_COMPLEX, "TERM COMPLEX", eFXS_ROOT);
    r.AddState<CFxsTerminatedSignalState>(eFXS_TERM_SIGNAL, "TERM SIGNAL", eFXS_TERM_COMPLEX, r.eDEFAULT_SUB_STATE);
    r.AddState<CFxsTerminatedToneState>(eFXS_TERM_TONE, "TERM TONE", eFXS_TERM_COMPLEX);
    r.AddState<CFxsTerminatedDeadLineState>(eFXS_TERM_DEADLINE, "TERM DEADLINE", eFXS_TERM_COMPLEX);
}

} // namespace JxTech
