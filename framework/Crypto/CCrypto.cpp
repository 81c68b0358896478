/*
 * Starts the crypto library by loading its providers, and gives the other crypto classes one way
 * to report failures and to count references on keys and certificates. InitializeCCrypto belongs
 * before the first digest or MAC, because CHash and CHMac keep the methods they fetch at first
 * use. The Refuse functions trace, empty the thread's error queue and pass the result through, so
 * that callers can fail in one return statement.
 */
#include "Crypto/CCrypto.h"

#include "Crypto/COpenSslRef.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/provider.h>
#include <openssl/x509.h>

namespace JxTech
{

constinit CCrypto CCrypto::ms_instance;

JxResult InitializeCCrypto(bool bFips)
{
    // Loaded once, and held for the life of the process whatever the framework does.
    bool bLoaded;
    if (bFips)
    {
        // The base provider adds the key encoders and decoders that fips does not bring, so either
        // one missing makes the result resFE_FAIL.
        static OSSL_PROVIDER* const apProviders[] = {OSSL_PROVIDER_load(nullptr, "fips"),
                                                     OSSL_PROVIDER_load(nullptr, "base")};
        bLoaded = apProviders[0] != nullptr && apProviders[1] != nullptr &&
                  EVP_default_properties_enable_fips(nullptr, 1) == 1;
    }
    else
    {
        // Older key files and Blowfish need "legacy", which may be missing. Loaded alone it would hide the rest.
        static OSSL_PROVIDER* const apProviders[] = {OSSL_PROVIDER_load(nullptr, "default"),
                                                     OSSL_PROVIDER_load(nullptr, "legacy")};
        bLoaded = apProviders[0] != nullptr;
    }
    // A missing legacy provider is no failure, but its load error would stay queued on this
    // thread.
    ERR_clear_error();
    return bLoaded ? resS_OK : resFE_FAIL;
}

JxResult RefuseCrypto(const SJxTraceNode& rstNode, const void* pObject, const char* pszClass, const char* pszText,
                      JxResult res)
{
    JxTrace2(nullptr, rstNode, "%s(%p)::%s", pszClass, pObject, pszText);
    ERR_clear_error();
    return res;
}

JxResult RefuseCryptoWithError(const SJxTraceNode& rstNode, const void* pObject, const char* pszClass,
                               const char* pszText, JxResult res)
{
    char szError[256];
    // The error is only peeked at, and must be turned to text before the queue is emptied below.
    ERR_error_string_n(ERR_peek_last_error(), szError, sizeof(szError));
    JxTrace2(nullptr, rstNode, "%s(%p)::%s \"%s\"", pszClass, pObject, pszText, szError);
    ERR_clear_error();
    return res;
}

JxResult CheckCrypto(const SJxTraceNode& rstNode, const void* pObject, const char* pszClass, const char* pszOperation,
                     bool bHasArguments, bool bHasObject)
{
    if (bHasArguments && bHasObject)
    {
        return resS_OK;
    }
    // Arguments come first: when both are missing the answer is resFE_INVALID_ARGUMENT.
    JxTrace2(nullptr, rstNode, "%s(%p)::%s-Invalid %s.", pszClass, pObject, pszOperation,
             bHasArguments ? "state" : "argument");
    return bHasArguments ? resFE_INVALID_STATE : resFE_INVALID_ARGUMENT;
}

void AddOpenSslRef(EVP_PKEY* p)
{
    EVP_PKEY_up_ref(p);
}
void AddOpenSslRef(X509* p)
{
    X509_up_ref(p);
}
void ReleaseOpenSslRef(EVP_PKEY* p)
{
    EVP_PKEY_free(p);
}
void ReleaseOpenSslRef(X509* p)
{
    X509_free(p);
}

} // namespace JxTech
