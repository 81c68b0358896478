#pragma once

#include "Cap/CSingleton.h"
#include "NlmCore/CNlmCoreSyslogClient.h"

namespace JxTech
{

// The client of the whole process, which NlmCoreSendSyslog uses. The notification core gives it its thread; the owner
// of the syslog settings its server.
class CNlmCoreSyslogLogger : public CNlmCoreSyslogClient, public CSingleton<CNlmCoreSyslogLogger>
{
};

} // namespace JxTech
