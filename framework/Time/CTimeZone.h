#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// A time zone: its distance from UTC, and when daylight saving moves it.
//
// Moments are counted in milliseconds since 00:00 of Julian day 0, in UTC or in the zone's own time.
class CTimeZone
{
public:
    CTimeZone() = default; // UTC.
    explicit CTimeZone(const char* pszTimeZone) { SetTimeZone(pszTimeZone); }

    // Takes a POSIX text like "EST5EDT4,M3.2.0/02:00:00,M11.1.0/02:00:00". One that it cannot read changes
    // nothing.
    JxResult SetTimeZone(const char* pszTimeZone);
    const CString& GetText() const { return m_strText; }

    bool IsDayLightSavingInEffect(int64_t nMoment, bool bUtc) const;
    int64_t ConvertFromUTCToLocale(int64_t nMoment) const { return nMoment + GetOffset(nMoment, true); }
    int64_t ConvertFromLocaleToUTC(int64_t nMoment) const { return nMoment - GetOffset(nMoment, false); }

    // The same for a moment as calendar and clock show it.
    struct SFields
    {
        uint16_t uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond;
        bool operator==(const SFields&) const = default;
    };
    bool IsDayLightSavingInEffect(const SFields& rstMoment, bool bUtc) const;
    SFields ConvertFromUTCToLocale(const SFields& rstMoment) const;
    SFields ConvertFromLocaleToUTC(const SFields& rstMoment) const;

private:
    // A day of the year on which the clocks change.
    struct SRule
    {
        enum EKind : uint8_t
        {
            eDAY = 0,        // From 0 on.
            eJULIAN_DAY = 1, // From 1 on, 29 February not counted.
            eWEEKDAY = 2
        };

        int64_t GetMoment(int nYear) const;

        EKind eKind = eWEEKDAY;
        uint16_t uDayOrMonth = 0;
        uint16_t uWeek = 0;    // 5: the last one.
        uint16_t uWeekday = 0; // 0: Sunday.
        uint32_t uTimeMs = 0;
    };
    class CReader;

    int GetOffset(int64_t nMoment, bool bUtc) const
    {
        return IsDayLightSavingInEffect(nMoment, bUtc) ? m_nDaylightOffsetMs : m_nStandardOffsetMs;
    }

    CString m_strText;
    int m_nStandardOffsetMs = 0; // What local time is ahead of UTC.
    int m_nDaylightOffsetMs = 0;
    bool m_bDaylightSaving = false;
    SRule m_stStart; // In standard time.
    SRule m_stEnd;   // In daylight time.
};

} // namespace JxTech
