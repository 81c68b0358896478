#include "IsdnL2/testing/CLapdBed.h"

#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

// The user side of a point-to-point line: its commands begin with 00, its responses with 02.
class CLapdLinkTest : public testing::Test
{
protected:
    void Establish() { ASSERT_EQ(m_lapd.Receive("02 01 7f"), "02 01 73; Establish Indication"); }

    CLapdBed m_lapd{MakeLine(false, false)};
};

} // namespace

TEST(CLapdState, AnswersEachFrameAsItsStateDemands)
{
    struct SCase
    {
        int m_nState;
        const char* m_pszFrame;
        const char* m_pszLog;
        int m_nNextState;
    };
    constexpr SCase astCASES[] = {
        {4, "00 01 7f", "", 4}, // From another user side.
        {4, "02 03 7f", "", 4},
        {4, "42 01 7f", "", 4},
        {4, "02 ff 7f", "02 01 73; Establish Indication", 7},
        {4, "02 01 53", "02 01 1f", 4},
        {4, "00 01 73", "error CD", 4},
        {4, "00 01 0f", "00 01 7f", 5},
        {4, "00 01 1f", "", 4},
        {4, "02 01 7f 00", "error LMNO", 4},
        {4, "02 01 00 00 aa", "", 4},
        {5, "02 01 7f", "02 01 73", 5},
        {5, "00 01 63", "error D", 5},
        {5, "00 01 73", "Establish Confirm", 7},
        {5, "02 01 73", "", 5},
        {5, "00 01 1f", "Release Indication", 4},
        {5, "00 01 0f", "", 5},
        {6, "02 01 7f", "02 01 1f", 6},
        {6, "02 01 53", "02 01 73", 6},
        {6, "00 01 73", "Release Confirm", 4},
        {6, "00 01 1f", "Release Confirm", 4},
        {7, "02 01 7f", "02 01 73; error F", 7},
        {7, "02 01 53", "02 01 73; Release Indication", 4},
        {7, "00 01 1f", "error B", 7},
        {7, "00 01 0f", "error E; 00 01 7f", 5},
        {7, "00 01 87 00 00 00 00 00", "error K; 00 01 7f", 5},
        {7, "02 01 01 00 00", "error LMNO; 00 01 7f", 5},
        {7, "02 01 ff", "error LMNO; 00 01 7f", 5},
        {7, "02 01 af", "", 7},
        {7, "02 01 0d 00", "", 7},
        {7, "02 01 03 aa", "got aa", 7},
        {7, "02 01 01 01", "02 01 01 01", 7},
        {7, "00 01 01 01", "error A", 7},
        {7, "00 01 01 02", "error J; 00 01 7f", 5},
        {7, "02 01 00 00 aa", "got aa; 02 01 01 02", 7},
        {7, "02 01 00 01 aa", "got aa; 02 01 01 03", 7},
        {7, "02 01 02 00 aa", "02 01 09 00", 7},
        {8, "02 01 01 01", "02 01 01 01", 8},
        {8, "00 01 01 00", "", 8},
        {8, "00 01 01 01", "", 7},
        {8, "00 01 1f", "error B; 00 01 7f", 5},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(std::to_string(rstCase.m_nState) + ": " + rstCase.m_pszFrame);
        CLapdBed lapd(MakeLine(false, false));
        if (rstCase.m_nState >= 5)
        {
            lapd.Request(eDL_ESTABLISH_REQUEST);
        }
        if (rstCase.m_nState >= 6)
        {
            lapd.Receive("00 01 73");
            rstCase.m_nState == 6 ? lapd.Request(eDL_RELEASE_REQUEST) : lapd.Wait(rstCase.m_nState == 8 ? 10000 : 0);
        }
        ASSERT_EQ(lapd.m_device.GetFirstLink().m_eState, rstCase.m_nState);
        EXPECT_EQ(lapd.Receive(rstCase.m_pszFrame), rstCase.m_pszLog);
        EXPECT_EQ(lapd.m_device.GetFirstLink().m_eState, rstCase.m_nNextState);
    }
}

