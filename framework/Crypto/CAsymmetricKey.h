#pragma once

#include "Cap/CBlob.h"
#include "Crypto/COpenSslRef.h"

namespace JxTech
{

// What private and public keys have in common: one key object of the crypto library, or none.
//
// Copies share the key. Any thread may read a key while another one replaces it.
class CAsymmetricKey
{
public:
    enum EAlgorithm : uint32_t
    {
        eALGORITHM_DSA = 0,
        eALGORITHM_RSA = 1,
        eALGORITHM_OTHER = 2 // An answer only.
    };

    enum EEncoding : uint32_t
    {
        eENCODING_DER = 0, // The algorithm's own form (PKCS#1 for RSA).
        eENCODING_PEM = 1
    };

    bool IsEmpty() const { return !m_key; }

    // The library's key, without a reference: it lives as long as this object holds it.
    JxResult GetKey(EVP_PKEY** ppKey) const;
    // Adds a reference to the given key.
    JxResult SetKey(EVP_PKEY* pKey);

    JxResult GetAlgorithm(EAlgorithm* peAlgorithm) const;

    // Stores replace the blob's content. A failed store or restore changes nothing.
    JxResult StoreDer(CBlob* pBlob) const;
    JxResult RestoreDer(const CBlob* pBlob, EAlgorithm eAlgorithm);

protected:
    struct SKind; // What tells the two kinds apart.
    explicit CAsymmetricKey(const SKind& rstKind) : m_pstKind(&rstKind) {}
    CAsymmetricKey(const CAsymmetricKey&) = default;
    CAsymmetricKey& operator=(const CAsymmetricKey&) = default;

    static const SKind ms_stPRIVATE;
    static const SKind ms_stPUBLIC;

    bool IsEqual(const CAsymmetricKey& rOther) const;
    JxResult Refuse(const char* pszText, JxResult res) const;
    // The contexts are handed through to the functions, which write or read one PEM block.
    JxResult WritePem(CBlob* pBlob, int (*pfnWrite)(BIO*, EVP_PKEY*, const void* pContext), const void* pContext) const;
    JxResult ReadPem(const CBlob* pBlob, EVP_PKEY* (*pfnRead)(BIO*, void* pContext), void* pContext);

    const SKind* m_pstKind;
    CKeyRef m_key;
};

} // namespace JxTech
