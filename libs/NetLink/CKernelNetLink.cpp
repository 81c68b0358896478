#include "NetLink/CKernelNetLink.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "NetLink/CNetworkUtils.h"

#include <cerrno>
#include <cstring>
#include <linux/if_addr.h>
#include <linux/pkt_sched.h>
#include <net/if.h>
#include <sys/socket.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

// The kernel never puts more into one datagram.
constexpr size_t uMAX_DATAGRAM = 32768;

// One request, on a socket that lives as long.
class CRequest
{
public:
    template <typename TBody>
    CRequest(uint16_t uType, uint16_t uFlags, const TBody& rBody) : m_uType(uType), m_uFlags(NLM_F_REQUEST | uFlags)
    {
        Append(&rBody, sizeof rBody);
    }
    ~CRequest()
    {
        if (m_nSocket >= 0)
        {
            close(m_nSocket);
        }
    }
    CRequest(const CRequest&) = delete;
    CRequest& operator=(const CRequest&) = delete;

    void AddRtAttribute(uint16_t uType, const void* pData, size_t uSize)
    {
        const rtattr header = {static_cast<uint16_t>(RTA_LENGTH(uSize)), uType};
        Append(&header, sizeof header);
        Append(pData, uSize);
    }
    void AddRtAttribute(uint16_t uType, uint32_t uValue) { AddRtAttribute(uType, &uValue, sizeof uValue); }
    void AddRtAttribute(uint16_t uType, const CSocketAddr& rAddress)
    {
        const std::span<const uint8_t> bytes = rAddress.GetBytes();
        AddRtAttribute(uType, bytes.data(), bytes.size());
    }

    // For a null operation a refusal only means that there is no such thing.
    CNetlinkMessages Ask(uint16_t uAnswerType, const char* pszOperation)
    {
        constexpr unsigned uATTEMPTS = 5; // A network that never comes to rest gives what it has.

        CNetlinkMessages messages;
        int nError = EINTR;
        for (unsigned u = 0; u < uATTEMPTS && nError == EINTR; ++u)
        {
            messages.Clear();
            nError = Send() ? messages.ReceiveAnswer(m_nSocket, uAnswerType) : ENOTCONN;
        }
        if (nError != 0 && nError != EINTR)
        {
            messages.Clear();
            if (pszOperation != nullptr)
            {
                JxTrace2(nullptr, g_stAllTracesNode, "CNetlinkManager::%s received unexpected message...",
                         pszOperation);
                JxTrace2(nullptr, g_stAllTracesNode, "    RTNETLINK error: %s", std::strerror(nError));
            }
        }
        return messages;
    }

    // One error may say that all is as wanted.
    bool Change(int nHarmlessError = 0)
    {
        CNetlinkMessages messages;
        if (!Send())
        {
            return false;
        }
        while (messages.Receive(m_nSocket))
        {
            for (const nlmsghdr& rMessage : messages)
            {
                if (rMessage.nlmsg_type == NLMSG_ERROR)
                {
                    const int nError = -CKernelNetLink::GetBody<nlmsgerr>(rMessage).error;
                    return nError == 0 || nError == nHarmlessError;
                }
            }
        }
        return false;
    }

private:
    // Each part begins at a multiple of 4.
    void Append(const void* pData, size_t uSize)
    {
        const size_t uPlace = m_vecuMessage.size();
        m_vecuMessage.resize(uPlace + NLMSG_ALIGN(uSize));
        std::memcpy(&m_vecuMessage[uPlace], pData, uSize);
    }

    bool Send()
    {
        if (m_nSocket < 0)
        {
            m_nSocket = CKernelNetLink::OpenNetlinkSocket(0);
        }
        const nlmsghdr header = {static_cast<uint32_t>(m_vecuMessage.size()), m_uType, m_uFlags, 0, 0};
        std::memcpy(m_vecuMessage.data(), &header, sizeof header);
        const bool bSent = m_nSocket >= 0 && send(m_nSocket, m_vecuMessage.data(), m_vecuMessage.size(), 0) >= 0;
        return JX_ASSERT_ERRNO(bSent, errno);
    }

