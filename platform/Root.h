#pragma once

#include <string>
#include <string_view>

namespace JxTech
{

// The folder that plays the board's root folder, from $VORN_ROOT. Empty on the board itself.
const std::string& GetRoot();

// The path to hand to open, stat, mkdir, bind, exec or another program, for a path as the system
// names it. Put it on at that moment only: what is stored, compared or shown is the plain path.
//
// Relative paths and what belongs to the machine itself ("/proc/self/...", "/dev/null") stay as
// they are. Any thread may call it.
std::string RootedPath(std::string_view strPath);

// Lets a test stand on a tree of its own. Not to be called while another thread opens files.
void SetRoot(std::string_view strRoot);

// Why the process must not start here, or an empty text. It resets a board, sets addresses and
// firewall rules and arms the watchdog: on anybody's machine it needs a root folder and, with the
// rights to do harm, a network and a host name of its own, which the start line marks in $VORN_NETWORK
// (the texts of the links /proc/self/ns/net and /proc/self/ns/uts, with a blank between them).
std::string FindStartObstacle();

} // namespace JxTech
