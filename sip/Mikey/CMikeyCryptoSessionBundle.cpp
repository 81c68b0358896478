/*
 * Runs one side of a MIKEY pre-shared key exchange: fills and closes outgoing messages, and checks
 * incoming ones before taking over what they say. m_pMaterial holds the ID, RAND and keys that the
 * sessions work with, while m_stExchange holds the ID, RAND and time of the exchange in progress,
 * which the MAC and the key encryption go by. Outgoing messages begin in StartMessage and get
 * their MAC, if any, last. What an initiation or a response brings is gathered in local copies
 * that replace the members at the very end. GenerateResponse and GenerateError answer the
 * initiation parsed last, whose ID and time they find in m_stExchange, so ParseInitiate has to run
 * before them.
 */
#include "Mikey/CMikeyCryptoSessionBundle.h"

#include "Crypto/CSecurePrng.h"
#include "Mikey/CMikeyText.h"
#include "Time/CTime.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CMessage = CMikeyMessage;
using CSettings = SMikeySettings;

// NTP counts its seconds from 1 January 1900, so this day number is the zero point of the
// timestamps.
constexpr uint32_t uJULIAN_DAY_OF_1900 = 2415021;
constexpr uint32_t uSECONDS_PER_DAY = 86400;

// The clock as a message shows it.
uint64_t GetNtpTime(bool bUtc)
{
    const CTime time(true);
    uint32_t uDay = 0;
    uint32_t uMs = 0;
    time.GetJulianDateAndTime(uDay, uMs, bUtc);
    // Unsigned arithmetic wraps at 2^32 seconds, just as the NTP seconds field does. For 1 January
    // 1970, day 2440588, it gives 25567 * 86400 = 2208988800.
    const uint32_t uSeconds = (uDay - uJULIAN_DAY_OF_1900) * uSECONDS_PER_DAY + uMs / 1000;
    // Milliseconds become a fraction of 2^32. The shift is split because 999 << 22 still fits into
    // 32 bits, whereas a shift by 32 at once would not. Half a second: (500 << 22) / 1000 = 2^21,
    // and << 10 makes it 2^31.
    const uint32_t uFraction = (uMs % 1000 << 22) / 1000 << 10;
    return uint64_t{uSeconds} << 32 | uFraction;
}

// No two initiations of a bundle have the same time, or the response to one would do for the other.
uint64_t GetNewNtpTime(uint64_t uLast)
{
    // A millisecond in NTP units, 4294967 of them. The clock is read in whole milliseconds, so
    // this is also how many different times fit between two of its ticks.
    constexpr uint64_t uMILLISECOND = (uint64_t{1} << 32) / 1000;

    const uint64_t uNow = GetNtpTime(true);
    // The unsigned difference is small just when uLast equals uNow or lies less than a millisecond
    // ahead of it; an earlier uLast wraps to a huge number and the clock wins. Three initiations
    // within one tick T get T, T + 1 and T + 2.
    return uLast - uNow < uMILLISECOND ? uLast + 1 : uNow;
}

// How far the two lie apart, the shorter way round: the seconds begin again in 2036.
uint64_t GetDistanceMs(uint64_t uNtpTimeA, uint64_t uNtpTimeB)
{
    // The subtraction wraps and the sign tells the direction. With A two seconds past B across the
    // wrap, A = 1 s and B = 2^32 - 1 s, the difference is still 2 s and not some 136 years.
    const int64_t nDistance = static_cast<int64_t>(uNtpTimeA - uNtpTimeB);
    // The negation is done on the unsigned value, because the smallest int64_t has no positive
    // counterpart and negating it would overflow.
    const uint64_t uDistance = nDistance < 0 ? 0 - static_cast<uint64_t>(nDistance) : static_cast<uint64_t>(nDistance);
    // Seconds and fraction are converted apart, since the whole value times 1000 would not fit
    // into 64 bits. A fraction of 2^31 gives 2^31 * 1000 >> 32 = 500 ms. Parts of a millisecond
    // are dropped.
    return (uDistance >> 32) * 1000 + ((uDistance & 0xFFFFFFFF) * 1000 >> 32);
}

// The identity must be present, which the callers check first. The span does not own the bytes, so
// the identity has to outlive it.
std::span<const uint8_t> GetBytes(const std::optional<CMikeyIdentity>& rIdentity)
{
    return rIdentity->m_blobIdentity.Span();
}

// Big-endian numbers of any length. The sum is as long as the longer one, and a byte longer with a carry.
CBlob BlobContentAddition(const CBlob& rblobA, const CBlob& rblobB)
{
    // Counts from the last byte, and gives zeros beyond the first one, so that the shorter number
    // is padded on its left.
    const auto FromEnd = [](const CBlob& rblob, unsigned u) -> unsigned {
        return u < rblob.GetSize() ? rblob.Span()[rblob.GetSize() - 1 - u] : 0;
    };
    std::vector<uint8_t> vecSum;
    // uSum carries over from byte to byte, and a carry left at the end keeps the loop going for
    // one more byte. FF + 01: the sum 256 stores 00 and leaves 1, which is stored as 01; reversed,
    // that is 01 00. 00 FF + 01 gives 01 00 as well, without growing. Two empty numbers give an
    // empty one.
    for (unsigned u = 0, uSum = 0; u < std::max(rblobA.GetSize(), rblobB.GetSize()) || uSum != 0; ++u, uSum >>= 8)
    {
        uSum += FromEnd(rblobA, u) + FromEnd(rblobB, u);
        vecSum.push_back(static_cast<uint8_t>(uSum));
    }
    std::ranges::reverse(vecSum);
    return CBlob(vecSum.data(), static_cast<unsigned>(vecSum.size()));
}

} // namespace

