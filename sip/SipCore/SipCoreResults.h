#pragma once

#include "Basic/JxTrace.h"
#include "Basic/Result.h"

namespace JxTech
{

inline constexpr JxResult resSW_SIPCORE_WAIT_ASYNC_RESPONSE{0x40028401}; // It goes on; the callee calls back.
inline constexpr JxResult resSW_SIPCORE_MUST_RETRY{0x40028402}; // A connection part has prepared another destination.
inline constexpr JxResult resSW_SIPCORE_NO_MATCHING_DIALOG{0x40028403};
// A service had work in progress when it was cleared.
inline constexpr JxResult resSW_SIPCORE_CLEAR_PENDING{0x40028404};
// An interface, but no listening socket of that kind on it.
inline constexpr JxResult resSW_SIPCORE_NO_LISTENING_INFO{0x40028405};
// A packet gets no destination or no local address; it never left.
inline constexpr JxResult resFE_SIPCORE_PACKET_UPDATE_FAILED{0x80028400};
// Why connection parts hear of the failure of a cancelled request.
inline constexpr JxResult resFE_SIPCORE_REQUEST_CANCELLED{0x80028401};

inline constexpr JxResult resSW_SIPCORESVC_ALREADY_BLACKLISTED{0x4002C400};
inline constexpr JxResult resFE_SIPCORESVC_STALE_NONCE{0x8002C400};
inline constexpr JxResult resFE_SIPCORESVC_NO_NAPTR_RECORD{0x8002C401}; // No resolved target is left to connect to.
inline constexpr JxResult resFE_SIPCORESVC_NAPTR_FAILOVER_PROHIBITED{0x8002C402};
inline constexpr JxResult resFE_SIPCORESVC_CONNECTION_CLOSED{0x8002C403}; // As it was asked to.

// The trace node of a class, and the one below it for the traces of its creation. SipStartup/SipTraceNodes.cpp says
// where each stands in the tree.
template <typename TClass>
inline SJxTraceNode g_stSipNode;
template <typename TClass>
inline SJxTraceNode g_stSipFeatureEComNode;

} // namespace JxTech
