#include "SCallsBed.h"

#include <random>

namespace JxTech
{

using CHoldTest = CCallTest;

TEST_F(CHoldTest, TheLineHoldsAndResumes)
{
    SCall call = ConnectIncoming();
    Tell<CCallMessageInfoHold>(call);
    EXPECT_HAS(Last(), "c=IN IP4 0.0.0.0");
    EXPECT_HAS(Last(), "a=inactive");
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("INVITE ACK <held ", Take());
    EXPECT_EQ("none", Sound(call));

    // Neither an offer of the peer nor its wish for one ends our hold.
    Send(call, "INVITE", Sdp("8", "a=sendrecv\r\n"));
    Send(call, "ACK");
    Send(call, "INVITE");
    EXPECT_HAS(Last(), "a=inactive");
    Send(call, "ACK", Sdp("8", "a=inactive\r\n"));
    EXPECT_EQ("none", Sound(call));
    Take();

    Tell<CCallMessageInfoResume>(call);
    EXPECT_HAS(Last(), "c=IN IP4 127.0.0.1");
    EXPECT_LACKS(Last(), "a=inactive");
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("INVITE ACK <resumed ", Take());
    EXPECT_EQ("both", Sound(call));
    Send(call, "REFER", "", "Refer-To: <sip:300@10.0.0.1>\r\n");
    EXPECT_HAS(Take(), "202 ");
}

TEST_F(CHoldTest, WhateverDirectionAnswersAHoldThePartyIsHeld)
{
    for (const auto eOffered : {EOnHoldSdpStreamDirection::eINACTIVE, EOnHoldSdpStreamDirection::eSENDONLY})
    {
        m_settings.m_eOnHoldSdpStreamDirection = eOffered;
        for (const char* pszAnswered : {"a=inactive\r\n", "a=sendonly\r\n", "a=recvonly\r\n", "a=sendrecv\r\n"})
        {
            const SCall call = ConnectOutgoing();
            Tell<CCallMessageInfoHold>(call);
            Reply("INVITE", 200, Sdp("8", pszAnswered));
            EXPECT_EQ("INVITE ACK <held ", Take()) << pszAnswered;
            EXPECT_EQ("none", Sound(call));
            Tell<CCallMessageInfoResume>(call);
            Reply("INVITE", 200, Sdp("8", "a=sendrecv\r\n"));
            EXPECT_EQ("INVITE ACK <resumed ", Take()) << pszAnswered;
            EXPECT_EQ("both", Sound(call));
            HangUp(call.m_uId);
            Reply("BYE", 200);
            Take();
        }
    }
}

TEST_F(CHoldTest, ThePeerHoldsAndResumes)
{
    SCall call = ConnectOutgoing();
    for (const auto& [hold, pszAnswer, pszSound] : {std::tuple{Sdp("8", "a=sendonly\r\n"), "a=recvonly", "in"},
                                                    {Sdp("8", "a=inactive\r\n"), "a=inactive", "in"},
                                                    {Sdp("8", "", "RTP/AVP", "0.0.0.0"), "m=audio", "in"}})
    {
        Send(call, "INVITE", hold);
        EXPECT_HAS(Last(), pszAnswer);
        Send(call, "ACK");
        EXPECT_EQ(pszSound, Sound(call));
        Send(call, "INVITE", Sdp());
        Send(call, "ACK");
        EXPECT_EQ("<hold 200 <resume 200 ", Take()) << hold;
        EXPECT_EQ("both", Sound(call));
    }
}

TEST_F(CHoldTest, APeerThatRepeatsItsAnswerAsAnOfferGetsAnAnswerToIt)
{
    const std::string sdp = Sdp("0", "a=sendonly\r\n");
    SCall call = Dial();
    Reply("INVITE", 200, sdp);
    Send(call, "INVITE", sdp);
    EXPECT_EQ("0", After(Last(), "RTP/AVP "));
    EXPECT_HAS(Last(), "a=recvonly");
    Send(call, "ACK");
    EXPECT_EQ("in", Sound(call));
}

TEST_F(CHoldTest, AnUpdateChangesTheCodec)
{
    SCall call = ConnectOutgoing();
    Send(call, "UPDATE", Sdp("0"));
    Send(call, "UPDATE", Sdp("3"));
    EXPECT_EQ("200 488 ", Take());
    EXPECT_EQ("both", Sound(call));
    EXPECT_EQ(0, m_media.m_uLastPayload);
}

TEST_F(CHoldTest, TheDspIsToldWhenACodecGetsAnotherNumber)
{
    SCall call = ConnectOutgoing();
    const auto hasNewNumber = [&] {
        const auto& [uChannel, options] = *m_media.m_mapVoice.begin();
        return m_media.m_pEngine->GetPayloadTypesChanged(static_cast<uint16_t>(uChannel), options.m_uConnectionId);
    };
    hasNewNumber();
    for (const bool bNew : {true, false})
    {
        Send(call, "UPDATE", Sdp("97", "a=rtpmap:97 PCMA/8000\r\n"));
        EXPECT_EQ(bNew, hasNewNumber());
    }
}

TEST_F(CHoldTest, HangsUpWhileItsReInviteIsUnderWay)
{
    for (const uint16_t uOutcome : {487, 200})
    {
        const SCall call = ConnectOutgoing();
        Tell<CCallMessageInfoHold>(call);
        Reply("INVITE", 100);
        HangUp(call.m_uId);
        Reply("CANCEL", 200);
        Reply("INVITE", uOutcome, uOutcome == 200 ? Sdp() : "");
        Reply("BYE", 200);
        EXPECT_EQ("INVITE CANCEL BYE ACK ", Take());
        EXPECT_EQ(0u, m_calls->TraceContexts());
    }
}

TEST_F(CHoldTest, ARefusedReInviteEndsTheCall)
{
    Tell<CCallMessageInfoHold>(ConnectOutgoing());
    Reply("INVITE", 481);
    EXPECT_EQ("INVITE ACK <release:41 BYE ", Take());
}

TEST_F(CHoldTest, AHoldThatCrossesAnInviteIsTriedAgainUnlessThePeerWasFirst)
{
    SCall call = ConnectOutgoing();
    Tell<CCallMessageInfoHold>(call);
    Reply("INVITE", 491);
    Send(call, "INVITE", Sdp("8", "a=sendrecv\r\n"));
    EXPECT_LACKS(Last(), "a=inactive");
    Send(call, "ACK");
    Run(4100);
    EXPECT_EQ("INVITE ACK 200 <held:no ", Take());
    EXPECT_EQ("both", Sound(call));

    Tell<CCallMessageInfoHold>(call);
    Reply("INVITE", 491);
    Take();
    for (int n = 0; n < 50 && Take().empty(); ++n)
    {
        Run(100);
    }
    EXPECT_HAS(Last(), "a=inactive");
    Reply("INVITE", 200, Sdp("8", "a=inactive\r\n"));
    EXPECT_EQ("ACK <held ", Take());
}

TEST_F(CHoldTest, ARefreshThatIsDueLeavesAHoldThatIsTriedAgainAlone)
{
    const SCall call = ConnectOutgoing();
    Run(1799900);
    Tell<CCallMessageInfoHold>(call);
    Reply("INVITE", 491);
    Take();
    Run(4100);
    EXPECT_HAS(Last(), "a=inactive");
    Reply("INVITE", 200, Sdp("8", "a=inactive\r\n"));
    EXPECT_HAS(Take(), "ACK <held ");
}

TEST_F(CHoldTest, AConferenceMovesTheHeldCallToItsChannel)
{
    using CCommand = CCallMessageInfoConferenceCommandRequest;
    const SCall call = ConnectOutgoing();
    Tell<CCallMessageInfoHold>(call);
    Reply("INVITE", 200, Sdp("8", "a=inactive\r\n"));
    Take();
    Tell<CCommand>(call, 2u, CCommand::eCONFERENCE);
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("INVITE ACK <conference ", Take());
    EXPECT_EQ("none", Sound(call, 1));
    EXPECT_EQ("both", Sound(call, 2));

    Tell<CCommand>(call, 1u, CCommand::eBASICCALL);
    EXPECT_EQ("<conference ", Take());
    EXPECT_EQ("both", Sound(call, 1));
}

TEST_F(CHoldTest, AConferenceWaitsForACallerWhoNamesHisMediaInTheAck)
{
    using CCommand = CCallMessageInfoConferenceCommandRequest;
    SCall call = Invite("");
    Lift(call);
    Take();
    Tell<CCommand>(call, 2u, CCommand::eCONFERENCE);
    EXPECT_EQ("", Take());
    Send(call, "ACK", Sdp());
    EXPECT_EQ("<conference ", Take());
    EXPECT_EQ("both", Sound(call, 2));
}

TEST_F(CHoldTest, TheCallOutlivesAnyOffer)
{
    SCall call = ConnectIncoming();
    std::mt19937 random(1);
    for (int n = atoi(getenv("VORN_FUZZ_COUNT") ?: "300"); n > 0; --n)
    {
        // Only bytes behind the address change, so that all packets stay on this machine.
        std::string media =
            "m=audio 9 RTP/AVP 8 0 97 101 13\r\na=rtpmap:97 G726-32/8000\r\na=rtpmap:101 telephone-event/8000\r\n"
            "a=fmtp:101 0-16\r\na=ptime:20\r\na=sendrecv\r\nm=image 9 udptl t38\r\na=T38FaxVersion:0\r\n"
            "m=audio 9 RTP/SAVP 0\r\na=crypto:1 AES_CM_128_HMAC_SHA1_80 "
            "inline:MTIzNDU2Nzg5MDEyMzQ1Njc4OTAxMjM0NTY3ODkw\r\n";
        for (unsigned u = 1 + random() % 4; u > 0; --u)
        {
            const size_t uAt = random() % media.size();
            media.replace(uAt, random() % 12,
                          random() % 2 == 0 ? media.substr(random() % media.size(), random() % 40)
                                            : std::to_string(random() % 200));
        }
        Send(call, "INVITE", SdpHead() + media);
        Send(call, "ACK");
        ASSERT_PRED_FORMAT2(testing::IsNotSubstring, "BYE", Take()) << media;
        vecSent.clear();
    }
    Send(call, "INVITE", Sdp("8", "m=image 0 udptl t38\r\nm=audio 0 RTP/SAVP 0\r\n"));
    Send(call, "ACK");
    Send(call, "BYE");
    EXPECT_EQ("both", Sound(ConnectIncoming()));
}

TEST_F(CCallTest, TheEndOfACancelledHoldLeavesTheRequestsOfOtherCallsAlone)
{
    const SCall held = ConnectOutgoing();
    m_uChannel = 2;
    const SCall other = ConnectOutgoing();
    Tell<CCallMessageInfoHold>(held);
    Reply("INVITE", 100);
    HangUp(held.m_uId);
    const CSipPacketPtr bye = lastRequest;
    Reply("CANCEL", 200);
    Run(6000); // The transaction of the CANCEL ends, and the next one gets its memory.

    HangUp(other.m_uId);
    const CSipPacketPtr otherBye = lastRequest;
    Respond(200, "", "peer", &*bye);
    Respond(200, "", "peer", &*otherBye);
    EXPECT_EQ(0u, m_calls->TraceContexts());
}

} // namespace JxTech
