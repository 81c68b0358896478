#include "cp_NatFw/CLfwProvisionSupplier.h"

#include "Csb/VornStorage.h"
#include "Mix/MixTableUtilities.h"

namespace JxTech
{

using namespace MixObject;
using CActivation = CMixOwnerColumnar_Lfw_LocalRules_Activation;

const CLfwProvisionSupplier::SFirewall CLfwProvisionSupplier::ms_stFIREWALL{
    .m_eFeature = CNatFwCtrl::eLOCAL_FIREWALL,
    .m_stChain = CNatFwCtrl::ms_stLFW_INPUT,
    .m_pszListingFile = "lfw_rules.tmp",
    .m_eDestinationForm = EAddressForm::eHOST_IN_SUBNET,
    .m_stObjects = {LfwConfigModifiedStatus, LfwApplyConfig, LfwRollbackConfig},
    .m_uSourceAddress = LfwLocalRulesSourceAddress,
    .m_uDestinationAddress = LfwLocalRulesDestinationAddress,
};

void CLfwProvisionSupplier::InitializeObjects()
{
    Add(m_defaultPolicy);
    CFirewallProvisionSupplier::InitializeObjects();
    AddRules(m_localRules, LfwInsertRule);
    AddStatus(LfwLocalRulesStatus, [](const SRule& rst) { return ShowMatch(rst, rst.m_nAction); });
    Add(m_insertRule);
    Add(m_applyConfig);
    Add(m_rollbackConfig);
}

std::vector<CNatFwCtrl::SRule> CLfwProvisionSupplier::GetActiveRules() const
{
    std::vector<SRule> vecRules;
    for (unsigned u = 0; const auto* pRow = m_localRules.GetRowAt(u); ++u)
    {
        if (pRow->m_Activation.Get() == CActivation::eEnable)
        {
            vecRules.push_back({ReadMatch(*pRow), CNatFwCtrl::eSTATE_NEW, pRow->m_Action.Get()});
        }
    }
    return vecRules;
}

void CLfwProvisionSupplier::ProgramRules()
{
    CFirewallProvisionSupplier::ProgramRules();
    if (VornIsRunningInNfs())
    {
        m_rCtrl.AddNFSRulesForLfw();
    }
}

void CLfwProvisionSupplier::OnPartialReset()
{
    Rescue([this] { EnsureRescueRule(); });
}

void CLfwProvisionSupplier::EnsureRescueRule()
{
    const CNatFwCtrl::SMatch stRescue{szRESCUE_SUBNET, {}, szRESCUE_ADDRESS, {}, CNatFwCtrl::ePROTOCOL_ALL};
    for (unsigned u = 0; auto* pRow = m_localRules.GetRowAt(u); ++u)
    {
        if (ReadMatch(*pRow) == stRescue && pRow->m_Action.Get() == CNatFwCtrl::eACTION_ACCEPT)
        {
            pRow->m_Activation.Set(CActivation::eEnable, true);
            return;
        }
    }
    if (JX_ASSERT(JxSucceeded(MixTableAppendRow(m_localRules))))
    {
        auto& rRow = *m_localRules.GetRowAt(m_localRules.GetRowCount() - 1);
        WriteMatch(rRow, stRescue);
        rRow.m_Action.Set(CNatFwCtrl::eACTION_ACCEPT, true);
        rRow.m_Activation.Set(CActivation::eEnable, true);
    }
}

} // namespace JxTech
