#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Fpu": the firmware update.
class CFpuComponent final : public CVornComponent
{
public:
    CFpuComponent() { Initialize("CP_Fpu", 1301, 100023067); }

private:
    void CreateServices() override;
};

} // namespace JxTech
