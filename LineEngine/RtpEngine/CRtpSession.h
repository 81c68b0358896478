#pragma once

#include "MediaTransport/PacketSinks.h"
#include "RtpEngine/CRolloverWatch.h"
#include "RtpEngine/CRtpPacketizer.h"
#include "RtpEngine/CRtpParser.h"
#include "RtpEngine/CRtpSequencer.h"
#include "RtpEngine/CRtpSocket.h"
#include "RtpEngine/CRtpStatistics.h"
#include "RtpEngine/CRtpUnpacketizer.h"

namespace JxTech
{

// The network end of an RTP connection, and the two ways of its packets:
//
//     DSP -> packetiser -> socket          socket -> parser -> sequencer -> unpacketiser -> DSP
//
// Those of a secure session are the DSP's to encrypt and to order, and pass as they are.
//
// All but EvRtcpReportDue runs under the media lock.
class CRtpSession final : IPolledSocketMgr, public IRtpOutgoingPacket, public IRtcpIntervalMgr
{
public:
    enum EMode
    {
        eINACTIVE,
        eSEND_ONLY,
        eRECV_ONLY,
        eSEND_RECV,
        eNETWORK_LOOPBACK
    };

    struct SSettings
    {
        uint16_t m_uChannelId;
        uint32_t m_uSessionId;
        IRtpIncomingPacket* m_pPacketCtrl;
        CRtpEncodingConfig m_encodingConfig;
        CSocketAddr m_localAddr; // Its family and port; for port 0 one is looked for from the base port on.
        uint16_t m_uBaseLocalUdpPort;
        CSocketAddr m_peerAddr;
        bool m_bConnectSocket;
        bool m_bSecure;
    };

    JxResult Open(const SSettings& rstSettings, EMode eMode, EEncodingName eEncoding, uint16_t uPtimeMs);
    void Close();

    JxResult Modify(EMode eMode);
    JxResult Modify(EEncodingName eEncoding, uint16_t uPtimeMs);
    // An IPv4 socket gives way to one of IPv6, on the same port, when the local address asks for it.
    JxResult Modify(const CSocketAddr& rLocal, const CSocketAddr& rRemote);
    void SetChannelId(uint16_t uChannelId);
    void SetIncomingPacketDestination(IRtpIncomingPacket* pPacketCtrl) { m_pPacketCtrl = pPacketCtrl; }
    // A secure session passes nothing without keys.
    void SetKeyed(bool bKeyed) { m_bKeyed = bKeyed; }
    // Puts the QoS marks of the outgoing encoding on the socket.
    void ApplyEncodingConfig();
    // The statistics begin anew. The stream that is sent goes on from where it stands, or under another SSRC.
    void InitializeRandomFields(bool bNewSsrc);

    bool IsOpen() const { return m_bOpen; }
    bool IsSecure() const { return m_bSecure; }
    bool LacksKeys() const { return m_bSecure && !m_bKeyed; }
    CRolloverWatch& GetRolloverWatch() { return m_rolloverWatch; } // Of a plain session it sees nothing.
    EMode GetMode() const { return m_eMode; }
    uint32_t GetSessionId() const { return m_uSessionId; }
    int GetSocketHandle() const { return m_socket.GetHandle(); }
    const CSocketAddr& GetBindedAddr() const { return m_socket.GetBoundAddr(); }
    const CSocketAddr& GetPeerAddr() const { return m_socket.GetPeerAddr(); }
    uint16_t GetLastRemoteSrcUdpPort() const { return m_uLastRemoteSrcUdpPort; }
    IRtpIncomingPacket* GetIncomingPacketDestinationPointer() const { return m_pPacketCtrl; }
    CRtpEncodingConfig& GetEncodingConfig() { return m_EncodingConfig; }
    JxResult GetRtpSsrc(uint32_t& ruSsrc) const;
    // Where the stream stands: the random values until a packet has been sent.
    JxResult GetSeqAndTimestamp(uint16_t& ruSequence, uint32_t& ruTimestamp) const;
    void GetMonitoredRtpStatistics(CRtpMonitoredStatistics& rStatistics) const;

    void ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uConnectionId,
                               std::unique_ptr<CRtpPacket> pPacket) override;
    JxResult EvRtcpReportDue(CRtcpSession& rSession) override;

private:
    // The sender that is being heard, and one that would like to be.
    struct SSource
    {
        CSocketAddr m_address;
        uint32_t m_uSsrc;
        std::optional<uint32_t> m_uOtherSsrc;
        uint64_t m_uReservedUntilMs = 0;
    };

    void EvPolledSocketMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    bool ProcessIncomingPacket(std::unique_ptr<CRtpPacket> pPacket, const CSocketAddr& rSender); // False: of no use.
    bool IsHeard(uint32_t uSsrc, const CSocketAddr& rSender);
    void Send(const CRtpPacket& rPacket);
    JxResult MoveToIpv6();

    bool m_bOpen = false;
    EMode m_eMode = eINACTIVE;
    uint16_t m_uChannelId = 0;
    uint32_t m_uSessionId = 0;
    IRtpIncomingPacket* m_pPacketCtrl = nullptr;
    bool m_bConnectSocket = false;
    bool m_bSecure = false;
    bool m_bKeyed = false;
    CRolloverWatch m_rolloverWatch;
    EEncodingName m_eOutgoingEncodingName = eENCODING_NAME_PCMU;
    CRtpEncodingConfig m_EncodingConfig;

    uint32_t m_uSsrc = 0;
    uint16_t m_uInitialSeq = 0;
    uint32_t m_uTimestampOffset = 0; // From the up-time, until a packet has been sent.
    std::optional<SSource> m_stSource;
    uint16_t m_uLastRemoteSrcUdpPort = 0;

    CRtpSocket m_socket{*this};
    CRtpParser m_parser{m_EncodingConfig};
    CRtpSequencer m_sequencer;
    CRtpPacketizer m_packetizer{m_EncodingConfig};
    CRtpUnpacketizer m_unpacketizer{m_EncodingConfig};
    CRtpStatistics m_statistics;
};

} // namespace JxTech
