/*
 * Carries SIP messages over one asynchronous socket, which is a listening UDP port, an outgoing
 * connection or an accepted one. Opening proceeds by events: bind, then for an outgoing connection
 * connect, and m_eState records how far it is. Received bytes go into the shared
 * g_pPrincipalBuffer, from where the network side service takes them. What a connection cannot
 * send yet waits in m_sendQueue, in order, and its users are told when it has gone or failed.
 * Closing ends in SocketClosed, which deletes the object, so nothing may touch it afterwards.
 */
#include "SipTransport/CSipClientSocket.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "Network/CAsyncSocketFactory.h"
#include "Network/SocketOptions.h"
#include "SipTransport/CSipTlsLink.h"
#include "SipTransport/SSipStreamState.h"
#include "SipTransport/SipStackGlobals.h"

#include <span>

namespace JxTech
{

namespace
{

// The layers are named from the top down. The socket factory builds the socket from these names,
// and the configuration manager picks its options by them.
constexpr const char* apszUDP[] = {"SIP", "UDP"};
constexpr const char* apszTCP[] = {"SIP", "TCP, m=client"};
constexpr const char* apszTLS[] = {"SIP", "TLS, m=client", "TCP, m=client"};

std::span<const char* const> GetSocketType(ESipTransport eTransport)
{
    switch (eTransport)
    {
    case eUDP:
        return apszUDP;
    case eTCP:
        return apszTCP;
    case eTLS:
        return apszTLS;
    default:
        // An empty list makes Open refuse the transport before a socket is made.
        return {};
    }
}

} // namespace

CSipClientSocket::CSipClientSocket(CSipTransportSvc& rNetworkSideSvc, ESipTransport eTransport)
    : m_rNetworkSideSvc(rNetworkSideSvc), m_eTransport(eTransport)
{
}

CSipClientSocket::~CSipClientSocket()
{
    if (m_pAsyncSocket)
    {
        // Who closes all sockets of an address may hold it, and close it once more.
        m_pAsyncSocket->SetAsyncSocketMgr(nullptr);
    }
    // Whoever still waits for the port or for a queued packet hears of the failure now, as no
    // later event can tell them.
    TellPendingUser(resFE_FAIL);
    FlushSendQueue();
}

JxResult CSipClientSocket::Connect(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                   const CString& rstrPeerHostName, unsigned uConnectionId)
{
    // Stored before Open, because CreateSocket hands the peer's address and host name to the TLS
    // link.
    m_peerAddr = rPeerAddr;
    // Recv gives no source address, so for a connection this one stands for all received data in
    // the log.
    m_lastSourceAddr = rPeerAddr;
    m_strPeerHostName = rstrPeerHostName;
    m_uConnectionId = uConnectionId;
    // Without a valid local address the system chooses one, in the peer's address family, so that
    // an IPv6 peer gets an IPv6 socket.
    const bool bAnyAddress = !rLocalAddr.IsValidAddress();
    return Open(bAnyAddress ? CSocketAddr::AnyAddress(rPeerAddr.GetAddressFamily()) : rLocalAddr);
}

JxResult CSipClientSocket::ListenForDatagrams(const CSocketAddr& rLocalAddr, ISipTransportUser* pUser, void* pOpaque)
{
    // Set before Open, because QueryInterfaces chooses the kind of event manager by it.
    m_bListening = true;
    const JxResult res = Open(rLocalAddr);
    if (JxSucceeded(res))
    {
        // The user is kept only when the bind was started. A failure before that is told by the
        // return value alone, and not a second time through the user.
        m_pPendingUser = pUser;
        m_pPendingOpaque = pOpaque;
    }
    return res;
}

JxResult CSipClientSocket::Open(const CSocketAddr& rLocalAddr)
{
    m_localAddr = rLocalAddr;
    if (GetSocketType(m_eTransport).empty())
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
                 "CSipClientSocket(%p)::CSipClientSocket-ERROR: Invalid socket transport type!", this);
        return resFE_INVALID_ARGUMENT;
    }

    JxResult res = CreateSocket();
    if (JxSucceeded(res))
    {
        res = m_pClientSocket->BindA(&m_localAddr);
    }
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
                 "CSipClientSocket(%p)::CSipClientSocket-ERROR creating socket: (%X) \"%s\"", this, res,
                 JxResultGetMsgStr(res));
    }
    return res;
}

