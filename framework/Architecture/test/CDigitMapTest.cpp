#include "Architecture/CDigitMap.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

using namespace JxTech;

TEST(CDigitMap, TellsWhetherTheDigitsAreANumber)
{
    constexpr unsigned uNONE = CDigitMap::uNO_PATTERN;
    constexpr const char* pszRESIDENTIAL = "(0T|00T|[1-7]xxx|8xxxxxxx|#xxxxxxx|*xx|91xxxxxxxxxx|9011x.T)";
    struct SCase
    {
        const char* pszMap;
        const char* pszDigits;
        EDigitMapResult eResult;
        unsigned uIndex;
    };
    constexpr SCase astCASES[] = {
        {"911", "", eDIGIT_MAP_UNDER_QUALIFIED, uNONE},
        {"911", "91", eDIGIT_MAP_UNDER_QUALIFIED, uNONE},
        {"911", "911", eDIGIT_MAP_QUALIFIED, 0},
        {"911", "9111", eDIGIT_MAP_OVER_QUALIFIED, uNONE},
        {"911", "9x1", eDIGIT_MAP_OVER_QUALIFIED, uNONE},
        {"x", "x", eDIGIT_MAP_OVER_QUALIFIED, uNONE},
        {"(911|9x.)", "911", eDIGIT_MAP_QUALIFIED, 0},
        {"(911|9x.)", "912", eDIGIT_MAP_QUALIFIED, 1},
        {"(9xx|911)", "91", eDIGIT_MAP_UNDER_QUALIFIED, uNONE},
        {"x.", "", eDIGIT_MAP_UNDER_QUALIFIED, uNONE},
        {"x.1", "51", eDIGIT_MAP_UNDER_QUALIFIED, uNONE},
        {"x.T", "123", eDIGIT_MAP_UNDER_QUALIFIED, uNONE},
        {"x.T", "123T", eDIGIT_MAP_QUALIFIED, 0},
        {"X.t", "123t", eDIGIT_MAP_QUALIFIED, 0},
        {"[2-4a*].#", "234A*#", eDIGIT_MAP_QUALIFIED, 0},
        {"[2-4a*]", "5", eDIGIT_MAP_OVER_QUALIFIED, uNONE},
        {"[5-2]", "5", eDIGIT_MAP_OVER_QUALIFIED, uNONE},
        {"[5-2]", "2", eDIGIT_MAP_QUALIFIED, 0},
        {pszRESIDENTIAL, "0", eDIGIT_MAP_UNDER_QUALIFIED, uNONE},
        {pszRESIDENTIAL, "0T", eDIGIT_MAP_QUALIFIED, 0},
        {pszRESIDENTIAL, "1234", eDIGIT_MAP_QUALIFIED, 2},
        {pszRESIDENTIAL, "9011441T", eDIGIT_MAP_QUALIFIED, 7},
        {pszRESIDENTIAL, "95", eDIGIT_MAP_OVER_QUALIFIED, uNONE},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(std::string(rstCase.pszMap) + " " + rstCase.pszDigits);
        CDigitMap map;
        ASSERT_TRUE(map.Set(rstCase.pszMap));
        unsigned uIndex = 0;
        EXPECT_EQ(map.Apply(rstCase.pszDigits, uIndex), rstCase.eResult);
        EXPECT_EQ(uIndex, rstCase.uIndex);
    }
}

TEST(CDigitMap, AcceptsOnlyDigitMaps)
{
    const std::string strLongest(511, '1');
    const std::string strTooLong(512, '1');
    const struct
    {
        const char* pszMap;
        bool bAccepted;
    } astCASES[] = {
        {"(911 |912)", true},
        {" \t911", true},
        {"911 \r\n", true},
        {"(911)\r\n", true},
        {"1 [2-3]", true},
        {"[1].2", true},
        {strLongest.c_str(), true},
        {strTooLong.c_str(), false},
        {"", false},
        {"911|912", false},
        {"(911", false},
        {"( 911)", false},
        {"(911| 912)", false},
        {"()", false},
        {"(911) ", false},
        {"911 x", false},
        {"911\n\n", false},
        {".1", false},
        {"1..2", false},
        {"1 .", false},
        {"[]1", false},
        {"[1-]", false},
        {"[a-c]", false},
        {"[1-3-5]", false},
        {"[x]", false},
        {"[1.]", false},
        {"[1", false},
        {"[1-", false},
        {"9E1", false},
    };
    for (const auto& rstCase : astCASES)
    {
        CDigitMap map;
        EXPECT_EQ(map.Set(rstCase.pszMap), rstCase.bAccepted) << rstCase.pszMap;
    }
}

TEST(CDigitMap, AnythingMayBeSetAndApplied)
{
    static constexpr char acCHARACTERS[] = "([])|.-019xXaDtT*# \r\n?";
    std::mt19937 random(1);
    for (unsigned u = 0; u < 20000; ++u)
    {
        std::string strMap;
        for (unsigned uLength = random() % 12; uLength != 0; --uLength)
        {
            strMap += acCHARACTERS[random() % (sizeof(acCHARACTERS) - 1)];
        }
        CDigitMap map;
        const bool bAccepted = map.Set(strMap.c_str());
        unsigned uIndex = 0;
        EXPECT_TRUE(map.Apply("", uIndex) == eDIGIT_MAP_UNDER_QUALIFIED || !bAccepted) << strMap;
        map.Apply("0199*T", uIndex);
    }
}
