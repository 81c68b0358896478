/*
 * Runs the SIP transactions on a real transport, with the test's own loop serving as the
 * transaction thread. The fixture is both the observer of packets and the user of the
 * transactions: a request that nobody took becomes a server transaction and is answered, and a
 * CANCEL comes back as an event that ends the INVITE with 487. The answers that a client
 * transaction receives are collected as text, and the live server transactions as a set of
 * pointers. The tests turn the loop until these reach the expected values.
 */
#include "SipTransaction/CSipTransactionMgr.h"
#include "SipTransport/test/STransport.h"

#include <set>
#include <sys/socket.h>

using namespace JxTech;

namespace
{

// Puts the number of the call in place of the first branch in the request: with uCall 12,
// "z9hG4bK1" becomes "z9hG4bK12". INVITE and CANCEL made with the same number share a branch, and
// SIP finds the request to cancel by it.
std::string MakeRequestOfCall(unsigned uCall, const char* pszMethod, ESipTransport eTransport)
{
    std::string request = MakeRequest(pszMethod, CSipTransportTools::ConvertTransportId(eTransport));
    return request.replace(request.find("z9hG4bK1"), 8, "z9hG4bK" + std::to_string(uCall));
}

// The transactions on a real transport, with a user that does what the core does for an incoming call.
struct SSipChain : STransport, ISipTransactionUser
{
    void SetUp() override
    {
        InitializeCSipTransaction();
        g_pTransactionThread = loop.activation.Get();
        STransport::SetUp();
        pTransactions = new CSipTransactionMgr;
        pTransactions->Initialize(pMgr);
        // The transactions come first, so that the fixture sees by bHandled which packets they
        // have taken.
        pMgr->AddObserverA(pTransactions, ISipTransportMgr::eFIRST);
    }
    void TearDown() override
    {
        // Old results go, so that the next one read is that of ShutdownA.
        vecResults.clear();
        pTransactions->ShutdownA(this, nullptr);
        EXPECT_EQ(resS_OK, NextResult());
        STransport::TearDown();
        pTransactions->Release();
        // Work still posted to the loop gets its turn while g_pTransactionThread is set.
        for (unsigned u = 0; u < 10; ++u)
        {
            loop.Turn();
        }
        InitializeCSipTransaction();
        g_pTransactionThread = nullptr;
    }

    JxResult EvPacketReceived(const CSipPacket& rPacket, bool bHandled) override
    {
        // SIP has no response to an ACK, so it gets no server transaction here.
        if (bHandled || !rPacket.IsRequest() || rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_ACK)
        {
            return resSW_SIPTRANSPORT_NOT_HANDLED;
        }
        ++uRequests;
        CSipTransaction* pTransaction = nullptr;
        EXPECT_EQ(resS_OK,
                  pTransactions->CreateTransaction(ISipTransactionMgr::eSERVER_WITHOUT_MERGED_REQUEST_DETECTION,
                                                   rPacket, this, nullptr, &pTransaction, nullptr));
        setLive.insert(pTransaction);
        const bool bInvite = rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_INVITE;
        Answer(rPacket, bInvite ? 180 : 200, pTransaction);
        if (bInvite)
        {
            // Shared, because the 487 in EvRequestCancelled must be built from the INVITE and not
            // from the CANCEL.
            pInvite = CSipPacketPtr::Share(&rPacket);
        }
        return resS_OK;
    }
    void Answer(const CSipPacket& rRequest, uint16_t uCode, CSipTransaction* pTransaction)
    {
        pTransactions->SendResponse(*CNewSipPacketPtr::Make(rRequest, uCode, "", CSipPacket::eDONT_COPY_RECORD_ROUTE),
                                    pTransaction);
    }

    // The CANCEL gets a transaction of its own, without a user, so it is not in setLive. Its 200
    // goes out before the 487 of the INVITE, an order on which CallsItself relies.
    void EvRequestCancelled(const CSipPacket& rCancel, CSipTransaction* pTransaction) override
    {
        ++uCancelled;
        CSipTransaction* pOfCancel = nullptr;
        pTransactions->CreateTransaction(ISipTransactionMgr::eSERVER_WITHOUT_MERGED_REQUEST_DETECTION, rCancel, nullptr,
                                         nullptr, &pOfCancel, nullptr);
        Answer(rCancel, 200, pOfCancel);
        Answer(*pInvite, 487, pTransaction);
    }
    void EvResponseSent(CSipTransaction*) override {}
    void EvSendFailed(CSipTransaction*, JxResult) override {}
    void EvTransactionTerminated(CSipTransaction* pTransaction) override { setLive.erase(pTransaction); }
    void EvProvisionalResponse(const CSipPacket& rResponse, CSipTransaction*) override { OnResponse(rResponse); }
    void EvSuccessResponse(const CSipPacket& rResponse, CSipTransaction*) override { OnResponse(rResponse); }
    void OnResponse(const CSipPacket& rResponse)
    {
        strResponses += std::to_string(rResponse.GetStatusLine()->GetCode()) + ' ';
    }
    void EvFailureResponse(const CSipPacket& rResponse, CSipTransaction*, JxResult) override { OnResponse(rResponse); }

