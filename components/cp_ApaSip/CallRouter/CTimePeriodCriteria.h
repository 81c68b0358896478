#pragma once

#include "Cap/CString.h"

#include <compare>
#include <vector>

namespace JxTech
{

// A span of local time, both ends included. It never crosses midnight unless it has dates:
//
//     MON    MON/08:00:00-17:00:00    08:00:00-17:00:00    24.12.2009    24.12.2009-26.12.2009
//     24.12.2009/08:00:00-12:00:00    24.12.2009/18:00:00-27.12.2009/06:00:00
class CTimePeriodCriteria
{
public:
    enum EDayOfWeek
    {
        eSUN,
        eMON,
        eTUE,
        eWED,
        eTHU,
        eFRI,
        eSAT,
        eNONE
    };

    struct SDate
    {
        uint16_t m_uYear = 0;
        uint16_t m_uMonth = 0;
        uint16_t m_uDay = 0;

        auto operator<=>(const SDate&) const = default;
    };

    struct STime
    {
        uint16_t m_uHour = 0;
        uint16_t m_uMinute = 0;
        uint16_t m_uSecond = 0;

        auto operator<=>(const STime&) const = default;
    };

    struct SMoment
    {
        SDate m_stDate;
        STime m_stTime;

        auto operator<=>(const SMoment&) const = default;
    };

    // The single periods of "MON,TUE/08:00:00-17:00:00 | 24.12.2009", each of the weekdays by itself.
    static std::vector<CString> Split(const CString& rstrExpression);
    static SMoment ToLocal(unsigned uJulianDay, unsigned uMsOfDay); // From UTC.
    static EDayOfWeek GetDayOfWeek(const SDate& rstDate);
    static const char* DayOfWeekToStr(unsigned uDay);

    explicit CTimePeriodCriteria(const CString& rstrText);

    bool IsValid() const { return m_bValid; }
    bool IsMatch(const SMoment& rstLocal) const;

    CString ToStr(const CString& rstrPrefix) const; // Empty unless it is valid.
    void Print(const CString& rstrPrefix) const;

private:
    bool ParseWeekday(const CString& rstrText);
    bool ParseDates(const CString& rstrText);

    // A period that comes every day or every week has zeros for its dates.
    SMoment m_stStart;
    SMoment m_stEnd{{}, {23, 59, 59}};
    EDayOfWeek m_eDayOfWeek = eNONE;
    bool m_bValid;
};

} // namespace JxTech
