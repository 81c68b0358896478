#include "VoiceDsp/CDimThread.h"

#include "platform/Clock.h"

namespace JxTech
{

void CDimThread::Stop()
{
    if (m_bRunning.exchange(false) && !IsInactive())
    {
        Join(nullptr);
    }
}

void CDimThread::SetDimPollFunction(void (*pfnPoll)(unsigned uElapsedMs))
{
    CMutexLock lock(m_mutex);
    m_pfnDimPoll = pfnPoll;
}

void CDimThread::SetOptimizationCallbacks(Callback pfnPollSockets, Callback pfnEnter, Callback pfnLeave, void* pContext)
{
    CMutexLock lock(m_mutex);
    m_enterMedia = {pfnEnter, pContext};
    m_pollSockets = {pfnPollSockets, pContext};
    m_leaveMedia = {pfnLeave, pContext};
}

void CDimThread::ResetOptimizationCallbacks()
{
    SetOptimizationCallbacks(nullptr, nullptr, nullptr, nullptr);
}

void CDimThread::RegisterCallBack(Callback pfnCallback, void* pData)
{
    CMutexLock lock(m_mutex);
    m_vecCallBacks.push_back({pfnCallback, pData});
}

void CDimThread::Behavior()
{
    CTick tick;
    while (m_bRunning)
    {
        const unsigned uPeriods = tick.Wait();

        CMutexLock lock(m_mutex);
        m_enterMedia();
        m_pollSockets();
        if (m_pfnDimPoll != nullptr)
        {
            m_pfnDimPoll(m_uDimPollPeriodMs);
        }
        m_leaveMedia();
        for (const SCallBack& rCallBack : m_vecCallBacks)
        {
            rCallBack();
        }
        if (IMohStreamReader* pReader = m_pMohStreamReader)
        {
            pReader->ReadMohStream(uPeriods);
        }
    }
}

} // namespace JxTech
