/*
 * Runs CRtpEngine against real sockets on the loopback, with the test standing in for the DSP, the
 * clock and the far end. The fixture is itself the engine's receiver and statistics manager, so
 * what the engine delivers lands in m_vecHeard and m_vecClosed. Open comes first, as it fills in
 * the port that the peer sends to. Speak then carries a packet from the line to the peer, where
 * Hear reads it; a packet from PeerSpeaks reaches m_vecHeard only while ticks run, in WaitForHeard
 * or Drain. After each test the destructor checks that the engine has given back its callbacks and
 * packets.
 */
#include "RtpEngine/CRtpEngine.h"
#include "ECom/CEComPtr.h"
#include "MediaTransport/CConnectionOptions.h"
#include "MediaTransport/MediaClock.h"
#include "MediaTransport/testing/MediaBench.h"
#include "Rtcp/CRtcpPacket.h"
#include "RtpEngine/CRtpPayloadConverter.h"
#include "Srtp/CSrtpInitializer.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>
#include <random>
#include <thread>

namespace JxTech
{

namespace
{

class CRtpEngineTest : public testing::Test, public IRtpIncomingPacket, public IRtpStatisticsMgr
{
protected:
    struct SHeard
    {
        uint16_t m_uChannelId;
        uint32_t m_uConnectionId;
        Bytes m_packet;
    };

    // A connection with its far end.
    struct SCall
    {
        uint16_t m_uChannelId;
        uint32_t m_uId;
        SRtpPeer m_stPeer{};
        CRtpLocalConnectionDescriptor m_local{};
        // 0 lets Open search for a port; afterwards it holds the bound one. A test that sets it
        // first asks for that very port.
        uint16_t m_uPort = 0;
        // The number of the peer's next packet, which PeerSpeaks moves on.
        uint16_t m_uSequence = 100;
    };

    CRtpEngineTest()
    {
        CSrtpInitializer::Initialize();
        CEComPtr<IActivationService> pService;
        pService.QueryFrom(CEComPtr<IEComUnknown>::Attach(m_runner.GetThread()->GetIEComUnknown()).Get());
        EXPECT_EQ(resS_OK, m_pEngine->Initialize(pService.Get(), this, m_tick));
    }

    ~CRtpEngineTest() override
    {
        // The engine goes first, since it holds tick callbacks and pooled packets until then. The
        // assertions are taken last so that those raised while it shuts down count too; a test
        // that provokes some must take them itself.
        m_pEngine->Release();
        CSrtpInitializer::Finalize();
        EXPECT_FALSE(m_tick.HasCallbacks());
        EXPECT_EQ(uTEST_PACKETS, CRtpPacketPool::Instance()->GetFreeCount());
        EXPECT_EQ(0u, m_assertions.Take());
    }

    void ProcessIncomingPacket(uint16_t uChannelId, uint32_t uId, std::unique_ptr<CRtpPacket> pPacket) override
    {
        // Copies the bytes, so the packet is freed on return and m_vecHeard keeps nothing from the
        // pool that the destructor counts.
        m_vecHeard.push_back({uChannelId, uId, ToBytes(pPacket->GetBytes())});
    }

    void EvConnectionClosed(const CRtpMonitoredStatistics& rTotal,
                            const CRtpMonitoredStatistics& rDifferential) override
    {
        // Each report adds two entries, the total at an even index and the differential after it.
        m_vecClosed.insert(m_vecClosed.end(), {rTotal, rDifferential});
    }

    // On two ports that were free a moment ago.
    JxResult Open(SCall& rstCall, EConnectionMode eMode, bool bSecure = false,
                  CSocketAddr::EAddressFamily eFamily = CSocketAddr::eINET6)
    {
        CSocketAddr local = CSocketAddr::AnyAddress(eFamily);
        local.SetPort(rstCall.m_uPort);
        // The temporary peer gives up its port at the end of the statement, which leaves it for
        // the engine to bind.
        m_pEngine->SetRtpBasePort(SRtpPeer().m_rtp->GetPort());
        m_pEngine->SetSrtpBasePort(SRtpPeer().m_rtp->GetPort());
        rstCall.m_local.m_eMode = eMode;
        const JxResult res = m_pEngine->OpenConnection(
            rstCall.m_uChannelId, rstCall.m_uId, rstCall.m_stPeer.m_rtp->GetAddress(), rstCall.m_local, local, bSecure);
        // OpenConnection writes the port it has bound into the address.
        rstCall.m_uPort = local.GetPort();
        return res;
    }

    JxResult Modify(SCall& rstCall, EConnectionMode eMode)
    {
        // The rest of m_local stays as the test has set it, and the engine writes the selected
        // packet time back into it.
        rstCall.m_local.m_eMode = eMode;
        return m_pEngine->ModifyConnection(rstCall.m_uChannelId, rstCall.m_uId, rstCall.m_stPeer.m_rtp->GetAddress(),
                                           rstCall.m_local);
    }

    CRtpConnectionStatistics Close(const SCall& rstCall)
    {
        CRtpConnectionStatistics statistics;
        EXPECT_EQ(resS_OK, m_pEngine->CloseConnection(rstCall.m_uChannelId, rstCall.m_uId, statistics));
        return statistics;
    }

    // As the DSP would.
    void Speak(const SCall& rstCall, const Bytes& rPayload = Bytes(160, 1), uint8_t uPayloadType = 0)
    {
        // Continues the connection's own stream: one above the number that the engine reports,
        // with its SSRC and timestamp. A packet that the engine does not send therefore leaves no
        // gap when the next one is spoken.
        uint16_t uSequence = 0;
        uint32_t uSsrc = 0;
        uint32_t uTimestamp = 0;
        m_pEngine->GetRtpFields(RTP_INVALID_CHANNELID, rstCall.m_uId, uSequence, uSsrc, uTimestamp);
        m_tick.Tick([&] {
            m_pEngine->ProcessOutgoingPacket(rstCall.m_uChannelId, rstCall.m_uId,
                                             MakePacket(uPayloadType, uSequence + 1, uTimestamp, rPayload, uSsrc));
        });
    }

