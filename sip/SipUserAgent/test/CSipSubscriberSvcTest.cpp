/*
 * Plays the peer of a subscriber service by hand and checks what the service sends, which events
 * it raises and when. SSubscriber is the test bed and the manager of the service at once, so
 * requests, answers and events end up as words in one log, in the order in which they happen. A
 * test makes a request, feeds in an answer with Respond() or a notification with Notify(), moves
 * the time on with Run() and compares what Take() hands out. Take() also runs what is pending and
 * empties the log, so an event too many fails a test just like a missing one.
 */
#include "SipUserAgent/Subscriptions/CSipSubscriberSvc.h"

#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// The registration is the first base, so the class is registered before the bed is built and stays
// so until the bed is gone.
struct SSubscriber : CRegisteredClasses<CSipSubscriberSvc>, SUserAgentBed, ISipSubscriberMgr
{
    SSubscriber()
    {
        pContext = MakeUserAgent({"CSipSubscriberSvc"});
        Svc()->SetManager(this);
        // These 200 seconds hold where neither the request nor the answer names a time: the case
        // that asks for 0 below ends at 200000 ms.
        Svc()->AddEventType("presence", 200);
        Svc()->SetMinimumExpiration("presence", 60, true);
    }

    CEComPtr<ISipSubscriberSvc> Svc() const { return Get<ISipSubscriberSvc>(pContext); }
    // The result is that of the call itself, not of the answer. Run() lets the SUBSCRIBE go out
    // before the test looks at it. With uSec 0 the request carries no Expires header.
    JxResult Subscribe(uint32_t uSec = 100, const char* pszId = "")
    {
        const JxResult res = Svc()->Subscribe("presence", pszId, uSec, nullptr, nullptr, nullptr, nullptr, transaction);
        Run();
        return res;
    }
    JxResult Refresh(uint32_t uSec)
    {
        return Sent(Svc()->Refresh("presence", "", uSec, nullptr, nullptr, nullptr, nullptr, transaction));
    }
    JxResult Terminate() { return Sent(Svc()->Terminate("presence", "", nullptr, nullptr, nullptr, transaction)); }
    JxResult Fetch() { return Sent(Svc()->Fetch("presence", "", nullptr, nullptr, nullptr, nullptr, transaction)); }
    // The request is made while the argument is evaluated, so it is already there when Run() moves
    // it on. The result passes through unchanged.
    JxResult Sent(JxResult res)
    {
        Run();
        return res;
    }
    // event has to be a whole header line with its line end, or empty for no Event header at all,
    // while state is a bare value. An empty state leaves its header out. The returned log reaches
    // back to the last Take(), so it may begin with an earlier SUBSCRIBE.
    std::string Notify(const std::string& state, const std::string& event = "Event: presence\r\n")
    {
        Receive(*MakeRequest("NOTIFY", event + (state.empty() ? "" : "Subscription-State: " + state + "\r\n") +
                                           "Contact: <sip:peer@10.0.0.1>\r\n"));
        return Take();
    }
    ISipUserAgentSvc::EState GetDialogState() const { return Get<ISipUserAgentSvc>(pContext)->GetState(); }

