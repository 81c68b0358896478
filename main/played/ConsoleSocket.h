#pragma once

#include <cstdio>
#include <string_view>
#include <sys/socket.h>
#include <sys/un.h>

namespace JxTech
{

// To the script language a comment. The console sends it back when it has done the lines before it.
inline constexpr std::string_view strCONSOLE_MARK = "#done";

// The console's socket in the board's open folder, however long the folder's path is.
inline sockaddr_un GetConsoleAddress(int nFolder)
{
    sockaddr_un stAddress{.sun_family = AF_UNIX, .sun_path = {}};
    snprintf(stAddress.sun_path, sizeof stAddress.sun_path, "/proc/self/fd/%d/console", nFolder);
    return stAddress;
}

} // namespace JxTech
