/*
 * Takes call transfers from the offer to the final report, seen from both ends of a call.
 * STransferBed puts the parties a and b on one stack, where what one sends loops back to the
 * other, and sets up the call between them. SParty writes its events into the log of the bed with
 * its name in front, so one string shows the whole exchange in order. A transfer starts with
 * Transfer() on one side, is offered on the other and goes on until it is refused or ReportFinal()
 * has been called; until then a second one is turned down. After SeparateA() the test itself plays
 * the peer of a and can send what b would not.
 */
#include "SipUserAgent/Subscriptions/CSipTransferSvc07.h"

#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// One side of a call that may be transferred. It accepts offers, and answers all reports.
struct SParty : ISipTransferMgr07
{
    // The session manager gets an empty name, so its events stand in the log without a prefix, as
    // in "BYE terminated".
    SParty(SUserAgentBed& rBed, const char* pszName, const char* pszPeer) : rBed(rBed), name(pszName), session(rBed, "")
    {
        pContext = rBed.MakeUserAgent({"CSipSessionSvc", "CSipTransferSvc07"}, pszName, pszPeer);
        Svc()->SetManager(this);
        SUserAgentBed::Get<ISipSessionSvc>(pContext)->SetManager(&session);
    }
    CEComPtr<ISipTransferSvc07> Svc() const { return SUserAgentBed::Get<ISipTransferSvc07>(pContext); }
    CEComPtr<ISipUserAgentSvc> UserAgent() const { return SUserAgentBed::Get<ISipUserAgentSvc>(pContext); }

    // The address may come without angle brackets. One that cannot be parsed fails the test here,
    // before the service sees it.
    JxResult Transfer(const char* pszReferTo)
    {
        CNameAddr referTo;
        EXPECT_TRUE(JxSucceeded(referTo.Parse(pszReferTo, CNameAddr::eANGLE_BRACKET_OPTIONAL)));
        return Sent(Svc()->Transfer(nullptr, referTo, nullptr, nullptr, transaction));
    }
    JxResult Report(uint16_t uCode)
    {
        return Sent(Svc()->ReportProgressStatus(nullptr, 60, {uCode, CString()}, nullptr, transaction));
    }
    JxResult ReportFinal(uint16_t uCode)
    {
        return Sent(Svc()->ReportFinalStatus(nullptr, {uCode, CString()}, nullptr, transaction));
    }
    // The request is already made when this is called. While the bed loops, Run() also brings it
    // to the other party and the answer back, so the whole exchange is in the log when this
    // returns.
    JxResult Sent(JxResult res)
    {
        rBed.Run();
        return res;
    }

    void EvReferProvisional(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("provisional", rControl);
    }
    void EvReferAccepted(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("accepted", rControl);
    }
    void EvReferFailure(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("failure", rControl);
    }
    // States other than active are logged as pending. The code and the headers are those of the
    // reported status in the body, not of the NOTIFY. Reports get 200 whatever uAnswer says.
    void EvReferProgress(ISipTransferSvc07&, ISipServerEventControl& rControl,
                         ISipReferrerMgr::ESubscriptionState eState, const CSipStatusLine& r,
                         const CHeaderList* pHeaders, const CSipPacket&) override
    {
        Request((eState == ISipReferrerMgr::eACTIVE ? "active:" : "pending:") + std::to_string(r.GetCode()) +
                    Print(pHeaders),
                rControl, 200);
    }
    void EvReferFinalStatus(ISipTransferSvc07&, ISipServerEventControl& rControl, const CSipStatusLine& r,
                            const CHeaderList* pHeaders, const CSipPacket&) override
    {
        Request("final:" + std::to_string(r.GetCode()) + Print(pHeaders), rControl, 200);
    }
    void EvReferExpired(ISipTransferSvc07&, unsigned) override { Log("expired"); }
    // This is the one event that uAnswer rules. With 0 the offer stays open, which lets a test
    // send another REFER in the meantime.
    void EvTransferOffered(ISipTransferSvc07&, ISipServerEventControl& rControl, const CNameAddr& rReferTo,
                           const CSipPacket&) override
    {
        CBlob blob;
        rReferTo.Serialize(blob);
        Request("offered:" + std::string(blob.View()), rControl, uAnswer);
    }
    void EvStatusReportProgress(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("reporting", rControl);
    }
    void EvStatusReportSuccess(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("reported", rControl);
    }
    void EvStatusReportFailure(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("unreported", rControl);
    }
    // A null pSubscribe means that no SUBSCRIBE of the peer has led to this; the two cases get
    // different words in the log.
    void EvFinalStatusRequired(ISipTransferSvc07&, const CSipPacket* pSubscribe) override
    {
        Log(pSubscribe == nullptr ? "required" : "unsubscribed");
    }
    // The hexadecimal number is made in a stream of its own, so the shared log stays decimal.
    void EvInvalidTransferRequest(ISipTransferSvc07&, void*, const CSipPacket&, JxResult res) override
    {
        std::ostringstream event;
        event << "invalid:" << std::hex << res;
        Log(event.str());
    }

