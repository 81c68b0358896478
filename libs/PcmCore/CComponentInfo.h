#pragma once

#include "PcmCore/CPcmCore.h"

namespace JxTech
{

// One component with its thread and its life cycle, on the thread "Main".
class CPcmCore::CComponentInfo : public CServiceLifeCycleStateMachine, private ITimerServiceMgr
{
public:
    CComponentInfo(CPcmCore& rCore, CVornComponent* pComponent, bool bStart, uint32_t uWatchdogMs)
        : CServiceLifeCycleStateMachine(pComponent->GetName()), m_rCore(rCore), m_pComponent(pComponent),
          m_uWatchdogMs(uWatchdogMs), m_eDesiredState(bStart ? eDESIRED_STARTED : eDESIRED_STOPPED)
    {
    }
    ~CComponentInfo() override; // Waits until the component has gone and its thread has ended.

    void StartThread();

    void SetDesiredState(EDesiredState eDesiredState);
    EDesiredState GetDesiredState() override { return m_eDesiredState; }

    void OnStopCompleted();
    // From now on: who does not answer in time is given up.
    void LimitTime();

    uint16_t GetNumKey() const { return m_pComponent->GetNumKey(); }
    bool IsStarted() const { return CheckCurrentStateWithParenthood(eSTATE_STARTED); }
    bool IsRunning() const { return IsStarted() || GetCurrentState() == eSTATE_STARTING; }

private:
    bool CanStart() override;
    bool CanStop() override;
    void OnStateChanged() override;
    void DoStart() override;
    void DoStop() override;

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    CPcmCore& m_rCore;
    CVornComponent* const m_pComponent;
    CVornThread m_thread;
    const uint32_t m_uWatchdogMs;
    EDesiredState m_eDesiredState;
};

} // namespace JxTech
