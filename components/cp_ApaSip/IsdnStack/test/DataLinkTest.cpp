/*
 * Runs an ISDN network line and a terminal line against each other on one played wire and checks
 * that the data link comes up, stays up and recovers. Each test builds a CPlayedUnit, whose
 * constructor has already run the clock for four seconds, then disturbs the wire, the plug or the
 * messages and moves the clock by hand. Results come from the log that Ask, Settle and Wait
 * return, or from the recorded frames as hex text. The CDataLinkTest cases run both on a
 * point-to-point link and on a bus; the others choose their line themselves.
 */
#include "Basic/JxAssert.h"
#include "IsdnStack/testing/CPlayedUnit.h"

#include <gtest/gtest.h>
#include <random>
#include <regex>

namespace JxTech
{

namespace
{

constexpr int nNETWORK = 0;
constexpr int nTERMINAL = 1;

// The order matters: CWiredPorts numbers the lines by position, so the network side must come
// first to be nNETWORK.
std::vector<CIsdnInterfaceInfo> MakeLines(bool bBus, bool bPermanent = false)
{
    std::vector vecLines{MakeLine(true, bBus), MakeLine(false, bBus)};
    vecLines[nNETWORK].m_bPermanentLink = vecLines[nTERMINAL].m_bPermanentLink = bPermanent;
    return vecLines;
}

std::string TakeFrames(CPlayedUnit& rUnit)
{
    std::string strFrames;
    for (const CIsdnWire::SFrame& rstFrame : rUnit.TakeFrames())
    {
        strFrames += (rstFrame.m_bFromNetwork ? "NT " : "TE ") + ToHex(rstFrame.m_vecOctets) + '\n';
    }
    return strFrames;
}

// The frame bypasses the network line's stack, so that line's own sequence numbers do not account
// for it.
void SendFromExchange(CPlayedUnit& rUnit, const std::vector<uint8_t>& rvecFrame)
{
    rUnit.GetWire().Pass({.m_socket = CPacketSocket(), .m_bNetwork = true, .m_bActive = true}, rvecFrame);
}

// Time passes only while the plug is out; the caller must wait afterwards for the link to return.
void Replug(CPlayedUnit& rUnit, uint64_t uOutMs)
{
    rUnit.m_board->Do("Bri2 unplug");
    rUnit.Wait(uOutMs);
    rUnit.m_board->Do("Bri2 plug");
}

// No time passes, so it is the first SETUP that arrives.
void ExpectCallsBothWays(CPlayedUnit& rUnit)
{
    EXPECT_EQ(rUnit.Ask(nNETWORK, eISDN_SETUP_REQUEST), "1 Setup Indication");
    EXPECT_EQ(rUnit.Ask(nTERMINAL, eISDN_SETUP_REQUEST), "0 Setup Indication");
}

// The parameter says whether the line is a bus.
class CDataLinkTest : public testing::TestWithParam<bool>
{
};

} // namespace

INSTANTIATE_TEST_SUITE_P(LinkAndBus, CDataLinkTest, testing::Bool());

TEST_P(CDataLinkTest, ComesUpWithTheFewestFramesAndThenOnlyPolls)
{
    // The parentheses capture the two-octet reference that the terminal picks, and \\1 demands the
    // same one in the network's answer. The 81 there is TEI 64, as 64 << 1 | 1 = 0x81.
    constexpr char szBUS[] = "NT fe ff 03 0f 00 00 06 ff\nTE fc ff 03 0f (.. ..) 01 ff\nNT fe ff 03 0f \\1 02 81\nTE "
                             "00 81 7f\nNT 00 81 73\n";
    // The optional group allows for both sides starting the link at once, in which case the
    // terminal's own start is answered too.
    constexpr char szLINK[] = "NT 02 01 7f\n(TE 00 01 7f\nNT 00 01 73\n)?TE 02 01 73\n";
    CPlayedUnit unit(MakeLines(GetParam()));
    std::string strFrames = TakeFrames(unit);
    EXPECT_TRUE(std::regex_match(strFrames, std::regex(GetParam() ? szBUS : szLINK))) << strFrames;

    unit.Wait(60000);
    strFrames = TakeFrames(unit);
    // The first two dots are the sending side and the next four the address, so a frame with any
    // other control octets fails the match. The + also fails a link that has gone silent.
    EXPECT_TRUE(std::regex_match(strFrames, std::regex("(.. .. .. 01 01\n)+"))) << strFrames;
}

TEST_P(CDataLinkTest, CarriesABurstAtOnce)
{
    CPlayedUnit unit(MakeLines(GetParam()));
    for (int nCallRef = 1; nCallRef <= 30; ++nCallRef)
    {
        // Dispatched directly, because Ask would settle after each request and the calls would
        // never queue up.
        unit.m_stack.DispatchCCbMsg(unit.MakeRequest({nTERMINAL, nCallRef}, eISDN_SETUP_REQUEST));
    }
    // The log puts a semicolon between entries, so 29 of them mean 30 indications, and all without
    // the clock moving.
    EXPECT_EQ(std::ranges::count(unit.Settle(), ';'), 29);
    // The map keeps the latest indication, so 30 here shows that the last call sent was also the
    // last to arrive.
    EXPECT_EQ(unit.m_mapCalls[nNETWORK].m_nCallRef, 30);
}

TEST_P(CDataLinkTest, CarriesTheCallThatCrossesTheReleaseOfAnIdleLink)
{
    CPlayedUnit unit(MakeLines(GetParam()));
    unit.GetWire().LoseFrames(true);
    // This SETUP is lost on the wire and stays unacknowledged when the release comes in.
    unit.Ask(nTERMINAL, eISDN_SETUP_REQUEST);
    unit.GetWire().LoseFrames(false);

    constexpr uint8_t uDISC = 0x53;
    // On a bus the TEI was assigned while the unit started, so it has to be read from the line: 64
    // gives the address octet 0x81, and TEI 0 gives 0x01.
    const int nTei = unit.m_stack.GetIfFromIfNum(nTERMINAL)->m_info.m_nTei;
    SendFromExchange(unit, {0x02, static_cast<uint8_t>(nTei << 1 | 1), uDISC});
    EXPECT_EQ(unit.Settle(), "0 Setup Indication");
}

TEST_P(CDataLinkTest, CarriesCallsSoonAfterABreakInWhichMessagesWereLost)
{
    CPlayedUnit unit(MakeLines(GetParam()));
    for (uint64_t uBreakMs = 500; uBreakMs <= 7500; uBreakMs += 500)
    {
        SCOPED_TRACE(uBreakMs);
        unit.GetWire().LoseFrames(true);
        unit.Ask(nNETWORK, eISDN_SETUP_REQUEST);
        unit.Ask(nTERMINAL, eISDN_SETUP_REQUEST);
        unit.Wait(uBreakMs);
        unit.GetWire().LoseFrames(false);
        // The log of this wait is dropped, so late indications of the two calls made during the
        // break do not mix with the answers expected next.
        unit.Wait(2000);
        ExpectCallsBothWays(unit);
        unit.Wait(20000);
    }
}

TEST_P(CDataLinkTest, CarriesCallsWithinASecondOfThePlugsReturn)
{
    for (const bool bPermanent : {false, true})
    {
        CPlayedUnit unit(MakeLines(GetParam(), bPermanent));
        // The plug stays out for 100, 1200, 2300 ms and so on up to 44100 ms, with the same unit
        // carrying on from one turn to the next.
        for (uint64_t uOutMs = 100; uOutMs <= 45000; uOutMs += 1100)
        {
            SCOPED_TRACE(testing::Message() << uOutMs << " ms, permanent " << bPermanent);
            Replug(unit, uOutMs);
            unit.Wait(500);
            ExpectCallsBothWays(unit);
            unit.Wait(20000);
        }
    }
}

TEST(DataLink, AnswersACallWithAsManyOctetsOfItsReferenceAsThePeerHasSent)
{
    CPlayedUnit unit(MakeLines(false));
    // The two zero octets after the address number this as the first information frame, which fits
    // only while the network line has not sent one. The call reference follows its length 02 and
    // is 01 01.
    SendFromExchange(unit, FromHex("02 01 00 00 08 02 01 01 05 04 03 80 90 a3"));
    EXPECT_EQ(unit.Settle(), "1 Setup Indication");
    // Drops the frames so far, so that the search below sees only what the alerting request sends.
    unit.TakeFrames();
    unit.Ask(nTERMINAL, eISDN_ALERTING_REQUEST);
    // The reference comes back in two octets with the top bit of the first set, 01 becoming 81.
    // Searching for a part leaves the address and sequence numbers open.
    EXPECT_NE(TakeFrames(unit).find("08 02 81 01 01"), std::string::npos);
}

TEST(DataLink, TakesTeisBackWhenATerminalHasUsedThemUp)
{
    CPlayedUnit unit(MakeLines(true));
    // Q.921 leaves the 63 values from 64 to 126 for automatic assignment, so with a new TEI at
    // each return of the plug, 130 turns go through them more than twice.
    for (int nTurn = 0; nTurn < 130; ++nTurn)
    {
        SCOPED_TRACE(nTurn);
        Replug(unit, 100);
        unit.Wait(5000);
        ExpectCallsBothWays(unit);
        unit.Wait(20000);
    }
}

TEST(DataLink, AsksForATeiToCallThoughTheLastOneNeverHadALink)
{
    CPlayedUnit unit(MakeLines(true));
    unit.m_board->Do("Bri1 unplug");
    unit.Settle();

    // An exchange that gives out a TEI, and falls silent.
    CPacketSocket exchange = CPacketSocket::Connect("/dev/isdn/bri-1.nt");
    unit.Settle();
    uint8_t auFrame[8];
    ASSERT_EQ(exchange.Receive(auFrame), sizeof(auFrame));
    // Octets 4 and 5 are the reference of the terminal's request; the assignment must repeat them
    // to be taken as its answer.
    exchange.Send(std::vector<uint8_t>{0xFE, 0xFF, 0x03, 0x0F, auFrame[4], auFrame[5], 0x02, 100 << 1 | 1});
    // Long enough for the terminal to give up on the link; its attempts are then dropped from the
    // record.
    unit.Wait(20000);
    unit.TakeFrames();

    unit.Ask(nTERMINAL, eISDN_SETUP_REQUEST);
    const std::string strFrames = TakeFrames(unit);
    EXPECT_TRUE(std::regex_match(strFrames, std::regex("TE fc ff 03 0f .. .. 01 ff\n"))) << strFrames;
}

TEST_P(CDataLinkTest, ComesUpAgainAfterNoise)
{
    // Static because the handler is a lambda without captures. The count runs on from the link
    // case to the bus case.
    static int s_nAssertions;
    const SAssertFailHandler stCounter{
        [](void*, const char*, int, const char*, const char*, unsigned) { ++s_nAssertions; }, nullptr};
    const SAssertFailHandler stFormer = JxAssertSetFailHandler(&stCounter);

    CPlayedUnit unit(MakeLines(GetParam()));
    unit.Connect(nNETWORK, nTERMINAL);
    unit.Clear(nNETWORK, nTERMINAL);
    const std::vector<CIsdnWire::SFrame> vecFrames = unit.TakeFrames();
    std::mt19937 random(GTEST_FLAG_GET(random_seed)); // Other noise by --gtest_random_seed.
    for (int nFrame = 0; nFrame < 10000; ++nFrame)
    {
        // The binding holds a copy, so the damage does not build up in the recorded frames.
        auto [bFromNetwork, vecOctets] = vecFrames[random() % vecFrames.size()];
        // Half the frames get no damage here, a quarter one overwritten octet, an eighth two, and
        // so on.
        while (random() % 2 == 0)
        {
            vecOctets[random() % vecOctets.size()] = static_cast<uint8_t>(random());
        }
        if (random() % 8 == 0)
        {
            // Cuts the frame short or fills it up with one repeated octet; the 1 + keeps at least
            // one octet.
            vecOctets.resize(1 + random() % (random() % 2 == 0 ? nMAX_DLC_SIZE : 12), static_cast<uint8_t>(random()));
        }
        unit.GetWire().Pass({.m_socket = CPacketSocket(), .m_bNetwork = bFromNetwork, .m_bActive = true}, vecOctets);
        unit.Wait(1 + random() % 100);
    }
    unit.Wait(600000);

    // The noise has made calls, which the service now ends: their references would be in the way.
    for (const int nLine : {nNETWORK, nTERMINAL})
    {
        // Counts down so that calls still to be visited keep their index when a later one goes
        // away.
        for (size_t uIndex = 256; uIndex-- > 0;)
        {
            if (const CIsdnCall* pCall = unit.m_stack.GetIfFromIfNum(nLine)->GetIsdnCall(uIndex))
            {
                unit.m_stack.DispatchCCbMsg({pCall->GetCCbCall(), eISDN_Q931_RESTART_REQUEST});
            }
        }
    }
    unit.Ask(nNETWORK, eISDN_SETUP_REQUEST); // A link on demand may have been released.
    unit.Wait(20000);
    ExpectCallsBothWays(unit);
    EXPECT_EQ(s_nAssertions, 0);
    JxAssertSetFailHandler(&stFormer);
}

TEST(DataLink, GivesTerminalsThatStartTogetherATeiEachAndAnswersTheRestartOfOne)
{
    CPlayedUnit unit({MakeLine(true, true), MakeLine(false, true), MakeLine(false, true)});
    EXPECT_EQ(unit.m_stack.GetIfFromIfNum(1)->m_info.m_nTei, 64);
    EXPECT_EQ(unit.m_stack.GetIfFromIfNum(2)->m_info.m_nTei, 65);

    const CIsdnIes ies{CIsdnIeRestartIndicator(eRESTART_SINGLE_INTERFACE)};
    unit.m_stack.DispatchCCbMsg({{2}, eISDN_MANAGEMENT_RESTART_REQUEST, ies});
    unit.Settle();
    unit.TakeFrames();
    unit.m_stack.DispatchCCbMsg(
        {{nNETWORK, CIsdnCCbCall::nGLOBAL_CALL_REF, eISDN_INBOUND}, eISDN_GLOBAL_RESTART_CONFIRM, ies});
    // Taken without settling first, so the record holds only what the dispatch itself put on the
    // wire.
    EXPECT_EQ(TakeFrames(unit), "NT 02 83 00 02 08 01 80 4e 79 01 86\n");

    unit.Settle();
    unit.Wait(180000);
    EXPECT_EQ(unit.Ask(nNETWORK, eISDN_SETUP_REQUEST), "1 Setup Indication; 2 Setup Indication");
}

} // namespace JxTech
