/*
 * Runs MIKEY key exchanges between two sides within one process, through the key management
 * attribute of SDP. A side joins an entry object, a session bundle and an attribute: Offer() fills
 * the bundle and writes the initiation, Take() reads a message of the other side, Answer() writes
 * the reply, and GetKeys() shows what both should agree on. The tests go from a fixed message over
 * refusals, tampering and random damage to many threads. The last two look at how a packet and a
 * session level hold the attributes and their parameters.
 */
#include "SdpParser/CSdpFieldAttributeKeyMgmtMikey.h"

#include "Crypto/CBase64.h"
#include "Mikey/CMikeySecurityPolicyCapabilities.h"
#include "Mikey/MikeyResults.h"
#include "SdpParser/CSdpPacket.h"

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <random>
#include <string>
#include <thread>

using namespace JxTech;

namespace
{

// In bytes; it matches the 128 bits that MakeCapabilities() asks for by default.
constexpr unsigned uKEY_LENGTH = 16;
// In decimal this is 286331153, as it appears in the keys expected from the fixed initiation.
constexpr uint32_t uOFFERER_SSRC = 0x11111111;
constexpr uint32_t uANSWERER_SSRC = 0x22222222;

// Made by hand from RFC 3830: two sessions, one TGK with a salt, nothing encrypted.
constexpr const char* pszINITIATION =
    "AQAVgBorPE0CAAARERERAAAAAAAAAAAAAAAAAAUBAAVtaWtleQsA4bZSgIAAAAAKEKChoqOkpaanqKmqq6ytrq8BAAAANgIBAQMEAAAAoAQEAAAAcA"
    "sEAAAAUAAB"
    "AQEEAAAAgAkBAAYBAAUBAAgBAQoBAQcBAQwEAAAAAAAAACQAEAAQAAECAwQFBgcICQoLDA0ODwAOYGFiY2RlZmdoaWprbG0A";

CBlob MakeBlob(std::string_view text)
{
    return CBlob(text.data(), static_cast<unsigned>(text.size()));
}

CMikeyIdentity MakeIdentity(const char* pszName)
{
    return {CMikeyIdentity::eURI, MakeBlob(pszName)};
}

// Base64 is run as a cipher here: encrypting makes the text and decrypting gives the bytes back. A
// failure is reported by the expectations, and the function still returns what it has.
CBlob Transcode(CCipher::EAction eAction, const CBlob& rblob)
{
    CBase64 base64;
    CBlob blobResult;
    EXPECT_EQ(base64.Begin(eAction), resS_OK);
    EXPECT_EQ(base64.Update(&rblob, &blobResult, false), resS_OK);
    EXPECT_EQ(base64.End(&blobResult, true), resS_OK);
    return blobResult;
}

std::string ToHex(const CBlob& rblob)
{
    std::string strHex;
    for (const uint8_t uByte : rblob.Span())
    {
        // The high half of the byte comes first, so 0x9b becomes "9b".
        strHex += "0123456789abcdef"[uByte >> 4];
        strHex += "0123456789abcdef"[uByte & 15];
    }
    return strHex;
}

// The key size can be chosen so that a test can ask for 256 bits and find the 128 of an offer
// unsupported.
CMikeySecurityPolicyCapabilities MakeCapabilities(uint32_t uEncryptionKeySize = 128)
{
    using CPolicy = CMikeySecurityPolicy;

    CMikeySecurityPolicyCapabilities capabilities;
    capabilities.AddParameter(CPolicy::eENCRYPTION_ALGORITHM, CPolicy::eEA_AES_CM);
    capabilities.AddParameter(CPolicy::eENCRYPTION_KEY_SIZE, uEncryptionKeySize);
    // 112 / 8 = 14, as many bytes as the salt in Offer() has.
    capabilities.AddParameter(CPolicy::eAUTHENTICATION_SALT_SIZE, 112);
    return capabilities;
}

CMikeySecurityPolicy MakePolicy()
{
    CMikeySecurityPolicy policy;
    EXPECT_EQ(MakeCapabilities().GenerateSupportedSecurityPolicy(policy), resS_OK);
    return policy;
}

// One side of a call.
struct SSide
{
    explicit SSide(const SMikeySettings& rstSettings) : SSide(std::make_shared<CMikey>(rstSettings)) {}
    // Takes an existing entry object, so that several sides can share one, or a new bundle can go
    // on with the pre-shared keys of an old one.
    explicit SSide(const std::shared_ptr<CMikey>& rpMikey)
        : m_pMikey(rpMikey), m_pBundle(CMikeyCryptoSessionBundle::Create(rpMikey))
    {
        // The attribute works on the bundle of its side, so it gets it before anything is written
        // or parsed.
        m_attribute.SetMikeyCryptoSessionBundle(m_pBundle);
        m_attribute.SetSdpKeyMgmtIds(MakeBlob("mikey"));
    }

