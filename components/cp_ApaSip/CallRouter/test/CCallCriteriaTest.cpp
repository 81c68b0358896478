/*
 * Checks how an expression is accepted or refused, and how a call or a moment in time is compared
 * with it. Most tests walk a table and build a new call and a new criteria object for each row, so
 * no row leans on a former one. The calendar test does the opposite: it keeps one criteria and one
 * call, rewrites date and time hour by hour and compares the outcome with the C library's local
 * time.
 */
#include "CallRouter/CCallCriteria.h"

#include "Time/CTime.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

TEST(CCallCriteria, MatchesFromTheFirstCharacter)
{
    // A match is tied to the first character but not to the last: "12" takes "1234" and leaves
    // "312", and a "$" asks for the end as well. The tie holds for both alternatives of "911|112",
    // which is why "5551121234" fails although it contains 112.
    const struct
    {
        const char* pszExpression;
        const char* pszNumber; // Null: none.
        bool bMatch;
    } astCASES[] = {
        {"12", "1234", true},
        {"12$", "1234", false},
        {"12", "312", false},
        {"911|112", "112", true},
        {"911|112", "5551121234", false},
        {"ann", "ANNa", true},
        {"", "", true},
        {"", nullptr, false},
        {"<UNDEFINED>", nullptr, true},
        {"<undefined>", "", false},
        {"<default>", nullptr, true},
        {"<default>", "7", true},
    };
    for (const auto& rstCase : astCASES)
    {
        CCall call;
        // A number that was never set differs from an empty one: "" fits an empty number but not a
        // missing one, "<undefined>" the reverse, and "<default>" fits with or without a number.
        if (rstCase.pszNumber != nullptr)
        {
            call.GetDstCallPeer()->GetProperties().SetPropertyStr(uCP_E164, rstCase.pszNumber);
        }
        CCallCriteria criteria;
        ASSERT_TRUE(criteria.SetExpression(uCP_E164, rstCase.pszExpression));
        EXPECT_EQ(criteria.IsMatch(call, uCP_E164, eDIRECTION_CALLED, ePACKAGE_CALL_ROUTER, nullptr), rstCase.bMatch)
            << rstCase.pszExpression;
    }
}

TEST(CCallCriteria, GoesByTheBeginningOfATextThatIsTooLongToBeSearched)
{
    const CString strLongest(std::string(CRegex::uMAX_TEXT, '1'));
    const CString strLonger(std::string(strLongest.View()) + '7');
    EXPECT_TRUE(CRegex("^1*$").Match(strLongest));
    // Needs a 1 with 200 digits after it, so a text over the limit is still searched in its first
    // part.
    EXPECT_TRUE(CRegex("^.*1[0-9]{200}").Match(strLonger));
    // The 7 is the one character beyond the limit and is not seen.
    EXPECT_FALSE(CRegex("^.*7").Match(strLonger));
    // What is seen consists of ones alone, yet "$" fails: the place of the cut does not count as
    // the end of the text.
    EXPECT_FALSE(CRegex("^1*$").Match(strLonger));
}

TEST(CCallCriteria, GivesThePartsOfTheSideThatMatched)
{
    CCall call;
    call.GetSrcCallPeer()->GetProperties().SetPropertyStr(uCP_E164, "555");
    call.GetDstCallPeer()->GetProperties().SetPropertyStr(uCP_E164, "9123x");
    CCallCriteria criteria;
    criteria.SetExpression(uCP_E164, "9(0)?([0-9]*)");
    EXPECT_FALSE(criteria.SetExpression(uCP_E164, "(")) << "and the former one stays";

    CCallCriteria::CSubMatches parts;
    EXPECT_FALSE(criteria.IsMatch(call, uCP_E164, eDIRECTION_CALLING, ePACKAGE_CALL_ROUTER, &parts));
    EXPECT_TRUE(criteria.IsMatch(call, uCP_E164, eDIRECTION_BOTH, ePACKAGE_CALL_ROUTER, &parts));
    // Place 0 holds the whole match without the "x", place 1 is empty because the optional (0)
    // took no part, place 2 holds "123". Unused places are empty, ten in all.
    EXPECT_EQ(parts, (CCallCriteria::CSubMatches{"9123", "", "123", "", "", "", "", "", "", ""}));
}

