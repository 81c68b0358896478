/*
 * Turns a listening TCP socket into a listening TLS one. Binding and accepting go down to the TCP
 * socket, whose events come back here and on to the user's manager. For each accepted TCP
 * connection a CAsyncTlsSocket is made on the same servicing thread, put on top of it, announced
 * to the user and then told to begin its handshake. The parameters must be set before a connection
 * arrives. They and the library context shared by the connections last until the socket closes.
 */
#include "Tls/CAsyncTlsServerSocket.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Network/CAsyncSocketFactory.h"
#include "Network/CAsyncTcpServerSocket.h"
#include "Tls/CAsyncTlsSocket.h"

namespace JxTech
{

namespace
{

// Bound of the session cache: OpenSSL drops older sessions when it is full.
constexpr long nMAX_SESSIONS = 1024;

} // namespace

// The description is a static inside the lambda, so the reference given to the base stays valid as
// long as the program runs.
CAsyncTlsServerSocket::CAsyncTlsServerSocket(IEComUnknown* pOuterIEComUnknown)
    : CAsyncTlsSocketBase(pOuterIEComUnknown, []() -> const SKind& {
          static constexpr SKind s_stKIND = {"CAsyncTlsServerSocketBase",
                                             g_stFrameworkTlsCAsyncTlsServerSocketBase,
                                             CLSID_CAsyncTcpServerSocket,
                                             {"TLS, m=server", "TCP, m=server"}};
          return s_stKIND;
      }())
{
}

JxResult CAsyncTlsServerSocket::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<IAsyncTlsServerSocket, IAsyncServerSocket>(this, riid, ppInterface)
               ? resS_OK
               : CAsyncTlsSocketBase::NonDelegatingQueryIf(riid, ppInterface);
}

// The old TCP socket is detached first, so that its events no longer come here once the base has
// changed over. A null socket ends after the base has dealt with it.
JxResult CAsyncTlsServerSocket::ManageTcpSocket(IAsyncSocket* pTcpSocket)
{
    if (m_pTcpServer)
    {
        m_pTcpServer->SetAsyncServerSocketMgr(nullptr);
    }
    JxResult res = CAsyncTlsSocketBase::ManageTcpSocket(pTcpSocket);
    if (JxSucceeded(res) && pTcpSocket != nullptr)
    {
        res = m_pTcpServer.QueryFrom(pTcpSocket);
    }
    return JxSucceeded(res) && pTcpSocket != nullptr ? m_pTcpServer->SetAsyncServerSocketMgr(this) : res;
}

JxResult CAsyncTlsServerSocket::SetAsyncServerSocketMgr(IAsyncServerSocketMgr* pMgr)
{
    return OnThread([&] {
        m_pServerMgr = pMgr;
        return resS_OK;
    });
}

// The user gets a copy. A null pointer and parameters that have not been set give different
// errors.
JxResult CAsyncTlsServerSocket::GetAcceptedTlsContext(CTlsContext* pContext)
{
    return OnThread([&] {
        if (pContext == nullptr || !m_acceptedContext)
        {
            return Refuse("GetAcceptedTlsContext", pContext == nullptr ? resFE_INVALID_ARGUMENT : resFE_INVALID_STATE);
        }
        *pContext = *m_acceptedContext;
        return resS_OK;
    });
}

// Applies to the connections that arrive later. Those under way hold their own copy of the
// parameters and their own reference to the library context.
JxResult CAsyncTlsServerSocket::SetAcceptedTlsContext(const CTlsContext* pContext)
{
    return OnThread([&] {
        if (pContext == nullptr)
        {
            return Refuse("SetAcceptedTlsContext", resFE_INVALID_ARGUMENT);
        }
        m_acceptedContext = *pContext;
        // Who resumes a session of before would go round the new parameters.
        m_pLibraryContext.reset();
        return resS_OK;
    });
}

void CAsyncTlsServerSocket::OnTcpClosed()
{
    // Forgotten before the user is told, so a socket that is bound again needs new parameters
    // first.
    m_acceptedContext.reset();
    m_pLibraryContext.reset();
    NotifyClosed();
}

void CAsyncTlsServerSocket::EvAsyncServerSocketMgrBound(void*, const CSocketAddr* pLocalAddress)
{
    // The configuration is done before the user hears of the binding. When it fails, the user gets
    // an error in place of that event.
    const JxResult res = Configure();
    if (JxFailed(res))
    {
        NotifyError(res);
        return;
    }
    Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrBound, pLocalAddress);
}

void CAsyncTlsServerSocket::EvAsyncServerSocketMgrConnectionRequested(void*)
{
    Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrConnectionRequested);
}

void CAsyncTlsServerSocket::EvAsyncServerSocketMgrAcceptFailed(void*, JxResult res)
{
    Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrAcceptFailed, res);
}

void CAsyncTlsServerSocket::EvAsyncServerSocketMgrConnectionAccepted(void*, IAsyncIoSocket* pAcceptedSocket)
{
    // A failure at whatever step is told as a failed accept. That includes the last one, starting
    // the handshake, by which time the connection has been announced.
    const JxResult res = ServeConnection(pAcceptedSocket);
    if (JxFailed(res))
    {
        Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrAcceptFailed,
               Refuse("EvAsyncServerSocketMgrConnectionAccepted", res));
    }
}

