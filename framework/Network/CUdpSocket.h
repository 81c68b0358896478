#pragma once

#include "Network/CIoSocket.h"

namespace JxTech
{

// A datagram socket: create, bind, then send and receive, with or without a connected peer.
//
// A datagram longer than the receive buffer is cut to it, and counts as received. An IPv6 socket also
// speaks with IPv4 peers.
class CUdpSocket final : public CIoSocket
{
public:
    CUdpSocket();
    ~CUdpSocket() { Close(); }

    void Release() override { delete this; }

    JxResult Connect(const CSocketAddr* pPeerAddress) override;

    using CIoSocket::Recv;
    using CIoSocket::RecvFrom;
    using CIoSocket::Send;
    using CIoSocket::SendTo;
    JxResult Recv(uint8_t* puData, unsigned uSize, unsigned* puSize) override;
    JxResult Send(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent) override;
    // These two are for a socket that is not connected.
    JxResult RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puSize, CSocketAddr* pPeerAddress) override;
    JxResult SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent,
                    const CSocketAddr* pPeerAddress) override;
};

} // namespace JxTech
