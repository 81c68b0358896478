/*
 * Runs a TCP connection as a small state machine on the socket's servicing thread. ConnectA posts
 * the work, Connect starts a non-blocking connect on a socket that must already be bound, and the
 * first writable event leads to FinishConnect, which reads the outcome and announces it. A
 * connection from a listening socket enters through SetTcpSocket instead and is connected from the
 * start. m_eState decides what a socket or timer event means, so it is changed before a manager is
 * told.
 */
#include "Network/CAsyncTcpSocket.h"

#include "ECom/ECom.h"
#include "Network/CTcpSocket.h"

namespace JxTech
{

CAsyncTcpSocket::CAsyncTcpSocket(IEComUnknown* pOuterIEComUnknown)
    : CAsyncIoSocketBase(pOuterIEComUnknown, []() -> const SKind& {
          // Static, so that the reference which the lambda returns stays valid after the base
          // constructor has run.
          static constexpr SKind s_stKIND = {"CAsyncTcpSocket", g_stFrameworkNetworkCAsyncTcpSocket, "TCP, m=client",
                                             true};
          return s_stKIND;
      }())
{
}

JxResult CAsyncTcpSocket::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    if (!m_bAccepted && OfferIf<IAsyncClientSocket>(this, riid, ppInterface))
    {
        return resS_OK;
    }
    return OfferIf<IPrivateAsyncTcpSocket, IAsyncIoSocket, IAsyncSocket, IAsyncSocketBufferSizeOptions,
                   IAsyncSocketQualityOfServiceOptions, IAsyncSocketTcpOptions>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

CAsyncSocketBase::SystemSocket CAsyncTcpSocket::MakeSystemSocket()
{
    return SystemSocket(new CTcpSocket);
}

void CAsyncTcpSocket::OnBound(const CSocketAddr& rLocalAddress)
{
    Notify(m_pClientMgr, &IAsyncClientSocketMgr::EvAsyncClientSocketMgrBound, &rLocalAddress);
}

// With m_bAccepted cleared, a socket that once held an accepted connection offers
// IAsyncClientSocket again and can connect by itself.
void CAsyncTcpSocket::OnClosed()
{
    m_eState = EState::eIDLE;
    m_bAccepted = false;
}

JxResult CAsyncTcpSocket::ConnectA(const CSocketAddr* pPeerAddress)
{
    if (pPeerAddress == nullptr)
    {
        return Refuse("ConnectA", resFE_INVALID_ARGUMENT);
    }
    // The address is copied because the caller's object may be gone when the lambda runs. The
    // result says whether the work was posted; a failed connect arrives later as an error event.
    return PostToThread([this, peerAddress = *pPeerAddress] {
        m_peerAddress = peerAddress;
        m_uAttempts = 0;
        Connect();
    });
}

// Also runs again after a port pause. The socket may have been closed meanwhile, hence the check
// at each start.
void CAsyncTcpSocket::Connect()
{
    if (m_pSocket == nullptr || !m_pSocket->IsBound())
    {
        NotifyError(Refuse("InternalConnectA", resFE_INVALID_STATE));
        return;
    }

    JxResult res = IoSocket().Connect(&m_peerAddress);
    CSocketAddr::EAddressFamily eFamily{};
    m_pSocket->GetAddressFamily(&eFamily); // A peer of the other family gives the same result.
    // Counts failures while the chosen port is still taken. Failures 1 to 29 each start a pause of
    // 100 ms; the 30th makes the counter 30, which is not below uPORT_ATTEMPTS, and is reported
    // after about 2.9 s. A peer of the other family is reported at once, since waiting would not
    // help.
    if (res == resFE_INVALID_ARGUMENT && eFamily == m_peerAddress.GetAddressFamily() && ++m_uAttempts < uPORT_ATTEMPTS)
    {
        m_pITimerService->StartTimer(this, eTIMER_PORT, uPORT_PAUSE_MS, nullptr, ITimerService::eONCE);
        return;
    }
    // Would-block is the normal answer of a non-blocking connect in progress. An immediate success
    // takes the same path, so FinishConnect announces both.
    if (JxSucceeded(res) || res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
    {
        m_eState = EState::eCONNECTING;
        res = EnableEvents(eSOCKET_EXCEPTION | eSOCKET_READABLE | eSOCKET_WRITABLE);
    }
    if (JxFailed(res))
    {
        NotifyError(res);
        return;
    }
    // Starts once the connect is under way, so the port pauses before it do not count towards the
    // timeout.
    if (m_uConnectTimeoutMs != uNO_TIMEOUT)
    {
        m_pITimerService->StartTimer(this, eTIMER_CONNECT, m_uConnectTimeoutMs, nullptr, ITimerService::eONCE);
    }
}

void CAsyncTcpSocket::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped && uTimer == eTIMER_PORT)
    {
        Connect();
        return;
    }
    // A timeout that comes after the connect has ended, either way, is ignored.
    if (bStopped || m_eState != EState::eCONNECTING)
    {
        return;
    }
    // The user closes.
    DisableEvents(eSOCKET_EXCEPTION | eSOCKET_READABLE | eSOCKET_WRITABLE);
    NotifyError(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST);
}

