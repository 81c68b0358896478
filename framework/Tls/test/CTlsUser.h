#pragma once

#include "Network/test/CSocketUser.h"
#include "Pki/test/CTestAuthority.h"
#include "Tls/IAsyncTlsSocket.h"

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

// Adds to the log of a socket's user: "approve", "session" and "renegotiated".
struct CTlsUser : CSocketUser, IAsyncTlsSocketMgr, IAsyncTlsRenegotiationMgr
{
    explicit CTlsUser(SLoop& rLoop) : CSocketUser(rLoop, {"TLS, m=client", "TCP, m=client"}) { ManageTls(); }
    explicit CTlsUser(IAsyncIoSocket* pAccepted) : CSocketUser(pAccepted) { ManageTls(); }

    void ManageTls()
    {
        EXPECT_EQ(resS_OK, pTls.QueryFrom(pSocket.Get()));
        EXPECT_EQ(resS_OK, pRenegotiation.QueryFrom(pSocket.Get()));
        pTls->SetAsyncTlsSocketMgr(this);
        pRenegotiation->SetAsyncTlsRenegotiationMgr(this);
    }

    void EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval(void* p, CCertificateChain* pChain, IAsyncTlsSocket*) override
    {
        peerChain = *pChain;
        Write(p, "approve");
        if (bApproves)
        {
            pTls->TlsHandshakingApprovalCompletedA(resApproval);
        }
    }
    void EvAsyncTlsSocketMgrTlsSessionUpdated(void* p, CTlsSession* pSession) override { session = *pSession; Write(p, "session"); }
    void EvAsyncTlsRenegotiationMgrCompleted(void* p) override { Write(p, "renegotiated"); }

    unsigned Count(std::string_view event) const
    {
        unsigned uCount = 0;
        for (size_t u = 0; (u = strEvents.find(event, u)) != std::string::npos; u += event.size()) { ++uCount; }
        return uCount;
    }
    bool Has(std::string_view event) const { return Count(event) != 0; }

    CEComPtr<IAsyncTlsSocket> pTls;
    CEComPtr<IAsyncTlsRenegotiation> pRenegotiation;
    CCertificateChain peerChain;
    CTlsSession session;
    bool bApproves = true;
    JxResult resApproval = resS_OK;
};

} // namespace JxTech
