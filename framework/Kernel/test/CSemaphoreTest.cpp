#include "Kernel/CSemaphore.h"

#include "Basic/CMutex.h"
#include "Kernel/CTimer.h"

#include <gtest/gtest.h>
#include <memory>
#include <thread>
#include <vector>

using namespace JxTech;

namespace
{

TEST(CSemaphore, CountsUpToItsMaximum)
{
    CSemaphore sem(1, 2);
    sem.Signal();
    sem.Signal();
    EXPECT_TRUE(sem.Wait(0));
    EXPECT_TRUE(sem.Wait(0));
    EXPECT_FALSE(sem.Wait(0));
}

TEST(CSemaphore, TimedWaitTakesItsTime)
{
    const CBinarySemaphore sem(0);
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    EXPECT_FALSE(sem.Wait(1030));
    EXPECT_GE(CTimer::GetSystemUpTimeMs() - uStartMs, 1030u);

    std::thread thread([&] { sem.Signal(true); });
    EXPECT_TRUE(sem.Wait(CSemaphore::uFOREVER - 1));
    thread.join();
}

TEST(CSemaphore, NoSignalIsLostAmongManyThreads)
{
    constexpr unsigned uTHREADS = 4;
    constexpr unsigned uROUNDS = 20'000;
    const CSemaphore sem(0, uTHREADS * uROUNDS);
    std::vector<std::thread> vecThreads;
    for (unsigned uThread = 0; uThread < uTHREADS; ++uThread)
    {
        vecThreads.emplace_back([&] {
            for (unsigned uRound = 0; uRound < uROUNDS; ++uRound)
            {
                sem.Signal();
            }
        });
        vecThreads.emplace_back([&] {
            for (unsigned uRound = 0; uRound < uROUNDS; ++uRound)
            {
                sem.Wait();
            }
        });
    }
    for (std::thread& rThread : vecThreads)
    {
        rThread.join();
    }
    EXPECT_FALSE(sem.Wait(0));
}

TEST(CSemaphore, WhoeverWaitedMayDestroyIt)
{
    for (int nRound = 0; nRound < 2000; ++nRound)
    {
        auto upsem = std::make_unique<CBinarySemaphore>(0);
        std::thread thread([psem = upsem.get()] { psem->Signal(); });
        upsem->Wait();
        upsem.reset();
        thread.join();
    }
}

TEST(CMutex, BelongsToItsThreadUntilTheLastUnlock)
{
    const CMutex amutexes[] = {CMutex(), CMutex(CMutex::EProtocol::ePRIORITY_INHERITANCE)};
    for (const CMutex& rMutex : amutexes)
    {
        std::atomic<bool> bHeld{true};
        const CBinarySemaphore semStarted(0);
        rMutex.Lock();
        rMutex.Lock();
        std::thread thread([&] {
            semStarted.Signal();
            CMutexLock lock(rMutex);
            EXPECT_FALSE(bHeld);
        });
        semStarted.Wait();
        rMutex.Unlock();
        CTimer::ms_semWait.Wait(20); // A chance for the thread to get in too early.
        bHeld = false;
        rMutex.Unlock();
        thread.join();
    }
}

} // namespace
