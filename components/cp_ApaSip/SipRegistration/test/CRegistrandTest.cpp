#include "SipRegistration/CRegistrand.h"

#include "SipCoreSvc/CSipPersistentConnectionSvc.h"
#include "SipCoreSvc/CSipTargetReuseSvc.h"
#include "SipLease/testing/SLeaseBed.h"

namespace JxTech
{

namespace
{

constexpr char szCHALLENGE[] = "WWW-Authenticate: Digest realm=\"far\", nonce=\"1\"\r\n";

// Take() tells the requests, and with a "<" before them the statuses.
struct SRegistrandBed : SLeaseBed, IRegistrationObserver, IRegistrandMgr
{
    ~SRegistrandBed() override
    {
        m_registrand->TerminateA();
        Run(100000);
        EXPECT_EQ(1u, m_uTerminations);
        m_registrand.Reset();
        Run();
    }

    void Open()
    {
        OpenStorage({.m_pRegObserver = this});
        m_registrand->Initialize(this, g_pCoreThread, &m_storage);
        m_registrand->SetUsersA({"Port1"}, true);
        EXPECT_EQ("<created <off ", Take());
    }
    void Ask()
    {
        Open();
        m_registrand->SetNetworkReadyA(true);
        m_registrand->RegisterA("Port1");
        Run();
    }
    void Register()
    {
        Ask();
        RunUntilRequest();
        Grant(3600);
        Take();
    }
    void Grant(unsigned uSeconds)
    {
        Respond(200, "Contact: <sip:100@10.0.0.1>;expires=" + std::to_string(uSeconds) + "\r\n");
    }
    // Answers how many seconds it took.
    unsigned RunUntilRequest()
    {
        unsigned uSeconds = 0;
        for (Run(); log.str().find("REGISTER") == std::string::npos && uSeconds < 1000; ++uSeconds)
        {
            Run(1000);
        }
        return uSeconds;
    }
    // What becomes of a call of the phone.
    CNewSipPacketPtr MakeCall() const
    {
        const CNewSipPacketPtr invite = MakePacket({.peer = "10.0.0.2"});
        invite->GetHeaderList().Get(eHDR_FROM)->GetNameAddr().SetSipUri("far", 0, "100");
        return invite;
    }
    bool IsRemoval() const { return Sent(eHDR_CONTACT).ends_with(";expires=0"); }

    void EvRegistrationStatus(const CCallInterfaceId&, const CString&, ERegStatus eStatus, const CFqdn&, const CString&,
                              const CString&) override
    {
        log << '<' << g_apszLEASE_STATUSES[eStatus] << ' ';
    }
    void EvRegistrandTerminated() override
    {
        log << "<end ";
        ++m_uTerminations;
    }

