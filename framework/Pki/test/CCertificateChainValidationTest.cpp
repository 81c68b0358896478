/*
 * Checks the verdict on a chain against a list of trusted certificates, a list of refused ones and
 * a moment in time. Each case builds a chain with Extend and hands it to Validate, which answers
 * resS_TRUE or resS_FALSE, and resS_OK for an empty chain. The second test keeps the server and
 * swaps the intermediate's extensions to see which ones let it act as an authority.
 */
#include "Pki/CCertificateChainValidation.h"
#include "Pki/test/CTestAuthority.h"
#include "Time/CTime.h"

namespace JxTech
{

TEST(CCertificateChainValidation, JudgesAgainstTrustRefusalAndTime)
{
    const CTestAuthority authority;
    const CTestAuthority stranger;
    const CCertificate root = authority.Get("root");
    const CCertificate intermediate = authority.Get("intermediate");
    const CCertificate server = authority.Get("server");
    const CVector<CCertificate> vecNone;
    const CVector<CCertificate> vecRoot{root};
    const CVector<CCertificate> vecServer{server};
    const CVector<CCertificate> vecStranger{stranger.Get("root")};

    // Made first, the intermediate may end a second before the server.
    CTime notAfter(false);
    ASSERT_EQ(intermediate.GetNotAfterTime(&notAfter), resS_OK);
    CTime expired(false);
    // The end of the validity still counts as valid, so the first moment that is too late lies one
    // millisecond after it.
    expired.SetMoment(notAfter.GetMoment(true) + 1, true);

    // The lists and times are references to the locals above, which must outlive the table. A
    // refused certificate outweighs a trusted root, and being self-signed earns a root no trust.
    const struct
    {
        const char* pszName;
        CVector<CCertificate> vecChain;
        const CVector<CCertificate>& rvecTrusted;
        const CVector<CCertificate>& rvecUntrusted;
        const CTime& rTime;
        JxResult res;
    } astCASES[] = {
        {"root in the chain", {server, intermediate, root}, vecRoot, vecNone, notAfter, resS_TRUE},
        {"root only in the list", {server, intermediate}, vecRoot, vecNone, notAfter, resS_TRUE},
        {"one millisecond late", {server, intermediate}, vecRoot, vecNone, expired, resS_FALSE},
        {"late, but trusted itself", {server}, vecServer, vecNone, expired, resS_TRUE},
        {"refused", {server, intermediate, root}, vecRoot, vecServer, notAfter, resS_FALSE},
        {"another root of that name", {server, intermediate}, vecStranger, vecNone, notAfter, resS_FALSE},
        {"self-signed", {root}, vecNone, vecNone, notAfter, resS_FALSE},
        {"an authority is missing", {server}, vecRoot, vecNone, notAfter, resS_FALSE},
        {"empty", {}, vecRoot, vecNone, notAfter, resS_OK},
    };
    for (const auto& rstCase : astCASES)
    {
        CCertificateChain chain;
        ASSERT_EQ(chain.Extend(&rstCase.vecChain, true, true), resS_OK);
        const CCertificateChainValidation validation;
        EXPECT_EQ(validation.Validate(&chain, &rstCase.rvecTrusted, &rstCase.rvecUntrusted, &rstCase.rTime),
                  rstCase.res)
            << rstCase.pszName;
    }
}

TEST(CCertificateChainValidation, HoldsAuthoritiesToTheirConstraints)
{
    // A path length is accepted only together with the right to sign certificates, which is why
    // the fourth row fails while the first passes. Basic constraints must be present, critical and
    // say CA:TRUE.
    constexpr struct
    {
        const char* pszExtensions;
        JxResult res;
    } astCASES[] = {
        {"basicConstraints=critical,CA:TRUE,pathlen:0\\nkeyUsage=critical,keyCertSign\\n", resS_TRUE},
        {"basicConstraints=critical,CA:TRUE\\n", resS_TRUE},
        {"basicConstraints=CA:TRUE\\nkeyUsage=keyCertSign\\n", resS_FALSE},
        {"basicConstraints=critical,CA:TRUE,pathlen:0\\n", resS_FALSE},
        {"basicConstraints=critical,CA:FALSE\\n", resS_FALSE},
        {"extendedKeyUsage=serverAuth\\n", resS_FALSE},
    };
    const CTestAuthority authority;
    const CVector<CCertificate> vecRoot{authority.Get("root")};
    const CCertificate server = authority.Get("server");
    CTime time(false);
    ASSERT_EQ(server.GetNotAfterTime(&time), resS_OK);
    for (const auto& rstCase : astCASES)
    {
        // The doubled backslashes reach the shell as \n, which its printf turns into line ends.
        ASSERT_TRUE(authority.Run(std::string("printf '") + rstCase.pszExtensions + "' >case.ext"));
        // The new intermediate keeps its name and key, so the server issued before the loop still
        // links to it.
        ASSERT_TRUE(authority.Issue("intermediate", "root", "/C=CA/O=Works/CN=Intermediate", "case.ext", "-sha256"));
        CCertificateChain chain;
        const CVector<CCertificate> vecChain{server, authority.Get("intermediate")};
        ASSERT_EQ(chain.Extend(&vecChain, true, true), resS_OK);
        const CCertificateChainValidation validation;
        // No list of refused certificates is given here, which counts as refusing none.
        EXPECT_EQ(validation.Validate(&chain, &vecRoot, nullptr, &time), rstCase.res) << rstCase.pszExtensions;
    }
}

} // namespace JxTech