// Every step runs only if those before it succeeded, so the first failure is the result. The
// unconnected interface must be there before QueryInterfaces, which uses it for a listening
// socket.
JxResult CSipClientSocket::CreateSocket()
{
    const std::span<const char* const> type = GetSocketType(m_eTransport);
    JxResult res = CAsyncSocketFactory::CreateAsyncSocket(g_pTransportThread, type.data(),
                                                          static_cast<unsigned>(type.size()), m_pAsyncSocket.Receive());
    if (JxSucceeded(res))
    {
        res = m_pClientSocket.QueryFrom(m_pAsyncSocket.Get());
    }
    if (JxSucceeded(res))
    {
        res = m_pClientSocket->SetAsyncClientSocketMgr(this);
    }
    if (JxSucceeded(res) && m_eTransport == eUDP)
    {
        res = m_pUnconnectedIoSocket.QueryFrom(m_pAsyncSocket.Get());
    }
    if (JxSucceeded(res))
    {
        res = QueryInterfaces();
    }
    if (JxSucceeded(res) && m_eTransport == eTLS)
    {
        m_pTlsLink = std::make_unique<CSipTlsLink>();
        res = m_pTlsLink->OpenToConnect(m_pAsyncSocket.Get(), m_peerAddr, m_strPeerHostName);
    }
    return res;
}

JxResult CSipClientSocket::QueryInterfaces()
{
    JxResult res = m_pAsyncIoSocket.QueryFrom(m_pAsyncSocket.Get());
    if (JxSucceeded(res))
    {
        res = m_pAsyncSocket->SetAsyncSocketMgr(this);
    }
    if (JxSucceeded(res))
    {
        res = m_bListening ? m_pUnconnectedIoSocket->SetAsyncUnconnectedIoSocketMgr(this)
                           : m_pAsyncIoSocket->SetAsyncIoSocketMgr(this);
    }
    return res;
}

// An accepted socket is connected already and goes through neither bind nor connect here, so the
// addresses and the state that those events would set are filled in now.
JxResult CSipClientSocket::Accept(IAsyncIoSocket* pIoSocket)
{
    JxResult res = m_pAsyncSocket.QueryFrom(pIoSocket);
    if (JxSucceeded(res))
    {
        res = pIoSocket->GetPeerAddress(&m_peerAddr);
    }
    if (JxSucceeded(res))
    {
        res = m_pAsyncSocket->GetLocalAddress(&m_localAddr);
    }
    if (JxSucceeded(res) && m_eTransport == eTLS)
    {
        m_pTlsLink = std::make_unique<CSipTlsLink>();
        res = m_pTlsLink->OpenAccepted(m_pAsyncSocket.Get(), m_peerAddr);
    }
    if (JxSucceeded(res))
    {
        m_lastSourceAddr = m_peerAddr;
        // Set before QueryInterfaces, because setting the managers makes the socket report what is
        // waiting.
        m_eState = EState::eOPEN;
        LimitSilence();
        res = QueryInterfaces();
    }
    return res;
}

void CSipClientSocket::EvAsyncClientSocketMgrBound(void*, const CSocketAddr* pLocalAddress)
{
    // The address really bound replaces the requested one, which may have left the choice of port
    // to the system.
    m_localAddr = *pLocalAddress;
    // Close may have been called while the bind was under way. The user then gets a failure, and
    // no connection is tried.
    if (IsClosing())
    {
        TellPendingUser(resFE_FAIL);
        return;
    }
    // A UDP port is ready once bound, while a connection stays in eCONNECTING and queues its
    // packets until it is connected.
    m_eState = m_bListening ? EState::eOPEN : EState::eCONNECTING;
    TellPendingUser(resS_OK);
    if (!m_bListening)
    {
        // Already now: the system tries a peer that is away ever more seldom, and would keep all requests for that.
        LimitSilence();
        m_pClientSocket->ConnectA(&m_peerAddr);
    }
}

void CSipClientSocket::EvAsyncClientSocketMgrConnected(void*)
{
    if (IsClosing())
    {
        return;
    }
    m_eState = EState::eOPEN;
    m_rNetworkSideSvc.SocketConnected(*this);
    // Packets that were queued while the connection was being made go out now, in the order they
    // came.
    SendAllBuffered();
}

void CSipClientSocket::LimitSilence()
{
    int nHandle = -1;
    // Datagram sockets have no such limit. Without a handle the limit is left out, and the
    // connection goes on.
    if (CSipTransportTools::IsStreaming(m_eTransport) && JxSucceeded(m_pAsyncSocket->GetHandle(&nHandle)))
    {
        SetSockOptTransmitTimeout(nHandle, ms_uMaxSilenceMs);
    }
}

