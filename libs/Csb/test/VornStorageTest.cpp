/*
 * Checks where persistent files land, which file names from outside are accepted, and what a
 * factory reset erases. Each test first makes a CBoardCopy and then calls InitializeVornStorage,
 * since the paths depend on the mounts and markers of that board. Paths are spelled as on the
 * unit; Exists and MakeFile pass them through RootedPath to reach the files themselves.
 */
#include "Csb/VornStorage.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace JxTech
{

namespace
{

constexpr char szFLASH_MOUNTS[] = "/dev/mtdblock3 / jffs2 rw 0 0\n";
// The root entry stands second here, so the lookup has to go by the mount point and cannot just
// take the first line.
constexpr char szRAM_MOUNTS[] = "proc /proc proc rw 0 0\ntmpfs / tmpfs rw 0 0\n";

bool Exists(const char* pszPath)
{
    return std::filesystem::exists(RootedPath(pszPath));
}

void MakeFile(const char* pszPath)
{
    const std::filesystem::path path = RootedPath(pszPath);
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << "x";
}

} // namespace

TEST(VornStorage, TheRootFollowsFromHowTheUnitWasBooted)
{
    struct SCase
    {
        const char* pszMounts;
        const char* pszMarker;
        bool bPersistenceInFlash;
        const char* pszVariable;
        const char* pszInstalled;
        const char* pszProfile;
    };
    // Variable data follows the boot: a root in flash keeps it under /vorn, a root in RAM moves it
    // to /flash/tavikrfs.1, and a false flag or the marker sends it to /tmp. Installed files are
    // found under /vorn in all four cases. The profile goes with the variable data, except when
    // that is in /tmp: then it falls back to /vorn.
    constexpr SCase astCASES[] = {
        {szFLASH_MOUNTS, "", true, "/vorn/persistent/", "/vorn/persistent/", "/vorn/persistent/"},
        {szRAM_MOUNTS, "", true, "/flash/tavikrfs.1/vorn/persistent/", "/vorn/persistent/",
         "/flash/tavikrfs.1/vorn/persistent/"},
        {szFLASH_MOUNTS, "", false, "/tmp/vornvolatile/persistent/", "/vorn/persistent/", "/vorn/persistent/"},
        {szRAM_MOUNTS, "/etc/.pvu", true, "/tmp/vornvolatile/persistent/", "/vorn/persistent/", "/vorn/persistent/"},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszVariable);
        const CBoardCopy board;
        board.Write("/proc/mounts", rstCase.pszMounts);
        if (*rstCase.pszMarker != '\0')
        {
            board.Write(rstCase.pszMarker, "");
        }
        InitializeVornStorage(rstCase.bPersistenceInFlash, false);

        // In the second case this gives
        // /flash/tavikrfs.1/vorn/persistent/Services/Pcm/var/mix.cfg.
        const CString strVariable = VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE,
                                                          eSTORAGE_ENTITY_SERVICES, "Pcm", "mix.cfg");
        EXPECT_EQ(CString(rstCase.pszVariable) + "Services/Pcm/var/mix.cfg", strVariable);
        EXPECT_EQ(CString(rstCase.pszInstalled) + "Components/CP_Hoc/bin/",
                  VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_COMPONENTS,
                                        "CP_Hoc"));
        EXPECT_EQ(CString(rstCase.pszProfile) + "profile/",
                  VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_PROFILE, ""));

        // The second round finds the folder in place and must succeed all the same.
        for (int nTwice = 0; nTwice < 2; ++nTwice)
        {
            EXPECT_EQ(resS_OK, VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE,
                                                     eSTORAGE_ENTITY_SERVICES, "Pcm"));
        }
        EXPECT_TRUE(Exists((CString(rstCase.pszVariable) + "Services/Pcm/var").CStr()));
    }
}

