/*
 * Plays the network and the clock to a master or a slave machine and compares every call it makes
 * with an expected string. Hear delivers a packet, Pass lets seconds go by, and Start and Stop
 * frame the run; each returns what happened since the last look. Everything runs on the test's
 * thread, so the results are complete when a call returns. The fixtures of master and slave first
 * bring their machine to a known state.
 */
#include "CRecordingWorld.h"
#include "ClkSync/CClkSyncMasterStateMachine.h"
#include "ClkSync/CClkSyncSlaveStateMachine.h"
#include "Resolver/test/CNameServer.h"

#include <arpa/nameser.h>
#include <gtest/gtest.h>

namespace JxTech
{

using enum CClkSyncPacket::EType;

namespace
{

// Joins with the separator of the log. The count has to be at least 1, as 0 would recurse without
// reaching the end.
std::string Times(int nCount, const std::string& rstr)
{
    return nCount == 1 ? rstr : rstr + ", " + Times(nCount - 1, rstr);
}

class CMachineTest : public testing::Test, protected CRecordingWorld
{
protected:
    std::string Start(CClkSyncStateMachine* pMachine)
    {
        // Takes ownership and deletes the machine of an earlier start, so one test can run several
        // in turn.
        m_pMachine.reset(pMachine);
        m_pMachine->Start();
        return Take();
    }
    std::string Stop()
    {
        m_pMachine->Stop();
        return Take();
    }
    std::string Hear(CClkSyncPacket::EType eType, const char* pszFrom, uint16_t uPort = 1, std::string_view mac = {})
    {
        m_pMachine->OnPacket(
            {.m_eType = eType, .m_peer = CSocketAddr(pszFrom, uPort), .m_blobPayload = CBlob(mac.data(), mac.size())});
        return Take();
    }

    std::unique_ptr<CClkSyncStateMachine> m_pMachine;
};

class CClkSyncMaster : public CMachineTest
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(Start(new CClkSyncMasterStateMachine(GetSurroundings(), 2)), "enable");
        ASSERT_EQ(Hear(eREGISTRATION_REQUESTED, "10.0.0.1", 1, "\x12\x34\x56\x78\x90\x12"),
                  "accept>10.0.0.1:1, add 10.0.0.1:1, Registered 123456789012");
        // Five bytes are no MAC. The slave is accepted all the same and reported with a
        // substitute.
        ASSERT_EQ(Hear(eREGISTRATION_REQUESTED, "10.0.0.2", 1, "short"),
                  "accept>10.0.0.2:1, add 10.0.0.2:1, Registered 0A1B2CFFFFFF");
    }
};

class CClkSyncSlave : public CMachineTest
{
protected:
    std::string Start(const CFqdn& rRedundant = {"10.0.0.2", 1})
    {
        return CMachineTest::Start(
            new CClkSyncSlaveStateMachine(GetSurroundings(), {"", {"10.0.0.1", 1}, rRedundant, {}}));
    }
    void FollowPrimary()
    {
        ASSERT_EQ(Start(), "Registering, request>10.0.0.1:1");
        ASSERT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.1"), "enable 10.0.0.1:1, Started");
    }
};

} // namespace

TEST_F(CClkSyncMaster, KeepsSilentWhileItsTableIsFull)
{
    // The port alone makes this a third slave. The manager is told, but no denial is sent.
    EXPECT_EQ(Hear(eREGISTRATION_REQUESTED, "10.0.0.2", 2), "Full 2");
    EXPECT_EQ(Hear(eUNREGISTRATION_REQUESTED, "10.0.0.2", 2), "");
    // A slave already in the table can refresh while it is full, and is not added twice.
    EXPECT_EQ(Hear(eREGISTRATION_REQUESTED, "10.0.0.2"), "accept>10.0.0.2:1");
    // The third accept, counted from 0; the acknowledgement below begins its own count.
    EXPECT_EQ(m_lastSent.m_uSequence, 2u);

    EXPECT_EQ(Hear(eUNREGISTRATION_REQUESTED, "10.0.0.1"),
              "remove 10.0.0.1:1, Unregistered, unregister-ack>10.0.0.1:1");
    EXPECT_EQ(m_lastSent.m_uSequence, 0u);
    EXPECT_EQ(Hear(eREGISTRATION_REQUESTED, "10.0.0.2", 2),
              "accept>10.0.0.2:2, add 10.0.0.2:2, Registered 0A1B2CFFFFFF");
}

