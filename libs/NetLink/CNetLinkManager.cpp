/*
 * Keeps a record of named networks, each an address on a link, and turns the kernel's address
 * events into calls on one event manager. The thread that the constructor starts passes netlink
 * messages through HandleNetlinkMessage and HandleAddress to OnAddress, which decides what is
 * news. Callers add and remove networks through CKernelNetLink and record them in the same maps,
 * guarded by m_mutex. An address that is not link-local must be recorded before its event is
 * handled, or OnAddress drops it. Some queries read these maps and others ask the kernel afresh,
 * so the two kinds may differ for a while.
 */
#include "NetLink/CNetLinkManager.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Csb/CVornWatchdog.h"
#include "Kernel/CTimer.h"
#include "NetLink/CNetworkUtils.h"
#include "NetLink/RouterAdvertisement.h"

#include <cerrno>
#include <cstring>
#include <linux/if_addr.h>
#include <poll.h>

namespace JxTech
{

namespace
{

// Must stay well above nLONGEST_WAIT_MS: an idle listener wakes every 5000 ms to report itself
// alive, which leaves four such waits within 20000 ms.
constexpr uint32_t uWATCHDOG_MS = 20000;
constexpr int nLONGEST_WAIT_MS = 5000;

CSocketAddr WithoutScope(CSocketAddr address)
{
    if (address.GetAddressFamily() == CSocketAddr::eINET6)
    {
        address.SetScopeId(0);
    }
    address.SetPort(0);
    return address;
}

// A scope stays where it means something: with a link-local address.
CSocketAddr WithoutPort(const CSocketAddr& rAddress)
{
    // Takes off port and scope, then puts the scope back for link-local addresses alone. With port
    // 5000 and scope 3, a link-local address keeps scope 3 and gets port 0, any other gets 0 for
    // both. The result is the key of m_mapNetworkNames, so lookups have to come through here or
    // use an address of the same form.
    CSocketAddr address = WithoutScope(rAddress);
    if (CNetworkUtils::IsLinkLocal(rAddress))
    {
        address.SetScopeId(rAddress.GetScopeId());
    }
    return address;
}

// On a point-to-point link IFA_ADDRESS is the far end and IFA_LOCAL our own address, so IFA_LOCAL
// is tried first. IPv6 messages often carry IFA_ADDRESS alone.
CSocketAddr GetAddress(const nlmsghdr& rMessage)
{
    CSocketAddr address;
    if (!CKernelNetLink::GetRtAttributeValue(rMessage, IFA_LOCAL, address))
    {
        CKernelNetLink::GetRtAttributeValue(rMessage, IFA_ADDRESS, address);
    }
    return address;
}

const ifaddrmsg& GetAddressBody(const nlmsghdr& rMessage)
{
    return CKernelNetLink::GetBody<ifaddrmsg>(rMessage);
}

// The address has changed since it was made: most often its lifetimes.
bool IsUpdate(const nlmsghdr& rMessage)
{
    const std::span<const uint8_t> data = CKernelNetLink::GetRtAttribute(rMessage, IFA_CACHEINFO);
    ifa_cacheinfo stamps = {};
    // Copies no more than the attribute holds. Without the attribute both stamps stay 0 and are
    // equal, so the address counts as new.
    std::memcpy(&stamps, data.data(), std::min(data.size(), sizeof stamps));
    return stamps.tstamp != stamps.cstamp;
}

bool IsLoopback(const CSocketAddr& rAddress)
{
    static const CSocketAddr s_inet(CSocketAddr::eINET_LOOPBACK);
    static const CSocketAddr s_inet6(CSocketAddr::eINET6_LOOPBACK);
    return rAddress.IsEqualAddress(s_inet) || rAddress.IsEqualAddress(s_inet6);
}

// Inserts or overwrites. CMap::Insert leaves an existing entry as it is, so a changed value has to
// be assigned through the pointer.
template <typename K, typename V>
void Put(CMap<K, V>& rMap, const K& rKey, const V& rValue)
{
    if (V* pValue = rMap.FindPtr(rKey))
    {
        *pValue = rValue;
        return;
    }
    rMap.Insert(rKey, rValue);
}

} // namespace

CNetLinkManager::CNetLinkManager()
    : m_nNetlinkSocket(CKernelNetLink::OpenNetlinkSocket(RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR)),
      m_nAdvertisementSocket(ListenToRouterAdvertisement())
{
    // The sockets hear all that happens from here on, however late the thread begins.
    const auto pfnBody = [](void* pThis) -> void* {
        static_cast<CNetLinkManager*>(pThis)->ListenNetlinkEvents();
        return nullptr;
    };
    // The sockets are members and already open here. The thread works on this object and its loop
    // has no exit, so the object must live as long as the thread runs.
    const JxResult res = m_thread.StartThread(pfnBody, this, "Netlink Listening", 0, CThread::eNORMAL);
    JX_ASSERT(JxSucceeded(res));
}

// Null turns the calls off. Events are delivered with m_mutex held, so once this returns to
// another thread, no call to the former manager is still running. What was already marked as
// reported is not repeated to the new one.
void CNetLinkManager::SetNetLinkEventMgr(INetLinkEventMgr* pMgr)
{
    CMutexLock lock(m_mutex);
    m_pNetLinkEventMgr = pMgr;
}

void CNetLinkManager::ListenNetlinkEvents()
{
    CVornWatchdog* const pWatchdog = CVornWatchdog::Instance();
    CVornWatchdog::STimerInfo* const pHandle = pWatchdog->Register("NetLink events listening", uWATCHDOG_MS);
    // Those that failed are passed over.
    pollfd astSockets[] = {{m_nNetlinkSocket, POLLIN, 0}, {m_nAdvertisementSocket, POLLIN, 0}};
    CNetlinkMessages messages;
    for (;;)
    {
        pWatchdog->IAmAlive(pHandle);
        // A timeout and an interrupted wait both go back to the top, where the watchdog is told
        // again.
        if (poll(astSockets, std::size(astSockets), nLONGEST_WAIT_MS) <= 0)
        {
            continue;
        }
        // Any event counts, not just POLLIN: a netlink socket that has overflowed shows POLLERR,
        // and only reading it gives the ENOBUFS that leads to CatchUp.
        if (astSockets[0].revents != 0) // First, so that the addresses of a link are known before its routers.
        {
            messages.Clear();
            if (!messages.Receive(m_nNetlinkSocket, MSG_DONTWAIT) && errno == ENOBUFS)
            {
                CatchUp();
            }
            for (const nlmsghdr& rMessage : messages)
            {
                HandleNetlinkMessage(rMessage);
            }
            // Polls again before looking at the advertisement socket, so that is read only when no
            // netlink event was waiting.
            continue;
        }
        INetLinkEventMgr::SRouterAdvertisement advertisement;
        if (ReceiveRouterAdvertisement(m_nAdvertisementSocket, advertisement))
        {
            CMutexLock lock(m_mutex);
            if (m_pNetLinkEventMgr != nullptr)
            {
                m_pNetLinkEventMgr->EvRouterAdvertisementReceived(advertisement);
            }
        }
    }
}

// More has happened at once than the socket could hold.
void CNetLinkManager::CatchUp()
{
    // Until it is empty the kernel drops further events, and says nothing.
    CNetlinkMessages outdated;
    // Ends when a read fails with something other than ENOBUFS, normally because nothing is left.
    // What is thrown away here is made good by the lists fetched below; they are fetched after the
    // draining, so a later change is either in them or arrives as a new event.
    while (outdated.Receive(m_nNetlinkSocket, MSG_DONTWAIT) || errno == ENOBUFS)
    {
        outdated.Clear();
    }
    const CNetlinkMessages links = CKernelNetLink::GetLinks("CatchUp");
    if (links.IsEmpty())
    {
        return; // There is always one: the kernel has refused, which says nothing about the addresses.
    }

    std::vector<SNetwork> vecGone;
    {
        CMutexLock lock(m_mutex);
        // Collects all reported addresses first, since the kernel is asked about them below
        // without holding m_mutex. The link comes from the scope for a link-local address and from
        // the record for others, so that it passes the comparison of links in OnAddress. An
        // address without a record gets the index of an empty SNetwork, and OnAddress merely drops
        // its mark.
        for (const auto& [rAddress, rbFailed] : m_mapReported)
        {
            SNetwork stNetwork;
            FindNetwork(GetNetworkName(rAddress), stNetwork);
            const bool bLinkLocal = CNetworkUtils::IsLinkLocal(rAddress);
            vecGone.push_back({{}, bLinkLocal ? rAddress.GetScopeId() : stNetwork.uIfIndex, rAddress});
        }
    }
    // Takes out those that the kernel still has; what remains went away while events were lost and
    // is reported as removed.
    std::erase_if(vecGone, [this](const SNetwork& rst) {
        unsigned uIfIndex = 0;
        return GetNetworkIfIndex(rst.ipAddress, uIfIndex);
    });
    for (const SNetwork& rst : vecGone)
    {
        OnAddress(rst, false, false, false);
    }
    {
        CMutexLock lock(m_mutex);
        // Insert keeps the first name of an index, so a link that took over an index meanwhile
        // would go on under the old name if the map were not emptied.
        m_mapLinkNames.EraseAll();
    }
    // Links go before addresses, so that m_mapLinkNames is filled again when the addresses are
    // handled.
    for (const nlmsghdr& rMessage : links)
    {
        HandleNetlinkMessage(rMessage);
    }
    // These messages are parts of a list, which HandleAddress recognises by NLM_F_MULTI. Addresses
    // already reported in the same state therefore raise no second event.
    for (const nlmsghdr& rMessage : CKernelNetLink::GetAddresses(AF_UNSPEC, "CatchUp"))
    {
        HandleNetlinkMessage(rMessage);
    }
}

void CNetLinkManager::HandleNetlinkMessage(const nlmsghdr& rMessage)
{
    switch (rMessage.nlmsg_type)
    {
    case RTM_NEWADDR:
    case RTM_DELADDR:
        HandleAddress(rMessage);
        break;
    // The kernel also sends this when an existing link changes, for example goes up or down, so
    // the same index comes repeatedly.
    case RTM_NEWLINK:
    {
        CString strName;
        CKernelNetLink::GetRtAttributeValue(rMessage, IFLA_IFNAME, strName);
        CMutexLock lock(m_mutex);
        m_mapLinkNames.Insert(CKernelNetLink::GetBody<ifinfomsg>(rMessage).ifi_index, strName); // The first name stays.
        break;
    }
    case RTM_DELLINK: // Each PPP connection makes a link with a number of its own.
    {
        CMutexLock lock(m_mutex);
        m_mapLinkNames.EraseElement(CKernelNetLink::GetBody<ifinfomsg>(rMessage).ifi_index);
        break;
    }
    default:
        break;
    }
}

void CNetLinkManager::HandleAddress(const nlmsghdr& rMessage)
{
    const ifaddrmsg& rBody = GetAddressBody(rMessage);
    const bool bAdded = rMessage.nlmsg_type == RTM_NEWADDR;
    const bool bFailed = (rBody.ifa_flags & IFA_F_DADFAILED) != 0;
    // A failed address is let through even if it is still marked tentative, otherwise the conflict
    // would never be reported. IPv4 addresses are not held back here.
    if (bAdded && !bFailed && rBody.ifa_family == AF_INET6 && (rBody.ifa_flags & IFA_F_TENTATIVE) != 0)
    {
        return; // The kernel still asks whether somebody else has the address, and speaks again when it knows.
    }
    const bool bListed = (rMessage.nlmsg_flags & NLM_F_MULTI) != 0; // One of all that there are, and no event.
    OnAddress({{}, rBody.ifa_index, GetAddress(rMessage), rBody.ifa_prefixlen, CTimer::GetSystemUpTimeMs()}, bAdded,
              bFailed, bListed || IsUpdate(rMessage));
}

// Decides whether an address message is news, updates the records and calls the event manager.
// bPerhapsKnown marks messages that may repeat what was reported: entries of a list and updates of
// an existing address. A link-local address is recorded here under a name made from its link; any
// other needs an owner recorded beforehand.
void CNetLinkManager::OnAddress(SNetwork stNetwork, bool bAdded, bool bFailed, bool bPerhapsKnown)
{
    const CSocketAddr& rAddress = stNetwork.ipAddress;
    const bool bLinkLocal = CNetworkUtils::IsLinkLocal(rAddress);
    if (bLinkLocal)
    {
        GetLinkName(static_cast<int>(stNetwork.uIfIndex), stNetwork.strName);
        stNetwork.strName += szLINK_LOCAL_SUFFIX;
    }

    CMutexLock lock(m_mutex);
    // Points into the map, so it holds only under the lock and while that entry stays. The name is
    // copied into stNetwork before the event manager is called, as that may change the maps.
    const CString* const pstrOwner = bLinkLocal ? nullptr : m_mapNetworkNames.FindPtr(rAddress);
    const SNetwork* const pstOwner = pstrOwner == nullptr ? nullptr : m_mapNetworks.FindPtr(*pstrOwner);
    if (pstOwner != nullptr && pstOwner->uIfIndex != stNetwork.uIfIndex)
    {
        return; // The same address on another link is not this network.
    }
    const bool* const pbReported = m_mapReported.FindPtr(rAddress);
    // An address reported as good (false) whose lifetimes are renewed comes again with bFailed
    // false and ends here. If it comes with bFailed true, the states differ and the conflict is
    // reported. Without bPerhapsKnown the address was made anew, so it is reported even if the
    // mark is still there.
    if (bAdded && pbReported != nullptr && *pbReported == bFailed && bPerhapsKnown)
    {
        return;
    }
    // Erased before the new state is inserted, because Insert would keep the old value. A removal,
    // or an address that nobody owns, is left without a mark, so a later message can report it.
    m_mapReported.EraseElement(rAddress);
    if (!bLinkLocal)
    {
        if (pstrOwner == nullptr)
        {
            return;
        }
        stNetwork.strName = *pstrOwner;
    }
    else if (bAdded)
    {
        // The kernel makes link-local addresses without AddNetwork, so this is where they enter
        // the record and, below, leave it.
        Put(m_mapNetworks, stNetwork.strName, stNetwork);
    }
    else
    {
        m_mapNetworks.EraseElement(stNetwork.strName);
    }
    if (bAdded)
    {
        m_mapReported.Insert(rAddress, bFailed);
    }

    // Called with m_mutex held, which keeps events in order. The manager must therefore return
    // soon and must not wait for another thread that needs this object.
    if (m_pNetLinkEventMgr != nullptr)
    {
        // A conflict takes precedence over an addition. The address goes out without its scope, as
        // the interface index is passed beside it.
        const auto pfnEvent = bFailed  ? &INetLinkEventMgr::EvNetworkConflict
                              : bAdded ? &INetLinkEventMgr::EvNetworkAdded
                                       : &INetLinkEventMgr::EvNetworkRemoved;
        (m_pNetLinkEventMgr->*pfnEvent)(stNetwork.uIfIndex, WithoutScope(rAddress), stNetwork.strName);
    }
}

// The caller holds m_mutex. Both maps change together: name to network and address to name. If
// network A has an address and B is recorded with the same one, the address now leads to B, while
// A keeps its own entry.
void CNetLinkManager::Record(const SNetwork& rstNetwork)
{
    Put(m_mapNetworks, rstNetwork.strName, rstNetwork);
    Put(m_mapNetworkNames, WithoutPort(rstNetwork.ipAddress), rstNetwork.strName);
}

// The caller holds m_mutex. The arguments must not refer into the entry being erased, since both
// are still read afterwards; pass copies, as RemoveNetworkInfo does.
void CNetLinkManager::Forget(const CString& rstrName, const CSocketAddr& rAddress)
{
    m_mapNetworks.EraseElement(rstrName);
    const CSocketAddr key = WithoutPort(rAddress);
    const CString* const pstrOwner = m_mapNetworkNames.FindPtr(key);
    if (pstrOwner != nullptr && *pstrOwner == rstrName) // Another network may have taken the address over.
    {
        m_mapNetworkNames.EraseElement(key);
    }
}

bool CNetLinkManager::AddNetwork(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength,
                                 const CString& rstrName, const uint32_t* puValidLifetime,
                                 const uint32_t* puPreferredLifetime)
{
    // Recorded first: the kernel's event may come before its answer.
    CString strFormerName;
    bool bExists;
    bool bOwned;
    {
        // The queries below lock m_mutex again, so it has to be one that the same thread may take
        // repeatedly.
        CMutexLock lock(m_mutex);
        // Must be read before Record, which overwrites the owner of the address.
        strFormerName = GetNetworkName(rAddress);
        bExists = IsExistingNetwork(rstrName);
        bOwned = IsExistingNetwork(strFormerName);
        if (!bExists)
        {
            Record({rstrName, uIfIndex, WithoutPort(rAddress), uPrefixLength, CTimer::GetSystemUpTimeMs()});
        }
    }
    // Nothing has been recorded in this case, so there is nothing to undo.
    if (bExists)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::AddNetwork Network(%s) already exists!",
                 rstrName.CStr());
        PrintNetworksInfo(true);
        PrintNetworksInfo(false);
        return false;
    }
    // One that nobody owns is left from a removal that has failed. Replaced, it is reported like a new one.
    if (CKernelNetLink::AddAddress(uIfIndex, rAddress, uPrefixLength, !bOwned, puValidLifetime, puPreferredLifetime))
    {
        return true;
    }

    JxTrace2(nullptr, g_stAllTracesNode,
             "CNetLinkManager::AddNetwork failed to add network %s with IP address %s/%u on ifindex %u.",
             rstrName.CStr(), rAddress.GetAddress(true).CStr(), uPrefixLength, uIfIndex);
    CMutexLock lock(m_mutex);
    // Undoes Record. Say A owned the address and B was to be added: Record led the address to B,
    // the kernel refused, and Forget drops B and its claim.
    Forget(rstrName, rAddress);
    // Asked again, because the lock was released during the kernel's work and the former owner may
    // be gone by now. Insert does not overwrite, so a network that took the address meanwhile
    // keeps it.
    if (IsExistingNetwork(strFormerName))
    {
        m_mapNetworkNames.Insert(WithoutPort(rAddress), strFormerName);
    }
    return false;
}

