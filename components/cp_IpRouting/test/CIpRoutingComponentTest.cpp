/*
 * Runs the routing component in a test bed and compares what the kernel then holds, as the ip
 * program prints it, with exact text. The tests write settings through Do and Fill, bring networks
 * in and out with AddNetwork and RemoveNetwork, and feed router and lease data through a
 * dispatcher. Events are served later than they are raised, so a status query or Settle has to
 * come between an event and a look at the kernel. What the dispatcher has learned outlives a Stop,
 * which the restart cases build on.
 */
#include "cp_IpRouting/CIpRoutingComponent.h"

#include "ComponentBed/CRuleBed.h"
#include "Events/IAutoConfigEvents.h"
#include "platform/Root.h"

#include <filesystem>

namespace JxTech
{

namespace
{

// A path inside the unit's root: the tests pass it through RootedPath before they touch the file.
constexpr char szPROGRAM[] = "/vorn/persistent/Components/CP_IpRouting/bin/ip";
constexpr char szSTATUS[] = "IpRouting.AdvancedIpRoutesStatus[Priority=1].Status";

CSocketAddr ToAddress(const char* pszText)
{
    CSocketAddr address;
    address.SetAddress(pszText, 0, CSocketAddr::eBASE_BY_PREFIX, true);
    return address;
}

// In one line, with single blanks.
std::string Read(const std::string& rstrCommands)
{
    // xargs folds line breaks and runs of blanks into single blanks, so several lines compare as
    // one string. Errors are thrown away: a routing table that does not exist reads as empty text,
    // not as a failure.
    return COwnNetwork::Read("printf %s \"$({ " + rstrCommands + "; } 2>/dev/null | xargs)\"");
}

std::string GetPolicyRoutes()
{
    // The grep takes out the kernel's own three rules, so an empty result means that no policy
    // rule is left and that tables 1 and 2 hold nothing. Routes in other tables do not show here.
    return Read("ip rule | grep -vE 'local|main|default'; ip route show table 1; ip route show table 2");
}

std::string GetRoutes(const char* pszProtocol)
{
    return Read(std::string("ip route show proto ") + pszProtocol);
}

std::string GetForwarding()
{
    return Read("cat /proc/sys/net/ipv4/ip_forward");
}

} // namespace

class CIpRoutingComponentTest : public CRuleBed
{
protected:
    // The dispatcher is not made anew by the fixture, so routers and leases that one test has
    // stored for Wan would reach the next one.
    void TearDown() override
    {
        CRuleBed::TearDown();
        m_rLearned.ClearNetworkData("Wan");
    }

    void Start() { CRuleBed::Start(new CIpRoutingComponent, {"IpRouting"}); }

    // nPriority does not choose the priority. It has to name the row that the insert makes, so a
    // test adds its rows in the order 1, 2, 3.
    static void AddAdvancedRoute(int nPriority, const std::string& rstrSettings)
    {
        Do("IpRouting.InsertAdvancedRoute");
        Fill("IpRouting.AdvancedIpRoutes[Priority=" + std::to_string(nPriority) + ']', rstrSettings);
    }

    // As with AddAdvancedRoute, nIndex must be the number that the inserted row receives.
    static void AddStaticRoute(int nIndex, const std::string& rstrSettings)
    {
        Do("IpRouting.InsertStaticIpRoute");
        Fill("IpRouting.StaticIpRoutes[Index=" + std::to_string(nIndex) + ']', rstrSettings);
    }

    // Returns when the events before it are served.
    static void Settle() { Ask("IpRouting.ConfigModifiedStatus"); }

