/*
 * Holds a host and port as a plain value that can be compared and marshalled. Nothing is resolved
 * or checked here.
 */
#pragma once

#include "Cap/CMarshaler.h"
#include "Cap/CString.h"

namespace JxTech
{

// A server as it is configured: host name or address, and port (0: none).
class CFqdn
{
public:
    CFqdn() = default;
    CFqdn(const CString& rstrHost, uint16_t uPort) : m_strHost(rstrHost), m_uPort(uPort) {}

    const CString& GetHost() const { return m_strHost; }
    uint16_t GetPort() const { return m_uPort; }
    void SetHost(const CString& rstrHost) { m_strHost = rstrHost; }
    void SetPort(uint16_t uPort) { m_uPort = uPort; }
    // The host alone decides: an empty host with port 5060 is still empty.
    bool IsEmpty() const { return m_strHost.IsEmpty(); }

    // The port counts too, so the same host with port 0 and with port 5060 differs.
    bool operator==(const CFqdn& rOther) const { return m_uPort == rOther.m_uPort && m_strHost == rOther.m_strHost; }

private:
    CString m_strHost;
    uint16_t m_uPort = 0;

    // Host first, then port: operator>> must read in the same order.
    friend CMarshaler& operator<<(CMarshaler& rMarshaler, const CFqdn& rFqdn)
    {
        return rMarshaler << rFqdn.m_strHost << rFqdn.m_uPort;
    }
    friend CMarshaler& operator>>(CMarshaler& rMarshaler, CFqdn& rFqdn)
    {
        return rMarshaler >> rFqdn.m_strHost >> rFqdn.m_uPort;
    }
};

} // namespace JxTech
