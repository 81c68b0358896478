/*
 * Plays scripted exchanges against the transaction manager on a virtual clock and compares what
 * comes out as text. Two tables cover the course of client and server transactions over time. The
 * tests after them look at single matters through the STransactions fixture: headers of an ACK,
 * matching, merged requests, room, lifetime, timers and shutdown. The fixture acts as the user,
 * and Take yields what has happened since it was last asked.
 */
#include "Network/ISocket.h"
#include "SipTransaction/test/STransactions.h"

using namespace JxTech;

namespace
{

// Steps are separated by semicolons, each with its time in milliseconds: "request" sends one of
// ours, "get" receives a packet, "answer" responds as the user. The outcome lists "time:event",
// each followed by a space. "100:180 100:0 100:sent" reads: the 180 left, SendResponse returned 0,
// and the user heard that it was sent. "core" marks a packet that no transaction took.
struct SCase
{
    ESipTransport eTransport;
    const char* pszSteps;
    const char* pszOutcome;
};

// Over UDP the pause starts at 500 ms and doubles, so an INVITE goes out at 0, 500, 1500, 3500 and
// so on. For other requests it stops growing at 4000, hence 7500, 11500, 15500. Both give up at
// 32000, which is 64 times 500. Over TCP and TLS nothing is repeated, but the limit is the same.
// After a provisional response a BYE keeps its pending repeat at 1500 and then goes on in steps of
// 4000. A BYE answered at 10000 absorbs copies for another 5000.
constexpr SCase astCLIENT[] = {
    // Nobody answers.
    {eUDP, "0 request INVITE; 40000 end",
     "0:INVITE 500:INVITE 1500:INVITE 3500:INVITE 7500:INVITE 15500:INVITE 31500:INVITE 32000:failure 408 8000000a "},
    {eTCP, "0 request INVITE; 40000 end", "0:INVITE 32000:failure 408 8000000a "},
    {eUDP, "0 request BYE; 40000 end",
     "0:BYE 500:BYE 1500:BYE 3500:BYE 7500:BYE 11500:BYE 15500:BYE 19500:BYE 23500:BYE 27500:BYE 31500:BYE "
     "32000:failure 408 8000000a "},
    {eTLS, "0 request BYE; 40000 end", "0:BYE 32000:failure 408 8000000a "},
    // Once the peer is at work an INVITE is not repeated, and other requests seldom.
    {eUDP, "0 request INVITE; 600 get 180; 700 get 183; 90000 get 200; 90001 get 200",
     "0:INVITE 500:INVITE 600:provisional 180 700:provisional 183 90000:success 200 90001:core "},
    {eUDP, "0 request BYE; 600 get 100; 10000 get 200; 14999 get 200; 15000 end; 15001 get 200",
     "0:BYE 500:BYE 600:provisional 100 1500:BYE 5500:BYE 9500:BYE 10000:success 200 15001:core "},
    // Each copy of a failure is acknowledged, and told once.
    {eUDP, "0 request INVITE; 100 get 486; 200 get 486; 300 get 180; 31999 get 486; 32000 end; 32001 get 486",
     "0:INVITE 100:ACK 100:failure 486 24400 200:ACK 31999:ACK 32001:core "},
    {eTCP, "0 request INVITE; 100 get 180; 200 get 486; 300 get 486",
     "0:INVITE 100:provisional 180 200:ACK 200:failure 486 24400 300:core "},
    {eTCP, "0 request BYE; 100 get 481; 200 get 481", "0:BYE 100:failure 481 24400 200:core "},
    // What cannot be sent fails once, and the core is told when it can do something about it. A full queue is a
    // failure.
    {eUDP, "0 fail 80008406; 0 request INVITE; 40000 end", "0:INVITE 0:failure 503 80008406 "},
    {eUDP, "0 fail 80020404; 0 request BYE; 40000 end", "0:BYE 0:failure 503 80020404 "},
    {eTCP, "0 fail 40020400; 0 request BYE; 40000 end", "0:BYE 0:failure 503 8000000a "},
    {eTCP, "0 request INVITE; 10 error 80008406; 10 error 80008406; 40000 end", "0:INVITE 10:failure 503 80008406 "},
    {eTCP, "0 request BYE; 10 error 80008401; 40000 end", "0:BYE 10:failure 503 8000000a "},
    {eTCP, "0 request BYE; 10 error 80008407; 40000 end", "0:BYE 32000:failure 408 8000000a "},
    // Given up.
    {eUDP, "0 request INVITE; 10 abort; 40000 end", "0:INVITE 10:failure 408 80024400 "},
    {eUDP, "0 request INVITE; 10 detach; 40000 end", "0:INVITE "},
};
// The 100 leaves after 200 ms of silence, so an answer at 100 prevents it. A 486 over UDP is
// repeated after 500, 1000, 2000 and then each 4000 ms until the ACK comes; an ACK at 2000 ends
// the transaction at 7000, as late copies are absorbed for 5000. A BYE answered at 2000 over UDP
// lasts until 34000, while over TCP the end follows at once. A copy of the request brings the last
// response again and starts no second transaction.
constexpr SCase astSERVER[] = {
    // A silent user is covered by a 100, which answers further copies.
    {eUDP, "0 get INVITE; 100 get INVITE; 300 get INVITE; 1000 answer 180; 1100 get INVITE",
     "0:core 200:100 300:100 1000:180 1000:0 1000:sent 1100:180 "},
    {eUDP, "0 get INVITE; 100 answer 180; 1000 end", "0:core 100:180 100:0 100:sent "},
    // The core acknowledges a success; copies of the INVITE stay here.
    {eUDP, "0 get INVITE; 100 answer 200; 200 get ACK; 300 get INVITE; 40000 end",
     "0:core 100:200 100:0 100:sent 200:core 32100:over "},
    {eUDP, "0 get INVITE; 100 answer 486; 1000 get INVITE; 2000 get ACK; 2001 get ACK; 40000 end",
     "0:core 100:486 100:0 100:sent 600:486 1000:486 1600:486 7000:over "},
    {eUDP, "0 get INVITE; 0 answer 486; 40000 end",
     "0:core 0:486 0:0 0:sent 500:486 1500:486 3500:486 7500:486 11500:486 15500:486 19500:486 23500:486 27500:486 "
     "31500:486 32000:over "},
    {eTCP, "0 get INVITE; 100 answer 486; 2000 get ACK; 40000 end", "0:core 100:486 100:0 100:sent 2000:over "},
    {eUDP, "0 get INVITE; 100 answer 999; 1000 answer 180",
     "0:core 100:999 100:80000003 100:sent 1000:180 1000:0 1000:sent "},
    // Other requests are answered by their user alone.
    {eUDP,
     "0 get BYE; 300 get BYE; 1000 answer 100; 1100 get BYE; 2000 answer 200; 2100 get BYE; 33999 get BYE; 40000 end",
     "0:core 1000:100 1000:0 1000:sent 1100:100 2000:200 2000:0 2000:sent 2100:200 33999:200 34000:over "},
    {eTCP, "0 get BYE; 100 answer 200; 200 answer 200", "0:core 100:200 100:0 100:sent 100:over 200:80000001 "},
    // A failed answer is told once.
    {eUDP, "0 get INVITE; 0 fail 80000001; 100 answer 486; 700 error 80008401; 33000 end",
     "0:core 100:486 100:0 100:unsent 80000001 600:486 1600:486 3600:486 7600:486 11600:486 15600:486 19600:486 "
     "23600:486 27600:486 31600:486 "
     "32100:over "},
    {eTCP, "0 get BYE; 0 fail 40020400; 100 answer 200; 90000 abort",
     "0:core 100:200 100:0 100:unsent 40020400 90000:over "},
    {eUDP, "0 get INVITE; 10 answer 180; 20 error 80008401", "0:core 10:180 10:0 10:sent 20:unsent 80008401 "},
    // A CANCEL goes to the user of the INVITE, and then has a transaction of its own.
    {eUDP, "0 get INVITE; 10 get CANCEL; 20 detach; 30 get CANCEL; 40 answer 200; 50 get CANCEL",
     "0:core 10:cancelled 30:core 40:200 40:0 40:sent 50:200 "},
};
void Check(std::span<const SCase> cases)
{
    for (const SCase& rst : cases)
    {
        // Each case gets a bed of its own, so no transaction or clock reading carries over to the
        // next.
        STransactionBed bed;
        EXPECT_EQ(rst.pszOutcome, bed.Play(rst.pszSteps, rst.eTransport)) << rst.pszSteps;
    }
}

TEST(CSipClientTransaction, GivesARequestOneOutcome)
{
    Check(astCLIENT);
}
TEST(CSipServerTransaction, CarriesAnswersToThePeer)
{
    Check(astSERVER);
}

TEST_F(STransactions, AcknowledgesAFailureWithTheHeadersOfTheInvite)
{
    Play("0 request INVITE; 0 get 486");
    CBlob blob;
    pLastSent->Serialize(blob);
    const std::string ack(blob.View());
    // The tag is read from a second response to the same request, so MakeResponse has to give the
    // same tag each time.
    const std::string tag(
        MakeResponse(*pRequest, 486)->GetHeaderList().Get(eHDR_TO, nullptr, 1)->GetParam("tag")->CStr());
    for (const std::string& line :
         {std::string("ACK sip:bob@example.com SIP/2.0"),
          std::string("Via: SIP/2.0/UDP pc.example.com;branch=z9hG4bKa"),
          std::string("From: <sip:alice@example.com>;tag=a1"), "To: <sip:bob@example.com>;tag=" + tag,
          std::string("Call-ID: call1"), std::string("CSeq: 7 ACK"), std::string("Max-Forwards: 70")})
    {
        // A line break is put before the text so that the first line can be found like the others.
        // The breaks on both sides make sure that a whole line matches and not a part of one.
        EXPECT_NE(std::string::npos, ("\r\n" + ack).find("\r\n" + line + "\r\n")) << line << " in\n" << ack;
    }
    // The route entries must keep their order, as the ACK of a failure has to pass the same
    // proxies as the INVITE.
    EXPECT_LT(ack.find("p1.example.com"), ack.find("p2.example.com"));
}

TEST_F(STransactions, GivesThe100TheTimestampAndNoTag)
{
    // The user stays silent for 200 ms, so the last packet sent is the 100 that the transaction
    // made itself.
    Play("0 get INVITE; 200 end");
    EXPECT_EQ(CString("5"), pLastSent->GetHeaderList().Get(eHDR_TIMESTAMP, nullptr, 1)->GetValue());
    // The received request had no tag in To, and a 100 must not add one, since it sets up no
    // dialog.
    EXPECT_EQ(nullptr, pLastSent->GetHeaderList().Get(eHDR_TO, nullptr, 1)->GetParam("tag"));
}

TEST_F(STransactions, KnowsThePacketsOfAnInvite)
{
    // Each row gives an INVITE, a packet that follows it, and whether the transaction takes that
    // packet; fields left out keep their defaults. Branch and sent-by are compared without regard
    // to case, and the port counts. A CANCEL or ACK must also come from the same peer address.
    // Without the z9hG4bK prefix the branch does not identify a transaction by itself, so Call-ID,
    // URI and tags have a say as well.
    const struct
    {
        SRequest stInvite;
        SRequest stPacket;
        bool bTaken;
    } astPackets[] = {
        {{}, {}, true},
        {{}, {.branch = "Z9HG4BKA", .sentBy = "PC.Example.Com"}, true},
        {{}, {.branch = "z9hG4bKb"}, false},
        {{}, {.sentBy = "other.example.com"}, false},
        {{}, {.sentBy = "pc.example.com:5061"}, false},
        {{}, {.method = "BYE"}, false},
        {{}, {.method = "CANCEL"}, true},
        {{}, {.method = "CANCEL", .peer = "192.0.2.8"}, false},
        {{}, {.method = "ACK"}, true},
        {{}, {.method = "ACK", .peer = "192.0.2.8"}, false},
        // A branch that means nothing.
        {{.branch = "1"}, {.branch = "1"}, true},
        {{.branch = "1"}, {.method = "ACK", .branch = "1", .to = "<sip:bob@example.com>;tag=ours"}, true},
        {{.branch = "1"}, {.method = "CANCEL", .branch = "1"}, true},
        {{.branch = "1"}, {.branch = "2"}, false},
        {{.branch = ""}, {.branch = "", .callId = "CALL1"}, true},
        {{.branch = ""}, {.branch = "", .callId = "call2"}, false},
        {{.branch = ""}, {.branch = "", .uri = "sip:carol@example.com"}, false},
        {{.method = "INFO", .branch = ""},
         {.method = "INFO", .branch = "", .to = "<sip:bob@example.com>;tag=x"},
         false},
    };
    for (const auto& rst : astPackets)
    {
        const CNewSipPacketPtr pInvite = MakePacket(rst.stInvite);
        ASSERT_EQ(resS_OK, ReceiveForCore(*pInvite));
        // Refused with a 486, because the transaction then waits for the ACK. After a 200 the ACK
        // would go to the core instead.
        pMgr->SendResponse(*MakeResponse(*pInvite, 486), pTransaction);
        EXPECT_EQ(rst.bTaken ? resS_OK : resSW_SIPTRANSPORT_NOT_HANDLED, Receive(*MakePacket(rst.stPacket)))
            << rst.stPacket.method << ' ' << rst.stPacket.branch << ' ' << rst.stPacket.sentBy << ' '
            << rst.stPacket.peer;
        // Without this the next row's INVITE, often with the same branch, would be refused as a
        // duplicate.
        pMgr->DetachTransaction(pTransaction);
    }
}

TEST_F(STransactions, PassesTheAckOfASuccessOnWhenItHasTheBranchOfTheInvite)
{
    for (const char* pszBranch : {"z9hG4bKa", "1"})
    {
        const CNewSipPacketPtr pInvite = MakePacket({.branch = pszBranch});
        ReceiveForCore(*pInvite);
        pMgr->SendResponse(*MakeResponse(*pInvite, 200), pTransaction);
        const CNewSipPacketPtr pAck = MakePacket({.method = "ACK", .branch = pszBranch});
        // The ACK of a success belongs to the core, so the transaction must leave it alone even
        // though the branch matches.
        EXPECT_EQ(resSW_SIPTRANSPORT_NOT_HANDLED, Receive(*pAck));
        // By the old rules it never has another one.
        CSipTransaction::ms_bEnableServerInviteSameBranchAck = false;
        // With the flag off, an ACK under a z9hG4bK branch is taken by the INVITE transaction,
        // while one under the branch "1" still goes on to the core.
        EXPECT_EQ(*pszBranch == '1' ? resSW_SIPTRANSPORT_NOT_HANDLED : resS_OK, Receive(*pAck));
        // The flag is static, so it is put back for the next round and for the tests that follow.
        CSipTransaction::ms_bEnableServerInviteSameBranchAck = true;
        pMgr->DetachTransaction(pTransaction);
    }
}

TEST_F(STransactions, RejectsARequestThatCameByAnotherWayToo)
{
    EXPECT_EQ(resS_OK, ReceiveForCore(*MakePacket({})));
    // Same branch as the listed one: this is a plain duplicate, refused without any response, as
    // the outcome below shows no 482.
    EXPECT_EQ(resFE_DUPLICATE, pMgr->CreateTransaction(ISipTransactionMgr::eSERVER_WITH_MERGED_REQUEST_DETECTION,
                                                       *MakePacket({}), this, nullptr, &pTransaction, nullptr));
    EXPECT_EQ("0:core ", Take());

    // Another branch with everything else alike means that the request was forked on its way and
    // has met itself here.
    const CNewSipPacketPtr pMerged = MakePacket({.branch = "z9hG4bKb"});
    EXPECT_EQ(resFE_DUPLICATE, ReceiveForCore(*pMerged));
    EXPECT_EQ(nullptr, pTransaction);
    // The copy is now taken by the transaction that RejectMergedRequest left in the table, which
    // explains the second 482.
    EXPECT_EQ(resS_OK, ReceiveForCore(*pMerged));
    EXPECT_EQ("0:core 0:482 0:482 ", Take());

    // One difference each, in To tag, Call-ID, URI or method, is enough to make it a request in
    // its own right.
    const SRequest astOTHERS[] = {{.branch = "z9hG4bKc", .to = "<sip:bob@example.com>;tag=x"},
                                  {.branch = "z9hG4bKd", .callId = "call2"},
                                  {.branch = "z9hG4bKe", .uri = "sip:carol@example.com"},
                                  {.method = "OPTIONS", .branch = "z9hG4bKf"}};
    for (const SRequest& rst : astOTHERS)
    {
        EXPECT_EQ(resS_OK, ReceiveForCore(*MakePacket(rst))) << rst.branch;
    }
}

TEST_F(STransactions, OneAddressCannotTakeTheRoomOfOthers)
{
    // Branch and Call-ID follow the name, so that no request is a duplicate or a merged one and
    // only the room can stop it.
    const auto make = [](const std::string& name, const char* pszPeer = "192.0.2.7") {
        return MakePacket({.method = "OPTIONS", .branch = "z9hG4bK" + name, .peer = pszPeer, .callId = name});
    };
    unsigned uTaken = 0;
    while (ReceiveForCore(*make(std::to_string(uTaken))) == resS_OK)
    {
        // The bound makes the test fail instead of running on when no request is ever refused.
        ASSERT_LT(++uTaken, 10000u);
    }
    EXPECT_TRUE(Take().ends_with("0:503 "));
    // The room still has space for another address, so the limit that was met is that of a single
    // peer.
    EXPECT_EQ(resS_OK, ReceiveForCore(*make("other", "192.0.2.8")));
    const CNewSipPacketPtr pOfADialog = make("dialog");
    // An expected request falls back on ms_reserve after ms_room has refused it.
    pOfADialog->SetExpected();
    EXPECT_EQ(resS_OK, ReceiveForCore(*pOfADialog));
    Take();
    EXPECT_EQ("0:BYE ", Play("0 request BYE")); // Ours go out all the same.
    pMgr->DetachTransaction(pTransaction);
    // The first call took the transaction out of the set, so the second finds nothing and does not
    // follow the pointer.
    EXPECT_EQ(resFE_FAIL, pMgr->DetachTransaction(pTransaction));
}

TEST_F(STransactions, AnAnsweredRequestKeepsLittleAndIsAnsweredAlikeAgain)
{
    const auto make = [](unsigned u) {
        return MakePacket({.method = "OPTIONS", .branch = "z9hG4bK" + std::to_string(u), .callId = std::to_string(u)});
    };
    const auto lastSent = [this] {
        CBlob blob;
        pLastSent->Serialize(blob);
        return std::string(blob.View()) + pLastSent->GetPeerAddr().GetAddress(true).CStr();
    };
    bLeavesAnswered = true;
    std::string first;
    // All 8000 come from the default peer and must be accepted, which works because answered
    // transactions shrink and give back room.
    for (unsigned u = 0; u < 8000; ++u)
    {
        const CNewSipPacketPtr pOptions = make(u);
        ASSERT_EQ(resS_OK, ReceiveForCore(*pOptions));
        pMgr->SendResponse(*MakeResponse(*pOptions, 200), pTransaction);
        // Keeps the answer to request 0, to be compared after 7999 more have been answered.
        first = u == 0 ? lastSent() : first;
    }
    Take();
    // The oldest one, no longer among the 32 that may stay whole, must repeat its answer byte for
    // byte and to the same address.
    EXPECT_EQ(resS_OK, Receive(*make(0)));
    EXPECT_EQ(first, lastSent());
    Play("32000 end");
    // When the last transaction has ended, each piece of room that was taken must have been
    // returned.
    EXPECT_EQ(0u, CSipTransactionMgr::ms_room.GetUsed());
}

TEST_F(STransactions, AFewHeavyRequestsThatAreAnsweredDoNotFillTheRoom)
{
    bLeavesAnswered = true;
    // Forty is eight more than may usually stay whole. If the latest 32 were kept without regard
    // to their weight, these could use up the room.
    for (unsigned u = 0; u < 40; ++u)
    {
        const std::string name = std::to_string(u);
        const CNewSipPacketPtr pOptions = MakePacket({.method = "OPTIONS", .branch = "z9hG4bK" + name, .callId = name});
        // Adds weight to the request before it is received, so that its transaction takes far more
        // room than a plain one.
        ASSERT_TRUE(pOptions->Weigh(std::string(10000, ',')));
        pOptions->EndWaiting();
        ASSERT_EQ(resS_OK, ReceiveForCore(*pOptions)) << u;
        pMgr->SendResponse(*MakeResponse(*pOptions, 200), pTransaction);
        // Lets the posted work run in each round, ShrinkAnswered included, before the next request
        // asks for room.
        Take();
    }
}

// Counts the transactions that are still there.
struct SStatistics : ISipTransactionStatistics
{
    JxResult QueryIf(const SEComGuid&, void**) override { return resFE_FAIL; }
    // Counts references without deleting at zero, since the object lives on the stack; a test can
    // then check that all were given back.
    unsigned AddIfRef() override { return ++uReferences; }
    unsigned ReleaseIfRef() override { return --uReferences; }
    void EvPacketSent(const CSipPacket&, bool bRetransmission) override
    {
        text += bRetransmission ? "sent-again " : "sent ";
    }
    void EvPacketReceived(const CSipPacket&, bool bRetransmission) override
    {
        text += bRetransmission ? "received-again " : "received ";
    }
    // Goes up and down with the transactions, so zero means that each created one has been
    // destroyed and not merely taken off the list.
    void EvTransactionCreated() override { ++uLive; }
    void EvTransactionDestroyed() override { --uLive; }
    void UpdateDnsQueryStats(bool) override {}

