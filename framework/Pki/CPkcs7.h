#pragma once

#include "Pki/CCertificate.h"

namespace JxTech
{

// Reads the certificates out of a PKCS#7 structure.
class CPkcs7
{
public:
    // New certificates go in front of those already held; a structure that has no set of them empties the list.
    JxResult Restore(const CBlob* pData);

    JxResult GetCertificates(CVector<CCertificate>* pvecCertificates) const;

private:
    JxResult Refuse(const char* pszText, JxResult res) const;

    CVector<CCertificate> m_vecCertificates;
};

} // namespace JxTech
