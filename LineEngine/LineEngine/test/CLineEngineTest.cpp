/*
 * Runs the line engine against a played board and checks what phones hear, what the engine reports
 * and what packets it sends. The fixture builds the board and the lines, and puts CListener in the
 * place of the engine's managers and packet sink. Do gives the board a command and then waits for
 * events, from the engine by way of CListener or from the board by way of CPlayedEvents. Events
 * arrive from other threads, so the tests wait for them instead of looking at once. On the way out
 * the fixture checks that no assertion was left unclaimed and that the packets are back in their
 * pool.
 */
#include "LineEngine/CMohStream.h"
#include "LineEngine/testing/CPlayedLines.h"
#include "MediaTransport/testing/MediaBench.h"
#include "VoicePrompts/CHexAndDigitPlayer.h"
#include "VoicePrompts/Prompts.h"
#include "platform/Root.h"
#include "platform/played/CPlayedEvents.h"
#include "platform/testing/CBoardCopy.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <set>
#include <sys/stat.h>
#include <thread>
#include <tiffio.h>

namespace JxTech
{

namespace
{

// Hears what the line engine tells and sends, and passes the packets on to the media transport.
class CListener final : public IPotsMgr,
                        public IPstnMgr,
                        public IMachineDetectionMgr,
                        public IDspFailureMgr,
                        public IRtpOutgoingPacket,
                        public IT38OutgoingPacket
{
public:
    // Takes one occurrence of the event out of the set, so waiting twice needs two of them. An
    // event that came before the call counts as well, and the order in which events arrived is not
    // looked at.
    bool WaitFor(const std::string& rstrEvent)
    {
        std::unique_lock lock(m_mutex);
        // Erasing by iterator removes a single entry; erasing by value would drop the equal ones
        // too. The comma only turns the erasure into true.
        return m_changed.wait_for(lock, std::chrono::seconds(30), [&] { return m_setEvents.contains(rstrEvent); }) &&
               (m_setEvents.erase(m_setEvents.find(rstrEvent)), true);
    }

    // Counts what is left after WaitFor has taken its share, so zero after the expected waits
    // means that nothing was told twice.
    size_t Count(const std::string& rstrEvent)
    {
        const std::lock_guard lock(m_mutex);
        return m_setEvents.count(rstrEvent);
    }

    // All that the endpoint has sent, once there are so many more.
    std::vector<Bytes> WaitForPackets(uint16_t uEndPoint, size_t uMore)
    {
        std::unique_lock lock(m_mutex);
        // The goal is fixed on entry: with 12 packets recorded and one more asked for, it waits
        // for 13. A timeout fails the test but still returns what there is, earlier packets
        // included.
        const size_t uCount = m_mapPackets[uEndPoint].size() + uMore;
        EXPECT_TRUE(m_changed.wait_for(lock, std::chrono::seconds(30),
                                       [&] { return m_mapPackets[uEndPoint].size() >= uCount; }));
        return m_mapPackets[uEndPoint];
    }

    // Has to be set before the listener becomes the packet manager, since each RTP packet is
    // passed on through it without a check.
    IRtpOutgoingPacket* m_pRtpSink = nullptr;

private:
    void Tell(unsigned uEndPoint, const std::string& rstrEvent)
    {
        const std::lock_guard lock(m_mutex);
        m_setEvents.insert(std::to_string(uEndPoint) + " " + rstrEvent);
        m_changed.notify_all();
    }

    void ProcessOutgoingPacket(uint16_t uEndPoint, uint32_t uId, std::unique_ptr<CRtpPacket> pPacket) override
    {
        {
            const std::lock_guard lock(m_mutex);
            // The bytes are copied here because the packet itself is moved away below.
            m_mapPackets[uEndPoint].push_back(ToBytes(pPacket->GetBytes()));
            m_changed.notify_all();
        }
        // Called after the lock is gone, so the transport never runs while the listener's mutex is
        // held.
        m_pRtpSink->ProcessOutgoingPacket(uEndPoint, uId, std::move(pPacket));
    }
    void ProcessOutgoingPacket(uint16_t uEndPoint, uint32_t uId, std::span<const uint8_t> ifp, unsigned uDuplicates,
                               ET38FrameType eType) override
    {
        // Fax packets are passed on but not recorded, so WaitForPackets sees RTP only.
        CT38Connection::Instance()->ProcessOutgoingPacket(uEndPoint, uId, ifp, uDuplicates, eType);
    }
    void RepeatOutgoingPacket(uint16_t) override {}

    // The braces build a string of two characters, so key 5 pressed on port 1 is told as "1 +5"
    // and its release as "1 -5".
    void DtmfDetectA(unsigned u, char c) override { Tell(u, {'+', c}); }
    void DtmfTerminatedA(unsigned u, char c) override { Tell(u, {'-', c}); }
    void DialDtmfStringTerminatedA(unsigned u) override { Tell(u, "dialled"); }
    void CallerIdTerminatedA(unsigned u, bool b) override { Tell(u, b ? "caller id sent" : "caller id failed"); }
    void VmwiTerminatedA(unsigned u, bool b) override { Tell(u, b ? "lamp sent" : "lamp failed"); }
    void OnHookDetectA(unsigned u) override { Tell(u, "on hook"); }
    void OffHookDetectA(unsigned u) override { Tell(u, "off hook"); }
    void FlashDetectedA(unsigned u) override { Tell(u, "flash"); }
    void PowerProtectionStartA(unsigned, unsigned) override {}
    void PowerProtectionEndDetectA(unsigned) override {}
    void PowerProtectionLowerILoopDetectA(unsigned, unsigned) override {}
    void ToneDetectedA(unsigned u, EToneDetectionTypeMsg e) override { Tell(u, e == DIALTONE ? "dial tone" : "busy"); }
    void RingOnDetectA(unsigned u, unsigned) override { Tell(u, "rung"); }
    void RingOffDetectA(unsigned) override {}
    void CallerIdDetectedA(unsigned u, const CCallerIdInfo& r) override { Tell(u, ("from " + r.GetNumber()).CStr()); }
    void LineTakenA(unsigned u) override { Tell(u, "taken"); }
    void RemotePartyHangupA(unsigned u) override { Tell(u, "gone"); }
    void FlashTerminatedA(unsigned u) override {}
    void SilencePeriodDetectedA(unsigned u, unsigned, unsigned) override { Tell(u, "silence"); }
    void EvCallDiscriminatorEvent(unsigned u, uint32_t, const CCallDiscriminatorEvent& r) override
    {
        Tell(u, r.GetActionTypeName());
    }
    // A failure belongs to no end point, so it goes under number 0, which none of them has.
    void DspFailure() override { Tell(0, "failure"); }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // A multiset, because the same event may come several times before a test asks for it.
    std::multiset<std::string> m_setEvents;
    std::map<uint16_t, std::vector<Bytes>> m_mapPackets;
};

// Three phones, a network line and two B channels on the played board.
class CLineEngineTest : public testing::Test
{
protected:
    CLineEngineTest()
    {
        // Device files count from 0 and ports from 1, so line-3 is Port4. It must be changed
        // before the board is made, which then plays a network line there instead of a phone.
        std::string strLine = m_copy.Read("/dev/fxx/line-3");
        m_copy.Write("/dev/fxx/line-3", strLine.replace(strLine.find("fxs"), 3, "fxo"));
        m_pBoard = std::make_unique<CPlayedBoard>();
        m_pEvents = std::make_unique<CPlayedEvents>(*m_pBoard);
        Start();
    }

