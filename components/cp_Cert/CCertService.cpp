#include "cp_Cert/CCertService.h"

#include "Config/FrameworkMessages.h"
#include "Config/ReplaceFile.h"
#include "FileTransfer/TransferMessage.h"
#include "FileTransfer/WithoutLogin.h"
#include "Kernel/CTimer.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Pki/CCertificateChain.h"
#include "Services/UnitMacros.h"
#include "cp_Cert/CCertProvisionSupplier.h"
#include "cp_Cert/CertificateFacts.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using enum ICertificateEvents::ECertificateType;
using SDescriptor = CCertificateStore::SCertificateDescriptor;

constexpr SVornMsgInfo ms_stINVALID_URL{"InvalidUrlSyntax", 10, eSEV_ERROR};
constexpr SVornMsgInfo ms_stDOWNLOADED{"CertificateSuccessfullyDownloaded", 100, eSEV_INFO};
constexpr SVornMsgInfo ms_stMULTIPLE_FOR_USAGE{"MultipleHostCertificatesForSameService", 150, eSEV_WARNING};
constexpr SVornMsgInfo ms_stWITHOUT_KEY_USAGE{"HostCertificateWithoutKeyUsage", 170, eSEV_WARNING};

constexpr uint16_t uFIRST_TRANSFER_MESSAGE = 30;

constexpr std::pair<unsigned, const char*> aUSAGE_NAMES[] = {
    {ICertCtrl::eUSAGE_SIP, "SIP"}, {ICertCtrl::eUSAGE_WEB, "Web"}, {ICertCtrl::eUSAGE_EAP, "EAP"}};

constexpr uint32_t uMAX_DOWNLOAD_SIZE = 1024 * 1024;
constexpr uint32_t uMAX_SILENCE_S = 20; // The next certificates wait meanwhile, and the rest of a script.
// The script that wants it may just have set up the network, which takes a moment.
constexpr uint64_t uPATIENCE_MS = 10'000;
constexpr uint64_t uRETRY_DELAY_MS = 2000;
constexpr unsigned uRETRY_TIMER = 0;

// While this file exists the profile's certificates are not copied: those that the operator has deleted stay so.
constexpr char szMARKER[] = "apf";

CString GetMarkerPath()
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                                 CCertService::szTEXT_KEY, szMARKER);
}

bool WriteMarker()
{
    VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                          CCertService::szTEXT_KEY);
    return JxSucceeded(ReplaceFile(GetMarkerPath(), szMARKER));
}

// What each certificate begins with; "Web" has what its usage says.
bool IsFirstValue(const CVornConfigObjectId& rObject, const CMixValue& rValue)
{
    CString strValue;
    rValue.ConvertToString(&strValue);
    return strValue.IsEmpty() || strValue == "Enable" || rObject.m_strColumn == "Web";
}

} // namespace

CCertService::CCertService() = default;

CCertService::~CCertService() = default;

// An export names the certificates of its unit, which another one may not have.
JxResult CCertService::SetValueS(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                                 CVornConfigRequestInfo& rReply)
{
    const JxResult res = CVornService::SetValueS(rObject, rValue, rReply);
    if (res != resFE_MIX_ROW_NOT_FOUND || !IsFirstValue(rObject, rValue))
    {
        return res;
    }
    rReply.m_eSeverity = eSEV_INFO; // It is told, but no script fails by it.
    return resS_OK;
}

void CCertService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CCertProvisionSupplier>(*this);
    m_pSupplier->Initialize(this);
}

bool CCertService::StartServiceS()
{
    if (std::string strMarker; !ReadWholeFile(GetMarkerPath(), strMarker))
    {
        JX_ASSERT_MSG(std::ranges::all_of(m_aStores, &CCertificateStore::CopyFromProfile) && WriteMarker(),
                      "CCertService::CopyCertificatesFromProfile Administration performed file creation failed.");
    }
    std::ranges::for_each(m_aStores, &CCertificateStore::Read);
    m_pSupplier->ShowStores();

    m_pTransferManager = std::make_unique<CTransferManager>(szTEXT_KEY);
    m_transferCallback.Publish(szTEXT_KEY, this, this);
    m_certCtrl.Publish(szTEXT_KEY, this, this);
    return true;
}

