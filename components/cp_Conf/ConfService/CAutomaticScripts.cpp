#include "ConfService/CAutomaticScripts.h"

#include "ConfBase/UnitText.h"
#include "ConfService/CConfService.h"
#include "Crypto/CSecurePrng.h"
#include "NetLink/CNetLinkManager.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Services/IAaaCtrl.h"
#include "Time/CTime.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stRUN_ON_RESTART{"ConfigScriptsTransferAndRunOnRestart", 1200, eSEV_INFO};
constexpr SVornMsgInfo ms_stRESUME_ON_RESTART{"ConfigScriptsTransferAndResumeOnRestart", 1250, eSEV_WARNING};
constexpr SVornMsgInfo ms_stRUN_PERIODIC{"ConfigScriptsTransferAndRunPeriodic", 1300, eSEV_INFO};
constexpr SVornMsgInfo ms_stRUN_PERIODIC_FAILED{"ConfigScriptsTransferAndRunPeriodicFailed", 2700, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTOO_MANY_WAIT{"AutomaticConfigScriptsDropped", 2750, eSEV_WARNING};
constexpr SVornMsgInfo ms_stRETRY{"AutomaticConfigScriptsTransferAndRunRetry", 4300, eSEV_INFO};
constexpr SVornMsgInfo ms_stINVALID_OPTION{"UnableToTransferInvalidConfiguration", 15700, eSEV_ERROR};

constexpr CConfScriptsConfiguration::ESource aeDHCP_OPTIONS[] = {CConfScriptsConfiguration::eDHCP_SERVER_NAME,
                                                                 CConfScriptsConfiguration::eDHCP_FILE_NAME};
constexpr std::string_view DHCP_PREFIX = "script=";

constexpr uint64_t uMINUTE_MS = 60000;
constexpr uint64_t uHOUR_MS = 60 * uMINUTE_MS;

int64_t GetLocalClockMs()
{
    return CTime(true).GetMoment(false);
}

// Until then summer time may begin or end.
uint64_t GetDelayUntil(int64_t nLocalMs)
{
    CTime due(true);
    const int64_t nNowMs = due.GetMoment(true);
    due.SetMoment(nLocalMs, false);
    return std::max(due.GetMoment(true) - nNowMs, int64_t{0});
}

// What neither a DHCP option nor the restart file tells.
void TakeTrustFrom(const CTransferConfiguration& rSettings, CTransferConfiguration& rJob)
{
    rJob.m_eCertificateValidation = rSettings.m_eCertificateValidation;
    rJob.m_eOcspMode = rSettings.m_eOcspMode;
}

} // namespace

std::optional<CString> CAutomaticScripts::GetBatchUser()
{
    const auto spAaa = QueryCtrl<IAaaCtrl>("Aaa");
    if (spAaa == nullptr)
    {
        return std::nullopt;
    }
    CString strUser;
    spAaa->GetBatchUserS(strUser);
    return strUser;
}

// Requests wait until all services have started.
void CAutomaticScripts::Start()
{
    CConfDatabase& rDatabase = m_rService.GetDatabase();
    m_bRanBefore = !rDatabase.Get().m_strRestartingScript.IsEmpty();
    rDatabase.Set(&CConfDatabase::SValues::m_strRestartingScript, "");

    CConfScriptsConfiguration job;
    m_bInterrupted = JxSucceeded(job.Load(CConfDatabase::GetScriptRestartFileFullPath()));
    if (m_bInterrupted)
    {
        TakeTrustFrom(m_rService.GetProvision().GetScriptsConfiguration({}), job);
        job.m_bResumed = true;
        job.m_bRanBefore = true;
        m_rService.Request(job);
    }
    else
    {
        CConfDatabase::DeleteScriptRestartFile();
    }

    CVList<CNetLinkManager::SNetwork> lstNetworks;
    CNetLinkManager::Instance()->GetNetworks(lstNetworks, true, 0, false);
    for (const CNetLinkManager::SNetwork& rstNetwork : lstNetworks)
    {
        OnDhcpOptions(rstNetwork.strName);
    }
}

void CAutomaticScripts::Stop()
{
    m_rService.m_pITimerService->StopAllTimers(this);
    m_resumedJobToRetry.reset();
}

