/*
 * Subscribes to a message summary and feeds the service with notifications, good and bad. SMailbox
 * is the bed and the service's manager in one: Subscribe and Notify each drive one exchange and
 * return the words logged during it, both those of the bed and those of the events. The dialog
 * lives on between the calls, so the order of the steps in a test is part of what it checks.
 */
#include "SipUserAgent/Subscriptions/CSipMwiSvc.h"

#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// The service is registered through the first base class, before the bed comes into being, and the
// constructor can hand out this as manager because the bases are complete by then.
struct SMailbox : CRegisteredClasses<CSipMwiSvc>, SUserAgentBed, ISipMwiMgr
{
    SMailbox()
    {
        pContext = MakeUserAgent({"CSipMwiSvc"});
        Svc()->SetManager(this);
    }

    CEComPtr<ISipMwiSvc> Svc() const { return Get<ISipMwiSvc>(pContext); }
    std::string Subscribe(uint16_t uAnswer)
    {
        EXPECT_EQ(resS_OK, Svc()->Subscribe(0, nullptr, nullptr, transaction));
        Run();
        Respond(uAnswer);
        return Take();
    }
    std::string Notify(const std::string& headers, const std::string& body)
    {
        Receive(*MakeRequest("NOTIFY", "Event: message-summary\r\n" + headers, body));
        return Take();
    }

    void EvNotified(ISipMwiSvc&, ISipServerEventControl& rControl, const CSipPacket&,
                    std::unique_ptr<CMessageSummary> p) override
    {
        Told("notified", rControl, p.get());
    }
    void EvTerminated(ISipMwiSvc&, ISipServerEventControl& rControl, const CSipPacket&,
                      std::unique_ptr<CMessageSummary> p) override
    {
        Told("terminated", rControl, p.get());
    }
    // Has no control to answer with: the service has sent its 400 or 415 by itself, and that code
    // stands before invalid in the log.
    void EvInvalidNotify(ISipMwiSvc&, void*, const CSipPacket&, JxResult res) override
    {
        log << "invalid:" << std::hex << res << std::dec << ' ';
    }
    void EvProgress(ISipMwiSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("progress ", rControl);
    }
    void EvSuccess(ISipMwiSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("success ", rControl);
    }
    void EvFailure(ISipMwiSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        Response("failure ", rControl);
    }
    void EvIntervalTooSmall(ISipMwiSvc&, ISipClientEventControl& rControl, uint32_t, const CSipPacket&) override
    {
        Response("toosmall ", rControl);
    }
    void EvExpiring(ISipMwiSvc&) override { log << "expiring "; }
    void EvExpired(ISipMwiSvc&) override { log << "expired "; }
    // A null summary is logged without a suffix, which tells "no body" from "no messages waiting".
    // Without the 200 sent here the notification would stay unanswered.
    void Told(const char* pszEvent, ISipServerEventControl& rControl, const CMessageSummary* pSummary)
    {
        log << pszEvent << (pSummary == nullptr ? "" : pSummary->AreMessagesWaiting() ? ":yes" : ":no") << ' ';
        rControl.SendResponse(200, nullptr, nullptr, nullptr);
    }
    void Response(const char* pszEvent, ISipClientEventControl& rControl)
    {
        log << pszEvent;
        rControl.ClearClientEvents();
    }

    ISipContext* pContext;
    CEComPtr<ISipClientTransaction> transaction;
};

// A pending subscription may notify without a body, an active one may not. A missing Content-Type
// is accepted, while a wrong or unreadable one gives 415 and an unusable body 400. The bad rows
// must leave the subscription alive for those after them, and the terminated row has to be last
// because it ends it.
TEST(SipMwi, HandsOverSummariesAndRefusesOtherBodies)
{
    const std::string type = "Content-Type: application/simple-message-summary\r\n";
    const std::string yes = "Messages-Waiting: yes\r\nVoice-Message: 2/8 (0/2)\r\n";
    const struct
    {
        std::string headers;
        std::string body;
        const char* pszExpected;
    } astCASES[] = {
        {type + "Subscription-State: Active\r\n", yes, "notified:yes 200 "},
        {"Subscription-State: active\r\n", "Messages-Waiting: no\r\n", "notified:no 200 "},
        {"Subscription-State: pending\r\n", "", "notified 200 "},
        {"Subscription-State: active\r\n", "", "400 invalid:80030409 "},
        {type + "Subscription-State: active\r\n", "hello", "400 invalid:80030409 "},
        {"Content-Type: text/plain\r\nSubscription-State: active\r\n", yes, "415 invalid:80030409 "},
        {"Content-Type: ;;\r\nSubscription-State: active\r\n", yes, "415 invalid:80030409 "},
        {"Subscription-State: ;\r\n", yes, "400 invalid:80000002 "},
        {type + "Subscription-State: terminated\r\n", yes, "terminated:yes 200 "},
    };
    SMailbox bed;
    EXPECT_EQ("SUBSCRIBE success ", bed.Subscribe(200));
    EXPECT_EQ("application/simple-message-summary", bed.GetHeader(*bed.lastRequest, eHDR_ACCEPT));
    for (const auto& rst : astCASES)
    {
        EXPECT_EQ(rst.pszExpected, bed.Notify(rst.headers, rst.body)) << rst.headers << rst.body;
    }
}

// A tag in To shows whether a SUBSCRIBE belongs to the dialog. After the first 200 the next two
// carry it, and the 500 does not end the dialog. The 481 does, so the SUBSCRIBE after it starts
// afresh without a tag.
TEST(SipMwi, SubscribesAgainWhateverHasHappenedBefore)
{
    SMailbox bed;
    EXPECT_EQ("SUBSCRIBE failure ", bed.Subscribe(500));
    EXPECT_EQ("SUBSCRIBE success ", bed.Subscribe(200));
    const auto isInDialog = [&] { return bed.lastRequest->GetHeaderList().Get(eHDR_TO)->GetParam("tag") != nullptr; };
    EXPECT_FALSE(isInDialog());
    EXPECT_EQ("SUBSCRIBE failure ", bed.Subscribe(500));
    EXPECT_TRUE(isInDialog());
    EXPECT_EQ("SUBSCRIBE failure ", bed.Subscribe(481)); // Still a refresh. The server knows it no more.
    EXPECT_TRUE(isInDialog());
    EXPECT_EQ("SUBSCRIBE success ", bed.Subscribe(200));
    EXPECT_FALSE(isInDialog());

    // One that could not be sent.
    EXPECT_EQ(resS_OK, bed.Svc()->Unsubscribe(nullptr, nullptr, bed.transaction));
    bed.Run();
    bed.Respond(200);
    EXPECT_EQ("SUBSCRIBE success terminated 200 ", bed.Notify("Subscription-State: terminated\r\n", ""));
    // Without network interfaces Subscribe fails at once and must leave no dialog behind. The list
    // is global, so it is put back before the last Subscribe, which needs it, and before other
    // tests run.
    auto* const pInterfaces = std::exchange(g_pSipNetworkInterfaceList, nullptr);
    EXPECT_EQ(resFE_FAIL, bed.Svc()->Subscribe(0, nullptr, nullptr, bed.transaction));
    g_pSipNetworkInterfaceList = pInterfaces;
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.Get<ISipUserAgentSvc>(bed.pContext)->GetState());
    EXPECT_EQ("SUBSCRIBE success ", bed.Subscribe(200));
}

} // namespace

} // namespace JxTech
