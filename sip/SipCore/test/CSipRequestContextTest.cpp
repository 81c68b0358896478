/*
 * Tests how a request context takes a packet through its parts, sends it, tries again after a
 * failure, and passes responses on as events. The context has a connection part first, whose
 * behaviour the hooks of SSipCoreBed set, and then CTestSvc, which owns the request. What happens
 * is written to one log: a method or code when a packet is sent, "arrived" or "failed:" from the
 * connection part, and "event:" from CTestSvc. Take() returns and empties it, so an expectation
 * covers what came since the last Take().
 */
#include "SipCore/testing/SSipCoreBed.h"

namespace JxTech
{

namespace
{

// The log shows results in hexadecimal; this one reads failed:80008406.
constexpr JxResult resREFUSED = resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST;

// A request through a connection part that knows some targets, each of which is tried in turn.
struct CSipRequestContext : testing::Test
{
    CSipRequestContext()
    {
        bed.MakeContext({"CTestConnectionSvc", "CTestSvc"});
        // Each request that passes the part gets a branch of its own, z9hG4bK1, then z9hG4bK2,
        // since a further try is a new transaction. Responses stay as they are: their branch has
        // to remain that of the request.
        bed.onUpdate = [this](ISipRequestContext&, CSipPacket& rPacket) {
            if (rPacket.IsRequest())
            {
                CSipHeader* pVia = rPacket.GetHeaderList().Get(eHDR_VIA);
                pVia->SetParam("branch", CString(("z9hG4bK" + std::to_string(++uSends)).c_str()));
                pVia->RemoveRawHeader();
            }
            return resS_OK;
        };
    }

    // The part asks for another try until the targets are used up: with 3, the first two failures
    // leave 2 and 1 and retry, the third leaves 0 and fails. The count is unsigned, so uTargets
    // has to be at least 1.
    void UseTargets(unsigned uTargets)
    {
        uLeft = uTargets;
        bed.onFailure = [this](const CSipPacket&, JxResult, ISipReqCtxConnectionSvc::ERetryState& reRetryState) {
            reRetryState = ISipReqCtxConnectionSvc::eNEXT_TARGET;
            return --uLeft > 0 ? resSW_SIPCORE_MUST_RETRY : resFE_FAIL;
        };
    }

    // As one that looks up names.
    void LetAPartWait()
    {
        bed.onUpdate = [this](ISipRequestContext& rReqCtx, CSipPacket& rPacket) {
            waiting = CEComPtr<ISipRequestContext>::Share(&rReqCtx);
            packet = CNewSipPacketPtr::Share(&rPacket);
            return resSW_SIPCORE_WAIT_ASYNC_RESPONSE;
        };
    }

