#pragma once

#include "NlmCore/VornDiagnosticTrace.h"

#include <cstdint>

#define CwmpTrace(level, ...) VornDiagnosticTrace(ePACKAGE_TR069, level, __VA_ARGS__)

namespace JxTech
{

inline constexpr char szCWMP_SERVICE[] = "Cwmp";
inline constexpr uint16_t uCWMP_SERVICE = 3900;
inline constexpr char szCWMP_COMPONENT[] = "CP_Cwmp";

// How long the bridge waits. Only tests change them, before it starts.
struct SCwmpTimes
{
    uint64_t m_uRetryMs = 60'000;        // After a client that could not start.
    uint64_t m_uDhcpRestartMs = 300'000; // While the server does not answer.
    uint64_t m_uSettleMs = 5000;         // For further writes, before the telephony follows them.
    uint64_t m_uLookUpMs = 5000;
    uint64_t m_uKeepLookUpMs = 60'000;
    uint64_t m_uSupervisionMs = 15'000;
    uint64_t m_uQuitMs = 10'000;    // For the daemon to end by itself.
    uint64_t m_uAfterStopMs = 2000; // For its port to become free.
};
inline SCwmpTimes g_stCwmpTimes;

} // namespace JxTech