    void EvProgress(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                    const CSipPacket& r) override
    {
        Response("progress", rControl, r);
    }
    void EvSuccess(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                   const CSipPacket& r) override
    {
        Response("success", rControl, r);
    }
    void EvFailure(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                   const CSipPacket& r) override
    {
        Response("failure", rControl, r);
    }
    // The new request goes out from inside the event. The service has raised Expires to uSec by
    // itself, so nothing is passed here, and the client events are not cleared because the request
    // goes on.
    void EvIntervalTooSmall(ISipSubscriberSvc&, ISipClientEventControl& rControl, uint32_t uSec, const CString&,
                            const CString&, const CSipPacket&) override
    {
        log << "toosmall:" << uSec << ' ';
        EXPECT_EQ(resS_OK, rControl.ReIssueRequest(nullptr, transaction));
    }
    // The id follows the word without a gap, so a subscription with an empty id reads just
    // "notified". The 200 after it in the log is the answer sent here.
    void EvNotified(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString& rstrId,
                    const CSipPacket&) override
    {
        log << "notified" << rstrId.CStr() << ' ';
        rControl.SendResponse(uAnswer, nullptr, nullptr, nullptr);
    }
    void EvTerminated(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                      const CSipPacket&) override
    {
        log << "terminated ";
        rControl.SendResponse(uAnswer, nullptr, nullptr, nullptr);
    }
    // There is no control to answer with: the service has already refused the request, which is
    // why the code stands before "invalid" in the log. The stream goes back to decimal because
    // later numbers share it.
    void EvInvalidNotify(ISipSubscriberSvc&, void*, const CSipPacket&, JxResult res) override
    {
        log << "invalid:" << std::hex << res << std::dec << ' ';
    }
    void EvExpiring(ISipSubscriberSvc&, const CString&, const CString&) override { log << "expiring "; }
    // With bGivesUp the context is dropped while the service is still in the call that raised this
    // event, so the service has to get by without it afterwards.
    void EvExpired(ISipSubscriberSvc&, const CString&, const CString&) override
    {
        log << "expired ";
        if (bGivesUp)
        {
            DropContext();
        }
    }
    void Response(const char* pszEvent, ISipClientEventControl& rControl, const CSipPacket&)
    {
        log << pszEvent << ' ';
        rControl.ClearClientEvents();
    }

    ISipContext* pContext;
    CEComPtr<ISipClientTransaction> transaction;
    uint16_t uAnswer = 200;
    bool bGivesUp = false;
};

TEST(SipSubscriber, WarnsBeforeTheEndThatThePeerGrants)
{
    struct SCase
    {
        uint32_t uAsked;
        const char* pszGranted;
        uint64_t uExpiringMs;
        uint64_t uExpiredMs;
    };
    // The end is the granted time, capped by the one asked for; a grant that is missing or 0
    // counts as the time asked for. The warning comes 60 s earlier, as in 200 - 60 = 140 s. If the
    // answer names a usable time, the warning takes no more than half of what is left: 100 s warn
    // at 50 s, but at 40 s where the answer names none.
    constexpr SCase astCASES[] = {
        {300, "Expires: 200\r\n", 140000, 200000},
        {300, "Expires: 100\r\n", 50000, 100000}, // At most half of it.
        {100, "Expires: 900\r\n", 50000, 100000},
        {100, "", 40000, 100000}, // Not more than was asked for.
        {0, "", 140000, 200000},
        {100, "Expires: 0\r\n", 40000, 100000},
    };
    for (const SCase& rst : astCASES)
    {
        SSubscriber bed;
        EXPECT_EQ(resS_OK, bed.Subscribe(rst.uAsked));
        EXPECT_EQ("presence", bed.GetHeader(*bed.lastRequest, eHDR_EVENT));
        EXPECT_EQ(rst.uAsked == 0 ? "" : std::to_string(rst.uAsked), bed.GetHeader(*bed.lastRequest, eHDR_EXPIRES));
        EXPECT_EQ("<sip:me@10.0.0.1>", bed.GetHeader(*bed.lastRequest, eHDR_CONTACT));
        bed.Respond(200, rst.pszGranted);
        EXPECT_EQ("SUBSCRIBE success ", bed.Take());
        // Stopping 1 ms short pins the time exactly: nothing at 139999 ms, the warning at 140000
        // ms.
        bed.Run(rst.uExpiringMs - 1);
        EXPECT_EQ("", bed.Take());
        bed.Run(1);
        EXPECT_EQ("expiring ", bed.Take());
        bed.Run(rst.uExpiredMs - rst.uExpiringMs - 1);
        EXPECT_EQ("", bed.Take());
        EXPECT_EQ(ISipUserAgentSvc::eESTABLISHED, bed.GetDialogState());
        // The context goes away with the next event, so the state of the dialog has to be read
        // before.
        bed.bGivesUp = true;
        bed.Run(1);
        EXPECT_EQ("expired ", bed.Take());
    }
}

