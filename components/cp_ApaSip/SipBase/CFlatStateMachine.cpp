/*
 * Lets a derived class write its transitions in code on top of the table-driven CStateMachine.
 * Each cell of the action table holds the same function, which passes state and event to the
 * virtual OnEvent. All machines share the two constant tables; only the names, which also set the
 * table sizes given to the base, differ.
 */
#include "SipBase/CFlatStateMachine.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

namespace
{

template <size_t uSIZE, typename T>
constexpr std::array<T, uSIZE> Repeat(T value)
{
    std::array<T, uSIZE> values{};
    values.fill(value);
    return values;
}

} // namespace

// As all cells are equal, a machine with fewer states or events can use the same table.
const decltype(CFlatStateMachine::ms_apfnACTIONS) CFlatStateMachine::ms_apfnACTIONS =
    Repeat<uMAX_STATES * uMAX_EVENTS>(&OnAction);
const decltype(CFlatStateMachine::ms_astSTATES) CFlatStateMachine::ms_astSTATES =
    Repeat<uMAX_STATES>(SState{eSTATE_NONE, eSTATE_NONE});

// The names are only viewed, not copied, so their arrays must outlive the machine.
CFlatStateMachine::CFlatStateMachine(const CString& rstrTracePrefix, const char* pszChange, CNames states,
                                     CNames events)
    : CStateMachine(eEVENT_FIRST + static_cast<int>(events.size()), static_cast<int>(states.size()),
                    ms_apfnACTIONS.data(), ms_astSTATES.data(), 0),
      m_strTracePrefix(rstrTracePrefix), m_pszChange(pszChange), m_states(states), m_events(events)
{
    JX_ASSERT(states.size() <= uMAX_STATES && eEVENT_FIRST + events.size() <= uMAX_EVENTS);
}

void CFlatStateMachine::OnAction(IStateMachine* pOwner, void*, int nState, int nEvent, void*)
{
    static_cast<CFlatStateMachine*>(pOwner)->OnEvent(nState, nEvent);
}

void CFlatStateMachine::StateChanged(void*, int nFromState, int nToState)
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "%s %s from %s to %s.", m_strTracePrefix.CStr(), m_pszChange,
                        GetStateName(nFromState), GetStateName(nToState));
}

void CFlatStateMachine::EventOnState(void*, int nEvent, int nState)
{
    // Event eEVENT_FIRST + 2 is named by m_events[2]; lower numbers have no name.
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "%s Event %s on state %s.", m_strTracePrefix.CStr(),
                        m_events[nEvent - eEVENT_FIRST], GetStateName(nState));
}

} // namespace JxTech
