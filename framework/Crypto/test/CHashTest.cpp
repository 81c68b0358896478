/*
 * Compares digests and keyed digests with published results, then tests how the objects behave
 * between calls. The helpers Digest and Mac run the full order of Begin, Update and End and return
 * the result as hex text. The other tests change keys on a live object, copy a hash halfway
 * through, and call steps out of order.
 */
#include "Crypto/CHash.h"
#include "Crypto/CHMac.h"
#include "Crypto/test/Hex.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// Takes the raw pointer form of Update; an empty text arrives there as length 0 and still has to
// give a digest.
template <typename THash>
std::string Digest(std::string_view text)
{
    THash hash;
    CBlob blobDigest;
    EXPECT_EQ(hash.Begin(), resS_OK);
    EXPECT_EQ(hash.Update(reinterpret_cast<const uint8_t*>(text.data()), static_cast<unsigned>(text.size())), resS_OK);
    EXPECT_EQ(hash.End(&blobDigest), resS_OK);
    return ToHex(blobDigest);
}

template <typename TMac>
std::string Mac(const CBlob& rblobKey, std::string_view text)
{
    TMac mac;
    CBlob blobMac;
    // The second round runs on the key schedule of the first.
    for (int nRound = 0; nRound < 2; ++nRound)
    {
        const CBlob blobText = FromText(text);
        EXPECT_EQ(mac.Begin(&rblobKey), resS_OK);
        EXPECT_EQ(mac.Update(&blobText), resS_OK);
        // Both rounds write into the same blob, so End must replace what it holds: the caller
        // compares only what the second round left.
        EXPECT_EQ(mac.End(&blobMac), resS_OK);
    }
    return ToHex(blobMac);
}

} // namespace

TEST(CHash, GivesTheStandardResults)
{
    EXPECT_EQ(Digest<CMd5>(""), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(Digest<CMd5>("message digest"), "f96b697d7cb7938d525a2f31aaf161d0");
    EXPECT_EQ(Digest<CSha1>("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(Digest<CSha2>("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(CHMac, GivesTheStandardResults)
{
    // The 160 digits make 80 bytes of 0xaa. That is more than the 64-byte block of SHA-1, so HMAC
    // uses the hash of the key instead of the key.
    const CBlob blobLongKey = FromHex(std::string(160, 'a'));
    EXPECT_EQ(Mac<CMd5Mac>(FromText("Jefe"), "what do ya want for nothing?"), "750c783e6ab0b503eaa86e310a5db738");
    EXPECT_EQ(Mac<CSha1Mac>(FromText("Jefe"), "what do ya want for nothing?"),
              "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79");
    EXPECT_EQ(Mac<CSha1Mac>(blobLongKey, "Test Using Larger Than Block-Size Key - Hash Key First"),
              "aa4ae5e15272d00e95705637ce8a3b55ed402112");
    EXPECT_EQ(Mac<CSha2Mac>(FromText("Jefe"), "what do ya want for nothing?"),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
}

TEST(CHMac, TakesANewKey)
{
    const CBlob blobOld = FromText("old");
    const CBlob blobKey = FromText("Jefe");
    const CBlob blobText = FromText("what do ya want for nothing?");
    CBlob blobMac;
    CSha1Mac mac;
    // The second Begin must drop everything that came from "old"; the result checked is that of
    // the second key alone.
    for (const CBlob* pKey : {&blobOld, &blobKey})
    {
        mac.Begin(pKey);
        mac.Update(&blobText);
        mac.End(&blobMac);
    }
    EXPECT_EQ(ToHex(blobMac), "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79");
    EXPECT_EQ(mac.Begin(static_cast<const CBlob*>(nullptr)), resFE_FAIL);
    EXPECT_EQ(mac.Update(&blobText), resFE_FAIL) << "must not go on under the former key";
}

TEST(CHash, ACopyGoesOnByItself)
{
    const CBlob blobA = FromText("a");
    const CBlob blobBc = FromText("bc");
    CBlob blobOfA;
    CBlob blobOfAbc;
    CSha1 first;
    first.Begin();
    first.Update(&blobA);
    // The copy starts from the state after "a". From here each object goes its own way, and ending
    // the first must not disturb the second, which still has to give the digest of "abc".
    CSha1 second = first;
    second.Update(&blobBc);
    first.End(&blobOfA);
    second.End(&blobOfAbc);
    EXPECT_EQ(ToHex(blobOfA), Digest<CSha1>("a"));
    EXPECT_EQ(ToHex(blobOfAbc), Digest<CSha1>("abc"));

    CMd5 other;
    // The running state of SHA-1 means nothing to MD5, so it isn't taken over.
    EXPECT_EQ(other.CopyState(&first), resFE_INVALID_ARGUMENT);
}

TEST(CHash, RefusesOtherAlgorithmsAndStepsOutOfOrder)
{
    const CBlob blobText = FromText("abc");
    // End gets only a pointer and no size here, so the buffer has room for the longest digest.
    uint8_t auDigest[CHash::uMAX_DIGEST_SIZE];
    CMd5 hash;
    EXPECT_EQ(hash.Begin(CHash::eHASH_SHA1), resFE_INVALID_ARGUMENT);
    // The refused Begin started nothing, so there is no calculation to add to.
    EXPECT_EQ(hash.Update(&blobText), resFE_INVALID_STATE);
    EXPECT_EQ(hash.Begin(CHash::eHASH_MD5), resS_OK);
    // With no Update in between, this is the digest of an empty message. End closes the
    // calculation, and the next End needs a new Begin.
    EXPECT_EQ(hash.End(auDigest), resS_OK);
    EXPECT_EQ(hash.End(auDigest), resFE_INVALID_STATE);
}

} // namespace JxTech
