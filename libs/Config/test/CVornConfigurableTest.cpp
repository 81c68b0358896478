/*
 * Tests a configurable service from outside: saving and loading, import and export, rights, locks,
 * messages and resets. Nearly all tests start the demo service, change it with Set or Request and
 * then look at the answer, the settings file or the state after a Restart. Settings reach the file
 * when the service stops at the latest, so tests that read or replace the file stop it first,
 * except where saving during operation is the point. Those that make saving fail put a plain file
 * where the folder belongs.
 */
#include "CDemoService.h"
#include "Config/CConfigFileReader.h"
#include "Config/CPersistenceManager.h"
#include "Kernel/CTimer.h"
#include "NlmCore/NlmCoreSyslog.h"
#include "platform/Root.h"

#include <filesystem>
#include <fstream>

namespace JxTech
{

using CVornConfigurableTest = CDemoTest;

// The board takes this path as it stands, while calls to std::filesystem need RootedPath around
// it.
constexpr char szFILE[] = "/vorn/persistent/Services/Demo/var/mix.cfg";

TEST_F(CVornConfigurableTest, KeepsItsSettingsOverARestart)
{
    // Control characters, quotes and marks of XML must all come back from the file unchanged.
    const std::string strOddText = "\a\"<&>\t' = #\n";
    Start();
    EXPECT_EQ(Set({"Demo", "Name", {}, {}}, strOddText.c_str()), "CsbOkWritten");
    // Names and values are found in any case, and are read back as the model writes them: "off"
    // becomes "Off".
    EXPECT_EQ(Set({"demo", "mode", {}, {}}, "off"), "CsbOkWritten");
    EXPECT_EQ(Request({"Demo", "AddPeer", {}, {}}, "Name=\"first one\""), "0");
    EXPECT_EQ(Set({"Demo", "Peers", "Address", "Name=\"first one\""}, "10.0.0.1"), "CsbOkWritten");
    // Delete is an order and not a setting. The supplier counts it and leaves the value set, so
    // the service itself must see to it that it is not saved.
    EXPECT_EQ(Set({"Demo", "Peers", "Delete", "Name=\"first one\""}, "Delete"), "CsbOkWritten");
    EXPECT_EQ(m_pSupplier->m_uDeletions, 1u);
    EXPECT_EQ(Set({"Demo", "Lines", "Gain", "Line=Phone2"}, "-3"), "CsbOkWritten");
    EXPECT_EQ(Set({"Demo", "MinSeverity", {}, {}}, "Error"), "CsbOkWritten");

    Restart();
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), strOddText);
    EXPECT_EQ(Request({"Demo", "Mode", {}, {}}), "Off");
    // The port is the default one. The password is empty, hence the two blanks before "noOp",
    // which shows that the order to delete has not come back.
    EXPECT_EQ(Request({"Demo", "Peers", {}, {}}),
              "[[Name Address Port Password Delete] [first one 10.0.0.1 5060  noOp]]");
    // This is a new supplier with a count of its own; 0 means that loading has not repeated the
    // order.
    EXPECT_EQ(m_pSupplier->m_uDeletions, 0u);
    EXPECT_EQ(Request({"Demo", "Lines", {}, {}}), "[[Line Gain] [Phone1 0] [Phone2 -3]]");
    EXPECT_EQ(Request({"Demo", "MinSeverity", {}, {}}), "Error");
}

TEST_F(CVornConfigurableTest, KeepsRowsWithLongNames)
{
    // A row key in the file may be the length and then each character as a number, as in "1.98"
    // for "b". In that form this name takes 201 numbers.
    const CString strName(std::string(200, 'x'));
    Start();
    EXPECT_EQ(Request({"Demo", "AddPeer", {}, {}}, ("Name=" + strName).CStr()), "0");
    Restart();
    EXPECT_EQ(Request({"Demo", "Peers", "Port", "Name=" + strName}), "5060");
}

