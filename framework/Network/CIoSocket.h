#pragma once

#include "Network/CSocket.h"

namespace JxTech
{

// What the synchronous sockets that carry data share.
class CIoSocket : public CSocket, public IIoSocket
{
public:
    // For TCP also while the connect is in progress.
    bool IsConnected() const { return m_bConnected; }

    using IIoSocket::Recv;
    using IIoSocket::RecvFrom;
    using IIoSocket::Send;
    using IIoSocket::SendTo;

    JxResult Close(unsigned uCloseMode = eGRACEFUL) override;
    JxResult GetPeerAddress(CSocketAddr* pPeerAddress) override;
    JxResult Recv(CBlob* pblobData) override;
    JxResult RecvFrom(CBlob* pblobData, CSocketAddr* pPeerAddress) override;
    JxResult Send(const CBlob* pblobData, unsigned* puSizeSent) override;
    JxResult SendTo(const CBlob* pblobData, unsigned* puSizeSent, const CSocketAddr* pPeerAddress) override;

protected:
    using CSocket::CSocket;
    ~CIoSocket() = default;

    CSocketAddr m_peerAddress;
    bool m_bConnected = false;
};

} // namespace JxTech
