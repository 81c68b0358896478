#pragma once

#include "Basic/JxTrace.h"
#include "Basic/Result.h"

namespace JxTech
{

inline constexpr JxResult resS_SIPTRANSPORT_PENDING{0x00020400}; // The message waits in the queue of its socket.
inline constexpr JxResult resS_SIPTRANSPORT_CONNECTION_PENDING{0x00020402};
inline constexpr JxResult resSW_SIPTRANSPORT_BUFFER_FULL{0x40020400}; // Not sent, although it reads as a success.
inline constexpr JxResult resSW_SIPTRANSPORT_NOT_HANDLED{0x40020401}; // An observer leaves the packet to the others.
inline constexpr JxResult resFE_SIPTRANSPORT_INVALID_CONTENT_LENGTH{0x80020400};
inline constexpr JxResult resFE_SIPTRANSPORT_INCOMPLETE_DATAGRAM{0x80020401};
inline constexpr JxResult resFE_SIPTRANSPORT_PAYLOAD_TOO_LARGE{0x80020402};
inline constexpr JxResult resFE_SIPTRANSPORT_SHUTTING_DOWN{0x80020403};
inline constexpr JxResult resFE_SIPTRANSPORT_PACKET_TOO_LARGE{0x80020404}; // Larger than the packet's own limit.
inline constexpr JxResult resFE_SIPTRANSPORT_MISSING_PARAMETERS{0xC0020400};

// The final response came from the network.
inline constexpr JxResult resS_SIPTRANSACTION_RESPONSE_RECEIVED{0x00024400};
inline constexpr JxResult resFE_SIPTRANSACTION_TERMINATED{0x80024400}; // Released before there was an outcome.

// Whether a message has left, or still will: a full queue is a success only by its number.
constexpr bool JxIsSent(JxResult res)
{
    return JxSucceeded(res) && res != resSW_SIPTRANSPORT_BUFFER_FULL;
}

inline SJxTraceNode g_stSipStackSipTransport;
inline SJxTraceNode g_stSipStackSipTransportCSipClientSocket;
inline SJxTraceNode g_stSipStackSipTransportCSipConnectionSvc;
inline SJxTraceNode g_stSipStackSipTransportCSipPacket;
inline SJxTraceNode g_stSipStackSipTransportCSipParserSvc;
inline SJxTraceNode g_stSipStackSipTransportCSipServerSocket;
inline SJxTraceNode g_stSipStackSipTransportCSipTlsContextFactory;
inline SJxTraceNode g_stSipStackSipTransportCSipTransportMgr;
inline SJxTraceNode g_stSipStackSipTransportCSipTransportSvc;
inline SJxTraceNode g_stSipStackSipTransportCSocketFactory;

} // namespace JxTech
