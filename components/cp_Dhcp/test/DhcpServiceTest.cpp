/*
 * Tests the DHCP service from outside, inside a component bed where a shell script plays udhcpd.
 * Settings and commands go in through configuration objects, and news of the network and the host
 * through event dispatchers. Results are read from the same objects, from the files that the
 * daemon shares with the unit, and from the notifications heard. What happens within a call is
 * checked at once; what waits for a timer or for the daemon's FIFO is polled with Eventually.
 */
#include "ComponentBed/CComponentBed.h"
#include "ComponentBed/CHeardNotifications.h"
#include "Events/IAutoConfigEvents.h"
#include "Events/IHostConfigEvents.h"
#include "Events/IIfTableEvents.h"
#include "NetLink/CNetLinkManager.h"
#include "Services/CVornComponent.h"
#include "cp_Dhcp/CDhcpService.h"
#include "platform/Root.h"

#include <csignal>
#include <filesystem>
#include <fstream>

namespace JxTech
{

namespace
{

// The service looks for its program here, so the script has to be played under this very path.
constexpr char szPROGRAM[] = "/vorn/persistent/Components/CP_Dhcp/bin/udhcpd";

// It serves nobody: the tests speak in its name.
constexpr char szDAEMON[] = R"sh(
pid=$(sed -n 's/^pidfile //p' "$1")
trap 'rm "$pid"; exit' TERM
echo $$ >"$pid"
while [ -e "$1" ]; do sleep 0.05; done
)sh";

// The index of the interface "lo" on Linux, which is why the expected configuration says
// "interface lo".
constexpr unsigned uLOOPBACK = 1;

// The bed has no Ethernet links to count.
class CComponent final : public CVornComponent
{
public:
    // The name recurs in the paths of the program and of the files.
    CComponent() { Initialize("CP_Dhcp", 1901, 1); }

private:
    void CreateServices() override { (new CDhcpService)->Initialize(this); }
};

// Builds one record of a lease file, 28 bytes long: 16 for the MAC address, 4 for the IPv4
// address, 4 for the seconds in the byte order of the machine, and 4 of padding.
std::string Lease(uint8_t uHost, uint32_t uSeconds, std::string strMac = "\x02\x11\x22\x33\x44\xAA", uint8_t uNet = 10)
{
    // Fills up with zeros, so six bytes of MAC address become sixteen and an empty string becomes
    // a record without a client.
    strMac.resize(16);
    // The braces make a string of four characters, zeros included; a literal read as a C string
    // would end at the first zero.
    return strMac + std::string{char(uNet), 0, 0, char(uHost)} + std::string(reinterpret_cast<char*>(&uSeconds), 4) +
           "    ";
}

class CDhcpServiceTest : public CComponentBed
{
protected:
    void SetUp() override
    {
        // The script finds the PID file's path in the configuration that it gets as its argument,
        // and writes its own process number there. It ends on TERM, removing that file, or by
        // itself when the configuration has gone.
        m_board.PlayProgram(szPROGRAM, szDAEMON);
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        // Clears the host's values before the service starts, so that each test begins without a
        // domain name and without DNS servers.
        Host().EvDomainNameChangedA("");
        Host().EvDnsServersChangedA({});
        Start<IVornConfigCtrl>("Dhcp", {new CComponent});
        // The messages about starts are of severity Info, and CountStarts depends on hearing them.
        ASSERT_EQ(Set(Object("Dhcp", "MinSeverity"), "Info"), "CsbOkWritten");
    }

    void TearDown() override
    {
        // The service stops before the networks are taken from under it. They are removed by hand
        // because they sit in a manager that is shared through Instance. A name that was added
        // twice is removed twice.
        Stop();
        for (const char* pszName : m_vecNetworks)
        {
            CNetLinkManager::Instance()->RemoveNetworkInfo(pszName);
        }
    }

    static CHostConfigEventDispatcher& Host() { return GetEventDispatcher<CHostConfigEventDispatcher>(); }

