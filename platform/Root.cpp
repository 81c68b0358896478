#include "platform/Root.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

namespace JxTech
{

namespace
{

// The machine's own answers, on every machine. An entry covers what lies below it.
constexpr std::string_view ms_astrMACHINE[] = {
    "/proc/self", "/proc/uptime", "/proc/net",    "/proc/sys/net",
    "/dev/null",  "/dev/random",  "/dev/srandom", "/dev/urandom",
};

// The root, "/dev/log" and the terminating NUL must fit in a socket's address.
constexpr size_t uMAX_ROOT_LENGTH = 98;

std::string WithoutEndSlashes(std::string_view strPath)
{
    return std::string(strPath.substr(0, strPath.find_last_not_of('/') + 1));
}

std::string& Root()
{
    // Never destroyed: threads still open files while the process ends.
    static std::string& rstrRoot = *new std::string(WithoutEndSlashes(getenv("VORN_ROOT") ?: ""));
    return rstrRoot;
}

// "/proc" itself, listed to find a process, and "/proc/PID/...".
bool IsProcessFolder(std::string_view strPath)
{
    constexpr std::string_view strPROC = "/proc";
    if (!strPath.starts_with(strPROC))
    {
        return false;
    }
    strPath.remove_prefix(strPROC.size());
    return strPath.empty() || strPath == "/" || (strPath[0] == '/' && strPath[1] >= '0' && strPath[1] <= '9');
}

bool BelongsToMachine(std::string_view strPath)
{
    return IsProcessFolder(strPath) || std::ranges::any_of(ms_astrMACHINE, [&](std::string_view strOwn) {
               return strPath.starts_with(strOwn) && (strPath.size() == strOwn.size() || strPath[strOwn.size()] == '/');
           });
}

std::string GetNamespaceName(const char* pszLink)
{
    char szName[64];
    ssize_t nLength = readlink(pszLink, szName, sizeof(szName));
    return std::string(szName, std::max<ssize_t>(nLength, 0));
}

} // namespace

const std::string& GetRoot()
{
    return Root();
}

void SetRoot(std::string_view strRoot)
{
    Root() = WithoutEndSlashes(strRoot);
}

std::string RootedPath(std::string_view strPath)
{
    const std::string& rstrRoot = Root();
    if (rstrRoot.empty() || !strPath.starts_with('/') || BelongsToMachine(strPath))
    {
        return std::string(strPath);
    }
    std::string strRooted;
    strRooted.reserve(rstrRoot.size() + strPath.size());
    return strRooted.append(rstrRoot).append(strPath);
}

std::string FindStartObstacle()
{
    const std::string& rstrRoot = Root();
    if (rstrRoot.empty())
    {
        // Only the board has its drivers' folder.
        return access("/dev/userport", F_OK) == 0
                   ? ""
                   : "this machine is not the board and $VORN_ROOT names no folder that plays it";
    }
    if (rstrRoot[0] != '/' || rstrRoot.find_first_of(" \t\n") != std::string::npos ||
        rstrRoot.size() > uMAX_ROOT_LENGTH)
    {
        return "$VORN_ROOT must be an absolute path without blanks, of at most " + std::to_string(uMAX_ROOT_LENGTH) +
               " bytes";
    }
    if (access((rstrRoot + "/.").c_str(), X_OK) != 0)
    {
        return "there is no folder " + rstrRoot + " that it may enter";
    }
    if (geteuid() == 0)
    {
        const char* pszMark = getenv("VORN_NETWORK");
        if (pszMark == nullptr ||
            pszMark != GetNamespaceName("/proc/self/ns/net") + ' ' + GetNamespaceName("/proc/self/ns/uts"))
        {
            return "it would change this machine's own network and name: as root it needs network and host-name "
                   "namespaces, marked in $VORN_NETWORK";
        }
    }
    return "";
}

} // namespace JxTech