// The values of a profile hold as long as there is no settings file. One that is merely used must
// not be saved, or a later profile could not take its place.
TEST_F(CVornConfigurableTest, BeginsWithTheProfileUntilSomethingIsChanged)
{
    std::filesystem::create_directories(RootedPath("/vorn/persistent/profile/DefaultSettings"));
    m_board.Write("/vorn/persistent/profile/DefaultSettings/application.mds",
                  R"(<JX_ProfileFile PrivateEnterpriseNumber="4711">
  <Service Name="Demo">
    <Default Name="Level" Value="12"/>
    <Scalar Name="Name" Value="from the profile"/>
    <Table Name="Peers"><Row Key="Name=Server"><Cell Name="Port" Value="5070"/></Row><Row Key="Name=Other"/></Table>
  </Service>
</JX_ProfileFile>)");
    Start();
    EXPECT_EQ(m_pService->GetPrivateEnterpriseNumber(), 4711u);
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "from the profile");
    EXPECT_EQ(Request({"Demo", "Level", {}, {}}), "12");
    EXPECT_EQ(Request({"Demo", "Peers", "Port", "Name=Server"}), "5070");
    Restart();
    // A file that is not there reads as an empty text.
    EXPECT_EQ(m_board.Read(szFILE), "") << "Nobody has changed anything";

    CVector<CMixKey> vecKeys;
    // Both rows of the profile have a key here. The second one has no cell for the port, so its
    // default is the model's 5060 and not the 5070 of the first.
    m_pService->GetConfigManager().GetDefaultKeys(DemoPeersPort, vecKeys);
    ASSERT_EQ(vecKeys.GetSize(), 2u);
    CMixValue port;
    m_pService->GetConfigManager().GetDefaultValue(DemoPeersPort, *vecKeys[0], port);
    EXPECT_EQ(port.GetUInt32(), 5070u);
    m_pService->GetConfigManager().GetDefaultValue(DemoPeersPort, *vecKeys[1], port);
    EXPECT_EQ(port.GetUInt32(), 5060u);

    // Deleting is a change, so from now on the file decides and the profile's rows stay away.
    EXPECT_EQ(Request({"Demo", "Peers", szMIX_PRIMITIVE_DELETEALLROWS, {}}), "0");
    Restart();
    EXPECT_EQ(Request({"Demo", "Peers", {}, {}}), "[[Name Address Port Password Delete]]")
        << "What was deleted does not come back";
}

TEST_F(CVornConfigurableTest, SurvivesABrokenFile)
{
    Start();
    Set({"Demo", "Name", {}, {}}, "mine");
    Stop();
    const std::string strFile = m_board.Read(szFILE);
    // Half of the file cannot be complete XML, since the closing tag of the root is missing.
    const std::string strHalf = strFile.substr(0, strFile.size() / 2);
    m_board.Write(szFILE, strHalf);

    Start();
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "default");
    // The broken file is put aside with its content unchanged, and its old place is free for the
    // next save, which the rest of the test checks.
    EXPECT_EQ(m_board.Read(std::string(szFILE) + ".bad"), strHalf);
    Set({"Demo", "Name", {}, {}}, "again");
    Restart();
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "again");
}

TEST_F(CVornConfigurableTest, TellsWhatItLosesAtEveryStart)
{
    Start();
    Stop();
    // Nothing was changed before, so there is no file here yet and a folder can take its name.
    std::filesystem::create_directories(RootedPath(szFILE)); // It is there, and cannot be read.
    testing::internal::CaptureStderr();
    Start();
    Stop();
    // Whatever stands in the file's place is moved away, even a folder.
    EXPECT_TRUE(std::filesystem::is_directory(RootedPath(szFILE) + ".bad"));
    // 99 lies outside the range of the model. 13 lies inside it and is refused by ValidateScalar.
    // Both must lead to the same message and the default value.
    for (const char* pszLevel : {"99", "13"}) // The model refuses one, the service the other.
    {
        m_board.Write(szFILE,
                      std::string("<JX_Config_File><Scalar Name='Level' Value='") + pszLevel + "'/></JX_Config_File>");
        Start();
        Stop();
    }
    // "300.1" is no valid key, "0" is an empty name, and "1.98" is "b". Bad rows must not keep the
    // good one behind them from loading.
    m_board.Write(szFILE, "<JX_Config_File><Table Name='Peers'><Row Key='300.1'/><Row Key='0'/><Row Key='1.98'/>"
                          "</Table></JX_Config_File>");
    Start();
    EXPECT_EQ(Request({"Demo", "Peers", "Port", "Name=b"}), "5060");
    Stop();
    // The keys are "a" to "f". The table takes the first five, so only "f" is reported.
    m_board.Write(szFILE, "<JX_Config_File><Table Name='Peers'><Row Key='1.97'/><Row Key='1.98'/><Row Key='1.99'/>"
                          "<Row Key='1.100'/><Row Key='1.101'/><Row Key='1.102'/></Table></JX_Config_File>");
    Start(); // An older version took more rows.
    Stop();
    const std::string strRefused = "Demo: The saved value of Level cannot be used. The default one is in force.\n";
    // The capture must end before the checks, so that their own output is not caught.
    const std::string strTold = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(strTold.starts_with("Demo: The saved settings cannot be read")) << strTold;
    // Only the beginning and the end are compared, because the first message goes on with words
    // that the test does not fix. A key that cannot be read is told in numbers, the others by
    // name.
    EXPECT_TRUE(strTold.ends_with(strRefused + strRefused +
                                  "Demo: The saved row Peers 300.1 cannot be used and is left out.\n"
                                  "Demo: The saved row PeersName= cannot be used and is left out.\n"
                                  "Demo: The saved row PeersName=f cannot be used and is left out.\n"))
        << strTold;
}

