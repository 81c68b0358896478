#include "LifeCycleSm/CServiceLifeCycleStateMachine.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

namespace
{

struct SState
{
    const char* m_pszName;
    CServiceLifeCycleStateMachine::EState m_eParent; // The state that it lies in.
};

using enum CServiceLifeCycleStateMachine::EState;

constexpr SState ms_astSTATES[] = {
    // By their numbers.
    {"None", eSTATE_NONE},
    {"Stopped", eSTATE_NONE},
    {"StoppedIdle", eSTATE_STOPPED},
    {"StartNeeded", eSTATE_STOPPED},
    {"StartPending", eSTATE_START_NEEDED},
    {"Starting", eSTATE_START_NEEDED},
    {"NotResponding", eSTATE_STOPPED},
    {"Started", eSTATE_NONE},
    {"StartedIdle", eSTATE_STARTED},
    {"StopNeeded", eSTATE_STARTED},
    {"StopPending", eSTATE_STOP_NEEDED},
    {"Stopping", eSTATE_STOP_NEEDED},
};

} // namespace

void CServiceLifeCycleStateMachine::Start()
{
    Enter(eSTATE_STOPPED);
}

void CServiceLifeCycleStateMachine::Enter(EState eState)
{
    VornDiagnosticTrace(ePACKAGE_INITIALIZATION, eTRACE_DEBUG, "%s - Change state from \"%s\" to \"%s\"",
                        m_strName.CStr(), ms_astSTATES[m_eState].m_pszName, ms_astSTATES[eState].m_pszName);
    m_eState = eState;
    switch (eState)
    {
    case eSTATE_STOPPED:
        EnterStopped();
        break;
    case eSTATE_START_NEEDED:
        Enter(CanStart() ? eSTATE_STARTING : eSTATE_START_PENDING);
        break;
    case eSTATE_STARTING:
        DoStart();
        break;
    case eSTATE_NOT_RESPONDING:
        OnStateChanged();
        if (GetDesiredState() == eDESIRED_END && m_eState == eSTATE_NOT_RESPONDING)
        {
            Enter(eSTATE_STOPPED);
        }
        break;
    case eSTATE_STARTED:
        Enter(CanStart() && GetDesiredState() == eDESIRED_STARTED ? eSTATE_STARTED_IDLE : eSTATE_STOP_NEEDED);
        break;
    case eSTATE_STARTED_IDLE:
        OnStartedIdle();
        OnStateChanged();
        break;
    case eSTATE_STOP_NEEDED:
        OnStopNeeded();
        Enter(CanStop() ? eSTATE_STOPPING : eSTATE_STOP_PENDING);
        break;
    case eSTATE_STOPPING:
        DoStop();
        break;
    case eSTATE_STOPPED_IDLE:
    case eSTATE_START_PENDING:
    case eSTATE_STOP_PENDING:
    case eSTATE_NONE:
        OnStateChanged();
        break;
    }
}

void CServiceLifeCycleStateMachine::EnterStopped()
{
    switch (GetDesiredState())
    {
    case eDESIRED_END:
        End();
        break;
    case eDESIRED_STOPPED:
        Enter(eSTATE_STOPPED_IDLE);
        break;
    case eDESIRED_STARTED:
        Enter(eSTATE_START_NEEDED);
        break;
    default:
        JX_ASSERT_MSG(false, "Invalid desired state");
    }
}

void CServiceLifeCycleStateMachine::End()
{
    OnTerminate();
    Enter(eSTATE_NONE);
}

void CServiceLifeCycleStateMachine::PrivEvDesiredStateChanged()
{
    const EDesiredState eDesired = GetDesiredState();
    switch (m_eState)
    {
    case eSTATE_STOPPED:
    case eSTATE_STOPPED_IDLE:
    case eSTATE_START_PENDING:
        if (eDesired == eDESIRED_END)
        {
            End();
        }
        else if (m_eState == eSTATE_STOPPED_IDLE && eDesired == eDESIRED_STARTED)
        {
            Enter(eSTATE_START_NEEDED);
        }
        else if (m_eState == eSTATE_START_PENDING && eDesired == eDESIRED_STOPPED)
        {
            Enter(eSTATE_STOPPED_IDLE);
        }
        break;
    case eSTATE_NOT_RESPONDING:
        Enter(eSTATE_STOPPED);
        break;
    case eSTATE_STARTED_IDLE:
        if (eDesired == eDESIRED_END || eDesired == eDESIRED_STOPPED)
        {
            Enter(eSTATE_STOP_NEEDED);
        }
        break;
    default:
        break; // The end of the present start or stop looks at it.
    }
}

void CServiceLifeCycleStateMachine::PrivEvStateChanged()
{
    if (m_eState == eSTATE_START_PENDING && CanStart())
    {
        Enter(eSTATE_STARTING);
    }
    else if (m_eState == eSTATE_STARTED_IDLE && !CanStart())
    {
        Enter(eSTATE_STOP_NEEDED);
    }
    else if (m_eState == eSTATE_STOP_PENDING && CanStop())
    {
        Enter(eSTATE_STOPPING);
    }
}

void CServiceLifeCycleStateMachine::PrivEvStartCompleted(bool bSuccess)
{
    if (m_eState == eSTATE_STARTING || m_eState == eSTATE_NOT_RESPONDING)
    {
        // No second try; but an end that was wanted meanwhile has waited for this.
        Enter(bSuccess ? eSTATE_STARTED : GetDesiredState() == eDESIRED_END ? eSTATE_STOPPED : eSTATE_STOPPED_IDLE);
    }
}

void CServiceLifeCycleStateMachine::PrivEvStopCompleted(bool)
{
    if (m_eState == eSTATE_STOPPING || m_eState == eSTATE_NOT_RESPONDING)
    {
        Enter(eSTATE_STOPPED);
    }
}

void CServiceLifeCycleStateMachine::PrivEvAckServiceStopping(uint16_t uKey)
{
    if (m_eState == eSTATE_STOP_PENDING)
    {
        OnAckServiceStopping(uKey);
    }
}

void CServiceLifeCycleStateMachine::PrivEvTimeout()
{
    if (m_eState == eSTATE_STARTING || m_eState == eSTATE_STOPPING)
    {
        Enter(eSTATE_NOT_RESPONDING);
    }
}

bool CServiceLifeCycleStateMachine::CheckCurrentStateWithParenthood(EState eState) const
{
    for (EState eCurrent = m_eState; eCurrent != eSTATE_NONE; eCurrent = ms_astSTATES[eCurrent].m_eParent)
    {
        if (eCurrent == eState)
        {
            return true;
        }
    }
    return m_eState == eState;
}

} // namespace JxTech
