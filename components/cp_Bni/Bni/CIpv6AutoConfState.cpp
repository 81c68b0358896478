/*
 * Runs a connection's IPv6 auto-configuration as a state: entry readies the link, router
 * solicitations go out, and each advertisement updates the default router, the addresses formed
 * from its prefixes and the decision to run DHCPv6. Addresses from prefixes and from leases share
 * one map in the connection; AddNetwork and RemoveNetworks are the pair that keeps this map, the
 * provision and the index masks in step. An address goes into the kernel only after ClaimSubnet
 * succeeds, and otherwise waits in the map until EvVerifyNetworkConflict tries again. End times
 * are absolute uptimes in milliseconds, served by a single timer set for the nearest one.
 */
#include "Bni/CIpv6AutoConfState.h"

#include "DcmCore/UnitIdentity.h"
#include "Kernel/CTimer.h"
#include "NetLink/CNetLinkManager.h"
#include "NetLink/CNetworkUtils.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <utility>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_SOLICITATIONS = 3;
constexpr uint64_t uSOLICITATION_INTERVAL_MS = 4000;
constexpr uint8_t uPREFIX_LENGTH = 64; // The interface identifier is the other half.
constexpr int nMAX_INDEX = 32;
// Numbers above this are not handed out again after an ordinary removal, so a new address does not
// take over the name of an old one there; numbers 1 to 8 are.
constexpr int nMAX_REUSED_INDEX = 8;

bool IsUniqueLocal(const CSocketAddr& rAddress) // fc00::/7
{
    // The mask drops the lowest bit, so first bytes 0xFC and 0xFD both match.
    return (rAddress.GetBytes()[0] & 0xFE) == 0xFC;
}

bool IsLeased(const SNetworkInfo& rstNetwork)
{
    return rstNetwork.m_bObtainedByDhcp;
}

int GetIndex(const SNetworkInfo& rstNetwork)
{
    // Searching for the last dash keeps this right when the connection name has dashes itself:
    // "Up-link-GU-12" gives 12. It relies on the name format of AddNetwork.
    return std::atoi(rstNetwork.m_strName.CStr() + rstNetwork.m_strName.View().rfind('-') + 1);
}

} // namespace

void CIpv6AutoConfState::EntryAction()
{
    // Clearing the masks makes all numbers free again, also those above nMAX_REUSED_INDEX. This
    // fits only because ExitAction has emptied the map.
    m_uGlobalIndexMask = m_uUniqueLocalIndexMask = m_uSolicitationCount = 0;
    m_router.Reset();
    m_uRouterUntilMs = SNetworkInfo::uFOR_EVER;
    CNetworkUtils::GetIpv6InterfaceIdFromMacAddress(GetUnitIdentity().m_strMac, m_strIpv6InterfaceId);
    BeginDynamic(eCONN_TYPE_IP6_AUTOCONF);

    // Asked before this state registers its own use of the link, so the answer tells how the link
    // was found. If it was ready already, the handler is called directly.
    const bool bReady = m_rService.GetIpv6Links().IsIpv6ReadyOnLink(m_rMachine.GetIfIndex());
    m_rService.GetIpv6Links().AddIpv6OnLink(m_rMachine.GetIfIndex());
    if (bReady)
    {
        EvIpv6LinkLocalReady();
    }
}

void CIpv6AutoConfState::ExitAction()
{
    m_rMachine.StopTimer(eTIMER_DHCP_START);
    m_rMachine.StopTimer(eTIMER_SOLICITATION);
    m_rMachine.StopTimer(eTIMER_LIFETIME);
    // Addresses from prefixes go first. What is then left in the map can only be leases, so a
    // non-empty map means that there is a lease to give back.
    RemoveNetworks(std::not_fn(IsLeased));
    if (!m_rConn.m_mapstNetworks.empty())
    {
        m_rConn.m_dhcpClient.ReleaseDhcpLease();
        RemoveNetworks(IsLeased);
    }
    m_rConn.m_dhcpClient.StopDhcpClient();
    // The advertisement handler starts DHCPv6 only when a flag changes from false to true, so
    // flags left set would keep the client from starting after the next entry.
    m_rConn.m_bRaManaged = m_rConn.m_bRaOtherConfig = false;
    m_rService.GetIpv6Links().RemoveIpv6OnLink(m_rMachine.GetIfIndex());
    EndDynamic();
}

void CIpv6AutoConfState::EvIpv6LinkLocalReady()
{
    m_uSolicitationCount = 0;
    SolicitRouters();
}