    ~CLineEngineTest() override
    {
        // The lines go first, so that packets they still hold return to the pool and assertions
        // raised while they shut down are counted. A test that provokes assertions on purpose has
        // to take them itself beforehand.
        m_pLines.reset();
        EXPECT_EQ(m_assertions.Take(), 0u);
        EXPECT_EQ(CRtpPacketPool::Instance()->GetFreeCount(), m_uFreePackets);
    }

    void Start()
    {
        // The old lines must be gone before new ones open the same devices; the assignment alone
        // would build the new set while the old one still ran.
        m_pLines.reset();
        m_pLines = std::make_unique<CPlayedLines>(std::vector{eEND_POINT_FXS, eEND_POINT_FXS, eEND_POINT_FXS,
                                                              eEND_POINT_FXO, eEND_POINT_ISDN, eEND_POINT_ISDN},
                                                  &m_listener);
        // Only the first start sets the mark, so a packet lost in a later restart still shows up
        // at the end.
        m_uFreePackets = m_uFreePackets != 0 ? m_uFreePackets : CRtpPacketPool::Instance()->GetFreeCount();
        m_listener.m_pRtpSink = m_pLines->m_pRtpEngine;
        // The listener takes the place of the RTP engine for outgoing packets and hands them on to
        // it.
        Engine().SetPacketMgr(&m_listener, &m_listener, m_pLines->m_pRtpEngine);
        Engine().SetPotsMgr(&m_listener, nullptr);
        Engine().SetPstnMgr(&m_listener, nullptr);
        Engine().SetMachineDetectionMgr(&m_listener);
    }

    CLineEngine& Engine() { return *m_pLines->m_pEngine; }

    // Gives the board a command, if any, and waits for its events and the line engine's, which begin with a digit.
    testing::AssertionResult Do(std::string_view command, std::initializer_list<std::string> events = {})
    {
        if (const std::string strError = command.empty() ? "" : m_pBoard->Do(command); !strError.empty())
        {
            return testing::AssertionFailure() << strError;
        }
        for (const std::string& rstrEvent : events)
        {
            // The engine's events begin with the number of the end point and the board's with a
            // name such as "Port1", so the first character tells whom to ask.
            if (!(std::isdigit(rstrEvent[0]) ? m_listener.WaitFor(rstrEvent) : m_pEvents->WaitFor(rstrEvent)))
            {
                return testing::AssertionFailure()
                       << "no " << rstrEvent << " among " << testing::PrintToString(m_pEvents->Take());
            }
        }
        return testing::AssertionSuccess();
    }

