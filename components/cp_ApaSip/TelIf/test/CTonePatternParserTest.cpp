/*
 * Tests the parser mostly by a round trip: Normalize parses a text, fills the result up, prints it
 * and returns the print, or "refused". Fixed texts cover the form and its limits, and randomly
 * damaged ones check that a printed tone is read back unchanged.
 */
#include "TelIf/CTonePatternParser.h"

#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

// What a text is printed as once it is parsed; "refused" when it is not.
std::string Normalize(const std::string& rstrText, CToneProfile::EEndPointTone eTone = CToneProfile::eTONE_BUSY)
{
    CTonePatternParser parser;
    if (!parser.Parse(rstrText.c_str(), &eTone))
    {
        return "refused";
    }
    CVector<CTonePatternParser::SFrequency> vecFrequencies;
    uint16_t uLoopCount = 0;
    CVector<CTonePatternParser::SState> vecStates;
    parser.GetCustomTone(vecFrequencies, uLoopCount, vecStates);
    EXPECT_EQ(vecFrequencies.GetSize(), 4u);
    EXPECT_EQ(vecStates.GetSize(), 8u);

    CString strPrinted;
    CTonePatternParser::GetTonePattern(vecFrequencies, uLoopCount, vecStates, strPrinted);
    return strPrinted.CStr();
}

// Already in printed form, with the limits 3 dBm, 56000 ms and 2000 ms for "cid", so it must come
// back letter for letter.
constexpr char szFULL[] = "f1=480:-20,f2=620:3,l=3,s1=on:f1:f2:500:l:s2,s2=off:56000:l:s3,s3=cid:2000:s1";

} // namespace

TEST(CTonePatternParser, PrintsWhatItHasRead)
{
    EXPECT_EQ(Normalize(szFULL), szFULL);
    EXPECT_EQ(Normalize(" , ,"), "");
    // Separators may be missing or repeated, "-0" loses its sign, and the frequencies of a state
    // are printed in rising order.
    EXPECT_EQ(Normalize(" f1=350:-17f2=440:-0 ,, s1=on:f2:f1"), "f1=350:-17,f2=440:0,s1=on:f1:f2");
}

TEST(CTonePatternParser, RefusesWhatCannotBePlayed)
{
    // 65976 is 65536 + 440 and would pass as 440 if it wrapped to 16 bits.
    for (const char* pszText : {"f2=440:-10,s1=off", "f1=9:-10,s1=off", "f1=65976:-10,s1=off", "f1=440:4,s1=off",
                                "f1=440:-100,s1=off", "s1=off", "l=2"})
    {
        EXPECT_EQ(Normalize(pszText), "refused") << pszText;
    }
    // The frequency put in front of these is good, so the refusal is due to the rest. The empty
    // one leaves a frequency without a state.
    for (const char* pszRest :
         {"", "l=1,s1=off", "l=3,l=4,s1=off", "l=3,f2=480:0,s1=off", "s1=on", "s1=on:f2", "s1=on:f1:f1", "s1=on:f0",
          "s1=off:f1", "s1=off:9", "s1=off:56001", "s1=cid:1999", "s1=off:10:l", "s1=off:10:s1", "s1=off:s2,s2=off",
          "s1=off:10:s2", "s1=off,f2=480:0", "s2=off", "s1=OFF"})
    {
        EXPECT_EQ(Normalize(std::string("f1=440:-10,") + pszRest), "refused") << pszRest;
    }
}

TEST(CTonePatternParser, TheCallWaitingToneHasNarrowerLimits)
{
    // The first text has three frequencies where two are allowed, the second has two states with a
    // loop mark where one is allowed.
    for (const char* pszText : {"f1=350:-17,f2=440:-17,f3=620:-17,s1=on:f1", szFULL})
    {
        EXPECT_EQ(Normalize(pszText), pszText);
        EXPECT_EQ(Normalize(pszText, CToneProfile::eTONE_CALL_WAITING), "refused");
    }
}

TEST(CTonePatternParser, WhatItTakesOfDamagedTextsComesBackTheSame)
{
    constexpr std::string_view alphabet = "fls=:,- 0123456789";
    // The fixed seed gives the same sequence of random numbers in each run.
    std::mt19937 random(1);
    int nTaken = 0;
    for (int n = 0; n < 50'000; ++n)
    {
        std::string strText = szFULL;
        for (unsigned uChanges = 1 + random() % 3; uChanges-- != 0;)
        {
            // Puts no character or one in place of up to two. Three such changes cannot empty the
            // text, so the remainder is not taken by 0.
            strText.replace(random() % strText.size(), random() % 3, random() % 2,
                            alphabet[random() % alphabet.size()]);
        }
        if (const std::string strPrinted = Normalize(strText); strPrinted != "refused")
        {
            ASSERT_EQ(Normalize(strPrinted), strPrinted) << strText;
            ++nTaken;
        }
    }
    // Guards the loop itself: if nearly all texts were refused, the comparison above would prove
    // little.
    EXPECT_GT(nTaken, 1000);
}

} // namespace JxTech
