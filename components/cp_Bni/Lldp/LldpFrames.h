#pragma once

#include "Lldp/LldpRecords.h"

#include <optional>
#include <span>

// Whole Ethernet frames, from the destination address on.
namespace JxTech
{

inline constexpr CMac::Bytes auLLDP_GROUP = {0x01, 0x80, 0xC2, 0x00, 0x00, 0x0E}; // The nearest bridge.
inline constexpr uint16_t uLLDP_ETHER_TYPE = 0x88CC;

// A TLV that would pass the size is left out; the one that ends the frame is always there.
CLldpBytes MibConstrInfoLldpdu(const CLldpPortProvision& rLocal, uint16_t uTtl, size_t uMaxSize);

// The neighbour that the frame describes; nothing for a bad one. rLocal has received it, and is named in the traces.
std::optional<CLldpMsap> ParseLldpdu(const CLldpPortProvision& rLocal, std::span<const uint8_t> frame);

} // namespace JxTech
