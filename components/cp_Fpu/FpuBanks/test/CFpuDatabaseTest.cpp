/*
 * Runs the commands and the script that CFpuDatabase produces in a real shell, on a board copy,
 * and looks at what is left on its flash. Install goes up to the finished script, RunScript feeds
 * its first lines to a shell, and files named "mark" show which bank's content lies where. Power
 * cuts are played by stopping after a given line or killing the shell at a given program, one
 * later in each round. Building another CFpuDatabase on the same files plays a new start.
 */
#include "FpuBanks/CFpuDatabase.h"

#include "Csb/ShellWord.h"
#include "Csb/VornStorage.h"
#include "FpuBanks/FlashFiles.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

class CFpuDatabaseTest : public testing::Test
{
protected:
    // Up to the end of the process, with a file "mark" in the old bank and in the new one.
    void Install(EBankingType eBanking, const char* pszPostInstall = "true")
    {
        InitializeVornStorage(true, true);
        m_board.Write("/flash/flash_info", std::string("BankingType=") + g_apszBANKING_TYPES[eBanking]);
        m_board.Write("/flash/tavikrfs.1/mark", "old");
        CFpuDatabase database({1, 1, eBanking == eBT_VORN_SINGLE ? eET_RAM_EXEC : eET_FLASH_EXEC, [](auto) {}});
        ASSERT_EQ(resS_OK, database.Initialize());
        ASSERT_EQ(resS_OK, database.PrepareInstallCompleted());
        m_board.Write(database.GetTargetFileSystem(0) + "/mark", "new");
        database.AddPostInstallScript(pszPostInstall);
        ASSERT_EQ(resS_OK, database.FinalizeInstall(eBanking));
    }

    // Its first lines; answers what it reports.
    std::string RunScript(unsigned uLines = 1000) const
    {
        const std::string strScript = ShellPath("/vorn/volatile/Components/CP_Fpu/var/post_fpu/post_fpu.ash");
        // Only a shell that cannot be started fails here; the exit status is left alone, since
        // some scripts are cut short or meant to fail.
        EXPECT_NE(-1, system(("head -n " + std::to_string(uLines) + ' ' + strScript + " | sh").c_str()));
        return m_board.Read(CFpuPostFpuScript::szRESULT);
    }

    // Built anew for each test but shared by the rounds of a loop within one, so these must clear
    // or overwrite what the round before left.
    CBoardCopy m_board;
};

} // namespace

TEST_F(CFpuDatabaseTest, ASecondSwitchSparesTheNewBank)
{
    Install(eBT_VORN_DOUBLE);
    EXPECT_EQ("0\n", RunScript());
    RunScript();
    EXPECT_EQ("new", m_board.Read("/flash/tavikrfs.2/mark"));
    EXPECT_EQ("old", m_board.Read("/flash/tavikrfs.1/mark"));
}

TEST_F(CFpuDatabaseTest, APowerCutAfterAnyLineLeavesABankAndItsKernel)
{
    // The condition looks at the flash as the last round left it: the loop ends once a round has
    // run far enough to report completion. The limit of 50 lines ends it if that never comes.
    for (unsigned uLines = 0; !IsOnFlash(CFpuPostFpuScript::szUPDATE_COMPLETED); ++uLines)
    {
        SCOPED_TRACE(uLines);
        ASSERT_LT(uLines, 50u);
        // Bank 2 may stem from the round before, and would be taken for the result of this one.
        RemoveTree("/flash/tavikrfs.2");
        Install(eBT_VORN_DOUBLE);
        m_board.Write("/flash/kernel.gz", "old");
        m_board.Write("/flash/kernel.gz.new", "new");
        RunScript(uLines);

        EXPECT_EQ("old", m_board.Read("/flash/tavikrfs.1/mark"));
        // Two outcomes are allowed: bank 2 with its full content and the marker of a begun switch,
        // or no bank 2 and the old kernel still in place.
        if (IsOnFlash("/flash/tavikrfs.2"))
        {
            EXPECT_EQ("new", m_board.Read("/flash/tavikrfs.2/mark"));
            EXPECT_TRUE(IsOnFlash(CFpuPostFpuScript::szMOVING_BANKS));
        }
        else
        {
            EXPECT_EQ("old", m_board.Read("/flash/kernel.gz"));
        }
    }
    EXPECT_EQ("new", m_board.Read("/flash/kernel.gz"));
}

