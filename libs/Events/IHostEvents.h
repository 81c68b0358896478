#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by C8021XClientMgr, CConfService, CCwmpService, CSipEpService.
class IHostEvents : public IVornEvents
{
public:
    // The clock is set, or no longer so; it has moved by this much. One that was set and only jumps raises nothing.
    virtual void EvTimeSynchronizationChangedA(uint32_t uDays, uint32_t uMilliseconds, bool bSynchronized) {}
};

class CHostEventDispatcher final : public CVornEventDispatcher<IHostEvents>
{
public:
    void EvTimeSynchronizationChangedA(uint32_t uDays, uint32_t uMilliseconds, bool bSynchronized) override
    {
        m_last.Set({uDays, uMilliseconds, bSynchronized});
        Raise(&IHostEvents::EvTimeSynchronizationChangedA, uDays, uMilliseconds, bSynchronized);
    }

    // False, and the outputs stay, before the first event.
    bool GetLastTimeSynchronizationChange(uint32_t& ruDays, uint32_t& ruMilliseconds, bool& rbSynchronized) const
    {
        SChange stChange;
        if (!m_last.Get(stChange))
        {
            return false;
        }
        ruDays = stChange.m_uDays;
        ruMilliseconds = stChange.m_uMilliseconds;
        rbSynchronized = stChange.m_bSynchronized;
        return true;
    }

private:
    struct SChange
    {
        uint32_t m_uDays;
        uint32_t m_uMilliseconds;
        bool m_bSynchronized;
    };

    CVornLastValue<SChange> m_last;
};

} // namespace JxTech
