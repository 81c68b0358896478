/*
 * Takes the certificates out of a PKCS#7 container and hands out a copy of the list. Restore
 * decodes the data, finds the certificate set and stores its content; GetCertificates reads the
 * list under the same mutex. The certificates are taken as they stand: no signature is checked
 * here.
 */
#include "Pki/CPkcs7.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/COwned.h"

#include <openssl/pkcs7.h>
#include <openssl/x509.h>

namespace JxTech
{

JxResult CPkcs7::Refuse(const char* pszText, JxResult res) const
{
    return RefuseCrypto(g_stFrameworkPki, this, "CPkcs7", pszText, res);
}

JxResult CPkcs7::Restore(const CBlob* pData)
{
    if (pData == nullptr)
    {
        return Refuse("Restore-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    const unsigned char* puDer = pData->GetFirstIndexPtr();
    const COwned<PKCS7, PKCS7_free> pPkcs7(pData->IsEmpty() ? nullptr : d2i_PKCS7(nullptr, &puDer, pData->GetSize()));
    if (pPkcs7 == nullptr)
    {
        return Refuse("Restore-Invalid pPkcs7 value.", resFE_FAIL);
    }

    const STACK_OF(X509)* pSet = nullptr;
    // The content is a union, so its type must be known before a member is read. Other types, such
    // as plain data, leave pSet null.
    if (PKCS7_type_is_signed(pPkcs7.get()) && pPkcs7->d.sign != nullptr)
    {
        pSet = pPkcs7->d.sign->cert;
    }
    else if (PKCS7_type_is_signedAndEnveloped(pPkcs7.get()) && pPkcs7->d.signed_and_enveloped != nullptr)
    {
        pSet = pPkcs7->d.signed_and_enveloped->cert;
    }

    JxResult res = resS_OK;
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    // A container without a certificate set is no error; it empties the list and succeeds.
    if (pSet == nullptr)
    {
        m_vecCertificates.EraseAll();
    }
    else
    {
        CVector<CCertificate> vecNew;
        // Gathered apart first, so that a failed append leaves the stored list as it was.
        for (int n = 0; n < sk_X509_num(pSet) && JxSucceeded(res); ++n)
        {
            res = vecNew.Append(CCertificate(sk_X509_value(pSet, n)));
        }
        res = JxFailed(res) ? res : m_vecCertificates.Merge(0, vecNew);
    }
    return res;
}

JxResult CPkcs7::GetCertificates(CVector<CCertificate>* pvecCertificates) const
{
    if (pvecCertificates == nullptr)
    {
        return Refuse("GetCertificates-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    *pvecCertificates = m_vecCertificates;
    return resS_OK;
}

} // namespace JxTech
