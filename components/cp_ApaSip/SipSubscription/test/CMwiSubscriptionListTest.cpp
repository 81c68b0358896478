/*
 * Plays a notifier against a CMwiSubscriptionList and compares the requests, responses and status
 * changes with an expected text. Ask() brings the list as far as an unanswered SUBSCRIBE,
 * Subscribe() also grants it, and Notify() builds its request from the last SUBSCRIBE, so one must
 * have been sent before. Time passes where a test asks for it with Run() or TakeAfter(), which is
 * how refreshes and retries are reached. The destructor ends the list in each test and checks that
 * the end is reported exactly once.
 */
#include "SipSubscription/CMwiSubscriptionList.h"

#include "SNotifierBed.h"

namespace JxTech
{

namespace
{

struct SMwiBed : SNotifierBed, IMwiSubscriptionObserver, IMwiSubscriptionListMgr
{
    // Some tests have already called TerminateA() themselves; the second call here must not lead
    // to a second report. The long run leaves time for requests that nobody answers, and the list
    // is released only when it has told its end.
    ~SMwiBed() override
    {
        m_list->TerminateA();
        Run(100000);
        EXPECT_EQ(1u, m_uTerminations);
        m_list.Reset();
        Run();
    }

    // Stops before the answer, so that a test can grant, refuse or overtake the request. The user
    // must be known before SubscribeA() names it, and the check in between shows that making it
    // known sends nothing yet.
    void Ask()
    {
        OpenStorage({.m_pMwiSubscriptionObserver = this}, this);
        m_list->Initialize(this, g_pCoreThread, &m_storage);
        m_list->SetNetworkReadyA(true);
        m_list->UpdateUsersA({"Port1"}, true);
        EXPECT_EQ("<created <off ", Take());
        m_list->SubscribeA("Port1");
        Run();
    }
    void Subscribe()
    {
        Ask();
        Grant();
        EXPECT_EQ("<asking SUBSCRIBE <on ", Take());
    }
    // The extra headers are put behind the content type, so each must bring its own line end.
    void Notify(const std::string& state, const std::string& body = ms_waiting, const std::string& headers = "")
    {
        Receive(*MakeNotifyInDialog(state, ms_summaryType + headers, body));
    }

    void EvMwiSubscriptionStatus(const CCallInterfaceId&, const CString&, ESubStatus eStatus, const CFqdn&,
                                 const CString&, const CString&) override
    {
        log << '<' << g_apszLEASE_STATUSES[eStatus] << ' ';
    }
    void EvInvalidMwiNotify(bool bValid) override { log << (bValid ? "" : "<bad "); }
    void EvMwiSubscriptionListTerminated() override
    {
        log << "<end ";
        ++m_uTerminations;
    }

