#include "SipEp/CSipEpService.h"

#include "ApaSip/CHardwareInfo.h"
#include "Crypto/CUuidGeneratorTavikFw.h"
#include "DcmCore/UnitIdentity.h"
#include "EpAdm/CEpAdmService.h"
#include "EpServ/CEpServService.h"
#include "Interfaces/ICapsProvision.h"
#include "Interfaces/ITelIfService.h"
#include "Mipt/CMiptService.h"
#include "NetLink/CNetLinkManager.h"
#include "NetLink/CNetworkUtils.h"
#include "NlmCore/CVornDiagnosticTraces.h"
#include "Services/ILQosCtrl.h"
#include "SipBase/CSipModule.h"
#include "SipEp/SipEpRules.h"
#include "Time/CTime.h"

#include <numeric>
#include <utility>

namespace JxTech
{

namespace
{

constexpr uint16_t uBNI = 200;
constexpr uint16_t uNLM = 1100;
constexpr uint16_t uFPU = 1300;
constexpr uint16_t uCERT = 2300;
constexpr uint16_t uLQOS = 2500;

constexpr SVornMsgInfo ms_stSRTP_WITHOUT_TLS{"SrtpWithoutTls", 240, eSEV_WARNING};
constexpr SVornMsgInfo ms_stTLS_WITHOUT_CERTIFICATE{"TlsWithoutCertificate", 245, eSEV_WARNING};
constexpr SVornMsgInfo ms_stNO_SUCH_NETWORK{"GatewayNetworkMissing", 335, eSEV_WARNING};
constexpr SVornMsgInfo ms_stMAXIMUM_REGISTRATION_EXCEEDED{"SipMaximumRegistrationExceeded", 330, eSEV_ERROR};
constexpr uint64_t uTOO_MANY_REGISTRATIONS_DELAY_MS = 2000; // So that it is said once for all gateways.
constexpr uint64_t uUSERS_DELAY_MS = 2000;                  // A script sets one cell after the other.

// What sets the identifiers of this unit and this start apart from all others.
void RenewMachineId()
{
    uint32_t uDay = 0;
    uint32_t uMilliseconds = 0;
    CTime(true).GetJulianDateAndTime(uDay, uMilliseconds, true);
    CString strId;
    strId.Format(0, "%u%u%s", uDay, uMilliseconds, GetUnitIdentity().m_strMac.CStr());
    CUuidGeneratorTavikFw::SetMachineId(strId);
}

} // namespace

template <typename TCtrl>
CEComPtr<TCtrl> CSipEpService::GetModule(const CString& rstrGateway) const
{
    return GetInterface<TCtrl>(m_pRun ? m_pRun->FindStartedGateway(rstrGateway) : nullptr);
}

// Its start and stop

JxResult CSipEpService::Initialize(CApaSipComponentBase* pComponent)
{
    m_pApaSipComponent = pComponent;
    return CVornService::Initialize(
        {.m_pszTextKey = szTEXT_KEY,
         .m_uNumKey = uNUM_KEY,
         .m_pComponent = pComponent,
         .m_vecDependencies = {uBNI, uFPU, CMiptService::uNUM_KEY, CEpAdmService::uNUM_KEY, uCERT},
         .m_vecRelatedServices = {uNLM, uLQOS, CEpServService::uNUM_KEY},
         .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC,
         .m_uStopTimeoutMs = CSipEngine::ms_uSIPEP_STOP_DELAY_MS});
}

void CSipEpService::OnServiceStarting()
{
    m_pSipEpProvision.reset(new CSipEpProvisionSupplier(*this));
    m_pSipEpProvision->Initialize(this);
}

void CSipEpService::OnServiceStopped()
{
    StopTimer(uTIMER_USERS);
    m_pSipEpProvision.reset();
}

void CSipEpService::StartServiceA()
{
    CApaSipComponentBase& rComponent = *m_pApaSipComponent;
    GetGatewayProvision().SetTelIfProvision(rComponent.GetTelIfService()->GetTelIfProvision());
    m_pReports = std::make_unique<CSipEpReports>(
        CSipEpReports::SServices{this, rComponent.GetMiptService(), rComponent.GetEpServService()}, GetStatus(),
        m_callCompletions);
    m_pRun.reset(new CSipEngineStateMachine(*this, *this, m_pSipEpProvision->GetEngineProvision(), GetStatus(),
                                            GetGatewayProvision().GetGatewayNames()));
    WarnOfWeakSecurity();
    WarnOfMissingNetworks();

    GetStatus().UpdateEpRegistrationFault();
    GetStatus().ReportReadiness();
    for (const CString& rstrEndpoint : GetStatus().GetEndpoints())
    {
        rComponent.GetEpAdmService()->AddAdminObserverA(rstrEndpoint, this);
    }
    rComponent.GetEpAdmService()->AddAdminObserverA(this);

    m_bUnmarked = QueryCtrl<ILQosCtrl>("LQos") == nullptr;
    m_pRun->StartA(); // Before any event: each finds the engine running.
    Listen(true);
    UpdateSignalingLog();
}

void CSipEpService::StopServiceA()
{
    Listen(false);
    GetGatewayProvision().SetEpServProvision(nullptr); // Nobody tells a stopping service of another one's stop.
    GetStatus().UpdateUnitRegistrationFailures();
    GetStatus().UpdateEpRegistrationFault();

    CEpAdmService& rEpAdm = *m_pApaSipComponent->GetEpAdmService();
    rEpAdm.RemoveAdminObserver(this);
    for (const CString& rstrEndpoint : GetStatus().GetEndpoints())
    {
        rEpAdm.RemoveAdminObserver(rstrEndpoint, this);
    }
    m_pRun->StopA();
}

void CSipEpService::OnRelatedServiceStart(uint16_t uService)
{
    if (GetRunningEngine() == nullptr)
    {
        return;
    }
    if (uService == uNLM)
    {
        UpdateSignalingLog();
    }
    else if (uService == CEpServService::uNUM_KEY)
    {
        GetGatewayProvision().SetEpServProvision(m_pApaSipComponent->GetEpServService()->GetEpServProvision());
    }
    else if (uService == uLQOS && std::exchange(m_bUnmarked, false))
    {
        RenewMarking();
    }
}

bool CSipEpService::OnRelatedServiceStop(uint16_t uService)
{
    if (uService == CEpServService::uNUM_KEY && m_pRun)
    {
        GetGatewayProvision().SetEpServProvision(nullptr);
    }
    return true;
}

void CSipEpService::WarnOfWeakSecurity()
{
    if (IsTls())
    {
        const CSipEngineProvision& rEngine = m_pSipEpProvision->GetEngineProvision();
        if (rEngine.GetTlsCertificateValidation() == ETlsCertificateValidation::eNO_VALIDATION)
        {
            Notify(g_stNO_TLS_VALIDATION);
        }
        if (!rEngine.HasServerCertificate())
        {
            Notify(ms_stTLS_WITHOUT_CERTIFICATE);
        }
        return;
    }
    // The keys of the media then travel in the clear.
    ICapsProvision& rCaps = *m_pApaSipComponent->GetMiptService()->GetCapsProvision();
    if (std::ranges::any_of(CHardwareInfo::Instance()->GetLinesInfo(), [&](const CHardwareInfo::SLine& rstLine) {
            return rCaps.GetRtpSecurityMode(rstLine.m_uId) != eRTP_UNSECURE;
        }))
    {
        Notify(ms_stSRTP_WITHOUT_TLS);
    }
}

// Such a gateway waits for ever. "Bni" runs already, and has told which networks there are.
void CSipEpService::WarnOfMissingNetworks()
{
    for (const CString& rstrGateway : GetGatewayProvision().GetGatewayNames())
    {
        const CString strNetwork = GetGatewayProvision().GetGatewayConfig(rstrGateway).m_strNetworkInterface;
        if (!CNetLinkManager::Instance()->IsKnownNetwork(CNetworkUtils::GetNetworkBaseName(strNetwork)) &&
            !strNetwork.View().ends_with(CNetLinkManager::szLINK_LOCAL_SUFFIX)) // That one comes with its link.
        {
            Notify(ms_stNO_SUCH_NETWORK, {rstrGateway, strNetwork});
        }
    }
}

void CSipEpService::Listen(bool bListen)
{
    const auto listenTo = [=, this](auto& rDispatcher) {
        bListen ? rDispatcher.RegisterListener(this, this) : rDispatcher.UnregisterListener(this);
    };
    listenTo(GetEventDispatcher<CQosEventDispatcher>());
    listenTo(GetEventDispatcher<CNotificationEventDispatcher>());
    listenTo(GetEventDispatcher<CCertificateEventDispatcher>());
    listenTo(GetEventDispatcher<CIfTableEventDispatcher>());
    listenTo(GetEventDispatcher<CHostEventDispatcher>());
    listenTo(GetEventDispatcher<CHostConfigEventDispatcher>());
    listenTo(GetEventDispatcher<CDspStatsEventDispatcher>());
}

SGatewayCollaborators CSipEpService::GetGatewayCollaborators()
{
    SGatewayCollaborators st = m_pReports->GetObservers();
    st.m_pRtpCtrl = m_pApaSipComponent->GetTelIfService()->GetRtpCtrl();
    st.m_pPacketCtrl = m_pApaSipComponent->GetTelIfService()->GetPacketCtrl();
    st.m_pCapsProv = m_pApaSipComponent->GetMiptService()->GetCapsProvision();
    st.m_pGwProv = &GetGatewayProvision();
    st.m_pSipEpProv = &m_pSipEpProvision->GetEngineProvision();
    return st;
}

void CSipEpService::OnEngineStarted()
{
    NotifyStartCompleted(true);
    m_pApaSipComponent->GetTelIfService()->SetMachineDetectionMgr(GetRunningEngine());
    GetStatus().UpdateEpRegistrationFault();
}

void CSipEpService::OnEngineStopping()
{
    m_pApaSipComponent->GetTelIfService()->SetMachineDetectionMgr(nullptr);
}

// Behind all that the stack has reported, and only now: its threads end at once.
void CSipEpService::OnEngineStopped()
{
    PostToThread([this] {
        m_pRun.reset();
        m_pReports.reset();
        m_callCompletions.Clear();
        m_setUnlockedEndpoints.clear();
        m_mapNbRegistrations.clear();
        StopTimer(uTIMER_TOO_MANY_REGISTRATIONS);
        NotifyStopCompleted(true);
    });
}

void CSipEpService::OnGatewayStarted(const CString& rstrGateway)
{
    // One that restarts does not wait until all others run.
    if (ISipGatewayCtrl* const pGateway = m_pRun->FindStartedGateway(rstrGateway))
    {
        pGateway->SetTlsReady(m_bTimeSynchronized);
    }
    CVList<CNetLinkManager::SLink> lstLinks;
    CNetLinkManager::Instance()->GetLinks(lstLinks, true);
    for (const CNetLinkManager::SLink& rstLink : lstLinks)
    {
        OnLinkState(rstLink.nIfIndex, rstLink.bUp);
    }
}

void CSipEpService::OnAllGatewaysStarted()
{
    uint32_t uDays = 0;
    uint32_t uMilliseconds = 0;
    GetEventDispatcher<CHostEventDispatcher>().GetLastTimeSynchronizationChange(uDays, uMilliseconds,
                                                                                m_bTimeSynchronized);
    ApplyTime();
}

void CSipEpService::OnGatewayInService(const CString& rstrGateway)
{
    RefreshRegistration(rstrGateway);
    RefreshMwiSubscription(rstrGateway);
    m_callCompletions.OnGatewayStarted(rstrGateway);
}

// Registrations and subscriptions

void CSipEpService::UpdateUsersSoon()
{
    m_pITimerService->StartTimer(this, uTIMER_USERS, uUSERS_DELAY_MS, nullptr, ITimerService::eONCE);
}

// Whoever is registered with the settings of the moment stays so.
void CSipEpService::UpdateUsers()
{
    GetStatus().UpdateEpRegistrationFault();
    for (const CString& rstrGateway : GetGatewayProvision().GetGatewayNames())
    {
        UpdateRegistrations(rstrGateway, false);
        UpdateMwiSubscriptions(rstrGateway, false);
    }
}

void CSipEpService::UpdateRegistrations(const CString& rstrGateway, bool bRenewAll)
{
    const auto registrand = GetModule<IRegistrandCtrl>(rstrGateway);
    if (!registrand)
    {
        return;
    }

    m_mapNbRegistrations.erase(rstrGateway);
    const auto others = m_mapNbRegistrations | std::views::values;
    const size_t uMaximum = GetGatewayProvision().GetNbSupportedRegistrations();
    const size_t uRoom = uMaximum - std::min(uMaximum, std::accumulate(others.begin(), others.end(), size_t{0}));
    std::vector<CString> vecstrIds = GetGatewayProvision().GetRegistrationUsers(rstrGateway);
    if (vecstrIds.size() > uRoom)
    {
        vecstrIds.resize(uRoom);
        m_pITimerService->StartTimer(this, uTIMER_TOO_MANY_REGISTRATIONS, uTOO_MANY_REGISTRATIONS_DELAY_MS, nullptr,
                                     ITimerService::eONCE);
    }
    m_mapNbRegistrations[rstrGateway] = vecstrIds.size();

    registrand->SetUsersA(vecstrIds, bRenewAll);
    for (const CString& rstrId : vecstrIds)
    {
        if (!GetStatus().GetEndpoints().contains(rstrId) || m_setUnlockedEndpoints.contains(rstrId))
        {
            registrand->RegisterA(rstrId);
        }
    }
}

void CSipEpService::UpdateMwiSubscriptions(const CString& rstrGateway, bool bRenewAll)
{
    const auto subscriptions = GetModule<IMwiSubscriptionListCtrl>(rstrGateway);
    if (!subscriptions)
    {
        return;
    }
    const std::vector<CString> vecstrEndpoints = GetGatewayProvision().GetMwiSubscriptionUsers(rstrGateway);
    subscriptions->UpdateUsersA(vecstrEndpoints, bRenewAll);
    for (const CString& rstrEndpoint : vecstrEndpoints)
    {
        if (m_setUnlockedEndpoints.contains(rstrEndpoint))
        {
            subscriptions->SubscribeA(rstrEndpoint);
        }
    }
}

void CSipEpService::EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool)
{
    if (bLocked)
    {
        m_setUnlockedEndpoints.erase(rstrEndpoint);
    }
    else
    {
        m_setUnlockedEndpoints.insert(rstrEndpoint);
    }
    for (const CString& rstrGateway : GetGatewayProvision().GetGatewayNames())
    {
        if (const auto registrand = GetModule<IRegistrandCtrl>(rstrGateway))
        {
            bLocked ? registrand->UnregisterA(rstrEndpoint) : registrand->RegisterA(rstrEndpoint);
        }
        if (const auto subscriptions = GetModule<IMwiSubscriptionListCtrl>(rstrGateway))
        {
            bLocked ? subscriptions->UnsubscribeA(rstrEndpoint) : subscriptions->SubscribeA(rstrEndpoint);
        }
    }
}

