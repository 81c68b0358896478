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

    ~CLfwProvisionSupplier() override;

    void OnPartialReset() override;

private:
    using CRow = CMixOwnerRow_Lfw_LocalRules;

    static const SFirewall ms_stFIREWALL;

    static SRule ReadRule(const CRow& rRow);

    void InitializeObjects() override;
    std::vector<SRule> GetActiveRules() const override;
    JxResult ProgramRules(FIsOutdated& risOutdated) override;
    void TellServices() const;

    std::vector<SRule> m_vecRescueRule; // In force before the table, when that had no room for it.
    CMixOwnerScalar_Lfw_DefaultPolicy m_defaultPolicy;
    CMixOwnerTable_Lfw_LocalRules m_localRules;
    CMixOwnerCommand_Lfw_InsertRule m_insertRule;
    CMixOwnerCommand_Lfw_ApplyConfig m_applyConfig;
    CMixOwnerCommand_Lfw_RollbackConfig m_rollbackConfig;
};

} // namespace JxTech