    SSipCoreBed bed;
    unsigned uLeft = 0;
    unsigned uSends = 0;
    // Declared after the bed, so this reference goes before the bed's destructor counts the
    // request contexts that are left.
    CEComPtr<ISipRequestContext> waiting;
    CNewSipPacketPtr packet;
};

TEST_F(CSipRequestContext, ReportsTheResponsesOfARequestInOrder)
{
    EXPECT_EQ(resS_OK, bed.Send(MakePacket({})));
    bed.Respond(180);
    bed.Respond(200);
    // The connection part hears of the success with the first response, not when the transport has
    // taken the packet, and hears it once.
    EXPECT_EQ("INVITE arrived event:180 event:200 ", bed.Take());
}

TEST_F(CSipRequestContext, TriesOneTargetAfterTheOther)
{
    UseTargets(3);
    unsigned uRefusals = 2;
    bed.onSend = [&](const CSipPacket&) { return uRefusals > 0 ? (--uRefusals, resREFUSED) : resS_OK; };
    EXPECT_EQ(resS_OK, bed.Send(MakePacket({.method = "OPTIONS"})));
    bed.Respond(200);
    EXPECT_EQ("OPTIONS failed:80008406 OPTIONS failed:80008406 OPTIONS arrived event:200 ", bed.Take());

    UseTargets(3);
    // There are more refusals than targets: three tries use three of the ten, and 7 remain. Send()
    // has already succeeded by then, so the failure comes as a local 503.
    uRefusals = 10;
    EXPECT_EQ(resS_OK, bed.Send(MakePacket({.method = "OPTIONS"})));
    EXPECT_EQ("OPTIONS failed:80008406 OPTIONS failed:80008406 OPTIONS failed:80008406 event:503(local) ", bed.Take());
    EXPECT_EQ(7u, uRefusals);
}

TEST_F(CSipRequestContext, TriesTheNextTargetWhenOneKeepsSilent)
{
    UseTargets(2);
    bed.Send(MakePacket({.method = "OPTIONS"}));
    bed.Take();
    bed.Run(32000);
    const std::string log = bed.Take();
    EXPECT_NE(std::string::npos, log.find("failed:8000000a OPTIONS ")) << log;
    EXPECT_EQ(std::string::npos, log.find("event")) << log;
}

// The transport may still hold the former one, on its own thread.
TEST_F(CSipRequestContext, TriesEachTargetWithAPacketOfItsOwn)
{
    UseTargets(2);
    bed.Send(MakePacket({.method = "OPTIONS"}));
    bed.pTransactionMgr->EvTransportError(resREFUSED, bed.lastRequest->GetLocalAddr(), bed.lastRequest->GetPeerAddr(),
                                          bed.lastRequest->GetTransport());
    bed.Run();
    ASSERT_EQ(2u, bed.vecSent.size());
    // vecSent shares the packets, so a second try that changed the first packet would show here as
    // z9hG4bK2.
    EXPECT_EQ("z9hG4bK1", bed.vecSent[0]->GetHeaderList().Get(eHDR_VIA)->GetParam("branch")->View());
}

// However many targets refuse, they are tried in a loop, and the loop ends.
TEST_F(CSipRequestContext, EndsWhenAPartRetriesForEver)
{
    bed.onFailure = [](const auto&, auto, auto&) { return resSW_SIPCORE_MUST_RETRY; };
    bed.onUpdate = [](auto&, auto&) { return resFE_SIPCORE_PACKET_UPDATE_FAILED; };
    // Each try fails in the update, before anything is sent, and each failure asks for another.
    // The context has to stop by itself and answer with the result, with no event.
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, bed.Send(MakePacket({})));
    EXPECT_EQ(std::string::npos, bed.Take().find("event"));
}

TEST_F(CSipRequestContext, TellsARefusedPacketByItsResultAlone)
{
    bed.onUpdate = [](auto&, auto&) { return resFE_SIPCORE_PACKET_UPDATE_FAILED; };
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, bed.Send(MakePacket({})));
    // Nothing was sent, and Send() has told the result, so an event would tell the same failure
    // twice.
    EXPECT_EQ("failed:80028400 ", bed.Take());
}

TEST_F(CSipRequestContext, GoesElsewhereWhenAPeerIsUnavailable)
{
    struct SCase
    {
        ISipCoreConfig::EServiceUnavailableHandlingMode eMode;
        uint16_t uCode;
        const char* pszLog;
    };
    // With two targets, a 503 either counts as a failure of the first and leads to the second,
    // without an event, or is handed on as final. A 486 is handed on even in the mode in which a
    // 503 is not.
    constexpr SCase astCASES[] = {
        {ISipCoreConfig::eTRY_NEXT_TARGET, 503, "OPTIONS failed:24400 OPTIONS "},
        {ISipCoreConfig::eFINAL, 503, "OPTIONS arrived event:503 "},
        {ISipCoreConfig::eTRY_NEXT_TARGET, 486, "OPTIONS arrived event:486 "},
    };
    for (const SCase& rstCase : astCASES)
    {
        JxTech::CSipRequestContext::ms_eServiceUnavailableHandlingMode = rstCase.eMode;
        UseTargets(2);
        bed.Send(MakePacket({.method = "OPTIONS"}));
        bed.Respond(rstCase.uCode);
        EXPECT_EQ(rstCase.pszLog, bed.Take());
    }
    // The mode is static and would otherwise reach into the tests that follow.
    JxTech::CSipRequestContext::ms_eServiceUnavailableHandlingMode = ISipCoreConfig::eTRY_NEXT_TARGET;
}

