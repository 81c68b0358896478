#include "ConfService/CConfigScriptManager.h"

#include "Cap/Text.h"
#include "ConfService/CConfService.h"
#include "Config/FrameworkMessages.h"
#include "Services/ICertCtrl.h"

#include <thread>

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stPARSE_ERROR{"ScriptParseError", 2200, eSEV_ERROR};
constexpr SVornMsgInfo ms_stSTOPPED_PREMATURELY{"ScriptStoppedPrematurely", 3400, eSEV_WARNING};
constexpr SVornMsgInfo ms_stSERVICE_NOT_AVAILABLE{"ServiceNotAvailable", 3600, eSEV_ERROR};
constexpr SVornMsgInfo ms_stADD_ALIAS_FAILED{"AddAliasFailed", 3700, eSEV_ERROR};
constexpr SVornMsgInfo ms_stALIAS_NAME_FAILED{"AliasNameFailed", 3900, eSEV_ERROR};
constexpr SVornMsgInfo ms_stENTITY_NAME_FAILED{"EntityNameFailed", 4000, eSEV_ERROR};
constexpr SVornMsgInfo ms_stALIAS_NAME_RESERVED{"AliasNameIsAReservedWord", 4100, eSEV_ERROR};
constexpr SVornMsgInfo ms_stSCRIPT_EMPTY{"ScriptEmptyWarning", 4200, eSEV_WARNING};

// The notification also names script and line.
struct SLineMessages
{
    SVornMsgInfo m_stNotification;
    SVornMsgInfo m_stReply;
};
constexpr SLineMessages stASSIGN_FAILED{{"AssignFailedExtended", 2400, eSEV_ERROR}, {"AssignFailed", 2900, eSEV_ERROR}};
constexpr SLineMessages stASSIGN_WARNING{{"AssignWarningExtended", 2600, eSEV_INFO},
                                         {"AssignWarning", 3100, eSEV_WARNING}};
constexpr SLineMessages stEVALUATE_FAILED{{"EvaluateFailedExtended", 2300, eSEV_ERROR},
                                          {"EvaluateFailed", 2800, eSEV_ERROR}};
constexpr SLineMessages stEVALUATE_WARNING{{"EvaluateWarningExtended", 2500, eSEV_INFO},
                                           {"EvaluateWarning", 3000, eSEV_WARNING}};

} // namespace

CConfigScriptManager::EOutcome CConfigScriptManager::RunScript(const CString& rstrName, std::string_view text,
                                                               EMode eMode, const CString& rstrUser)
{
    m_strName = rstrName;
    m_eMode = eMode;
    m_reply = {};
    m_reply.m_strRequester = rstrUser;
    m_rService.BuildReply(m_reply, ms_stOK_EXECUTED);
    if (IsProcessEnding())
    {
        Warn(ms_stSTOPPED_PREMATURELY, {m_strName, 1});
        return EOutcome::eBROKEN_OFF;
    }
    if (!IsSimulatedRun() && CLanguageEngineCommands::IsBlank(text))
    {
        Warn(ms_stSCRIPT_EMPTY, {m_strName});
        return EOutcome::eCOMPLETE;
    }
    m_eOutcome = EOutcome::eCOMPLETE;
    m_engine.Reset();
    m_engine.ProcessText(text, true);
    return m_eOutcome;
}

CConfigScriptManager::EOutcome CConfigScriptManager::ContinueCurrentScript()
{
    m_eOutcome = EOutcome::eCOMPLETE;
    m_engine.ProcessPendingLines();
    return m_eOutcome;
}

bool CConfigScriptManager::OnAssignResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement,
                                          const CString& rstrValue, const CVornConfigRequestInfo& rReply)
{
    return OnResult(bServiceAvailable, rStatement, &rstrValue, rReply);
}

bool CConfigScriptManager::OnEvaluateResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement,
                                            const CVornConfigRequestInfo& rReply)
{
    CVornConfigRequestInfo reply = rReply;
    if (m_eMode == EMode::eJOB && IsEqualNoCase(rStatement.m_strObject, "DownloadCertificate"))
    {
        AwaitCertificate(reply);
    }
    return OnResult(bServiceAvailable, rStatement, nullptr, reply);
}

