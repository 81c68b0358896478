/*
 * Runs the supplier of the SIP settings in a small service bed, drives it with configuration
 * scripts and checks what it tells the SIP side and what it asks of its owner. A stub service
 * plays that owner and writes the callbacks it gets to a diary. Tests mostly begin with Configure,
 * which runs lines, restarts the service and empties the diary. They then question the provision,
 * or report events to the status object and compare the diary or a status table with what is
 * expected. A restart builds a new supplier, so nothing taken from the old one may be kept across
 * it.
 */
#include "SipEp/CSipEpProvisionSupplier.h"

#include "Mix/test/CAllocationCount.h"
#include "ServiceBed/CServiceBed.h"
#include "SipBase/CStorage.h"
#include "platform/testing/COwnNetwork.h"

namespace JxTech
{

namespace
{

const COwnNetwork ms_network; // Only root may listen to the machine's routers.

using enum IRegistrationObserver::ERegStatus;
using EListeningState = ISipGatewayObserver::EListeningState;

// The settings of "SipEp", without any SIP behind them.
class CSettingsService final : public CVornService, public CSipEpProvisionSupplier::IOwner
{
public:
    void Initialize(CApaSipComponentBase* pComponent)
    {
        CVornService::Initialize(
            {.m_pszTextKey = "SipEp", .m_uNumKey = 1400, .m_pComponent = pComponent, .m_uFlags = eFLAG_MANAGED});
    }

    // Filled only between the start and the stop of the service. The fixture dereferences it
    // unchecked, so GetProvision and Report need a running service.
    std::optional<CSipEpProvisionSupplier> m_supplier;
    CDiary m_diary;
    bool m_bReady = false;
    // Read with operator[] by the tests, so an endpoint that was never reported counts as one
    // without a fault.
    std::map<CString, bool> m_mapFaults;

private:
    // A restart passes here again, and the fresh supplier is what makes settings that wait for a
    // restart take effect.
    void OnServiceStarting() override { m_supplier.emplace(*this).Initialize(this); }
    void OnServiceStopped() override { m_supplier.reset(); }

    void NotifySipEngineConfigurationChanged(CSipEngine::EConfigurationItem) override { m_diary.Write("engine"); }
    void RefreshRegistration(const CString& rstrGateway) override { m_diary.Write(("register " + rstrGateway).CStr()); }
    void OnUsersChanged() override { m_diary.Write("users"); }
    void RefreshMwiSubscription(const CString& rstrGateway) override
    {
        m_diary.Write(("subscribe " + rstrGateway).CStr());
    }
    // Only the key of the message is kept. The tests compare which message was sent, not its
    // arguments.
    void Announce(const SVornMsgInfo& rstMessage, CVornMsgArguments) override { m_diary.Write(rstMessage.m_pszKey); }
    void OnReadiness(bool bReady) override { m_bReady = bReady; }
    void OnRegistrationFault(const CString& rstrEndpoint, bool bFault) override { m_mapFaults[rstrEndpoint] = bFault; }
};

struct CSipEpProvisionSupplierTest : testing::Test, CServiceBed
{
    CSipEpProvisionSupplierTest()
    {
        // Port1 and Port2 are the endpoints that the tests can configure. "Port3", used further
        // down, is deliberately none of them.
        AddLine("Port1", "fxs");
        AddLine("Port2", "fxs");
        Start("SipEp", [this](CComponent& rComponent) { m_pService = rComponent.Create<CSettingsService>(); });
        // Whatever gateways the service starts with, each test begins with exactly one, so rows
        // and names can be counted from there.
        Configure({"Gateway.DeleteAllRows", "InsertGateway Name=default"});
    }

