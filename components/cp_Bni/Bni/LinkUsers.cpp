#include "Bni/LinkUsers.h"

#include "NetLink/CNetLinkManager.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>

namespace JxTech
{

namespace
{

auto FindAt(auto& rmap, const auto& rPlace)
{
    return std::ranges::find_if(rmap, [&](const auto& rEntry) { return rEntry.second == rPlace; });
}

} // namespace

void CDynamicConnections::DynamicConnectionStarted(const CString& rstrName, const CString& rstrLink, EConnType eType)
{
    m_mapStarted[rstrName] = {rstrLink, eType == eCONN_TYPE_IP6_AUTOCONF};
}

std::optional<CString> CDynamicConnections::DynamicConnectionStopped(const CString& rstrName)
{
    const auto stopped = m_mapStarted.extract(rstrName);
    const auto itNext = stopped ? FindAt(m_mapPending, stopped.mapped()) : m_mapPending.end();
    if (itNext == m_mapPending.end())
    {
        return std::nullopt;
    }
    return m_mapPending.extract(itNext).key();
}

bool CDynamicConnections::IsADynamicConnectionPresent(const CString& rstrLink, EConnType eType) const
{
    return FindAt(m_mapStarted, CPlace(rstrLink, eType == eCONN_TYPE_IP6_AUTOCONF)) != m_mapStarted.end();
}

void CDynamicConnections::AddPendingDynamicConnection(const CString& rstrName, const CString& rstrLink, EConnType eType)
{
    m_mapPending[rstrName] = {rstrLink, eType == eCONN_TYPE_IP6_AUTOCONF};
}

void CIpv6Links::AddIpv6OnLink(int nIfIndex)
{
    int& rnUsers = m_mapIpv6LinkUsers[nIfIndex];
    VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "Start using IPv6 on link(%d) currentCount(%d)", nIfIndex,
                        rnUsers);
    if (rnUsers++ == 0)
    {
        CNetLinkManager::Instance()->SetIPv6DeviceEnable(GetLinkName(nIfIndex), true);
    }
}

void CIpv6Links::RemoveIpv6OnLink(int nIfIndex)
{
    const auto it = m_mapIpv6LinkUsers.find(nIfIndex);
    VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "Stop using IPv6 on link(%d) currentCount(%d)", nIfIndex,
                        it == m_mapIpv6LinkUsers.end() ? -1 : it->second);
    if (it != m_mapIpv6LinkUsers.end() && --it->second == 0)
    {
        m_mapIpv6LinkUsers.erase(it);
        const CString strLink = GetLinkName(nIfIndex);
        CNetLinkManager::Instance()->SetIPv6DeviceEnable(strLink, false);
        // The kernel's report comes later, and the next user must not take the address for being there.
        CNetLinkManager::Instance()->RemoveNetworkInfo(strLink + CNetLinkManager::szLINK_LOCAL_SUFFIX);
    }
}

void CIpv6Links::KeepIpv6()
{
    const CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    for (const auto& [nIfIndex, nUsers] : m_mapIpv6LinkUsers)
    {
        const CString strLink = GetLinkName(nIfIndex);
        if (bool bEnabled = false; rNetLink.IsIPv6DeviceEnabled(strLink, bEnabled) && !bEnabled)
        {
            rNetLink.SetIPv6DeviceEnable(strLink, true);
        }
    }
}

bool CIpv6Links::IsIpv6ReadyOnLink(int nIfIndex) const
{
    return m_mapIpv6LinkUsers.contains(nIfIndex) &&
           CNetLinkManager::Instance()->IsExistingNetwork(GetLinkName(nIfIndex) + CNetLinkManager::szLINK_LOCAL_SUFFIX);
}

} // namespace JxTech
