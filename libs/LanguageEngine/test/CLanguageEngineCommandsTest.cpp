#include "LanguageEngine/CLanguageEngineCommands.h"

#include "Config/test/CDemoService.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Mix/CompareNames.h"

#include <map>

namespace JxTech
{

namespace
{

// Keeps aliases as the service of scripts does.
// Of all the rest the serializer does nothing, for nobody listens to it.
class CAliases final : public CConfCtrlSerializer
{
public:
    bool GetAliasEntityS(const CString& rstrAlias, const CString& rstrContext, CString& rstrEntity) override
    {
        const auto it = m_mapAliases.find(rstrAlias);
        const bool bFound = it != m_mapAliases.end() && CompareNames(it->second.first, rstrContext) == 0;
        rstrEntity = bFound ? it->second.second : rstrEntity;
        return bFound;
    }
    bool AddAliasS(const CString&, const CString& rstrAlias, const CString& rstrEntity,
                   const CString& rstrContext) override
    {
        return m_mapAliases.try_emplace(rstrAlias, rstrContext, rstrEntity).second;
    }
    bool RemoveAliasS(const CString&, const CString& rstrAlias) override { return m_mapAliases.erase(rstrAlias) != 0; }

    struct SLess
    {
        bool operator()(const CString& rstrA, const CString& rstrB) const { return CompareNames(rstrA, rstrB) < 0; }
    };
    std::map<CString, std::pair<CString, CString>, SLess> m_mapAliases; // Context and entity.
};

} // namespace

// Runs scripts against the service "Demo", and writes down what the engine tells.
class CLanguageEngineCommandsTest : public CDemoTest, protected ILanguageEngineListener
{
protected:
    CLanguageEngineCommandsTest() { Start(); }

    std::string Run(std::string_view script)
    {
        m_strLog.clear();
        m_engine.Reset();
        m_engine.ProcessText(script, true, &m_result);
        return m_strLog;
    }

    bool OnAssignResult(bool bAvailable, const CVornConfigObjectId& rStatement, const CString& rstrValue,
                        const CVornConfigRequestInfo& rReply) override
    {
        return Log(ToText(rStatement) + '=' + rstrValue.CStr(), bAvailable, rReply);
    }
    bool OnEvaluateResult(bool bAvailable, const CVornConfigObjectId& rStatement,
                          const CVornConfigRequestInfo& rReply) override
    {
        return Log(ToText(rStatement), bAvailable, rReply);
    }
    bool OnAddAliasResult(bool bEntityValid, bool bReserved, const CString& rstrAlias, const CString& rstrEntity,
                          const CVornConfigRequestInfo& rReply) override
    {
        return Log(std::string(rstrAlias) + "->" + rstrEntity.CStr() + (bEntityValid ? "" : " invalid") +
                       (bReserved ? " reserved" : ""),
                   true, rReply);
    }
    bool OnRemoveAliasResult(const CString& rstrAlias, const CVornConfigRequestInfo& rReply) override
    {
        return Log("-" + std::string(rstrAlias), true, rReply);
    }
    bool OnParseError() override { return Log("?", true, {}); }
    bool CheckServiceAvailable(const CString& rstrService) override
    {
        return CompareNames(rstrService, "Stopped") != 0;
    }
    bool IsSimulatedRun() override { return m_bSimulated; }
    CString GetRequesterName() override { return m_pszUser; }
    std::shared_ptr<IConfCtrl> GetConfCtrl() override { return m_spAliases; }

    static std::string ToText(const CVornConfigObjectId& r)
    {
        std::string strText(r.m_strService);
        strText += r.m_strObject.IsEmpty() ? "" : "." + std::string(r.m_strObject);
        strText += r.m_strKey.IsEmpty() ? "" : "[" + std::string(r.m_strKey) + "]";
        return strText += r.m_strColumn.IsEmpty() ? "" : "." + std::string(r.m_strColumn);
    }
    bool Log(const std::string& rstrWhat, bool bAvailable, const CVornConfigRequestInfo& rReply)
    {
        m_bLastLine = m_engine.IsLastLine();
        m_strLog += std::to_string(m_engine.GetLineNumber()) + " " + rstrWhat + " " +
                    (bAvailable ? rReply.m_strKey.CStr() : "unavailable") + "\n";
        return m_engine.GetLineNumber() != m_uStopAt;
    }

