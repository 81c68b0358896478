#include "cp_Hoc/SourceMachines.h"

#include "Config/Validators.h"
#include "Events/IHostConfigEvents.h"
#include "NetLink/CNetLinkManager.h"
#include "cp_Hoc/CDnsResolver.h"
#include "cp_Hoc/CHocService.h"
#include "cp_Hoc/HostSystem.h"

#include <algorithm>

namespace JxTech
{

using namespace HostSystem;

namespace
{

constexpr SVornMsgInfo ms_stSNTP_CHANGED{"CurrentSntpConfigChanged", 40, eSEV_INFO};
constexpr SVornMsgInfo ms_stSNTP_INVALID{"CurrentSntpConfigInvalid", 45, eSEV_WARNING};
constexpr SVornMsgInfo ms_stDNS_CHANGED{"CurrentDnsServersChanged", 110, eSEV_INFO};
constexpr SVornMsgInfo ms_stDNS_INVALID{"CurrentDnsServersConfigInvalid", 115, eSEV_WARNING};
constexpr SVornMsgInfo ms_stDOMAIN_CHANGED{"CurrentDomainNameChanged", 200, eSEV_INFO};
constexpr SVornMsgInfo ms_stCANNOT_SET_DOMAIN{"CannotSetDomainName", 210, eSEV_ERROR};

struct SRouterMessages
{
    SVornMsgInfo m_stChanged;
    SVornMsgInfo m_stInvalid;
    SVornMsgInfo m_stNone;
};
constexpr SRouterMessages ms_stIPV4_ROUTER{{"CurrentDefaultRouterChanged", 80, eSEV_INFO},
                                           {"CurrentDefaultRouterInvalid", 85, eSEV_WARNING},
                                           {"NoCurrentDefaultRouterDefined", 88, eSEV_WARNING}};
constexpr SRouterMessages ms_stIPV6_ROUTER{{"CurrentDefaultIpv6RouterChanged", 101, eSEV_INFO},
                                           {"CurrentDefaultIpv6RouterInvalid", 102, eSEV_WARNING},
                                           {"NoCurrentDefaultIpv6RouterDefined", 103, eSEV_WARNING}};

constexpr uint32_t uMS_PER_MINUTE = 60'000;

const CAutoConfigEventDispatcher& GetLearned()
{
    return GetEventDispatcher<CAutoConfigEventDispatcher>();
}

IHostConfigEvents& GetListeners()
{
    return GetEventDispatcher<CHostConfigEventDispatcher>();
}

} // namespace

const IHocProvision& CHocSourceStateMachine::GetProvision() const
{
    return m_rService.GetProvision();
}

CString CHocSourceStateMachine::GetAutomaticInterface() const
{
    const bool bIpv6 = GetSource() == IHocProvision::eCONFIG_SOURCE_AUTOMATIC_IPV6;
    return GetProvision().GetAutomaticConfigurationInterface(bIpv6 ? AF_INET6 : AF_INET);
}

void CHocSourceStateMachine::EnterSource()
{
    if (GetSource() == IHocProvision::eCONFIG_SOURCE_STATIC)
    {
        m_eState = EState::eSTATIC;
        TakeStaticValue();
    }
    else
    {
        m_eState = EState::eAUTOMATIC;
        TakeAutomaticValue(GetAutomaticInterface());
    }
}

void CHocSourceStateMachine::EvConfigSourceChanged()
{
    if (IsStarted())
    {
        EnterSource();
    }
}

void CHocSourceStateMachine::EvStaticValueChanged()
{
    if (m_eState == EState::eSTATIC)
    {
        TakeStaticValue();
    }
}

void CHocSourceStateMachine::EvAutomaticValueChanged()
{
    if (m_eState == EState::eAUTOMATIC)
    {
        TakeAutomaticValue(GetAutomaticInterface());
    }
}

void CHocSourceStateMachine::EvAutomaticValueChanged(const CString& rstrNetwork)
{
    if (IsStarted() && IsEqualNoCase(rstrNetwork.View(), GetAutomaticInterface().View()))
    {
        EvAutomaticValueChanged();
    }
}

// Default router

IHocProvision::EConfigSource CHocDefaultRouterStateMachine::GetSource() const
{
    return GetProvision().GetDefaultRouterConfigSource(m_uFamily);
}

void CHocDefaultRouterStateMachine::TakeAutomaticValue(const CString& rstrNetwork)
{
    m_strNetwork = rstrNetwork;
    CVector<CSocketAddr> vecRouters;
    GetLearned().GetLastDefaultRoutersChange(rstrNetwork, vecRouters);
    // A network has one family, and both machines may follow it.
    const auto it = std::ranges::find_if(vecRouters, [this](const CSocketAddr& rRouter) {
        return (rRouter.GetAddressFamily() == CSocketAddr::eINET) == (m_uFamily == AF_INET);
    });
    if (const CSocketAddr router = it != vecRouters.end() ? *it : CSocketAddr(); router != m_router)
    {
        ApplyDefaultRouter(router);
    }
}

void CHocDefaultRouterStateMachine::TakeStaticValue()
{
    m_strNetwork = "";
    ApplyDefaultRouter(GetProvision().GetStaticDefaultRouter(m_uFamily));
}

void CHocDefaultRouterStateMachine::ApplyDefaultRouter(const CSocketAddr& rRouter)
{
    m_router = rRouter;
    const bool bSet = JxSucceeded(SetSystemDefaultRoute(m_uFamily, m_strNetwork, m_router));
    const SRouterMessages& rstMessages = m_uFamily == AF_INET ? ms_stIPV4_ROUTER : ms_stIPV6_ROUTER;
    if (m_router.IsValidAddress())
    {
        m_rService.Notify(rstMessages.m_stChanged, {m_router.GetAddress(true)});
    }
    else
    {
        m_rService.Notify(rstMessages.m_stNone);
    }
    if (bSet)
    {
        m_rService.OnNewWayOut();
    }
    else
    {
        m_rService.Notify(rstMessages.m_stInvalid);
    }
}

void CHocDefaultRouterStateMachine::RestoreRoute(const CString& rstrNewNetwork) const
{
    CString strNetwork;
    CSocketAddr source;
    // Outside all subnets it can be reached only once the route is there.
    if (m_router.IsValidAddress() && (rstrNewNetwork == m_strNetwork ||
                                      CNetLinkManager::Instance()->IsIpReachable(m_router, strNetwork, source, true)))
    {
        SetSystemDefaultRoute(m_uFamily, m_strNetwork, m_router);
    }
}

// DNS servers

void CHocDnsStateMachine::Start()
{
    const CString strHostName = GetSystemHostName();
    m_rResolver.SetLocalServer("127.0.0.1", 53);
    m_rResolver.SetLocalHostName(strHostName.IsEmpty() ? CString("localhost") : strHostName);
    m_rResolver.SetDomainName(GetSystemDomainName());
    CHocSourceStateMachine::Start();
}

void CHocDnsStateMachine::Stop()
{
    CHocSourceStateMachine::Stop();
    m_rResolver.Stop();
}

void CHocDnsStateMachine::KeepDaemon()
{
    if (IsStarted() && !m_rResolver.IsStarted())
    {
        m_rResolver.Start();
    }
}

void CHocDnsStateMachine::EvHostNameChanged(const CString& rstrName)
{
    if (IsStarted())
    {
        m_rResolver.SetLocalHostName(rstrName);
        m_rResolver.CommitConfig();
    }
}

void CHocDnsStateMachine::EvDomainNameChanged(const CString& rstrName)
{
    if (IsStarted())
    {
        m_rResolver.SetDomainName(rstrName);
        m_rResolver.CommitConfig();
    }
}

void CHocDnsStateMachine::TakeAutomaticValue(const CString& rstrNetwork)
{
    CVector<CSocketAddr> vecServers;
    GetLearned().GetLastDnsServersChange(rstrNetwork, vecServers);
    while (vecServers.GetSize() > IHocProvision::uNUM_DNS_SERVERS)
    {
        vecServers.Erase(vecServers.GetSize() - 1);
    }
    ApplyDnsServers(vecServers);
}

void CHocDnsStateMachine::ApplyDnsServers(const CVector<CSocketAddr>& rvecServers)
{
    m_rResolver.SetRemoteServers(rvecServers);
    m_rResolver.CommitConfig();
    KeepDaemon();
    m_rService.Notify(ms_stDNS_CHANGED);
    if (std::ranges::all_of(rvecServers, [](const CSocketAddr& r) { return r == CSocketAddr::InetBroadcastAddress(); }))
    {
        m_rService.Notify(ms_stDNS_INVALID);
    }
    GetListeners().EvDnsServersChangedA(rvecServers);
    m_rService.OnNewDnsServers();
}

// Domain name

void CHocDomainNameStateMachine::TakeAutomaticValue(const CString& rstrNetwork)
{
    // A stranger has sent it, and it goes into the resolver's file.
    CString strName;
    if (!GetLearned().GetLastDomainNameChange(rstrNetwork, strName) || !ValidateIpHostName(strName, false, false))
    {
        strName = "";
    }
    if (strName != m_strDomainName)
    {
        ApplyDomainName(strName);
    }
}

void CHocDomainNameStateMachine::ApplyDomainName(const CString& rstrName)
{
    m_strDomainName = rstrName;
    if (JxSucceeded(SetSystemDomainName(rstrName)))
    {
        m_rService.GetHocDnsStateMachine().EvDomainNameChanged(rstrName);
        GetListeners().EvDomainNameChangedA(rstrName);
    }
    else
    {
        m_rService.Notify(ms_stCANNOT_SET_DOMAIN, {rstrName});
    }
    m_rService.Notify(ms_stDOMAIN_CHANGED, {GetSystemDomainName()});
}

// Time server

void CHocSntpStateMachine::Start()
{
    CSntpSynchronizer::SetSystemTimeZone(GetProvision().GetStaticTimeZone()); // Also when no server ever comes.
    CHocSourceStateMachine::Start();
}

void CHocSntpStateMachine::Stop()
{
    CHocSourceStateMachine::Stop();
    m_synchronizer.Stop();
}

void CHocSntpStateMachine::RestartSntpSynchronization()
{
    if (IsStarted())
    {
        ConfigureSntpSynchronizer();
        m_synchronizer.Start();
    }
}

void CHocSntpStateMachine::TakeAutomaticValue(const CString& rstrNetwork)
{
    CVector<CString> vecServers;
    GetLearned().GetLastNtpServersChange(rstrNetwork, vecServers);
    // A server in force has a port and this one has none: each lease, and each start, asks for the time anew.
    if (const CFqdn server(vecServers.IsEmpty() ? CString() : *vecServers[0], 0); server != m_server)
    {
        ApplySntpServer(server);
    }
}

void CHocSntpStateMachine::ApplySntpServer(const CFqdn& rServer)
{
    m_server = rServer;
    m_synchronizer.Stop();
    ConfigureSntpSynchronizer();
    m_rService.Notify(ms_stSNTP_CHANGED, {m_server.GetHost(), m_server.GetPort()});
    if (m_server.IsEmpty())
    {
        m_rService.Notify(ms_stSNTP_INVALID);
    }
    else
    {
        m_synchronizer.Start();
    }
    GetListeners().EvSntpServerChangedA(m_synchronizer.GetRemoteServer(), GetProvision().GetStaticTimeZone());
}

void CHocSntpStateMachine::ConfigureSntpSynchronizer()
{
    const IHocProvision& rProvision = GetProvision();
    m_synchronizer.SetRemoteServer(m_server);
    CSntpSynchronizer::SetSystemTimeZone(rProvision.GetStaticTimeZone());
    m_synchronizer.SetSynchronizationPeriodMs(rProvision.GetSntpSynchronizationPeriod() * uMS_PER_MINUTE);
    m_synchronizer.SetSynchronizationPeriodMsOnError(rProvision.GetSntpSynchronizationPeriodOnError() * uMS_PER_MINUTE);
}

} // namespace JxTech