// Solicitations go out at 0, 4 and 8 seconds, with the count at 1, 2 and 3. The timeout at 12
// seconds finds the count at the maximum and turns to DHCPv6.
void CIpv6AutoConfState::EvIpv6SolicitationTimeout()
{
    if (m_uSolicitationCount < uMAX_SOLICITATIONS)
    {
        SolicitRouters();
        return;
    }
    // Without a router both flags are assumed. PublishValues passes DHCPv6 values on only with the
    // second one set, and CheckDaemons restarts a dead client in this state only with the first.
    m_rConn.m_bRaManaged = m_rConn.m_bRaOtherConfig = true;
    EvStartDhcpClient();
}

void CIpv6AutoConfState::SolicitRouters()
{
    ++m_uSolicitationCount;
    CNetLinkManager::Instance()->SendRouterSolicitation(m_rMachine.GetIfIndex());
    m_rMachine.StartTimer(eTIMER_SOLICITATION, uSOLICITATION_INTERVAL_MS);
}

void CIpv6AutoConfState::EvIpv6RouterAdvertisementReceived(const SRouterAdvertisement& rstAdvertisement)
{
    m_rMachine.StopTimer(eTIMER_SOLICITATION);
    // A count other than 0 means that a round of solicitations was still open, so completion is
    // reported once per round and not for each periodic advertisement.
    if (std::exchange(m_uSolicitationCount, 0) != 0)
    {
        m_rConn.m_autoConfig.SendAutoConfigEvent(CAutoConfigReporter::eAUTO_CONFIG_COMPLETED);
    }
    // Router and prefixes are taken before the clean-up, because that computes the next timer from
    // the end times they have just written.
    TakeRouter(rstAdvertisement);
    TakePrefixes(rstAdvertisement);
    ForgetWhatHasEnded();
    // Flags are only ever added here: an advertisement without them does not stop the client, and
    // one that repeats known flags does not restart it.
    if ((rstAdvertisement.bManaged && !m_rConn.m_bRaManaged) ||
        (rstAdvertisement.bOtherConfig && !m_rConn.m_bRaOtherConfig))
    {
        m_rConn.m_bRaManaged |= rstAdvertisement.bManaged;
        m_rConn.m_bRaOtherConfig |= rstAdvertisement.bOtherConfig;
        EvStartDhcpClient();
    }
}

void CIpv6AutoConfState::TakeRouter(const SRouterAdvertisement& rstAdvertisement)
{
    if (rstAdvertisement.routerAddr.IsValidAddress())
    {
        // One default router is kept, and the latest to advertise itself replaces the one before.
        m_router = rstAdvertisement.routerAddr;
        m_uRouterUntilMs = SNetworkInfo::GetEndMs(rstAdvertisement.uRouterLifetime);
        m_rConn.m_autoConfig.OnRoutersReceived({m_router.GetAddress(true)});
    }
    else if (rstAdvertisement.senderAddr == m_router) // Nobody can withdraw another router than himself.
    {
        ForgetRouter();
    }
}

void CIpv6AutoConfState::ForgetRouter()
{
    m_router.Reset();
    // Without a router there is no end to wait for. An end time left in the past would make the
    // timer subtraction in ForgetWhatHasEnded wrap around.
    m_uRouterUntilMs = SNetworkInfo::uFOR_EVER;
    m_rConn.m_autoConfig.OnRoutersReceived({});
    // There may be others, which by themselves speak every half hour.
    CNetLinkManager::Instance()->SendRouterSolicitation(m_rMachine.GetIfIndex());
}

void CIpv6AutoConfState::ForgetWhatHasEnded()
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    if (m_uRouterUntilMs <= uNowMs)
    {
        ForgetRouter();
    }
    // The kernel ends those that are installed, and reports it.
    RemoveNetworks([&](const SNetworkInfo& rst) {
        return rst.m_eStatus != EConnStatus::eACTIVE && rst.m_uValidUntilMs <= uNowMs;
    });

    uint64_t uNextMs = m_uRouterUntilMs;
    for (const auto& [rAddress, rstNetwork] : m_rConn.m_mapstNetworks)
    {
        // An installed address may be past its end while the kernel's report is still to come.
        // Counting it would make the unsigned difference below wrap to a huge delay.
        if (rstNetwork.m_uValidUntilMs > uNowMs)
        {
            uNextMs = std::min(uNextMs, rstNetwork.m_uValidUntilMs);
        }
    }
    if (uNextMs != SNetworkInfo::uFOR_EVER)
    {
        m_rMachine.StartTimer(eTIMER_LIFETIME, uNextMs - uNowMs);
    }
}