    CAutoConfigEventDispatcher& m_rLearned = GetEventDispatcher<CAutoConfigEventDispatcher>();
};

TEST_F(CIpRoutingComponentTest, ForwardsOnlyWhileItIsWantedOnAUnitWithSeveralLinks)
{
    Start();
    EXPECT_EQ(GetForwarding(), "1");
    // With true as second argument the request is accepted but not carried out, so forwarding
    // still reads 1 below.
    EXPECT_EQ(Ask("IpRouting.Ipv4ForwardingEnable=Disable", true), "");
    EXPECT_EQ(GetForwarding(), "1");
    Do("IpRouting.Ipv4ForwardingEnable=Disable");
    // Forwarding follows the setting without ApplyConfig, and the configuration does not count as
    // modified: "0" from the kernel and "No" from the status.
    EXPECT_EQ(GetForwarding() + Ask("IpRouting.ConfigModifiedStatus"), "0No");
    Do("IpRouting.Ipv4ForwardingEnable=Enable");
    Stop();
    EXPECT_EQ(GetForwarding(), "0");

    // Forwarding is switched on by hand first, so that the 0 read after the start can only come
    // from the component and not from the Stop above.
    ASSERT_TRUE(COwnNetwork::Run("echo 1 >/proc/sys/net/ipv4/ip_forward"));
    m_spDevices->m_uLinks = 1;
    Start();
    EXPECT_EQ(GetForwarding(), "0");
    // With one link the table of advanced routes is not there at all, while static routes can
    // still be added.
    EXPECT_EQ(Ask("IpRouting.InsertAdvancedRoute"), "CsbErrNotFound");
    Do("IpRouting.InsertStaticIpRoute");
}

TEST_F(CIpRoutingComponentTest, LinksItsProgramOnlyWhenItHasOne)
{
    const std::string strSystems = std::filesystem::read_symlink(RootedPath("/sbin/ip"));
    // The program has to go back to its place before the test ends, or later tests would run
    // without it. The checks in between are EXPECT and not ASSERT, so a failed one does not skip
    // the way back.
    std::filesystem::rename(RootedPath(szPROGRAM), RootedPath("/tmp/ip"));
    Start();
    EXPECT_EQ(std::filesystem::read_symlink(RootedPath("/sbin/ip")), strSystems);
    Stop();
    std::filesystem::rename(RootedPath("/tmp/ip"), RootedPath(szPROGRAM));
    Start();
    EXPECT_EQ(std::filesystem::read_symlink(RootedPath("/sbin/ip")), RootedPath(szPROGRAM));
}

TEST_F(CIpRoutingComponentTest, RefusesWhatCannotBeARoute)
{
    Start();
    // An empty SourceLink, and an empty Link below, are valid and mean that none is chosen. They
    // are set before the loops to show that not every empty value is refused.
    AddAdvancedRoute(1, "SourceAddress=10.1.1.1 SourceLink=lan0 SourceLink=");
    AddStaticRoute(1, "Link=");
    // The two settings write a network differently: SourceAddress wants "Lan/" with the slash,
    // ForwardToNetwork wants "Lan" without it. Each form is refused in the other's place.
    for (const char* pszSetting :
         {"SourceAddress=Lan", "SourceLink=lan9", "ForwardToNetwork=", "ForwardToNetwork=Lan/"})
    {
        EXPECT_EQ(Ask(std::string("IpRouting.AdvancedIpRoutes[Priority=1].") + pszSetting), "CsbErrRange")
            << pszSetting;
    }
    for (const char* pszSetting : {"Destination=", "Destination=0.0.0.0/0", "Gateway=", "Gateway=::1", "Link=lan9"})
    {
        EXPECT_EQ(Ask(std::string("IpRouting.StaticIpRoutes[Index=1].") + pszSetting), "CsbErrRange") << pszSetting;
    }
}

TEST_F(CIpRoutingComponentTest, AnAdvancedRouteFollowsItsNetworksAndTheirRouter)
{
    Start();
    // Three rows for three outcomes: the first is complete, the second was never activated, and
    // the third is active but names no source, which makes it invalid whatever networks exist.
    AddAdvancedRoute(1, "Activation=Enable SourceAddress=Lan/ SourceLink=lan1 ForwardToNetwork=Wan");
    AddAdvancedRoute(2, "SourceLink=lan1 ForwardToNetwork=Wan");
    AddAdvancedRoute(3, "Activation=Enable ForwardToNetwork=Wan");
    Do("IpRouting.ApplyConfig");
    AddNetwork("Wan", "lan0", "10.0.0.2");
    // Wan is there but Lan is not, so the source "Lan/" has no address to stand for yet.
    EXPECT_EQ(Ask(szSTATUS), "InvalidConfig");

    AddNetwork("Lan", "lan1", "192.168.5.3");
    m_rLearned.SetReceivedRouterList({ToAddress("10.0.0.1")}, "Wan");
    m_rLearned.EvDefaultRoutersReceivedA("Wan");
    EXPECT_EQ(Ask("IpRouting.AdvancedIpRoutesStatus"),
              "1,Lan/,lan1,Wan,Active;2,,lan1,Wan,Disabled;3,,,Wan,InvalidConfig;");
    // The rule takes its source from Lan's address and prefix. Its table holds the default route
    // over the learned router and the link routes of both networks.
    const std::string strInstalled = "1: from 192.168.5.3/24 iif lan1 lookup 1 default via 10.0.0.1 dev lan0 "
                                     "10.0.0.0/24 dev lan0 scope link src 10.0.0.2 "
                                     "192.168.5.0/24 dev lan1 scope link src 192.168.5.3";
    EXPECT_EQ(GetPolicyRoutes(), strInstalled);

    // No route names this network, but it lies on the source link lan1, so its link route joins
    // the table and leaves again with it.
    AddNetwork("Neighbour", "lan1", "192.168.7.1");
    Settle();
    EXPECT_EQ(GetPolicyRoutes(), strInstalled + " 192.168.7.0/24 dev lan1 scope link src 192.168.7.1");
    RemoveNetwork("Neighbour");
    Settle();
    EXPECT_EQ(GetPolicyRoutes(), strInstalled);

    RemoveNetwork("Lan");
    EXPECT_EQ(Ask(szSTATUS), "InvalidConfig");
    EXPECT_EQ(GetPolicyRoutes(), "");
    AddNetwork("Lan", "lan1", "192.168.5.3");
    EXPECT_EQ(Ask(szSTATUS), "Active");
    Stop();
    EXPECT_EQ(GetPolicyRoutes(), "");

    // As a process that was killed leaves them.
    ASSERT_TRUE(COwnNetwork::Run("ip rule add dev lan1 from 192.168.5.3/24 pref 1 table 1; "
                                 "ip route add 10.0.0.0/24 dev lan0 table 1"));
    // The rule and the route left behind match what the component installs itself. Equal text
    // afterwards shows that neither stands there twice.
    Start();
    EXPECT_EQ(Ask(szSTATUS), "Active");
    EXPECT_EQ(GetPolicyRoutes(), strInstalled);
}

TEST_F(CIpRoutingComponentTest, ForwardingBringsTheAdvancedRoutesThatWereAppliedWithoutIt)
{
    AddNetwork("Wan", "lan0", "10.0.0.2");
    Start();
    Do("IpRouting.Ipv4ForwardingEnable=Disable");
    AddAdvancedRoute(1, "Activation=Enable SourceLink=lan1 ForwardToNetwork=Wan");
    Do("IpRouting.ApplyConfig");
    EXPECT_EQ(GetPolicyRoutes(), "");
    // No second ApplyConfig follows: switching forwarding on is enough to install what was applied
    // while it was off.
    Do("IpRouting.Ipv4ForwardingEnable=Enable");
    EXPECT_EQ(Ask(szSTATUS), "Active");
    // Without a SourceAddress the rule reads "from all", and without a learned router the table
    // gets no default route.
    EXPECT_EQ(GetPolicyRoutes(), "1: from all iif lan1 lookup 1 10.0.0.0/24 dev lan0 scope link src 10.0.0.2");
}

TEST_F(CIpRoutingComponentTest, AStaticRouteWaitsForItsGatewayAndComesBackWithARollback)
{
    Start();
    AddStaticRoute(1, "Gateway=10.0.0.1"); // Unfinished: it must not become the default route.
    AddStaticRoute(2, "Destination=172.16.0.0/16 Gateway=10.0.0.1");
    AddStaticRoute(3, "Destination=172.17.0.9 Gateway=10.0.0.7 Link=lan0");
    Do("IpRouting.ApplyConfig");
    AddNetwork("Wan", "lan0", "10.0.0.2");
    EXPECT_EQ(Ask("IpRouting.IpRoutesStatus"), "1,lan0,10.0.0.0/24,0.0.0.0,Kernel;2,lan0,172.16.0.0/16,10.0.0.1,Static;"
                                               "3,lan0,172.17.0.9/32,10.0.0.7,Static;");

    Do("IpRouting.StaticIpRoutes[Index=2].Delete=Delete");
    Do("IpRouting.ApplyConfig");
    EXPECT_EQ(GetRoutes("static"), "172.17.0.9 via 10.0.0.7 dev lan0");
    // The rows are deleted without ApplyConfig and the kernel's route is removed by hand, so the
    // rollback has to restore both the table and the route.
    Do("IpRouting.StaticIpRoutes.DeleteAllRows");
    ASSERT_TRUE(COwnNetwork::Run("ip route del 172.17.0.9"));
    Do("IpRouting.RollbackConfig");
    EXPECT_EQ(GetRoutes("static"), "172.17.0.9 via 10.0.0.7 dev lan0");
    Stop();
    EXPECT_EQ(GetRoutes("static"), "");
}

TEST_F(CIpRoutingComponentTest, TakesOverTheStaticRoutesThatAKilledProcessHasLeft)
{
    AddNetwork("Wan", "lan0", "10.0.0.2");
    ASSERT_TRUE(COwnNetwork::Run("ip route add 172.16.0.0/16 via 10.0.0.1 proto static"));
    Start();
    AddStaticRoute(1, "Destination=172.16.0.0/16 Gateway=10.0.0.1");
    Do("IpRouting.ApplyConfig");
    // Once configured, the route that was found counts as the component's own, so deleting its row
    // must remove it from the kernel.
    Do("IpRouting.StaticIpRoutes.DeleteAllRows");
    Do("IpRouting.ApplyConfig");
    EXPECT_EQ(GetRoutes("static"), "");
}

TEST_F(CIpRoutingComponentTest, TakesAwayNoRouteButItsOwn)
{
    AddNetwork("Wan", "lan0", "10.0.0.2");
    AddNetwork("Lan", "lan1", "192.168.5.3");
    ASSERT_TRUE(COwnNetwork::Run("ip route add default via 192.168.5.1 proto static"));
    // No event is raised: the component has to find these routes by itself when it starts.
    m_rLearned.SetReceivedClasslessStaticRoutesList({{ToAddress("0.0.0.0"), ToAddress("10.0.0.1"), 0}}, "Wan");
    Start();
    AddStaticRoute(1, "Destination=192.168.5.0/24 Gateway=10.0.0.1");
    Do("IpRouting.ApplyConfig");

    RemoveNetwork("Wan");
    Settle();
    Stop();
    EXPECT_EQ(Read("ip route"), "default via 192.168.5.1 dev lan1 proto static 192.168.5.0/24 dev lan1 proto kernel "
                                "scope link src 192.168.5.3");
}

TEST_F(CIpRoutingComponentTest, TheRoutesOfALeaseReplaceTheFormerAndOutlastARestart)
{
    const auto receive = [this](const CVector<CAutoConfigEventDispatcher::SClasslessStaticRoute>& rvecRoutes) {
        m_rLearned.SetReceivedClasslessStaticRoutesList(rvecRoutes, "Wan");
        m_rLearned.EvClasslessStaticRoutesReceivedA("Wan");
        Settle();
    };
    AddNetwork("Wan", "lan0", "10.0.0.2");
    Start();
    receive({{ToAddress("0.0.0.0"), ToAddress("10.0.0.1"), 0}, {ToAddress("172.16.0.0"), ToAddress("10.0.0.1"), 16}});
    AddStaticRoute(1, "Destination=172.18.0.0/16 Gateway=10.0.0.1");
    Do("IpRouting.ApplyConfig");
    EXPECT_EQ(GetRoutes("dhcp"), "default via 10.0.0.1 dev lan0 172.16.0.0/16 via 10.0.0.1 dev lan0");

    // The new list holds one route, and both former ones must go, while the static route with the
    // same kind of gateway stays.
    receive({{ToAddress("172.17.0.0"), ToAddress("10.0.0.9"), 16}});
    EXPECT_EQ(GetRoutes("dhcp"), "172.17.0.0/16 via 10.0.0.9 dev lan0");
    EXPECT_EQ(GetRoutes("static"), "172.18.0.0/16 via 10.0.0.1 dev lan0");
    Stop();
    EXPECT_EQ(GetRoutes("dhcp"), "");
    // The lease is not received again, so its routes come from what the dispatcher still holds.
    Start();
    EXPECT_EQ(GetRoutes("dhcp"), "172.17.0.0/16 via 10.0.0.9 dev lan0");

    const auto takeAndBringTheAddress = [this] {
        RemoveNetwork("Wan");
        AddNetwork("Wan", "lan0", "10.0.0.2");
        Settle();
    };
    takeAndBringTheAddress();
    EXPECT_EQ(GetRoutes("dhcp"), "172.17.0.0/16 via 10.0.0.9 dev lan0");
    // Clearing raises no event here. The routes vanish because the list is read afresh when the
    // address returns.
    m_rLearned.ClearNetworkData("Wan");
    takeAndBringTheAddress();
    EXPECT_EQ(GetRoutes("dhcp"), "");
}

} // namespace JxTech
