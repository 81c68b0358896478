#pragma once

#include "SipBase/CSipCx.h"

namespace JxTech
{

// Answers the requests outside of dialogs that no other module of the gateway has taken. It lives while the gateway
// listens.
class COodCx final : private CSipCx
{
public:
    explicit COodCx(CStorage& rStorage);
    ~COodCx() override;

    void HandlePacket(const CSipPacket& rPacket);
    unsigned TraceContexts() const;

private:
    void EvRequest(ISipGenericSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rRequest) override;
    // False when the request requires nothing that is refused.
    bool RefuseExtensions(ISipServerEventControl& rControl, const CSipPacket& rRequest) const;
};

} // namespace JxTech
