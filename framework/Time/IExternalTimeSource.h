#pragma once

#include "Time/CTime.h"

namespace JxTech
{

// Somebody outside who knows what time it is.
class IExternalTimeSource
{
public:
    // May wait for the answer. A failure leaves the time as it was.
    virtual JxResult GetExternalTime(CTime& rTime) = 0;

protected:
    ~IExternalTimeSource() = default;
};

} // namespace JxTech
