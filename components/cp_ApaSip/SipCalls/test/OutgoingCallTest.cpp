/*
 * Places calls from the line, plays the peer's responses and compares the exact order of what was
 * sent and what the line heard. Dial sends the INVITE, Reply answers the newest request of a
 * method, and Take returns the log and empties it, so a Take in between marks where the next
 * comparison starts. Run moves the time on in milliseconds, which lets the timers of SIP
 * transactions and sessions expire within a test.
 */
#include "SCallsBed.h"

namespace JxTech
{

using COutgoingCallTest = CCallTest;

TEST_F(COutgoingCallTest, RingsIsAnsweredAndHungUp)
{
    const SCall call = Dial();
    EXPECT_HAS(Last(), "INVITE sip:200@10.0.0.1:5060 SIP/2.0");
    EXPECT_HAS(Last(), "From: <sip:100@10.0.0.1");
    EXPECT_EQ("8 0 96", After(Last(), "RTP/AVP "));
    EXPECT_LACKS(Last(), "m=image");
    Reply("INVITE", 100);
    Reply("INVITE", 180);
    EXPECT_EQ("none", Sound(call));
    // The early answer selects payload 0 and the final one payload 8, so the media must switch
    // when the 200 arrives.
    Reply("INVITE", 183, Sdp("0"));
    EXPECT_EQ("both", Sound(call));
    EXPECT_EQ(0, m_media.m_uLastPayload);
    Reply("INVITE", 200, Sdp("8"));
    EXPECT_EQ("INVITE <proceed <ringing <progress+sound ACK <connect ", Take());
    EXPECT_EQ("both", Sound(call));
    EXPECT_EQ(8, m_media.m_uLastPayload);

    HangUp(call.m_uId);
    Reply("BYE", 200);
    EXPECT_EQ("BYE ", Take());
    EXPECT_EQ(0u, m_calls->TraceContexts());
    EXPECT_EQ(call.m_callId, m_record.GetStr(uCP_SIP_CALL_ID).CStr());
}

TEST_F(COutgoingCallTest, TheRoutesNameBothParties)
{
    CCallProperties called = Number("200");
    for (const auto& [uType, pszText] : {std::pair(uCP_SIP_REQUEST_USER, "300"),
                                         {uCP_SIP_REQUEST_HOST, "10.0.0.1"},
                                         {uCP_SIP_FROM_USER, "main"},
                                         {uCP_SIP_FROM_HOST, "from.example"},
                                         {uCP_SIP_TO_USER, "desk"},
                                         {uCP_SIP_TO_HOST, "to.example"}})
    {
        called.SetPropertyStr(uType, pszText);
    }
    Dial(called);
    EXPECT_HAS(Last(), "INVITE sip:300@10.0.0.1");
    EXPECT_HAS(Last(), "From: <sip:main@from.example");
    EXPECT_HAS(Last(), "To: <sip:desk@to.example");
}

TEST_F(COutgoingCallTest, ALineThatAsksForTheChargeHearsItWithTheEnd)
{
    const SCall call = ConnectOutgoing();
    m_calls->CallMessage(call.m_uId,
                         std::make_unique<CCallMessageInfoDisconnect>(false, uCAUSE_NORMAL_CLEARING, true, nullptr));
    // The BYE goes out at once, but the line hears its release only when the peer's 200 has
    // brought the charge, which shows as "+info".
    EXPECT_EQ("BYE ", Take());
    Reply("BYE", 200, "", "AOC: type=active;charging;charging-info=pulse;recorded-units=3\r\n");
    EXPECT_EQ("<release:16+info ", Take());
}

TEST_F(COutgoingCallTest, TellsTheLineWhyThePeerRefuses)
{
    // The provisioned entry is what turns 480 into cause 34. The 401 in the list carries no
    // challenge, so no second INVITE follows it and it ends as 21.
    m_provision.m_mapSipToCause[480] = 34;
    for (const auto& [uStatus, uCause] : {std::pair{486, 17}, {404, 1}, {603, 21}, {480, 34}, {401, 21}})
    {
        Dial();
        Reply("INVITE", static_cast<uint16_t>(uStatus));
        EXPECT_EQ("INVITE ACK <release:" + std::to_string(uCause) + " ", Take());
        EXPECT_EQ(uStatus, m_record.GetInt(uCP_SIP_DISCONNECT_REASON));
        EXPECT_EQ(0u, m_calls->TraceContexts());
    }

    Dial();
    // An INVITE without any response times out after 64*T1, which is 32 s with the usual T1 of 500
    // ms, so 33 s are enough.
    Run(33000);
    EXPECT_HAS(Take(), "INVITE <release:");
    EXPECT_TRUE(HasReported(eCALL_FAIL_DESTINATION_UNREACHABLE));
}

TEST_F(COutgoingCallTest, ThePhoneHearsThatItsServerRefusesItOrKeepsSilent)
{
    std::string news;
    CServerChooser::SPhone& rstPhone = m_storage.m_pServerChooser->AddPhone([&](CServerChooser::ENews eNews) {
        news += eNews == CServerChooser::eANSWERED ? "" : std::to_string(eNews) + ' ';
    });
    rstPhone.m_strUser = "100";
    const auto dial = [&] {
        news.clear();
        const SCall call = Dial();
        m_storage.m_pServerChooser->OnGranted(rstPhone, *lastRequest);
        return call.m_uId;
    };
    for (const auto& [uStatus, pszNews] : {std::pair{404, ""}, {403, "2 "}, {500, "1 "}})
    {
        dial();
        Reply("INVITE", static_cast<uint16_t>(uStatus));
        EXPECT_EQ(pszNews, news) << uStatus;
    }
    for (const auto& [uMs, pszNews] : {std::pair{500u, ""}, {1500u, "0 "}})
    {
        const unsigned uCallId = dial();
        Run(uMs);
        HangUp(uCallId);
        EXPECT_EQ(pszNews, news) << uMs;
    }
    // The callback writes to the local news, and the bed's destructor still runs the core after
    // this function has returned, so the phone must go first.
    m_storage.m_pServerChooser->RemovePhone(rstPhone);
}

TEST_F(COutgoingCallTest, ASilentServerIsTriedWhenThereIsNoOtherWay)
{
    m_calls->SetServerReachable(false);
    const unsigned uCallId = CreateCall(Number("200"), Number("100"));
    // The extra destination gives the call another way, so it is released with 38 before any
    // INVITE is sent. The temporary lock ends with this statement, and CallSetup runs without it.
    CCallTableLock(m_table)->GetCall(uCallId)->InsertDst(nullptr);
    m_calls->CallSetup(uCallId);
    Run();
    EXPECT_EQ("<release:38 ", Take());

    Dial();
    EXPECT_EQ("INVITE ", Take());
}

TEST_F(COutgoingCallTest, OnlyAnIsdnLineExchangesItsCauses)
{
    m_settings.m_eReasonHeaderSupport = EReasonHeaderSupport::eSEND_RECEIVE_Q850;
    Dial();
    Reply("INVITE", 486, "", "Reason: Q.850;cause=34\r\n");
    EXPECT_HAS(Take(), "<release:17 ");

    // The type must be set before Dial, because CreateCall passes m_lineId to the call table. From
    // here the peer's cause 34 counts instead of the 17 that a 486 stands for.
    m_lineId.SetType(CCallInterfaceId::nINT_TYPE_ISDN);
    Dial();
    Reply("INVITE", 486, "", "Reason: Q.850;cause=34\r\n");
    EXPECT_HAS(Take(), "<release:34 ");
    HangUp(ConnectOutgoing().m_uId, 41);
    EXPECT_HAS(Last("BYE"), "Reason: Q.850;cause=41");
}

TEST_F(COutgoingCallTest, IsCancelledAsSoonAsThePeerHasSpoken)
{
    // SIP allows no CANCEL before a provisional response, so hanging up sends nothing yet; the 180
    // then lets the CANCEL go.
    HangUp(Dial().m_uId);
    EXPECT_EQ("INVITE ", Take());
    Reply("INVITE", 180);
    Reply("CANCEL", 200);
    Reply("INVITE", 487);
    EXPECT_EQ("CANCEL ACK ", Take());
    EXPECT_EQ(0u, m_calls->TraceContexts());

    // The outcome of the INVITE may never come.
    const SCall call = Dial();
    Reply("INVITE", 180);
    HangUp(call.m_uId);
    Reply("CANCEL", 200);
    Run(40000);
    EXPECT_EQ(0u, m_calls->TraceContexts());
}

TEST_F(COutgoingCallTest, EachForkThatAnswersInVainGetsOneBye)
{
    const SCall call = Dial();
    Reply("INVITE", 180, "", "", "a");
    Reply("INVITE", 180, "", "", "b");
    HangUp(call.m_uId);
    Reply("CANCEL", 200);
    Take();
    // Tag c never rang, so a fork unknown until its 200 gets the same ACK and BYE as the others.
    for (const char* pszTag : {"b", "a", "c"})
    {
        Reply("INVITE", 200, Sdp(), "", pszTag);
        EXPECT_EQ("ACK BYE ", Take()) << pszTag;
        EXPECT_HAS(After(Last("BYE"), "To: "), std::string("tag=") + pszTag);
        // Fork a leaves its BYE unanswered, and that transaction too must run out in the 40 s
        // below.
        if (*pszTag != 'a')
        {
            Reply("BYE", 200);
        }
    }
    Run(40000);
    EXPECT_EQ(0u, m_calls->TraceContexts());
}

TEST_F(COutgoingCallTest, WhoeverAnswersTooLateIsNotLeftOnTheLine)
{
    // Three ways for the call to be over before any response: the INVITE times out, the line hangs
    // up, or the transport reports a lost connection. The last one takes its addresses from
    // lastRequest, which is still the INVITE when end is called.
    const std::function<void(const SCall&)> aEnds[] = {
        [](const SCall&) {}, // Nobody answers in time.
        [&](const SCall& rCall) { HangUp(rCall.m_uId); },
        [&](const SCall&) {
            pTransactionMgr->EvTransportError(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST, lastRequest->GetLocalAddr(),
                                              lastRequest->GetPeerAddr(), lastRequest->GetTransport());
        }};
    for (const auto& end : aEnds)
    {
        const SCall call = Dial();
        const CNewSipPacketPtr invite = Parse(Last("INVITE"));
        end(call);
        Run(33000);
        Take();
        Respond(180, "", "peer", &*invite);
        // Repeated responses are no new event: the second 180 brings no second CANCEL, and the
        // second 200 is acknowledged again without another BYE.
        Respond(180, "", "peer", &*invite);
        EXPECT_EQ("CANCEL ", Take());
        Respond(200, "", "peer", &*invite);
        Respond(200, "", "peer", &*invite);
        EXPECT_EQ("ACK BYE ACK ", Take());
        EXPECT_HAS(Last("BYE"), "BYE sip:peer@10.0.0.1 ");
        EXPECT_HAS(After(Last("BYE"), "To: "), "tag=peer");
        Reply("BYE", 200);
        Respond(487, "", "peer", &*invite);
        EXPECT_EQ("ACK ", Take());
    }
}

TEST_F(COutgoingCallTest, AForkThatAnswersAfterTheCallIsEndedWithItsCredentials)
{
    m_provision.m_vecCredentials = {{"home", {"user", "secret"}}};
    const SCall call = Dial();
    Reply("INVITE", 407, "", "Proxy-Authenticate: Digest realm=\"home\",nonce=\"n\"\r\n");
    Reply("INVITE", 200, Sdp(), "", "a");
    Run(40000);
    Take();
    Reply("INVITE", 200, Sdp(), "", "a");
    EXPECT_EQ("ACK ", Take());

    HangUp(call.m_uId);
    Reply("BYE", 200);
    Take();
    // Fork a's 200 has settled the INVITE, so the 180 of b draws no CANCEL. Its 200 draws an ACK
    // and a BYE, and that BYE carries credentials although the call is gone.
    Reply("INVITE", 180, "", "", "b");
    Reply("INVITE", 200, Sdp(), "", "b");
    EXPECT_EQ("ACK BYE ", Take());
    EXPECT_HAS(After(Last("BYE"), "To: "), "tag=b");
    EXPECT_HAS(Last("BYE"), "Proxy-Authorization: Digest ");
}

TEST_F(COutgoingCallTest, TheForkThatAnswersFirstIsThePeer)
{
    SCall call = Dial();
    // Fork a opens early media with payload 0, but b's 200 comes first and makes b the peer with
    // payload 8. The later 200 of a is acknowledged and ended without the line hearing of it.
    Reply("INVITE", 183, Sdp("0"), "", "a");
    Reply("INVITE", 200, Sdp("8"), "", "b");
    Reply("INVITE", 200, Sdp("0"), "", "a");
    Reply("BYE", 481);
    EXPECT_EQ("INVITE <progress+sound ACK <connect ACK BYE ", Take());
    EXPECT_EQ("both", Sound(call));
    EXPECT_EQ(8, m_media.m_uLastPayload);
    // Send puts m_tag into From, so the BYE needs b's tag to belong to the remaining dialog.
    call.m_tag = "b";
    Send(call, "BYE");
    EXPECT_EQ("200 <release:16 ", Take());
}

TEST_F(COutgoingCallTest, AForkThatOnlyRangEndsByItself)
{
    const SCall call = Dial();
    Reply("INVITE", 180, "", "", "a");
    Reply("INVITE", 180, "", "", "b");
    Reply("INVITE", 200, Sdp(), "", "b");
    Take();
    Run(40000);
    EXPECT_EQ("", Take());
    EXPECT_EQ(1u, m_calls->TraceContexts());
    EXPECT_EQ("both", Sound(call));
}

TEST_F(COutgoingCallTest, AnAnswerWithoutCommonMediaIsAcknowledgedAndEnded)
{
    // Payload 18 is not among the offered 8, 0 and 96, and the other two bodies describe no media
    // at all. The 200 must still be acknowledged before the BYE follows.
    for (const std::string& body : {Sdp("18"), std::string(), std::string("rubbish")})
    {
        Dial();
        Reply("INVITE", 200, body);
        EXPECT_EQ("INVITE ACK <release:31 BYE ", Take()) << body;
        Reply("BYE", 200);
    }
}

TEST_F(COutgoingCallTest, AcknowledgesReliableResponses)
{
    m_settings.m_eUacPrackSupport = EPrackSupport::eREQUIRED;
    const SCall call = Dial();
    EXPECT_HAS(After(Last(), "Require: "), "100rel");
    // Being reliable, this 183 carries the SDP answer for good, so the 200 below may come without
    // a body and sound still flows both ways.
    Reply("INVITE", 183, Sdp(), "Require: 100rel\r\nRSeq: 1\r\n");
    Reply("PRACK", 200);
    Reply("INVITE", 200);
    EXPECT_EQ("INVITE <progress+sound PRACK ACK <connect ", Take());
    EXPECT_EQ("both", Sound(call));
}

TEST_F(COutgoingCallTest, AForkNeedNotRepeatItsReliableAnswer)
{
    m_settings.m_eUacPrackSupport = EPrackSupport::eSUPPORTED;
    const SCall call = Dial();
    Reply("INVITE", 180, "", "", "a");
    Reply("INVITE", 183, Sdp("0"), "Require: 100rel\r\nRSeq: 1\r\n", "b");
    Reply("PRACK", 200, "", "", "b");
    Reply("INVITE", 200, "", "", "b");
    EXPECT_EQ("INVITE <ringing PRACK ACK <connect ", Take());
    EXPECT_EQ("both", Sound(call));
}

TEST_F(COutgoingCallTest, AnswersAChallengeAndCanStillCancel)
{
    m_provision.m_vecCredentials = {{"home", {"user", "secret"}}};
    const std::string challenge = "Proxy-Authenticate: Digest realm=\"home\",nonce=\"n\"\r\n";
    const SCall call = Dial();
    Reply("INVITE", 407, "", challenge);
    EXPECT_HAS(Last("INVITE"), "username=\"user\"");
    EXPECT_HAS(Last("INVITE"), "m=audio");
    Reply("INVITE", 180);
    HangUp(call.m_uId);
    EXPECT_EQ("INVITE ACK INVITE <ringing CANCEL ", Take());
    Reply("CANCEL", 200);
    Reply("INVITE", 487);
    Take();

    Dial();
    Reply("INVITE", 407, "", challenge);
    // The same challenge after credentials were sent means that they were refused, so there is no
    // third INVITE.
    Reply("INVITE", 407, "", challenge);
    EXPECT_EQ("INVITE ACK INVITE ACK <release:21 ", Take());
    EXPECT_TRUE(HasReported(eCALL_FAIL_AUTHENTICATION));
}

TEST_F(COutgoingCallTest, FollowsARedirection)
{
    const SCall call = Dial();
    Reply("INVITE", 302, "", "Contact: <sip:300@10.0.0.1>\r\n");
    EXPECT_HAS(Last(), "INVITE sip:300@10.0.0.1 ");
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("INVITE ACK <diverted INVITE ACK <connect ", Take());
    EXPECT_EQ("300", m_target.GetStr(uCP_E164));
    EXPECT_EQ("both", Sound(call));
}

TEST_F(COutgoingCallTest, PassesOverAContactThatItCannotCall)
{
    Dial();
    // The first contact is called without its header part, the tel URI is skipped, and the 404
    // leads on to the contact with q=0.1. The space at the end of the expected text proves that
    // nothing follows the host.
    Reply("INVITE", 302, "", "Contact: <sip:300@10.0.0.1?Subject=x>, <tel:+123>;q=0.5, <sip:301@10.0.0.1>;q=0.1\r\n");
    EXPECT_HAS(Last(), "INVITE sip:300@10.0.0.1 ");
    Reply("INVITE", 404);
    EXPECT_HAS(Last(), "INVITE sip:301@10.0.0.1 ");
}

TEST_F(COutgoingCallTest, APeerCannotKeepItTryingForEver)
{
    int nRound = 0;
    // The lambdas read nRound by reference, so a refusal can differ from the one before: the first
    // case asks for 4000, 3900, 4000 and so on, and the last names a new contact each time.
    const std::pair<uint16_t, std::function<std::string()>> aRefusals[] = {
        {422, [&] { return nRound % 2 == 0 ? "Min-SE: 4000\r\n" : "Min-SE: 3900\r\n"; }},
        {422, [&] { return "Min-SE: " + std::to_string(4000 + nRound) + "\r\n"; }},
        {420, [] { return "Unsupported: sdp-anat\r\n"; }},
        {302, [&] { return "Contact: <sip:" + std::to_string(nRound) + "@10.0.0.1>\r\n"; }},
    };
    for (const auto& [uStatus, makeHeaders] : aRefusals)
    {
        Dial();
        // The loop ends when the call has given up, and 100 rounds are the bound for one that
        // would not. More than one round means that it did try again.
        for (nRound = 0; nRound < 100 && m_calls->TraceContexts() != 0; ++nRound)
        {
            Reply("INVITE", uStatus, "", makeHeaders());
        }
        EXPECT_GT(nRound, 1) << uStatus;
        EXPECT_HAS(Take(), "<release:") << uStatus;
    }
}

TEST_F(COutgoingCallTest, HearsTonesBeforeAnyResponse)
{
    m_settings.m_bListenForEarlyRtp = true;
    const SCall call = Dial();
    EXPECT_EQ("in", Sound(call));
    Reply("INVITE", 200, Sdp());
    EXPECT_EQ("both", Sound(call));
}

TEST_F(COutgoingCallTest, OutlivesThePeerThatForgetsAResponseWhenItAnswers)
{
    m_settings.m_eUacPrackSupport = EPrackSupport::eSUPPORTED;
    const SCall call = Dial();
    Reply("INVITE", 180, "", "Require: 100rel\r\nRSeq: 1\r\n");
    Reply("INVITE", 200, Sdp());
    Reply("PRACK", 481);
    EXPECT_EQ("INVITE <ringing PRACK ACK <connect ", Take());
    EXPECT_EQ("both", Sound(call));
}

TEST_F(COutgoingCallTest, ARefreshThatIsRefusedHasASecondChance)
{
    const std::string timer = "Require: timer\r\nSession-Expires: 1800;refresher=uac\r\n";
    for (const std::string method : {"INVITE", "UPDATE"})
    {
        m_settings.m_eSessionRefreshRequestMethod =
            method == "UPDATE" ? ESessionRefreshRequestMethod::eUPDATE : ESessionRefreshRequestMethod::eRE_INVITE;
        SCall call = Dial();
        Reply("INVITE", 200, Sdp(), timer);
        // The refresh is due at half of the 1800 s, so 900 s and a margin of 100 ms bring out the
        // first attempt.
        Run(900100);
        Reply(method, 491);
        Send(call, "OPTIONS"); // Any request in the wait after a 491 keeps an INVITE from being sent again.
        Take();
        // Half of the 900 s that remain is 450 s, when the second attempt is due.
        Run(450000);
        EXPECT_EQ(method + " ", Take());
        Reply(method, 200, method == "INVITE" ? Sdp() : "", timer);
        // This reaches about 2150 s after the answer, beyond the first 1800 s but short of the
        // next refresh, so a missing BYE shows that the session was renewed.
        Run(800000);
        EXPECT_LACKS(Take(), "BYE");
        HangUp(call.m_uId);
        Reply("BYE", 200);
    }
}

TEST_F(COutgoingCallTest, ARefreshThatFallsIntoABreakOfTheConnectionIsTriedAgain)
{
    for (const std::string method : {"INVITE", "UPDATE"})
    {
        m_settings.m_eSessionRefreshRequestMethod =
            method == "UPDATE" ? ESessionRefreshRequestMethod::eUPDATE : ESessionRefreshRequestMethod::eRE_INVITE;
        const SCall call = ConnectOutgoing();
        // The request shows up in the log although sending it fails. Sending must work again
        // before the second run, in which the next attempt comes.
        onSend = [](const CSipPacket&) { return resFE_FAIL; };
        Run(1800100);
        onSend = nullptr;
        EXPECT_EQ(method + " ", Take());
        Run(900000);
        EXPECT_EQ(method + " ", Take());
        Reply(method, 200, method == "INVITE" ? Sdp() : "");
        EXPECT_EQ("both", Sound(call));
        HangUp(call.m_uId);
        Reply("BYE", 200);
        Take();
    }
}

TEST_F(COutgoingCallTest, APeerThatKnowsNoUpdateIsRefreshedByAnInvite)
{
    m_settings.m_eSessionRefreshRequestMethod = ESessionRefreshRequestMethod::eUPDATE;
    ConnectOutgoing();
    Run(1800100);
    Reply("UPDATE", 405);
    EXPECT_EQ("UPDATE INVITE ", Take());
}

TEST_F(COutgoingCallTest, WhoRefusesARefreshIsStillThere)
{
    // m_bEnds tells whether the status ends the call: a 488, 500 or 403 still comes from a peer
    // that is there, while 481 and 480 end it.
    constexpr struct
    {
        const char* m_pszMethod;
        uint16_t m_uStatus;
        bool m_bEnds;
    } astCASES[] = {{"INVITE", 488, false}, {"INVITE", 500, false}, {"INVITE", 403, false}, {"INVITE", 481, true},
                    {"INVITE", 480, true},  {"UPDATE", 488, false}, {"UPDATE", 500, false}, {"UPDATE", 481, true}};
    for (const auto& [pszMethod, uStatus, bEnds] : astCASES)
    {
        m_settings.m_eSessionRefreshRequestMethod = pszMethod == std::string_view("UPDATE")
                                                        ? ESessionRefreshRequestMethod::eUPDATE
                                                        : ESessionRefreshRequestMethod::eRE_INVITE;
        const SCall call = ConnectOutgoing();
        // A call that survives the refusal must go on refreshing, so it is refused three times,
        // over 5400 s.
        for (int nRefresh = 0; nRefresh < (bEnds ? 1 : 3); ++nRefresh)
        {
            Run(1800100);
            EXPECT_EQ(std::string(pszMethod) + " ", Take()) << uStatus;
            Reply(pszMethod, uStatus);
            EXPECT_EQ(bEnds, Take().find("<release") != std::string::npos) << pszMethod << uStatus;
        }
        if (!bEnds)
        {
            EXPECT_EQ("both", Sound(call));
            HangUp(call.m_uId);
        }
        Reply("BYE", 200);
        Take();
    }
}

TEST_F(COutgoingCallTest, ARefreshThatNobodyAnswersEndsTheCall)
{
    for (const auto eMethod : {ESessionRefreshRequestMethod::eRE_INVITE, ESessionRefreshRequestMethod::eUPDATE})
    {
        m_settings.m_eSessionRefreshRequestMethod = eMethod;
        ConnectOutgoing();
        Run(1800100);
        Take();
        Run(40000);
        EXPECT_HAS(Take(), "<release:102 BYE ");
    }
}

TEST_F(COutgoingCallTest, RefreshesItsSessionAndEndsOneThatIsNotRefreshed)
{
    const SCall call = Dial();
    const std::string origin = After(Last(), "o=");
    Reply("INVITE", 200, Sdp(), "Require: timer\r\nSession-Expires: 1800;refresher=uac\r\n");
    Take();
    Run(900100);
    EXPECT_EQ("INVITE ", Take());
    // The session has not changed, so the refresh must repeat the o= line with the same version.
    EXPECT_EQ(origin, After(Last(), "o="));
    // The peer takes over the refreshing and then stays silent, so the gateway sends no refresh of
    // its own and ends the call before the 1800 s are up.
    Reply("INVITE", 200, Sdp(), "Require: timer\r\nSession-Expires: 1800;refresher=uas\r\n");
    EXPECT_EQ("both", Sound(call));
    EXPECT_FALSE(HasReported(eINVALID_SESSION_TIMER_CONFIG));
    Run(1800000);
    EXPECT_HAS(Take(), "ACK <release:31 BYE ");
}

} // namespace JxTech
