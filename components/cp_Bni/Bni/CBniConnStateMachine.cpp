/*
 * Builds the tree of states from one table and passes events to the state that is current. Start
 * enters at the root, whose default child is Disabled; from then on the states themselves call
 * GoTo, and the framework reports each new state through SetCurrentState. Timers come back as
 * events too, looked up by their number in a second table. A null m_pCurrentState means that the
 * machine is stopped, and events then go nowhere.
 */
#include "Bni/CBniConnStateMachine.h"

#include "Architecture/CTransition.h"
#include "Bni/BasicStates.h"
#include "Bni/CIpv6AutoConfState.h"
#include "Bni/DhcpStates.h"
#include "Bni/PppStates.h"
#include "Bni/StaticStates.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

namespace
{

using enum CBniConnStateMachine::EState;

// Each further change starts the time anew: changes at 0, 100 and 200 ms lead to one event at 450
// ms.
constexpr uint64_t uCONFIG_SETTLE_MS = 250;

// Gives the constructors of all state classes the same signature, so that the table can hold them
// as plain function pointers.
template <class TState>
std::unique_ptr<CConnState> Make(CBniConnStateMachine& rMachine)
{
    return std::make_unique<TState>(rMachine);
}

struct SState
{
    CBniConnStateMachine::EState m_eState;
    const char* m_pszName;
    std::unique_ptr<CConnState> (*m_pfnMake)(CBniConnStateMachine&);
    std::optional<CBniConnStateMachine::EState> m_eParent;
    bool m_bDefault = false; // Entered with its parent.
};
// A parent must stand above its children, since the constructor looks it up among the states made
// so far. Each EState before eSTATE_COUNT needs its row.
constexpr SState ms_astSTATES[] = {
    {eROOT, "Root", Make<CConnState>, std::nullopt},
    {eDISABLED, "Disabled", Make<CDisabledState>, eROOT, true},
    {eENABLED_COMPLEX, "EnabledComplex", Make<CEnabledComplexState>, eROOT},
    {eSTATIC_COMPLEX, "StaticComplex", Make<CStaticComplexState>, eENABLED_COMPLEX},
    {eSTATIC_OK, "StaticOk", Make<CStaticOkState>, eSTATIC_COMPLEX},
    {eSTATIC_INVALID_CONFIG, "StaticInvalidConfig", Make<CStaticInvalidConfigState>, eSTATIC_COMPLEX},
    {eDHCP_COMPLEX, "DhcpComplex", Make<CDhcpComplexState>, eENABLED_COMPLEX},
    {eDHCP_WAITING_RESPONSE, "DhcpWaitingResponse", Make<CDhcpWaitingResponseState>, eDHCP_COMPLEX, true},
    {eDHCP_OK, "DhcpOk", Make<CDhcpOkState>, eDHCP_COMPLEX},
    {eDHCP_INVALID_CONFIG, "DhcpInvalidConfig", Make<CDhcpInvalidConfigState>, eDHCP_COMPLEX},
    {eDHCP_RELEASING, "DhcpReleasing", Make<CDhcpReleasingState>, eDHCP_COMPLEX},
    {eIPV6_AUTO_CONF, "Ipv6AutoConf", Make<CIpv6AutoConfState>, eENABLED_COMPLEX},
    {ePPP_COMPLEX, "PppComplex", Make<CPppComplexState>, eENABLED_COMPLEX},
    {ePPP_CONNECTING, "PppConnecting", Make<CPppConnectingState>, ePPP_COMPLEX, true},
    {ePPP_OK, "PppOk", Make<CPppOkState>, ePPP_COMPLEX},
    {ePPP_RETRY_INTERVAL, "PppRetryInterval", Make<CPppRetryIntervalState>, ePPP_COMPLEX},
    {ePPP_INVALID_CONFIG, "PppInvalidConfig", Make<CPppInvalidConfigState>, ePPP_COMPLEX},
    {ePPP_CONFLICT, "PppConflict", Make<CPppConflictState>, ePPP_COMPLEX},
};

// In the order of ETimer.
constexpr void (CConnState::*ms_apfnTIMER_EVENTS[])() = {
    &CConnState::EvConfigChanged,      &CConnState::EvStaticConfigChanged,
    &CConnState::EvInstallAgain,       &CConnState::EvPppOnTimer,
    &CConnState::EvPppRestart,         &CConnState::EvStartDhcpClient,
    &CConnState::EvDhcpReleaseTimeout, &CConnState::EvIpv6SolicitationTimeout,
    &CConnState::EvIpv6LifetimeEnded,
};

} // namespace

