#pragma once

#include <cstdint>

namespace JxTech
{

// Numbers of the description, which lie high byte first at any address.
inline uint16_t ReadUInt16(const uint8_t* pu)
{
    return static_cast<uint16_t>(pu[0] << 8 | pu[1]);
}
inline uint32_t ReadUInt32(const uint8_t* pu)
{
    return static_cast<uint32_t>(ReadUInt16(pu)) << 16 | ReadUInt16(pu + 2);
}
inline uint64_t ReadUInt64(const uint8_t* pu)
{
    return static_cast<uint64_t>(ReadUInt32(pu)) << 32 | ReadUInt32(pu + 4);
}

} // namespace JxTech
