/*
 * Checks how the state of a watched phone number is learnt: first the parser that boils a
 * dialog-info document down to one state, then the list that subscribes to such documents and
 * hands the state to its observer. The fixture adds two entries but subscribes just one, so a
 * request or state for the other would be noticed. Ask() leaves the SUBSCRIBE unanswered,
 * Subscribe() grants it, and Notify() then speaks in the dialog of that request. As the list ends
 * asynchronously, the destructor waits for the one report of its end.
 */
#include "SipSubscription/CSubscriptionList.h"

#include "CallManager/CCallProperties.h"
#include "SNotifierBed.h"
#include "SipSubscription/CDialogInfoXmlParser.h"
#include "SipSubscription/CSubscription.h"

namespace JxTech
{

namespace
{

// Indexed with EDialogState, so the order must be that of the enumeration.
constexpr const char* apszSTATES[] = {"idle", "unanswered", "confirmed", "unknown"};
constexpr uint32_t uID = 7;

// The <local> part of each dialog has a <state> too, and it says confirmed. A parser that took it
// for the state of the dialog would fail on "trying", which must give "unanswered".
std::string Dialogs(std::initializer_list<const char*> states)
{
    std::string body = "<?xml version=\"1.0\"?>\n<dialog-info xmlns=\"urn:ietf:params:xml:ns:dialog-info\">";
    for (const char* pszState : states)
    {
        body += std::string("<dialog id=\"a\"><local><state>confirmed</state></local><state>") + pszState +
                "</state></dialog>";
    }
    return body + "</dialog-info>";
}

// The order of the dialogs does not matter: confirmed wins over early, early over terminated. No
// dialog at all is idle, but a dialog without a known state is unknown. Blanks and capitals are
// forgiven; markup inside the state and a document that breaks off are failures, for which Parse()
// returns no value.
TEST(CDialogInfoXmlParser, FindsTheDialogThatHasComeFurthest)
{
    const std::pair<std::string, std::string> aCASES[] = {
        {Dialogs({}), "idle"},
        {Dialogs({"terminated"}), "idle"},
        {Dialogs({"trying"}), "unanswered"},
        {Dialogs({"proceeding", "terminated"}), "unanswered"},
        {Dialogs({"early", "confirmed"}), "confirmed"},
        {Dialogs({"confirmed", "early", "other"}), "confirmed"},
        {Dialogs({"\n  Confirmed \n"}), "confirmed"},
        {Dialogs({"other"}), "unknown"},
        {"<dialog-info><dialog/></dialog-info>", "unknown"},
        {"<dialog-info><note/><dialog><local/><state>early</state></dialog></dialog-info>", "unanswered"},
        {"<other><dialog><state>confirmed</state></dialog></other>", "idle"},
        {Dialogs({"<b>early</b>"}), "failure"},
        {"<dialog-info><dialog>", "failure"},
    };
    for (const auto& [body, state] : aCASES)
    {
        const auto eState = CDialogInfoXmlParser::Parse(body);
        EXPECT_EQ(state, eState ? apszSTATES[*eState] : "failure") << body;
    }
}

struct CSubscriptionListTest : testing::Test, SNotifierBed, IDialogSubscriptionObserver, ISubscriptionListMgr
{
    using SNotifierBed::Run;

    ~CSubscriptionListTest() override
    {
        m_list->TerminateA();
        Run(100000);
        EXPECT_EQ(1u, m_uTerminations);
        m_list.Reset();
        Run();
    }

    void Add(uint32_t uId, const char* pszNumber)
    {
        CCallProperties source;
        CCallProperties destination;
        source.SetPropertyStr(uCP_E164, "100");
        destination.SetPropertyStr(uCP_E164, pszNumber);
        m_list->AddA(uId, "Port1", source, destination);
    }
    // Subscribing before the network is ready must send nothing; the request waits for
    // SetNetworkReadyA(). The entry for 666 is never subscribed and must stay silent throughout.
    void Ask()
    {
        OpenStorage({.m_pDialogSubscriptionObserver = this});
        m_list->Initialize(this, g_pCoreThread, &m_storage);
        Add(uID, "555");
        Add(uID, "666");
        m_list->SubscribeA(uID);
        EXPECT_EQ("", Take());
        m_list->SetNetworkReadyA(true);
        Run();
    }
    void Subscribe()
    {
        Ask();
        Grant();
        EXPECT_EQ("SUBSCRIBE ", Take());
    }
    void Notify(const std::string& state, const std::string& body = "",
                const std::string& headers = "Content-Type: application/dialog-info+xml\r\n")
    {
        Receive(*MakeNotifyInDialog(state, headers, body));
    }

    void EvDialogSubscriptionState(const CCallInterfaceId&, uint32_t uId, EDialogState eState) override
    {
        EXPECT_EQ(uID, uId);
        log << '<' << apszSTATES[eState] << ' ';
    }
    void EvSubscriptionListTerminated() override
    {
        log << "<end ";
        ++m_uTerminations;
    }

