#include "VoiceDsp/CDimThread.h"

#include "platform/Clock.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// More than this has been lost by then.
constexpr unsigned uMOST_PERIODS_MADE_UP = 20;

} // namespace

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
        // The sockets get the turns that they have missed. Else the packets of a thread that is always late pile up,
        // and a fax gives up waiting for them.
        for (unsigned uPeriod = 0; uPeriod < std::min(uPeriods, uMOST_PERIODS_MADE_UP); ++uPeriod)
        {
            m_pollSockets();
        }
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
