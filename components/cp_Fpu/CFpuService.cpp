#include "cp_Fpu/CFpuService.h"

#include "Config/CSimpleXmlQuery.h"
#include "Config/ReplaceFile.h"
#include "Csb/ShellWord.h"
#include "Csb/VornStorage.h"
#include "DcmCore/IDcmCtrl.h"
#include "Events/IUnitManagementEvents.h"
#include "FileTransfer/TransferMessage.h"
#include "FpuBanks/FlashFiles.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Services/IPcmCtrl.h"
#include "cp_Fpu/FpuMessages.h"

#include <utility>

namespace JxTech
{

namespace
{

using namespace FpuMessage;

constexpr uint32_t uENDPOINT_ADMINISTRATION = 1500;
constexpr uint64_t uMINUTE_MS = 60000;
constexpr uint64_t uSTABLE_AFTER_MS = 10 * uMINUTE_MS;
constexpr unsigned uMAX_PROFILE_SIZE = 8192;
constexpr uint16_t uFIRST_OCSP_MESSAGE = 20600;
constexpr uint16_t uFIRST_OCSP_STATUS_TEXT = 50000;
constexpr char szUPDATE_STATION[] = "/tmp/.TlrUpdateStation";

void WriteBootCount(IPramDeviceCtrl::EBootCount eCount)
{
    if (const auto spPram = QueryCtrl<IPramDeviceCtrl>("Dcm"); JX_ASSERT(spPram != nullptr))
    {
        spPram->SetNextBootCountS(eCount);
    }
}

CFpuDatabase::SBoard AskBoard()
{
    CFpuDatabase::SBoard st{1, 1, VornIsExecutedFromFlash() ? eET_FLASH_EXEC : eET_RAM_EXEC, WriteBootCount};
    if (const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm"); JX_ASSERT(spDcm != nullptr))
    {
        spDcm->GetNbFileSystems(st.m_uNbFileSystems);
    }
    if (const auto spPram = QueryCtrl<IPramDeviceCtrl>("Dcm"); JX_ASSERT(spPram != nullptr))
    {
        spPram->GetBootCountS(st.m_uBootCount);
    }
    return st;
}

void PrintBanner(const SMfpId& rstPack)
{
    const std::string strStars(42, '*');
    printf("%s\n* Firmware Name: %s\n* Firmware Version: %s\n* Profile Name: %s\n%s\n", strStars.c_str(),
           rstPack.m_strName.CStr(), rstPack.m_strVersion.CStr(), rstPack.m_strProfileName.CStr(), strStars.c_str());
}

} // namespace

void CFpuService::OnServiceStarting()
{
    CSimpleXmlQuery profile;
    profile.ReadFile(CFpuDatabase::GetProfileAttributesPath(), uMAX_PROFILE_SIZE);
    profile.GetAttribute("Hardware", "SeriesName", m_strSeries);

    m_pDatabase = std::make_unique<CFpuDatabase>(AskBoard());
    JX_ASSERT_MSG(JxSucceeded(m_pDatabase->Initialize()), "Fpu Service - Failed to initialise database");
    CVector<SMfpId> vecPacks;
    GetInstalledMfpS(vecPacks);
    if (!vecPacks.IsEmpty())
    {
        PrintBanner(*vecPacks[0]);
    }

    m_pMachine = std::make_unique<CFpuStateMachine>(*this);
    m_pProvision = std::make_unique<CFpuProvisionSupplier>(*this);
    m_pProvision->Initialize(this);
}

void CFpuService::StartServiceA()
{
    m_bStopping = m_bAllServicesStarted = false;
    m_pTransferManager = std::make_unique<CTransferManager>(ms_szTEXT_KEY);
    m_fpuCtrl.Publish(ms_szTEXT_KEY, this, this);
    m_transferCallback.Publish(ms_szTEXT_KEY, this, this);

    // Both may have happened before anybody here listened.
    auto& rComponents = GetEventDispatcher<CComponentEventDispatcher>();
    auto& rServices = GetEventDispatcher<CServiceEventDispatcher>();
    rComponents.RegisterListener(this, this);
    rServices.RegisterListener(this, this);
    NotifyStartCompleted(true);
    if (rComponents.IsComponentsRestartCompleted())
    {
        EvComponentsRestartCompleted();
    }
    if (rServices.IsServicesInitialStartCompleted())
    {
        EvServicesInitialStartCompletedA();
    }
}

void CFpuService::StopServiceA()
{
    m_bStopping = true;
    StopTimer(eTIMER_STABLE);
    GetState().EvStop();
}

void CFpuService::AsyncStopComplete()
{
    CancelSystemCall();
    CancelWait();
    StopTimer(eTIMER_GRACE);
    GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CComponentEventDispatcher>().UnregisterListener(this);
    m_transferCallback.Withdraw();
    m_fpuCtrl.Withdraw();
    m_pTransferManager.reset();
    NotifyStopCompleted(true);
}

// The states stay until the next start: one of them has just called.
void CFpuService::OnServiceStopped()
{
    m_pProvision.reset();
}

CString CFpuService::GetFirmwarePacksPath() const
{
    return (m_strSeries.IsEmpty() ? CString("Tollenar") : m_strSeries) + "/FirmwarePacks/";
}

bool CFpuService::IsIdleElseTell()
{
    const EFpuLevel eLevel = GetState().GetLevel();
    if (eLevel != EFpuLevel::eIDLE)
    {
        Notify(eLevel == EFpuLevel::eROLLBACKING ? ms_stROLLBACK_IN_PROGRESS : ms_stINSTALLATION_IN_PROGRESS);
    }
    return eLevel == EFpuLevel::eIDLE;
}

bool CFpuService::OnInstall(const CFpuDatabaseInfo::SRequest& rstRequest)
{
    if (!IsIdleElseTell())
    {
        return false;
    }
    m_pDatabase->GetDatabaseInfo().m_stRequest = rstRequest;
    GetState().EvInstall();
    return true;
}

bool CFpuService::OnRollback()
{
    if (!IsIdleElseTell())
    {
        return false;
    }
    GetState().EvRollback();
    return true;
}

bool CFpuService::OnResetDatabase()
{
    if (GetState().GetLevel() != EFpuLevel::eIDLE)
    {
        return false;
    }
    GetState().EvResetDatabase();
    return true;
}

bool CFpuService::OnDefaultReset()
{
    if (GetState().GetLevel() == EFpuLevel::eNOT_READY || m_bStopping)
    {
        Notify(ms_stDEFAULT_RESET_IGNORED);
        return false;
    }
    GetEventDispatcher<CUnitManagementEventDispatcher>().EvDefaultResetA();
    SetDraining(false);
    GetState().EvDefaultReset();
    return true;
}

bool CFpuService::OnCancel()
{
    if (!GetState().IsCancelAvailable())
    {
        return false;
    }
    GetState().EvCancel();
    SetDraining(false);
    return true;
}

void CFpuService::OnButtonState(EButtonState eState)
{
    if (eState == eBUTTON_DEFAULT_RESET)
    {
        Notify(ms_stBUTTON_DEFAULT_RESET);
        OnDefaultReset();
    }
}

void CFpuService::GetInstalledMfpS(CVector<SMfpId>& rvecPacks)
{
    rvecPacks = m_pDatabase->GetDatabaseInfo().GetBank(CFpuDatabaseInfo::eBANK_CURRENT).m_vecPacks;
}

void CFpuService::StartInstallationA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUrl,
                                     bool bForceAutoReboot, bool bAllowRetry)
{
    if (!OnInstall({CString(Trim(rstrUrl)), uRequester, uRequestId, bForceAutoReboot, bAllowRetry}))
    {
        GetEventDispatcher<CFirmwarePackEventDispatcher>().EvInstallOperationResultA(
            IFirmwarePackEvents::eINSTALL_ALREADY_IN_PROGRESS, uRequester, uRequestId);
    }
}

bool CFpuService::GetCurrentInstallationRequestS(uint16_t& ruRequester, uint32_t& ruRequestId)
{
    const CFpuDatabaseInfo& rInfo = m_pDatabase->GetDatabaseInfo();
    const EFpuLevel eLevel = GetState().GetLevel();
    const bool bAboutToResume =
        eLevel == EFpuLevel::eNOT_READY && rInfo.m_uRetryCount != 0 && !rInfo.m_bRollbackInProgress;
    const bool bInstalling = eLevel == EFpuLevel::eUPDATING || bAboutToResume;
    ruRequester = bInstalling ? rInfo.m_stRequest.m_uRequesterNumKey : 0;
    ruRequestId = bInstalling ? rInfo.m_stRequest.m_uRequestId : 0;
    return bInstalling;
}

void CFpuService::ShellExec(const CFpuDatabase::SCommand& rstCommand, std::function<void(bool)> done)
{
    m_bCommandRunning = true;
    m_systemCall.Execute(*this, rstCommand.m_strText.c_str(), rstCommand.m_uTimeoutSec, [this, done](int nExitCode) {
        m_bCommandRunning = false;
        done(nExitCode == 0);
    });
}

void CFpuService::CancelSystemCall()
{
    m_systemCall.Cancel();
    m_bCommandRunning = false;
}

void CFpuService::Wait(uint64_t uMs, std::function<void()> then)
{
    m_afterWait = std::move(then);
    StartTimer(eTIMER_WAIT, uMs);
}

void CFpuService::CancelWait()
{
    m_afterWait = nullptr;
    StopTimer(eTIMER_WAIT);
}

void CFpuService::StartTimer(ETimer eTimer, uint64_t uMs)
{
    JX_ASSERT_MSG(JxSucceeded(m_pITimerService->StartTimer(this, eTimer, uMs, nullptr, ITimerService::eONCE)),
                  "Fpu Service - Failed to start timer.");
}

void CFpuService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (bStopped)
    {
        return;
    }
    if (uTimer == eTIMER_STABLE)
    {
        m_pDatabase->SystemStabilizationCompleted();
    }
    else if (uTimer == eTIMER_GRACE)
    {
        Notify(ms_stGRACEFUL_RESTART_EXPIRED);
        m_bDraining = false;
        OnRestart(false);
    }
    else if (const auto then = std::exchange(m_afterWait, nullptr))
    {
        then();
    }
}