bool CNetLinkManager::RemoveNetwork(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength,
                                    const CString& rstrName)
{
    // Forgotten first, so that the kernel's event does not report it a second time.
    {
        CMutexLock lock(m_mutex);
        Forget(rstrName, rAddress);
        m_mapReported.EraseElement(WithoutPort(rAddress));
    }
    // Done without the lock, so that the listener and other callers need not wait for the kernel.
    const bool bRemoved = CKernelNetLink::DelAddress(uIfIndex, rAddress, uPrefixLength);

    CMutexLock lock(m_mutex);
    // Reported even when the kernel refused, since the network is already out of the record; the
    // return value tells whether the address is really gone. An address left behind has no owner,
    // and AddNetwork can replace it.
    if (m_pNetLinkEventMgr != nullptr)
    {
        m_pNetLinkEventMgr->EvNetworkRemoved(uIfIndex, WithoutScope(rAddress), rstrName);
    }
    return bRemoved;
}

bool CNetLinkManager::RemoveNetwork(const CString& rstrName)
{
    SNetwork stNetwork;
    if (!FindNetwork(rstrName, stNetwork))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::RemoveNetwork failed to get if index of network %s.",
                 rstrName.CStr());
        PrintNetworksInfo(true);
        return false;
    }
    // stNetwork is a copy, so its address stays valid while the entry is erased.
    return RemoveNetwork(stNetwork.uIfIndex, stNetwork.ipAddress, stNetwork.uPrefixLength, rstrName);
}

