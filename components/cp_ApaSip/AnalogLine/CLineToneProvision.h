#pragma once

#include "CallManager/ReleaseCauses.h"
#include "LineControl/CToneProfile.h"

namespace JxTech
{

// Which of the country's tones an analog line plays on which occasion.
class CLineToneProvision
{
public:
    enum EToneScenario : unsigned
    {
        eSCENARIO_OUT_OF_SERVICE,
        eSCENARIO_RINGBACK,
        eSCENARIO_CALL_FAILED,
        eSCENARIO_UNREACHABLE,
        eSCENARIO_BUSY,
        eSCENARIO_CONGESTION,
        eSCENARIO_NO_RESOURCE,
        eSCENARIO_FAR_END_GONE,
        eSCENARIO_RINGBACK_FOR_CALLER,
        eSCENARIO_CONFIRMATION,
        eSCENARIO_HOLD
    };

    static constexpr CToneProfile::EEndPointTone GetTone(EToneScenario eScenario)
    {
        return eScenario < std::size(ms_aeTONES) ? ms_aeTONES[eScenario] : CToneProfile::eTONE_RECEIVER_OFF_HOOK;
    }

    static constexpr EToneScenario GetToneFromCauseCallSetup(unsigned uCause)
    {
        switch (uCause)
        {
        case uCAUSE_UNALLOCATED_NUMBER:
        case uCAUSE_NO_USER_RESPONDING:
        case uCAUSE_NUMBER_CHANGED:
            return eSCENARIO_UNREACHABLE;
        case uCAUSE_NORMAL_CLEARING:
        case uCAUSE_USER_BUSY:
            return eSCENARIO_BUSY;
        case uCAUSE_CONGESTION:
            return eSCENARIO_CONGESTION;
        default:
            return eSCENARIO_CALL_FAILED;
        }
    }

private:
    using enum CToneProfile::EEndPointTone;

    static constexpr CToneProfile::EEndPointTone ms_aeTONES[] = {
        eTONE_RECEIVER_OFF_HOOK,   eTONE_RINGBACK, eTONE_CONGESTION,
        eTONE_SPECIAL_INFORMATION, eTONE_BUSY,     eTONE_CONGESTION,
        eTONE_CONGESTION,          eTONE_BUSY,     eTONE_REMOTE_RINGBACK,
        eTONE_CONFIRMATION,        eTONE_HOLD};
};

} // namespace JxTech
