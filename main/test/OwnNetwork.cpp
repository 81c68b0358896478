#include <gtest/gtest.h>

#include <climits>
#include <cstdlib>
#include <sched.h>
#include <unistd.h>

namespace JxTech
{

// The gateway does not start as root on the machine's own network. Each one here makes a network for itself; where root
// may not do that, in a changed root folder for one, they share that of the tests.
class COwnNetwork : public testing::Environment
{
    void SetUp() override
    {
        if (geteuid() != 0 || std::system("unshare -Urn true 2>/dev/null") == 0)
        {
            return;
        }
        char szName[PATH_MAX] = "";
        if (unshare(CLONE_NEWNET) != 0 || std::system("ip link set lo up") != 0 ||
            readlink("/proc/self/ns/net", szName, sizeof szName - 1) < 0)
        {
            GTEST_SKIP() << "This machine gives root no network of its own.";
        }
        setenv("VORN_NETWORK", szName, 1);
    }
};

static testing::Environment* const ms_pOwnNetwork = testing::AddGlobalTestEnvironment(new COwnNetwork);

} // namespace JxTech
