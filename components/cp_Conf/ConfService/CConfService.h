#pragma once

#include "ConfBase/CConfDatabase.h"
#include "ConfBase/IConfProvision.h"
#include "ConfService/CAutomaticScripts.h"
#include "ConfService/CConfRootState.h"
#include "ConfService/CConfigScriptManager.h"
#include "Events/IAutoConfigEvents.h"
#include "Events/IComponentEvents.h"
#include "Events/IConfigScriptsEvents.h"
#include "Events/IHostEvents.h"
#include "Events/IServiceEvents.h"
#include "FileTransfer/CTransferManager.h"
#include "FileTransfer/ITransferCallback.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Services/CVornService.h"

namespace JxTech
{

class CConfProvisionSupplier;

// "Conf": runs the configuration jobs. Whatever it hears becomes an event of its current state (CConfServiceState).
class CConfService final : public CVornService,
                           private IConfCtrl,
                           private IScmCallbackCtrl,
                           private IVornConfigCallbackCtrl,
                           private ITransferCallback,
                           private IServiceEvents,
                           private IHostEvents,
                           private IComponentEvents,
                           private IAutoConfigEvents
{
public:
    static constexpr char szTEXT_KEY[] = "Conf";
    static constexpr uint16_t uNUM_KEY = 800;
    static constexpr SVornMsgInfo ms_stBUSY{"SyncCalledDeniedBusy", 3300, eSEV_ERROR};
    static constexpr SVornMsgInfo ms_stRESTORE_FAILED{"RestoreCfgFailed", 10500, eSEV_ERROR};

    explicit CConfService(uint32_t uFeatures);

    template <class JOB>
    void AddJob()
    {
        m_root.AddJob(std::make_unique<JOB>(*this));
    }
    JxResult Initialize(CVornComponent* pComponent);

    void Request(const CConfRequest& rRequest) { m_pCurrentState->EvRequest(rRequest); }
    void RequestA(const CConfRequest& rRequest); // After the present handler.
    bool HasRoomFor(const CConfRequest& rRequest) const { return m_root.HasRoomFor(rRequest); }
    bool RebootIfNeededS() override;

    // The threads of jobs may use these too.
    using CVornService::PostToThread;
    IConfProvision& GetProvision() const;
    CConfDatabase& GetDatabase() { return m_database; }
    bool IsShuttingDown() const { return m_bShutdownInProgress; }

    CConfServiceState& GetRootState() { return m_root; }
    CConfServiceState& GetIdleState() { return m_root.GetIdleState(); }
    CAutomaticScripts& GetAutomaticScripts() { return m_automaticScripts; }
    void DeferStop() { m_root.DeferStop(); } // Until the job has ended.
    bool IsStopDeferred() const { return m_root.IsStopDeferred(); }

    CTransferManager& GetTransferManager() const { return *m_pTransferManager; }
    // Tells the operator why the latest transfer has failed, and answers the same for the requester of a script.
    IConfigScriptsEvents::EConfigScriptsResult NotifyLastTransferError() const;

private:
    friend class CAutomaticScripts;
    friend class CConfRootState;
    friend class CConfServiceState;

    static constexpr unsigned uTIMER_SAVE = 0;

    ~CConfService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void AsyncStartComplete();
    void StopServiceA() override;
    void AsyncStopComplete();
    void OnServiceStopped() override;
    void OnRelatedServiceStart(uint16_t) override { m_pCurrentState->EvOtherServiceStarted(); }
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void TransferAndRunConfiguredScriptsA(const CString& rstrUser) override;
    void TransferAndRunScriptA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUser,
                               const CString& rstrUrl) override;
    ERequestState GetRequestStateS(uint16_t uRequester, uint32_t uRequestId) override;
    void RunScriptForRequestS(const CString& rstrScript, CVornConfigRequestInfo& rReply) override;
    bool GetScriptDescriptionS(const CBlob& rblobScript, CString& rstrDescription) override;
    void BackupConfiguredImageA(const CString& rstrUser) override;
    void BackupImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer) override;
    void RestoreConfiguredImageA(const CString& rstrUser) override;
    void RestoreImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer) override;
    void ExportConfiguredScriptA(const CString& rstrUser) override;
    void ExportScriptA(const CString& rstrUser, const CTransferConfiguration& rTransfer, bool bModifiedOnly,
                       const CString& rstrService) override;
    bool IsMacroS(const CString& rstrName) override;
    bool GetAliasEntityS(const CString& rstrAlias, const CString& rstrContext, CString& rstrEntity) override;
    bool AddAliasS(const CString& rstrUser, const CString& rstrAlias, const CString& rstrEntity,
                   const CString& rstrContext) override;
    bool RemoveAliasS(const CString& rstrUser, const CString& rstrAlias) override;

    void EvLockResult(bool bSuccess) override { m_pCurrentState->EvScmLocked(bSuccess); }
    void EvUnlockResult(bool bSuccess) override { m_pCurrentState->EvScmUnlocked(bSuccess); }
    void EvConfigLockResult(uint16_t uService, bool bSuccess) override
    {
        m_pCurrentState->EvServiceConfigLocked(uService, bSuccess);
    }
    void EvConfigUnlockResult(uint16_t uService, bool bSuccess) override
    {
        m_pCurrentState->EvServiceConfigUnlocked(uService, bSuccess);
    }
    void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) override
    {
        m_pCurrentState->EvTransferResult(uTransfer, bSuccess);
    }
    void NotifyOcspStatusA(const CString& rstrResponderUrl, const CString& rstrSubject, const CString& rstrSerial,
                           EOcspStatus eStatus) override;

    void EvServicesInitialStartCompletedA() override { m_pCurrentState->EvServicesStarted(); }
    void EvTimeSynchronizationChangedA(uint32_t uDays, uint32_t uMilliseconds, bool bSynchronized) override;
    void EvComponentStarted(const CString&) override { m_bShutdownInProgress = false; }
    void EvComponentsShutdown() override { m_bShutdownInProgress = true; }
    void EvOptionsReceivedA(const CString& rstrNetwork) override { m_automaticScripts.OnDhcpOptions(rstrNetwork); }

    const uint32_t m_uFeatures;
    CConfDatabase m_database;
    CAutomaticScripts m_automaticScripts{*this};
    CConfServiceState* m_pCurrentState = nullptr;
    CConfRootState m_root{*this};
    std::atomic<bool> m_bShutdownInProgress{false};

    // While it runs.
    std::unique_ptr<CConfProvisionSupplier> m_pSupplier;
    std::unique_ptr<CTransferManager> m_pTransferManager;
    CVornPublishedCtrl<CConfCtrlSerializer> m_confCtrl;
    CVornPublishedCtrl<CScmCallbackCtrlSerializer> m_scmCallback;
    CVornPublishedCtrl<CVornConfigCallbackCtrlSerializer> m_configCallback;
    CVornPublishedCtrl<CTransferCallbackCtrlSerializer> m_transferCallback;
};

} // namespace JxTech
