/*
 * Adds the clock synchronisation service to its component, but only on units whose ISDN ports
 * include one with a "bri" driver and which have at least one synchronisation device.
 */
#include "cp_IpSync/CIpSyncComponent.h"

#include "IpSyncDevice/IIpSyncDevicesCtrl.h"
#include "IsdnDevice/IIsdnDevicesCtrl.h"
#include "cp_IpSync/CIpSyncService.h"

#include <algorithm>

namespace JxTech
{

namespace
{

bool HasBriPort()
{
    CVector<IIsdnDevicesCtrl::SInfo> vecPorts;
    if (const auto pIsdn = QueryCtrl<IIsdnDevicesCtrl>("Dcm"))
    {
        pIsdn->GetIsdnDevicesInfoS(vecPorts);
    }
    return std::ranges::any_of(vecPorts, [](const IIsdnDevicesCtrl::SInfo& rstPort) {
        return rstPort.m_strDriverName.View().find("bri") != std::string_view::npos;
    });
}

bool HasSyncDevice()
{
    uint32_t uDevices = 0;
    // Without the control the count stays 0, so a unit that cannot be asked gets no service.
    if (const auto pDevices = QueryCtrl<IIpSyncDevicesCtrl>("Dcm"))
    {
        pDevices->GetNumberOfDevicesS(uDevices);
    }
    return uDevices != 0;
}

} // namespace

void CIpSyncComponent::CreateServices()
{
    if (HasBriPort() && HasSyncDevice())
    {
        (new CIpSyncService)->Initialize(this);
    }
}

} // namespace JxTech
