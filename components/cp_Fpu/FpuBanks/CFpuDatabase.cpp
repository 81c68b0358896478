#include "FpuBanks/CFpuDatabase.h"

#include "Config/ReplaceFile.h"
#include "Csb/ShellWord.h"
#include "Csb/SpawnProcess.h"
#include "Csb/VornStorage.h"
#include "DcmCore/CDriverParser.h"
#include "FpuBanks/FlashFiles.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "platform/Root.h"

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace JxTech
{

namespace
{

using enum CFpuDatabaseInfo::EBank;
using enum IPramDeviceCtrl::EBootCount;

constexpr const char* apszFILE_SYSTEMS[] = {"/flash", "/flash2"};
constexpr const char* apszBOOT_FILES[] = {"/flash/kernel.gz", "/flash/bootline"};
constexpr const char* apszINTEGRITY_CHECKS[] = {"Optional", "Checksum", "Signature"};
constexpr char szSTATUS_FILE[] = "/flash/fpu_status_info.cfg";
constexpr char szINTEGRITY_FILE[] = "/flash/.fpu_integrity_check"; // Older banks refuse unknown status elements.
constexpr char szINSTALLED_FILE[] = "fpu_installed_info.cfg";
constexpr char szOLD_INSTALLED_FILE[] = "/flash/fpu_installed_info.cfg";

constexpr uint32_t uMAX_BANK_GAP = 4; // Above the recovery bank.
constexpr uint32_t uERASE_SEC = 60;   // For one bank on one file system.
constexpr std::chrono::seconds INIT_SCRIPT_TIME{20};

std::string GetOwnFolder(EVornStorageType eType, EVornStorageClass eClass)
{
    VornMakeRepositoryDir(eType, eClass, eSTORAGE_ENTITY_COMPONENTS, "CP_Fpu");
    return VornGetRepositoryPath(eType, eClass, eSTORAGE_ENTITY_COMPONENTS, "CP_Fpu").CStr();
}

std::string GetBankFolder(uint32_t uBank, unsigned uFileSystem = 0)
{
    return std::string(apszFILE_SYSTEMS[uFileSystem]) + "/tavikrfs." + std::to_string(uBank);
}

size_t CountBanks()
{
    std::error_code error;
    return std::ranges::count_if(
        std::filesystem::directory_iterator(RootedPath(apszFILE_SYSTEMS[0]).c_str(), error),
        [](const auto& rEntry) { return rEntry.path().stem() == "tavikrfs" && rEntry.path().extension() != ".new"; });
}

std::string ListBootFiles(const char* pszSuffix)
{
    std::string str;
    for (const std::string strFile : apszBOOT_FILES)
    {
        str += ' ' + ShellPath(strFile + pszSuffix);
    }
    return str;
}

bool TakeMarker(const char* pszPath)
{
    return unlink(RootedPath(pszPath).c_str()) == 0;
}

void Trace(const char* pszText)
{
    VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_WARNING, "%s", pszText);
}

} // namespace

CString CFpuDatabase::GetProfileAttributesPath()
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_PROFILE, "",
                                 "Profile.xml");
}

CFpuDatabase::CFpuDatabase(SBoard stBoard)
    : m_stBoard(std::move(stBoard)), m_strWorkingPath(GetOwnFolder(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE)),
      m_strBinPath(GetOwnFolder(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL)),
      m_script(m_strWorkingPath + "post_fpu"),
      m_bFallbackBoot(static_cast<int32_t>(m_stBoard.m_uBootCount) >= static_cast<int32_t>(eBOOT_COUNT_RECOVERY))
{
    if (!JX_ASSERT(GetNbFileSystems() >= 1 && GetNbFileSystems() <= std::size(apszFILE_SYSTEMS)))
    {
        m_stBoard.m_uNbFileSystems = 1;
    }
}

