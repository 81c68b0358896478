/*
 * Computes keyed digests with the library's HMAC. The constructor prepares a context for one
 * digest, and Begin, Update and End run a message through it, with m_bRunning keeping them in that
 * order. m_auKey and m_uKeySize remember the key that the context was last set up with, so that a
 * Begin with the same key can skip the key setup. The CBlob overloads pass on to the pointer ones,
 * where the checks are.
 */
#include "Crypto/CHMac.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/CCrypto.h"

#include <cstring>
#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>

namespace JxTech
{

namespace
{

// A context of the digest without a key.
EVP_MAC_CTX* NewContext(CHash::EAlgorithm eAlgorithm)
{
    static EVP_MAC* const pMethod = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    const char* const pszDigest = eAlgorithm == CHash::eHASH_MD5    ? "MD5"
                                  : eAlgorithm == CHash::eHASH_SHA1 ? "SHA1"
                                                                    : "SHA256";
    const OSSL_PARAM astParameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, const_cast<char*>(pszDigest), 0),
        OSSL_PARAM_construct_end()};

    EVP_MAC_CTX* const pContext = EVP_MAC_CTX_new(pMethod);
    // A context that does not take the digest is freed and null returned, which Begin later
    // answers with resFE_FAIL.
    if (pContext != nullptr && EVP_MAC_CTX_set_params(pContext, astParameters) != 1)
    {
        EVP_MAC_CTX_free(pContext);
        return nullptr;
    }
    return pContext;
}

JxResult Refuse(const CHMac* pThis, const char* pszText, JxResult res)
{
    return RefuseCrypto(g_stFrameworkCrypto, pThis, "CHMac", pszText, res);
}

} // namespace

CHMac::CHMac(CHash::EAlgorithm eAlgorithm) : m_eAlgorithm(eAlgorithm), m_pContext(NewContext(eAlgorithm)) {}

CHMac::~CHMac()
{
    EVP_MAC_CTX_free(m_pContext);
    // A copy of the caller's key may be in here. Unlike a memset just before the object ends,
    // OPENSSL_cleanse is not optimised away.
    OPENSSL_cleanse(m_auKey, sizeof(m_auKey));
}

unsigned CHMac::GetDigestSize() const
{
    return m_eAlgorithm == CHash::eHASH_MD5 ? 16 : m_eAlgorithm == CHash::eHASH_SHA1 ? 20 : 32;
}

JxResult CHMac::Begin(const uint8_t* puKey, unsigned uKeySize, CHash::EAlgorithm eAlgorithm)
{
    // Cleared first, so that after a refused Begin the old message cannot go on.
    m_bRunning = false;
    if (eAlgorithm != CHash::eHASH_DEFAULT && eAlgorithm != m_eAlgorithm)
    {
        return Refuse(this, "Begin-Unsupported algorithm.", resFE_INVALID_ARGUMENT);
    }
    if (puKey == nullptr || m_pContext == nullptr)
    {
        return Refuse(this, "Begin-Key is NULL.", resFE_FAIL);
    }

    const bool bSameKey = uKeySize == m_uKeySize && std::memcmp(puKey, m_auKey, uKeySize) == 0;
    // A null key makes the library start a new message with the key it already holds.
    if (EVP_MAC_init(m_pContext, bSameKey ? nullptr : puKey, bSameKey ? 0 : uKeySize, nullptr) != 1)
    {
        // The context may no longer hold the remembered key, so the next Begin must pass its key
        // in full.
        m_uKeySize = uNO_KEY;
        return Refuse(this, "Begin-Failure.", resFE_FAIL);
    }
    if (!bSameKey)
    {
        // A key of 64 bytes is remembered. For one of 65 the size becomes uNO_KEY and nothing is
        // copied, so the next Begin with it sets the key up again.
        m_uKeySize = uKeySize <= uMAX_REMEMBERED_KEY_SIZE ? uKeySize : uNO_KEY;
        std::memcpy(m_auKey, puKey, uKeySize <= uMAX_REMEMBERED_KEY_SIZE ? uKeySize : 0);
    }
    m_bRunning = true;
    return resS_OK;
}

JxResult CHMac::Begin(const CBlob* pKey, CHash::EAlgorithm eAlgorithm)
{
    return Begin(pKey == nullptr ? nullptr : pKey->GetFirstIndexPtr(), pKey == nullptr ? 0 : pKey->GetSize(),
                 eAlgorithm);
}

JxResult CHMac::Update(const uint8_t* puData, unsigned uSize)
{
    if (puData == nullptr || !m_bRunning)
    {
        return Refuse(this, "Update-Invalid argument or state.", resFE_FAIL);
    }
    return EVP_MAC_update(m_pContext, puData, uSize) == 1 ? resS_OK : Refuse(this, "Update-Failure.", resFE_FAIL);
}

JxResult CHMac::Update(const CBlob* pData)
{
    return Update(pData == nullptr ? nullptr : pData->GetFirstIndexPtr(), pData == nullptr ? 0 : pData->GetSize());
}

JxResult CHMac::End(uint8_t* puMac)
{
    if (puMac == nullptr || !m_bRunning)
    {
        return Refuse(this, "End-Invalid argument or state.", resFE_FAIL);
    }
    // The context is used up by the final step, so another End needs a new Begin.
    m_bRunning = false;
    size_t uSize = 0;
    return EVP_MAC_final(m_pContext, puMac, &uSize, GetDigestSize()) == 1 ? resS_OK
                                                                          : Refuse(this, "End-Failure.", resFE_FAIL);
}

JxResult CHMac::End(CBlob* pMac)
{
    uint8_t auMac[CHash::uMAX_DIGEST_SIZE];
    // A null pMac goes on as null and is refused by the other End, so pMac is touched only after
    // success.
    const JxResult res = End(pMac == nullptr ? nullptr : auMac);
    if (JxFailed(res))
    {
        return res;
    }
    pMac->EraseAll();
    return pMac->Append(auMac, GetDigestSize());
}

} // namespace JxTech
