#pragma once

#include <string>

namespace JxTech
{

// One word of a shell command, whatever the text holds.
std::string ShellWord(std::string_view text);
std::string ShellPath(std::string_view path); // For a path as the system names it.

} // namespace JxTech
