#pragma once

#include "Pki/CCertificateChain.h"

namespace JxTech
{

// Reads a PKCS#12 file: a private key, its certificate and those of its authorities under a pass phrase.
class CPkcs12
{
public:
    // What the file lacks stays as it was; a failure changes nothing. A null pass phrase stands for none.
    JxResult Restore(const CBlob* pData, const char* pszPassPhrase);
    JxResult Restore(const CBlob* pData, IPassPhraseProvider* pProvider, void* pOpaque);

    // The end entity carries the private key. When the authorities do not form one chain above it, this fails
    // and leaves the end entity alone in the chain.
    JxResult GetCertificateChain(CCertificateChain* pChain) const;

private:
    JxResult Refuse(const char* pszText, JxResult res) const;

    CVector<CCertificate> m_vecAuthorities;
    CCertificate m_certificate;
    CPrivateKey m_privateKey;
};

} // namespace JxTech
