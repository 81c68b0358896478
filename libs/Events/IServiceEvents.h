#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Services are named by their numeric keys.
// Heard by CConfService, CCwmpService, CEpAdmService, CFpuService, CIpRoutingService, CMohService, CScmManager.
class IServiceEvents : public IVornEvents
{
public:
    virtual void EvServicesInitialStartCompletedA() {} // Once in the life of the process.

    // The service is to end its calls and take no new ones.
    virtual void EvDrainingRequestedA(uint32_t uService) {}
    virtual void EvDrainingCancelledA(uint32_t uService) {}
    virtual void EvDrainingCompletedA(uint32_t uService) {}
};

class CServiceEventDispatcher final : public CVornEventDispatcher<IServiceEvents>
{
public:
    void EvServicesInitialStartCompletedA() override
    {
        m_bInitialStartCompleted = true;
        Raise(&IServiceEvents::EvServicesInitialStartCompletedA);
    }
    void EvDrainingRequestedA(uint32_t uService) override { Raise(&IServiceEvents::EvDrainingRequestedA, uService); }
    void EvDrainingCancelledA(uint32_t uService) override { Raise(&IServiceEvents::EvDrainingCancelledA, uService); }
    void EvDrainingCompletedA(uint32_t uService) override { Raise(&IServiceEvents::EvDrainingCompletedA, uService); }

    bool IsServicesInitialStartCompleted() const { return m_bInitialStartCompleted; }

private:
    std::atomic<bool> m_bInitialStartCompleted{false};
};

} // namespace JxTech
