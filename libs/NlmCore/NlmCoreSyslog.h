#pragma once

#include "NlmCore/VornDiagnosticTrace.h"

#include <cstdarg>
#include <string_view>

// The process's way to syslog, from any thread. Lines wait until a server is set.
namespace JxTech
{

enum ELogClass : uint32_t
{
    eLOG_CALLERS_FACILITY = 0,
    eLOG_NOTIFICATION = 1,    // Facility user.
    eLOG_DIAGNOSTIC_TRACE = 2 // Facility local7.
};

[[gnu::format(printf, 4, 5)]] void NlmCoreSendSyslog(const char* pszTag, ESyslogTracesLevel eLevel, ELogClass eClass,
                                                     const char* pszFormat, ...);
// Without arguments (null) the format is plain text.
void NlmCoreSendSyslog(const char* pszTag, ESyslogTracesLevel eLevel, ELogClass eClass, const char* pszFormat,
                       va_list* pArguments);

// Hears every line that is queued, on the thread that logs it; it must not log. Null ends that.
using CNlmCoreSyslogHandler = void (*)(void* pOpaque, std::string_view line);
void NlmCoreRegisterSyslogHanlder(CNlmCoreSyslogHandler pfnHandler, void* pOpaque);

} // namespace JxTech
