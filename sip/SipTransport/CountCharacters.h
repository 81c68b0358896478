#pragma once

#include <string_view>

namespace JxTech
{

// How often any of the characters stands in the text. Quick where they are rare.
inline size_t CountCharacters(std::string_view text, std::string_view characters)
{
    size_t uCount = 0;
    for (const char c : characters)
    {
        for (size_t u = text.find(c); u != text.npos; u = text.find(c, u + 1))
        {
            ++uCount;
        }
    }
    return uCount;
}

} // namespace JxTech
