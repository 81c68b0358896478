#pragma once

#include "Cap/CSingleton.h"
#include "MediaTransport/ConnectionDescriptors.h"
#include "MediaTransport/MediaStatistics.h"
#include "MediaTransport/PacketSinks.h"

namespace JxTech
{

class CT38Session;

// Carries fax relay over UDP, with one session for each DSP channel (from 1).
//
// Any thread may call it. All but the two operations for outgoing packets hold the media lock.
class CT38Connection final : public CSingleton<CT38Connection>, public IT38OutgoingPacket
{
public:
    // What the packets of a session are marked with.
    struct SMarks
    {
        uint8_t m_uTos = 0;
        uint8_t m_uTrafficClass = 0;
        bool m_bUserPriority = false;
        uint8_t m_uUserPriority = 0;
    };

    CT38Connection();
    ~CT38Connection();

    void Initialize(IT38IncomingPacket* pPacketCtrl, uint8_t uTos, uint8_t uTrafficClass, unsigned uChannels);
    // Ends all sessions, after which it may be initialised anew. Nobody hands it outgoing packets any more.
    void Terminate();

    // For the sessions that are opened from now on.
    void SetBasePort(uint16_t uPort);
    void SetTOS(uint8_t uTos);
    void SetTrafficClass(uint8_t uTrafficClass);
    void SetIeee8021QUserPriority(bool bEnable, uint8_t uPriority);

    // Of the descriptor only the mode counts. rLocalAddr gives the port (0: the base port plus the channel) and
    // receives the bound address. Each datagram repeats the uProtectionLevel packets before it.
    JxResult OpenSession(uint16_t uChannelId, uint32_t uSessionId, const CSocketAddr& rPeerAddr,
                         const CRtpLocalConnectionDescriptor& rDescriptor, CSocketAddr& rLocalAddr,
                         uint16_t uProtectionLevel);
    JxResult ModifySession(uint16_t uChannelId, uint32_t uSessionId, const CSocketAddr& rPeerAddr,
                           const CRtpLocalConnectionDescriptor& rDescriptor);
    // The statistics count packets and octets; the rest is 0.
    JxResult CloseSession(uint16_t uChannelId, uint32_t uSessionId, CRtpConnectionStatistics& rStatistics);
    JxResult GetSessionStatistics(uint16_t uChannelId, uint32_t uSessionId, CRtpConnectionStatistics& rStatistics);

    void ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uSessionId, std::span<const uint8_t> ifp,
                               unsigned uDuplicates, ET38FrameType eFrameType) override;
    void RepeatOutgoingPacket(uint16_t uChannelId) override;

private:
    static constexpr uint16_t uDEFAULT_BASE_PORT = 6000;

    CT38Session* GetSession(uint16_t uChannelId) const;
    CT38Session* FindOpenSession(uint16_t uChannelId, uint32_t uSessionId) const;

    std::vector<std::unique_ptr<CT38Session>> m_vecSessions; // Open or not, so that packets need no lock to find one.
    IT38IncomingPacket* m_pPacketCtrl = nullptr;
    SMarks m_stMarks;
    uint16_t m_uBasePort = uDEFAULT_BASE_PORT;
};

} // namespace JxTech
