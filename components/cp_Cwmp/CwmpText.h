#pragma once

#include "Cap/CString.h"

#include <optional>

// The addresses, times and periods of TR-069 as texts.
namespace JxTech::CwmpText
{

bool IsAcsUrl(std::string_view text); // The empty text too.
bool IsHttps(std::string_view url);
CString GetHost(std::string_view url);
std::string_view GetCredentials(std::string_view url); // "user:password"; empty when it has none.
CString HideCredentials(std::string_view url);         // For traces and notifications.

CString JoinHostPort(const CString& rstrHost, uint32_t uPort); // An IPv6 address gets its brackets.

bool IsDateTime(std::string_view text);
CString ConvertSystemTime(const CString& rstrTime); // "26/12/2026 17:54:23" becomes "2026-12-26T17:54:23Z".

// "60-60": the seconds, which are the same at both ends.
std::optional<uint32_t> ReadKeepAlivePeriod(std::string_view text);

} // namespace JxTech::CwmpText
