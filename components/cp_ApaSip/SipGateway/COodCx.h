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
    unsigned TraceContexts() const { return TraceOnlyContext("OOD"); }

private:
    void EvRequest(ISipGenericSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rRequest) override;
};

} // namespace JxTech
