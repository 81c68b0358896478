#include "cp_Dhcp/CDhcpOptions.h"

#include "Config/SavedObjects.h"
#include "Config/Validators.h"
#include "Events/IAutoConfigEvents.h"
#include "Events/IHostConfigEvents.h"
#include "GeneratedDefs/Hoc.h"
#include "Kernel/CTimer.h"
#include "Mix/NamedRows.h"
#include "Resolver/DnsLookups.h"
#include "cp_Dhcp/CDhcpNetwork.h"

#include <algorithm>

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr uint64_t uLOOKUP_LIMIT_MS = 5000;
constexpr uint64_t uLOOKUP_KEPT_MS = 60'000;

// The objects of an option; 0 for one that it has not. Without a choice its source is static, its level the subnet's
// own, and it is sent.
struct SObjects
{
    uint16_t m_uEnableConfig = 0;
    uint16_t m_uEnableOption = 0;
    uint16_t m_uSource = 0;
    uint16_t m_uFirstStatic;
    uint16_t m_uLastStatic;
    uint16_t m_uDefaultStatic = 0;

    bool IsStatic(uint16_t uObject) const { return m_uFirstStatic <= uObject && uObject <= m_uLastStatic; }
};

// By EDhcpOption.
constexpr SObjects ms_astOBJECTS[eDHCP_OPTION_COUNT] = {
    {.m_uEnableConfig = DhcpSpecificDomainNamesEnableConfig,
     .m_uEnableOption = DhcpSpecificDomainNamesEnableOption,
     .m_uSource = DhcpSpecificDomainNamesConfigSource,
     .m_uFirstStatic = DhcpSpecificDomainNamesStaticName,
     .m_uLastStatic = DhcpSpecificDomainNamesStaticName,
     .m_uDefaultStatic = DhcpDefaultStaticDomainName},
    {.m_uEnableOption = DhcpSpecificDefaultRoutersEnableOption,
     .m_uSource = DhcpSpecificDefaultRoutersConfigSource,
     .m_uFirstStatic = DhcpSpecificDefaultRoutersStaticRouter,
     .m_uLastStatic = DhcpSpecificDefaultRoutersStaticRouter},
    {.m_uEnableConfig = DhcpSpecificDnsServersEnableConfig,
     .m_uEnableOption = DhcpSpecificDnsServersEnableOption,
     .m_uSource = DhcpSpecificDnsServersConfigSource,
     .m_uFirstStatic = DhcpSpecificDnsServersStaticDns1,
     .m_uLastStatic = DhcpSpecificDnsServersStaticDns4,
     .m_uDefaultStatic = DhcpDefaultStaticDnsServersIpAddress},
    {.m_uEnableConfig = DhcpSpecificNtpServersEnableConfig,
     .m_uEnableOption = DhcpSpecificNtpServersEnableOption,
     .m_uSource = DhcpSpecificNtpServersConfigSource,
     .m_uFirstStatic = DhcpSpecificNtpServersStaticNtp1,
     .m_uLastStatic = DhcpSpecificNtpServersStaticNtp4,
     .m_uDefaultStatic = DhcpDefaultStaticNtpServersIpAddress},
    {.m_uEnableConfig = DhcpSpecificNbnsServersEnableConfig,
     .m_uEnableOption = DhcpSpecificNbnsServersEnableOption,
     .m_uFirstStatic = DhcpSpecificNbnsServersStaticNbns1,
     .m_uLastStatic = DhcpSpecificNbnsServersStaticNbns4,
     .m_uDefaultStatic = DhcpDefaultStaticNbnsServersIpAddress},
    {.m_uEnableConfig = DhcpSpecificLeaseTimesEnableConfig,
     .m_uFirstStatic = DhcpSpecificLeaseTimesLeaseTime,
     .m_uLastStatic = DhcpSpecificLeaseTimesLeaseTime,
     .m_uDefaultStatic = DhcpDefaultLeaseTime},
};

// All objects that name a source count alike, but not each has all of them.
using CRouterSource = CMixOwnerColumnar_Dhcp_SpecificDefaultRouters_ConfigSource;
using CServerSource = CMixOwnerScalar_Dhcp_DefaultDnsServersConfigSource;

bool TakesAddresses(unsigned uOption)
{
    return uOption != eDHCP_OPTION_DOMAIN_NAME && uOption != eDHCP_OPTION_LEASE_TIME;
}

CVector<CString> ToTexts(const CVector<CSocketAddr>& rvecAddresses)
{
    CVector<CString> vecTexts;
    for (const CSocketAddr& rAddress : rvecAddresses)
    {
        vecTexts.Append(rAddress.GetAddress(false));
    }
    return vecTexts;
}