TEST(CLapdState, KeepsAPermanentLinkUp)
{
    CIsdnInterfaceInfo info = MakeLine(true, false);
    info.m_bPermanentLink = true;
    CLapdBed lapd(info);
    EXPECT_EQ(lapd.Line(ePH_ACTIVATE_INDICATION), "Physical Link Up");
    EXPECT_EQ(lapd.Wait(250), "02 01 7f");
    EXPECT_EQ(lapd.Wait(4000), "02 01 7f; 02 01 7f; 02 01 7f; error G; Release Indication");
    EXPECT_EQ(lapd.Wait(3000), "02 01 7f");
    EXPECT_EQ(lapd.Receive("02 01 73"), "Establish Confirm");
    EXPECT_EQ(lapd.Line(ePH_DEACTIVATE_INDICATION), "Release Indication; Physical Link Down");
}

TEST(CLapdState, AsksAgainAtOnceWhenTheLineComesBackDuringItsLastAttempt)
{
    CLapdBed link(MakeLine(false, false));
    link.Request(eDL_ESTABLISH_REQUEST);
    link.Wait(3500);
    EXPECT_EQ(link.Line(ePH_ACTIVATE_INDICATION), "Physical Link Up; 00 01 7f");
    EXPECT_EQ(link.Wait(1000), "00 01 7f");

    CLapdBed terminal(MakeLine(false, true));
    terminal.Request(eDL_ESTABLISH_REQUEST);
    terminal.Wait(7000);
    EXPECT_TRUE(terminal.Line(ePH_ACTIVATE_INDICATION).starts_with("Physical Link Up; fc ff 03 0f"));
}

TEST_F(CLapdLinkTest, LosesNothingThatWaitsForTheLink)
{
    EXPECT_EQ(m_lapd.Send(0xA1), "00 01 7f");
    m_lapd.Send(0xA2);
    m_lapd.Receive("02 01 03 bb");
    m_lapd.Line(ePH_ACTIVATE_INDICATION);
    m_lapd.Wait(250);
    EXPECT_EQ(m_lapd.Receive("00 01 73"), "Establish Confirm; got bb; 00 01 00 00 a1; 00 01 02 00 a2");
}

TEST_F(CLapdLinkTest, HoldsOnlyTheNewestBroadcastsAndNoneBeyondAFailure)
{
    m_lapd.Receive("02 01 03 bb");
    m_lapd.Wait(4000);
    Establish();

    m_lapd.Receive("02 01 53");
    for (uint8_t uFrame = 0; uFrame < 20; ++uFrame)
    {
        m_lapd.Receive({0x02, 0x01, 0x03, uFrame});
    }
    const std::string strLog = m_lapd.Receive("00 01 73");
    EXPECT_TRUE(strLog.starts_with("Establish Confirm; got 04;") && strLog.ends_with("got 13")) << strLog;
}

TEST_F(CLapdLinkTest, CountsFromZeroAfterItHasRestartedByItself)
{
    Establish();
    m_lapd.Receive("02 01 00 00 aa");
    EXPECT_EQ(m_lapd.Wait(14000), "00 01 01 03; 00 01 01 03; 00 01 01 03; 00 01 01 03; error I; 00 01 7f");
    m_lapd.Send(0xA1);
    EXPECT_EQ(m_lapd.Receive("00 01 73"), "00 01 00 00 a1");
    EXPECT_EQ(m_lapd.Receive("02 01 00 02 bb"), "got bb; 02 01 01 02");
}

TEST_F(CLapdLinkTest, DropsWhatWasUnderWayAtARestartButNotWhatCameDuringIt)
{
    Establish();
    m_lapd.Send(0xA1);
    EXPECT_EQ(m_lapd.Wait(4000), "00 01 00 01 a1; 00 01 00 01 a1; 00 01 00 01 a1; error I; 00 01 7f");
    m_lapd.Send(0xA2);
    EXPECT_EQ(m_lapd.Receive("00 01 73"), "Establish Indication; 00 01 00 00 a2");
}

TEST_F(CLapdLinkTest, SendsWhatWaitedDuringAPollWhenThePeerRestarts)
{
    Establish();
    m_lapd.Wait(10000);
    EXPECT_EQ(m_lapd.Send(0xA1), "");
    EXPECT_EQ(m_lapd.Receive("02 01 7f"), "02 01 73; error F; 00 01 00 00 a1");
}

