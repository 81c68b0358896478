#pragma once

#include "Cap/CString.h"

namespace JxTech
{

enum ELedColor : uint8_t
{
    eLED_COLOR_OFF = 0,
    eLED_COLOR_GREEN = 1,
    eLED_COLOR_YELLOW = 2,
    eLED_COLOR_RED = 3,
    eLED_COLOR_ON = 4 // For an LED with one colour, or all of them at once.
};

enum ELedPattern : uint8_t
{
    eLED_PATTERN_OFF = 0,
    eLED_PATTERN_STEADY = 1,
    eLED_PATTERN_HARDWARE = 2, // The hardware drives it.
    eLED_PATTERN_BLINK = 3,
    eLED_PATTERN_SLOW_BLINK = 4,
    eLED_PATTERN_SHORT_FLASH = 5,
    eLED_PATTERN_FAST_BLINK = 6,
    eLED_PATTERN_LONG_FLASH = 7
};

// What an LED shows.
struct SLedSetting
{
    ELedPattern m_ePattern = eLED_PATTERN_OFF;
    ELedColor m_eColor = eLED_COLOR_OFF;
    uint16_t m_uPhase = 0; // Where it lights up, in hundredths of the blink's period; below 100.
};

// The text that tells it to the LED's driver.
CString BuildLedText(const SLedSetting& rstSetting);

} // namespace JxTech