    const uint16_t m_uType;
    const uint16_t m_uFlags;
    std::vector<uint8_t> m_vecuMessage = std::vector<uint8_t>(NLMSG_HDRLEN);
    int m_nSocket = -1;
};

tcmsg RootOfLink(int nIfIndex)
{
    tcmsg body = {};
    body.tcm_ifindex = nIfIndex;
    body.tcm_parent = TC_H_ROOT;
    return body;
}

ifaddrmsg AddressOfLink(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength)
{
    ifaddrmsg body = {};
    body.ifa_family = CKernelNetLink::GetAddressFamily(rAddress);
    body.ifa_prefixlen = uPrefixLength;
    body.ifa_index = uIfIndex;
    return body;
}

rtmsg RouteOfMainTable(uint8_t uFamily, uint8_t uPrefixLength)
{
    rtmsg body = {};
    body.rtm_family = uFamily;
    body.rtm_dst_len = uPrefixLength;
    body.rtm_table = RT_TABLE_MAIN;
    return body;
}

size_t GetBodySize(uint16_t uType)
{
    switch (uType)
    {
    case RTM_NEWLINK:
        return sizeof(ifinfomsg);
    case RTM_NEWADDR:
    case RTM_DELADDR:
        return sizeof(ifaddrmsg);
    case RTM_NEWROUTE:
        return sizeof(rtmsg);
    case RTM_NEWQDISC:
        return sizeof(tcmsg);
    default:
        return 0;
    }
}

// The interface that gives a link-local address its meaning.
int GetScope(const nlmsghdr& rMessage)
{
    int nIfIndex = 0;
    if (rMessage.nlmsg_type == RTM_NEWROUTE)
    {
        CKernelNetLink::GetRtAttributeValue(rMessage, RTA_OIF, nIfIndex);
        return nIfIndex;
    }
    return static_cast<int>(CKernelNetLink::GetBody<ifaddrmsg>(rMessage).ifa_index);
}

template <typename T>
bool ReadNumber(const nlmsghdr& rMessage, int nAttribute, T nMissing, T& rnValue)
{
    const std::span<const uint8_t> data = CKernelNetLink::GetRtAttribute(rMessage, nAttribute);
    if (data.size() < sizeof(T))
    {
        rnValue = nMissing;
        return false;
    }
    std::memcpy(&rnValue, data.data(), sizeof(T));
    return true;
}

} // namespace

bool CNetlinkMessages::Receive(int nSocket, int nFlags)
{
    const size_t uPlace = m_vecuBytes.size();
    m_vecuBytes.resize(uPlace + uMAX_DATAGRAM);
    sockaddr_nl sender = {};
    socklen_t uSenderSize = sizeof sender;
    ssize_t nSize;
    do
    {
        nSize = recvfrom(nSocket, &m_vecuBytes[uPlace], uMAX_DATAGRAM, nFlags, reinterpret_cast<sockaddr*>(&sender),
                         &uSenderSize);
    }
    while (nSize < 0 && errno == EINTR);

    const bool bFromKernel = nSize >= 0 && sender.nl_pid == 0;
    m_vecuBytes.resize(uPlace + (bFromKernel ? NLMSG_ALIGN(nSize) : 0));
    return nSize >= 0;
}

int CNetlinkMessages::ReceiveAnswer(int nSocket, uint16_t uType)
{
    bool bInterrupted = false;
    for (;;)
    {
        const size_t uPlace = m_vecuBytes.size();
        if (!Receive(nSocket))
        {
            return errno;
        }
        for (CIterator it(std::span<const uint8_t>(m_vecuBytes).subspan(uPlace)); it != end(); ++it)
        {
            const nlmsghdr& rMessage = *it;
            bInterrupted |= (rMessage.nlmsg_flags & NLM_F_DUMP_INTR) != 0;
            if (rMessage.nlmsg_type == NLMSG_DONE)
            {
                m_vecuBytes.resize(reinterpret_cast<const uint8_t*>(&rMessage) - m_vecuBytes.data());
                return bInterrupted ? EINTR : 0;
            }
            if (rMessage.nlmsg_type != uType)
            {
                return rMessage.nlmsg_type == NLMSG_ERROR ? -CKernelNetLink::GetBody<nlmsgerr>(rMessage).error : EPROTO;
            }
            if ((rMessage.nlmsg_flags & NLM_F_MULTI) == 0)
            {
                return 0;
            }
        }
    }
}

