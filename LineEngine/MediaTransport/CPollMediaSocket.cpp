/*
 * Ties the socket set and the media mutex to the poll thread's tick. The thread knows only plain
 * functions and a context pointer, so the static callbacks cast that back to the object.
 */
#include "MediaTransport/CPollMediaSocket.h"

#include "ServicingThread/IServicingThread.h"

namespace JxTech
{

void CPollMediaSocket::Initialize(IMediaPollThread& rPollThread)
{
    IMediaPollThread* pNone = nullptr;
    // Only the caller that replaces null registers the callbacks; after Terminate has put null
    // back, Initialize works again.
    if (m_pPollThread.compare_exchange_strong(pNone, &rPollThread))
    {
        rPollThread.SetOptimizationCallbacks(cbkPollSocket, cbkEnterCriticalSection, cbkExitCriticalSection, this);
    }
}

void CPollMediaSocket::Terminate()
{
    if (IMediaPollThread* pPollThread = m_pPollThread.exchange(nullptr))
    {
        pPollThread->ResetOptimizationCallbacks();
    }
}

JxResult CPollMediaSocket::Watch(int nSocket, IPolledSocketMgr& rMgr)
{
    const JxResult res = RegisterSocket(nSocket, &rMgr, nullptr);
    // Events are enabled only for a socket that was registered.
    return JxFailed(res) ? res : EnableEventsDetection(nSocket, eSOCKET_READABLE);
}

void CPollMediaSocket::cbkPollSocket(void* pThis)
{
    static_cast<CPollMediaSocket*>(pThis)->Poll(0);
}

void CPollMediaSocket::cbkEnterCriticalSection(void* pThis)
{
    static_cast<CPollMediaSocket*>(pThis)->m_mutex.Lock();
}

void CPollMediaSocket::cbkExitCriticalSection(void* pThis)
{
    static_cast<CPollMediaSocket*>(pThis)->m_mutex.Unlock();
}

} // namespace JxTech
