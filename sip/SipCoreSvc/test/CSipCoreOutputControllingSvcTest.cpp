/*
 * Tests how a manager decides about each outgoing packet, either at once or later. The fixture is
 * itself the manager: EvPacketToSend hands the decision to onPacket, which a test may set, and
 * keeps the packets that are to wait in vecKept. PacketAsynchronouslyUpdated then brings them back
 * to the service with a result.
 */
#include "SipCoreSvc/CSipCoreOutputControllingSvc.h"

#include "SipCore/testing/SSipCoreBed.h"

namespace JxTech
{

namespace
{

struct CSipCoreOutputControlling : testing::Test, ISipCoreOutputControllingMgr
{
    CSipCoreOutputControlling()
    {
        EXPECT_EQ(resS_OK, svc.QueryFrom(bed.MakeContext({"CSipCoreOutputControllingSvc", "CTestSvc"})));
    }
    ~CSipCoreOutputControlling() { vecKept.clear(); }

    void EvPacketToSend(ISipCoreOutputControllingSvc*, void*, ISipRequestContext* pReqCtx, CSipPacket& rPacket,
                        bool& rbAsynchronous, JxResult& rres) override
    {
        if (onPacket)
        {
            onPacket(rPacket, rbAsynchronous, rres);
        }
        if (rbAsynchronous)
        {
            // The packet is shared so that it outlives this call; the context is kept as a plain
            // pointer.
            vecKept.push_back({pReqCtx, CNewSipPacketPtr::Share(&rPacket)});
        }
    }

    JxResult Send(const char* pszMethod)
    {
        // Each method gets its own branch, so that requests under way together stay separate
        // transactions.
        return bed.Send(MakePacket({.method = pszMethod, .branch = std::string("z9hG4bK") + pszMethod}));
    }

    // Declared before the bed, so the class is registered before a context needs it and until the
    // bed is gone.
    CRegisteredClasses<CSipCoreOutputControllingSvc> classes;
    SSipCoreBed bed;
    CEComPtr<ISipCoreOutputControllingSvc> svc;
    std::function<void(CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres)> onPacket;
    std::vector<std::pair<ISipRequestContext*, CNewSipPacketPtr>> vecKept;
};

TEST_F(CSipCoreOutputControlling, LetsTheManagerDecideAtOnce)
{
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->SetManager(nullptr));
    // Without a manager packets simply pass.
    EXPECT_EQ(resS_OK, Send("OPTIONS"));
    EXPECT_EQ("OPTIONS ", bed.Take());

    EXPECT_EQ(resS_OK, svc->SetManager(this));
    // With no onPacket the manager leaves the result alone, and that counts as a refusal.
    EXPECT_EQ(resFE_SIPCORE_PACKET_UPDATE_FAILED, Send("INFO"));
    EXPECT_EQ("", bed.Take());

    onPacket = [](CSipPacket& rPacket, bool&, JxResult& rres) {
        // Changes made by the manager go out with the packet.
        rPacket.SetPeerAddr(CSocketAddr("192.0.2.99", 5060));
        rres = resS_OK;
    };
    EXPECT_EQ(resS_OK, Send("MESSAGE"));
    EXPECT_EQ("MESSAGE ", bed.Take());
    EXPECT_EQ(CSocketAddr("192.0.2.99", 5060), bed.lastRequest->GetPeerAddr());
}

TEST_F(CSipCoreOutputControlling, GoesOnWithEachKeptPacketWhenItComesBack)
{
    svc->SetManager(this);
    onPacket = [](CSipPacket&, bool& rbAsynchronous, JxResult&) { rbAsynchronous = true; };
    EXPECT_EQ(resS_OK, Send("OPTIONS"));
    EXPECT_EQ(resS_OK, Send("INFO"));
    EXPECT_EQ("", bed.Take());
    ASSERT_EQ(2u, vecKept.size());

    // The refused call does not use up the kept packet, which is still accepted below.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->PacketAsynchronouslyUpdated(nullptr, vecKept[0].second.Get(), resS_OK));
    // The second packet comes back first; they need not return in order.
    EXPECT_EQ(resS_OK, svc->PacketAsynchronouslyUpdated(vecKept[1].first, vecKept[1].second.Get(), resS_OK));
    EXPECT_EQ("INFO ", bed.Take());
    // The call succeeds, while the failure it carries reaches the sender as a local 503.
    EXPECT_EQ(resS_OK, svc->PacketAsynchronouslyUpdated(vecKept[0].first, vecKept[0].second.Get(), resFE_FAIL));
    EXPECT_EQ("event:503(local) ", bed.Take());
    // A packet can be brought back only once.
    EXPECT_EQ(resFE_INVALID_STATE,
              svc->PacketAsynchronouslyUpdated(vecKept[0].first, vecKept[0].second.Get(), resS_OK));
}

} // namespace

} // namespace JxTech
