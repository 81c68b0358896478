/*
 * Drives the session service through whole calls: setup, change, refusal, cancelling, forking and
 * hanging up, with lost packets and contexts that are given up midway. SCaller is one side with
 * its own context and manager, SCall joins two of them over one looping bed, and SForkedCall lets
 * several phones answer one INVITE. Sent packets and session events go to the log of the bed in
 * the order in which they happen, and Take() hands over what has gathered since the last call.
 * Time moves by Run(), so a test must run the bed before it looks for the effect of a timer or of
 * a looped packet.
 */
#include "SipUserAgent/Sessions/CSipSessionSvc.h"

#include "SipCore/CSipForkedDialogGrouper.h"
#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// One side of a call.
struct SCaller
{
    explicit SCaller(SUserAgentBed& rBed, const char* pszName = "") : mgr(rBed, pszName) { Renew(); }
    // Gives the same manager a new context. The old one stays with the bed, and pContext no longer
    // leads to it.
    void Renew()
    {
        pContext = mgr.rBed.MakeUserAgent({"CSipSessionSvc"});
        Session()->SetManager(&mgr);
    }

    CEComPtr<ISipSessionSvc> Session() const { return SUserAgentBed::Get<ISipSessionSvc>(pContext); }
    CEComPtr<ISipUserAgentSvc> UserAgent() const { return SUserAgentBed::Get<ISipUserAgentSvc>(pContext); }
    JxResult Invite() { return Session()->Invite(nullptr, nullptr, nullptr, transaction); }
    JxResult Bye() { return Session()->Bye(nullptr, nullptr, nullptr, transaction); }
    // The first packet is lost with its connection; from then on all go another way.
    void LoseFirstWay()
    {
        SUserAgentBed& rBed = mgr.rBed;
        EXPECT_EQ(resS_OK, pContext->AttachService(CTestConnectionSvc::ms_clsid));
        // The counter lives in the callback and grows with each update: the first packet goes to
        // port 1, where onSend reports a lost connection, and the next attempt goes to port 2,
        // which works. A repeat that is sent without a new update keeps its port.
        rBed.onUpdate = [uWay = uint16_t{0}](auto&, CSipPacket& rPacket) mutable {
            rPacket.SetPeerAddr(CSocketAddr("10.0.0.1", ++uWay));
            return resS_OK;
        };
        rBed.onSend = [](const CSipPacket& rPacket) {
            return rPacket.GetPeerAddr().GetPort() == 1 ? resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST : resS_OK;
        };
        // Without this answer the lost connection would not lead to another attempt.
        rBed.onFailure = [](auto&, auto, auto& reRetryState) {
            reRetryState = ISipReqCtxConnectionSvc::eRETRYING_ELSEWHERE;
            return resSW_SIPCORE_MUST_RETRY;
        };
    }

    // Does not own the context. The bed holds it, so this must not be used after the bed has
    // dropped it.
    ISipContext* pContext;
    STestSessionMgr mgr;
    CEComPtr<ISipClientTransaction> transaction;
};

// Two sides of one stack: what a sends comes in at b, and the other way round.
struct SCall
{
    SCall()
    {
        bed.bLoop = true;
        // Reads b.pContext when a request comes in, so a context from a later Renew() is found as
        // well. The callback keeps the address of this object, which therefore must stay where it
        // was built.
        bed.onNewRequest = [this](const CSipPacket&) { return b.pContext; };
    }
    // Up to the ACK.
    void Connect()
    {
        EXPECT_EQ(resS_OK, a.Invite());
        bed.Run();
        EXPECT_EQ(resS_OK, b.mgr.Answer(180));
        bed.Run();
        EXPECT_EQ(resS_OK, b.mgr.Answer(200));
        // Upper-case words and bare numbers are packets on their way; words with a: or b: are
        // events of that side. The stack sends the ACK itself, right after a has been told of the
        // 200.
        EXPECT_EQ("INVITE b:invited 180 a:progress:180 200 a:success:200 ACK b:acknowledged ", bed.Take());
    }

