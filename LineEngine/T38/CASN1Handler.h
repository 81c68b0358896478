#pragma once

#include "Cap/CBlob.h"

namespace JxTech
{

// Appends the fields of UDPTL to a blob, in the aligned packed encoding of ASN.1 (ITU-T X.691). A field that has no
// such form is reported by an assertion and left out.
class CASN1Handler
{
public:
    static constexpr int32_t nNO_LOWER_BOUND = INT32_MIN;
    static constexpr int32_t nNO_UPPER_BOUND = INT32_MAX;
    static constexpr uint32_t uUNBOUNDED = nNO_UPPER_BOUND;
    static constexpr uint32_t uMAX_LENGTH = 16383; // Of what is unbounded; more would need fragments.

    static void EncodeInteger(CBlob& rblob, int32_t nValue, int32_t nLowerBound, int32_t nUpperBound);
    static void EncodeLength(CBlob& rblob, uint32_t uLength, uint32_t uLowerBound, uint32_t uUpperBound);
    static void EncodeOctetString(CBlob& rblob, std::span<const uint8_t> octets, uint32_t uMinSize, uint32_t uMaxSize);

    // The IFP packets of these two are encoded already.
    static void EncodeUDPTLPrimary(CBlob& rblob, uint16_t uSequence, const CBlob& rblobPrimary);
    // From the newest one backwards around the ring.
    static void EncodeUDPTLSecondaryIFPPackets(CBlob& rblob, size_t uCount, size_t uNewest,
                                               std::span<const CBlob> ring);

    // Whether all fields of a UDPTL datagram are there, with either kind of error recovery.
    static bool IsUDPTL(std::span<const uint8_t> datagram);
};

} // namespace JxTech
