#include "Rtcp/CRtcpIpTransport.h"

#include "MediaTransport/ConnectionDescriptors.h"
#include "Rtcp/RtcpTrace.h"
#include "ServicingThread/IServicingThread.h"

namespace JxTech
{

JxResult CRtcpIpTransport::Refuse(JxResult res, const char* pszText) const
{
    return RefuseRtcp(res, "CRtcpIpTransport", this, pszText);
}

JxResult CRtcpIpTransport::SetLocalAddress(const CSocketAddr& rLocal, CSocketAddr* pBound)
{
    Terminate();
    if (JxFailed(m_socket.Create(rLocal.GetAddressFamily())) || JxFailed(m_socket.SetBlocking(false)))
    {
        return Refuse(resFE_FAIL, "SetLocalAddress-ERROR binding socket");
    }
    JxResult res = m_socket.Bind(&rLocal, pBound);
    if (JxSucceeded(res))
    {
        res = m_rPollSet.RegisterSocket(m_socket.GetHandle(), this, nullptr);
    }
    if (JxFailed(res))
    {
        m_socket.Close();
        return res;
    }
    return m_rPollSet.EnableEventsDetection(m_socket.GetHandle(), eSOCKET_READABLE);
}

JxResult CRtcpIpTransport::SetRemoteAddress(const CSocketAddr& rRemote)
{
    if (!IsUsablePeer(rRemote))
    {
        return Refuse(resFE_FAIL, "SetRemoteAddress-Invalid remote address");
    }
    m_remoteAddr = rRemote;
    return resS_OK;
}

bool CRtcpIpTransport::ReadyToSend() const
{
    return m_socket.IsBound() && IsUsablePeer(m_remoteAddr);
}

JxResult CRtcpIpTransport::SendPacket(const CRtcpPacket& rPacket)
{
    if (!ReadyToSend())
    {
        return resFE_INVALID_STATE;
    }
    const auto bytes = rPacket.GetBytes();
    unsigned uSent = 0;
    const JxResult res = m_socket.SendTo(bytes.data(), static_cast<unsigned>(bytes.size()), &uSent, &m_remoteAddr);
    return JxFailed(res) ? Refuse(res, "SendPacket-Send failed") : res;
}

void CRtcpIpTransport::Terminate()
{
    if (m_socket.IsBound())
    {
        m_rPollSet.UnregisterSocket(m_socket.GetHandle(), nullptr);
    }
    m_socket.Close();
}

void CRtcpIpTransport::EvPolledSocketMgrAwaken(int, unsigned, void*)
{
    constexpr unsigned uMIN_SIZE = 8; // A header and an SSRC.

    CRtcpPacket packet;
    unsigned uSize = 0;
    if (JxSucceeded(m_socket.Recv(packet.GetBuffer().data(), CRtcpPacket::uCAPACITY, &uSize)) && uSize >= uMIN_SIZE)
    {
        packet.SetSize(uSize);
        m_rMgr.EvRtcpPacketReceived(packet);
    }
}

} // namespace JxTech
