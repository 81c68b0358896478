#pragma once

#include "Time/CTimeZone.h"

#include <atomic>
#include <ctime>

namespace JxTech
{

// A date and time, in UTC or in a time zone, and the system's clock that tells it.
//
// The clock is the process's own. It begins at 1 January 2000 and counts as not set until somebody sets it;
// changes of the operating system's clock do not move it. The functions of the clock are for any thread.
//
// With bUtc false, the others read and write the time in the object's zone. Who reads is told whether the time
// was ever set. Fields are not checked: a 32nd of January is the 1st of February.
class CTime
{
public:
    static constexpr uint32_t uMS_PER_DAY = 86'400'000;

    // In the system's time zone. With bPin it takes the time of the clock, else it is not set.
    explicit CTime(bool bPin);
    // The copy shows UTC.
    CTime(const CTime& rFrom) : m_nMoment(rFrom.m_nMoment), m_bSet(rFrom.m_bSet) {}
    CTime& operator=(const CTime& rFrom) = default;

    void PinTime();
    bool IsSet() const { return m_bSet; }

    bool GetDate(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, bool bUtc) const;
    bool GetTime(uint16_t& ruHour, uint16_t& ruMinute, uint16_t& ruSecond, uint16_t& ruMillisecond, bool bUtc) const;
    bool GetDateAndTime(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, uint16_t& ruHour, uint16_t& ruMinute,
                        uint16_t& ruSecond, uint16_t& ruMillisecond, bool bUtc) const;
    bool GetJulianDateAndTime(uint32_t& ruJulianDay, uint32_t& ruMilliseconds, bool bUtc) const;
    // As one number, to compare and to count with: the milliseconds since 00:00 of Julian day 0.
    int64_t GetMoment(bool bUtc) const { return bUtc ? m_nMoment : m_zone.ConvertFromUTCToLocale(m_nMoment); }

    // These two keep the time of the day, and the day.
    void SetDate(uint16_t uYear, uint16_t uMonth, uint16_t uDay, bool bUtc);
    void SetTime(uint16_t uHour, uint16_t uMinute, uint16_t uSecond, uint16_t uMillisecond, bool bUtc);
    void SetDateAndTime(uint16_t uYear, uint16_t uMonth, uint16_t uDay, uint16_t uHour, uint16_t uMinute,
                        uint16_t uSecond, uint16_t uMillisecond, bool bUtc);
    void SetJulianDateAndTime(uint32_t uJulianDay, uint32_t uMilliseconds, bool bUtc);
    void SetMoment(int64_t nMoment, bool bUtc);

    bool IsLeapYear(bool bUtc) const;

    bool SetTimeZone(const char* pszTimeZone) { return JxSucceeded(m_zone.SetTimeZone(pszTimeZone)); }
    // Now, whatever the time of the object.
    bool IsDayLightSavingInEffect() const;

    // The system's clock.
    static JxResult GetTimeFromSystem(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, uint16_t& ruHour,
                                      uint16_t& ruMinute, uint16_t& ruSecond, uint16_t& ruMillisecond);
    static JxResult GetTimeFromSystem(CTime& rTime);
    static bool GetTmFromSystem(std::tm* pstTm);
    static unsigned GetDayOfWeek(bool bUtc); // 0: Sunday.
    static JxResult SetSystemTime(const CTime& rTime);
    static JxResult SetSystemTime(); // To the time of the operating system.
    static bool SetSystemTimeZone(const char* pszTimeZone);
    static CString GetSystemTimeZone();

    // The Gregorian calendar. 1 January 2000 is Julian day 2451545. Null: not wanted.
    static uint32_t GetJulianDate(int nYear, int nMonth, int nDay);
    static void GetGregorianDate(uint32_t uJulianDay, uint16_t* puYear, uint16_t* puMonth, uint16_t* puDay);
    static bool IsLeapYear(int nYear) { return nYear % 4 == 0 && (nYear % 100 != 0 || nYear % 400 == 0); }

private:
    friend JxResult InitializeCTime();

    CTime() = default; // In UTC.

    static CTimeZone GetZoneOfSystem();
    static int64_t Now();
    static void SetNow(int64_t nMoment);

    // What the clock is ahead of the up-time.
    static inline std::atomic<int64_t> ms_nAheadMs{0};
    static inline std::atomic<bool> ms_bSystemTimeSet{false};

    CTimeZone m_zone;
    int64_t m_nMoment = 0; // In UTC.
    bool m_bSet = false;
};

JxResult InitializeCTime();

// Lets trace lines show the date and time.
JxResult InitializeJxTraceTime();

} // namespace JxTech
