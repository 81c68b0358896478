/*
 * Answers questions about links, their counters and queueing disciplines with netlink messages
 * from the kernel, and turns the IPv6 switches of a device through small files under /proc. The
 * queries share one pattern: the output is reset, the kernel is asked, and an empty list of
 * messages means that there is no such object. Of the queries here, GetLinkName alone looks first
 * into the manager's own map, under the mutex. The IPv6 methods build on one another:
 * SetIPv6ConfValue and GetIPv6ConfValue do the file access, the others decide which switches to
 * touch and in which order.
 */
#include "NetLink/CNetLinkManager.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Kernel/CFile.h"
#include "NetLink/CNetworkUtils.h"

#include <cerrno>
#include <cstring>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/icmp6.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

const ifinfomsg& GetLinkBody(const nlmsghdr& rMessage)
{
    return CKernelNetLink::GetBody<ifinfomsg>(rMessage);
}

// Device "eth0" and switch "autoconf" give "/proc/sys/net/ipv6/conf/eth0/autoconf".
CString GetConfPath(const CString& rstrDevice, const CString& rstrSwitch)
{
    CString strPath;
    strPath.Format(0, "%s/%s/%s", "/proc/sys/net/ipv6/conf", rstrDevice.CStr(), rstrSwitch.CStr());
    return strPath;
}

// Shared by GetTrafficClass and GetTrafficClasses, so that both fill the fields alike. The
// interface index stands in the fixed body of the message, kind and option in attributes behind
// it.
CNetLinkManager::STrafficClass ReadTrafficClass(const nlmsghdr& rMessage)
{
    CNetLinkManager::STrafficClass stTrafficClass;
    CKernelNetLink::GetRtAttributeValue(rMessage, TCA_KIND, stTrafficClass.strKind);
    stTrafficClass.uIfIndex = static_cast<uint32_t>(CKernelNetLink::GetBody<tcmsg>(rMessage).tcm_ifindex);
    CKernelNetLink::GetRtAttributeValue(rMessage, TCA_OPTIONS, stTrafficClass.uOption);
    return stTrafficClass;
}

} // namespace

void CNetLinkManager::GetLinks(CVList<SLink>& rlstLinks, bool bIncludeLoopback) const
{
    rlstLinks.EraseAll();
    for (const nlmsghdr& rMessage : CKernelNetLink::GetLinks("GetLinks"))
    {
        const ifinfomsg& rBody = GetLinkBody(rMessage);
        // Loopback is told by the hardware type, not by the name "lo".
        if (rBody.ifi_type == ARPHRD_LOOPBACK && !bIncludeLoopback)
        {
            continue;
        }
        CString strName;
        CKernelNetLink::GetRtAttributeValue(rMessage, IFLA_IFNAME, strName);
        rlstLinks.Append({strName, rBody.ifi_index, ConvertLinkType(rBody.ifi_type), (rBody.ifi_flags & IFF_UP) != 0});
    }
}

bool CNetLinkManager::GetLinkIfIndex(const CString& rstrName, int& rnIfIndex) const
{
    // Set before anything can fail, so that -1 stands for "not found" on every way out.
    rnIfIndex = -1;
    if (rstrName.IsEmpty())
    {
        return false;
    }
    for (const nlmsghdr& rMessage : CKernelNetLink::GetLink(rstrName))
    {
        // The kernel also finds links by alternative names.
        CString strName;
        CKernelNetLink::GetRtAttributeValue(rMessage, IFLA_IFNAME, strName);
        // If "uplink" is an alternative name of eth0, the kernel answers with eth0; the names
        // differ and the result stays -1.
        if (strName == rstrName)
        {
            rnIfIndex = GetLinkBody(rMessage).ifi_index;
        }
    }
    return rnIfIndex != -1;
}

bool CNetLinkManager::GetLinkName(int nIfIndex, CString& rstrName) const
{
    rstrName.EraseAll();
    {
        // The inner block ends the lock before the kernel is asked below; the mutex must not be
        // held during that wait.
        CMutexLock lock(m_mutex);
        if (const CString* pstrName = m_mapLinkNames.FindPtr(nIfIndex))
        {
            rstrName = *pstrName;
            return true;
        }
    }
    // Reached only for a link that the map does not have. The answer is not put into the map here.
    for (const nlmsghdr& rMessage : CKernelNetLink::GetLink(nIfIndex))
    {
        CKernelNetLink::GetRtAttributeValue(rMessage, IFLA_IFNAME, rstrName);
    }
    return !rstrName.IsEmpty();
}

