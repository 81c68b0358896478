#pragma once

#include "ECom/CEComPtr.h"
#include "Network/IAsyncSocket.h"
#include "Tls/IAsyncTlsSocket.h"

#include <optional>

namespace JxTech
{

// What TLS adds to a SIP connection: its parameters, its sessions, and the approval of the peer.
class CSipTlsLink : private IAsyncTlsSocketMgr
{
public:
    CSipTlsLink() = default;
    ~CSipTlsLink();

    // The parameters of the connections that a listening socket will accept.
    static JxResult SetServerContext(IAsyncSocket* pServerSocket, const CSocketAddr& rLocalAddr);

    // The peer is approved when its certificate names the host, by name or by address.
    static JxResult ValidateTlsPersonalCertificateHelper(const CCertificateChain& rPeerChain,
                                                         const CString& rstrHostName);

    JxResult OpenToConnect(IAsyncSocket* pSocket, const CSocketAddr& rPeerAddr, const CString& rstrPeerHostName);
    JxResult OpenAccepted(IAsyncSocket* pSocket, const CSocketAddr& rPeerAddr);

    // Whether the peer had to show a certificate.
    bool IsPeerAuthenticated();

private:
    struct SPeer;

    void EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval(void* pOpaque, CCertificateChain* pPeerChain,
                                                                    IAsyncTlsSocket* pSocket) override;
    void EvAsyncTlsSocketMgrTlsSessionUpdated(void* pOpaque, CTlsSession* pSession) override;

    CEComPtr<IAsyncTlsSocket> m_pTlsSocket;
    bool m_bClientSide = false;
    unsigned m_uCacheTimesCleared = 0; // When it began.
    CSocketAddr m_peerAddr;
    CString m_strPeerHostName;
    std::optional<bool> m_bPeerAuthentication; // Known when the first message comes, at the latest.
};

} // namespace JxTech