    // Must come before a and b: they make their contexts in it when they are built, and it has to
    // outlive them.
    SUserAgentBed bed;
    SCaller a{bed, "a:"};
    SCaller b{bed, "b:"};
};

TEST(SipSession, CarriesACallInBothRolesUntilEitherSideEndsIt)
{
    for (const bool bCallerEnds : {true, false})
    {
        SCall call;
        call.Connect();
        SCaller& rEnds = bCallerEnds ? call.a : call.b;
        SCaller& rOther = bCallerEnds ? call.b : call.a;
        EXPECT_EQ(resS_OK, rEnds.Bye());
        call.bed.Run();
        // The BYE is answered by the application, not by the stack, so without this the side that
        // hangs up would get no byesuccess.
        EXPECT_EQ(resS_OK, rOther.mgr.Answer(200));
        EXPECT_EQ(bCallerEnds ? "BYE b:terminated 200 a:byesuccess:200 " : "BYE a:terminated 200 b:byesuccess:200 ",
                  call.bed.Take());

        // The caller answers a 2xx that comes late for a while. Then nobody needs the dialog.
        EXPECT_EQ(resFE_INVALID_STATE, rEnds.Invite());
        EXPECT_EQ(resFE_INVALID_STATE, rOther.Bye());
        // One second more than 32 seconds, which is 64 times the SIP base timer of 500 ms.
        call.bed.Run(33000);
        EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.a.UserAgent()->GetState());
        EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.b.UserAgent()->GetState());
    }
}

TEST(SipSession, ChangesACallFromEitherSide)
{
    SCall call;
    call.Connect();
    // The second round begins after a 488, so it shows that a refused change leaves the dialog
    // usable from both sides.
    for (int i = 0; i < 2; ++i)
    {
        EXPECT_EQ(resS_OK, call.b.Invite());
        call.bed.Run();
        EXPECT_EQ(resS_OK, call.a.mgr.Answer(200));
        EXPECT_EQ("INVITE a:reinvited 200 b:success:200 ACK a:acknowledged ", call.bed.Take());
        EXPECT_EQ(resS_OK, call.a.Invite());
        call.bed.Run();
        EXPECT_EQ(resS_OK, call.b.mgr.Answer(488));
        EXPECT_EQ("INVITE b:reinvited 488 ACK a:failure:488 ", call.bed.Take());
    }
    EXPECT_EQ(resS_OK, call.a.Bye()); // A refused change is not the end.
    EXPECT_EQ("BYE b:terminated ", call.bed.Take());
}

TEST(SipSession, EndsACallThatIsRefusedOrCancelled)
{
    SCall call;
    EXPECT_EQ(resS_OK, call.a.Invite());
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(486));
    EXPECT_EQ("INVITE b:invited 486 ACK a:failure:486 ", call.bed.Take());

    // The same contexts may carry another one.
    EXPECT_EQ(resS_OK, call.a.Invite());
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(180));
    call.bed.Take();
    EXPECT_EQ(resS_OK, call.a.transaction->CancelRequest(nullptr, nullptr));
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(487));
    // The 200 answers the CANCEL and comes from the stack. The INVITE still needs a final answer
    // of its own, which is the 487 that the test gives.
    EXPECT_EQ("CANCEL 200 b:cancelled 487 ACK a:failure:487 ", call.bed.Take());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.a.UserAgent()->GetState());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.b.UserAgent()->GetState());
}

