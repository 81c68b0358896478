#include "PcmCore/CComponentInfo.h"

namespace JxTech
{

CPcmCore::CComponentInfo::~CComponentInfo()
{
    if (GetCurrentState() != eSTATE_NONE) // Otherwise the core has never run.
    {
        m_rCore.m_pITimerService->DropAllTimers(this);
    }
    m_pComponent->FinalizeAndReleaseA();
}

void CPcmCore::CComponentInfo::StartThread()
{
    // Without a thread the component never starts, and nobody waits for it.
    if (JX_ASSERT(JxSucceeded(m_thread.Activate(GetName().CStr(), m_uWatchdogMs))))
    {
        Start();
    }
    else
    {
        m_eDesiredState = eDESIRED_STOPPED;
    }
}

void CPcmCore::CComponentInfo::SetDesiredState(EDesiredState eDesiredState)
{
    m_eDesiredState = eDesiredState;
    PrivEvDesiredStateChanged();
}

void CPcmCore::CComponentInfo::OnStopCompleted()
{
    m_rCore.m_pITimerService->DropAllTimers(this);
    PrivEvStopCompleted(true);
}

void CPcmCore::CComponentInfo::LimitTime()
{
    const JxResult res =
        m_rCore.m_pITimerService->StartTimer(this, 0, m_rCore.m_uPatienceMs, nullptr, ITimerService::eONCE);
    JX_ASSERT(JxSucceeded(res));
}

bool CPcmCore::CComponentInfo::CanStart()
{
    return this == m_rCore.m_pServiceControl || m_rCore.m_pServiceControl->IsStarted();
}

bool CPcmCore::CComponentInfo::CanStop()
{
    return this != m_rCore.m_pServiceControl || !m_rCore.IsAnyRunningBut(this);
}

void CPcmCore::CComponentInfo::OnStateChanged()
{
    for (const std::unique_ptr<CComponentInfo>& rpInfo : m_rCore.m_vecComponents)
    {
        rpInfo->PrivEvStateChanged();
    }
}

void CPcmCore::CComponentInfo::DoStart()
{
    m_pComponent->Activate(&m_thread);
    const auto spComponent = QueryCtrl<IVornComponentCtrl>(GetName());
    if (JX_ASSERT(spComponent != nullptr))
    {
        spComponent->ComponentStartA();
    }
}

void CPcmCore::CComponentInfo::DoStop()
{
    const auto spComponent = QueryCtrl<IVornComponentCtrl>(GetName());
    if (!JX_ASSERT(spComponent != nullptr))
    {
        PrivEvStopCompleted(false);
        return;
    }
    spComponent->ComponentStopA();
    LimitTime();
}

void CPcmCore::CComponentInfo::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (!bStopped)
    {
        PrivEvTimeout();
        m_rCore.FinalizeWhenStopped();
    }
}

} // namespace JxTech
