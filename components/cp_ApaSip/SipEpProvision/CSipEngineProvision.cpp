/*
 * Answers the SIP engine from three sources: the stored scalars, a few values fixed when the
 * object is made, and other services that are asked during the call. Scalars are looked up each
 * time, so a change shows with the next question. If a service is not there, the caller gets an
 * empty or default answer and no error, and has to be ready for that.
 */
#include "SipEpProvision/CSipEngineProvision.h"

#include "ApaSip/CHardwareInfo.h"
#include "Config/Validators.h"
#include "DcmCore/UnitIdentity.h"
#include "Services/ICertCtrl.h"
#include "Services/IFpuCtrl.h"
#include "Services/ILQosCtrl.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipEpProvision/CSipEpObjects.h"

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr uint16_t uDEFAULT_SIGNALING_LOG_PORT = 6000;
// Stands for "no priority", so that a configured priority of 0 remains a real one.
constexpr uint8_t uNO_USER_PRIORITY = 255;
constexpr unsigned uKEY_USAGE_SERVER_AUTH = 0x0200;

// Unmarked while "LQos" is stopped. While it stops it is still there, but no longer answers.
ILQosCtrl::SServiceClass GetSignalingClass()
{
    ILQosCtrl::SServiceClass stClass;
    bool bClassFound = false;
    // The flag stays false both when the service is gone and when it is there but does not answer,
    // so the two cases end in the same unmarked class, with 255 as its priority.
    if (const auto pLQos = QueryCtrl<ILQosCtrl>("LQos"))
    {
        pLQos->GetServiceClassInfoS(ILQosCtrl::eCLASS_SIGNALING, bClassFound, stClass);
    }
    return bClassFound ? stClass
                       : ILQosCtrl::SServiceClass{.m_strDescription = {}, .m_uUserPriority = uNO_USER_PRIORITY};
}

// The answer stays empty without "Cert": nobody is trusted then.
template <typename TAnswer, typename TAsk>
TAnswer AskCert(TAsk ask)
{
    TAnswer answer;
    // Unlike "LQos" above, this service is expected to be there, hence the assertion. Without it
    // the question is not asked and the default-made answer is returned.
    if (const auto pCertCtrl = QueryCtrl<ICertCtrl>("Cert"); JX_ASSERT(pCertCtrl))
    {
        ask(*pCertCtrl, answer);
    }
    return answer;
}

CVector<CCertificateChain> GetChains(unsigned uKeyUsage)
{
    return AskCert<CVector<CCertificateChain>>([=](ICertCtrl& rCert, auto& rvecChains) {
        rCert.GetHostCertificateChainsS(rvecChains, ICertCtrl::eUSAGE_SIP, uKeyUsage);
    });
}

} // namespace

// The symbols become enumerators by their place: 100 gives 0 and 200 gives 1. A scalar that the
// unit does not have reads as 0, is raised to 100 and so gives the first enumerator.
CSipEngineProvision::CSipEngineProvision(const CSipEpObjects& rObjects, unsigned uTransports)
    : m_rObjects(rObjects), m_uTransports(uTransports),
      m_bTlsClientAuthentication(rObjects.IsOn(SipEpInteropTlsClientAuthenticationEnable)),
      m_eTlsCertificateValidation(rObjects.GetSymbol<ETlsCertificateValidation>(SipEpInteropTlsCertificateValidation)),
      m_eTlsCertificateTrustLevel(rObjects.GetSymbol<ETlsCertificateTrustLevel>(SipEpTransportTlsCertificateTrustLevel))
{
}

bool CSipEngineProvision::IsSignalingLogEnable() const
{
    return m_rObjects.IsOn(SipEpDebugSignalingLogEnable);
}

CFqdn CSipEngineProvision::GetSignalingLogHost() const
{
    const CFqdn host = SipEpRows::ToHost(m_rObjects.GetText(SipEpDebugSignalingLogHost));
    // Port 0 means that the setting names none: "log.test" becomes log.test:6000, while
    // "log.test:7000" keeps its own port.
    return host.GetPort() != 0 ? host : CFqdn(host.GetHost(), uDEFAULT_SIGNALING_LOG_PORT);
}

uint8_t CSipEngineProvision::GetSignalingDiffServ() const
{
    return GetSignalingClass().m_uDiffServ;
}

uint8_t CSipEngineProvision::GetSignalingTrafficClass() const
{
    return GetSignalingClass().m_uTrafficClass;
}

bool CSipEngineProvision::IsSignalingUserPriorityEnable() const
{
    // Both the class that was not found and one without a priority end up as 255, so this one
    // comparison covers them.
    return GetSignalingUserPriority() != uNO_USER_PRIORITY;
}

uint8_t CSipEngineProvision::GetSignalingUserPriority() const
{
    // The marker 255 still fits into eight bits. A larger one would be cut here and no longer be
    // recognized.
    return static_cast<uint8_t>(GetSignalingClass().m_uUserPriority);
}

CVector<CCertificate> CSipEngineProvision::GetTrustedCertificates(bool bValidOnly) const
{
    return AskCert<CVector<CCertificate>>([=](ICertCtrl& rCert, auto& rvecAuthorities) {
        rCert.GetHostCertificateFileNamesS(rvecAuthorities, bValidOnly, nullptr);
    });
}

