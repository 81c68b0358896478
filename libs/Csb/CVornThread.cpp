#include "Csb/CVornThread.h"

#include "Kernel/CTimer.h"

namespace JxTech
{

namespace
{

constexpr unsigned uWATCHDOG_TIMER_ID = 0;
constexpr uint64_t uPAUSE_AFTER_FAILURE_MS = 100;

} // namespace

CVornThread::CVornThread()
{
    JxResult res = m_servicingThread.CreateInstance(CLSID_CServicingThread);
    if (JX_ASSERT(JxSucceeded(res)))
    {
        res = CEventDriven::Activate(m_servicingThread.Get());
        JX_ASSERT(JxSucceeded(res));
    }
}

CVornThread::~CVornThread()
{
    Deactivate();
    m_thread.Join(nullptr); // It may have deactivated itself, and still be on its way out.
}

JxResult CVornThread::Activate(const char* pszName, uint32_t uWatchdogMs, CThread::EPriority ePriority)
{
    if (!JX_ASSERT(!m_bActivated && m_servicingThread))
    {
        return resFE_INVALID_STATE;
    }
    JX_ASSERT(uWatchdogMs >= uMINIMUM_WATCHDOG_MS || uWatchdogMs == 0);
    m_strName = pszName;
    m_uWatchdogMs = uWatchdogMs;

    const JxResult res = m_thread.StartThread(&ThreadBody, this, pszName, 0, ePriority);
    if (JxSucceeded(res))
    {
        m_semStarted.Wait();
        m_bActivated = true;
    }
    return res;
}

void* CVornThread::ThreadBody(void* pThis)
{
    static_cast<CVornThread*>(pThis)->Serve();
    return nullptr;
}

void CVornThread::InitializeWrapper()
{
    bool bLastReference = false;
    m_servicingThread->Activate(0, &bLastReference);
    m_bActivated = true;
}

void CVornThread::WrapAround(uint32_t uWatchdogMs)
{
    JX_ASSERT(uWatchdogMs >= uMINIMUM_WATCHDOG_MS || uWatchdogMs == 0);
    m_strName = "Main";
    m_uWatchdogMs = uWatchdogMs;
    m_bActivated = true;
    Serve();
}

void CVornThread::Serve()
{
    // Deactivate takes the member away. The first pass binds the servicing thread to this one.
    const CEComPtr<IActivationService> servicingThread = m_servicingThread;
    bool bLastReference = false;
    servicingThread->Activate(0, &bLastReference);
    if (m_uWatchdogMs != 0)
    {
        m_pWatchdogHandle = CVornWatchdog::Instance()->Register(m_strName.CStr(), m_uWatchdogMs);
        m_pITimerService->StartTimer(this, uWATCHDOG_TIMER_ID, m_uWatchdogMs / 2, nullptr,
                                     ITimerService::eAFTER_SERVICE);
    }
    m_semStarted.Signal();

    while (!bLastReference)
    {
        const JxResult res = servicingThread->Activate(CSemaphore::uFOREVER, &bLastReference);
        if (!JX_ASSERT(JxSucceeded(res)))
        {
            // The objects of the thread live on.
            CTimer::ms_semWait.Wait(uPAUSE_AFTER_FAILURE_MS);
        }
    }

    if (m_pWatchdogHandle != nullptr)
    {
        CVornWatchdog::Instance()->Unregister(std::exchange(m_pWatchdogHandle, nullptr));
    }
}

void CVornThread::Deactivate()
{
    CMutexLock lock(m_mutexDeactivation);
    if (!m_servicingThread)
    {
        return;
    }
    if (!m_bActivated)
    {
        ReleaseInterfaces();
        m_servicingThread.Reset();
        return;
    }
    Release();
    m_servicingThread.Reset(); // The loop ends when the other objects have given back theirs.
    if (!m_thread.IsCurrentThread())
    {
        m_thread.Join(nullptr);
    }
}

void CVornThread::IAmAlive()
{
    if (m_pWatchdogHandle != nullptr)
    {
        CVornWatchdog::Instance()->IAmAlive(m_pWatchdogHandle);
    }
}

void CVornThread::IAmDead()
{
    if (m_pWatchdogHandle != nullptr)
    {
        CVornWatchdog::Instance()->IAmDead(m_pWatchdogHandle);
    }
}

void CVornThread::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (JX_ASSERT(uTimer == uWATCHDOG_TIMER_ID) && !bStopped)
    {
        IAmAlive();
    }
}

} // namespace JxTech