    CSipTransactionMgr* pTransactions = nullptr;
    std::set<CSipTransaction*> setLive;
    CSipPacketPtr pInvite;
    unsigned uRequests = 0;
    unsigned uCancelled = 0;
    std::string strResponses;
};

TEST_F(SSipChain, CallsItself)
{
    // The transactions of both sides have the same branch, and stand side by side.
    for (const ESipTransport eTransport : {eUDP, eTCP})
    {
        const CSocketAddr address = Listen(eTransport);
        strResponses.clear();
        for (const char* pszMethod : {"INVITE", "CANCEL"})
        {
            // The transport's number serves as the call's, so the UDP and TCP rounds differ in
            // branch while INVITE and CANCEL of one round agree.
            const std::string request = MakeRequestOfCall(eTransport, pszMethod, eTransport);
            const CNewSipPacketPtr pParsed = CNewSipPacketPtr::Make();
            const char* pc = request.data();
            ASSERT_EQ(resS_SIPPARSER_HEADERS_COMPLETE, pParsed->AppendRawData(pc, request.data() + request.size()));
            ASSERT_EQ(resS_OK, pParsed->CommitRawDataList(nullptr));
            const CNewSipPacketPtr pRequest = CNewSipPacketPtr::Make(*pParsed);
            pRequest->SetTransport(eTransport);
            pRequest->SetPeerAddr(address);
            ASSERT_EQ(resS_OK, pTransactions->CreateTransaction(ISipTransactionMgr::eCLIENT, *pRequest, this, nullptr,
                                                                nullptr, nullptr));
            // The text is not cleared between the two requests, so after the CANCEL it still
            // starts with the 180 of the INVITE.
            const char* pszExpected = *pszMethod == 'I' ? "180 " : "180 200 487 ";
            EXPECT_TRUE(loop.TurnUntil([&] { return strResponses == pszExpected; })) << strResponses;
        }
        // Over UDP, SIP keeps answered server transactions for a while to catch repeated requests,
        // so only TCP waits for an empty set.
        EXPECT_TRUE(loop.TurnUntil([&] { return eTransport == eUDP || setLive.empty(); }));
        setLive.clear();
    }
}

TEST_F(SSipChain, OutlivesPeersThatCancelTheirCallAndBreakTheConnection)
{
    // No ACK comes for the 487 from these peers, so the transactions have to end by timeout.
    CSipTransaction::ms_uTimeoutTimerMs = 100;
    const CSocketAddr address = Listen(eTCP);
    constexpr unsigned uCALLS = 1000;
    for (unsigned u = 1; u <= uCALLS; ++u)
    {
        CTcpSocket peer;
        Open(peer, address);
        Write(peer, MakeRequestOfCall(u, "INVITE", eTCP) + MakeRequestOfCall(u, "CANCEL", eTCP));
        // A CANCEL that matches its INVITE arrives through EvRequestCancelled and does not count
        // here, so one request is expected for each peer.
        ASSERT_TRUE(loop.TurnUntil([&] { return uRequests == u; }));
        // Closed with unread answers, the socket resets the connection: before the CANCEL is dealt with, or after.
        if (u % 2 == 0)
        {
            ASSERT_NE("", ReadUntil(peer, "180 Ringing"));
        }
    }
    EXPECT_TRUE(loop.TurnUntil([&] { return uCancelled == uCALLS; })) << uCancelled;
    EXPECT_TRUE(loop.TurnUntil([&] { return setLive.empty(); })) << setLive.size();

    // A fresh connection shows that the port still accepts and answers after all the broken ones.
    CTcpSocket peer;
    Open(peer, address);
    Write(peer, MakeRequest("OPTIONS", "TCP"));
    EXPECT_NE(std::string::npos, ReadUntil(peer, "\r\n\r\n").find("SIP/2.0 200"));
}

} // namespace
