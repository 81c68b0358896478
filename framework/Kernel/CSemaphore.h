#pragma once

#include <atomic>
#include <cstdint>

namespace JxTech
{

// A counting semaphore with a maximum. Waits are measured by the monotonic clock.
//
// Whoever waited may destroy it as soon as Wait has returned: Signal touches nothing afterwards. It takes
// no lock, so a real-time thread that signals never waits for a slower one.
class CSemaphore
{
public:
    static constexpr uint64_t uFOREVER = 0xFFFFFFFFFFFFFFFF;

    constexpr CSemaphore(unsigned uInitialCount, unsigned uMaximumCount)
        : m_uState(uInitialCount), m_uMaximum(uMaximumCount < uSOMEBODY_WAITS ? uMaximumCount : uSOMEBODY_WAITS - 1)
    {
    }
    CSemaphore(const CSemaphore&) = delete;
    CSemaphore& operator=(const CSemaphore&) = delete;

    // At its maximum the count stays. With bYield the caller then gives the processor away.
    void Signal(bool bYield = false) const;

    void Wait() const { Wait(uFOREVER); }
    // Whether the semaphore was taken within the time; 0 tries once.
    bool Wait(uint64_t uMilliseconds) const;

private:
    static constexpr uint32_t uSOMEBODY_WAITS = 0x80000000;

    bool TryTake() const;

    mutable std::atomic<uint32_t> m_uState; // The count, and a bit that asks Signal to wake the sleepers.
    const uint32_t m_uMaximum;
};

class CBinarySemaphore : public CSemaphore
{
public:
    constexpr explicit CBinarySemaphore(unsigned uInitialCount) : CSemaphore(uInitialCount, 1) {}
};

} // namespace JxTech
