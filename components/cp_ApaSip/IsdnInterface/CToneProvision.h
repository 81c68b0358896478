/*
 * Turns an ISDN call scenario into a tone of the country's profile, by a constant table that has
 * the scenario's number as its index.
 */
#pragma once

#include "LineControl/CToneProfile.h"

namespace JxTech
{

// Which of the country's tones an ISDN call plays when.
class CToneProvision
{
public:
    enum EToneScenario : unsigned
    {
        eREJECTED = 0,
        eRINGBACK = 1,
        eFAILURE = 2,
        eNO_SUCH_NUMBER = 3,
        eBUSY = 4,
        eCONGESTION = 5,
        eDIAL = 10,
        eHOLD = 11,
        eNONE = 12
    };

    static constexpr CToneProfile::EEndPointTone GetTone(EToneScenario eScenario)
    {
        // The last index is 11, so eNONE (12) yields the off-hook tone and not silence; who wants
        // silence must not ask.
        return eScenario < std::size(ms_aeTONES) ? ms_aeTONES[eScenario] : CToneProfile::eTONE_RECEIVER_OFF_HOOK;
    }

private:
    using P = CToneProfile;
    // Entries 6 to 9 have no scenario, but keep eDIAL and eHOLD in their places.
    static constexpr P::EEndPointTone ms_aeTONES[] = {
        P::eTONE_RECEIVER_OFF_HOOK,   P::eTONE_RINGBACK, P::eTONE_CONGESTION,
        P::eTONE_SPECIAL_INFORMATION, P::eTONE_BUSY,     P::eTONE_CONGESTION,
        P::eTONE_CONGESTION,          P::eTONE_BUSY,     P::eTONE_REMOTE_RINGBACK,
        P::eTONE_CONGESTION,          P::eTONE_DIAL,     P::eTONE_HOLD};
};

} // namespace JxTech