// pMikey must not be null: the constructor reads the initial settings through it.
std::shared_ptr<CMikeyCryptoSessionBundle> CMikeyCryptoSessionBundle::Create(std::shared_ptr<CMikey> pMikey)
{
    constexpr unsigned uRANDOM_SIZE = 20;

    // The constructor is private, so std::make_shared cannot reach it.
    const std::shared_ptr<CMikeyCryptoSessionBundle> pBundle(new CMikeyCryptoSessionBundle(std::move(pMikey)));
    SMikeyKeyMaterial& rstMaterial = *pBundle->m_pMaterial;
    if (JxFailed(
            CSecurePrng::Generate(sizeof(rstMaterial.m_uCsbId), reinterpret_cast<uint8_t*>(&rstMaterial.m_uCsbId))) ||
        JxFailed(CSecurePrng::Generate(uRANDOM_SIZE, &rstMaterial.m_blobRandom)))
    {
        return nullptr;
    }
    // Both places start out with the same ID and RAND, as the two setters in the class also keep
    // them. The time stays unset until an initiation is generated or parsed.
    pBundle->m_stExchange = {rstMaterial.m_uCsbId, rstMaterial.m_blobRandom, {}};
    return pBundle;
}

JxResult CMikeyCryptoSessionBundle::EnableKeyAgreementMethod(uint8_t uMethods, bool bEnable)
{
    // The flag is set by a generated initiation or response. ParseError clears it, after which the
    // methods can be changed again.
    if (m_bKeyExchangeStarted)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::ParseResponse() key exchange message sent or key exchange "
                 "completed, cannot change key agreement method for this crypto session bundle",
                 this);
        return resFE_INVALID_STATE;
    }
    uint8_t& ruEnabled = m_stSettings.m_uKeyAgreementMethodsEnabled;
    // uMethods is a bit mask and may name several methods at once; the bits it does not name stay
    // as they are. The operators work on int, hence the cast back.
    ruEnabled = static_cast<uint8_t>(bEnable ? ruEnabled | uMethods : ruEnabled & ~uMethods);
    return resS_OK;
}

CMikeySecurityPolicy CMikeyCryptoSessionBundle::CreateSecurityPolicy() const
{
    CMikeySecurityPolicy policy;
    policy.m_uSecurityProtocol = m_eSecurityProtocol;
    return policy;
}

JxResult CMikeyCryptoSessionBundle::CreateCryptoSession(const CMikeySecurityPolicy& rPolicy, uint32_t uSsrc)
{
    // IDs start at 1 and have to fit into a byte, so 255 is the last one. Without this check the
    // next session would get the ID 0.
    if (m_vecCryptoSessions.size() == uMAX_CRYPTO_SESSIONS)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(%p)::CreateCryptoSession-too many crypto sessions",
                 this);
        return resFE_INVALID_STATE;
    }
    const uint8_t uCsId = static_cast<uint8_t>(m_vecCryptoSessions.size() + 1);
    // The session shares the key material instead of copying it, so keys added later reach it too.
    // The vector may move its elements here, which ends the validity of spans handed out before.
    m_vecCryptoSessions.emplace_back(m_pMaterial, uCsId, rPolicy).SetSsrc(uSsrc);
    return resS_OK;
}

JxResult CMikeyCryptoSessionBundle::AddKeys(std::vector<CMikeyKey> vecKeys)
{
    // The types are all checked before the first key is moved, so a refusal adds none of them.
    if (!std::ranges::all_of(vecKeys, CMikeyKey::IsTgkOrTek, &CMikeyKey::m_eKeyType))
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle (%p) - ::AddKeys() invalid key type found in vector",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    std::ranges::move(vecKeys, std::back_inserter(m_pMaterial->m_vecKeys));
    return resS_OK;
}

// Appends uCount keys whose SPIs count up by one. From 01 FF, a count of 2 gives the SPIs 01 FF
// and 02 00. A count of zero succeeds and appends nothing.
JxResult CMikeyCryptoSessionBundle::GenerateKeysSpi(CMikeyKey::EKeyType eType, CBlob blobSpi, unsigned uCount,
                                                    std::vector<CMikeyKey>& rvecKeys) const
{
    if (!CMikeyKey::IsTgkOrTek(eType))
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::GenerateKeysSpi() invalid pointer or key type is not a TEK or TGK",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    for (; uCount != 0; --uCount)
    {
        rvecKeys.push_back({eType, CMikeyKey::eKVT_SPI, {}, {}, blobSpi, {}, {}});
        // An SPI of all FF bytes grows by a byte here: FF is followed by 01 00.
        blobSpi = BlobContentAddition(blobSpi, CBlob("\1", 1));
    }
    return resS_OK;
}

