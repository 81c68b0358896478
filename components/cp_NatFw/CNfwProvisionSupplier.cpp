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

void CNfwProvisionSupplier::Start()
{
    CFirewallProvisionSupplier::Start();
    // Until now everybody came through, and a rule for what is established would let them go on.
    m_rCtrl.ForgetConnections(MakeIsShutOut());
}

JxResult CNfwProvisionSupplier::ProgramRules(FIsOutdated& risOutdated)
{
    // While a network is missing, those who were let in by its name are left alone: it may come back.
    if (!HasWaitingRules())
    {
        risOutdated = [isShutOut = MakeIsShutOut()](const SConnection& rst) {
            return rst.m_uProtocol == IPPROTO_UDP && isShutOut(rst);
        };
    }
    return CFirewallProvisionSupplier::ProgramRules(risOutdated);
}

// Who is forwarded and could not begin any more.
FIsOutdated CNfwProvisionSupplier::MakeIsShutOut() const
{
    return [admits = MakeJudge()](const SConnection& rst) {
        return !rst.m_bFromUnit && !rst.m_bToUnit && !admits(rst.m_uProtocol, rst.m_source, rst.m_newDestination);
    };
}

} // namespace JxTech
