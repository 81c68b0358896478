/*
 * Tests the RTCP packets by themselves and a session against a UDP peer on the loopback. The
 * fixture is also the session's interval manager: a test sets the figures in m_stInfo, and a due
 * report is answered with them. What the session sends is read from the peer's socket, and what
 * the peer sends goes through the service's Process. The last test gives the service a thread; the
 * others drive it themselves, some with a clock or round trips of their own making.
 */
#include "Crypto/test/Hex.h"
#include "MediaTransport/MediaClock.h"
#include "MediaTransport/testing/MediaBench.h"
#include "Rtcp/CRtcpService.h"

#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

// Parsing works on the packet's own buffer, so the bytes are copied there and the size is set
// first. The datagram has to fit that buffer, which is not checked here.
JxResult Parse(CRtcpPacket& rPacket, std::span<const uint8_t> datagram)
{
    std::ranges::copy(datagram, rPacket.GetBuffer().begin());
    rPacket.SetSize(datagram.size());
    return rPacket.ParseBuffer();
}

// "200 202", or "refused".
std::string GetTypes(std::span<const uint8_t> datagram)
{
    CRtcpPacket packet;
    std::string strTypes = JxFailed(Parse(packet, datagram)) ? " refused" : "";
    for (size_t u = 0; u < packet.GetPacketCount(); ++u)
    {
        // Each entry brings a space in front, and the first one is erased at the end; an empty
        // list stays an empty string.
        strTypes += " " + std::to_string(packet.GetPacketAt(u)->GetType());
    }
    return strTypes.erase(0, 1);
}

// The wire form of the compound that WritesAndReadsEveryType builds, packet by packet in the same
// order. It is also the raw material for the random damage further down.
constexpr char szALL_TYPES[] = "81c8000c00000001000000020000000300000004000000050000000600000007"
                               "08fffffe0000000a0000000b0000000c0000000d"
                               "80c9000100000001"
                               "82ca00050000000101026162000000000000000200000000"
                               "81cb0003000000010467"
                               "6f6e65000000"
                               "85cc0003000000015445535401020304";

class CRtcpTest : public testing::Test, public IRtcpIntervalMgr
{
protected:
    CRtcpTest()
    {
        // Port 0 lets the system choose, and m_local gets the address that PeerSends needs.
        EXPECT_EQ(resS_OK, m_rSession.AllocateTransportLocalAddress(Loopback(0), &m_local));
        m_rSession.SetTransportRemoteAddress(m_peer.GetAddress());
        m_rSession.SetRtcpIntervalManager(*this);
        // Comes last, as an enabled session refuses to be configured.
        m_rSession.SetEnableSession(true);
    }

    JxResult EvRtcpReportDue(CRtcpSession& rSession) override
    {
        ++m_uReportsDue;
        // Overwrites whatever time a test has set. A test that needs its own calls
        // UpdateStatistics directly.
        m_stInfo.m_uUpTimeMs = CTimer::GetSystemUpTimeMs();
        return rSession.UpdateStatistics(m_stInfo);
    }

    // The types of the next report, which is in m_report afterwards.
    std::string Report()
    {
        if (JxFailed(EvRtcpReportDue(m_rSession)))
        {
            // The session has refused the figures, so there is no datagram to fetch.
            return "none";
        }
        const Bytes datagram = m_peer.Receive();
        Parse(m_report, datagram);
        return GetTypes(datagram);
    }

    void PeerSends(std::span<const uint8_t> datagram)
    {
        // A datagram has been dealt with when either figure changes, be it taken or refused. The
        // figures are read before sending, or the change could be missed.
        const auto count = [&] {
            return std::pair(m_rSession.GetStatistics().m_uRtcpPacketsReceived,
                             m_rSession.GetStatistics().m_uRtcpErrors);
        };
        const auto before = count();
        // Ends the wait for a datagram that changes neither figure.
        const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + nPATIENCE_MS;
        m_peer.Send(m_local, datagram);
        while (count() == before && CTimer::GetSystemUpTimeMs() < uEndMs)
        {
            m_service.Process();
        }
    }

    // Its answer to a report that has been on its way for that long.
    void PeerAnswers(int nRoundTripMs)
    {
        CRtcpPacket packet;
        CRtcpPacketSr& rSr = packet.Add<CRtcpPacketSr>();
        rSr.m_uSsrc = 77;
        // Four different quarters, so that a test can tell which bits come back in a report block.
        rSr.m_uNtpTimestamp = 0x1111222233334444;
        // The round trip is arrival less last SR less delay, in 32 bits that wrap. The shift of
        // 1000000 ms cancels out: now - (now + 1000000) + (1000000 + 400000) is 400000.
        rSr.m_vecBlocks = {{.m_uLastSr = ToNtpShort(CTimer::GetSystemUpTimeMs() + 1000000),
                            .m_uDelaySinceLastSr = 0 - ToNtpShort(1000000 + nRoundTripMs)}};
        packet.GenerateBuffer();
        PeerSends(packet.GetBytes());
    }

