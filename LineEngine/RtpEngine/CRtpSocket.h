#pragma once

#include "MediaTransport/CPollMediaSocket.h"
#include "MediaTransport/CRtpPacket.h"
#include "Network/CUdpSocket.h"
#include "RtpEngine/CRtpEncodingConfig.h"

namespace JxTech
{

// The UDP socket of an RTP session, in the media poll set while it is open. It never waits: what does not fit is lost.
class CRtpSocket
{
public:
    explicit CRtpSocket(IPolledSocketMgr& rMgr) : m_rMgr(rMgr) {}
    ~CRtpSocket() { Close(); }

    // Binds the port, or the first free one of those that follow at distances of two: RTCP takes the ones between.
    // A machine without IPv6 gives an IPv4 socket.
    JxResult Open(CSocketAddr::EAddressFamily eFamily, uint16_t uPort, unsigned uFurtherPorts);
    void Close();

    // Nothing is sent to an address that is not usable. bConnect: nobody but a usable peer is heard.
    JxResult SetPeer(const CSocketAddr& rPeer, bool bConnect);
    void SetMarks(CRtpEncodingConfig::SMarks stMarks);

    int GetHandle() const { return m_socket.GetHandle(); }
    const CSocketAddr& GetBoundAddr() const { return m_boundAddr; }
    const CSocketAddr& GetPeerAddr() const { return m_peerAddr; }
    bool IsPeer(const CSocketAddr& rSender) const;

    void Send(const CRtpPacket& rPacket) { Send(rPacket.GetBytes()); }
    // Firewalls and routers on the way, our own too, let in only who has been sent something (RFC 6263, 4.1).
    void OpenWay();
    // False when no datagram waits. Without a packet to put it in, it is read and dropped.
    bool Receive(CRtpPacket* pPacket, CSocketAddr& rSender);

private:
    void Send(std::span<const uint8_t> datagram);
    JxResult Bind(CSocketAddr::EAddressFamily eFamily, uint16_t uPort, unsigned uFurtherPorts);

    IPolledSocketMgr& m_rMgr;
    CUdpSocket m_socket;
    CSocketAddr m_boundAddr;
    CSocketAddr m_peerAddr;
    bool m_bWatched = false;
    bool m_bSends = false;
};

} // namespace JxTech
