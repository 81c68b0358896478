#include "FileTransfer/TransferMessage.h"

#include "Config/CVornCatalogManager.h"
#include "Config/CVornConfigurable.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using enum CTransferManager::ETransferManagerError;

constexpr struct
{
    CTransferManager::ETransferManagerError m_eError;
    const char* m_pszKey;
    uint16_t m_uId; // After the service's first one.
} astMESSAGES[] = {
    {eTM_COULDNT_CONNECT, "UnableToTransferCouldntConnect", 0},
    {eTM_FILE_NOT_FOUND, "UnableToTransferFileNotFound", 10},
    {eTM_UNTRUSTED_CERTIFICATE, "UnableToTransferAuthFailed", 20},
    {eTM_CERTIFICATE_HOSTNAME_ERROR, "UnableToTransferAuthFailed", 20},
    {eTM_AUTH_FAILED, "UnableToTransferAuthFailed", 20},
    {eTM_TIMEOUT, "UnableToTransferTimeout", 30},
    {eTM_COULDNT_RESOLVE_HOST, "UnableToTransferCouldntResolveHost", 50},
    {eTM_HOST_OR_PORT_UNREACHABLE, "UnableToTransferHostOrPortUnreachable", 60},
    {eTM_INTERNAL_ERROR, "UnableToTransferInternalError", 40}, // Also for every error that is not named here.
};

} // namespace

SVornMsgInfo GetTransferMessage(CTransferManager::ETransferManagerError eError, uint16_t uFirstId)
{
    const auto* const pst = std::find_if(std::begin(astMESSAGES), std::end(astMESSAGES) - 1,
                                         [eError](const auto& rst) { return rst.m_eError == eError; });
    return {pst->m_pszKey, static_cast<uint16_t>(uFirstId + pst->m_uId), eSEV_ERROR};
}

void NotifyOcspStatus(const CVornConfigurable& rService, uint16_t uFirstId, uint16_t uFirstStatusText,
                      const CString& rstrResponderUrl, const CString& rstrSubject,
                      ITransferCallback::EOcspStatus eStatus)
{
    using C = ITransferCallback;
    if (eStatus >= C::eOCSP_STATUS_GOOD && eStatus <= C::eOCSP_STATUS_UNKNOWN)
    {
        const uint16_t uText = uFirstStatusText + (eStatus - C::eOCSP_STATUS_GOOD) * 100;
        const CString strStatus = CVornCatalogManager::Instance()->GetUiDisplayText(
            rService.GetComponentTextKey(), rService.GetTextKey(), uText, rService.GetCatalogEntity());
        rService.Notify({"HttpsConnectionOcspStatus", uFirstId, eSEV_INFO}, {rstrSubject, rstrResponderUrl, strStatus});
        return;
    }
    const auto [pszKey, uId] =
        eStatus == C::eOCSP_STATUS_RESPONDER_UNREACHABLE ? std::pair("HttpsConnectionOcspResponderUnreachable", 100)
        : eStatus == C::eOCSP_STATUS_INVALID_URL         ? std::pair("HttpsConnectionOcspInvalidUrl", 300)
                                                         : std::pair("HttpsConnectionOcspInvalidResponse", 200);
    rService.Notify({pszKey, static_cast<uint16_t>(uFirstId + uId), eSEV_WARNING}, {rstrSubject, rstrResponderUrl});
}

} // namespace JxTech
