#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

// A response that has left, as its text and its way. The packet is many times larger, and shares the text of its
// request.
class CPackedResponse
{
public:
    explicit CPackedResponse(const CSipPacket& rResponse);

    CSipPacketPtr Unpack() const; // Null: it is longer than a message can be.
    size_t GetTextSize() const { return m_text.size(); }

private:
    std::string m_text;
    const CSocketAddr m_localAddr;
    const CSocketAddr m_peerAddr;
    const std::unique_ptr<CSipUri> m_pNextHopUri; // Only for a new connection.
    const ESipTransport m_eTransport;
    const bool m_bAuthenticatedConnection;
    const uint32_t m_uPersistentConnectionId;
    const int m_nQualityOfService;
};

} // namespace JxTech
