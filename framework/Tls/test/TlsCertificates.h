#pragma once

#include "Pki/test/CTestAuthority.h"
#include "Tls/CTlsContext.h"

namespace JxTech
{

// The certificates of all tests: made once, as they take a while.
inline const CTestAuthority& GetAuthority()
{
    static const CTestAuthority s_authority;
    return s_authority;
}

// With a certificate that the authority issued to the key of "server", or none; "root" is all that it trusts.
inline CTlsContext MakeContext(const char* pszCertificate, bool bAuthenticatePeer)
{
    const CTestAuthority& rAuthority = GetAuthority();
    CTlsContext context;
    CVector<CCertificate> vecTrusted;
    vecTrusted.Append(rAuthority.Get("root"));
    context.SetTrustedCertificates(&vecTrusted);
    context.SetPeerAuthentication(bAuthenticatePeer);
    if (pszCertificate != nullptr)
    {
        CPrivateKey key;
        const CBlob blobKey = rAuthority.Read("server.key");
        EXPECT_EQ(resS_OK, key.RestorePem(&blobKey, nullptr));
        CCertificate own = rAuthority.Get(pszCertificate);
        own.SetPrivateKey(&key);
        const CCertificate intermediate = rAuthority.Get("intermediate");
        CCertificateChain chain;
        EXPECT_EQ(resS_OK, chain.Extend(&own, false));
        EXPECT_EQ(resS_OK, chain.Extend(&intermediate, false));
        context.SetCertificateChain(&chain);
    }
    return context;
}

} // namespace JxTech
