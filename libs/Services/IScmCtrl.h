#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The service control manager, which starts and stops the services in the order of their dependencies.
// QueryCtrl<IScmCtrl>("Scm"). Services are named by their numeric keys.
class IScmCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IScmCtrl";

    static constexpr uint16_t uALL_SERVICES = 65535; // As a related service.

    enum EClass : uint32_t
    {
        eCLASS_SYSTEM = 0, // Operators cannot stop or restart it.
        eCLASS_USER = 1
    };
    enum EStartupType : uint32_t
    {
        eSTARTUP_MANUAL = 0, // It stays stopped.
        eSTARTUP_AUTOMATIC = 1
    };

    struct SServiceInfo
    {
        uint16_t m_uNumKey;
        CString m_strTextKey;
        CString m_strDisplayName;
        uint16_t m_uComponent;
        EClass m_eClass;
        EStartupType m_eStartupType;
        CVector<uint16_t> m_vecRelatedServices; // It hears when these have started and are about to stop.
        CVector<uint16_t> m_vecDependencies;    // It runs only while these run.
        uint16_t m_uStartOrder;                 // Of those that may start, the lowest comes first.
        uint32_t m_uStartTimeoutMs;
        uint32_t m_uStopTimeoutMs;
    };

    // From the services. The answers come to their IVornServiceCtrl.
    virtual void RegisterService(const SServiceInfo& rstInfo) = 0;
    virtual void UnregisterService(uint16_t uService) = 0; // Stops it first.
    virtual void StartCompleted(uint16_t uService, bool bSuccess) = 0;
    virtual void StopCompleted(uint16_t uService, bool bSuccess) = 0;
    virtual void AckServiceStopping(uint16_t uService, uint16_t uStoppingService) = 0;
    virtual bool IsServiceAllowed(const CString& rstrTextKey) = 0; // Whether this unit has the service.

    // Results come to the requester's IScmCallbackCtrl, if it has one.
    virtual void StartServices(const CString& rstrRequester, uint16_t uService) = 0;
    virtual void RestartRequiredServices(const CString& rstrRequester) = 0; // Those whose changes wait for it.
    virtual void LockServices(const CString& rstrRequester) = 0;            // None starts or stops until the unlock.
    virtual void UnlockServices(const CString& rstrRequester) = 0;

    virtual void GetRegisteredServices(CVector<uint16_t>& rvecKeys,
                                       CVector<CString>& rvecTextKeys) = 0; // As they registered.
    virtual bool GetServiceClass(uint16_t uService, EClass& reClass) = 0;
    virtual bool IsSettled() = 0; // No service starts or stops, and no order waits for an unlock.
};

class CScmCtrlSerializer final : public CVornCtrlSerializer<IScmCtrl>
{
public:
    void RegisterService(const SServiceInfo& rstInfo) override { CallA(&IScmCtrl::RegisterService, rstInfo); }
    void UnregisterService(uint16_t uService) override { CallA(&IScmCtrl::UnregisterService, uService); }
    void StartCompleted(uint16_t uService, bool bSuccess) override
    {
        CallA(&IScmCtrl::StartCompleted, uService, bSuccess);
    }
    void StopCompleted(uint16_t uService, bool bSuccess) override
    {
        CallA(&IScmCtrl::StopCompleted, uService, bSuccess);
    }
    void AckServiceStopping(uint16_t uService, uint16_t uStoppingService) override
    {
        CallA(&IScmCtrl::AckServiceStopping, uService, uStoppingService);
    }
    bool IsServiceAllowed(const CString& rstrTextKey) override
    {
        return CallS(&IScmCtrl::IsServiceAllowed, rstrTextKey);
    }
    void StartServices(const CString& rstrRequester, uint16_t uService) override
    {
        CallA(&IScmCtrl::StartServices, rstrRequester, uService);
    }
    void RestartRequiredServices(const CString& rstrRequester) override
    {
        CallA(&IScmCtrl::RestartRequiredServices, rstrRequester);
    }
    void LockServices(const CString& rstrRequester) override { CallA(&IScmCtrl::LockServices, rstrRequester); }
    void UnlockServices(const CString& rstrRequester) override { CallA(&IScmCtrl::UnlockServices, rstrRequester); }
    void GetRegisteredServices(CVector<uint16_t>& rvecKeys, CVector<CString>& rvecTextKeys) override
    {
        CallS(&IScmCtrl::GetRegisteredServices, rvecKeys, rvecTextKeys);
    }
    bool GetServiceClass(uint16_t uService, EClass& reClass) override
    {
        return CallS(&IScmCtrl::GetServiceClass, uService, reClass);
    }
    bool IsSettled() override { return CallS(&IScmCtrl::IsSettled); }
};

// For those who ask the service control manager for something. Every lock and unlock is answered.
class IScmCallbackCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IScmCallbackCtrl";

    virtual void EvRestartResult(uint16_t uService, bool bSuccess) {}
    virtual void EvLockResult(bool bSuccess) {}
    virtual void EvUnlockResult(bool bSuccess) {}
    virtual void EvStopResult(uint16_t uService, bool bSuccess) {}
    virtual void EvStartResult(uint16_t uService, bool bSuccess) {}
};

class CScmCallbackCtrlSerializer final : public CVornCtrlSerializer<IScmCallbackCtrl>
{
public:
    void EvRestartResult(uint16_t uService, bool bSuccess) override
    {
        CallA(&IScmCallbackCtrl::EvRestartResult, uService, bSuccess);
    }
    void EvLockResult(bool bSuccess) override { CallA(&IScmCallbackCtrl::EvLockResult, bSuccess); }
    void EvUnlockResult(bool bSuccess) override { CallA(&IScmCallbackCtrl::EvUnlockResult, bSuccess); }
    void EvStopResult(uint16_t uService, bool bSuccess) override
    {
        CallA(&IScmCallbackCtrl::EvStopResult, uService, bSuccess);
    }
    void EvStartResult(uint16_t uService, bool bSuccess) override
    {
        CallA(&IScmCallbackCtrl::EvStartResult, uService, bSuccess);
    }
};

} // namespace JxTech
