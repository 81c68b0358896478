/*
 * Tests the CRout service from outside: rows are written by script, applied, and judged by the
 * status tables and by calls from a gateway to two ports. Rows and running rules are separate
 * states: a changed row takes effect with ApplyConfig, automatic routes at once. ReadRules shows
 * what runs, ReadHuntNames what the rows hold. Several tests check again after Restart that the
 * state was kept.
 */
#include "CRoutingUnit.h"
#include "Config/CVornCatalogManager.h"
#include "Config/IVornIEConfigCtrl.h"
#include "Config/Validators.h"
#include "GeneratedDefs/CRout.h"
#include "NlmCore/CNlmCoreSyslogLogger.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using CCells = std::vector<std::string>;

// The order counts: ReadAll gives one line per table in this order, and the expected texts are
// laid out by it.
constexpr const char* ms_apszTABLES[] = {"Route",
                                         "MappingType",
                                         "MappingExpression",
                                         "Hunt",
                                         "SignalingProperties",
                                         "SipHeadersTranslation",
                                         "CallPropertiesTranslation",
                                         "SipRedirect"};

class CCRoutServiceTest : public testing::Test, protected CRoutingUnit
{
protected:
    // The rows refer to one another: the route names hunt h, mappings m and n and properties p,
    // and p names c and s. Some lists are written loosely: "SIP-gw ,, isdn-a-b" must come back as
    // "sip-gw, isdn-a-b", and "17,034," as "17, 34". A failed ASSERT ends only this helper, not
    // the test that called it.
    void AddRulesOfEveryKind()
    {
        const std::pair<const char*, CCells> aROWS[] = {
            {"Route",
             {"SourceCriteria=SIP-gw ,, isdn-a-b", "PropertiesCriteria=CalledE164", "ExpressionCriteria=9",
              "Destination=hunt-h", "Mappings=m,n", "SignalingProperties=p"}},
            {"MappingType", {"Name=m", "Criteria=CalledE164", "Transformation=CalledE164"}},
            {"MappingType", {"Name=n", "Criteria=LastDivertingPublicTypeOfNumber", "Transformation=CallingPi"}},
            {"MappingExpression", {"Name=n", "Criteria=national", "Transformation=restricted", "SubMappings=a,b"}},
            {"MappingExpression", {"Name=m", "Criteria=9(.*)", "Transformation=\\\\1"}},
            {"Hunt",
             {"Name=h", "Destinations=fxs-Port2,fxs-Port1", "SelectionAlgorithm=Cyclic", "Timeout=30",
              "Causes=17,034,"}},
            {"SignalingProperties",
             {"Name=p", "EarlyConnect=Enable", "DestinationHost=far", "Allow180Sdp=Disable", "Privacy=Rpid",
              "CallPropertiesTranslation=c", "SipHeadersTranslation=s"}},
            {"SipHeadersTranslation",
             {"Name=s", "SipHeader=IdentityHeaderFriendlyName", "BuiltFrom=FixValue", "FixValue=Ann"}},
            {"CallPropertiesTranslation", {"Name=c", "CallProperty=CalledName", "BuiltFrom=ToHeaderUserPart"}},
            {"SipRedirect", {"Name=r1", "DestinationHost=elsewhere"}},
        };
        for (const auto& [pszTable, rCells] : aROWS)
        {
            ASSERT_EQ(AddRow(pszTable, rCells), "") << pszTable;
        }
        ASSERT_EQ(Script("CRout.ApplyConfig"), "");
    }

    // Each reply gets a line break, so an empty table still leaves an empty line, and the position
    // tells the table.
    std::string ReadAll(const char* pszSuffix)
    {
        std::string strAll;
        for (const char* pszTable : ms_apszTABLES)
        {
            strAll += Script(std::string("CRout.") + pszTable + pszSuffix) + '\n';
        }
        return strAll;
    }
    std::string ReadRules() { return ReadAll("Status"); }

    std::string ReadHuntNames()
    {
        std::string strScript;
        // Each row in the reply ends with a semicolon, so counting them gives the number of rows,
        // as long as no cell holds one. The names are then asked for in one script, whose replies
        // come back separated by blanks.
        for (long n = 1, nRows = std::ranges::count(Script("CRout.Hunt"), ';'); n <= nRows; ++n)
        {
            strScript += "CRout.Hunt[Index=" + std::to_string(n) + "].Name\n";
        }
        return Script(strScript);
    }

