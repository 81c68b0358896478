/*
 * Checks how templates are split, how values are cleaned and cut, and which template asks for DSP
 * statistics.
 */
#include "cp_Cdr/CallRecord.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CallRecord, ReplacesEachMacroOnce)
{
    ICallManagementEvents::SCallReleaseInfo stCall;
    // The value holds a macro, printf directives and a line break: the first two must come out as
    // text and the last as "_".
    stCall.m_strSipCallId = "%mra% %s%n\nx";
    stCall.m_strMediaRemoteAddress = "192.0.2.1";
    stCall.m_stSetup = {46'818'250, 2461401};
    stCall.m_uRtpPacketsLost = -2;
    const std::pair<const char*, const char*> aCases[] = {
        {"%callid% %mra%", "%mra%_%s%n_x 192.0.2.1"},
        {"%setup% %connect% %called%", "2026-12-26T13:00:18.250Z - -"},
        {"%lost%%%, 5% of %what%mra% %", "-2%, 5% of %what%mra% %"},
        {"%%mra%%", "%mra%"},
    };
    for (const auto& [pszFormat, pszRecord] : aCases)
    {
        EXPECT_EQ(FormatCallRecord(pszFormat, stCall), pszRecord);
    }
}

TEST(CallRecord, ALongValueLeavesTheOthersInTheirPlaces)
{
    ICallManagementEvents::SCallReleaseInfo stCall;
    stCall.m_strSipCallId = CString(std::string(5000, 'x'));
    EXPECT_EQ(FormatCallRecord("%callid% %cause%", stCall), std::string(128, 'x') + " 0");
    // Eight values of 128 would make 1024 characters, so here the limit for the whole record
    // applies.
    EXPECT_EQ(FormatCallRecord("%callid%%callid%%callid%%callid%%callid%%callid%%callid%%callid%", stCall).size(),
              900u);
}

TEST(CallRecord, OnlyTheDelayComesFromTheDsp)
{
    EXPECT_TRUE(NeedsDspStatistics("%jitter%%delay%"));
    // Each "%%" is taken as a pair, which leaves "delay" as plain letters between them.
    EXPECT_FALSE(NeedsDspStatistics("%jitter% %%delay%%"));
}

} // namespace JxTech
