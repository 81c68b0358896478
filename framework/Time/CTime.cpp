/*
 * Does calendar arithmetic on one 64-bit count of milliseconds and keeps the process's clock as a
 * difference to the up-time. An object's setters build such a moment from fields and end in
 * SetMoment, which stores UTC; its getters fetch it with GetMoment, shifted to the zone if asked,
 * and split it into day and time. The clock is two atomics, the difference and the set flag:
 * writers store the flag last, and readers that need it load it first. The system's zone has its
 * own mutex.
 */
#include "Time/CTime.h"

#include "Basic/CMutex.h"
#include "Basic/FrameworkTraceNodes.h"
#include "Kernel/CTimer.h"

#include <algorithm>
#include <cstdio>
#include <sys/time.h>

namespace JxTech
{

namespace
{

constexpr uint32_t uJULIAN_DAY_OF_2000 = 2'451'545;
constexpr uint32_t uJULIAN_DAY_OF_1970 = 2'440'588;

constexpr uint32_t uMS_PER_HOUR = 3'600'000;
constexpr uint32_t uMS_PER_MINUTE = 60'000;

constexpr CMutex ms_mutexZone;

// The zone is UTC until somebody sets it. The reference may be used only while ms_mutexZone is
// held, as both callers do.
CTimeZone& SystemZone()
{
    static CTimeZone ms_zone;
    return ms_zone;
}

int64_t MomentOf(uint32_t uJulianDay, uint32_t uMilliseconds = 0)
{
    return int64_t{uJulianDay} * CTime::uMS_PER_DAY + uMilliseconds;
}
uint32_t TimeOf(int64_t nMoment)
{
    // West of Greenwich, a time that was never set lies before the first day.
    const int64_t nTime = nMoment % CTime::uMS_PER_DAY;
    // In C++ the remainder of a negative number is not positive, so a day is added: moment -1
    // gives 86,399,999, the last millisecond of the day before.
    return static_cast<uint32_t>(nTime < 0 ? nTime + CTime::uMS_PER_DAY : nTime);
}
uint32_t DayOf(int64_t nMoment)
{
    // Taking off the time of day first makes the division exact, so negative moments are rounded
    // down too and not towards day 0.
    return static_cast<uint32_t>((nMoment - TimeOf(nMoment)) / CTime::uMS_PER_DAY);
}
int64_t TimeOf(uint16_t uHour, uint16_t uMinute, uint16_t uSecond, uint16_t uMillisecond)
{
    return int64_t{uHour} * uMS_PER_HOUR + uMinute * uMS_PER_MINUTE + uSecond * 1000u + uMillisecond;
}

} // namespace

CTime::CTime(bool bPin) : m_zone(GetZoneOfSystem())
{
    if (bPin)
    {
        PinTime();
    }
}

void CTime::PinTime()
{
    // The acquire pairs with the release in SetSystemTime: if the flag is seen as true, Now
    // already counts with the difference stored before it. In the other order a time from before
    // the setting could be marked as set.
    m_bSet = ms_bSystemTimeSet.load(std::memory_order_acquire);
    m_nMoment = Now();
}

bool CTime::GetDate(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, bool bUtc) const
{
    GetGregorianDate(DayOf(GetMoment(bUtc)), &ruYear, &ruMonth, &ruDay);
    return m_bSet;
}

bool CTime::GetTime(uint16_t& ruHour, uint16_t& ruMinute, uint16_t& ruSecond, uint16_t& ruMillisecond, bool bUtc) const
{
    const uint32_t uTime = TimeOf(GetMoment(bUtc));
    ruHour = static_cast<uint16_t>(uTime / uMS_PER_HOUR);
    ruMinute = static_cast<uint16_t>(uTime / uMS_PER_MINUTE % 60);
    ruSecond = static_cast<uint16_t>(uTime / 1000 % 60);
    ruMillisecond = static_cast<uint16_t>(uTime % 1000);
    return m_bSet;
}

bool CTime::GetDateAndTime(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, uint16_t& ruHour, uint16_t& ruMinute,
                           uint16_t& ruSecond, uint16_t& ruMillisecond, bool bUtc) const
{
    GetDate(ruYear, ruMonth, ruDay, bUtc);
    return GetTime(ruHour, ruMinute, ruSecond, ruMillisecond, bUtc);
}

bool CTime::GetJulianDateAndTime(uint32_t& ruJulianDay, uint32_t& ruMilliseconds, bool bUtc) const
{
    const int64_t nMoment = GetMoment(bUtc);
    ruJulianDay = DayOf(nMoment);
    ruMilliseconds = TimeOf(nMoment);
    return m_bSet;
}

void CTime::SetMoment(int64_t nMoment, bool bUtc)
{
    // The zone is applied once, here. A zone set later changes how the moment is shown, not the
    // moment.
    m_nMoment = bUtc ? nMoment : m_zone.ConvertFromLocaleToUTC(nMoment);
    m_bSet = true;
}

void CTime::SetDate(uint16_t uYear, uint16_t uMonth, uint16_t uDay, bool bUtc)
{
    // The time of day is read in the same zone as the new date, so 20:00 local stays 20:00 local
    // even where the new date has another offset.
    SetMoment(MomentOf(GetJulianDate(uYear, uMonth, uDay), TimeOf(GetMoment(bUtc))), bUtc);
}

void CTime::SetTime(uint16_t uHour, uint16_t uMinute, uint16_t uSecond, uint16_t uMillisecond, bool bUtc)
{
    SetMoment(MomentOf(DayOf(GetMoment(bUtc))) + TimeOf(uHour, uMinute, uSecond, uMillisecond), bUtc);
}

void CTime::SetDateAndTime(uint16_t uYear, uint16_t uMonth, uint16_t uDay, uint16_t uHour, uint16_t uMinute,
                           uint16_t uSecond, uint16_t uMillisecond, bool bUtc)
{
    SetMoment(MomentOf(GetJulianDate(uYear, uMonth, uDay)) + TimeOf(uHour, uMinute, uSecond, uMillisecond), bUtc);
}

void CTime::SetJulianDateAndTime(uint32_t uJulianDay, uint32_t uMilliseconds, bool bUtc)
{
    SetMoment(MomentOf(uJulianDay, uMilliseconds), bUtc);
}

bool CTime::IsLeapYear(bool bUtc) const
{
    uint16_t uYear = 0;
    GetGregorianDate(DayOf(GetMoment(bUtc)), &uYear, nullptr, nullptr);
    return IsLeapYear(int{uYear});
}

bool CTime::IsDayLightSavingInEffect() const
{
    return m_zone.IsDayLightSavingInEffect(GetZoneOfSystem().ConvertFromUTCToLocale(Now()), false);
}

int64_t CTime::Now()
{
    return static_cast<int64_t>(CTimer::GetSystemUpTimeMs()) + ms_nAheadMs.load(std::memory_order_relaxed);
}

void CTime::SetNow(int64_t nMoment)
{
    // Storing M at an up-time of 5,000 ms keeps M - 5,000; a second later Now tells M + 1,000.
    ms_nAheadMs.store(nMoment - static_cast<int64_t>(CTimer::GetSystemUpTimeMs()), std::memory_order_relaxed);
}

JxResult CTime::GetTimeFromSystem(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, uint16_t& ruHour,
                                  uint16_t& ruMinute, uint16_t& ruSecond, uint16_t& ruMillisecond)
{
    // The private constructor needs no copy of the system's zone, so this path does not take
    // ms_mutexZone. The result is resS_OK even while the clock is not set.
    CTime now;
    now.PinTime();
    now.GetDateAndTime(ruYear, ruMonth, ruDay, ruHour, ruMinute, ruSecond, ruMillisecond, true);
    return resS_OK;
}

JxResult CTime::GetTimeFromSystem(CTime& rTime)
{
    rTime.SetMoment(Now(), true);
    return resS_OK;
}

bool CTime::GetTmFromSystem(std::tm* pstTm)
{
    const bool bSet = ms_bSystemTimeSet.load(std::memory_order_acquire);
    // A time_t counts from 1970, so the moment of that day is taken off. The division drops the
    // milliseconds.
    const std::time_t nSeconds = (Now() - MomentOf(uJULIAN_DAY_OF_1970)) / 1000;
    gmtime_r(&nSeconds, pstTm);
    pstTm->tm_zone = nullptr;
    return bSet;
}

unsigned CTime::GetDayOfWeek(bool bUtc)
{
    // Julian day 0 was a Monday, hence the 1: day 2,451,545 gives 2,451,546 % 7 = 6, a Saturday.
    return (DayOf(CTime(true).GetMoment(bUtc)) + 1) % 7;
}

JxResult CTime::SetSystemTime(const CTime& rTime)
{
    SetNow(rTime.m_nMoment);
    ms_bSystemTimeSet.store(true, std::memory_order_release);
    return resS_OK;
}

JxResult CTime::SetSystemTime()
{
    timeval stNow;
    gettimeofday(&stNow, nullptr);
    SetNow(MomentOf(uJULIAN_DAY_OF_1970) + stNow.tv_sec * int64_t{1000});
    ms_bSystemTimeSet.store(true, std::memory_order_release);
    return resS_OK;
}

CTimeZone CTime::GetZoneOfSystem()
{
    // The copy is made before the lock ends, so callers can convert with it while another thread
    // sets a new zone.
    CMutexLock lock(ms_mutexZone);
    return SystemZone();
}

bool CTime::SetSystemTimeZone(const char* pszTimeZone)
{
    CMutexLock lock(ms_mutexZone);
    return JxSucceeded(SystemZone().SetTimeZone(pszTimeZone));
}

CString CTime::GetSystemTimeZone()
{
    return GetZoneOfSystem().GetText();
}

uint32_t CTime::GetJulianDate(int nYear, int nMonth, int nDay)
{
    // The year begins in March, so that a leap day is its last one.
    if (nMonth <= 2)
    {
        --nYear;
        nMonth += 12;
    }
    // The term with 153 counts the days from 1 March to the first of the month: 0 for March, 31
    // for April, 61 for May. Dividing by 4 after the multiplication brings in the leap days. 1
    // January 2000 is month 13 of 1999: 1 + 306 + 693,960 + 36,159 + 1,721,119 = 2,451,545.
    return static_cast<uint32_t>(nDay + (153 * nMonth - 457) / 5 + 146097 * (nYear / 100) / 4 +
                                 1461 * (nYear % 100) / 4 + 1721119);
}

void CTime::GetGregorianDate(uint32_t uJulianDay, uint16_t* puYear, uint16_t* puMonth, uint16_t* puDay)
{
    constexpr int64_t nDAYS_PER_4_CENTURIES = 146097;
    constexpr int64_t nDAYS_PER_4_YEARS = 1461;
    // Undoes GetJulianDate, counting in quarter days. Day 2,451,545 gives 2,921,703: century 19,
    // day 36,465 in it, year 99, day 306 of that year and month 10, which is January 2000.
    const int64_t nDays = 4 * int64_t{uJulianDay} - 6884477;
    const int64_t nCentury = nDays / nDAYS_PER_4_CENTURIES;
    const int64_t nDayOfCentury = nDays % nDAYS_PER_4_CENTURIES / 4;
    const int64_t nYearOfCentury = (4 * nDayOfCentury + 3) / nDAYS_PER_4_YEARS;
    const int64_t nDayOfYear = (4 * nDayOfCentury + 3) % nDAYS_PER_4_YEARS / 4;
    const int64_t nMonth = (5 * nDayOfYear + 2) / 153; // 0: March.
    const bool bNextYear = nMonth >= 10;
    if (puYear != nullptr)
    {
        *puYear = static_cast<uint16_t>(100 * nCentury + nYearOfCentury + bNextYear);
    }
    if (puMonth != nullptr)
    {
        *puMonth = static_cast<uint16_t>(bNextYear ? nMonth - 9 : nMonth + 3);
    }
    if (puDay != nullptr)
    {
        *puDay = static_cast<uint16_t>((5 * nDayOfYear + 2) % 153 / 5 + 1);
    }
}

JxResult InitializeCTime()
{
    // SetNow leaves the flag alone, so the clock runs but does not count as set, as it would after
    // SetSystemTime.
    CTime::SetNow(MomentOf(uJULIAN_DAY_OF_2000));
    CTime::ms_bSystemTimeSet.store(false, std::memory_order_release);
    CTime::SetSystemTimeZone("EST5EDT4,M3.2.0/02:00:00,M11.1.0/02:00:00");
    return resS_OK;
}

JxResult InitializeJxTraceTime()
{
    JxTraceSetTimeFormatHandler([](char* pszBuffer, size_t uRoom) {
        constexpr const char* apszMONTHS[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                              "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
        uint16_t uYear;
        uint16_t uMonth;
        uint16_t uDay;
        uint16_t uHour;
        uint16_t uMinute;
        uint16_t uSecond;
        uint16_t uMillisecond;
        CTime::GetTimeFromSystem(uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond);
        char szTime[sizeof "Jan  5 13:04:09 "];
        const int nSize = std::snprintf(szTime, sizeof szTime, "%s %2u %02u:%02u:%02u ", apszMONTHS[uMonth - 1], uDay,
                                        uHour, uMinute, uSecond);
        // Text beyond the room is cut off. The terminator is not copied, so the receiver has to go
        // by the returned size.
        const size_t uSize = std::min<size_t>(nSize, uRoom);
        std::memcpy(pszBuffer, szTime, uSize);
        return uSize;
    });
    return resS_OK;
}

} // namespace JxTech
