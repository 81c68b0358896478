/*
 * Sends and receives requests outside of the special services through the generic one, and checks
 * what is left behind afterwards. Events and responses end up as words in the bed's log, in the
 * order in which they happen. Outgoing requests start at mgr.Send and are answered with
 * bed.Respond; incoming ones come in through bed.Receive and are answered through
 * mgr.serverControl. The later tests also count the live context objects, which must drop to zero.
 */
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipTransaction/CSipTransactionMgr.h"
#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/testing/STestGenericMgr.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

struct CSipGenericSvcTest : testing::Test
{
    CRegisteredClasses<CSipGenericSvc> classes;
    SUserAgentBed bed;
    STestGenericMgr mgr{bed};
    // No manager is attached here, because one test needs the service without it.
    ISipContext* pContext = bed.MakeUserAgent({"CSipGenericSvc"});
};

} // namespace

TEST_F(CSipGenericSvcTest, SendsRequestsOfAnyMethodAndTellsTheirResponses)
{
    mgr.Attach(pContext);
    for (const char* pszMethod : {"OPTIONS", "MESSAGE", "FROBNICATE"})
    {
        auto pHeaders = std::make_unique<CHeaderList>();
        ReplaceContactWithDummy(*pHeaders);
        ASSERT_EQ(resS_OK, mgr.Send(pszMethod, std::move(pHeaders)));
        EXPECT_EQ("<sip:me@10.0.0.1>", bed.GetHeader(*bed.lastRequest, eHDR_CONTACT));
        bed.Respond(183);
        bed.Respond(200);
        EXPECT_EQ(pszMethod + std::string(" progress:183 success:200 "), bed.Take());
    }
    ASSERT_EQ(resS_OK, mgr.Send("OPTIONS"));
    ASSERT_EQ(resS_OK, mgr.Send("INFO")); // Several at once.
    // Kept because the 302 is meant for the INFO; the OPTIONS stays open and has to end by itself
    // within 32 seconds.
    const CSipPacketPtr info = bed.lastRequest;
    bed.Respond(302, "", "peer", info.Get());
    EXPECT_EQ("OPTIONS INFO failure:302 ", bed.Take());
    bed.Run(32'000); // The other one is never answered.
    EXPECT_NE(std::string::npos, bed.Take().find("failure:"));
}

// Establish and the remote tag "peer" give the INFO a dialog to belong to. With 18 << 20
// (18874368) of the room and 3 << 20 (3145728) of the reserve taken, it gets a 503. Once the
// reserve is free the very same packet is accepted though the room is still full, so the 503 must
// not leave a trace that would make it look like a repetition.
TEST_F(CSipGenericSvcTest, ARequestOfADialogHasAReserveAndMayComeAgainWhenThatIsFull)
{
    mgr.Attach(pContext);
    const auto userAgent = bed.Get<ISipUserAgentSvc>(pContext);
    ASSERT_EQ(resS_OK, userAgent->Establish(*bed.MakeRequest("INVITE"), ESipDirection::eRECEIVED));
    userAgent->SetRemoteTag("peer");
    const CNewSipPacketPtr info = bed.MakeRequest("INFO");
    CSipRoom::CClaim room, reserve;
    ASSERT_TRUE(room.Take(CSipTransactionMgr::ms_room, info->GetPeerAddr(), 18 << 20));
    ASSERT_TRUE(reserve.Take(CSipTransactionMgr::ms_reserve, info->GetPeerAddr(), 3 << 20));
    bed.Receive(*info);
    EXPECT_EQ("503 ", bed.Take());

    reserve.Release();
    bed.Receive(*info);
    EXPECT_EQ("request:INFO ", bed.Take());
    userAgent->TerminateUsage();
}

TEST_F(CSipGenericSvcTest, TakesRequestsThatNobodyElseWants)
{
    const CNewSipPacketPtr early = bed.MakeRequest("OPTIONS");
    bed.Receive(*early);
    EXPECT_EQ("500 ", bed.Take()); // No manager yet.

    mgr.Attach(pContext);
    const CNewSipPacketPtr request = bed.MakeRequest("MESSAGE");
    bed.Receive(*request);
    EXPECT_EQ("request:MESSAGE ", bed.Take());
    // A repetition reaches the manager no second time, and as no response has been sent yet there
    // is none to repeat either.
    bed.Receive(*request);
    EXPECT_EQ("", bed.Take()); // The same once more.
    EXPECT_EQ(resS_OK, mgr.serverControl->SendResponse(200, nullptr, nullptr, nullptr));
    EXPECT_EQ("200 ", bed.Take());
    EXPECT_EQ(resFE_FAIL, mgr.serverControl->SendResponse(200, nullptr, nullptr, nullptr));

    // An ACK that fits nothing is dropped without an event, and without a response, since an ACK
    // never gets one.
    bed.Receive(*bed.MakeRequest("ACK"));
    EXPECT_EQ("", bed.Take());
}

// The two requests are alike, and the way of answering makes the difference. A plain 200 leaves
// out Record-Route and makes no dialog. SendDialogEstablishingResponse makes one with the 183
// already, and the 200 after it carries Record-Route.
TEST_F(CSipGenericSvcTest, MakesADialogOnlyWhenItIsAskedTo)
{
    mgr.Attach(pContext);
    const CEComPtr<ISipUserAgentSvc> userAgent = bed.Get<ISipUserAgentSvc>(pContext);
    const char* const pszHeaders = "Contact: <sip:peer@10.0.0.1>\r\nRecord-Route: <sip:10.0.0.9;lr>\r\n";

    bed.Receive(*bed.MakeRequest("FROBNICATE", pszHeaders));
    EXPECT_EQ(resS_OK, mgr.serverControl->SendResponse(200, nullptr, nullptr, nullptr));
    EXPECT_EQ("", bed.GetHeader(*bed.vecSent.back(), eHDR_RECORD_ROUTE));
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, userAgent->GetState());

    bed.Receive(*bed.MakeRequest("FROBNICATE", pszHeaders));
    const CEComPtr<ISipDialogServerEventCtrl> control = bed.Get<ISipDialogServerEventCtrl>(mgr.serverControl.Get());
    EXPECT_EQ(resS_OK, control->SendDialogEstablishingResponse(183, nullptr, nullptr, nullptr));
    EXPECT_EQ(ISipUserAgentSvc::eESTABLISHED, userAgent->GetState());
    EXPECT_EQ(resS_OK, control->SendDialogEstablishingResponse(200, nullptr, nullptr, nullptr));
    EXPECT_EQ("<sip:10.0.0.9;lr>", bed.GetHeader(*bed.vecSent.back(), eHDR_RECORD_ROUTE));
    userAgent->TerminateUsage();
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, userAgent->GetState());
}

