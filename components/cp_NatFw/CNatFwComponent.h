#pragma once

#include "Services/CVornComponent.h"
#include "cp_NatFw/CNatFwCtrl.h"

namespace JxTech
{

// "CP_NatFw": the local firewall, and on a unit that has several links the network firewall and NAT. IPv4 only.
class CNatFwComponent final : public CVornComponent
{
public:
    static constexpr char szNAME[] = "CP_NatFw";

    CNatFwComponent() { Initialize(szNAME, 2201, 100020019); }

private:
    void CreateServices() override;
    void OnComponentStarting() override;

    CNatFwCtrl m_natFwCtrl;
};

} // namespace JxTech
