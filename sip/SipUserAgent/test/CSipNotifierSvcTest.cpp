/*
 * Exercises the notifier service by feeding it SUBSCRIBE requests and comparing a text log of what
 * happens with the text expected. The fixture is also the service's manager: its callbacks write
 * each event to the bed's log and then answer the SUBSCRIBE, or end the events of a NOTIFY. Status
 * codes and methods of sent packets land in the same log, so each comparison checks the order too.
 * Take hands over what was logged since it was last called, so a step that isn't taken shows up in
 * the next comparison.
 */
#include "SipUserAgent/Subscriptions/CSipNotifierSvc.h"

#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// CRegisteredClasses stands first among the bases, so it is constructed before the bed and
// destroyed after it.
struct SNotifier : CRegisteredClasses<CSipNotifierSvc>, SUserAgentBed, ISipNotifierMgr
{
    SNotifier()
    {
        pContext = MakeUserAgent({"CSipNotifierSvc"});
        Svc()->SetManager(this);
        // The number is the lifetime in seconds for a SUBSCRIBE without an Expires header:
        // presence then reports subscribed:200.
        Svc()->AddEvent("presence", 200);
        Svc()->AddEvent("dialog", 100);
        // A presence subscription of 59 seconds is refused with 423 and one of 60 is accepted.
        // Expires: 0 is not measured against this, as it asks for no lasting subscription.
        Svc()->SetMinimumExpiration("presence", 60);
    }

    CEComPtr<ISipNotifierSvc> Svc() const { return Get<ISipNotifierSvc>(pContext); }
    // The Contact line is put right behind the headers, so each header line passed in must end
    // with CRLF.
    std::string Subscribe(const std::string& headers)
    {
        Receive(*MakeRequest("SUBSCRIBE", headers + "Contact: <sip:peer@10.0.0.1>\r\n"));
        return Take();
    }
    JxResult Notify(uint32_t uSec = 0)
    {
        const JxResult res = Svc()->Notify("presence", "", ISipNotifierSvc::eACTIVE, uSec, nullptr, nullptr, nullptr,
                                           nullptr, transaction);
        Run();
        return res;
    }
    JxResult Terminate(ISipNotifierSvc::ETerminationReason eReason = ISipNotifierSvc::eNO_REASON,
                       uint32_t uRetryAfterSec = 0)
    {
        const JxResult res =
            Svc()->Terminate("presence", "", eReason, uRetryAfterSec, nullptr, nullptr, nullptr, nullptr, transaction);
        Run();
        return res;
    }
    ISipUserAgentSvc::EState GetDialogState() const { return Get<ISipUserAgentSvc>(pContext)->GetState(); }

    void EvSubscribed(ISipNotifierSvc&, ISipServerEventControl& rControl, const CString&, const CString&, uint32_t uSec,
                      const CSipPacket&) override
    {
        Request("subscribed:" + std::to_string(uSec), rControl);
    }
    void EvFetched(ISipNotifierSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                   const CSipPacket&) override
    {
        Request("fetched", rControl);
    }
    void EvRefreshed(ISipNotifierSvc&, ISipServerEventControl& rControl, const CString&, const CString&, uint32_t uSec,
                     const CSipPacket&) override
    {
        Request("refreshed:" + std::to_string(uSec), rControl);
    }
    void EvUnsubscribed(ISipNotifierSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                        const CSipPacket&) override
    {
        Request("unsubscribed", rControl);
    }
    void EvInvalidSubscribe(ISipNotifierSvc&, void*, const CSipPacket&, JxResult res) override
    {
        log << "invalid:" << std::hex << res << std::dec << ' ';
    }
    void EvNotifyProgress(ISipNotifierSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                          const CSipPacket&) override
    {
        Response("progress", rControl);
    }
    void EvNotifySuccess(ISipNotifierSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                         const CSipPacket&) override
    {
        Response("success", rControl);
    }
    void EvNotifyFailure(ISipNotifierSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                         const CSipPacket&) override
    {
        Response("failure", rControl);
    }
    void EvExpired(ISipNotifierSvc&, const CString& rstrEvent, const CString&) override
    {
        log << "expired:" << rstrEvent.CStr() << ' ';
    }
    // The event is logged before the response is sent, which is why the log reads "fetched 603"
    // and not the other way round.
    void Request(const std::string& event, ISipServerEventControl& rControl)
    {
        log << event << ' ';
        rControl.SendResponse(uAnswer, nullptr, nullptr, nullptr);
    }
    void Response(const char* pszEvent, ISipClientEventControl& rControl)
    {
        log << pszEvent << ' ';
        rControl.ClearClientEvents();
    }

    ISipContext* pContext;
    CEComPtr<ISipClientTransaction> transaction;
    // Status code for each SUBSCRIBE that reaches a callback. Those that the service refuses by
    // itself do not use it.
    uint16_t uAnswer = 200;
};

