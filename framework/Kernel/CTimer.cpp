#include "Kernel/CTimer.h"

#include "Basic/JxStringFormat.h"
#include "Basic/JxTrace.h"

#include <ctime>

namespace JxTech
{

uint64_t CTimer::GetSystemUpTimeMs()
{
    timespec stNow;
    clock_gettime(CLOCK_MONOTONIC, &stNow);
    return static_cast<uint64_t>(stNow.tv_sec) * 1000 + static_cast<uint64_t>(stNow.tv_nsec) / 1'000'000;
}

bool CTimer::StartCyclicWait(uint64_t uPeriodMs)
{
    if (uPeriodMs == 0 || !m_semStopped.Wait(0))
    {
        return false;
    }
    m_uPeriodMs = uPeriodMs;
    m_uLastTickMs = GetSystemUpTimeMs();
    return true;
}

bool CTimer::CyclicWait(bool bRealign)
{
    const uint64_t uNowMs = GetSystemUpTimeMs();
    const uint64_t uNextMs = m_uLastTickMs + m_uPeriodMs;
    if (m_semStopped.Wait(uNextMs > uNowMs ? uNextMs - uNowMs : 0))
    {
        m_semStopped.Signal();
        return false;
    }

    m_uLastTickMs = uNextMs;
    if (bRealign && uNowMs > uNextMs)
    {
        // The first point of the grid that has not passed counts as served.
        m_uLastTickMs += (uNowMs - uNextMs + m_uPeriodMs - 1) / m_uPeriodMs * m_uPeriodMs;
    }
    return true;
}

void CTimer::StopCyclicWait()
{
    m_semStopped.Signal();
}

JxResult InitializeJxTraceKernel()
{
    JxTraceSetSysTimeFormatHandler([](char* pszBuffer, size_t uRoom) {
        size_t uLength = 0;
        JxUintToString(CTimer::GetSystemUpTimeMs(), uRoom, pszBuffer, &uLength, EJxBase::eDECIMAL);
        return uLength;
    });
    return resS_OK;
}

} // namespace JxTech
