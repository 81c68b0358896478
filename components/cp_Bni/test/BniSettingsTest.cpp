/*
 * Drives the Bni settings from outside, by commands and values, and checks the replies together
 * with their effect on addresses, kernel settings and counters. The tests cover refused input,
 * limits on dynamic interfaces, the lasting Rescue interface, the repair of saved settings and the
 * statistics of a link. Within a test the steps build on each other, so their order matters.
 */
#include "Config/Validators.h"
#include "cp_Bni/test/CNetworkTest.h"

#include <regex>

namespace JxTech
{

using BniSettings = CNetworkTest;

TEST_F(BniSettings, RefuseWhatCannotBeUsed)
{
    struct SCase
    {
        const char* m_pszText;
        const char* m_pszReply;
    };
    // Only the first element names SCase, which is enough to fix the type of the list. The last
    // name shows that the forbidden ones are matched with regard to case: "loop" is accepted,
    // "Loop" is not.
    for (const auto& [pszName, pszReply] : {SCase{"All", "ErrorForbiddenNetworkName"},
                                            {"Loop", "ErrorForbiddenNetworkName"},
                                            {"LoopV6", "ErrorForbiddenNetworkName"},
                                            {"1net", "InvalidNetworkInterfaceName"},
                                            {"net-1", "InvalidNetworkInterfaceName"},
                                            {"\"\"", "InvalidNetworkInterfaceName"},
                                            {"loop", "CsbOkExecuted"}})
    {
        EXPECT_EQ(Execute("Bni.AddNetwork", std::string("Name=") + pszName), pszReply) << pszName;
    }
    EXPECT_NE(Execute("Bni.AddNetwork", "Name=Rescue"), "CsbOkExecuted");

    // In a /24 the host parts 0 and 255 are the network and the broadcast address, and 33 exceeds
    // the 32 bits of IPv4. A link-local IPv6 address is refused while a global one is taken, and a
    // router is given without a prefix length.
    for (const auto& [pszSetting, pszReply] : {SCase{"StaticIpAddr=192.168.0.0/24", "CsbErrSyntax"},
                                               {"StaticIpAddr=192.168.0.255/24", "CsbErrSyntax"},
                                               {"StaticIpAddr=192.168.0.10/33", "CsbErrSyntax"},
                                               {"StaticIpAddr=fe80::1/64", "CsbErrSyntax"},
                                               {"StaticIpAddr=2001:db8::1/64", "CsbOkWritten"},
                                               {"StaticDefaultRouter=192.168.0.1/24", "CsbErrSyntax"},
                                               {"Delete=Delete", "ErrorCannotDeleteRescueNetwork"}})
    {
        EXPECT_EQ(Configure("Rescue", pszSetting), pszReply) << pszSetting;
    }
    EXPECT_NE(Set("Bni.HiddenDhcpVendorClass", "mine"), "CsbOkWritten");
}

TEST_F(BniSettings, TellOfTooManyDynamicInterfaces)
{
    Set("Bni.HiddenMaximumDynamicConnections", "1");
    Set("Bni.HiddenMaximumDhcpConnections", "1");
    // The reply is a warning rather than a refusal: the interface exists afterwards and is
    // enabled.
    EXPECT_EQ(AddInterface("Second", "LinkName=lan1 ConnectionType=Ip6AutoConf"), "ErrorMaximumDynamicExceeded");
    EXPECT_EQ(Get("Bni.NetworkInterfaces[InterfaceName=Second].Activation"), "Enable") << "and take them all the same";
    // Raised so that this limit no longer answers, and the replies about the link and about DHCP
    // can show. The limit of 1 for DHCP stays in force.
    Set("Bni.HiddenMaximumDynamicConnections", "3");
    EXPECT_EQ(Configure("Second", "LinkName=lan0"), "CsbOkWritten");
    EXPECT_EQ(Configure("Second", "ConnectionType=PppIpcp"), "MultipleDynamicOnSameLink");
    // Second is still on lan0, as in the step before, yet now the reply is the one about the DHCP
    // limit.
    EXPECT_EQ(Configure("Second", "ConnectionType=IpDhcp"), "ErrorMaximumDhcpExceeded");
}

TEST_F(BniSettings, KeepTheRescueInterfaceWhateverIsDeleted)
{
    // The export deletes all rows and then adds Lan1 and Uplink, but not Rescue, which outlives
    // the deletion.
    EXPECT_TRUE(std::regex_search(
        Export("Bni"), std::regex(R"(# NOTE: The next line deletes.*\s+Bni.NetworkInterfaces.DeleteAllRows\s+)"
                                  R"(Bni.AddNetwork Name="?Lan1"?\s+Bni.AddNetwork Name="?Uplink"?\s+Bni.Net)")))
        << Export("Bni");

    EXPECT_EQ(Execute("Bni.DisableAllNetworks"), "CsbOkExecuted");
    ASSERT_BECOMES(Addresses("lan1"), "");
    Configure("Lan1", "Activation=Enable");
    ASSERT_BECOMES(Addresses("lan1"), "192.168.0.10/24");

    EXPECT_EQ(Execute("Bni.NetworkInterfaces.DeleteAllRows"), "CsbOkExecuted");
    // The address has to be gone by the time the command has replied.
    EXPECT_EQ(Addresses("lan1"), "");
    EXPECT_EQ(Get("Bni.NetworkInterfaces[InterfaceName=Uplink].LinkName"), "CsbErrNotFound");
    EXPECT_EQ(Get("Bni.NetworkInterfaces[InterfaceName=Rescue].LinkName"), "lan0");

    EXPECT_EQ(Configure("Rescue", "Priority=50"), "CsbOkWritten"); // As in a new interface.
    // An import does not create Rescue afresh, so its priority has to be written out even when it
    // equals that of a new interface.
    EXPECT_TRUE(std::regex_search(Export("Bni"), std::regex(R"(InterfaceName=Rescue\].Priority=50)")));
}

TEST_F(BniSettings, RepairWhatAnOlderVersionHasSaved)
{
    // The file is replaced while the service is stopped, and read when it starts again. The key of
    // the row is the length of the name and then its character codes: 3, and 97, 45, 98 for "a-b".
    Order("Bni", "Stop");
    // "a-b" is the only row, so for a moment there is none.
    m_board.Write("/vorn/persistent/Services/Bni/var/mix.cfg",
                  R"(<JX_Config_File><Scalar Name="IcmpRedirect" Value="200"/><Table Name="NetworkInterfaces">
                     <Row Key="3.97.45.98"><Cell Name="LinkName" Value="LINK_LIST eth9 lan1"/>
                     <Cell Name="StaticIpAddr" Value="10.0.0.7/8"/><Cell Name="Activation" Value="1"/></Row>
                     </Table></JX_Config_File>)");
    Order("Bni", "Start");
    // Asks the function for the new name, so the test does not depend on how the name is changed.
    const std::string strName = MakeInterfaceNameValid("a-b").CStr();
    ASSERT_BECOMES(Count("added " + strName + " 10.0.0.7"), 1);
    EXPECT_EQ(Count("290-The interface name \"a-b\" is not valid, and has become " + strName), 1);
    // Two checks in one: the saved list with eth9 and lan1 has come down to lan1, and the old name
    // is no longer found.
    EXPECT_EQ(Status(strName, "LinkName") + Status("a-b"), "lan1CsbErrNotFound");

    // Reads what the kernel uses, not what the service reports. The line break comes from the file
    // in /proc.
    const auto redirects = [] { return COwnNetwork::Read("cat /proc/sys/net/ipv6/conf/lan0/accept_redirects"); };
    EXPECT_EQ(redirects(), "0\n") << "the saved setting is in force";
    Set("Bni.IcmpRedirect", "AcceptIpv4AndIpv6");
    EXPECT_EQ(redirects(), "1\n");
}

TEST_F(BniSettings, CountTheTrafficOfALinkSinceItsReset)
{
    const std::string strRow = "Bni.InterfaceStatistics[LinkName=lan1].";
    // The arping calls run side by side, each sending one unsolicited ARP packet, and the shell
    // waits for them all.
    const auto send = [](int nCount) {
        return COwnNetwork::Run("for i in $(seq " + std::to_string(nCount) +
                                "); do arping -U -q -c 1 -I lan1 192.168.0.10 & done; wait");
    };
    ASSERT_TRUE(send(3));
    // At least 3, because other packets may have been counted since the link came up.
    EXPECT_GE(std::stoi(Get(strRow + "TxPackets")), 3);
    EXPECT_EQ(Set(strRow + "ResetStat", "ResetStat"), "CsbOkWritten");
    ASSERT_TRUE(send(2));
    // Exact, now that the count starts from the reset: a packet has 14 bytes of Ethernet header
    // and 28 of ARP, so two make 84. Any other traffic on lan1 in between would upset this.
    EXPECT_EQ(Get(strRow + "TxPackets") + ' ' + Get(strRow + "TxBytes"), "2 84");
    EXPECT_LT(std::stoi(Get(strRow + "CollectTime")), 60);
}

} // namespace JxTech
