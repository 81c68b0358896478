#pragma once

#include "Cap/CBlob.h"

namespace JxTech
{

// Random bytes fit for keys. Any thread may call it.
class CSecurePrng
{
public:
    // On failure the output holds nothing to rely on; a blob is left as it was.
    static JxResult Generate(unsigned uSize, uint8_t* puOut);
    static JxResult Generate(unsigned uSize, CBlob* pOut);

    // Adds to the generator's entropy.
    static JxResult SetSeed(unsigned uSize, const uint8_t* puSeed);
};

// For first values and delays, which must differ between two units that were switched on together.
uint32_t DrawRandom();

// Seeds from the kernel's random devices and facts of the process.
class CSecureSeedTavikFw
{
public:
    static constexpr unsigned uSEED_SIZE = 20;

    static JxResult GenerateSeed(uint8_t* puSeed);
};

// Makes sure that the generator has enough entropy.
JxResult InitializeCSecurePrng();

} // namespace JxTech
