/*
 * Checks which paths RootedPath puts under the root, and when FindStartObstacle lets a program
 * start, which it shows by an empty text. Both depend on the root that SetRoot keeps for the whole
 * process, so the fixture clears it after each test.
 */
#include "platform/Root.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <stdlib.h>
#include <unistd.h>

using namespace JxTech;

namespace
{

struct CRoot : testing::Test
{
    ~CRoot() override { SetRoot(""); }
};

} // namespace

TEST_F(CRoot, GoesBeforeTheBoardsPathsOnly)
{
    struct SCase
    {
        const char* pszPath;
        const char* pszRooted;
    };
    // Most of /proc belongs to the running machine and stays as it is, apart from the two entries
    // at the top of the list. Names are compared whole: "/dev/null0" is rooted although it begins
    // like "/dev/null". Relative and empty paths are left alone.
    constexpr SCase astCASES[] = {
        {"/dev/log", "/tmp/r/dev/log"},
        {"/", "/tmp/r/"},
        {"/proc/mounts", "/tmp/r/proc/mounts"},
        {"/proc/tavikrfs", "/tmp/r/proc/tavikrfs"},
        {"/dev/null0", "/tmp/r/dev/null0"},
        {"dev/log", "dev/log"},
        {"", ""},
        {"/proc", "/proc"},
        {"/proc/", "/proc/"},
        {"/proc/1/exe", "/proc/1/exe"},
        {"/proc/self/exe", "/proc/self/exe"},
        {"/proc/uptime", "/proc/uptime"},
        {"/proc/net/route", "/proc/net/route"},
        {"/proc/sys/net/ipv4/ip_forward", "/proc/sys/net/ipv4/ip_forward"},
        {"/dev/urandom", "/dev/urandom"},
    };
    // The slash at the end must not be doubled: "/dev/log" becomes "/tmp/r/dev/log".
    SetRoot("/tmp/r/");
    for (const SCase& rCase : astCASES)
    {
        EXPECT_EQ(RootedPath(rCase.pszPath), rCase.pszRooted);
    }
    SetRoot("");
    EXPECT_EQ(RootedPath("/dev/log"), "/dev/log");
}

TEST_F(CRoot, RefusesToStartWhereItWouldDoHarm)
{
    unsetenv("VORN_NETWORK");
    EXPECT_NE(FindStartObstacle(), "") << "without a root on a machine that is not the board";
    for (const char* pszRoot : {"relative", "/with a blank", "/with\ttab", "/nowhere", "/proc/version"})
    {
        SetRoot(pszRoot);
        EXPECT_NE(FindStartObstacle(), "") << pszRoot;
    }
    SetRoot("/" + std::string(98, 'x'));
    EXPECT_NE(FindStartObstacle(), "") << "no room for a socket's name";

    SetRoot("/tmp");
    // For an ordinary user the text is empty here and in the next two checks; for root it is not
    // until the mark names both the network and the host name space.
    EXPECT_EQ(FindStartObstacle().empty(), geteuid() != 0) << "root without a network of its own";
    setenv("VORN_NETWORK", "net:[1]", 1);
    EXPECT_EQ(FindStartObstacle().empty(), geteuid() != 0) << "a mark left over from elsewhere";
    const std::string strNetwork = std::filesystem::read_symlink("/proc/self/ns/net");
    setenv("VORN_NETWORK", strNetwork.c_str(), 1);
    EXPECT_EQ(FindStartObstacle().empty(), geteuid() != 0) << "root with the machine's host name";
    setenv("VORN_NETWORK", (strNetwork + ' ' + std::filesystem::read_symlink("/proc/self/ns/uts").string()).c_str(), 1);
    EXPECT_EQ(FindStartObstacle(), "");
    unsetenv("VORN_NETWORK");
}
