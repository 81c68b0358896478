/*
 * Checks the crypto session bundle and what it works with: sessions, policies and their
 * capabilities, the replay and key caches, and the initializer. Most bundle tests let one bundle
 * generate a message and another parse it, with no network between them; the helpers below build
 * the bundles and the initiation, and can change it on its way. One test sets the system clock and
 * has to put it back, and the last one depends on how often the initializer has been called
 * before.
 */
#include "Mikey/CMikeyCryptoSessionBundle.h"

#include "Kernel/CTimer.h"
#include "Mikey/CMikeyInitializer.h"
#include "Mikey/CMikeySecurityPolicyCapabilities.h"
#include "Mikey/MikeyResults.h"
#include "Time/CTime.h"

#include <gtest/gtest.h>

#include <functional>

using namespace JxTech;

namespace
{

constexpr unsigned uKEY_LENGTH = 16;

// Policies made here differ in nothing but the key size, so two of them are equal exactly when
// their sizes are.
CMikeySecurityPolicy MakePolicy(uint32_t uKeySize)
{
    CMikeySecurityPolicy policy;
    policy.SetParameter(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE, uKeySize);
    return policy;
}

// Each bundle gets a CMikey of its own with default settings, so that two bundles can stand for
// the two sides of an exchange.
std::shared_ptr<CMikeyCryptoSessionBundle> MakeBundle()
{
    return CMikeyCryptoSessionBundle::Create(std::make_shared<CMikey>(SMikeySettings()));
}

// Sets up three sessions with key sizes 128, 256 and 128, which several tests count on. Without an
// argument, the message carries one 16 byte TGK with no limit to its validity. The result is
// checked with EXPECT because ASSERT cannot be used in a function that returns a value.
CMikeyMessage MakeInitiation(const CMikeyKey& rKey = {
                                 CMikeyKey::eTGK, CMikeyKey::eKVT_NULL, CBlob("0123456789abcdef", 16), {}, {}, {}, {}})
{
    const auto pBundle = MakeBundle();
    pBundle->CreateCryptoSession(MakePolicy(128), 1);
    pBundle->CreateCryptoSession(MakePolicy(256), 2);
    pBundle->CreateCryptoSession(MakePolicy(128), 3);
    pBundle->AddKeys({rKey});
    CMikeyMessage message;
    EXPECT_EQ(pBundle->GenerateInitiate(true, message), resS_OK);
    return message;
}

// The initiation with a change, as it comes from the network.
JxResult ParseChanged(CMikeyCryptoSessionBundle& rBundle, const std::function<void(CMikeyMessage&)>& rChange)
{
    CMikeyMessage message = MakeInitiation();
    rChange(message);
    // Writes the changed fields into the bytes that are parsed below; without this step the change
    // would not reach the receiver.
    EXPECT_EQ(message.GenerateMessage(), resS_OK);
    CMikeyMessage received;
    // An error from reading the bytes is returned like one from ParseInitiate(), so a case does
    // not tell which of the two steps refused the message.
    if (const JxResult res = received.ParseMessage(message.GetBytes().Span()); JxFailed(res))
    {
        return res;
    }
    bool bVerification = false;
    return rBundle.ParseInitiate(received, bVerification);
}

} // namespace