JxResult CFpuDatabase::Initialize()
{
    ReadBankingType();
    bool bSound = FindBanks();
    m_bUpdateCompleted = TakeMarker(CFpuPostFpuScript::szUPDATE_COMPLETED);
    // A switch that has broken off is known until the recovery bank runs, however often the power fails before.
    m_bMovingBanks = IsOnFlash(CFpuPostFpuScript::szMOVING_BANKS);
    if (m_bUpdateCompleted || m_bFallbackBoot)
    {
        RemoveTree(CFpuPostFpuScript::szMOVING_BANKS);
    }
    if (bSound)
    {
        m_info.m_eCurrentBank =
            m_bFallbackBoot && m_eCurrentBankingType == eBT_VORN_DOUBLE ? eBANK_RECOVERY : eBANK_MAIN;
        const bool bOtherKnown = ReadOtherBank();
        bSound = ReadRunningBank() && IsPartitionSupported();
        m_bRollbackAvailable = bSound && m_eCurrentBankingType == eBT_VORN_DOUBLE && (m_bFallbackBoot || bOtherKnown) &&
                               m_info.GetBank(eBANK_CURRENT).m_bRollbackSupported &&
                               m_info.GetBank(eBANK_RECOVERY).m_bRollbackSupported;
    }
    if (m_uCurBank != 0)
    {
        MakeFolderTree(GetSourceFileSystem() + m_strBinPath);
    }
    if (!bSound)
    {
        Trace("FPU Service - Initializing Database Failed !");
        return resFE_FAIL;
    }
    return RunInitScript();
}

void CFpuDatabase::ReadBankingType()
{
    CString strType = g_apszBANKING_TYPES[GetExecutionType() == eET_RAM_EXEC ? eBT_VORN_SINGLE : eBT_VORN_DOUBLE];
    CDriverParser(CFpuPostFpuScript::szFLASH_INFO).GetScalarValue("BankingType", strType, false);
    const auto eType = FromName<EBankingType>(g_apszBANKING_TYPES, strType);
    m_eCurrentBankingType = JX_ASSERT(eType == eBT_VORN_SINGLE || eType == eBT_VORN_DOUBLE) ? eType : eBT_INVALID;
}

bool CFpuDatabase::IsBankPresent(uint32_t uBank) const
{
    return IsOnFlash(GetBankFolder(uBank)) && IsOnFlash(GetBankFolder(uBank, GetNbFileSystems() - 1));
}

bool CFpuDatabase::FindBanks()
{
    std::string strRunning;
    if (!JX_ASSERT(ReadWholeFile("/proc/tavikrfs", strRunning)) || atoi(strRunning.c_str()) < 1)
    {
        Trace("Fpu Service - Failed to read /proc/tavikrfs");
        return false;
    }
    m_uLowestBank = m_uHighestBank = m_uCurBank = atoi(strRunning.c_str());
    // A few power cuts in a row raise the boot count too. A unit that was never updated has nothing to fall back from.
    m_bFallbackBoot = m_bFallbackBoot && CountBanks() != 1;

    unsigned uOthers = 0;
    const uint32_t uFirst = m_bFallbackBoot ? m_uCurBank + 1 : 1;
    const uint32_t uLast = m_bFallbackBoot ? m_uCurBank + uMAX_BANK_GAP : m_uCurBank - 1;
    for (uint32_t uBank = uFirst; uBank <= uLast; ++uBank)
    {
        if (IsBankPresent(uBank))
        {
            m_uLowestBank = std::min(m_uLowestBank, uBank);
            m_uHighestBank = std::max(m_uHighestBank, uBank);
            ++uOthers;
        }
    }
    return JX_ASSERT(m_bFallbackBoot ? uOthers == 1 : uOthers <= 1);
}

bool CFpuDatabase::ReadOtherBank()
{
    const std::string strFolder = GetBankFolder(m_bFallbackBoot ? m_uHighestBank : m_uLowestBank);
    const CFpuDatabaseInfo::EBank eOther = m_bFallbackBoot ? eBANK_MAIN : eBANK_RECOVERY;
    std::string strText;
    if (m_eCurrentBankingType != eBT_VORN_DOUBLE || !HasTwoBanks() ||
        !ReadWholeFile((strFolder + m_strBinPath + szINSTALLED_FILE).c_str(), strText))
    {
        return false;
    }
    if (!m_info.Read(strText, eOther))
    {
        m_info.GetBank(eOther) = {};
        return false;
    }
    m_info.CheckProfile(eOther, strFolder.c_str() + GetProfileAttributesPath());
    return true;
}