// A failed save must not lose the change as long as the service object lives. StopConfig cannot
// write, so StartConfig has to go on with the values in memory and not with the older file.
TEST_F(CVornConfigurableTest, KeepsWhatItCannotSaveWhileTheUnitRuns)
{
    Start();
    Set({"Demo", "Name", {}, {}}, "saved");
    Restart();
    const std::string strFolder = std::filesystem::path(RootedPath(szFILE)).parent_path();
    std::filesystem::rename(strFolder, strFolder + ".away");
    // An empty plain file now has the name of the folder, so nothing can be saved below it.
    std::ofstream{strFolder};
    const auto restartService = [&] {
        // An empty job on the model's thread returns only after the jobs queued before it, so the
        // service knows of the change before it stops.
        m_model.Run([] {}); // The news of the change have come.
        m_runner.Run([&] {
            // Stops and starts the same object. Restart would make a new one, which knows nothing
            // but the file.
            m_pService->StopConfig();
            EXPECT_TRUE(m_pService->StartConfig());
        });
    };
    Set({"Demo", "Name", {}, {}}, "new");
    restartService();
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "new");
    // With no new change there is no new reason to save, but the old one still stands and the
    // value must not fall back to "saved".
    restartService(); // Nobody has changed anything since.
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "new");

    std::filesystem::remove(strFolder);
    std::filesystem::rename(strFolder + ".away", strFolder);
    // The folder is back, so this stop can write what the earlier ones could not.
    Restart();
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "new");
}

// While the service is stopped, the file is what counts. The file says "saved" and the memory
// "lost"; the export must give the first and must not write the second.
TEST_F(CVornConfigurableTest, ABackupGivesTheFileOfAStoppedServiceAsItStands)
{
    Start();
    Set({"Demo", "Name", {}, {}}, "saved");
    Restart();
    Set({"Demo", "Name", {}, {}}, "lost");
    const std::string strFolder = std::filesystem::path(RootedPath(szFILE)).parent_path();
    std::filesystem::rename(strFolder, strFolder + ".away");
    std::ofstream{strFolder};
    m_model.Run([] {}); // The news of the change have come.
    m_runner.Run([&] { m_pService->StopConfig(); });
    // Only now can the file be reached again, after the stop has failed to write it.
    std::filesystem::remove(strFolder);
    std::filesystem::rename(strFolder + ".away", strFolder);

    CBlob blob;
    EXPECT_EQ(QueryCtrl<IVornIEConfigCtrl>("Demo")->ExportConfigS(blob), resS_OK);
    EXPECT_NE(blob.View().find("saved"), std::string_view::npos);
    EXPECT_NE(m_board.Read(szFILE).find("saved"), std::string::npos);
    // A file that is no settings file must make the export fail and not be passed on.
    m_board.Write(szFILE, "rubbish");
    EXPECT_TRUE(JxFailed(QueryCtrl<IVornIEConfigCtrl>("Demo")->ExportConfigS(blob)));
}

TEST_F(CVornConfigurableTest, AServicesFileReachesOnlyItsOwnSavedObjects)
{
    // The reader belongs to "Other", so the part named "Demo" is skipped. That is no error: the
    // text is well formed.
    CConfigFileReader reader("JX_Config_File", "Other");
    EXPECT_EQ(reader.Read(
                  R"(<JX_Config_File><Service Name="Demo"><Scalar Name="Name" Value="x"/></Service></JX_Config_File>)"),
              resS_OK);
    EXPECT_TRUE(reader.GetObjects().IsEmpty());

    CConfigFileReader own("JX_Config_File", "Demo");
    // Values directly below the root belong to the reader's own service. Of the two only Name is
    // kept, since NeedRestartInfo tells a state and is not restored from a file.
    EXPECT_EQ(
        own.Read(
            R"(<JX_Config_File><Scalar Name="NeedRestartInfo" Value="Yes"/><Scalar Name="Name" Value="x"/></JX_Config_File>)"),
        resS_OK);
    EXPECT_EQ(own.GetObjects().GetSize(), 1u);
}