bool CCertService::StopServiceS()
{
    m_certCtrl.Withdraw();
    m_transferCallback.Withdraw();
    m_pTransferManager.reset();
    StopTimer(uRETRY_TIMER);
    m_deqDownloads.clear();
    m_uTransfer = 0;
    return true;
}

void CCertService::OnServiceStopped()
{
    m_pSupplier.reset();
}

CCertService::CSelection CCertService::SelectHostCertificates(bool bValidOnly, unsigned uUsage,
                                                              unsigned uKeyUsages) const
{
    CSelection vecSelected;
    for (const SDescriptor& rst : GetStore(eHOST_CERTIFICATE).GetAll())
    {
        if ((bValidOnly && !IsValidNow(rst.m_certificate)) || !m_pSupplier->IsAssociated(rst.m_strFileName, uUsage))
        {
            continue;
        }
        if (HasKeyUsages(rst.m_certificate, uKeyUsages))
        {
            vecSelected.push_back(rst);
        }
        else if (CKeyUsage usage; rst.m_certificate.GetKeyUsageExtension(&usage) != resS_TRUE)
        {
            Notify(ms_stWITHOUT_KEY_USAGE, {rst.m_strFileName});
        }
    }
    if (bValidOnly)
    {
        std::ranges::stable_sort(vecSelected, ExpiresLater, &SDescriptor::m_certificate);
    }
    for (const auto& [uNamed, pszName] : aUSAGE_NAMES)
    {
        if (uNamed == uUsage && vecSelected.size() > 1)
        {
            Notify(ms_stMULTIPLE_FOR_USAGE, {pszName});
        }
    }
    return vecSelected;
}

void CCertService::GetHostCertificateS(CVector<CCertificate>& rvecCertificates, bool bValidOnly, unsigned uUsage,
                                       unsigned uKeyUsages)
{
    rvecCertificates.EraseAll();
    for (const SDescriptor& rst : SelectHostCertificates(bValidOnly, uUsage, uKeyUsages))
    {
        rvecCertificates.Append(rst.m_certificate);
    }
}

void CCertService::GetHostCertificatePathS(CVector<CString>& rvecPaths, bool bValidOnly, unsigned uUsage,
                                           unsigned uKeyUsages)
{
    rvecPaths.EraseAll();
    for (const SDescriptor& rst : SelectHostCertificates(bValidOnly, uUsage, uKeyUsages))
    {
        rvecPaths.Append(GetStore(eHOST_CERTIFICATE).GetPath(rst.m_strFileName));
    }
}

void CCertService::GetHostCertificateChainsS(CVector<CCertificateChain>& rvecChains, unsigned uUsage,
                                             unsigned uKeyUsages)
{
    CVector<CCertificate> vecAuthorities;
    GetHostCertificateFileNamesS(vecAuthorities, true, nullptr);
    rvecChains.EraseAll();
    for (const SDescriptor& rst : SelectHostCertificates(true, uUsage, uKeyUsages))
    {
        // The peer has the root itself, and authorities that have nothing to do with this certificate are passed over.
        CCertificateChain chain;
        if (JX_ASSERT_MSG(JxSucceeded(chain.Extend(&rst.m_certificate, false)),
                          "CCertService::GetHostCertificateChainsS Certificate chain initialization failed."))
        {
            chain.Extend(&vecAuthorities, false, false);
            rvecChains.Append(chain);
        }
    }
}

void CCertService::GetHostCertificateFileNamesS(CVector<CCertificate>& rvecAuthorities, bool bValidOnly,
                                                CVector<CString>* pvecOcspUrls)
{
    CVector<CString> vecUrls;
    rvecAuthorities.EraseAll();
    for (const SDescriptor& rst : GetStore(eOTHER_CERTIFICATE).GetAll())
    {
        if (!bValidOnly || IsValidNow(rst.m_certificate))
        {
            rvecAuthorities.Append(rst.m_certificate);
            vecUrls.Append(m_pSupplier->GetOverrideIssuedCertificateOcspUrl(rst.m_strFileName));
        }
    }
    if (pvecOcspUrls != nullptr)
    {
        *pvecOcspUrls = vecUrls;
    }
}

