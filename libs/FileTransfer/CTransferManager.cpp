#include "FileTransfer/CTransferManager.h"

#include "Basic/JxAssert.h"
#include "DcmCore/IFileSystemCtrl.h"
#include "Events/IFileSystemEvents.h"
#include "FileTransfer/CCryptoHelper.h"
#include "FileTransfer/CTransfer.h"
#include "FileTransfer/ITransferCallback.h"
#include "Services/ICertCtrl.h"
#include "Services/IHocCtrl.h"

#include <atomic>

namespace JxTech
{

namespace
{

constexpr uint32_t uWATCHDOG_MS = 50'000;
constexpr uint64_t uTRANSFER_TIMEOUT_MS = 300'000;
constexpr int nPASS_MS = 20; // How long the thread's other work may have to wait.

constexpr unsigned uPASS_TIMER = 0; // The others bear the numbers of their transfers.

CURLM* MakeMulti()
{
    static const CURLcode ms_eStarted = curl_global_init(CURL_GLOBAL_ALL);
    return ms_eStarted == CURLE_OK ? curl_multi_init() : nullptr;
}

CTransferConfiguration Complete(CTransferConfiguration config)
{
    const auto spHoc = QueryCtrl<IHocCtrl>("Hoc");
    if (spHoc != nullptr && config.m_strUserAgent.IsEmpty())
    {
        spHoc->GetHttpUserAgentS(config.m_strUserAgent);
    }
    const auto spCert = QueryCtrl<ICertCtrl>("Cert");
    if (spCert != nullptr && config.m_vecCertificates.IsEmpty() &&
        config.m_eProtocol == CTransferConfiguration::ePROTOCOL_HTTPS)
    {
        spCert->GetHostCertificateFileNamesS(config.m_vecCertificates, true, &config.m_vecOcspUrls);
    }
    return config;
}

} // namespace

CTransferManager::CTransferManager(const CString& rstrService) : m_strService(rstrService), m_pMulti(MakeMulti())
{
    static std::atomic<unsigned> ms_uManagers{0};
    CString strName;
    strName.Format(0, "FileTransfer_%u_%s", ++ms_uManagers, rstrService.CStr());
    m_thread.Activate(strName.CStr(), uWATCHDOG_MS);
    const JxResult res = CEventDriven::Activate(CEComPtr<IEComUnknown>::Attach(m_thread.GetIEComUnknown()).Get());
    JX_ASSERT(JxSucceeded(res) && m_pMulti != nullptr);
}

CTransferManager::~CTransferManager()
{
    CancelAllTransfers();
    Release();
    m_thread.Deactivate();
    curl_multi_cleanup(m_pMulti);
}

uint32_t CTransferManager::StartUpload(const CTransferConfiguration& rConfig, const CBlob& rblobContent)
{
    CBlob blobCipher;
    const JxResult res =
        CCryptoHelper::Encrypt(rConfig.m_eEncryptionAlgo, rConfig.m_strEncryptionKey, rblobContent, blobCipher);

    // Asked from the owner's thread: the store may live on it, and could not answer while the owner waits.
    const auto spStore = QueryCtrl<IFileSystemCtrl>("Dcm");
    const bool bNoRoom = JxSucceeded(res) && rConfig.m_eProtocol == CTransferConfiguration::ePROTOCOL_FILE &&
                         spStore != nullptr && !spStore->IsAllowed(blobCipher.GetSize());

    uint32_t uTransfer = 0;
    OnThread([&] {
        if (JxFailed(res))
        {
            m_eLastError = res == resFE_INVALID_ARGUMENT ? eTM_MISSING_CRYPTO_PASSWORD : eTM_ENCRYPTION_FAILED;
            return;
        }
        auto spTransfer = std::make_unique<CTransfer>(m_strService, m_thread, rConfig);
        const ETransferManagerError eError = spTransfer->PrepareUpload(std::move(blobCipher));
        uTransfer = Start(std::move(spTransfer), eError == eTM_NO_ERROR && bNoRoom ? eTM_NOT_ENOUGH_SPACE : eError);
    });
    return uTransfer;
}

uint32_t CTransferManager::StartDownload(const CTransferConfiguration& rConfig, const char* pszDownloadFilePath)
{
    const CTransferConfiguration config = Complete(rConfig);
    uint32_t uTransfer = 0;
    OnThread([&] {
        auto spTransfer = std::make_unique<CTransfer>(m_strService, m_thread, config);
        const ETransferManagerError eError = spTransfer->PrepareDownload(pszDownloadFilePath);
        uTransfer = Start(std::move(spTransfer), eError);
    });
    return uTransfer;
}

uint32_t CTransferManager::Start(std::unique_ptr<CTransfer> spTransfer, ETransferManagerError eError)
{
    if (eError == eTM_NO_ERROR && curl_multi_add_handle(m_pMulti, spTransfer->GetHandle()) != CURLM_OK)
    {
        eError = eTM_INTERNAL_ERROR;
    }
    m_eLastError = eError;
    if (eError != eTM_NO_ERROR)
    {
        return 0;
    }
    const uint32_t uTransfer = ++m_uLastTransfer;
    spTransfer->m_uId = uTransfer;
    m_vecTransfers.Append(std::move(spTransfer));
    m_pITimerService->StartTimer(this, uTransfer, uTRANSFER_TIMEOUT_MS, nullptr, ITimerService::eONCE);
    m_pITimerService->StartTimer(this, uPASS_TIMER, 0, nullptr, ITimerService::eONCE);
    return uTransfer;
}

void CTransferManager::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (bStopped)
    {
        return;
    }
    if (uTimer == uPASS_TIMER)
    {
        ProcessTransfers();
    }
    else
    {
        AbortTransfer(uTimer, eTM_TIMEOUT);
    }
}

