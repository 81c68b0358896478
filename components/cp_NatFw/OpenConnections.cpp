#include "cp_NatFw/OpenConnections.h"

#include "NetLink/CKernelNetLink.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <linux/netfilter/nf_conntrack_common.h>
#include <linux/netfilter/nf_conntrack_tcp.h>
#include <linux/netfilter/nfnetlink.h>
#include <linux/netfilter/nfnetlink_conntrack.h>
#include <linux/netlink.h>
#include <optional>
#include <string>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr uint32_t uLIFETIME_SEC = 5 * 24 * 3600; // What the kernel gives a silent connection.

struct SEnd
{
    uint32_t m_uAddress; // Both in the network's order.
    uint16_t m_uPort;
};

// "0A00A8C0:13C4"; a socket of IPv6 has four words of address.
std::optional<SEnd> ReadEnd(const char* pszText)
{
    in6_addr address{};
    uint32_t* const puWords = address.s6_addr32;
    uint16_t uPort = 0;
    const bool bInet =
        sscanf(pszText, "%8x:%hx", &puWords[3], &uPort) == 2 ||
        (sscanf(pszText, "%8x%8x%8x%8x:%hx", puWords, puWords + 1, puWords + 2, puWords + 3, &uPort) == 5 &&
         IN6_IS_ADDR_V4MAPPED(&address));
    return bInet ? std::optional(SEnd{puWords[3], htons(uPort)}) : std::nullopt;
}

std::string ToBytes(const auto& rValue)
{
    return std::string(reinterpret_cast<const char*>(&rValue), sizeof rValue);
}

std::string Attribute(uint16_t uType, const std::string& rstrValue)
{
    std::string strAttribute = ToBytes(nlattr{static_cast<uint16_t>(NLA_HDRLEN + rstrValue.size()), uType}) + rstrValue;
    strAttribute.resize(NLA_ALIGN(strAttribute.size()));
    return strAttribute;
}

std::string Nest(uint16_t uType, const std::string& rstrAttributes)
{
    return Attribute(uType | NLA_F_NESTED, rstrAttributes);
}

// Its value; empty when there is none.
std::string_view FindAttribute(std::string_view attributes, uint16_t uType)
{
    for (nlattr header; attributes.size() >= sizeof header;)
    {
        std::memcpy(&header, attributes.data(), sizeof header);
        if (header.nla_len < sizeof header)
        {
            break;
        }
        if ((header.nla_type & NLA_TYPE_MASK) == uType)
        {
            return attributes.substr(sizeof header, header.nla_len - sizeof header);
        }
        attributes.remove_prefix(std::min<size_t>(NLA_ALIGN(header.nla_len), attributes.size()));
    }
    return {};
}

CSocketAddr FindAddress(std::string_view connection, uint16_t uDirection, uint16_t uEnd)
{
    const std::string_view bytes =
        FindAttribute(FindAttribute(FindAttribute(connection, uDirection), CTA_TUPLE_IP), uEnd);
    return CSocketAddr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), CSocketAddr::eINET);
}

bool IsUnansweredUdp(std::string_view connection)
{
    const std::string_view protocol = FindAttribute(FindAttribute(connection, CTA_TUPLE_ORIG), CTA_TUPLE_PROTO);
    const std::string_view status = FindAttribute(connection, CTA_STATUS); // Big-endian.
    return FindAttribute(protocol, CTA_PROTO_NUM) == ToBytes(uint8_t{IPPROTO_UDP}) && !status.empty() &&
           (status.back() & IPS_SEEN_REPLY) == 0;
}

int OpenTracker()
{
    return socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_NETFILTER);
}

constexpr uint16_t ToType(cntl_msg_types eMessage)
{
    return static_cast<uint16_t>(NFNL_SUBSYS_CTNETLINK << 8 | eMessage);
}

bool Send(int nSocket, cntl_msg_types eMessage, uint16_t uFlags, const std::string& rstrAttributes)
{
    const std::string strBody = ToBytes(nfgenmsg{AF_INET, NFNETLINK_V0, 0}) + rstrAttributes;
    const nlmsghdr header{static_cast<uint32_t>(NLMSG_LENGTH(strBody.size())), ToType(eMessage),
                          static_cast<uint16_t>(NLM_F_REQUEST | uFlags), 0, 0};
    const std::string strRequest = ToBytes(header) + strBody;
    return send(nSocket, strRequest.data(), strRequest.size(), MSG_DONTWAIT) > 0;
}

