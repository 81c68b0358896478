/*
 * Drives the Ethernet control with settings and IEthCtrl calls, then reads the outcome back from
 * the kernel's links and /proc values, from status rows and from the texts of reported events.
 * Work goes on in other threads, so a step that takes time is awaited with ASSERT_BECOMES before
 * the next one builds on it, while a plain EXPECT holds for what must be true at once. The later
 * half adds a certificate service and a hostapd switch on the far end sw1 of lan1, so that a real
 * wpa_supplicant can authenticate against it.
 */
#include "Events/ICertificateEvents.h"
#include "Events/IHostEvents.h"
#include "Pki/CCertificate.h"
#include "Services/ICertCtrl.h"
#include "Services/IEthCtrl.h"
#include "cp_Bni/test/CNetworkTest.h"
#include "platform/Device.h"
#include "platform/Root.h"
#include "platform/played/PlayedPorts.h"

#include <atomic>
#include <regex>

namespace JxTech
{

namespace
{

// The fifth word of the one-line output, as in "2: lan1: <UP> mtu 1500", is the number after
// "mtu". It is printed without a newline, so that two results can be joined, as in "14001400". A
// link that does not exist gives an empty string, which the tests use as the proof that it is
// absent.
std::string Mtu(const std::string& rstrLink)
{
    return COwnNetwork::Read("ip -o link show " + rstrLink + " 2>/dev/null | awk '{ printf $5 }'");
}

} // namespace

using Ethernet = CNetworkTest;

// A port that cannot be opened says nothing about its cable, so the failure must lead neither to a
// "down" nor to a removed interface.
TEST_F(Ethernet, TakesNoLinkDownBecauseItsPortCannotBeRead)
{
    struct SPort : IPlayedDevice
    {
        // EMFILE means that the process has run out of file descriptors, a trouble of its own and
        // not of the port.
        std::optional<int> Open(int) override
        {
            ++m_nOpened;
            return -EMFILE;
        }
        // Atomic because the test polls it while the code under test counts it up.
        std::atomic<int> m_nOpened = 0;
    };
    const auto spPort = std::make_shared<SPort>();
    PlayDevice("/dev/eth/computer", spPort);
    // Three failed attempts have to pass before the counts below prove anything, since nothing
    // would have been reported before the first one either.
    ASSERT_BECOMES(spPort->m_nOpened >= 3, true);
    PlayEthernetPorts();
    EXPECT_EQ(Count("down lan") + Count("removed Lan1"), 0);
    // With readable ports again a real loss of the link must still be reported, and just once.
    Far("ip link set sw1 down");
    ASSERT_BECOMES(Count("down lan1"), 1);
}

// Below 1280 the kernel takes IPv6 off a link together with its settings, and when the MTU grows
// again it starts from the defaults. The control therefore has to write its own values anew.
TEST_F(Ethernet, LeavesIpv6AsItWasWhenAnMtuGrowsAgain)
{
    AddInterface("Six", "LinkName=lan1 ConnectionType=Ip6Static StaticIpAddr=2001:db8::1/64");
    ASSERT_BECOMES(Count("added Six"), 1);
    // Both kinds of link are tried: lan1 carries an IPv6 interface, lan0 does not.
    for (const char* pszLink : {"lan0", "lan1"})
    {
        for (const char* pszMtu : {"1000", "1500"}) // IPv6 needs 1280.
        {
            Set(std::string("Eth.Links[Name=") + pszLink + "].Mtu", pszMtu);
        }
        // The three columns are disable_ipv6, autoconf and accept_ra, so the kernel must form no
        // addresses by itself after the MTU has returned to 1500.
        EXPECT_EQ(COwnNetwork::Read(std::string("cd /proc/sys/net/ipv6/conf/") + pszLink +
                                    "; cat disable_ipv6 autoconf accept_ra | xargs"),
                  "1 0 0\n");
    }
    // The address was lost at 1000 and has to be set a second time.
    ASSERT_BECOMES(Count("added Six"), 2);
    // Bringing IPv6 back for "Six" on lan1 must not switch it on for lan0.
    EXPECT_EQ(COwnNetwork::Read("cat /proc/sys/net/ipv6/conf/lan0/disable_ipv6"), "1\n");
}

TEST_F(Ethernet, ForcesAPortsSpeedAndDescribesItsLinks)
{
    EXPECT_EQ(Get("Eth.PortsStatus[Name=ETH2].Connection") + Get("Eth.PortsStatus[Name=ETH2].LinkName"), "Full100lan1");
    Set("Eth.Ports[Name=ETH2].Speed", "Half10");
    EXPECT_EQ(Get("Eth.PortsStatus[Name=ETH2].Connection"), "Half10");
    Execute("Eth.AddVlan", "LinkName=lan1 Id=5");

    CVector<IEthCtrl::SEthLinkInterfaceInfo> vecLinks;
    QueryCtrl<IEthCtrl>("Eth")->GetLinkInterfacesS(vecLinks, IEthCtrl::eWITH_LOOPBACK | IEthCtrl::eWITH_TYPE |
                                                                 IEthCtrl::eWITH_PORT);
    CString strLinks;
    for (const auto& rst : vecLinks)
    {
        // Writing from the present size onwards appends to the text, so one string collects the
        // rows.
        strLinks.Format(strLinks.GetSize(), "%s %u %u %u %d;", rst.m_strName.CStr(), rst.m_uLinkType,
                        rst.m_eConfiguredSpeed, rst.m_ePortState, rst.m_nVlanId);
    }
    // The last column is the VLAN: 5 for lan1, from the row added above, and -1 where there is
    // none. The loopback link is listed because the query asks for it.
    EXPECT_STREQ(strLinks.CStr(), "lan0 1 2 6 -1;lan1 1 3 3 5;lo 3 0 0 -1;");
}

// Follows a VLAN row through its life: refused, added, exported, restarted and deleted. The link
// in the kernel must exist just as long as the row does and the service runs.
TEST_F(Ethernet, KeepsAVlanLinkForEachRow)
{
    // Refused because there is no link lan9; the next one because 0 is no usable VLAN id.
    EXPECT_NE(Execute("Eth.AddVlan", "LinkName=lan9 Id=5"), "CsbOkExecuted");
    EXPECT_NE(Execute("Eth.AddVlan", "LinkName=lan1 Id=0"), "CsbOkExecuted");
    EXPECT_EQ(Mtu("lan1.0"), "");
    // The interface is configured before its link exists, and has to come up by itself once the
    // row is added.
    AddInterface("Voice", "LinkName=lan1.5 StaticIpAddr=10.5.5.5/24");
    EXPECT_EQ(Execute("Eth.AddVlan", "LinkName=lan1 Id=5"), "CsbOkExecuted");
    ASSERT_BECOMES(Addresses("lan1.5"), "10.5.5.5/24");
    Set("Eth.Links[Name=lan1].Mtu", "1400");
    // The MTU of the parent is passed on to the VLAN link on top of it.
    EXPECT_EQ(Mtu("lan1") + Mtu("lan1.5"), "14001400");
    EXPECT_EQ(Get("Eth.LinkStatus[LinkName=lan1.5].LinkState"), "Up");
    // The export deletes the rows before it adds them, so that playing it back does not pile up
    // duplicates. The quotes are optional in the pattern.
    EXPECT_TRUE(
        std::regex_search(Export("Eth"), std::regex(R"(Eth.Vlan.DeleteAllRows\s+Eth.AddVlan LinkName="?lan1"? Id=5)")));

    Stop();
    EXPECT_EQ(Mtu("lan1.5"), "");
    // As a killed process would have left it.
    ASSERT_TRUE(COwnNetwork::Run("ip link add link lan1 name lan1.5 type vlan id 5 2>/dev/null || "
                                 "ip link add link lan1 name lan1.5 type macvlan"));
    // The start meets a link of the same name, which may even be of another type where the kernel
    // cannot make a VLAN, and must come to the same address nevertheless.
    Start();
    ASSERT_BECOMES(Addresses("lan1.5"), "10.5.5.5/24");

    Forget();
    Set("Eth.Vlan[LinkName=lan1 Id=5].Delete", "Delete");
    // One text that spans two reports checks their order as well: the link is reported down before
    // it is reported gone.
    ASSERT_BECOMES(Count("down lan1.5 \nno link lan1.5"), 1);
    ASSERT_BECOMES(Status("Voice") + Status("Voice", "IpAddr"), "Disabled");
}

// A request that only validates must give the same answer as a real one, but leave the kernel
// alone.
TEST_F(Ethernet, OnlyLooksAtTheLinkWhenAScriptIsTried)
{
    CVornConfigRequestInfo reply;
    reply.m_strRequester = "admin";
    reply.m_bValidateOnly = true;
    CMixValue ignored;
    EXPECT_EQ(
        QueryCtrl<IVornConfigCtrl>("Eth")->RequestS({"Eth", "AddVlan", {}, {}}, "LinkName=lan1 Id=5", reply, ignored),
        resS_OK);
    EXPECT_EQ(Mtu("lan1.5"), "");
}

// An override moves an interface to a VLAN without a row in the configuration. The link has to
// stay while either an override or a row wants it, and the three parts try the ways in which these
// two can overlap.
TEST_F(Ethernet, MovesAnInterfaceOntoAVlanAndBack)
{
    const auto spEth = QueryCtrl<IEthCtrl>("Eth");
    spEth->SetVlanOverrideA("Lan1", "lan1", 100);
    ASSERT_BECOMES(Addresses("lan1.100"), "192.168.0.10/24");
    EXPECT_EQ(Status("Lan1", "LinkName"), "lan1.100");
    // A link-local router is reachable on one link only, so its zone must change from %lan1 to
    // %lan1.100 along with the interface.
    AddInterface("Six",
                 "LinkName=lan1 ConnectionType=Ip6Static StaticIpAddr=2001:db8::1/64 StaticDefaultRouter=fe80::1");
    ASSERT_BECOMES(GetRouters("Six"), "fe80::1%lan1");
    spEth->SetVlanOverrideA("Six", "lan1", 100);
    ASSERT_BECOMES(GetRouters("Six"), "fe80::1%lan1.100");
    // With "Six" deleted and the override of "Lan1" cleared, nobody wants lan1.100 any more, and
    // the empty MTU shows that it is gone.
    Configure("Six", "Delete=Delete");
    spEth->ClearVlanOverrideA("Lan1", "lan1", 100);
    ASSERT_BECOMES(Addresses("lan1") + Mtu("lan1.100"), "192.168.0.10/24");

    // Onto one of the operator's, who deletes it.
    Execute("Eth.AddVlan", "LinkName=lan1 Id=7");
    spEth->SetVlanOverrideA("Lan1", "lan1", 7);
    ASSERT_BECOMES(Addresses("lan1.7"), "192.168.0.10/24");
    // The row goes while the override is in force, so clearing the override afterwards must still
    // find the way back to lan1.
    Set("Eth.Vlan[LinkName=lan1 Id=7].Delete", "Delete");
    spEth->ClearVlanOverrideA("Lan1", "lan1", 7);
    ASSERT_BECOMES(Addresses("lan1"), "192.168.0.10/24");

    // Which the operator then wants too.
    spEth->SetVlanOverrideA("Lan1", "lan1", 8);
    ASSERT_BECOMES(Addresses("lan1.8"), "192.168.0.10/24");
    // The row now claims a link that the override has made. It has to outlive the override, hence
    // the MTU of 1500 at the end.
    EXPECT_EQ(Execute("Eth.AddVlan", "LinkName=lan1 Id=8"), "CsbOkExecuted");
    spEth->ClearVlanOverrideA("Lan1", "lan1", 8);
    ASSERT_BECOMES(Addresses("lan1") + Mtu("lan1.8"), "192.168.0.10/241500");
}

namespace
{

// A switch on sw1 that wants 802.1X, and the certificate service: the unit has "unit.pem" beside one that has ended,
// and trusts what it is told.
class Ieee8021X : public CNetworkTest, private ICertCtrl
{
protected:
    // Makes the certificates, starts the switch and publishes the certificate service before a
    // test enables 802.1X. The certificates of "switch" and "unit" are signed by "ca", while
    // "other" has signed neither, so trusting "other" alone makes the switch unacceptable.
    void SetUp() override
    {
        CNetworkTest::SetUp();
        if (IsSkipped() || !HasPeer("hostapd"))
        {
            GTEST_SKIP();
        }
        ASSERT_TRUE(COwnNetwork::Run("cd " + GetRoot() + R"(/tmp; exec 2>/dev/null
            make() { n=$1; shift; openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=$n \
                -keyout $n.key -out $n.crt "$@"; cat $n.crt $n.key >$n.pem; }
            make ca; make other; make switch -CA ca.crt -CAkey ca.key; make unit -CA ca.crt -CAkey ca.key)"));
        // The file holds the name with one backslash, and it must match the Username that the test
        // sets.
        m_board.Write("/tmp/users", "\"CORP\\unit\" TLS\n");
        m_board.Write("/tmp/hostapd.conf",
                      "interface=sw1\ndriver=wired\nieee8021x=1\neap_server=1\nuse_pae_group_addr=1\n"
                      "eap_user_file=users\nca_cert=ca.crt\nserver_cert=switch.crt\nprivate_key=switch.key\n");
        StartPeer("hostapd hostapd.conf");
        m_runner.Run([this] { m_ctrl.Publish("Cert", this, m_runner.GetThread()); });
        // Tells that the clock is not synchronised yet, which the test needs as its starting
        // point.
        GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(0, 0, false);
    }
    void TearDown() override
    {
        // "Cert" stays published until the base class is done, and is withdrawn on the thread on
        // which it was published.
        CNetworkTest::TearDown();
        m_runner.Run([this] { m_ctrl.Withdraw(); });
    }

    // Replaces the trusted names first and reports the change afterwards, so that whoever asks
    // again on the event gets the new list.
    void Trust(const std::vector<std::string>& rvecNames)
    {
        m_runner.Run([&] { m_vecTrusted = rvecNames; });
        GetEventDispatcher<CCertificateEventDispatcher>().EvCertificateChangedA("",
                                                                                ICertificateEvents::eOTHER_CERTIFICATE);
    }

private:
    void GetHostCertificatePathS(CVector<CString>& rvecPaths, bool bValidOnly, unsigned, unsigned) override
    {
        // SetUp makes no ended.pem, so a client that forgot to ask for valid certificates only
        // would be led to a missing file.
        rvecPaths = {bValidOnly ? "/tmp/unit.pem" : "/tmp/ended.pem"};
    }
    void GetHostCertificateFileNamesS(CVector<CCertificate>& rvecAuthorities, bool, CVector<CString>*) override
    {
        for (const std::string& rstrName : m_vecTrusted)
        {
            const std::string strPem = m_board.Read("/tmp/" + rstrName + ".crt");
            const CBlob blobPem(strPem.data(), static_cast<unsigned>(strPem.size()));
            CCertificate authority;
            EXPECT_EQ(authority.RestorePem(&blobPem), resS_OK);
            rvecAuthorities.Append(authority);
        }
    }
    void GetHostCertificateS(CVector<CCertificate>&, bool, unsigned, unsigned) override {}
    void GetHostCertificateChainsS(CVector<CCertificateChain>&, unsigned, unsigned) override {}
    void GetIssuedCertificateOcspUrlS(const CCertificate&, CString&) override {}
    void StoreCertificateS(const CString&, const CBlob&, ECertificateType, CVornConfigRequestInfo&) override {}
    void DeleteCertificate(const CString&, ECertificateType) override {}
    bool IsDownloadingS(CVornConfigRequestInfo&) override { return false; }

    CVornPublishedCtrl<CCertCtrlSerializer> m_ctrl;
    // Empty until Trust is called, so at first there is no authority to check the switch against.
    // It is written on the runner's thread.
    std::vector<std::string> m_vecTrusted;
};

} // namespace

// Authentication needs a clock, a certificate and an authority. They arrive one after the other
// here, and the reports show how far the control gets with each.
TEST_F(Ieee8021X, AuthenticatesOnceItHasAClockAndCertificates)
{
    Set("Eth.Eap[Name=lan1].Username", "CORP\\unit");
    Set("Eth.Links[Name=lan1].Ieee8021XAuthentication", "Enable");
    EXPECT_EQ(Count("10-802.1X cannot start"), 0) << "it does not even try";
    GetEventDispatcher<CHostEventDispatcher>().EvTimeSynchronizationChangedA(0, 0, true);
    // The clock alone lets it try, but with no trusted authority the attempt cannot go further
    // than this report.
    ASSERT_BECOMES(Count("10-802.1X cannot start on lan1"), 1);

    // "ca" has signed the switch's certificate; "other" beside it must do no harm.
    Trust({"ca", "other"});
    ASSERT_BECOMES(Count("50-The 802.1X authentication on lan1 has succeeded"), 1);
    ASSERT_BECOMES(Count("added Lan1"), 2) << "the link counts as new";

    // The second order comes while the client is still stopping.
    Set("Eth.Links[Name=lan1].Ieee8021XAuthentication", "Disable");
    Set("Eth.Links[Name=lan1].Ieee8021XAuthentication", "Enable");
    ASSERT_BECOMES(Count("50-The 802.1X"), 2);

    Trust({"other"});
    // Tested for more than zero because a failed authentication may be tried again, and so be
    // reported repeatedly.
    ASSERT_BECOMES(Count("30-The 802.1X authentication on lan1 has failed") > 0, true);
    Far("ip link set sw1 down");
    // Without a link the client must end and leave none of its control sockets in /tmp.
    ASSERT_BECOMES(FindDaemon("wpa_supplicant") == 0 &&
                       COwnNetwork::Read("ls " + GetRoot() + "/tmp | grep wpa_ctrl").empty(),
                   true);
    Far("ip link set sw1 up");
    ASSERT_BECOMES(FindDaemon("wpa_supplicant") > 0, true);
}

} // namespace JxTech
