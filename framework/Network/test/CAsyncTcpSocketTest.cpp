#include "Kernel/CTimer.h"
#include "Network/CTcpServerSocket.h"
#include "Network/CTcpSocket.h"
#include "Network/test/CSocketUser.h"

#include <algorithm>
#include <optional>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace JxTech;

namespace
{

struct CAsyncTcpSocketTest : testing::Test
{
    void Expect(CSocketUser& rUser, const std::string& rstrEvents)
    {
        loop.TurnUntil([&] { return rUser.strEvents.size() >= rstrEvents.size(); });
        EXPECT_EQ(rstrEvents, rUser.strEvents);
        rUser.strEvents.clear();
    }
    void Bind(CSocketUser& rUser)
    {
        rUser.pServer ? rUser.pServer->BindA(&g_LOOPBACK) : rUser.pClient->BindA(&g_LOOPBACK);
        Expect(rUser, "bound ");
    }

    SSocketLoop loop;
    CSocketUser client{loop, {"SIP", "TCP, m=client"}};
};

struct CAsyncTcpServerSocketTest : CAsyncTcpSocketTest
{
    // A connection between the client and a socket that the server has accepted.
    void Connect()
    {
        server.fnAccepted = [this](IAsyncIoSocket* pAccepted) { accepted.emplace(pAccepted); };
        Bind(server);
        ASSERT_EQ(resS_OK, server.pServer->Listen(5));
        Bind(client);
        client.pClient->ConnectA(&server.address);
        Expect(client, "connected ");
        Expect(server, "requested accepted ");
        ASSERT_TRUE(accepted);
    }

    CSocketUser server{loop, {"SIP", "TCP, m=server"}};
    std::optional<CSocketUser> accepted;
    uint8_t auBuffer[100] = {};
    unsigned uCount = 0;
};

#if !defined(__SANITIZE_ADDRESS__) // The sanitizer needs descriptors too.
TEST_F(CAsyncTcpServerSocketTest, WaitsWithoutHasteWhileThereIsNoDescriptor)
{
    Connect();
    server.fnAccepted = nullptr;
    const int nPeer = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(0, connect(nPeer, server.address.GetSockAddr(), server.address.GetSockAddrLength()));

    rlimit stFormer;
    getrlimit(RLIMIT_NOFILE, &stFormer);
    const int nLowestFree = dup(nPeer);
    close(nLowestFree);
    const rlimit stFull{static_cast<rlim_t>(nLowestFree), stFormer.rlim_max};
    ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &stFull));
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    Expect(server, "requested error requested error ");
    const uint64_t uTakenMs = CTimer::GetSystemUpTimeMs() - uStartMs;
    setrlimit(RLIMIT_NOFILE, &stFormer);

    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_RESOURCES, server.res);
    EXPECT_GE(uTakenMs, 50u);
    Expect(server, "requested accepted ");
    close(nPeer);
}
#endif

TEST_F(CAsyncTcpServerSocketTest, HandsOutItsConnections)
{
    CEComPtr<IAsyncSocketTcpOptions> pAcceptedOptions;
    ASSERT_EQ(resS_OK, server.pServer->QueryAcceptedOptionsIf(IAsyncSocketTcpOptions::ms_iid,
                                                              reinterpret_cast<void**>(pAcceptedOptions.Receive())));
    pAcceptedOptions->SetKeepAlive(true);
    EXPECT_EQ(resFE_INVALID_STATE, server.pServer->Listen(5));
    Connect();

    unsigned uSize = 0;
    const char* const* ppszType = accepted->pSocket->GetSocketType(&uSize);
    ASSERT_EQ(2u, uSize);
    EXPECT_STREQ("SIP", ppszType[0]);
    EXPECT_STREQ("TCP, m=accepted", ppszType[1]);
    EXPECT_FALSE(accepted->pClient);

    int nHandle = -1;
    int nKeepAlive = 0;
    socklen_t uOptionSize = sizeof nKeepAlive;
    accepted->pSocket->GetHandle(&nHandle);
    getsockopt(nHandle, SOL_SOCKET, SO_KEEPALIVE, &nKeepAlive, &uOptionSize);
    EXPECT_EQ(1, nKeepAlive);

    EXPECT_EQ(resS_OK, client.pIo->Send(auBuffer, 3, &uCount));
    Expect(*accepted, "recv ");
    EXPECT_EQ(resS_OK, accepted->pIo->Recv(auBuffer, sizeof auBuffer, &uCount));
    EXPECT_EQ(3u, uCount);
}

