#pragma once

#include "Cap/CSingleton.h"
#include "Cap/CVector.h"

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
    // Also keeps the signal away from the calling thread and those that it starts: call it before there are others.
    // Several managers of one signal are called in the order of registration. They stay for good.
    void RegisterHandler(int nSignal, IVornSignalMgr* pMgr);

private:
    struct SRoute
    {
        int m_nSignal;
        IVornSignalMgr* m_pMgr;
    };

    void StartThread(int nSignal);
    void Serve(int nSignal);

    CMutex m_mutex;
    CVector<SRoute> m_vecRoutes;
};

} // namespace JxTech
