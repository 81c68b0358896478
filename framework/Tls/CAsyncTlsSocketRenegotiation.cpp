/*
 * Decides when a TLS connection renegotiates and what follows. A request of the user, the end of
 * the period or too many bytes make it due; Progress is called to act on a request,
 * BeginRenegotiation sets the state and the timers, and FinishRenegotiation compares the peer's
 * chain with the known one to see whether a new approval is needed. The setters run their change
 * on the socket's thread, where the rest of the state lives.
 */
#include "Tls/CAsyncTlsSocket.h"

namespace JxTech
{

JxResult CAsyncTlsSocket::RenegotiateA(uint64_t uTimeoutMs)
{
    return PostToThread([this, uTimeoutMs] { Renegotiate(uTimeoutMs); });
}

void CAsyncTlsSocket::Renegotiate(uint64_t uTimeoutMs)
{
    // One request at a time: neither one that still waits to begin nor one of the user's under way
    // may exist, and no close may be pending.
    const bool bPossible = m_uRequestedTimeoutMs == 0 && !m_bRenegotiationRequested && !m_bCloseRequested;
    if (bPossible && m_eState == eCLOSED_BY_PEER_TLS)
    {
        // The peer has ended TLS, so nothing is left to renegotiate and the request counts as
        // completed at once.
        Notify(m_pRenegotiationMgr, &IAsyncTlsRenegotiationMgr::EvAsyncTlsRenegotiationMgrCompleted);
    }
    else if (bPossible && IsEstablished())
    {
        m_uRequestedTimeoutMs = uTimeoutMs;
        Progress();
    }
    else
    {
        Refuse("InternalRenegotiateA", resFE_INVALID_STATE);
        // A closed socket only reports the error; in other states a request out of place fails the
        // whole connection.
        m_eState == eCLOSED ? NotifyError(resFE_INVALID_STATE) : Fail(resFE_INVALID_STATE);
    }
}

bool CAsyncTlsSocket::IsRenegotiationDue() const
{
    // It begins only when the user has taken all that was received.
    if (m_eState != eCONNECTED_TLS || m_bCloseRequested || m_pConnection->HasUnread())
    {
        return false;
    }
    // The directions are not added up: 40000 bytes received and 40000 sent stay below the default
    // of 65536, and 65537 in either one exceed it. A threshold of 0 turns this cause off.
    const bool bManyBytes =
        m_uRenegotiationThreshold != 0 && std::max(m_uReceivedBytes, m_uSentBytes) > m_uRenegotiationThreshold;
    return m_uRequestedTimeoutMs != 0 || m_bRenegotiationPeriodOver || bManyBytes;
}

void CAsyncTlsSocket::BeginRenegotiation(uint64_t uTimeoutMs)
{
    m_eState = eRENEGOTIATING;
    RestartTimer(eTIMER_RENEGOTIATE, 0);
    RestartTimer(eTIMER_RENEGOTIATION, uTimeoutMs);
}

void CAsyncTlsSocket::FinishRenegotiation()
{
    RestartTimer(eTIMER_RENEGOTIATION, 0);
    m_bRenegotiationPeriodOver = false;
    m_uReceivedBytes = 0;
    m_uSentBytes = 0;

    CCertificateChain chain;
    const JxResult res = m_pConnection->GetPeerChain(&chain);
    if (JxFailed(res))
    {
        Fail(Refuse("RenegotiatingTls", res));
        return;
    }
    if (chain == m_peerChain)
    {
        m_eState = eCONNECTED_TLS;
        // Posted, because this may run within a call of the user. The state is checked again,
        // since a close or an error can come before the posted work has its turn.
        PostToThread([this] {
            if (IsEstablished())
            {
                FinishHandshake();
            }
        });
        return;
    }
    m_peerChain = chain;
    m_eState = eRENEGOTIATING_AWAITING_APPROVAL;
    PostToThread([this] {
        if (m_eState == eRENEGOTIATING_AWAITING_APPROVAL)
        {
            AskForApproval();
        }
    });
}

JxResult CAsyncTlsSocket::EnableRenegotiationNotification(bool bNotifyAll)
{
    return OnThread([&] {
        m_bNotifyAllRenegotiations = bNotifyAll;
        return resS_OK;
    });
}

JxResult CAsyncTlsSocket::SetAutoRenegotiationThreshold(unsigned uBytes)
{
    return OnThread([&] {
        m_uRenegotiationThreshold = uBytes;
        return resS_OK;
    });
}

JxResult CAsyncTlsSocket::SetAutoRenegotiationPeriodMs(uint64_t uPeriodMs)
{
    return OnThread([&] {
        m_uRenegotiationPeriodMs = uPeriodMs;
        if (m_eState == eCONNECTED_TLS)
        {
            RestartTimer(eTIMER_RENEGOTIATE, uPeriodMs);
        }
        return resS_OK;
    });
}

JxResult CAsyncTlsSocket::SetRenegotiationTimeoutMs(uint64_t uTimeoutMs)
{
    return OnThread([&] {
        m_uRenegotiationTimeoutMs = uTimeoutMs;
        // Outside this state the value is only stored. Within it, the timer starts anew with the
        // full new time, not with what was left of the old.
        if (m_eState == eRENEGOTIATING)
        {
            RestartTimer(eTIMER_RENEGOTIATION, uTimeoutMs);
        }
        return resS_OK;
    });
}

JxResult CAsyncTlsSocket::SetAsyncTlsRenegotiationMgr(IAsyncTlsRenegotiationMgr* pMgr)
{
    return OnThread([&] {
        m_pRenegotiationMgr = pMgr;
        return resS_OK;
    });
}

} // namespace JxTech