// Works in two passes: first the addresses of all usable prefixes are formed, then those this
// sender no longer advertises are removed before new ones are added, which frees low numbers for
// them. If a router advertised A and B and now only B, A goes; addresses from other senders stay.
// The vector points into the advertisement and must not outlive it.
void CIpv6AutoConfState::TakePrefixes(const SRouterAdvertisement& rstAdvertisement)
{
    std::vector<std::pair<CSocketAddr, const SPrefix*>> vecFormed;
    int nPosition = 0;
    for (const SPrefix& rstPrefix : rstAdvertisement.lstPrefixes)
    {
        const CSocketAddr address = FormAddress(rstPrefix);
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG,
                            "Processing router advertisement index(%d) prefix(%s) address(%s)", nPosition,
                            rstPrefix.strPrefix.CStr(), address.GetAddress(false).CStr());
        ++nPosition;
        // A valid lifetime of 0 counts as not advertised, so the address is withdrawn in the
        // removal below, if it came from this sender.
        if (address.IsValidAddress() && rstPrefix.uPrefixLength == uPREFIX_LENGTH && rstPrefix.uValidLifetime != 0)
        {
            vecFormed.emplace_back(address, &rstPrefix);
        }
    }

    RemoveNetworks([&](const SNetworkInfo& rstNetwork) {
        return rstNetwork.m_sender == rstAdvertisement.senderAddr &&
               std::ranges::none_of(vecFormed, [&](const auto& r) { return r.first == rstNetwork.m_address; });
    });
    for (const auto& [rAddress, pstPrefix] : vecFormed)
    {
        TakeAddress(rAddress, *pstPrefix, rstAdvertisement.senderAddr);
    }
}

CSocketAddr CIpv6AutoConfState::FormAddress(const SPrefix& rstPrefix) const
{
    // With four groups in front the "::" stands for nothing, and must go.
    const CSocketAddr address((rstPrefix.strPrefix + m_strIpv6InterfaceId).CStr());
    // For "1:2:3::" and "a:b:c:d" the plain joining works. For "1:2:3:4::" it does not, and
    // dropping one colon gives "1:2:3:4:a:b:c:d". A prefix without the closing "::" returns the
    // invalid address, which TakePrefixes skips.
    if (address.IsValidAddress() || !rstPrefix.strPrefix.View().ends_with("::"))
    {
        return address;
    }
    return CSocketAddr(
        (CString(rstPrefix.strPrefix.CStr(), rstPrefix.strPrefix.GetSize() - 1) + m_strIpv6InterfaceId).CStr());
}

void CIpv6AutoConfState::TakeAddress(const CSocketAddr& rAddress, const SPrefix& rstPrefix, const CSocketAddr& rSender)
{
    SNetworkInfo* pstNetwork = m_rConn.FindNetwork(rAddress);
    const uint64_t uValidUntilMs = SNetworkInfo::GetEndMs(rstPrefix.uValidLifetime);
    // Another sender can only prolong: with 600 seconds left, its 300 are ignored and its 900 are
    // taken. The entry still belongs to the first sender.
    if (pstNetwork != nullptr && pstNetwork->m_sender != rSender && uValidUntilMs < pstNetwork->m_uValidUntilMs)
    {
        return; // Who may not take the address away may not let it end soon either.
    }
    const bool bInstalled = pstNetwork != nullptr && pstNetwork->m_eStatus == EConnStatus::eACTIVE;
    if (pstNetwork == nullptr && (pstNetwork = AddNetwork({rAddress, rstPrefix.uPrefixLength}, rSender)) == nullptr)
    {
        return;
    }
    pstNetwork->m_uValidUntilMs = uValidUntilMs;
    pstNetwork->m_uPreferredUntilMs = SNetworkInfo::GetEndMs(rstPrefix.uPreferredLifetime);
    // An address in the kernel needs only new lifetimes. Any other, new or held back earlier,
    // tries for its subnet again with each advertisement; if that fails it stays in the map
    // without being installed.
    if (bInstalled)
    {
        CNetLinkManager::Instance()->UpdateNetworkLifeTime(m_rMachine.GetIfIndex(), rAddress,
                                                           pstNetwork->m_uPrefixLength, &rstPrefix.uValidLifetime,
                                                           &rstPrefix.uPreferredLifetime);
    }
    else if (ClaimSubnet(*pstNetwork, true))
    {
        Install(*pstNetwork);
    }
}

