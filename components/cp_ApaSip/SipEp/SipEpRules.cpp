/*
 * Decides what a change of a SIP setting entails: whether it waits for a restart, which test its
 * text has to pass and what the engine must read again. The knowledge sits in two constant arrays,
 * one for scalars and one for table columns, and FindSipEpRule() searches them in that order. The
 * tests are plain functions from text to bool that the arrays point to. An object in neither array
 * gets the defaults of SSipEpRule, so leaving one out raises no error.
 */
#include "SipEp/SipEpRules.h"

#include "CallRouter/CRegex.h"
#include "Config/Validators.h"
#include "GeneratedDefs/SipEp.h"
#include "SipParser/CNameAddr.h"

#include <cstdlib>

namespace JxTech
{

using namespace MixObject;

namespace
{

using enum SSipEpRule::EEffect;

// For a setting that makes no sense without a host. Emptiness is tested here, so the answer does
// not hang on how the validator sees an empty text.
bool IsRequiredHost(const CString& rstrText)
{
    return !rstrText.IsEmpty() && ValidateIpHostNamePort(rstrText, true, false);
}

// Differs from IsRequiredHost() for the empty text alone, which stands for a host that is not set.
bool IsHost(const CString& rstrText)
{
    return rstrText.IsEmpty() || IsRequiredHost(rstrText);
}

bool IsHostWithoutIpV6(const CString& rstrText)
{
    // The same validator as in IsRequiredHost(), but with its second argument false.
    return rstrText.IsEmpty() || ValidateIpHostNamePort(rstrText, false, false);
}

// Perhaps with a port. It goes into headers as it is, but for the brackets of an IPv6 address.
bool IsHostOfUri(const CString& rstrText)
{
    // The text is not parsed as typed: CHostPort first extracts the host, and the parser has to
    // accept that. The host is kept in a local because pc points into it during the parse.
    const CString strHost = CHostPort(rstrText, 0).GetHost();
    const char* pc = strHost.CStr();
    // Only resS_OK will do. Another result refuses the text, even one that JxSucceeded() would let
    // pass.
    return rstrText.IsEmpty() || CHostPort().Parse(CStringHelper::eDISALLOW_LWS, pc) == resS_OK;
}

bool IsSipUri(const CString& rstrText)
{
    CNameAddr nameAddr;
    const char* pc = rstrText.CStr();
    // Angle brackets may be left out. A parse that succeeds is not enough, since an address can
    // carry a URI of another scheme; the pointer tells whether it is a SIP one.
    return rstrText.IsEmpty() ||
           (JxSucceeded(nameAddr.Parse(pc, CNameAddr::eANGLE_BRACKET_OPTIONAL)) && nameAddr.GetSipUri() != nullptr);
}

bool IsValidRegularExpression(const CString& rstrText)
{
    // Builds the expression just to learn whether it is valid, and drops it. Unlike the other
    // optional texts, an empty one gets no exemption here: CRegex decides.
    return CRegex(rstrText.CStr()).IsValid();
}

// Takes a number from 0 to 1 that has one digit before the point, such as "1" or "0.75". "1.5"
// fails on the range. ".5" and "00.5" fail on the second character, which has to be the point;
// this also keeps out forms that strtod() knows but a header does not, such as "1e-1".
bool IsValidQValue(const CString& rstrText)
{
    // Stays at the start of the text when strtod() finds no number. It is needed because strtod()
    // then returns 0, which is within the range: "x" would pass without it.
    char* pcEnd = nullptr;
    const double dValue = std::strtod(rstrText.CStr(), &pcEnd);
    // The order matters: index 1 is read only once the text is known to be neither empty nor a
    // single character.
    return rstrText.IsEmpty() ||
           ((rstrText.GetSize() == 1 || rstrText[1] == '.') && pcEnd != rstrText.CStr() && dValue >= 0 && dValue <= 1);
}

// An entry with nothing but its object is live and unchecked, just as if it were not listed. It
// still has to be here, because GetSipEpScalarRules() hands out this array as the list of scalars.
// The fields go by position, so an entry that names an engine item but needs no check has to write
// nullptr between them.
constexpr SSipEpRule ms_astSCALARS[] = {
    // What the gateways read when they are made.
    {SipEpDefaultStaticProxyHomeDomainHost, eRESTART, &IsHost},
    {SipEpDefaultStaticProxyOutboundHost, eRESTART, &IsHost},
    {SipEpDefaultStaticRegistrarServerHost, eRESTART, &IsHost},
    {SipEpDefaultStaticMessagingHost, eRESTART, &IsHost},
    {SipEpDefaultStaticConferenceServerUri, eRESTART, &IsSipUri},
    {SipEpDefaultProxyOutboundType, eRESTART},
    {SipEpDefaultRegistrationRefreshTime, eRESTART},
    {SipEpDefaultRegistrationExpirationValue, eRESTART},
    {SipEpDefaultRegistrationProposedExpirationValue, eRESTART},
    {SipEpDefaultRegistrationUnregisteredBehavior, eRESTART},
    {SipEpDefaultUserRegistrationUnregisteredBehavior, eRESTART},
    {SipEpBehaviorOnInitialRegistrationReception, eRESTART},
    {SipEpTransportTlsPersistentBasePort, eRESTART},
    {SipEpTransportTlsPersistentRetryInterval, eRESTART},
    {SipEpSipKeepAliveMethod, eRESTART},
    {SipEpSipKeepAliveDestination, eRESTART},
    {SipEpDefaultOutboundPriorityCallRouting, eRESTART},
    {SipEpInteropLockDnsSrvRecordPerCallEnable, eRESTART},

    // What the engine reads when it starts.
    {SipEpTransportTlsCertificateTrustLevel, eRESTART},
    {SipEpInteropTcpConnectTimeout, eRESTART},
    {SipEpInteropSendUaHeaderEnable, eRESTART},
    {SipEpInteropEscapePoundInSipUriUsername, eRESTART},
    {SipEpInteropTlsClientAuthenticationEnable, eRESTART},
    {SipEpInteropAckBranchMatching, eRESTART},
    {SipEpInteropUaHeaderFormat, eRESTART},
    {SipEpInteropTlsCertificateValidation, eRESTART},

    // What the running engine is told of.
    {SipEpDebugSignalingLogEnable, eLIVE, nullptr, CSipEngine::eSIGNALING_LOG},
    {SipEpDebugSignalingLogHost, eLIVE, &IsHost, CSipEngine::eSIGNALING_LOG},
    {SipEpInteropTransmissionTimeout, eLIVE, nullptr, CSipEngine::eTRANSMISSION_TIMEOUT},
    {SipEpInteropMaxForwardsValue, eLIVE, nullptr, CSipEngine::eMAX_FORWARDS},
    {SipEpPenaltyBoxTime, eLIVE, nullptr, CSipEngine::ePENALTY_BOX},
    {SipEpDebugContextSnapshotTime, eLIVE, nullptr, CSipEngine::eCONTEXT_SNAPSHOT},
    {SipEpSupportedDnsQueries, eLIVE, nullptr, CSipEngine::eSUPPORTED_DNS_QUERIES},

    // What is read at each use.
    {SipEpInteropCallWaitingSipInfoPrivateNumberCriteria, eLIVE, &IsValidRegularExpression},
    {SipEpDefaultSessionTimerEnable},
    {SipEpDefaultSessionTimerMinimumExpirationDelay},
    {SipEpDefaultSessionTimerMaximumExpirationDelay},
    {SipEpSessionRefreshRequestMethod},
    {SipEpRegistrationDelayOnInitialRegistrationReception},
    {SipEpPenaltyBoxEnable},
    {SipEpReasonHeaderSupport},
    {SipEpSipKeepAliveInterval},
    {SipEpUasPrackSupport},
    {SipEpUacPrackSupport},
    {SipEpAnswerCodecNegotiation},
    {SipEpInteropSymmetricUdpSourcePortEnable},
    {SipEpInteropSdpDirectionAttributeEnable},
    {SipEpInteropSdpDetectPeerDirectionAttributeSupportEnable},
    {SipEpInteropOnHoldSdpConnectionAddress},
    {SipEpInteropOnHoldSdpStreamDirection},
    {SipEpInteropOnHoldAnswerSdpStreamDirection},
    {SipEpInteropSdpDirectionAttributeLevel},
    {SipEpInteropLocalRingOnProvisionalResponse},
    {SipEpInteropSdpOriginLineSessionIdAndVersionMaxLength},
    {SipEpInteropRejectCodeForUnsupportedSdpOffer},
    {SipEpInteropUseDtmfPayloadTypeFoundInAnswer},
    {SipEpInteropRegisterHomeDomainOverride},
    {SipEpInteropEnforceOfferAnswerModel},
    {SipEpInteropMapPlusToTonInternational},
    {SipEpInteropAllowLessMediaInResponse},
    {SipEpInteropDefaultUsernameValue},
    {SipEpInteropSdpT38ParametersEncoding},
    {SipEpInteropAllowMultipleActiveMediaInAnswer},
    {SipEpInteropIgnoreSipOptionsOnNoUsuableEndpoints},
    {SipEpInteropSipOptionsMethodSupport},
    {SipEpInteropAllowMediaReactivationInAnswer},
    {SipEpInteropAllowAudioAndImageNegotiation},
    {SipEpInteropSiemensTransportHeaderEnable},
    {SipEpInteropIgnorePlusInUsername},
    {SipEpInteropBehaviorOnMachineDetection},
    {SipEpInteropCodecVsBearerCapabilitiesMappingPreferredCodecChoice},
    {SipEpInteropSipUriUserParameterValue},
    {SipEpInteropListenForEarlyRtpEnable},
    {SipEpInteropRegistrationContactMatching},
    {SipEpInteropResolveRouteHeaderEnable},
    {SipEpInteropForceDnsNaptrInTls},
    {SipEpInteropIgnoreRequireHeaderEnable},
    {SipEpInteropSipInfoWithoutContentAnswer},
    {SipEpInteropRegistrationDelayValue},
    {SipEpInteropUnsupportedContentType},
    {SipEpInteropWaitConfirmedDialogForBlindTransfer},
    {SipEpInteropPendingBlindTransferTimeout},
    {SipEpInteropForkedProvisionalResponsesBehavior},
    {SipEpInteropDtmfTransportMethod},
    {SipEpInteropDtmfTransportDuration},
    {SipEpHiddenInteropTransferorTargetReleaseDelayEnable},
    {SipEpHiddenMaxNbRegistration},
};

// Unlike a scalar, a column that is live and unchecked needs no entry. The contact domain is the
// only live one listed, for the sake of its check. A column whose change needs a restart must be
// here, or it would be taken as live.
constexpr SSipEpRule ms_astCOLUMNS[] = {
    {SipEpGatewayNetworkInterface, eRESTART},
    {SipEpGatewayPort, eRESTART},
    {SipEpGatewaySecurePort, eRESTART},
    {SipEpGatewayDomain, eRESTART},
    {SipEpGatewayDelete, eRESTART},
    {SipEpUserAgentContactDomain, eLIVE, &IsHostOfUri},
    {SipEpGwSpecificProxyEnableConfig, eRESTART},
    {SipEpGwSpecificProxyHomeDomainHost, eRESTART, &IsHost},
    {SipEpGwSpecificProxyOutboundHost, eRESTART, &IsHost},
    {SipEpGwSpecificProxyOutboundType, eRESTART},
    {SipEpGwSpecificRegistrationEnableConfig, eRESTART},
    {SipEpGwSpecificRegistrationRefreshTime, eRESTART},
    {SipEpGwSpecificRegistrationExpirationValue, eRESTART},
    {SipEpGwSpecificRegistrationProposedExpirationValue, eRESTART},
    {SipEpGwSpecificRegistrationUnregisteredBehavior, eRESTART},
    {SipEpGwSpecificRegistrationServerHost, eRESTART, &IsHost},
    {SipEpTransportConfigRegistrationEnable, eRESTART},
    {SipEpTransportConfigContactEnable, eRESTART},
    {SipEpTransportConfigUdpEnable, eRESTART},
    {SipEpTransportConfigUdpQValue, eRESTART, &IsValidQValue},
    {SipEpTransportConfigTcpEnable, eRESTART},
    {SipEpTransportConfigTcpQValue, eRESTART, &IsValidQValue},
    {SipEpTransportConfigTlsEnable, eRESTART},
    {SipEpTransportConfigTlsQValue, eRESTART, &IsValidQValue},
    {SipEpGwKeepAliveAlternateDestinationAlternateDestination, eRESTART, &IsRequiredHost},
    {SipEpDiversionConfigMethod, eRESTART},
    {SipEpGwSpecificMwiEnableConfig, eRESTART},
    {SipEpGwSpecificMwiMessagingHost, eRESTART, &IsHostWithoutIpV6},
    {SipEpGwSpecificConferenceEnableConfig, eRESTART},
    {SipEpGwSpecificConferenceServerUri, eRESTART, &IsSipUri},
    {SipEpGwEventHandlingReboot, eRESTART},
    {SipEpGwEventHandlingCheckSync, eRESTART},
};

} // namespace

// The span refers to a constant array that lasts as long as the program, so callers may keep it.
std::span<const SSipEpRule> GetSipEpScalarRules()
{
    return ms_astSCALARS;
}

SSipEpRule FindSipEpRule(uint16_t uObject)
{
    // The columns are wrapped in a span by hand because both elements of the braced list must have
    // the same type. A lookup of SipEpGatewayPort finds nothing among the scalars, goes on to the
    // columns and returns eRESTART.
    for (const std::span<const SSipEpRule> rules : {GetSipEpScalarRules(), std::span<const SSipEpRule>(ms_astCOLUMNS)})
    {
        // The first match wins, so a second entry for the same object would have no effect.
        if (const auto it = std::ranges::find(rules, uObject, &SSipEpRule::m_uObject); it != rules.end())
        {
            return *it;
        }
    }
    // The fields not named take their defaults: live, no check, nothing for the engine to read
    // again.
    return {uObject};
}

} // namespace JxTech