    // Waits for the off-hook event before reserving the channel, so a test goes on with a phone
    // that the engine knows to be lifted.
    void Lift(unsigned uPort)
    {
        EXPECT_TRUE(Do("Port" + std::to_string(uPort) + " lift", {std::to_string(uPort) + " off hook"}));
        EXPECT_TRUE(Engine().ReserveChannel(uPort, true));
    }

    // Returns once Port2 has heard Port1. The 1000 Hz tone goes on playing, and later expectations
    // of 1000 build on that.
    void Call(bool bSecure = false)
    {
        Lift(1);
        Lift(2);
        EXPECT_TRUE(m_pLines->Connect(1, 2, bSecure));
        EXPECT_TRUE(Do("Port1 tone 1000", {"Port2 hears 1000"}));
    }

    CAssertionCount m_assertions;
    // The order of the members matters: they are destroyed from the last to the first, so the
    // board and the listener outlive the lines that use them, and the copied files outlive the
    // board.
    CBoardCopy m_copy;
    CListener m_listener;
    std::unique_ptr<CPlayedBoard> m_pBoard;
    std::unique_ptr<CPlayedEvents> m_pEvents;
    std::unique_ptr<CPlayedLines> m_pLines;
    unsigned m_uFreePackets = 0;
};

// Reads a header field at a byte offset; in an RTP header the sequence number is at 2 and the SSRC
// at 8.
template <typename T>
T Field(const Bytes& rvecPacket, size_t uOffset)
{
    return CByteReader(std::span(rvecPacket).subspan(uOffset)).Read<T>();
}

} // namespace

TEST_F(CLineEngineTest, ALiftedPhoneHearsDialToneAndItsKeysAreTold)
{
    Lift(1);
    // The channel is already reserved by Lift, and a second reservation must be refused.
    EXPECT_FALSE(Engine().ReserveChannel(1, true));
    Engine().StartToneA(1, CToneProfile::eTONE_DIAL, true, false);
    ASSERT_TRUE(Do("", {"Port1 hears 350+440"}));
    ASSERT_TRUE(Do("Port1 dial 5#", {"1 +5", "1 -5", "1 +#", "1 -#"}));
    // Do has taken one press and one release of key 5, so one left over would mean it was told
    // twice.
    EXPECT_EQ(m_listener.Count("1 +5") + m_listener.Count("1 -5"), 0u);

    // Drops what was heard so far, so that the silence awaited next is the one that follows the
    // stop.
    m_pEvents->Take();
    Engine().StopToneS(1);
    ASSERT_TRUE(Do("", {"Port1 hears silence"}));
    Engine().DialDtmfStringA(1, "7", 0, 0, 0);
    EXPECT_TRUE(Do("", {"Port1 hears digit 7", "1 dialled"}));
    EXPECT_TRUE(Do("Port1 flash", {"1 flash"}));
    EXPECT_TRUE(Do("Port1 hangup", {"1 on hook"}));
}

TEST_F(CLineEngineTest, VoiceFlowsBothWaysInTheConnectionsPackets)
{
    Call();
    EXPECT_TRUE(Do("Port2 tone 700", {"Port1 hears 700"}));

    uint32_t uSsrc = 0;
    m_pLines->m_pRtpEngine->GetRtpSsrc(1, CPlayedLines::GetConnectionId(1), uSsrc);
    const std::vector<Bytes> vecPackets = m_listener.WaitForPackets(1, 1);
    for (uint16_t uIndex = 0; const Bytes& rvecPacket : vecPackets)
    {
        // A header of 12 bytes and 160 samples of one byte, which is 20 ms at 8000 samples a
        // second.
        ASSERT_EQ(rvecPacket.size(), 172u);
        // The mask removes the marker bit, leaving the payload type; 0 is mu-law.
        EXPECT_EQ(rvecPacket[1] & 0x7F, 0);
        // The cast keeps the sum in 16 bits, so a sequence that starts at 65535 is expected to go
        // on with 0.
        EXPECT_EQ(Field<uint16_t>(rvecPacket, 2), uint16_t(Field<uint16_t>(vecPackets[0], 2) + uIndex++));
        EXPECT_EQ(Field<uint32_t>(rvecPacket, 8), uSsrc);
    }

    m_pEvents->Take();
    Engine().StopVoiceCommunicationA(1, 0);
    EXPECT_TRUE(Do("", {"Port1 hears silence", "Port2 hears silence"}));
}

TEST_F(CLineEngineTest, APhoneShowsWhoCallsAndLightsItsLamp)
{
    CCallerIdInfo caller;
    caller.SetName("Ada");
    caller.SetNumber("1001");
    for (const unsigned uPort : {1, 2, 3})
    {
        ASSERT_TRUE(Engine().ReserveChannel(uPort, true));
    }
    Engine().StartRingA(1, RING_NORMAL, &caller);
    Engine().SetVmwiA(2, true, nullptr);
    // The type changes between the two rings, so port 1 is called with the earlier setting and
    // port 3 with this one.
    Engine().SetCallerIdGenerationTypeA(false, CLineEngineProvision::eCALLER_ID_BRITISH_TELECOM);
    Engine().StartRingA(3, RING_NORMAL, &caller);
    EXPECT_TRUE(Do("", {"Port2 lamp on", "2 lamp sent", "Port3 shows 1001 Ada", "Port3 rings", "Port1 rings",
                        "Port1 shows 1001 Ada", "1 caller id sent"}));
    // With this type the line of the called phone is found with its polarity reversed.
    EXPECT_EQ(m_pBoard->GetPort<CPlayedPhone>("Port3")->GetSetting("polarity"), "reverse");
    Engine().StopRingA(1);
    Engine().StopRingA(3);
    EXPECT_TRUE(Do("", {"Port1 stops ringing", "Port3 stops ringing"}));

    Engine().SetCallerIdGenerationTypeA(false, CLineEngineProvision::eCALLER_ID_DENMARK_DTMF);
    Engine().SetVmwiA(2, false, nullptr);
    Engine().StartRingA(1, RING_NORMAL, &caller);
    // Caller identification by DTMF shows the number alone; the name Ada is not expected.
    EXPECT_TRUE(Do("", {"2 lamp sent", "Port1 shows 1001", "Port1 rings"}));
}

TEST_F(CLineEngineTest, ANetworkLineDialsAndHearsWhoCalls)
{
    Engine().SetFxoToneDetectionServiceA(DIALTONE, true, true, 0, nullptr, 0);
    // Describes the tone that ends a call as 400 Hz, 200 on and 200 off, the same figures
    // PlayBusyTone is given below.
    Engine().SetFxoToneDetectionServiceA(FAR_END_DISCONNECT, true, false, 400, std::array<uint16_t, 6>{200, 200}.data(),
                                         2);
    ASSERT_TRUE(Engine().ReserveChannel(4, true));
    Engine().TakeLineA(4);
    ASSERT_TRUE(Do("", {"4 taken", "4 dial tone"}));
    Engine().DialDtmfStringA(4, "555", 0, 0, 0);
    ASSERT_TRUE(Do("", {"4 dialled", "Port4 is dialled 555"}));
    Engine().StartVoiceCommunicationA(4, 1, uVOICE_CODE_PCMU);
    m_pBoard->GetPort<CPlayedNetworkLine>("Port4")->PlayBusyTone(400, 0, 200, 200);
    ASSERT_TRUE(Do("", {"4 busy"}));
    Engine().StopVoiceCommunicationA(4, 1);
    Engine().ReleaseLineA(4);
    Engine().FreeChannel(4);
    // The line may still be seized when ReleaseLineA returns. Calling it has to wait until the
    // board sees it free, or the new call would meet the old one.
    while (m_pBoard->GetPort<CPlayedNetworkLine>("Port4")->IsSeized())
    {
        std::this_thread::yield();
    }

    ASSERT_TRUE(Do("Port4 call 5551234", {"4 rung"}));
    ASSERT_TRUE(Engine().ReserveChannel(4, true));
    EXPECT_TRUE(Do("", {"4 from 5551234"}));
}

TEST_F(CLineEngineTest, EachPartyOfAConferenceHearsTheOtherTwo)
{
    Call();
    Lift(3);
    unsigned uExtra = 0;
    // Port 1 needs a second channel to talk to a third party. Its number follows those of the six
    // end points, hence 7.
    ASSERT_TRUE(Engine().ReserveConferenceChannel(1, &uExtra));
    EXPECT_EQ(uExtra, 7u);
    ASSERT_TRUE(m_pLines->Connect(uExtra, 3));
    Engine().StartConferenceA(1, uExtra);
    ASSERT_TRUE(Do("Port2 tone 500"));
    // Port1 plays 1000, Port2 500 and Port3 1700, so each must hear the sum of the other two and
    // nothing of its own tone.
    ASSERT_TRUE(Do("Port3 tone 1700", {"Port1 hears 500+1700", "Port2 hears 1000+1700", "Port3 hears 500+1000"}));

    unsigned uSecond = 0;
    unsigned uThird = 0;
    // One more extra channel can be had and the next is refused. Repeating this twenty times shows
    // that a freed channel can be used again, even when voice and statistics were left running on
    // it.
    for (int nRound = 0; nRound < 20; ++nRound)
    {
        ASSERT_TRUE(Engine().ReserveConferenceChannel(1, &uSecond));
        ASSERT_FALSE(Engine().ReserveConferenceChannel(1, &uThird));
        Engine().StartVoiceCommunicationA(uSecond, 1, uVOICE_CODE_PCMU);
        Engine().EnableVoicePlayoutStatisticA(uSecond, true);
        ASSERT_TRUE(Engine().FreeConferenceChannel(uSecond));
    }
    // It was freed in the last round, and freeing it twice must fail.
    EXPECT_FALSE(Engine().FreeConferenceChannel(uSecond));

    m_pEvents->Take();
    Engine().StopConferenceA(1, uExtra);
    EXPECT_TRUE(Engine().FreeConferenceChannel(uExtra));
    // The call between 1 and 2 outlives the conference, while port 3 was connected to the extra
    // channel alone and falls silent.
    EXPECT_TRUE(Do("", {"Port1 hears 500", "Port2 hears 1000", "Port3 hears silence"}));
    EXPECT_EQ(m_listener.Count("0 failure"), 0u);
}

TEST_F(CLineEngineTest, ASecureCallIsSecureAgainAfterMusicOnHold)
{
    // Five seconds of a wave of 800 Hz, in mu-law.
    constexpr uint8_t auWAVE[] = {0xFF, 0xAC, 0xA1, 0xA1, 0xAC, 0xFF, 0x2C, 0x21, 0x21, 0x2C};
    ASSERT_EQ(mkfifo(RootedPath("/music").c_str(), 0600), 0);
    // Opened for both reading and writing, because opening a FIFO just for writing would block
    // until somebody reads.
    const int nMusic = open(RootedPath("/music").c_str(), O_RDWR);
    // Ten samples make one wave, which is 800 Hz at 8000 samples a second. 4000 waves are 40,000
    // bytes, or five seconds, and fit into a pipe of the usual 64 KiB, so the writing does not
    // block.
    for (int nWave = 0; nWave < 4000; ++nWave)
    {
        ASSERT_GT(write(nMusic, auWAVE, sizeof auWAVE), 0);
    }
    m_pLines->m_pProvision->SetMohStreamingFifoPath("/music");

    Call(true);
    m_pEvents->Take();
    Engine().StartMusicOnHoldA(1);
    // The held side hears the music and not the tone of port 2, and its own tone no longer reaches
    // port 2.
    EXPECT_TRUE(Do("Port2 tone 500", {"Port1 hears 800", "Port2 hears silence"}));
    m_pEvents->Take();
    Engine().StopMusicOnHoldA(1);
    EXPECT_TRUE(Do("", {"Port2 hears 1000", "Port1 hears 500"}));
    // The list goes back to the start of the call, so packets from before, during and after the
    // hold are checked alike. SRTP adds a tag of 10 bytes to the 172 of a plain packet; one
    // without it would have left unprotected.
    for (const Bytes& rvecPacket : m_listener.WaitForPackets(1, 1))
    {
        ASSERT_EQ(rvecPacket.size(), 172u + 10) << "no authentication tag";
    }
    close(nMusic);
}

TEST_F(CLineEngineTest, APeerWhoHoldsAndResumesWithoutRestSilencesNobodyElse)
{
    m_pLines->m_pProvision->SetMohStreamingFifoPath("/music");
    ASSERT_EQ(mkfifo(RootedPath("/music").c_str(), 0600), 0);
    Call();
    // Nothing waits between the calls, so holding, resuming and changing the connection overtake
    // each other as they would with a hasty peer.
    for (int nRound = 0; nRound < 500; ++nRound)
    {
        Engine().StartMusicOnHoldA(1);
        Engine().StopMusicOnHoldA(1);
        Engine().ChangeConnectionPropertiesA(1, CPlayedLines::MakeOptions(1));
    }
    // Port 3 had no part in the holding. Its dial tone shows that the rest of the engine still
    // works, and the tone after it that the call itself survived.
    Lift(3);
    Engine().StartToneA(3, CToneProfile::eTONE_DIAL, true, false);
    EXPECT_TRUE(Do("", {"Port3 hears 350+440"}));
    EXPECT_TRUE(Do("Port1 tone 700", {"Port2 hears 700"}));
}

TEST_F(CLineEngineTest, TheMusicMakesUpForTicksThatWereMissed)
{
    struct SSink final : IRtpIncomingPacket
    {
        void ProcessIncomingPacket(uint16_t, uint32_t, std::unique_ptr<CRtpPacket> pPacket) override
        {
            m_vecTimestamps.push_back(pPacket->GetTimestamp());
        }
        std::vector<uint32_t> m_vecTimestamps;
    } stSink;
    // The thread never runs, so the music advances only by the calls below and the result does not
    // depend on time.
    CDimThread unstarted;
    CMohStream music(unstarted, stSink);
    music.Add(1);
    // The periods add up to 15 in eight reads. Five packets are expected, one for three periods,
    // each 240 samples after the last. A read that covers several periods must therefore make up
    // for the missed ones without a gap in the timestamps.
    for (const unsigned uPeriods : {1, 1, 1, 2, 2, 6, 1, 1})
    {
        music.ReadMohStream(uPeriods);
    }
    EXPECT_EQ(stSink.m_vecTimestamps, (std::vector<uint32_t>{0, 240, 480, 720, 960}));
}

TEST_F(CLineEngineTest, AFaxGoesOverT38AndVoiceComesBack)
{
#ifdef __mips__
    if (getenv("QEMU_LD_PREFIX") != nullptr)
    {
        GTEST_SKIP() << "The fax library reads words at odd places. A kernel helps out, the emulator does not.";
    }
#endif
    TIFF* pTiff = TIFFOpen(RootedPath("/page.tif").c_str(), "w");
    // A single row of a fax page: 1728 dots at one bit each are the 216 bytes written below.
    TIFFSetField(pTiff, TIFFTAG_IMAGEWIDTH, 1728);
    TIFFSetField(pTiff, TIFFTAG_BITSPERSAMPLE, 1);
    TIFFSetField(pTiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(pTiff, TIFFTAG_XRESOLUTION, 204.0);
    TIFFSetField(pTiff, TIFFTAG_YRESOLUTION, 98.0);
    TIFFWriteScanline(pTiff, Bytes(216, 0x0F).data(), 0);
    TIFFClose(pTiff);

    Call();
    // Silences the tone that Call left playing, so that it does not disturb the fax signals.
    ASSERT_TRUE(Do("Port1 tone 0"));
    ASSERT_TRUE(Do("Port1 fax send page.tif", {"1 SWITCHING_TO_T38"}));
    // The receiving side passes through a clear channel before it switches to T.38; the sender is
    // expected to report the switch only.
    ASSERT_TRUE(Do("Port2 fax receive got.tif", {"2 SWITCHING_TO_CLEAR_CHANNEL", "2 SWITCHING_TO_T38"}));

    CT38Connection& rT38 = *CT38Connection::Instance();
    const CRtpLocalConnectionDescriptor local{MODE_SEND_RECV, 20, 20, 0, {eALGORITHM_T38}, {}};
    CSocketAddr one = SRtpPeer().m_rtp->GetAddress();
    ASSERT_EQ(rT38.OpenSession(1, CPlayedLines::GetConnectionId(1), CPlayedLines::Loopback(9), local, one, 1), resS_OK);
    CSocketAddr other = SRtpPeer().m_rtp->GetAddress();
    ASSERT_EQ(
        rT38.OpenSession(2, CPlayedLines::GetConnectionId(2), CPlayedLines::Loopback(one.GetPort()), local, other, 1),
        resS_OK);
    // Now that both ports are known, the first session is pointed at the second and the circle is
    // closed.
    ASSERT_EQ(rT38.ModifySession(1, CPlayedLines::GetConnectionId(1), CPlayedLines::Loopback(other.GetPort()), local),
              resS_OK);
    Engine().T38PathIsFunctionnalA(1); // The other side learns of it from the packets.

    // Waits longer than the usual patience, since the whole page has to be sent first.
    ASSERT_TRUE(m_pEvents->WaitFor("Port1 fax ok 1", std::chrono::seconds(90))); // It takes 20 s of the board's time.
    ASSERT_TRUE(Do("", {"Port2 fax ok 1", "1 SWITCHING_TO_VOICE", "2 SWITCHING_TO_VOICE"}));
    // Both directions are tried, as each end point switches back to voice by itself.
    EXPECT_TRUE(Do("Port1 tone 600", {"Port2 hears 600"}));
    EXPECT_TRUE(Do("Port2 tone 900", {"Port1 hears 900"}));
}

TEST_F(CLineEngineTest, TwoEndPointsAreJoinedWithoutTheNetwork)
{
    Lift(1);
    Lift(2);
    // Without packet managers nothing can leave by the network, so what the phones hear below must
    // come through the loopback.
    Engine().SetPacketMgr(nullptr, nullptr, nullptr);
    const CConnectionOptions options = IPacketCtrl::MakePlainOptions(2, uVOICE_CODE_PCMA, false, 30);
    Engine().StartVoiceLoopbackA(1, options);
    EXPECT_TRUE(Do("Port1 tone 1000", {"Port2 hears 1000"}));
    EXPECT_TRUE(Do("Port2 tone 500", {"Port1 hears 500"}));
    m_pEvents->Take();
    Engine().StopVoiceLoopbackA(1, options);
    EXPECT_TRUE(Do("", {"Port2 hears silence"}));
}

TEST_F(CLineEngineTest, AnAddressIsSpokenToOneLineAndOnlyThatLineCanStopIt)
{
    // Stands between the player and the engine: it notes the samples and the last timestamp, then
    // passes the packet on so that the phone hears it too.
    struct SSink final : IRtpIncomingPacket
    {
        void ProcessIncomingPacket(uint16_t uChannel, uint32_t uId, std::unique_ptr<CRtpPacket> pPacket) override
        {
            m_vecSamples.insert(m_vecSamples.end(), pPacket->GetPayload().begin(), pPacket->GetPayload().end());
            m_uLastTimestamp = pPacket->GetTimestamp();
            m_pEngine->ProcessIncomingPacket(uChannel, uId, std::move(pPacket));
        }
        CLineEngine* m_pEngine;
        Bytes m_vecSamples;
        uint32_t m_uLastTimestamp = 0;
    } stSink;
    stSink.m_pEngine = &Engine();

    Lift(1);
    // Made with new and given back by Release, so it must not be held by a smart pointer that
    // would delete it.
    auto* pPlayer = new CHexAndDigitPlayer(Engine(), Engine(), stSink);
    pPlayer->Activate(nullptr);
    // The x has no prompt and is skipped, and the small f is spoken with the prompt of F, as the
    // expected samples below show.
    pPlayer->PlayA(1, "1xf");
    pPlayer->StopA(2);
    // Waits until something was sent, so the loop below does not take a player that has yet to
    // start for one that has finished.
    m_listener.WaitForPackets(1, 1);
    for (bool bStarted = true; bStarted; Engine().IsVoiceStartedS(1, &bStarted))
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    pPlayer->Release();

    Bytes vecExpected = ToBytes(GetPrompt('1'));
    std::ranges::copy(GetPrompt('F'), std::back_inserter(vecExpected));
    EXPECT_EQ(stSink.m_vecSamples, vecExpected);
    // Forty steps of 240 samples, so the last timestamp is 9600; a dropped or repeated stretch
    // would change it.
    EXPECT_EQ(stSink.m_uLastTimestamp, (16 + 17 + 7) * 240u);
    EXPECT_TRUE(
        std::ranges::any_of(m_pEvents->Take(), [](const std::string& r) { return r != "Port1 hears silence"; }));
}

TEST_F(CLineEngineTest, AChannelThatComesAndGoesUnderFireLeavesOtherCallsAlone)
{
    Call();
    // Sends packets to end point 3 whether or not its channel exists at that moment. The thread is
    // asked to stop and joined when peer goes out of scope, before the fixture takes the engine
    // down.
    std::jthread peer([this](std::stop_token stop) {
        for (uint16_t uSequence = 0; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(5)))
        {
            // When the pool is empty the packet is skipped, and the same sequence number is tried
            // again 5 ms later.
            if (std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate())
            {
                // The payload type alternates between 0, mu-law, and 13, comfort noise.
                pPacket->WriteHeader(uSequence % 2 * 13, uSequence, 160 * uSequence, 1);
                // The number is raised before the length is taken from it: packet 0 has 80 bytes,
                // packet 1 has 160 and packet 2 none, so empty payloads are among them.
                pPacket->Append(Bytes(++uSequence % 3 * 80, 0xFF));
                Engine().ProcessIncomingPacket(3, 3, std::move(pPacket));
            }
        }
    });
    for (int nRound = 0; nRound < 100; ++nRound)
    {
        ASSERT_TRUE(Engine().ReserveChannel(3, true));
        Engine().StartVoiceCommunicationA(3, 3, uVOICE_CODE_PCMU);
        Engine().SpecialCommandA(3, CLineEngine::ePCM_CAPTURE);
        Engine().SpecialCommandA(3, CLineEngine::eMUTE_DSP, CBlob("1234567", 7));
        Engine().StopToneS(3);
        Engine().FreeChannel(3);
        // Comes after the channel was freed, so the engine also has to cope with a stop that
        // arrives too late.
        Engine().StopVoiceCommunicationA(3, 3);
    }
    EXPECT_TRUE(Do("Port2 tone 700", {"Port1 hears 700"}));
    EXPECT_EQ(m_listener.Count("0 failure"), 0u);
}

TEST_F(CLineEngineTest, NumbersWithoutAnEndPointReachNone)
{
    // The end points are 1 to 6: 0 lies below them, 7 is the number of an extra conference channel
    // and 21 lies further beyond.
    for (const unsigned uNumber : {0, 7, 21})
    {
        EXPECT_FALSE(Engine().ReserveChannel(uNumber, true));
        EXPECT_FALSE(Engine().SetPotsMgr(nullptr, &uNumber));
        Engine().StartToneA(uNumber, CToneProfile::eTONE_DIAL, true, false);
        Engine().StartConferenceA(uNumber, uNumber);
        Engine().StopConferenceA(uNumber, uNumber);
        Engine().StartVoiceLoopbackA(1, CConnectionOptions(uNumber));
        EXPECT_FALSE(Engine().FreeConferenceChannel(uNumber));
    }
    // Number 6 exists but is an ordinary end point and no conference channel.
    EXPECT_FALSE(Engine().FreeConferenceChannel(6));
    // The wrong numbers raise assertions, which are taken here because the fixture expects none to
    // be left.
    EXPECT_GT(m_assertions.Take(), 0u);
    Lift(1);
}

TEST_F(CLineEngineTest, PcmOfOneEndPointAtATimeGoesToTheCaptureHost)
{
    // Its ports are fixed, so the address is this process's own.
    const std::string strHost = "127." + std::to_string(getpid() >> 16 & 0xFF) + "." +
                                std::to_string(getpid() >> 8 & 0xFF) + "." + std::to_string(getpid() & 0xFF);
    // The lower 24 bits of the process id follow 127, so process 70000 uses 127.1.17.112. Runs
    // side by side then do not meet on the same ports, and the packets stay on the loopback
    // network.
    const CSocketAddr host(strHost.c_str(), 0);
    const CSocketAddr secondIn(strHost.c_str(), 5002);
    CUdpSocket socket;
    ASSERT_EQ(socket.Create(CSocketAddr::eINET), resS_OK);
    ASSERT_EQ(socket.Bind(&secondIn, nullptr), resS_OK);

    // Port 1 is set up for capture before it is lifted and port 2 while it is in use, so both
    // orders occur.
    m_pLines->m_pProvision->SetPcmCapture(1, true, &host);
    Lift(1);
    Lift(2);
    m_pLines->m_pProvision->SetPcmCapture(2, true, &host);
    pollfd stWait{socket.GetHandle(), POLLIN, 0};
    // One readable packet on the bound port is enough; what it contains is not examined.
    EXPECT_EQ(poll(&stWait, 1, nPATIENCE_MS), 1);
}

TEST_F(CLineEngineTest, ARestartDuringACallLeavesNothingBehind)
{
    const auto countDescriptors = [] {
        // Listing the directory opens a descriptor of its own, which is counted both times and so
        // cancels out.
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    };
    const auto nDescriptors = countDescriptors();
    Call();
    m_pLines->m_pProvision->SetDefaultCountry(CCountryProperty::GERMANY1);
    Engine().RefreshLineSettingsS();
    // Read straight after the refresh without waiting, so the new country must have reached the
    // line by the time the call returns.
    EXPECT_EQ(m_pBoard->GetPort<CPlayedPhone>("Port1")->GetSetting("impedance"), "Germany");

    // Takes the engine down in the middle of the call and builds a new one on the same board.
    Start();
    EXPECT_EQ(countDescriptors(), nDescriptors);
    // The phone was never hung up, so the new engine has to find it lifted and tell so again.
    ASSERT_TRUE(Do("", {"1 off hook"}));
    ASSERT_TRUE(Engine().ReserveChannel(1, true));
    Engine().StartToneA(1, CToneProfile::eTONE_DIAL, true, false);
    EXPECT_TRUE(Do("", {"Port1 hears 350+440"}));
}

TEST_F(CLineEngineTest, TheLinesWorkOnWhateverDspsThereAre)
{
    std::filesystem::remove(RootedPath("/dev/dsp/dsp0"));
    Start();
    Call();
    // With the first DSP gone, both ends of the call must have found room on the other.
    EXPECT_EQ(m_pBoard->GetDsp("/dev/dsp/dsp1")->CountOpenChannels(), 2u);

    // With compressed codecs and SRTP it runs six channels, and keeps three of them back.
    Engine().SetSrtpAllowed(1, true);
    Engine().ComputeMaxChannelPerDsp();
    // Ports 1 and 2 already hold channels, so 5 takes the third and last of those open to
    // everyone. Port 6 is refused with false and gets one of the three held back with true.
    EXPECT_TRUE(Engine().ReserveChannel(5, false));
    EXPECT_FALSE(Engine().ReserveChannel(6, false));
    EXPECT_TRUE(Engine().ReserveChannel(6, true));

    std::filesystem::remove(RootedPath("/dev/dsp/dsp1"));
    Start();
    // Without a DSP the hook is still watched, but there is no channel to reserve.
    EXPECT_TRUE(Do("Port3 lift", {"3 off hook"}));
    EXPECT_FALSE(Engine().ReserveChannel(3, true));
}

TEST_F(CLineEngineTest, AnEngineThatWasNeverActivatedCanBeReleased)
{
    // The fixture's lines must let go of the devices before this engine opens them.
    m_pLines.reset();
    auto* pEngine = new CLineEngine;
    const int nLine = OpenDevice("/dev/fxx/line-0", O_RDWR);
    pEngine->SetupInit(1);
    pEngine->AddDsp(0, "/dev/dsp/dsp0", false);
    pEngine->SetupPort(1, eEND_POINT_FXS, 0, 0, "none", 0, "none", nLine, "/dev/fxx/signaling", 0);
    pEngine->SetupDone();
    pEngine->SetPacketMgr(nullptr, nullptr, nullptr);
    pEngine->Release();
    // The engine was handed the descriptor in SetupPort and owns it from then on; -1 shows that
    // releasing the engine closed it.
    EXPECT_EQ(fcntl(nLine, F_GETFD), -1);

    // The devices must be free again, so lines started afterwards work as usual.
    Start();
    Lift(1);
}

TEST_F(CLineEngineTest, AFailingDspIsReported)
{
    m_pBoard->GetDsp("/dev/dsp/dsp1")->SendAlarm();
    EXPECT_TRUE(Do("", {"0 failure"}));
    // The lines are shut down before the assertions are taken, so that those raised by the
    // shutdown are included and the fixture finds none later.
    m_pLines.reset();
    EXPECT_GT(m_assertions.Take(), 0u);
}

} // namespace JxTech
