/*
 * Runs calls whose provisional responses are sent reliably, that is, repeated until a PRACK
 * acknowledges them. Two user agents, a as caller and b as callee, share one bed; while it loops,
 * what one sends reaches the other, and the log tells by prefix who heard of it. Where only one
 * side is of interest, the loop is switched off and the test writes the other side's packets
 * itself. A call starts with Invite from a or a received INVITE, and b can answer only after that.
 */
#include "SipUserAgent/Sessions/CSipReliableProvisionalResponseSvc.h"

#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// One side of a call whose provisional responses are reliable. It acknowledges each at once, and answers each PRACK,
// unless it is told not to.
struct SReliableCaller : ISipReliableProvisionalResponseMgr
{
    SReliableCaller(SUserAgentBed& rBed, const char* pszName) : sessionMgr(rBed, pszName)
    {
        pContext = rBed.MakeUserAgent({"CSipReliableProvisionalResponseSvc", "CSipSessionSvc"});
        session = SUserAgentBed::Get<ISipSessionSvc>(pContext);
        // The session's events go to sessionMgr and those about reliability to this object. Both
        // write to the same log under the same name.
        session->SetManager(&sessionMgr);
        reliable = SUserAgentBed::Get<ISipReliableProvisionalResponseSvc>(pContext);
        reliable->SetManager(this);
    }

    std::ostream& Log() { return sessionMgr.rBed.log << sessionMgr.name; }
    void EvReliableResponseReceived(ISipReliableProvisionalResponseSvc&, ISipClientEventControl& rControl,
                                    const CSipPacket& rResponse) override
    {
        Log() << "reliable:" << rResponse.GetStatusLine()->GetCode() << ' ';
        if (bAcknowledges)
        {
            EXPECT_EQ(resS_OK, Prack());
        }
        // Passes the response on to the session's manager. As the PRACK is sent first, the log
        // reads "PRACK a:progress:183".
        rControl.CallNextClientEvent();
    }
    void EvResponseAcknowledged(ISipReliableProvisionalResponseSvc&, ISipServerEventControl& rControl,
                                const CSipPacket&) override
    {
        Log() << "acknowledged ";
        // Kept so that a test can answer the PRACK later. The next PRACK replaces it, so a test
        // that has two open must copy the first.
        prackControl = CEComPtr<ISipServerEventControl>::Share(&rControl);
        if (bAcknowledges)
        {
            EXPECT_EQ(resS_OK, rControl.SendResponse(200, nullptr, nullptr, nullptr));
        }
    }
    void EvInvalidPrack(ISipReliableProvisionalResponseSvc&, void*, const CSipPacket&, JxResult res) override
    {
        Log() << "invalid:" << std::hex << res << std::dec << ' ';
    }
    void EvReliableProvisionalResponseTimeout(ISipReliableProvisionalResponseSvc&, void*) override
    {
        Log() << "timeout ";
        if (onTimeout)
        {
            onTimeout();
        }
    }
    void EvPrackProgress(ISipReliableProvisionalResponseSvc&, ISipClientEventControl& rControl,
                         const CSipPacket& r) override
    {
        OnPrack(rControl, r);
    }
    void EvPrackSuccess(ISipReliableProvisionalResponseSvc&, ISipClientEventControl& rControl,
                        const CSipPacket& r) override
    {
        OnPrack(rControl, r);
    }
    void EvPrackFailure(ISipReliableProvisionalResponseSvc&, ISipClientEventControl& rControl,
                        const CSipPacket& r) override
    {
        OnPrack(rControl, r);
    }
    void OnPrack(ISipClientEventControl& rControl, const CSipPacket& rResponse)
    {
        Log() << "prack:" << rResponse.GetStatusLine()->GetCode() << ' ';
        rControl.ClearClientEvents();
    }