TEST_F(CClkSyncMaster, DropsASlaveThatWasSilentBetweenTwoChecks)
{
    EXPECT_EQ(Pass(119), "");
    Hear(eREGISTRATION_REQUESTED, "10.0.0.2");
    // The checks come every 60 s. The first slave was silent from 60 to 120, while the second
    // spoke at 119 and so lasts until the check at 180.
    EXPECT_EQ(Pass(1), "remove 10.0.0.1:1, Unregistered");
    EXPECT_EQ(Pass(60), "remove 10.0.0.2:1, Unregistered");
    EXPECT_FALSE(HasTimers());
    EXPECT_EQ(Stop(), "disable, stopped");
}

TEST_F(CClkSyncMaster, CancelsFiveTimesAtMost)
{
    EXPECT_EQ(Stop(), "disable, cancel>10.0.0.1:1, Unregistered, cancel>10.0.0.2:1, Unregistered");
    EXPECT_EQ(Hear(eREGISTRATION_CANCELLED_ACK, "10.0.0.1"), "");
    EXPECT_EQ(Hear(eREGISTRATION_REQUESTED, "10.0.0.1"), "");
    // While stopping, even an unknown slave gets its acknowledgement, though a new registration
    // gets no answer.
    EXPECT_EQ(Hear(eUNREGISTRATION_REQUESTED, "10.0.0.3"), "unregister-ack>10.0.0.3:1");
    EXPECT_EQ(Stop(), "");
    // With the one sent by Stop these make five, at 5, 10, 15 and 20 s; the timeout at 25 s ends
    // the machine without the missing acknowledgement.
    EXPECT_EQ(Pass(24), Times(4, "cancel>10.0.0.2:1, Unregistered"));
    EXPECT_EQ(Pass(1), "stopped");
    EXPECT_EQ(Hear(eREGISTRATION_CANCELLED_ACK, "10.0.0.2"), "");
}

TEST_F(CClkSyncMaster, StopsWithTheLastAcknowledgement)
{
    Stop();
    Hear(eREGISTRATION_CANCELLED_ACK, "10.0.0.1");
    EXPECT_EQ(Hear(eREGISTRATION_CANCELLED_ACK, "10.0.0.2"), "stopped");
    EXPECT_FALSE(HasTimers());
}

TEST_F(CClkSyncSlave, AsksTheOtherMasterAfterFiveTimes)
{
    Start();
    EXPECT_EQ(m_lastSent.m_blobPayload.GetSize(), 6u);
    // A denial does not hasten the next request; the attempt's timeout decides.
    EXPECT_EQ(Hear(eREGISTRATION_DENIED, "10.0.0.1"), "");
    // The request at the start is the first of five, so four follow within 20 s and the other
    // master has its turn at 25 s.
    EXPECT_EQ(Pass(20), Times(4, "Unreachable 10.0.0.1, request>10.0.0.1:1"));
    EXPECT_EQ(Pass(25), Times(5, "Unreachable 10.0.0.2, request>10.0.0.2:1"));
    EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.1"), "") << "a late answer of the former master";
    EXPECT_EQ(Pass(5), "Unreachable 10.0.0.1, request>10.0.0.1:1");
    EXPECT_EQ(Stop(), "stopped");

    Start({});
    // Without a redundant master the primary is asked on, every 5 s.
    EXPECT_EQ(Pass(60), Times(12, "Unreachable 10.0.0.1, request>10.0.0.1:1"));
}

TEST_F(CClkSyncSlave, FollowsTheRedundantMasterWhileThePrimaryIsAway)
{
    FollowPrimary();
    // The refresh goes out after 15 s, and four timeouts of 5 s make 35. The answer then comes
    // before the fifth and clears the count.
    EXPECT_EQ(Pass(35), "request>10.0.0.1:1, " + Times(4, "NotResponding, request>10.0.0.1:1"));
    EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.1"), "");
    EXPECT_EQ(Pass(39), "request>10.0.0.1:1, " + Times(4, "NotResponding, request>10.0.0.1:1"));
    // 15 s and five timeouts after that answer, the slave gives up on the primary.
    EXPECT_EQ(Pass(1), "NotResponding, disable, Registering, request>10.0.0.2:1");
    EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.2"), "enable 10.0.0.2:1, Started, request>10.0.0.1:1, Redundant");
    // The poll of the primary is a request without a MAC.
    EXPECT_EQ(m_lastSent.m_blobPayload.GetSize(), 0u);

    for (int n = 0; n < 3; ++n)
    {
        EXPECT_EQ(Pass(15), "request>10.0.0.2:1");
        EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.2"), "");
    }
    // The fourth refresh falls together with the poll after 60 s. The lease has the lower timer id
    // and goes first.
    EXPECT_EQ(Pass(15), "request>10.0.0.2:1, request>10.0.0.1:1");
    // The answer comes from port 9 and still counts as the primary's, as its address differs from
    // the redundant master's.
    EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.1", 9),
              "unregister>10.0.0.2:1, Primary, disable, Registering, request>10.0.0.1:1");
}