TEST_F(CVornConfigurableTest, LeavesOutWhatItDoesNotKnowAnyMore)
{
    // No service has run on this board yet, so the folder must be made first.
    std::filesystem::create_directories(RootedPath("/vorn/persistent/Services/Demo/var"));
    // Good entries stand behind unknown and unusable ones, which shows that reading goes on after
    // each of them.
    m_board.Write(
        szFILE,
        R"(<JX_Config_File><Scalar Name="Gone" Value="1"/><Scalar Name="Level" Value="99"/><Scalar Name="Absent" Value="kept"/>
<Table Name="Gone"><Row Key="1"><Cell Name="X" Value="1"/></Row></Table><Table Name="Peers"><Row Key="300.1"/><Row Key="1.98"/></Table>
<Scalar Name="Name" Value="here"/></JX_Config_File>)");
    Start();
    // 99 is out of range, so the default holds.
    EXPECT_EQ(Request({"Demo", "Level", {}, {}}), "15");
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "here");
    EXPECT_EQ(Request({"Demo", "Peers", {}, {}}), "[[Name Address Port Password Delete] [b  5060  noOp]]");
    // Only a change makes the service write the file again. The new file must still hold Absent,
    // which this supplier does not serve.
    Set({"Demo", "Name", {}, {}}, "changed");
    Stop();
    EXPECT_NE(m_board.Read(szFILE).find(R"(Name="Absent" Value="kept")"), std::string::npos)
        << "Its service may come back";
}

// An import or a reset prepares the next start and leaves the running values alone. From then on
// nothing that is set may reach the file, or it would undo what was asked for.
TEST_F(CVornConfigurableTest, TakesImportsAndResetsAtTheNextStart)
{
    Start();
    Set({"Demo", "Name", {}, {}}, "first");
    CBlob blobFirst;
    const auto spIe = QueryCtrl<IVornIEConfigCtrl>("Demo");
    ASSERT_EQ(spIe->ExportConfigS(blobFirst), resS_OK);
    EXPECT_TRUE(blobFirst.View().starts_with("<JX_Config_File>"));

    Set({"Demo", "Name", {}, {}}, "second");
    // The first blob has no closing tag and the second one the wrong root. Neither may replace the
    // settings, and the good import after them must still work.
    EXPECT_TRUE(JxFailed(spIe->ImportConfigS(CBlob("<JX_Config_File>", 16))));
    EXPECT_TRUE(JxFailed(spIe->ImportConfigS(CBlob("<other/>", 8))));
    EXPECT_EQ(spIe->ImportConfigS(blobFirst), resS_OK);
    Set({"Demo", "Name", {}, {}}, "third"); // Must not overwrite the import.
    Restart();
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "first");

    // The control is asked for again, because the service behind spIe went with the restart.
    EXPECT_EQ(QueryCtrl<IVornIEConfigCtrl>("Demo")->ResetConfigS(), resS_OK);
    Restart();
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}), "default");

    // The settings of a unit that nobody has touched are those of the profile, and not none at all.
    CBlob blobNone;
    ASSERT_EQ(QueryCtrl<IVornIEConfigCtrl>("Demo")->ExportConfigS(blobNone), resS_OK);
    // "fourth" is a change that would be saved at the stop, but the import of an untouched unit
    // comes after it and wins: there is no file at all in the end.
    Set({"Demo", "Name", {}, {}}, "fourth");
    EXPECT_EQ(QueryCtrl<IVornIEConfigCtrl>("Demo")->ImportConfigS(blobNone), resS_OK);
    Stop();
    EXPECT_FALSE(std::filesystem::exists(RootedPath(szFILE)));
}

TEST_F(CVornConfigurableTest, SavesChangesWhileItRuns)
{
    // Saving waits until changes have been quiet for a while. One millisecond keeps the test
    // short; the old value is put back at the end, as it is shared by all services.
    const uint64_t uQuietMs = std::exchange(CPersistenceManager::ms_uQuietMs, 1);
    Start();
    Set({"Demo", "Name", {}, {}}, "not lost");
    // The service is not stopped, so the file can only come from saving during operation. The loop
    // gives up after uPATIENCE_MS, and the check behind it then fails.
    for (uint64_t uWaitedMs = 0; m_board.Read(szFILE).empty() && uWaitedMs < uPATIENCE_MS; uWaitedMs += 5)
    {
        CTimer::ms_semWait.Wait(5);
    }
    EXPECT_NE(m_board.Read(szFILE).find("not lost"), std::string::npos);
    EXPECT_EQ(std::filesystem::status(RootedPath(szFILE)).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write)
        << "It holds passwords";
    CPersistenceManager::ms_uQuietMs = uQuietMs;
}

