#pragma once

#include "Cap/CString.h"
#include "Network/CSocketAddr.h"

#include <iterator>
#include <linux/rtnetlink.h>
#include <span>
#include <vector>

namespace JxTech
{

// Messages of the kernel, to be walked over.
class CNetlinkMessages
{
public:
    class CIterator
    {
    public:
        explicit CIterator(std::span<const uint8_t> bytes)
            : m_pMessage(reinterpret_cast<const nlmsghdr*>(bytes.data())), m_nRemaining(static_cast<int>(bytes.size()))
        {
        }

        const nlmsghdr& operator*() const { return *m_pMessage; }
        CIterator& operator++()
        {
            m_pMessage = NLMSG_NEXT(m_pMessage, m_nRemaining);
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return !NLMSG_OK(m_pMessage, m_nRemaining); }

    private:
        const nlmsghdr* m_pMessage;
        int m_nRemaining;
    };

    CIterator begin() const { return CIterator(m_vecuBytes); }
    std::default_sentinel_t end() const { return {}; }
    bool IsEmpty() const { return begin() == end(); }

    // Appends the next datagram; what does not come from the kernel is left out. False when the socket failed.
    bool Receive(int nSocket, int nFlags = 0);
    // Receives the answer to a request for things that the kernel describes in messages of this type. 0, or the error
    // number that the kernel gave; EINTR when things came or went meanwhile, so that others may be missing.
    int ReceiveAnswer(int nSocket, uint16_t uType);
    void Clear() { m_vecuBytes.clear(); }

private:
    std::vector<uint8_t> m_vecuBytes;
};

// Asks the kernel for its links, addresses, routes and queueing disciplines, and changes them.
//
// Each request has a socket of its own and waits for the answer, so any thread may call at any time. Changes answer
// whether the kernel made them. Families are the kernel's numbers, AF_INET and AF_INET6.
class CKernelNetLink
{
public:
    // All of them; nothing when the kernel refused, which is traced under the name of the operation that asks. Family
    // AF_UNSPEC is IPv4, then IPv6.
    static CNetlinkMessages GetLinks(const char* pszOperation);
    static CNetlinkMessages GetAddresses(uint8_t uFamily, const char* pszOperation);
    static CNetlinkMessages GetRoutes(uint8_t uFamily, const char* pszOperation);
    static CNetlinkMessages GetTrafficClasses(const char* pszOperation);

    // One message, or none when there is no such thing.
    static CNetlinkMessages GetLink(int nIfIndex);
    static CNetlinkMessages GetLink(const CString& rstrName);
    static CNetlinkMessages GetRoute(const CSocketAddr& rDestination); // The one that packets there would take.
    static CNetlinkMessages GetTrafficClass(int nIfIndex);             // The root discipline of the link.

    // Lifetimes in seconds, for IPv6 only; null is for ever. bReplace: the address may be there already, and gets them.
    static bool AddAddress(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength, bool bReplace,
                           const uint32_t* puValidLifetime, const uint32_t* puPreferredLifetime);
    static bool DelAddress(unsigned uIfIndex, const CSocketAddr& rAddress, uint8_t uPrefixLength);

    // Of the main table. An any address as destination is the default route, interface -1 is none or any.
    static bool AddRoute(uint8_t uFamily, int nProtocol, const CSocketAddr& rDestination, uint8_t uPrefixLength,
                         int nIfIndex, const CSocketAddr* pGateway);
    static bool DelRoute(uint8_t uFamily, const CSocketAddr& rDestination, uint8_t uPrefixLength, int nIfIndex,
                         const CSocketAddr* pGateway = nullptr, int nProtocol = RTPROT_UNSPEC);

    // Sets the root discipline of a link; its one option is a number.
    static bool AddTrafficClass(int nIfIndex, const CString& rstrKind, uint32_t uRate);
    static bool DelTrafficClass(int nIfIndex);

    // AF_INET or AF_INET6.
    static uint8_t GetAddressFamily(const CSocketAddr& rAddress)
    {
        return static_cast<uint8_t>(rAddress.GetSockAddr()->sa_family);
    }

    // A socket that hears the events of the given groups (RTMGRP_...); -1 on failure. The caller closes it.
    static int OpenNetlinkSocket(uint32_t uGroups);

    // What stands in front of a message's attributes: ifinfomsg, ifaddrmsg, rtmsg or tcmsg.
    template <typename T>
    static const T& GetBody(const nlmsghdr& rMessage)
    {
        return *static_cast<const T*>(NLMSG_DATA(&rMessage));
    }

    // Reads an attribute; false, and an empty value (-1 for the signed one), when the message has none.
    static bool GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, uint32_t& ruValue);
    static bool GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, int& rnValue);
    static bool GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, CString& rstrValue);
    // Link-local addresses come with the message's interface as their scope.
    static bool GetRtAttributeValue(const nlmsghdr& rMessage, int nAttribute, CSocketAddr& rAddress);
    // The attribute as it is; empty when there is none.
    static std::span<const uint8_t> GetRtAttribute(const nlmsghdr& rMessage, int nAttribute);

    // Who made a route: "Static", "DHCP" ...
    static const char* GetProtocolTypeString(int nProtocol);
};

} // namespace JxTech