TEST_F(CSipRequestContext, WaitsForAPart)
{
    LetAPartWait();

    EXPECT_EQ(resS_OK, bed.Send(MakePacket({})));
    EXPECT_EQ("", bed.Take());
    EXPECT_EQ(resS_OK, waiting->ContinueUpdatePacket(resS_OK, *packet));
    bed.Respond(200);
    EXPECT_EQ("INVITE arrived event:200 ", bed.Take());

    bed.Send(MakePacket({}));
    EXPECT_TRUE(JxFailed(waiting->ContinueUpdatePacket(resFE_FAIL, *packet)));
    // Send() has returned with success before, so this failure of the update needs an event,
    // unlike one that Send() itself can return.
    EXPECT_EQ("failed:80028400 event:503(local) ", bed.Take());

    bed.Send(MakePacket({}));
    EXPECT_EQ(resS_OK, bed.clientTransaction->CancelRequest(nullptr, nullptr));
    waiting->ContinueUpdatePacket(resS_OK, *packet);
    // The request was cancelled before it left, so it is never sent, and its owner gets a local
    // 487.
    EXPECT_EQ("event:487(local) ", bed.Take());

    bed.Send(MakePacket({}));
    bed.DropContext();
    waiting->ContinueUpdatePacket(resS_OK, *packet);
    bed.MakeContext({"CTestSvc"});
    waiting.Reset();
}

TEST_F(CSipRequestContext, KeepsWhatArrivesWhileAManagerIsBusy)
{
    std::vector<CEComPtr<ISipClientEventControl>> vecControls;
    bed.onEvent = [&](ISipRequestContext& rReqCtx, const CSipPacket&) {
        // With this hook in place CTestSvc does not clear the event, so the later responses are
        // kept until the test does.
        vecControls.emplace_back().QueryFrom(&rReqCtx);
    };
    bed.Send(MakePacket({}));
    bed.Respond(180);
    bed.Respond(183);
    bed.Respond(200);
    EXPECT_EQ("INVITE arrived event:180 ", bed.Take());
    vecControls[0]->ClearClientEvents();
    EXPECT_EQ("event:183 ", bed.Take());
    vecControls[0]->ClearClientEvents();
    EXPECT_EQ("event:200 ", bed.Take());
    vecControls[0]->ClearClientEvents();
}

// Whoever answers decides how many there are: they must not be served within one another.
TEST_F(CSipRequestContext, ServesAnyNumberOfKeptResponses)
{
    constexpr unsigned uRESPONSES = 20000;
    CEComPtr<ISipClientEventControl> control;
    unsigned uEvents = 0;
    bed.onEvent = [&](ISipRequestContext& rReqCtx, const CSipPacket&) {
        control.QueryFrom(&rReqCtx);
        if (++uEvents > 1)
        {
            // The first event is left uncleared, so that the other 19999 responses pile up. One
            // call below then starts the chain in which each event releases the next; nested, that
            // would go thousands of calls deep.
            control->ClearClientEvents();
        }
    };
    bed.Send(MakePacket({}));
    for (unsigned u = 0; u < uRESPONSES; ++u)
    {
        bed.Respond(180);
    }
    EXPECT_EQ(1u, uEvents);
    control->ClearClientEvents();
    EXPECT_EQ(uRESPONSES, uEvents);
}

