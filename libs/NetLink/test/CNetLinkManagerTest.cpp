/*
 * Tests the netlink manager against a real kernel, inside a network namespace of its own. The
 * fixture lays a fresh veth cable for a test; the test changes links, addresses and routes through
 * the manager or the ip command, then compares the manager's answers, its events and the kernel's
 * view. CReceiver turns events into lines of text and queues them, so that a test reads them in
 * order with Next(). The manager outlives the single test, so names and extra links have to be
 * removed again at the end of the test that made them.
 */
#include "NetLink/CNetLinkManager.h"

#include "Kernel/CTimer.h"
#include "Network/CUdpSocket.h"
#include "platform/testing/COwnNetwork.h"
#include "testing/CRunner.h"

#include <deque>
#include <gtest/gtest.h>
#include <net/if.h>
#include <netinet/icmp6.h>

namespace JxTech
{

namespace
{

// Static initialisation builds this before the first test runs, and so before a fixture or a
// receiver here asks for the manager.
const COwnNetwork ms_network;

// Writes down what it hears.
class CReceiver : public INetLinkEventMgr
{
public:
    // The manager gets a plain pointer to this object. Declare the receiver before the first
    // change whose event matters, and let the destructor take the pointer back before the queue
    // goes.
    CReceiver() { CNetLinkManager::Instance()->SetNetLinkEventMgr(this); }
    ~CReceiver() { CNetLinkManager::Instance()->SetNetLinkEventMgr(nullptr); }

    // The next event; a text of its own when none comes.
    std::string Next()
    {
        // Note() queues its text before it signals, so a wait that succeeds finds an event at the
        // front. One wait takes one event. The text for a timeout makes the comparison in the test
        // fail visibly instead of blocking it.
        if (!m_semEvents.Wait(uPATIENCE_MS))
        {
            return "nothing";
        }
        CMutexLock lock(m_mutex);
        const std::string strEvent = m_events.front();
        m_events.pop_front();
        return strEvent;
    }

    // It answers no event meanwhile, and holds up the manager's thread.
    CMutexLock Hang() { return CMutexLock(m_mutex); }

private:
    void EvNetworkAdded(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        Note("added", uIfIndex, rAddress, rstrNetwork);
    }
    void EvNetworkConflict(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        Note("conflict", uIfIndex, rAddress, rstrNetwork);
    }
    void EvNetworkRemoved(unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        Note("removed", uIfIndex, rAddress, rstrNetwork);
    }
    void EvRouterAdvertisementReceived(const SRouterAdvertisement& rAdvertisement) override
    {
        // A router event shows routerAddr, not the sender, and of the prefixes only the first; the
        // name stays empty if there is none.
        Note("router", static_cast<unsigned>(rAdvertisement.nIfIndex), rAdvertisement.routerAddr,
             rAdvertisement.lstPrefixes.IsEmpty() ? "" : rAdvertisement.lstPrefixes[0]->strPrefix);
    }

    void Note(const char* pszEvent, unsigned uIfIndex, const CSocketAddr& rAddress, const CString& rstrName)
    {
        // The name is looked up when the event is delivered, not when the change happened. A link
        // that has gone by then is shown as "?".
        char szLink[IF_NAMESIZE] = "?";
        if_indextoname(uIfIndex, szLink);
        CMutexLock lock(m_mutex);
        m_events.push_back(std::string(pszEvent) + " " + szLink + " " + rAddress.GetAddress(true).CStr() + " " +
                           rstrName.CStr());
        m_semEvents.Signal();
    }

    // Guards m_events between the thread that delivers events and the test that reads them.
    // Whoever holds it through Hang() makes Note() wait, and with it the caller of the event.
    CMutex m_mutex;
    std::deque<std::string> m_events;
    CSemaphore m_semEvents{0, 1000};
};

} // namespace

// The links lan0 and far0 are the ends of one cable. They have no addresses, not even link-local ones.
class CNetLinkManagerTest : public testing::Test
{
protected:
    void SetUp() override
    {
        // Without the namespace the commands below would change the network of the machine itself,
        // so the test is skipped.
        if (!ms_network.IsEntered())
        {
            GTEST_SKIP() << "this machine refuses a network namespace";
        }
        // These tests want one cable, with both its ends in sight.
        [[maybe_unused]] static const bool s_bBare = COwnNetwork::Run("ip link del lan0; ip link del lan1");
        // The address mode has to be set before the link goes up, as the kernel would otherwise
        // give it a link-local address at that moment. The short retransmission time lets the
        // check for duplicate IPv6 addresses end after about 100 ms instead of a second.
        ASSERT_TRUE(COwnNetwork::Run(
            "ip link add lan0 type veth peer name far0; for i in lan0 far0; do ip link set $i addrgenmode none; "
            "echo 100 > /proc/sys/net/ipv6/neigh/$i/retrans_time_ms; ip link set $i up; done"));
        // A new cable gets a new index, so it is asked for anew in every test.
        m_rManager.GetLinkIfIndex("lan0", m_nLan);
    }
    void TearDown() override
    {
        // TearDown also runs after a skipped SetUp, where lan0 would be a link of the machine
        // itself. Deleting one end of a veth pair takes the other with it, so far0 needs no
        // command.
        if (ms_network.IsEntered())
        {
            COwnNetwork::Run("ip link del lan0");
        }
    }

