#pragma once

#include "SipCore/ISipCoreUser.h"
#include "SipTransport/ISipTransportObserver.h"

namespace JxTech
{

// The last one to whom the transport offers a received packet: carries it to the core thread, to the application.
class CSipEntity final : public ISipTransportObserver
{
public:
    static inline ISipCoreUser* ms_pCoreUser = nullptr; // Belongs to the core thread.

    // From now on packets are dropped. The core thread owns the entity, and deletes it when the transport is gone.
    void ShutDown() { m_bIsShuttingDown = true; }

    // On the transport thread.
    JxResult EvPacketReceived(const CSipPacket& rPacket, bool bHandled) override;
    void EvTransportError(JxResult, const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
    void EvConnectionClosed(const CSocketAddr&, const CSocketAddr&, ESipTransport, EClosureType) override {}
    void EvConnectionEstablished(const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
    void EvObserverRemoved() override {}

private:
    void InternalEvPacketReceived(const CSipPacket& rPacket);

    bool m_bIsShuttingDown = false; // Belongs to the core thread.
};

} // namespace JxTech
