/*
 * Checks how the session timer service settles the interval of a session and who refreshes it, and
 * when it then tells the application to refresh or to hang up. STimedSession puts the service into
 * a context together with a session and acts as its manager. An INVITE or its answer fixes the
 * interval, and Wait() then moves the clock and returns the events with their time in seconds. The
 * service has to be enabled for our side to ask for a timer, but a caller can bring one without
 * that.
 */
#include "SipUserAgent/Sessions/CSipSessionTimerSvc.h"

#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// A context whose session is refreshed; its events come with the seconds since the last step.
struct STimedSession : ISipSessionTimerMgr
{
    STimedSession()
    {
        timer->SetManager(this);
        session->SetManager(&sessionMgr);
    }

    void EvRequestIntervalTooSmall(ISipSessionTimerSvc&, void*, const CSipPacket&) override { bed.log << "refused "; }
    void EvIntervalTooSmall(ISipSessionTimerSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        // Logged before the request is issued again, so "again" stands ahead of the new INVITE.
        bed.log << "again ";
        EXPECT_EQ(resS_OK, rControl.ReIssueRequest(nullptr, transaction));
    }
    void EvRefreshNeeded(ISipSessionTimerSvc&) override { Log("refresh"); }
    void EvSessionExpiring(ISipSessionTimerSvc&) override { Log("expiring"); }

    // Whole seconds since the end of the last Invite(), with fractions cut off.
    void Log(const char* pszEvent) { bed.log << pszEvent << '@' << (bed.thread.GetNowMs() - uStartMs) / 1000 << ' '; }
    void Invite()
    {
        EXPECT_EQ(resS_OK, session->Invite(nullptr, nullptr, nullptr, transaction));
        bed.Run();
        uStartMs = bed.thread.GetNowMs();
    }
    // What happens in the next seconds.
    std::string Wait(unsigned uSeconds)
    {
        // Throws away what was logged before, so that the result holds just the events of this
        // span.
        bed.Take();
        bed.Run(uSeconds * 1000);
        return bed.Take();
    }
    std::string GetSent(ESipHeaderType eType) const { return SUserAgentBed::GetHeader(*bed.vecSent.back(), eType); }

    // The order of the members matters: the class is registered before a context asks for it by
    // name, and the services are fetched from a context that already exists.
    CRegisteredClasses<CSipSessionTimerSvc> classes;
    SUserAgentBed bed;
    ISipContext* pContext = bed.MakeUserAgent({"CSipSessionTimerSvc", "CSipSessionSvc"});
    CEComPtr<ISipSessionTimerSvc> timer = bed.Get<ISipSessionTimerSvc>(pContext);
    CEComPtr<ISipSessionSvc> session = bed.Get<ISipSessionSvc>(pContext);
    STestSessionMgr sessionMgr{bed};
    CEComPtr<ISipClientTransaction> transaction;
    uint64_t uStartMs = 0;
};