void CAutomaticScripts::OnServicesStarted()
{
    SchedulePeriodicExecution();
    if (m_bInterrupted)
    {
        m_rService.Notify(ms_stRESUME_ON_RESTART);
        m_nRetriesLeft = 1;
    }
    if (const IConfProvision::SSchedule stSchedule = m_rService.GetProvision().GetScriptsSchedule();
        stSchedule.m_bOnRestart)
    {
        m_rService.Notify(ms_stRUN_ON_RESTART);
        m_nRetriesLeft = stSchedule.m_nRetries;
        AutomaticScriptsTransfer();
    }
}

void CAutomaticScripts::OnDhcpOptions(const CString& rstrNetwork)
{
    if (!m_rService.GetProvision().GetScriptsSchedule().m_bOnDhcpOption)
    {
        return;
    }
    for (const auto eOption : aeDHCP_OPTIONS)
    {
        if (CString strValue;
            GetEventDispatcher<CAutoConfigEventDispatcher>().GetLastOptionReceived(rstrNetwork, eOption, strValue))
        {
            RunDhcpOption(eOption, strValue);
        }
    }
}

void CAutomaticScripts::RunDhcpOption(CConfScriptsConfiguration::ESource eOption, const CString& rstrValue)
{
    CConfScriptsConfiguration job;
    if (rstrValue.GetSize() <= DHCP_PREFIX.size() ||
        !IsEqualNoCase(rstrValue.View().substr(0, DHCP_PREFIX.size()), DHCP_PREFIX) ||
        JxFailed(job.ParseUrl(CString(rstrValue.View().substr(DHCP_PREFIX.size())), true)))
    {
        m_rService.Notify(ms_stINVALID_OPTION);
        return;
    }

    const CConfScriptsConfiguration settings = m_rService.GetProvision().GetScriptsConfiguration({});
    if (job.m_strUserName.IsEmpty() && job.m_strPassword.IsEmpty())
    {
        job.m_strUserName = settings.m_strUserName;
        job.m_strPassword = settings.m_strPassword;
    }
    TakeTrustFrom(settings, job);
    job.m_strEncryptionKey = settings.m_strEncryptionKey;
    job.m_eAllowRepeatedExecution = CConfScriptsConfiguration::eREPEAT_DISABLE; // Every renewal names it again.
    job.m_strCredentials = GetBatchUser().value_or("");
    job.m_eSource = eOption;
    RequestUnlessManyWait(job);
}

// A server that answers with a refusal is asked once more; one that is not reached, as often as the settings say.
void CAutomaticScripts::OnDownloadFailed(const CConfScriptsConfiguration& rJob)
{
    if (m_nRetriesLeft == 0)
    {
        return;
    }
    StartTimer(eTIMER_RETRY, uRETRY_DELAY_MS);
    if (rJob.m_bResumed)
    {
        m_resumedJobToRetry = rJob;
    }

    const CTransferManager::ETransferManagerError eError = m_rService.GetTransferManager().GetLastTransferError();
    if (eError != CTransferManager::eTM_COULDNT_RESOLVE_HOST &&
        eError != CTransferManager::eTM_HOST_OR_PORT_UNREACHABLE)
    {
        m_nRetriesLeft = 0;
    }
    else if (m_nRetriesLeft > 0)
    {
        --m_nRetriesLeft;
    }
}

void CAutomaticScripts::SchedulePeriodicExecution()
{
    const IConfProvision::SSchedule stSchedule = m_rService.GetProvision().GetScriptsSchedule();
    if (!stSchedule.m_bPeriodic)
    {
        m_rService.m_pITimerService->StopTimer(this, eTIMER_PERIODIC);
        return;
    }
    if (!IsClockSynchronized())
    {
        return;
    }
    const int64_t nNowMs = GetLocalClockMs();
    const uint64_t uPeriodMs =
        GetPeriodicDelayMs(stSchedule, nNowMs % CTime::uMS_PER_DAY, nNowMs / CTime::uMS_PER_DAY == m_nLastPeriodicDay);
    m_nPeriodicDueMs = nNowMs + uPeriodMs;
    const bool bDaily = stSchedule.m_eTimeUnit == IConfProvision::SSchedule::eDAYS;
    if (JxFailed(StartTimer(eTIMER_PERIODIC, bDaily ? GetDelayUntil(m_nPeriodicDueMs) : uPeriodMs)))
    {
        m_rService.Notify(ms_stRUN_PERIODIC_FAILED);
    }
}

