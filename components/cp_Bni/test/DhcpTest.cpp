/*
 * Checks how the component takes, changes and loses DHCP leases. Tests that call HasPeer play
 * against a real dhcpd, which StartServer sets up at the far end; the others write a client's
 * messages into its FIFO with Tell and need no server. The FIFO keeps the order, so once a later
 * message shows its effect, the earlier ones can be checked without waiting. Joined texts such as
 * Addresses + Status test several states in one comparison, where an empty part means that nothing
 * is set.
 */
#include "Daemons/CDhcpClient.h"
#include "Services/IDhcpClientCtrl.h"
#include "cp_Bni/test/CNetworkTest.h"
#include "platform/Root.h"

#include <csignal>
#include <filesystem>
#include <random>
#include <regex>

namespace JxTech
{

namespace
{

// A message has ten fields, beginning with address, mask, routers, DNS, NTP, domain and classless
// routes. Here all after the mask are empty.
std::string Lease(const char* pszName, const char* pszAddress, const char* pszMask = "255.255.255.0")
{
    return std::string(pszName) + "(\"" + pszAddress + "\", \"" + pszMask + R"(", "", "", "", "", "", "", "", ""))";
}

size_t CountDescriptors()
{
    // Includes the descriptor that reads the directory, which is one too many in each call and so
    // cancels out in a comparison.
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

class Dhcp : public CNetworkTest
{
protected:
    // The range has just two addresses, so a test can foresee which are left. The server needs an
    // address of the subnet on sw0, and a lease file that exists, even if empty. The wait makes
    // sure that it listens before the test goes on.
    void StartServer(const std::string& rstrOptions)
    {
        Far("ip address add 10.5.0.1/24 dev sw0");
        m_board.Write("/tmp/leases", "");
        m_board.Write("/tmp/dhcpd.conf",
                      "authoritative; ping-check false; option routes code 121 = array of integer 8;\n"
                      "subnet 10.5.0.0 netmask 255.255.255.0 { range 10.5.0.100 10.5.0.101; " +
                          rstrOptions + " }\n");
        StartPeer("dhcpd -4 -d --no-pid -cf dhcpd.conf -lf leases sw0");
        ASSERT_TRUE(Eventually([&] { return HasServerSaid("Server starting service"); })) << m_board.Read("/tmp/peer");
    }
    bool HasServerSaid(const char* pszPattern) const
    {
        return std::regex_search(m_board.Read("/tmp/peer"), std::regex(pszPattern));
    }
};

} // namespace

TEST_F(Dhcp, TakesWhatARealServerGivesAndGivesItBack)
{
    if (!HasPeer("dhcpd"))
    {
        GTEST_SKIP();
    }
    StartServer(
        R"(option routers 10.5.0.1; option domain-name-servers 10.5.0.53, 10.5.0.54; option ntp-servers 10.5.0.123;
                   option domain-name "example.net"; option tftp-server-name "a\"b\nnak()\n"; option bootfile-name "unit.cfg";
                   option vendor-encapsulated-options 01:02:aa:0b; option routes 24, 10, 7, 7, 10, 5, 0, 7, 0, 10, 5, 0, 2;)");
    Set("Bni.DhcpClientClasslessStaticRouteOption", "Request");
    ASSERT_BECOMES(Count("360-Route to 10.7.7.0/24 by 10.5.0.7"), 1);
    ASSERT_BECOMES(GetRouters("Uplink"), "10.5.0.2 10.5.0.1");
    ASSERT_BECOMES(Count("330-Provisioning option \"unit.cfg\"") > 0, true);
    EXPECT_EQ(Addresses("lan0") + Status("Uplink"), "10.5.0.100/24Active");
    EXPECT_EQ(GetDnsServers("Uplink"), "10.5.0.53 10.5.0.54");
    EXPECT_GT(Count("160-Time server 10.5.0.123") * Count("175-Domain name \"example.net\""), 0);
    EXPECT_EQ(Count("110-"), 0) << "a server cannot speak for the client";
    CBlob blobVendor;
    EXPECT_TRUE(GetEventDispatcher<CAutoConfigEventDispatcher>().GetLastVendorOptionReceived("Uplink", 1, blobVendor));
    EXPECT_EQ(blobVendor.View(), "\xaa\x0b");

    Forget();
    m_board.Write("/tmp/peer", "");
    Set("Bni.DhcpClientClasslessStaticRouteOption", "None");
    ASSERT_BECOMES(Count("added Uplink 10.5.0.100"), 1);
    // The part [^]* matches line breaks too, so the release must come first and the new request on
    // some later line.
    EXPECT_TRUE(HasServerSaid("DHCPRELEASE of 10.5.0.100[^]*DHCPREQUEST for 10.5.0.100")) << m_board.Read("/tmp/peer");

    Forget();
    // Unlike the change of the option above, this restart must keep the address: the lease is
    // reported again, without a removal.
    QueryCtrl<IDhcpClientCtrl>("Bni")->RestartDhcpClientA("Uplink");
    ASSERT_BECOMES(Count("100-DHCP has given the address 10.5.0.100/24 to Uplink"), 1);
    EXPECT_EQ(Count("removed Uplink"), 0);
}