bool CNetLinkManager::IsLinkUp(int nIfIndex) const
{
    // A link that does not exist counts as down; the caller cannot tell the two apart.
    bool bUp = false;
    for (const nlmsghdr& rMessage : CKernelNetLink::GetLink(nIfIndex))
    {
        bUp = (GetLinkBody(rMessage).ifi_flags & IFF_UP) != 0;
    }
    return bUp;
}

bool CNetLinkManager::GetLinkType(int nIfIndex, ELinkType& reType) const
{
    reType = eLINK_TYPE_OTHER;
    // Kept in a variable because it is needed twice: for the type, and afterwards to tell a
    // missing link (false) from an existing one of another type (true with eLINK_TYPE_OTHER).
    const CNetlinkMessages link = CKernelNetLink::GetLink(nIfIndex);
    for (const nlmsghdr& rMessage : link)
    {
        reType = ConvertLinkType(GetLinkBody(rMessage).ifi_type);
    }
    return !link.IsEmpty();
}

bool CNetLinkManager::GetLinkStats(int nIfIndex, SLinkStats& rstStats) const
{
    const CNetlinkMessages link = CKernelNetLink::GetLink(nIfIndex);
    // Zeroed first, so that counters which the kernel does not deliver read as 0.
    rtnl_link_stats counters = {};
    for (const nlmsghdr& rMessage : link)
    {
        const std::span<const uint8_t> data = CKernelNetLink::GetRtAttribute(rMessage, IFLA_STATS);
        // The smaller of both sizes bounds the copy: a longer attribute cannot run over the
        // structure, a shorter one leaves the rest at 0.
        std::memcpy(&counters, data.data(), std::min(data.size(), sizeof counters));
    }
    // The order is that of SLinkStats, sending before receiving, and differs from the kernel's
    // structure. The counters have 32 bits and start again at 0 after 4294967295, so take
    // differences modulo 2^32.
    rstStats = {counters.tx_bytes, counters.tx_packets, counters.rx_bytes, counters.rx_packets, counters.rx_errors};
    return !link.IsEmpty();
}

void CNetLinkManager::PrintLinksInfo() const
{
    JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::PrintLinksInfo START");
    CVList<SLink> lstLinks;
    GetLinks(lstLinks, true);
    // A running number from 0 for the trace, unrelated to the interface index.
    unsigned uNumber = 0;
    for (const SLink& rst : lstLinks)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Link #%u name(%s) type(%s) ifIndex(%d) UP(%s)", uNumber++,
                 rst.strName.CStr(), GetLinkTypeString(rst.eType), rst.nIfIndex, rst.bUp ? "up" : "down");
    }
    JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::PrintLinksInfo END");
}

const char* CNetLinkManager::GetLinkTypeString(ELinkType eType)
{
    switch (eType)
    {
    case eLINK_TYPE_ETHERNET:
        return "Ethernet";
    case eLINK_TYPE_PPP:
        return "PPP";
    case eLINK_TYPE_LOOPBACK:
        return "Loopback";
    default:
        return "Unknown";
    }
}

// Both GetLinks and GetLinkType convert through this, so a new type has to be added here and in
// GetLinkTypeString.
CNetLinkManager::ELinkType CNetLinkManager::ConvertLinkType(uint16_t uHardwareType)
{
    switch (uHardwareType)
    {
    case ARPHRD_ETHER:
        return eLINK_TYPE_ETHERNET;
    case ARPHRD_PPP:
        return eLINK_TYPE_PPP;
    case ARPHRD_LOOPBACK:
        return eLINK_TYPE_LOOPBACK;
    default:
        return eLINK_TYPE_OTHER;
    }
}

