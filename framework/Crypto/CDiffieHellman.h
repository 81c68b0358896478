#pragma once

#include "Cap/CBlob.h"
#include "Crypto/COpenSslRef.h"

namespace JxTech
{

// Diffie-Hellman parameters, a key pair on them and the secret shared with a peer; each may be missing.
//
// Numbers are unsigned, most significant byte first. A failed operation leaves the object as it was, except
// that after a failed GenerateSharedKey no shared key is held.
class CDiffieHellman
{
public:
    // Both keys or neither.
    JxResult SetParameters(const CBlob* pPrime, unsigned uGenerator, const CBlob* pPublicKey, const CBlob* pPrivateKey);
    // New parameters with a key pair. Takes up to minutes; nothing else waits for it.
    JxResult GeneratePrime(int nPrimeBits, int nGenerator);
    // 0 bits: the library chooses.
    JxResult GeneratePublicAndPrivateKeys(int nPrivateKeyBits);
    JxResult GenerateSharedKey(const CBlob* pRemotePublicKey);

    bool HasParameters() const { return static_cast<bool>(m_key); }
    // The library's object with the parameters, and the key pair when there is one; null without parameters.
    EVP_PKEY* GetKey() const { return m_key.Get(); }

    JxResult GetPrime(CBlob* pPrime) const;
    JxResult GetGenerator(unsigned* puGenerator) const;
    JxResult GetPublicKey(CBlob* pPublicKey) const; // As long as the prime.
    JxResult GetPrivateKey(CBlob* pPrivateKey) const;
    JxResult GetSharedKey(CBlob* pSharedKey) const; // As long as the prime.

private:
    JxResult GetNumber(const char* pszName, bool bPadded, CBlob* pOut, const char* pszOperation) const;

    CKeyRef m_key;
    CBlob m_blobSharedKey; // Empty: none.
};

} // namespace JxTech
