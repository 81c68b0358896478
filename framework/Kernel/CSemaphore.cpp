#include "Kernel/CSemaphore.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <ctime>
#include <linux/futex.h>
#include <linux/time_types.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

// Sleeps while the word holds the value, at most to the point of the monotonic clock (null: for ever).
// Answers false once that has come.
bool SleepWhile(std::atomic<uint32_t>& ruWord, uint32_t uValue, const __kernel_old_timespec* pstDeadline)
{
    return syscall(SYS_futex, &ruWord, FUTEX_WAIT_BITSET_PRIVATE, uValue, pstDeadline, nullptr,
                   FUTEX_BITSET_MATCH_ANY) == 0 ||
           errno != ETIMEDOUT;
}

// The request takes 32 bits of seconds on a 32-bit processor. They do: this clock begins with the machine.
__kernel_old_timespec GetDeadline(uint64_t uMilliseconds)
{
    constexpr uint64_t uSECOND_NS = 1'000'000'000;
    timespec stNow;
    clock_gettime(CLOCK_MONOTONIC, &stNow);
    const uint64_t uNs = stNow.tv_nsec + uMilliseconds % 1000 * 1'000'000;
    const uint64_t uSeconds = stNow.tv_sec + uMilliseconds / 1000 + uNs / uSECOND_NS;
    return {static_cast<long>(std::min<uint64_t>(uSeconds, LONG_MAX)), static_cast<long>(uNs % uSECOND_NS)};
}

} // namespace

void CSemaphore::Signal(bool bYield) const
{
    uint32_t uState = m_uState.load(std::memory_order_relaxed);
    uint32_t uNewState;
    do
    {
        const uint32_t uCount = uState & ~uSOMEBODY_WAITS;
        uNewState = uCount < m_uMaximum ? uCount + 1 : uCount;
    }
    while (!m_uState.compare_exchange_weak(uState, uNewState, std::memory_order_release, std::memory_order_relaxed));

    // From here on the object may be gone; the kernel only looks for sleepers at its address.
    if ((uState & uSOMEBODY_WAITS) != 0)
    {
        syscall(SYS_futex, &m_uState, FUTEX_WAKE_PRIVATE, INT_MAX);
    }
    if (bYield)
    {
        sched_yield();
    }
}

bool CSemaphore::TryTake() const
{
    uint32_t uState = m_uState.load(std::memory_order_relaxed);
    while ((uState & ~uSOMEBODY_WAITS) != 0)
    {
        if (m_uState.compare_exchange_weak(uState, uState - 1, std::memory_order_acquire, std::memory_order_relaxed))
        {
            return true;
        }
    }
    return false;
}

bool CSemaphore::Wait(uint64_t uMilliseconds) const
{
    if (TryTake())
    {
        return true;
    }
    if (uMilliseconds == 0)
    {
        return false;
    }

    const bool bForever = uMilliseconds == uFOREVER;
    const __kernel_old_timespec stDeadline = bForever ? __kernel_old_timespec{} : GetDeadline(uMilliseconds);
    bool bInTime = true;
    while (bInTime)
    {
        uint32_t uNobody = 0;
        if (m_uState.compare_exchange_strong(uNobody, uSOMEBODY_WAITS, std::memory_order_relaxed) ||
            uNobody == uSOMEBODY_WAITS)
        {
            bInTime = SleepWhile(m_uState, uSOMEBODY_WAITS, bForever ? nullptr : &stDeadline);
        }
        if (TryTake())
        {
            return true;
        }
    }
    return false;
}

} // namespace JxTech