    std::string Call(const char* pszNumber)
    {
        m_rGateway.Dial(pszNumber);
        const std::string strHeard = Heard();
        m_rGateway.HangUp();
        // Discards what the hang-up brings, so that it does not turn up in the next call's answer.
        Heard();
        return strHeard;
    }
};

// In the expressions m stands before n, although n was written first, since they follow the order
// of the mappings. The first Disable and the second Enable of p belong to cells that
// AddRulesOfEveryKind does not write.
constexpr char szRULES_OF_EVERY_KIND[] = "1|User|sip-gw, isdn-a-b|CalledE164|9|hunt-h|m, n|p;\n"
                                         "1|m|CalledE164|CalledE164;2|n|LastDivertingPublicTypeOfNumber|CallingPi;\n"
                                         "1|m|9(.*)|\\1|;2|n|national|restricted|a, b;\n"
                                         "1|h|fxs-Port2, fxs-Port1|Cyclic|30|17, 34;\n"
                                         "1|p|Enable|Disable|far|Disable|Enable|Rpid|c|s;\n"
                                         "1|s|IdentityHeaderFriendlyName|FixValue|Ann;\n"
                                         "1|c|CalledName|ToHeaderUserPart|;\n"
                                         "1|r1|elsewhere;\n";

TEST_F(CCRoutServiceTest, RoutesByWhatWasAppliedAlsoAfterARestart)
{
    EXPECT_EQ(Call("91001"), "gw release 3");
    AddRulesOfEveryKind();
    EXPECT_EQ(ReadRules(), szRULES_OF_EVERY_KIND);
    EXPECT_EQ(Script("CRout.InterfaceStatus"), "1|sip-gw;2|fxs-Port1;3|fxs-Port2;");
    EXPECT_EQ(Script("CRout.HuntStatus[Index=2].Name"), "CsbErrNotFound");

    // The number fits the criterion 9, mapping m strips the 9 by 9(.*) and leaves 1001, and hunt h
    // tries Port2 first. The properties p add early connect and the host far, and their header
    // translation s the name Ann.
    m_rGateway.Dial("91001");
    EXPECT_EQ(Heard(), "Port2 setup");
    EXPECT_EQ(m_rPort2.GetProperties().ToString().View(),
              "ec=1|ed=0|sippriv=3|e164=1001|name=|host=far|sipidfrname=Ann");
    m_rGateway.HangUp();
    Heard();

    Restart();
    EXPECT_EQ(ReadRules(), szRULES_OF_EVERY_KIND);
    // Writing the cell changes no routing: the next call still reaches Port2, and only the apply
    // moves it to Port1.
    EXPECT_EQ(Script("CRout.Route[Index=1].Destination=fxs-Port1"), "");
    EXPECT_EQ(Call("91001"), "Port2 setup");
    EXPECT_EQ(Script("CRout.ApplyConfig"), "");
    EXPECT_EQ(Call("91001"), "Port1 setup");
}

// Each row uses one header name as its own name, its target and its value, so a value under a
// wrong property tells which header went there. The list of names ends with a comma, which must do
// no harm.
TEST_F(CCRoutServiceTest, EachSipHeaderIsWrittenWhereItsNameSays)
{
    const auto aHEADERS = {"FromHeaderHostPart",        "FromHeaderUserPart",     "ToHeaderHostPart",
                           "ToHeaderUserPart",          "RequestLineHostPart",    "RequestLineUserPart",
                           "IdentityHeaderHostPart",    "IdentityHeaderUserPart", "IdentityHeaderPhoneNumber",
                           "IdentityHeaderFriendlyName"};
    std::string strNames;
    for (const std::string strHeader : aHEADERS)
    {
        strNames += strHeader + ',';
        AddRow("SipHeadersTranslation",
               {"Name=" + strHeader, "SipHeader=" + strHeader, "BuiltFrom=FixValue", "FixValue=" + strHeader});
    }
    AddRow("SignalingProperties", {"Name=p", "SipHeadersTranslation=" + strNames});
    AddRow("Route", {"SourceCriteria=sip-gw", "Destination=fxs-Port1", "SignalingProperties=p"});
    EXPECT_EQ(Script("CRout.ApplyConfig"), "");
    m_rGateway.Dial("1");
    ASSERT_EQ(Heard(), "Port1 setup");
    EXPECT_EQ(m_rPort1.GetProperties().ToString().View(),
              "ec=0|ed=0|sippriv=disabled|e164=1|host=|sipfromhst=FromHeaderHostPart|sipfromusr=FromHeaderUserPart|"
              "sipidhst=IdentityHeaderHostPart|sipidusr=IdentityHeaderUserPart|sipidtel=IdentityHeaderPhoneNumber|"
              "sipidfrname=IdentityHeaderFriendlyName|siprqthst=RequestLineHostPart|siprqtusr=RequestLineUserPart|"
              "siptohst=ToHeaderHostPart|siptousr=ToHeaderUserPart");
}

