#include "cp_Hoc/CHocProvisionSupplier.h"

#include "Config/FrameworkMessages.h"
#include "Config/Validators.h"
#include "Kernel/CTimer.h"
#include "Mix/MixTableUtilities.h"
#include "NetLink/CNetLinkManager.h"
#include "NetLink/CNetworkUtils.h"
#include "Time/FormatLocalTime.h"
#include "cp_Hoc/CDnsResolver.h"
#include "cp_Hoc/CHocService.h"
#include "cp_Hoc/HostSystem.h"

#include <algorithm>

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr SVornMsgInfo ms_stTIME_ZONE_CHANGED{"StaticTimeZoneChanged", 50, eSEV_DEBUG};
constexpr SVornMsgInfo ms_stSNTP_SERVER_CHANGED{"StaticSntpConfigChanged", 70, eSEV_DEBUG};
constexpr SVornMsgInfo ms_stDNS_SERVERS_CHANGED{"StaticDnsServersChanged", 130, eSEV_DEBUG};
constexpr SVornMsgInfo ms_stNO_SUCH_INTERFACE{"ManagementInterfaceDoesNotExist", 1000, eSEV_ERROR};
constexpr SVornMsgInfo ms_stDEFIANT_HOST_NAME{"RFC1035DefiantHostName", 1010, eSEV_WARNING};

// Settings that are announced, and then are an event of one machine

using CMachine = CHocSourceStateMachine;

CMachine& Domain(CHocService& rService)
{
    return rService.GetHocDomainNameStateMachine();
}

CMachine& Sntp(CHocService& rService)
{
    return rService.GetHocSntpStateMachine();
}

CMachine& Dns(CHocService& rService)
{
    return rService.GetHocDnsStateMachine();
}

template <uint8_t uFAMILY>
CMachine& Router(CHocService& rService)
{
    return rService.GetHocDefaultRouterStateMachine(uFAMILY);
}

constexpr auto SOURCE = &CMachine::EvConfigSourceChanged;
constexpr auto VALUE = &CMachine::EvStaticValueChanged;

struct SSetting
{
    uint16_t m_uScalar;
    const char* m_pszMessage;
    uint16_t m_uMessage;
    CMachine& (*m_pfnMachine)(CHocService&);
    void (CMachine::*m_pfnEvent)();
};
constexpr SSetting ms_astSETTINGS[] = {
    {HocSntpConfigSource, "SntpConfigSourceChanged", 60, Sntp, SOURCE},
    {HocDefaultRouterConfigSource, "DefaultRouterConfigSourceChanged", 90, Router<AF_INET>, SOURCE},
    {HocStaticDefaultRouter, "StaticDefaultRouterChanged", 100, Router<AF_INET>, VALUE},
    {HocDefaultIpv6RouterConfigSource, "DefaultIpv6RouterConfigSourceChanged", 104, Router<AF_INET6>, SOURCE},
    {HocStaticDefaultIpv6Router, "StaticDefaultIpv6RouterChanged", 105, Router<AF_INET6>, VALUE},
    {HocDnsServersConfigSource, "DnsServersConfigSourceChanged", 120, Dns, SOURCE},
    {HocDomainNameConfigSource, "DomainNameConfigSourceChanged", 220, Domain, SOURCE},
    {HocStaticDomainName, "StaticDomainNameChanged", 230, Domain, VALUE},
};

// Syntax

bool IsIpv4Router(const CString& rstrText)
{
    const CSocketAddr router(rstrText.CStr());
    const uint32_t uNetwork = uint32_t{router.GetBytes()[0]} << IN_CLASSA_NSHIFT;
    return ValidateIpAddr(rstrText, nFAMILY_INET) && router.IsValidAddress() &&
           router.GetBytes()[0] != IN_LOOPBACKNET && !IN_MULTICAST(uNetwork);
}

bool IsWellFormed(SUnalignedUInt16 uScalar, const CString& rstrText)
{
    switch (uScalar)
    {
    case HocStaticTimeZone:
        return JxSucceeded(CTimeZone().SetTimeZone(rstrText.CStr()));
    case HocStaticDomainName:
        return rstrText.IsEmpty() || ValidateIpHostName(rstrText, false, false);
    case HocStaticSntpServerHost:
        return rstrText.IsEmpty() || ValidateServer(rstrText);
    case HocStaticDefaultRouter:
        return rstrText.IsEmpty() || IsIpv4Router(rstrText);
    case HocStaticDefaultIpv6Router:
        return rstrText.IsEmpty() || ValidateIpAddr(rstrText, nFAMILY_INET6);
    default:
        return true;
    }
}

