#pragma once

#include "Tls/IAsyncTlsSocket.h"

namespace JxTech
{

class IAsyncSocket;

// How a listening socket hands an accepted connection to the socket that will serve it.
class IPrivateAsyncTlsSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IPrivateAsyncTlsSocket"};

    // Once, after Activate, with a connected socket on the same thread.
    virtual JxResult SetTcpSocket(IAsyncSocket* pTcpSocket) = 0;
    // Begins the server's side of the handshake. Both arguments may go after the call.
    virtual JxResult PerformTlsHandshakingA(const CTlsContext* pContext, SSL_CTX* pLibraryContext) = 0;

protected:
    ~IPrivateAsyncTlsSocket() = default;
};

} // namespace JxTech
