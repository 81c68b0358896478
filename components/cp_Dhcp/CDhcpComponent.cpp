#include "cp_Dhcp/CDhcpComponent.h"

#include "EthDevice/CountEthLinks.h"
#include "cp_Dhcp/CDhcpService.h"

namespace JxTech
{

void CDhcpComponent::CreateServices()
{
    if (CountEthLinks() >= 2)
    {
        (new CDhcpService)->Initialize(this);
    }
}

} // namespace JxTech
