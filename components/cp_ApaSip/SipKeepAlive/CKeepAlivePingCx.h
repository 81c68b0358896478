#pragma once

#include "Csb/CVornSystemCall.h"
#include "SipBase/CCorePoster.h"
#include "SipCoreSvc/CServerLocator.h"
#include "SipKeepAlive/CKeepAliveCxBase.h"

#include <deque>

namespace JxTech
{

// Watches a server with the ping program: the addresses that SIP would try, in their order, until one answers.
//
// The core thread waits neither for the name server nor for the program.
class CKeepAlivePingCx final : public CKeepAliveCxBase, private CEventDriven
{
public:
    CKeepAlivePingCx(CStorage& rStorage, const CFqdn& rDestination);

private:
    void OnStopped(bool bNotify) override;
    void Probe() override;
    void OnResolved(const CServerLocator::CTargets& rlststTargets);
    void PingNextAddress();

    std::deque<CSocketAddr> m_addresses; // Of this cycle, not tried yet.
    unsigned m_uCycle = 0;               // The name server's answer to another one is late.
    CVornSystemCall m_ping;
    CCorePoster m_poster;
};

} // namespace JxTech
