#pragma once

#include "Crypto/CAsymmetricKey.h"
#include "Crypto/IPassPhraseProvider.h"

namespace JxTech
{

class CPrivateKey : public CAsymmetricKey
{
public:
    CPrivateKey() : CAsymmetricKey(ms_stPRIVATE) {}

    // Encrypted when there is a pass phrase.
    JxResult StorePem(CBlob* pBlob, const char* pszPassPhrase) const;
    JxResult Store(CBlob* pBlob, EEncoding eEncoding, const char* pszPassPhrase) const;

    // An encrypted key without its pass phrase is refused.
    JxResult RestorePem(const CBlob* pBlob, const char* pszPassPhrase);
    // Without a provider, pOpaque is the pass phrase itself.
    JxResult RestorePem(const CBlob* pBlob, IPassPhraseProvider* pProvider, void* pOpaque);
    // PEM first, then DER of the given algorithm.
    JxResult Restore(const CBlob* pBlob, EAlgorithm eAlgorithm, IPassPhraseProvider* pProvider, void* pOpaque);

    bool operator==(const CPrivateKey& rOther) const { return IsEqual(rOther); }
};

} // namespace JxTech
