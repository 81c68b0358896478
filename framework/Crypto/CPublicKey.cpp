/*
 * Writes a public key as PEM or DER and reads either back. The base class does the work and gets a
 * lambda for the one library call that is special to public keys.
 */
#include "Crypto/CPublicKey.h"

#include <openssl/pem.h>

namespace JxTech
{

JxResult CPublicKey::StorePem(CBlob* pBlob) const
{
    return WritePem(
        pBlob, [](BIO* pBio, EVP_PKEY* pKey, const void*) { return PEM_write_bio_PUBKEY(pBio, pKey); }, nullptr);
}

JxResult CPublicKey::Store(CBlob* pBlob, EEncoding eEncoding) const
{
    switch (eEncoding)
    {
    case eENCODING_DER:
        return StoreDer(pBlob);
    case eENCODING_PEM:
        return StorePem(pBlob);
    }
    return Refuse("Store-Unknown encoding.", resFE_FAIL);
}

JxResult CPublicKey::RestorePem(const CBlob* pBlob)
{
    return ReadPem(
        pBlob, [](BIO* pBio, void*) { return PEM_read_bio_PUBKEY(pBio, nullptr, nullptr, nullptr); }, nullptr);
}

JxResult CPublicKey::Restore(const CBlob* pBlob, EAlgorithm eAlgorithm)
{
    const JxResult res = RestorePem(pBlob);
    // Only the DER attempt needs the algorithm; its result is what the caller sees when both fail.
    return JxSucceeded(res) ? res : RestoreDer(pBlob, eAlgorithm);
}

} // namespace JxTech
