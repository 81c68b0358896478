#pragma once

#include "Tls/CAsyncTlsSocketBase.h"
#include "Tls/CTlsConnection.h"
#include "Tls/IPrivateAsyncTlsSocket.h"

#include <optional>

namespace JxTech
{

inline constexpr SEComGuid CLSID_CAsyncTlsSocket{"CAsyncTlsSocket"};

// The asynchronous TLS connection, made by this side or accepted by a listening socket.
//
// A Send is taken whole or not at all. An orderly close lets go what was taken before it.
class CAsyncTlsSocket final : public CAsyncTlsSocketBase,
                              public IAsyncClientSocket,
                              public IAsyncIoSocket,
                              public IAsyncTlsSocket,
                              public IAsyncTlsRenegotiation,
                              public IAsyncTlsOpenSsl,
                              public IPrivateAsyncTlsSocket,
                              private IAsyncClientSocketMgr,
                              private IAsyncIoSocketMgr
{
public:
    explicit CAsyncTlsSocket(IEComUnknown* pOuterIEComUnknown);

    JX_ECOM_UNKNOWN
    // An accepted connection is no IAsyncClientSocket.
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult CloseA(unsigned uCloseMode) override;

    JxResult BindA(const CSocketAddr* pLocalAddress) override;
    JxResult ConnectA(const CSocketAddr* pPeerAddress) override;
    JxResult SetAsyncClientSocketMgr(IAsyncClientSocketMgr* pMgr) override;

    JxResult GetPeerAddress(CSocketAddr* pPeerAddress) override { return m_pTcpIo->GetPeerAddress(pPeerAddress); }
    JxResult Recv(uint8_t* puData, unsigned uSize, unsigned* puReceived) override;
    JxResult Send(const uint8_t* puData, unsigned uSize, unsigned* puSent) override;
    JxResult SetAsyncIoSocketMgr(IAsyncIoSocketMgr* pMgr) override;

    JxResult GetTlsContext(CTlsContext* pContext) override;
    JxResult SetTlsContext(const CTlsContext* pContext) override;
    JxResult SetTlsSession(const CTlsSession* pSession) override;
    JxResult SetServerName(const CString& rstrHost) override;
    JxResult SetAsyncTlsSocketMgr(IAsyncTlsSocketMgr* pMgr) override;
    JxResult TlsHandshakingApprovalCompletedA(JxResult resApproval) override;
    JxResult GetUsedCipher(CString* pstrCipher) override;
    JxResult GetUsedCipherStrength(unsigned* puBits) override;
    JxResult GetSsl(SSL** ppSsl) override;

    // CAsyncTlsSocketRenegotiation.cpp holds these.
    JxResult RenegotiateA(uint64_t uTimeoutMs) override;
    JxResult EnableRenegotiationNotification(bool bNotifyAll) override;
    JxResult SetAutoRenegotiationThreshold(unsigned uBytes) override;
    JxResult SetAutoRenegotiationPeriodMs(uint64_t uPeriodMs) override;
    JxResult SetRenegotiationTimeoutMs(uint64_t uTimeoutMs) override;
    JxResult SetAsyncTlsRenegotiationMgr(IAsyncTlsRenegotiationMgr* pMgr) override;

    JxResult SetTcpSocket(IAsyncSocket* pTcpSocket) override;
    JxResult PerformTlsHandshakingA(const CTlsContext* pContext, SSL_CTX* pLibraryContext) override;

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

private:
    enum EState
    {
        eCLOSED,
        eBOUND,
        eCONNECTING_TCP,
        eCONNECTED_TCP,
        eCONNECTING_TLS,
        eCONNECTING_TLS_AWAITING_APPROVAL,
        eCONNECTED_TLS,
        eRENEGOTIATING,
        eRENEGOTIATING_AWAITING_APPROVAL,
        eCLOSED_BY_PEER_TLS,
        eCLOSING_TLS, // The last bytes are on their way.
        eCLOSING_TCP,
        eERRORED
    };

    enum ETimer : unsigned
    {
        eTIMER_RENEGOTIATE, // The next one is due.
        eTIMER_HANDSHAKE,
        eTIMER_RENEGOTIATION,
        eTIMER_CLOSE
    };

    static constexpr uint64_t uHANDSHAKE_TIMEOUT_MS = 120'000;
    static constexpr uint64_t uCLOSE_TIMEOUT_MS = 120'000;

    JxResult ManageTcpSocket(IAsyncSocket* pTcpSocket) override;
    void OnTcpClosed() override;
    void OnTcpClosedByPeer() override;
    void OnTcpError(JxResult res) override;
    void EvAsyncClientSocketMgrBound(void*, const CSocketAddr* pLocalAddress) override;
    void EvAsyncClientSocketMgrConnected(void*) override;
    void EvAsyncIoSocketMgrReadyToRecv(void*) override { Progress(); }
    void EvAsyncIoSocketMgrReadyToSend(void*) override { Progress(); }

    bool IsAwaitingApproval() const
    {
        return m_eState == eCONNECTING_TLS_AWAITING_APPROVAL || m_eState == eRENEGOTIATING_AWAITING_APPROVAL;
    }
    // Approved once, and neither side has ended it.
    bool IsEstablished() const { return m_eState >= eCONNECTED_TLS && m_eState <= eRENEGOTIATING_AWAITING_APPROVAL; }
    // The user has the accepted connection already, but nothing moves before its peer is approved.
    bool IsAcceptedTooEarly() const { return m_bAccepted && m_eState >= eCONNECTED_TCP && m_eState < eCONNECTED_TLS; }

    void Connect(const CSocketAddr& rPeerAddress);
    void OpenTls(SSL_CTX* pServerContext);
    void Handshake();
    void AskForApproval();
    void FinishApproval(JxResult resApproval);
    void FinishHandshake();
    void UpdateTlsSession();

    // Does all that can be done just now. It has a turn of the thread for itself, as all that calls the user.
    void Progress();
    void PostProgress();

    // These may run within a call of the user, who hears of the outcome later.
    bool HasData();
    unsigned Write(const uint8_t* puData, unsigned uSize);
    void FinishRenegotiation();
    void HandleEnd(CTlsConnection::EOutcome eOutcome);
    void Fail(JxResult res);

    void Renegotiate(uint64_t uTimeoutMs);
    bool IsRenegotiationDue() const;
    void BeginRenegotiation(uint64_t uTimeoutMs);

    void Close(unsigned uCloseMode);
    void FinishClose();
    void CloseTcp(unsigned uCloseMode);

    void RestartTimer(ETimer eTimer, uint64_t uTimeoutMs); // 0: only stops it.

    EState m_eState = eCLOSED;
    std::atomic<bool> m_bAccepted{false}; // Read by queries, on any thread.
    bool m_bProgressPosted = false;
    bool m_bCloseRequested = false; // In order, once all is sent.
    unsigned m_uPendingCloses = 0;  // Each is owed an event.

    CEComPtr<IAsyncIoSocket> m_pTcpIo;
    CEComPtr<IAsyncClientSocket> m_pTcpClient;
    std::unique_ptr<CTlsConnection> m_pConnection;
    std::optional<CTlsContext> m_context;
    std::optional<CTlsSession> m_session; // A client's, to resume and then its own.
    CString m_strServerName;
    CCertificateChain m_peerChain;
    CBlob m_blobUnsent;              // Read up to where it is encrypted.
    bool m_bReadyToRecvTold = false; // Once, until a Recv answers 0 bytes.
    bool m_bReadyToSendOwed = false;

    unsigned m_uReceivedBytes = 0; // Since the last renegotiation.
    unsigned m_uSentBytes = 0;
    unsigned m_uRenegotiationThreshold = 65536;
    uint64_t m_uRenegotiationPeriodMs = 30'000;
    uint64_t m_uRenegotiationTimeoutMs = 60'000;
    uint64_t m_uRequestedTimeoutMs = 0; // Of a renegotiation that the user has asked for, until it begins; 0: none.
    bool m_bRenegotiationPeriodOver = false;
    bool m_bRenegotiationRequested = false; // The one under way is the user's.
    bool m_bNotifyAllRenegotiations = false;

    IAsyncClientSocketMgr* m_pClientMgr = nullptr;
    IAsyncIoSocketMgr* m_pIoMgr = nullptr;
    IAsyncTlsSocketMgr* m_pTlsMgr = nullptr;
    IAsyncTlsRenegotiationMgr* m_pRenegotiationMgr = nullptr;
};

JxResult InitializeCAsyncTlsSocket();
void FinalizeCAsyncTlsSocket();

} // namespace JxTech
