#pragma once

#include "Cap/CBlob.h"

#include <openssl/types.h>

namespace JxTech
{

// A message digest: Begin, any number of Update, End. Users create CMd5, CSha1 or CSha2.
//
// An object belongs to one user. A copy continues from the running state, so that the digest of a common
// beginning is computed once.
class CHash
{
public:
    enum EAlgorithm : uint32_t
    {
        eHASH_DEFAULT = 0, // The object's own.
        eHASH_MD5 = 1,
        eHASH_SHA1 = 2,
        eHASH_SHA224 = 3,
        eHASH_SHA256 = 4,
        eHASH_SHA384 = 5,
        eHASH_SHA512 = 6
    };
    static constexpr unsigned uMAX_DIGEST_SIZE = 32;

    CHash(const CHash& rFrom);
    ~CHash();
    CHash& operator=(const CHash&) = delete; // See CopyState.

    // Takes the object's own algorithm only.
    JxResult Begin(EAlgorithm eAlgorithm = eHASH_DEFAULT);
    JxResult Update(const uint8_t* puData, unsigned uSize);
    JxResult Update(const CBlob* pData);
    JxResult End(uint8_t* puDigest); // GetDigestSize() bytes.
    JxResult End(CBlob* pDigest);

    EAlgorithm GetAlgorithm() const { return m_eAlgorithm; }
    unsigned GetDigestSize() const;
    unsigned GetDigestSizeInBits() const { return GetDigestSize() * 8; }

    // Continues from the other's running state, which must be of the same algorithm. Null changes nothing.
    JxResult CopyState(const CHash* pOther);

protected:
    explicit CHash(EAlgorithm eAlgorithm);

private:
    const EAlgorithm m_eAlgorithm;
    EVP_MD_CTX* const m_pContext;
    bool m_bRunning = false;
};

class CMd5 : public CHash
{
public:
    CMd5() : CHash(eHASH_MD5) {}
};

class CSha1 : public CHash
{
public:
    CSha1() : CHash(eHASH_SHA1) {}
};

// SHA-256.
class CSha2 : public CHash
{
public:
    CSha2() : CHash(eHASH_SHA256) {}

    // What Begin takes for eHASH_DEFAULT. Only SHA-256, which it is anyway.
    JxResult SetDefaultAlgorithm(EAlgorithm eAlgorithm);
};

} // namespace JxTech