TEST(SipSession, RepeatsWhatTheOtherSideHasNotGot)
{
    SCall call;
    CSipTransaction::ms_uTimeoutTimerMs = 3000; // For another server to be tried soon.
    int nLost = 3;
    // The counter comes last in the condition, so just ACKs use it up: with 3 at the start, three
    // ACKs are lost and the fourth arrives.
    call.bed.isLost = [&](const CSipPacket& rPacket) {
        return rPacket.IsRequest() && rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_ACK && nLost-- > 0;
    };
    EXPECT_EQ(resS_OK, call.a.Invite());
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(200));
    EXPECT_EQ("INVITE b:invited 200 a:success:200 ACK ", call.bed.Take());
    // The 200 is repeated 500 ms after it was first sent, then after 1000 ms and 2000 ms more. 499
    // and 1 show that it comes neither early nor late.
    call.bed.Run(499);
    EXPECT_EQ("", call.bed.Take());
    call.bed.Run(1);
    EXPECT_EQ("200 ACK ", call.bed.Take());
    call.bed.Run(1000);
    EXPECT_EQ("200 ACK ", call.bed.Take());
    // The called side may not hang up while its 200 is unacknowledged, so Bye() is refused here
    // although the call has been accepted.
    EXPECT_EQ(resFE_SIPUSERAGENT_REQUEST_PENDING, call.b.Bye());
    call.bed.Run(2000);
    EXPECT_EQ("200 ACK b:acknowledged ", call.bed.Take());
    // The fourth ACK stops the repeats: 32 more seconds bring no packet and no event.
    call.bed.Run(32000);
    EXPECT_EQ("", call.bed.Take());
}

TEST(SipSession, KnowsAnAckByTheNumberHoweverItIsWritten)
{
    SCall call;
    call.bed.isLost = [&](const CSipPacket& rPacket) {
        if (!rPacket.IsRequest() || rPacket.GetRequestLine()->GetMethod() != eSIP_METHOD_ACK)
        {
            return false;
        }
        std::string text = SUserAgentBed::Print(rPacket);
        // 6 is the length of "CSeq: ", so the zeros land right before the number: 1 becomes 001,
        // which is the same number in another spelling.
        text.insert(text.find("CSeq: ") + 6, "00");
        // The ACK is delivered after the current send has finished. The text is captured by value
        // because the callback runs after this function has returned. Returning true then drops
        // the original, so just the rewritten ACK reaches the other side.
        PostToCore([&call, text] { call.bed.ReceiveForCore(*SUserAgentBed::Parse(text)); });
        return true;
    };
    // Connect() expects "acknowledged" at the end, which it gets only if the rewritten number
    // matches that of the INVITE.
    call.Connect();
}

TEST(SipSession, TellsWhenNobodyAcknowledges)
{
    SUserAgentBed bed;
    SCaller b(bed);
    bed.Receive(*bed.MakeRequest("INVITE"));
    EXPECT_EQ(resS_OK, b.mgr.Answer(200));
    EXPECT_EQ("invited 200 ", bed.Take());
    // The gaps double from 500 ms up to 4 seconds and then stay there: 500, 1500, 3500, 7500,
    // 11500 and so on up to 31500 make ten repeats. One millisecond later the 32 seconds are over
    // and the application is told.
    bed.Run(31999); // 500, 1500, 3500, 7500 ... 31500
    EXPECT_EQ("200 200 200 200 200 200 200 200 200 200 ", bed.Take());
    bed.Run(1);
    EXPECT_EQ("noack ", bed.Take());
    // A missing ACK does not remove the dialog: the application decides, and can still end the
    // call with a BYE.
    EXPECT_EQ(resS_OK, b.Bye());
    EXPECT_EQ("BYE ", bed.Take());
}

TEST(SipSession, RepeatsA2xxTheWayThatItHasGoneAtLast)
{
    SUserAgentBed bed;
    SCaller b(bed);
    b.LoseFirstWay();
    bed.Receive(*bed.MakeRequest("INVITE"));
    EXPECT_EQ(resS_OK, b.mgr.Answer(200));
    bed.Run(500);
    // Three packets: the 200 to port 1 that is lost, the same to port 2, and the repeat after 500
    // ms. The repeat must go to port 2 too; a new choice of the way would have given port 3.
    ASSERT_EQ(3u, bed.vecSent.size());
    EXPECT_EQ(2, bed.vecSent[2]->GetPeerAddr().GetPort());
}

