#include "Csb/CVornSignalHandler.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <cerrno>
#include <csignal>

namespace JxTech
{

namespace
{

// All that a signal action may touch.
constinit std::atomic<uint64_t> ms_uPending{0}; // Bit N: signal N has come.
constinit CBinarySemaphore ms_semPending{0};

} // namespace

void CVornSignalHandler::RegisterHandler(int nSignal, IVornSignalMgr* pMgr)
{
    CMutexLock lock(m_mutex);
    if (!m_bStarted)
    {
        m_bStarted = JxSucceeded(m_thread.StartThread(&ThreadBody, this, "VornSignals", 0, CThread::eNORMAL));
        JX_ASSERT(m_bStarted);
    }
    const bool bFirst = std::ranges::find(m_vecRoutes, nSignal, &SRoute::m_nSignal) == m_vecRoutes.end();
    m_vecRoutes.Append({nSignal, pMgr});
    if (bFirst)
    {
        struct sigaction action = {};
        action.sa_handler = &OnSignalAction;
        action.sa_flags = SA_RESTART;
        const int nStatus = sigaction(nSignal, &action, nullptr);
        JX_ASSERT_ERRNO(nStatus == 0, errno);
    }
}

void CVornSignalHandler::RegisterThread()
{
    sigset_t signals;
    sigemptyset(&signals);
    CMutexLock lock(m_mutex);
    for (const SRoute& rRoute : m_vecRoutes)
    {
        sigaddset(&signals, rRoute.m_nSignal);
    }
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void CVornSignalHandler::OnSignalAction(int nSignal)
{
    const int nError = errno;
    ms_uPending.fetch_or(uint64_t{1} << (nSignal % 64));
    ms_semPending.Signal();
    errno = nError;
}

void* CVornSignalHandler::ThreadBody(void* pThis)
{
    // All other threads may keep the signals away.
    sigset_t signals;
    sigfillset(&signals);
    sigdelset(&signals, SIGPIPE);
    pthread_sigmask(SIG_UNBLOCK, &signals, nullptr);

    for (;;)
    {
        ms_semPending.Wait();
        for (uint64_t uPending = ms_uPending.exchange(0); uPending != 0; uPending &= uPending - 1)
        {
            static_cast<CVornSignalHandler*>(pThis)->Dispatch(std::countr_zero(uPending));
        }
    }
}

void CVornSignalHandler::Dispatch(int nSignal)
{
    CVector<SRoute> vecRoutes;
    {
        CMutexLock lock(m_mutex);
        vecRoutes = m_vecRoutes;
    }
    for (const SRoute& rRoute : vecRoutes)
    {
        if (rRoute.m_nSignal == nSignal)
        {
            rRoute.m_pMgr->OnSignal(nSignal);
        }
    }
}

} // namespace JxTech
