/*
 * Checks the Base64 codec and the CRC calculator against known answers. Convert sends a text
 * through one codec object in pieces of a chosen size, so one table proves both the results and
 * that piece borders don't matter, in either direction. The CRC test follows the order Begin,
 * Update, End and also tries calls that don't fit it.
 */
#include "Crypto/CBase64.h"
#include "Crypto/CCrc.h"
#include "Crypto/test/Hex.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

JxResult Convert(CCipher::EAction eAction, std::string_view text, unsigned uPiece, std::string& rResult)
{
    CBase64 base64;
    CBlob blobOut;
    JxResult res = base64.Begin(eAction);
    // An empty text skips the loop, so End follows Begin directly. With pieces of 5, "foobar" goes
    // in as "fooba" and "r", and the codec has to carry the bytes of an unfinished group to the
    // next call.
    for (size_t u = 0; u < text.size() && JxSucceeded(res); u += uPiece)
    {
        const CBlob blobPiece = FromText(text.substr(u, uPiece));
        res = base64.Update(&blobPiece, &blobOut, true);
    }
    // The first failure is what the caller gets; End runs only when everything before it
    // succeeded.
    res = JxFailed(res) ? res : base64.End(&blobOut, true);
    rResult = blobOut.View();
    return res;
}

} // namespace

TEST(CBase64, ConvertsBothWaysInPiecesOfAnySize)
{
    // The lengths leave one, two or no bytes after the last full group of three, which gives "==",
    // "=" or no padding. The bytes fb ff be split into the six-bit values 62, 63, 62, 62 and so
    // reach the last two characters of the alphabet, "+/++".
    constexpr struct
    {
        const char* pszPlain;
        const char* pszEncoded;
    } astCASES[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"foobar", "Zm9vYmFy"},
        {"\xfb\xff\xbe", "+/++"},
        {"fooba", "Zm9vYmE="},
    };
    for (const auto& rstCase : astCASES)
    {
        for (const unsigned uPiece : {1u, 2u, 5u, 100u})
        {
            SCOPED_TRACE(testing::Message() << rstCase.pszEncoded << " in pieces of " << uPiece);
            std::string result;
            EXPECT_EQ(Convert(CCipher::eACTION_ENCRYPT, rstCase.pszPlain, uPiece, result), resS_OK);
            EXPECT_EQ(result, rstCase.pszEncoded);
            EXPECT_EQ(Convert(CCipher::eACTION_DECRYPT, rstCase.pszEncoded, uPiece, result), resS_OK);
            EXPECT_EQ(result, rstCase.pszPlain);
        }
    }
}

TEST(CBase64, RefusesWhatIsNoBase64)
{
    // In turn: an unfinished group, a space, data after padding, padding in first and in second
    // place, and bytes outside the alphabet after a good group.
    for (const char* pszText : {"Zm9", "Zm 9v", "Zm=v", "=m9v", "Z===", "Zm9v\xff\xff\xff\xff"})
    {
        for (const unsigned uPiece : {1u, 100u})
        {
            std::string result;
            EXPECT_EQ(Convert(CCipher::eACTION_DECRYPT, pszText, uPiece, result), resFE_FAIL) << pszText;
        }
    }
}

TEST(CCrc, GivesTheCheckValues)
{
    const CBlob blobDigits = FromText("123456789");
    CCrc crc;
    uint16_t uShort = 0;
    uint32_t uLong = 0;

    ASSERT_EQ(crc.Begin(CCrc::eTYPE_CRC16), resS_OK);
    // The refused Begin must leave the running calculation alone, since the value checked below
    // comes from the first one.
    EXPECT_EQ(crc.Begin(CCrc::eTYPE_CRC16), resFE_INVALID_STATE);
    crc.Update(&blobDigits);
    // A 16-bit CRC isn't given out through a 32-bit variable. The refusal doesn't end the
    // calculation, so the next End still succeeds.
    EXPECT_EQ(crc.End(&uLong), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(crc.End(&uShort), resS_OK);
    EXPECT_EQ(uShort, 0x906E);

    for (const auto& [eType, uExpected] :
         {std::pair{CCrc::eTYPE_CRC32, 0xCBF43926u}, std::pair{CCrc::eTYPE_CRC32C, 0x839206E3u}})
    {
        crc.Begin(eType);
        crc.Update(&blobDigits);
        EXPECT_EQ(crc.End(&uLong), resS_OK);
        EXPECT_EQ(uLong, uExpected);
    }
}

} // namespace JxTech
