#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/ISipRequestContext.h"

#include <vector>

namespace JxTech
{

// What the parts of a request want to tell their managers about one packet. The managers are called one after the
// other, each when the one before lets the next one come.
class CSipCoreEventList
{
public:
    ~CSipCoreEventList() { Finalize(); }

    // From Initialize to Finalize the list holds the request context and the packet.
    bool IsProcessingEvents() const { return static_cast<bool>(m_packet); }
    void Initialize(ISipRequestContext& rReqCtx, const CSipPacket& rPacket);

    // The value comes back in the part's CallEvent, or in its ClearEvent.
    JxResult AddEvent(void* pOpaqueEvent, ISipReqCtxCoreSvc* pSvc, bool bAddFirst);

    // resFE_FAIL: none is left.
    JxResult CallNextEvent();
    // Ends the processing; what was not called is cleared.
    void Finalize();

private:
    struct SSipCoreEvent
    {
        CReqCtxCoreSvcPtr m_pSvc;
        void* m_pOpaque;
    };

    std::vector<SSipCoreEvent> m_vecEvents;
    CEComPtr<ISipRequestContext> m_reqCtx;
    CSipPacketPtr m_packet;
};

} // namespace JxTech
