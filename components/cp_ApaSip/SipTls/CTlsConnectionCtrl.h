#pragma once

#include "SipBase/CCorePoster.h"
#include "SipBase/CStorage.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipCoreSvc/CSipPersistentConnectionManagement.h"

#include <map>

namespace JxTech
{

// One persistent connection. The handle is the stack's.
struct STlsConnection
{
    enum EState
    {
        eNOT_ESTABLISHED,
        eESTABLISHED_NOT_READY, // To an address of a name: the keep-alive has yet to see the server answer.
        eESTABLISHED_READY,
        eGRACEFUL_TERMINATION, // A better one is ready; it stays for the contexts that use it.
        eTERMINATED,
        eDOWN_ERROR // The stack tries again.
    };

    void* m_pHandle = nullptr;
    unsigned m_uId = 0; // Its row in the operator's table.
    CFqdn m_fqdn;       // The name that has led to it; empty for a configured address.
    CSocketAddr m_peerAddr;
    ISipSwitchbackPersistentConnection* m_pSwitchback = nullptr; // That of the name; null for an address.
    EState m_eState = eNOT_ESTABLISHED;
    uint64_t m_uUpSinceMs = 0;

    bool IsUp() const { return m_eState == eESTABLISHED_NOT_READY || m_eState == eESTABLISHED_READY; }
};

// It may call the controller from within, but not delete it.
class ITlsConnectionObserver
{
public:
    // Twice for an address of a name: before and when it is ready.
    virtual void EvTlsConnectionEstablished(const STlsConnection& rstConnection) = 0;
    virtual void EvTlsConnectionError(const STlsConnection& rstConnection, JxResult res) = 0;
    virtual void EvTlsConnectionGracefulTermination(const STlsConnection& rstConnection) = 0;
    virtual void EvTlsConnectionTerminated(const STlsConnection& rstConnection) = 0;
    // Before any of them is connected to.
    virtual void EvTlsDnsResolved(const CString& rstrHost, std::vector<CString> vecstrNames) = 0;
    virtual void EvAllTlsConnectionsTerminated() = 0;

protected:
    ~ITlsConnectionObserver() = default;
};

// Holds the TLS connections of one gateway open. The stack reconnects to an address by itself; for a name it fails over
// to the next address, and goes back when a better one answers again.
//
// On the core thread. It is used once: established, terminated, deleted.
class CTlsConnectionCtrl
{
public:
    using STarget = ISipGatewayProvision::STlsPersistentConnectionInfo;

    static constexpr unsigned ms_uTIMER_TLS_TERMINATION_GUARD_S = 195; // Beyond the longest connect time-out.

    CTlsConnectionCtrl(ITlsConnectionObserver& rObserver, CStorage& rStorage);
    ~CTlsConnectionCtrl();

    // Fails only when there are targets and none can be opened.
    JxResult EstablishAll(void* pLocalAddress, uint16_t uLocalPort, std::span<const STarget> targets);
    void TerminateAllA();
    // What the keep-alive has found.
    void ConnectivityVerifiedA(const CSocketAddr& rPeer, bool bReachable);
    // No context uses it any more: it ends if it only stayed for them.
    void TerminateGracefulConnectionA(void* pHandle);

    // Whether one of them ends there. They usually share a port.
    bool IsLocalAddress(const CSocketAddr& rLocal) const;

    // See ISipCxObserver.
    bool IsPersistentConnectionTarget(const CFqdn& rTarget) const;
    void UpdateContextPersistentConnection(IEComUnknown& rContext, const CSocketAddr* pTarget);

private:
    class CStackEvents;

    struct SSwitchback
    {
        STarget m_stTarget;
        CEComPtr<ISipSwitchbackPersistentConnection> m_connection;
    };

    JxResult EstablishToAddress(void* pLocalAddress, uint16_t uLocalPort, unsigned uId, const CSocketAddr& rPeer);
    JxResult EstablishToName(void* pLocalAddress, uint16_t uLocalPort, const STarget& rstTarget);

    // The stack's events, each by a message of its own.
    void OnCreated(ISipSwitchbackPersistentConnection* pSwitchback, void* pHandle, const CSocketAddr& rPeer);
    void OnEstablished(STlsConnection& rst, STlsConnection::EState eState);
    void OnError(STlsConnection& rst, JxResult res);
    void OnSipError(void* pHandle, JxResult res); // Perhaps of one that has ended.
    void OnTerminated(STlsConnection& rst);

    void SetState(STlsConnection& rst, STlsConnection::EState eState) const;
    void OnVerified(STlsConnection& rst);
    void Disconnect(const STlsConnection& rst);
    void Terminate(const STlsConnection& rst);
    void TerminateAll();
    void CompleteIfTerminated();
    void OnGuardExpired();

    STlsConnection* Find(void* pHandle);
    // Two names of one server have a connection each: the one of the name, else one that is up.
    const STlsConnection* FindByPeer(const CSocketAddr& rPeer,
                                     const ISipSwitchbackPersistentConnection* pSwitchback = nullptr) const;
    ISipSwitchbackPersistentConnection* FindSwitchback(const CFqdn& rTarget) const;
    CSipPersistentConnectionList& GetList() const { return *m_coreConfig->GetPersistentConnectionList(); }

    ITlsConnectionObserver& m_rObserver;
    CStorage& m_rStorage;
    CEComPtr<ISipCoreConfig> m_coreConfig;
    std::unique_ptr<CStackEvents> m_pStackEvents;
    std::map<void*, STlsConnection> m_mapTlsPersistentCx;
    std::vector<SSwitchback> m_vecTlsSwitchbackCx;
    bool m_bTerminating = false;
    CCoreTimer m_guard{[this] { OnGuardExpired(); }};
    CCorePoster m_poster;
};

} // namespace JxTech