    unsigned uReferences = 0;
    unsigned uLive = 0;
    std::string text;
};

TEST_F(STransactions, EndOverABrokenStreamWhenNobodyUsesThem)
{
    SStatistics statistics;
    const CNewSipPacketPtr pCancel = MakePacket({.method = "CANCEL", .eTransport = eTCP});
    pMgr->CreateTransaction(ISipTransactionMgr::eSERVER_WITHOUT_MERGED_REQUEST_DETECTION, *pCancel, nullptr,
                            &statistics, &pTransaction, nullptr);
    EXPECT_EQ(1u, statistics.uLive);
    // The send fails for good and there is no user to tell or to give the transaction up, so it
    // has to end by itself. With a user it would stay until aborted, as the BYE case in the server
    // table shows.
    resSend = resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST;
    pMgr->SendResponse(*MakeResponse(*pCancel, 200), pTransaction);
    Take();
    EXPECT_EQ(0u, statistics.uLive);
}

TEST_F(STransactions, AreDeletedWhenTheirSendsAreOver)
{
    SStatistics statistics;
    const CNewSipPacketPtr pInvite = MakePacket({});
    // Keeps back the results of the sends, so that the transaction has some outstanding when it is
    // detached.
    bHoldResults = true;
    pMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *pInvite, this, &statistics, &pTransaction, nullptr);
    // Enough for two sends, the first at 0 and the repeat at 500.
    thread.RunUntil(600);
    pMgr->DetachTransaction(pTransaction);
    thread.RunUntil(700);
    EXPECT_EQ(2u, vecHeld.size());
    // Detached but not yet deleted: two results are still to come, and they need an object to
    // arrive at.
    EXPECT_EQ(1u, statistics.uLive);
    AnswerHeld();
    Take();
    EXPECT_EQ(0u, statistics.uLive);
    EXPECT_EQ(0u, statistics.uReferences);
    // Only the repeat is counted. The first send was asked for by the user, which counts it
    // itself.
    EXPECT_EQ("sent-again ", statistics.text);
}

