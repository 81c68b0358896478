#include "SipTransport/test/STransport.h"

#include <atomic>
#include <sys/socket.h>
#include <thread>

using namespace JxTech;

TEST_F(STransport, ExchangesMessagesOverUdpAndTcp)
{
    for (const ESipTransport eTransport : {eUDP, eTCP})
    {
        const CSocketAddr address = Listen(eTransport);
        std::unique_ptr<CIoSocket, void (*)(CIoSocket*)> pPeer(
            eTransport == eUDP ? static_cast<CIoSocket*>(new CUdpSocket) : new CTcpSocket,
            [](CIoSocket* p) { p->Release(); });
        Open(*pPeer, address);
        Write(*pPeer, MakeRequest("OPTIONS", CSipTransportTools::ConvertTransportId(eTransport)));
        ASSERT_TRUE(WaitForPackets(1));

        const CNewSipPacketPtr pResponse =
            CNewSipPacketPtr::Make(*vecPackets[0], 200, "OK", CSipPacket::eDONT_COPY_RECORD_ROUTE);
        pMgr->SendA(*pResponse, this, nullptr);
        EXPECT_EQ(resS_OK, NextResult());
        EXPECT_TRUE(ReadUntil(*pPeer, "\r\n\r\n").starts_with("SIP/2.0 200 OK\r\n"));
        EXPECT_TRUE(vecResults.empty());
        vecPackets.clear();
    }
}

TEST_F(STransport, ClosesAStreamThatItCannotFollow)
{
    const CSocketAddr address = Listen(eTCP);
    const std::string start = "OPTIONS sip:bob@example.com SIP/2.0\r\n";
    const std::string longHeader = "Subject: " + std::string(30000, 'x') + "\r\n";
    const std::string astrSTREAMS[] = {
        "(no SIP)",
        "\r\n\r" + start,
        start + "Call-ID: 1\r\n\r\n",
        start + "Content-Length: many\r\n\r\n",
        start + "Content-Length: 0\r\nContent-Length: 5\r\n\r\n",
        start + "Subject: bare line feed\nVia: hidden\r\n\r\n",
        start + longHeader + longHeader + longHeader,
    };
    for (const std::string& rStream : astrSTREAMS)
    {
        strEvents.clear();
        CTcpSocket peer;
        Open(peer, address);
        Write(peer, rStream);
        EXPECT_TRUE(loop.TurnUntil([&] { return strEvents == "established closed "; }))
            << rStream.substr(0, 100) << strEvents;
    }
    EXPECT_TRUE(vecPackets.empty());
}

TEST_F(STransport, ReusesTheConnectionToAPeer)
{
    CTcpServerSocket server;
    CSocketAddr address;
    Listen(server, 5, address);
    const CNewSipPacketPtr pPacket = MakePacket(eTCP, address);
    pMgr->SendA(*pPacket, this, nullptr);
    pMgr->SendA(*pPacket, this, nullptr);
    EXPECT_EQ(resS_OK, NextResult());
    EXPECT_EQ(resS_OK, NextResult());
    EXPECT_EQ("established ", strEvents);

    // An open connection is kept on demand, but only once.
    for (const JxResult resExpected : {resS_OK, resFE_UNEXPECTED})
    {
        pMgr->ConnectA(CSocketAddr(), address, eTCP, "", this, nullptr, 0);
        EXPECT_EQ(resExpected, NextResult());
    }
}

TEST_F(STransport, GivesEachEntityAConnectionOfItsOwn)
{
    const CSocketAddr address = Listen(eTCP);
    for (const unsigned uEntity : {7, 8, 7})
    {
        const CNewSipPacketPtr pPacket = MakePacket(eTCP, address);
        pPacket->SetOpener(uEntity);
        pMgr->SendA(*pPacket, this, nullptr);
        EXPECT_EQ(resS_OK, NextResult());
    }
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents == "established established established established "; }))
        << strEvents; // Each connection has two ends here.
}

