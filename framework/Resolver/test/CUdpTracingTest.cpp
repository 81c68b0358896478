#include "Resolver/CUdpTracing.h"

#include "Basic/JxTrace.h"
#include "Resolver/DnsLookups.h"
#include "Resolver/test/CNameServer.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

SJxTraceNode ms_stNode;

// The node is registered before it is enabled by its path, and all fields are switched off so that
// the lines have a fixed text. The handler set here drops its output.
struct STraces
{
    STraces()
    {
        InitializeJxTrace();
        JxTraceRegisterNode(&g_stTraceRoot, &ms_stNode, "CUdpTracingTest");
        JxTraceEnableNode("/CUdpTracingTest", false);
        JxTraceEnableNodeLevel("/CUdpTracingTest", uJX_TRACE_ALL_LEVELS, false);
        JxTraceDisableAllFields();
        JxTraceSetOutputHandler([](uint32_t, const void*, const char*, size_t) {});
    }
    ~STraces() { JxTraceUnregisterNode(&g_stTraceRoot, &ms_stNode); }
};

// The size comes from the socket, so the zero at the end of a line stays in the string.
std::string Receive(CUdpSocket& rSocket)
{
    char ac[600];
    unsigned uSize = 0;
    EXPECT_EQ(resS_OK, rSocket.Recv(reinterpret_cast<uint8_t*>(ac), sizeof ac, &uSize));
    return {ac, uSize};
}

TEST(CUdpTracing, FollowsTheCollector)
{
    STraces traces;
    CUdpSocket first;
    CUdpSocket second;
    CSocketAddr address;
    do // Until the kernel has chosen a port that is free at both addresses.
    {
        // A round that failed leaves both sockets open, so each round starts by closing them.
        first.Close();
        second.Close();
        ASSERT_EQ(resS_OK, first.Create(CSocketAddr::eINET));
        ASSERT_EQ(resS_OK, second.Create(CSocketAddr::eINET));
        address = CSocketAddr("127.0.0.1");
        // The second argument takes back the bound address, whose port the second socket then
        // tries. The port must be the same because the collector's name changes only the address.
        ASSERT_EQ(resS_OK, first.Bind(&address, &address));
        address = CSocketAddr("127.0.0.2", address.GetPort());
    }
    while (JxFailed(second.Bind(&address)));

    CNameServer server;
    const CFqdn collector("collector.test", address.GetPort());
    // The name has no answer yet, so enabling fails and leaves nothing to disable. The look-up
    // counts all the same: it is the first of the two in GetQueries below.
    EXPECT_EQ(resFE_INVALID_STATE, CUdpTracing::Enable(collector, nullptr, 0));
    EXPECT_EQ(resFE_FAIL, CUdpTracing::Disable());

    // An address that is young enough is not asked for.
    server.Answer("collector.test", CDnsPacket::eA, {Address("collector.test", "127.0.0.1")});
    ASSERT_EQ(resS_OK, CUdpTracing::Enable(collector, nullptr, 3'600'000));
    JxTrace2(nullptr, ms_stNode, "one");
    // Seven bars, three letters, the line end and a zero make 12. The length is given because the
    // string would otherwise end before the zero.
    EXPECT_EQ(std::string("|||||||one\n\0", 12), Receive(first));
    EXPECT_EQ("collector.test/1 collector.test/1 ", server.GetQueries());

    server.Answer("collector.test", CDnsPacket::eA, {Address("collector.test", "127.0.0.2")});
    // Enabling again needs no Disable before it, and the new address holds from the next line on.
    ASSERT_EQ(resS_OK, CUdpTracing::Enable(collector, nullptr, 0));
    JxTrace2(nullptr, ms_stNode, "two");
    EXPECT_EQ(std::string("|||||||two\n\0", 12), Receive(second));

    // Once it is old, the lines move to where the name now leads.
    server.Answer("collector.test", CDnsPacket::eA, {Address("collector.test", "127.0.0.1")});
    EXPECT_EQ(resS_OK, first.SetBlocking(false));
    unsigned uSize = 0;
    uint8_t auLine[20];
    // Which line is the first to take the new way is not fixed, so lines are sent until one
    // arrives. "three" makes 7 + 5 + 2 = 14 bytes.
    while (JxFailed(first.Recv(auLine, sizeof auLine, &uSize)))
    {
        JxTrace2(nullptr, ms_stNode, "three");
    }
    EXPECT_EQ(14u, uSize);

    EXPECT_EQ(resS_OK, CUdpTracing::Disable());
    // Several lines may have arrived by now. They are emptied out, so that anything received after
    // "four" could only be that line.
    while (JxSucceeded(first.Recv(auLine, sizeof auLine, &uSize)))
    {
    }
    JxTrace2(nullptr, ms_stNode, "four");
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_WOULDBLOCK, first.Recv(auLine, sizeof auLine, &uSize));
    EXPECT_EQ(resFE_FAIL, CUdpTracing::Disable());

    // The last question for it may be out still, and would count among those of the next test.
    EXPECT_TRUE(GetHostByName("collector.test", address, CSocketAddr::eINET));
}

} // namespace
