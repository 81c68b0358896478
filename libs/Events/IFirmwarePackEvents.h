#pragma once

#include "Csb/CVornEventDispatcher.h"
#include "Events/CResultsByRequester.h"

namespace JxTech
{

// Heard by CCwmpDownloads, CLedManager.
class IFirmwarePackEvents : public IVornEvents
{
public:
    enum EInstallResult : uint32_t
    {
        eINSTALL_NONE = 0,
        eINSTALL_SUCCESS = 1,
        eINSTALL_FAILURE = 2,
        eINSTALL_FILE_NOT_FOUND = 4,
        eINSTALL_SERVER_UNREACHABLE = 5,
        eINSTALL_LOGIN_REFUSED = 6,
        eINSTALL_CERTIFICATE_REFUSED = 7,
        eINSTALL_NOT_GENUINE = 8, // By checksum or signature.
        eINSTALL_UNREADABLE_FILE = 9,
        eINSTALL_OPERATION_FAILED = 10,
        eINSTALL_CANCELLED = 11,
        eINSTALL_ALREADY_IN_PROGRESS = 12
    };

    virtual void EvInstallStartedA() {}
    virtual void EvInstallOperationResultA(EInstallResult eResult, uint16_t uRequester, uint32_t uTransferId) {}
    virtual void EvRestartingA() {}
    virtual void EvRecoveryBootA() {}
};

class CFirmwarePackEventDispatcher final : public CVornEventDispatcher<IFirmwarePackEvents>
{
public:
    void EvInstallStartedA() override { Raise(&IFirmwarePackEvents::EvInstallStartedA); }
    void EvInstallOperationResultA(EInstallResult eResult, uint16_t uRequester, uint32_t uTransferId) override
    {
        m_results.Set(uRequester, uTransferId, eResult); // First: a listener may ask for it.
        Raise(&IFirmwarePackEvents::EvInstallOperationResultA, eResult, uRequester, uTransferId);
    }
    void EvRestartingA() override { Raise(&IFirmwarePackEvents::EvRestartingA); }
    void EvRecoveryBootA() override { Raise(&IFirmwarePackEvents::EvRecoveryBootA); }

    // False, and zeros, when there has been none.
    bool GetLastInstallOperationResult(uint16_t uRequester, EInstallResult& reResult, uint32_t& ruTransferId) const
    {
        reResult = eINSTALL_NONE;
        ruTransferId = 0;
        return m_results.Get(uRequester, ruTransferId, reResult);
    }

private:
    CResultsByRequester<EInstallResult> m_results;
};

} // namespace JxTech