TEST(CMikeyCryptoSessionBundle, SaysWhatIsWrongWithAnInitiation)
{
    struct SCase
    {
        const char* m_pszName;
        JxResult m_res;
        std::function<void(CMikeyMessage&)> m_change;
    };
    // The upper 32 bits of a timestamp are seconds, so 50 days are 50 * 86400 = 4320000, shifted
    // left by 32. Policy number 3 does not exist because the three sessions share the policies 0
    // and 1. The last case changes the upper byte of the key's 16 bit length: 16 becomes 0xFF10,
    // or 65296, far more than the data holds.
    const SCase astCASES[] = {
        {"nothing", resS_OK, [](CMikeyMessage&) {}},
        {"version", resFE_MIKEY_UNSPECIFIED_ERROR, [](CMikeyMessage& r) { r.m_uVersion = 2; }},
        {"pseudo-random function", resFE_MIKEY_INVALID_PRF, [](CMikeyMessage& r) { r.m_uPseudoRandomFunction = 1; }},
        {"method", resFE_FAIL, [](CMikeyMessage& r) { r.m_uDataType = 2; }},
        {"map type", resFE_MIKEY_INVALID_SP, [](CMikeyMessage& r) { r.m_uMapType = 1; }},
        {"no such policy", resFE_MIKEY_INVALID_DT, [](CMikeyMessage& r) { r.m_vecMap[2].m_uPolicyNumber = 3; }},
        {"no time", resFE_MIKEY_INVALID_TS, [](CMikeyMessage& r) { r.m_vecTimestamps.clear(); }},
        {"two times", resFE_MIKEY_INVALID_TS,
         [](CMikeyMessage& r) { r.m_vecTimestamps.push_back(r.m_vecTimestamps[0]); }},
        {"counter", resFE_MIKEY_INVALID_TS,
         [](CMikeyMessage& r) { r.m_vecTimestamps[0].m_uType = CMikeyMessage::STimestamp::eCOUNTER; }},
        {"50 days late", resFE_MIKEY_INVALID_TS,
         [](CMikeyMessage& r) { r.m_vecTimestamps[0].m_uValue -= 50ull * 86400 << 32; }},
        {"49 days early", resS_OK, [](CMikeyMessage& r) { r.m_vecTimestamps[0].m_uValue += 49ull * 86400 << 32; }},
        {"two randoms", resFE_MIKEY_UNSPECIFIED_ERROR,
         [](CMikeyMessage& r) { r.m_vecblobRandoms.push_back(r.m_vecblobRandoms[0]); }},
        {"no keys", resFE_FAIL, [](CMikeyMessage& r) { r.m_uLastPayload = CMikeyMessage::ePT_LAST; }},
        {"encryption", resFE_MIKEY_INVALID_EA, [](CMikeyMessage& r) { r.m_uEncryptionAlgorithm = 2; }},
        {"key type", resFE_FAIL, [](CMikeyMessage& r) { r.m_blobEncryptedData.GetFirstIndexPtr()[1] = 0x40; }},
        {"key length", resFE_MIKEY_UNSPECIFIED_ERROR,
         [](CMikeyMessage& r) { r.m_blobEncryptedData.GetFirstIndexPtr()[2] = 0xFF; }},
    };
    // One bundle takes all cases in turn. The first case succeeds and gives it three sessions; the
    // count after each later case shows that a refused initiation leaves them in place and that an
    // accepted one does not add to them.
    const auto pBundle = MakeBundle();
    for (const SCase& rstCase : astCASES)
    {
        EXPECT_EQ(ParseChanged(*pBundle, rstCase.m_change), rstCase.m_res) << rstCase.m_pszName;
        EXPECT_EQ(pBundle->GetCryptoSessions().size(), 3u) << rstCase.m_pszName;
    }
}

TEST(CMikeyCryptoSessionBundle, RefusesAResponseWithTwoTimes)
{
    // The bundle parses its own response, which saves a second one. The unchanged response has to
    // pass first, so that the refusal below can only come from the additional timestamp.
    const auto pBundle = MakeBundle();
    CMikeyMessage response;
    ASSERT_EQ(pBundle->GenerateResponse(response), resS_OK);
    EXPECT_EQ(pBundle->ParseResponse(response), resS_OK);
    response.m_vecTimestamps.push_back(response.m_vecTimestamps[0]);
    EXPECT_EQ(pBundle->ParseResponse(response), resFE_MIKEY_UNSPECIFIED_ERROR);
}