// Leaves the record alone, so the uptime runs on. The kernel's event for an address already
// reported is recognised by IsUpdate and raises no call.
bool CNetLinkManager::UpdateNetworkLifeTime(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength,
                                            const uint32_t* puValidLifetime, const uint32_t* puPreferredLifetime)
{
    return CKernelNetLink::AddAddress(uIfIndex, rAddress, uPrefixLength, true, puValidLifetime, puPreferredLifetime);
}

// Changes the record only: the kernel is not asked and no event is raised. A network of the same
// name is overwritten, and its uptime starts again.
void CNetLinkManager::AddNetworkInfo(const CString& rstrName, const CSocketAddr& rAddress, uint8_t uPrefixLength,
                                     unsigned uIfIndex)
{
    CMutexLock lock(m_mutex);
    Record({rstrName, uIfIndex, WithoutPort(rAddress), uPrefixLength, CTimer::GetSystemUpTimeMs()});
}

void CNetLinkManager::SetNetworkAddress(const CSocketAddr& rAddress, const CString& rstrName)
{
    // Held over reading and writing, so that no other thread changes the network in between.
    CMutexLock lock(m_mutex);
    SNetwork stNetwork;
    // An unknown name leaves an empty SNetwork, whose prefix length and interface are then
    // recorded with the address.
    FindNetwork(rstrName, stNetwork);
    AddNetworkInfo(rstrName, rAddress, stNetwork.uPrefixLength, stNetwork.uIfIndex);
}

