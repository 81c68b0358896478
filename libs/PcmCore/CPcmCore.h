#pragma once

#include "LifeCycleSm/CServiceLifeCycleStateMachine.h"
#include "Services/CVornComponent.h"
#include "Services/IPcmCtrl.h"

#include <memory>

namespace JxTech
{

// The process-control core: it gives every component a thread of its own, starts them, and stops them at the end. The
// thread that uses it becomes the thread "Main".
//
// The service control manager's component starts first and stops last, because the services of all others need it.
class CPcmCore : public CVornThread, private IPcmCtrl
{
public:
    static constexpr uint32_t uWATCHDOG_MS = 50000;

    // uPatienceMs: a component that takes longer to stop, or to start while the process ends, is given up.
    explicit CPcmCore(uint32_t uPatienceMs = 300000);
    ~CPcmCore() override;

    // Before Run. The core takes the component, unless another one has its numeric key: then the answer is false.
    bool RegisterComponent(CVornComponent* pComponent, bool bStart, uint32_t uWatchdogMs);

    // IPcmCtrl is there afterwards.
    void Start(CVornComponent* pServiceControl);
    // Returns once somebody has asked for the end (IPcmCtrl::ShutdownA), and all components have stopped.
    void Run() { WrapAround(uWATCHDOG_MS); }

private:
    enum class EState
    {
        eSTARTING,
        eRUNNING,
        eSHUTTING_DOWN,
        eDONE
    };

    class CComponentInfo;

    void ComponentStartCompletedA(uint16_t uComponent) override;
    void ComponentStopCompletedA(uint16_t uComponent) override;
    void ShutdownA() override;
    void StartComponentA(const CString& rstrComponent) override;
    void StopComponentA(const CString& rstrComponent) override;

    void SetDesiredState(const CString& rstrComponent, bool bStarted);
    CComponentInfo* Find(uint16_t uComponent) const; // Null when there is none.
    bool IsAnyRunningBut(const CComponentInfo* pOne) const;
    void FinalizeWhenStopped();

    const uint32_t m_uPatienceMs;
    EState m_eState = EState::eSTARTING;
    CVector<std::unique_ptr<CComponentInfo>> m_vecComponents; // In the order of registration.
    CComponentInfo* m_pServiceControl = nullptr;
    CVornPublishedCtrl<CPcmCtrlSerializer> m_ctrl;
};

} // namespace JxTech
