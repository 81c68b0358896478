/*
 * Places a transaction manager between a transport and a user that are both the same object, and
 * records what reaches either side in one string. A test passes a script to Play, which moves the
 * virtual clock, makes packets with MakePacket, and feeds them or commands to the manager. The
 * manager's sends and events come back through the overrides, which append to the log with the
 * time. Play then returns the log for the test to compare and empties it.
 */
#pragma once

#include "SipTransaction/CSipTransactionMgr.h"
#include "SipTransaction/test/CVirtualThread.h"
#include "SipTransaction/test/SNoTransportMgr.h"
#include "SipTransport/SipStackGlobals.h"

#include <gtest/gtest.h>
#include <sstream>

namespace JxTech
{

// What distinguishes one test request from another.
struct SRequest
{
    // Tests name just the fields they change, as in {.method = "ACK"}; designated initialisers
    // must follow the order of declaration here.
    std::string method = "INVITE";
    // Starts with the cookie z9hG4bK that RFC 3261 asks of branches. Left empty, the whole
    // parameter is omitted from Via.
    std::string branch = "z9hG4bKa";
    std::string sentBy = "pc.example.com";
    // The address the packet seems to come from, set apart from the host that Via names in sentBy.
    std::string peer = "192.0.2.7";
    std::string to = "<sip:bob@example.com>";
    std::string callId = "call1";
    std::string uri = "sip:bob@example.com";
    ESipTransport eTransport = eUDP;
};

// Goes through the real parser, so the text must be a complete header block: the empty line at its
// end is what makes AppendRawData report that the headers are complete. With default fields, an
// ACK has the branch, sent-by, Call-ID and CSeq number of the INVITE, so it can belong to the same
// transaction.
inline CNewSipPacketPtr MakePacket(const SRequest& rst)
{
    const std::string text = rst.method + " " + rst.uri + " SIP/2.0\r\nVia: SIP/2.0/UDP " + rst.sentBy +
                             (rst.branch.empty() ? "" : ";branch=" + rst.branch) +
                             "\r\nFrom: <sip:alice@example.com>;tag=a1\r\nTo: " + rst.to +
                             "\r\nCall-ID: " + rst.callId + "\r\nCSeq: 7 " + rst.method +
                             "\r\nTimestamp: 5\r\nRoute: <sip:p1.example.com;lr>, <sip:p2.example.com;lr>\r\n\r\n";
    CNewSipPacketPtr pPacket = CNewSipPacketPtr::Make();
    const char* pc = text.data();
    EXPECT_EQ(resS_SIPPARSER_HEADERS_COMPLETE, pPacket->AppendRawData(pc, text.data() + text.size()));
    EXPECT_EQ(resS_OK, pPacket->CommitRawDataList(nullptr));
    // The peer and the transport are not part of the text, so they are set by hand.
    pPacket->SetPeerAddr(CSocketAddr(rst.peer.c_str(), 5060));
    pPacket->SetTransport(rst.eTransport);
    return pPacket;
}

// The transactions between a transport and a user that write down what happens to them, with the time.
struct STransactionBed : SNoTransportMgr, ISipTransactionUser, ISipTransportUser
{
    // The global thread pointer is set to this bed's own clock and cleared by the destructor, so
    // two beds must not live at the same time.
    STransactionBed()
    {
        InitializeCSipTransaction();
        g_pTransactionThread = thread.Get();
        pMgr = new CSipTransactionMgr;
        pMgr->Initialize(this);
    }
    virtual ~STransactionBed()
    {
        // Emptied so that the check below finds the result of the shutdown and nothing older.
        log.str("");
        // Sends whose results are held are answered first, and those the shutdown may make are
        // then answered at once.
        bHoldResults = false;
        AnswerHeld();
        pMgr->ShutdownA(this, nullptr);
        // Running to the present time serves posted messages and due timers without moving the
        // clock.
        thread.RunUntil(thread.GetNowMs());
        EXPECT_NE(std::string::npos, log.str().find("result:")) << log.str();
        pMgr->Release();
        // Whatever the release has posted runs while the manager's thread is still in the global.
        thread.RunUntil(thread.GetNowMs());
        g_pTransactionThread = nullptr;
    }