    // Each line is of "SipEp".
    std::string Run(const std::vector<std::string>& rvecLines)
    {
        std::string strScript;
        for (const std::string& rstrLine : rvecLines)
        {
            strScript += "SipEp." + rstrLine + '\n';
        }
        // All lines run as one script, so a later line sees what an earlier one did. The answer is
        // empty when they are accepted and read nothing; otherwise it holds the values read, or
        // the complaint.
        return Script(strScript);
    }
    void Configure(const std::vector<std::string>& rvecLines)
    {
        EXPECT_EQ("", Run(rvecLines));
        Restart("SipEp");
        // What the change and the restart wrote is thrown away, so that the next Take shows only
        // what the test itself causes.
        m_pService->m_diary.Take();
    }
    std::string Export()
    {
        CVector<CVornConfigCommandId> vecLines;
        // The export is made on the service's own thread, while the lines are put together here.
        // They carry the service name already, so the result goes to Script and not to Run, which
        // would add it twice.
        OnServiceThread([&] { m_pService->ExportCurrentConfigS("admin", true, vecLines); });
        std::string strScript;
        for (const CVornConfigCommandId& rLine : vecLines)
        {
            CString strLine;
            CLanguageEngineCommands::BuildAssignationLine(rLine, strLine);
            strScript += strLine.View();
        }
        return strScript;
    }
    CSipGatewayProvision& GetProvision() { return m_pService->m_supplier->GetGatewayProvision(); }
    // What the operator is told of it.
    std::string Report(const std::function<void(CSipEpStatus&)>& report)
    {
        // The status is touched on the service thread only, as its callers must do. The diary is
        // read after that call, so it holds what the report caused, and also anything a test left
        // there before.
        OnServiceThread([&] { report(m_pService->m_supplier->GetStatus()); });
        return m_pService->m_diary.Take();
    }
    std::string ReportRegistration(const char* pszId, IRegistrationObserver::ERegStatus eStatus)
    {
        return Report([&](CSipEpStatus& r) {
            r.OnRegistration("default", pszId, eStatus, {"registrar", 5060}, "100");
        });
    }

