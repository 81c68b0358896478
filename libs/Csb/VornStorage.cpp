#include "Csb/VornStorage.h"

#include "Basic/JxAssert.h"
#include "Csb/ShellWord.h"
#include "platform/Root.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace JxTech
{

namespace
{

constexpr char szFLASH[] = "/vorn/persistent/";
constexpr char szFLASH_FROM_RAM[] = "/flash/tavikrfs.1/vorn/persistent/"; // The root file system lies in RAM.
constexpr char szRAM[] = "/tmp/vornvolatile/persistent/";

constexpr std::string_view ms_astrENTITIES[] = {"Services/", "Components/",   "Libraries/",
                                                "Users/",    "HwComponents/", "profile/"};
constexpr std::string_view ms_astrCLASSES[] = {"/usr/", "/bin/", "/var/"};

bool ms_bExecutedFromFlash = true;
bool ms_bRunningInNfs = false;
bool ms_bPersistenceInFlash = true;
bool ms_bProfileInRunningRoot = false;

bool Exists(const char* pszPath)
{
    std::error_code error;
    return std::filesystem::exists(RootedPath(pszPath), error);
}

bool MakeFolders(std::string_view path)
{
    std::error_code error;
    std::filesystem::create_directories(RootedPath(path), error);
    return !error;
}

// Whether the root file system lies in RAM.
bool IsRootInRam()
{
    std::ifstream mounts(RootedPath("/proc/mounts"));
    JX_ASSERT(mounts.is_open());
    for (std::string strLine; std::getline(mounts, strLine);)
    {
        if (strLine.find(" / tmpfs") != std::string::npos)
        {
            return true;
        }
    }
    return false;
}

std::string_view GetStorageRoot(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity)
{
    if (eType == eSTORAGE_TYPE_VOLATILE)
    {
        return "/vorn/volatile/";
    }
    if (eType == eSTORAGE_TYPE_EXTERNAL)
    {
        return "/vorn/external/";
    }
    JX_ASSERT(eType == eSTORAGE_TYPE_PERSISTENT);
    if (eEntity == eSTORAGE_ENTITY_PROFILE)
    {
        return ms_bExecutedFromFlash || ms_bProfileInRunningRoot ? szFLASH : szFLASH_FROM_RAM;
    }
    if (eClass == eSTORAGE_CLASS_INSTALL)
    {
        return szFLASH;
    }
    return !ms_bPersistenceInFlash ? szRAM : ms_bExecutedFromFlash ? szFLASH : szFLASH_FROM_RAM;
}

void AppendEntity(std::string& rstrPath, EVornStorageEntity eEntity)
{
    rstrPath += ms_astrENTITIES[JX_ASSERT(eEntity < std::size(ms_astrENTITIES)) ? eEntity : eSTORAGE_ENTITY_COMPONENTS];
}

void AppendClass(std::string& rstrPath, EVornStorageClass eClass, EVornStorageEntity eEntity)
{
    const bool bInstalledProfile = eEntity == eSTORAGE_ENTITY_PROFILE && eClass == eSTORAGE_CLASS_INSTALL;
    if (!bInstalledProfile) // That one has no folder of its own.
    {
        rstrPath += ms_astrCLASSES[JX_ASSERT(eClass < std::size(ms_astrCLASSES)) ? eClass : eSTORAGE_CLASS_VARIABLE];
    }
}

std::string GetFolder(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity,
                      const char* pszTextKey)
{
    JX_ASSERT(eClass != eSTORAGE_CLASS_USER || eEntity == eSTORAGE_ENTITY_USER);
    JX_ASSERT(eEntity != eSTORAGE_ENTITY_PROFILE ||
              (eClass == eSTORAGE_CLASS_INSTALL && eType == eSTORAGE_TYPE_PERSISTENT));

    std::string strPath(GetStorageRoot(eType, eClass, eEntity));
    AppendEntity(strPath, eEntity);
    if (JX_ASSERT(pszTextKey != nullptr))
    {
        strPath += pszTextKey;
    }
    AppendClass(strPath, eClass, eEntity);
    return strPath;
}

} // namespace

void InitializeVornStorage(bool bPersistenceInFlash, bool bProfileInRunningRoot)
{
    ms_bExecutedFromFlash = true;
    ms_bPersistenceInFlash = bPersistenceInFlash;
    ms_bProfileInRunningRoot = bProfileInRunningRoot;

    ms_bRunningInNfs = Exists("/etc/.nfs");
    if (ms_bRunningInNfs)
    {
        puts("VornStorage: NFS detected");
    }
    if (Exists("/etc/.pvu"))
    {
        puts("VornStorage: PVU detected");
        ms_bProfileInRunningRoot = true;
        ms_bExecutedFromFlash = false;
        ms_bPersistenceInFlash = false;
    }
    else
    {
        ms_bExecutedFromFlash = !IsRootInRam();
    }

    if (!ms_bPersistenceInFlash)
    {
        JX_ASSERT(MakeFolders(szRAM));
    }
    else if (!ms_bExecutedFromFlash && JX_ASSERT(Exists("/flash/tavikrfs.1/")))
    {
        JX_ASSERT(MakeFolders(szFLASH_FROM_RAM));
    }
    printf("VornStorage: Execution from %s detected. Persistence in %s\n", ms_bExecutedFromFlash ? "FLASH" : "RAM",
           ms_bPersistenceInFlash ? "FLASH" : "RAM");
}

bool VornIsExecutedFromFlash()
{
    return ms_bExecutedFromFlash;
}

bool VornIsRunningInNfs()
{
    return ms_bRunningInNfs;
}

CString VornGetRepositoryPath(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity,
                              const char* pszTextKey, const char* pszFileName)
{
    CString strPath(std::string_view(GetFolder(eType, eClass, eEntity, pszTextKey)));
    return strPath += pszFileName;
}

bool VornGetValidatedRepositoryPath(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity,
                                    const char* pszTextKey, const char* pszFileName, CString& rstrPath)
{
    rstrPath = CString();
    const std::filesystem::path folder = RootedPath(GetFolder(eType, eClass, eEntity, pszTextKey));
    std::error_code error;
    const std::filesystem::path realFolder = std::filesystem::canonical(folder, error);
    if (error)
    {
        return false;
    }

    // Follow the name as far as it exists. What does not exist yet must not lead back up, nor through a link whose
    // target may appear later.
    std::filesystem::path existing =
        folder / std::filesystem::path(pszFileName == nullptr ? "" : pszFileName).relative_path();
    while (!std::filesystem::exists(existing, error))
    {
        if (error || std::filesystem::is_symlink(std::filesystem::symlink_status(existing, error)) ||
            existing.filename() == ".." || !existing.has_relative_path())
        {
            return false;
        }
        existing = existing.parent_path();
    }
    const std::filesystem::path realExisting = std::filesystem::canonical(existing, error);
    if (error || std::ranges::mismatch(realFolder, realExisting).in1 != realFolder.end())
    {
        return false;
    }
    rstrPath = VornGetRepositoryPath(eType, eClass, eEntity, pszTextKey, pszFileName);
    return true;
}

JxResult VornMakeRepositoryDir(EVornStorageType eType, EVornStorageClass eClass, EVornStorageEntity eEntity,
                               const char* pszTextKey)
{
    if (!Exists(std::string(GetStorageRoot(eType, eClass, eEntity)).c_str()))
    {
        return resFE_STORAGE_NO_ROOT;
    }
    return MakeFolders(GetFolder(eType, eClass, eEntity, pszTextKey)) ? resS_OK : resFE_STORAGE_NO_FOLDER;
}

CString VornFactorySettingsCommand()
{
    constexpr char szCHANGEABLE[] = " \"$folder\"/Services/*/var \"$folder\"/Components/*/var"
                                    " \"$folder\"/Libraries/*/var \"$folder\"/HwComponents/*/var"
                                    " \"$folder\"/Users/*/usr"
                                    // A script that a restart has interrupted would be fetched again.
                                    " \"$folder\"/Components/CP_Conf/bin/.conf_scripts_restart";

    const std::string strMark = ShellPath(szFACTORY_SETTINGS_BEGUN);
    const std::string strNetScripts = ShellPath("/etc/netscripts");
    std::string strFolders =
        ShellPath(GetStorageRoot(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES));
    std::string strScripts = strNetScripts + "/*";
    if (ms_bPersistenceInFlash)
    {
        // A rollback, or a few power cuts in a row, start the other firmware: its settings are the same customer's.
        for (const char* const pszFlash : {"/flash", "/flash2"})
        {
            const std::string strBanks = ' ' + ShellPath(pszFlash) + "/tavikrfs.*";
            strFolders += strBanks + "/vorn/persistent";
            strScripts += strBanks + "/etc/netscripts/*";
        }
    }
    return CString(std::string_view("touch " + strMark + "\nfor folder in " + strFolders + "; do rm -rf" +
                                    szCHANGEABLE + "; done\nrm -rf " + strScripts + "\nmkdir -p " + strNetScripts +
                                    '\n' + ShellPath("/sbin/remove_root_password") + "\nsync\nrm -f " + strMark +
                                    '\n'));
}

void VornFactorySettings()
{
    const int nStatus = system(VornFactorySettingsCommand().CStr());
    JX_ASSERT(nStatus == 0);
}

void VornCompleteFactorySettings()
{
    if (Exists(szFACTORY_SETTINGS_BEGUN))
    {
        puts("The return to the factory settings was cut off, and is made up for.");
        VornFactorySettings();
    }
}

} // namespace JxTech