// Appends uCount keys whose validity periods join without a gap. From 10 with an interval of 05
// (hexadecimal), a count of 2 gives 10 to 15 and 15 to 1A.
JxResult CMikeyCryptoSessionBundle::GenerateKeysInterval(CMikeyKey::EKeyType eType, CBlob blobValidFrom,
                                                         const CBlob& rblobInterval, unsigned uCount,
                                                         std::vector<CMikeyKey>& rvecKeys) const
{
    if (!CMikeyKey::IsTgkOrTek(eType))
    {
        JxTrace2(
            nullptr, g_stMikey,
            "CMikeyCryptoSessionBundle (%p) - ::GenerateKeysInterval() invalid pointer or key type is not a TEK or TGK",
            this);
        return resFE_INVALID_ARGUMENT;
    }
    for (; uCount != 0; --uCount)
    {
        const CBlob blobValidTo = BlobContentAddition(blobValidFrom, rblobInterval);
        rvecKeys.push_back({eType, CMikeyKey::eKVT_INTERVAL, {}, {}, {}, blobValidFrom, blobValidTo});
        // The end of one period is the start of the next, the same value in both keys.
        blobValidFrom = blobValidTo;
    }
    return resS_OK;
}

JxResult CMikeyCryptoSessionBundle::GenerateInitiate(bool bVerification, CMikeyMessage& rMessage)
{
    // The method must be both the chosen one and among the enabled ones, which are separate
    // settings.
    if (GetSettings().m_eKeyAgreementMethod != CSettings::eKAM_PS || !IsPreSharedKeyMethodEnabled())
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::GenerateInitiate() generating an initiate message for an "
                 "unsupported key agreement method",
                 this);
        return resFE_INVALID_STATE;
    }
    CBlob blobPreSharedKey;
    // Looked up before anything changes, so a missing key leaves the exchange and its time as they
    // were. Without a peer identity this succeeds with an empty key.
    if (const JxResult res = GetPreSharedKey(m_peerIdentity, blobPreSharedKey); JxFailed(res))
    {
        return res;
    }

    const uint64_t uTime = GetNewNtpTime(m_stExchange.m_stTimestamp.m_uValue);
    // The ID and RAND are taken from the material again, because ParseInitiate puts those of the
    // other side's message into the exchange even when it refuses that message. This has to come
    // before StartMessage, which copies the ID and the time.
    m_stExchange = {m_pMaterial->m_uCsbId, m_pMaterial->m_blobRandom, {CMessage::STimestamp::eNTP_UTC, uTime}};
    StartMessage(rMessage, CMessage::eDT_PRE_SHARED_KEY);
    rMessage.m_bVerification = bVerification;
    // RAND, our own identity and the keys go out with the first initiation. A repeated one leaves
    // them out, and the other side goes on with what it has.
    if (!m_bKeyExchangeStarted)
    {
        rMessage.m_vecblobRandoms = {m_stExchange.m_blobRandom};
    }
    if (GetSettings().m_bIdentitiesIncluded)
    {
        if (GetSettings().m_localIdentity && !m_bKeyExchangeStarted)
        {
            rMessage.m_vecIdentities.push_back(*GetSettings().m_localIdentity);
        }
        if (m_peerIdentity)
        {
            rMessage.m_vecIdentities.push_back(*m_peerIdentity);
        }
    }
    for (const CMikeyCryptoSession& rSession : m_vecCryptoSessions)
    {
        // StartMessage made one map entry for each session in the same order, so a session's
        // position in the vector is also the index of its entry.
        const uint8_t uNumber = rMessage.m_vecMap[&rSession - m_vecCryptoSessions.data()].m_uPolicyNumber;
        // Numbers are handed out in the order of first use, so a number equal to the count of
        // policies so far is a new one. Sessions with policies A, B, A have the numbers 0, 1, 0:
        // the first two add a policy, the third finds 0 below 2 and adds none.
        if (uNumber == rMessage.m_vecPolicies.size())
        {
            rMessage.m_vecPolicies.emplace_back(rSession.GetSecurityPolicy()).m_uNumber = uNumber;
        }
    }

    const JxResult res = GenerateKemac(blobPreSharedKey, rMessage);
    // Set after GenerateKemac, which reads the flag to decide whether the keys go along. A failure
    // does not set it, so the next attempt still carries RAND and keys.
    m_bKeyExchangeStarted = m_bKeyExchangeStarted || JxSucceeded(res);
    return res;
}

JxResult CMikeyCryptoSessionBundle::GenerateResponse(CMikeyMessage& rMessage)
{
    StartMessage(rMessage, CMessage::eDT_PRE_SHARED_KEY_VERIFICATION);
    const auto IsSsrcUnknown = [](const CMikeyCryptoSession& rSession) { return rSession.GetSsrc() == 0; };
    // One session may go without an SSRC, two or more may not. The message has been started by
    // now, so after this refusal it is incomplete.
    if (std::count_if(m_vecCryptoSessions.begin(), m_vecCryptoSessions.end(), IsSsrcUnknown) > 1)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle (%p) - ::GenerateMapInfo() multiple SSRCs are not set",
                 this);
        return resFE_MIKEY_UNSPECIFIED_ERROR;
    }
    if (GetSettings().m_localIdentity && GetSettings().m_bIdentitiesIncluded)
    {
        rMessage.m_vecIdentities = {*GetSettings().m_localIdentity};
    }
    const JxResult res = GenerateVerification(rMessage);
    // Having answered, this side also counts RAND and keys as shared, and an initiation of its own
    // would leave them out.
    m_bKeyExchangeStarted = m_bKeyExchangeStarted || JxSucceeded(res);
    return res;
}