// Each kind of fault has a key of its own. The cases differ from a valid request in one point
// where possible, so that a wrong key shows which check has answered.
TEST_F(CVornConfigurableTest, AnswersEachFaultByItsName)
{
    struct SCase
    {
        CVornConfigObjectId m_object;
        const char* m_pszValue;
        const char* m_pszReply;
    };
    // 21 fails at the model's range and 13 only at the service. A cell needs an existing row and a
    // key with the right column name; a command cannot be assigned to, nor a column under its
    // joined name.
    const SCase astCASES[] = {
        {{"Demo", "Level", {}, {}}, "12x", "CsbErrSyntax"},
        {{"Demo", "Level", {}, {}}, "", "CsbErrSyntax"},
        {{"Demo", "Mode", {}, {}}, "Sometimes", "CsbErrSyntax"},
        {{"Demo", "Level", {}, {}}, "21", "CsbErrRange"},
        {{"Demo", "Level", {}, {}}, "13", "UnluckyLevel"},
        {{"Demo", "Status", {}, {}}, "1", "CsbErrWriteForbidden"},
        {{"Demo", "Absent", {}, {}}, "x", "CsbErrNotFound"},
        {{"Demo", "Nothing", {}, {}}, "1", "CsbErrNotFound"},
        {{"Other", "Level", {}, {}}, "15", "CsbErrNotFound"},
        {{"Demo", "Peers", "Port", "Name=nobody"}, "1", "CsbErrNotFound"},
        {{"Demo", "Peers", "Port", {}}, "1", "CsbErrNotFound"},
        {{"Demo", "Peers", "Port", "Title=x"}, "1", "CsbErrNotFound"},
        {{"Demo", "PeersPort", {}, {}}, "1", "CsbErrNotFound"},
        {{"Demo", "AddPeer", {}, {}}, "1", "CsbErrNotFound"},
    };
    Start();
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(Set(rstCase.m_object, rstCase.m_pszValue), rstCase.m_pszReply)
            << rstCase.m_object.m_strObject.CStr() << rstCase.m_pszValue;
    }
    // The port alone is valid, but the name is missing. In the next line the bad port is reported,
    // so the syntax is checked before missing arguments are.
    EXPECT_EQ(Request({"Demo", "AddPeer", {}, {}}, "Port=1"), "CsbErrArgumentMissing");
    EXPECT_EQ(Request({"Demo", "AddPeer", {}, {}}, "Port=x"), "CsbErrSyntax");
    EXPECT_EQ(Request({"Demo", "Level", {}, {}}, "15"), "CsbErrSyntax") << "No answer as if it were written";
    EXPECT_EQ(Request({"Demo", "AddPeer", szMIX_PRIMITIVE_DELETEALLROWS, {}}, "Name=a"), "CsbErrNotFound")
        << "A command has no rows, and does not run";
    // 70000 does not fit a port, whose highest value is 65535.
    EXPECT_EQ(Request({"Demo", "AddPeer", {}, {}}, "Name=a Port=70000"), "CsbErrRange");
    // The supplier has fixed the rows of Lines, unlike those of Peers.
    EXPECT_EQ(Request({"Demo", "Lines", szMIX_PRIMITIVE_DELETEALLROWS, {}}), "CsbErrRowsFixed");
}

TEST_F(CVornConfigurableTest, TellsWhetherAValueHasChangedAndARestartIsNeeded)
{
    Start();
    Set({"Demo", "Name", {}, {}}, "name ");
    // The value before was "default", so storing "name" is a change.
    EXPECT_FALSE(m_reply.m_bSameAsPrevious);
    Set({"Demo", "Name", {}, {}}, "name ");
    // The comparison must use the value that the service has shortened. The text as sent, "name "
    // with its blank, would differ from the stored "name" each time.
    EXPECT_TRUE(m_reply.m_bSameAsPrevious) << "The service has cut the blank both times";
    EXPECT_FALSE(QueryCtrl<IVornConfigCtrl>("Demo")->IsRestartNeededS());
    // Mode is the one object for which the supplier asks for a restart; changing Name did not.
    Set({"Demo", "Mode", {}, {}}, "Off");
    EXPECT_TRUE(QueryCtrl<IVornConfigCtrl>("Demo")->IsRestartNeededS());
    EXPECT_EQ(Request({"Demo", "NeedRestartInfo", {}, {}}), "Yes");
    Restart();
    // Mode is loaded as "Off" now, but with bRegistering set, so it does not ask for yet another
    // restart.
    EXPECT_EQ(Request({"Demo", "NeedRestartInfo", {}, {}}), "No");
}

