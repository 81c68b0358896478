#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Dhcp": the DHCP server. Only a unit with two Ethernet links or more has its service.
class CDhcpComponent final : public CVornComponent
{
public:
    static constexpr char ms_szTEXT_KEY[] = "CP_Dhcp";

    CDhcpComponent() { Initialize(ms_szTEXT_KEY, 1901, 100022020); }

private:
    void CreateServices() override;
};

} // namespace JxTech