    // "Scalar" or "Table[Key=value].Column"; a bare name between the brackets is that of a subnet.
    static CVornConfigObjectId Name(const std::string& rstrName)
    {
        // For "Subnets[Lan].ConfigStatus" the brackets are at 7 and 11. The table is then
        // "Subnets", the key "NetworkInterfaceName=Lan", and the column starts at 11 + 2 = 13,
        // past the bracket and the dot.
        const size_t uOpen = rstrName.find('['), uClose = rstrName.find(']');
        if (uOpen == rstrName.npos)
        {
            return Object("Dhcp", rstrName.c_str());
        }
        const std::string strTable = rstrName.substr(0, uOpen);
        std::string strKey = rstrName.substr(uOpen + 1, uClose - uOpen - 1);
        if (strKey.find('=') == strKey.npos)
        {
            // The table of subnets calls its key column differently from the other tables that are
            // keyed by subnet.
            strKey.insert(0, strTable == "Subnets" ? "NetworkInterfaceName=" : "SubnetName=");
        }
        return {"Dhcp", strTable.c_str(), rstrName.c_str() + uClose + 2, strKey.c_str()};
    }
    static std::string Read(const std::string& rstrName) { return Get(Name(rstrName)); }
    static void Write(const std::string& rstrName, const char* pszValue)
    {
        EXPECT_EQ(Set(Name(rstrName), pszValue), "CsbOkWritten") << rstrName;
    }
    static std::string Run(const char* pszCommand, const CString& rstrArguments)
    {
        return Execute(Name(pszCommand), rstrArguments);
    }

    void AddNetwork(const char* pszName, const char* pszAddress = "10.0.0.1", uint8_t uPrefixLength = 24)
    {
        // Keeps the pointer and not the text, so the name must last until TearDown; string
        // literals do.
        m_vecNetworks.push_back(pszName);
        // The entry is made before the event, because the subnet server looks the network up by
        // name while it handles the event.
        CNetLinkManager::Instance()->AddNetworkInfo(pszName, CSocketAddr(pszAddress), uPrefixLength, uLOOPBACK);
        GetEventDispatcher<CIfTableEventDispatcher>().EvNetworkAddedA(uLOOPBACK, CSocketAddr(pszAddress), pszName);
    }
    static void AddSubnet(const char* pszName, const char* pszRange = "StartAddress=10.0.0.20 EndAddress=10.0.0.50")
    {
        EXPECT_EQ(Run("AddSubnet", CString("Network=") + pszName + ' ' + pszRange), "CsbOkExecuted");
    }
    static void Enable(const std::string& rstrName) { Write("Subnets[" + rstrName + "].EnableSubnet", "Enable"); }
    static std::string Status(const std::string& rstrName) { return Read("Subnets[" + rstrName + "].ConfigStatus"); }
    // The space before the name keeps a longer name with the same ending from being counted.
    int CountStarts(const std::string& rstrName) const { return m_heard.Count(' ' + rstrName + " has started"); }

    static std::string File(const std::string& rstrName, const char* pszStorage = "volatile")
    {
        return std::string("/vorn/") + pszStorage + "/Components/CP_Dhcp/var/udhcpd." + rstrName;
    }
    static void Tell(char cEvent, const std::string& rstrLease)
    {
        // An event is 32 bytes: its number as a raw byte, three spaces, and a record from Lease.
        // Opening a FIFO for writing waits until somebody has it open for reading.
        std::ofstream(RootedPath(File("Lan.fifo"))) << cEvent << "   " << rstrLease;
    }
    // Gives the MAC address of the client that holds 10.0.0.nHost, or "CsbErrNotFound" if that
    // address is not listed.
    static std::string Holder(int nHost)
    {
        return Read("AssignedLeasesInfo[IpAddress=10.0.0." + std::to_string(nHost) + "].MacAddress");
    }

    CHeardNotifications m_heard;

private:
    std::vector<const char*> m_vecNetworks;
};

} // namespace