TEST(SipNotifier, RefusesWhatCannotBeSubscribedTo)
{
    struct SCase
    {
        const char* pszHeaders;
        const char* pszExpected;
    };
    // The first three are refused by the service, so the status code comes before the invalid
    // event and the 603 plays no part. The last three reach the manager, whose event comes before
    // its 603.
    constexpr SCase astCASES[] = {
        {"", "489 invalid:80030405 "}, // It has once ended the process.
        {"Event: winfo\r\n", "489 invalid:80030405 "},
        {"Event: presence\r\nExpires: 59\r\n", "423 invalid:80030408 "},
        {"Event: presence\r\nExpires: 0\r\n", "fetched 603 "},
        {"Event: presence\r\n", "subscribed:200 603 "},
        {"Event: presence\r\nExpires: 60\r\n", "subscribed:60 603 "},
    };
    SNotifier bed;
    bed.uAnswer = 603;
    for (const SCase& rst : astCASES)
    {
        EXPECT_EQ(rst.pszExpected, bed.Subscribe(rst.pszHeaders)) << rst.pszHeaders;
    }
    // The 489 lists the events that can be subscribed to, dialog first although it was added
    // second.
    bed.Subscribe("");
    EXPECT_NE(std::string::npos, bed.Print(*bed.vecSent.back()).find("Allow-Events: dialog, presence\r\n"));
    bed.Subscribe("Event: presence\r\nExpires: 1\r\n");
    EXPECT_EQ("60", bed.GetHeader(*bed.vecSent.back(), eHDR_MIN_EXPIRES));
    // Neither the refusals by the service nor the 603 of the manager may leave a subscription or a
    // dialog behind.
    EXPECT_TRUE(bed.Svc()->GetSubscriptions().empty());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());
}

TEST(SipNotifier, NotifiesASubscriberUntilTheEnd)
{
    SNotifier bed;
    EXPECT_EQ("subscribed:100 200 ", bed.Subscribe("Event: presence\r\nExpires: 100\r\n"));
    EXPECT_EQ("100", bed.GetHeader(*bed.vecSent.back(), eHDR_EXPIRES));
    EXPECT_EQ("<sip:me@10.0.0.1>", bed.GetHeader(*bed.vecSent.back(), eHDR_CONTACT));
    EXPECT_EQ(ISipUserAgentSvc::eESTABLISHED, bed.GetDialogState());

    // The subscriber was granted 100 seconds. A NOTIFY may shorten that to 50 but not stretch it
    // to 101.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.Notify(101));
    EXPECT_EQ(resS_OK, bed.Notify(50));
    EXPECT_EQ("active;expires=50", bed.GetHeader(*bed.lastRequest, eHDR_SUBSCRIPTION_STATE));
    EXPECT_EQ(resFE_FAIL, bed.Notify(50)); // One at a time.
    bed.Respond(200);
    EXPECT_EQ("NOTIFY success ", bed.Take());

    // A refresh without Expires gets the default of 200 seconds, counted from now. The clock then
    // stops 1 ms short of 200000 ms to show that neither the 100 nor the 50 seconds from before
    // still count.
    EXPECT_EQ("refreshed:200 200 ", bed.Subscribe("Event: presence\r\n"));
    bed.Run(199999);
    EXPECT_EQ("", bed.Take());
    bed.Run(1);
    EXPECT_EQ("expired:presence ", bed.Take());
    // After expiry the subscription can be neither notified nor refreshed, but Terminate is still
    // accepted: the final NOTIFY is left to the application, and the dialog is gone once that is
    // answered.
    EXPECT_EQ(resFE_INVALID_STATE, bed.Notify());
    EXPECT_EQ("481 invalid:80030406 ", bed.Subscribe("Event: presence\r\n"));

    EXPECT_EQ(resS_OK, bed.Terminate(ISipNotifierSvc::eTIMEOUT, 7));
    EXPECT_EQ("terminated;reason=timeout;retry-after=7", bed.GetHeader(*bed.lastRequest, eHDR_SUBSCRIPTION_STATE));
    bed.Respond(200);
    EXPECT_EQ("NOTIFY success ", bed.Take());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());
}

TEST(SipNotifier, TellsTheStateOnceMoreToWhoUnsubscribesOrOnlyAsks)
{
    for (const bool bSubscribed : {true, false})
    {
        SNotifier bed;
        if (bSubscribed)
        {
            bed.Subscribe("Event: presence\r\n");
            EXPECT_EQ(resS_OK, bed.Notify(60)); // Its answer comes after the end, and changes nothing.
            bed.Take();
        }
        const CSipPacketPtr notify = bed.lastRequest;
        EXPECT_EQ(bSubscribed ? "unsubscribed 200 " : "fetched 200 ",
                  bed.Subscribe("Event: presence\r\nExpires: 0\r\n"));
        if (bSubscribed)
        {
            // This answers the NOTIFY sent before the unsubscription. Its "NOTIFY" was taken from
            // the log earlier, so only "success" remains.
            bed.Respond(200);
            EXPECT_EQ("success ", bed.Take());
        }
        // The subscription is no longer listed, yet one Terminate is accepted, to send the state a
        // last time.
        EXPECT_TRUE(bed.Svc()->GetSubscriptions().empty());
        EXPECT_EQ(resS_OK, bed.Terminate());
        EXPECT_EQ("terminated", bed.GetHeader(*bed.lastRequest, eHDR_SUBSCRIPTION_STATE));
        bed.Respond(200);
        bed.Run(1000000);
        EXPECT_EQ("NOTIFY success ", bed.Take());
        EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, bed.GetDialogState());
    }
}

TEST(SipNotifier, LastNotificationOutlivesItsContext)
{
    SNotifier bed;
    bed.Subscribe("Event: presence\r\n");
    EXPECT_EQ(resS_OK, bed.Terminate());
    bed.DropContext();
    EXPECT_EQ("NOTIFY ", bed.Take());
    // Unanswered, the NOTIFY is sent again after 500 ms although its context has been dropped.
    bed.Run(500);
    EXPECT_EQ("NOTIFY ", bed.Take());
    // The 200 stops the repetitions. No "success" is logged, as the manager hears nothing more
    // after the context is dropped.
    bed.Receive(*CNewSipPacketPtr::Make(*bed.lastRequest, 200, "", CSipPacket::eDONT_COPY_RECORD_ROUTE));
    bed.Run(1000000);
    EXPECT_EQ("", bed.Take());
}

} // namespace

} // namespace JxTech
