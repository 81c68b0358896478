#include "SipProxy/CSipTransactionStatefulProxySvc.h"

#include "SipProxy/test/SProxyBed.h"
#include "SipTransaction/SipFollowUps.h"

namespace JxTech
{

namespace
{

// Forwards a request to all targets, and every response at once as far as that is allowed.
struct CSipTransactionStatefulProxy : testing::Test, ISipTransactionStatefulProxyMgr
{
    CSipTransactionStatefulProxy()
    {
        EXPECT_EQ(resS_OK, svc.QueryFrom(bed.MakeProxyContext("CSipTransactionStatefulProxySvc")));
        svc->SetManager(this);
        svc->SetConfig(SProxyBed::MakeConfig());
    }
    ~CSipTransactionStatefulProxy()
    {
        held = nullptr;
        transaction.Reset();
        svc.Reset();
    }

    void EvRequestToForward(ISipTransactionStatefulProxySvc*, ISipServerEventControl*, const CSipPacket&,
                            CSipPacket& rUpdated) override
    {
        for (const char* pszTarget : vecpszTargets)
        {
            const CNewSipPacketPtr request = CNewSipPacketPtr::Make(rUpdated);
            request->GetRequestLine()->InternalGetSipUri()->GetHostPort().SetHost(pszTarget);
            EXPECT_EQ(resS_OK, svc->ForwardRequest(*request, nullptr, transaction, uTimeoutMs));
            bed.Run();
            vecForwarded.push_back(bed.lastRequest);
        }
    }
    void EvRequestForProxy(ISipTransactionStatefulProxySvc*, ISipServerEventControl* pControl, const CSipPacket&,
                           CSipPacket&) override
    {
        EXPECT_EQ(resS_OK, pControl->SendResponse(200, nullptr, nullptr, nullptr));
    }
    void EvTooManyHops(ISipTransactionStatefulProxySvc*, ISipServerEventControl* pControl, const CSipPacket&) override
    {
        EXPECT_EQ(resS_OK, pControl->SendResponse(483, nullptr, nullptr, nullptr));
    }
    void EvProvisionalResponse(ISipTransactionStatefulProxySvc*, ISipClientEventControl* pControl, const CSipPacket&,
                               CSipPacket& rUpdated) override
    {
        Forward(pControl, rUpdated);
    }
    void EvSuccessResponse(ISipTransactionStatefulProxySvc*, ISipClientEventControl* pControl, const CSipPacket&,
                           CSipPacket& rUpdated) override
    {
        Forward(pControl, rUpdated);
    }
    void EvFailureResponse(ISipTransactionStatefulProxySvc*, ISipClientEventControl* pControl, const CSipPacket&,
                           CSipPacket& rUpdated) override
    {
        Forward(pControl, rUpdated);
    }
    void EvClientTransactionTimeout(ISipTransactionStatefulProxySvc*, ISipClientTransaction* pTransaction) override
    {
        bed.log << "timeout ";
        pTransaction->CancelRequest(nullptr, nullptr);
    }
    void Forward(ISipClientEventControl* pControl, CSipPacket& rUpdated)
    {
        held = CNewSipPacketPtr::Share(&rUpdated);
        if (JxFailed(svc->ForwardResponse(rUpdated)))
        {
            bed.log << "refused ";
        }
        pControl->ClearClientEvents();
    }

    std::string Receive(const CSipPacket& rPacket)
    {
        bed.Receive(rPacket);
        return bed.Take();
    }
    std::string Respond(size_t uTarget, uint16_t uCode)
    {
        return Receive(*SProxyBed::MakeResponse(*vecForwarded[uTarget], uCode));
    }

