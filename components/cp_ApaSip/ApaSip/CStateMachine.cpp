#include "ApaSip/CStateMachine.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

CStateMachine::CStateMachine(int nNbrEvent, int nNbrState, const Action* ppfnActions, const SState* pstStates,
                             int nInitialState, IStateMachine* pOwner, IStateMachineLog* pLog, void* pContext)
    : m_pContext(pContext), m_pOwner(pOwner != nullptr ? pOwner : this), m_pLog(pLog != nullptr ? pLog : this),
      m_nNbrEvent(nNbrEvent), m_nNbrState(nNbrState), m_ppfnActions(ppfnActions), m_pstStates(pstStates)
{
    SetNextState(nInitialState);
}

void CStateMachine::SetNextState(int nState)
{
    if (!JX_ASSERT(nState < m_nNbrState) || !JX_ASSERT(nState >= eSTATE_NONE))
    {
        return;
    }
    m_nNextState = nState;
    if (nState != eSTATE_NONE && m_pstStates[nState].m_nInitialChild != eSTATE_NONE)
    {
        SetNextState(m_pstStates[nState].m_nInitialChild);
    }
}

void CStateMachine::Event(int nEvent, void* pParameter)
{
    if (!JX_ASSERT(!m_bActionInProgress) || m_nCurrentState == eSTATE_NONE || !JX_ASSERT(nEvent < m_nNbrEvent) ||
        !JX_ASSERT(nEvent >= 0))
    {
        return;
    }
    m_pLog->EventOnState(m_pContext, nEvent, m_nCurrentState);
    m_bActionInProgress = true;
    Dispatch(nEvent, pParameter);
    m_bActionInProgress = false;
    PerformTransitions();
}

void CStateMachine::Dispatch(int nEvent, void* pParameter)
{
    if (RunAction(m_nCurrentState, nEvent, pParameter) || GetParent(m_nCurrentState) == eSTATE_NONE)
    {
        return;
    }
    for (int nParent = GetParent(m_nCurrentState); JX_ASSERT(nParent != eSTATE_NONE); nParent = GetParent(nParent))
    {
        m_pLog->EventSentToParent(m_pContext, nEvent, nParent);
        if (RunAction(nParent, nEvent, pParameter))
        {
            return;
        }
    }
}

bool CStateMachine::RunAction(int nState, int nEvent, void* pParameter)
{
    const Action pfnAction = m_ppfnActions[nState * m_nNbrEvent + nEvent];
    if (pfnAction == nullptr)
    {
        return false;
    }
    pfnAction(m_pOwner, m_pContext, nState, nEvent, pParameter);
    return true;
}

bool CStateMachine::IsBelow(int nState, int nAncestor) const
{
    return nState != eSTATE_NONE && (GetParent(nState) == nAncestor || IsBelow(GetParent(nState), nAncestor));
}

void CStateMachine::PerformTransitions()
{
    while (m_nNextState != eSTATE_NONE)
    {
        const int nTarget = std::exchange(m_nNextState, eSTATE_NONE);

        // The lowest state above both ends is neither left nor entered; the ends themselves always are.
        int nUntouched = GetParent(m_nCurrentState);
        while (!IsBelow(nTarget, nUntouched))
        {
            nUntouched = GetParent(nUntouched);
        }

        m_bActionInProgress = true;
        for (int nState = m_nCurrentState; nState != nUntouched; nState = GetParent(nState))
        {
            RunAction(nState, eEVENT_EXIT, nullptr);
        }
        EnterDownTo(nTarget, nUntouched);
        m_bActionInProgress = false;

        m_pLog->StateChanged(m_pContext, m_nCurrentState, nTarget);
        m_nCurrentState = nTarget;
        RunAction(nTarget, eEVENT_ACTIVITY, nullptr);
    }
}

void CStateMachine::EnterDownTo(int nState, int nUntouched)
{
    if (nState != nUntouched)
    {
        EnterDownTo(GetParent(nState), nUntouched);
        RunAction(nState, eEVENT_ENTRY, nullptr);
    }
}

} // namespace JxTech