TEST_F(CSipRequestContext, CancelsWhenThePeerHasGivenASignOfLife)
{
    bed.Send(MakePacket({}));
    const CSipPacketPtr invite = bed.lastRequest;
    EXPECT_EQ(resS_OK, bed.clientTransaction->CancelRequest(nullptr, nullptr));
    EXPECT_EQ("INVITE ", bed.Take());
    bed.Respond(180);
    EXPECT_EQ("arrived event:180 CANCEL ", bed.Take());
    EXPECT_EQ(resFE_FAIL, bed.clientTransaction->CancelRequest(nullptr, nullptr));

    const CHeaderList& rInvite = invite->GetHeaderList();
    const CHeaderList& rCancel = bed.lastRequest->GetHeaderList();
    // The peer finds the INVITE by the branch, so the CANCEL must not get the new one that the
    // fixture's onUpdate gives.
    EXPECT_EQ(rInvite.Get(eHDR_VIA)->GetParam("branch")->View(), rCancel.Get(eHDR_VIA)->GetParam("branch")->View());
    EXPECT_EQ(rInvite.Get(eHDR_CSEQ)->GetValue().View(), rCancel.Get(eHDR_CSEQ)->GetValue().View());
    EXPECT_EQ("CANCEL", rCancel.Get(eHDR_CSEQ)->GetSecondValue().View());
    EXPECT_TRUE(*invite->GetRequestLine()->GetRequestUri() == *bed.lastRequest->GetRequestLine()->GetRequestUri());

    bed.Respond(200);
    // Respond() answers the last request, which is now the CANCEL; the 487 has to answer the
    // INVITE.
    bed.lastRequest = invite;
    bed.Respond(487);
    EXPECT_EQ("ACK event:487 ", bed.Take());
    bed.Run(100000);
    EXPECT_EQ("", bed.Take());
}

TEST_F(CSipRequestContext, EndsACancelledRequestThatThePeerDoesNotEnd)
{
    bed.Send(MakePacket({}));
    bed.Respond(180);
    bed.clientTransaction->CancelRequest(nullptr, nullptr);
    bed.Respond(200); // To the CANCEL.
    EXPECT_EQ("INVITE arrived event:180 CANCEL ", bed.Take());
    bed.Run(31999);
    EXPECT_EQ("", bed.Take());
    // 32000 ms after the CANCEL the request ends itself with a local 408, though a 200 to the
    // CANCEL had come.
    bed.Run(1);
    EXPECT_EQ("event:408(local) ", bed.Take());
}

TEST_F(CSipRequestContext, SendsARequestAgainAfterItsFinalResponse)
{
    JxResult resProvisional = resS_OK;
    bed.onEvent = [&](ISipRequestContext& rReqCtx, const CSipPacket& rPacket) {
        CEComPtr<ISipClientEventControl> control;
        control.QueryFrom(&rReqCtx);
        CEComPtr<ISipClientTransaction> transaction;
        const uint16_t uCode = rPacket.GetStatusLine()->GetCode();
        if (uCode == 180)
        {
            resProvisional = control->ReIssueRequest(nullptr, transaction);
        }
        else if (uCode == 401)
        {
            // A successful reissue takes the place of ClearClientEvents(): the new request goes
            // through CTestSvc::SendRequest(), and its 200 is the next event.
            EXPECT_EQ(resS_OK, control->ReIssueRequest(nullptr, transaction));
            return;
        }
        control->ClearClientEvents();
    };
    bed.Send(MakePacket({}));
    bed.Respond(180);
    EXPECT_EQ(resFE_FAIL, resProvisional);
    bed.Respond(401);
    bed.Respond(200);
    EXPECT_EQ("INVITE arrived event:180 ACK event:401 INVITE arrived event:200 ", bed.Take());
}

TEST_F(CSipRequestContext, SendsOneAnswerAfterTheOther)
{
    bed.Receive(*MakePacket({}));
    auto pHeaders = std::make_unique<CHeaderList>();
    pHeaders->Insert(std::make_unique<CSipHeader>("X-K4W-Origin", CRawHeader("locally generated")));
    EXPECT_EQ(resS_OK, bed.serverControl->SendResponse(180, nullptr, std::move(pHeaders), nullptr));
    EXPECT_EQ(nullptr, bed.vecSent.back()->GetHeaderList().Get("X-K4W-Origin")); // It is no matter of the peer's.
    EXPECT_TRUE(JxSucceeded(bed.serverControl->SendResponse(200, nullptr, nullptr, nullptr))); // Waits for the 180.
    EXPECT_EQ(resFE_FAIL, bed.serverControl->SendResponse(486, nullptr, nullptr, nullptr));
    EXPECT_EQ("event:INVITE 180 arrived 200 arrived ", bed.Take());
}