bool CNetLinkManager::SetTrafficClass(int nIfIndex, const CString& rstrKind, uint32_t uRate) const
{
    if (CKernelNetLink::AddTrafficClass(nIfIndex, rstrKind, uRate))
    {
        return true;
    }
    JxTrace2(nullptr, g_stAllTracesNode,
             "CNetlinkManager::SetTrafficClass failed to set traffic class on link(%d) sch(%s) rate(%u)", nIfIndex,
             rstrKind.CStr(), uRate);
    return false;
}

bool CNetLinkManager::RemoveTrafficClass(int nIfIndex) const
{
    if (CKernelNetLink::DelTrafficClass(nIfIndex))
    {
        return true;
    }
    JxTrace2(nullptr, g_stAllTracesNode,
             "CNetlinkManager::RemoveTrafficClass failed to remove traffic class on link(%d)", nIfIndex);
    return false;
}

bool CNetLinkManager::GetTrafficClass(int nIfIndex, STrafficClass& rstTrafficClass) const
{
    const CNetlinkMessages trafficClass = CKernelNetLink::GetTrafficClass(nIfIndex);
    // The first message is read only if there is one. Otherwise the caller gets a default
    // structure instead of his old values.
    rstTrafficClass = trafficClass.IsEmpty() ? STrafficClass() : ReadTrafficClass(*trafficClass.begin());
    return !trafficClass.IsEmpty();
}

void CNetLinkManager::GetTrafficClasses(CVList<STrafficClass>& rlstTrafficClasses) const
{
    rlstTrafficClasses.EraseAll();
    for (const nlmsghdr& rMessage : CKernelNetLink::GetTrafficClasses("GetTrafficClasses"))
    {
        rlstTrafficClasses.Append(ReadTrafficClass(rMessage));
    }
}

bool CNetLinkManager::SetIPv6AutoConfig(const CString& rstrDevice, bool bAutoConf, bool bAcceptDefaultRouter,
                                        bool bAcceptPrefixInfo) const
{
    // Both kinds of content arrive in the same router advertisements, so these must be accepted as
    // soon as one kind is wanted. With the default router wanted and prefixes not, accept_ra and
    // accept_ra_defrtr become 1 and accept_ra_pinfo 0.
    const bool bAccept = bAcceptDefaultRouter || bAcceptPrefixInfo;
    SetIPv6ConfValue(rstrDevice, "autoconf", bAutoConf);
    SetIPv6ConfValue(rstrDevice, "router_solicitations", bAccept);
    SetIPv6ConfValue(rstrDevice, "accept_ra", bAccept);
    SetIPv6ConfValue(rstrDevice, "accept_ra_defrtr", bAcceptDefaultRouter);
    SetIPv6ConfValue(rstrDevice, "accept_ra_pinfo", bAcceptPrefixInfo);
    return true;
}

// False means that disable_ipv6 could not be read. A device with IPv6 off is a success with all
// three values false.
bool CNetLinkManager::GetIPv6AutoConfig(const CString& rstrDevice, bool& rbAutoConf, bool& rbAcceptDefaultRouter,
                                        bool& rbAcceptPrefixInfo) const
{
    rbAutoConf = rbAcceptDefaultRouter = rbAcceptPrefixInfo = false;
    bool bEnabled = false;
    if (!IsIPv6DeviceEnabled(rstrDevice, bEnabled))
    {
        return false;
    }
    bool bAccept = false;
    // GetIPv6ConfValue answers whether the reading worked, not what it read. So autoconf being off
    // does not end the chain, whereas accept_ra being off does: without advertisements the two
    // finer switches have no effect and are reported as false.
    if (bEnabled && GetIPv6ConfValue(rstrDevice, "autoconf", rbAutoConf) &&
        GetIPv6ConfValue(rstrDevice, "accept_ra", bAccept) && bAccept)
    {
        GetIPv6ConfValue(rstrDevice, "accept_ra_pinfo", rbAcceptPrefixInfo);
        GetIPv6ConfValue(rstrDevice, "accept_ra_defrtr", rbAcceptDefaultRouter);
    }
    return true;
}

