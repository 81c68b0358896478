#pragma once

#include "GeneratedDefs/Dhcp.h"
#include "cp_Dhcp/IDhcpProvision.h"

namespace JxTech
{

// The settings of the six options, and the values that follow from them for a subnet. They are chosen twice: between
// the settings for all subnets and the subnet's own (the level), and then by the source that this level names.
class CDhcpOptions
{
public:
    static bool HoldsAddress(SUnalignedUInt16 uObject);
    static bool IsSafeDomainName(std::string_view name); // It adds no line to the daemon's configuration.

    bool IsEnabled(const CString& rstrSubnet, EDhcpOption eOption) const;
    // By the unit, which passes it on: a value that is missing may still come.
    bool IsLearned(const CString& rstrSubnet, EDhcpOption eOption) const;
    // Automatic values are those that the other network has learned.
    CVector<CString> GetValues(const CString& rstrSubnet, EDhcpOption eOption, const CString& rstrOtherNetwork);

    CMixOwnerScalar_Dhcp_DefaultDomainNameConfigSource m_defaultDomainNameSource;
    CMixOwnerScalar_Dhcp_DefaultStaticDomainName m_defaultDomainName;
    CMixOwnerTable_Dhcp_SpecificDomainNames m_domainNames;
    CMixOwnerScalar_Dhcp_DefaultLeaseTime m_defaultLeaseTime;
    CMixOwnerTable_Dhcp_SpecificLeaseTimes m_leaseTimes;
    CMixOwnerTable_Dhcp_SpecificDefaultRouters m_routers;
    CMixOwnerScalar_Dhcp_DefaultDnsServersConfigSource m_defaultDnsSource;
    CMixOwnerTable_Dhcp_DefaultStaticDnsServers m_defaultDnsServers;
    CMixOwnerTable_Dhcp_SpecificDnsServers m_dnsServers;
    CMixOwnerScalar_Dhcp_DefaultNtpServersConfigSource m_defaultNtpSource;
    CMixOwnerTable_Dhcp_DefaultStaticNtpServers m_defaultNtpServers;
    CMixOwnerTable_Dhcp_SpecificNtpServers m_ntpServers;
    CMixOwnerTable_Dhcp_DefaultStaticNbnsServers m_defaultNbnsServers;
    CMixOwnerTable_Dhcp_SpecificNbnsServers m_nbnsServers;

    // By EDhcpOption: the tables with a row for each subnet.
    CMixOwnerTableBase* const m_apSpecific[eDHCP_OPTION_COUNT] = {&m_domainNames, &m_routers,     &m_dnsServers,
                                                                  &m_ntpServers,  &m_nbnsServers, &m_leaseTimes};

private:
    bool IsSpecific(const CString& rstrSubnet, EDhcpOption eOption) const; // Or as for all subnets.
    int32_t GetSource(const CString& rstrSubnet, EDhcpOption eOption) const;
    CMixValue ReadCell(const CString& rstrSubnet, EDhcpOption eOption, SUnalignedUInt16 uColumnar) const;
    int32_t GetDefaultSource(EDhcpOption eOption) const;
    CVector<CString> GetDefaultStaticValues(EDhcpOption eOption) const;
    CVector<CString> GetSpecificStaticValues(const CString& rstrSubnet, EDhcpOption eOption) const;
    CVector<CString> GetHostValues(EDhcpOption eOption, bool bSpecific);
    CString Resolve(const CString& rstrHost); // Empty when it has no IPv4 address.

    // The last look-up, so that silent name servers hold up the thread only once in a while.
    CString m_strResolvedHost;
    CString m_strResolvedAddress;
    uint64_t m_uResolvedUntilMs = 0;
};

} // namespace JxTech
