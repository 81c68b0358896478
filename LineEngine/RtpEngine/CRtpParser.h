#pragma once

#include "MediaTransport/CRtpPacket.h"
#include "RtpEngine/CRtpEncodingConfig.h"

namespace JxTech
{

// Checks RTP headers: version 2, and no extension.
class CRtpParser
{
public:
    explicit CRtpParser(const CRtpEncodingConfig& rConfig) : m_rConfig(rConfig) {}

    // Finds the payload of a datagram from the network. False for one without any, or of a type that is not expected.
    // An encrypted packet keeps its padding, which only the DSP can read.
    bool Parse(CRtpPacket& rPacket, bool bEncrypted) const;
    // Reports a packet from the DSP whose header is none.
    static void Format(const CRtpPacket& rPacket);

private:
    const CRtpEncodingConfig& m_rConfig;
};

} // namespace JxTech
