#include "cp_NatFw/RuleTexts.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(RuleTexts, TakesAPortOrARisingRange)
{
    for (const char* pszText : {"", "1", "65535", "1-65535"})
    {
        EXPECT_TRUE(IsValidPort(pszText)) << pszText;
    }
    for (const char* pszText :
         {"0", "65536", "4294967376", "10-5", "80-80", "0-10", "1-65536", "-5", "5-", "8o", " 80"})
    {
        EXPECT_FALSE(IsValidPort(pszText)) << pszText;
    }
}

TEST(RuleTexts, WritesPortsThatNobodyTakesForOctalNumbers)
{
    const CNatFwCtrl::SNatRule stRule{{"", "010", "", "0080-0090", CNatFwCtrl::ePROTOCOL_UDP}, "10.0.0.1:0100-200"};
    EXPECT_EQ(WriteNatRule(stRule, CNatFwCtrl::eNAT_TYPE_SOURCE),
              (CVector<CString>{"-p", "udp", "--sport", "10", "--dport", "80:90", "-j", "SNAT", "--to-source",
                                "10.0.0.1:100-200"}));
}

// The tests of the component read those of this machine's release, which has numbers for the protocols.
TEST(RuleTexts, ReadsAListingWithWordsForTheProtocolsAndSurvivesABrokenOne)
{
    const std::string strTitles = "Chain LFWInput (1 references)\n pkts bytes target prot opt in out source dest\n";
    std::vector<CNatFwCtrl::SRule> vecRules;
    EXPECT_EQ(
        ReadListing(strTitles +
                        "  0  0 REJECT udp  --  *  *  10.0.0.0/8  0.0.0.0/0  udp spt:53 dpts:1000:2000 state NEW\n"
                        "  0  0 LOG\n"
                        "  0  0 ACCEPT \"tcp\n",
                    vecRules),
        resFE_UNEXPECTED);
    ASSERT_EQ(vecRules.size(), 2u);
    const CNatFwCtrl::SMatch stExpected{"10.0.0.0/8", "53", "", "1000-2000", CNatFwCtrl::ePROTOCOL_UDP};
    EXPECT_TRUE(stExpected == vecRules[0]);
    EXPECT_EQ(vecRules[0].m_nConnectionState, CNatFwCtrl::eSTATE_NEW);
    EXPECT_EQ(vecRules[0].m_nAction, CNatFwCtrl::eACTION_REJECT);
    EXPECT_EQ(vecRules[1].m_nAction, 0);
}

} // namespace JxTech
