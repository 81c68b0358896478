#pragma once

#include <climits>
#include <string_view>

namespace JxTech
{

// Whether a name from outside means a file right in the folder before it.
inline bool IsPlainFileName(std::string_view name)
{
    return !name.empty() && name.size() <= NAME_MAX && name != "." && name != ".." && name.find('/') == name.npos;
}

} // namespace JxTech