    CSettingsService* m_pService = nullptr;
};

} // namespace

TEST_F(CSipEpProvisionSupplierTest, AGatewayThatTheUnitIsShippedWithComesBackAsItWas)
{
    // A script of what is modified brings it back by its name alone.
    EXPECT_EQ("127.0.0.1:5070", Run({"InsertGateway Name=local", "GwSpecificProxy[GatewayName=local].HomeDomainHost"}));
    // A name that the unit is not shipped with gets no such values: its row starts with its own
    // configuration off.
    EXPECT_EQ("Disable", Run({"InsertGateway Name=other", "GwSpecificProxy[GatewayName=other].EnableConfig"}));
}

TEST_F(CSipEpProvisionSupplierTest, RefusesWhatCannotWork)
{
    // Each line breaks one rule: a space in a host, a port above 65535, a conference URI that is
    // not SIP, an unclosed group, nested repeats that multiply to 255 * 255 * 255 = 16581375, a
    // q-value above 1, an empty destination, a name already in use, a slash in a name, and a name
    // of 17 characters.
    for (const char* pszLine :
         {"DefaultStaticProxyHomeDomainHost=\"a b\"", "DefaultStaticRegistrarServerHost=\"10.0.0.1:70000\"",
          "DefaultStaticConferenceServerUri=\"tel:100\"", "InteropCallWaitingSipInfoPrivateNumberCriteria=\"(\"",
          "InteropCallWaitingSipInfoPrivateNumberCriteria=\"(((a{255}){255}){255})\"",
          "TransportConfig[GatewayName=default].UdpQValue=\"1.5\"",
          "GwKeepAliveAlternateDestination[GatewayName=default].AlternateDestination=\"\"",
          "InsertGateway Name=default", "InsertGateway Name=\"a/b\"", "InsertGateway Name=seventeen_letters"})
    {
        EXPECT_NE("", Run({pszLine})) << pszLine;
    }
    // A refused line must leave no trace, so no restart is due either.
    EXPECT_EQ("No", Run({"NeedRestartInfo"}));
}

TEST_F(CSipEpProvisionSupplierTest, AContactDomainIsWhatAUriCanHold)
{
    const auto isTaken = [&](const std::string& rstrDomain) {
        // The quotes keep spaces and semicolons within the value, so that the supplier judges them
        // and not the script parser. An accepted assignment prints nothing.
        return Run({"UserAgent[EpId=Port1].ContactDomain=\"" + rstrDomain + '"'}).empty();
    };
    // An IPv6 address passes with or without brackets, and the empty text clears the setting.
    for (const char* pszDomain : {"own.test", "own.test:5070", "10.0.0.1", "2001:db8::1", "[2001:db8::1]", ""})
    {
        EXPECT_TRUE(isTaken(pszDomain)) << pszDomain;
    }
    // Put into a URI, each of these would change its structure: ">" closes it, ";lr" adds a
    // parameter, "ann@" adds a user, and a line break would start another header.
    for (const char* pszDomain : {"a b", "own.test>", "own.test;lr", "ann@own.test", "own.test:x", "a\\nVia: b"})
    {
        EXPECT_FALSE(isTaken(pszDomain)) << pszDomain;
    }
}

TEST_F(CSipEpProvisionSupplierTest, AChangeActsAtOnceOrAsksForARestart)
{
    EXPECT_EQ("No", Run({"InteropSipOptionsMethodSupport=AlwaysOk", "InteropMaxForwardsValue=5", "NeedRestartInfo"}));
    EXPECT_TRUE(GetProvision().GetSettings().m_bAlwaysAnswer200OkOnOptions);
    // Two settings were changed, but the engine is told once.
    EXPECT_EQ("engine", m_pService->m_diary.Take());

    EXPECT_EQ("Yes", Run({"DefaultStaticRegistrarServerHost=\"a.example:5070\"", "NeedRestartInfo"}));
    // The new value is stored, yet the running configuration keeps the old registrar until the
    // service restarts.
    EXPECT_NE(CFqdn("a.example", 5070), GetProvision().GetGatewayConfig("default").m_registrar);
    Restart("SipEp");
    EXPECT_EQ(CFqdn("a.example", 5070), GetProvision().GetGatewayConfig("default").m_registrar);
}

TEST_F(CSipEpProvisionSupplierTest, ReadingASwitchTakesNoMemory)
{
    // Copying a value of 200 characters would hardly go without an allocation, so a getter that
    // touched it by value would show in the count.
    Configure({"InteropSipUriUserParameterValue=" + std::string(200, 'x')});
    CStorage storage;
    storage.InitializeStep1(
        {"default", CCallInterfaceId::nINT_TYPE_SIP}, nullptr, nullptr, nullptr,
        {.m_pGwProv = &GetProvision(), .m_pSipEpProv = &m_pService->m_supplier->GetEngineProvision()});

    // Counting starts after the storage is set up. The answers go into plain variables, and the
    // count is checked before the comparison below, so that only the getters are measured.
    const CAllocationCount allocations;
    const bool bTimer = storage.GetSesTimerEnable();
    const bool bTransport = storage.IsContactTransportEnable() || storage.IsRegistrationTransportEnable();
    const uint16_t uRejectCode = storage.GetRejectCodeForUnsupportedSdpOffer();
    EXPECT_EQ(0u, allocations.Get());
    EXPECT_EQ(std::tuple(true, false, 415), std::tuple(bTimer, bTransport, uRejectCode));
}

TEST_F(CSipEpProvisionSupplierTest, GatewaysComeAndGoWithTheirRowsAndShareTheirTransports)
{
    // TCP is enabled before "second" exists. The new row must take over the transports of the
    // others, since all rows of that table are alike.
    EXPECT_EQ("Yes", Run({"TransportConfig[GatewayName=default].TcpEnable=Enable", "InsertGateway Name=second",
                          "NeedRestartInfo"}));
    // UDP is switched off through "second" only, and the loop below finds it gone from "default"
    // too: both are left with TCP alone.
    Configure({"TransportConfig[GatewayName=second].UdpEnable=Disable",
               "GwSpecificProxy[GatewayName=second].EnableConfig=Enable",
               "GwSpecificProxy[GatewayName=second].HomeDomainHost=\"own.example:0\""});
    for (const char* pszGateway : {"default", "second"})
    {
        const SGatewayConfig stConfig = GetProvision().GetGatewayConfig(pszGateway);
        EXPECT_EQ(eTCP, stConfig.m_uTransports);
        // Only "second" has its own configuration enabled, so the two sides are both true for it
        // and both false for "default".
        EXPECT_EQ(*pszGateway == 's', stConfig.m_homeDomainProxy.GetHost() == "own.example");
    }
    EXPECT_EQ("", Run({"RegistrationRefresh"}));
    EXPECT_EQ("register default, register second", m_pService->m_diary.Take());

    EXPECT_EQ("", Run({"Gateway[Name=second].Delete=Delete"}));
    // Each printed row ends with a semicolon. The settings of the deleted gateway go at once,
    // leaving one row, while its status row stays until the restart.
    EXPECT_EQ(1, std::ranges::count(Run({"GwSpecificProxy"}), ';'));
    EXPECT_EQ(2, std::ranges::count(Run({"GatewayStatus"}), ';')); // It runs on.
    Restart("SipEp");
    EXPECT_EQ(std::vector<CString>{"default"}, GetProvision().GetGatewayNames());
}

TEST_F(CSipEpProvisionSupplierTest, OffersEachRequestTheCredentialsThatSuitIt)
{
    // The place in this list becomes the row index, and rows are offered in that order. The cells
    // are set one by one, so a row is incomplete for a while, as the last one remains.
    const std::vector<std::vector<std::string>> vecRows = {
        {"ApplyTo=Endpoint", "EpId=Port2", "Username=line", "ValidateRealm=Disable"},
        {"ApplyTo=Gateway", "GatewayName=other", "Username=gateway", "ValidateRealm=Disable"},
        {"ApplyTo=Username", "Username=\"+100\"", "ValidateRealm=Disable"},
        {"ApplyTo=Unit", "Username=unit", "ValidateRealm=Enable", "Realm=home"},
        {"ValidateRealm=Disable"}, // Not filled in.
    };
    for (size_t u = 0; u < vecRows.size(); ++u)
    {
        for (const std::string& rstrCell : vecRows[u])
        {
            ASSERT_EQ("", Run({"Authentication[Index=" + std::to_string(u + 1) + "]." + rstrCell})) << rstrCell;
        }
    }
    const auto offer = [&](const char* pszGateway, const char* pszEndpoint, const char* pszRealm, const char* pszUser) {
        std::string strUsers;
        unsigned uCursor = 0;
        // The call moves the cursor on, so each round yields the next row that fits, until there
        // is none.
        while (const auto credentials =
                   GetProvision().AuthGetNextUserPass(pszGateway, {0, pszEndpoint}, pszRealm, pszUser, uCursor))
        {
            strUsers += credentials->m_strUser.CStr() + std::string(" ");
        }
        return strUsers;
    };
    // Here every filled row fits: by endpoint, by gateway, by user name and, for the unit, by the
    // realm "home".
    EXPECT_EQ("line gateway +100 unit ", offer("other", "Port2", "home", "+100"));
    // Nothing fits: another endpoint, another gateway, the realm "away" instead of "home", and
    // "100" is not "+100".
    EXPECT_EQ("", offer("default", "Port1", "away", "100"));
    EXPECT_EQ("", Run({"InteropIgnorePlusInUsername=Enable"}));
    // With the plus ignored the third row fits, and the name is offered as the request has it,
    // "100".
    EXPECT_EQ("100 ", offer("default", "Port1", "away", "100"));
    EXPECT_EQ("", Run({"UserAgent[EpId=Port1].Username=\"+100\""}));
    // The request's name matches no row, but the endpoint's own name does, and that is the one
    // offered. Port3 has no such name, so it gets nothing.
    EXPECT_EQ("+100 ", offer("default", "Port1", "away", "anonymous"));
    EXPECT_EQ("", offer("default", "Port3", "away", "anonymous"));

    // From line, gateway, +100, unit: moving row 4 up gives line, gateway, unit, +100; deleting
    // row 1 gives gateway, unit, +100; moving row 1 down gives unit, gateway, +100.
    EXPECT_EQ("", Run({"Authentication[Index=4].Up=Up", "Authentication[Index=1].Delete=Delete",
                       "Authentication[Index=1].Down=Down"}));
    EXPECT_EQ("unit gateway +100 ", offer("other", "Port2", "home", "+100"));
    // One row was deleted, yet the table still shows twenty.
    EXPECT_EQ(20, std::ranges::count(Run({"Authentication"}), ';'));
}

TEST_F(CSipEpProvisionSupplierTest, AnExportRebuildsTheTables)
{
    // Export asks in the name of "admin", so this user needs the rights before the first export.
    GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", true,
                                                                         IUsersConfigEvents::eRIGHTS_READ_WRITE);
    Restart("SipEp");
    const std::string strFresh = Export();
    // Index 123 is the last row: the first twenty, then 100 and 3 more.
    Configure({"InsertGateway Name=second", "Gateway[Name=second].Port=5070", "InsertAuthentication Number=100",
               "InsertAuthentication Number=3", "Authentication[Index=123].Password=secret", "RegistrationInsertUser",
               "RegistrationUsers[Index=1].Username=trunk", "ErrorMappingInsertSipToCause SipCode=486 Cause=21",
               "ErrorMappingInsertCauseToSip Cause=17 SipCode=600"});
    const std::string strChanged = Export();
    EXPECT_NE(strChanged.npos, strChanged.find("Password=secret"));

