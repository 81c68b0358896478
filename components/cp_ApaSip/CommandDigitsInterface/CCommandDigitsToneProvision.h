/*
 * Maps what happens while a user dials to the tone to be played, through a constant table that the
 * scenario's value indexes. A value past its end, such as 6, gives the receiver-off-hook tone.
 */
#pragma once

#include "LineControl/CToneProfile.h"

namespace JxTech
{

// Which of the country's tones a user hears while he dials.
class CCommandDigitsToneProvision
{
public:
    enum EToneScenario : unsigned
    {
        eSCENARIO_NO_DIGIT_FIRST_PERIOD = 0,
        eSCENARIO_NO_DIGIT = 1,
        eSCENARIO_FAILURE = 2,
        // With the values of CCommandDigitsInterface::EDialToneType.
        eSCENARIO_NORMAL_DIAL = 3,
        eSCENARIO_STUTTER_DIAL = 4,
        eSCENARIO_MESSAGE_WAITING_DIAL = 5
    };

    static constexpr CToneProfile::EEndPointTone GetTone(EToneScenario eScenario)
    {
        return eScenario < std::size(ms_aeTONES) ? ms_aeTONES[eScenario] : CToneProfile::eTONE_RECEIVER_OFF_HOOK;
    }

private:
    // The order must follow EToneScenario: entry 2, for example, is the congestion tone of
    // eSCENARIO_FAILURE.
    static constexpr CToneProfile::EEndPointTone ms_aeTONES[] = {
        CToneProfile::eTONE_BUSY, CToneProfile::eTONE_RECEIVER_OFF_HOOK, CToneProfile::eTONE_CONGESTION,
        CToneProfile::eTONE_DIAL, CToneProfile::eTONE_STUTTER_DIAL,      CToneProfile::eTONE_MESSAGE_WAITING};
};

} // namespace JxTech
