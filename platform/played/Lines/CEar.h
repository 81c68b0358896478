#pragma once

#include "platform/played/Sound.h"

#include <vector>

namespace JxTech
{

// Says from the samples alone what a handset hears, whenever that changes: "350+440", "digit 5", "sound", "silence".
//
// A tone with a cadence is told once. As nobody can know whether a pause is its last one, the silence after a short
// tone is told only when the pause has become too long for a cadence.
class CEar
{
public:
    void Reset();
    void ExpectChange() { m_bChangeExpected = true; } // Its owner has pressed a key: the next silence is no pause.

    std::string Listen(const TFrame& rFrame); // Empty when there is no news.

private:
    static constexpr size_t uWINDOW = 8 * uFRAME_SAMPLES;
    static constexpr size_t uMOST_SINES = 3;
    using TSines = std::array<uint16_t, uMOST_SINES>; // In Hz, rising; 0 where there are fewer.

    std::string OnSilence();
    std::string OnWindow();
    std::string OnTone(const TSines& rauHz);
    uint32_t GetLongestPauseMs() const;

    float GetShare(float fHz, size_t uSamples = uWINDOW) const; // Of the window's energy.
    bool Explains(const TSines& rauHz) const;
    TSines FindSines() const;

    CDigitDetector m_detector;
    std::array<int16_t, uWINDOW> m_anWindow{};
    size_t m_uFilled = 0;
    float m_fEnergy = 0;

    enum class EHeard
    {
        eSILENCE,
        eTONE,
        eDIGIT,
        eSOUND
    } m_eHeard = EHeard::eSILENCE;
    TSines m_auTone{};
    std::vector<TSines> m_vecBeats; // The short tones that have followed each other, as three do that say "no number".
    uint32_t m_uBurstMs = 0;
    uint32_t m_uPauseMs = 0;
    uint32_t m_uUnexplained = 0; // Windows in a row.
    bool m_bChangeExpected = false;
};

} // namespace JxTech