    void PeerSpeaks(SCall& rstCall, const Bytes& rPayload = Bytes(160, 2), CUdpPeer* pFrom = nullptr)
    {
        // The timestamp follows from the number, whatever the payload's length: packet 100 has
        // 16000 and packet 101 has 16160.
        const uint16_t uSequence = rstCall.m_uSequence++;
        (pFrom != nullptr ? *pFrom : *rstCall.m_stPeer.m_rtp)
            .Send(rstCall.m_uPort, MakePacket(0, uSequence, 160 * uSequence, rPayload)->GetBytes());
    }

    // Until the connection has read all that was sent to it.
    void Drain(const SCall& rstCall)
    {
        // If no handle is filled in, the descriptor stays -1, which poll passes over, and the
        // check below fails after the timeout.
        pollfd stSocket{-1, POLLIN, 0};
        m_pEngine->GetSocketHandle(RTP_INVALID_CHANNELID, rstCall.m_uId, stSocket.fd);
        // Waits until something has arrived; without this the loop below could find the socket
        // still empty and end before the datagram came.
        ASSERT_EQ(1, poll(&stSocket, 1, nPATIENCE_MS));
        m_tick.TickUntil([&] { return poll(&stSocket, 1, 0) == 0; });
    }

    static std::unique_ptr<CRtpPacket> Hear(SCall& rstCall) { return ToPacket(rstCall.m_stPeer.m_rtp->Receive()); }
    static bool IsSilent(const SCall& rstCall) { return !rstCall.m_stPeer.m_rtp->HasDatagram(); }

    bool WaitForHeard(size_t uCount)
    {
        // Counts from the last clear of m_vecHeard, so uCount is a total and not the number still
        // to come.
        return m_tick.TickUntil([&] { return m_vecHeard.size() >= uCount; });
    }

    // Each key is one byte repeated, so a test changes a key by passing another number. The first
    // is for what the engine sends, the second for what it receives.
    JxResult SetKeys(const SCall& rstCall, uint8_t uOurs = 1, uint8_t uTheirs = 0)
    {
        CConnectionOptions options;
        options.m_uSrtpEncryption = 1;
        options.m_aucSrtpTxMasterKey.fill(uOurs);
        options.m_aucSrtpRxMasterKey.fill(uTheirs);
        return m_pEngine->SetSessionSecurity(options, rstCall.m_uChannelId, rstCall.m_uId);
    }

    CAssertionCount m_assertions;
    CRunner m_runner;
    CHandTick m_tick;
    // Released by hand in the destructor, while m_tick and m_runner, which it was given, still
    // exist.
    CRtpEngine* const m_pEngine = new CRtpEngine(uTEST_CHANNELS, 2);
    std::vector<SHeard> m_vecHeard;
    std::vector<CRtpMonitoredStatistics> m_vecClosed;
};

} // namespace

TEST_F(CRtpEngineTest, KeepsOneStreamThroughHoldAndAChangeOfCodec)
{
    SCall stCall{3, 0x1234};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV));
    EXPECT_EQ(20, stCall.m_local.m_uSelectedPtimeMs);
    Speak(stCall);
    const auto pFirst = Hear(stCall);
    // 12 bytes of RTP header and 160 of payload, 20 ms of G.711.
    EXPECT_EQ(172u, pFirst->GetSize());
    EXPECT_EQ(stCall.m_uPort, stCall.m_stPeer.m_rtp->m_sender.GetPort());
    PeerSpeaks(stCall);
    ASSERT_TRUE(WaitForHeard(1));
    EXPECT_EQ(3, m_vecHeard[0].m_uChannelId);
    EXPECT_EQ(0x1234u, m_vecHeard[0].m_uConnectionId);
    EXPECT_EQ(Bytes(160, 2), ToBytes(ToPacket(m_vecHeard[0].m_packet)->GetPayload()));

    // The new local address names no port; the check at the end wants the connection on its old
    // one all the same.
    stCall.m_local.m_localAddr = Loopback(0);
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_INACTIVE));
    Speak(stCall);
    PeerSpeaks(stCall);
    // The peer's packet must be read during the hold, or it would still lie in the socket and be
    // heard after the resumption.
    Drain(stCall);
    EXPECT_EQ(1u, m_vecHeard.size());

    stCall.m_local.m_vecAlgorithms = {eALGORITHM_PCMA};
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_SEND_RECV));
    Speak(stCall, Bytes(160), 8);
    // If the packet spoken during the hold had gone out, it would be read here, with payload type
    // 0 instead of 8.
    const auto pSecond = Hear(stCall);
    EXPECT_EQ(8, pSecond->GetPayloadType());
    EXPECT_EQ(pFirst->GetSsrc(), pSecond->GetSsrc());
    // The cast lets 65535 be followed by 0.
    EXPECT_EQ(static_cast<uint16_t>(pFirst->GetSequence() + 1), pSecond->GetSequence());
    EXPECT_EQ(stCall.m_uPort, stCall.m_stPeer.m_rtp->m_sender.GetPort());
}