TEST_F(STransactions, HandACopyOfTheSuccessToTheCore)
{
    Play("0 request INVITE");
    const CNewSipPacketPtr pSuccess = MakeResponse(*pRequest, 200);
    // Both come before the transaction thread gets to work.
    EXPECT_EQ(resS_OK, pMgr->EvPacketReceived(*pSuccess, false));
    EXPECT_EQ(resS_OK, pMgr->EvPacketReceived(*pSuccess, false));
    // Both copies found the transaction in the table, as neither had been served yet. The first
    // ends it, and the second is handed back to the core, which has to acknowledge each copy of a
    // success.
    EXPECT_EQ("0:success 200 0:reinjected ", Take());
    // By now the transaction has left the table, so a further copy goes to the core directly.
    EXPECT_EQ(resSW_SIPTRANSPORT_NOT_HANDLED, Receive(*pSuccess));
}

TEST_F(STransactions, StopRepeatingAnInviteOnDemand)
{
    Play("0 request INVITE");
    EXPECT_EQ(resS_OK, pMgr->StopRetransmission(pTransaction));
    // Between 0 and 20000 no repeat shows up, yet the response is still taken: the INVITE has only
    // stopped being repeated.
    EXPECT_EQ("20000:provisional 180 ", Play("20000 get 180"));
    // There is nothing left to stop once a response has come, which is a different failure from
    // that of an unknown transaction below.
    EXPECT_EQ(resFE_INVALID_STATE, pMgr->StopRetransmission(pTransaction));
    pMgr->DetachTransaction(pTransaction);
    EXPECT_EQ(resFE_FAIL, pMgr->StopRetransmission(pTransaction));
    Play("20000 request INVITE", eTLS);
    // Over a stream nothing would have been repeated anyway, so the call succeeds with a result
    // that says so.
    EXPECT_EQ(resSW_NO_RETRANSMISSION, pMgr->StopRetransmission(pTransaction));
}

