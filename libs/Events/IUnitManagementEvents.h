#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Nobody listens.
class IUnitManagementEvents : public IVornEvents
{
public:
    virtual void EvConfigurationRestoredA() {}
    virtual void EvDefaultResetA() {} // The unit is about to return to its default settings.
};

class CUnitManagementEventDispatcher final : public CVornEventDispatcher<IUnitManagementEvents>
{
public:
    void EvConfigurationRestoredA() override { Raise(&IUnitManagementEvents::EvConfigurationRestoredA); }
    void EvDefaultResetA() override { Raise(&IUnitManagementEvents::EvDefaultResetA); }
};

} // namespace JxTech