// Reads until the socket is empty, but at most uMAX_READS_PER_EVENT times, so that a busy peer
// does not hold the thread. If that bound is reached, ListenAgain asks for the rest.
void CSipClientSocket::OnReadyToRecv()
{
    // Receive keeps one byte free, so a smaller buffer would leave no room for data.
    if (g_pPrincipalBuffer == nullptr || g_pPrincipalBuffer->GetCapacity() < 2)
    {
        return;
    }
    CBlob& rblob = *g_pPrincipalBuffer;
    for (unsigned uReads = 0; uReads < uMAX_READS_PER_EVENT; ++uReads)
    {
        // Asked before each read, since handling the previous message may have closed the socket.
        if (IsClosing())
        {
            return;
        }
        const JxResult res = Receive(rblob);
        if (res == resFE_TAVIKFW_NET_SOCK_MSGSIZE)
        {
            JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
                     "CSipClientSocket(%p)::OnReadyToRecv-resFE_TAVIKFW_NET_SOCK_MSGSIZE error when calling "
                     "Recv(From). Discarding data.",
                     this);
            continue;
        }
        if (JxFailed(res))
        {
            JxTrace2(
                nullptr, g_stSipStackSipTransportCSipClientSocket,
                m_bListening
                    ? "CSipClientSocket(%p)::OnReadyToRecv- Error %d calling Recv(From)() for NON-CONNECTED socket!"
                    : "CSipClientSocket(%p)::OnReadyToRecv- Error %d calling Recv().",
                this, static_cast<int>(res));
            ReportError(res);
            // A listening port goes on after an error, which may concern a single peer, and asks
            // for events again. A connection stops reading here.
            if (m_bListening)
            {
                break;
            }
            return;
        }
        if (rblob.IsEmpty())
        {
            return; // The socket tells when there is more.
        }
        if (g_pSipDataLogger != nullptr)
        {
            g_pSipDataLogger->LogRawData(false, m_localAddr, m_lastSourceAddr, rblob, rblob.GetSize());
        }
        m_rNetworkSideSvc.ReceivedFromNetwork(nullptr, this);
    }
    ListenAgain();
}

JxResult CSipClientSocket::Receive(CBlob& rblob)
{
    rblob.EraseAll();
    // One byte stays free: a datagram that fills all the others was cut.
    const unsigned uLimit = rblob.GetCapacity() - 1;
    unsigned uReceived = 0;
    const JxResult res =
        m_bListening ? m_pUnconnectedIoSocket->RecvFrom(rblob.GetFirstIndexPtr(), uLimit, &uReceived, &m_lastSourceAddr)
                     : m_pAsyncIoSocket->Recv(rblob.GetFirstIndexPtr(), uLimit, &uReceived);
    if (JxFailed(res))
    {
        return res;
    }
    // On a stream a full buffer is ordinary, and the next read brings the rest.
    return m_eTransport == eUDP && uReceived == uLimit ? resFE_TAVIKFW_NET_SOCK_MSGSIZE : rblob.Resize(uReceived);
}

void CSipClientSocket::ListenAgain()
{
    if (IsClosing())
    {
        return;
    }
    // Setting the manager again makes the socket report what is waiting, after everybody else has had a turn.
    m_bListening ? m_pUnconnectedIoSocket->SetAsyncUnconnectedIoSocketMgr(this)
                 : m_pAsyncIoSocket->SetAsyncIoSocketMgr(this);
}

// The user of a packet is told once: here if the outcome is known at once, or from the queue if
// the result is resS_SIPTRANSPORT_PENDING.
void CSipClientSocket::Send(const CSipPacket& rPacket, const CBlob& rblob, ISipTransportUser* pUser, void* pOpaque)
{
    // A response to a former request may meet the port while it is being opened anew. That must not close it.
    const bool bOpening = m_bListening && IsBindPending();
    if (IsClosing() || bOpening || !JX_ASSERT(!rblob.IsEmpty()))
    {
        TellUser(pUser, resFE_UNEXPECTED, pOpaque);
        return;
    }
    const JxResult res = m_bListening ? SendUnconnected(rPacket, rblob) : SendConnected(rPacket, rblob, pUser, pOpaque);
    if (res == resS_SIPTRANSPORT_PENDING)
    {
        return;
    }
    // The sender hears the actual result before ReportError fails the queued packets with
    // resFE_FAIL.
    TellUser(pUser, res, pOpaque);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
                 "CSipClientSocket(%p)::SendHelper-Error %d on Send().", this, static_cast<int>(res));
        ReportError(res);
    }
}

