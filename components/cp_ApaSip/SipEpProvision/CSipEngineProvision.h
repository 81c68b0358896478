/*
 * Declares the object that the SIP engine asks for its settings. It refers to the stored values
 * without owning them, so these must outlive it. The transports and three TLS settings are kept as
 * constants and stay the same for its whole life, so a change of them needs a new object. The
 * other answers are worked out on each call, apart from the trace switch, which can be turned at
 * any time.
 */
#pragma once

#include "SipBase/ISipEngineProvision.h"

#include <atomic>

namespace JxTech
{

class CSipEpObjects;

// Answers the engine from the objects, and from the services that know of marking, certificates and firmware.
class CSipEngineProvision final : public ISipEngineProvision
{
public:
    // What needs a restart is read now.
    CSipEngineProvision(const CSipEpObjects& rObjects, unsigned uTransports);

    // Acts at once and needs no new object, unlike the constants below.
    void SetSignalingLogsTraces(bool bEnable) { m_bSignalingLogTraces = bEnable; }

    // Also one that is not valid now: the clock may not have been set yet.
    bool HasServerCertificate() const;

    bool IsSignalingLogEnable() const override;
    CFqdn GetSignalingLogHost() const override;
    bool IsSignalingLogTraceEnable() const override { return m_bSignalingLogTraces; }
    uint8_t GetSignalingDiffServ() const override;
    uint8_t GetSignalingTrafficClass() const override;
    bool IsSignalingUserPriorityEnable() const override;
    uint8_t GetSignalingUserPriority() const override;
    // The set is handed to the constructor and not read from the table, whose rows may only be
    // read with the mutex held.
    unsigned GetTransports() const override { return m_uTransports; }
    CVector<CCertificate> GetTrustedCertificates(bool bValidOnly) const override;
    CVector<CCertificate> GetHostCertificates() const override;
    CVector<CCertificateChain> GetClientCertificateChains() const override;
    CVector<CCertificateChain> GetServerCertificateChains() const override;
    CString GetIssuedCertificateOcspUrl(const CCertificate& rIssuer) const override;
    bool IsTlsClientAuthenticationEnable() const override { return m_bTlsClientAuthentication; }
    ETlsCertificateValidation GetTlsCertificateValidation() const override { return m_eTlsCertificateValidation; }
    ETlsCertificateTrustLevel GetTlsCertificateTrustLevel() const override { return m_eTlsCertificateTrustLevel; }
    unsigned GetNumberOfChannel() const override;
    CString GetUserAgentHeader() const override;
    unsigned GetTransmissionTimeoutMs() const override;
    unsigned GetTcpConnectTimeoutMs() const override;
    unsigned GetMaxForwards() const override;
    unsigned GetPenaltyBoxTimeMs() const override;
    unsigned GetContextSnapshotTimeMin() const override;
    bool IsEscapePoundInSipUriUsernameEnable() const override;
    unsigned GetSupportedDnsQueries() const override;
    unsigned GetAckBranchMatching() const override;
    uint16_t GetRejectCodeForUnsupportedSdpOffer() const override;
    unsigned GetRegistrationDelayValueS() const override;

private:
    // Only scalars are read through this, which any thread may do without the mutex.
    const CSipEpObjects& m_rObjects;
    const unsigned m_uTransports;
    const bool m_bTlsClientAuthentication;
    const ETlsCertificateValidation m_eTlsCertificateValidation;
    const ETlsCertificateTrustLevel m_eTlsCertificateTrustLevel;
    // Atomic because it may be set while another thread reads it. It starts as off in each new
    // object, so whoever replaces the object has to set it again.
    std::atomic<bool> m_bSignalingLogTraces{false};
};

} // namespace JxTech
