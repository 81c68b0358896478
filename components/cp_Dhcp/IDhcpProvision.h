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

// A word of these says where a subnet takes an option from, or what has changed.
enum EDhcpConfigFlag : uint16_t
{
    eDHCP_CFG_DEFAULT = 0x0001,  // From the settings for all subnets,
    eDHCP_CFG_SPECIFIC = 0x0002, // or from its own.
    eDHCP_CFG_LEVELS = eDHCP_CFG_DEFAULT | eDHCP_CFG_SPECIFIC,

    eDHCP_CFG_SRC_HOST_INTERFACE = 0x0004,     // The unit's address in the subnet.
    eDHCP_CFG_SRC_HOST_CONFIGURATION = 0x0008, // What the unit uses itself.
    eDHCP_CFG_SRC_AUTOMATIC = 0x0010,          // What the DHCP client of another network has learned.
    eDHCP_CFG_SRC_STATIC = 0x0020,
    eDHCP_CFG_LEARNED_SOURCES =
        eDHCP_CFG_SRC_HOST_INTERFACE | eDHCP_CFG_SRC_HOST_CONFIGURATION | eDHCP_CFG_SRC_AUTOMATIC,

    eDHCP_CFG_SOURCE_CHANGED = 0x0040,
    eDHCP_CFG_ENABLE_CONFIG_CHANGED = 0x0080, // The subnet is at the other level now.
    eDHCP_CFG_LEARNED_VALUE_CHANGED = 0x0100,
    eDHCP_CFG_ENABLE_OPTION_CHANGED = 0x0200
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
    virtual uint16_t GetConfigSource(const CString& rstrSubnet, EDhcpOption eOption) const = 0; // Level and source.
    // Those in effect, enabled or not. None is empty or holds a control character.
    virtual CVector<CString> GetOptionValues(const CString& rstrSubnet, EDhcpOption eOption) = 0;

    // A client that holds its static lease is not listed.
    virtual void AddAssignedLease(const CString& rstrAddress, const CMac& rMac) = 0;
    virtual void RemoveAssignedLease(const CString& rstrAddress) = 0;
};

} // namespace JxTech
