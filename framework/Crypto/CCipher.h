#pragma once

#include "Cap/CBlob.h"

#include <span>

namespace JxTech
{

// A transformation of a stream of bytes in three steps: Begin, any number of Update, End.
//
// An object belongs to one user. Update and End without a successful Begin fail and write nothing.
class CCipher
{
public:
    enum EAction : uint32_t
    {
        eACTION_DECRYPT = 0, // Base64: decode.
        eACTION_ENCRYPT = 1, // Base64: encode.
        eACTION_DEFAULT = 2  // The object's own.
    };

    enum EMode : uint32_t
    {
        eMODE_CBC = 0,
        eMODE_CFB = 1,
        eMODE_CTR = 2,
        eMODE_ECB = 3,
        eMODE_OFB = 4,
        eMODE_DEFAULT = 5 // The object's own.
    };

    enum EAlgorithm : uint32_t
    {
        eALGORITHM_AES = 0,
        eALGORITHM_BASE64 = 1
    };

    virtual ~CCipher() = default;

    // A null key or IV stands for the object's default one.
    virtual JxResult Begin(EAction eAction, EMode eMode, const uint8_t* puKey, unsigned uKeySize, const uint8_t* puIv,
                           unsigned uIvSize) = 0;
    virtual JxResult Update(const uint8_t* puIn, unsigned uInSize, uint8_t* puOut, unsigned* puOutSize) = 0;
    virtual JxResult End(uint8_t* puOut, unsigned* puOutSize) = 0;

    // The same with blobs. Without bAppend the output replaces what the blob held. A failure leaves it as it was.
    virtual JxResult Begin(EAction eAction, EMode eMode, const CBlob* pKey, const CBlob* pIv) = 0;
    virtual JxResult Update(const CBlob* pIn, CBlob* pOut, bool bAppend) = 0;
    virtual JxResult End(CBlob* pOut, bool bAppend) = 0;

    virtual EAlgorithm GetAlgorithm() const = 0;
    virtual unsigned GetBlockSize() const = 0; // In bytes; 0 when there are no blocks.
    unsigned GetBlockSizeInBits() const { return GetBlockSize() * 8; }
    virtual std::span<const EMode> GetSupportedModes() const = 0; // Empty when modes play no part.
};

} // namespace JxTech
