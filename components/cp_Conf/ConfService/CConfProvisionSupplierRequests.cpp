#include "ConfService/CConfProvisionSupplier.h"
#include "ConfService/CConfService.h"
#include "Config/Validators.h"
#include "GeneratedDefs/File.h"

// How settings and the arguments of commands become requests.

namespace JxTech
{

namespace
{

using CScripts = CConfScriptsConfiguration;

constexpr SVornMsgInfo ms_stREBOOT_RECEIVED{"RebootIfNeededReceived", 4400, eSEV_INFO};
constexpr SVornMsgInfo ms_stMISSING_FILE_NAME{"MissingBackupFileName", 4500, eSEV_ERROR};
constexpr SVornMsgInfo ms_stBACKUP_IN_CLEAR{"BackupCfgInClear", 5350, eSEV_WARNING};

// In the order of CConfRequest.
constexpr struct
{
    SVornMsgInfo m_stReceived;
    SVornMsgInfo m_stQueued;
} astREQUEST_MESSAGES[] = {
    {{"ConfigScriptsTransferAndRunReceived", 1100, eSEV_DEBUG}, {"RunCfgScriptQueued", 3200, eSEV_SUCCESS}},
    {{"BackupConfigImageCommandReceived", 5200, eSEV_DEBUG}, {"BackupCfgQueued", 5300, eSEV_SUCCESS}},
    {{"RestoreConfigImageCommandReceived", 10200, eSEV_DEBUG}, {"RestoreCfgQueued", 10400, eSEV_SUCCESS}},
    {{"ScriptExportCommandReceived", 4700, eSEV_DEBUG}, {"ScriptExportQueued", 4800, eSEV_SUCCESS}},
};

CString TextAt(const CMixValue& rArguments, unsigned uPosition)
{
    return CString(rArguments.GetValueVector()[uPosition]->GetText());
}

int32_t NumberAt(const CMixValue& rArguments, unsigned uPosition)
{
    return rArguments.GetValueVector()[uPosition]->GetInt32();
}

void SetServer(CTransferConfiguration& rTransfer, int32_t nProtocol, const CString& rstrServer, const CString& rstrUser,
               const CString& rstrPassword)
{
    rTransfer.m_eProtocol = CTransferConfiguration::EProtocol(nProtocol);
    ExtractIpHostNamePort(rstrServer, rTransfer.m_strHost, rTransfer.m_strPort, true);
    if (rTransfer.m_strPort.IsEmpty())
    {
        rTransfer.m_strPort = "0";
    }
    rTransfer.m_strUserName = rstrUser;
    rTransfer.m_strPassword = rstrPassword;
}

void SetHexadecimalKey(CTransferConfiguration& rTransfer, const CString& rstrKey)
{
    rTransfer.m_strEncryptionKey = rstrKey;
    rTransfer.m_eEncryptionAlgo =
        rstrKey.IsEmpty() ? CTransferConfiguration::eENCRYPTION_NONE : CTransferConfiguration::eENCRYPTION_BLOWFISH_ECB;
}

// What the commands that run scripts, back up and restore have in common.
template <class COMMAND>
void ReadTransferArguments(const CMixValue& rArguments, CTransferConfiguration& rTransfer)
{
    SetServer(rTransfer, NumberAt(rArguments, COMMAND::eTransferProtocol),
              TextAt(rArguments, COMMAND::eTransferSrvHostname), TextAt(rArguments, COMMAND::eTransferUsername),
              TextAt(rArguments, COMMAND::eTransferPassword));
    SetHexadecimalKey(rTransfer, TextAt(rArguments, COMMAND::eSecretKey));
    rTransfer.m_strPath = TextAt(rArguments, COMMAND::eLocation);
}

// Of the settings only the trust in servers stays, where the arguments leave it open.
CScripts ReadScriptArguments(const CMixValue& rArguments, CScripts scripts)
{
    using CCommand = CMixOwnerCommand_Conf_ScriptsTransferAndRun;
    ReadTransferArguments<CCommand>(rArguments, scripts);
    scripts.m_strFileName = TextAt(rArguments, CCommand::eGenericFileName);
    scripts.m_strSpecificScriptFileName = TextAt(rArguments, CCommand::eSpecificFileName);
    scripts.m_eAllowRepeatedExecution =
        CScripts::ERepeatedExecution(NumberAt(rArguments, CCommand::eAllowRepeatedExecution));
    if (const int32_t n = NumberAt(rArguments, CCommand::eCertificateValidation);
        n != CCommand::eCertificateValidationAuto)
    {
        scripts.m_eCertificateValidation = CTransferConfiguration::ECertificateValidation(n);
    }
    if (const int32_t n = NumberAt(rArguments, CCommand::eCertificateTrustLevel);
        n != CCommand::eCertificateTrustLevelAuto)
    {
        scripts.m_eOcspMode = CTransferConfiguration::EOcspMode(n);
    }
    scripts.m_eSource = CScripts::eCOMMAND;
    return scripts;
}

SExportRequest MakeExportRequest(const CString& rstrUser, int32_t nContent, const CString& rstrService,
                                 const CString& rstrUrl, const CString& rstrKey)
{
    SExportRequest stRequest{
        rstrUser, {}, nContent != CMixOwnerScalar_Conf_ScriptExportContent::eAllConfig, rstrService};
    stRequest.m_transfer.ParseUrl(rstrUrl, true);
    SetHexadecimalKey(stRequest.m_transfer, rstrKey);
    return stRequest;
}

} // namespace

CConfScriptsConfiguration CConfProvisionSupplier::GetScriptsConfiguration(const CString& rstrUser) const
{
    CScripts scripts;
    SetServer(scripts, m_scriptsProtocol.Get(), m_scriptsServer.Get(), m_scriptsUsername.Get(),
              m_scriptsPassword.Get());
    scripts.m_strPath = m_scriptsLocation.Get();
    scripts.m_strFileName = m_genericFileName.Get();
    scripts.m_strSpecificScriptFileName = m_specificFileName.Get();
    scripts.m_strEncryptionKey = m_scriptsSecretKey.Get();
    if (m_certificateValidation.Get() == m_certificateValidation.eNoValidation)
    {
        scripts.m_eCertificateValidation = CTransferConfiguration::eVALIDATION_NONE;
    }
    scripts.m_eOcspMode =
        std::max(CTransferConfiguration::EOcspMode(m_certificateTrustLevel.Get()), CTransferConfiguration::eOCSP_NONE);
    scripts.m_eAllowRepeatedExecution =
        GetScriptsAllowRepeatedExecution() ? CScripts::eREPEAT_ENABLE : CScripts::eREPEAT_DISABLE;
    scripts.m_strCredentials = rstrUser;
    return scripts;
}

SExportRequest CConfProvisionSupplier::GetScriptExportRequest(const CString& rstrUser) const
{
    return MakeExportRequest(rstrUser, m_exportContent.Get(), m_exportServiceName.Get(), m_exportUrl.Get(),
                             m_exportSecretKey.Get());
}

CTransferConfiguration CConfProvisionSupplier::GetImageTransferConfiguration() const
{
    CTransferConfiguration transfer;
    SetServer(transfer, m_imageProtocol.Get(), m_imageServer.Get(), m_imageUsername.Get(), m_imagePassword.Get());
    transfer.m_strPath = m_imageLocation.Get();
    transfer.m_strFileName = m_imageFileName.Get();
    transfer.m_strEncryptionKey = m_imageSecretKey.Get();
    transfer.m_eEncryptionAlgo = CTransferConfiguration::EEncryptionAlgo(m_imagePrivacyAlgo.Get());
    return transfer;
}

template <class REQUEST>
void CConfProvisionSupplier::QueueImageJob(const CMixValue* pArguments, CVornConfigRequestInfo& rReply)
{
    using CCommand = CMixOwnerCommand_Conf_BackupImage; // A restore has the same arguments.
    REQUEST stRequest{rReply.m_strRequester, GetImageTransferConfiguration()};
    if (pArguments != nullptr)
    {
        m_rService.Notify(astREQUEST_MESSAGES[CConfRequest(stRequest).index()].m_stReceived);
        ReadTransferArguments<CCommand>(*pArguments, stRequest.m_transfer);
        stRequest.m_transfer.m_strFileName = TextAt(*pArguments, CCommand::eFileName);
    }
    if (stRequest.m_transfer.m_strFileName.IsEmpty())
    {
        BuildReply(rReply, ms_stMISSING_FILE_NAME);
        return;
    }
    if (std::is_same_v<REQUEST, SBackupRequest> && !m_imageSecretKey.Get().IsEmpty() &&
        stRequest.m_transfer.m_eEncryptionAlgo == CTransferConfiguration::eENCRYPTION_NONE)
    {
        BuildReply(rReply, ms_stBACKUP_IN_CLEAR);
    }
    Queue(stRequest, rReply);
}

void CConfProvisionSupplier::Queue(const CConfRequest& rRequest, CVornConfigRequestInfo& rReply)
{
    const auto& rstMessages = astREQUEST_MESSAGES[rRequest.index()];
    m_rService.Notify(rstMessages.m_stReceived);
    if (!m_rService.HasRoomFor(rRequest))
    {
        BuildReply(rReply, CConfService::ms_stBUSY);
        return;
    }
    m_rService.RequestA(rRequest);
    BuildReply(rReply, rstMessages.m_stQueued);
}

// An export can replace a script that runs by itself, as a download can.
JxResult CConfProvisionSupplier::QueueExport(const SExportRequest& rstRequest, CVornConfigRequestInfo& rReply)
{
    if (rstRequest.m_transfer.m_eProtocol == CTransferConfiguration::ePROTOCOL_FILE &&
        !m_rService.MayWrite(rReply.m_strRequester, MixObject::FileDownloadFile))
    {
        return resFE_MIX_WRITE_FORBIDDEN;
    }
    Queue(rstRequest, rReply);
    return resS_OK;
}

JxResult CConfProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                                CVornConfigRequestInfo& rReply)
{
    const CString& rstrUser = rReply.m_strRequester;
    switch (uCommand)
    {
    case MixObject::ConfScriptsTransferAndRun:
        Queue(ReadScriptArguments(rArguments, GetScriptsConfiguration(rstrUser)), rReply);
        break;
    case MixObject::ConfConfiguredScriptsTransferAndRun:
        Queue(GetScriptsConfiguration(rstrUser), rReply);
        break;
    case MixObject::ConfScriptExport:
        return QueueExport(MakeExportRequest(rstrUser, NumberAt(rArguments, m_export.eContent),
                                             TextAt(rArguments, m_export.eServiceName),
                                             TextAt(rArguments, m_export.eUrl),
                                             TextAt(rArguments, m_export.eSecretKey)),
                           rReply);
    case MixObject::ConfConfiguredScriptExport:
        return QueueExport(GetScriptExportRequest(rstrUser), rReply);
    case MixObject::ConfBackupImage:
        QueueImageJob<SBackupRequest>(&rArguments, rReply);
        break;
    case MixObject::ConfConfiguredBackupImage:
        QueueImageJob<SBackupRequest>(nullptr, rReply);
        break;
    case MixObject::ConfRestoreImage:
        QueueImageJob<SRestoreRequest>(&rArguments, rReply);
        break;
    case MixObject::ConfConfiguredRestoreImage:
        QueueImageJob<SRestoreRequest>(nullptr, rReply);
        break;
    case MixObject::ConfRebootIfNeeded:
        m_rService.Notify(ms_stREBOOT_RECEIVED);
        rReply.m_bStop = m_rService.RebootIfNeededS();
        BuildReply(rReply, ms_stREBOOT_RECEIVED);
        break;
    default:
        return resFE_MIX_NOT_SUPPORTED;
    }
    return resS_OK;
}

} // namespace JxTech
