#include "SipCoreSvc/CSipTargetReuseSvc.h"

#include "SipCoreSvc/CSipReqCtxServerLocationSvc.h"
#include "SipTransport/SipTransportResults.h"

#include <algorithm>

namespace JxTech
{

// What the application sees

JxResult CSipTargetReuseSvc::GetNextHopUri(CSipUri& rUri)
{
    if (!m_nextHopUri)
    {
        return resFE_FAIL;
    }
    rUri = *m_nextHopUri;
    return resS_OK;
}

JxResult CSipTargetReuseSvc::GetResolvedTargets(CResolvedTargets& rvecstTargets)
{
    if (m_vecstTargets.empty())
    {
        return resFE_FAIL;
    }
    rvecstTargets = m_vecstTargets;
    return resS_OK;
}

JxResult CSipTargetReuseSvc::SetResolvedTargets(CResolvedTargets vecstTargets)
{
    if (!m_nextHopUri)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::SetResolvedTargets- No next hop URI; cannot set resolved URIs.", this);
        return resFE_FAIL;
    }
    m_vecstTargets = std::move(vecstTargets);
    return resS_OK;
}

JxResult CSipTargetReuseSvc::GetCurrentTarget(ESipTransport& reTransport, CSocketAddr& rAddress)
{
    if (!m_current)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::GetCurrentTarget- No current target!", this);
        return resFE_FAIL;
    }
    reTransport = m_current->m_eTransport;
    rAddress = m_current->m_address;
    return resS_OK;
}

JxResult CSipTargetReuseSvc::GetCurrentTargetIndex(unsigned& ruIndex)
{
    ruIndex = 0;
    if (!m_current)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::GetCurrentTargetIndex- No current target!", this);
        return resFE_FAIL;
    }
    const size_t uIndex = Find(*m_current);
    if (uIndex == m_vecstTargets.size())
    {
        return resFE_FAIL;
    }
    ruIndex = static_cast<unsigned>(uIndex);
    return resS_OK;
}

JxResult CSipTargetReuseSvc::SetCurrentTargetIndex(unsigned uIndex)
{
    if (m_vecstTargets.empty())
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::SetCurrentTargetIndex- No resolved target list!", this);
        return resFE_FAIL;
    }
    if (uIndex >= m_vecstTargets.size())
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::SetCurrentTargetIndex- Invalid index (%u >= %u)!", this, uIndex,
                 static_cast<unsigned>(m_vecstTargets.size()));
        return resFE_FAIL;
    }
    m_current = m_vecstTargets[uIndex];
    return resS_OK;
}

bool CSipTargetReuseSvc::IsHigherPriorityTarget(ESipTransport eTransport, const CSocketAddr& rAddress)
{
    const size_t uIndex = Find({rAddress, eTransport});
    if (uIndex == m_vecstTargets.size())
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::IsHigherPriorityTarget()-Given target was not found in the list", this);
        return false;
    }
    return IsHigherPriorityTargetIndex(static_cast<unsigned>(uIndex));
}

bool CSipTargetReuseSvc::IsHigherPriorityTargetIndex(unsigned uIndex)
{
    unsigned uCurrent = 0;
    return JxSucceeded(GetCurrentTargetIndex(uCurrent)) && uIndex < uCurrent;
}

JxResult CSipTargetReuseSvc::SetTargetListModifier(CServerLocator::CTargetListModifier modifier,
                                                   CServerLocator::CTargetListModifier& rPrevious)
{
    if (!modifier)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::SetTargetListModifier- No new modifier.", this);
        return resFE_INVALID_ARGUMENT;
    }
    rPrevious = std::exchange(m_modifier, std::move(modifier));
    return resS_OK;
}

// Requests

JxResult CSipTargetReuseSvc::UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    CSipReqCtxServerLocationSvc::ResetBroadcastAddress(rPacket);
    if (rPacket.IsResponse())
    {
        return CSipReqCtxServerLocationSvc::KeepTarget(rPacket);
    }
    if (std::erase(m_vecpRetrying, &rReqCtx) != 0)
    {
        return GoToCurrentTarget(rPacket);
    }
    const JxResult res = CSipReqCtxServerLocationSvc::LocateNextHop(
        rReqCtx, rPacket, m_uTransports, [this](CSipPacket& rRequest, CServerLocator::CTargets lststTargets) {
            return OnLocated(rRequest, std::move(lststTargets));
        });
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::ResolveNewUri()-Unable to resolve uri", this);
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    return res;
}

