#pragma once

#include "SipBase/testing/SFakeProvision.h"
#include "SipLease/CLease.h"
#include "SipUserAgent/CSipDigestClientAuthSvc.h"
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipUserAgent/CSipRegistrationSvc.h"
#include "SipUserAgent/Subscriptions/CSipSubscriberSvc.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

struct SLeaseClasses
{
    CRegisteredClasses<CSipGenericSvc, CSipDigestClientAuthSvc, CSipRegistrationSvc, CSipSubscriberSvc,
                       CSipCoreOutputControllingSvc>
        m_leaseClasses;
};

// A gateway at 10.0.0.1 with the user 100 on the line "Port1", whose servers at 10.0.0.2 the test plays in virtual
// time. The settings are changed first, then OpenStorage reads them. No assertion may fail.
struct SLeaseBed : SLeaseClasses, SUserAgentBed
{
    static constexpr uint64_t ms_uRETRY_MS = CLease::ms_uRETRY_MS;

    SLeaseBed()
    {
        m_provision.m_stSettings.m_bUseSymmetricUdpSourcePort = false;
        m_config.m_registrar = m_config.m_messagingHost = m_config.m_homeDomainProxy = CFqdn("10.0.0.2", 0);
        m_provision.m_mapUsers["Port1"] = {"100", "Ann"};
        m_provision.m_mapUsers["Port2"] = {"200", ""};
    }
    ~SLeaseBed() override { JxAssertSetFailHandler(&m_stFormerHandler); }

    void OpenStorage(SGatewayCollaborators stObservers, IMwiCtrl* pMwiCtrl = nullptr)
    {
        stObservers.m_pGwProv = &m_provision;
        stObservers.m_pSipEpProv = &m_provision;
        m_storage.InitializeStep1({"default", CCallInterfaceId::nINT_TYPE_SIP}, nullptr, nullptr, pMwiCtrl,
                                  stObservers);
        m_storage.m_stContact.m_address = CSocketAddr("10.0.0.1", 5060);
    }

    // Of the last request.
    std::string Sent(ESipHeaderType eType) const
    {
        std::string values;
        for (const CSipHeader* p = lastRequest->GetHeaderList().Get(eType); p != nullptr;
             p = p->InternalGetNextHeader())
        {
            CBlob blob;
            p->Serialize(blob);
            values += (values.empty() ? "" : ", ") + std::string(blob.View());
        }
        return values;
    }
    static std::string FirstLine(const CSipPacket& rPacket)
    {
        const std::string text = Print(rPacket);
        return text.substr(0, text.find('\r'));
    }

    // Nothing happens for so long, and then something does.
    std::string TakeAfter(uint64_t uMs)
    {
        Run(uMs - 1);
        EXPECT_EQ("", Take());
        Run(1);
        return Take();
    }

    static void OnAssertion(void*, const char* pszExpression, int, const char*, const char* pszFile, unsigned uLine)
    {
        ADD_FAILURE_AT(pszFile, static_cast<int>(uLine)) << pszExpression;
    }

    static constexpr SAssertFailHandler ms_stHANDLER{&OnAssertion, nullptr};
    const SAssertFailHandler m_stFormerHandler = JxAssertSetFailHandler(&ms_stHANDLER);
    SFakeProvision m_provision;
    SGatewayConfig& m_config = m_provision.m_stConfig;
    CStorage m_storage;
};

// The statuses that the observers of registrations and of message waiting hear, by their number.
inline constexpr const char* g_apszLEASE_STATUSES[] = {"created",       "deleted", "off",         "leaving", "asking",
                                                       "refreshing",    "on",      "unreachable", "refused", "rejected",
                                                       "misconfigured", "unsent",  "invalid"};

} // namespace JxTech
