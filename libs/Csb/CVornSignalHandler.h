#pragma once

#include "Cap/CSingleton.h"
#include "Cap/CVector.h"
#include "Kernel/CThread.h"

namespace JxTech
{

class IVornSignalMgr
{
public:
    virtual void OnSignal(int nSignal) = 0; // On a thread of its own, where everything is allowed.

protected:
    ~IVornSignalMgr() = default;
};

// Turns signals of the operating system into ordinary calls.
class CVornSignalHandler : public CSingleton<CVornSignalHandler>
{
public:
    // Before the servicing threads start. Several managers of one signal are called in the order of registration.
    void RegisterHandler(int nSignal, IVornSignalMgr* pMgr);

    // Keeps the signals away from the calling thread, so that they interrupt none of its system calls.
    void RegisterThread();

private:
    friend CSingleton<CVornSignalHandler>;

    struct SRoute
    {
        int m_nSignal;
        IVornSignalMgr* m_pMgr;
    };

    CVornSignalHandler() = default;

    static void OnSignalAction(int nSignal);
    static void* ThreadBody(void* pThis);
    void Dispatch(int nSignal);

    CMutex m_mutex;
    CVector<SRoute> m_vecRoutes;
    CThread m_thread; // Calls the managers; it runs as long as the process.
    bool m_bStarted = false;
};

} // namespace JxTech
