#pragma once

#include "Basic/JxStringFormat.h"
#include "Cap/CString.h"

#include <netinet/in.h>
#include <span>

namespace JxTech
{

// An IPv4 or IPv6 address with its port and, for IPv6, the scope (the interface of a link-local address).
//
// A plain value of 28 bytes, cheap to copy and to marshal, always in the form that the kernel reads and writes.
// Names are not looked up here: texts are numeric.
class CSocketAddr
{
public:
    enum EAddressFamily : uint32_t
    {
        eINET = 0,
        eINET6 = 1
    };

    enum EStandardAddress : uint32_t
    {
        eINET_ANY = 0,
        eINET_BROADCAST = 1,
        eINET_LOOPBACK = 2,
        eINET_NONE = 3, // The same bytes as the broadcast address.
        eINET6_ANY = 4,
        eINET6_LOOPBACK = 5
    };

    // As the base of an IPv4 text: each part tells its own ("0x" hexadecimal, "0" octal, else decimal).
    static constexpr EJxBase eBASE_BY_PREFIX{0};

    CSocketAddr() : CSocketAddr(eINET_ANY) {}
    // What is unusable here becomes the IPv4 any address, with the port.
    explicit CSocketAddr(EStandardAddress eAddress, uint16_t uPort = 0);
    explicit CSocketAddr(const char* pszAddress, uint16_t uPort = 0, EJxBase eBase = eBASE_BY_PREFIX,
                         bool bFullIpv4 = false);
    CSocketAddr(const uint8_t* puAddress, unsigned uSize, EAddressFamily eFamily, uint16_t uPort = 0);

    static const CSocketAddr& InetAnyAddress();
    static const CSocketAddr& InetBroadcastAddress();
    static const CSocketAddr& Inet6AnyAddress();
    // The any address of a family, with port 0.
    static const CSocketAddr& AnyAddress(EAddressFamily eFamily);

    // In all of these port 0 keeps the port; a failure keeps the address.
    //
    // A text with a ':' is IPv6, where "%" and a zone may follow. IPv4 may be written in one to four parts
    // ("10.1" is 10.0.0.1) unless bFullIpv4 asks for all four.
    JxResult SetAddress(const char* pszAddress, uint16_t uPort = 0, EJxBase eBase = eBASE_BY_PREFIX,
                        bool bFullIpv4 = false);
    JxResult SetAddress(const uint8_t* puAddress, unsigned uSize, EAddressFamily eFamily, uint16_t uPort = 0);
    JxResult SetAddress(EStandardAddress eAddress, uint16_t uPort = 0);

    void SetPort(uint16_t uPort) { m_inet.sin_port = htons(uPort); }
    JxResult SetScopeId(uint32_t uScopeId); // Refused for IPv4.
    void Reset() { *this = CSocketAddr(); }

    EAddressFamily GetAddressFamily() const { return m_inet.sin_family == AF_INET6 ? eINET6 : eINET; }
    uint16_t GetPort() const { return ntohs(m_inet.sin_port); }
    uint32_t GetScopeId() const { return GetAddressFamily() == eINET6 ? m_inet6.sin6_scope_id : 0; }

    // The address without its port: 4 or 16 bytes in network order.
    std::span<const uint8_t> GetBytes() const;
    JxResult GetAddress(unsigned uCapacity, uint8_t* puAddress, unsigned* puSize) const;
    // As text; with the zone, link-local and site-local addresses end in "%" and their interface.
    CString GetAddress(bool bWithZone) const;
    JxResult GetAddress(CString& rstrAddress, bool bWithZone) const;

    // For the socket calls. What the kernel writes there (it has room for every address) is the new address.
    sockaddr* GetSockAddr() { return &m_any; }
    const sockaddr* GetSockAddr() const { return &m_any; }
    socklen_t GetSockAddrLength() const { return GetAddressFamily() == eINET6 ? sizeof m_inet6 : sizeof m_inet; }
    static constexpr socklen_t uSOCK_ADDR_CAPACITY = sizeof(sockaddr_in6);

    bool IsEqualAddress(const CSocketAddr& rOther) const; // Whatever the ports and scopes.
    bool IsEqualPort(const CSocketAddr& rOther) const { return m_inet.sin_port == rOther.m_inet.sin_port; }
    bool IsValidAddress() const; // Neither an any address nor 255.255.255.255.
    bool IsInet6AddressGlobal() const;
    // Both IPv6, and both global, both link-local or both site-local.
    bool IsEqualScope(const CSocketAddr& rOther) const;

    friend bool operator==(const CSocketAddr& rA, const CSocketAddr& rB)
    {
        return rA.IsEqualAddress(rB) && rA.IsEqualPort(rB) && rA.GetScopeId() == rB.GetScopeId();
    }
    // An order for maps: family, address, port, scope.
    friend bool operator<(const CSocketAddr& rA, const CSocketAddr& rB);

private:
    void SetBytes(const uint8_t* puAddress, EAddressFamily eFamily);
    JxResult ParseInet6(const char* pszAddress);

    union // The family and the port stand at the same place in all of them.
    {
        sockaddr m_any;
        sockaddr_in m_inet;
        sockaddr_in6 m_inet6;
    };
};

} // namespace JxTech