// The lines behind it may need it, or restart the unit, and the script has failed without it.
void CConfigScriptManager::AwaitCertificate(CVornConfigRequestInfo& rReply)
{
    const auto spCert = QueryCtrl<ICertCtrl>("Cert");
    while (spCert != nullptr && rReply.m_eSeverity > eSEV_WARNING && spCert->IsDownloadingS(rReply))
    {
        if (IsProcessEnding())
        {
            m_eOutcome = EOutcome::eBROKEN_OFF;
            return;
        }
        m_onStatement();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

bool CConfigScriptManager::OnResult(bool bServiceAvailable, const CVornConfigObjectId& rStatement,
                                    const CString* pstrValue, CVornConfigRequestInfo reply)
{
    const CString& rstrService = rStatement.m_strService;
    const CString strObject = CLanguageEngineCommands::BuildName(rStatement);
    if (!bServiceAvailable)
    {
        m_rService.BuildReply(reply, ms_stSERVICE_NOT_AVAILABLE, {rstrService});
    }
    if (reply.m_eSeverity > eSEV_WARNING)
    {
        return AccumulateResult(reply);
    }
    if (reply.m_uId == ms_stERR_SYNTAX.m_uId)
    {
        m_rService.Notify(ms_stPARSE_ERROR, {m_strName, m_engine.GetLineNumber()});
        return AccumulateResult(reply);
    }

    const bool bFailed = reply.m_eSeverity < eSEV_WARNING;
    const CString strReason = reply.m_strText;
    const unsigned uLine = m_engine.GetLineNumber();
    reply.m_eSeverity = eSEV_UNDEFINED;
    if (pstrValue != nullptr)
    {
        const SLineMessages& rst = bFailed ? stASSIGN_FAILED : stASSIGN_WARNING;
        m_rService.Notify(rst.m_stNotification, {m_strName, uLine, rstrService, strObject, *pstrValue, strReason});
        m_rService.BuildReply(reply, rst.m_stReply, {rstrService, strObject, *pstrValue, strReason});
    }
    else
    {
        const SLineMessages& rst = bFailed ? stEVALUATE_FAILED : stEVALUATE_WARNING;
        m_rService.Notify(rst.m_stNotification, {m_strName, uLine, rstrService, strObject, strReason});
        m_rService.BuildReply(reply, rst.m_stReply, {rstrService, strObject, strReason});
    }
    return AccumulateResult(reply);
}

bool CConfigScriptManager::OnAddAliasResult(bool bEntityValid, bool bReserved, const CString& rstrAlias,
                                            const CString& rstrEntity, const CVornConfigRequestInfo& rReply)
{
    if (!bEntityValid || rReply.m_eSeverity < eSEV_WARNING)
    {
        const CString strReason = !bEntityValid ? GetText(ms_stENTITY_NAME_FAILED)
                                  : bReserved   ? GetText(ms_stALIAS_NAME_RESERVED, {rstrAlias})
                                                : GetText(ms_stALIAS_NAME_FAILED);
        m_rService.Notify(ms_stADD_ALIAS_FAILED, {rstrAlias, rstrEntity, strReason});
    }
    return AccumulateResult(rReply);
}

bool CConfigScriptManager::OnRemoveAliasResult(const CString& rstrAlias, const CVornConfigRequestInfo& rReply)
{
    if (rReply.m_eSeverity < eSEV_WARNING)
    {
        m_rService.Notify(ms_stADD_ALIAS_FAILED, {rstrAlias, "", rReply.m_strText});
    }
    return AccumulateResult(rReply);
}

bool CConfigScriptManager::OnParseError()
{
    m_rService.Notify(ms_stPARSE_ERROR, {m_strName, m_engine.GetLineNumber()});
    CVornConfigRequestInfo reply;
    m_rService.BuildReply(reply, ms_stERR_SYNTAX);
    return AccumulateResult(reply);
}

bool CConfigScriptManager::CheckServiceAvailable(const CString& rstrService)
{
    return m_rService.IsRelatedServiceStarted(rstrService);
}

std::shared_ptr<IConfCtrl> CConfigScriptManager::GetConfCtrl()
{
    return QueryCtrl<IConfCtrl>(CConfService::szTEXT_KEY);
}

bool CConfigScriptManager::AccumulateResult(const CVornConfigRequestInfo& rReply)
{
    m_onStatement();
    m_reply.Combine(rReply);
    m_bStopMark |= rReply.m_bStop && !IsSimulatedRun();

    if (IsProcessEnding() && !m_engine.IsLastLine())
    {
        Warn(ms_stSTOPPED_PREMATURELY, {m_strName, m_engine.GetLineNumber()});
        m_eOutcome = EOutcome::eBROKEN_OFF;
    }
    else if (rReply.m_eSeverity <= (m_eMode == EMode::eJOB ? eSEV_CRITICAL : eSEV_ERROR))
    {
        m_eOutcome = EOutcome::eBROKEN_OFF;
    }
    else if (rReply.m_bRestartServices && m_eMode == EMode::eJOB)
    {
        m_eOutcome = EOutcome::ePAUSED;
    }
    return m_eOutcome == EOutcome::eCOMPLETE;
}

bool CConfigScriptManager::IsProcessEnding() const
{
    return m_bStopMark || m_rService.IsShuttingDown();
}

void CConfigScriptManager::Warn(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments)
{
    CVornConfigRequestInfo reply;
    m_rService.BuildReply(reply, rstMessage, arguments);
    m_reply.Combine(reply);
    m_rService.Notify(rstMessage, arguments);
}

CString CConfigScriptManager::GetText(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments) const
{
    CVornConfigRequestInfo reply;
    m_rService.BuildReply(reply, rstMessage, arguments);
    return reply.m_strText;
}

} // namespace JxTech