void CSipEpService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped && uTimer == uTIMER_USERS)
    {
        UpdateUsers();
    }
    else if (!bStopped)
    {
        Notify(ms_stMAXIMUM_REGISTRATION_EXCEEDED, {GetGatewayProvision().GetNbSupportedRegistrations()});
    }
}

bool CSipEpService::HasGateway(const CString& rstrGateway)
{
    return m_pRun && GetStatus().GetGwState(rstrGateway).has_value();
}

CEComPtr<ISubscriptionListCtrl> CSipEpService::GetSubscriptions(const CString& rstrGateway)
{
    return GetModule<ISubscriptionListCtrl>(rstrGateway);
}

void CSipEpService::OnReadiness(bool bAnyGatewayReady)
{
    m_pApaSipComponent->GetEpAdmService()->SipGatewayReadyA(bAnyGatewayReady);
}

void CSipEpService::OnRegistrationFault(const CString& rstrEndpoint, bool bFault)
{
    m_pApaSipComponent->GetEpAdmService()->RegistrationFaultA(rstrEndpoint, bFault);
}

// What changes around it

// An engine that does not run yet reads everything when it starts.
void CSipEpService::NotifySipEngineConfigurationChanged(CSipEngine::EConfigurationItem eItem)
{
    if (CSipEngine* const pEngine = GetRunningEngine())
    {
        pEngine->UpdateConfigA(eItem);
    }
}

