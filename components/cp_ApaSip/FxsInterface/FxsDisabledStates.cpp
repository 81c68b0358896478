#include "FxsInterface/CFxsInterfaceState.h"

// A telephone that is out of service: disabled, locked, being stopped, or led around the unit by its relay.
namespace JxTech
{

namespace
{

class CFxsDisabledComplexState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    unsigned ActivatedChildState() const override
    {
        return m_rContext.m_bBypassRequested || IsBypassActivated() ? eFXS_DISABLED_BYPASS : eFXS_DISABLED_IDLE;
    }

    void DisableLine(bool) override {}
    void LockLine(bool) override {}
    void OffHook() override { Ignore(__func__); }
    void OnHook() override { Ignore(__func__); }

    void Ignore(const char* pszEvent) const
    {
        LineTrace(eTRACE_WARNING, "%s - State %s - Event %s ignored because the line is disabled.", GetDisplayName(),
                  pszEvent);
    }
};

class CFxsDisabledIdleState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    // A line that is disabled only for a moment keeps its power, and its relay stays still.
    static constexpr unsigned uSETTLE_MS = 2000;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_DISABLED);
        FreeChannel();
        m_bDelayElapsed = false;
        if (!MoveOn())
        {
            StartTimer(eTIMER_DISABLED_SETTLE, uSETTLE_MS);
        }
    }
    void ExitAction() override { StopTimer(eTIMER_DISABLED_SETTLE); }

    void OffHook() override { MoveOn(); }
    void UnlockLine() override { MoveOn(); }
    void DisableLine(bool) override { MoveOn(); }
    void EnableLine() override { MoveOn(); }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_DISABLED_SETTLE)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        m_bDelayElapsed = true;
        MoveOn();
    }

    bool MoveOn() const
    {
        const EFxsState eState = ChooseState();
        if (eState != eFXS_DISABLED_IDLE)
        {
            TransitionTo(eState);
        }
        return eState != eFXS_DISABLED_IDLE;
    }

    EFxsState ChooseState() const
    {
        const CFxsInterfaceContext& rLine = m_rContext;
        if (!rLine.m_bStopping && !rLine.m_bLocked && rLine.m_bEnabled)
        {
            return eFXS_ONHOOK_COMPLEX;
        }
        const bool bSettled = rLine.m_bStopping || (m_bDelayElapsed && !rLine.m_bEnabled);
        if (bSettled && rLine.m_spBypass)
        {
            return eFXS_DISABLED_BYPASS;
        }
        if (bSettled && rLine.m_bPowerDownWhenDisabled)
        {
            return eFXS_DISABLED_POWERDOWN;
        }
        return rLine.m_bOffHook && !rLine.m_bStopping ? eFXS_DISABLED_OFFHOOK : eFXS_DISABLED_IDLE;
    }

    bool m_bDelayElapsed = false;
};

// The handset is lifted all the same.
template <typename TBase>
class CFxsDisabledLiftedState : public TBase
{
public:
    using TBase::TBase;

    void OnHook() override { this->TransitionTo(eFXS_DISABLED_IDLE); }

    void DisableLine(bool bForced) override
    {
        if (bForced && this->m_rContext.m_bStopping)
        {
            this->TransitionTo(eFXS_DISABLED_IDLE);
        }
    }
};

class CFxsDisabledOffHookState final : public CFxsDisabledLiftedState<CFxsInterfaceState>
{
    using CFxsDisabledLiftedState::CFxsDisabledLiftedState;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_DISABLED);
        if (!ReserveChannel())
        {
            LineTrace(eTRACE_WARNING, "%s - State %s - Cannot reserve channel ressource.", GetDisplayName());
            return;
        }
        PlayToneA(eSCENARIO_OUT_OF_SERVICE);
    }

    void ExitAction() override
    {
        if (m_rContext.m_bChannelReserved)
        {
            StopToneA();
        }
    }

    void Dtmf(char cDigit) override
    {
        if (cDigit == '*' && m_rContext.m_bChannelReserved && HasVoiceInformation())
        {
            TransitionTo(eFXS_DISABLED_VOICEINFO);
        }
    }
};

class CFxsDisabledVoiceInfoState final : public CFxsDisabledLiftedState<CFxsCollectingState>
{
    using CFxsDisabledLiftedState::CFxsDisabledLiftedState;

