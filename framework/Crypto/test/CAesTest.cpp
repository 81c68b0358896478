/*
 * Checks CAes against standard vectors and against its own rules for keys, state and buffers.
 * Process sends data through Update in pieces of a chosen size, closes with End and returns the
 * joined output as hexadecimal text, so one expected text serves every piece size. The constants
 * are shared, while each test has its own cipher object, which it starts again with Begin for each
 * case.
 */
#include "Crypto/CAes.h"
#include "Crypto/test/Hex.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// The example vectors of NIST SP 800-38A for 128-bit keys.
constexpr char szKEY[] = "2b7e151628aed2a6abf7158809cf4f3c";
// Also serves as the other key where a test needs a second one.
constexpr char szIV[] = "000102030405060708090a0b0c0d0e0f";
// Four whole blocks, 64 bytes, so that ECB and CBC come out even without padding.
constexpr char szPLAIN[] = "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
                           "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710";

struct SVector
{
    CCipher::EMode m_eMode;
    const char* m_pszIv;
    const char* m_pszCipher;
};

// The order counts: other tests take the ECB result by index 0 and the CTR entry by index 4.
constexpr SVector astVECTORS[] = {
    {CCipher::eMODE_ECB, szIV,
     "3ad77bb40d7a3660a89ecaf32466ef97f5d3d58503b9699de785895a96fdbaaf43b1cd7f598ece23881b00e3ed0306887b0c785e27e8ad3f8"
     "223207104725dd4"},
    {CCipher::eMODE_CBC, szIV,
     "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b273bed6b8e3c1743b7116e69e222295163ff1caa1681fac091"
     "20eca307586e1a7"},
    {CCipher::eMODE_CFB, szIV,
     "3b3fd92eb72dad20333449f8e83cfb4ac8a64537a0b3a93fcde3cdad9f1ce58b26751f67a3cbb140b1808cf187a4f4dfc04b05357c5d1c0ee"
     "ac4c66f9ff7f2e6"},
    {CCipher::eMODE_OFB, szIV,
     "3b3fd92eb72dad20333449f8e83cfb4a7789508d16918f03f53c52dac54ed8259740051e9c5fecf64344f7a82260edcc304c6528f659c7786"
     "6a510d9c1d6ae5e"},
    {CCipher::eMODE_CTR, "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff",
     "874d6191b620e3261bef6864990db6ce9806f66b7970fdff8617187bb9fffdff5ae4df3edbd5d35e5b4f09020db03eab1e031dda2fbe03d17"
     "92170a0f3009cee"},
};

std::string Process(CAes& rAes, const CBlob& rblobIn, unsigned uPiece)
{
    CBlob blobOut;
    for (unsigned u = 0; u < rblobIn.GetSize(); u += uPiece)
    {
        // The last piece may be shorter: pieces of 20 start at 0, 20, 40 and 60, and the last has
        // 4 bytes.
        const CBlob blobPiece(rblobIn.GetFirstIndexPtr() + u, std::min(uPiece, rblobIn.GetSize() - u));
        // With true the output is added to what the blob already holds, which joins the pieces.
        EXPECT_EQ(rAes.Update(&blobPiece, &blobOut, true), resS_OK);
    }
    EXPECT_EQ(rAes.End(&blobOut, true), resS_OK);
    return ToHex(blobOut);
}

} // namespace

TEST(CAes, GivesTheStandardResultsInPiecesOfAnySize)
{
    const CBlob blobKey = FromHex(szKEY);
    CAes aes; // One for all, so that no schedule of the case before may be left in use.
    for (const SVector& rstVector : astVECTORS)
    {
        const CBlob blobIv = FromHex(rstVector.m_pszIv);
        // Pieces of 1 and 7 need several calls to fill a block, 20 ends in the middle of one, and
        // 64 passes everything at once.
        for (const unsigned uPiece : {1u, 7u, 20u, 64u})
        {
            SCOPED_TRACE(testing::Message() << "mode " << rstVector.m_eMode << ", pieces of " << uPiece);
            ASSERT_EQ(aes.Begin(CCipher::eACTION_ENCRYPT, rstVector.m_eMode, &blobKey, &blobIv), resS_OK);
            EXPECT_EQ(Process(aes, FromHex(szPLAIN), uPiece), rstVector.m_pszCipher);
            ASSERT_EQ(aes.Begin(CCipher::eACTION_DECRYPT, rstVector.m_eMode, &blobKey, &blobIv), resS_OK);
            EXPECT_EQ(Process(aes, FromHex(rstVector.m_pszCipher), uPiece), szPLAIN);
        }
    }
}