void CIpv6AutoConfState::EvStartDhcpClient()
{
    // A running client is restarted from scratch: its lease is released and the leased networks
    // are removed before it is stopped, so the new run begins without old leases.
    if (m_rConn.m_dhcpClient.IsStarted())
    {
        m_rConn.m_dhcpClient.ReleaseDhcpLease();
        RemoveNetworks(IsLeased);
        m_rConn.m_dhcpClient.StopDhcpClient();
    }
    m_rMachine.StopTimer(eTIMER_DHCP_START);
    StartDhcpClient(true);
}

void CIpv6AutoConfState::EvDhcp6Ack(const SPrefixedAddress& rstLease)
{
    m_rConn.m_autoConfig.SendAutoConfigEvent(CAutoConfigReporter::eAUTO_CONFIG_COMPLETED);
    if (m_rConn.FindNetwork(rstLease.m_address) == nullptr)
    {
        EvDhcp6Renew(rstLease);
    }
}

// Nothing happens if the same lease is already active. A known address that changed or was not
// active is installed anew, and an unknown one gets an entry first.
void CIpv6AutoConfState::EvDhcp6Renew(const SPrefixedAddress& rstLease)
{
    SNetworkInfo* pstNetwork = m_rConn.FindNetwork(rstLease.m_address);
    if (pstNetwork != nullptr && rstLease == *pstNetwork && pstNetwork->m_eStatus == EConnStatus::eACTIVE)
    {
        return;
    }
    if (pstNetwork != nullptr)
    {
        // Comes before the new length is stored, so Uninstall still sees the entry as it was
        // installed.
        Uninstall(*pstNetwork);
        pstNetwork->m_uPrefixLength = rstLease.m_uPrefixLength;
    }
    else if ((pstNetwork = AddNetwork(rstLease)) != nullptr) // It is new, or the kernel has dropped the address.
    {
        pstNetwork->m_bObtainedByDhcp = true;
    }
    if (pstNetwork != nullptr && ClaimSubnet(*pstNetwork, true))
    {
        Install(*pstNetwork);
    }
}

void CIpv6AutoConfState::EvDhcp6LeaseExpired(const CSocketAddr& rAddress)
{
    RemoveNetworks([&](const SNetworkInfo& rstNetwork) {
        // The any address stands for all leases together; addresses formed from prefixes are
        // spared then.
        return rAddress == CSocketAddr::Inet6AnyAddress() ? IsLeased(rstNetwork) : rstNetwork.m_address == rAddress;
    });
}

void CIpv6AutoConfState::EvNetworkRemoved(const CSocketAddr& rAddress)
{
    // The report of an own removal may come when the address has been installed again.
    unsigned uIfIndex = 0;
    const SNetworkInfo* const pstNetwork = m_rConn.FindNetwork(rAddress);
    if (pstNetwork != nullptr)
    {
        // The entry is dropped only if it counts as installed and the kernel really no longer has
        // the address. A late report about an earlier removal thus does no harm to an address that
        // is back.
        if (pstNetwork->m_eStatus != EConnStatus::eACTIVE ||
            CNetLinkManager::Instance()->GetNetworkIfIndex(rAddress, uIfIndex))
        {
            return;
        }
        CNetLinkManager::Instance()->RemoveNetworkInfo(pstNetwork->m_strName); // Its lifetime has ended.
        RemoveNetworks([&](const SNetworkInfo& rstNetwork) { return rstNetwork.m_address == rAddress; });
    }
    // Reached for unknown addresses too, since the removal may have freed a subnet that a waiting
    // network needs.
    EvVerifyNetworkConflict();
}

void CIpv6AutoConfState::EvDadResult(const CSocketAddr& rAddress, bool bUnique)
{
    if (SNetworkInfo* const pstNetwork = m_rConn.FindNetwork(rAddress); pstNetwork != nullptr && !bUnique)
    {
        GiveUpDuplicate(*pstNetwork);
    }
}

void CIpv6AutoConfState::EvConflicting(const CString& rstrNetwork)
{
    if (SNetworkInfo* const pstNetwork = m_rConn.FindNetwork(rstrNetwork))
    {
        // The entry keeps its place and name in the map, so EvVerifyNetworkConflict can install it
        // once the conflict is over.
        pstNetwork->m_eStatus = EConnStatus::eINVALID_CONFIG;
        Uninstall(*pstNetwork);
    }
}

