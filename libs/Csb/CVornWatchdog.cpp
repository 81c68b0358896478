#include "Csb/CVornWatchdog.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Kernel/CTimer.h"

#include <csignal>
#include <unistd.h>

namespace JxTech
{

struct CVornWatchdog::STimerInfo
{
    const CString m_strName;
    const int m_nThreadId;
    const uint32_t m_uTimeoutMs;
    std::atomic<uint64_t> m_uDeadlineMs;
    std::atomic<bool> m_bDead;
};

CVornWatchdog::CVornWatchdog()
{
    const JxResult res = CEventDriven::Activate(nullptr, "VornWatchdog", 0, CThread::eREAL_TIME_HIGHEST);
    JX_ASSERT(JxSucceeded(res));
}

CVornWatchdog::STimerInfo* CVornWatchdog::Register(const char* pszName, uint32_t uTimeoutMs)
{
    auto* pTimer = new STimerInfo{pszName, gettid(), uTimeoutMs, CTimer::GetSystemUpTimeMs() + uTimeoutMs, false};
    CMutexLock lock(m_mutex);
    m_vecTimers.Append(pTimer);
    return pTimer;
}

void CVornWatchdog::Unregister(STimerInfo* pHandle)
{
    CMutexLock lock(m_mutex);
    for (unsigned u = 0; u < m_vecTimers.GetSize(); ++u)
    {
        if (*m_vecTimers[u] == pHandle)
        {
            m_vecTimers.Erase(u);
            delete pHandle;
            return;
        }
    }
}

void CVornWatchdog::IAmAlive(STimerInfo* pHandle)
{
    pHandle->m_uDeadlineMs = CTimer::GetSystemUpTimeMs() + pHandle->m_uTimeoutMs;
}

void CVornWatchdog::IAmDead(STimerInfo* pHandle)
{
    pHandle->m_bDead = true;
}

void CVornWatchdog::StartMonitor(uint32_t uPeriodMs, IVornWatchdogMgr* pMgr)
{
    {
        CMutexLock lock(m_mutex);
        JX_ASSERT(m_pWatchdogMgr == nullptr);
        m_pWatchdogMgr = pMgr;
    }
    const JxResult res = m_pITimerService->StartTimer(this, 0, uPeriodMs, nullptr, ITimerService::eAFTER_SERVICE);
    JX_ASSERT(JxSucceeded(res));
}

void CVornWatchdog::StopMonitor()
{
    StopTimer(0);
    CMutexLock lock(m_mutex); // A check may run.
    m_pWatchdogMgr = nullptr;
}

void CVornWatchdog::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    CMutexLock lock(m_mutex);
    if (bStopped || m_pWatchdogMgr == nullptr)
    {
        return;
    }

    bool bAllAlive = true;
    for (const STimerInfo* pTimer : m_vecTimers)
    {
        const bool bDead = pTimer->m_bDead;
        if (!bDead && pTimer->m_uDeadlineMs >= uNowMs)
        {
            continue;
        }
        bAllAlive = false;
        JxTrace1(nullptr, g_stAllTracesNode, "!!! Thread <%s (%d)> %s", pTimer->m_strName.CStr(), pTimer->m_nThreadId,
                 bDead ? "has declared itself dead" : "expired its delay");
        m_pWatchdogMgr->OnThreadHung(pTimer->m_strName.CStr(), pTimer->m_nThreadId);
    }
    if (bAllAlive)
    {
        m_pWatchdogMgr->KickWatchdog();
    }
}

void AbortThread(int nThreadId)
{
    tgkill(getpid(), nThreadId, SIGABRT);
}

} // namespace JxTech
