#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// A URL as replies and logs may show it. It may be malformed, and a password may hold any character: all between the
// scheme and the last "@" goes.
inline CString WithoutLogin(std::string_view url)
{
    const size_t uAt = url.rfind('@');
    if (uAt == url.npos)
    {
        return CString(url);
    }
    constexpr std::string_view AFTER_SCHEME = "://";
    const size_t uScheme = url.find(':');
    const bool bScheme = uScheme < uAt && url.substr(uScheme).starts_with(AFTER_SCHEME);
    return CString(url.substr(0, bScheme ? uScheme + AFTER_SCHEME.size() : 0)) + CString(url.substr(uAt + 1));
}

} // namespace JxTech
