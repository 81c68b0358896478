/*
 * Drives persistent connections through opening, loss, retry and termination on a bed with its own
 * transport and clock. Establish, Lose and Disconnect start something, Run lets time pass, and
 * Take returns and empties the log of what has happened, which is compared word for word. Peers in
 * setDead refuse, and bSlow holds an attempt open until FinishConnecting. The later tests put a
 * context with the service on top, to see which connection a packet takes and how a BYE waits for
 * one.
 */
#include "SipCoreSvc/CSipPersistentConnectionSvc.h"

#include "Resolver/test/CNameServer.h"
#include "SipCoreSvc/test/SConnectionBed.h"

#include <arpa/nameser.h>

namespace JxTech
{

namespace
{

using EMode = CSipPersistentConnectionList;

TEST(SipPersistentConnectionList, OpensALostConnectionAgainAtOnceThenByItsRetryPolicy)
{
    struct SCase
    {
        EMode::ERetryMode m_eMode;
        std::vector<uint64_t> m_vecDelaysMs;
    };
    // The exponential delays double from 60000 to 480000 ms and then start over at 30000. Counted
    // from the loss, the retries fall at 60000, 180000, 420000, 900000 and 930000 ms, and so on.
    for (const SCase& rst : {SCase{EMode::eRETRY_EXPONENTIAL, {60000, 120000, 240000, 480000, 30000, 30000, 60000}},
                             SCase{EMode::eRETRY_CONSTANT, {30000, 30000, 30000}}})
    {
        SConnectionBed bed;
        // Port 0 becomes 5061, the usual port of SIP over TLS.
        EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, rst.m_eMode));
        EXPECT_EQ("connect:192.0.2.1:5061 up ", bed.Take());
        EXPECT_EQ(1, (bed.mapListenAddresses[{"192.0.2.100", 40001}])); // Requests may come back over it.
        bed.setDead = {"192.0.2.1"};
        bed.Lose("192.0.2.1");
        EXPECT_EQ("error:80000001 connect:192.0.2.1:5061 error:8000000a ", bed.Take());
        for (const uint64_t uDelayMs : rst.m_vecDelaysMs)
        {
            // One millisecond before the delay is over nothing may happen, which pins the retry to
            // its exact time.
            bed.Run(uDelayMs - 1);
            EXPECT_EQ("", bed.Take());
            bed.Run(1);
            EXPECT_EQ("connect:192.0.2.1:5061 error:8000000a ", bed.Take()) << uDelayMs;
        }
        bed.setDead.clear();
        // No delay in the table is longer than 480000 ms, so the next retry falls within this time
        // in both cases.
        bed.Run(480000);
        EXPECT_EQ("connect:192.0.2.1:5061 up ", bed.Take());
    }
}

TEST(SipPersistentConnectionList, PausesForAPeerThatClosesEveryConnection)
{
    SConnectionBed bed;
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, EMode::eRETRY_CONSTANT));
    EXPECT_EQ("connect:192.0.2.1:5061 up ", bed.Take());
    for (unsigned uRound = 0; uRound < 3; ++uRound)
    {
        bed.Lose("192.0.2.1");
        EXPECT_EQ("error:80000001 connect:192.0.2.1:5061 up ", bed.Take());
        // The immediate retry has just been used, so this loss waits the full 30000 ms. The
        // connection opened after the wait may be replaced at once again, which lets the rounds
        // repeat.
        bed.Lose("192.0.2.1");
        EXPECT_EQ("error:80000001 ", bed.Take());
        bed.Run(30000);
        EXPECT_EQ("connect:192.0.2.1:5061 up ", bed.Take());
    }
}

TEST(SipPersistentConnectionList, IsThereAgainAtOnceForAPeerThatClosesWhatIsIdle)
{
    SConnectionBed bed;
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, EMode::eRETRY_CONSTANT));
    for (unsigned uRound = 0; uRound < 3; ++uRound)
    {
        // After 2000 ms of life a loss is answered at once in each round. In the test above the
        // second loss follows directly and has to wait.
        bed.Run(2000);
        bed.Take();
        bed.Lose("192.0.2.1");
        EXPECT_EQ("error:80000001 connect:192.0.2.1:5061 up ", bed.Take());
    }
}

