/*
 * Reads a POSIX time zone text and tells from it how far local time is ahead of UTC at a given
 * moment. SetTimeZone has CReader take the text apart from left to right into two offsets and two
 * rules. A conversion asks IsDayLightSavingInEffect, which places both rules in the years around
 * the moment with SRule::GetMoment, and then adds or subtracts the offset that applies. The
 * variants for SFields pass through CTime as if in UTC, so that no second zone gets in.
 */
#include "Time/CTimeZone.h"

#include "Time/CTime.h"

namespace JxTech
{

namespace
{

int64_t ToMoment(const CTimeZone::SFields& rst)
{
    CTime time(false);
    time.SetDateAndTime(rst.uYear, rst.uMonth, rst.uDay, rst.uHour, rst.uMinute, rst.uSecond, rst.uMillisecond, true);
    return time.GetMoment(true);
}

CTimeZone::SFields ToFields(int64_t nMoment)
{
    CTime time(false);
    time.SetMoment(nMoment, true);
    CTimeZone::SFields st{};
    time.GetDateAndTime(st.uYear, st.uMonth, st.uDay, st.uHour, st.uMinute, st.uSecond, st.uMillisecond, true);
    return st;
}

} // namespace

// Reads the parts of a time zone's text one after the other.
class CTimeZone::CReader
{
public:
    explicit CReader(const char* pszText) : m_psz(pszText) {}

    bool IsAtEnd() const { return *m_psz == '\0'; }
    bool IsAt(char c) const { return *m_psz == c; }

    bool Take(char c)
    {
        const bool bTaken = IsAt(c);
        m_psz += bTaken;
        return bTaken;
    }

    bool ReadName()
    {
        constexpr size_t uMAX_NAME_SIZE = 9;
        const bool bBracketed = Take('<'); // As in "<+03>-3": many zones are named by their offset.
        // A name without brackets ends at the first digit, comma or sign, so "EST5EDT4" gives
        // "EST". It is checked but not kept.
        const size_t uSize = std::strcspn(m_psz, bBracketed ? ">" : "0123456789,+-");
        m_psz += uSize;
        return uSize > 0 && uSize <= uMAX_NAME_SIZE && (!bBracketed || Take('>'));
    }

    // What local time is ahead of UTC; the text tells what it is behind.
    bool ReadOffset(int* pnOffsetMs)
    {
        // "EST5" gives -18,000,000 and "<+03>-3" gives 10,800,000.
        const bool bAhead = Take('-');
        if (!bAhead)
        {
            Take('+');
        }
        uint32_t uMilliseconds = 0;
        if (!ReadTime(&uMilliseconds))
        {
            return false;
        }
        *pnOffsetMs = bAhead ? static_cast<int>(uMilliseconds) : -static_cast<int>(uMilliseconds);
        return true;
    }

    // Starts from the default, so what the text leaves out keeps its value: "M3.2.0" without a
    // time changes at 02:00.
    bool ReadRule(const SRule& rstDefault, SRule* pstRule)
    {
        *pstRule = rstDefault;
        if (Take('M') || Take('m'))
        {
            // Alone it stands for the default day.
            if (!IsAt('/') && !IsAt(',') &&
                !(ReadNumber(1, 12, &pstRule->uDayOrMonth) && Take('.') && ReadNumber(1, 5, &pstRule->uWeek) &&
                  Take('.') && ReadNumber(0, 6, &pstRule->uWeekday)))
            {
                return false;
            }
        }
        else
        {
            const bool bJulian = Take('J') || Take('j');
            pstRule->eKind = bJulian ? SRule::eJULIAN_DAY : SRule::eDAY;
            if (!ReadNumber(bJulian ? 1 : 0, 365, &pstRule->uDayOrMonth))
            {
                return false;
            }
        }
        return !Take('/') || ReadTime(&pstRule->uTimeMs);
    }

private:
    bool ReadNumber(unsigned uMinimum, unsigned uMaximum, uint16_t* puNumber)
    {
        const char* const pszStart = m_psz;
        unsigned uNumber = 0;
        // Stops once the number exceeds the maximum, so a long row of digits cannot overflow: with
        // 365 it gets to 3,659 at most, which fits into 16 bits.
        for (; *m_psz >= '0' && *m_psz <= '9' && uNumber <= uMaximum; ++m_psz)
        {
            uNumber = uNumber * 10 + static_cast<unsigned>(*m_psz - '0');
        }
        *puNumber = static_cast<uint16_t>(uNumber);
        return m_psz != pszStart && uNumber >= uMinimum && uNumber <= uMaximum;
    }

    bool ReadTime(uint32_t* puMilliseconds)
    {
        uint16_t uHours = 0;
        uint16_t uMinutes = 0;
        uint16_t uSeconds = 0;
        // Minutes and seconds may be missing: "2" and "02:00:00" both give 7,200,000.
        if (!ReadNumber(0, 23, &uHours) ||
            (Take(':') && (!ReadNumber(0, 59, &uMinutes) || (Take(':') && !ReadNumber(0, 59, &uSeconds)))))
        {
            return false;
        }
        *puMilliseconds = (uHours * 3600u + uMinutes * 60u + uSeconds) * 1000;
        return true;
    }

