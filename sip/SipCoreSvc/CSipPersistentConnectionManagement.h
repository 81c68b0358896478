#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/CCoreObject.h"
#include "SipCoreSvc/CSipPersistentConnectionList.h"

namespace JxTech
{

class ISipSwitchbackPersistentConnection;

inline constexpr SEComGuid CLSID_CSipPersistentConnectionManagement{"CSipPersistentConnectionManagement"};

// Hears how the connections to a server's addresses fare, on the core thread.
class ISipSwitchbackPersistentConnectionMgr
{
public:
    struct SResolvedTarget
    {
        CString m_strTarget;
        CVector<CSocketAddr> m_vecSocketAddr;
    };

    virtual void EvDnsResult(ISipSwitchbackPersistentConnection* pSwitchback, ESipTransport eTransport,
                             void* pLocalAddress, uint16_t uLocalPort, const CString& rstrHost, uint16_t uPort,
                             const CVector<SResolvedTarget>& rvecTargets) = 0;
    virtual void EvConnectionCreated(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection) = 0;
    virtual void EvEstablished(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection) = 0;
    virtual void EvTerminated(ISipSwitchbackPersistentConnection* pSwitchback,
                              void* pConnection) = 0; // The last event of a connection.
    virtual void EvError(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection, JxResult res) = 0;
    virtual void EvSipErrorOnConnection(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection,
                                        const CSipPacket& rPacket, JxResult res) = 0;

protected:
    ~ISipSwitchbackPersistentConnectionMgr() = default;
};

// Persistent connections to every address of a server, the most preferred one first. ISipCoreConfig makes it.
class ISipSwitchbackPersistentConnection : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipSwitchbackPersistentConnection"};

    // How long the failed addresses rest before they are tried again; at least 5000.
    virtual JxResult SetErrorTimeoutMs(unsigned uTimeoutMs) = 0;
    virtual JxResult Establish(ESipTransport eTransport, void* pLocalAddress, uint16_t uLocalPort,
                               const CString& rstrHost, uint16_t uPort,
                               ISipSwitchbackPersistentConnectionMgr* pMgr) = 0;
    virtual JxResult Terminate() = 0; // All of them. Afterwards another server may be chosen.
    // As in CSipPersistentConnectionList.
    virtual JxResult Terminate(void* pConnection) = 0;
    // The application has seen that the server answers there: requests may go over the connection.
    virtual JxResult ConnectivityVerified(void* pConnection) = 0;
    // It has seen that the server does not: the connection is closed, and counts as failed.
    virtual JxResult GenerateError(void* pConnection) = 0;
    virtual bool IsVerified(void* pConnection) = 0;
    virtual JxResult GetPriority(void* pConnection, unsigned& ruPriority) = 0; // 0: the most preferred.
    virtual JxResult GetConnection(void* pConnection, ESipTransport& reTransport, const CSocketAddr*& rpLocalAddr,
                                   const CSocketAddr*& rpPeerAddr) = 0;
    virtual void GetPersistentConnections(CVector<void*>& rvecpConnections) = 0;
    // Sends a packet over the connection, or over the best one when it is null.
    virtual JxResult UpdatePacket(CSipPacket& rPacket, void*& rpConnection) = 0;

protected:
    ~ISipSwitchbackPersistentConnection() = default;
};

// See ISipSwitchbackPersistentConnection.
class CSipPersistentConnectionManagement final : public CCoreObject,
                                                 public ISipSwitchbackPersistentConnection,
                                                 private ISipPersistentConnectionMgr
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipPersistentConnectionManagement;

    // Refuses an outer object.
    static JxResult CreateInstance(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject);

    JxResult InitializeInstance() override;

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;

    JxResult SetErrorTimeoutMs(unsigned uTimeoutMs) override;
    JxResult Establish(ESipTransport eTransport, void* pLocalAddress, uint16_t uLocalPort, const CString& rstrHost,
                       uint16_t uPort, ISipSwitchbackPersistentConnectionMgr* pMgr) override;
    JxResult Terminate() override;
    JxResult Terminate(void* pConnection) override;
    JxResult ConnectivityVerified(void* pConnection) override;
    JxResult GenerateError(void* pConnection) override;
    bool IsVerified(void* pConnection) override;
    JxResult GetPriority(void* pConnection, unsigned& ruPriority) override;
    JxResult GetConnection(void* pConnection, ESipTransport& reTransport, const CSocketAddr*& rpLocalAddr,
                           const CSocketAddr*& rpPeerAddr) override;
    void GetPersistentConnections(CVector<void*>& rvecpConnections) override;
    JxResult UpdatePacket(CSipPacket& rPacket, void*& rpConnection) override;

