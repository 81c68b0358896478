/*
 * Protects and unprotects the SRTCP packets of one direction. Sending takes the next index,
 * selects a master key, encrypts, and then authenticates the result together with the index word.
 * Receiving goes the other way round: replay check, key, tag, and decryption only after the tag
 * has matched. Both share the ring of master keys and the session keys derived from one of them,
 * which are kept until the key, the quotient of the index or the settings change. A key is added
 * by MakeRoomForKey followed by AddKey.
 */
#include "Srtp/CSrtcpContext.h"

#include "Cap/ByteCursor.h"

#include <algorithm>
#include <openssl/crypto.h>
#include <utility>

namespace JxTech
{

namespace
{

constexpr size_t uCLEAR_SIZE = 8; // The first header and its SSRC.
constexpr uint32_t uE_BIT = 0x80000000;

// Whether the first RTCP packet of the compound ends before the trailer.
bool HoldsFirstPacket(std::span<const uint8_t> packet, size_t uTrailerSize)
{
    CByteReader reader(packet);
    reader.ReadBytes(2);
    // The length field counts 32-bit words less one, so 6 stands for 28 bytes. The minimum of 8
    // below ensures that the SSRC can be read and that the encrypted part has no negative size.
    const size_t uFirstSize = 4 * (size_t{reader.Read<uint16_t>()} + 1);
    return packet.size() >= std::max(uFirstSize, uCLEAR_SIZE) + uTrailerSize;
}

uint32_t GetSsrc(std::span<const uint8_t> packet)
{
    return CByteReader(packet.subspan(4)).Read<uint32_t>();
}

// Into the bytes that end before uEnd.
template <typename T>
void XorBigEndian(std::span<uint8_t> bytes, size_t uEnd, T value)
{
    // With an end of 14, a 32-bit value goes into bytes 10 to 13 and a 64-bit one into bytes 6 to
    // 13.
    size_t u = uEnd - sizeof value;
    for (const uint8_t uByte : ToBigEndian(value))
    {
        bytes[u++] ^= uByte;
    }
}

} // namespace

CSrtcpContext::~CSrtcpContext()
{
    // A plain memset just before the end of the object could be optimized away, and the keys would
    // stay in memory.
    OPENSSL_cleanse(&m_stState, sizeof m_stState);
}

SSrtpContextState CSrtcpContext::GetState() const
{
    SSrtpContextState stState = m_stState;
    // Reports 0 while authentication is off. The stored length is kept for when it is switched on
    // again.
    stState.m_stConfig.m_uAuthTagLength = GetTagLength();
    return stState;
}

SSrtpConfig& CSrtcpContext::ChangeConfig()
{
    // Makes SelectKey derive again. Changes have to be made before the next packet; later ones
    // through a kept reference would not reach the session keys.
    m_pCurrentKey = nullptr;
    return m_stState.m_stConfig;
}

unsigned CSrtcpContext::GetTagLength() const
{
    return m_stState.m_stConfig.m_bAuthentication ? m_stState.m_stConfig.m_uAuthTagLength : 0;
}

void CSrtcpContext::MakeRoomForKey()
{
    m_stState.m_bKeyPending = true;
    // SelectKey goes back from the newest key by this count, so lowering it hides the oldest one.
    // Without this step AddKey would count beyond the size of a full ring.
    m_stState.m_uMasterKeys = std::min(m_stState.m_uMasterKeys, SSrtpContextState::uMAX_MASTER_KEYS - 1);
}

void CSrtcpContext::AddKey(const CMasterKey& rKey)
{
    m_stState.m_aMasterKeys[m_stState.m_uNextSlot] = rKey;
    m_stState.m_uNextSlot = (m_stState.m_uNextSlot + 1) % SSrtpContextState::uMAX_MASTER_KEYS;
    ++m_stState.m_uMasterKeys;
    m_stState.m_bKeyPending = false;
    m_pCurrentKey = nullptr; // It may have had that slot.
}

JxResult CSrtcpContext::Protect(ISrtpProtect::SPacket& rstPacket)
{
    const auto [in, out] = rstPacket;
    if (!HoldsFirstPacket(in, 0) || out.size() < in.size() + GetOverhead())
    {
        return resFE_INVALID_ARGUMENT;
    }

    SSrtpConfig& rstConfig = m_stState.m_stConfig;
    // The index is used up before anything can fail. A failure then leaves a gap in the numbers
    // and not the same key stream for two packets.
    const uint32_t uIndex = std::exchange(m_uNextIndex, (m_uNextIndex + 1) & uINDEX_MASK);
    if (const JxResult res = SelectKey(uIndex, {}, true); JxFailed(res))
    {
        return res;
    }
    if (const JxResult res = Transform(in, out.data(), uIndex, rstConfig.m_bEncryption); JxFailed(res))
    {
        return res;
    }

    CSpanWriter trailer(out.subspan(in.size()));
    // Index 5 of an encrypted packet is written as 0x80000005.
    trailer.Write(uIndex | (rstConfig.m_bEncryption ? uE_BIT : 0));
    Tag auTag{};
    // The tag covers the encrypted packet and the index word, so both must be in place by now. The
    // MKI follows outside of it.
    if (const JxResult res = Authenticate(out.first(in.size() + sizeof uIndex), auTag); JxFailed(res))
    {
        return res;
    }
    trailer.WriteBytes({m_stState.m_auMki.data(), rstConfig.m_uMkiLength});
    trailer.WriteBytes({auTag.data(), GetTagLength()});

    rstPacket.m_out = out.first(in.size() + GetOverhead());
    rstConfig.m_uSrtcpIndex = uIndex;
    m_stState.m_uSsrc = GetSsrc(in);
    // The packet is complete at this point, even if the result reports the usage limit.
    return CountKeyUsage(uIndex);
}

JxResult CSrtcpContext::Unprotect(ISrtpProtect::SPacket& rstPacket)
{
    const auto [in, out] = rstPacket;
    // The first test also keeps the subtraction in the second from going below zero.
    if (!HoldsFirstPacket(in, GetOverhead()) || out.size() < in.size() - GetOverhead())
    {
        return resFE_INVALID_ARGUMENT;
    }

    SSrtpConfig& rstConfig = m_stState.m_stConfig;
    CByteReader reader(in);
    const auto packet = reader.ReadBytes(in.size() - GetOverhead());
    const uint32_t uWord = reader.Read<uint32_t>();
    const uint32_t uIndex = uWord & uINDEX_MASK;
    const auto mki = reader.ReadBytes(rstConfig.m_uMkiLength);
    const auto tag = reader.GetRest();

    // Only works out a candidate for the window; nothing is recorded yet.
    if (!m_replayList.Check(uIndex))
    {
        return resFE_SRTP_REPLAYED;
    }
    if (const JxResult res = SelectKey(uIndex, mki, false); JxFailed(res))
    {
        return res;
    }
    if (rstConfig.m_bAuthentication)
    {
        Tag auTag{};
        if (JxFailed(Authenticate(in.first(packet.size() + sizeof uWord), auTag)) ||
            CRYPTO_memcmp(auTag.data(), tag.data(), tag.size()) != 0)
        {
            return resFE_SRTP_AUTHENTICATION;
        }
        // Before the tag has matched, a forged index could push the window ahead and shut out real
        // packets.
        m_replayList.Add();
    }

    rstPacket.m_out = out.first(packet.size());
    rstConfig.m_uSrtcpIndex = uIndex;
    m_stState.m_uSsrc = GetSsrc(in);
    // A packet without the E bit is copied as it is, even while encryption is on.
    return Transform(packet, out.data(), uIndex, rstConfig.m_bEncryption && (uWord & uE_BIT) != 0);
}

JxResult CSrtcpContext::SelectKey(uint32_t uIndex, std::span<const uint8_t> mki, bool bSending)
{
    constexpr unsigned uRING = SSrtpContextState::uMAX_MASTER_KEYS;

    for (unsigned uAge = 1; uAge <= m_stState.m_uMasterKeys; ++uAge)
    {
        // Age 1 is the newest key. Adding the ring size keeps the unsigned difference from going
        // below zero when the next slot is 0.
        CMasterKey& rKey = m_stState.m_aMasterKeys[(m_stState.m_uNextSlot + uRING - uAge) % uRING];
        if (!rKey.Covers(uIndex) || !std::equal(mki.begin(), mki.end(), rKey.m_auMki.begin()))
        {
            continue;
        }
        if (bSending && rKey.m_uKeyUsageCnt >= rKey.m_uSrtcpLifetime)
        {
            // An expired key ends the search; there is no falling back to an older one. Receiving
            // has no such limit.
            return resFE_SRTP_KEY_EXPIRED;
        }

        m_stState.m_auMki = rKey.m_auMki;
        // With an exponent of 4, index 35 gives 2, and new session keys are due at index 48. An
        // exponent of 0 keeps the quotient at 0.
        const uint64_t uQuotient = rKey.m_uDerivationExponent == 0 ? 0 : uIndex >> rKey.m_uDerivationExponent;
        if (&rKey == m_pCurrentKey && uQuotient == m_uQuotient)
        {
            return resS_OK;
        }
        const JxResult res = DeriveSessionKeys(rKey, uQuotient);
        // After a failure the session keys may be half replaced, so the next packet must derive
        // them again.
        m_pCurrentKey = JxSucceeded(res) ? &rKey : nullptr;
        m_uQuotient = uQuotient;
        return res;
    }
    return m_stState.m_uMasterKeys == 0 ? resFE_SRTP_NO_MASTER_KEY : resFE_SRTP_NO_FITTING_KEY;
}

// RFC 3711, 4.3.
JxResult CSrtcpContext::DeriveSessionKeys(const CMasterKey& rKey, uint64_t uQuotient)
{
    const struct
    {
        uint64_t m_uLabel;
        std::span<uint8_t> m_key;
    } astKeys[] = {{3, {m_stState.m_auEncryptionKey.data(), m_stState.m_stConfig.m_uEncryptionKeyLength}},
                   {4, {m_stState.m_auAuthKey.data(), m_stState.m_stConfig.m_uAuthKeyLength}},
                   {5, m_stState.m_auSalt}};

    for (const auto& [uLabel, key] : astKeys)
    {
        Iv auIv{};
        std::ranges::copy(rKey.m_auSalt, auIv.begin());
        // The label lands in byte 7 and the quotient in the bytes up to 13. The last two bytes
        // stay zero as the block counter.
        XorBigEndian(auIv, uSRTP_SALT_SIZE, uLabel << 48 | uQuotient);
        // Encrypting zeros yields the bare key stream, which is the session key.
        std::ranges::fill(key, 0);
        if (const JxResult res = RunCounterMode({rKey.m_auKey.data(), rKey.m_uKeySize}, auIv, key, key.data());
            JxFailed(res))
        {
            return res;
        }
    }
    return resS_OK;
}

JxResult CSrtcpContext::RunCounterMode(std::span<const uint8_t> key, const Iv& rauIv, std::span<const uint8_t> in,
                                       uint8_t* puOut)
{
    unsigned uBlocks = 0;
    unsigned uTail = 0;
    const bool bDone = JxSucceeded(m_aes.Begin(CCipher::eACTION_ENCRYPT, CCipher::eMODE_CTR, key.data(),
                                               static_cast<unsigned>(key.size()), rauIv.data(), CAes::uBLOCK_SIZE)) &&
                       JxSucceeded(m_aes.Update(in.data(), static_cast<unsigned>(in.size()), puOut, &uBlocks)) &&
                       JxSucceeded(m_aes.End(puOut + uBlocks, &uTail));
    return bDone ? resS_OK : resFE_FAIL;
}

// RFC 3711, 4.1.1. Counter mode is the same in both directions.
JxResult CSrtcpContext::Transform(std::span<const uint8_t> packet, uint8_t* puOut, uint32_t uIndex, bool bCipher)
{
    // The output may overlap the input or be the same buffer, which memcpy does not allow.
    std::memmove(puOut, packet.data(), packet.size());
    if (!bCipher || packet.size() == uCLEAR_SIZE)
    {
        return resS_OK;
    }

    Iv auIv{};
    std::ranges::copy(m_stState.m_auSalt, auIv.begin());
    // The SSRC goes into bytes 4 to 7 and the index into bytes 10 to 13, so each packet of a
    // sender starts its own key stream.
    XorBigEndian(auIv, 8, GetSsrc(packet));
    XorBigEndian(auIv, uSRTP_SALT_SIZE, uIndex);
    const std::span<uint8_t> secret(puOut + uCLEAR_SIZE, packet.size() - uCLEAR_SIZE);
    return RunCounterMode({m_stState.m_auEncryptionKey.data(), m_stState.m_stConfig.m_uEncryptionKeyLength}, auIv,
                          secret, secret.data());
}

JxResult CSrtcpContext::Authenticate(std::span<const uint8_t> portion, Tag& rauTag)
{
    // Without authentication the tag stays untouched, and its length counts as 0 when Protect
    // writes it.
    const bool bDone = !m_stState.m_stConfig.m_bAuthentication ||
                       (JxSucceeded(m_mac.Begin(m_stState.m_auAuthKey.data(), m_stState.m_stConfig.m_uAuthKeyLength)) &&
                        JxSucceeded(m_mac.Update(portion.data(), static_cast<unsigned>(portion.size()))) &&
                        JxSucceeded(m_mac.End(rauTag.data())));
    return bDone ? resS_OK : resFE_FAIL;
}

JxResult CSrtcpContext::CountKeyUsage(uint32_t uIndex)
{
    // Valid only after SelectKey has succeeded for this packet.
    CMasterKey& rKey = *m_pCurrentKey;
    if (++rKey.m_uKeyUsageCnt < rKey.m_uKeyUsageLimit)
    {
        return resS_OK;
    }
    uint64_t uLimit = rKey.m_uKeyUsageLimit;
    if (m_pfnKeyUsage != nullptr)
    {
        m_pfnKeyUsage(uIndex, m_pKeyUsageOpaque, uLimit);
    }
    // A limit left unchanged is lifted, so it is reported once and not again with each packet. The
    // count goes on: after a limit of 1000, a new one of 1500 is reported 500 packets later.
    rKey.SetKeyUsageLimit(uLimit == rKey.m_uKeyUsageLimit ? CMasterKey::uNO_LIMIT : uLimit);
    return resSW_SRTP_KEY_USAGE_LIMIT;
}

} // namespace JxTech