void CNetLinkManager::RemoveNetworkInfo(const CString& rstrName)
{
    CMutexLock lock(m_mutex);
    SNetwork stNetwork;
    if (FindNetwork(rstrName, stNetwork))
    {
        Forget(rstrName, stNetwork.ipAddress);
    }
}

// Hands out a copy, which the caller may use without the lock. When there is no such network,
// rstNetwork is reset, so nothing old remains in it.
bool CNetLinkManager::FindNetwork(const CString& rstrName, SNetwork& rstNetwork) const
{
    CMutexLock lock(m_mutex);
    const SNetwork* const pstNetwork = m_mapNetworks.FindPtr(rstrName);
    rstNetwork = pstNetwork != nullptr ? *pstNetwork : SNetwork();
    return pstNetwork != nullptr;
}

// An empty name means that nobody owns the address. The port does not matter, and the scope
// matters only for link-local addresses.
CString CNetLinkManager::GetNetworkName(const CSocketAddr& rAddress) const
{
    CMutexLock lock(m_mutex);
    const CString* const pstrName = m_mapNetworkNames.FindPtr(WithoutPort(rAddress));
    return pstrName != nullptr ? *pstrName : CString();
}

// Kept apart from the maps, so a name can be known before its network exists and after it has
// gone; see IsKnownNetwork.
void CNetLinkManager::SetNetworkConfigured(const CString& rstrName, bool bConfigured)
{
    CMutexLock lock(m_mutex);
    if (bConfigured)
    {
        m_setConfigured.insert(rstrName);
    }
    else
    {
        m_setConfigured.erase(rstrName);
    }
}

