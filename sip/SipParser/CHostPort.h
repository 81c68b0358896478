#pragma once

#include "Network/CSocketAddr.h"
#include "SipParser/CStringHelper.h"

namespace JxTech
{

// host[:port] of a URI or a Via: a name, an IPv4 address or an IPv6 address in brackets.
class CHostPort
{
public:
    static constexpr uint16_t ms_uUSE_SIP_DEFAULT_DONT_OUTPUT_PORT = 0;

    CHostPort() = default;
    CHostPort(const CString& rstrHost, uint16_t uPort) : m_uPort(uPort) { SetHost(rstrHost); }

    const CString& GetHost() const { return m_strHost; }
    uint16_t GetPort() const { return m_uPort; } // 0: none given.
    void SetHost(const CString& rstrHost);       // A bare IPv6 address gets its brackets.
    void SetPort(uint16_t uPort) { m_uPort = uPort; }
    void Reset();

    // On failure the value is empty and the cursor back at the host.
    JxResult Parse(CStringHelper::EAllowLws eAllowLws, const char*& rpc);
    void Serialize(CBlob& rblob) const;

    // Names without regard to case, IPv6 addresses by value; no port differs from any port.
    bool operator==(const CHostPort& rOther) const;
    // Whether this is that numeric address; names are never resolved here, and ports not compared.
    bool IsHostEquivalent(const CSocketAddr& rAddress) const;
    // The same with the port.
    bool IsEquivalent(const CSocketAddr& rAddress) const
    {
        return m_uPort == rAddress.GetPort() && IsHostEquivalent(rAddress);
    }

    bool IsIpv4Address() const;
    bool IsIpv6Reference() const { return IsIpv6Reference(m_strHost); }
    static bool IsIpv6Reference(const CString& rstrHost);
    static JxResult Ipv6ReferenceToIpv6Address(CString& rstrHost); // Takes the brackets off.

private:
    bool IsSameHost(const CHostPort& rOther) const;

    CString m_strHost;
    uint16_t m_uPort = 0;
};

} // namespace JxTech