    void Log(const std::string& event) { rBed.log << name << ':' << event << ' '; }
    void Response(const char* pszEvent, ISipClientEventControl& rControl)
    {
        Log(pszEvent);
        rControl.ClearClientEvents();
    }
    // The event is logged before the answer, so the code follows it in the log, as in "a:final:200
    // 200".
    void Request(const std::string& event, ISipServerEventControl& rControl, uint16_t uCode)
    {
        Log(event);
        if (uCode != 0)
        {
            EXPECT_EQ(resS_OK, rControl.SendResponse(uCode, nullptr, nullptr, nullptr));
        }
    }
    // Without headers the blob stays empty and so does the string. Nothing separates the code from
    // the headers, hence "180Reason: Q.850" in the expectations.
    static std::string Print(const CHeaderList* pHeaders)
    {
        CBlob blob;
        if (pHeaders != nullptr)
        {
            pHeaders->Serialize(IUri::eABSOLUTE, blob);
        }
        return std::string(blob.View());
    }

    SUserAgentBed& rBed;
    const std::string name;
    STestSessionMgr session;
    ISipContext* pContext;
    CEComPtr<ISipClientTransaction> transaction;
    uint16_t uAnswer = 202; // 0: later.
};

// a has called b, and they share one stack.
struct STransferBed : CRegisteredClasses<CSipTransferSvc07>, SUserAgentBed
{
    STransferBed()
    {
        bLoop = true;
        onNewRequest = [this](const CSipPacket&) { return b.pContext; };
        Call(a, b);
    }
    // Requests outside a dialog go to rCalled from now on, also after this call has been set up.
    // The lambda holds a reference, not a copy.
    void Call(SParty& rCaller, SParty& rCalled)
    {
        onNewRequest = [&rCalled](const CSipPacket&) { return rCalled.pContext; };
        EXPECT_EQ(resS_OK,
                  Get<ISipSessionSvc>(rCaller.pContext)->Invite(nullptr, nullptr, nullptr, rCaller.transaction));
        // The INVITE has to arrive before there is something to answer.
        Run();
        EXPECT_EQ(resS_OK, rCalled.session.Answer(200));
        // Lets the rest of the call setup run and throws its log away, so a test starts with an
        // empty one.
        Take();
    }
    // From then on the test plays the peer of a.
    void SeparateA()
    {
        bLoop = false;
        // a was made before b. After the swap a stands at the back of the list, and what the test
        // sends reaches a instead of b. This counts on a and b being the two ends of the list.
        std::swap(vecContexts.front(), vecContexts.back());
        // The test goes on in the place of b, so its numbers must lie above those that b has used
        // in the dialog: if b stands at 5, the test starts from 15.
        uPeerCSeq = static_cast<unsigned>(Get<ISipUserAgentSvc>(b.pContext)->GetLocalCSeq()) + 10;
    }
    // headers must hold whole lines with their line ends, as the Contact is appended directly.
    std::string Notify(const std::string& headers, const std::string& body)
    {
        Receive(*MakeRequest("NOTIFY", headers + "Contact: <sip:b@10.0.0.1>\r\n", body));
        return Take();
    }

    // Both parties are built after the bases, so the bed they use is ready, and before the body of
    // the constructor, which makes the call.
    SParty a{*this, "a", "b"};
    SParty b{*this, "b", "a"};
};