bool CNetLinkManager::IsKnownNetwork(const CString& rstrName) const
{
    CMutexLock lock(m_mutex);
    return m_setConfigured.contains(rstrName) || IsExistingNetwork(rstrName);
}

bool CNetLinkManager::IsExistingNetwork(const CString& rstrName) const
{
    CMutexLock lock(m_mutex);
    return m_mapNetworks.FindPtr(rstrName) != nullptr;
}

bool CNetLinkManager::GetNetworkIfIndex(const CString& rstrName, unsigned& ruIfIndex) const
{
    SNetwork stNetwork;
    const bool bFound = FindNetwork(rstrName, stNetwork);
    ruIfIndex = stNetwork.uIfIndex;
    return bFound;
}

bool CNetLinkManager::GetNetworkIpAddr(const CString& rstrName, CSocketAddr& rAddress, uint8_t* puPrefixLength) const
{
    SNetwork stNetwork;
    const bool bFound = FindNetwork(rstrName, stNetwork);
    rAddress = stNetwork.ipAddress;
    if (puPrefixLength != nullptr)
    {
        *puPrefixLength = stNetwork.uPrefixLength;
    }
    return bFound;
}

bool CNetLinkManager::GetNetworkUptime(const CString& rstrName, uint64_t& ruUptimeMs) const
{
    SNetwork stNetwork;
    const bool bFound = FindNetwork(rstrName, stNetwork);
    // Counts from the moment of recording: recorded at 5000 ms and asked at 65000 ms gives 60000.
    // An unknown network gives 0 instead of the uptime of the whole system.
    ruUptimeMs = bFound ? CTimer::GetSystemUpTimeMs() - stNetwork.uCreationTime : 0;
    return bFound;
}

