#include "ConfService/CConfService.h"

#include "ConfBase/UnitText.h"
#include "ConfService/CConfProvisionSupplier.h"
#include "DcmCore/IDcmCtrl.h"
#include "Services/IPcmCtrl.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stREBOOT_INITIATED{"ScriptRebootInitiated", 3425, eSEV_WARNING};

constexpr uint16_t uSCM = 400;
constexpr uint16_t uAAA = 1000;
constexpr uint16_t uCERT = 2300;
constexpr uint32_t uSTOP_TIMEOUT_MS = 210000; // A job ends first.
constexpr uint64_t uSAVE_DELAY_MS = 10000;

bool IsRestartNeeded(const CString& rstrName)
{
    const auto spConfig = QueryCtrl<IVornConfigCtrl>(rstrName);
    return spConfig != nullptr && spConfig->IsRestartNeededS();
}

// For a board, or for a service that operators cannot restart by itself.
bool IsRebootNeeded()
{
    CVector<CVornHwComponent*> vecBoards;
    if (const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm"))
    {
        spDcm->GetHwComponents(vecBoards);
    }
    if (std::ranges::any_of(vecBoards, IsRestartNeeded, &CVornHwComponent::GetTextKey))
    {
        return true;
    }

    const auto spScm = QueryCtrl<IScmCtrl>("Scm");
    CVector<uint16_t> vecKeys;
    CVector<CString> vecNames;
    if (spScm != nullptr)
    {
        spScm->GetRegisteredServices(vecKeys, vecNames);
    }
    for (unsigned u = 0; u < vecKeys.GetSize(); ++u)
    {
        IScmCtrl::EClass eClass;
        if (spScm->GetServiceClass(*vecKeys[u], eClass) && eClass == IScmCtrl::eCLASS_SYSTEM &&
            IsRestartNeeded(*vecNames[u]))
        {
            return true;
        }
    }
    return false;
}

} // namespace

CConfService::CConfService(uint32_t uFeatures)
    : m_uFeatures(uFeatures), m_database([this] {
          m_pITimerService->StartTimer(this, uTIMER_SAVE, uSAVE_DELAY_MS, nullptr, ITimerService::eONCE);
      })
{
    m_root.StartStateMachine();
}

CConfService::~CConfService() = default;

JxResult CConfService::Initialize(CVornComponent* pComponent)
{
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {uSCM, uAAA, uCERT},
                                     .m_vecRelatedServices = {IScmCtrl::uALL_SERVICES},
                                     .m_eClass = IScmCtrl::eCLASS_SYSTEM,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC,
                                     .m_uStopTimeoutMs = uSTOP_TIMEOUT_MS});
}

IConfProvision& CConfService::GetProvision() const
{
    return *m_pSupplier;
}

void CConfService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CConfProvisionSupplier>(*this, m_uFeatures);
    m_pSupplier->Initialize(this);
}

void CConfService::StartServiceA()
{
    m_pCurrentState->EvStart();
}

void CConfService::AsyncStartComplete()
{
    m_pTransferManager = std::make_unique<CTransferManager>(szTEXT_KEY);
    m_confCtrl.Publish(szTEXT_KEY, this, this);
    m_scmCallback.Publish(szTEXT_KEY, this, this);
    m_configCallback.Publish(szTEXT_KEY, this, this);
    m_transferCallback.Publish(szTEXT_KEY, this, this);
    GetEventDispatcher<CServiceEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CHostEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CComponentEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CAutoConfigEventDispatcher>().RegisterListener(this, this);
    m_automaticScripts.Start();
    NotifyStartCompleted(true);

    if (GetEventDispatcher<CServiceEventDispatcher>().IsServicesInitialStartCompleted())
    {
        m_pCurrentState->EvServicesStarted();
    }
}

// A running job still needs the answers to its locks and transfers, the aliases, and the news of a shutdown.
void CConfService::StopServiceA()
{
    GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CHostEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CAutoConfigEventDispatcher>().UnregisterListener(this);
    m_pCurrentState->EvServiceStop();
}

void CConfService::AsyncStopComplete()
{
    GetEventDispatcher<CComponentEventDispatcher>().UnregisterListener(this);
    m_transferCallback.Withdraw();
    m_scmCallback.Withdraw();
    m_configCallback.Withdraw();
    m_confCtrl.Withdraw();
    m_pTransferManager.reset();
    m_automaticScripts.Stop();
    StopTimer(uTIMER_SAVE);
    m_database.Save();
    NotifyStopCompleted(true);
}

void CConfService::OnServiceStopped()
{
    m_pSupplier.reset();
}

void CConfService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped)
    {
        m_database.Save();
    }
}

void CConfService::EvTimeSynchronizationChangedA(uint32_t, uint32_t, bool bSynchronized)
{
    if (bSynchronized)
    {
        m_automaticScripts.SchedulePeriodicExecution();
        m_pCurrentState->EvTimeSynchronized();
    }
}

void CConfService::RequestA(const CConfRequest& rRequest)
{
    PostToThread([this, request = rRequest] { Request(request); });
}

