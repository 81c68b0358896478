/*
 * Sends UPDATE requests from either side of a call that still rings and checks how the update
 * service answers, reports and follows the peer to a new address. SUpdater joins a user agent with
 * the managers of its session and its updates, and both log under one name. SUpdatedCall connects
 * two of them in one looping bed and stops at the 180, before the INVITE has its final answer. An
 * UPDATE that arrives stays open until the test calls Answer(), which uses the control that
 * EvUpdated() has kept.
 */
#include "SipUserAgent/Sessions/CSipUpdateSvc.h"

#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

struct SUpdater : ISipUpdateMgr
{
    SUpdater(SUserAgentBed& rBed, const char* pszName) : sessionMgr(rBed, pszName)
    {
        pContext = rBed.MakeUserAgent({"CSipSessionSvc", "CSipUpdateSvc"});
        session = SUserAgentBed::Get<ISipSessionSvc>(pContext);
        session->SetManager(&sessionMgr);
        update = SUserAgentBed::Get<ISipUpdateSvc>(pContext);
        update->SetManager(this);
    }

    std::ostream& Log() { return sessionMgr.rBed.log << sessionMgr.name; }
    // Sharing the control keeps it alive beyond the event, so the test can answer later and see
    // what happens in between.
    void EvUpdated(ISipUpdateSvc&, ISipServerEventControl& rControl, const CSipPacket&) override
    {
        Log() << "updated ";
        control = CEComPtr<ISipServerEventControl>::Share(&rControl);
    }
    void EvInvalidUpdate(ISipUpdateSvc&, void*, const CSipPacket&, JxResult res) override
    {
        Log() << "invalid:" << std::hex << res << std::dec << ' ';
    }
    void EvProgress(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        OnResponse("progress:", rControl, r);
    }
    void EvSuccess(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        OnResponse("updatesuccess:", rControl, r);
    }
    void EvFailure(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        OnResponse("updatefailure:", rControl, r);
    }
    // The code is logged too, which tells a 488 from a 491 under the same event.
    void OnResponse(const char* pszEvent, ISipClientEventControl& rControl, const CSipPacket& rResponse)
    {
        Log() << pszEvent << rResponse.GetStatusLine()->GetCode() << ' ';
        rControl.ClearClientEvents();
    }

    CEComPtr<ISipUserAgentSvc> GetUserAgent() const { return SUserAgentBed::Get<ISipUserAgentSvc>(pContext); }
    // Does not run the bed, so two sides can both send before either request arrives.
    JxResult Update() { return update->Update(nullptr, nullptr, nullptr, transaction); }
    // Needs an EvUpdated() before it, as control is null until then. The control stays after the
    // answer, so a second try reaches the service and fails there.
    JxResult Answer(uint16_t uCode) { return control->SendResponse(uCode, nullptr, nullptr, nullptr); }

    STestSessionMgr sessionMgr;
    ISipContext* pContext;
    CEComPtr<ISipSessionSvc> session;
    CEComPtr<ISipUpdateSvc> update;
    CEComPtr<ISipClientTransaction> transaction;
    CEComPtr<ISipServerEventControl> control;
};

struct SUpdatedCall
{
    // Up to the 180.
    SUpdatedCall()
    {
        bed.bLoop = true;
        bed.onNewRequest = [this](const CSipPacket&) { return b.pContext; };
        // There is no dialog before the INVITE, so an UPDATE has nothing to belong to.
        EXPECT_EQ(resFE_INVALID_STATE, a.Update());
        EXPECT_EQ(resS_OK, a.session->Invite(nullptr, nullptr, nullptr, a.transaction));
        bed.Run();
        EXPECT_EQ(resS_OK, b.sessionMgr.Answer(180));
        bed.Take();
    }

    // Declared first, so that the class is registered before the agents are made and until they
    // are gone.
    CRegisteredClasses<CSipUpdateSvc> classes;
    SUserAgentBed bed;
    SUpdater a{bed, "a:"};
    SUpdater b{bed, "b:"};
};