TEST_F(CDhcpServiceTest, RefusesWhatIsMalformedOrThereAlready)
{
    // The end address may be left out, and the subnet is still accepted.
    AddSubnet("Lan", "StartAddress=10.0.0.20");
    EXPECT_EQ(Run("AddStaticLease", "MacAddress=0211223344AA IpAddress=10.0.0.7"), "CsbOkExecuted");

    // The first row has two bad addresses and is answered for the start, so that one is judged
    // first. A subnet or lease that exists gives the component's own error when the command names
    // all its addresses, and the general "CsbErrExists" when it does not. MAC addresses are
    // compared without regard to case, as "aa" meets the earlier "AA".
    constexpr const char* aapszCOMMANDS[][3] = {
        {"AddSubnet", "Network=B StartAddress=10.0.1 EndAddress=x", "DhcpBadSubnetRangeStartAddress"},
        {"AddSubnet", "Network=B EndAddress=fd00::1", "DhcpBadSubnetRangeEndAddress"},
        {"AddSubnet", "Network=Lan StartAddress=10.0.0.20 EndAddress=10.0.0.50", "DhcpSubnetAlreadyDefined"},
        {"AddSubnet", "Network=Lan StartAddress=10.0.0.20", "CsbErrExists"}, // A warning.
        {"AddSubnet", "Network=a/../../b", "CsbErrSyntax"},
        {"AddStaticLease", "MacAddress=0211223344XY", "DhcpBadStaticLeaseMacAddress"},
        {"AddStaticLease", "MacAddress=0211223344BB IpAddress=10.0.7", "DhcpBadStaticLeaseIpAddress"},
        {"AddStaticLease", "MacAddress=0211223344aa IpAddress=10.0.0.8", "StaticLeaseAlreadyDefined"},
        {"AddStaticLease", "MacAddress=0211223344aa", "CsbErrExists"},
    };
    for (const auto& [pszCommand, pszArguments, pszReply] : aapszCOMMANDS)
    {
        EXPECT_EQ(Run(pszCommand, pszArguments), pszReply) << pszArguments;
    }

    // An IPv4 address needs its four parts, and IPv6 is refused. The texts with a line break are
    // refused because a value becomes a line of the daemon's configuration, where the rest would
    // be read as another directive.
    constexpr const char* aapszVALUES[][2] = {
        {"Subnets[Lan].AutomaticConfigurationInterface", ""},
        {"Subnets[Lan].EndAddress", "10.0.1"},
        {"SpecificDefaultRouters[Lan].StaticRouter", "router"},
        {"SpecificNbnsServers[Lan].StaticNbns4", "fd00::1"},
        {"DefaultStaticNtpServers[Priority=4].IpAddress", "fd00::1"},
        {"StaticLeases[MacAddress=0211223344AA].IpAddress", "fd00::1"},
        {"DefaultStaticDomainName", "x\nnotify_file /bin/evil"},
        {"SpecificDomainNames[Lan].StaticName", "x\nnotify_file /bin/evil"},
    };
    for (const auto& [pszObject, pszValue] : aapszVALUES)
    {
        EXPECT_EQ(Set(Name(pszObject), pszValue), "CsbErrSyntax") << pszObject;
    }
}

