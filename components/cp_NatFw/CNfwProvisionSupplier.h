#pragma once

#include "GeneratedDefs/Nfw.h"
#include "cp_NatFw/CFirewallProvisionSupplier.h"

namespace JxTech
{

// The group "Nfw": the firewall for the packets that the unit forwards between its networks.
class CNfwProvisionSupplier final : public CFirewallProvisionSupplier
{
public:
    explicit CNfwProvisionSupplier(CNatFwCtrl& rCtrl)
        : CFirewallProvisionSupplier(rCtrl, ms_stFIREWALL, &m_defaultPolicy)
    {
    }

private:
    static const SFirewall ms_stFIREWALL;

    void InitializeObjects() override;
    std::vector<SRule> GetActiveRules() const override;

    CMixOwnerScalar_Nfw_DefaultPolicy m_defaultPolicy;
    CMixOwnerTable_Nfw_NetworkRules m_networkRules;
    CMixOwnerCommand_Nfw_InsertRule m_insertRule;
    CMixOwnerCommand_Nfw_ApplyConfig m_applyConfig;
    CMixOwnerCommand_Nfw_RollbackConfig m_rollbackConfig;
};

} // namespace JxTech
