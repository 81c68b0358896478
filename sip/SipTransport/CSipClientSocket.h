#pragma once

#include "ECom/CEComPtr.h"
#include "Network/IAsyncSocket.h"
#include "Network/IAsyncSocketOptions.h"
#include "SipTransport/CSipTransportSvc.h"

#include <deque>
#include <list>
#include <memory>
#include <optional>

namespace JxTech
{

class CCertificateChain;
class CSipTlsLink;
struct SSipStreamState;

// One SIP socket of the transport thread: a connection to a peer, or a port that exchanges datagrams with everybody.
//
// The connection service owns it, and deletes it when it hears that it has closed.
class CSipClientSocket : private IAsyncSocketMgr,
                         private IAsyncClientSocketMgr,
                         private IAsyncIoSocketMgr,
                         private IAsyncUnconnectedIoSocketMgr
{
public:
    // The most bytes that may wait in one socket.
    static constexpr unsigned uDEFAULT_MAX_BUFFER_SIZE = 65535;
    static inline unsigned ms_uMaxBufferSize = uDEFAULT_MAX_BUFFER_SIZE;

    // How long a peer may take to let us connect, and then to confirm what was sent. One that has gone without a word,
    // or that a firewall has forgotten, would swallow every request for a quarter of an hour.
    static constexpr unsigned uDEFAULT_MAX_SILENCE_MS = 32000;
    static inline unsigned ms_uMaxSilenceMs = uDEFAULT_MAX_SILENCE_MS;

    // Judges the certificates of a TLS peer; the host name is empty for a peer that has connected to us. It may
    // block: it runs on the resolver thread.
    using HandshakeValidator = JxResult (*)(bool bClientSide, bool bPeerAuthentication,
                                            const CCertificateChain& rPeerChain, const CString& rstrPeerHostName,
                                            const CSocketAddr& rPeerAddr);
    static inline HandshakeValidator ms_pfnHandshakeValidator = nullptr; // Null: the certificate must name the host.
    static inline bool ms_bOverrideDefaultBehaviour = true; // Else the certificate must name it all the same.

    static JxResult SetTlsSessionCacheMaxSize(unsigned uMaxSize);
    static JxResult ClearSessionCache();

    // A peer that sends as fast as it is read must not keep the thread from everything else.
    static constexpr unsigned uMAX_READS_PER_EVENT = 32;

    CSipClientSocket(CSipTransportSvc& rNetworkSideSvc, ESipTransport eTransport);
    ~CSipClientSocket();

    // One of these opens the socket. After a failure there is nothing to do but to delete it.
    JxResult Connect(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, const CString& rstrPeerHostName,
                     unsigned uConnectionId);
    JxResult Accept(IAsyncIoSocket* pIoSocket);
    // The user, which may be null, hears once whether the port is bound.
    JxResult ListenForDatagrams(const CSocketAddr& rLocalAddr, ISipTransportUser* pUser, void* pOpaque);

    // The bytes are those of the packet. What cannot leave at once waits; the user, which may be null, hears one
    // outcome.
    void Send(const CSipPacket& rPacket, const CBlob& rblob, ISipTransportUser* pUser, void* pOpaque);

    // Refused when it is closing already. The socket reports when it has closed.
    JxResult Close();

    ESipTransport GetTransport() const { return m_eTransport; }
    const CSocketAddr& GetLocalAddr() const { return m_localAddr; }
    const CSocketAddr& GetPeerAddr() const { return m_peerAddr; }             // The any address when it has no peer.
    const CSocketAddr& GetLastSourceAddr() const { return m_lastSourceAddr; } // Of what was received last.
    unsigned GetConnectionId() const { return m_uConnectionId; }
    bool IsListening() const { return m_bListening; }
    bool IsBindPending() const { return m_eState == EState::eBINDING; }
    bool IsOpen() const { return m_eState == EState::eOPEN; }
    bool IsClosing() const { return m_eState >= EState::eCLOSING; }
    bool IsAuthenticatedConnection() const;

    // What the services keep with the socket.
    std::unique_ptr<SSipStreamState> m_pStreamState;
    struct SLruEntry
    {
        uint64_t m_uLastUseMs;
        std::list<CSipClientSocket*>::iterator m_itPosition;
    };
    std::optional<SLruEntry> m_lruEntry; // None: it is never closed for being idle.
    unsigned m_uOpener = 0;              // See CSipPacket.

private:
    enum class EState
    {
        eBINDING,
        eCONNECTING,
        eOPEN, // Connected, or a port that is bound.
        eCLOSING,
        eCLOSED_BY_PEER // And closing here.
    };

    struct SPacketData
    {
        CBlob m_blob;
        unsigned m_uSent;
        CSipPacketPtr m_pPacket;
        ISipTransportUser* m_pUser;
        void* m_pOpaque;
        uint64_t m_uSendUntilMs;
    };

    void EvAsyncSocketMgrClosed(void* pOpaque) override;
    void EvAsyncSocketMgrClosedByPeer(void* pOpaque) override;
    void EvAsyncSocketMgrErrorDetected(void* pOpaque, JxResult res) override;
    void EvAsyncClientSocketMgrBound(void* pOpaque, const CSocketAddr* pLocalAddress) override;
    void EvAsyncClientSocketMgrConnected(void* pOpaque) override;
    void EvAsyncIoSocketMgrReadyToRecv(void*) override { OnReadyToRecv(); }
    void EvAsyncIoSocketMgrReadyToSend(void*) override { SendAllBuffered(); }
    void EvAsyncUnconnectedIoSocketMgrReadyToRecv(void*) override { OnReadyToRecv(); }
    void EvAsyncUnconnectedIoSocketMgrReadyToSend(void*) override {}

    JxResult Open(const CSocketAddr& rLocalAddr);
    JxResult CreateSocket();
    JxResult QueryInterfaces();
    void OnReadyToRecv();
    JxResult Receive(CBlob& rblob);
    void ListenAgain();
    JxResult SendConnected(const CSipPacket& rPacket, const CBlob& rblob, ISipTransportUser* pUser, void* pOpaque);
    JxResult SendUnconnected(const CSipPacket& rPacket, const CBlob& rblob);
    JxResult SendBytes(const CSipPacket& rPacket, const CBlob& rblob, unsigned uFrom, unsigned* puSent);
    void LimitSilence();
    void SendAllBuffered();
    void EndFirstSend(JxResult res);
    void FlushSendQueue();
    void ApplyQualityOfService(const CSipPacket& rPacket);
    void ReportError(JxResult res);
    void TellPendingUser(JxResult res);

    CSipTransportSvc& m_rNetworkSideSvc;
    const ESipTransport m_eTransport;
    CSocketAddr m_localAddr;
    CSocketAddr m_peerAddr;
    CSocketAddr m_lastSourceAddr;
    CString m_strPeerHostName;
    unsigned m_uConnectionId = 0;

    bool m_bListening = false; // A port for datagrams; else it has one peer.
    EState m_eState = EState::eBINDING;

    CEComPtr<IAsyncSocket> m_pAsyncSocket;
    CEComPtr<IAsyncIoSocket> m_pAsyncIoSocket;
    CEComPtr<IAsyncClientSocket> m_pClientSocket;               // Null in an accepted socket.
    CEComPtr<IAsyncUnconnectedIoSocket> m_pUnconnectedIoSocket; // UDP only.
    std::unique_ptr<CSipTlsLink> m_pTlsLink;                    // TLS only.

    std::deque<SPacketData> m_sendQueue;
    unsigned m_uQueuedBytes = 0;
    int m_nTypeOfService = CSipPacket::nQOS_UNCHANGED; // As last set.

    ISipTransportUser* m_pPendingUser = nullptr; // Waits for the bind.
    void* m_pPendingOpaque = nullptr;
};

JxResult InitializeCSipClientSocket();
void FinalizeCSipClientSocket();

} // namespace JxTech
