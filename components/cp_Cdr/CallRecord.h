#pragma once

#include "Events/ICallManagementEvents.h"

#include <string>

namespace JxTech
{

// The template with each %macro% replaced by that field of the call; "%%" is a percent sign, and what is no macro
// stays.
//
// Numbers and Call-IDs come from the network: no value holds a blank or a control character, and none is read again.
std::string FormatCallRecord(std::string_view format, const ICallManagementEvents::SCallReleaseInfo& rstCall);

// Whether it has a field that comes from the DSP.
bool NeedsDspStatistics(std::string_view format);

} // namespace JxTech
