#include "FileStore/CFileService.h"

#include "Config/ReplaceFile.h"
#include "Csb/VornStorage.h"
#include "DcmCore/IDcmCtrl.h"
#include "FileTransfer/CFileBlob.h"
#include "FileTransfer/TransferMessage.h"
#include "FileTransfer/WithoutLogin.h"
#include "platform/Root.h"

#include <algorithm>
#include <filesystem>

namespace JxTech
{

namespace
{

using enum CTransferManager::ETransferManagerError;

constexpr SVornMsgInfo ms_stNO_SPACE{"FileNotEnoughSpace", 20, eSEV_ERROR};
constexpr SVornMsgInfo ms_stDOWNLOADING{"CurrentlyDownloading", 30, eSEV_ERROR};
constexpr SVornMsgInfo ms_stDOWNLOADED{"FileSuccessfullyDownloaded", 110, eSEV_INFO};
constexpr SVornMsgInfo ms_stSTORED{"FileSuccessfullyStored", 120, eSEV_INFO};
constexpr SVornMsgInfo ms_stSTORE_FAILED{"FileStoreFailed", 130, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNOT_OPENED{"FileCouldNotOpened", 140, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTOO_MANY{"FileMaxNumberOfFileReached", 150, eSEV_ERROR};
constexpr SVornMsgInfo ms_stINVALID_URL{"InvalidUrlSyntax", 1010, eSEV_ERROR};

constexpr uint16_t uFIRST_TRANSFER_MESSAGE = 40;

constexpr uint16_t uCONF = 800;
constexpr char szOWNER[] = "admin";
constexpr char szPRESETS_MARKER[] = "cpapf"; // While it exists, presets that the operator has deleted stay so.

CString GetOwnPath(const char* pszFile)
{
    VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                          CFileService::szTEXT_KEY);
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                                 CFileService::szTEXT_KEY, pszFile);
}

CString GetStorePath(const CString& rstrName)
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_USER, eSTORAGE_ENTITY_USER, szOWNER,
                                 rstrName.CStr());
}

bool CopyConfigPresetsFromProfile()
{
    using namespace std::filesystem;
    const CString strPresets = VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                     eSTORAGE_ENTITY_PROFILE, "", "ConfigPresets");
    std::error_code error;
    if (exists(RootedPath(strPresets), error))
    {
        for (directory_iterator it(RootedPath(strPresets), error), end; !error && it != end; it.increment(error))
        {
            const CString strName = it->path().filename().c_str();
            std::string strContent;
            if (it->is_regular_file(error) && !(ReadWholeFile(strPresets + '/' + strName, strContent) &&
                                                JxSucceeded(ReplaceFile(GetStorePath(strName), strContent))))
            {
                return false;
            }
        }
    }
    return !error;
}

} // namespace

std::string CFileService::GetRootedPath(const CString& rstrName)
{
    return RootedPath(GetStorePath(rstrName));
}

void CFileService::Initialize(CVornComponent* pComponent)
{
    JX_ASSERT(JxSucceeded(
        VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_USER, eSTORAGE_ENTITY_USER, szOWNER)));
    const CString strMarker = GetOwnPath(szPRESETS_MARKER);
    if (std::string strText; !ReadWholeFile(strMarker, strText))
    {
        JX_ASSERT_MSG(CopyConfigPresetsFromProfile() && JxSucceeded(ReplaceFile(strMarker, szPRESETS_MARKER)),
                      "CFileService::CopyConfigPresetsFromProfile Administration performed file creation failed.");
    }
    CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                              .m_uNumKey = 2600,
                              .m_pComponent = pComponent,
                              .m_vecRelatedServices = {uCONF},
                              .m_eClass = IScmCtrl::eCLASS_SYSTEM});
}

void CFileService::OnServiceStarting()
{
    m_pFileProvision = std::make_unique<CFileProvisionSupplier>(*this);
    m_pFileProvision->Initialize(this);
}

