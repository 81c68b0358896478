#pragma once

#include "CallManager/CCallInterfaceId.h"
#include "SipBase/CServerChooser.h"
#include "SipBase/GatewayModules.h"
#include "SipBase/ISipEngineProvision.h"
#include "SipBase/ISipGatewayProvision.h"
#include "SipBase/SipObservers.h"

#include <memory>

namespace JxTech
{

class CCallTable;
class ICallInterface;
class ICapsProvision;
class IMwiCtrl;
class IPacketCtrl;
class IRtpCtrl;

// Whom the owner of a gateway lends it.
struct SGatewayCollaborators
{
    IRtpCtrl* m_pRtpCtrl = nullptr;
    IPacketCtrl* m_pPacketCtrl = nullptr;
    ICapsProvision* m_pCapsProv = nullptr;
    ISipGatewayProvision* m_pGwProv = nullptr;
    ISipEngineProvision* m_pSipEpProv = nullptr;
    IRegistrationObserver* m_pRegObserver = nullptr;
    ISipGatewayObserver* m_pSipGatewayObserver = nullptr;
    ISipCallObserver* m_pCallObserver = nullptr;
    IDialogSubscriptionObserver* m_pDialogSubscriptionObserver = nullptr;
    IBlindNotifyObserver* m_pBlindNotifyObserver = nullptr;
    IMwiSubscriptionObserver* m_pMwiSubscriptionObserver = nullptr;
};

// All that the contexts of one gateway know of the world: its settings, where it listens, and whom it works with.
//
// It owns none of them. On the core thread; each answer is that of the moment.
class CStorage
{
public:
    // Where the gateway is reached. It begins, and is while the socket is down, as here.
    struct SContact
    {
        CSocketAddr m_address;
        bool m_bPortConfigured = false;  // Else it is the usual one, which a Contact does not name.
        void* m_pLocalAddress = nullptr; // These two as the stack names them.
        void* m_pUdpSocket = nullptr;
    };

    // Once, before the first question.
    void InitializeStep1(const CCallInterfaceId& rId, ICallInterface* pCallInterface, CCallTable* pCallTable,
                         IMwiCtrl* pMwiCtrl, const SGatewayCollaborators& rstCollaborators);

    // The gateway writes these.
    SContact m_stContact;
    uint16_t m_uSecondContactPort = 0;          // With TLS that of the persistent connections, else the listening one.
    unsigned m_uEntityId = 0;                   // Ties its contexts to its sockets.
    ISipCxObserver* m_pSipCxObserver = nullptr; // Null once the connections are closed.
    const std::shared_ptr<CServerChooser> m_pServerChooser = std::make_shared<CServerChooser>();

    const CCallInterfaceId& GetCallInterfaceId() const { return m_id; }
    const CString& GetName() const { return m_strName; }
    unsigned GetTransports() const { return m_stConfig.m_uTransports; } // Bits: ESipTransport.
    bool IsTls() const { return (GetTransports() & eTLS) != 0; }
    bool IsUdp() const { return (GetTransports() & eUDP) != 0; }
    bool IsInternal() const { return m_stConfig.IsInternal(); }
    bool IsPortTaken() const { return m_stConfig.m_bPortTaken; }

