#pragma once

#include <string_view>

namespace JxTech
{

// Only the letters of ASCII have a case here, whatever the locale.
constexpr bool IsEqualNoCase(std::string_view a, std::string_view b)
{
    if (a.size() != b.size())
    {
        return false;
    }
    const auto toLower = [](char c) { return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c; };
    for (size_t u = 0; u < a.size(); ++u)
    {
        if (a[u] != b[u] && toLower(a[u]) != toLower(b[u]))
        {
            return false;
        }
    }
    return true;
}

// The text without the blanks at its two ends.
constexpr std::string_view Trim(std::string_view text, std::string_view blanks = " ")
{
    const size_t uFirst = text.find_first_not_of(blanks);
    return uFirst == text.npos ? text.substr(text.size())
                               : text.substr(uFirst, text.find_last_not_of(blanks) + 1 - uFirst);
}

} // namespace JxTech
