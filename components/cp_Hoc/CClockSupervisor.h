#pragma once

#include "Time/CTime.h"

namespace JxTech
{

class CVornConfigurable;

// Tells the operator and the other services whether the clock can be trusted, and when it jumps.
class CClockSupervisor
{
public:
    explicit CClockSupervisor(const CVornConfigurable& rService) : m_rService(rService) {}

    static bool HasClockBeenSet(); // Any thread may ask.

    void Start();
    void OnTimeUpdated();

    bool IsSynchronized() const { return m_bSynchronized; }

private:
    const CVornConfigurable& m_rService;
    int64_t m_nAheadMs = 0; // Of the up-time. It stays the same until somebody moves the clock.
    bool m_bSynchronized = false;
};

} // namespace JxTech