TEST(SipPersistentConnectionList, LooksUpTheNameOfThePeerBeforeItReconnects)
{
    CNameServer dns;
    dns.Answer("_sips._tcp.example.com", ns_t_srv,
               {Server("_sips._tcp.example.com", 1, 0, 5071, "a.example.com"),
                Server("_sips._tcp.example.com", 2, 0, 5072, "b.example.com")});
    dns.Answer("a.example.com", ns_t_a, {Address("a.example.com", "192.0.2.2")});
    dns.Answer("b.example.com", ns_t_a, {Address("b.example.com", "192.0.2.3")});
    SConnectionBed bed;
    // The first attempt uses the address given here; the name matters for the attempts after a
    // loss.
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, EMode::eRETRY_DEFAULT, "example.com"));
    EXPECT_EQ("connect:192.0.2.1:5061(example.com) up ", bed.Take());
    bed.setDead = {"192.0.2.1", "192.0.2.2"};
    bed.Lose("192.0.2.1");
    EXPECT_EQ("error:80000001 connect:192.0.2.2:5071(example.com) connect:192.0.2.3:5072(example.com) up ", bed.Take());
}

TEST(SipPersistentConnectionList, TriesOneAddressOfAPeerWithoutFailover)
{
    CNameServer dns;
    dns.Answer("example.com", ns_t_a, {Address("example.com", "192.0.2.2"), Address("example.com", "192.0.2.3")});
    SConnectionBed bed;
    // The last value tells the two refusals apart: 500 is an invalid argument, while with 2000 the
    // call fails with another code.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.pList->SetRetryConfig(EMode::eRETRY_OUTBOUND, 1000, 3000, 500));
    EXPECT_EQ(resFE_FAIL, bed.pList->SetRetryConfig(EMode::eRETRY_OUTBOUND, 1000, 3000, 2000));
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 5061, EMode::eRETRY_CONSTANT, "example.com"));
    bed.Take();
    bed.setDead = {"192.0.2.1", "192.0.2.2"};
    bed.Lose("192.0.2.1");
    EXPECT_EQ("error:80000001 connect:192.0.2.2:5061(example.com) error:8000000a ", bed.Take());
    bed.Run(30000);
    EXPECT_EQ("connect:192.0.2.2:5061(example.com) error:8000000a ", bed.Take());
}

TEST(SipPersistentConnectionList, LeavesAConnectionClosedWhenItIsToldTo)
{
    SConnectionBed bed;
    void* pConnection = nullptr;
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.pList->Disconnect(&bed));
    bed.setDead = {"192.0.2.1"};
    // Establish succeeds although the peer is dead, because the outcome is reported later as an
    // event. With eRETRY_NEVER neither an immediate nor a later retry follows.
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 5080, EMode::eRETRY_NEVER));
    pConnection = bed.vecpConnections.back();
    EXPECT_EQ("connect:192.0.2.1:5080 error:8000000a ", bed.Take());
    bed.Run(1000000);
    EXPECT_EQ("", bed.Take());

    bed.setDead.clear();
    EXPECT_EQ(resS_OK, bed.pList->ReEstablish(pConnection));
    // The attempt has been asked for but is not up before Take, so there is nothing to disconnect
    // yet.
    EXPECT_EQ(resFE_INVALID_STATE, bed.pList->Disconnect(pConnection));
    EXPECT_EQ("connect:192.0.2.1:5080 up ", bed.Take());
    EXPECT_EQ(resFE_INVALID_STATE, bed.pList->ReEstablish(pConnection));
    EXPECT_EQ(resS_OK, bed.pList->Disconnect(pConnection));
    EXPECT_EQ(resFE_FAIL, bed.pList->Disconnect(pConnection));
    EXPECT_EQ(resFE_INVALID_STATE, bed.pList->ReEstablish(pConnection)); // It is still closing.
    // Take also lets pending events run: the closing ends here, and the same handle can then be
    // opened again.
    EXPECT_EQ("disconnect error:8002c403 ", bed.Take());
    EXPECT_EQ(resS_OK, bed.pList->ReEstablish(pConnection));
    EXPECT_EQ("connect:192.0.2.1:5080 up ", bed.Take());
}