TEST_F(CCRoutServiceTest, AnExportedScriptMakesTheSameRules)
{
    AddRulesOfEveryKind();
    CVector<CVornConfigCommandId> vecLines;
    ASSERT_EQ(QueryCtrl<IVornIEConfigCtrl>("CRout")->ExportCurrentConfigS("admin", false, vecLines), resS_OK);
    std::string strScript;
    for (const CVornConfigCommandId& rLine : vecLines)
    {
        CString strLine;
        CLanguageEngineCommands::BuildAssignationLine(rLine, strLine);
        strScript += strLine.View();
    }

    // The running rules must first differ from the exported ones, otherwise equal rules at the end
    // would prove nothing. Hence the single other row, applied after the tables are cleared.
    for (const char* pszTable : ms_apszTABLES)
    {
        EXPECT_EQ(Script(std::string("CRout.") + pszTable + ".DeleteAllRows"), "");
    }
    AddRow("SipRedirect", {"Name=other"});
    Script("CRout.ApplyConfig");
    EXPECT_EQ(ReadRules(), "\n\n\n\n\n\n\n1|other|;\n");
    // No ApplyConfig follows, so the script has to apply its rows itself. It must also remove the
    // row other, which would show up beside r1.
    EXPECT_EQ(Script(strScript), "");
    EXPECT_EQ(ReadRules(), szRULES_OF_EVERY_KIND);
}

TEST_F(CCRoutServiceTest, RollsBackToWhatRunsForGood)
{
    // Makes 84 ids in 503 characters. JoinList writes a blank after each comma, so the same list
    // taken from the rule has 586.
    std::string strTight = "fxs-1";
    while (strTight.size() < 500)
    {
        strTight += ",fxs-1";
    }
    AddRulesOfEveryKind();
    AddRow("Hunt", {"Name=tight", "Destinations=" + strTight});
    // Without destinations the row makes no rule, so the rollback, which goes by the rules, leaves
    // only h and tight.
    AddRow("Hunt", {"Name=invalid"});
    Script("CRout.ApplyConfig\nCRout.AutoRouting[EpId=Port1].AutoRoutingGateway=gw\nCRout.AutoRoutingEnable=Enable");
    m_spManager->SetInterfaceInfo(m_rPort1.m_id, "1001", "", "");
    Heard();
    const std::string strRules = ReadRules();

    // Three kinds of edit: rows deleted, a row added, a cell changed. The rollback must undo them
    // all and leave nothing marked as modified.
    EXPECT_EQ(Script("CRout.DeleteAllRoutes\nCRout.InsertSipRedirect\nCRout.MappingType[Index=1].Name=x"), "");
    EXPECT_EQ(Script("CRout.RollbackConfig\nCRout.ConfigModifiedStatus"), "No");
    EXPECT_EQ(ReadHuntNames(), "h tight");
    // Automatic routes run too, but must not become rows: only the written route is left.
    EXPECT_EQ(std::ranges::count(Script("CRout.Route"), ';'), 1);

    Restart();
    Heard();
    EXPECT_EQ(ReadRules(), strRules);
}