JxResult CMikeyCryptoSessionBundle::GenerateError(JxResult resError, std::span<const CMikeySecurityPolicy> policies,
                                                  CMikeyMessage& rMessage)
{
    // The message has room for MIKEY errors alone, so any other result is told as the unspecified
    // one.
    const JxResult resTold = JxIsMikeyError(resError) ? resError : resFE_MIKEY_UNSPECIFIED_ERROR;
    StartMessage(rMessage, CMessage::eDT_ERROR);
    // The wire number is the distance from the first MIKEY error: an authentication failure is
    // sent as 0. ParseError turns the numbers back with JxMakeMikeyError.
    rMessage.m_vecuErrors = {static_cast<uint8_t>(resTold - resFE_MIKEY_AUTH_FAILURE)};
    for (const CMikeySecurityPolicy& rPolicy : policies)
    {
        // Policies are numbered by their position, from 0, in place of the numbers they came with.
        const uint8_t uNumber = static_cast<uint8_t>(rMessage.m_vecPolicies.size());
        rMessage.m_vecPolicies.emplace_back(rPolicy).m_uNumber = uNumber;
    }

    // Nothing to base a MAC on: the two sides do not agree on the time or the algorithm, or an unknown one is turned
    // away.
    const bool bStranger =
        GetSettings().m_eMacAlgorithm != CSettings::eMA_NULL && (!GetSettings().m_localIdentity || !m_peerIdentity);
    // GenerateVerification would fail for a stranger, as its MAC needs both identities. The plain
    // message gets no V payload from here, and ParseError checks a MAC only when there is one.
    const bool bPlain = bStranger || resTold == resFE_MIKEY_INVALID_TS || resTold == resFE_MIKEY_INVALID_MAC;
    return bPlain ? rMessage.GenerateMessage() : GenerateVerification(rMessage);
}

// The header, with one policy number for all equal policies, and the time of the exchange.
void CMikeyCryptoSessionBundle::StartMessage(CMikeyMessage& rMessage, CMikeyMessage::EDataType eDataType) const
{
    // Put aside while everything else of the message is reset, so that a reused message keeps
    // nothing but its extensions.
    std::vector<CMessage::SGeneralExtension> vecGeneralExtensions = std::move(rMessage.m_vecGeneralExtensions);
    rMessage = CMessage();
    rMessage.m_vecGeneralExtensions = std::move(vecGeneralExtensions);
    rMessage.m_uDataType = eDataType;
    rMessage.m_uCsbId = m_stExchange.m_uCsbId;
    rMessage.m_vecTimestamps = {m_stExchange.m_stTimestamp};

    // Points to the policies inside the sessions, which do not change while this function runs.
    std::vector<const CMikeySecurityPolicy*> vecpPolicies;
    for (const CMikeyCryptoSession& rSession : m_vecCryptoSessions)
    {
        const auto IsSame = [&](const CMikeySecurityPolicy* pPolicy) {
            return pPolicy->Match(rSession.GetSecurityPolicy());
        };
        const auto it = std::find_if(vecpPolicies.begin(), vecpPolicies.end(), IsSame);
        // When no equal policy is found, this is the count so far, which is the next free number.
        // It must be worked out before the push_back, which may make the iterator invalid.
        const uint8_t uPolicyNumber = static_cast<uint8_t>(it - vecpPolicies.begin());
        if (it == vecpPolicies.end())
        {
            vecpPolicies.push_back(&rSession.GetSecurityPolicy());
        }
        rMessage.m_vecMap.push_back({uPolicyNumber, rSession.GetSsrc(), rSession.GetRoc()});
    }
}

// Closes the message with the keys.
JxResult CMikeyCryptoSessionBundle::GenerateKemac(const CBlob& rblobPreSharedKey, CMikeyMessage& rMessage) const
{
    rMessage.m_uLastPayload = CMessage::ePT_KEMAC;
    rMessage.m_uEncryptionAlgorithm = GetSettings().m_eEncryptionAlgorithm;
    rMessage.m_uMacAlgorithm = GetSettings().m_eMacAlgorithm;
    JxResult res = resS_OK;
    // A repeated initiation leaves the key data empty, which ProcessKeyData on the other side
    // takes as a sign to keep its keys.
    if (!m_bKeyExchangeStarted)
    {
        res = CMikeyKey::Generate(m_pMaterial->m_vecKeys, rMessage.m_blobEncryptedData);
        if (JxSucceeded(res) && rMessage.m_uEncryptionAlgorithm != CSettings::eEA_NULL)
        {
            // Encrypts in place. ProcessKeyData decrypts with the same call, since in counter mode
            // both directions are the same operation.
            res = m_stExchange.CryptKeyData(rblobPreSharedKey, rMessage.m_blobEncryptedData);
        }
    }
    if (JxSucceeded(res))
    {
        // The payloads have to be final before this, and the MAC comes after it, because it covers
        // the generated bytes.
        res = rMessage.GenerateMessage();
    }
    if (JxSucceeded(res) && rMessage.m_uMacAlgorithm != CSettings::eMA_NULL)
    {
        res = rMessage.WriteMac(m_stExchange.GetAuthenticationKey(rblobPreSharedKey));
    }
    return res;
}