private:
    using SResolvedTarget = ISipSwitchbackPersistentConnectionMgr::SResolvedTarget;

    enum class EConnectionState
    {
        eIDLE = 0, // Not tried yet, or not again.
        eCONNECTING = 1,
        eESTABLISHED = 2,
        eVERIFIED = 3,
        eERROR = 4, // Until the error timer expires.
        eTERMINATING = 5
    };

    // An address of the server. Its pointer is the application's handle.
    struct SPersistentConnection
    {
        CSocketAddr m_addr;
        EConnectionState m_eState = EConnectionState::eIDLE;
        void* m_pListed = nullptr; // In the persistent connection list; null until it was tried.

        bool IsUp() const
        {
            return m_eState == EConnectionState::eESTABLISHED || m_eState == EConnectionState::eVERIFIED;
        }
    };

    enum class EState
    {
        eIDLE,
        eACTIVE,
        eTERMINATING
    };

    CSipPersistentConnectionManagement() : CCoreObject(nullptr) {}

    // From the persistent connection list, with its handles.
    void EvConnectionEstablished(void* pListed, const CSocketAddr& rLocalAddr, const CSocketAddr& rPeerAddr) override;
    void EvConnectionTerminated(void* pListed) override;
    void EvErrorOnConnection(void* pListed, JxResult res) override;
    void EvSipErrorOnConnection(void* pConnection, const CSipPacket& rPacket, JxResult res) override;

    // The manager may end anything whenever it is called: handles are looked up again afterwards.
    void Resolve();
    void OnResolved(const CServerLocator::CTargets& rlststTargets);
    CVector<SResolvedTarget> ChooseTargets(const CServerLocator::CTargets& rlststTargets) const;
    void MergeTargets(const CVector<SResolvedTarget>& rvecTargets);
    void ConnectToHighestPriorityAvailableTarget();
    void ReportError(SPersistentConnection& rst, JxResult res);
    void ForgetErrors();
    void OnErrorTimeout();
    void FinishTerminationIfDone();

    std::vector<void*> GetHandles() const; // For a walk during which the manager is called.
    // Null, with a trace that names the operation: not, or no longer, there.
    SPersistentConnection* Find(const void* pConnection, const char* pszOperation) const;
    SPersistentConnection* Find(const void* pConnection) const;
    SPersistentConnection* FindListed(const void* pListed) const;

    EState m_eState = EState::eIDLE;
    unsigned m_uResolutions = 0; // Only the answer to the last one counts.
    unsigned m_uErrorTimeoutMs = 300000;
    CCoreTimer m_errorTimer{[this] { OnErrorTimeout(); }};
    bool m_bLost = false;              // One that was up: it gets one more try before the error timer expires.
    CCoreTimer m_reopenedTimer{[] {}}; // While it runs, a server that is lost again waits for the error timer.

    ISipSwitchbackPersistentConnectionMgr* m_pMgr = nullptr;
    ESipTransport m_eTransport = eINVALID_TRANSPORT;
    void* m_pLocalAddress = nullptr;
    uint16_t m_uLocalPort = 0;
    std::unique_ptr<CSipUri> m_pUri;                                         // Of the server.
    std::vector<std::unique_ptr<SPersistentConnection>> m_vecpstConnections; // The most preferred one first.
    CEComPtr<ISipSwitchbackPersistentConnection> m_untilTerminated; // Itself: the list still has connections to end.
};

} // namespace JxTech
