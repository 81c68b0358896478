/*
 * Decides in the TLS handshake whether the peer's certificate is accepted. The static callback
 * finds the living validator through ms_pInstance and hands it the chain; Validate has the OCSP
 * responders asked first and then, for a connection of our own, compares the certificate's names
 * with the host that was wanted. The provision is read at each handshake and says which of these
 * steps apply. Names found by DNS must have been stored by TlsDnsResolvedS before the handshake
 * that is to accept them; a mutex guards them.
 */
#include "SipTls/CTlsHandshakeValidator.h"

#include "Cap/Text.h"
#include "Config/Validators.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "SipBase/SipText.h"
#include "Tls/TlsResults.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using EOcspStatus = ISipGatewayObserver::EOcspStatus;

// For each query, not for the whole chain: server, intermediate and root make two queries, so the
// handshake may wait about 4 s.
constexpr unsigned uOCSP_TIMEOUT_S = 2;

EOcspStatus ToOcspStatus(JxResult res)
{
    switch (res)
    {
    case resS_OK:
        return EOcspStatus::eGOOD;
    case resFE_TAVIKFW_OCSP_STATUSUNKNOWN:
        return EOcspStatus::eUNKNOWN;
    case resFE_TAVIKFW_OCSP_REVOKED:
        return EOcspStatus::eREVOKED;
    case resFE_TAVIKFW_OCSP_INVALIDURL:
        return EOcspStatus::eINVALID_URL;
    case resFE_TAVIKFW_OCSP_UNKNOWNRESPONDER:
    case resFE_TAVIKFW_OCSP_INVALIDRESPONSE:
    case resFE_TAVIKFW_OCSP_NOVALIDSTATUS:
        return EOcspStatus::eINVALID_RESPONSE;
    // A result without a case of its own, whatever its cause, is shown as unreachable.
    default:
        return EOcspStatus::eUNREACHABLE;
    }
}

bool IsResponderUrl(std::string_view url)
{
    constexpr std::string_view SCHEME = "http://";
    return url.size() >= SCHEME.size() + 2 && url.starts_with(SCHEME) &&
           ValidateIpHostNamePort(CString(url.substr(SCHEME.size())), true, true);
}

// Empty when there is none.
CString GetCommonName(const CCertificate& rCertificate)
{
    CCertificateSubject subject;
    CString strName;
    bool bFound = false;
    if (JxSucceeded(rCertificate.GetSubject(&subject)))
    {
        subject.GetName(CCertificateName::eCOMMON_NAME, &strName, &bFound);
    }
    return strName;
}

CString GetSerialNumber(const CCertificate& rCertificate)
{
    CBlob blob;
    rCertificate.GetSerialNumber(&blob);
    CString strHex;
    for (const uint8_t uByte : blob.Span())
    {
        // Written at the current end, two digits a byte: 0x0A and 0xFF give "0AFF". Without the
        // padding, different serial numbers could look the same.
        strHex.Format(strHex.GetSize(), "%02X", uByte);
    }
    return strHex;
}

// The alternative DNS names, then the common name.
std::vector<CString> GetHostNames(const CCertificate& rCertificate)
{
    std::vector<CString> vecstrNames;
    CSubjectAlternateName alternates;
    unsigned uCount = 0;
    if (rCertificate.GetSubjectAlternateNameExtension(&alternates) != resS_FALSE)
    {
        alternates.GetNameCount(&uCount);
    }
    for (unsigned u = 0; u < uCount; ++u)
    {
        // Preset so that an entry whose type cannot be read is passed over.
        auto eType = CCertificateExtension::eNAME_TYPE_OTHER;
        alternates.GetNameType(u, &eType);
        if (eType == CCertificateExtension::eNAME_TYPE_DNS)
        {
            alternates.GetDnsName(u, &vecstrNames.emplace_back());
        }
    }
    // Added even when there are alternative names. It may be empty, which does no harm, as
    // IsSameName matches no empty name.
    vecstrNames.push_back(GetCommonName(rCertificate));
    return vecstrNames;
}

