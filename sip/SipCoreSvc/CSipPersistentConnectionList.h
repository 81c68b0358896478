#pragma once

#include "SipCore/CoreThread.h"
#include "SipCoreSvc/CServerLocator.h"
#include "SipTransport/ISipTransportMgr.h"

#include <memory>
#include <vector>

namespace JxTech
{

// Hears how one persistent connection fares, on the core thread. It may end connections from within.
class ISipPersistentConnectionMgr
{
public:
    virtual void EvConnectionEstablished(void* pConnection, const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr) = 0;
    virtual void EvConnectionTerminated(void* pConnection) = 0; // The last event.
    // It could not be opened, or was lost.
    virtual void EvErrorOnConnection(void* pConnection, JxResult res) = 0;
    // A message that went over it failed. The connection is that of the service that sent it, which may be null.
    virtual void EvSipErrorOnConnection(void* pConnection, const CSipPacket& rPacket, JxResult res) = 0;

protected:
    ~ISipPersistentConnectionMgr() = default;
};

// Connections over TCP or TLS that are held open towards a peer whether there is something to send or not.
//
// A lost one is opened again, perhaps to another address of the peer. On the core thread.
class CSipPersistentConnectionList
{
public:
    enum ERetryMode
    {
        eRETRY_DEFAULT = 0,     // That of the list.
        eRETRY_CONSTANT = 1,
        eRETRY_EXPONENTIAL = 2,
        eRETRY_OUTBOUND = 3,
        eRETRY_NEVER = 4        // Until ReEstablish.
    };

    explicit CSipPersistentConnectionList(ISipTransportMgr& rTransportMgr);
    // Ends all connections and takes no new ones.
    void Shutdown();
    // The list deletes itself, when nobody will call it any more.
    void Release();

    // The local address is a value of the network interface list; null: whatever reaches the peer. Without a name the
    // peer goes by its address. An identifier other than 0 ties packets to the connection.
    JxResult Establish(ESipTransport eTransport, void* pLocalAddress, uint16_t uLocalPort, const CSocketAddr& rPeerAddr,
                       ISipPersistentConnectionMgr* pMgr, void*& rpConnection, const CString* pstrPeerName, ERetryMode eRetryMode,
                       unsigned uConnectionId);
    // resS_OK: it is gone. resSW_SIPCORE_WAIT_ASYNC_RESPONSE: EvConnectionTerminated follows.
    JxResult Terminate(void* pConnection);
    // Closes the connection but keeps it in the list.
    JxResult Disconnect(void* pConnection);
    JxResult ReEstablish(void* pConnection);
    JxResult GetConnection(void* pConnection, ESipTransport& reTransport, const CSocketAddr*& rpLocalAddr, const CSocketAddr*& rpPeerAddr) const;
    // Of the connections with eRETRY_DEFAULT. The last value is checked only.
    JxResult SetRetryConfig(ERetryMode eMode, unsigned uDelayMs, unsigned uMaxDelayMs, unsigned uThirdMs);
    // With it a peer is looked up from its NAPTR records on, whatever its transport.
    void ForceDnsNaptr(bool bForce) { m_bForceDnsNaptr = bForce; }
    void RemoveLocalAddress(const CSocketAddr& rLocalAddr);

    // For services. Sends a packet over this connection; null: over one that leads where the packet goes. Answers
    // whether there is one.
    bool UpdatePacket(CSipPacket& rPacket, void* pConnection) const;
    // Writes the packet's connection into its top Via. resFE_FAIL: it has none.
    JxResult UpdateVia(CSipPacket& rPacket, bool bUpdateSentBy);
    void SipErrorOnConnection(void* pConnection, const CSipPacket& rPacket, JxResult res);
    // What the server locator is asked for.
    JxResult CreateUriToResolve(ESipTransport eTransport, const CString& rstrHost, uint16_t uPort, std::unique_ptr<CSipUri>& rpUri) const;

private:
    ~CSipPersistentConnectionList();

    ISipTransportMgr& m_rTransportMgr;
    bool m_bForceDnsNaptr = false;
};

} // namespace JxTech