TEST_F(CDhcpServiceTest, ChoosesEachOptionByLevelAndSource)
{
    AddNetwork("Lan");
    AddSubnet("Lan");
    Host().EvDomainNameChangedA("host.example");
    Host().EvDnsServersChangedA({CSocketAddr("fd00::1"), CSocketAddr("10.1.1.1")});
    Host().EvSntpServerChangedA(CFqdn("10.8.8.8", 123), "");
    GetEventDispatcher<CAutoConfigEventDispatcher>().SetReceivedDnsList({CSocketAddr("10.2.2.2")}, "Wan");
    GetEventDispatcher<CAutoConfigEventDispatcher>().SetReceivedNtpsList({"a.example", "10.3.3.3"}, "Wan");

    // A setting with its value, then what a cell shows from there on.
    constexpr const char* aapszSTEPS[][4] = {
        {"DefaultStaticDomainName", "all.example", "DomainNamesInfo[Lan].DomainName", "host.example"},
        {"DefaultDomainNameConfigSource", "Static", "DomainNamesInfo[Lan].DomainName", "all.example"},
        {"SpecificDomainNames[Lan].EnableConfig", "Enable", "DomainNamesInfo[Lan].DomainName", ""},
        {"SpecificLeaseTimes[Lan].LeaseTime", "4000000000", "LeaseTimesInfo[Lan].Default", "86400"},
        {"SpecificLeaseTimes[Lan].EnableConfig", "Enable", "LeaseTimesInfo[Lan].Default", "4000000000"},
        {"SpecificDefaultRouters[Lan].StaticRouter", "10.0.0.9", "DefaultRoutersInfo[Lan].DefaultRouter", "10.0.0.1"},
        {"SpecificDefaultRouters[Lan].ConfigSource", "Static", "DefaultRoutersInfo[Lan].DefaultRouter", "10.0.0.9"},
        {"DefaultStaticDnsServers[Priority=4].IpAddress", "10.4.4.4", "DnsServersInfo[Lan].Dns1", "10.1.1.1"},
        {"DefaultDnsServersConfigSource", "Static", "DnsServersInfo[Lan].Dns1", "10.4.4.4"},
        {"DefaultStaticDnsServers[Priority=2].IpAddress", "10.5.5.5", "DnsServersInfo[Lan].Dns2", "10.4.4.4"},
        {"DefaultDnsServersConfigSource", "Automatic", "DnsServersInfo[Lan].Dns1", ""},
        {"Subnets[Lan].AutomaticConfigurationInterface", "Wan", "DnsServersInfo[Lan].Dns1", "10.2.2.2"},
        {"SpecificNtpServers[Lan].StaticNtp3", "10.6.6.6", "NtpServersInfo[Lan].Ntp1", "10.8.8.8"},
        {"SpecificNtpServers[Lan].EnableConfig", "Enable", "NtpServersInfo[Lan].Ntp1", "10.8.8.8"},
        {"SpecificNtpServers[Lan].ConfigSource", "Automatic", "NtpServersInfo[Lan].Ntp1", "10.3.3.3"},
        {"SpecificNtpServers[Lan].ConfigSource", "Static", "NtpServersInfo[Lan].Ntp1", "10.6.6.6"},
        {"DefaultStaticNbnsServers[Priority=3].IpAddress", "10.7.7.7", "NbnsServersInfo[Lan].Nbns1", "10.7.7.7"},
        {"Subnets[Lan].Delete", "Delete", "NbnsServersInfo[Lan].Nbns1", "CsbErrNotFound"},
    };
    for (const auto& [pszSetting, pszValue, pszCell, pszShown] : aapszSTEPS)
    {
        Write(pszSetting, pszValue);
        EXPECT_EQ(Read(pszCell), pszShown) << pszSetting << '=' << pszValue;
    }
}

TEST_F(CDhcpServiceTest, RunsItsDaemonWhileTheNetworkIsThereAndTheSubnetEnabled)
{
    // The line break makes this name unfit for the configuration. Although the option is enabled
    // below, the expected text has no "option domain".
    Host().EvDomainNameChangedA("x\nnotify_file /bin/evil");
    Host().EvDnsServersChangedA({CSocketAddr("10.1.1.1"), CSocketAddr("10.1.1.2")});
    AddSubnet("Lan");
    Write("SpecificDomainNames[Lan].EnableOption", "Enable");
    // The server is set but its option is not enabled, so no "option wins" is expected either.
    Write("DefaultStaticNbnsServers[Priority=1].IpAddress", "10.7.7.7");
    Run("AddStaticLease", "MacAddress=0211223344AA IpAddress=10.0.0.7");
    // Lies in the network of 16 bits but not in the pool, so the expected text holds the other
    // static lease alone.
    Run("AddStaticLease", "MacAddress=0211223344BB IpAddress=10.0.1.7");
    Enable("Lan");
    // The subnet is enabled but its network is not there yet, which counts as disabled and not as
    // a wrong configuration.
    EXPECT_EQ(Status("Lan"), "Disabled");

    AddNetwork("Lan", "10.0.0.1", 16);
    ASSERT_TRUE(Eventually([] { return Status("Lan") == "Ok"; }));
    const std::string strFiles = RootedPath(File("Lan"));
    // Compares the whole text, so the order of the lines counts too, as does the MAC address
    // without its leading zero.
    EXPECT_EQ(m_board.Read(File("Lan.conf")),
              "start 10.0.0.20\nend 10.0.0.50\noption subnet 255.255.0.0\nforeground yes\nauto_time 10\n"
              "lease_file " +
                  strFiles + ".leases\npidfile " + strFiles + ".pid\nnotify_fifo " + strFiles +
                  ".fifo\n"
                  "interface lo\nifaddr 10.0.0.1\noption router 10.0.0.1\noption dns 10.1.1.1\noption dns 10.1.1.2\n"
                  "option lease 86400\nstatic_lease 2:11:22:33:44:aa 10.0.0.7\n");
    EXPECT_EQ(std::filesystem::status(strFiles + ".fifo").permissions(), std::filesystem::perms{0600});

    // The status and the PID file are checked without waiting, since the removal of the network
    // stops the daemon within the event.
    GetEventDispatcher<CIfTableEventDispatcher>().EvNetworkRemovedA(uLOOPBACK, CSocketAddr("10.0.0.1"), "Lan");
    EXPECT_EQ(Status("Lan"), "Disabled");
    EXPECT_EQ(m_board.Read(File("Lan.pid")), "");

    // With a restart still to come.
    AddNetwork("Lan");
    // Arms the timer for changes, which is still pending when the next line deletes the subnet.
    // The deletion must drop it and leave none of the subnet's files in the volatile folder.
    Write("DefaultLeaseTime", "60");
    Write("Subnets[Lan].Delete", "Delete");
    EXPECT_TRUE(std::filesystem::is_empty(std::filesystem::path(strFiles).parent_path()));
}

