#pragma once

#include "Config/CVornConfigurable.h"
#include "SipBase/CStorage.h"

namespace JxTech
{

class CCallCompletionMonitor;
class CSipEpStatus;

// Hears the gateways on the threads of the stack and carries their news to the service's thread: into the status, to
// the operator, and to the services that have to act.
//
// It is deleted there, after the stack has ended.
class CSipEpReports final : private CCallOnThread,
                            private ISipGatewayObserver,
                            private IRegistrationObserver,
                            private IMwiSubscriptionObserver,
                            private IBlindNotifyObserver,
                            private IDialogSubscriptionObserver,
                            private ISipCallObserver
{
public:
    // Whose messages they are.
    struct SServices
    {
        const CVornConfigurable* m_pSipEp;
        const CVornConfigurable* m_pMipt; // These two may be null.
        const CVornConfigurable* m_pEpServ;
    };

    CSipEpReports(const SServices& rstServices, CSipEpStatus& rStatus, CCallCompletionMonitor& rCallCompletions);

    // With the observers, and nothing else yet.
    SGatewayCollaborators GetObservers();

private:
    void EvListeningStateChanged(const CCallInterfaceId& rGateway, EListeningState eState) override;
    void EvKeepAliveStatus(const CCallInterfaceId& rGateway, const CFqdn& rServer, bool bUpdateGatewayState,
                           bool bUnreachable) override;
    void EvTlsPersistentConnectionStatus(const CCallInterfaceId& rGateway, unsigned uId,
                                         ETlsPersistentConnectionState eState, const CFqdn& rRemoteHost,
                                         const CSocketAddr& rRemoteAddr, ETlsReason eReason) override;
    void EvTlsConnectionOcspStatus(const CString& rstrSubject, const CString& rstrSerialNumber,
                                   const CString& rstrResponderUrl, const CString& rstrRemoteHost,
                                   EOcspStatus eStatus) override;
    void EvEventHandlingReceived(const CCallInterfaceId& rGateway, bool bCheckSync) override;
    void EvKeepAliveDestinationEmpty(const CCallInterfaceId& rGateway) override;
    void EvKeepAliveDestinationWrongIpVersion(const CCallInterfaceId& rGateway, const CFqdn& rDestination) override;
    void EvRegistrationStatus(const CCallInterfaceId& rGateway, const CString& rstrId, ERegStatus eStatus,
                              const CFqdn& rRegistrar, const CString& rstrUser,
                              const CString& rstrDisplayName) override;
    void EvMwiSubscriptionStatus(const CCallInterfaceId& rGateway, const CString& rstrId, ESubStatus eStatus,
                                 const CFqdn& rNotifier, const CString& rstrUser,
                                 const CString& rstrDisplayName) override;
    void EvInvalidMwiNotify(bool bValid) override;
    void EvInvalidBlindNotify(bool bValid) override;
    void EvDialogSubscriptionState(const CCallInterfaceId& rGateway, uint32_t uSubscriptionId,
                                   EDialogState eState) override;
    void EvCallEvent(const CCallInterfaceId& rGateway, unsigned uCallId, unsigned uLineId, const CString& rstrFirst,
                     const CString& rstrSecond, ECallEvent eEvent) override;

    void NotifyOcspStatus(const CString& rstrSubject, const CString& rstrUrl, const CString& rstrHost,
                          EOcspStatus eStatus) const;
    void NotifyCallEvent(unsigned uCallId, unsigned uLineId, const CString& rstrFirst, const CString& rstrSecond,
                         ECallEvent eEvent) const;
    void RunConfiguredScripts() const;
    void Reboot() const;

    const SServices m_stServices;
    const CVornConfigurable& m_rService;
    CSipEpStatus& m_rStatus;
    CCallCompletionMonitor& m_rCallCompletions;
};

} // namespace JxTech
