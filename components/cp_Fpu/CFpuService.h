#pragma once

#include "Csb/CVornSystemCall.h"
#include "Events/IComponentEvents.h"
#include "Events/IServiceEvents.h"
#include "FileTransfer/CTransferManager.h"
#include "FileTransfer/ITransferCallback.h"
#include "FpuBanks/CFpuDatabase.h"
#include "Services/CVornService.h"
#include "cp_Fpu/CFpuProvisionSupplier.h"
#include "cp_Fpu/FpuStates.h"

namespace JxTech
{

// "Fpu": the one door to the unit's firmware. It installs packs, returns to the former firmware or to the default
// settings, and restarts the unit for it. Its states do the work; it decides what may begin, and lends them its means.
class CFpuService final : public CVornService,
                          private IFpuCtrl,
                          private ITransferCallback,
                          private IComponentEvents,
                          private IServiceEvents
{
public:
    static constexpr char ms_szTEXT_KEY[] = "Fpu";

    // Whether it is accepted.
    bool OnInstall(const CFpuDatabaseInfo::SRequest& rstRequest);
    bool OnRollback();
    bool OnCancel();
    bool OnDefaultReset();
    bool OnResetDatabase();

    CFpuServiceState& GetState() { return m_pMachine->GetCurrentState(); }
    CFpuDatabase& GetDatabase() { return *m_pDatabase; }
    CFpuProvisionSupplier& GetProvision() { return *m_pProvision; }
    CTransferManager& GetTransferManager() { return *m_pTransferManager; }
    CString GetFirmwarePacksPath() const;
    bool AreAllServicesStarted() const { return m_bAllServicesStarted; }
    bool IsServiceStopping() const { return m_bStopping; }
    bool IsDraining() const { return m_bDraining; }

    // One command and one wait at a time.
    void ShellExec(const CFpuDatabase::SCommand& rstCommand, std::function<void(bool bSuccess)> done);
    bool IsCommandRunning() const { return m_bCommandRunning; }
    void CancelSystemCall();
    void Wait(uint64_t uMs, std::function<void()> then);
    void CancelWait();

    void SaveSettings();
    void OnRestart(bool bGraceful);
    void SendInstallationCompleteNotification(bool bRollback); // It waits until syslog can carry it.
    void AsyncStopComplete();

    // For the factory's update station, while one is at work on the unit.
    void UpdateStationPreprareInstall();
    void UpdateStationPreRebootAction();
    void UpdateStationUpdateFailedAction();

private:
    enum ETimer : unsigned
    {
        eTIMER_WAIT,
        eTIMER_STABLE,
        eTIMER_GRACE
    };

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void OnButtonState(EButtonState eState) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void GetInstalledMfpS(CVector<SMfpId>& rvecPacks) override;
    void StartInstallationA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUrl, bool bForceAutoReboot,
                            bool bAllowRetry) override;
    bool GetCurrentInstallationRequestS(uint16_t& ruRequester, uint32_t& ruRequestId) override;
    void GetProductSeriesS(CString& rstrSeries) override { rstrSeries = m_strSeries; }

    void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) override;
    void NotifyOcspStatusA(const CString& rstrResponderUrl, const CString& rstrSubject, const CString& rstrSerial,
                           EOcspStatus eStatus) override;

    void EvComponentStarted(const CString& rstrComponent) override;
    void EvComponentStopped(const CString& rstrComponent) override;
    void EvComponentsRestartCompleted() override;
    void EvComponentsShutdown() override;
    void EvServicesInitialStartCompletedA() override;
    void EvDrainingCompletedA(uint32_t uService) override;

    bool IsIdleElseTell();
    void SetDraining(bool bDraining);
    void StartTimer(ETimer eTimer, uint64_t uMs);

    CString m_strSeries;
    std::unique_ptr<CFpuDatabase> m_pDatabase;
    std::unique_ptr<CFpuProvisionSupplier> m_pProvision;
    std::unique_ptr<CTransferManager> m_pTransferManager;
    std::unique_ptr<CFpuStateMachine> m_pMachine;
    CVornSystemCall m_systemCall;
    std::function<void()> m_afterWait;
    const SVornMsgInfo* m_pstPendingCompletion = nullptr;
    bool m_bCommandRunning = false;
    bool m_bAllServicesStarted = false;
    bool m_bDraining = false; // A restart waits for the calls to end.
    bool m_bStopping = false;
    CVornPublishedCtrl<CFpuCtrlSerializer> m_fpuCtrl;
    CVornPublishedCtrl<CTransferCallbackCtrlSerializer> m_transferCallback;
};

} // namespace JxTech
