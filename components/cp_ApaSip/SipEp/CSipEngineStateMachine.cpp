/*
 * Takes the SIP engine and its gateways through start, restart and stop, with one state machine
 * for the whole run and one CGateway per gateway name. The outer machine starts the engine, posts
 * START or STOP to the gateways and waits; a gateway that arrives in STARTED or STOPPED looks
 * whether the others are there too, and if so posts GW_STARTED or GW_STOPPED back. Tables give the
 * next state, and OnActivity does the work of the state reached. Callbacks of the engine and the
 * gateways become posted events. Both kinds of machine read m_bStopping, which turns a restart
 * under way into a stop.
 */
#include "SipEp/CSipEngineStateMachine.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

namespace
{

constexpr uint32_t uWATCHDOG_MS = 50000;
constexpr uint32_t uDNS_WATCHDOG_MS = 600000; // It waits for name servers and OCSP responders.

constexpr char szCHANGE[] = "State changed";
// The names stand in the order of the enumerators, here and in the three lists below, and the
// events count from eEVENT_FIRST. A new state or event needs its name at the same place.
constexpr const char* ms_apszSTATES[] = {"IDLE", "STARTING", "STARTED", "STOPPING_GW", "STOPPING_SE", "STOPPED"};
constexpr const char* ms_apszEVENTS[] = {"START", "STOP", "GW_STARTED", "GW_STOPPED", "SE_STOPPED"};
constexpr const char* ms_apszGATEWAY_STATES[] = {"IDLE",    "STARTING", "STARTINGRESTART",
                                                 "STARTED", "STOPPING", "STOPPED"};
constexpr const char* ms_apszGATEWAY_EVENTS[] = {"START", "STOP", "SE_STARTED", "SE_STOPPED", "RESTART"};

// An event without a row means nothing in that state.
struct STransition
{
    int m_nState;
    int m_nEvent;
    int m_nNext;
};

// The first row that fits both state and event wins. Without one the result is eSTATE_NONE, which
// the callers pass on to SetNextState as it is.
int FindNextState(std::span<const STransition> transitions, int nState, int nEvent)
{
    const auto it = std::ranges::find_if(
        transitions, [=](const STransition& rst) { return rst.m_nState == nState && rst.m_nEvent == nEvent; });
    return it != transitions.end() ? it->m_nNext : IStateMachine::eSTATE_NONE;
}

CEComPtr<IEComUnknown> StartThread(CVornThread& rThread, const char* pszName, uint32_t uWatchdogMs)
{
    const JxResult res = rThread.Activate(pszName, uWatchdogMs, CThread::eREAL_TIME_NORMAL);
    JX_ASSERT(JxSucceeded(res));
    return CEComPtr<IEComUnknown>::Attach(rThread.GetIEComUnknown());
}

} // namespace

// The life of one gateway. A restart is a new object of the same name.
//
//     IDLE
//     STARTING
//     STARTINGRESTART   it is to restart as soon as it has started
//     STARTED
//     STOPPING          towards STARTING or, when all is being stopped, STOPPED
//     STOPPED
class CSipEngineStateMachine::CGateway final : private CFlatStateMachine
{
public:
    enum EState
    {
        eIDLE,
        eSTARTING,
        eSTARTINGRESTART,
        eSTARTED,
        eSTOPPING,
        eSTOPPED
    };
    enum EEvent
    {
        eSTART = eEVENT_FIRST,
        eSTOP,
        eSE_STARTED,
        eSE_STOPPED,
        eRESTART
    };

    CGateway(CSipEngineStateMachine& rEngine, const CString& rstrName)
        : CFlatStateMachine("CSipEpService - Gateway[" + rstrName + "]:", szCHANGE, ms_apszGATEWAY_STATES,
                            ms_apszGATEWAY_EVENTS),
          m_rEngine(rEngine), m_strName(rstrName)
    {
        StartStateMachine();
    }

