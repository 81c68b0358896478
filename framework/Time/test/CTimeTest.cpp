/*
 * Tests the calendar and clock, the zone rules, and the time stamp of trace lines. Small helpers
 * turn a moment into fixed-width text, so most checks compare strings, while the day and zone
 * tests run the code beside the C library over long ranges. The clock and the default zone are
 * shared by the process, not by a test. The fixture therefore calls InitializeCTime ahead of each
 * test, and the zone test takes its TZ setting out of the environment again.
 */
#include "Time/CTime.h"

#include "Basic/JxTrace.h"
#include "Kernel/CTimer.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <string>

using namespace JxTech;

namespace
{

struct SFields
{
    uint16_t uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond;

    // Fixed-width fields padded with zeros, largest unit first: comparing two of these texts as
    // strings also orders them in time. The clock test relies on that.
    std::string Text() const
    {
        char sz[64];
        std::snprintf(sz, sizeof sz, "%04u-%02u-%02u %02u:%02u:%02u.%03u", uYear, uMonth, uDay, uHour, uMinute, uSecond,
                      uMillisecond);
        return sz;
    }
};

// With bUtc false the text is in the zone that rTime itself carries.
std::string TextOf(const CTime& rTime, bool bUtc)
{
    SFields st;
    rTime.GetDateAndTime(st.uYear, st.uMonth, st.uDay, st.uHour, st.uMinute, st.uSecond, st.uMillisecond, bUtc);
    return st.Text();
}

std::string Now()
{
    SFields st;
    EXPECT_EQ(resS_OK, CTime::GetTimeFromSystem(st.uYear, st.uMonth, st.uDay, st.uHour, st.uMinute, st.uSecond,
                                                st.uMillisecond));
    return st.Text();
}

// Day 2440588 starts at 1970-01-01 00:00 UTC. It turns Julian days into the seconds of time_t and
// back: 2451545 - 2440588 = 10957 days lead to 2000-01-01.
constexpr uint32_t uJULIAN_DAY_OF_1970 = 2440588;

// Splits the seconds into whole days and the milliseconds of the day. 90061 gives day 2440589 and
// 3661 * 1000 = 3661000 ms, which is 01:01:01 on 2 January 1970. nSeconds must not be negative, as
// the remainder would be negative too.
CTime TimeAt(time_t nSeconds)
{
    CTime time(false);
    time.SetJulianDateAndTime(uJULIAN_DAY_OF_1970 + nSeconds / 86400, nSeconds % 86400 * 1000, true);
    return time;
}

class CTimeTest : public testing::Test
{
protected:
    CTimeTest() { InitializeCTime(); }
};

TEST_F(CTimeTest, CountsTheDaysOfTheCalendar)
{
    EXPECT_EQ(2451545u, CTime::GetJulianDate(2000, 1, 1));
    // From 1583, the first full year of the Gregorian calendar, to the last day of 2500. Each day
    // goes from number to date and back, and gmtime_r gives a second opinion on the date.
    for (uint32_t uDay = CTime::GetJulianDate(1583, 1, 1); uDay < CTime::GetJulianDate(2501, 1, 1); ++uDay)
    {
        uint16_t uYear;
        uint16_t uMonth;
        uint16_t uDayOfMonth;
        CTime::GetGregorianDate(uDay, &uYear, &uMonth, &uDayOfMonth);
        ASSERT_EQ(uDay, CTime::GetJulianDate(uYear, uMonth, uDayOfMonth));
        // The cast comes before the subtraction, because days before 1970 must give negative
        // seconds and an unsigned difference would wrap.
        const time_t nSeconds = (static_cast<time_t>(uDay) - uJULIAN_DAY_OF_1970) * 86400;
        std::tm stTm;
        gmtime_r(&nSeconds, &stTm);
        ASSERT_EQ(stTm.tm_year + 1900, uYear);
        ASSERT_EQ(stTm.tm_mon + 1, uMonth);
        ASSERT_EQ(stTm.tm_mday, uDayOfMonth);
        // From 28 February to 1 March is 2 days in a leap year and 1 in others.
        ASSERT_EQ(CTime::IsLeapYear(uYear),
                  CTime::GetJulianDate(uYear, 3, 1) - CTime::GetJulianDate(uYear, 2, 28) == 2);
    }
}

TEST_F(CTimeTest, ClockRunsFromTheYear2000UntilItIsSet)
{
    // The 18 characters end before the last digit of the seconds, so the test may reach this line
    // up to ten seconds after the clock began.
    EXPECT_EQ("2000-01-01 00:00:0", Now().substr(0, 18));
    EXPECT_EQ(6u, CTime::GetDayOfWeek(true));  // Saturday,
    EXPECT_EQ(5u, CTime::GetDayOfWeek(false)); // and still Friday in New York.
    uint32_t uDay;
    uint32_t uMilliseconds;
    // The result tells whether the clock has been set: false here, true after SetSystemTime below.
    EXPECT_FALSE(CTime(true).GetJulianDateAndTime(uDay, uMilliseconds, true));

    CTime time(false);
    time.SetDateAndTime(2012, 6, 1, 12, 0, 0, 0, true);
    EXPECT_EQ(resS_OK, CTime::SetSystemTime(time));
    // Read after the clock was set, so the few moments between the two calls are not in uPassedMs.
    // The upper bound allows 1 ms for them.
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    CTimer::ms_semWait.Wait(30);
    EXPECT_TRUE(CTime(true).GetJulianDateAndTime(uDay, uMilliseconds, true));
    const uint64_t uPassedMs = CTimer::GetSystemUpTimeMs() - uStartMs;
    // Noon is 12 * 3600 * 1000 = 43'200'000 ms into the day, and the wait adds at least 30.
    EXPECT_GE(uMilliseconds, 43'200'000u + 30);
    EXPECT_LE(uMilliseconds, 43'200'000u + uPassedMs + 1);
    EXPECT_EQ(CTime::GetJulianDate(2012, 6, 1), uDay);

    std::tm stTm;
    EXPECT_TRUE(CTime::GetTmFromSystem(&stTm));
    // A tm counts years from 1900, weekdays from Sunday as 0 and days of the year from 0. Ahead of
    // 1 June 2012 lie 31 + 29 + 31 + 30 + 31 = 152 days.
    EXPECT_EQ(112, stTm.tm_year);
    EXPECT_EQ(5, stTm.tm_wday);
    EXPECT_EQ(152, stTm.tm_yday);

    // Without an argument the clock is taken from the host, hence the comparison with std::time.
    // Two seconds either way cover the cut to whole seconds and the time between the calls.
    EXPECT_EQ(resS_OK, CTime::SetSystemTime());
    const time_t nNow = std::time(nullptr);
    CTime::GetTimeFromSystem(time);
    const std::string strNow = TextOf(time, true);
    EXPECT_GE(strNow, TextOf(TimeAt(nNow - 2), true));
    EXPECT_LE(strNow, TextOf(TimeAt(nNow + 2), true));
}

TEST_F(CTimeTest, ReplacesTheDateOrTheTimeInItsZone)
{
    CTime time(false);
    // In this notation the sign is that of POSIX: PKT-5 is five hours ahead of UTC, so 19:00 UTC
    // is midnight of the next day.
    EXPECT_TRUE(time.SetTimeZone("PKT-5"));
    time.SetDateAndTime(2012, 2, 28, 19, 0, 0, 0, true);
    EXPECT_EQ("2012-02-29 00:00:00.000", TextOf(time, false));
    // Replaces the local time and keeps the local date, 29 February. 01:02 there is 20:02 UTC on
    // the 28th.
    time.SetTime(1, 2, 3, 4, false);
    EXPECT_EQ("2012-02-28 20:02:03.004", TextOf(time, true));
    // The local time stays at 01:02:03.004, which puts the UTC date in the year before. The two
    // leap year checks below therefore see 2012 and 2013.
    time.SetDate(2013, 1, 1, false);
    EXPECT_EQ("2012-12-31 20:02:03.004", TextOf(time, true));
    EXPECT_TRUE(time.IsLeapYear(true));
    EXPECT_FALSE(time.IsLeapYear(false));
    // The zone does not go with the copy: in PKT-5 its local text would be 2013-01-01
    // 01:02:03.004.
    EXPECT_EQ(TextOf(time, true), TextOf(CTime(time), false));
}

TEST_F(CTimeTest, ZoneAgreesWithTheCLibrary)
{
    // Covers whole and broken offsets, summer times that span the new year, a shift of half an
    // hour and quoted names. Jn counts from 1 and leaves out 29 February, while a plain n counts
    // from 0 and includes it.
    constexpr const char* apszZONES[] = {
        "UTC0",
        "EST5EDT4,M3.2.0/02:00:00,M11.1.0/02:00:00",
        "CET-1CEST,M3.5.0,M10.5.0/3",
        "NST3:30NDT,M3.2.0/0:01,M11.1.0/0:01",
        "ABC-5:45:30",
        "AEST-10AEDT,M10.1.0,M4.1.0/3",
        "LHST-10:30LHDT-11,M10.1.0,M4.1.0",
        "NZST-12NZDT,M9.5.0,M4.1.0/3",
        "CLT4CLST,M10.2.6/0:30:15,M3.2.6/22",
        "JJJ3KKK,J60/1,J300/5",
        "JJJ-3KKK,J59/23:59:59,J365",
        "DDD+3EEE,59/1:30,299",
        "DDD-9EEE-11,300,60/0",
        "<+03>-3",
        "<+1030>-10:30<+11>-11,M10.1.0,M4.1.0",
    };
    const time_t nFirst = time_t{CTime::GetJulianDate(2023, 1, 1) - uJULIAN_DAY_OF_1970} * 86400;
    for (const char* pszZone : apszZONES)
    {
        SCOPED_TRACE(pszZone);
        CTimeZone zone;
        ASSERT_EQ(resS_OK, zone.SetTimeZone(pszZone));
        setenv("TZ", pszZone, 1);
        // localtime_r need not look at TZ by itself, so the new value is loaded here.
        tzset();
        const auto getOffset = [](time_t nSeconds) {
            std::tm stTm;
            localtime_r(&nSeconds, &stTm);
            return stTm.tm_gmtoff;
        };
        const auto compare = [&](time_t nSeconds) {
            // The zone counts milliseconds from Julian day 0, the C library seconds from 1970.
            const int64_t nMoment = (nSeconds + int64_t{uJULIAN_DAY_OF_1970} * 86400) * 1000;
            ASSERT_EQ(getOffset(nSeconds), (zone.ConvertFromUTCToLocale(nMoment) - nMoment) / 1000) << nSeconds;
        };
        unsigned uChanges = 0;
        // 2023 and 2024, a common and a leap year, so that the rules by day number are tried with
        // and without 29 February.
        for (time_t nHour = nFirst; nHour < nFirst + (365 + 366) * 86400; nHour += 3600)
        {
            compare(nHour);
            if (getOffset(nHour) != getOffset(nHour + 3600))
            {
                time_t nBefore = nHour;
                // Halving steps find the last second that still has the old offset. For a change
                // 1800 s into the hour the steps 1024, 512, 256, 4, 2 and 1 are taken and end at
                // 1799. Steps may reach beyond the hour, which does no harm as the next change is
                // far away.
                for (time_t nStep = 2048; nStep > 0; nStep /= 2)
                {
                    nBefore += getOffset(nBefore + nStep) == getOffset(nHour) ? nStep : 0;
                }
                compare(nBefore);
                compare(nBefore + 1);
                ++uChanges;
            }
        }
        // A text with rules has a comma and changes twice in each of the two years.
        EXPECT_EQ(std::string(pszZone).find(',') == std::string::npos ? 0u : 4u, uChanges);
    }
    unsetenv("TZ");
    tzset();
}

TEST_F(CTimeTest, LocalTimesGoBackToUtc)
{
    CTime time(false);
    // In New York 02:00 to 03:00 is left out on this day. The last moment before the gap is at
    // UTC-5, the first one after it at UTC-4, and they are 1 ms apart in UTC.
    time.SetDateAndTime(2012, 3, 11, 1, 59, 59, 999, false);
    EXPECT_EQ("2012-03-11 06:59:59.999", TextOf(time, true));
    time.SetDateAndTime(2012, 3, 11, 3, 0, 0, 0, false);
    EXPECT_EQ("2012-03-11 07:00:00.000", TextOf(time, true));
    time.SetDateAndTime(2012, 11, 4, 1, 59, 59, 999, false); // There are two of them.
    EXPECT_EQ("2012-11-04 05:59:59.999", TextOf(time, true));
    time.SetDateAndTime(2012, 11, 4, 2, 0, 0, 0, false);
    EXPECT_EQ("2012-11-04 07:00:00.000", TextOf(time, true));
}

TEST_F(CTimeTest, RefusedZonesChangeNothing)
{
    const CString strDefault = CTime::GetSystemTimeZone();
    // Bad names, signs, separators and ranges. The last one is 2^32 + 5: a 32-bit count that
    // wrapped would take it for EST5.
    for (const char* psz : {"",
                            "EST",
                            "5",
                            "EST5EDT",
                            "ABCDEFGHIJ5",
                            "EST24",
                            "EST5:60",
                            "EST5:",
                            "EST-+5",
                            "<+03-3",
                            "<>3",
                            "EST5EDT4,",
                            "EST5EDT4,M3.2.0",
                            "EST5EDT4,M3.2.0,",
                            "EST5EDT4,M3.2.0,M11.1.0,",
                            "EST5EDT4,M3.2.0,M11.1.0 ",
                            "EST5EDT,M13.1.0,M11.1.0",
                            "EST5EDT,M3.0.0,M11.1.0",
                            "EST5EDT,M3.6.0,M11.1.0",
                            "EST5EDT,M3.1.7,M11.1.0",
                            "EST5EDT,J0,J1",
                            "EST5EDT,J1,366",
                            "EST5EDT,M3.2.0/24,M11.1.0",
                            "EST5EDT,M,M",
                            "EST4294967301"})
    {
        EXPECT_FALSE(CTime::SetSystemTimeZone(psz)) << psz;
        EXPECT_EQ(resFE_INVALID_ARGUMENT, CTimeZone().SetTimeZone(psz));
    }
    EXPECT_FALSE(CTime::SetSystemTimeZone(nullptr));
    EXPECT_TRUE(strDefault == CTime::GetSystemTimeZone());

    CTimeZone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    // Assignment must take over the lack of rules as well. Were CET still in force, the result
    // would be at least an hour.
    zone = CTimeZone();
    EXPECT_EQ(0, zone.ConvertFromUTCToLocale(0));
}

TEST_F(CTimeTest, AZoneConvertsCalendarFieldsAcrossTheNewYear)
{
    const CTimeZone sydney("AEST-10AEDT,M10.1.0,M4.1.0/3");
    const CTimeZone::SFields stUtc{2025, 12, 31, 13, 30, 59, 999};
    const CTimeZone::SFields stLocal{2026, 1, 1, 0, 30, 59, 999};
    // Summer time begins in October and ends in April here, so its period runs across the new
    // year. 13:30 UTC plus 11 hours is 00:30 on 1 January.
    EXPECT_TRUE(sydney.IsDayLightSavingInEffect(stUtc, true));
    EXPECT_EQ(stLocal, sydney.ConvertFromUTCToLocale(stUtc));
    EXPECT_EQ(stUtc, sydney.ConvertFromLocaleToUTC(stLocal));
}

TEST_F(CTimeTest, ShortZonesMeanTheDefaultDays)
{
    // The days that the shorter texts below stand for: the first Sunday of April and the last one
    // of October.
    const CTimeZone full("EST5EDT4,M4.1.0/2,M10.5.0/2");
    for (const char* psz : {"EST5EDT4", "est+5edt,m,m/2", "EST5EDT,M/2,M10.5.0"})
    {
        CTimeZone zone;
        ASSERT_EQ(resS_OK, zone.SetTimeZone(psz)) << psz;
        for (uint32_t uDay = CTime::GetJulianDate(2006, 1, 1); uDay < CTime::GetJulianDate(2007, 1, 1); ++uDay)
        {
            const int64_t nMoment = int64_t{uDay} * CTime::uMS_PER_DAY;
            ASSERT_EQ(full.ConvertFromUTCToLocale(nMoment), zone.ConvertFromUTCToLocale(nMoment)) << psz;
        }
    }
}

TEST_F(CTimeTest, SurvivesAnyZoneText)
{
    // A fixed seed gives the same texts in each run, so a failure can be repeated.
    std::mt19937 random(1);
    constexpr std::string_view CHARACTERS = "EST+-0123456789:,/.JjMm<>";
    CTimeZone zone;
    unsigned uAccepted = 0;
    for (unsigned uRound = 0; uRound < 200'000; ++uRound)
    {
        std::string str = "EST5EDT4,M3.2.0/02:00:00,M11.1.0/02:00:00";
        // Up to three characters change, and about one in eight of them becomes an arbitrary byte.
        // That may be a zero, which ends the text early.
        for (unsigned uChange = random() % 4; uChange > 0; --uChange)
        {
            str[random() % str.size()] =
                random() % 8 == 0 ? static_cast<char>(random()) : CHARACTERS[random() % CHARACTERS.size()];
        }
        uAccepted += JxSucceeded(zone.SetTimeZone(str.c_str()));
        const int64_t nMoment = int64_t{CTime::GetJulianDate(2024, 1 + uRound % 12, 1)} * CTime::uMS_PER_DAY;
        // Checked after a refusal too. An offset has at most 23:59:59, and summer time without an
        // offset of its own adds an hour, so 25 hours is the limit.
        ASSERT_LE(std::abs(zone.ConvertFromUTCToLocale(nMoment) - nMoment), int64_t{25 * 3'600'000});
    }
    // About a quarter of the rounds change nothing, which is near 50'000 texts. More than that
    // means that some changed texts were accepted too.
    EXPECT_GT(uAccepted, 50'000u);
}

TEST_F(CTimeTest, StampsTraceLines)
{
    // Static because the output handler captures nothing, and because it stays set when the test
    // is over.
    static std::string ms_strLine;
    static SJxTraceNode ms_stNode;
    InitializeJxTrace();
    InitializeJxTraceTime();
    JxTraceRegisterNode(&g_stTraceRoot, &ms_stNode, "CTimeTest");
    JxTraceEnableNode("/CTimeTest", false);
    JxTraceEnableNodeLevel("/CTimeTest", uJX_TRACE_ALL_LEVELS, false);
    JxTraceDisableAllFields();
    JxTraceEnableField(eTRACE_FIELD_TIME);
    JxTraceSetOutputHandler([](uint32_t, const void*, const char* pszLine, size_t) { ms_strLine = pszLine; });

    CTime time(false);
    // A day of one digit shows the padding with a blank, and the hour shows that the stamp is in
    // UTC.
    time.SetDateAndTime(2012, 1, 5, 13, 4, 9, 0, true);
    CTime::SetSystemTime(time);
    JxTrace2(nullptr, ms_stNode, "x");
    EXPECT_EQ("Jan  5 13:04:09 |||||||x\n", ms_strLine);
    JxTraceUnregisterNode(&g_stTraceRoot, &ms_stNode);
}

} // namespace
