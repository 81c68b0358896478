/*
 * Checks the building and parsing of frames byte by byte, and both state machines run by run.
 * Frames are written as hexadecimal text, put together from the pieces below and converted by
 * Bytes. No test waits for real time, since a call of a machine stands for a second.
 */
#include "Lldp/LldpFrames.h"
#include "Lldp/LldpMachines.h"

#include <gtest/gtest.h>

#include <random>

namespace JxTech
{

namespace
{

// Destination, source and Ethernet type. The test of sending compares whole frames, so the source
// has to be what a default CLldpPortProvision yields.
const std::string strHEADER = "0180c200000e 0a1b2cffffff 88cc ";
// A TLV starts with 7 bits of type and 9 of length: 0202 is type 1 with 2 bytes, here subtype 7
// and the value 1.
const std::string strIDS = "0202 0701 0402 0702 ";
const std::string strSTART = strHEADER + strIDS + "0602 0078 ";
// After 01 for the voice come 24 bits: unknown 0, tagged 1, a spare 0, then 12 bits of VLAN, 3 of
// priority and 6 of DSCP, together 40c96e.
const std::string strPOLICY = "fe08 0012bb02 0140c96e "; // Voice, tagged, VLAN 100, priority 5, DSCP 46.

// Spaces are only for the reader. The digits have to be even in number, or the last one would
// become a byte of its own.
CLldpBytes Bytes(std::string strHex)
{
    std::erase(strHex, ' ');
    CLldpBytes vecBytes;
    for (size_t u = 0; u < strHex.size(); u += 2)
    {
        vecBytes.push_back(std::stoi(strHex.substr(u, 2), nullptr, 16));
    }
    return vecBytes;
}

// Starts with the port enabled and receiving on. The two empty runs lead through Initialize to
// WaitForFrame; without them the first frames of a test would be dropped. Each Hear also takes a
// second off the neighbours' TTLs.
class CLldpReceiving : public testing::Test
{
protected:
    CLldpReceiving()
    {
        m_rx.RxSmStart();
        Hear({});
        Hear({});
    }
    const CLldpMsap* Hear(const CLldpBytes& rvecFrame) { return m_rx.RxSmRun(eLLDP_ENABLED_RX_TX, true, rvecFrame); }

