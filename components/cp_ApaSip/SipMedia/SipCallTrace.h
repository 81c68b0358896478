#pragma once

#include "SipBase/CSipModule.h"

// A trace of one call, which begins with its gateway, line, channel and call id: those of rWho, or of this object.
#define SipCallTraceOf(rWho, eLevel, pszFormat, ...)                                                                   \
    SipGatewayTrace(*(rWho).m_pStorage, (eLevel), "L%u N%u C%u " pszFormat, (rWho).m_uLineId, (rWho).m_uChannelId,     \
                    (rWho).m_uCallId __VA_OPT__(, ) __VA_ARGS__)
#define SipCallTrace(eLevel, ...) SipCallTraceOf(*this, (eLevel), __VA_ARGS__)

// How a trace names a failure: SipCallTrace(eTRACE_ERROR, "Cannot do it. " SIP_RESULT_FORMAT, SIP_RESULT(res));
#define SIP_RESULT_FORMAT "(%u-%u-%s)"
#define SIP_RESULT(res) GetResultPackage(res), GetResultCode(res), JxResultGetMsgStr(res)

namespace JxTech
{

constexpr unsigned GetResultPackage(JxResult res)
{
    return (res >> 14) & 0x3FF;
}
constexpr unsigned GetResultCode(JxResult res)
{
    return res & 0x3FFF;
}

// Enough of an address to tell two objects apart in the traces.
inline unsigned GetTraceId(const void* p)
{
    return static_cast<unsigned>(reinterpret_cast<uintptr_t>(p));
}

} // namespace JxTech
