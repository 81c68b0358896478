/*
 * Checks how the ring manager spreads rings over a cadence and what it builds for a splash. The
 * first test adds ports one after another, since an offset depends on the rings already inserted,
 * and repeats itself if the machine was too slow.
 */
#include "LineChips/CRingManager.h"
#include "Kernel/CTimer.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CRingManager, PutsARingIntoThePausesOfTheOthers)
{
    CRingManager manager(4);
    manager.UpdateRingInfo(0, 2000, 4000, 0, 0, 0, 0, 0, 0);
    const auto ring = [&](unsigned uPort, int nGroup, unsigned uDelayMs = 0) {
        auto pInfo = manager.GetRingInfo(0);
        const unsigned uOffsetMs = manager.ComputeRingDelayOffset(uPort, nGroup, pInfo.get(), uDelayMs, 0, 0);
        manager.InsertRingInfo(uPort, std::move(pInfo));
        return uOffsetMs;
    };
    const auto run = [&] {
        // A braced list is evaluated from left to right, so the ports enter in the order 0 to 3.
        std::vector<unsigned> vecOffsets{ring(0, 1), ring(1, 2), ring(2, -1), ring(3, 1, 500)};
        for (unsigned uPort = 0; uPort < 4; ++uPort)
        {
            // Empties the manager, so that a repeated run starts from the same state.
            EXPECT_TRUE(manager.RemoveRingInfo(uPort, false));
        }
        return vecOffsets;
    };

    // Until all four have begun within half a slot.
    std::vector<unsigned> vecOffsets;
    uint64_t uStartMs = 0;
    do
    {
        uStartMs = CTimer::GetSystemUpTimeMs();
        vecOffsets = run();
    }
    while (CTimer::GetSystemUpTimeMs() - uStartMs >= 25);
    // A cycle is 2000 + 4000 = 6000 ms, which holds three rings of 2000 ms, at 0, 2000 and 4000.
    EXPECT_EQ((std::vector<unsigned>{0, 2000, 4000, 1500}), vecOffsets);
    EXPECT_TRUE(manager.RemoveRingInfo(0, true));
}

TEST(CRingManager, ASplashRingsOnce)
{
    CRingManager manager(1);
    manager.UpdateRingInfo(1, 500, 100, 0, 0, 0, 0, 0, 0);
    const auto pInfo = manager.GetRingInfo(1);
    EXPECT_EQ(10 + 1311u, pInfo->m_repeating.size());
    EXPECT_EQ(2000u, pInfo->m_uMaxDelayMs);
}

} // namespace JxTech