CString ToText(const CMixValue& rValue)
{
    CString strText;
    rValue.ConvertToString(&strText);
    return strText;
}

bool IsInterface(const CString& rstrName)
{
    return rstrName == CHocService::ms_szMANAGEMENT_INTERFACE_ALL ||
           CNetLinkManager::Instance()->IsKnownNetwork(rstrName);
}

// Status

CString ShowTime(CHocService&)
{
    return FormatLocalTime(CTime(true), "%d/%m/%Y %H:%M:%S");
}

CString ShowUptime(CHocService&)
{
    const unsigned uSeconds = CTimer::GetSystemUpTimeMs() / 1000;
    CString strTime;
    strTime.Format(0, "%u:%02u:%02u:%02u", uSeconds / 86400, uSeconds / 3600 % 24, uSeconds / 60 % 60, uSeconds % 60);
    return strTime;
}

CString ShowSntpServer(CHocService& rService)
{
    const CFqdn& rServer = rService.GetHocSntpStateMachine().GetCurrentRemoteServer();
    CString strServer;
    if (!rServer.IsEmpty())
    {
        strServer.Format(0, ValidateIpAddr(rServer.GetHost(), nFAMILY_INET6) ? "[%s]:%d" : "%s:%d",
                         rServer.GetHost().CStr(), rServer.GetPort());
    }
    return strServer;
}

template <uint8_t uFAMILY>
CString ShowRouter(CHocService&)
{
    const CSocketAddr router = HostSystem::GetSystemDefaultRoute(uFAMILY);
    return router.IsValidAddress() ? router.GetAddress(true) : CString();
}

struct SStatus
{
    uint16_t m_uScalar;
    CString (*m_pfnShow)(CHocService&);
};
constexpr SStatus ms_astSTATUS[] = {
    {HocSystemTime, ShowTime},
    {HocSystemUptime, ShowUptime},
    {HocDomainNameInfo, [](CHocService&) { return HostSystem::GetSystemDomainName(); }},
    {HocSntpServerHostInfo, ShowSntpServer},
    {HocDefaultRouterInfo, ShowRouter<AF_INET>},
    {HocDefaultIpv6RouterInfo, ShowRouter<AF_INET6>},
};

} // namespace

void CHocProvisionSupplier::InitializeObjects()
{
    Add(m_staticTimeZone);
    Add(m_managementInterface);
    Add(m_automaticConfigurationInterface);
    Add(m_ipv6AutomaticConfigurationInterface);
    Add(m_hostName);
    Add(m_domainNameConfigSource);
    Add(m_staticDomainName);
    Add(m_sntpConfigSource);
    Add(m_sntpSynchronizationPeriod);
    Add(m_sntpSynchronizationPeriodOnError);
    Add(m_staticSntpServerHost);
    Add(m_defaultRouterConfigSource);
    Add(m_defaultIpv6RouterConfigSource);
    Add(m_staticDefaultRouter);
    Add(m_staticDefaultIpv6Router);
    Add(m_dnsServersConfigSource);
    Add(m_staticDnsServers);
    Add(m_systemContact);
    Add(m_systemName);
    Add(m_systemLocation);
    Add(m_httpUaHeaderFormat);
    Add(m_clearDnsCache);
    Add(m_hiddenRescueManagementInterface);

    CVector<CMixValue> vecPriorities;
    for (uint32_t uPriority = 1; uPriority <= uNUM_DNS_SERVERS; ++uPriority)
    {
        CMixValue priority;
        priority.SetUInt32(uPriority);
        vecPriorities.Append(priority);
    }
    UpdateTable(m_staticDnsServers, vecPriorities);
    Add(m_dnsServersInfo, HocDnsServersInfo, static_cast<IVornMixTableImplementer*>(this), vecPriorities);

    static_assert(std::extent_v<decltype(m_aStatus)> == std::size(ms_astSTATUS));
    for (size_t u = 0; u < std::size(ms_astSTATUS); ++u)
    {
        Add(m_aStatus[u], ms_astSTATUS[u].m_uScalar, static_cast<IVornMixScalarImplementer*>(this));
    }
}