// A switch wants its marking at once; the operator chooses his own moment.
void CSipEpService::OnMarkingChanged(uint32_t uClass, bool bFromLldp)
{
    if (uClass != ILQosCtrl::eCLASS_SIGNALING)
    {
        return;
    }
    if (!bFromLldp)
    {
        SetNeedRestart(true);
        return;
    }
    RenewMarking();
}

void CSipEpService::RenewMarking()
{
    NotifySipEngineConfigurationChanged(CSipEngine::eSOCKET_OPTIONS);
    m_pRun->RestartGatewaysA();
}

void CSipEpService::UpdateSignalingLog()
{
    m_pSipEpProvision->GetEngineProvision().SetSignalingLogsTraces(
        CVornDiagnosticTraces::Instance()->IsPackageTracesEnabled(ePACKAGE_SIP_SIGNALING));
    NotifySipEngineConfigurationChanged(CSipEngine::eSIGNALING_LOG);
}

// For the connections that begin from now on. Those that are there go on, and no call is cut.
void CSipEpService::OnCertificatesChanged()
{
    NotifySipEngineConfigurationChanged(CSipEngine::eDEFAULT_TLS_CONTEXTS);
}

void CSipEpService::OnLinkState(uint32_t uLink, bool bUp)
{
    for (const CString& rstrGateway : GetGatewayProvision().GetGatewayNames())
    {
        unsigned uItsLink = 0;
        if (CNetLinkManager::Instance()->GetNetworkIfIndex(
                GetGatewayProvision().GetGatewayConfig(rstrGateway).m_strNetworkInterface, uItsLink) &&
            uItsLink == uLink)
        {
            GetStatus().OnLinkState(rstrGateway, bUp);
        }
    }
}

