#include "cp_Fpu/FpuStates.h"

#include "NlmCore/VornDiagnosticTrace.h"
#include "Time/FormatLocalTime.h"
#include "cp_Fpu/CFpuService.h"
#include "cp_Fpu/FpuMessages.h"

#include <utility>

namespace JxTech
{

namespace
{

using namespace FpuMessage;
using enum IFirmwarePackEvents::EInstallResult;
using enum IPramDeviceCtrl::EBootCount;

IFirmwarePackEvents& Events()
{
    return GetEventDispatcher<CFirmwarePackEventDispatcher>();
}

} // namespace

CFpuStateMachine::CFpuStateMachine(CFpuService& rService)
    : m_waitingSystemReady(*this, rService, EFpuLevel::eNOT_READY), m_idle(*this, rService, EFpuLevel::eIDLE),
      m_defaultSettings(*this, rService, EFpuLevel::eNOT_READY),
      m_rollbacking(*this, rService, EFpuLevel::eROLLBACKING), m_updating(*this, rService, EFpuLevel::eUPDATING),
      m_normallyRestarting(*this, rService, EFpuLevel::eNORMALLY_RESTARTING),
      m_forcingRestart(*this, rService, EFpuLevel::eFORCING_RESTART)
{
}

void CFpuStateMachine::ChangeState(CFpuServiceState& rState)
{
    SetCurrentState(rState);
    rState.EntryAction();
}

CFpuServiceState::CFpuServiceState(CFpuStateMachine& rMachine, CFpuService& rService, EFpuLevel eLevel)
    : m_rMachine(rMachine), m_rService(rService), m_rDatabase(rService.GetDatabase()),
      m_rInfo(m_rDatabase.GetDatabaseInfo()), m_eLevel(eLevel)
{
}

void CFpuServiceState::EvDefaultReset()
{
    m_rMachine.ChangeState(m_rMachine.m_defaultSettings);
}

void CFpuServiceState::EvStop()
{
    if (!m_rService.IsCommandRunning())
    {
        m_rService.AsyncStopComplete();
    }
}

bool CFpuServiceState::CountAttempt()
{
    if (m_rInfo.m_uRetryCount >= m_rService.GetProvision().GetNbRetries())
    {
        return false;
    }
    ++m_rInfo.m_uRetryCount;
    m_rDatabase.SaveDatabaseStatusInfo();
    return true;
}

void CFpuServiceState::RecordResult(bool bSuccess)
{
    m_rInfo.m_eLastInstallationResult = bSuccess ? CFpuDatabaseInfo::eRESULT_SUCCESS : CFpuDatabaseInfo::eRESULT_FAIL;
    m_rInfo.m_uRetryCount = 0;
    m_rInfo.m_stRequest.m_strUrl.EraseAll(); // It may hold a login.
    m_rDatabase.SaveDatabaseStatusInfo();
    m_rService.GetProvision().RefreshInstalledInfo();
    if (!bSuccess)
    {
        m_rService.UpdateStationUpdateFailedAction();
    }
}

void CFpuServiceState::PublishUpdateResult(IFirmwarePackEvents::EInstallResult eResult)
{
    RecordResult(eResult == eINSTALL_SUCCESS);
    Events().EvInstallOperationResultA(eResult, m_rInfo.m_stRequest.m_uRequesterNumKey,
                                       m_rInfo.m_stRequest.m_uRequestId);
}

void CFpuServiceWaitingSystemReadyState::EvSystemReady()
{
    if (std::exchange(m_bWasReady, true))
    {
        return;
    }
    if (m_rInfo.m_uRetryCount != 0)
    {
        m_rInfo.m_bRollbackInProgress ? m_rMachine.m_rollbacking.Resume() : m_rMachine.m_updating.Resume();
        return;
    }
    if (m_rDatabase.IsFallbackBoot())
    {
        m_rService.Notify(ms_stRECOVERY_BOOT);
        Events().EvRecoveryBootA();
    }
    m_rMachine.ChangeState(m_rMachine.m_idle);
}

void CFpuServiceIdleState::EntryAction()
{
    // At a stop the record stays, so that the next start goes on with what was under way.
    m_rService.IsServiceStopping() ? m_rService.AsyncStopComplete() : m_rDatabase.PrepareIdle();
}

void CFpuServiceIdleState::EvInstall()
{
    m_rInfo.m_strCurrentInstallationDateTime = FormatLocalTime(CTime(true));
    m_rService.SaveSettings();
    m_rDatabase.PrepareTransfers(m_rService.GetProvision().GetIntegrityCheck());
    m_rService.Notify(ms_stINSTALLATION_STARTING);
    m_rMachine.m_updating.Begin();
}

void CFpuServiceIdleState::EvRollback()
{
    if (!m_rDatabase.IsRollbackAvailable())
    {
        m_rService.Notify(ms_stNO_ROLLBACK_AVAILABLE);
        return;
    }
    m_rInfo.m_stRequest = {};
    m_rDatabase.PrepareRollback();
    m_rService.Notify(ms_stROLLBACK_STARTING);
    Events().EvInstallStartedA();
    m_rMachine.ChangeState(m_rMachine.m_rollbacking);
}

void CFpuServiceIdleState::EvResetDatabase()
{
    m_rService.Notify(ms_stDATABASE_RESET);
    m_rDatabase.DoResetDb();
}

void CFpuServiceIdleState::EvSystemShutdown()
{
    m_rMachine.ChangeState(m_rMachine.m_waitingSystemReady);
}

void CFpuServiceDefaultSettingsState::EntryAction()
{
    m_rService.CancelWait();
    m_rService.ShellExec(m_rDatabase.DoDefaultReset(), [this](bool bSuccess) {
        if (!bSuccess)
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_WARNING, "FPU - Unable to cleanup install bank.");
        }
        m_rService.IsServiceStopping() ? m_rService.AsyncStopComplete() : m_rService.OnRestart(false);
    });
}

