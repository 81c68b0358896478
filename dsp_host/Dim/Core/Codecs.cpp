#include "Dim/Core/Codecs.h"

namespace JxTech
{
namespace
{

// The coding types from first to last give so many bits in each period.
struct SCodec
{
    uint8_t m_uFirst;
    uint8_t m_uLast;
    uint16_t m_uBits;
    uint16_t m_uPeriod;
    uint16_t m_uFrame; // 0: that of the DSP.
};

constexpr SCodec astCODECS[] = {
    {8, 9, 32, 5, 0},          {10, 10, 8, 5, 0},         {11, 11, 12, 5, 0},       {12, 12, 16, 5, 0},
    {13, 13, 20, 5, 0},        {14, 14, 8, 5, 0},         {15, 15, 12, 5, 0},       {16, 16, 16, 5, 0},
    {17, 17, 20, 5, 0},        {20, 20, 16, 5, 0},        {21, 21, 20, 5, 0},       {66, 66, 160, 100, 50},
    {67, 68, 80, 100, 100},    {69, 69, 120, 100, 100},   {72, 72, 8, 5, 0},        {73, 73, 12, 5, 0},
    {74, 74, 248, 200, 200},   {75, 75, 264, 200, 200},   {80, 80, 160, 300, 300},  {81, 81, 192, 300, 300},
    {96, 96, 32, 5, 0},        {97, 97, 28, 5, 0},        {98, 98, 24, 5, 0},       {99, 99, 248, 200, 200},
    {100, 100, 480, 200, 200}, {112, 113, 176, 200, 200}, {128, 129, 64, 200, 200}, {144, 144, 64, 100, 100},
    {203, 203, 304, 200, 0}};

constexpr uint16_t auFRAME_TIMES[] = {50, 55, 100, 50};
constexpr uint16_t uCODING_FAX_RELAY = 128;
constexpr uint16_t uCODING_T38 = 129;

const SCodec* FindCodec(uint32_t uCoding)
{
    const SCodec* pstCodec = std::ranges::find_if(
        astCODECS, [&](const SCodec& rst) { return rst.m_uFirst <= uCoding && uCoding <= rst.m_uLast; });
    return pstCodec != std::end(astCODECS) ? pstCodec : nullptr;
}

uint16_t GetFrameTime(const SCodec& rstCodec, uint16_t uFrameKind)
{
    return rstCodec.m_uFrame != 0 ? rstCodec.m_uFrame : auFRAME_TIMES[uFrameKind & 3];
}

} // namespace

uint16_t dimp_calc_pkt_vif(uint32_t uCoding, uint16_t uTime)
{
    const SCodec* pstCodec = FindCodec(uCoding);
    return pstCodec != nullptr ? static_cast<uint16_t>(pstCodec->m_uBits * (uTime / pstCodec->m_uPeriod)) : 0;
}

uint32_t dimp_calc_pkt_time(uint32_t uCoding, uint16_t uVif)
{
    const SCodec* pstCodec = FindCodec(uCoding);
    return pstCodec != nullptr ? uint32_t{uVif} * pstCodec->m_uPeriod / pstCodec->m_uBits : 0;
}

SPacketSize dimp_calc_pkt_size(uint32_t uCoding, uint16_t uVif, uint16_t uDspFrameFlags)
{
    if (uCoding == uCODING_FAX_RELAY || uCoding == uCODING_T38 || uCoding == uCODING_COMFORT_NOISE)
    {
        return {1, 0};
    }
    const SCodec* pstCodec = FindCodec(uCoding);
    if (pstCodec == nullptr || uVif % pstCodec->m_uBits != 0)
    {
        return {};
    }
    const uint32_t uTime = dimp_calc_pkt_time(uCoding, uVif);
    const uint16_t uDspKind = HasBit(uDspFrameFlags, 13) ? 2 : HasBit(uDspFrameFlags, 14) && uTime % 55 == 0 ? 1 : 0;
    const uint16_t uFrame = GetFrameTime(*pstCodec, uDspKind);
    return {static_cast<uint16_t>(uTime / uFrame), static_cast<uint16_t>(uFrame == 100 ? 2 : uFrame == 55 ? 1 : 0)};
}

uint16_t dimp_calc_vif_size(uint32_t uCoding, SPacketSize stSize)
{
    const SCodec* pstCodec = FindCodec(uCoding);
    if (pstCodec == nullptr)
    {
        return uCoding == uCODING_COMFORT_NOISE ? 8 : 0;
    }
    return dimp_calc_pkt_vif(uCoding, stSize.m_uFrames * GetFrameTime(*pstCodec, stSize.m_uFrameKind));
}

// To the DSP a clear channel and the kinds of data call are A-law, and all fax relays are one.
uint16_t dimp_xlate_coding_mic_to_dsp(uint32_t uCoding)
{
    if (uCoding == uCODING_CLEAR_CHANNEL || (uCoding >= 176 && uCoding <= 183))
    {
        return uCODING_G711_ALAW;
    }
    return uCoding >= uCODING_T38 && uCoding <= 131 ? uCODING_FAX_RELAY : static_cast<uint16_t>(uCoding);
}

std::optional<DIM_VOICE_PROFILE> CProfileWords::GetVoiceProfile(size_t uIndex) const
{
    if (uIndex >= GetVoiceProfiles())
    {
        return std::nullopt;
    }
    const uint16_t uTypes = m_stWords[uFIRST_PROFILE + 2 * uIndex];
    const uint16_t uSizes = m_stWords[uFIRST_PROFILE + 2 * uIndex + 1];
    const uint32_t uCoding = uTypes >> 8;
    return DIM_VOICE_PROFILE{uCoding, Low(uTypes & 0x7F),
                             dimp_calc_vif_size(uCoding, {Low(uSizes >> 2 & 15), Low(uSizes & 3)}),
                             static_cast<uint8_t>(uSizes >> 6 & 7)};
}

} // namespace JxTech
