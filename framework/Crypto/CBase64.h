#pragma once

#include "Crypto/CCipher.h"

namespace JxTech
{

// Base64 text (RFC 4648) from bytes and back, in pieces of any size.
//
// Padded with "="; no line breaks are written or accepted. The mode plays no part, and a key or IV is refused.
class CBase64 final : public CCipher
{
public:
    enum class EAlphabet
    {
        eSTANDARD,    // "+" and "/" for 62 and 63.
        eURL_AND_FILE // "-" and "_".
    };

    explicit CBase64(EAlphabet eAlphabet = EAlphabet::eSTANDARD) : m_eAlphabet(eAlphabet) {}

    JxResult Begin(EAction eAction, EMode eMode, const uint8_t* puKey, unsigned uKeySize, const uint8_t* puIv,
                   unsigned uIvSize) override;
    // With a null output they only answer the size.
    JxResult Update(const uint8_t* puIn, unsigned uInSize, uint8_t* puOut, unsigned* puOutSize) override;
    JxResult End(uint8_t* puOut, unsigned* puOutSize) override;

    JxResult Begin(EAction eAction, EMode eMode = eMODE_DEFAULT, const CBlob* pKey = nullptr,
                   const CBlob* pIv = nullptr) override;
    JxResult Update(const CBlob* pIn, CBlob* pOut, bool bAppend) override;
    JxResult End(CBlob* pOut, bool bAppend) override;

    EAlgorithm GetAlgorithm() const override { return eALGORITHM_BASE64; }
    unsigned GetBlockSize() const override { return 0; }
    std::span<const EMode> GetSupportedModes() const override { return {}; }

private:
    unsigned GetOutputSize(const uint8_t* puIn, unsigned uInSize) const;
    void EncodeGroup(const uint8_t* puIn, unsigned uSize, char* pcOut) const;
    // Decodes whole groups up to the one that ends with padding; adds what it wrote to ruWritten.
    JxResult Decode(const uint8_t* puIn, unsigned uSize, uint8_t* puOut, unsigned& ruWritten, bool& rbPadded) const;

    const EAlphabet m_eAlphabet;
    EAction m_eAction = eACTION_ENCRYPT;
    uint8_t m_auPending[4] = {};
    unsigned m_uPending = 0;
};

} // namespace JxTech
