/*
 * Decides whether a certificate chain leads to a trusted certificate. Validate copies the chain
 * and walks it from the end entity upwards, applying the list lookups, the time check and
 * CheckConstraints to a certificate before verifying its signature with the next one or, at the
 * top, with an issuer found among the trusted ones. The walk ends at the first refusal or at the
 * first trusted certificate. The two stored lists are defaults for callers that pass none of their
 * own. The helpers answer resS_TRUE or resS_FALSE, and a failure code when the question itself
 * could not be answered.
 */
#include "Pki/CCertificateChainValidation.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Time/CTime.h"

namespace JxTech
{

JxResult CCertificateChainValidation::Refuse(const char* pszText, JxResult res) const
{
    return RefuseCrypto(g_stFrameworkPki, this, "CCertificateChainValidationOpenSsl", pszText, res);
}

JxResult CCertificateChainValidation::SetTrustedCertificates(const CVector<CCertificate>* pvecCertificates)
{
    if (pvecCertificates == nullptr)
    {
        return Refuse("SetTrustedCertificates-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    // Replaces the earlier list with a copy rather than adding to it.
    m_vecTrusted = *pvecCertificates;
    return resS_OK;
}

JxResult CCertificateChainValidation::SetUntrustedCertificates(const CVector<CCertificate>* pvecCertificates)
{
    if (pvecCertificates == nullptr)
    {
        return Refuse("SetUntrustedCertificates-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    m_vecUntrusted = *pvecCertificates;
    return resS_OK;
}

JxResult CCertificateChainValidation::IsCertificateTimeValid(const CTime* pTime, const CCertificate* pCertificate) const
{
    if (pTime == nullptr || pCertificate == nullptr)
    {
        return Refuse("IsCertificateTimeValid-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    CTime notBefore(false);
    CTime notAfter(false);
    JxResult res = pCertificate->GetNotBeforeTime(&notBefore);
    // The second time is read only if the first succeeded, so the first failure is the one
    // returned.
    res = JxFailed(res) ? res : pCertificate->GetNotAfterTime(&notAfter);
    if (JxFailed(res))
    {
        return res;
    }
    const int64_t nMoment = pTime->GetMoment(true);
    // Both limits belong to the period: a moment equal to either of them is still valid.
    return notBefore.GetMoment(true) <= nMoment && nMoment <= notAfter.GetMoment(true) ? resS_TRUE : resS_FALSE;
}

JxResult CCertificateChainValidation::IsCertificateInVector(const CVector<CCertificate>* pvecCertificates,
                                                            const CCertificate* pCertificate) const
{
    if (pvecCertificates == nullptr || pCertificate == nullptr)
    {
        return Refuse("IsCertificateInVector-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    for (const CCertificate& rCertificate : *pvecCertificates)
    {
        // Compares the certificates themselves; attached private keys make no difference.
        if (rCertificate == *pCertificate)
        {
            return resS_TRUE;
        }
    }
    return resS_FALSE;
}

JxResult CCertificateChainValidation::FindIssuerCertificateInVector(const CVector<CCertificate>* pvecCertificates,
                                                                    const CCertificate* pCertificate,
                                                                    CCertificate* pIssuer) const
{
    if (pvecCertificates == nullptr || pCertificate == nullptr || pIssuer == nullptr)
    {
        return Refuse("FindIssuerCertificateInVector-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    for (const CCertificate& rCertificate : *pvecCertificates)
    {
        // Matches by names, key identifiers and key usage only, which is why Validate verifies the
        // signature with the issuer found.
        const JxResult res = pCertificate->IsIssuedBy(&rCertificate);
        if (res == resS_TRUE)
        {
            *pIssuer = rCertificate;
        }
        // Only resS_FALSE lets the search go on. A failure ends it too, and later certificates are
        // then not tried; pIssuer is written on a match alone.
        if (res != resS_FALSE)
        {
            return res;
        }
    }
    return resS_FALSE;
}

// Whether the certificate may stand at its place: resS_TRUE or resS_FALSE.
JxResult CCertificateChainValidation::CheckConstraints(const CCertificate& rCertificate, unsigned uIndex) const
{
    CKeyUsage usage;
    // Without a Key Usage extension this stays resS_FALSE, and the certificate is treated below as
    // one that does not claim the right to sign certificates.
    JxResult resSigns = rCertificate.GetKeyUsageExtension(&usage);
    if (resSigns == resS_TRUE)
    {
        resSigns = usage.GetFlag(CKeyUsage::eKEY_CERTIFICATE_SIGNING);
    }
    CBasicConstraints constraints;
    const JxResult resHasConstraints = rCertificate.GetBasicConstraintsExtension(&constraints);
    if (JxFailed(resSigns) || JxFailed(resHasConstraints))
    {
        return JxRGetWorstOf(resSigns, resHasConstraints);
    }
    const bool bSigns = resSigns == resS_TRUE;
    if (resHasConstraints == resS_FALSE)
    {
        // Only the end entity may lack the extension; from index 1 on a certificate acts as an
        // issuer and has to show that it is an authority.
        return uIndex == 0 ? resS_TRUE
                           : Refuse("Validate- Certificate does not have a Basic Constraints extension.", resS_FALSE);
    }
    // A certificate that claims the right to sign must mark its Basic Constraints as critical,
    // wherever it stands in the chain.
    if (bSigns && constraints.IsCritical() != resS_TRUE)
    {
        return resS_FALSE;
    }

    unsigned uPathLength = 0;
    const JxResult resAuthority = constraints.IsACertificateAuthority();
    // The length has a meaning only when the answer is resS_TRUE; otherwise uPathLength stays out
    // of the checks below.
    const JxResult resLimited = constraints.GetPathLengthConstraint(&uPathLength);
    if (JxFailed(resAuthority) || JxFailed(resLimited))
    {
        return JxRGetWorstOf(resAuthority, resLimited);
    }
    const bool bAuthority = resAuthority == resS_TRUE;
    const bool bLimited = resLimited == resS_TRUE;
    if (uIndex > 0 && !bAuthority)
    {
        return Refuse("Validate- Intermediate certificate is having CA flag of Basic Constraints extension not set.",
                      resS_FALSE);
    }
    // Reached in practice for the end entity, since higher certificates without the CA flag were
    // refused just above.
    if (bSigns && !bAuthority)
    {
        return Refuse("Validate- Certificate Signing flag is set while having the CA flag of the Basic Constraints "
                      "extension is not set.",
                      resS_FALSE);
    }
    // A path length makes sense only for an authority that may sign, so a limit without both marks
    // is refused even on the end entity.
    if (bLimited && !(bAuthority && bSigns))
    {
        return Refuse("Validate- Path Length Constraint of the Basic Constraints extension is set while having the CA "
                      "flag of the Basic Constraints "
                      "extension is not set or the Certificate Signing flag of the Key Usage extension is not set.",
                      resS_FALSE);
    }
    // Between this certificate and the end entity stand uIndex - 1 others.
    if (bLimited && uint64_t{uPathLength} + 1 < uIndex)
    {
        // A limit of 1 at index 3 ends here, as 1 + 1 < 3: two certificates stand in between. At
        // index 2 it is met, since 2 < 2 is false. The sum is taken in 64 bits so that the largest
        // limit does not wrap round to 0.
        return Refuse("Validate- Path Length Constraint of the Basic Constraints extension is set and the path legth "
                      "is longer than the fixed value.",
                      resS_FALSE);
    }
    return resS_TRUE;
}

JxResult CCertificateChainValidation::Validate(const CCertificateChain* pChain,
                                               const CVector<CCertificate>* pvecTrusted,
                                               const CVector<CCertificate>* pvecUntrusted, const CTime* pTime) const
{
    if (pChain == nullptr)
    {
        return Refuse("Validate-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    // Only null selects the stored list; an empty vector is used as given and means that nothing
    // is listed.
    const CVector<CCertificate>& rvecTrusted = pvecTrusted == nullptr ? m_vecTrusted : *pvecTrusted;
    const CVector<CCertificate>& rvecUntrusted = pvecUntrusted == nullptr ? m_vecUntrusted : *pvecUntrusted;
    // Read once, so that all certificates are judged at the same moment.
    const CTime now(true);
    CVector<CCertificate> vecChain;
    // The walk uses this copy, so changes to the chain by other threads do not affect it.
    pChain->GetCertificates(&vecChain);

    for (unsigned u = 0; u < vecChain.GetSize(); ++u)
    {
        const CCertificate& rCertificate = *vecChain[u];
        // Comes first, so a certificate on both lists is refused.
        if (IsCertificateInVector(&rvecUntrusted, &rCertificate) == resS_TRUE)
        {
            return Refuse("Validate- Certificate is present in the list of untrusted certificates.", resS_FALSE);
        }
        // Trust ends the walk at once: the time, constraints and signature of this certificate are
        // not examined, nor is anything above it.
        if (IsCertificateInVector(&rvecTrusted, &rCertificate) == resS_TRUE)
        {
            return resS_TRUE;
        }
        // Must follow the trusted lookup, or a trusted root would be refused here. A failure to
        // answer is treated like a self-issued certificate.
        if (rCertificate.IsIssuedBy(&rCertificate) != resS_FALSE)
        {
            return Refuse("Validate- Certificate is a self signed certificate.", resS_FALSE);
        }
        JxResult res = IsCertificateTimeValid(pTime == nullptr ? &now : pTime, &rCertificate);
        if (res != resS_TRUE)
        {
            // Passes on res, so the caller can tell an expired certificate, resS_FALSE, from a
            // time that could not be read.
            return Refuse("Validate- Time period of the certification is invalid.", res);
        }
        res = CheckConstraints(rCertificate, u);
        if (res != resS_TRUE)
        {
            return res;
        }

        // The highest certificate has no issuer in the chain, so its issuer is sought among the
        // trusted ones.
        const bool bHighest = u + 1 == vecChain.GetSize();
        CCertificate issuer;
        if (!bHighest)
        {
            issuer = *vecChain[u + 1];
        }
        else if (FindIssuerCertificateInVector(&rvecTrusted, &rCertificate, &issuer) != resS_TRUE)
        {
            return Refuse("Validate- Certificate is not among trusted certificates.", resS_FALSE);
        }
        // Any failure to verify, whatever its cause, becomes the answer resS_FALSE.
        if (JxFailed(rCertificate.VerifySignature(&issuer)))
        {
            return Refuse("Validate- Certificate signature cannot be verified.", resS_FALSE);
        }
        if (bHighest)
        {
            return resS_TRUE;
        }
    }
    // Only an empty chain gets here, because the turn of the highest certificate always returns.
    return resS_OK;
}

} // namespace JxTech
