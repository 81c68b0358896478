/*
 * Holds what the states of a network interface have in common, and the two states it passes
 * through before it gets an address. CDisabledState waits until the network is activated, its link
 * is up and no other dynamic connection of its type occupies the link. CEnabledComplexState then
 * chooses the next state by the connection type. The helpers of CInterfaceState work on the shared
 * connection record, whose networks are kept by address, and pass changes on to the kernel, the
 * provision and the service.
 */
#include "Bni/BasicStates.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Bni/BniMessages.h"
#include "NetLink/CNetLinkManager.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

using namespace BniMessage;

namespace
{

constexpr uint64_t uINSTALL_RETRY_MS = 5000;
constexpr uint64_t uDHCP_RETRY_MS = 1000;

} // namespace

// The address is the key, so a second call for the same address replaces the earlier entry with
// its status and times.
SNetworkInfo& CInterfaceState::CreateNetwork(const CString& rstrNetwork, const SPrefixedAddress& rstAddress) const
{
    return m_rConn.m_mapstNetworks[rstAddress.m_address] = {rstAddress, rstrNetwork};
}

EConnStatus CInterfaceState::GetNetworkStatus(const CString& rstrNetwork) const
{
    const SNetworkInfo* const pstNetwork = m_rConn.FindNetwork(rstrNetwork);
    // A network without an entry counts as active.
    return pstNetwork != nullptr ? pstNetwork->m_eStatus : EConnStatus::eACTIVE;
}

// Decides who keeps a subnet that two networks claim. If the other wins, this network is marked
// invalid and the caller gets false. If this one wins, the other is cleared from the subnet first.
// Nothing is installed here.
bool CInterfaceState::ClaimSubnet(SNetworkInfo& rstNetwork, bool bNotify) const
{
    const auto conflict = m_rService.IsIfAddressInConflict(rstNetwork, rstNetwork.m_strName);
    if (conflict && conflict->m_bOtherWins)
    {
        if (bNotify)
        {
            m_rService.Notify(stADDRESS_CONFLICTS,
                              {rstNetwork.m_strName, rstNetwork.ToString(), conflict->m_strNetwork});
        }
        rstNetwork.m_eStatus = EConnStatus::eINVALID_CONFIG;
        return false;
    }
    if (conflict)
    {
        m_rService.ClearSubnet(rstNetwork, rstNetwork.m_strName);
    }
    rstNetwork.m_eStatus = EConnStatus::eACTIVE;
    return true;
}

bool CInterfaceState::IsNfsRoot() const
{
    // When the unit runs from NFS its root file system depends on the uplink, so Install and
    // Uninstall leave that address alone.
    return VornIsRunningInNfs() && m_rstrName == szNETWORK_UPLINK;
}

void CInterfaceState::Install(SNetworkInfo& rstNetwork) const
{
    CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    const uint32_t uValid =
        std::max(SNetworkInfo::GetLifetime(rstNetwork.m_uValidUntilMs), 1U); // The kernel refuses 0.
    // The kernel also refuses a preferred lifetime above the valid one. With 0 valid and 30
    // preferred, both become 1.
    const uint32_t uPreferred = std::min(SNetworkInfo::GetLifetime(rstNetwork.m_uPreferredUntilMs), uValid);
    // Marked as refused only if the kernel was asked and said no. An address that is already
    // there, or the uplink under NFS, counts as installed.
    rstNetwork.m_bRefused =
        !IsNfsRoot() && !rNetLink.IsExistingNetwork(rstNetwork.m_strName) &&
        !rNetLink.AddNetwork(m_rMachine.GetIfIndex(), rstNetwork.m_address, rstNetwork.m_uPrefixLength,
                             rstNetwork.m_strName, &uValid, &uPreferred);
    if (rstNetwork.m_bRefused)
    {
        m_rMachine.StartTimer(eTIMER_INSTALL, uINSTALL_RETRY_MS);
    }
}

void CInterfaceState::EvInstallAgain()
{
    for (auto& [rAddress, rstNetwork] : m_rConn.m_mapstNetworks)
    {
        // The mark can outlast a change of status, so a network given up in the meantime must not
        // be installed here. Another refusal starts the timer again through Install.
        if (rstNetwork.m_bRefused && rstNetwork.m_eStatus == EConnStatus::eACTIVE)
        {
            Install(rstNetwork);
        }
    }
}

void CInterfaceState::Uninstall(const SNetworkInfo& rstNetwork) const
{
    CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    // The check lets callers pass a network that was never installed or was refused.
    if (!IsNfsRoot() && rNetLink.IsExistingNetwork(rstNetwork.m_strName))
    {
        rNetLink.RemoveNetwork(rstNetwork.m_strName);
    }
}

void CInterfaceState::GiveUpDuplicate(SNetworkInfo& rstNetwork) const
{
    // The entry stays in the map, and its status keeps EvInstallAgain from bringing the address
    // back.
    rstNetwork.m_eStatus = EConnStatus::eNETWORK_CONFLICT;
    Uninstall(rstNetwork);
    m_rService.Notify(stADDRESS_IN_USE, {rstNetwork.m_strName, rstNetwork.m_address.GetAddress(false)});
}

void CInterfaceState::Enlist() const
{
    // A repeated call ends here. Otherwise the rescue network would add its IPv6 links again with
    // each change of configuration.
    if (std::exchange(m_rConn.m_bListed, true))
    {
        return;
    }
    GetProvision().NetworkAdded(m_rstrName);
    if (m_rstrName == szNETWORK_RESCUE)
    {
        // Whatever else is wrong, the unit then answers at its link-local address on every link.
        CVList<CNetLinkManager::SLink> lstLinks;
        CNetLinkManager::Instance()->GetLinks(lstLinks, false);
        for (const CNetLinkManager::SLink& rstLink : lstLinks)
        {
            m_rService.GetIpv6Links().AddIpv6OnLink(rstLink.nIfIndex);
            // Remembered so that Delist takes back exactly these, even if the links of the unit
            // have changed since.
            m_rConn.m_vecIpv6Links.push_back(rstLink.nIfIndex);
        }
    }
}