    // The script of the fresh state runs over the changed one, so it has to remove the added rows
    // as well as reset values. The next part goes the other way and has to create them again,
    // password included.
    EXPECT_EQ("", Script(strFresh));
    Restart("SipEp");
    EXPECT_EQ(strFresh, Export());
    EXPECT_FALSE(GetProvision().GetErrorMappingSipToCause(486));
    EXPECT_EQ("", Script(strChanged));
    Restart("SipEp");
    EXPECT_EQ(strChanged, Export());
    EXPECT_EQ(21u, GetProvision().GetErrorMappingSipToCause(486));
    EXPECT_EQ(600u, GetProvision().GetErrorMappingCauseToSip(17));
    // The user row names no gateway, so it is registered through "second" as well, under the name
    // "Unit/" plus its user name.
    EXPECT_EQ(std::vector<CString>{"Unit/trunk"}, GetProvision().GetUnitRegistrations("second"));
}

TEST_F(CSipEpProvisionSupplierTest, PlansOneTlsConnectionForEachServer)
{
    // Steps add up, over registrar "a" and alternate destination "d". Roles with the same server
    // share a connection: keep-alive follows the proxy from "a" to "b", the outbound host "c" then
    // takes all three, the alternate destination draws keep-alive to "d", and Ping needs no
    // connection, so "d" drops out.
    const struct
    {
        const char* m_pszSetting;
        const char* m_pszPlan; // With the roles: registrar, proxy, keep-alive.
    } astSTEPS[] = {
        {"DefaultStaticProxyHomeDomainHost=\"a:0\"", "a:RPK "},
        {"DefaultStaticProxyHomeDomainHost=\"b:0\"", "a:R b:PK "},
        {"DefaultStaticProxyOutboundHost=\"c:0\"", "c:RPK "},
        {"SipKeepAliveDestination=AlternateDestination", "c:RP d:K "},
        {"SipKeepAliveMethod=Ping", "c:RP "},
    };
    Configure({"TransportConfig[GatewayName=default].TlsEnable=Enable", "DefaultStaticRegistrarServerHost=\"a:0\"",
               "SipKeepAliveMethod=SipOptions",
               "GwKeepAliveAlternateDestination[GatewayName=default].AlternateDestination=\"d:0\""});
    for (const auto& rstStep : astSTEPS)
    {
        Configure({rstStep.m_pszSetting});
        std::string strPlan;
        for (const auto& rst : GetProvision().GetTlsPersistentConnections("default"))
        {
            strPlan += std::string(rst.m_peer.GetHost().CStr()) + ':' + (rst.m_bRegistrar ? "R" : "") +
                       (rst.m_bProxy ? "P" : "") + (rst.m_bKeepAlive ? "K " : " ");
        }
        EXPECT_EQ(rstStep.m_pszPlan, strPlan);
        // The plan has one space for each connection, and the status table one semicolon for each
        // row, so both must list the same number.
        EXPECT_EQ(std::ranges::count(strPlan, ' '), std::ranges::count(Run({"TlsPersistentConnectionStatus"}), ';'));
    }
}

