#pragma once

#include "Crypto/CHash.h"
#include "Crypto/CPrivateKey.h"
#include "Crypto/CPublicKey.h"

namespace JxTech
{

// Signs, verifies, encrypts and decrypts with RSA. Outputs replace the blob's content; a failure leaves it as it was.
class CRsa
{
public:
    enum EPadding : uint32_t
    {
        ePADDING_PKCS1 = 0,
        ePADDING_OAEP = 1 // To encrypt with a public key and decrypt with the private one.
    };

    // The exponent is odd, the modulus has at least 512 bits. Takes seconds; nothing else waits for it.
    JxResult GenerateKey(unsigned uPublicExponent, unsigned uModulusBits);
    JxResult SetKey(const CPrivateKey* pKey);
    JxResult GetPrivateKey(CPrivateKey* pKey) const;
    JxResult GetPublicKey(CPublicKey* pKey) const;

    // PKCS#1 v1.5 over a finished digest. Signs MD5 and SHA-1, verifies SHA-256 too.
    JxResult Sign(const CBlob* pDigest, CHash::EAlgorithm eDigest, CBlob* pSignature) const;
    JxResult Verify(const CPublicKey* pKey, const CBlob* pSignature, const CBlob* pDigest,
                    CHash::EAlgorithm eDigest) const;

    JxResult PrivateKeyEncrypt(const CBlob* pIn, EPadding ePadding, CBlob* pOut) const;
    JxResult PrivateKeyDecrypt(const CBlob* pIn, EPadding ePadding, CBlob* pOut) const;
    JxResult PublicKeyEncrypt(const CPublicKey* pKey, const CBlob* pIn, EPadding ePadding, CBlob* pOut) const;
    JxResult PublicKeyDecrypt(const CPublicKey* pKey, const CBlob* pIn, EPadding ePadding, CBlob* pOut) const;

private:
    CKeyRef m_key;
};

} // namespace JxTech
