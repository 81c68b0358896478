/*
 * Runs Diffie-Hellman exchanges and RSA operations and checks that the two sides of each fit
 * together. The exchange tests follow the order the class needs: parameters, key pair, public key,
 * shared key from the peer's public key. They also cover padding to the prime's length, loss of
 * the secret after a failure, and copies. The RSA test encrypts in both directions and signs with
 * one generated key.
 */
#include "Crypto/CDiffieHellman.h"
#include "Crypto/CRsa.h"
#include "Crypto/test/Hex.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// The 1024-bit MODP group of RFC 2409 with generator 2.
constexpr char szPRIME[] = "ffffffffffffffffc90fdaa22168c234c4c6628b80dc1cd129024e088a67cc74"
                           "020bbea63b139b22514a08798e3404ddef9519b3cd3a431b302b0a6df25f1437"
                           "4fe1356d6d51c245e485b576625e7ec6f44c42e9a637ed6b0bff5cb6f406b7ed"
                           "ee386bfb5a899fa5ae9f24117c4b1fe649286651ece65381ffffffffffffffff";

} // namespace

TEST(CDiffieHellman, BothSidesGetTheSameSecretOfThePrimesLength)
{
    const CBlob blobPrime = FromHex(szPRIME);
    for (int nRound = 0; nRound < 600; ++nRound) // So many that some secrets and keys start with a zero byte.
    {
        CDiffieHellman aSides[2];
        CBlob aPublic[2];
        CBlob aSecret[2];
        for (int n = 0; n < 2; ++n)
        {
            ASSERT_EQ(aSides[n].SetParameters(&blobPrime, 2, nullptr, nullptr), resS_OK);
            ASSERT_EQ(aSides[n].GeneratePublicAndPrivateKeys(160), resS_OK);
            ASSERT_EQ(aSides[n].GetPublicKey(&aPublic[n]), resS_OK);
            // The prime has 128 bytes, and the public key must fill them all even when its number
            // is shorter. About one value in 256 starts with a zero byte, so 600 rounds give some
            // five such public keys and two such secrets.
            ASSERT_EQ(aPublic[n].GetSize(), blobPrime.GetSize());
        }
        // A loop of its own, because each side needs the public key that the other one made in the
        // loop above; 1 - n picks the peer.
        for (int n = 0; n < 2; ++n)
        {
            ASSERT_EQ(aSides[n].GenerateSharedKey(&aPublic[1 - n]), resS_OK);
            ASSERT_EQ(aSides[n].GetSharedKey(&aSecret[n]), resS_OK);
            ASSERT_EQ(aSecret[n].GetSize(), blobPrime.GetSize());
        }
        ASSERT_TRUE(aSecret[0] == aSecret[1]);
    }
}

