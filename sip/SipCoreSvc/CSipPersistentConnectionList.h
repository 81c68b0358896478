#pragma once

#include "SipCore/CoreThread.h"
#include "SipCoreSvc/CServerLocator.h"
#include "SipTransport/ISipTransportMgr.h"

#include <memory>
#include <optional>
#include <vector>

namespace JxTech
{

// Hears how one persistent connection fares, on the core thread. It may end connections from within.
class ISipPersistentConnectionMgr
{
public:
    virtual void EvConnectionEstablished(void* pConnection, const CSocketAddr& rLocalAddr,
                                         const CSocketAddr& rPeerAddr) = 0;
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
class CSipPersistentConnectionList final : private ISipTransportObserver, private ISipTransportUser
{
public:
    enum ERetryMode
    {
        eRETRY_DEFAULT = 0, // That of the list.
        eRETRY_CONSTANT = 1,
        eRETRY_EXPONENTIAL = 2,
        eRETRY_OUTBOUND = 3,
        eRETRY_NEVER = 4 // Until ReEstablish.
    };

    // A peer that only closes what is idle must be there for the next call: a lost connection is opened again at once,
    // unless that was done just now.
    static constexpr unsigned ms_uREOPENED_MS = 1000;

    explicit CSipPersistentConnectionList(ISipTransportMgr& rTransportMgr);
    // Ends all connections and takes no new ones.
    void Shutdown();
    // The list deletes itself, when nobody will call it any more.
    void Release();

    // The local address is a value of the network interface list; null: whatever reaches the peer. Without a name the
    // peer goes by its address. An identifier other than 0 ties packets to the connection.
    JxResult Establish(ESipTransport eTransport, void* pLocalAddress, uint16_t uLocalPort, const CSocketAddr& rPeerAddr,
                       ISipPersistentConnectionMgr* pMgr, void*& rpConnection, const CString* pstrPeerName,
                       ERetryMode eRetryMode, unsigned uConnectionId);
    // resS_OK: it is gone. resSW_SIPCORE_WAIT_ASYNC_RESPONSE: EvConnectionTerminated follows.
    JxResult Terminate(void* pConnection);
    // Closes the connection but keeps it in the list.
    JxResult Disconnect(void* pConnection);
    JxResult ReEstablish(void* pConnection);
    JxResult GetConnection(void* pConnection, ESipTransport& reTransport, const CSocketAddr*& rpLocalAddr,
                           const CSocketAddr*& rpPeerAddr) const;
    // For all connections, which wait as at first again. eRETRY_CONSTANT or eRETRY_EXPONENTIAL, which becomes the
    // default; the last value is for neither. eRETRY_OUTBOUND is refused, but with sound values, in the order delay,
    // third, maximum, each peer is from now on tried at one address only.
    JxResult SetRetryConfig(ERetryMode eMode, unsigned uDelayMs, unsigned uMaxDelayMs, unsigned uThirdMs);
    // With it a peer is looked up from its NAPTR records on, whatever its transport.
    void ForceDnsNaptr(bool bForce) { m_bForceDnsNaptr = bForce; }
    void RemoveLocalAddress(const CSocketAddr& rLocalAddr);

    // For services. Sends a packet over this connection; null: over one that leads where the packet goes. Answers
    // whether there is one.
    bool UpdatePacket(CSipPacket& rPacket, void* pConnection) const;
    // Whether the connection that a packet goes over is up. Nothing: it goes over none.
    std::optional<bool> IsUp(const CSipPacket& rPacket) const;
    // Writes the packet's connection into its top Via. resFE_FAIL: it has none.
    JxResult UpdateVia(CSipPacket& rPacket, bool bUpdateSentBy);
    void SipErrorOnConnection(void* pConnection, const CSipPacket& rPacket, JxResult res);
    // What the server locator is asked for.
    JxResult CreateUriToResolve(ESipTransport eTransport, const CString& rstrHost, uint16_t uPort,
                                std::unique_ptr<CSipUri>& rpUri) const;

private:
    enum class EState
    {
        eCONNECTING, // The transport opens it.
        eCONNECTED,
        eRESOLVING, // The addresses of its peer are asked for.
        eIDLE       // Until the retry timer expires or ReEstablish is called.
    };

