/*
 * Declares the call record service together with the supplier of its two settings. The service
 * owns the supplier, which refers back to it to pass changes on.
 */
#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "Events/ICallManagementEvents.h"
#include "GeneratedDefs/Cdr.h"
#include "NlmCore/CNlmCoreSyslogClient.h"
#include "Services/CVornService.h"

namespace JxTech
{

// "Cdr": one syslog line for each call that has ended, to a server of its own.
class CCdrService final : public CVornService, private ICallManagementEvents
{
private:
    // Checks and applies the server and the template. The values live here, and the service reads
    // the template from here for each record.
    class CSupplier final : public CVornProvisionSupplier
    {
    public:
        explicit CSupplier(CCdrService& rService) : m_rService(rService) {}

        CMixOwnerScalar_Cdr_SyslogRemoteHost m_server;
        CMixOwnerScalar_Cdr_SyslogFormat m_format;

    private:
        void InitializeObjects() override;
        JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
        void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                         CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;

        CCdrService& m_rService;
    };

    // Used by StopServiceA() to look again for calls that have not ended.
    static constexpr unsigned uTIMER_LAST_CALLS = 0;

    // Private, so no other code can delete the service or put it on the stack.
    ~CCdrService() override = default;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    // That service may have missed the last announcement, so it is repeated.
    void OnRelatedServiceStart(uint16_t) override { TellStatisticsNeed(); }
    void EvCallReleasedA(const SCallReleaseInfo& rstInfo) override;

    void SetServer(const CString& rstrServer);
    void TellStatisticsNeed();

    // Exists from OnServiceStarting() to OnServiceStopped(); null outside that time.
    std::unique_ptr<CSupplier> m_pSupplier;
    std::unique_ptr<CNlmCoreSyslogClient> m_pClient; // Only while there is a server.
};

} // namespace JxTech
