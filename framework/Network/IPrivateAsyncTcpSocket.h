#pragma once

#include "ECom/IEComUnknown.h"

namespace JxTech
{

class CTcpSocket;

// How a listening socket hands an accepted connection to the socket that will serve it.
class IPrivateAsyncTcpSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IPrivateAsyncTcpSocket"};

    // Owns the connection on success; on failure it stays with the caller.
    virtual JxResult SetTcpSocket(CTcpSocket* pTcpSocket) = 0;

protected:
    ~IPrivateAsyncTcpSocket() = default;
};

} // namespace JxTech