TEST(CMikeyCryptoSessionBundle, AnErrorCarriesItsReasonsAndThePoliciesThatWouldDo)
{
    struct SCase
    {
        std::vector<uint8_t> m_vecuErrors;
        JxResult m_res;
        std::vector<JxResult> m_vecReasons;
    };
    // The numbers are those of JxMakeMikeyError(), so 9 and 1 become the policy and the timestamp
    // error, in the order of the message. The highest known number is 12; 13 makes the whole call
    // fail without a reason, and an empty list is no error.
    const SCase astCASES[] = {
        {{9, 1}, resS_OK, {resFE_MIKEY_INVALID_SP, resFE_MIKEY_INVALID_TS}},
        {{}, resS_OK, {}},
        {{13}, resFE_MIKEY_UNSPECIFIED_ERROR, {}},
    };
    const auto pBundle = MakeBundle();
    const std::vector vecOffered{MakePolicy(256), MakePolicy(128)};
    for (const SCase& rstCase : astCASES)
    {
        CMikeyMessage sent, received;
        ASSERT_EQ(pBundle->GenerateError(resFE_MIKEY_INVALID_SP, vecOffered, sent), resS_OK);
        ASSERT_EQ(received.ParseMessage(sent.GetBytes().Span()), resS_OK);
        // Replaced after parsing, so that the same message can be tried with any list of numbers
        // while its policies stay as they were sent.
        received.m_vecuErrors = rstCase.m_vecuErrors;
        std::vector<JxResult> vecReasons;
        std::vector<CMikeySecurityPolicy> vecPolicies;
        EXPECT_EQ(pBundle->ParseError(received, vecReasons, vecPolicies), rstCase.m_res);
        EXPECT_EQ(vecReasons, rstCase.m_vecReasons);
        // Works in both directions: after a success the policies must match those offered, in the
        // same order, and after a failure they must not.
        EXPECT_EQ(JxSucceeded(rstCase.m_res),
                  std::ranges::equal(vecPolicies, vecOffered, &CMikeySecurityPolicy::Match));
    }
}

TEST(CMikeyCryptoSessionBundle, GeneratesKeysThatFollowEachOther)
{
    const auto pBundle = MakeBundle();
    std::vector<CMikeyKey> vecKeys;
    // A salting key cannot be generated. The later count of five shows that this call added
    // nothing.
    EXPECT_EQ(pBundle->GenerateKeysSpi(CMikeyKey::eSALTING, {}, 1, vecKeys), resFE_INVALID_ARGUMENT);
    // The SPI counts up as a big-endian number and grows when it has to: 0xFF, 0x0100, 0x0101.
    EXPECT_EQ(pBundle->GenerateKeysSpi(CMikeyKey::eTGK, CBlob("\xFF", 1), 3, vecKeys), resS_OK);
    // The second blob is the length of the interval, not its end. The second key starts at 0x90 +
    // 0x80 = 0x0110 and ends at 0x0110 + 0x80 = 0x0190. The sizes are passed along because a blob
    // may contain a zero byte.
    EXPECT_EQ(pBundle->GenerateKeysInterval(CMikeyKey::eTEK, CBlob("\x90", 1), CBlob("\0\x80", 2), 2, vecKeys),
              resS_OK);
    // Both calls append to the vector: three keys with an SPI, then two with an interval.
    ASSERT_EQ(vecKeys.size(), 5u);
    EXPECT_TRUE(vecKeys[0].m_blobSpi == CBlob("\xFF", 1));
    EXPECT_TRUE(vecKeys[2].m_blobSpi == CBlob("\1\1", 2));
    EXPECT_TRUE(vecKeys[4].m_blobValidFrom == CBlob("\1\x10", 2));
    EXPECT_TRUE(vecKeys[4].m_blobValidTo == CBlob("\1\x90", 2));
}

TEST(CMikeyCryptoSessionBundle, FallsBackOnTheKeysOfTheApplication)
{
    const CMikeyIdentity peer{CMikeyIdentity::eNAI, CBlob("bob", 3)};
    SMikeySettings stSettings;
    stSettings.m_eMacAlgorithm = SMikeySettings::eMA_HMAC_SHA_1_160;
    // The settings and this test share the cache through the pointer, so a key inserted after the
    // bundle was created is still found.
    stSettings.m_pPreSharedKeyCache = std::make_shared<CMikeyPreSharedKeyCache>();
    const auto pBundle = CMikeyCryptoSessionBundle::Create(std::make_shared<CMikey>(stSettings));
    pBundle->SetPeerIdentity(peer);
    CMikeyMessage message;
    // With a MAC algorithm set, an initiation needs a key shared with the peer, and the cache has
    // none yet.
    EXPECT_EQ(pBundle->GenerateInitiate(false, message), resFE_FAIL);
    stSettings.m_pPreSharedKeyCache->InsertPreSharedKey(peer, CBlob("secret", 6));
    EXPECT_EQ(pBundle->GenerateInitiate(false, message), resS_OK);
}

