#include "Moh/CMohService.h"

#include "Basic/FrameworkTraceNodes.h"
#include "FileTransfer/CTransferManager.h"
#include "FileTransfer/TransferMessage.h"
#include "FileTransfer/WithoutLogin.h"
#include "Interfaces/ITelIfService.h"
#include "Moh/CMohProvisionSupplier.h"
#include "Moh/CMp3Player.h"
#include "Moh/CMp3Validator.h"
#include "Time/FormatLocalTime.h"

namespace JxTech
{

namespace
{

using CFileStatus = CMohProvisionSupplier::CFileStatus;

constexpr uint64_t uMS_PER_HOUR = 3'600'000;
constexpr uint32_t uBYTES_PER_KB = 1024;
constexpr unsigned uSOUND_DUE_MS = 5000;

constexpr SVornMsgInfo ms_stFILE_LOAD_SUCCESSFUL{"FileLoadSuccessful", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stFILE_TOO_LARGE{"FileTooLarge", 20, eSEV_ERROR};
constexpr SVornMsgInfo ms_stINVALID_FILE_FORMAT{"InvalidFileFormat", 30, eSEV_ERROR};
constexpr SVornMsgInfo ms_stINVALID_URL_SYNTAX{"InvalidUrlSyntax", 40, eSEV_ERROR};
constexpr SVornMsgInfo ms_stCURRENTLY_DOWNLOADING{"CurrentlyDownloading", 50, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNO_CURRENT_DOWNLOAD{"NoCurrentDownload", 60, eSEV_WARNING};
constexpr SVornMsgInfo ms_stDECODING_FAILED_TO_START{"Mp3DecodingFailedToStart", 150, eSEV_ERROR};
constexpr SVornMsgInfo ms_stDECODING_FAILED_TO_STOP{"Mp3DecodingFailedToStop", 160, eSEV_ERROR};

constexpr SVornMsgInfo ms_stCANCELLED{"DownloadCancelled", 15, eSEV_INFO};
constexpr uint16_t uFIRST_TRANSFER_MESSAGE = 80;

bool ParseUrl(const CString& rstrUrl, CTransferConfiguration& rConfig)
{
    return JxSucceeded(rConfig.ParseUrl(rstrUrl, true)) && rConfig.m_eProtocol != rConfig.ePROTOCOL_HTTPS &&
           rConfig.m_eProtocol != rConfig.ePROTOCOL_FILE;
}

} // namespace

CMohService::CMohService() = default;

CMohService::~CMohService() = default;

JxResult CMohService::Initialize(CApaSipComponentBase* pComponent)
{
    m_pComponent = pComponent;
    const JxResult res =
        VornMakeRepositoryDir(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, szTEXT_KEY);
    JX_ASSERT(JxSucceeded(res));
    m_strMp3Path = VornGetRepositoryPath(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                                         szTEXT_KEY, "moh_mp3_file.mp3");
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {ITelIfService::uSERVICE_KEY},
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CMohService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CMohProvisionSupplier>(*this);
}

void CMohService::StartServiceA()
{
    m_pTransferManager = std::make_unique<CTransferManager>(szTEXT_KEY);
    m_pPlayer = std::make_unique<CMp3Player>(
        m_pComponent->GetName(),
        CMp3Player::SSettings{.m_strFile = m_strMp3Path,
                              .m_strFifo = m_pComponent->GetTelIfService()->GetMohStreamingFifoPath(),
                              .m_bMono = true,
                              .m_uBitsPerSample = 8,
                              .m_uSampleRate = 8000,
                              .m_bRepeat = true});
    m_transferCallback.Publish(szTEXT_KEY, this, this);

    // The network is ready only when the unit has booted, which may have been long before this start.
    CServiceEventDispatcher& rEvents = GetEventDispatcher<CServiceEventDispatcher>();
    m_bWaitingForBoot = true;
    rEvents.RegisterListener(this, this);
    if (rEvents.IsServicesInitialStartCompleted())
    {
        EvServicesInitialStartCompletedA();
    }
    NotifyStartCompleted(true);
}

void CMohService::OnServiceStopped()
{
    GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this);
    m_transferCallback.Withdraw();
    StopTimer(uTIMER_RELOAD);
    StopTimer(uTIMER_SOUND_DUE);
    m_uTransfer = 0;
    m_pPlayer.reset();
    m_pTransferManager.reset();
    m_pSupplier.reset();
}

void CMohService::EvServicesInitialStartCompletedA()
{
    if (std::exchange(m_bWaitingForBoot, false))
    {
        Reload();
    }
}

void CMohService::OnReloadIntervalChanged(unsigned uHours)
{
    if (uHours == 0)
    {
        StopTimer(uTIMER_RELOAD);
        return;
    }
    m_pITimerService->StartTimer(this, uTIMER_RELOAD, uHours * uMS_PER_HOUR, nullptr, ITimerService::eON_GRID);
}

void CMohService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped && m_pPlayer != nullptr) // A start that has failed leaves the timer behind.
    {
        uTimer == uTIMER_RELOAD ? Reload() : StopSilentDecoder();
    }
}

void CMohService::Reload()
{
    CVornConfigRequestInfo unread;
    StartDownload(unread);
}

