#pragma once

#include "Crypto/CAes.h"
#include "Crypto/CHMac.h"
#include "Srtp/CReplayList.h"
#include "Srtp/ISrtp.h"

namespace JxTech
{

// One direction of SRTCP: its settings and master keys, and the session keys that come from them.
//
// A protected packet is: 8 bytes in the clear, the rest encrypted, the E bit with the index, the MKI, the tag.
class CSrtcpContext
{
public:
    static constexpr uint32_t uINDEX_MASK = 0x7FFFFFFF;
    static constexpr unsigned uMAX_TAG_SIZE = 20;

    CSrtcpContext() = default;
    ~CSrtcpContext();

    SSrtpContextState GetState() const;
    // The session keys are derived anew for the next packet.
    SSrtpConfig& ChangeConfig();
    unsigned GetOverhead() const { return sizeof(uint32_t) + m_stState.m_stConfig.m_uMkiLength + GetTagLength(); }

    // Of a full ring the oldest key is out of use from here on.
    void MakeRoomForKey();
    void AddKey(const CMasterKey& rKey);

    JxResult Protect(ISrtpProtect::SPacket& rstPacket);
    JxResult Unprotect(ISrtpProtect::SPacket& rstPacket);

    // For sending.
    uint32_t m_uNextIndex = 0;
    ISrtpCfg::KeyUsageCallback m_pfnKeyUsage = nullptr;
    void* m_pKeyUsageOpaque = nullptr;
    // For receiving.
    CReplayList m_replayList{uINDEX_MASK};

private:
    using Iv = std::array<uint8_t, CAes::uBLOCK_SIZE>;
    using Tag = std::array<uint8_t, uMAX_TAG_SIZE>;

    unsigned GetTagLength() const;
    // With an empty MKI any key will do.
    JxResult SelectKey(uint32_t uIndex, std::span<const uint8_t> mki, bool bSending);
    JxResult DeriveSessionKeys(const CMasterKey& rKey, uint64_t uQuotient);
    JxResult RunCounterMode(std::span<const uint8_t> key, const Iv& rauIv, std::span<const uint8_t> in, uint8_t* puOut);
    JxResult Transform(std::span<const uint8_t> packet, uint8_t* puOut, uint32_t uIndex, bool bCipher);
    JxResult Authenticate(std::span<const uint8_t> portion, Tag& rauTag);
    JxResult CountKeyUsage(uint32_t uIndex);

    SSrtpContextState m_stState;
    CMasterKey* m_pCurrentKey = nullptr; // Where the session keys come from, with the quotient of the index.
    uint64_t m_uQuotient = 0;
    CAes m_aes;
    CSha1Mac m_mac;
};

} // namespace JxTech
