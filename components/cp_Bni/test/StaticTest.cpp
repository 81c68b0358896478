/*
 * Drives static IP interfaces through configuration changes and through breaks made at the far end
 * of their links, then checks the addresses on the links, the status that each interface reports
 * and the log lines. The work happens in the background, so ASSERT_BECOMES waits for the first
 * visible effect and the EXPECT_EQ after it reads what must hold by then; the order of the two
 * matters. Counts of log lines add up over a test. Many checks join several texts into one, so a
 * part that should be empty shows up as a mismatch when it is not.
 */
#include "Events/IButtonEvents.h"
#include "cp_Bni/test/CNetworkTest.h"

#include <sys/resource.h>

namespace JxTech
{

using StaticInterface = CNetworkTest;

// A link that loses its carrier takes the address away, and its return brings the address back
// without any new configuration.
TEST_F(StaticInterface, FollowsItsCable)
{
    EXPECT_EQ(Addresses("lan1"), "192.168.0.10/24");
    EXPECT_EQ(Status("Lan1") + Status("Lan1", "LinkName") + Status("Lan1", "IpAddr"), "Activelan1192.168.0.10/24");

    Far("ip link set sw1 down");
    ASSERT_BECOMES(Count("removed Lan1 192.168.0.10"), 1);
    EXPECT_EQ(Count("added Lan1"), 1) << "the first poll of the ports takes nothing down";
    EXPECT_EQ(Addresses("lan1"), "");
    EXPECT_EQ(Status("Lan1") + Status("Lan1", "LinkName"), "LinkDownlan1");
    EXPECT_EQ(Get("Eth.LinkStatus[LinkName=lan1].LinkState"), "Disconnected");
    EXPECT_EQ(Get("Eth.PortsStatus[Name=ETH2].Connection"), "Disconnected");

    Far("ip link set sw1 up");
    // The count includes the line from the first start, so the second one proves the return.
    ASSERT_BECOMES(Count("added Lan1 192.168.0.10"), 2);
    EXPECT_EQ(Count("down lan1"), 1);
    EXPECT_EQ(Count("270-"), 0);

    // The reply warns of the missing link, yet the setting is taken: the interface goes down and
    // the log names lan9.
    EXPECT_EQ(Configure("Lan1", "LinkName=lan9"), "NewLinkDoesNotExist");
    ASSERT_BECOMES(Count("270-Lan1 cannot come up: there is no link lan9"), 1);
    EXPECT_EQ(Status("Lan1"), "Disabled");
}

TEST_F(StaticInterface, TakesItsNewAddressDuringABreakThatNoPollSees)
{
    using namespace std::chrono_literals;
    for (int nRound = 1; nRound <= 8; ++nRound)
    {
        const std::string address = "10.1.0." + std::to_string(nRound) + "/24";
        Configure("Lan1", "StaticIpAddr=" + address);
        std::this_thread::sleep_for(200ms); // The change waits for others a little longer.
        // Down and up lie only 100 ms apart, so the pending change has to survive a break that may
        // show in no poll.
        Far("ip link set sw1 down");
        std::this_thread::sleep_for(100ms);
        Far("ip link set sw1 up");
        ASSERT_BECOMES(Addresses("lan1"), address);
    }
}

TEST_F(StaticInterface, IsInstalledOnceTheKernelCanBeAsked)
{
    Configure("Lan1", "Activation=Disable");
    ASSERT_BECOMES(Count("removed Lan1"), 1);
    rlimit stFormer;
    getrlimit(RLIMIT_NOFILE, &stFormer);
    // A soft limit of zero makes each new file or socket fail, while those already open go on
    // working. The hard limit stays, so the former soft limit can be set again.
    const rlimit stNone{0, stFormer.rlim_max};
    setrlimit(RLIMIT_NOFILE, &stNone);
    Configure("Lan1", "Activation=Enable");
    // Kept in a variable, not asserted here: a failed assertion would leave the test with the
    // limit still at zero.
    const bool bTried = Eventually([] { return Status("Lan1") == "Active"; });
    setrlimit(RLIMIT_NOFILE, &stFormer);
    EXPECT_TRUE(bTried);
    // Still the line from the start: the status is Active, but the address has not been installed
    // yet. It follows once descriptors can be had again.
    EXPECT_EQ(Count("added Lan1"), 1);
    ASSERT_BECOMES(Addresses("lan1"), "192.168.0.10/24");
}

TEST_F(StaticInterface, KeepsItsAddressWhenOnlyTheRouterChanges)
{
    Configure("Lan1", "StaticDefaultRouter=192.168.0.1");
    ASSERT_BECOMES(GetRouters("Lan1"), "192.168.0.1");
    EXPECT_EQ(Status("Lan1", "DefaultRouter"), "192.168.0.1");
    Configure("Lan1", "StaticDefaultRouter=");
    ASSERT_BECOMES(GetRouters("Lan1"), "");
    // Setting a router and clearing it must not take the interface down in between.
    EXPECT_EQ(Count("removed Lan1") + Count("190-"), 0);

    Configure("Lan1", "StaticIpAddr=10.1.2.3 StaticDefaultRouter=10.0.0.1");
    ASSERT_BECOMES(GetRouters("Lan1"), "10.0.0.1");
    EXPECT_EQ(Addresses("lan1"), "10.1.2.3/8");
}

TEST_F(StaticInterface, GivesItsSubnetToAHigherPriorityAndTakesItBack)
{
    EXPECT_EQ(AddInterface("Equal", "LinkName=lan0 StaticIpAddr=192.168.0.11/24 Priority=60"),
              "NewStaticIpAddressConflictsWithCurrentAddress");
    ASSERT_BECOMES(Count("280-Equal cannot come up with 192.168.0.11/24: Lan1"), 1);
    EXPECT_EQ(Status("Equal") + Status("Equal", "IpAddr"), "InvalidConfig192.168.0.11/24");

    EXPECT_EQ(Configure("Equal", "Priority=61"), "CsbOkWritten");
    ASSERT_BECOMES(Addresses("lan0"), "192.168.0.11/24");
    // The address of lan1 is the empty first half of this text; the loser keeps its configuration
    // and waits.
    EXPECT_EQ(Addresses("lan1") + Status("Lan1"), "InvalidConfig");

    Configure("Equal", "Delete=Delete");
    ASSERT_BECOMES(Addresses("lan1"), "192.168.0.10/24");
    // lan0 has no address left, and the deleted interface is no longer known.
    EXPECT_EQ(Addresses("lan0") + Status("Equal"), "CsbErrNotFound");
}

TEST_F(StaticInterface, WithAWideSubnetMustWinAgainstAllThatItCovers)
{
    AddInterface("Low", "LinkName=lan0 StaticIpAddr=192.168.1.1/24 Priority=10");
    ASSERT_BECOMES(Count("added Low"), 1);
    AddInterface("Wide", "LinkName=lan0 StaticIpAddr=192.168.7.1/16 Priority=30");
    ASSERT_BECOMES(Status("Wide"), "InvalidConfig");
    EXPECT_EQ(Addresses("lan0"), "192.168.1.1/24");

    Configure("Wide", "Priority=90");
    ASSERT_BECOMES(Addresses("lan0"), "192.168.7.1/16");
    EXPECT_EQ(Addresses("lan1") + Status("Lan1") + Status("Low"), "InvalidConfigInvalidConfig");
}

// The four are an empty address, an IPv4 one for an IPv6 type, an IPv6 one without that type, and
// a loopback one.
TEST_F(StaticInterface, WithoutAUsableAddressNeverTurnsActive)
{
    AddInterface("Empty", "LinkName=lan0 StaticIpAddr=");
    AddInterface("Four", "LinkName=lan0 ConnectionType=Ip6Static StaticIpAddr=10.0.0.1/8");
    AddInterface("Six", "LinkName=lan0 StaticIpAddr=2001:db8::1/64");
    AddInterface("Local", "LinkName=lan0 StaticIpAddr=127.0.0.5/8");
    const auto statuses = [] { return Status("Empty") + Status("Four") + Status("Six") + Status("Local"); };
    ASSERT_BECOMES(statuses(), "InvalidConfigInvalidConfigInvalidConfigInvalidConfig");
    // An interface that goes down gives waiting ones another chance, which these four must not get
    // through.
    Configure("Lan1", "Activation=Disable");
    ASSERT_BECOMES(Count("removed Lan1"), 1);
    EXPECT_EQ(statuses(), "InvalidConfigInvalidConfigInvalidConfigInvalidConfig");
}

TEST_F(StaticInterface, SwitchesIpv6OnForAsLongAsItNeedsIt)
{
    const auto isOff = [] { return COwnNetwork::Read("cat /proc/sys/net/ipv6/conf/lan1/disable_ipv6") == "1\n"; };
    EXPECT_TRUE(isOff());
    // Named like its link, whose link-local network is not its own.
    AddInterface("lan1",
                 "LinkName=lan1 ConnectionType=Ip6Static StaticIpAddr=2001:db8::1/64 StaticDefaultRouter=fe80::1");
    ASSERT_BECOMES(GetRouters("lan1"), "fe80::1%lan1");
    // The link-local address belongs to an interface of its own, lan1-LL, not to the one
    // configured above.
    EXPECT_EQ(Status("lan1-LL", "IpAddr"), "fe80::ff:fe00:2/64");

    // With nodad the far end holds the address at once, so the duplicate is there before Twin asks
    // for it.
    Far("ip address add 2001:db8:2::1/64 dev sw1 nodad");
    AddInterface("Twin", "LinkName=lan1 ConnectionType=Ip6Static StaticIpAddr=2001:db8:2::1/64");
    ASSERT_BECOMES(Status("Twin"), "NetworkConflict");
    EXPECT_EQ(Count("285-Twin cannot come up: another host has the address 2001:db8:2::1"), 1);

    Configure("Twin", "Delete=Delete");
    // Nothing of the refused address stays on the link, and the good one is untouched.
    EXPECT_EQ(Addresses("lan1"), "192.168.0.10/24 2001:db8::1/64");
    Configure("lan1", "Delete=Delete");
    // The last IPv6 interface on the link has gone.
    EXPECT_TRUE(isOff());
}

// Two conflicts on two links: if each failure made the other try again, they would go on in turn
// without end.
TEST_F(StaticInterface, DoesNotWakeAnotherWhoseAddressIsTakenToo)
{
    for (const std::string number : {"0", "1"})
    {
        Far("ip address add 2001:db8:" + number + "::5/64 dev sw" + number + " nodad");
        AddInterface("Six" + number,
                     "ConnectionType=Ip6Static LinkName=lan" + number + " StaticIpAddr=2001:db8:" + number + "::5/64");
    }
    ASSERT_BECOMES(Status("Six0") + Status("Six1"), "NetworkConflictNetworkConflict");
    // Both conflicts have been logged by now, so the count has to start afresh.
    Forget();
    std::this_thread::sleep_for(std::chrono::seconds(3)); // The kernel needs one to find a duplicate.
    EXPECT_EQ(Count("285-"), 0);
}

// Addresses left in the kernel while the service was stopped must not survive its start: the
// foreign one on lan0 goes, and that of Lan1 is installed anew.
TEST_F(StaticInterface, FindsTheKernelSweptAtTheStart)
{
    Stop();
    ASSERT_TRUE(COwnNetwork::Run("ip address add 192.168.0.10/24 dev lan1; ip address add 10.9.9.9/8 dev lan0"));
    Start();
    ASSERT_BECOMES(Count("added Lan1"), 2);
    EXPECT_EQ(Addresses("lan0") + Addresses("lan1"), "192.168.0.10/24");
}

using PartialReset = CNetworkTest;

TEST_F(PartialReset, BringsTheRescueInterfaceUpInThePlaceOfOthers)
{
    // The two /25 halves, .0 to .127 and .128 to .255, do not overlap, so both can be up on lan1.
    // The /24 of the rescue interface covers both.
    Configure("Lan1", "Priority=100 StaticIpAddr=192.168.0.10/25");
    AddInterface("Upper", "LinkName=lan1 ConnectionType=IpStatic StaticIpAddr=192.168.0.200/25");
    ASSERT_BECOMES(Addresses("lan1"), "192.168.0.10/25 192.168.0.200/25");
    // Link, address and priority are all set wrong on purpose; the reset has to put each of them
    // right, even against the priority of 100 above.
    Configure("Rescue", "LinkName=lan1 StaticIpAddr=10.0.0.1/8 Priority=1");
    GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(IButtonEvents::eBUTTON_PARTIAL_RESET);
    ASSERT_BECOMES(Addresses("lan0"), "192.168.0.1/24");
    EXPECT_EQ(Addresses("lan1") + Status("Lan1"), "InvalidConfig");
    EXPECT_EQ(Count("230-The partial reset has taken Lan1 down"), 1);
    EXPECT_EQ(Count("230-The partial reset has taken Upper down"), 1);
    EXPECT_EQ(Count("answers at 192.168.0.1/24 and at fe80::0000:00ff:fe00:0001."), 1);
    ASSERT_BECOMES(Count("added lan0-LL fe80::ff:fe00:1") + Count("added lan1-LL"), 2);

    // A link that has come since was never counted for the rescue interface.
    Execute("Eth.AddVlan", "LinkName=lan1 Id=5");
    AddInterface("Six", "LinkName=lan1.5 ConnectionType=Ip6Static StaticIpAddr=2001:db8::1/64");
    ASSERT_BECOMES(Count("added Six"), 1);
    // With the rescue interface gone, both get their halves back, and the one on the VLAN keeps
    // its address.
    Configure("Rescue", "Activation=Disable");
    ASSERT_BECOMES(Addresses("lan1"), "192.168.0.10/25 192.168.0.200/25");
    EXPECT_EQ(Addresses("lan1.5"), "2001:db8::1/64");
}

TEST_F(PartialReset, StartsTheServiceWhenItIsStopped)
{
    Order("Bni", "Stop");
    // The address is gone as soon as the order returns, while the log line may come later.
    EXPECT_EQ(Addresses("lan1"), "");
    ASSERT_BECOMES(Count("removed Lan1"), 1);
    GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(IButtonEvents::eBUTTON_PARTIAL_RESET);
    ASSERT_BECOMES(Addresses("lan0"), "192.168.0.1/24");
    EXPECT_EQ(Count("240-"), 1);
}

} // namespace JxTech
