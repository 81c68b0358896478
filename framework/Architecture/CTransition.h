#pragma once

#include "Architecture/CState.h"

namespace JxTech
{

// One change of state: build it, ExitState(), the transition's own action, EnterState().
//
// What source and target have above them in common is neither left nor entered. A state that changes to
// itself, or to a state above it, leaves that state and enters it again.
class CTransition
{
public:
    // Without a source nothing is left, and the target is entered from its root on.
    CTransition(CState* pSource, CState* pTarget);
    ~CTransition();
    CTransition(const CTransition&) = delete;
    CTransition& operator=(const CTransition&) = delete;

    void ExitState();
    void EnterState();

private:
    void EnterFromAncestor(CState* pState);

    CState* m_pSource;
    CState* m_pTarget;
    CState* m_pCommonAncestor = nullptr; // Null: none.
    bool m_bHasExited = false;
    bool m_bHasEntered = false;
};

} // namespace JxTech
