#pragma once

#include <cstdint>

// The times of RTP and RTCP, all made from the up-time in ms.
namespace JxTech
{

// Of every codec here.
inline constexpr uint32_t uRTP_UNITS_PER_MS = 8;

// Between two packets of somebody who speaks. Until it is over no stranger is heard in the peer's place.
inline constexpr uint64_t uLONGEST_PAUSE_MS = 250;

// Seconds in the upper half, their fraction in the lower.
constexpr uint64_t ToNtp(uint64_t uMs)
{
    return uMs / 1000 << 32 | (uMs % 1000 << 22) / 1000 << 10;
}

// The middle 32 bits of that.
constexpr uint32_t ToNtpShort(uint64_t uMs)
{
    return static_cast<uint32_t>(ToNtp(uMs) >> 16);
}

constexpr uint32_t NtpShortToMs(uint32_t uNtpShort)
{
    return static_cast<uint32_t>(uint64_t{uNtpShort} * 1000 >> 16);
}

} // namespace JxTech