TEST_F(CRtpEngineTest, ReportsAndSaysGoodbyeWithItsStatistics)
{
    SCall stCall{7, 1};
    m_pEngine->SetStatisticsManager(this);
    ASSERT_EQ(resS_OK, Open(stCall, MODE_INACTIVE));
    // Named while the connection is inactive, so that the first report already carries the name.
    // The text that the peer gets has the channel id and an @ in front.
    m_pEngine->SetCname(7, 1, "10.0.0.1");
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_SEND_RECV));
    for (unsigned u = 1; u <= 3; ++u)
    {
        Speak(stCall);
        PeerSpeaks(stCall);
        ASSERT_TRUE(WaitForHeard(u));
    }
    CRtpMonitoredStatistics period;
    // Ends a period: three packets fall into it and the fourth into the next. At the close the
    // total is therefore 4 and the differential 1.
    m_pEngine->SummarizeStatistics(period);
    EXPECT_EQ(3u, period.m_uPacketsSent);
    Speak(stCall);

    CRtcpPacket report;
    const auto receive = [&] {
        const Bytes datagram = stCall.m_stPeer.m_rtcp->Receive();
        // The copy returns the end of what it has written, and its distance from the beginning is
        // the size that ParseBuffer works on.
        report.SetSize(std::ranges::copy(datagram, report.GetBuffer().begin()).out - report.GetBuffer().begin());
        return report.ParseBuffer() == resS_OK;
    };
    ASSERT_TRUE(receive());
    // RTCP comes from the port above the RTP port.
    EXPECT_EQ(stCall.m_uPort + 1, stCall.m_stPeer.m_rtcp->m_sender.GetPort());
    EXPECT_EQ("7@10.0.0.1", report.Find<CRtcpPacketSdes>()->m_vecChunks.at(0).m_vecItems.at(0).m_strText);

    const CRtpConnectionStatistics statistics = Close(stCall);
    // Passes over the reports that were sent before the goodbye.
    while (receive() && report.Find<CRtcpPacketBye>() == nullptr)
    {
    }
    ASSERT_NE(nullptr, report.Find<CRtcpPacketBye>());
    // None of the four spoken packets has been read yet, so Hear gives the first of them.
    EXPECT_EQ(Hear(stCall)->GetSsrc(), report.Find<CRtcpPacketBye>()->m_vecSsrcs.at(0));
    // Four packets of 160 bytes; the count leaves the headers out.
    EXPECT_EQ(640u, statistics.m_uOctetsSent);
    // One less than the peer has sent, though all three were heard: this count is not the number
    // of delivered packets.
    EXPECT_EQ(2u, statistics.m_uPacketsReceived);
    EXPECT_EQ(stCall.m_stPeer.m_rtp->GetPort(), statistics.m_uLastRemoteSrcUdpPort);
    ASSERT_EQ(2u, m_vecClosed.size());
    EXPECT_EQ(4u, m_vecClosed[0].m_uPacketsSent);
    EXPECT_EQ(1u, m_vecClosed[1].m_uPacketsSent);
}

TEST_F(CRtpEngineTest, CountsACallThatEndsBeforeItsFirstReport)
{
    m_pEngine->SetStatisticsManager(this);
    SCall stShort{1, 1};
    ASSERT_EQ(resS_OK, Open(stShort, MODE_SEND_RECV));
    Speak(stShort);
    Close(stShort);

    SCall stSilent{1, 1};
    ASSERT_EQ(resS_OK, Open(stSilent, MODE_SEND_RECV));
    Close(stSilent);

    // One pair, from the call that spoke. The silent one must report nothing, or there would be
    // four entries.
    ASSERT_EQ(2u, m_vecClosed.size());
    EXPECT_EQ(1u, m_vecClosed[0].m_uPacketsSent);
}

TEST_F(CRtpEngineTest, HearsAnotherSourcePortUnlessItsSocketsAreConnected)
{
    for (const bool bConnected : {false, true})
    {
        m_vecHeard.clear();
        // Set before Open, so that the connection gets its sockets under this setting.
        m_pEngine->ConnectRtpSessionSockets(bConnected);
        SCall stCall{1, 1};
        ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV));

        // Its peer moves; the former one is a stranger now.
        CUdpPeer moved(CSocketAddr("127.0.0.2"));
        ASSERT_EQ(resS_OK, m_pEngine->ModifyConnection(1, 1, moved.GetAddress(), stCall.m_local));
        // Comes from the former peer's socket, to which the connection no longer sends.
        PeerSpeaks(stCall, Bytes(160, 5));
        // The new peer learns the connection's port from this packet: Receive records the sender,
        // and moved answers to it.
        Speak(stCall);
        ASSERT_FALSE(moved.Receive().empty());
        moved.Send(moved.m_sender, MakePacket(0, stCall.m_uSequence, 0, Bytes(160, 6))->GetBytes());
        ASSERT_TRUE(WaitForHeard(1));
        // Both packets were sent, 5 before 6. Unconnected sockets deliver 5 first; connected ones
        // take nothing from the former peer, so 6 is the first to be heard.
        EXPECT_EQ(bConnected ? 6 : 5, m_vecHeard[0].m_packet.back());
        Close(stCall);
    }
}

TEST_F(CRtpEngineTest, AFirewallLearnsOfAPeerWhoOnlySpeaks)
{
    for (const bool bSecure : {false, true}) // Its keys come later.
    {
        SCall stCall{1, 0x80000001};
        ASSERT_EQ(resS_OK, Open(stCall, MODE_INACTIVE, bSecure));
        EXPECT_TRUE(IsSilent(stCall));
        // The second round sets the mode that the connection already has, but the peer has a new
        // port by then, and that one must get its datagram too.
        for (unsigned u = 0; u < 2; ++u)
        {
            ASSERT_EQ(resS_OK, Modify(stCall, MODE_RECV_ONLY));
            // An empty datagram and none at all both read as no bytes, so its arrival is checked
            // before it is read.
            ASSERT_TRUE(stCall.m_stPeer.m_rtp->HasDatagram(nPATIENCE_MS));
            EXPECT_EQ(Bytes(), stCall.m_stPeer.m_rtp->Receive());
            EXPECT_EQ(stCall.m_uPort, stCall.m_stPeer.m_rtp->m_sender.GetPort());
            stCall.m_stPeer.m_rtp.emplace(); // It goes on from another port.
        }
        Close(stCall);
    }
}

