/*
 * Proves that private and public keys can be exchanged with the openssl program. The tool makes
 * fresh keys in a temporary folder; the tests read them into blobs, restore key objects from them,
 * store those again, and compare either the files byte by byte or the key objects. Wrong pass
 * phrases, wrong algorithm names and keys set twice are tried as well.
 */
#include "Crypto/CPrivateKey.h"
#include "Crypto/CPublicKey.h"
#include "Crypto/test/COpenSslTool.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

namespace JxTech
{

namespace
{

// Answers each request with the same fixed text and ignores the context pointer.
class CPassPhrase : public IPassPhraseProvider
{
public:
    explicit CPassPhrase(std::string text) : m_text(std::move(text)) {}

    JxResult GetPassPhrase(void*, CBlob* pPassPhrase) override
    {
        // Append adds to what is there, so a phrase left from an earlier request would otherwise
        // become part of this one.
        pPassPhrase->EraseAll();
        return pPassPhrase->Append(m_text);
    }

private:
    const std::string m_text;
};

} // namespace

TEST(CPrivateKey, ExchangesKeysWithOtherPrograms)
{
    const COpenSslTool tool;
    // RSA, an elliptic curve and Ed25519 each keep their keys in a different structure, and all
    // three must pass through the same calls.
    for (const char* pszOptions : {"-algorithm RSA -pkeyopt rsa_keygen_bits:1024",
                                   "-algorithm EC -pkeyopt ec_paramgen_curve:P-256", "-algorithm ED25519"})
    {
        SCOPED_TRACE(pszOptions);
        ASSERT_TRUE(tool.Run(std::string("openssl genpkey -out key ") + pszOptions));
        const CBlob blobKey = tool.Read("key");
        CPrivateKey key;
        ASSERT_EQ(key.RestorePem(&blobKey, nullptr), resS_OK);

        CBlob blobStored;
        ASSERT_EQ(key.StorePem(&blobStored, "secret"), resS_OK);
        tool.Write("encrypted", blobStored);
        // The program has to open the encrypted form with the same phrase, and cmp then asks for
        // exactly the bytes of the first file. Either step failing makes Run return false.
        EXPECT_TRUE(tool.Run("openssl pkey -in encrypted -passin pass:secret -out decrypted && cmp key decrypted"));

        // Without a phrase the key is stored in plain form. The blob still holds the encrypted
        // form, which must be replaced.
        ASSERT_EQ(key.StorePem(&blobStored, nullptr), resS_OK);
        tool.Write("plain", blobStored);
        EXPECT_TRUE(tool.Run("openssl pkey -in plain -out copied && cmp key copied"));
    }
}

TEST(CPrivateKey, OpensEncryptedKeysWithTheRightPassPhraseOnly)
{
    const COpenSslTool tool;
    ASSERT_TRUE(
        tool.Run("openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -aes256 -pass pass:secret -out key"));
    const CBlob blobKey = tool.Read("key");
    CPassPhrase right("secret");
    CPassPhrase wrong("guess");
    CPassPhrase tooLong(std::string(5000, 'x'));

    CPrivateKey key;
    ASSERT_EQ(key.RestorePem(&blobKey, &right, nullptr), resS_OK);
    // Taken before the failures below, as the measure of whether any of them touched the key.
    const CPrivateKey copy = key;

    // A terminal must not be asked for it either.
    EXPECT_EQ(key.RestorePem(&blobKey, nullptr), resFE_FAIL);
    EXPECT_EQ(key.RestorePem(&blobKey, nullptr, nullptr), resFE_FAIL);
    EXPECT_EQ(key.RestorePem(&blobKey, &wrong, nullptr), resFE_FAIL);
    EXPECT_EQ(key.RestorePem(&blobKey, &tooLong, nullptr), resFE_FAIL);
    // OpenSSL keeps its errors in a queue for each thread, and SSL_get_error looks at that queue.
    // What the failed attempts put there must therefore be cleared before RestorePem returns.
    EXPECT_EQ(ERR_peek_error(), 0u) << "a TLS connection on this thread would take it for its own";
    EXPECT_TRUE(key == copy) << "a failure keeps the former key";
}

TEST(CPrivateKey, RestoresDerOfTheNamedAlgorithm)
{
    const COpenSslTool tool;
    ASSERT_TRUE(tool.Run("openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out key"));
    const CBlob blobPem = tool.Read("key");
    CPrivateKey key;
    CBlob blobDer;
    ASSERT_EQ(key.RestorePem(&blobPem, nullptr), resS_OK);
    ASSERT_EQ(key.StoreDer(&blobDer), resS_OK);

    CPrivateKey restored;
    // An object without a key isn't equal to one that holds a key.
    EXPECT_FALSE(restored == key);
    // The bytes are a valid RSA key, but the caller names DSA: the name is binding and not a mere
    // hint.
    EXPECT_EQ(restored.Restore(&blobDer, CPrivateKey::eALGORITHM_DSA, nullptr, nullptr), resFE_FAIL);
    EXPECT_EQ(restored.Restore(&blobDer, CPrivateKey::eALGORITHM_OTHER, nullptr, nullptr), resFE_INVALID_ARGUMENT);
    ASSERT_EQ(restored.Restore(&blobDer, CPrivateKey::eALGORITHM_RSA, nullptr, nullptr), resS_OK);
    EXPECT_TRUE(restored == key);

    EVP_PKEY* pKey = nullptr;
    ASSERT_EQ(restored.GetKey(&pKey), resS_OK);
    // Dropping the old reference before taking the new one could free the very key that is being
    // set.
    ASSERT_EQ(restored.SetKey(pKey), resS_OK) << "the key it already holds";
    EXPECT_TRUE(restored == key);
}

TEST(CPublicKey, ComesBackFromBothForms)
{
    const COpenSslTool tool;
    ASSERT_TRUE(tool.Run("openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out key && openssl pkey -in "
                         "key -pubout -out public"));
    const CBlob blobPem = tool.Read("public");
    CPublicKey key;
    // Restore isn't told the encoding. It takes PEM here and both DER and PEM in the loop below,
    // so it has to find out from the data.
    ASSERT_EQ(key.Restore(&blobPem, CPublicKey::eALGORITHM_RSA), resS_OK);
    for (const CPublicKey::EEncoding eEncoding : {CPublicKey::eENCODING_DER, CPublicKey::eENCODING_PEM})
    {
        CBlob blobStored;
        CPublicKey restored;
        ASSERT_EQ(key.Store(&blobStored, eEncoding), resS_OK);
        EXPECT_EQ(restored.Restore(&blobStored, CPublicKey::eALGORITHM_RSA), resS_OK);
        EXPECT_TRUE(restored == key);
    }
}

} // namespace JxTech
