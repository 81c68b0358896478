#include "SCallsBed.h"

namespace JxTech
{

using CIncomingCallTest = CCallTest;

TEST_F(CIncomingCallTest, RingsIsAnsweredAndLeavesItsRecord)
{
    SCall call = Invite(Sdp("0 8"));
    EXPECT_EQ("<setup ", Take());
    EXPECT_EQ("200", m_record.GetStr(uCP_E164));
    Ring(call);
    EXPECT_EQ("180 ", Take());
    EXPECT_LACKS(Last(), "m=audio");

    Lift(call);
    EXPECT_EQ("200 ", Take());
    EXPECT_HAS(Last(), "Contact: <sip:100@10.0.0.1");
    Send(call, "ACK");
    EXPECT_EQ("both", Sound(call));
    EXPECT_TRUE(HasReported(eINCOMING_CALL_ESTABLISHED));

    Send(call, "BYE");
    EXPECT_EQ("200 <release:16 ", Take());
    EXPECT_EQ(call.m_callId, m_record.GetStr(uCP_SIP_CALL_ID).CStr());
    EXPECT_EQ("Pcma", m_record.GetStr(uCP_USED_CODEC));
    EXPECT_GT(m_record.GetInt(uCP_TRANSMITTED_RTPS), 0);
    EXPECT_GT(m_record.GetInt(uCP_RECEIVED_RTPS), 0);
}

TEST_F(CIncomingCallTest, WaitsForTheNextLineWhenOneHasRungAndRefusedAtOnce)
{
    const SCall call = Invite(Sdp());
    for (const int nLine : {0, 1}) // The next one has none yet, and then takes the call.
    {
        {
            const CCallTableLock table(m_table);
            table->GetCall(call.m_uId)->GetDstCallPeer()->GetProperties().SetPropertyInt(uCP_LINE_ID, nLine);
        }
        Ring(call);
        EXPECT_EQ(nLine == 0 ? "<setup " : "180 ", Take());
    }
}

// On an ISDN bus it need not be the one that was the first to ring.
TEST_F(CIncomingCallTest, TheSoundFollowsThePhoneThatAnswersOnAnotherChannel)
{
    m_caps.m_eSecurity = eRTP_SECURE_WITH_FALLBACK;
    for (const bool bEarlyConnect : {false, true})
    {
        SCall call = Invite(Sdp());
        const auto setOfCalled = [&](unsigned uType, int nValue) {
            const CCallTableLock table(m_table);
            table->GetCall(call.m_uId)->GetDstCallPeer()->GetProperties().SetPropertyInt(uType, nValue);
        };
        setOfCalled(uCP_EARLY_CONNECT, bEarlyConnect);
        Ring(call, bEarlyConnect);
        setOfCalled(uCP_CHANNEL_ID, 2);
        Lift(call);
        Run();
        Send(call, "ACK");
        EXPECT_EQ("both", Sound(call, 2));
        EXPECT_EQ("none", Sound(call, 1));
        Send(call, "BYE");
    }
}

TEST_F(CIncomingCallTest, AnswersWithTheCodecsThatTheSettingChooses)
{
    using enum ESdpAnswerCodecNegotiation;
    for (const auto& [eSetting, pszFormats, uSent] : {std::tuple{eALL_COMMON_LOCAL_PRIORITY, "8 0 101", 8},
                                                      {eFIRST_COMMON_LOCAL_PRIORITY, "8 101", 8},
                                                      {eALL_COMMON_PEER_PRIORITY, "0 8 101", 0},
                                                      {eFIRST_COMMON_PEER_PRIORITY, "0 101", 0}})
    {
        m_settings.m_eSdpAnswerCodecNegotiation = eSetting;
        SCall call = Invite(Sdp(
            "96 0 8 101", "a=rtpmap:96 opus/48000/2\r\na=rtpmap:101 telephone-event/8000\r\na=rtcp-mux\r\n"
                          "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:MTIzNDU2Nzg5MDEyMzQ1Njc4OTAxMjM0NTY3ODkw\r\n"));
        Lift(call);
        EXPECT_EQ(pszFormats, After(Last(), "RTP/AVP "));
        EXPECT_LACKS(Last(), "a=crypto");
        EXPECT_LACKS(Last(), "a=rtcp-mux");
        Send(call, "ACK");
        EXPECT_EQ("both", Sound(call));
        EXPECT_EQ(uSent, m_media.m_uLastPayload);
        Send(call, "BYE");
    }
}

TEST_F(CIncomingCallTest, TellsTheCallerWhyTheLineRefuses)
{
    m_provision.m_mapCauseToSip[uCAUSE_NO_ROUTE] = 480;
    for (const auto& [uCause, pszSent] :
         {std::pair{uCAUSE_USER_BUSY, "486 "}, {uCAUSE_UNALLOCATED_NUMBER, "404 "}, {uCAUSE_NO_ROUTE, "480 "}})
    {
        SCall call = Invite(Sdp());
        Take();
        HangUp(call.m_uId, uCause);
        EXPECT_EQ(pszSent, Take());
        Send(call, "ACK");
    }
}

TEST_F(CIncomingCallTest, RefusesWhatItCannotCarry)
{
    m_settings.m_bRequiredHeaderIgnored = false;
    const struct
    {
        std::string m_body;
        std::string m_headers;
        std::string m_outcome;
    } astCases[] = {
        {Sdp("3"), "", "415 "},
        {Sdp("8", "c=IN IP6 ::1\r\n"), "", "<setup 415 <release:31 "},
        {"no SDP at all", "", "415 "},
        {Sdp("8", "", "RTP/SAVP"), "", "<setup 415 <release:31 "},
        {"hello", "Content-Type: text/plain\r\n", "415 "},
        {Sdp(), "Require: teleport\r\n", "420 "},
        {Sdp(), "Supported: timer\r\nSession-Expires: 100\r\n", "422 "},
        {Sdp(), "Replaces: nobody;to-tag=1;from-tag=2\r\n", "481 "},
    };
    for (const auto& rstCase : astCases)
    {
        SCall call = Invite(rstCase.m_body, rstCase.m_headers);
        Ring(call); // Before anybody has lifted.
        EXPECT_EQ(rstCase.m_outcome, Take()) << rstCase.m_body << rstCase.m_headers;
        Send(call, "ACK");
        EXPECT_EQ(0u, m_calls->TraceContexts());
    }
}

TEST_F(CIncomingCallTest, EndsWhenTheCallerGivesUp)
{
    SCall call = Invite(Sdp());
    Ring(call, true);
    EXPECT_EQ("<setup 180 ", Take());
    EXPECT_EQ("both", Sound(call));
    Send(call, "CANCEL");
    EXPECT_EQ("200 487 <release:16 ", Take());
    Lift(call);
    EXPECT_EQ("", Take());
}

TEST_F(CIncomingCallTest, SaysByeOnlyAfterTheAck)
{
    SCall call = Invite(Sdp());
    Lift(call);
    Take();
    HangUp(call.m_uId);
    EXPECT_EQ("", Take());
    EXPECT_FALSE(m_media.IsOpen(call.m_uId));
    Send(call, "ACK");
    EXPECT_EQ("BYE ", Take());
    Reply("BYE", 200);
    EXPECT_EQ(0u, m_calls->TraceContexts());

    call = ConnectIncoming();
    Send(call, "INVITE", Sdp());
    HangUp(call.m_uId);
    Send(call, "ACK");
    EXPECT_EQ("200 BYE ", Take());
}

TEST_F(CIncomingCallTest, EndsWhenNoAckComes)
{
    for (const bool bLineHangsUp : {false, true})
    {
        const SCall call = Invite(Sdp());
        Lift(call);
        if (bLineHangsUp)
        {
            HangUp(call.m_uId);
        }
        Run(32200);
        EXPECT_TRUE(Take().ends_with(bLineHangsUp ? "200 BYE " : "200 <release:102 BYE "));
        Reply("BYE", 200);
        EXPECT_EQ(0u, m_calls->TraceContexts());
    }
}

TEST_F(CIncomingCallTest, MakesTheOfferWhenTheInviteHasNone)
{
    SCall call = Invite("");
    Lift(call);
    EXPECT_EQ("8 0 96", After(Last(), "RTP/AVP "));
    Send(call, "ACK", Sdp("0"));
    EXPECT_EQ("both", Sound(call));
    Send(call, "BYE");
    Take();

    call = Invite("");
    Lift(call);
    Take();
    Send(call, "ACK");
    EXPECT_EQ("<release:31 BYE ", Take());
}

TEST_F(CIncomingCallTest, EachReliableResponseWaitsForThePrackOfTheOneBefore)
{
    m_settings.m_eUasPrackSupport = EPrackSupport::eSUPPORTED;
    SCall call = Invite(Sdp(), "Supported: 100rel\r\n");
    const auto Prack = [&] {
        Send(call, "PRACK", "", "RAck: " + After(Last("SIP/2.0 18"), "RSeq: ") + " 101 INVITE\r\n");
    };
    m_calls->CallProgress(call.m_uId, std::make_unique<CCallProgressInfoProgressing>(true));
    Ring(call);
    EXPECT_EQ("<setup 183 ", Take());
    EXPECT_EQ("both", Sound(call));
    Prack();
    Lift(call);
    EXPECT_EQ("200 180 ", Take());
    Prack();
    EXPECT_EQ("200 200 ", Take());
    Send(call, "ACK");
    EXPECT_EQ("both", Sound(call));
    Send(call, "BYE");

    // To a caller who has not heard of the answer yet, a line that hangs up again was busy.
    call = Invite(Sdp(), "Supported: 100rel\r\n");
    Ring(call);
    Lift(call);
    HangUp(call.m_uId);
    Take();
    Prack();
    EXPECT_EQ("200 486 ", Take());
    Send(call, "ACK");

    // Without a PRACK the call ends by itself, also after the line has.
    call = Invite(Sdp(), "Supported: 100rel\r\n");
    Ring(call);
    HangUp(call.m_uId);
    Run(70000);
    EXPECT_EQ(0u, m_calls->TraceContexts());
}

TEST_F(CIncomingCallTest, AnOfferThatThePrackAnswersIsFollowedByOneWithSound)
{
    m_settings.m_eUasPrackSupport = EPrackSupport::eSUPPORTED;
    SCall call = Invite("", "Supported: 100rel\r\n");
    Ring(call);
    Send(call, "PRACK", Sdp("0", "a=inactive\r\n"), "RAck: " + After(Last("SIP/2.0 18"), "RSeq: ") + " 101 INVITE\r\n");
    Lift(call);
    Take();
    Send(call, "ACK");
    EXPECT_EQ("INVITE ", Take());
    Reply("INVITE", 491);
    Run(3000);
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("both", Sound(call));
}

TEST_F(CIncomingCallTest, ForwardsWithTheReason)
{
    const SCall call = Invite(Sdp());
    CCallProperties destination = Number("300");
    destination.SetPropertyInt(uCP_LAST_DIV_REASON, 1);
    HangUp(call.m_uId, uCAUSE_REDIRECT, std::make_unique<CCallReleaseInfoForward>(destination));
    EXPECT_HAS(Last("SIP/2.0 302"), "Contact: <sip:300@10.0.0.1");
    EXPECT_HAS(Last("SIP/2.0 302"), "Diversion: <sip:100@10.0.0.1>;reason=");
}

TEST_F(CIncomingCallTest, StrangersDoNotUseUpTheRoomForCalls)
{
    for (int n = 0; n < 100; ++n)
    {
        Invite(Sdp(), "Replaces: nobody;to-tag=1;from-tag=2\r\n");
    }
    std::vector<SCall> vecstCalls;
    while (vecstCalls.size() < CSipCalls::uCALLS_PER_CHANNEL * m_provision.m_uChannels)
    {
        vecstCalls.push_back(Invite(Sdp()));
    }
    EXPECT_LACKS(Take(), "full");
    Invite(Sdp());
    EXPECT_EQ("full ", Take());

    // They are in the way of others only once a line has taken them.
    HangUp(ConnectOutgoing().m_uId);
    Reply("BYE", 200);
    for (const SCall& rstCall : vecstCalls)
    {
        Ring(rstCall);
    }
    Run();
    Take();
    Dial();
    EXPECT_EQ("<release:31 ", Take());
    Send(vecstCalls[0], "CANCEL");
    ConnectIncoming();
}

TEST_F(CIncomingCallTest, TheGatewayEndsWhenItsLastCallHas)
{
    ConnectIncoming();
    Invite(Sdp());
    Dial();
    Reply("INVITE", 100);
    Take();
    m_calls->Terminate();
    EXPECT_EQ("<release:16 CANCEL <release:16 500 <release:16 BYE ", Take());
    Reply("BYE", 200);
    Reply("CANCEL", 200);
    Invite(Sdp());
    EXPECT_EQ("", Take());
    Reply("INVITE", 487);
    EXPECT_EQ("ACK terminated ", Take());
}

TEST_F(CIncomingCallTest, TheGatewaysEndDoesNotWaitForSilentPeers)
{
    ConnectIncoming();
    Lift(Invite(Sdp()));
    Dial();
    Reply("INVITE", 180);
    Take();
    m_calls->Terminate();
    Run(5000);
    EXPECT_TRUE(log.str().ends_with("terminated ")) << log.str();

    // Who answers after all is not left in a call with nobody.
    Take();
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("ACK BYE ", Take());
}

} // namespace JxTech
