/*
 * Speaks netlink to the kernel's connection tracking, to enter TCP connections that are already
 * open and to delete tracked ones that a predicate picks. Requests grow from the inside out as
 * byte strings: values become attributes, attributes are nested, and Send puts the two headers in
 * front. Replies are taken apart the other way round by FindAttribute, whose views point into the
 * received message and are valid no longer than it is. TrackOpenConnections feeds on the lists in
 * /proc, ForgetConnections on a dump from the kernel, and neither reads an answer to a creation or
 * a deletion.
 */
#include "cp_NatFw/OpenConnections.h"

#include "NetLink/CKernelNetLink.h"
#include "NetLink/CNetLinkManager.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>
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
constexpr char cMARK_OF_REQUESTS = 2;             // A rule of the packet filter sets it.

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
    // The lists print each word of an address as the host's own number, so storing that number
    // restores the network's order: on a little-endian machine 0A00A8C0 becomes the bytes of
    // 192.168.0.10. In a line of IPv6 the ninth character is a digit, not a colon, so the first
    // form fails and the second one overwrites what it left.
    const bool bInet =
        sscanf(pszText, "%8x:%hx", &puWords[3], &uPort) == 2 ||
        (sscanf(pszText, "%8x%8x%8x%8x:%hx", puWords, puWords + 1, puWords + 2, puWords + 3, &uPort) == 5 &&
         IN6_IS_ADDR_V4MAPPED(&address));
    // The port is printed as a plain number, unlike the address, and must be turned: 13C4 is 5060.
    return bInet ? std::optional(SEnd{puWords[3], htons(uPort)}) : std::nullopt;
}

std::string ToBytes(const auto& rValue)
{
    return std::string(reinterpret_cast<const char*>(&rValue), sizeof rValue);
}

std::string Attribute(uint16_t uType, const std::string& rstrValue)
{
    // The length counts the header and the value but not the padding: a port of 2 bytes gives 6,
    // and the attribute takes up 8.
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
        // A length of 0 would never move the loop forward.
        if (header.nla_len < sizeof header)
        {
            break;
        }
        // The mask takes off the flags for nesting and byte order, which share the field with the
        // type.
        if ((header.nla_type & NLA_TYPE_MASK) == uType)
        {
            return attributes.substr(sizeof header, header.nla_len - sizeof header);
        }
        // The last attribute may come without its padding, and a prefix longer than the view must
        // not be removed.
        attributes.remove_prefix(std::min<size_t>(NLA_ALIGN(header.nla_len), attributes.size()));
    }
    return {};
}

// One end of a direction. The port is 0 where the protocol has none.
CSocketAddr FindEnd(std::string_view direction, uint16_t uAddress, uint16_t uPort)
{
    const std::string_view address = FindAttribute(FindAttribute(direction, CTA_TUPLE_IP), uAddress);
    const std::string_view port = FindAttribute(FindAttribute(direction, CTA_TUPLE_PROTO), uPort);
    const auto getByte = [&](size_t u) { return static_cast<uint8_t>(port[u]); };
    return CSocketAddr(reinterpret_cast<const uint8_t*>(address.data()), address.size(), CSocketAddr::eINET,
                       port.size() == 2 ? static_cast<uint16_t>(getByte(0) << 8 | getByte(1)) : 0);
}

SConnection ReadConnection(std::string_view attributes, const CVList<CNetLinkManager::SNetwork>& rlstNetworks)
{
    const std::string_view opening = FindAttribute(attributes, CTA_TUPLE_ORIG);
    const std::string_view answer = FindAttribute(attributes, CTA_TUPLE_REPLY);
    const std::string_view protocol = FindAttribute(FindAttribute(opening, CTA_TUPLE_PROTO), CTA_PROTO_NUM);
    const std::string_view status = FindAttribute(attributes, CTA_STATUS); // Big-endian, both.
    const std::string_view mark = FindAttribute(attributes, CTA_MARK);
    const auto isUnit = [&](const CSocketAddr& rAddress) {
        return std::ranges::any_of(
            rlstNetworks, [&](const CNetLinkManager::SNetwork& rst) { return rst.ipAddress.IsEqualAddress(rAddress); });
    };

    SConnection st;
    st.m_uProtocol = protocol.empty() ? 0 : static_cast<uint8_t>(protocol.front());
    st.m_source = FindEnd(opening, CTA_IP_V4_SRC, CTA_PROTO_SRC_PORT);
    st.m_destination = FindEnd(opening, CTA_IP_V4_DST, CTA_PROTO_DST_PORT);
    st.m_newSource = FindEnd(answer, CTA_IP_V4_DST, CTA_PROTO_DST_PORT);
    st.m_newDestination = FindEnd(answer, CTA_IP_V4_SRC, CTA_PROTO_SRC_PORT);
    st.m_bFromUnit = isUnit(st.m_source);
    st.m_bToUnit = isUnit(st.m_newDestination);
    // The lowest bits of a big-endian number are in its last byte, where the flag for a seen reply
    // is.
    st.m_bAnswered = !status.empty() && (status.back() & IPS_SEEN_REPLY) != 0;
    st.m_bHasRequests = !mark.empty() && mark.back() == cMARK_OF_REQUESTS;
    return st;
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
    // The family confines the request to IPv4, the dump as well.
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
    // Both directions have to be given; the answer is the plain reverse, since nothing is
    // translated.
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
            // The line of titles does not begin with a number, so both texts stay empty and
            // ReadEnd refuses them. The widths leave room for the closing zero in 48 bytes; an end
            // in IPv6 has 37 characters.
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

void ForgetConnections(const FIsOutdated& isOutdated)
{
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    CNetLinkManager::Instance()->GetNetworks(lstNetworks, false, AF_INET, true);
    const int nList = OpenTracker();
    // Deletions go over a socket of their own, so that an error sent back for one is not taken for
    // a part of the list.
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
            // The attributes begin behind the message header of 16 bytes and the 4 of nfgenmsg.
            const std::string_view attributes =
                std::string_view(reinterpret_cast<const char*>(&rMessage), rMessage.nlmsg_len)
                    .substr(NLMSG_SPACE(sizeof(nfgenmsg)));
            if (isOutdated(ReadConnection(attributes, lstNetworks)))
            {
                // The kernel finds the entry by its opening direction, which is sent back as it
                // was listed. A deletion that names no direction would empty the whole table.
                Send(nSocket, IPCTNL_MSG_CT_DELETE, 0,
                     Nest(CTA_TUPLE_ORIG, std::string(FindAttribute(attributes, CTA_TUPLE_ORIG))));
            }
        }
    }
    close(nList);
    close(nSocket);
}

} // namespace JxTech
