/*
 * Adds, removes and lists the kernel's routes; no copy of them is kept, so each query reads them
 * anew. A default router can take two IPv4 routes: one to the router itself over a link, and the
 * default route through it. SetDefaultRouter adds them in that order, and RemoveDefaultRouter
 * deletes them in the reverse order. RemoveWayToRouter finds the first of the two by its
 * properties alone, so these must keep matching what SetDefaultRouter creates.
 */
#include "NetLink/CNetLinkManager.h"

#include "Basic/FrameworkTraceNodes.h"
#include "NetLink/CNetworkUtils.h"

namespace JxTech
{

namespace
{

constexpr int nNO_INTERFACE = -1;

const rtmsg& GetRouteBody(const nlmsghdr& rMessage)
{
    return CKernelNetLink::GetBody<rtmsg>(rMessage);
}

// The one that SetDefaultRouter has made, if any. Left behind, it would cut off a host of another link that has this
// address.
void RemoveWayToRouter(const CSocketAddr& rRouter)
{
    for (const nlmsghdr& rMessage : CKernelNetLink::GetRoutes(AF_INET, "RemoveDefaultRouter"))
    {
        const rtmsg& rBody = GetRouteBody(rMessage);
        CSocketAddr destination;
        // Filled by the last part of the condition, so it is set whenever the route is deleted.
        // The interface has to come from the route, as the callers do not know it.
        int nIfIndex = nNO_INTERFACE;
        // Nobody else makes one without a gateway.
        if (rBody.rtm_protocol == RTPROT_STATIC && rBody.rtm_scope == RT_SCOPE_LINK && rBody.rtm_dst_len == 32 &&
            CKernelNetLink::GetRtAttributeValue(rMessage, RTA_DST, destination) && destination == rRouter &&
            CKernelNetLink::GetRtAttributeValue(rMessage, RTA_OIF, nIfIndex))
        {
            CKernelNetLink::DelRoute(AF_INET, rRouter, 32, nIfIndex);
        }
    }
}

} // namespace

bool CNetLinkManager::AddStaticRoute(uint8_t uFamily, const CSocketAddr& rDestination, uint8_t uPrefixLength,
                                     const CSocketAddr& rGateway, ERouteProtocol eProtocol, int nIfIndex) const
{
    // The gateway is handed over even when it is the any address, which stands for none.
    return CKernelNetLink::AddRoute(uFamily, eProtocol, rDestination, uPrefixLength, nIfIndex, &rGateway);
}

bool CNetLinkManager::DelStaticRoute(uint8_t uFamily, int nIfIndex, const CSocketAddr& rDestination,
                                     uint8_t uPrefixLength, const CSocketAddr* pGateway, ERouteProtocol eProtocol) const
{
    return CKernelNetLink::DelRoute(uFamily, rDestination, uPrefixLength, nIfIndex, pGateway, eProtocol);
}

bool CNetLinkManager::SetDefaultRouter(uint8_t uFamily, const CSocketAddr& rRouter, const CString* pstrNetwork) const
{
    const CSocketAddr& rAny = CSocketAddr::InetAnyAddress();
    // A link-local address means nothing without its link, which its scope names. For other
    // routers the kernel finds the interface.
    const int nIfIndex = CNetworkUtils::IsLinkLocal(rRouter) ? static_cast<int>(rRouter.GetScopeId()) : nNO_INTERFACE;
    if (CKernelNetLink::AddRoute(uFamily, eROUTE_PROTOCOL_STATIC, rAny, 0, nIfIndex, &rRouter))
    {
        return true;
    }

    unsigned uNetworkIfIndex = 0;
    // The detour needs IPv4 and a network that has a name in the bookkeeping; otherwise the first
    // failure is final.
    if (uFamily != AF_INET || pstrNetwork == nullptr || !GetNetworkIfIndex(*pstrNetwork, uNetworkIfIndex))
    {
        return false;
    }
    // The kernel wants to know first how to reach the router.
    if (!CKernelNetLink::AddRoute(AF_INET, eROUTE_PROTOCOL_STATIC, rRouter, 32, static_cast<int>(uNetworkIfIndex),
                                  nullptr))
    {
        return false;
    }
    // The same request as at first, which can succeed now that the router is reachable.
    const bool bSet = CKernelNetLink::AddRoute(AF_INET, eROUTE_PROTOCOL_STATIC, rAny, 0, nNO_INTERFACE, &rRouter);
    if (!bSet)
    {
        // Without the default route the host route has no use, so a failure takes it back.
        RemoveWayToRouter(rRouter);
    }
    return bSet;
}

bool CNetLinkManager::GetDefaultRouter(uint8_t uFamily, CSocketAddr& rRouter, ERouteTable eTable) const
{
    for (const nlmsghdr& rMessage : CKernelNetLink::GetRoutes(uFamily, "GetDefaultRouter"))
    {
        const rtmsg& rBody = GetRouteBody(rMessage);
        // A default route is one with prefix length 0. The gateway is read last, so a route of
        // another table cannot write to rRouter, and a default route without gateway is passed
        // over. The first match wins.
        if (rBody.rtm_dst_len == 0 && (eTable == eROUTE_TABLE_ALL || eTable == rBody.rtm_table) &&
            CKernelNetLink::GetRtAttributeValue(rMessage, RTA_GATEWAY, rRouter))
        {
            return true;
        }
    }
    // Nothing was found, so the caller must not see an old address.
    rRouter.Reset();
    return false;
}

bool CNetLinkManager::RemoveDefaultRouter(uint8_t uFamily) const
{
    CSocketAddr router;
    // Has to come before the deletion: afterwards the kernel can no longer tell which router it
    // was. The main table is asked because routes are changed only there.
    GetDefaultRouter(uFamily, router, eROUTE_TABLE_MAIN);
    const bool bRemoved = CKernelNetLink::DelRoute(uFamily, CSocketAddr::InetAnyAddress(), 0, nNO_INTERFACE);
    // SetDefaultRouter makes host routes for IPv4 only. If the default route could not be deleted,
    // its way to the router has to stay too.
    if (uFamily == AF_INET && bRemoved)
    {
        RemoveWayToRouter(router);
    }
    return bRemoved;
}

void CNetLinkManager::GetRoutes(uint8_t uFamily, CVList<SRoute>& rlstRoutes, bool bIncludeLoopback,
                                ERouteTable eTable) const
{
    int nLoopback = nNO_INTERFACE;
    GetLinkIfIndex("lo", nLoopback);
    rlstRoutes.EraseAll();
    for (const nlmsghdr& rMessage : CKernelNetLink::GetRoutes(uFamily, "GetRoutes"))
    {
        const rtmsg& rBody = GetRouteBody(rMessage);
        SRoute stRoute;
        // Read ahead of the other attributes because the loopback test below needs it. It stays -1
        // for a route without an outgoing interface.
        CKernelNetLink::GetRtAttributeValue(rMessage, RTA_OIF, stRoute.nOutIfIndex);
        if (rBody.rtm_type == RTN_UNREACHABLE || (eTable != eROUTE_TABLE_ALL && eTable != rBody.rtm_table) ||
            (!bIncludeLoopback && stRoute.nOutIfIndex == nLoopback))
        {
            continue;
        }
        // A default route carries no destination attribute, and a directly connected one no
        // gateway.
        CKernelNetLink::GetRtAttributeValue(rMessage, RTA_DST, stRoute.destination);
        CKernelNetLink::GetRtAttributeValue(rMessage, RTA_GATEWAY, stRoute.gateway);
        stRoute.eProtocol = static_cast<ERouteProtocol>(rBody.rtm_protocol);
        stRoute.uFamily = rBody.rtm_family;
        stRoute.eTable = static_cast<ERouteTable>(rBody.rtm_table);
        stRoute.uType = rBody.rtm_type;
        stRoute.uDestPrefixLength = rBody.rtm_dst_len;
        stRoute.uSrcPrefixLength = rBody.rtm_src_len;
        if (stRoute.nOutIfIndex != nNO_INTERFACE)
        {
            // Usually answered from the map of names; the kernel is asked again only for a link
            // that is not in it.
            GetLinkName(stRoute.nOutIfIndex, stRoute.strLinkName);
        }
        rlstRoutes.Append(std::move(stRoute));
    }
}

void CNetLinkManager::PrintRoutes(uint8_t uFamily) const
{
    JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::PrintRoutes START");
    JxTrace2(nullptr, g_stAllTracesNode, "\nPrint %s routes", uFamily == AF_INET ? "IPv4" : "IPv6");
    JxTrace2(nullptr, g_stAllTracesNode, " %-40s %-40s %s   %s", "DESTINATION", "GATEWAY", "IF INDEX", "PROTOCOL");
    CVList<SRoute> lstRoutes;
    GetRoutes(uFamily, lstRoutes, true, eROUTE_TABLE_ALL);
    for (const SRoute& rst : lstRoutes)
    {
        // A default route has no valid destination and is printed as "::/0".
        CString strDestination = rst.destination.IsValidAddress() ? rst.destination.GetAddress(true) : "::";
        strDestination.Format(strDestination.GetSize(), "/%u", rst.uDestPrefixLength);
        const CString strGateway = rst.gateway.IsValidAddress() ? rst.gateway.GetAddress(true) : "";
        JxTrace2(nullptr, g_stAllTracesNode, " %-40s %-40s %-10s %s", strDestination.CStr(), strGateway.CStr(),
                 rst.strLinkName.CStr(), CKernelNetLink::GetProtocolTypeString(rst.eProtocol));
    }
    JxTrace2(nullptr, g_stAllTracesNode, "\n");
    JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::PrintRoutes END");
}

} // namespace JxTech