TEST_F(CAsyncTcpServerSocketTest, TellsAClosedPeerFromASilentOne)
{
    Connect();
    EXPECT_EQ(resS_OK, accepted->pIo->Recv(auBuffer, sizeof auBuffer, &uCount));
    EXPECT_EQ(0u, uCount);

    client.pSocket->CloseA(ISocket::eGRACEFUL);
    Expect(client, "closed ");
    Expect(*accepted, "recv ");
    EXPECT_EQ(resS_OK, accepted->pIo->Recv(auBuffer, 0, &uCount));
    EXPECT_EQ(resS_OK, accepted->pIo->Recv(auBuffer, sizeof auBuffer, &uCount));
    EXPECT_EQ(resS_OK, accepted->pIo->Recv(auBuffer, sizeof auBuffer, &uCount));
    accepted->pSocket->CloseA(ISocket::eGRACEFUL);
    Expect(*accepted, "closedByPeer closed ");

    // The notice of one connection never reaches the next.
    Bind(client);
    client.pClient->ConnectA(&server.address);
    Expect(client, "connected ");
}

TEST_F(CAsyncTcpServerSocketTest, ResetsAConnectionThatNobodyKeeps)
{
    Bind(server);
    server.pServer->Listen(5);
    Bind(client);
    client.pClient->ConnectA(&server.address);
    Expect(client, "connected recv ");
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST, client.pIo->Recv(auBuffer, sizeof auBuffer, &uCount));
    EXPECT_EQ("requested accepted ", server.strEvents);
}

TEST_F(CAsyncTcpSocketTest, ReportsAConnectThatFails)
{
    EXPECT_EQ(resFE_INVALID_ARGUMENT, client.pClient->ConnectA(nullptr));
    client.pClient->ConnectA(&g_LOOPBACK);
    Expect(client, "error ");
    EXPECT_EQ(resFE_INVALID_STATE, client.res);

    CSocketAddr address;
    {
        CTcpServerSocket closed;
        closed.Create(CSocketAddr::eINET);
        closed.Bind(&g_LOOPBACK, &address);
    }
    Bind(client);
    client.pClient->ConnectA(&address);
    Expect(client, "error ");
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_CONNREFUSED, client.res);
}

TEST_F(CAsyncTcpSocketTest, WaitsForItsPortUntilTheLastConnectionHasEnded)
{
    CTcpServerSocket server;
    CSocketAddr address;
    CSocketAddr port;
    server.Create(CSocketAddr::eINET);
    server.Bind(&g_LOOPBACK, &address);
    server.Listen(5);
    {
        CTcpSocket last;
        last.Create(CSocketAddr::eINET);
        last.SetReuseAddress(true);
        last.Bind(&g_LOOPBACK, &port);
        ASSERT_EQ(resS_OK, last.Connect(&address));
        client.pClient->BindA(&port);
        Expect(client, "bound ");
        client.pClient->ConnectA(&address);
        for (unsigned u = 0; u < 10; ++u)
        {
            loop.Turn(1);
        }
        EXPECT_EQ("", client.strEvents);
    }
    Expect(client, "connected ");
}

