/*
 * Resolves URIs with CServerLocator against a scripted name server and compares the targets,
 * flattened into text, with what is expected. The fixture's Resolve joins the steps: it parses the
 * URI, starts the lookup and runs the bed until an answer that had to wait has come. The locator's
 * settings are static, so tests set what they need before they resolve, and the fixture puts them
 * back. Further tests cover remembered answers, timeouts, single lookup steps, the end of the
 * stack and the order of servers.
 */
#include "SipCoreSvc/CServerLocator.h"

#include "Resolver/test/CNameServer.h"
#include "SipCore/testing/SSipCoreBed.h"
#include "SipTransaction/CSipTransaction.h"

namespace JxTech
{

namespace
{

std::string ToText(const CServerLocator::CTargets& rlststTargets)
{
    std::string text;
    for (const CServerLocator::STarget& rst : CServerLocator::Flatten(rlststTargets))
    {
        text += std::string(CSipTransportTools::ConvertTransportId(rst.m_eTransport)) + ':' +
                rst.m_address.GetAddress(false).CStr() + ':' + std::to_string(rst.m_address.GetPort()) + ' ';
    }
    return text;
}

CSipUri ParseUri(const char* pszUri)
{
    CSipUri uri;
    const char* pc = strchr(pszUri, ':') + 1;
    EXPECT_EQ(resS_OK, uri.Parse(IUri::eALLOW_SPECIAL_CHARACTERS, pc)) << pszUri;
    uri.SetSecure(std::string_view(pszUri).starts_with("sips"));
    return uri;
}

struct CServerLocatorTest : testing::Test
{
    ~CServerLocatorTest()
    {
        // These settings belong to the class and not to an object, so they would otherwise reach
        // the next test.
        InitializeCServerLocator();
        CServerLocator::SetFailoverMode(ISipCoreConfig::eFAILOVER_UDP_TCP);
    }