    CEComPtr<CRegistrand> m_registrand = CEComPtr<CRegistrand>::Attach(new CRegistrand(nullptr));
    unsigned m_uTerminations = 0;
};

struct CRegistrandTest : testing::Test, SRegistrandBed
{
    using SRegistrandBed::Run;
};

TEST_F(CRegistrandTest, AnswersAChallengeAndRefreshesBeforeTheEnd)
{
    m_provision.m_vecCredentials = {{"far", {"ann", "secret"}}};
    Open();
    m_registrand->RegisterA("Port1");
    m_registrand->RegisterA("Nobody");
    EXPECT_EQ("", Take());
    m_registrand->SetNetworkReadyA(true);
    EXPECT_EQ("<asking REGISTER ", Take());
    const std::string callId = Sent(eHDR_CALL_ID);

    Respond(401, szCHALLENGE);
    EXPECT_NE(std::string::npos, Sent(eHDR_AUTHORIZATION).find("username=\"ann\""));
    Grant(120);
    EXPECT_EQ("REGISTER <on ", Take());
    EXPECT_EQ(1u, m_registrand->TraceContexts());

    EXPECT_EQ("<refreshing REGISTER ", TakeAfter(60000));
    EXPECT_EQ(callId, Sent(eHDR_CALL_ID));
    Grant(30);
    EXPECT_EQ("<on ", Take());
    EXPECT_EQ("<off <refreshing REGISTER ", TakeAfter(30000));
}

TEST_F(CRegistrandTest, BuildsItsAddressesFromTheSettings)
{
    m_config.m_registrar = CFqdn("10.0.0.3", 5070);
    m_config.m_homeDomainProxy = CFqdn("10.0.0.2", 5080);
    m_config.m_outboundProxy = CFqdn("10.0.0.4", 0);
    m_config.m_strDomain = "domain.example";
    m_config.m_uTransports = eUDP | eTCP;
    m_config.m_strTcpQValue = "0.5";
    m_config.m_uRegistrationProposedExpiration = 900;
    m_provision.m_bRegistrationTransport = true;
    m_provision.m_strUserAgentDomain = "unit.example";
    Ask();

    EXPECT_EQ("REGISTER sip:10.0.0.3:5070 SIP/2.0", FirstLine(*lastRequest));
    EXPECT_EQ("\"Ann\" <sip:100@domain.example:5080>", Sent(eHDR_TO));
    EXPECT_TRUE(Sent(eHDR_FROM).starts_with(Sent(eHDR_TO) + ";tag="));
    EXPECT_EQ("<sip:10.0.0.4;lr>", Sent(eHDR_ROUTE));
    EXPECT_EQ("\"Ann\" <sip:100@unit.example;transport=udp>;expires=900, \"Ann\" "
              "<sip:100@unit.example;transport=tcp>;expires=900;q=0.5",
              Sent(eHDR_CONTACT));

    Respond(403);
    m_provision.m_stSettings.m_strRegisterHomeDomainOverride = "home.example";
    Run(ms_uRETRY_MS);
    EXPECT_EQ("\"Ann\" <sip:100@home.example:5080>", Sent(eHDR_TO));
}

TEST(CRegistrand, TellsWhyItFailedAndTriesAgainWithANewContext)
{
    constexpr struct
    {
        uint16_t m_uCode;
        const char* m_pszHeaders;
        const char* m_pszStatus;
        uint32_t m_uRetryMs = CLease::ms_uRETRY_MS;
    } astCASES[] = {
        {403, "", "<rejected "},
        {408, "", "<rejected "},
        {423, "", "<rejected "},
        {423, "Min-Expires: 0\r\n", "<rejected "},
        {302, "Contact: <sip:10.0.0.9>\r\n", "<rejected "},
        {401, szCHALLENGE, "<refused ", CLease::ms_uRETRY_REFUSED_MS},
        {200, "Contact: <sip:other@10.0.0.9>;expires=0\r\n", "<invalid "},
    };
    for (const auto& [uCode, pszHeaders, pszStatus, uRetryMs] : astCASES)
    {
        SCOPED_TRACE(uCode);
        SRegistrandBed bed;
        bed.Ask();
        bed.Take();
        const std::string callId = bed.Sent(eHDR_CALL_ID);
        bed.Respond(uCode, pszHeaders);
        EXPECT_EQ(pszStatus, bed.Take());
        EXPECT_EQ(0u, bed.m_registrand->TraceContexts());
        EXPECT_EQ("<asking REGISTER ", bed.TakeAfter(uRetryMs));
        EXPECT_NE(callId, bed.Sent(eHDR_CALL_ID));
    }
}

TEST_F(CRegistrandTest, ABindingWithoutLifeIsNotAskedForAgainAtOnce)
{
    Ask();
    Take();
    Grant(0);
    EXPECT_EQ("<invalid ", Take());
    EXPECT_EQ("<asking REGISTER ", TakeAfter(ms_uRETRY_MS));
}

TEST_F(CRegistrandTest, ABindingOfASecondIsNotRenewedEverySecond)
{
    Ask();
    Grant(1);
    EXPECT_EQ("<asking REGISTER <on ", Take());
    EXPECT_EQ("<off ", TakeAfter(1000));
    EXPECT_EQ("<refreshing REGISTER ", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS - 1000));

