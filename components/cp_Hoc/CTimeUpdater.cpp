#include "cp_Hoc/CTimeUpdater.h"

#include "cp_Hoc/CHocService.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint32_t uFIRST_RETRY_MS = 10'000;
constexpr uint32_t uLONGEST_RETRY_MS = 60'000;

} // namespace

CTimeUpdater::CTimeUpdater()
{
    const JxResult res = Activate("CTimeUpdater", 0, eLOWEST);
    JX_ASSERT(JxSucceeded(res));
}

void CTimeUpdater::SetExternalTimeSource(IExternalTimeSource* pSource)
{
    CMutexLock lock(m_mutexSource);
    m_pSource = pSource;
}

void CTimeUpdater::StartUpdate()
{
    m_bEnabled = true;
    m_semWakeUp.Signal();
}

void CTimeUpdater::Behavior()
{
    uint32_t uRetryMs = uFIRST_RETRY_MS;
    for (m_semWakeUp.Wait();;)
    {
        if (!m_bEnabled)
        {
            m_semWakeUp.Wait();
        }
        else if (const JxResult res = Update(); res == resS_OK)
        {
            m_semWakeUp.Wait(m_uPeriodMs);
        }
        else if (JxFailed(res) && CClockSupervisor::HasClockBeenSet())
        {
            m_semWakeUp.Wait(m_uPeriodOnErrorMs);
        }
        else
        {
            const bool bStartedAnew = m_semWakeUp.Wait(std::min<uint32_t>(uRetryMs, m_uPeriodOnErrorMs));
            uRetryMs = bStartedAnew ? uFIRST_RETRY_MS : std::min(2 * uRetryMs, uLONGEST_RETRY_MS);
        }
    }
}

JxResult CTimeUpdater::Update()
{
    CMutexLock lock(m_mutexSource);
    CTime time(true);
    const JxResult res = m_pSource != nullptr ? m_pSource->GetExternalTime(time) : resFE_FAIL;
    if (JxSucceeded(res) && m_bEnabled)
    {
        CTime::SetSystemTime(time);
        CHocService::TimeUpdated();
    }
    return res;
}

} // namespace JxTech
