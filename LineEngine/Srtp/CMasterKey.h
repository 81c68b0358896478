#pragma once

#include "Basic/Result.h"

#include <array>
#include <span>

namespace JxTech
{

inline constexpr unsigned uSRTP_MAX_KEY_SIZE = 32;
inline constexpr unsigned uSRTP_SALT_SIZE = 14;
inline constexpr unsigned uSRTP_MAX_MKI_SIZE = 4;
inline constexpr uint64_t uRTP_MASTER_KEY_MAX_LIFETIME = uint64_t{1} << 48;
inline constexpr uint64_t uRTCP_MASTER_KEY_MAX_LIFETIME = uint64_t{1} << 31;

constexpr bool IsAesKeySize(size_t uSize)
{
    return uSize == 16 || uSize == 24 || uSize == 32;
}

// One master key of SRTP with what it may be used for. Lifetimes and limits count packets.
class CMasterKey
{
public:
    static constexpr uint64_t uNO_LIMIT = ~uint64_t{0};

    JxResult Reset();
    JxResult SetMasterKey(std::span<const uint8_t> key);
    JxResult SetMasterSalt(std::span<const uint8_t> salt); // 14 bytes, or none.
    // New session keys every 2^uExponent packets, at most 2^24; 0: never.
    JxResult SetKeyDerivationRate(unsigned uExponent);
    JxResult SetSrtpLifetime(uint64_t uPackets);
    JxResult SetSrtcpLifetime(uint64_t uPackets);
    JxResult SetFromIndex(uint64_t uIndex);
    JxResult SetToIndex(uint64_t uIndex); // Below the first one, the range wraps.
    JxResult SetMki(std::span<const uint8_t> mki);
    JxResult SetKeyUsageLimit(uint64_t uPackets);

    bool Covers(uint64_t uIndex) const;

    std::array<uint8_t, uSRTP_MAX_KEY_SIZE> m_auKey{};
    unsigned m_uKeySize = 0;
    std::array<uint8_t, uSRTP_SALT_SIZE> m_auSalt{}; // None is the same as zeros.
    unsigned m_uDerivationExponent = 0;
    uint64_t m_uSrtpLifetime = uRTP_MASTER_KEY_MAX_LIFETIME;
    uint64_t m_uSrtcpLifetime = uRTCP_MASTER_KEY_MAX_LIFETIME;
    uint64_t m_uFromIndex = 0;
    uint64_t m_uToIndex = uNO_LIMIT;
    std::array<uint8_t, uSRTP_MAX_MKI_SIZE> m_auMki{};
    uint64_t m_uKeyUsageLimit = uNO_LIMIT;
    uint64_t m_uKeyUsageCnt = 0;
};

} // namespace JxTech