    // Makes two sessions, one for each direction, and one key with a salt from which the keys of
    // both are derived. A second call would add two more sessions, so a later offer calls
    // Serialize() on the attribute instead.
    CString Offer()
    {
        m_pBundle->CreateCryptoSession(MakePolicy(), uOFFERER_SSRC);
        // The SSRC of the other side is not known yet; 0 keeps the place until Answer() fills it
        // in.
        m_pBundle->CreateCryptoSession(MakePolicy(), 0);
        CMikeyKey key;
        key.m_eKeyType = CMikeyKey::eTGK_SALT;
        key.m_blobKey = MakeBlob("0123456789abcdef");
        key.m_blobSalt = MakeBlob("salt of 14 by.");
        m_pBundle->AddKeys({key});
        EXPECT_EQ(m_attribute.Serialize(), resS_OK);
        return m_attribute.m_strKeyMgmtData;
    }

    JxResult Take(const CString& rstrMessage)
    {
        // Puts the message where the parser of the attribute line would leave it, so no whole
        // description is needed.
        m_attribute.m_strKeyMgmtData = rstrMessage;
        return m_attribute.ParseMikey();
    }

    CString Answer()
    {
        // Session 1 is the one that the offer left with SSRC 0. It exists only after Take() has
        // accepted an offer, so this must not be called before.
        m_pBundle->GetCryptoSessions()[1].SetSsrc(uANSWERER_SSRC);
        EXPECT_EQ(m_attribute.Serialize(), resS_OK);
        return m_attribute.m_strKeyMgmtData;
    }

    // The SSRC, key and salt of every session. The keys can be had again.
    std::string GetKeys() const
    {
        std::string strKeys;
        // The loop works on copies on purpose: GetTek() hands out the key of a session once, and
        // the sessions in the bundle keep theirs this way.
        for (CMikeyCryptoSession session : m_pBundle->GetCryptoSessions())
        {
            CMikeyKey tek;
            EXPECT_EQ(session.GetTek(uKEY_LENGTH, tek), resS_OK);
            strKeys +=
                std::to_string(session.GetSsrc()) + ":" + ToHex(tek.m_blobKey) + ":" + ToHex(tek.m_blobSalt) + " ";
        }
        return strKeys;
    }

    std::shared_ptr<CMikey> m_pMikey;
    std::shared_ptr<CMikeyCryptoSessionBundle> m_pBundle;
    CSdpFieldAttributeKeyMgmtMikey m_attribute;
};

// Encrypts and authenticates the messages, and gives the side a name under which the other one can
// find the shared key.
SMikeySettings MakeProtectedSettings(const char* pszIdentity)
{
    SMikeySettings stSettings;
    stSettings.m_eEncryptionAlgorithm = SMikeySettings::eEA_AES_CM_128;
    stSettings.m_eMacAlgorithm = SMikeySettings::eMA_HMAC_SHA_1_160;
    stSettings.m_localIdentity = MakeIdentity(pszIdentity);
    return stSettings;
}

// Two sides that share a key and protect what they send.
struct SProtectedCall
{
    SProtectedCall()
    {
        // Each side files the same secret under the name of the other one.
        m_offerer.m_pMikey->GetPreSharedKeyCache().InsertPreSharedKey(MakeIdentity("sip:bob"), MakeBlob("secret"));
        m_answerer.m_pMikey->GetPreSharedKeyCache().InsertPreSharedKey(MakeIdentity("sip:alice"), MakeBlob("secret"));
        // The offerer has to say whom it calls, as it speaks first; the answerer is not told its
        // peer.
        m_offerer.m_pBundle->SetPeerIdentity(MakeIdentity("sip:bob"));
    }