    CRtcpService m_service;
    // Declared behind the service that creates it, since members are initialised in this order.
    CRtcpSession& m_rSession = *m_service.CreateRtcpSession();
    CUdpPeer m_peer;
    CSocketAddr m_local;
    SRtcpInfo m_stInfo{.m_uRemoteSsrc = 77, .m_uLocalSsrc = 55};
    unsigned m_uReportsDue = 0;
    CRtcpPacket m_report;
};

} // namespace

TEST_F(CRtcpTest, WritesAndReadsEveryType)
{
    CRtcpPacket packet;
    CRtcpPacketSr& rSr = packet.Add<CRtcpPacketSr>();
    rSr.m_uSsrc = 1;
    rSr.m_uNtpTimestamp = 0x200000003;
    rSr.m_uRtpTimestamp = 4;
    rSr.m_uPacketCount = 5;
    rSr.m_uOctetCount = 6;
    rSr.m_vecBlocks = {{7, 8, static_cast<uint32_t>(-2), 10, 11, 12, 13}};
    packet.Add<CRtcpPacketRr>().m_uSsrc = 1;
    // The empty text ends the first chunk, so "cut off" must not reach the wire. The second chunk
    // has no items at all.
    packet.Add<CRtcpPacketSdes>().m_vecChunks = {{1, {{1, "ab"}, {2, ""}, {3, "cut off"}}}, {2, {}}};
    CRtcpPacketBye& rBye = packet.Add<CRtcpPacketBye>();
    rBye.m_vecSsrcs = {1};
    rBye.m_strReason = "gone";
    CRtcpPacketApp& rApp = packet.Add<CRtcpPacketApp>();
    rApp.m_uSubtype = 5;
    rApp.m_uSsrc = 1;
    rApp.m_uName = 0x54455354;
    rApp.m_vecData = {1, 2, 3, 4};
    ASSERT_EQ(resS_OK, packet.GenerateBuffer());
    const Bytes expected = ToBytes(FromHex(szALL_TYPES).Span());
    EXPECT_EQ(expected, ToBytes(packet.GetBytes()));

    // The way back: what is parsed must give the same bytes when it is written again.
    ASSERT_EQ(resS_OK, Parse(m_report, expected));
    ASSERT_EQ(resS_OK, m_report.GenerateBuffer());
    EXPECT_EQ(expected, ToBytes(m_report.GetBytes()));
}

TEST_F(CRtcpTest, WritesNothingThatHasNoForm)
{
    CRtcpPacket packet;
    // A compound without packets has no form either.
    EXPECT_EQ(resFE_FAIL, packet.GenerateBuffer());
    // Each takes 4 bytes of header, 8 of SSRC and name and 512 of data, together 19 * 524 = 9956.
    // The last packet with 268 bytes of data adds 280, which makes 10236; four more no longer fit.
    for (unsigned u = 0; u < 19; ++u)
    {
        packet.Add<CRtcpPacketApp>().m_vecData.resize(512);
    }
    std::vector<uint8_t>& rvecData = packet.Add<CRtcpPacketApp>().m_vecData;
    // 512 is a valid size that finds no room, while 516 is above the limit of a packet and 3 is
    // not whole words.
    for (const auto& [uSize, res] : {std::pair(268, resS_OK),
                                     {272, resFE_OUT_OF_MEMORY},
                                     {512, resFE_OUT_OF_MEMORY},
                                     {516, resFE_INVALID_ARGUMENT},
                                     {3, resFE_INVALID_ARGUMENT}})
    {
        rvecData.resize(uSize);
        EXPECT_EQ(res, packet.GenerateBuffer()) << uSize;
        // A failure leaves no bytes, not even those of the success before it.
        EXPECT_EQ(res == resS_OK ? 10236u : 0u, packet.GetBytes().size());
    }
}