TEST_F(CDhcpServiceTest, StartsNoDaemonForARangeOutsideThePool)
{
    struct SCase
    {
        const char* m_pszName;
        uint8_t m_uPrefixLength;
        const char* m_pszRange;
        const char* m_pszWarning;
    };
    constexpr SCase astCASES[] = {
        {"A", 24, "StartAddress=10.0.0.0 EndAddress=10.0.0.9", "80-The start address 10.0.0.0 "},
        {"B", 16, "StartAddress=10.0.0.1 EndAddress=10.0.0.255", "90-The end address 10.0.0.255 "},
        {"C", 28, "StartAddress=10.0.0.15 EndAddress=10.0.0.16", "90-The end address 10.0.0.16 "},
        {"D", 24, "StartAddress=10.0.0.50 EndAddress=10.0.0.20", "100-The end address of the subnet D "},
    };
    for (const SCase& rst : astCASES)
    {
        AddNetwork(rst.m_pszName, "10.0.0.1", rst.m_uPrefixLength);
        AddSubnet(rst.m_pszName, rst.m_pszRange);
        Enable(rst.m_pszName);
        EXPECT_EQ(Status(rst.m_pszName), "InvalidConfig");
        // Exactly one warning: a bad end is replaced by the bound of the pool, and so does not
        // also count as lying before the start.
        EXPECT_EQ(m_heard.Count(rst.m_pszWarning), 1) << rst.m_pszWarning;
    }
    EXPECT_EQ(m_heard.Count("has started") + m_heard.Count("address 10.0.0.15 "), 0);

    // Start and end are now the same, and a range of one address is valid. No event but this
    // change is needed to start the daemon.
    Write("Subnets[C].EndAddress", "10.0.0.15");
    EXPECT_TRUE(Eventually([] { return Status("C") == "Ok"; }));
}

TEST_F(CDhcpServiceTest, RestartsADaemonOnlyForChangesThatTouchIt)
{
    for (const char* pszName : {"Untouched", "Learns", "Own", "Level", "Host"})
    {
        AddNetwork(pszName);
        AddSubnet(pszName);
    }
    // "Host" is left out and so keeps to the DNS servers of the host, while the others get a level
    // of their own.
    for (const char* pszName : {"Untouched", "Learns", "Own", "Level"})
    {
        Write(std::string("SpecificDnsServers[") + pszName + "].EnableConfig", "Enable");
    }
    // These two learn their servers from an interface that bears the subnet's name, so news for
    // "Learns" must not reach "Untouched".
    for (const char* pszName : {"Untouched", "Learns"})
    {
        Write(std::string("SpecificDnsServers[") + pszName + "].ConfigSource", "Automatic");
        Write(std::string("Subnets[") + pszName + "].AutomaticConfigurationInterface", pszName);
    }
    // Enabled after the preparations, so that those cause no restarts to be counted.
    for (const char* pszName : {"Untouched", "Learns", "Own", "Level", "Host"})
    {
        Enable(pszName);
    }

    // Each change that concerns "Untouched" lands where it has no effect: the static server while
    // the source is automatic, and the lease time while its level is not enabled.
    Write("SpecificDnsServers[Untouched].StaticDns1", "10.1.1.1");
    Write("SpecificLeaseTimes[Untouched].LeaseTime", "60");
    Write("SpecificNtpServers[Untouched].EnableConfig", "Enable");
    Write("DefaultStaticNtpServers[Priority=1].IpAddress", "10.1.1.1");
    GetEventDispatcher<CAutoConfigEventDispatcher>().SetReceivedDnsList({CSocketAddr("10.2.2.2")}, "Learns");
    GetEventDispatcher<CAutoConfigEventDispatcher>().EvDnsServersReceivedA("Learns");
    Host().EvDnsServersChangedA({CSocketAddr("10.1.1.2")});
    // Two settings in quick succession, yet a count of two starts is expected below: the first one
    // and a single restart for both.
    Write("SpecificLeaseTimes[Level].LeaseTime", "60");
    Write("SpecificLeaseTimes[Level].EnableConfig", "Enable");
    Write("SpecificDnsServers[Own].StaticDns2", "10.1.1.3");

    for (const char* pszName : {"Learns", "Host", "Level", "Own"})
    {
        EXPECT_TRUE(Eventually([&] { return CountStarts(pszName) == 2; })) << pszName;
    }
    EXPECT_NE(m_board.Read(File("Own.conf")).find("option dns 10.1.1.3\n"), std::string::npos);
    // Repeats the list that is in force, so the configuration comes out the same. The change to
    // "Own" that follows serves as a clock: once that subnet has started for the third time, the
    // timer that was armed earlier for "Host" has had its turn.
    Host().EvDnsServersChangedA({CSocketAddr("10.1.1.2")});
    Write("SpecificDnsServers[Own].StaticDns2", "10.1.1.4");
    EXPECT_TRUE(Eventually([&] { return CountStarts("Own") == 3; }));
    EXPECT_EQ(CountStarts("Host"), 2);
    EXPECT_EQ(CountStarts("Untouched"), 1);
}