// Whole names: a wildcard stands for nothing but itself. No certificate spells out the final dot.
bool IsSameName(const CString& rstrA, const CString& rstrB)
{
    if (IsAnIpV6Address(rstrA) && IsAnIpV6Address(rstrB))
    {
        // Compared as addresses, since one address has several spellings: "::1" and
        // "0:0:0:0:0:0:0:1" are equal here but not as text.
        return ToSocketAddr(rstrA)->IsEqualAddress(*ToSocketAddr(rstrB));
    }
    // ends_with counts as 0 or 1, so one dot at most is cut: "a.example." becomes "a.example". A
    // lone dot becomes empty and then matches nothing.
    const auto withoutDot = [](std::string_view name) { return name.substr(0, name.size() - name.ends_with('.')); };
    return !withoutDot(rstrA).empty() && IsEqualNoCase(withoutDot(rstrA), withoutDot(rstrB));
}

} // namespace

CTlsHandshakeValidator::CTlsHandshakeValidator(const ISipEngineProvision& rProvision) : m_rProvision(rProvision)
{
    // The callback is static and is given no object, so it looks here. There may be one validator
    // at a time: a second would replace the first, and the end of either would leave the callback
    // with none.
    ms_pInstance = this;
}

CTlsHandshakeValidator::~CTlsHandshakeValidator()
{
    ms_pInstance = nullptr;
}

JxResult CTlsHandshakeValidator::TlsHandshakeValidatorCallback(bool bClient, bool bPeerAuthentication,
                                                               const CCertificateChain& rPeerChain,
                                                               const CString& rstrHost, const CSocketAddr&)
{
    const CTlsHandshakeValidator* const pValidator = ms_pInstance;
    // With no validator alive the handshake is refused, not let through.
    if (!JX_ASSERT(pValidator != nullptr))
    {
        return resFE_FAIL;
    }
    return bPeerAuthentication ? pValidator->Validate(bClient, rPeerChain, rstrHost) : resS_OK;
}

void CTlsHandshakeValidator::TlsDnsResolvedS(const CString& rstrHost, std::vector<CString> vecstrNames)
{
    CMutexLock lock(m_mutex);
    // A later lookup of the same host replaces its names.
    m_mapDnsSrvNames[rstrHost] = std::move(vecstrNames);
}

std::vector<CString> CTlsHandshakeValidator::GetDnsNames(const CString& rstrHost) const
{
    CMutexLock lock(m_mutex);
    const auto it = m_mapDnsSrvNames.find(rstrHost);
    // A copy, so that the names can be compared after the lock is released. An unknown host has
    // none.
    return it != m_mapDnsSrvNames.end() ? it->second : std::vector<CString>();
}

JxResult CTlsHandshakeValidator::Validate(bool bClient, const CCertificateChain& rPeerChain,
                                          const CString& rstrHost) const
{
    using enum ETlsCertificateValidation;

    // Who has connected to us was not looked for under any name.
    const ETlsCertificateValidation eValidation =
        bClient ? m_rProvision.GetTlsCertificateValidation() : eTRUSTED_CERTIFICATE;
    // This leaves out the revocation check as well as the names.
    if (eValidation == eNO_VALIDATION)
    {
        return resS_OK;
    }

    CCertificate peer;
    rPeerChain.GetEndEntityCertificate(&peer);
    if (peer.IsEmpty())
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_WARNING,
                            "TlsHandshakeValidatorCallback called with an empty certificate chain.");
        return resFE_FAIL;
    }
    // Comes before the names, so the observer hears of the OCSP status even when the host then
    // turns out not to match.
    if (const JxResult res = CheckRevocation(rPeerChain, rstrHost); JxFailed(res))
    {
        return res;
    }
    return eValidation == eTRUSTED_CERTIFICATE ? resS_OK : CheckHost(peer, rstrHost, eValidation == eDNS_SRV_RESPONSE);
}

