/*
 * Runs the LLDP service against a small Python switch on sw1 and checks what the two tell each
 * other and what follows from it. The switch prints the frames it hears, where HasHeard finds
 * them, and answers with a policy. The service turns that into overrides of the played "LQos" and
 * of the Ethernet link, by which "Lan1" may move to a VLAN. The settings are read at the start of
 * the service, so StartBesideSwitch restarts it once they are set.
 */
#include "CNetworkTest.h"
#include "Services/CVornComponent.h"
#include "Services/ILQosCtrl.h"
#include "platform/Root.h"

#include <fstream>
#include <net/if.h>
#include <sstream>

namespace JxTech
{

namespace
{

// Prints each frame that it hears, and answers it with the policy word of its argument.
constexpr char szSWITCH[] = R"(
import socket, sys
port = socket.socket(socket.AF_PACKET, socket.SOCK_RAW)
port.bind(("sw1", 0x88cc))
print("listening", flush=True)
while True:
    try:
        print(port.recv(1500).hex(), flush=True)
        port.send(bytes.fromhex("0180c200000e 020000000099 88cc 02020701 04020702 06020078 fe080012bb02" + sys.argv[1]))
    except OSError:
        pass
)";

// Stands in for "LQos", and keeps the overrides that are in force.
class CPlayedQos final : public CVornService, private ILQosCtrl
{
public:
    // Gives "name=value " for each override in the order of the names, with a space after the last
    // one too. The texts in the tests depend on both.
    static std::string GetOverrides()
    {
        const std::lock_guard lock(ms_mutex);
        std::string strText;
        for (const auto& [strName, strValue] : ms_mapOverrides)
        {
            strText += strName + '=' + strValue + ' ';
        }
        return strText;
    }

private:
    // An empty value removes the entry, which is how the Cancel methods use it. An override that
    // is in force thus has a value that is not empty.
    static void Keep(const std::string& rstrName, const std::string& rstrValue = {})
    {
        const std::lock_guard lock(ms_mutex);
        ms_mapOverrides[rstrName] = rstrValue;
        std::erase_if(ms_mapOverrides, [](const auto& rEntry) { return rEntry.second.empty(); });
    }

    bool StartServiceS() override { return JxSucceeded(m_ctrl.Publish("LQos", this, this)); }
    void OnServiceStopped() override { m_ctrl.Withdraw(); }

    void GetServiceClassIdsS(CVector<uint32_t>&) override {}
    // Knows the voice class only. Its 184 and 6 are the unit's own markings, and differ from the
    // switch's priority of 5 so that the two can be told apart.
    void GetServiceClassInfoS(uint32_t uId, bool& rbFound, SServiceClass& rstClass) override
    {
        rbFound = uId == eCLASS_VOICE;
        rstClass.m_uDiffServ = 184;
        rstClass.m_uUserPriority = 6;
    }
    void OverrideServiceClassInfoA(uint32_t uId, uint32_t uPriority, uint8_t uDiffServ) override
    {
        Keep(std::to_string(uId), std::to_string(uPriority) + '/' + std::to_string(uDiffServ));
    }
    void CancelServiceClassOverrideA(uint32_t uId) override { Keep(std::to_string(uId)); }
    // The link's name shares the map with the numbers of the classes, and sorts after them.
    void OverrideVlanTaggingA(const CString& rstrLink, bool, uint32_t) override { Keep(rstrLink.CStr(), "tagged"); }
    void CancelVlanTaggingOverrideA(const CString& rstrLink) override { Keep(rstrLink.CStr()); }

    // The service's thread writes the map while the test's thread reads it. Both members are
    // static because the test keeps no pointer to the object.
    static inline std::mutex ms_mutex;
    static inline std::map<std::string, std::string> ms_mapOverrides;
    CVornPublishedCtrl<CLQosCtrlSerializer> m_ctrl;
};

class CLldpServiceTest : public CNetworkTest
{
protected:
    // Puts the played "LQos" beside the service under test, which finds it by that name.
    void CreateNeighbours(CVornComponent* pComponent) override
    {
        (new CPlayedQos)->Initialize({"LQos", 2500, pComponent});
    }

    void StartBesideSwitch(const std::string& rstrPolicy, const char* pszOverride)
    {
        std::ofstream(RootedPath("/tmp/switch.py")) << szSWITCH;
        StartPeer("python3 " + RootedPath("/tmp/switch.py") + ' ' + rstrPolicy);
        // The switch has to listen before the service sends, or the first frames would be missed.
        ASSERT_BECOMES(HasHeard("listening"), true);
        ASSERT_BECOMES(Get("Scm.ServicesInfo[Name=Lldp].ExecState"), "Started");
        // An interface that does not exist must be refused, and leave the setting as it was for
        // the next line.
        EXPECT_EQ(Set("Lldp.NetworkInterface", "Nowhere"), "CsbErrSyntax");
        Set("Lldp.NetworkInterface", "Lan1");
        Set("Lldp.OverrideNetworkPolicyEnable", pszOverride);
        // New settings wait for a restart, and the service has to say so.
        EXPECT_EQ(Get("Lldp.NeedRestartInfo"), "Yes");
        Order("Lldp", "Stop");
        Order("Lldp", "Start");
    }

    // Reads the peer's whole output at each call, since it grows while the test waits. A file that
    // is not there yet gives an empty text and so false.
    static bool HasHeard(const char* pszText)
    {
        std::ostringstream text;
        text << std::ifstream(RootedPath("/tmp/peer")).rdbuf();
        return text.str().find(pszText) != std::string::npos;
    }
};

} // namespace