TEST(SipSession, RefusesRequestsThatDoNotFit)
{
    SUserAgentBed bed;
    SCaller caller(bed);
    const auto answer = [&] { return bed.vecSent.empty() ? nullptr : bed.vecSent.back()->GetStatusLine(); };

    struct SCase
    {
        const char* pszMethod;
        const char* pszHeaders;
        const char* pszLog;
    };
    // The answer goes out before the event, so its code stands first in the log. The empty headers
    // matter: an INVITE made without that argument, as further down, passes the check for exactly
    // one Contact with an address.
    constexpr SCase astCASES[] = {
        {"BYE", "", "481 rejected:80030402 "},
        {"INVITE", "", "400 rejected:80030400 "},
        {"INVITE", "Contact: <sip:a@b>, <sip:c@d>\r\n", "400 rejected:80030400 "},
        {"INVITE", "Contact: *\r\n", "400 rejected:80030400 "},
    };
    for (const SCase& rstCase : astCASES)
    {
        bed.Receive(*bed.MakeRequest(rstCase.pszMethod, rstCase.pszHeaders));
        EXPECT_EQ(rstCase.pszLog, bed.Take());
    }
    EXPECT_EQ("Missing, Erroneous or Multiple Contact header field(s)", answer()->GetReason());

    // Crossing INVITEs, on the way and received.
    EXPECT_EQ(resS_OK, caller.Invite());
    bed.Respond(180);
    // Kept because the 200 below has to answer this INVITE, whatever the bed sends in between.
    const CSipPacketPtr invite = bed.lastRequest;
    bed.Take();
    bed.Receive(*bed.MakeRequest("INVITE"));
    // Our own INVITE has no final answer yet, so the two cross and the peer gets 491.
    EXPECT_EQ("491 rejected:80030403 ", bed.Take());
    bed.Respond(200, "", "peer", invite.Get());
    bed.Take();
    bed.Receive(*bed.MakeRequest("INVITE"));
    bed.Receive(*bed.MakeRequest("INVITE"));
    // The first INVITE waits for the application's answer, so the second is refused with 500 and a
    // Retry-After, here between 1 and 10 seconds.
    EXPECT_EQ("reinvited 500 rejected:80030403 ", bed.Take());
    const int nRetryAfter = std::stoi(SUserAgentBed::GetHeader(*bed.vecSent.back(), eHDR_RETRY_AFTER));
    EXPECT_TRUE(nRetryAfter >= 1 && nRetryAfter <= 10);
    EXPECT_EQ(resS_OK, caller.mgr.Answer(200));

    // Nobody there.
    bed.Take();
    // Its session has no manager who could be told, so the INVITE gets a 500 and no event.
    bed.MakeUserAgent({"CSipSessionSvc"});
    bed.Receive(*bed.MakeRequest("INVITE"));
    EXPECT_EQ("500 ", bed.Take());
}

TEST(SipSession, SendsARefusedRequestAgainAsTheApplicationWants)
{
    SUserAgentBed bed;
    SCaller caller(bed);
    CEComPtr<ISipClientTransaction> again;
    caller.mgr.onEvent = [&](const std::string& event, ISipSessionSvc&, const CSipPacket&) {
        // Matches both "failure:407" and "byefailure:407", so the same handler sends the INVITE
        // and the BYE again.
        return event.ends_with(":407") && JxSucceeded(caller.mgr.pClientControl->ReIssueRequest(nullptr, again));
    };
    EXPECT_EQ(resS_OK, caller.Invite());
    bed.Respond(183, "Contact: <sip:announcement@10.0.0.1>\r\n");
    bed.Respond(407);
    bed.Respond(407);
    bed.Respond(200);
    EXPECT_EQ("INVITE progress:183 ACK failure:407 INVITE ACK failure:407 INVITE success:200 ACK ", bed.Take());
    EXPECT_EQ("<sip:me@10.0.0.1>", SUserAgentBed::GetHeader(*bed.vecSent[0], eHDR_CONTACT));
    // vecSent holds INVITE, ACK, INVITE, so index 2 is the first repeat. It still goes to the
    // address that was called: the Contact of the 183 must not become the target of a new INVITE.
    EXPECT_TRUE(SUserAgentBed::Print(*bed.vecSent[2]).starts_with("INVITE sip:peer@10.0.0.1 "));

    EXPECT_EQ(resS_OK, caller.Bye());
    bed.Respond(407);
    bed.Respond(200);
    EXPECT_EQ("BYE byefailure:407 BYE byesuccess:200 ", bed.Take());
}

