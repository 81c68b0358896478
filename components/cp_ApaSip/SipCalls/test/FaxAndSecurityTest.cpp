/*
 * Checks how a call moves between voice, T.38 and fax in G.711, and how it agrees on SRTP keys by
 * SDES or MIKEY. Hear feeds the table what the tone detector would report, while Send and Reply
 * play the peer. The tests compare the trace from Take, the sound that gets through and the state
 * of the bed's media engine. CSecureCallTest builds on the fax fixture and can also join two lines
 * of the gateway by handing each the session description of the other.
 */
#include "Crypto/CBase64.h"
#include "LineControl/CCallDiscriminatorEvent.h"
#include "Mikey/CMikeyMessage.h"
#include "SCallsBed.h"

namespace JxTech
{

namespace
{

struct CFaxTest : CCallTest
{
    using CEvent = CCallDiscriminatorEvent;

    // The action decides the kind of event, and a return to voice has no direction. The table has
    // to know the call, or the expectation fails.
    void Hear(const SCall& rstCall, CEvent::EActionType eAction, CEvent::EDeviceDirection eOwn = CEvent::RECEIVER)
    {
        const bool bVoice = eAction == CEvent::SWITCHING_TO_VOICE;
        EXPECT_TRUE(m_calls->CallDiscriminatorEvent(
            rstCall.m_uId, {bVoice ? CEvent::VOICE : CEvent::FAX, eAction, bVoice ? CEvent::NOT_AVAILABLE : eOwn}));
    }
    // Leaves a call whose fax has ended but which is still on T.38. As the sender, the gateway has
    // not asked for voice yet: the trace ends with the ACK for the fax.
    SCall SendFax()
    {
        const SCall call = ConnectOutgoing();
        Hear(call, CEvent::SWITCHING_TO_T38, CEvent::SENDER);
        Reply("INVITE", 200, FaxSdp());
        Hear(call, CEvent::SWITCHING_TO_VOICE);
        EXPECT_EQ("INVITE ACK ", Take());
        return call;
    }
    // There is no audio line at all, so accepting this offer means giving up the voice stream.
    std::string FaxSdp() { return SdpHead() + "m=image 9 udptl t38\r\n"; }
};

struct CSecureCallTest : CFaxTest
{
    CSecureCallTest() { m_caps.m_eSecurity = eRTP_SECURE; }

