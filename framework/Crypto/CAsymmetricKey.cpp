/*
 * Loads, stores and compares an OpenSSL key with one implementation for private and public keys;
 * an SKind table supplies the DER functions and trace texts that differ. Restores parse into a
 * local reference and move it into m_key only on success, so the old key stays in place until
 * then. Storing, comparing and asking for the algorithm work on a local reference, which keeps the
 * key alive if m_key is replaced meanwhile. The PEM pair handles the buffers and leaves the block
 * itself to a function passed in.
 */
#include "Crypto/CAsymmetricKey.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/OpenSslBio.h"

#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/evp.h>

namespace JxTech
{

struct CAsymmetricKey::SKind
{
    const char* m_pszClass;
    // Called with a null buffer pointer, so the library allocates the output and StoreDer has to
    // free it.
    int (*m_pfnToDer)(const EVP_PKEY*, unsigned char**);
    EVP_PKEY* (*m_pfnFromDer)(int, EVP_PKEY**, const unsigned char**, long);
    const char* m_pszStoreDerFailure;
    const char* m_pszRestoreDerFailure;
    const char* m_pszStorePemFailure;
    const char* m_pszRestorePemFailure;
};

// The initializers are positional and must follow the field order of SKind: two swapped texts
// would still compile.
constexpr CAsymmetricKey::SKind CAsymmetricKey::ms_stPRIVATE = {
    "CPrivateKeyOpenSsl",
    i2d_PrivateKey,
    d2i_PrivateKey,
    "StoreDer-i2d_PrivateKey returns a value lower than zero.",
    "RestoreDer-Invalid private key.",
    "StorePem-Invalid private key.",
    "RestorePem-Invalid private key."};

constexpr CAsymmetricKey::SKind CAsymmetricKey::ms_stPUBLIC = {
    "CPublicKeyOpenSsl",
    i2d_PublicKey,
    d2i_PublicKey,
    "StoreDer-i2d_PublicKey returns a value lower than zero.",
    "RestoreDer-Invalid public key.",
    "StorePem-Invalid public key.",
    "RestorePem-Invalid public key."};

JxResult CAsymmetricKey::Refuse(const char* pszText, JxResult res) const
{
    return RefuseCrypto(g_stFrameworkCrypto, this, m_pstKind->m_pszClass, pszText, res);
}

JxResult CAsymmetricKey::GetKey(EVP_PKEY** ppKey) const
{
    if (ppKey == nullptr)
    {
        return Refuse("GetKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    *ppKey = m_key.Get();
    // An empty object also sets *ppKey to null before the invalid state is reported.
    return *ppKey != nullptr ? resS_OK : Refuse("GetKey-Invalid state.", resFE_INVALID_STATE);
}

JxResult CAsymmetricKey::SetKey(EVP_PKEY* pKey)
{
    if (pKey == nullptr)
    {
        return Refuse("SetKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    m_key = CKeyRef::Share(pKey);
    return resS_OK;
}

JxResult CAsymmetricKey::GetAlgorithm(EAlgorithm* peAlgorithm) const
{
    const CKeyRef key = m_key;
    const JxResult resChecked = CheckCrypto(g_stFrameworkCrypto, this, m_pstKind->m_pszClass, "GetAlgorithm",
                                            peAlgorithm != nullptr, static_cast<bool>(key));
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    // The base id folds aliases of a type into one number. A type other than plain DSA or RSA,
    // such as EC, answers eALGORITHM_OTHER and still succeeds.
    const int nType = EVP_PKEY_get_base_id(key.Get());
    *peAlgorithm = nType == EVP_PKEY_DSA ? eALGORITHM_DSA : nType == EVP_PKEY_RSA ? eALGORITHM_RSA : eALGORITHM_OTHER;
    return resS_OK;
}

JxResult CAsymmetricKey::StoreDer(CBlob* pBlob) const
{
    const CKeyRef key = m_key;
    const JxResult resChecked = CheckCrypto(g_stFrameworkCrypto, this, m_pstKind->m_pszClass, "StoreDer",
                                            pBlob != nullptr, static_cast<bool>(key));
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    unsigned char* puDer = nullptr;
    const int nSize = m_pstKind->m_pfnToDer(key.Get(), &puDer);
    if (nSize < 0)
    {
        return Refuse(m_pstKind->m_pszStoreDerFailure, resFE_FAIL);
    }
    // Reserving comes before erasing, so that running out of memory leaves the blob's old content
    // intact.
    const JxResult res = pBlob->ReserveCapacity(static_cast<unsigned>(nSize));
    if (JxSucceeded(res))
    {
        pBlob->EraseAll();
        pBlob->Append(puDer, static_cast<unsigned>(nSize));
    }
    // The buffer may hold a private key, so it is wiped as well as freed, also when the
    // reservation failed.
    OPENSSL_clear_free(puDer, static_cast<size_t>(nSize));
    return res;
}

JxResult CAsymmetricKey::RestoreDer(const CBlob* pBlob, EAlgorithm eAlgorithm)
{
    if (pBlob == nullptr)
    {
        return Refuse("RestoreDer-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (eAlgorithm != eALGORITHM_DSA && eAlgorithm != eALGORITHM_RSA)
    {
        return Refuse("RestoreDer-Unknown algorithm.", resFE_INVALID_ARGUMENT);
    }
    // The parser advances the pointer it is given, hence a local variable.
    const unsigned char* puDer = pBlob->GetFirstIndexPtr();
    const int nType = eAlgorithm == eALGORITHM_DSA ? EVP_PKEY_DSA : EVP_PKEY_RSA;
    // An empty blob never reaches the parser; it becomes an empty reference and takes the same
    // failure path as malformed data.
    CKeyRef key =
        CKeyRef::Attach(pBlob->IsEmpty() ? nullptr : m_pstKind->m_pfnFromDer(nType, nullptr, &puDer, pBlob->GetSize()));
    if (!key)
    {
        return Refuse(m_pstKind->m_pszRestoreDerFailure, resFE_FAIL);
    }
    ERR_clear_error(); // The library tries several forms.
    m_key = std::move(key);
    return resS_OK;
}

JxResult CAsymmetricKey::WritePem(CBlob* pBlob, int (*pfnWrite)(BIO*, EVP_PKEY*, const void*),
                                  const void* pContext) const
{
    const CKeyRef key = m_key;
    const JxResult resChecked = CheckCrypto(g_stFrameworkCrypto, this, m_pstKind->m_pszClass, "StorePem",
                                            pBlob != nullptr, static_cast<bool>(key));
    if (JxFailed(resChecked))
    {
        return resChecked;
    }
    // A secure-memory BIO, since the text written to it may be a private key.
    const COwnedBio pBio(BIO_new(BIO_s_secmem()));
    if (pBio == nullptr)
    {
        return Refuse("StorePem-Invalid pBio value.", resFE_FAIL);
    }
    if (pfnWrite(pBio.get(), key.Get(), pContext) != 1)
    {
        return Refuse(m_pstKind->m_pszStorePemFailure, resFE_FAIL);
    }
    // The error queue belongs to the thread and outlives this call; entries left in it could be
    // mistaken for the failure of a later operation.
    ERR_clear_error();
    return StoreBio(pBio.get(), *pBlob);
}

JxResult CAsymmetricKey::ReadPem(const CBlob* pBlob, EVP_PKEY* (*pfnRead)(BIO*, void*), void* pContext)
{
    if (pBlob == nullptr)
    {
        return Refuse("RestorePem-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const COwnedBio pBio = ReadBlob(*pBlob);
    if (pBio == nullptr)
    {
        return Refuse("RestorePem-Invalid pBio value.", resFE_FAIL);
    }
    // Attach takes over the reference that the reader returns, whereas SetKey has to share a key
    // its caller keeps.
    CKeyRef key = CKeyRef::Attach(pfnRead(pBio.get(), pContext));
    if (!key)
    {
        return Refuse(m_pstKind->m_pszRestorePemFailure, resFE_FAIL);
    }
    ERR_clear_error();
    m_key = std::move(key);
    return resS_OK;
}

bool CAsymmetricKey::IsEqual(const CAsymmetricKey& rOther) const
{
    const CKeyRef own = m_key;
    const CKeyRef other = rOther.m_key;
    // Two empty objects do not count as equal: a missing key on either side is traced and answers
    // false.
    if (!own || !other || EVP_PKEY_get_base_id(own.Get()) != EVP_PKEY_get_base_id(other.Get()))
    {
        Refuse("operator==-Invalid key or key type.", resFE_FAIL);
        return false;
    }
    // Only 1 means equal; the library also answers 0 or negative values. It compares parameters
    // and public components.
    const bool bEqual = EVP_PKEY_eq(own.Get(), other.Get()) == 1;
    ERR_clear_error();
    return bEqual;
}

} // namespace JxTech