    struct SConnection
    {
        CSipPersistentConnectionList& m_rList;
        ISipPersistentConnectionMgr* m_pMgr;
        const void* m_pLocalAddress;
        CSocketAddr m_localAddr;
        CSocketAddr m_peerAddr;
        ESipTransport m_eTransport;
        CString m_strPeerName;
        uint16_t m_uLocalPort; // As asked for, 0: any.
        uint16_t m_uPeerPort;  // The same, 0: that of the transport, or what the DNS says.
        ERetryMode m_eRetryMode;
        unsigned m_uConnectionId;

        EState m_eState = EState::eIDLE;
        bool m_bDisconnected = false; // As Disconnect asked for, or as eRETRY_NEVER leaves it.
        bool m_bTerminating = false;  // Its next event removes it.
        unsigned m_uRetryCount = 0;   // Outlasts a connection that was up.
        JxResult m_resLastError = resS_OK;
        std::vector<CSocketAddr> m_vecTargets{}; // Of the peer, not tried yet.
        CCoreTimer m_retryTimer{[this] { m_rList.Retry(m_rList.Find(this)); }};
        CCoreTimer m_reopenedTimer{[] {}}; // While it runs, another loss waits for the retry timer.
    };
    using CConnectionPtr = std::shared_ptr<SConnection>; // Answers under way hold weak ones.

    ~CSipPersistentConnectionList() = default;

    // On the transport thread.
    JxResult EvPacketReceived(const CSipPacket&, bool) override { return resSW_SIPTRANSPORT_NOT_HANDLED; }
    void EvTransportError(JxResult res, const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                          ESipTransport eTransport) override;
    void EvConnectionClosed(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                            EClosureType) override;
    void EvConnectionEstablished(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                 ESipTransport eTransport) override;
    void EvObserverRemoved() override;
    void EvCommandResult(JxResult res, void* pOpaque) override; // Of ConnectA.
    void EndTransportCall();

    // Who calls a manager below has to expect that the connection is gone afterwards.
    JxResult Initiate(const CConnectionPtr& rpst);
    void OnConnectResult(const CConnectionPtr& rpst, JxResult res);
    bool CloseUnknownConnection(SConnection& rst);
    void OnUp(const CConnectionPtr& rpst);
    void OnClosed(const CConnectionPtr& rpst);
    void Retry(const CConnectionPtr& rpst);
    void Resolve(const CConnectionPtr& rpst);
    void OnResolved(const CConnectionPtr& rpst, const CServerLocator::CTargets& rlststTargets);
    void ConnectToNextTarget(const CConnectionPtr& rpst);
    void OnFailed(const CConnectionPtr& rpst);
    void Remove(const CConnectionPtr& rpst);
    void PostDisconnect(const SConnection& rst);

    ERetryMode GetRetryMode(const SConnection& rst) const;
    CConnectionPtr Find(const void* pConnection) const; // Null: not, or no longer, listed.
    // The one between two addresses. One that is being opened has no local port yet.
    CConnectionPtr FindByAddresses(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr,
                                   ESipTransport eTransport, bool bLiveOnly,
                                   const SConnection* pstExcept = nullptr) const;
    const SConnection* FindForPacket(const CSipPacket& rPacket, bool bAnyLocalAddr) const;
    const SConnection* FindForPacket(const CSipPacket& rPacket) const; // The exact one, or else any to its peer.

    ISipTransportMgr& m_rTransportMgr;
    std::vector<CConnectionPtr> m_vecpstConnections; // In the order of their creation.
    ERetryMode m_eDefaultRetryMode = eRETRY_EXPONENTIAL;
    unsigned m_uRetryDelayMs = 30000;
    unsigned m_uMaxRetryDelayMs = 480000;
    bool m_bFailoverEnabled = true; // To further addresses of a peer.
    bool m_bForceDnsNaptr = false;
    bool m_bShutdown = false;
    bool m_bReleased = false;
    unsigned m_uTransportCalls = 1; // That are still to come: the end of the observation, results of ConnectA.
};

} // namespace JxTech