    // The 40 characters of base64 hold 30 bytes, which this suite splits into a key of 16 and a
    // salt of 14.
    std::string SecureSdp(const std::string& attributes = "")
    {
        return Sdp(
            "8", "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:MTIzNDU2Nzg5MDEyMzQ1Njc4OTAxMjM0NTY3ODkw\r\n" + attributes,
            "RTP/SAVP");
    }
    // The packet must have a session description. Without one, find gives npos and substr throws.
    std::string LastBody(const std::string& start) { return Last(start).substr(Last(start).find("v=0")); }
    // Of two lines of the gateway, on the channels 1 and 2.
    std::pair<SCall, SCall> ConnectLines()
    {
        m_uChannel = 1;
        const SCall caller = Dial();
        m_uChannel = 2;
        // The offer of the first line becomes the offer to the second, and the answer of the
        // second goes back to the first. To the gateway these are two separate calls, each with
        // its own dialog.
        SCall called = Invite(LastBody("INVITE"));
        Lift(called);
        Reply("INVITE", 200, LastBody("SIP/2.0 200"));
        Send(called, "ACK");
        return {caller, called};
    }
    // What one channel protects, the other can read.
    void ExpectPairedKeys()
    {
        const CConnectionOptions& rOne = m_media.m_mapVoice.at(1);
        const CConnectionOptions& rOther = m_media.m_mapVoice.at(2);
        EXPECT_TRUE(rOne.m_bSrtpEnabled && rOther.m_bSrtpEnabled);
        EXPECT_EQ(rOne.m_aucSrtpTxMasterKey, rOther.m_aucSrtpRxMasterKey);
        EXPECT_EQ(rOne.m_aucSrtpRxMasterKey, rOther.m_aucSrtpTxMasterKey);
        EXPECT_EQ(rOne.m_aucSrtpTxMasterSalt, rOther.m_aucSrtpRxMasterSalt);
        EXPECT_EQ(rOne.m_aucSrtpRxMasterSalt, rOther.m_aucSrtpTxMasterSalt);
        // Both directions are encrypted with a counter mode, so one key for both could produce the
        // same key stream twice.
        EXPECT_NE(rOne.m_aucSrtpTxMasterKey, rOne.m_aucSrtpRxMasterKey);
    }
};

} // namespace

TEST_F(CFaxTest, ATonePutsTheCallOnT38AndItsEndBack)
{
    SCall call = Invite(Sdp());
    Lift(call);
    Take();
    Hear(call, CEvent::SWITCHING_TO_T38);
    // The tone came before the ACK, and a new INVITE has to wait until the first one is finished.
    // The ACK then sets it off without another tone.
    EXPECT_EQ("", Take());
    Send(call, "ACK");
    EXPECT_HAS(Last("INVITE"), "m=image " + std::to_string(m_caps.m_uT38Port) + " udptl t38");
    Reply("INVITE", 200, FaxSdp());
    EXPECT_TRUE(m_media.IsFaxOpen());
    EXPECT_EQ(1u, m_media.m_uFaxStarts);
    EXPECT_EQ("none", Sound(call));

    // The gateway was the receiver of this fax, so it asks for voice at once and does not wait for
    // the peer.
    Hear(call, CEvent::SWITCHING_TO_VOICE);
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("INVITE ACK INVITE ACK ", Take());
    EXPECT_FALSE(m_media.IsFaxOpen());
    EXPECT_EQ("both", Sound(call));

    Hear(call, CEvent::SWITCHING_TO_T38);
    Reply("INVITE", 200, FaxSdp());
    EXPECT_EQ("INVITE ACK ", Take());
    EXPECT_TRUE(m_media.IsFaxOpen());
    EXPECT_EQ(2u, m_media.m_uFaxStarts);
}

TEST_F(CFaxTest, ThePeerPutsTheCallOnT38AndBack)
{
    SCall call = ConnectOutgoing();
    Send(call, "INVITE", FaxSdp());
    EXPECT_HAS(Last("SIP/2.0 200"), "udptl t38");
    Send(call, "ACK");
    EXPECT_TRUE(m_media.IsFaxOpen());
    Send(call, "INVITE", Sdp());
    Send(call, "ACK");
    EXPECT_EQ("200 200 ", Take());
    EXPECT_FALSE(m_media.IsFaxOpen());
    EXPECT_EQ("both", Sound(call));

    // The peer's return to voice must not count as a refusal of T.38: the next tone may ask for it
    // again.
    Hear(call, CEvent::SWITCHING_TO_T38);
    Reply("INVITE", 200, FaxSdp());
    EXPECT_EQ("INVITE ACK ", Take());
    EXPECT_TRUE(m_media.IsFaxOpen());
}

TEST_F(CFaxTest, ALineWithoutT38RefusesItAndKeepsItsSound)
{
    m_caps.m_bT38 = false;
    SCall call = ConnectOutgoing();
    Send(call, "INVITE", FaxSdp());
    Send(call, "ACK");
    Hear(call, CEvent::SWITCHING_TO_T38);
    // The single 488 answers the peer. The tone has added no INVITE, since there is nothing the
    // line could offer.
    EXPECT_EQ("488 ", Take());
    EXPECT_EQ("both", Sound(call));
}

// A held call and those of a conference do not have the phone's channel to themselves.
TEST_F(CFaxTest, NoFaxTakesTheChannelOfAnotherCall)
{
    using CCommand = CCallMessageInfoConferenceCommandRequest;
    // Tries both ways to T.38, first the tone and then an offer of the peer. The tone must send
    // nothing; the peer's offer gives "yes" for 200 and "no" for 488, and the engine must agree.
    // An unexpected trace is returned as it is, so that the comparison shows it.
    const auto GetsT38 = [this](SCall& rstCall) {
        Hear(rstCall, CEvent::SWITCHING_TO_T38);
        EXPECT_EQ("", Take());
        Send(rstCall, "INVITE", FaxSdp());
        Send(rstCall, "ACK");
        const std::string answer = Take();
        EXPECT_EQ(answer == "200 ", m_media.IsFaxOpen());
        return answer == "488 " ? "no" : answer == "200 " ? "yes" : answer;
    };
    SCall held = ConnectOutgoing();
    Tell<CCallMessageInfoHold>(held);
    Reply("INVITE", 200, Sdp("8", "a=inactive\r\n"));
    SCall present = ConnectOutgoing();
    Take();
    EXPECT_EQ("no", GetsT38(held));
    EXPECT_EQ("both", Sound(present));

    Tell<CCommand>(present, 1u, CCommand::eCONFERENCE);
    Tell<CCommand>(held, 2u, CCommand::eCONFERENCE);
    Reply("INVITE", 200, Sdp());
    Take();
    EXPECT_EQ("no", GetsT38(present));
    EXPECT_EQ("no", GetsT38(held));
    EXPECT_EQ("both", Sound(present, 1));
    EXPECT_EQ("both", Sound(held, 2));

    // Nor does it make a hold forget that it is to be tried again.
    Tell<CCallMessageInfoHold>(held);
    // The 491 postpones the hold, and the tone comes while it waits. SIP has the side that made
    // the Call-ID wait up to 4 seconds, so after 4100 ms the repeated INVITE is out.
    Reply("INVITE", 491);
    Hear(held, CEvent::SWITCHING_TO_T38);
    Run(4100);
    Reply("INVITE", 200, Sdp("8", "a=inactive\r\n"));
    EXPECT_HAS(Take(), "ACK <held ");

    // With the other call off the channel, the remaining one has it to itself and may use T.38
    // again.
    Tell<CCommand>(held, 1u, CCommand::eQUIETHOLD);
    Tell<CCommand>(present, 1u, CCommand::eBASICCALL);
    Take();
    EXPECT_EQ("no", GetsT38(held));
    Hear(present, CEvent::SWITCHING_TO_T38);
    Reply("INVITE", 200, FaxSdp());
    EXPECT_TRUE(m_media.IsFaxOpen());
}

TEST_F(CFaxTest, AConferenceKeepsItsSoundThoughT38WasAgreedOnWithIt)
{
    // Voice and image are agreed on together, so a tone could open T.38 without any new INVITE.
    // The refusal therefore cannot come from the peer; the conference has to prevent it.
    m_settings.m_bAllowAudioAndImageNegotiation = true;
    const SCall call = Dial();
    Reply("INVITE", 200, Sdp() + "m=image 9 udptl t38\r\n");
    Tell<CCallMessageInfoConferenceCommandRequest>(call, 1u, CCallMessageInfoConferenceCommandRequest::eCONFERENCE);
    Hear(call, CEvent::SWITCHING_TO_T38);
    EXPECT_EQ("both", Sound(call));
}

TEST_F(CFaxTest, ACallThatIsRefusedAfterItsFaxHasBegunIsOver)
{
    m_settings.m_bAllowAudioAndImageNegotiation = true;
    const SCall call = Dial();
    // The 183 already agrees on the image, so the fax begins before the call is answered.
    Reply("INVITE", 183, Sdp() + "m=image 9 udptl t38\r\n");
    Hear(call, CEvent::SWITCHING_TO_T38, CEvent::SENDER);
    EXPECT_TRUE(m_media.IsFaxOpen());
    // This refuses the call itself and not a change within it, so there is no voice to go back to.
    Reply("INVITE", 486);
    EXPECT_HAS(Take(), "ACK <release");
}

TEST_F(CFaxTest, TheSenderAsksForVoiceWhenTheReceiverHasNot)
{
    struct SCase
    {
        uint16_t m_uAnswer; // 0: there is nothing to answer.
        bool m_bImage;
        bool m_bPeerAsks; // Before, or after the answer.
        const char* m_pszSound;
    };
    // In the first row the peer asks in time and the gateway never does. A 200 that still has the
    // image leaves the fax open, as does a 488. After the 491 the peer's own INVITE brings the
    // voice, and the repetition that was due is dropped.
    for (const auto& [uAnswer, bImage, bPeerAsks, pszSound] : {SCase{0, false, true, "both"},
                                                               {200, false, false, "both"},
                                                               {200, true, false, "none"},
                                                               {488, false, false, "none"},
                                                               {491, false, true, "both"}})
    {
        SCOPED_TRACE(uAnswer);
        SCall call = SendFax();
        // Stops 100 ms short of the moment when the gateway would ask; the 200 ms below go past
        // it.
        Run(CCallCx::uVOICE_AFTER_T38_MS - 100);
        EXPECT_EQ("", Take());
        if (uAnswer != 0)
        {
            Run(200);
            Reply("INVITE", uAnswer, uAnswer != 200 ? "" : bImage ? FaxSdp() : Sdp());
            EXPECT_EQ("INVITE ACK ", Take());
        }
        if (bPeerAsks)
        {
            Send(call, "INVITE", Sdp());
            Send(call, "ACK");
            EXPECT_EQ("200 ", Take());
        }
        // Long enough for a repetition after the 491 to show up, if one were still waiting.
        Run(5000);
        EXPECT_EQ("", Take());
        EXPECT_EQ(pszSound, Sound(call));
        EXPECT_EQ(*pszSound == 'n', m_media.IsFaxOpen());
        Send(call, "BYE");
        Take();
    }
}

TEST_F(CFaxTest, AnInviteThatCrossesTheRequestForVoiceDoesNotReplaceIt)
{
    SCall call = ConnectOutgoing();
    Hear(call, CEvent::SWITCHING_TO_T38);
    Reply("INVITE", 200, FaxSdp());
    Hear(call, CEvent::SWITCHING_TO_VOICE);
    Reply("INVITE", 491);
    Send(call, "INVITE", FaxSdp()); // It refreshes the session.
    Send(call, "ACK");
    // The refresh is accepted on its own terms and leaves the call on T.38. The request for voice
    // still waits and goes out within the 5 seconds below.
    EXPECT_EQ("none", Sound(call));
    Run(5000);
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("both", Sound(call));
}

TEST_F(CFaxTest, NobodyAsksForVoiceDuringTheNextFax)
{
    SCall call = SendFax();
    // The new fax starts while the gateway is still waiting to ask for voice. That wait has to
    // end, or the INVITE would cut the fax short.
    Hear(call, CEvent::SWITCHING_TO_T38, CEvent::SENDER);
    Run(60000);
    EXPECT_EQ("", Take());
    EXPECT_EQ(2u, m_media.m_uFaxStarts);

    Hear(call, CEvent::SWITCHING_TO_VOICE);
    Run(CCallCx::uVOICE_AFTER_T38_MS);
    Reply("INVITE", 491);
    // Now the request has been sent and refused with 491. The new fax must also cancel its
    // repetition, so the trace has a single INVITE.
    Hear(call, CEvent::SWITCHING_TO_T38, CEvent::SENDER);
    Run(60000);
    EXPECT_EQ("INVITE ACK ", Take());
}

TEST_F(CFaxTest, TheNextFaxGoesOnWhenARequestForVoiceThatItHasOvertakenIsRefused)
{
    for (const auto& [uRefusal, bAudioAndImage] :
         {std::pair<uint16_t, bool>{487, false}, {487, true}, {491, false}, {491, true}})
    {
        SCOPED_TRACE(testing::Message() << uRefusal << bAudioAndImage);
        m_settings.m_bAllowAudioAndImageNegotiation = bAudioAndImage;
        SCall call = Dial();
        Reply("INVITE", 200, bAudioAndImage ? Sdp() + "m=image 9 udptl t38\r\n" : Sdp());
        Hear(call, CEvent::SWITCHING_TO_T38, CEvent::SENDER);
        // When voice and image were agreed on together, the fax has begun without an INVITE and
        // there is nothing to answer.
        if (!bAudioAndImage)
        {
            Reply("INVITE", 200, FaxSdp());
        }
        Hear(call, CEvent::SWITCHING_TO_VOICE);
        Take();
        Run(CCallCx::uVOICE_AFTER_T38_MS);
        // The 100 keeps the request for voice open while the next tone arrives. It also permits
        // the CANCEL, which SIP does not allow before a provisional response.
        Reply("INVITE", 100);
        const unsigned uFaxStarts = m_media.m_uFaxStarts;
        Hear(call, CEvent::SWITCHING_TO_T38, CEvent::SENDER);
        if (uRefusal == 487)
        {
            Run(CCallCx::uFAX_INVITE_PATIENCE_MS);
            Reply("CANCEL", 200);
        }
        Reply("INVITE", uRefusal);
        // By now the fax has started exactly once more: it was neither lost with the refused
        // request nor begun a second time.
        EXPECT_EQ(uFaxStarts + 1, m_media.m_uFaxStarts);
        Run(60000);
        EXPECT_EQ(uRefusal == 487 ? "INVITE CANCEL ACK " : "INVITE ACK ", Take());

        Send(call, "INVITE", Sdp());
        Send(call, "ACK");
        EXPECT_EQ("200 ", Take());
        Send(call, "BYE");
        Take();
    }
}

TEST_F(CFaxTest, ARequestForVoiceThatWaitsDoesNotKeepThePeerFromAsking)
{
    SCall call = SendFax();
    // Lets one request for voice go unanswered except for a 100. Nothing may happen until 100 ms
    // before the patience ends, and then the CANCEL must come. The first argument is the wait
    // before the request, the second how long it may stay open.
    const auto leaveWaiting = [&](unsigned uPauseMs, unsigned uPatienceMs) {
        Run(uPauseMs);
        Reply("INVITE", 100);
        Run(uPatienceMs - 100);
        EXPECT_EQ("INVITE ", Take());
        Run(100);
        Reply("CANCEL", 200);
        Reply("INVITE", 487);
        EXPECT_EQ("CANCEL ACK ", Take());
    };
    leaveWaiting(CCallCx::uVOICE_AFTER_T38_MS, CCallCx::uFAX_INVITE_PATIENCE_MS);
    leaveWaiting(CCallCx::uVOICE_RETRY_MS, 2 * CCallCx::uFAX_INVITE_PATIENCE_MS); // He may only be slow.
    // An INVITE of the peer that met an open one of the gateway would collide with it. With that
    // one cancelled, his is accepted and brings the voice.
    Send(call, "INVITE", Sdp());
    Send(call, "ACK");
    EXPECT_EQ("both", Sound(call));
}

TEST_F(CFaxTest, APeerWhoIsGoneAfterTheFaxEndsTheCall)
{
    SendFax();
    // Not even a 100 comes back, so the request for voice runs into its timeout. The call ends
    // here, unlike one whose request for T.38 gets no answer.
    Run(CCallCx::uVOICE_AFTER_T38_MS + 2 * CSipTransaction::GetTimeoutInDialogMs());
    EXPECT_HAS(Take(), "<release");
}

TEST_F(CFaxTest, AFaxInG711IsHeardOnceThePeerWantsToHear)
{
    m_provision.m_mapT38NotAccepted[488] = EBehaviorOnT38InviteNotAccepted::eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY;
    m_caps.m_vecData = {eALGORITHM_PCMU};
    SCall call = Dial();
    Reply("INVITE", 200, Sdp("0", "a=sendonly\r\n"));
    Hear(call, CEvent::SWITCHING_TO_T38);
    Reply("INVITE", 488);
    Reply("INVITE", 200, Sdp("0", "a=sendonly\r\n"));
    // The peer only sends, so the fax in G.711 is heard in one direction for now.
    EXPECT_EQ("in", Sound(call));

    m_media.m_mapVoice.at(1).m_uCodec = uVOICE_CODE_NONE; // The fax does not survive a change of its channel.
    Send(call, "INVITE", Sdp("0", "a=sendrecv\r\n"));
    Send(call, "ACK");
    EXPECT_EQ("both", Sound(call));
    // The value set above is a mark that opening the channel again would overwrite. It is still
    // there, so the direction changed without touching the codec.
    EXPECT_EQ(uVOICE_CODE_NONE, m_media.m_mapVoice.at(1).m_uCodec);
}

TEST_F(CFaxTest, ARefusalOfT38IsMetAsTheOperatorWants)
{
    using enum EBehaviorOnT38InviteNotAccepted;
    m_caps.m_vecData = {eALGORITHM_PCMU};
    // The last member lists the payload types of the INVITE that follows the refusal, and is empty
    // when none follows. "0" is G.711 alone for the fax, "8 0 96" the full list for voice.
    for (const auto& [eBehavior, uRefusal, pszFormats] : {std::tuple{eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY, 488, "0"},
                                                          {eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY, 415, "0"},
                                                          {eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY, 200, "0"},
                                                          {eRE_ESTABLISH_AUDIO, 200, "8 0 96"},
                                                          {eUSE_PREVIOUS_MEDIA_NEGOTIATION, 200, ""},
                                                          {eRE_ESTABLISH_AUDIO, 500, "8 0 96"},
                                                          {eRE_ESTABLISH_AUDIO, 401, ""},
                                                          {eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY, 408, ""},
                                                          {eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY, 422, ""},
                                                          {eUSE_PREVIOUS_MEDIA_NEGOTIATION, 503, ""}})
    {
        // The behaviour is stored for 488, yet the rows expect it for other refusals too, among
        // them a 200 whose image has port 0, which is how SDP declines a stream.
        m_provision.m_mapT38NotAccepted[488] = eBehavior;
        SCall call = ConnectOutgoing();
        Hear(call, CEvent::SWITCHING_TO_T38);
        // The header goes with each answer but has a meaning only for the 401.
        Reply("INVITE", static_cast<uint16_t>(uRefusal), uRefusal == 200 ? SdpHead() + "m=image 0 udptl t38\r\n" : "",
              "WWW-Authenticate: Digest realm=\"far\",nonce=\"1\"\r\n");
        EXPECT_EQ(*pszFormats == '\0' ? "INVITE ACK " : "INVITE ACK INVITE ", Take());
        if (*pszFormats != '\0')
        {
            EXPECT_EQ(pszFormats, After(Last(), "RTP/AVP "));
            Reply("INVITE", 200, Sdp("0"));
        }
        EXPECT_EQ("both", Sound(call)) << pszFormats;
        Take();

        Tell<CCallMessageInfoHold>(call);
        // The short list was good for one offer. A later hold offers all the codecs again.
        EXPECT_EQ("8 0 96", After(Last(), "RTP/AVP "));
        Reply("INVITE", 200, Sdp("8", "a=inactive\r\n"));
        EXPECT_EQ("INVITE ACK <held ", Take());
        Send(call, "BYE");
    }

    Hear(ConnectOutgoing(), CEvent::SWITCHING_TO_T38);
    // A 481 says that the peer no longer knows the call, so no behaviour can save it.
    Reply("INVITE", 481);
    EXPECT_HAS(Take(), "<release");

    m_provision.m_mapT38NotAccepted[488] = eDROP_CALL;
    Hear(ConnectOutgoing(), CEvent::SWITCHING_TO_T38);
    Reply("INVITE", 488);
    EXPECT_HAS(Take(), "BYE ");
}

TEST_F(CFaxTest, TheSoundGoesOnWhenThePeerDoesNotAnswer)
{
    m_provision.m_mapT38NotAccepted[488] = EBehaviorOnT38InviteNotAccepted::eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY;
    m_caps.m_vecData = {eALGORITHM_PCMU};
    const SCall call = ConnectOutgoing();
    Hear(call, CEvent::SWITCHING_TO_T38);
    // The first round is the request for T.38, whose end sends the one for G.711. The second round
    // cancels that too; its INVITE has already been taken with the first trace.
    for (const char* pszDone : {"INVITE CANCEL ACK INVITE ", "CANCEL ACK "})
    {
        Reply("INVITE", 100);
        EXPECT_EQ("both", Sound(call));
        Run(CCallCx::uFAX_INVITE_PATIENCE_MS);
        Reply("CANCEL", 200);
        Reply("INVITE", 487);
        EXPECT_EQ(pszDone, Take());
        EXPECT_EQ("both", Sound(call));
    }
    Tell<CCallMessageInfoHold>(call);
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("INVITE ACK <held ", Take());

    const SCall silent = ConnectOutgoing();
    Hear(silent, CEvent::SWITCHING_TO_T38);
    // Without any provisional response the request cannot be cancelled and has to time out. The
    // voice was never given up meanwhile, so the call stays.
    Run(2 * CSipTransaction::GetTimeoutInDialogMs());
    EXPECT_LACKS(Take(), "BYE ");
    EXPECT_EQ("both", Sound(silent));
}

TEST_F(CFaxTest, AClearModeBorrowsG711ForAWhile)
{
    m_settings.m_eBehaviorOnMachineDetection = EBehaviorOnMachineDetection::eRE_INVITE_UNCONDITIONAL;
    m_caps.m_vecData = {eALGORITHM_CLEAR_MODE, eALGORITHM_PCMA};
    const SCall call = ConnectOutgoing();
    Hear(call, CEvent::SWITCHING_TO_CLEAR_CHANNEL);
    // Clear mode comes first, and G.711 is offered behind it for a peer who does not know it.
    EXPECT_EQ("125 8", After(Last(), "RTP/AVP "));
    Reply("INVITE", 200, Sdp("125", "a=rtpmap:125 CLEARMODE/8000\r\n"));
    // Called for its effect: the packets it sends leave their payload type in the engine, which
    // the next line reads.
    Sound(call);
    EXPECT_EQ(125, m_media.m_uLastPayload);
    EXPECT_TRUE(m_media.m_mapVoice.at(1).m_bForceDigitalClearChannel);

    Hear(call, CEvent::SWITCHING_TO_VOICE);
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("both", Sound(call));
    // The payload type and the flag of the clear channel both have to return, or the voice would
    // go out as raw data.
    EXPECT_EQ(8, m_media.m_uLastPayload);
    EXPECT_FALSE(m_media.m_mapVoice.at(1).m_bForceDigitalClearChannel);
}

TEST_F(CSecureCallTest, RefusesAPlainOfferAndGoesOn)
{
    SCall call = Invite(SecureSdp());
    Lift(call);
    EXPECT_HAS(Last(), "RTP/SAVP 8");
    EXPECT_HAS(Last(), "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:");
    // The answer must bring a key of the gateway's own and not repeat the one that was offered.
    EXPECT_LACKS(Last(), "MTIzNDU2");
    Send(call, "ACK");
    EXPECT_EQ('1', m_media.m_mapVoice.at(1).m_aucSrtpRxMasterKey[0]);
    Take();

    // A plain offer, a secure one without a key, and one whose key is too short: 8 characters with
    // one pad are 5 bytes where 30 are needed.
    for (const std::string& offer : {Sdp(), Sdp("8", "", "RTP/SAVP"),
                                     Sdp("8", "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:c2hvcnQ=\r\n", "RTP/SAVP")})
    {
        Send(call, "INVITE", offer);
        Send(call, "ACK");
        EXPECT_EQ("415 ", Take()) << offer;
    }
    EXPECT_TRUE(HasReported(eSECURE_RTP_NOT_SUPPORTED_BY_PEER));
    // A refused offer changes nothing, so the former keys still carry the sound.
    EXPECT_EQ("both", Sound(call));
    Tell<CCallMessageInfoHold>(call);
    Reply("INVITE", 200, SecureSdp("a=inactive\r\n"));
    EXPECT_EQ("INVITE ACK <held ", Take());
}

TEST_F(CSecureCallTest, RingsNoPhoneForKeysThatItCannotTake)
{
    // The key has the right length, and only the suite differs, with its shorter tag.
    const std::string otherSuite =
        Sdp("8", "a=crypto:1 AES_CM_128_HMAC_SHA1_32 inline:MTIzNDU2Nzg5MDEyMzQ1Njc4OTAxMjM0NTY3ODkw\r\n", "RTP/SAVP");
    for (const auto& [eKeyManagement, offer] : {std::pair{ICapsProvision::eKEY_MANAGEMENT_SDES, otherSuite},
                                                {ICapsProvision::eKEY_MANAGEMENT_MIKEY, SecureSdp()},
                                                {ICapsProvision::eKEY_MANAGEMENT_MIKEY, Sdp("8", "", "RTP/SAVP")}})
    {
        m_caps.m_eKeyManagement = eKeyManagement;
        Ring(Invite(offer));
        // The trace has no 180: the offer is judged before the ringing of the line is passed on.
        EXPECT_EQ("<setup 415 <release:31 ", Take()) << offer;
    }
}

TEST_F(CSecureCallTest, KeepsItsKeyThroughHoldsUntilThePeerChangesItsOwn)
{
    SCall call = Invite(SecureSdp());
    Lift(call);
    Send(call, "ACK");
    std::string key = After(Last("SIP/2.0 200"), "inline:");
    // Compares the latest key with the one seen before and remembers the latest, so each question
    // refers to the message before it and not to the first.
    const auto HasNewKey = [&](const std::string& start) {
        const std::string former = std::exchange(key, After(Last(start), "inline:"));
        return key != former;
    };
    const auto AnswersWithNewKey = [&](const std::string& offer) {
        Send(call, "INVITE", offer);
        Send(call, "ACK");
        return HasNewKey("SIP/2.0 200");
    };

    Tell<CCallMessageInfoHold>(call);
    EXPECT_FALSE(HasNewKey("INVITE"));
    Reply("INVITE", 200, SecureSdp("a=inactive\r\n"));
    Tell<CCallMessageInfoResume>(call);
    EXPECT_FALSE(HasNewKey("INVITE"));
    Reply("INVITE", 200, SecureSdp());
    EXPECT_FALSE(AnswersWithNewKey(SecureSdp("a=sendonly\r\n")));
    std::string rekeyed = SecureSdp();
    // Four characters are replaced by four, so the key keeps its length. The next line goes back
    // to the first key, which counts as a change too, because it is compared with the last one.
    EXPECT_TRUE(AnswersWithNewKey(rekeyed.replace(rekeyed.find("MTIz"), 4, "AAAA")));
    EXPECT_TRUE(AnswersWithNewKey(SecureSdp()));

    // The sequence number starts at 65434, so the packets of Sound take it past 65535. A rollover
    // alone is no reason for a new key while the channel stays the same.
    m_media.m_uSequence = UINT16_MAX - 101;
    Sound(call);
    EXPECT_FALSE(AnswersWithNewKey(SecureSdp()));
    Tell<CCallMessageInfoHold>(call);
    EXPECT_FALSE(HasNewKey("INVITE"));
}

// The channel may be that of a fax, which a change would cut.
TEST_F(CSecureCallTest, LeavesTheChannelAloneUntilItsKeysChange)
{
    SCall call = Dial();
    Reply("INVITE", 200, SecureSdp());
    const auto ChangesChannel = [&](const std::string& offer) {
        // A mark again: it survives unless the channel is set up anew.
        m_media.m_mapVoice.at(1).m_uCodec = uVOICE_CODE_NONE;
        Send(call, "INVITE", offer);
        Send(call, "ACK");
        return m_media.m_mapVoice.at(1).m_uCodec != uVOICE_CODE_NONE;
    };
    EXPECT_FALSE(ChangesChannel(SecureSdp()));
    std::string rekeyed = SecureSdp();
    EXPECT_TRUE(ChangesChannel(rekeyed.replace(rekeyed.find("MTIz"), 4, "AAAA")));
}

// With new ones, the fax at the other end would begin anew too, and both would never come to an end.
TEST_F(CSecureCallTest, AFaxGoesOnInG711WithTheKeysOfItsCall)
{
    m_settings.m_eBehaviorOnMachineDetection = EBehaviorOnMachineDetection::eRE_INVITE_UNCONDITIONAL;
    m_caps.m_vecData = {eALGORITHM_PCMA};
    const SCall call = Dial();
    const std::string key = After(Last("INVITE"), "inline:");
    Reply("INVITE", 200, SecureSdp());
    Hear(call, CEvent::SWITCHING_TO_CLEAR_CHANNEL);
    EXPECT_EQ("INVITE ACK <connect INVITE ", Take());
    // The latest INVITE is the one that asks for G.711, and it offers the key of the first.
    EXPECT_EQ(key, After(Last("INVITE"), "inline:"));
}

TEST_F(CSecureCallTest, AfterARolloverAnotherChannelAsksThePeerForANewKey)
{
    using CCommand = CCallMessageInfoConferenceCommandRequest;
    SCall call = Invite(SecureSdp());
    Lift(call);
    Send(call, "ACK");
    Take();
    // Before any rollover the call changes its channel without asking the peer, and its key goes
    // with it.
    Tell<CCommand>(call, 2u, CCommand::eBASICCALL);
    EXPECT_EQ("<conference ", Take());
    std::string key = After(Last("SIP/2.0 200"), "inline:");

    // SRTP counts the rollovers of the sequence number, but the packets do not carry that count. A
    // channel that starts afresh cannot go on with the old key after one, hence the INVITE below.
    m_media.m_uSequence = UINT16_MAX - 101;
    Sound(call, 2);
    Tell<CCommand>(call, 1u, CCommand::eBASICCALL);
    ASSERT_EQ("INVITE ", Take());
    // The macro takes key by reference, so it compares the former value, which exchange returns,
    // with the new one.
    EXPECT_NE(std::exchange(key, After(Last("INVITE"), "inline:")), key);
    std::string rekeyed = SecureSdp();
    Reply("INVITE", 200, rekeyed.replace(rekeyed.find("MTIz"), 4, "AAAA"));
    // The line hears of the change only after the peer has answered with his keys.
    EXPECT_EQ("ACK <conference ", Take());
    EXPECT_EQ("both", Sound(call, 1));

    Tell<CCommand>(call, 2u, CCommand::eQUIETHOLD);
    EXPECT_TRUE(m_media.m_mapVoice.empty());
    Tell<CCallMessageInfoResume>(call);
    // There was no rollover since the last key, so resuming offers the same one although the
    // channel had been closed.
    EXPECT_EQ(key, After(Last("INVITE"), "inline:"));
    Reply("INVITE", 200, rekeyed);
    EXPECT_EQ("both", Sound(call));
}

TEST_F(CSecureCallTest, NeverRunsWithoutKeys)
{
    for (const std::string& answer : {Sdp(), Sdp("8", "", "RTP/SAVP")})
    {
        Dial();
        Reply("INVITE", 200, answer);
        // A 200 has to be acknowledged even when it is unacceptable; the BYE then ends the call at
        // the peer, and the line is released.
        EXPECT_EQ("INVITE ACK <release:31 BYE ", Take()) << answer;
        Reply("BYE", 200);
    }
}

TEST_F(CSecureCallTest, FallsBackWhenItMay)
{
    m_caps.m_eSecurity = eRTP_SECURE_WITH_FALLBACK;
    SCall call = Invite(Sdp());
    Lift(call);
    Send(call, "ACK");
    EXPECT_EQ("both", Sound(call));
    // The sound is plain, and the report below lets the operator know of it.
    EXPECT_FALSE(m_media.m_mapVoice.at(1).m_bSrtpEnabled);
    EXPECT_TRUE(HasReported(eRTP_UNSECURE_FALLBACK));
    Take();

    // No phone rings for what can be neither.
    Ring(Invite(Sdp("8", "", "UDP/TLS/RTP/SAVPF")));
    EXPECT_EQ("<setup 415 <release:31 ", Take());
}

TEST_F(CSecureCallTest, TwoLinesAgreeOnTheirKeysAlsoAfterAHold)
{
    for (const auto eKeyManagement : {ICapsProvision::eKEY_MANAGEMENT_SDES, ICapsProvision::eKEY_MANAGEMENT_MIKEY})
    {
        m_caps.m_eKeyManagement = eKeyManagement;
        auto [caller, called] = ConnectLines();
        ExpectPairedKeys();

        // Each side holds and resumes in turn, so each is once the one that offers and once the
        // one that answers.
        for (const auto& [pFrom, pTo] : {std::pair{&caller, &called}, {&called, &caller}})
        {
            for (const bool bHold : {true, false})
            {
                bHold ? Tell<CCallMessageInfoHold>(*pFrom) : Tell<CCallMessageInfoResume>(*pFrom);
                // What one line offers reaches the other as the peer's request, and the answer
                // goes back the same way. The keys must still match after both rounds.
                Send(*pTo, "INVITE", LastBody("INVITE"));
                Reply("INVITE", 200, LastBody("SIP/2.0 200"));
                Send(*pTo, "ACK");
            }
            ExpectPairedKeys();
        }
        EXPECT_LACKS(Take(), "<release");
        // The two lines are two calls for the gateway, so each needs a BYE of its own.
        Send(caller, "BYE");
        Send(called, "BYE");
        Take();
    }
}

TEST_F(CSecureCallTest, NamesTheStreamThatHasBegunAfterARollover)
{
    constexpr char szMIKEY[] = "a=key-mgmt:mikey ";
    // The MIKEY header takes 10 bytes and the first stream 9: a policy number, the SSRC and the
    // rollover counter. The second begins at 19 with its policy number, so its SSRC is at 20.
    constexpr unsigned uSECOND_SSRC = 20; // Where the message has it.
    // The cipher actions choose the direction of base64: encrypting writes the text, decrypting
    // reads it.
    const auto Transcode = [](CCipher::EAction eAction, const CBlob& rblob) {
        CBase64 base64;
        CBlob blobOut;
        base64.Begin(eAction);
        base64.Update(&rblob, &blobOut, false);
        base64.End(&blobOut, true);
        return blobOut;
    };
    const auto GetMessage = [&](const std::string& body) {
        const std::string text = After(body, szMIKEY);
        return Transcode(CCipher::eACTION_DECRYPT, CBlob(text.data(), static_cast<unsigned>(text.size())));
    };
    const auto GetMap = [&](const std::string& start) {
        CMikeyMessage message;
        EXPECT_EQ(resS_OK, message.ParseMessage(GetMessage(LastBody(start)).Span()));
        // Makes both entries readable even if the message had fewer, so that a failure shows as a
        // wrong SSRC and not as an access past the end.
        message.m_vecMap.resize(2);
        return message.m_vecMap;
    };

    m_caps.m_eKeyManagement = ICapsProvision::eKEY_MANAGEMENT_MIKEY;
    auto [caller, called] = ConnectLines();
    const CConnectionOptions options = m_media.m_mapVoice.at(1);
    const auto GetSsrc = [&] {
        uint32_t uSsrc = 0;
        EXPECT_EQ(resS_OK, m_media.m_pEngine->GetRtpSsrc(1, options.m_uConnectionId, uSsrc));
        return uSsrc;
    };
    const uint32_t uFormerSsrc = GetSsrc();
    m_media.m_uSequence = UINT16_MAX - 101;
    Sound(caller);
    // Setting the same options again after the rollover starts a new stream, as the changed SSRC
    // on the next line confirms.
    m_media.ChangeConnectionPropertiesA(1, options);
    EXPECT_NE(uFormerSsrc, GetSsrc());

    const auto Exchange = [&](const std::string& offer) {
        Send(caller, "INVITE", offer);
        Reply("INVITE", 200, LastBody("SIP/2.0 200"));
        Send(caller, "ACK");
        // In an answer the first entry belongs to the side that offered, so the gateway's own
        // stream is the second.
        EXPECT_EQ(GetSsrc(), GetMap("SIP/2.0 200")[1].m_uSsrc);
    };
    Tell<CCallMessageInfoHold>(called);
    Exchange(LastBody("INVITE"));

    // To a peer that still names the former one.
    Tell<CCallMessageInfoResume>(called);
    std::string offer = LastBody("INVITE");
    CBlob blobMessage = GetMessage(offer);
    for (unsigned u = 0; u < sizeof(uFormerSsrc); ++u)
    {
        // The SSRC is written with its highest byte first: 0x01020304 becomes 01 02 03 04.
        blobMessage.GetFirstIndexPtr()[uSECOND_SSRC + u] = static_cast<uint8_t>(uFormerSsrc >> (24 - 8 * u));
    }
    const CBlob blobText = Transcode(CCipher::eACTION_ENCRYPT, blobMessage);
    // The message has kept its length, so the new text is as long as the old one and the rest of
    // the offer stays in place.
    offer.replace(offer.find(szMIKEY) + std::strlen(szMIKEY), After(offer, szMIKEY).size(), blobText.View());
    Exchange(offer);
    ExpectPairedKeys();

    Tell<CCallMessageInfoHold>(caller);
    // Here the gateway offers, so its stream is the first entry.
    EXPECT_EQ(GetSsrc(), GetMap("INVITE")[0].m_uSsrc);
}

} // namespace JxTech
