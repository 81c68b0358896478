#pragma once

#include "SipBase/CSipModule.h"
#include "SipBase/CStorage.h"

namespace JxTech
{

class IKeepAliveObserver
{
public:
    enum EStatus
    {
        eREACHABLE,
        eUNREACHABLE,
        eSTOPPED // Or never watched: nothing speaks against the server.
    };

    // On the core thread. The observer leaves the keep-alive alone until it has returned.
    virtual void EvKeepAliveStatus(const CFqdn& rDestination, EStatus eStatus) = 0;

protected:
    ~IKeepAliveObserver() = default;
};

// A trace that names the gateway and the server, within a CKeepAliveCxBase.
#define KeepAliveTrace(eLevel, pszText)                                                                                \
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, (eLevel), "[%s][Server %s:%d] %s", m_rStorage.GetName().CStr(),           \
                        m_destination.GetHost().CStr(), m_destination.GetPort(), (pszText))

// Watches one server for its observers: a probe, its outcome, a pause of the gateway's interval, and the next probe.
//
// On the core thread.
class CKeepAliveCxBase
{
public:
    virtual ~CKeepAliveCxBase() = default;

    void AddObserver(IKeepAliveObserver& rObserver); // Each once; they hear in this order.
    bool IsStarted() const { return m_bStarted; }

    void Start();
    // bNotify: the observers hear eSTOPPED.
    void Stop(bool bNotify);
    void Restart();

protected:
    CKeepAliveCxBase(CStorage& rStorage, const CFqdn& rDestination) : m_rStorage(rStorage), m_destination(rDestination)
    {
    }

    virtual void OnStarted() {}
    virtual void OnStopped(bool bNotify) = 0;
    // Each ends in OnOutcome, whatever goes wrong.
    virtual void Probe() = 0;

    void OnOutcome(bool bReachable);
    void Report(IKeepAliveObserver::EStatus eStatus) const;

    CStorage& m_rStorage;
    const CFqdn m_destination;

private:
    std::vector<IKeepAliveObserver*> m_vecpObservers;
    bool m_bStarted = false;
    CCoreTimer m_pause{[this] { Probe(); }};
};

} // namespace JxTech