TEST(CMikeyCryptoSessionBundle, HasSettingsOfItsOwn)
{
    SMikeySettings stSettings;
    stSettings.m_localIdentity = {CMikeyIdentity::eNAI, CBlob("alice", 5)};
    const auto pMikey = std::make_shared<CMikey>(stSettings);
    const auto pBundle = CMikeyCryptoSessionBundle::Create(pMikey);
    pBundle->SetIdentitiesIncluded(false);
    // Allowed because no initiation has been generated yet. The failed attempt below does not
    // count as one, since the method can be enabled again after it.
    EXPECT_EQ(pBundle->EnableKeyAgreementMethod(SMikeySettings::eKAM_PS, false), resS_OK);
    CMikeyMessage message;
    EXPECT_EQ(pBundle->GenerateInitiate(false, message), resFE_INVALID_STATE);
    EXPECT_EQ(pBundle->EnableKeyAgreementMethod(SMikeySettings::eKAM_PS, true), resS_OK);
    EXPECT_EQ(pBundle->GenerateInitiate(false, message), resS_OK);
    EXPECT_TRUE(message.m_vecIdentities.empty());
    // Once an initiation has been generated, the methods can no longer be changed.
    EXPECT_EQ(pBundle->EnableKeyAgreementMethod(SMikeySettings::eKAM_PS, false), resFE_INVALID_STATE);

    // Another bundle of the same CMikey still has the method enabled and includes the identity, so
    // the changes above stayed in the first bundle.
    EXPECT_EQ(CMikeyCryptoSessionBundle::Create(pMikey)->GenerateInitiate(false, message), resS_OK);
    EXPECT_EQ(message.m_vecIdentities.size(), 1u);
}

TEST(CMikeyCryptoSessionBundle, DerivesTheSameKeysAsAnotherThatIsSetLikeIt)
{
    const auto pFirst = MakeBundle();
    const auto pSecond = MakeBundle();
    pFirst->AddKeys({{CMikeyKey::eTGK, CMikeyKey::eKVT_NULL, CBlob("0123456789abcdef", 16), {}, {}, {}, {}}});
    pFirst->CreateCryptoSession(MakePolicy(128), 1);
    pSecond->CreateCryptoSession(MakePolicy(128), 1); // It follows what is set later.

    // The identifier, the random value and the keys all go into the derivation; if one of them
    // differed, so would the derived keys.
    pSecond->SetCryptoSessionBundleIdentifier(pFirst->GetCryptoSessionBundleIdentifier());
    pSecond->SetRandom(pFirst->GetRandom());
    pSecond->AddKeys(pFirst->GetKeys());
    CMikeyKey first, second;
    EXPECT_EQ(pFirst->GetCryptoSessions()[0].GetTek(uKEY_LENGTH, first), resS_OK);
    EXPECT_EQ(pSecond->GetCryptoSessions()[0].GetTek(uKEY_LENGTH, second), resS_OK);
    EXPECT_EQ(first, second);
}