// Closes the message with a V payload.
JxResult CMikeyCryptoSessionBundle::GenerateVerification(CMikeyMessage& rMessage) const
{
    rMessage.m_uLastPayload = CMessage::ePT_V;
    rMessage.m_uMacAlgorithm = GetSettings().m_eMacAlgorithm;
    // The message exists from here on, even if a later step fails. After a failure it has no MAC,
    // so the result decides whether it may be sent.
    JxResult res = rMessage.GenerateMessage();
    if (JxFailed(res) || rMessage.m_uMacAlgorithm == CSettings::eMA_NULL)
    {
        return res;
    }

    const std::optional<CMikeyIdentity>& rLocalIdentity = GetSettings().m_localIdentity;
    if (!rLocalIdentity || !m_peerIdentity)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(%p)::GenerateVerification-an identity is missing",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    CBlob blobPreSharedKey;
    res = GetPreSharedKey(m_peerIdentity, blobPreSharedKey);
    // The MAC also covers the initiator's identity, the responder's and the time, in this order.
    // The sender of a V payload is the responder, so the peer comes first; CheckVerification, on
    // the initiator's side, puts its own first and arrives at the same bytes.
    return JxFailed(res) ? res
                         : rMessage.WriteMac(
                               m_stExchange.GetAuthenticationKey(blobPreSharedKey),
                               {GetBytes(m_peerIdentity), GetBytes(rLocalIdentity), m_stExchange.GetTimestampBytes()});
}

JxResult CMikeyCryptoSessionBundle::ParseInitiate(const CMikeyMessage& rMessage, bool& rbVerification)
{
    // Also a refusal needs these. A message without RAND goes on with the one that both sides have.
    m_stExchange.m_uCsbId = rMessage.m_uCsbId;
    m_stExchange.m_blobRandom =
        rMessage.m_vecblobRandoms.empty() ? m_pMaterial->m_blobRandom : rMessage.m_vecblobRandoms.front();
    m_stExchange.m_stTimestamp =
        rMessage.m_vecTimestamps.empty() ? CMessage::STimestamp() : rMessage.m_vecTimestamps.front();

    // One digest serves both for the search in the replay cache and for the entry made after the
    // MAC has been checked.
    const CMikeyDigest digest = rMessage.GetMessageHash();
    JxResult res = CheckMessageReplay(rMessage, digest);
    if (JxSucceeded(res))
    {
        res = ValidateMessageHeader(rMessage);
    }
    if (JxSucceeded(res))
    {
        res = ProcessInitiatePreSharedKey(rMessage, digest);
    }
    if (JxSucceeded(res))
    {
        // Written on success alone; after a refusal the caller's value is unchanged.
        rbVerification = rMessage.m_bVerification;
    }
    return res;
}

JxResult CMikeyCryptoSessionBundle::CheckMessageReplay(const CMikeyMessage& rMessage, const CMikeyDigest& rDigest) const
{
    // Exactly one timestamp is needed, and it must be a clock time, since other types cannot be
    // compared with our clock. The count also catches a message without a time, for which
    // ParseInitiate has filled in a default.
    if (rMessage.m_vecTimestamps.size() != 1 || m_stExchange.m_stTimestamp.m_uType > CMessage::STimestamp::eNTP)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::CheckMessageReplay() error retrieving timestamp", this);
        return resFE_MIKEY_INVALID_TS;
    }
    // The sender chose between UTC and the other NTP clock. Our time is read the same way, or the
    // two would differ by the time zone.
    const bool bUtc = m_stExchange.m_stTimestamp.m_uType == CMessage::STimestamp::eNTP_UTC;
    // The distance counts in both directions, so a time in the future is refused like one in the
    // past. One exactly at the limit still passes.
    if (GetDistanceMs(m_stExchange.m_stTimestamp.m_uValue, GetNtpTime(bUtc)) >
        m_pMikey->GetReplayCache().GetCurrentClockSkewMs())
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle (%p) - ::CheckMessageReplay() timestamp out of date",
                 this);
        return resFE_MIKEY_INVALID_TS;
    }
    // The result of the cache is handed on as it is, and ParseInitiate goes on only if it is a
    // success.
    return m_pMikey->GetReplayCache().IsAReplayedMessage(rDigest);
}

JxResult CMikeyCryptoSessionBundle::ValidateMessageHeader(const CMikeyMessage& rMessage) const
{
    if (rMessage.m_uVersion != CMessage::uVERSION)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(%p)::ValidateMessageHeader() - invalid MIKEY version",
                 this);
        return resFE_MIKEY_UNSPECIFIED_ERROR;
    }
    if (rMessage.m_uPseudoRandomFunction != 0)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle(%p)::ValidateMessageHeader() - unknown pseudo random function", this);
        return resFE_MIKEY_INVALID_PRF;
    }
    return resS_OK;
}

JxResult CMikeyCryptoSessionBundle::ValidateReplyHeader(const CMikeyMessage& rMessage,
                                                        CMikeyMessage::EDataType eDataType) const
{
    // A reply must belong to the exchange in progress, whose ID is that of the last initiation
    // generated or parsed.
    if (rMessage.m_uCsbId != m_stExchange.m_uCsbId)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle(%p)::ValidateMessageHeader() - invalid crypto session Id", this);
        return resFE_MIKEY_UNSPECIFIED_ERROR;
    }
    const JxResult res = ValidateMessageHeader(rMessage);
    // The type is looked at last, so a wrong version or function is reported ahead of a wrong
    // type.
    if (JxSucceeded(res) && rMessage.m_uDataType != eDataType)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::ParseResponse() unsupported response message received", this);
        return resFE_FAIL;
    }
    return res;
}