    JxResult Invite() { return session->Invite(nullptr, nullptr, nullptr, transaction); }
    JxResult Prack() { return reliable->Prack(nullptr, nullptr, nullptr, transaction); }
    // Answers the INVITE through the control of the reliability service rather than the session's
    // own. An INVITE must have arrived before, since serverControl is dereferenced. If no reliable
    // control is to be had, its error is returned and nothing is sent.
    JxResult Answer(uint16_t uCode)
    {
        CEComPtr<ISipServerEventControl> control;
        const JxResult res = reliable->GetReliableServerEventControl(*sessionMgr.serverControl, control);
        return JxFailed(res) ? res : control->SendResponse(uCode, nullptr, nullptr, nullptr);
    }

    STestSessionMgr sessionMgr;
    ISipContext* pContext;
    CEComPtr<ISipSessionSvc> session;
    CEComPtr<ISipReliableProvisionalResponseSvc> reliable;
    CEComPtr<ISipClientTransaction> transaction;
    CEComPtr<ISipServerEventControl> prackControl;
    // When false, a test sends the PRACK itself, or answers it itself, and can choose the moment.
    bool bAcknowledges = true;
    std::function<void()> onTimeout;
};

struct SReliableCall
{
    SReliableCall()
    {
        bed.bLoop = true;
        // A new request is given to b's context, which is how the INVITE from a finds its callee.
        bed.onNewRequest = [this](const CSipPacket&) { return b.pContext; };
    }
    std::string Invite()
    {
        EXPECT_EQ(resS_OK, a.Invite());
        return bed.Take();
    }

    CRegisteredClasses<CSipReliableProvisionalResponseSvc> classes;
    // The bed is declared before a and b because both are constructed with a reference to it.
    SUserAgentBed bed;
    SReliableCaller a{bed, "a:"};
    SReliableCaller b{bed, "b:"};
};

TEST(SipReliableProvisionalResponse, LeadsToTheCallStepByStep)
{
    SReliableCall call;
    EXPECT_EQ("INVITE b:invited ", call.Invite());
    EXPECT_TRUE(call.b.reliable->IsReliabilitySupportedByPeer());
    EXPECT_FALSE(call.b.reliable->IsReliabilityRequiredByPeer());
    // Within one INVITE the RSeq counts up from 1, and a further response is refused until the one
    // before is acknowledged.
    for (const char* pszRSeq : {"1", "2"})
    {
        EXPECT_EQ(resS_OK, call.b.Answer(183));
        EXPECT_EQ(pszRSeq, SUserAgentBed::GetHeader(*call.bed.vecSent.back(), eHDR_RSEQ));
        EXPECT_EQ(resFE_FAIL, call.b.Answer(180)) << "one after the other";
        EXPECT_EQ("183 a:reliable:183 PRACK a:progress:183 b:acknowledged 200 a:prack:200 ", call.bed.Take());
    }
    // The final response is not sent reliably: an ACK follows it and no PRACK.
    EXPECT_EQ(resS_OK, call.b.Answer(200));
    EXPECT_EQ("200 a:success:200 ACK b:acknowledged ", call.bed.Take());
    EXPECT_EQ(resFE_INVALID_STATE, call.b.Answer(200));
    // A minute of silence shows that no repetition is still scheduled.
    call.bed.Run(60000);
    EXPECT_EQ("", call.bed.Take());

    // The next INVITE begins anew.
    EXPECT_EQ("INVITE b:reinvited ", call.Invite());
    EXPECT_EQ(resS_OK, call.b.Answer(183));
    EXPECT_EQ("1", SUserAgentBed::GetHeader(*call.bed.vecSent.back(), eHDR_RSEQ));
    EXPECT_EQ("183 a:reliable:183 PRACK a:progress:183 b:acknowledged 200 a:prack:200 ", call.bed.Take());
}

