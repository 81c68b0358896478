#include "cp_NatFw/CNatRulesInForce.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

constexpr int32_t nUDP = CNatFwCtrl::ePROTOCOL_UDP;

struct SCase
{
    CSocketAddr m_source;
    CSocketAddr m_destination;
    CSocketAddr m_new;
    bool m_bGiven;
};

void Check(const CNatRulesInForce& rRules, std::initializer_list<SCase> cases)
{
    for (int nCase = 0; const SCase& rst : cases)
    {
        EXPECT_EQ(rRules.Give(rst.m_source, rst.m_destination, rst.m_new), rst.m_bGiven) << "case " << nCase;
        ++nCase;
    }
}

} // namespace

TEST(CNatRulesInForce, TranslateASourceAsTheFirstThatFitsSays)
{
    CNatRulesInForce rules(CNatFwCtrl::eNAT_TYPE_SOURCE);
    rules.Append({{"192.168.0.10/24", "", "", "", CNatFwCtrl::ePROTOCOL_TCP}, "10.0.0.9"});
    rules.Append({{"192.168.0.20", "5", "", "", CNatFwCtrl::ePROTOCOL_ALL}, "10.5.0.2:6"});
    rules.Append({{"192.168.0.10/24", "", "", "5060-5070", nUDP}, "10.0.0.2:7-9"});

    const CSocketAddr phone("192.168.0.20", 5060);
    const CSocketAddr other("192.168.0.21", 5060);
    const CSocketAddr registrar("10.9.9.9", 5070);
    const CSocketAddr web("10.9.9.9", 80);
    Check(rules, {{phone, registrar, CSocketAddr("10.5.0.2", 1024), true}, // Only UDP and TCP rules have ports.
                  {phone, registrar, CSocketAddr("10.0.0.2", 7), false},
                  {other, registrar, CSocketAddr("10.0.0.2", 9), true},
                  {other, registrar, CSocketAddr("10.0.0.2", 10), false},
                  {other, web, other, true},
                  {other, web, CSocketAddr("192.168.0.21", 1024), true}, // Another flow has its port.
                  {other, web, CSocketAddr("10.0.0.2", 7), false}});
    EXPECT_TRUE(rules.Name(CSocketAddr("10.0.0.9", 1)));
    EXPECT_FALSE(rules.Name(phone));

    rules.SetWaiting();
    Check(rules,
          {{phone, registrar, CSocketAddr("10.0.0.2", 7), false}, {other, web, CSocketAddr("10.0.0.2", 7), true}});
}

TEST(CNatRulesInForce, KeepThePortOfADestinationUnlessTheyNameOne)
{
    CNatRulesInForce rules(CNatFwCtrl::eNAT_TYPE_DESTINATION);
    rules.Append({{"", "", "10.0.0.2", "80", nUDP}, "192.168.0.20:8080"});
    rules.Append({{"", "", "10.0.0.2", "", nUDP}, "192.168.0.20"});

    const CSocketAddr stranger("10.9.9.9", 5060);
    Check(rules, {{stranger, CSocketAddr("10.0.0.2", 80), CSocketAddr("192.168.0.20", 8080), true},
                  {stranger, CSocketAddr("10.0.0.2", 80), CSocketAddr("192.168.0.20", 80), false},
                  {stranger, CSocketAddr("10.0.0.2", 81), CSocketAddr("192.168.0.20", 81), true},
                  {stranger, CSocketAddr("10.0.0.2", 81), CSocketAddr("192.168.0.20", 8080), false},
                  {stranger, CSocketAddr("10.0.0.3", 81), CSocketAddr("10.0.0.3", 81), true}});
}

} // namespace JxTech
