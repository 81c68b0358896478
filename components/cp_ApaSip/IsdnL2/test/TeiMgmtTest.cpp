/*
 * Drives LAPD's TEI management with frames written in hex and compares what the bed logs, first as
 * a terminal and then as the network. In the management frames, octets five and six hold the
 * number that pairs a request with its answer, the seventh is the message type, and the last is
 * the TEI shifted left by one with its low bit set, so 81 is TEI 64 and ff is 127. The steps of a
 * test build on each other, since each bed keeps its state from one call to the next.
 */
#include "IsdnL2/testing/CLapdBed.h"

#include <gtest/gtest.h>
#include <set>

namespace JxTech
{

namespace
{

// An octet takes three characters with its space, so position 12 starts the fifth octet and five
// characters cover two of them.
std::string GetRi(const std::string& rstrFrame)
{
    return rstrFrame.substr(12, 5);
}

} // namespace

TEST(CLapdTeTeiMgmtState, GetsATeiForABroadcastAndGivesItUpWhenTold)
{
    CLapdBed lapd(MakeLine(false, true));
    const std::string strRi = GetRi(lapd.Receive("02 ff 03 aa"));
    // The number is drawn at random, so the wrong one is picked to differ from it whatever was
    // drawn.
    EXPECT_EQ(lapd.Receive("fe ff 03 0f " + std::string(strRi == "00 00" ? "00 01" : "00 00") + " 02 83"), "");
    EXPECT_EQ(lapd.Receive("fe ff 03 0f " + strRi + " 02 81"), "00 81 7f");
    EXPECT_EQ(lapd.Receive("00 81 73"), "Establish Confirm; got aa");

    EXPECT_TRUE(lapd.Receive("fe ff 03 0f 00 00 04 ff").ends_with("05 81"));
    // 83 is TEI 65, which this terminal does not have, so neither the check nor the removal
    // concerns it.
    EXPECT_EQ(lapd.Receive("fe ff 03 0f 00 00 04 83"), "");
    EXPECT_EQ(lapd.Receive("fe ff 03 0f 00 00 06 83"), "");
    EXPECT_EQ(lapd.Receive("fe ff 03 0f 12 34 02 81"), "Release Indication"); // Another terminal has been given it.
    EXPECT_EQ(lapd.Wait(60000), "");
}

TEST(CLapdTeTeiMgmtState, KeepsAMessageUntilItHasATei)
{
    CLapdBed lapd(MakeLine(false, true));
    lapd.Send(0xaa);
    const std::string strRi = GetRi(lapd.Wait(2000));
    EXPECT_EQ(lapd.Receive("fe ff 03 0f " + strRi + " 02 81"), "00 81 7f");
    EXPECT_EQ(lapd.Receive("00 81 73"), "Establish Confirm; 00 81 00 00 aa");
}

TEST(CLapdTeTeiMgmtState, AsksFourTimesWithNumbersThatNoOtherUnitDraws)
{
    std::set<std::string> setRis;
    for (int nUnit = 0; nUnit < 2; ++nUnit)
    {
        CLapdBed lapd(MakeLine(false, true));
        for (int nRequest = 0; nRequest < 4; ++nRequest)
        {
            const std::string strFrame = nRequest == 0 ? lapd.Request(eDL_ESTABLISH_REQUEST) : lapd.Wait(2000);
            ASSERT_EQ(strFrame, "fc ff 03 0f " + GetRi(strFrame) + " 01 ff");
            setRis.insert(GetRi(strFrame));
        }
        EXPECT_EQ(lapd.Wait(2000), "");
        EXPECT_EQ(lapd.Settle(), "Release Indication");
    }
    // Two units make eight requests. Had both drawn the same series, the set would hold at most
    // four numbers.
    EXPECT_GT(setRis.size(), 4u);
}

TEST(CLapdNtTeiMgmtState, GivesEachTerminalALinkAndOnlyBroadcastsOnItsOwn)
{
    CLapdBed lapd(MakeLine(true, true));
    EXPECT_EQ(lapd.TakeLog(), "fe ff 03 0f 00 00 06 ff");
    EXPECT_EQ(lapd.Receive("00 81 7f"), "fe ff 03 0f 00 00 06 81"); // From a terminal that has not heard it.
    EXPECT_EQ(lapd.Receive("00 7f 7f"), "");
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 12 34 01 ff"), "fe ff 03 0f 12 34 02 81");
    // 8d asks for TEI 70 by name and is refused, while 15, TEI 10 in the next request, gets no
    // answer.
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 12 35 01 8d"), "fe ff 03 0f 12 35 03 8d");
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 12 36 01 15"), "");
    EXPECT_EQ(lapd.Receive("00 81 7f"), "00 81 73; Establish Indication");
    EXPECT_EQ(lapd.Send(0xA1, 64), "02 81 00 00 a1");

    EXPECT_EQ(lapd.Send(0xA1, 127), "");
    EXPECT_EQ(lapd.Request(eDL_ESTABLISH_REQUEST, 127), "");
    EXPECT_EQ(lapd.Receive("00 ff 7f"), "");
    // The three octets before a2 are room for the header, which leaves as 02 ff 03.
    EXPECT_EQ(lapd.Request(eDL_UNIT_DATA_REQUEST, 127, {0, 0xFF, 0, 0xA2}), "02 ff 03 a2");
}

TEST(CLapdNtTeiMgmtState, FindsFreeAndDuplicateTeisWhenNoneIsLeft)
{
    constexpr char szREQUEST[] = "fc ff 03 0f 00 01 01 ff";
    CLapdBed lapd(MakeLine(true, true));
    // Takes all of TEI 64 to 126, so that the next request is denied and starts a check of the
    // TEIs.
    for (int nTei = 64; nTei < 127; ++nTei)
    {
        lapd.Receive(szREQUEST);
    }
    EXPECT_TRUE(lapd.Receive(szREQUEST).starts_with("fe ff 03 0f 00 01 03 ff; fe ff 03 0f 00 00 04 81;"));
    lapd.Wait(1000);
    // TEI 64 answers once and keeps its place. TEI 65 answers with two different numbers, so two
    // terminals share it and it is removed. TEI 66 stays silent and is given to the next that
    // asks.
    lapd.Receive("fc ff 03 0f 00 02 05 81");
    lapd.Receive("fc ff 03 0f 00 03 05 83");
    lapd.Receive("fc ff 03 0f 00 04 05 83");
    EXPECT_EQ(lapd.Wait(1000), "fe ff 03 0f 00 00 06 83");
    EXPECT_EQ(lapd.Receive(szREQUEST), "fe ff 03 0f 00 01 02 85");

    // A check that the line's end cuts short frees nothing.
    EXPECT_EQ(lapd.Receive("fc ff 03 0f 00 00 07 81"), "fe ff 03 0f 00 00 04 81");
    lapd.Line(ePH_DEACTIVATE_INDICATION);
    EXPECT_EQ(lapd.Wait(5000), "");
    EXPECT_TRUE(lapd.m_device.m_ntEntity.m_assignedTeis[64]);
}

} // namespace JxTech
