#pragma once

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

// What the programs share that play the board's daemons. Each is one thread that waits for signals.
namespace JxTech
{

using CArguments = std::vector<std::string>;

// From now on these signals wait until sigwaitinfo asks for them.
inline sigset_t HoldBack(std::initializer_list<int> signals)
{
    sigset_t set;
    sigemptyset(&set);
    for (const int nSignal : signals)
    {
        sigaddset(&set, nSignal);
    }
    sigprocmask(SIG_BLOCK, &set, nullptr);
    return set;
}

// The child dies with this program. The first argument is a path, or a name to search along PATH.
inline pid_t StartChild(CArguments arguments)
{
    const pid_t nParent = getpid();
    const pid_t nChild = fork();
    if (nChild != 0)
    {
        return nChild;
    }
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    std::vector<char*> vecArguments;
    for (std::string& rstrArgument : arguments)
    {
        vecArguments.push_back(rstrArgument.data());
    }
    vecArguments.push_back(nullptr);
    if (prctl(PR_SET_PDEATHSIG, SIGKILL) == 0 && getppid() == nParent)
    {
        execvp(vecArguments[0], vecArguments.data());
    }
    _exit(127);
}

// Whether it has ended well.
inline bool WaitForChild(pid_t nChild)
{
    int nStatus = -1;
    return nChild > 0 && waitpid(nChild, &nStatus, 0) == nChild && nStatus == 0;
}

// Nothing happens for -1, which it becomes.
inline void EndChild(pid_t& rnChild)
{
    if (rnChild > 0)
    {
        kill(rnChild, SIGKILL);
        WaitForChild(rnChild);
    }
    rnChild = -1;
}

inline std::string ReadFile(const std::string& rstrPath)
{
    std::ifstream file(rstrPath);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

// The word behind an option's name; empty when there is none.
inline std::string FindOption(const CArguments& rWords, std::string_view name)
{
    for (size_t u = 1; u < rWords.size(); ++u)
    {
        if (rWords[u - 1] == name)
        {
            return rWords[u];
        }
    }
    return {};
}

} // namespace JxTech
