/*
 * Watches one end of local socket pairs with a CPollSocket and compares what its Poll reports. A
 * test typically registers sockets, enables events for them, feeds bytes from the peer and calls
 * Poll, which calls SPolledMgr on the same thread. The manager records socket and events first and
 * then runs the test's fn, so what fn drains or unregisters is still in the list.
 */
#include "ServicingThread/CPollSocket.h"

#include "ServicingThread/IServicingThread.h"

#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

namespace JxTech
{

struct SPair
{
    SPair() { EXPECT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, an)); }
    ~SPair()
    {
        CloseOwn();
        ClosePeer();
    }
    void Feed() { EXPECT_EQ(1, write(an[1], "x", 1)); }
    void Drain()
    {
        char c;
        EXPECT_EQ(1, read(an[0], &c, 1));
    }
    void CloseOwn() { Close(an[0]); }
    void ClosePeer() { Close(an[1]); }
    static void Close(int& rn)
    {
        if (rn >= 0)
        {
            close(rn);
            // Lets a test close an end early: the destructor would otherwise close the number
            // again, which may belong to another descriptor by then.
            rn = -1;
        }
    }

    int an[2];
};

struct SPolledMgr : IPolledSocketMgr
{
    void EvPolledSocketMgrAwaken(int nSocket, unsigned uEvents, void*) override
    {
        vec.emplace_back(nSocket, uEvents);
        if (fn)
        {
            fn(nSocket);
        }
    }

    std::vector<std::pair<int, unsigned>> vec;
    std::function<void(int)> fn;
};

TEST(CPollSocket, ReportsOnlyWhatIsEnabled)
{
    SPair pair;
    SPolledMgr mgr;
    CPollSocket poll;
    ASSERT_EQ(resS_OK, poll.RegisterSocket(pair.an[0], &mgr, nullptr));
    pair.Feed();
    EXPECT_EQ(resS_FALSE, poll.Poll(1));

    poll.EnableEventsDetection(pair.an[0], eSOCKET_READABLE | eSOCKET_WRITABLE);
    EXPECT_EQ(resS_TRUE, poll.Poll(1000));
    poll.DisableEventsDetection(pair.an[0], eSOCKET_READABLE);
    EXPECT_EQ(resS_TRUE, poll.Poll(1000));
    // 6 is readable 2 plus writable 4, and once the readable bit is disabled 4 is left. The second
    // Poll reports without a new enabling.
    EXPECT_EQ((std::vector<std::pair<int, unsigned>>{{pair.an[0], 6}, {pair.an[0], 4}}), mgr.vec);
}

TEST(CPollSocket, SleepsWhenAClosedConnectionHasOnlyItsExceptionsEnabled)
{
    SPair pair;
    SPolledMgr mgr;
    CPollSocket poll;
    poll.RegisterSocket(pair.an[0], &mgr, nullptr);
    poll.EnableEventsDetection(pair.an[0], eSOCKET_EXCEPTION);
    pair.ClosePeer();
    // The closed peer makes the socket readable at once, but that is not enabled, so Poll has to
    // sleep out its time.
    EXPECT_EQ(resS_FALSE, poll.Poll(5));
}

TEST(CPollSocket, LooksTwiceWithoutATime)
{
    SPair pair;
    SPolledMgr mgr;
    CPollSocket poll;
    poll.RegisterSocket(pair.an[0], &mgr, nullptr);
    poll.EnableEventsDetection(pair.an[0], eSOCKET_READABLE);
    mgr.fn = [&](int) { pair.Drain(); };

    pair.Feed();
    // The first look reports the byte and the second finds nothing, and the result is that of the
    // second. With two bytes below, each look drains one: 1 + 2 = 3 reports.
    EXPECT_EQ(resS_FALSE, poll.Poll(0));
    EXPECT_EQ(1u, mgr.vec.size());
    pair.Feed();
    pair.Feed();
    EXPECT_EQ(resS_TRUE, poll.Poll(0));
    EXPECT_EQ(3u, mgr.vec.size());
}

TEST(CPollSocket, ReportsEachRemainingSocketOnceWhenACallbackUnregistersOthers)
{
    SPair aPairs[4];
    SPolledMgr mgr;
    CPollSocket poll;
    for (SPair& rPair : aPairs)
    {
        poll.RegisterSocket(rPair.an[0], &mgr, nullptr);
        poll.EnableEventsDetection(rPair.an[0], eSOCKET_READABLE);
        rPair.Feed();
    }
    mgr.fn = [&](int nSocket) {
        if (nSocket == aPairs[1].an[0])
        {
            poll.UnregisterSocket(aPairs[0].an[0], nullptr);
            poll.UnregisterSocket(aPairs[1].an[0], nullptr);
        }
    };
    // Sockets 0 and 1 are unregistered while Poll is still reporting; 2 and 3 must be neither
    // skipped nor reported twice.
    EXPECT_EQ(resS_TRUE, poll.Poll(1000));
    EXPECT_EQ((std::vector<std::pair<int, unsigned>>{
                  {aPairs[0].an[0], 2}, {aPairs[1].an[0], 2}, {aPairs[2].an[0], 2}, {aPairs[3].an[0], 2}}),
              mgr.vec);
}

TEST(CPollSocket, RefusesWhatItCannotWatch)
{
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    // F_DUPFD fails for numbers at or above the soft limit, so that is raised to the hard one; it
    // stays so for the rest of the process.
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);

    SPair pair;
    SPolledMgr mgr;
    CPollSocket poll;
    const int nHigh = fcntl(pair.an[0], F_DUPFD, 1024);
    ASSERT_GE(nHigh, 1024);
    EXPECT_EQ(resFE_INVALID_ARGUMENT, poll.RegisterSocket(nHigh, &mgr, nullptr));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, poll.EnableEventsDetection(nHigh, eSOCKET_READABLE));
    close(nHigh);

    EXPECT_EQ(resFE_INVALID_ARGUMENT, poll.RegisterSocket(-1, &mgr, nullptr));
    EXPECT_EQ(resS_OK, poll.RegisterSocket(pair.an[0], &mgr, &mgr));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, poll.RegisterSocket(pair.an[0], &mgr, nullptr));
    void* pOpaque = nullptr;
    EXPECT_EQ(resS_OK, poll.UnregisterSocket(pair.an[0], &pOpaque));
    EXPECT_EQ(&mgr, pOpaque);
}

TEST(CPollSocket, ServesTheOthersAfterADescriptorWasClosedUnderIt)
{
    SPair closed;
    SPair open;
    SPolledMgr mgr;
    CPollSocket poll;
    for (const int nSocket : {closed.an[0], open.an[0]})
    {
        poll.RegisterSocket(nSocket, &mgr, nullptr);
        poll.EnableEventsDetection(nSocket, eSOCKET_READABLE);
    }
    closed.CloseOwn();
    open.Feed();
    // The failing call also stops watching the closed socket, or the next one would fail as well.
    EXPECT_EQ(resFE_FAIL, poll.Poll(1000));
    EXPECT_EQ(resS_TRUE, poll.Poll(1000));
    EXPECT_EQ(1u, mgr.vec.size());
}

} // namespace JxTech