bool CNetLinkManager::SetIPv6DeviceEnable(const CString& rstrDevice, bool bEnable) const
{
    int nIfIndex = -1;
    // A name without a link, such as "all", has no addresses to remove and goes straight to the
    // switch.
    if (!bEnable && GetLinkIfIndex(rstrDevice, nIfIndex))
    {
        CVList<CSocketAddr> lstAddresses;
        CVList<uint8_t> lstPrefixLengths;
        GetLinkAddresses(nIfIndex, lstAddresses, &lstPrefixLengths);
        // By index, because both lists run in parallel: the prefix length at u belongs to the
        // address at u.
        for (unsigned u = 0; u < lstAddresses.GetSize(); ++u)
        {
            const CSocketAddr& rAddress = *lstAddresses[u];
            // IPv4 addresses are not concerned, and the link-local one is left to the kernel,
            // which drops it when IPv6 goes off.
            if (rAddress.GetAddressFamily() == CSocketAddr::eINET || CNetworkUtils::IsLinkLocal(rAddress))
            {
                continue;
            }
            JxTrace2(
                nullptr, g_stAllTracesNode,
                "CNetlinkManager::SetIPv6DeviceEnable removing IPv6 address(%s) on link(%d) before disabling IPv6.",
                rAddress.GetAddress(true).CStr(), nIfIndex);
            CKernelNetLink::DelAddress(static_cast<unsigned>(nIfIndex), rAddress, *lstPrefixLengths[u]);
        }
    }
    // The kernel's switch has the opposite sense: enabling writes "0".
    return SetIPv6ConfValue(rstrDevice, "disable_ipv6", !bEnable);
}

bool CNetLinkManager::IsIPv6DeviceEnabled(const CString& rstrDevice, bool& rbEnabled) const
{
    bool bDisabled = false;
    const bool bRead = GetIPv6ConfValue(rstrDevice, "disable_ipv6", bDisabled);
    // A switch that cannot be read counts as not enabled, and the return value tells the
    // difference.
    rbEnabled = bRead && !bDisabled;
    return bRead;
}

bool CNetLinkManager::SetIPv6ConfValue(const CString& rstrDevice, const CString& rstrSwitch, bool bOn) const
{
    CFile file;
    // Fails at the opening if the device does not exist, as it then has no directory there.
    return JxSucceeded(file.Open(GetConfPath(rstrDevice, rstrSwitch).CStr(), CFile::eWRITE_ONLY, 0644)) &&
           file.Write(bOn ? "1" : "0", 1) == 1;
}

bool CNetLinkManager::GetIPv6ConfValue(const CString& rstrDevice, const CString& rstrSwitch, bool& rbOn) const
{
    CFile file;
    char cValue = '0';
    const bool bRead = JxSucceeded(file.Open(GetConfPath(rstrDevice, rstrSwitch).CStr(), CFile::eREAD_ONLY, 0644)) &&
                       file.Read(&cValue, 1) == 1;
    // After a failed read the output is off, never a leftover of the caller.
    rbOn = bRead && cValue == '1';
    return bRead;
}

void CNetLinkManager::SendRouterSolicitation(int nIfIndex) const
{
    // A raw socket needs the right CAP_NET_RAW. It lives for this one message.
    const int nSocket = socket(AF_INET6, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMPV6);
    if (!JX_ASSERT_ERRNO(nSocket != -1, errno))
    {
        return;
    }
    const int nHopLimit = 255; // Others are ignored as coming from outside the link.
    setsockopt(nSocket, IPPROTO_IPV6, IPV6_MULTICAST_HOPS, &nHopLimit, sizeof nHopLimit);
    // All other fields stay zero. The checksum too: for raw ICMPv6 sockets the kernel fills it in.
    nd_router_solicit message = {};
    message.nd_rs_type = ND_ROUTER_SOLICIT;
    CSocketAddr allRouters("ff02::2");
    // ff02::2, all routers, exists on every link; the scope says which link is meant.
    allRouters.SetScopeId(static_cast<uint32_t>(nIfIndex));
    // An error of -1 turns into the greatest unsigned value in this comparison and so differs from
    // the size as well.
    if (sendto(nSocket, &message, sizeof message, 0, allRouters.GetSockAddr(), allRouters.GetSockAddrLength()) !=
        sizeof message)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "CNetLinkManager::SendRouterSolicitation error in sendto Error=%d:%s",
                 errno, std::strerror(errno));
    }
    close(nSocket);
}

} // namespace JxTech