void CTransferManager::ProcessTransfers()
{
    int nRunning = 0;
    int nMessages = 0;
    curl_multi_poll(m_pMulti, nullptr, 0, nPASS_MS, nullptr);
    curl_multi_perform(m_pMulti, &nRunning);
    while (const CURLMsg* const pstMessage = curl_multi_info_read(m_pMulti, &nMessages))
    {
        if (pstMessage->msg == CURLMSG_DONE)
        {
            CTransfer* pTransfer = nullptr;
            curl_easy_getinfo(pstMessage->easy_handle, CURLINFO_PRIVATE, &pTransfer);
            OnTransferDone(*pTransfer, pTransfer->GetError(pstMessage->data.result));
        }
    }
    if (nRunning > 0)
    {
        // The thread's messages get their turn first.
        m_pITimerService->StartTimer(this, uPASS_TIMER, 0, nullptr, ITimerService::eONCE);
    }
}

void CTransferManager::OnTransferDone(CTransfer& rTransfer, ETransferManagerError eError)
{
    const uint32_t uTransfer = rTransfer.m_uId;
    m_pITimerService->StopTimer(this, uTransfer);
    curl_multi_remove_handle(m_pMulti, rTransfer.GetHandle());
    m_eLastError = eError = rTransfer.Finish(eError);

    if (eError == eTM_NO_ERROR && rTransfer.IsUpload() && !rTransfer.GetPersistentFile().IsEmpty())
    {
        GetEventDispatcher<CFileSystemEventDispatcher>().EvFileAddedA(rTransfer.GetPersistentFile());
    }
    if (eError != eTM_NO_ERROR || !rTransfer.IsToBeCollected())
    {
        m_vecTransfers.Erase(FindTransfer(uTransfer));
    }
    Notify(uTransfer, eError == eTM_NO_ERROR);
}

void CTransferManager::AbortTransfer(uint32_t uTransfer, ETransferManagerError eReason)
{
    const unsigned uIndex = FindTransfer(uTransfer);
    if (uIndex == m_vecTransfers.GetSize())
    {
        return;
    }
    m_eLastError = eReason;
    CURL* const pHandle = (*m_vecTransfers[uIndex])->GetHandle();
    if (pHandle != nullptr)
    {
        m_pITimerService->StopTimer(this, uTransfer);
        curl_multi_remove_handle(m_pMulti, pHandle);
        Notify(uTransfer, false);
    }
    m_vecTransfers.Erase(uIndex);
}

void CTransferManager::CancelTransfer(uint32_t uTransfer)
{
    OnThread([&] { AbortTransfer(uTransfer, eTM_CANCELLED); });
}

void CTransferManager::CancelAllTransfers()
{
    OnThread([&] {
        while (!m_vecTransfers.IsEmpty())
        {
            AbortTransfer((*m_vecTransfers[0])->m_uId, eTM_CANCELLED);
        }
    });
}

bool CTransferManager::GetDownloadedContent(uint32_t uTransfer, CBlob& rblobContent)
{
    return OnThread([&] {
        CString strKey;
        const std::unique_ptr<CFileBlob> spDownload = CollectDownload(uTransfer, strKey);
        if (spDownload == nullptr)
        {
            return false;
        }
        const JxResult res =
            CCryptoHelper::Decrypt(strKey, spDownload->GetFirstIndexPtr(), spDownload->GetSize(), rblobContent);
        if (JxFailed(res))
        {
            m_eLastError = res == resFE_INVALID_ARGUMENT ? eTM_MISSING_CRYPTO_PASSWORD : eTM_DECRYPTION_FAILED;
        }
        return JxSucceeded(res);
    });
}

std::unique_ptr<CFileBlob> CTransferManager::GetDownloadedFile(uint32_t uTransfer)
{
    return OnThread([&] {
        CString strKey;
        return CollectDownload(uTransfer, strKey);
    });
}

std::unique_ptr<CFileBlob> CTransferManager::CollectDownload(uint32_t uTransfer, CString& rstrKey)
{
    std::unique_ptr<CFileBlob> spDownload;
    const unsigned uIndex = FindTransfer(uTransfer);
    // One that still runs is not there to be collected.
    if (uIndex < m_vecTransfers.GetSize() && (*m_vecTransfers[uIndex])->GetHandle() == nullptr)
    {
        rstrKey = (*m_vecTransfers[uIndex])->GetConfig().m_strEncryptionKey;
        spDownload = (*m_vecTransfers[uIndex])->TakeDownload();
        m_vecTransfers.Erase(uIndex);
    }
    if (spDownload == nullptr || JxFailed(spDownload->DownloadComplete()))
    {
        m_eLastError = eTM_INTERNAL_ERROR;
        return nullptr;
    }
    return spDownload;
}

CTransferManager::ETransferManagerError CTransferManager::GetLastTransferError() const
{
    ETransferManagerError eError = eTM_INTERNAL_ERROR;
    OnThread([&] { eError = m_eLastError; });
    return eError;
}

unsigned CTransferManager::FindTransfer(uint32_t uTransfer) const
{
    unsigned uIndex = 0;
    while (uIndex < m_vecTransfers.GetSize() && (*m_vecTransfers[uIndex])->m_uId != uTransfer)
    {
        ++uIndex;
    }
    return uIndex;
}

void CTransferManager::Notify(uint32_t uTransfer, bool bSuccess) const
{
    if (const auto spCallback = QueryCtrl<ITransferCallback>(m_strService))
    {
        spCallback->NotifyTransferCompletedA(uTransfer, bSuccess);
    }
}

} // namespace JxTech
