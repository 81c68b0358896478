/*
 * Receives and checks IPv6 router advertisements on a raw ICMPv6 socket.
 * ListenToRouterAdvertisement asks the kernel to deliver interface and hop limit along with a
 * message; ReceiveRouterAdvertisement takes one message, fills in sender and interface, and hands
 * the bytes to ParseRouterAdvertisement only if they come from the link itself. The parser reads
 * the fixed part, then walks the options and collects the usable prefixes through ReadPrefix.
 */
#include "NetLink/RouterAdvertisement.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "NetLink/CNetworkUtils.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <cerrno>
#include <cstring>
#include <netinet/icmp6.h>
#include <sys/socket.h>

namespace JxTech
{

namespace
{

constexpr size_t uMAX_ADVERTISEMENT = 9216; // The longest packet of any link.
constexpr int nHOP_LIMIT = 255;             // Any router in between would have lowered it.
constexpr size_t uOPTION_UNIT = 8;
constexpr uint8_t uMAX_PREFIX_LENGTH = 128;

void ReadPrefix(const nd_opt_prefix_info& rOption, INetLinkEventMgr::SRouterAdvertisement& rAdvertisement)
{
    const CSocketAddr prefix(rOption.nd_opt_pi_prefix.s6_addr, sizeof(in6_addr), CSocketAddr::eINET6);
    const INetLinkEventMgr::SRouterAdvPrefixInfo stPrefix = {
        .strPrefix = prefix.GetAddress(false),
        .uPrefixLength = rOption.nd_opt_pi_prefix_len,
        .uValidLifetime = ntohl(rOption.nd_opt_pi_valid_time),
        .uPreferredLifetime = ntohl(rOption.nd_opt_pi_preferred_time),
    };
    const uint8_t uFlags = rOption.nd_opt_pi_flags_reserved;
    // The prefix must be meant for forming addresses, and its preferred lifetime must not exceed
    // the valid one: 1800 of 3600 seconds passes, 3600 of 1800 does not. A prefix that fails is
    // only traced; the rest of the message still counts.
    if ((uFlags & ND_OPT_PI_FLAG_AUTO) != 0 && !CNetworkUtils::IsLinkLocal(prefix) &&
        stPrefix.uPrefixLength <= uMAX_PREFIX_LENGTH && stPrefix.uValidLifetime >= stPrefix.uPreferredLifetime)
    {
        rAdvertisement.lstPrefixes.Append(stPrefix);
        return;
    }
    VornDiagnosticTrace(
        ePACKAGE_NETWORK, eTRACE_DEBUG,
        "Ignoring router advertisement on interface(%d) with prefix(%s/%u) resevedFlag(%x) preferred(%d) valid(%d)",
        rAdvertisement.nIfIndex, stPrefix.strPrefix.CStr(), stPrefix.uPrefixLength, uFlags,
        static_cast<int>(stPrefix.uPreferredLifetime), static_cast<int>(stPrefix.uValidLifetime));
}

bool Enable(int nSocket, int nOption)
{
    const int nOn = 1;
    return setsockopt(nSocket, IPPROTO_IPV6, nOption, &nOn, sizeof nOn) == 0;
}

} // namespace

int ListenToRouterAdvertisement()
{
    const int nSocket = socket(AF_INET6, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMPV6);
    if (!JX_ASSERT_ERRNO(nSocket != -1, errno))
    {
        return -1;
    }
    // A failure here is traced, not returned. Without the hop limit, though,
    // ReceiveRouterAdvertisement refuses the messages.
    if (!Enable(nSocket, IPV6_RECVPKTINFO) || !Enable(nSocket, IPV6_RECVHOPLIMIT))
    {
        JxTrace2(nullptr, g_stAllTracesNode,
                 "CNetLinkManager::ListenToRouterAdvertisement setsockopt(IPV6_RECVPKTINFO): %s", std::strerror(errno));
    }
    icmp6_filter filter;
    // Block first, then pass: the other way round the advertisements would be blocked too.
    ICMP6_FILTER_SETBLOCKALL(&filter);
    ICMP6_FILTER_SETPASS(ND_ROUTER_ADVERT, &filter);
    setsockopt(nSocket, IPPROTO_ICMPV6, ICMP6_FILTER, &filter, sizeof filter);
    return nSocket;
}

// rAdvertisement should come in fresh: prefixes are appended to its list, and routerAddr is
// written only for a default router. On false it may be partly filled.
bool ReceiveRouterAdvertisement(int nSocket, INetLinkEventMgr::SRouterAdvertisement& rAdvertisement)
{
    uint8_t auMessage[uMAX_ADVERTISEMENT];
    alignas(cmsghdr) uint8_t auControl[256];
    iovec data = {auMessage, sizeof auMessage};
    msghdr header = {};
    header.msg_name = rAdvertisement.senderAddr.GetSockAddr();
    header.msg_namelen = CSocketAddr::uSOCK_ADDR_CAPACITY;
    header.msg_iov = &data;
    header.msg_iovlen = 1;
    header.msg_control = auControl;
    header.msg_controllen = sizeof auControl;
    // This does not block: with nothing waiting, recvmsg fails and the result is false.
    const ssize_t nSize = recvmsg(nSocket, &header, MSG_DONTWAIT);
    if (nSize < 0)
    {
        return false;
    }

    // Stays 0, and so fails the test below, if the kernel sends no hop limit along.
    int nHopLimit = 0;
    for (cmsghdr* p = CMSG_FIRSTHDR(&header); p != nullptr; p = CMSG_NXTHDR(&header, p))
    {
        if (p->cmsg_level == IPPROTO_IPV6 && p->cmsg_type == IPV6_HOPLIMIT)
        {
            std::memcpy(&nHopLimit, CMSG_DATA(p), sizeof nHopLimit);
        }
        else if (p->cmsg_level == IPPROTO_IPV6 && p->cmsg_type == IPV6_PKTINFO)
        {
            in6_pktinfo info;
            std::memcpy(&info, CMSG_DATA(p), sizeof info);
            rAdvertisement.nIfIndex = static_cast<int>(info.ipi6_ifindex);
        }
    }
    return nHopLimit == nHOP_LIMIT && CNetworkUtils::IsLinkLocal(rAdvertisement.senderAddr) &&
           ParseRouterAdvertisement({auMessage, static_cast<size_t>(nSize)}, rAdvertisement);
}

bool ParseRouterAdvertisement(std::span<const uint8_t> message, INetLinkEventMgr::SRouterAdvertisement& rAdvertisement)
{
    nd_router_advert fixed;
    if (message.size() < sizeof fixed)
    {
        return false;
    }
    std::memcpy(&fixed, message.data(), sizeof fixed);
    if (fixed.nd_ra_type != ND_ROUTER_ADVERT || fixed.nd_ra_code != 0)
    {
        return false;
    }
    rAdvertisement.bManaged = (fixed.nd_ra_flags_reserved & ND_RA_FLAG_MANAGED) != 0;
    rAdvertisement.bOtherConfig = (fixed.nd_ra_flags_reserved & ND_RA_FLAG_OTHER) != 0;
    rAdvertisement.uRouterLifetime = ntohs(fixed.nd_ra_router_lifetime);
    if (rAdvertisement.uRouterLifetime != 0)
    {
        rAdvertisement.routerAddr = rAdvertisement.senderAddr;
    }

    for (std::span<const uint8_t> options = message.subspan(sizeof fixed); !options.empty();)
    {
        const size_t uSize = options.size() >= 2 ? options[1] * uOPTION_UNIT : 0;
        // A length of 0 would keep the loop on the spot for ever, and one beyond the end would
        // leave the message. A single left-over byte counts as length 0.
        if (uSize == 0 || uSize > options.size())
        {
            return false;
        }
        nd_opt_prefix_info prefix;
        // Other options, and prefix options that are not 32 bytes long (length field 4), are
        // stepped over without failing the message.
        if (options[0] == ND_OPT_PREFIX_INFORMATION && uSize == sizeof prefix)
        {
            std::memcpy(&prefix, options.data(), sizeof prefix);
            ReadPrefix(prefix, rAdvertisement);
        }
        options = options.subspan(uSize);
    }
    return true;
}

} // namespace JxTech