void CCertService::GetIssuedCertificateOcspUrlS(const CCertificate& rAuthority, CString& rstrUrl)
{
    const CSelection& rvecOthers = GetStore(eOTHER_CERTIFICATE).GetAll();
    if (const auto it = std::ranges::find(rvecOthers, rAuthority, &SDescriptor::m_certificate); it != rvecOthers.end())
    {
        rstrUrl = m_pSupplier->GetOverrideIssuedCertificateOcspUrl(it->m_strFileName);
    }
}

void CCertService::StoreCertificateS(const CString& rstrFileName, const CBlob& rblobContent, ECertificateType eType,
                                     CVornConfigRequestInfo& rReply)
{
    rReply.m_eSeverity = eSEV_INFO;
    if (const SVornMsgInfo* const pstFault = m_aStores[eType].Add(rstrFileName, rblobContent))
    {
        BuildReply(rReply, *pstFault, {rstrFileName});
        Notify(*pstFault, {rstrFileName});
        return;
    }
    m_pSupplier->ShowStores();
    if (eType == eHOST_CERTIFICATE &&
        !HasPurpose(*GetStore(eType).Find(rstrFileName), CExtendedKeyUsage::eSERVER_AUTHENTICATION))
    {
        m_pSupplier->DisableForWeb(rstrFileName);
    }
    GetEventDispatcher<CCertificateEventDispatcher>().EvCertificateChangedA(rstrFileName, eType);
}

void CCertService::DeleteCertificate(const CString& rstrFileName, ECertificateType eType)
{
    if (m_aStores[eType].Remove(rstrFileName))
    {
        m_pSupplier->ShowStores();
        GetEventDispatcher<CCertificateEventDispatcher>().EvCertificateDeletedA(rstrFileName, eType);
    }
}

JxResult CCertService::ExportExternalFileS(uint32_t uMask, CVector<SExternalFile>& rvecFiles)
{
    if ((uMask & uFILES_CERTIFICATES) == 0)
    {
        return resS_OK;
    }
    for (const ECertificateType eType : {eOTHER_CERTIFICATE, eHOST_CERTIFICATE})
    {
        for (const SDescriptor& rst : GetStore(eType).GetAll())
        {
            SExternalFile stFile{GetStore(eType).GetName(), rst.m_strFileName, {}};
            CPrivateKey key;
            CBlob blobCertificate;
            if ((eType == eHOST_CERTIFICATE && (JxFailed(rst.m_certificate.GetPrivateKey(&key)) ||
                                                JxFailed(key.StorePem(&stFile.m_blobContent, nullptr)))) ||
                JxFailed(rst.m_certificate.StorePem(&blobCertificate)))
            {
                return resFE_FAIL;
            }
            stFile.m_blobContent.Append(blobCertificate.View());
            rvecFiles.Append(stFile);
        }
    }
    return resS_OK;
}

JxResult CCertService::ImportExternalFileS(uint32_t uMask, const CVector<SExternalFile>& rvecFiles)
{
    if ((uMask & uFILES_CERTIFICATES) == 0)
    {
        return resS_OK;
    }
    if (!std::ranges::all_of(rvecFiles, CCertificateStore::IsPlainName, &SExternalFile::m_strName))
    {
        return resFE_INVALID_ARGUMENT;
    }
    bool bDone = JX_ASSERT_MSG(WriteMarker(),
                               "CCertService::ImportExternalFileS Administration performed file creation failed.");
    std::set<CString> asetNames[std::size(m_aStores)];
    for (const SExternalFile& rstFile : rvecFiles)
    {
        const CCertificateStore* const pStore =
            std::ranges::find(m_aStores, rstFile.m_strDescription.View(), &CCertificateStore::GetName);
        if (pStore == std::end(m_aStores))
        {
            VornDiagnosticTrace(ePACKAGE_INITIALIZATION, eTRACE_ERROR, "Unrecognized external file type to import.");
            continue;
        }
        bDone &= pStore->WriteFile(rstFile.m_strName, rstFile.m_blobContent.View());
        asetNames[pStore - m_aStores].insert(rstFile.m_strName);
    }
    // Last of all: no certificate is missing when the power fails or the flash is full.
    for (size_t u = 0; bDone && u < std::size(m_aStores); ++u)
    {
        bDone = m_aStores[u].RemoveFilesBut(asetNames[u]);
    }
    return bDone ? resS_OK : resFE_FAIL;
}