TEST_F(CFpuDatabaseTest, APowerCutLeavesNoHalfErasedBankAndNoneWithAnothersKernel)
{
    // The nth program is cut off. Of what it was to remove, only the files are gone then.
    constexpr char szCUT[] =
        "step() { [ $n != 0 ] || { [ $1 = rm ] && shift 2 && find $* -type f -delete 2>/dev/null; kill -9 $$; }\n"
        "n=$((n - 1)); command $*; }\n"
        "rm() { step rm $*; }; mv() { step mv $*; }; ln() { step ln $*; }\n";
    InitializeVornStorage(true, true);
    for (const bool bRollback : {true, false}) // On the recovery bank; else an installation on the main one.
    {
        int nStatus = -1;
        for (unsigned uCut = 0; nStatus != 0; ++uCut)
        {
            SCOPED_TRACE(uCut);
            ASSERT_LT(uCut, 20u);
            for (const std::string strBank : {"1", "2"})
            {
                MakeFolderTree("/flash/tavikrfs." + strBank);
                m_board.Write("/flash/tavikrfs." + strBank + "/mark", strBank);
            }
            for (const std::string strFile : {"/flash/kernel.gz", "/flash/bootline"})
            {
                RemoveTree(strFile); // It may be linked to the other.
                m_board.Write(strFile, "2");
                m_board.Write(strFile + ".old", "1");
            }
            m_board.Write("/proc/tavikrfs", bRollback ? "1" : "2");
            uint32_t uBootCount = bRollback ? 4 : 1;
            // The count is stored one lower than asked for, and the check at the end adds the one
            // again. A request for 1 thus leaves 0, which is what a completed rollback must show.
            CFpuDatabase database({1, uBootCount, eET_FLASH_EXEC, [&](auto eCount) { uBootCount = eCount - 1; }});
            ASSERT_EQ(resS_OK, database.Initialize());
            const std::string strCommand = (bRollback ? database.DoRollback() : database.PrepareInstall()).m_strText;
            // With n=2 two programs run, counting n down to 0, and the third kills the shell.
            // Status 0 means that no program was cut, which ends the loop. For a cut rm, the shift
            // by 2 expects its options in one word.
            nStatus = system(("n=" + std::to_string(uCut) + '\n' + szCUT + strCommand).c_str());
            if (nStatus == 0 && bRollback)
            {
                database.DoRollbackCompleted();
                EXPECT_EQ(0u, uBootCount);
                EXPECT_EQ("1", m_board.Read("/flash/kernel.gz"));
            }

            for (const std::string strBank : {"1", "2"})
            {
                const std::string strFolder = "/flash/tavikrfs." + strBank;
                // A half-erased bank still has its folder but no mark to read, which differs from
                // its number; a bank wholly gone passes.
                EXPECT_EQ(IsOnFlash(strFolder) ? strBank : "", m_board.Read(strFolder + "/mark"));
            }
            // The boot files may be the recovery bank's already.
            EXPECT_TRUE(!bRollback || uBootCount + 1 >= 4 || !IsOnFlash("/flash/tavikrfs.2"));
        }
    }
}

TEST_F(CFpuDatabaseTest, AHighBootCountMeansAFallbackOnlyBesideAnotherBank)
{
    InitializeVornStorage(true, true);
    for (const uint32_t uBanks : {1, 2})
    {
        MakeFolderTree("/flash/tavikrfs." + std::to_string(uBanks));
        CFpuDatabase database({1, IPramDeviceCtrl::eBOOT_COUNT_RECOVERY, eET_FLASH_EXEC, [](auto) {}});
        EXPECT_EQ(resS_OK, database.Initialize());
        EXPECT_EQ(uBanks == 2, database.IsFallbackBoot());
    }
}

TEST_F(CFpuDatabaseTest, ADamagedListOfPacksFailsOneStartAndKeepsWhatCanBeRead)
{
    InitializeVornStorage(true, true);
    const std::string strFolder = "/flash/tavikrfs.1/vorn/persistent/Components/CP_Fpu/bin/";
    MakeFolderTree(strFolder);
    m_board.Write(strFolder + "fpu_installed_info.cfg",
                  "<JX_FpuInfoFile><MfpInstalledInfo Index='0'><MfpName>Vorn</MfpName><MfpVer");
    // The first start fails but keeps the name that stands before the break; the second must
    // succeed with the same pack, so the first has to leave a list that can be read.
    for (const JxResult res : {resFE_FAIL, resS_OK})
    {
        CFpuDatabase database({1, 1, eET_FLASH_EXEC, [](auto) {}});
        EXPECT_EQ(res, database.Initialize());
        const auto& rvecPacks = database.GetDatabaseInfo().GetBank(CFpuDatabaseInfo::eBANK_CURRENT).m_vecPacks;
        ASSERT_EQ(1u, rvecPacks.GetSize());
        EXPECT_STREQ("Vorn", rvecPacks[0]->m_strName.CStr());
    }
}

