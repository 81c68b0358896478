#pragma once

#include "Network/CFqdn.h"
#include "SipParser/CSipTransportTools.h"

namespace JxTech
{

// The enumerations list their values in the order of the configuration model's.

enum class EPrackSupport
{
    eUNSUPPORTED,
    eSUPPORTED,
    eREQUIRED
};
enum class ESessionRefreshRequestMethod
{
    eRE_INVITE,
    eUPDATE
};
enum class EForkedProvisionalResponsesBehavior
{
    eINTERPRET_FIRST,
    eINTERPRET_ALL
};
enum class ELocalRingOnProvisionalResponse
{
    eDISABLE,
    eWHEN_NO_ESTABLISHED_MEDIA_STREAM,
    eALWAYS
};
enum class EBehaviorOnInitialRegistrationReception
{
    eNO_REGISTRATION,
    eENDPOINT_REGISTRATION,
    eUNIT_REGISTRATION,
    eUNIT_AND_ENDPOINT_REGISTRATION
};
enum class ERegistrationContactMatching
{
    eSTRICT,
    eIGNORE_URI_PARAMS
};
enum class EBehaviorOnMachineDetection
{
    eRE_INVITE_ON_FAX_T38_ONLY,
    eRE_INVITE_ON_NO_NEGOTIATED_DATA_CODEC,
    eRE_INVITE_UNCONDITIONAL
};
enum class ESdpDirectionAttributeLevel
{
    eMEDIA_OR_SESSION_LEVEL,
    eMEDIA_AND_SESSION_LEVEL
};
enum class EOnHoldSdpConnectionAddress
{
    eHOLD_ADDRESS,
    eMEDIA_ADDRESS
};
enum class EOnHoldSdpStreamDirection
{
    eINACTIVE,
    eSENDONLY
};
enum class EOnHoldAnswerSdpStreamDirection
{
    eINACTIVE,
    eRECVONLY
};
enum class ESdpOriginLineMaxLength
{
    eMAX_32_BITS,
    eMAX_64_BITS
};
enum class ESdpAnswerCodecNegotiation
{
    eALL_COMMON_LOCAL_PRIORITY,
    eFIRST_COMMON_LOCAL_PRIORITY,
    eALL_COMMON_PEER_PRIORITY,
    eFIRST_COMMON_PEER_PRIORITY
};
enum class ECodecVsBearerCapsPreferredCodecChoice
{
    eFIRST_CODEC,
    ePRIORITIZE_CLEAR_CHANNEL
};
enum class EUnsupportedContentTypeBehavior
{
    eREJECT,
    eALLOW,
    eIGNORE
};
enum class EBehaviorOnT38InviteNotAccepted
{
    eDROP_CALL,
    eRE_INVITE_FOR_CLEAR_CHANNEL_ONLY,
    eRE_ESTABLISH_AUDIO,
    eUSE_PREVIOUS_MEDIA_NEGOTIATION
};
enum class EReasonHeaderSupport
{
    eNONE,
    eSEND_Q850,
    eRECEIVE_Q850,
    eSEND_RECEIVE_Q850
};
enum class EDefaultUsernameValue
{
    eANONYMOUS,
    eHOST
};
enum class EOutboundProxyType
{
    eLOOSE_ROUTER,
    eSTRICT_ROUTER,
    eNO_ROUTE_HEADER
};
enum class EOutboundPriorityCallRoutingMethod
{
    eNORMAL,
    eSKIP_OUTBOUND_PROXY
};
enum class EKeepAliveMethod
{
    eNONE,
    eSIP_OPTIONS,
    ePING
};
enum class EKeepAliveDestination
{
    eFIRST_SIP_DESTINATION,
    eALTERNATE_DESTINATION
};

// What is the same for every gateway, and may change at any moment. It begins as a fresh unit has it.
struct SSipSettings
{
    // Registration.
    CString m_strRegisterHomeDomainOverride;
    EBehaviorOnInitialRegistrationReception m_eBehaviorOnInitialRegistrationReception{};
    unsigned m_uRegistrationDelayOnInitialRegistrationReception = 0;
    ERegistrationContactMatching m_eRegistrationContactMatching{};

    // Routing.
    bool m_bUseSymmetricUdpSourcePort = true;
    bool m_bResolveRouteHeader = false;
    bool m_bLockDnsSrvRecordPerCall = false;
    bool m_bForceDnsNaptrInTls = false;
    bool m_bPenaltyBox = false;

    // Session timer and provisional responses.
    bool m_bSesTimer = true;
    unsigned m_uMinSesTimerS = 1800;
    unsigned m_uMaxSesTimerS = 3600;
    ESessionRefreshRequestMethod m_eSessionRefreshRequestMethod{};
    EPrackSupport m_eUacPrackSupport{};
    EPrackSupport m_eUasPrackSupport{};
    EForkedProvisionalResponsesBehavior m_eForkedProvisionalResponsesBehavior{};
    ELocalRingOnProvisionalResponse m_eLocalRingOnProvisionalResponse{};

