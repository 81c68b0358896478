#pragma once

#include "Crypto/COwned.h"
#include "FileTransfer/CTransferManager.h"
#include "FileTransfer/FindStoreFile.h"

#include <curl/curl.h>

namespace JxTech
{

// One transfer of a manager, on the manager's thread: a handle of the transfer library with all that it needs.
class CTransfer
{
public:
    using EError = CTransferManager::ETransferManagerError;

    CTransfer(const CString& rstrService, CVornThread& rThread, const CTransferConfiguration& rConfig)
        : m_strService(rstrService), m_rThread(rThread), m_config(rConfig)
    {
    }
    CTransfer(const CTransfer&) = delete;
    CTransfer& operator=(const CTransfer&) = delete;

    // After eTM_NO_ERROR the handle is ready to run.
    EError PrepareUpload(CBlob&& rblobContent);
    EError PrepareDownload(const char* pszFilePath); // Null: the content is to be collected.

    uint32_t m_uId = 0; // Also that of its timer.

    CURL* GetHandle() const { return m_spHandle.get(); } // Null once finished.
    const CTransferConfiguration& GetConfig() const { return m_config; }
    // What the end of the exchange means to the requester.
    EError GetError(CURLcode eResult) const;
    // No handle of the library may still hold it. Answers the final error: a users' file is only written now.
    EError Finish(EError eError);

    bool IsUpload() const { return m_spDownload == nullptr; }
    bool IsToBeCollected() const { return m_bToBeCollected; }
    // The name and folder of a users' file that lasts; empty for everything else.
    CString GetPersistentFile() const
    {
        return m_storeFile && m_storeFile->m_eStore == eSTORAGE_TYPE_PERSISTENT ? m_storeFile->m_strName : CString();
    }
    std::unique_ptr<CFileBlob> TakeDownload() { return std::move(m_spDownload); }

private:
    template <typename T>
    void Set(CURLoption eOption, T value);
    void Prepare();
    CString BuildUrl();
    CString BuildFileUrl();
    void SetTlsOptions();

    bool IsHttp() const { return m_config.m_eProtocol == CTransferConfiguration::ePROTOCOL_HTTP || IsHttps(); }
    bool IsHttps() const { return m_config.m_eProtocol == CTransferConfiguration::ePROTOCOL_HTTPS; }

    // The library calls these with the transfer as pThis.
    static size_t OnReadData(char* pBuffer, size_t uSize, size_t uCount, void* pThis);
    static size_t OnWriteData(char* pData, size_t uSize, size_t uCount, void* pThis);
    static CURLcode OnSslContext(CURL* pHandle, void* pSslContext, void* pThis);
    static int OnConnected(void* pThis, char* pszPeer, char* pszOwn, int nPeerPort, int nOwnPort);

    const CString m_strService;
    CVornThread& m_rThread;
    const CTransferConfiguration m_config;
    EError m_eError = CTransferManager::eTM_NO_ERROR; // Why the transfer itself has put an end to it.
    CBlob m_blobUpload;
    std::optional<SStoreFile> m_storeFile; // Of a users' file.
    std::unique_ptr<CFileBlob> m_spDownload;
    bool m_bToBeCollected = false;
    COwned<CURL, curl_easy_cleanup> m_spHandle; // The first to go: it may still write.
};

} // namespace JxTech