TEST(CMikeyCryptoSession, DerivesItsThreeKeysFromTheNextTgk)
{
    const CBlob blobTgk("0123456789abcdef", 16);
    const CBlob blobSalt("salt", 4);
    const auto pMaterial = std::make_shared<SMikeyKeyMaterial>();
    // The list starts with a TEK, which GetKeys() has to pass over because three keys can only be
    // derived from a TGK. The two TGKs after it have equal bytes, and the SPI of the second one
    // tells them apart.
    pMaterial->m_vecKeys = {{CMikeyKey::eTEK, CMikeyKey::eKVT_NULL, blobSalt, {}, {}, {}, {}},
                            {CMikeyKey::eTGK, CMikeyKey::eKVT_NULL, blobTgk, {}, {}, {}, {}},
                            {CMikeyKey::eTGK_SALT, CMikeyKey::eKVT_SPI, blobTgk, blobSalt, CBlob("7", 1), {}, {}}};
    CMikeyCryptoSession session(pMaterial, 1, MakePolicy(128));
    // A copy from before the first use. The session matches it until it has taken a key, which the
    // two calls of Match() show.
    const CMikeyCryptoSession unused = session;
    EXPECT_TRUE(session.Match(unused));

    CMikeyKey authentication, encryption, salting;
    // One length above the maximum refuses the whole request, and no key is written, not even the
    // one whose length was fine.
    EXPECT_EQ(session.GetKeys(20, CMikeyCryptoSession::uMAX_KEY_LENGTH + 1, 14, &authentication, &encryption, &salting),
              resFE_INVALID_ARGUMENT);
    EXPECT_EQ(authentication, CMikeyKey());
    ASSERT_EQ(session.GetKeys(20, 16, 14, &authentication, &encryption, &salting), resS_OK);
    // Worked out with another HMAC, by section 4.1.3 of RFC 3830.
    EXPECT_TRUE(authentication.m_blobKey.View().starts_with("\x6F\x40\x98\x10"));
    EXPECT_TRUE(encryption.m_blobKey.View().starts_with("\x6B\x98\xE6\x5E"));
    EXPECT_EQ(salting.m_blobSalt.GetSize(), 14u);
    EXPECT_FALSE(session.Match(unused));
    const auto pBundle = MakeBundle();
    // The first key alone would do, but a list with a salting key is refused as a whole and none
    // of it is kept.
    EXPECT_EQ(pBundle->AddKeys({pMaterial->m_vecKeys[0], salting}), resFE_INVALID_ARGUMENT);
    EXPECT_TRUE(pBundle->GetKeys().empty());

    // Takes the second TGK. It brings a salt of its own, which is returned as it is with its 4
    // bytes, although 14 were asked for, and its SPI comes along. A key that is not wanted has
    // length 0 and a null pointer.
    ASSERT_EQ(session.GetKeys(0, 0, 14, nullptr, nullptr, &salting), resS_OK);
    EXPECT_TRUE(salting.m_blobSalt == blobSalt && salting.m_blobSpi == CBlob("7", 1));
    // Both TGKs are used up now. The answer is a success code, so a caller has to compare it and
    // not just look for failure.
    EXPECT_EQ(session.GetKeys(0, 0, 14, nullptr, nullptr, &salting), resS_NOT_FOUND);
}

TEST(CMikeyCryptoSessionBundle, SendsEqualPoliciesOnce)
{
    const CMikeyMessage message = MakeInitiation();
    ASSERT_EQ(message.m_vecPolicies.size(), 2u);
    // The first and the third session both ask for 128 bits and therefore refer to the same
    // policy.
    EXPECT_EQ(message.m_vecMap[0].m_uPolicyNumber, 0);
    EXPECT_EQ(message.m_vecMap[1].m_uPolicyNumber, 1);
    EXPECT_EQ(message.m_vecMap[2].m_uPolicyNumber, 0);
}

TEST(CMikeyCryptoSessionBundle, CarriesKeysOfAllForms)
{
    const CBlob blobKey("key", 3);
    const CBlob blobOther("other", 5);
    // A TEK without a limit, one with an SPI and one with an interval, the last two with a salt.
    // Key and salt differ within a key, so that a mix-up of the fields would show.
    const CMikeyKey aKEYS[] = {
        {CMikeyKey::eTEK, CMikeyKey::eKVT_NULL, blobKey, {}, {}, {}, {}},
        {CMikeyKey::eTEK_SALT, CMikeyKey::eKVT_SPI, blobKey, blobOther, blobKey, {}, {}},
        {CMikeyKey::eTEK_SALT, CMikeyKey::eKVT_INTERVAL, blobOther, blobKey, {}, blobKey, blobOther},
    };
    for (const CMikeyKey& rKey : aKEYS)
    {
        const auto pBundle = MakeBundle();
        bool bVerification = false;
        ASSERT_EQ(pBundle->ParseInitiate(MakeInitiation(rKey), bVerification), resS_OK);
        EXPECT_TRUE(bVerification);
        CMikeyKey received;
        // A TEK is handed out as it was sent and not derived, so the length asked for has no
        // effect: the first key has 3 bytes, not 16.
        EXPECT_EQ(pBundle->GetCryptoSessions()[0].GetTek(uKEY_LENGTH, received), resS_OK);
        EXPECT_EQ(received, rKey);
        // Each key is given out once, and the message carried only one.
        EXPECT_EQ(pBundle->GetCryptoSessions()[0].GetTek(uKEY_LENGTH, received), resS_NOT_FOUND);
    }
}