    // Collaborators.
    ICallInterface* GetCallInterface() const { return m_pCallInterface; } // Leads to the call manager.
    CCallTable* GetCallTable() const { return m_pCallTable; }
    IMwiCtrl* GetMwiCtrl() const { return m_pMwiCtrl; }
    IRtpCtrl* GetRtpCtrl() const { return m_stWith.m_pRtpCtrl; }
    IPacketCtrl* GetPacketCtrl() const { return m_stWith.m_pPacketCtrl; }
    ICapsProvision* GetCapsProv() const { return m_stWith.m_pCapsProv; }
    ISipGatewayProvision& GetGwProv() const { return *m_stWith.m_pGwProv; }
    ISipEngineProvision& GetSipEpProv() const { return *m_stWith.m_pSipEpProv; }
    ISipGatewayObserver* GetSipGatewayObserver() const { return m_stWith.m_pSipGatewayObserver; }
    ISipCallObserver* GetCallObserver() const { return m_stWith.m_pCallObserver; }
    IDialogSubscriptionObserver* GetDialogSubscriptionObserver() const
    {
        return m_stWith.m_pDialogSubscriptionObserver;
    }
    IBlindNotifyObserver* GetBlindNotifyObserver() const { return m_stWith.m_pBlindNotifyObserver; }
    IMwiSubscriptionObserver* GetMwiSubscriptionObserver() const { return m_stWith.m_pMwiSubscriptionObserver; }
    void AddRegistrationObserver(IRegistrationObserver* pObserver);
    void RemoveRegistrationObserver(IRegistrationObserver* pObserver);
    std::vector<IRegistrationObserver*> GetRegObservers() const { return m_vecpRegistrationObservers; }

    // The unit and its addresses.
    unsigned GetNumberOfChannel() const { return GetSipEpProv().GetNumberOfChannel(); }
    CString GetDomainName() const { return GetGwProv().GetDomainName(); }
    CString GetHostName() const { return GetGwProv().GetHostName(); }
    const CString& GetSipDomainName() const { return m_stConfig.m_strDomain; }
    CString GetContactHost() const { return m_stContact.m_address.GetAddress(true); }
    uint16_t GetContactPort() const { return m_stContact.m_bPortConfigured ? m_stContact.m_address.GetPort() : 0; }
    // Whether the firewall lets its sender speak to the unit, or the unit turns to him by itself. A peer may have the
    // unit speak to somebody, by a transfer or with the BYE of his call: from then on the kernel takes his packets for
    // answers.
    bool IsLetIn(const CSipPacket& rReceived) const;
    // The same of whom a URI names. Servers of the settings are known by their names too. Of any other name no rule can
    // tell, and its owner may have it mean somebody else at any time: it is let in only where everybody is.
    bool IsLetIn(const CString& rstrHost) const;
    std::vector<CSocketAddr> GetMediaAddresses() const { return GetGwProv().GetMediaAddresses(GetName()); }
    // Whether a contact names the transport. A peer that is not told takes UDP.
    bool IsContactTransportEnable() const { return !IsUdp() || GetGwProv().IsContactTransportEnable(GetName()); }
    bool IsUseSymmetricUdpSourcePort() const { return Settings().m_bUseSymmetricUdpSourcePort; }

    // Registration.
    const CFqdn& GetRegistrarHost() const { return m_stConfig.m_registrar; }
    bool IsRegistrationTransportEnable() const
    {
        return !IsUdp() || GetGwProv().IsRegistrationTransportEnable(GetName());
    }
    CString GetRegistrationQValue(ESipTransport eTransport) const;
    unsigned GetReRegistrationTimeS() const { return m_stConfig.m_uRegistrationRefreshTime; }
    unsigned GetDefaultRegistrationExpiresS() const { return m_stConfig.m_uRegistrationExpiration; }
    unsigned GetProposedRegistrationExpiresS() const { return m_stConfig.m_uRegistrationProposedExpiration; }
    CString GetRegisterHomeDomainOverride() const { return Settings().m_strRegisterHomeDomainOverride; }
    // The friendly name comes as a display name, in its quotes.
    ISipGatewayProvision::SRegistrationUser GetRegistrationUser(const CString& rstrId) const;
    std::vector<CString> GetRegistrationUsers() const { return GetGwProv().GetRegistrationUsers(GetName()); }
    std::vector<CString> GetUnitRegistrations() const { return GetGwProv().GetUnitRegistrations(GetName()); }
    CString GetUserAgentDomain(unsigned uLineId) const { return GetGwProv().GetUserAgentDomain(uLineId); }
    bool IsUnregisteredUsable() const { return m_stConfig.m_bUnregisteredBehavior; }
    unsigned GetRegistrationDelayValueS() const { return GetSipEpProv().GetRegistrationDelayValueS(); }
    auto GetBehaviorOnInitialRegistrationReception() const
    {
        return Settings().m_eBehaviorOnInitialRegistrationReception;
    }
    unsigned GetRegistrationDelayOnInitialRegistrationReception() const
    {
        return Settings().m_uRegistrationDelayOnInitialRegistrationReception;
    }
    auto GetRegistrationContactMatching() const { return Settings().m_eRegistrationContactMatching; }
    std::optional<ISipGatewayProvision::SCredentials> AuthGetNextUserPass(
        const ISipGatewayProvision::SAuthEntityId& rstEntity, const CString& rstrRealm, const CString& rstrUserName,
        unsigned& ruCursor) const
    {
        return GetGwProv().AuthGetNextUserPass(GetName(), rstEntity, rstrRealm, rstrUserName, ruCursor);
    }