TEST(SipReliableProvisionalResponse, HoldsTheSuccessBackUntilThePrack)
{
    SReliableCall call;
    call.a.bAcknowledges = false;
    call.Invite();
    EXPECT_EQ(resS_OK, call.b.Answer(183));
    // Accepted, but kept back: the log below has the 183 and no 200. It still counts as the
    // answer, so the 486 is refused.
    EXPECT_EQ(resS_OK, call.b.Answer(200));
    EXPECT_EQ("183 a:reliable:183 a:progress:183 ", call.bed.Take());
    EXPECT_EQ(resFE_FAIL, call.b.Answer(486)) << "it is answered";
    // The 183 is repeated after 500 ms and again 1000 ms later, so exactly twice by 1500 ms.
    call.bed.Run(1500);
    EXPECT_EQ("183 183 ", call.bed.Take()) << "the application hears of it once";
    EXPECT_EQ(resS_OK, call.a.Prack());
    // The first 200 answers the PRACK and the second is the one held back for the INVITE.
    EXPECT_EQ("PRACK b:acknowledged 200 200 a:prack:200 a:success:200 ACK b:acknowledged ", call.bed.Take());
}

TEST(SipReliableProvisionalResponse, TellsThatNoPrackHasCome)
{
    for (const bool bGivesUp : {false, true})
    {
        SReliableCall call;
        call.a.bAcknowledges = false;
        call.Invite();
        if (bGivesUp)
        {
            call.b.onTimeout = [&] { call.b.pContext->Clear(); };
        }
        EXPECT_EQ(resS_OK, call.b.Answer(183));
        EXPECT_EQ(resS_OK, call.b.Answer(200));
        // The waits double from 500 ms, so repetitions fall at 500, 1500, 3500, 7500 and 15500 ms,
        // five in all. The sixth is due at 31500 ms, together with the timeout.
        call.bed.Run(31499);
        EXPECT_EQ("183 a:reliable:183 a:progress:183 183 183 183 183 183 ", call.bed.Take());
        call.bed.Run(1);
        // The 200 held back goes out after the timeout, unless the application clears the context
        // from within the callback. The service must bear that while it is still reporting.
        EXPECT_EQ(bGivesUp ? "183 b:timeout " : "183 b:timeout 200 a:success:200 ACK b:acknowledged ", call.bed.Take());
    }
}

TEST(SipReliableProvisionalResponse, AcceptsOnlyThePrackThatItWaitsFor)
{
    SReliableCall call;
    call.bed.bLoop = false; // The test is the caller.
    call.b.bAcknowledges = false;
    const auto receive = [&](const char* pszRAck) {
        call.bed.Receive(*call.bed.MakeRequest("PRACK", pszRAck));
        return call.bed.Take();
    };
    call.bed.Receive(*call.bed.MakeRequest("INVITE", "Contact: <sip:peer@10.0.0.1>\r\nRequire: 100rel\r\n"));
    EXPECT_TRUE(call.b.reliable->IsReliabilityRequiredByPeer());
    EXPECT_EQ(resS_OK, call.b.Answer(183));
    EXPECT_EQ("b:invited 183 ", call.bed.Take());

    // A PRACK without RAck gets 400; one whose RAck fits no open response gets 481. RAck holds the
    // RSeq, then the number and method of the INVITE's CSeq, so the list below spoils each part in
    // turn and ends with an incomplete one.
    EXPECT_EQ("400 b:invalid:80030407 ", receive(""));
    for (const char* pszRAck : {"RAck: 0 0 INVITE\r\n", "RAck: 2 101 INVITE\r\n", "RAck: 1 102 INVITE\r\n",
                                "RAck: 1 101 BYE\r\n", "RAck: 1\r\n"})
    {
        EXPECT_EQ("481 b:invalid:80030402 ", receive(pszRAck)) << pszRAck;
    }
    EXPECT_EQ("b:acknowledged ", receive("RAck: 1 101 INVITE\r\n"));
    // A second PRACK for the same response is reported too and takes over prackControl, so the
    // first control is saved here.
    const CEComPtr<ISipServerEventControl> first = call.b.prackControl;
    EXPECT_EQ("b:acknowledged ", receive("RAck: 1 101 INVITE\r\n"));
    // Once the first PRACK is answered, RSeq 1 is settled and the next 183 can go out with RSeq 2.
    EXPECT_EQ(resS_OK, first->SendResponse(200, nullptr, nullptr, nullptr));
    EXPECT_EQ(resS_OK, call.b.Answer(183));
    // It does not speak of the second one.
    EXPECT_EQ(resS_OK, call.b.prackControl->SendResponse(200, nullptr, nullptr, nullptr));
    EXPECT_EQ("200 183 200 ", call.bed.Take());
    // The 200 for the second PRACK was about RSeq 1, so the 183 with RSeq 2 is still open and is
    // repeated after 500 ms.
    call.bed.Run(500);
    EXPECT_EQ("183 ", call.bed.Take());
    EXPECT_EQ("481 b:invalid:80030402 ", receive("RAck: 1 101 INVITE\r\n"));

    // A refusal need not wait for it; the PRACK may cross it.
    EXPECT_EQ(resS_OK, call.b.Answer(486));
    EXPECT_EQ("486 ", call.bed.Take());
    EXPECT_EQ("b:acknowledged ", receive("RAck: 2 101 INVITE\r\n"));
    EXPECT_EQ(resS_OK, call.b.prackControl->SendResponse(200, nullptr, nullptr, nullptr));
}

