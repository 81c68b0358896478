#include "CallRouter/CTimePeriodCriteria.h"

#include "CallRouter/CRegex.h"
#include "Time/CTime.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <ranges>

namespace JxTech
{

namespace
{

using SDate = CTimePeriodCriteria::SDate;
using STime = CTimePeriodCriteria::STime;

constexpr const char* ms_apszDAYS[] = {"SUN", "MON", "TUE", "WED", "THU", "FRI", "SAT", "None"};

// Up to seven names in the odd groups, then the times.
struct SWeekdayParts
{
    static constexpr size_t uTIMES = 14;

    bool Match(const CString& rstrText)
    {
        static const CRegex s_grammar(
            "^([A-Z]+)(,([A-Z]+))?(,([A-Z]+))?(,([A-Z]+))?(,([A-Z]+))?(,([A-Z]+))?(,([A-Z]+))?"
            "(/([0-9]+):([0-9]+):([0-9]+)-([0-9]+):([0-9]+):([0-9]+))?$");
        return s_grammar.Match(rstrText, m_aParts);
    }

    std::string_view m_aParts[21];
};

uint16_t ToNumber(std::string_view digits)
{
    uint64_t uNumber = UINT64_MAX; // Stays when there are too many digits.
    std::from_chars(digits.data(), digits.data() + digits.size(), uNumber);
    return static_cast<uint16_t>(uNumber);
}

// Both read three parts, and answer whether there is such a thing.
bool Read(const std::string_view* pParts, SDate& rstDate)
{
    rstDate = {ToNumber(pParts[2]), ToNumber(pParts[1]), ToNumber(pParts[0])};
    return rstDate.m_uDay >= 1 && rstDate.m_uDay <= 31 && rstDate.m_uMonth >= 1 && rstDate.m_uMonth <= 12 &&
           rstDate.m_uYear >= 2000 && rstDate.m_uYear <= 3000;
}

bool Read(const std::string_view* pParts, STime& rstTime)
{
    rstTime = {ToNumber(pParts[0]), ToNumber(pParts[1]), ToNumber(pParts[2])};
    return rstTime.m_uHour < 24 && rstTime.m_uMinute < 60 && rstTime.m_uSecond < 60;
}

CString ToText(const STime& rstTime)
{
    CString strText;
    strText.Format(0, "%02d:%02d:%02d", rstTime.m_uHour, rstTime.m_uMinute, rstTime.m_uSecond);
    return strText;
}

CString ToText(const CTimePeriodCriteria::SMoment& rstMoment)
{
    const SDate& rstDate = rstMoment.m_stDate;
    CString strText;
    strText.Format(0, "%02d.%02d.%04d/%s", rstDate.m_uDay, rstDate.m_uMonth, rstDate.m_uYear,
                   ToText(rstMoment.m_stTime).CStr());
    return strText;
}

} // namespace

std::vector<CString> CTimePeriodCriteria::Split(const CString& rstrExpression)
{
    std::vector<CString> vecPeriods;
    for (const auto piece : std::views::split(rstrExpression.View(), '|'))
    {
        CString strPeriod;
        for (const char c : piece)
        {
            if (c != ' ')
            {
                strPeriod += c;
            }
        }

        if (SWeekdayParts stWeekdays; stWeekdays.Match(strPeriod))
        {
            const auto& raParts = stWeekdays.m_aParts;
            for (size_t u = 1; u < SWeekdayParts::uTIMES && !raParts[u].empty(); u += 2)
            {
                vecPeriods.emplace_back(raParts[u]) += raParts[SWeekdayParts::uTIMES];
            }
        }
        else if (!strPeriod.IsEmpty())
        {
            vecPeriods.push_back(strPeriod);
        }
    }
    return vecPeriods;
}

CTimePeriodCriteria::SMoment CTimePeriodCriteria::ToLocal(unsigned uJulianDay, unsigned uMsOfDay)
{
    CTime time(false);
    time.SetJulianDateAndTime(uJulianDay, uMsOfDay, true);
    SDate stDate;
    STime stTime;
    uint16_t uMillisecond = 0;
    time.GetDateAndTime(stDate.m_uYear, stDate.m_uMonth, stDate.m_uDay, stTime.m_uHour, stTime.m_uMinute,
                        stTime.m_uSecond, uMillisecond, false);
    return {stDate, stTime};
}

CTimePeriodCriteria::EDayOfWeek CTimePeriodCriteria::GetDayOfWeek(const SDate& rstDate)
{
    // Julian day 0 was a Monday.
    return static_cast<EDayOfWeek>((CTime::GetJulianDate(rstDate.m_uYear, rstDate.m_uMonth, rstDate.m_uDay) + 1) % 7);
}

const char* CTimePeriodCriteria::DayOfWeekToStr(unsigned uDay)
{
    return uDay <= eNONE ? ms_apszDAYS[uDay] : ms_apszDAYS[eSUN];
}

CTimePeriodCriteria::CTimePeriodCriteria(const CString& rstrText)
    : m_bValid((ParseWeekday(rstrText) || ParseDates(rstrText)) && m_stStart <= m_stEnd)
{
}

bool CTimePeriodCriteria::ParseWeekday(const CString& rstrText)
{
    SWeekdayParts stParts;
    if (!stParts.Match(rstrText))
    {
        return false;
    }
    m_eDayOfWeek =
        static_cast<EDayOfWeek>(std::find(ms_apszDAYS, ms_apszDAYS + eNONE, stParts.m_aParts[1]) - ms_apszDAYS);
    const std::string_view* pTimes = &stParts.m_aParts[SWeekdayParts::uTIMES];
    return m_eDayOfWeek != eNONE &&
           (pTimes->empty() || (Read(pTimes + 1, m_stStart.m_stTime) && Read(pTimes + 4, m_stEnd.m_stTime)));
}

bool CTimePeriodCriteria::ParseDates(const CString& rstrText)
{
    static const CRegex s_grammar(R"(^(([0-9]+)\.([0-9]+)\.([0-9]+))?/?(([0-9]+):([0-9]+):([0-9]+))?-?)"
                                  R"((([0-9]+)\.([0-9]+)\.([0-9]+))?/?(([0-9]+):([0-9]+):([0-9]+))?$)");
    enum
    {
        eSTART_DATE = 1,
        eSTART_TIME = 5,
        eEND_DATE = 9,
        eEND_TIME = 13
    };
    std::string_view aParts[17];
    if (!s_grammar.Match(rstrText, aParts))
    {
        return false;
    }

    const auto has = [&](int nPart) { return !aParts[nPart].empty(); };
    const auto read = [&](int nPart, auto& rstField) { return !has(nPart) || Read(&aParts[nPart + 1], rstField); };
    const bool bComplete =
        has(eSTART_TIME) == has(eEND_TIME) && (has(eSTART_DATE) || (has(eSTART_TIME) && !has(eEND_DATE)));
    if (!bComplete || !read(eSTART_DATE, m_stStart.m_stDate))
    {
        return false;
    }
    m_stEnd.m_stDate = m_stStart.m_stDate;
    return read(eEND_DATE, m_stEnd.m_stDate) && read(eSTART_TIME, m_stStart.m_stTime) &&
           read(eEND_TIME, m_stEnd.m_stTime);
}

bool CTimePeriodCriteria::IsMatch(const SMoment& rstLocal) const
{
    const bool bRecurs = m_stStart.m_stDate == SDate();
    const SMoment stMoment{bRecurs ? SDate() : rstLocal.m_stDate, rstLocal.m_stTime};
    return m_bValid && m_stStart <= stMoment && stMoment <= m_stEnd &&
           (m_eDayOfWeek == eNONE || m_eDayOfWeek == GetDayOfWeek(rstLocal.m_stDate));
}

CString CTimePeriodCriteria::ToStr(const CString& rstrPrefix) const
{
    const char* pszPrefix = rstrPrefix.CStr();
    CString strText;
    if (m_bValid && m_eDayOfWeek != eNONE)
    {
        strText.Format(0, "%sWeekDay/Time Period Criteria:%sDayOfWeek: %s, %sStart: %s, %sEnd: %s", pszPrefix,
                       pszPrefix, DayOfWeekToStr(m_eDayOfWeek), pszPrefix, ToText(m_stStart.m_stTime).CStr(), pszPrefix,
                       ToText(m_stEnd.m_stTime).CStr());
    }
    else if (m_bValid)
    {
        strText.Format(0, "%sDate/Time Period Criteria:%sStart: %s, %sEnd: %s", pszPrefix, pszPrefix,
                       ToText(m_stStart).CStr(), pszPrefix, ToText(m_stEnd).CStr());
    }
    return strText;
}

void CTimePeriodCriteria::Print(const CString& rstrPrefix) const
{
    std::printf("\n-----------------\n%s\n-----------------\n", ToStr(rstrPrefix).CStr());
}

} // namespace JxTech