TEST_F(CVornConfigurableTest, ChangesNothingWhenItOnlyValidates)
{
    Start();
    Request({"Demo", "AddPeer", {}, {}}, "Name=a");
    const auto spCtrl = QueryCtrl<IVornConfigCtrl>("Demo");
    CVornConfigRequestInfo reply;
    CMixValue value;
    // Requests write into the reply, so each one needs a fresh one with the flag set again.
    const auto simulate = [&] {
        reply = {};
        reply.m_strRequester = "admin";
        reply.m_bValidateOnly = true;
    };
    simulate();
    value.SetText("Off");
    EXPECT_EQ(spCtrl->SetValueS({"Demo", "Mode", {}, {}}, value, reply), resS_OK);
    // The supplier asks for a restart whenever Mode is to change. As nothing has changed, the
    // caller must not see that, and the value counts as the same.
    EXPECT_FALSE(reply.m_bNeedRestart);
    EXPECT_TRUE(reply.m_bSameAsPrevious);
    simulate();
    EXPECT_EQ(spCtrl->RequestS({"Demo", "AddPeer", {}, {}}, "Name=b", reply, value), resS_OK);
    simulate();
    // For a table the argument may name the action. Row "a" must outlive it.
    EXPECT_EQ(spCtrl->RequestS({"Demo", "Peers", {}, {}}, "DeleteAllRows", reply, value), resS_OK);
    // All three requests were accepted, so only reading can show that none has left a trace,
    // neither in the values nor in the need for a restart.
    EXPECT_EQ(Request({"Demo", "Mode", {}, {}}), "On");
    EXPECT_EQ(Request({"Demo", "Peers", "Port", "Name=a"}), "5060");
    EXPECT_EQ(Request({"Demo", "Peers", "Port", "Name=b"}), "CsbErrNotFound");
    EXPECT_FALSE(spCtrl->IsRestartNeededS());
}

TEST_F(CVornConfigurableTest, LetsEverybodyDoWhatHisRightsAllow)
{
    Start();
    // What one user gets as an answer to reading Name, reading Secret and writing Name, in the
    // order in which the loop asks.
    struct SCase
    {
        const char* m_pszUser;
        const char* m_pszReadName;
        const char* m_pszReadSecret;
        const char* m_pszWriteName;
    };
    // "stranger" is in no list of rights and may not even read, unlike "guest", who reads what is
    // not secret.
    constexpr SCase astCASES[] = {
        {"admin", "default", "", "CsbOkWritten"},
        {"guest", "default", "CsbErrWriteForbidden", "CsbErrWriteForbidden"},
        {"", "default", "CsbErrWriteForbidden", "CsbErrWriteForbidden"},
        {"stranger", "CsbErrWriteForbidden", "CsbErrWriteForbidden", "CsbErrWriteForbidden"},
    };
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(Request({"Demo", "Name", {}, {}}, "", rstCase.m_pszUser), rstCase.m_pszReadName) << rstCase.m_pszUser;
        EXPECT_EQ(Request({"Demo", "Secret", {}, {}}, "", rstCase.m_pszUser), rstCase.m_pszReadSecret)
            << rstCase.m_pszUser;
        // The answer is marked as secret even if reading was refused.
        EXPECT_TRUE(m_reply.m_bSecret);
        // Writes the value that is already there, so the next user still reads "default".
        EXPECT_EQ(Set({"Demo", "Name", {}, {}}, "default", rstCase.m_pszUser), rstCase.m_pszWriteName)
            << rstCase.m_pszUser;
    }
    // The whole table is not refused; only the column with the password is left out, in the head
    // as well.
    EXPECT_EQ(Request({"Demo", "Peers", {}, {}}, "", "guest"), "[[Name Address Port Delete]]");
    EXPECT_EQ(Request({"Demo", "AddPeer", {}, {}}, "Name=a", "guest"), "CsbErrWriteForbidden");
    // Naming the action as an argument must not get round the right to write.
    EXPECT_EQ(Request({"Demo", "Peers", {}, {}}, "DeleteAllRows", "guest"), "CsbErrWriteForbidden");
}

TEST_F(CVornConfigurableTest, IsLockedForAllButOne)
{
    // "other" may write, so the refusals below can come only from the lock.
    GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("other", false,
                                                                         IUsersConfigEvents::eRIGHTS_READ_WRITE);
    Start();
    EXPECT_EQ(Request({"Demo", "LockConfig", {}, {}}), "0");
    EXPECT_EQ(Set({"Demo", "Name", {}, {}}, "a"), "CsbOkWritten");
    EXPECT_EQ(Set({"Demo", "Name", {}, {}}, "b", "other"), "CsbErrLocked");
    // Only the holder can unlock. Reading stays open to others, as the next line shows.
    EXPECT_EQ(Request({"Demo", "UnlockConfig", {}, {}}, "", "other"), "CsbErrLocked");
    EXPECT_EQ(Request({"Demo", "Name", {}, {}}, "", "other"), "a");
    EXPECT_EQ(Request({"Demo", "UnlockConfig", {}, {}}), "0");
    EXPECT_EQ(Set({"Demo", "Name", {}, {}}, "b", "other"), "CsbOkWritten");
}

