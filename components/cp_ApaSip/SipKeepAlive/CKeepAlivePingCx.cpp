/*
 * Pings the addresses of one server, one after the other, until one answers or none is left. Probe
 * resolves the destination, OnResolved queues the addresses, and PingNextAddress runs the program
 * and is called again from its callback after a failure. Each cycle ends in a single OnOutcome
 * unless it is stopped. m_uCycle separates the current name lookup from abandoned ones.
 */
#include "SipKeepAlive/CKeepAlivePingCx.h"

#include "SipCore/SipCoreResults.h"
#include "SipTransaction/CSipTransaction.h"

namespace JxTech
{

namespace
{

constexpr unsigned uPROGRAM_GRACE_S = 2; // Beyond its own deadline, before it is killed.

} // namespace

CKeepAlivePingCx::CKeepAlivePingCx(CStorage& rStorage, const CFqdn& rDestination)
    : CKeepAliveCxBase(rStorage, rDestination)
{
    const JxResult res = Activate(g_pCoreThread);
    JX_ASSERT(JxSucceeded(res));
}

void CKeepAlivePingCx::OnStopped(bool bNotify)
{
    // If Probe took number 1, this makes it 2, and a lookup that answers with 1 is dropped.
    // Nothing is left to wait for, so eSTOPPED is reported at once.
    ++m_uCycle;
    m_ping.Cancel();
    if (bNotify)
    {
        Report(IKeepAliveObserver::eSTOPPED);
    }
}

void CKeepAlivePingCx::Probe()
{
    CSipUri uri;
    uri.Set(m_destination.GetHost(), m_destination.GetPort(), {});
    const auto onAnswer = [this, uCycle = ++m_uCycle](const CServerLocator::CTargets& rlststTargets) {
        if (uCycle == m_uCycle)
        {
            OnResolved(rlststTargets);
        }
    };

    CServerLocator::CTargets lststTargets;
    const JxResult res = CServerLocator::ResolveUri(uri, lststTargets, m_poster.Guard(onAnswer));
    if (JxFailed(res))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG,
                            "CKeepAlivePingCx(%p)::ResolveFqdnAndSendPing()-Unable to resolve uri", this);
    }
    // The result is there already, or the lookup has failed. After a failure that left the list
    // empty, PingNextAddress reports the server as unreachable.
    if (res != resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
    {
        OnResolved(lststTargets);
    }
}

void CKeepAlivePingCx::OnResolved(const CServerLocator::CTargets& rlststTargets)
{
    // A success leaves the untried addresses behind: if the second of three answered, the third is
    // still queued.
    m_addresses.clear();
    for (const CServerLocator::STarget& rstTarget : CServerLocator::Flatten(rlststTargets))
    {
        m_addresses.push_back(rstTarget.m_address);
    }
    PingNextAddress();
}

void CKeepAlivePingCx::PingNextAddress()
{
    if (m_addresses.empty())
    {
        KeepAliveTrace(eTRACE_DEBUG, "The Ping keep alive mechanism failed.");
        OnOutcome(false);
        return;
    }

    const CSocketAddr address = m_addresses.front();
    // Taken out before the program runs, so that the callback's call goes on to the next address.
    m_addresses.pop_front();
    // Whole seconds: 32000 ms, for example, would give ping a deadline of 32 s and the program a
    // limit of 34 s.
    const unsigned uDeadlineS = CSipTransaction::ms_uTimeoutTimerMs / 1000;
    CString strCommand;
    strCommand.Format(0, "%s -q -c 1 -w %d %s > /dev/null 2>&1",
                      address.GetAddressFamily() == CSocketAddr::eINET6 ? "ping6" : "ping", uDeadlineS,
                      address.GetAddress(true).CStr());
    m_ping.Execute(*this, strCommand, uDeadlineS + uPROGRAM_GRACE_S, [this](int nExitCode) {
        if (nExitCode != 0)
        {
            PingNextAddress();
            return;
        }
        KeepAliveTrace(eTRACE_DEBUG, "The Ping keep alive mechanism success.");
        OnOutcome(true);
    });
}

} // namespace JxTech