CVector<CString> GetAddresses(const auto& rTable)
{
    CVector<CString> vecTexts;
    for (unsigned u = 0; const auto* const pRow = rTable.GetRowAt(u); ++u)
    {
        vecTexts.Append(pRow->m_IpAddress.Get());
    }
    return vecTexts;
}

// The operator has set up none for the unit itself. The name of a time server is looked up until it has an address.
bool IsHostWithoutServer(EDhcpOption eOption)
{
    CFqdn timeServer;
    GetEventDispatcher<CHostConfigEventDispatcher>().GetLastSntpServerChange(timeServer);
    const bool bTime = eOption == eDHCP_OPTION_NTP_SERVERS;
    CMixValue source;
    return !(bTime && !timeServer.IsEmpty()) &&
           JxSucceeded(ReadObject(bTime ? HocSntpConfigSource : HocDnsServersConfigSource, {}, source)) &&
           source.GetInt32() == CMixOwnerScalar_Hoc_DnsServersConfigSource::eStatic;
}

CVector<CString> GetAutomaticValues(EDhcpOption eOption, const CString& rstrNetwork)
{
    const CAutoConfigEventDispatcher& rLearned = GetEventDispatcher<CAutoConfigEventDispatcher>();
    if (eOption == eDHCP_OPTION_NTP_SERVERS)
    {
        CVector<CString> vecServers;
        rLearned.GetLastNtpServersChange(rstrNetwork, vecServers);
        return vecServers;
    }
    CVector<CSocketAddr> vecServers;
    rLearned.GetLastDnsServersChange(rstrNetwork, vecServers);
    return ToTexts(vecServers);
}

// Values also come from the DHCP server of another network, and from files of settings that nobody has checked.
CVector<CString> KeepUsable(EDhcpOption eOption, const CVector<CString>& rvecValues)
{
    CVector<CString> vecUsable;
    for (const CString& rstrValue : rvecValues)
    {
        if (TakesAddresses(eOption) ? ValidateIpAddr(rstrValue, nFAMILY_INET)
                                    : !rstrValue.IsEmpty() && CDhcpOptions::IsSafeDomainName(rstrValue))
        {
            vecUsable.Append(TakesAddresses(eOption) ? CSocketAddr(rstrValue.CStr()).GetAddress(false) : rstrValue);
        }
    }
    return vecUsable;
}

} // namespace

bool CDhcpOptions::HoldsAddress(SUnalignedUInt16 uObject)
{
    for (unsigned u = 0; u < eDHCP_OPTION_COUNT; ++u)
    {
        if (ms_astOBJECTS[u].IsStatic(uObject) || uObject == ms_astOBJECTS[u].m_uDefaultStatic)
        {
            return TakesAddresses(u);
        }
    }
    return false;
}

bool CDhcpOptions::IsSafeDomainName(std::string_view name)
{
    // A last backslash would take the next line into this one.
    return std::ranges::none_of(name, [](unsigned char c) { return std::iscntrl(c); }) && !name.ends_with('\\');
}

bool CDhcpOptions::IsEnabled(const CString& rstrSubnet, EDhcpOption eOption) const
{
    const uint16_t uEnable = ms_astOBJECTS[eOption].m_uEnableOption;
    return uEnable == 0 || ReadCell(rstrSubnet, eOption, uEnable).GetBool();
}

bool CDhcpOptions::IsLearned(const CString& rstrSubnet, EDhcpOption eOption) const
{
    const int32_t nSource = GetSource(rstrSubnet, eOption);
    return nSource == CServerSource::eAutomatic ||
           (nSource == CServerSource::eHostConfiguration && !IsHostWithoutServer(eOption));
}

bool CDhcpOptions::IsSpecific(const CString& rstrSubnet, EDhcpOption eOption) const
{
    const uint16_t uEnable = ms_astOBJECTS[eOption].m_uEnableConfig;
    return uEnable == 0 || ReadCell(rstrSubnet, eOption, uEnable).GetBool();
}

int32_t CDhcpOptions::GetSource(const CString& rstrSubnet, EDhcpOption eOption) const
{
    if (!IsSpecific(rstrSubnet, eOption))
    {
        return GetDefaultSource(eOption);
    }
    const uint16_t uSource = ms_astOBJECTS[eOption].m_uSource;
    return uSource != 0 ? ReadCell(rstrSubnet, eOption, uSource).GetInt32() : int32_t{CServerSource::eStatic};
}

