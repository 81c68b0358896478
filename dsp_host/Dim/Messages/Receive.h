#pragma once

#include "Dim/Core/Message.h"

namespace JxTech
{

// What a status request carries, and its answer must.
inline constexpr std::array<uint16_t, 4> auSTATUS_PATTERN = {0x5555, 0x5555, 0xAAAA, 0xAAAA};

// Takes what a poll finds in a host port, checks it and passes it on.
ILayoutResponse& dim_lo_resp_if();

} // namespace JxTech