// Writes each symbol of the listed columns into row 1, applies it and expects the same symbol from
// the status table. This needs a row 1 in each of these tables that still makes a rule whatever
// symbol is set.
TEST_F(CCRoutServiceTest, EveryChoiceComesBackAsItWasWritten)
{
    AddRulesOfEveryKind();
    // The route must stay valid with each property that the loop selects, so its expression has to
    // suit them all.
    Script("CRout.Route[Index=1].ExpressionCriteria=\"<default>\"");
    using namespace MixObject;
    for (const auto uColumnar : {CRoutRoutePropertiesCriteria, CRoutMappingTypeCriteria, CRoutMappingTypeTransformation,
                                 CRoutHuntSelectionAlgorithm, CRoutSignalingPropertiesPrivacy,
                                 CRoutSipHeadersTranslationSipHeader, CRoutSipHeadersTranslationBuiltFrom,
                                 CRoutCallPropertiesTranslationCallProperty, CRoutCallPropertiesTranslationBuiltFrom})
    {
        const CMixObjectInformation column = GetMixObject(uColumnar);
        const std::string strTable(GetMixObject(column.GetTable()).GetIdentifier());
        const std::string strCell =
            "[Index=1]." + std::string(column.GetIdentifier().substr(
                               column.GetIdentifier().starts_with(strTable) ? strTable.size() : 0));
        CMixValue values, symbols;
        ASSERT_EQ(column.GetEnumValues(values, symbols), resS_OK);
        for (const CMixValue& rSymbol : symbols.GetValueVector())
        {
            const std::string strSymbol(rSymbol.GetText());
            EXPECT_EQ(Script("CRout." + strTable + strCell + '=' + strSymbol + "\nCRout.ApplyConfig\nCRout." +
                             strTable + "Status" + strCell),
                      strSymbol);
        }
    }
}

TEST_F(CCRoutServiceTest, MovesRowsAndKnowsThatTheyChanged)
{
    for (const char* pszName : {"Name=a", "Name=b", "Name=c"})
    {
        AddRow("Hunt", {pszName});
    }
    // Each step starts from the names that the one before left. Up in row 1 moves nothing, Up in
    // row 3 turns a b c into a c b, and Insert puts the new row before the one at its index, so d
    // becomes the second of c d a b.
    const std::pair<const char*, const char*> aSTEPS[] = {
        {"Hunt[Index=1].Up=Up", "a b c"},
        {"Hunt[Index=3].Up=Up", "a c b"},
        {"Hunt[Index=1].Down=Down", "c a b"},
        {"Hunt[Index=2].Insert=Insert\nCRout.Hunt[Index=2].Name=d", "c d a b"},
        {"Hunt[Index=1].Delete=Delete", "d a b"},
        {"Hunt[Index=3].Delete=Delete", "d a"},
        {"Hunt.DeleteAllRows", ""},
    };
    for (const auto& [pszLine, pszNames] : aSTEPS)
    {
        // Clears the modified mark before the step. The rows hold only names and make no rules, so
        // the reply is not looked at.
        Script("CRout.ApplyConfig");
        const std::string strBefore = ReadHuntNames();
        // While m_bSimulated is set, the line and even DeleteAllHunts must leave both the rows and
        // the mark alone.
        m_bSimulated = true;
        Script(std::string("CRout.") + pszLine + "\nCRout.DeleteAllHunts");
        m_bSimulated = false;
        EXPECT_EQ(ReadHuntNames() + Script("CRout.ConfigModifiedStatus"), strBefore + "No") << pszLine;

        // Yes is expected even for Up in row 1, which leaves the order as it was.
        EXPECT_EQ(Script(std::string("CRout.") + pszLine + "\nCRout.ConfigModifiedStatus"), "Yes") << pszLine;
        Restart();
        EXPECT_EQ(ReadHuntNames(), pszNames);
    }

    // The last step emptied the table, so exactly 40 rows fit, and the next is refused by either
    // way of inserting.
    for (int n = 0; n < 40; ++n)
    {
        EXPECT_EQ(Script("CRout.InsertHunt"), "");
    }
    EXPECT_NE(Script("CRout.InsertHunt"), "");
    EXPECT_NE(Script("CRout.Hunt[Index=1].Insert=Insert"), "");
}

