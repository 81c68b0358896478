/*
 * Runs one TLS connection over a TCP socket, for a client that connects or for a connection that a
 * server accepted. m_eState leads from binding through TCP, handshake and the user's approval to
 * the exchange of data, and later to closure or error. Progress does the work that is pending: it
 * flushes, continues the handshake, tells of data, sends what was kept back, renegotiates and
 * closes. User calls go through OnThread or PostToThread. Failures end in Fail and closing ends in
 * OnTcpClosed, which makes the socket ready for another use.
 */
#include "Tls/CAsyncTlsSocket.h"

#include "Basic/FrameworkTraceNodes.h"
#include "ECom/ECom.h"
#include "Network/CAsyncTcpSocket.h"

namespace JxTech
{

CAsyncTlsSocket::CAsyncTlsSocket(IEComUnknown* pOuterIEComUnknown)
    : CAsyncTlsSocketBase(pOuterIEComUnknown, []() -> const SKind& {
          static constexpr SKind s_stKIND = {"CAsyncTlsSocketBase",
                                             g_stFrameworkTlsCAsyncTlsSocketBase,
                                             CLSID_CAsyncTcpSocket,
                                             {"TLS, m=client", "TCP, m=client"}};
          return s_stKIND;
      }())
{
}

// An accepted connection does not offer the client interface, as it has nothing to bind or
// connect.
JxResult CAsyncTlsSocket::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    if (!m_bAccepted && OfferIf<IAsyncClientSocket>(this, riid, ppInterface))
    {
        return resS_OK;
    }
    return OfferIf<IAsyncIoSocket, IAsyncTlsSocket, IAsyncTlsRenegotiation, IAsyncTlsOpenSsl, IPrivateAsyncTlsSocket>(
               this, riid, ppInterface)
               ? resS_OK
               : CAsyncTlsSocketBase::NonDelegatingQueryIf(riid, ppInterface);
}

// Detaches from the old TCP socket before the base changes over, then attaches to the new one.
// m_bAccepted must be right by now, since it decides whether the client interface is asked for.
JxResult CAsyncTlsSocket::ManageTcpSocket(IAsyncSocket* pTcpSocket)
{
    if (m_pTcpIo)
    {
        m_pTcpIo->SetAsyncIoSocketMgr(nullptr);
    }
    if (m_pTcpClient)
    {
        m_pTcpClient->SetAsyncClientSocketMgr(nullptr);
    }
    JxResult res = CAsyncTlsSocketBase::ManageTcpSocket(pTcpSocket);
    if (JxFailed(res) || pTcpSocket == nullptr)
    {
        return res;
    }

    // Stays empty for an accepted connection, and BindA refuses for that reason.
    m_pTcpClient.Reset();
    if (!m_bAccepted)
    {
        res = m_pTcpClient.QueryFrom(pTcpSocket);
        if (JxFailed(res))
        {
            return res;
        }
        m_pTcpClient->SetAsyncClientSocketMgr(this);
    }
    CEComPtr<IAsyncSocketTcpOptions> pOptions;
    // These options may be missing. That is no failure, unlike a missing IAsyncIoSocket below.
    if (JxSucceeded(pOptions.QueryFrom(pTcpSocket)))
    {
        pOptions->SetNagle(false); // A record goes when it is complete.
    }
    res = m_pTcpIo.QueryFrom(pTcpSocket);
    return JxSucceeded(res) ? m_pTcpIo->SetAsyncIoSocketMgr(this) : res;
}

// Up to the connection

JxResult CAsyncTlsSocket::BindA(const CSocketAddr* pLocalAddress)
{
    return m_pTcpClient ? m_pTcpClient->BindA(pLocalAddress) : Refuse("BindA", resFE_INVALID_STATE);
}

void CAsyncTlsSocket::EvAsyncClientSocketMgrBound(void*, const CSocketAddr* pLocalAddress)
{
    m_eState = eBOUND;
    const JxResult res = Configure();
    if (JxFailed(res))
    {
        Fail(res);
        return;
    }
    Notify(m_pClientMgr, &IAsyncClientSocketMgr::EvAsyncClientSocketMgrBound, pLocalAddress);
}