TEST(SipSessionTimer, AgreesWithTheCaller)
{
    struct SCase
    {
        const char* pszHeaders;
        const char* pszEvents;
        const char* pszSessionExpires;
        const char* pszMinSE;
        const char* pszRequire;
        uint32_t uOwnInterval = 0; // 0: only the caller may bring one.
    };
    // With Supported: timer, 60 is below our minimum of 90 and gets a 422 that names it. 3000
    // comes down to 2000, but no further, because of the caller's Min-SE; likewise our own 600 is
    // raised to 900. Require appears where the caller is to refresh. An unknown refresher or a
    // number too large for 32 bits counts as no interval, and the call goes on without a timer.
    constexpr SCase astCASES[] = {
        {"", "invited 200 ", "", "", ""},
        {"Supported: timer\r\nSession-Expires: 60\r\n", "422 refused ", "", "90", ""},
        {"Session-Expires: 60\r\n", "invited 200 ", "90;refresher=uas", "",
         ""}, // A proxy's wish: the caller would not understand a 422.
        {"Supported: timer\r\nSession-Expires: 600\r\n", "invited 200 ", "600;refresher=uas", "", ""},
        {"Supported: timer\r\nSession-Expires: 600;refresher=uas\r\n", "invited 200 ", "600;refresher=uas", "", ""},
        {"Supported: x, timer\r\nSession-Expires: 600;refresher=uac\r\n", "invited 200 ", "600;refresher=uac", "",
         "timer"},
        {"Supported: timer\r\nMin-SE: 2000\r\nSession-Expires: 3000\r\n", "invited 200 ", "2000;refresher=uas", "", ""},
        {"Supported: timer\r\nMin-SE: 900\r\n", "invited 200 ", "900;refresher=uas", "", "", 600},
        {"Supported: timer\r\nSession-Expires: 600;refresher=me\r\n", "invited 200 ", "", "", ""},
        {"Supported: timer\r\nSession-Expires: 99999999999\r\n", "invited 200 ", "", "", ""},
    };
    for (const SCase& rst : astCASES)
    {
        STimedSession test;
        if (rst.uOwnInterval != 0)
        {
            test.timer->EnableSessionTimer(true, true);
            test.timer->SetSessionExpires(rst.uOwnInterval);
        }
        test.sessionMgr.onEvent = [&](const std::string& event, ISipSessionSvc&, const CSipPacket&) {
            // Answers within the event. A request refused with 422 does not get here, and so its
            // log lacks "invited".
            return event == "invited" && JxSucceeded(test.sessionMgr.Answer(200));
        };
        test.bed.Receive(
            *test.bed.MakeRequest("INVITE", std::string("Contact: <sip:peer@10.0.0.1>\r\n") + rst.pszHeaders));
        EXPECT_EQ(rst.pszEvents, test.bed.Take()) << rst.pszHeaders;
        EXPECT_EQ(rst.pszSessionExpires, test.GetSent(eHDR_SESSION_EXPIRES)) << rst.pszHeaders;
        EXPECT_EQ(rst.pszMinSE, test.GetSent(eHDR_MIN_SE)) << rst.pszHeaders;
        EXPECT_EQ(rst.pszRequire, test.GetSent(eHDR_REQUIRE)) << rst.pszHeaders;
        EXPECT_EQ("timer", test.GetSent(eHDR_SUPPORTED)) << rst.pszHeaders;
        test.sessionMgr.serverControl.Reset();
    }
}

TEST(SipSessionTimer, TellsWhenToRefreshAndWhenToHangUp)
{
    struct SCase
    {
        const char* pszHeaders;
        uint32_t uRefreshThreshold;
        uint32_t uExpirationThreshold;
        bool bPeerRequired;
        const char* pszEvents;
    };
    // Without thresholds, the first refresh is due at half the interval and a second halfway
    // through the rest: 900 and 1350 of 1800. The end is announced 32 seconds ahead, or a third of
    // the interval if that is less: 1800 - 32 = 1768, but 90 - 30 = 60. There a second refresh at
    // 67 would come too late and is left out. Thresholds count back from the end: 1800 - 60 = 1740
    // and 1800 - 20 = 1780.
    constexpr SCase astCASES[] = {
        {"Session-Expires: 1800;refresher=uac\r\n", 0, 0, false, "refresh@900 refresh@1350 expiring@1768 "},
        {"Session-Expires: 1800;refresher=uas\r\n", 0, 0, false, "expiring@1768 "},
        {"Session-Expires: 90\r\n", 0, 0, false, "refresh@45 expiring@60 "},
        {"Session-Expires: 1800\r\n", 60, 20, false, "refresh@1740 expiring@1780 "},
        {"Session-Expires: 90\r\n", 95, 92, false, "refresh@45 expiring@60 "}, // Thresholds for longer intervals.
        {"", 0, 0, false, "refresh@900 refresh@1350 expiring@1768 "},          // The peer does not know it: we do all.
        {"", 0, 0, true, ""},
        {"Session-Expires: 3600;refresher=uas\r\n", 0, 0, false,
         "refresh@900 refresh@1350 expiring@1768 "}, // Too late.
        {"Session-Expires: 1800;refresher=x\r\n", 0, 0, false, "refresh@900 refresh@1350 expiring@1768 "},
    };
    for (const SCase& rst : astCASES)
    {
        STimedSession test;
        test.timer->EnableSessionTimer(true, false);
        test.timer->SetPeerSupportRequired(rst.bPeerRequired);
        test.timer->SetExpirationThresholds(rst.uRefreshThreshold, rst.uExpirationThreshold);
        test.Invite();
        EXPECT_EQ("1800", test.GetSent(eHDR_SESSION_EXPIRES));
        test.bed.Respond(200, rst.pszHeaders);
        // 4000 seconds go beyond the longest interval in the table, 3600, so a wrongly accepted
        // one would show too.
        EXPECT_EQ(rst.pszEvents, test.Wait(4000)) << rst.pszHeaders;
    }
}