TEST(CCallCriteria, KnowsWhatMakesSense)
{
    // Nine groups pass and a tenth is refused, which agrees with the ten places of the parts, the
    // first being the whole match. Nested repeats multiply: three times {99} would make 970299
    // copies. The row with "[[:digit:])]" has a ")" inside brackets, which must not be taken for
    // the end of a group.
    const struct
    {
        unsigned uType;
        const char* pszText;
        bool bValid;
    } astCASES[] = {
        {uCP_E164, "^1", false},
        {uCP_E164, "[1", false},
        {uCP_E164, "(1)(2)(3)(4)(5)(6)(7)(8)(9)", true},
        {uCP_E164, "(1)(2)(3)(4)(5)(6)(7)(8)(9)(0)", false},
        {uCP_E164, "([0-9]{3,15}|[(]?1{99}){2}[+]+", true},
        {uCP_E164, "((1{99}){99}){99}", false}, // Would take all the memory there is.
        {uCP_E164, "[[:digit:])]((1{99}){99}){99}", false},
        {uCP_TON, "National", true},
        {uCP_TON, "nat.*", false},
        {uCP_TON, "<undefined>", true},
        {uCP_TIME, "", false},
        {uCP_TIME, " MON , TUE / 08:00:00 - 17:00:00 || 24.12.2009 |", true},
        {uCP_TIME, "MON|mon", false},
        {uCP_TIME, "MON,XYZ", false},
        {uCP_TIME, "MON/08:00:00-24:00:00", false},
        {uCP_TIME, "10:00:00-09:00:00", false},
        {uCP_TIME, "10:00:00", false},
        {uCP_TIME, "01.01.2009/10:00:00", false},
        {uCP_TIME, "01.01.2009/10:00:00-02.01.2009", false},
        {uCP_TIME, "10:00:00-02.01.2009/11:00:00", false},
        {uCP_TIME, "02.01.2009-01.01.2009", false},
        {uCP_TIME, "01.01.1999", false},
        {uCP_TIME, "31.02.2009", true},
        {uCP_TIME, "65537.01.2009", true},
        {uCP_TIME, "99999999999999999999999.01.2009", false},
    };
    // In the rows for time, a range may not run backwards, and a date with a time at one end needs
    // the same at the other. Days are not checked against the month, so 31.02.2009 passes.
    for (const auto& rstCase : astCASES)
    {
        EXPECT_EQ(CCallCriteria::IsValidCriteria(rstCase.uType, rstCase.pszText), rstCase.bValid) << rstCase.pszText;
    }
}

