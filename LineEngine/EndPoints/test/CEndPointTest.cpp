/*
 * Drives one endpoint through calls, faxes, tones and digits, and compares what it tells its
 * surroundings with expected log lines in their exact order. A test brings the endpoint to a stage
 * with Make, MakeReserved or MakeInCall, calls it or moves the clock, and then empties the log
 * with Take. A filtered Take also discards the lines that it does not return, so the place of a
 * Take decides what the next one can see. The DSP's answers and its last profile and playout
 * settings are static members of the bench, which tests set or read directly. Nothing waits for
 * real time: what is due later happens inside Advance.
 */
#include "EndPoints/test/CEndPointBench.h"

namespace JxTech
{

namespace
{

using enum CCallDiscriminator::EDisEventToAnalyse;
using enum CCallDiscriminator::EDisEventDetectionDirection;

class CEndPointTest : public CEndPointBench
{
protected:
    // Puts a 12-byte RTP header before the payload. The second byte holds the marker bit and the
    // payload type, so 13 is type 13 without marker and 0xE0 is type 96 with it.
    static Bytes Rtp(uint8_t uSecondByte, const Bytes& rvecPayload)
    {
        // 0x80 is RTP version 2 without padding, extension or contributing sources. Sequence
        // number, timestamp and source stay zero, which keeps the expected hex texts constant.
        Bytes vecPacket{0x80, uSecondByte, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        vecPacket.insert(vecPacket.end(), rvecPayload.begin(), rvecPayload.end());
        return vecPacket;
    }

    // Options for a call with T.38 and SRTP whose keys count as new. A test that wants the keys to
    // count as known must clear m_bSrtpKeysChanged itself.
    static CConnectionOptions MakeSecureOptions()
    {
        CConnectionOptions options = MakeOptions(true);
        options.m_bSrtpEnabled = options.m_bSrtpKeysChanged = true;
        options.m_uSrtpEncryption = options.m_uSrtpAuthentication = 1;
        return options;
    }

    // Hands over a voice packet as if the DSP had made it, and answers whether something left for
    // the network. It empties the whole log on the way, so lines that still matter must be taken
    // before this call.
    bool Speaks()
    {
        m_pEndPoint->HHEventPacket(MakePacket(Rtp(0, {1})));
        return !Take({"net"}).empty();
    }

    // Reports the beginning of a tone, never its end. The codes are those named in
    // TheTonesOfMachinesLeadToOneVerdictEach, for example 1 for CED and 7 for CNG.
    void Hear(uint16_t uToneCode) { m_pEndPoint->ToneDetected({.code = uToneCode, .on = true}); }
};

} // namespace

TEST_F(CEndPointTest, ACallGoesFromPreVoiceThroughIdleToVoiceAndBack)
{
    CEndPoint& rEndPoint = Make(eEND_POINT_FXS);
    // The second reservation is refused and must not touch the DSP again: the log below has one
    // opening, not two.
    ASSERT_TRUE(rEndPoint.Reserve(false, true));
    EXPECT_FALSE(rEndPoint.Reserve(false, true));
    EXPECT_EQ(Take({"dsp"}),
              (Log{"dsp open", "dsp voice playout", "dsp change digits 0/1", "dsp state 100 100", "dsp gain 0 0"}));
    // A reserved channel already runs a voice mode, but in state 100 100 its packets must not
    // reach the network.
    EXPECT_FALSE(Speaks());

    CConnectionOptions options = MakeOptions();
    // Digits that travel outside the voice change the channel's digit setting to 0/7, where the
    // other calls here show 0/1.
    options.m_bDtmfEncoderIsValid = true;
    options.m_bInbandDtmf = false;
    rEndPoint.StartVoiceCommunication(options);
    // The numbers after "codec" are coding type, payload type and bits in a packet: 20 ms of G.711
    // at 64 kbit/s give 1280. The channel must pass through idle before the voice mode of the
    // call, and its directions open last.
    EXPECT_EQ(Take(), (Log{"text pcm_coding=ulaw", "dsp change echo 40", "dsp idle",
                           "dsp voice codec 9/0/1280 digits 0/7 tones 83 playout", "dsp state 1F 1F"}));
    EXPECT_TRUE(Speaks());

    // A new codec in a running call is a change without idle, so the voice is not interrupted.
    // G.729 at 8 kbit/s gives 320 bits in 40 ms.
    options.SetBasicOptions(uCONNECTION, uVOICE_CODE_G729, 40);
    rEndPoint.ChangeConnectionProperties(options);
    EXPECT_EQ(Take(), (Log{"dsp change echo 40", "dsp change codec 68/18/320"}));

    // The end of the call does not close the channel; it returns to the closed voice mode that it
    // had after Reserve.
    rEndPoint.StopVoiceCommunication();
    EXPECT_EQ(Take({"dsp idle", "dsp voice", "dsp state"}),
              (Log{"dsp idle", "dsp voice playout", "dsp state 100 100"}));
    EXPECT_FALSE(Speaks());
}

TEST_F(CEndPointTest, ARefusedRequestNeverCostsTheLineItsChannel)
{
    CEndPoint& rEndPoint = Make(eEND_POINT_ISDN);
    // With room for a single endpoint, a place that is still counted after a refusal would make
    // the next Reserve fail. That is how a leak would show here.
    m_dsp.SetMaxEndPointCount(1);
    ms_nRefusal = DIM_ERR_QUEUE_FULL;
    EXPECT_FALSE(rEndPoint.Reserve(false, true));
    ms_nRefusal = DIM_OK;
    EXPECT_TRUE(rEndPoint.Reserve(false, true));
    // The same for closing: Free meets a refusal, and the line must still get a channel
    // afterwards.
    ms_nRefusal = DIM_ERR_QUEUE_FULL;
    rEndPoint.Free();
    ms_nRefusal = DIM_OK;
    EXPECT_TRUE(rEndPoint.Reserve(false, true));
    // Three openings are asked for, the refused one and the two that succeed. The two assertions
    // belong to the refused opening and the refused closing.
    EXPECT_EQ(Take({"dsp open"}).size(), 3u);
    EXPECT_EQ(m_assertions.Take(), 2u);
}

TEST_F(CEndPointTest, TheProfileHoldsTheCodecsThatTheChannelMayUse)
{
    // Writes the valid part of the last profile as "coding/payload type" pairs. Entries from
    // num_vp on are not part of the profile and are left out.
    const auto getProfile = [] {
        std::string strText;
        for (const DIM_VOICE_PROFILE& rst : std::span(ms_stProfile.vp).first(ms_stProfile.num_vp))
        {
            strText += std::to_string(rst.coding_type) + "/" + std::to_string(rst.payload_type) + " ";
        }
        return strText;
    };
    // Three ways to configure a codec. The first has a payload type but both flags off, the second
    // has a flag but no payload type, and neither appears in the profile. The third has payload
    // type 125 and its last flag set, and ends the list as 9/125.
    m_provision.SetDynamicPayloadCodecsInfo(3, eALGORITHM_G726_16, {110, false, false});
    m_provision.SetDynamicPayloadCodecsInfo(3, eALGORITHM_G726_24, {uRTP_NO_PAYLOAD_TYPE, true, false});
    m_provision.SetDynamicPayloadCodecsInfo(3, eALGORITHM_X_CCD, {125, false, true});
    CEndPoint& rEndPoint = MakeReserved(eEND_POINT_ISDN);
    EXPECT_EQ(getProfile(), "8/8 9/0 80/4 81/4 68/18 11/98 224/13 9/125 ");

    // A payload type that changes during the call takes the channel through idle mode.
    rEndPoint.m_bCompressedCodecAllowed = false;
    // From here the payload types come from a connection of the engine, so the test can change
    // them there behind the endpoint's back. The endpoint notices at the next
    // ChangeConnectionProperties.
    OpenConnection(false);
    rEndPoint.StartVoiceCommunication(MakeOptions());
    Take();
    m_pRtpEngine->SetDynamicPayloadType(eENCODING_NAME_TELEPHONE_EVENT, 101, 3, uCONNECTION, eENCODING_MODE_SENDRECV);
    rEndPoint.ChangeConnectionProperties(MakeOptions());
    EXPECT_EQ(Take({"dsp idle"}).size(), 1u);
    // Without permission for compressed codecs, the entries with coding types 80, 81, 68 and 11
    // are gone.
    EXPECT_EQ(getProfile(), "8/8 9/0 224/13 9/0 ");
    EXPECT_EQ(ms_stProfile.pp[0].first_payload_type, 101);

    // The peer has a number of its own for events.
    m_pRtpEngine->SetDynamicPayloadType(eENCODING_NAME_TELEPHONE_EVENT, 97, 3, uCONNECTION, eENCODING_MODE_RECV);
    // Now the two directions differ, so the table needs entries for both numbers: 97 stands at
    // index 0 and 101 remains at index 2.
    rEndPoint.ChangeConnectionProperties(MakeOptions());
    EXPECT_EQ(ms_stProfile.num_pp, 4);
    EXPECT_EQ(ms_stProfile.pp[0].first_payload_type, 97);
    EXPECT_EQ(ms_stProfile.pp[2].first_payload_type, 101);
}

TEST_F(CEndPointTest, TheJitterBufferIsBroughtWithinWhatTheDspCanDo)
{
    using Delays = std::array<uint16_t, 3>;
    // The values are minimum, nominal and maximum delay. A minimum of 200 is cut to 135 and then
    // lifts the smaller nominal and maximum to 135 as well. In the second case the nominal delay
    // rises from 2 to 3 and the maximum falls from 500 to 135. The third is within range and stays
    // as it is.
    for (const auto& [asked, given] : {std::pair(Delays{200, 2, 1}, Delays{135, 135, 135}),
                                       {{0, 2, 500}, {0, 3, 135}},
                                       {{40, 60, 120}, {40, 60, 120}}})
    {
        m_provision.SetJitterBuffer(3, asked[0], asked[1], asked[2], 0, 0, 0,
                                    CLineEngineProvision::eJITTER_BUFFER_FIXED);
        // The playout settings are written while the channel is reserved, so a new endpoint is
        // needed for each set of values.
        MakeReserved(eEND_POINT_ISDN);
        EXPECT_EQ((Delays{ms_stPlayout.vp_min_delay, ms_stPlayout.vp_nom_delay, ms_stPlayout.vp_max_delay}), given);
    }
    // A call that starts in this mode ignores the configured buffer: the nominal delay becomes 10
    // instead of the 60 of the last round, and playout is unlimited. Its packets have 1920 bits,
    // which is 30 ms of G.711.
    m_provision.SetStartCallInVbd(3, true);
    m_pEndPoint->StartVoiceCommunication(MakeOptions());
    EXPECT_EQ(Take({"dsp voice"}), (Log{"dsp voice codec 9/0/1920 echo 44 digits 0/1 tones 83 playout unlimited"}));
    EXPECT_EQ(ms_stPlayout.vp_nom_delay, 10);
}

TEST_F(CEndPointTest, ASecureCallHasItsKeysAfterMusicAndAfterAFax)
{
    CEndPoint& rEndPoint = MakeReserved(eEND_POINT_FXS);
    rEndPoint.m_bSrtpAllowed = true;
    OpenConnection(true);
    CConnectionOptions options = MakeSecureOptions();
    options.m_bSrtpKeysChanged = false; // As when the call comes from another channel.
    rEndPoint.StartVoiceCommunication(options);
    // Repeating the same options must not send the keys again; the log has one security line for
    // both calls.
    rEndPoint.ChangeConnectionProperties(options);
    EXPECT_EQ(Take({"dsp security"}), (Log{"dsp security 7 7"}));

    // During music the security setting is replaced and nothing may leave for the peer. The end of
    // the music has to restore the keys before the outgoing direction opens. The second number is
    // then 3, with which the DSP keeps its counters; 7 makes it forget them.
    rEndPoint.EnterMohMode();
    EXPECT_EQ(Take({"dsp security", "dsp state"}), (Log{"dsp security 2 0", "dsp state 100 1F"}));
    EXPECT_FALSE(Speaks());
    rEndPoint.ExitMohMode();
    EXPECT_EQ(Take({"dsp security", "dsp state"}), (Log{"dsp security 6 3", "dsp state 1F 1F"}));

    // A fax and its end leave the keys in the DSP untouched, so no security line may appear, yet
    // the voice must be open again.
    rEndPoint.ReceiveT38PacketSwitchToT38();
    rEndPoint.CallDiscriminatorAnalyser(eFAX_END, eFROM_TELEPHONY);
    EXPECT_EQ(Take({"dsp security"}), Log{});
    EXPECT_TRUE(Speaks());

    // Only a new key of the peer makes the DSP forget its counters.
    options.m_bSrtpKeysChanged = true;
    // Our own new key gives 6 3, the peer's gives 6 7. No idle line comes with them, so keys
    // change while the voice runs.
    ++options.m_aucSrtpTxMasterKey[0];
    rEndPoint.ChangeConnectionProperties(options);
    ++options.m_aucSrtpRxMasterKey[0];
    rEndPoint.ChangeConnectionProperties(options);
    EXPECT_EQ(Take({"dsp idle", "dsp security"}), (Log{"dsp security 6 3", "dsp security 6 7"}));

    // One that it refuses is still new the next time.
    m_thread.Advance(500);
    ++options.m_aucSrtpRxMasterKey[0];
    // The options are the same in both rounds. The first is refused, so the call must be silent
    // rather than go on with a wrong key; the second must send the keys again although nothing has
    // changed since.
    for (const int nRefusal : {DIM_ERR_QUEUE_FULL, DIM_OK})
    {
        ms_nRefusal = nRefusal;
        rEndPoint.ChangeConnectionProperties(options);
        EXPECT_EQ(Take({"dsp security"}), Log{"dsp security 6 7"});
        EXPECT_EQ(Speaks(), nRefusal == DIM_OK);
    }

    // Numbers that have rolled over are not used again with our old key.
    CRtpLocalConnectionDescriptor local;
    local.m_eMode = MODE_SEND_RECV;
    m_pRtpEngine->ModifyConnection(rEndPoint.GetNumber(), uCONNECTION, CSocketAddr("127.0.0.1", 9), local);
    // Sequence number 0xFFFF is the last before the 16-bit count returns to 0. Once the engine has
    // sent it, the next key change must take the channel through idle, which the earlier changes
    // of the same key did not.
    m_pRtpEngine->ProcessOutgoingPacket(rEndPoint.GetNumber(), uCONNECTION,
                                        MakePacket({0x80, 0, 0xFF, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 1}));
    ++options.m_aucSrtpRxMasterKey[0];
    rEndPoint.ChangeConnectionProperties(options);
    EXPECT_EQ(Take({"dsp idle", "dsp security"}), (Log{"dsp idle", "dsp security 6 7"}));
}

TEST_F(CEndPointTest, ACallThatCannotBeSecuredSaysNothing)
{
    // Without the permission, and without a connection that takes the keys.
    for (const bool bAllowed : {false, true})
    {
        // No round opens a connection. The first fails for want of permission, the second because
        // there is nobody to take the keys.
        MakeReserved(eEND_POINT_FXS).m_bSrtpAllowed = bAllowed;
        m_pEndPoint->StartVoiceCommunication(MakeSecureOptions());
        EXPECT_FALSE(Speaks());
        // An answer tone normally switches the channel's mode. That switch must not open a call
        // that was closed for lack of keys, and neither must the change to clear channel below.
        Hear(1);
        EXPECT_FALSE(Speaks());

        CConnectionOptions options = MakeSecureOptions();
        options.ForceClearChannelMode(uVOICE_CODE_PCMA, 20, false);
        m_pEndPoint->ChangeConnectionProperties(options);
        EXPECT_FALSE(Speaks());
    }
}

TEST_F(CEndPointTest, MusicGoesOnWhateverThePeerDoesAndEndsInWhatIsLeftOfTheCall)
{
    CEndPoint& rEndPoint = MakeInCall(eEND_POINT_FXS);
    CConnectionOptions options = MakeOptions();
    options.SetBasicOptions(uCONNECTION, uVOICE_CODE_PCMA, 10);
    rEndPoint.EnterMohMode();
    Take();
    // The change is kept but not carried out, since it would break off the music. On leaving, the
    // voice starts directly with the new codec: 10 ms of PCMA are 640 bits.
    rEndPoint.ChangeConnectionProperties(options);
    EXPECT_EQ(Take(), Log{});
    rEndPoint.ExitMohMode();
    EXPECT_EQ(Take({"dsp voice"}), Log{"dsp voice codec 8/8/640 digits 0/1 tones 83 playout"});

    rEndPoint.EnterMohMode();
    // The call ends under the music. Packets of the music's own connection must still reach the
    // DSP, and leaving the music must not revive the ended call.
    rEndPoint.StopVoiceCommunication();
    rEndPoint.ReceivePacket(CEndPoint::uMOH_CONNECTION_ID, MakePacket(Rtp(0, {1})));
    EXPECT_EQ(Take({"dsp packet"}).size(), 1u);
    rEndPoint.ExitMohMode();
    EXPECT_FALSE(Speaks());
}

TEST_F(CEndPointTest, AFaxEndsTheMusicAndVoiceIsOpenAfterIt)
{
    CEndPoint& rEndPoint = MakeInCall(eEND_POINT_FXS, MakeOptions(true));
    rEndPoint.EnterMohMode();
    Take();
    // The fax takes the channel away from the music. ExitMohMode then comes too late and must not
    // start voice over the fax.
    rEndPoint.T38PathIsFunctionnal();
    rEndPoint.ExitMohMode();
    EXPECT_EQ(Take({"dsp fax", "dsp voice", "dsp state"}), (Log{"dsp state 1F 1F", "dsp fax"}));
    // A T.38 packet reaches the DSP without an RTP header, as its single byte 01.
    rEndPoint.ReceiveT38Packet(uCONNECTION, Bytes{1}, true);
    EXPECT_EQ(Take(), Log{"dsp packet 01"});
    rEndPoint.CallDiscriminatorAnalyser(eFAX_END, eFROM_TELEPHONY);
    EXPECT_TRUE(Speaks());
}

TEST_F(CEndPointTest, APeerWhoChangesTheCallWithoutRestGetsOnlyWhatHeWantedLast)
{
    CEndPoint& rEndPoint = MakeInCall(eEND_POINT_FXS);
    CConnectionOptions options = MakeOptions();
    // Each round would cost several requests to the DSP. The endpoint limits them and keeps just
    // the latest wish, so the hundred rounds stay below 40 lines. Only the last round asks for
    // PCMA, which shows whose wish wins.
    for (int nRound = 0; nRound < 100; ++nRound)
    {
        options.SetBasicOptions(uCONNECTION, nRound < 99 ? uVOICE_CODE_PCMU : uVOICE_CODE_PCMA, 20);
        rEndPoint.EnterMohMode();
        rEndPoint.ExitMohMode();
        rEndPoint.ChangeConnectionProperties(options);
    }
    EXPECT_LT(Take({"dsp"}).size(), 40u);
    // The waiting change is carried out by a timer: one start of voice, with the codec of the last
    // round.
    m_thread.Advance(500);
    EXPECT_EQ(Take({"dsp voice"}), Log{"dsp voice codec 8/8/1280 digits 0/1 tones 83 playout"});
    EXPECT_TRUE(Speaks());

    // What waits for a call that has ended is of no use to the next.
    for (int nRound = 0; nRound < 10; ++nRound)
    {
        rEndPoint.ChangeConnectionProperties(options);
        rEndPoint.EnterMohMode();
    }
    rEndPoint.StopVoiceCommunication();
    rEndPoint.ExitMohMode();
    Take();
    m_thread.Advance(500);
    EXPECT_EQ(Take(), Log{});
}

TEST_F(CEndPointTest, PacketsAreTakenFromTheOwnConnectionOnlyAndRewrittenOnTheirWay)
{
    CEndPoint& rEndPoint = MakeInCall(eEND_POINT_ISDN);
    // Another connection's packet is dropped without a trace, while a number that differs just in
    // its highest bit counts as the own. The first accepted packet is told once.
    rEndPoint.ReceivePacket(uCONNECTION + 1, MakePacket(Rtp(0, {1})));
    rEndPoint.ReceivePacket(uCONNECTION | 0x80000000, MakePacket(Rtp(0, {2})));
    // Of a noise packet of type 13 only the level goes to the DSP, in its own form: 5 becomes FD,
    // which is -3 as a signed byte. One without a level is dropped.
    rEndPoint.ReceivePacket(uCONNECTION, MakePacket(Rtp(13, {5, 6, 7})));
    rEndPoint.ReceivePacket(uCONNECTION, MakePacket(Rtp(13, {})));
    EXPECT_EQ(Take(), (Log{"tell first packet", "dsp packet 80000000000000000000000002",
                           "dsp packet 800D00000000000000000000FD"}));

    // The way out. Level 60 leaves as 3A, which is 58, and an empty noise packet is dropped. The
    // four-byte payload that begins with 16 keeps that byte and has the others set to zero, while
    // the one of two bytes passes unchanged. A single byte is no RTP packet and goes nowhere.
    for (const Bytes& rvecPacket :
         {Rtp(13, {60}), Rtp(13, {}), Rtp(0xE0, {16, 1, 2, 3}), Rtp(0xE0, {16, 1}), Bytes{0x80}})
    {
        rEndPoint.HHEventPacket(MakePacket(rvecPacket));
    }
    EXPECT_EQ(Take(), (Log{"net voice 3A", "net voice 10000000", "net voice 1001"}));
}

TEST_F(CEndPointTest, FaxPacketsOfTheDspLeaveOnceEachAndWhole)
{
    CEndPoint& rEndPoint = MakeInCall(eEND_POINT_FXS, MakeOptions(true));
    Hear(7);
    rEndPoint.T38PathIsFunctionnal();
    EXPECT_EQ(Take(), (Log{"tell FAX SWITCHING_TO_T38 SENDER", "dsp idle", "dsp fax", "net fax 02 type 0 +0"}));

    // The second byte counts the packets and the third gives the length of what follows. The
    // second packet repeats number 0 and the fourth goes back to 2, so both are dropped. The fifth
    // promises two bytes and has one; it must not use up number 4, because the sixth still needs
    // it. That one loses its surplus 9. The last is too short for a header.
    for (const Bytes& rvecPacket : {Bytes{0, 0, 1, 0},
                                    {0, 0, 1, 9},
                                    {0, 3, 3, 0xC0, 1, 0x40},
                                    {0, 2, 1, 9},
                                    {0, 4, 2, 9},
                                    {0, 4, 3, 0xC8, 1, 0x60, 9},
                                    {0}})
    {
        rEndPoint.HHEventPacket(MakePacket(rvecPacket));
    }
    EXPECT_EQ(Take(), (Log{"net fax 00 type 1 +0", "net fax C00140 type 2 +3", "net fax C80160 type 3 +0"}));

    // The interval of 70 seconds matches 70000 ms on the clock. Once stopped, the keep-alive must
    // add nothing in another such span.
    m_provision.SetT38NoSignalTimeout(70);
    rEndPoint.StartT38FirewallKeepAlive();
    m_thread.Advance(70000);
    rEndPoint.StopT38FirewallKeepAlive();
    m_thread.Advance(70000);
    EXPECT_EQ(Take(), (Log{"net fax 00 type 1 +0", "net fax again"}));
}

TEST_F(CEndPointTest, AFaxFromTheNetworkSwitchesOnceAndNotAgainRightAfterItsEnd)
{
    CEndPoint& rEndPoint = MakeInCall(eEND_POINT_FXS, MakeOptions(true));
    rEndPoint.ReceivePacket(uCONNECTION, MakePacket(Rtp(0, {1})));
    EXPECT_FALSE(rEndPoint.ReceiveT38Packet(uCONNECTION, Bytes{1}, false)) << "the peer is speaking";
    Take();
    // A packet of 4096 bytes is refused before it can cause a switch.
    EXPECT_FALSE(rEndPoint.ReceiveT38Packet(uCONNECTION, Bytes(4096), true));
    // True means that the caller should switch to T.38. The packet itself does not reach the DSP,
    // and the switch is a separate call.
    EXPECT_TRUE(rEndPoint.ReceiveT38Packet(uCONNECTION + 1, Bytes{1}, true));
    rEndPoint.ReceiveT38PacketSwitchToT38();
    // In fax mode the packet goes to the DSP and asks for no further switch. The voice packet that
    // follows is dropped, since the channel no longer runs voice.
    EXPECT_FALSE(rEndPoint.ReceiveT38Packet(uCONNECTION, Bytes{2}, true));
    rEndPoint.ReceivePacket(uCONNECTION, MakePacket(Rtp(0, {3})));
    rEndPoint.CallDiscriminatorAnalyser(eFAX_END, eFROM_TELEPHONY);
    // A late packet of the finished fax must not start another one, so the log has a single "dsp
    // fax".
    EXPECT_FALSE(rEndPoint.ReceiveT38Packet(uCONNECTION, Bytes{4}, true));
    EXPECT_EQ(Take({"tell", "dsp fax", "dsp packet", "dsp voice"}),
              (Log{"dsp fax", "dsp packet 02", "dsp voice codec 9/0/1920 digits 0/1 tones 83 playout",
                   "tell VOICE SWITCHING_TO_VOICE NOT_AVAILABLE"}));
}

TEST_F(CEndPointTest, TheTonesOfMachinesLeadToOneVerdictEach)
{
    constexpr uint16_t V21 = 0, CED = 1, REVERSALS = 2, CNG = 7, FAR_CED = 15;
    // Each case changes the options, plays tones in order and lists the verdicts. A repeated CNG
    // adds none. CED leaves open whether a fax or a modem answers, so the type is UNKNOWN until
    // V21 proves a fax. The same tone from the far end makes this side the sender. With T.38 off,
    // V21 after a switch to clear channel has nothing left to switch, hence NO_ACTION.
    const struct
    {
        void (*pfnChange)(CConnectionOptions&);
        std::vector<uint16_t> vecTones;
        Log verdicts;
    } astCASES[] = {
        {[](auto&) {}, {CNG, CNG, V21}, {"tell FAX SWITCHING_TO_T38 SENDER"}},
        {[](auto& r) { r.m_bT38 = false; }, {CNG, CNG, CED}, {"tell FAX SWITCHING_TO_CLEAR_CHANNEL SENDER"}},
        {[](auto&) {},
         {CED, REVERSALS, FAR_CED, V21},
         {"tell UNKNOWN SWITCHING_TO_CLEAR_CHANNEL RECEIVER", "tell FAX SWITCHING_TO_T38 RECEIVER"}},
        {[](auto& r) { r.m_bT38 = false; },
         {FAR_CED, V21},
         {"tell UNKNOWN SWITCHING_TO_CLEAR_CHANNEL SENDER", "tell FAX NO_ACTION SENDER"}},
        {[](auto& r) { r.m_bIgnoreCedSwitchover = true; }, {CED}, {"tell UNKNOWN NO_ACTION RECEIVER"}},
        {[](auto& r) { r.m_bIgnoreCngSwitchover = r.m_bLineEngineIgnoreCng = true; }, {CNG, 3}, {}},
    };
    for (const auto& rstCase : astCASES)
    {
        CConnectionOptions options = MakeOptions(true);
        rstCase.pfnChange(options);
        // A new endpoint for each case, because earlier verdicts would suppress later ones.
        MakeInCall(eEND_POINT_ISDN, options);
        std::ranges::for_each(rstCase.vecTones, [this](uint16_t uCode) { Hear(uCode); });
        EXPECT_EQ(Take({"tell"}), rstCase.verdicts);
    }
}

TEST_F(CEndPointTest, AFastFaxIsKeptFromItsPeerForAWhile)
{
    CConnectionOptions options = MakeOptions(true);
    options.m_bNoV34In = true;
    CEndPoint& rEndPoint = MakeInCall(eEND_POINT_FXS, options);
    // Phase reversals switch the running call to 30 ms packets and unlimited playout.
    Hear(2);
    EXPECT_EQ(Take({"dsp change"}), (Log{"dsp change codec 9/0/1920 digits 0/1 playout unlimited"}));
    // The peer's packet is held back in the first round and passes in the second, 3500 ms later.
    for (const size_t uPassed : {0, 1})
    {
        rEndPoint.ReceivePacket(uCONNECTION, MakePacket(Rtp(0, {1})));
        EXPECT_EQ(Take({"dsp packet"}).size(), uPassed);
        m_thread.Advance(3500);
    }
}

TEST_F(CEndPointTest, TonesBecomeTheDspsCadences)
{
    CEndPoint& rEndPoint = MakeReserved(eEND_POINT_FXS);
    rEndPoint.ConfigureGains();
    for (const auto& [eTone, pszRequest] : {
             std::pair(CToneProfile::eTONE_DIAL, "dsp tone 350@-140 to 1: 1300"),
             {CToneProfile::eTONE_STUTTER_DIAL, "dsp tone 350@-140 to 1: 1314 1014 3002 1300"},
             {CToneProfile::eTONE_CONFIRMATION, "dsp tone 350@-140 to 1: 1314 1014 3002 0000"},
             {CToneProfile::eTONE_BUSY, "dsp tone 480@-180 to 1: 1364 1064 3000"},
             {CToneProfile::eTONE_REMOTE_RINGBACK, "dsp tone 440@-190 to 2: 13C9 10CB 3000"},
             {CToneProfile::eTONE_V25_CED, "dsp tone 2100@-140 to 1: 11CA 113C 0000"},
             {CToneProfile::eTONE_CID_DT_AS, "dsp tone 2130@-160 to 1: 1314 5000 reported"},
             {CToneProfile::eTONE_BRITISH_TEL_ALERT, "dsp tone 2130@-140 to 1: 1014 1314 1009 5000 reported"},
         })
    {
        // "reported" stands where the DSP must tell the end of the tone. The endpoint needs that
        // for the two alerting tones, after which data follow.
        rEndPoint.PlayTone(eTone, true, false);
        EXPECT_EQ(Take({"dsp"}), Log{pszRequest});
    }
}

TEST_F(CEndPointTest, AToneBeyondTheDspIsCutOrNotPlayed)
{
    const CToneToDspKit player(m_context.m_pDimChan2If, 0);
    // 59000 ms are more than a cadence step can hold, so the step is cut to 11FF and the tone is
    // still played.
    CToneProfile::SProfile stTone{.hsxFreq = {400}, .hsxAmp = {5}, .m_astStates = {{{0x3001, 59000}, {0x0000, 998}}}};
    player.PlayTone(stTone, true, true);
    // Now every state is in use. This tone leads to no request, and the log below has just the
    // first one.
    stTone.m_astStates.fill({0xF001, 1500});
    stTone.m_astStates[7].m_uWord = 0x1001;
    player.PlayTone(stTone, true, true);
    EXPECT_EQ(Take({"dsp"}), Log{"dsp tone 400@30 to 3: 11FF 10C7 3000"});
}

TEST_F(CEndPointTest, TheCallWaitingToneIsPlayedPieceByPiece)
{
    const auto play = [](const CToneProfile::SProfile& rstTone) {
        std::vector<unsigned> vecMs;
        CCallWaitingCadence cadence;
        // A cadence may repeat without end, so the loop stops at five pieces.
        do
        {
            vecMs.push_back(cadence.TakePiece(rstTone).m_uDurationMs);
        }
        while (!cadence.IsDone() && vecMs.size() < 5);
        return vecMs;
    };
    // Steps of 300, 200 and 300 ms that belong together form one piece of 800 ms, followed by the
    // pause of 4000. With a loop count of 3, the piece of 100 + 100 ms comes three times and the
    // cadence is done.
    EXPECT_EQ(play({.m_astStates = {{{0x3001, 300}, {0x4000, 200}, {0x7001, 300}, {0x0000, 4000}}}}),
              (std::vector{800u, 4000u, 800u, 4000u, 800u}));
    EXPECT_EQ(play({.m_uLoopCount = 3, .m_astStates = {{{0x3001, 100}, {0x0080, 100}, {0x0041, 0}}}}),
              (std::vector{200u, 200u, 200u}));

    MakeInCall(eEND_POINT_ISDN).PlayCallWaitingToneWithCid({});
    m_thread.Advance(2000);
    EXPECT_EQ(Take().back(), "dsp tone 440@-170 to 1: 113C");
    // Stopping must also cancel the timer for the next piece; otherwise the tone would return
    // within the 20 seconds.
    m_pEndPoint->StopTone();
    m_thread.Advance(20000);
    EXPECT_EQ(Take(), Log{"dsp tone off"});
}

TEST_F(CEndPointTest, DigitsAreDialledInTheCodesOfTheirType)
{
    CEndPoint& rEndPoint = MakeReserved(eEND_POINT_ISDN);
    // Zeros select the default levels and times, here 100/100 ms; the next call gives 50 and 60
    // itself.
    rEndPoint.DialDtmf("1a#", 0, 0, 0);
    rEndPoint.DialDtmf("*", 200, 50, 60);
    // The digit type changes the codes: 10 is 'a' in DTMF but '0' in R2, and 'A' moves to 11.
    // Reading a code back follows the current type too.
    rEndPoint.SetDigitType(eDIGIT_TYPE_R2_FORWARD);
    rEndPoint.DialDtmf("0A", 1, 0, 0);
    EXPECT_EQ(Take(), (Log{"dsp dial 1 10 15 at -90/-70 for 100/100", "dsp dial 14 at -800/-780 for 50/60",
                           "dsp change digits 3/1", "dsp dial 10 11 at -125/-125 for 15000/0"}));
    EXPECT_EQ(rEndPoint.DspDigitToReadable(10), '0');
}

TEST_F(CEndPointTest, EachDigitHasOneBeginningAndOneEnd)
{
    CEndPoint& rEndPoint = MakeReserved(eEND_POINT_FXS);
    Report(eFXX_SIGNALING_OFF_HOOK);
    Take();
    // An end without a beginning is ignored, and so is a second beginning of '5'. The beginning of
    // '6' ends '5' first. The late end of '6' after five seconds must not give a second "-6".
    for (const auto& [cDigit, bOn] : {std::pair('1', false), {'5', true}, {'5', true}, {'6', true}})
    {
        rEndPoint.DigitDetected(cDigit, bOn);
    }
    m_thread.Advance(5000);
    rEndPoint.DigitDetected('6', false);
    EXPECT_EQ(Take(), (Log{"tell +5", "tell -5", "tell +6", "tell -6"}));

    rEndPoint.DigitDetected('6', true);
    // Hanging up forgets the digit without telling its end. Were it still held, the '6' after the
    // next lift would pass for a repetition and be lost.
    Report(eFXX_SIGNALING_ON_HOOK);
    Report(eFXX_SIGNALING_OFF_HOOK);
    rEndPoint.DigitDetected('6', true);
    EXPECT_EQ(Take({"tell"}), (Log{"tell +6", "tell on hook", "tell off hook", "tell +6"}));
}

TEST_F(CEndPointTest, StatisticsAreAskedForWhileTheChannelIsOpen)
{
    m_provision.SetDspStats(true, 2, 0x12);
    CEndPoint& rEndPoint = MakeReserved(eEND_POINT_ISDN);
    m_thread.Advance(2000);
    // Free must stop the timer, as there is no channel left to ask.
    rEndPoint.Free();
    m_thread.Advance(2000);
    EXPECT_EQ(Take({"dsp statistics"}), (Log{"dsp statistics 1 0", "dsp statistics 1 1"}));
}

TEST_F(CEndPointTest, ABChannelStartsItsVoiceWhenADirectionIsOpened)
{
    // A gain of 20 is limited to 12, and -11.9 loses its fraction and becomes -11.
    m_provision.SetUserGain(3, 20, -11.9);
    Make(eEND_POINT_ISDN).ConfigureGains();
    // Without automatic muting, StartVoiceCommunication keeps both directions closed and does not
    // start the voice. MuteDsp does that when it opens one.
    m_pEndPoint->SetAutomaticDspMutingControl(false);
    m_pEndPoint->Reserve(false, true);
    EXPECT_EQ(Take({"dsp gain"}), Log{"dsp gain 12 -11"});

    m_pEndPoint->StartVoiceCommunication(MakeOptions());
    EXPECT_EQ(Take(), Log{"dsp state 100 100"});
    m_pEndPoint->MuteDsp(CEndPoint::eUNCHANGED, CEndPoint::eOPEN);
    EXPECT_EQ(Take({"dsp voice", "dsp state"}),
              (Log{"dsp voice codec 9/0/1280 echo 140 digits 0/1 tones 83 playout", "dsp state 0 1F"}));

    m_pEndPoint->StopVoiceCommunication();
    CConnectionOptions digital = MakeOptions();
    digital.ForceClearChannelMode(uVOICE_CODE_PCMU, 20, true);
    Take();
    // The direction opened before stays open across calls, so this voice starts at once. Digital
    // data must pass unaltered: the gains go to 0 0, and the echo and tone settings differ from
    // those of the voice call above.
    m_pEndPoint->StartVoiceCommunication(digital);
    EXPECT_EQ(Take({"dsp voice", "dsp state", "dsp gain"}),
              (Log{"dsp gain 0 0", "dsp voice codec 9/0/1280 echo 5 tones 0 playout", "dsp state 100 1F"}));
}

} // namespace JxTech