    // "later" stands before an answer that had to wait, "none" for a failure.
    std::string Resolve(const char* pszUri, bool bNamedByPeer = false)
    {
        std::string text;
        CServerLocator::CTargets lststTargets;
        const JxResult res = CServerLocator::ResolveUri(
            ParseUri(pszUri), lststTargets,
            [&](CServerLocator::CTargets lststResolved) { text = "later " + ToText(lststResolved); }, nullptr,
            bNamedByPeer);
        if (res != resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
        {
            // An answer given at once must not be followed by a callback, even after the bed has
            // run.
            bed.Run();
            EXPECT_EQ("", text) << pszUri;
            return JxFailed(res) ? "none" : ToText(lststTargets);
        }
        // The callback must not come from within ResolveUri, only while the bed runs. If it never
        // comes, the result is "", which differs from "later ", an answer without targets.
        EXPECT_EQ("", text) << pszUri;
        bed.Run();
        return text;
    }

    SSipCoreBed bed;
    CNameServer server;
};

TEST_F(CServerLocatorTest, AnswersNumericHostsAtOnce)
{
    struct SCase
    {
        const char* pszUri;
        unsigned uTransports;
        ISipCoreConfig::EFailoverMode eMode;
        const char* pszTargets;
    };
    constexpr auto eMODE_0 = ISipCoreConfig::eFAILOVER_UDP_TCP;
    constexpr auto eMODE_1 = ISipCoreConfig::eFAILOVER_UDP_OR_TCP;
    constexpr auto eMODE_2 = ISipCoreConfig::eFAILOVER_ALL;
    // With eMODE_0 and eMODE_2 several transports are tried in turn, but eMODE_0 takes TLS only
    // where it is the sole one allowed. With eMODE_1 there is one target: UDP, or TCP when UDP is
    // off. A "sips" URI insists on TLS, even against transport=tcp. A numeric maddr replaces the
    // host, while a name in maddr does not displace a numeric host.
    constexpr SCase astCASES[] = {
        {"sip:192.0.2.1", 7, eMODE_0, "UDP:192.0.2.1:5060 TCP:192.0.2.1:5060 "},
        {"sip:192.0.2.1", 7, eMODE_1, "UDP:192.0.2.1:5060 "},
        {"sip:192.0.2.1", 7, eMODE_2, "UDP:192.0.2.1:5060 TCP:192.0.2.1:5060 TLS:192.0.2.1:5061 "},
        {"sip:192.0.2.1", eTCP | eTLS, eMODE_1, "TCP:192.0.2.1:5060 "},
        {"sip:192.0.2.1", eTLS, eMODE_0, "TLS:192.0.2.1:5061 "},
        {"sip:192.0.2.1", eUDP | eTLS, eMODE_0, "UDP:192.0.2.1:5060 "}, // Never a transport that is switched off.
        {"sips:192.0.2.1", 7, eMODE_0, "TLS:192.0.2.1:5061 "},
        {"sips:192.0.2.1;transport=tcp", 7, eMODE_0, "TLS:192.0.2.1:5061 "},
        {"sips:192.0.2.1", eUDP | eTCP, eMODE_0, "none"},
        {"sip:[2001:db8::1]:5070;transport=TCP", 7, eMODE_0, "TCP:2001:db8::1:5070 "},
        {"sip:192.0.2.1;transport=sctp", 7, eMODE_0, "none"},
        {"sip:192.0.2.1;transport=udp", eTLS, eMODE_0, "none"},
        {"sip:192.0.2.1;transport=tcp", eUDP | eTLS, eMODE_0, "none"},
        {"sip:192.0.2.1", 0, eMODE_0, "none"},
        {"sip:some.test;maddr=192.0.2.2", eUDP, eMODE_0, "UDP:192.0.2.2:5060 "},
        {"sip:192.0.2.1;maddr=some.test", eUDP, eMODE_0, "UDP:192.0.2.1:5060 "},
        // A Contact may say so; nobody is there, and no name server knows more.
        {"sip:0.0.0.0", 7, eMODE_0, "none"},
        {"sip:255.255.255.255:5060", 7, eMODE_0, "none"},
        {"sip:[::]", 7, eMODE_0, "none"},
    };
    for (const SCase& rst : astCASES)
    {
        CServerLocator::SetSupportedSipTransport(rst.uTransports);
        CServerLocator::SetFailoverMode(rst.eMode);
        EXPECT_EQ(rst.pszTargets, Resolve(rst.pszUri)) << rst.pszUri << ' ' << rst.uTransports << ' ' << rst.eMode;
    }
    // Checked after all rows, so a query from any one of them would show up here.
    EXPECT_EQ("", server.GetQueries());
}

TEST_F(CServerLocatorTest, AsksForPointersThenServersThenAddresses)
{
    using enum CDnsPacket::EType;
    // The pointer with 10 goes before the one with 20, which is why TCP targets precede UDP
    // targets for this name when pointers are asked for.
    server.Answer("full.test", eNAPTR,
                  {Pointer("full.test", 10, 0, "s", "SIP+D2T", "_sip._tcp.full.test"),
                   Pointer("full.test", 20, 0, "s", "SIP+D2U", "_sip._udp.full.test")});
    server.Answer(
        "_sip._tcp.full.test", eSRV,
        {Server("_sip._tcp.full.test", 10, 1, 5071, "a.test"), Server("_sip._tcp.full.test", 20, 1, 5072, "b.test")});
    server.Answer("_sip._udp.full.test", eSRV, {Server("_sip._udp.full.test", 10, 1, 5073, "b.test")});
    // This name has servers but no pointers. Its own address differs from those of its servers, so
    // the result tells which way the lookup went.
    server.Answer("servers.test", eA, {Address("servers.test", "192.0.2.9")});
    server.Answer("_sip._udp.servers.test", eSRV, {Server("_sip._udp.servers.test", 10, 1, 5074, "a.test")});
    server.Answer("_sips._tcp.servers.test", eSRV, {Server("_sips._tcp.servers.test", 10, 1, 5075, "b.test")});
    // Neither server is usable: the first has port 0, the second leads to 0.0.0.0. The expected
    // list for this name is empty.
    server.Answer(
        "_sip._udp.bad.test", eSRV,
        {Server("_sip._udp.bad.test", 10, 1, 0, "a.test"), Server("_sip._udp.bad.test", 20, 1, 5060, "null.test")});
    server.Answer("a.test", eA, {Address("a.test", "192.0.2.1")});
    server.Answer("a.test", eAAAA, {Address("a.test", "2001:db8::1")});
    server.Answer("b.test", eA, {Address("b.test", "192.0.2.2"), Address("b.test", "192.0.2.3")});
    server.Answer("null.test", eA, {Address("null.test", "0.0.0.0")});

    struct SCase
    {
        const char* pszUri;
        unsigned uQueries;
        ISipCoreConfig::EIpVersionConfig eVersion;
        const char* pszTargets;
    };
    constexpr auto eV4 = ISipCoreConfig::eIPV4_ONLY;
    // In the first row the TCP pointer leads to a.test on 5071 and b.test on 5072, whose two
    // addresses make two targets, and then the UDP pointer to b.test on 5073. With eDNS_SRV alone
    // the pointers are not used and UDP comes first. A "sips" URI finds no secure pointer at
    // full.test and ends empty. An explicit port, a transport without servers, or 0 for the
    // queries leads to the name's own address.
    constexpr SCase astCASES[] = {
        {"sip:full.test", 3, eV4,
         "TCP:192.0.2.1:5071 TCP:192.0.2.2:5072 TCP:192.0.2.3:5072 UDP:192.0.2.2:5073 UDP:192.0.2.3:5073 "},
        {"sips:full.test", 3, eV4, ""},
        {"sip:full.test;transport=udp", 3, eV4, "UDP:192.0.2.2:5073 UDP:192.0.2.3:5073 "},
        {"sip:full.test", ISipCoreConfig::eDNS_SRV, eV4,
         "UDP:192.0.2.2:5073 UDP:192.0.2.3:5073 TCP:192.0.2.1:5071 TCP:192.0.2.2:5072 TCP:192.0.2.3:5072 "},
        {"sip:servers.test", 3, eV4, "UDP:192.0.2.1:5074 TLS:192.0.2.2:5075 TLS:192.0.2.3:5075 "},
        {"sips:servers.test", 3, eV4, "TLS:192.0.2.2:5075 TLS:192.0.2.3:5075 "},
        {"sip:servers.test;transport=tcp", 3, eV4, "TCP:192.0.2.9:5060 "},
        {"sip:servers.test:5090", 3, eV4, "UDP:192.0.2.9:5090 TCP:192.0.2.9:5090 "},
        {"sip:servers.test", 0, eV4, "UDP:192.0.2.9:5060 TCP:192.0.2.9:5060 "},
        {"sip:a.test;transport=udp", 0, ISipCoreConfig::eIPV6_FIRST, "UDP:2001:db8::1:5060 UDP:192.0.2.1:5060 "},
        {"sip:a.test;transport=udp", 0, ISipCoreConfig::eIPV4_FIRST, "UDP:192.0.2.1:5060 UDP:2001:db8::1:5060 "},
        {"sip:b.test;transport=udp", 0, ISipCoreConfig::eIPV6_ONLY, ""},
        {"sip:unknown.test", 3, eV4, ""},
        {"sip:bad.test", 3, eV4, ""},
    };
    for (const SCase& rst : astCASES)
    {
        CServerLocator::SetSupportedDnsQueries(rst.uQueries);
        CServerLocator::SetSupportedIpVersion(rst.eVersion);
        // Even names without any target are answered later, with an empty list.
        EXPECT_EQ(std::string("later ") + rst.pszTargets, Resolve(rst.pszUri))
            << rst.pszUri << ' ' << rst.uQueries << ' ' << rst.eVersion;
    }
}

TEST_F(CServerLocatorTest, WhatWasLastFoundForTheOperatorsNamesServesWhileNothingIs)
{
    // With UDP alone each address gives exactly one target.
    CServerLocator::SetSupportedSipTransport(eUDP);
    // Both names go through the same steps; only peer.test is resolved as a name given by the
    // peer.
    for (const char* pszName : {"own.test", "peer.test"})
    {
        for (const char* pszAddress : {"192.0.2.1", "192.0.2.2"})
        {
            server.Answer(pszName, CDnsPacket::eA, {Address(pszName, pszAddress)});
            EXPECT_EQ("later UDP:" + std::string(pszAddress) + ":5060 ",
                      Resolve(("sip:1@" + std::string(pszName)).c_str(), pszName == std::string("peer.test")));
        }
        // From here on the name server knows the name but has no address for it.
        server.Answer(pszName, CDnsPacket::eA, CRecords());
    }
    // The user part is 2 now and was 1 before, so what was found is remembered without regard to
    // the user. The next line shows that it also serves a URI named by the peer.
    EXPECT_EQ("later UDP:192.0.2.2:5060 ", Resolve("sip:2@own.test"));
    EXPECT_EQ("later UDP:192.0.2.2:5060 ", Resolve("sip:2@own.test", true));
    // Nothing was ever found for this name with port 5070, so there is nothing to fall back on.
    EXPECT_EQ("later ", Resolve("sip:own.test:5070"));
    // Names that came from a peer are not remembered, although this one was found twice.
    EXPECT_EQ("later ", Resolve("sip:2@peer.test", true));

    // A web site has the domain's own address.
    server.Answer("_sip._udp.web.test", CDnsPacket::eSRV, {Server("_sip._udp.web.test", 10, 1, 5070, "own.test")},
                  {Address("own.test", "192.0.2.1")});
    server.Answer("web.test", CDnsPacket::eA, {Address("web.test", "192.0.2.9")});
    EXPECT_EQ("later UDP:192.0.2.1:5070 ", Resolve("sip:web.test"));
    server.AnswerMessage("_sip._udp.web.test", CDnsPacket::eSRV,
                         Message("_sip._udp.web.test", CDnsPacket::eSRV, 0x8182, {})); // SERVFAIL
    // A failed query does not say that the servers are gone: the remembered one stays first, and
    // the domain's own address only follows it.
    EXPECT_EQ("later UDP:192.0.2.1:5070 UDP:192.0.2.9:5060 ", Resolve("sip:web.test"));

    // Or the provider has given up his services.
    server.Answer("_sip._udp.web.test", CDnsPacket::eSRV, CRecords());
    // An answer without records, unlike a failure, does away with the remembered server.
    EXPECT_EQ("later UDP:192.0.2.9:5060 ", Resolve("sip:web.test"));
    server.Answer("web.test", CDnsPacket::eA, CRecords());
    // Now the address is gone too, and the one found last steps in.
    EXPECT_EQ("later UDP:192.0.2.9:5060 ", Resolve("sip:web.test"));
}

TEST_F(CServerLocatorTest, NameServersThatAnswerNoPointersTakeNotAllOfTheTime)
{
    // The lookup must give up the held pointer query and still reach the address within these 3
    // seconds.
    CSipTransaction::ms_uTimeoutTimerMs = 3000;
    server.Answer("far.test", CDnsPacket::eA, {Address("far.test", "192.0.2.1")});
    server.Hold("far.test", CDnsPacket::eNAPTR);
    EXPECT_EQ("later UDP:192.0.2.1:5060 TCP:192.0.2.1:5060 ", Resolve("sip:far.test"));
    // The fixture does not restore this static value, so the test does it.
    CSipTransaction::ms_uTimeoutTimerMs = 32000;
}

TEST_F(CServerLocatorTest, AlsoTakesSingleSteps)
{
    using enum CDnsPacket::EType;
    server.Answer("full.test", eNAPTR,
                  {Pointer("full.test", 10, 0, "s", "SIPS+D2T", "_sips._tcp.full.test"),
                   Pointer("full.test", 20, 0, "s", "SIP+D2U", "_sip._udp.full.test")});
    for (const char* pszName : {"_sip._udp.full.test", "_sips._tcp.full.test"})
    {
        server.Answer(pszName, eSRV, {Server(pszName, 10, 1, 5070, "a.test")});
    }
    server.Answer("a.test", eA, {Address("a.test", "192.0.2.1")});
    // TLS is left out, so the secure pointer and the secure servers must not appear in the log.
    CServerLocator::SetSupportedSipTransport(eUDP | eTCP);
    CServerLocator::SetSupportedIpVersion(ISipCoreConfig::eIPV4_ONLY);

    std::string log;
    const auto onServers = [&](const CList<SSrvRecord>& rlst) {
        for (const SSrvRecord& rst : rlst)
        {
            log += rst.strTarget.CStr() + (':' + std::to_string(rst.uPort)) + ' ';
        }
        // Closes each answer, so that an empty list still leaves a mark in the log.
        log += "| ";
    };
    // The parameter type of the callback selects the overload: CTargets asks for pointers, a list
    // of SSrvRecord for servers and a list of CSocketAddr for addresses.
    CServerLocator::ResolveA("full.test", [&](const CServerLocator::CTargets& rlst) {
        for (const SNaptrRecord& rst : rlst)
        {
            log += rst.strReplacement.CStr() + std::string(" ");
        }
        log += "| ";
    });
    bed.Run();
    CServerLocator::ResolveA("_sip._udp.full.test", onServers);
    CServerLocator::ResolveA("sip", "udp", "full.test", onServers);
    CServerLocator::ResolveA("sips", "tcp", "full.test", onServers); // Switched off.
    bed.Run();
    EXPECT_EQ(resSW_SIPCORE_WAIT_ASYNC_RESPONSE,
              CServerLocator::ResolveA("a.test", [&](const CList<CSocketAddr>& rlst) {
                  log += rlst.IsEmpty() ? "" : rlst[0]->GetAddress(false).CStr();
              }));
    bed.Run();
    // The bar with nothing before it is the empty answer for "sips", which has no transport.
    EXPECT_EQ("_sip._udp.full.test | a.test:5070 | a.test:5070 | | 192.0.2.1", log);
}

TEST_F(CServerLocatorTest, AsksNothingMoreWhenTheStackEnds)
{
    // The object lives on the stack, so the reference counts are fixed and never delete it.
    struct SStatistics : ISipTransactionStatistics
    {
        JxResult QueryIf(const SEComGuid&, void**) override { return resFE_FAIL; }
        unsigned AddIfRef() override { return 1; }
        unsigned ReleaseIfRef() override { return 1; }
        void EvPacketReceived(const CSipPacket&, bool) override {}
        void EvPacketSent(const CSipPacket&, bool) override {}
        void EvTransactionCreated() override {}
        void EvTransactionDestroyed() override {}
        // Stops the locator in the middle of a lookup, from inside its own call to the statistics.
        void UpdateDnsQueryStats(bool) override { CServerLocator::SetRunning(false); }
    };
    SStatistics statistics;
    CServerLocator::CTargets lststTargets;
    CServerLocator::ResolveUri(
        ParseUri("sip:some.test"), lststTargets, [](CServerLocator::CTargets) {}, &statistics);
    bed.Run();
    // 35 is the type number of NAPTR. After this first query no other may follow, neither for
    // servers nor for addresses.
    EXPECT_EQ("some.test/35 ", server.GetQueries());
    CServerLocator::SetRunning(true);
}

TEST_F(CServerLocatorTest, OrdersServersOfOnePriorityByName)
{
    const auto makeServer = [](uint16_t uPriority, const char* pszName, const char* pszAddress) {
        SSrvRecord stServer;
        stServer.uPriority = uPriority;
        stServer.uPort = 5060;
        stServer.strTarget = pszName;
        stServer.lstSocketAddr.Append(CSocketAddr(pszAddress, 5060));
        return stServer;
    };
    SNaptrRecord stRecord;
    stRecord.strService = "sip+d2u";
    // The server named "0" would come first by name alone; its priority of 2 must keep it behind
    // "a" and "b".
    stRecord.lstSrvRecord = {makeServer(1, "b", "2001:db8::b"), makeServer(1, "a", "2001:db8::a"),
                             makeServer(2, "0", "2001:db8::"), makeServer(1, "a", "192.0.2.1"),
                             makeServer(2, "0", "192.0.2.0")};
    CServerLocator::CTargets lststTargets{stRecord};
    CServerLocator::StatelessModeListModifier(lststTargets);
    // The IPv6 servers stay ahead of the IPv4 ones, even of the one with priority 1; priority and
    // then name decide only within each group. The three colons are the end of "2001:db8::" and
    // the separator before the port.
    EXPECT_EQ("UDP:2001:db8::a:5060 UDP:2001:db8::b:5060 UDP:2001:db8:::5060 UDP:192.0.2.1:5060 UDP:192.0.2.0:5060 ",
              ToText(lststTargets));
}

} // namespace

} // namespace JxTech
