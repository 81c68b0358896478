#pragma once

#include "Network/CAsyncSocketBase.h"
#include "Network/CIoSocket.h"

namespace JxTech
{

// What the asynchronous sockets that carry data share.
class CAsyncIoSocketBase : public CAsyncSocketBase,
                           public IAsyncClientSocket,
                           public IAsyncIoSocket,
                           public IAsyncSocketBufferSizeOptions
{
public:
    JxResult BindA(const CSocketAddr* pLocalAddress) override { return PostBind(pLocalAddress); }
    JxResult SetAsyncClientSocketMgr(IAsyncClientSocketMgr* pMgr) override;

    JxResult GetPeerAddress(CSocketAddr* pPeerAddress) override;
    JxResult Recv(uint8_t* puData, unsigned uSize, unsigned* puReceived) override;
    JxResult Send(const uint8_t* puData, unsigned uSize, unsigned* puSent) override;
    JxResult SetAsyncIoSocketMgr(IAsyncIoSocketMgr* pMgr) override;

    JxResult SetReceiveBufferSize(unsigned uSize) override { return SetOption<&CSocket::SetReceiveBufferSize>(uSize); }
    JxResult SetTransmitBufferSize(unsigned uSize) override
    {
        return SetOption<&CSocket::SetTransmitBufferSize>(uSize);
    }

protected:
    using CAsyncSocketBase::CAsyncSocketBase;
    ~CAsyncIoSocketBase() = default;

    // There is a peer to exchange data with.
    virtual bool IsConnected() const = 0;
    // Settles what a receive on the system socket has answered.
    virtual JxResult FinishRecv(JxResult res, unsigned uSize, unsigned* puReceived) = 0;
    // The same for a send: what did not go now goes after the next ready-to-send.
    JxResult FinishSend(JxResult res, unsigned uSize, unsigned* puSent);

    CIoSocket& IoSocket() const { return static_cast<CIoSocket&>(*m_pSocket); }

    IAsyncClientSocketMgr* m_pClientMgr = nullptr;
    IAsyncIoSocketMgr* m_pIoMgr = nullptr;
};

} // namespace JxTech
