#include "ConfScripts/CScriptJob.h"

#include "Basic/JxStringFormat.h"
#include "ConfBase/UnitText.h"
#include "Crypto/CHash.h"
#include "FileTransfer/FindStoreFile.h"
#include "GeneratedDefs/Conf.h"
#include "Kernel/CFile.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Time/FormatLocalTime.h"

#include <algorithm>

namespace JxTech
{

// What the two scripts of a job differ in.
struct CScriptJob::SKind
{
    CString CConfScriptsConfiguration::*m_pFileName;
    CString CConfDatabase::SValues::*m_pChecksum;
    CString CConfDatabase::SValues::*m_pCommandChecksum;
    SVornMsgInfo m_stAbsent;
    SVornMsgInfo m_stStarted;
    SVornMsgInfo m_astResults[3]; // By SScript::EResult.
};

namespace
{

using CEvents = IConfigScriptsEvents;
using CLastResult = CMixOwnerScalar_Conf_ScriptsStatsLastTransferResult;
using EOutcome = CConfigScriptManager::EOutcome;
using SValues = CConfDatabase::SValues;

constexpr SVornMsgInfo ms_stRESUMES_AFTER_REBOOT{"ScriptsAutoAfterReboot", 3450, eSEV_INFO};
constexpr SVornMsgInfo ms_stCANNOT_RESUME{"ScriptsAutoAfterRebootFailed", 3475, eSEV_ERROR};
constexpr SVornMsgInfo ms_stIDENTICAL_SKIPPED{"TransferredScriptIdenticalSkipped", 4550, eSEV_INFO};
constexpr SVornMsgInfo ms_stTOO_BIG{"TransferredFileIsTooBig", 16000, eSEV_ERROR};

constexpr uint64_t uDHCP_DELAY_MS = 5000;
constexpr uint64_t uCLOCK_WAIT_MS = 30000; // That delay included.
constexpr uint64_t uRESTART_BEGINS_MS = 10000;
constexpr uint64_t uLONGEST_PAUSE_MS = 300000;
constexpr uint32_t uCIPHER_ALLOWANCE = 1024; // What a script may grow by when it is enciphered.
// Behind the remembered checksum of a script that has restarted the unit and shall run to its end yet.
constexpr char szINTERRUPTED_MARK[] = " interrupted";
// The scripts that come behind each other, and at last those that they fetch.
constexpr CString SValues::*aapORDERS[][4] = {
    {&SValues::m_strGenericScriptChecksum, &SValues::m_strSpecificScriptChecksum, &SValues::m_strCommandGenericChecksum,
     &SValues::m_strCommandSpecificChecksum},
    {&SValues::m_strDhcpServerNameChecksum, &SValues::m_strDhcpFileNameChecksum, &SValues::m_strCommandGenericChecksum,
     &SValues::m_strCommandSpecificChecksum}};
constexpr CConfThreadState::SThread stRUN_THREAD{"Run Script Thread", 300000};

CString GenerateSha1Sum(const CBlob& rblobContent)
{
    CBlob blobDigest;
    CSha1 sha1;
    sha1.Begin();
    sha1.Update(&rblobContent);
    sha1.End(&blobDigest);
    CString strSum;
    for (const uint8_t u : blobDigest.Span())
    {
        strSum.Format(strSum.GetSize(), "%02x", u);
    }
    return strSum;
}

// Who puts a script into the volatile store hands it over for one job.
void DeleteIfVolatile(const CTransferConfiguration& rTransfer)
{
    const auto stFile =
        rTransfer.m_eProtocol == CTransferConfiguration::ePROTOCOL_FILE ? FindStoreFile(rTransfer) : std::nullopt;
    if (stFile && stFile->m_eStore == eSTORAGE_TYPE_VOLATILE)
    {
        JxRemove(stFile->m_strPath.CStr());
    }
}

} // namespace

CScriptJob::CScriptJob(CConfService& rService)
    : CConfJob("Script", rService), m_preTransfer(*this, Then(m_generic, rService.GetIdleState())),
      m_generic("ScriptGeneric", *this, m_astScripts[0], Then(m_specific, rService.GetIdleState())),
      m_specific("ScriptSpecific", *this, m_astScripts[1], Then(m_scmLocking, rService.GetIdleState())),
      m_scmLocking("ScriptScmLocking", *this, Then(m_locking, m_scmUnlocking)),
      m_locking("ScriptLocking", *this, m_request.m_strCredentials, Then(m_running, m_unlocking)),
      m_running(
          "ScriptRunning", *this, stRUN_THREAD, [this] { return RunScripts(); }, [this](bool b) { OnRunEnded(b); }),
      m_unlocking("ScriptUnlocking", *this, m_request.m_strCredentials, Then(m_scmUnlocking, m_scmUnlocking)),
      m_scmUnlocking("ScriptScmUnlocking", *this, [this](bool b) { OnUnlocked(b); }),
      m_pause(*this, Then(m_scmLocking, rService.GetIdleState()))
{
    SetInitialState(m_preTransfer);
}

void CScriptJob::EntryAction()
{
    static constexpr SKind stGENERIC{&CConfScriptsConfiguration::m_strFileName,
                                     &SValues::m_strGenericScriptChecksum,
                                     &SValues::m_strCommandGenericChecksum,
                                     {"NoGenericScript", 1700, eSEV_INFO},
                                     {"TransferAndRunGenericScriptStarted", 1450, eSEV_INFO},
                                     {{"TransferAndRunGenericScriptSuccess", 1500, eSEV_SUCCESS},
                                      {"TransferAndRunGenericScriptIssuedWarning", 2100, eSEV_INFO},
                                      {"TransferAndRunGenericScriptFailed", 1900, eSEV_ERROR}}};
    static constexpr SKind stSPECIFIC{&CConfScriptsConfiguration::m_strSpecificScriptFileName,
                                      &SValues::m_strSpecificScriptChecksum,
                                      &SValues::m_strCommandSpecificChecksum,
                                      {"NoSpecificScript", 1600, eSEV_INFO},
                                      {"TransferAndRunSpecificScriptStarted", 1350, eSEV_INFO},
                                      {{"TransferAndRunSpecificScriptSuccess", 1400, eSEV_SUCCESS},
                                       {"TransferAndRunSpecificScriptIssuedWarning", 2000, eSEV_INFO},
                                       {"TransferAndRunSpecificScriptFailed", 1800, eSEV_ERROR}}};

    m_rService.GetProvision().SetScriptsCurrentTransferState(IConfProvision::eJOB_TRANSFERRING);
    m_astScripts = {SScript{&stGENERIC}, SScript{&stSPECIFIC}};
    m_manager.emplace(m_rService, [this] { m_running.IAmAlive(); });
    m_bRunReached = m_bEventSent = m_bRetryAsked = m_bForBatchUser = m_bRestartPending = false;
    m_bResumed = m_request.m_bResumed;
}

void CScriptJob::ExitAction()
{
    if (m_bRunReached)
    {
        ReportOutcome();
    }
    for (SScript& rstScript : m_astScripts)
    {
        DeleteIfVolatile(rstScript.m_transfer);
        rstScript = {};
    }
    m_manager.reset();
    m_vecAwaitedServices.EraseAll();
    m_request.Clear();
    m_rService.GetProvision().SetScriptsCurrentTransferState(IConfProvision::eJOB_IDLE);
}

void CScriptJob::ReportOutcome()
{
    bool bTransferFailed = false;
    bool bRunFailed = m_bFailed;
    bool bNews = false;
    bool bRun = false;
    for (const SScript& rst : m_astScripts)
    {
        bTransferFailed |= rst.m_eState == SScript::eTRANSFER_FAILED || rst.m_eState == SScript::eSTILL_MISSING;
        bNews |= rst.m_eState >= SScript::eTRANSFER_FAILED;
        bRunFailed |= rst.m_eResult == SScript::eFAILURE;
        if (rst.m_eState >= SScript::eTRANSFERRED)
        {
            bRun = true;
            m_rService.Notify(rst.m_pstKind->m_astResults[m_bFailed ? SScript::eFAILURE : rst.m_eResult]);
        }
    }

    // Where nothing has run the last result stands, also that of other scripts; but the transfer works again. That the
    // unit has its own script, for which it looks once a minute, tells nothing of a server that others have named.
    CConfDatabase& rDatabase = m_rService.GetDatabase();
    const bool bSameTransfer =
        m_eFailedSource == CConfScriptsConfiguration::eSETTINGS || m_eFailedSource == m_request.m_eSource;
    if (bNews || (bSameTransfer && rDatabase.Get().m_nScriptsTransferResult == CLastResult::eTransferFailed))
    {
        rDatabase.Set(&SValues::m_nScriptsTransferResult, bTransferFailed ? CLastResult::eTransferFailed
                                                          : bRunFailed    ? CLastResult::eExecutionFailed
                                                                          : CLastResult::eSuccess);
    }
    if (bRun && !bTransferFailed && !bRunFailed)
    {
        rDatabase.SetDateTime(&SValues::m_strScriptsTransferDateTime, FormatLocalTime(CTime(true)));
    }
    if (!m_bRestartPending)
    {
        GenerateConfigScriptsEvent(bTransferFailed ? CEvents::eSCRIPTS_FAILED
                                   : bRunFailed    ? CEvents::eSCRIPTS_SCRIPT_FAILED
                                                   : CEvents::eSCRIPTS_SUCCESS);
    }
}

void CScriptJob::GenerateConfigScriptsEvent(CEvents::EConfigScriptsResult eResult)
{
    if (m_request.m_uOriginatorSvcNumKey != 0 && !std::exchange(m_bEventSent, true))
    {
        GetEventDispatcher<CConfigScriptsEventDispatcher>().EvConfigScriptsResultA(
            m_request.m_uOriginatorSvcNumKey, m_request.m_uOriginatorRequestId, eResult);
    }
}

void CScriptJob::CPreTransferState::ActivatedAction()
{
    m_bDelayFirstTransfer = m_rRequest.IsNamedByDhcp();
    if (m_bDelayFirstTransfer)
    {
        StartTimer(uDHCP_DELAY_MS);
        return;
    }
    AwaitClock();
}

void CScriptJob::CPreTransferState::EvTimeout()
{
    if (std::exchange(m_bDelayFirstTransfer, false))
    {
        AwaitClock();
        return;
    }
    m_onDone(true);
}

void CScriptJob::CPreTransferState::EvTimeSynchronized()
{
    if (!m_bDelayFirstTransfer)
    {
        m_onDone(true);
    }
}

// No certificate is valid without the time.
void CScriptJob::CPreTransferState::AwaitClock()
{
    if (m_rRequest.m_eProtocol != CTransferConfiguration::ePROTOCOL_HTTPS || IsClockSynchronized())
    {
        m_onDone(true);
        return;
    }
    StartTimer(uCLOCK_WAIT_MS - (m_rRequest.IsNamedByDhcp() ? uDHCP_DELAY_MS : 0));
}

void CScriptJob::CDownloadState::ActivatedAction()
{
    const CString& rstrFileName = m_rJob.m_request.*m_rstScript.m_pstKind->m_pFileName;
    if (rstrFileName.IsEmpty() || m_rService.IsShuttingDown())
    {
        m_rService.Notify(m_rstScript.m_pstKind->m_stAbsent);
        Succeed();
        return;
    }

    CTransferConfiguration& rTransfer = m_rstScript.m_transfer;
    rTransfer = m_rJob.m_request;
    rTransfer.m_strFileName = rstrFileName;
    rTransfer.m_uMaxFileSize = uMAX_SCRIPT_SIZE + uCIPHER_ALLOWANCE;
    ReplaceMacros(rTransfer);
    m_uTransfer = m_rService.GetTransferManager().StartDownload(rTransfer);
    if (m_uTransfer == 0)
    {
        FailAsTold();
    }
}

void CScriptJob::CDownloadState::EvTransferResult(uint32_t uTransfer, bool bSuccess)
{
    if (uTransfer != m_uTransfer)
    {
        return;
    }
    CTransferManager& rManager = m_rService.GetTransferManager();
    const bool bTaken = bSuccess && rManager.GetDownloadedContent(uTransfer, m_rstScript.m_blobText);
    if (bTaken ? m_rstScript.m_blobText.GetSize() > uMAX_SCRIPT_SIZE
               : rManager.GetLastTransferError() == CTransferManager::eTM_FILE_TOO_LARGE)
    {
        m_rService.Notify(ms_stTOO_BIG, {uMAX_SCRIPT_SIZE});
        Fail(CEvents::eSCRIPTS_FILE_TOO_BIG);
    }
    else if (bTaken)
    {
        m_rstScript.m_eState = SScript::eTRANSFERRED;
        if (m_rJob.m_request.m_bRoutine)
        {
            m_strMissingFile.EraseAll();
        }
        Succeed();
    }
    else
    {
        if (m_rJob.m_request.IsTriedAgain() && !std::exchange(m_rJob.m_bRetryAsked, true))
        {
            m_rService.GetAutomaticScripts().OnDownloadFailed(m_rJob.m_request);
        }
        FailAsTold();
    }
}

void CScriptJob::CDownloadState::EvServiceStop()
{
    m_rService.GetTransferManager().CancelTransfer(m_uTransfer);
    FailAndStop();
}

void CScriptJob::CDownloadState::Succeed()
{
    m_rJob.m_bRunReached = this == &m_rJob.m_specific;
    m_onDone(true);
}

// A unit may well have no script of its own, and looks for it once a minute: it says so once, and from then on the last
// result is that of the scripts that others name.
void CScriptJob::CDownloadState::FailAsTold()
{
    m_rstScript.m_bMissing =
        m_rService.GetTransferManager().GetLastTransferError() == CTransferManager::eTM_FILE_NOT_FOUND;
    if (m_rJob.m_request.m_bRoutine)
    {
        const bool bMissing =
            m_rstScript.m_transfer.m_eProtocol == CTransferConfiguration::ePROTOCOL_FILE && m_rstScript.m_bMissing;
        const CString strMissing = bMissing ? m_rstScript.m_transfer.m_strFileName : CString();
        if (std::exchange(m_strMissingFile, strMissing) == strMissing && bMissing)
        {
            m_rstScript.m_eState = SScript::eSTILL_MISSING;
            Succeed();
            return;
        }
    }
    Fail(m_rService.NotifyLastTransferError());
}

void CScriptJob::CDownloadState::Fail(CEvents::EConfigScriptsResult eResult)
{
    m_rstScript.m_eState = SScript::eTRANSFER_FAILED;
    m_rService.Notify(m_rstScript.m_pstKind->m_astResults[SScript::eFAILURE]);
    m_rService.GetDatabase().Set(&SValues::m_nScriptsTransferResult, CLastResult::eTransferFailed);
    m_rJob.m_eFailedSource = m_rJob.m_request.m_eSource;
    m_rJob.GenerateConfigScriptsEvent(eResult);
    m_onDone(true);
}

void CScriptJob::CLockingState::EntryAction()
{
    m_rService.GetProvision().SetScriptsCurrentTransferState(IConfProvision::eJOB_RUNNING);
}

void CScriptJob::CLockingState::EvServiceStop()
{
    VornDiagnosticTrace(ePACKAGE_FILE_TRANSFER, eTRACE_INFO, "CConfServiceScriptLockingState::EvServiceStop defered.");
    m_rService.DeferStop();
}

bool CScriptJob::RunScripts()
{
    if (!IsPaused())
    {
        // From here on all is locked: only the script itself can name another one.
        m_bForBatchUser = CAutomaticScripts::GetBatchUser() == m_request.m_strCredentials;
        if (SScript& rstGeneric = m_astScripts[0]; rstGeneric.m_eState == SScript::eTRANSFERRED && IsOwnScriptBroken())
        {
            rstGeneric.m_eState = SScript::eTRANSFER_FAILED;
            m_rService.Notify(rstGeneric.m_pstKind->m_astResults[SScript::eFAILURE]);
        }
    }
    for (SScript& rstScript : m_astScripts)
    {
        if (!IsPaused() || rstScript.m_eState == SScript::ePAUSED)
        {
            Run(rstScript);
        }
    }
    return true;
}

// The generic script may take back what the unit's own one has set, and nobody would set it again.
bool CScriptJob::IsOwnScriptBroken() const
{
    const SScript& rstOwn = m_astScripts[1];
    return rstOwn.m_eState == SScript::eTRANSFER_FAILED && !rstOwn.m_bMissing &&
           !(m_rService.GetDatabase().Get().*GetLastRun(rstOwn)).IsEmpty();
}

void CScriptJob::Run(SScript& rstScript)
{
    if (rstScript.m_eState != SScript::eTRANSFERRED && rstScript.m_eState != SScript::ePAUSED)
    {
        return;
    }
    const CString& rstrName = rstScript.m_transfer.m_strFileName;
    const CString strChecksum = GenerateSha1Sum(rstScript.m_blobText);
    const bool bContinues = std::exchange(rstScript.m_eState, SScript::eDONE) == SScript::ePAUSED;
    if (!bContinues)
    {
        m_rService.Notify(rstScript.m_pstKind->m_stStarted, {rstrName});
        if (const std::optional<SScript::EResult> eFormer = GetFormerResult(rstScript, strChecksum))
        {
            m_rService.Notify(ms_stIDENTICAL_SKIPPED, {rstrName});
            rstScript.m_eState = SScript::eSKIPPED;
            rstScript.m_eResult = *eFormer;
            return;
        }
        // The job that was to take it up again may have come before the network, and found no server.
        const CString strLastRun = m_rService.GetDatabase().Get().*GetLastRun(rstScript);
        m_bResumed = m_request.m_bResumed || strLastRun == strChecksum + szINTERRUPTED_MARK;
        m_bOwnHaveRun |= m_request.m_eSource == CConfScriptsConfiguration::eSETTINGS;
        if (!strLastRun.View().starts_with(strChecksum.View()))
        {
            ForgetScriptsBehind(GetLastRun(rstScript));
        }
    }

    const EOutcome eOutcome = bContinues
                                  ? m_manager->ContinueCurrentScript()
                                  : m_manager->RunScript(rstrName, rstScript.m_blobText.View(),
                                                         CConfigScriptManager::EMode::eJOB, m_request.m_strCredentials);
    if (eOutcome == EOutcome::ePAUSED)
    {
        rstScript.m_eState = SScript::ePAUSED;
        return;
    }

    // Where its own line has ended the process, it is told that the lines behind that do not count.
    const CVornConfigRequestInfo& rReply = m_manager->GetReply();
    if ((eOutcome == EOutcome::eBROKEN_OFF && !rReply.m_bStop) || rReply.m_eSeverity <= eSEV_ERROR)
    {
        rstScript.m_eResult = m_bRestartPending ? SScript::eWARNING : SScript::eFAILURE;
    }
    else if (rReply.m_eSeverity == eSEV_WARNING)
    {
        rstScript.m_eResult = SScript::eWARNING;
    }

    // On the flash comes first what it has set, and only then that it has run.
    SaveSettings();
    CConfDatabase& rDatabase = m_rService.GetDatabase();
    // A script that restarts the unit and is not taken up again has ended too; else it would restart it for ever.
    if (eOutcome == EOutcome::eCOMPLETE || (rReply.m_bStop && !m_bRestartPending))
    {
        rDatabase.Set(GetLastRun(rstScript),
                      strChecksum + (rstScript.m_eResult == SScript::eFAILURE ? GetFailureMark() : ""));
    }
    else if (rReply.m_bStop)
    {
        rDatabase.Set(GetLastRun(rstScript), strChecksum + szINTERRUPTED_MARK);
    }
    if (rReply.m_bStop)
    {
        if (m_bOwnHaveRun)
        {
            rDatabase.Set(&SValues::m_strRestartingScript, rstrName);
        }
        rDatabase.Save(); // The process may die before its end.
    }
}

// They shall set again what this one takes back.
void CScriptJob::ForgetScriptsBehind(CString SValues::*pLastRun)
{
    for (const auto& rapOrder : aapORDERS)
    {
        bool bBehind = false;
        for (CString SValues::*const pOther : rapOrder)
        {
            if (bBehind)
            {
                m_rService.GetDatabase().Set(pOther, "");
            }
            bBehind |= pOther == pLastRun;
        }
    }
}

// What the settings and DHCP name comes again each minute and with every lease. If another script took its place, it
// would run each time, undo what that one has set, and restart the unit or its services for ever.
CString CConfDatabase::SValues::*CScriptJob::GetLastRun(const SScript& rstScript) const
{
    switch (m_request.m_eSource)
    {
    case CConfScriptsConfiguration::eDHCP_SERVER_NAME:
        return &SValues::m_strDhcpServerNameChecksum;
    case CConfScriptsConfiguration::eDHCP_FILE_NAME:
        return &SValues::m_strDhcpFileNameChecksum;
    case CConfScriptsConfiguration::eCOMMAND:
        return rstScript.m_pstKind->m_pCommandChecksum;
    default:
        return rstScript.m_pstKind->m_pChecksum;
    }
}

// Behind the remembered checksum too. What one user was refused another one may do.
CString CScriptJob::GetFailureMark() const
{
    return m_bForBatchUser ? CString(" failed") : " failed for " + m_request.m_strCredentials;
}

std::optional<CScriptJob::SScript::EResult> CScriptJob::GetFormerResult(const SScript& rstScript,
                                                                        const CString& rstrChecksum) const
{
    const CString strLastRun = m_rService.GetDatabase().Get().*GetLastRun(rstScript);
    const CConfScriptsConfiguration::ERepeatedExecution eRepeat = m_request.m_eAllowRepeatedExecution;
    const bool bMayRepeat = eRepeat == CConfScriptsConfiguration::eREPEAT_ENABLE ||
                            (eRepeat == CConfScriptsConfiguration::eREPEAT_AS_CONFIGURED &&
                             m_rService.GetProvision().GetScriptsAllowRepeatedExecution());
    if (bMayRepeat && !m_request.m_bRanBefore)
    {
        return std::nullopt;
    }
    return strLastRun == rstrChecksum                      ? std::optional(SScript::eSUCCESS)
           : strLastRun == rstrChecksum + GetFailureMark() ? std::optional(SScript::eFAILURE)
                                                           : std::nullopt;
}

bool CScriptJob::IsPaused() const
{
    return std::ranges::find(m_astScripts, SScript::ePAUSED, &SScript::m_eState) != m_astScripts.end();
}

void CScriptJob::OnRunEnded(bool bSuccess)
{
    Note(bSuccess);
    if (IsPaused())
    {
        m_vecAwaitedServices.EraseAll();
        m_rService.GetRelatedServicesStartedTextKeys(m_vecAwaitedServices); // None stops before the unlock.
    }
    else if (m_request.m_bResumed)
    {
        CConfDatabase::DeleteScriptRestartFile();
    }
    TransitionTo(m_unlocking);
}

void CScriptJob::OnUnlocked(bool bSuccess)
{
    if (!Note(bSuccess) || !IsPaused())
    {
        End();
    }
    else if (m_vecAwaitedServices.IsEmpty())
    {
        TransitionTo(m_scmLocking);
    }
    else
    {
        TransitionTo(m_pause);
    }
}

void CScriptJob::CPauseState::ActivatedAction()
{
    if (m_rService.IsStopDeferred())
    {
        m_onDone(false);
        return;
    }
    m_bRestartBegun = false;
    StartTimer(uRESTART_BEGINS_MS);
}

// Neither a restart that waits for calls to end nor a service that does not come back may hold up this job and all
// later ones: the next of them may have to call the restart off.
void CScriptJob::CPauseState::EvTimeout()
{
    if (std::exchange(m_bRestartBegun, true) || m_rJob.DoAwaitedServicesRun())
    {
        m_onDone(true);
        return;
    }
    StartTimer(uLONGEST_PAUSE_MS);
}

bool CScriptJob::DoAwaitedServicesRun() const
{
    return std::ranges::all_of(m_vecAwaitedServices,
                               [this](const CString& rstr) { return m_rService.IsRelatedServiceStarted(rstr); });
}

void CScriptJob::EvOtherServiceStarted()
{
    if (!DoAwaitedServicesRun())
    {
        return;
    }
    m_vecAwaitedServices.EraseAll();
    if (m_pause.IsCurrent())
    {
        TransitionTo(m_scmLocking);
    }
}

// A job is taken up again after one restart at most.
void CScriptJob::EvRebootInitiated()
{
    if (m_locking.IsCurrent() || m_running.IsCurrent())
    {
        // A script that makes the unit's users anew goes on as its new batch user: this one may be gone.
        CConfScriptsConfiguration rest = m_request;
        if (m_bForBatchUser)
        {
            rest.m_strCredentials = CAutomaticScripts::GetBatchUser().value_or(rest.m_strCredentials);
        }
        SaveSettings();
        m_bRestartPending =
            !m_bResumed && JX_ASSERT_MSG(JxSucceeded(rest.Save(CConfDatabase::GetScriptRestartFileFullPath())),
                                         "Cannot create CONF script restart flag file.");
        m_rService.Notify(m_bRestartPending ? ms_stRESUMES_AFTER_REBOOT : ms_stCANNOT_RESUME);
    }
}

} // namespace JxTech
