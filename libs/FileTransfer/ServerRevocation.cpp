#include "FileTransfer/ServerRevocation.h"

#include "Csb/CVornThread.h"
#include "FileTransfer/ITransferCallback.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Pki/CCertificateChain.h"

#include <algorithm>
#include <openssl/ssl.h>

namespace JxTech
{

namespace
{

constexpr unsigned uOCSP_TIMEOUT_S = 2;
constexpr unsigned uMAX_CHAIN = 10; // A server could keep the thread busy with certificates that name dead responders.

constexpr struct
{
    JxResult m_res;
    ITransferCallback::EOcspStatus m_eStatus;
    const char* m_pszStatus;
} ms_astOCSP_STATUSES[] = {
    {resS_OK, ITransferCallback::eOCSP_STATUS_GOOD, "Good"},
    {resFE_TAVIKFW_OCSP_REVOKED, ITransferCallback::eOCSP_STATUS_REVOKED, "Revoked"},
    {resFE_TAVIKFW_OCSP_UNREACHABLE, ITransferCallback::eOCSP_STATUS_RESPONDER_UNREACHABLE, "Unreachable"},
    {resFE_TAVIKFW_OCSP_INVALIDURL, ITransferCallback::eOCSP_STATUS_INVALID_URL, "Unreachable"},
    {resFE_TAVIKFW_OCSP_UNKNOWNRESPONDER, ITransferCallback::eOCSP_STATUS_UNKNOWN_RESPONDER, "Unreachable"},
    {resFE_TAVIKFW_OCSP_INVALIDRESPONSE, ITransferCallback::eOCSP_STATUS_INVALID_RESPONSE, "Unreachable"},
    {resFE_TAVIKFW_OCSP_NOVALIDSTATUS, ITransferCallback::eOCSP_STATUS_NO_VALID_STATUS, "Unreachable"},
    {resFE_TAVIKFW_OCSP_STATUSUNKNOWN, ITransferCallback::eOCSP_STATUS_UNKNOWN,
     "Unknown"}}; // Also for every other result.

JxResult CheckRevocation(const CCertificate& rSubject, const CCertificate& rIssuer,
                         const CTransferConfiguration& rConfig, const CString& rstrService)
{
    const auto pConfigured = std::ranges::find(rConfig.m_vecCertificates, rIssuer);
    const unsigned uConfigured = pConfigured - rConfig.m_vecCertificates.begin();
    CString strUrl;
    if (uConfigured < std::min(rConfig.m_vecCertificates.GetSize(), rConfig.m_vecOcspUrls.GetSize()))
    {
        strUrl = *rConfig.m_vecOcspUrls[uConfigured];
    }
    const JxResult res =
        rSubject.VerifyRevocationWithOcsp(&rIssuer, rConfig.m_vecCertificates, &strUrl, uOCSP_TIMEOUT_S);

    const auto pstStatus = std::find_if(std::begin(ms_astOCSP_STATUSES), std::end(ms_astOCSP_STATUSES) - 1,
                                        [res](const auto& rstStatus) { return rstStatus.m_res == res; });
    CCertificateSubject subject;
    CString strName;
    bool bFound = false;
    rSubject.GetSubject(&subject);
    subject.GetName(CCertificateName::eCOMMON_NAME, &strName, &bFound);
    CBlob blobSerial;
    rSubject.GetSerialNumber(&blobSerial);
    CString strSerial;
    for (const uint8_t uByte : blobSerial.Span())
    {
        strSerial.Format(strSerial.GetSize(), "%02X", uByte);
    }
    VornDiagnosticTrace(ePACKAGE_FILE_TRANSFER, eTRACE_WARNING,
                        "OCSP responder(%s) returned status(%s) for certificate with subject(%s) and serial(%s)",
                        strUrl.CStr(), pstStatus->m_pszStatus, strName.CStr(), strSerial.CStr());
    if (const auto spCallback = QueryCtrl<ITransferCallback>(rstrService))
    {
        spCallback->NotifyOcspStatusA(strUrl, strName, strSerial, pstStatus->m_eStatus);
    }
    return res;
}

} // namespace

bool IsServerRevoked(const SSL* pSsl, const CTransferConfiguration& rConfig, const CString& rstrService,
                     CVornThread& rThread)
{
    // Not what the server has sent: that may hold a stranger by the name of the issuer.
    CCertificateChain chain;
    CVector<CCertificate> vecChain;
    if (JxFailed(chain.Set(SSL_get0_verified_chain(pSsl))))
    {
        return true;
    }
    chain.Extend(&rConfig.m_vecCertificates, true, false);
    chain.GetCertificates(&vecChain);
    if (vecChain.GetSize() > uMAX_CHAIN)
    {
        return true;
    }
    for (unsigned u = 1; u < vecChain.GetSize(); ++u)
    {
        rThread.IAmAlive(); // The responder's name may take long to resolve.
        const JxResult res = CheckRevocation(*vecChain[u - 1], *vecChain[u], rConfig, rstrService);
        if (res == resFE_TAVIKFW_OCSP_REVOKED ||
            (JxFailed(res) && rConfig.m_eOcspMode == CTransferConfiguration::eOCSP_MANDATORY))
        {
            return true;
        }
    }
    return false;
}

} // namespace JxTech