TEST_F(CRtcpTest, PassesOverABadPacketAndRefusesABadCompound)
{
    // Each case goes behind a good receiver report, the 201 of the results. A bad packet is left
    // out and its neighbours stay, whereas "refused" stands for the whole datagram.
    const std::pair<const char*, const char*> astCases[] = {{"80cf000100000001"
                                                             "80ca0000",
                                                             "201 202"},
                                                            {"40ca0000", "refused"},
                                                            {"80ca0001", "refused"},
                                                            {"80", "refused"},
                                                            {"81c9000100000001"
                                                             "80cb0000",
                                                             "201 203"},
                                                            {"81ca00020000000101026162", "201"},
                                                            {"81ca00020000000101096162", "201"},
                                                            {"81cb00020000000101610001", "201"},
                                                            {"80cc000100000001", "201"}};
    for (const auto& [pszBehindReport, pszTypes] : astCases)
    {
        EXPECT_EQ(pszTypes, GetTypes(FromHex(std::string("80c9000100000001") + pszBehindReport).Span()))
            << pszBehindReport;
    }

    // The fixed seed makes a failure repeatable.
    std::mt19937 random(3);
    for (unsigned u = 0; u < 3000; ++u)
    {
        Bytes changed = ToBytes(FromHex(szALL_TYPES).Span());
        changed[random() % changed.size()] = static_cast<uint8_t>(random());
        // Flips one bit, 0 to 7, of a byte that may be the one just replaced.
        changed[random() % changed.size()] ^= 1 << random() % 8;
        // Whatever Parse accepts must have a form on the wire. Without packets there is nothing to
        // write, and GenerateBuffer would fail.
        ASSERT_TRUE(JxFailed(Parse(m_report, changed)) || m_report.GetPacketCount() == 0 ||
                    m_report.GenerateBuffer() == resS_OK);
    }
}

TEST_F(CRtcpTest, ReportsAtRandomIntervals)
{
    uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    m_rSession.SetEnableSession(true);
    // Ticks a made-up clock in steps of 10 ms until the session asks for a report, and answers how
    // far the clock went.
    const auto waitMs = [&] {
        const uint64_t uStartMs = uNowMs;
        for (const unsigned uBefore = m_uReportsDue; m_uReportsDue == uBefore;)
        {
            m_rSession.RtcpTxMgr(uNowMs += 10);
        }
        return uNowMs - uStartMs;
    };
    EXPECT_GE(waitMs(), 1250u);

    // Through the 49th day, when 32 bits of ms run out.
    uNowMs = 0xFFFF0000;
    // Statistics can be reset only while the session is disabled.
    m_rSession.SetEnableSession(false);
    m_rSession.ResetStatistics();
    m_rSession.SetEnableSession(true);
    // One step, so the very first tick brings the report.
    EXPECT_EQ(10u, waitMs());
    // The clock started 65536 ms short of the 32-bit limit, so the limit is passed early among
    // these intervals.
    std::vector<uint64_t> vecIntervals(200);
    std::ranges::generate(vecIntervals, waitMs);
    EXPECT_NEAR(3000, std::ranges::min(vecIntervals), 500);
    EXPECT_NEAR(7010, std::ranges::max(vecIntervals), 500);
}

TEST_F(CRtcpTest, SaysWhatHappenedSinceTheLastReport)
{
    EXPECT_EQ("201 202", Report());
    // Nothing has been received yet, so there is no block to send.
    EXPECT_TRUE(m_report.Find<CRtcpPacketRr>()->m_vecBlocks.empty());
    // No canonical name was set, and the session makes one up.
    EXPECT_TRUE(m_report.Find<CRtcpPacketSdes>()->m_vecChunks.at(0).m_vecItems.at(0).m_strText.starts_with("unknown@"));

    // Packets sent since the last report turn it into a sender report, and packets received give
    // it a block.
    m_stInfo.m_uPacketsSent = m_stInfo.m_uPacketsReceived = 250;
    m_stInfo.m_uJitterMs = 5;
    m_stInfo.m_nPacketsLost = -1;
    EXPECT_EQ("200 202", Report());
    // A loss of -1 is 0xFFFFFF in 24 bits, and 5 ms of jitter are 40 timestamp units at 8 per ms.
    EXPECT_EQ((SRtcpReportBlock{.m_uSsrc = 77, .m_uCumulativeLost = 0xFFFFFF, .m_uJitter = 40}),
              m_report.Find<CRtcpPacketSr>()->m_vecBlocks.at(0));
    // The timestamp belongs to the moment of the figures, not to that of sending.
    EXPECT_EQ(ToNtp(m_stInfo.m_uUpTimeMs), m_report.Find<CRtcpPacketSr>()->m_uNtpTimestamp);

    // A jump of 5001 packets is refused, but the refused figures become the new base: the next
    // report is one packet on from them, where counting from 250 would give 5002.
    m_stInfo.m_uPacketsReceived += 5001;
    EXPECT_EQ("none", Report());
    ++m_stInfo.m_uPacketsReceived;
    EXPECT_EQ("201 202", Report());

    // A stranger's report costs neither the next of ours nor its figures.
    PeerSends(FromHex("80c9000100000bad").Span());
    ++m_stInfo.m_uPacketsReceived;
    EXPECT_EQ("201 202", Report());
    EXPECT_EQ(m_stInfo.m_uPacketsReceived, m_rSession.GetStatistics().m_uPacketsReceived);

    EXPECT_EQ(resS_OK, m_rSession.EndSession());
    // A sender report, although nothing was sent since the report before.
    EXPECT_EQ("200 202 203", GetTypes(m_peer.Receive()));
}