// A forking proxy: several phones answer one INVITE.
struct SForkedCall
{
    explicit SForkedCall(bool bFirstServerLost = false)
    {
        if (bFirstServerLost)
        {
            caller.LoseFirstWay();
        }
        // The first phone stays with the original session. For another tag the session reports
        // "fork", and the handler makes a new SCaller and passes it the response, which then
        // appears as that fork's own event. The name comes from the size before the insertion, so
        // the first one is "f1:".
        caller.mgr.onEvent = [this](const std::string& event, ISipSessionSvc& rSvc, const CSipPacket& rPacket) {
            if (event == "fork")
            {
                vecpForks.push_back(
                    std::make_unique<SCaller>(bed, ("f" + std::to_string(vecpForks.size() + 1) + ":").c_str()));
                EXPECT_EQ(resS_OK, rSvc.HandleOriginalInviteResponseNewSession(
                                       nullptr, vecpForks.back()->Session().Get(), rPacket));
            }
            return false;
        };
        EXPECT_EQ(resS_OK, caller.Invite());
        // Lets an INVITE whose first server is lost go out again, so that the request kept below
        // is the one that the phones answer.
        bed.Run();
        invite = bed.lastRequest;
    }
    void Respond(uint16_t uCode, const char* pszTag)
    {
        // An ACK or BYE may have become the last request since, so the INVITE is put back before
        // it is answered.
        bed.lastRequest = invite;
        bed.Respond(uCode, "", pszTag, invite.Get());
    }

    SUserAgentBed bed;
    SCaller caller{bed, "o:"};
    // Held by pointer because each session keeps the address of its SCaller's manager, which must
    // not move when the vector grows.
    std::vector<std::unique_ptr<SCaller>> vecpForks;
    CSipPacketPtr invite;
};

TEST(SipSession, GivesEveryPhoneThatAnswersACallOfItsOwn)
{
    SForkedCall call;
    call.Respond(180, "a");
    call.Respond(180, "b");
    call.Respond(180, "c");
    // Tag "a" takes the original session without a fork; "b" becomes f1 and "c" becomes f2.
    EXPECT_EQ("INVITE o:progress:180 o:fork f1:progress:180 o:fork f2:progress:180 ", call.bed.Take());
    call.Respond(200, "b");
    EXPECT_EQ("f1:success:200 ACK ", call.bed.Take());
    EXPECT_EQ("b", call.bed.lastRequest->GetHeaderList().Get(eHDR_TO)->GetParam("tag")->View());
    call.Respond(200, "a");
    EXPECT_EQ("o:success:200 ACK ", call.bed.Take());
    EXPECT_EQ("a", call.bed.lastRequest->GetHeaderList().Get(eHDR_TO)->GetParam("tag")->View());
    EXPECT_EQ(SUserAgentBed::GetHeader(*call.invite, eHDR_CALL_ID),
              SUserAgentBed::GetHeader(*call.bed.lastRequest, eHDR_CALL_ID));

    // The 2xx comes again: only its own ACK answers it.
    call.Respond(200, "b");
    // The application hears nothing of the repeated 200: the ACK goes out again without a second
    // success event.
    EXPECT_EQ("ACK ", call.bed.Take());
    EXPECT_EQ("b", call.bed.lastRequest->GetHeaderList().Get(eHDR_TO)->GetParam("tag")->View());

    EXPECT_EQ(resS_OK, call.vecpForks[0]->Bye());
    call.bed.Respond(200);
    EXPECT_EQ("BYE f1:byesuccess:200 ", call.bed.Take());
    call.bed.Run(32000);
    EXPECT_EQ("f2:failure:408 ", call.bed.Take()); // It only rang.
    EXPECT_EQ(resS_OK, call.caller.Bye());
    call.bed.Respond(200);
    EXPECT_EQ("BYE o:byesuccess:200 ", call.bed.Take());
}

TEST(SipSession, TellsThePhonesApartBehindAServerThatTakesOver)
{
    SForkedCall call(true);
    call.bed.Take();
    call.Respond(180, "a");
    call.Respond(180, "b");
    // The tags must still be told apart when the responses belong to the second attempt at the
    // INVITE and not to the first.
    EXPECT_EQ("arrived o:progress:180 o:fork f1:progress:180 ", call.bed.Take());
}