    SSide m_offerer{MakeProtectedSettings("sip:alice")};
    SSide m_answerer{MakeProtectedSettings("sip:bob")};
};

// Accepts a message of any time.
std::shared_ptr<CMikey> MakeTimelessMikey()
{
    SMikeySettings stSettings;
    // The fixed initiation does not get any younger, so no limit on the clock skew may turn it
    // away.
    stSettings.m_uMaximumClockSkewMs = UINT64_MAX;
    return std::make_shared<CMikey>(stSettings);
}

} // namespace

TEST(CSdpFieldAttributeKeyMgmtMikey, AnswersAFixedInitiation)
{
    SSide answerer(MakeTimelessMikey());
    ASSERT_EQ(answerer.Take(CString(pszINITIATION)), resS_OK);
    // The protocol has to be the one that the side was set up with.
    EXPECT_EQ(answerer.m_attribute.ValidateSdpKeyMgmtIds(MakeBlob("mikey")), resS_OK);
    EXPECT_EQ(answerer.m_attribute.ValidateSdpKeyMgmtIds(MakeBlob("other")), resFE_FAIL);
    // Each entry is SSRC, key and salt. The two sessions get different keys from the one TGK,
    // while the salt is the same for both.
    EXPECT_EQ(answerer.GetKeys(), "286331153:9b6f12b612e3cdbdabc94a6120f2b4c2:606162636465666768696a6b6c6d "
                                  "0:62e057b4656440be84d0fc137aea288c:606162636465666768696a6b6c6d ");
    // The reply is the same in every run, so it can be compared as a whole.
    EXPECT_EQ(answerer.Answer(), "AQEVABorPE0CAAARERERAAAAAAAiIiIiAAAAAAUBAAVtaWtleQkA4bZSgIAAAAAAAA==");
}

TEST(CSdpFieldAttributeKeyMgmtMikey, GivesBothSidesTheSameKeys)
{
    SProtectedCall call;
    const CString strInitiation = call.m_offerer.Offer();
    ASSERT_EQ(call.m_answerer.Take(strInitiation), resS_OK);
    const CString strResponse = call.m_answerer.Answer();
    ASSERT_EQ(call.m_offerer.Take(strResponse), resS_OK);
    EXPECT_EQ(call.m_offerer.GetKeys(), call.m_answerer.GetKeys());
    // The SSRC that Answer() filled in has come back to the offerer.
    EXPECT_EQ(call.m_offerer.m_pBundle->GetCryptoSessions()[1].GetSsrc(), uANSWERER_SSRC);

    // A later offer repeats no keys, and they stay.
    const std::string strKeys = call.m_answerer.GetKeys();
    // Writes a new initiation from the same bundle, without adding sessions or keys.
    ASSERT_EQ(call.m_offerer.m_attribute.Serialize(), resS_OK);
    ASSERT_EQ(call.m_answerer.Take(call.m_offerer.m_attribute.m_strKeyMgmtData), resS_OK);
    EXPECT_EQ(call.m_answerer.GetKeys(), strKeys);

    // The response to the first offer does not answer the second.
    EXPECT_EQ(call.m_offerer.Take(strResponse), resFE_MIKEY_AUTH_FAILURE);
}

TEST(CSdpFieldAttributeKeyMgmtMikey, RefusesWhomItDoesNotTrust)
{
    SProtectedCall call;
    const CString strInitiation = call.m_offerer.Offer();

    // Has the right name but no key for the offerer. The next one has a key, but a different one,
    // and gets the same result.
    SSide withoutKey(MakeProtectedSettings("sip:bob"));
    EXPECT_EQ(withoutKey.Take(strInitiation), resFE_FAIL);
    SSide withAnotherKey(MakeProtectedSettings("sip:bob"));
    withAnotherKey.m_pMikey->GetPreSharedKeyCache().InsertPreSharedKey(MakeIdentity("sip:alice"), MakeBlob("guess"));
    EXPECT_EQ(withAnotherKey.Take(strInitiation), resFE_FAIL);
    // This side has no key either, yet the result is another one: the name of the receiver is
    // looked at before the key.
    SSide notMeant(MakeProtectedSettings("sip:carol"));
    EXPECT_EQ(notMeant.Take(strInitiation), resFE_MIKEY_INVALID_ID);

    // The attempts above do not count as a first receipt, since each of those sides has its own
    // entry object. The second receipt here is by the same one and is refused as a repetition.
    EXPECT_EQ(call.m_answerer.Take(strInitiation), resS_OK);
    EXPECT_EQ(call.m_answerer.Take(strInitiation), resFE_DUPLICATE);

    // The offerer is told, also by one who has no key for a MAC.
    ASSERT_EQ(withoutKey.m_attribute.Serialize(), resS_OK);
    // The offerer learns that it failed, but not the exact reason.
    EXPECT_EQ(call.m_offerer.Take(withoutKey.m_attribute.m_strKeyMgmtData), resFE_MIKEY_UNSPECIFIED_ERROR);
}

