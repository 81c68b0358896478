#include "cp_NatFw/CNfwProvisionSupplier.h"

namespace JxTech
{

using namespace MixObject;

const CNfwProvisionSupplier::SFirewall CNfwProvisionSupplier::ms_stFIREWALL{
    .m_eFeature = CNatFwCtrl::eNETWORK_FIREWALL,
    .m_stChain = CNatFwCtrl::ms_stNFW_FORWARD,
    .m_pszListingFile = "Nfw_rules.tmp",
    .m_eDestinationForm = EAddressForm::eSUBNET,
    .m_stObjects = {NfwConfigModifiedStatus, NfwApplyConfig, NfwRollbackConfig},
    .m_uSourceAddress = NfwNetworkRulesSourceAddress,
    .m_uDestinationAddress = NfwNetworkRulesDestinationAddress,
};

void CNfwProvisionSupplier::InitializeObjects()
{
    Add(m_defaultPolicy);
    CFirewallProvisionSupplier::InitializeObjects();
    AddRules(m_networkRules, NfwInsertRule);
    AddStatus(NfwNetworkRulesStatus,
              [](const SRule& rst) { return ShowMatch(rst, rst.m_nConnectionState, rst.m_nAction); });
    Add(m_insertRule);
    Add(m_applyConfig);
    Add(m_rollbackConfig);
}

std::vector<CNatFwCtrl::SRule> CNfwProvisionSupplier::GetActiveRules() const
{
    std::vector<SRule> vecRules;
    for (unsigned u = 0; const auto* pRow = m_networkRules.GetRowAt(u); ++u)
    {
        if (pRow->m_Activation.Get() == nENABLE)
        {
            vecRules.push_back({ReadMatch(*pRow), pRow->m_ConnectionState.Get(), pRow->m_Action.Get()});
        }
    }
    return vecRules;
}

} // namespace JxTech