TEST_F(CCRoutServiceTest, RefusesTextsThatMakeNoSense)
{
    Script("CRout.InsertRoute\nCRout.InsertHunt");
    // An interface needs a known type, a hyphen and a name: fxs lacks the hyphen, sip- the name,
    // and cm and foo are not among the types that ParseInterfaceId tries. For causes, blanks
    // around a number and a last comma pass, but a blank inside or an empty element elsewhere does
    // not. 4294967297 would wrap to 1 in 32 bits; ParseCause stops at 429.
    const std::pair<const char*, const char*> aCASES[] = {
        {"Route[Index=1].Destination=fxs", "CsbErrSyntax"},
        {"Route[Index=1].Destination=sip-", "CsbErrSyntax"},
        {"Route[Index=1].Destination=cm-CM", "CsbErrSyntax"},
        {"Route[Index=1].Destination=\"e&m-1\"", ""},
        {"Route[Index=1].SourceCriteria=\"fxs-1, foo-bar\"", "CsbErrSyntax"},
        {"AutoRouting[EpId=Port1].AutoRoutingDestination=gw", "CsbErrSyntax"},
        {"Hunt[Index=1].Destinations=h", "CsbErrSyntax"},
        {"Hunt[Index=1].Causes=\" 1 , 127, \"", ""},
        {"Hunt[Index=1].Causes=0", "CsbErrRange"},
        {"Hunt[Index=1].Causes=4294967297", "CsbErrRange"},
        {"Hunt[Index=1].Causes=\"3 4\"", "CsbErrSyntax"},
        {"Hunt[Index=1].Causes=\"31,,34\"", "CsbErrSyntax"},
        {"Hunt[Index=1].Causes=\",31\"", "CsbErrSyntax"},
    };
    for (const auto& [pszLine, pszReply] : aCASES)
    {
        EXPECT_EQ(Script(std::string("CRout.") + pszLine), pszReply) << pszLine;
    }
}

TEST_F(CCRoutServiceTest, SaysWhatIsWrongWithARowAndMakesNoRuleOfIt)
{
    // The order of the cases matters, since each row is judged when it is added: the first
    // expression of m comes before its type, and the type m comes a second time. The order of
    // sources matters too: sipredirect-r1 draws a complaint with isdn-x first and none with sip-gw
    // first. A uText of 0 stands for a row without complaint.
    const struct
    {
        const char* pszTable;
        CCells cells;
        uint16_t uText;
    } astCASES[] = {
        {"Route", {}, 50010},
        {"Route", {"SourceCriteria=fxs-1"}, 50000},
        {"Route", {"SourceCriteria=fxs-1", "ExpressionCriteria=("}, 50080},
        {"Route", {"SourceCriteria=fxs-1", "PropertiesCriteria=CallingNpi"}, 50040},
        {"Route", {"SourceCriteria=fxs-1", "PropertiesCriteria=DateTime"}, 50190},
        {"Route", {"SourceCriteria=isdn-x, sip-gw", "Destination=sipredirect-r1"}, 50310},
        {"Route", {"SourceCriteria=sip-gw, isdn-x", "Destination=sipredirect-r1"}, 0},
        {"Route", {"SourceCriteria=sip-gw, fxs-1", "Destination=fxo-1"}, 50320},
        {"MappingExpression", {"Name=m", "Criteria=cfb", "Transformation=national"}, 50160},
        {"MappingType", {"Name=lonely"}, 50170},
        {"MappingType", {"Name=m", "Criteria=OriginalDivertingReason", "Transformation=Ton"}, 0},
        {"MappingType", {"Name=m"}, 50180},
        {"MappingExpression", {"Name=m", "Criteria=busy"}, 50200},
        {"MappingExpression", {"Name=m", "Criteria=cfb", "Transformation=\\\\1"}, 50090},
        {"Hunt", {"Name=h"}, 50000},
        {"Hunt", {"Name=h", "Destinations=fxs-1", "Causes="}, 50150},
        {"Hunt", {"Name=h", "Destinations=fxs-1, sip-gw", "Causes=", "SelectionAlgorithm=Simultaneous"}, 50300},
        {"Route", {"SourceCriteria=fxs-1", "Destination=hunt-h"}, 50320},
        {"Route", {"SourceCriteria=sip-gw, route-x", "Destination=hunt-h"}, 0},
        {"Route", {"SourceCriteria=fxs-1", "Destination=hunt-H"}, 50330},
        {"Hunt", {"Name=i", "Destinations=route-x, route-y", "Causes=17"}, 50330},
        {"SipRedirect", {"DestinationHost=far"}, 50020},
    };
    std::map<std::string, int> rows;
    for (const auto& rstCase : astCASES)
    {
        EXPECT_EQ(AddRow(rstCase.pszTable, rstCase.cells), "");
        const CString strText =
            rstCase.uText == 0 ? ""
                               : CVornCatalogManager::Instance()->GetUiDisplayText("CP_ApaSip", "CRout", rstCase.uText,
                                                                                   eSTORAGE_ENTITY_COMPONENTS);
        // A bare number in place of the text means that the catalog has no entry, which the
        // comparison below might not show.
        EXPECT_NE(strText.CStr(), std::to_string(rstCase.uText)) << "the catalog lacks it";
        EXPECT_EQ(Script(std::string("CRout.") + rstCase.pszTable +
                         "[Index=" + std::to_string(++rows[rstCase.pszTable]) + "].ConfigStatus"),
                  strText.CStr());
    }
    EXPECT_EQ(Script("CRout.ApplyConfig"), "ApplyConfigHasWarnings");
    // Not every complaint stops a row. Of the eleven routes the first six make no rule and the
    // last five do, although three of these have the text 50320 or 50330. Of the hunts the third
    // and fourth run, the third without sip-gw. The last four line breaks are the empty tables.
    EXPECT_EQ(ReadRules(), "1|User|sip-gw, "
                           "isdn-x|None||sipredirect-r1||;2|User|sip-gw, fxs-1|None||fxo-1||;3|User|fxs-1|None||"
                           "hunt-h||;4|User|sip-gw, "
                           "route-x|None||hunt-h||;5|User|fxs-1|None||hunt-H||;\n1|m|OriginalDivertingReason|Ton;\n1|m|"
                           "cfb|national|;\n1|h|"
                           "fxs-1|Simultaneous|0|;2|i|route-x, route-y|Sequential|0|17;\n\n\n\n\n");
}

