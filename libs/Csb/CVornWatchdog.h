#pragma once

#include "Cap/CSingleton.h"
#include "Cap/CString.h"
#include "Cap/CVector.h"
#include "ServicingThread/CEventDriven.h"

namespace JxTech
{

// Receives the verdict of each check, on the thread "VornWatchdog".
class IVornWatchdogMgr
{
public:
    virtual void KickWatchdog() = 0; // Every watched thread is alive.
    // A thread is late or has declared itself dead, and will be reported at every check until that changes.
    // nThreadId is the kernel's id of the thread, for AbortThread.
    virtual void OnThreadHung(const char* pszName, int nThreadId) = 0;

protected:
    ~IVornWatchdogMgr() = default;
};

// Watches that threads go on: each renews its deadline in time. Any thread may call it.
class CVornWatchdog : public CSingleton<CVornWatchdog>, private CEventDriven
{
public:
    struct STimerInfo;

    // Watches the calling thread from now on. The handle is never null.
    STimerInfo* Register(const char* pszName, uint32_t uTimeoutMs);
    void Unregister(STimerInfo* pHandle);

    void IAmAlive(STimerInfo* pHandle);
    void IAmDead(STimerInfo* pHandle); // For good.

    // Checks once in each period.
    void StartMonitor(uint32_t uPeriodMs, IVornWatchdogMgr* pMgr);
    // The manager is not called any more afterwards.
    void StopMonitor();

private:
    friend CSingleton<CVornWatchdog>;

    CVornWatchdog();

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    CMutex m_mutex;
    IVornWatchdogMgr* m_pWatchdogMgr = nullptr;
    CVector<STimerInfo*> m_vecTimers; // In order of registration.
};

// Sends SIGABRT to one thread of this process, whose stack then shows in the traces.
void AbortThread(int nThreadId);

} // namespace JxTech
