#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/Snmp.h"
#include "Network/CFqdn.h"
#include "NlmCore/INlmCoreCtrl.h"
#include "Resolver/IAsyncResolverUser.h"
#include "Services/CVornService.h"

#include <deque>
#include <map>
#include <optional>

namespace JxTech
{

// "Snmp": empties the mailbox of notification records, and sends them as traps if that is wanted.
//
// A record is kept until it has left: those of the links are raised before the unit has an address.
class CSnmpService final : public CVornService, private IAsyncResolverUser
{
private:
    class CSupplier final : public CVornProvisionSupplier
    {
    public:
        explicit CSupplier(CSnmpService& rService) : m_rService(rService) {}

        CMixOwnerScalar_Snmp_EnableTrap m_enable;
        CMixOwnerScalar_Snmp_TrapDest m_receiver;
        CMixOwnerScalar_Snmp_Community m_community;

    private:
        void InitializeObjects() override;
        JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
        void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                         CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;

        CSnmpService& m_rService;
    };

    enum ETimer : unsigned
    {
        eTIMER_POLL,
        eTIMER_LOOK_UP
    };

    ~CSnmpService() override = default;

    void OnServiceStarting() override;
    bool StartServiceS() override;
    void OnServiceStopped() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void* pOpaque) override;
    void EvGetHostByAddressResponse(CList<CString>&, void*) override {}
    void EvGetServicesResponse(CList<SSrvRecord>&, void*) override {}
    void EvGetNamingAuthorityPointersResponse(CList<SNaptrRecord>&, void*) override {}

    static constexpr size_t uMAX_RECORDS = 75; // That wait for the receiver.

    struct SRecord
    {
        bool IsOfLink() const
        {
            return m_stMessage.m_eKind == SNlmSnmpMsg::eLINK_DOWN || m_stMessage.m_eKind == SNlmSnmpMsg::eLINK_UP;
        }

        SNlmSnmpMsg m_stMessage;
        uint64_t m_uTimeMs;
    };

    void TryAgain(uint64_t uDelayMs);
    void Poll();
    void EmptyMailbox();
    void MakeRoom();
    void LookUp(CSocketAddr::EAddressFamily eFamily);
    void CancelLookUp();
    void OnLookedUp(CSocketAddr receiver);
    bool Send(const CSocketAddr& rReceiver); // False when a record could not leave.

    std::unique_ptr<CSupplier> m_pSupplier;
    CFqdn m_receiver;
    uintptr_t m_uLookUp = 0; // Counts them: the answer to an earlier one may be on its way.
    std::optional<CSocketAddr::EAddressFamily> m_eFamily; // Of the one that runs.
    std::deque<SRecord> m_dqRecords;
    uint64_t m_uNextTryMs = 0;
    std::map<CString, SNlmSnmpMsg::EKind> m_mapLastSent; // By the link's name.
};

} // namespace JxTech