TEST(CMikeyCryptoSessionBundle, RefusesKeysOfUnreasonableLength)
{
    const auto pBundle = MakeBundle();
    bool bVerification = false;
    ASSERT_EQ(pBundle->ParseInitiate(MakeInitiation(), bVerification), resS_OK);
    CMikeyKey tek;
    // The greatest number of bytes whose bits still fit into 32 bits, 536870911 * 8 = 0xFFFFFFF8,
    // so a check for overflow alone would let it pass.
    EXPECT_EQ(pBundle->GetCryptoSessions()[0].GetTek(0xFFFFFFFF / 8, tek), resFE_INVALID_ARGUMENT);
    EXPECT_EQ(tek, CMikeyKey()) << "never the key that others are derived from";
    EXPECT_EQ(pBundle->GetCryptoSessions()[0].GetTek(0, tek), resFE_INVALID_ARGUMENT);
    // The initiation brought a single TGK. That it still serves here shows that the refused
    // requests did not use it up. Key and salt both get the length asked for.
    EXPECT_EQ(pBundle->GetCryptoSessions()[0].GetTek(30, tek), resS_OK);
    EXPECT_EQ(tek.m_blobKey.GetSize(), 30u);
    EXPECT_EQ(tek.m_blobSalt.GetSize(), 30u);
}

TEST(CMikeyCryptoSessionBundle, HasRoomFor255Sessions)
{
    const auto pBundle = MakeBundle();
    for (size_t uSession = 0; uSession < CMikeyCryptoSessionBundle::uMAX_CRYPTO_SESSIONS; ++uSession)
    {
        // ASSERT ends the test at the first refusal, as the check after the loop has a meaning
        // only with a full bundle.
        ASSERT_EQ(pBundle->CreateCryptoSession(MakePolicy(128), 1), resS_OK);
    }
    EXPECT_EQ(pBundle->CreateCryptoSession(MakePolicy(128), 1), resFE_INVALID_STATE);
}

// The seconds of the messages begin again at 06:28:16 on this day.
TEST(CMikeyCryptoSessionBundle, KeepsTheTimeBeyond2036)
{
    // Keeps the real time for the end of the test. The checks in between use EXPECT, which goes on
    // after a failure, so that the clock is put back in any case.
    CTime now(true);
    CTime time(false);
    time.SetDateAndTime(2036, 2, 7, 6, 28, 15, 0, true);
    CTime::SetSystemTime(time);
    const CMikeyMessage message = MakeInitiation();
    // One second before the 32 bit count of seconds since 1900 starts again at 0.
    EXPECT_EQ(message.m_vecTimestamps[0].m_uValue >> 32, 0xFFFFFFFFu);

    time.SetDateAndTime(2036, 2, 7, 6, 28, 17, 0, true);
    CTime::SetSystemTime(time);
    bool bVerification = false;
    // The receiver's clock now reads 1 and the message 0xFFFFFFFF. The two have to count as 2
    // seconds apart, not as some 136 years.
    EXPECT_EQ(MakeBundle()->ParseInitiate(message, bVerification), resS_OK);
    CTime::SetSystemTime(now);
}

TEST(CMikeyReplayCache, LetsOnlyNewerMessagesInOnceItIsFull)
{
    // About 31 years, so wide that any smaller value below can only come from the cache being
    // full.
    constexpr uint64_t uSKEW_MS = 1'000'000'000'000;
    CMikeyReplayCache cache(512, uSKEW_MS);
    for (uint8_t uMessage = 0; uMessage < 15; ++uMessage)
    {
        EXPECT_EQ(cache.AddMessage({uMessage}), resS_OK);
    }
    // A duplicate is refused, and as nothing has been forgotten so far, the full clock skew still
    // applies.
    EXPECT_EQ(cache.AddMessage({0}), resFE_DUPLICATE);
    EXPECT_EQ(cache.GetCurrentClockSkewMs(), uSKEW_MS);

    // This size holds 15 messages, so the sixteenth pushes out the oldest, {0}. The cache can no
    // longer recognize that one and narrows the clock skew instead, so that messages of its age
    // are refused for their time.
    EXPECT_EQ(cache.AddMessage({15}), resS_OK);
    EXPECT_EQ(cache.IsAReplayedMessage({0}), resS_OK);
    EXPECT_EQ(cache.IsAReplayedMessage({1}), resFE_DUPLICATE);
    EXPECT_LT(cache.GetCurrentClockSkewMs(), uSKEW_MS);
}

