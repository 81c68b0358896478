#pragma once

#include "FileTransfer/CTransferManager.h"
#include "FileTransfer/ITransferCallback.h"
#include "Services/CVornService.h"
#include "Services/ICertCtrl.h"
#include "cp_Cert/CCertificateStore.h"

#include <deque>

namespace JxTech
{

class CCertProvisionSupplier;

// "Cert": keeps the unit's own certificates and those that it trusts, and hands them to whoever speaks TLS.
class CCertService final : public CVornService, public ICertCtrl, private ITransferCallback
{
public:
    static constexpr char szTEXT_KEY[] = "Cert";
    static constexpr uint16_t uNUM_KEY = 2300;
    static constexpr uint16_t uSTART_ORDER = 500;

    CCertService();

    const CCertificateStore& GetStore(ECertificateType eType) const { return m_aStores[eType]; }
    void DeleteCertificate(const CString& rstrFileName, ECertificateType eType) override;

    // They wait for each other. How each ends is told by a notification.
    JxResult StartDownload(const CString& rstrUrl, const CString& rstrUser, const CString& rstrPassword,
                           ECertificateType eType, CVornConfigRequestInfo& rReply);

private:
    using CSelection = std::vector<CCertificateStore::SCertificateDescriptor>;

    struct SDownload
    {
        CTransferConfiguration m_transfer;
        ECertificateType m_eType;
        uint64_t m_uLastTryMs; // When its server cannot be reached.
    };

    ~CCertService() override;

    JxResult SetValueS(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                       CVornConfigRequestInfo& rReply) override;

    void OnServiceStarting() override;
    bool StartServiceS() override;
    bool StopServiceS() override;
    void OnServiceStopped() override;

    void GetHostCertificateS(CVector<CCertificate>& rvecCertificates, bool bValidOnly, unsigned uUsage,
                             unsigned uKeyUsages) override;
    void GetHostCertificatePathS(CVector<CString>& rvecPaths, bool bValidOnly, unsigned uUsage,
                                 unsigned uKeyUsages) override;
    void GetHostCertificateChainsS(CVector<CCertificateChain>& rvecChains, unsigned uUsage,
                                   unsigned uKeyUsages) override;
    void GetHostCertificateFileNamesS(CVector<CCertificate>& rvecAuthorities, bool bValidOnly,
                                      CVector<CString>* pvecOcspUrls) override;
    void GetIssuedCertificateOcspUrlS(const CCertificate& rAuthority, CString& rstrUrl) override;
    void StoreCertificateS(const CString& rstrFileName, const CBlob& rblobContent, ECertificateType eType,
                           CVornConfigRequestInfo& rReply) override;
    bool IsDownloadingS(CVornConfigRequestInfo& rReply) override;
    JxResult ImportExternalFileS(uint32_t uMask, const CVector<SExternalFile>& rvecFiles) override;
    JxResult ExportExternalFileS(uint32_t uMask, CVector<SExternalFile>& rvecFiles) override;
    void NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    CSelection SelectHostCertificates(bool bValidOnly, unsigned uUsage, unsigned uKeyUsages) const;
    JxResult BeginDownload(CVornConfigRequestInfo& rReply);
    void BeginNextDownload();
    bool IsServerOutOfReach() const;
    void NotifyLastTransferError(const CString& rstrFileName, CVornConfigRequestInfo& rReply) const;

    CCertificateStore m_aStores[2] = {{"Host", true}, {"Others", false}}; // By ECertificateType.
    std::unique_ptr<CCertProvisionSupplier> m_pSupplier;
    std::unique_ptr<CTransferManager> m_pTransferManager;
    std::deque<SDownload> m_deqDownloads; // The first one is under way.
    uint32_t m_uTransfer = 0;             // Its number; 0 when there is none.
    CVornConfigRequestInfo m_downloadResult;
    CVornPublishedCtrl<CCertCtrlSerializer> m_certCtrl;
    CVornPublishedCtrl<CTransferCallbackCtrlSerializer> m_transferCallback;
};

} // namespace JxTech