// Asks the kernel, not the record, so it also finds addresses that nobody here has added. CatchUp
// depends on that. Without a prefix length any will do, and if several links have the address, the
// first one listed wins.
bool CNetLinkManager::GetNetworkIfIndex(const CSocketAddr& rAddress, unsigned& ruIfIndex,
                                        const uint8_t* puPrefixLength) const
{
    ruIfIndex = 0;
    for (const nlmsghdr& rMessage :
         CKernelNetLink::GetAddresses(CKernelNetLink::GetAddressFamily(rAddress), "GetNetworkIfIndex"))
    {
        const ifaddrmsg& rBody = GetAddressBody(rMessage);
        if ((puPrefixLength == nullptr || *puPrefixLength == rBody.ifa_prefixlen) && GetAddress(rMessage) == rAddress)
        {
            ruIfIndex = rBody.ifa_index;
            return true;
        }
    }
    return false;
}

bool CNetLinkManager::GetNetworkIpAddr(unsigned uIfIndex, CSocketAddr& rAddress, uint8_t* puPrefixLength) const
{
    CVList<CSocketAddr> lstAddresses;
    CVList<uint8_t> lstPrefixLengths;
    // The list has IPv4 before IPv6, so a link with both gives an IPv4 address. Both lists are
    // filled in step, so the first prefix length belongs to the first address.
    const bool bFound = GetLinkAddresses(static_cast<int>(uIfIndex), lstAddresses, &lstPrefixLengths);
    rAddress = bFound ? *lstAddresses[0] : CSocketAddr();
    if (puPrefixLength != nullptr)
    {
        *puPrefixLength = bFound ? *lstPrefixLengths[0] : 0;
    }
    return bFound;
}

