/*
 * Moves the calling thread into a network, host name and mounts of its own and has a shell, the
 * keeper, lay the cables there. The keeper answers with one line that holds the far end's process
 * number and two settings for the environment; then it waits until its input ends, and clears up.
 * Far and AtFarEnd use that process number to get into the second network.
 */
#include "platform/testing/COwnNetwork.h"

#include "platform/Root.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <stdexcept>
#include <thread>

namespace JxTech
{

namespace
{

// Run by bash with the script's path as $0 and the root as $1. The last read fails when the input
// ends, and without "|| true" the -e would count that as an error.
constexpr char szKEEPER[] = R"(
    set -eu
    VORN_ROOT=$1
    . "$0"
    lay_cables
    end_daemons_at_exit
    echo "$outside ${mark/=/ } $VORN_NETWORK"
    read -r || true)";

// Root gives up its rights over the machine by this, and others gain them over what they make.
bool BecomeRootOfOwnWorld()
{
    // Taken before unshare, after which the old number would no longer be seen. "0 1000 1" makes
    // user 1000 outside into user 0 inside, for one number.
    const std::string strUser = "0 " + std::to_string(geteuid()) + " 1";
    const std::string strGroup = "0 " + std::to_string(getegid()) + " 1";
    const auto write = [](const char* pszPath, const std::string& rstrText) {
        return static_cast<bool>(std::ofstream(pszPath) << rstrText << std::flush);
    };
    return unshare(CLONE_NEWUSER) == 0 && write("/proc/self/uid_map", strUser) &&
           write("/proc/self/setgroups", "deny") && write("/proc/self/gid_map", strGroup);
}

// Reads octet by octet so as to take nothing beyond the line. If the keeper dies first, what has
// come so far is returned.
std::string ReadLine(int nDescriptor)
{
    std::string strLine;
    for (char c = '\0'; read(nDescriptor, &c, 1) == 1 && c != '\n';)
    {
        strLine += c;
    }
    return strLine;
}

} // namespace

COwnNetwork::COwnNetwork()
{
    // Once is enough, and root may do without.
    [[maybe_unused]] static const bool s_bOwnWorld = BecomeRootOfOwnWorld();
    if (unshare(CLONE_NEWNET | CLONE_NEWUTS | CLONE_NEWNS) != 0 || !LayCables())
    {
        // LayCables may have stored a number before it failed, and IsEntered must not take that
        // for success.
        m_nFarEnd = -1;
    }
}

COwnNetwork::~COwnNetwork()
{
    if (m_nKeeper > 0)
    {
        // Ends the keeper's input but leaves its output open, so it can still write while it
        // clears up. The wait lasts until it has finished.
        shutdown(m_nKeeperInput, SHUT_WR);
        waitpid(m_nKeeper, nullptr, 0);
        close(m_nKeeperInput);
    }
}

bool COwnNetwork::LayCables()
{
    int anEnds[2];
    // Closing on exec matters: a keeper that held the test's end as well would never see its input
    // end. The copies made by dup2 stay open.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, anEnds) != 0)
    {
        return false;
    }
    const char* const pszRoot = GetRoot().c_str();
    m_nKeeperInput = anEnds[0];
    m_nKeeper = fork();
    if (m_nKeeper == 0)
    {
        setsid(); // What ends the test's process group must leave it the time to clear up.
        dup2(anEnds[1], STDIN_FILENO);
        dup2(anEnds[1], STDOUT_FILENO);
        execl("/bin/bash", "bash", "--norc", "-c", szKEEPER, VORN_SOURCE_DIR "/scripts/network.sh", pszRoot, nullptr);
        _exit(127);
    }
    // Otherwise ReadLine would wait for ever if the keeper died without an answer.
    close(anEnds[1]);

    std::istringstream answer(ReadLine(m_nKeeperInput));
    std::string strMarkName;
    std::string strMark;
    std::string strNetwork;
    // From "4711 NAME value net:[1] uts:[2]" this takes 4711, NAME and value, and leaves the rest,
    // blank included, to strNetwork.
    return std::getline(answer >> m_nFarEnd >> strMarkName >> strMark >> std::ws, strNetwork) &&
           setenv(strMarkName.c_str(), strMark.c_str(), 1) == 0 && setenv("VORN_NETWORK", strNetwork.c_str(), 1) == 0;
}

bool COwnNetwork::Run(const std::string& rstrCommands)
{
    return std::system(("set -e; " + rstrCommands).c_str()) == 0;
}

std::string COwnNetwork::Read(const std::string& rstrCommand)
{
    std::string strOutput;
    if (FILE* pPipe = popen(rstrCommand.c_str(), "re"))
    {
        for (int n; (n = std::fgetc(pPipe)) != EOF;)
        {
            strOutput += static_cast<char>(n);
        }
        pclose(pPipe);
    }
    return strOutput;
}

std::string COwnNetwork::Far(const std::string& rstrCommand) const
{
    // The shell splits the text first: with "a; b" only a would run at the far end.
    return "nsenter -t " + std::to_string(m_nFarEnd) + " -n " + rstrCommand;
}

void COwnNetwork::AtFarEnd(const std::function<void()>& call) const
{
    const int nNetwork = open(("/proc/" + std::to_string(m_nFarEnd) + "/ns/net").c_str(), O_RDONLY | O_CLOEXEC);
    bool bThere = false;
    // setns moves only the thread that calls it, so the caller stays where it is. An exception out
    // of the call would end the whole process.
    std::thread([&] {
        bThere = setns(nNetwork, CLONE_NEWNET) == 0;
        if (bThere)
        {
            call();
        }
    }).join();
    close(nNetwork);
    if (!bThere)
    {
        throw std::runtime_error("the far end cannot be reached");
    }
}

} // namespace JxTech