CNetlinkMessages CKernelNetLink::GetLinks(const char* pszOperation)
{
    return CRequest(RTM_GETLINK, NLM_F_DUMP, ifinfomsg{}).Ask(RTM_NEWLINK, pszOperation);
}

CNetlinkMessages CKernelNetLink::GetAddresses(uint8_t uFamily, const char* pszOperation)
{
    ifaddrmsg body = {};
    body.ifa_family = uFamily;
    return CRequest(RTM_GETADDR, NLM_F_DUMP, body).Ask(RTM_NEWADDR, pszOperation);
}

CNetlinkMessages CKernelNetLink::GetRoutes(uint8_t uFamily, const char* pszOperation)
{
    rtmsg body = {};
    body.rtm_family = uFamily;
    return CRequest(RTM_GETROUTE, NLM_F_DUMP, body).Ask(RTM_NEWROUTE, pszOperation);
}

CNetlinkMessages CKernelNetLink::GetTrafficClasses(const char* pszOperation)
{
    return CRequest(RTM_GETQDISC, NLM_F_DUMP, tcmsg{}).Ask(RTM_NEWQDISC, pszOperation);
}

CNetlinkMessages CKernelNetLink::GetLink(int nIfIndex)
{
    ifinfomsg body = {};
    body.ifi_index = nIfIndex;
    return CRequest(RTM_GETLINK, 0, body).Ask(RTM_NEWLINK, nullptr);
}

CNetlinkMessages CKernelNetLink::GetLink(const CString& rstrName)
{
    CRequest request(RTM_GETLINK, 0, ifinfomsg{});
    request.AddRtAttribute(IFLA_IFNAME, rstrName.CStr(), rstrName.GetSize() + 1);
    return request.Ask(RTM_NEWLINK, nullptr);
}

CNetlinkMessages CKernelNetLink::GetRoute(const CSocketAddr& rDestination)
{
    rtmsg body = {};
    body.rtm_family = GetAddressFamily(rDestination);
    body.rtm_dst_len = static_cast<uint8_t>(8 * rDestination.GetBytes().size());
    CRequest request(RTM_GETROUTE, 0, body);
    request.AddRtAttribute(RTA_DST, rDestination);
    if (CNetworkUtils::IsLinkLocal(rDestination))
    {
        request.AddRtAttribute(RTA_OIF, rDestination.GetScopeId());
    }
    return request.Ask(RTM_NEWROUTE, nullptr);
}

CNetlinkMessages CKernelNetLink::GetTrafficClass(int nIfIndex)
{
    // Without the echo the kernel only acknowledges.
    return CRequest(RTM_GETQDISC, NLM_F_ECHO, RootOfLink(nIfIndex)).Ask(RTM_NEWQDISC, nullptr);
}

bool CKernelNetLink::AddAddress(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength, bool bReplace,
                                const uint32_t* puValidLifetime, const uint32_t* puPreferredLifetime)
{
    CRequest request(RTM_NEWADDR, NLM_F_ACK | (bReplace ? NLM_F_REPLACE : NLM_F_CREATE),
                     AddressOfLink(uIfIndex, rAddress, uPrefixLength));
    request.AddRtAttribute(IFA_LOCAL, rAddress);
    request.AddRtAttribute(IFA_ADDRESS, rAddress);
    if (rAddress.GetAddressFamily() == CSocketAddr::eINET)
    {
        CSocketAddr broadcast;
        CNetworkUtils::GetNetworkAddress(rAddress, uPrefixLength, broadcast, true);
        request.AddRtAttribute(IFA_BROADCAST, broadcast);
    }
    else
    {
        constexpr uint32_t uFOREVER = 0xFFFFFFFF;
        ifa_cacheinfo lifetimes = {};
        lifetimes.ifa_prefered = puPreferredLifetime != nullptr ? *puPreferredLifetime : uFOREVER;
        lifetimes.ifa_valid = puValidLifetime != nullptr ? *puValidLifetime : uFOREVER;
        request.AddRtAttribute(IFA_CACHEINFO, &lifetimes, sizeof lifetimes);
    }
    return request.Change();
}