TEST_F(CFpuDatabaseTest, ASwitchThatBrokeOffIsKnownUntilTheRecoveryBankRuns)
{
    InitializeVornStorage(true, true);
    MakeFolderTree("/flash/tavikrfs.2");
    m_board.Write(CFpuPostFpuScript::szMOVING_BANKS, "");
    // Starts 1 and 2 run on bank 2, the one with count 4 on bank 1. That last one must still
    // report the switch although the marker is gone after it.
    for (const uint32_t uBootCount : {1, 2, 4})
    {
        m_board.Write("/proc/tavikrfs", uBootCount == 4 ? "1" : "2");
        CFpuDatabase database({1, uBootCount, eET_FLASH_EXEC, [](auto) {}});
        EXPECT_EQ(resS_OK, database.Initialize());
        EXPECT_TRUE(database.WasSwitchBegun());
    }
    EXPECT_FALSE(IsOnFlash(CFpuPostFpuScript::szMOVING_BANKS));
}

TEST_F(CFpuDatabaseTest, ADefaultResetHoldsThoughThePowerFailsBeforeItsScriptRuns)
{
    InitializeVornStorage(true, true);
    MakeFolderTree("/flash/tavikrfs.1/vorn/persistent/Services/SipEp/var");
    m_board.Write("/flash/tavikrfs.1/vorn/persistent/Services/SipEp/var/mix.cfg", "a password");
    CFpuDatabase({1, 1, eET_FLASH_EXEC, [](auto) {}}).DoDefaultReset();
    VornCompleteFactorySettings();
    EXPECT_FALSE(IsOnFlash("/flash/tavikrfs.1/vorn/persistent/Services/SipEp/var/mix.cfg"));
}

TEST_F(CFpuDatabaseTest, NoBankIsSwitchedToWithoutItsSettings)
{
    Install(eBT_VORN_DOUBLE, "false");
    // The post-installation script fails, so the result stays at pending. It has no line end,
    // unlike the results 0 and -2.
    EXPECT_EQ("-1", RunScript());
    EXPECT_FALSE(IsOnFlash("/flash/tavikrfs.2"));
}

TEST_F(CFpuDatabaseTest, ASwitchWithoutItsTargetIsNoSuccess)
{
    Install(eBT_VORN_SINGLE);
    RemoveTree("/tmp/tavikrfs.new");
    EXPECT_EQ("-1", RunScript());
    EXPECT_EQ("old", m_board.Read("/flash/tavikrfs.1/mark"));
}

TEST_F(CFpuDatabaseTest, ASingleBankIsKeptOnlyWhenItsSumsAreRight)
{
    for (const bool bRight : {false, true})
    {
        Install(eBT_VORN_SINGLE);
        // The two lists differ in the first digit only, c being the right one, so the wrong one is
        // well formed and fails by its value.
        m_board.Write(CFpuPostFpuScript::szINTEGRITY_SUMS,
                      std::string(bRight ? "c" : "d") +
                          "2a6b03f190dfb2b4aa91f8af8d477a9bc3401dc  VORN_TARGET_FILESYSTEM/mark\n");
        EXPECT_EQ(bRight ? "0\n" : "-2\n", RunScript());
        EXPECT_EQ(bRight ? "new" : "old", m_board.Read("/flash/tavikrfs.1/mark"));
        EXPECT_EQ(bRight, IsOnFlash(CFpuPostFpuScript::szUPDATE_COMPLETED));
    }
}

TEST(CFpuDatabaseInfo, ReadsBackItsRequestAndRefusesDamage)
{
    CFpuDatabaseInfo written, read;
    // The URL has characters that XML must escape, and 4000000000 is above 2147483647, so it would
    // be lost if read as a signed 32-bit number.
    written.m_stRequest = {"http://h/a.mfp?x=1&y=<2>", 3900, 4000000000, true, false};
    read.m_eCurrentBank = read.eBANK_MAIN;
    ASSERT_TRUE(read.Read(written.GetDatabaseStatusInfo(), read.eBANK_CURRENT));
    EXPECT_STREQ("http://h/a.mfp?x=1&y=<2>", read.m_stRequest.m_strUrl.CStr());
    EXPECT_EQ(4000000000, read.m_stRequest.m_uRequestId);
    EXPECT_FALSE(read.m_stRequest.m_bAllowRetry);

    // An index too high, no index or name, a name outside its pack, an unknown element, broken
    // XML. The same object reads them all, so none may leave a pack behind.
    for (const std::string strFault : {"<MfpInstalledInfo Index='4000000000'><MfpName>a</MfpName></MfpInstalledInfo>",
                                       "<MfpInstalledInfo/>", "<MfpName>a</MfpName>", "<Other/>", "<"})
    {
        EXPECT_FALSE(read.Read("<JX_FpuInfoFile>" + strFault + "</JX_FpuInfoFile>", read.eBANK_CURRENT)) << strFault;
        EXPECT_TRUE(read.GetBank(read.eBANK_MAIN).m_vecPacks.IsEmpty());
    }
}

} // namespace JxTech
