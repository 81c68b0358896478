#include "Network/CUdpSocket.h"
#include "Network/test/CSocketUser.h"

#include <sys/resource.h>
#include <unistd.h>
#include <vector>

using namespace JxTech;

namespace
{

struct CAsyncUdpSocketTest : testing::Test
{
    void Expect(const char* pszEvents)
    {
        loop.TurnUntil([&] { return user.strEvents.size() >= strlen(pszEvents); });
        EXPECT_EQ(pszEvents, user.strEvents);
        user.strEvents.clear();
    }
    void SendToUser()
    {
        unsigned uSent = 0;
        const uint8_t uByte = 1;
        EXPECT_EQ(resS_OK, peer.SendTo(&uByte, 1, &uSent, &user.address));
    }

    SSocketLoop loop;
    CSocketUser user{loop, {"SIP", "UDP"}};
    CUdpSocket peer;
    CSocketAddr peerAddress;
    uint8_t auBuffer[100] = {};
    unsigned uCount = 0;

    void SetUp() override
    {
        peer.Create(CSocketAddr::eINET);
        peer.Bind(&g_LOOPBACK, &peerAddress);
    }
};

TEST_F(CAsyncUdpSocketTest, TellsOfDatagramsUntilTheyAreAllTaken)
{
    user.pClient->BindA(&g_LOOPBACK);
    Expect("bound ");
    SendToUser();
    SendToUser();
    Expect("recvFrom ");

    CSocketAddr from;
    EXPECT_EQ(resS_OK, user.pUnconnected->RecvFrom(auBuffer, sizeof auBuffer, &uCount, &from));
    EXPECT_EQ(1u, uCount);
    EXPECT_TRUE(from == peerAddress);
    EXPECT_EQ(resS_OK, user.pUnconnected->RecvFrom(auBuffer, sizeof auBuffer, &uCount, &from));
    EXPECT_EQ(1u, uCount);
    EXPECT_EQ(resS_OK, user.pUnconnected->RecvFrom(auBuffer, sizeof auBuffer, &uCount, &from));
    EXPECT_EQ(0u, uCount);
    SendToUser();
    Expect("recvFrom ");

    EXPECT_EQ(resFE_INVALID_STATE, user.pIo->Send(auBuffer, 1, &uCount));
    EXPECT_EQ(resS_OK, user.pUnconnected->SendTo(auBuffer, 3, &uCount, &peerAddress));
    EXPECT_EQ(3u, uCount);
}

TEST_F(CAsyncUdpSocketTest, HearsItsPeerAgainAfterThePeerWasAway)
{
    user.pClient->BindA(&g_LOOPBACK);
    Expect("bound ");
    EXPECT_EQ(resS_OK, user.pClient->ConnectA(&peerAddress));
    peer.Close();
    EXPECT_EQ(resS_OK, user.pIo->Send(auBuffer, 1, &uCount)); // At once on the socket's own thread.
    Expect("connected recv ");
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_CONNREFUSED, user.pIo->Recv(auBuffer, sizeof auBuffer, &uCount));

    peer.Create(CSocketAddr::eINET);
    ASSERT_EQ(resS_OK, peer.Bind(&peerAddress));
    SendToUser();
    Expect("recv ");
    EXPECT_EQ(resS_OK, user.pIo->Recv(auBuffer, sizeof auBuffer, &uCount));
    EXPECT_EQ(1u, uCount);
    EXPECT_EQ(resFE_INVALID_STATE, user.pUnconnected->SendTo(auBuffer, 1, &uCount, &peerAddress));
}

TEST_F(CAsyncUdpSocketTest, KeepsItsBindingUntilItIsClosed)
{
    EXPECT_EQ(resFE_INVALID_STATE, user.pClient->ConnectA(&peerAddress));
    user.pClient->BindA(nullptr);
    user.pClient->BindA(nullptr);
    Expect("bound error ");
    EXPECT_EQ(resFE_INVALID_STATE, user.res);
    CSocketAddr address;
    EXPECT_EQ(resS_OK, user.pSocket->GetLocalAddress(&address));
    EXPECT_TRUE(address == user.address);

    user.pSocket->CloseA(0);
    user.pClient->BindA(&peerAddress); // Taken.
    user.pSocket->CloseA(0);
    user.pClient->BindA(&g_LOOPBACK);
    Expect("closed error closed bound ");
    EXPECT_EQ(resFE_TAVIKFW_NET_SOCK_ADDRESSNOTACCESSIBLE, user.res);
}