TEST(SipSessionTimer, ObeysAPeerThatKeepsToLessThanOurMinimum)
{
    STimedSession test;
    test.timer->EnableSessionTimer(true, true);
    test.timer->SetMinSE(1800);
    test.Invite();
    test.bed.Respond(200, "Session-Expires: 900;refresher=uac\r\n");
    // The peer's 900 wins over our minimum of 1800: 450, then 450 + 225 = 675, and 900 - 32 = 868.
    EXPECT_EQ("refresh@450 refresh@675 expiring@868 ", test.Wait(4000));
    test.Invite();
    EXPECT_EQ("900;refresher=uac", test.GetSent(eHDR_SESSION_EXPIRES));
    // The minimum has come down with the interval. If it were still 1800, the request would ask
    // for less than its own Min-SE.
    EXPECT_EQ("900", test.GetSent(eHDR_MIN_SE));
}

TEST(SipSessionTimer, RunsOnlyWhileThereIsASessionThatUsesIt)
{
    STimedSession test;
    test.Invite();
    test.bed.Respond(200);
    EXPECT_EQ("", test.Wait(4000)) << "not in use";

    test.timer->EnableSessionTimer(true, true);
    test.Invite();
    test.bed.Respond(200);
    // 100 seconds are well before the first refresh at 900, so the BYE meets a timer that is still
    // running and has to stop it.
    test.Wait(100);
    EXPECT_EQ(resS_OK, test.session->Bye(nullptr, nullptr, nullptr, test.transaction));
    test.bed.Run();
    test.bed.Respond(200);
    EXPECT_EQ("", test.Wait(4000)) << "after the end";
}

TEST(SipSessionTimer, AsksAgainOnlyForALongerInterval)
{
    STimedSession test;
    test.timer->EnableSessionTimer(true, false);
    test.Invite();
    EXPECT_EQ("INVITE ", test.bed.Take());
    // 2000 is more than the 1800 that was asked for, so a new request with the longer interval
    // makes sense.
    test.bed.Respond(422, "Min-SE: 2000\r\n");
    EXPECT_EQ("ACK again INVITE ", test.bed.Take());
    EXPECT_EQ("2000", test.GetSent(eHDR_SESSION_EXPIRES));
    EXPECT_EQ("2000", test.GetSent(eHDR_MIN_SE));
    // The same minimum again offers nothing longer than the 2000 just sent. The refusal goes to
    // the session as a failure, which keeps a peer from causing endless repeats.
    test.bed.Respond(422, "Min-SE: 2000\r\n");
    EXPECT_EQ("ACK failure:422 ", test.bed.Take());
}

TEST(SipSessionTimer, KeepsTheShortestInterval)
{
    STimedSession test;
    // A value that is too small is not refused but raised to 90, and the warning tells the caller
    // that another value is in force.
    EXPECT_EQ(resSW_WARNING, test.timer->SetSessionExpires(30));
    EXPECT_EQ(90u, test.timer->GetSessionExpires());
    EXPECT_EQ(resSW_WARNING, test.timer->SetMinSE(10));
    EXPECT_EQ(90u, test.timer->GetMinSE());
    // The interval may not lie below the minimum, so a minimum of 100 lifts it from 90 to 100.
    EXPECT_EQ(resSW_WARNING, test.timer->SetMinSE(100));
    EXPECT_EQ(100u, test.timer->GetSessionExpires());
    // Both count back from the end, so 10 and 20 would ask for the refresh 10 seconds after the
    // session was announced as expiring.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, test.timer->SetExpirationThresholds(10, 20));
    // No session has been set up here, so there are no timers to start again.
    EXPECT_EQ(resFE_INVALID_STATE, test.timer->RestartTimers());
}

} // namespace

} // namespace JxTech
