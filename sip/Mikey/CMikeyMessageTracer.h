#pragma once

#include "Mikey/CMikeyMessage.h"

namespace JxTech
{

// Shows what a peer sent in the trace of the node "Mikey", at level 8, but none of the keys in it.
class CMikeyMessageTracer
{
public:
    static void TraceHeader(const CMikeyMessage& rMessage);
    static void TracePayload(uint8_t uType, std::span<const uint8_t> body);
};

} // namespace JxTech