TEST(VornStorage, AFileNameFromOutsideStaysInItsFolder)
{
    const CBoardCopy board;
    InitializeVornStorage(true, false);
    MakeFile("/vorn/persistent/Users/File/usr/inside/x");
    MakeFile("/vorn/persistent/Users/File/usr2/x"); // A neighbour whose name begins alike.
    const std::string strFolder = RootedPath("/vorn/persistent/Users/File/usr/");
    std::filesystem::create_symlink("../usr2", strFolder + "out");
    std::filesystem::create_symlink("inside", strFolder + "in");
    // Leads to Users/nobody/yet, which does not exist. A link counts even when its target is
    // missing, or a file created through it would land outside.
    std::filesystem::create_symlink("../../nobody/yet", strFolder + "later");

    struct SCase
    {
        const char* pszName;
        bool bAccepted;
    };
    // A name is judged by where it leads, not by its dots: inside/../new ends in the folder, while
    // new/../../usr2/x climbs out of it, although new does not exist.
    constexpr SCase astCASES[] = {
        {"new", true},
        {"inside/x", true},
        {"inside/../new", true},
        {"in/new", true},
        {"new/folder/file", true},
        {"/etc/passwd", true}, // Of the folder, too.
        {"../usr2/x", false},
        {"../../../../../etc/passwd", false},
        {"inside/../../usr2/new", false},
        {"new/../../usr2/x", false},
        {"out/x", false},
        {"out/new", false},
        {"later", false},
        {"later/x", false},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszName);
        // Not empty, to show that a refusal clears the path.
        CString strPath = "old";
        EXPECT_EQ(rstCase.bAccepted,
                  VornGetValidatedRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_USER, eSTORAGE_ENTITY_USER,
                                                 "File", rstCase.pszName, strPath));
        // An accepted name is appended as given, unresolved: /etc/passwd becomes
        // /vorn/persistent/Users/File/usr//etc/passwd.
        EXPECT_EQ(rstCase.bAccepted ? CString("/vorn/persistent/Users/File/usr/") + rstCase.pszName : CString(),
                  strPath);
    }
}

TEST(VornStorage, FactorySettingsEraseWhatUsersHaveMadeInEachBankWhateverCutsThemOff)
{
    const CBoardCopy board;
    InitializeVornStorage(true, false);
    // The paths lie in three banks: the root, /flash and /flash2. What is in a bin folder is
    // otherwise kept; .conf_scripts_restart is the exception.
    constexpr const char* apszERASED[] = {
        "/vorn/persistent/Services/Bni/var/mix.cfg",
        "/vorn/persistent/Components/CP_Hoc/var/x",
        "/vorn/persistent/Components/CP_Conf/bin/.conf_scripts_restart",
        "/vorn/persistent/Libraries/L/var/x",
        "/vorn/persistent/HwComponents/MbPlk/var/mix.cfg",
        "/vorn/persistent/Users/File/usr/song.wav",
        "/etc/netscripts/up",
        "/flash/tavikrfs.1/vorn/persistent/Services/SipEp/var/mix.cfg",
        "/flash/tavikrfs.1/vorn/persistent/Users/File/usr/image.xml",
        "/flash2/tavikrfs.1/vorn/persistent/Services/Cert/var/Host/key.pem",
    };
    constexpr const char* apszKEPT[] = {
        "/vorn/persistent/Components/CP_Hoc/bin/Hoc.cat",
        "/vorn/persistent/profile/DefaultSettings/application.mds",
        "/vorn/persistent/Services/Bni/bin/x",
        "/flash/tavikrfs.1/vorn/persistent/Components/CP_Fpu/bin/fpu_installed_info.cfg",
    };
    for (const char* pszPath : apszKEPT)
    {
        MakeFile(pszPath);
    }
    const std::string strCommand = VornFactorySettingsCommand().CStr();
    // The first round runs just the first line of the command, as if the unit lost power after it,
    // and VornCompleteFactorySettings has to do the rest. The second round runs the whole command.
    for (const std::string& rstrDone : {strCommand.substr(0, strCommand.find('\n')), strCommand})
    {
        for (const char* pszPath : apszERASED)
        {
            MakeFile(pszPath);
        }
        ASSERT_EQ(0, system(rstrDone.c_str()));
        VornCompleteFactorySettings();
        for (const char* pszPath : apszERASED)
        {
            EXPECT_FALSE(Exists(pszPath)) << pszPath;
        }
    }
    for (const char* pszPath : apszKEPT)
    {
        EXPECT_TRUE(Exists(pszPath)) << pszPath;
    }
    EXPECT_TRUE(Exists("/etc/netscripts"));

    // Without the command before it, the completion erases nothing. This also shows that the
    // rounds above left no reset pending.
    MakeFile(apszERASED[0]);
    VornCompleteFactorySettings();
    EXPECT_TRUE(Exists(apszERASED[0]));
}

} // namespace JxTech