void CFpuServiceRollbackingState::Resume()
{
    m_rMachine.SetCurrentState(*this);
    // Still on the main bank: the boot loader has not obeyed.
    m_rDatabase.HasTwoBanks() && !m_rDatabase.IsFallbackBoot() ? Retry() : EntryAction();
}

void CFpuServiceRollbackingState::EntryAction()
{
    if (!m_rDatabase.HasTwoBanks())
    {
        // It was done, but not yet recorded. Some of the bank may be left.
        m_rService.ShellExec(m_rDatabase.CleanupInstall(), [this](bool) { End(true); });
        return;
    }
    if (!m_rDatabase.IsFallbackBoot())
    {
        m_rService.Notify(ms_stROLLBACK_RESTART);
        m_rDatabase.SetNextBootCount(eBOOT_COUNT_RECOVERY, true);
        Events().EvRestartingA();
        m_rService.OnRestart(true);
        return;
    }
    m_rService.ShellExec(m_rDatabase.DoRollback(), [this](bool bSuccess) {
        if (bSuccess)
        {
            m_rDatabase.DoRollbackCompleted();
        }
        bSuccess ? End(true) : Retry();
    });
}

void CFpuServiceRollbackingState::Retry()
{
    if (!CountAttempt())
    {
        End(false);
        return;
    }
    m_rService.Notify(ms_stROLLBACK_RETRY);
    EntryAction();
}

void CFpuServiceRollbackingState::End(bool bSuccess)
{
    bSuccess ? m_rService.SendInstallationCompleteNotification(true) : m_rService.Notify(ms_stROLLBACK_ERROR);
    PublishUpdateResult(bSuccess ? eINSTALL_SUCCESS : eINSTALL_FAILURE);
    if (m_bResetWaits)
    {
        m_rMachine.ChangeState(m_rMachine.m_defaultSettings);
        return;
    }
    m_rMachine.ChangeState(m_rMachine.m_idle);
}

// Nothing interrupts the erasing of a bank: half of one would be taken for a whole.
void CFpuServiceRollbackingState::EvDefaultReset()
{
    m_bResetWaits = m_rService.IsCommandRunning();
    if (!m_bResetWaits)
    {
        m_rDatabase.SetNextBootCount(eBOOT_COUNT_FIRST, true);
        CFpuServiceState::EvDefaultReset();
    }
}

void CFpuServiceUpdatingState::Begin()
{
    m_rMachine.SetCurrentState(*this);
    m_bCancelled = false;
    Events().EvInstallStartedA();
    Attempt();
}

void CFpuServiceUpdatingState::Resume()
{
    const bool bSwitched = m_rDatabase.WasSwitchCompleted();
    if (!bSwitched && m_rDatabase.WasSwitchBegun() && m_rDatabase.HasTwoBanks() && !m_rDatabase.IsFallbackBoot())
    {
        m_rMachine.ChangeState(m_rMachine.m_forcingRestart);
        return;
    }
    m_rMachine.SetCurrentState(*this);
    if (bSwitched && m_rDatabase.IsFallbackBoot())
    {
        m_rInfo.m_stRequest.m_bAllowRetry = false; // The same firmware would fail in the same way.
        CleanUp({eINSTALL_FAILURE, "the new firmware does not start"});
        return;
    }
    // An update that never gets as far as its new bank must not restart the unit for ever.
    if (!bSwitched && !CountAttempt())
    {
        CleanUp({eINSTALL_FAILURE, "it was interrupted too often"});
        return;
    }
    Events().EvInstallStartedA();
    m_bWaitsForServices = !m_rService.AreAllServicesStarted(); // The network is among them.
    if (!m_bWaitsForServices)
    {
        Attempt();
    }
}

void CFpuServiceUpdatingState::EvAllServicesStarted()
{
    if (std::exchange(m_bWaitsForServices, false))
    {
        Attempt();
    }
}

void CFpuServiceUpdatingState::Attempt()
{
    m_pUpdate = std::make_unique<CFpuUpdate>(m_rService, [this](const CFpuUpdate::SOutcome& rstOutcome) {
        rstOutcome.m_bNewBank ? m_rMachine.ChangeState(m_rMachine.m_normallyRestarting) : CleanUp(rstOutcome);
    });
    m_pUpdate->Start();
}

