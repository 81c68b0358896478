#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCore/ISipRequestContext.h"
#include "SipCoreSvc/CSipPersistentConnectionManagement.h"

#include <vector>

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipPersistentConnectionSvc{"CSipPersistentConnectionSvc"};

class ISipPersistentConnectionSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipPersistentConnectionSvc"};

    // From now on it chooses the connection of each packet. There is no way back: null is refused.
    virtual JxResult SetSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection* pSwitchback) = 0;

    // The connection that carries the packets: of the switchback connection if there is one, else of the persistent
    // connection list. Null: none yet.
    virtual void* GetPersistentConnection() = 0;
    virtual void SetPersistentConnection(void* pConnection) = 0;

protected:
    ~ISipPersistentConnectionSvc() = default;
};

// Sends the packets of a context over a persistent connection, and tells the manager of the connection which of them
// failed. It stands behind the service that locates the servers.
//
// A request that is lost with its connection goes out once more when there is a new one. A BYE waits for the connection
// as long as the context lives: nobody else would tell the peer that the call is over.
class CSipPersistentConnectionSvc final : public CSipSharedConnectionSvc<ISipPersistentConnectionSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipPersistentConnectionSvc;
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    JxResult SetSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection* pSwitchback) override;
    void* GetPersistentConnection() override { return m_pPersistentConnection; }
    void SetPersistentConnection(void* pConnection) override { m_pPersistentConnection = pConnection; }

    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    JxResult OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, JxResult resReason,
                           ERetryState& reRetryState) override;
    void ReleaseRcsConnectionSvc(ISipRequestContext& rReqCtx) override;
    void ClearConnectionSvc() override;

private:
    struct SWaiting
    {
        CEComPtr<ISipRequestContext> m_reqCtx;
        CNewSipPacketPtr m_packet;
        unsigned m_uLooks = 0; // For its connection.
    };

    JxResult ChooseConnection(CSipPacket& rPacket);
    void LookForConnections();

    std::vector<SWaiting> m_vecstWaiting;
    std::vector<const ISipRequestContext*> m_vecpLost; // Whose requests were lost once.
    CCoreTimer m_timer{[this] { LookForConnections(); }};
    bool m_bCleared = false; // Nobody waits any more.
    CEComPtr<ISipSwitchbackPersistentConnection> m_switchback;
    void* m_pPersistentConnection = nullptr;
};

} // namespace JxTech
