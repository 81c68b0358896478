/*
 * Checks how certificates become an ordered chain, from the end entity up to the root, whether
 * they come as an OpenSSL stack, one by one, as a list or out of a PKCS#12 container. Certificates
 * and containers are made with the openssl tool in a test authority where the root issues the
 * intermediate and the intermediate issues the server. The PKCS#7 container is tested here as
 * well, but it keeps its own order and does no linking.
 */
#include "Pki/CCertificateChain.h"
#include "Pki/CPkcs12.h"
#include "Pki/CPkcs7.h"
#include "Pki/test/CTestAuthority.h"

#include <algorithm>

namespace JxTech
{

namespace
{

JxResult SetFrom(CCertificateChain& rChain, std::initializer_list<const CCertificate*> certificates)
{
    // The stack borrows the X509 pointers: pushing adds no reference, and sk_X509_free releases
    // the stack alone. With sk_X509_pop_free the certificates would be freed under the
    // CCertificate objects that still use them.
    STACK_OF(X509)* const pStack = sk_X509_new_null();
    for (const CCertificate* pCertificate : certificates)
    {
        sk_X509_push(pStack, pCertificate->GetX509());
    }
    const JxResult res = rChain.Set(pStack);
    sk_X509_free(pStack);
    return res;
}

bool Holds(const CCertificateChain& rChain, std::initializer_list<CCertificate> certificates)
{
    // Order counts in this comparison, lowest certificate first, and an empty list matches an
    // empty chain.
    CVector<CCertificate> vecCertificates;
    rChain.GetCertificates(&vecCertificates);
    return vecCertificates == CVector<CCertificate>(certificates);
}

} // namespace

TEST(CCertificateChain, OrdersWhatAPeerSends)
{
    constexpr struct
    {
        const char* pszAlgorithm;
        const char* pszDigest;
    } astCASES[] = {
        {"-algorithm RSA -pkeyopt rsa_keygen_bits:1024", "-sha256"},
        {"-algorithm RSA -pkeyopt rsa_keygen_bits:1024", "-sha384"},
        {"-algorithm EC -pkeyopt ec_paramgen_curve:P-256", "-sha256"},
    };
    for (const auto& rstCase : astCASES)
    {
        SCOPED_TRACE(std::string(rstCase.pszAlgorithm) + rstCase.pszDigest);
        const CTestAuthority authority(rstCase.pszAlgorithm, rstCase.pszDigest);
        const CCertificate root = authority.Get("root");
        const CCertificate intermediate = authority.Get("intermediate");
        const CCertificate server = authority.Get("server");
        EXPECT_TRUE(root == authority.Get("root"));

        const CCertificate* apOrder[] = {&root, &intermediate, &server};
        // next_permutation stops after the highest order, so it must start from the lowest, here
        // by address, to go through all six orders of the three.
        std::sort(std::begin(apOrder), std::end(apOrder));
        do
        {
            CCertificateChain chain;
            ASSERT_EQ(SetFrom(chain, {apOrder[0], apOrder[1], apOrder[2]}), resS_OK);
            EXPECT_TRUE(Holds(chain, {server, intermediate, root}));
            // Read from the file again, this is another object with the same content. The chain
            // has to recognise the root it already holds and stay at three.
            const CCertificate again = authority.Get("root");
            EXPECT_EQ(chain.Extend(&again, true), resS_OK);
            EXPECT_TRUE(Holds(chain, {server, intermediate, root}));
        }
        while (std::next_permutation(std::begin(apOrder), std::end(apOrder)));
    }
}

TEST(CCertificateChain, ExtendsByWhatLinks)
{
    const CTestAuthority authority;
    const CTestAuthority stranger;
    const CCertificate root = authority.Get("root");
    const CCertificate intermediate = authority.Get("intermediate");
    const CCertificate server = authority.Get("server");
    const CCertificate other = stranger.Get("server");

    CCertificateChain chain;
    CCertificate endEntity;
    EXPECT_EQ(chain.GetEndEntityCertificate(&endEntity), resS_FALSE);
    // An empty chain has no end entity, which is a plain resS_FALSE, but taking something away
    // from it is an error.
    EXPECT_EQ(chain.RemoveLowest(nullptr), resFE_INVALID_STATE);
    ASSERT_EQ(chain.Extend(&server, false), resS_OK);
    EXPECT_EQ(chain.Extend(&other, false), resFE_INVALID_ARGUMENT);
    // The root did not sign the server itself, so it does not fit until the intermediate is in
    // place.
    EXPECT_EQ(chain.Extend(&root, false), resFE_INVALID_ARGUMENT);
    ASSERT_EQ(chain.Extend(&intermediate, false), resS_OK);
    // With false as second argument a root that fits is accepted with resS_OK but left out.
    ASSERT_EQ(chain.Extend(&root, false), resS_OK);
    EXPECT_TRUE(Holds(chain, {server, intermediate})) << "a root is added on demand only";

    const CVector<CCertificate> vecWithStranger{other, root, root, intermediate};
    // The last argument decides about certificates that do not link. With true, the stranger's
    // server makes the whole call fail and the chain stays as it was; with false it is passed
    // over, and the root, listed twice, is added once.
    EXPECT_EQ(chain.Extend(&vecWithStranger, true, true), resFE_INVALID_ARGUMENT);
    EXPECT_TRUE(Holds(chain, {server, intermediate}));
    EXPECT_EQ(chain.Extend(&vecWithStranger, true, false), resS_OK);
    EXPECT_TRUE(Holds(chain, {server, intermediate, root}));
    EXPECT_EQ(chain.RemoveHighest(&endEntity), resS_OK);
    EXPECT_TRUE(endEntity == root);

    CCertificateChain fresh;
    const CVector<CCertificate> vecAnyOrder{root, server, intermediate};
    // An empty chain gives no hint which certificates belong, so unrelated ones are refused even
    // when strangers may be passed over.
    EXPECT_EQ(fresh.Extend(&vecWithStranger, true, false), resFE_INVALID_ARGUMENT) << "two chains at once";
    // Starting from nothing, the list brings its root along although the second argument is false.
    EXPECT_EQ(fresh.Extend(&vecAnyOrder, false, false), resS_OK);
    EXPECT_TRUE(Holds(fresh, {server, intermediate, root}));

    // The renewed root has the name and key of the old one, so it would fit above the intermediate
    // just as well. The chain must keep the root it has and not take a second.
    ASSERT_TRUE(authority.Run("openssl x509 -in root -signkey root.key -days 60 -out renewed"));
    const CVector<CCertificate> vecRoots{root, authority.Get("renewed")};
    EXPECT_EQ(fresh.Extend(&vecRoots, true, false), resS_OK);
    EXPECT_TRUE(Holds(fresh, {server, intermediate, root}));

    const CCertificate otherRoot = stranger.Get("root");
    CCertificateChain refused;
    EXPECT_EQ(SetFrom(refused, {&root, &otherRoot}), resFE_INVALID_ARGUMENT);
    EXPECT_TRUE(Holds(refused, {}));
}

TEST(CPkcs12, GivesTheChainWithItsKey)
{
    const CTestAuthority authority;
    // The authorities are stored root first, so the container has to put them in chain order
    // itself.
    ASSERT_TRUE(authority.Run("cat root intermediate >authorities && openssl pkcs12 -export -in server -inkey "
                              "server.key -certfile authorities "
                              "-out new.p12 -passout pass:secret"));
    ASSERT_TRUE(authority.Run("openssl pkcs12 -export -in server -inkey server.key -certfile authorities -legacy -out "
                              "old.p12 -passout pass:secret"));
    ASSERT_EQ(InitializeCCrypto(), resS_OK);
    for (const char* pszFile : {"new.p12", "old.p12"})
    {
        const CBlob blob = authority.Read(pszFile);
        CPkcs12 container;
        CCertificateChain chain;
        // A wrong password leaves the container without a chain, yet the same object can be
        // restored with the right one afterwards.
        EXPECT_EQ(container.Restore(&blob, "guess"), resFE_FAIL);
        EXPECT_EQ(container.GetCertificateChain(&chain), resFE_INVALID_STATE);
        ASSERT_EQ(container.Restore(&blob, "secret"), resS_OK) << pszFile;
        ASSERT_EQ(container.GetCertificateChain(&chain), resS_OK);
        EXPECT_TRUE(Holds(chain, {authority.Get("server"), authority.Get("intermediate"), authority.Get("root")}));

        CCertificate server;
        CPrivateKey key;
        ASSERT_EQ(chain.GetEndEntityCertificate(&server), resS_OK);
        // The private key of the container arrives attached to the end entity of the chain.
        EXPECT_EQ(server.GetPrivateKey(&key), resS_OK);
    }
}

TEST(CPkcs7, PutsNewCertificatesInFront)
{
    const CTestAuthority authority;
    CPkcs7 container;
    for (const char* pszName : {"root", "server"})
    {
        ASSERT_TRUE(authority.Run(std::string("openssl crl2pkcs7 -nocrl -outform DER -out p7 -certfile ") + pszName));
        const CBlob blob = authority.Read("p7");
        // The second pass restores into the same container, so the server ends up before the root
        // that was read first.
        ASSERT_EQ(container.Restore(&blob), resS_OK);
    }
    CVector<CCertificate> vecCertificates;
    ASSERT_EQ(container.GetCertificates(&vecCertificates), resS_OK);
    EXPECT_TRUE(vecCertificates == CVector<CCertificate>({authority.Get("server"), authority.Get("root")}));
    const CBlob blobGarbage("x", 1);
    EXPECT_EQ(container.Restore(&blobGarbage), resFE_FAIL);
}

} // namespace JxTech
