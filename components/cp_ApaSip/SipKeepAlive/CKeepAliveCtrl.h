#pragma once

#include "SipBase/CCorePoster.h"
#include "SipKeepAlive/CKeepAliveCxBase.h"

#include <map>

namespace JxTech
{

class IKeepAliveMgr
{
public:
    virtual void EvKeepAliveShutdownCompleted() = 0;

protected:
    ~IKeepAliveMgr() = default;
};

// Tells whether the servers of a gateway can be reached: one context for each, shared by all who ask for it.
//
// On the core thread. What ends in A is done later, in its order.
class CKeepAliveCtrl
{
public:
    // The main observer hears of every server.
    CKeepAliveCtrl(IKeepAliveMgr& rMgr, IKeepAliveObserver& rMainObserver, CStorage& rStorage)
        : m_rMgr(rMgr), m_rMainObserver(rMainObserver), m_rStorage(rStorage)
    {
    }

    // The observer outlives the shutdown. A destination that makes no sense is told to the operator instead.
    void StartKeepAliveA(IKeepAliveObserver& rObserver, const CFqdn& rDestination);
    // It keeps its observers for the next start.
    void StopKeepAliveA(const CFqdn& rDestination, bool bNotify);
    // The server is gone, as an address that its name no longer has.
    void ForgetA(const CFqdn& rDestination);
    // Starts or stops all that are known.
    void SetEnableA(bool bEnable);
    void ShutdownA();

    unsigned TraceContexts() const;

private:
    void StartKeepAlive(IKeepAliveObserver& rObserver, const CFqdn& rDestination);
    bool CheckDestination(const CFqdn& rDestination) const;
    CKeepAliveCxBase* Find(const CFqdn& rDestination) const;
    CKeepAliveCxBase* Create(const CFqdn& rDestination);

    IKeepAliveMgr& m_rMgr;
    IKeepAliveObserver& m_rMainObserver;
    CStorage& m_rStorage;
    std::map<std::pair<CString, uint16_t>, std::unique_ptr<CKeepAliveCxBase>> m_mapKeepAliveCx;
    CCorePoster m_poster;
};

} // namespace JxTech