TEST(CMikeyReplayCache, ChangesItsSizeAndClockSkewWhileItIsInUse)
{
    CMikeyReplayCache cache(512, 1000);
    cache.SetMaximumClockSkewMs(UINT64_MAX);
    EXPECT_EQ(cache.AddMessage({1}), resS_OK);
    EXPECT_EQ(cache.AddMessage({2}), resS_OK);
    EXPECT_EQ(cache.GetCurrentClockSkewMs(), UINT64_MAX);

    // The smaller size has room for one message. The older one is dropped at once, without waiting
    // for the next AddMessage().
    cache.SetReplayCacheSize(64);
    EXPECT_EQ(cache.IsAReplayedMessage({1}), resS_OK);
    EXPECT_EQ(cache.IsAReplayedMessage({2}), resFE_DUPLICATE);
    EXPECT_LT(cache.GetCurrentClockSkewMs(), UINT64_MAX); // The forgotten message is too old now.
}

TEST(CMikeyPreSharedKeyCache, ForgetsAKeyAfterItsTime)
{
    const CMikeyIdentity peer{CMikeyIdentity::eNAI, CBlob("peer", 4)};
    // The type is part of what identifies a peer; equal bytes alone do not find the key.
    const CMikeyIdentity sameNameOfAnotherType{CMikeyIdentity::eURI, CBlob("peer", 4)};
    CMikeyPreSharedKeyCache cache;
    CBlob blobKey;
    // The longest lifetime there is must not wrap around when it is added to the current time, or
    // the key would have expired at once.
    cache.InsertPreSharedKey(peer, CBlob("old", 3), UINT64_MAX);
    EXPECT_EQ(cache.GetPreSharedKey(peer, blobKey), resS_OK);
    EXPECT_EQ(cache.GetPreSharedKey(sameNameOfAnotherType, blobKey), resS_NOT_FOUND);

    // A second insertion for the same peer replaces the lifetime too, here with 1 ms.
    cache.InsertPreSharedKey(peer, CBlob("new", 3), 1);
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + 10'000;
    // Waits for the key to expire, but for 10 seconds at most, so that a key that stays makes the
    // check below fail and does not hang the test.
    while (cache.GetPreSharedKey(peer, blobKey) == resS_OK && CTimer::GetSystemUpTimeMs() < uEndMs)
    {
    }
    EXPECT_EQ(cache.GetPreSharedKey(peer, blobKey), resS_NOT_FOUND);

    cache.InsertPreSharedKey(peer, CBlob("key", 3));
    cache.RemovePreSharedKey(peer);
    EXPECT_EQ(cache.GetPreSharedKey(peer, blobKey), resS_NOT_FOUND);
}

TEST(CMikeySecurityPolicy, ReadsParametersOfAnyWidth)
{
    struct SCase
    {
        std::vector<uint8_t> m_vecuParameter;
        JxResult m_res;
        uint32_t m_uValue;
    };
    // Each parameter is a type, a length and a value. Five bytes are fine as long as the value is
    // small, as in 0, 0, 0, 0, 5, while 1, 0 makes 256 and is refused for this parameter, as is a
    // value without bytes. Type 7 is another parameter, so type 6 is not found. The 77 shows that
    // the output is written on success only.
    const SCase astCASES[] = {
        {{6, 1, 5}, resS_OK, 5},  {{6, 5, 0, 0, 0, 0, 5}, resS_OK, 5}, {{6, 2, 1, 0}, resFE_FAIL, 77},
        {{6, 0}, resFE_FAIL, 77}, {{7, 1, 5}, resS_NOT_FOUND, 77},
    };
    for (const SCase& rstCase : astCASES)
    {
        CMikeySecurityPolicy policy;
        // Only the structure is checked here, which is why even the cases with a bad value pass;
        // GetParameter() judges the value.
        ASSERT_EQ(policy.ParseParameters(rstCase.m_vecuParameter), resS_OK);
        uint32_t uValue = 77;
        EXPECT_EQ(policy.GetParameter(CMikeySecurityPolicy::eKEY_DERIVATION_RATE, uValue), rstCase.m_res);
        EXPECT_EQ(uValue, rstCase.m_uValue);
    }
    CMikeySecurityPolicy policy;
    // The length says 2, but one byte follows. Nothing of such a list is kept.
    EXPECT_EQ(policy.ParseParameters(std::vector<uint8_t>{6, 2, 1}), resFE_INVALID_ARGUMENT);
    EXPECT_TRUE(policy.GetParameters().IsEmpty());
}

