#include "SipEp/CSipEpStatus.h"

#include "SipBase/SipText.h"
#include "SipEpProvision/CSipGatewayProvision.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

using ERegStatus = IRegistrationObserver::ERegStatus;
using enum IRegistrationObserver::ERegStatus;

static_assert(int{IMwiSubscriptionObserver::eMWISUB_SUBSCRIBED} == eREGSTATUS_REGISTERED &&
              int{IMwiSubscriptionObserver::eMWISUB_FAIL_INVALID_RESPONSE} == eREGSTATUS_INVALID_RESPONSE);

// What the operator hears of a binding. The other states pass in silence.
struct SBindingMessages
{
    ERegStatus m_eState;
    SVornMsgInfo m_stEndpoint;
    SVornMsgInfo m_stUser;
    SVornMsgInfo m_stSubscription;
};

constexpr SBindingMessages ms_stREFRESHED{eREGSTATUS_REGISTERED,
                                          {"EndpointRegisrationRefreshed", 120, eSEV_DEBUG},
                                          {"UserRegisrationRefreshed", 125, eSEV_DEBUG},
                                          {"EndpointMwiSubscriptionRefreshed", 360, eSEV_DEBUG}};
constexpr SBindingMessages ms_astBINDING_MESSAGES[] = {
    {eREGSTATUS_REGISTERED,
     {"EndpointRegistered", 90, eSEV_INFO},
     {"UserRegistered", 95, eSEV_INFO},
     {"EndpointSubscribed", 370, eSEV_INFO}},
    {eREGSTATUS_UNREACHABLE,
     {"EndpointRegisrationFailUnreachable", 20, eSEV_ERROR},
     {"UserRegisrationFailUnreachable", 25, eSEV_ERROR},
     {"EndpointMwiSubscriptionFailUnreachable", 400, eSEV_ERROR}},
    {eREGSTATUS_AUTH_FAILED,
     {"EndpointRegisrationFailAuthentication", 10, eSEV_ERROR},
     {"UserRegisrationFailAuthentication", 15, eSEV_ERROR},
     {"EndpointMwiSubscriptionFailAuthentication", 410, eSEV_ERROR}},
    {eREGSTATUS_CONFIG_ERROR,
     {"EndpointRegisrationFailBadConfig", 30, eSEV_ERROR},
     {"UserRegisrationFailBadConfig", 35, eSEV_ERROR},
     {"EndpointMwiSubscriptionFailBadConfig", 390, eSEV_ERROR}},
    {eREGSTATUS_INVALID_RESPONSE,
     {"EndpointRegisrationFailInvalidResponse", 220, eSEV_ERROR},
     {"UserRegisrationFailInvalidResponse", 230, eSEV_ERROR},
     {"EndpointMwiSubscriptionFailInvalidResponse", 380, eSEV_ERROR}},
};

constexpr SVornMsgInfo ms_stCANNOT_LISTEN{"GatewayCannotListen", 336, eSEV_ERROR};
constexpr SVornMsgInfo ms_stSERVER_REACHABLE{"SipKeepAliveServerReachable", 310, eSEV_INFO};
constexpr SVornMsgInfo ms_stSERVER_UNREACHABLE{"SipKeepAliveServerUnreachable", 320, eSEV_ERROR};

