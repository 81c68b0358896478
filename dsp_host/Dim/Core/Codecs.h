#pragma once

// The sizes of voice packets. A VIF is the bits of voice in one packet; times are in tenths of a millisecond.

#include "Dim/Core/Message.h"
#include "DimApi/DimParams.h"

#include <optional>

namespace JxTech
{

inline constexpr uint16_t uCODING_G711_ALAW = 8;
inline constexpr uint16_t uCODING_G711_MULAW = 9;
inline constexpr uint16_t uCODING_CLEAR_CHANNEL = 144;
inline constexpr uint16_t uCODING_COMFORT_NOISE = 224;

// A DSP counts a packet's time in frames.
struct SPacketSize
{
    uint16_t m_uFrames = 0;    // 0: the codec has no such packets.
    uint16_t m_uFrameKind = 0; // 0 for 5 ms and for the codec's own, 1 for 5.5 ms, 2 for 10 ms.
};

// These answer 0 for a coding type that is not known.
uint16_t dimp_calc_pkt_vif(uint32_t uCoding, uint16_t uTime);
uint32_t dimp_calc_pkt_time(uint32_t uCoding, uint16_t uVif);
SPacketSize dimp_calc_pkt_size(uint32_t uCoding, uint16_t uVif, uint16_t uDspFrameFlags);
uint16_t dimp_calc_vif_size(uint32_t uCoding, SPacketSize stSize);

uint16_t dimp_xlate_coding_mic_to_dsp(uint32_t uCoding);

// Reads the words of a PROFILE_DEFINE.
class CProfileWords
{
public:
    static constexpr size_t uFIRST_PROFILE = 8;

    explicit CProfileWords(std::span<const uint16_t> words) : m_stWords{.m_words = words} {}

    size_t GetVoiceProfiles() const { return m_stWords[0] & 0x1F; }
    size_t GetTxIndex() const { return m_stWords[1] & 0xFF; }
    size_t GetRxIndex() const { return m_stWords[1] >> 8; }
    std::optional<DIM_VOICE_PROFILE> GetVoiceProfile(size_t uIndex) const;

    // The index of the first voice profile that the test likes.
    template <class TTest>
    std::optional<size_t> Find(TTest fnTest) const
    {
        for (size_t uIndex = 0; uIndex < GetVoiceProfiles(); ++uIndex)
        {
            if (fnTest(*GetVoiceProfile(uIndex)))
            {
                return uIndex;
            }
        }
        return std::nullopt;
    }

private:
    SMessageView m_stWords;
};

} // namespace JxTech