TEST_F(CLapdLinkTest, MovesItsWindowOnWithEitherKindOfAcknowledgementAndRoundTheModulus)
{
    Establish();
    for (uint8_t uSent = 0; uSent < 126; ++uSent)
    {
        m_lapd.Send(0);
        m_lapd.Receive({0x00, 0x01, 0x01, static_cast<uint8_t>(2 * uSent + 2)});
    }
    for (uint8_t uMessage = 1; uMessage <= 10; ++uMessage)
    {
        EXPECT_EQ(m_lapd.Send(uMessage).empty(), uMessage > 7);
    }
    EXPECT_EQ(m_lapd.Receive("00 01 01 00"), "00 01 0a 00 08; 00 01 0c 00 09");
    EXPECT_EQ(m_lapd.Receive("02 01 00 02 aa"), "got aa; 02 01 01 02; 00 01 0e 02 0a");
}

TEST_F(CLapdLinkTest, RepeatsLostFrames)
{
    Establish();
    m_lapd.Send(0xA1);
    m_lapd.Send(0xA2);
    m_lapd.Send(0xA3);
    EXPECT_EQ(m_lapd.Receive("00 01 09 02"), "00 01 02 00 a2; 00 01 04 00 a3");
    EXPECT_EQ(m_lapd.Wait(1000), "00 01 04 01 a3");
    EXPECT_EQ(m_lapd.Receive("00 01 01 05"), "00 01 04 00 a3");
    m_lapd.Receive("00 01 01 06");
    EXPECT_EQ(m_lapd.Wait(9999), "");

    // And asks once for those of the peer.
    EXPECT_EQ(m_lapd.Receive("02 01 02 06 bb"), "02 01 09 00");
    EXPECT_EQ(m_lapd.Receive("02 01 04 06 cc"), "");
    EXPECT_EQ(m_lapd.Receive("02 01 04 07 cc"), "02 01 01 01");
}

TEST_F(CLapdLinkTest, HonoursABusyReceiverAtEitherEnd)
{
    Establish();
    m_lapd.Receive("00 01 05 00");
    EXPECT_EQ(m_lapd.Send(0xA1), "");
    EXPECT_EQ(m_lapd.Wait(1000), "00 01 01 01");
    EXPECT_EQ(m_lapd.Receive("00 01 01 01"), "00 01 00 00 a1");

    m_lapd.m_layer.SetOwnRecvBusy(m_lapd.m_device.GetFirstLink());
    EXPECT_EQ(m_lapd.Receive("02 01 00 01 aa"), "02 01 05 00; 02 01 05 01");
    m_lapd.m_layer.ClearOwnRecvBusy(m_lapd.m_device.GetFirstLink());
    EXPECT_EQ(m_lapd.Receive("02 01 00 00 aa"), "02 01 01 00; got aa; 02 01 01 02");
}

// Frames are drawn from a few octets each, so that most of them mean something.
TEST(CLapdState, SendsOnlyWhatItHoldsWhateverThePeerDoes)
{
    std::mt19937 random(1);
    const auto pick = [&](std::initializer_list<uint8_t> octets) { return octets.begin()[random() % octets.size()]; };
    CLapdBed lapd(MakeLine(false, false));
    const CLapdInterface& rLink = lapd.m_device.GetFirstLink();
    for (int nStep = 0; nStep < 50000; ++nStep)
    {
        const auto uNr = static_cast<uint8_t>(2 * (rLink.m_nVa + random() % 3) + random() % 2);
        switch (random() % 16)
        {
        case 0:
            lapd.Wait(random() % 1500);
            break;
        case 1:
            lapd.Request(random() % 2 == 0 ? eDL_ESTABLISH_REQUEST : eDL_RELEASE_REQUEST);
            break;
        case 2:
        case 3:
        case 4:
            lapd.Receive({pick({0, 2}), 1, pick({0x7F, 0x73, 0x73, 0x73, 0x1F, 0x0F, 0x53, 0x03})});
            break;
        default:
            random() % 2 == 0 ? lapd.Send(1) : lapd.Receive({pick({0, 2}), 1, pick({0, 2, 1, 1, 5, 9}), uNr});
        }
        if (rLink.IsInTransfer())
        {
            ASSERT_LE((rLink.m_nVs - rLink.m_nVa) & 127, std::min<int>(7, rLink.m_dequeI.size())) << nStep;
        }
        ASSERT_EQ(lapd.m_mux.GetNextTimerEvent().has_value(), rLink.m_eState > CLapdInterface::eTEI_ASSIGNED) << nStep;
    }
}

} // namespace JxTech