TEST(SipSession, EndsAllEarlyDialogsWithTheInvite)
{
    SForkedCall call;
    call.Respond(180, "a");
    call.Respond(180, "b");
    call.bed.Take();
    call.Respond(486, "a");
    // A refusal ends the INVITE for the whole fork: one ACK goes out, and both early sessions get
    // the 486 although it carries just the tag "a".
    EXPECT_EQ("ACK o:failure:486 f1:failure:486 ", call.bed.Take());
    EXPECT_EQ(resS_OK, call.caller.Invite());
}

// The peer hangs up while a change of ours is on its way, and would repeat the refusal of that.
TEST(SipSession, AcknowledgesARefusalThatNobodyWaitsForAnyMore)
{
    SUserAgentBed bed;
    SCaller caller(bed);
    EXPECT_EQ(resS_OK, caller.Invite());
    bed.Respond(200);
    EXPECT_EQ(resS_OK, caller.Invite());
    const CSipPacketPtr reInvite = bed.lastRequest;
    bed.Receive(*bed.MakeRequest("BYE"));
    EXPECT_EQ(resS_OK, caller.mgr.Answer(200));
    // Lets go of the server control, the transaction and the context, so that no application
    // object is left to handle the answer to the second INVITE.
    caller.mgr.serverControl.Reset();
    caller.transaction.Reset();
    bed.DropContext();
    EXPECT_EQ("INVITE success:200 ACK INVITE terminated 200 ", bed.Take());
    bed.Run(1000);
    bed.Respond(481, "", "peer", reInvite.Get());
    // The ACK has to come from the stack alone. Without it the peer would keep repeating its 481.
    EXPECT_EQ("ACK ", bed.Take());
}

TEST(SipSession, LimitsWhatAPeerCanMakeByInventingDialogs)
{
    SForkedCall call;
    for (int i = 0; i < 1000; ++i)
    {
        call.Respond(180, std::to_string(i).c_str());
    }
    // The first dialog belongs to the original session and is not in vecpForks, hence the 1.
    // Responses with further tags make no new session.
    EXPECT_EQ(CSipForkedDialogGrouper::uMAX_DIALOGS, call.vecpForks.size() + 1);
    call.bed.Take();
    EXPECT_EQ(resS_OK, call.caller.transaction->CancelRequest(nullptr, nullptr));
    EXPECT_EQ("CANCEL ", call.bed.Take());
}

// The application gives up the context within each event, and what it has answered still leaves.
TEST(SipSession, CanBeGivenUpWithinItsEvents)
{
    struct SCase
    {
        const char* pszEvent;
        uint16_t uAnswer;
        const char* pszLog;
    };
    constexpr SCase astCASES[] = {
        {"invited", 486, "invited 486 "},
        {"invited", 200, "invited 200 "},
        {"acknowledged", 0, "invited 200 acknowledged "},
        {"terminated", 200, "invited 200 acknowledged terminated 200 "},
    };
    for (const SCase& rstCase : astCASES)
    {
        SUserAgentBed bed;
        SCaller callee(bed);
        callee.mgr.onEvent = [&](const std::string& event, ISipSessionSvc&, const CSipPacket&) {
            const bool bLast = event == rstCase.pszEvent;
            // The event under test gets the answer of its case, where 0 means none; an earlier
            // "invited" gets 200 so that the call moves on. In the case "acknowledged", the INVITE
            // is answered with 200 and the context is dropped at the ACK without another answer.
            if (const uint16_t uAnswer = bLast ? rstCase.uAnswer : event == "invited" ? 200 : 0; uAnswer != 0)
            {
                EXPECT_EQ(resS_OK, callee.mgr.Answer(uAnswer));
            }
            if (bLast)
            {
                callee.mgr.serverControl.Reset();
                bed.DropContext();
            }
            return false;
        };
        for (const char* pszMethod : {"INVITE", "ACK", "BYE"})
        {
            // Once the context has been dropped, the remaining requests have no receiver and are
            // left out.
            if (!bed.vecContexts.empty())
            {
                bed.Receive(*bed.MakeRequest(pszMethod));
            }
        }
        EXPECT_EQ(rstCase.pszLog, bed.Take());
        // Twice the 32 seconds of the SIP timers, so that transactions still at work can finish
        // before the objects are counted.
        bed.Run(64000);
        EXPECT_EQ(0u, CSipContext::GetCount()) << rstCase.pszLog;
        EXPECT_EQ(0u, CSipRequestContext::GetCount()) << rstCase.pszLog;
    }

    for (const char* pszEvent : {"progress:180", "success:200", "byesuccess:200"})
    {
        SUserAgentBed bed;
        SCaller caller(bed);
        caller.mgr.onEvent = [&](const std::string& event, ISipSessionSvc&, const CSipPacket&) {
            if (event != pszEvent)
            {
                return false;
            }
            // The transaction is released along with the context, since a reference held here
            // could keep objects alive and spoil the count.
            caller.transaction.Reset();
            bed.DropContext();
            return true;
        };
        caller.Invite();
        bed.Respond(180);
        if (!bed.vecContexts.empty())
        {
            bed.Respond(200);
        }
        if (!bed.vecContexts.empty())
        {
            caller.Bye();
            bed.Respond(200);
        }
        bed.Run(64000);
        EXPECT_EQ(0u, CSipContext::GetCount()) << pszEvent;
        EXPECT_EQ(0u, CSipRequestContext::GetCount()) << pszEvent;
    }
}

