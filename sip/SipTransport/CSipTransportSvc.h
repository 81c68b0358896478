#pragma once

#include "SipTransport/ISipTransportObserver.h"

#include <memory>

namespace JxTech
{

class CSipClientSocket;
class CSipServerSocket;

// A link of the chain between the sockets and the core: received messages and the events of sockets go up,
// messages to send go down. All of it runs on the transport thread.
//
// What a service does not override it hands on.
class CSipTransportSvc
{
public:
    // A null packet: the bytes are in the principal buffer.
    virtual void ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket* pSource);
    // The lowest service sends over the given socket. The user hears the outcome when this answers resS_OK, and
    // nothing when it answers anything else.
    virtual JxResult SendToNetwork(const CSipPacket& rPacket, CSipClientSocket* pSocket, ISipTransportUser* pUser,
                                   void* pOpaque);
    virtual void SocketConnected(CSipClientSocket& rSocket);
    // A peer has connected. Who does not keep the socket resets the connection.
    virtual void SocketAccepted(std::unique_ptr<CSipClientSocket> pSocket);
    virtual void SocketError(CSipClientSocket& rSocket, JxResult res);
    virtual void SocketClosed(CSipClientSocket& rSocket,
                              ISipTransportObserver::EClosureType eClosureType); // The socket is gone afterwards.
    virtual void ServerSocketError(CSipServerSocket& rSocket, JxResult res);
    virtual void ServerSocketClosed(CSipServerSocket& rSocket); // Here too.

    // Frees the service.
    virtual void Release() = 0;

    virtual JxResult Initialize(CSipTransportSvc* pLowerSvc, CSipTransportSvc* pUpperSvc);

    // Shuts down this service and those below it. The user hears one result from each that has something to close.
    JxResult Shutdown(ISipTransportUser* pUser, void* pOpaque);

protected:
    virtual ~CSipTransportSvc() = default;
    virtual JxResult SpecificShutdown(ISipTransportUser* pUser, void* pOpaque) = 0;

    CSipTransportSvc* m_pLowerSvc = nullptr; // Towards the network.
    CSipTransportSvc* m_pUpperSvc = nullptr; // Towards the core.
};

} // namespace JxTech
