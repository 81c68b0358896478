#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// What the main board's settings switch at once on its BRI ports. Any thread may call it.
class IMbPlkBriPorts
{
public:
    // The port that gives the clock, "bri0" to "bri3", or "none". False when the board refuses.
    virtual bool SetClockReference(const CString& rstrPort) = 0;
    virtual CString GetClockReference() = 0;

    // Ports by the names that people see: "Bri1".
    virtual bool SetPowerFeedingEnable(const CString& rstrPort, bool bEnable) = 0;
    // "on", "off", or "none" on a port that cannot feed; any other text while it cannot be told.
    virtual CString GetPowerFeedingState(const CString& rstrPort) = 0;

protected:
    ~IMbPlkBriPorts() = default;
};

} // namespace JxTech
