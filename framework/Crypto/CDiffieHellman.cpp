/*
 * Performs Diffie-Hellman key agreement on key objects of the library that are replaced, not
 * changed. SetParameters or GeneratePrime puts one into m_key, GeneratePublicAndPrivateKeys
 * replaces it with one that has a fresh pair on the same parameters, and GenerateSharedKey
 * combines it with the peer's public number into m_blobSharedKey. Methods that work on m_key take
 * a counted copy first, and a new object is built completely in locals before it is assigned.
 */
#include "Crypto/CDiffieHellman.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Crypto/COwned.h"

#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/dh.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

namespace JxTech
{

namespace
{

using CNumber = COwned<BIGNUM, BN_clear_free>;
using CContext = COwned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using CParameterBuilder = COwned<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free>;
using CParameters = COwned<OSSL_PARAM, OSSL_PARAM_free>;

JxResult Refuse(const CDiffieHellman* pThis, const char* pszText, JxResult res)
{
    return RefuseCrypto(g_stFrameworkCrypto, pThis, "CDiffieHellmanOpenSsl", pszText, res);
}

JxResult RefuseWithError(const CDiffieHellman* pThis, const char* pszText)
{
    return RefuseCryptoWithError(g_stFrameworkCrypto, pThis, "CDiffieHellmanOpenSsl", pszText, resFE_FAIL);
}

// The bytes are read most significant first, so 01 00 becomes 256, and leading zeros do not count.
CNumber ToNumber(const CBlob& rblob)
{
    return CNumber(BN_bin2bn(rblob.GetFirstIndexPtr(), static_cast<int>(rblob.GetSize()), nullptr));
}

CNumber GetParameter(const EVP_PKEY* pKey, const char* pszName)
{
    // Given a null pointer, the library allocates the number and the caller owns it. It stays null
    // when the key lacks the value, such as a private key on an object with parameters only;
    // GetNumber relies on that.
    BIGNUM* pNumber = nullptr;
    EVP_PKEY_get_bn_param(pKey, pszName, &pNumber);
    return CNumber(pNumber);
}

// A key object from its numbers; the keys may be null.
CKeyRef MakeKey(const BIGNUM* pPrime, const BIGNUM* pGenerator, const BIGNUM* pPublic, const BIGNUM* pPrivate)
{
    const CParameterBuilder pBuilder(OSSL_PARAM_BLD_new());
    // A null number counts as pushed, so missing keys are simply left out. The builder keeps
    // pointers to the numbers, not copies, so they must live until OSSL_PARAM_BLD_to_param below.
    const auto push = [&](const char* pszName, const BIGNUM* pNumber) {
        return pNumber == nullptr || OSSL_PARAM_BLD_push_BN(pBuilder.get(), pszName, pNumber) == 1;
    };
    if (pBuilder == nullptr || pPrime == nullptr || pGenerator == nullptr || !push(OSSL_PKEY_PARAM_FFC_P, pPrime) ||
        !push(OSSL_PKEY_PARAM_FFC_G, pGenerator) || !push(OSSL_PKEY_PARAM_PUB_KEY, pPublic) ||
        !push(OSSL_PKEY_PARAM_PRIV_KEY, pPrivate))
    {
        return {};
    }
    const CParameters pParameters(OSSL_PARAM_BLD_to_param(pBuilder.get()));
    const CContext pContext(EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr));
    // The selection must match what was pushed: no keys gives the parameters alone, a public key
    // alone gives the peer's side in GenerateSharedKey, and both give a full pair.
    const int nSelection = pPublic == nullptr    ? EVP_PKEY_KEY_PARAMETERS
                           : pPrivate == nullptr ? EVP_PKEY_PUBLIC_KEY
                                                 : EVP_PKEY_KEYPAIR;
    EVP_PKEY* pKey = nullptr;
    if (pParameters != nullptr && EVP_PKEY_fromdata_init(pContext.get()) == 1)
    {
        EVP_PKEY_fromdata(pContext.get(), &pKey, nSelection, pParameters.get());
    }
    // A failure leaves pKey null, which becomes an empty reference that callers test. Attach takes
    // over the one reference that the library handed out.
    return CKeyRef::Attach(pKey);
}

// A new key pair on the parameters of a key object.
CKeyRef MakeKeyPair(EVP_PKEY* pParameters, int nPrivateKeyBits)
{
    const CContext pContext(EVP_PKEY_CTX_new_from_pkey(nullptr, pParameters, nullptr));
    const OSSL_PARAM astLength[] = {OSSL_PARAM_construct_int(OSSL_PKEY_PARAM_DH_PRIV_LEN, &nPrivateKeyBits),
                                    OSSL_PARAM_construct_end()};
    EVP_PKEY* pKey = nullptr;
    if (EVP_PKEY_keygen_init(pContext.get()) == 1 &&
        (nPrivateKeyBits == 0 || EVP_PKEY_CTX_set_params(pContext.get(), astLength) == 1))
    {
        EVP_PKEY_keygen(pContext.get(), &pKey);
    }
    return CKeyRef::Attach(pKey);
}

} // namespace

