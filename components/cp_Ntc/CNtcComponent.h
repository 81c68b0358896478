#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Ntc": the control of the traffic that leaves. Only a unit with two Ethernet ports or more has its service.
class CNtcComponent final : public CVornComponent
{
public:
    CNtcComponent() { Initialize("CP_Ntc", 3701, 100020006); }

private:
    void CreateServices() override;
};

} // namespace JxTech
