#include "Network/CTcpSocket.h"

#include "Basic/JxAssert.h"

#include <sys/socket.h>

namespace JxTech
{

CTcpSocket::CTcpSocket()
    : CIoSocket([]() -> const SKind& {
          static constexpr SKind s_stKIND = {"CTcpSocket",
                                             g_stFrameworkNetworkCTcpSocket,
                                             eSTREAM,
                                             "-Cannot create the socket.",
                                             "Create-Families other than IPv4 and IPv6 not supported.",
                                             "Create-Cannot create the socket.",
                                             "Bind-Cannot bind the socket.",
                                             "GetLocalAddress-Socket must be binded.",
                                             "GetLocalAddress-Cannot retrieve the socket name."};
          return s_stKIND;
      }())
{
}

JxResult CTcpSocket::Create(CSocketAddr::EAddressFamily eFamily, int nSocket, const CSocketAddr& rPeerAddress)
{
    if (nSocket < 0)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "Create-Invalid parameter.");
    }
    if (m_nSocket != -1)
    {
        return Refuse(resFE_INVALID_STATE, "Create-Cannot create the socket.");
    }
    m_nSocket = nSocket;
    m_eFamily = eFamily;
    m_peerAddress = rPeerAddress;
    m_bBound = true;
    m_bConnected = true;
    return resS_OK;
}

JxResult CTcpSocket::Connect(const CSocketAddr* pPeerAddress)
{
    if (pPeerAddress == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "Connect-Invalid parameter.");
    }
    if (!m_bBound)
    {
        return Refuse(resFE_INVALID_STATE, "Connect-Socket must be binded.");
    }
    JxResult res = resS_OK;
    if (connect(m_nSocket, pPeerAddress->GetSockAddr(), pPeerAddress->GetSockAddrLength()) != 0)
    {
        res = GetSocketErrorId();
        if (res != resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
        {
            return Refuse(res, "Connect-Cannot establish a connection.");
        }
    }
    m_peerAddress = *pPeerAddress;
    m_bConnected = true;
    return res;
}

JxResult CTcpSocket::RefuseData(const char* pszText) const
{
    const JxResult res = GetSocketErrorId();
    return res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK ? res
                                                    : Refuse(res, pszText, g_stFrameworkNetworkCTcpSocketSendRecv);
}

JxResult CTcpSocket::Send(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent)
{
    if (!JX_ASSERT(puData != nullptr && puSizeSent != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!JX_ASSERT(m_bConnected))
    {
        return resFE_INVALID_STATE;
    }
    const ssize_t nSent = send(m_nSocket, puData, uSize, MSG_NOSIGNAL);
    *puSizeSent = static_cast<unsigned>(nSent);
    return nSent >= 0 ? resS_OK : RefuseData("Send-Cannot send the message to the socket.");
}

JxResult CTcpSocket::SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent,
                            const CSocketAddr* pPeerAddress)
{
    if (!JX_ASSERT(puData != nullptr && puSizeSent != nullptr && pPeerAddress != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!m_bConnected)
    {
        return Refuse(resFE_INVALID_STATE, "SendTo-Socket must be connected.", g_stFrameworkNetworkCTcpSocketSendRecv);
    }
    const ssize_t nSent =
        sendto(m_nSocket, puData, uSize, MSG_NOSIGNAL, pPeerAddress->GetSockAddr(), pPeerAddress->GetSockAddrLength());
    *puSizeSent = static_cast<unsigned>(nSent);
    return nSent >= 0 ? resS_OK : RefuseData("SendTo-Cannot send the message to the socket.");
}

JxResult CTcpSocket::Recv(uint8_t* puData, unsigned uSize, unsigned* puSize)
{
    if (puData == nullptr || puSize == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "Recv-Invalid parameter.", g_stFrameworkNetworkCTcpSocketSendRecv);
    }
    if (!m_bConnected)
    {
        return Refuse(resFE_INVALID_STATE, "Recv-Socket must be connected.", g_stFrameworkNetworkCTcpSocketSendRecv);
    }
    const ssize_t nReceived = recv(m_nSocket, puData, uSize, 0);
    if (nReceived < 0)
    {
        return RefuseData("Recv-Cannot receive data from connected socket.");
    }
    *puSize = static_cast<unsigned>(nReceived);
    return resS_OK;
}

JxResult CTcpSocket::RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puSize, CSocketAddr* pPeerAddress)
{
    if (pPeerAddress == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "RecvFrom-Invalid parameter.", g_stFrameworkNetworkCTcpSocketSendRecv);
    }
    // The kernel names no sender on a connection.
    *pPeerAddress = m_peerAddress;
    return Recv(puData, uSize, puSize);
}

JxResult CTcpSocket::Close(unsigned uCloseMode)
{
    const JxResult resLinger =
        m_nSocket != -1 && uCloseMode == eABORTIVE ? SetSockOptLinger(m_nSocket, true, 0) : resS_OK;
    if (JxFailed(resLinger))
    {
        Refuse(resLinger, "Close-Cannot set the socket option linger.");
    }
    return JxRGetWorstOf(resLinger, CIoSocket::Close(uCloseMode));
}

} // namespace JxTech
