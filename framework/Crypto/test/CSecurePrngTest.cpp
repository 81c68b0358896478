/*
 * Checks that the random generator and the seed source fill their targets and don't repeat
 * themselves, after both modules have been initialized.
 */
#include "Crypto/CSecurePrng.h"
#include "Crypto/CCrypto.h"

#include <cstring>
#include <gtest/gtest.h>

namespace JxTech
{

TEST(CSecurePrng, FillsABlobAnew)
{
    ASSERT_EQ(InitializeCCrypto(), resS_OK);
    ASSERT_EQ(InitializeCSecurePrng(), resS_OK);
    CBlob blobFirst("text", 4);
    CBlob blobSecond;
    ASSERT_EQ(CSecurePrng::Generate(32, &blobFirst), resS_OK);
    ASSERT_EQ(CSecurePrng::Generate(32, &blobSecond), resS_OK);
    // The blob started with four bytes; a size of 32 and not 36 shows that they were replaced.
    EXPECT_EQ(blobFirst.GetSize(), 32u);
    EXPECT_FALSE(blobFirst == blobSecond);
    EXPECT_EQ(CSecurePrng::Generate(32, static_cast<uint8_t*>(nullptr)), resFE_INVALID_ARGUMENT);
}

TEST(CSecureSeedTavikFw, NeverGivesTheSameSeedTwice)
{
    uint8_t aauSeeds[2][CSecureSeedTavikFw::uSEED_SIZE];
    ASSERT_EQ(CSecureSeedTavikFw::GenerateSeed(aauSeeds[0]), resS_OK);
    ASSERT_EQ(CSecureSeedTavikFw::GenerateSeed(aauSeeds[1]), resS_OK);
    // Compares the full seeds; a difference in one byte is enough.
    EXPECT_NE(std::memcmp(aauSeeds[0], aauSeeds[1], sizeof(aauSeeds[0])), 0);
}

} // namespace JxTech
