#pragma once

#include "Network/CFqdn.h"
#include "Pki/CCertificateChain.h"

namespace JxTech
{

// Each level does what those before it do.
enum class ETlsCertificateValidation
{
    eNO_VALIDATION,
    eTRUSTED_CERTIFICATE,
    eDNS_SRV_RESPONSE,
    eHOST_NAME
};
enum class ETlsCertificateTrustLevel
{
    eLOCALLY_TRUSTED,
    eOCSP_OPTIONAL,
    eOCSP_MANDATORY
};

// The settings of the one SIP stack of the unit. Any thread may ask.
class ISipEngineProvision
{
public:
    virtual bool IsSignalingLogEnable() const = 0;
    virtual CFqdn GetSignalingLogHost() const = 0;
    virtual bool IsSignalingLogTraceEnable() const = 0;

    virtual uint8_t GetSignalingDiffServ() const = 0;
    virtual uint8_t GetSignalingTrafficClass() const = 0;
    virtual bool IsSignalingUserPriorityEnable() const = 0;
    virtual uint8_t GetSignalingUserPriority() const = 0;

    virtual unsigned GetTransports() const = 0; // Bits: ESipTransport. None without a gateway.
    virtual CVector<CCertificate> GetTrustedCertificates(bool bValidOnly) const = 0;
    // All that the unit has of its own, whether valid now or not.
    virtual CVector<CCertificate> GetHostCertificates() const = 0;
    // Of those that are valid now, the best first.
    virtual CVector<CCertificateChain> GetClientCertificateChains() const = 0;
    virtual CVector<CCertificateChain> GetServerCertificateChains() const = 0;
    // Where the operator wants the certificates of this authority checked; empty: where they say themselves.
    virtual CString GetIssuedCertificateOcspUrl(const CCertificate& rIssuer) const = 0;
    virtual bool IsTlsClientAuthenticationEnable() const = 0;
    virtual ETlsCertificateValidation GetTlsCertificateValidation() const = 0;
    virtual ETlsCertificateTrustLevel GetTlsCertificateTrustLevel() const = 0;

    virtual unsigned GetNumberOfChannel() const = 0;
    virtual CString GetUserAgentHeader() const = 0; // Empty: none is sent.
    virtual unsigned GetTransmissionTimeoutMs() const = 0;
    virtual unsigned GetTcpConnectTimeoutMs() const = 0;
    virtual unsigned GetMaxForwards() const = 0;
    virtual unsigned GetPenaltyBoxTimeMs() const = 0;
    virtual unsigned GetContextSnapshotTimeMin() const = 0; // 0: none.
    virtual bool IsEscapePoundInSipUriUsernameEnable() const = 0;
    virtual unsigned GetSupportedDnsQueries() const = 0; // Bits: ISipCoreConfig::EDnsQueries.
    // 0: by RFC 3261. 1: the ACK of a 2xx may have the branch of its INVITE.
    virtual unsigned GetAckBranchMatching() const = 0;
    virtual uint16_t GetRejectCodeForUnsupportedSdpOffer() const = 0;
    virtual unsigned GetRegistrationDelayValueS() const = 0;

protected:
    ~ISipEngineProvision() = default;
};

} // namespace JxTech
