#pragma once

#include "Cap/CBlob.h"

namespace JxTech
{

// Knows the pass phrase of an encrypted key or container.
class IPassPhraseProvider
{
public:
    // Replaces the blob's content with the pass phrase, without a NUL. pOpaque is what the reader was given.
    virtual JxResult GetPassPhrase(void* pOpaque, CBlob* pPassPhrase) = 0;

protected:
    ~IPassPhraseProvider() = default;
};

} // namespace JxTech
