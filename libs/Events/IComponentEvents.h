#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by CConfService, CFpuService, CLedManager, CScmManager.
class IComponentEvents : public IVornEvents
{
public:
    virtual void EvComponentStarted(const CString& rstrComponent) {}
    virtual void EvComponentStopped(const CString& rstrComponent) {}
    virtual void EvComponentsRestartCompleted() {} // All that start by themselves have started.
    virtual void EvComponentsShutdown() {}
};

class CComponentEventDispatcher final : public CVornEventDispatcher<IComponentEvents>
{
public:
    void EvComponentStarted(const CString& rstrComponent) override
    {
        Raise(&IComponentEvents::EvComponentStarted, rstrComponent);
    }
    void EvComponentStopped(const CString& rstrComponent) override
    {
        Raise(&IComponentEvents::EvComponentStopped, rstrComponent);
    }
    void EvComponentsRestartCompleted() override
    {
        m_bRestartCompleted = true;
        Raise(&IComponentEvents::EvComponentsRestartCompleted);
    }
    void EvComponentsShutdown() override
    {
        m_bRestartCompleted = false;
        Raise(&IComponentEvents::EvComponentsShutdown);
    }

    // Between the two events.
    bool IsComponentsRestartCompleted() const { return m_bRestartCompleted; }

private:
    std::atomic<bool> m_bRestartCompleted{false};
};

} // namespace JxTech
