#include "Resolver/test/CNameServer.h"
#include "SipCoreSvc/test/SLocationBed.h"

namespace JxTech
{

namespace
{

using CServices = std::initializer_list<const char*>;
const CServices g_aLOCATING_SERVICES[] = {
    {"CSipServerLocationSvc"},
    {"CSipServerLocationSvc", "CSipConnectionBlacklistSvc"},
    {"CSipTargetReuseSvc"},
    {"CSipTargetReuseSvc", "CSipConnectionBlacklistSvc"},
};

TEST(SipServerLocation, TriesEachTargetOnceUntilOneAnswers)
{
    using enum CDnsPacket::EType;
    CNameServer server;
    server.Answer("full.test", eNAPTR,
                  {Pointer("full.test", 10, 0, "s", "SIP+D2T", "_sip._tcp.full.test"),
                   Pointer("full.test", 20, 0, "s", "SIP+D2U", "_sip._udp.full.test")});
    server.Answer("_sip._tcp.full.test", eSRV, {Server("_sip._tcp.full.test", 10, 1, 5071, "a.test")});
    server.Answer("_sip._udp.full.test", eSRV, {Server("_sip._udp.full.test", 10, 1, 5073, "a.test")});
    server.Answer("a.test", eA, {Address("a.test", "192.0.2.1"), Address("a.test", "192.0.2.2")});

    for (const CServices& rServices : g_aLOCATING_SERVICES)
    {
        SLocationBed location;
        location.MakeContext("full.test", rServices);
        location.setDead = {"TCP:192.0.2.1:5071", "TCP:192.0.2.2:5071"};
        EXPECT_EQ("OPTIONS TCP:192.0.2.1:5071 OPTIONS TCP:192.0.2.2:5071 OPTIONS UDP:192.0.2.1:5073 ",
                  location.SendAndTake());
        location.bed.Respond(200);
        EXPECT_EQ("event:200 ", location.bed.Take());
    }
    for (const CServices& rServices : g_aLOCATING_SERVICES)
    {
        SLocationBed location;
        location.MakeContext("full.test", rServices);
        location.setDead = {"TCP:192.0.2.1:5071", "TCP:192.0.2.2:5071", "UDP:192.0.2.1:5073", "UDP:192.0.2.2:5073"};
        EXPECT_EQ("OPTIONS TCP:192.0.2.1:5071 OPTIONS TCP:192.0.2.2:5071 OPTIONS UDP:192.0.2.1:5073 OPTIONS "
                  "UDP:192.0.2.2:5073 event:503(local) ",
                  location.SendAndTake());
    }
}

TEST(SipServerLocation, ReportsAHostThatLeadsNowhereOnce)
{
    for (const CServices& rServices : g_aLOCATING_SERVICES)
    {
        CNameServer server;
        SLocationBed location;
        location.MakeContext("0.0.0.0", rServices);
        EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, location.Send());
        EXPECT_EQ("", location.bed.Take());
        EXPECT_EQ("", server.GetQueries());

        location.SetHost("unknown.test");
        EXPECT_EQ(resS_OK, location.Send());
        EXPECT_EQ("event:503(local) ", location.bed.Take());
    }
}

TEST(SipServerLocation, SendsARequestWhoseContextWasGivenUpDuringTheLookUp)
{
    CNameServer server;
    server.Answer("a.test", CDnsPacket::eA, {Address("a.test", "192.0.2.1")});
    for (const CServices& rServices : g_aLOCATING_SERVICES)
    {
        SLocationBed location;
        location.MakeContext("a.test", rServices);
        CEComPtr<ITestSvc> svc;
        ASSERT_EQ(resS_OK, svc.QueryFrom(location.bed.vecContexts.back().Get()));
        EXPECT_EQ(resS_OK, svc->Send(*MakePacket({.method = "OPTIONS"})));
        svc.Reset();
        location.bed.clientTransaction.Reset();
        location.bed.DropContext();
        EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 ", location.bed.Take());
    }
}

TEST(SipServerLocation, SendsALargeRequestOverAnotherTransportIfThereIsOne)
{
    for (const CServices& rServices : g_aLOCATING_SERVICES)
    {
        SLocationBed location;
        location.uPacketSize = 1500;
        location.MakeContext("192.0.2.1", rServices);
        EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 OPTIONS TCP:192.0.2.1:5060 ", location.SendAndTake());

        CServerLocator::SetSupportedSipTransport(eUDP);
        location.MakeContext("192.0.2.1", rServices);
        EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 OPTIONS UDP:192.0.2.1:5060 ", location.SendAndTake());
        EXPECT_FALSE(location.blacklist.IsBlacklisted(CSocketAddr("192.0.2.1", 5060), eUDP));
    }
}

// Takes the first packet's destination away when the others have given it one.
class CNoDestinationSvc final : public CSipSharedConnectionSvc<>
{
public:
    static constexpr SEComGuid ms_clsid{"CNoDestinationSvc"};
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    JxResult UpdatePacket(ISipRequestContext&, CSipPacket& rPacket) override
    {
        if (!std::exchange(m_bTaken, true))
        {
            rPacket.SetPeerAddr(CSocketAddr::InetBroadcastAddress());
        }
        return resS_OK;
    }

private:
    bool m_bTaken = false;
};

TEST(SipServerLocation, LooksAgainForADestinationThatWasTakenAway)
{
    const CRegisteredClasses<CNoDestinationSvc> classes;
    SLocationBed location;
    location.setDead = {"UDP:255.255.255.255:0"};
    location.MakeContext("192.0.2.1", {"CSipServerLocationSvc", "CNoDestinationSvc"});
    EXPECT_EQ("OPTIONS UDP:255.255.255.255:0 OPTIONS UDP:192.0.2.1:5060 ", location.SendAndTake());
}

TEST(SipServerLocation, TriesTheServerFirstThatKnowsTheSenderUnlessItHasFailedLately)
{
    struct SFirstServer : ISipFirstServer
    {
        std::optional<CServerLocator::STarget> FindFirst(const CSipPacket&) const override
        {
            return CServerLocator::STarget{CSocketAddr(pszFirst, 5060), eUDP};
        }
        void OnAnswered(const CSipPacket& rRequest) override { answered = SLocationBed::GetTarget(rRequest); }

        const char* pszFirst = "192.0.2.2";
        std::string answered;
    };
    CNameServer server;
    server.Answer("a.test", CDnsPacket::eA, {Address("a.test", "192.0.2.1"), Address("a.test", "192.0.2.2")});
    const auto pFirst = std::make_shared<SFirstServer>();
    SLocationBed location;
    location.MakeContext("a.test", {"CSipServerLocationSvc", "CSipConnectionBlacklistSvc"});
    CEComPtr<ISipServerLocationSvc> svc;
    svc.QueryFrom(location.bed.vecContexts.back().Get());
    svc->SetFirstServer(pFirst);
    svc.Reset();
    EXPECT_EQ("OPTIONS UDP:192.0.2.2:5060 ", location.SendAndTake());

    pFirst->pszFirst = "192.0.2.9"; // Its name has moved on.
    location.setDead = {"UDP:192.0.2.9:5060", "UDP:192.0.2.1:5060"};
    EXPECT_EQ("OPTIONS UDP:192.0.2.9:5060 OPTIONS UDP:192.0.2.1:5060 OPTIONS UDP:192.0.2.2:5060 ",
              location.SendAndTake());
    location.bed.Respond(200);
    EXPECT_EQ("UDP:192.0.2.2:5060", pFirst->answered);
    location.bed.Take();
    EXPECT_EQ("OPTIONS UDP:192.0.2.2:5060 ", location.SendAndTake());
}

TEST(SipServerLocation, SendsAFailedResponseToWhereItsViaSays)
{
    SLocationBed location;
    location.MakeContext("192.0.2.1", {"CSipServerLocationSvc"});
    location.setDead = {"UDP:192.0.2.7:5060", "UDP:192.0.2.8:5060"};
    location.bed.Receive(*MakePacket({.method = "OPTIONS", .sentBy = "192.0.2.8"}));
    EXPECT_EQ("event:OPTIONS ", location.bed.Take());
    EXPECT_EQ(resS_OK, location.bed.serverControl->SendResponse(200, nullptr, nullptr, nullptr));
    EXPECT_EQ("200 UDP:192.0.2.7:5060 200 UDP:192.0.2.8:5060 ", location.bed.Take());
}

} // namespace

} // namespace JxTech