TEST_F(STransactions, HaveTimersOfTheirOwn)
{
    // With a first pause of 10 the repeats fall at 10, 30 and 70. The next would come at 150, but
    // timer B ends the wait at 100. The second value does not limit the pauses of an INVITE, as
    // the step of 40 shows.
    const ISipTransactionMgr::STransactionsTimers stTimers{
        .m_uT1Ms = 10, .m_uT2Ms = 20, .m_uT4Ms = 0, .m_uTimerDMs = 5, .m_uTimerBMs = 100};
    const CNewSipPacketPtr pInvite = MakePacket({});
    pMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *pInvite, this, nullptr, &pTransaction, &stTimers);
    thread.RunUntil(1000);
    EXPECT_EQ("0:INVITE 10:INVITE 30:INVITE 70:INVITE 100:failure 408 8000000a ", Take());
}

TEST_F(STransactions, WaitNoLessThanUsualWithinADialog)
{
    // Shortens the patience for all transactions to 4000 ms. A request with a tag in To is within
    // a dialog and must still wait the usual 32000.
    CSipTransaction::ms_uTimeoutTimerMs = 4000;
    for (const char* pszMethod : {"INVITE", "UPDATE"})
    {
        for (const auto& [pszTo, uPatienceMs] : {std::pair{"<sip:b@c>", 4000u}, {"<sip:b@c>;tag=b1", 32000u}})
        {
            // The clock runs on through the rounds, so the expected time is counted from the start
            // of each.
            const uint64_t uBeganMs = thread.GetNowMs();
            const CNewSipPacketPtr pRequest = MakePacket({.method = pszMethod, .to = pszTo, .eTransport = eTCP});
            pMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *pRequest, this, nullptr, &pTransaction, nullptr);
            // Drops the record of the request going out. Over TCP it is not repeated, so the
            // failure should be all that follows.
            Take();
            thread.RunUntil(uBeganMs + 40000);
            EXPECT_EQ(std::to_string(uBeganMs + uPatienceMs) + ":failure 408 8000000a ", Take()) << pszMethod;
        }
    }
}

TEST_F(STransactions, TellTheirUsersAtShutdown)
{
    // One transaction of each side, as they end differently: the client hears a 408, the server
    // that it is over.
    Play("0 request INVITE; 0 get BYE");
    pMgr->ShutdownA(this, nullptr);
    // Asked again before the first call has been served, to see that the second is refused and the
    // first still completes.
    pMgr->ShutdownA(this, nullptr);
    const std::string outcome = Take();
    // Searched for and not compared as a whole, since the set is unordered and either transaction
    // may be ended first.
    EXPECT_NE(std::string::npos, outcome.find("0:failure 408 80024400 ")) << outcome;
    EXPECT_NE(std::string::npos, outcome.find("0:over ")) << outcome;
    // The refusal of the second call comes first, because it is given at once while the success of
    // the first waits behind the aborts.
    EXPECT_TRUE(outcome.starts_with("result:80024400 ")) << outcome;
    EXPECT_TRUE(outcome.ends_with("result:0 ")) << outcome;
    // The manager stays closed after the shutdown and refuses new requests, those of our own
    // included.
    EXPECT_EQ(resFE_SIPTRANSACTION_TERMINATED, pMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *MakePacket({}),
                                                                       this, nullptr, &pTransaction, nullptr));
}

} // namespace
