/*
 * Checks that settings survive damage, interruption and a round trip through their files, and that
 * unit texts are found and expanded as agreed. The file tests work on a CBoardCopy, write through
 * the code under test, alter the file by hand and read it with a fresh object or call. The text
 * tests need no files and run through tables of input and expected result.
 */
#include "ConfBase/CConfDatabase.h"
#include "ConfBase/CConfScriptsConfiguration.h"
#include "ConfBase/FormerSettings.h"
#include "ConfBase/UnitText.h"
#include "Services/UnitMacros.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// Changes the first occurrence only. The text must contain it: otherwise replace gets npos as its
// position and throws.
std::string Replace(std::string strText, std::string_view from, std::string_view to)
{
    return strText.replace(strText.find(from), from.size(), to);
}

} // namespace

TEST(CConfDatabase, KeepsWhatStandsBeforeADamage)
{
    constexpr char szPATH[] = "/vorn/persistent/Services/Conf/var/database.cfg";
    const CBoardCopy board;
    CConfDatabase written([] {});
    written.Set(&CConfDatabase::SValues::m_nScriptsTransferResult, 300);
    written.Set(&CConfDatabase::SValues::m_strSpecificScriptChecksum, "abc");
    // The name holds characters that XML must escape, so it also shows that they come back
    // unchanged.
    written.AddAlias({"a<\"&'", "Hoc", "Global"});
    ASSERT_EQ(written.Save(), resS_OK);
    const std::string strFile = board.Read(szPATH);

    // Each row damages one place and gives what must still be read: the transfer result, the
    // checksum and the first alias. The first row changes nothing. A result of 100 was not taken
    // from the file, so another version number gives "100" and two empty fields.
    for (const auto& [pszFrom, pszTo, pszLeft] : {std::tuple{"<Table>", "<Table>", "300 abc a<\"&'"},
                                                  {"VersionNumber=\"1\"", "VersionNumber=\"2\"", "100  "},
                                                  {"ScriptsExportResult", "Other", "300  a<\"&'"},
                                                  {"Context=", "Other=\"\" Context=", "300  "},
                                                  {"</Table>", "", "100  a<\"&'"}})
    {
        board.Write(szPATH, Replace(strFile, pszFrom, pszTo));
        const CConfDatabase read([] {});
        EXPECT_EQ(std::to_string(read.Get().m_nScriptsTransferResult) + ' ' +
                      read.Get().m_strSpecificScriptChecksum.CStr() + ' ' +
                      (read.GetAliasTable().empty() ? "" : read.GetAliasTable()[0].m_strName.CStr()),
                  pszLeft);
    }
}

TEST(CConfDatabase, WritesNoFileForADateAlone)
{
    const CBoardCopy board;
    int nWanted = 0;
    // Counts how often the database asks to be saved.
    CConfDatabase written([&] { ++nWanted; });
    written.SetDateTime(&CConfDatabase::SValues::m_strScriptsTransferDateTime, "2031-12-24 18:30:00");
    written.Set(&CConfDatabase::SValues::m_nScriptsTransferResult, CConfDatabase::nRESULT_NONE);
    EXPECT_EQ(nWanted, 0);
    // The date does not ask for a save by itself, but a save made for any reason must include it.
    ASSERT_EQ(written.Save(), resS_OK);
    EXPECT_STREQ(CConfDatabase([] {}).Get().m_strScriptsTransferDateTime.CStr(), "2031-12-24 18:30:00");
}