CVector<CCertificate> CSipEngineProvision::GetHostCertificates() const
{
    return AskCert<CVector<CCertificate>>([](ICertCtrl& rCert, auto& rvecCertificates) {
        rCert.GetHostCertificateS(rvecCertificates, false, ICertCtrl::eUSAGE_ANY, 0);
    });
}

bool CSipEngineProvision::HasServerCertificate() const
{
    return !AskCert<CVector<CCertificate>>([](ICertCtrl& rCert, auto& rvecCertificates) {
                // Asks for server use in SIP, and does not insist on certificates that are valid
                // at present.
                rCert.GetHostCertificateS(rvecCertificates, false, ICertCtrl::eUSAGE_SIP, uKEY_USAGE_SERVER_AUTH);
            }).IsEmpty();
}

CVector<CCertificateChain> CSipEngineProvision::GetClientCertificateChains() const
{
    return GetChains(ICertCtrl::uKEY_USAGE_CLIENT_AUTH);
}

CVector<CCertificateChain> CSipEngineProvision::GetServerCertificateChains() const
{
    return GetChains(uKEY_USAGE_SERVER_AUTH);
}

CString CSipEngineProvision::GetIssuedCertificateOcspUrl(const CCertificate& rIssuer) const
{
    return AskCert<CString>(
        [&](ICertCtrl& rCert, CString& rstrUrl) { rCert.GetIssuedCertificateOcspUrlS(rIssuer, rstrUrl); });
}

unsigned CSipEngineProvision::GetNumberOfChannel() const
{
    return CHardwareInfo::Instance()->GetNumberOfChannels();
}

CString CSipEngineProvision::GetUserAgentHeader() const
{
    CString strText = m_rObjects.GetText(SipEpInteropUaHeaderFormat);
    // Leaves before any service is asked: with the switch off or an empty format there is no
    // header text.
    if (!m_rObjects.IsOn(SipEpInteropSendUaHeaderEnable) || strText.IsEmpty())
    {
        return {};
    }

    const SUnitIdentity stUnit = GetUnitIdentity();
    CVector<SMfpId> vecPacks;
    // Without this service the list stays empty, and the version and profile macros are filled
    // from an empty pack. With several packs the first one counts.
    if (const auto pFpu = QueryCtrl<IFpuCtrl>("Fpu"))
    {
        pFpu->GetInstalledMfpS(vecPacks);
    }
    const SMfpId stPack = vecPacks.IsEmpty() ? SMfpId() : *vecPacks[0];
    // The macros are replaced within strText itself, which is why it is a copy of the setting.
    ReplaceUserAgentMacros(stUnit.m_strMac, stUnit.m_strProduct, stPack.m_strVersion, stPack.m_strProfileName, strText);
    return strText;
}

unsigned CSipEngineProvision::GetTransmissionTimeoutMs() const
{
    // The setting is in seconds: 4 becomes 4000. The other getters ending in "Ms" convert in the
    // same way.
    return m_rObjects.GetNumber(SipEpInteropTransmissionTimeout) * 1000;
}

unsigned CSipEngineProvision::GetTcpConnectTimeoutMs() const
{
    return m_rObjects.GetNumber(SipEpInteropTcpConnectTimeout) * 1000;
}

unsigned CSipEngineProvision::GetMaxForwards() const
{
    return m_rObjects.GetNumber(SipEpInteropMaxForwardsValue);
}

unsigned CSipEngineProvision::GetPenaltyBoxTimeMs() const
{
    return m_rObjects.GetNumber(SipEpPenaltyBoxTime) * 1000;
}

unsigned CSipEngineProvision::GetContextSnapshotTimeMin() const
{
    return m_rObjects.GetNumber(SipEpDebugContextSnapshotTime);
}

bool CSipEngineProvision::IsEscapePoundInSipUriUsernameEnable() const
{
    return m_rObjects.IsOn(SipEpInteropEscapePoundInSipUriUsername);
}

unsigned CSipEngineProvision::GetSupportedDnsQueries() const
{
    // Who asks for NAPTR records asks for SRV records too.
    constexpr unsigned auBY_SYMBOL[] = {0, ISipCoreConfig::eDNS_SRV, ISipCoreConfig::eDNS_NAPTR};
    // The symbols 100, 200 and 300 give the indexes 0, 1 and 2: no such queries, SRV, NAPTR. A
    // further symbol needs an entry in this array too.
    return auBY_SYMBOL[m_rObjects.GetSymbol<unsigned>(SipEpSupportedDnsQueries)];
}

unsigned CSipEngineProvision::GetAckBranchMatching() const
{
    // Gives the place of the symbol and not its number, so 100 comes out as 0.
    return m_rObjects.GetSymbol<unsigned>(SipEpInteropAckBranchMatching);
}

uint16_t CSipEngineProvision::GetRejectCodeForUnsupportedSdpOffer() const
{
    return static_cast<uint16_t>(m_rObjects.GetNumber(SipEpInteropRejectCodeForUnsupportedSdpOffer));
}

unsigned CSipEngineProvision::GetRegistrationDelayValueS() const
{
    return m_rObjects.GetNumber(SipEpInteropRegistrationDelayValue);
}

} // namespace JxTech