TEST(CAes, GoesBackToTheDefaultKeyAfterAnotherOne)
{
    const CBlob blobKey = FromHex(szKEY);
    const CBlob blobOther = FromHex(szIV);
    CAes aes;
    aes.SetDefaultAction(CCipher::eACTION_ENCRYPT);
    aes.SetDefaultMode(CCipher::eMODE_ECB);
    ASSERT_EQ(aes.SetDefaultKey(blobKey.GetFirstIndexPtr(), blobKey.GetSize()), resS_OK);

    // Null asks for the default key. The third round would fail if the key of the second one were
    // still in use.
    for (const CBlob* pKey : {static_cast<const CBlob*>(nullptr), &blobOther, static_cast<const CBlob*>(nullptr)})
    {
        ASSERT_EQ(aes.Begin(CCipher::eACTION_DEFAULT, CCipher::eMODE_DEFAULT, pKey, nullptr), resS_OK);
        // Compares two truths: the output must equal the vector when the default key was used, and
        // must differ from it under the other key.
        EXPECT_EQ(Process(aes, FromHex(szPLAIN), 64) == astVECTORS[0].m_pszCipher, pKey == nullptr);
    }
}

TEST(CAes, WorksInPlace)
{
    const CBlob blobKey = FromHex(szKEY);
    const CBlob blobIv = FromHex(astVECTORS[4].m_pszIv);
    // 40 digits are 20 bytes, one block and 4 more, so that a tail is left for End.
    CBlob blobPacket = FromHex(std::string_view(szPLAIN).substr(0, 40));
    CAes aes;
    unsigned uWhole = 0;
    unsigned uTail = 0;
    ASSERT_EQ(aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, &blobKey, &blobIv), resS_OK);
    uint8_t* const puPacket = blobPacket.GetFirstIndexPtr();
    ASSERT_EQ(aes.Update(puPacket, 20, puPacket, &uWhole), resS_OK);
    // The tail goes right behind the whole blocks that Update wrote, here at offset 16.
    ASSERT_EQ(aes.End(puPacket + uWhole, &uTail), resS_OK);
    EXPECT_EQ(uWhole, 16u);
    EXPECT_EQ(uTail, 4u);
    // CTR encrypts byte by byte with a key stream, so a shorter input gives the beginning of the
    // full result.
    EXPECT_EQ(ToHex(blobPacket), std::string(astVECTORS[4].m_pszCipher, 40));
}

TEST(CAes, RefusesWhatItCannotDoAndWritesNothing)
{
    const CBlob blobKey = FromHex(szKEY);
    const CBlob blobShortKey = FromHex("00112233");
    const CBlob blobData = FromHex(szPLAIN);
    CBlob blobOut;
    CAes aes;

    // No defaults were set on this object, so there is nothing to fall back on for the missing key
    // here or the missing action below.
    EXPECT_EQ(aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, nullptr, nullptr), resFE_FAIL) << "no key";
    EXPECT_EQ(aes.Begin(CCipher::eACTION_DEFAULT, CCipher::eMODE_CTR, &blobKey, nullptr), resFE_FAIL) << "no action";
    EXPECT_EQ(aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, &blobShortKey, nullptr), resFE_FAIL);
    // One byte more than the longest AES key of 32. The data has 64 bytes, so the pointer covers
    // the length given.
    EXPECT_EQ(aes.SetDefaultKey(blobData.GetFirstIndexPtr(), 33), resFE_INVALID_ARGUMENT);

    ASSERT_EQ(aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, &blobKey, nullptr), resS_OK);
    // A failed Begin must also end the operation that the successful one before it had opened.
    ASSERT_EQ(aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, &blobShortKey, nullptr), resFE_FAIL);
    EXPECT_EQ(aes.Update(&blobData, &blobOut, false), resFE_INVALID_STATE) << "must not go on under the former key";
    EXPECT_TRUE(blobOut.IsEmpty());

    // Whole blocks only where there is no padding.
    const CBlob blobOdd = FromHex("00112233445566778899aabbccddeeff00112233");
    ASSERT_EQ(aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CBC, &blobKey, nullptr), resS_OK);
    ASSERT_EQ(aes.Update(&blobOdd, &blobOut, false), resS_OK);
    // Of the 20 bytes only the first block can come out; the other 4 wait for more data.
    EXPECT_EQ(blobOut.GetSize(), 16u);
    // The 4 waiting bytes can never become a block now, so End has to refuse.
    EXPECT_EQ(aes.End(&blobOut, true), resFE_INVALID_STATE);
}

} // namespace JxTech