    bool AddNetwork(const char* pszAddress, uint8_t uPrefixLength, const char* pszName)
    {
        return m_rManager.AddNetwork(static_cast<unsigned>(m_nLan), CSocketAddr(pszAddress), uPrefixLength, pszName);
    }

    CNetLinkManager& m_rManager = *CNetLinkManager::Instance();
    int m_nLan = -1;
};

TEST_F(CNetLinkManagerTest, TellsWhatBecomesOfNamedAddressesOnly)
{
    CReceiver receiver;
    ASSERT_TRUE(COwnNetwork::Run("ip addr add 10.9.9.9/24 dev lan0"));
    EXPECT_TRUE(AddNetwork("10.1.2.3", 24, "WAN"));
    EXPECT_EQ("added lan0 10.1.2.3 WAN", receiver.Next());
    EXPECT_NE(std::string::npos, COwnNetwork::Read("ip addr show lan0").find("10.1.2.3/24 brd 10.1.2.255"));

    // The name WAN is in use, so a second address under it is refused.
    EXPECT_FALSE(AddNetwork("10.1.2.4", 24, "WAN"));
    // The address is taken: the new name is forgotten, and the address keeps the old one.
    EXPECT_FALSE(AddNetwork("10.1.2.3", 24, "LAN"));
    EXPECT_FALSE(m_rManager.IsExistingNetwork("LAN"));
    // The removal comes from outside the manager, which must report it just like its own. The name
    // stays known after that, as the next steps show.
    ASSERT_TRUE(COwnNetwork::Run("ip addr del 10.9.9.9/24 dev lan0; ip addr del 10.1.2.3/24 dev lan0"));
    EXPECT_EQ("removed lan0 10.1.2.3 WAN", receiver.Next());

    // The kernel has nothing left to remove, but the name goes all the same.
    EXPECT_FALSE(m_rManager.RemoveNetwork("WAN"));
    EXPECT_EQ("removed lan0 10.1.2.3 WAN", receiver.Next());
    // A name whose removal reported failure is free again, and so is its address.
    EXPECT_TRUE(AddNetwork("10.1.2.3", 24, "WAN"));
    EXPECT_EQ("added lan0 10.1.2.3 WAN", receiver.Next());
    EXPECT_TRUE(m_rManager.RemoveNetwork("WAN"));
    EXPECT_EQ("removed lan0 10.1.2.3 WAN", receiver.Next());
    EXPECT_FALSE(m_rManager.IsExistingNetwork("WAN"));
}

// The kernel already has both addresses when AddNetwork asks for them. It must then give them the
// name and report them as added, instead of failing because they exist. Both rounds use the name
// "Left", so the second one also needs the removal in the first to be complete.
TEST_F(CNetLinkManagerTest, TakesOverAnAddressThatAFailedRemovalHasLeft)
{
    CReceiver receiver;
    // With nodad the IPv6 address is usable at once; otherwise it would first have to pass the
    // check for duplicates.
    ASSERT_TRUE(COwnNetwork::Run("ip addr add 10.1.2.3/24 dev lan0; ip addr add 2001:db8::5/64 dev lan0 nodad"));
    EXPECT_TRUE(AddNetwork("10.9.9.9", 24, "Later"));
    EXPECT_EQ("added lan0 10.9.9.9 Later", receiver.Next()); // And all that came before is heard.
    for (const auto& [strAddress, uPrefixLength] : {std::pair("10.1.2.3", 24), std::pair("2001:db8::5", 64)})
    {
        EXPECT_TRUE(AddNetwork(strAddress, uPrefixLength, "Left"));
        EXPECT_EQ("added lan0 " + std::string(strAddress) + " Left", receiver.Next());
        EXPECT_TRUE(m_rManager.RemoveNetwork("Left"));
        EXPECT_EQ("removed lan0 " + std::string(strAddress) + " Left", receiver.Next());
    }
    EXPECT_TRUE(m_rManager.RemoveNetwork("Later"));
}

TEST_F(CNetLinkManagerTest, ReportsAnIpv6AddressOnceItIsKnownToBeUnique)
{
    CReceiver receiver;
    // The far end holds the address first and answers the check that lan0 makes for it. Here nodad
    // keeps far0 from waiting for a check of its own.
    ASSERT_TRUE(COwnNetwork::Run("ip addr add 2001:db8::5/64 dev far0 nodad"));
    // AddNetwork succeeds because the kernel accepts the address; the conflict is found later and
    // arrives as an event.
    EXPECT_TRUE(AddNetwork("2001:db8::5", 64, "Taken"));
    EXPECT_EQ("conflict lan0 2001:db8::5 Taken", receiver.Next());

    const uint32_t uLifetime = 3600;
    const CSocketAddr free("2001:db8::6");
    // Renews the lifetimes of the free address. It is called once while the check for duplicates
    // may still be running and once after it, and neither call may cause an event: the texts that
    // follow are one "added" and then "removed".
    const auto refresh = [&] {
        CTimer::ms_semWait.Wait(20); // The kernel counts the age of addresses in steps of 10 ms.
        return m_rManager.UpdateNetworkLifeTime(static_cast<unsigned>(m_nLan), free, 64, &uLifetime, &uLifetime);
    };
    EXPECT_TRUE(m_rManager.AddNetwork(static_cast<unsigned>(m_nLan), free, 64, "Free", &uLifetime, &uLifetime));
    EXPECT_TRUE(refresh());
    EXPECT_EQ("added lan0 2001:db8::6 Free", receiver.Next());
    EXPECT_TRUE(refresh());
    EXPECT_TRUE(m_rManager.RemoveNetwork("Free"));
    EXPECT_EQ("removed lan0 2001:db8::6 Free", receiver.Next());
    // A conflict does not remove the network. The name is still there and has to be removed like
    // any other.
    EXPECT_TRUE(m_rManager.RemoveNetwork("Taken"));
}

TEST_F(CNetLinkManagerTest, NamesLinkLocalNetworksAfterTheirLink)
{
    CReceiver receiver;
    ASSERT_TRUE(COwnNetwork::Run("ip addr add fe80::7/64 dev lan0 nodad"));
    // No AddNetwork came before this: the manager makes up the name from the link and "-LL".
    // Events carry no scope, hence "%0", while GetNetworkIpAddr below gives the address with the
    // scope of its link.
    EXPECT_EQ("added lan0 fe80::7%0 lan0-LL", receiver.Next());
    CSocketAddr address;
    uint8_t uPrefixLength = 0;
    EXPECT_TRUE(m_rManager.GetNetworkIpAddr("lan0-LL", address, &uPrefixLength));
    EXPECT_EQ("fe80::7%lan0", address.GetAddress(true));
    EXPECT_EQ(64, uPrefixLength);
    ASSERT_TRUE(COwnNetwork::Run("ip addr del fe80::7/64 dev lan0"));
    EXPECT_EQ("removed lan0 fe80::7%0 lan0-LL", receiver.Next());
    // Unlike a name given through AddNetwork, this one goes together with its address.
    EXPECT_FALSE(m_rManager.IsExistingNetwork("lan0-LL"));
}

// Blocks the manager's thread while far more changes than it can keep up with take place, then
// checks that it finds the resulting state. What counts is the difference between before and
// after: one named address gone, another one come, and a link deleted.
TEST_F(CNetLinkManagerTest, LearnsWhatHasHappenedWhileTooMuchDid)
{
    CReceiver receiver;
    ASSERT_TRUE(COwnNetwork::Run("ip link add short0 type veth peer name short1; ip addr add 10.1.2.5/24 dev lan0"));
    EXPECT_TRUE(AddNetwork("10.1.2.3", 24, "Gone"));
    EXPECT_EQ("added lan0 10.1.2.3 Gone", receiver.Next());
    // Keep the index now, since the name cannot be turned into it once the link is deleted.
    int nShort = -1;
    EXPECT_TRUE(m_rManager.GetLinkIfIndex("short0", nShort));
    // This names an address that lan0 does not have yet. The event is due only when the address
    // appears, which happens during the hold-up.
    m_rManager.AddNetworkInfo("Late", CSocketAddr("10.1.2.9"), 24, static_cast<unsigned>(m_nLan));
    {
        // The event for fe80::7 stops the manager's thread in Note(). The 2000 addresses and the
        // changes after them then pile up unread in its netlink socket, and the kernel drops what
        // no longer fits the buffer. The lock must end with this block, or Next() would wait for a
        // mutex that its own thread holds.
        const CMutexLock hangs = receiver.Hang();
        ASSERT_TRUE(
            COwnNetwork::Run("ip addr add fe80::7/64 dev lan0 nodad; "
                             "for i in $(seq 2000); do echo addr add 10.7.$((i / 250)).$((i % 250))/32 dev far0; "
                             "done | ip -batch -; ip link del short0; "
                             "ip addr del 10.1.2.3/24 dev lan0; ip addr add 10.1.2.9/24 dev lan0"));
    }
    // The first event is the one that was held up; the two after it report changes made behind the
    // flood. The flood itself stays silent because its addresses have no names.
    EXPECT_EQ("added lan0 fe80::7%0 lan0-LL", receiver.Next());
    EXPECT_EQ("removed lan0 10.1.2.3 Gone", receiver.Next());
    EXPECT_EQ("added lan0 10.1.2.9 Late", receiver.Next());
    CString strName;
    EXPECT_FALSE(m_rManager.GetLinkName(nShort, strName)) << strName.CStr();

    // It hears events again, and tells nothing twice.
    ASSERT_TRUE(COwnNetwork::Run("ip addr del 10.1.2.9/24 dev lan0"));
    EXPECT_EQ("removed lan0 10.1.2.9 Late", receiver.Next());
    // Both addresses are gone from the kernel, but their names are still in the manager's books.
    m_rManager.RemoveNetworkInfo("Gone");
    m_rManager.RemoveNetworkInfo("Late");
}

TEST_F(CNetLinkManagerTest, AnswersWhereAnAddressBelongs)
{
    // Index 1 is the loopback link. The entry claims the address first, so that AddNetwork has to
    // take it over for "lan".
    m_rManager.AddNetworkInfo("Former", CSocketAddr("192.168.0.5"), 16, 1);
    ASSERT_TRUE(AddNetwork("192.168.0.5", 16, "lan"));
    m_rManager.RemoveNetworkInfo("Former"); // The address is not its own any more.
    ASSERT_TRUE(COwnNetwork::Run("ip addr add 10.5.0.1/24 dev lan0; ip route add 172.16.0.0/12 via 10.5.0.254"));
    m_rManager.AddNetworkInfo("Loop", CSocketAddr("127.0.0.1"), 8, 1);

    CString strNetwork;
    CSocketAddr address;
    uint8_t uPrefixLength = 0;
    EXPECT_TRUE(m_rManager.IsNetworkInConflict(CSocketAddr("192.168.1.10"), 24, strNetwork, address, &uPrefixLength));
    EXPECT_EQ("lan", strNetwork);
    EXPECT_EQ(CSocketAddr("192.168.0.5"), address);
    EXPECT_EQ(16, uPrefixLength);
    EXPECT_FALSE(m_rManager.IsNetworkInConflict(CSocketAddr("192.169.1.10"), 24, strNetwork, address));

    EXPECT_TRUE(m_rManager.IsIpReachable(CSocketAddr("192.168.9.9"), strNetwork, address, false));
    EXPECT_EQ("lan", strNetwork);
    EXPECT_EQ(CSocketAddr("192.168.0.5"), address);
    EXPECT_FALSE(m_rManager.IsIpReachable(CSocketAddr("172.16.0.1"), strNetwork, address, false));
    EXPECT_TRUE(m_rManager.IsIpReachable(CSocketAddr("172.16.0.1"), strNetwork, address, true));
    EXPECT_EQ(CSocketAddr("10.5.0.1"), address);
    EXPECT_FALSE(m_rManager.IsIpReachable(CSocketAddr("8.8.8.8"), strNetwork, address, true));

    unsigned uIfIndex = 0;
    EXPECT_TRUE(m_rManager.GetNetworkIfIndex(CSocketAddr("10.5.0.1"), uIfIndex));
    EXPECT_EQ(static_cast<unsigned>(m_nLan), uIfIndex);
    // The prefix length is a condition here: the address exists with 24 bits, so asking for 16
    // finds nothing.
    uPrefixLength = 16;
    EXPECT_FALSE(m_rManager.GetNetworkIfIndex(CSocketAddr("10.5.0.1"), uIfIndex, &uPrefixLength));

    struct SCase
    {
        bool bFromBookkeeping;
        uint8_t uFamily;
        bool bLoopback;
        std::string strNetworks;
    };
    const SCase aCASES[] = {
        {true, 0, true, "Loop 127.0.0.1/8; lan 192.168.0.5/16; "},
        {true, AF_INET, false, "lan 192.168.0.5/16; "},
        {true, AF_INET6, true, ""},
        {false, 0, false, "lan 192.168.0.5/16;  10.5.0.1/24; "},
        {false, 0, true, "Loop 127.0.0.1/8; lan 192.168.0.5/16;  10.5.0.1/24;  ::1/128; "},
    };
    for (const SCase& rst : aCASES)
    {
        CVList<CNetLinkManager::SNetwork> lstNetworks;
        m_rManager.GetNetworks(lstNetworks, rst.bFromBookkeeping, rst.uFamily, rst.bLoopback);
        std::string strNetworks;
        for (const CNetLinkManager::SNetwork& rstNetwork : lstNetworks)
        {
            strNetworks += std::string(rstNetwork.strName) + " " + rstNetwork.ipAddress.GetAddress(true).CStr() + "/" +
                           std::to_string(rstNetwork.uPrefixLength) + "; ";
        }
        EXPECT_EQ(rst.strNetworks, strNetworks);
    }
    m_rManager.RemoveNetworkInfo("Loop");
    EXPECT_TRUE(m_rManager.RemoveNetwork("lan"));
}

// Together they fill several datagrams of the kernel's answer.
TEST_F(CNetLinkManagerTest, FindsEveryOneOfManyLinks)
{
    constexpr int nPAIRS = 20;
    const std::string strPairs = "for i in $(seq " + std::to_string(nPAIRS) + "); do ";
    ASSERT_TRUE(COwnNetwork::Run(strPairs +
                                 "ip link add many$i type veth peer name peer$i; done; ip link add br0 type bridge"));
    CVList<CNetLinkManager::SLink> lstLinks;
    m_rManager.GetLinks(lstLinks, false);
    // Twenty pairs are 40 links; lan0, far0 and br0 make 43. The loopback link is not counted.
    EXPECT_EQ(2u * nPAIRS + 3, lstLinks.GetSize());
    for (const CNetLinkManager::SLink& rst : lstLinks)
    {
        int nIfIndex = -1;
        CString strName;
        EXPECT_TRUE(m_rManager.GetLinkIfIndex(rst.strName, nIfIndex) && m_rManager.GetLinkName(nIfIndex, strName));
        EXPECT_EQ(rst.nIfIndex, nIfIndex);
        EXPECT_EQ(rst.strName, strName);
        EXPECT_EQ(CNetLinkManager::eLINK_TYPE_ETHERNET, rst.eType);
        // Only the fixture's cable was switched on; the new links were created and left down.
        EXPECT_EQ(rst.strName == "lan0" || rst.strName == "far0", rst.bUp);
        EXPECT_EQ(rst.bUp, m_rManager.IsLinkUp(nIfIndex));
    }
    ASSERT_TRUE(COwnNetwork::Run(strPairs + "ip link del many$i; done; ip link del br0"));

    int nIfIndex = 0;
    CString strName;
    CNetLinkManager::SLinkStats stStats;
    // An empty name, one in the wrong case, one just deleted and one that is too long must all
    // fail and set the index to -1, which starts at 0 here to make that visible.
    for (const char* pszName : {"", "LAN0", "br0", "a name that is too long for any link"})
    {
        EXPECT_FALSE(m_rManager.GetLinkIfIndex(pszName, nIfIndex)) << pszName;
        EXPECT_EQ(-1, nIfIndex);
    }
    EXPECT_FALSE(m_rManager.GetLinkName(9999, strName));
    // It soon forgets the names of those that are gone, which would add up over the years.
    const int nGone = lstLinks[lstLinks.GetSize() - 1]->nIfIndex;
    // The manager learns of the deletion on its own thread, so the name may still be there for a
    // moment. The loop asks until the lookup fails, which leaves strName empty, or until time is
    // up.
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + uPATIENCE_MS;
    while (m_rManager.GetLinkName(nGone, strName) && CTimer::GetSystemUpTimeMs() < uEndMs)
    {
    }
    EXPECT_EQ(strName, "");
    EXPECT_FALSE(m_rManager.GetLinkStats(9999, stStats));
}

TEST_F(CNetLinkManagerTest, CountsWhatALinkCarries)
{
    // IPv6 is switched off before the links go up, since the kernel would otherwise send packets
    // of its own and spoil the exact counts.
    ASSERT_TRUE(COwnNetwork::Run("ip link add quiet0 type veth peer name quiet1; for i in quiet0 quiet1; do "
                                 "echo 1 > /proc/sys/net/ipv6/conf/$i/disable_ipv6; ip link set $i up; done; "
                                 "ip addr add 10.7.0.1/24 brd + dev quiet0"));
    const CSocketAddr local("10.7.0.1");
    // A broadcast needs no ARP exchange, whose packets would be counted as well.
    const CSocketAddr broadcast("10.7.0.255", 9);
    constexpr uint8_t auDATA[100] = {};
    CUdpSocket socket;
    unsigned uSent = 0;
    EXPECT_EQ(resS_OK, socket.Create(CSocketAddr::eINET));
    EXPECT_EQ(resS_OK, socket.SetBroadcast(true));
    EXPECT_EQ(resS_OK, socket.Bind(&local));
    EXPECT_EQ(resS_OK, socket.SendTo(auDATA, sizeof auDATA, &uSent, &broadcast));

    // 14 + 20 + 8 + 100 = 142 bytes, sent by quiet0 and received by quiet1.
    constexpr unsigned uSIZE = 14 + 20 + 8 + sizeof auDATA; // Ethernet, IP and UDP in front.
    for (const char* pszLink : {"quiet0", "quiet1"})
    {
        int nIfIndex = -1;
        CNetLinkManager::SLinkStats st;
        EXPECT_TRUE(m_rManager.GetLinkIfIndex(pszLink, nIfIndex) && m_rManager.GetLinkStats(nIfIndex, st));
        const bool bSender = std::string_view(pszLink) == "quiet0";
        EXPECT_EQ(bSender ? uSIZE : 0, st.uTxBytes);
        EXPECT_EQ(bSender ? 1u : 0, st.uTxPackets);
        EXPECT_EQ(bSender ? 0 : uSIZE, st.uRxBytes);
        EXPECT_EQ(bSender ? 0u : 1, st.uRxPackets);
    }
    EXPECT_TRUE(COwnNetwork::Run("ip link del quiet0"));
}

TEST_F(CNetLinkManagerTest, SetsReplacesAndRemovesTheDefaultRouter)
{
    ASSERT_TRUE(AddNetwork("10.1.2.3", 24, "WAN"));
    ASSERT_TRUE(COwnNetwork::Run("ip addr add fe80::7/64 dev lan0 nodad"));
    const CString strNetwork("WAN");
    CSocketAddr linkLocal("fe80::1");
    linkLocal.SetScopeId(static_cast<uint32_t>(m_nLan));
    struct SCase
    {
        CSocketAddr router;
        const CString* pstrNetwork;
        bool bAccepted;
    };
    // A router inside the subnet of WAN is accepted with or without a network name. One outside
    // needs the name to tell which link leads to it, and a link-local one has its scope for that.
    // Naming WAN, which has only an IPv4 address, does not help an IPv6 router.
    const SCase aCASES[] = {
        {CSocketAddr("10.1.2.1"), nullptr, true},         {CSocketAddr("10.1.2.2"), &strNetwork, true},
        {CSocketAddr("172.30.0.1"), nullptr, false}, // Outside all subnets.
        {CSocketAddr("172.30.0.1"), &strNetwork, true},   {linkLocal, nullptr, true},
        {CSocketAddr("2001:db8::1"), &strNetwork, false},
    };
    // An accepted router is read back and removed, so the next case starts without one. After a
    // refusal there must be nothing to read or to remove.
    for (const SCase& rst : aCASES)
    {
        const uint8_t uFamily = CKernelNetLink::GetAddressFamily(rst.router);
        CSocketAddr router;
        EXPECT_EQ(rst.bAccepted, m_rManager.SetDefaultRouter(uFamily, rst.router, rst.pstrNetwork));
        EXPECT_EQ(rst.bAccepted, m_rManager.GetDefaultRouter(uFamily, router, CNetLinkManager::eROUTE_TABLE_MAIN));
        EXPECT_EQ(rst.bAccepted ? rst.router : CSocketAddr(), router);
        EXPECT_EQ(rst.bAccepted, m_rManager.RemoveDefaultRouter(uFamily));
    }

    // The way to a router that lies outside goes with it, and nobody else's.
    const CSocketAddr outside("172.30.0.1");
    const CString strOther = "172.30.0.1 via 10.1.2.9 dev lan0 proto static \n";
    // This route has the same destination as the one that SetDefaultRouter adds for the outside
    // router, but leads through 10.1.2.9. RemoveDefaultRouter must tell the two apart and leave
    // this one alone.
    EXPECT_TRUE(m_rManager.AddStaticRoute(AF_INET, outside, 32, CSocketAddr("10.1.2.9"),
                                          CNetLinkManager::eROUTE_PROTOCOL_STATIC, -1));
    EXPECT_TRUE(m_rManager.SetDefaultRouter(AF_INET, outside, &strNetwork));
    EXPECT_EQ("172.30.0.1 dev lan0 proto static scope link \n" + strOther,
              COwnNetwork::Read("ip route show 172.30.0.1"));
    EXPECT_TRUE(m_rManager.RemoveDefaultRouter(AF_INET));
    EXPECT_EQ(strOther, COwnNetwork::Read("ip route show 172.30.0.1"));
    EXPECT_TRUE(m_rManager.DelStaticRoute(AF_INET, -1, outside, 32));

    const CSocketAddr destination("192.0.2.0");
    EXPECT_TRUE(m_rManager.AddStaticRoute(AF_INET, destination, 24, CSocketAddr("10.1.2.9"),
                                          CNetLinkManager::eROUTE_PROTOCOL_DHCP, -1));
    EXPECT_EQ("192.0.2.0/24 via 10.1.2.9 dev lan0 proto dhcp \n", COwnNetwork::Read("ip route show 192.0.2.0/24"));
    EXPECT_TRUE(m_rManager.DelStaticRoute(AF_INET, m_nLan, destination, 24));
    // The route is already gone, so a second removal has to report failure.
    EXPECT_FALSE(m_rManager.DelStaticRoute(AF_INET, m_nLan, destination, 24));
    EXPECT_TRUE(m_rManager.RemoveNetwork("WAN"));
}

TEST_F(CNetLinkManagerTest, SetsTheTrafficClassOfALink)
{
    CNetLinkManager::STrafficClass stTrafficClass;
    EXPECT_FALSE(m_rManager.SetTrafficClass(m_nLan, "no such kind", 1));
    EXPECT_TRUE(m_rManager.SetTrafficClass(m_nLan, "pfifo", 100));
    // Setting it again must replace the first value, not fail because one exists: 200 is read back
    // below.
    EXPECT_TRUE(m_rManager.SetTrafficClass(m_nLan, "pfifo", 200));
    ASSERT_TRUE(m_rManager.GetTrafficClass(m_nLan, stTrafficClass));
    EXPECT_EQ("pfifo", stTrafficClass.strKind);
    EXPECT_EQ(static_cast<uint32_t>(m_nLan), stTrafficClass.uIfIndex);
    EXPECT_EQ(200u, stTrafficClass.uOption);
    EXPECT_TRUE(m_rManager.RemoveTrafficClass(m_nLan));
    EXPECT_FALSE(m_rManager.RemoveTrafficClass(m_nLan));
}

TEST_F(CNetLinkManagerTest, SwitchesIpv6OfADevice)
{
    ASSERT_TRUE(COwnNetwork::Run("ip addr add 192.0.2.1/24 dev lan0; ip addr add 2001:db8::5/64 dev lan0 nodad"));
    // The start values are the opposite of what is expected, so a call that leaves them untouched
    // is noticed.
    bool bAutoConf = true;
    bool bRouter = false;
    bool bPrefix = true;
    EXPECT_TRUE(m_rManager.SetIPv6AutoConfig("lan0", false, true, false));
    EXPECT_TRUE(m_rManager.GetIPv6AutoConfig("lan0", bAutoConf, bRouter, bPrefix));
    EXPECT_FALSE(bAutoConf);
    EXPECT_TRUE(bRouter);
    EXPECT_FALSE(bPrefix);

    CVList<CSocketAddr> lstAddresses;
    // Switching IPv6 off makes the kernel drop the IPv6 addresses of the link, which leaves only
    // 192.0.2.1.
    EXPECT_TRUE(m_rManager.SetIPv6DeviceEnable("lan0", false));
    EXPECT_TRUE(m_rManager.GetLinkAddresses(m_nLan, lstAddresses));
    EXPECT_EQ(1u, lstAddresses.GetSize());
    EXPECT_TRUE(m_rManager.SetIPv6DeviceEnable("lan0", true));
    EXPECT_TRUE(m_rManager.IsIPv6DeviceEnabled("lan0", bRouter) && bRouter);
    EXPECT_FALSE(m_rManager.SetIPv6DeviceEnable("lan9", false));
}

TEST_F(CNetLinkManagerTest, AsksTheRoutersOfALink)
{
    // Solicitations go to the group of all routers, which the kernel joins on far0 only once
    // forwarding is on.
    ASSERT_TRUE(
        COwnNetwork::Run("ip addr add fe80::7/64 dev lan0 nodad; echo 1 > /proc/sys/net/ipv6/conf/far0/forwarding"));
    const int nRouter = socket(AF_INET6, SOCK_RAW, IPPROTO_ICMPV6);
    const int nOn = 1;
    // Whole seconds only: a patience below 1000 ms would become 0, which means waiting for ever.
    const timeval patience = {uPATIENCE_MS / 1000, 0};
    icmp6_filter filter;
    ICMP6_FILTER_SETBLOCKALL(&filter);
    ICMP6_FILTER_SETPASS(ND_ROUTER_SOLICIT, &filter);
    EXPECT_EQ(0, setsockopt(nRouter, IPPROTO_ICMPV6, ICMP6_FILTER, &filter, sizeof filter));
    // The length 5 includes the terminating zero of "far0".
    EXPECT_EQ(0, setsockopt(nRouter, SOL_SOCKET, SO_BINDTODEVICE, "far0", 5));
    EXPECT_EQ(0, setsockopt(nRouter, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience));
    EXPECT_EQ(0, setsockopt(nRouter, IPPROTO_IPV6, IPV6_RECVHOPLIMIT, &nOn, sizeof nOn));

    m_rManager.SendRouterSolicitation(m_nLan);
    uint8_t auMessage[64];
    alignas(cmsghdr) uint8_t auControl[64];
    iovec data = {auMessage, sizeof auMessage};
    msghdr header = {};
    header.msg_iov = &data;
    header.msg_iovlen = 1;
    header.msg_control = auControl;
    header.msg_controllen = sizeof auControl;
    // A solicitation without options is 8 bytes long.
    EXPECT_EQ(8, recvmsg(nRouter, &header, 0));
    close(nRouter);
    // This must stop the test, because the next line reads through the pointer. The socket is
    // closed before it, so it does not stay open then.
    ASSERT_NE(nullptr, CMSG_FIRSTHDR(&header));
    EXPECT_EQ(255, *CMSG_DATA(CMSG_FIRSTHDR(&header)));
}

// Sends three advertisements from far0, of which only the last may be believed: the first has too
// low a hop limit, the second a sender that is not link-local. Since Next() gives the third at
// once, the other two caused no event.
TEST_F(CNetLinkManagerTest, BelievesOnlyRoutersOfTheLink)
{
    CReceiver receiver;
    ASSERT_TRUE(COwnNetwork::Run("ip addr add fe80::1/64 dev far0 nodad; ip addr add 2001:db8::1/64 dev far0 nodad"));
    EXPECT_EQ("added far0 fe80::1%0 far0-LL", receiver.Next());
    struct SCase
    {
        const char* pszSender;
        int nHopLimit;
    };
    constexpr SCase astCASES[] = {{"fe80::1", 64}, {"2001:db8::1", 255}, {"fe80::1", 255}};
    // Counts up with each message, so the prefix in the event tells which one got through:
    // 2001:db8:3:: is the third.
    uint8_t uPrefix = 0;
    for (const SCase& rst : astCASES)
    {
        const uint8_t auMessage[48] = {134, 0,  0, 0, 64, 0,  0x07, 0x08, 0,    0,    0,  0,        0,
                                       0,   0,  0, 3, 4,  64, 0xC0, 0,    0,    0,    60, 0,        0,
                                       0,   30, 0, 0, 0,  0,  0x20, 0x01, 0x0D, 0xB8, 0,  ++uPrefix};
        const int nSocket = socket(AF_INET6, SOCK_RAW, IPPROTO_ICMPV6);
        const int nOff = 0;
        CSocketAddr sender(rst.pszSender);
        CSocketAddr allNodes("ff02::1");
        // A link-local address and a multicast group exist on every link, so the scope has to name
        // the one that is meant.
        sender.SetScopeId(if_nametoindex("far0"));
        allNodes.SetScopeId(if_nametoindex("far0"));
        EXPECT_EQ(0, bind(nSocket, sender.GetSockAddr(), sender.GetSockAddrLength()));
        EXPECT_EQ(0, setsockopt(nSocket, IPPROTO_IPV6, IPV6_MULTICAST_HOPS, &rst.nHopLimit, sizeof rst.nHopLimit));
        // Without this the sending machine would also hear its own message on far0, and the
        // manager listens on all links.
        EXPECT_EQ(0, setsockopt(nSocket, IPPROTO_IPV6, IPV6_MULTICAST_LOOP, &nOff, sizeof nOff));
        EXPECT_EQ(
            48, sendto(nSocket, auMessage, sizeof auMessage, 0, allNodes.GetSockAddr(), allNodes.GetSockAddrLength()));
        close(nSocket);
    }
    EXPECT_EQ("router lan0 fe80::1%lan0 2001:db8:3::", receiver.Next());
}

} // namespace JxTech
