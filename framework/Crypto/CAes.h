#pragma once

#include "Crypto/CCipher.h"

#include <openssl/types.h>

namespace JxTech
{

// AES with keys of 16, 24 or 32 bytes and no padding.
//
// Update answers whole blocks only: of a stream mode (CFB, CTR, OFB) the tail comes out in End; in CBC and ECB
// the data must be whole blocks. Output may go where the input stands as long as nothing is pending from the
// Update before. Beginning again with the same key costs no new key schedule.
class CAes final : public CCipher
{
public:
    static constexpr unsigned uBLOCK_SIZE = 16;
    static constexpr unsigned uMAX_KEY_SIZE = 32;

    CAes();
    ~CAes() override;
    CAes(const CAes&) = delete;
    CAes& operator=(const CAes&) = delete;

    // What Begin takes when it is not told. A null key of size 0 clears the default key; the IV starts as zeros.
    JxResult SetDefaultKey(const uint8_t* puKey, unsigned uSize);
    JxResult SetDefaultIV(const uint8_t* puIv, unsigned uSize);
    void SetDefaultAction(EAction eAction) { m_eDefaultAction = eAction; }
    void SetDefaultMode(EMode eMode) { m_eDefaultMode = eMode; }

    JxResult Begin(EAction eAction, EMode eMode, const uint8_t* puKey, unsigned uKeySize, const uint8_t* puIv,
                   unsigned uIvSize) override;
    JxResult Update(const uint8_t* puIn, unsigned uInSize, uint8_t* puOut, unsigned* puOutSize) override;
    JxResult End(uint8_t* puOut, unsigned* puOutSize) override;

    JxResult Begin(EAction eAction, EMode eMode, const CBlob* pKey, const CBlob* pIv) override;
    JxResult Update(const CBlob* pIn, CBlob* pOut, bool bAppend) override;
    JxResult End(CBlob* pOut, bool bAppend) override;

    EAlgorithm GetAlgorithm() const override { return eALGORITHM_AES; }
    unsigned GetBlockSize() const override { return uBLOCK_SIZE; }
    std::span<const EMode> GetSupportedModes() const override;

private:
    struct SKey
    {
        uint8_t m_auBytes[uMAX_KEY_SIZE] = {};
        unsigned m_uSize = 0;

        bool Is(const uint8_t* puKey, unsigned uSize) const;
        void Set(const uint8_t* puKey, unsigned uSize);
    };

    JxResult Run(const uint8_t* puIn, unsigned uSize, uint8_t* puOut);

    EAction m_eDefaultAction = eACTION_DEFAULT;
    EMode m_eDefaultMode = eMODE_DEFAULT;
    SKey m_stDefaultKey;
    uint8_t m_auDefaultIv[uBLOCK_SIZE] = {};

    EVP_CIPHER_CTX* const m_pContext;
    EAction m_eAction = eACTION_DEFAULT;
    EMode m_eMode = eMODE_DEFAULT;
    SKey m_stScheduledKey; // The key that the context is prepared for; size 0: none.
    bool m_bRunning = false;
    uint8_t m_auPartial[uBLOCK_SIZE];
    unsigned m_uPartialSize = 0;
};

} // namespace JxTech