TEST_F(Dhcp, WishesForItsLastAddressButTakesAnother)
{
    if (!HasPeer("dhcpd"))
    {
        GTEST_SKIP();
    }
    Order("Bni", "Stop");
    StartServer("");
    for (const auto& [pszLast, pszLeased] : {std::pair{"10.5.0.101", "10.5.0.101/24"}, {"10.9.0.7", "10.5.0.10"}})
    {
        m_board.Write("/vorn/persistent/Components/CP_Bni/var/last_ip_addr_lan0", pszLast);
        Order("Bni", "Start");
        ASSERT_TRUE(Eventually([&] { return Addresses("lan0").starts_with(pszLeased); })) << m_board.Read("/tmp/peer");
        Order("Bni", "Stop");
    }
}

TEST_F(Dhcp, DeclinesAnAddressThatAnotherHostHas)
{
    if (!HasPeer("dhcpd"))
    {
        GTEST_SKIP();
    }
    Set("Bni.DhcpClientDuplicateIpAddressDetectionEnable", "Enable");
    Far("ip address add 10.5.0.100/32 dev sw0");
    StartServer("");
    QueryCtrl<IDhcpClientCtrl>("Bni")->RestartDhcpClientA("Uplink");
    ASSERT_BECOMES(Addresses("lan0"), "10.5.0.101/24");
    EXPECT_EQ(Count("285-Uplink cannot come up: another host has the address 10.5.0.100"), 1);
    EXPECT_EQ(Count("added Uplink 10.5.0.100"), 0);
    EXPECT_TRUE(HasServerSaid("DHCPDECLINE of 10.5.0.100")) << m_board.Read("/tmp/peer");
}

TEST_F(Dhcp, TakesOverTheClientThatAKilledProcessHasLeft)
{
    if (!HasPeer("dhcpd"))
    {
        GTEST_SKIP();
    }
    Order("Bni", "Stop");
    StartServer("");
    CBinarySemaphore semBound(0);
    std::optional<CDhcpClient> former;
    // Plays the former process: the client object is destroyed after a first message, while its
    // dhclient is expected to run on. The same process id at the end shows that the service has
    // taken it over and started no other.
    m_runner.Run([&] {
        former.emplace(*m_runner.GetThread(), [&](CDaemonMessage&) { semBound.Signal(); });
        former->StartDhcpClient({.m_strNetwork = "Uplink", .m_strLink = "lan0"});
    });
    EXPECT_TRUE(semBound.Wait(uPATIENCE_MS));
    m_runner.Run([&] { former.reset(); });
    const int nClient = FindDaemon("dhclient");

    Order("Bni", "Start");
    ASSERT_BECOMES(Addresses("lan0"), "10.5.0.100/24");
    EXPECT_EQ(FindDaemon("dhclient"), nClient);
}