TEST_F(CAsyncUdpSocketTest, TakesOptionsBeforeAndAfterTheBind)
{
    CEComPtr<IAsyncSocketQualityOfServiceOptions> pOptions;
    ASSERT_EQ(resS_OK, pOptions.QueryFrom(user.pSocket.Get()));
    const auto getTos = [&] {
        int nHandle = -1;
        int nTos = -1;
        socklen_t uSize = sizeof nTos;
        user.pSocket->GetHandle(&nHandle);
        getsockopt(nHandle, IPPROTO_IP, IP_TOS, &nTos, &uSize);
        return nTos;
    };
    EXPECT_EQ(resS_OK, pOptions->SetTos(0x20));
    EXPECT_EQ(resS_OK, pOptions->SetTos(0xB8));
    user.pClient->BindA(&g_LOOPBACK);
    Expect("bound ");
    EXPECT_EQ(0xB8, getTos());
    EXPECT_EQ(resS_OK, pOptions->SetTos(0x10));
    EXPECT_EQ(0x10, getTos());
}

TEST_F(CAsyncUdpSocketTest, KeepsNotesOfItsUsers)
{
    const CBlob blobFirst("1", 1);
    const CBlob blobSecond("22", 2);
    EXPECT_EQ(resS_OK, user.pSocket->InsertUserInfo("Peer", &blobFirst));
    EXPECT_EQ(IAsyncSocket::resS_REPLACED, user.pSocket->InsertUserInfo("Peer", &blobSecond));
    CBlob blob;
    EXPECT_EQ(resS_OK, user.pSocket->GetUserInfo("Peer", &blob));
    EXPECT_EQ("22", blob.View());
    EXPECT_EQ(resFE_FAIL, user.pSocket->GetUserInfo("peer", &blob));
    EXPECT_EQ(resS_OK, user.pSocket->EraseUserInfo("Peer"));
    EXPECT_EQ(resFE_FAIL, user.pSocket->GetUserInfo("Peer", &blob));
}

TEST_F(CAsyncUdpSocketTest, RefusesDescriptorsThatCannotBeWatched)
{
    rlimit stFormer;
    getrlimit(RLIMIT_NOFILE, &stFormer);
    const rlimit stWide = {std::min<rlim_t>(stFormer.rlim_max, 2000), stFormer.rlim_max};
    setrlimit(RLIMIT_NOFILE, &stWide);
    std::vector<int> vecTaken;
    while (vecTaken.empty() || (vecTaken.back() != -1 && vecTaken.back() < 1100))
    {
        vecTaken.push_back(dup(peer.GetHandle()));
    }
    user.pClient->BindA(&g_LOOPBACK);
    Expect("error ");
    for (const int nTaken : vecTaken)
    {
        close(nTaken);
    }
    setrlimit(RLIMIT_NOFILE, &stFormer);

    user.pClient->BindA(&g_LOOPBACK);
    Expect("bound ");
}

TEST(CAsyncUdpSocket, ServesOtherThreads)
{
    SLoop loop("Sockets");
    CSocketUser user(loop, {"UDP"});
    CSocketUser other(loop, {"UDP"});
    user.pClient->BindA(&g_LOOPBACK);
    other.pClient->BindA(&g_LOOPBACK);
    CSocketAddr address;
    ASSERT_EQ(resS_OK, other.pSocket->GetLocalAddress(&address)); // Behind both binds in the queue.

    const CBlob blobSent("hello", 5);
    CBlob blobReceived(10);
    unsigned uSent = 0;
    CSocketAddr from;
    EXPECT_EQ(resS_OK, user.pUnconnected->SendTo(&blobSent, &uSent, &address));
    EXPECT_EQ(5u, uSent);
    EXPECT_EQ(resS_OK, other.pUnconnected->RecvFrom(&blobReceived, &from));
    EXPECT_TRUE(blobSent == blobReceived);

    user.pSocket->CloseA(0);
    other.pSocket->CloseA(0);
    EXPECT_EQ(resFE_INVALID_STATE, other.pSocket->GetLocalAddress(&address));
}

} // namespace