void CInterfaceState::Delist() const
{
    m_rConn.m_bListed = false;
    // The list is emptied as it is read, so a second call does not remove a link twice.
    for (const int nIfIndex : std::exchange(m_rConn.m_vecIpv6Links, {}))
    {
        m_rService.GetIpv6Links().RemoveIpv6OnLink(nIfIndex);
    }
    GetProvision().NetworkRemoved(m_rstrName);
}

void CInterfaceState::BeginDynamic(EConnType eType) const
{
    m_rService.GetDynamicConnections().DynamicConnectionStarted(m_rstrName, m_rMachine.GetActualLink(), eType);
    m_rConn.m_autoConfig.Enable();
}

void CInterfaceState::EndDynamic() const
{
    // Another connection may have been waiting for this link in WaitsForLink. It is told of a
    // change of activation, so that it looks at its conditions again.
    if (const auto next = m_rService.GetDynamicConnections().DynamicConnectionStopped(m_rstrName))
    {
        m_rService.OnConfigChanged(*next, CBniService::eCONFIG_ELEMENT_ACTIVATION);
    }
    m_rConn.m_autoConfig.ClearAutoConfigData();
    m_rConn.m_autoConfig.Disable();
    m_rConn.m_mapstNetworks.clear();
}

void CInterfaceState::StartDhcpClient(bool bIpv6) const
{
    // A failed start is not reported to the caller. The timer set below is what brings the next
    // attempt.
    if (!m_rConn.m_dhcpClient.StartDhcpClient(m_rService.GetDhcpSettings(m_rConn, bIpv6)))
    {
        JxTrace3(nullptr, g_stAllTracesNode, "%s: Could not start %s daemon, will retry in 1 sec.", m_rstrName.CStr(),
                 bIpv6 ? "DHCP6" : "DHCP");
        m_rMachine.StartTimer(eTIMER_DHCP_START, uDHCP_RETRY_MS);
    }
}

EConnStatus CDisabledState::GetStatus(const CString&) const
{
    const CString strLink = m_rMachine.GetStatusLink();
    // A link that does not exist has no positive index and is shown as disabled, not as down.
    return GetLinkIfIndex(strLink) > 0 && !m_rService.IsLinkUp(strLink) ? EConnStatus::eLINK_DOWN
                                                                        : EConnStatus::eDISABLED;
}

void CDisabledState::ActivatedAction()
{
    // The link is taken first, because EvConfigChanged asks for its state and its index.
    m_rMachine.TakeLink();
    m_rMachine.IsStopping() ? EvStop() : EvConfigChanged();
}

// Goes through the conditions again from the start, so it may be called at any change. When one is
// not met the state simply stays, and a later event has to bring it back here.
void CDisabledState::EvConfigChanged()
{
    if (!GetProvision().IsNetworkActivated(m_rstrName))
    {
        EvStop();
        return;
    }
    Enlist();
    const EConnType eType = GetProvision().GetConnectionType(m_rstrName);
    IsDynamic(eType) ? m_rConn.m_autoConfig.Enable() : m_rConn.m_autoConfig.Disable();
    if (WaitsForLink(eType))
    {
        return;
    }
    if (m_rService.IsLinkUp(m_rMachine.GetActualLink()))
    {
        GoTo(eENABLED_COMPLEX);
        return;
    }
    const CString strLink = GetProvision().GetNetworkLinkName(m_rstrName);
    // A link that exists but is down is an ordinary wait. The notice is for a link that cannot be
    // found at all.
    if (m_rMachine.GetIfIndex() < 0 && GetLinkIfIndex(strLink) < 0)
    {
        m_rService.Notify(stLINK_DOES_NOT_EXIST, {m_rstrName, strLink});
    }
}

bool CDisabledState::WaitsForLink(EConnType eType) const
{
    CDynamicConnections& rConnections = m_rService.GetDynamicConnections();
    // An earlier entry may name another link or type, so it is dropped before the question is put
    // anew.
    rConnections.RemovePendingDynamicConnection(m_rstrName);
    if (!IsDynamic(eType) || !rConnections.IsADynamicConnectionPresent(m_rMachine.GetActualLink(), eType))
    {
        return false;
    }
    rConnections.AddPendingDynamicConnection(m_rstrName, m_rMachine.GetActualLink(), eType);
    return true;
}

// Takes back what EvConfigChanged may have set up: the place in the queue, the listing and the
// automatic configuration.
void CDisabledState::EvStop()
{
    m_rService.GetDynamicConnections().RemovePendingDynamicConnection(m_rstrName);
    Delist();
    m_rConn.m_autoConfig.Disable();
}

// A mere junction: on entry it goes straight on to the state for the provisioned type. Both static
// types share one state.
void CEnabledComplexState::ActivatedAction()
{
    switch (GetProvision().GetConnectionType(m_rstrName))
    {
    case eCONN_TYPE_DHCP:
        return GoTo(eDHCP_COMPLEX);
    case eCONN_TYPE_STATIC:
    case eCONN_TYPE_IP6_STATIC:
        return GoTo(eSTATIC_COMPLEX);
    case eCONN_TYPE_IP6_AUTOCONF:
        GetProvision().NetworkRemoved(m_rstrName); // Each address has a row of its own.
        return GoTo(eIPV6_AUTO_CONF);
    case eCONN_TYPE_PPP:
        return GoTo(ePPP_COMPLEX);
    }
}

} // namespace JxTech
