#include "Bni/CBniService.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Bni/BniMessages.h"
#include "Bni/CBniProvisionSupplier.h"
#include "Bni/DaemonMessages.h"
#include "Bni/SBniConnInfo.h"
#include "Daemons/DaemonFiles.h"
#include "DcmCore/UnitIdentity.h"
#include "Eth/CEthService.h"
#include "NetLink/CNetLinkManager.h"
#include "NetLink/CNetworkUtils.h"
#include "Services/ICwmpCtrl.h"
#include "Services/IHocCtrl.h"

#include <cstdio>
#include <utility>

namespace JxTech
{

using namespace BniMessage;

namespace
{

constexpr uint16_t uHOST_SERVICE = 700;
constexpr uint16_t uSTART_ORDER = 400;

enum ETimer : unsigned
{
    eTIMER_PARTIAL_RESET,
    eTIMER_CHECK_DAEMONS
};
constexpr uint64_t uPARTIAL_RESET_DELAY_MS = 500;
constexpr uint64_t uCHECK_DAEMONS_PERIOD_MS = 5000;

// The address by which the default router is reached; the any address when that cannot be told.
CSocketAddr FindNfsAddress(const CNetLinkManager& rNetLink)
{
    CSocketAddr router;
    CSocketAddr address;
    CString strNetwork;
    if (!rNetLink.GetDefaultRouter(AF_INET, router, CNetLinkManager::eROUTE_TABLE_MAIN) ||
        !rNetLink.IsIpReachable(router, strNetwork, address, true))
    {
        JxTrace3(nullptr, g_stAllTracesNode, "BNI was not able to detect the IPv4 address used by NFS");
    }
    return address;
}

void ReconcileKernelNetworks()
{
    CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    rNetLink.AddNetworkInfo(szNETWORK_LOOP, CSocketAddr(CSocketAddr::eINET_LOOPBACK), 8, GetLinkIfIndex("lo"));
    rNetLink.AddNetworkInfo(szNETWORK_LOOP_V6, CSocketAddr(CSocketAddr::eINET6_LOOPBACK), 128, GetLinkIfIndex("lo"));

    const CSocketAddr nfsAddress = VornIsRunningInNfs() ? FindNfsAddress(rNetLink) : CSocketAddr();
    const bool bAnyMayBeNfs = VornIsRunningInNfs() && !nfsAddress.IsValidAddress();
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    rNetLink.GetNetworks(lstNetworks, false, 0, false);
    for (const CNetLinkManager::SNetwork& rst : lstNetworks)
    {
        if (rst.ipAddress == nfsAddress)
        {
            rNetLink.AddNetworkInfo(szNETWORK_UPLINK, rst.ipAddress, rst.uPrefixLength, rst.uIfIndex);
        }
        else if (rst.ipAddress.GetAddressFamily() == CSocketAddr::eINET ? !bAnyMayBeNfs
                                                                        : !CNetworkUtils::IsLinkLocal(rst.ipAddress))
        {
            rNetLink.RemoveNetwork(rst.uIfIndex, rst.ipAddress, rst.uPrefixLength, rst.strName);
        }
    }
}

} // namespace

CBniService::CBniService(const CEthService& rEthService, std::function<bool()> isVlanOverrideEnabled)
    : m_rEthService(rEthService), m_isVlanOverrideEnabled(std::move(isVlanOverrideEnabled))
{
}

CBniService::~CBniService() = default;

JxResult CBniService::Initialize(CVornComponent* pComponent)
{
    DaemonFiles::MakeFolders();
    ReconcileKernelNetworks();
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {uHOST_SERVICE, CEthService::uNUM_KEY},
                                     .m_uStartOrder = uSTART_ORDER,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC | eFLAG_PARTIAL_RESET});
}

void CBniService::OnServiceStarting()
{
    OnServiceStopped(); // After a start that has failed.
    m_pProvision = std::make_unique<CBniProvisionSupplier>(*this);
    m_pProvision->Initialize(this);
}