TEST_F(Dhcp, FollowsItsLease)
{
    ASSERT_BECOMES(Status("Uplink"), "WaitingResponse");
    // The first lease lacks a mask and the second has an IPv6 address. Both are refused, hence the
    // two notifications 140, and the third is applied.
    Tell("lan0_ip4", Lease("dhcpBound", "10.5.0.7", ""));
    Tell("lan0_ip4", Lease("dhcpBound", "2001:db8::7"));
    Tell("lan0_ip4", Lease("dhcpBound", "10.5.0.7"));
    ASSERT_BECOMES(Count("added Uplink 10.5.0.7"), 1);
    EXPECT_EQ(Count("140-"), 2);
    EXPECT_EQ(Count("complete Uplink"), 1);
    EXPECT_EQ(m_board.Read("/vorn/persistent/Components/CP_Bni/var/last_ip_addr_lan0"), "10.5.0.7");

    Tell("lan0_ip4", Lease("renew", "10.5.0.7", "255.255.0.0"));
    ASSERT_BECOMES(Addresses("lan0"), "10.5.0.7/16");
    Tell("lan0_ip4", R"(renew("10.5.0.7", "255.255.0.0", "10.5.0.1", "", "", "", "", "", "", ""))");
    ASSERT_BECOMES(GetRouters("Uplink"), "10.5.0.1");
    Tell("lan0_ip4", "nak()");
    ASSERT_BECOMES(Addresses("lan0") + GetRouters("Uplink") + Status("Uplink"), "WaitingResponse");

    // A renew is enough to set the address, even though the dhcpBound before it is refused for its
    // empty mask.
    Tell("lan0_ip4", Lease("dhcpBound", "10.5.0.8", "") + '\n' + Lease("renew", "10.5.0.8"));
    ASSERT_BECOMES(Addresses("lan0"), "10.5.0.8/24");
    Tell("lan0_ip4", "nak()");
    ASSERT_BECOMES(Addresses("lan0") + Status("Uplink"), "WaitingResponse");

    // The router's address is in the subnet of the other interface, too.
    Tell("lan0_ip4",
         R"(dhcpBound("192.168.0.77", "255.255.255.0", "192.168.0.1", "10.5.0.2", "", "", "", "", "", ""))");
    ASSERT_BECOMES(Status("Uplink") + GetDnsServers("Uplink"), "InvalidConfig10.5.0.2");
    EXPECT_EQ(GetRouters("Uplink"), "");
    Configure("Lan1", "Activation=Disable");
    ASSERT_BECOMES(Addresses("lan0") + GetRouters("Uplink"), "192.168.0.77/24192.168.0.1");
    Configure("Lan1", "Activation=Enable");
    ASSERT_BECOMES(Addresses("lan0") + Status("Uplink") + GetRouters("Uplink"), "InvalidConfig");
    Configure("Uplink", "ConnectionType=IpStatic StaticIpAddr=10.1.1.1/24");
    ASSERT_BECOMES(Addresses("lan0"), "10.1.1.1/24");
    ASSERT_BECOMES(Count("manual Uplink"), Count("automatic Uplink"));
    EXPECT_EQ(FindDaemon("dhclient"), 0);
}