    // Whoever is locked meanwhile is not registered again.
    Grant(1);
    Run(5000);
    m_registrand->UnregisterA("Port1");
    Run();
    Respond(200);
    Run(100000);
    EXPECT_EQ("<on <off <leaving REGISTER <off ", Take());
}

TEST_F(CRegistrandTest, AsksForAsLongAsTheRegistrarWantsButNotForEver)
{
    m_config.m_uTransports = eUDP | eTCP;
    m_config.m_uRegistrationProposedExpiration = 120;
    m_provision.m_bRegistrationTransport = true;
    const auto asksFor = [this](const std::string& seconds) {
        const std::string contact = "\"Ann\" <sip:100@10.0.0.1;transport=";
        EXPECT_EQ(contact + "udp>;expires=" + seconds + ", " + contact + "tcp>;expires=" + seconds, Sent(eHDR_CONTACT));
        return Take();
    };
    Ask();
    EXPECT_EQ("<asking REGISTER ", asksFor("120"));
    Respond(423, "Min-Expires: 300\r\n");
    EXPECT_EQ("REGISTER ", asksFor("300"));
    Respond(200, "Contact: " + Sent(eHDR_CONTACT) + "\r\n");
    EXPECT_EQ("<on ", Take());
    EXPECT_EQ("<refreshing REGISTER ", TakeAfter(240000));
    for (const char* const pszSeconds : {"400", "500", "600"})
    {
        Respond(423, std::string("Min-Expires: ") + pszSeconds + "\r\n");
        EXPECT_EQ("REGISTER ", asksFor(pszSeconds));
    }
    Respond(423, "Min-Expires: 700\r\n");
    EXPECT_EQ("<rejected ", Take());
}

TEST_F(CRegistrandTest, ARemovalThatIsTooBriefIsNotMadeARegistration)
{
    Register();
    m_registrand->UnregisterA("Port1");
    Run();
    Respond(423, "Min-Expires: 300\r\n");
    EXPECT_EQ("<leaving REGISTER <rejected <off ", Take());
}

TEST_F(CRegistrandTest, AServerInTroubleIsAskedAgainSoonButLessAndLessOften)
{
    Ask();
    Run(32000);
    EXPECT_TRUE(Take().ends_with("REGISTER <unreachable "));
    for (const uint64_t uSeconds : {10, 20, 40, 80, 120, 120})
    {
        m_storage.m_pServerChooser->OnCallRefused(*MakeCall(), 500);
        EXPECT_EQ("<asking REGISTER ", TakeAfter(uSeconds * 1000));
        Respond(500);
        EXPECT_EQ("<rejected ", Take());
    }
    Run(120000);
    Grant(3600);
    m_registrand->RefreshRegistrationA("Port1", false, 0);
    Run();
    Respond(503);
    Take();
    EXPECT_EQ("<asking REGISTER ", TakeAfter(10000));
}

TEST_F(CRegistrandTest, AfterSilenceAnyAnswerOfAnybodyIsAReasonToTryAgain)
{
    const auto answer = [&] {
        m_storage.m_pServerChooser->OnAnswered(*MakePacket({.method = "OPTIONS", .peer = "10.0.0.9"}));
        return Take();
    };
    Ask();
    Run(32000); // Silence.
    Run(10000);
    Run(32000);
    EXPECT_TRUE(Take().ends_with("<unreachable "));
    EXPECT_EQ("", answer());
    EXPECT_EQ("<asking REGISTER ", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS)); // Not after 20 s.
    Respond(500);
    Run(CLease::ms_uSHORTEST_PERIOD_MS);
    Take();
    EXPECT_EQ("", answer()); // He would not take it now, either.
}

TEST_F(CRegistrandTest, WhoIsForbiddenToCallRegistersAtOnceButMoreAndMoreSeldomWhileHeIsRefused)
{
    const auto forbidCall = [&] {
        m_storage.m_pServerChooser->OnCallRefused(*MakeCall(), 403);
        return Take();
    };
    Register();
    EXPECT_EQ("", forbidCall()); // He has just done so.
    EXPECT_EQ("<refreshing REGISTER ", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS));
    for (const uint64_t uSeconds : {10, 20, 40})
    {
        Respond(500); // A server in trouble does not count.
        Run(uSeconds * 1000);
    }
    Take();
    for (const uint64_t uSeconds : {10, 20, 40, 40})
    {
        Respond(403);
        EXPECT_EQ("<rejected ", Take());
        EXPECT_EQ("", forbidCall());
        EXPECT_EQ("<asking REGISTER ", TakeAfter(uSeconds * 1000));
    }
    Respond(401, szCHALLENGE); // Who shows a wrong password too often is shut out.
    Run(ms_uRETRY_MS);
    EXPECT_EQ("<refused ", Take());
    EXPECT_EQ("", forbidCall());
}

