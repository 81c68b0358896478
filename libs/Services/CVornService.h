#pragma once

#include "Config/CVornConfigurable.h"
#include "Services/IScmCtrl.h"

namespace JxTech
{

class CVornComponent;

// From the service control manager, and from others about the service's component.
class IVornServiceCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IVornServiceCtrl";

    virtual void ServiceStartA() = 0;
    virtual void ServiceStopA() = 0;
    virtual void NotifyServiceStartedA(uint16_t uRelatedService) = 0;
    virtual void NotifyServiceStoppingA(uint16_t uRelatedService) = 0; // To be acknowledged.
    virtual void GetComponentNameS(CString& rstrName) = 0;
    virtual void GetComponentVersionS(uint32_t& ruVersion) = 0;
    virtual void ServiceRegisterCompletedA() = 0;
    virtual void ServiceUnregisterCompletedA() = 0;
};

class CVornServiceCtrlSerializer final : public CVornCtrlSerializer<IVornServiceCtrl>
{
public:
    void ServiceStartA() override { CallA(&IVornServiceCtrl::ServiceStartA); }
    void ServiceStopA() override { CallA(&IVornServiceCtrl::ServiceStopA); }
    void NotifyServiceStartedA(uint16_t uRelatedService) override
    {
        CallA(&IVornServiceCtrl::NotifyServiceStartedA, uRelatedService);
    }
    void NotifyServiceStoppingA(uint16_t uRelatedService) override
    {
        CallA(&IVornServiceCtrl::NotifyServiceStoppingA, uRelatedService);
    }
    void GetComponentNameS(CString& rstrName) override { CallS(&IVornServiceCtrl::GetComponentNameS, rstrName); }
    void GetComponentVersionS(uint32_t& ruVersion) override
    {
        CallS(&IVornServiceCtrl::GetComponentVersionS, ruVersion);
    }
    void ServiceRegisterCompletedA() override { CallA(&IVornServiceCtrl::ServiceRegisterCompletedA); }
    void ServiceUnregisterCompletedA() override { CallA(&IVornServiceCtrl::ServiceUnregisterCompletedA); }
};

// Base of every service. It lives on its component's thread; the service control manager starts and stops it.
//
// A service overrides either StartServiceS and StopServiceS, or, with eFLAG_ASYNC, the two that end in A and reports
// the end itself. Its configuration is there from OnServiceStarting to OnServiceStopped: it makes its supplier in the
// one, replacing what a failed start has left, and deletes it in the other.
class CVornService : public CVornConfigurable, private IVornServiceCtrl
{
public:
    enum EFlags : uint16_t
    {
        eFLAG_MANAGED = 1, // By the service control manager.
        eFLAG_ASYNC = 2,
        eFLAG_PARTIAL_RESET = 4, // Its suppliers take part in partial resets.
        eFLAG_BUTTON = 8         // OnButtonState.
    };

    struct CInitializeParam
    {
        const char* m_pszTextKey;
        uint16_t m_uNumKey;
        CVornComponent* m_pComponent;
        CVector<uint16_t> m_vecDependencies = {}; // See IScmCtrl::SServiceInfo.
        CVector<uint16_t> m_vecRelatedServices = {};
        uint16_t m_uStartOrder = 600;
        IScmCtrl::EClass m_eClass = IScmCtrl::eCLASS_USER;
        uint16_t m_uFlags = eFLAG_MANAGED;
        uint32_t m_uStartTimeoutMs = 25000;
        uint32_t m_uStopTimeoutMs = 25000;
    };

    CVornService() = default;

    // Attaches it to its component, unless this unit has no such service.
    JxResult Initialize(const CInitializeParam& rParam);

    uint16_t GetNumKey() const override { return m_param.m_uNumKey; }
    const char* GetTextKey() const override { return m_strTextKey.CStr(); }
    const char* GetComponentTextKey() const override;
    EVornStorageEntity GetCatalogEntity() const override { return eSTORAGE_ENTITY_COMPONENTS; }
    EVornStorageEntity GetStorageEntity() const override { return eSTORAGE_ENTITY_SERVICES; }
    CVornComponent* GetComponent() const { return m_param.m_pComponent; }

    // From the component, which hears when each is complete.
    void DoRegister();
    void DoUnregister();

    // Any thread may ask. A service counts itself and every board of the unit as started.
    bool IsRelatedServiceStarted(const CString& rstrTextKey) const;
    void GetRelatedServicesStartedTextKeys(CVector<CString>& rvecTextKeys) const; // Appends them and sorts it all.

    static CString ConvertVersionToString(uint32_t uVersion); // "1.0.23.76"

protected:
    ~CVornService() override;

    virtual void OnServiceStarting() {}
    virtual void OnServiceStopped() {}

    virtual bool StartServiceS() { return true; }
    virtual bool StopServiceS() { return true; }

    virtual void StartServiceA();
    virtual void StopServiceA();
    void NotifyStartCompleted(bool bSuccess);
    void NotifyStopCompleted(bool bSuccess);

    virtual void OnRelatedServiceStart(uint16_t uService) {}
    // False: the service calls AckServiceStopping itself once it has let go of the other one, within 25 s.
    virtual bool OnRelatedServiceStop(uint16_t uService) { return true; }
    void AckServiceStopping(uint16_t uService);

private:
    enum class ERun
    {
        eNONE,
        eRUNNING, // Or starting.
        eENDING,
        eENDING_FOR_NEXT // A start waits for its end.
    };

    // Ends the wait for a stop that a start has to wait for.
    struct SPatience final : ITimerServiceMgr
    {
        explicit SPatience(CVornService& rService) : m_rService(rService) {}
        void EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*) override;

        CVornService& m_rService;
    };

    bool IsEnding() const { return m_eRun == ERun::eENDING || m_eRun == ERun::eENDING_FOR_NEXT; }
    void EndRun(ERun eHow);
    void SetRelatedServiceStarted(const CString& rstrTextKey, bool bStarted);
    void ReleasionFirstStep() override;

    void ServiceStartA() override;
    void ServiceStopA() override;
    void NotifyServiceStartedA(uint16_t uRelatedService) override;
    void NotifyServiceStoppingA(uint16_t uRelatedService) override;
    void GetComponentNameS(CString& rstrName) override;
    void GetComponentVersionS(uint32_t& ruVersion) override;
    void ServiceRegisterCompletedA() override;
    void ServiceUnregisterCompletedA() override;

    CString m_strTextKey;
    CInitializeParam m_param{};
    CVornPublishedCtrl<CVornServiceCtrlSerializer> m_ctrl;
    ERun m_eRun = ERun::eNONE;
    SPatience m_patience{*this};

    CMutex m_mutexRelated;
    CVector<CString> m_vecRelatedStarted; // Their text keys.
};

} // namespace JxTech