TEST(SipReliableProvisionalResponse, TakesThePeersResponsesInOrder)
{
    SReliableCall call;
    call.bed.bLoop = false; // The test is the callee.
    call.a.bAcknowledges = false;
    CSipPacketPtr invite;
    // Answers the INVITE by name, because after a PRACK the last request is no longer the INVITE.
    const auto respond = [&](const char* pszRSeq) {
        call.bed.Respond(183, std::string("Require: 100rel\r\n") + pszRSeq, "peer", invite.Get());
        return call.bed.Take();
    };
    EXPECT_EQ("INVITE ", call.Invite());
    invite = call.bed.lastRequest;
    EXPECT_EQ("100rel", SUserAgentBed::GetHeader(*invite, eHDR_SUPPORTED));
    EXPECT_EQ(resFE_FAIL, call.a.Prack()) << "nothing to acknowledge";
    // The first RSeq must lie between 1 and 2147483647. Without one, with 0 or with one above
    // that, the response is dropped and no event is told.
    for (const char* pszRSeq : {"", "RSeq: 0\r\n", "RSeq: 2147483648\r\n"})
    {
        EXPECT_EQ("", respond(pszRSeq)) << pszRSeq;
    }
    // 77 sets the start. Its repetition is dropped, and so is 78 while 77 is unacknowledged; a
    // dropped response is not kept, so 78 has to come again to be told.
    EXPECT_EQ("a:reliable:183 a:progress:183 ", respond("RSeq: 77\r\n"));
    EXPECT_EQ("", respond("RSeq: 77\r\n"));
    EXPECT_EQ("", respond("RSeq: 78\r\n")) << "not before the PRACK of the one before";
    EXPECT_EQ(resS_OK, call.a.Prack());
    EXPECT_EQ("PRACK ", call.bed.Take());
    EXPECT_EQ(resFE_FAIL, call.a.Prack());
    call.bed.Respond(200);
    EXPECT_EQ("a:prack:200 ", call.bed.Take());
    // After 77 only 78 may follow, so 79 is dropped as leaving a gap.
    EXPECT_EQ("", respond("RSeq: 79\r\n"));
    EXPECT_EQ("a:reliable:183 a:progress:183 ", respond("RSeq: 78\r\n"));

    // It can still be acknowledged when the INVITE is answered.
    call.bed.Respond(200, "", "peer", invite.Get());
    EXPECT_EQ(resS_OK, call.a.Prack());
    EXPECT_EQ("a:success:200 ACK PRACK ", call.bed.Take());
    // The RAck must carry the RSeq 78 and, behind it, the whole CSeq of the INVITE and not that of
    // the PRACK.
    const CSipHeader& rRAck = *call.bed.lastRequest->GetHeaderList().Get(eHDR_RACK);
    EXPECT_STREQ("78", rRAck.GetValue().CStr());
    EXPECT_TRUE(rRAck.GetSecondValue() == invite->GetHeaderList().Get(eHDR_CSEQ)->GetValue());
}

} // namespace

} // namespace JxTech
