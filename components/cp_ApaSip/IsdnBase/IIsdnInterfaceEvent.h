#pragma once

#include "Cap/CString.h"

#include <variant>
#include <vector>

namespace JxTech
{

// Takes the ISDN side's notifications for the operator, by their numbers. Any thread may call it.
class IIsdnInterfaceEvent
{
public:
    using TArguments = std::vector<std::variant<CString, int>>;

    static constexpr uint32_t uFRAME_SLIP_DETECTED = 185; // The only one that the stack raises: with the device's path.

    virtual void NotifyEvent(uint32_t uId, TArguments arguments) = 0;

protected:
    ~IIsdnInterfaceEvent() = default;
};

} // namespace JxTech
