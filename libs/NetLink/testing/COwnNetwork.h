#pragma once

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sched.h>
#include <string>
#include <unistd.h>

namespace JxTech
{

// Gives a test program a network that nobody else sees, where it has all rights. For tests only.
//
// One static object does it, since it must come before any thread. What it cannot have (some machines refuse it to
// ordinary users) is for the tests to skip.
class COwnNetwork
{
public:
    COwnNetwork()
    {
        const std::string strMap = "0 " + std::to_string(getuid()) + " 1";
        m_bEntered = unshare(CLONE_NEWUSER | CLONE_NEWNET) == 0 &&
                     static_cast<bool>(std::ofstream("/proc/self/uid_map") << strMap << std::flush) &&
                     Run("ip link set lo up");
    }

    bool IsEntered() const { return m_bEntered; }

    // Runs shell commands up to the first that fails.
    static bool Run(const std::string& rstrCommands) { return std::system(("set -e; " + rstrCommands).c_str()) == 0; }

    // What a shell command prints.
    static std::string Read(const std::string& rstrCommand)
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

private:
    bool m_bEntered;
};

} // namespace JxTech
