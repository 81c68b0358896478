#pragma once

#include "Basic/Result.h"

#include <array>
#include <atomic>

// The traces of the components: off until an operator wants them, then sent to syslog under the package's name.
namespace JxTech
{

// One bit for each level.
enum ESyslogTracesLevel : uint32_t
{
    eTRACE_DEBUG = 0x02,
    eTRACE_INFO = 0x04,
    eTRACE_WARNING = 0x08,
    eTRACE_ERROR = 0x10,
    eTRACE_CRITICAL = 0x20
};

enum EJxPackageId : uint32_t
{
    ePACKAGE_ASSERT = 1,
    ePACKAGE_TAVIK_FW = 2,
    ePACKAGE_RTP = 3,
    ePACKAGE_SRTP = 4,
    ePACKAGE_RTCP = 5,
    ePACKAGE_MIKEY = 22,
    ePACKAGE_CALL_MANAGER = 47,
    ePACKAGE_CALL_TABLE = 48,
    ePACKAGE_CALL_ROUTER = 49,
    ePACKAGE_CALL_ROUTE_TABLE = 50,
    ePACKAGE_CALL_MAPPING_TABLE = 51,
    ePACKAGE_CALL_HUNT_TABLE = 52,
    ePACKAGE_CALL_SIG_PROPS_TABLE = 53,
    ePACKAGE_CALL_SIP_REDIRECT_TABLE = 54,
    ePACKAGE_CDR = 55,
    ePACKAGE_SIP_ENGINE = 56,
    ePACKAGE_SIP_SIGNALING = 57,
    ePACKAGE_SIP_STACK = 58,
    ePACKAGE_MIPT_PROV = 59,
    ePACKAGE_COMMAND_DIGIT_INT = 60,
    ePACKAGE_ISDN_PROV = 61,
    ePACKAGE_ISDN_INTERFACE = 62,
    ePACKAGE_ISDN_STACK_L1_STATE = 63,
    ePACKAGE_ISDN_STACK_L2_RAW = 64,
    ePACKAGE_ISDN_STACK_L2_MSG = 65,
    ePACKAGE_ISDN_STACK_L2_STATE = 66,
    ePACKAGE_ISDN_STACK_L3_MSG = 67,
    ePACKAGE_ISDN_STACK_L3_STATE = 68,
    ePACKAGE_LINE_ENGINE = 69,
    ePACKAGE_END_POINT = 70,
    ePACKAGE_POTS_END_POINT = 71,
    ePACKAGE_PSTN_END_POINT = 72,
    ePACKAGE_ISDN_END_POINT = 73,
    ePACKAGE_T38 = 74,
    ePACKAGE_TEL_IF_PROV = 75,
    ePACKAGE_DSP = 76,
    ePACKAGE_SDP_TOOLS = 77,
    ePACKAGE_INITIALIZATION = 78,
    ePACKAGE_NETWORK = 79,
    ePACKAGE_FILE_TRANSFER = 80,
    ePACKAGE_ADMIN = 81,
    ePACKAGE_UNIT = 82,
    ePACKAGE_FXS_INTERFACE = 83,
    ePACKAGE_FXO_INTERFACE = 84,
    ePACKAGE_IP_SYNC = 98,
    ePACKAGE_TR069 = 99,
    ePACKAGE_COUNT = 100
};

// VornDiagnosticTrace(ePACKAGE_CDR, eTRACE_INFO, "Call %u released", uCall): one load, and no argument is evaluated,
// while the trace is off.
#define VornDiagnosticTrace(id, level, ...)                                                                            \
    (::JxTech::IsVornDiagnosticTraceOn((id), (level)) ? ::JxTech::VornDiagnosticTraceLine((id), (level), __VA_ARGS__)  \
                                                      : static_cast<void>(0))

[[gnu::cold, gnu::format(printf, 3, 4)]] void VornDiagnosticTraceLine(EJxPackageId eId, ESyslogTracesLevel eLevel,
                                                                      const char* pszFormat, ...);

// Zero for every package while traces are off.
extern std::array<std::atomic<uint32_t>, ePACKAGE_COUNT> g_auVornDiagnosticLevels;

inline bool IsVornDiagnosticTraceOn(EJxPackageId eId, ESyslogTracesLevel eLevel)
{
    return (g_auVornDiagnosticLevels[eId].load(std::memory_order_relaxed) & eLevel) != 0;
}

} // namespace JxTech
