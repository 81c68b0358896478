#pragma once

#include "Csb/CVornEventDispatcher.h"
#include "Network/CFqdn.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

// Heard by CCwmpService, CDhcpService, CSipEpService.
class IHostConfigEvents : public IVornEvents
{
public:
    virtual void EvManagementInterfaceChangedA(const CString& rstrNetwork) {}
    virtual void EvDomainNameChangedA(const CString& rstrDomain) {}
    virtual void EvSntpServerChangedA(const CFqdn& rServer, const CString& rstrTimeZone) {}
    virtual void EvDnsServersChangedA(const CVector<CSocketAddr>& rvecServers) {}
    // A network, a default route or name servers, which are asked from now on: perhaps a server can be reached that
    // could not be before.
    virtual void EvNewWayOutA() {}
};

// The readers answer false, and leave the output, before the first event of their kind.
class CHostConfigEventDispatcher final : public CVornEventDispatcher<IHostConfigEvents>
{
public:
    void EvManagementInterfaceChangedA(const CString& rstrNetwork) override
    {
        Raise(&IHostConfigEvents::EvManagementInterfaceChangedA, rstrNetwork);
    }
    void EvDomainNameChangedA(const CString& rstrDomain) override
    {
        m_domain.Set(rstrDomain);
        Raise(&IHostConfigEvents::EvDomainNameChangedA, rstrDomain);
    }
    void EvSntpServerChangedA(const CFqdn& rServer, const CString& rstrTimeZone) override
    {
        m_sntpServer.Set(rServer);
        Raise(&IHostConfigEvents::EvSntpServerChangedA, rServer, rstrTimeZone);
    }
    void EvDnsServersChangedA(const CVector<CSocketAddr>& rvecServers) override
    {
        m_dnsServers.Set(rvecServers);
        Raise(&IHostConfigEvents::EvDnsServersChangedA, rvecServers);
    }
    void EvNewWayOutA() override { Raise(&IHostConfigEvents::EvNewWayOutA); }

    bool GetLastDomainNameChange(CString& rstrDomain) const { return m_domain.Get(rstrDomain); }
    bool GetLastSntpServerChange(CFqdn& rServer) const { return m_sntpServer.Get(rServer); }
    bool GetLastDnsServersChange(CVector<CSocketAddr>& rvecServers) const { return m_dnsServers.Get(rvecServers); }

private:
    CVornLastValue<CString> m_domain;
    CVornLastValue<CFqdn> m_sntpServer;
    CVornLastValue<CVector<CSocketAddr>> m_dnsServers;
};

} // namespace JxTech
