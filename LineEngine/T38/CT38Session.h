#pragma once

#include "MediaTransport/CPollMediaSocket.h"
#include "Network/CUdpSocket.h"
#include "T38/CT38.h"
#include "T38/CT38Connection.h"

#include <optional>

namespace JxTech
{

// The UDP socket of one channel's fax. What arrives is passed on undecoded.
//
// Any thread may hand it packets to send, open or not. For all else the caller holds the media lock.
class CT38Session final : IPolledSocketMgr
{
public:
    enum EMode
    {
        eINACTIVE,
        eSEND_ONLY,
        eRECV_ONLY,
        eSEND_RECV,
        eLOOPBACK
    };

    struct SSettings
    {
        IT38IncomingPacket* m_pPacketCtrl;
        uint16_t m_uChannelId;
        uint32_t m_uSessionId;
        uint16_t m_uProtectionLevel;
        uint16_t m_uLocalPort;
        CT38Connection::SMarks m_stMarks;
    };

    ~CT38Session() { Close(); }

    // The socket has the family of the peer.
    JxResult Open(const SSettings& rstSettings, const CSocketAddr& rPeerAddr, EMode eMode, CSocketAddr& rLocalAddr);
    void Modify(const CSocketAddr& rPeerAddr, EMode eMode);
    void Close();

    bool IsOpen() const { return m_bOpen; }
    uint32_t GetSessionId() const { return m_stSettings.m_uSessionId; }
    CRtpConnectionStatistics GetStatistics() const;

    void ProcessOutgoingPacket(std::span<const uint8_t> ifp, unsigned uDuplicates,
                               IT38OutgoingPacket::ET38FrameType eFrameType);
    void RepeatOutgoingPacket();

private:
    void EvPolledSocketMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    bool IsHeard(std::span<const uint8_t> datagram, const CSocketAddr& rSender);
    bool TakeIncoming(std::span<const uint8_t> datagram); // Whether it is for the line.
    JxResult OpenSocket(CSocketAddr::EAddressFamily eFamily, CSocketAddr& rLocalAddr);
    bool Sends() const { return m_eMode == eSEND_ONLY || m_eMode == eSEND_RECV; }
    void Send(std::span<const uint8_t> datagram);

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE}; // After the media lock; whoever writes holds it.
    bool m_bOpen = false;
    EMode m_eMode = eINACTIVE;
    SSettings m_stSettings{};
    CSocketAddr m_peerAddr;
    std::optional<uint16_t> m_uPeerSequence; // Once something has come from that address. Under the media lock.
    CUdpSocket m_socket;
    CT38 m_t38;
    CBlob m_blobToRetransmit; // Empty when the last packet is not to be repeated.
    CRtpConnectionStatistics m_statistics;
};

} // namespace JxTech
