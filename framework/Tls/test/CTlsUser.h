/*
 * Logs what a TLS socket tells its user and keeps the peer's chain and the session for a test to
 * inspect or reuse. Both constructors end in ManageTls, which registers the object for the
 * callbacks. An approval is answered within its callback unless bApproves is false; then the
 * handshake waits until the test answers.
 */
#pragma once

#include "Network/test/CSocketUser.h"
#include "Tls/IAsyncTlsSocket.h"
#include "Tls/test/TlsCertificates.h"

namespace JxTech
{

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

    void EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval(void* p, CCertificateChain* pChain,
                                                                    IAsyncTlsSocket*) override
    {
        // Copied, as tests look at the chain after the callback has returned.
        peerChain = *pChain;
        Write(p, "approve");
        if (bApproves)
        {
            pTls->TlsHandshakingApprovalCompletedA(resApproval);
        }
    }
    void EvAsyncTlsSocketMgrTlsSessionUpdated(void* p, CTlsSession* pSession) override
    {
        session = *pSession;
        Write(p, "session");
    }
    void EvAsyncTlsRenegotiationMgrCompleted(void* p) override { Write(p, "renegotiated"); }

    unsigned Count(std::string_view event) const
    {
        unsigned uCount = 0;
        // Finds parts of words too: "closed" is also counted in "closedByPeer". The search resumes
        // behind each hit, so hits do not overlap.
        for (size_t u = 0; (u = strEvents.find(event, u)) != std::string::npos; u += event.size())
        {
            ++uCount;
        }
        return uCount;
    }
    bool Has(std::string_view event) const { return Count(event) != 0; }

    CEComPtr<IAsyncTlsSocket> pTls;
    CEComPtr<IAsyncTlsRenegotiation> pRenegotiation;
    CCertificateChain peerChain;
    CTlsSession session;
    bool bApproves = true;
    // Passed on as the verdict while bApproves is true; a failure code rejects the peer.
    JxResult resApproval = resS_OK;
};

} // namespace JxTech
