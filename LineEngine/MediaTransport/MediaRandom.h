#pragma once

#include "Crypto/CSecurePrng.h"

namespace JxTech
{

// For SSRCs, first values and intervals, which must differ between two units that were switched on together.
inline uint32_t DrawRandom()
{
    uint32_t uRandom = 0;
    CSecurePrng::Generate(sizeof uRandom, reinterpret_cast<uint8_t*>(&uRandom));
    return uRandom;
}

} // namespace JxTech