JxResult CTlsHandshakeValidator::CheckRevocation(CCertificateChain chain, const CString& rstrHost) const
{
    const ETlsCertificateTrustLevel eLevel = m_rProvision.GetTlsCertificateTrustLevel();
    if (eLevel == ETlsCertificateTrustLevel::eLOCALLY_TRUSTED)
    {
        return resS_OK;
    }

    const CVector<CCertificate> vecTrusted = m_rProvision.GetTrustedCertificates(true);
    // Works on a copy of the chain. The trusted certificates can supply an issuer that the peer
    // has not sent, often the root; without it the last certificate sent would have no pair below.
    chain.Extend(&vecTrusted, true, false);
    CVector<CCertificate> vecChain;
    chain.GetCertificates(&vecChain);
    // Each certificate is paired with the next one, its issuer: of server, intermediate and root,
    // the pairs are 0 with 1 and 1 with 2. The root is not asked about.
    for (unsigned uIssuer = 1; uIssuer < vecChain.GetSize(); ++uIssuer)
    {
        const JxResult res = AskResponder(*vecChain[uIssuer - 1], *vecChain[uIssuer], vecTrusted, rstrHost);
        // A revoked certificate ends the check at either OCSP level. Other failures, such as a
        // missing URL, do so only when OCSP is mandatory; otherwise the next pair is tried.
        if (res == resFE_TAVIKFW_OCSP_REVOKED ||
            (JxFailed(res) && eLevel == ETlsCertificateTrustLevel::eOCSP_MANDATORY))
        {
            return res;
        }
    }
    return resS_OK;
}

JxResult CTlsHandshakeValidator::AskResponder(const CCertificate& rSubject, const CCertificate& rIssuer,
                                              const CVector<CCertificate>& rvecTrusted, const CString& rstrHost) const
{
    CString strUrl = m_rProvision.GetIssuedCertificateOcspUrl(rIssuer);
    // The URL provisioned for the issuer comes first; the certificate's own is read only when
    // there is none.
    if (CAuthorityInformationAccess access;
        strUrl.IsEmpty() && rSubject.GetAuthorityInformationAccess(&access) != resS_FALSE)
    {
        access.GetOcspAccessLocationUri(&strUrl);
    }

    // An unusable URL gives a result without a query, and the observer is told of it all the same.
    const JxResult res = IsResponderUrl(strUrl)
                             ? rSubject.VerifyRevocationWithOcsp(&rIssuer, rvecTrusted, &strUrl, uOCSP_TIMEOUT_S)
                             : resFE_TAVIKFW_OCSP_INVALIDURL;
    if (ISipGatewayObserver* const pObserver = m_pSipGatewayObserver)
    {
        pObserver->EvTlsConnectionOcspStatus(GetCommonName(rSubject), GetSerialNumber(rSubject), strUrl, rstrHost,
                                             ToOcspStatus(res));
    }
    return res;
}

JxResult CTlsHandshakeValidator::CheckHost(const CCertificate& rCertificate, const CString& rstrHost,
                                           bool bDnsNamesCount) const
{
    const std::vector<CString> vecstrDnsNames = bDnsNamesCount ? GetDnsNames(rstrHost) : std::vector<CString>();
    for (const CString& rstrName : GetHostNames(rCertificate))
    {
        const auto isNamed = [&](const CString& rstrWanted) { return IsSameName(rstrName, rstrWanted); };
        // One match is enough, of any name in the certificate with the host or with a name that
        // DNS gave for it.
        if (isNamed(rstrHost) || std::ranges::any_of(vecstrDnsNames, isNamed))
        {
            return resS_OK;
        }
    }

    const CString strDnsNames = bDnsNamesCount ? " or dns-srv(" + JoinNames(vecstrDnsNames) + ')' : CString();
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_ERROR,
                        "TLS connection not approved because remote certificate does not match host (%s)%s.",
                        rstrHost.CStr(), strDnsNames.CStr());
    // ToReason shows this result as eFOR_ANOTHER_NAME, so a check for something else needs a
    // different one.
    return resFE_TAVIKFW_TLS_SOCK_OUTGOINGACCESSDENIED;
}

} // namespace JxTech
