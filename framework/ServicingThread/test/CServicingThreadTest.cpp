/*
 * Tests the messages, timers and sockets of a servicing thread through SLoop. A loop made without
 * a name is turned by the test's own thread, so its handlers run inside the calls that the test
 * makes and can use plain variables. A loop with a name runs on a thread of its own, and the tests
 * wait for it by a semaphore or by PostAndWait, often with an empty handler that comes after what
 * was posted before. SMessageMgr and STimerMgr pass their callbacks to a lambda.
 */
#include "Loops.h"

#include "Kernel/CTimer.h"

#include <atomic>
#include <barrier>
#include <ctime>
#include <fstream>
#include <random>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace JxTech
{

// Messages

TEST(CServicingThread, TakesMessagesAndDueTimersInTurn)
{
    SLoop loop;
    std::string strOrder;
    SMessageMgr messages([&](unsigned) { strOrder += 'm'; });
    STimerMgr timers([&](bool, unsigned) { strOrder += 't'; });
    loop.Post(messages);
    loop.Post(messages);
    loop.Post(messages);
    loop.timers->StartTimer(&timers, 0, 0, nullptr, ITimerService::eONCE);
    loop.timers->StartTimer(&timers, 1, 0, nullptr, ITimerService::eONCE);
    for (int n = 0; n < 5; ++n)
    {
        loop.Turn();
    }
    // A Turn serves one thing. Both kinds are ready, so they alternate until the two timers are
    // used up; which kind begins is left open.
    EXPECT_TRUE(strOrder == "tmtmm" || strOrder == "mtmtm") << strOrder;
}

TEST(CServicingThread, HandlesASynchronousPostFromItsOwnThreadInPlaceAndQueuesTheOthers)
{
    SLoop loop;
    unsigned uHandled = 0;
    SMessageMgr mgr([&](unsigned) { ++uHandled; });
    loop.Post(mgr);
    EXPECT_EQ(0u, uHandled);
    // Waiting for the queue would block the very thread that serves it, so this one overtakes the
    // message posted before.
    EXPECT_EQ(resS_OK, loop.PostAndWait(mgr));
    EXPECT_EQ(1u, uHandled);
    loop.Turn();
    EXPECT_EQ(2u, uHandled);
}

TEST(CServicingThread, RefusesToRunOnASecondThread)
{
    SLoop loop;
    std::jthread([&] {
        bool bLastReference;
        EXPECT_EQ(resFE_INVALID_STATE, loop.activation->Activate(0, &bLastReference));
    });
    EXPECT_EQ(resFE_INVALID_STATE, loop.activation->Activate("second", 0, CThread::eNORMAL));
}

// Each handler waits for a loop that is itself stuck in its handler, so the calls have to be run
// in the middle of those, or both would block for good.
TEST(CServicingThread, TwoHandlersThatPostToEachOtherAtTheSameMomentBothFinish)
{
    constexpr int nROUNDS = 3000;
    SLoop a("a");
    SLoop b("b");
    std::barrier barrier(2);
    // Only one thread at a time may run the objects of either: these are plain numbers.
    unsigned uHandledByA = 0;
    unsigned uHandledByB = 0;
    SMessageMgr callA([&](unsigned) { ++uHandledByA; });
    SMessageMgr callB([&](unsigned) { ++uHandledByB; });
    SMessageMgr startA([&](unsigned) {
        ++uHandledByA;
        // Holds each handler until the other has begun too, so the two posts cross.
        barrier.arrive_and_wait();
        EXPECT_EQ(resS_OK, b.PostAndWait(callB));
        ++uHandledByA;
    });
    SMessageMgr startB([&](unsigned) {
        ++uHandledByB;
        barrier.arrive_and_wait();
        EXPECT_EQ(resS_OK, a.PostAndWait(callA));
        ++uHandledByB;
    });
    SMessageMgr nothing([](unsigned) {});
    for (int n = 0; n < nROUNDS; ++n)
    {
        a.Post(startA);
        b.Post(startB);
        // These two posts return after startA and startB have ended, so the next round begins with
        // both loops idle and the counters can be read after the last one.
        a.PostAndWait(nothing);
        b.PostAndWait(nothing);
    }
    // Per round a counter goes up twice in its own start handler and once in the call from the
    // other: 3 * 3000 = 9000.
    EXPECT_EQ(3u * nROUNDS, uHandledByA);
    EXPECT_EQ(3u * nROUNDS, uHandledByB);
}

// The waits go from A through B to C. A's thread is held up meanwhile, so C's thread acts for it:
// it counts as A's servicing thread and runs end itself.
TEST(CServicingThread, ActsForAThreadThatWaitsForItThroughAnother)
{
    SLoop a("a");
    SLoop b("b");
    SLoop c("c");
    unsigned uThreadOfEnd = 0;
    unsigned uThreadOfC = 0;
    bool bIsA = false;
    SMessageMgr end([&](unsigned) { uThreadOfEnd = CThread::GetCurrentId(); });
    SMessageMgr inC([&](unsigned) {
        uThreadOfC = CThread::GetCurrentId();
        bIsA = a.activation->IsCurrentServicingThread();
        EXPECT_EQ(resS_OK, a.PostAndWait(end));
    });
    SMessageMgr inB([&](unsigned) { EXPECT_EQ(resS_OK, c.PostAndWait(inC)); });
    SMessageMgr inA([&](unsigned) { EXPECT_EQ(resS_OK, b.PostAndWait(inB)); });
    EXPECT_EQ(resS_OK, a.PostAndWait(inA));
    EXPECT_TRUE(bIsA);
    EXPECT_NE(0u, uThreadOfC);
    EXPECT_EQ(uThreadOfC, uThreadOfEnd);
}

TEST(CServicingThread, NeverActsForAPosterThatDoesNotWait)
{
    SLoop a("a");
    SLoop b("b");
    CBinarySemaphore semGo(0);
    unsigned uThreadOfA = 0;
    unsigned uThreadOfCall = 0;
    SMessageMgr call([&](unsigned) { uThreadOfCall = CThread::GetCurrentId(); });
    SMessageMgr inB([&](unsigned) {
        // Held until inA has returned, so A waits for nobody when the call comes and has to run it
        // on its own thread.
        semGo.Wait();
        a.PostAndWait(call);
    });
    SMessageMgr inA([&](unsigned) {
        uThreadOfA = CThread::GetCurrentId();
        b.Post(inB);
    });
    a.PostAndWait(inA);
    semGo.Signal();
    SMessageMgr nothing([](unsigned) {});
    b.PostAndWait(nothing);
    EXPECT_EQ(uThreadOfA, uThreadOfCall);
}

TEST(CServicingThread, LetsFiveThreadsWaitInARow)
{
    SLoop aLoops[6] = {SLoop("1"), SLoop("2"), SLoop("3"), SLoop("4"), SLoop("5"), SLoop("6")};
    std::vector<JxResult> vecResults; // The innermost first.
    SMessageMgr next([&](unsigned uIndex) { vecResults.push_back(aLoops[uIndex + 1].PostAndWait(next, uIndex + 1)); });
    EXPECT_EQ(resS_OK, aLoops[0].PostAndWait(next, 0));
    // The handler on the fifth loop posts to the sixth. Counting the test's own thread, that would
    // be the sixth wait in a row, so it is refused, while the four further out and the test's own
    // succeed.
    EXPECT_EQ((std::vector<JxResult>{resFE_OUT_OF_MEMORY, resS_OK, resS_OK, resS_OK, resS_OK}), vecResults);
}

TEST(CServicingThread, DeliversEverythingInOrderUnderARandomLoad)
{
    constexpr unsigned uOBJECTS = 3;
    constexpr unsigned uWORKS = 20'000;
    struct SObject : IMessageServiceMgr
    {
        enum : unsigned
        {
            eWORK,
            eNOTE,
            eCALL
        };

        void EvMessageServiceMgrAwaken(bool, unsigned uMessage, CMarshaler* pParams) override
        {
            unsigned uFrom = 0;
            unsigned uNumber = 0;
            if (uMessage == eNOTE)
            {
                *pParams >> uFrom >> uNumber;
                // Each sender numbers its notes to each receiver from 0, so a gap, a repeat or a
                // swap shows here.
                EXPECT_EQ(auReceived[uFrom]++, uNumber);
                return;
            }
            SObject& rOther = pAll[random() % uOBJECTS];
            // eWORK sends a note or makes a call, half and half. eCALL sends a note in 1/2 of the
            // cases, calls on in 1/4 and does nothing in 1/4, so chains of calls come to an end.
            if (random() % 2 == 0)
            {
                CMarshaler* pNote = CPool<CMarshaler>::New();
                *pNote << uSelf << auSent[rOther.uSelf]++;
                EXPECT_EQ(resS_OK, rOther.loop.Post(rOther, eNOTE, pNote));
            }
            else if (uMessage == eWORK || random() % 2 == 0)
            {
                EXPECT_EQ(resS_OK, rOther.loop.PostAndWait(rOther, eCALL));
            }
        }

        SLoop loop{"object"};
        unsigned uSelf = 0;
        SObject* pAll = nullptr;
        std::minstd_rand random;
        // Plain numbers, as the code of an object runs on one thread at a time, even when another
        // thread acts for its own.
        unsigned auSent[uOBJECTS] = {};
        unsigned auReceived[uOBJECTS] = {};
    } aObjects[uOBJECTS];

    for (unsigned u = 0; u < uOBJECTS; ++u)
    {
        aObjects[u].uSelf = u;
        aObjects[u].pAll = aObjects;
        // Fixed seeds repeat the random numbers of each object; how the threads interleave still
        // differs.
        aObjects[u].random.seed(u + 1);
    }
    for (unsigned u = 0; u < uWORKS; ++u)
    {
        aObjects[u % uOBJECTS].loop.Post(aObjects[u % uOBJECTS], SObject::eWORK);
    }
    // The first round ends the work, the second the notes that it has sent.
    SMessageMgr nothing([](unsigned) {});
    for (unsigned u = 0; u < 2 * uOBJECTS; ++u)
    {
        aObjects[u % uOBJECTS].loop.PostAndWait(nothing);
    }
    for (unsigned uFrom = 0; uFrom < uOBJECTS; ++uFrom)
    {
        for (unsigned uTo = 0; uTo < uOBJECTS; ++uTo)
        {
            // Notes lost at the end leave no gap in the numbers, so the totals are compared too.
            EXPECT_EQ(aObjects[uFrom].auSent[uTo], aObjects[uTo].auReceived[uFrom]);
        }
    }
}

TEST(CServicingThread, UsesNoProcessorTimeWhenIdle)
{
    SLoop loop("idle");
    pthread_t thread;
    SMessageMgr getThread([&](unsigned) { thread = pthread_self(); });
    loop.PostAndWait(getThread);
    clockid_t clock;
    // This clock counts the processor time of that one thread, so load from the rest of the
    // process stays out.
    ASSERT_EQ(0, pthread_getcpuclockid(thread, &clock));
    const auto getMicroseconds = [&] {
        timespec time;
        clock_gettime(clock, &time);
        return time.tv_sec * 1'000'000 + time.tv_nsec / 1000;
    };
    CTimer::ms_semWait.Wait(20); // It goes to sleep.
    const auto nBefore = getMicroseconds();
    CTimer::ms_semWait.Wait(200);
    // In microseconds: less than 0.25% of the 200 ms, so a thread that spins instead of sleeping
    // fails.
    EXPECT_LT(getMicroseconds() - nBefore, 500);
}

// Whether the thread waits for something; a moment's sleep on the way there does not count.
static bool IsAsleep(int nOsThreadId)
{
    for (int n = 0; n < 5; ++n)
    {
        // The fields are the number, the name in brackets and the state; reading word by word
        // needs a thread name without spaces. 'S' is a sleep that a signal can interrupt.
        std::ifstream file("/proc/self/task/" + std::to_string(nOsThreadId) + "/stat");
        std::string strNumber, strName, strState;
        file >> strNumber >> strName >> strState;
        if (strState != "S")
        {
            return false;
        }
        CTimer::ms_semWait.Wait(1);
    }
    return true;
}

TEST(CServicingThread, GivesBackWhatWasPostedAndNeverServed)
{
    SMessageMgr mgr([](unsigned) { FAIL(); });
    CEComPtr<IMessageService> messages;
    ASSERT_EQ(resS_OK, messages.CreateInstance(CLSID_CServicingThread));

    CMarshaler* pParams = CPool<CMarshaler>::New(); // The pool checks at the end that nothing is out.
    *pParams << 1;
    EXPECT_EQ(resS_OK, messages->PostMessage(&mgr, false, 0, pParams));

    std::atomic<int> nWaiter = 0;
    // The raw pointer holds no reference, so the Reset below lets go of the last one while the
    // waiter is still inside its call.
    std::jthread waiter([&mgr, &nWaiter, pMessages = messages.Get()] {
        nWaiter = gettid();
        EXPECT_EQ(resFE_INVALID_STATE, pMessages->PostMessage(&mgr, true, 0, nullptr));
    });
    while (nWaiter == 0 || !IsAsleep(nWaiter))
    {
    }
    // Nobody has activated the thread, so letting go has to end the wait with resFE_INVALID_STATE
    // and return pParams to its pool.
    messages.Reset();
}

TEST(CServicingThread, TellsItsCallerWhenItHoldsTheLastReference)
{
    CEComPtr<IActivationService> activation;
    ASSERT_EQ(resS_OK, activation.CreateInstance(CLSID_CServicingThread));
    CEComPtr<IActivationService> other = activation;
    bool bLastReference = true;
    EXPECT_EQ(resS_OK, activation->Activate(0, &bLastReference));
    EXPECT_FALSE(bLastReference);

    std::jthread releaser([&] { other.Reset(); });
    // The other reference may go before this call or during it; either way the caller has to be
    // told.
    EXPECT_EQ(resS_OK, activation->Activate(uPATIENCE_MS, &bLastReference));
    EXPECT_TRUE(bLastReference);
}

// Timers

TEST(CServicingThread, KeepsATimerThatItsOwnExpiryStartedAnew)
{
    SLoop loop;
    unsigned uExpired = 0;
    STimerMgr mgr([&](bool bStopped, unsigned uTimer) {
        // The first two expiries start timer 7 anew from its own callback and the third does not.
        // Clearing the timer after the callback would drop the new one.
        if (!bStopped && ++uExpired < 3)
        {
            loop.timers->StartTimer(&mgr, uTimer, 0, nullptr, ITimerService::eONCE);
        }
    });
    loop.timers->StartTimer(&mgr, 7, 0, nullptr, ITimerService::eONCE);
    EXPECT_TRUE(loop.TurnUntil([&] { return uExpired == 3; }));
    loop.Turn(20);
    EXPECT_EQ(3u, uExpired);
}

TEST(CServicingThread, HasOneTimerOfANumberWhenTheStoppedCallbackStartsItToo)
{
    SLoop loop;
    std::string strEvents;
    STimerMgr mgr([&](bool bStopped, unsigned) {
        strEvents += bStopped ? 's' : 'e';
        if (strEvents == "s")
        {
            loop.timers->StartTimer(&mgr, 1, 5, nullptr, ITimerService::eONCE);
        }
    });
    loop.timers->StartTimer(&mgr, 1, 1000, nullptr, ITimerService::eONCE);
    // Stops the first timer, whose 's' callback starts number 1 with 5 ms in the middle of this
    // call. One of the two has to replace the other without a callback, or a second 's' or 'e'
    // would follow.
    loop.timers->StartTimer(&mgr, 1, 10, nullptr, ITimerService::eONCE);
    EXPECT_TRUE(loop.TurnUntil([&] { return strEvents == "se"; }));
    loop.Turn(20);
    EXPECT_EQ("se", strEvents);
}

TEST(CServicingThread, StopsAllTimersOfAManagerButThoseItStartsThen)
{
    SLoop loop;
    STimerMgr other([](bool, unsigned) { FAIL(); });
    std::vector<unsigned> vecStopped;
    STimerMgr mgr([&](bool bStopped, unsigned uTimer) {
        EXPECT_TRUE(bStopped);
        vecStopped.push_back(uTimer);
        loop.timers->StartTimer(&mgr, uTimer + 10, 100'000, nullptr, ITimerService::eONCE);
    });
    loop.timers->StartTimer(&other, 1, 100'000, nullptr, ITimerService::eONCE);
    for (const unsigned uTimer : {1, 3, 2})
    {
        loop.timers->StartTimer(&mgr, uTimer, 100'000, nullptr, ITimerService::eONCE);
    }
    loop.timers->StopAllTimers(&mgr);
    // The latest start comes first: 1, 3, 2 gives 2, 3, 1. The callbacks start 12, 13 and 11 in
    // that order, so the second stop gives 11, 13, 12. Were the new ones stopped as well, the
    // first call would find no end.
    EXPECT_EQ((std::vector<unsigned>{2, 3, 1}), vecStopped);
    vecStopped.clear();
    loop.timers->StopAllTimers(&mgr);
    EXPECT_EQ((std::vector<unsigned>{11, 13, 12}), vecStopped);
}

TEST(CServicingThread, TellsOnceThatAnExponentialTimerHasReachedItsEnd)
{
    SLoop loop("timers");
    CBinarySemaphore semEnded(0);
    std::string strEvents;
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    std::vector<uint64_t> vecTimes;
    STimerMgr mgr([&](bool bStopped, unsigned) {
        strEvents += bStopped ? 's' : 'e';
        vecTimes.push_back(CTimer::GetSystemUpTimeMs() - uStartMs);
        if (bStopped)
        {
            semEnded.Signal();
        }
    });
    // From another thread: the call returns when the timer runs.
    EXPECT_EQ(resS_OK, loop.timers->StartTimer(&mgr, 0, 10, 80, 2, 1, true, nullptr, ITimerService::eAFTER_SERVICE));
    ASSERT_TRUE(semEnded.Wait(uPATIENCE_MS));
    EXPECT_EQ("eeees", strEvents);
    // Periods of 10, 20, 40 and 80 ms add up to 10, 30, 70 and 150. Upper bounds could fail on a
    // busy machine.
    constexpr uint64_t auEARLIEST_MS[] = {10, 30, 70, 150};
    for (size_t u = 0; u < 4; ++u)
    {
        // Both times are whole milliseconds, so their difference may come out 1 too small.
        EXPECT_GE(vecTimes[u] + 1, auEARLIEST_MS[u]);
    }
}

TEST(CServicingThread, RefusesTimersThatMakeNoSense)
{
    struct SCase
    {
        const char* pszName;
        uint64_t uInitialMs, uFinalMs;
        unsigned uMultBy, uDivBy, uPeriodicity;
    };
    // Each row is wrong in one value, and its name is printed when that value is accepted.
    constexpr SCase astCASES[] = {
        {"divisor 0", 1, 2, 2, 0, 1},           {"multiplier 256", 1, 2, 256, 1, 1}, {"divisor 256", 1, 2, 1, 256, 1},
        {"final below initial", 2, 1, 2, 1, 1}, {"periodicity 0", 1, 2, 2, 1, 0},    {"periodicity 4", 1, 2, 2, 1, 4},
    };
    SLoop loop;
    STimerMgr mgr([](bool, unsigned) { FAIL(); });
    for (const SCase& rCase : astCASES)
    {
        EXPECT_EQ(resFE_INVALID_ARGUMENT,
                  loop.timers->StartTimer(&mgr, 0, rCase.uInitialMs, rCase.uFinalMs, rCase.uMultBy, rCase.uDivBy, false,
                                          nullptr, rCase.uPeriodicity))
            << rCase.pszName;
    }
    EXPECT_EQ(resFE_INVALID_ARGUMENT, loop.timers->StartTimer(nullptr, 0, 1, nullptr, ITimerService::eONCE));
}

// Sockets

TEST(CServicingThread, ReportsASocketEventOnceUntilItIsEnabledAgain)
{
    struct SSocketMgr : ISocketServiceMgr
    {
        void EvSocketServiceMgrAwaken(int, unsigned uEvents, void* pOpaque) override
        {
            EXPECT_EQ(unsigned{eSOCKET_READABLE}, uEvents);
            EXPECT_EQ(this, pOpaque);
            semAwaken.Signal();
        }
        CSemaphore semAwaken{0, 10};
    } mgr;

    int anSockets[2];
    ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM, 0, anSockets));
    SLoop loop("sockets");
    EXPECT_EQ(resS_OK, loop.sockets->RegisterSocket(anSockets[0], &mgr, &mgr));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, loop.sockets->RegisterSocket(anSockets[0], &mgr, nullptr));
    EXPECT_EQ(resS_OK, loop.sockets->EnableEventsDetection(anSockets[0], eSOCKET_READABLE));
    EXPECT_EQ(1, write(anSockets[1], "x", 1));
    EXPECT_TRUE(mgr.semAwaken.Wait(uPATIENCE_MS));
    // The byte is still unread, so the socket stays readable; the report itself has switched the
    // detection off until it is enabled again.
    EXPECT_FALSE(mgr.semAwaken.Wait(20));
    loop.sockets->EnableEventsDetection(anSockets[0], eSOCKET_READABLE);
    EXPECT_TRUE(mgr.semAwaken.Wait(uPATIENCE_MS));

    // Somebody's mistake must not silence the thread.
    char c;
    // Drained first, so enabling reports nothing and the detection is still on when the descriptor
    // is closed.
    EXPECT_EQ(1, read(anSockets[0], &c, 1));
    loop.sockets->EnableEventsDetection(anSockets[0], eSOCKET_READABLE);
    close(anSockets[0]);
    close(anSockets[1]);
    SMessageMgr nothing([](unsigned) {});
    EXPECT_EQ(resS_OK, loop.PostAndWait(nothing));
    EXPECT_EQ(resS_OK, loop.PostAndWait(nothing));

    // Closing the descriptor did not undo its registration: the opaque pointer is still handed
    // back.
    void* pOpaque = nullptr;
    EXPECT_EQ(resS_OK, loop.sockets->UnregisterSocket(anSockets[0], &pOpaque));
    EXPECT_EQ(&mgr, pOpaque);
}

} // namespace JxTech
