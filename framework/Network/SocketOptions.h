#pragma once

#include "Network/ISocket.h"

namespace JxTech
{

// The result code of the error that the last system call left in errno.
JxResult GetSocketErrorId();

// Takes the error that waits on a socket: 0, or the kernel's number.
JxResult GetSockOptError(int nSocket, unsigned* puError);

// One option each; a failure is traced.
JxResult SetSockOptReuseAddress(int nSocket, bool bEnable);
JxResult SetSockOptKeepAliveEnable(int nSocket, bool bEnable);
JxResult SetSockOptBroadcast(int nSocket, bool bEnable);
JxResult SetSockOptUdpChecksum(int nSocket, bool bEnable);
JxResult SetSockOptNagle(int nSocket, bool bEnable);
JxResult SetSockOptTransmitTimeout(int nSocket, unsigned uMs);      // TCP: how long the peer may take to confirm.
JxResult SetSockOptTransmitBufferSize(int nSocket, unsigned uSize); // 0 is refused.
JxResult SetSockOptReceiveBufferSize(int nSocket, unsigned uSize);  // 0 is refused.
JxResult SetSockOptTos(int nSocket, uint8_t uTos);
JxResult SetSockOptTrafficClass(int nSocket, uint8_t uTrafficClass); // A kernel without it counts as success.
JxResult SetSockOptIpv6UnicastHops(int nSocket, int nHops);
JxResult SetSockOptLinger(int nSocket, bool bEnable, unsigned uSeconds);
JxResult SetSockOptBlocking(int nSocket, bool bBlocking);

// Options of the board's kernel; elsewhere they answer resFE_TAVIKFW_NET_SOCK_NOPROTOOPT.
JxResult SetSockOpt8021QUserPriority(int nSocket, bool bEnable, uint8_t uPriority); // Tags outgoing frames.
JxResult SetSockOptAllowAnySource(int nSocket, bool bEnable); // A connected datagram socket hears everybody.

} // namespace JxTech
