#include "cp_IpRouting/CAdvancedRoutes.h"

#include "Events/IAutoConfigEvents.h"
#include "NetLink/CNetLinkManager.h"
#include "RuleTables/RuleAddresses.h"

namespace JxTech
{

namespace
{

using SRoute = CIpRoutingCtrl::SRoute;
using SAdvancedRoute = CIpRoutingCtrl::SAdvancedRoute;
using CStatus = CMixOwnerColumnar_IpRouting_AdvancedIpRoutesStatus_Status;

// The subnet of one of the unit's networks. Nothing while it has no IPv4 address.
std::optional<SRoute> FindSubnet(const CString& rstrNetwork)
{
    const CNetLinkManager& rKernel = *CNetLinkManager::Instance();
    const std::optional<CString> strAddress = ResolveRuleAddress(rstrNetwork + '/', EAddressForm::eSUBNET);
    unsigned uIfIndex = 0;
    CString strLink;
    if (!strAddress || !rKernel.GetNetworkIfIndex(rstrNetwork, uIfIndex) ||
        !rKernel.GetLinkName(static_cast<int>(uIfIndex), strLink))
    {
        return std::nullopt;
    }
    return SRoute{rstrNetwork, *strAddress, strLink};
}

// Puts in the addresses that its networks have now. False when something is missing.
bool Resolve(SAdvancedRoute& rstRoute)
{
    const std::optional<CString> strSource = ResolveRuleAddress(rstRoute.m_strSourceAddress, EAddressForm::eSUBNET);
    const std::optional<SRoute> stDestination = FindSubnet(rstRoute.m_destination.m_strNetwork);
    if (!strSource || !stDestination || (strSource->IsEmpty() && rstRoute.m_strSourceLink.IsEmpty()))
    {
        return false;
    }
    rstRoute.m_source.m_strAddress = *strSource;
    rstRoute.m_destination = *stDestination;
    return true;
}

void AddNeighbours(const SAdvancedRoute& rstRoute)
{
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    CNetLinkManager::Instance()->GetNetworks(lstNetworks, true, AF_INET, false);
    for (const CNetLinkManager::SNetwork& rstNetwork : lstNetworks)
    {
        if (const std::optional<SRoute> stSubnet = FindSubnet(rstNetwork.strName))
        {
            CIpRoutingCtrl::RunIpRouteSubnetCommand(rstRoute.m_uPriority, *stSubnet);
        }
    }
}

void Flush(const SAdvancedRoute& rstRoute)
{
    CIpRoutingCtrl::RunIpRuleFlushCommand(rstRoute);
    CIpRoutingCtrl::RunIpRouteFlushCommand(rstRoute);
}

// The rule with the way to its network, or nothing.
bool Add(const SAdvancedRoute& rstRoute)
{
    if (JxFailed(CIpRoutingCtrl::RunIpRuleCommand(rstRoute)) ||
        JxFailed(CIpRoutingCtrl::RunIpRouteSubnetCommand(rstRoute.m_uPriority, rstRoute.m_destination)))
    {
        Flush(rstRoute);
        return false;
    }
    AddNeighbours(rstRoute);
    if (!rstRoute.m_strGateway.IsEmpty())
    {
        CIpRoutingCtrl::RunIpRouteGwCommand(rstRoute);
    }
    return true;
}

void Install(SAdvancedRoute& rstRoute)
{
    // What a killed process has left is in the way of the first try, which takes it away.
    if (rstRoute.m_eStatus == CStatus::eInvalidConfig && rstRoute.m_uPriority <= CIpRoutingCtrl::uMAX_PRIORITY &&
        Resolve(rstRoute) && (Add(rstRoute) || Add(rstRoute)))
    {
        rstRoute.m_eStatus = CStatus::eActive;
    }
}

void Remove(SAdvancedRoute& rstRoute)
{
    if (rstRoute.m_eStatus == CStatus::eActive)
    {
        Flush(rstRoute);
        rstRoute.m_eStatus = CStatus::eInvalidConfig;
    }
}

bool NamesNetwork(const SAdvancedRoute& rstRoute, const CString& rstrNetwork)
{
    return rstRoute.m_source.m_strNetwork == rstrNetwork || rstRoute.m_destination.m_strNetwork == rstrNetwork;
}

SAdvancedRoute ReadRoute(const CMixOwnerRow_IpRouting_AdvancedIpRoutes& rRow)
{
    const bool bEnabled = rRow.m_Activation.Get() == CMixOwnerColumnar_IpRouting_AdvancedIpRoutes_Activation::eEnable;
    return {.m_eStatus = bEnabled ? CStatus::eInvalidConfig : CStatus::eDisabled,
            .m_uPriority = rRow.m_Priority.Get(),
            .m_strSourceAddress = rRow.m_SourceAddress.Get(),
            .m_strSourceLink = rRow.m_SourceLink.Get(),
            .m_strForwardToNetwork = rRow.m_ForwardToNetwork.Get(),
            .m_source = {GetNamedNetwork(rRow.m_SourceAddress.Get()), {}, {}},
            .m_destination = {rRow.m_ForwardToNetwork.Get(), {}, {}},
            .m_strGateway = GetDefaultRouterOf(rRow.m_ForwardToNetwork.Get())};
}

} // namespace

void CAdvancedRoutes::Apply(const CMixOwnerTable_IpRouting_AdvancedIpRoutes& rTable)
{
    CIpRoutingCtrl::FlushIpRouteCache();
    RemoveAll();
    for (unsigned u = 0; const auto* pRow = rTable.GetRowAt(u); ++u)
    {
        Install(m_vecRoutes.emplace_back(ReadRoute(*pRow)));
    }
}

void CAdvancedRoutes::RemoveAll()
{
    for (SAdvancedRoute& rstRoute : m_vecRoutes)
    {
        Remove(rstRoute);
    }
    m_vecRoutes.clear();
}

void CAdvancedRoutes::OnNetworkAdded(const CString& rstrNetwork)
{
    const std::optional<SRoute> stSubnet = FindSubnet(rstrNetwork);
    for (SAdvancedRoute& rstRoute : m_vecRoutes)
    {
        if (NamesNetwork(rstRoute, rstrNetwork))
        {
            Install(rstRoute);
        }
        else if (rstRoute.m_eStatus == CStatus::eActive && stSubnet)
        {
            CIpRoutingCtrl::RunIpRouteSubnetCommand(rstRoute.m_uPriority, *stSubnet);
        }
    }
    CIpRoutingCtrl::FlushIpRouteCache();
}

void CAdvancedRoutes::OnNetworkRemoved(const CString& rstrNetwork, const CSocketAddr& rAddress)
{
    for (SAdvancedRoute& rstRoute : m_vecRoutes)
    {
        if (NamesNetwork(rstRoute, rstrNetwork))
        {
            Remove(rstRoute);
        }
        else if (rstRoute.m_eStatus == CStatus::eActive && rAddress.GetAddressFamily() == CSocketAddr::eINET)
        {
            CIpRoutingCtrl::RunIpRouteFlushCommand(rstRoute, rAddress.GetAddress(false));
        }
    }
    CIpRoutingCtrl::FlushIpRouteCache();
}

void CAdvancedRoutes::OnDefaultRouterChanged(const CString& rstrNetwork, const CString& rstrGateway)
{
    for (SAdvancedRoute& rstRoute : m_vecRoutes)
    {
        if (rstRoute.m_destination.m_strNetwork == rstrNetwork)
        {
            Remove(rstRoute);
            rstRoute.m_strGateway = rstrGateway;
            Install(rstRoute);
        }
    }
    CIpRoutingCtrl::FlushIpRouteCache();
}

CString GetDefaultRouterOf(const CString& rstrNetwork)
{
    CVector<CSocketAddr> vecRouters;
    GetEventDispatcher<CAutoConfigEventDispatcher>().GetLastDefaultRoutersChange(rstrNetwork, vecRouters);
    return vecRouters.IsEmpty() ? CString() : vecRouters[0]->GetAddress(false);
}

} // namespace JxTech
