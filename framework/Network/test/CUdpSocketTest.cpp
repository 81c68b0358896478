/*
 * Exercises a CUdpSocket with real datagrams on the loopback and with calls in the wrong state.
 * The order it needs is Create, then Bind, then either SendTo with an address or Connect followed
 * by Send. The receiver's socket queues what arrives, so one thread can send first and receive
 * afterwards.
 */
#include "Network/CUdpSocket.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

// A socket on the loopback, at a port of the kernel's choice.
CSocketAddr Open(CUdpSocket& rSocket)
{
    const CSocketAddr loopback(CSocketAddr::eINET_LOOPBACK);
    CSocketAddr address;
    EXPECT_EQ(resS_OK, rSocket.Create(CSocketAddr::eINET));
    EXPECT_EQ(resS_OK, rSocket.Bind(&loopback, &address));
    EXPECT_NE(0, address.GetPort());
    return address;
}

TEST(CUdpSocket, CutsADatagramToTheBuffer)
{
    CUdpSocket sender;
    CUdpSocket receiver;
    const CSocketAddr senderAddress = Open(sender);
    const CSocketAddr receiverAddress = Open(receiver);

    // The letter changes at byte 40, the size of the receiving buffer, so that the comparison
    // shows which part arrived.
    const std::string strSent = std::string(40, 'a') + std::string(60, 'b');
    const CBlob blobSent(strSent.data(), 100);
    unsigned uSent = 0;
    ASSERT_EQ(resS_OK, sender.SendTo(&blobSent, &uSent, &receiverAddress));
    EXPECT_EQ(100u, uSent);

    CBlob blobReceived(40);
    CSocketAddr from;
    ASSERT_EQ(resS_OK, receiver.RecvFrom(&blobReceived, &from));
    EXPECT_EQ(strSent.substr(0, 40), blobReceived.View());
    EXPECT_TRUE(from == senderAddress);

    ASSERT_EQ(resS_OK, receiver.SetBlocking(false));
    // The 60 bytes that were cut off are gone: they do not turn up in a second read.
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_WOULDBLOCK, receiver.RecvFrom(&blobReceived, &from));
}

TEST(CUdpSocket, SpeaksWithIpv4PeersFromAnIpv6Socket)
{
    CUdpSocket peer;
    const CSocketAddr peerAddress = Open(peer);
    CUdpSocket socket;
    if (socket.Create(CSocketAddr::eINET6) != resS_OK)
    {
        GTEST_SKIP() << "no IPv6 here";
    }
    ASSERT_EQ(resS_OK, socket.Bind(nullptr));
    unsigned uSent = 0;
    uint8_t uByte = 1;
    EXPECT_EQ(resS_OK, socket.SendTo(&uByte, 1, &uSent, &peerAddress));
    // The same peer is reached once by an address with the datagram and once over a connection, so
    // two datagrams must arrive below.
    ASSERT_EQ(resS_OK, socket.Connect(&peerAddress));
    EXPECT_EQ(resS_OK, socket.Send(&uByte, 1, &uSent));
    CSocketAddr from;
    for (int n = 0; n < 2; ++n)
    {
        EXPECT_EQ(resS_OK, peer.RecvFrom(&uByte, 1, &uSent, &from));
    }
}

TEST(CUdpSocket, RefusesWhatItsStateDoesNotAllow)
{
    CUdpSocket socket;
    // Starts as the other family, to show that the failing call still writes eINET.
    CSocketAddr::EAddressFamily eFamily = CSocketAddr::eINET6;
    EXPECT_EQ(resFE_FAIL, socket.GetAddressFamily(&eFamily));
    EXPECT_EQ(CSocketAddr::eINET, eFamily);
    // Options are accepted before the socket is created.
    EXPECT_EQ(resS_OK, socket.SetTos(1));
    EXPECT_EQ(resFE_NOT_IMPLEMENTED, socket.Create(static_cast<CSocketAddr::EAddressFamily>(2)));
    EXPECT_EQ(resS_OK, socket.Create(CSocketAddr::eINET));
    EXPECT_EQ(resFE_INVALID_STATE, socket.Create(CSocketAddr::eINET));

    CSocketAddr address(CSocketAddr::eINET_LOOPBACK, 9);
    EXPECT_EQ(resFE_INVALID_STATE, socket.GetLocalAddress(&address));
    EXPECT_EQ(resFE_INVALID_STATE, socket.Connect(&address));
    EXPECT_EQ(resS_OK, socket.Bind(nullptr));
    const CSocketAddr noPort(CSocketAddr::eINET_LOOPBACK);
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_HOST_UNREACHABLE, socket.Connect(&noPort));
    // The refused attempt above leaves the socket able to connect.
    EXPECT_EQ(resS_OK, socket.Connect(&address));
    unsigned uSent = 0;
    const uint8_t uByte = 0;
    // Once connected, the socket takes no address with a datagram, not even that of its peer.
    EXPECT_EQ(resFE_INVALID_STATE, socket.SendTo(&uByte, 1, &uSent, &address));

    EXPECT_EQ(resFE_INVALID_ARGUMENT, socket.SetReceiveBufferSize(0));
    EXPECT_EQ(resS_OK, socket.SetTrafficClass(1)); // Not on IPv4: nothing to do.

    // Closing twice succeeds, and the object can be created again afterwards.
    EXPECT_EQ(resS_OK, socket.Close());
    EXPECT_EQ(resS_OK, socket.Close());
    EXPECT_EQ(resS_OK, socket.Create(CSocketAddr::eINET));
}

} // namespace
