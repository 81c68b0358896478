#pragma once

#include "Csb/CVornListenerLink.h"
#include "Radius/RadiusRecords.h"

#include <deque>
#include <functional>
#include <list>

namespace JxTech
{

// Runs RADIUS exchanges side by side, each on a thread of its own. It belongs to its owner's thread, and never makes
// that one wait for a server.
class CFreeRadiusClient
{
public:
    static constexpr size_t uMAX_IN_FLIGHT = 10;
    static constexpr size_t uMAX_WAITING = 200; // Further requests end with eERROR.

    using COnResponse = std::function<void(const CRadiusRespInfo&)>;

    explicit CFreeRadiusClient(const CEventDriven& rOwner);
    ~CFreeRadiusClient(); // Cancels what is left; nobody is told.

    // The answer comes later, on the owner's thread.
    void SendRequestA(const CRadiusReqInfo& rInfo, COnResponse onResponse);

private:
    struct SExchange;

    void StartWaiting();
    void Finish(const SExchange* pstExchange, const CRadiusRespInfo& rResponse);

    const std::shared_ptr<CVornListenerLink<CFreeRadiusClient>> m_spLink;
    std::deque<std::pair<CRadiusReqInfo, COnResponse>> m_dqWaiting;
    std::list<SExchange> m_lstInFlight;
};

} // namespace JxTech
