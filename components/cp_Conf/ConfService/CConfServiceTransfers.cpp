#include "ConfService/CConfService.h"
#include "FileTransfer/TransferMessage.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CError = CTransferManager;
using CResult = IConfigScriptsEvents;

struct STransferError
{
    CTransferManager::ETransferManagerError m_eError;
    const char* m_pszKey;
    uint16_t m_uId;
    IConfigScriptsEvents::EConfigScriptsResult m_eResult;
};

// clang-format off
constexpr STransferError astTRANSFER_ERRORS[] = {
    {CError::eTM_INVALID_CONFIGURATION,      "UnableToTransferInvalidConfiguration",      15700, CResult::eSCRIPTS_INVALID_CONFIGURATION},
    {CError::eTM_INTERNAL_ERROR,             "UnableToTransferInternalError",             15600, CResult::eSCRIPTS_INTERNAL_ERROR},
    {CError::eTM_FILE_TOO_LARGE,             "UnableToTransferInternalError",             15600, CResult::eSCRIPTS_INTERNAL_ERROR},
    {CError::eTM_ENCRYPTION_FAILED,          "EncryptionFailed",                          20100, CResult::eSCRIPTS_ENCRYPTION_FAILED},
    {CError::eTM_DECRYPTION_FAILED,          "DecryptionFailed",                          20200, CResult::eSCRIPTS_DECRYPTION_FAILED},
    {CError::eTM_MISSING_CRYPTO_PASSWORD,    "MissingCryptoPassword",                     20300, CResult::eSCRIPTS_MISSING_CRYPTO_PASSWORD},
    {CError::eTM_ILLEGAL_FILE_PATH,          "UnableToTransferIllegalFilePath",           15900, CResult::eSCRIPTS_ILLEGAL_FILE_PATH},
    {CError::eTM_UNTRUSTED_CERTIFICATE,      "UnableToTransferUntrustedCertificateError", 16100, CResult::eSCRIPTS_UNTRUSTED_CERTIFICATE},
    {CError::eTM_CERTIFICATE_HOSTNAME_ERROR, "UnableToTransferCertificateHostnameError",  16200, CResult::eSCRIPTS_CERTIFICATE_HOST_NAME},
    {CError::eTM_COULDNT_RESOLVE_HOST,       "UnableToTransferCouldntResolveHost",        15800, CResult::eSCRIPTS_COULD_NOT_RESOLVE_HOST},
    {CError::eTM_AUTH_FAILED,                "UnableToTransferAuthFailed",                15400, CResult::eSCRIPTS_AUTHENTICATION_FAILED},
    {CError::eTM_TIMEOUT,                    "UnableToTransferTimeout",                   15500, CResult::eSCRIPTS_TIMEOUT},
    {CError::eTM_FILE_NOT_FOUND,             "UnableToTransferFileNotFound",              15300, CResult::eSCRIPTS_FILE_NOT_FOUND},
    {CError::eTM_FILE_EXISTS,                "UnableToTransferFileExists",                15350, CResult::eSCRIPTS_FAILED},
    {CError::eTM_HOST_OR_PORT_UNREACHABLE,   "UnableToTransferHostOrPortUnreachable",     15100, CResult::eSCRIPTS_HOST_OR_PORT_UNREACHABLE},
    {CError::eTM_COULDNT_CONNECT,            "UnableToTransferCouldntConnect",            15200, CResult::eSCRIPTS_COULD_NOT_CONNECT},
    {CError::eTM_NOT_ENOUGH_SPACE,           "UnableToTransferNotEnoughSpace",            15950, CResult::eSCRIPTS_NOT_ENOUGH_SPACE},
};
// clang-format on

constexpr uint16_t uFIRST_OCSP_MESSAGE = 16300;
constexpr uint16_t uFIRST_OCSP_STATUS_TEXT = 50200;

} // namespace

IConfigScriptsEvents::EConfigScriptsResult CConfService::NotifyLastTransferError() const
{
    const STransferError* const pstError =
        std::ranges::find(astTRANSFER_ERRORS, m_pTransferManager->GetLastTransferError(), &STransferError::m_eError);
    if (pstError == std::end(astTRANSFER_ERRORS))
    {
        return CResult::eSCRIPTS_FAILED;
    }
    Notify({pstError->m_pszKey, pstError->m_uId, eSEV_ERROR});
    return pstError->m_eResult;
}

void CConfService::NotifyOcspStatusA(const CString& rstrResponderUrl, const CString& rstrSubject, const CString&,
                                     EOcspStatus eStatus)
{
    NotifyOcspStatus(*this, uFIRST_OCSP_MESSAGE, uFIRST_OCSP_STATUS_TEXT, rstrResponderUrl, rstrSubject, eStatus);
}

} // namespace JxTech
