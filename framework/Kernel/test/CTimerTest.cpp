#include "Kernel/CTimer.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <thread>

using namespace JxTech;

namespace
{

TEST(CTimer, ClockCountsFromTheBoot)
{
    double dSeconds = 0;
    const uint64_t uUpTimeMs = CTimer::GetSystemUpTimeMs();
    std::ifstream("/proc/uptime") >> dSeconds;
    EXPECT_NEAR(uUpTimeMs / 1000.0, dSeconds, 10);
}

TEST(CTimer, CyclicWaitDropsMissedTicksWhenItRealigns)
{
    const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
    CTimer timer;
    ASSERT_TRUE(timer.StartCyclicWait(50));
    EXPECT_FALSE(timer.StartCyclicWait(50));
    EXPECT_TRUE(timer.CyclicWait(true));
    EXPECT_GE(CTimer::GetSystemUpTimeMs() + 1, uStartMs + 50);

    // The late call serves the tick at 300, so the next one is at 350.
    CTimer::ms_semWait.Wait(225);
    EXPECT_TRUE(timer.CyclicWait(true));
    EXPECT_TRUE(timer.CyclicWait(true));
    EXPECT_GE(CTimer::GetSystemUpTimeMs() + 1, uStartMs + 350);
}

TEST(CTimer, CyclicWaitMakesUpMissedTicksWithoutSleeping)
{
    const auto countSleeps = [] {
        rusage stUsage;
        getrusage(RUSAGE_THREAD, &stUsage);
        return stUsage.ru_nvcsw;
    };
    CTimer timer;
    ASSERT_TRUE(timer.StartCyclicWait(5));
    CTimer::ms_semWait.Wait(210);

    const long nBefore = countSleeps();
    for (int nTick = 0; nTick < 40; ++nTick)
    {
        EXPECT_TRUE(timer.CyclicWait(false));
    }
    EXPECT_LT(countSleeps() - nBefore, 20);
}

TEST(CTimer, StopEndsTheWaitWheneverItComes)
{
    CTimer timer;
    EXPECT_FALSE(timer.CyclicWait(true));
    EXPECT_FALSE(timer.StartCyclicWait(0));

    ASSERT_TRUE(timer.StartCyclicWait(600'000));
    std::thread thread([&] { timer.StopCyclicWait(); });
    EXPECT_FALSE(timer.CyclicWait(true));
    thread.join();
    EXPECT_FALSE(timer.CyclicWait(true)) << "a stop between two waits";
    EXPECT_TRUE(timer.StartCyclicWait(1));
    EXPECT_TRUE(timer.CyclicWait(true));
}

} // namespace