// A datagram goes out whole or not at all, to the address in the packet, so there is no queue for
// it.
JxResult CSipClientSocket::SendUnconnected(const CSipPacket& rPacket, const CBlob& rblob)
{
    ApplyQualityOfService(rPacket);
    unsigned uSent = 0;
    const JxResult res = m_pUnconnectedIoSocket->SendTo(&rblob, &uSent, &rPacket.GetPeerAddr());
    if (JxSucceeded(res) && g_pSipDataLogger != nullptr)
    {
        g_pSipDataLogger->LogRawData(true, m_localAddr, rPacket.GetPeerAddr(), rblob, uSent);
    }
    return res;
}

JxResult CSipClientSocket::SendConnected(const CSipPacket& rPacket, const CBlob& rblob, ISipTransportUser* pUser,
                                         void* pOpaque)
{
    unsigned uSent = 0;
    // While others wait, a new packet must queue behind them even if the socket could take it, or
    // its bytes would land in the middle of theirs.
    if (!IsOpen() || !m_sendQueue.empty())
    {
        // Added in 64 bits, so that a large sum cannot wrap around and pass the limit.
        if (m_uQueuedBytes + uint64_t{rblob.GetSize()} > ms_uMaxBufferSize)
        {
            return resSW_SIPTRANSPORT_BUFFER_FULL;
        }
    }
    else
    {
        const JxResult res = SendBytes(rPacket, rblob, 0, &uSent);
        if (JxFailed(res) || uSent == rblob.GetSize())
        {
            return res;
        }
    }
    // A packet of 1200 bytes of which the socket took 500 is kept with m_uSent 500, and
    // SendAllBuffered goes on with the other 700. The limit is not asked in this case, since a
    // message that was begun must be finished.
    m_sendQueue.push_back({rblob, uSent, CSipPacketPtr::Share(&rPacket), pUser, pOpaque, rPacket.GetSendUntilMs()});
    // The whole size counts, even if a part has gone, and EndFirstSend takes off the same amount.
    m_uQueuedBytes += rblob.GetSize();
    return resS_SIPTRANSPORT_PENDING;
}

JxResult CSipClientSocket::SendBytes(const CSipPacket& rPacket, const CBlob& rblob, unsigned uFrom, unsigned* puSent)
{
    ApplyQualityOfService(rPacket);
    const uint8_t* puFirst = rblob.GetFirstIndexPtr() + uFrom;
    const JxResult res = m_pAsyncIoSocket->Send(puFirst, rblob.GetSize() - uFrom, puSent);
    if (JxSucceeded(res) && *puSent != 0 && g_pSipDataLogger != nullptr)
    {
        g_pSipDataLogger->LogRawData(true, m_localAddr, m_peerAddr, CBlob(puFirst, *puSent), *puSent);
    }
    return res;
}

void CSipClientSocket::SendAllBuffered()
{
    while (!m_sendQueue.empty() && IsOpen())
    {
        SPacketData& rstFirst = m_sendQueue.front();
        // A packet past its time is dropped only while none of it is sent. After the first byte
        // the rest must follow, or the peer could not tell where the next message starts.
        if (rstFirst.m_uSent == 0 && CTimer::GetSystemUpTimeMs() >= rstFirst.m_uSendUntilMs)
        {
            EndFirstSend(resFE_TIMEOUT);
            continue;
        }
        unsigned uSent = 0;
        const JxResult res = SendBytes(*rstFirst.m_pPacket, rstFirst.m_blob, rstFirst.m_uSent, &uSent);
        if (JxFailed(res))
        {
            JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket, "CSipClientSocket(%p)::SendBuffered-Error %d.",
                     this, static_cast<int>(res));
            ReportError(res);
            // ReportError has emptied the queue, so rstFirst refers to nothing any more.
            return;
        }
        rstFirst.m_uSent += uSent;
        if (rstFirst.m_uSent < rstFirst.m_blob.GetSize())
        {
            return; // The socket tells when it can take more.
        }
        EndFirstSend(resS_OK);
    }
}

