#include "cp_IpRouting/CStaticRoutes.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

// -1, which is any, when there is no such link.
int GetIfIndex(const CString& rstrLink)
{
    int nIfIndex = -1;
    if (!rstrLink.IsEmpty())
    {
        CNetLinkManager::Instance()->GetLinkIfIndex(rstrLink, nIfIndex);
    }
    return nIfIndex;
}

CNetLinkManager::ERouteProtocol GetProtocol(const CString& rstrNetwork)
{
    return rstrNetwork.IsEmpty() ? CNetLinkManager::eROUTE_PROTOCOL_STATIC : CNetLinkManager::eROUTE_PROTOCOL_DHCP;
}

} // namespace

CStaticRoutes::~CStaticRoutes()
{
    std::ranges::for_each(m_vecEntries | std::views::reverse, &Delete);
}

void CStaticRoutes::Replace(const CString& rstrNetwork, const std::vector<SRouteConfigInfo>& rvecRoutes)
{
    const auto isReplaced = [&](const SEntry& rst) { return rst.m_strNetwork == rstrNetwork; };
    std::ranges::for_each(m_vecEntries | std::views::reverse | std::views::filter(isReplaced), &Delete);
    std::erase_if(m_vecEntries, isReplaced);

    for (const SRouteConfigInfo& rstRoute : rvecRoutes)
    {
        SEntry& rstEntry = m_vecEntries.emplace_back(SEntry{rstRoute, rstrNetwork});
        rstEntry.m_bAdded = Add(rstEntry);
        if (!rstEntry.m_bAdded)
        {
            m_refused(rstRoute);
        }
    }
}

void CStaticRoutes::Retry()
{
    for (SEntry& rstEntry : m_vecEntries)
    {
        rstEntry.m_bAdded |= Add(rstEntry);
    }
}

bool CStaticRoutes::Add(const SEntry& rstEntry)
{
    // The kernel would take a row whose destination is still empty for the default route.
    const SRouteConfigInfo& rst = rstEntry.m_stRoute;
    if (rstEntry.m_strNetwork.IsEmpty() && !rst.m_destination.IsValidAddress())
    {
        return false;
    }
    return CNetLinkManager::Instance()->AddStaticRoute(AF_INET, rst.m_destination, rst.m_uPrefixLength, rst.m_gateway,
                                                       GetProtocol(rstEntry.m_strNetwork), GetIfIndex(rst.m_strLink));
}

void CStaticRoutes::Delete(const SEntry& rstEntry)
{
    // The kernel may have dropped it with its network, and another route to that destination stand in its place.
    if (const SRouteConfigInfo& rst = rstEntry.m_stRoute; rstEntry.m_bAdded)
    {
        CNetLinkManager::Instance()->DelStaticRoute(AF_INET, GetIfIndex(rst.m_strLink), rst.m_destination,
                                                    rst.m_uPrefixLength, &rst.m_gateway,
                                                    GetProtocol(rstEntry.m_strNetwork));
    }
}

} // namespace JxTech
