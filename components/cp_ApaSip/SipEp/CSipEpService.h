#pragma once

#include "Events/ICertificateEvents.h"
#include "Events/IDspStatsEvents.h"
#include "Events/IHostConfigEvents.h"
#include "Events/IHostEvents.h"
#include "Events/IIfTableEvents.h"
#include "Events/INotificationEvents.h"
#include "Events/IQosEvents.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "Interfaces/EndpointAdministration.h"
#include "Services/CVornService.h"
#include "SipEp/CCallCompletionMonitor.h"
#include "SipEp/CSipEngineStateMachine.h"
#include "SipEp/CSipEpProvisionSupplier.h"
#include "SipEp/CSipEpReports.h"

namespace JxTech
{

// "SipEp": the owner of the SIP side. It runs the engine and the gateways, tells them whom to register, and follows
// what other services change under them: addresses, links, the time, marking, certificates.
//
// All of it is on the component's thread. The gateways are those of its start.
class CSipEpService final : public CVornService,
                            private CSipEpProvisionSupplier::IOwner,
                            private CSipEngineStateMachine::IOwner,
                            private CCallCompletionMonitor::IGateways,
                            private IEpAdmObserver,
                            private IUnitAdmObserver,
                            private IQosEvents,
                            private INotificationEvents,
                            private ICertificateEvents,
                            private IIfTableEvents,
                            private IHostEvents,
                            private IHostConfigEvents,
                            private IDspStatsEvents
{
public:
    static constexpr char szTEXT_KEY[] = "SipEp";
    static constexpr uint16_t uNUM_KEY = 1400;

    JxResult Initialize(CApaSipComponentBase* pComponent);

    ISipEpCallCompletionCtrl& GetCallCompletionCtrl() { return m_callCompletions; }

private:
    static constexpr unsigned uTIMER_TOO_MANY_REGISTRATIONS = 0;
    static constexpr unsigned uTIMER_USERS = 1;

    ~CSipEpService() override = default;

    // Its start and stop.
    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void OnRelatedServiceStart(uint16_t uService) override;
    bool OnRelatedServiceStop(uint16_t uService) override;
    void WarnOfWeakSecurity();
    void WarnOfMissingNetworks();
    void Listen(bool bListen);

    SGatewayCollaborators GetGatewayCollaborators() override;
    void OnEngineStarted() override;
    void OnEngineStopping() override;
    void OnEngineStopped() override;
    void OnGatewayStarted(const CString& rstrGateway) override;
    void OnAllGatewaysStarted() override;
    void OnGatewayInService(const CString& rstrGateway) override;

    // Registrations and subscriptions.
    void RefreshRegistration(const CString& rstrGateway) override { UpdateRegistrations(rstrGateway, true); }
    void RefreshMwiSubscription(const CString& rstrGateway) override { UpdateMwiSubscriptions(rstrGateway, true); }
    void OnUsersChanged() override { UpdateUsersSoon(); }
    void EvNewWayOutA() override { UpdateUsersSoon(); } // For those who have not reached their server.
    void UpdateUsersSoon();
    void UpdateUsers();
    void UpdateRegistrations(const CString& rstrGateway, bool bRenewAll);
    void UpdateMwiSubscriptions(const CString& rstrGateway, bool bRenewAll);
    void EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool bForce) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    bool HasGateway(const CString& rstrGateway) override;
    CEComPtr<ISubscriptionListCtrl> GetSubscriptions(const CString& rstrGateway) override;

    // What follows from the status.
    void Announce(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments) override
    {
        Notify(rstMessage, arguments);
    }
    void OnReadiness(bool bAnyGatewayReady) override;
    void OnRegistrationFault(const CString& rstrEndpoint, bool bFault) override;

    // What changes around it.
    void NotifySipEngineConfigurationChanged(CSipEngine::EConfigurationItem eItem) override;
    void EvUnitUsableChanged(bool bUsable) override { GetGatewayProvision().UpdateUnitUsageState(bUsable); }
    void EvServiceClassDiffServChangedA(uint32_t uClass, uint8_t, bool bFromLldp) override
    {
        OnMarkingChanged(uClass, bFromLldp);
    }
    void EvServiceClassTrafficClassChangedA(uint32_t uClass, uint8_t, bool bFromLldp) override
    {
        OnMarkingChanged(uClass, bFromLldp);
    }
    void EvServiceClassUserPriorityChangedA(uint32_t uClass, uint32_t, bool bFromLldp) override
    {
        OnMarkingChanged(uClass, bFromLldp);
    }
    void EvDiagnosticTracesEnableChangedA(bool) override { UpdateSignalingLog(); }
    void EvDiagnosticTracesFilterChangedA(const CString&) override { UpdateSignalingLog(); }
    void EvCertificateChangedA(const CString&, ECertificateType) override { OnCertificatesChanged(); }
    void EvCertificateDeletedA(const CString&, ECertificateType) override { OnCertificatesChanged(); }
    void EvLinkUpA(uint32_t uLink, const CString&) override { OnLinkState(uLink, true); }
    void EvLinkDownA(uint32_t uLink, const CString&) override { OnLinkState(uLink, false); }
    void EvNetworkAddedA(uint32_t uLink, const CSocketAddr&, const CString& rstrNetwork) override
    {
        OnNetworkChanged(uLink, rstrNetwork);
    }
    void EvNetworkRemovedA(uint32_t uLink, const CSocketAddr&, const CString& rstrNetwork) override
    {
        OnNetworkChanged(uLink, rstrNetwork);
    }
    void EvTimeSynchronizationChangedA(uint32_t uDays, uint32_t uMilliseconds, bool bSynchronized) override;
    void EvDspStatsEnableChangedA(bool bWanted) override;
    void OnMarkingChanged(uint32_t uClass, bool bFromLldp);
    void RenewMarking();
    void UpdateSignalingLog();
    void OnCertificatesChanged();
    void OnLinkState(uint32_t uLink, bool bUp);
    void OnNetworkChanged(uint32_t uLink, const CString& rstrNetwork);
    void ApplyTime();

    CSipGatewayProvision& GetGatewayProvision() const { return m_pSipEpProvision->GetGatewayProvision(); }
    CSipEpStatus& GetStatus() const { return m_pSipEpProvision->GetStatus(); }
    CSipEngine* GetRunningEngine() const { return m_pRun ? m_pRun->GetRunningEngine() : nullptr; }
    bool IsTls() const { return (GetGatewayProvision().GetTransports() & eTLS) != 0; }
    // Null unless the gateway is started.
    template <typename TCtrl>
    CEComPtr<TCtrl> GetModule(const CString& rstrGateway) const;

    CApaSipComponentBase* m_pApaSipComponent = nullptr;
    CCallCompletionMonitor m_callCompletions{*this};

    // From the start to the stop.
    std::unique_ptr<CSipEpProvisionSupplier> m_pSipEpProvision;
    std::unique_ptr<CSipEpReports> m_pReports;
    std::unique_ptr<CSipEngineStateMachine> m_pRun;
    std::set<CString> m_setUnlockedEndpoints;       // Only those register and subscribe.
    std::map<CString, size_t> m_mapNbRegistrations; // What each gateway was given.
    bool m_bTimeSynchronized = false;
    bool m_bUnmarked = false; // The engine has started before "LQos".
};

} // namespace JxTech
