#pragma once

#include "ApaSip/CStateMachine.h"
#include "Cap/CString.h"

#include <span>

namespace JxTech
{

// A machine of the SIP side without parent states, which traces its steps by their names. It begins in state 0.
class CFlatStateMachine : protected CStateMachine
{
protected:
    using CNames = std::span<const char* const>;

    // The names of the events begin with eEVENT_FIRST. pszChange: how the trace of a new state begins.
    CFlatStateMachine(const CString& rstrTracePrefix, const char* pszChange, CNames states, CNames events);

    virtual void OnEvent(int nState, int nEvent) = 0;

private:
    static void OnAction(IStateMachine* pOwner, void* pContext, int nState, int nEvent, void* pParameter);
    void StateChanged(void* pContext, int nFromState, int nToState) override;
    void EventOnState(void* pContext, int nEvent, int nState) override;
    const char* GetStateName(int nState) const { return nState == eSTATE_NONE ? "NONE" : m_states[nState]; }

    static constexpr size_t uMAX_STATES = 10;
    static constexpr size_t uMAX_EVENTS = 10;
    static const std::array<Action, uMAX_STATES * uMAX_EVENTS> ms_apfnACTIONS;
    static const std::array<SState, uMAX_STATES> ms_astSTATES;

    const CString m_strTracePrefix;
    const char* const m_pszChange;
    const CNames m_states;
    const CNames m_events;
};

} // namespace JxTech
