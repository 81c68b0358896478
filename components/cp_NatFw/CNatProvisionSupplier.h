#pragma once

#include "GeneratedDefs/Nat.h"
#include "cp_NatFw/CFilterProvisionSupplier.h"
#include "cp_NatFw/CNatRulesInForce.h"

namespace JxTech
{

// The group "Nat": one table of rules that change the source of packets, and one for their destination.
class CNatProvisionSupplier final : public CFilterProvisionSupplier
{
public:
    explicit CNatProvisionSupplier(CNatFwCtrl& rCtrl);

    void OnPartialReset() override;

private:
    using SNatRule = CNatFwCtrl::SNatRule;

    // What a chain really holds.
    struct SStatus
    {
        std::vector<SNatRule> m_vecRules;
        CVornMixNumberedTableStub m_table;
    };

    void InitializeObjects() override;
    void TakeRules() override;
    bool IsEnabled() const override { return !m_avecRules[0].empty() || !m_avecRules[1].empty(); }
    bool IsValidText(SUnalignedUInt16 uColumnar, const CString& rstrText) const override;
    bool NamesNetwork(const CString& rstrNetwork) const override;
    JxResult ProgramRules(FIsOutdated& risOutdated) override;
    void ReadStatus() override;

    void AddStatus(SStatus& rStatus, SUnalignedUInt16 uTable);
    JxResult ProgramChain(CNatRulesInForce& rRules);
    void EnsureRescueRule(CNatFwCtrl::ENatType eType, auto& rTable, const CNatFwCtrl::SMatch& rstMatch);

    CMixOwnerTable_Nat_SNatRules m_sourceRules;
    CMixOwnerTable_Nat_DNatRules m_destinationRules;
    SStatus m_sourceStatus;
    SStatus m_destinationStatus;
    CMixOwnerCommand_Nat_InsertSourceRule m_insertSourceRule;
    CMixOwnerCommand_Nat_InsertDestinationRule m_insertDestinationRule;
    CMixOwnerCommand_Nat_ApplyConfig m_applyConfig;
    CMixOwnerCommand_Nat_RollbackConfig m_rollbackConfig;

    // By type.
    std::vector<SNatRule> m_avecRules[2];      // In force.
    std::vector<SNatRule> m_avecRescueRule[2]; // Comes before the table, when that had no room for it.
};

} // namespace JxTech