JxResult CMohService::StartDownload(CVornConfigRequestInfo& rReply)
{
    const CString strUrl = m_pSupplier->GetFileUrl();
    if (strUrl.IsEmpty())
    {
        return resS_OK;
    }
    if (m_uTransfer != 0)
    {
        return Refuse(rReply, ms_stCURRENTLY_DOWNLOADING);
    }
    CTransferConfiguration config;
    if (!ParseUrl(strUrl, config))
    {
        m_pSupplier->SetLastTransferStatus(false);
        return Refuse(rReply, ms_stINVALID_URL_SYNTAX, {WithoutLogin(strUrl)});
    }
    CompleteConfiguration(config);

    // The download overwrites the file that it plays.
    if (m_pPlayer->IsPlaying() && m_pPlayer->Stop() != CMp3Player::eSUCCESS)
    {
        Notify(ms_stDECODING_FAILED_TO_STOP);
    }
    m_uTransfer = m_pTransferManager->StartDownload(config, m_strMp3Path.CStr());
    if (m_uTransfer != 0)
    {
        m_pSupplier->SetFileStatus(CFileStatus::eDownloading);
        return resS_OK;
    }

    ReportTransferFailure(rReply);
    if (Play())
    {
        m_pSupplier->SetFileStatus(CFileStatus::eFileReady);
    }
    return resFE_FAIL;
}

void CMohService::CompleteConfiguration(CTransferConfiguration& rConfig) const
{
    rConfig.m_uMaxFileSize = m_pSupplier->GetMaxFileSizeKb() * uBYTES_PER_KB;
    rConfig.m_strUserName = m_pSupplier->GetUsername();
    rConfig.m_strPassword = m_pSupplier->GetPassword();
}

JxResult CMohService::CancelDownload(CVornConfigRequestInfo& rReply)
{
    if (m_uTransfer == 0)
    {
        return Refuse(rReply, ms_stNO_CURRENT_DOWNLOAD);
    }
    m_pTransferManager->CancelTransfer(m_uTransfer); // It comes back as a failure.
    return resS_OK;
}

void CMohService::NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess)
{
    if (uTransfer != m_uTransfer)
    {
        return;
    }
    m_uTransfer = 0;
    if (bSuccess)
    {
        OnFileArrived();
        return;
    }

    const bool bTooLarge = m_pTransferManager->GetLastTransferError() == CTransferManager::eTM_FILE_TOO_LARGE;
    CVornConfigRequestInfo unread;
    ReportTransferFailure(unread);
    m_pSupplier->SetFileStatus(bTooLarge ? CFileStatus::eFileTooLarge : CFileStatus::eNoFile);
}

void CMohService::OnFileArrived()
{
    m_pSupplier->SetLastTransferDateTime(FormatLocalTime(CTime(true)));
    m_pSupplier->SetLastTransferStatus(true);
    if (!CMp3Validator::Validate8KhzMono(m_strMp3Path))
    {
        Notify(ms_stINVALID_FILE_FORMAT);
        m_pSupplier->SetFileStatus(CFileStatus::eInvalidFormat);
        return;
    }
    Notify(ms_stFILE_LOAD_SUCCESSFUL);
    m_pSupplier->SetFileStatus(CFileStatus::eFileReady);
    Play();
}

bool CMohService::Play()
{
    const CMp3Player::EResult eResult = m_pPlayer->Play();
    if (eResult != CMp3Player::eSUCCESS)
    {
        Notify(ms_stDECODING_FAILED_TO_START);
        JxTrace2(nullptr, g_stAllTracesNode, "Cannot start MAD player : Error = %d.", eResult);
        return false;
    }
    m_pITimerService->StartTimer(this, uTIMER_SOUND_DUE, uSOUND_DUE_MS, nullptr, ITimerService::eONCE);
    return true;
}

void CMohService::StopSilentDecoder()
{
    if (m_pPlayer->IsPlaying() && !m_pPlayer->HasSound())
    {
        m_pPlayer->Stop();
        Notify(ms_stINVALID_FILE_FORMAT);
        m_pSupplier->SetFileStatus(CFileStatus::eInvalidFormat);
    }
}

void CMohService::ReportTransferFailure(CVornConfigRequestInfo& rReply)
{
    m_pSupplier->SetLastTransferStatus(false);

    using M = CTransferManager;
    const M::ETransferManagerError eError = m_pTransferManager->GetLastTransferError();
    if (eError == M::eTM_FILE_TOO_LARGE)
    {
        Refuse(rReply, ms_stFILE_TOO_LARGE, {m_pSupplier->GetMaxFileSizeKb()});
        return;
    }
    const SVornMsgInfo stMessage = eError == M::eTM_CANCELLED ? ms_stCANCELLED
                                   : eError == M::eTM_INVALID_CONFIGURATION
                                       ? ms_stINVALID_URL_SYNTAX
                                       : GetTransferMessage(eError, uFIRST_TRANSFER_MESSAGE);
    Refuse(rReply, stMessage, {WithoutLogin(m_pSupplier->GetFileUrl())});
}

JxResult CMohService::Refuse(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstMessage,
                             CVornMsgArguments arguments)
{
    Notify(rstMessage, arguments);
    // As an error: a milder message would give way to the configuration's own "failed".
    BuildReply(rReply, {rstMessage.m_pszKey, rstMessage.m_uId, eSEV_ERROR}, arguments);
    return resFE_FAIL;
}

} // namespace JxTech