TEST_F(CDhcpServiceTest, LeasesForTwoMinutesWhileItHasNoNameServerToTell)
{
    AddNetwork("Lan");
    AddSubnet("Lan");
    Enable("Lan");
    const auto has = [&](const char* pszLine) {
        return m_board.Read(File("Lan.conf")).find(pszLine) != std::string::npos;
    };
    // Can be read at once, because the configuration is written while the subnet is being enabled.
    EXPECT_TRUE(has("option lease 120\n"));
    Host().EvDnsServersChangedA({CSocketAddr("10.1.1.1")});
    // With the servers known, the lease time returns from 120 to the default of 86400 seconds.
    EXPECT_TRUE(Eventually([&] { return has("option dns 10.1.1.1\noption lease 86400\n"); }));
}

TEST_F(CDhcpServiceTest, HasPatienceWithNameServersThatAreLostAndLittleWithThoseThatNeverCame)
{
    // Awaits reads the patience when a wait begins, so it is shortened before the subnet is
    // enabled. The variable is static and would carry over to later tests, hence the former value
    // is kept and put back at the end.
    const uint64_t uPatienceMs = std::exchange(CDhcpSubnetServer::ms_uPatienceMs, 100);
    AddNetwork("Lan");
    AddSubnet("Lan");
    Enable("Lan");
    const auto awaitLine = [&](const char* pszLine) {
        EXPECT_TRUE(Eventually([&] { return m_board.Read(File("Lan.conf")).find(pszLine) != std::string::npos; }))
            << pszLine;
    };
    // No server has ever come, so after 100 ms the full lease time is due, and the restart for it
    // follows.
    awaitLine("option lease 86400\n");
    Host().EvDnsServersChangedA({CSocketAddr("10.1.1.1")});
    awaitLine("option dns 10.1.1.1\n");
    // The servers were known this time, so the long patience applies and the lease time becomes
    // provisional again.
    Host().EvDnsServersChangedA({});
    awaitLine("option lease 120\n");
    // Forces another build of the configuration. It comes after the timer for changes, well over
    // 100 ms since the loss, so a lease time that is still 120 shows that the short patience was
    // not used.
    Run("AddStaticLease", "MacAddress=0211223344aa IpAddress=10.0.0.7");
    awaitLine("option lease 120\nstatic_lease");
    CDhcpSubnetServer::ms_uPatienceMs = uPatienceMs;
}

TEST_F(CDhcpServiceTest, TriesAgainWhileItsProgramIsMissing)
{
    // The program is missing at the first start, which therefore fails, while the range itself is
    // valid. That is why the status below is "Disabled" and not "InvalidConfig".
    std::filesystem::remove(RootedPath(szPROGRAM));
    AddNetwork("Lan");
    AddSubnet("Lan");
    Enable("Lan");
    EXPECT_EQ(Status("Lan"), "Disabled");
    // Nothing tells the service that the program is back; the retry, due every second, has to find
    // out.
    m_board.PlayProgram(szPROGRAM, szDAEMON);
    EXPECT_TRUE(Eventually([] { return Status("Lan") == "Ok"; }));
}

