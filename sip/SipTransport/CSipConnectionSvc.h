#pragma once

#include "ServicingThread/CEventDriven.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/CSipServerSocket.h"

#include <map>
#include <vector>

namespace JxTech
{

// Owns the sockets of the SIP transport, and finds or opens the one over which a message leaves.
//
// Connections that were opened for a message or by a peer are closed when they have been idle for long or when
// there are too many of them; those of Connect() are kept.
class CSipConnectionSvc : public CSipTransportSvc, public CEventDriven
{
public:
    // As many connections stay open however idle; beyond the maximum one of the peer that has the most is closed at
    // once, the least recently used.
    static JxResult SetConnectionParameters(unsigned uTargetCount, unsigned uMaxCount, unsigned uInactivityTimeoutS);

    JxResult Initialize(CSipTransportSvc* pLowerSvc, CSipTransportSvc* pUpperSvc, CSipTransportSvc& rNetworkSideSvc);
    void Release() override { CEventDriven::Release(); }

    // The user hears a success when the port is bound; a failure here it does not hear.
    JxResult ListenOnNetwork(ESipTransport eTransport, const CSocketAddr& rLocalAddr, ISipTransportUser* pUser,
                             void* pOpaque);
    JxResult StopListeningOnNetwork(ESipTransport eTransport, const CSocketAddr& rLocalAddr);

    JxResult Connect(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                     const CString& rstrPeerHostName, unsigned uConnectionId);
    JxResult Disconnect(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                        unsigned uConnectionId);
    JxResult GetLocalPort(CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                          unsigned uConnectionId);

    void ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket* pSource) override;
    JxResult SendToNetwork(const CSipPacket& rPacket, CSipClientSocket* pSocket, ISipTransportUser* pUser,
                           void* pOpaque) override;
    void SocketAccepted(std::unique_ptr<CSipClientSocket> pSocket) override;
    void SocketError(CSipClientSocket& rSocket, JxResult res) override;
    void SocketClosed(CSipClientSocket& rSocket, ISipTransportObserver::EClosureType eClosureType) override;
    void ServerSocketError(CSipServerSocket& rSocket, JxResult res) override;
    void ServerSocketClosed(CSipServerSocket& rSocket) override;

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

protected:
    JxResult SpecificShutdown(ISipTransportUser* pUser, void* pOpaque) override;

private:
    friend JxResult InitializeCSipConnectionSvc();

    static constexpr unsigned uTIMER_IDLE = 0;

    struct SParameters
    {
        unsigned m_uTargetCount;
        unsigned m_uMaxCount;
        uint64_t m_uInactivityTimeoutMs;
    };
    static constexpr SParameters ms_stDEFAULT_PARAMETERS{5, 50, 32000};
    static inline SParameters ms_stParameters = ms_stDEFAULT_PARAMETERS;

    // Whom a message or a command wants to reach, and from where.
    struct SRoute
    {
        const CSocketAddr& m_rLocalAddr; // The any address with port 0: from anywhere.
        const CSocketAddr& m_rPeerAddr;
        ESipTransport m_eTransport;
        unsigned m_uConnectionId; // 0: none.
        unsigned m_uOpener = 0;   // See CSipPacket.

        unsigned ComputeConnectionKey() const;
    };

    JxResult FindClientConnection(const SRoute& rstRoute, CSipClientSocket*& rpSocket) const;
    bool IsOnRoute(const CSipClientSocket& rSocket, const SRoute& rstRoute) const;
    JxResult OpenClientConnection(const SRoute& rstRoute, const CString& rstrPeerHostName, CSipClientSocket*& rpSocket);
    static unsigned ComputeConnectionKey(const CSipClientSocket& rSocket);
    CSipClientSocket& InsertClientConnection(std::unique_ptr<CSipClientSocket> pSocket);
    bool EraseClientConnection(const CSipClientSocket& rSocket);
    CSipServerSocket* FindServerSocket(const CSocketAddr& rLocalAddr) const;
    CSipClientSocket* FindListeningSocket(const CSocketAddr& rLocalAddr, ESipTransport eTransport,
                                          bool bSkipClosing) const;

    void InsertIntoLru(CSipClientSocket& rSocket);
    void RemoveFromLru(CSipClientSocket& rSocket);
    void TouchConnection(CSipClientSocket& rSocket);
    CSipClientSocket& ChooseSurplusConnection(const CSipClientSocket& rNewcomer) const;
    void CloseLruConnection(CSipClientSocket& rSocket);
    void ManageLruConnections();
    void CheckShutdownCompleted();

    CSipTransportSvc* m_pNetworkSideSvc = nullptr; // Hears the events of the sockets.

    // Closed ones stay until they have reported it. By connection identifier, else by peer.
    std::multimap<unsigned, std::unique_ptr<CSipClientSocket>> m_mapConnections;
    std::vector<std::unique_ptr<CSipServerSocket>> m_vecServerSockets;
    std::vector<std::unique_ptr<CSipClientSocket>> m_vecListeningSockets; // For datagrams.

    std::list<CSipClientSocket*> m_lstLru;        // Least recently used first.
    CSipClientSocket* m_pLruConnection = nullptr; // The one that the idle timer runs for.

    bool m_bShuttingDown = false;
    ISipTransportUser* m_pShutdownUser = nullptr;
    void* m_pShutdownOpaque = nullptr;
};

JxResult InitializeCSipConnectionSvc();

} // namespace JxTech