TEST(CSdpFieldAttributeKeyMgmtMikey, KeepsItsKeysWhenABitOfTheMessageChanged)
{
    SProtectedCall call;
    ASSERT_EQ(call.m_answerer.Take(call.m_offerer.Offer()), resS_OK);
    const std::string strKeys = call.m_answerer.GetKeys();

    // A new exchange, so that all of the message differs from the first one.
    call.m_offerer = SSide(call.m_offerer.m_pMikey);
    // The name of the peer belongs to the bundle, which is new, while the shared key stayed in the
    // entry object.
    call.m_offerer.m_pBundle->SetPeerIdentity(MakeIdentity("sip:bob"));
    const CString strInitiation = call.m_offerer.Offer();
    // The bits are to change in the message itself and not in its base64 text.
    const CBlob blobMessage = Transcode(CCipher::eACTION_DECRYPT, MakeBlob(strInitiation));

    bool bVerification = false;
    for (unsigned uBit = 0; uBit < blobMessage.GetSize() * 8; ++uBit)
    {
        // Starts from the intact message each time, so that exactly one bit differs.
        CBlob blobTampered = blobMessage;
        // Bit 13 is in byte 1 with the mask 1 << 5 = 32; the remainder is taken before the shift.
        blobTampered.GetFirstIndexPtr()[uBit / 8] ^= 1 << uBit % 8;
        CMikeyMessage message;
        // Some changes already break the form of the message; only the others get as far as the
        // bundle, which must then refuse them.
        const bool bAccepted = JxSucceeded(message.ParseMessage(blobTampered.Span())) &&
                               JxSucceeded(call.m_answerer.m_pBundle->ParseInitiate(message, bVerification));
        ASSERT_FALSE(bAccepted) << "bit " << uBit;
        ASSERT_EQ(call.m_answerer.GetKeys(), strKeys) << "bit " << uBit;
    }
    // The intact message is still welcome, so the refused ones left no trace that would make it a
    // duplicate.
    EXPECT_EQ(call.m_answerer.Take(strInitiation), resS_OK);
    EXPECT_EQ(call.m_offerer.GetKeys(), call.m_answerer.GetKeys());
}

TEST(CSdpFieldAttributeKeyMgmtMikey, TellsTheOffererWhyItWasRefused)
{
    for (const bool bProtected : {false, true})
    {
        SProtectedCall call;
        // Default settings have no shared key and no names, so the exchange runs once without
        // protection and once with it.
        if (!bProtected)
        {
            call.m_offerer = SSide(SMikeySettings());
            call.m_answerer = SSide(SMikeySettings());
        }
        ASSERT_EQ(call.m_answerer.Take(call.m_offerer.Offer()), resS_OK);
        // The offer has keys of 128 bits and these capabilities want 256, so the policy is refused
        // for a parameter.
        const JxResult res = MakeCapabilities(256).IsSupportedSecurityPolicy(
            call.m_answerer.m_pBundle->GetCryptoSessions()[0].GetSecurityPolicy());
        EXPECT_EQ(res, resFE_MIKEY_INVALID_SPPAR);
        // A general failure cannot be told to the other side; only the MIKEY result in the next
        // line is taken.
        EXPECT_EQ(call.m_answerer.m_attribute.SetErrorData(resFE_FAIL), resFE_INVALID_ARGUMENT);
        EXPECT_EQ(call.m_answerer.m_attribute.SetErrorData(res), resS_OK);

        const CString strError = call.m_answerer.Answer();
        // Three characters of base64 are 18 bits, enough for the first two bytes of the message.
        EXPECT_EQ(strError.View().substr(0, 3), "AQY"); // Version 1, an error.
        EXPECT_EQ(call.m_offerer.Take(strError), resFE_MIKEY_INVALID_SPPAR);
        // The reason arrives both as the result of the parsing and as data that can be asked for
        // later.
        EXPECT_EQ(call.m_offerer.m_attribute.GetErrorData(), resFE_MIKEY_INVALID_SPPAR);
    }
}