// By the state of the connection.
constexpr SVornMsgInfo ms_astTLS_STATES[] = {
    {"TlsConnectionTerminated", 307, eSEV_INFO},
    {"TlsConnectionGracefulTermination", 305, eSEV_INFO},
    {"TlsConnectionEstablished", 302, eSEV_INFO},
    {"TlsConnectionReady", 303, eSEV_INFO},
};
constexpr SVornMsgInfo ms_stTLS_REFUSED{"TlsConnectionRefused", 250, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_NOT_TRUSTED{"TlsCertificateNotTrusted", 260, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_EXPIRED{"TlsCertificateExpired", 261, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_NOT_YET_VALID{"TlsCertificateNotYetValid", 262, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_FOR_ANOTHER_NAME{"TlsCertificateForAnotherName", 263, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_HOST_CERTIFICATE_REFUSED{"TlsHostCertificateRefused", 264, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_PORT_IN_USE{"TlsPortAlreadyInUse", 270, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_SOCKET_ERROR{"TlsSocketError", 290, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTLS_UNSPECIFIED{"TlsConnectionUnspecifiedError", 300, eSEV_ERROR};

bool IsRegistered(ERegStatus eState)
{
    return eState == eREGSTATUS_REGISTERED || eState == eREGSTATUS_REFRESHING;
}

// Keeps a report. Answers the former state of a binding that was there and still is.
std::optional<ERegStatus> Record(CSipEpStatus::CBindings& rmap, const std::pair<CString, CString>& rKey,
                                 const CSipEpStatus::SBinding& rstReport)
{
    if (rstReport.m_eState == eREGSTATUS_CREATED)
    {
        rmap.try_emplace(
            rKey, CSipEpStatus::SBinding{rstReport.m_strUsername, rstReport.m_strServer, eREGSTATUS_UNREGISTERED});
    }
    else if (rstReport.m_eState == eREGSTATUS_DELETED)
    {
        rmap.erase(rKey);
    }
    else if (const auto it = rmap.find(rKey); it != rmap.end())
    {
        return std::exchange(it->second, rstReport).m_eState;
    }
    return std::nullopt;
}

const SBindingMessages* FindMessages(ERegStatus eFormer, ERegStatus eState)
{
    if (eFormer == eREGSTATUS_REFRESHING && eState == eREGSTATUS_REGISTERED)
    {
        return &ms_stREFRESHED;
    }
    const auto it = std::ranges::find(ms_astBINDING_MESSAGES, eState, &SBindingMessages::m_eState);
    return it != std::end(ms_astBINDING_MESSAGES) ? it : nullptr;
}

} // namespace

// A gateway that has something to prove is of no use until it has.
CSipEpStatus::CSipEpStatus(IOwner& rOwner, CSipGatewayProvision& rProvision, std::set<CString> setEndpoints)
    : m_rOwner(rOwner), m_rProvision(rProvision), m_setEndpoints(std::move(setEndpoints))
{
    for (const CString& rstrName : rProvision.GetGatewayNames())
    {
        const SGatewayConfig stConfig = rProvision.GetGatewayConfig(rstrName);
        SGateway& rst = m_mapGateways[rstrName];
        rst.m_bKeepAliveServerUnreachable = stConfig.m_eKeepAliveMethod != EKeepAliveMethod::eNONE;
        rst.m_bUnitRegistrationFailure =
            stConfig.m_bUnregisteredUserDisablesGateway && !rProvision.GetUnitRegistrations(rstrName).empty();
    }
    for (const unsigned uId : rProvision.GetAllTlsPersistentConnections())
    {
        m_mapTlsConnections[uId].m_bConfigured = true;
    }
}

// Gateways

void CSipEpStatus::SetPhase(const CString& rstrGateway, EPhase ePhase)
{
    SGateway& rst = m_mapGateways.at(rstrGateway);
    rst.m_ePhase = ePhase;
    if (ePhase == EPhase::eSTARTING)
    {
        rst.m_eListeningState = EListeningState::eIDLE;
    }
}

void CSipEpStatus::OnListeningState(const CString& rstrGateway, EListeningState eState)
{
    SGateway& rst = m_mapGateways.at(rstrGateway);
    const bool bChanged = std::exchange(rst.m_eListeningState, eState) != eState;
    if (eState == EListeningState::eSOCKET_ERR && !std::exchange(rst.m_bCannotListen, true))
    {
        m_rOwner.Announce(ms_stCANNOT_LISTEN,
                          {rstrGateway, m_rProvision.GetGatewayConfig(rstrGateway).GetListeningPort()});
    }
    else if (eState == EListeningState::eOPEN)
    {
        rst.m_bCannotListen = false;
    }
    UpdateEpRegistrationFault();
    if (bChanged)
    {
        ReportReadiness();
    }
}

void CSipEpStatus::OnLinkState(const CString& rstrGateway, bool bUp)
{
    m_mapGateways.at(rstrGateway).m_bNetworkLinkUp = bUp;
    UpdateEpRegistrationFault();
    ReportReadiness();
}

void CSipEpStatus::OnKeepAlive(const CString& rstrGateway, const CFqdn& rServer, bool bUpdateGatewayState,
                               bool bUnreachable)
{
    SGateway& rst = m_mapGateways.at(rstrGateway);
    // Without a method nobody has asked the server. A gateway that stops only takes back what it said against it.
    if (m_rProvision.GetGatewayConfig(rstrGateway).m_eKeepAliveMethod != EKeepAliveMethod::eNONE &&
        rst.m_ePhase != EPhase::eSTOPPING)
    {
        m_rOwner.Announce(bUnreachable ? ms_stSERVER_UNREACHABLE : ms_stSERVER_REACHABLE,
                          {ConvertToDisplay(rServer), rstrGateway});
    }
    if (bUpdateGatewayState)
    {
        rst.m_bKeepAliveServerUnreachable = bUnreachable;
        ReportReadiness();
    }
}

void CSipEpStatus::ReportReadiness() const
{
    m_rOwner.OnReadiness(std::ranges::any_of(m_mapGateways | std::views::values, [](const SGateway& rst) {
        return rst.m_eListeningState == EListeningState::eOPEN && rst.m_bNetworkLinkUp &&
               !rst.m_bKeepAliveServerUnreachable && !rst.m_bUnitRegistrationFailure;
    }));
}

std::optional<CSipEpStatus::EGwOperationalState> CSipEpStatus::GetGwState(const CString& rstrGateway) const
{
    const auto it = m_mapGateways.find(rstrGateway);
    if (it == m_mapGateways.end())
    {
        return std::nullopt;
    }
    const EGwOperationalState eOwnState = GetOwnState(it->second);
    if (eOwnState != eGW_READY)
    {
        return eOwnState; // Then it is not the server's fault.
    }
    return it->second.m_bKeepAliveServerUnreachable ? eGW_SERVER_UNREACHABLE
           : it->second.m_bUnitRegistrationFailure  ? eGW_UNREGISTERED
                                                    : eGW_READY;
}

CSipEpStatus::EGwOperationalState CSipEpStatus::GetOwnState(const SGateway& rst)
{
    const EGwOperationalState eOtherwise = rst.m_ePhase == EPhase::eSTOPPING ? eGW_STOPPING : eGW_STARTING;
    switch (rst.m_eListeningState)
    {
    case EListeningState::eOPEN:
        return rst.m_ePhase == EPhase::eSTARTED && rst.m_bNetworkLinkUp ? eGW_READY : eOtherwise;
    case EListeningState::eWAITING_FOR_TIME:
        return eGW_WAITING_FOR_TIME;
    case EListeningState::eSOCKET_ERR:
        return eGW_SOCKET_ERROR;
    case EListeningState::eCLOSING_UDP:
    case EListeningState::eCLOSING_TCP:
    case EListeningState::eSTOPPED:
        return eGW_STOPPING;
    default:
        return eOtherwise;
    }
}

// Registrations and subscriptions

void CSipEpStatus::OnRegistration(const CString& rstrGateway, const CString& rstrId, ERegStatus eStatus,
                                  const CFqdn& rRegistrar, const CString& rstrUser)
{
    const bool bEndpoint = m_setEndpoints.contains(rstrId);
    const std::optional<ERegStatus> former =
        Record(m_mapRegistrations, {rstrGateway, rstrId}, {rstrUser, ConvertToDisplay(rRegistrar), eStatus});
    if (const SBindingMessages* const pstMessages = former ? FindMessages(*former, eStatus) : nullptr)
    {
        constexpr std::string_view PREFIX = ISipGatewayProvision::ms_szUNIT_PREFIX;
        m_rOwner.Announce(bEndpoint ? pstMessages->m_stEndpoint : pstMessages->m_stUser,
                          {rstrId.View().substr(rstrId.View().starts_with(PREFIX) ? PREFIX.size() : 0)});
    }

    const bool bCameOrWent = eStatus == eREGSTATUS_CREATED || eStatus == eREGSTATUS_DELETED;
    const bool bTurned = former && IsRegistered(*former) != IsRegistered(eStatus);
    if (bTurned && bEndpoint)
    {
        ReportRegistrationFault(rstrId);
    }
    else if (bTurned || bCameOrWent)
    {
        UpdateUnitRegistrationFailure(rstrGateway);
        ReportReadiness();
    }
}

void CSipEpStatus::OnMwiSubscription(const CString& rstrGateway, const CString& rstrId,
                                     IMwiSubscriptionObserver::ESubStatus eStatus, const CFqdn& rNotifier,
                                     const CString& rstrUser)
{
    CString strNotifier;
    strNotifier.Format(0, "%s:%d", rNotifier.GetHost().CStr(), rNotifier.GetPort());
    const auto eState = static_cast<ERegStatus>(eStatus);
    const std::optional<ERegStatus> former =
        Record(m_mapMwiSubscriptions, {rstrGateway, rstrId}, {rstrUser, strNotifier, eState});
    if (const SBindingMessages* const pstMessages = former ? FindMessages(*former, eState) : nullptr)
    {
        m_rOwner.Announce(pstMessages->m_stSubscription, {rstrId});
    }
}

// It has users of the unit, and none of them is registered.
void CSipEpStatus::UpdateUnitRegistrationFailure(const CString& rstrGateway)
{
    if (!m_rProvision.GetGatewayConfig(rstrGateway).m_bUnregisteredUserDisablesGateway)
    {
        return;
    }
    bool bAny = false;
    bool bRegistered = false;
    for (const auto& [rKey, rstBinding] : m_mapRegistrations)
    {
        if (rKey.first == rstrGateway && !m_setEndpoints.contains(rKey.second))
        {
            bAny = true;
            bRegistered = bRegistered || IsRegistered(rstBinding.m_eState);
        }
    }
    m_mapGateways.at(rstrGateway).m_bUnitRegistrationFailure = bAny && !bRegistered;
}

void CSipEpStatus::UpdateUnitRegistrationFailures()
{
    for (const CString& rstrGateway : m_mapGateways | std::views::keys)
    {
        UpdateUnitRegistrationFailure(rstrGateway);
    }
    ReportReadiness();
}

void CSipEpStatus::UpdateEpRegistrationFault() const
{
    for (const CString& rstrEndpoint : m_setEndpoints)
    {
        ReportRegistrationFault(rstrEndpoint);
    }
}

// Every gateway wants it registered, and it is on none.
void CSipEpStatus::ReportRegistrationFault(const CString& rstrEndpoint) const
{
    const auto isMissedOn = [&](const CString& rstrGateway) {
        const auto it = m_mapRegistrations.find({rstrGateway, rstrEndpoint});
        return (it == m_mapRegistrations.end() || !IsRegistered(it->second.m_eState)) &&
               m_rProvision.IsEndpointRegistrationEnable(rstrGateway, rstrEndpoint);
    };
    m_rOwner.OnRegistrationFault(rstrEndpoint, !m_mapGateways.empty() &&
                                                   std::ranges::all_of(m_mapGateways | std::views::keys, isMissedOn));
}

// TLS connections

void CSipEpStatus::OnTlsConnection(const CString& rstrGateway, unsigned uId, ETlsState eState,
                                   const CSocketAddr& rRemoteAddr, ETlsReason eReason)
{
    STlsConnection& rst = m_mapTlsConnections[uId];
    rst.m_eState = eState;
    rst.m_remoteAddr = rRemoteAddr;

    const auto stPlanned =
        m_rProvision.GetTlsPersistentConnection(uId).value_or(ISipGatewayProvision::STlsPersistentConnectionInfo());
    const CString strHost = ConvertToDisplay(stPlanned.m_peer);
    if (eState == ETlsState::eDOWN && eReason != ETlsReason::eNO_ERROR)
    {
        AnnounceTlsFailure(rstrGateway, strHost, stPlanned.m_uLocalPort, eReason);
        return;
    }
    m_rOwner.Announce(ms_astTLS_STATES[static_cast<int>(eState)], {strHost, rstrGateway});
    if (eState == ETlsState::eDOWN && !rst.m_bConfigured &&
        m_rProvision.RemoveTlsPersistentConnection(rstrGateway, uId))
    {
        m_mapTlsConnections.erase(uId);
    }
}

void CSipEpStatus::AnnounceTlsFailure(const CString& rstrGateway, const CString& rstrHost, uint16_t uLocalPort,
                                      ETlsReason eReason) const
{
    switch (eReason)
    {
    case ETlsReason::eREFUSED:
        return m_rProvision.IsTlsListeningPort(uLocalPort) ? m_rOwner.Announce(ms_stTLS_PORT_IN_USE, {uLocalPort})
                                                           : m_rOwner.Announce(ms_stTLS_REFUSED, {rstrHost});
    case ETlsReason::eNOT_TRUSTED:
        return m_rOwner.Announce(ms_stTLS_NOT_TRUSTED, {rstrHost});
    case ETlsReason::eEXPIRED:
        return m_rOwner.Announce(ms_stTLS_EXPIRED, {rstrHost});
    case ETlsReason::eNOT_YET_VALID:
        return m_rOwner.Announce(ms_stTLS_NOT_YET_VALID, {rstrHost});
    case ETlsReason::eFOR_ANOTHER_NAME:
        return m_rOwner.Announce(ms_stTLS_FOR_ANOTHER_NAME, {rstrHost});
    case ETlsReason::eHOST_CERTIFICATE_REFUSED:
        return m_rOwner.Announce(ms_stTLS_HOST_CERTIFICATE_REFUSED, {rstrHost});
    case ETlsReason::eSOCKET_ERROR:
    {
        const CSocketAddr local = m_rProvision.GetLocalAddress(rstrGateway, true);
        return m_rOwner.Announce(ms_stTLS_SOCKET_ERROR,
                                 {rstrHost, local.GetAddress(true), local.GetPort(),
                                  m_rProvision.GetGatewayConfig(rstrGateway).m_strNetworkInterface});
    }
    default:
        return m_rOwner.Announce(ms_stTLS_UNSPECIFIED, {rstrHost});
    }
}

const CSipEpStatus::STlsConnection* CSipEpStatus::FindTlsConnection(unsigned uId) const
{
    const auto it = m_mapTlsConnections.find(uId);
    return it != m_mapTlsConnections.end() ? &it->second : nullptr;
}

} // namespace JxTech