TEST(CMikeySecurityPolicyCapabilities, AcceptsItsRangesAndOffersTheHighest)
{
    CMikeySecurityPolicyCapabilities capabilities;
    // A range whose lower end is above its upper end is refused and leaves no trace in the values
    // below.
    EXPECT_EQ(capabilities.AddParameter(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE, 200, 100), resFE_INVALID_ARGUMENT);
    capabilities.AddParameter(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE, 256);
    capabilities.AddParameter(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE, 128, 192);
    capabilities.AddParameter(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE, 160, 192);
    capabilities.AddParameter(CMikeySecurityPolicy::eSRTP_ENCRYPTION, 1);
    // Each range contributes its highest value, and 192, the top of two ranges, is listed once.
    EXPECT_EQ(capabilities.GetValues(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE), (std::vector<uint32_t>{256, 192}));

    CMikeySecurityPolicy offered;
    uint32_t uKeySize = 0;
    EXPECT_EQ(capabilities.GenerateSupportedSecurityPolicy(offered), resS_OK);
    EXPECT_EQ(offered.GetParameter(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE, uKeySize), resS_OK);
    EXPECT_EQ(uKeySize, 256u);

    EXPECT_EQ(capabilities.IsSupportedSecurityPolicy(MakePolicy(160)), resS_OK);
    // 193 lies in the gap between the range up to 192 and the single value 256.
    EXPECT_EQ(capabilities.IsSupportedSecurityPolicy(MakePolicy(193)), resFE_MIKEY_INVALID_SPPAR);
    CMikeySecurityPolicy other = MakePolicy(160);
    other.m_uSecurityProtocol = 1;
    EXPECT_EQ(capabilities.IsSupportedSecurityPolicy(other), resFE_MIKEY_INVALID_SP);
    other = MakePolicy(160);
    // A parameter that the capabilities do not list is refused, even with the value 0. The reverse
    // is fine: the policies accepted above do not set the encryption that the capabilities list.
    other.SetParameter(CMikeySecurityPolicy::eSRTP_PREFIX_SIZE, 0);
    EXPECT_EQ(capabilities.IsSupportedSecurityPolicy(other), resFE_MIKEY_INVALID_SPPAR);
}

TEST(CMikeySecurityPolicyCapabilities, AcceptsOnlyPoliciesOfItsProtocol)
{
    constexpr auto eOTHER = static_cast<CMikeySecurityPolicy::ESecurityProtocol>(1);
    const auto pBundle = MakeBundle();
    CMikeySecurityPolicyCapabilities capabilities;
    // Capabilities without a single parameter accept a new policy, as long as the protocol is the
    // same.
    EXPECT_EQ(capabilities.IsSupportedSecurityPolicy(pBundle->CreateSecurityPolicy()), resS_OK);
    pBundle->SetSecurityProtocol(eOTHER);
    CMikeySecurityPolicy policy = pBundle->CreateSecurityPolicy();
    EXPECT_EQ(capabilities.IsSupportedSecurityPolicy(policy), resFE_MIKEY_INVALID_SP);
    capabilities.SetProtocol(eOTHER);
    EXPECT_EQ(capabilities.IsSupportedSecurityPolicy(policy), resS_OK);
    // With the other protocol a policy can be accepted but not generated.
    EXPECT_EQ(capabilities.GenerateSupportedSecurityPolicy(policy), resFE_INVALID_STATE);
}

TEST(CMikeyInitializer, StartsAgainAfterTheLastFinalize)
{
    // The second round shows that the last Finalize() leaves a state from which Initialize() can
    // start again.
    for (unsigned uRound = 0; uRound < 2; ++uRound)
    {
        ASSERT_EQ(CMikeyInitializer::Initialize(), resS_OK);
        ASSERT_EQ(CMikeyInitializer::Initialize(), resS_OK);
        CMikeyInitializer::Finalize();
        // The trace node serves as the probe: it is there as long as one Initialize() has not been
        // matched by a Finalize(), and gone after the second one.
        EXPECT_TRUE(JxTraceEnableNode("/Mikey", false));
        CMikeyInitializer::Finalize();
        EXPECT_FALSE(JxTraceEnableNode("/Mikey", false));
    }
}
