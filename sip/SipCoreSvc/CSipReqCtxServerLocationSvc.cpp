/*
 * Resolves the next hop of a packet into a list of targets and walks it from the front.
 * UpdatePacket fills the list when it is empty, and ChooseTarget orders it and has the first
 * target written into the packet. OnSendFailure strikes that target off and asks for a retry,
 * which comes back through UpdatePacket. A lookup or a short wait for the chooser can make this
 * asynchronous; the result then goes to ContinueUpdatePacket. The last peer, and within an attempt
 * the target list, are shared with CSipServerLocationSvc and outlive the request.
 */
#include "SipCoreSvc/CSipReqCtxServerLocationSvc.h"

#include "SipCore/ISipRequestContext.h"
#include "SipCore/SipCoreResults.h"
#include "SipTransport/SipTransportResults.h"

#include <algorithm>

namespace JxTech
{

JxResult CSipReqCtxServerLocationSvc::UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    ResetBroadcastAddress(rPacket);
    // Once a send has failed, a response no longer follows the way of its request but gets a
    // lookup of its own.
    if (rPacket.IsResponse() && !m_bSendFailed)
    {
        return KeepTarget(rPacket);
    }
    // Targets are left from an earlier try, or from an earlier request of the same attempt, so
    // nothing is looked up again.
    if (!m_pTargets->empty())
    {
        return ChooseTarget(rReqCtx, rPacket, {});
    }
    const auto goThere = [this, &rReqCtx](CSipPacket& rLocated, CServerLocator::CTargets lststTargets) {
        if (m_bStateless)
        {
            CServerLocator::StatelessModeListModifier(lststTargets);
        }
        // Copied before the modifier runs, so the chooser also sees what the modifier takes out.
        const std::vector<CServerLocator::STarget> vecstFound = CServerLocator::Flatten(lststTargets);
        if (m_modifier)
        {
            m_modifier(rLocated.GetNextHopUri().GetHostPort(), lststTargets);
        }
        *m_pTargets = CServerLocator::Flatten(lststTargets);
        return ChooseTarget(rReqCtx, rLocated, vecstFound);
    };
    const JxResult res = LocateNextHop(rReqCtx, rPacket, m_uTransports, goThere);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipReqCtxServerLocationSvc>,
                 "CSipReqCtxServerLocationSvc(%p)::UpdatePacket-Unable to resolve uri", this);
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    return res;
}

JxResult CSipReqCtxServerLocationSvc::ChooseTarget(ISipRequestContext& rReqCtx, CSipPacket& rPacket,
                                                   const std::vector<CServerLocator::STarget>& rvecstFound)
{
    const bool bInDialog = rPacket.IsRequest() && (rPacket.IsNextHopOfPeer() || rPacket.GetTag(eHDR_TO));
    // The order of the conditions matters: with a chooser, Arrange runs for each request, and
    // m_bWaited is spent only when it returned false outside a dialog. The second pass, from the
    // timer, finds m_bWaited set and goes on with whatever order there is. The same happens at
    // once if the timer cannot start.
    if (m_pChooser && rPacket.IsRequest() && !m_pChooser->Arrange(rPacket, rvecstFound, *m_pTargets) && !bInDialog &&
        !std::exchange(m_bWaited, true) && JxSucceeded(m_moment.Start(uMOMENT_MS)))
    {
        m_goOn = [this, reqCtx = CEComPtr<ISipRequestContext>::Share(&rReqCtx),
                  packet = CNewSipPacketPtr::Share(&rPacket), vecstFound = rvecstFound] {
            reqCtx->ContinueUpdatePacket(ChooseTarget(*reqCtx, *packet, vecstFound), *packet);
        };
        return resSW_SIPCORE_WAIT_ASYNC_RESPONSE;
    }
    if (bInDialog) // Another server of the name may not know it. One that has called may have done so from any port.
    {
        // Sorts by transport in the order given, then by the peer's address, then by the exact
        // peer. With UDP A, TCP A, UDP B, TCP B and TCP B as the peer, the result is UDP B, UDP A,
        // TCP B, TCP A. The keys are iterators into a copy, as the sort moves the elements of the
        // list itself.
        const std::vector<CServerLocator::STarget> vecstGiven = *m_pTargets;
        std::ranges::stable_sort(*m_pTargets, {}, [&](const CServerLocator::STarget& rst) {
            return std::tuple(std::ranges::find(vecstGiven, rst.m_eTransport, &CServerLocator::STarget::m_eTransport),
                              !rst.m_address.IsEqualAddress(m_pPeer->m_address), !(rst == *m_pPeer));
        });
    }
    return GoToFirstTarget(rPacket);
}

void CSipReqCtxServerLocationSvc::OnSendSuccess(ISipRequestContext&, const CSipPacket& rPacket)
{
    if (!rPacket.IsRequest())
    {
        return;
    }
    *m_pPeer = {rPacket.GetPeerAddr(), rPacket.GetTransport()};
    if (m_pChooser)
    {
        m_pChooser->OnAnswered(rPacket);
    }
}

bool CSipReqCtxServerLocationSvc::IsServersFailure(JxResult resReason)
{
    return resReason != resFE_SIPCORE_PACKET_UPDATE_FAILED && resReason != resFE_SIPCORE_REQUEST_CANCELLED &&
           resReason != resFE_SIPTRANSPORT_PACKET_TOO_LARGE;
}