TEST_F(CRegistrandTest, LeavesAServerThatHasFailedAtOnceButNotAllTheTime)
{
    const auto fail = [&] {
        m_storage.m_pServerChooser->OnFailed(*MakeCall(), true);
        return Take();
    };
    m_config.m_bUnregisteredBehavior = true;
    Register();
    EXPECT_EQ("<refreshing REGISTER ", fail());
    Grant(3600);
    EXPECT_EQ("<on ", Take());
    EXPECT_EQ("", fail());
    EXPECT_EQ("<refreshing REGISTER ", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS));
}

TEST_F(CRegistrandTest, StaysWithTheServerToWhichItIsLockedUntilThatHasForgottenIt)
{
    const CRegisteredClasses<CSipTargetReuseSvc> classes;
    m_config.m_bUnregisteredBehavior = true;
    m_provision.m_stSettings.m_bLockDnsSrvRecordPerCall = true;
    Register();
    const CNewSipPacketPtr invite = MakeCall();
    m_storage.m_pServerChooser->OnCallRefused(*invite, 503);
    invite->SetPeerAddr(CSocketAddr("10.0.0.3", 5060)); // Another one of the same name.
    invite->GetNextHopUri().Set("10.0.0.2", 0, {});
    m_storage.m_pServerChooser->OnCallRefused(*invite, 403); // It only knows its own phones.
    EXPECT_EQ("", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS));
    m_storage.m_pServerChooser->OnCallRefused(*MakeCall(), 403);
    EXPECT_EQ("<refreshing REGISTER ", Take());
}

TEST_F(CRegistrandTest, SendsNothingOverAConnectionThatEndsWithARefusedCall)
{
    const CRegisteredClasses<CSipPersistentConnectionSvc> classes;
    m_config.m_bUnregisteredBehavior = true;
    m_config.m_uTransports = eUDP | eTLS;
    Register();
    m_storage.m_pServerChooser->OnCallRefused(*MakeCall(), 503);
    EXPECT_EQ("", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS));
}

TEST_F(CRegistrandTest, ALineThatServesOnlyWhileItIsRegisteredStaysSoUntilAnybodyAnswers)
{
    Register();
    m_storage.m_pServerChooser->OnFailed(*MakeCall(), true);
    m_storage.m_pServerChooser->OnFailed(*MakeCall(), true);
    EXPECT_EQ("", Take());
    m_storage.m_pServerChooser->OnAnswered(*MakeCall());
    EXPECT_EQ("<refreshing REGISTER ", Take());
    Grant(3600);
    EXPECT_EQ("<on ", Take());
    m_storage.m_pServerChooser->OnAnswered(*MakeCall());
    EXPECT_EQ("", TakeAfter(CLease::ms_uSHORTEST_PERIOD_MS));
}

TEST_F(CRegistrandTest, IsRegisteredForAsLongAsItAskedWhateverContactTheRegistrarNames)
{
    m_config.m_uRegistrationProposedExpiration = 120;
    Ask();
    Take();
    for (const char* const pszHeaders :
         {"", "Contact: <sip:100@10.0.0.1;transport=udp>\r\n", "Contact: <sip:1@10.0.0.9:1024>;expires=9000\r\n"})
    {
        Respond(200, pszHeaders);
        EXPECT_EQ("<on ", Take());
        EXPECT_EQ("<refreshing REGISTER ", TakeAfter(60000));
    }
}

TEST(CRegistrand, KnowsABindingThatWasNotRemovedAsTheOperatorSays)
{
    for (const auto& [eMatching, pszStatuses] :
         {std::pair(ERegistrationContactMatching::eSTRICT, "<leaving REGISTER <off "),
          std::pair(ERegistrationContactMatching::eIGNORE_URI_PARAMS, "<leaving REGISTER <invalid <off ")})
    {
        SRegistrandBed bed;
        bed.m_provision.m_stSettings.m_eRegistrationContactMatching = eMatching;
        bed.Register();
        bed.m_registrand->UnregisterA("Port1");
        bed.Run();
        bed.Respond(200, "Contact: <sip:100@10.0.0.1;transport=udp>\r\n");
        EXPECT_EQ(pszStatuses, bed.Take());
    }
}

