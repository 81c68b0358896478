#pragma once

#include "Csb/CVornThread.h"
#include "FileTransfer/CFileBlob.h"
#include "FileTransfer/CTransferConfiguration.h"

#include <memory>

namespace JxTech
{

class CTransfer;

// The downloads and uploads of one service, side by side on a thread of their own.
//
//     m_uTransfer = m_transferManager.StartDownload(config);
//     ...
//     void CFooService::NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) // The service's ITransferCallback.
//     {
//         if (bSuccess && m_transferManager.GetDownloadedContent(uTransfer, blobContent)) ...
//
// Only the owner uses it. Its calls wait for the manager's thread, never for the network. A transfer that takes longer
// than five minutes fails.
class CTransferManager : private CCallOnThread
{
public:
    enum ETransferManagerError : uint32_t
    {
        eTM_NO_ERROR = 0,
        eTM_INVALID_CONFIGURATION = 1,
        eTM_INTERNAL_ERROR = 2,
        eTM_CANCELLED = 3,
        eTM_ENCRYPTION_FAILED = 4,
        eTM_DECRYPTION_FAILED = 5,
        eTM_MISSING_CRYPTO_PASSWORD = 6,
        eTM_ILLEGAL_FILE_PATH = 7, // Outside the users' files.
        eTM_FILE_TOO_LARGE = 8,
        eTM_UNTRUSTED_CERTIFICATE = 9,
        eTM_CERTIFICATE_HOSTNAME_ERROR = 10,
        eTM_COULDNT_RESOLVE_HOST = 11,
        eTM_AUTH_FAILED = 12,
        eTM_TIMEOUT = 13,
        eTM_FILE_NOT_FOUND = 14,
        eTM_FILE_EXISTS = 15,
        eTM_HOST_OR_PORT_UNREACHABLE = 16,
        eTM_COULDNT_CONNECT = 17, // The server has refused it or broken it off. Also every other failure on the way.
        eTM_NOT_ENOUGH_SPACE = 18 // For the users' files.
    };

    explicit CTransferManager(const CString& rstrService); // The owner's text key.
    ~CTransferManager() override;                          // Cancels what still runs.

    // Both answer the transfer's number, or 0 when it could not start: GetLastTransferError tells why.
    //
    // A download that is given a path is written into that file, and leaves nothing to collect. Without a user agent or
    // authorities of its own it has the unit's.
    uint32_t StartUpload(const CTransferConfiguration& rConfig, const CBlob& rblobContent);
    uint32_t StartDownload(const CTransferConfiguration& rConfig, const char* pszDownloadFilePath = nullptr);

    // Collect a download that has succeeded, deciphered or as it came. Only once: it is gone afterwards, whatever the
    // result.
    bool GetDownloadedContent(uint32_t uTransfer, CBlob& rblobContent);
    std::unique_ptr<CFileBlob> GetDownloadedFile(uint32_t uTransfer); // Null on failure.

    // One that still runs is reported as failed. What was not collected is thrown away.
    void CancelTransfer(uint32_t uTransfer);
    void CancelAllTransfers();

    // Of the latest operation or transfer that ended.
    ETransferManagerError GetLastTransferError() const;

private:
    uint32_t Start(std::unique_ptr<CTransfer> spTransfer, ETransferManagerError eError);
    void ProcessTransfers();
    void OnTransferDone(CTransfer& rTransfer, ETransferManagerError eError);
    void AbortTransfer(uint32_t uTransfer, ETransferManagerError eReason);
    std::unique_ptr<CFileBlob> CollectDownload(uint32_t uTransfer, CString& rstrKey);
    unsigned FindTransfer(uint32_t uTransfer) const; // The count when there is none.
    void Notify(uint32_t uTransfer, bool bSuccess) const;

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void DeleteThis() override { ReleaseInterfaces(); }

    const CString m_strService;
    CVornThread m_thread;
    // All that follows belongs to the thread.
    void* const m_pMulti;                               // The library's handle for all of them.
    CVector<std::unique_ptr<CTransfer>> m_vecTransfers; // Running, or waiting to be collected.
    uint32_t m_uLastTransfer = 0;
    ETransferManagerError m_eLastError = eTM_NO_ERROR;
};

} // namespace JxTech
