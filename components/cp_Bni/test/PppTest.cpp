/*
 * Connects "Uplink" over PPP to a played peer and checks how it recovers when the peer, the daemon
 * or the settings fail it. The file /etc/ppp_peer is the peer: while it exists a connection can
 * succeed with the address it names, and removing it closes the link. The tests read the daemon's
 * option and secret files as well, since the settings reach pppd through them.
 */
#include "Daemons/CPppDaemon.h"
#include "cp_Bni/test/CNetworkTest.h"
#include "platform/Root.h"

#include <csignal>
#include <filesystem>

namespace JxTech
{

namespace
{

class Ppp : public CNetworkTest
{
protected:
    // The peer and the settings are in place before the connection type starts the client. The
    // default secret contains quotation marks, so each successful connection also proves that they
    // are escaped properly. An interval of 1 keeps the retries short.
    void Connect(const std::string& rstrAddress, const char* pszSecret = "open \"sesame\"")
    {
        PlayPeer(rstrAddress);
        Set("Bni.PppIdentity", "unit@isp");
        Set("Bni.PppSecret", pszSecret);
        Set("Bni.PppRetryInterval", "1");
        Configure("Uplink", "ConnectionType=PppIpcp");
    }
    void PlayPeer(const std::string& rstrAddress) const
    {
        m_board.Write(
            "/etc/ppp_peer",
            R"(identity unit@isp secret "open \"sesame\"" routers 10.64.0.1 dns "10.64.0.53 10.64.0.54" address )" +
                rstrAddress);
    }
    std::string ReadFile(const char* pszName) const { return m_board.Read(szRUN + std::string(pszName)); }
};

} // namespace

TEST_F(Ppp, ConnectsAgainWhenThePeerIsBack)
{
    Connect("10.64.0.2");
    ASSERT_BECOMES(GetDnsServers("Uplink"), "10.64.0.53 10.64.0.54");
    // The status names lan0, on which the interface is configured, although the address lies on
    // ppp0.
    EXPECT_EQ(Status("Uplink") + Status("Uplink", "LinkName") + Status("Uplink", "IpAddr"), "Activelan010.64.0.2/32");
    ASSERT_BECOMES(Get("Bni.InterfaceStatistics[LinkName=ppp0].RxErrors"), "0");

    std::filesystem::remove(RootedPath("/etc/ppp_peer"));
    ASSERT_BECOMES(Count("no link ppp0"), 1);
    EXPECT_EQ(Status("Uplink"), "WaitingResponse");
    EXPECT_EQ(Count("40-The peer has closed"), 1);
    PlayPeer("10.64.0.3");
    ASSERT_BECOMES(Status("Uplink", "IpAddr"), "10.64.0.3/32");
    EXPECT_NE(ReadFile("options.tollenar").find("\nnopersist\n10.64.0.2:\nipcp-accept-local\n"), std::string::npos);

    PlayPeer("10.64.0.4"); // It negotiates anew.
    // A new address on a link that has stayed up must replace the old one.
    Tell("lan0", R"(pppBound("10.64.0.4", "255.255.255.255", "", ""))");
    ASSERT_BECOMES(Status("Uplink", "IpAddr"), "10.64.0.4/32");

    Configure("Uplink", "ConnectionType=IpStatic StaticIpAddr=10.1.1.1/24 LinkName=lan1");
    ASSERT_BECOMES(Count("added Uplink 10.1.1.1"), 1);
    EXPECT_EQ(Status("Uplink", "LinkName"), "lan1");
}

