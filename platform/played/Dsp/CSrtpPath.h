#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

struct srtp_ctx_t_;

namespace JxTech::PlayedDsp
{

// One direction of a channel's SRTP. While it is protected and has no key, nothing passes.
class CSrtpPath
{
public:
    using TKey = std::array<uint8_t, 30>; // The master key, then its salt.
    static constexpr size_t uTRAILER_ROOM = 144;

    explicit CSrtpPath(bool bSending) : m_bSending(bSending) {}

    // Bit 0 of the suite is AES-CM-128, bit 2 HMAC-SHA1-80.
    void Configure(bool bProtected, uint16_t uSuite);
    void SetKey(const TKey& rKey);
    void Forget();

    // In place; the sender has uTRAILER_ROOM behind the packet. Answers the new size, 0 for a packet that is refused.
    size_t Pass(uint8_t* puPacket, size_t uSize);

private:
    struct SFree
    {
        void operator()(srtp_ctx_t_* pSession) const;
    };

    void CreateSession();

    const bool m_bSending;
    bool m_bProtected = false;
    bool m_bHasKey = false;
    uint16_t m_uSuite = 0;
    TKey m_key{};
    std::unique_ptr<srtp_ctx_t_, SFree> m_upSession;
};

} // namespace JxTech::PlayedDsp
