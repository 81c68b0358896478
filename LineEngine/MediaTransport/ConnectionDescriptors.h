#pragma once

#include "MediaTransport/Encodings.h"
#include "Network/CSocketAddr.h"

#include <vector>

namespace JxTech
{

inline constexpr uint8_t uFLASH_EVENT = 16; // A hook flash among the telephone events of RFC 4733.

enum EConnectionMode : uint32_t
{
    MODE_UNDEFINED,
    MODE_SEND_ONLY,
    MODE_RECV_ONLY,
    MODE_SEND_RECV,
    MODE_INACTIVE,
    MODE_NETWORK_LOOPBACK, // What arrives goes back to the peer.
    MODE_DATA              // For T.38 the same as MODE_SEND_RECV; RTP refuses it.
};

// What a call wants of its end of a media connection.
class CRtpLocalConnectionDescriptor
{
public:
    // The name of a codec in traces and call properties; empty for a value that is none.
    static const char* ConvertAlgo(ECompressionAlgorithm eAlgorithm);

    EConnectionMode m_eMode = MODE_INACTIVE;
    uint16_t m_uMinPtimeMs = 20;
    uint16_t m_uMaxPtimeMs = 30;
    uint16_t m_uSelectedPtimeMs = 0;                                                      // The engine's answer.
    std::vector<ECompressionAlgorithm> m_vecAlgorithms{eALGORITHM_PCMU, eALGORITHM_G723}; // The preferred one first.
    CSocketAddr m_localAddr;
};

// The peer's address and port.
using CRtpRemoteConnectionDescriptor = CSocketAddr;

// Whether media can be sent there.
inline bool IsUsablePeer(const CSocketAddr& rAddress)
{
    return rAddress.IsValidAddress() && rAddress.GetPort() != 0;
}

} // namespace JxTech