// With the override off, the switch's answers must change nothing, and the unit goes on
// advertising what its own service classes say.
TEST_F(CLldpServiceTest, AdvertisesItsOwnPoliciesUntilTheOverrideIsSwitchedOn)
{
    StartBesideSwitch("0140c96e", "Disable");
    ASSERT_BECOMES(HasHeard("88cc02060501c0a8000a"), true);
    EXPECT_TRUE(HasHeard("fe070012bb01000302"
                         "fe080012bb02010001ae"
                         "fe080012bb0202000000"
                         "0000"));
    EXPECT_EQ(CPlayedQos::GetOverrides(), "");
    EXPECT_EQ(Status("Lan1", "VlanOverrideEnable"), "Disable");
    // The status follows this setting at once, without a restart.
    Set("Lldp.OverrideNetworkPolicyEnable", "Enable");
    EXPECT_EQ(Status("Lan1", "VlanOverrideEnable"), "Enable");
}

// The switch's policy word comes out as VLAN 100, priority 5 and DiffServ 184. It must be taken
// back both when the link is lost and when the service stops, and be taken up again after the
// first.
TEST_F(CLldpServiceTest, FollowsTheSwitchOntoItsVlanAlsoAfterTheCableWasPulled)
{
    StartBesideSwitch("0140c96e", "Enable");
    // The first round pulls the cable and the second stops the service.
    for (const bool bPull : {true, false})
    {
        ASSERT_BECOMES(Addresses("lan1.100"), "192.168.0.10/24");
        ASSERT_BECOMES(CPlayedQos::GetOverrides(), "200=5/184 300=5/184 lan1=tagged ");
        // The unit must now advertise the switch's policy word instead of its own.
        ASSERT_BECOMES(HasHeard("fe080012bb020140c96e"), true);
        EXPECT_EQ(Get("Lldp.RemoteMediaPolicyState[AppType=Voice].VlanId"), "100");
        bPull ? Far("ip link set sw1 down") : Order("Lldp", "Stop");
        ASSERT_BECOMES(CPlayedQos::GetOverrides(), "");
        // The reports add up over the rounds, hence 1 and then 2.
        ASSERT_BECOMES(Count("no link lan1.100"), bPull ? 1 : 2);
        // Brings the link back for the second round, which begins with the same checks.
        Far("ip link set sw1 up");
    }
    ASSERT_BECOMES(Addresses("lan1"), "192.168.0.10/24");
}

TEST_F(CLldpServiceTest, StaysOnTheVlanThatItIsConfiguredFor)
{
    // The row comes first, so that the link exists when "Lan1" is put on it.
    Execute("Eth.AddVlan", "LinkName=lan1 Id=100");
    Configure("Lan1", "LinkName=lan1.100");
    ASSERT_BECOMES(Addresses("lan1.100"), "192.168.0.10/24");
    StartBesideSwitch("0140c96e", "Enable");
    ASSERT_BECOMES(HasHeard("fe080012bb020140c96e"), true);
    EXPECT_EQ(CPlayedQos::GetOverrides(), "200=5/184 300=5/184 lan1=tagged ");
}

// The override can be lost while the interface still waits for a lease on the VLAN. The service
// must then fall back to lan1, ask the switch again and follow it once more.
TEST_F(CLldpServiceTest, AsksAgainWhenItLosesTheVlanBeforeItHasAnAddressThere)
{
    Execute("Eth.AddVlan", "LinkName=lan1 Id=100");
    Configure("Uplink", "Activation=Disable");
    Configure("Lan1", "ConnectionType=IpDhcp");
    // Waits until "Lan1" asks for an address on the untagged link, then plays the server's answer.
    // Forget comes before it, so that the count of 1 means this lease and not an earlier one.
    const auto lease = [this] {
        ASSERT_BECOMES(Status("Lan1", "LinkName") + Status("Lan1"), "lan1WaitingResponse");
        Forget();
        Tell("lan1_ip4", R"(dhcpBound("10.5.0.7", "255.255.255.0", "", "", "", "", "", "", "", ""))");
        ASSERT_BECOMES(Count("added Lan1 10.5.0.7"), 1);
    };
    lease();
    StartBesideSwitch("0140c96e", "Enable");
    // No lease is played on the VLAN, so the interface stays there without an address.
    ASSERT_BECOMES(Status("Lan1", "LinkName"), "lan1.100");

    // Takes the VLAN away under the override, which puts "Lan1" back on lan1.
    Set("Eth.Vlan[LinkName=lan1 Id=100].Delete", "Delete");
    lease();
    ASSERT_BECOMES(Status("Lan1", "LinkName"), "lan1.100");

    // As after an authentication at the switch.
    GetEventDispatcher<CIfTableEventDispatcher>().EvLinkUpA(if_nametoindex("lan1"), "lan1");
    lease();
    lease(); // The end of the override starts the interface anew.
    ASSERT_BECOMES(Status("Lan1", "LinkName"), "lan1.100");
}

// This policy names another class and no VLAN: the override has no "lan1=tagged", and the address
// stays where it was.
TEST_F(CLldpServiceTest, TakesOnlyTheMarkingsOfAPolicyWithoutVlan)
{
    StartBesideSwitch("0240016e", "Enable");
    ASSERT_BECOMES(CPlayedQos::GetOverrides(), "100=5/184 ");
    EXPECT_EQ(Addresses("lan1"), "192.168.0.10/24");
}

} // namespace JxTech
