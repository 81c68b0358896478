/*
 * Writes private keys as PEM or DER and reads them back. StorePem hands WriteKey to WritePem and
 * RestorePem hands ReadKey to ReadPem, each with an untyped pointer to the pass phrase or its
 * source. For an encrypted key the library calls GetPassPhrase, which takes the phrase from a
 * provider or from a string.
 */
#include "Crypto/CPrivateKey.h"

#include "Basic/FrameworkTraceNodes.h"

#include <cstring>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

namespace JxTech
{

namespace
{

// Where the pass phrase of a restore comes from.
struct SPassPhraseSource
{
    // Used only when m_pProvider is null.
    const char* m_pszPassPhrase;
    IPassPhraseProvider* m_pProvider;
    void* m_pOpaque;
};

int GetPassPhrase(char* pcBuffer, int nSize, int, void* pContext)
{
    const SPassPhraseSource& rstSource = *static_cast<const SPassPhraseSource*>(pContext);
    CBlob blob;
    if (rstSource.m_pProvider != nullptr)
    {
        if (JxFailed(rstSource.m_pProvider->GetPassPhrase(rstSource.m_pOpaque, &blob)))
        {
            // A negative length tells the library that there is no phrase, and it gives up on the
            // key.
            return -1;
        }
    }
    else if (rstSource.m_pszPassPhrase == nullptr)
    {
        return -1;
    }
    const std::string_view passPhrase = rstSource.m_pProvider != nullptr ? blob.View() : rstSource.m_pszPassPhrase;
    int nLength = -1;
    // The phrase is handed over by length without a terminating zero, so one of exactly nSize
    // bytes still fits. A longer one is refused, as a shortened phrase would be a wrong one.
    if (passPhrase.size() <= static_cast<size_t>(nSize))
    {
        passPhrase.copy(pcBuffer, passPhrase.size());
        nLength = static_cast<int>(passPhrase.size());
    }
    else
    {
        JxTrace2(nullptr, g_stFrameworkCrypto, "CPrivateKeyOpenSsl(static)::pem_password_cb-Invalid blob size.");
    }
    if (!blob.IsEmpty())
    {
        // Wipes the provider's phrase from this blob before its memory is given back.
        OPENSSL_cleanse(blob.GetFirstIndexPtr(), blob.GetSize());
    }
    return nLength;
}

int WriteKey(BIO* pBio, EVP_PKEY* pKey, const void* pPassPhrase)
{
    const char* const pszPassPhrase = static_cast<const char*>(pPassPhrase);
    if (pszPassPhrase == nullptr)
    {
        // Newer algorithms have no traditional form.
        return PEM_write_bio_PrivateKey_traditional(pBio, pKey, nullptr, nullptr, 0, nullptr, nullptr) == 1 ||
               PEM_write_bio_PrivateKey(pBio, pKey, nullptr, nullptr, 0, nullptr, nullptr) == 1;
    }
    // The traditional form would derive its key from the pass phrase with a single round of MD5.
    return PEM_write_bio_PKCS8PrivateKey(pBio, pKey, EVP_aes_256_cbc(), pszPassPhrase,
                                         static_cast<int>(std::strlen(pszPassPhrase)), nullptr, nullptr);
}

// There is always a callback: without one the library would ask on the terminal, and wait.
EVP_PKEY* ReadKey(BIO* pBio, void* pSource)
{
    return PEM_read_bio_PrivateKey(pBio, nullptr, GetPassPhrase, pSource);
}

} // namespace

JxResult CPrivateKey::StorePem(CBlob* pBlob, const char* pszPassPhrase) const
{
    return WritePem(pBlob, WriteKey, pszPassPhrase);
}

JxResult CPrivateKey::Store(CBlob* pBlob, EEncoding eEncoding, const char* pszPassPhrase) const
{
    switch (eEncoding)
    {
    case eENCODING_DER:
        // StoreDer takes no pass phrase, so pszPassPhrase has no effect here.
        return StoreDer(pBlob);
    case eENCODING_PEM:
        return StorePem(pBlob, pszPassPhrase);
    }
    return Refuse("Store-Unknown encoding.", resFE_FAIL);
}

JxResult CPrivateKey::RestorePem(const CBlob* pBlob, const char* pszPassPhrase)
{
    SPassPhraseSource stSource{pszPassPhrase, nullptr, nullptr};
    return ReadPem(pBlob, ReadKey, &stSource);
}

JxResult CPrivateKey::RestorePem(const CBlob* pBlob, IPassPhraseProvider* pProvider, void* pOpaque)
{
    // Without a provider, pOpaque is itself the pass phrase as a zero-terminated string. With both
    // null, GetPassPhrase answers -1, so only unencrypted keys can be read.
    SPassPhraseSource stSource{pProvider == nullptr ? static_cast<const char*>(pOpaque) : nullptr, pProvider, pOpaque};
    return ReadPem(pBlob, ReadKey, &stSource);
}

JxResult CPrivateKey::Restore(const CBlob* pBlob, EAlgorithm eAlgorithm, IPassPhraseProvider* pProvider, void* pOpaque)
{
    // PEM is tried first. After any failure, a wrong pass phrase included, the blob is tried as
    // DER, and the caller gets the result of that second attempt. eAlgorithm matters only there.
    const JxResult res = RestorePem(pBlob, pProvider, pOpaque);
    return JxSucceeded(res) ? res : RestoreDer(pBlob, eAlgorithm);
}

} // namespace JxTech
