#pragma once

#include "Basic/Result.h"
#include "Kernel/CSemaphore.h"

namespace JxTech
{

inline constexpr uint64_t uMS_PER_SECOND = 1000;

// The clock of every time-out, and a periodic wait for polling loops.
class CTimer
{
public:
    // Milliseconds since the unit booted; the wall clock does not move it.
    static uint64_t GetSystemUpTimeMs();

    // Never signalled: ms_semWait.Wait(ms) is the process's sleep.
    static constinit inline const CBinarySemaphore ms_semWait{0};

    CTimer() = default;
    CTimer(const CTimer&) = delete;
    CTimer& operator=(const CTimer&) = delete;

    // False while a cyclic wait runs on this object, and for a period of 0.
    bool StartCyclicWait(uint64_t uPeriodMs);
    // Waits for the next tick; false once StopCyclicWait ended it. When late it answers at once; with
    // bRealign the missed ticks are dropped, else made up.
    bool CyclicWait(bool bRealign);
    void StopCyclicWait(); // From any thread.

private:
    uint64_t m_uLastTickMs = 0;
    uint64_t m_uPeriodMs = 0;
    CBinarySemaphore m_semStopped{1};
};

// Lets trace lines show the up-time.
JxResult InitializeJxTraceKernel();

} // namespace JxTech
