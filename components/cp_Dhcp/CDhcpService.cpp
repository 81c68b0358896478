#include "cp_Dhcp/CDhcpService.h"

#include "NetLink/CNetLinkManager.h"
#include "cp_Dhcp/CDhcpProvisionSupplier.h"

#include <algorithm>

namespace JxTech
{

namespace
{

CString GetLinkName(unsigned uIfIndex)
{
    CString strLink;
    CNetLinkManager::Instance()->GetLinkName(static_cast<int>(uIfIndex), strLink);
    return strLink;
}

} // namespace

JxResult CDhcpService::Initialize(CVornComponent* pComponent)
{
    SUdhcpdFiles::MakeFolders();
    return CVornService::Initialize({.m_pszTextKey = "Dhcp",
                                     .m_uNumKey = 1900,
                                     .m_pComponent = pComponent,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CDhcpService::OnServiceStarting()
{
    auto pSupplier = std::make_unique<CDhcpProvisionSupplier>(*this);
    pSupplier->Initialize(this);
    m_pProvision = std::move(pSupplier);
}

void CDhcpService::StartServiceA()
{
    GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CHostConfigEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CAutoConfigEventDispatcher>().RegisterListener(this, this);
    for (const CString& rstrSubnet : m_pProvision->GetSubnetNames())
    {
        PrivEvSubnetAdded(rstrSubnet);
    }
    NotifyStartCompleted(true);
}

void CDhcpService::StopServiceA()
{
    UninitializeSubnetServers();
    NotifyStopCompleted(true);
}

void CDhcpService::OnServiceStopped()
{
    UninitializeSubnetServers(); // It also comes without a stop.
    m_pProvision.reset();
}

void CDhcpService::UninitializeSubnetServers()
{
    GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CHostConfigEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CAutoConfigEventDispatcher>().UnregisterListener(this);
    m_vecServers.clear();
}

CDhcpSubnetServer* CDhcpService::FindSubnetServer(const CString& rstrSubnet) const
{
    const auto it = std::ranges::find(m_vecServers, rstrSubnet, &CDhcpSubnetServer::GetName);
    return it != m_vecServers.end() ? it->get() : nullptr;
}

CDhcpSubnetServer* CDhcpService::FindSubnetServerByAddress(const CSocketAddr& rAddress) const
{
    const auto it =
        std::ranges::find_if(m_vecServers, [&](const auto& rpServer) { return rpServer->Contains(rAddress); });
    return it != m_vecServers.end() ? it->get() : nullptr;
}

void CDhcpService::PrivEvSubnetAdded(const CString& rstrSubnet)
{
    unsigned uIfIndex = 0;
    const CString strLink =
        CNetLinkManager::Instance()->GetNetworkIfIndex(rstrSubnet, uIfIndex) ? GetLinkName(uIfIndex) : CString();
    m_vecServers.push_back(std::make_unique<CDhcpSubnetServer>(*this, *m_pProvision, rstrSubnet, strLink));
}

void CDhcpService::PrivEvSubnetRemoved(const CString& rstrSubnet)
{
    std::erase_if(m_vecServers, [&](const auto& rpServer) { return rpServer->GetName() == rstrSubnet; });
}

void CDhcpService::PrivEvConfigChanged()
{
    for (const auto& rpServer : m_vecServers)
    {
        rpServer->PrivEvConfigChanged();
    }
}

void CDhcpService::EvNetworkAddedA(uint32_t uLink, const CSocketAddr&, const CString& rstrNetwork)
{
    if (CDhcpSubnetServer* const pServer = FindSubnetServer(rstrNetwork))
    {
        pServer->PrivEvBindedNetworkAdded(GetLinkName(uLink));
    }
}

void CDhcpService::EvNetworkRemovedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork)
{
    if (CDhcpSubnetServer* const pServer = FindSubnetServer(rstrNetwork))
    {
        pServer->PrivEvBindedNetworkRemoved();
    }
}

} // namespace JxTech
