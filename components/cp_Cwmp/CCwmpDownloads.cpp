#include "cp_Cwmp/CCwmpDownloads.h"

#include "Events/IServiceEvents.h"
#include "FileTransfer/CTransferConfiguration.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Services/IAaaCtrl.h"
#include "Services/IFpuCtrl.h"
#include "cp_Cwmp/CCwmpVornInterface.h"
#include "cp_Cwmp/CwmpBase.h"
#include "cp_Cwmp/CwmpText.h"

namespace JxTech
{

namespace
{

using enum ICwmpClientCtrl::ECommandResult;
using enum ICwmpClientMgr::EFileType;
using ECommandResult = ICwmpClientCtrl::ECommandResult;
using SDownload = CCwmpDatabase::SDownload;

// By EFileType.
constexpr SVornMsgInfo astREQUESTED[] = {{"DownloadFirmwareRequested", 10, eSEV_INFO},
                                         {"DownloadConfigFileRequested", 30, eSEV_INFO}};
constexpr SVornMsgInfo astFAILED[] = {{"DownloadFirmwareFailed", 20, eSEV_ERROR},
                                      {"DownloadConfigFileFailed", 40, eSEV_ERROR}};

ECommandResult ConvertInstallResult(IFirmwarePackEvents::EInstallResult eResult)
{
    switch (eResult)
    {
        using enum IFirmwarePackEvents::EInstallResult;
    case eINSTALL_SUCCESS:
        return eSUCCESS;
    case eINSTALL_FILE_NOT_FOUND:
        return eCANNOT_ACCESS_FILE;
    case eINSTALL_SERVER_UNREACHABLE:
        return eCANNOT_CONTACT_FILE_SERVER;
    case eINSTALL_LOGIN_REFUSED:
    case eINSTALL_CERTIFICATE_REFUSED:
        return eFILE_AUTHENTICATION_FAILURE;
    case eINSTALL_NOT_GENUINE:
    case eINSTALL_UNREADABLE_FILE:
        return eFILE_CORRUPTED;
    case eINSTALL_ALREADY_IN_PROGRESS:
        return eREQUEST_DENIED;
    default:
        return JX_ASSERT(eResult < eINSTALL_ALREADY_IN_PROGRESS) ? eDOWNLOAD_FAILURE : eINTERNAL_ERROR;
    }
}

ECommandResult ConvertScriptResult(IConfigScriptsEvents::EConfigScriptsResult eResult)
{
    switch (eResult)
    {
        using enum IConfigScriptsEvents::EConfigScriptsResult;
    case eSCRIPTS_SUCCESS:
        return eSUCCESS;
    case eSCRIPTS_DECRYPTION_FAILED:
    case eSCRIPTS_INVALID_CONFIGURATION:
        return eFILE_CORRUPTED;
    case eSCRIPTS_UNTRUSTED_CERTIFICATE:
    case eSCRIPTS_CERTIFICATE_HOST_NAME:
    case eSCRIPTS_COULD_NOT_RESOLVE_HOST:
    case eSCRIPTS_AUTHENTICATION_FAILED:
        return eFILE_AUTHENTICATION_FAILURE;
    case eSCRIPTS_ILLEGAL_FILE_PATH:
    case eSCRIPTS_FILE_NOT_FOUND:
        return eCANNOT_ACCESS_FILE;
    case eSCRIPTS_TIMEOUT:
    case eSCRIPTS_FILE_TOO_BIG:
        return eCANNOT_COMPLETE_DOWNLOAD;
    case eSCRIPTS_HOST_OR_PORT_UNREACHABLE:
    case eSCRIPTS_COULD_NOT_CONNECT:
        return eCANNOT_CONTACT_FILE_SERVER;
    case eSCRIPTS_ENCRYPTION_FAILED:
    case eSCRIPTS_INTERNAL_ERROR:
    case eSCRIPTS_NOT_ENOUGH_SPACE:
        return eINTERNAL_ERROR;
    default:
        return JX_ASSERT(eResult <= eSCRIPTS_SCRIPT_FAILED) ? eDOWNLOAD_FAILURE : eINTERNAL_ERROR;
    }
}

// A URL is shown and saved as it stands, a password is not. Credentials that were given apart count before the URL's.
ICwmpClientMgr::SDownloadRequest SetCredentialsApart(ICwmpClientMgr::SDownloadRequest st)
{
    if (st.m_strUsername.IsEmpty())
    {
        const std::string_view credentials = CwmpText::GetCredentials(st.m_strUrl);
        const size_t uColon = credentials.find(':');
        st.m_strUsername = CTransferConfiguration::UnescapeLogin(credentials.substr(0, uColon));
        if (uColon != credentials.npos)
        {
            st.m_strPassword = CTransferConfiguration::UnescapeLogin(credentials.substr(uColon + 1));
        }
    }
    st.m_strUrl = CwmpText::HideCredentials(st.m_strUrl);
    return st;
}

// With the credentials in it; none when it is no URL.
std::optional<CString> MakeTransferUrl(const SDownload& rst)
{
    constexpr std::string_view SEPARATOR = "://";
    const size_t uSeparator = rst.m_strUrl.View().find(SEPARATOR);
    if (uSeparator == std::string_view::npos)
    {
        return std::nullopt;
    }
    CString strUrl = rst.m_strUrl;
    if (!rst.m_strUsername.IsEmpty())
    {
        const auto escape = &CTransferConfiguration::EscapeLogin;
        const CString strPassword = rst.m_strPassword.IsEmpty() ? CString() : ':' + escape(rst.m_strPassword);
        strUrl.Insert(uSeparator + SEPARATOR.size(), 1, (escape(rst.m_strUsername) + strPassword + '@').CStr());
    }
    return strUrl;
}

// Success: it runs, and its result will come as an event.
ECommandResult Begin(const SDownload& rst)
{
    const char* const pszKey = rst.m_strKey.CStr();
    const std::optional<CString> strUrl = MakeTransferUrl(rst);
    if (!strUrl)
    {
        CwmpTrace(eTRACE_ERROR, "CCwmpService: Fail to transfer %s because the URL doesn't contains '://'", pszKey);
        return eUNSUPPORTED_PROTOCOL;
    }
    if (rst.m_eType == eFILE_FIRMWARE)
    {
        const auto spFpu = QueryCtrl<IFpuCtrl>("Fpu");
        if (!JX_ASSERT(spFpu != nullptr))
        {
            return eINTERNAL_ERROR;
        }
        CwmpTrace(eTRACE_INFO, "CCwmpService: Start firmware install %s:%X.", pszKey, rst.m_uRequestId);
        spFpu->StartInstallationA(uCWMP_SERVICE, rst.m_uRequestId, *strUrl, true, false);
        return eSUCCESS;
    }
    if (rst.m_eType == eFILE_CONFIGURATION)
    {
        const auto spConf = QueryCtrl<IConfCtrl>("Conf");
        if (!JX_ASSERT(spConf != nullptr) || !JX_ASSERT(QueryCtrl<IAaaCtrl>("Aaa") != nullptr))
        {
            return eINTERNAL_ERROR;
        }
        CwmpTrace(eTRACE_INFO, "CCwmpService: Start config script %s:%X.", pszKey, rst.m_uRequestId);
        spConf->TransferAndRunScriptA(uCWMP_SERVICE, rst.m_uRequestId, CCwmpVornInterface::GetBatchUser(), *strUrl);
        return eSUCCESS;
    }
    CwmpTrace(eTRACE_ERROR, "CCwmpService: Fail to transfer %s because is not for a firmware or config file", pszKey);
    return eINVALID_ARGUMENTS;
}

bool IsRunning(const SDownload& rst)
{
    if (rst.m_eType != eFILE_FIRMWARE)
    {
        const auto spConf = QueryCtrl<IConfCtrl>("Conf");
        return JX_ASSERT(spConf != nullptr) &&
               spConf->GetRequestStateS(uCWMP_SERVICE, rst.m_uRequestId) != IConfCtrl::eREQUEST_NONE;
    }
    const auto spFpu = QueryCtrl<IFpuCtrl>("Fpu");
    uint16_t uRequester = 0;
    uint32_t uRunning = 0;
    return JX_ASSERT(spFpu != nullptr) && spFpu->GetCurrentInstallationRequestS(uRequester, uRunning) &&
           uRequester == uCWMP_SERVICE && uRunning == rst.m_uRequestId;
}

// None when it has not ended since the process started.
std::optional<ECommandResult> GetLastResult(const SDownload& rst)
{
    const bool bFirmware = rst.m_eType == eFILE_FIRMWARE;
    uint32_t uEnded = 0;
    IFirmwarePackEvents::EInstallResult eInstall{};
    IConfigScriptsEvents::EConfigScriptsResult eScripts{};
    const bool bEnded = bFirmware ? GetEventDispatcher<CFirmwarePackEventDispatcher>().GetLastInstallOperationResult(
                                        uCWMP_SERVICE, eInstall, uEnded)
                                  : GetEventDispatcher<CConfigScriptsEventDispatcher>().GetLastConfigScriptsResult(
                                        uCWMP_SERVICE, uEnded, eScripts);
    if (!bEnded || uEnded != rst.m_uRequestId)
    {
        return std::nullopt;
    }
    return bFirmware ? ConvertInstallResult(eInstall) : ConvertScriptResult(eScripts);
}

} // namespace

void CCwmpDownloads::Reconcile()
{
    const SDownload* const pDownload = m_rDatabase.GetDownloadInProgress();
    if (pDownload == nullptr)
    {
        return;
    }
    const bool bRunning = IsRunning(*pDownload); // Before its result is looked for: it may end meanwhile.
    if (const std::optional<ECommandResult> eResult = GetLastResult(*pDownload))
    {
        m_rDatabase.SetDownloadResult(pDownload->m_uRequestId, *eResult);
    }
    else if (!bRunning)
    {
        CwmpTrace(eTRACE_WARNING, "CCwmpService: %s download %d is not in progress. Remove all download.",
                  pDownload->m_eType == eFILE_FIRMWARE ? "Firmware" : "Script", pDownload->m_uRequestId);
        m_rDatabase.RemoveAllDownloads();
    }
}

void CCwmpDownloads::Request(const CString& rstrCommandKey, const ICwmpClientMgr::SDownloadRequest& rstRequest)
{
    const SDownload stDownload{SetCredentialsApart(rstRequest), rstrCommandKey};
    CwmpTrace(eTRACE_INFO, "CCwmpService: Download requested for URL '%s'", stDownload.m_strUrl.CStr());
    if (stDownload.m_eType < std::size(astREQUESTED))
    {
        m_rNotifier.Notify(astREQUESTED[stDownload.m_eType], {stDownload.m_strUrl});
    }
    m_rDatabase.AddDownload(stDownload);
    ProcessNextDownload();
}

void CCwmpDownloads::ProcessNextDownload()
{
    if (!GetEventDispatcher<CServiceEventDispatcher>().IsServicesInitialStartCompleted())
    {
        return;
    }
    while (const SDownload* const pDownload = m_rDatabase.GetNextDownloadIdle())
    {
        if (const ECommandResult eRefusal = Begin(*pDownload); eRefusal != eSUCCESS)
        {
            m_rDatabase.SetDownloadResult(pDownload->m_uRequestId, eRefusal);
        }
    }
}

void CCwmpDownloads::EvInstallOperationResultA(EInstallResult eResult, uint16_t uRequester, uint32_t uRequestId)
{
    if (uRequester == uCWMP_SERVICE)
    {
        const ECommandResult eCode = ConvertInstallResult(eResult);
        CwmpTrace(eTRACE_INFO, "CCwmpService: Firmwares install result %d for transfer %X", eCode, uRequestId);
        m_rDatabase.SetDownloadResult(uRequestId, eCode);
        ProcessNextDownload();
    }
}

void CCwmpDownloads::EvConfigScriptsResultA(uint16_t uRequester, uint32_t uRequestId, EConfigScriptsResult eResult)
{
    if (uRequester == uCWMP_SERVICE)
    {
        const ECommandResult eCode = ConvertScriptResult(eResult);
        CwmpTrace(eTRACE_INFO, "CCwmpService: Configuration script result %d for transfer %X", eCode, uRequestId);
        m_rDatabase.SetDownloadResult(uRequestId, eCode);
        ProcessNextDownload();
    }
}

ICwmpClientMgr::STransferStatus CCwmpDownloads::GetTransferStatus(const CString& rstrCommandKey)
{
    const SDownload* const pDownload = m_rDatabase.GetDownload(rstrCommandKey);
    if (pDownload == nullptr)
    {
        CwmpTrace(eTRACE_ERROR, "CCwmpService - Cannot found download informations for key '%s'",
                  rstrCommandKey.CStr());
        return {ICwmpClientMgr::eTRANSFER_UNKNOWN, eINTERNAL_ERROR};
    }
    if (pDownload->m_eState != CCwmpDatabase::eDOWNLOAD_COMPLETED)
    {
        return {ICwmpClientMgr::eTRANSFER_PENDING, eSUCCESS};
    }
    const ECommandResult eResult = pDownload->m_eResult;
    if (eResult != eSUCCESS && pDownload->m_eType < std::size(astFAILED))
    {
        m_rNotifier.Notify(astFAILED[pDownload->m_eType], {CwmpText::HideCredentials(pDownload->m_strUrl)});
    }
    m_rDatabase.RemoveDownload(rstrCommandKey);
    return {ICwmpClientMgr::eTRANSFER_COMPLETE, eResult};
}

} // namespace JxTech