bool CFileService::StartServiceS()
{
    uint32_t uKilobytes = 0;
    if (const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm"))
    {
        spDcm->GetMaxStorageAllowedKb(uKilobytes);
    }
    m_uQuota = uKilobytes * uint64_t{1024};
    m_pTransferManager = std::make_unique<CTransferManager>(szTEXT_KEY);
    m_transferCallback.Publish(szTEXT_KEY, this, this);
    m_fileSystemCtrl.Publish("Dcm", this, this);
    GetEventDispatcher<CFileSystemEventDispatcher>().RegisterListener(this, this);
    return true;
}

// The list waits for the service that describes scripts.
void CFileService::OnRelatedServiceStart(uint16_t uService)
{
    if (uService == uCONF)
    {
        m_pFileProvision->AddDirectory({});
    }
}

bool CFileService::StopServiceS()
{
    GetEventDispatcher<CFileSystemEventDispatcher>().UnregisterListener(this);
    m_fileSystemCtrl.Withdraw();
    m_transferCallback.Withdraw();
    m_pTransferManager.reset();
    m_uTransfer = 0;
    return true;
}

void CFileService::OnServiceStopped()
{
    m_pFileProvision.reset();
}

bool CFileService::IsAllowed(uint32_t uSize)
{
    const bool bRoom = m_pFileProvision->GetUsedSize() + uSize <= m_uQuota;
    const bool bRow = m_pFileProvision->GetNumberOfFiles() < CFileProvisionSupplier::uMAX_FILES;
    if (!bRoom)
    {
        Notify(ms_stNO_SPACE);
    }
    if (!bRow)
    {
        Notify(ms_stTOO_MANY);
    }
    return bRoom && bRow;
}

JxResult CFileService::StartDownload(const CString& rstrUrl, const CString& rstrUser, const CString& rstrPassword,
                                     CVornConfigRequestInfo& rReply)
{
    if (m_uTransfer != 0)
    {
        BuildReply(rReply, ms_stDOWNLOADING);
        return resFE_FAIL;
    }
    CTransferConfiguration transfer;
    if (const JxResult res = transfer.SetDownload(rstrUrl, rstrUser, rstrPassword); JxFailed(res))
    {
        BuildReply(rReply, ms_stINVALID_URL, {WithoutLogin(rstrUrl)});
        return res;
    }
    const uint64_t uUsed = m_pFileProvision->GetUsedSize();
    if (uUsed >= m_uQuota)
    {
        Notify(ms_stNO_SPACE);
        BuildReply(rReply, ms_stNO_SPACE);
        return resFE_FAIL;
    }

    transfer.m_uMaxFileSize = std::min<uint64_t>(m_uQuota - uUsed, UINT32_MAX);

    m_strDownloading = transfer.m_strFileName;
    m_uTransfer = m_pTransferManager->StartDownload(transfer);
    if (m_uTransfer == 0)
    {
        NotifyLastTransferError(rReply);
        return resFE_FAIL;
    }
    return resS_OK;
}

void CFileService::NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess)
{
    if (uTransfer != m_uTransfer)
    {
        return;
    }
    m_uTransfer = 0;
    const std::unique_ptr<CFileBlob> pFile = bSuccess ? m_pTransferManager->GetDownloadedFile(uTransfer) : nullptr;
    if (pFile == nullptr)
    {
        CVornConfigRequestInfo unheard;
        NotifyLastTransferError(unheard);
    }
    else if (IsAllowed(pFile->GetSize()))
    {
        Store(*pFile);
    }
}

// A file of the same name stays until the new one is whole.
void CFileService::Store(const CFileBlob& rFile)
{
    const CString strArrival = GetOwnPath("download");
    if (JxFailed(ReplaceFile(strArrival, {reinterpret_cast<const char*>(rFile.GetFirstIndexPtr()), rFile.GetSize()})))
    {
        Notify(ms_stSTORE_FAILED);
        return;
    }
    if (rename(RootedPath(strArrival).c_str(), GetRootedPath(m_strDownloading).c_str()) != 0)
    {
        remove(RootedPath(strArrival).c_str());
        Notify(ms_stNOT_OPENED);
        return;
    }
    Notify(ms_stSTORED);
    Notify(ms_stDOWNLOADED);
    m_pFileProvision->AddFile(m_strDownloading);
}

void CFileService::NotifyLastTransferError(CVornConfigRequestInfo& rReply) const
{
    const CTransferManager::ETransferManagerError eError = m_pTransferManager->GetLastTransferError();
    const SVornMsgInfo stMessage = eError == eTM_INVALID_CONFIGURATION ? ms_stINVALID_URL
                                   : eError == eTM_FILE_TOO_LARGE      ? ms_stNO_SPACE
                                                                  : GetTransferMessage(eError, uFIRST_TRANSFER_MESSAGE);
    Notify(stMessage, {m_strDownloading});
    BuildReply(rReply, stMessage, {m_strDownloading});
}

} // namespace JxTech