// The address is copied, because the caller's may be gone when the posted call runs. A wrong state
// is thus told by an error event and not by the result.
JxResult CAsyncTlsSocket::ConnectA(const CSocketAddr* pPeerAddress)
{
    if (pPeerAddress == nullptr)
    {
        return Refuse("ConnectA", resFE_INVALID_ARGUMENT);
    }
    return PostToThread([this, peerAddress = *pPeerAddress] { Connect(peerAddress); });
}

void CAsyncTlsSocket::Connect(const CSocketAddr& rPeerAddress)
{
    if (m_eState != eBOUND)
    {
        NotifyError(Refuse("InternalConnectA", resFE_INVALID_STATE));
        return;
    }
    // Set before the call, so that the event of the connection finds the state that it checks for.
    m_eState = eCONNECTING_TCP;
    m_pTcpClient->ConnectA(&rPeerAddress);
}

void CAsyncTlsSocket::EvAsyncClientSocketMgrConnected(void*)
{
    // An event that comes after a failure or a closure finds another state and is dropped.
    if (m_eState == eCONNECTING_TCP)
    {
        m_eState = eCONNECTED_TCP;
        OpenTls(nullptr);
    }
}

// Takes the place of binding and connecting for an accepted connection. It works from eCLOSED and
// leaves the socket at eCONNECTED_TCP, where PerformTlsHandshakingA goes on.
JxResult CAsyncTlsSocket::SetTcpSocket(IAsyncSocket* pTcpSocket)
{
    return OnThread([&] {
        if (pTcpSocket == nullptr || m_eState != eCLOSED)
        {
            return Refuse("SetTcpSocket", pTcpSocket == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        // Before ManageTcpSocket, which reads it.
        m_bAccepted = true;
        m_eState = eCONNECTED_TCP;
        return ManageTcpSocket(pTcpSocket);
    });
}

JxResult CAsyncTlsSocket::PerformTlsHandshakingA(const CTlsContext* pContext, SSL_CTX* pLibraryContext)
{
    if (pContext == nullptr || pLibraryContext == nullptr)
    {
        return Refuse("PerformTlsHandshakingA", resFE_INVALID_ARGUMENT);
    }
    // The reference taken here passes to the posted call, which gives it back when it is
    // destroyed, whether it has run or not.
    SSL_CTX_up_ref(pLibraryContext);
    return PostToThread([this, context = *pContext, pServerContext = CTlsLibraryContext(pLibraryContext)] {
        // Unless the user has closed it already, or not kept it.
        if (m_eState == eCONNECTED_TCP && !IsReleasing())
        {
            m_context = context;
            OpenTls(pServerContext.get());
        }
    });
}

// The connection is stored once it has been opened, so a failure here leaves m_pConnection null. A
// client passes a null server context.
void CAsyncTlsSocket::OpenTls(SSL_CTX* pServerContext)
{
    auto pConnection = std::make_unique<CTlsConnection>();
    const JxResult res =
        m_context ? pConnection->Open(pServerContext, *m_context, m_session ? &*m_session : nullptr, m_pTcpIo.Get())
                  : Refuse("CreateTls", resFE_INVALID_STATE);
    if (JxFailed(res))
    {
        Fail(res);
        return;
    }
    // Has to precede the handshake, since the name goes out in its first message.
    if (!m_strServerName.IsEmpty())
    {
        pConnection->SetServerName(m_strServerName);
    }
    m_pConnection = std::move(pConnection);
    m_eState = eCONNECTING_TLS;
    // Started before the handshake, because Handshake stops it and may get that far at once.
    RestartTimer(eTIMER_HANDSHAKE, uHANDSHAKE_TIMEOUT_MS);
    Handshake();
}

// One step of the first handshake. When it has to wait it returns, and Progress calls it again as
// long as the state is eCONNECTING_TLS.
void CAsyncTlsSocket::Handshake()
{
    const CTlsConnection::EOutcome eOutcome = m_pConnection->Handshake();
    if (eOutcome == CTlsConnection::eWAITS)
    {
        return;
    }
    // The reason for a failure, with a general error to fall back on. A completed handshake
    // replaces it with the result of reading the peer's certificates.
    JxResult res = m_pConnection->TakeAlert(resFE_TAVIKFW_TLS_SOCK_UNABLETOCONNECTINTLS);
    if (eOutcome == CTlsConnection::eDONE)
    {
        res = m_pConnection->GetPeerChain(&m_peerChain);
    }
    if (JxFailed(res))
    {
        Fail(Refuse("ConnectingTls", res));
        return;
    }

    // The limit covers the handshake and not the user, who may take any time to approve.
    RestartTimer(eTIMER_HANDSHAKE, 0);
    // Takes the mark away. Otherwise HasData would see it and take this handshake for a finished
    // renegotiation.
    m_pConnection->TakeHandshakeDone();
    m_eState = eCONNECTING_TLS_AWAITING_APPROVAL;
    // Who resumes its own session was approved when that began. A server cannot tell by whom.
    if (!m_bAccepted && m_pConnection->IsResumed())
    {
        FinishApproval(resS_OK);
        return;
    }
    AskForApproval();
}

// The user answers through TlsHandshakingApprovalCompletedA of the object passed last. No data is
// handed over before that.
void CAsyncTlsSocket::AskForApproval()
{
    Notify(m_pTlsMgr, &IAsyncTlsSocketMgr::EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval, &m_peerChain,
           this);
}

// Posted, so the user may answer from within the event that asks.
JxResult CAsyncTlsSocket::TlsHandshakingApprovalCompletedA(JxResult resApproval)
{
    return PostToThread([this, resApproval] { FinishApproval(resApproval); });
}

// Ends the wait for a verdict, after the first handshake or a renegotiation. A refusal becomes the
// error of the connection, with the user's own result.
void CAsyncTlsSocket::FinishApproval(JxResult resApproval)
{
    if (!IsAwaitingApproval())
    {
        // A verdict may come when the connection has ended: that is no fault of the user.
        if (m_eState >= eCONNECTED_TCP && m_eState <= eRENEGOTIATING)
        {
            NotifyError(Refuse("InternalTlsHandshakingApprovalCompletedA", resFE_INVALID_STATE));
        }
        return;
    }
    if (JxFailed(resApproval))
    {
        Fail(resApproval);
        return;
    }
    // Read before the state is overwritten. The user of a client is told of the connection once,
    // while that of an accepted one has heard of it from the server socket.
    const bool bFirst = m_eState == eCONNECTING_TLS_AWAITING_APPROVAL;
    m_eState = eCONNECTED_TLS;
    if (bFirst && !m_bAccepted)
    {
        Notify(m_pClientMgr, &IAsyncClientSocketMgr::EvAsyncClientSocketMgrConnected);
    }
    FinishHandshake();
}

// The peer of the first handshake or of a renegotiation is known and approved.
void CAsyncTlsSocket::FinishHandshake()
{
    if (!m_bAccepted)
    {
        UpdateTlsSession();
    }
    // A period of 0 leaves the timer stopped.
    RestartTimer(eTIMER_RENEGOTIATE, m_uRenegotiationPeriodMs);
    // The exchange stands first so that it takes place in any case. Behind the other operand it
    // would be skipped when that is true, and the request would seem to be running still.
    if (std::exchange(m_bRenegotiationRequested, false) || m_bNotifyAllRenegotiations)
    {
        Notify(m_pRenegotiationMgr, &IAsyncTlsRenegotiationMgr::EvAsyncTlsRenegotiationMgrCompleted);
    }
    // Data may have been kept back meanwhile, and a closure may be waiting.
    Progress();
}

// Keeps the session of a full handshake for a later connection. A resumed one brings nothing new,
// and one that cannot be resumed is of no use. The user gets a pointer to the member, which
// changes with the next session and goes with the closure.
void CAsyncTlsSocket::UpdateTlsSession()
{
    const SSL_SESSION* pSession = m_pConnection->GetSession();
    if (m_pConnection->IsResumed() || pSession == nullptr || SSL_SESSION_is_resumable(pSession) == 0)
    {
        return;
    }
    m_session.emplace().SetOpenSslSession(pSession);
    Notify(m_pTlsMgr, &IAsyncTlsSocketMgr::EvAsyncTlsSocketMgrTlsSessionUpdated, &*m_session);
}

// The connection at work

void CAsyncTlsSocket::PostProgress()
{
    // Requests made before the posted call runs are served by that one call. The flag falls before
    // Progress, which may need to post again, and stays down when posting fails.
    if (!m_bProgressPosted)
    {
        m_bProgressPosted = JxSucceeded(PostToThread([this] {
            m_bProgressPosted = false;
            Progress();
        }));
    }
}

// The order matters. What TLS has ready goes out first, older data goes before the user is asked
// for more, and the closure comes last so that it follows the data. Each step looks at the state
// anew, as the one before may have changed it.
void CAsyncTlsSocket::Progress()
{
    if (m_pConnection == nullptr || IsReleasing())
    {
        return;
    }
    HandleEnd(m_pConnection->Flush());
    if (m_eState == eCONNECTING_TLS)
    {
        Handshake();
        return;
    }
    // Told once. Recv lowers the flag when it finds nothing, and the next arrival is told again.
    if (HasData() && !m_bReadyToRecvTold && m_pIoMgr != nullptr)
    {
        m_bReadyToRecvTold = true;
        Notify(m_pIoMgr, &IAsyncIoSocketMgr::EvAsyncIoSocketMgrReadyToRecv);
    }
    if (!m_blobUnsent.IsEmpty())
    {
        // Goes on where the last attempt stopped. With 1000 bytes and an index of 400, 600 are
        // offered. If 250 go, the index becomes 650, and at 1000 the blob is let go.
        const unsigned uIndex = m_blobUnsent.GetReadIndex();
        const unsigned uEnd = uIndex + Write(m_blobUnsent.GetFirstIndexPtr() + uIndex, m_blobUnsent.GetSize() - uIndex);
        uEnd < m_blobUnsent.GetSize() ? void(m_blobUnsent.SetReadIndex(uEnd)) : void(m_blobUnsent = CBlob());
    }
    // Owed since a Send that took nothing. It waits until the kept data is gone, as Send would
    // refuse again before.
    if (m_bReadyToSendOwed && m_eState == eCONNECTED_TLS && m_blobUnsent.IsEmpty())
    {
        m_bReadyToSendOwed = false;
        Notify(m_pIoMgr, &IAsyncIoSocketMgr::EvAsyncIoSocketMgrReadyToSend);
    }
    if (IsRenegotiationDue())
    {
        // A timeout other than 0 means that the user has asked. The exchange below uses up that
        // request. Without one the general timeout applies.
        m_bRenegotiationRequested = m_uRequestedTimeoutMs != 0;
        BeginRenegotiation(m_bRenegotiationRequested ? std::exchange(m_uRequestedTimeoutMs, 0)
                                                     : m_uRenegotiationTimeoutMs);
        m_pConnection->Renegotiate();
        // The rest of the renegotiation is left to a later round.
        PostProgress();
    }
    FinishClose();
}

// Peeking also makes TLS work on handshake messages, so this is where a renegotiation is seen to
// end or, if the peer has asked for it, to begin.
bool CAsyncTlsSocket::HasData()
{
    if (m_eState != eCONNECTED_TLS && m_eState != eRENEGOTIATING)
    {
        return false;
    }
    const CTlsConnection::EOutcome eOutcome = m_pConnection->Peek();
    if (m_pConnection->TakeHandshakeDone())
    {
        FinishRenegotiation();
    }
    else if (m_eState == eCONNECTED_TLS && m_pConnection->IsRenegotiating())
    {
        BeginRenegotiation(m_uRenegotiationTimeoutMs);
    }
    // May change the state, so the state is tested again afterwards.
    HandleEnd(eOutcome);
    // Nothing from a peer that has become another one, until it is approved.
    return eOutcome == CTlsConnection::eDONE && (m_eState == eCONNECTED_TLS || m_eState == eRENEGOTIATING);
}

// What is sent now; the rest waits for the socket, or for the end of a renegotiation.
unsigned CAsyncTlsSocket::Write(const uint8_t* puData, unsigned uSize)
{
    unsigned uSent = 0;
    CTlsConnection::EOutcome eOutcome = CTlsConnection::eDONE;
    // Earlier records must have left before the next is made. When TCP takes no more, the loop
    // ends here and does not pile up encrypted data. In another state nothing is written and the
    // outcome stays eDONE.
    while (uSent < uSize && m_eState == eCONNECTED_TLS && (eOutcome = m_pConnection->Flush()) == CTlsConnection::eDONE)
    {
        unsigned uWritten = 0;
        eOutcome = m_pConnection->Write(puData + uSent, uSize - uSent, &uWritten);
        if (eOutcome != CTlsConnection::eDONE)
        {
            break;
        }
        uSent += uWritten;
        m_uSentBytes += uWritten;
    }
    HandleEnd(eOutcome);
    return uSent;
}

// Reacts to an outcome that ends the connection, and ignores it when the connection is no longer
// established. So an end is dealt with once, however many calls run into it.
void CAsyncTlsSocket::HandleEnd(CTlsConnection::EOutcome eOutcome)
{
    if (eOutcome == CTlsConnection::eDONE || eOutcome == CTlsConnection::eWAITS || !IsEstablished())
    {
        return;
    }
    if (eOutcome == CTlsConnection::eFAILED)
    {
        Fail(m_pConnection->TakeAlert(resFE_FAIL));
        return;
    }
    m_eState = eCLOSED_BY_PEER_TLS;
    // There is nothing left to renegotiate with a peer that has ended its side.
    RestartTimer(eTIMER_RENEGOTIATE, 0);
    RestartTimer(eTIMER_RENEGOTIATION, 0);
    // Told later, because this may run within a call of the user, such as Recv. The alert is
    // fetched now, as the connection may be gone by then. If a closure was asked for meanwhile,
    // that goes on and the user is told nothing.
    PostToThread([this, resAlert = m_pConnection->TakeAlert(resS_OK)] {
        if (m_eState != eCLOSED_BY_PEER_TLS || m_bCloseRequested)
        {
            FinishClose();
            return;
        }
        if (JxFailed(resAlert))
        {
            NotifyError(resAlert);
        }
        NotifyClosedByPeer();
    });
}

// The connection is of no more use. The user closes it, and hears nothing more when that is done already.
void CAsyncTlsSocket::Fail(JxResult res)
{
    // The TCP socket is closing already, and the error would change nothing.
    if (m_eState == eCLOSING_TCP)
    {
        return;
    }
    // The user has asked for the end, so a failure on the way only makes it abrupt.
    if (m_bCloseRequested)
    {
        CloseTcp(ISocket::eABORTIVE);
        return;
    }
    m_pITimerService->DropAllTimers(this);
    m_eState = eERRORED;
    // Posted for the same reason as in HandleEnd. If the user closes first, the state has changed
    // and the error is not told.
    PostToThread([this, res] {
        if (m_eState == eERRORED)
        {
            NotifyError(res);
        }
    });
}

JxResult CAsyncTlsSocket::Recv(uint8_t* puData, unsigned uSize, unsigned* puReceived)
{
    return OnThread([&] {
        if (puData == nullptr || puReceived == nullptr)
        {
            return Refuse("Recv", resFE_INVALID_ARGUMENT);
        }
        *puReceived = 0;
        // The user gets an accepted connection before its handshake. Reading then succeeds with 0
        // bytes, while a client that is not connected is refused.
        if (m_pConnection == nullptr || m_eState == eERRORED || (m_eState < eCONNECTED_TLS && !IsAcceptedTooEarly()))
        {
            return IsAcceptedTooEarly() ? resS_OK : Refuse("Recv", resFE_INVALID_STATE);
        }
        // A size of 0 reads nothing and leaves the notification as it is.
        if (uSize != 0 && HasData())
        {
            *puReceived = m_pConnection->Read(puData, uSize);
            m_uReceivedBytes += *puReceived;
        }
        else if (uSize != 0)
        {
            m_bReadyToRecvTold = false;
        }
        // Looked at after each call. The renegotiation is posted, so that it does not start within
        // the user's call.
        if (IsRenegotiationDue())
        {
            PostProgress();
        }
        return resS_OK;
    });
}

// Takes the data as a whole or not at all. If 300 of 1000 bytes can be written, the other 700 are
// copied and 1000 are reported. The next Send then gets 0, and EvAsyncIoSocketMgrReadyToSend
// follows when the copy has gone. So new data cannot overtake old, and at most one rest is kept.
JxResult CAsyncTlsSocket::Send(const uint8_t* puData, unsigned uSize, unsigned* puSent)
{
    return OnThread([&] {
        if (puData == nullptr || puSent == nullptr)
        {
            return Refuse("Send", resFE_INVALID_ARGUMENT);
        }
        *puSent = 0;
        if (!IsEstablished() && !IsAcceptedTooEarly())
        {
            return Refuse("Send", resFE_INVALID_STATE);
        }
        if (!IsEstablished() || !m_blobUnsent.IsEmpty())
        {
            m_bReadyToSendOwed = true;
            return resS_OK;
        }
        const unsigned uWritten = Write(puData, uSize);
        if (uWritten < uSize)
        {
            m_blobUnsent = CBlob(puData + uWritten, uSize - uWritten);
        }
        *puSent = uSize;
        if (IsRenegotiationDue())
        {
            PostProgress();
        }
        return resS_OK;
    });
}

// The end

JxResult CAsyncTlsSocket::CloseA(unsigned uCloseMode)
{
    return PostToThread([this, uCloseMode] { Close(uCloseMode); });
}

void CAsyncTlsSocket::Close(unsigned uCloseMode)
{
    // Counted even when a closure is under way, because OnTcpClosed answers each request with its
    // own event.
    ++m_uPendingCloses;
    if (m_eState == eCLOSING_TCP)
    {
        return;
    }
    const bool bOrderly = uCloseMode != ISocket::eABORTIVE;
    // With TLS up, an orderly closure lets Progress send what is left and then the closing
    // message. In other states, and for an abortive one, TCP is closed at once.
    if (bOrderly && (IsEstablished() || m_eState == eCLOSED_BY_PEER_TLS || m_eState == eCLOSING_TLS))
    {
        m_bCloseRequested = true;
        // Limits the wait for a peer that takes no data. When it is over, the closure becomes
        // abortive.
        RestartTimer(eTIMER_CLOSE, uCLOSE_TIMEOUT_MS);
        Progress();
        return;
    }
    // A server keeps no port waiting for a peer that has failed.
    CloseTcp(m_bAccepted && m_eState == eERRORED ? ISocket::eABORTIVE : uCloseMode);
}

// Called at the end of each round of Progress. During a renegotiation it does nothing yet, as data
// may be waiting for that to finish, but it does not wait for a verdict of the user.
void CAsyncTlsSocket::FinishClose()
{
    // The peer is not waited for: neither its closure nor, after it has ended its side, the data that it would miss.
    const bool bAllSent = (m_eState == eCONNECTED_TLS && m_blobUnsent.IsEmpty()) ||
                          m_eState == eRENEGOTIATING_AWAITING_APPROVAL || m_eState == eCLOSED_BY_PEER_TLS;
    if (m_bCloseRequested && bAllSent)
    {
        // The change of state also keeps the closing message from being sent twice.
        m_eState = eCLOSING_TLS;
        m_pConnection->SendClosure();
    }
    // While TCP takes no more, a later round tries again. A failed flush closes too, since nothing
    // more can be sent.
    if (m_eState == eCLOSING_TLS && m_pConnection->Flush() != CTlsConnection::eWAITS)
    {
        CloseTcp(ISocket::eGRACEFUL);
    }
}

void CAsyncTlsSocket::CloseTcp(unsigned uCloseMode)
{
    m_pITimerService->DropAllTimers(this);
    // Set before TCP is told, so that Fail ignores errors that come of the closing.
    m_eState = eCLOSING_TCP;
    m_pTcpSocket->CloseA(uCloseMode);
}

// Puts back the state of an unused connection. The parameters, the session and the server name go
// too, and have to be set again before the next use.
void CAsyncTlsSocket::OnTcpClosed()
{
    m_pConnection.reset();
    m_context.reset();
    m_session.reset();
    m_strServerName.EraseAll();
    m_peerChain.EraseAll();
    m_blobUnsent = CBlob();
    m_bReadyToRecvTold = false;
    m_bReadyToSendOwed = false;
    m_bCloseRequested = false;
    m_uReceivedBytes = 0;
    m_uSentBytes = 0;
    m_uRequestedTimeoutMs = 0;
    m_bRenegotiationPeriodOver = false;
    m_bRenegotiationRequested = false;
    m_eState = eCLOSED;
    // The count is taken and cleared first, so a CloseA made from the event counts anew. The state
    // is eCLOSED by then.
    for (unsigned u = std::exchange(m_uPendingCloses, 0); u > 0; --u)
    {
        NotifyClosed();
    }
}

void CAsyncTlsSocket::OnTcpClosedByPeer()
{
    // Without a closure by TLS anybody may have cut it off.
    if (m_eState != eCLOSED_BY_PEER_TLS && m_eState != eCLOSING_TLS && m_eState != eERRORED)
    {
        Fail(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST);
    }
}

void CAsyncTlsSocket::OnTcpError(JxResult res)
{
    Fail(res);
}

// A time of 0 stops the timer.
void CAsyncTlsSocket::RestartTimer(ETimer eTimer, uint64_t uTimeoutMs)
{
    uTimeoutMs != 0 ? m_pITimerService->StartTimer(this, eTimer, uTimeoutMs, nullptr, ITimerService::eONCE)
                    : m_pITimerService->StopTimer(this, eTimer);
}

void CAsyncTlsSocket::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    // Stopping a timer may lead here as well. Without this test, a handshake that has just
    // succeeded would fail for its own timer.
    if (bStopped)
    {
        return;
    }
    switch (uTimer)
    {
    case eTIMER_RENEGOTIATE:
        // Only noted here. Progress starts the renegotiation when the connection is in a state for
        // it.
        m_bRenegotiationPeriodOver = true;
        Progress();
        break;
    case eTIMER_HANDSHAKE:
        Fail(Refuse("ConnectingTls", resFE_TAVIKFW_TLS_SOCK_CONNECTIONTIMEREXPIRED));
        break;
    case eTIMER_RENEGOTIATION:
        Fail(Refuse("RenegotiatingTls", resFE_TAVIKFW_TLS_SOCK_RENEGOTIATIONTIMEREXPIRED));
        break;
    case eTIMER_CLOSE:
        // The orderly closure has taken too long.
        CloseTcp(ISocket::eABORTIVE);
        break;
    }
}

// What the user sets

JxResult CAsyncTlsSocket::SetAsyncClientSocketMgr(IAsyncClientSocketMgr* pMgr)
{
    return OnThread([&] {
        if (m_bAccepted)
        {
            return Refuse("SetAsyncClientSocketMgr", resFE_INVALID_STATE);
        }
        m_pClientMgr = pMgr;
        return resS_OK;
    });
}

JxResult CAsyncTlsSocket::SetAsyncIoSocketMgr(IAsyncIoSocketMgr* pMgr)
{
    return OnThread([&] {
        // What has arrived before there was a manager is reported to it.
        m_pIoMgr = pMgr;
        m_bReadyToRecvTold = false;
        PostProgress();
        return resS_OK;
    });
}

JxResult CAsyncTlsSocket::SetAsyncTlsSocketMgr(IAsyncTlsSocketMgr* pMgr)
{
    return OnThread([&] {
        m_pTlsMgr = pMgr;
        return resS_OK;
    });
}

JxResult CAsyncTlsSocket::GetTlsContext(CTlsContext* pContext)
{
    return OnThread([&] {
        if (pContext == nullptr || !m_context)
        {
            return Refuse("GetTlsContext", pContext == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        *pContext = *m_context;
        return resS_OK;
    });
}

// Refused while a renegotiation that the user asked for is running. An established connection
// takes the parameters over at once, others find them in OpenTls.
JxResult CAsyncTlsSocket::SetTlsContext(const CTlsContext* pContext)
{
    return OnThread([&] {
        if (pContext == nullptr || m_bRenegotiationRequested)
        {
            return Refuse("SetTlsContext", pContext == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        m_context = *pContext;
        return IsEstablished() ? m_pConnection->SetContext(*pContext) : resS_OK;
    });
}

// Read when TLS is opened, so it must be set before. A new session from a full handshake replaces
// it.
JxResult CAsyncTlsSocket::SetTlsSession(const CTlsSession* pSession)
{
    return OnThread([&] {
        if (pSession == nullptr)
        {
            return Refuse("SetTlsSession", resFE_INVALID_ARGUMENT);
        }
        m_session = *pSession;
        return resS_OK;
    });
}

// Used by OpenTls when TLS begins, and erased when the socket closes.
JxResult CAsyncTlsSocket::SetServerName(const CString& rstrHost)
{
    return OnThread([&] {
        m_strServerName = rstrHost;
        return resS_OK;
    });
}

// Without a connection the text becomes empty and the call is refused. OpenSSL accepts a null
// cipher here, which a handshake under way may give.
JxResult CAsyncTlsSocket::GetUsedCipher(CString* pstrCipher)
{
    return OnThread([&] {
        if (pstrCipher == nullptr)
        {
            return Refuse("GetUsedCipher", resFE_INVALID_ARGUMENT);
        }
        *pstrCipher = m_pConnection != nullptr ? SSL_CIPHER_get_name(m_pConnection->GetCipher()) : "";
        return m_pConnection != nullptr ? resS_OK : Refuse("GetUsedCipher", resFE_INVALID_STATE);
    });
}

// Written even when the call is refused, with 0 bits.
JxResult CAsyncTlsSocket::GetUsedCipherStrength(unsigned* puBits)
{
    return OnThread([&] {
        if (puBits == nullptr)
        {
            return Refuse("GetUsedCipherStrength", resFE_INVALID_ARGUMENT);
        }
        *puBits = m_pConnection != nullptr
                      ? static_cast<unsigned>(SSL_CIPHER_get_bits(m_pConnection->GetCipher(), nullptr))
                      : 0;
        return m_pConnection != nullptr ? resS_OK : Refuse("GetUsedCipherStrength", resFE_INVALID_STATE);
    });
}

// The pointer still belongs to the connection and is of no use after OnTcpClosed. The user must
// not free it.
JxResult CAsyncTlsSocket::GetSsl(SSL** ppSsl)
{
    return OnThread([&] {
        if (ppSsl == nullptr || m_pConnection == nullptr)
        {
            return Refuse("GetSsl", ppSsl == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        *ppSsl = m_pConnection->GetSsl();
        return resS_OK;
    });
}

// Has to run before a client or a listener outside the factory creates a socket by this
// identifier.
JxResult InitializeCAsyncTlsSocket()
{
    return RegisterECom(CLSID_CAsyncTlsSocket, &CreateEComObject<CAsyncTlsSocket>);
}

void FinalizeCAsyncTlsSocket()
{
    UnregisterECom(CLSID_CAsyncTlsSocket);
}

} // namespace JxTech