void CBniService::StartServiceA()
{
    GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, this);
    m_dhcpClientCtrl.Publish(szTEXT_KEY, this, this);
    m_bniCtrl.Publish(szTEXT_KEY, this, this);
    CNetLinkManager::Instance()->SetNetLinkEventMgr(this);
    if (!m_pProvision->AcceptsIpv6Redirects())
    {
        SetIcmpRedirect(false);
    }
    m_pITimerService->StartTimer(this, eTIMER_CHECK_DAEMONS, uCHECK_DAEMONS_PERIOD_MS, nullptr,
                                 ITimerService::eAFTER_SERVICE);

    EnableAllConns();
    NotifyStartCompleted(true);
    if (m_bPartialResetPending)
    {
        m_pITimerService->StartTimer(this, eTIMER_PARTIAL_RESET, uPARTIAL_RESET_DELAY_MS, nullptr,
                                     ITimerService::eONCE);
    }
}

void CBniService::EnableAllConns()
{
    CVList<CNetLinkManager::SLink> lstLinks;
    CNetLinkManager::Instance()->GetLinks(lstLinks, false);
    for (const CNetLinkManager::SLink& rstLink : lstLinks)
    {
        if (IsLinkUp(rstLink.strName))
        {
            OnLinkChanged(rstLink.strName, rstLink.nIfIndex);
        }
    }
}

void CBniService::StopServiceA()
{
    if (std::exchange(m_bStopping, true))
    {
        puts("Bni state machine - Event \"EvServiceStop\" not handled in current state \"Stopped\", sending event to "
             "parent state \"Root\"\n"
             "Bni state machine - Event \"EvServiceStop\" not handled in top-level state \"Root\"");
        return;
    }
    StopListening();
    StopNextConn();
}

void CBniService::StopListening()
{
    m_dhcpClientCtrl.Withdraw();
    m_bniCtrl.Withdraw();
    GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
    StopTimer(eTIMER_PARTIAL_RESET);
    StopTimer(eTIMER_CHECK_DAEMONS);
}

// One at a time, for each may take seconds, and so that the others have heard of the last network before the end.
void CBniService::StopNextConn()
{
    if (!m_bStopping)
    {
        return;
    }
    if (m_mapConns.empty())
    {
        NotifyStopCompleted(true);
        return;
    }
    RemoveConn(CString(m_mapConns.begin()->first));
    PostToThread([this] { StopNextConn(); });
}

// It also comes without a stop, or in the middle of one that has taken too long.
void CBniService::OnServiceStopped()
{
    StopListening();
    m_bStopping = false;
    while (!m_mapConns.empty())
    {
        RemoveConn(CString(m_mapConns.begin()->first));
    }
    CNetLinkManager::Instance()->SetNetLinkEventMgr(nullptr);
    m_pProvision.reset();
}

void CBniService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped && uTimer == eTIMER_PARTIAL_RESET)
    {
        m_bPartialResetPending = false;
        m_pProvision->OnPartialReset();
    }
    else if (!bStopped)
    {
        for (const auto& [rstrName, rpConn] : m_mapConns)
        {
            CheckDaemons(*rpConn);
        }
        m_ipv6Links.KeepIpv6();
    }
}

JxResult CBniService::AddConn(const CString& rstrName)
{
    if (m_mapConns.contains(rstrName))
    {
        return resFE_DUPLICATE;
    }
    CNetLinkManager::Instance()->SetNetworkConfigured(rstrName, true);
    const auto& rpConn = m_mapConns[rstrName] = std::make_unique<SBniConnInfo>(*this, rstrName);
    rpConn->m_connStateMachine.Start();
    return resS_OK;
}

// No event of a machine leads here, so none is deleted while it runs.
JxResult CBniService::RemoveConn(const CString& rstrName)
{
    const auto conn = m_mapConns.extract(rstrName);
    if (conn.empty())
    {
        return resFE_FAIL;
    }
    CNetLinkManager::Instance()->SetNetworkConfigured(rstrName, false);
    conn.mapped()->m_connStateMachine.Stop();
    return resS_OK;
}

SBniConnInfo* CBniService::FindConnInfo(const CString& rstrName) const
{
    const auto it = m_mapConns.find(rstrName);
    return it == m_mapConns.end() ? nullptr : it->second.get();
}