    CLanguageEngineCommands m_engine{*this};
    std::shared_ptr<CAliases> m_spAliases = std::make_shared<CAliases>();
    const char* m_pszUser = "admin";
    bool m_bSimulated = false;
    unsigned m_uStopAt = 0;
    bool m_bLastLine = false;
    CMixValue m_result;
    std::string m_strLog;
};

TEST_F(CLanguageEngineCommandsTest, RunsEachKindOfStatement)
{
    EXPECT_EQ(Run("# Comment\r\n"
                  "\t Demo.Name = two words  # \"and\" a comment\r\n"
                  "\n"
                  "demo.NAME\n"
                  "Demo.AddPeer Name=\"a # ]\" Port=5070\n"
                  "Demo.Peers[Name=\"a # ]\"].Port=\"5071\"\n"
                  "Demo.Peers[Name=\"a # ]\"].Port"),
              "2 Demo.Name=two words CsbOkWritten\n"
              "4 demo.NAME CsbOkExecuted\n"
              "5 Demo.AddPeer CsbOkExecuted\n"
              "6 Demo.Peers[Name=\"a # ]\"].Port=5071 CsbOkWritten\n"
              "7 Demo.Peers[Name=\"a # ]\"].Port CsbOkExecuted\n");
    EXPECT_EQ(m_result.GetUInt32(), 5071u);
    EXPECT_EQ(Run("Demo.Peers.DeleteAllRows"), "1 Demo.Peers.DeleteAllRows CsbOkExecuted\n");
    EXPECT_EQ(Request({"Demo", "Peers", {}, {}}), "[[Name Address Port Password Delete]]");
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "two words");
}

TEST_F(CLanguageEngineCommandsTest, TellsWhatIsWrong)
{
    struct SCase
    {
        std::string_view m_line;
        const char* m_pszLog;
    };
    const SCase astCASES[] = {
        {"Demo.Level=12x", "1 Demo.Level=12x CsbErrSyntax\n"},
        {"Demo.Level=99", "1 Demo.Level=99 CsbErrRange\n"},
        {"Demo.Level=13", "1 Demo.Level=13 UnluckyLevel\n"},
        {"Demo.AddPeer Name=", "1 Demo.AddPeer CsbErrSyntax\n"},
        {"Demo.AddPeer Name=\"a", "1 Demo.AddPeer CsbErrSyntax\n"},
        {"Demo.Nothing", "1 Demo.Nothing CsbErrNotFound\n"},
        {"Demo", "1 Demo CsbErrNotFound\n"},
        {"Stopped.Password=mine", "1 Stopped.Password=*** unavailable\n"},
        {"NoSuchService.Thing", "1 NoSuchService.Thing unavailable\n"},
        {"Demo.AddPeer Name=#a", "1 Demo.AddPeer CsbErrSyntax\n"},
        {"Demo.Name=#21", "1 ? \n"},
        {"Demo.Name=\"a", "1 ? \n"},
        {"Demo.Name=a\"b", "1 ? \n"},
        {{"Demo.Name=a\0b", 13}, "1 ? \n"},
        {"Demo.Peers[Name=a].", "1 ? \n"},
        {"Demo.Peers[Name=a]", "1 ? \n"},
        {"Demo.Peers[Name=\"a].Port\"", "1 ? \n"},
        {"Demo.Peers[].Port", "1 ? \n"},
        {"Demo..Name", "1 ? \n"},
        {"Demo.Name;", "1 ? \n"},
        {"Demo=1", "1 ? \n"},
        {"=", "1 ? \n"},
        {"alias", "1 ? \n"},
        {"alias a", "1 ? \n"},
        {"alias a=Demo.Peers[Name=a].Port", "1 ? \n"},
        {"unalias a b", "1 ? \n"},
    };
    for (const SCase& rst : astCASES)
    {
        EXPECT_EQ(Run(rst.m_line), rst.m_pszLog) << rst.m_line;
    }
    EXPECT_EQ(Run("Demo.Name=" + std::string(70000, 'x')), "1 ? \n");
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "default");

    m_pszUser = "guest";
    EXPECT_EQ(Run("Demo.Name=mine"), "1 Demo.Name=mine CsbErrWriteForbidden\n");
}

