/*
 * Declares the listening end of TLS as a thin layer over a TCP listener. User calls go straight
 * down, and the events come back through the private manager interface, which keeps it out of the
 * users' reach.
 */
#pragma once

#include "Tls/CAsyncTlsSocketBase.h"
#include "Tls/CTlsConnection.h"
#include "Tls/IAsyncTlsSocket.h"

#include <optional>

namespace JxTech
{

inline constexpr SEComGuid CLSID_CAsyncTlsServerSocket{"CAsyncTlsServerSocket"};

// The asynchronous listening TLS socket. It hands each accepted connection to its user first, who sets the
// managers, and begins the handshake then; what comes of that is told by the connection itself.
//
// Its connections share the sessions that their peers may resume.
class CAsyncTlsServerSocket final : public CAsyncTlsSocketBase,
                                    public IAsyncServerSocket,
                                    public IAsyncTlsServerSocket,
                                    private IAsyncServerSocketMgr
{
public:
    explicit CAsyncTlsServerSocket(IEComUnknown* pOuterIEComUnknown);

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    // Completion is told later, through OnTcpClosed.
    JxResult CloseA(unsigned uCloseMode) override { return m_pTcpSocket->CloseA(uCloseMode); }

    // This and the calls below need m_pTcpServer, so ManageTcpSocket must have succeeded before.
    JxResult AcceptA(IEComUnknown* pServicingThread) override { return m_pTcpServer->AcceptA(pServicingThread); }
    JxResult BindA(const CSocketAddr* pLocalAddress) override { return m_pTcpServer->BindA(pLocalAddress); }
    JxResult Listen(unsigned uBacklog) override { return m_pTcpServer->Listen(uBacklog); }
    JxResult QueryAcceptedOptionsIf(const SEComGuid& riid, void** ppInterface) override
    {
        return m_pTcpServer->QueryAcceptedOptionsIf(riid, ppInterface);
    }
    JxResult SetAsyncServerSocketMgr(IAsyncServerSocketMgr* pMgr) override;

    JxResult GetAcceptedTlsContext(CTlsContext* pContext) override;
    JxResult SetAcceptedTlsContext(const CTlsContext* pContext) override;

private:
    JxResult ManageTcpSocket(IAsyncSocket* pTcpSocket) override;
    void OnTcpClosed() override;
    void OnTcpClosedByPeer() override { NotifyClosedByPeer(); }
    void OnTcpError(JxResult res) override { NotifyError(res); }
    void EvAsyncServerSocketMgrBound(void*, const CSocketAddr* pLocalAddress) override;
    void EvAsyncServerSocketMgrConnectionAccepted(void*, IAsyncIoSocket* pAcceptedSocket) override;
    void EvAsyncServerSocketMgrAcceptFailed(void*, JxResult res) override;
    void EvAsyncServerSocketMgrConnectionRequested(void*) override;

    // Returns the first failure, which its caller reports as a failed accept.
    JxResult ServeConnection(IAsyncIoSocket* pTcpIo);
    JxResult MakeAcceptedSocket(IEComUnknown* pServicingThread, IAsyncSocket** ppSocket);
    // The caller gets a reference of its own, or null.
    CTlsLibraryContext ShareLibraryContext();

    // The TCP socket of the base, seen through its server interface.
    CEComPtr<IAsyncServerSocket> m_pTcpServer;
    // A plain pointer that holds no reference: the manager must stay alive while it is set.
    IAsyncServerSocketMgr* m_pServerMgr = nullptr;
    // Empty until the user sets it, and again after closing. A connection that arrives meanwhile
    // is refused with resFE_INVALID_ARGUMENT.
    std::optional<CTlsContext> m_acceptedContext;
    CTlsLibraryContext m_pLibraryContext; // Made with the first connection.
};

JxResult InitializeCAsyncTlsServerSocket();
void FinalizeCAsyncTlsServerSocket();

} // namespace JxTech