TEST_F(STransport, TellsOneOutcomeOfEverySend)
{
    const CSocketAddr nobody("127.0.0.1", 1);
    CNewSipPacketPtr pPacket = MakePacket(eTCP, nobody);
    pMgr->SendA(*pPacket, this, nullptr);
    EXPECT_EQ(resFE_FAIL, NextResult());
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_CONNREFUSED, resError);

    pPacket->SetMaxSize(10);
    pMgr->SendA(*pPacket, this, nullptr);
    EXPECT_EQ(resFE_SIPTRANSPORT_PACKET_TOO_LARGE, NextResult());

    pPacket = MakePacket(eUDP, nobody);
    pPacket->AllowNewConnections(false);
    pMgr->SendA(*pPacket, this, nullptr);
    EXPECT_EQ(resFE_TIMEOUT, NextResult());

    pPacket->SetPeerAddr(CSocketAddr("127.0.0.1", 0));
    pMgr->SendA(*pPacket, this, nullptr);
    EXPECT_EQ(resFE_INVALID_ARGUMENT, NextResult());
    loop.Turn(1);
    EXPECT_TRUE(vecResults.empty());
}

TEST_F(STransport, SendsNothingThatHasWaitedTooLongForItsConnection)
{
    const CSocketAddr address = Listen(eTCP);
    const CNewSipPacketPtr pLate = MakePacket(eTCP, address);
    pLate->SetSendUntilMs(0);
    pMgr->SendA(*pLate, this, nullptr);
    pMgr->SendA(*MakePacket(eTCP, address), this, nullptr);
    EXPECT_EQ(resFE_TIMEOUT, NextResult());
    EXPECT_EQ(resS_OK, NextResult());
}

static CNewSipPacketPtr MakeLargeResponse(const CSipPacket& rRequest)
{
    auto pBody = std::make_unique<CSipMessageBody>();
    const std::string body(30000, 'x');
    pBody->AddBody(CBlob(body.data(), static_cast<unsigned>(body.size())),
                   CSipMessageBody::MakeContentType("text", "plain"));
    return CNewSipPacketPtr::Make(rRequest, 200, "OK", CSipPacket::eDONT_COPY_RECORD_ROUTE, nullptr, std::move(pBody));
}

TEST_F(STransport, HoldsWhatAPeerDoesNotReadUpToALimit)
{
    const CSocketAddr address = Listen(eTCP);
    CTcpSocket peer;
    Open(peer, address);
    Write(peer, MakeRequest("OPTIONS", "TCP"));
    ASSERT_TRUE(WaitForPackets(1));
    const CNewSipPacketPtr pResponse = MakeLargeResponse(*vecPackets[0]);

    unsigned uSent = 0;
    do
    {
        pMgr->SendA(*pResponse, this, nullptr);
        ++uSent;
        loop.Turn();
        loop.Turn();
    }
    while (std::ranges::count(vecResults, resSW_SIPTRANSPORT_BUFFER_FULL) == 0 && uSent < 10000);
    ASSERT_FALSE(JxIsSent(vecResults.back()));

    // What was taken arrives whole.
    std::string last;
    size_t uRead = 0;
    CBlob blob;
    pResponse->Serialize(blob);
    const size_t uExpected = size_t{blob.GetSize()} * (uSent - 1);
    EXPECT_TRUE(loop.TurnUntil([&] {
        uint8_t auBytes[65536];
        unsigned uReceived = 0;
        while (JxSucceeded(peer.Recv(auBytes, sizeof auBytes, &uReceived)) && uReceived != 0)
        {
            uRead += uReceived;
        }
        return uRead == uExpected && vecResults.size() == uSent;
    })) << uRead
        << " of " << uExpected;
    EXPECT_EQ(uSent - 1, static_cast<unsigned>(std::ranges::count(vecResults, resS_OK)));
}

