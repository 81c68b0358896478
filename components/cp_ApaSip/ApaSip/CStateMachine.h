#pragma once

namespace JxTech
{

// What owns a CStateMachine and is handed to its actions.
class IStateMachine
{
public:
    enum : int
    {
        eSTATE_NONE = -1
    };
    // A machine numbers its own events from eEVENT_FIRST on.
    enum : int
    {
        eEVENT_ENTRY = 0,
        eEVENT_ACTIVITY = 1,
        eEVENT_EXIT = 2,
        eEVENT_FIRST = 3
    };

    struct SState
    {
        int m_nParent;
        int m_nInitialChild;
    };

    // nState is the one in whose row the action stands: an ancestor of the current one, when the event was passed up.
    using Action = void (*)(IStateMachine* pOwner, void* pContext, int nState, int nEvent, void* pParameter);

    virtual ~IStateMachine() = default;
};

class IStateMachineLog
{
public:
    virtual ~IStateMachineLog() = default;

    virtual void StateChanged(void* pContext, int nFromState, int nToState) = 0;
    virtual void EventOnState(void* pContext, int nEvent, int nState) = 0;
    virtual void EventSentToParent(void* pContext, int nEvent, int nParentState) = 0;
};

// A hierarchical state machine that is two constant tables: the tree of its states, and a row of actions for each
// state, one for each event. An event for which a state has a null goes to its parent.
//
// It belongs to one thread. Actions ask for transitions with SetNextState.
class CStateMachine : public IStateMachine, public IStateMachineLog
{
public:
    // The tables outlive the machine. A null owner or log is the machine itself.
    CStateMachine(int nNbrEvent, int nNbrState, const Action* ppfnActions, const SState* pstStates, int nInitialState,
                  IStateMachine* pOwner = nullptr, IStateMachineLog* pLog = nullptr, void* pContext = nullptr);
    CStateMachine(const CStateMachine&) = delete;
    CStateMachine& operator=(const CStateMachine&) = delete;

    // Enters the initial state. Events before it are ignored.
    void StartStateMachine() { PerformTransitions(); }
    // Refused from inside the action of another event.
    void Event(int nEvent, void* pParameter = nullptr);
    // Takes effect when the running action or transition is over, and leads on to the innermost initial child.
    // eSTATE_NONE takes it back.
    void SetNextState(int nState);

    int GetCurrentState() const { return m_nCurrentState; }
    virtual void* GetContext() { return m_pContext; }

    // Takes an event, so that it does not go to the parent.
    static void NoAction(IStateMachine*, void*, int, int, void*) {}

    void StateChanged(void* pContext, int nFromState, int nToState) override {}
    void EventOnState(void* pContext, int nEvent, int nState) override {}
    void EventSentToParent(void* pContext, int nEvent, int nParentState) override {}

private:
    int GetParent(int nState) const { return nState == eSTATE_NONE ? eSTATE_NONE : m_pstStates[nState].m_nParent; }
    bool IsBelow(int nState, int nAncestor) const;
    bool RunAction(int nState, int nEvent, void* pParameter); // False: the state has none.
    void Dispatch(int nEvent, void* pParameter);
    void PerformTransitions();
    void EnterDownTo(int nState, int nUntouched);

    void* const m_pContext;
    IStateMachine* const m_pOwner;
    IStateMachineLog* const m_pLog;
    const int m_nNbrEvent;
    const int m_nNbrState;
    const Action* const m_ppfnActions;
    const SState* const m_pstStates;
    int m_nCurrentState = eSTATE_NONE;
    int m_nNextState = eSTATE_NONE;
    bool m_bActionInProgress = false;
};

} // namespace JxTech