void CFpuServiceUpdatingState::CleanUp(const CFpuUpdate::SOutcome& rstOutcome)
{
    m_rMachine.SetCurrentState(*this);
    m_rService.ShellExec(m_rDatabase.CleanupInstall(), [this, stOutcome = rstOutcome](bool) {
        if (const auto pUpdate = std::exchange(m_pUpdate, nullptr))
        {
            pUpdate->StartStoppedComponents();
        }
        Conclude(stOutcome);
    });
}

void CFpuServiceUpdatingState::Conclude(const CFpuUpdate::SOutcome& rstOutcome)
{
    if (rstOutcome.m_eResult == eINSTALL_SUCCESS)
    {
        m_rInfo.GetBank(CFpuDatabaseInfo::eBANK_CURRENT).m_strInstallationDateTime =
            m_rInfo.m_strCurrentInstallationDateTime;
        PublishUpdateResult(eINSTALL_SUCCESS);
        m_rService.SendInstallationCompleteNotification(false);
    }
    else if (m_bCancelled || rstOutcome.m_eResult == eINSTALL_CANCELLED)
    {
        if (m_bCancelled || !m_rService.IsServiceStopping())
        {
            PublishUpdateResult(eINSTALL_CANCELLED);
        }
    }
    else if (m_rInfo.m_stRequest.m_bAllowRetry && CountAttempt())
    {
        m_rService.Notify(ms_stINSTALL_RETRY);
        if (!m_rService.IsServiceStopping())
        {
            m_rService.Wait(m_rService.GetProvision().GetRetryInterval() * uint64_t{1000}, [this] { Attempt(); });
            return;
        }
    }
    else
    {
        m_rService.Notify(ms_stINSTALL_ERROR, {rstOutcome.m_strReason});
        PublishUpdateResult(rstOutcome.m_eResult);
    }
    m_rMachine.ChangeState(m_rMachine.m_idle);
}

bool CFpuServiceUpdatingState::IsCancelAvailable() const
{
    return m_pUpdate == nullptr || m_pUpdate->IsCancelAvailable();
}

void CFpuServiceUpdatingState::EvCancel()
{
    NoteCancelled();
    EvStop();
}

void CFpuServiceUpdatingState::GiveUpNewBank()
{
    NoteCancelled();
    CleanUp({eINSTALL_CANCELLED});
}

void CFpuServiceUpdatingState::NoteCancelled()
{
    m_bCancelled = true;
    m_rInfo.m_uRetryCount = 0; // A restart while the leftovers are erased must not begin it anew.
    m_rDatabase.SaveDatabaseStatusInfo();
}

void CFpuServiceUpdatingState::EvStop()
{
    if (m_pUpdate != nullptr)
    {
        m_pUpdate->Cancel();
        return;
    }
    m_bWaitsForServices = false;
    m_rService.CancelWait();
    m_rService.CancelSystemCall();
    Conclude({eINSTALL_CANCELLED});
}

void CFpuServiceUpdatingState::EvDefaultReset()
{
    m_rService.CancelSystemCall();
    m_rService.GetTransferManager().CancelAllTransfers();
    m_pUpdate.reset();
    PublishUpdateResult(eINSTALL_CANCELLED);
    CFpuServiceState::EvDefaultReset();
}

void CFpuServiceUpdatingState::EvComponentChanged(const CString& rstrComponent, bool bStarted)
{
    if (m_pUpdate != nullptr)
    {
        m_pUpdate->OnComponentChanged(rstrComponent, bStarted);
    }
}

void CFpuServiceUpdatingState::EvTransferCompleted(uint32_t uTransfer, bool bSuccess)
{
    if (m_pUpdate != nullptr)
    {
        m_pUpdate->OnTransferCompleted(uTransfer, bSuccess);
    }
}

void CFpuServiceNormallyRestartingState::EntryAction()
{
    Events().EvRestartingA();
    m_rService.UpdateStationPreRebootAction();
    if (!m_rInfo.m_stRequest.m_bForceAutoReboot && !m_rService.GetProvision().IsAutomaticRestartEnabled())
    {
        m_rService.Notify(ms_stWAITING_MANUAL_RESTART);
        return;
    }
    m_rService.Notify(ms_stMAJOR_UPDATE_RESTART);
    m_rService.OnRestart(true);
}

void CFpuServiceNormallyRestartingState::EvCancel()
{
    m_rMachine.m_updating.GiveUpNewBank();
}

void CFpuServiceNormallyRestartingState::EvDefaultReset()
{
    m_rMachine.m_updating.EvDefaultReset();
}

void CFpuServiceForcingRestartState::EntryAction()
{
    VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "FPU - Update failed. Reboot on the recovery bank.");
    m_rDatabase.SetNextBootCount(eBOOT_COUNT_RECOVERY, true);
    Events().EvRestartingA();
    m_rService.Notify(ms_stRECOVERY_RESTART);
    m_rService.OnRestart(true);
}

} // namespace JxTech