TEST_F(CSipEpProvisionSupplierTest, AGatewayWithinTheUnitKnowsNoServers)
{
    // Gateway "a" is bound to "Loop", within the unit. TLS and the unit's user are configured all
    // the same, to show that they do not reach it.
    Configure({"InsertGateway Name=a", "Gateway[Name=a].NetworkInterface=Loop", "RegistrationInsertUser",
               "RegistrationUsers[Index=1].Username=trunk", "TransportConfig[GatewayName=a].TlsEnable=Enable"});
    for (const char* pszGateway : {"a", "default"})
    {
        const bool bInternal = *pszGateway == 'a';
        EXPECT_EQ(bInternal ? eUDP : eTLS, GetProvision().GetGatewayConfig(pszGateway).m_uTransports);
        EXPECT_EQ(bInternal, GetProvision().GetTlsPersistentConnections(pszGateway).empty());
        EXPECT_EQ(bInternal, GetProvision().GetUnitRegistrations(pszGateway).empty());
    }
    // The UDP of the internal gateway does not count among the transports of the unit.
    EXPECT_EQ(eTLS, GetProvision().GetTransports());
}

TEST_F(CSipEpProvisionSupplierTest, AGatewayIsReadyWhenItHasProvedAllThatIsAskedOfIt)
{
    // No keep-alive is configured yet, so a result of one is not announced.
    EXPECT_EQ("", Report([](CSipEpStatus& r) { r.OnKeepAlive("default", {"a", 0}, true, false); }));
    Configure({"SipKeepAliveMethod=Ping", "DefaultUserRegistrationUnregisteredBehavior=DisableGateway",
               "RegistrationInsertUser", "RegistrationUsers[Index=1].Username=trunk"});
    // Joins the state shown to the operator with the last readiness told to the owner, '+' or '-',
    // as the two must agree.
    const auto state = [&] { return Run({"GatewayStatus[Name=default].State"}) + (m_pService->m_bReady ? '+' : '-'); };
    // Started, linked and listening is not enough here: the server must also answer the
    // keep-alive, and the unit's user must be registered, because that is set to disable the
    // gateway otherwise.
    Report([](CSipEpStatus& r) {
        r.SetPhase("default", CSipEpStatus::EPhase::eSTARTED);
        r.OnLinkState("default", true);
        r.OnListeningState("default", EListeningState::eOPEN);
    });
    EXPECT_EQ("Server unreachable-", state());
    EXPECT_EQ("SipKeepAliveServerReachable", Report([](CSipEpStatus& r) {
                  r.OnKeepAlive("default", {"a", 0}, true, false);
              }));
    ReportRegistration("Unit/trunk", eREGSTATUS_CREATED);
    EXPECT_EQ("Unregistered-", state());
    EXPECT_EQ("UserRegistered", ReportRegistration("Unit/trunk", eREGSTATUS_REGISTERED));
    EXPECT_EQ("Ready+", state());
    // A lost link takes readiness away, whatever was proved before.
    Report([](CSipEpStatus& r) { r.OnLinkState("default", false); });
    EXPECT_FALSE(m_pService->m_bReady);
    EXPECT_EQ("", Report([](CSipEpStatus& r) {
                  r.SetPhase("default", CSipEpStatus::EPhase::eSTOPPING);
                  r.OnKeepAlive("default", {"a", 0}, true, false);
              }));
}