bool CKernelNetLink::DelAddress(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength)
{
    CRequest request(RTM_DELADDR, NLM_F_ACK, AddressOfLink(uIfIndex, rAddress, uPrefixLength));
    request.AddRtAttribute(IFA_LOCAL, rAddress);
    request.AddRtAttribute(IFA_ADDRESS, rAddress);
    return request.Change();
}

bool CKernelNetLink::AddRoute(uint8_t uFamily, int nProtocol, const CSocketAddr& rDestination, uint8_t uPrefixLength,
                              int nIfIndex, const CSocketAddr* pGateway)
{
    const bool bHasDestination = rDestination.IsValidAddress();
    rtmsg body = RouteOfMainTable(uFamily, bHasDestination ? uPrefixLength : 0);
    body.rtm_protocol = static_cast<uint8_t>(nProtocol);
    body.rtm_type = RTN_UNICAST;
    body.rtm_scope = uFamily == AF_INET && nIfIndex != -1 && pGateway == nullptr ? RT_SCOPE_LINK : RT_SCOPE_UNIVERSE;
    CRequest request(RTM_NEWROUTE, NLM_F_ACK | NLM_F_CREATE, body);
    if (pGateway != nullptr && pGateway->IsValidAddress())
    {
        request.AddRtAttribute(RTA_GATEWAY, *pGateway);
    }
    if (bHasDestination)
    {
        request.AddRtAttribute(RTA_DST, rDestination);
    }
    if (nIfIndex != -1)
    {
        request.AddRtAttribute(RTA_OIF, static_cast<uint32_t>(nIfIndex));
    }
    return request.Change(EEXIST); // It stands there already, the same in everything.
}

bool CKernelNetLink::DelRoute(uint8_t uFamily, const CSocketAddr& rDestination, uint8_t uPrefixLength, int nIfIndex,
                              const CSocketAddr* pGateway, int nProtocol)
{
    rtmsg body = RouteOfMainTable(uFamily, uPrefixLength);
    body.rtm_protocol = static_cast<uint8_t>(nProtocol);
    // Any scope, but default routes without a gateway belong to other programs.
    body.rtm_scope = uPrefixLength != 0 ? RT_SCOPE_NOWHERE : RT_SCOPE_UNIVERSE;
    CRequest request(RTM_DELROUTE, NLM_F_ACK, body);
    if (pGateway != nullptr && pGateway->IsValidAddress())
    {
        request.AddRtAttribute(RTA_GATEWAY, *pGateway);
    }
    if (uPrefixLength != 0)
    {
        request.AddRtAttribute(RTA_DST, rDestination);
    }
    if (nIfIndex != -1)
    {
        request.AddRtAttribute(RTA_OIF, static_cast<uint32_t>(nIfIndex));
    }
    return request.Change();
}

bool CKernelNetLink::AddTrafficClass(int nIfIndex, const CString& rstrKind, uint32_t uRate)
{
    if (rstrKind.GetSize() >= IFNAMSIZ)
    {
        return false;
    }
    CRequest request(RTM_NEWQDISC, NLM_F_ACK | NLM_F_CREATE | NLM_F_REPLACE, RootOfLink(nIfIndex));
    request.AddRtAttribute(TCA_KIND, rstrKind.CStr(), rstrKind.GetSize() + 1);
    request.AddRtAttribute(TCA_OPTIONS, uRate);
    return request.Change();
}

bool CKernelNetLink::DelTrafficClass(int nIfIndex)
{
    return CRequest(RTM_DELQDISC, NLM_F_ACK, RootOfLink(nIfIndex)).Change();
}

