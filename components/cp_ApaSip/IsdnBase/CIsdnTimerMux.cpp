#include "IsdnBase/CIsdnTimerMux.h"

#include "Kernel/CTimer.h"

#include <algorithm>

namespace JxTech
{

CIsdnTimerMux::CIsdnTimerMux() : m_fnClock([] { return CTimer::GetSystemUpTimeMs(); }) {}

uint64_t CIsdnTimerMux::AddTimerEvent(IIsdnTimerMux& rClient, int nDurationMs, void* pOpaque)
{
    const uint64_t uDeadlineMs = m_fnClock() + nDurationMs;
    const auto itLater = std::ranges::upper_bound(m_vecTimers, uDeadlineMs, {}, &STimer::m_uDeadlineMs);
    m_vecTimers.insert(itLater, {m_uNextId, &rClient, uDeadlineMs, pOpaque});
    return m_uNextId++;
}

void CIsdnTimerMux::DeleteTimerEvent(uint64_t uId)
{
    std::erase_if(m_vecTimers, [uId](const STimer& rstTimer) { return rstTimer.m_uId == uId; });
}

std::optional<int> CIsdnTimerMux::GetNextTimerEvent() const
{
    if (m_vecTimers.empty())
    {
        return std::nullopt;
    }
    const uint64_t uDeadlineMs = m_vecTimers.front().m_uDeadlineMs;
    return static_cast<int>(uDeadlineMs - std::min(m_fnClock(), uDeadlineMs));
}

bool CIsdnTimerMux::ServeTimerEvent()
{
    if (GetNextTimerEvent() != 0)
    {
        return false;
    }
    const STimer stTimer = m_vecTimers.front();
    m_vecTimers.erase(m_vecTimers.begin());
    stTimer.m_pClient->OnTimerEvent(stTimer.m_pOpaque);
    return true;
}

} // namespace JxTech
