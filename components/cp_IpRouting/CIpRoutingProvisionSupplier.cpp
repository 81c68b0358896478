/*
 * Holds the routing settings, their status tables and commands, and carries them into the kernel.
 * ApplyConfig hands the configured rows to m_advancedRoutes, if forwarding is enabled, and to
 * m_staticRoutes, then reads the main table back for the status. Events about networks and DHCP
 * come in from the service and update the same two objects. The entry points that the service
 * calls take the mutex themselves; ApplyConfig does not, so Start locks before calling it.
 */
#include "cp_IpRouting/CIpRoutingProvisionSupplier.h"

#include "Config/CVornConfigurable.h"
#include "Config/Validators.h"
#include "EthDevice/CountEthLinks.h"
#include "RuleTables/RuleAddresses.h"

namespace JxTech
{

using namespace MixObject;

namespace
{

using CCells = CVornMixNumberedTableStub::CCells;
using CForwarding = CMixOwnerScalar_IpRouting_Ipv4ForwardingEnable;
using CProtocol = CMixOwnerColumnar_IpRouting_IpRoutesStatus_Protocol;

constexpr SVornMsgInfo ms_stUNABLE_TO_ADD_ROUTE{"UnableToAddRoute", 5, eSEV_ERROR};
constexpr uint8_t uHOST_PREFIX_LENGTH = 32;

bool IsValidText(SUnalignedUInt16 uColumnar, const CString& rstrText)
{
    int nIfIndex = -1;
    switch (uColumnar)
    {
    case IpRoutingAdvancedIpRoutesSourceAddress:
        return IsValidRuleAddress(rstrText, EAddressForm::eSUBNET);
    case IpRoutingAdvancedIpRoutesForwardToNetwork:
        return ValidateNetworkInterfaceName(rstrText);
    case IpRoutingStaticIpRoutesDestination:
        return ValidateIpAddrMask(rstrText, true, false, nFAMILY_INET);
    case IpRoutingStaticIpRoutesGateway:
        return ValidateIpAddr(rstrText, nFAMILY_INET);
    default:
        // What is left are the link columns. Empty means any link; a name has to belong to a link
        // that exists at this moment, and the index itself is not used.
        return rstrText.IsEmpty() || CNetLinkManager::Instance()->GetLinkIfIndex(rstrText, nIfIndex);
    }
}

SRouteConfigInfo ReadRoute(const CMixOwnerRow_IpRouting_StaticIpRoutes& rRow)
{
    SRouteConfigInfo st;
    uint8_t uIgnored = 0;
    ExtractIpAddrMask(rRow.m_Destination.Get(), st.m_destination, st.m_uPrefixLength);
    ExtractIpAddrMask(rRow.m_Gateway.Get(), st.m_gateway, uIgnored);
    if (rRow.m_Destination.Get().View().find('/') == std::string_view::npos)
    {
        st.m_uPrefixLength = uHOST_PREFIX_LENGTH;
    }
    st.m_strLink = rRow.m_Link.Get();
    return st;
}

int32_t ShowProtocol(uint32_t uKernelProtocol)
{
    switch (uKernelProtocol)
    {
    case RTPROT_KERNEL:
        return CProtocol::eKernel;
    case RTPROT_STATIC:
        return CProtocol::eStatic;
    case RTPROT_DHCP:
        return CProtocol::eDhcp;
    // A route added by hand with "ip route add" and no protocol carries RTPROT_BOOT, and so ends
    // up here.
    default:
        return CProtocol::eOther;
    }
}

CCells ShowRoute(const CNetLinkManager::SRoute& rst)
{
    CString strDestination = rst.destination.GetAddress(false);
    strDestination.Format(strDestination.GetSize(), "/%u", rst.uDestPrefixLength);
    return CVornMixNumberedTableStub::MakeCells(rst.strLinkName, strDestination, rst.gateway.GetAddress(false),
                                                ShowProtocol(rst.eProtocol));
}

CCells ShowRoute(const CIpRoutingCtrl::SAdvancedRoute& rst)
{
    return CVornMixNumberedTableStub::MakeCells(rst.m_strSourceAddress, rst.m_strSourceLink, rst.m_strForwardToNetwork,
                                                rst.m_eStatus);
}

} // namespace

CIpRoutingProvisionSupplier::CIpRoutingProvisionSupplier()
    : CRuleProvisionSupplier({IpRoutingConfigModifiedStatus, IpRoutingApplyConfig, IpRoutingRollbackConfig}),
      m_bAdvancedRouting(CountEthLinks() > 1), m_staticRoutes([this](const SRouteConfigInfo& rst) {
          // Called from within CStaticRoutes::Replace, for configured and DHCP routes alike. Retry
          // does not call it, so a route that goes on failing is not reported again with every
          // network that comes up.
          GetConfigurable()->Notify(ms_stUNABLE_TO_ADD_ROUTE, {rst.m_destination.GetAddress(false),
                                                               rst.m_gateway.GetAddress(false), rst.m_strLink});
      })
{
}

// Settings

void CIpRoutingProvisionSupplier::InitializeObjects()
{
    CRuleProvisionSupplier::InitializeObjects();
    AddRules(m_staticIpRoutes, IpRoutingInsertStaticIpRoute);
    // The table keeps no rows of its own: the first function gives their number, the second the
    // cells of one row.
    Add(
        m_ipRoutesStatus, IpRoutingIpRoutesStatus, [this] { return m_vecRoutesStatus.size(); },
        [this](size_t u) { return m_vecRoutesStatus[u]; });
    Add(m_insertStaticIpRoute);
    // On a unit with one link these objects are not registered. IsIpv4ForwardingEnabled tests the
    // same flag before it reads the setting.
    if (m_bAdvancedRouting)
    {
        Add(m_ipv4ForwardingEnable);
        AddRules(m_advancedIpRoutes, IpRoutingInsertAdvancedRoute);
        Add(
            m_advancedIpRoutesStatus, IpRoutingAdvancedIpRoutesStatus, [this] { return m_advancedRoutes.Get().size(); },
            [this](size_t u) { return ShowRoute(m_advancedRoutes.Get()[u]); });
        Add(m_insertAdvancedRoute);
    }
    Add(m_applyConfig);
    Add(m_rollbackConfig);
}

JxResult CIpRoutingProvisionSupplier::CheckText(SUnalignedUInt16 uColumnar, const CString& rstrText,
                                                CVornConfigRequestInfo&, bool bInitializing)
{
    // At the start most links are not there yet.
    return bInitializing || IsValidText(uColumnar, rstrText) ? resS_OK : resFE_MIX_VALUE_OUT_OF_RANGE;
}

void CIpRoutingProvisionSupplier::ApplyScalar(SUnalignedUInt16, const CMixValue&, const CMixValue& rNew,
                                              CVornConfigRequestInfo&, bool bRegistering, bool)
{
    // Registering leaves the kernel alone; StartForwarding reads the value later, when the service
    // allows it.
    if (bRegistering)
    {
        return;
    }
    if (rNew.GetInt32() != CForwarding::eEnable)
    {
        CIpRoutingCtrl::DisableIpForwarding();
        return;
    }
    CIpRoutingCtrl::EnableIpForwarding();
    // With edits pending, the table already has rows that nobody has applied, and installing them
    // here would run ahead of the command. They wait for ApplyConfig, which by then finds
    // forwarding enabled.
    if (!IsConfigModified()) // Without forwarding no advanced route was installed, and nothing else would do it now.
    {
        m_advancedRoutes.Apply(m_advancedIpRoutes);
    }
}

bool CIpRoutingProvisionSupplier::IsIpv4ForwardingEnabled() const
{
    return m_bAdvancedRouting && m_ipv4ForwardingEnable.Get() == CForwarding::eEnable;
}

void CIpRoutingProvisionSupplier::Start()
{
    const CMutexLock lock(GetMutex());
    ApplyConfig();
}

void CIpRoutingProvisionSupplier::StartForwarding()
{
    const CMutexLock lock(GetMutex());
    // The service may come here several times, as related services start; switching on again
    // changes nothing.
    if (IsIpv4ForwardingEnabled())
    {
        CIpRoutingCtrl::EnableIpForwarding();
    }
}

JxResult CIpRoutingProvisionSupplier::ApplyConfig()
{
    // While forwarding is disabled the advanced rows are skipped, and ApplyScalar catches up on
    // them when it is enabled. The result is success even if a static route is refused: that is
    // told by the notification.
    if (IsIpv4ForwardingEnabled())
    {
        m_advancedRoutes.Apply(m_advancedIpRoutes);
    }
    ApplyStaticRoutes();
    return resS_OK;
}

JxResult CIpRoutingProvisionSupplier::RestoreConfig()
{
    // The base has to put the old settings back first, because ApplyConfig reads them from the
    // tables. It runs whatever the base returns, and that result goes to the caller.
    const JxResult res = CRuleProvisionSupplier::RestoreConfig();
    ApplyConfig();
    return res;
}

void CIpRoutingProvisionSupplier::ApplyStaticRoutes()
{
    std::vector<SRouteConfigInfo> vecRoutes;
    for (unsigned u = 0; const auto* pRow = m_staticIpRoutes.GetRowAt(u); ++u)
    {
        vecRoutes.push_back(ReadRoute(*pRow));
    }
    // The empty name stands for the configured routes, so those from DHCP stay untouched. With no
    // rows left, the empty list removes all the configured ones.
    m_staticRoutes.Replace({}, vecRoutes);
    ReadRoutesStatus();
}

void CIpRoutingProvisionSupplier::ReadRoutesStatus()
{
    CVList<CNetLinkManager::SRoute> lstRoutes;
    // Reads IPv4 routes of the main table alone. The routes of a policy rule stand in the table
    // numbered by its priority, and do not show here.
    CNetLinkManager::Instance()->GetRoutes(AF_INET, lstRoutes, false, CNetLinkManager::eROUTE_TABLE_MAIN);
    m_vecRoutesStatus.clear();
    for (const CNetLinkManager::SRoute& rstRoute : lstRoutes)
    {
        m_vecRoutesStatus.push_back(ShowRoute(rstRoute));
    }
}

// Networks

void CIpRoutingProvisionSupplier::OnNetworkAdded(const CString& rstrNetwork)
{
    const CMutexLock lock(GetMutex());
    m_advancedRoutes.OnNetworkAdded(rstrNetwork);
    // A route whose gateway could not be reached before may be accepted now, so those refused
    // earlier get another chance along with those the kernel dropped.
    m_staticRoutes.Retry();
    ReadRoutesStatus();
}

void CIpRoutingProvisionSupplier::OnNetworkRemoved(const CString& rstrNetwork, const CSocketAddr& rAddress)
{
    const CMutexLock lock(GetMutex());
    m_advancedRoutes.OnNetworkRemoved(rstrNetwork, rAddress);
    // The empty list takes away what DHCP gave for this network. Configured routes through it
    // remain as entries, for Retry to add when the network returns. The call locks the mutex a
    // second time in the same thread, so it has to be one that permits this.
    SetClasslessStaticRoutes(rstrNetwork, {});
}

void CIpRoutingProvisionSupplier::OnDefaultRouterChanged(const CString& rstrNetwork, const CString& rstrGateway)
{
    const CMutexLock lock(GetMutex());
    m_advancedRoutes.OnDefaultRouterChanged(rstrNetwork, rstrGateway);
    ReadRoutesStatus();
}

void CIpRoutingProvisionSupplier::SetClasslessStaticRoutes(const CString& rstrNetwork,
                                                           const std::vector<SRouteConfigInfo>& rvecRoutes)
{
    const CMutexLock lock(GetMutex());
    if (!rstrNetwork.IsEmpty()) // An address without a name has no routes: these would be the configured ones.
    {
        m_staticRoutes.Replace(rstrNetwork, rvecRoutes);
    }
    // Also done for an unnamed network, since the main table may have changed with its address.
    ReadRoutesStatus();
}

} // namespace JxTech