TEST(SipUpdate, ChangesACallThatRings)
{
    SUpdatedCall call;
    for (SUpdater* pFrom : {&call.a, &call.b})
    {
        SUpdater& rTo = pFrom == &call.a ? call.b : call.a;
        const std::string from = pFrom->sessionMgr.name;
        const std::string to = rTo.sessionMgr.name;
        EXPECT_EQ(resS_OK, pFrom->Update());
        // The first UPDATE has no answer yet. Neither a 200 nor a 488 blocks the next one.
        EXPECT_EQ(resFE_FAIL, pFrom->Update()) << "one at a time";
        EXPECT_EQ("UPDATE " + to + "updated ", call.bed.Take());
        EXPECT_EQ(resS_OK, rTo.Answer(200));
        EXPECT_EQ(resFE_FAIL, rTo.Answer(200));
        EXPECT_EQ("200 " + from + "updatesuccess:200 ", call.bed.Take());
        EXPECT_EQ(resS_OK, pFrom->Update());
        // The UPDATE has to arrive before it can be answered; above, Take() did this.
        call.bed.Run();
        EXPECT_EQ(resS_OK, rTo.Answer(488));
        EXPECT_EQ("UPDATE " + to + "updated 488 " + from + "updatefailure:488 ", call.bed.Take());
    }
}

TEST(SipUpdate, RefusesOneThatCrossesItsOwn)
{
    SUpdatedCall call;
    EXPECT_EQ(resS_OK, call.a.Update());
    // Sent before a has seen anything, so both requests are under way at once. Each side refuses
    // the other's with 491 and sees its own fail.
    EXPECT_EQ(resS_OK, call.b.Update());
    EXPECT_EQ("UPDATE UPDATE 491 b:invalid:80030403 491 a:invalid:80030403 a:updatefailure:491 b:updatefailure:491 ",
              call.bed.Take());
}

TEST(SipUpdate, RefusesWhatItCannotTake)
{
    SUpdatedCall call;
    call.bed.bLoop = false; // The test is the caller.
    // b has already seen the numbers of a, so the test goes on from there.
    call.bed.uPeerCSeq = call.a.GetUserAgent()->GetLocalCSeq();
    const auto receive = [&](const char* pszHeaders) {
        call.bed.Receive(*call.bed.MakeRequest("UPDATE", pszHeaders));
        return call.bed.Take();
    };
    // An UPDATE needs exactly one Contact: none and two both get 400.
    EXPECT_EQ("400 b:invalid:80030400 ", receive(""));
    EXPECT_EQ("400 b:invalid:80030400 ", receive("Contact: <sip:x@10.0.0.1>, <sip:y@10.0.0.1>\r\n"));
    EXPECT_EQ("b:updated ", receive("Contact: <sip:moved@10.0.0.1>\r\n"));
    // The UPDATE before is still unanswered, so this one gets 500 with a Retry-After, and its
    // Contact x must not become the target.
    EXPECT_EQ("500 b:invalid:80030403 ", receive("Contact: <sip:x@10.0.0.1>\r\n"));
    const int nRetryAfter = std::stoi(SUserAgentBed::GetHeader(*call.bed.vecSent.back(), eHDR_RETRY_AFTER));
    EXPECT_TRUE(nRetryAfter >= 1 && nRetryAfter <= 9) << nRetryAfter;

    // The peer is now where the UPDATE came from.
    EXPECT_EQ(resS_OK, call.b.Answer(200));
    EXPECT_EQ(resS_OK, call.b.Update());
    EXPECT_EQ("200 UPDATE ", call.bed.Take());
    EXPECT_STREQ(
        "moved",
        static_cast<const CSipUri*>(call.bed.lastRequest->GetRequestLine()->GetRequestUri())->GetUser().CStr());
    // The Contact in the answer to an own UPDATE moves the target as well, so the next request
    // goes to "again".
    call.bed.Respond(200, "Contact: <sip:again@10.0.0.1>\r\n");
    EXPECT_EQ("b:updatesuccess:200 ", call.bed.Take());
    EXPECT_EQ(resS_OK, call.b.Update());
    EXPECT_STREQ(
        "again",
        static_cast<const CSipUri*>(call.bed.lastRequest->GetRequestLine()->GetRequestUri())->GetUser().CStr());
}

} // namespace

} // namespace JxTech