// Calls end in every way, and at every point one side may fall silent or be given up: nothing stays.
TEST(SipSession, LeavesNothingBehind)
{
    SCall call;
    unsigned uSent = 0;
    unsigned uSilentFrom = 0;
    // The first uSilentFrom packets of a round arrive and the later ones are lost: with 0 even the
    // INVITE is lost, with 8 the ninth is the first to go.
    call.bed.isLost = [&](const CSipPacket&) { return ++uSent > uSilentFrom; };
    for (unsigned u = 0; u < 1000; ++u)
    {
        uSent = 0;
        uSilentFrom = u % 9;
        // Nine rounds in a row share a course and differ in when the silence begins; 1000 rounds
        // give the courses 0 to 111. For u = 100 the course is 11 and one packet arrives: the
        // INVITE gets there, there is no 180 and no CANCEL, the 200 is lost, 64 seconds pass, and
        // b hangs up.
        const unsigned uCourse = u / 9;
        call.a.Renew();
        call.b.Renew();
        EXPECT_EQ(resS_OK, call.a.Invite());
        call.bed.Run(uCourse % 3 == 0 ? 1000 : 0);
        // Null if the INVITE was lost, in which case b has nothing to answer.
        if (call.b.mgr.serverControl && uCourse % 2 == 0)
        {
            call.b.mgr.Answer(180);
            call.bed.Run();
        }
        if (uCourse % 5 == 0)
        {
            call.a.transaction->CancelRequest(nullptr, nullptr);
            call.bed.Run();
        }
        if (call.b.mgr.serverControl && uCourse % 7 != 0)
        {
            call.b.mgr.Answer(uCourse % 5 == 0 ? 487 : uCourse % 4 == 0 ? 486 : 200);
            call.b.mgr.serverControl.Reset();
            call.bed.Run(uCourse % 11 == 0 ? 64000 : 0);
        }
        (uCourse % 2 == 0 ? call.a : call.b).Bye();
        call.bed.Run();
        for (SCaller* pCaller : {&call.a, &call.b})
        {
            if (pCaller->mgr.serverControl)
            {
                pCaller->mgr.Answer(200);
            }
            pCaller->mgr.serverControl.Reset();
            pCaller->transaction.Reset();
            // Called once for each caller, which balances the two Renew() calls, so the number of
            // contexts does not grow from round to round.
            call.bed.DropContext();
        }
    }
    call.bed.Run(64000);
    EXPECT_EQ(2u, CSipContext::GetCount()); // Those that the callers were made with.
    EXPECT_EQ(0u, CSipRequestContext::GetCount());
}

} // namespace

} // namespace JxTech