TEST(CTimePeriodCriteria, IncludesBothEnds)
{
    using SMoment = CTimePeriodCriteria::SMoment;
    const struct
    {
        const char* pszPeriod;
        // A date with a range of hours applies those hours to that date, so 9:00 on the next day
        // is outside. With a date and a time at both ends it is one unbroken period, and noon on
        // the 25th is inside.
        SMoment stBefore, stFirst, stLast, stAfter;
    } astCASES[] = {
        {"24.12.2009",
         {{2009, 12, 23}, {23, 59, 59}},
         {{2009, 12, 24}, {0, 0, 0}},
         {{2009, 12, 24}, {23, 59, 59}},
         {{2009, 12, 25}, {0, 0, 0}}},
        {"31.12.2009-02.01.2010",
         {{2009, 12, 30}, {23, 59, 59}},
         {{2009, 12, 31}, {0, 0, 0}},
         {{2010, 1, 2}, {23, 59, 59}},
         {{2010, 1, 3}, {0, 0, 0}}},
        {"24.12.2009/08:00:00-12:00:00",
         {{2009, 12, 24}, {7, 59, 59}},
         {{2009, 12, 24}, {8, 0, 0}},
         {{2009, 12, 24}, {12, 0, 0}},
         {{2009, 12, 25}, {9, 0, 0}}},
        {"24.12.2009/18:00:00-27.12.2009/06:00:00",
         {{2009, 12, 24}, {17, 0, 0}},
         {{2009, 12, 25}, {12, 0, 0}},
         {{2009, 12, 27}, {6, 0, 0}},
         {{2009, 12, 27}, {6, 0, 1}}},
        {"10:00:00-10:00:00",
         {{2009, 1, 1}, {9, 59, 59}},
         {{2009, 1, 1}, {10, 0, 0}},
         {{2030, 6, 7}, {10, 0, 0}},
         {{2030, 6, 7}, {10, 0, 1}}},
        {"THU",
         {{2009, 12, 23}, {23, 59, 59}},
         {{2009, 12, 24}, {0, 0, 0}},
         {{2009, 12, 31}, {23, 59, 59}},
         {{2010, 1, 1}, {0, 0, 0}}},
    };
    for (const auto& rstCase : astCASES)
    {
        const CTimePeriodCriteria period(rstCase.pszPeriod);
        EXPECT_TRUE(!period.IsMatch(rstCase.stBefore) && period.IsMatch(rstCase.stFirst) &&
                    period.IsMatch(rstCase.stLast) && !period.IsMatch(rstCase.stAfter))
            << rstCase.pszPeriod;
    }
}

TEST(CCallCriteria, AgreesWithTheSystemsCalendarForEveryHourOfAYear)
{
    constexpr time_t nJANUARY_2024 = 1704067200;
    constexpr int nJULIAN_1970 = 2440588;
    CCallCriteria criteria;
    ASSERT_TRUE(criteria.SetExpression(uCP_TIME, "MON,TUE/08:00:00-17:59:59"));
    CCall call;
    // The call has no date or time yet, and then no period fits.
    EXPECT_FALSE(criteria.IsMatch(call, uCP_TIME, eDIRECTION_CALLING, ePACKAGE_CALL_ROUTER, nullptr));

    const CString strFormerZone = CTime::GetSystemTimeZone();
    for (const char* pszZone :
         {"EST5EDT4,M3.2.0/02:00:00,M11.1.0/02:00:00", "NZST-12NZDT-13,M9.5.0/02:00:00,M4.1.0/03:00:00", "IST-5:30"})
    {
        ASSERT_TRUE(CTime::SetSystemTimeZone(pszZone));
        // The criteria goes by the zone given to CTime and localtime_r by TZ, so both must be set
        // alike.
        setenv("TZ", pszZone, 1);
        tzset();
        // 2024 is a leap year, hence 366 days, or 8784 hours for each zone.
        for (time_t nNow = nJANUARY_2024; nNow < nJANUARY_2024 + 366 * 86400; nNow += 3600)
        {
            // Date and time go into the call in UTC, as a Julian day and as milliseconds since
            // midnight.
            call.GetSrcCallPeer()->GetProperties().SetPropertyInt(uCP_DATE, nJULIAN_1970 + nNow / 86400);
            call.GetSrcCallPeer()->GetProperties().SetPropertyInt(uCP_TIME, nNow % 86400 * 1000);
            std::tm stLocal;
            localtime_r(&nNow, &stLocal);
            const bool bOpen =
                (stLocal.tm_wday == 1 || stLocal.tm_wday == 2) && stLocal.tm_hour >= 8 && stLocal.tm_hour < 18;
            ASSERT_EQ(criteria.IsMatch(call, uCP_TIME, eDIRECTION_CALLING, ePACKAGE_CALL_ROUTER, nullptr), bOpen)
                << pszZone << ' ' << nNow;
        }
    }
    unsetenv("TZ");
    CTime::SetSystemTimeZone(strFormerZone.CStr());
}

} // namespace

} // namespace JxTech