TEST_F(CCRoutServiceTest, AutomaticRoutesNeedNoApply)
{
    m_spManager->SetInterfaceInfo(m_rPort1.m_id, "1001", "ann", "Ann");
    m_spManager->SetInterfaceInfo({"Port3", CCallInterfaceId::nINT_TYPE_FXO}, "1003", "", "");
    m_spManager->SetInterfaceInfo({"no line", CCallInterfaceId::nINT_TYPE_FXS}, "1", "", "");
    // The list of gateways starts with an empty element, which must not hide gw.
    Script("CRout.AutoRouting[EpId=Port1].AutoRoutingGateway=\" "
           ",gw\"\nCRout.AutoRouting[EpId=Port3].AutoRoutingGateway=gw");
    m_bSimulated = true;
    Script("CRout.AutoRoutingEnable=Enable");
    m_bSimulated = false;
    EXPECT_EQ(Call("1001"), "gw release 3");

    // Enabling works without ApplyConfig and does not count as a modified configuration.
    EXPECT_EQ(Script("CRout.AutoRoutingEnable=Enable\nCRout.ConfigModifiedStatus"), "No");
    EXPECT_EQ(Call("1001"), "Port1 setup");
    Script("CRout.AutoRoutingCriteriaType=SipUsername\nCRout.AutoRoutingIncomingMappings=a,b\nCRout."
           "AutoRoutingOutgoingMappings=c\n"
           "CRout.AutoRoutingIncomingSignalingProperties=in\nCRout.AutoRoutingOutgoingSignalingProperties=out");
    // The second pass repeats the checks after a restart. Restart is in the loop's step, so it
    // also runs once after the last pass.
    for (int nStarts = 0; nStarts < 2; ++nStarts, Restart())
    {
        Heard();
        // Port1 yields two routes: from the port to gw with the outgoing mapping c and properties
        // out, and from gw to the port with the incoming a, b and in. The user name ann becomes
        // the expression ann$. The other two interfaces yield none.
        EXPECT_EQ(Script("CRout.RouteStatus"),
                  "1|Auto|fxs-Port1|None||sip-gw|c|out;2|Auto|sip-gw|CalledSipUsername|ann$|fxs-Port1|a, b|in;");
        EXPECT_EQ(Script("CRout.AutoRouting[EpId=Port1].E164\nCRout.AutoRouting[EpId=Port1].Name"), "1001 Ann");
    }
}

