/*
 * Binds each packet of a SIP context to a persistent connection and holds requests back while
 * theirs is gone. UpdatePacket picks the connection; a request that has to wait is queued, and a
 * timer looks again until it can go on through its request context. OnSendFailure decides which
 * failed requests get another try and records them in m_vecpLost, which makes the next
 * UpdatePacket queue them. Clearing the service stops the timer and fails what still waits.
 */
#include "SipCoreSvc/CSipPersistentConnectionSvc.h"

#include "Network/ISocket.h"
#include "SipCore/SipCoreResults.h"
#include "SipCore/SipStackObjects.h"
#include "SipCoreSvc/CSipPersistentConnectionList.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint64_t uLOOK_MS = 500;
constexpr unsigned uMAX_LOOKS = 10; // A new call is not kept waiting for a server that is away.

// After its connection was chosen.
bool IsDown(JxResult resChoice, const CSipPacket& rPacket)
{
    // When IsUp has no answer for the packet, it counts as up and is not held back.
    return JxFailed(resChoice) ||
           (g_pSipPersistentConnectionList != nullptr && !g_pSipPersistentConnectionList->IsUp(rPacket).value_or(true));
}

} // namespace

JxResult CSipPersistentConnectionSvc::SetSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection* pSwitchback)
{
    if (pSwitchback == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
                 "CSipPersistentConnectionSvc(%p)::SetSwitchbackPersistentConnection()-pSwitchbackPersistentConnection "
                 "is NULL.",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    m_switchback = CEComPtr<ISipSwitchbackPersistentConnection>::Share(pSwitchback);
    return resS_OK;
}

JxResult CSipPersistentConnectionSvc::UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    const JxResult res = ChooseConnection(rPacket);
    // The end of a lost connection may not have been told yet.
    const bool bLost = std::ranges::count(m_vecpLost, &rReqCtx) != 0;
    // A request recorded as lost waits for at least one look, even when its connection seems up.
    // Of the others only a BYE whose connection is down waits; the rest go on with their result,
    // even a failure.
    if (m_bCleared || (!bLost && !(rPacket.IsRequest(eSIP_METHOD_BYE) && IsDown(res, rPacket))))
    {
        return res;
    }
    m_vecstWaiting.push_back({CEComPtr<ISipRequestContext>::Share(&rReqCtx), CNewSipPacketPtr::Share(&rPacket)});
    m_timer.Start(uLOOK_MS);
    return resSW_SIPCORE_WAIT_ASYNC_RESPONSE;
}

void CSipPersistentConnectionSvc::LookForConnections()
{
    const auto self = CEComPtr<ISipPersistentConnectionSvc>::Share(this); // Whose context may be given up meanwhile.
    // The list is taken out first: a request that goes on here can bring new ones through
    // UpdatePacket, which would otherwise grow the vector under the loop.
    for (SWaiting& rst : std::exchange(m_vecstWaiting, {}))
    {
        const JxResult res = ChooseConnection(*rst.m_packet);
        // A BYE never reaches the count and waits without limit. For others, looks 1 to 9 queue
        // the request again, and the 10th, after about 5 s, hands on whatever ChooseConnection
        // gave. m_bCleared is read anew for each entry, because continuing an earlier one may have
        // led to ClearConnectionSvc.
        if (!m_bCleared && IsDown(res, *rst.m_packet) &&
            (rst.m_packet->IsRequest(eSIP_METHOD_BYE) || ++rst.m_uLooks < uMAX_LOOKS))
        {
            m_vecstWaiting.push_back(std::move(rst));
            m_timer.Start(uLOOK_MS);
            continue;
        }
        rst.m_reqCtx->ContinueUpdatePacket(res, *rst.m_packet);
    }
}

void CSipPersistentConnectionSvc::ClearConnectionSvc()
{
    // Set before all else, so that neither UpdatePacket nor a retry from OnSendFailure queues
    // anything from here on.
    m_bCleared = true;
    m_timer.Stop();
    // A request ends only with an outcome.
    PostToCore([vecstWaiting = std::exchange(m_vecstWaiting, {})] {
        for (const SWaiting& rst : vecstWaiting)
        {
            rst.m_reqCtx->ContinueUpdatePacket(resFE_SIPCORE_PACKET_UPDATE_FAILED, *rst.m_packet);
        }
    });
}

void CSipPersistentConnectionSvc::ReleaseRcsConnectionSvc(ISipRequestContext& rReqCtx)
{
    // The list holds bare pointers: an entry left behind would make a later context at the same
    // address look like one that was lost.
    std::erase(m_vecpLost, &rReqCtx);
    CSipSharedConnectionSvc::ReleaseRcsConnectionSvc(rReqCtx);
}

JxResult CSipPersistentConnectionSvc::ChooseConnection(CSipPacket& rPacket)
{
    if (g_pSipPersistentConnectionList == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
                 "CSipPersistentConnectionSvc(%p)::UpdatePacket-Attemptingto update packet before the list is set",
                 this);
        return resS_OK;
    }
    if (!m_switchback)
    {
        g_pSipPersistentConnectionList->UpdatePacket(rPacket, m_pPersistentConnection);
        return resS_OK;
    }
    const JxResult res = m_switchback->UpdatePacket(rPacket, m_pPersistentConnection);
    if (JxFailed(res))
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
            "CSipPersistentConnectionSvc(%p)::UpdatePacket()-Block the packet as it was not updated by the switchback.",
            this);
    }
    return res;
}

JxResult CSipPersistentConnectionSvc::OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                                    JxResult resReason, ERetryState& reRetryState)
{
    // These say nothing about the connection.
    if (resReason == resFE_SIPCORE_PACKET_UPDATE_FAILED || resReason == resFE_SIPCORE_REQUEST_CANCELLED)
    {
        return resS_OK;
    }
    if (g_pSipPersistentConnectionList == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipPersistentConnectionSvc>,
                 "CSipPersistentConnectionSvc(%p)::OnSendFailure-Failure occurred before the list is set", this);
        return resS_OK;
    }
    // Tests whether IsUp has an answer, not whether that answer is true: a connection that is down
    // still counts as persistent.
    const bool bPersistent = rPacket.IsRequest() && g_pSipPersistentConnectionList->IsUp(rPacket);
    const bool bLost = bPersistent && resReason == resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST;
    if (!bLost)
    {
        g_pSipPersistentConnectionList->SipErrorOnConnection(m_pPersistentConnection, rPacket, resReason);
    }
    // A server that is cut off does not hear that the call is over.
    const bool bUnheard = bPersistent && resReason == resFE_TIMEOUT && rPacket.IsRequest(eSIP_METHOD_BYE);
    // Not without end: it may close whatever brings the request. A BYE can be lost twice, in the silence and then with
    // the connection.
    const int nRetries = rPacket.IsRequest(eSIP_METHOD_BYE) ? 2 : 1;
    // Each retry adds an entry, so the count is the number of retries so far. A BYE that times out
    // (0 becomes 1) and is then lost with its connection (1 becomes 2) gets no third retry.
    // eRETRYING_ELSEWHERE keeps CSipReqCtxServerLocationSvc from striking the target off its list.
    if ((bLost || bUnheard) && !m_bCleared && std::ranges::count(m_vecpLost, &rReqCtx) < nRetries)
    {
        m_vecpLost.push_back(&rReqCtx);
        reRetryState = eRETRYING_ELSEWHERE;
        return resSW_SIPCORE_MUST_RETRY;
    }
    return resS_OK;
}

} // namespace JxTech