TEST(CSdpFieldAttributeKeyMgmtMikey, AnswersABadInitiationWithAnError)
{
    for (const char* const pszMessage : {"?", "", "AQAVgBorPE0CAAARERERAAAAAAAAAAAAAAAAAAUBAAVtaWtleQsA4bZSgIAAAAAA",
                                         "AQkAgBorPE0CAAARERERAAAAAAAAAAAAAAAAAA=="}) // Nobody knows this type.
    {
        SSide answerer(MakeTimelessMikey());
        EXPECT_TRUE(JxFailed(answerer.Take(CString(pszMessage)))) << pszMessage;
        // Answer() will not do here: it writes to session 1, which a failed message need not have
        // brought.
        EXPECT_EQ(answerer.m_attribute.Serialize(), resS_OK) << pszMessage;
        EXPECT_EQ(answerer.m_attribute.m_strKeyMgmtData.View().substr(0, 3), "AQY") << pszMessage;
    }
}

// Damages messages at random and feeds them through a whole packet. Most of what is checked is
// that nothing crashes or hangs and that each reply is well formed.
TEST(CSdpFieldAttributeKeyMgmtMikey, SurvivesHostileMessages)
{
    constexpr unsigned uROUNDS = 3000;

    // The seed is the one of the test framework, so it can be given on the command line.
    std::mt19937 random(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
    // A number from 0 to uLimit - 1. The limit must not be 0, as the subtraction would wrap
    // around.
    const auto Below = [&](size_t uLimit) {
        return static_cast<unsigned>(std::uniform_int_distribution<size_t>(0, uLimit - 1)(random));
    };
    const auto Mutate = [&](const CBlob& rblobOriginal) {
        CBlob blob = rblobOriginal;
        // One to three changes, each on top of the one before.
        for (unsigned uChanges = 1 + Below(3); uChanges != 0; --uChanges)
        {
            const unsigned uAt = Below(blob.GetSize());
            switch (Below(4))
            {
            case 0:
                blob.GetFirstIndexPtr()[uAt] ^= 1 << Below(8);
                break;
            case 1:
                blob.GetFirstIndexPtr()[uAt] = static_cast<uint8_t>(Below(256));
                break;
            case 2:
                // At most size - 1 bytes go, so one is always left. That also keeps the limit for
                // the next position above 0.
                blob.Erase(uAt, std::min(Below(20), blob.GetSize() - 1)); // Base64 has no form for nothing.
                break;
            default:
                // Brings in a piece of the original message from a random place, so that
                // well-formed parts turn up twice or where they do not belong.
                blob.Insert(uAt, rblobOriginal, Below(rblobOriginal.GetSize()), 20);
                break;
            }
        }
        return blob;
    };

    unsigned uAccepted = 0;
    for (unsigned uRound = 0; uRound < uROUNDS; ++uRound)
    {
        // An initiation, a response or an error, on its way to the other side.
        SSide offerer(MakeTimelessMikey());
        SSide answerer(MakeTimelessMikey());
        CString strMessage = offerer.Offer();
        const unsigned uKind = Below(3);
        if (uKind != 0)
        {
            ASSERT_EQ(answerer.Take(strMessage), resS_OK);
            // For kind 1 the call is refused, since a general failure is no MIKEY error, and the
            // answer stays a response. For kind 2 the answer becomes an error message.
            answerer.m_attribute.SetErrorData(uKind == 1 ? resFE_FAIL : resFE_MIKEY_INVALID_SP);
            strMessage = answerer.Answer();
        }
        const std::string strDescription =
            "v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\ns=-\r\nc=IN IP4 192.0.2.1\r\nt=0 0\r\na=key-mgmt:mikey " +
            std::string(
                Transcode(CCipher::eACTION_ENCRYPT, Mutate(Transcode(CCipher::eACTION_DECRYPT, MakeBlob(strMessage))))
                    .View()) +
            "\r\nm=audio 5004 RTP/SAVP 0\r\n";

        CSdpPacket packet;
        const char* pszDescription = strDescription.c_str();
        // The packet must parse even so: the damage is inside the base64 text, which is valid
        // again, and its content is first read by ParseMikey().
        ASSERT_EQ(packet.Parse(pszDescription), resS_OK);
        // The cast throws if the packet has chosen another class for "mikey", and the test fails.
        auto& rAttribute = dynamic_cast<CSdpFieldAttributeKeyMgmtMikey&>(*packet.m_session.m_vecpKeyMgmt.front());
        // An initiation goes to the answerer, a response or an error back to the offerer.
        const auto pBundle = uKind == 0 ? answerer.m_pBundle : offerer.m_pBundle;
        rAttribute.SetMikeyCryptoSessionBundle(pBundle);
        uAccepted += JxSucceeded(rAttribute.ParseMikey());
        // Asks for the keys whether the message was accepted or not. The results do not matter,
        // only that a half-filled bundle can bear the question.
        for (CMikeyCryptoSession& rSession : pBundle->GetCryptoSessions())
        {
            // Stays 0 if the damaged policy has no key size, so a length of 0 is tried too.
            uint32_t uBits = 0;
            CMikeyKey tek;
            rSession.GetSecurityPolicy().GetParameter(CMikeySecurityPolicy::eENCRYPTION_KEY_SIZE, uBits);
            rSession.GetTek(uBits / 8, tek);
        }

        // What is answered can be read in turn.
        if (JxSucceeded(rAttribute.Serialize()))
        {
            CMikeyMessage message;
            const CBlob blobAnswer = Transcode(CCipher::eACTION_DECRYPT, MakeBlob(rAttribute.m_strKeyMgmtData));
            ASSERT_EQ(message.ParseMessage(blobAnswer.Span()), resS_OK) << rAttribute.m_strKeyMgmtData.CStr();
        }
    }
    // Both outcomes must occur, otherwise the changes were too weak or too strong to test
    // anything.
    EXPECT_GT(uAccepted, 0u);
    EXPECT_LT(uAccepted, uROUNDS);
}

TEST(CSdpFieldAttributeKeyMgmtMikey, ServesManyCallsOfOneEntryObjectAtOnce)
{
    constexpr unsigned uCALLS = 250;
    constexpr unsigned uTHREADS = 4;

    SMikeySettings stSettings;
    // There are 4 * 250 = 1000 calls with two messages each, and 2 * 1000 * 32 = 64000.
    stSettings.m_uReplayCacheSize = 2 * uTHREADS * uCALLS * 32; // A full one would turn slow messages away.
    const auto pMikey = std::make_shared<CMikey>(stSettings);
    // Each thread counts in an element of its own, so the counting needs no lock.
    std::array<unsigned, uTHREADS> auAgreed{};
    std::vector<std::jthread> vecThreads;
    for (unsigned& ruAgreed : auAgreed)
    {
        // The reference leads to the array element and not to the loop variable, so it stays good
        // after the loop step. The threads share nothing else but the entry object.
        vecThreads.emplace_back([&ruAgreed, pMikey] {
            for (unsigned uCall = 0; uCall < uCALLS; ++uCall)
            {
                SSide offerer(pMikey);
                SSide answerer(pMikey);
                // The steps depend on each other, and && keeps their order: offer, take, answer,
                // take.
                const bool bDone =
                    answerer.Take(offerer.Offer()) == resS_OK && offerer.Take(answerer.Answer()) == resS_OK;
                ruAgreed += bDone && offerer.GetKeys() == answerer.GetKeys();
            }
        });
    }
    // Destroying the threads joins them, which has to happen before the counts are read.
    vecThreads.clear();
    for (const unsigned uAgreed : auAgreed)
    {
        EXPECT_EQ(uAgreed, uCALLS);
    }
}

TEST(CSdpFieldAttributeKeyMgmtMikey, IsFoundByItsProtocolAtBothLevels)
{
    // The capitals in the first attribute show that the case of the protocol name does not matter.
    // "other" has to be kept as well, but in a different class.
    const char* pszDescription = "v=0\r\no=- 1 1 IN IP4 192.0.2.1\r\ns=-\r\nc=IN IP4 192.0.2.1\r\nt=0 0\r\n"
                                 "a=key-mgmt:MIKEY AQ==\r\na=key-mgmt:other AQ==\r\n"
                                 "m=audio 5004 RTP/SAVP 0\r\na=key-mgmt:mikey AQ==\r\n";
    CSdpPacket packet;
    ASSERT_EQ(packet.Parse(pszDescription), resS_OK);
    const auto IsMikey = [](const auto& rpKeyMgmt) {
        return dynamic_cast<CSdpFieldAttributeKeyMgmtMikey*>(rpKeyMgmt.get()) != nullptr;
    };
    EXPECT_TRUE(IsMikey(packet.m_session.m_vecpKeyMgmt[0]));
    EXPECT_FALSE(IsMikey(packet.m_session.m_vecpKeyMgmt[1]));
    EXPECT_TRUE(IsMikey(packet.m_session.m_vecMedias[0].m_vecpKeyMgmt[0]));

    // Each has its parameter beside it, and takes it along.
    const auto GetKinds = [&] {
        std::vector<uint32_t> vecuKinds;
        for (const auto& rpParam : packet.m_session.m_vecpKeyMgmtParam)
        {
            vecuKinds.push_back(rpParam->m_uParameterKind);
        }
        return vecuKinds;
    };
    using CParameter = CSdpKeyManagementParameter;
    // The parameters stand in the same order as the attributes.
    EXPECT_EQ(GetKinds(), (std::vector{CParameter::uKIND_MIKEY, CParameter::uKIND_OTHER}));
    // Removing the attribute by the predicate must take its parameter away too, so that the two
    // lists stay in step.
    packet.m_session.RemoveKeyMgmtIf(IsMikey);
    EXPECT_EQ(GetKinds(), std::vector{CParameter::uKIND_OTHER});
    EXPECT_EQ(packet.m_session.m_vecpKeyMgmt.size(), 1u);
}

TEST(CSdpKeyManagementParameterMikey, IsComparedByContentAndSharesItWithCopies)
{
    SSide offerer{SMikeySettings()};
    offerer.Offer();
    // A copy of the session whose SSRC is still 0, held by a shared pointer so that the test can
    // watch it later.
    const auto pSession = std::make_shared<CMikeyCryptoSession>(offerer.m_pBundle->GetCryptoSessions()[1]);

    CSdpLevelSession level;
    level.AddKeyMgmtParam(*offerer.m_attribute.CreateKeyManagementParameter());
    // Refers to the object inside the level, so the changes below reach the level itself.
    auto& rParam = dynamic_cast<CSdpKeyManagementParameterMikey&>(*level.m_vecpKeyMgmtParam.front());
    // The order matters: the SSRC is set before there is a session to carry it.
    const std::function<void()> aCHANGES[] = {
        [&] { rParam.SetSsrc(uANSWERER_SSRC); }, [&] { rParam.SetCryptoSession(1, pSession); },
        [&] { rParam.SetSecurityPolicy(0, MakePolicy()); },
        [&] {
            rParam.SetSecurityPolicyCapabilities(
                0, std::make_shared<CMikeySecurityPolicyCapabilities>(MakeCapabilities()));
        }};
    for (const auto& rChange : aCHANGES)
    {
        // The copy must not follow the change, otherwise the two would still be equal afterwards.
        const CSdpLevelSession before = level;
        EXPECT_TRUE(level == before);
        rChange();
        EXPECT_FALSE(level == before);
    }
    // Nobody set this on the session directly: the parameter has passed on the SSRC that it was
    // given earlier.
    EXPECT_EQ(pSession->GetSsrc(), uANSWERER_SSRC);

    // The session has one key, for all copies together.
    CMikeyKey tek;
    const CSdpLevelSession copy = level;
    const auto& rCopy = dynamic_cast<const CSdpKeyManagementParameterMikey&>(*copy.m_vecpKeyMgmtParam.front());
    // The copy takes the key first, and the original then finds none, which shows that both hold
    // the same session.
    EXPECT_EQ(rCopy.GetTek(1, uKEY_LENGTH, tek), resS_OK);
    EXPECT_EQ(tek.m_blobKey.GetSize(), uKEY_LENGTH);
    EXPECT_EQ(rParam.GetTek(1, uKEY_LENGTH, tek), resS_NOT_FOUND);

    // Resetting one leaves it like a new parameter, while the copy keeps its hold on the session.
    rParam.Reset();
    EXPECT_TRUE(rParam == *offerer.m_attribute.CreateKeyManagementParameter());
    EXPECT_NE(rCopy.GetCryptoSession(1), nullptr);
}
