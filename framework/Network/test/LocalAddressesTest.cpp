/*
 * Checks the choice of a local address against routes laid out for the purpose. FollowTheRoutes
 * forks a child that enters a network namespace of its own, builds interfaces and routes with the
 * ip tool and compares the answers with astROUTES. The child reports through its exit status: the
 * number of wrong answers, or nNO_NETWORK if the setup failed, which skips the test. The second
 * test checks arguments only.
 */
#include "Network/LocalAddresses.h"

#include <cstdlib>
#include <fstream>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

using namespace JxTech;

namespace
{

constexpr int nNO_NETWORK = 77;

struct SRoute
{
    const char* m_pszDestination;
    const char* m_pszLocal;
};

constexpr SRoute astROUTES[] = {
    {"198.51.100.9", "10.1.0.1"}, // The default route.
    {"0.0.0.0", "10.1.0.1"},
    {"10.2.0.77", "10.2.0.1"},  // A network of its own beats it.
    {"172.16.5.5", "10.2.0.1"}, // So does a route through a gateway,
    {"172.16.6.6", "10.1.0.1"}, // and a longer prefix beats that.
    {"10.2.0.1", "127.0.0.1"},
    {"127.0.0.1", "127.0.0.1"},
    {"2001:db8:9::9", "2001:db8:1::1"},
    {"::", "2001:db8:1::1"},
    {"2001:db8:2::9", "2001:db8:2::1"},
    {"2001:db8:2::1", "::1"},
    {"::1", "::1"},
    {"fe80::9", "::"},
};

// Root of a network that nobody else sees.
bool EnterOwnNetwork()
{
    // Built before unshare, because getuid gives another number in the new namespace until the map
    // is written. For user 1000 the text is "0 1000 1": one id, 0 inside and 1000 outside.
    const std::string strMap = "0 " + std::to_string(getuid()) + " 1";
    return unshare(CLONE_NEWUSER | CLONE_NEWNET) == 0 &&
           static_cast<bool>(std::ofstream("/proc/self/uid_map") << strMap << std::flush);
}

// Runs in a process of its own, with two interfaces, va and vb.
int CheckRoutes()
{
    // accept_dad is 0 so that IPv6 addresses are usable at once, without the search for
    // duplicates. The peers pa and pb are brought up to give va and vb a link.
    if (!EnterOwnNetwork() ||
        std::system("exec >/dev/null 2>&1; set -e; "
                    "ip link set lo up; ip link add va type veth peer name pa; ip link add vb type veth peer name pb; "
                    "for i in va pa vb pb; do echo 0 > /proc/sys/net/ipv6/conf/$i/accept_dad; ip link set $i up; done; "
                    "ip addr add 10.1.0.1/24 dev va; ip addr add 10.2.0.1/24 dev vb; "
                    "ip addr add 2001:db8:1::1/64 dev va; ip addr add 2001:db8:2::1/64 dev vb; "
                    "ip route add default via 10.1.0.254; ip -6 route add default via 2001:db8:1::254; "
                    "ip route add 172.16.0.0/16 via 10.2.0.254; ip route add 172.16.6.0/24 via 10.1.0.254") != 0)
    {
        return nNO_NETWORK;
    }
    int nWrong = 0;
    for (const SRoute& rst : astROUTES)
    {
        const CString strLocal = GetLocalIPAddr(CSocketAddr(rst.m_pszDestination, 5060)).GetAddress(false);
        if (!(strLocal == rst.m_pszLocal))
        {
            std::fprintf(stderr, "%s: %s, not %s\n", rst.m_pszDestination, strLocal.CStr(), rst.m_pszLocal);
            ++nWrong;
        }
    }

    CVector<SLocalIpAddress> vecAddresses;
    GetAllLocalIpAddresses(&vecAddresses);
    unsigned uFound = 0;
    for (const SLocalIpAddress& rst : vecAddresses)
    {
        uFound += rst.m_strInterface == "vb" &&
                  (rst.m_address == CSocketAddr("10.2.0.1") || rst.m_address == CSocketAddr("2001:db8:2::1"));
        // Loopback addresses must not be listed.
        nWrong += rst.m_strInterface == "lo";
    }
    nWrong += uFound != 2;

    // With nothing better, a link-local address and the interface that it needs.
    nWrong += std::system("ip -6 addr flush scope global; ip -6 route replace default dev vb metric 1") != 0;
    const CSocketAddr linkLocal = GetLocalIPAddr(CSocketAddr("2001:db8:9::9"));
    // fe80:: serves as a sample of the link-local scope; the zone must be vb, which now has the
    // default route.
    nWrong += !linkLocal.IsEqualScope(CSocketAddr("fe80::")) || linkLocal.GetScopeId() != if_nametoindex("vb");
    return nWrong;
}

TEST(LocalAddresses, FollowTheRoutes)
{
    // unshare changes the calling process for good, and a new user namespace demands a process
    // with a single thread; a forked child meets both.
    const pid_t nChild = fork();
    if (nChild == 0)
    {
        _exit(CheckRoutes());
    }
    int nStatus = -1;
    ASSERT_EQ(nChild, waitpid(nChild, &nStatus, 0));
    if (WIFEXITED(nStatus) && WEXITSTATUS(nStatus) == nNO_NETWORK)
    {
        GTEST_SKIP() << "no network of its own here";
    }
    // Compares the raw status, so that a child killed by a signal fails the test too.
    EXPECT_EQ(0, nStatus);
}

TEST(LocalAddresses, AreListedIntoAnEmptyVectorOnly)
{
    CVector<SLocalIpAddress> vecAddresses;
    EXPECT_EQ(resFE_INVALID_ARGUMENT, GetAllLocalIpAddresses(nullptr));
    vecAddresses.Append({});
    EXPECT_EQ(resFE_INVALID_ARGUMENT, GetAllLocalIpAddresses(&vecAddresses));
}

} // namespace