bool CNetLinkManager::GetLinkAddresses(int nIfIndex, CVList<CSocketAddr>& rlstAddresses,
                                       CVList<uint8_t>* plstPrefixLengths) const
{
    rlstAddresses.EraseAll();
    if (plstPrefixLengths != nullptr)
    {
        plstPrefixLengths->EraseAll();
    }
    for (const nlmsghdr& rMessage : CKernelNetLink::GetAddresses(AF_UNSPEC, "GetLinkAddresses"))
    {
        const ifaddrmsg& rBody = GetAddressBody(rMessage);
        if (static_cast<int>(rBody.ifa_index) != nIfIndex)
        {
            continue;
        }
        rlstAddresses.Append(GetAddress(rMessage));
        if (plstPrefixLengths != nullptr)
        {
            plstPrefixLengths->Append(rBody.ifa_prefixlen);
        }
    }
    return !rlstAddresses.IsEmpty();
}

void CNetLinkManager::GetNetworks(CVList<SNetwork>& rlstNetworks, bool bFromBookkeeping, uint8_t uFamily,
                                  bool bIncludeLoopback) const
{
    rlstNetworks.EraseAll();
    // Family 0 takes both. The filter applies to the record and to the kernel's list alike.
    const auto append = [&](const SNetwork& rstNetwork) {
        if ((uFamily == 0 || uFamily == CKernelNetLink::GetAddressFamily(rstNetwork.ipAddress)) &&
            (bIncludeLoopback || !IsLoopback(rstNetwork.ipAddress)))
        {
            rlstNetworks.Append(rstNetwork);
        }
    };
    if (bFromBookkeeping)
    {
        CMutexLock lock(m_mutex);
        for (const auto& [rstrName, rstNetwork] : m_mapNetworks)
        {
            append(rstNetwork);
        }
        return;
    }
    for (const nlmsghdr& rMessage : CKernelNetLink::GetAddresses(uFamily, "GetNetworks"))
    {
        const ifaddrmsg& rBody = GetAddressBody(rMessage);
        const CSocketAddr address = GetAddress(rMessage);
        // The name is empty for an address that nobody owns. The creation time is not known here
        // and is set to 0, so no uptime may be worked out from it.
        append({GetNetworkName(address), rBody.ifa_index, address, rBody.ifa_prefixlen, 0});
    }
}

