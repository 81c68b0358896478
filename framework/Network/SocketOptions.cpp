#include "Network/SocketOptions.h"

#include "Basic/FrameworkTraceNodes.h"

#include <cerrno>
#include <cstdio>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

namespace JxTech
{

namespace
{

// Socket options of the board's kernel.
constexpr int nSO_8021Q_USER_PRIORITY = 131;
constexpr int nSO_ALLOW_ANY_SOURCE = 132;

JxResult SetOption(const char* pszFunction, int nSocket, int nLevel, int nOption, int nValue)
{
    if (setsockopt(nSocket, nLevel, nOption, &nValue, sizeof nValue) == 0)
    {
        return resS_OK;
    }
    const JxResult res = GetSocketErrorId();

    // Every SIP and RTP socket asks for its user priority. A kernel that has none is no fault of the socket.
    if (res != resFE_TAVIKFW_NET_SOCK_NOPROTOOPT || nLevel != SOL_SOCKET || nOption != nSO_8021Q_USER_PRIORITY)
    {
        JxTrace2(nullptr, g_stFrameworkNetwork, "SocketOptions::%s-Cannot set the socket option.", pszFunction);
    }
    return res;
}

} // namespace

JxResult GetSocketErrorId()
{
    switch (errno)
    {
    case EAGAIN:
    case EINPROGRESS:
        return resFE_TAVIKFW_NET_SOCK_WOULDBLOCK;
    case ECONNREFUSED:
        return resFE_TAVIKFW_NET_SOCK_CONNREFUSED;
    case ENETUNREACH:
    case EHOSTUNREACH:
        return resFE_TAVIKFW_NET_SOCK_HOST_UNREACHABLE;
    case ENOMEM:
    case ENFILE:
    case EMFILE:
    case ENOBUFS:
        return resFE_TAVIKFW_NET_SOCK_RESOURCES;
    case EINTR:
    case EPROTOTYPE:
    case EPROTONOSUPPORT:
    case ESOCKTNOSUPPORT:
    case ENETDOWN:
        return resFE_TAVIKFW_NET_SOCK_INITIALIZE;
    case EPERM:
    case EACCES:
    case EADDRINUSE:
        return resFE_TAVIKFW_NET_SOCK_ADDRESSNOTACCESSIBLE;
    case ENETRESET:
    case ECONNABORTED:
    case ECONNRESET:
    case ETIMEDOUT:
        return resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST;
    case EMSGSIZE:
        return resFE_TAVIKFW_NET_SOCK_MSGSIZE;
    case ENOPROTOOPT:
        return resFE_TAVIKFW_NET_SOCK_NOPROTOOPT;
    case ESHUTDOWN:
        return resFE_TAVIKFW_NET_SOCK_CLOSED;
    case EFAULT:
    case EDESTADDRREQ:
    case EAFNOSUPPORT:
    case EADDRNOTAVAIL:
        return resFE_INVALID_ARGUMENT;
    default:
        return resFE_TAVIKFW_NET_SOCK_UNHANDLED;
    }
}

JxResult GetSockOptError(int nSocket, unsigned* puError)
{
    int nError = 0;
    socklen_t uSize = sizeof nError;
    if (getsockopt(nSocket, SOL_SOCKET, SO_ERROR, &nError, &uSize) != 0)
    {
        const JxResult res = GetSocketErrorId();
        JxTrace2(nullptr, g_stFrameworkNetwork, "SocketOptions::GetSockOptError-Cannot get the socket options.");
        return res;
    }
    if (puError != nullptr)
    {
        *puError = static_cast<unsigned>(nError);
    }
    return resS_OK;
}

JxResult SetSockOptReuseAddress(int nSocket, bool bEnable)
{
    return SetOption("SetSockOptReuseAddress", nSocket, SOL_SOCKET, SO_REUSEADDR, bEnable);
}

JxResult SetSockOptKeepAliveEnable(int nSocket, bool bEnable)
{
    return SetOption("SetSockOptKeepAliveEnable", nSocket, SOL_SOCKET, SO_KEEPALIVE, bEnable);
}

JxResult SetSockOptBroadcast(int nSocket, bool bEnable)
{
    return SetOption("SetSockOptBroadcast", nSocket, SOL_SOCKET, SO_BROADCAST, bEnable);
}

JxResult SetSockOptUdpChecksum(int nSocket, bool bEnable)
{
    return SetOption("SetSockOptUdpChecksum", nSocket, SOL_SOCKET, SO_NO_CHECK, !bEnable);
}

JxResult SetSockOptNagle(int nSocket, bool bEnable)
{
    return SetOption("SetSockOptNagle", nSocket, IPPROTO_TCP, TCP_NODELAY, !bEnable);
}

JxResult SetSockOptTransmitTimeout(int nSocket, unsigned uMs)
{
    return SetOption("SetSockOptTransmitTimeout", nSocket, IPPROTO_TCP, TCP_USER_TIMEOUT, static_cast<int>(uMs));
}

JxResult SetSockOptTransmitBufferSize(int nSocket, unsigned uSize)
{
    if (uSize == 0)
    {
        JxTrace2(nullptr, g_stFrameworkNetwork,
                 "SocketOptions::SetSockOptTransmitBufferSize-Size of the transmit buffer is set to zero.");
        return resFE_INVALID_ARGUMENT;
    }
    return SetOption("SetSockOptTransmitBufferSize", nSocket, SOL_SOCKET, SO_SNDBUF, static_cast<int>(uSize));
}

JxResult SetSockOptReceiveBufferSize(int nSocket, unsigned uSize)
{
    if (uSize == 0)
    {
        JxTrace2(nullptr, g_stFrameworkNetwork,
                 "SocketOptions::SetSockOptReceiveBufferSize-Size of the receive buffer is set to zero.");
        return resFE_INVALID_ARGUMENT;
    }
    return SetOption("SetSockOptReceiveBufferSize", nSocket, SOL_SOCKET, SO_RCVBUF, static_cast<int>(uSize));
}

JxResult SetSockOptTos(int nSocket, uint8_t uTos)
{
    return SetOption("SetSockOptTos", nSocket, IPPROTO_IP, IP_TOS, uTos);
}

JxResult SetSockOptTrafficClass(int nSocket, uint8_t uTrafficClass)
{
    const JxResult res = SetOption("SetSockOptTrafficClass", nSocket, IPPROTO_IPV6, IPV6_TCLASS, uTrafficClass);
    if (res == resFE_TAVIKFW_NET_SOCK_NOPROTOOPT)
    {
        std::printf("Warning: Cannot set traffic class %d. The socket option IPV6_TCLASS is not yet supported!!!\n",
                    uTrafficClass);
        return resS_OK;
    }
    return res;
}

JxResult SetSockOptIpv6UnicastHops(int nSocket, int nHops)
{
    return SetOption("SetSockOptIpv6UnicastHops", nSocket, IPPROTO_IPV6, IPV6_UNICAST_HOPS, nHops);
}

JxResult SetSockOptLinger(int nSocket, bool bEnable, unsigned uSeconds)
{
    const linger stLinger = {bEnable, static_cast<int>(uSeconds)};
    if (setsockopt(nSocket, SOL_SOCKET, SO_LINGER, &stLinger, sizeof stLinger) == 0)
    {
        return resS_OK;
    }
    const JxResult res = GetSocketErrorId();
    JxTrace2(nullptr, g_stFrameworkNetwork,
             "SocketOptions::SetSockOptLinger-Cannot set the socket option, error %x : %s.", res,
             JxResultGetMsgStr(res));
    return res;
}

JxResult SetSockOptBlocking(int nSocket, bool bBlocking)
{
    int nNonBlocking = !bBlocking;
    if (ioctl(nSocket, FIONBIO, &nNonBlocking) == 0)
    {
        return resS_OK;
    }
    const JxResult res = GetSocketErrorId();
    JxTrace2(nullptr, g_stFrameworkNetwork,
             "SocketOptions::SetSockOptBlocking-Cannot control the I/O mode of the socket.");
    return res;
}

JxResult SetSockOpt8021QUserPriority(int nSocket, bool bEnable, uint8_t uPriority)
{
    return SetOption("SetSockOpt8021QUserPriority", nSocket, SOL_SOCKET, nSO_8021Q_USER_PRIORITY,
                     bEnable ? uPriority : -1);
}

JxResult SetSockOptAllowAnySource(int nSocket, bool bEnable)
{
    return SetOption("SetSockOptAllowAnySource", nSocket, SOL_SOCKET, nSO_ALLOW_ANY_SOURCE, bEnable);
}

} // namespace JxTech
