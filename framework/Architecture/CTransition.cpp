#include "Architecture/CTransition.h"

#include "Basic/JxAssert.h"

namespace JxTech
{

CTransition::CTransition(CState* pSource, CState* pTarget) : m_pSource(pSource), m_pTarget(pTarget)
{
    if (!JX_ASSERT(pTarget != nullptr))
    {
        return;
    }
    for (CState* pLeft = pSource; pLeft != nullptr; pLeft = pLeft->GetParent())
    {
        for (CState* pAbove = pTarget->GetParent(); pAbove != nullptr; pAbove = pAbove->GetParent())
        {
            if (pLeft == pAbove)
            {
                m_pCommonAncestor = pLeft;
                return;
            }
        }
    }
}

CTransition::~CTransition()
{
    JX_ASSERT(m_bHasExited);
    JX_ASSERT(m_bHasEntered);
}

void CTransition::ExitState()
{
    m_bHasExited = true;
    for (CState* pState = m_pSource; pState != m_pCommonAncestor; pState = pState->GetParent())
    {
        pState->ExitAction();
    }
}

void CTransition::EnterState()
{
    m_bHasEntered = true;
    if (m_pTarget != nullptr)
    {
        EnterFromAncestor(m_pTarget);
        m_pTarget->EnterDefaultSubState();
    }
}

void CTransition::EnterFromAncestor(CState* pState)
{
    if (pState != m_pCommonAncestor)
    {
        EnterFromAncestor(pState->GetParent());
        pState->EntryAction();
    }
}

} // namespace JxTech