JxResult CCertService::StartDownload(const CString& rstrUrl, const CString& rstrUser, const CString& rstrPassword,
                                     ECertificateType eType, CVornConfigRequestInfo& rReply)
{
    const CString strUrl = ExpandUnitMacros(rstrUrl, GetBoardMacros());
    SDownload stDownload{{}, eType, CTimer::GetSystemUpTimeMs() + uPATIENCE_MS};
    if (const JxResult res = stDownload.m_transfer.SetDownload(strUrl, rstrUser, rstrPassword); JxFailed(res))
    {
        BuildReply(rReply, ms_stINVALID_URL, {WithoutLogin(strUrl)});
        return res;
    }
    stDownload.m_transfer.m_uMaxFileSize = uMAX_DOWNLOAD_SIZE;
    stDownload.m_transfer.m_uMaxSilenceS = uMAX_SILENCE_S;
    m_deqDownloads.push_back(stDownload);
    return m_uTransfer != 0 ? resS_OK : BeginDownload(rReply);
}

// Drops the first one when it cannot begin.
JxResult CCertService::BeginDownload(CVornConfigRequestInfo& rReply)
{
    m_uTransfer = m_pTransferManager->StartDownload(m_deqDownloads.front().m_transfer);
    if (m_uTransfer != 0)
    {
        return resS_OK;
    }
    NotifyLastTransferError(m_deqDownloads.front().m_transfer.m_strFileName, rReply);
    m_deqDownloads.pop_front();
    return resFE_FAIL;
}

void CCertService::NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess)
{
    if (uTransfer != m_uTransfer)
    {
        return;
    }
    if (!bSuccess && IsServerOutOfReach() && CTimer::GetSystemUpTimeMs() < m_deqDownloads.front().m_uLastTryMs)
    {
        m_pITimerService->StartTimer(this, uRETRY_TIMER, uRETRY_DELAY_MS, nullptr, ITimerService::eONCE);
        return;
    }
    const CString strFileName = m_deqDownloads.front().m_transfer.m_strFileName;
    const ECertificateType eType = m_deqDownloads.front().m_eType;
    m_downloadResult = {};
    if (CBlob blobContent; !bSuccess || !m_pTransferManager->GetDownloadedContent(uTransfer, blobContent))
    {
        NotifyLastTransferError(strFileName, m_downloadResult);
    }
    else if (StoreCertificateS(strFileName, blobContent, eType, m_downloadResult);
             m_downloadResult.m_eSeverity == eSEV_INFO)
    {
        Notify(ms_stDOWNLOADED, {strFileName});
    }

    m_deqDownloads.pop_front();
    BeginNextDownload();
}

void CCertService::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        BeginNextDownload();
    }
}

void CCertService::BeginNextDownload()
{
    m_uTransfer = 0;
    while (m_uTransfer == 0 && !m_deqDownloads.empty())
    {
        BeginDownload(m_downloadResult);
    }
}

bool CCertService::IsServerOutOfReach() const
{
    const CTransferManager::ETransferManagerError eError = m_pTransferManager->GetLastTransferError();
    return eError == CTransferManager::eTM_COULDNT_RESOLVE_HOST ||
           eError == CTransferManager::eTM_HOST_OR_PORT_UNREACHABLE;
}

bool CCertService::IsDownloadingS(CVornConfigRequestInfo& rReply)
{
    if (m_uTransfer != 0)
    {
        return true;
    }
    rReply.Combine(m_downloadResult);
    return false;
}

void CCertService::NotifyLastTransferError(const CString& rstrFileName, CVornConfigRequestInfo& rReply) const
{
    const CTransferManager::ETransferManagerError eError = m_pTransferManager->GetLastTransferError();
    const SVornMsgInfo stMessage = eError == CTransferManager::eTM_INVALID_CONFIGURATION
                                       ? ms_stINVALID_URL
                                       : GetTransferMessage(eError, uFIRST_TRANSFER_MESSAGE);
    BuildReply(rReply, stMessage, {rstrFileName});
    Notify(stMessage, {rstrFileName});
}

} // namespace JxTech