TEST(SipTransfer, IsOfferedAndReportedToItsEnd)
{
    STransferBed bed;
    // A refusal ends the transfer, so the next one may follow at once.
    bed.b.uAnswer = 603;
    EXPECT_EQ(resS_OK, bed.a.Transfer("<sip:c@10.0.0.1>"));
    EXPECT_EQ("REFER b:offered:<sip:c@10.0.0.1> 603 a:failure ", bed.Take());
    bed.b.uAnswer = 202;
    for (unsigned u = 0; u < 3; ++u) // One after the other in the same call.
    {
        EXPECT_EQ(resS_OK, bed.a.Transfer("<sip:c@10.0.0.1>"));
        EXPECT_EQ("REFER b:offered:<sip:c@10.0.0.1> 202 a:accepted ", bed.Take());
        // The first transfer is still waiting for its final report. The refused one sends nothing,
        // as the next log shows no REFER.
        EXPECT_EQ(resFE_INVALID_STATE, bed.a.Transfer("<sip:d@10.0.0.1>"));
        // The trying report arrives as pending with code 100, the one made by Report() as active.
        EXPECT_EQ(resS_OK, bed.b.Sent(bed.b.Svc()->ReportTryingStatus(nullptr, 60, nullptr, bed.b.transaction)));
        EXPECT_EQ("NOTIFY a:pending:100 200 b:reported ", bed.Take());
        EXPECT_EQ(resS_OK, bed.b.Report(180));
        EXPECT_EQ("NOTIFY a:active:180 200 b:reported ", bed.Take());
        EXPECT_EQ(resS_OK, bed.b.ReportFinal(200));
        EXPECT_EQ("NOTIFY a:final:200 200 b:reported ", bed.Take());
        // The final report has closed the transfer, so there is nothing left to report on.
        EXPECT_EQ(resFE_INVALID_STATE, bed.b.ReportFinal(200));
    }
    EXPECT_EQ(resS_OK, bed.Get<ISipSessionSvc>(bed.a.pContext)->Bye(nullptr, nullptr, nullptr, bed.a.transaction));
    bed.Run();
    EXPECT_EQ(resS_OK, bed.b.session.Answer(200));
    bed.Run(33000);
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.a.UserAgent()->GetState()); // Nothing but the call has held it.
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.b.UserAgent()->GetState());
}

TEST(SipTransfer, FinalReportWaitsForTheAnswerToTheOneBefore)
{
    STransferBed bed;
    EXPECT_EQ(resS_OK, bed.a.Transfer("<sip:c@10.0.0.1>"));
    // Answers get lost from here on, so b goes on waiting for the one to its NOTIFY and a second
    // report fails.
    bed.isLost = [](const CSipPacket& rPacket) { return rPacket.IsResponse(); };
    EXPECT_EQ(resS_OK, bed.b.Report(100));
    EXPECT_EQ(resFE_FAIL, bed.b.ReportFinal(200));
    bed.isLost = nullptr;
    // Time enough for the NOTIFY to be sent again, and now its answer gets through. What this logs
    // does not matter here.
    bed.Run(500);
    bed.Take();
    EXPECT_EQ(resS_OK, bed.b.ReportFinal(200)); // It did not count as sent.
    EXPECT_EQ("NOTIFY a:final:200 200 b:reported ", bed.Take());
    EXPECT_EQ(ISipUserAgentSvc::eESTABLISHED, bed.b.UserAgent()->GetState()); // The call goes on.
    EXPECT_EQ(resS_OK, bed.Get<ISipSessionSvc>(bed.a.pContext)->Bye(nullptr, nullptr, nullptr, bed.a.transaction));
    EXPECT_EQ("BYE terminated ", bed.Take());
}

