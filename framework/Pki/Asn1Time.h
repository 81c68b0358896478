#pragma once

#include "Basic/Result.h"

#include <openssl/types.h>

namespace JxTech
{

// A moment in UTC as the system's clock counts it.
struct SJulianTime
{
    unsigned m_uJulianDay = 0;
    unsigned m_uMilliseconds = 0; // Of the day.
};

// Reads the time forms that certificates use; resFE_FAIL for any other.
JxResult ReadAsn1Time(const ASN1_TIME* pTime, SJulianTime* pstTime);

} // namespace JxTech