// Builds the TLS socket in steps, each of which runs when those before it succeeded. The local
// pointers let go of their objects on return, so the connection lives on only if somebody else,
// such as the user, keeps it.
JxResult CAsyncTlsServerSocket::ServeConnection(IAsyncIoSocket* pTcpIo)
{
    // Kept for this connection, whatever the user does when it is told.
    const std::optional<CTlsContext> context = m_acceptedContext;
    const CTlsLibraryContext pLibraryContext = ShareLibraryContext();
    if (!context || pLibraryContext == nullptr)
    {
        return !context ? resFE_INVALID_ARGUMENT : resFE_TAVIKFW_NET_SOCK_RESOURCES;
    }

    CEComPtr<IAsyncSocket> pTcpSocket;
    CEComPtr<IEComUnknown> pThread;
    CEComPtr<IAsyncSocket> pTlsSocket;
    CEComPtr<IAsyncIoSocket> pTlsIo;
    CEComPtr<IPrivateAsyncTlsSocket> pPrivate;
    JxResult res = pTcpSocket.QueryFrom(pTcpIo);
    if (JxSucceeded(res))
    {
        // The TLS socket gets the servicing thread of its TCP socket, so that both are served on
        // one thread.
        res = pTcpSocket->GetServicingThreadIEcomUnknown(pThread.Receive());
    }
    if (JxSucceeded(res))
    {
        res = MakeAcceptedSocket(pThread.Get(), pTlsSocket.Receive());
    }
    if (JxSucceeded(res))
    {
        // Both queries are made, and the worse of the two results counts.
        res = JxRGetWorstOf(pPrivate.QueryFrom(pTlsSocket.Get()), pTlsIo.QueryFrom(pTlsSocket.Get()));
    }
    if (JxSucceeded(res))
    {
        // Marks the socket as an accepted one, which has to come before its configuration and
        // before the handshake.
        res = pPrivate->SetTcpSocket(pTcpSocket.Get());
    }
    // Only a socket listed by the factory is given to the configuration manager.
    if (JxSucceeded(res) && CAsyncSocketFactory::IsAsyncSocketInList(pTlsSocket.Get()))
    {
        res = CAsyncSocketFactory::CallConfigurationMgr(pTlsSocket.Get());
    }
    if (JxFailed(res))
    {
        return res;
    }
    Notify(m_pServerMgr, &IAsyncServerSocketMgr::EvAsyncServerSocketMgrConnectionAccepted, pTlsIo.Get());
    // The handshake is posted, not done here. It takes its own copy of the parameters and its own
    // reference to the library context, so both locals may go.
    return pPrivate->PerformTlsHandshakingA(&*context, pLibraryContext.get());
}

// The new socket gets the layers of this one with the mode changed: "TLS, m=server" and "TCP,
// m=server" become "TLS, m=accepted" and "TCP, m=accepted". Other layers keep their text.
JxResult CAsyncTlsServerSocket::MakeAcceptedSocket(IEComUnknown* pServicingThread, IAsyncSocket** ppSocket)
{
    unsigned uSize = 0;
    const char* const* ppszType = GetSocketType(&uSize);
    CVector<const char*> vecpszType;
    for (unsigned u = 0; u < uSize; ++u)
    {
        const std::string_view text = ppszType[u];
        vecpszType.Append(text.find(gs_szTLS) != text.npos   ? "TLS, m=accepted"
                          : text.find(gs_szTCP) != text.npos ? "TCP, m=accepted"
                                                             : ppszType[u]);
    }

    // A listener that came from the factory has its connections made there too. Otherwise the
    // socket is created, activated and given its type here. If a later step fails, the caller's
    // pointer already holds the socket and releases it.
    if (CAsyncSocketFactory::IsAsyncSocketInList(this))
    {
        return CAsyncSocketFactory::CreateAsyncSocket(pServicingThread, vecpszType.begin(), vecpszType.GetSize(),
                                                      ppSocket);
    }
    JxResult res = CreateEComInstance(CLSID_CAsyncTlsSocket, nullptr, ppSocket);
    if (JxSucceeded(res))
    {
        res = (*ppSocket)->Activate(pServicingThread);
    }
    return JxSucceeded(res) ? (*ppSocket)->SetSocketType(vecpszType.begin(), vecpszType.GetSize()) : res;
}

// Makes the context when it is first needed and returns one more reference to it. Null means that
// OpenSSL could not create it, and the next connection tries again.
CTlsLibraryContext CAsyncTlsServerSocket::ShareLibraryContext()
{
    if (m_pLibraryContext == nullptr)
    {
        m_pLibraryContext.reset(SSL_CTX_new(TLS_method()));
        if (m_pLibraryContext == nullptr)
        {
            return nullptr;
        }
        constexpr uint8_t auSESSION_CONTEXT[] = {'1'};
        // OpenSSL wants such a mark to resume sessions on a server that asks for certificates. One
        // constant does, as the sessions are shared within this context.
        SSL_CTX_set_session_id_context(m_pLibraryContext.get(), auSESSION_CONTEXT, sizeof auSESSION_CONTEXT);
        SSL_CTX_sess_set_cache_size(m_pLibraryContext.get(), nMAX_SESSIONS);
    }
    SSL_CTX_up_ref(m_pLibraryContext.get());
    return CTlsLibraryContext(m_pLibraryContext.get());
}

// Until this has run, the class cannot be created by its identifier.
JxResult InitializeCAsyncTlsServerSocket()
{
    return RegisterECom(CLSID_CAsyncTlsServerSocket, &CreateEComObject<CAsyncTlsServerSocket>);
}

void FinalizeCAsyncTlsServerSocket()
{
    UnregisterECom(CLSID_CAsyncTlsServerSocket);
}

} // namespace JxTech
