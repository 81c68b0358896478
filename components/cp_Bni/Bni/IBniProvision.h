#pragma once

#include "Bni/Networks.h"
#include "Daemons/CDhcpClient.h"
#include "Daemons/CPppDaemon.h"

namespace JxTech
{

// The settings of "Bni" for its service and the machines, and what they give its status table.
class IBniProvision
{
public:
    // Of one network interface. One that has no row is static, disabled, and has zeros and empty texts.
    virtual CString GetNetworkLinkName(const CString& rstrName) const = 0; // The configured link.
    virtual EConnType GetConnectionType(const CString& rstrName) const = 0;
    virtual SPrefixedAddress GetStaticIpAddr(const CString& rstrName) const = 0;
    virtual CString GetStaticDefaultRouter(const CString& rstrName) const = 0; // For IPv6 with the scope of the link.
    virtual bool IsNetworkActivated(const CString& rstrName) const = 0;
    virtual uint32_t GetNetworkPriority(const CString& rstrName) const = 0;

    virtual CDhcpClient::EIdentifier GetDhcpClientIdentifierPresentation() const = 0;
    virtual bool IsDhcpClientClasslessStaticRouteRequested() const = 0;
    virtual bool IsDhcpClientDuplicateIpAddressDetectionEnabled() const = 0;

    virtual CString GetPppServiceName() const = 0;
    virtual CString GetPppIdentity() const = 0;
    virtual CString GetPppSecret() const = 0;
    virtual CPppDaemon::EAuthentication GetPppAuthenticationProtocol() const = 0;
    virtual uint32_t GetPppRetryInterval() const = 0; // Seconds.

    virtual void NetworkAdded(const CString& rstrNetwork) = 0;
    virtual void NetworkRemoved(const CString& rstrNetwork) = 0;
    virtual void SetDefaultRouterStatus(const CString& rstrName, const CString& rstrRouter) = 0;

protected:
    ~IBniProvision() = default;
};

} // namespace JxTech
