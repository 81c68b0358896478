#pragma once

#include "Pki/CCertificateChain.h"

namespace JxTech
{

// Judges certificate chains against trusted and refused certificates and a point in time.
//
// Set the lists before other threads validate with it.
class CCertificateChainValidation
{
public:
    JxResult SetTrustedCertificates(const CVector<CCertificate>* pvecCertificates);
    JxResult SetUntrustedCertificates(const CVector<CCertificate>* pvecCertificates);

    // resS_TRUE or resS_FALSE; resS_OK for an empty chain. Null lists stand for the object's own, a null time
    // for now. A trusted certificate anchors the chain: nothing above it is looked at.
    JxResult Validate(const CCertificateChain* pChain, const CVector<CCertificate>* pvecTrusted = nullptr,
                      const CVector<CCertificate>* pvecUntrusted = nullptr, const CTime* pTime = nullptr) const;

    // Both ends of the validity period count as valid.
    JxResult IsCertificateTimeValid(const CTime* pTime, const CCertificate* pCertificate) const;
    JxResult IsCertificateInVector(const CVector<CCertificate>* pvecCertificates,
                                   const CCertificate* pCertificate) const;
    JxResult FindIssuerCertificateInVector(const CVector<CCertificate>* pvecCertificates,
                                           const CCertificate* pCertificate, CCertificate* pIssuer) const;

private:
    JxResult Refuse(const char* pszText, JxResult res) const;
    JxResult CheckConstraints(const CCertificate& rCertificate, unsigned uIndex) const;

    CVector<CCertificate> m_vecTrusted;
    CVector<CCertificate> m_vecUntrusted;
};

} // namespace JxTech
