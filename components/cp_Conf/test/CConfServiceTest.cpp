#include "CConfServiceTest.h"

#include "ComponentBed/CHeardNotifications.h"
#include "Services/IAaaCtrl.h"
#include "Time/CTime.h"
#include "platform/Root.h"

#include <filesystem>
#include <sys/time.h>

namespace JxTech
{

TEST_F(CConfServiceTest, TellsTheRequesterHowItsScriptHasEnded)
{
    EXPECT_EQ(RunJob("Conf.ImageLocation=a\nNobody.Thing=1\n= =\nConf.ImageLocation=b"), eSCRIPTS_SCRIPT_FAILED);
    EXPECT_EQ(Get(m_location), "b");
    EXPECT_EQ(Get(Object("Conf", "ScriptsStatsLastTransferResult")), "ExecutionFailed");
    EXPECT_EQ(RunJob(std::string(512000, '\n')), eSCRIPTS_SUCCESS);
    EXPECT_EQ(RunJob(std::string(512001, '\n')), eSCRIPTS_FILE_TOO_BIG);
    EXPECT_EQ(RunJob(std::string(600000, '\n')), eSCRIPTS_FILE_TOO_BIG);
    EXPECT_EQ(RunUrl("file://missing.cfg"), eSCRIPTS_FILE_NOT_FOUND);
    EXPECT_EQ(Get(Object("Conf", "ScriptsStatsLastTransferResult")), "TransferFailed");
    EXPECT_EQ(RunUrl("no url"), eSCRIPTS_INVALID_CONFIGURATION);
    EXPECT_EQ(RunJob("Conf.ImageLocation=c", ""), eSCRIPTS_SCRIPT_FAILED);
}

TEST_F(CConfServiceTest, AJobThatCannotLockChangesNothingAndLeavesNoLock)
{
    QueryCtrl<IAaaCtrl>("Aaa")->SetUserPasswordS("other", "x");
    EXPECT_TRUE(Eventually([&] { return Execute(Object("Cert", "LockConfig"), {}, "other") == "CsbOkExecuted"; }));
    EXPECT_EQ(RunJob("Conf.ImageLocation=a"), eSCRIPTS_SCRIPT_FAILED);
    EXPECT_EQ(Get(m_location), "");
    EXPECT_EQ(Set(m_location, "b", "other"), "CsbOkWritten");
}

TEST_F(CConfServiceTest, RunsAScriptAtOnceOnlyIfItsTrialSucceeds)
{
    EXPECT_EQ(RunAtOnce("Conf.ImageLocation=a\nConf.ScriptsTransferInterval=61"), "AssignFailed");
    EXPECT_EQ(RunAtOnce("Conf.ImageLocation=a\nConf.ScriptsSecretKey=xy"), "CsbErrSyntax");
    EXPECT_EQ(Get(m_location), "");
    EXPECT_EQ(RunAtOnce("# Nothing."), "ScriptEmptyWarning");
    EXPECT_EQ(RunAtOnce("Conf.ImageLocation=a"), "CsbOkExecuted");
    EXPECT_EQ(Get(m_location), "a");
}

TEST_F(CConfServiceTest, AnExportedScriptMakesAllUsersAnewItsOwnIncluded)
{
    const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa");
    const auto exportAs = [](const char* pszUser) {
        CVector<CVornConfigCommandId> vecLines;
        QueryCtrl<IVornIEConfigCtrl>("Aaa")->ExportCurrentConfigS(pszUser, false, vecLines);
        std::string strScript;
        for (const CVornConfigCommandId& rLine : vecLines)
        {
            CString strLine;
            CLanguageEngineCommands::BuildAssignationLine(rLine, strLine);
            strScript += strLine.View();
        }
        return strScript;
    };
    spAaa->SetUserPasswordS("ann", "a \"#b");
    Set({"Aaa", "Users", "AccessRights", "UserName=ann"}, "User");
    const std::string strScript = exportAs("admin");
    EXPECT_EQ(exportAs("ann").find("DeleteAllRows"), std::string::npos);
    spAaa->DeleteUserS("ann");
    spAaa->SetUserPasswordS("admin", "changed");
    spAaa->SetUserPasswordS("later", "x");

    EXPECT_EQ(RunJob(strScript), eSCRIPTS_SUCCESS) << strScript;
    uint32_t uSession;
    EXPECT_TRUE(spAaa->AuthenticateS("admin", "admin", "Web", uSession));
    EXPECT_TRUE(spAaa->AuthenticateS("ann", "a \"#b", "Web", uSession));
    EXPECT_FALSE(spAaa->IsUserExistingS("later"));
}

TEST_F(CConfServiceTest, AUserNeitherChoosesWhatRunsByItselfNorWhereSecretsGo)
{
    const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa");
    spAaa->SetUserPasswordS("ann", "");
    Set({"Aaa", "Users", "AccessRights", "UserName=ann"}, "User");
    for (const char* pszLine :
         {"Conf.ScriptGenericFileName=evil", "Conf.ScriptsDhcpDownloadEnable=Disable",
          "Conf.ImageTransferSrvHostname=evil", "Conf.ScriptExport Content=AllConfig Url=file://start.cfg",
          "alias Key=Conf.ScriptExportServiceName"})
    {
        EXPECT_EQ(RunJob(pszLine, "ann"), eSCRIPTS_SCRIPT_FAILED) << pszLine;
        EXPECT_EQ(RunJob(pszLine), eSCRIPTS_SUCCESS) << pszLine;
    }
    const CVornConfigObjectId download = Object("Cert", "DownloadCertificate");
    EXPECT_EQ(Execute(download, "FileUrl=tftp://127.0.0.1/a", "ann"), "CsbErrWriteForbidden");
    EXPECT_EQ(Execute(download, "FileUrl=tftp://127.0.0.1/a"), "CsbOkExecuted");
    EXPECT_EQ(RunJob("Conf.ScriptExport Url=tftp://127.0.0.1/a", "ann"), eSCRIPTS_SUCCESS);

    EXPECT_EQ(RunJob("Conf.ScriptExportUrl=ftp://unit:secret@host/a"), eSCRIPTS_SUCCESS);
    EXPECT_EQ(Get(Object("Conf", "ScriptExportUrl")), "ftp://unit:secret@host/a");
    EXPECT_NE(Get(Object("Conf", "ScriptExportUrl"), "ann"), "ftp://unit:secret@host/a");
}

TEST_F(CConfServiceTest, KeepsAliasesAndChecksumsOverAStop)
{
    const std::string strScript = "alias Place=Conf.ImageLocation\nalias Gone=Conf\nunalias GONE\nConf.place=a";
    EXPECT_EQ(RunJob(strScript), eSCRIPTS_SUCCESS);
    EXPECT_FALSE(m_spConf->AddAliasS("admin", "PLACE", "Hoc", "Global"));
    EXPECT_FALSE(m_spConf->AddAliasS("admin", "\xC3\xA4", "Hoc", "Global"));
    Set(m_location, "b");
    Set(Object("Conf", "ScriptsAllowRepeatedExecution"), "Disable");
    Stop();
    m_spConf = Start<IConfCtrl>("Conf", {new CAaaComponent, new CCertComponent, new CConfComponent});

    EXPECT_EQ(RunJob(strScript), eSCRIPTS_SUCCESS);
    EXPECT_EQ(Get(m_location), "b");
    EXPECT_EQ(RunAtOnce("Conf.Place=c"), "CsbOkExecuted");
    EXPECT_EQ(Get({"Conf", "Alias", "Type", "Name=Place"}), "Object");
    EXPECT_EQ(Get({"Conf", "Alias", "Type", "Name=Gone"}), "CsbErrNotFound");
}

TEST_F(CConfServiceTest, AScriptThatHasFailedStaysAFailureWhenItIsSkipped)
{
    const auto getResult = [] { return Get(Object("Conf", "ScriptsStatsLastTransferResult")); };
    Set(Object("Conf", "ScriptsAllowRepeatedExecution"), "Disable");
    EXPECT_EQ(RunJob("Conf.ImageLocation=a"), eSCRIPTS_SUCCESS);
    const std::string strDate = Get(Object("Conf", "ScriptsStatsLastTransferDateTime"));
    for (const char* pszWhen : {"runs", "is skipped"})
    {
        EXPECT_EQ(RunJob("Nobody.Thing=1"), eSCRIPTS_SCRIPT_FAILED) << pszWhen;
        EXPECT_EQ(getResult(), "ExecutionFailed");
    }
    EXPECT_EQ(Get(Object("Conf", "ScriptsStatsLastTransferDateTime")), strDate);

    // A server that is back again is no failure any more, and tells nothing new of the script.
    EXPECT_EQ(RunUrl("file://missing.cfg"), eSCRIPTS_FILE_NOT_FOUND);
    EXPECT_EQ(RunJob("Nobody.Thing=1"), eSCRIPTS_SCRIPT_FAILED);
    EXPECT_EQ(getResult(), "ExecutionFailed");
}

// The unit looks at its own script once a minute, and knows nothing of other servers by that.
TEST_F(CConfServiceTest, ADownloadThatHasFailedStaysAFailureWhenTheUnitsOwnScriptIsThere)
{
    m_board.Write("/vorn/persistent/Users/admin/usr/own.cfg", "Conf.ImageLocation=own");
    Set(Object("Conf", "ScriptSpecificFileName"), "own.cfg");
    Set(Object("Conf", "ScriptsAllowRepeatedExecution"), "Disable");
    m_spConf->TransferAndRunConfiguredScriptsA("admin");
    EXPECT_EQ(RunUrl("file://missing.cfg"), eSCRIPTS_FILE_NOT_FOUND);

    m_spConf->TransferAndRunConfiguredScriptsA("admin");
    EXPECT_EQ(Execute(Object("Conf", "ConfiguredScriptExport")), "ScriptExportQueued");
    EXPECT_TRUE(Eventually([] { return Get(Object("Conf", "ScriptsStatsLastExportResult")) != "None"; }));
    EXPECT_EQ(Get(Object("Conf", "ScriptsStatsLastTransferResult")), "TransferFailed");
}

// Else both would run at each look at the first, for ever, and undo what the other has set.
TEST_F(CConfServiceTest, AScriptThatTheSettingsNameRunsOnceWhateverACommandHasRunSince)
{
    m_board.Write("/vorn/persistent/Users/admin/usr/own.cfg", "Conf.ImageLocation=own");
    Set(Object("Conf", "ScriptSpecificFileName"), "own.cfg");
    Set(Object("Conf", "ScriptsAllowRepeatedExecution"), "Disable");
    for (const char* pszLocation : {"own", "hand"})
    {
        m_spConf->TransferAndRunConfiguredScriptsA("admin");
        EXPECT_EQ(RunJob("Conf.ImageFileName=job"), eSCRIPTS_SUCCESS);
        EXPECT_EQ(Get(m_location), pszLocation);
        Set(m_location, "hand");
    }
}

// It sets again what the other one has taken back.
TEST_F(CConfServiceTest, AScriptThatAnotherOneFetchesRunsAgainWithIt)
{
    const CVornConfigObjectId file = Object("Conf", "ImageFileName");
    Set(Object("Conf", "ScriptSpecificFileName"), "own.cfg");
    Set(Object("Conf", "ScriptsAllowRepeatedExecution"), "Disable");
    for (const char* pszOwn : {"Conf.ImageFileName=1", "Conf.ImageFileName=2"})
    {
        m_board.Write("/vorn/persistent/Users/admin/usr/own.cfg", pszOwn);
        m_spConf->TransferAndRunConfiguredScriptsA("admin");
        EXPECT_EQ(RunJob("Conf.ImageFileName=job"), eSCRIPTS_SUCCESS);
        EXPECT_EQ(Get(file), "job") << pszOwn;
    }
}

TEST_F(CConfServiceTest, TheUnitsOwnScriptRunsAgainBehindTheOneOfAllUnits)
{
    Set(Object("Conf", "ScriptGenericFileName"), "all.cfg");
    Set(Object("Conf", "ScriptSpecificFileName"), "own.cfg");
    Set(Object("Conf", "ScriptsAllowRepeatedExecution"), "Disable");
    m_board.Write("/vorn/persistent/Users/admin/usr/own.cfg", "Conf.ImageLocation=own");
    for (const char* pszAll : {"Conf.ImageLocation=1", "Conf.ImageLocation=2"})
    {
        m_board.Write("/vorn/persistent/Users/admin/usr/all.cfg", pszAll);
        m_spConf->TransferAndRunConfiguredScriptsA("admin");
        RunJob("# Behind them.");
        EXPECT_EQ(Get(m_location), "own") << pszAll;
    }
}

TEST_F(CConfServiceTest, FilesAreListedWithTheirTimesInTheZoneOfTheUnit)
{
    Stop();
    constexpr timeval astTIMES[] = {{1'000'000'000, 0}, {1'000'000'000, 0}};
    ASSERT_EQ(utimes(RootedPath("/vorn/persistent/Users/admin/usr/job.cfg").c_str(), astTIMES), 0);
    m_spConf = Start<IConfCtrl>("Conf", {new CAaaComponent, new CCertComponent, new CConfComponent});
    ASSERT_TRUE(Eventually([] { return QueryCtrl<IVornConfigCtrl>("File") != nullptr; }));

    const CVornConfigObjectId description{"File", "Files", "FileDescription", "Index=1"};
    const CString strFormerZone = CTime::GetSystemTimeZone();
    CTime::SetSystemTimeZone("UTC0");
    EXPECT_TRUE(Eventually([&] { return Get(description) == "Sun Sep  9 01:46:40 2001"; })) << Get(description);
    CTime::SetSystemTimeZone("CET-1CEST,M3.5.0/2,M10.5.0/3");
    EXPECT_EQ(Get(description), "Sun Sep  9 03:46:40 2001");
    CTime::SetSystemTimeZone(strFormerZone.CStr());
}

// A server that can never answer would be the last thing that a script has said.
TEST_F(CConfServiceTest, RefusesAServerThatIsNone)
{
    const CVornConfigObjectId server = Object("Conf", "ScriptsTransferSrvHostname");
    EXPECT_EQ(Set(server, "server:8080/folder"), "CsbOkWritten");
    for (const char* pszText : {"http://server", "server ", "one,two", "server:99999"})
    {
        EXPECT_EQ(Set(server, pszText), "CsbErrSyntax") << pszText;
    }
}

TEST_F(CConfServiceTest, OnlyWhoMayChangeSettingsChangesAliases)
{
    EXPECT_EQ(RunJob("alias Place=Conf.ImageLocation"), eSCRIPTS_SUCCESS);
    EXPECT_EQ(RunJob("alias Mine=Conf\nunalias Place", "nobody"), eSCRIPTS_SCRIPT_FAILED);
    EXPECT_EQ(Get({"Conf", "Alias", "Type", "Name=Place"}), "Object");
    EXPECT_EQ(Get({"Conf", "Alias", "Type", "Name=Mine"}), "CsbErrNotFound");
}

TEST_F(CConfServiceTest, DeletesTheVolatileScriptThatItRanAndNoOtherFile)
{
    const std::string strStore = "/vorn/volatile/Users/admin/usr/";
    std::filesystem::create_directories(RootedPath(strStore + "sub"));
    for (const char* pszFile : {"a.cfg", "sub/a.cfg", "../a.cfg"})
    {
        m_board.Write(strStore + pszFile, "#");
    }
    EXPECT_EQ(RunUrl("file://VOLATILE:sub/a.cfg"), eSCRIPTS_SUCCESS);
    EXPECT_EQ(RunUrl("file://Volatile:../a.cfg"), eSCRIPTS_ILLEGAL_FILE_PATH);
    EXPECT_EQ(m_board.Read(strStore + "a.cfg") + ',' + m_board.Read(strStore + "sub/a.cfg") + ',' +
                  m_board.Read(strStore + "../a.cfg"),
              "#,,#");
}

TEST_F(CConfServiceTest, TellsWhatWasHeardOfAServersCertificate)
{
    using C = ITransferCallback;
    const CHeardNotifications heard;
    Set(Object("Conf", "MinSeverity"), "Info");
    for (const auto& [eStatus, pszText] :
         {std::pair{C::eOCSP_STATUS_GOOD, "certificate of S, the OCSP responder U says: good"},
          {C::eOCSP_STATUS_REVOKED, "says: revoked"},
          {C::eOCSP_STATUS_UNKNOWN, "says: unknown"},
          {C::eOCSP_STATUS_RESPONDER_UNREACHABLE, "certificate of S cannot be checked: the OCSP responder U does not"},
          {C::eOCSP_STATUS_INVALID_URL, "\"U\" is no URL"},
          {C::eOCSP_STATUS_NO_VALID_STATUS, "the OCSP responder U is not valid"}})
    {
        QueryCtrl<C>("Conf")->NotifyOcspStatusA("U", "S", "", eStatus);
        EXPECT_TRUE(Eventually([&] { return heard.Count(pszText) == 1; })) << pszText;
    }
}

// The clock is set within the first seconds, as it is when address and time come together.
TEST_F(CConfServiceTest, RunsTheScriptThatDhcpNamesAndQueuesOthersBehindIt)
{
    m_board.Write("/vorn/persistent/Users/admin/usr/dhcp.cfg", "Conf.ImageLocation=dhcp");
    CMap<uint32_t, CString> mapOptions;
    mapOptions.Insert(66, "no script");
    mapOptions.Insert(67, "SCRIPT=file://dhcp.cfg");
    auto& rDhcp = GetEventDispatcher<CAutoConfigEventDispatcher>();
    rDhcp.SetOptionsReceived("Uplink", mapOptions);
    rDhcp.EvOptionsReceivedA("Uplink");
    GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(0, 0, true);

    m_spConf->TransferAndRunScriptA(1, 7, "admin", "file://job.cfg");
    EXPECT_EQ(m_spConf->GetRequestStateS(1, 7), IConfCtrl::eREQUEST_QUEUED);
    EXPECT_EQ(RunJob("Conf.ImageFileName=later"), eSCRIPTS_SUCCESS);
    EXPECT_EQ(Get(m_location), "dhcp");

    // Every lease names it again. It has run, whatever else has run since.
    Set(m_location, "hand");
    m_spConf->TransferAndRunConfiguredScriptsA("admin");
    rDhcp.EvOptionsReceivedA("Uplink");
    EXPECT_EQ(RunJob("Conf.ImageFileName=last"), eSCRIPTS_SUCCESS);
    EXPECT_EQ(Get(m_location), "hand");

    // Another one before it may have taken back what it has set.
    *mapOptions.FindPtr(66) = "script=file://job.cfg";
    rDhcp.SetOptionsReceived("Uplink", mapOptions);
    rDhcp.EvOptionsReceivedA("Uplink");
    EXPECT_TRUE(Eventually([&] { return Get(m_location) == "dhcp"; }));
}

TEST_F(CConfServiceTest, NobodyCanFillTheQueue)
{
    const CHeardNotifications heard;
    CMap<uint32_t, CString> mapOptions;
    mapOptions.Insert(66, "script=file://dhcp.cfg");
    auto& rDhcp = GetEventDispatcher<CAutoConfigEventDispatcher>();
    rDhcp.SetOptionsReceived("Uplink", mapOptions);
    for (unsigned u = 0; u < 2 * CConfRootState::uMAX_WAITING; ++u)
    {
        rDhcp.EvOptionsReceivedA("Uplink");
        m_spConf->TransferAndRunConfiguredScriptsA("admin");
    }
    m_spConf->TransferAndRunScriptA(1, 7, "admin", "file://job.cfg");
    EXPECT_EQ(m_spConf->GetRequestStateS(1, 7), IConfCtrl::eREQUEST_QUEUED);
    EXPECT_TRUE(Eventually([&] { return heard.Count("too many wait") > int{CConfRootState::uMAX_WAITING}; }));

    EXPECT_EQ(Execute(Object("Conf", "ConfiguredScriptsTransferAndRun")), "SyncCalledDeniedBusy");
    EXPECT_EQ(Execute(Object("Conf", "ConfiguredScriptExport")), "ScriptExportQueued");
}

TEST_F(CConfServiceTest, HasOnlyTheObjectsOfItsFeatures)
{
    Stop();
    m_spConf = Start<IConfCtrl>(
        "Conf", {new CAaaComponent, new CCertComponent, new CConfComponent(IConfProvision::eFEATURE_SCRIPTS)});
    EXPECT_EQ(RunJob("Conf.ScriptsLocation=a"), eSCRIPTS_SUCCESS);
    EXPECT_EQ(RunJob("Conf.ImageLocation=a"), eSCRIPTS_SCRIPT_FAILED);
    EXPECT_EQ(RunJob("Conf.ConfiguredScriptExport"), eSCRIPTS_SCRIPT_FAILED);
}

static void SetClockBeforeThree(uint16_t uSecond)
{
    CTime time(false);
    time.SetDateAndTime(2026, 6, 1, 2, 59, uSecond, 0, false);
    CTime::SetSystemTime(time);
}

TEST_F(CConfServiceTest, AUnitWithoutAScriptOfItsOwnSaysSoOnceAndKeepsTheResultOfOthers)
{
    Stop();
    ASSERT_EQ(unlink(RootedPath("/vorn/persistent/Users/admin/usr/start.cfg").c_str()), 0);
    const CHeardNotifications heard;
    SetUp(); // It has looked for its own, and another one has run.
    SetClockBeforeThree(58);
    RunDailyAtThree();
    EXPECT_TRUE(Eventually([&] { return heard.Count("No specific script") > 0; }));
    RunAtOnce("# Behind it.");
    EXPECT_EQ(Get(Object("Conf", "ScriptsStatsLastTransferResult")), "Success");
    EXPECT_EQ(heard.Count("there is no such file"), 1);
    CTime::SetSystemTime();
}

TEST_F(CConfServiceTest, ADailyRunAwaitsItsHourAlsoWhenTheClockIsSetBack)
{
    const CHeardNotifications heard;
    SetClockBeforeThree(58);
    RunDailyAtThree();
    SetClockBeforeThree(56);
    EXPECT_TRUE(Eventually([&] { return heard.Count("The period is over") > 0; }));

    uint16_t uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond;
    CTime(true).GetDateAndTime(uYear, uMonth, uDay, uHour, uMinute, uSecond, uMillisecond, false);
    EXPECT_EQ(uHour, 3);
    CTime::SetSystemTime();
}

TEST_F(CConfServiceTest, ADailyRunFallsOnItsHourAlsoWhenSummerTimeBegins)
{
    const CHeardNotifications heard;
    const CString strFormerZone = CTime::GetSystemTimeZone();
    ASSERT_TRUE(CTime::SetSystemTimeZone("CET-1CEST,M3.5.0/2,M10.5.0/3"));
    CTime time(false);
    time.SetDateAndTime(2026, 3, 29, 0, 59, 58, 0, true); // Two seconds before 3 o'clock.
    CTime::SetSystemTime(time);
    RunDailyAtThree();
    EXPECT_TRUE(Eventually([&] { return heard.Count("The period is over") > 0; }));
    CTime::SetSystemTimeZone(strFormerZone.CStr());
    CTime::SetSystemTime();
}

TEST(CAutomaticScripts, ADailyRunFallsOnItsHour)
{
    constexpr uint32_t uHOUR = 3600000;
    using S = IConfProvision::SSchedule;
    for (const auto& [eUnit, uInterval, uNow, uDelay] : {std::tuple{S::eDAYS, 1u, 3 * uHOUR - 1000, uint64_t{1000}},
                                                         {S::eDAYS, 1, 3 * uHOUR, 24 * uHOUR},
                                                         {S::eDAYS, 2, 2 * uHOUR, 25 * uHOUR},
                                                         {S::eDAYS, 60, 3 * uHOUR, uint64_t{60 * 24} * uHOUR},
                                                         {S::eMINUTES, 60, 5, uHOUR},
                                                         {S::eHOURS, 2, 5, 2 * uHOUR}})
    {
        EXPECT_EQ(CAutomaticScripts::GetPeriodicDelayMs(
                      {.m_eTimeUnit = eUnit, .m_uInterval = uInterval, .m_nTimeOfDay = 3}, uNow, true),
                  uDelay);
    }
    // Where any hour will do, a later one of the same day will not.
    EXPECT_GE(
        CAutomaticScripts::GetPeriodicDelayMs({.m_eTimeUnit = S::eDAYS, .m_uInterval = 1, .m_nTimeOfDay = -1}, 0, true),
        24 * uHOUR);
}

TEST(CAutomaticScripts, ADailyRunAwaitsItsHourHoweverFarTheClockHasMoved)
{
    constexpr int64_t nHOUR = 3600000;
    constexpr int64_t nYEARS = 5 * 365 * 24 * nHOUR;
    constexpr int64_t nDUE = 3 * nYEARS + 3 * nHOUR;
    for (const auto& [nNow, uEarly] : {std::pair{nDUE, uint64_t{0}},
                                       {nDUE - 1, 1},
                                       {nDUE + nHOUR, 0},
                                       {nDUE + 10 * nHOUR, 14 * nHOUR},
                                       {nDUE + nYEARS, 0},
                                       {nDUE + nYEARS - nHOUR, nHOUR},
                                       {nDUE - nYEARS + 1, 0},
                                       {nDUE - nYEARS - 5 * nHOUR, 5 * nHOUR}})
    {
        EXPECT_EQ(CAutomaticScripts::GetEarlyMs(nDUE, nNow), uEarly) << nNow - nDUE;
    }
}

} // namespace JxTech