void CSipEpService::OnNetworkChanged(uint32_t uLink, const CString& rstrNetwork)
{
    OnLinkState(uLink, CNetLinkManager::Instance()->IsLinkUp(static_cast<int>(uLink)));
    for (const CString& rstrGateway : GetGatewayProvision().GetGatewayNames())
    {
        // One that is starting may have looked for its address just too early.
        ISipGatewayCtrl* const pGateway = m_pRun->FindGateway(rstrGateway);
        if (pGateway != nullptr &&
            GetGatewayProvision().GetGatewayConfig(rstrGateway).m_strNetworkInterface == rstrNetwork)
        {
            pGateway->UpdateConfig();
        }
    }
}

void CSipEpService::EvTimeSynchronizationChangedA(uint32_t, uint32_t, bool bSynchronized)
{
    if (bSynchronized && !std::exchange(m_bTimeSynchronized, true))
    {
        ApplyTime();
    }
}

// Which certificates are valid is only known with the time.
void CSipEpService::ApplyTime()
{
    CSipEngine* const pEngine = GetRunningEngine();
    if (pEngine == nullptr)
    {
        return;
    }
    if (m_bTimeSynchronized || !IsTls())
    {
        RenewMachineId();
        pEngine->UpdateDefaultTlsContexts();
    }
    for (const CString& rstrGateway : GetGatewayProvision().GetGatewayNames())
    {
        if (ISipGatewayCtrl* const pGateway = m_pRun->FindStartedGateway(rstrGateway))
        {
            pGateway->SetTlsReady(m_bTimeSynchronized);
        }
    }
}

void CSipEpService::EvDspStatsEnableChangedA(bool bWanted)
{
    if (CSipEngine* const pEngine = GetRunningEngine())
    {
        pEngine->SetDspStatsEnable(bWanted);
    }
}

} // namespace JxTech
