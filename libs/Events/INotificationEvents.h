#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by CCwmpService, CSipEpService.
class INotificationEvents : public IVornEvents
{
public:
    virtual void EvDiagnosticTracesEnableChangedA(bool bEnabled) {}
    virtual void EvDiagnosticTracesFilterChangedA(const CString& rstrFilter) {}
};

class CNotificationEventDispatcher final : public CVornEventDispatcher<INotificationEvents>
{
public:
    void EvDiagnosticTracesEnableChangedA(bool bEnabled) override
    {
        Raise(&INotificationEvents::EvDiagnosticTracesEnableChangedA, bEnabled);
    }
    void EvDiagnosticTracesFilterChangedA(const CString& rstrFilter) override
    {
        Raise(&INotificationEvents::EvDiagnosticTracesFilterChangedA, rstrFilter);
    }
};

} // namespace JxTech
