#include "Architecture/CState.h"

namespace JxTech
{

void CState::EnterDefaultSubState()
{
    CState* pState = this;
    for (; pState->m_pDefaultSubState != nullptr; pState = pState->m_pDefaultSubState)
    {
        pState->InitialTransitionAction();
        pState->m_pDefaultSubState->EntryAction();
    }
    pState->SetCurrentState(pState);
    pState->ActivatedAction();
}

void CState::StartStateMachine()
{
    EntryAction();
    EnterDefaultSubState();
}

void CState::ExitToRoot()
{
    for (CState* pState = this; pState != nullptr; pState = pState->m_pParent)
    {
        pState->ExitAction();
    }
}

} // namespace JxTech