TEST_F(STransport, GivesUpAConnectionWhosePeerTakesNothing)
{
    CSipClientSocket::ms_uMaxSilenceMs = 100;
    const CSocketAddr address = Listen(eTCP);
    CTcpSocket peer;
    Open(peer, address);
    Write(peer, MakeRequest("OPTIONS", "TCP"));
    ASSERT_TRUE(WaitForPackets(1));
    CSipClientSocket::ms_uMaxSilenceMs = CSipClientSocket::uDEFAULT_MAX_SILENCE_MS;

    const CNewSipPacketPtr pResponse = MakeLargeResponse(*vecPackets[0]);
    EXPECT_TRUE(loop.TurnUntil([&] {
        pMgr->SendA(*pResponse, nullptr, nullptr);
        return strEvents == "established error closed ";
    })) << strEvents;
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST, resError);
}

TEST_F(STransport, GivesUpAPeerThatDoesNotLetItConnect)
{
    CTcpServerSocket server;
    CSocketAddr address;
    Listen(server, 0, address);
    CTcpSocket first;
    Open(first, address); // Nobody accepts it, and there is no room for another one.

    CSipClientSocket::ms_uMaxSilenceMs = 100;
    pMgr->SendA(*MakePacket(eTCP, address), this, nullptr);
    EXPECT_EQ(resFE_FAIL, NextResult());
    CSipClientSocket::ms_uMaxSilenceMs = CSipClientSocket::uDEFAULT_MAX_SILENCE_MS;
}

TEST_F(STransport, ClosesIdleAndSurplusConnections)
{
    ASSERT_EQ(resFE_SIPTRANSPORT_MISSING_PARAMETERS, CSipConnectionSvc::SetConnectionParameters(5, 4, 30));
    ASSERT_EQ(resFE_SIPTRANSPORT_MISSING_PARAMETERS, CSipConnectionSvc::SetConnectionParameters(1, 1, 0));
    ASSERT_EQ(resS_OK, CSipConnectionSvc::SetConnectionParameters(1, 2, 1));
    const CSocketAddr address = Listen(eTCP);
    std::vector<std::unique_ptr<CTcpSocket>> vecPeers;
    const auto connect = [&] {
        vecPeers.push_back(std::make_unique<CTcpSocket>());
        Open(*vecPeers.back(), address);
        Write(*vecPeers.back(), MakeRequest("OPTIONS", "TCP"));
        ASSERT_TRUE(WaitForPackets(vecPeers.size()));
    };
    connect();
    connect();
    EXPECT_EQ("established established ", strEvents);
    connect();
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents == "established established established closed "; }))
        << strEvents;
    // The next one goes for being idle; the last stays.
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents == "established established established closed closed "; }))
        << strEvents;
    Write(*vecPeers.back(), MakeRequest("OPTIONS", "TCP"));
    EXPECT_TRUE(WaitForPackets(4));
    InitializeCSipConnectionSvc();
}

TEST_F(STransport, WhoOpensManyConnectionsOnlyLosesHisOwn)
{
    ASSERT_EQ(resS_OK, CSipConnectionSvc::SetConnectionParameters(1, 2, 30));
    const CSocketAddr address = Listen(eTCP);
    const CSocketAddr other("127.0.0.2", 0);
    CTcpSocket peer;
    ASSERT_EQ(resS_OK, peer.Create(CSocketAddr::eINET));
    ASSERT_EQ(resS_OK, peer.Bind(&other, nullptr));
    ASSERT_EQ(resS_OK, peer.Connect(&address));
    CTcpSocket aStrangers[3];
    for (CTcpSocket& rStranger : aStrangers)
    {
        strEvents.clear();
        Open(rStranger, address);
        ASSERT_TRUE(loop.TurnUntil([&] { return strEvents.find("established") != strEvents.npos; }));
    }
    Write(peer, MakeRequest("OPTIONS", "TCP"));
    EXPECT_TRUE(WaitForPackets(1));
    InitializeCSipConnectionSvc();
}