bool CFpuDatabase::ReadRunningBank()
{
    std::string strText;
    const bool bInBank = ReadWholeFile((GetSourceFileSystem() + m_strBinPath + szINSTALLED_FILE).c_str(), strText);
    if (!bInBank)
    {
        Trace("FPU Service - Installed info not found !");
    }
    const bool bInOldPlace = !bInBank && ReadWholeFile(szOLD_INSTALLED_FILE, strText);

    bool bSound = !(bInBank || bInOldPlace) || m_info.Read(strText, eBANK_CURRENT);
    // A damaged file is written anew with what could be read of it, or every start would fail.
    if (!bSound || m_info.CheckProfile(eBANK_CURRENT, GetProfileAttributesPath()))
    {
        SaveDatabaseInstalledInfo(GetSourceFileSystem(), m_info.GetBank(eBANK_CURRENT));
    }
    if (bSound && ReadWholeFile(szSTATUS_FILE, strText))
    {
        bSound = m_info.Read(strText, eBANK_CURRENT);
    }
    else if (bSound)
    {
        Trace("FPU Service - status file not found!");
    }

    if (bInOldPlace && JxFailed(SaveDatabaseInstalledInfo({}, m_info.GetBank(eBANK_CURRENT))))
    {
        Trace("FPU Service - Cannot write database files in new location !");
    }
    else if (bInOldPlace)
    {
        SaveDatabaseStatusInfo();
        RemoveTree(szOLD_INSTALLED_FILE);
    }
    return bSound;
}

bool CFpuDatabase::IsPartitionSupported() const
{
    const bool bSingle = m_eCurrentBankingType == eBT_VORN_SINGLE;
    return JX_ASSERT_MSG(m_eCurrentBankingType ==
                             (GetExecutionType() == eET_RAM_EXEC ? eBT_VORN_SINGLE : eBT_VORN_DOUBLE),
                         "FPU Service - The detected partition type is not supported!") &&
           JX_ASSERT_MSG(
               !bSingle || !HasTwoBanks(),
               "FPU Service - The detected partition type is not compatible with the number of bank in the flash.!");
}