TEST_F(CRtpEngineTest, NoiseCostsNoPacketAndNoTick)
{
    SCall stCall{1, 1};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV));
    CUdpPeer stranger;
    // A fixed seed gives the same noise in each run, so a failure can be repeated.
    std::mt19937 random(2);
    for (size_t uPacket = 1; uPacket <= 100; ++uPacket)
    {
        // The first round is without noise, so that the connection has already taken up the peer's
        // stream when the stranger begins.
        for (unsigned u = 0; u < 40 && uPacket > 1; ++u)
        {
            Bytes noise(random() % 200 + 1);
            std::ranges::generate(noise, std::ref(random));
            // Every second datagram begins like a plain RTP header of version 2 and so gets past a
            // check of the first byte.
            noise[0] = u % 2 == 0 ? 0x80 : noise[0];
            // Adds 1 when u is a multiple of 8, so 5 of the 40 go to the RTCP port: 0, 8, 16, 24
            // and 32.
            stranger.Send(stCall.m_uPort + (u % 8 == 0), noise);
        }
        PeerSpeaks(stCall);
        stranger.Send(stranger.GetPort(), Bytes(1)); // When this is there, all before it are.
        stranger.Receive();
        // One tick has to read through up to 40 datagrams and still reach the peer's, which was
        // sent last. A limit on reads in a tick that noise could use up would fail here.
        m_tick.Tick();
        ASSERT_EQ(uPacket, m_vecHeard.size());
        ASSERT_EQ(2, m_vecHeard.back().m_packet.back());
    }

    // Another stream is let in only when the peer has fallen silent.
    uint16_t uSequence = 1000;
    // A well-formed stream with its own SSRC, 42, and rising numbers, so only the peer's presence
    // can keep it out.
    const auto StrangerSpeaks = [&] {
        ++uSequence;
        stranger.Send(stCall.m_uPort, MakePacket(0, uSequence, 160 * uSequence, Bytes(160, 9), 42)->GetBytes());
    };
    PeerSpeaks(stCall);
    StrangerSpeaks();
    StrangerSpeaks();
    PeerSpeaks(stCall);
    // 100 packets from the loop and two from the peer. Had the stranger been let in between them,
    // index 101 would hold a 9.
    ASSERT_TRUE(WaitForHeard(102));
    EXPECT_EQ(2, m_vecHeard[101].m_packet.back());
    // Sends again at every check, since what arrives before the peer counts as silent is dropped.
    EXPECT_TRUE(m_tick.TickUntil([&] {
        StrangerSpeaks();
        return m_vecHeard.back().m_packet.back() == 9;
    }));
}

TEST_F(CRtpEngineTest, ASecureCallPassesNothingWithoutKeys)
{
    SCall stCall{1, 0x80000001};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV, true));
    Speak(stCall);
    PeerSpeaks(stCall);
    // Makes sure that the peer's packet has been read and refused, not just that it has yet to
    // arrive.
    Drain(stCall);
    // Closed before the checks, so that they cover a goodbye as well: without keys it must not go
    // out in the clear.
    Close(stCall);
    EXPECT_TRUE(m_vecHeard.empty());
    EXPECT_TRUE(IsSilent(stCall));
    EXPECT_FALSE(stCall.m_stPeer.m_rtcp->HasDatagram());

    SCall stPlain{2, 2};
    ASSERT_EQ(resS_OK, Open(stPlain, MODE_SEND_RECV));
    // Keys are refused for a connection that was opened as a plain one.
    EXPECT_EQ(resFE_RTP_NOT_SECURE, SetKeys(stPlain));
}

TEST_F(CRtpEngineTest, ASecureCallPassesPacketsAsTheyAreAndNeverUsesANumberTwice)
{
    SCall stCall{1, 0x80000001};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV, true));
    ASSERT_EQ(resS_OK, SetKeys(stCall));
    Speak(stCall, Bytes(250));
    const auto pFirst = Hear(stCall);
    // 250 + 12 bytes. Neither this length nor the 330 below is a whole number of 20 ms packets, so
    // a connection that regrouped the payload would change it.
    EXPECT_EQ(262u, pFirst->GetSize());
    // A low start leaves at least 65535 - 16384 = 49151 numbers before the first rollover.
    EXPECT_LE(pFirst->GetSequence(), 0x4000);
    PeerSpeaks(stCall, Bytes(330, 3));
    ASSERT_TRUE(WaitForHeard(1));
    EXPECT_EQ(100, ToPacket(m_vecHeard[0].m_packet)->GetSequence());
    EXPECT_EQ(342u, m_vecHeard[0].m_packet.size());

    // An SRTCP packet ends with 4 bytes of flag and index and, here, a 10-byte tag, hence the last
    // 14. Anything below 8 + 14 bytes, such as no datagram at all, gives 0, which no encrypted
    // packet can give.
    const auto receiveIndex = [&] {
        const Bytes datagram = stCall.m_stPeer.m_rtcp->Receive();
        return datagram.size() < 22 ? 0 : CByteReader(std::span(datagram).last(14)).Read<uint32_t>();
    };
    // The top bit says that the packet is encrypted; the index below it starts from 0.
    EXPECT_EQ(0x80000000, receiveIndex());

    // The hold is set twice, as a repeated hold must not disturb the numbering either.
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_INACTIVE));
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_INACTIVE));
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_SEND_RECV));
    // The same key again: starting over with a number or an RTCP index would use the same key
    // stream twice.
    ASSERT_EQ(resS_OK, SetKeys(stCall));
    Speak(stCall);
    const auto pResumed = Hear(stCall);
    EXPECT_EQ(pFirst->GetSequence() + 1, pResumed->GetSequence());
    // The difference is unsigned, so a step backwards would become a huge value and fail as well.
    EXPECT_LT(pResumed->GetTimestamp() - pFirst->GetTimestamp(), 60000 * uRTP_UNITS_PER_MS);
    Close(stCall);
    // Reads what the close has left behind. Each index must be one above the last, without repeat
    // or gap; the first condition forces at least one read, so that an empty socket cannot pass.
    for (uint32_t uIndex = 0x80000001; uIndex == 0x80000001 || stCall.m_stPeer.m_rtcp->HasDatagram(); ++uIndex)
    {
        ASSERT_EQ(uIndex, receiveIndex());
    }
}

