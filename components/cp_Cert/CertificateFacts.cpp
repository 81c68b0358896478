#include "cp_Cert/CertificateFacts.h"

#include "Time/CTime.h"

namespace JxTech
{

namespace
{

// In the order of their bits; the extended ones follow the others.
constexpr unsigned auKEY_USAGES[] = {
    CKeyUsage::eDIGITAL_SIGNATURE, CKeyUsage::eNON_REPUDIATION, CKeyUsage::eKEY_ENCIPHERMENT,
    CKeyUsage::eDATA_ENCIPHERMENT, CKeyUsage::eKEY_AGREEMENT,   CKeyUsage::eKEY_CERTIFICATE_SIGNING,
    CKeyUsage::eCRL_SIGNING,       CKeyUsage::eENCIPHER_ONLY,   CKeyUsage::eDECIPHER_ONLY};
constexpr unsigned auPURPOSES[] = {CExtendedKeyUsage::eSERVER_AUTHENTICATION, CExtendedKeyUsage::eCLIENT_AUTHENTICATION,
                                   CExtendedKeyUsage::eCODE_SIGNING,          CExtendedKeyUsage::eEMAIL_PROTECTION,
                                   CExtendedKeyUsage::eTIME_STAMPING,         CExtendedKeyUsage::eOCSP_SIGNING};

int64_t GetEnd(const CCertificate& rCertificate)
{
    CTime end(false);
    return JxSucceeded(rCertificate.GetNotAfterTime(&end)) ? end.GetMoment(true) : 0;
}

} // namespace

bool IsValidNow(const CCertificate& rCertificate)
{
    const int64_t nNow = CTime(true).GetMoment(true);
    CTime begin(false);
    return JxSucceeded(rCertificate.GetNotBeforeTime(&begin)) && begin.GetMoment(true) < nNow &&
           nNow < GetEnd(rCertificate);
}

bool ExpiresLater(const CCertificate& rFirst, const CCertificate& rSecond)
{
    return GetEnd(rFirst) > GetEnd(rSecond);
}

bool IsAuthority(const CCertificate& rCertificate)
{
    CBasicConstraints constraints;
    return rCertificate.GetBasicConstraintsExtension(&constraints) == resS_TRUE &&
           constraints.IsACertificateAuthority() == resS_TRUE;
}

bool HasPurpose(const CCertificate& rCertificate, unsigned uPurpose)
{
    CExtendedKeyUsage usage;
    return rCertificate.GetExtendedKeyUsageExtension(&usage) == resS_TRUE && usage.GetFlag(uPurpose) == resS_TRUE;
}

bool HasKeyUsages(const CCertificate& rCertificate, unsigned uKeyUsages)
{
    CKeyUsage usage;
    bool bHasAll = uKeyUsages == 0 || rCertificate.GetKeyUsageExtension(&usage) == resS_TRUE;
    for (const unsigned uFlag : auKEY_USAGES)
    {
        bHasAll = bHasAll && ((uKeyUsages & 1) == 0 || usage.GetFlag(uFlag) == resS_TRUE);
        uKeyUsages >>= 1;
    }
    for (const unsigned uPurpose : auPURPOSES)
    {
        bHasAll = bHasAll && ((uKeyUsages & 1) == 0 || HasPurpose(rCertificate, uPurpose));
        uKeyUsages >>= 1;
    }
    return bHasAll;
}

} // namespace JxTech