// A SIP server asks for it, or whoever poses as one.
void CConfService::TransferAndRunConfiguredScriptsA(const CString& rstrUser)
{
    m_automaticScripts.RequestUnlessManyWait(GetProvision().GetScriptsConfiguration(rstrUser));
}

void CConfService::TransferAndRunScriptA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUser,
                                         const CString& rstrUrl)
{
    CTransferConfiguration url;
    if (rstrUrl.IsEmpty() || JxFailed(url.ParseUrl(rstrUrl, true)))
    {
        GetEventDispatcher<CConfigScriptsEventDispatcher>().EvConfigScriptsResultA(
            uRequester, uRequestId, IConfigScriptsEvents::eSCRIPTS_INVALID_CONFIGURATION);
        return;
    }
    CConfScriptsConfiguration config = GetProvision().GetScriptsConfiguration(rstrUser);
    config.m_eProtocol = url.m_eProtocol;
    config.m_strHost = url.m_strHost;
    config.m_strPort = url.m_strPort;
    config.m_strPath = url.m_strPath;
    config.m_strUserName = url.m_strUserName;
    config.m_strPassword = url.m_strPassword;
    config.m_strFileName.EraseAll();
    config.m_strSpecificScriptFileName = url.m_strFileName;
    config.m_uOriginatorSvcNumKey = uRequester;
    config.m_uOriginatorRequestId = uRequestId;
    config.m_eSource = CConfScriptsConfiguration::eCOMMAND;
    Request(config);
}

IConfCtrl::ERequestState CConfService::GetRequestStateS(uint16_t uRequester, uint32_t uRequestId)
{
    const auto isMeant = [&](const CConfRequest& rRequest) {
        const auto* const pScripts = std::get_if<CConfScriptsConfiguration>(&rRequest);
        return pScripts != nullptr && pScripts->m_uOriginatorSvcNumKey == uRequester &&
               pScripts->m_uOriginatorRequestId == uRequestId;
    };
    if (m_root.GetRunningRequest() && isMeant(*m_root.GetRunningRequest()))
    {
        return eREQUEST_RUNNING;
    }
    return std::ranges::any_of(m_root.GetWaitingRequests(), isMeant) ? eREQUEST_QUEUED : eREQUEST_NONE;
}

void CConfService::RunScriptForRequestS(const CString& rstrScript, CVornConfigRequestInfo& rReply)
{
    m_pCurrentState->EvRunScriptForRequest(rstrScript, rReply);
}

bool CConfService::GetScriptDescriptionS(const CBlob& rblobScript, CString& rstrDescription)
{
    return GetScriptDescription(rblobScript.View(), rstrDescription);
}

void CConfService::BackupConfiguredImageA(const CString& rstrUser)
{
    BackupImageA(rstrUser, GetProvision().GetImageTransferConfiguration());
}

void CConfService::BackupImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer)
{
    Request(SBackupRequest{rstrUser, rTransfer});
}

void CConfService::RestoreConfiguredImageA(const CString& rstrUser)
{
    RestoreImageA(rstrUser, GetProvision().GetImageTransferConfiguration());
}

void CConfService::RestoreImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer)
{
    Request(SRestoreRequest{rstrUser, rTransfer});
}

void CConfService::ExportConfiguredScriptA(const CString& rstrUser)
{
    Request(GetProvision().GetScriptExportRequest(rstrUser));
}

void CConfService::ExportScriptA(const CString& rstrUser, const CTransferConfiguration& rTransfer, bool bModifiedOnly,
                                 const CString& rstrService)
{
    Request(SExportRequest{rstrUser, rTransfer, bModifiedOnly, rstrService});
}

bool CConfService::RebootIfNeededS()
{
    if (!IsRebootNeeded())
    {
        return false;
    }
    Notify(ms_stREBOOT_INITIATED);
    m_pCurrentState->EvRebootInitiated();
    if (const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm"))
    {
        spPcm->ShutdownA();
    }
    return true;
}

bool CConfService::IsMacroS(const CString& rstrName)
{
    return std::ranges::any_of(CLanguageEngineCallbacks::ms_astMACROS,
                               [&](const auto& rstMacro) { return IsEqualNoCase(rstMacro.m_pszName, rstrName); });
}

bool CConfService::GetAliasEntityS(const CString& rstrAlias, const CString& rstrContext, CString& rstrEntity)
{
    return m_pSupplier->GetAliasEntity(rstrAlias, rstrContext, rstrEntity);
}

bool CConfService::AddAliasS(const CString& rstrUser, const CString& rstrAlias, const CString& rstrEntity,
                             const CString& rstrContext)
{
    return MayWrite(rstrUser, MixObject::ConfAlias) && m_pSupplier->AddAlias({rstrAlias, rstrEntity, rstrContext});
}

bool CConfService::RemoveAliasS(const CString& rstrUser, const CString& rstrAlias)
{
    return MayWrite(rstrUser, MixObject::ConfAlias) && m_pSupplier->RemoveAlias(rstrAlias);
}

} // namespace JxTech
