/*
 * Gives the voice path its beat, moves the played board along with it, and sets the machine's
 * clock. A beat is a whole number of 10 ms periods on the monotonic clock. CTick::Wait sleeps to
 * the beat after the last one it saw and then calls, on its own thread, the function that
 * PlayBoard has stored under a mutex.
 */
#include "platform/Clock.h"

#include "platform/Root.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <mutex>
#include <string>

namespace JxTech
{

namespace
{

constexpr uint64_t uSECOND_NS = 1'000'000'000;
constexpr uint64_t uPERIOD_NS = CTick::uPERIOD_MS * 1'000'000ull;
// A board whose step takes longer than a period would never have caught up.
constexpr uint32_t uMOST_STEPS = 20;

struct SPlayedBoard
{
    std::mutex mutex;
    std::shared_ptr<std::function<void()>> spPeriod;
};

SPlayedBoard& GetPlayedBoard()
{
    // Not destroyed at exit, so a thread that still ticks by then finds a valid mutex.
    static SPlayedBoard& rBoard = *new SPlayedBoard;
    return rBoard;
}

uint64_t GetBeat()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return (now.tv_sec * uSECOND_NS + now.tv_nsec) / uPERIOD_NS;
}

} // namespace

CTick::CTick() : m_uLastBeat(GetBeat()) {}

uint32_t CTick::Wait()
{
    // An absolute time, so the caller's own work does not lengthen the period. If the last beat
    // was 100 and it is now beat 103, the goal of 1010 ms has passed, the sleep returns at once
    // and the answer is 3.
    const uint64_t uNextNs = (m_uLastBeat + 1) * uPERIOD_NS;
    const timespec next = {static_cast<time_t>(uNextNs / uSECOND_NS), static_cast<long>(uNextNs % uSECOND_NS)};
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &next, nullptr) == EINTR)
    {
    }

    const uint64_t uBeat = GetBeat();
    const uint32_t uPeriods = static_cast<uint32_t>(uBeat - m_uLastBeat);
    m_uLastBeat = uBeat;

    SPlayedBoard& rBoard = GetPlayedBoard();
    std::unique_lock lock(rBoard.mutex);
    // This copy keeps the function alive while it runs without the lock, so it may itself call
    // PlayBoard. The other side of this is that the old function can still run for a moment after
    // PlayBoard has returned.
    const std::shared_ptr<std::function<void()>> spPeriod = rBoard.spPeriod;
    lock.unlock();
    // After 35 periods the board makes 20 steps, while the caller is still told 35.
    for (uint32_t uPeriod = 0; spPeriod != nullptr && uPeriod < std::min(uPeriods, uMOST_STEPS); ++uPeriod)
    {
        (*spPeriod)();
    }
    return uPeriods;
}

void PlayBoard(std::function<void()> fnPeriod)
{
    std::shared_ptr<std::function<void()>> spPeriod;
    if (fnPeriod)
    {
        spPeriod = std::make_shared<std::function<void()>>(std::move(fnPeriod));
    }
    SPlayedBoard& rBoard = GetPlayedBoard();
    std::lock_guard lock(rBoard.mutex);
    // The old function moves into the local pointer, which outlives the lock, so it is destroyed
    // outside the mutex.
    rBoard.spPeriod.swap(spPeriod);
}

int SetMachineClock(const timespec& rTime)
{
    if (GetRoot().empty())
    {
        return clock_settime(CLOCK_REALTIME, &rTime);
    }
    const int nFd = open(RootedPath("/dev/clock").c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    if (nFd < 0)
    {
        return -1;
    }
    const std::string strSeconds = std::to_string(rTime.tv_sec) + "\n";
    const bool bWritten = write(nFd, strSeconds.data(), strSeconds.size()) == static_cast<ssize_t>(strSeconds.size());
    close(nFd);
    return bWritten ? 0 : -1;
}

} // namespace JxTech
