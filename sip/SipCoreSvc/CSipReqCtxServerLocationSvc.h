#pragma once

#include "SipCore/ISipReqCtxConnectionSvc.h"

namespace JxTech
{

// Gives a request its destination, and the next one when it fails.
class CSipReqCtxServerLocationSvc : public CSipReqCtxConnectionSvc
{
public:
    // The first send over UDP is refused above this size. Belongs to the core thread.
    static inline uint32_t ms_uUdpMaxSizeThreshold = 1300;
    static void SetUdpMaxSizeThreshold(uint32_t uThreshold) { ms_uUdpMaxSizeThreshold = uThreshold; }

    // A destination that was never chosen reads as the any address.
    static void ResetBroadcastAddress(CSipPacket& rPacket);
};

} // namespace JxTech
