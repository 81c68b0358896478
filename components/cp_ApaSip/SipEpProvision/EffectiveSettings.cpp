#include "SipEpProvision/EffectiveSettings.h"

#include "SipBase/SipText.h"
#include "SipEpProvision/CSipEpObjects.h"

namespace JxTech
{

using namespace MixObject;
using namespace SipEpRows;

namespace
{

constexpr unsigned uFIRST_PRACK_SYMBOL = 200;

// The gateway's row when it is to replace the unit's values, else null.
template <typename TTable>
auto* FindOverride(const TTable& rTable, const CString& rstrGateway)
{
    auto* const pRow = FindRow(rTable, rstrGateway);
    return pRow != nullptr && pRow->m_EnableConfig.Get() != 0 ? pRow : nullptr;
}

void ReadTransports(const CSipEpObjects& rObjects, const CString& rstrGateway, SGatewayConfig& rst)
{
    if (const auto* const pRow = FindRow(rObjects.m_transports, rstrGateway); JX_ASSERT(pRow != nullptr))
    {
        // No authority gives a certificate for 127.0.0.1.
        rst.m_uTransports = pRow->m_TlsEnable.Get() != 0
                                ? unsigned{rst.IsInternal() ? eUDP : eTLS}
                                : pRow->m_UdpEnable.Get() * eUDP | pRow->m_TcpEnable.Get() * eTCP;
        rst.m_strUdpQValue = pRow->m_UdpQValue.Get();
        rst.m_strTcpQValue = pRow->m_TcpQValue.Get();
        rst.m_strTlsQValue = pRow->m_TlsQValue.Get();
    }
}

void ReadRegistration(const CSipEpObjects& r, const CString& rstrGateway, SGatewayConfig& rst)
{
    const auto* const pOwn = FindOverride(r.m_registrations, rstrGateway);
    rst.m_registrar = ToHost(pOwn ? pOwn->m_ServerHost.Get() : r.GetText(SipEpDefaultStaticRegistrarServerHost));
    rst.m_uRegistrationRefreshTime =
        pOwn ? pOwn->m_RefreshTime.Get() : r.GetNumber(SipEpDefaultRegistrationRefreshTime);
    rst.m_uRegistrationExpiration =
        pOwn ? pOwn->m_ExpirationValue.Get() : r.GetNumber(SipEpDefaultRegistrationExpirationValue);
    rst.m_uRegistrationProposedExpiration =
        pOwn ? pOwn->m_ProposedExpirationValue.Get() : r.GetNumber(SipEpDefaultRegistrationProposedExpirationValue);
    rst.m_bUnregisteredBehavior =
        pOwn ? pOwn->m_UnregisteredBehavior.Get() != 0 : r.IsOn(SipEpDefaultRegistrationUnregisteredBehavior);
    rst.m_bUnregisteredUserDisablesGateway =
        r.GetNumber(SipEpDefaultUserRegistrationUnregisteredBehavior) ==
        CMixOwnerScalar_SipEp_DefaultUserRegistrationUnregisteredBehavior::eDisableGateway;
}

void ReadServers(const CSipEpObjects& r, const CString& rstrGateway, SGatewayConfig& rst)
{
    const auto* const pProxy = FindOverride(r.m_proxies, rstrGateway);
    rst.m_homeDomainProxy =
        ToHost(pProxy ? pProxy->m_HomeDomainHost.Get() : r.GetText(SipEpDefaultStaticProxyHomeDomainHost));
    rst.m_outboundProxy =
        ToHost(pProxy ? pProxy->m_OutboundHost.Get() : r.GetText(SipEpDefaultStaticProxyOutboundHost));
    rst.m_eOutboundProxyType = CSipEpObjects::ToEnum<EOutboundProxyType>(
        pProxy ? pProxy->m_OutboundType.Get() : r.GetNumber(SipEpDefaultProxyOutboundType));
    rst.m_ePriorityCallRoutingMethod =
        r.GetSymbol<EOutboundPriorityCallRoutingMethod>(SipEpDefaultOutboundPriorityCallRouting);

    const auto* const pMwi = FindOverride(r.m_mwi, rstrGateway);
    rst.m_messagingHost = ToHost(pMwi ? pMwi->m_MessagingHost.Get() : r.GetText(SipEpDefaultStaticMessagingHost));
    const auto* const pConference = FindOverride(r.m_conferences, rstrGateway);
    rst.m_strConferenceServerUri =
        pConference ? pConference->m_ServerUri.Get() : r.GetText(SipEpDefaultStaticConferenceServerUri);

    rst.m_eKeepAliveMethod = r.GetSymbol<EKeepAliveMethod>(SipEpSipKeepAliveMethod);
    rst.m_eKeepAliveDestination = r.GetSymbol<EKeepAliveDestination>(SipEpSipKeepAliveDestination);
    if (const auto* const pRow = FindRow(r.m_keepAliveDestinations, rstrGateway); JX_ASSERT(pRow != nullptr))
    {
        rst.m_keepAliveAlternateDestination = ToHost(pRow->m_AlternateDestination.Get());
    }
}

// By their texts, as the operator has written them.
bool IsSameTlsDestination(const CFqdn& rA, const CFqdn& rB)
{
    return rA.GetHost() == rB.GetHost() && OrDefaultSipPort(rA.GetPort(), true) == OrDefaultSipPort(rB.GetPort(), true);
}

} // namespace

SSipSettings ReadSipSettings(const CSipEpObjects& r, bool bUnitUsable)
{
    return {
        .m_strRegisterHomeDomainOverride = r.GetText(SipEpInteropRegisterHomeDomainOverride),
        .m_eBehaviorOnInitialRegistrationReception =
            r.GetSymbol<EBehaviorOnInitialRegistrationReception>(SipEpBehaviorOnInitialRegistrationReception),
        .m_uRegistrationDelayOnInitialRegistrationReception =
            r.GetNumber(SipEpRegistrationDelayOnInitialRegistrationReception),
        .m_eRegistrationContactMatching =
            r.GetSymbol<ERegistrationContactMatching>(SipEpInteropRegistrationContactMatching),

        .m_bUseSymmetricUdpSourcePort = r.IsOn(SipEpInteropSymmetricUdpSourcePortEnable),
        .m_bResolveRouteHeader = r.IsOn(SipEpInteropResolveRouteHeaderEnable),
        .m_bLockDnsSrvRecordPerCall = r.IsOn(SipEpInteropLockDnsSrvRecordPerCallEnable),
        .m_bForceDnsNaptrInTls = r.IsOn(SipEpInteropForceDnsNaptrInTls),
        .m_bPenaltyBox = r.IsOn(SipEpPenaltyBoxEnable),

        .m_bSesTimer = r.IsOn(SipEpDefaultSessionTimerEnable),
        .m_uMinSesTimerS = r.GetNumber(SipEpDefaultSessionTimerMinimumExpirationDelay),
        .m_uMaxSesTimerS = r.GetNumber(SipEpDefaultSessionTimerMaximumExpirationDelay),
        .m_eSessionRefreshRequestMethod = r.GetSymbol<ESessionRefreshRequestMethod>(SipEpSessionRefreshRequestMethod),
        .m_eUacPrackSupport = r.GetSymbol<EPrackSupport>(SipEpUacPrackSupport, uFIRST_PRACK_SYMBOL),
        .m_eUasPrackSupport = r.GetSymbol<EPrackSupport>(SipEpUasPrackSupport, uFIRST_PRACK_SYMBOL),
        .m_eForkedProvisionalResponsesBehavior =
            r.GetSymbol<EForkedProvisionalResponsesBehavior>(SipEpInteropForkedProvisionalResponsesBehavior),
        .m_eLocalRingOnProvisionalResponse =
            static_cast<ELocalRingOnProvisionalResponse>(r.GetNumber(SipEpInteropLocalRingOnProvisionalResponse)),

        .m_bDtmfViaInfoDtmfRelay = r.GetNumber(SipEpInteropDtmfTransportMethod) ==
                                   CMixOwnerScalar_SipEp_InteropDtmfTransportMethod::eInfoDtmfRelay,
        .m_uDtmfRelayInfoReqDurationMs = r.GetNumber(SipEpInteropDtmfTransportDuration),
        .m_bUseReceivedDtmfPayload = r.IsOn(SipEpInteropUseDtmfPayloadTypeFoundInAnswer),
        .m_strCallWaitingSipInfoPrivateNumberCriteria = r.GetText(SipEpInteropCallWaitingSipInfoPrivateNumberCriteria),
        .m_eBehaviorOnMachineDetection =
            r.GetSymbol<EBehaviorOnMachineDetection>(SipEpInteropBehaviorOnMachineDetection),

        .m_bSdpDirectionAttribute = r.IsOn(SipEpInteropSdpDirectionAttributeEnable),
        .m_bSdpAutomaticDirectionAttribute = r.IsOn(SipEpInteropSdpDetectPeerDirectionAttributeSupportEnable),
        .m_eSdpDirectionAttributeLevel =
            r.GetSymbol<ESdpDirectionAttributeLevel>(SipEpInteropSdpDirectionAttributeLevel),
        .m_eOnHoldSdpConnectionAddress =
            r.GetSymbol<EOnHoldSdpConnectionAddress>(SipEpInteropOnHoldSdpConnectionAddress),
        .m_eOnHoldSdpStreamDirection = r.GetSymbol<EOnHoldSdpStreamDirection>(SipEpInteropOnHoldSdpStreamDirection),
        .m_eOnHoldAnswerSdpStreamDirection =
            r.GetSymbol<EOnHoldAnswerSdpStreamDirection>(SipEpInteropOnHoldAnswerSdpStreamDirection),
        .m_eSdpOriginLineMaxLength =
            r.GetSymbol<ESdpOriginLineMaxLength>(SipEpInteropSdpOriginLineSessionIdAndVersionMaxLength),
        .m_bOfferAnswerModelEnforced = r.IsOn(SipEpInteropEnforceOfferAnswerModel),
        .m_bAllowLessMediaInResponse = r.IsOn(SipEpInteropAllowLessMediaInResponse),
        .m_bAllowMediaReactivationInAnswer = r.IsOn(SipEpInteropAllowMediaReactivationInAnswer),
        .m_bAllowAudioAndImageNegotiation = r.IsOn(SipEpInteropAllowAudioAndImageNegotiation),
        .m_bAllowMultipleActiveMediaInAnswer = r.IsOn(SipEpInteropAllowMultipleActiveMediaInAnswer),
        .m_bSdpItuT38ParametersFormat = r.GetNumber(SipEpInteropSdpT38ParametersEncoding) ==
                                        CMixOwnerScalar_SipEp_InteropSdpT38ParametersEncoding::eItuT38AnnexD,
        .m_eSdpAnswerCodecNegotiation = r.GetSymbol<ESdpAnswerCodecNegotiation>(SipEpAnswerCodecNegotiation),
        .m_eCodecVsBearerCapsPreferredCodecChoice = r.GetSymbol<ECodecVsBearerCapsPreferredCodecChoice>(
            SipEpInteropCodecVsBearerCapabilitiesMappingPreferredCodecChoice),
        .m_bListenForEarlyRtp = r.IsOn(SipEpInteropListenForEarlyRtpEnable),

        .m_eUnsupportedContentTypeBehavior =
            r.GetSymbol<EUnsupportedContentTypeBehavior>(SipEpInteropUnsupportedContentType),
        .m_eReasonHeaderSupport = r.GetSymbol<EReasonHeaderSupport>(SipEpReasonHeaderSupport),
        .m_bRequiredHeaderIgnored = r.IsOn(SipEpInteropIgnoreRequireHeaderEnable),
        .m_bAnswer200OkOnInfoWithoutContent = r.GetNumber(SipEpInteropSipInfoWithoutContentAnswer) ==
                                              CMixOwnerScalar_SipEp_InteropSipInfoWithoutContentAnswer::eOk,
        .m_bSiemensTransportHeader = r.IsOn(SipEpInteropSiemensTransportHeaderEnable),
        .m_bMapPlusToTonInternational = r.IsOn(SipEpInteropMapPlusToTonInternational),
        .m_eDefaultUsernameValue = r.GetSymbol<EDefaultUsernameValue>(SipEpInteropDefaultUsernameValue),
        .m_strSipUriUserParamValue = r.GetText(SipEpInteropSipUriUserParameterValue),

        .m_bTransferorTargetReleaseDelay = r.IsOn(SipEpHiddenInteropTransferorTargetReleaseDelayEnable),
        .m_bWaitConfirmedDialogForBlindTransfer = r.IsOn(SipEpInteropWaitConfirmedDialogForBlindTransfer),
        .m_uPendingBlindTransferTimeoutS = r.GetNumber(SipEpInteropPendingBlindTransferTimeout),

        .m_bIgnoreOptions = !bUnitUsable && r.IsOn(SipEpInteropIgnoreSipOptionsOnNoUsuableEndpoints),
        .m_bAlwaysAnswer200OkOnOptions = r.GetNumber(SipEpInteropSipOptionsMethodSupport) ==
                                         CMixOwnerScalar_SipEp_InteropSipOptionsMethodSupport::eAlwaysOk,
        .m_uKeepAliveIntervalS = r.GetNumber(SipEpSipKeepAliveInterval),
    };
}

SGatewayConfig ReadGatewayConfig(const CSipEpObjects& rObjects, const CString& rstrGateway)
{
    const auto& rGateway = *FindRow(rObjects.m_gateways, rstrGateway);
    SGatewayConfig st;
    st.m_strNetworkInterface = rGateway.m_NetworkInterface.Get();
    st.m_uPort = static_cast<uint16_t>(rGateway.m_Port.Get());
    st.m_uSecurePort = static_cast<uint16_t>(rGateway.m_SecurePort.Get());
    st.m_strDomain = rGateway.m_Domain.Get();

    ReadTransports(rObjects, rstrGateway, st);
    ReadRegistration(rObjects, rstrGateway, st);
    ReadServers(rObjects, rstrGateway, st);

    if (const auto* const pRow = FindRow(rObjects.m_diversions, rstrGateway); JX_ASSERT(pRow != nullptr))
    {
        st.m_bDiversionHeader = pRow->m_Method.Get() == pRow->m_Method.eDiversionHeader;
    }
    if (const auto* const pRow = FindRow(rObjects.m_eventHandling, rstrGateway); JX_ASSERT(pRow != nullptr))
    {
        st.m_bRebootHandled = pRow->m_Reboot.Get() == pRow->m_Reboot.eRestart;
        st.m_bCheckSyncHandled = pRow->m_CheckSync.Get() == pRow->m_CheckSync.eTransferScript;
    }
    return st;
}

std::vector<ISipGatewayProvision::STlsPersistentConnectionInfo> PlanTlsConnections(const SGatewayConfig& rstConfig)
{
    using SConnection = ISipGatewayProvision::STlsPersistentConnectionInfo;

    std::vector<SConnection> vecstPlan;
    if ((rstConfig.m_uTransports & eTLS) == 0)
    {
        return vecstPlan;
    }
    const auto add = [&vecstPlan](const CFqdn& rServer, bool SConnection::*pbRole) {
        if (!IsHostConfigured(rServer))
        {
            return;
        }
        const auto it = std::ranges::find_if(
            vecstPlan, [&](const SConnection& rst) { return IsSameTlsDestination(rst.m_peer, rServer); });
        SConnection& rst = it != vecstPlan.end() ? *it : vecstPlan.emplace_back(SConnection{.m_peer = rServer});
        rst.*pbRole = true;
    };

    const bool bOutbound = IsHostConfigured(rstConfig.m_outboundProxy);
    const CFqdn& rProxy = bOutbound ? rstConfig.m_outboundProxy : rstConfig.m_homeDomainProxy;
    add(bOutbound ? rProxy : rstConfig.m_registrar, &SConnection::m_bRegistrar);
    add(rProxy, &SConnection::m_bProxy);

    const CFqdn& rAlternate = rstConfig.m_keepAliveAlternateDestination;
    if (rstConfig.m_eKeepAliveDestination != EKeepAliveDestination::eALTERNATE_DESTINATION ||
        !IsHostConfigured(rAlternate))
    {
        add(rProxy, &SConnection::m_bKeepAlive);
    }
    else if (rstConfig.m_eKeepAliveMethod == EKeepAliveMethod::eSIP_OPTIONS) // A ping needs no connection.
    {
        add(rAlternate, &SConnection::m_bKeepAlive);
    }
    return vecstPlan;
}

} // namespace JxTech
