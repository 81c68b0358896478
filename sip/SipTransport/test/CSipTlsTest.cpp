/*
 * Checks the TLS side of the SIP transport: whether a certificate names the expected host, which
 * sessions the cache keeps, and how the factory stores contexts. The first two need no thread or
 * socket. The factory test runs a loop and publishes its thread in a global before it creates the
 * factory. It tells contexts apart by their peer authentication, which is off in the marked one
 * and on by default.
 */
#include "ECom/CEComPtr.h"
#include "Pki/test/CTestAuthority.h"
#include "ServicingThread/test/Loops.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipTransport/CSipTlsLink.h"
#include "SipTransport/CSipTlsSessionCache.h"
#include "SipTransport/SipStackGlobals.h"

using namespace JxTech;

TEST(CSipTlsLink, ApprovesThePeerThatItsCertificateNames)
{
    // The common names are server.example and second.example.
    const CTestAuthority plain;
    // Carries alternative names as well: one DNS name and two addresses, one of them IPv6.
    const CTestAuthority alternate("-algorithm EC -pkeyopt ec_paramgen_curve:P-256", "-sha256",
                                   "subjectAltName=DNS:third.example,IP:192.0.2.1,IP:2001:db8::1\\n");
    struct SCase
    {
        const CTestAuthority& rAuthority;
        const char* pszHostName;
        JxResult res;
    };
    // Either common name will do, and letter case does not matter. An empty host name matches
    // nothing. An IPv6 host comes in brackets and is compared as an address: "2001:DB8:0::1" and
    // "2001:db8::1" are the same one.
    const SCase astCASES[] = {
        {plain, "SERVER.example", resS_OK},      {plain, "second.example", resS_OK},
        {plain, "third.example", resFE_FAIL},    {plain, "", resFE_FAIL},
        {alternate, "third.example", resS_OK},   {alternate, "192.0.2.1", resS_OK},
        {alternate, "[2001:DB8:0::1]", resS_OK}, {alternate, "192.0.2.2", resFE_FAIL},
    };
    for (const SCase& rstCase : astCASES)
    {
        const CCertificate certificate = rstCase.rAuthority.Get("server");
        CCertificateChain chain;
        ASSERT_EQ(resS_OK, chain.Extend(&certificate, false));
        EXPECT_EQ(rstCase.res, CSipTlsLink::ValidateTlsPersonalCertificateHelper(chain, rstCase.pszHostName))
            << rstCase.pszHostName;
    }
    // A chain without a certificate is refused, not taken as having nothing to object to.
    EXPECT_EQ(resFE_FAIL, CSipTlsLink::ValidateTlsPersonalCertificateHelper(CCertificateChain(), "server.example"));
}

TEST(CSipTlsSessionCache, KeepsTheNewestSessionsOfEachHost)
{
    const auto peer = [](uint16_t uPort) { return CSocketAddr("192.0.2.1", uPort); };
    CSipTlsSessionCache cache;
    for (uint16_t uPort = 1; uPort <= 40; ++uPort)
    {
        cache.Store(peer(uPort), "a.example", CTlsSession());
    }
    // Finding a session also renews it.
    EXPECT_NE(nullptr, cache.Find(peer(1), "a.example")); // Now the newest.
    // The address alone is not enough: a session belongs to the host name it was stored with.
    EXPECT_EQ(nullptr, cache.Find(peer(1), "b.example"));
    // Zero and the default size are both refused; a smaller size such as 10 is accepted.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, cache.SetMaxSize(0));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, cache.SetMaxSize(CSipTlsSessionCache::uDEFAULT_MAX_SIZE));
    // Shrinking drops the oldest sessions at once. Ten remain: port 1, renewed above, and the nine
    // from 32 to 40, so 31 is the first to be gone.
    EXPECT_EQ(resS_OK, cache.SetMaxSize(10));
    EXPECT_NE(nullptr, cache.Find(peer(1), "a.example"));
    EXPECT_EQ(nullptr, cache.Find(peer(31), "a.example"));
    EXPECT_NE(nullptr, cache.Find(peer(32), "a.example"));
    cache.Clear();
    EXPECT_EQ(nullptr, cache.Find(peer(1), "a.example"));
}

TEST(CSipTlsContextFactory, KeepsAContextForEachHostAndAddress)
{
    SLoop loop("SipTransport");
    // Set before the factory is created and cleared only after it is released. The loop is
    // declared first and so outlives both.
    g_pTransportThread = loop.activation.Get();
    CEComPtr<ISipTlsContextFactory> pFactory;
    ASSERT_EQ(resS_OK, pFactory.CreateInstance(CLSID_CSipTlsContextFactory));
    CTlsContext open;
    open.SetPeerAuthentication(false);
    const auto isOpen = [](const CTlsContext& rContext) {
        // Starts as true, so a context that wrote nothing would not pass for an open one.
        bool b = true;
        rContext.GetPeerAuthentication(&b);
        return !b;
    };
    CTlsContext found;

    EXPECT_EQ(resS_OK, pFactory->AddClientTlsContext("a.example", open));
    // Adding does not replace: the open context is still found below. Only an update changes an
    // entry, and only one that exists.
    EXPECT_EQ(resFE_INVALID_STATE, pFactory->AddClientTlsContext("a.example", CTlsContext()));
    EXPECT_EQ(resS_OK, pFactory->GetClientTlsContext("a.example", found));
    EXPECT_TRUE(isOpen(found));
    // Unlike the certificate check, this lookup does distinguish upper and lower case.
    EXPECT_EQ(resFE_INVALID_STATE, pFactory->GetClientTlsContext("A.example", found));
    EXPECT_EQ(resFE_INVALID_STATE, pFactory->UpdateClientTlsContext("b.example", open));
    EXPECT_EQ(resS_OK, pFactory->UpdateClientTlsContext("a.example", CTlsContext()));
    EXPECT_EQ(resS_OK, pFactory->GetClientTlsContext("a.example", found));
    EXPECT_FALSE(isOpen(found));
    EXPECT_EQ(resS_OK, pFactory->RemoveClientTlsContext("a.example"));
    EXPECT_EQ(resFE_INVALID_STATE, pFactory->RemoveClientTlsContext("a.example"));

    const CSocketAddr local("192.0.2.1", 5061);
    EXPECT_EQ(resS_OK, pFactory->SetDefaultServerTlsContext(open));
    // The default is not handed out in place of a missing entry; a caller has to ask for it by its
    // own method.
    EXPECT_EQ(resFE_INVALID_STATE, pFactory->GetServerTlsContext(local, found));
    EXPECT_EQ(resS_OK, pFactory->AddServerTlsContext(local, CTlsContext()));
    EXPECT_EQ(resS_OK, pFactory->GetServerTlsContext(local, found));
    EXPECT_FALSE(isOpen(found));
    // Adding a context for one address leaves the default as it was.
    EXPECT_EQ(resS_OK, pFactory->GetDefaultServerTlsContext(found));
    EXPECT_TRUE(isOpen(found));
    pFactory.Reset();
    g_pTransportThread = nullptr;
}
