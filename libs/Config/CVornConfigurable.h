#pragma once

#include "Config/CVornServiceConfigManager.h"
#include "Config/IVornConfigCtrl.h"
#include "Config/IVornIEConfigCtrl.h"
#include "Csb/VornStorage.h"
#include "Events/IButtonEvents.h"
#include "Events/IUsersConfigEvents.h"
#include "Mix/CMixKey.h"
#include "ServicingThread/CallOnThread.h"

#include <memory>

namespace JxTech
{

class CPersistenceManager;
class CVornConfigAccess;
class CVornConfigCtrl;
class CVornProvisionSupplier;
class CVornServiceObjects;
class CVornThread;

// The configuration side of every service and hardware component: its objects as text, the rights and the lock, its
// "mix.cfg", and its messages to the operator.
//
// Calls come in this order: Initialize, RegisterConfig, any number of StartConfig and StopConfig, UnregisterConfig.
// All run on the service's thread. Notify and BuildReply may be called from any thread and at any time.
class CVornConfigurable : public CCallOnThread,
                          public IVornConfigCtrl,
                          public IVornIEConfigCtrl,
                          protected IButtonEvents,
                          protected IUsersConfigEvents
{
public:
    // What the service wants to know of the reset button, as bits of the mode.
    static constexpr uint16_t uMODE_PARTIAL_RESET = 1; // Its suppliers take part in partial resets.
    static constexpr uint16_t uMODE_BUTTON = 2;        // OnButtonState.

    CVornConfigurable();

    virtual uint16_t GetNumKey() const = 0;
    virtual const char* GetTextKey() const = 0;
    virtual const char* GetComponentTextKey() const = 0;
    virtual EVornStorageEntity GetCatalogEntity() const = 0;
    virtual EVornStorageEntity GetStorageEntity() const = 0;

    // Joins the thread. The profile of defaults can be read afterwards.
    JxResult Initialize(CVornThread* pThread, uint16_t uMode);
    CVornThread* GetThread() const { return m_pThread; }

    JxResult RegisterConfig();
    void UnregisterConfig();
    bool StartConfig(); // False when the service cannot start; StopConfig clears up.
    void StopConfig();

    // A line of syslog, unless the service's MinSeverity holds it back.
    void Notify(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments = {}) const;
    void BuildReply(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage,
                    CVornMsgArguments arguments = {}) const;

    bool MayWrite(const CString& rstrUser, SUnalignedUInt16 uObject) const;

    void SetNeedRestart(bool bNeedRestart);
    uint32_t GetPrivateEnterpriseNumber() const;
    const CVornServiceConfigManager& GetConfigManager() const { return m_configManager; }

    // The lock of the configuration, which ends by itself when its holder is not heard of. False when another user
    // holds it.
    bool LockConfig(const CString& rstrUser);
    bool UnlockConfig(const CString& rstrUser);

    JxResult SetValueS(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                       CVornConfigRequestInfo& rReply) override;
    JxResult RequestS(const CVornConfigObjectId& rObject, const CString& rstrArguments, CVornConfigRequestInfo& rReply,
                      CMixValue& rResult) override;
    void LockConfigA(const CString& rstrRequester, const CString& rstrUser) override;
    void UnlockConfigA(const CString& rstrRequester, const CString& rstrUser) override;
    bool IsRestartNeededS() override;

    JxResult ImportConfigS(const CBlob& rblobText) override;
    JxResult ImportExternalFileS(uint32_t uMask, const CVector<SExternalFile>& rvecFiles) override { return resS_OK; }
    JxResult ExportConfigS(CBlob& rblobText) override;
    JxResult ExportCurrentConfigS(const CString& rstrUser, bool bAll,
                                  CVector<CVornConfigCommandId>& rvecLines) override;
    JxResult ExportExternalFileS(uint32_t uMask, CVector<SExternalFile>& rvecFiles) override { return resS_OK; }
    JxResult ResetConfigS() override;

protected:
    ~CVornConfigurable() override;

    void ReleasionSecondStep() override;

    virtual void OnButtonState(EButtonState eState) {} // With uMODE_BUTTON.

private:
    friend class CVornProvisionSupplier;

    // Settings are lost. Syslog may be off just then, so it goes to standard error too.
    void TellLoss(const SVornMsgInfo& rstMessage, const CString& rstrWhat) const;
    void TellRefused(SUnalignedUInt16 uObject) const;

    // On an object of their own, the timers are out of the reach of what the service does with its own.
    struct STimers final : ITimerServiceMgr
    {
        enum ETimer : unsigned
        {
            eSAVE,
            eUNLOCK
        };

        explicit STimers(CVornConfigurable& rConfigurable) : m_rConfigurable(rConfigurable) {}
        void Start(ETimer eTimer, uint64_t uTimeoutMs);
        void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*) override;

        CVornConfigurable& m_rConfigurable;
    };

    void AttachProvisionSupplier(CVornProvisionSupplier* pSupplier);
    void DetachProvisionSupplier(CVornProvisionSupplier* pSupplier);

    void OnConfigChanged();                  // Sees to it that it is saved.
    void RenewLock(const CString& rstrUser); // If he holds it.
    void BeginRequest(CVornConfigRequestInfo& rReply);

    void EvButtonStateChangedA(EButtonState eState) final;
    void EvUserAccessRightsChangedA() final;

    CVornThread* m_pThread = nullptr;
    uint16_t m_uMode = 0;
    CVector<CVornProvisionSupplier*> m_vecSuppliers; // In the order in which they were attached.
    CVornServiceConfigManager m_configManager;
    const std::unique_ptr<CVornConfigAccess> m_pAccess;
    const std::unique_ptr<CVornConfigCtrl> m_pConfigCtrl;
    const std::unique_ptr<CVornServiceObjects> m_pServiceObjects;
    std::unique_ptr<CPersistenceManager> m_pPersistence; // From Initialize on.
    bool m_bStarted = false;
    STimers m_timers{*this};
    CVornPublishedCtrl<CVornConfigCtrlSerializer> m_configCtrl;
    CVornPublishedCtrl<CVornIEConfigCtrlSerializer> m_ieConfigCtrl;
};

} // namespace JxTech