TEST(CRegistrand, SendsNothingWithSettingsThatCannotWork)
{
    void (*const apfnSPOILERS[])(SFakeProvision&) = {
        [](SFakeProvision& r) { r.m_mapUsers.clear(); },
        [](SFakeProvision& r) { r.m_strUserAgentDomain = "0.0.0.0"; },
        [](SFakeProvision& r) { r.m_stConfig.m_registrar = {}; },
        [](SFakeProvision& r) { r.m_stConfig.m_registrar.SetHost("0.0.0.0"); },
        [](SFakeProvision& r) { r.m_stConfig.m_homeDomainProxy = {}; },
        [](SFakeProvision& r) { r.m_stConfig.m_strDomain = "0.0.0.0"; },
    };
    for (const auto pfnSpoil : apfnSPOILERS)
    {
        SRegistrandBed bed;
        pfnSpoil(bed.m_provision);
        bed.Ask();
        EXPECT_EQ("<misconfigured ", bed.Take());
        EXPECT_EQ("<misconfigured ", bed.TakeAfter(bed.ms_uRETRY_MS));
    }
}

TEST_F(CRegistrandTest, AContextThatCannotBeMadeIsAFailedAttempt)
{
    m_config.m_uTransports = eTLS; // The bed has no persistent connections.
    Ask();
    EXPECT_EQ("<unsent ", Take());
    EXPECT_EQ("<unsent ", TakeAfter(ms_uRETRY_MS));
}

TEST_F(CRegistrandTest, ALockedUserLosesItsBindingAlsoAfterARefreshThatWouldKeepIt)
{
    Register();
    m_registrand->RefreshAllA(false);
    EXPECT_EQ("", Take());

    m_registrand->UnregisterA("Port1");
    EXPECT_EQ("<leaving REGISTER ", Take());
    EXPECT_TRUE(IsRemoval());
    Respond(200);
    Run(4000000);
    EXPECT_EQ("<off ", Take());
}

TEST_F(CRegistrandTest, ARefreshBeginsAnewAfterItsDelay)
{
    Register();
    m_registrand->RefreshRegistrationA("Port1", true, 5000);
    EXPECT_EQ("<leaving ", Take());
    EXPECT_EQ("REGISTER ", TakeAfter(5000));
    EXPECT_TRUE(IsRemoval());
    Respond(500);
    EXPECT_EQ("<rejected <off <asking REGISTER ", Take());
    Grant(3600);

    m_registrand->RefreshRegistrationA("Port1", false, 0);
    EXPECT_EQ("<on <off <asking REGISTER ", Take());
    EXPECT_FALSE(IsRemoval());
}

TEST_F(CRegistrandTest, ABindingThatIsGrantedTooLateIsRemoved)
{
    Ask();
    m_registrand->RefreshRegistrationA("Port1", false, 0);
    EXPECT_EQ("<asking REGISTER ", Take());
    Grant(3600);
    EXPECT_EQ("REGISTER ", Take());
    EXPECT_TRUE(IsRemoval());
}

TEST_F(CRegistrandTest, AFailureDuringTheDelayLeavesNoTimerBehind)
{
    Ask();
    m_registrand->RefreshRegistrationA("Port1", true, 5000);
    Run();
    Respond(403);
    Respond(403);
    EXPECT_EQ("<asking REGISTER <leaving <rejected <off <asking REGISTER <rejected ", Take());
    EXPECT_EQ("<asking REGISTER ", TakeAfter(ms_uRETRY_MS));
}

TEST_F(CRegistrandTest, StartsAfterARandomDelayButEndsWithoutOne)
{
    m_provision.m_uRegistrationDelayS = 600;
    Ask();
    const unsigned uSeconds = RunUntilRequest();
    EXPECT_TRUE(uSeconds > 0 && uSeconds <= 600) << uSeconds;
    Grant(3600);
    Take();

    m_registrand->TerminateA();
    EXPECT_EQ("<leaving REGISTER ", Take());
    Respond(200);
    EXPECT_EQ("<off <deleted <end ", Take());
}

