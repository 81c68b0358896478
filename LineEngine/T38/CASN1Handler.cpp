/*
 * Writes T.38 UDPTL datagrams in the aligned packed encoding of ASN.1 and recognizes them. Small
 * values become bit fields and larger ones start at the next octet, so what a call writes depends
 * on where the blob ended before it. A datagram is EncodeUDPTLPrimary followed by
 * EncodeUDPTLSecondaryIFPPackets on the same blob, and IsUDPTL walks through that layout.
 */
#include "T38/CASN1Handler.h"

#include "Basic/JxAssert.h"
#include "Cap/ByteCursor.h"

#include <algorithm>
#include <bit>

namespace JxTech
{

namespace
{

constexpr uint32_t uTWO_OCTET_RANGE = 0x10000;

// The lowest bits of the value, at most eight, wherever the last field ended.
void WriteBits(CBlob& rblob, uint32_t uValue, unsigned uBits)
{
    // The bits move to the top of the octet: 5 in 3 bits becomes 0xA0.
    const auto uByte = static_cast<uint8_t>(uValue << (8 - uBits));
    rblob.AppendBits(&uByte, uBits, 0);
}

// The lowest octets of the value, from the next octet on.
void WriteOctets(CBlob& rblob, uint32_t uValue, unsigned uOctets)
{
    const auto auBytes = ToBigEndian(uValue);
    CByteWriter(rblob).WriteBytes(std::span(auBytes).last(uOctets));
}

unsigned CountOctets(unsigned uBits)
{
    // The value 0 has no bits but still takes one octet.
    return std::max((uBits + 7) / 8, 1u);
}

size_t ReadLength(CByteReader& rReader)
{
    const size_t uFirst = rReader.Read();
    // A set top bit means two octets: 0x81 0x05 gives 0x105, which is 261.
    return uFirst < 0x80 ? uFirst : (uFirst & 0x7F) << 8 | rReader.Read();
}

} // namespace

void CASN1Handler::EncodeInteger(CBlob& rblob, int32_t nValue, int32_t nLowerBound, int32_t nUpperBound)
{
    if (!JX_ASSERT(nLowerBound <= nUpperBound))
    {
        return;
    }
    if (nLowerBound == nNO_LOWER_BOUND)
    {
        // One bit more for the sign: -128 fits one octet (7 + 1 bits), 128 needs two (8 + 1).
        const unsigned uOctets = CountOctets(std::bit_width(static_cast<uint32_t>(nValue < 0 ? ~nValue : nValue)) + 1);
        WriteOctets(rblob, uOctets, 1);
        WriteOctets(rblob, static_cast<uint32_t>(nValue), uOctets);
        return;
    }

    // Unsigned, so that bounds far apart cannot overflow.
    const uint32_t uOffset = static_cast<uint32_t>(nValue) - static_cast<uint32_t>(nLowerBound);
    const uint32_t uHighest = static_cast<uint32_t>(nUpperBound) - static_cast<uint32_t>(nLowerBound);
    const unsigned uOctets = CountOctets(std::bit_width(uOffset));
    if (nUpperBound == nNO_UPPER_BOUND)
    {
        WriteOctets(rblob, uOctets, 1);
        WriteOctets(rblob, uOffset, uOctets);
    }
    else if (uHighest < 0xFF)
    {
        WriteBits(rblob, uOffset, std::bit_width(uHighest));
    }
    else if (uHighest < uTWO_OCTET_RANGE)
    {
        // A highest offset of 0xFF takes one whole octet and a larger one two, however small the
        // value is.
        WriteOctets(rblob, uOffset, CountOctets(std::bit_width(uHighest)));
    }
    else
    {
        // The number of octets goes first, less one: offset 0x12345 writes the bits 10, then three
        // octets.
        WriteBits(rblob, uOctets - 1, 2);
        WriteOctets(rblob, uOffset, uOctets);
    }
}

void CASN1Handler::EncodeLength(CBlob& rblob, uint32_t uLength, uint32_t uLowerBound, uint32_t uUpperBound)
{
    if (!JX_ASSERT(uLowerBound <= uUpperBound))
    {
        return;
    }
    if (uUpperBound < uTWO_OCTET_RANGE)
    {
        EncodeInteger(rblob, static_cast<int32_t>(uLength), static_cast<int32_t>(uLowerBound),
                      static_cast<int32_t>(uUpperBound));
    }
    else if (uLength < 0x80)
    {
        WriteOctets(rblob, uLength, 1);
    }
    else if (JX_ASSERT(uLength <= uMAX_LENGTH))
    {
        WriteOctets(rblob, 0x8000 | uLength, 2);
    }
}

void CASN1Handler::EncodeOctetString(CBlob& rblob, std::span<const uint8_t> octets, uint32_t uMinSize,
                                     uint32_t uMaxSize)
{
    if (uMaxSize == 0 || !JX_ASSERT(uMinSize <= uMaxSize))
    {
        return;
    }
    // A fixed size of at most 0x10000 goes without its length, as the reader knows it.
    if (uMinSize != uMaxSize || uMaxSize > uTWO_OCTET_RANGE)
    {
        EncodeLength(rblob, static_cast<uint32_t>(octets.size()), uMinSize, uMaxSize);
        CByteWriter(rblob).WriteBytes(octets);
    }
    else if (!JX_ASSERT(uMaxSize <= octets.size()))
    {
        return;
    }
    else if (uMaxSize <= 2)
    {
        // So short a fixed string follows the last field directly, without moving to the next
        // octet.
        rblob.AppendBits(octets.data(), 8 * uMaxSize, 0);
    }
    else
    {
        CByteWriter(rblob).WriteBytes(octets.first(uMaxSize));
    }
}

void CASN1Handler::EncodeUDPTLPrimary(CBlob& rblob, uint16_t uSequence, const CBlob& rblobPrimary)
{
    EncodeInteger(rblob, uSequence, 0, UINT16_MAX);
    // No length is added here, so the primary must bring its own, which IsUDPTL reads.
    CByteWriter(rblob).WriteBytes(rblobPrimary.Span());
}

void CASN1Handler::EncodeUDPTLSecondaryIFPPackets(CBlob& rblob, size_t uCount, size_t uNewest,
                                                  std::span<const CBlob> ring)
{
    constexpr int32_t nCHOICE_SECONDARY_PACKETS = 0; // The other one is forward error correction.

    EncodeInteger(rblob, nCHOICE_SECONDARY_PACKETS, 0, 1);
    EncodeLength(rblob, static_cast<uint32_t>(uCount), 0, uUNBOUNDED);
    for (size_t u = 0; u < uCount; ++u)
    {
        // Newest first: with 4 slots and uNewest 1 the order is 1, 0, 3, 2. Adding the size keeps
        // the unsigned difference from wrapping, as long as uCount is at most the size.
        CByteWriter(rblob).WriteBytes(ring[(uNewest + ring.size() - u) % ring.size()].Span());
    }
}

bool CASN1Handler::IsUDPTL(std::span<const uint8_t> datagram)
{
    constexpr uint8_t uCHOICE_FEC = 0x80;

    CByteReader reader(datagram);
    reader.Read<uint16_t>();
    const bool bHasPrimary = !reader.ReadBytes(ReadLength(reader)).empty();
    // The choice is one bit, but the length behind it starts a new octet, so the choice reads as
    // 0x00 or 0x80.
    const uint8_t uChoice = reader.Read();
    if (uChoice == uCHOICE_FEC)
    {
        reader.ReadBytes(ReadLength(reader)); // How many packets it spans.
    }
    // A count larger than the datagram can hold ends at the first failed read.
    for (size_t uLeft = ReadLength(reader); uLeft > 0 && !reader.HasFailed(); --uLeft)
    {
        reader.ReadBytes(ReadLength(reader));
    }
    return bHasPrimary && (uChoice & ~uCHOICE_FEC) == 0 && !reader.HasFailed();
}

} // namespace JxTech