JxResult CDiffieHellman::SetParameters(const CBlob* pPrime, unsigned uGenerator, const CBlob* pPublicKey,
                                       const CBlob* pPrivateKey)
{
    // With just one of the keys the two null tests differ and the call is refused. Generators 0
    // and 1 are refused because their powers never leave 0 and 1.
    if (pPrime == nullptr || uGenerator < 2 || (pPublicKey == nullptr) != (pPrivateKey == nullptr))
    {
        return Refuse(this, "SetParameters-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    // The private key can be read here because the check above lets a public key through only
    // together with it.
    if (pPrime->IsEmpty() || (pPublicKey != nullptr && (pPublicKey->IsEmpty() || pPrivateKey->IsEmpty())))
    {
        return Refuse(this, "SetParameters-Blob is empty.", resFE_INVALID_ARGUMENT);
    }
    const CNumber pGenerator(BN_new());
    BN_set_word(pGenerator.get(), uGenerator);
    // The temporary numbers live until the end of this statement, which is as long as MakeKey
    // needs them.
    CKeyRef key = pPublicKey == nullptr ? MakeKey(ToNumber(*pPrime).get(), pGenerator.get(), nullptr, nullptr)
                                        : MakeKey(ToNumber(*pPrime).get(), pGenerator.get(),
                                                  ToNumber(*pPublicKey).get(), ToNumber(*pPrivateKey).get());
    if (!key)
    {
        return RefuseWithError(this, "SetParameters-Error converting prime to BIGNUM:");
    }
    m_key = std::move(key);
    return resS_OK;
}

JxResult CDiffieHellman::GeneratePrime(int nPrimeBits, int nGenerator)
{
    const CContext pContext(EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr));
    EVP_PKEY* pGenerated = nullptr;
    if (EVP_PKEY_paramgen_init(pContext.get()) != 1 ||
        EVP_PKEY_CTX_set_dh_paramgen_prime_len(pContext.get(), nPrimeBits) != 1 ||
        EVP_PKEY_CTX_set_dh_paramgen_generator(pContext.get(), nGenerator) != 1 ||
        EVP_PKEY_paramgen(pContext.get(), &pGenerated) != 1)
    {
        return Refuse(this, "GeneratePrime-No parameters were generated.", resFE_FAIL);
    }
    // Owns the generated parameters from here on, so each return below releases them.
    const CKeyRef parameters = CKeyRef::Attach(pGenerated);
    const CContext pCheck(EVP_PKEY_CTX_new_from_pkey(nullptr, pGenerated, nullptr));
    CKeyRef key;
    // If the check fails, key stays empty and the call ends in the refusal below, with m_key
    // untouched.
    if (EVP_PKEY_param_check(pCheck.get()) == 1)
    {
        key = MakeKeyPair(pGenerated, 0);
    }
    if (!key)
    {
        return Refuse(this, "GeneratePrime-Failure.", resFE_FAIL);
    }
    m_key = std::move(key);
    return resS_OK;
}

JxResult CDiffieHellman::GeneratePublicAndPrivateKeys(int nPrivateKeyBits)
{
    // The counted copy keeps the parameters alive if another thread assigns m_key during the
    // generation. A pair that it already holds does not matter, as only the prime and generator go
    // into the new one.
    const CKeyRef parameters = m_key;
    if (!parameters)
    {
        return Refuse(this, "GeneratePublicAndPrivateKeys-Invalid class member value.", resFE_FAIL);
    }
    CKeyRef key = MakeKeyPair(parameters.Get(), nPrivateKeyBits);
    if (!key)
    {
        return RefuseWithError(this, "GeneratePublicAndPrivateKeys-Error generating keys:");
    }
    m_key = std::move(key);
    return resS_OK;
}

JxResult CDiffieHellman::GenerateSharedKey(const CBlob* pRemotePublicKey)
{
    // Erased before the arguments are checked, so that no failed call leaves an earlier secret for
    // GetSharedKey.
    m_blobSharedKey.EraseAll();
    const CKeyRef own = m_key;
    if (pRemotePublicKey == nullptr)
    {
        return Refuse(this, "GenerateSharedKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (!own)
    {
        return Refuse(this, "GenerateSharedKey-Invalid class member value.", resFE_FAIL);
    }
    // The peer supplies just its public number, so its key object is built on our own prime and
    // generator; the derivation needs both sides on the same parameters.
    const CKeyRef remote =
        MakeKey(GetParameter(own.Get(), OSSL_PKEY_PARAM_FFC_P).get(),
                GetParameter(own.Get(), OSSL_PKEY_PARAM_FFC_G).get(), ToNumber(*pRemotePublicKey).get(), nullptr);
    if (!remote)
    {
        return RefuseWithError(this, "GenerateSharedKey-Error converting remote public key to BIGNUM keys:");
    }

    // The size of the prime in bytes, such as 256 for 2048 bits. It is both the room offered to
    // the library and, with padding, the length of the secret.
    size_t uSize = static_cast<size_t>(EVP_PKEY_get_size(own.Get()));
    CBlob blobSecret(static_cast<unsigned>(uSize));
    const CContext pContext(EVP_PKEY_CTX_new_from_pkey(nullptr, own.Get(), nullptr));
    // Padded: a secret that happens to start with zeros is as long as any other.
    if (JxFailed(blobSecret.Resize(static_cast<unsigned>(uSize))) || EVP_PKEY_derive_init(pContext.get()) != 1 ||
        EVP_PKEY_CTX_set_dh_pad(pContext.get(), 1) != 1 ||
        EVP_PKEY_derive_set_peer(pContext.get(), remote.Get()) != 1 ||
        EVP_PKEY_derive(pContext.get(), blobSecret.GetFirstIndexPtr(), &uSize) != 1)
    {
        return RefuseWithError(this, "GenerateSharedKey-Error generating keys:");
    }
    m_blobSharedKey = std::move(blobSecret);
    return resS_OK;
}

JxResult CDiffieHellman::GetNumber(const char* pszName, bool bPadded, CBlob* pOut, const char* pszOperation) const
{
    const CKeyRef key = m_key;
    // Null without a key object and also when the object lacks this number, so one test below
    // covers both.
    const CNumber pNumber = key ? GetParameter(key.Get(), pszName) : nullptr;
    if (pOut == nullptr || pNumber == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkCrypto, "CDiffieHellmanOpenSsl(%p)::%s-%s", static_cast<const void*>(this),
                 pszOperation, pOut == nullptr ? "Invalid argument." : "Invalid class member value.");
        ERR_clear_error();
        return pOut == nullptr ? resFE_INVALID_ARGUMENT : resFE_FAIL;
    }
    // Padded numbers take the length of the prime: with 2048 bits, a public key that fits in 255
    // bytes comes out as 256 with a leading zero. The private key takes only what it needs, so 225
    // bits give 29 bytes.
    const int nSize = bPadded ? EVP_PKEY_get_size(key.Get()) : BN_num_bytes(pNumber.get());
    // Reserved first, so that a lack of memory is answered here; Resize then stays within this
    // room.
    const JxResult res = pOut->ReserveCapacity(static_cast<unsigned>(nSize));
    if (JxFailed(res))
    {
        return res;
    }
    pOut->Resize(static_cast<unsigned>(nSize));
    BN_bn2binpad(pNumber.get(), pOut->GetFirstIndexPtr(), nSize);
    return resS_OK;
}

JxResult CDiffieHellman::GetPrime(CBlob* pPrime) const
{
    return GetNumber(OSSL_PKEY_PARAM_FFC_P, true, pPrime, "GetPrime");
}

JxResult CDiffieHellman::GetPublicKey(CBlob* pPublicKey) const
{
    return GetNumber(OSSL_PKEY_PARAM_PUB_KEY, true, pPublicKey, "GetPublicKey");
}

JxResult CDiffieHellman::GetPrivateKey(CBlob* pPrivateKey) const
{
    return GetNumber(OSSL_PKEY_PARAM_PRIV_KEY, false, pPrivateKey, "GetPrivateKey");
}

JxResult CDiffieHellman::GetGenerator(unsigned* puGenerator) const
{
    const CKeyRef key = m_key;
    if (puGenerator == nullptr)
    {
        return Refuse(this, "GetGenerator-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (!key)
    {
        return Refuse(this, "GetGenerator-Invalid class member value.", resFE_FAIL);
    }
    const CNumber pGenerator = GetParameter(key.Get(), OSSL_PKEY_PARAM_FFC_G);
    *puGenerator = pGenerator == nullptr ? 0 : static_cast<unsigned>(BN_get_word(pGenerator.get()));
    // SetParameters takes no generator below 2, so 0 is free to mark one that could not be read.
    // The caller's variable is then 0 too.
    return *puGenerator != 0 ? resS_OK : Refuse(this, "GetGenerator-Failure converting BIGNUM to an int.", resFE_FAIL);
}

JxResult CDiffieHellman::GetSharedKey(CBlob* pSharedKey) const
{
    if (pSharedKey == nullptr)
    {
        return Refuse(this, "GetSharedKey-Invalid argument.", resFE_INVALID_ARGUMENT);
    }
    if (m_blobSharedKey.IsEmpty())
    {
        return Refuse(this, "GetSharedKey-Invalid class member value.", resFE_FAIL);
    }
    *pSharedKey = m_blobSharedKey;
    return resS_OK;
}

} // namespace JxTech
