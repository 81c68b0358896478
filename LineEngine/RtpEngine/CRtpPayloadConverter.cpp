/*
 * Converts between linear samples of 16 bits and the codes of A-law and u-law, and from one law
 * straight to the other. The free functions work on the magnitude alone, without its inverted
 * bits, and put the sign back at the end. CRtpPayloadConverter runs a pair of them once over all
 * inputs and from then on only looks the results up.
 */
#include "RtpEngine/CRtpPayloadConverter.h"

#include <algorithm>
#include <bit>

namespace JxTech
{

namespace
{

// A code is a sign, three bits of segment and four of step. On the line some of them are inverted.
constexpr unsigned uPOSITIVE = 0x80;
constexpr unsigned uMAGNITUDE = 0x7F;
constexpr unsigned uALAW_INVERTED = 0x55;
constexpr unsigned uULAW_INVERTED = 0x7F;
// With it each segment starts at a power of two, so the highest set bit gives the segment.
constexpr int nULAW_BIAS = 0x84;

// From the magnitude in one law to that in the other (G.711, tables 3 and 4).
constexpr uint8_t auULAW_TO_ALAW[] = {
    0,   0,   1,   1,   2,   2,   3,   3,   4,   4,   5,   5,   6,   6,   7,   7,   8,   9,   10,  11,  12,  13,
    14,  15,  16,  17,  18,  19,  20,  21,  22,  23,  24,  26,  28,  30,  32,  33,  34,  35,  36,  37,  38,  39,
    40,  41,  42,  43,  45,  47,  48,  49,  50,  51,  52,  53,  54,  55,  56,  57,  58,  59,  60,  61,  63,  64,
    65,  66,  67,  68,  69,  70,  71,  72,  73,  74,  75,  76,  77,  78,  79,  81,  82,  83,  84,  85,  86,  87,
    88,  89,  90,  91,  92,  93,  94,  95,  96,  97,  98,  99,  100, 101, 102, 103, 104, 105, 106, 107, 108, 109,
    110, 111, 112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125, 126, 127};
// Two A-law steps can share one u-law step, so the way there and back may lose one: 25 becomes 32,
// and 32 becomes 24.
constexpr uint8_t auALAW_TO_ULAW[] = {
    1,   3,   5,   7,   9,   11,  13,  15,  16,  17,  18,  19,  20,  21,  22,  23,  24,  25,  26,  27,  28,  29,
    30,  31,  32,  32,  33,  33,  34,  34,  35,  35,  36,  37,  38,  39,  40,  41,  42,  43,  44,  45,  46,  47,
    48,  48,  49,  49,  50,  51,  52,  53,  54,  55,  56,  57,  58,  59,  60,  61,  62,  63,  64,  64,  65,  66,
    67,  68,  69,  70,  71,  72,  73,  74,  75,  76,  77,  78,  79,  80,  80,  81,  82,  83,  84,  85,  86,  87,
    88,  89,  90,  91,  92,  93,  94,  95,  96,  97,  98,  99,  100, 101, 102, 103, 104, 105, 106, 107, 108, 109,
    110, 111, 112, 113, 114, 115, 116, 117, 118, 119, 120, 121, 122, 123, 124, 125, 126, 127};

// The magnitude must fit in seven bits, or it would spill into the sign.
uint8_t MakeCode(bool bPositive, unsigned uMagnitude, unsigned uInverted)
{
    return static_cast<uint8_t>((bPositive ? uPOSITIVE : 0) | (uMagnitude ^ uInverted));
}

int16_t WithSign(uint8_t uCode, int nMagnitude)
{
    return static_cast<int16_t>((uCode & uPOSITIVE) != 0 ? nMagnitude : -nMagnitude);
}

} // namespace

uint8_t linear2alaw(int16_t nSample)
{
    // The complement, unlike a minus, keeps -32768 in range: it becomes 32767, and -1 becomes 0.
    const unsigned uValue = (nSample >= 0 ? nSample : ~nSample) >> 3;
    // For 1000 the value is 125, the segment 2 and the step 15: 0x2F, sent as 0xFA. Segments 0 and
    // 1 have steps of the same width, hence the shift of at least 1.
    const unsigned uSegment = std::bit_width(uValue >> 5);
    return MakeCode(nSample >= 0, uSegment << 4 | (uValue >> std::max(uSegment, 1u) & 0xF), uALAW_INVERTED);
}

int16_t alaw2linear(uint8_t uCode)
{
    const int nMagnitude = (uCode & uMAGNITUDE) ^ uALAW_INVERTED;
    const int nSegment = nMagnitude >> 4;
    const int nStep = (nMagnitude & 0xF) * 16 + 8;
    // 0x100 is the leading bit that the encoder leaves out. 0xFA gives (248 + 256) << 1 = 1008,
    // the middle of its step.
    return WithSign(uCode, nSegment == 0 ? nStep : (nStep + 0x100) << (nSegment - 1));
}

uint8_t linear2ulaw(int16_t nSample)
{
    // Without the limit, 8191 + 33 would give segment 8, which does not fit in three bits. For
    // 1000 the value is 283, the segment 3 and the step 1: 0x31, sent as 0xCE.
    const unsigned uValue = std::min(std::abs(nSample >> 2) + (nULAW_BIAS >> 2), 0x1FFF);
    const unsigned uSegment = std::bit_width(uValue >> 6);
    return MakeCode(nSample >= 0, uSegment << 4 | (uValue >> (uSegment + 1) & 0xF), uULAW_INVERTED);
}

int16_t ulaw2linear(uint8_t uCode)
{
    const int nMagnitude = (uCode & uMAGNITUDE) ^ uULAW_INVERTED;
    return WithSign(uCode, (((nMagnitude & 0xF) * 8 + nULAW_BIAS) << (nMagnitude >> 4)) - nULAW_BIAS);
}

uint8_t alaw2ulaw(uint8_t uCode)
{
    return MakeCode((uCode & uPOSITIVE) != 0, auALAW_TO_ULAW[(uCode & uMAGNITUDE) ^ uALAW_INVERTED], uULAW_INVERTED);
}

uint8_t ulaw2alaw(uint8_t uCode)
{
    return MakeCode((uCode & uPOSITIVE) != 0, auULAW_TO_ALAW[(uCode & uMAGNITUDE) ^ uULAW_INVERTED], uALAW_INVERTED);
}

CRtpPayloadConverter::CRtpPayloadConverter(uint8_t (*pfnEncode)(int16_t), int16_t (*pfnDecode)(uint8_t))
{
    for (size_t u = 0; u < m_anSamples.size(); ++u)
    {
        m_anSamples[u] = pfnDecode(static_cast<uint8_t>(u));
    }
    for (size_t u = 0; u < m_auCodes.size(); ++u)
    {
        // Samples from 0x8000 up stand for negative ones, so -1 is found at 0xFFFF, where Encode
        // looks for it.
        m_auCodes[u] = pfnEncode(static_cast<int16_t>(u));
    }
}

const CRtpPayloadConverter& CRtpPayloadConverter::Ulaw()
{
    static const CRtpPayloadConverter s_converter(linear2ulaw, ulaw2linear);
    return s_converter;
}

const CRtpPayloadConverter& CRtpPayloadConverter::Alaw()
{
    static const CRtpPayloadConverter s_converter(linear2alaw, alaw2linear);
    return s_converter;
}

} // namespace JxTech
