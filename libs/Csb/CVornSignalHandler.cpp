#include "Csb/CVornSignalHandler.h"

#include "Basic/JxAssert.h"
#include "Kernel/CThread.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <unistd.h>

namespace JxTech
{

namespace
{

// The thread that waits for each signal.
constinit std::atomic<int> ms_anThreadIds[_NSIG] = {};

// On a thread that has not kept the signal away: hands it on.
void OnSignalAction(int nSignal)
{
    const int nError = errno;
    tgkill(getpid(), ms_anThreadIds[nSignal], nSignal);
    errno = nError;
}

} // namespace

void CVornSignalHandler::RegisterHandler(int nSignal, IVornSignalMgr* pMgr)
{
    CMutexLock lock(m_mutex);
    const bool bFirst = std::ranges::find(m_vecRoutes, nSignal, &SRoute::m_nSignal) == m_vecRoutes.end();
    m_vecRoutes.Append({nSignal, pMgr});

    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, nSignal);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    if (bFirst)
    {
        StartThread(nSignal);
    }
}

void CVornSignalHandler::StartThread(int nSignal)
{
    constexpr auto pfnBody = [](void* pSignal) -> void* {
        Instance()->Serve(static_cast<int>(reinterpret_cast<intptr_t>(pSignal)));
        return nullptr;
    };
    auto* pThread = new CThread; // It runs as long as the process.
    const JxResult res =
        pThread->StartThread(pfnBody, reinterpret_cast<void*>(intptr_t{nSignal}), "VornSignal", 0, CThread::eNORMAL);
    int nThreadId = 0;
    if (!JX_ASSERT(JxSucceeded(res) && JxSucceeded(pThread->GetOsThreadId(nThreadId))))
    {
        return;
    }
    ms_anThreadIds[nSignal] = nThreadId;

    struct sigaction action = {};
    action.sa_handler = &OnSignalAction;
    action.sa_flags = SA_RESTART;
    const int nStatus = sigaction(nSignal, &action, nullptr);
    JX_ASSERT_ERRNO(nStatus == 0, errno);
}

void CVornSignalHandler::Serve(int nSignal)
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, nSignal);
    for (int nReceived; sigwait(&signals, &nReceived) == 0;)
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
}

} // namespace JxTech