TEST(SipSubscriber, IsNotifiedUntilEitherSideEndsIt)
{
    SSubscriber bed;
    EXPECT_EQ(resS_OK, bed.Subscribe());
    EXPECT_EQ("SUBSCRIBE notified 200 ", bed.Notify("active")); // It may overtake the answer.
    // The same event and id cannot be subscribed twice, while the refresh below fails for another
    // reason: the first SUBSCRIBE has no answer yet. After the 202 it is accepted.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.Subscribe());
    EXPECT_EQ(resFE_FAIL, bed.Refresh(100));
    bed.Respond(202);
    EXPECT_EQ("success ", bed.Take());
    EXPECT_EQ(resS_OK, bed.Refresh(150));
    EXPECT_EQ("150", bed.GetHeader(*bed.lastRequest, eHDR_EXPIRES));
    bed.Respond(500); // What was granted before still holds.
    EXPECT_EQ("SUBSCRIBE failure notified 200 ", bed.Notify("pending;expires=500"));

    EXPECT_EQ("terminated 200 ", bed.Notify("terminated;reason=noresource"));
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());
    // Not resFE_FAIL as above, since there is no subscription left to refresh.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.Refresh(100));

    // The same one again, which this side ends.
    EXPECT_EQ(resS_OK, bed.Subscribe());
    bed.Respond(200);
    EXPECT_EQ("SUBSCRIBE success notified 200 ", bed.Notify("active"));
    EXPECT_EQ(resS_OK, bed.Terminate());
    EXPECT_EQ("0", bed.GetHeader(*bed.lastRequest, eHDR_EXPIRES));
    // A time granted in the answer to the ending request does not revive the subscription. An
    // active NOTIFY now gets 481 without an event, but the terminated one is still told and ends
    // the dialog.
    bed.Respond(200, "Expires: 100\r\n");
    EXPECT_EQ("SUBSCRIBE success 481 ", bed.Notify("active"));
    EXPECT_EQ("terminated 200 ", bed.Notify("terminated"));
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());
    // Far beyond the 100 s asked for, so a timer left over from either subscription would show up
    // here.
    bed.Run(1000000);
    EXPECT_EQ("", bed.Take());

    EXPECT_EQ(resS_OK, bed.Subscribe());
    EXPECT_EQ("SUBSCRIBE notified 200 ", bed.Notify("active"));
}

TEST(SipSubscriber, WaitsOnlyAWhileForTheAnswerToAFetch)
{
    SSubscriber bed;
    EXPECT_EQ(resS_OK, bed.Fetch());
    bed.Respond(200);
    EXPECT_EQ("SUBSCRIBE success ", bed.Take());
    // The wait ends after exactly 32000 ms, and the dialog goes with it. A refused fetch, as
    // below, ends at once.
    bed.Run(31999);
    EXPECT_EQ("", bed.Take());
    bed.Run(1);
    EXPECT_EQ("expired ", bed.Take());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());

    EXPECT_EQ(resS_OK, bed.Fetch());
    bed.Respond(404);
    EXPECT_EQ("SUBSCRIBE failure ", bed.Take());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());

    // The list is global and is put back by hand. Nothing in between may leave the test early, as
    // an ASSERT would, or later tests would run without interfaces.
    auto* const pInterfaces = std::exchange(g_pSipNetworkInterfaceList, nullptr);
    EXPECT_EQ(resFE_FAIL, bed.Fetch());
    g_pSipNetworkInterfaceList = pInterfaces;
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());
}