TEST_F(CClkSyncSlave, TellsTwoMastersBehindOneAddressApart)
{
    Start({"10.0.0.1", 2});
    Pass(25);
    EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.1", 2), "enable 10.0.0.1:2, Started, request>10.0.0.1:1, Redundant");
    EXPECT_EQ(Pass(15), "request>10.0.0.1:2");
    // Here the port decides: this is the answer to the refresh and not one of the primary.
    EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.1", 2), "");
    // Even a denial shows that the primary is there again, so the slave goes back to it.
    EXPECT_EQ(Hear(eREGISTRATION_DENIED, "10.0.0.1", 1),
              "unregister>10.0.0.1:2, disable, Registering, request>10.0.0.1:1");
}

TEST_F(CClkSyncSlave, ListensOnlyToItsMaster)
{
    FollowPrimary();
    for (const auto eType : {eREGISTRATION_DENIED, eREGISTRATION_CANCELLED})
    {
        EXPECT_EQ(Hear(eType, "10.0.0.2"), "");
        EXPECT_EQ(Hear(eType, "10.0.0.1", 2), "");
    }
    EXPECT_EQ(Hear(eREGISTRATION_CANCELLED, "10.0.0.1"),
              "cancel-ack>10.0.0.1:1, disable, Registering, request>10.0.0.1:1");
    // Not registered at this moment, so there is no one to take leave of and the stop is
    // immediate.
    EXPECT_EQ(Stop(), "stopped");
}

TEST_F(CClkSyncSlave, FollowsItsMastersNameAndTakesLeaveWhenThatIsGone)
{
    CNameServer names;
    names.Answer("master.example", ns_t_a, {Address("master.example", "10.0.0.1")});
    CMachineTest::Start(new CClkSyncSlaveStateMachine(GetSurroundings(), {"", {"master.example", 1}, {}, {}}));
    EXPECT_EQ(Hear(eREGISTRATION_ACCEPTED, "10.0.0.1"), "enable 10.0.0.1:1, Started");

    names.Answer("master.example", ns_t_a, {Address("master.example", "10.0.0.2")});
    // The name is looked up again with each refresh. The device is turned to the new address
    // before that master has answered.
    EXPECT_EQ(Pass(15), "disable, enable 10.0.0.2:1, request>10.0.0.2:1");
    Hear(eREGISTRATION_ACCEPTED, "10.0.0.2");

    names.Answer("master.example", ns_t_a, {});
    // The name resolves to nothing now, so the request goes to the any address, but the device
    // keeps following the last master.
    EXPECT_EQ(Pass(15), "request>0.0.0.0:0");
    // Leave is taken from the address that the device followed last, not from the unresolved one.
    EXPECT_EQ(Stop(), "disable, unregister>10.0.0.2:1");
    EXPECT_EQ(Hear(eUNREGISTRATION_ACK, "10.0.0.2"), "stopped");
}

TEST_F(CClkSyncSlave, UnregistersFiveTimesAtMost)
{
    FollowPrimary();
    EXPECT_EQ(Stop(), "disable, unregister>10.0.0.1:1");
    EXPECT_EQ(Hear(eUNREGISTRATION_ACK, "10.0.0.2"), "");
    // Four repeats follow the first request, and the timeout at 25 s ends the wait.
    EXPECT_EQ(Pass(25), Times(4, "unregister>10.0.0.1:1") + ", stopped");
    EXPECT_EQ(Hear(eUNREGISTRATION_ACK, "10.0.0.1"), "");

    FollowPrimary();
    Stop();
    EXPECT_EQ(Hear(eUNREGISTRATION_ACK, "10.0.0.1"), "stopped");
    EXPECT_FALSE(HasTimers());
}

} // namespace JxTech
