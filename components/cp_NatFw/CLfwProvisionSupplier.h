#pragma once

#include "GeneratedDefs/Lfw.h"
#include "cp_NatFw/CFirewallProvisionSupplier.h"

namespace JxTech
{

// The group "Lfw": the firewall for the packets to the unit itself. Its rules judge only those that open a connection.
class CLfwProvisionSupplier final : public CFirewallProvisionSupplier
{
public:
    explicit CLfwProvisionSupplier(CNatFwCtrl& rCtrl)
        : CFirewallProvisionSupplier(rCtrl, ms_stFIREWALL, &m_defaultPolicy)
    {
    }

    void OnPartialReset() override;

private:
    static const SFirewall ms_stFIREWALL;

    void InitializeObjects() override;
    std::vector<SRule> GetActiveRules() const override;
    void ProgramRules() override;
    void EnsureRescueRule();

    CMixOwnerScalar_Lfw_DefaultPolicy m_defaultPolicy;
    CMixOwnerTable_Lfw_LocalRules m_localRules;
    CMixOwnerCommand_Lfw_InsertRule m_insertRule;
    CMixOwnerCommand_Lfw_ApplyConfig m_applyConfig;
    CMixOwnerCommand_Lfw_RollbackConfig m_rollbackConfig;
};

} // namespace JxTech
