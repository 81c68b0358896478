#pragma once

#include "FpuBanks/CFpuDatabaseInfo.h"
#include "FpuBanks/CFpuPostFpuScript.h"
#include "FpuPacks/CFpuChecksumManager.h"
#include "FpuPacks/PartitionType.h"
#include "PramDevice/IPramDeviceCtrl.h"

#include <functional>

namespace JxTech
{

// The flash and its banks. A bank is the folder "tavikrfs.N" on each file system and holds a whole firmware: the
// highest is the main one, and the boot loader falls back on the lowest, the recovery bank.
//
// Long work is handed out as a shell command. The caller runs it and, when it has succeeded, calls the ...Completed.
class CFpuDatabase
{
public:
    struct SBoard
    {
        uint32_t m_uNbFileSystems;
        uint32_t m_uBootCount;
        EExecutionType m_eExecutionType;
        std::function<void(IPramDeviceCtrl::EBootCount)> m_writeBootCount;
    };

    struct SCommand
    {
        std::string m_strText;
        uint32_t m_uTimeoutSec;
    };

    static CString GetProfileAttributesPath();

    explicit CFpuDatabase(SBoard stBoard);
    JxResult Initialize(); // After a failure it still answers, with what it has found.

    CFpuDatabaseInfo& GetDatabaseInfo() { return m_info; }
    const CFpuPostFpuScript& GetPostFpuFile() const { return m_script; }

    uint32_t GetNbFileSystems() const { return m_stBoard.m_uNbFileSystems; }
    EExecutionType GetExecutionType() const { return m_stBoard.m_eExecutionType; }
    EBankingType GetBankingType() const { return m_eCurrentBankingType; }
    bool HasTwoBanks() const { return m_uLowestBank != m_uHighestBank; }
    bool IsFallbackBoot() const { return m_bFallbackBoot; }
    bool IsRollbackAvailable() const { return m_bRollbackAvailable; }
    // How far the switch of banks before this start has come.
    bool WasSwitchBegun() const { return m_bMovingBanks; }
    bool WasSwitchCompleted() const { return m_bUpdateCompleted; }

    const std::string& GetCurrentWorkingPath() const { return m_strWorkingPath; }
    const std::string& GetCurrentBinPath() const { return m_strBinPath; } // Within a bank.
    std::string GetSourceFileSystem(unsigned uIndex = 0) const;           // The running bank.
    std::string GetTargetFileSystem(unsigned uIndex) const;               // What a major update fills.

    // A start counts as good only once the system is stable: until then the count waits, unless it is forced.
    void SetNextBootCount(IPramDeviceCtrl::EBootCount eCount, bool bForce);
    void SystemStabilizationCompleted();

    JxResult SaveDatabaseStatusInfo();
    JxResult SaveDatabaseInstalledInfo(const std::string& rstrBankFolder, const CFpuDatabaseInfo::SBank& rstBank) const;

    void PrepareIdle();
    void PrepareRollback();
    void PrepareTransfers(EIntegrity eIntegrity);
    EIntegrity GetIntegrityCheck() const; // As the installation began with: the setting does not outlive a restart.
    SCommand DoDefaultReset();            // At the process's end, however far the command has come.
    void DoResetDb();

    SCommand PrepareInstall(); // Makes room: the bank that does not run goes.
    JxResult PrepareInstallCompleted();
    void AddPostInstallScript(const std::string& rstrLine) { m_strPostInstallScripts += rstrLine + " || exit 1\n"; }
    JxResult FinalizeInstall(EBankingType eRequested);
    SCommand CleanupInstall() const;

    SCommand DoRollback(); // Only on the recovery bank, with two banks.
    void DoRollbackCompleted() { ForgetOtherBank(); }

private:
    void ReadBankingType();
    bool FindBanks();
    bool ReadOtherBank();
    bool ReadRunningBank();
    bool IsPartitionSupported() const;
    JxResult RunInitScript() const;

    void SaveOperation(uint32_t uRetryCount, bool bRollback);
    SCommand CleanupHighestBank(bool bWithLeftovers);
    void ForgetOtherBank();
    std::string ListLeftovers() const; // Of an installation, beside its working folder.
    std::string RemoveBank(uint32_t uBank) const;
    bool IsBankPresent(uint32_t uBank) const;

    SBoard m_stBoard;
    const std::string m_strWorkingPath;
    const std::string m_strBinPath;
    const CFpuPostFpuScript m_script;
    CFpuDatabaseInfo m_info;
    EBankingType m_eCurrentBankingType = eBT_NONE;
    uint32_t m_uCurBank = 0;
    uint32_t m_uLowestBank = 0;
    uint32_t m_uHighestBank = 0;
    bool m_bFallbackBoot;
    bool m_bRollbackAvailable = false;
    bool m_bMovingBanks = false;
    bool m_bUpdateCompleted = false;
    IPramDeviceCtrl::EBootCount m_eNextBootCount = IPramDeviceCtrl::eBOOT_COUNT_FIRST;
    bool m_bSystemStabilized = false;
    std::string m_strPostInstallScripts;
};

} // namespace JxTech
