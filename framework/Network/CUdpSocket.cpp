/*
 * Implements datagram traffic over the system's socket calls. A socket must be bound before it can
 * connect or use RecvFrom and SendTo; a successful Connect sets m_bConnected, which opens Send and
 * closes RecvFrom and SendTo. Wrong arguments or states are answered before the system is called.
 * A would-block result goes back as it is, since it is a normal answer of a non-blocking socket,
 * while most other failures pass through Refuse with a text.
 */
#include "Network/CUdpSocket.h"

#include "Basic/JxAssert.h"

#include <sys/socket.h>

namespace JxTech
{

namespace
{

// A cut datagram is a received one, also where the system calls it an error.
JxResult AcceptCutDatagram(JxResult res, unsigned uSize, unsigned* puSize)
{
    // With a buffer of 100 bytes and a datagram of 150, the size becomes 100 and the call
    // succeeds. Other errors pass through and leave *puSize untouched.
    if (res != resFE_TAVIKFW_NET_SOCK_MSGSIZE)
    {
        return res;
    }
    *puSize = uSize;
    return resS_OK;
}

} // namespace

// The base keeps to the shared work and takes what differs for UDP from this table. The table is
// static, so the reference outlives the lambda that returns it. The texts are matched by position,
// so their order must follow SKind.
CUdpSocket::CUdpSocket()
    : CIoSocket([]() -> const SKind& {
          static constexpr SKind s_stKIND = {"CUdpSocket",
                                             g_stFrameworkNetworkCUdpSocket,
                                             eDATAGRAM,
                                             "Create-UDP socket is already created.",
                                             "Create-Families other than IPv4 and IPv6 are not supported.",
                                             "Create-Cannot create the socket.",
                                             "Bind-Cannot bind the socket. [(%x) \"%s\"]",
                                             "GetLocalAddress-Socket must be binded.",
                                             "GetLocalAddress-Cannot retrieve the socket name."};
          return s_stKIND;
      }())
{
}

JxResult CUdpSocket::Connect(const CSocketAddr* pPeerAddress)
{
    if (pPeerAddress == nullptr)
    {
        return Refuse(resFE_INVALID_ARGUMENT, "Connect-Invalid parameter.");
    }
    if (!m_bBound)
    {
        return Refuse(resFE_INVALID_STATE, "Connect-Socket must be binded.");
    }
    // Port 0 names no destination, so it is refused here like an invalid address.
    if (!pPeerAddress->IsValidAddress() || pPeerAddress->GetPort() == 0)
    {
        return Refuse(resFE_TAVIKFW_NET_SOCK_HOST_UNREACHABLE, "Connect-Destination is not reacheable.");
    }

    // An error left by the former peer would make the connect fail.
    const JxResult resPending = GetSockOptError(m_nSocket, nullptr);
    // The pending error becomes the answer of this call, and the connect is not tried.
    if (JxFailed(resPending))
    {
        return resPending;
    }
    if (connect(m_nSocket, pPeerAddress->GetSockAddr(), pPeerAddress->GetSockAddrLength()) != 0)
    {
        const JxResult res = GetSocketErrorId();
        return res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK ? res : Refuse(res, "Connect-Cannot establish a connection.");
    }
    // Reached only after the system took the peer, so a failed call leaves the former address and
    // state standing. A connected socket is not refused above, so a later Connect can choose
    // another peer.
    m_peerAddress = *pPeerAddress;
    m_bConnected = true;
    return resS_OK;
}

JxResult CUdpSocket::Recv(uint8_t* puData, unsigned uSize, unsigned* puSize)
{
    if (!JX_ASSERT(puData != nullptr && puSize != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // A result of 0 is an empty datagram here and a success, not the end of a connection as with
    // TCP.
    const ssize_t nReceived = recv(m_nSocket, puData, uSize, 0);
    if (nReceived >= 0)
    {
        *puSize = static_cast<unsigned>(nReceived);
        return resS_OK;
    }
    const JxResult res = GetSocketErrorId();
    if (res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
    {
        return res;
    }
    // The result of Refuse is not used, because a cut datagram comes this way too and must still
    // end as a success.
    Refuse(res, "Recv-Cannot receive data from connected socket. [(%x) \"%s\"]");
    return AcceptCutDatagram(res, uSize, puSize);
}

JxResult CUdpSocket::RecvFrom(uint8_t* puData, unsigned uSize, unsigned* puSize, CSocketAddr* pPeerAddress)
{
    if (!JX_ASSERT(puData != nullptr && puSize != nullptr && pPeerAddress != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!JX_ASSERT(m_bBound) || !JX_ASSERT(!m_bConnected))
    {
        return resFE_INVALID_STATE;
    }
    // Tells recvfrom how much room the address has. The system writes the real length back, which
    // is not read afterwards.
    socklen_t uAddressSize = CSocketAddr::uSOCK_ADDR_CAPACITY;
    const ssize_t nReceived = recvfrom(m_nSocket, puData, uSize, 0, pPeerAddress->GetSockAddr(), &uAddressSize);
    if (nReceived >= 0)
    {
        *puSize = static_cast<unsigned>(nReceived);
        return resS_OK;
    }
    const JxResult res = GetSocketErrorId();
    if (res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
    {
        return res;
    }
    Refuse(res, "RecvFrom-Cannot receive data from the socket.");
    return AcceptCutDatagram(res, uSize, puSize);
}

JxResult CUdpSocket::Send(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent)
{
    if (!JX_ASSERT(puData != nullptr && puSizeSent != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Without a connected peer the datagram would have no destination; SendTo serves that case.
    if (!JX_ASSERT(m_bConnected))
    {
        return resFE_INVALID_STATE;
    }
    // MSG_NOSIGNAL asks for an error result in place of a SIGPIPE, which would end the process by
    // default. The sent size counts only together with resS_OK.
    const ssize_t nSent = send(m_nSocket, puData, uSize, MSG_NOSIGNAL);
    *puSizeSent = static_cast<unsigned>(nSent);
    return nSent >= 0 ? resS_OK : GetSocketErrorId();
}

JxResult CUdpSocket::SendTo(const uint8_t* puData, unsigned uSize, unsigned* puSizeSent,
                            const CSocketAddr* pPeerAddress)
{
    if (!JX_ASSERT(puData != nullptr && puSizeSent != nullptr && pPeerAddress != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!JX_ASSERT(m_bBound))
    {
        return resFE_INVALID_STATE;
    }
    // The peer is fixed once connected, so an address given per datagram is refused, even when it
    // is the same one.
    if (m_bConnected)
    {
        return Refuse(resFE_INVALID_STATE, "SendTo-Socket is already connected.");
    }
    const ssize_t nSent =
        sendto(m_nSocket, puData, uSize, MSG_NOSIGNAL, pPeerAddress->GetSockAddr(), pPeerAddress->GetSockAddrLength());
    *puSizeSent = static_cast<unsigned>(nSent);
    if (nSent >= 0)
    {
        return resS_OK;
    }
    const JxResult res = GetSocketErrorId();
    // A would-block means that the datagram was not taken, so the caller has to offer it again.
    return res == resFE_TAVIKFW_NET_SOCK_WOULDBLOCK ? res : Refuse(res, "SendTo-Cannot send the message.");
}

} // namespace JxTech
