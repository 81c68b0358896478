/*
 * Runs the cycle shared by the keep-alive methods: Start probes, OnOutcome reports and arms the
 * pause, and the pause probes again until Stop.
 */
#include "SipKeepAlive/CKeepAliveCxBase.h"

#include <algorithm>

namespace JxTech
{

void CKeepAliveCxBase::AddObserver(IKeepAliveObserver& rObserver)
{
    if (std::ranges::count(m_vecpObservers, &rObserver) == 0)
    {
        m_vecpObservers.push_back(&rObserver);
    }
}

void CKeepAliveCxBase::Start()
{
    if (m_rStorage.GetKeepAliveMethod() == EKeepAliveMethod::eNONE)
    {
        // Nothing is started, but observers still get a status to act on.
        Report(IKeepAliveObserver::eSTOPPED);
    }
    else if (!m_bStarted)
    {
        // Set before Probe, which may reach OnOutcome before it returns; the pause is armed only
        // when this is true.
        m_bStarted = true;
        OnStarted();
        Probe();
    }
}

void CKeepAliveCxBase::Stop(bool bNotify)
{
    if (m_bStarted)
    {
        KeepAliveTrace(eTRACE_DEBUG, "The keep alive mechanism is requested to stop.");
        m_pause.Stop();
        m_bStarted = false;
        OnStopped(bNotify);
    }
}

void CKeepAliveCxBase::Restart()
{
    Stop(true);
    Start();
}

void CKeepAliveCxBase::OnOutcome(bool bReachable)
{
    Report(bReachable ? IKeepAliveObserver::eREACHABLE : IKeepAliveObserver::eUNREACHABLE);
    if (m_bStarted)
    {
        // The 64-bit factor keeps long intervals from wrapping: 5000000 s become 5000000000 ms,
        // more than 32 bits hold.
        m_pause.Start(m_rStorage.GetKeepAliveIntervalS() * uint64_t{1000});
    }
}

void CKeepAliveCxBase::Report(IKeepAliveObserver::EStatus eStatus) const
{
    for (IKeepAliveObserver* pObserver : m_vecpObservers)
    {
        pObserver->EvKeepAliveStatus(m_destination, eStatus);
    }
}

} // namespace JxTech
