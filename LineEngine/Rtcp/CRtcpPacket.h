#pragma once

#include "Rtcp/RtcpPackets.h"

namespace JxTech
{

// A compound packet: one datagram, and the single packets in it.
class CRtcpPacket
{
public:
    static constexpr size_t uCAPACITY = 10240;

    // Appends an empty packet for the caller to fill in.
    template <typename TPacket>
    TPacket& Add()
    {
        return static_cast<TPacket&>(*m_vecPackets.emplace_back(std::make_unique<TPacket>()));
    }

    size_t GetPacketCount() const { return m_vecPackets.size(); }
    const CRtcpPacketSingle* GetPacketAt(size_t uIndex) const; // Null beyond the last one.
    // The last one of that type, or null.
    template <typename TPacket>
    const TPacket* Find() const
    {
        return static_cast<const TPacket*>(FindLast(TPacket::eTYPE));
    }

    // From the packets to the datagram, which a failure leaves empty.
    JxResult GenerateBuffer();
    // And back. Packets of an unknown type, or with a bad structure of their own, are passed over.
    JxResult ParseBuffer();

    std::span<const uint8_t> GetBytes() const { return {m_auBuffer, m_uSize}; }
    std::span<uint8_t> GetBuffer() { return m_auBuffer; }
    void SetSize(size_t uSize) { m_uSize = std::min(uSize, uCAPACITY); }

private:
    const CRtcpPacketSingle* FindLast(CRtcpPacketFactory::ERtcpType eType) const;

    std::vector<std::unique_ptr<CRtcpPacketSingle>> m_vecPackets;
    size_t m_uSize = 0;
    uint8_t m_auBuffer[uCAPACITY];
};

} // namespace JxTech