    using CStateMachine::Event;
    using CStateMachine::GetCurrentState;
    // Null in IDLE, after a failed creation, and from the end of the old object until Create has
    // made the next one.
    ISipGatewayCtrl* GetCtrl() const { return m_pSipGateway.Get(); }

private:
    // A stop that finds it between two states is not lost: it looks whether all is being stopped when it arrives.
    static constexpr STransition ms_astTRANSITIONS[] = {
        {eIDLE, eSTART, eSTARTING},
        {eIDLE, eSTOP, eSTOPPED},
        {eSTARTING, eSE_STARTED, eSTARTED},
        {eSTARTING, eRESTART, eSTARTINGRESTART},
        {eSTARTINGRESTART, eSE_STARTED, eSTOPPING},
        {eSTARTED, eSTOP, eSTOPPING},
        {eSTARTED, eRESTART, eSTOPPING},
    };

    // The way out of STOPPING is not in the table because its target depends on m_bStopping at
    // that moment. A second RESTART in STARTINGRESTART or STOPPING has no row, so several requests
    // end in one restart.
    void OnEvent(int nState, int nEvent) override
    {
        if (nEvent == eEVENT_ACTIVITY)
        {
            OnActivity(nState);
        }
        else if (nState == eSTOPPING && nEvent == eSE_STOPPED)
        {
            m_pSipGateway.Reset();
            SetNextState(m_rEngine.m_bStopping ? eSTOPPED : eSTARTING);
        }
        else if (nEvent >= eEVENT_FIRST)
        {
            SetNextState(FindNextState(ms_astTRANSITIONS, nState, nEvent));
        }
    }

    void OnActivity(int nState)
    {
        switch (nState)
        {
        case eSTARTING:
            return Create();
        case eSTARTED:
            return OnStarted();
        case eSTOPPING:
            m_rEngine.m_rStatus.SetPhase(m_strName, CSipEpStatus::EPhase::eSTOPPING);
            // Without an object nobody would report the end, so the gateway posts SE_STOPPED to
            // itself and leaves STOPPING all the same.
            return m_pSipGateway ? m_pSipGateway->ShutdownA() : m_rEngine.PostGatewayEvent(m_strName, eSE_STOPPED);
        case eSTOPPED:
            // With three gateways the first two to arrive find another still busy and post
            // nothing; the third posts GW_STOPPED for all of them.
            if (m_rEngine.AreAllGatewaysIn(eSTOPPED))
            {
                m_rEngine.PostEvent(eGW_STOPPED);
            }
        }
    }

    // One that cannot be made passes through the states all the same, and holds up no other.
    void Create()
    {
        m_rEngine.m_rStatus.SetPhase(m_strName, CSipEpStatus::EPhase::eSTARTING);
        if (!JX_ASSERT(JxSucceeded(m_pSipGateway.CreateInstance(CLSID_CSipGateway))))
        {
            // It reaches STARTED without an object: the owner hears of the start, yet
            // FindStartedGateway still gives null for this name.
            return m_rEngine.PostGatewayEvent(m_strName, eSE_STARTED);
        }
        // The name given here comes back in the EvGateway callbacks, where it serves as the key
        // into m_mapGateways.
        m_pSipGateway->Initialize({m_strName, CCallInterfaceId::nINT_TYPE_SIP}, *m_rEngine.m_pSipEngine, m_rEngine,
                                  m_rEngine.m_rOwner.GetGatewayCollaborators());
        m_pSipGateway->Start();
    }