TEST_F(CVornConfigurableTest, AnswersEveryLockAndUnlock)
{
    // Gets the answers on the model's thread. Each is written to the log before the semaphore is
    // signalled, so whoever has waited for it finds the entry there.
    struct SAsker final : IVornConfigCallbackCtrl
    {
        void EvConfigLockResult(uint16_t uService, bool bSuccess) override { Note(bSuccess ? "locked" : "not locked"); }
        void EvConfigUnlockResult(uint16_t uService, bool bSuccess) override
        {
            Note(bSuccess ? "unlocked" : "not unlocked");
        }
        void Note(const char* pszWhat)
        {
            m_strLog += pszWhat + std::string(". ");
            m_sem.Signal();
        }
        std::string m_strLog;
        CSemaphore m_sem{0, 100};
    };
    Start();
    SAsker asker;
    CVornPublishedCtrl<CVornConfigCallbackCtrlSerializer> ctrl;
    // The control answers by the name "Asker", so it must be published before the first request is
    // sent.
    m_model.Run([&] { ctrl.Publish("Asker", &asker, m_model.GetThread()); });
    const auto spDemo = QueryCtrl<IVornConfigCtrl>("Demo");
    // Unlocking without a lock succeeds. "guest" is then refused twice while "admin" holds the
    // lock, and must still get an answer each time.
    spDemo->UnlockConfigA("Asker", "admin");
    spDemo->LockConfigA("Asker", "admin");
    spDemo->LockConfigA("Asker", "guest");
    spDemo->UnlockConfigA("Asker", "guest");
    spDemo->LockConfigA("Asker", "admin");
    spDemo->UnlockConfigA("Asker", "admin");
    // One wait for each of the six requests. An answer that never comes ends the test here and
    // does not hang it.
    for (unsigned u = 0; u < 6; ++u)
    {
        ASSERT_TRUE(asker.m_sem.Wait(uPATIENCE_MS));
    }
    // Withdrawing on the thread that delivers the answers ensures that none is under way when the
    // log is read.
    m_model.Run([&] { ctrl.Withdraw(); });
    EXPECT_EQ(asker.m_strLog, "unlocked. locked. not locked. not unlocked. locked. unlocked. ");
}

TEST_F(CVornConfigurableTest, TellsTheOperatorWhatIsSevereEnoughWhileItRuns)
{
    std::string strLines;
    // This handler collects all lines, since the test also looks for what must not be there.
    NlmCoreRegisterSyslogHanlder(
        [](void* pOpaque, std::string_view line) { *static_cast<std::string*>(pOpaque) += line; }, &strLines);
    Start();
    Set({"Demo", "MinSeverity", {}, {}}, "Error");
    m_pService->Notify({"Severe", 1, eSEV_ERROR});
    // A warning is less severe than the error set above and is dropped.
    m_pService->Notify({"Harmless", 2, eSEV_WARNING});
    m_runner.Run([&] { m_pService->StopConfig(); });
    // Critical enough, but the service has stopped, and then it tells nothing.
    m_pService->Notify({"Late", 3, eSEV_CRITICAL});
    NlmCoreRegisterSyslogHanlder(nullptr, nullptr);
    // 7 is what GetNumKey returns and 1 the number of the message. There is no catalogue, so the
    // key stands for the text.
    EXPECT_NE(strLines.find("7-Demo: 1-Severe"), std::string::npos) << strLines;
    EXPECT_EQ(strLines.find("Harmless"), std::string::npos);
    EXPECT_EQ(strLines.find("Late"), std::string::npos);
}

TEST_F(CVornConfigurableTest, TakesPartInPartialResets)
{
    Start();
    // This button must not count, so the total below is 1 and not 2.
    GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(IButtonEvents::eBUTTON_RESTART);
    GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(IButtonEvents::eBUTTON_PARTIAL_RESET);
    // The job is queued behind the events on the service's own thread, so the count is final when
    // it is read.
    m_runner.Run([&] { EXPECT_EQ(m_pSupplier->m_uPartialResets, 1u); });
}

// The lines of an export, as somebody would type them.
std::string Export(const char* pszUser, bool bAll)
{
    CVector<CVornConfigCommandId> vecLines;
    QueryCtrl<IVornIEConfigCtrl>("Demo")->ExportCurrentConfigS(pszUser, bAll, vecLines);
    std::string strText;
    for (const CVornConfigCommandId& rLine : vecLines)
    {
        const CVornConfigObjectId& rObject = rLine.GetObject();
        strText += rObject.m_strObject.CStr();
        strText += rObject.m_strKey.IsEmpty() ? "" : "[" + std::string(rObject.m_strKey) + "]";
        strText += rObject.m_strColumn.IsEmpty() ? "" : "." + std::string(rObject.m_strColumn);
        // A command keeps the blank even without arguments, as in "Apply ". That is why some
        // expected lines end with one.
        strText += (rLine.GetKind() == CVornConfigCommandId::EKind::eASSIGNMENT ? "=" : " ") +
                   std::string(rLine.GetText()) + "\n";
    }
    return strText;
}