// The DSP counts rollovers from 0 whenever it is given a key.
TEST_F(CRtpEngineTest, AKeyThatIsUsedAgainAfterARolloverHasAnotherSsrc)
{
    SCall stCall{1, 0x80000001};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV, true));
    // Takes the number as given, unlike Speak, so that a test can bring about a rollover with a
    // few packets.
    const auto speak = [&](uint16_t uSequence) {
        m_pEngine->ProcessOutgoingPacket(1, stCall.m_uId, MakePacket(0, uSequence, 0, Bytes(1)));
    };
    // Sets a key and tells whether the SSRC became another one. A new SSRC must also begin with a
    // number below 0x4000, far from its first rollover.
    const auto changesSsrc = [&](uint8_t uKey) {
        uint32_t uFormer = 0;
        m_pEngine->GetRtpSsrc(1, stCall.m_uId, uFormer);
        EXPECT_EQ(resS_OK, SetKeys(stCall, uKey));
        uint16_t uSequence = 0;
        uint32_t uSsrc = 0;
        uint32_t uTimestamp = 0;
        m_pEngine->GetRtpFields(1, stCall.m_uId, uSequence, uSsrc, uTimestamp);
        EXPECT_TRUE(uSsrc == uFormer || uSequence < 0x4000);
        return uSsrc != uFormer;
    };

    EXPECT_FALSE(changesSsrc(1));
    speak(0x4000);
    // The key is used again, but the numbers have not rolled over, so the SSRC may stay.
    EXPECT_FALSE(changesSsrc(1));
    // Each step is below half the range of 65536 and so counts as forward: 0x4000 to 0xB000 is
    // 28672, and 0xB000 to 2 is 20482, across the rollover.
    speak(0xB000);
    speak(2);
    // The last argument decides here: after a rollover only true calls for a new beginning.
    EXPECT_FALSE(m_pEngine->MustBeginAnew(1, stCall.m_uId, false));
    EXPECT_TRUE(m_pEngine->MustBeginAnew(1, stCall.m_uId, true));
    // Another key may go with the old SSRC, as the two were not used together before. Giving key 2
    // once more forces a new SSRC, and that one has no rollover behind it, so the third time
    // changes nothing.
    EXPECT_FALSE(changesSsrc(2));
    EXPECT_TRUE(changesSsrc(2));
    EXPECT_FALSE(changesSsrc(2));

    // Nor can the peer place what comes after a long hold.
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_RECV_ONLY));
    // These 30001 numbers pass while nothing is sent. The peer sees only the jump, and a receiver
    // that guesses the rollover from the nearest number can be off once a jump nears 32768.
    for (uint16_t uSequence = 0; uSequence <= 30000; ++uSequence)
    {
        speak(uSequence);
    }
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_SEND_RECV));
    // Now even false calls for it, and the new SSRC on the next line settles it for both.
    EXPECT_TRUE(m_pEngine->MustBeginAnew(1, stCall.m_uId, false));
    EXPECT_TRUE(changesSsrc(2));
    EXPECT_FALSE(m_pEngine->MustBeginAnew(1, stCall.m_uId, true));
}

TEST_F(CRtpEngineTest, ASecurePeerIsLostWhenItsNumbersHaveRolledOverAndAnotherCallHasItsChannel)
{
    SCall stCall{1, 0x80000001};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV, true));
    ASSERT_EQ(resS_OK, SetKeys(stCall));
    // Puts the connection on hold and lets another call use channel 1 for a moment, then asks
    // whether the peer is lost.
    const auto lendChannel = [&] {
        SCall stOther{1, 2};
        EXPECT_EQ(resS_OK, Modify(stCall, MODE_INACTIVE));
        EXPECT_EQ(resS_OK, Open(stOther, MODE_SEND_RECV));
        Close(stOther);
        return m_pEngine->HasLostPeer(1, stCall.m_uId);
    };

    // The peer starts at 64535 and later sends 1000, a step of 2001 across the rollover.
    stCall.m_uSequence = UINT16_MAX - 1000;
    PeerSpeaks(stCall);
    ASSERT_TRUE(WaitForHeard(1));
    // The channel has been lent, but no number has rolled over yet.
    EXPECT_FALSE(lendChannel());
    ASSERT_EQ(resS_OK, Modify(stCall, MODE_SEND_RECV));
    stCall.m_uSequence = 1000;
    PeerSpeaks(stCall);
    ASSERT_TRUE(WaitForHeard(2));
    // A rollover alone does no harm while the connection keeps its channel; the next line adds the
    // second condition.
    EXPECT_FALSE(m_pEngine->HasLostPeer(1, stCall.m_uId));
    EXPECT_TRUE(lendChannel());
    // Only our own key is new here, and the peer stays lost. It takes a new key for the peer's
    // direction to find it again.
    ASSERT_EQ(resS_OK, SetKeys(stCall, 2));
    EXPECT_TRUE(m_pEngine->HasLostPeer(1, stCall.m_uId));
    ASSERT_EQ(resS_OK, SetKeys(stCall, 2, 1));
    EXPECT_FALSE(m_pEngine->HasLostPeer(1, stCall.m_uId));
}

TEST_F(CRtpEngineTest, SelectsTheFirstCodecThatFitsAndKeepsItOnARefusal)
{
    // A time that is no multiple of 30 ms shows that G.723.1 was passed over, as its frames last
    // 30 ms: 20 in the second case and 40 in the fifth come from PCMU. G.729 has frames of 10 ms
    // and cannot make 25, which PCMU can.
    const struct
    {
        std::vector<ECompressionAlgorithm> m_vecAlgorithms;
        uint16_t m_uMin;
        uint16_t m_uMax;
        uint16_t m_uSelected; // 0: refused.
    } astCases[] = {{{eALGORITHM_G723}, 20, 30, 30},
                    {{eALGORITHM_G723_63, eALGORITHM_PCMU}, 20, 30, 20},
                    {{eALGORITHM_G729}, 25, 25, 0},
                    {{eALGORITHM_PCMU}, 25, 25, 25},
                    {{eALGORITHM_G723, eALGORITHM_PCMU}, 40, 60, 40},
                    {{eALGORITHM_PCMU}, 110, 120, 0},
                    {{}, 20, 30, 0},
                    {{eALGORITHM_T38}, 20, 30, 0}};
    SCall stCall{1, 1};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV));
    for (const auto& r : astCases)
    {
        // Built anew for each case, so that a time selected earlier cannot pass for the result of
        // this one.
        stCall.m_local = {MODE_SEND_RECV, r.m_uMin, r.m_uMax, 1, r.m_vecAlgorithms, {}};
        // The cases to be refused ask for MODE_INACTIVE, so a refusal that still changed the mode
        // would silence the connection, and the packets spoken below would not arrive.
        EXPECT_EQ(r.m_uSelected != 0, Modify(stCall, r.m_uSelected != 0 ? MODE_SEND_RECV : MODE_INACTIVE) == resS_OK);
        EXPECT_EQ(r.m_uSelected, stCall.m_local.m_uSelectedPtimeMs);
    }
    // The last case accepted was PCMU with 40 ms, so two packets of 160 bytes leave as one of 320.
    Speak(stCall);
    Speak(stCall);
    EXPECT_EQ(320u, Hear(stCall)->GetPayloadSize());
}