    void OnStarted()
    {
        m_rEngine.m_rStatus.SetPhase(m_strName, CSipEpStatus::EPhase::eSTARTED);
        m_rEngine.m_rOwner.OnGatewayStarted(m_strName);
        // This is true again after each restart that brings the last one back. The engine has no
        // row for GW_STARTED in STARTED, so the repeated event changes nothing there.
        if (m_rEngine.AreAllGatewaysIn(eSTARTED))
        {
            m_rEngine.m_rOwner.OnAllGatewaysStarted();
            m_rEngine.PostEvent(eGW_STARTED);
        }
        // A STOP that came during STARTING had no row and was dropped. The flag makes up for it
        // here, and the gateway is then not reported as in service.
        m_rEngine.m_bStopping ? SetNextState(eSTOPPING) : m_rEngine.m_rOwner.OnGatewayInService(m_strName);
    }

    CSipEngineStateMachine& m_rEngine;
    const CString m_strName;
    CEComPtr<ISipGatewayCtrl> m_pSipGateway;
};

// The machine is tied to the service's thread before anything can be posted to it. The gateways
// are only created here and wait in IDLE for StartA; a name given twice yields one gateway.
CSipEngineStateMachine::CSipEngineStateMachine(IOwner& rOwner, const CEventDriven& rOnThread,
                                               const ISipEngineProvision& rProvision, CSipEpStatus& rStatus,
                                               std::span<const CString> gateways)
    : CFlatStateMachine("CSipEpService - Service:", szCHANGE, ms_apszSTATES, ms_apszEVENTS), m_rOwner(rOwner),
      m_rStatus(rStatus)
{
    Activate(CEComPtr<IEComUnknown>::Attach(rOnThread.GetIEComUnknown()).Get());
    m_pSipEngine = new CSipEngine(rProvision, *this,
                                  {StartThread(m_coreThread, "SipCore", uWATCHDOG_MS),
                                   StartThread(m_transportThread, "SipTransport", uWATCHDOG_MS),
                                   StartThread(m_dnsThread, "SipDns", uDNS_WATCHDOG_MS)});
    StartStateMachine();
    for (const CString& rstrName : gateways)
    {
        m_mapGateways[rstrName] = std::make_unique<CGateway>(*this, rstrName);
    }
}

CSipEngineStateMachine::~CSipEngineStateMachine()
{
    // The threads are members and are destroyed after this body, so they still exist while the
    // engine is released.
    m_pSipEngine->Release();
}

void CSipEngineStateMachine::StopA()
{
    // Set at once and not with the event, so that a gateway which arrives somewhere before eSTOP
    // is handled already sees it. It is not cleared again, as the object serves for one run.
    m_bStopping = true;
    PostEvent(eSTOP);
}

void CSipEngineStateMachine::RestartGatewaysA()
{
    // Gateways in STARTING or STARTED act on it; in the other states it has no row and is dropped.
    PostToAllGateways(CGateway::eRESTART);
}

CSipEngine* CSipEngineStateMachine::GetRunningEngine() const
{
    // The state decides and not m_bStopping, so between StopA and the handling of eSTOP the engine
    // is still handed out.
    return GetCurrentState() == eSTARTING || GetCurrentState() == eSTARTED ? m_pSipEngine : nullptr;
}

ISipGatewayCtrl* CSipEngineStateMachine::FindGateway(const CString& rstrGateway) const
{
    const auto it = m_mapGateways.find(rstrGateway);
    // Null has two meanings here: the name is unknown, or its gateway has no object at the moment.
    return it != m_mapGateways.end() ? it->second->GetCtrl() : nullptr;
}

ISipGatewayCtrl* CSipEngineStateMachine::FindStartedGateway(const CString& rstrGateway) const
{
    ISipGatewayCtrl* const pGateway = FindGateway(rstrGateway);
    // The null check must come first: only a name that was found may go to at(), which throws on
    // an unknown one.
    return pGateway != nullptr && m_mapGateways.at(rstrGateway)->GetCurrentState() == CGateway::eSTARTED ? pGateway
                                                                                                         : nullptr;
}