TEST_F(CDhcpServiceTest, StartsItsDaemonAnewWhenThatHasDied)
{
    AddNetwork("Lan");
    AddSubnet("Lan");
    Enable("Lan");
    const int nFormer = std::stoi(m_board.Read(File("Lan.pid")));
    // SIGKILL cannot be trapped, so the script dies without removing its PID file. The service has
    // to notice the death by its watch and to clear that file away before the new start.
    ASSERT_EQ(kill(nFormer, SIGKILL), 0);
    EXPECT_TRUE(Eventually([&] { return CountStarts("Lan") == 2; }));
    EXPECT_NE(std::stoi(m_board.Read(File("Lan.pid"))), nFormer);
    EXPECT_EQ(Status("Lan"), "Ok");
}

TEST_F(CDhcpServiceTest, ListsTheLeasesOfItsFileAndOfItsEvents)
{
    // Only the first is one: then expired, without a client, of another network, and cut short.
    const std::string strSaved =
        Lease(21, 500) + Lease(22, 0) + Lease(23, 500, "") + Lease(24, 500, "\x02", 11) + "cut";
    // Written before the service has a server for "Lan", which takes its first leases from this
    // persistent copy.
    m_board.Write(File("Lan.leases", "persistent"), strSaved);
    // A subnet whose network is absent; it must not claim any of the leases.
    AddSubnet("Down");
    AddNetwork("Lan");
    AddSubnet("Lan");
    Run("AddStaticLease", "MacAddress=0211223344aa IpAddress=10.0.0.7");
    Enable("Lan");
    EXPECT_EQ(Holder(21), "0211223344AA");
    EXPECT_EQ(Read("AssignedLeasesInfo[IpAddress=10.0.0.21].SubnetName"), "Lan");
    EXPECT_EQ(Read("AssignedLeasesInfo[IpAddress=10.0.0.21].LeaseTimeLeft"), "500");
    EXPECT_EQ(Holder(22) + Holder(23), "CsbErrNotFoundCsbErrNotFound");
    EXPECT_EQ(Read("AssignedLeasesInfo[IpAddress=11.0.0.24].SubnetName"), "CsbErrNotFound");

    // A file without new events, or with leases of two minutes, is not worth a write to the flash.
    m_board.Write(File("Lan.leases"), Lease(25, 600));
    // Event 5 says that the daemon has written its lease file. The lease that goes with it is a
    // mere filler.
    Tell(5, Lease(0, 0));
    Tell(2, Lease(25, 120));
    Tell(5, Lease(0, 0));
    // This address is the client's static lease, and such a lease is not listed.
    Tell(1, Lease(7, 600));
    Tell(3, Lease(25, 600));
    Tell(4, Lease(21, 0));
    // The FIFO keeps the order, so once the last event has shown its effect the earlier ones have
    // been handled, and the checks below need no waiting.
    ASSERT_TRUE(Eventually([] { return Holder(21) == "CsbErrNotFound"; }));
    EXPECT_EQ(Holder(7), "CsbErrNotFound");
    EXPECT_EQ(Holder(25), "0211223344AA");
    EXPECT_EQ(m_board.Read(File("Lan.leases", "persistent")), strSaved);
    // A lease of 600 seconds has been reported since the last such event, so this time the file is
    // worth copying. The copy replaces the old one entirely.
    Tell(5, Lease(0, 0));
    EXPECT_TRUE(Eventually([&] { return m_board.Read(File("Lan.leases", "persistent")) == Lease(25, 600); }));

    // The file never hears of this one.
    Tell(1, Lease(26, 600));
    Write("Subnets[Lan].EnableSubnet", "Disable");
    // With the daemon stopped none of its leases is listed, neither the one in the file nor the
    // one known from an event alone.
    EXPECT_EQ(Holder(25) + Holder(26), "CsbErrNotFoundCsbErrNotFound");
    // Counts the single record in the file, not the lease of 10.0.0.26.
    EXPECT_EQ(Read("SubnetsStats[Lan].NumberOfLeases"), "1");
}

} // namespace JxTech