    CRegisteredClasses<CSipTransactionStatefulProxySvc> classes;
    SProxyBed bed;
    CEComPtr<ISipTransactionStatefulProxySvc> svc;
    CEComPtr<ISipClientTransaction> transaction;
    std::vector<const char*> vecpszTargets = {"192.0.2.8", "192.0.2.9"};
    std::vector<CSipPacketPtr> vecForwarded;
    CNewSipPacketPtr held; // The last response.
    uint64_t uTimeoutMs = 0;
};

TEST_F(CSipTransactionStatefulProxy, SendsBackOneFailureWhenAllTargetsHaveAnswered)
{
    EXPECT_EQ("INVITE INVITE ", Receive(*SProxyBed::MakeReceived("INVITE sip:bob@example.com")));
    EXPECT_EQ("180 ", Respond(0, 180));
    EXPECT_EQ("ACK refused ", Respond(0, 486)); // The other one might still take the call.
    const CNewSipPacketPtr busy = held;
    EXPECT_EQ("ACK 404 ", Respond(1, 404));
    EXPECT_EQ("SIP/2.0/UDP 192.0.2.7:5080;branch=z9hG4bKINVITE ", SProxyBed::GetValues(*bed.vecSent.back(), eHDR_VIA));
    EXPECT_EQ(resFE_INVALID_STATE, svc->ForwardResponse(*busy));
}

TEST_F(CSipTransactionStatefulProxy, SendsBackEvery2xxAndCancelsTheOtherTargets)
{
    vecpszTargets.push_back("192.0.2.10");
    Receive(*SProxyBed::MakeReceived("INVITE sip:bob@example.com"));
    Respond(1, 180);
    Respond(2, 180);
    EXPECT_EQ("200 CANCEL CANCEL ", Respond(0, 200));
    EXPECT_EQ("200 ", Respond(1, 200)); // It was quicker than the CANCEL.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->ForwardResponse(*held));
    EXPECT_EQ("ACK refused ", Respond(2, 487));
    EXPECT_EQ("INFO INFO INFO ", Receive(*SProxyBed::MakeReceived("INFO sip:bob@example.com"))); // The next request.
}

TEST_F(CSipTransactionStatefulProxy, PassesACancelOnToEveryTarget)
{
    Receive(*SProxyBed::MakeReceived("INVITE sip:bob@example.com"));
    Respond(0, 180);
    Respond(1, 180);
    const CNewSipPacketPtr cancel =
        MakeFollowUp(*SProxyBed::MakeReceived("INVITE sip:bob@example.com"), "CANCEL", nullptr, nullptr);
    cancel->SetPeerAddr(CSocketAddr("192.0.2.7", 5080));
    EXPECT_EQ("200 CANCEL CANCEL ", Receive(*cancel));
    EXPECT_EQ("ACK refused ", Respond(0, 487));
    EXPECT_EQ("ACK 487 ", Respond(1, 487));
}

TEST_F(CSipTransactionStatefulProxy, TellsOfATargetThatDoesNotAnswerInTime)
{
    vecpszTargets.pop_back();
    uTimeoutMs = 5000;
    Receive(*SProxyBed::MakeReceived("INVITE sip:bob@example.com"));
    Respond(0, 180);
    bed.Run(4999);
    EXPECT_EQ("", bed.Take());
    bed.Run(1);
    EXPECT_EQ("timeout CANCEL ", bed.Take());
    EXPECT_EQ("ACK 487 ", Respond(0, 487));
    bed.Run(5000);
    EXPECT_EQ(std::string::npos, bed.Take().find("timeout"));
}

TEST_F(CSipTransactionStatefulProxy, AnswersForTargetsWhoseResponseCannotGoBack)
{
    vecpszTargets.pop_back();
    Receive(*SProxyBed::MakeReceived("INVITE sip:bob@example.com"));
    const CNewSipPacketPtr response = SProxyBed::MakeResponse(*vecForwarded[0], 200);
    response->GetHeaderList().RemoveHeader(eHDR_VIA, 1); // That of the caller.
    EXPECT_EQ("502 ", Receive(*response));
}

TEST_F(CSipTransactionStatefulProxy, LetsItsManagerAnswer)
{
    EXPECT_EQ("483 ", Receive(*SProxyBed::MakeReceived("OPTIONS sip:bob@example.com", "Max-Forwards: 0\r\n")));
    EXPECT_EQ("200 ", Receive(*SProxyBed::MakeReceived("MESSAGE sip:proxy.example.com")));
    vecpszTargets.clear();
    CNewSipPacketPtr request = SProxyBed::MakeReceived("ACK sip:bob@example.com");
    // There is nothing to forward.
    EXPECT_EQ(resFE_INVALID_STATE, svc->ForwardRequest(*request, nullptr, transaction, 0));
    Receive(*SProxyBed::MakeReceived("INFO sip:bob@example.com"));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->ForwardRequest(*request, nullptr, transaction, 0));
}

} // namespace

} // namespace JxTech
