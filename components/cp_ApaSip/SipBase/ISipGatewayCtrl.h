#pragma once

#include "SipBase/CStorage.h"

namespace JxTech
{

class CSipEngine;

// On the core thread.
class ISipGatewayMgr
{
public:
    virtual void EvGatewayStarted(const CCallInterfaceId& rGateway) = 0;
    virtual void EvGatewayStopped(const CCallInterfaceId& rGateway) = 0; // It may be released.
    // Its address or port is no longer the one on which it listens.
    virtual void EvGatewayRestartRequired(const CCallInterfaceId& rGateway) = 0;

protected:
    ~ISipGatewayMgr() = default;
};

inline constexpr SEComGuid CLSID_CSipGateway{"CSipGateway"};

// One SIP identity of the unit, as its owner leads it from its own thread: nothing after Initialize waits. A query also
// reaches the controls of its modules.
class ISipGatewayCtrl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipGatewayCtrl"};

    // The engine runs. It, the manager and the collaborators outlive the gateway.
    virtual void Initialize(const CCallInterfaceId& rId, CSipEngine& rEngine, ISipGatewayMgr& rMgr,
                            const SGatewayCollaborators& rstCollaborators) = 0;
    virtual JxResult Start() = 0;
    // The address of its network may have changed.
    virtual void UpdateConfig() = 0;
    // Until then a TLS gateway opens no socket.
    virtual void SetTlsReady(bool bReady) = 0;
    virtual void ShutdownA() = 0;

protected:
    ~ISipGatewayCtrl() = default;
};

} // namespace JxTech