    CEComPtr<CSubscriptionList> m_list = CEComPtr<CSubscriptionList>::Attach(new CSubscriptionList(nullptr));
    unsigned m_uTerminations = 0;
};

TEST_F(CSubscriptionListTest, WatchesTheCalledParty)
{
    Subscribe();
    EXPECT_EQ("SUBSCRIBE sip:555@10.0.0.2 SIP/2.0", FirstLine(*lastRequest));
    EXPECT_EQ("dialog application/dialog-info+xml <sip:100@10.0.0.1>",
              Sent(eHDR_EVENT) + " " + Sent(eHDR_ACCEPT) + " " + Sent(eHDR_CONTACT));

    Notify("active", Dialogs({"confirmed"}));
    // A body without a Content-Type is still read as dialog-info.
    Notify("active", Dialogs({}), "");
    EXPECT_EQ("<confirmed 200 <idle 200 ", Take());
    // An empty body is accepted and changes no state; the wrong type gets 415 and a broken
    // document 400. None of these ends the subscription: its refresh still comes 60 s before the
    // 3600 s are over.
    Notify("active");
    Notify("active", Dialogs({}), "Content-Type: text/plain\r\n");
    Notify("active", "<dialog-info>");
    EXPECT_EQ("200 415 400 ", Take());
    EXPECT_EQ("SUBSCRIBE ", TakeAfter(3540000));
}

// The domain appears in To and From, while the request line has the address and port of the proxy.
// Only the start of the two headers is compared, as more may follow the domain.
TEST_F(CSubscriptionListTest, ADomainNamesBothPartiesAndTheProxyGetsTheRequest)
{
    m_config.m_strDomain = "domain.example";
    m_config.m_homeDomainProxy.SetPort(5070);
    Subscribe();
    EXPECT_EQ("SUBSCRIBE sip:555@10.0.0.2:5070 SIP/2.0", FirstLine(*lastRequest));
    EXPECT_TRUE(Sent(eHDR_TO).starts_with("<sip:555@domain.example")) << Sent(eHDR_TO);
    EXPECT_TRUE(Sent(eHDR_FROM).starts_with("<sip:100@domain.example")) << Sent(eHDR_FROM);
}

// Without a proxy no request can go out, so each attempt just tells "<unknown ", again after every
// retry time. Nothing was ever subscribed, so the end needs no answer from the network.
TEST_F(CSubscriptionListTest, ADomainWithoutProxyIsAFailedAttempt)
{
    m_config.m_strDomain = "domain.example";
    m_config.m_homeDomainProxy = {};
    Ask();
    EXPECT_EQ("<unknown ", Take());
    EXPECT_EQ("<unknown ", TakeAfter(ms_uRETRY_MS));
    m_list->TerminateA();
    EXPECT_EQ("<end ", Take());
}

TEST_F(CSubscriptionListTest, KnowsNothingUntilItHasSubscribedAgain)
{
    Subscribe();
    // The document is used before the end takes effect: "<unanswered " first, "<unknown " after
    // the 200. Here even "deactivated" waits for the retry time.
    Notify("terminated;reason=deactivated", Dialogs({"early"}));
    EXPECT_EQ("<unanswered 200 <unknown ", Take());
    EXPECT_EQ("SUBSCRIBE ", TakeAfter(ms_uRETRY_MS));
    Respond(404);
    // Starts the next attempt without waiting. The last check shows that the retry after the 404
    // does not come on top of it.
    m_list->SetNetworkReadyA(true);
    Run();
    Grant();
    EXPECT_EQ("<unknown SUBSCRIBE ", Take());
    EXPECT_EQ("", TakeAfter(ms_uRETRY_MS));
}

// The context goes away only when it has both the answer to its Expires 0 and the last NOTIFY. The
// first half has the NOTIFY come first, the second half the answer.
TEST_F(CSubscriptionListTest, EndsWithBothTheAnswerAndTheLastNotify)
{
    Subscribe();
    m_list->UnsubscribeA(uID);
    Run();
    Notify("terminated");
    EXPECT_EQ(1u, m_list->TraceContexts());
    Grant(0);
    EXPECT_EQ(0u, m_list->TraceContexts());

    m_list->SubscribeA(uID);
    Run();
    Grant();
    // Removing and terminating together must send one SUBSCRIBE, not two. The entry added after
    // that must not hold up the end.
    m_list->RemoveA(uID);
    m_list->TerminateA();
    Add(uID + 1, "777");
    Run();
    Grant(0);
    EXPECT_EQ("SUBSCRIBE 200 SUBSCRIBE SUBSCRIBE ", Take());
    Notify("terminated");
    EXPECT_EQ("200 <end ", Take());
}

TEST_F(CSubscriptionListTest, DoesNotWaitForEverForTheLastNotify)
{
    Subscribe();
    m_list->UnsubscribeA(uID);
    Run();
    Grant(0);
    // One millisecond before the limit the context still waits for the NOTIFY; the next one ends
    // the wait.
    Run(CSubscription::ms_uCANCEL_LIMIT_MS - 1);
    EXPECT_EQ(1u, m_list->TraceContexts());
    Run(1);
    EXPECT_EQ(0u, m_list->TraceContexts());

    m_list->SubscribeA(uID);
    Run();
    Grant();
    Take();
    m_list->TerminateA();
    Run();
    Grant(0);
    EXPECT_EQ("SUBSCRIBE ", Take());
    // When the whole list terminates, the wait for the missing NOTIFY is bounded by this other
    // limit.
    EXPECT_EQ("<end ", TakeAfter(CSipCx::ms_uLAST_ANSWERS_MS));
}

} // namespace

} // namespace JxTech
