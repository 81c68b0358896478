#pragma once

#include "LineChips/HwSdk.h"

#include <array>
#include <memory>

// What is written into the coefficient memory of the line chips.
namespace JxTech
{

enum class EChipKind
{
    eSLIC,                // Coefficient set B.
    eDAA,                 // Set C.
    eSLIC_WITH_THRESHOLDS // Set A.
};

template <size_t uSIZE>
struct SCoefficients
{
    uint8_t m_uOffset;
    std::array<uint8_t, uSIZE> m_auData;
};

inline constexpr int nMAX_GAIN_DB = 12;

struct SCountryBlock
{
    SCoefficients<8> m_astGroups[19];
    SCoefficients<3> m_aastGains[2][2 * nMAX_GAIN_DB + 1]; // By direction, from the lowest gain up.
    SCoefficients<2> m_astRingAmplitudes[2];
};
static_assert(sizeof(SCountryBlock) == 377);

using CoefficientSet = std::array<SCountryBlock, eSLIC_COUNTRY_COUNT>;

// The chip maker's tools work a set out for a board, so it is a file of that board, with the blocks as they stand
// above. Null, with a message, when it is not there.
const char* GetCoefficientPath(EChipKind eKind);
std::unique_ptr<const CoefficientSet> LoadCoefficientSet(EChipKind eKind);

inline constexpr unsigned uMIN_CHIP_CURRENT_MA = 15;
inline constexpr unsigned uMAX_CHIP_CURRENT_MA = 32;

// For a SLIC, and a current within those two.
SCoefficients<5> GetLoopCurrent(EChipKind eKind, unsigned uMa);

// In mA: without power, active, ringing, AC ring trip, message waiting. Each begins at 0.
using HookThresholds = std::array<int, 5>;
inline constexpr HookThresholds anMAX_HOOK_THRESHOLDS = {4, 20, 20, 20, 55};

// A value beyond its range counts as the nearest one.
SCoefficients<8> GetHookThresholds(const HookThresholds& ranMa);

} // namespace JxTech