// Nothing of the bundle changes before all of the message has proved good.
JxResult CMikeyCryptoSessionBundle::ProcessInitiatePreSharedKey(const CMikeyMessage& rMessage,
                                                                const CMikeyDigest& rDigest)
{
    if (rMessage.m_uDataType != CMessage::eDT_PRE_SHARED_KEY)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::ParseInitiate() unsupported key agreement method received", this);
        return resFE_FAIL;
    }
    if (!IsPreSharedKeyMethodEnabled())
    {
        return resFE_INVALID_STATE;
    }
    if (rMessage.m_vecblobRandoms.size() > 1)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::GetRandomPayload() Second random payload found", this);
        return resFE_MIKEY_UNSPECIFIED_ERROR;
    }

    // A candidate that starts as the known peer: a message without a foreign identity keeps that
    // one. It becomes the member at the end.
    std::optional<CMikeyIdentity> peerIdentity = m_peerIdentity;
    CBlob blobPreSharedKey;
    // With neither encryption nor MAC no key is needed, so the identities are not looked at and
    // the key stays empty.
    if (GetSettings().m_eEncryptionAlgorithm != CSettings::eEA_NULL ||
        GetSettings().m_eMacAlgorithm != CSettings::eMA_NULL)
    {
        JxResult res = GetPeerIdentity(rMessage, peerIdentity);
        if (JxSucceeded(res))
        {
            res = GetPreSharedKey(peerIdentity, blobPreSharedKey);
        }
        if (JxFailed(res))
        {
            return res;
        }
    }
    if (const JxResult res = CheckKemac(rMessage, blobPreSharedKey); JxFailed(res))
    {
        return res;
    }
    // Entered after the MAC check, so a message that fails it takes no place in the cache. One
    // whose map or keys are refused further down has been entered all the same.
    if (const JxResult res = m_pMikey->GetReplayCache().AddMessage(rDigest); JxFailed(res))
    {
        return res;
    }

    // New material, not a change to the old: the present sessions share the old one and must keep
    // their ID, RAND and keys if this message is refused.
    const auto pMaterial = std::make_shared<SMikeyKeyMaterial>();
    pMaterial->m_uCsbId = m_stExchange.m_uCsbId;
    pMaterial->m_blobRandom = m_stExchange.m_blobRandom;
    std::vector<CMikeyCryptoSession> vecCryptoSessions;
    JxResult res = ProcessMap(rMessage, pMaterial, vecCryptoSessions);
    if (JxSucceeded(res))
    {
        // Must run before m_pMaterial is replaced, since a message without keys takes them over
        // from there.
        res = ProcessKeyData(rMessage, blobPreSharedKey, pMaterial->m_vecKeys);
    }
    if (JxSucceeded(res))
    {
        // From here nothing can refuse the message. The new sessions already hold the new
        // material, so sessions and bundle have to switch together.
        m_pMaterial = pMaterial;
        m_vecCryptoSessions = std::move(vecCryptoSessions);
        m_peerIdentity = std::move(peerIdentity);
    }
    return res;
}

JxResult CMikeyCryptoSessionBundle::CheckKemac(const CMikeyMessage& rMessage, const CBlob& rblobPreSharedKey) const
{
    if (rMessage.m_uLastPayload != CMessage::ePT_KEMAC)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(%p)::CheckKemac-the last payload is no KEMAC", this);
        return resFE_FAIL;
    }
    // The message does not choose whether it is checked.
    if (GetSettings().m_eMacAlgorithm != CSettings::eMA_NULL &&
        rMessage.m_uMacAlgorithm != GetSettings().m_eMacAlgorithm)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(%p)::CheckKemac-the message has no MAC", this);
        return resFE_MIKEY_INVALID_MAC;
    }
    // When our settings ask for no MAC, a message that has one is still checked.
    const bool bAuthentic = rMessage.m_uMacAlgorithm == CSettings::eMA_NULL ||
                            rMessage.CheckMac(m_stExchange.GetAuthenticationKey(rblobPreSharedKey));
    return bAuthentic ? resS_OK : resFE_FAIL;
}

// Entry number n of the map belongs to the session with ID n + 1. ParseInitiate's path passes an
// empty vector, so each entry creates a session; ParseResponse passes a copy of the present
// sessions, which get their SSRC and ROC. Sessions beyond the end of the map stay unchanged. A
// failure can leave the vector half done, so callers must throw it away then.
JxResult CMikeyCryptoSessionBundle::ProcessMap(const CMikeyMessage& rMessage,
                                               const std::shared_ptr<SMikeyKeyMaterial>& rpMaterial,
                                               std::vector<CMikeyCryptoSession>& rvecCryptoSessions)
{
    if (rMessage.m_uMapType != 0)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(static)::ProcessMap-unknown map type");
        return resFE_MIKEY_INVALID_SP;
    }
    for (size_t uIndex = 0; uIndex < rMessage.m_vecMap.size(); ++uIndex)
    {
        const CMessage::SMapEntry& rstEntry = rMessage.m_vecMap[uIndex];
        // The vector grows by at most one each round, so equality is enough to find a missing
        // session. With two sessions and three entries, indexes 0 and 1 update and index 2 creates
        // the one with ID 3. The policy for it must be in the message, and GenerateResponse sends
        // none, so its responses cannot add sessions.
        if (uIndex == rvecCryptoSessions.size())
        {
            const auto it =
                std::ranges::find(rMessage.m_vecPolicies, rstEntry.m_uPolicyNumber, &CMikeySecurityPolicy::m_uNumber);
            if (it == rMessage.m_vecPolicies.end())
            {
                JxTrace2(nullptr, g_stMikey,
                         "CMikeyCryptoSessionBundle(static)::ProcessMap-Policy number does not match a policy payload "
                         "in the message");
                return resFE_MIKEY_INVALID_DT;
            }
            rvecCryptoSessions.emplace_back(rpMaterial, static_cast<uint8_t>(uIndex + 1), *it);
        }
        rvecCryptoSessions[uIndex].SetSsrc(rstEntry.m_uSsrc);
        rvecCryptoSessions[uIndex].SetRoc(rstEntry.m_uRoc);
    }
    return resS_OK;
}

