#include "SipProxy/CSipSessionStatefulProxySvc.h"

#include "SipCore/CSipForkedDialogGrouper.h"
#include "SipProxy/test/SProxyBed.h"
#include "SipTransaction/SipFollowUps.h"

namespace JxTech
{

namespace
{

// Forwards everything at once, as far as that is allowed. The log names the dialogs by their To tags.
struct CSipSessionStatefulProxy : testing::Test, ISipSessionStatefulProxyMgr, ISipForkedDialogGrouperMgr
{
    CSipSessionStatefulProxy()
    {
        g_pSipDefaultDialogMatcherList = &dialogs;
        MakeProxy();
    }
    ~CSipSessionStatefulProxy()
    {
        transaction.Reset();
        svc.Reset();
        while (!bed.vecContexts.empty())
        {
            bed.DropContext();
        }
        bed.Run();
        EXPECT_TRUE(dialogs.GetDialogMatchers("call1").empty());
        g_pSipDefaultDialogMatcherList = nullptr;
    }
    void MakeProxy()
    {
        EXPECT_EQ(resS_OK, svc.QueryFrom(bed.MakeProxyContext("CSipSessionStatefulProxySvc")));
        svc->SetManager(this);
        svc->SetConfig(SProxyBed::MakeConfig());
        svc->SetForkedDialogGrouperMgr(this);
    }

    void EvRequestToForward(ISipSessionStatefulProxySvc* pSvc, ISipServerEventControl* pControl, const CSipPacket&,
                            CSipPacket& rUpdated) override
    {
        EXPECT_EQ(resS_OK, pSvc->ForwardRequest(rUpdated, nullptr, pControl, transaction, 0));
        if (pControl != nullptr)
        {
            // One target at a time.
            EXPECT_EQ(resFE_INVALID_STATE, pSvc->ForwardRequest(rUpdated, nullptr, pControl, transaction, 0));
        }
    }
    void EvRequestForProxy(ISipSessionStatefulProxySvc*, ISipServerEventControl* pControl, const CSipPacket&,
                           CSipPacket&) override
    {
        EXPECT_EQ(resS_OK, pControl->SendResponse(200, nullptr, nullptr, nullptr));
    }
    void EvTooManyHops(ISipSessionStatefulProxySvc*, ISipServerEventControl* pControl, const CSipPacket&) override
    {
        EXPECT_EQ(resS_OK, pControl->SendResponse(483, nullptr, nullptr, nullptr));
    }
    void EvProvisionalResponse(ISipSessionStatefulProxySvc* pSvc, void* pTransaction, ISipClientEventControl* pControl,
                               const CSipPacket&, CSipPacket& rUpdated) override
    {
        Forward(pSvc, pTransaction, pControl, rUpdated);
    }
    void EvSuccessResponse(ISipSessionStatefulProxySvc* pSvc, void* pTransaction, ISipClientEventControl* pControl,
                           const CSipPacket&, CSipPacket& rUpdated) override
    {
        Forward(pSvc, pTransaction, pControl, rUpdated);
    }
    void EvFailureResponse(ISipSessionStatefulProxySvc* pSvc, void* pTransaction, ISipClientEventControl* pControl,
                           const CSipPacket&, CSipPacket& rUpdated) override
    {
        Forward(pSvc, pTransaction, pControl, rUpdated);
    }
    void EvDialogCreated(ISipSessionStatefulProxySvc*, ISipClientEventControl* pControl,
                         const CSipPacket& rResponse) override
    {
        bed.log << "created:" << GetTag(rResponse) << ' ';
        pControl->CallNextClientEvent();
    }
    void EvDialogTerminated(ISipSessionStatefulProxySvc*, ISipClientEventControl* pControl,
                            const CSipPacket& rResponse) override
    {
        bed.log << "ended:" << rResponse.GetStatusLine()->GetCode() << ' ';
        pControl->CallNextClientEvent();
    }
    void EvClientTransactionTimeout(ISipSessionStatefulProxySvc*, ISipClientTransaction*) override {}
    void EvNewForkedDialog(std::shared_ptr<ISipForkedDialogGrouper> pGrouper, const CSipPacket& rPacket,
                           IPrivateSipContext&) override
    {
        MakeProxy();
        EXPECT_EQ(resS_OK, pGrouper->ContextCreated(*bed.vecContexts.back().Get(), rPacket, nullptr));
    }
    void Forward(ISipSessionStatefulProxySvc* pSvc, void* pTransaction, ISipClientEventControl* pControl,
                 CSipPacket& rUpdated)
    {
        if (pTransaction != nullptr && !bKeepsResponses)
        {
            EXPECT_EQ(resS_OK, pSvc->ForwardResponse(rUpdated, pTransaction));
        }
        lastTransaction = pTransaction;
        pControl->ClearClientEvents();
    }
    static const char* GetTag(const CSipPacket& rPacket)
    {
        return rPacket.GetHeaderList().Get(eHDR_TO)->GetParam("tag")->CStr();
    }