// Trying a refused secret again would be useless, so the daemon has to end and stay away until a
// setting changes.
TEST_F(Ppp, AfterARefusalWaitsForAnotherSetting)
{
    Connect("10.64.0.2", "wrong");
    ASSERT_BECOMES(Status("Uplink"), "InvalidConfig");
    EXPECT_EQ(FindDaemon("pppd"), 0);
    EXPECT_EQ(ReadFile("chap-secrets.tollenar"), "\"unit@isp\" * \"wrong\" *\n");

    Set("Eth.Links[Name=lan0].Mtu", "1400");
    Set("Bni.PppSecret", "open \"sesame\"");
    Set("Bni.PppServiceName", "isp debug");
    Set("Bni.PppAuthenticationProtocol", "Pap");
    ASSERT_BECOMES(Status("Uplink"), "Active");
    // The mtu follows the 1400 set for lan0, while the mru stays at 1492, which is 1500 less the 8
    // bytes of PPPoE. The space in the service name needs the quotation marks.
    EXPECT_NE(ReadFile("options.tollenar")
                  .find("\nlan0\npppoe_srv_name \"isp debug\"\nmtu 1400\nmru 1492\npap_name unit@isp\n"),
              std::string::npos)
        << ReadFile("options.tollenar");
    // With PAP chosen, no CHAP secret may be left in the file.
    EXPECT_EQ(ReadFile("chap-secrets.tollenar"), "");
}

TEST_F(Ppp, YieldsItsAddressAndLeavesNoNameBehind)
{
    Connect("192.168.0.99");
    ASSERT_BECOMES(Count("280-Uplink cannot come up with 192.168.0.99/32: Lan1"), 1);
    ASSERT_BECOMES(Status("Uplink") + Addresses("ppp0"), "InvalidConfig");
    EXPECT_EQ(GetRouters("Uplink"), "");
    Configure("Lan1", "Activation=Disable");
    ASSERT_BECOMES(Status("Uplink") + GetRouters("Uplink"), "Active10.64.0.1");
    // Now "Lan1" has the higher priority and takes its network back from an active connection,
    // whose router must go too.
    Configure("Lan1", "Priority=60 Activation=Enable");
    ASSERT_BECOMES(Status("Uplink") + Addresses("lan1"), "InvalidConfig192.168.0.10/24");
    EXPECT_EQ(GetRouters("Uplink"), "");

    Configure("Uplink", "ConnectionType=IpStatic StaticIpAddr=10.1.1.1/24");
    ASSERT_BECOMES(Addresses("lan0"), "10.1.1.1/24");
}

TEST_F(Ppp, EndsTheDaemonThatAKilledProcessHasLeft)
{
    PlayPeer("10.64.0.9");
    // The CPppDaemon is a temporary that is gone when the lambda ends, but the pppd it has started
    // runs on, as after a killed process.
    m_runner.Run([&] {
        CPppDaemon(*m_runner.GetThread(), [](CDaemonMessage&) {})
            .StartPppDaemon(
                {"Uplink", "lan0", 1500, "", CPppDaemon::eAUTHENTICATION_CHAP, "unit@isp", "open \"sesame\""});
    });
    ASSERT_BECOMES(Addresses("ppp0"), "10.64.0.9/32");
    Connect("10.64.0.2");
    // The address of the new peer shows that the connection is not the one left over from
    // 10.64.0.9.
    ASSERT_BECOMES(Count("added Uplink 10.64.0.2") > 0, true);
    EXPECT_GT(FindDaemon("pppd"), 0);
}

TEST_F(Ppp, TriesAgainWhenItsDaemonCannotStartOrIsKilled)
{
    const std::string strProgram = RootedPath("/vorn/persistent/Components/CP_Bni/bin/pppd");
    // Without the program the start fails, but the options are written before it, which shows that
    // an attempt was made.
    std::filesystem::rename(strProgram, strProgram + ".away");
    Connect("10.64.0.2");
    ASSERT_BECOMES(ReadFile("options.tollenar").empty(), false);
    EXPECT_EQ(Status("Uplink"), "WaitingResponse");
    std::filesystem::rename(strProgram + ".away", strProgram);
    ASSERT_BECOMES(Count("new link ppp0"), 1);

    const int nDaemon = FindDaemon("pppd");
    ASSERT_GT(nDaemon, 0);
    // SIGKILL gives the daemon no chance to report its end, so its loss has to be noticed in
    // another way.
    kill(nDaemon, SIGKILL);
    ASSERT_BECOMES(Count("new link ppp0"), 2);
}

} // namespace JxTech