TEST(SipTransfer, RefusesWhatItCannotDo)
{
    STransferBed bed;
    // Another scheme, or a method other than INVITE, is refused before a REFER goes out, hence the
    // empty log. A method=INVITE that is spelled out is fine and reaches b unchanged.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.a.Transfer("<tel:+1234>"));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.a.Transfer("<sip:c@10.0.0.1;method=BYE>"));
    EXPECT_EQ("", bed.Take());

    bed.b.uAnswer = 603;
    EXPECT_EQ(resS_OK, bed.a.Transfer("<sip:c@10.0.0.1;method=INVITE>"));
    EXPECT_EQ("REFER b:offered:<sip:c@10.0.0.1;method=INVITE> 603 a:failure ", bed.Take());

    // The peer is not as careful.
    struct SCase
    {
        const char* pszHeaders;
        const char* pszExpected;
    };
    // The order counts. A REFER without a target gets 400 and one with an unusable target 488. The
    // fourth is valid but stays unanswered, since uAnswer is 0, and so the fifth meets an open
    // offer and gets 491.
    constexpr SCase astCASES[] = {
        {"", "400 a:invalid:80030407 "},
        {"Refer-To: <tel:1>\r\n", "488 a:invalid:8003040a "},
        {"Refer-To: <sip:c@10.0.0.1;method=BYE>\r\n", "488 a:invalid:8003040a "},
        {"Refer-To: <sip:c@10.0.0.1>\r\n", "a:offered:<sip:c@10.0.0.1> "},
        {"Refer-To: <sip:d@10.0.0.1>\r\n", "491 a:invalid:80030403 "},
    };
    bed.SeparateA();
    bed.a.uAnswer = 0;
    for (const SCase& rst : astCASES)
    {
        bed.Receive(*bed.MakeRequest("REFER", std::string(rst.pszHeaders) + "Contact: <sip:b@10.0.0.1>\r\n"));
        EXPECT_EQ(rst.pszExpected, bed.Take()) << rst.pszHeaders;
    }
    // Hostile requests get one answer each, and the call goes on.
    bed.Receive(*bed.MakeRequest("SUBSCRIBE"));
    bed.Receive(*bed.MakeRequest("SUBSCRIBE", "Event: refer\r\n"));
    bed.Receive(*bed.MakeRequest("NOTIFY"));
    // Requests without an Event header get 489. The SUBSCRIBE for refer gets 481, even though an
    // offer is open at this time.
    EXPECT_EQ("489 a:invalid:80030405 481 a:invalid:80030404 489 a:invalid:80030405 ", bed.Take());
    EXPECT_EQ(ISipUserAgentSvc::eESTABLISHED, bed.a.UserAgent()->GetState());
}

TEST(SipTransfer, ReadsTheFragmentsThatPhonesSend)
{
    // A missing Content-Type is accepted, a foreign one gets 415. The line may end with a bare
    // line feed, but a status line without an end gets 400. A header that breaks off costs only
    // itself: the fourth case still reports 180, without the Reason.
    const struct
    {
        std::string headers;
        std::string body;
        const char* pszExpected;
    } astCASES[] = {
        {"Content-Type: message/sipfrag;version=2.0\r\n", "SIP/2.0 100 Trying\r\n", "a:active:100 200 "},
        {"Content-Type: message/sipfrag\r\n", "SIP/2.0 100 Trying\n", "a:active:100 200 "},
        {"", "SIP/2.0 180 Ringing\r\nReason: Q.850\r\n\r\n", "a:active:180Reason: Q.850 200 "},
        {"", "SIP/2.0 180 Ringing\r\nReason: Q.850", "a:active:180 200 "},
        {"", "SIP/2.0 100 Trying", "400 a:invalid:80030409 "},
        {"", "", "400 a:invalid:80030409 "},
        {"", "\n", "400 a:invalid:80030409 "},
        {"Content-Type: text/plain\r\n", "SIP/2.0 100 Trying\r\n", "415 a:invalid:80030409 "},
    };
    // A peer may leave the id out for the first transfer.
    for (const bool bWithId : {true, false})
    {
        STransferBed bed;
        EXPECT_EQ(resS_OK, bed.a.Transfer("<sip:c@10.0.0.1>"));
        // The id of the subscription is the CSeq number of the REFER, so it is read while the
        // REFER is still the last request.
        const std::string cseq = bed.lastRequest->GetHeaderList().Get(eHDR_CSEQ)->GetValue().CStr();
        bed.SeparateA();
        bed.Take();
        // Stops in the middle of a header on purpose: the state and its line end are appended, as
        // in "Subscription-State: " and "active".
        const std::string event = "Event: refer" + (bWithId ? ";id=" + cseq : "") + "\r\nSubscription-State: ";
        for (const auto& rst : astCASES)
        {
            // All cases belong to the same transfer, so a report that is refused must not end it,
            // or the next case would fail.
            EXPECT_EQ(rst.pszExpected, bed.Notify(event + "active\r\n" + rst.headers, rst.body))
                << rst.headers << rst.body;
        }
        EXPECT_EQ("481 a:invalid:80030404 ",
                  bed.Notify("Event: refer;id=1\r\nSubscription-State: active\r\n", "SIP/2.0 200 OK\r\n"));
        // The doubled "reason=" is malformed, yet the transfer has to end all the same.
        const std::string end = bWithId ? "terminated\r\n" : "terminated;reason=reason=noresource\r\n";
        EXPECT_EQ("a:final:503 200 ", bed.Notify(event + end, "SIP/2.0 503 No\r\n"));
        EXPECT_EQ("200 ", bed.Notify(event + "terminated\r\n", "SIP/2.0 503 No\r\n")); // Told once.
        // The final status has freed a for the next transfer, in the same call and with b as the
        // peer again.
        bed.bLoop = true;
        EXPECT_EQ(resS_OK, bed.a.Transfer("<sip:c@10.0.0.1>"));
    }
}

