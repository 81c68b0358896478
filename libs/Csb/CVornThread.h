#pragma once

#include "Csb/CVornWatchdog.h"
#include "ECom/CEComPtr.h"
#include "ServicingThread/CallOnThread.h"

namespace JxTech
{

// A servicing thread that is watched: a handler that blocks for longer than the time-out is reported.
//
// Other objects join it by CEventDriven::Activate(thread.GetIEComUnknown()). It ends once all of them have been
// released. Its owner deletes it.
class CVornThread : public CCallOnThread
{
public:
    static constexpr uint32_t uDEFAULT_WATCHDOG_MS = 20000;
    static constexpr uint32_t uMINIMUM_WATCHDOG_MS = 1000;

    CVornThread();
    ~CVornThread() override; // Deactivates it.

    // Starts the thread and returns once it serves. A time-out of 0: not watched. Only once.
    JxResult Activate(const char* pszName, uint32_t uWatchdogMs = uDEFAULT_WATCHDOG_MS,
                      CThread::EPriority ePriority = CThread::eNORMAL);

    // Makes the calling thread the servicing thread "Main" until Deactivate. With InitializeWrapper before, objects
    // can join and messages wait already.
    void WrapAround(uint32_t uWatchdogMs);
    void InitializeWrapper();

    // Waits until every other object has been released and the thread has ended; called by the thread itself it
    // returns at once, and the thread ends after the present handler.
    void Deactivate();

    // From the thread itself, for handlers that take their time.
    void IAmAlive();
    void IAmDead(); // From any thread, while this one is active.

private:
    static void* ThreadBody(void* pThis);

    void Serve();
    void DeleteThis() override { ReleaseInterfaces(); }
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    CMutex m_mutexDeactivation;
    CEComPtr<IActivationService> m_servicingThread; // Null once deactivated.
    CString m_strName;
    uint32_t m_uWatchdogMs = 0;
    CVornWatchdog::STimerInfo* m_pWatchdogHandle = nullptr;
    bool m_bActivated = false;
    CBinarySemaphore m_semStarted{0};
    CThread m_thread;
};

} // namespace JxTech
