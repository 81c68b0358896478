/*
 * Checks the helpers that compare and print server addresses and that recognize telephone numbers,
 * by plain calls with fixed texts.
 */
#include "SipBase/SipText.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(SipText, ServersAreTheSameByTheirAddressOrElseByTheirName)
{
    // Brackets, letter case and a written-out zero group do not matter, since the addresses are
    // compared and not their spelling.
    EXPECT_TRUE(IsSameServer({"[2001:DB8:0::1]", 5060}, {"2001:db8::1", 5060}));
    EXPECT_FALSE(IsSameServer({"10.0.0.1", 5060}, {"10.0.0.1", 5061}));
    EXPECT_TRUE(IsSameServer({"a.example", 0}, {"a.example", 0}));
    EXPECT_FALSE(IsSameServer({"a.example", 0}, {"b.example", 0}));
    EXPECT_FALSE(IsAnIpAddress("10.0.0.1.example"));
    EXPECT_EQ("[::1]:5060", ConvertToDisplay({"::1", 5060}));
}

TEST(SipText, TellsTelephoneNumbersFromOtherNames)
{
    const struct
    {
        const char* m_pszText;
        const char* m_pszNumber; // Null: it is none.
        bool m_bInternational = false;
        std::string_view m_rest = {};
    } astCASES[] = {
        {"555-0100", "5550100"}, {"+1*#d", "1*#d", true}, {"100;isub=1", "100", false, "isub=1"},
        {"alice", nullptr},      {"1+2", nullptr},        {"+", nullptr, true},
        {"", nullptr},
    };
    for (const auto& rst : astCASES)
    {
        SCOPED_TRACE(rst.m_pszText);
        CString strNumber;
        bool bInternational = false;
        std::string_view rest;
        ASSERT_EQ(rst.m_pszNumber != nullptr, ConvertToE164(rst.m_pszText, true, &strNumber, &bInternational, &rest));
        EXPECT_TRUE(rst.m_pszNumber == nullptr || strNumber == rst.m_pszNumber);
        // The flag is set even where no number results: a lone "+" is refused, yet counts as
        // international.
        EXPECT_EQ(rst.m_bInternational, bInternational);
        EXPECT_EQ(rst.m_rest, rest);
    }
    // The same text passes in the table above, where the second argument is true; with false the
    // parameter after the semicolon makes it no number.
    EXPECT_FALSE(ConvertToE164("100;isub=1", false, nullptr));
}

} // namespace JxTech
