#pragma once

#include "Events/IAutoConfigEvents.h"
#include "Events/IIfTableEvents.h"
#include "Services/CVornService.h"
#include "Services/IHocCtrl.h"
#include "cp_Hoc/CClockSupervisor.h"
#include "cp_Hoc/SourceMachines.h"

#include <array>
#include <memory>

namespace JxTech
{

class CHocProvisionSupplier;

// "Hoc": the host's name, domain, DNS servers, default routers and time.
class CHocService final : public CVornService, private IHocCtrl, private IAutoConfigEvents, private IIfTableEvents
{
public:
    static constexpr char szTEXT_KEY[] = "Hoc";
    static constexpr uint16_t ms_uNUM_KEY = 700;
    static constexpr char ms_szMANAGEMENT_INTERFACE_ALL[] = "All";

    explicit CHocService(CDnsResolver& rResolver);
    void Initialize(CVornComponent* pComponent);

    const IHocProvision& GetProvision() const; // Only while it runs.
    CHocDnsStateMachine& GetHocDnsStateMachine() { return m_dns; }
    CHocSntpStateMachine& GetHocSntpStateMachine() { return m_sntp; }
    CHocDomainNameStateMachine& GetHocDomainNameStateMachine() { return m_domain; }
    CHocDefaultRouterStateMachine& GetHocDefaultRouterStateMachine(uint8_t uFamily)
    {
        return uFamily == AF_INET ? m_ipv4Router : m_ipv6Router;
    }

    void OnHostNameChanged(const CString& rstrName);
    void OnManagementInterfaceChanged(const CString& rstrName, bool bPartialReset);
    void OnAutomaticConfigurationInterfaceChanged(const CString& rstrBaseName);
    void OnNewWayOut();     // A network or a default route: perhaps a server can be reached now.
    void OnNewDnsServers(); // Or its name be found, once the daemon has them.

    static void TimeUpdated(); // From any thread.

private:
    ~CHocService() override;

    std::array<CHocSourceStateMachine*, 5> GetMachines()
    {
        return {&m_dns, &m_sntp, &m_ipv4Router, &m_ipv6Router, &m_domain};
    }

    void OnServiceStarting() override;
    bool StartServiceS() override;
    void OnServiceStopped() override;
    void OnRelatedServiceStart(uint16_t uService) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void GetManagementInterfaceS(CString& rstrName) override;
    void GetAutomaticConfigurationInterfaceS(CString& rstrName, uint8_t uFamily) override;
    void GetHostNameS(CString& rstrName) override;
    void GetDomainNameS(CString& rstrName) override;
    void GetHttpUserAgentS(CString& rstrUserAgent) override;

    void EvDnsServersReceivedA(const CString& rstrNetwork) override { m_dns.EvAutomaticValueChanged(rstrNetwork); }
    void EvDefaultRoutersReceivedA(const CString& rstrNetwork) override;
    void EvNtpServersReceivedA(const CString& rstrNetwork) override { m_sntp.EvAutomaticValueChanged(rstrNetwork); }
    void EvDomainNameReceivedA(const CString&) override { m_domain.EvAutomaticValueChanged(); }
    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;

    CVornPublishedCtrl<CHocCtrlSerializer> m_ctrl;
    std::unique_ptr<CHocProvisionSupplier> m_pSupplier;
    CHocDnsStateMachine m_dns;
    CHocSntpStateMachine m_sntp{*this};
    CHocDefaultRouterStateMachine m_ipv4Router{*this, AF_INET};
    CHocDefaultRouterStateMachine m_ipv6Router{*this, AF_INET6};
    CHocDomainNameStateMachine m_domain{*this};
    CClockSupervisor m_clock{*this};

    // For the User-Agent.
    CString m_strVersion;
    CString m_strProfile;
};

} // namespace JxTech
