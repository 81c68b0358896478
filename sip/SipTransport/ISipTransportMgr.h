#pragma once

#include "Cap/CVector.h"
#include "SipTransport/ISipTransportObserver.h"

namespace JxTech
{

// The SIP transport as the rest of the stack uses it, from any thread.
//
// Operations that end in A return at once. Their user, which may be null, hears the outcome with its opaque value.
class ISipTransportMgr
{
public:
    enum EObserverPosition : unsigned
    {
        eLAST = 0,
        eFIRST = 1
    };

    // Once, with the transport thread set.
    virtual JxResult Initialize() = 0;

    virtual void AddObserverA(ISipTransportObserver* pObserver, unsigned uPosition) = 0;
    virtual void RemoveObserverA(ISipTransportObserver* pObserver) = 0;

    // Opens a connection that is kept however idle, or keeps an open one. The outcome
    // resS_SIPTRANSPORT_CONNECTION_PENDING is followed by an event to the observers. An identifier other than 0
    // names the connection for GetPersistentConnectionId() of packets.
    virtual void ConnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                          const CString& rstrPeerHostName, ISipTransportUser* pUser, void* pOpaque,
                          unsigned uConnectionId) = 0;
    virtual void DisconnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                             ISipTransportUser* pUser, void* pOpaque, unsigned uConnectionId) = 0;
    // Completes the local address of an open connection. Waits for the transport thread.
    virtual JxResult GetLocalPortS(CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                                   unsigned uConnectionId) = 0;

    virtual JxResult ListenA(ESipTransport eTransport, const CSocketAddr& rLocalAddr, ISipTransportUser* pUser,
                             void* pOpaque) = 0;
    virtual void StopListeningA(ESipTransport eTransport, const CSocketAddr& rLocalAddr, ISipTransportUser* pUser,
                                void* pOpaque) = 0;

    // The outcome comes when the message has left, or cannot: JxIsSent() tells which.
    virtual void SendA(const CSipPacket& rPacket, ISipTransportUser* pUser, void* pOpaque) = 0;

    // The user is required, and hears resS_OK when every socket is closed. Everything else is refused from now on.
    virtual void ShutdownA(ISipTransportUser* pUser, void* pOpaque) = 0;

    // Offers a packet to the observers as if it had just come.
    virtual void ReinjectPacketA(const CSipPacket& rPacket) = 0;

    // Names under which responses may come back: the address and its aliases (null: none), counted.
    virtual void AddListenAddressA(const CString& rstrAddress, uint16_t uPort,
                                   const CVector<CString>* pvecstrAliases) = 0;
    virtual void RemoveListenAddressA(const CString& rstrAddress, uint16_t uPort,
                                      const CVector<CString>* pvecstrAliases) = 0;

protected:
    ~ISipTransportMgr() = default;
};

} // namespace JxTech
