#pragma once

#include "Time/CTime.h"

namespace JxTech
{

// The time in its own zone as text, by the conversions of strftime.
CString FormatLocalTime(const CTime& rTime, const char* pszFormat = "%Y-%m-%d %H:%M:%S");

} // namespace JxTech
