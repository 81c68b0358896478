#pragma once

#include "Network/CAsyncIoSocketBase.h"
#include "Network/IPrivateAsyncTcpSocket.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CAsyncTcpSocket{"CAsyncTcpSocket"};

// The asynchronous TCP connection, made by this side or accepted by a listening socket.
//
// It keeps no data: what a Send did not take is sent again after the next ready-to-send. Receiving 0 bytes says
// that nothing waits, or that the peer has closed; EvAsyncSocketMgrClosedByPeer follows in the second case only.
class CAsyncTcpSocket final : public CAsyncIoSocketBase, public IAsyncSocketTcpOptions, public IPrivateAsyncTcpSocket
{
public:
    explicit CAsyncTcpSocket(IEComUnknown* pOuterIEComUnknown);

    JX_ECOM_UNKNOWN
    // An accepted connection is no IAsyncClientSocket until it has been closed.
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult ConnectA(const CSocketAddr* pPeerAddress) override;

    JxResult SetKeepAlive(bool bEnable) override { return SetOption<&CSocket::SetKeepAlive>(bEnable); }
    JxResult SetNagle(bool bEnable) override { return SetOption<&CSocket::SetNagle>(bEnable); }
    void SetConnectTimeoutMs(uint64_t uTimeoutMs) override;
    JxResult SetBackgroundVoipSocket(bool bEnable) override
    {
        return SetOption<&CSocket::SetBackgroundVoipSocket>(bEnable);
    }

    JxResult SetTcpSocket(CTcpSocket* pTcpSocket) override;

    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

private:
    enum class EState
    {
        eIDLE,
        eCONNECTING,
        eCONNECTED,
        eCLOSED_BY_PEER // Data may still be sent.
    };

    enum ETimer : unsigned
    {
        eTIMER_CONNECT,
        eTIMER_PORT
    };

    // For a chosen port whose last connection to the same peer has yet to end: that takes the peer's confirmation.
    static constexpr uint64_t uPORT_PAUSE_MS = 100;
    static constexpr unsigned uPORT_ATTEMPTS = 30;

    SystemSocket MakeSystemSocket() override;
    void OnBound(const CSocketAddr& rLocalAddress) override;
    void OnClosed() override;
    bool IsConnected() const override { return m_eState == EState::eCONNECTED || m_eState == EState::eCLOSED_BY_PEER; }
    JxResult FinishRecv(JxResult res, unsigned uSize, unsigned* puReceived) override;

    void Connect();
    void FinishConnect();

    EState m_eState = EState::eIDLE;
    std::atomic<bool> m_bAccepted{false}; // Read by queries, on any thread.
    uint64_t m_uConnectTimeoutMs = uNO_TIMEOUT;
    CSocketAddr m_peerAddress;
    unsigned m_uAttempts = 0;
};

JxResult InitializeCAsyncTcpSocket();
void FinalizeCAsyncTcpSocket();

} // namespace JxTech
