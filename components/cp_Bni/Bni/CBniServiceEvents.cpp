#include "Bni/CBniProvisionSupplier.h"
#include "Bni/CBniService.h"
#include "Bni/SBniConnInfo.h"
#include "Kernel/CTimer.h"
#include "NetLink/CNetworkUtils.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

namespace
{

// Anybody on a link may send them, and each may change addresses and routes that many services follow. A router sends
// one in three seconds.
constexpr unsigned uMAX_ADVERTISEMENTS_PER_SECOND = 10;

bool HasDuplicate(const SBniConnInfo& rConn)
{
    return std::ranges::any_of(rConn.m_mapstNetworks,
                               [](const auto& r) { return r.second.m_eStatus == EConnStatus::eNETWORK_CONFLICT; });
}

} // namespace

void CBniService::PrivEvOnLink(int nIfIndex, auto pfnEvent, const auto&... arguments)
{
    for (const auto& [rstrName, rpConn] : m_mapConns)
    {
        if (nIfIndex > 0 && rpConn->m_connStateMachine.GetIfIndex() == nIfIndex)
        {
            rpConn->m_connStateMachine.PrivEv(pfnEvent, arguments...);
        }
    }
}

void CBniService::EvNetworkAdded(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork)
{
    PostNetworkEvent("added", &CBniService::OnNetworkAdded, uIfIndex, rAddress, rstrNetwork);
}

void CBniService::EvNetworkConflict(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork)
{
    PostNetworkEvent("conflict", &CBniService::OnNetworkConflict, uIfIndex, rAddress, rstrNetwork);
}

void CBniService::EvNetworkRemoved(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork)
{
    PostNetworkEvent("deleted", &CBniService::OnNetworkRemoved, uIfIndex, rAddress, rstrNetwork);
}

void CBniService::PostNetworkEvent(const char* pszEvent, FNetworkHandler pfnHandler, unsigned uIfIndex,
                                   const CSocketAddr& rAddress, const CString& rstrNetwork)
{
    PostToThread([this, pszEvent, pfnHandler, uIfIndex, address = rAddress, strNetwork = rstrNetwork] {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_INFO, "Network %s index(%u) ip(%s) name(%s)", pszEvent, uIfIndex,
                            address.GetAddress(true).CStr(), strNetwork.CStr());
        if (!strNetwork.IsEmpty())
        {
            (this->*pfnHandler)(uIfIndex, address, strNetwork);
        }
    });
}

void CBniService::OnNetworkAdded(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork)
{
    if (SBniConnInfo* const pConn = FindOwner(rstrNetwork))
    {
        pConn->m_connStateMachine.PrivEv(&CConnState::EvDadResult, rAddress, true);
    }
    else if (IsStarted())
    {
        m_pProvision->NetworkAdded(rstrNetwork);
    }
    if (CNetworkUtils::IsLinkLocal(rAddress))
    {
        PrivEvOnLink(static_cast<int>(uIfIndex), &CConnState::EvIpv6LinkLocalReady);
    }
    GetEventDispatcher<CIfTableEventDispatcher>().EvNetworkAddedA(uIfIndex, rAddress, rstrNetwork);
}

void CBniService::OnNetworkConflict(unsigned, const CSocketAddr& rAddress, const CString& rstrNetwork)
{
    if (SBniConnInfo* const pConn = FindOwner(rstrNetwork))
    {
        pConn->m_connStateMachine.PrivEv(&CConnState::EvDadResult, rAddress, false);
    }
}

void CBniService::OnNetworkRemoved(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork)
{
    SBniConnInfo* const pOwner = FindOwner(rstrNetwork);
    if (pOwner != nullptr)
    {
        pOwner->m_connStateMachine.PrivEv(&CConnState::EvNetworkRemoved, rAddress);
    }
    else if (IsStarted())
    {
        m_pProvision->NetworkRemoved(rstrNetwork);
    }
    // Two interfaces whose addresses other hosts have would wake each other for ever.
    const bool bWasDuplicate = pOwner != nullptr && HasDuplicate(*pOwner);
    for (const auto& [rstrName, rpConn] : m_mapConns)
    {
        if (rpConn.get() != pOwner && !CNetworkUtils::IsLinkLocal(rAddress) && !m_bStopping &&
            !(bWasDuplicate && HasDuplicate(*rpConn)))
        {
            rpConn->m_connStateMachine.PrivEv(&CConnState::EvVerifyNetworkConflict);
        }
    }
    GetEventDispatcher<CIfTableEventDispatcher>().EvNetworkRemovedA(uIfIndex, rAddress, rstrNetwork);
}

void CBniService::EvRouterAdvertisementReceived(const SRouterAdvertisement& rstAdvertisement)
{
    auto& [ruSecond, ruCount] = m_mapAdvertisements[rstAdvertisement.nIfIndex];
    const uint64_t uNow = CTimer::GetSystemUpTimeMs() / uMS_PER_SECOND;
    if (std::exchange(ruSecond, uNow) != uNow)
    {
        ruCount = 0;
    }
    if (++ruCount > uMAX_ADVERTISEMENTS_PER_SECOND)
    {
        return;
    }
    PostToThread([this, st = rstAdvertisement] {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "Router advertisement index(%d) routerIp(%s) prefixes(%u)",
                            st.nIfIndex, st.routerAddr.GetAddress(true).CStr(), st.lstPrefixes.GetSize());
        PrivEvOnLink(st.nIfIndex, &CConnState::EvIpv6RouterAdvertisementReceived, st);
    });
}

void CBniService::EvLinkAddedA(uint32_t, const CString& rstrLink)
{
    m_pProvision->LinkAdded(rstrLink);
}

void CBniService::EvLinkRemovedA(uint32_t, const CString& rstrLink)
{
    m_pProvision->LinkRemoved(rstrLink);
}

void CBniService::OnLinkChanged(const CString& rstrLink, int nIfIndex)
{
    for (const auto& [rstrName, rpConn] : m_mapConns)
    {
        if (GetProvision().GetNetworkLinkName(rstrName) == rstrLink)
        {
            rpConn->m_connStateMachine.SetIfIndex(nIfIndex);
            rpConn->m_connStateMachine.ConfigChanged(true, false);
        }
    }
}

} // namespace JxTech