    void ActivatedActivity() override
    {
        Settle(ms_stNO_CALL, eMODE_DISABLED);
        StartVoiceInformation();
    }
};

class CFxsDisabledPowerDownState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    void ActivatedActivity() override { Settle(ms_stNO_CALL, eMODE_POWERED_DOWN); }
    void EnableLine() override { TransitionTo(eFXS_DISABLED_IDLE); }
};

class CFxsDisabledBypassState final : public CFxsInterfaceState
{
    using CFxsInterfaceState::CFxsInterfaceState;

    static constexpr unsigned uMIN_TIME_TO_USE_MS = 2000;

    void ActivatedActivity() override
    {
        ValidateCalls(ms_stNO_CALL);
        if (IsWantedBack() && !m_rContext.m_bBypassRequested && !IsBypassInUse())
        {
            TransitionTo(eFXS_DISABLED_IDLE);
            return;
        }
        m_rContext.SetLineMode(eMODE_BYPASSED);
        FreeChannel();
        ActivateBypass(true);
        if (m_rContext.m_bBypassRequested && !IsBypassInUse())
        {
            LineTrace(eTRACE_DEBUG, "%s - The bypass was activated via a handset command but it not yet in use.");
            StartTimer(eTIMER_BYPASS_UNUSED, std::max(GetDeactivationTimeout(), uMIN_TIME_TO_USE_MS));
        }
    }

    void ExitAction() override
    {
        m_rContext.m_bBypassRequested = false;
        StopTimer(eTIMER_BYPASS_UNUSED);
        ActivateBypass(false);
    }

    void EnableLine() override
    {
        if (!m_rContext.m_bBypassRequested && !IsBypassInUse())
        {
            TransitionTo(eFXS_DISABLED_IDLE);
        }
    }

    void BypassInUse(bool bInUse) override
    {
        if (m_rContext.m_bBypassRequested)
        {
            bInUse ? StopTimer(eTIMER_BYPASS_UNUSED) : StartTimer(eTIMER_BYPASS_UNUSED, GetDeactivationTimeout());
        }
        else if (!bInUse && IsWantedBack())
        {
            TransitionTo(eFXS_DISABLED_IDLE);
        }
    }

    void OnTimer(unsigned uTimer) override
    {
        if (uTimer != eTIMER_BYPASS_UNUSED)
        {
            CFxsInterfaceState::OnTimer(uTimer);
            return;
        }
        if (IsBypassInUse())
        {
            LineTrace(
                eTRACE_DEBUG,
                "%s - %s - Timeout elapse while the bypass is in use. We should receive a bypass in use event soon.",
                GetDisplayName());
            return;
        }
        m_rContext.m_bBypassRequested = false;
        if (IsWantedBack())
        {
            TransitionTo(eFXS_DISABLED_IDLE);
        }
    }

    bool IsWantedBack() const { return m_rContext.m_bEnabled && !m_rContext.m_bStopping; }
    unsigned GetDeactivationTimeout() const
    {
        return m_rContext.GetTimeout(IFxsProvision::eTIMEOUT_BYPASS_DEACTIVATION);
    }
};

} // namespace

void AddFxsDisabledStates(CFxsInterfaceContext& r)
{
    constexpr EFxsState eFAMILY = eFXS_DISABLED_COMPLEX;
    r.AddState<CFxsDisabledComplexState>(eFAMILY, "DISABLED COMPLEX", eFXS_ROOT);
    r.AddState<CFxsDisabledIdleState>(eFXS_DISABLED_IDLE, "DISABLED IDLE", eFAMILY);
    r.AddState<CFxsDisabledBypassState>(eFXS_DISABLED_BYPASS, "DISABLED BYPASS", eFAMILY);
    r.AddState<CFxsDisabledPowerDownState>(eFXS_DISABLED_POWERDOWN, "DISABLED POWERDOWN", eFAMILY);
    r.AddState<CFxsDisabledOffHookState>(eFXS_DISABLED_OFFHOOK, "DISABLED OFFHOOK", eFAMILY);
    r.AddState<CFxsDisabledVoiceInfoState>(eFXS_DISABLED_VOICEINFO, "DISABLED VOICEINFO", eFAMILY);
}

} // namespace JxTech