SBniConnInfo* CBniService::FindOwner(const CString& rstrNetwork) const
{
    // An interface may be named like its link.
    return rstrNetwork.View().ends_with(CNetLinkManager::szLINK_LOCAL_SUFFIX)
               ? nullptr
               : FindConnInfo(CNetworkUtils::GetNetworkBaseName(rstrNetwork));
}

void CBniService::OnConfigChanged(const CString& rstrName, EConfigElement eElement, bool bImmediate)
{
    SBniConnInfo* const pConn = FindConnInfo(rstrName);
    if (pConn == nullptr)
    {
        return; // The service is stopping, or has not heard of the row yet.
    }
    const bool bStaticOnly =
        eElement == eCONFIG_ELEMENT_STATIC_IP_ADDR || eElement == eCONFIG_ELEMENT_STATIC_DEFAULT_ROUTER;
    if (bStaticOnly)
    {
        Notify(stSTATIC_CONFIG_CHANGED, {rstrName});
    }
    if (eElement == eCONFIG_ELEMENT_LINK)
    {
        pConn->m_connStateMachine.SetIfIndex(GetLinkIfIndex(GetProvision().GetNetworkLinkName(rstrName)));
    }
    pConn->m_connStateMachine.ConfigChanged(bImmediate, bStaticOnly);
}

void CBniService::OnDhcpConfigChanged()
{
    for (const auto& [rstrName, rpConn] : m_mapConns)
    {
        if (GetProvision().GetConnectionType(rstrName) == eCONN_TYPE_DHCP)
        {
            rpConn->m_connStateMachine.ConfigChanged(false, false);
        }
    }
}

void CBniService::OnPppConfigChanged()
{
    for (const auto& [rstrName, rpConn] : m_mapConns)
    {
        if (GetProvision().GetConnectionType(rstrName) == eCONN_TYPE_PPP)
        {
            Notify(stPPP_CONFIG_CHANGED, {rstrName});
            rpConn->m_connStateMachine.PrivEv(&CConnState::EvPppConfigChanged);
        }
    }
}

void CBniService::SetIcmpRedirect(bool bAcceptIpv6) const
{
    const CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    const auto set = [&](const CString& rstrDevice) {
        rNetLink.SetIPv6ConfValue(rstrDevice, "accept_redirects", bAcceptIpv6);
    };
    set("all");
    set("default");
    CVList<CNetLinkManager::SLink> lstLinks;
    rNetLink.GetLinks(lstLinks, false);
    for (const CNetLinkManager::SLink& rstLink : lstLinks)
    {
        set(rstLink.strName);
    }
}

IBniProvision& CBniService::GetProvision() const
{
    return *m_pProvision;
}

bool CBniService::IsLinkUp(const CString& rstrLink) const
{
    return m_rEthService.IsLinkUp(rstrLink);
}

CDhcpClient::SSettings CBniService::GetDhcpSettings(const SBniConnInfo& rConn, bool bIpv6) const
{
    const SUnitIdentity stUnit = GetUnitIdentity();
    CDhcpClient::SSettings st{.m_strNetwork = rConn.m_strName,
                              .m_strLink = rConn.m_connStateMachine.GetActualLink(),
                              .m_bIpv6 = bIpv6,
                              .m_bRaManaged = rConn.m_bRaManaged,
                              .m_bRaOtherConfig = rConn.m_bRaOtherConfig,
                              .m_eIdentifier = GetProvision().GetDhcpClientIdentifierPresentation(),
                              .m_strMacAddress = stUnit.m_strMac,
                              .m_strVendorClass =
                                  m_strDhcpVendorClass.IsEmpty() ? stUnit.m_strProduct : m_strDhcpVendorClass,
                              .m_bClasslessRoutes = GetProvision().IsDhcpClientClasslessStaticRouteRequested()};
    st.m_uMtu = m_rEthService.GetLinkMtu(st.m_strLink);
    if (const auto spHoc = QueryCtrl<IHocCtrl>("Hoc"))
    {
        spHoc->GetHostNameS(st.m_strHostName);
    }
    CString strOption;
    if (const auto spCwmp = QueryCtrl<ICwmpCtrl>("Cwmp"); spCwmp != nullptr && spCwmp->GetDhcpOption(strOption))
    {
        st.m_strVendorClass += "; " + strOption;
    }
    return st;
}