TEST_F(CLanguageEngineCommandsTest, NeverShowsASecret)
{
    EXPECT_EQ(Run("Demo.Secret=hush\nDemo.Secert=hush"),
              "1 Demo.Secret=*** CsbOkWritten\n2 Demo.Secert=*** CsbErrNotFound\n");
    EXPECT_EQ(Request({"Demo", "Secret", {}, {}}), "hush");
}

TEST_F(CLanguageEngineCommandsTest, NeverShowsTheLoginOfAUrl)
{
    EXPECT_EQ(Run("Demo.Level=ftp://ann:p@/ss@host/a\nDemo.Level=sip:ann@host\nDemo.Name=ftp://a:b@c"),
              "1 Demo.Level=ftp://host/a CsbErrSyntax\n2 Demo.Level=sip:ann@host CsbErrSyntax\n"
              "3 Demo.Name=ftp://c CsbOkWritten\n");
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "ftp://a:b@c");
}

TEST_F(CLanguageEngineCommandsTest, PassesOverAByteOrderMark)
{
    EXPECT_EQ(Run("\uFEFFDemo.Name=a"), "1 Demo.Name=a CsbOkWritten\n");
    EXPECT_TRUE(CLanguageEngineCommands::IsBlank("\uFEFF# Comment\r\n"));
}

TEST_F(CLanguageEngineCommandsTest, ReadsBackEveryText)
{
    for (const char* pszText :
         {"",     " ",        "plain", "a b", " a ",    "\"", "\"a\" \"b\"", "\\", "\\n", "a\\\nb",
          "\r\n", "a\n\nb\n", "#",     "a=b", "[a].b]", "'",  "\t\v\f",      "-a", "a,b", "%s"})
    {
        CString strLine;
        CLanguageEngineCommands::BuildAssignationLine(
            CVornConfigCommandId::Assignment({"Demo", "Secret", {}, {}}, pszText), strLine);
        EXPECT_EQ(strLine.View().find('\n'), strLine.GetSize() - 1) << "One line: " << strLine.CStr();
        Run(strLine.View());
        EXPECT_EQ(Request({"Demo", "Secret", {}, {}}), pszText) << strLine.CStr();
        if (*pszText == '\0')
        {
            continue;
        }

        // The same text as an argument and as a row's key.
        CVornConfigCommandId command = CVornConfigCommandId::Command("Demo", "AddPeer");
        command.AddParam("Name", pszText);
        CLanguageEngineCommands::BuildAssignationLine(command, strLine);
        const CVornConfigObjectId port{"Demo", "Peers", "Port", command.GetText()};
        CString strAssignment;
        CLanguageEngineCommands::BuildAssignationLine(CVornConfigCommandId::Assignment(port, "7"), strAssignment);
        Run("Demo.Peers.DeleteAllRows\n" + std::string(strLine) + std::string(strAssignment));
        EXPECT_EQ(Request({"Demo", "Peers", {}, {}}),
                  "[[Name Address Port Password Delete] [" + std::string(pszText) + "  7  noOp]]")
            << m_strLog;
    }
}

TEST_F(CLanguageEngineCommandsTest, RunsTextInPiecesAndGoesOnAfterAStop)
{
    m_engine.ProcessText("Demo.Name=a\nDemo.Na", false);
    EXPECT_EQ(m_strLog, "1 Demo.Name=a CsbOkWritten\n");
    m_engine.ProcessText("me=b", false);
    m_engine.ProcessText("c", true);
    EXPECT_EQ(m_strLog, "1 Demo.Name=a CsbOkWritten\n2 Demo.Name=bc CsbOkWritten\n");

    m_uStopAt = 1;
    EXPECT_EQ(Run("Demo.Name=a\nDemo.Name=b\nDemo.Name=c"), "1 Demo.Name=a CsbOkWritten\n");
    m_engine.ProcessPendingLines();
    EXPECT_EQ(m_strLog, "1 Demo.Name=a CsbOkWritten\n2 Demo.Name=b CsbOkWritten\n3 Demo.Name=c CsbOkWritten\n");
}

