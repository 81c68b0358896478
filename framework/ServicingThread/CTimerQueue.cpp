#include "ServicingThread/CTimerQueue.h"

#include <algorithm>

namespace JxTech
{

bool STimer::StepPeriod()
{
    if (m_uPeriodMs == m_uFinalMs)
    {
        return true;
    }
    // The quotient comes first, so that the product of a long period stays within 64 bits.
    uint64_t uNextMs;
    if (__builtin_mul_overflow(m_uPeriodMs / m_uDivBy, m_uMultBy, &uNextMs))
    {
        uNextMs = UINT64_MAX;
    }
    m_uPeriodMs = std::min(AddMs(uNextMs, m_uPeriodMs % m_uDivBy * m_uMultBy / m_uDivBy), m_uFinalMs);
    return false;
}

bool STimer::Advance(uint64_t uNowMs)
{
    bool bWasFinal = m_bExponential && StepPeriod();
    if (bWasFinal && m_bStopAtFinal)
    {
        return false;
    }

    switch (m_uPeriodicity)
    {
    case ITimerService::eAFTER_SERVICE:
        m_uExpiryMs = AddMs(uNowMs, m_uPeriodMs);
        return true;

    case ITimerService::eAFTER_DEADLINE:
        m_uExpiryMs = AddMs(m_uExpiryMs, m_uPeriodMs);
        return true;

    case ITimerService::eON_GRID:
        break;

    default:
        return false;
    }

    if (!m_bExponential)
    {
        m_uExpiryMs = m_uPeriodMs == 0 ? uNowMs : AddMs(uNowMs, m_uPeriodMs - (uNowMs - m_uExpiryMs) % m_uPeriodMs);
        return true;
    }

    m_uExpiryMs = AddMs(m_uExpiryMs, m_uPeriodMs);
    while (m_uExpiryMs < uNowMs)
    {
        const uint64_t uFormerMs = m_uPeriodMs;
        bWasFinal = StepPeriod();
        if (m_uPeriodMs == 0)
        {
            m_uExpiryMs = uNowMs;
        }
        else if (m_uPeriodMs == uFormerMs)
        {
            // The grid is even from here on: all missed periods at once.
            const uint64_t uMissed = (uNowMs - m_uExpiryMs - 1) / m_uPeriodMs + 1;
            m_uExpiryMs = AddMs(m_uExpiryMs, uMissed * m_uPeriodMs);
        }
        else
        {
            m_uExpiryMs = AddMs(m_uExpiryMs, m_uPeriodMs);
        }
    }
    return !(bWasFinal && m_bStopAtFinal);
}

void CTimerQueue::Insert(const STimer& rTimer)
{
    STimer former;
    Remove(rTimer.m_pMgr, rTimer.m_uTimer, former);
    const auto it = m_mapTimers.emplace(GetIdentity(rTimer), rTimer).first;
    it->second.m_uSerial = m_uNextSerial++;
    m_setByExpiry.insert(&it->second);
}

bool CTimerQueue::Remove(ITimerServiceMgr* pMgr, unsigned uTimer, STimer& rRemoved)
{
    const auto it = m_mapTimers.find({reinterpret_cast<uintptr_t>(pMgr), uTimer});
    if (it == m_mapTimers.end())
    {
        return false;
    }
    rRemoved = it->second;
    Erase(it);
    return true;
}

bool CTimerQueue::RemoveYoungest(ITimerServiceMgr* pMgr, uint64_t uBeforeSerial, STimer& rRemoved)
{
    const uintptr_t uMgr = reinterpret_cast<uintptr_t>(pMgr);
    auto itYoungest = m_mapTimers.end();
    for (auto it = m_mapTimers.lower_bound({uMgr, 0}); it != m_mapTimers.end() && it->first.first == uMgr; ++it)
    {
        const uint64_t uSerial = it->second.m_uSerial;
        if (uSerial < uBeforeSerial && (itYoungest == m_mapTimers.end() || uSerial > itYoungest->second.m_uSerial))
        {
            itYoungest = it;
        }
    }
    if (itYoungest == m_mapTimers.end())
    {
        return false;
    }
    rRemoved = itYoungest->second;
    Erase(itYoungest);
    return true;
}

bool CTimerQueue::Rearm(const STimer& rServed, uint64_t uNowMs)
{
    const auto it = m_mapTimers.find(GetIdentity(rServed));
    if (it == m_mapTimers.end() || it->second.m_uSerial != rServed.m_uSerial)
    {
        return true;
    }

    STimer& rTimer = it->second;
    auto scheduled = m_setByExpiry.extract(&rTimer);
    if (!rTimer.Advance(uNowMs))
    {
        m_mapTimers.erase(it);
        return false;
    }
    rTimer.m_uSerial = m_uNextSerial++;
    m_setByExpiry.insert(std::move(scheduled));
    return true;
}

void CTimerQueue::Erase(CTimers::iterator it)
{
    m_setByExpiry.erase(&it->second);
    m_mapTimers.erase(it);
}

} // namespace JxTech
