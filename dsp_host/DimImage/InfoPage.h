#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace JxTech
{

// What a firmware says of itself, in its image and again when it has started.
struct SInfoPage
{
    static constexpr size_t uAER_TAIL = 1;
    static constexpr size_t uDSP_TYPE = 8;
    static constexpr size_t uFEATURES = 10;
    static constexpr size_t uCHANNELS = 12;
    static constexpr size_t uEC_TAIL = 13;
    static constexpr size_t uPCM_ONLY_CHANNELS = 14;
    static constexpr size_t uSECURITY = 18;
    static constexpr size_t uFRAMES = 20;
    static constexpr size_t uFIRST_AER_INSTANCE = 21;
    static constexpr size_t uAER_INSTANCES = 4;
    static constexpr size_t uCID_FRAGMENT = 25;

    uint16_t operator[](size_t uWord) const { return m_auWords[uWord]; }
    bool Has(size_t uWord, unsigned uBit) const { return (m_auWords[uWord] >> uBit & 1) != 0; }

    std::array<char, 5> GetBuildName() const
    {
        return {static_cast<char>(m_auWords[6] >> 8), static_cast<char>(m_auWords[6]),
                static_cast<char>(m_auWords[7] >> 8), static_cast<char>(m_auWords[7])};
    }
    int GetBuildId() const { return static_cast<int>(uint32_t{m_auWords[26]} << 16 | m_auWords[27]); }
    int GetMonth() const { return m_auWords[28] >> 12 <= 12 ? m_auWords[28] >> 12 : 0; }
    int GetDay() const { return m_auWords[28] >> 7 & 0x1F; }
    int GetYear() const { return (m_auWords[28] & 0x7F) + 2000; }
    int GetHours() const { return m_auWords[29] >> 11; }
    int GetMinutes() const { return m_auWords[29] >> 5 & 0x3F; }
    int GetDoubleSeconds() const { return m_auWords[29] & 0x1F; }
    int GetPlayoutSegments() const { return m_auWords[uFRAMES] & 0xFF; }
    int GetConferenceChannels() const { return m_auWords[31] >> 4 & 0xFF; }

    // 0 for frames of 5 ms, 1 of 5.5 ms, 2 of 10 ms, 3 when it does not say.
    size_t GetFrameKind() const { return Has(uFRAMES, 15) ? 0 : Has(uFRAMES, 14) ? 1 : Has(uFRAMES, 13) ? 2 : 3; }
    // 0 without audio, 1 transparent, 2 with MP3 too.
    size_t GetAudioKind() const { return Has(uFRAMES, 8) ? 1 + Has(uFRAMES, 9) : 0; }

    std::array<uint16_t, 32> m_auWords{};
};

} // namespace JxTech
