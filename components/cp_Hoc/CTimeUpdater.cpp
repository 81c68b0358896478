#include "cp_Hoc/CTimeUpdater.h"

#include "cp_Hoc/CHocService.h"

namespace JxTech
{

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
    for (m_semWakeUp.Wait();;)
    {
        if (m_bEnabled)
        {
            m_semWakeUp.Wait(Update() ? m_uPeriodMs : m_uPeriodOnErrorMs);
        }
        else
        {
            m_semWakeUp.Wait();
        }
    }
}

bool CTimeUpdater::Update()
{
    CMutexLock lock(m_mutexSource);
    if (m_pSource == nullptr)
    {
        return false;
    }
    CTime time(true);
    if (JxFailed(m_pSource->GetExternalTime(time)))
    {
        return false;
    }
    if (m_bEnabled)
    {
        CTime::SetSystemTime(time);
        CHocService::TimeUpdated();
    }
    return true;
}

} // namespace JxTech
