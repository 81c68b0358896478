#pragma once

#include "Events/IFirmwarePackEvents.h"
#include "FileTransfer/CFileBlob.h"
#include "FileTransfer/CTransferConfiguration.h"
#include "FpuBanks/CFpuDatabase.h"
#include "FpuPacks/CFpuChecksumManager.h"
#include "FpuPacks/CFpuModuleManager.h"

#include <set>

namespace JxTech
{

class CFpuService;

// One attempt at an installation: the checksum list, the packs, their manifests, then the operations. Nothing is read
// before the list has vouched for it, and nothing is erased before the whole plan stands.
//
// A minor update works on the running bank. A major one fills a new bank with the modules that the update itself needs;
// the others follow after the restart, as a minor one. On the server:
//
//     <location>/MfpSum and MfpSum.sig
//     <location>/<series>/FirmwarePacks/<pack>/<version>/    <pack>.mfp, <module>.mim, scripts and files
//
// CFpuChecksumManager.h and PackFiles.h show the files; the series is the "SeriesName" of the unit's Profile.xml,
// "Played" on a played board. A request's URL names a pack itself, and its folder holds all of these.
//
// "sh" runs a script in a folder with its files. $VORN_SOURCE_FILESYSTEM is the running bank, $VORN_TARGET_FILESYSTEM
// the one to fill. A new bank is empty, and the least that makes it a firmware is the "install" of a module "Fpu":
//
//     cp -R "$VORN_SOURCE_FILESYSTEM/." "$VORN_TARGET_FILESYSTEM"
//
// "post-install" runs when the gateway has ended, and can copy settings that have changed since.
class CFpuUpdate
{
public:
    struct SOutcome
    {
        IFirmwarePackEvents::EInstallResult m_eResult;
        CString m_strReason = {};
        bool m_bNewBank = false; // It waits for the restart.
    };
    using CDone = std::function<void(const SOutcome&)>;

    CFpuUpdate(CFpuService& rService, CDone done); // Called once; it must not delete the update.

    void Start();
    void Cancel(); // A command that runs may finish.
    bool IsCancelAvailable() const { return m_modules.IsCancelInstallAvailable(); }
    void StartStoppedComponents(); // For an update that has not come to its end.

    void OnTransferCompleted(uint32_t uTransfer, bool bSuccess);
    void OnComponentChanged(const CString& rstrComponent, bool bStarted);

private:
    using CReceived = std::function<void(CFileBlob* pFile)>; // Null: the server has no such file.
    using CAccepted = std::function<bool(CFileBlob& rFile)>; // False: it is faulty.
    using CStep = std::function<void()>;

    void Download(const CString& rstrFolder, const CString& rstrName, CReceived received);
    void DownloadChecked(const SMfpId& rstPack, const CString& rstrName, CAccepted accepted, CStep next);
    void FailTransfer();
    void Run(const CFpuDatabase::SCommand& rstCommand, const CString& rstrWhat, CStep next);
    void End(const SOutcome& rstOutcome);

    void DownloadChecksums();
    void ReadChecksums(std::string_view list);
    void DownloadPack(unsigned uIndex);
    void DownloadManifest(size_t uIndex);
    void Plan();
    void PrepareNewBank();
    void NextOperation();
    void SwitchComponent(const CInstallOp& rOp);
    void DownloadOperationFile(const CInstallOp& rOp, size_t uIndex);
    void Execute(const CInstallOp& rOp);
    void Record();

    std::string GetOperationFolder() const;
    std::string GetOptionListPath(const std::string& rstrBankFolder) const;

    CFpuService& m_rService;
    CFpuDatabase& m_rDatabase;
    CDone m_done; // Empty once it has ended.
    bool m_bCancelled = false;

    CTransferConfiguration m_server; // Its path is the location; its file name, if any, the pack.
    CVector<SMfpId> m_vecPacks;
    CFpuChecksumManager m_checksums;
    CFpuModuleManager m_modules;

    uint32_t m_uTransfer = 0;
    CString m_strDownloading;
    CReceived m_received;

    size_t m_uOperationsBegun = 0;
    const CInstallOp* m_pAwaited = nullptr; // Its component has yet to stop or start.
    std::set<std::string> m_setStopped;
};

} // namespace JxTech
