#pragma once

#include "Events/IAutoConfigEvents.h"
#include "Events/IHostConfigEvents.h"
#include "Events/IIfTableEvents.h"
#include "Services/CVornService.h"
#include "cp_Dhcp/CDhcpSubnetServer.h"

namespace JxTech
{

// "Dhcp": has a server for each subnet while it runs, and tells them what changes in the settings, the networks and
// the values that the unit learns.
class CDhcpService final : public CVornService,
                           private IIfTableEvents,
                           private IHostConfigEvents,
                           private IAutoConfigEvents
{
public:
    JxResult Initialize(CVornComponent* pComponent);

    // For the supplier. Null when there is none.
    CDhcpSubnetServer* FindSubnetServer(const CString& rstrSubnet) const;
    CDhcpSubnetServer* FindSubnetServerByAddress(const CSocketAddr& rAddress) const;

    void PrivEvSubnetAdded(const CString& rstrSubnet);
    void PrivEvSubnetRemoved(const CString& rstrSubnet);
    void PrivEvStaticLeasesChanged();
    void PrivEvDefaultConfigChanged(EDhcpOption eOption, uint16_t uChange); // Of EDhcpConfigFlag.

private:
    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void UninitializeSubnetServers();

    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvNetworkRemovedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;

    void EvDomainNameChangedA(const CString&) override { OnHostChanged(eDHCP_OPTION_DOMAIN_NAME); }
    void EvSntpServerChangedA(const CFqdn&, const CString&) override { OnHostChanged(eDHCP_OPTION_NTP_SERVERS); }
    void EvDnsServersChangedA(const CVector<CSocketAddr>&) override { OnHostChanged(eDHCP_OPTION_DNS_SERVERS); }
    void OnHostChanged(EDhcpOption eOption);

    // No subnet can take its router or its domain name from what another network learns.
    void EvDnsServersReceivedA(const CString& rstrNetwork) override
    {
        OnLearned(eDHCP_OPTION_DNS_SERVERS, rstrNetwork);
    }
    void EvNtpServersReceivedA(const CString& rstrNetwork) override
    {
        OnLearned(eDHCP_OPTION_NTP_SERVERS, rstrNetwork);
    }
    void OnLearned(EDhcpOption eOption, const CString& rstrNetwork);

    std::unique_ptr<IDhcpProvision> m_pProvision;
    std::vector<std::unique_ptr<CDhcpSubnetServer>> m_vecServers; // In the order in which they were made.
};

} // namespace JxTech
