/*
 * Hands each call on to the one logger of the process, so that callers need not know its class.
 */
#include "NlmCore/NlmCoreSyslog.h"

#include "NlmCore/CNlmCoreSyslogLogger.h"

namespace JxTech
{

void NlmCoreSendSyslog(const char* pszTag, ESyslogTracesLevel eLevel, ELogClass eClass, const char* pszFormat,
                       va_list* pArguments)
{
    CNlmCoreSyslogLogger::Instance()->SendMessage(pszTag, eLevel, eClass, 0, pszFormat, pArguments);
}

void NlmCoreSendSyslog(const char* pszTag, ESyslogTracesLevel eLevel, ELogClass eClass, const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    // The address of the list selects the overload above, since an exact match beats an ellipsis;
    // this function does not call itself.
    NlmCoreSendSyslog(pszTag, eLevel, eClass, pszFormat, &arguments);
    va_end(arguments);
}

void NlmCoreRegisterSyslogHanlder(CNlmCoreSyslogHandler pfnHandler, void* pOpaque)
{
    CNlmCoreSyslogLogger::Instance()->RegisterSyslogHanlder(pfnHandler, pOpaque);
}

} // namespace JxTech
