#pragma once

#include "IsdnBase/CIsdnTimerMux.h"

#include <algorithm>
#include <list>

namespace JxTech
{

// The running timers of one state machine, each known by a KEY that has ==. The multiplexer outlives it.
template <class KEY>
class CIsdnTimers final : private IIsdnTimerMux
{
public:
    // The timer has stopped by the time that fnExpired hears of it.
    CIsdnTimers(CIsdnTimerMux& rMux, std::function<void(const KEY&)> fnExpired)
        : m_rMux(rMux), m_fnExpired(std::move(fnExpired))
    {
    }
    ~CIsdnTimers()
    {
        StopIf([](const KEY&) { return true; });
    }
    CIsdnTimers(const CIsdnTimers&) = delete;
    CIsdnTimers& operator=(const CIsdnTimers&) = delete;

    // False when it runs already, and so runs on, or when the duration is negative: a timer that is not used.
    bool Start(const KEY& rKey, int nDurationMs)
    {
        if (nDurationMs < 0 || IsRunning(rKey))
        {
            return false;
        }
        SRecord& rRecord = m_lstRecords.emplace_back(SRecord{rKey, 0});
        rRecord.m_uEvent = m_rMux.AddTimerEvent(*this, nDurationMs, &rRecord);
        return true;
    }

    void Stop(const KEY& rKey)
    {
        StopIf([&](const KEY& rOther) { return rOther == rKey; });
    }

    template <class PREDICATE>
    void StopIf(PREDICATE matches)
    {
        m_lstRecords.remove_if([&](const SRecord& rRecord) {
            const bool bMatches = matches(rRecord.m_key);
            if (bMatches)
            {
                m_rMux.DeleteTimerEvent(rRecord.m_uEvent);
            }
            return bMatches;
        });
    }

    bool IsRunning(const KEY& rKey) const
    {
        return std::ranges::any_of(m_lstRecords, [&](const SRecord& rRecord) { return rRecord.m_key == rKey; });
    }

private:
    struct SRecord
    {
        KEY m_key;
        uint64_t m_uEvent;
    };

    void OnTimerEvent(void* pOpaque) override
    {
        const KEY key = static_cast<SRecord*>(pOpaque)->m_key;
        m_lstRecords.remove_if([pOpaque](const SRecord& rRecord) { return &rRecord == pOpaque; });
        m_fnExpired(key);
    }

    CIsdnTimerMux& m_rMux;
    const std::function<void(const KEY&)> m_fnExpired;
    std::list<SRecord> m_lstRecords;
};

} // namespace JxTech
