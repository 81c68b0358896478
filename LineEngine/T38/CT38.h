#pragma once

#include "Cap/CBlob.h"

#include <vector>

namespace JxTech
{

inline constexpr JxResult resFE_T38_ALREADY_STARTED{0x80128400};
inline constexpr JxResult resFE_T38_NOT_STARTED{0x80128401};
inline constexpr JxResult resFE_T38_FEC_NOT_SUPPORTED{0x80128408};

// Wraps IFP packets into numbered UDPTL datagrams, each of which repeats the packets before it.
class CT38
{
public:
    // The depth is how many are repeated; it may be 0.
    JxResult StartRedundancySession(uint16_t uDepth);
    JxResult StartFECSession(uint16_t uSpan, uint8_t uPackets) { return resFE_T38_FEC_NOT_SUPPORTED; }
    JxResult StopSession();

    // The datagram is there until the next call. Its buffers are used again, so a fax soon takes nothing from the heap.
    const CBlob& CreateOutgoingPacket(std::span<const uint8_t> ifp);
    bool HasSent() const { return m_uSent != 0; }

private:
    bool m_bStarted = false;
    uint64_t m_uSent = 0;
    std::vector<CBlob> m_vecRing; // Packet n stands at n modulo the depth, encoded.
    CBlob m_blobPrimary;
    CBlob m_blobDatagram;
};

} // namespace JxTech
