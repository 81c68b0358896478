#include "cp_Ntc/CNtcComponent.h"

#include "EthDevice/IEthDevicesCtrl.h"
#include "cp_Ntc/CNtcService.h"

namespace JxTech
{

void CNtcComponent::CreateServices()
{
    uint32_t uPorts = 0;
    if (const auto spDevices = QueryCtrl<IEthDevicesCtrl>("Dcm"))
    {
        spDevices->GetNumberOfPortsS(uPorts);
    }
    if (uPorts >= 2)
    {
        (new CNtcService)->Initialize(this);
    }
}

} // namespace JxTech