int CKernelNetLink::OpenNetlinkSocket(uint32_t uGroups)
{
    const int nSocket = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE);
    if (!JX_ASSERT_ERRNO(nSocket >= 0, errno))
    {
        return -1;
    }
    sockaddr_nl address = {};
    address.nl_family = AF_NETLINK;
    address.nl_groups = uGroups;
    if (!JX_ASSERT_ERRNO(bind(nSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0, errno))
    {
        close(nSocket);
        return -1;
    }
    return nSocket;
}

bool CKernelNetLink::GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, uint32_t& ruValue)
{
    return ReadNumber<uint32_t>(rMessage, nAttribute, 0, ruValue);
}

bool CKernelNetLink::GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, int& rnValue)
{
    return ReadNumber<int>(rMessage, nAttribute, -1, rnValue);
}

bool CKernelNetLink::GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, CString& rstrValue)
{
    const std::span<const uint8_t> data = GetRtAttribute(rMessage, nAttribute);
    const auto* const pszText = reinterpret_cast<const char*>(data.data());
    rstrValue.Assign({pszText, strnlen(pszText, data.size())});
    return !data.empty();
}

bool CKernelNetLink::GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, CSocketAddr& rAddress)
{
    const std::span<const uint8_t> data = GetRtAttribute(rMessage, nAttribute);
    rAddress.Reset();
    const CSocketAddr::EAddressFamily eFamily =
        data.size() == sizeof(in6_addr) ? CSocketAddr::eINET6 : CSocketAddr::eINET;
    if (data.empty() || JxFailed(rAddress.SetAddress(data.data(), static_cast<unsigned>(data.size()), eFamily)))
    {
        return false;
    }
    if (CNetworkUtils::IsLinkLocal(rAddress))
    {
        rAddress.SetScopeId(static_cast<uint32_t>(GetScope(rMessage)));
    }
    return true;
}

std::span<const uint8_t> CKernelNetLink::GetRtAttribute(const nlmsghdr& rMessage, int nAttribute)
{
    const size_t uBodySize = GetBodySize(rMessage.nlmsg_type);
    if (uBodySize == 0)
    {
        return {};
    }
    const auto* pAttribute =
        reinterpret_cast<const rtattr*>(reinterpret_cast<const uint8_t*>(&rMessage) + NLMSG_SPACE(uBodySize));
    int nRemaining = static_cast<int>(rMessage.nlmsg_len) - static_cast<int>(NLMSG_SPACE(uBodySize));
    for (; RTA_OK(pAttribute, nRemaining); pAttribute = RTA_NEXT(pAttribute, nRemaining))
    {
        if ((pAttribute->rta_type & NLA_TYPE_MASK) == nAttribute)
        {
            return {static_cast<const uint8_t*>(RTA_DATA(pAttribute)), RTA_PAYLOAD(pAttribute)};
        }
    }
    return {};
}

const char* CKernelNetLink::GetProtocolTypeString(int nProtocol)
{
    static constexpr struct
    {
        int m_nProtocol;
        const char* m_pszName;
    } astPROTOCOLS[] = {
        {RTPROT_UNSPEC, "Unspecified"},
        {RTPROT_REDIRECT, "ICMP redirects"},
        {RTPROT_KERNEL, "Kernel"},
        {RTPROT_BOOT, "Boot"},
        {RTPROT_STATIC, "Static"},
        {RTPROT_GATED, "GateD"},
        {RTPROT_RA, "RDISC/ND router advertisements"},
        {RTPROT_MRT, "Merit MRT"},
        {RTPROT_ZEBRA, "Zebra"},
        {RTPROT_BIRD, "BIRD"},
        {RTPROT_DNROUTED, "DECnet"},
        {RTPROT_XORP, "XORP"},
        {RTPROT_NTK, "Netsukuku"},
        {RTPROT_DHCP, "DHCP"},
    };
    for (const auto& rst : astPROTOCOLS)
    {
        if (rst.m_nProtocol == nProtocol)
        {
            return rst.m_pszName;
        }
    }
    return "Other";
}

} // namespace JxTech