void CConnState::SetCurrentState(CState* pState)
{
    m_rMachine.SetCurrentState(static_cast<CConnState*>(pState));
}

CBniConnStateMachine::CBniConnStateMachine(SBniConnInfo& rConn) : m_rConn(rConn)
{
    Activate(CEComPtr<IEComUnknown>::Attach(rConn.m_rService.GetIEComUnknown()).Get());
    for (const SState& rst : ms_astSTATES)
    {
        CConnState* const pState = (m_apStates[rst.m_eState] = rst.m_pfnMake(*this)).get();
        CConnState* const pParent = rst.m_eParent ? m_apStates[*rst.m_eParent].get() : nullptr;
        pState->SetName(rst.m_pszName);
        pState->SetHierarchy(pParent, nullptr);
        if (rst.m_bDefault)
        {
            // The parent was set up before this child existed, so it is set again, now with the
            // default child and its own parent unchanged.
            pParent->SetHierarchy(pParent->GetParent(), pState);
        }
    }
}

void CBniConnStateMachine::Start()
{
    if (m_pCurrentState == nullptr)
    {
        m_bStopping = false;
        m_apStates[eROOT]->StartStateMachine();
    }
}

void CBniConnStateMachine::Stop()
{
    // Set before the event, so that the states can ask IsStopping while they handle it. EvStop has
    // to reach Disabled before it returns, as the assertion demands.
    m_bStopping = true;
    PrivEv(&CConnState::EvStop);
    JX_ASSERT(m_pCurrentState == nullptr || IsIn(eDISABLED));
    // From here on PrivEv does nothing, so whatever still comes while the timers are dropped has
    // no effect.
    m_pCurrentState = nullptr;
    m_pITimerService->DropAllTimers(this);
}

void CBniConnStateMachine::ConfigChanged(bool bImmediate, bool bStaticOnly)
{
    const ETimer eTimer = bStaticOnly ? eTIMER_STATIC_CONFIG : eTIMER_CONFIG;
    // The two kinds have separate timers, so a change of the static router does not cancel a full
    // change that is still waiting.
    StopTimer(eTimer); // What it waits for is taken along.
    bImmediate ? PrivEv(ms_apfnTIMER_EVENTS[eTimer]) : StartTimer(eTimer, uCONFIG_SETTLE_MS);
}

void CBniConnStateMachine::SetIfIndex(int nIfIndex)
{
    m_nLinkIfIndex = nIfIndex;
    // In any other state the new index has to wait, because the link in use is still needed to
    // take things down on it.
    if (IsIn(eDISABLED))
    {
        TakeLink();
    }
}

void CBniConnStateMachine::TakeLink()
{
    m_nIfIndex = m_nLinkIfIndex;
    m_strActualLink = GetLinkName(m_nIfIndex);
}

CString CBniConnStateMachine::GetStatusLink() const
{
    return m_strActualLink.IsEmpty() ? m_rConn.m_rService.GetProvision().GetNetworkLinkName(m_rConn.m_strName)
                                     : m_strActualLink;
}

EConnStatus CBniConnStateMachine::GetStatus(const CString& rstrNetwork) const
{
    return m_pCurrentState != nullptr ? m_pCurrentState->GetStatus(rstrNetwork) : EConnStatus::eDISABLED;
}

void CBniConnStateMachine::GoTo(EState eState)
{
    // The states belong to the machine and outlive the transition, so a state that calls this may
    // still return through its own method, though it is no longer the current one.
    CTransition transition(m_pCurrentState, m_apStates[eState].get());
    transition.ExitState();
    transition.EnterState();
}

void CBniConnStateMachine::SetCurrentState(CConnState* pState)
{
    if (m_pCurrentState == nullptr)
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "Bni connection %s - Goes to initial state \"%s\"",
                            m_rConn.m_strName.CStr(), pState->GetName().CStr());
    }
    else
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "Bni connection %s - Changes state from \"%s\" to \"%s\"",
                            m_rConn.m_strName.CStr(), m_pCurrentState->GetName().CStr(), pState->GetName().CStr());
    }
    m_pCurrentState = pState;
}

void CBniConnStateMachine::StartTimer(ETimer eTimer, uint64_t uTimeoutMs)
{
    m_pITimerService->StartTimer(this, eTimer, uTimeoutMs, nullptr, ITimerService::eONCE);
}

void CBniConnStateMachine::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (!bStopped)
    {
        // The number indexes the table unchecked, so only values of ETimer may be started.
        PrivEv(ms_apfnTIMER_EVENTS[uTimer]);
    }
}

} // namespace JxTech
