#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Snmp": traps.
class CSnmpComponent final : public CVornComponent
{
public:
    CSnmpComponent() { Initialize("CP_Snmp", 901, 100023054); }

private:
    void CreateServices() override;
};

} // namespace JxTech