// Writable is handled before readable on purpose. If both arrive together during a connect,
// FinishConnect announces the connection first and the data is then reported in the same call; if
// the connect failed, the state is eIDLE and the readable event is dropped.
void CAsyncTcpSocket::EvSocketServiceMgrAwaken(int, unsigned uEvents, void*)
{
    if ((uEvents & eSOCKET_WRITABLE) != 0)
    {
        if (m_eState == EState::eCONNECTING)
        {
            FinishConnect();
        }
        else if (m_eState == EState::eCONNECTED)
        {
            Notify(m_pIoMgr, &IAsyncIoSocketMgr::EvAsyncIoSocketMgrReadyToSend);
        }
    }
    if ((uEvents & eSOCKET_READABLE) != 0 && m_eState == EState::eCONNECTED)
    {
        Notify(m_pIoMgr, &IAsyncIoSocketMgr::EvAsyncIoSocketMgrReadyToRecv);
    }
}

void CAsyncTcpSocket::FinishConnect()
{
    m_pITimerService->DropAllTimers(this);

    // Writable says that the connect has ended, not that it succeeded: the socket's pending error
    // tells. Any error is reported as a refused connection.
    unsigned uError = 0;
    JxResult res = GetSockOptError(m_pSocket->GetHandle(), &uError);
    if (JxFailed(res) || uError != 0)
    {
        res = Refuse("EvSocketServiceMgrAwaken", resFE_TAVIKFW_NET_SOCK_CONNREFUSED);
    }
    else
    {
        res = DisableEvents(eSOCKET_EXCEPTION);
    }
    if (JxFailed(res))
    {
        m_eState = EState::eIDLE;
        NotifyError(res);
        return;
    }
    m_eState = EState::eCONNECTED;
    Notify(m_pClientMgr, &IAsyncClientSocketMgr::EvAsyncClientSocketMgrConnected);
}

// Would-block is no error for the user: the readable event is enabled again, and the call succeeds
// with 0 bytes if that does.
JxResult CAsyncTcpSocket::FinishRecv(JxResult res, unsigned uSize, unsigned* puReceived)
{
    if (res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
    {
        return EnableEvents(eSOCKET_READABLE);
    }
    // 0 bytes mean the end of the stream unless 0 were asked for. The event is posted, so it
    // follows the return of Recv; if two Recv calls meet the end before it runs, the first lambda
    // changes the state and the second does nothing.
    if (JxSucceeded(res) && *puReceived == 0 && uSize != 0)
    {
        PostToThread([this] {
            // Not for the next connection of the same socket.
            if (m_eState == EState::eCONNECTED)
            {
                m_eState = EState::eCLOSED_BY_PEER;
                NotifyClosedByPeer();
            }
        });
    }
    return res;
}

// Takes ownership on success alone: m_pSocket is set after the last step that can fail, so after
// an error the caller still owns the socket. It is refused once there is a socket or a client
// manager.
JxResult CAsyncTcpSocket::SetTcpSocket(CTcpSocket* pTcpSocket)
{
    return OnThread([&] {
        if (pTcpSocket == nullptr || m_pSocket != nullptr || m_pClientMgr != nullptr)
        {
            return Refuse("SetTcpSocket", pTcpSocket == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        JxResult res = pTcpSocket->SetBlocking(false);
        if (JxSucceeded(res))
        {
            res = RegisterSocket(*pTcpSocket);
        }
        if (JxFailed(res))
        {
            return res;
        }
        res = m_pISocketService->EnableEventsDetection(pTcpSocket->GetHandle(), eSOCKET_READABLE);
        if (JxFailed(res))
        {
            // Undoes the registration, as the caller keeps this handle.
            m_pISocketService->UnregisterSocket(pTcpSocket->GetHandle(), nullptr);
            return res;
        }
        m_pSocket.reset(pTcpSocket);
        m_eState = EState::eCONNECTED;
        m_bAccepted = true;
        return res;
    });
}

void CAsyncTcpSocket::SetConnectTimeoutMs(uint64_t uTimeoutMs)
{
    // Used by the next connect that gets under way; a timer already running keeps its time.
    OnThread([&] { m_uConnectTimeoutMs = uTimeoutMs; });
}

JxResult InitializeCAsyncTcpSocket()
{
    return RegisterECom(CLSID_CAsyncTcpSocket, &CreateEComObject<CAsyncTcpSocket>);
}

void FinalizeCAsyncTcpSocket()
{
    UnregisterECom(CLSID_CAsyncTcpSocket);
}

} // namespace JxTech
