/*
 * Drives the configuration object of the stack through its life: threads are handed over, the
 * stack is started, given addresses and connections, and shut down. ShutdownA only begins the end,
 * so each test waits for the ended semaphore before it goes on or lets its locals go. The first
 * three tests check which calls are accepted in which state and what a setting changes. The others
 * shut down or resolve names while work is still open, to show that nothing gets lost or stuck.
 */
#include "SipStartup/test/SRunningStack.h"

#include "Network/CUdpSocket.h"
#include "Resolver/test/CNameServer.h"
#include "SipCoreSvc/CSipPersistentConnectionManagement.h"

namespace JxTech
{

namespace
{

using CSipCoreConfig = SRunningStack;

// Reads the name from a freshly made packet, as the header is put in when a request is made.
// Without such a header the result is an empty string.
std::string GetUserAgent()
{
    const CNewSipPacketPtr packet = CNewSipPacketPtr::Make("OPTIONS", nullptr, nullptr);
    const CSipHeader* pHeader = packet->GetHeaderList().Get(eHDR_USER_AGENT);
    return pHeader != nullptr ? pHeader->GetValue().CStr() : "";
}

TEST_F(CSipCoreConfig, RefusesWhatNeedsARunningStack)
{
    void* pValue = nullptr;
    EXPECT_EQ(resFE_FAIL, config->SetT1(1));
    EXPECT_EQ(resFE_INVALID_STATE, config->Startup());
    EXPECT_EQ(0u, config->GetDefaultCallIdLength());
    SetThreads();
    // Threads alone are not enough: until Startup there is nothing to add an address to or to shut
    // down. A core thread that is already set cannot be exchanged for another.
    EXPECT_EQ(resFE_INVALID_STATE, config->AddLocalAddress(localAddr, {}, {}, pValue));
    EXPECT_EQ(resFE_INVALID_STATE, config->ShutdownA());
    EXPECT_EQ(resFE_UNEXPECTED, config->SetCoreThread(resolver.activation.Get()));

    EXPECT_EQ(resS_OK, config->Startup());
    // A second Startup is refused with another code than one without threads, and it leaves the
    // running stack as it was, since ShutdownA still succeeds.
    EXPECT_EQ(resFE_FAIL, config->Startup());
    EXPECT_EQ(resS_OK, config->ShutdownA());
    EXPECT_TRUE(Wait(ended));
}

TEST_F(CSipCoreConfig, NamesTheProductUntilItEnds)
{
    SetThreads();
    EXPECT_EQ(resS_OK, config->AddUserAgentToRequests(true));
    EXPECT_EQ(resS_OK, config->SetUserAgentAndServerNames("Gw", nullptr));
    // The stack's own name and version follow the given product name after a space.
    // AppendStackVersion(false) takes them off again and leaves just "Gw".
    EXPECT_EQ("Gw K4W SIP Stack/4.1.10.16", GetUserAgent());
    EXPECT_EQ(resS_OK, config->AppendStackVersion(false));
    EXPECT_EQ("Gw", GetUserAgent());
    EXPECT_EQ(resS_OK, config->AppendStackVersion(true));

    EXPECT_EQ(resS_OK, config->Startup());
    EXPECT_EQ(resS_OK, config->ShutdownA());
    EXPECT_TRUE(Wait(ended));
    // The names do not outlive the stack: once it has ended, a new request bears no User-Agent
    // value.
    EXPECT_EQ("", GetUserAgent());
}

TEST_F(CSipCoreConfig, CombinesOnlyHeadersThatAllowIt)
{
    SetThreads();
    // Call-ID is refused even with false, while Via takes both values. The flag eCFG_GEN_COMBINED
    // runs against the argument: false sets it, true clears it.
    EXPECT_EQ(resFE_FAIL, config->SetCommaSeparatedHeader(eHDR_CALL_ID, false));
    EXPECT_EQ(resS_OK, config->SetCommaSeparatedHeader(eHDR_VIA, false));
    EXPECT_TRUE(g_astHeaderDescriptor[eHDR_VIA].Has(eCFG_GEN_COMBINED));
    EXPECT_EQ(resS_OK, config->SetCommaSeparatedHeader(eHDR_VIA, true));
    EXPECT_FALSE(g_astHeaderDescriptor[eHDR_VIA].Has(eCFG_GEN_COMBINED));

    EXPECT_EQ(resS_OK, config->Startup());
    EXPECT_EQ(resS_OK, config->ShutdownA());
    EXPECT_TRUE(Wait(ended));
}

TEST_F(CSipCoreConfig, EndsWhateverIsUnderWay)
{
    // Holds UDP port 5070 of the same address for the whole test, so that the second Listen of
    // each round must fail.
    CUdpSocket occupied;
    CSocketAddr occupiedAddr = localAddr;
    occupiedAddr.SetPort(5070);
    ASSERT_EQ(resS_OK, occupied.Create(CSocketAddr::eINET));
    ASSERT_EQ(resS_OK, occupied.Bind(&occupiedAddr, nullptr));

    for (unsigned u = 0; u < 1000; ++u)
    {
        SetThreads();
        ASSERT_EQ(resS_OK, config->Startup());
        void* pAddress = nullptr;
        ASSERT_EQ(resS_OK, config->AddLocalAddress(localAddr, {}, {}, pAddress));
        Listen(pAddress, 5060, eUDP);
        Listen(pAddress, 5070, eUDP);
        Listen(pAddress, 5060, eTCP);
        // Nobody waits for the results of the three Listen calls, so the shutdown meets them at
        // whatever stage they have reached. The many rounds vary that moment.
        ASSERT_EQ(resS_OK, config->ShutdownA());
        ASSERT_TRUE(Wait(ended));
        // Every command must have got its result before the stack reports its end. The vector is
        // filled on the core thread before ended is released, so it can be read here without a
        // lock. Index 1 is the occupied port 5070.
        ASSERT_EQ(3u, vecResults.size());
        EXPECT_TRUE(JxFailed(vecResults[1]));
        vecResults.clear();
    }
}

// Takes the events of the connections and ignores them, because the test asks only whether the
// stack comes to its end.
struct SNoSwitchbackMgr : ISipSwitchbackPersistentConnectionMgr
{
    void EvDnsResult(ISipSwitchbackPersistentConnection*, ESipTransport, void*, uint16_t, const CString&, uint16_t,
                     const CVector<SResolvedTarget>&) override
    {
    }
    void EvConnectionCreated(ISipSwitchbackPersistentConnection*, void*) override {}
    void EvEstablished(ISipSwitchbackPersistentConnection*, void*) override {}
    void EvTerminated(ISipSwitchbackPersistentConnection*, void*) override {}
    void EvError(ISipSwitchbackPersistentConnection*, void*, JxResult) override {}
    void EvSipErrorOnConnection(ISipSwitchbackPersistentConnection*, void*, const CSipPacket&, JxResult) override {}
};

TEST_F(CSipCoreConfig, EndsWhilePersistentConnectionsAreOpened)
{
    // Declared outside the loop, so it outlives every connection that was given its address.
    SNoSwitchbackMgr mgr;
    for (unsigned u = 0; u < 100; ++u)
    {
        CNameServer nameServer;
        const std::string address = localAddr.GetAddress(false).CStr();
        nameServer.Answer("sip.example.com", 1, {Address("sip.example.com", address.c_str())});
        // One host resolves at once and goes on to connecting, the other stays in its lookup. The
        // shutdown thus meets both stages.
        nameServer.Hold("slow.example.com");

        SetThreads();
        ASSERT_EQ(resS_OK, config->Startup());
        void* pAddress = nullptr;
        ASSERT_EQ(resS_OK, config->AddLocalAddress(localAddr, {}, {}, pAddress));
        for (const char* pszHost : {"sip.example.com", "slow.example.com"})
        {
            CEComPtr<ISipSwitchbackPersistentConnection> connection;
            ASSERT_EQ(resS_OK, config->AddSwitchbackPersistentConnection(connection.Receive()));
            // The test drops its reference on the core thread, right after Establish, and leaves
            // the connection to the stack.
            CallOnCore([&] {
                EXPECT_TRUE(JxSucceeded(connection->Establish(eTCP, pAddress, 0, pszHost, 5099, &mgr)));
                connection.Reset();
            });
        }
        // Makes sure that the slow lookup is really open when ShutdownA is called. Its answer is
        // let go only afterwards, when the stack is already ending.
        nameServer.WaitUntilHeld();
        ASSERT_EQ(resS_OK, config->ShutdownA());
        nameServer.LetGo();
        ASSERT_TRUE(Wait(ended));
    }
}

TEST_F(CSipCoreConfig, SilentNameServersHoldUpNoOtherHost)
{
    constexpr unsigned uOF_PEERS = 8;

    CNameServer nameServer;
    nameServer.Answer("fast.example.com", 1, {Address("fast.example.com", "192.0.2.1")});
    nameServer.Hold(".silent.com");
    SetThreads();
    ASSERT_EQ(resS_OK, config->Startup());

    std::counting_semaphore<> answers{0};
    std::string order; // Written on the core thread.
    const auto resolve = [&](const std::string& host, const char* pszName) {
        CSipUri uri;
        uri.GetHostPort() = CHostPort(host.c_str(), 5060);
        CServerLocator::CTargets lststTargets;
        // The callback runs after resolve has returned, so pszName is captured by value. The
        // string and the semaphore belong to the test, which must therefore collect every answer
        // before it ends.
        const auto onResolved = [&, pszName](const CServerLocator::CTargets&) {
            order += pszName;
            answers.release();
        };
        // An empty name also marks a host that a peer has named. Such a lookup adds nothing to the
        // order, only a permit to the semaphore.
        const bool bNamedByPeer = *pszName == '\0';
        CServerLocator::ResolveUri(uri, lststTargets, onResolved, nullptr, bNamedByPeer);
    };
    CallOnCore([&] {
        for (unsigned u = 0; u < uOF_PEERS; ++u)
        {
            resolve(std::to_string(u) + ".silent.com", "");
        }
        // This lookup is asked for behind eight others that get no answer.
        resolve("own.silent.com", "1");
    });
    nameServer.WaitUntilHeld();
    CallOnCore([&] {
        resolve("own.silent.com", "2");
        resolve("fast.example.com", "f");
    });
    // The silent names are still held, so this first answer can only be that of the fast host.
    // After LetGo ten more follow: eight for the peers' hosts and two for own.silent.com.
    EXPECT_TRUE(Wait(answers));
    nameServer.LetGo();
    for (unsigned u = 0; u < uOF_PEERS + 2; ++u)
    {
        EXPECT_TRUE(Wait(answers));
    }
    // The fast host comes first, then the two lookups of the same host in the order in which they
    // were asked.
    EXPECT_EQ("f12", order);

    ASSERT_EQ(resS_OK, config->ShutdownA());
    ASSERT_TRUE(Wait(ended));
}

} // namespace

} // namespace JxTech
