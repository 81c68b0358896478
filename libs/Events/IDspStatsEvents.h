#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Heard by CSipEpService.
class IDspStatsEvents : public IVornEvents
{
public:
    virtual void EvDspStatsEnableChangedA(bool bWanted) {} // Somebody needs the statistics of each call.
};

class CDspStatsEventDispatcher final : public CVornEventDispatcher<IDspStatsEvents>
{
public:
    void EvDspStatsEnableChangedA(bool bWanted) override { Raise(&IDspStatsEvents::EvDspStatsEnableChangedA, bWanted); }
};

} // namespace JxTech