    // Proxies and routing.
    const CFqdn& GetHomeDomainProxyHost() const { return m_stConfig.m_homeDomainProxy; }
    const CFqdn& GetOutboundProxyHost() const { return m_stConfig.m_outboundProxy; }
    bool IsOutboundProxyEnable() const { return IsHostConfigured(m_stConfig.m_outboundProxy); }
    bool IsOutboundProxyLooseRouting() const
    {
        return m_stConfig.m_eOutboundProxyType == EOutboundProxyType::eLOOSE_ROUTER;
    }
    bool IsOutboundProxyNoRouteHeader() const
    {
        return m_stConfig.m_eOutboundProxyType == EOutboundProxyType::eNO_ROUTE_HEADER;
    }
    auto GetOutboundPriorityCallRoutingMethod() const { return m_stConfig.m_ePriorityCallRoutingMethod; }
    bool IsResolveRouteHeaderEnable() const { return Settings().m_bResolveRouteHeader; }
    bool IsLockDnsSrvRecordPerCallEnable() const { return m_bLockDnsSrvRecordPerCall; } // As at the start.
    bool IsForceDnsNaptrInTlsEnable() const { return Settings().m_bForceDnsNaptrInTls; }
    bool IsPenaltyBoxEnable() const { return Settings().m_bPenaltyBox; }
    unsigned GetTlsPersistentRetryIntervalMs() const { return GetGwProv().GetTlsPersistentRetryIntervalMs(); }

    // Session timer, in seconds, and provisional responses.
    bool GetSesTimerEnable() const { return Settings().m_bSesTimer; }
    unsigned GetMinSesTimer() const { return Settings().m_uMinSesTimerS; }
    unsigned GetMaxSesTimer() const { return Settings().m_uMaxSesTimerS; }
    auto GetSessionRefreshRequestMethod() const { return Settings().m_eSessionRefreshRequestMethod; }
    auto GetUacPrackSupport() const { return Settings().m_eUacPrackSupport; }
    auto GetUasPrackSupport() const { return Settings().m_eUasPrackSupport; }
    auto GetForkedProvisionalResponsesBehavior() const { return Settings().m_eForkedProvisionalResponsesBehavior; }
    auto GetLocalRingOnProvisionalResponse() const { return Settings().m_eLocalRingOnProvisionalResponse; }

