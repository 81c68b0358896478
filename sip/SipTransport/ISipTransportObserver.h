#pragma once

#include "SipTransport/CSipPacket.h"
#include "SipTransport/SipTransportResults.h"

namespace JxTech
{

// Hears the outcome of a command to the transport, once, on the transport thread. A command that comes while the
// transport shuts down is refused on the caller's thread, before it returns.
class ISipTransportUser
{
public:
    virtual void EvCommandResult(JxResult res, void* pOpaque) = 0;

protected:
    ~ISipTransportUser() = default;
};

inline void TellUser(ISipTransportUser* pUser, JxResult res, void* pOpaque) // Null: nobody asks.
{
    if (pUser != nullptr)
    {
        pUser->EvCommandResult(res, pOpaque);
    }
}

// Sees every received message and every connection, on the transport thread.
class ISipTransportObserver
{
public:
    enum EClosureType
    {
        eCLOSURE_LOCAL,
        eCLOSURE_PEER
    };

    // resS_OK: the observer takes the packet, else resSW_SIPTRANSPORT_NOT_HANDLED. The others see it all the
    // same, with bHandled. Who keeps the packet adds a reference.
    virtual JxResult EvPacketReceived(const CSipPacket& rPacket, bool bHandled) = 0;
    virtual void EvTransportError(JxResult res, const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                  ESipTransport eTransport) = 0;
    virtual void EvConnectionClosed(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                    ESipTransport eTransport, EClosureType eClosureType) = 0;
    virtual void EvConnectionEstablished(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                         ESipTransport eTransport) = 0;
    // The last call: the observer is not, or no longer, registered.
    virtual void EvObserverRemoved() = 0;

protected:
    ~ISipTransportObserver() = default;
};

} // namespace JxTech
