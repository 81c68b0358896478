#pragma once

#include "ApaSip/CStateMachine.h"
#include "Cap/CString.h"

#include <array>
#include <span>

namespace JxTech
{

// A hierarchical machine that is written as rows of state, events and member function, and traces every step by name.
// It begins in state 0, its root, which takes without effect whatever no row wants.
class CTracedStateMachine : protected CStateMachine
{
public:
    struct SNames
    {
        const char* m_pszClass;
        std::span<const char* const> m_states;
        std::span<const char* const> m_events; // From eEVENT_FIRST on.
    };

protected:
    struct SRow
    {
        int m_nState;
        unsigned m_uEvents; // See On.
        Action m_pfnAction;
    };

    // The actions are members of *pSelf.
    CTracedStateMachine(void* pSelf, std::span<const SState> states, std::span<const Action> actions,
                        const SNames& rstNames, const CString& rstrTracePrefix);

    template <int nSTATES, int nEVENTS>
    static constexpr std::array<Action, nSTATES * nEVENTS> MakeActions(std::initializer_list<SRow> rows)
    {
        std::array<Action, nSTATES * nEVENTS> apfnActions{};
        for (int nEvent = 0; nEvent < nEVENTS; ++nEvent)
        {
            apfnActions[nEvent] = &NoAction;
            for (const SRow& rstRow : rows)
            {
                if ((rstRow.m_uEvents & On(nEvent)) != 0)
                {
                    apfnActions[rstRow.m_nState * nEVENTS + nEvent] = rstRow.m_pfnAction;
                }
            }
        }
        return apfnActions;
    }
    static constexpr unsigned On(auto... nEvents) { return (... | (1u << nEvents)); }

    // A member function with an argument gets what the event was raised with.
    template <auto pfnAction>
    static void Do(IStateMachine*, void* pSelf, int, int, void* pArgument)
    {
        Call(pfnAction, pSelf, pArgument);
    }
    template <int nNEXT>
    static void GoTo(IStateMachine* pOwner, void*, int, int, void*)
    {
        static_cast<CTracedStateMachine*>(pOwner)->SetNextState(nNEXT);
    }
    template <typename TArgument>
    void Raise(int nEvent, TArgument argument)
    {
        Event(nEvent, &argument);
    }

    const char* GetClassName() const { return m_rstNames.m_pszClass; }
    const char* GetStateName(int nState) const { return nState == eSTATE_NONE ? "NONE" : m_rstNames.m_states[nState]; }

    const CString m_strTracePrefix;

private:
    template <typename TSelf>
    static void Call(void (TSelf::*pfnAction)(), void* pSelf, void*)
    {
        (static_cast<TSelf*>(pSelf)->*pfnAction)();
    }
    template <typename TSelf, typename TArgument>
    static void Call(void (TSelf::*pfnAction)(TArgument), void* pSelf, void* pArgument)
    {
        (static_cast<TSelf*>(pSelf)->*pfnAction)(*static_cast<TArgument*>(pArgument));
    }

    void StateChanged(void* pSelf, int nFromState, int nToState) override;
    void EventOnState(void* pSelf, int nEvent, int nState) override;
    void EventSentToParent(void* pSelf, int nEvent, int nParentState) override;
    const char* GetEventName(int nEvent) const { return m_rstNames.m_events[nEvent - eEVENT_FIRST]; }

    const SNames& m_rstNames;
};

} // namespace JxTech
