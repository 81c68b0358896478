#include "RtpEngine/CRtpSocket.h"

#include "MediaTransport/IRtpCtrl.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <sys/socket.h>
#include <utility>

// "CUdpSocket::Operation() - Success" or "Fail", and the text.
#define TRACE_SOCKET(operation, result, format, ...)                                                                   \
    VornDiagnosticTrace(ePACKAGE_RTP, eTRACE_DEBUG, "CUdpSocket::" operation "() - %s" format,                         \
                        JxSucceeded(result) ? "Success" : "Fail" __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

JxResult CRtpSocket::Open(CSocketAddr::EAddressFamily eFamily, uint16_t uPort, unsigned uFurtherPorts)
{
    JxResult res = m_socket.Create(eFamily);
    if (res != resFE_TAVIKFW_NET_SOCK_RESOURCES && JxFailed(res) && eFamily == CSocketAddr::eINET6)
    {
        eFamily = CSocketAddr::eINET;
        res = m_socket.Create(eFamily);
    }
    TRACE_SOCKET("Create", res, "");

    res = JxFailed(res) ? res : m_socket.SetBlocking(false);
    res = JxFailed(res) ? res : Bind(eFamily, uPort, uFurtherPorts);
    if (JxSucceeded(res))
    {
        res = JxSucceeded(m_socket.SetUdpChecksum(false)) ? resS_OK : resFE_RTP_UDP_CHECKSUM;
        TRACE_SOCKET("SetUdpChecksum", res, "");
    }
    res = JxFailed(res) ? res : CPollMediaSocket::Instance()->Watch(GetHandle(), m_rMgr);

    m_bWatched = JxSucceeded(res);
    if (!m_bWatched)
    {
        m_socket.Close();
    }
    return res;
}

JxResult CRtpSocket::Bind(CSocketAddr::EAddressFamily eFamily, uint16_t uPort, unsigned uFurtherPorts)
{
    CSocketAddr address = CSocketAddr::AnyAddress(eFamily);
    JxResult res = resFE_FAIL;
    for (unsigned u = uPort; u <= std::min(uPort + 2 * uFurtherPorts, 0xFFFFu) && JxFailed(res); u += 2)
    {
        address.SetPort(static_cast<uint16_t>(u));
        res = m_socket.Bind(&address, &m_boundAddr);
    }
    TRACE_SOCKET("Bind", res, " - %s:%d%s", address.GetAddress(true).CStr(), address.GetPort(),
                 JxFailed(res) ? ")" : "");
    return res;
}

void CRtpSocket::Close()
{
    if (std::exchange(m_bWatched, false))
    {
        CPollMediaSocket::Instance()->UnregisterSocket(GetHandle(), nullptr);
        const JxResult res = m_socket.Close();
        TRACE_SOCKET("Close", res, "");
    }
    m_bSends = false;
}

JxResult CRtpSocket::SetPeer(const CSocketAddr& rPeer, bool bConnect)
{
    m_peerAddr = rPeer;
    m_bSends = IsUsablePeer(rPeer);
    CSocketAddr connected;
    m_socket.GetPeerAddress(&connected);
    if (!bConnect || !m_bSends || connected == rPeer)
    {
        return resS_OK;
    }

    // Otherwise the kernel keeps the source address that it chose for the former peer.
    const sockaddr stNobody{.sa_family = AF_UNSPEC, .sa_data = {}};
    connect(GetHandle(), &stNobody, sizeof stNobody);
    const JxResult res = m_socket.Connect(&rPeer);
    TRACE_SOCKET("Connect", res, " - %s:%d", rPeer.GetAddress(true).CStr(), rPeer.GetPort());
    if (JxFailed(res) && m_socket.IsConnected())
    {
        m_socket.Connect(&connected);
    }
    return res;
}

// An IPv6 socket tells an IPv4 sender as ::ffff:a.b.c.d.
bool CRtpSocket::IsPeer(const CSocketAddr& rSender) const
{
    constexpr uint8_t auMAPPED[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

    std::span<const uint8_t> sender = rSender.GetBytes();
    if (sender.size() > sizeof auMAPPED && std::ranges::equal(sender.first(sizeof auMAPPED), auMAPPED))
    {
        sender = sender.subspan(sizeof auMAPPED);
    }
    return rSender.IsEqualPort(m_peerAddr) && std::ranges::equal(sender, m_peerAddr.GetBytes());
}

// An IPv6 socket needs both marks: it carries IPv4 too.
void CRtpSocket::SetMarks(CRtpEncodingConfig::SMarks stMarks)
{
    JxResult res = m_socket.SetTos(stMarks.m_uDSField);
    TRACE_SOCKET("SetTos", res, " - Tos= %d", stMarks.m_uDSField);
    res = m_socket.SetTrafficClass(stMarks.m_uTrafficClass);
    TRACE_SOCKET("SetTrafficClass", res, " - TrafficClass= %d", stMarks.m_uTrafficClass);
    res = m_socket.Set8021QUserPriority(stMarks.m_uUserPriority != uNO_USER_PRIORITY, stMarks.m_uUserPriority);
    TRACE_SOCKET("Set8021QUserPriority", res, " - Priority = %d", stMarks.m_uUserPriority);
}

void CRtpSocket::OpenWay()
{
    constexpr uint8_t auNOTHING[] = {0};
    Send(std::span(auNOTHING).first(0));
}

void CRtpSocket::Send(std::span<const uint8_t> datagram)
{
    const auto uSize = static_cast<unsigned>(datagram.size());
    unsigned uSent = 0;
    if (m_bSends && m_socket.IsConnected())
    {
        m_socket.Send(datagram.data(), uSize, &uSent);
    }
    else if (m_bSends)
    {
        m_socket.SendTo(datagram.data(), uSize, &uSent, &m_peerAddr);
    }
}

bool CRtpSocket::Receive(CRtpPacket* pPacket, CSocketAddr& rSender)
{
    uint8_t uNowhere = 0;
    uint8_t* const puBuffer = pPacket != nullptr ? pPacket->BeginHeader() : &uNowhere;
    const unsigned uRoom = pPacket != nullptr ? RTP_RAW_PACKET_SIZE : 1;
    unsigned uSize = 0;
    m_socket.GetPeerAddress(&rSender);
    if (JxFailed(m_socket.IsConnected() ? m_socket.Recv(puBuffer, uRoom, &uSize)
                                        : m_socket.RecvFrom(puBuffer, uRoom, &uSize, &rSender)))
    {
        return false;
    }
    return pPacket == nullptr || pPacket->Resize(uSize);
}

} // namespace JxTech