TEST(CDiffieHellman, HoldsNoSecretAfterABadPeerKey)
{
    const CBlob blobPrime = FromHex(szPRIME);
    // As a peer key, 1 gives the shared secret 1 whatever the private key is, so it has to be
    // refused.
    const CBlob blobOne = FromHex("01");
    CBlob blobPublic;
    CBlob blobSecret;
    CDiffieHellman side;
    // The generator 1 is refused for a like reason: each of its powers is 1.
    EXPECT_EQ(side.SetParameters(&blobPrime, 1, nullptr, nullptr), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(side.GetPublicKey(&blobPublic), resFE_FAIL);
    ASSERT_EQ(side.SetParameters(&blobPrime, 2, nullptr, nullptr), resS_OK);
    EXPECT_EQ(side.GetPublicKey(&blobPublic), resFE_FAIL) << "no key pair yet";
    ASSERT_EQ(side.GeneratePublicAndPrivateKeys(0), resS_OK);
    ASSERT_EQ(side.GetPublicKey(&blobPublic), resS_OK);
    // The side's own public key serves as a valid peer key here. This success puts a secret in
    // place that the next failure has to remove.
    ASSERT_EQ(side.GenerateSharedKey(&blobPublic), resS_OK);
    EXPECT_EQ(side.GenerateSharedKey(&blobOne), resFE_FAIL);
    // The former secret must be gone too, or a caller that missed the failure would go on with a
    // key from another exchange.
    EXPECT_EQ(side.GetSharedKey(&blobSecret), resFE_FAIL);
}

TEST(CDiffieHellman, KeysAndParametersSurviveCopyAndRestore)
{
    CDiffieHellman side;
    // This call makes a key pair along with the prime: the copy below gives out both keys without
    // any further generation.
    ASSERT_EQ(side.GeneratePrime(512, 2), resS_OK);
    const CDiffieHellman copy = side;
    CBlob blobPrime;
    CBlob blobPublic;
    CBlob blobPrivate;
    unsigned uGenerator = 0;
    ASSERT_EQ(copy.GetPrime(&blobPrime), resS_OK);
    ASSERT_EQ(copy.GetGenerator(&uGenerator), resS_OK);
    ASSERT_EQ(copy.GetPublicKey(&blobPublic), resS_OK);
    ASSERT_EQ(copy.GetPrivateKey(&blobPrivate), resS_OK);
    EXPECT_EQ(uGenerator, 2u);

    CDiffieHellman restored;
    // Both keys come in with the parameters, so the restored side can compute a secret without
    // generating anything.
    ASSERT_EQ(restored.SetParameters(&blobPrime, uGenerator, &blobPublic, &blobPrivate), resS_OK);
    CBlob aSecret[2];
    // Both sides use the same peer key, so their secrets agree only if the private key came
    // through the copy and the restore unchanged.
    ASSERT_EQ(side.GenerateSharedKey(&blobPublic), resS_OK);
    ASSERT_EQ(restored.GenerateSharedKey(&blobPublic), resS_OK);
    side.GetSharedKey(&aSecret[0]);
    restored.GetSharedKey(&aSecret[1]);
    EXPECT_TRUE(aSecret[0] == aSecret[1]);
}

TEST(CRsa, UndoesWithOneKeyWhatTheOtherDid)
{
    const CBlob blobText = FromText("twenty bytes of text");
    CRsa rsa;
    CPublicKey publicKey;
    // An RSA public exponent must be odd, which 65536 is not. The refused call leaves no key
    // behind, so the public key can't be had either.
    EXPECT_EQ(rsa.GenerateKey(65536, 1024), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(rsa.GetPublicKey(&publicKey), resFE_INVALID_STATE);
    ASSERT_EQ(rsa.GenerateKey(65537, 1024), resS_OK);
    ASSERT_EQ(rsa.GetPublicKey(&publicKey), resS_OK);

    CBlob blobCipher;
    CBlob blobPlain;
    // PKCS #1 padding takes at least 11 of the 128 bytes of a 1024-bit block, so the 20 bytes of
    // text fit easily.
    for (const CRsa::EPadding ePadding : {CRsa::ePADDING_PKCS1, CRsa::ePADDING_OAEP})
    {
        ASSERT_EQ(rsa.PublicKeyEncrypt(&publicKey, &blobText, ePadding, &blobCipher), resS_OK);
        ASSERT_EQ(rsa.PrivateKeyDecrypt(&blobCipher, ePadding, &blobPlain), resS_OK);
        EXPECT_TRUE(blobPlain == blobText);
    }
    ASSERT_EQ(rsa.PrivateKeyEncrypt(&blobText, CRsa::ePADDING_PKCS1, &blobCipher), resS_OK);
    ASSERT_EQ(rsa.PublicKeyDecrypt(&publicKey, &blobCipher, CRsa::ePADDING_PKCS1, &blobPlain), resS_OK);
    EXPECT_TRUE(blobPlain == blobText);
    // OAEP is defined for encryption with the public key only, so the private-key direction
    // refuses it.
    EXPECT_EQ(rsa.PrivateKeyEncrypt(&blobText, CRsa::ePADDING_OAEP, &blobCipher), resFE_INVALID_ARGUMENT);

    ASSERT_EQ(rsa.Sign(&blobText, CHash::eHASH_SHA1, &blobCipher), resS_OK);
    EXPECT_EQ(rsa.Verify(&publicKey, &blobCipher, &blobText, CHash::eHASH_SHA1), resS_OK);
    // One changed bit in the signature is enough to make Verify fail, with the key, text and hash
    // left as they were.
    blobCipher.GetFirstIndexPtr()[5] ^= 1;
    EXPECT_EQ(rsa.Verify(&publicKey, &blobCipher, &blobText, CHash::eHASH_SHA1), resFE_FAIL);
    EXPECT_EQ(rsa.Sign(&blobText, CHash::eHASH_SHA256, &blobCipher), resFE_INVALID_ARGUMENT);
}

} // namespace JxTech
