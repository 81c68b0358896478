#pragma once

#include "Config/SVornMsgInfo.h"
#include "SipBase/SipObservers.h"

#include <map>
#include <optional>
#include <set>

namespace JxTech
{

class CSipGatewayProvision;

// How the gateways, registrations, subscriptions and TLS connections fare, by what they have reported. From that
// follows whether SIP is ready, and which endpoints lack their registration.
//
// On the service's thread.
class CSipEpStatus
{
public:
    class IOwner
    {
    public:
        virtual void Announce(const SVornMsgInfo& rstMessage, CVornMsgArguments arguments) = 0;
        // These two also when nothing has changed.
        virtual void OnReadiness(bool bAnyGatewayReady) = 0;
        virtual void OnRegistrationFault(const CString& rstrEndpoint, bool bFault) = 0;

    protected:
        ~IOwner() = default;
    };

    using EListeningState = ISipGatewayObserver::EListeningState;
    using ETlsState = ISipGatewayObserver::ETlsPersistentConnectionState;
    using ETlsReason = ISipGatewayObserver::ETlsReason;

    enum EGwOperationalState
    {
        eGW_STARTING,
        eGW_SOCKET_ERROR,
        eGW_STOPPING,
        eGW_READY,
        eGW_WAITING_FOR_TIME,
        eGW_SERVER_UNREACHABLE,
        eGW_UNREGISTERED
    };
    enum class EPhase
    {
        eSTARTING,
        eSTARTED,
        eSTOPPING
    };

    // A registration or a subscription. The two go through the same states, here by the names of the first.
    struct SBinding
    {
        CString m_strUsername;
        CString m_strServer;
        IRegistrationObserver::ERegStatus m_eState;
    };
    using CBindings = std::map<std::pair<CString, CString>, SBinding>; // By gateway and identifier.

    struct STlsConnection
    {
        ETlsState m_eState = ETlsState::eDOWN;
        CSocketAddr m_remoteAddr;
        bool m_bConfigured = false; // Else it is a further address of a name, and its row goes with it.
    };

    CSipEpStatus(IOwner& rOwner, CSipGatewayProvision& rProvision, std::set<CString> setEndpoints);

    void SetPhase(const CString& rstrGateway, EPhase ePhase);
    void OnListeningState(const CString& rstrGateway, EListeningState eState);
    void OnLinkState(const CString& rstrGateway, bool bUp);
    void OnKeepAlive(const CString& rstrGateway, const CFqdn& rServer, bool bUpdateGatewayState, bool bUnreachable);
    void OnRegistration(const CString& rstrGateway, const CString& rstrId, IRegistrationObserver::ERegStatus eStatus,
                        const CFqdn& rRegistrar, const CString& rstrUser);
    void OnMwiSubscription(const CString& rstrGateway, const CString& rstrId,
                           IMwiSubscriptionObserver::ESubStatus eStatus, const CFqdn& rNotifier,
                           const CString& rstrUser);
    void OnTlsConnection(const CString& rstrGateway, unsigned uId, ETlsState eState, const CSocketAddr& rRemoteAddr,
                         ETlsReason eReason);

    // These tell the owner anew.
    void UpdateEpRegistrationFault() const;
    void UpdateUnitRegistrationFailures();
    void ReportReadiness() const;

    std::optional<EGwOperationalState> GetGwState(const CString& rstrGateway) const;
    const CBindings& GetRegistrations() const { return m_mapRegistrations; }
    const CBindings& GetMwiSubscriptions() const { return m_mapMwiSubscriptions; }
    const STlsConnection* FindTlsConnection(unsigned uId) const;
    const std::set<CString>& GetEndpoints() const { return m_setEndpoints; }

private:
    struct SGateway
    {
        EPhase m_ePhase = EPhase::eSTARTING;
        EListeningState m_eListeningState = EListeningState::eIDLE;
        bool m_bKeepAliveServerUnreachable = false;
        bool m_bUnitRegistrationFailure = false;
        bool m_bNetworkLinkUp = false;
        bool m_bCannotListen = false; // The operator has been told.
    };

    static EGwOperationalState GetOwnState(const SGateway& rst);
    void UpdateUnitRegistrationFailure(const CString& rstrGateway);
    void ReportRegistrationFault(const CString& rstrEndpoint) const;
    void AnnounceTlsFailure(const CString& rstrGateway, const CString& rstrHost, uint16_t uLocalPort,
                            ETlsReason eReason) const;

    IOwner& m_rOwner;
    CSipGatewayProvision& m_rProvision;
    const std::set<CString> m_setEndpoints;
    std::map<CString, SGateway> m_mapGateways;
    CBindings m_mapRegistrations;
    CBindings m_mapMwiSubscriptions;
    std::map<unsigned, STlsConnection> m_mapTlsConnections;
};

} // namespace JxTech
