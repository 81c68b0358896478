/*
 * Runs a blocking TCP server and client against each other on the loopback, within one thread.
 * SetUp leaves the server listening and the client bound; Connect then makes the connection and
 * takes the accepted socket. This needs no second thread, because the kernel completes the
 * handshake for a listening socket before Accept is called.
 */
#include "Network/CTcpSocket.h"
#include "Network/CTcpServerSocket.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <memory>
#include <sys/socket.h>

using namespace JxTech;

namespace
{

struct CTcpSocketTest : testing::Test
{
    void SetUp() override
    {
        const CSocketAddr loopback(CSocketAddr::eINET_LOOPBACK);
        ASSERT_EQ(resS_OK, server.Create(CSocketAddr::eINET));
        // Listening takes a bound socket.
        ASSERT_EQ(resFE_INVALID_STATE, server.Listen(1));
        ASSERT_EQ(resS_OK, server.Bind(&loopback, &serverAddress));
        ASSERT_EQ(resS_OK, server.Listen(1));
        ASSERT_EQ(resS_OK, client.Create(CSocketAddr::eINET));
        ASSERT_EQ(resS_OK, client.Bind(nullptr));
    }

    void Connect()
    {
        ASSERT_EQ(resS_OK, client.Connect(&serverAddress));
        CTcpSocket* pAccepted = nullptr;
        ASSERT_EQ(resS_OK, server.Accept(&pAccepted));
        // Accept hands over a new socket, which the test must delete.
        accepted.reset(pAccepted);
    }

    CTcpServerSocket server;
    CSocketAddr serverAddress;
    CTcpSocket client;
    std::unique_ptr<CTcpSocket> accepted;
};

TEST_F(CTcpSocketTest, AcceptedSocketsInheritWhatWasSetOnTheServer)
{
    ASSERT_EQ(resS_OK, server.SetTos(0xB8));
    Connect();
    ASSERT_TRUE(accepted);
    int nTos = 0;
    socklen_t uSize = sizeof nTos;
    getsockopt(accepted->GetHandle(), IPPROTO_IP, IP_TOS, &nTos, &uSize);
    EXPECT_EQ(0xB8, nTos);
    EXPECT_NE(0, fcntl(accepted->GetHandle(), F_GETFD) & FD_CLOEXEC);

    CSocketAddr clientAddress;
    CSocketAddr peerAddress;
    client.GetLocalAddress(&clientAddress);
    accepted->GetPeerAddress(&peerAddress);
    EXPECT_TRUE(clientAddress == peerAddress);

    ASSERT_EQ(resS_OK, server.SetBlocking(false));
    // Not null at first, to show that a failing Accept clears the pointer.
    CTcpSocket* pNone = &client;
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_WOULDBLOCK, server.Accept(&pNone));
    EXPECT_EQ(nullptr, pNone);
}

TEST_F(CTcpSocketTest, EndsInOrderOrByAReset)
{
    uint8_t uByte = 0;
    // Starts at 1, so that the 0 of an orderly end must come from Recv.
    unsigned uReceived = 1;
    Connect();
    ASSERT_TRUE(accepted);
    EXPECT_EQ(resS_OK, client.Close(ISocket::eGRACEFUL));
    EXPECT_EQ(resS_OK, accepted->Recv(&uByte, 1, &uReceived));
    EXPECT_EQ(0u, uReceived);

    // A closed object can be created anew, and the server is still listening.
    ASSERT_EQ(resS_OK, client.Create(CSocketAddr::eINET));
    ASSERT_EQ(resS_OK, client.Bind(nullptr));
    Connect();
    // Destroying the socket without Close resets the connection, so the client gets an error
    // instead of 0 bytes.
    accepted.reset();
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST, client.Recv(&uByte, 1, &uReceived));
}

} // namespace
