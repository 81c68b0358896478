/*
 * Computes MD5, SHA-1 and SHA-256 digests with the library. GetDigest supplies the method, size
 * and trace name for an object's algorithm, and Begin, Update and End pass a message through the
 * object's context. m_bRunning is set by Begin or CopyState and cleared by End, and Update and End
 * refuse to work without it.
 */
#include "Crypto/CHash.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/CCrypto.h"

#include <openssl/evp.h>

namespace JxTech
{

namespace
{

struct SDigest
{
    const char* m_pszClass;  // In traces.
    const EVP_MD* m_pMethod; // Looking one up takes longer than hashing a packet.
    // Kept here so that GetDigestSize does not depend on the method, which may be null.
    unsigned m_uSize;
};

// All three methods are fetched on the first call and kept. One that the loaded providers lack
// stays null, as MD5 does with the FIPS provider alone, and Begin then refuses.
const SDigest& GetDigest(CHash::EAlgorithm eAlgorithm)
{
    static const SDigest stMD5{"CMd5TavikFw", EVP_MD_fetch(nullptr, "MD5", nullptr), 16};
    static const SDigest stSHA1{"CSha1OpenSsl", EVP_MD_fetch(nullptr, "SHA1", nullptr), 20};
    static const SDigest stSHA256{"CSha2OpenSsl", EVP_MD_fetch(nullptr, "SHA256", nullptr), 32};
    return eAlgorithm == CHash::eHASH_MD5 ? stMD5 : eAlgorithm == CHash::eHASH_SHA1 ? stSHA1 : stSHA256;
}

JxResult Refuse(const CHash* pThis, const char* pszText, JxResult res)
{
    return RefuseCrypto(g_stFrameworkCrypto, pThis, GetDigest(pThis->GetAlgorithm()).m_pszClass, pszText, res);
}

} // namespace

CHash::CHash(EAlgorithm eAlgorithm) : m_eAlgorithm(eAlgorithm), m_pContext(EVP_MD_CTX_new()) {}

CHash::CHash(const CHash& rFrom) : CHash(rFrom.m_eAlgorithm)
{
    // The algorithms match here, so only the copy itself can fail; the new object is then not
    // running.
    CopyState(&rFrom);
}

CHash::~CHash()
{
    EVP_MD_CTX_free(m_pContext);
}

unsigned CHash::GetDigestSize() const
{
    return GetDigest(m_eAlgorithm).m_uSize;
}

JxResult CHash::Begin(EAlgorithm eAlgorithm)
{
    if (eAlgorithm != eHASH_DEFAULT && eAlgorithm != m_eAlgorithm)
    {
        return Refuse(this, "Begin-Unsupported algorithm.", resFE_INVALID_ARGUMENT);
    }
    const EVP_MD* const pMethod = GetDigest(m_eAlgorithm).m_pMethod;
    // A Begin in the middle of a message starts over and drops what was hashed so far.
    m_bRunning = m_pContext != nullptr && pMethod != nullptr && EVP_DigestInit_ex2(m_pContext, pMethod, nullptr) == 1;
    return m_bRunning ? resS_OK : Refuse(this, "Begin-The digest is not available.", resFE_FAIL);
}

JxResult CHash::Update(const uint8_t* puData, unsigned uSize)
{
    if (puData == nullptr)
    {
        return Refuse(this, "Update-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (!m_bRunning)
    {
        return Refuse(this, "Update-Invalid state.", resFE_INVALID_STATE);
    }
    return EVP_DigestUpdate(m_pContext, puData, uSize) == 1 ? resS_OK : Refuse(this, "Update-Failure.", resFE_FAIL);
}

JxResult CHash::Update(const CBlob* pData)
{
    return Update(pData == nullptr ? nullptr : pData->GetFirstIndexPtr(), pData == nullptr ? 0 : pData->GetSize());
}

JxResult CHash::End(uint8_t* puDigest)
{
    if (puDigest == nullptr)
    {
        return Refuse(this, "End-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (!m_bRunning)
    {
        return Refuse(this, "End-Invalid state.", resFE_INVALID_STATE);
    }
    // Nothing can be added to a finished digest, so the object needs a new Begin or CopyState
    // first.
    m_bRunning = false;
    return EVP_DigestFinal_ex(m_pContext, puDigest, nullptr) == 1 ? resS_OK : Refuse(this, "End-Failure.", resFE_FAIL);
}

JxResult CHash::End(CBlob* pDigest)
{
    // Has room for the longest digest, the 32 bytes of SHA-256. MD5 fills 16 of them, and Append
    // below takes just those.
    uint8_t auDigest[uMAX_DIGEST_SIZE];
    const JxResult res = End(pDigest == nullptr ? nullptr : auDigest);
    if (JxFailed(res))
    {
        return res;
    }
    pDigest->EraseAll();
    return pDigest->Append(auDigest, GetDigestSize());
}

JxResult CHash::CopyState(const CHash* pOther)
{
    if (pOther == nullptr || pOther == this)
    {
        return resS_OK;
    }
    if (pOther->m_eAlgorithm != m_eAlgorithm)
    {
        return resFE_INVALID_ARGUMENT;
    }
    // When the other is not running, nothing is copied, this one stops too and the result is
    // resS_OK. When it is running and the copy fails, the two flags differ and the call is
    // refused.
    m_bRunning = pOther->m_bRunning && m_pContext != nullptr && EVP_MD_CTX_copy_ex(m_pContext, pOther->m_pContext) == 1;
    return m_bRunning == pOther->m_bRunning ? resS_OK : Refuse(this, "CopyState-Failure.", resFE_FAIL);
}

JxResult CSha2::SetDefaultAlgorithm(EAlgorithm eAlgorithm)
{
    return eAlgorithm == eHASH_SHA256
               ? resS_OK
               : Refuse(this, "SetDefaultAlgorithm-Unsupported algorithm.", resFE_INVALID_ARGUMENT);
}

} // namespace JxTech
