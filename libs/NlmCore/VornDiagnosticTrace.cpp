/*
 * Holds the level masks and sends a trace line to syslog under its package's name. The masks are
 * tested before the call, in the macro, not here.
 */
#include "NlmCore/VornDiagnosticTrace.h"

#include "NlmCore/DiagnosticPackages.h"
#include "NlmCore/NlmCoreSyslog.h"

namespace JxTech
{

std::array<std::atomic<uint32_t>, ePACKAGE_COUNT> g_auVornDiagnosticLevels{};

void VornDiagnosticTraceLine(EJxPackageId eId, ESyslogTracesLevel eLevel, const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    NlmCoreSendSyslog(g_astDIAGNOSTIC_PACKAGES[eId].m_pszName, eLevel, eLOG_DIAGNOSTIC_TRACE, pszFormat, &arguments);
    va_end(arguments);
}

} // namespace JxTech
