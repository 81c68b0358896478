#pragma once

#include <sys/types.h>

#include <functional>
#include <string>

namespace JxTech
{

// Gives a test the surroundings that ./run gives the gateway: a network, a host name and mounts that nobody else sees
// and where it has all rights, with the ports lan0 and lan1. Their cables end at sw0 and sw1 (192.168.0.20/24) in a
// second network, the far end. When the object goes, or the process dies, so does every program that was started
// meanwhile. For tests only: link platform_testing.
//
// It moves the calling thread, and with it the threads and programs that this starts afterwards. So a program with
// services in it has one static object; a test that only starts programs may have one of its own, after its
// CBoardCopy, whose "/etc/resolv.conf" then stands in the place of the machine's.
class COwnNetwork
{
public:
    COwnNetwork();
    ~COwnNetwork();
    COwnNetwork(const COwnNetwork&) = delete;
    COwnNetwork& operator=(const COwnNetwork&) = delete;

    // Some machines refuse it. The test must then be skipped: it stands on the machine's own network.
    bool IsEntered() const { return m_nFarEnd > 0; }

    // Runs shell commands up to the first that fails.
    static bool Run(const std::string& rstrCommands);
    // What a shell command prints.
    static std::string Read(const std::string& rstrCommand);

    // The command that does this at the far end: Run(Far("ip link set sw1 down")) pulls a cable.
    std::string Far(const std::string& rstrCommand) const;
    // Makes the call at the far end, on a thread of its own. Sockets that it opens stay there.
    void AtFarEnd(const std::function<void()>& call) const;

private:
    bool LayCables();

    pid_t m_nKeeper = -1; // The shell that has laid the cables, and clears up when its input ends.
    int m_nKeeperInput = -1;
    pid_t m_nFarEnd = -1;
};

} // namespace JxTech