    // What no transaction takes goes to its dialog, else to the first context.
    std::string Receive(const CSipPacket& rPacket)
    {
        JxResult res = bed.pTransactionMgr->EvPacketReceived(rPacket, false);
        bed.Run();
        if (res == resSW_SIPTRANSPORT_NOT_HANDLED)
        {
            res = dialogs.OnPacketReceived(rPacket);
            if (res == resSW_SIPCORE_NO_MATCHING_DIALOG && rPacket.IsRequest())
            {
                bed.vecContexts.front()->ReceivePacket(rPacket);
            }
        }
        return bed.Take();
    }
    std::string ReceiveInvite()
    {
        const std::string log = Receive(*SProxyBed::MakeReceived("INVITE sip:bob@192.0.2.9"));
        invite = bed.lastRequest;
        return log;
    }
    std::string Respond(uint16_t uCode, const char* pszTag = "b1", const char* pszRSeq = nullptr)
    {
        return Receive(*SProxyBed::MakeResponse(*invite, uCode, pszTag, pszRSeq));
    }
    // A request of the dialog, answered by its target.
    std::string Exchange(const char* pszMethod, uint16_t uCode)
    {
        const std::string log =
            Receive(*SProxyBed::MakeReceived(pszMethod + std::string(" sip:bob@192.0.2.9"), "", "b1"));
        return log + Receive(*SProxyBed::MakeResponse(*bed.lastRequest, uCode));
    }

