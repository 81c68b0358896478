#include "SipCoreSvc/test/SLocationBed.h"

namespace JxTech
{

namespace
{

struct CSipTargetReuse : testing::Test
{
    CSipTargetReuse() { location.MakeContext("192.0.2.1", {"CSipTargetReuseSvc"}); }

    ISipTargetReuseSvc& GetSvc()
    {
        CEComPtr<ISipTargetReuseSvc> svc;
        EXPECT_EQ(resS_OK, svc.QueryFrom(location.bed.vecContexts.back().Get()));
        return *svc.Get(); // The bed holds the context.
    }
    std::string GetCurrent()
    {
        CNewSipPacketPtr packet = CNewSipPacketPtr::Make();
        ESipTransport eTransport = eINVALID_TRANSPORT;
        CSocketAddr address;
        if (JxFailed(GetSvc().GetCurrentTarget(eTransport, address)))
        {
            return "none";
        }
        packet->SetTransport(eTransport);
        packet->SetPeerAddr(address);
        return SLocationBed::GetTarget(*packet);
    }

    SLocationBed location;
};

TEST_F(CSipTargetReuse, StaysWithTheServerThatWorks)
{
    location.setDead = {"UDP:192.0.2.1:5060"};
    EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 OPTIONS TCP:192.0.2.1:5060 ", location.SendAndTake());
    location.setDead.clear();
    EXPECT_EQ("OPTIONS TCP:192.0.2.1:5060 ", location.SendAndTake());

    // When that fails too, the next request begins with the first one again.
    location.setDead = {"TCP:192.0.2.1:5060"};
    EXPECT_EQ("OPTIONS TCP:192.0.2.1:5060 event:503(local) ", location.SendAndTake());
    EXPECT_EQ("OPTIONS UDP:192.0.2.1:5060 ", location.SendAndTake());
}

TEST_F(CSipTargetReuse, GivesEachOfSeveralRequestsTheNextTarget)
{
    location.Send();
    location.Send();
    location.bed.Take();
    location.setDead = {"UDP:192.0.2.1:5060"}; // Their next repetitions fail.
    location.bed.Run(500);
    EXPECT_EQ(
        "OPTIONS UDP:192.0.2.1:5060 OPTIONS TCP:192.0.2.1:5060 OPTIONS UDP:192.0.2.1:5060 OPTIONS TCP:192.0.2.1:5060 ",
        location.bed.Take());
}

TEST_F(CSipTargetReuse, DoesNotRepeatAResponse)
{
    location.setDead = {"UDP:192.0.2.7:5060"};
    location.bed.Receive(*MakePacket({.method = "OPTIONS", .sentBy = "192.0.2.7"}));
    location.bed.serverControl->SendResponse(200, nullptr, nullptr, nullptr);
    EXPECT_EQ("event:OPTIONS 200 UDP:192.0.2.7:5060 ", location.bed.Take());
}

TEST_F(CSipTargetReuse, LetsTheApplicationChoose)
{
    ISipTargetReuseSvc& rSvc = GetSvc();
    ISipTargetReuseSvc::CResolvedTargets vecstTargets;
    EXPECT_EQ(resFE_FAIL, rSvc.GetResolvedTargets(vecstTargets));
    EXPECT_EQ(resFE_FAIL, rSvc.SetResolvedTargets({}));
    EXPECT_EQ(resFE_FAIL, rSvc.ResetCurrentTargetIndex());
    EXPECT_EQ("none", GetCurrent());

    location.SendAndTake();
    EXPECT_EQ(resS_OK, rSvc.GetResolvedTargets(vecstTargets));
    ASSERT_EQ(2u, vecstTargets.size());
    EXPECT_EQ(resFE_FAIL, rSvc.SetCurrentTargetIndex(2));
    EXPECT_EQ(resS_OK, rSvc.SetCurrentTargetIndex(1));
    EXPECT_EQ("TCP:192.0.2.1:5060", GetCurrent());
    EXPECT_TRUE(rSvc.IsHigherPriorityTarget(eUDP, vecstTargets[0].m_address));
    EXPECT_FALSE(rSvc.IsHigherPriorityTarget(eTCP, vecstTargets[0].m_address));
    EXPECT_FALSE(rSvc.IsHigherPriorityTarget(eTLS, vecstTargets[0].m_address));
    EXPECT_EQ("OPTIONS TCP:192.0.2.1:5060 ", location.SendAndTake());
}

TEST_F(CSipTargetReuse, TellsItsManager)
{
    struct : ISipTargetReuseMgr
    {
        void EvNextHopUriChanged(ISipTargetReuseSvc&, const CSipUri& rUri) override
        {
            log << "hop:" << rUri.GetHostPort().GetHost().CStr() << ' ';
        }
        void EvTargetsResolved(ISipTargetReuseSvc&, const CSipUri&,
                               const ISipTargetReuseSvc::CResolvedTargets& rvecstTargets,
                               const ISipTargetReuseSvc::SResolvedTarget* pstCurrent) override
        {
            log << "resolved:" << rvecstTargets.size() << (pstCurrent == nullptr ? " " : "(current) ");
        }
        void EvCurrentTargetSelected(ISipTargetReuseSvc&, ESipTransport eTransport, const CSocketAddr&) override
        {
            log << "selected:" << eTransport << ' ';
        }
        void EvCurrentTargetFailed(ISipTargetReuseSvc&, ESipTransport eTransport, const CSocketAddr&, JxResult) override
        {
            log << "failed:" << eTransport << ' ';
        }
        std::ostringstream log;
    } mgr;
    GetSvc().SetManager(&mgr);
    location.setDead = {"UDP:192.0.2.1:5060"};
    location.Send();
    EXPECT_EQ("hop:192.0.2.1 resolved:2 selected:1 failed:1 selected:2 ", mgr.log.str());
    mgr.log.str("");
    location.Send();
    EXPECT_EQ("resolved:2(current) selected:2 ", mgr.log.str());
    GetSvc().SetManager(nullptr);
}

} // namespace

} // namespace JxTech