    const char* m_psz;
};

JxResult CTimeZone::SetTimeZone(const char* pszTimeZone)
{
    constexpr int nHOUR_MS = 3'600'000;
    constexpr SRule stFIRST_SUNDAY_OF_APRIL{SRule::eWEEKDAY, 4, 1, 0, 2 * nHOUR_MS};
    constexpr SRule stLAST_SUNDAY_OF_OCTOBER{SRule::eWEEKDAY, 10, 5, 0, 2 * nHOUR_MS};

    // Everything is read into a separate zone that replaces this one at the end, so a failure
    // halfway changes nothing. CTime::SetSystemTimeZone calls this with its mutex held: a CTime
    // made here with the system's zone would ask for that mutex again.
    CTimeZone zone;
    CReader reader(pszTimeZone == nullptr ? "" : pszTimeZone);
    if (!reader.ReadName() || !reader.ReadOffset(&zone.m_nStandardOffsetMs))
    {
        return resFE_INVALID_ARGUMENT;
    }
    zone.m_bDaylightSaving = !reader.IsAtEnd();
    if (zone.m_bDaylightSaving)
    {
        // These hold for a text such as "EST5EDT", which gives neither a second offset nor rules.
        zone.m_nDaylightOffsetMs = zone.m_nStandardOffsetMs + nHOUR_MS;
        zone.m_stStart = stFIRST_SUNDAY_OF_APRIL;
        zone.m_stEnd = stLAST_SUNDAY_OF_OCTOBER;
        if (!reader.ReadName() || (!reader.IsAt(',') && !reader.ReadOffset(&zone.m_nDaylightOffsetMs)))
        {
            return resFE_INVALID_ARGUMENT;
        }
        // The rules come as a pair or not at all, and nothing may follow the second.
        if (!reader.IsAtEnd() &&
            !(reader.Take(',') && reader.ReadRule(stFIRST_SUNDAY_OF_APRIL, &zone.m_stStart) && reader.Take(',') &&
              reader.ReadRule(stLAST_SUNDAY_OF_OCTOBER, &zone.m_stEnd) && reader.IsAtEnd()))
        {
            return resFE_INVALID_ARGUMENT;
        }
    }
    zone.m_strText = pszTimeZone;
    *this = std::move(zone);
    return resS_OK;
}

int64_t CTimeZone::SRule::GetMoment(int nYear) const
{
    uint32_t uDay = CTime::GetJulianDate(nYear, 1, 1) + uDayOrMonth;
    if (eKind == eJULIAN_DAY)
    {
        constexpr unsigned uFIRST_OF_MARCH = 60;
        // Day 60 is 1 March in every year. In a leap year that is 60 days after 1 January, so
        // nothing is taken off; in others it is 59.
        uDay -= CTime::IsLeapYear(nYear) && uDayOrMonth >= uFIRST_OF_MARCH ? 0 : 1;
    }
    else if (eKind == eWEEKDAY)
    {
        const uint32_t uFirst = CTime::GetJulianDate(nYear, uDayOrMonth, 1);
        const uint32_t uFirstWeekday = (uFirst + 1) % 7;
        // Goes to the first such weekday of the month, then on by whole weeks. For M3.2.0 in 2024,
        // 1 March is a Friday (5): 2 days on is Sunday the 3rd, and a week later the 10th.
        uDay = uFirst + (uWeekday + 7 - uFirstWeekday) % 7 + 7u * (uWeek - 1u);
        // A fifth week may lie in the next month; one step back is enough, since the day is at
        // most the 35th. For M10.5.0 in 2024 that is 3 November, which becomes 27 October. For
        // December, month 13 works as January of the next year.
        uDay -= uDay >= CTime::GetJulianDate(nYear, uDayOrMonth + 1, 1) ? 7 : 0;
    }
    return int64_t{uDay} * CTime::uMS_PER_DAY + uTimeMs;
}

bool CTimeZone::IsDayLightSavingInEffect(int64_t nMoment, bool bUtc) const
{
    if (!m_bDaylightSaving)
    {
        return false;
    }
    uint16_t uYear = 0;
    CTime::GetGregorianDate(static_cast<uint32_t>(nMoment / CTime::uMS_PER_DAY), &uYear, nullptr, nullptr);
    // South of the equator it goes on into the next year, and in UTC a change may fall into another year.
    for (int nYear = uYear - 1; nYear <= uYear + 1; ++nYear)
    {
        int64_t nStart = m_stStart.GetMoment(nYear);
        int64_t nEnd = m_stEnd.GetMoment(nYear);
        if (nEnd < nStart)
        {
            nEnd = m_stEnd.GetMoment(nYear + 1);
        }
        // Each rule is in the local time that holds before its change, so each takes off another
        // offset to get to UTC: with "EST5EDT", 02:00 is 07:00 UTC at the start and 06:00 at the
        // end. A local time in the hour that comes twice counts as daylight time.
        if (nMoment >= nStart - (bUtc ? m_nStandardOffsetMs : 0) && nMoment < nEnd - (bUtc ? m_nDaylightOffsetMs : 0))
        {
            return true;
        }
    }
    return false;
}

bool CTimeZone::IsDayLightSavingInEffect(const SFields& rstMoment, bool bUtc) const
{
    return IsDayLightSavingInEffect(ToMoment(rstMoment), bUtc);
}

CTimeZone::SFields CTimeZone::ConvertFromUTCToLocale(const SFields& rstMoment) const
{
    return ToFields(ConvertFromUTCToLocale(ToMoment(rstMoment)));
}

CTimeZone::SFields CTimeZone::ConvertFromLocaleToUTC(const SFields& rstMoment) const
{
    return ToFields(ConvertFromLocaleToUTC(ToMoment(rstMoment)));
}

} // namespace JxTech