TEST_F(CSipGenericSvcTest, LeavesNothingOfAContextThatIsGivenUpWithinItsEvents)
{
    mgr.Attach(pContext);
    ASSERT_EQ(resS_OK, mgr.Send("OPTIONS"));
    // Gives up manager and context while the service is still delivering its success event, so the
    // service must cope with losing them before the call returns.
    mgr.onEvent = [this](const std::string&) {
        mgr.Detach();
        bed.DropContext();
    };
    bed.Respond(200);
    EXPECT_EQ("OPTIONS success:200 ", bed.Take());
    EXPECT_EQ(0u, CSipContext::GetCount());
    EXPECT_EQ(0u, CSipRequestContext::GetCount());
}

TEST_F(CSipGenericSvcTest, GivesUpUnansweredRequestsWithTheirContext)
{
    bed.DropContext();
    pContext = bed.MakeUserAgent({"CSipSessionSvc", "CSipGenericSvc"});
    mgr.Attach(pContext);
    STestSessionMgr sessionMgr(bed);
    bed.Get<ISipSessionSvc>(pContext)->SetManager(&sessionMgr);
    bed.Receive(*bed.MakeRequest("INVITE"));
    sessionMgr.Answer(200);
    bed.Run();
    // Neither OPTIONS is answered, so both are still open when the context goes.
    for (const char* pszMethod : {"ACK", "OPTIONS", "OPTIONS", "BYE"})
    {
        bed.Receive(*bed.MakeRequest(pszMethod));
    }
    EXPECT_EQ("invited 200 acknowledged request:OPTIONS request:OPTIONS terminated ", bed.Take());

    // The references held here have to go as well before the counts can be zero, and the 64
    // seconds give transactions that are still running the time to end.
    mgr.Detach();
    sessionMgr.serverControl.Reset();
    bed.DropContext();
    bed.Run(64'000);
    EXPECT_EQ(0u, CSipRequestContext::GetCount());
    EXPECT_EQ(0u, CSipContext::GetCount());
}