TEST_F(CVornConfigurableTest, ExportsWhatTheUserMayReadAndHasChanged)
{
    Start();
    Set({"Demo", "Mode", {}, {}}, "Off");
    Set({"Demo", "Secret", {}, {}}, "s3");
    // The quotes in the name are written with backslashes inside the outer quotes. The export has
    // to write them in the same way.
    Request({"Demo", "AddPeer", {}, {}}, "Name=\"a \\\"b\\\"\"");
    Set({"Demo", "Peers", "Password", "Name=\"a \\\"b\\\"\""}, "p4");
    // The order is that of running them: scalars, then emptying the table, adding rows and filling
    // their cells, and the supplier's own command at the end. Level was not changed and is left
    // out.
    EXPECT_EQ(Export("admin", false), "Mode=Off\nSecret=s3\nPeers.DeleteAllRows \nAddPeer Name=\"a \\\"b\\\"\"\n"
                                      "Peers[Name=\"a \\\"b\\\"\"].Password=p4\nApply \n");
    // The table is missing altogether, although "guest" may read most of it. Its first line would
    // delete all rows, and without the passwords the others could not bring them back.
    EXPECT_EQ(Export("guest", false), "Mode=Off\nApply \n") << "Whoever runs it later keeps his passwords";
    // With bAll the values that were never changed are listed too.
    EXPECT_NE(Export("guest", true).find("Level=15\n"), std::string::npos);

    m_runner.Run([&] { m_pService->StopConfig(); });
    // A stopped service gives a remark in place of settings. The line has no object, so only the
    // blank stands before the "#".
    EXPECT_TRUE(Export("admin", true).starts_with(" # Demo"));
}

TEST_F(CVornConfigurableTest, TakesBackWhatItHasExported)
{
    Start();
    // Each name holds a character that means something in a line: quotes, backslashes, "=", "#", a
    // leading dash, a comma. Five are as many rows as the table takes.
    for (const char* pszName : {"a \"b\"", "back\\slash\\", "x=y # z", "-dash", "it's, 1"})
    {
        CVornConfigCommandId add = CVornConfigCommandId::Command("Demo", "AddPeer");
        // AddParam does the quoting, and Request must read it back to the same name.
        add.AddParam("Name", pszName);
        EXPECT_EQ(Request(add.GetObject(), add.GetText().CStr()), "0") << pszName;
    }
    // The lines to run and the text to compare are both taken before the reset.
    CVector<CVornConfigCommandId> vecLines;
    QueryCtrl<IVornIEConfigCtrl>("Demo")->ExportCurrentConfigS("admin", true, vecLines);
    const std::string strExport = Export("admin", true);

    EXPECT_EQ(QueryCtrl<IVornIEConfigCtrl>("Demo")->ResetConfigS(), resS_OK);
    Restart();
    // Makes sure that the reset has worked, as the last comparison would otherwise prove nothing.
    EXPECT_NE(Export("admin", true), strExport);
    for (const CVornConfigCommandId& rLine : vecLines)
    {
        if (rLine.GetKind() == CVornConfigCommandId::EKind::eASSIGNMENT)
        {
            EXPECT_EQ(Set(rLine.GetObject(), rLine.GetText().CStr()), "CsbOkWritten")
                << rLine.GetObject().m_strKey.CStr();
        }
        else
        {
            // The answer to a command is not checked here; if one has not worked, the comparison
            // below shows it.
            Request(rLine.GetObject(), rLine.GetText().CStr());
        }
    }
    EXPECT_EQ(Export("admin", true), strExport);
}

TEST_F(CVornConfigurableTest, TakesASupplierThatReplacesAnotherOne)
{
    Start();
    m_runner.Run([&] {
        m_pService->StopConfig();
        // The new supplier is built first, and the assignment then destroys the old one. Only
        // after that does the new one register with the service, so the two never claim the same
        // objects at once.
        m_pSupplier = std::make_unique<CDemoSupplier>(); // The old one was never told that the service has stopped.
        m_pSupplier->Initialize(m_pService);
        EXPECT_TRUE(m_pService->StartConfig());
    });
    // A written value shows that requests reach the new supplier and not the one that is gone.
    EXPECT_EQ(Set({"Demo", "Name", {}, {}}, "a"), "CsbOkWritten");
}

} // namespace JxTech
