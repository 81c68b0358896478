#pragma once

#include "Crypto/CHash.h"

namespace JxTech
{

// A keyed digest (RFC 2104): Begin with the key, any number of Update, End. Users create CMd5Mac, CSha1Mac or CSha2Mac.
//
// An object belongs to one user. Beginning again with the same key costs less than with a new one.
class CHMac
{
public:
    ~CHMac();
    CHMac(const CHMac&) = delete;
    CHMac& operator=(const CHMac&) = delete;

    // Takes the object's own algorithm only.
    JxResult Begin(const uint8_t* puKey, unsigned uKeySize, CHash::EAlgorithm eAlgorithm = CHash::eHASH_DEFAULT);
    JxResult Begin(const CBlob* pKey, CHash::EAlgorithm eAlgorithm = CHash::eHASH_DEFAULT);
    JxResult Update(const uint8_t* puData, unsigned uSize);
    JxResult Update(const CBlob* pData);
    JxResult End(uint8_t* puMac); // GetDigestSize() bytes.
    JxResult End(CBlob* pMac);

    CHash::EAlgorithm GetAlgorithm() const { return m_eAlgorithm; }
    unsigned GetDigestSize() const;
    unsigned GetDigestSizeInBits() const { return GetDigestSize() * 8; }

    // Unlike a hash it cannot go on from another's state: resFE_NOT_IMPLEMENTED.
    JxResult CopyState(const CHMac* pOther)
    {
        return pOther != nullptr && pOther->m_eAlgorithm != m_eAlgorithm ? resFE_INVALID_ARGUMENT
                                                                         : resFE_NOT_IMPLEMENTED;
    }

protected:
    explicit CHMac(CHash::EAlgorithm eAlgorithm);

private:
    static constexpr unsigned uMAX_REMEMBERED_KEY_SIZE = 64;
    static constexpr unsigned uNO_KEY = 0xFFFFFFFF;

    const CHash::EAlgorithm m_eAlgorithm;
    EVP_MAC_CTX* const m_pContext;
    uint8_t m_auKey[uMAX_REMEMBERED_KEY_SIZE]; // The key that the context is prepared for.
    unsigned m_uKeySize = uNO_KEY;
    bool m_bRunning = false;
};

class CMd5Mac : public CHMac
{
public:
    CMd5Mac() : CHMac(CHash::eHASH_MD5) {}
};

class CSha1Mac : public CHMac
{
public:
    CSha1Mac() : CHMac(CHash::eHASH_SHA1) {}
};

// HMAC with SHA-256.
class CSha2Mac : public CHMac
{
public:
    CSha2Mac() : CHMac(CHash::eHASH_SHA256) {}
};

} // namespace JxTech
