#include "SipLease/CTracedStateMachine.h"

#include "NlmCore/VornDiagnosticTrace.h"

#define StepTrace(pszFormat, ...)                                                                                      \
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "%s %s - " pszFormat, m_strTracePrefix.CStr(),              \
                        GetClassName(), __VA_ARGS__)

namespace JxTech
{

CTracedStateMachine::CTracedStateMachine(void* pSelf, std::span<const SState> states, std::span<const Action> actions,
                                         const SNames& rstNames, const CString& rstrTracePrefix)
    : CStateMachine(static_cast<int>(actions.size() / states.size()), static_cast<int>(states.size()), actions.data(),
                    states.data(), 0, nullptr, nullptr, pSelf),
      m_strTracePrefix(rstrTracePrefix), m_rstNames(rstNames)
{
}

void CTracedStateMachine::StateChanged(void*, int nFromState, int nToState)
{
    StepTrace("State changed from %s to %s.", GetStateName(nFromState), GetStateName(nToState));
}

void CTracedStateMachine::EventOnState(void*, int nEvent, int nState)
{
    StepTrace("Event %s on state %s.", GetEventName(nEvent), GetStateName(nState));
}

void CTracedStateMachine::EventSentToParent(void*, int nEvent, int nParentState)
{
    StepTrace("Event %s was not handled. Sent to his parent %s.", GetEventName(nEvent), GetStateName(nParentState));
}

} // namespace JxTech
