#include "ConfService/CConfServiceState.h"

#include "Architecture/CTransition.h"
#include "ConfService/CConfService.h"

#include <utility>

namespace JxTech
{

bool CConfServiceState::IsCurrent() const
{
    return m_rService.m_pCurrentState == this;
}

void CConfServiceState::TransitionTo(CConfServiceState& rTarget)
{
    m_rService.m_pITimerService->StopAllTimers(m_rService.m_pCurrentState);
    CTransition transition(m_rService.m_pCurrentState, &rTarget);
    transition.ExitState();
    transition.EnterState();
}

void CConfServiceState::StartTimer(uint64_t uTimeoutMs)
{
    JX_ASSERT(JxSucceeded(m_rService.m_pITimerService->StartTimer(this, 0, uTimeoutMs, nullptr, ITimerService::eONCE)));
}

void CConfServiceState::SetCurrentState(CState* pState)
{
    m_rService.m_pCurrentState = static_cast<CConfServiceState*>(pState);
}

void CConfServiceState::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        EvTimeout();
    }
}

CConfJobBase::CConfJobBase(const char* pszName, CConfService& rService)
    : CConfServiceState(pszName, rService.GetRootState())
{
}

void CConfJobBase::End()
{
    TransitionTo(m_rService.GetIdleState());
}

std::function<void(bool)> CConfJobBase::Then(CConfServiceState& rOnSuccess, CConfServiceState& rOnFailure)
{
    return [this, &rOnSuccess, &rOnFailure](bool bSuccess) { TransitionTo(Note(bSuccess) ? rOnSuccess : rOnFailure); };
}

bool CConfJobBase::Note(bool bStepSucceeded)
{
    if (!bStepSucceeded && !std::exchange(m_bFailed, true))
    {
        OnFailed();
    }
    return !m_bFailed;
}

} // namespace JxTech