    CEComPtr<CMwiSubscriptionList> m_list = CEComPtr<CMwiSubscriptionList>::Attach(new CMwiSubscriptionList(nullptr));
    unsigned m_uTerminations = 0;
};

// testing::Test has a Run() of its own; the using declaration makes the name mean that of the bed
// in the tests.
struct CMwiSubscriptionListTest : testing::Test, SMwiBed
{
    using SMwiBed::Run;
};

TEST_F(CMwiSubscriptionListTest, SubscribesRefreshesAndUnsubscribesInOneDialog)
{
    m_config.m_strDomain = "domain.example";
    Subscribe();
    const std::string callId = Sent(eHDR_CALL_ID);
    EXPECT_EQ("SUBSCRIBE sip:10.0.0.2 SIP/2.0", FirstLine(*lastRequest));
    EXPECT_EQ("\"Ann\" <sip:100@domain.example>", Sent(eHDR_TO));
    EXPECT_EQ("message-summary 3600", Sent(eHDR_EVENT) + " " + Sent(eHDR_EXPIRES));

    // 3600 s were granted and the refresh is due 60 s before their end: 3600000 - 60000 = 3540000
    // ms.
    EXPECT_EQ("<refreshing SUBSCRIBE ", TakeAfter(3540000));
    Grant();
    m_list->UnsubscribeA("Port1");
    EXPECT_EQ("<on <leaving SUBSCRIBE ", Take());
    // The same Call-ID shows that the dialog is kept, and an Expires of 0 is what ends the
    // subscription in it.
    EXPECT_EQ(callId + " 0", Sent(eHDR_CALL_ID) + " " + Sent(eHDR_EXPIRES));
    Grant(0);
    EXPECT_EQ("<off ", Take());
    EXPECT_EQ(0u, m_list->TraceContexts());
}

// The lamp logs something for the user "100" alone, so "<lamp " proves that the parameter was cut
// off the user name.
TEST_F(CMwiSubscriptionListTest, HandsWhatItIsToldToItsOwnUser)
{
    m_provision.m_mapUsers["Port1"].m_strUserName = "100;phone-context=here";
    m_provision.m_stSettings.m_bRequiredHeaderIgnored = false;
    Subscribe();
    Notify("active");
    Notify("active", "Messages-Waiting: no\r\n");
    EXPECT_EQ("<lamp 200 <dark 200 ", Take());

    // A body that cannot be read is reported and answered with 400. An unknown Require gets its
    // 420 without a "<bad ", and Unsupported names the option.
    Notify("active", "nonsense");
    EXPECT_EQ("<bad 400 ", Take());
    Notify("active", ms_waiting, "Require: magic\r\n");
    EXPECT_EQ("420 ", Take());
    EXPECT_EQ("magic", GetHeader(*vecSent.back(), eHDR_UNSUPPORTED));
}

// The first 423 is followed by a request for 7200 s, with no status change between the two. When
// leaving, Expires must stay 0, so the same answer is a rejection there and the subscription
// counts as off.
TEST_F(CMwiSubscriptionListTest, AsksForTheServersMinimumButNotToUnsubscribe)
{
    Ask();
    Respond(423, "Min-Expires: 7200\r\n");
    EXPECT_EQ("7200", Sent(eHDR_EXPIRES));
    Grant(7200);
    EXPECT_EQ("<asking SUBSCRIBE SUBSCRIBE <on ", Take());

    m_list->UnsubscribeA("Port1");
    Run();
    Respond(423, "Min-Expires: 7200\r\n");
    EXPECT_EQ("<leaving SUBSCRIBE <rejected <off ", Take());
}

// Each minimum is one second above the last, so no request ever satisfies the next answer. The
// first SUBSCRIBE and three raised ones go out; the fourth 423 is the rejection.
TEST_F(CMwiSubscriptionListTest, ANotifierWhoseMinimumKeepsRisingIsLeft)
{
    Ask();
    for (const std::string minimum : {"7201", "7202", "7203", "7204"})
    {
        Respond(423, "Min-Expires: " + minimum + "\r\n");
    }
    EXPECT_EQ("<asking SUBSCRIBE SUBSCRIBE SUBSCRIBE SUBSCRIBE <rejected ", Take());
}

TEST_F(CMwiSubscriptionListTest, TriesAgainAfterARefusal)
{
    Ask();
    Respond(404);
    EXPECT_EQ("<asking SUBSCRIBE <rejected ", Take());
    EXPECT_EQ("<asking SUBSCRIBE ", TakeAfter(ms_uRETRY_MS));
    Respond(407, "Proxy-Authenticate: Digest realm=\"far\", nonce=\"1\"\r\n");
    // Brings the next attempt at once; after the 404 above it took the whole retry time.
    m_list->RefreshA(true);
    EXPECT_EQ("<refused <asking SUBSCRIBE ", Take());
}

// In the last column nullptr means that nothing further is checked, while "" demands that nothing
// is sent within the retry time. Without a reason the subscription stays off, just as with
// "rejected".
TEST(CMwiSubscriptionList, ComesBackAsTheNotifiersReasonSays)
{
    static constexpr char szAGAIN[] = "<asking SUBSCRIBE ";
    constexpr struct
    {
        const char* m_pszState;
        const char* m_pszAtOnce;
        const char* m_pszLater;
    } astCASES[] = {
        {"terminated;reason=deactivated", szAGAIN, nullptr},
        {"terminated;reason=timeout", szAGAIN, nullptr},
        {"terminated;reason=probation", "", szAGAIN},
        {"terminated;reason=rejected", "", ""},
        {"terminated", "", ""},
    };
    for (const auto& [pszState, pszAtOnce, pszLater] : astCASES)
    {
        SCOPED_TRACE(pszState);
        SMwiBed bed;
        bed.Subscribe();
        bed.Notify(pszState);
        EXPECT_EQ(std::string("<lamp 200 <off ") + pszAtOnce, bed.Take());
        if (pszLater != nullptr)
        {
            EXPECT_EQ(pszLater, bed.TakeAfter(bed.ms_uRETRY_MS));
        }
    }
}

// The first end is followed by a SUBSCRIBE at once, the second, right after the new grant, only
// after the retry time. The second round shows that the quick attempt is allowed again once the
// delayed one has been granted.
TEST_F(CMwiSubscriptionListTest, ANotifierThatEndsEverySubscriptionIsNotFlooded)
{
    Subscribe();
    for (int nRound = 0; nRound < 2; ++nRound)
    {
        Notify("terminated;reason=deactivated");
        Grant();
        Notify("terminated;reason=deactivated");
        EXPECT_EQ("<lamp 200 <off <asking SUBSCRIBE <on <lamp 200 <off ", Take());
        EXPECT_EQ("<asking SUBSCRIBE ", TakeAfter(ms_uRETRY_MS));
        Grant();
        Take();
    }
}

TEST_F(CMwiSubscriptionListTest, SubscribesAnewWhenItHasExpiredUnlessItHadNoLife)
{
    Subscribe();
    Notify("active;expires=30");
    Take();
    // The NOTIFY has cut the 3600 s down to 30, too short for the usual lead of a minute, so the
    // lease runs out first. The To without a tag then shows a new dialog.
    EXPECT_EQ("<off <refreshing SUBSCRIBE ", TakeAfter(30000));
    EXPECT_EQ(std::string::npos, Sent(eHDR_TO).find("tag="));
    Grant();
    Notify("active;expires=0");
    EXPECT_EQ("<on <lamp 200 <off ", Take());
    // With no life left nothing can be sent in time: the attempt ends as "<unsent " and a normal
    // one follows after the retry time.
    EXPECT_EQ("<refreshing <unsent ", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS));
    EXPECT_EQ("<asking SUBSCRIBE ", TakeAfter(ms_uRETRY_MS));
}

TEST_F(CMwiSubscriptionListTest, EndsWhenTheNotifiersEndCrossesItsOwn)
{
    Subscribe();
    m_list->TerminateA();
    // Handed straight to the dialogs, past Receive(), so that it meets a termination that has only
    // just been asked for. In spite of "deactivated" no new SUBSCRIBE may follow.
    dialogs.OnPacketReceived(*MakeNotifyInDialog("terminated;reason=deactivated", ms_summaryType, ms_waiting));
    EXPECT_TRUE(Take().ends_with("<off <deleted <end "));
}

// The NOTIFY comes before the 200 of its SUBSCRIBE. The late grant shows as "<on " but is taken
// back at once, and twice the retry time brings no new attempt.
TEST_F(CMwiSubscriptionListTest, AnEndThatOvertakesTheGrantHolds)
{
    Ask();
    Notify("terminated;reason=rejected");
    Grant();
    Run(2 * ms_uRETRY_MS);
    EXPECT_EQ("<asking SUBSCRIBE <lamp 200 <on <off ", Take());
}

// A SIP URI without a transport parameter stands for UDP, which is not offered here, so the
// Contact must say tcp.
TEST_F(CMwiSubscriptionListTest, NamesItsTransportWithoutUdp)
{
    Listen(AddInterface("10.0.0.3"), 5060, eTCP);
    m_config.m_uTransports = eTCP;
    Subscribe();
    EXPECT_EQ("\"Ann\" <sip:100@10.0.0.1;transport=tcp>", Sent(eHDR_CONTACT));
}

// Until the answer is there, only "<leaving " is told and nothing is sent. The grant then makes a
// subscription that must be given back with Expires 0 before the list may end.
TEST_F(CMwiSubscriptionListTest, UnsubscribesWhatIsGrantedAfterItsEnd)
{
    Ask();
    m_list->TerminateA();
    EXPECT_EQ("<asking SUBSCRIBE <leaving ", Take());
    Grant();
    EXPECT_EQ("0", Sent(eHDR_EXPIRES));
    Grant(0);
    EXPECT_EQ("SUBSCRIBE <off <deleted <end ", Take());
}

// The new SUBSCRIBE asks for 3600 s and none with 0 precedes it. Telling the list once more that
// the network is ready must not add a second request.
TEST_F(CMwiSubscriptionListTest, RenewsWithoutAWordToTheNotifierWhenItIsToldSo)
{
    Subscribe();
    m_list->RefreshA(false);
    m_list->SetNetworkReadyA(true);
    EXPECT_EQ("<off <asking SUBSCRIBE ", Take());
    EXPECT_EQ("3600", Sent(eHDR_EXPIRES));
}

} // namespace

} // namespace JxTech
