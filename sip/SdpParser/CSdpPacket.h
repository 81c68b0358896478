#pragma once

#include "SdpParser/CSdpLevelSession.h"

namespace JxTech
{

// The SDP body of a message.
class CSdpPacket
{
public:
    // Reads one description and validates it; the cursor ends on its NUL or on the next description.
    // Success tells that the text could be read, IsValid() whether it can be used. A failure leaves an empty packet.
    JxResult Parse(const char*& rpc);
    bool Validate() { return m_session.Validate(); }
    bool IsValid() const { return m_session.IsValid(); }
    void Reset() { m_session.Reset(); }
    void Serialize(CBlob& rblob) const { m_session.Serialize(rblob); }

    bool operator==(const CSdpPacket&) const = default;

    CSdpLevelSession m_session;
};

} // namespace JxTech