TEST(SipTransfer, AsksForTheEndWhenThePeerWantsNoMoreReports)
{
    STransferBed bed;
    // The roles are turned round: the test plays b and asks a to do the transfer, so a is the one
    // that reports.
    bed.SeparateA();
    const std::string contact = "Contact: <sip:b@10.0.0.1>\r\n";
    bed.Receive(*bed.MakeRequest("REFER", "Refer-To: <sip:c@10.0.0.1>\r\n" + contact));
    // uPeerCSeq holds the number of the request made last, here the REFER. It has to be read
    // before the next MakeRequest().
    const std::string event = "Event: refer;id=" + std::to_string(bed.uPeerCSeq) + "\r\n" + contact;
    EXPECT_EQ("a:offered:<sip:c@10.0.0.1> 202 ", bed.Take());
    // Asking for more time is answered with 200 and raises no event; 0 seconds are answered too,
    // but tell a that b has unsubscribed.
    bed.Receive(*bed.MakeRequest("SUBSCRIBE", "Expires: 100\r\n" + event));
    bed.Receive(*bed.MakeRequest("SUBSCRIBE", "Expires: 0\r\n" + event));
    EXPECT_EQ("200 200 a:unsubscribed ", bed.Take());
    // The final report goes out even so. The bed no longer loops, so the test has to answer the
    // NOTIFY itself.
    EXPECT_EQ(resS_OK, bed.a.ReportFinal(503));
    bed.Respond(200);
    EXPECT_EQ("NOTIFY a:reported ", bed.Take());

    // What still comes about an earlier transfer does not disturb the present one.
    bed.Receive(*bed.MakeRequest("REFER", "Refer-To: <sip:c@10.0.0.1>\r\n" + contact));
    const std::string earlier = "Event: refer;id=" + std::to_string(bed.uPeerCSeq) + "\r\n" + contact;
    EXPECT_EQ(resS_OK, bed.a.ReportFinal(200));
    // Kept because this report is answered only after another REFER has come, when it can no
    // longer be taken for granted as the last request.
    const CSipPacketPtr report = bed.lastRequest;
    bed.Receive(*bed.MakeRequest("REFER", "Refer-To: <sip:d@10.0.0.1>\r\n" + contact));
    bed.Take();
    // The late 500 belongs to the report of the first of the two transfers and the SUBSCRIBE to
    // its id. Just the 200 to the SUBSCRIBE shows up and no event, and the newer transfer can
    // still be reported on.
    bed.Respond(500, "", "peer", report.Get());
    bed.Receive(*bed.MakeRequest("SUBSCRIBE", "Expires: 0\r\n" + earlier));
    EXPECT_EQ("200 ", bed.Take());
    EXPECT_EQ(resS_OK, bed.a.Report(180));
}