TEST_F(CRtpEngineTest, RefusesWhatCannotBeOpened)
{
    SCall stCall{1, 1};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV));
    const auto open = [&](uint16_t uChannelId, uint32_t uId, EConnectionMode eMode, uint16_t uPort = 0) {
        SCall stOther{uChannelId, uId};
        stOther.m_uPort = uPort;
        return Open(stOther, eMode);
    };
    // Connection 1 exists already, on channel 1.
    EXPECT_EQ(resFE_RTP_NO_CONNECTION, open(2, 1, MODE_INACTIVE));
    // Channel 1 has an active connection and takes no second one.
    EXPECT_EQ(resFE_RTP_NOT_ACTIVATED, open(1, 2, MODE_RECV_ONLY));
    EXPECT_EQ(resFE_RTP_NOTHING_SELECTED, open(2, 2, MODE_UNDEFINED));
    EXPECT_EQ(resFE_RTP_INVALID_ID, open(2, RTP_INVALID_CONNECTIONID, MODE_INACTIVE));
    // The port is taken by the first call; when a port is asked for, no other is searched for.
    EXPECT_TRUE(JxFailed(open(2, 2, MODE_INACTIVE, stCall.m_uPort)));
    EXPECT_EQ(resFE_FAIL, m_pEngine->ModifyConnection(1, 1, Loopback(0), stCall.m_local));
    // Refusals like those above are ordinary and raise no assertion. The three calls below raise
    // one each, and taking them here keeps the destructor's check at 0.
    EXPECT_EQ(0u, m_assertions.Take());

    EXPECT_EQ(resFE_RTP_INVALID_ID, open(uTEST_CHANNELS + 1, 2, MODE_INACTIVE));
    m_pEngine->ProcessOutgoingPacket(0, 1, MakePacket(0, 0, 0, {}));
    EXPECT_EQ(resFE_FAIL, m_pEngine->SetDSFieldValue(eENCODING_NAME_MAX, 1, 0, RTP_INVALID_CONNECTIONID));
    EXPECT_EQ(3u, m_assertions.Take());

    // Together with connection 1 this fills the table, which works out only if the refused calls
    // above have left nothing behind. Many inactive connections may share channel 2.
    for (uint32_t uId = 2; uId <= RTP_MAX_SESSION_INSTANCE; ++uId)
    {
        ASSERT_EQ(resS_OK, open(2, uId, MODE_INACTIVE));
    }
    EXPECT_EQ(resFE_RTP_NO_CONNECTION, open(2, 999, MODE_INACTIVE));
    Close(stCall);
    // The close has freed both a place in the table and channel 1, so an active connection fits
    // again.
    EXPECT_EQ(resS_OK, open(1, 999, MODE_SEND_RECV));
}

TEST_F(CRtpEngineTest, LooksForAFreePortInStepsOfTwo)
{
    const CUdpPeer taken;
    CRtpLocalConnectionDescriptor local;
    CSocketAddr address = CSocketAddr::Inet6AnyAddress();
    m_pEngine->SetRtpBasePort(taken.GetPort());
    ASSERT_EQ(resS_OK, m_pEngine->OpenConnection(1, 1, {}, local, address, false));
    EXPECT_GT(address.GetPort(), taken.GetPort());
    // Steps of two keep the parity of the base port, which leaves the port between for RTCP.
    EXPECT_EQ(taken.GetPort() % 2, address.GetPort() % 2);

    // Port 65535 is taken from here on, if it was not before, so the search from there has nowhere
    // to go and must fail instead of starting again from 0.
    const CUdpPeer last(Loopback(65535));
    address = CSocketAddr::Inet6AnyAddress();
    m_pEngine->SetRtpBasePort(65535);
    EXPECT_TRUE(JxFailed(m_pEngine->OpenConnection(1, 2, {}, local, address, false)));
}

TEST_F(CRtpEngineTest, AConnectionMovesBetweenChannelsWithItsMode)
{
    SCall stFirst{1, 1};
    // Opened without a channel, though already with the mode that it will have on one.
    SCall stMoving{RTP_INVALID_CHANNELID, 2};
    ASSERT_EQ(resS_OK, Open(stFirst, MODE_SEND_RECV));
    ASSERT_EQ(resS_OK, Open(stMoving, MODE_SEND_RECV));
    // The connection comes first, then the channel: channel 1 is still held by the first call,
    // which is active.
    EXPECT_EQ(resFE_FAIL, m_pEngine->BindConnection(2, 1));
    // No Modify follows; the connection speaks at once, as it has kept its mode.
    ASSERT_EQ(resS_OK, m_pEngine->BindConnection(2, 2));
    stMoving.m_uChannelId = 2;
    Speak(stMoving);
    EXPECT_EQ(172u, Hear(stMoving)->GetSize());

    ASSERT_EQ(resS_OK, m_pEngine->UnbindConnection(2));
    EXPECT_EQ(resFE_FAIL, m_pEngine->UnbindConnection(2));
    // Without a channel this packet is dropped. Were it sent late, the Hear further down would
    // read its 1 instead of the 4.
    Speak(stMoving);
    EXPECT_TRUE(IsSilent(stMoving));

    // A hold frees the channel for another connection, though the first call still belongs to it.
    ASSERT_EQ(resS_OK, Modify(stFirst, MODE_INACTIVE));
    ASSERT_EQ(resS_OK, m_pEngine->BindConnection(2, 1));
    // The first call cannot become active again while the other one holds the channel.
    EXPECT_EQ(resFE_FAIL, Modify(stFirst, MODE_RECV_ONLY));
    Speak(stFirst);
    // Closing the inactive call must not take the channel away from the one that now uses it.
    Close(stFirst);
    stMoving.m_uChannelId = 1;
    Speak(stMoving, Bytes(160, 4));
    EXPECT_EQ(4, Hear(stMoving)->GetPayload()[0]);
    PeerSpeaks(stMoving);
    ASSERT_TRUE(WaitForHeard(1));
    EXPECT_EQ(1, m_vecHeard[0].m_uChannelId);
}

