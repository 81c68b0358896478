#pragma once

#include "Cap/CVector.h"
#include "Network/CFqdn.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

// The settings of the group "Hoc". Families are AF_INET and AF_INET6.
class IHocProvision
{
public:
    static constexpr unsigned uNUM_DNS_SERVERS = 4;

    enum EConfigSource
    {
        eCONFIG_SOURCE_AUTOMATIC,
        eCONFIG_SOURCE_AUTOMATIC_IPV6,
        eCONFIG_SOURCE_STATIC
    };

    virtual CString GetManagementInterface() const = 0;
    virtual CString GetAutomaticConfigurationInterface(uint8_t uFamily) const = 0; // Up to its first hyphen.
    virtual CString GetHostName() const = 0;
    virtual CString GetHttpUaHeaderFormat() const = 0;

    virtual EConfigSource GetDomainNameConfigSource() const = 0;
    virtual CString GetStaticDomainName() const = 0;

    virtual EConfigSource GetSntpConfigSource() const = 0;
    virtual CFqdn GetStaticSntpServer() const = 0;
    virtual uint32_t GetSntpSynchronizationPeriod() const = 0; // Minutes.
    virtual uint32_t GetSntpSynchronizationPeriodOnError() const = 0;
    virtual CString GetStaticTimeZone() const = 0;

    virtual EConfigSource GetDefaultRouterConfigSource(uint8_t uFamily) const = 0;
    virtual CSocketAddr GetStaticDefaultRouter(uint8_t uFamily) const = 0;

    virtual EConfigSource GetDnsServersConfigSource() const = 0;
    virtual CVector<CSocketAddr> GetStaticDnsServers() const = 0;

protected:
    ~IHocProvision() = default;
};

} // namespace JxTech
