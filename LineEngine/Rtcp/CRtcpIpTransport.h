#pragma once

#include "Network/CUdpSocket.h"
#include "Rtcp/CRtcpPacket.h"
#include "ServicingThread/CPollSocket.h"

namespace JxTech
{

class IPrivateRtcpTransportMgr
{
public:
    // From whatever sender; it has not been parsed.
    virtual JxResult EvRtcpPacketReceived(CRtcpPacket& rPacket) = 0;

protected:
    ~IPrivateRtcpTransportMgr() = default;
};

// The UDP socket of one RTCP session, in the poll set of its service. The caller holds that service's lock.
class CRtcpIpTransport final : IPolledSocketMgr
{
public:
    CRtcpIpTransport(IPrivateRtcpTransportMgr& rMgr, CPollSocket& rPollSet) : m_rMgr(rMgr), m_rPollSet(rPollSet) {}
    ~CRtcpIpTransport() { Terminate(); }

    // Gives up a former address.
    JxResult SetLocalAddress(const CSocketAddr& rLocal, CSocketAddr* pBound);
    // An address that cannot be sent to is refused, and the former one stays.
    JxResult SetRemoteAddress(const CSocketAddr& rRemote);
    bool ReadyToSend() const;
    JxResult SendPacket(const CRtcpPacket& rPacket);
    void Terminate();

private:
    void EvPolledSocketMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    JxResult Refuse(JxResult res, const char* pszText) const;

    IPrivateRtcpTransportMgr& m_rMgr;
    CPollSocket& m_rPollSet;
    CUdpSocket m_socket; // In the poll set while it is bound.
    CSocketAddr m_remoteAddr;
};

} // namespace JxTech
