#pragma once

#include "cp_Fpu/CFpuUpdate.h"

namespace JxTech
{

// WaitingSystemReady   the unit starts or shuts down; what a restart has interrupted goes on from here
// Idle
// DefaultSettings      leftovers are removed, then the unit restarts without its settings
// Rollbacking          on the main bank: the restart onto the recovery bank; there: the main bank is erased
// Updating             an attempt runs, its leftovers are removed, or the next one is waited for
// NormallyRestarting   the new bank is complete, and is switched to when the process ends
// ForcingRestart       the switch has broken off: the unit restarts on its recovery bank

class CFpuStateMachine;

// What requests are judged by.
enum class EFpuLevel
{
    eNOT_READY,
    eIDLE,
    eUPDATING,
    eNORMALLY_RESTARTING,
    eFORCING_RESTART,
    eROLLBACKING
};

class CFpuServiceState
{
public:
    CFpuServiceState(CFpuStateMachine& rMachine, CFpuService& rService, EFpuLevel eLevel);
    virtual ~CFpuServiceState() = default;

    EFpuLevel GetLevel() const { return m_eLevel; }
    virtual bool IsCancelAvailable() const { return false; }

    virtual void EntryAction() {}

    virtual void EvInstall() {}
    virtual void EvRollback() {}
    virtual void EvResetDatabase() {}
    virtual void EvCancel() {}
    virtual void EvDefaultReset();
    virtual void EvSystemReady() {}
    virtual void EvAllServicesStarted() {}
    virtual void EvSystemShutdown() {}
    virtual void EvStop(); // The state completes the service's stop: now, or when its command has ended.
    virtual void EvComponentChanged(const CString& rstrComponent, bool bStarted) {}
    virtual void EvTransferCompleted(uint32_t uTransfer, bool bSuccess) {}

protected:
    bool CountAttempt(); // False when there have been enough.
    void PublishUpdateResult(IFirmwarePackEvents::EInstallResult eResult);
    void RecordResult(bool bSuccess);

    CFpuStateMachine& m_rMachine;
    CFpuService& m_rService;
    CFpuDatabase& m_rDatabase;
    CFpuDatabaseInfo& m_rInfo;

private:
    const EFpuLevel m_eLevel;
};

class CFpuServiceWaitingSystemReadyState final : public CFpuServiceState
{
public:
    using CFpuServiceState::CFpuServiceState;
    void EvSystemReady() override;

private:
    bool m_bWasReady = false;
};

class CFpuServiceIdleState final : public CFpuServiceState
{
public:
    using CFpuServiceState::CFpuServiceState;
    void EntryAction() override;
    void EvInstall() override;
    void EvRollback() override;
    void EvResetDatabase() override;
    void EvSystemShutdown() override;
};

class CFpuServiceDefaultSettingsState final : public CFpuServiceState
{
public:
    using CFpuServiceState::CFpuServiceState;
    void EntryAction() override;
};

class CFpuServiceRollbackingState final : public CFpuServiceState
{
public:
    using CFpuServiceState::CFpuServiceState;
    void EntryAction() override;
    void EvDefaultReset() override;

    void Resume();

private:
    void Retry();
    void End(bool bSuccess);

    bool m_bResetWaits = false; // For the command's end.
};

class CFpuServiceUpdatingState final : public CFpuServiceState
{
public:
    using CFpuServiceState::CFpuServiceState;
    bool IsCancelAvailable() const override;
    void EvCancel() override;
    void EvDefaultReset() override;
    void EvAllServicesStarted() override;
    void EvStop() override;
    void EvComponentChanged(const CString& rstrComponent, bool bStarted) override;
    void EvTransferCompleted(uint32_t uTransfer, bool bSuccess) override;

    // The ways in.
    void Begin();
    void Resume();
    void CleanUp(const CFpuUpdate::SOutcome& rstOutcome);
    void GiveUpNewBank(); // It is complete, but nobody wants it any more.

private:
    void NoteCancelled();
    void Attempt();
    void Conclude(const CFpuUpdate::SOutcome& rstOutcome);

    std::unique_ptr<CFpuUpdate> m_pUpdate; // Until its leftovers are gone.
    bool m_bWaitsForServices = false;
    bool m_bCancelled = false;
};

class CFpuServiceNormallyRestartingState final : public CFpuServiceState
{
public:
    using CFpuServiceState::CFpuServiceState;
    bool IsCancelAvailable() const override { return m_rInfo.m_bCancelInstallAvailable; }
    void EntryAction() override;
    void EvCancel() override;
    void EvDefaultReset() override;
};

class CFpuServiceForcingRestartState final : public CFpuServiceState
{
public:
    using CFpuServiceState::CFpuServiceState;
    void EntryAction() override;
};

class CFpuStateMachine
{
public:
    explicit CFpuStateMachine(CFpuService& rService);

    CFpuServiceState& GetCurrentState() const { return *m_pCurrent; }
    void SetCurrentState(CFpuServiceState& rState) { m_pCurrent = &rState; } // Without its entry action.
    void ChangeState(CFpuServiceState& rState);

    CFpuServiceWaitingSystemReadyState m_waitingSystemReady;
    CFpuServiceIdleState m_idle;
    CFpuServiceDefaultSettingsState m_defaultSettings;
    CFpuServiceRollbackingState m_rollbacking;
    CFpuServiceUpdatingState m_updating;
    CFpuServiceNormallyRestartingState m_normallyRestarting;
    CFpuServiceForcingRestartState m_forcingRestart;

private:
    CFpuServiceState* m_pCurrent = &m_waitingSystemReady;
};

} // namespace JxTech