TEST(SipPersistentConnectionList, TerminatesConnectionsInEveryState)
{
    struct SCase
    {
        const char* m_pszState;
        JxResult m_res;
        const char* m_pszLog;
    };
    // While waiting for a retry there is nothing to close, so Terminate finishes with resS_OK. In
    // the other states the transport has to answer first. An attempt that still succeeds after
    // Terminate is disconnected before the connection is reported gone.
    for (const SCase& rst :
         {SCase{"up", resSW_SIPCORE_WAIT_ASYNC_RESPONSE, "disconnect gone "}, SCase{"waiting", resS_OK, "gone "},
          SCase{"connecting, refused", resSW_SIPCORE_WAIT_ASYNC_RESPONSE, "gone "},
          SCase{"connecting, open", resSW_SIPCORE_WAIT_ASYNC_RESPONSE, "disconnect gone "}})
    {
        SConnectionBed bed;
        const std::string state = rst.m_pszState;
        bed.bSlow = state.starts_with("connecting");
        bed.setDead = {state == "waiting" ? "192.0.2.1" : ""};
        bed.Establish("192.0.2.1");
        bed.Take();
        EXPECT_EQ(rst.m_res, bed.pList->Terminate(bed.vecpConnections.back())) << state;
        // A second call fails and adds nothing to the log: a connection is gone once.
        EXPECT_TRUE(JxFailed(bed.pList->Terminate(bed.vecpConnections.back())));
        if (bed.bSlow)
        {
            EXPECT_EQ("disconnect ", bed.Take()); // Here it comes too late to change the outcome.
            bed.FinishConnecting(state == "connecting, open");
        }
        EXPECT_EQ(rst.m_pszLog, bed.Take()) << state;
        // The address where requests could come back is withdrawn together with the connection.
        EXPECT_TRUE(bed.mapListenAddresses.empty());
        bed.Run(1000000);
        EXPECT_EQ("", bed.Take());
    }
}

TEST(SipPersistentConnectionList, LetsItsManagerTerminateWhatHasJustFailed)
{
    SConnectionBed bed;
    // Terminate is called from inside the error event, before the immediate retry. It has to stop
    // that retry, so no connect may appear in the log.
    bed.onError = [&](void* pConnection) { EXPECT_EQ(resS_OK, bed.pList->Terminate(pConnection)); };
    bed.Establish("192.0.2.1");
    bed.Take();
    bed.Lose("192.0.2.1");
    EXPECT_EQ("error:80000001 gone ", bed.Take());
}

TEST(SipPersistentConnectionList, RefusesASecondConnectionBetweenTheSameAddresses)
{
    SConnectionBed bed;
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, EMode::eRETRY_DEFAULT, nullptr, 5061));
    bed.Take();
    EXPECT_EQ(resFE_DUPLICATE, bed.Establish("192.0.2.1", 0, EMode::eRETRY_DEFAULT, nullptr, 5061));
    // Another local port makes it another connection. The refused call left nothing behind, or its
    // connect would show up in the log below.
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, EMode::eRETRY_DEFAULT, nullptr, 5062));
    EXPECT_EQ("connect:192.0.2.1:5061 up ", bed.Take());

    // Another name of the same peer gets its own, from another port.
    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, EMode::eRETRY_DEFAULT, "b.example", 5061));
    EXPECT_EQ("connect:192.0.2.1:5061(b.example) up ", bed.Take());
    bed.eTransport = eINVALID_TRANSPORT;
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.Establish("192.0.2.3"));
    bed.eTransport = eTLS;
    // This pointer belongs to no local address that is known, so it is refused before anything is
    // opened.
    bed.pLocalAddress = &bed;
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.Establish("192.0.2.3"));
}

TEST(SipPersistentConnectionList, GetsOverAConnectionThatItHasLostSightOf)
{
    SConnectionBed bed;
    bed.bSlow = true;
    bed.Establish("192.0.2.1");
    bed.Take();
    // One that was opened for a message closes just now, and is taken for ours.
    bed.pObserver->EvConnectionClosed(CSocketAddr("192.0.2.100", 39999), CSocketAddr("192.0.2.1", 5061), eTLS,
                                      ISipTransportObserver::eCLOSURE_LOCAL);
    // The connection that closed had local port 39999, but its peer and transport fit the attempt
    // under way, so that attempt is given up.
    EXPECT_EQ("error:8002c401 ", bed.Take());
    bed.FinishConnecting(true);
    bed.bSlow = false;
    bed.Run(30000);
    // The connection that FinishConnecting opened is in the way of this retry. It is closed and
    // the retry counts as failed, so the next one waits twice as long, 60000 ms, and finds the way
    // free.
    EXPECT_EQ("connect:192.0.2.1:5061 disconnect error:8002c401 ", bed.Take());
    bed.Run(60000);
    EXPECT_EQ("connect:192.0.2.1:5061 up ", bed.Take());

    EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1")); // That one is known, and stays.
    EXPECT_EQ("connect:192.0.2.1:5061 error:80000006 ", bed.Take());
}