TEST_F(CRegistrandTest, ALockedUserLosesItsBindingAlsoWhenTheNetworkComesBackDuringTheDelay)
{
    Register();
    m_provision.m_uRegistrationDelayS = 600;
    m_registrand->UnregisterA("Port1");
    m_registrand->SetNetworkReadyA(true);
    m_registrand->RefreshAllA(false);
    RunUntilRequest();
    EXPECT_TRUE(IsRemoval());
    Take();
    Respond(200);
    EXPECT_EQ("<off ", Take());
}

TEST_F(CRegistrandTest, TheEndCutsADelayShortAndWaitsForTheRemoval)
{
    m_provision.m_vecCredentials = {{"far", {"ann", "secret"}}};
    Register();
    m_registrand->RefreshRegistrationA("Port1", false, 500000);
    m_registrand->SetUsersA({}, true);
    m_registrand->TerminateA();
    EXPECT_EQ("REGISTER ", Take());
    Respond(401, szCHALLENGE);
    EXPECT_EQ("REGISTER ", Take());
    EXPECT_TRUE(IsRemoval());
    Respond(200);
    EXPECT_EQ("<off <deleted <end ", Take());
}

TEST_F(CRegistrandTest, TheEndDoesNotWaitForASilentRegistrar)
{
    Register();
    m_registrand->TerminateA();
    EXPECT_EQ("<leaving REGISTER ", Take());
    Run(5000);
    EXPECT_TRUE(log.str().ends_with("REGISTER <off <deleted <end ")) << Take();
}

TEST_F(CRegistrandTest, ReportsItsEndOnceAndTakesNoUsersAfterIt)
{
    Open();
    m_registrand->SetUsersA({}, true);
    m_registrand->TerminateA();
    m_registrand->TerminateA();
    m_registrand->SetUsersA({"Port2"}, true);
    EXPECT_EQ("<deleted <end ", Take());
}

TEST_F(CRegistrandTest, OnlyWhoHasNewSettingsOrWaitsBeginsAnewWhenTheUsersAreUpdated)
{
    Register();
    m_registrand->SetUsersA({"Port1"}, false);
    EXPECT_EQ("", Take());

    m_provision.m_mapUsers["Port1"].m_strUserName = "101";
    m_registrand->SetUsersA({"Port1"}, false);
    EXPECT_EQ("<leaving REGISTER ", Take());
    EXPECT_EQ("\"Ann\" <sip:100@10.0.0.1>;expires=0", Sent(eHDR_CONTACT));
    Respond(200);
    EXPECT_EQ("<off <asking REGISTER ", Take());
    EXPECT_EQ("\"Ann\" <sip:101@10.0.0.1>", Sent(eHDR_CONTACT));

    Respond(403);
    m_registrand->SetUsersA({"Port1"}, false);
    EXPECT_EQ("<rejected <asking REGISTER ", Take());
}

TEST_F(CRegistrandTest, OnlyTheLastPhoneWithANumberGivesItBack)
{
    m_provision.m_mapUsers["Port2"] = m_provision.m_mapUsers["Port1"];
    Register();
    m_registrand->SetUsersA({"Port1", "Port2"}, false);
    m_registrand->RegisterA("Port2");
    Run();
    Grant(3600);
    Take();

    m_provision.m_mapUsers["Port2"].m_strUserName = "101";
    m_registrand->SetUsersA({"Port1", "Port2"}, false);
    EXPECT_EQ("<leaving <off <asking REGISTER ", Take());
    EXPECT_EQ("\"Ann\" <sip:101@10.0.0.1>", Sent(eHDR_CONTACT));
    Respond(200, "Contact: <sip:101@10.0.0.1>\r\n");
    Take();
    m_registrand->UnregisterA("Port1");
    EXPECT_EQ("<leaving REGISTER ", Take());
    EXPECT_TRUE(IsRemoval());
    Respond(200);
}

TEST_F(CRegistrandTest, AUserThatComesBackWhileItLeavesIsRegisteredAgain)
{
    Register();
    m_registrand->SetUsersA({}, true);
    m_registrand->SetUsersA({"Port1", "Port2", "Port2"}, true);
    EXPECT_EQ("<leaving REGISTER <created <off ", Take());
    Respond(200);
    EXPECT_EQ("<off <deleted <created <off <asking REGISTER ", Take());
    EXPECT_EQ("\"Ann\" <sip:100@10.0.0.1>", Sent(eHDR_CONTACT));
}

} // namespace

} // namespace JxTech
