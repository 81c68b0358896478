#include "Bni/StaticStates.h"

#include "Bni/DhcpOptions.h"

namespace JxTech
{

void CStaticComplexState::EntryAction()
{
    m_bStaticIpv6 = GetProvision().GetConnectionType(m_rstrName) == eCONN_TYPE_IP6_STATIC;
    CreateNetwork(m_rstrName, GetProvision().GetStaticIpAddr(m_rstrName));
}

void CStaticComplexState::ActivatedAction()
{
    if (m_bStaticIpv6)
    {
        const bool bReady = m_rService.GetIpv6Links().IsIpv6ReadyOnLink(m_rMachine.GetIfIndex());
        m_rService.GetIpv6Links().AddIpv6OnLink(m_rMachine.GetIfIndex());
        if (!bReady)
        {
            return;
        }
    }
    GoTo(IsUsable(true) ? eSTATIC_OK : eSTATIC_INVALID_CONFIG);
}

void CStaticComplexState::ExitAction()
{
    if (m_bStaticIpv6)
    {
        m_rService.GetIpv6Links().RemoveIpv6OnLink(m_rMachine.GetIfIndex());
    }
    m_rConn.m_mapstNetworks.clear();
}

void CStaticComplexState::EvIpv6LinkLocalReady()
{
    if (m_bStaticIpv6)
    {
        GoTo(IsUsable(true) ? eSTATIC_OK : eSTATIC_INVALID_CONFIG);
    }
}

void CStaticComplexState::EvVerifyNetworkConflict()
{
    if (m_rMachine.IsIn(eSTATIC_INVALID_CONFIG) && IsUsable(false))
    {
        GoTo(eSTATIC_OK);
    }
}

void CStaticComplexState::EvStaticConfigChanged()
{
    if (GetProvision().GetStaticIpAddr(m_rstrName) != GetOnlyNetwork())
    {
        GoTo(eDISABLED);
    }
}

bool CStaticComplexState::IsUsable(bool bNotify) const
{
    SNetworkInfo& rstNetwork = GetOnlyNetwork();
    if (!rstNetwork.IsValid(m_bStaticIpv6))
    {
        rstNetwork.m_eStatus = EConnStatus::eINVALID_CONFIG;
        return false;
    }
    return ClaimSubnet(rstNetwork, bNotify);
}

void CStaticOkState::ExitAction()
{
    m_rConn.m_autoConfig.ClearAutoConfigData();
    Uninstall(GetOnlyNetwork());
}

void CStaticOkState::EvDadResult(const CSocketAddr& rAddress, bool bUnique)
{
    if (rAddress != GetOnlyNetwork().m_address)
    {
        return;
    }
    if (!bUnique)
    {
        GiveUpDuplicate(GetOnlyNetwork());
        GoTo(eSTATIC_INVALID_CONFIG);
    }
    else if (!GetRouters().IsEmpty()) // Only now can it be reached.
    {
        m_rConn.m_autoConfig.OnRoutersReceived(GetRouters());
    }
}

void CStaticOkState::EvStaticConfigChanged()
{
    if (GetProvision().GetStaticIpAddr(m_rstrName) != GetOnlyNetwork())
    {
        GoTo(eDISABLED);
        return;
    }
    m_rConn.m_autoConfig.OnRoutersReceived(GetRouters());
}

void CStaticOkState::EvConflicting(const CString&)
{
    GetOnlyNetwork().m_eStatus = EConnStatus::eINVALID_CONFIG;
    GoTo(eSTATIC_INVALID_CONFIG);
}

CVector<CString> CStaticOkState::GetRouters() const
{
    return SplitWords(GetProvision().GetStaticDefaultRouter(m_rstrName));
}

} // namespace JxTech