TEST_F(Dhcp, TellsWhatItLearnsOnce)
{
    Set("Bni.DhcpClientClasslessStaticRouteOption", "Request");
    // The first start came with the service, the second with the new option. Waiting for it keeps
    // the messages from going to the client that is being replaced.
    ASSERT_BECOMES(Count("automatic Uplink"), 2);
    const std::string strValues =
        R"(("10.5.0.7", "255.255.255.0", "10.5.0.1", "10.5.0.2", "10.5.0.3", "a.test", "24 10 7 7 10 5 0 1", "", "", ""))";
    Forget();
    Tell("lan0_ip4", "dhcpBound" + strValues);
    ASSERT_BECOMES(Count("learned Uplink"), 5);
    Tell("lan0_ip4", "renew" + strValues);
    Tell("lan0_ip4", R"(renew("10.5.0.7", "255.255.255.0", "10.5.0.1", "10.5.0.9", "10.5.0.3", "a.test", )"
                     R"("24 10 7 7 10 5 0 1", "", "", ""))");
    ASSERT_BECOMES(Count("learned Uplink DNS"), 2);
    EXPECT_EQ(Count("learned Uplink"), 6);
}

TEST_F(Dhcp, ForgetsTheRoutesThatARenewedLeaseNoLongerHas)
{
    const auto countRoutes = [] {
        CVector<CAutoConfigEventDispatcher::SClasslessStaticRoute> vecRoutes;
        GetEventDispatcher<CAutoConfigEventDispatcher>().GetLastClasslessStaticRoutesReceived("Uplink", vecRoutes);
        return vecRoutes.GetSize();
    };
    Set("Bni.DhcpClientClasslessStaticRouteOption", "Request");
    ASSERT_BECOMES(Count("automatic Uplink"), 2);
    Tell("lan0_ip4", R"(dhcpBound("10.5.0.7", "255.255.255.0", "", "", "", "", "24 10 7 7 10 5 0 1", "", "", ""))");
    ASSERT_BECOMES(countRoutes(), 1u);
    Tell("lan0_ip4", Lease("renew", "10.5.0.7"));
    ASSERT_BECOMES(countRoutes(), 0u);
}

TEST_F(Dhcp, GivesWayToAnInterfaceThatComesUpDuringItsProbe)
{
    Set("Bni.DhcpClientDuplicateIpAddressDetectionEnable", "Enable");
    Tell("lan0_ip4", Lease("dhcpBound", "10.5.0.7"));
    ASSERT_BECOMES(Count("100-"), 1); // The probe takes three seconds.
    Configure("Lan1", "StaticIpAddr=10.5.0.9/24");
    ASSERT_BECOMES(Status("Uplink"), "InvalidConfig");
    EXPECT_EQ(Addresses("lan0") + Addresses("lan1"), "10.5.0.9/24");
}

TEST_F(Dhcp, ForgetsNoSettingWhenALeaseEndsThatItCannotUse)
{
    Tell("lan0_ip4", Lease("dhcpBound", "192.168.0.77"));
    ASSERT_BECOMES(Status("Uplink"), "InvalidConfig");
    Configure("Uplink", "ConnectionType=IpStatic StaticIpAddr=10.1.1.1/24");
    std::this_thread::sleep_for(std::chrono::seconds(1)); // It gives the subnet two seconds to come free.
    // The lease was never on the link, so its end must leave the static address alone.
    Tell("lan0_ip4", "nak()");
    ASSERT_BECOMES(Addresses("lan0"), "10.1.1.1/24");
}

TEST_F(Dhcp, HandsAFreedLinkToTheOneThatStillWaits)
{
    AddInterface("A", "LinkName=lan0 ConnectionType=IpDhcp");
    AddInterface("B", "LinkName=lan0 ConnectionType=IpDhcp");
    // Uplink already uses DHCP on lan0, so the other two have to wait. With a static address A
    // comes up beside it, and must stay up when B takes over the DHCP client.
    ASSERT_BECOMES(Status("A") + Status("B"), "DisabledDisabled");
    Configure("A", "ConnectionType=IpStatic StaticIpAddr=10.1.1.1/24");
    ASSERT_BECOMES(Count("added A"), 1);
    Configure("Uplink", "Activation=Disable");
    ASSERT_BECOMES(Status("B"), "WaitingResponse");
    EXPECT_EQ(Count("removed A"), 0);
}