void CHocProvisionSupplier::OnPartialReset()
{
    m_managementInterface.Set(m_hiddenRescueManagementInterface.Get(), true);
    m_rService.OnManagementInterfaceChanged(GetManagementInterface(), true);
}

// The settings

IHocProvision::EConfigSource CHocProvisionSupplier::ToSource(int32_t nSetting)
{
    using CSource = CMixOwnerScalar_Hoc_SntpConfigSource; // All sources have the same numbers.
    return nSetting == CSource::eStatic          ? eCONFIG_SOURCE_STATIC
           : nSetting == CSource::eAutomaticIpv6 ? eCONFIG_SOURCE_AUTOMATIC_IPV6
                                                 : eCONFIG_SOURCE_AUTOMATIC;
}

CString CHocProvisionSupplier::GetAutomaticConfigurationInterface(uint8_t uFamily) const
{
    return CNetworkUtils::GetNetworkBaseName(uFamily == AF_INET ? m_automaticConfigurationInterface.Get()
                                                                : m_ipv6AutomaticConfigurationInterface.Get());
}

CFqdn CHocProvisionSupplier::GetStaticSntpServer() const
{
    CFqdn server;
    ExtractIpHostNamePort(m_staticSntpServerHost.Get(), server, true);
    return server;
}

IHocProvision::EConfigSource CHocProvisionSupplier::GetDefaultRouterConfigSource(uint8_t uFamily) const
{
    return ToSource(uFamily == AF_INET ? m_defaultRouterConfigSource.Get() : m_defaultIpv6RouterConfigSource.Get());
}

CSocketAddr CHocProvisionSupplier::GetStaticDefaultRouter(uint8_t uFamily) const
{
    const CString strRouter = uFamily == AF_INET ? m_staticDefaultRouter.Get() : m_staticDefaultIpv6Router.Get();
    return strRouter.IsEmpty() ? CSocketAddr() : CSocketAddr(strRouter.CStr());
}

CVector<CSocketAddr> CHocProvisionSupplier::GetStaticDnsServers() const
{
    CVector<CSocketAddr> vecServers;
    for (unsigned u = 0; const auto* const pRow = m_staticDnsServers.GetRowAt(u); ++u)
    {
        if (const CString strAddress = pRow->m_IpAddress.Get(); !strAddress.IsEmpty())
        {
            vecServers.Append(CSocketAddr(strAddress.CStr()));
        }
    }
    return vecServers;
}

// Checks

JxResult CHocProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                               CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing)
{
    if (uScalar == HocHostName)
    {
        return ValidateHostName(rNew, rReply, bRegistering || bInitializing);
    }
    const CString strNew = ToText(rNew);
    // At the start there are no networks yet.
    if (uScalar == HocManagementInterface && !bRegistering && strNew != ToText(rOld) && !IsInterface(strNew))
    {
        BuildReply(rReply, ms_stNO_SUCH_INTERFACE, {strNew});
        return resFE_MIX_SYNTAX;
    }
    return IsWellFormed(uScalar, strNew) ? resS_OK : resFE_MIX_SYNTAX;
}

JxResult CHocProvisionSupplier::ValidateHostName(CMixValue& rNew, CVornConfigRequestInfo& rReply, bool bStored)
{
    const CString strName(rNew.GetText());
    if (strName.IsEmpty())
    {
        return resS_OK;
    }
    if (!ValidateIpHostName(strName, false, false) || !CDnsResolver::IsValidPdnsdHostName(strName) || strName[0] == '.')
    {
        if (!bStored)
        {
            return resFE_MIX_SYNTAX;
        }
        rNew.SetString(CString());
    }
    else if (!bStored && !ValidateFqdnHostName(strName))
    {
        BuildReply(rReply, ms_stDEFIANT_HOST_NAME, {strName});
    }
    return resS_OK;
}

JxResult CHocProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                                 const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo&, bool, bool)
{
    const CString strNew(uColumnar == HocStaticDnsServersIpAddress ? rNew.GetText() : std::string_view());
    return strNew.IsEmpty() || ValidateIpAddr(strNew, nFAMILY_INET) || ValidateIpAddr(strNew, nFAMILY_INET6)
               ? resS_OK
               : resFE_MIX_SYNTAX;
}

