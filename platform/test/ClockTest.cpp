/*
 * Checks that CTick counts periods of 10 ms without losing any or running ahead of the clock, that
 * the function given to PlayBoard runs once for each of them, and that setting the clock of a
 * played board ends up in a file.
 */
#include "platform/Clock.h"

#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

uint64_t GetNowNs()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1'000'000'000ull + now.tv_nsec;
}

} // namespace

TEST(CTick, KeepsItsGridAndThePlayedBoardUpWithIt)
{
    uint32_t uPlayed = 0;
    PlayBoard([&] { ++uPlayed; });
    const uint64_t uFirstBeat = GetNowNs() / 10'000'000;
    CTick tick;
    uint32_t uPeriods = tick.Wait();

    // A caller that comes back late is told how much it missed.
    const timespec late = {0, 35'000'000};
    nanosleep(&late, nullptr);
    const uint32_t uMissed = tick.Wait();
    EXPECT_GE(uMissed, 3u);

    uPeriods += uMissed + tick.Wait();
    PlayBoard(nullptr);
    EXPECT_EQ(uPlayed, uPeriods);
    // Started at 1234 ms, the first beat is 123; after 7 periods the clock must have reached beat
    // 130, which is 1300 ms.
    EXPECT_GE(GetNowNs() / 10'000'000, uFirstBeat + uPeriods);
    tick.Wait();
    EXPECT_EQ(uPlayed, uPeriods);
}

TEST(SetMachineClock, NotesTheTimeOnAPlayedBoard)
{
    CBoardCopy board;
    EXPECT_EQ(SetMachineClock({1'000'000'000'000, 5}), 0);
    EXPECT_EQ(SetMachineClock({1'700'000'000, 5}), 0);
    // Only the seconds of the latest call are there; the 5 is left out.
    EXPECT_EQ(board.Read("/dev/clock"), "1700000000\n");
}