TEST_F(STransport, ResetsNewcomersWhenThereIsNoRoom)
{
    ASSERT_EQ(resS_OK, CSipConnectionSvc::SetConnectionParameters(1, 1, 30));
    const CSocketAddr address = Listen(eTCP);
    // Both ends of each connection count.
    for (const unsigned uConnectionId : {1, 2})
    {
        pMgr->ConnectA(CSocketAddr(), address, eTCP, "", this, nullptr, uConnectionId);
        EXPECT_EQ(resS_SIPTRANSPORT_CONNECTION_PENDING, NextResult());
        EXPECT_TRUE(loop.TurnUntil([&] { return strEvents.size() >= (uConnectionId == 1 ? 24 : 36); }));
    }
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents.ends_with("closed "); })) << strEvents;
    EXPECT_TRUE(strEvents.starts_with("established established established error ")) << strEvents;
    InitializeCSipConnectionSvc();
}

TEST_F(STransport, TakesBackAPeerThatResetsAndReturnsFromTheSamePort)
{
    const CSocketAddr address = Listen(eTCP);
    CSocketAddr port;
    for (unsigned u = 0; u < 3; ++u)
    {
        CTcpSocket peer;
        ASSERT_EQ(resS_OK, peer.Create(CSocketAddr::eINET));
        ASSERT_EQ(resS_OK, peer.Bind(u == 0 ? &g_LOOPBACK : &port, u == 0 ? &port : nullptr));
        ASSERT_EQ(resS_OK, peer.Connect(&address));
        ASSERT_EQ(resS_OK, peer.SetBlocking(false));
        Write(peer, MakeRequest("OPTIONS", "TCP"));
        ASSERT_TRUE(WaitForPackets(u + 1));
        pMgr->SendA(*CNewSipPacketPtr::Make(*vecPackets[u], 200, "OK", CSipPacket::eDONT_COPY_RECORD_ROUTE), this,
                    nullptr);
        ASSERT_EQ(resS_OK, NextResult());
        ASSERT_NE("", ReadUntil(peer, "200 OK"));
    }
}

TEST_F(STransport, SurvivesHostileInput)
{
    const auto repeat = [](const std::string& part, unsigned uCount) {
        std::string all;
        while (uCount-- != 0)
        {
            all += part;
        }
        return all;
    };
    std::string headers;
    for (unsigned u = 0; u < 6000; ++u)
    {
        headers += "X" + std::to_string(u) + ":a\r\n";
    }
    const CSocketAddr udp = Listen(eUDP);
    const CSocketAddr tcp = Listen(eTCP);
    CUdpSocket peer;
    Open(peer, udp);
    const std::string datagrams[] = {
        MakeRequest("OPTIONS", "UDP", "Allow: " + repeat("a,", 30000) + "a\r\n"),
        MakeRequest("OPTIONS", "UDP", headers),
        MakeRequest("OPTIONS", "UDP", repeat("Via: SIP/2.0/UDP a\r\n", 900)), // Refusing it makes a large answer.
        repeat("\r\n", 30000),
        repeat("(", 60000),
    };
    for (const std::string& rDatagram : datagrams)
    {
        Write(peer, rDatagram);
    }
    const std::string refused =
        "INVITE sip:bob@example.com SIP/2.0\r\nVia: SIP/2.0/TCP a\r\nContent-Length: 4294967295\r\n\r\nbody";
    for (unsigned u = 0; u < 200; ++u)
    {
        strEvents.clear();
        CTcpSocket reset; // Its end resets the connection.
        Open(reset, tcp);
        Write(reset, refused);
        ASSERT_TRUE(loop.TurnUntil([&] { return !strEvents.empty(); }));
    }
    Write(peer, MakeRequest("INFO", "UDP"));
    EXPECT_TRUE(loop.TurnUntil(
        [&] { return !vecPackets.empty() && vecPackets.back()->GetRequestLine()->GetMethod() == eSIP_METHOD_INFO; }));
}