JxResult CSipReqCtxServerLocationSvc::LocateNextHop(ISipRequestContext& rReqCtx, CSipPacket& rPacket,
                                                    unsigned uTransports, CUseTargets useTargets)
{
    CServerLocator::CTargets lststTargets;
    const JxResult res = CServerLocator::ResolveUri(
        rPacket.GetNextHopUri(), lststTargets,
        [reqCtx = CEComPtr<ISipRequestContext>::Share(&rReqCtx), packet = CNewSipPacketPtr::Share(&rPacket),
         useTargets](auto lststResolved) {
            // The function may itself begin a wait, as ChooseTarget does. The end of that wait
            // continues the request, so doing it here too would continue it twice.
            const JxResult res = useTargets(*packet, std::move(lststResolved));
            if (res != resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
            {
                reqCtx->ContinueUpdatePacket(res, *packet);
            }
        },
        nullptr, rPacket.IsNextHopOfPeer(), uTransports);
    return res == resS_OK ? useTargets(rPacket, std::move(lststTargets)) : res;
}

JxResult CSipReqCtxServerLocationSvc::GoToFirstTarget(CSipPacket& rPacket)
{
    if (m_pTargets->empty())
    {
        JxTrace2(nullptr, g_stSipNode<CSipReqCtxServerLocationSvc>,
                 "CSipReqCtxServerLocationSvc(%p)::UpdateLocation-no NAPTR records available", this);
        return resFE_SIPCORE_PACKET_UPDATE_FAILED;
    }
    // Only the first UDP send carries the limit. If a request of 1500 bytes is refused at the
    // default 1300 and UDP is the only transport, OnSendFailure keeps the target and the second
    // try goes out over UDP without a limit.
    const bool bLimitSize = rPacket.IsRequest() && m_pTargets->front().m_eTransport == eUDP && !m_bSizeLimitUsed;
    m_bSizeLimitUsed |= bLimitSize;
    SetTarget(rPacket, m_pTargets->front(), bLimitSize);
    return resS_OK;
}

void CSipReqCtxServerLocationSvc::SetTarget(CSipPacket& rPacket, const CServerLocator::STarget& rstTarget,
                                            bool bLimitSize)
{
    rPacket.SetLocalAddr(CSocketAddr());
    rPacket.SetPeerAddr(rstTarget.m_address);
    rPacket.SetTransport(rstTarget.m_eTransport);
    rPacket.AllowNewConnections(true);
    rPacket.SetMaxSize(bLimitSize ? ms_uUdpMaxSizeThreshold : CSipPacket::uNO_SIZE_LIMIT);
}

JxResult CSipReqCtxServerLocationSvc::KeepTarget(CSipPacket& rResponse)
{
    const CSipHeader* const pVia = rResponse.GetHeaderList().Get(eHDR_VIA, nullptr, 1);
    if (pVia == nullptr)
    {
        return resFE_FAIL;
    }
    // Without rport the local port is left open and a new connection is allowed. With it the local
    // address stays, as the response has to leave from where the request came in.
    if (rResponse.GetTransport() == eUDP && pVia->GetParam("rport") == nullptr)
    {
        CSocketAddr localAddr = rResponse.GetLocalAddr();
        localAddr.SetPort(0);
        rResponse.SetLocalAddr(localAddr);
        rResponse.AllowNewConnections(true);
    }
    return resS_OK;
}

void CSipReqCtxServerLocationSvc::ResetBroadcastAddress(CSipPacket& rPacket)
{
    if (rPacket.GetPeerAddr() == CSocketAddr::InetBroadcastAddress())
    {
        rPacket.SetPeerAddr(CSocketAddr::InetAnyAddress());
    }
}

JxResult CSipReqCtxServerLocationSvc::OnSendFailure(ISipRequestContext&, const CSipPacket& rPacket, JxResult resReason,
                                                    ERetryState& reRetryState)
{
    // Another service, such as CSipPersistentConnectionSvc, has already arranged the retry, so the
    // current target is not struck off.
    if (reRetryState == eRETRYING_ELSEWHERE)
    {
        return resS_OK;
    }
    if (rPacket.GetPeerAddr() == CSocketAddr::InetBroadcastAddress())
    {
        m_pTargets->clear(); // It had none of them: they are looked up anew.
        m_bSendFailed = false;
        return resSW_SIPCORE_MUST_RETRY;
    }
    if (m_pChooser && rPacket.IsRequest() && IsServersFailure(resReason))
    {
        m_pChooser->OnFailed(rPacket, JxFailed(resReason));
    }
    reRetryState = eNEXT_TARGET;
    const bool bFirstFailure = !std::exchange(m_bSendFailed, true);
    if (m_pTargets->empty())
    {
        // A response that went the way of its request has no targets yet. With m_bSendFailed now
        // set, the retry looks up its next hop; a second failure with an empty list ends it.
        if (rPacket.IsResponse() && bFirstFailure)
        {
            return resSW_SIPCORE_MUST_RETRY; // It may get through to where its Via says.
        }
        JxTrace2(nullptr, g_stSipNode<CSipReqCtxServerLocationSvc>,
                 "CSipReqCtxServerLocationSvc(%p)::OnSendFailure-No more target to try.", this);
        return resFE_FAIL;
    }

    if (resReason == resFE_SIPTRANSPORT_PACKET_TOO_LARGE)
    {
        CServerLocator::MoveUdpBack(*m_pTargets);
        return resSW_SIPCORE_MUST_RETRY;
    }
    m_pTargets->erase(m_pTargets->begin());
    if (m_pTargets->empty())
    {
        JxTrace2(nullptr, g_stSipNode<CSipReqCtxServerLocationSvc>,
                 "CSipReqCtxServerLocationSvc(%p)::OnSendFailure-All target tried", this);
        return resFE_FAIL;
    }
    return resSW_SIPCORE_MUST_RETRY;
}

} // namespace JxTech
