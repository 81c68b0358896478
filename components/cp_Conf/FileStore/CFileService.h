#pragma once

#include "DcmCore/IFileSystemCtrl.h"
#include "Events/IFileSystemEvents.h"
#include "FileStore/CFileProvisionSupplier.h"
#include "FileTransfer/CTransferManager.h"
#include "FileTransfer/ITransferCallback.h"
#include "Services/CVornService.h"

namespace JxTech
{

// "File": the store in which operators keep their own files, scripts above all. It begins with the profile's presets.
// Whoever else writes there asks IFileSystemCtrl before, and raises IFileSystemEvents afterwards.
class CFileService final : public CVornService,
                           private IFileSystemCtrl,
                           private IFileSystemEvents,
                           private ITransferCallback
{
public:
    static constexpr char szTEXT_KEY[] = "File";

    static std::string GetRootedPath(const CString& rstrName);

    void Initialize(CVornComponent* pComponent);

    uint64_t GetQuota() const { return m_uQuota; } // Bytes.

    // One at a time. How it ends is told by a notification.
    JxResult StartDownload(const CString& rstrUrl, const CString& rstrUser, const CString& rstrPassword,
                           CVornConfigRequestInfo& rReply);

private:
    void OnServiceStarting() override;
    bool StartServiceS() override;
    void OnRelatedServiceStart(uint16_t uService) override;
    bool StopServiceS() override;
    void OnServiceStopped() override;

    bool IsAllowed(uint32_t uSize) override;
    void EvFileAddedA(const CString& rstrFile) override { m_pFileProvision->AddFile(rstrFile); }
    void EvFileRemovedA(const CString& rstrFile) override { m_pFileProvision->RemoveFile(rstrFile); }
    void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) override;

    void Store(const CFileBlob& rFile);
    void NotifyLastTransferError(CVornConfigRequestInfo& rReply) const;

    std::unique_ptr<CFileProvisionSupplier> m_pFileProvision;
    std::unique_ptr<CTransferManager> m_pTransferManager;
    uint64_t m_uQuota = 0;
    uint32_t m_uTransfer = 0; // 0: none runs.
    CString m_strDownloading;
    CVornPublishedCtrl<CTransferCallbackCtrlSerializer> m_transferCallback;
    CVornPublishedCtrl<CFileSystemCtrlSerializer> m_fileSystemCtrl;
};

} // namespace JxTech