// The packet leaves the queue and the byte count before its user is told, so a user that sends
// again from there finds both in order.
void CSipClientSocket::EndFirstSend(JxResult res)
{
    const SPacketData stFirst = std::move(m_sendQueue.front());
    m_sendQueue.pop_front();
    m_uQueuedBytes -= stFirst.m_blob.GetSize();
    TellUser(stFirst.m_pUser, res, stFirst.m_pOpaque);
}

void CSipClientSocket::FlushSendQueue()
{
    // The queue is moved out first, so that packets sent by the users told below do not disturb
    // this loop.
    const std::deque<SPacketData> failed = std::move(m_sendQueue);
    m_sendQueue.clear();
    m_uQueuedBytes = 0;
    for (const SPacketData& rstData : failed)
    {
        TellUser(rstData.m_pUser, resFE_FAIL, rstData.m_pOpaque);
    }
}

void CSipClientSocket::ApplyQualityOfService(const CSipPacket& rPacket)
{
    const int nTypeOfService = rPacket.GetQualityOfService();
    // The socket is asked only when the value changes from one packet to the next.
    if (nTypeOfService == CSipPacket::nQOS_UNCHANGED || nTypeOfService == m_nTypeOfService)
    {
        return;
    }
    CEComPtr<IAsyncSocketQualityOfServiceOptions> pOptions;
    if (JxSucceeded(pOptions.QueryFrom(m_pAsyncSocket.Get())) &&
        JxSucceeded(pOptions->SetTos(static_cast<uint8_t>(nTypeOfService))))
    {
        // Remembered only on success, so after a failure the next packet with this value tries
        // again.
        m_nTypeOfService = nTypeOfService;
    }
}

void CSipClientSocket::ReportError(JxResult res)
{
    FlushSendQueue();
    m_rNetworkSideSvc.SocketError(*this, res);
}

void CSipClientSocket::TellPendingUser(JxResult res)
{
    // The exchange clears the user before the call, so later events and the destructor cannot tell
    // it a second time.
    TellUser(std::exchange(m_pPendingUser, nullptr), res, m_pPendingOpaque);
}

void CSipClientSocket::EvAsyncSocketMgrErrorDetected(void*, JxResult res)
{
    // A user waiting for the port gets the plain resFE_FAIL, while the service below gets the
    // actual error.
    TellPendingUser(resFE_FAIL);
    ReportError(res);
}

void CSipClientSocket::EvAsyncSocketMgrClosedByPeer(void*)
{
    // A close begun on this side keeps its state, and is then reported as local although the peer
    // closes too.
    if (!IsClosing())
    {
        m_eState = EState::eCLOSED_BY_PEER;
        m_pAsyncSocket->CloseA(ISocket::eGRACEFUL);
    }
}

// Only starts the closing: the object lives on until EvAsyncSocketMgrClosed. A second call, or one
// before there is a socket, fails and changes nothing.
JxResult CSipClientSocket::Close()
{
    if (IsClosing() || !m_pAsyncSocket)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipClientSocket,
                 "CSipClientSocket(%p)::Close-Error on closing client socket.", this);
        return resFE_FAIL;
    }
    m_eState = EState::eCLOSING;
    m_pAsyncSocket->CloseA(ISocket::eGRACEFUL);
    return resS_OK;
}

void CSipClientSocket::EvAsyncSocketMgrClosed(void*)
{
    // This deletes the socket.
    m_rNetworkSideSvc.SocketClosed(*this, m_eState == EState::eCLOSED_BY_PEER ? ISipTransportObserver::eCLOSURE_PEER
                                                                              : ISipTransportObserver::eCLOSURE_LOCAL);
}

bool CSipClientSocket::IsAuthenticatedConnection() const
{
    // UDP and TCP sockets have no TLS link, so their peers never count as authenticated.
    return m_pTlsLink && m_pTlsLink->IsPeerAuthenticated();
}

// Gives the shared settings their default values, so a further call undoes whatever was set in
// between.
JxResult InitializeCSipClientSocket()
{
    CSipClientSocket::ms_uMaxBufferSize = CSipClientSocket::uDEFAULT_MAX_BUFFER_SIZE;
    CSipClientSocket::ms_uMaxSilenceMs = CSipClientSocket::uDEFAULT_MAX_SILENCE_MS;
    CSipClientSocket::ms_pfnHandshakeValidator = nullptr;
    CSipClientSocket::ms_bOverrideDefaultBehaviour = true;
    return resS_OK;
}

void FinalizeCSipClientSocket()
{
    CSipClientSocket::ClearSessionCache();
}

} // namespace JxTech
