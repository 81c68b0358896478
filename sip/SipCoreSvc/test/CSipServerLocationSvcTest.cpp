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

// Wants this server first. 0: it does not know yet.
struct SChooser : ISipServerChooser
{
    bool Arrange(const CSipPacket&, const std::vector<CServerLocator::STarget>&,
                 std::vector<CServerLocator::STarget>& rvecstTargets) override
    {
        std::ranges::stable_partition(rvecstTargets, [this](const CServerLocator::STarget& rst) {
            return std::string(rst.m_address.GetAddress(false).CStr()) == "192.0.2." + std::to_string(nFirst);
        });
        return nFirst != 0;
    }
    void OnAnswered(const CSipPacket& rRequest) override { log += "well " + SLocationBed::GetTarget(rRequest) + ' '; }
    void OnFailed(const CSipPacket& rRequest, bool bSilent) override
    {
        log += (bSilent ? "silent " : "bad ") + SLocationBed::GetTarget(rRequest) + ' ';
    }

    int nFirst = 2;
    std::string log;
};

struct SChosenLocation : SLocationBed
{
    SChosenLocation()
    {
        CServerLocator::SetSupportedSipTransport(eUDP);
        server.Answer("a.test", CDnsPacket::eA,
                      {Address("a.test", "192.0.2.1"), Address("a.test", "192.0.2.2"), Address("a.test", "192.0.2.3")});
        MakeContext("a.test", {"CSipServerLocationSvc", "CSipConnectionBlacklistSvc"});
        svc.QueryFrom(bed.vecContexts.back().Get());
        svc->SetServerChooser(pChooser);
    }

    CNameServer server;
    std::shared_ptr<SChooser> pChooser = std::make_shared<SChooser>();
    CEComPtr<ISipServerLocationSvc> svc; // The context outlives it.
};

TEST(SipServerLocation, TheChooserDecidesWhoIsTriedAndHearsWhatHasBecomeOfIt)
{
    SChosenLocation location;
    location.setDead = {"UDP:192.0.2.2:5060"};
    EXPECT_EQ("OPTIONS UDP:192.0.2.2:5060 OPTIONS UDP:192.0.2.1:5060 ", location.SendAndTake());
    location.bed.Respond(503);
    EXPECT_EQ("OPTIONS UDP:192.0.2.3:5060 ", location.bed.Take());
    location.bed.Respond(404);
    EXPECT_EQ("silent UDP:192.0.2.2:5060 bad UDP:192.0.2.1:5060 well UDP:192.0.2.3:5060 ", location.pChooser->log);
}

TEST(SipServerLocation, WaitsAMomentOnceWhileTheChooserDoesNotKnowYet)
{
    SChosenLocation location;
    location.pChooser->nFirst = 0;
    EXPECT_EQ("", location.SendAndTake());
    location.pChooser->nFirst = 3;
    location.bed.Run(500);
    EXPECT_EQ("OPTIONS UDP:192.0.2.3:5060 ", location.bed.Take());
    location.bed.Respond(200);
    location.bed.Take();

    location.pChooser->nFirst = 0;
    EXPECT_EQ("", location.SendAndTake());
    location.bed.Run(500);
    EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 ", location.bed.Take());
}

TEST(SipServerLocation, TheRequestsOfAnAttemptGoFromServerToServer)
{
    SChosenLocation location;
    EXPECT_FALSE(location.svc->GoToNextServer());
    location.svc->BeginAttempt();
    for (const char* const pszRequest :
         {"OPTIONS UDP:192.0.2.2:5060 ", "OPTIONS UDP:192.0.2.1:5060 ", "OPTIONS UDP:192.0.2.3:5060 "})
    {
        EXPECT_EQ(pszRequest, location.SendAndTake());
        location.bed.Respond(401);
        EXPECT_EQ(pszRequest, (location.bed.Take(), location.SendAndTake())); // The credentials go to who wants them.
        location.bed.Respond(403);
        location.bed.Take();
        EXPECT_EQ(std::string(pszRequest).find(".3:") == std::string::npos, location.svc->GoToNextServer());
    }
    location.svc->BeginAttempt();
    EXPECT_EQ("OPTIONS UDP:192.0.2.2:5060 ", location.SendAndTake());
}

TEST(SipServerLocation, ADialogStaysWithTheServerThatHasAnsweredLast)
{
    SChosenLocation location;
    location.server.Answer("p1.example.com", CDnsPacket::eA,
                           {Address("p1.example.com", "192.0.2.1"), Address("p1.example.com", "192.0.2.2")});
    location.bed.MakeContext({"CSipDestinationSelectionSvc", "CSipServerLocationSvc", "CNewBranchSvc", "CTestSvc"});
    location.svc.QueryFrom(location.bed.vecContexts.back().Get());
    location.svc->SetServerChooser(location.pChooser);
    const auto send = [&] {
        location.bed.Send(MakePacket({.method = "OPTIONS", .to = "<sip:bob@example.com>;tag=1"}));
        return location.bed.Take();
    };
    EXPECT_EQ("OPTIONS UDP:192.0.2.2:5060 ", send());
    location.bed.Respond(200);
    location.bed.Take();
    location.pChooser->nFirst = 1;
    EXPECT_EQ("OPTIONS UDP:192.0.2.2:5060 ", send());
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
