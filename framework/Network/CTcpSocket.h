#pragma once

#include "Network/CIoSocket.h"

namespace JxTech
{

// A TCP connection: create, bind and connect, or take over an accepted descriptor.
//
// Deleting an open one resets the connection. Receiving 0 bytes means that the peer closed it.
class CTcpSocket final : public CIoSocket
{
public:
    CTcpSocket();
    ~CTcpSocket() { Close(eABORTIVE); }

    using CSocket::Create;
    // Owns the descriptor of an accepted connection from then on.
    JxResult Create(CSocketAddr::EAddressFamily eFamily, int nSocket, const CSocketAddr& rPeerAddress);

    JxResult Close(unsigned uCloseMode = eGRACEFUL) override;
    void Release() override { delete this; }

    // A non-blocking connect answers resFE_TAVIKFW_NET_SOCK_WOULDBLOCK; its outcome stands in
    // GetSockOptError once the socket is writable.
    JxResult Connect(const CSocketAddr* pPeerAddress) override;

    using CIoSocket::Recv;
    using CIoSocket::RecvFrom;
    using CIoSocket::Send;
    using CIoSocket::SendTo;
    JxResult Recv(uint8_t* puData, unsigned uSize, unsigned* puSize) override;
    JxResult RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puSize, CSocketAddr* pPeerAddress) override;
    JxResult Send(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent) override;
    JxResult SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent,
                    const CSocketAddr* pPeerAddress) override;

private:
    // The result of the failed call; a would-block is not worth a trace.
    JxResult RefuseData(const char* pszText) const;
};

} // namespace JxTech