    // Starts an entry with the time, and the caller ends it with a space: an INVITE sent at 500
    // reads "500:INVITE ".
    std::ostream& Log() { return log << thread.GetNowMs() << ':'; }
    // What has happened since the last time.
    std::string Take()
    {
        // Work already posted for the present moment is done first, so that its entries are in the
        // text.
        thread.RunUntil(thread.GetNowMs());
        std::string text = log.str();
        log.str("");
        return text;
    }

    // A message comes from the network; what no transaction takes starts one, as the core does it.
    JxResult Receive(const CSipPacket& rPacket)
    {
        const JxResult res = pMgr->EvPacketReceived(rPacket, false);
        thread.RunUntil(thread.GetNowMs());
        return res;
    }
    JxResult ReceiveForCore(const CSipPacket& rPacket)
    {
        const JxResult res = Receive(rPacket);
        if (res == resS_OK)
        {
            return res;
        }
        Log() << "core ";
        // An unmatched request becomes a server transaction and replaces pTransaction. An ACK
        // takes no response, so it starts none, and like a stray response it returns what the
        // manager said.
        return rPacket.IsRequest() && rPacket.GetRequestLine()->GetMethod() != eSIP_METHOD_ACK
                   ? pMgr->CreateTransaction(ISipTransactionMgr::eSERVER_WITH_MERGED_REQUEST_DETECTION, rPacket, this,
                                             nullptr, &pTransaction, nullptr)
                   : res;
    }
    CNewSipPacketPtr MakeResponse(const CSipPacket& rRequest, uint16_t uCode)
    {
        return CNewSipPacketPtr::Make(rRequest, uCode, "", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    }

    // Runs steps like "500 answer 200; 600 get ACK" and answers what they led to.
    std::string Play(const std::string& steps, ESipTransport eTransport = eUDP)
    {
        // Each step is a time, a verb and an argument. "500 answer 200; 600 get ACK" splits at the
        // semicolon; the first step runs the timers due by 500 and then answers, the second does
        // the same for 600. Times are absolute and must not go down, across calls as well, since
        // the clock carries on. "32000 end" merely lets time pass.
        std::istringstream all(steps);
        for (std::string step; std::getline(all, step, ';');)
        {
            std::istringstream words(step);
            uint64_t uAtMs = 0;
            std::string what, argument;
            words >> uAtMs >> what >> argument;
            thread.RunUntil(uAtMs);
            if (what == "request") // Our own one.
            {
                pRequest = MakePacket({.method = argument, .eTransport = eTransport});
                EXPECT_EQ(resS_OK, pMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *pRequest, this, nullptr,
                                                           &pTransaction, nullptr));
            }
            else if (what == "get" && isdigit(argument[0])) // The response to it.
            {
                // Built from the latest pRequest, so a "request" step must come before "get 200".
                ReceiveForCore(*MakeResponse(*pRequest, static_cast<uint16_t>(std::stoi(argument))));
            }
            else if (what == "get") // The peer's request.
            {
                const CNewSipPacketPtr pReceived = MakePacket({.method = argument, .eTransport = eTransport});
                // An ACK does not replace the request, so a later "answer" is still made for the
                // INVITE.
                pRequest = argument == "ACK" ? pRequest : CSipPacketPtr(pReceived);
                ReceiveForCore(*pReceived);
            }
            else if (what == "answer")
            {
                // The result is logged after the call, so anything the call itself logs stands
                // before it.
                const JxResult res = pMgr->SendResponse(
                    *MakeResponse(*pRequest, static_cast<uint16_t>(std::stoi(argument))), pTransaction);
                Log() << std::hex << res << std::dec << ' ';
            }
            else if (what == "detach" || what == "abort")
            {
                EXPECT_EQ(resS_OK, what == "abort" ? pMgr->AbortTransaction(pTransaction)
                                                   : pMgr->DetachTransaction(pTransaction));
            }
            else if (what == "fail") // What is sent from now on.
            {
                // Read as hexadecimal, the form in which the log shows results.
                resSend = static_cast<JxResult>(std::stoul(argument, nullptr, 16));
            }
            else if (what == "error")
            {
                pMgr->EvTransportError(static_cast<JxResult>(std::stoul(argument, nullptr, 16)), CSocketAddr(),
                                       pRequest->GetPeerAddr(), eTransport);
            }
            else
            {
                EXPECT_EQ("end", what);
            }
        }
        return Take();
    }

