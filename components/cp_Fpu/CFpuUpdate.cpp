#include "cp_Fpu/CFpuUpdate.h"

#include "Config/ReplaceFile.h"
#include "Csb/ShellWord.h"
#include "Csb/VornStorage.h"
#include "DcmCore/IDcmCtrl.h"
#include "FpuBanks/FlashFiles.h"
#include "FpuPacks/PackFiles.h"
#include "Services/IPcmCtrl.h"
#include "cp_Fpu/CFpuService.h"
#include "cp_Fpu/FpuMessages.h"
#include "platform/Root.h"

#include <filesystem>
#include <utility>

namespace JxTech
{

namespace
{

using namespace FpuMessage;
using enum IFirmwarePackEvents::EInstallResult;
using enum CTransferManager::ETransferManagerError;

constexpr char szLIST[] = "MfpSum";
constexpr char szSIGNATURE[] = "MfpSum.sig";
constexpr uint64_t uCOMPONENT_PATIENCE_MS = 5000;

// Files lie in memory before anybody has vouched for them.
constexpr uint32_t uMAX_LIST_SIZE = 1024 * 1024;
constexpr uint32_t uMAX_FILE_SIZE = 256 * 1024 * 1024;

struct STransferFault
{
    CTransferManager::ETransferManagerError m_eError;
    IFirmwarePackEvents::EInstallResult m_eResult;
    const char* m_pszReason;
};
constexpr STransferFault astTRANSFER_FAULTS[] = {
    {eTM_FILE_NOT_FOUND, eINSTALL_FILE_NOT_FOUND, "the server does not give out "},
    {eTM_COULDNT_RESOLVE_HOST, eINSTALL_SERVER_UNREACHABLE, "the server's name is unknown, for "},
    {eTM_HOST_OR_PORT_UNREACHABLE, eINSTALL_SERVER_UNREACHABLE, "the server cannot be reached for "},
    {eTM_COULDNT_CONNECT, eINSTALL_FAILURE, "the server has refused or broken off "},
    {eTM_TIMEOUT, eINSTALL_SERVER_UNREACHABLE, "the server took too long for "},
    {eTM_AUTH_FAILED, eINSTALL_LOGIN_REFUSED, "the server refuses the login for "},
    {eTM_UNTRUSTED_CERTIFICATE, eINSTALL_CERTIFICATE_REFUSED, "the server's certificate is not trusted, for "},
    {eTM_CERTIFICATE_HOSTNAME_ERROR, eINSTALL_CERTIFICATE_REFUSED, "the server's certificate is another's, for "},
};

std::string_view View(const CFileBlob& rFile)
{
    return {reinterpret_cast<const char*>(rFile.GetFirstIndexPtr()), rFile.GetSize()};
}

// Only the profile names signers: the certificate store is open to every user and every script.
bool IsSignedByProfile(std::string_view list, std::string_view signature)
{
    const CString strFolder = VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                    eSTORAGE_ENTITY_PROFILE, "", "Certificates/Others/");
    std::error_code error;
    for (std::filesystem::directory_iterator it(RootedPath(strFolder), error), end; it != end; it.increment(error))
    {
        std::string strCertificate;
        if (it->is_regular_file(error) && ReadWholeFile(strFolder + it->path().filename().c_str(), strCertificate) &&
            CFpuChecksumManager::IsSignedBy(list, signature, strCertificate))
        {
            return true;
        }
    }
    return false;
}

std::vector<CModule::SId> ListBoards()
{
    CVector<CVornHwComponent::SInstance> vecBoards;
    if (const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm"))
    {
        CVornHwComponent::SInstance stMain;
        spDcm->GetMainboardInstance(stMain);
        spDcm->GetInstances(vecBoards);
        vecBoards.Append(stMain);
    }
    std::vector<CModule::SId> vecIds;
    for (const CVornHwComponent::SInstance& rst : vecBoards)
    {
        vecIds.push_back({rst.m_strName.CStr(), std::to_string(rst.m_uFlavor)});
    }
    return vecIds;
}

void SetComponent(const std::string& rstrComponent, bool bRunning)
{
    if (const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm"))
    {
        bRunning ? spPcm->StartComponentA(rstrComponent.c_str()) : spPcm->StopComponentA(rstrComponent.c_str());
    }
}

} // namespace

CFpuUpdate::CFpuUpdate(CFpuService& rService, CDone done)
    : m_rService(rService), m_rDatabase(rService.GetDatabase()), m_done(std::move(done))
{
}

void CFpuUpdate::Start()
{
    const CTransferConfiguration settings = m_rService.GetProvision().GetServer();
    const CString& rstrUrl = m_rDatabase.GetDatabaseInfo().m_stRequest.m_strUrl;
    if (rstrUrl.IsEmpty())
    {
        m_server = settings;
        m_vecPacks = m_rService.GetProvision().GetMfpSelection();
    }
    else if (JxSucceeded(m_server.ParseUrl(rstrUrl, true)) && !m_server.m_strFileName.IsEmpty())
    {
        m_server.m_eCertificateValidation = settings.m_eCertificateValidation;
        m_server.m_eOcspMode = settings.m_eOcspMode;
        m_vecPacks.Append(SMfpId());
    }
    if (m_vecPacks.IsEmpty())
    {
        End({eINSTALL_FAILURE, "no pack is named"});
        return;
    }

    m_checksums.SetPathPrefix(m_server.m_strPath);
    DownloadChecksums();
}

void CFpuUpdate::Cancel()
{
    m_bCancelled = true;
    if (!m_rService.IsCommandRunning())
    {
        m_rService.GetTransferManager().CancelAllTransfers();
        m_rService.CancelWait();
        End({eINSTALL_CANCELLED});
    }
}

void CFpuUpdate::End(const SOutcome& rstOutcome)
{
    m_uTransfer = 0;
    m_pAwaited = nullptr;
    if (const CDone done = std::exchange(m_done, nullptr))
    {
        done(rstOutcome);
    }
}

void CFpuUpdate::Run(const CFpuDatabase::SCommand& rstCommand, const CString& rstrWhat, CStep next)
{
    m_rService.ShellExec(rstCommand, [this, strWhat = rstrWhat, next](bool bSuccess) {
        bSuccess ? next() : End({eINSTALL_OPERATION_FAILED, strWhat + " went wrong"});
    });
}

void CFpuUpdate::Download(const CString& rstrFolder, const CString& rstrName, CReceived received)
{
    CTransferConfiguration transfer = m_server;
    transfer.m_strPath = CString(Trim(rstrFolder, "/"));
    transfer.m_strFileName = m_strDownloading = rstrName;
    transfer.m_uMaxFileSize = m_uOperationsBegun == 0 ? uMAX_LIST_SIZE : uMAX_FILE_SIZE;
    m_received = std::move(received);
    m_uTransfer = m_rService.GetTransferManager().StartDownload(transfer);
    if (m_uTransfer == 0)
    {
        FailTransfer();
    }
}

void CFpuUpdate::OnTransferCompleted(uint32_t uTransfer, bool bSuccess)
{
    if (uTransfer != m_uTransfer)
    {
        return;
    }
    m_uTransfer = 0;
    CTransferManager& rManager = m_rService.GetTransferManager();
    const std::unique_ptr<CFileBlob> pFile = bSuccess ? rManager.GetDownloadedFile(uTransfer) : nullptr;
    if (pFile == nullptr && rManager.GetLastTransferError() != eTM_FILE_NOT_FOUND)
    {
        FailTransfer();
        return;
    }
    std::exchange(m_received, nullptr)(pFile.get());
}

void CFpuUpdate::FailTransfer()
{
    const auto* const pst = std::ranges::find(
        astTRANSFER_FAULTS, m_rService.GetTransferManager().GetLastTransferError(), &STransferFault::m_eError);
    const bool bKnown = pst != std::end(astTRANSFER_FAULTS);
    End({bKnown ? pst->m_eResult : eINSTALL_FAILURE,
         (bKnown ? pst->m_pszReason : "no download was possible of ") + m_strDownloading});
}

void CFpuUpdate::DownloadChecked(const SMfpId& rstPack, const CString& rstrName, CAccepted accepted, CStep next)
{
    CString strFolder = m_server.m_strPath;
    if (m_server.m_strFileName.IsEmpty())
    {
        strFolder += '/' + m_rService.GetFirmwarePacksPath() + rstPack.m_strName + '/' + rstPack.m_strVersion;
    }
    Download(strFolder, rstrName, [this, strFolder, strName = rstrName, accepted, next](CFileBlob* pFile) {
        if (pFile == nullptr)
        {
            FailTransfer();
            return;
        }
        const bool bGenuine = !m_checksums.IsLoaded() || m_checksums.ValidateFile(strFolder, strName, View(*pFile));
        if (!bGenuine || !accepted(*pFile))
        {
            m_rService.Notify(ms_stPARSING_FAILED, {strName});
            End(bGenuine ? SOutcome{eINSTALL_UNREADABLE_FILE, strName + " cannot be used"}
                         : SOutcome{eINSTALL_NOT_GENUINE, "the checksum list does not vouch for " + strName});
            return;
        }
        m_rService.Notify(ms_stPARSING_SUCCEEDED, {strName});
        next();
    });
}

void CFpuUpdate::DownloadChecksums()
{
    Download(m_server.m_strPath, szLIST, [this](const CFileBlob* pList) {
        const EIntegrity eIntegrity =
            std::min(m_rService.GetProvision().GetIntegrityCheck(), m_rDatabase.GetIntegrityCheck());
        if (pList == nullptr)
        {
            eIntegrity == EIntegrity::eOPTIONAL
                ? DownloadPack(0)
                : End({eINSTALL_NOT_GENUINE, "the server does not give out the checksum list"});
            return;
        }
        if (eIntegrity != EIntegrity::eSIGNATURE)
        {
            ReadChecksums(View(*pList));
            return;
        }
        Download(m_server.m_strPath, szSIGNATURE,
                 [this, strList = std::string(View(*pList))](const CFileBlob* pSignature) {
                     const bool bSigned = pSignature != nullptr && IsSignedByProfile(strList, View(*pSignature));
                     bSigned ? ReadChecksums(strList)
                             : End({eINSTALL_NOT_GENUINE, "no signer of the profile has signed the checksum list"});
                 });
    });
}

void CFpuUpdate::ReadChecksums(std::string_view list)
{
    const bool bValid = m_checksums.ParseChecksums(list);
    m_rService.Notify(bValid ? ms_stPARSING_SUCCEEDED : ms_stPARSING_FAILED, {szLIST});
    bValid ? DownloadPack(0) : End({eINSTALL_UNREADABLE_FILE, "the checksum list is faulty"});
}

void CFpuUpdate::DownloadPack(unsigned uIndex)
{
    const SMfpId* const pstWanted = m_vecPacks[uIndex];
    if (pstWanted == nullptr)
    {
        DownloadManifest(0);
        return;
    }
    const bool bByUrl = !m_server.m_strFileName.IsEmpty();
    const auto read = [=, this](const CFileBlob& rFile) {
        const CMfp* const pPack = ReadPack(m_modules, View(rFile));
        return pPack != nullptr && (bByUrl || pPack->m_stId == *pstWanted);
    };
    DownloadChecked(*pstWanted, bByUrl ? m_server.m_strFileName : pstWanted->m_strName + ".mfp", read,
                    [=, this] { DownloadPack(uIndex + 1); });
}

void CFpuUpdate::DownloadManifest(size_t uIndex)
{
    const std::vector<CModule*> vecModules = m_modules.GetModuleList();
    if (uIndex == vecModules.size())
    {
        Plan();
        return;
    }
    const CModule* const pModule = vecModules[uIndex];
    const auto read = [=, this](const CFileBlob& rFile) {
        const CModuleOption* const pOption = ReadManifest(m_modules, View(rFile));
        return pOption != nullptr && &pOption->m_rModule == pModule;
    };
    DownloadChecked(pModule->m_stPack, (pModule->m_stId.m_strName + ".mim").c_str(), read,
                    [=, this] { DownloadManifest(uIndex + 1); });
}

std::string CFpuUpdate::GetOptionListPath(const std::string& rstrBankFolder) const
{
    return rstrBankFolder + m_rDatabase.GetCurrentBinPath() + "fpu_installed_option.cfg";
}

void CFpuUpdate::Plan()
{
    m_modules.SetHwModules(ListBoards());
    if (const char* const pszLanguage = m_rService.GetProvision().GetLanguageCode())
    {
        m_modules.SetHwModules({{pszLanguage, "1"}});
    }
    if (CString strPack;
        !m_modules.ComputeRequestedPartitionType(m_rDatabase.GetBankingType(), m_rDatabase.GetExecutionType(), strPack))
    {
        End({eINSTALL_FAILURE, (strPack.IsEmpty() ? CString("the firmware") : strPack) + " is made for another flash"});
        return;
    }

    const std::string strPath = GetOptionListPath(m_rDatabase.GetSourceFileSystem());
    if (std::string strList; IsOnFlash(strPath) && !(ReadWholeFile(strPath.c_str(), strList) &&
                                                     m_modules.SetInstallableModuleOptionList(strList)))
    {
        End({eINSTALL_FAILURE, "the list of installed modules is damaged, and ResetDatabase removes it"});
        return;
    }
    if (const auto eResolution = m_modules.ComputeInstallOpList(); eResolution != CFpuModuleManager::eRESOLVED)
    {
        const char* const pszProblem =
            eResolution == CFpuModuleManager::eAMBIGUOUS ? "several options provide " : "nothing provides ";
        End({eINSTALL_FAILURE, CString(pszProblem) + m_modules.GetFailedModule()->m_stId.m_strName.c_str()});
        return;
    }
    m_modules.IsMajorUpdate() ? PrepareNewBank() : NextOperation();
}

void CFpuUpdate::PrepareNewBank()
{
    if (m_rDatabase.WasSwitchCompleted())
    {
        // Another new bank would erase the firmware that was good.
        End({eINSTALL_FAILURE, "the new bank does not hold this update"});
        return;
    }
    if (m_rDatabase.HasTwoBanks())
    {
        m_rService.Notify(ms_stERASING_BACKUP);
    }
    Run(m_rDatabase.PrepareInstall(), "making room", [this] {
        if (JxFailed(m_rDatabase.PrepareInstallCompleted()))
        {
            End({eINSTALL_OPERATION_FAILED, "the new bank cannot be made"});
            return;
        }
        m_rService.GetProvision().RefreshInstalledInfo();
        m_rService.UpdateStationPreprareInstall();
        NextOperation();
    });
}

void CFpuUpdate::NextOperation()
{
    const CInstallOp* const pOp = m_modules.GetInstallOp(m_uOperationsBegun++);
    if (m_bCancelled)
    {
        End({eINSTALL_CANCELLED});
    }
    else if (pOp == nullptr)
    {
        Record();
    }
    else if (pOp->m_strRun.empty())
    {
        SwitchComponent(*pOp);
    }
    else
    {
        MakeFolderTree(GetOperationFolder());
        DownloadOperationFile(*pOp, 0);
    }
}

void CFpuUpdate::SwitchComponent(const CInstallOp& rOp)
{
    const std::string& rstrComponent = rOp.m_pOption->m_rModule.m_strComponent;
    const bool bStart = rOp.m_eType == CInstallOp::eOP_START;
    m_setStopped.erase(rstrComponent);
    if (!bStart)
    {
        m_setStopped.insert(rstrComponent);
    }
    SetComponent(rstrComponent, bStart);

    // One that is already as it should be says nothing.
    m_pAwaited = &rOp;
    m_rService.Wait(uCOMPONENT_PATIENCE_MS, [this] {
        m_pAwaited = nullptr;
        NextOperation();
    });
}

void CFpuUpdate::OnComponentChanged(const CString& rstrComponent, bool bStarted)
{
    if (m_pAwaited != nullptr && rstrComponent == m_pAwaited->m_pOption->m_rModule.m_strComponent.c_str() &&
        bStarted == (m_pAwaited->m_eType == CInstallOp::eOP_START))
    {
        m_pAwaited = nullptr;
        m_rService.CancelWait();
        NextOperation();
    }
}

void CFpuUpdate::StartStoppedComponents()
{
    if (!m_rService.IsServiceStopping())
    {
        std::ranges::for_each(m_setStopped, [](const std::string& rstr) { SetComponent(rstr, true); });
    }
}

std::string CFpuUpdate::GetOperationFolder() const
{
    return m_rDatabase.GetCurrentWorkingPath() + "operation" + std::to_string(m_uOperationsBegun) + '/';
}

// Its files, and last its script.
void CFpuUpdate::DownloadOperationFile(const CInstallOp& rOp, size_t uIndex)
{
    if (uIndex > rOp.m_vecFilenames.size())
    {
        Execute(rOp);
        return;
    }
    const std::string& rstrName = uIndex < rOp.m_vecFilenames.size() ? rOp.m_vecFilenames[uIndex] : rOp.m_strRun;
    const auto store = [strPath = GetOperationFolder() + rstrName](const CFileBlob& rFile) {
        return JxSucceeded(WritePrivateFile(strPath, View(rFile)));
    };
    DownloadChecked(rOp.m_pOption->m_rModule.m_stPack, rstrName.c_str(), store,
                    [this, &rOp, uIndex] { DownloadOperationFile(rOp, uIndex + 1); });
}

void CFpuUpdate::Execute(const CInstallOp& rOp)
{
    const CModule& rModule = rOp.m_pOption->m_rModule;
    const std::string strSource = m_rDatabase.GetSourceFileSystem();
    std::string str = "(cd " + ShellPath(GetOperationFolder()) + " && VORN_INSTALL_OPTYPE=" + rOp.GetOpTypeStr() +
                      " VORN_MODULE_NAME=" + ShellWord(rModule.m_stId.m_strName) +
                      " VORN_MODULE_VERSION_FROM=" + ShellWord(rOp.m_strFrom) +
                      " VORN_MODULE_VERSION_TO=" + ShellWord(rOp.m_strTo) +
                      " VORN_SOURCE_FILESYSTEM=" + ShellPath(strSource) +
                      " VORN_FPU_REQUIRED=" + (rModule.m_eUse == CModule::eUSE_REQUIRED_FOR_FPU ? '1' : '0');
    for (unsigned u = 0; u < m_rDatabase.GetNbFileSystems(); ++u)
    {
        str += std::string(" VORN_TARGET_FILESYSTEM") + (u == 0 ? "=" : "2=") +
               ShellPath(m_modules.IsMajorUpdate() ? m_rDatabase.GetTargetFileSystem(u)
                                                   : m_rDatabase.GetSourceFileSystem(u));
    }
    str += " sh " + ShellWord("./" + rOp.m_strRun) + ')';

    if (rOp.m_eType == CInstallOp::eOP_POST_INSTALL)
    {
        m_rDatabase.AddPostInstallScript(str);
        NextOperation();
        return;
    }
    Run({str, rOp.m_uMaxRunTimeSec}, (rOp.GetOpTypeStr() + (" of " + rModule.m_stId.m_strName)).c_str(), [this] {
        RemoveTree(GetOperationFolder());
        NextOperation();
    });
}

void CFpuUpdate::Record()
{
    CFpuDatabaseInfo& rInfo = m_rDatabase.GetDatabaseInfo();
    const CFpuDatabaseInfo::SBank stNew{m_modules.GetPacks(), rInfo.m_strCurrentInstallationDateTime,
                                        m_modules.IsRollbackSupported()};
    const std::string strSource = m_rDatabase.GetSourceFileSystem();
    const auto saveOptions = [this](const std::string& rstrBank, bool bNew) {
        return JxSucceeded(
            WritePrivateFile(GetOptionListPath(rstrBank), m_modules.GetInstallableModuleOptionList(bNew)));
    };

    bool bSaved = saveOptions(strSource, false);
    if (m_modules.IsMajorUpdate())
    {
        const std::string strTarget = m_rDatabase.GetTargetFileSystem(0);
        rInfo.m_bCancelInstallAvailable = IsCancelAvailable();
        bSaved = bSaved && saveOptions(strTarget, true) &&
                 JxSucceeded(m_rDatabase.SaveDatabaseInstalledInfo(strTarget, stNew)) &&
                 JxSucceeded(m_rDatabase.FinalizeInstall(m_modules.GetRequestedBankingType()));
    }
    else
    {
        m_setStopped.clear(); // What is still stopped has been removed.
        CFpuDatabaseInfo::SBank& rstRunning = rInfo.GetBank(CFpuDatabaseInfo::eBANK_CURRENT) = stNew;
        rInfo.CheckProfile(CFpuDatabaseInfo::eBANK_CURRENT, CFpuDatabase::GetProfileAttributesPath());
        bSaved = bSaved && JxSucceeded(m_rDatabase.SaveDatabaseInstalledInfo(strSource, rstRunning));
    }
    End(bSaved ? SOutcome{eINSTALL_SUCCESS, {}, m_modules.IsMajorUpdate()}
               : SOutcome{eINSTALL_OPERATION_FAILED, "the flash cannot be written"});
}

} // namespace JxTech