TEST_F(CLanguageEngineCommandsTest, KnowsTheLastStatement)
{
    m_uStopAt = 1;
    Run("Demo.Name=a\n \n# one\n###################### END ######################\r\n");
    EXPECT_TRUE(m_bLastLine);
    Run("Demo.Name=a\nDemo.Name=b");
    EXPECT_FALSE(m_bLastLine);

    EXPECT_TRUE(CLanguageEngineCommands::IsBlank(" \r\n\t# x\n"));
    EXPECT_FALSE(CLanguageEngineCommands::IsBlank("#\nx"));
}

TEST_F(CLanguageEngineCommandsTest, FollowsAliases)
{
    EXPECT_EQ(Run("alias d=demo\n"
                  "alias Friends=d.Peers\n"
                  "alias Place=Demo.Friends.Address\n"
                  "D.AddPeer Name=a\n"
                  "d.friends[Name=a].place=here\n"
                  "unalias Friends\n"
                  "Demo.Friends\n"
                  "unalias Friends\n"
                  "alias a=Demo.Nothing\n"
                  "alias Name=Demo.Level\n"
                  "alias reboot=Demo\n"
                  "alias d=Demo"),
              "1 d->demo CsbOkExecuted\n"
              "2 Friends->d.Peers CsbOkExecuted\n"
              "3 Place->Demo.Friends.Address CsbOkExecuted\n"
              "4 demo.AddPeer CsbOkExecuted\n"
              "5 demo.Peers[Name=a].Address=here CsbOkWritten\n"
              "6 -Friends CsbOkExecuted\n"
              "7 Demo.Friends CsbErrNotFound\n"
              "8 -Friends CsbErrNotFound\n"
              "9 a->Demo.Nothing invalid CsbErrNotFound\n"
              "10 Name->Demo.Level reserved CsbErrFailed\n"
              "11 reboot->Demo reserved CsbErrFailed\n"
              "12 d->Demo CsbErrFailed\n");
    m_spAliases = nullptr;
    EXPECT_EQ(Run("d.Name\nalias x=Demo\nunalias x"),
              "1 d.Name unavailable\n2 x->Demo CsbErrFailed\n3 -x CsbErrNotFound\n");
}

TEST_F(CLanguageEngineCommandsTest, KnowsFormerNames)
{
    EXPECT_EQ(Run("reboot\nLfw.LocalRules[Index=1].State=Enable\nIsdn.PrimaryRateInterface[Name=a].LineType"),
              "1 Pcm.Restart unavailable\n"
              "2 Lfw.LocalRules[Index=1].Activation=*** unavailable\n"
              "3 Isdn.PrimaryRateInterface[Name=a].LineType unavailable\n");
}

// A script is tried before it runs: what its own earlier lines would make is not missing.
TEST_F(CLanguageEngineCommandsTest, ChangesNothingInASimulatedRun)
{
    const char szSCRIPT[] = "Demo.Name=a\nalias p=Demo.Peers\nDemo.AddPeer Name=a\nDemo.p[Name=a].Port=1\n";
    m_bSimulated = true;
    const std::string strTried = Run(szSCRIPT);
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "default");
    EXPECT_EQ(Request({"Demo", "Peers", {}, {}}), "[[Name Address Port Password Delete]]");
    EXPECT_TRUE(m_spAliases->m_mapAliases.empty());
    EXPECT_EQ(Run("Demo.Peers[Name=a].Port=1\nDemo.p"),
              "1 Demo.Peers[Name=a].Port=*** CsbErrNotFound\n2 Demo.p CsbErrNotFound\n");

    m_bSimulated = false;
    EXPECT_EQ(Run(szSCRIPT), "1 Demo.Name=a CsbOkWritten\n2 p->Demo.Peers CsbOkExecuted\n3 Demo.AddPeer CsbOkExecuted\n"
                             "4 Demo.Peers[Name=a].Port=1 CsbOkWritten\n");
    EXPECT_EQ(strTried, "1 Demo.Name=a CsbOkWritten\n2 p->Demo.Peers CsbOkExecuted\n3 Demo.AddPeer CsbOkExecuted\n"
                        "4 Demo.Peers[Name=a].Port=*** CsbOkWritten\n");
}

} // namespace JxTech