TEST_F(CSipEpProvisionSupplierTest, APortGoesToOneGatewayAndToDefaultFirst)
{
    // "A" sorts before "default" and shares its port, so "default" can win only by its special
    // rank. Between "b" and "c", both on 5070, the first keeps the port.
    Configure({"InsertGateway Name=A", "InsertGateway Name=b", "InsertGateway Name=c", "InsertGateway Name=v",
               "Gateway[Name=b].Port=5070", "Gateway[Name=c].Port=5070", "Gateway[Name=v].NetworkInterface=Voice"});
    for (const char* pszTransport : {"UdpEnable", "TlsEnable"}) // With TLS all have the same port but "v".
    {
        Configure({std::string("TransportConfig[GatewayName=default].") + pszTransport + "=Enable"});
        std::string strTaken;
        for (const CString& rstrGateway : GetProvision().GetGatewayNames())
        {
            strTaken += GetProvision().GetGatewayConfig(rstrGateway).m_bPortTaken ? rstrGateway.CStr() : "";
        }
        // With UDP, "A" loses to "default" and "c" to "b". With TLS the separate ports no longer
        // help "b", so it loses too, while "v" listens on another interface.
        EXPECT_EQ(*pszTransport == 'U' ? "Ac" : "Abc", strTaken);
    }
}