// A repeated initiation brings no keys: those from before stay.
JxResult CMikeyCryptoSessionBundle::ProcessKeyData(const CMikeyMessage& rMessage, const CBlob& rblobPreSharedKey,
                                                   std::vector<CMikeyKey>& rvecKeys) const
{
    // Empty key data is what GenerateKemac sends when the exchange has already started.
    if (rMessage.m_blobEncryptedData.IsEmpty())
    {
        rvecKeys = m_pMaterial->m_vecKeys;
        return resS_OK;
    }
    // The algorithms up to this one are no encryption and AES in counter mode; a higher number
    // cannot be decrypted here.
    if (rMessage.m_uEncryptionAlgorithm > CSettings::eEA_AES_CM_128)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::ProcessKemacPayload() invalid encryption algorithm", this);
        return resFE_MIKEY_INVALID_EA;
    }
    // A copy, because the decryption works in place and the message is const.
    CBlob blobKeyData = rMessage.m_blobEncryptedData;
    JxResult res = resS_OK;
    if (rMessage.m_uEncryptionAlgorithm == CSettings::eEA_AES_CM_128)
    {
        res = m_stExchange.CryptKeyData(rblobPreSharedKey, blobKeyData);
    }
    return JxFailed(res) ? res : CMikeyKey::Parse(blobKeyData.Span(), rvecKeys);
}

JxResult CMikeyCryptoSessionBundle::ParseResponse(const CMikeyMessage& rMessage)
{
    JxResult res = ValidateReplyHeader(rMessage, CMessage::eDT_PRE_SHARED_KEY_VERIFICATION);
    if (JxFailed(res))
    {
        return res;
    }
    if (rMessage.m_vecTimestamps.size() > 1)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::GetTimestamp() Multiple timestamp payloads found", this);
        return resFE_MIKEY_UNSPECIFIED_ERROR;
    }
    std::optional<CMikeyIdentity> peerIdentity = m_peerIdentity;
    res = GetPeerIdentity(rMessage, peerIdentity);
    // The first response may tell who the peer is. Once it is known, another identity is refused,
    // while a response without a foreign identity leaves the candidate equal to it and passes.
    if (JxSucceeded(res) && m_peerIdentity && peerIdentity != m_peerIdentity)
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle(%p)::MatchPeerIdentity-Peer identity does not match the one already set.",
                 this);
        res = resFE_MIKEY_INVALID_ID;
    }
    if (JxSucceeded(res))
    {
        // The candidate is passed and not m_peerIdentity, which may still be unset: the key is
        // looked up by the identity the response gives.
        res = CheckVerification(rMessage, peerIdentity);
    }
    // Worked on as a copy, so that a map refused half way leaves the sessions as they were.
    std::vector<CMikeyCryptoSession> vecCryptoSessions = m_vecCryptoSessions;
    if (JxSucceeded(res))
    {
        res = ProcessMap(rMessage, m_pMaterial, vecCryptoSessions);
    }
    if (JxSucceeded(res))
    {
        m_vecCryptoSessions = std::move(vecCryptoSessions);
        m_peerIdentity = std::move(peerIdentity);
    }
    return res;
}

JxResult CMikeyCryptoSessionBundle::ParseError(const CMikeyMessage& rMessage, std::vector<JxResult>& rvecErrors,
                                               std::vector<CMikeySecurityPolicy>& rvecPolicies)
{
    // The next initiation tells everything again.
    m_bKeyExchangeStarted = false;

    JxResult res = ValidateReplyHeader(rMessage, CMessage::eDT_ERROR);
    // A side that has no key to share, or does not trust the time, sends its error without a MAC.
    if (JxSucceeded(res) && rMessage.m_uLastPayload == CMessage::ePT_V &&
        rMessage.m_uMacAlgorithm != CSettings::eMA_NULL)
    {
        // Uses the peer already known, as an error message does not introduce one here.
        res = CheckVerification(rMessage, m_peerIdentity);
    }
    if (JxFailed(res))
    {
        return res;
    }

    const auto IsKnown = [](uint8_t uError) { return JxIsMikeyError(JxMakeMikeyError(uError)); };
    // All numbers are checked before the first is appended, so a refusal leaves both of the
    // caller's vectors untouched.
    if (!std::all_of(rMessage.m_vecuErrors.begin(), rMessage.m_vecuErrors.end(), IsKnown))
    {
        JxTrace2(nullptr, g_stMikey,
                 "CMikeyCryptoSessionBundle (%p) - ::ParseError() error received is not RFC 3830 conformant", this);
        return resFE_MIKEY_UNSPECIFIED_ERROR;
    }
    std::ranges::transform(rMessage.m_vecuErrors, std::back_inserter(rvecErrors), JxMakeMikeyError);
    std::ranges::copy(rMessage.m_vecPolicies, std::back_inserter(rvecPolicies));
    return resS_OK;
}

