#pragma once

#include "Crypto/CAsymmetricKey.h"

namespace JxTech
{

class CPublicKey : public CAsymmetricKey
{
public:
    CPublicKey() : CAsymmetricKey(ms_stPUBLIC) {}

    JxResult StorePem(CBlob* pBlob) const;
    JxResult Store(CBlob* pBlob, EEncoding eEncoding) const;

    JxResult RestorePem(const CBlob* pBlob);
    // PEM first, then DER of the given algorithm.
    JxResult Restore(const CBlob* pBlob, EAlgorithm eAlgorithm);

    bool operator==(const CPublicKey& rOther) const { return IsEqual(rOther); }
};

} // namespace JxTech
