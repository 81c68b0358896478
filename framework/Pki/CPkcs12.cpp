/*
 * Unpacks a PKCS#12 file into a key, a certificate and further certificates, and builds a
 * certificate chain from them. Both ways of restoring end in the same parse: the one with a
 * provider fetches the pass phrase first and wipes it afterwards. GetCertificateChain needs a
 * certificate and a key from an earlier Restore. The members are changed and read under the mutex
 * of CCrypto.
 */
#include "Pki/CPkcs12.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/COwned.h"

#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/pkcs12.h>

namespace JxTech
{

JxResult CPkcs12::Refuse(const char* pszText, JxResult res) const
{
    return RefuseCrypto(g_stFrameworkPki, this, "CPkcs12", pszText, res);
}

JxResult CPkcs12::Restore(const CBlob* pData, const char* pszPassPhrase)
{
    if (pData == nullptr)
    {
        return Refuse("Restore-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    const unsigned char* puDer = pData->GetFirstIndexPtr();
    // The decoder moves the pointer it is given, hence the local one; empty data does not reach it
    // and is refused below.
    const COwned<PKCS12, PKCS12_free> pPkcs12(pData->IsEmpty() ? nullptr
                                                               : d2i_PKCS12(nullptr, &puDer, pData->GetSize()));
    if (pPkcs12 == nullptr)
    {
        return Refuse("Restore-Invalid pPkcs12 value.", resFE_FAIL);
    }
    EVP_PKEY* pKey = nullptr;
    X509* pX509 = nullptr;
    STACK_OF(X509)* pAuthorities = nullptr;
    if (PKCS12_parse(pPkcs12.get(), pszPassPhrase, &pKey, &pX509, &pAuthorities) != 1)
    {
        return Refuse("Restore-Parsing error.", resFE_FAIL);
    }
    ERR_clear_error();

    // Taken only now, so that decoding and decrypting the file do not hold up others who need this
    // mutex.
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    if (pKey != nullptr)
    {
        m_privateKey.SetKey(pKey);
        // The parse handed over a reference, which is given up once the member has taken the key.
        EVP_PKEY_free(pKey);
    }
    if (pX509 != nullptr)
    {
        m_certificate = CCertificate(pX509);
        X509_free(pX509);
    }
    if (pAuthorities != nullptr)
    {
        m_vecAuthorities.EraseAll();
        for (int n = 0; n < sk_X509_num(pAuthorities); ++n)
        {
            m_vecAuthorities.Append(CCertificate(sk_X509_value(pAuthorities, n)));
        }
        sk_X509_pop_free(pAuthorities, X509_free);
    }
    return resS_OK;
}

JxResult CPkcs12::Restore(const CBlob* pData, IPassPhraseProvider* pProvider, void* pOpaque)
{
    if (pData == nullptr || pProvider == nullptr)
    {
        return Refuse("Restore-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    CBlob blobPassPhrase;
    JxResult res = pProvider->GetPassPhrase(pOpaque, &blobPassPhrase);
    if (JxFailed(res))
    {
        return res;
    }
    const bool bHasPassPhrase = !blobPassPhrase.IsEmpty();
    if (bHasPassPhrase)
    {
        res = blobPassPhrase.Append("", 1); // The provider gives it without a NUL.
    }
    if (JxSucceeded(res))
    {
        res =
            Restore(pData, bHasPassPhrase ? reinterpret_cast<const char*>(blobPassPhrase.GetFirstIndexPtr()) : nullptr);
    }
    // Also reached when the parse fails. Unlike a plain memset, this call is not optimised away
    // before the buffer is released.
    OPENSSL_cleanse(blobPassPhrase.GetFirstIndexPtr(), blobPassPhrase.GetSize());
    return res;
}

JxResult CPkcs12::GetCertificateChain(CCertificateChain* pChain) const
{
    if (pChain == nullptr)
    {
        return Refuse("GetCertificateChain-Invalid parameter.", resFE_INVALID_ARGUMENT);
    }
    CMutexLock lock(CCrypto::Instance()->GetMutex());
    if (m_certificate.IsEmpty() || m_privateKey.IsEmpty())
    {
        return Refuse("GetCertificateChain-Invalid state.", resFE_INVALID_STATE);
    }
    // The method is const, so the key is attached to a local copy.
    CCertificate certificate = m_certificate;
    certificate.SetPrivateKey(&m_privateKey);
    // Emptied only after the checks above, so a refusal leaves the caller's chain as it was. The
    // end entity goes in first, because the authorities extend the chain upwards from it.
    pChain->EraseAll();
    const JxResult res = pChain->Extend(&certificate, true);
    return JxFailed(res) ? res : pChain->Extend(&m_vecAuthorities, true, true);
}

} // namespace JxTech