CPppDaemon::SSettings CBniService::GetPppSettings(const SBniConnInfo& rConn) const
{
    const CString& rstrLink = rConn.m_connStateMachine.GetActualLink();
    return {.m_strNetwork = rConn.m_strName,
            .m_strLink = rstrLink,
            .m_uMtu = m_rEthService.GetLinkMtu(rstrLink),
            .m_strServiceName = GetProvision().GetPppServiceName(),
            .m_eAuthentication = GetProvision().GetPppAuthenticationProtocol(),
            .m_strIdentity = GetProvision().GetPppIdentity(),
            .m_strSecret = GetProvision().GetPppSecret()};
}

std::optional<CBniService::SConflict> CBniService::IsIfAddressInConflict(const SPrefixedAddress& rstAddress,
                                                                         const CString& rstrNetwork) const
{
    if (!rstAddress.m_address.IsValidAddress())
    {
        return std::nullopt;
    }
    const CString strInterface = CNetworkUtils::GetNetworkBaseName(rstrNetwork);
    const bool bIpv6 = rstAddress.m_address.GetAddressFamily() == CSocketAddr::eINET6;
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    CNetLinkManager::Instance()->GetNetworks(lstNetworks, false, bIpv6 ? AF_INET6 : AF_INET, true);

    // A wide subnet may cover several, and one that wins is enough.
    std::optional<SConflict> conflict;
    for (const CNetLinkManager::SNetwork& rst : lstNetworks)
    {
        const CString strOther = CNetworkUtils::GetNetworkBaseName(rst.strName);
        if (strOther.IsEmpty() || strOther == strInterface ||
            !CNetworkUtils::CompareSubnets(rstAddress.m_address, rstAddress.m_uPrefixLength, rst.ipAddress,
                                           rst.uPrefixLength))
        {
            continue;
        }
        // The loopback has no interface that could give way.
        if (FindOwner(rst.strName) == nullptr ||
            GetProvision().GetNetworkPriority(strOther) >= GetProvision().GetNetworkPriority(strInterface))
        {
            return SConflict{rst.strName, true};
        }
        conflict = SConflict{rst.strName, false};
    }
    return conflict;
}

std::vector<CString> CBniService::ClearSubnet(const SPrefixedAddress& rstAddress, const CString& rstrNetwork) const
{
    std::vector<CString> vecTold;
    while (const auto conflict = IsIfAddressInConflict(rstAddress, rstrNetwork))
    {
        if (!vecTold.empty() && vecTold.back() == conflict->m_strNetwork)
        {
            break; // The address of an NFS root stays, however often it is told.
        }
        NotifyNetworkConflict(vecTold.emplace_back(conflict->m_strNetwork));
    }
    return vecTold;
}

void CBniService::NotifyNetworkConflict(const CString& rstrNetwork) const
{
    if (SBniConnInfo* const pConn = FindOwner(rstrNetwork); JX_ASSERT(pConn != nullptr))
    {
        pConn->m_connStateMachine.PrivEv(&CConnState::EvConflicting, rstrNetwork);
    }
}

void CBniService::RestartDhcpClientA(const CString& rstrInterface)
{
    if (SBniConnInfo* const pConn = FindConnInfo(rstrInterface))
    {
        pConn->m_dhcpClient.RestartDhcpClient();
    }
}

void CBniService::SetNetworkInterfaceLinkA(const CString& rstrInterface, const CString& rstrLink)
{
    if (SBniConnInfo* const pConn = FindOwner(rstrInterface))
    {
        pConn->m_connStateMachine.SetIfIndex(GetLinkIfIndex(rstrLink));
        pConn->m_connStateMachine.ConfigChanged(false, false);
    }
}

void CBniService::RestoreNetworkInterfaceLinkA(const CString& rstrInterface)
{
    OnConfigChanged(CNetworkUtils::GetNetworkBaseName(rstrInterface), eCONFIG_ELEMENT_LINK);
}

} // namespace JxTech