TEST_F(CRtpEngineTest, MovesFromIpv4ToIpv6OnItsPortWithItsSsrc)
{
    SCall stCall{1, 1};
    // Bound before anything else, so that a machine without IPv6 skips the test.
    SRtpPeer stIpv6(CSocketAddr::eINET6_LOOPBACK);
    if (!stIpv6.m_rtp->IsBound())
    {
        GTEST_SKIP() << "No IPv6 on the loopback";
    }
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV, false, CSocketAddr::eINET));
    Speak(stCall);
    stCall.m_local.m_localAddr = stIpv6.m_rtp->GetAddress();
    ASSERT_EQ(resS_OK, m_pEngine->ModifyConnection(1, 1, stIpv6.m_rtp->GetAddress(), stCall.m_local));
    Speak(stCall);
    // One packet went to each peer, and both must carry the same SSRC.
    EXPECT_EQ(Hear(stCall)->GetSsrc(), ToPacket(stIpv6.m_rtp->Receive())->GetSsrc());
    EXPECT_EQ(stCall.m_uPort, stIpv6.m_rtp->m_sender.GetPort());
    // The counters go on over the move: one packet before it and one after it.
    EXPECT_EQ(2u, Close(stCall).m_uPacketsSent);
    EXPECT_FALSE(stIpv6.m_rtcp->Receive().empty());
}

TEST_F(CRtpEngineTest, LoopsTheNetworkBack)
{
    SCall stCall{1, 1};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_NETWORK_LOOPBACK));
    // Only a header's length, with no payload, so it is not sent back. The 13 bytes are the first
    // to return, and unchanged, although their first byte, 7, is no RTP version 2.
    stCall.m_stPeer.m_rtp->Send(stCall.m_uPort, Bytes(12, 7));
    stCall.m_stPeer.m_rtp->Send(stCall.m_uPort, Bytes(13, 7));
    ASSERT_TRUE(m_tick.TickUntil([&] { return !IsSilent(stCall); }));
    EXPECT_EQ(Bytes(13, 7), stCall.m_stPeer.m_rtp->Receive());
    EXPECT_TRUE(m_vecHeard.empty());
}

TEST_F(CRtpEngineTest, SettingsGoToTheDefaultsOrToOneConnection)
{
    // The invalid ids stand for the defaults, which a connection takes over when it is opened.
    constexpr uint16_t uALL = RTP_INVALID_CHANNELID;
    constexpr uint32_t uANY = RTP_INVALID_CONNECTIONID;
    // Asks the socket itself, so it shows what is really in force and not what the engine has
    // noted.
    const auto getTos = [&] {
        int nSocket = -1;
        int nTos = 0;
        socklen_t uSize = sizeof nTos;
        m_pEngine->GetSocketHandle(1, 1, nSocket);
        getsockopt(nSocket, IPPROTO_IP, IP_TOS, &nTos, &uSize);
        return nTos;
    };
    // Must come before Open: only then does the new connection begin with it.
    m_pEngine->SetDSFieldValue(eENCODING_NAME_MAX, 0xB8, uALL, uANY);
    SCall stCall{1, 1};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV));
    EXPECT_EQ(0xB8, getTos());
    EXPECT_EQ(resS_OK, m_pEngine->SetDSFieldValue(eENCODING_NAME_PCMU, 0x20, 1, 1));
    EXPECT_EQ(0x20, getTos());

    EXPECT_EQ(resS_OK,
              m_pEngine->SetDynamicPayloadType(eENCODING_NAME_TELEPHONE_EVENT, 101, 1, 1, eENCODING_MODE_SENDRECV));
    EXPECT_TRUE(m_pEngine->GetPayloadTypesChanged(1, 1));
    // Reading the flag clears it.
    EXPECT_FALSE(m_pEngine->GetPayloadTypesChanged(1, 1));
    EXPECT_EQ(101, m_pEngine->GetPayloadType(eENCODING_NAME_TELEPHONE_EVENT, 1, 1, eENCODING_MODE_RECV));
    // Neither this pair nor the next names connection 1 on its own channel, and both get 72, even
    // for PCMU, whose fixed type is 0.
    EXPECT_EQ(72, m_pEngine->GetPayloadType(eENCODING_NAME_TELEPHONE_EVENT, uALL, 1, eENCODING_MODE_RECV));
    EXPECT_EQ(72, m_pEngine->GetPayloadType(eENCODING_NAME_PCMU, 2, 1, eENCODING_MODE_RECV));

    EXPECT_EQ(resFE_FAIL, m_pEngine->EnableRedundancy(true, 1, 1));
    // Accepted with the invalid connection id, though a channel is named, and it sets the default:
    // below, the defaults say enabled while connection 1 does not.
    EXPECT_EQ(resS_OK, m_pEngine->EnableRedundancy(true, 1, uANY));
    EXPECT_EQ(resFE_FAIL, m_pEngine->EnableFec(true, uALL, uANY));
    EXPECT_EQ(resS_OK, m_pEngine->SetRedundancyLevel(5, uALL, uANY));
    // 5 is the highest level, and the refusal leaves it in place.
    EXPECT_EQ(resFE_FAIL, m_pEngine->SetRedundancyLevel(6, uALL, uANY));
    EXPECT_EQ(5, m_pEngine->GetRedundancyLevel(uALL, uANY));
    EXPECT_TRUE(m_pEngine->IsRedundancyEnabled(uALL, uANY));
    EXPECT_FALSE(m_pEngine->IsRedundancyEnabled(1, 1));
}

