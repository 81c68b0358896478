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
    void PrivEvConfigChanged(); // Which subnets it touches they find out themselves.

private:
    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void UninitializeSubnetServers();

    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;
    void EvNetworkRemovedA(uint32_t uLink, const CSocketAddr& rAddress, const CString& rstrNetwork) override;

    void EvDomainNameChangedA(const CString&) override { PrivEvConfigChanged(); }
    void EvSntpServerChangedA(const CFqdn&, const CString&) override { PrivEvConfigChanged(); }
    void EvDnsServersChangedA(const CVector<CSocketAddr>&) override { PrivEvConfigChanged(); }

    // No subnet can take its router or its domain name from what another network learns.
    void EvDnsServersReceivedA(const CString&) override { PrivEvConfigChanged(); }
    void EvNtpServersReceivedA(const CString&) override { PrivEvConfigChanged(); }

    std::unique_ptr<IDhcpProvision> m_pProvision;
    std::vector<std::unique_ptr<CDhcpSubnetServer>> m_vecServers; // In the order in which they were made.
};

} // namespace JxTech
