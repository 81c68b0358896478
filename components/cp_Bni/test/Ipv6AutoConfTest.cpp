/*
 * Plays routers and DHCPv6 servers on the far end sw0 of lan0 and watches which addresses, routers
 * and name servers "Uplink" takes from them. Advertise sends a router advertisement from one of
 * two link-local senders, and Tell hands over a message as the DHCP client's script would. The
 * addresses get names such as Uplink-GU-1 and Uplink-UL-1, whose status rows and reports are what
 * the tests look at. Lifetimes are real seconds, so some tests wait for one to run out.
 */
#include "Kernel/CTimer.h"
#include "cp_Bni/test/CNetworkTest.h"
#include "platform/Root.h"

#include <netinet/icmp6.h>

namespace JxTech
{

namespace
{

class Ipv6AutoConf : public CNetworkTest
{
protected:
    void SetUp() override
    {
        CNetworkTest::SetUp();
        if (IsSkipped())
        {
            return;
        }
        // Two link-local addresses let the one far link pose as two routers. "nodad" makes them
        // usable without waiting for duplicate address detection.
        Far("sh -c 'for i in a b; do ip address replace fe80::$i/64 dev sw0 nodad; done'");
        Configure("Uplink", "ConnectionType=Ip6AutoConf");
        // Advertisements are sent only after lan0 has its own link-local address.
        ASSERT_BECOMES(Count("added lan0-LL"), 1);
    }
};

} // namespace

TEST_F(Ipv6AutoConf, FormsAnAddressOfEachUsablePrefix)
{
    // Two of the four prefixes are usable. A /48 leaves 80 bits, which the 64-bit interface
    // identifier does not fill, and a lifetime of 0 offers nothing.
    Advertise("fe80::a", {{"2001:db8:1::"}, {"fd00:1:2:3::"}, {"2001:db8:2::", 600, 48}, {"2001:db8:3::", 0}});
    ASSERT_BECOMES(Count("added Uplink-"), 2);
    EXPECT_EQ(Addresses("lan0"), "2001:db8:1::ff:fe00:1/64 fd00:1:2:3:0:ff:fe00:1/64");
    // The unique local fd00 prefix is named UL and the global one GU. "Uplink" itself has no row
    // of its own, hence the error at the end.
    EXPECT_EQ(Status("Uplink-UL-1") + Status("Uplink-GU-1", "DefaultRouter") + Status("Uplink"),
              "Activefe80::a%lan0CsbErrNotFound");
    EXPECT_EQ(Count("complete Uplink"), 1);

    // The router now names 2001:db8:4:: in place of 2001:db8:1::. The new address takes over the
    // name GU-1, and the fd00 address, which is still advertised, must not be touched: the sum
    // below is 1 + 0.
    Advertise("fe80::a", {{"2001:db8:4::"}, {"fd00:1:2:3::"}});
    ASSERT_BECOMES(Count("added Uplink-GU-1 2001:db8:4::ff:fe00:1"), 1);
    EXPECT_EQ(Count("removed Uplink-GU-1 2001:db8:1::ff:fe00:1") + Count("removed Uplink-UL"), 1);
}

TEST_F(Ipv6AutoConf, TakesAnAddressAgainAfterItsLifetimeHasEnded)
{
    // Valid for two seconds, and not renewed.
    Advertise("fe80::a", {{"2001:db8:1::", 2}});
    ASSERT_BECOMES(Count("removed Uplink-GU-1"), 1);
    EXPECT_EQ(Status("Uplink-GU-1"), "CsbErrNotFound");
    Forget();
    // The same prefix must count as new after its end, and not as one that is known already.
    Advertise("fe80::a", {{"2001:db8:1::"}});
    ASSERT_BECOMES(Count("added Uplink-GU-1 2001:db8:1::ff:fe00:1"), 1);
}

// Both routers advertise 2001:db8:1::, and the second tries to cut it to one second. What one
// router has given may end only through that router or through its own lifetime.
TEST_F(Ipv6AutoConf, LetsNoRouterTakeAwayWhatAnotherHasGiven)
{
    Advertise("fe80::a", {{"2001:db8:1::"}});
    // The last argument is the router's lifetime: 0 means that fe80::b offers prefixes but is no
    // default router.
    Advertise("fe80::b", {{"2001:db8:1::", 1}, {"2001:db8:2::"}}, 0, 0);
    ASSERT_BECOMES(Count("added Uplink-"), 2);
    EXPECT_EQ(GetRouters("Uplink"), "fe80::a%lan0");
    // Both addresses must still have five or six hundred seconds left, so the lifetime of 1 was
    // not taken over.
    EXPECT_EQ(COwnNetwork::Read("ip address show dev lan0 scope global | grep -c 'valid_lft [56]..sec'"), "2\n");

    // Reads the kernel's own count of router solicitations sent, for the whole network namespace.
    const auto getSolicitations = [] {
        return std::stoi(COwnNetwork::Read("awk '/Icmp6OutRouterSolicits/ { print $2 }' /proc/net/snmp6"));
    };
    const int nBefore = getSolicitations();
    // The first router resigns and names no prefix. Its address goes, while that of fe80::b stays.
    Advertise("fe80::a", {}, 0, 0);
    ASSERT_BECOMES(GetRouters("Uplink") + Addresses("lan0"), "2001:db8:2::ff:fe00:1/64");
    ASSERT_BECOMES(getSolicitations(), nBefore + 1); // For a router that was forgotten when this one came.
}

// Forty prefixes meet a ceiling of 32 addresses. A second router that comes when the places are
// taken must still get one.
TEST_F(Ipv6AutoConf, HasACeilingOnItsAddressesThatShutsNoRouterOut)
{
    std::vector<SRouterPrefix> vecPrefixes;
    for (int n = 1; n <= 40; ++n)
    {
        vecPrefixes.push_back({"2001:db8:" + std::to_string(n) + "::"});
    }
    Advertise("fe80::a", vecPrefixes);
    ASSERT_BECOMES(Count("added Uplink-GU-"), 32);
    EXPECT_EQ(Status("Uplink-GU-32") + Status("Uplink-GU-33"), "ActiveCsbErrNotFound");

    // The new router's address takes the last place, GU-32, from the router that holds them all.
    Advertise("fe80::b", {{"2001:db8:b::"}});
    ASSERT_BECOMES(Count("added Uplink-GU-32 2001:db8:b::ff:fe00:1"), 1);
    // Both resign as routers but go on advertising their prefixes, so the addresses must stay as
    // they were shared out.
    Advertise("fe80::a", vecPrefixes, 0, 0);
    Advertise("fe80::b", {{"2001:db8:b::"}}, 0, 0);
    ASSERT_BECOMES(GetRouters("Uplink"), "");
    EXPECT_EQ(Status("Uplink-GU-32", "IpAddr"), "2001:db8:b::ff:fe00:1/64");
}

// Each may move the default route, which others need longer for than a stranger for his next packet.
TEST_F(Ipv6AutoConf, HearsTenAdvertisementsInASecondAndNoMore)
{
    // Taken before the first advertisement is sent, so that the measured time covers them all.
    const uint64_t uBeginMs = CTimer::GetSystemUpTimeMs();
    for (int n = 0; n < 200; ++n)
    {
        Advertise(n % 2 == 0 ? "fe80::a" : "fe80::b", {});
    }
    // After 2500 ms, for example, this is 2 + 2 = 4, which allows 40 reports. The addition covers
    // a second that had begun before and one that is not yet over.
    const int nSeconds = static_cast<int>((CTimer::GetSystemUpTimeMs() - uBeginMs) / 1000) + 2; // Begun ones count.
    ASSERT_BECOMES(Count("170-") >= 10, true);
    EXPECT_LE(Count("170-"), 10 * nSeconds);
}

// Addresses that are held back by another interface still age. When the way is free, they must
// come with what is left of their lifetime, or not at all.
TEST_F(Ipv6AutoConf, KeepsTheLifetimesOfTheRouterAndOfAddressesThatWait)
{
    // The /32 covers both prefixes below, and the priority of 60 makes "Uplink" the one that has
    // to wait.
    AddInterface("Six", "LinkName=lan1 ConnectionType=Ip6Static StaticIpAddr=2001:db8::5/32 Priority=60");
    ASSERT_BECOMES(Count("added Six"), 1);
    Advertise("fe80::a", {{"2001:db8:1::"}, {"2001:db8:2::", 2}}, 0, 1);
    ASSERT_BECOMES(Count("280-Uplink-GU-"), 2);
    // The router's one second and the two seconds of GU-2 have both run out while they waited.
    ASSERT_BECOMES(GetRouters("Uplink") + Status("Uplink-GU-2"), "CsbErrNotFound");

    Configure("Six", "Delete=Delete");
    ASSERT_BECOMES(Addresses("lan0"), "2001:db8:1::ff:fe00:1/64");
    // At least two of the 600 seconds are gone by now, so the kernel must show 5xx. A full 600
    // would mean that the lifetime had begun anew.
    EXPECT_NE(COwnNetwork::Read("ip address show dev lan0 scope global").find("valid_lft 5"), std::string::npos);
}

TEST_F(Ipv6AutoConf, YieldsOneAddressToAHigherPriorityOrToAnotherHost)
{
    // The far side already owns the address that the unit will form of the third prefix, so
    // duplicate address detection has to find it.
    Far("ip address add 2001:db8:3::ff:fe00:1/64 dev sw0 nodad");
    Advertise("fe80::a", {{"2001:db8:1::"}, {"2001:db8:2::"}, {"2001:db8:3::"}});
    // Two addresses come up and one conflict is reported, which makes three.
    ASSERT_BECOMES(Count("added Uplink-") + Count("285-Uplink-GU-3"), 3);
    ASSERT_BECOMES(Status("Uplink-GU-3"), "NetworkConflict");

    // This overlaps the second prefix only, so just GU-2 has to yield and GU-1 stays.
    AddInterface("Six", "LinkName=lan1 ConnectionType=Ip6Static StaticIpAddr=2001:db8:2::5/64 Priority=60");
    ASSERT_BECOMES(Status("Uplink-GU-2") + Addresses("lan0"), "InvalidConfig2001:db8:1::ff:fe00:1/64");
    Configure("Six", "Delete=Delete");
    ASSERT_BECOMES(Count("added Uplink-GU-2"), 2);
}

// The flags of an advertisement decide what DHCP is asked for: "managed" for addresses, "other"
// for the remaining settings too. The address formed of the router's own prefix must survive
// whatever the client reports.
TEST_F(Ipv6AutoConf, AsksDhcpForWhatTheRoutersSayAndKeepsTheirAddresses)
{
    Advertise("fe80::a", {{"2001:db8:1::"}}, ND_RA_FLAG_MANAGED);
    const std::string strLease = R"(dhcpBound6("2001:db8:9::9", "128", "", "2001:db8::53", "", "", "", "", "", ""))";
    Tell("lan0_ip6", strLease);
    ASSERT_BECOMES(Count("added Uplink-GU-2 2001:db8:9::9"), 1);
    EXPECT_EQ(GetDnsServers("Uplink"), "") << "nobody has said to ask for them";

    // The removal's report comes when the address is there again.
    Tell("lan0_ip6", R"(renew6("2001:db8:9::9", "64", "", "", "", "", "", "", "", ""))");
    ASSERT_BECOMES(Count("added Uplink-GU-2"), 2);
    EXPECT_EQ(Status("Uplink-GU-2", "IpAddr"), "2001:db8:9::9/64");

    // The client does not know that the kernel has dropped its address.
    ASSERT_TRUE(COwnNetwork::Run("ip address del 2001:db8:9::9/64 dev lan0"));
    ASSERT_BECOMES(Status("Uplink-GU-2"), "CsbErrNotFound");
    // A renewal that changes nothing for the client must still put the missing address back.
    Tell("lan0_ip6", R"(renew6("2001:db8:9::9", "64", "", "", "", "", "", "", "", ""))");
    ASSERT_BECOMES(Count("added Uplink-GU-2"), 3);

    // A server that numbers its network anew, as its client tells it.
    ASSERT_TRUE(COwnNetwork::Run("reason=REBIND6 old_ip6_address= new_ip6_address=2001:db8:9::a new_ip6_prefixlen=128 "
                                 "BOUND=/dev/null FIFO=" +
                                 RootedPath(szRUN + std::string("daemons_bni_fifo_lan0_ip6")) + " sh " +
                                 RootedPath("/vorn/persistent/Components/CP_Bni/bin/dhclient_event.ash")));
    ASSERT_BECOMES(Count("added Uplink-GU-3 2001:db8:9::a"), 1);

    // The added flag needs a client that asks for more, so its configuration is written anew and
    // the leased address goes until there is a new lease.
    Advertise("fe80::a", {{"2001:db8:1::"}}, ND_RA_FLAG_MANAGED | ND_RA_FLAG_OTHER);
    ASSERT_BECOMES(
        m_board.Read(szRUN + std::string("dhclient_lan0_ip6.conf")).find("name-servers") != std::string::npos, true);
    EXPECT_EQ(Status("Uplink-GU-2"), "CsbErrNotFound");
    Tell("lan0_ip6", strLease);
    ASSERT_BECOMES(GetDnsServers("Uplink"), "2001:db8::53");
    // Link-local servers are of use only with the link they belong to, so %lan0 is appended to
    // them; the host name ntp.test stays as it is.
    Tell("lan0_ip6", R"(renew6("2001:db8:9::9", "128", "", "fe80::53", "fe80::123 ntp.test", "", "", "", "", ""))");
    ASSERT_BECOMES(GetDnsServers("Uplink"), "fe80::53%lan0");
    CVector<CString> vecTimeServers;
    GetEventDispatcher<CAutoConfigEventDispatcher>().GetLastNtpServersChange("Uplink", vecTimeServers);
    EXPECT_EQ(vecTimeServers, (CVector<CString>{"fe80::123%lan0", "ntp.test"}));
    EXPECT_EQ(Count("removed Uplink-GU-1"), 0);
    Tell("lan0_ip6", R"(deconfig6("2001:db8:9::9", "128"))");
    ASSERT_BECOMES(Addresses("lan0"), "2001:db8:1::ff:fe00:1/64");
}

// No advertisement is sent here, so the unit has to turn to DHCP by itself.
TEST_F(Ipv6AutoConf, LeasesFromARealServerWhenNoRouterAnswers)
{
    if (!HasPeer("dhcpd"))
    {
        GTEST_SKIP();
    }
    // The server needs an address of its own within the subnet that it serves.
    Far("ip address add 2001:db8:5::1/64 dev sw0 nodad");
    m_board.Write("/tmp/leases", "");
    // A range of one address makes the lease predictable.
    m_board.Write("/tmp/dhcpd.conf", R"(subnet6 2001:db8:5::/64 { range6 2001:db8:5::77 2001:db8:5::77;
                  option dhcp6.name-servers 2001:db8:5::53; option dhcp6.domain-search "example.net", "other.net"; })");
    StartPeer("dhcpd -6 -d --no-pid -cf dhcpd.conf -lf leases sw0");
    ASSERT_BECOMES(Count("added Uplink-GU-1 2001:db8:5::77"), 1);
    EXPECT_EQ(GetDnsServers("Uplink"), "2001:db8:5::53");
    EXPECT_EQ(Count("175-Domain name \"example.net\""), 1);
    // Disabling the interface must give the lease back, which is visible in the server's output.
    Configure("Uplink", "Activation=Disable");
    ASSERT_TRUE(Eventually([&] { return m_board.Read("/tmp/peer").find("Release message") != std::string::npos; }));
}

} // namespace JxTech