void CMikeyCryptoSessionBundle::DumpToString(CString& rstrText, bool bIndent) const
{
    CMikeyText text(rstrText, "IMikeyCryptoSessionBundle", this, bIndent);
    // This ID and the RAND below are those of the last exchange. After a refused initiation they
    // can differ from the ones in m_pMaterial, which the sessions go on using.
    text.Add("Crypto session bundle ID = %u\n", m_stExchange.m_uCsbId);
    const bool bSrtp = m_eSecurityProtocol == CMikeySecurityPolicy::eSP_SRTP;
    text.Add("Security Protocol = %s (%u)\n", bSrtp ? "eSP_SRTP" : "Unknown security protocol", m_eSecurityProtocol);
    text.Add("Identities are %sincluded in the messages\n", GetSettings().m_bIdentitiesIncluded ? "" : "NOT ");
    text.AddObject(*m_pMikey);
    text.AddObjects("CryptoSession", m_vecCryptoSessions, "No CryptoSessions.\n");
    text.AddObjects("MikeyKey", m_pMaterial->m_vecKeys, "No Mikey Keys.\n");
    text.AddObject(m_peerIdentity, "No PeerIdentity.\n");
    text.AddBytes("Random:Data", m_stExchange.m_blobRandom);
    text.AddPart(GetSettings());
}

// Checks the V payload. It also vouches for the time of our initiation, so that an old response does not pass.
JxResult CMikeyCryptoSessionBundle::CheckVerification(const CMikeyMessage& rMessage,
                                                      const std::optional<CMikeyIdentity>& rPeerIdentity) const
{
    const bool bMacWanted = GetSettings().m_eMacAlgorithm != CSettings::eMA_NULL;
    // If our settings want a MAC, the message must name the same algorithm. Otherwise a message
    // with a MAC is still checked, and one without passes.
    if (rMessage.m_uLastPayload != CMessage::ePT_V ||
        (bMacWanted && rMessage.m_uMacAlgorithm != GetSettings().m_eMacAlgorithm))
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(%p)::CheckVerification-the message has no MAC", this);
        return resFE_MIKEY_AUTH_FAILURE;
    }
    if (rMessage.m_uMacAlgorithm == CSettings::eMA_NULL)
    {
        return resS_OK;
    }

    const std::optional<CMikeyIdentity>& rLocalIdentity = GetSettings().m_localIdentity;
    if (!rLocalIdentity || !rPeerIdentity)
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle(%p)::CheckVerification-an identity is missing", this);
        return resFE_INVALID_STATE;
    }
    CBlob blobPreSharedKey;
    if (const JxResult res = GetPreSharedKey(rPeerIdentity, blobPreSharedKey); JxFailed(res))
    {
        return res;
    }
    const bool bAuthentic =
        rMessage.CheckMac(m_stExchange.GetAuthenticationKey(blobPreSharedKey),
                          {GetBytes(rLocalIdentity), GetBytes(rPeerIdentity), m_stExchange.GetTimestampBytes()});
    return bAuthentic ? resS_OK : resFE_MIKEY_AUTH_FAILURE;
}

// The first identity that is not ours. Leaves the peer as it is when there is none.
JxResult CMikeyCryptoSessionBundle::GetPeerIdentity(const CMikeyMessage& rMessage,
                                                    std::optional<CMikeyIdentity>& rPeerIdentity) const
{
    const bool bProtected = GetSettings().m_eEncryptionAlgorithm != CSettings::eEA_NULL &&
                            GetSettings().m_eMacAlgorithm != CSettings::eMA_NULL;
    bool bLocalFound = false;
    bool bPeerFound = false;
    for (const CMikeyIdentity& rIdentity : rMessage.m_vecIdentities)
    {
        // Without a local identity this comparison is false for each one, so the first identity in
        // the message becomes the peer.
        const bool bLocal = GetSettings().m_localIdentity == rIdentity;
        // The first match is ours. A second match is taken as the peer if none was found yet,
        // which is the case when both sides use the same identity: L, L gives the peer L.
        if (bLocal && !bLocalFound)
        {
            bLocalFound = true;
        }
        else if (!bPeerFound)
        {
            bPeerFound = true;
            rPeerIdentity = rIdentity;
        }
        else if (bLocal || bProtected)
        {
            JxTrace2(nullptr, g_stMikey,
                     "CMikeyCryptoSessionBundle (%p) - ::GetIdentityPayloads() found two identity payloads and none "
                     "match the local identity",
                     this);
            return resFE_MIKEY_INVALID_ID;
        }
    }
    return resS_OK;
}

bool CMikeyCryptoSessionBundle::IsPreSharedKeyMethodEnabled() const
{
    return (GetSettings().m_uKeyAgreementMethodsEnabled & CSettings::eKAM_PS) != 0;
}

JxResult CMikeyCryptoSessionBundle::GetPreSharedKey(const std::optional<CMikeyIdentity>& rPeerIdentity,
                                                    CBlob& rblobKey) const
{
    const auto IsIn = [&](CMikeyPreSharedKeyCache* pCache) {
        // Only resS_NOT_FOUND counts as a miss; on any other result the search ends here.
        return pCache != nullptr && pCache->GetPreSharedKey(*rPeerIdentity, rblobKey) != resS_NOT_FOUND;
    };
    // The cache of the CMikey comes first, then the one in the bundle's settings, which may be
    // absent. The test for an identity must stand in front, since the lambda dereferences it.
    // Without one the key is left as the caller passed it.
    if (rPeerIdentity && !IsIn(&m_pMikey->GetPreSharedKeyCache()) && !IsIn(GetSettings().m_pPreSharedKeyCache.get()))
    {
        JxTrace2(nullptr, g_stMikey, "CMikeyCryptoSessionBundle (%p) - ::GetPreSharedKey() No key found for identity",
                 this);
        return resFE_FAIL;
    }
    return resS_OK;
}

} // namespace JxTech