// Time servers correct the clock while the timer runs. A daily run that came a little before its hour would come again
// when that begins.
bool CAutomaticScripts::IsPeriodicRunEarly()
{
    const uint64_t uEarlyMs = GetEarlyMs(m_nPeriodicDueMs, GetLocalClockMs());
    return m_rService.GetProvision().GetScriptsSchedule().m_eTimeUnit == IConfProvision::SSchedule::eDAYS &&
           uEarlyMs != 0 && JxSucceeded(StartTimer(eTIMER_PERIODIC, uEarlyMs));
}

// After a start with an empty battery the clock may have moved by years: then the next such hour counts.
uint64_t CAutomaticScripts::GetEarlyMs(int64_t nDueMs, int64_t nNowMs)
{
    constexpr int64_t nDAY_MS = CTime::uMS_PER_DAY;
    constexpr int64_t nMAX_LATE_MS = 2 * uHOUR_MS; // Summer time may have skipped the hour itself.
    const int64_t nUntilHourMs = ((nDueMs - nNowMs) % nDAY_MS + nDAY_MS) % nDAY_MS;
    return nUntilHourMs < nDAY_MS - nMAX_LATE_MS ? nUntilHourMs : 0;
}

uint64_t CAutomaticScripts::GetPeriodicDelayMs(const IConfProvision::SSchedule& rstSchedule, uint32_t uLocalTimeOfDayMs,
                                               bool bRanToday)
{
    if (rstSchedule.m_eTimeUnit != IConfProvision::SSchedule::eDAYS)
    {
        return rstSchedule.m_uInterval *
               (rstSchedule.m_eTimeUnit == IConfProvision::SSchedule::eMINUTES ? uMINUTE_MS : uHOUR_MS);
    }
    auto uHour = static_cast<uint8_t>(rstSchedule.m_nTimeOfDay);
    const bool bAnyHour = rstSchedule.m_nTimeOfDay < 0;
    if (bAnyHour)
    {
        CSecurePrng::Generate(1, &uHour); // So the units of a network do not all come at once.
    }
    const uint64_t uDueMs = uHour % 24 * uHOUR_MS;
    const bool bToday = uLocalTimeOfDayMs < uDueMs && !(bAnyHour && bRanToday);
    const uint64_t uDays = rstSchedule.m_uInterval - (bToday ? 1 : 0);
    return uDays * CTime::uMS_PER_DAY + uDueMs - uLocalTimeOfDayMs;
}

bool CAutomaticScripts::AutomaticScriptsTransfer()
{
    const std::optional<CString> strUser = GetBatchUser();
    if (!strUser)
    {
        VornDiagnosticTrace(ePACKAGE_FILE_TRANSFER, eTRACE_ERROR,
                            "AutomaticScriptsTransfer failed due to missing AAA service.");
        return false;
    }
    CConfScriptsConfiguration job = m_rService.GetProvision().GetScriptsConfiguration(*strUser);
    job.m_bRoutine = true;
    job.m_bRanBefore = m_bRanBefore;
    return RequestUnlessManyWait(job);
}

bool CAutomaticScripts::RequestUnlessManyWait(const CConfScriptsConfiguration& rJob)
{
    if (!m_rService.HasRoomFor(rJob))
    {
        m_rService.Notify(ms_stTOO_MANY_WAIT);
        return false;
    }
    m_rService.Request(rJob);
    return true;
}

JxResult CAutomaticScripts::StartTimer(ETimer eTimer, uint64_t uTimeoutMs)
{
    return m_rService.m_pITimerService->StartTimer(this, eTimer, uTimeoutMs, nullptr, ITimerService::eONCE);
}

void CAutomaticScripts::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (bStopped || (uTimer == eTIMER_PERIODIC && IsPeriodicRunEarly()))
    {
        return;
    }
    m_rService.Notify(uTimer == eTIMER_PERIODIC ? ms_stRUN_PERIODIC : ms_stRETRY);
    if (uTimer == eTIMER_PERIODIC)
    {
        m_nLastPeriodicDay = GetLocalClockMs() / CTime::uMS_PER_DAY;
        m_bRanBefore = false;
        m_nRetriesLeft = m_rService.GetProvision().GetScriptsSchedule().m_nRetries;
        if (!AutomaticScriptsTransfer())
        {
            m_rService.Notify(ms_stRUN_PERIODIC_FAILED);
        }
    }
    else if (const auto job = std::exchange(m_resumedJobToRetry, std::nullopt))
    {
        m_rService.Request(*job);
    }
    else
    {
        AutomaticScriptsTransfer();
    }
    SchedulePeriodicExecution();
}

} // namespace JxTech