void CIpv6AutoConfState::EvVerifyNetworkConflict()
{
    for (auto& [rAddress, rstNetwork] : m_rConn.m_mapstNetworks)
    {
        if (rstNetwork.m_eStatus != EConnStatus::eACTIVE && ClaimSubnet(rstNetwork, false))
        {
            Install(rstNetwork);
        }
    }
}

uint32_t& CIpv6AutoConfState::GetIndexMask(const CSocketAddr& rAddress)
{
    return IsUniqueLocal(rAddress) ? m_uUniqueLocalIndexMask : m_uGlobalIndexMask;
}

SNetworkInfo* CIpv6AutoConfState::AddNetwork(const SPrefixedAddress& rstAddress, const CSocketAddr& rSender)
{
    // A reference, so that a bit cleared by MakeRoom shows in the second look at the mask below.
    uint32_t& ruMask = GetIndexMask(rstAddress.m_address);
    if (std::countr_one(ruMask) == nMAX_INDEX)
    {
        MakeRoom(rstAddress.m_address, rSender);
    }
    // Takes the lowest free number: mask 0b1011 has two ones at its end, which gives number 3 and
    // then mask 0b1111. A full mask gives 33 and is refused.
    const int nIndex = std::countr_one(ruMask) + 1;
    if (nIndex > nMAX_INDEX)
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_WARNING, "Bni connection %s - Too many addresses, ignoring %s",
                            m_rstrName.CStr(), rstAddress.ToString().CStr());
        return nullptr;
    }
    ruMask |= 1u << (nIndex - 1);
    CString strNetwork;
    strNetwork.Format(0, "%s-%s-%d", m_rstrName.CStr(), IsUniqueLocal(rstAddress.m_address) ? "UL" : "GU", nIndex);
    GetProvision().NetworkAdded(strNetwork);
    SNetworkInfo& rstNetwork = CreateNetwork(strNetwork, rstAddress);
    rstNetwork.m_sender = rSender;
    return &rstNetwork;
}

// Anybody on the link may advertise. Who holds the most names gives one up, unless he would then hold fewer than the
// sender: the two would take it from each other for ever.
void CIpv6AutoConfState::MakeRoom(const CSocketAddr& rAddress, const CSocketAddr& rSender)
{
    // The sender is entered with an empty list, so it takes part in the comparison even if it
    // holds nothing yet. Leases are all counted under the empty sender.
    std::map<CSocketAddr, std::vector<const SNetworkInfo*>> mapHeld{{rSender, {}}};
    for (const auto& [rOther, rstOther] : m_rConn.m_mapstNetworks)
    {
        if (IsUniqueLocal(rOther) == IsUniqueLocal(rAddress))
        {
            mapHeld[rstOther.m_sender].push_back(&rstOther);
        }
    }
    const auto& rvecMost = std::ranges::max_element(mapHeld, {}, [](const auto& r) { return r.second.size(); })->second;
    // With 17 against 15 one is given up and both end at 16. With 17 against 16 nothing moves, and
    // AddNetwork then refuses the new address.
    if (rvecMost.size() > mapHeld[rSender].size() + 1)
    {
        // RemoveNetworks frees only numbers up to nMAX_REUSED_INDEX. Without this line, giving up
        // number 20 would leave the mask full and gain nothing.
        GetIndexMask(rAddress) &= ~(1u << (GetIndex(*rvecMost.back()) - 1));
        RemoveNetworks([&](const SNetworkInfo& rstNetwork) { return &rstNetwork == rvecMost.back(); });
    }
}

void CIpv6AutoConfState::RemoveNetworks(const std::function<bool(const SNetworkInfo&)>& isMeant)
{
    std::erase_if(m_rConn.m_mapstNetworks, [&](const auto& rEntry) {
        const SNetworkInfo& rstNetwork = rEntry.second;
        if (!isMeant(rstNetwork))
        {
            return false;
        }
        Uninstall(rstNetwork);
        GetProvision().NetworkRemoved(rstNetwork.m_strName);
        // Removing number 3 clears bit 2, but removing number 12 leaves bit 11 set until MakeRoom
        // or the next entry clears it.
        if (const int nIndex = GetIndex(rstNetwork); nIndex <= nMAX_REUSED_INDEX)
        {
            GetIndexMask(rstNetwork.m_address) &= ~(1u << (nIndex - 1));
        }
        return true;
    });
}

} // namespace JxTech
