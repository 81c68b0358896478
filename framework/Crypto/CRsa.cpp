/*
 * Signs, verifies, encrypts and decrypts with RSA through OpenSSL's EVP interface, using one key
 * held here for the private operations and a public key passed in with each call for the others.
 * GenerateKey or SetKey has to succeed before the private operations and the key getters can work.
 * Signing and the four encrypt and decrypt methods differ only in a constant record, which the
 * shared Run carries out. Verify goes its own way, because it yields a verdict and no bytes.
 */
#include "Crypto/CRsa.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/COwned.h"

#include <openssl/bn.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

namespace JxTech
{

namespace
{

constexpr unsigned uMIN_MODULUS_BITS = 512;

using CContext = COwned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;

// One direction of the algorithm, with the texts of its failures.
struct SOperation
{
    // Run calls this on a fresh context before it sets padding or digest, since the library
    // refuses those settings on a context that has no operation yet.
    int (*m_pfnInitialize)(EVP_PKEY_CTX*);
    // The length is the buffer's room on entry and the number of bytes written on return.
    int (*m_pfnRun)(EVP_PKEY_CTX*, unsigned char*, size_t*, const unsigned char*, size_t);
    // Raises the highest padding that Run accepts from PKCS#1 to OAEP, which is defined for
    // encryption only, not for signatures.
    bool m_bTakesOaep;
    const char* m_pszInvalidArgument;
    const char* m_pszInvalidState;
    const char* m_pszFailure;
};

constexpr SOperation ms_stSIGN = {EVP_PKEY_sign_init,       EVP_PKEY_sign,         false,
                                  "Sign-Invalid argument.", "Sign-Invalid state.", "Sign-Error signing:"};
// Encrypting with a private key is the library's signing with no digest set: the input is padded
// and raised to the private exponent as it stands, without a digest's name around it.
constexpr SOperation ms_stPRIVATE_ENCRYPT = {EVP_PKEY_sign_init,
                                             EVP_PKEY_sign,
                                             false,
                                             "PrivateKeyEncrypt-Invalid argument.",
                                             "PrivateKeyEncrypt-Invalid state.",
                                             "PrivateKeyEncrypt-Encryption error. Private key:"};
constexpr SOperation ms_stPRIVATE_DECRYPT = {EVP_PKEY_decrypt_init,
                                             EVP_PKEY_decrypt,
                                             true,
                                             "PrivateKeyDecrypt-Invalid argument.",
                                             "PrivateKeyDecrypt-Invalid state.",
                                             "PrivateKeyDecrypt-Decryption error. Private key:"};
constexpr SOperation ms_stPUBLIC_ENCRYPT = {EVP_PKEY_encrypt_init,
                                            EVP_PKEY_encrypt,
                                            true,
                                            "PublicKeyEncrypt-Invalid argument.",
                                            "PublicKeyEncrypt-Invalid state.",
                                            "PublicKeyEncrypt-Error encrypting with public key:"};
// The counterpart of private encryption: it checks and strips the signature padding and gives back
// the bytes beneath.
constexpr SOperation ms_stPUBLIC_DECRYPT = {EVP_PKEY_verify_recover_init,
                                            EVP_PKEY_verify_recover,
                                            false,
                                            "PublicKeyDecrypt-Invalid argument.",
                                            "PublicKeyDecrypt-Invalid state.",
                                            "PublicKeyDecrypt-Decryption error. Public key:"};

JxResult Refuse(const CRsa* pThis, const char* pszText, JxResult res)
{
    return RefuseCrypto(g_stFrameworkCrypto, pThis, "CRsaOpenSsl", pszText, res);
}

JxResult RefuseWithError(const CRsa* pThis, const char* pszText)
{
    return RefuseCryptoWithError(g_stFrameworkCrypto, pThis, "CRsaOpenSsl", pszText, resFE_FAIL);
}

// Null for a digest that signatures do not use here.
const EVP_MD* FindDigest(CHash::EAlgorithm eDigest)
{
    return eDigest == CHash::eHASH_MD5      ? EVP_md5()
           : eDigest == CHash::eHASH_SHA1   ? EVP_sha1()
           : eDigest == CHash::eHASH_SHA256 ? EVP_sha256()
                                            : nullptr;
}

// A null pointer, a failing GetKey and a key of another algorithm all end as null, so that callers
// need a single check. RSA-PSS keys have an id of their own and count as another algorithm.
EVP_PKEY* GetRsaKey(const CPublicKey* pKey)
{
    EVP_PKEY* pLibraryKey = nullptr;
    const bool bRsa =
        pKey != nullptr && JxSucceeded(pKey->GetKey(&pLibraryKey)) && EVP_PKEY_get_base_id(pLibraryKey) == EVP_PKEY_RSA;
    return bRsa ? pLibraryKey : nullptr;
}

// pDigest: the signed digest's method; null when the bytes are taken as they are.
JxResult Run(const CRsa* pThis, const SOperation& rstOperation, EVP_PKEY* pKey, const CBlob* pIn,
             CRsa::EPadding ePadding, const EVP_MD* pDigest, CBlob* pOut)
{
    // The paddings are compared as numbers: without OAEP the limit is 0, so ePADDING_OAEP (1) is
    // refused, and a stray 2 is refused for every operation.
    if (pIn == nullptr || pIn->IsEmpty() || pOut == nullptr ||
        ePadding > (rstOperation.m_bTakesOaep ? CRsa::ePADDING_OAEP : CRsa::ePADDING_PKCS1))
    {
        return Refuse(pThis, rstOperation.m_pszInvalidArgument, resFE_INVALID_ARGUMENT);
    }
    // For the public operations null also stands for a caller's key that GetRsaKey turned down, so
    // that case is told as an invalid state too.
    if (pKey == nullptr)
    {
        return Refuse(pThis, rstOperation.m_pszInvalidState, resFE_INVALID_STATE);
    }
    // No result is longer than the modulus, for example 256 bytes for 2048 bits. The library gets
    // this as the room and replaces it with the true length.
    size_t uSize = static_cast<size_t>(EVP_PKEY_get_size(pKey));
    CBlob blobOut(static_cast<unsigned>(uSize));
    const CContext pContext(EVP_PKEY_CTX_new_from_pkey(nullptr, pKey, nullptr));
    // The order is fixed: initialize, padding, digest, run; the first failure ends the chain. With
    // a digest set, the library wraps the input in a structure naming it and wants exactly that
    // digest's length, 20 bytes for SHA-1.
    if (blobOut.GetFirstIndexPtr() == nullptr || rstOperation.m_pfnInitialize(pContext.get()) != 1 ||
        EVP_PKEY_CTX_set_rsa_padding(pContext.get(), ePadding == CRsa::ePADDING_OAEP ? RSA_PKCS1_OAEP_PADDING
                                                                                     : RSA_PKCS1_PADDING) != 1 ||
        (pDigest != nullptr && EVP_PKEY_CTX_set_signature_md(pContext.get(), pDigest) != 1) ||
        rstOperation.m_pfnRun(pContext.get(), blobOut.GetFirstIndexPtr(), &uSize, pIn->GetFirstIndexPtr(),
                              pIn->GetSize()) != 1)
    {
        return RefuseWithError(pThis, rstOperation.m_pszFailure);
    }
    // Decryption usually gives less than the modulus size, so the buffer is cut to what was
    // written. The caller's blob changes only after this, which also lets pIn and pOut be the same
    // blob.
    blobOut.Resize(static_cast<unsigned>(uSize));
    *pOut = std::move(blobOut);
    return resS_OK;
}

} // namespace

JxResult CRsa::GenerateKey(unsigned uPublicExponent, unsigned uModulusBits)
{
    // An even exponent shares the factor 2 with p - 1 and so has no inverse, which means that no
    // private exponent could exist for it.
    if (uPublicExponent % 2 == 0 || uModulusBits < uMIN_MODULUS_BITS)
    {
        return Refuse(this, "GenerateKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const COwned<BIGNUM, BN_free> pExponent(BN_new());
    const CContext pContext(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr));
    EVP_PKEY* pKey = nullptr;
    // The context takes a copy of the exponent, so pExponent keeps its own number and frees it on
    // return.
    const bool bGenerated = BN_set_word(pExponent.get(), uPublicExponent) == 1 &&
                            EVP_PKEY_keygen_init(pContext.get()) == 1 &&
                            EVP_PKEY_CTX_set_rsa_keygen_bits(pContext.get(), static_cast<int>(uModulusBits)) == 1 &&
                            EVP_PKEY_CTX_set1_rsa_keygen_pubexp(pContext.get(), pExponent.get()) == 1 &&
                            EVP_PKEY_keygen(pContext.get(), &pKey) == 1;
    if (!bGenerated)
    {
        return Refuse(this, "GenerateKey-RSA keys were not generated.", resFE_INVALID_STATE);
    }
    // The work was done on local objects up to here, so a failed generation leaves the former key
    // in use.
    m_key = CKeyRef::Attach(pKey);
    return resS_OK;
}

JxResult CRsa::SetKey(const CPrivateKey* pKey)
{
    if (pKey == nullptr)
    {
        return Refuse(this, "SetKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    EVP_PKEY* pLibraryKey = nullptr;
    const JxResult res = pKey->GetKey(&pLibraryKey);
    if (JxFailed(res))
    {
        return res;
    }
    // Checked before the assignment, so that a refused key leaves the former one in place.
    if (EVP_PKEY_get_base_id(pLibraryKey) != EVP_PKEY_RSA)
    {
        return Refuse(this, "SetKey-The key is no RSA key.", resFE_FAIL);
    }
    m_key = CKeyRef::Share(pLibraryKey);
    return resS_OK;
}

JxResult CRsa::GetPrivateKey(CPrivateKey* pKey) const
{
    if (pKey == nullptr)
    {
        return Refuse(this, "GetPrivateKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    // Passes on the library key itself, private half included, unlike GetPublicKey.
    return m_key ? pKey->SetKey(m_key.Get()) : Refuse(this, "GetPrivateKey-Invalid state.", resFE_INVALID_STATE);
}

JxResult CRsa::GetPublicKey(CPublicKey* pKey) const
{
    if (pKey == nullptr)
    {
        return Refuse(this, "GetPublicKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (!m_key)
    {
        return Refuse(this, "GetPublicKey-Invalid state.", resFE_INVALID_STATE);
    }
    // By way of the encoding, so that the private half stays here.
    CPublicKey both;
    CBlob blobDer;
    both.SetKey(m_key.Get());
    const JxResult res = both.StoreDer(&blobDer);
    // The caller's key is touched only once the encoding has succeeded.
    return JxFailed(res) ? res : pKey->RestoreDer(&blobDer, CPublicKey::eALGORITHM_RSA);
}

JxResult CRsa::Sign(const CBlob* pDigest, CHash::EAlgorithm eDigest, CBlob* pSignature) const
{
    // SHA-256 has to be turned away here, because FindDigest knows it for the sake of Verify.
    if (eDigest != CHash::eHASH_MD5 && eDigest != CHash::eHASH_SHA1)
    {
        return Refuse(this, ms_stSIGN.m_pszInvalidArgument, resFE_INVALID_ARGUMENT);
    }
    return Run(this, ms_stSIGN, m_key.Get(), pDigest, ePADDING_PKCS1, FindDigest(eDigest), pSignature);
}

JxResult CRsa::Verify(const CPublicKey* pKey, const CBlob* pSignature, const CBlob* pDigest,
                      CHash::EAlgorithm eDigest) const
{
    const EVP_MD* const pMethod = FindDigest(eDigest);
    EVP_PKEY* const pLibraryKey = GetRsaKey(pKey);
    // Unlike in Run, an unusable key counts as an invalid argument here, together with a digest
    // that FindDigest does not know.
    if (pLibraryKey == nullptr || pSignature == nullptr || pDigest == nullptr || pMethod == nullptr)
    {
        return Refuse(this, "Verify-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    const CContext pContext(EVP_PKEY_CTX_new_from_pkey(nullptr, pLibraryKey, nullptr));
    // The library answers 1 for a match, 0 for a mismatch and a negative number for an error.
    // Comparing with 1 keeps an error from passing as a valid signature.
    const bool bValid = EVP_PKEY_verify_init(pContext.get()) == 1 &&
                        EVP_PKEY_CTX_set_rsa_padding(pContext.get(), RSA_PKCS1_PADDING) == 1 &&
                        EVP_PKEY_CTX_set_signature_md(pContext.get(), pMethod) == 1 &&
                        EVP_PKEY_verify(pContext.get(), pSignature->GetFirstIndexPtr(), pSignature->GetSize(),
                                        pDigest->GetFirstIndexPtr(), pDigest->GetSize()) == 1;
    return bValid ? resS_OK : RefuseWithError(this, "Verify-Error verifying signature:");
}

JxResult CRsa::PrivateKeyEncrypt(const CBlob* pIn, EPadding ePadding, CBlob* pOut) const
{
    // PKCS#1 padding takes at least 11 bytes, so a 2048-bit key has room for 245 bytes of input;
    // more ends as a failure of the library.
    return Run(this, ms_stPRIVATE_ENCRYPT, m_key.Get(), pIn, ePadding, nullptr, pOut);
}

JxResult CRsa::PrivateKeyDecrypt(const CBlob* pIn, EPadding ePadding, CBlob* pOut) const
{
    // The padding must be the one the sender encrypted with, as nothing in the data names it.
    return Run(this, ms_stPRIVATE_DECRYPT, m_key.Get(), pIn, ePadding, nullptr, pOut);
}

JxResult CRsa::PublicKeyEncrypt(const CPublicKey* pKey, const CBlob* pIn, EPadding ePadding, CBlob* pOut) const
{
    // The room for input depends on the padding: of 256 bytes, PKCS#1 leaves 245 and OAEP with the
    // library's default SHA-1 leaves 214.
    return Run(this, ms_stPUBLIC_ENCRYPT, GetRsaKey(pKey), pIn, ePadding, nullptr, pOut);
}

JxResult CRsa::PublicKeyDecrypt(const CPublicKey* pKey, const CBlob* pIn, EPadding ePadding, CBlob* pOut) const
{
    return Run(this, ms_stPUBLIC_DECRYPT, GetRsaKey(pKey), pIn, ePadding, nullptr, pOut);
}

} // namespace JxTech
