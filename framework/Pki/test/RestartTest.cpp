/*
 * Takes the framework up and down twice and checks in each round that hashing, random numbers and
 * certificate verification work.
 */
#include "Crypto/CHash.h"
#include "Crypto/CSecurePrng.h"
#include "Pki/test/CTestAuthority.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

TEST(Crypto, WorksAgainAfterTheFrameworkWasTakenDown)
{
    const CTestAuthority authority;
    for (int nRun = 0; nRun < 2; ++nRun)
    {
        ASSERT_EQ(CFrameworkInitializer::Initialize(), resS_OK);
        {
            // The inner block ends the life of the hash, the blob and the certificates before
            // Finalize takes the framework down.
            CBlob blob;
            CSha1 hash;
            EXPECT_EQ(hash.Begin(), resS_OK);
            EXPECT_EQ(hash.End(&blob), resS_OK);
            EXPECT_EQ(CSecurePrng::Generate(16, &blob), resS_OK);
            const CCertificate intermediate = authority.Get("intermediate");
            EXPECT_EQ(authority.Get("server").VerifySignature(&intermediate), resS_OK);
        }
        CFrameworkInitializer::Finalize();
    }
}

} // namespace JxTech
