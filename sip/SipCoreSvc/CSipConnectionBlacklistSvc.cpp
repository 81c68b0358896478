#include "SipCoreSvc/CSipConnectionBlacklistSvc.h"

#include "SipCore/SipStackObjects.h"
#include "SipCoreSvc/CSipConnectionBlacklist.h"
#include "SipCoreSvc/CSipReqCtxServerLocationSvc.h"
#include "SipCoreSvc/CSipTargetReuseSvc.h"

#include <algorithm>

namespace JxTech
{

JxResult CSipConnectionBlacklistSvc::InitializeInstance()
{
    if (const CEComPtr<ISipServerLocationSvc> location = GetFromContext<ISipServerLocationSvc>(); location)
    {
        // The requests that use it keep the context, and this service with it.
        return location->SetTargetListModifier(
            [this](const CHostPort& rHostPort, CServerLocator::CTargets& rlststTargets) {
                LocationListFilter(rlststTargets);
                if (m_previousListFilter)
                {
                    m_previousListFilter(rHostPort, rlststTargets);
                }
            },
            m_previousListFilter);
    }
    m_bFilterByLocation = false;
    if (!GetFromContext<ISipTargetReuseSvc>())
    {
        JxTrace2(nullptr, g_stSipNode<CSipConnectionBlacklistSvc>,
                 "CSipConnectionBlacklistSvc(%p)::InitializeInstance- ISipServerLocationSvc or ISipTargetReuseSvc must "
                 "be attached before the "
                 "ISipConnectionBlacklistSvc",
                 this);
        return resFE_FAIL;
    }
    return resS_OK;
}

// When all targets have failed lately, the first one is tried nevertheless.
void CSipConnectionBlacklistSvc::LocationListFilter(CServerLocator::CTargets& rlststTargets)
{
    if (g_pSipConnectionBlacklist == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipConnectionBlacklistSvc>,
                 "CSipConnectionBlacklistSvc(static)::LocationListFilter-Blacklist is NULL.");
        return;
    }
    const auto isUsable = [](const CServerLocator::STarget& rstTarget) {
        return !g_pSipConnectionBlacklist->IsBlacklisted(rstTarget.m_address, rstTarget.m_eTransport);
    };
    const std::vector<CServerLocator::STarget> vecstTargets = CServerLocator::Flatten(rlststTargets);
    const bool bAnyUsable = std::any_of(vecstTargets.begin(), vecstTargets.end(), isUsable);
    CServerLocator::NaptrListCleanup(rlststTargets, [&](const CServerLocator::STarget& rstTarget) {
        return bAnyUsable ? isUsable(rstTarget) : rstTarget == vecstTargets.front();
    });
}

JxResult CSipConnectionBlacklistSvc::UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    // A peer that waits for a response is there, whatever happened before.
    if (!m_bFilterByLocation && rPacket.IsRequest() && g_pSipConnectionBlacklist != nullptr &&
        g_pSipConnectionBlacklist->IsBlacklisted(rPacket.GetPeerAddr(), rPacket.GetTransport()))
    {
        JxTrace2(nullptr, g_stSipNode<CSipConnectionBlacklistSvc>,
                 "CSipConnectionBlacklistSvc(%p)::UpdatePacket(%p, %p)-Packet blocked", this, &rReqCtx, &rPacket);
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    return resS_OK;
}

void CSipConnectionBlacklistSvc::OnSendSuccess(ISipRequestContext&, const CSipPacket& rPacket)
{
    if (g_pSipConnectionBlacklist == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipConnectionBlacklistSvc>,
                 "CSipConnectionBlacklistSvc(%p)::OnSendSuccess-Blacklist is NULL.", this);
        return;
    }
    g_pSipConnectionBlacklist->RemoveFromBlacklist(rPacket.GetPeerAddr(), rPacket.GetTransport());
}

JxResult CSipConnectionBlacklistSvc::OnSendFailure(ISipRequestContext&, const CSipPacket& rPacket, JxResult resReason,
                                                   ERetryState& reRetryState)
{
    if (!CSipReqCtxServerLocationSvc::IsServersFailure(resReason) || reRetryState == eRETRYING_ELSEWHERE ||
        !rPacket.GetPeerAddr().IsValidAddress() || rPacket.GetPeerAddr().GetPort() == 0)
    {
        return resFE_FAIL;
    }
    if (g_pSipConnectionBlacklist == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipConnectionBlacklistSvc>,
                 "CSipConnectionBlacklistSvc(%p)::OnSendFailure-Blacklist is NULL.", this);
        return resFE_FAIL;
    }
    g_pSipConnectionBlacklist->AddToBlacklist(rPacket.GetPeerAddr(), rPacket.GetTransport());
    return resFE_FAIL;
}

} // namespace JxTech
