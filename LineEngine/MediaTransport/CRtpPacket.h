#pragma once

#include "Cap/ByteCursor.h"

#include <memory>

namespace JxTech
{

inline constexpr unsigned RTP_RAW_PACKET_SIZE = 1024;
inline constexpr unsigned RTP_FIX_HEADER_SIZE = 12;

// One packet on its way between a DSP and the network: a header, then the payload, in a buffer of the packet pool.
//
// It has one holder at a time. Deleting it gives it back to the pool, from any thread.
class CRtpPacket final
{
public:
    // The bits of the header's first byte.
    static constexpr uint8_t uVERSION_MASK = 0xC0;
    static constexpr uint8_t uVERSION_2 = 0x80;
    static constexpr uint8_t uPADDING = 0x20;
    static constexpr uint8_t uEXTENSION = 0x10;
    static constexpr uint8_t uCSRC_COUNT_MASK = 0x0F;

    // Room for a fixed header, not filled in, and no payload. Null when the pool is empty.
    static std::unique_ptr<CRtpPacket> Allocate();
    static void operator delete(void* pPacket);

    CRtpPacket(const CRtpPacket&) = delete;
    CRtpPacket& operator=(const CRtpPacket&) = delete;

    uint8_t* BeginHeader() { return m_auRaw; }
    uint8_t* BeginPayload() { return m_auRaw + m_uHeaderSize; }
    unsigned GetHeaderSize() const { return m_uHeaderSize; }
    unsigned GetPayloadSize() const { return m_uSize - m_uHeaderSize; }
    unsigned GetSize() const { return m_uSize; }
    std::span<const uint8_t> GetBytes() const { return {m_auRaw, m_uSize}; }
    std::span<const uint8_t> GetPayload() const { return GetBytes().subspan(m_uHeaderSize); }

    // All of these answer false, and change nothing, for what does not fit.
    //
    // The size of header and payload together. What is shorter than a header (fax data may be) has no payload.
    bool Resize(size_t uSize);
    bool SetHeaderSize(size_t uSize);
    bool Assign(std::span<const uint8_t> bytes);
    bool Append(std::span<const uint8_t> bytes);
    bool ErasePayloadFront(size_t uSize);

    // A version 2 header without marker, padding, extension or contributing sources, and no payload.
    void WriteHeader(uint8_t uPayloadType, uint16_t uSequence, uint32_t uTimestamp, uint32_t uSsrc);

    bool GetMarker() const { return (m_auRaw[1] & uMARKER) != 0; }
    uint8_t GetPayloadType() const { return m_auRaw[1] & ~uMARKER; }
    uint16_t GetSequence() const { return Field<uint16_t>(2); }
    uint32_t GetTimestamp() const { return Field<uint32_t>(4); }
    uint32_t GetSsrc() const { return Field<uint32_t>(8); }

    void SetMarker(bool bMarker) { m_auRaw[1] = GetPayloadType() | (bMarker ? uMARKER : 0); }
    void SetPayloadType(uint8_t uPayloadType) { m_auRaw[1] = (m_auRaw[1] & uMARKER) | (uPayloadType & ~uMARKER); }
    void SetSequence(uint16_t uSequence) { SetField(2, uSequence); }
    void SetTimestamp(uint32_t uTimestamp) { SetField(4, uTimestamp); }
    void SetSsrc(uint32_t uSsrc) { SetField(8, uSsrc); }

private:
    static constexpr uint8_t uMARKER = 0x80;

    CRtpPacket() = default;
    static void* operator new(size_t uSize) noexcept;

    template <typename T>
    T Field(size_t uOffset) const
    {
        return CByteReader({m_auRaw + uOffset, sizeof(T)}).Read<T>();
    }

    template <typename T>
    void SetField(size_t uOffset, T value)
    {
        std::memcpy(m_auRaw + uOffset, ToBigEndian(value).data(), sizeof(T));
    }

    unsigned m_uHeaderSize = RTP_FIX_HEADER_SIZE;
    unsigned m_uSize = RTP_FIX_HEADER_SIZE;
    uint8_t m_auRaw[RTP_RAW_PACKET_SIZE];
};

} // namespace JxTech