CVector<CString> CDhcpOptions::GetValues(const CString& rstrSubnet, EDhcpOption eOption,
                                         const CString& rstrOtherNetwork)
{
    const bool bSpecific = IsSpecific(rstrSubnet, eOption);
    switch (GetSource(rstrSubnet, eOption))
    {
    case CRouterSource::eHostInterface:
    {
        const std::optional<CDhcpNetwork> network = CDhcpNetwork::Find(rstrSubnet);
        return network ? ToTexts({network->GetOwnAddress()}) : CVector<CString>();
    }
    case CServerSource::eHostConfiguration:
        return KeepUsable(eOption, GetHostValues(eOption, bSpecific));
    case CServerSource::eAutomatic:
        return KeepUsable(eOption, GetAutomaticValues(eOption, rstrOtherNetwork));
    default:
        return KeepUsable(eOption,
                          bSpecific ? GetSpecificStaticValues(rstrSubnet, eOption) : GetDefaultStaticValues(eOption));
    }
}

CMixValue CDhcpOptions::ReadCell(const CString& rstrSubnet, EDhcpOption eOption, SUnalignedUInt16 uColumnar) const
{
    CMixValue value;
    if (const CMixOwnerRowBase* const pRow = FindRow(*m_apSpecific[eOption], rstrSubnet); JX_ASSERT(pRow != nullptr))
    {
        pRow->GetValue(uColumnar, false, nullptr, &value);
    }
    return value;
}

int32_t CDhcpOptions::GetDefaultSource(EDhcpOption eOption) const
{
    switch (eOption)
    {
    case eDHCP_OPTION_DOMAIN_NAME:
        return m_defaultDomainNameSource.Get();
    case eDHCP_OPTION_DNS_SERVERS:
        return m_defaultDnsSource.Get();
    case eDHCP_OPTION_NTP_SERVERS:
        return m_defaultNtpSource.Get();
    default:
        return CServerSource::eStatic;
    }
}

CVector<CString> CDhcpOptions::GetDefaultStaticValues(EDhcpOption eOption) const
{
    switch (eOption)
    {
    case eDHCP_OPTION_DOMAIN_NAME:
        return {m_defaultDomainName.Get()};
    case eDHCP_OPTION_DNS_SERVERS:
        return GetAddresses(m_defaultDnsServers);
    case eDHCP_OPTION_NTP_SERVERS:
        return GetAddresses(m_defaultNtpServers);
    case eDHCP_OPTION_NBNS_SERVERS:
        return GetAddresses(m_defaultNbnsServers);
    default:
        return {CString(std::to_string(m_defaultLeaseTime.Get()))};
    }
}

CVector<CString> CDhcpOptions::GetSpecificStaticValues(const CString& rstrSubnet, EDhcpOption eOption) const
{
    CVector<CString> vecTexts;
    for (uint16_t u = ms_astOBJECTS[eOption].m_uFirstStatic; u <= ms_astOBJECTS[eOption].m_uLastStatic; ++u)
    {
        CString strText;
        ReadCell(rstrSubnet, eOption, u).ConvertToString(&strText);
        vecTexts.Append(strText);
    }
    return vecTexts;
}

CVector<CString> CDhcpOptions::GetHostValues(EDhcpOption eOption, bool bSpecific)
{
    const CHostConfigEventDispatcher& rHost = GetEventDispatcher<CHostConfigEventDispatcher>();
    if (eOption == eDHCP_OPTION_DOMAIN_NAME)
    {
        CString strDomain;
        rHost.GetLastDomainNameChange(strDomain);
        return {strDomain};
    }
    if (eOption == eDHCP_OPTION_DNS_SERVERS)
    {
        CVector<CSocketAddr> vecServers;
        rHost.GetLastDnsServersChange(vecServers);
        return ToTexts(vecServers);
    }
    // A subnet's own settings take the time server only when it is given by its address.
    CFqdn server;
    rHost.GetLastSntpServerChange(server);
    return {bSpecific || server.IsEmpty() ? server.GetHost() : Resolve(server.GetHost())};
}

CString CDhcpOptions::Resolve(const CString& rstrHost)
{
    if (rstrHost != m_strResolvedHost || CTimer::GetSystemUpTimeMs() >= m_uResolvedUntilMs)
    {
        CSocketAddr address;
        const bool bFound = GetHostByName(rstrHost.CStr(), address, CSocketAddr::eINET, uLOOKUP_LIMIT_MS);
        m_strResolvedHost = rstrHost;
        m_strResolvedAddress = bFound ? address.GetAddress(false) : CString();
        m_uResolvedUntilMs = CTimer::GetSystemUpTimeMs() + uLOOKUP_KEPT_MS;
    }
    return m_strResolvedAddress;
}

} // namespace JxTech