TEST_F(STransport, ServesOthersDuringAFlood)
{
    const CSocketAddr flooded = Listen(eUDP);
    const CSocketAddr quiet = Listen(eUDP);
    ASSERT_FALSE(flooded == quiet);
    std::atomic<bool> bEnd{false};
    std::thread flooder([&] {
        const std::string message = MakeRequest("OPTIONS", "UDP");
        CUdpSocket socket;
        Open(socket, flooded);
        while (!bEnd)
        {
            unsigned uSent = 0;
            socket.Send(reinterpret_cast<const uint8_t*>(message.data()), static_cast<unsigned>(message.size()),
                        &uSent);
        }
    });
    CUdpSocket peer;
    Open(peer, quiet);
    ASSERT_TRUE(WaitForPackets(1000));
    for (unsigned u = 0; u < 20; ++u)
    {
        vecPackets.clear();
        Write(peer, MakeRequest("INFO", "UDP"));
        EXPECT_TRUE(loop.TurnUntil([&] {
            return std::ranges::any_of(vecPackets, [](const CSipPacketPtr& rp) {
                return rp->GetRequestLine()->GetMethod() == eSIP_METHOD_INFO;
            });
        }));
    }
    bEnd = true;
    flooder.join();
}

TEST_F(STransport, OffersPacketsToAllObserversInOrder)
{
    struct SObserver : ISipTransportObserver
    {
        JxResult EvPacketReceived(const CSipPacket&, bool bHandled) override
        {
            bWasHandled = bHandled;
            return resSW_SIPTRANSPORT_NOT_HANDLED;
        }
        void EvTransportError(JxResult, const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
        void EvConnectionClosed(const CSocketAddr&, const CSocketAddr&, ESipTransport, EClosureType) override {}
        void EvConnectionEstablished(const CSocketAddr&, const CSocketAddr&, ESipTransport) override {}
        void EvObserverRemoved() override { bRemoved = true; }
        bool bWasHandled = false;
        bool bRemoved = false;
    };
    SObserver first;
    SObserver last;
    pMgr->AddObserverA(&last, ISipTransportMgr::eLAST);
    pMgr->AddObserverA(&first, ISipTransportMgr::eFIRST);
    pMgr->ReinjectPacketA(*MakePacket(eUDP, g_LOOPBACK));
    ASSERT_TRUE(WaitForPackets(1));
    loop.Turn();
    EXPECT_FALSE(first.bWasHandled);
    EXPECT_TRUE(last.bWasHandled);
    pMgr->RemoveObserverA(&first);
    EXPECT_TRUE(loop.TurnUntil([&] { return first.bRemoved; }));
    pMgr->ShutdownA(this, nullptr);
    EXPECT_EQ(resS_OK, NextResult());
    EXPECT_TRUE(last.bRemoved);
}

TEST_F(STransport, ShutsDownWithOpenSocketsAndRefusesTheRest)
{
    const CSocketAddr tcp = Listen(eTCP);
    Listen(eUDP);
    CTcpSocket peer;
    Open(peer, tcp);
    ASSERT_TRUE(loop.TurnUntil([&] { return !strEvents.empty(); }));
    pMgr->ShutdownA(this, nullptr);
    pMgr->ShutdownA(this, nullptr);
    std::vector<JxResult> vecOutcomes{NextResult(), NextResult()};
    std::ranges::sort(vecOutcomes);
    EXPECT_EQ((std::vector<JxResult>{resS_OK, resFE_SIPTRANSPORT_SHUTTING_DOWN}), vecOutcomes);
    EXPECT_EQ("established closed closed ", strEvents); // The port for datagrams, too.

    pMgr->SendA(*MakePacket(eTCP, tcp), this, nullptr);
    EXPECT_EQ(std::vector<JxResult>{resFE_SIPTRANSPORT_SHUTTING_DOWN}, vecResults);
    EXPECT_EQ(resFE_INVALID_STATE, pMgr->ListenA(eUDP, g_LOOPBACK, nullptr, nullptr));
    CSocketAddr address;
    EXPECT_EQ(resFE_SIPTRANSPORT_SHUTTING_DOWN, pMgr->GetLocalPortS(address, tcp, eTCP, 0));
}

TEST_F(STransport, StopsListeningWhereItListens)
{
    const CSocketAddr address = Listen(eTCP);
    pMgr->ListenA(eTCP, address, this, nullptr);
    EXPECT_EQ(resFE_TIMEOUT, NextResult());
    pMgr->StopListeningA(eTCP, address, this, nullptr);
    EXPECT_EQ(resS_OK, NextResult());
    EXPECT_TRUE(loop.TurnUntil([&] { return CAsyncSocketFactory::GetSocketList().IsEmpty(); }));
    pMgr->StopListeningA(eTCP, address, this, nullptr);
    EXPECT_EQ(resFE_INVALID_STATE, NextResult());
}

TEST_F(STransport, WhatIsSentWhileItsPortIsBeingOpenedDoesNotCloseIt)
{
    const CSocketAddr address = Listen(eUDP);
    pMgr->StopListeningA(eUDP, address, this, nullptr);
    EXPECT_EQ(resS_OK, NextResult());
    const CNewSipPacketPtr pPacket = MakePacket(eUDP, address);
    pPacket->SetLocalAddr(address);
    pMgr->ListenA(eUDP, address, this, nullptr);
    pMgr->SendA(*pPacket, nullptr, nullptr);
    EXPECT_EQ(resS_OK, NextResult());

    CUdpSocket peer;
    Open(peer, address);
    Write(peer, MakeRequest("OPTIONS", "UDP"));
    EXPECT_TRUE(WaitForPackets(1));
}

TEST(CSipTransportMgr, AnswersOtherThreadsDuringAFlood)
{
    struct SUser : ISipTransportUser
    {
        void EvCommandResult(JxResult, void*) override { semDone.Signal(); }
        CSemaphore semDone{0, 1};
    };
    CBlob principalBuffer(uPRINCIPAL_BUFFER_SIZE);
    SLoop loop("SipTransport");
    SUser user;
    g_pPrincipalBuffer = &principalBuffer;
    g_pTransportThread = loop.activation.Get();
    auto* pMgr = new CSipTransportMgr;
    ASSERT_EQ(resS_OK, pMgr->Initialize());
    pMgr->ListenA(eUDP, g_LOOPBACK, &user, nullptr);
    ASSERT_TRUE(user.semDone.Wait(uPATIENCE_MS));
    CSocketAddr flooded;
    (*CAsyncSocketFactory::GetSocketList()[0])->GetLocalAddress(&flooded);

    std::atomic<bool> bEnd{false};
    std::thread flooder([&] {
        const std::string message = MakeRequest("OPTIONS", "UDP");
        CUdpSocket socket;
        STransport::Open(socket, flooded);
        while (!bEnd)
        {
            unsigned uSent = 0;
            socket.Send(reinterpret_cast<const uint8_t*>(message.data()), static_cast<unsigned>(message.size()),
                        &uSent);
        }
    });
    for (unsigned u = 0; u < 1000; ++u)
    {
        CSocketAddr address;
        EXPECT_EQ(resFE_FAIL, pMgr->GetLocalPortS(address, flooded, eTCP, 0));
    }
    bEnd = true;
    flooder.join();
    pMgr->ShutdownA(&user, nullptr);
    EXPECT_TRUE(user.semDone.Wait(uPATIENCE_MS));
    pMgr->Release();
    g_pTransportThread = nullptr;
    g_pPrincipalBuffer = nullptr;
}
