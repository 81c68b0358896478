#pragma once

#include <cstdint>
#include <pthread.h>

namespace JxTech
{

// A counting semaphore with a maximum. Waits are measured by the monotonic clock.
//
// Whoever waited may destroy it as soon as Wait has returned: Signal touches nothing afterwards.
class CSemaphore
{
public:
    static constexpr uint64_t uFOREVER = 0xFFFFFFFFFFFFFFFF;

    CSemaphore(unsigned uInitialCount, unsigned uMaximumCount);
    ~CSemaphore();
    CSemaphore(const CSemaphore&) = delete;
    CSemaphore& operator=(const CSemaphore&) = delete;

    // At its maximum the count stays. With bYield the caller then gives the processor away.
    void Signal(bool bYield = false) const;

    void Wait() const;
    // Whether the semaphore was taken within the time; 0 tries once.
    bool Wait(uint64_t uMilliseconds) const;

private:
    mutable pthread_mutex_t m_mutex;
    mutable pthread_cond_t m_condition;
    mutable unsigned m_uCount;
    const unsigned m_uMaximum;
};

class CBinarySemaphore : public CSemaphore
{
public:
    explicit CBinarySemaphore(unsigned uInitialCount) : CSemaphore(uInitialCount, 1) {}
};

} // namespace JxTech
