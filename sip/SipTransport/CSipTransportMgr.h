#pragma once

#include "ServicingThread/CallOnThread.h"
#include "SipTransport/CSipTransportSvc.h"
#include "SipTransport/ISipTransportMgr.h"

#include <vector>

namespace JxTech
{

class CSipConnectionSvc;
class CSipParserSvc;

// The top of the transport chain: carries commands to the transport thread, and offers what comes to the observers.
//
// It is made by new; its owner calls Release() when it has shut down.
class CSipTransportMgr : public ISipTransportMgr,
                         public CSipTransportSvc,
                         public CCallOnThread,
                         private ISipTransportUser
{
public:
    JxResult Initialize() override;
    void Release() override { CEventDriven::Release(); }

    void AddObserverA(ISipTransportObserver* pObserver, unsigned uPosition) override;
    void RemoveObserverA(ISipTransportObserver* pObserver) override;
    void ConnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                  const CString& rstrPeerHostName, ISipTransportUser* pUser, void* pOpaque,
                  unsigned uConnectionId) override;
    void DisconnectA(const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                     ISipTransportUser* pUser, void* pOpaque, unsigned uConnectionId) override;
    JxResult GetLocalPortS(CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr, ESipTransport eTransport,
                           unsigned uConnectionId) override;
    JxResult ListenA(ESipTransport eTransport, const CSocketAddr& rLocalAddr, ISipTransportUser* pUser,
                     void* pOpaque) override;
    void StopListeningA(ESipTransport eTransport, const CSocketAddr& rLocalAddr, ISipTransportUser* pUser,
                        void* pOpaque) override;
    void SendA(const CSipPacket& rPacket, ISipTransportUser* pUser, void* pOpaque) override;
    void ShutdownA(ISipTransportUser* pUser, void* pOpaque) override;
    void ReinjectPacketA(const CSipPacket& rPacket) override;
    void AddListenAddressA(const CString& rstrAddress, uint16_t uPort, const CVector<CString>* pvecstrAliases) override;
    void RemoveListenAddressA(const CString& rstrAddress, uint16_t uPort,
                              const CVector<CString>* pvecstrAliases) override;

    void ReceivedFromNetwork(const CSipPacket* pPacket, CSipClientSocket* pSource) override;
    void SocketConnected(CSipClientSocket& rSocket) override;
    void SocketError(CSipClientSocket& rSocket, JxResult res) override;
    void SocketClosed(CSipClientSocket& rSocket, ISipTransportObserver::EClosureType eClosureType) override;

protected:
    JxResult SpecificShutdown(ISipTransportUser*, void*) override { return resS_OK; }

private:
    // One for each service that shuts down.
    void EvCommandResult(JxResult res, void* pOpaque) override;

    template <typename TCommand>
    void Execute(ISipTransportUser* pUser, void* pOpaque, TCommand command);
    void AddObserver(ISipTransportObserver* pObserver, unsigned uPosition);
    void RemoveObserver(ISipTransportObserver* pObserver);
    void OfferToObservers(const CSipPacket& rPacket);
    template <typename TCall>
    void ForEachObserver(TCall call);
    void InternalShutdown(ISipTransportUser* pUser, void* pOpaque);
    void RemoveAllObservers();
    void EndShutdown();

    std::vector<ISipTransportObserver*> m_vecObservers;
    CSipConnectionSvc* m_pConnectionSvc = nullptr; // Owned, as the next one.
    CSipParserSvc* m_pParserSvc = nullptr;
    std::atomic<bool> m_bShuttingDown{false}; // Set on the transport thread.
    unsigned m_uPendingServices = 0;          // Those that have not shut down yet.
    ISipTransportUser* m_pShutdownUser = nullptr;
    void* m_pShutdownOpaque = nullptr;
};

} // namespace JxTech