TEST_F(CRtpEngineTest, InAConferenceEachPartyHearsTheOtherTwo)
{
    // 240 samples of one level, which is 30 ms. The connections use the same packet time, so one
    // packet in makes one packet out.
    const auto level = [](int nSample) { return Bytes(240, linear2ulaw(static_cast<int16_t>(nSample))); };
    SCall stA{1, 1};
    SCall stB{1, 2};
    stA.m_local.m_uMinPtimeMs = stB.m_local.m_uMinPtimeMs = 30;
    // The engine sends A-law to B while B itself sends u-law, so the mix has to be made from
    // linear samples.
    stB.m_local.m_vecAlgorithms = {eALGORITHM_PCMA};
    ASSERT_EQ(resS_OK, Open(stA, MODE_SEND_RECV));
    ASSERT_EQ(resS_OK, Open(stB, MODE_INACTIVE));
    // Refused while a party is active, so A must be put on hold first; nor can a connection be
    // joined with itself.
    EXPECT_EQ(resFE_FAIL, m_pEngine->ConferenceIn(1, 1, 2));
    ASSERT_EQ(resS_OK, Modify(stA, MODE_INACTIVE));
    EXPECT_EQ(resFE_FAIL, m_pEngine->ConferenceIn(1, 1, 1));
    ASSERT_EQ(resS_OK, m_pEngine->ConferenceIn(1, 1, 2));
    // As long as the conference lasts, its parties' modes cannot be changed.
    EXPECT_EQ(resFE_FAIL, Modify(stA, MODE_INACTIVE));

    // Levels: what the line, A and B say (0: no packet), and what they hear.
    const struct
    {
        bool m_bHold;
        std::array<int, 3> m_anSaid;
        std::array<int, 3> m_anHeard;
    } astCycles[] = {{false, {1000, 2000, 4000}, {6000, 5000, 3000}},
                     {false, {1000, 2000, 0}, {2000, 1000, 3000}},
                     {false, {30000, 30000, -30000}, {0, 0, 32767}},
                     {true, {1000, 2000, 4000}, {0, 4000, 2000}}};
    uint32_t uSsrc = 0;
    m_pEngine->GetRtpSsrc(1, 1, uSsrc);
    // Each hears the sum of the other two. In the first cycle the line gets 2000 + 4000 = 6000, A
    // 1000 + 4000 = 5000 and B 1000 + 2000 = 3000. In the second B sends nothing and adds nothing.
    // In the third 30000 + 30000 is cut to 32767 for B, while the other sums are 0. On hold the
    // line drops out, and A and B hear only each other.
    for (const auto& [bHold, anSaid, anHeard] : astCycles)
    {
        m_vecHeard.clear();
        m_pEngine->HoldConference(1, bHold);
        PeerSpeaks(stA, level(anSaid[1]));
        // What the parties say is read before the line speaks, so that this cycle's mix can hold
        // it.
        Drain(stA);
        if (anSaid[2] != 0)
        {
            PeerSpeaks(stB, level(anSaid[2]));
            Drain(stB);
        }
        Speak(stA, level(anSaid[0]));

        ASSERT_EQ(bHold ? 0u : 1u, m_vecHeard.size());
        const auto pToA = Hear(stA);
        // The mix goes out under the connection's own SSRC, not that of a speaker.
        EXPECT_EQ(uSsrc, pToA->GetSsrc());
        // G.711 rounds, more coarsely the louder the sample, so a sixteenth is allowed: 375 for
        // 6000. An expected 0 must be met exactly. On hold there is no packet to read, and 0 takes
        // its place.
        EXPECT_NEAR(anHeard[0], bHold ? 0 : ulaw2linear(m_vecHeard[0].m_packet.back()), anHeard[0] / 16);
        EXPECT_NEAR(anHeard[1], ulaw2linear(pToA->GetPayload().back()), anHeard[1] / 16);
        EXPECT_NEAR(anHeard[2], alaw2linear(Hear(stB)->GetPayload().back()), anHeard[2] / 16);
    }

    ASSERT_EQ(resS_OK, m_pEngine->ConferenceOut(1, 1, 2));
    EXPECT_EQ(resFE_FAIL, m_pEngine->HoldConference(1, true));
    // A can be changed again and is heard by the line alone. The last cycle was on hold, so
    // m_vecHeard is empty and one packet is enough.
    ASSERT_EQ(resS_OK, Modify(stA, MODE_RECV_ONLY));
    PeerSpeaks(stA);
    ASSERT_TRUE(WaitForHeard(1));

    // The engine's end finds one running.
    ASSERT_EQ(resS_OK, Modify(stA, MODE_INACTIVE));
    ASSERT_EQ(resS_OK, m_pEngine->ConferenceIn(1, 1, 2));
    // Leaves a packet inside the conference, which the destructor then expects back in the pool.
    PeerSpeaks(stA, level(1));
    Drain(stA);
}

TEST_F(CRtpEngineTest, CallsComeAndGoBesideOneThatRuns)
{
    SCall stCall{1, 1};
    ASSERT_EQ(resS_OK, Open(stCall, MODE_SEND_RECV));
    std::atomic<bool> bDone = false;
    // Declared after what it captures, so it is joined before those are destroyed, even when an
    // ASSERT leaves the test early.
    std::jthread signalling([&] {
        for (unsigned u = 0; u < 200; ++u)
        {
            SCall stOther{2, 2};
            EXPECT_EQ(resS_OK, Open(stOther, MODE_SEND_RECV, true));
            EXPECT_EQ(resS_OK, SetKeys(stOther));
            Speak(stOther);
            // The connection leaves its channel and returns while the other thread keeps sending,
            // so the engine's tables change under a running call.
            EXPECT_EQ(resS_OK, m_pEngine->UnbindConnection(2));
            EXPECT_EQ(resS_OK, m_pEngine->BindConnection(2, 2));
            Close(stOther);
        }
        bDone = true;
    });
    while (!bDone)
    {
        Speak(stCall);
        // Each packet must come out whole, whatever the other thread is doing to its own
        // connection.
        ASSERT_EQ(172u, Hear(stCall)->GetSize());
        std::this_thread::yield();
    }
}

} // namespace JxTech