    // Digits, call waiting and machines.
    bool m_bDtmfViaInfoDtmfRelay = false; // Else by the draft's INFO.
    unsigned m_uDtmfRelayInfoReqDurationMs = 100;
    bool m_bUseReceivedDtmfPayload = false;
    CString m_strCallWaitingSipInfoPrivateNumberCriteria;
    EBehaviorOnMachineDetection m_eBehaviorOnMachineDetection{};

    // SDP.
    bool m_bSdpDirectionAttribute = true;
    bool m_bSdpAutomaticDirectionAttribute = true;
    ESdpDirectionAttributeLevel m_eSdpDirectionAttributeLevel{};
    EOnHoldSdpConnectionAddress m_eOnHoldSdpConnectionAddress{};
    EOnHoldSdpStreamDirection m_eOnHoldSdpStreamDirection{};
    EOnHoldAnswerSdpStreamDirection m_eOnHoldAnswerSdpStreamDirection = EOnHoldAnswerSdpStreamDirection::eRECVONLY;
    ESdpOriginLineMaxLength m_eSdpOriginLineMaxLength = ESdpOriginLineMaxLength::eMAX_64_BITS;
    bool m_bOfferAnswerModelEnforced = true;
    bool m_bAllowLessMediaInResponse = false;
    bool m_bAllowMediaReactivationInAnswer = false;
    bool m_bAllowAudioAndImageNegotiation = false;
    bool m_bAllowMultipleActiveMediaInAnswer = true;
    bool m_bSdpItuT38ParametersFormat = false;
    ESdpAnswerCodecNegotiation m_eSdpAnswerCodecNegotiation{};
    ECodecVsBearerCapsPreferredCodecChoice m_eCodecVsBearerCapsPreferredCodecChoice{};
    bool m_bListenForEarlyRtp = false;

    // Headers, bodies and URIs.
    EUnsupportedContentTypeBehavior m_eUnsupportedContentTypeBehavior{};
    EReasonHeaderSupport m_eReasonHeaderSupport{};
    bool m_bRequiredHeaderIgnored = true;
    bool m_bAnswer200OkOnInfoWithoutContent = false;
    bool m_bSiemensTransportHeader = false;
    bool m_bMapPlusToTonInternational = true;
    EDefaultUsernameValue m_eDefaultUsernameValue{};
    CString m_strSipUriUserParamValue;

    // Transfers.
    bool m_bTransferorTargetReleaseDelay = false;
    bool m_bWaitConfirmedDialogForBlindTransfer = false;
    unsigned m_uPendingBlindTransferTimeoutS = 30;

    // OPTIONS and keep-alive.
    bool m_bIgnoreOptions = false; // As the operator wants it while no endpoint is usable.
    bool m_bAlwaysAnswer200OkOnOptions = false;
    unsigned m_uKeepAliveIntervalS = 30;
};

// What holds for one gateway until the service starts again: its own values, or else the unit's.
struct SGatewayConfig
{
    // It calls only itself, and what it says never leaves the unit.
    bool IsInternal() const { return m_strNetworkInterface == "Loop"; }
    uint16_t GetListeningPort() const
    {
        const bool bTls = (m_uTransports & eTLS) != 0;
        return OrDefaultSipPort(bTls ? m_uSecurePort : m_uPort, bTls);
    }

    CString m_strNetworkInterface;
    unsigned m_uTransports = 0; // Bits: ESipTransport. TLS excludes the others.
    uint16_t m_uPort = 0;       // 0: that of the transport.
    uint16_t m_uSecurePort = 0;
    bool m_bPortTaken = false; // By another gateway, which goes before.
    CString m_strDomain;

    CFqdn m_registrar;
    unsigned m_uRegistrationRefreshTime = 60; // These three in seconds.
    unsigned m_uRegistrationExpiration = 0;
    unsigned m_uRegistrationProposedExpiration = 0;
    bool m_bUnregisteredBehavior = false; // An endpoint that is not registered stays usable.
    bool m_bUnregisteredUserDisablesGateway = false;
    CString m_strUdpQValue;
    CString m_strTcpQValue;
    CString m_strTlsQValue;

    CFqdn m_homeDomainProxy;
    CFqdn m_outboundProxy;
    EOutboundProxyType m_eOutboundProxyType{};
    EOutboundPriorityCallRoutingMethod m_ePriorityCallRoutingMethod{};
    CFqdn m_messagingHost;
    CString m_strConferenceServerUri;

    bool m_bDiversionHeader = false;
    bool m_bRebootHandled = false;
    bool m_bCheckSyncHandled = false;

    EKeepAliveMethod m_eKeepAliveMethod{};
    EKeepAliveDestination m_eKeepAliveDestination{};
    CFqdn m_keepAliveAlternateDestination;
};

// The operator says that there is no server by an empty host, or by the any address.
inline bool IsHostConfigured(const CFqdn& rHost)
{
    return !rHost.IsEmpty() && rHost.GetHost() != "0.0.0.0";
}

} // namespace JxTech
