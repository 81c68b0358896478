#pragma once

#include "Cap/CBlob.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

// One datagram between a master and a slave, or one timestamp of the device.
//
//     "TLQ"  number (1)  sequence (4)  timestamp (8)  length of the payload (4)  payload
class CClkSyncPacket
{
public:
    static constexpr uint32_t uTAG = 'T' << 24 | 'L' << 16 | 'Q' << 8;

    enum EType : uint32_t
    {
        // From a slave.
        eREGISTRATION_REQUESTED = uTAG | 1, // With its MAC address, unless it polls.
        eUNREGISTRATION_REQUESTED,
        eREGISTRATION_CANCELLED_ACK,
        // From a master.
        eREGISTRATION_ACCEPTED,
        eREGISTRATION_DENIED,
        eREGISTRATION_CANCELLED,
        eUNREGISTRATION_ACK,
        // From the device, never from the network.
        eLOCAL_TIMESTAMP,
        eREMOTE_TIMESTAMP
    };

    bool IsTimestamp() const { return m_eType == eLOCAL_TIMESTAMP || m_eType == eREMOTE_TIMESTAMP; }
    bool IsValid() const;

    CBlob ToBlob() const;
    // A payload whose length is not the announced one is left out.
    JxResult FromBlob(std::span<const uint8_t> datagram);

    // Type and sequence number tell packets apart.
    bool operator==(const CClkSyncPacket& rOther) const { return GetKey() == rOther.GetKey(); }
    bool operator<(const CClkSyncPacket& rOther) const { return GetKey() < rOther.GetKey(); }

    EType m_eType{};
    uint32_t m_uSequence = 0;
    uint64_t m_uTimestampUs = 0;
    CSocketAddr m_peer = {}; // Where it comes from, or goes to.
    CBlob m_blobPayload = {};

private:
    std::pair<EType, uint32_t> GetKey() const { return {m_eType, m_uSequence}; }
};

} // namespace JxTech