    CRegisteredClasses<CSipSessionStatefulProxySvc> classes;
    SProxyBed bed;
    CSipDialogMatcherList dialogs;
    CEComPtr<ISipSessionStatefulProxySvc> svc;
    CEComPtr<ISipClientTransaction> transaction;
    CSipPacketPtr invite; // As forwarded.
    void* lastTransaction = nullptr;
    bool bKeepsResponses = false;
};

TEST_F(CSipSessionStatefulProxy, FollowsASessionFromInviteToBye)
{
    EXPECT_EQ("INVITE ", ReceiveInvite());
    EXPECT_EQ("100 ", Respond(100));
    EXPECT_EQ("created:b1 180 ", Respond(180));
    EXPECT_EQ("200 ", Respond(200));
    EXPECT_EQ("ACK ", Receive(*SProxyBed::MakeReceived("ACK sip:bob@192.0.2.9", "", "b1")));
    EXPECT_EQ("INFO 200 ", Exchange("INFO", 200));
    EXPECT_EQ("BYE ended:200 200 ", Exchange("BYE", 200));
    bed.Run(100000);
    EXPECT_TRUE(dialogs.GetDialogMatchers("call1").empty());
}

TEST_F(CSipSessionStatefulProxy, RepeatsWhatItsSenderRepeats)
{
    ReceiveInvite();
    EXPECT_EQ("created:b1 183 ", Respond(183, "b1", "1"));
    EXPECT_EQ("183 ", Respond(183, "b1", "1"));
    EXPECT_EQ("200 ", Respond(200));
    EXPECT_EQ("200 ", Respond(200));
    EXPECT_EQ(CSocketAddr("192.0.2.7", 5080), bed.vecSent.back()->GetPeerAddr());
    const CNewSipPacketPtr ack = SProxyBed::MakeReceived("ACK sip:bob@192.0.2.9", "", "b1");
    EXPECT_EQ("ACK ", Receive(*ack));
    EXPECT_EQ("ACK ", Receive(*ack));
    EXPECT_EQ(CSocketAddr("192.0.2.9", 5060), bed.vecSent.back()->GetPeerAddr());
    EXPECT_EQ("", Receive(*SProxyBed::MakeReceived("ACK sip:bob@192.0.2.9", "Max-Forwards: 0\r\n", "b2")));
    bed.Run(CSipTransaction::ms_uTimeoutTimerMs);
    bed.Take();
    EXPECT_EQ("", Respond(200));
}

TEST_F(CSipSessionStatefulProxy, EndsAnEarlyDialogWithTheFailure)
{
    ReceiveInvite();
    EXPECT_EQ("created:b1 180 ", Respond(180));
    EXPECT_EQ("ACK ended:486 486 ", Respond(486));
    EXPECT_NE(nullptr, lastTransaction);
    // It is over.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->ForwardResponse(*SProxyBed::MakeResponse(*invite, 486), lastTransaction));
    EXPECT_TRUE(dialogs.GetDialogMatchers("call1").empty());
}

TEST_F(CSipSessionStatefulProxy, SaysThatAnAnswerStillWaitsWhenItIsCleared)
{
    for (const uint16_t uCode : {200, 486})
    {
        ReceiveInvite();
        bKeepsResponses = true;
        Respond(uCode);
        // The answer has to wait for the one before.
        for (const uint16_t u : {uint16_t{180}, uCode})
        {
            EXPECT_EQ(resS_OK, svc->ForwardResponse(*SProxyBed::MakeResponse(*invite, u), lastTransaction));
        }
        EXPECT_EQ(resSW_SIPCORE_CLEAR_PENDING, bed.vecContexts.back()->Clear());
        EXPECT_EQ("180 " + std::to_string(uCode) + " ", bed.Take());
        EXPECT_EQ(resS_OK, bed.vecContexts.back()->Clear());

        bed.Run(100000);
        bed.DropContext();
        MakeProxy();
    }
}

TEST_F(CSipSessionStatefulProxy, GivesEachForkedDialogAContext)
{
    ReceiveInvite();
    EXPECT_EQ("created:b1 180 ", Respond(180, "b1"));
    EXPECT_EQ("created:b2 180 ", Respond(180, "b2"));
    EXPECT_EQ(2u, bed.vecContexts.size());
    EXPECT_EQ("200 ", Respond(200, "b2"));
    EXPECT_EQ("200 ", Respond(200, "b2"));
    EXPECT_EQ("200 ", Respond(200, "b1")); // Both have taken the call.
    EXPECT_EQ("created:b3 200 ", Respond(200, "b3"));
    EXPECT_EQ(3u, bed.vecContexts.size());
    EXPECT_EQ("INFO 200 ", Exchange("INFO", 200));
    EXPECT_EQ("BYE ended:200 200 ", Exchange("BYE", 200));
}

TEST_F(CSipSessionStatefulProxy, PassesOnACancelAndAnswersByItself)
{
    ReceiveInvite();
    Respond(180);
    const CNewSipPacketPtr cancel =
        MakeFollowUp(*SProxyBed::MakeReceived("INVITE sip:bob@192.0.2.9"), "CANCEL", nullptr, nullptr);
    cancel->SetPeerAddr(CSocketAddr("192.0.2.7", 5080));
    EXPECT_EQ("200 CANCEL ", Receive(*cancel));
    EXPECT_EQ("ACK ended:487 487 ", Respond(487));
    EXPECT_EQ("483 ", Receive(*SProxyBed::MakeReceived("OPTIONS sip:bob@192.0.2.9", "Max-Forwards: 0\r\n")));
    EXPECT_EQ("200 ", Receive(*SProxyBed::MakeReceived("MESSAGE sip:proxy.example.com")));
}

} // namespace

} // namespace JxTech
