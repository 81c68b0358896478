#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_IpRouting": static and policy routes, and IPv4 forwarding.
class CIpRoutingComponent final : public CVornComponent
{
public:
    CIpRoutingComponent(); // Switches forwarding off, in the network that the calling thread stands in.

private:
    void CreateServices() override;
    void OnComponentStarting() override;
};

} // namespace JxTech