TEST(SipPersistentConnectionList, TakesAnotherRetryPolicyOnlyWhenItIsSound)
{
    SConnectionBed bed;
    // The second value may not be below the first, the values may not all be 0, and eRETRY_NEVER
    // takes none at all.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.pList->SetRetryConfig(EMode::eRETRY_EXPONENTIAL, 1000, 500, 0));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.pList->SetRetryConfig(EMode::eRETRY_CONSTANT, 0, 0, 0));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, bed.pList->SetRetryConfig(EMode::eRETRY_NEVER, 1, 1, 1));
    EXPECT_EQ(resS_OK, bed.pList->SetRetryConfig(EMode::eRETRY_CONSTANT, 500, 500, 90000));
    bed.setDead = {"192.0.2.1"};
    bed.Establish("192.0.2.1");
    bed.Take();
    // The new policy holds: 500 ms instead of the 30000 that eRETRY_CONSTANT waits otherwise.
    bed.Run(500);
    EXPECT_EQ("connect:192.0.2.1:5061 error:8000000a ", bed.Take());
}

// Packets on a connection

struct CSipPersistentConnectionSvcTest : testing::Test
{
    // The two connections differ in their local ports, 5062 and 5063, so the local port of a
    // packet tells which one it took.
    CSipPersistentConnectionSvcTest()
    {
        bed.eTransport = eTCP;
        EXPECT_EQ(resS_OK, bed.Establish("192.0.2.1", 0, EMode::eRETRY_DEFAULT, nullptr, 5062));
        EXPECT_EQ(resS_OK, bed.Establish("192.0.2.2", 0, EMode::eRETRY_DEFAULT, nullptr, 5063));
        ISipContext* const pContext =
            bed.MakeContext({"CSipPersistentConnectionSvc", "CTestConnectionSvc", "CTestSvc"});
        EXPECT_EQ(resS_OK, svc.QueryFrom(pContext));
        bed.Take();
    }
    ~CSipPersistentConnectionSvcTest() { svc.Reset(); }

    // The local port of the connection that an OPTIONS takes, 0 for none.
    uint16_t Send(const char* pszPeer)
    {
        bed.Send(MakePacket({.method = "OPTIONS",
                             .branch = "z9hG4bK" + std::to_string(bed.vecSent.size()),
                             .peer = pszPeer,
                             .eTransport = eTCP}));
        // A packet bound to a persistent connection may not open a new one. If it still may, the
        // service has found no connection for it.
        return bed.vecSent.back()->AreNewConnectionsAllowed() ? 0 : bed.vecSent.back()->GetLocalAddr().GetPort();
    }

    CRegisteredClasses<CSipPersistentConnectionSvc> classes;
    SConnectionBed bed;
    CEComPtr<ISipPersistentConnectionSvc> svc;
};

TEST_F(CSipPersistentConnectionSvcTest, SendsPacketsOverTheConnectionThatLeadsWhereTheyGo)
{
    EXPECT_EQ(5062, Send("192.0.2.1"));
    EXPECT_EQ(5063, Send("192.0.2.2"));
    EXPECT_EQ(0, Send("192.0.2.3"));
    svc->SetPersistentConnection(bed.vecpConnections[1]);
    EXPECT_EQ(5063, Send("192.0.2.1"));
    EXPECT_EQ(CSocketAddr("192.0.2.2", 5060), bed.vecSent.back()->GetPeerAddr());
    svc->SetPersistentConnection(&bed); // Gone long ago.
    EXPECT_EQ(0, Send("192.0.2.1"));
}

TEST_F(CSipPersistentConnectionSvcTest, TellsTheManagerOfTheConnectionWhatFailed)
{
    bed.onSend = [](const CSipPacket&) { return resFE_TIMEOUT; };
    Send("192.0.2.1");
    EXPECT_NE(std::string::npos, bed.Take().find("sip-error:0 "));
    // This is the connection that was used before. The number in the log turns from 0 to 1 because
    // it is now set on the context.
    svc->SetPersistentConnection(bed.vecpConnections[0]);
    Send("192.0.2.1");
    EXPECT_NE(std::string::npos, bed.Take().find("sip-error:1 "));

    // What never left says nothing about the connection.
    bed.onUpdate = [](ISipRequestContext&, CSipPacket&) { return resFE_FAIL; };
    bed.Send(MakePacket({.method = "OPTIONS", .branch = "z9hG4bKlast", .peer = "192.0.2.1", .eTransport = eTCP}));
    EXPECT_EQ(std::string::npos, bed.Take().find("sip-error"));
}

