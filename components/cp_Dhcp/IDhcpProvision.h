#pragma once

#include "Cap/CVector.h"
#include "Network/CMac.h"
#include "Network/CSocketAddr.h"

#include <vector>

namespace JxTech
{

// What a client is told beside its address and mask.
enum EDhcpOption : unsigned
{
    eDHCP_OPTION_DOMAIN_NAME,
    eDHCP_OPTION_DEFAULT_ROUTER,
    eDHCP_OPTION_DNS_SERVERS,
    eDHCP_OPTION_NTP_SERVERS,
    eDHCP_OPTION_NBNS_SERVERS,
    eDHCP_OPTION_LEASE_TIME,
    eDHCP_OPTION_COUNT
};

struct SDhcpStaticLease
{
    CMac m_mac;
    CSocketAddr m_address; // Not valid while it has none.
};

// The group "Dhcp", as the service and its subnet servers use it. A subnet is named like the network that it serves,
// and who asks about one names one that exists.
class IDhcpProvision
{
public:
    enum EConfigStatus : int32_t
    {
        eSTATUS_DISABLED = 100,
        eSTATUS_INVALID_CONFIG = 200,
        eSTATUS_OK = 300
    };

    virtual ~IDhcpProvision() = default;

    virtual CVector<CString> GetSubnetNames() const = 0;
    virtual std::vector<SDhcpStaticLease> GetStaticLeases() const = 0;

    virtual bool IsSubnetEnabled(const CString& rstrSubnet) const = 0;
    virtual CSocketAddr GetSubnetStartAddress(const CString& rstrSubnet) const = 0;
    virtual CSocketAddr GetSubnetEndAddress(const CString& rstrSubnet) const = 0;
    virtual CString GetAutomaticConfigurationInterface(const CString& rstrSubnet) const = 0;
    virtual EConfigStatus GetSubnetConfigStatus(const CString& rstrSubnet) const = 0;
    virtual void SetSubnetConfigStatus(const CString& rstrSubnet, EConfigStatus eStatus) = 0; // It may be gone.

    virtual bool IsOptionEnabled(const CString& rstrSubnet, EDhcpOption eOption) const = 0;
    // Its values come from a network, by way of the unit, and not from the settings: one that is missing may still
    // come.
    virtual bool IsOptionLearned(const CString& rstrSubnet, EDhcpOption eOption) const = 0;
    // Those in effect, enabled or not. None is empty or holds a control character.
    virtual CVector<CString> GetOptionValues(const CString& rstrSubnet, EDhcpOption eOption) = 0;

    // A client that holds its static lease is not listed.
    virtual void AddAssignedLease(const CString& rstrAddress, const CMac& rMac) = 0;
    virtual void RemoveAssignedLease(const CString& rstrAddress) = 0;
};

} // namespace JxTech
