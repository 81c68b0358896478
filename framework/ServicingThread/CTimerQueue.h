#pragma once

#include "ServicingThread/IServicingThread.h"

#include <map>
#include <memory_resource>
#include <set>

namespace JxTech
{

// "For ever" stays for ever, whatever is added.
constexpr uint64_t AddMs(uint64_t uTimeMs, uint64_t uMs)
{
    return uMs > UINT64_MAX - uTimeMs ? UINT64_MAX : uTimeMs + uMs;
}

struct STimer
{
    ITimerServiceMgr* m_pMgr;
    unsigned m_uTimer;
    void* m_pOpaque;
    unsigned m_uPeriodicity;
    uint64_t m_uExpiryMs;
    uint64_t m_uPeriodMs;

    // Of an exponential timer: each period is the former one times m_uMultBy / m_uDivBy.
    bool m_bExponential = false;
    bool m_bStopAtFinal = false;
    uint8_t m_uMultBy = 1;
    uint8_t m_uDivBy = 1;
    uint64_t m_uFinalMs = 0;

    // Tells a timer from a later one of the same manager and number.
    uint64_t m_uSerial = 0;

    // Sets the next expiry; false when there is none.
    bool Advance(uint64_t uNowMs);

private:
    bool StepPeriod(); // Whether the final period had been reached before.
};

// The timers of one servicing thread by deadline; among equal ones by their manager's address and number.
//
// The nodes come from a pool that keeps what it has grown to. Only the servicing thread touches it.
class CTimerQueue
{
public:
    // Null when there is none.
    const STimer* GetNext() const { return m_setByExpiry.empty() ? nullptr : *m_setByExpiry.begin(); }

    // Replaces a timer of the same manager and number.
    void Insert(const STimer& rTimer);

    // These hand out what they removed.
    bool Remove(ITimerServiceMgr* pMgr, unsigned uTimer, STimer& rRemoved);
    // The manager's youngest timer that is older than the serial number.
    bool RemoveYoungest(ITimerServiceMgr* pMgr, uint64_t uBeforeSerial, STimer& rRemoved);

    // Puts a timer whose expiry was served at its next one. False when it has none and is gone; a timer that
    // was stopped or started anew meanwhile is left alone.
    bool Rearm(const STimer& rServed, uint64_t uNowMs);

    uint64_t GetNextSerial() const { return m_uNextSerial; }

private:
    using CIdentity = std::pair<uintptr_t, unsigned>;
    static CIdentity GetIdentity(const STimer& rTimer)
    {
        return {reinterpret_cast<uintptr_t>(rTimer.m_pMgr), rTimer.m_uTimer};
    }

    struct SExpiresFirst
    {
        bool operator()(const STimer* pA, const STimer* pB) const
        {
            return pA->m_uExpiryMs != pB->m_uExpiryMs ? pA->m_uExpiryMs < pB->m_uExpiryMs
                                                      : GetIdentity(*pA) < GetIdentity(*pB);
        }
    };
    using CTimers = std::pmr::map<CIdentity, STimer>;

    void Erase(CTimers::iterator it);

    std::pmr::unsynchronized_pool_resource m_memory;
    CTimers m_mapTimers{&m_memory};
    std::pmr::set<const STimer*, SExpiresFirst> m_setByExpiry{&m_memory};
    uint64_t m_uNextSerial = 1;
};

} // namespace JxTech
