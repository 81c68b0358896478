#pragma once

#include "Cap/CVector.h"
#include "ECom/IEComUnknown.h"
#include "SipTransport/CSipPacket.h"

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

    virtual void EvDnsResult(ISipSwitchbackPersistentConnection* pSwitchback, ESipTransport eTransport, void* pLocalAddress, uint16_t uLocalPort,
                             const CString& rstrHost, uint16_t uPort, const CVector<SResolvedTarget>& rvecTargets) = 0;
    virtual void EvConnectionCreated(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection) = 0;
    virtual void EvEstablished(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection) = 0;
    virtual void EvTerminated(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection) = 0; // The last event of a connection.
    virtual void EvError(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection, JxResult res) = 0;
    virtual void EvSipErrorOnConnection(ISipSwitchbackPersistentConnection* pSwitchback, void* pConnection, const CSipPacket& rPacket, JxResult res) = 0;

protected:
    ~ISipSwitchbackPersistentConnectionMgr() = default;
};

// Persistent connections to every address of a server, the most preferred one first. ISipCoreConfig makes it.
class ISipSwitchbackPersistentConnection : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipSwitchbackPersistentConnection"};

    virtual JxResult SetErrorTimeoutMs(unsigned uTimeoutMs) = 0;
    virtual JxResult Establish(ESipTransport eTransport, void* pLocalAddress, uint16_t uLocalPort, const CString& rstrHost, uint16_t uPort,
                               ISipSwitchbackPersistentConnectionMgr* pMgr) = 0;
    virtual JxResult Terminate() = 0; // All of them.
    virtual JxResult Terminate(void* pConnection) = 0;
    // The application has seen that the server answers there: requests may go over the connection.
    virtual JxResult ConnectivityVerified(void* pConnection) = 0;
    virtual JxResult GenerateError(void* pConnection) = 0;
    virtual bool IsVerified(void* pConnection) = 0;
    virtual JxResult GetPriority(void* pConnection, unsigned& ruPriority) = 0; // 0: the most preferred.
    virtual JxResult GetConnection(void* pConnection, ESipTransport& reTransport, const CSocketAddr*& rpLocalAddr, const CSocketAddr*& rpPeerAddr) = 0;
    virtual void GetPersistentConnections(CVector<void*>& rvecpConnections) = 0;
    // Sends a packet over the connection, or over the best one when it is null.
    virtual JxResult UpdatePacket(CSipPacket& rPacket, void*& rpConnection) = 0;

protected:
    ~ISipSwitchbackPersistentConnection() = default;
};

} // namespace JxTech