    // Digits, hook flash, call waiting and machines.
    bool DtmfTransmittedViaDraftChoudhuri() const { return !Settings().m_bDtmfViaInfoDtmfRelay; }
    bool DtmfTransmittedViaCustomMethod() const { return Settings().m_bDtmfViaInfoDtmfRelay; }
    unsigned GetDtmfRelayInfoReqDuration() const { return Settings().m_uDtmfRelayInfoReqDurationMs; }
    bool IsUseReceivedDtmfPayloadEnable() const { return Settings().m_bUseReceivedDtmfPayload; }
    bool IsHookFlashRelayedViaProtocol(unsigned uLineId) const
    {
        return GetGwProv().IsHookFlashRelayedViaProtocol(uLineId);
    }
    bool IsHookFlashRelayedViaRtp(unsigned uLineId) const { return GetGwProv().IsHookFlashRelayedViaRtp(uLineId); }
    bool IsCallWaitingRelayInfoEnable(unsigned uLineId) const { return IsHookFlashRelayedViaProtocol(uLineId); }
    CString GetCallWaitingSipInfoPrivateNumberCriteria() const
    {
        return Settings().m_strCallWaitingSipInfoPrivateNumberCriteria;
    }
    unsigned GetMachineDetectionConfiguration(unsigned uLineId, unsigned uWanted) const
    {
        return GetGwProv().GetMachineDetectionConfiguration(uLineId, uWanted);
    }
    auto GetBehaviorOnMachineDetection() const { return Settings().m_eBehaviorOnMachineDetection; }

    // SDP. IPv6 knows no hold by the address, so there the direction is always said.
    uint16_t GetRejectCodeForUnsupportedSdpOffer() const
    {
        return GetSipEpProv().GetRejectCodeForUnsupportedSdpOffer();
    }
    bool IsSdpDirectionAttributeEnable() const { return IsContactIpV6() || Settings().m_bSdpDirectionAttribute; }
    bool IsSdpAutomaticDirectionAttributeEnable() const
    {
        return !IsContactIpV6() && Settings().m_bSdpAutomaticDirectionAttribute;
    }
    auto GetSdpDirectionAttributeLevel() const { return Settings().m_eSdpDirectionAttributeLevel; }
    auto GetOnHoldSdpConnectionAddress() const { return Settings().m_eOnHoldSdpConnectionAddress; }
    auto GetOnHoldSdpStreamDirection() const { return Settings().m_eOnHoldSdpStreamDirection; }
    auto GetOnHoldAnswerSdpStreamDirection() const { return Settings().m_eOnHoldAnswerSdpStreamDirection; }
    auto GetSdpOriginLineSessionIDAndVersionMaxLength() const { return Settings().m_eSdpOriginLineMaxLength; }
    bool IsOfferAnswerModelEnforced() const { return Settings().m_bOfferAnswerModelEnforced; }
    bool IsAllowLessMediaInResponse() const { return Settings().m_bAllowLessMediaInResponse; }
    bool IsAllowMediaReactivationInAnswerEnable() const { return Settings().m_bAllowMediaReactivationInAnswer; }
    bool IsAllowAudioAndImageNegotiationEnable() const { return Settings().m_bAllowAudioAndImageNegotiation; }
    bool IsAllowMultipleActiveMediaInAnswerEnable() const { return Settings().m_bAllowMultipleActiveMediaInAnswer; }
    bool IsSdpItuT38ParametersFormatUsed() const { return Settings().m_bSdpItuT38ParametersFormat; }
    auto GetSdpAnswerCodecNegotiation() const { return Settings().m_eSdpAnswerCodecNegotiation; }
    auto GetCodecVsBearerCapsPreferredCodecChoice() const
    {
        return Settings().m_eCodecVsBearerCapsPreferredCodecChoice;
    }
    bool IsListenForEarlyRtpEnable() const { return Settings().m_bListenForEarlyRtp; }
    bool GetEnableVoicePlayoutStat() const { return m_bVoicePlayoutStat; }
    void SetEnableVoicePlayoutStat(bool bEnable) { m_bVoicePlayoutStat = bEnable; }

    // The operator's tables. None: the caller's own rule holds.
    std::optional<unsigned> GetErrorMappingSipToCause(unsigned uSipCode) const
    {
        return GetGwProv().GetErrorMappingSipToCause(uSipCode);
    }
    std::optional<unsigned> GetErrorMappingCauseToSip(unsigned uCause) const
    {
        return GetGwProv().GetErrorMappingCauseToSip(uCause);
    }
    std::optional<EBehaviorOnT38InviteNotAccepted> GetBehaviorOnT38InviteNotAccepted(unsigned uSipCode) const
    {
        return GetGwProv().GetBehaviorOnT38InviteNotAccepted(uSipCode);
    }