TEST_F(CCRoutServiceTest, TellsTheOperatorOfARouteThatLeadsToItself)
{
    const int nServer = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // Port 0 lets the system pick a free UDP port; getsockname then tells which one the logger has
    // to send to.
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t uLength = sizeof address;
    // Whole seconds: a patience under 1000 ms would give 0, which for SO_RCVTIMEO means to wait
    // without end.
    const timeval patience{uPATIENCE_MS / 1000, 0};
    ASSERT_EQ(bind(nServer, reinterpret_cast<sockaddr*>(&address), uLength), 0);
    getsockname(nServer, reinterpret_cast<sockaddr*>(&address), &uLength);
    setsockopt(nServer, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    CFqdn server;
    ExtractIpHostNamePort(("127.0.0.1:" + std::to_string(ntohs(address.sin_port))).c_str(), server, true);
    CNlmCoreSyslogLogger& rLogger = *CNlmCoreSyslogLogger::Instance();
    rLogger.Activate(CThread::eNORMAL);
    rLogger.SetServerFqdn(server);
    rLogger.StartService();

    AddRow("Route",
           {"SourceCriteria=sip-gw", "PropertiesCriteria=CalledE164", "ExpressionCriteria=1", "Destination=fxs-Port1"});
    // The route is among its own sources, so a call that takes it comes back to it. The number 2
    // does not fit the route before and ends up here; the number 1 goes to Port1 and shows that
    // calls are still routed afterwards.
    AddRow("Route", {"SourceCriteria=sip-gw, route-r", "Destination=route-r"});
    Script("CRout.ApplyConfig");
    EXPECT_EQ(Call("2"), "gw release 21");
    // Taken before the gateway dials again, since the id has to be that of the call just released.
    // The hyphen ends the number, so that call 1 is not found in a line about call 12.
    const std::string strTold = "1750-Call router: 10-Call " + std::to_string(m_rGateway.m_uCallId) + '-';
    EXPECT_EQ(Call("1"), "Port1 setup");

    char acLine[2048];
    ssize_t nLength = 0;
    // Skips lines about other things. The length stays positive only when the text was found; a
    // timeout gives -1.
    while ((nLength = recv(nServer, acLine, sizeof acLine, 0)) > 0 &&
           std::string_view(acLine, nLength).find(strTold) == std::string::npos)
    {
    }
    EXPECT_GT(nLength, 0);
    rLogger.Terminate();
    close(nServer);
}

TEST_F(CCRoutServiceTest, NoCallIsLostOrStuckWhileRulesAndNamesChange)
{
    Script("CRout.AutoRouting[EpId=Port1].AutoRoutingGateway=gw\nCRout.AutoRoutingEnable=Enable");
    AddRow("Route", {"SourceCriteria=sip-gw", "PropertiesCriteria=CalledE164", "ExpressionCriteria=1002",
                     "Destination=fxs-Port2"});
    Script("CRout.ApplyConfig");
    // Applies the rules without pause while the main thread calls. The jthread requests the stop
    // and joins when the test ends, also when an ASSERT leaves it early.
    std::jthread administrator([this](const std::stop_token& rStop) {
        while (!rStop.stop_requested())
        {
            EXPECT_EQ(Script("CRout.ApplyConfig\nCRout.InterfaceStatus"), "1|sip-gw;2|fxs-Port1;3|fxs-Port2;");
        }
    });
    for (int n = 0; n < 100; ++n)
    {
        // The user name changes in each round while 1001 stays, so that number must reach Port1 by
        // the automatic route throughout; 1002 takes the written one.
        m_spManager->SetInterfaceInfo(m_rPort1.m_id, "1001", std::to_string(n).c_str(), "");
        ASSERT_EQ(Call("1001"), "Port1 setup");
        ASSERT_EQ(Call("1002"), "Port2 setup");
    }
    // All calls were hung up, so an entry left here would be a stuck one.
    EXPECT_TRUE(LockTable()->IsEmpty());
}

} // namespace

} // namespace JxTech
