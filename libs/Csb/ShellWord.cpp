#include "Csb/ShellWord.h"

#include "platform/Root.h"

namespace JxTech
{

std::string ShellWord(std::string_view text)
{
    std::string strWord = "'";
    for (const char c : text)
    {
        strWord += c == '\'' ? "'\\''" : std::string(1, c);
    }
    return strWord + '\'';
}

std::string ShellPath(std::string_view path)
{
    return ShellWord(RootedPath(path));
}

} // namespace JxTech