TEST_F(Dhcp, ReplacesAClientThatWasKilled)
{
    Tell("lan0_ip4", Lease("dhcpBound", "10.5.0.7"));
    ASSERT_BECOMES(Addresses("lan0"), "10.5.0.7/24");
    const int nKilled = FindDaemon("dhclient");
    ASSERT_GT(nKilled, 0);
    kill(nKilled, SIGKILL);
    ASSERT_BECOMES(Addresses("lan0") + Status("Uplink"), "WaitingResponse");
    // FindDaemon answers -1 for several, so a value above 0 means exactly one of each. An
    // isc_dhclient left over from the killed client would fail here.
    ASSERT_BECOMES(FindDaemon("dhclient") > 0 && FindDaemon("isc_dhclient") > 0, true);
    ASSERT_BECOMES(Count("automatic Uplink"), Count("manual Uplink") + 1);
}

TEST_F(Dhcp, TriesAgainAndAgainToStartItsClientAndKeepsNothingOfIt)
{
    const std::string strProgram = RootedPath("/vorn/persistent/Components/CP_Bni/bin/dhclient");
    Configure("Uplink", "Activation=Disable");
    ASSERT_BECOMES(Count("manual Uplink"), 1);
    const size_t uDescriptors = CountDescriptors();
    std::filesystem::rename(strProgram, strProgram + ".away");
    Configure("Uplink", "Activation=Enable");
    // One comes from the Disable above, the others from at least two failed starts. The
    // descriptors are polled, too, as an attempt under way may hold some for a moment.
    ASSERT_BECOMES(Count("manual Uplink") >= 3, true);
    ASSERT_BECOMES(CountDescriptors() <= uDescriptors, true);
    // No setting changes after this, so the client can only come from a further attempt of the
    // component itself.
    std::filesystem::rename(strProgram + ".away", strProgram);
    ASSERT_BECOMES(FindDaemon("dhclient") > 0, true);
}

TEST_F(Dhcp, SurvivesWhateverComesThroughItsFifo)
{
    const std::string astrSeeds[] = {
        R"(dhcpBound("10.5.0.7", "255.255.255.0", "10.5.0.1 x", "10.5.0.2", "ntp", "d", "8 10 1 2 3 4 0 1 2 3 4", "t", "f", "01:01:aa:02:00"))",
        R"(renew6("2001:db8::1", "64", "", "::1", "", "", "", "", "", ""))", R"(deconfig("10.5.0.7", "255.0.0.0"))",
        R"(pppBound("10.1.1.1", "255.255.255.255", 65535u16, {ffff}))", "exit(19)"};
    Set("Bni.DhcpClientClasslessStaticRouteOption", "Request");
    ASSERT_BECOMES(Count("automatic Uplink"), 2);
    // Keeps the notifications about thousands of bad messages out of the log.
    Set("Bni.MinSeverity", "Disable");
    std::mt19937 random(1);
    const int nMessages = std::atoi(getenv("VORN_FUZZ_COUNT") ?: "2000");
    for (int n = 0; n < nMessages; ++n)
    {
        std::string strMessage = astrSeeds[random() % std::size(astrSeeds)];
        for (unsigned u = random() % 4; u > 0; --u)
        {
            // Each change puts one character in place of up to three, about half of them from the
            // punctuation and digits that the messages use. As one always goes in, the text never
            // becomes empty and the modulus never zero.
            const char c = random() % 2 ? "\", :.0129"[random() % 9] : static_cast<char>(random());
            strMessage.replace(random() % strMessage.size(), random() % 4, 1, c);
        }
        Tell("lan0_ip4", strMessage);
    }
    Tell("lan0_ip4", "nak()\n" + Lease("dhcpBound", "10.6.0.7"));
    ASSERT_BECOMES(Addresses("lan0"), "10.6.0.7/24");
    EXPECT_EQ(Addresses("lan1"), "192.168.0.10/24");
}

} // namespace JxTech