JxResult CFpuDatabase::RunInitScript() const
{
    const std::string strScript = m_strBinPath + "fpu_init_script.ash";
    if (!IsOnFlash(strScript))
    {
        return resS_OK;
    }
    const int nPid = SpawnProcess({"/bin/sh",
                                   {"sh", RootedPath(strScript).c_str()},
                                   {("VORN_BANK=" + RootedPath(GetSourceFileSystem())).c_str()},
                                   {},
                                   {},
                                   true});
    if (!JX_ASSERT(nPid > 0))
    {
        return resS_OK;
    }
    const auto end = std::chrono::steady_clock::now() + INIT_SCRIPT_TIME;
    while (waitpid(nPid, nullptr, WNOHANG) == 0)
    {
        if (std::chrono::steady_clock::now() > end)
        {
            kill(-nPid, SIGKILL);
            waitpid(nPid, nullptr, 0);
            return resFE_FAIL;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return resS_OK;
}

std::string CFpuDatabase::GetSourceFileSystem(unsigned uIndex) const
{
    return GetBankFolder(m_uCurBank, uIndex);
}

std::string CFpuDatabase::GetTargetFileSystem(unsigned uIndex) const
{
    return std::string(m_eCurrentBankingType == eBT_VORN_SINGLE ? "/tmp" : apszFILE_SYSTEMS[uIndex]) + "/tavikrfs.new";
}

void CFpuDatabase::SetNextBootCount(IPramDeviceCtrl::EBootCount eCount, bool bForce)
{
    m_eNextBootCount = eCount;
    if (bForce || m_bSystemStabilized)
    {
        m_stBoard.m_writeBootCount(eCount);
    }
}

void CFpuDatabase::SystemStabilizationCompleted()
{
    if (!std::exchange(m_bSystemStabilized, true))
    {
        m_stBoard.m_writeBootCount(m_eNextBootCount);
    }
}

JxResult CFpuDatabase::SaveDatabaseStatusInfo()
{
    return WritePrivateFile(szSTATUS_FILE, m_info.GetDatabaseStatusInfo());
}

JxResult CFpuDatabase::SaveDatabaseInstalledInfo(const std::string& rstrBankFolder,
                                                 const CFpuDatabaseInfo::SBank& rstBank) const
{
    return WritePrivateFile(rstrBankFolder + m_strBinPath + szINSTALLED_FILE,
                            CFpuDatabaseInfo::GetDatabaseInstalledInfo(rstBank));
}

void CFpuDatabase::SaveOperation(uint32_t uRetryCount, bool bRollback)
{
    m_info.m_uRetryCount = uRetryCount;
    m_info.m_bRollbackInProgress = bRollback;
    SaveDatabaseStatusInfo();
}

void CFpuDatabase::PrepareIdle()
{
    SetNextBootCount(eBOOT_COUNT_FIRST, false);
    m_bUpdateCompleted = m_bMovingBanks = false;
    RemoveTree(CFpuPostFpuScript::szMOVING_BANKS);
    RemoveTree(szINTEGRITY_FILE);
    SaveOperation(0, false);
}

void CFpuDatabase::PrepareRollback()
{
    SaveOperation(1, true);
}

void CFpuDatabase::PrepareTransfers(EIntegrity eIntegrity)
{
    m_info.m_bCancelInstallAvailable = true;
    WritePrivateFile(szINTEGRITY_FILE, apszINTEGRITY_CHECKS[static_cast<size_t>(eIntegrity)]);
    SaveOperation(1, false);
}

EIntegrity CFpuDatabase::GetIntegrityCheck() const
{
    std::string strCheck;
    ReadWholeFile(szINTEGRITY_FILE, strCheck);
    return std::min(FromName<EIntegrity>(apszINTEGRITY_CHECKS, strCheck), EIntegrity::eSIGNATURE);
}

// The script for the process's end is written first: it no longer switches to the new bank, of which half may be gone
// by then, but restores the default settings and erases the rest.
CFpuDatabase::SCommand CFpuDatabase::DoDefaultReset()
{
    const std::string strErase = "rm -rf" + ListLeftovers();
    JX_ASSERT(JxSucceeded(m_script.CreateFile()) &&
              JxSucceeded(m_script.WriteFile(VornFactorySettingsCommand() + strErase.c_str() + '\n')));
    SaveOperation(0, false);
    ReplaceFile(szFACTORY_SETTINGS_BEGUN, {});
    return {strErase, GetNbFileSystems() * uERASE_SEC};
}

void CFpuDatabase::DoResetDb()
{
    std::error_code error;
    for (std::filesystem::directory_iterator it(RootedPath(m_strBinPath), error), end; it != end; it.increment(error))
    {
        if (it->path().native().ends_with(".cfg"))
        {
            unlink(it->path().c_str());
        }
    }
    RemoveTree(szSTATUS_FILE);
    m_info.m_eLastInstallationResult = CFpuDatabaseInfo::eRESULT_NONE;
    m_info.m_uRetryCount = 0;
    m_info.m_strCurrentInstallationDateTime.EraseAll();
    m_info.GetBank(eBANK_MAIN) = {};
}

std::string CFpuDatabase::ListLeftovers() const
{
    std::string str = ListBootFiles(".new");
    for (unsigned u = 0; u < GetNbFileSystems(); ++u)
    {
        str += ' ' + ShellPath(GetTargetFileSystem(u));
    }
    return str + ' ' + ShellPath(CFpuPostFpuScript::szBACKUP) + ' ' + ShellPath(CFpuPostFpuScript::szINTEGRITY_SUMS);
}

// Renamed first: whenever the power fails, a bank is there whole or not at all.
std::string CFpuDatabase::RemoveBank(uint32_t uBank) const
{
    std::string strRests, strRenames;
    for (unsigned u = 0; u < GetNbFileSystems(); ++u)
    {
        const std::string strRest = ' ' + ShellPath(GetTargetFileSystem(u));
        strRests += strRest;
        strRenames += " && mv " + ShellPath(GetBankFolder(uBank, u)) + strRest;
    }
    return "rm -rf" + strRests + strRenames + " && rm -rf" + strRests;
}

CFpuDatabase::SCommand CFpuDatabase::CleanupInstall() const
{
    // Half a bank must not become the running one, so the script that would switch to it goes first.
    return {"rm -rf " + ShellPath(m_strWorkingPath) + '*' + ListLeftovers(), GetNbFileSystems() * uERASE_SEC};
}

CFpuDatabase::SCommand CFpuDatabase::PrepareInstall()
{
    m_strPostInstallScripts.clear();
    if (!HasTwoBanks())
    {
        return CleanupInstall();
    }
    m_bRollbackAvailable = false;
    if (m_bFallbackBoot)
    {
        return CleanupHighestBank(true);
    }
    return {CleanupInstall().m_strText + " && " + RemoveBank(m_uLowestBank) + " && rm -rf" + ListBootFiles(".old"),
            GetNbFileSystems() * 2 * uERASE_SEC};
}

JxResult CFpuDatabase::PrepareInstallCompleted()
{
    ForgetOtherBank();
    // A rollback needs them, also one to the first bank.
    if (m_uHighestBank > 1 || m_eCurrentBankingType == eBT_VORN_DOUBLE)
    {
        for (const std::string strFile : apszBOOT_FILES)
        {
            std::error_code error;
            RemoveTree(strFile + ".old");
            std::filesystem::create_hard_link(RootedPath(strFile), RootedPath(strFile + ".old"), error);
        }
    }
    for (unsigned u = 0; u < GetNbFileSystems(); ++u)
    {
        if (!MakeFolderTree(GetTargetFileSystem(u) + m_strBinPath))
        {
            return resFE_FAIL;
        }
    }
    return m_script.CreateFile();
}

JxResult CFpuDatabase::FinalizeInstall(EBankingType eRequested)
{
    const bool bSingle = eRequested == eBT_VORN_SINGLE;
    const bool bFits =
        eRequested == m_eCurrentBankingType && GetExecutionType() == (bSingle ? eET_RAM_EXEC : eET_FLASH_EXEC);
    JxResult res =
        JX_ASSERT(eRequested == eBT_FLASH_IMAGE || bFits) ? m_script.WriteFile(m_strPostInstallScripts) : resFE_FAIL;
    if (JxSucceeded(res) && bFits)
    {
        std::vector<CFpuPostFpuScript::SMove> vecMoves;
        for (unsigned u = 0; u < GetNbFileSystems(); ++u)
        {
            vecMoves.push_back({GetTargetFileSystem(u), GetBankFolder(bSingle ? m_uCurBank : m_uCurBank + 1, u)});
        }
        res = m_script.WriteBankSwitch(vecMoves, bSingle);
    }
    SetNextBootCount(eBOOT_COUNT_FIRST, true);
    ReplaceFile(CFpuPostFpuScript::szRESULT, "-1");
    return res;
}

CFpuDatabase::SCommand CFpuDatabase::DoRollback()
{
    m_bRollbackAvailable = false;
    return CleanupHighestBank(false);
}

CFpuDatabase::SCommand CFpuDatabase::CleanupHighestBank(bool bWithLeftovers)
{
    if (!JX_ASSERT(m_uHighestBank != m_uCurBank))
    {
        return {"false", uERASE_SEC};
    }
    // The boot files and the bank go one after the other: until both are gone, every start is to be one on this bank.
    SetNextBootCount(eBOOT_COUNT_RECOVERY, true);
    std::string str = "ls" + ListBootFiles(".old") + " >/dev/null";
    if (bWithLeftovers)
    {
        str += " && " + CleanupInstall().m_strText;
    }
    for (const std::string strFile : apszBOOT_FILES)
    {
        // Renamed over the present one: whenever the power fails, there is something to boot.
        const std::string strNow = ShellPath(strFile), strOld = ShellPath(strFile + ".old"),
                          strLink = ShellPath(strFile + ".tmp");
        str += " && { [ " + strOld + " -ef " + strNow + " ] || { rm -f " + strLink + " && ln " + strOld + ' ' +
               strLink + " && mv -f " + strLink + ' ' + strNow + "; }; }";
    }
    return {str + " && " + RemoveBank(m_uHighestBank), GetNbFileSystems() * uERASE_SEC};
}

// The running bank is now the only one, and so the main one.
void CFpuDatabase::ForgetOtherBank()
{
    if (m_info.m_eCurrentBank == eBANK_RECOVERY)
    {
        m_info.GetBank(eBANK_MAIN) = m_info.GetBank(eBANK_RECOVERY);
        m_info.m_eCurrentBank = eBANK_MAIN;
    }
    m_info.GetBank(eBANK_RECOVERY) = {};
    m_uLowestBank = m_uHighestBank = m_uCurBank;
    if (std::exchange(m_bFallbackBoot, false))
    {
        SetNextBootCount(eBOOT_COUNT_FIRST, true);
    }
}

} // namespace JxTech