    // Headers, bodies, URIs and services.
    auto GetUnsupportedContentTypeBehavior() const { return Settings().m_eUnsupportedContentTypeBehavior; }
    auto GetReasonHeaderSupport() const { return Settings().m_eReasonHeaderSupport; }
    bool IsRfc5806Supported() const { return m_stConfig.m_bDiversionHeader; }
    bool IsRequiredHeaderIgnored() const { return Settings().m_bRequiredHeaderIgnored; }
    bool IsAnswer200OkOnInfoWithoutContent() const { return Settings().m_bAnswer200OkOnInfoWithoutContent; }
    bool IsSiemensTransportHeaderEnabled() const { return Settings().m_bSiemensTransportHeader; }
    bool IsMapPlusToTonInternationalEnable() const { return Settings().m_bMapPlusToTonInternational; }
    auto GetDefaultUsernameValue() const { return Settings().m_eDefaultUsernameValue; }
    CString GetSipUriUserParamValue() const { return Settings().m_strSipUriUserParamValue; }
    const CString& GetConferenceServerUri() const { return m_stConfig.m_strConferenceServerUri; }
    const CFqdn& GetMwiNotifierHost() const { return m_stConfig.m_messagingHost; }
    bool IsTransferorTargetReleaseDelayEnable() const { return Settings().m_bTransferorTargetReleaseDelay; }
    bool IsWaitConfirmedDialogForBlindTransfer() const { return Settings().m_bWaitConfirmedDialogForBlindTransfer; }
    unsigned GetPendingBlindTransferTimeoutS() const { return Settings().m_uPendingBlindTransferTimeoutS; }
    bool IsEventHandlingCheckSyncSupported() const { return m_stConfig.m_bCheckSyncHandled; }
    bool IsEventHandlingRebootSupported() const { return m_stConfig.m_bRebootHandled; }

    // OPTIONS and keep-alive.
    bool IsIgnoreOptions() const { return Settings().m_bIgnoreOptions; }
    bool IsAlwaysAnswer200OkOnOptionsEnable() const { return Settings().m_bAlwaysAnswer200OkOnOptions; }
    auto GetKeepAliveMethod() const { return m_stConfig.m_eKeepAliveMethod; }
    unsigned GetKeepAliveIntervalS() const { return Settings().m_uKeepAliveIntervalS; }
    auto GetKeepAliveDestination() const { return m_stConfig.m_eKeepAliveDestination; }
    const CFqdn& GetKeepAliveAlternateDestination() const { return m_stConfig.m_keepAliveAlternateDestination; }

    // What no unit has: a NAT address, registration in steps, an identifier of the device, lists of RTP ports (the RTP
    // engine chooses them), keep-alive of media sockets.
    bool IsNatEnabled() const { return false; }
    bool IsUseMultiStepsRegistration() const { return false; }
    bool IsNortelGuidEnable() const { return false; }
    uint16_t AcquireRtpRessource(bool bSwitchList) const { return 0; }

private:
    SSipSettings Settings() const { return GetGwProv().GetSettings(); }
    bool IsContactIpV6() const { return m_stContact.m_address.GetAddressFamily() == CSocketAddr::eINET6; }

    CCallInterfaceId m_id;
    CString m_strName;
    ICallInterface* m_pCallInterface = nullptr;
    CCallTable* m_pCallTable = nullptr;
    IMwiCtrl* m_pMwiCtrl = nullptr;
    SGatewayCollaborators m_stWith;
    std::vector<IRegistrationObserver*> m_vecpRegistrationObservers;
    SGatewayConfig m_stConfig;
    bool m_bLockDnsSrvRecordPerCall = false;
    bool m_bVoicePlayoutStat = false;
};

} // namespace JxTech