    // The transport
    void SendA(const CSipPacket& rPacket, ISipTransportUser* pUser, void* pOpaque) override
    {
        if (rPacket.IsRequest())
        {
            Log() << rPacket.GetRequestLine()->GetMethodToken().CStr() << ' ';
        }
        else
        {
            Log() << rPacket.GetStatusLine()->GetCode() << ' ';
        }
        // Shares the packet rather than copying it, so a test can look at it after the send.
        pLastSent = CSipPacketPtr::Share(&rPacket);
        if (pUser != nullptr)
        {
            // A send without a user asks for no result and is not kept.
            vecHeld.push_back({pUser, pOpaque});
        }
        if (!bHoldResults)
        {
            AnswerHeld();
        }
    }
    void AnswerHeld()
    {
        // The list is emptied before the first call, because a result may lead to a new SendA,
        // which adds to vecHeld and may come back here. With two results held and a third send
        // made during the first call, the third goes into the fresh list and no result is given
        // twice.
        for (const auto& [pUser, pOpaque] : std::exchange(vecHeld, {}))
        {
            // resSend is read now and not at the time of the send, so a "fail" step also changes
            // results still held.
            pUser->EvCommandResult(resSend, pOpaque);
        }
    }
    void ReinjectPacketA(const CSipPacket&) override { Log() << "reinjected "; }

    // The user
    void EvProvisionalResponse(const CSipPacket& rResponse, CSipTransaction*) override
    {
        Log() << "provisional " << rResponse.GetStatusLine()->GetCode() << ' ';
    }
    void EvSuccessResponse(const CSipPacket& rResponse, CSipTransaction*) override
    {
        Log() << "success " << rResponse.GetStatusLine()->GetCode() << ' ';
    }
    void EvFailureResponse(const CSipPacket& rResponse, CSipTransaction*, JxResult res) override
    {
        // A failure either came from the peer or was made up on this side. The result code, the
        // header and the packet's own flag must all agree on which, for each failure that any test
        // sees.
        const CSipHeader* pOrigin = rResponse.GetHeaderList().Get("X-K4W-Origin");
        EXPECT_EQ(res != resS_SIPTRANSACTION_RESPONSE_RECEIVED,
                  pOrigin != nullptr && pOrigin->GetValue() == "locally generated");
        EXPECT_EQ(pOrigin != nullptr, rResponse.IsLocallyGenerated());
        Log() << "failure " << rResponse.GetStatusLine()->GetCode() << ' ' << std::hex << res << std::dec << ' ';
    }
    void EvRequestCancelled(const CSipPacket&, CSipTransaction*) override { Log() << "cancelled "; }
    void EvResponseSent(CSipTransaction*) override { Log() << "sent "; }
    void EvSendFailed(CSipTransaction*, JxResult res) override
    {
        Log() << "unsent " << std::hex << res << std::dec << ' ';
    }
    void EvTransactionTerminated(CSipTransaction*) override { Log() << "over "; }
    // The test chooses the answer by setting bLeavesAnswered beforehand.
    bool EvLeaveAnswered(CSipTransaction*) override { return bLeavesAnswered; }
    // Written without the time; the destructor looks for this word to know that the shutdown has
    // finished.
    void EvCommandResult(JxResult res, void*) override { log << "result:" << std::hex << res << std::dec << ' '; }

    CVirtualThread thread;
    CSipTransactionMgr* pMgr = nullptr;
    // The latest transaction made, by a "request" step or for an unmatched request; "answer",
    // "detach" and "abort" act on it.
    CSipTransaction* pTransaction = nullptr;
    CSipPacketPtr pRequest;
    CSipPacketPtr pLastSent;
    std::vector<std::pair<ISipTransportUser*, void*>> vecHeld;
    JxResult resSend = resS_OK;
    // While true, SendA leaves results in vecHeld until the test calls AnswerHeld, which lets
    // other steps come in between.
    bool bHoldResults = false;
    bool bLeavesAnswered = false;
    std::ostringstream log;
};

// Googletest builds a new fixture for each test, so each starts at time 0 with a new manager and
// an empty log.
struct STransactions : testing::Test, STransactionBed
{
};

} // namespace JxTech