TEST_F(CAsyncTcpSocketTest, GivesUpAConnectAfterItsTime)
{
    // A full queue of connections lets further ones wait.
    CTcpServerSocket full;
    CSocketAddr address;
    full.Create(CSocketAddr::eINET);
    full.Bind(&g_LOOPBACK, &address);
    full.Listen(0);
    CSocketUser first(loop, {"TCP, m=client"});
    Bind(first);
    first.pClient->ConnectA(&address);
    Expect(first, "connected ");

    CEComPtr<IAsyncSocketTcpOptions> pOptions;
    ASSERT_EQ(resS_OK, pOptions.QueryFrom(client.pSocket.Get()));
    pOptions->SetConnectTimeoutMs(20);
    Bind(client);
    client.pClient->ConnectA(&address);
    Expect(client, "error ");
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST, client.res);

    // Closed in time, the timer of one connect does not end the next.
    client.pSocket->CloseA(0);
    Expect(client, "closed ");
    Bind(client);
    client.pClient->ConnectA(&address);
    client.pSocket->CloseA(0);
    Expect(client, "closed ");
    loop.Turn(60);
    EXPECT_EQ("", client.strEvents);
}

// What stands at a place of the stream, so that a lost, doubled or changed byte shows.
uint8_t ByteAt(size_t uPlace)
{
    return static_cast<uint8_t>((uPlace * 2654435761u) >> 13);
}

TEST_F(CAsyncTcpSocketTest, CarriesAStreamBothWaysPastASlowPeer)
{
    constexpr size_t uTOTAL = 8'000'000;
    const int nListening = socket(AF_INET, SOCK_STREAM, 0);
    const int nSmall = 4096;
    setsockopt(nListening, SOL_SOCKET, SO_RCVBUF, &nSmall, sizeof nSmall);
    CSocketAddr address;
    socklen_t uAddressSize = CSocketAddr::uSOCK_ADDR_CAPACITY;
    ASSERT_EQ(0, bind(nListening, g_LOOPBACK.GetSockAddr(), g_LOOPBACK.GetSockAddrLength()));
    ASSERT_EQ(0, getsockname(nListening, address.GetSockAddr(), &uAddressSize));
    ASSERT_EQ(0, listen(nListening, 1));

    std::thread echo([&] {
        const int nPeer = accept(nListening, nullptr, nullptr);
        char acBuffer[3000];
        ssize_t nRead = 0;
        while ((nRead = read(nPeer, acBuffer, sizeof acBuffer)) > 0 &&
               send(nPeer, acBuffer, static_cast<size_t>(nRead), MSG_NOSIGNAL) == nRead)
        {
        }
        close(nPeer);
    });

    std::vector<uint8_t> vecSent(uTOTAL);
    for (size_t u = 0; u < uTOTAL; ++u)
    {
        vecSent[u] = ByteAt(u);
    }
    size_t uSent = 0;
    size_t uReceived = 0;
    bool bIntact = true;
    client.fnReadyToSend = [&] {
        unsigned uTaken = 0;
        do
        {
            EXPECT_EQ(resS_OK,
                      client.pIo->Send(vecSent.data() + uSent,
                                       static_cast<unsigned>(std::min<size_t>(100'000, uTOTAL - uSent)), &uTaken));
            uSent += uTaken;
        }
        while (uTaken == 100'000 && uSent < uTOTAL);
    };
    client.fnReadyToRecv = [&] {
        uint8_t auData[5000];
        unsigned uGot = 0;
        do
        {
            EXPECT_EQ(resS_OK, client.pIo->Recv(auData, sizeof auData, &uGot));
            bIntact = bIntact && std::equal(auData, auData + uGot, vecSent.begin() + static_cast<ptrdiff_t>(uReceived));
            uReceived += uGot;
        }
        while (uGot != 0);
    };
    Bind(client);
    client.pClient->ConnectA(&address);
    Expect(client, "connected ");
    client.fnReadyToSend();
    EXPECT_LT(uSent, uTOTAL); // It had to wait for the peer.
    EXPECT_TRUE(loop.TurnUntil([&] { return uReceived >= uTOTAL; }));
    EXPECT_TRUE(bIntact);
    EXPECT_EQ(uTOTAL, uReceived);

    client.pSocket->CloseA(ISocket::eGRACEFUL);
    loop.TurnUntil([&] { return client.strEvents.ends_with("closed "); });
    echo.join();
    close(nListening);
}

} // namespace