TEST_F(CSipRequestContext, AnswersACancelAndTellsItsOwner)
{
    bed.Receive(*MakePacket({}));
    bed.Receive(*MakePacket({.method = "CANCEL"}));
    // The 200 is the answer to the CANCEL. The INVITE stays open until its owner answers it, here
    // with 487.
    EXPECT_EQ("event:INVITE 200 cancelled ", bed.Take());
    bed.serverControl->SendResponse(487, nullptr, nullptr, nullptr);
    EXPECT_EQ("487 arrived ", bed.Take());
    bed.Receive(*MakePacket({.method = "ACK"}));
}

// The application refuses a call and forgets about it within the event that brought it.
TEST_F(CSipRequestContext, SendsTheAnswerOfAContextThatIsGivenUpInItsEvent)
{
    bed.onEvent = [&](ISipRequestContext&, const CSipPacket&) {
        bed.serverControl->SendResponse(180, nullptr, nullptr, nullptr);
        bed.serverControl->SendResponse(486, nullptr, nullptr, nullptr);
        bed.serverControl.Reset();
        bed.DropContext();
    };
    const CNewSipPacketPtr invite = MakePacket({});
    bed.vecContexts.back()->ReceivePacket(*invite);
    EXPECT_EQ("event:INVITE 180 arrived 486 arrived ", bed.Take());
}

TEST_F(CSipRequestContext, SendsTheAnswerOfAContextThatIsGoneWhenItIsReady)
{
    LetAPartWait();
    bed.Receive(*MakePacket({}));
    EXPECT_TRUE(JxSucceeded(bed.serverControl->SendResponse(486, nullptr, nullptr, nullptr)));
    bed.serverControl.Reset();
    bed.DropContext();
    waiting->SetOwner(nullptr);
    EXPECT_EQ("event:INVITE ", bed.Take());
    // The 486 was accepted, so it is sent although context and owner have gone.
    waiting->ContinueUpdatePacket(resS_OK, *packet);
    waiting.Reset();
    EXPECT_EQ("486 arrived ", bed.Take());
}

// The part that was asked first hears that its answer, which nobody wants any more, has not left.
TEST_F(CSipRequestContext, GivesUpAnAnswerWhoseRequestIsOverWhenItIsReady)
{
    LetAPartWait();
    bed.Receive(*MakePacket({}));
    bed.serverControl->SendResponse(180, nullptr, nullptr, nullptr);
    waiting->SetOwner(nullptr);
    EXPECT_EQ("event:INVITE ", bed.Take());
    // A 180 is worth nothing once the owner has gone, unlike the final answer in the test before.
    EXPECT_TRUE(JxFailed(waiting->ContinueUpdatePacket(resS_OK, *packet)));
    waiting.Reset();
    EXPECT_EQ("failed:80028400 ", bed.Take());
}

TEST_F(CSipRequestContext, LetsAContextGoInTheEventOfAResponse)
{
    bed.onEvent = [&](ISipRequestContext&, const CSipPacket&) { bed.DropContext(); };
    bed.Send(MakePacket({.method = "OPTIONS"}));
    // The bed's own reference would keep the request context alive and spoil the count at the end.
    bed.clientTransaction.Reset();
    bed.Respond(404);
    EXPECT_EQ("OPTIONS arrived event:404 ", bed.Take());
    EXPECT_EQ(0u, CSipContext::GetCount());
    EXPECT_EQ(0u, JxTech::CSipRequestContext::GetCount());
}

// An ACK has no transaction, and nobody hears how it fares; the bed finds what it leaves behind.
TEST_F(CSipRequestContext, ForgetsAnAckThatCannotBeSent)
{
    UseTargets(2);
    bed.onSend = [](const CSipPacket&) { return resREFUSED; };
    // uLeft is 2 for the first try, which is sent and refused; the refusal lowers it to 1, so the
    // second try fails in the update. That failure lowers it to 0, and no third try is asked for.
    bed.onUpdate = [&](auto&, auto&) { return uLeft == 2 ? resS_OK : resFE_SIPCORE_PACKET_UPDATE_FAILED; };
    EXPECT_EQ(resS_OK, bed.Send(MakePacket({.method = "ACK"})));
    EXPECT_EQ("ACK failed:80008406 failed:80028400 ", bed.Take());
}

} // namespace

} // namespace JxTech
