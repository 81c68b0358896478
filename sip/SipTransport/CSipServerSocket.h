#pragma once

#include "ECom/CEComPtr.h"
#include "Network/IAsyncSocket.h"
#include "SipTransport/CSipTransportSvc.h"

namespace JxTech
{

// A port that accepts TCP or TLS connections, on the transport thread. Each one becomes a CSipClientSocket.
//
// The connection service owns it, and deletes it when it hears that it has closed.
class CSipServerSocket : private IAsyncSocketMgr, private IAsyncServerSocketMgr
{
public:
    CSipServerSocket(CSipTransportSvc& rNetworkSideSvc, ESipTransport eTransport);
    ~CSipServerSocket();

    // Once. The user, which may be null, hears once whether the port is bound, but nothing after a failure here.
    JxResult Listen(const CSocketAddr& rLocalAddr, ISipTransportUser* pUser, void* pOpaque);

    JxResult Close(); // Refused when it is closing already.

    ESipTransport GetTransport() const { return m_eTransport; }
    const CSocketAddr& GetLocalAddr() const { return m_localAddr; }
    bool IsClosing() const { return m_bClosing; }

private:
    void EvAsyncSocketMgrClosed(void* pOpaque) override;
    void EvAsyncSocketMgrClosedByPeer(void* pOpaque) override;
    void EvAsyncSocketMgrErrorDetected(void* pOpaque, JxResult res) override;
    void EvAsyncServerSocketMgrBound(void* pOpaque, const CSocketAddr* pLocalAddress) override;
    void EvAsyncServerSocketMgrConnectionRequested(void* pOpaque) override;
    void EvAsyncServerSocketMgrConnectionAccepted(void* pOpaque, IAsyncIoSocket* pAcceptedSocket) override;
    void EvAsyncServerSocketMgrAcceptFailed(void* pOpaque, JxResult res) override {}

    JxResult Open();
    void TellPendingUser(JxResult res);

    CSipTransportSvc& m_rNetworkSideSvc;
    const ESipTransport m_eTransport;
    CSocketAddr m_localAddr;
    bool m_bClosing = false;
    CEComPtr<IAsyncSocket> m_pAsyncSocket;
    CEComPtr<IAsyncServerSocket> m_pAsyncServerSocket;
    ISipTransportUser* m_pUser = nullptr; // Waits for the bind.
    void* m_pOpaque = nullptr;
};

} // namespace JxTech
