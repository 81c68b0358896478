#include "cp_IpRouting/CIpRoutingService.h"

#include "NlmCore/VornDiagnosticTrace.h"
#include "Services/CVornComponent.h"

namespace JxTech
{

void CIpRoutingService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CIpRoutingProvisionSupplier>();
    m_pSupplier->Initialize(this);
}

bool CIpRoutingService::StartServiceS()
{
    GetEventDispatcher<CAutoConfigEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CServiceEventDispatcher>().RegisterListener(this, this);
    m_pSupplier->Start();
    ForwardWhenFiltered();

    // The leases are older than a service that starts again.
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    CNetLinkManager::Instance()->GetNetworks(lstNetworks, true, AF_INET, false);
    for (const CNetLinkManager::SNetwork& rstNetwork : lstNetworks)
    {
        EvClasslessStaticRoutesReceivedA(rstNetwork.strName);
    }
    return true;
}

void CIpRoutingService::OnServiceStopped()
{
    GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CAutoConfigEventDispatcher>().UnregisterListener(this);
    CIpRoutingCtrl::DisableIpForwarding();
    m_pSupplier.reset();
    CIpRoutingCtrl::FlushIpRouteCache();
}

// While the unit starts, a stranger would come through before the rules that keep him out, and stay for as long as
// somebody inside goes on talking to him. A filter that does not start holds up nothing for longer than that.
void CIpRoutingService::ForwardWhenFiltered()
{
    const bool bFilters = QueryCtrl<IVornComponentCtrl>("CP_NatFw") != nullptr;
    if (!bFilters || (IsRelatedServiceStarted("Nfw") && IsRelatedServiceStarted("Nat")) ||
        GetEventDispatcher<CServiceEventDispatcher>().IsServicesInitialStartCompleted())
    {
        m_pSupplier->StartForwarding();
    }
}

void CIpRoutingService::EvNetworkAddedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork)
{
    m_pSupplier->OnNetworkAdded(rstrNetwork);
    // A lease outlasts its address when the mask changes or a conflict passes, and is not told again.
    EvClasslessStaticRoutesReceivedA(rstrNetwork);
}

void CIpRoutingService::EvClasslessStaticRoutesReceivedA(const CString& rstrNetwork)
{
    CVector<CAutoConfigEventDispatcher::SClasslessStaticRoute> vecReceived;
    if (GetEventDispatcher<CAutoConfigEventDispatcher>().GetLastClasslessStaticRoutesReceived(rstrNetwork, vecReceived))
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "Received %u classless static route on network %s",
                            vecReceived.GetSize(), rstrNetwork.CStr());
    }
    std::vector<SRouteConfigInfo> vecRoutes;
    for (const auto& rst : vecReceived)
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "  #%zu Dest=%s/%u, Gateway=%s", vecRoutes.size(),
                            rst.m_destination.GetAddress(false).CStr(), rst.m_uPrefixLength,
                            rst.m_router.GetAddress(false).CStr());
        vecRoutes.push_back({rst.m_destination, static_cast<uint8_t>(rst.m_uPrefixLength), rst.m_router, {}});
    }
    m_pSupplier->SetClasslessStaticRoutes(rstrNetwork, vecRoutes);
}

void CIpRoutingService::EvDefaultRoutersReceivedA(const CString& rstrNetwork)
{
    if (const CString strGateway = GetDefaultRouterOf(rstrNetwork); !strGateway.IsEmpty())
    {
        m_pSupplier->OnDefaultRouterChanged(rstrNetwork, strGateway);
    }
}

} // namespace JxTech
