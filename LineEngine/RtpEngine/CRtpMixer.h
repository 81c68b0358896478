#pragma once

#include "RtpEngine/CRtpSession.h"

namespace JxTech
{

// A conference of one line and two G.711 sessions of its channel. Each packet of 30 ms from the line makes one for
// every party: the sum of the other two.
//
// The caller holds the media lock. Sessions come and go only while it does not mix.
class CRtpMixer final : public IRtpOutgoingPacket
{
public:
    CRtpMixer();
    ~CRtpMixer(); // Ends the conference, and gives the sessions their destinations back.

    // The way to the line.
    JxResult SetEndSystemTransport(IRtpIncomingPacket* pTransport);
    // What the session, an inactive one, receives comes here from now on.
    JxResult AddSession(CRtpSession* pSession, EEncodingName eOutgoingEncoding);
    JxResult RemoveSession(CRtpSession* pSession);
    bool HasSession(const CRtpSession& rSession) const;

    JxResult ConferenceIn();
    JxResult ConferenceOut(); // Makes the sessions inactive.
    // On hold the line neither hears nor is heard.
    void HoldLocalParticipant(bool bHold) { m_bLineOnHold = bHold; }

    void ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                               std::unique_ptr<CRtpPacket> pPacket) override;

private:
    class CMixerEndSystem;

    std::vector<std::unique_ptr<CMixerEndSystem>> m_vecEndSystems;
    IRtpIncomingPacket* m_pIEndSystemTransport = nullptr;
    bool m_bConferencing = false;
    bool m_bLineOnHold = false;

    // Of the stream to the line.
    const uint32_t m_uSsrc;
    uint16_t m_uSequence = 0;
    uint32_t m_uTimestamp = 0;
};

} // namespace JxTech
