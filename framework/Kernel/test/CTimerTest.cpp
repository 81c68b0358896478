#include "Kernel/CTimer.h"

#include <fstream>
#include <gtest/gtest.h>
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

TEST(CTimer, CyclicWaitKeepsToItsGrid)
{
    constexpr uint64_t uPERIOD_MS = 100;
    constexpr uint64_t uSLACK_MS = 300; // Less than the ticks that are dropped or made up.
    for (const bool bRealign : {false, true})
    {
        CTimer timer;
        ASSERT_TRUE(timer.StartCyclicWait(uPERIOD_MS));
        EXPECT_FALSE(timer.StartCyclicWait(uPERIOD_MS));
        const uint64_t uStartMs = CTimer::GetSystemUpTimeMs();
        const auto expectReturnAt = [&](uint64_t uTickMs) {
            EXPECT_TRUE(timer.CyclicWait(bRealign));
            const uint64_t uAfterMs = CTimer::GetSystemUpTimeMs() - uStartMs;
            EXPECT_GE(uAfterMs + 1, uTickMs);
            EXPECT_LT(uAfterMs, uTickMs + uSLACK_MS);
        };

        expectReturnAt(100);
        CTimer::ms_semWait.Wait(550 - (CTimer::GetSystemUpTimeMs() - uStartMs));
        if (bRealign)
        {
            // Ticks 200 to 600 are dropped.
            expectReturnAt(550);
            expectReturnAt(700);
        }
        else
        {
            for (int nTick = 0; nTick < 4; ++nTick) // 200 to 500.
            {
                expectReturnAt(550);
            }
            expectReturnAt(600);
        }
    }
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
