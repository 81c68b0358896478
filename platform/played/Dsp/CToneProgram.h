#pragma once

#include "platform/played/Dsp/DspMessages.h"
#include "platform/played/Sound.h"

namespace JxTech::PlayedDsp
{

// Plays a tone: up to four frequencies, and a small program that switches them.
class CToneProgram
{
public:
    void Start(const SMessage& rstRequest);
    void Stop() { m_bPlaying = false; }

    // True when the program has come to the end that is to be reported.
    bool AddTo(TFrame& rToLine, TFrame& rToNetwork);

private:
    static constexpr size_t uMOST_ELEMENTS = 32;
    static constexpr uint32_t uFOR_EVER = UINT32_MAX;

    bool Advance();

    std::array<CSine, 4> m_aSines;
    std::array<uint16_t, uMOST_ELEMENTS> m_auElements{};
    std::array<uint8_t, uMOST_ELEMENTS> m_auRepeated{};
    size_t m_uNext = 0;
    uint32_t m_uLeft = 0; // Of the element, in units of 5 ms.
    uint16_t m_uSounding = 0;
    uint16_t m_uDirections = 0;
    bool m_bPlaying = false;
};

} // namespace JxTech::PlayedDsp