    CLldpPortProvision m_local;
    CLldpRxState m_rx{m_local};
};

} // namespace

TEST(LldpFrames, LeaveOutWholeWhatDoesNotFit)
{
    CLldpPortProvision local;
    local.m_msap.m_chassis.m_id = {7, {1}};
    local.m_msap.m_port.m_id = {7, {2}};
    local.m_msap.m_port.m_strDescription = "A";
    local.m_msap.m_port.m_vecPolicies = {{1, false, true, 100, 5, 46}};
    const std::string strFixed = strSTART + "0801 41 fe09 00120f01 00 8000 0000 fe07 0012bb01 0000 00 ";
    const CLldpBytes vecWhole = Bytes(strFixed + strPOLICY + "0000");
    EXPECT_EQ(MibConstrInfoLldpdu(local, 120, vecWhole.size()), vecWhole);
    // One byte short of the 61, the policy's 10 bytes go as a whole and the end TLV still follows,
    // which leaves 51.
    EXPECT_EQ(MibConstrInfoLldpdu(local, 120, vecWhole.size() - 1), Bytes(strFixed + "0000"));
}

TEST(LldpFrames, AreRefusedWhenMalformed)
{
    // The first four show what is tolerated: a missing end TLV, bytes after the end, unused
    // extensions, and a description that claims 255 bytes where two follow. The others break the
    // destination, the order, a length or a subtype.
    const std::pair<std::string, bool> aCases[] = {
        {strSTART, true},
        {strSTART + "0000 ffff", true},
        {strSTART + "fe06 0012bb03 0000 fe03 0080c2 1002 0000", true},
        {strSTART + "08ff 0000", true},
        {"0180c2000003" + strSTART.substr(12), false},
        {strHEADER + "0402 0702 0202 0701 0602 0078", false},
        {strHEADER + "0201 07 0402 0702 0602 0078", false},
        {strHEADER + "0202 0801 0402 0702 0602 0078", false},
        {strHEADER + strIDS + "0603 007800", false},
        {strSTART + "00", false},
        {strSTART + "0001 00", false},
        {strSTART + "0e06 000000000000", false},
        {strSTART + "fe08 0012bb01 00000000", false},
        {strSTART + "fe08 0012bb02 01", false},
        {strSTART + "fe02 0080 c200 00", false},
        {strSTART + "fe03 0012bb 0300 00", false},
    };
    for (const auto& [strFrame, bGood] : aCases)
    {
        EXPECT_EQ(ParseLldpdu({}, Bytes(strFrame)).has_value(), bGood) << strFrame;
    }
}

TEST_F(CLldpReceiving, TellsOnlyNewsAndForgetsNeighbours)
{
    // The TTL of 2 falls to 1 on the second call, and the same frame renews it. The first empty
    // run then leaves 1, and the next removes the neighbour.
    const CLldpBytes vecBrief = Bytes(strHEADER + strIDS + "0602 0002");
    EXPECT_NE(Hear(vecBrief), nullptr);
    EXPECT_EQ(Hear(vecBrief), nullptr);
    Hear({});
    EXPECT_EQ(m_rx.GetRemoteMsap().size(), 1U);
    Hear({});
    EXPECT_EQ(m_rx.GetRemoteMsap().size(), 0U);

    Hear(Bytes(strSTART));
    EXPECT_NE(Hear(Bytes(strSTART + strPOLICY)), nullptr);
    EXPECT_EQ(m_rx.GetRemoteMsap().size(), 1U);
    // A TTL of 0 takes the neighbour out at once and is not reported as news.
    EXPECT_EQ(Hear(Bytes(strHEADER + strIDS + "0602 0000")), nullptr);
    EXPECT_EQ(m_rx.GetRemoteMsap().size(), 0U);
    EXPECT_NE(Hear(Bytes(strSTART)), nullptr) << "The switch has restarted";
}

TEST_F(CLldpReceiving, HearsTheSwitchAfterAFloodOfDamagedFrames)
{
    // The fixed seed gives the same frames in each run of the test, so a failure can be repeated.
    std::mt19937 random(1);
    const int nFrames = std::atoi(getenv("VORN_FUZZ_COUNT") ?: "20000");
    for (int n = 0; n < nFrames; ++n)
    {
        CLldpBytes vecFrame =
            Bytes(strHEADER + strIDS + "0602 ffff 0e04 00040004 0a01 41 fe07 0012bb01 000304" + strPOLICY + "0000");
        vecFrame[random() % vecFrame.size()] = random();
        vecFrame[random() % vecFrame.size()] = random();
        // Cuts up to 3 bytes: 2 take away the end TLV, and a third damages the policy before it.
        vecFrame.resize(vecFrame.size() - random() % 4);
        Hear(vecFrame);
    }
    EXPECT_EQ(m_rx.GetRemoteMsap().size(), CLldpRxState::uMAX_NEIGHBOURS);
    // The list is full by now, and the real switch has to get in all the same.
    const CLldpMsap* const pSwitch = Hear(Bytes(strSTART + strPOLICY));
    ASSERT_NE(pSwitch, nullptr);
    EXPECT_STREQ(CLldpPort::MedNetPolicytoText(pSwitch->m_port.m_vecPolicies.at(0)).CStr(),
                 "Voice Defined Tagged VLanId 100 L2 Priority 5 Dscp 46");
}

TEST(CLldpTxState, StartsFastAlsoAfterAPause)
{
    const CLldpPortProvision local;
    CLldpTxState tx(local);
    tx.TxSmStart();
    std::vector<int> vecSent;
    for (int nTick = 1; nTick < 100; ++nTick)
    {
        if (tx.TxSmRun(nTick >= 70 && nTick < 80 ? eLLDP_ENABLED_RX_ONLY : eLLDP_ENABLED_RX_TX))
        {
            vecSent.push_back(nTick);
        }
    }
    // Sending is off from 70 to 79. The machine is back in Initialize at 72, is armed again at 80,
    // and sends its fast frames from 81 on.
    EXPECT_EQ(vecSent, (std::vector{2, 3, 4, 34, 64, 81, 82, 83}));
}

} // namespace JxTech