// Its network may have been deleted since.
bool CHocProvisionSupplier::MayExport(const CVornConfigCommandId& rLine)
{
    return rLine.GetObject().m_strObject != "ManagementInterface" || IsInterface(rLine.GetText());
}

// Changes

void CHocProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                        CVornConfigRequestInfo&, bool, bool bInitializing)
{
    if (uScalar == HocManagementInterface)
    {
        m_rService.OnManagementInterfaceChanged(ToText(rNew), false);
    }
    else if (uScalar == HocHostName)
    {
        m_rService.OnHostNameChanged(ToText(rNew));
    }
    else if (!bInitializing) // The machines ask when they start.
    {
        ApplyChange(uScalar, ToText(rNew));
    }
}

void CHocProvisionSupplier::ApplyChange(SUnalignedUInt16 uScalar, const CString& rstrNew)
{
    switch (uScalar)
    {
    case HocAutomaticConfigurationInterface:
    case HocIpv6AutomaticConfigurationInterface:
        m_rService.OnAutomaticConfigurationInterfaceChanged(CNetworkUtils::GetNetworkBaseName(rstrNew));
        break;
    case HocStaticTimeZone:
        m_rService.Notify(ms_stTIME_ZONE_CHANGED, {rstrNew});
        [[fallthrough]];
    case HocSntpSynchronizationPeriod:
    case HocSntpSynchronizationPeriodOnError:
        m_rService.GetHocSntpStateMachine().RestartSntpSynchronization();
        break;
    case HocStaticSntpServerHost:
    {
        const CFqdn server = GetStaticSntpServer();
        m_rService.Notify(ms_stSNTP_SERVER_CHANGED,
                          {server.IsEmpty() ? "\"\"" : server.GetHost().CStr(), server.GetPort()});
        m_rService.GetHocSntpStateMachine().EvStaticValueChanged();
        break;
    }
    default:
        if (const SSetting* const pst = std::ranges::find(ms_astSETTINGS, uint16_t{uScalar}, &SSetting::m_uScalar);
            pst != std::end(ms_astSETTINGS))
        {
            m_rService.Notify({pst->m_pszMessage, pst->m_uMessage, eSEV_DEBUG}, {rstrNew});
            (pst->m_pfnMachine(m_rService).*pst->m_pfnEvent)();
        }
        break;
    }
}

void CHocProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                          const CMixValue&, const CMixValue&, CVornConfigRequestInfo&, bool,
                                          bool bInitializing)
{
    if (uColumnar == HocStaticDnsServersIpAddress && !bInitializing)
    {
        m_rService.Notify(ms_stDNS_SERVERS_CHANGED);
        m_rService.GetHocDnsStateMachine().EvStaticValueChanged();
    }
}

JxResult CHocProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&,
                                               CVornConfigRequestInfo& rReply)
{
    if (uCommand != HocClearDnsCache)
    {
        return resFE_MIX_NOT_SUPPORTED;
    }
    if (!rReply.m_bValidateOnly)
    {
        m_rService.GetHocDnsStateMachine().GetHocDnsResolver().ClearCache();
    }
    return resS_OK;
}

// Status

JxResult CHocProvisionSupplier::GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue)
{
    const SStatus* const pst = std::ranges::find(ms_astSTATUS, uint16_t{uScalar}, &SStatus::m_uScalar);
    if (!JX_ASSERT(pst != std::end(ms_astSTATUS)))
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    rValue.SetString(pst->m_pfnShow(m_rService));
    return resS_OK;
}

JxResult CHocProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                 CMixValue& rValue)
{
    if (uColumnar == HocDnsServersInfoPriority)
    {
        rValue = rRow;
        return resS_OK;
    }
    const CVector<CSocketAddr>& rvecServers = m_rService.GetHocDnsStateMachine().GetHocDnsResolver().GetRemoteServers();
    const unsigned uPlace = rRow.GetUInt32() - 1;
    const bool bShown = uPlace < rvecServers.GetSize() && *rvecServers[uPlace] != CSocketAddr::InetBroadcastAddress();
    rValue.SetString(bShown ? rvecServers[uPlace]->GetAddress(true) : CString());
    return resS_OK;
}

} // namespace JxTech
