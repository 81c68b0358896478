#pragma once

#include "EthDevice/IEthDevicesCtrl.h"

namespace JxTech
{

// 0 on a unit that has no Ethernet devices at all.
inline uint32_t CountEthLinks()
{
    uint32_t uCount = 0;
    if (const auto spDevices = QueryCtrl<IEthDevicesCtrl>("Dcm"))
    {
        spDevices->GetNumberOfLinksS(uCount);
    }
    return uCount;
}

} // namespace JxTech