// An update goes on by them after a power cut, and in the new bank, to which its scripts copy the saved file. Changes
// would otherwise wait some seconds; an export saves them at once.
void CFpuService::SaveSettings()
{
    CBlob blobSettings;
    ExportConfigS(blobSettings);
}

void CFpuService::OnRestart(bool bGraceful)
{
    if (bGraceful && m_pProvision->IsAutomaticRestartEnabled() && m_pProvision->GetAutomaticRestartGraceDelay() != 0)
    {
        Notify(ms_stGRACEFUL_RESTART_STARTED);
        SetDraining(true);
    }
    else if (const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm"); JX_ASSERT(spPcm != nullptr))
    {
        spPcm->ShutdownA();
    }
}

void CFpuService::SetDraining(bool bDraining)
{
    m_bDraining = bDraining;
    auto& rServices = GetEventDispatcher<CServiceEventDispatcher>();
    if (bDraining)
    {
        StartTimer(eTIMER_GRACE, m_pProvision->GetAutomaticRestartGraceDelay() * uMINUTE_MS);
        rServices.EvDrainingRequestedA(uENDPOINT_ADMINISTRATION);
    }
    else
    {
        StopTimer(eTIMER_GRACE);
        rServices.EvDrainingCancelledA(uENDPOINT_ADMINISTRATION);
    }
}

void CFpuService::EvDrainingCompletedA(uint32_t uService)
{
    if (uService == uENDPOINT_ADMINISTRATION && std::exchange(m_bDraining, false))
    {
        StopTimer(eTIMER_GRACE);
        OnRestart(false);
    }
}

void CFpuService::SendInstallationCompleteNotification(bool bRollback)
{
    m_pstPendingCompletion = bRollback ? &ms_stROLLBACK_COMPLETE : &ms_stINSTALLATION_COMPLETE;
    if (m_bAllServicesStarted)
    {
        Notify(*std::exchange(m_pstPendingCompletion, nullptr));
    }
}

void CFpuService::EvServicesInitialStartCompletedA()
{
    if (std::exchange(m_bAllServicesStarted, true))
    {
        return;
    }
    StartTimer(eTIMER_STABLE, uSTABLE_AFTER_MS);
    if (m_pstPendingCompletion != nullptr)
    {
        Notify(*std::exchange(m_pstPendingCompletion, nullptr));
    }
    GetState().EvAllServicesStarted();
}

void CFpuService::EvComponentStarted(const CString& rstrComponent)
{
    GetState().EvComponentChanged(rstrComponent, true);
}

void CFpuService::EvComponentStopped(const CString& rstrComponent)
{
    GetState().EvComponentChanged(rstrComponent, false);
}

void CFpuService::EvComponentsRestartCompleted()
{
    GetState().EvSystemReady();
}

void CFpuService::EvComponentsShutdown()
{
    StopTimer(eTIMER_STABLE);
    m_pDatabase->SystemStabilizationCompleted();
    GetState().EvSystemShutdown();
}

void CFpuService::NotifyTransferCompletedA(uint32_t uTransfer, bool bSuccess)
{
    GetState().EvTransferCompleted(uTransfer, bSuccess);
}

void CFpuService::NotifyOcspStatusA(const CString& rstrResponderUrl, const CString& rstrSubject, const CString&,
                                    EOcspStatus eStatus)
{
    NotifyOcspStatus(*this, uFIRST_OCSP_MESSAGE, uFIRST_OCSP_STATUS_TEXT, rstrResponderUrl, rstrSubject, eStatus);
}

void CFpuService::UpdateStationPreprareInstall()
{
    if (IsOnFlash(szUPDATE_STATION))
    {
        m_pDatabase->GetPostFpuFile().WriteFile(VornFactorySettingsCommand());
    }
}

void CFpuService::UpdateStationPreRebootAction()
{
    if (!IsOnFlash(szUPDATE_STATION))
    {
        return;
    }
    puts("FPU - Update Station detected! Calling pre-reboot hooks");
    if (system(ShellPath("/update_tools/install_update_station_workaround").c_str()) == -1)
    {
        VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "FPU Service - Failed to execute Update Station hooks");
    }
}

void CFpuService::UpdateStationUpdateFailedAction()
{
    if (IsOnFlash(szUPDATE_STATION))
    {
        ReplaceFile(CFpuPostFpuScript::szRESULT, "-1");
        UpdateStationPreRebootAction();
        OnRestart(true);
    }
}

} // namespace JxTech