// Reports the first of the kernel's addresses whose subnet collides with the given one. The name
// and address are cleared at the start, but the prefix length is written only on a conflict, so
// read it only when the answer is true.
bool CNetLinkManager::IsNetworkInConflict(const CSocketAddr& rAddress, uint8_t uPrefixLength, CString& rstrNetwork,
                                          CSocketAddr& rConflictingAddress, uint8_t* puConflictingPrefixLength) const
{
    rstrNetwork.EraseAll();
    rConflictingAddress.Reset();
    for (const nlmsghdr& rMessage :
         CKernelNetLink::GetAddresses(CKernelNetLink::GetAddressFamily(rAddress), "IsNetworkConflict"))
    {
        const ifaddrmsg& rBody = GetAddressBody(rMessage);
        const CSocketAddr address = GetAddress(rMessage);
        // An address that failed duplicate detection is not in use on this unit, so it cannot
        // stand in the way.
        if ((rBody.ifa_flags & IFA_F_DADFAILED) != 0 ||
            !CNetworkUtils::CompareSubnets(rAddress, uPrefixLength, address, rBody.ifa_prefixlen))
        {
            continue;
        }
        rstrNetwork = GetNetworkName(address);
        rConflictingAddress = address;
        if (puConflictingPrefixLength != nullptr)
        {
            *puConflictingPrefixLength = rBody.ifa_prefixlen;
        }
        return true;
    }
    return false;
}

bool CNetLinkManager::IsIpReachable(const CSocketAddr& rAddress, CString& rstrNetwork, CSocketAddr& rSourceAddress,
                                    bool bAcceptGateway) const
{
    rstrNetwork.EraseAll();
    rSourceAddress.Reset();
    // There is one route or none, so the body runs at most once; without a route the destination
    // is not reachable.
    for (const nlmsghdr& rRoute : CKernelNetLink::GetRoute(rAddress))
    {
        CSocketAddr gateway;
        // Direct means without a router in between. An IPv6 route may name the destination itself
        // as its gateway, which counts as direct too.
        const bool bDirect = !CKernelNetLink::GetRtAttributeValue(rRoute, RTA_GATEWAY, gateway) ||
                             (gateway.GetAddressFamily() == CSocketAddr::eINET6 && gateway == rAddress);
        if (CKernelNetLink::GetBody<rtmsg>(rRoute).rtm_type == RTN_UNREACHABLE || (!bDirect && !bAcceptGateway))
        {
            return false;
        }
        // If the route names no source, the address stays empty and so does the network's name,
        // yet the answer is still true.
        CKernelNetLink::GetRtAttributeValue(rRoute, RTA_PREFSRC, rSourceAddress);
        rstrNetwork = GetNetworkName(rSourceAddress);
        return true;
    }
    return false;
}

void CNetLinkManager::PrintNetworksInfo(bool bFromBookkeeping) const
{
    CVList<SNetwork> lstNetworks;
    GetNetworks(lstNetworks, bFromBookkeeping, 0, true);
    // Prints 1 for the kernel's list and 0 for the record.
    JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::PrintNetworksInfo All(%d) START", !bFromBookkeeping);
    unsigned uNumber = 0;
    for (const SNetwork& rst : lstNetworks)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Network #%u name(%s) ifIndex(%u) IpAddress(%s) PrefixLength(%u)",
                 uNumber++, rst.strName.IsEmpty() ? "NoName" : rst.strName.CStr(), rst.uIfIndex,
                 rst.ipAddress.GetAddress(true).CStr(), rst.uPrefixLength);
    }
    JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::PrintNetworksInfo END");
}

} // namespace JxTech
