#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_IpSync": clock synchronisation over IP, on units that have BRI ports and the device for it.
class CIpSyncComponent final : public CVornComponent
{
public:
    CIpSyncComponent() { Initialize("CP_IpSync", 3801, 100023012); }

private:
    void CreateServices() override;
};

} // namespace JxTech