TEST(SipTransfer, NamesTheCallThatTheNewOneReplaces)
{
    STransferBed bed;
    // A second user agent for the same a, as a call of its own to c. This is the call that b is to
    // take over.
    SParty a2(bed, "a", "c");
    SParty c(bed, "c", "a");
    bed.Call(a2, c);
    // Without a user agent there is no call to name, so nothing is sent.
    EXPECT_EQ(resFE_INVALID_ARGUMENT,
              bed.a.Svc()->Transfer(nullptr, nullptr, nullptr, nullptr, bed.a.transaction, true));
    EXPECT_EQ(resS_OK, bed.a.Sent(bed.a.Svc()->Transfer(nullptr, a2.UserAgent().Get(), nullptr, nullptr,
                                                        bed.a.transaction, true)));
    const std::string callId = a2.UserAgent()->GetCallId().GetValue().CStr();
    // The dialog is written as c sees it: the to-tag is the remote tag of a2, which is the own tag
    // of c, and the from-tag is that of a2. Inside the URI the separators are escaped, so
    // ";to-tag=x" becomes "%3bto-tag%3dx".
    EXPECT_EQ("REFER b:offered:<sip:c@10.0.0.1?Replaces=" + callId + "%3bto-tag%3d" +
                  a2.UserAgent()->GetRemoteTag().CStr() + "%3bfrom-tag%3d" + a2.UserAgent()->GetLocalTag().CStr() +
                  "> 202 a:accepted ",
              bed.Take());
}

TEST(SipTransfer, LeadsToThePortAndTransportOfWhoeverIsReachedThere)
{
    struct SCase
    {
        const char* pszAddress;
        const char* pszContact;
        const char* pszProxy;
        const char* pszReferTo;
    };
    // Without a proxy, the scheme, port and transport come from the contact if its host is that of
    // the address; the user and other parameters such as ob do not. With a proxy the contact no
    // longer counts. The transport of the proxy is then taken if the address names the same port,
    // even for another host: 5061 and 5061 give tls, 5060 and 5061 do not. The question mark,
    // where the Replaces header begins, proves that nothing else was added.
    for (const SCase& rst :
         {SCase{"<sip:c@10.0.0.1>", "<sip:c@10.0.0.1:5081;transport=tls;ob>", "", "sip:c@10.0.0.1:5081;transport=tls?"},
          SCase{"<sip:c@10.0.0.1>", "<sips:x@10.0.0.1>", "", "sips:c@10.0.0.1?"},
          SCase{"<sip:c@10.0.0.1>", "<sip:c@10.0.0.9:5081;transport=tls>", "", "sip:c@10.0.0.1?"},
          SCase{"<sip:c@10.0.0.1>", "<sip:c@10.0.0.1:5081>", "<sip:10.0.0.1;transport=tls;lr>", "sip:c@10.0.0.1?"},
          SCase{"<sip:c@10.0.0.1:5061>", "<sip:c@10.0.0.9>", "<sip:10.0.0.1:5061;transport=tls;lr>",
                "sip:c@10.0.0.1:5061;transport=tls?"},
          SCase{"<sip:c@far.test:5061>", "<sip:c@10.0.0.9>", "<sip:10.0.0.1:5061;transport=tls;lr>",
                "sip:c@far.test:5061;transport=tls?"},
          SCase{"<sip:c@far.test:5060>", "<sip:c@10.0.0.9>", "<sip:10.0.0.1:5061;transport=tls;lr>",
                "sip:c@far.test:5060?"}})
    {
        const auto parse = [](const char* pszAddress) {
            CNameAddr address;
            EXPECT_EQ(resS_OK, address.Parse(pszAddress, CNameAddr::eANGLE_BRACKET_REQUIRED));
            return address;
        };
        STransferBed bed;
        SParty a2(bed, "a", "c");
        SParty c(bed, "c", "a");
        // Set before the call, which is made to this address; the target and the route below
        // follow after it, so that the call setup does not replace them.
        a2.UserAgent()->SetRemoteAddr(parse(rst.pszAddress));
        bed.Call(a2, c);
        a2.UserAgent()->SetCurrentTarget(parse(rst.pszContact).GetUri(), false);
        if (*rst.pszProxy != '\0')
        {
            auto pRoute = std::make_unique<CSipHeader>(eHDR_ROUTE);
            pRoute->GetNameAddr() = parse(rst.pszProxy);
            a2.UserAgent()->SetEstablishedRoute(std::move(pRoute));
        }
        bed.a.Sent(bed.a.Svc()->Transfer(nullptr, a2.UserAgent().Get(), nullptr, nullptr, bed.a.transaction, true));
        // Only the beginning is compared, as the call id and the tags that follow differ from call
        // to call.
        EXPECT_NE(std::string::npos, bed.Take().find(std::string("offered:<") + rst.pszReferTo)) << rst.pszContact;
    }
}

} // namespace

} // namespace JxTech