std::string Direction(uint16_t uType, const SEnd& rstFrom, const SEnd& rstTo)
{
    const std::string strAddresses =
        Attribute(CTA_IP_V4_SRC, ToBytes(rstFrom.m_uAddress)) + Attribute(CTA_IP_V4_DST, ToBytes(rstTo.m_uAddress));
    const std::string strPorts = Attribute(CTA_PROTO_NUM, ToBytes(uint8_t{IPPROTO_TCP})) +
                                 Attribute(CTA_PROTO_SRC_PORT, ToBytes(rstFrom.m_uPort)) +
                                 Attribute(CTA_PROTO_DST_PORT, ToBytes(rstTo.m_uPort));
    return Nest(uType, Nest(CTA_TUPLE_IP, strAddresses) + Nest(CTA_TUPLE_PROTO, strPorts));
}

// As if the unit had opened it: what comes in is an answer. One that the kernel knows stays as it is.
std::string DescribeConnection(const SEnd& rstLocal, const SEnd& rstRemote)
{
    // Nobody has seen the sizes of its windows.
    const std::string strAnyWindow = ToBytes(nf_ct_tcp_flags{IP_CT_TCP_FLAG_BE_LIBERAL, IP_CT_TCP_FLAG_BE_LIBERAL});
    const std::string strState = Attribute(CTA_PROTOINFO_TCP_STATE, ToBytes(uint8_t{TCP_CONNTRACK_ESTABLISHED})) +
                                 Attribute(CTA_PROTOINFO_TCP_FLAGS_ORIGINAL, strAnyWindow) +
                                 Attribute(CTA_PROTOINFO_TCP_FLAGS_REPLY, strAnyWindow);
    return Direction(CTA_TUPLE_ORIG, rstLocal, rstRemote) + Direction(CTA_TUPLE_REPLY, rstRemote, rstLocal) +
           Attribute(CTA_TIMEOUT, ToBytes(htonl(uLIFETIME_SEC))) +
           Nest(CTA_PROTOINFO, Nest(CTA_PROTOINFO_TCP, strState));
}

} // namespace

void TrackOpenConnections()
{
    const int nSocket = OpenTracker();
    if (nSocket < 0)
    {
        return;
    }
    for (const char* const pszList : {"/proc/net/tcp", "/proc/net/tcp6"})
    {
        std::ifstream list(pszList);
        for (std::string strLine; std::getline(list, strLine);)
        {
            char szLocal[48] = "";
            char szRemote[48] = "";
            unsigned uState = 0;
            sscanf(strLine.c_str(), "%*u: %47s %47s %x", szLocal, szRemote, &uState);
            const std::optional<SEnd> stLocal = ReadEnd(szLocal);
            const std::optional<SEnd> stRemote = ReadEnd(szRemote);
            if (uState == TCP_ESTABLISHED && stLocal && stRemote)
            {
                Send(nSocket, IPCTNL_MSG_CT_NEW, NLM_F_CREATE | NLM_F_EXCL, DescribeConnection(*stLocal, *stRemote));
            }
        }
    }
    close(nSocket);
}

void ForgetTranslationsBut(const std::set<CSocketAddr>& rsetAddresses)
{
    const int nList = OpenTracker();
    const int nSocket = OpenTracker();
    // Part by part: in a flood the kernel follows more connections than the unit has memory to list.
    CNetlinkMessages part;
    bool bMore = Send(nList, IPCTNL_MSG_CT_GET, NLM_F_DUMP, {});
    for (; bMore && part.Receive(nList); part.Clear())
    {
        for (const nlmsghdr& rMessage : part)
        {
            bMore = rMessage.nlmsg_type == ToType(IPCTNL_MSG_CT_NEW); // Or else that was all, or an error.
            if (!bMore)
            {
                break;
            }
            const std::string_view connection =
                std::string_view(reinterpret_cast<const char*>(&rMessage), rMessage.nlmsg_len)
                    .substr(NLMSG_SPACE(sizeof(nfgenmsg)));
            const CSocketAddr answered = FindAddress(connection, CTA_TUPLE_REPLY, CTA_IP_V4_DST);
            const bool bTranslated = answered != FindAddress(connection, CTA_TUPLE_ORIG, CTA_IP_V4_SRC);
            if ((bTranslated || IsUnansweredUdp(connection)) && !rsetAddresses.contains(answered))
            {
                Send(nSocket, IPCTNL_MSG_CT_DELETE, 0,
                     Nest(CTA_TUPLE_ORIG, std::string(FindAttribute(connection, CTA_TUPLE_ORIG))));
            }
        }
    }
    close(nList);
    close(nSocket);
}

} // namespace JxTech