TEST(SipSubscriber, AsksForTheMinimumThatThePeerWants)
{
    SSubscriber bed;
    EXPECT_EQ(resS_OK, bed.Subscribe(100));
    bed.Respond(423, "Min-Expires: 180\r\n");
    EXPECT_EQ("SUBSCRIBE toosmall:180 SUBSCRIBE ", bed.Take());
    EXPECT_EQ("180", bed.GetHeader(*bed.lastRequest, eHDR_EXPIRES));
    bed.Respond(200, "Expires: 180\r\n");
    EXPECT_EQ("success notified 200 ", bed.Notify("active"));

    // In a subscription that lasts, too. Who wants no more than was asked for would be asked for ever.
    for (const char* pszMinimum : {"Min-Expires: 190\r\n", "Min-Expires: x\r\n", ""})
    {
        EXPECT_EQ(resS_OK, bed.Refresh(190));
        // 190 is not more than the 190 asked for, x is no number and the last case names no
        // minimum. So there is nothing better to ask for, and the 423 becomes a plain failure that
        // leaves the subscription alive.
        bed.Respond(423, pszMinimum);
        EXPECT_EQ("SUBSCRIBE failure ", bed.Take());
    }
    EXPECT_EQ("notified 200 ", bed.Notify("active"));
}

TEST(SipSubscriber, EndsEarlierWhenANotifySaysSo)
{
    SSubscriber bed;
    EXPECT_EQ(resS_OK, bed.Subscribe(50));
    bed.Respond(200);
    EXPECT_EQ("SUBSCRIBE success notified 200 ", bed.Notify("active;expires=900"));
    EXPECT_EQ("notified 200 ", bed.Notify("active;expires=20"));
    // The 20 s of the last NOTIFY replace the 50 s that were asked for. No warning comes before
    // this end.
    bed.Run(20000);
    EXPECT_EQ("expired ", bed.Take());
}

TEST(SipSubscriber, RefusesNotificationsThatItHasNotAskedFor)
{
    struct SCase
    {
        const char* pszEvent;
        const char* pszState;
        const char* pszExpected;
    };
    // A missing or foreign event gets 489, an unknown id 481 and a missing state 400. The name of
    // the event is compared without regard to case, so the fourth case fails for its state alone.
    constexpr SCase astCASES[] = {
        {"", "active", "489 invalid:80030405 "},
        {"Event: dialog\r\n", "active", "489 invalid:80030405 "},
        {"Event: presence;id=7\r\n", "active", "481 invalid:80030404 "},
        {"Event: Presence\r\n", "", "400 invalid:80030407 "},
        {"Event: Presence\r\n", "active", "notified 200 "},
    };
    SSubscriber bed;
    EXPECT_EQ(resS_OK, bed.Subscribe());
    bed.Respond(200);
    bed.Take();
    for (const SCase& rst : astCASES)
    {
        // Notify() takes the state first, the other way round from SCase.
        EXPECT_EQ(rst.pszExpected, bed.Notify(rst.pszState, rst.pszEvent));
    }
    // Nothing is sent for this: the next log begins with the 481, not with a SUBSCRIBE.
    EXPECT_EQ(resS_OK, bed.Svc()->AbortSubscription("presence", ""));
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());
    EXPECT_EQ("481 invalid:80030406 ", bed.Notify("active"));
    EXPECT_EQ(resFE_INVALID_STATE, bed.Svc()->AbortSubscription("presence", ""));
}

TEST(SipSubscriber, TellsNothingAfterTheEndOfItsContext)
{
    SSubscriber bed;
    EXPECT_EQ(resS_OK, bed.Subscribe());
    // The SUBSCRIBE is still unanswered here. Neither its late 200 nor the 1000 s after it may
    // raise an event.
    bed.pContext->Clear();
    bed.Respond(200);
    bed.Run(1000000);
    EXPECT_EQ("SUBSCRIBE ", bed.Take());
}

} // namespace

} // namespace JxTech
