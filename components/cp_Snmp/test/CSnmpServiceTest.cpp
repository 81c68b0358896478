#include "ComponentBed/CComponentBed.h"
#include "Network/CSocketAddr.h"
#include "NlmCore/CNlmCore.h"
#include "Services/IAaaCtrl.h"
#include "cp_Aaa/CAaaComponent.h"
#include "cp_Snmp/CSnmpComponent.h"

#include <poll.h>

namespace JxTech
{

class CSnmpServiceTest : public CComponentBed
{
protected:
    void SetUp() override
    {
        CSocketAddr address(CSocketAddr::eINET_LOOPBACK);
        socklen_t uLength = address.GetSockAddrLength();
        ASSERT_EQ(bind(m_nReceiver, address.GetSockAddr(), uLength), 0);
        getsockname(m_nReceiver, address.GetSockAddr(), &uLength);

        ASSERT_EQ(m_core.StartS(), resS_OK);
        Start<IVornConfigCtrl>("Snmp", {new CAaaComponent, new CSnmpComponent});
        // Refused until "Aaa" has told who the administrators are.
        ASSERT_TRUE(Eventually([] { return Set(Object("Snmp", "Community"), "secret") == "CsbOkWritten"; }));
        m_strReceiver = "127.0.0.1:" + std::to_string(address.GetPort());
        Set(Object("Snmp", "TrapDest"), m_strReceiver);
    }
    ~CSnmpServiceTest() override { close(m_nReceiver); }

    static bool IsMailboxEmpty() { return !QueryCtrl<INlmCoreCtrl>("Nlm")->IsPendingNotification(); }
    static void Enable() { Set(Object("Snmp", "EnableTrap"), "Enable"); }
    static JxResult Raise(SNlmSnmpMsg::EKind eKind, const char* pszLink = "")
    {
        return QueryCtrl<INlmCoreCtrl>("Nlm")->SendNotification({eKind, pszLink});
    }

    // The generic numbers of the next traps, a digit each.
    std::string Receive(size_t uCount) const
    {
        constexpr std::string_view BEFORE_NUMBER("\x40\x04\x7f\0\0\x01\x02\x01", 8); // The agent's address.
        std::string strNumbers;
        for (pollfd stWatched{m_nReceiver, POLLIN, 0};
             strNumbers.size() < uCount && poll(&stWatched, 1, uPATIENCE_MS) == 1;)
        {
            char acTrap[1500];
            const std::string_view trap(acTrap, recv(m_nReceiver, acTrap, sizeof acTrap, 0));
            const size_t uAt = trap.find(BEFORE_NUMBER);
            strNumbers += uAt == trap.npos ? '?' : '0' + trap.at(uAt + BEFORE_NUMBER.size());
        }
        return strNumbers;
    }

    CNlmCore m_core;
    std::string m_strReceiver;
    const int m_nReceiver = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
};

TEST_F(CSnmpServiceTest, TellsOfEveryRefusedLoginButOfALinkOnlyWhatIsNew)
{
    Enable();
    for (const char* const pszLink : {"lan0", "lan0", "lan1"})
    {
        Raise(SNlmSnmpMsg::eLINK_DOWN, pszLink);
    }
    ASSERT_TRUE(Eventually([] { return QueryCtrl<IAaaCtrl>("Aaa") != nullptr; }));
    for (int n = 0; n < 2; ++n)
    {
        uint32_t uSession = 0;
        EXPECT_FALSE(QueryCtrl<IAaaCtrl>("Aaa")->AuthenticateS("admin", "guess", "Web", uSession));
    }
    Raise(SNlmSnmpMsg::eLINK_UP, "lan0");
    EXPECT_EQ(Receive(5), "22443");
}

TEST_F(CSnmpServiceTest, DropsTheRecordsWhileTrapsAreOff)
{
    for (int nRound = 0; nRound < 3; ++nRound)
    {
        for (int n = 0; n < 70; ++n)
        {
            ASSERT_EQ(Raise(SNlmSnmpMsg::eAUTHENTICATION_FAILURE), resS_OK);
        }
        ASSERT_TRUE(Eventually(IsMailboxEmpty));
    }
    Enable();
    Raise(SNlmSnmpMsg::eLINK_UP, "lan0");
    EXPECT_EQ(Receive(1), "3");
}

TEST_F(CSnmpServiceTest, AReceiverThatWasAwayLearnsTheLastStateOfEveryLink)
{
    Set(Object("Snmp", "TrapDest"), "255.255.255.255");
    Enable();
    Raise(SNlmSnmpMsg::eLINK_DOWN, "lan1");
    for (int nRound = 0; nRound < 2; ++nRound)
    {
        for (int n = 0; n < 35; ++n)
        {
            Raise(SNlmSnmpMsg::eLINK_DOWN, "lan0");
            ASSERT_EQ(Raise(SNlmSnmpMsg::eLINK_UP, "lan0"), resS_OK);
        }
        ASSERT_TRUE(Eventually(IsMailboxEmpty));
    }
    Set(Object("Snmp", "TrapDest"), m_strReceiver);
    std::string strTraps = "2";
    for (int n = 0; n < 37; ++n)
    {
        strTraps += "23";
    }
    EXPECT_EQ(Receive(75), strTraps);
}

} // namespace JxTech