void CSipEngineStateMachine::OnEvent(int nState, int nEvent)
{
    static constexpr STransition ms_astTRANSITIONS[] = {
        {eIDLE, eSTART, eSTARTING},
        {eIDLE, eSTOP, eSTOPPED},
        {eSTARTING, eGW_STARTED, eSTARTED},
        {eSTARTING, eSTOP, eSTOPPING_GW}, // The gateways that run already would never hear of it otherwise.
        {eSTARTED, eSTOP, eSTOPPING_GW},
        {eSTOPPING_GW, eGW_STOPPED, eSTOPPING_SE},
        {eSTOPPING_SE, eSE_STOPPED, eSTOPPED},
    };

    if (nEvent == eEVENT_ACTIVITY)
    {
        OnActivity(nState);
    }
    else if (nEvent == eEVENT_EXIT && nState == eSTARTED)
    {
        // STARTED is left only by eSTOP, so this pairs with OnEngineStarted. A run that is stopped
        // while still STARTING gets neither call.
        m_rOwner.OnEngineStopping();
    }
    else if (nEvent >= eEVENT_FIRST)
    {
        SetNextState(FindNextState(ms_astTRANSITIONS, nState, nEvent));
    }
}

void CSipEngineStateMachine::OnActivity(int nState)
{
    switch (nState)
    {
    case eSTARTING:
        m_pSipEngine->Start();
        // The engine is started before a gateway is initialized with it. Without gateways nobody
        // would post GW_STARTED, so the state moves on directly, and OnAllGatewaysStarted is not
        // called.
        return m_mapGateways.empty() ? SetNextState(eSTARTED) : PostToAllGateways(CGateway::eSTART);
    case eSTARTED:
        return m_rOwner.OnEngineStarted();
    case eSTOPPING_GW:
        // They may all be in STOPPED already: there are none, or the last one ended a restart
        // after StopA but before eSTOP was handled. Its GW_STOPPED then finds no row, so waiting
        // for it would be in vain.
        return AreAllGatewaysIn(CGateway::eSTOPPED) ? SetNextState(eSTOPPING_SE) : PostToAllGateways(CGateway::eSTOP);
    case eSTOPPING_SE:
        return m_pSipEngine->ShutdownA();
    case eSTOPPED:
        return m_rOwner.OnEngineStopped();
    }
}

void CSipEngineStateMachine::PostEvent(EEvent eEvent)
{
    PostToThread([this, eEvent] { Event(eEvent); });
}

void CSipEngineStateMachine::PostGatewayEvent(const CString& rstrGateway, int nEvent)
{
    // The lambda holds its own copy of the name, since the caller's reference may be gone when it
    // runs. The name must be in the map, or at() throws; the map keeps its entries from the
    // constructor on.
    PostToThread([=, this] { m_mapGateways.at(rstrGateway)->Event(nEvent); });
}

void CSipEngineStateMachine::PostToAllGateways(int nEvent)
{
    for (const CString& rstrName : m_mapGateways | std::views::keys)
    {
        PostGatewayEvent(rstrName, nEvent);
    }
}

bool CSipEngineStateMachine::AreAllGatewaysIn(int nState) const
{
    // True for an empty map, which OnActivity relies on when it stops a run without gateways.
    return std::ranges::all_of(m_mapGateways | std::views::values,
                               [nState](const auto& rpGateway) { return rpGateway->GetCurrentState() == nState; });
}

void CSipEngineStateMachine::EvGatewayStarted(const CCallInterfaceId& rGateway)
{
    PostGatewayEvent(rGateway.GetName(), CGateway::eSE_STARTED);
}

void CSipEngineStateMachine::EvGatewayStopped(const CCallInterfaceId& rGateway)
{
    PostGatewayEvent(rGateway.GetName(), CGateway::eSE_STOPPED);
}

void CSipEngineStateMachine::EvGatewayRestartRequired(const CCallInterfaceId& rGateway)
{
    PostGatewayEvent(rGateway.GetName(), CGateway::eRESTART);
}

} // namespace JxTech
