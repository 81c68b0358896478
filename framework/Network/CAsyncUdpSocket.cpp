/*
 * Carries datagrams on the servicing thread, either with one fixed peer or with an address for
 * each datagram. Whether the underlying socket is connected selects the manager that hears of its
 * events, and RecvFrom and SendTo are refused while it is connected. Reading works in rounds: a
 * readable event invites the user to receive, and FinishRecv enables the event again when a
 * receive brings no data. The user should therefore receive until 0 bytes come back.
 */
#include "Network/CAsyncUdpSocket.h"

#include "ECom/ECom.h"
#include "Network/CUdpSocket.h"

namespace JxTech
{

CAsyncUdpSocket::CAsyncUdpSocket(IEComUnknown* pOuterIEComUnknown)
    : CAsyncIoSocketBase(pOuterIEComUnknown, []() -> const SKind& {
          // Static, because the base class receives it by reference.
          static constexpr SKind s_stKIND = {"CAsyncUdpSocket", g_stFrameworkNetworkCAsyncUdpSocket, "UDP", false};
          return s_stKIND;
      }())
{
}

JxResult CAsyncUdpSocket::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<IAsyncClientSocket, IAsyncIoSocket, IAsyncSocket, IAsyncSocketBufferSizeOptions,
                   IAsyncSocketQualityOfServiceOptions, IAsyncSocketUdpOptions, IAsyncUnconnectedIoSocket>(this, riid,
                                                                                                           ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

CAsyncSocketBase::SystemSocket CAsyncUdpSocket::MakeSystemSocket()
{
    return SystemSocket(new CUdpSocket);
}

// With a manager already set, listening begins here; an unconnected manager set later starts it in
// SetAsyncUnconnectedIoSocketMgr.
void CAsyncUdpSocket::OnBound(const CSocketAddr& rLocalAddress)
{
    if (m_pIoMgr != nullptr || m_pUnconnectedIoMgr != nullptr)
    {
        EnableEvents(eSOCKET_READABLE);
    }
    Notify(m_pClientMgr, &IAsyncClientSocketMgr::EvAsyncClientSocketMgrBound, &rLocalAddress);
}

// Both paths report the outcome of the connect as an event, and the return value only tells
// whether the work was accepted. From another thread everything is posted, with a copy of the
// address, and the state of the socket is checked when the lambda runs.
JxResult CAsyncUdpSocket::ConnectA(const CSocketAddr* pPeerAddress)
{
    if (pPeerAddress == nullptr)
    {
        return Refuse("ConnectA", resFE_INVALID_ARGUMENT);
    }
    if (!IsOnThread())
    {
        return PostToThread([this, peerAddress = *pPeerAddress] {
            const bool bBound = m_pSocket != nullptr && m_pSocket->IsBound();
            FinishConnect(bBound ? IoSocket().Connect(&peerAddress) : Refuse("InternalConnectA", resFE_INVALID_STATE));
        });
    }
    if (m_pSocket == nullptr)
    {
        return Refuse("ConnectA", resFE_INVALID_STATE);
    }
    // The connect happens here, while the capture is initialised and before anything is posted.
    // The lambda carries just its result, so the manager is not called from within ConnectA.
    return PostToThread([this, res = IoSocket().Connect(pPeerAddress)] {
        // The socket may have been closed since.
        if (m_pSocket != nullptr)
        {
            FinishConnect(res);
        }
    });
}

// Readable is enabled before the connection is announced. If that fails, the user gets the error
// event instead of the connected one.
void CAsyncUdpSocket::FinishConnect(JxResult res)
{
    if (JxSucceeded(res))
    {
        res = EnableEvents(eSOCKET_READABLE);
    }
    if (JxFailed(res))
    {
        NotifyError(res);
        return;
    }
    Notify(m_pClientMgr, &IAsyncClientSocketMgr::EvAsyncClientSocketMgrConnected);
}

void CAsyncUdpSocket::EvSocketServiceMgrAwaken(int, unsigned uEvents, void*)
{
    // Read once for both events: a handler called for the readable one may connect or close the
    // socket, and the writable one still goes to the same kind of manager.
    const bool bConnected = IsConnected();
    if ((uEvents & eSOCKET_READABLE) != 0)
    {
        bConnected
            ? Notify(m_pIoMgr, &IAsyncIoSocketMgr::EvAsyncIoSocketMgrReadyToRecv)
            : Notify(m_pUnconnectedIoMgr, &IAsyncUnconnectedIoSocketMgr::EvAsyncUnconnectedIoSocketMgrReadyToRecv);
    }
    if ((uEvents & eSOCKET_WRITABLE) != 0)
    {
        bConnected
            ? Notify(m_pIoMgr, &IAsyncIoSocketMgr::EvAsyncIoSocketMgrReadyToSend)
            : Notify(m_pUnconnectedIoMgr, &IAsyncUnconnectedIoSocketMgr::EvAsyncUnconnectedIoSocketMgrReadyToSend);
    }
}

JxResult CAsyncUdpSocket::FinishRecv(JxResult res, unsigned, unsigned* puReceived)
{
    // Data came, so more may wait and the user is expected to receive again. With two datagrams
    // waiting, the first two calls return here; the third finds nothing, enables the event and
    // returns 0 bytes.
    if (JxSucceeded(res) && *puReceived != 0)
    {
        return res;
    }
    // Also after an error, which the kernel reports once for a datagram that did not arrive: a socket that
    // stopped listening there would be deaf for ever.
    const JxResult resEnable = EnableEvents(eSOCKET_READABLE);
    // Would-block is replaced by the result of enabling the event, so an empty queue counts as
    // success. A real error is kept, combined with that result.
    return res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK ? resEnable : JxRGetWorstOf(res, resEnable);
}

JxResult CAsyncUdpSocket::RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puReceived, CSocketAddr* pPeerAddress)
{
    // Capturing by reference works because OnThread hands back the lambda's result, so the
    // caller's variables are still there while it runs.
    return OnThread([&] {
        if (puData == nullptr || puReceived == nullptr || pPeerAddress == nullptr)
        {
            return Refuse("RecvFrom", resFE_INVALID_ARGUMENT);
        }
        // Needs a socket that is bound and has no fixed peer; a connected one uses Recv.
        if (!IsUnconnected())
        {
            return Refuse("RecvFrom", resFE_INVALID_STATE);
        }
        *puReceived = 0;
        // FinishRecv reads the count that was set to 0 above, so it has a defined value even if
        // the receive stores none.
        return FinishRecv(IoSocket().RecvFrom(puData, uSize, puReceived, pPeerAddress), uSize, puReceived);
    });
}

JxResult CAsyncUdpSocket::SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSent,
                                 const CSocketAddr* pPeerAddress)
{
    return OnThread([&] {
        if (puData == nullptr || puSent == nullptr || pPeerAddress == nullptr)
        {
            return Refuse("SendTo", resFE_INVALID_ARGUMENT);
        }
        // The same condition as in RecvFrom: bound, and without a fixed peer.
        if (!IsUnconnected())
        {
            return Refuse("SendTo", resFE_INVALID_STATE);
        }
        return FinishSend(IoSocket().SendTo(puData, uSize, puSent, pPeerAddress), uSize, puSent);
    });
}

JxResult CAsyncUdpSocket::SetAsyncUnconnectedIoSocketMgr(IAsyncUnconnectedIoSocketMgr* pMgr)
{
    return OnThread([&] {
        m_pUnconnectedIoMgr = pMgr;
        // Removing the manager leaves the events as they are; Notify skips a null manager.
        return pMgr != nullptr ? EnableEvents(eSOCKET_READABLE) : resS_OK;
    });
}

JxResult InitializeCAsyncUdpSocket()
{
    return RegisterECom(CLSID_CAsyncUdpSocket, &CreateEComObject<CAsyncUdpSocket>);
}

void FinalizeCAsyncUdpSocket()
{
    UnregisterECom(CLSID_CAsyncUdpSocket);
}

} // namespace JxTech