JxResult CSipTargetReuseSvc::OnLocated(CSipPacket& rRequest, CServerLocator::CTargets lststTargets)
{
    const CSipUri& rNextHopUri = rRequest.GetNextHopUri();
    if (!m_nextHopUri || !(*m_nextHopUri == rNextHopUri))
    {
        m_nextHopUri = rNextHopUri;
        m_vecstTargets.clear();
        if (m_pMgr != nullptr)
        {
            m_pMgr->EvNextHopUriChanged(*this, rNextHopUri);
        }
    }

    CServerLocator::StatelessModeListModifier(lststTargets);
    if (m_modifier)
    {
        m_modifier(rNextHopUri.GetHostPort(), lststTargets);
    }
    // While the name servers are out of reach, the targets that are known still serve.
    if (CResolvedTargets vecstTargets = CServerLocator::Flatten(lststTargets); !vecstTargets.empty())
    {
        m_vecstTargets = std::move(vecstTargets);
        if (m_pMgr != nullptr)
        {
            m_pMgr->EvTargetsResolved(*this, rNextHopUri, m_vecstTargets, m_current ? &*m_current : nullptr);
        }
    }
    if (m_vecstTargets.empty())
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::UpdateLocation()-No target is defined", this);
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    const size_t uCurrent = m_current ? Find(*m_current) : m_vecstTargets.size();
    Select(uCurrent < m_vecstTargets.size() ? uCurrent : 0);
    return GoToCurrentTarget(rRequest);
}

JxResult CSipTargetReuseSvc::GoToCurrentTarget(CSipPacket& rRequest)
{
    if (!m_current)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::UpdateLocation()-No target is defined", this);
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    const bool bLimitSize = m_current->m_eTransport == eUDP && !m_bSizeLimitUsed;
    m_bSizeLimitUsed |= bLimitSize;
    CSipReqCtxServerLocationSvc::SetTarget(rRequest, *m_current, bLimitSize);
    return resS_OK;
}

JxResult CSipTargetReuseSvc::OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, JxResult resReason,
                                           ERetryState& reRetryState)
{
    if (reRetryState != eNOT_RETRYING)
    {
        return resS_OK;
    }
    if (rPacket.GetPeerAddr() == CSocketAddr::InetBroadcastAddress())
    {
        m_vecstTargets.clear(); // It had none of them: the next request looks them up anew.
        return resS_OK;
    }
    reRetryState = eNEXT_TARGET; // Nobody else is to try again when there is none.
    if (rPacket.IsResponse())
    {
        return resFE_FAIL;
    }

    const SResolvedTarget stFailed{rPacket.GetPeerAddr(), rPacket.GetTransport()};
    if (m_pMgr != nullptr && m_current == stFailed)
    {
        m_pMgr->EvCurrentTargetFailed(*this, stFailed.m_eTransport, stFailed.m_address, resReason);
    }
    // Other requests may have moved on meanwhile: this one goes on from where it was. One that went over a persistent
    // connection was at none of the targets.
    size_t uFailed = Find(stFailed);
    if (uFailed == m_vecstTargets.size() && m_current)
    {
        uFailed = Find(*m_current);
    }
    if (uFailed == m_vecstTargets.size() || !(*m_nextHopUri == rPacket.GetNextHopUri()))
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>,
                 "CSipTargetReuseSvc(%p)::OnSendFailure()- No current target!", this);
        return resFE_FAIL;
    }

    size_t uNext = uFailed + 1;
    if (resReason == resFE_SIPTRANSPORT_PACKET_TOO_LARGE)
    {
        CServerLocator::MoveUdpBack(std::span(m_vecstTargets).subspan(uFailed));
        uNext = uFailed; // Perhaps the same one, now without a limit.
    }
    if (uNext == m_vecstTargets.size())
    {
        JxTrace2(nullptr, g_stSipNode<CSipTargetReuseSvc>, "CSipTargetReuseSvc(%p)::OnSendFailure()-All target failed",
                 this);
        m_current.reset(); // The next request begins with the first one again.
        return resFE_FAIL;
    }
    Select(uNext);
    m_vecpRetrying.push_back(&rReqCtx);
    return resSW_SIPCORE_MUST_RETRY;
}

void CSipTargetReuseSvc::ReleaseRcsConnectionSvc(ISipRequestContext& rReqCtx)
{
    std::erase(m_vecpRetrying, &rReqCtx);
    CSipSharedConnectionSvc::ReleaseRcsConnectionSvc(rReqCtx);
}

size_t CSipTargetReuseSvc::Find(const SResolvedTarget& rstTarget) const
{
    return static_cast<size_t>(std::find(m_vecstTargets.begin(), m_vecstTargets.end(), rstTarget) -
                               m_vecstTargets.begin());
}

void CSipTargetReuseSvc::Select(size_t uIndex)
{
    m_current = m_vecstTargets[uIndex];
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvCurrentTargetSelected(*this, m_current->m_eTransport, m_current->m_address);
    }
}

} // namespace JxTech
