#include "FileTransfer/CCryptoHelper.h"
#include "Crypto/test/Hex.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

constexpr CTransferConfiguration::EEncryptionAlgo eNONE = CTransferConfiguration::eENCRYPTION_NONE;
constexpr CTransferConfiguration::EEncryptionAlgo eCBC = CTransferConfiguration::eENCRYPTION_BLOWFISH_CBC;
constexpr CTransferConfiguration::EEncryptionAlgo eECB = CTransferConfiguration::eENCRYPTION_BLOWFISH_ECB;

} // namespace

TEST(CCryptoHelper, ReadsBackWhatItHasEnciphered)
{
    const struct
    {
        CTransferConfiguration::EEncryptionAlgo eAlgo;
        std::string key;
        std::string otherKey;
    } astCASES[] = {
        {eCBC, "k", "kk"},
        {eCBC, "a rather long key of more than sixteen characters",
         "a rather long key of more than sixteen characters"},
        {eECB, "abc", "abc0"},
        {eECB, std::string(130, '7'), std::string(112, '7')},
    };
    for (const auto& rstCase : astCASES)
    {
        for (const unsigned uSize : {1u, 7u, 8u, 1000u})
        {
            SCOPED_TRACE(rstCase.key + " " + std::to_string(uSize));
            const CBlob blobPlain(std::string(uSize, 'x').data(), uSize);
            CBlob blobCipher;
            CBlob blobRead;
            ASSERT_EQ(resS_OK, CCryptoHelper::Encrypt(rstCase.eAlgo, rstCase.key.c_str(), blobPlain, blobCipher));
            EXPECT_EQ(1 + (uSize / 8 + 1) * 8, blobCipher.GetSize());
            EXPECT_EQ(resS_OK, CCryptoHelper::Decrypt(rstCase.otherKey.c_str(), blobCipher.GetFirstIndexPtr(),
                                                      blobCipher.GetSize(), blobRead));
            EXPECT_EQ(blobPlain, blobRead);
        }
    }
}

TEST(CCryptoHelper, SpeaksTheFormatOfStoredFiles)
{
    CBlob blobCipher;
    ASSERT_EQ(resS_OK, CCryptoHelper::Encrypt(eECB, "0123456789abcdef", FromHex("1111111111111111"), blobCipher));
    EXPECT_EQ("0161f9c3802281b096", ToHex(blobCipher).substr(0, 18));
}

TEST(CCryptoHelper, RefusesAKeyThatCouldNotReadTheFileBack)
{
    const CBlob blobPlain("text", 4);
    CBlob blobCipher;
    EXPECT_EQ(resFE_INVALID_ARGUMENT, CCryptoHelper::Encrypt(eECB, "my secret", blobPlain, blobCipher));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, CCryptoHelper::Encrypt(eCBC, "", blobPlain, blobCipher));
    EXPECT_TRUE(blobCipher.IsEmpty());
    EXPECT_EQ(resS_OK, CCryptoHelper::Encrypt(eNONE, "key", blobPlain, blobCipher));
    EXPECT_EQ(blobPlain, blobCipher);
}

TEST(CCryptoHelper, TellsWhatItCannotRead)
{
    const struct
    {
        const char* pszKey;
        const char* pszHex;
        JxResult res;
        const char* pszPlain;
    } astCASES[] = {
        {"", "", resS_OK, ""},
        {"", "746578", resS_OK, "746578"},
        {"key", "746578", resFE_FAIL, ""},
        {"", "0161f9c3802281b096", resFE_INVALID_ARGUMENT, ""},
        {"no hex", "0161f9c3802281b096", resFE_INVALID_ARGUMENT, ""},
        {"abcd", "0161f9c3802281b096", resFE_FAIL, ""}, // Another key.
        {"abcd", "c961f9c3", resFE_FAIL, ""},           // Cut.
        {"abcd", "01", resFE_FAIL, ""},
    };
    for (const auto& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszHex);
        const CBlob blobCipher = FromHex(rstCase.pszHex);
        CBlob blobPlain;
        EXPECT_EQ(rstCase.res, CCryptoHelper::Decrypt(rstCase.pszKey, blobCipher.GetFirstIndexPtr(),
                                                      blobCipher.GetSize(), blobPlain));
        EXPECT_EQ(FromHex(rstCase.pszPlain), blobPlain);
    }
}

} // namespace JxTech