TEST_F(CSipEpProvisionSupplierTest, TellsOnceThatAGatewayCannotListenAndBlamesNoServer)
{
    Configure({"SipKeepAliveMethod=Ping"});
    // The same failure is reported twice: the first pass must announce it, the second must stay
    // silent.
    for (const char* pszMessage : {"GatewayCannotListen", ""}) // It tries again and again.
    {
        EXPECT_EQ(pszMessage, Report([](CSipEpStatus& r) {
                      r.OnListeningState("default", EListeningState::eOPENING_UDP);
                      r.OnListeningState("default", EListeningState::eSOCKET_ERR);
                  }));
    }
    // Ping is on and no server has answered, but the state names the port, as a gateway that
    // cannot listen proves nothing about the server.
    EXPECT_EQ("Cannot listen: the port may be in use", Run({"GatewayStatus[Name=default].State"}));
}

TEST_F(CSipEpProvisionSupplierTest, AnEndpointThatIsToRegisterIsAtFaultUntilItHas)
{
    Configure({"UserAgent[EpId=Port1].Register=Enable", "DefaultRegistrationUnregisteredBehavior=Disable"});
    Report([](CSipEpStatus& r) { r.UpdateEpRegistrationFault(); });
    EXPECT_FALSE(m_pService->m_mapFaults["Port2"]);
    // The order matters: a registration after CREATED is announced as new, one after REFRESHING as
    // refreshed. While it is being refreshed the earlier one still holds, so there is no fault.
    const struct
    {
        IRegistrationObserver::ERegStatus m_eStatus;
        const char* m_pszMessage;
        bool m_bFault;
    } astSTEPS[] = {
        {eREGSTATUS_CREATED, "", true},
        {eREGSTATUS_REGISTERED, "EndpointRegistered", false},
        {eREGSTATUS_REFRESHING, "", false},
        {eREGSTATUS_REGISTERED, "EndpointRegisrationRefreshed", false},
        {eREGSTATUS_AUTH_FAILED, "EndpointRegisrationFailAuthentication", true},
    };
    for (const auto& rstStep : astSTEPS)
    {
        EXPECT_EQ(rstStep.m_pszMessage, ReportRegistration("Port1", rstStep.m_eStatus));
        EXPECT_EQ(rstStep.m_bFault, m_pService->m_mapFaults["Port1"]) << rstStep.m_eStatus;
    }
    EXPECT_EQ("Port1 registrar:5060",
              Run({"RegistrationStatus[Index=1].Endpoint", "RegistrationStatus[Index=1].Registrar"}));
    // A deleted registration takes its row out of the status table.
    ReportRegistration("Port1", eREGSTATUS_DELETED);
    EXPECT_EQ("", Run({"RegistrationStatus"}));
}

} // namespace JxTech