TEST_F(CSipPersistentConnectionSvcTest, SendsOnceMoreWhatWasLostWithItsConnection)
{
    bed.onSend = [](const CSipPacket&) { return resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST; };
    Send("192.0.2.1");
    // The request is tried twice and then ends with a local 503. No third try comes within 60000
    // ms.
    bed.Run(60000);
    EXPECT_EQ("OPTIONS failed:80008406 OPTIONS failed:80008406 event:503(local) ", bed.Take());
}

TEST_F(CSipPersistentConnectionSvcTest, TheEndOfACallWaitsForItsConnection)
{
    bed.setDead = {"192.0.2.1"};
    bed.Lose("192.0.2.1");
    bed.Run(20000);
    bed.Take();
    bed.Send(MakePacket({.method = "BYE", .branch = "z9hG4bKbye", .peer = "192.0.2.1", .eTransport = eTCP}));
    // The peer refuses during all of this time, and the BYE is neither sent nor given up. It
    // leaves as soon as the connection is up.
    bed.Run(1000000);
    EXPECT_EQ(std::string::npos, bed.Take().find("BYE"));
    bed.setDead.clear();
    bed.Run(480000);
    EXPECT_NE(std::string::npos, bed.Take().find("up BYE "));
}

TEST_F(CSipPersistentConnectionSvcTest, TheEndOfACallWaitsForNoOtherServerOfTheSameName)
{
    for (const char* const pszPeer : {"192.0.2.3", "192.0.2.4"})
    {
        EXPECT_EQ(resS_OK, bed.Establish(pszPeer, 0, EMode::eRETRY_DEFAULT, "far.example", 5064));
    }
    bed.setDead = {"192.0.2.3"};
    bed.Lose("192.0.2.3");
    bed.Run();
    bed.Take();
    svc->SetPersistentConnection(bed.vecpConnections.back());
    const CNewSipPacketPtr bye =
        MakePacket({.method = "BYE", .branch = "z9hG4bKbye", .peer = "192.0.2.4", .eTransport = eTCP});
    bye->GetNextHopUri().GetHostPort().SetHost("far.example");
    bed.Send(bye);
    EXPECT_EQ("BYE ", bed.Take());
}

TEST_F(CSipPersistentConnectionSvcTest, TheEndOfACallOutlastsASilentServerAndTheEndOfItsConnection)
{
    // The flag lives in the lambda and changes with its first call: the first try times out, and
    // later ones fail with their connection.
    bed.onSend = [bSilent = true](const CSipPacket&) mutable {
        return std::exchange(bSilent, false) ? resFE_TIMEOUT : resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST;
    };
    bed.Send(MakePacket({.method = "BYE", .branch = "z9hG4bKbye", .peer = "192.0.2.1", .eTransport = eTCP}));
    bed.Run(500);
    bed.Take();
    bed.pList->Disconnect(bed.vecpConnections[0]);
    bed.Run(20000);
    // A connection closed on request makes the BYE wait too, until ReEstablish brings it back.
    EXPECT_EQ(std::string::npos, bed.Take().find("BYE"));
    bed.pList->ReEstablish(bed.vecpConnections[0]);
    bed.Run(500);
    EXPECT_NE(std::string::npos, bed.Take().find("up BYE "));
}

TEST_F(CSipPersistentConnectionSvcTest, WritesTheConnectionIntoVia)
{
    const CNewSipPacketPtr packet = MakePacket({.peer = "192.0.2.1", .eTransport = eTCP});
    EXPECT_EQ(resS_OK, bed.pList->UpdateVia(*packet, true));
    const CSipHeader& rVia = *packet->GetHeaderList().Get(eHDR_VIA);
    EXPECT_TRUE(CHostPort("192.0.2.100", 5062) == rVia.GetSentBy());
    EXPECT_EQ("TCP", rVia.GetThirdValue().View());
    packet->SetLocalAddr(CSocketAddr("192.0.2.100", 5063));
    EXPECT_EQ(resFE_FAIL, bed.pList->UpdateVia(*packet, true));
}

} // namespace

} // namespace JxTech
