#include "cp_Cwmp/CwmpText.h"

#include <gtest/gtest.h>

namespace JxTech::CwmpText
{

TEST(CwmpText, TellsWhatASettingMayHold)
{
    const auto isPeriod = [](std::string_view text) { return ReadKeepAlivePeriod(text).has_value(); };
    const struct
    {
        bool (*m_pfnRule)(std::string_view);
        std::vector<const char*> m_vecGood;
        std::vector<const char*> m_vecBad;
    } astRules[] = {
        {IsAcsUrl, {"", "HTTP://a", "https://a:1/b"}, {"http://", "https://", "ftp://acs", "http://a:1/b:c"}},
        {IsDateTime, {"2026-13-39T29:59:59Z"}, {"2026-01-01 00:00:00Z", "2026-21-01T00:00:00Z", "2026-01-01T00:00:00"}},
        {isPeriod,
         {"0-0", "3600-3600"},
         {"30-60", "3601-3601", "30", "-30-30", "30-30 ", "-", "4294967296-4294967296"}},
    };
    for (const auto& rst : astRules)
    {
        for (const char* pszText : rst.m_vecGood)
        {
            EXPECT_TRUE(rst.m_pfnRule(pszText)) << pszText;
        }
        for (const char* pszText : rst.m_vecBad)
        {
            EXPECT_FALSE(rst.m_pfnRule(pszText)) << pszText;
        }
    }
}

TEST(CwmpText, FindsTheHostBehindCredentialsAndNeverShowsThem)
{
    const char* const aapszCases[][3] = {{"https://acs:7547/a@b", "acs", "https://acs:7547/a@b"},
                                         {"ftp://me:p@ss@files/x", "files", "ftp://files/x"},
                                         {"ftp://me:pa/ss@files:21/x", "files", "ftp://files:21/x"},
                                         {"ftp://me:p/a/ss@files/x@y", "files", "ftp://files/x@y"},
                                         {"nothing", "", "nothing"}};
    for (const auto& [pszUrl, pszHost, pszShown] : aapszCases)
    {
        EXPECT_STREQ(GetHost(pszUrl).CStr(), pszHost);
        EXPECT_STREQ(HideCredentials(pszUrl).CStr(), pszShown);
    }
}

} // namespace JxTech::CwmpText
