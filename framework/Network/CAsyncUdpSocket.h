#pragma once

#include "Network/CAsyncIoSocketBase.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CAsyncUdpSocket{"CAsyncUdpSocket"};

// The asynchronous datagram socket. Connected, it reports to the IAsyncIoSocketMgr; unconnected, to the
// IAsyncUnconnectedIoSocketMgr.
//
// On the socket's own thread ConnectA connects at once, so that a Send may follow; only the event comes later.
class CAsyncUdpSocket final : public CAsyncIoSocketBase, public IAsyncUnconnectedIoSocket, public IAsyncSocketUdpOptions
{
public:
    explicit CAsyncUdpSocket(IEComUnknown* pOuterIEComUnknown);

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult ConnectA(const CSocketAddr* pPeerAddress) override;

    JxResult RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puReceived, CSocketAddr* pPeerAddress) override;
    JxResult SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSent, const CSocketAddr* pPeerAddress) override;
    JxResult SetAsyncUnconnectedIoSocketMgr(IAsyncUnconnectedIoSocketMgr* pMgr) override;

    JxResult SetBroadcast(bool bEnable) override { return SetOption<&CSocket::SetBroadcast>(bEnable); }

    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;

private:
    SystemSocket MakeSystemSocket() override;
    void OnBound(const CSocketAddr& rLocalAddress) override;
    bool IsConnected() const override { return m_pSocket != nullptr && IoSocket().IsConnected(); }
    bool IsUnconnected() const { return m_pSocket != nullptr && m_pSocket->IsBound() && !IoSocket().IsConnected(); }
    JxResult FinishRecv(JxResult res, unsigned uSize, unsigned* puReceived) override;
    void FinishConnect(JxResult res);

    IAsyncUnconnectedIoSocketMgr* m_pUnconnectedIoMgr = nullptr;
};

JxResult InitializeCAsyncUdpSocket();
void FinalizeCAsyncUdpSocket();

} // namespace JxTech