TEST(FormerSettings, ComeBackWholeAfterARestoreThatWasCutOff)
{
    // The three paths stand for what a restore can do to a file: change, remove or add it. The
    // removed one has a blank, quotes and a backslash in its name, which must survive being kept.
    constexpr char szCHANGED[] = "/vorn/persistent/Services/Bni/var/mix.cfg";
    constexpr char szREMOVED[] = "/vorn/persistent/Services/Cert/var/Host/it's \"a\\b\".pem";
    constexpr char szADDED[] = "/vorn/persistent/HwComponents/MbPlk/var/mix.cfg";
    const CBoardCopy board;
    const auto write = [&](const char* pszPath, const char* pszText) {
        std::filesystem::create_directories(std::filesystem::path(RootedPath(pszPath)).parent_path());
        board.Write(pszPath, pszText);
    };
    // Sets up the old state, keeps it, and then makes the changes a restore would make, without
    // finishing.
    const auto restore = [&] {
        write(szCHANGED, "old");
        write(szREMOVED, "old");
        std::filesystem::remove(RootedPath(szADDED));
        EXPECT_TRUE(KeepFormerSettings());
        write(szCHANGED, "new");
        write(szADDED, "new");
        std::filesystem::remove(RootedPath(szREMOVED));
    };
    // A file that is missing reads as empty, so "old,old," means that the added file is gone
    // again.
    const auto readAll = [&] {
        return board.Read(szCHANGED) + ',' + board.Read(szREMOVED) + ',' + board.Read(szADDED);
    };

    // Nothing was forgotten, so this counts as cut off, and the old state must return.
    restore();
    BringBackFormerSettings();
    EXPECT_EQ(readAll(), "old,old,");
    EXPECT_TRUE(WereFormerSettingsBroughtBack());

    // Forgetting marks the restore as complete. Bringing back must then change nothing, and the
    // flag from the round before must not linger.
    restore();
    EXPECT_TRUE(ForgetFormerSettings());
    BringBackFormerSettings();
    EXPECT_EQ(readAll(), "new,,new");
    EXPECT_FALSE(WereFormerSettingsBroughtBack());

    // The kept archive is overwritten with 600 bytes that are no tar file, more than one tar block
    // of 512. The unit must then keep the new settings and not end up with a mixture.
    restore();
    board.Write("/vorn/persistent/Components/CP_Conf/var/former_settings.tar", std::string(600, 'x'));
    BringBackFormerSettings();
    EXPECT_EQ(readAll(), "new,,new");
}

TEST(CConfScriptsConfiguration, ComesBackFromItsFileWhichShowsNoSecret)
{
    const CBoardCopy board;
    const CString strPath = CConfDatabase::GetScriptRestartFileFullPath();
    CConfScriptsConfiguration job;
    job.m_strPassword = "hunter\"&2";
    job.m_strEncryptionKey = "0123456789abcdef0123456789abcdef";
    // The largest value shows that the number does not pass through a signed type on its way.
    job.m_uOriginatorRequestId = UINT32_MAX;
    job.m_strCredentials = "a&b";
    job.m_eSource = CConfScriptsConfiguration::eDHCP_FILE_NAME;
    ASSERT_EQ(job.Save(strPath), resS_OK);
    const std::string strFile = board.Read(strPath);
    EXPECT_EQ(strFile.find("hunter"), strFile.npos);
    EXPECT_EQ(strFile.find("0123456789"), strFile.npos);

    CConfScriptsConfiguration read;
    ASSERT_EQ(read.Load(strPath), resS_OK);
    EXPECT_EQ(read.m_strPassword, job.m_strPassword);
    EXPECT_EQ(read.m_strEncryptionKey, job.m_strEncryptionKey);
    EXPECT_EQ(read.m_uOriginatorRequestId, UINT32_MAX);
    EXPECT_EQ(read.m_strCredentials, "a&b");
    EXPECT_EQ(read.m_eSource, CConfScriptsConfiguration::eDHCP_FILE_NAME);

    // A file without its credentials must be refused. So must one whose sealed text was shifted:
    // "AAAA" is three zero bytes in Base64, which move the counter's start and make the MAC
    // differ.
    for (const auto& [pszFrom, pszTo] : {std::pair{"<Credentials", "<Other"}, {"{protected}", "{protected}AAAA"}})
    {
        board.Write(strPath, Replace(strFile, pszFrom, pszTo));
        EXPECT_EQ(read.Load(strPath), resFE_FAIL) << pszTo;
    }
    board.Write(strPath, Replace(strFile, "<Source", "<Other")); // Former firmware has none.
    EXPECT_EQ(read.Load(strPath), resS_OK);
}

TEST(UnitText, FindsTheDescriptionOfAScript)
{
    // The first row also shows that the first description wins over a later one. "none" stands for
    // a return of false, which sets it apart from a description that is empty.
    for (const auto& [pszScript, pszDescription] :
         {std::pair{"a=1\n##  DESCRIPTION :  two words\r\n# Description: no", "two words"},
          {"#description:", ""},
          {"description: x\n # description: x\n# descriptions: x", "none"},
          {"", "none"}})
    {
        CString strDescription;
        EXPECT_STREQ(GetScriptDescription(pszScript, strDescription) ? strDescription.CStr() : "none", pszDescription);
    }
}

TEST(UnitText, NeverSearchesTheValueOfAMacro)
{
    // The value of "%mac%" looks like two macros and must come out as it is. "%MAC%" shows that
    // case does not matter, and "%x%" that an unknown name stays.
    EXPECT_EQ(ExpandUnitMacros("%MAC%/%productseries%-%product%%x%",
                               {{"%mac%", "%mac%%product%"}, {"%product%", "P"}, {"%productseries%", "S"}}),
              "%mac%%product%/S-P%x%");
}

} // namespace JxTech
