#include "LedsDevice/LedText.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(LedText, TellsTheDriverPatternColourAndPhase)
{
    struct SCase
    {
        SLedSetting stSetting;
        const char* pszText;
    };
    constexpr SCase astCASES[] = {
        {{eLED_PATTERN_OFF, eLED_COLOR_GREEN, 7},
         "hwcontrol=off \nblink=off \nrate=100 \nduty_time= \nduty_color= \nstate=off"},
        {{eLED_PATTERN_STEADY, eLED_COLOR_YELLOW, 7},
         "hwcontrol=off \nblink=off \nrate=100 \nduty_time= \nduty_color= \nstate=yellow"},
        {{eLED_PATTERN_HARDWARE, eLED_COLOR_RED, 7}, "blink=off \nhwcontrol=on \nrate=100 \nduty_time= \nduty_color="},
        {{eLED_PATTERN_BLINK, eLED_COLOR_GREEN, 0},
         "hwcontrol=off \nrate=100 \nduty_time=0-50-50\nduty_color=off-green-off\nblink=on"},
        {{eLED_PATTERN_SLOW_BLINK, eLED_COLOR_ON, 50},
         "hwcontrol=off \nrate=300 \nduty_time=50-50-0\nduty_color=off-on-off\nblink=on"},
        {{eLED_PATTERN_SHORT_FLASH, eLED_COLOR_ON, 94},
         "hwcontrol=off \nrate=100 \nduty_time=27-67-6\nduty_color=on-off-on\nblink=on"},
        {{eLED_PATTERN_FAST_BLINK, eLED_COLOR_RED, 0},
         "hwcontrol=off \nrate=25 \nduty_time=0-75-25\nduty_color=off-red-off\nblink=on"},
        {{eLED_PATTERN_LONG_FLASH, eLED_COLOR_ON, 26},
         "hwcontrol=off \nrate=100 \nduty_time=1-25-74\nduty_color=on-off-on\nblink=on"},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(rstCase.pszText, BuildLedText(rstCase.stSetting));
    }
}

} // namespace JxTech
