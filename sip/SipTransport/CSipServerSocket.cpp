#include "SipTransport/CSipServerSocket.h"

#include "Basic/JxAssert.h"
#include "Network/CAsyncSocketFactory.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/CSipTlsLink.h"
#include "SipTransport/SipStackGlobals.h"

namespace JxTech
{

namespace
{

constexpr unsigned uBACKLOG = 128; // Who finds it full, perhaps for a stranger's sake, tries again a second later.
constexpr const char* apszTYPE[] = {"SIP", "TLS, m=server", "TCP, m=server"};

} // namespace

CSipServerSocket::CSipServerSocket(CSipTransportSvc& rNetworkSideSvc, ESipTransport eTransport)
    : m_rNetworkSideSvc(rNetworkSideSvc), m_eTransport(eTransport)
{
}

CSipServerSocket::~CSipServerSocket()
{
    TellPendingUser(resFE_FAIL);
}

JxResult CSipServerSocket::Listen(const CSocketAddr& rLocalAddr, ISipTransportUser* pUser, void* pOpaque)
{
    m_localAddr = rLocalAddr;
    if (!CSipTransportTools::IsStreaming(m_eTransport))
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipServerSocket,
                 "CSipServerSocket(%p)::CSipServerSocket-ERROR: Invalid socket transport type!", this);
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = Open();
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipServerSocket,
                 "CSipServerSocket(%p)::CSipServerSocket-ERROR creating socket: (%X) \"%s\"", this, res,
                 JxResultGetMsgStr(res));
        return res;
    }
    m_pUser = pUser;
    m_pOpaque = pOpaque;
    return res;
}

JxResult CSipServerSocket::Open()
{
    const char* apszTcpType[] = {apszTYPE[0], apszTYPE[2]};
    JxResult res = m_eTransport == eTLS
                       ? CAsyncSocketFactory::CreateAsyncSocket(g_pTransportThread, apszTYPE, std::size(apszTYPE),
                                                                m_pAsyncSocket.Receive())
                       : CAsyncSocketFactory::CreateAsyncSocket(g_pTransportThread, apszTcpType, std::size(apszTcpType),
                                                                m_pAsyncSocket.Receive());
    if (JxSucceeded(res))
    {
        res = m_pAsyncSocket->SetAsyncSocketMgr(this);
    }
    if (JxSucceeded(res))
    {
        res = m_pAsyncServerSocket.QueryFrom(m_pAsyncSocket.Get());
    }
    if (JxSucceeded(res))
    {
        res = m_pAsyncServerSocket->SetAsyncServerSocketMgr(this);
    }
    return JxSucceeded(res) ? m_pAsyncServerSocket->BindA(&m_localAddr) : res;
}

void CSipServerSocket::EvAsyncServerSocketMgrBound(void*, const CSocketAddr* pLocalAddress)
{
    m_localAddr = *pLocalAddress;
    JxResult res = m_eTransport == eTLS ? CSipTlsLink::SetServerContext(m_pAsyncSocket.Get(), m_localAddr) : resS_OK;
    if (JxSucceeded(res))
    {
        res = m_pAsyncServerSocket->Listen(uBACKLOG);
    }
    if (JxFailed(res))
    {
        EvAsyncSocketMgrErrorDetected(nullptr, res);
        return;
    }
    TellPendingUser(resS_OK);
}

void CSipServerSocket::EvAsyncServerSocketMgrConnectionRequested(void*)
{
    const JxResult res = m_pAsyncServerSocket->AcceptA(g_pTransportThread);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipServerSocket,
                 "CSipServerSocket(%p)::EvAsyncServerSocketMgrConnectionRequested-Async client socket not accepted, "
                 "error %d.",
                 this, static_cast<int>(res));
    }
}

void CSipServerSocket::EvAsyncServerSocketMgrConnectionAccepted(void*, IAsyncIoSocket* pAcceptedSocket)
{
    auto pSocket = std::make_unique<CSipClientSocket>(m_rNetworkSideSvc, m_eTransport);
    if (!m_bClosing && JxSucceeded(pSocket->Accept(pAcceptedSocket)))
    {
        m_rNetworkSideSvc.SocketAccepted(std::move(pSocket));
    }
}

void CSipServerSocket::EvAsyncSocketMgrErrorDetected(void*, JxResult res)
{
    TellPendingUser(resFE_FAIL);
    m_rNetworkSideSvc.ServerSocketError(*this, res);
}

void CSipServerSocket::EvAsyncSocketMgrClosedByPeer(void*)
{
    JX_ASSERT(false);
}

JxResult CSipServerSocket::Close()
{
    if (m_bClosing || !m_pAsyncSocket)
    {
        JxTrace2(nullptr, g_stSipStackSipTransportCSipServerSocket,
                 "CSipServerSocket(%p)::Close-Error on closing server socket.", this);
        return resFE_FAIL;
    }
    m_bClosing = true;
    m_pAsyncSocket->CloseA(ISocket::eGRACEFUL);
    return resS_OK;
}

void CSipServerSocket::EvAsyncSocketMgrClosed(void*)
{
    // This deletes the socket.
    m_rNetworkSideSvc.ServerSocketClosed(*this);
}

void CSipServerSocket::TellPendingUser(JxResult res)
{
    TellUser(std::exchange(m_pUser, nullptr), res, m_pOpaque);
}

} // namespace JxTech