TEST_F(CRtcpTest, MeasuresTheRoundTripFromTheSecondAnswerOn)
{
    // Times that no busy machine reaches.
    PeerAnswers(900000);
    // The first answer shows up in the delays, 900000 / 2, but is not counted. The second one
    // replaces it, as the smaller maximum below shows.
    EXPECT_EQ(0u, m_rSession.GetStatistics().m_uRoundTrips);
    EXPECT_NEAR(450000, m_rSession.GetStatistics().m_uMaxDelay, 10000);
    PeerAnswers(400000);
    // An answer that seems to come before its question counts as a round trip of 0.
    PeerAnswers(-100000);
    PeerSends(FromHex("80c90009000000ff").Span());
    PeerSends(FromHex("81cb0001000000ff").Span());

    const CRtcpSession::SRtcpStatistics stStatistics = m_rSession.GetStatistics();
    EXPECT_EQ(2u, stStatistics.m_uRoundTrips);
    EXPECT_EQ(0u, stStatistics.m_uLastDelay);
    EXPECT_NEAR(200000, stStatistics.m_uMaxDelay, 10000);
    // Half of the mean round trip: (400000 + 0) / 2 / 2.
    EXPECT_NEAR(100000, stStatistics.m_uAverageDelay, 10000);
    EXPECT_EQ(2u, stStatistics.m_uRtcpErrors);

    m_stInfo.m_uPacketsReceived = 1;
    m_rSession.EndSession();
    ASSERT_EQ(resS_OK, Parse(m_report, m_peer.Receive()));
    // PeerSends runs the service, so reports that fell due meanwhile may lie in front of the
    // goodbye.
    while (m_report.Find<CRtcpPacketBye>() == nullptr)
    {
        ASSERT_EQ(resS_OK, Parse(m_report, m_peer.Receive()));
    }
    EXPECT_NE(nullptr, m_report.Find<CRtcpPacketRr>()) << "nothing was sent, yet a report must come first";
}

TEST_F(CRtcpTest, EchoesThePeersLastReport)
{
    PeerAnswers(0);
    m_stInfo.m_uPacketsReceived = 1;
    // A time 100 s ahead shows that the delay is reckoned from the figures' time and not from the
    // clock.
    m_stInfo.m_uUpTimeMs = CTimer::GetSystemUpTimeMs() + 100000;
    // Reports sent during PeerAnswers would be taken for the one under test.
    while (m_peer.HasDatagram())
    {
        m_peer.Receive();
    }
    ASSERT_EQ(resS_OK, m_rSession.UpdateStatistics(m_stInfo));
    ASSERT_EQ(resS_OK, Parse(m_report, m_peer.Receive()));
    const SRtcpReportBlock& rstBlock = m_report.Find<CRtcpPacketRr>()->m_vecBlocks.at(0);
    // The middle 32 bits of the 0x1111222233334444 that the peer sent.
    EXPECT_EQ(0x22223333u, rstBlock.m_uLastSr);
    // Accepts 99999 to 120001: the 100 s, up to 20 s for a slow machine and 1 ms for rounding.
    EXPECT_NEAR(110000, NtpShortToMs(rstBlock.m_uDelaySinceLastSr), 10001);
}

TEST_F(CRtcpTest, IsConfiguredOnlyWhileDisabled)
{
    EXPECT_EQ(resFE_INVALID_STATE, m_rSession.SetRtcpCanonicalName("a"));
    EXPECT_EQ(resFE_INVALID_STATE, m_rSession.ResetStatistics());
    m_rSession.SetEnableSession(false);
    // One byte more than a length byte can tell.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, m_rSession.SetRtcpCanonicalName(std::string(256, 'a')));
    EXPECT_EQ(resFE_FAIL, m_rSession.SetTransportRemoteAddress(Loopback(0)));
    // The peer's own socket already holds this address.
    EXPECT_TRUE(JxFailed(m_rSession.AllocateTransportLocalAddress(m_peer.GetAddress())));
    // The failed allocation has left the session without a transport, so it can neither be enabled
    // nor say goodbye.
    EXPECT_EQ(resFE_INVALID_STATE, m_rSession.SetEnableSession(true));
    EXPECT_EQ(resFE_INVALID_STATE, m_rSession.EndSession());
}

TEST_F(CRtcpTest, CanRunOnAThreadOfItsOwn)
{
    ASSERT_EQ(resS_OK, m_service.Initialize(true));
    // Nobody calls Process here: the report comes from the ticks of the service's thread.
    EXPECT_EQ("201 202", GetTypes(m_peer.Receive()));
    // The thread calls back into this fixture, so the service is terminated before the members go.
    m_service.Terminate();
}

} // namespace JxTech
