/*
 * Runs persistent TCP connections of the stack against a listening socket held by the test. The
 * list of connections is called on the core thread only, and its events come back through the
 * semaphores up, down and gone. Each test takes these one by one, so that it stays in step with
 * the stack. The peer's socket is bound from the start but listens only when a test says so, which
 * decides whether a connection is refused.
 */
#include "SipCoreSvc/CSipPersistentConnectionList.h"

#include "SipCore/SipStackObjects.h"
#include "SipStartup/test/SRunningStack.h"

#include <poll.h>

namespace JxTech
{

namespace
{

// A connection that the stack keeps to a peer of the test, over real sockets.
struct CSipPersistentConnection : SRunningStack, ISipPersistentConnectionMgr
{
    CSipPersistentConnection()
    {
        SetThreads();
        EXPECT_EQ(resS_OK, config->Startup());
        void* pAddress = nullptr;
        EXPECT_EQ(resS_OK, config->AddLocalAddress(localAddr, {}, {}, pAddress));
        EXPECT_EQ(0, bind(m_nListening, peerAddr.GetSockAddr(), peerAddr.GetSockAddrLength()));
        socklen_t uLength = CSocketAddr::uSOCK_ADDR_CAPACITY;
        // Writes the port to which the socket is bound back into peerAddr, which is where
        // Establish connects to.
        EXPECT_EQ(0, getsockname(m_nListening, peerAddr.GetSockAddr(), &uLength));
    }
    ~CSipPersistentConnection() override
    {
        // The events release members of this object, so the stack must have ended before they are
        // destroyed.
        EXPECT_EQ(resS_OK, config->ShutdownA());
        EXPECT_TRUE(Wait(ended));
        close(m_nListening);
    }

    void Establish(CSipPersistentConnectionList::ERetryMode eMode)
    {
        // Returning resS_OK means only that the attempt is under way. Success or refusal is told
        // later by an event.
        CallOnCore([&] {
            EXPECT_EQ(resS_OK, g_pSipPersistentConnectionList->Establish(eTCP, nullptr, 0, peerAddr, this, pConnection,
                                                                         nullptr, eMode, 0));
        });
    }
    // Yields -1 when no connection comes in time, instead of blocking in accept.
    int Accept()
    {
        pollfd stPoll{m_nListening, POLLIN, 0};
        return poll(&stPoll, 1, uPATIENCE_MS) == 1 ? accept(m_nListening, nullptr, nullptr) : -1;
    }

    void EvConnectionEstablished(void*, const CSocketAddr& rLocalAddr, const CSocketAddr&) override
    {
        EXPECT_NE(0, rLocalAddr.GetPort());
        up.release();
    }
    void EvConnectionTerminated(void*) override { gone.release(); }
    void EvErrorOnConnection(void*, JxResult) override { down.release(); }
    void EvSipErrorOnConnection(void*, const CSipPacket&, JxResult) override {}

    // Copied from the base, whose constructor has already filled in the address of this process.
    CSocketAddr peerAddr = localAddr;
    void* pConnection = nullptr;
    std::counting_semaphore<> up{0};
    std::counting_semaphore<> down{0};
    std::counting_semaphore<> gone{0};
    const int m_nListening = socket(AF_INET, SOCK_STREAM, 0);
};

TEST_F(CSipPersistentConnection, IsOpenedAgainWhenThePeerClosesItAndEndsWhenToldTo)
{
    ASSERT_EQ(0, listen(m_nListening, 5));
    // The retry mode is set before Establish, which asks for the default mode.
    CallOnCore([] {
        constexpr auto eMode = CSipPersistentConnectionList::eRETRY_CONSTANT;
        EXPECT_EQ(resS_OK, g_pSipPersistentConnectionList->SetRetryConfig(eMode, 20, 0, 0));
    });
    Establish(CSipPersistentConnectionList::eRETRY_DEFAULT);
    for (unsigned u = 0; u < 3; ++u)
    {
        // In each round the stack connects by itself, reports it, and reports the loss after the
        // peer has closed. Waiting for up before closing keeps the two events apart.
        const int nPeer = Accept();
        ASSERT_LE(0, nPeer);
        ASSERT_TRUE(Wait(up));
        close(nPeer);
        ASSERT_TRUE(Wait(down));
    }
    const int nPeer = Accept();
    ASSERT_TRUE(Wait(up));
    // The return value says that the end is still to come; gone reports it.
    CallOnCore(
        [&] { EXPECT_EQ(resSW_SIPCORE_WAIT_ASYNC_RESPONSE, g_pSipPersistentConnectionList->Terminate(pConnection)); });
    EXPECT_TRUE(Wait(gone));
    char c;
    // A result of 0 means that the stack has closed its side in an orderly way.
    EXPECT_EQ(0, recv(nPeer, &c, 1, 0));
    close(nPeer);
}

TEST_F(CSipPersistentConnection, IsOpenedWhenItsRefusedPeerHasCome)
{
    // Nobody listens yet, so the attempt is refused and reported as down. In this mode the next
    // attempt is left to ReEstablish.
    Establish(CSipPersistentConnectionList::eRETRY_NEVER);
    ASSERT_TRUE(Wait(down));
    ASSERT_EQ(0, listen(m_nListening, 5));
    CallOnCore([&] { EXPECT_EQ(resS_OK, g_pSipPersistentConnectionList->ReEstablish(pConnection)); });
    ASSERT_TRUE(Wait(up));
    // Unlike Terminate, Disconnect reports down and keeps the connection known, so the same
    // pConnection can be opened again.
    CallOnCore([&] { EXPECT_EQ(resS_OK, g_pSipPersistentConnectionList->Disconnect(pConnection)); });
    ASSERT_TRUE(Wait(down));
    CallOnCore([&] { EXPECT_EQ(resS_OK, g_pSipPersistentConnectionList->ReEstablish(pConnection)); });
    EXPECT_TRUE(Wait(up));
}

} // namespace

} // namespace JxTech
