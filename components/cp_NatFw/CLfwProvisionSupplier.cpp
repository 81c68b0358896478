#include "cp_NatFw/CLfwProvisionSupplier.h"

#include "NetLink/CNetLinkManager.h"

#include <algorithm>

namespace JxTech
{

using namespace MixObject;

namespace
{

bool IsOfUnit(const CSocketAddr& rAddress)
{
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    CNetLinkManager::Instance()->GetNetworks(lstNetworks, true, AF_INET, true);
    return std::ranges::any_of(lstNetworks, [&](const auto& rst) { return rst.ipAddress.IsEqualAddress(rAddress); });
}

} // namespace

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
    std::vector<SRule> vecRules = m_vecRescueRule;
    for (unsigned u = 0; const auto* pRow = m_localRules.GetRowAt(u); ++u)
    {
        if (pRow->m_Activation.Get() == nENABLE)
        {
            vecRules.push_back(ReadRule(*pRow));
        }
    }
    return vecRules;
}

JxResult CLfwProvisionSupplier::ProgramRules(FIsOutdated& risOutdated)
{
    // Whoever is still let in does not notice. The unit's registrar may have been the first to speak.
    risOutdated = [](const SConnection& rst) {
        return rst.m_uProtocol == IPPROTO_UDP && rst.m_bToUnit && !rst.m_bFromUnit && !rst.m_bHasRequests;
    };
    const JxResult res = CFirewallProvisionSupplier::ProgramRules(risOutdated);
    TellServices();
    return res;
}

void CLfwProvisionSupplier::TellServices() const
{
    CLocalFirewall::Instance()->SetRules(
        [admits = MakeJudge()](uint8_t uProtocol, const CSocketAddr& rSource, const CSocketAddr& rDestination) {
            return admits(uProtocol, rSource, rDestination) || rSource.GetAddressFamily() != CSocketAddr::eINET ||
                   IsOfUnit(rSource);
        });
}

CLfwProvisionSupplier::~CLfwProvisionSupplier()
{
    CLocalFirewall::Instance()->SetRules(nullptr);
}

CNatFwCtrl::SRule CLfwProvisionSupplier::ReadRule(const CRow& rRow)
{
    return {ReadMatch(rRow), CNatFwCtrl::eSTATE_ALL, rRow.m_Action.Get()};
}

void CLfwProvisionSupplier::OnPartialReset()
{
    const SRule stRescue{{szRESCUE_SUBNET, {}, szRESCUE_ADDRESS, {}, CNatFwCtrl::ePROTOCOL_ALL},
                         CNatFwCtrl::eSTATE_ALL,
                         CNatFwCtrl::eACTION_ACCEPT};
    const auto isRescueRule = [&](const CRow& rRow) { return ReadRule(rRow) == stRescue; };
    const auto writeRescueRule = [&](CRow& rRow) {
        WriteMatch(rRow, stRescue);
        rRow.m_Action.Set(stRescue.m_nAction, true);
    };
    const auto turnsAway = [](const CRow& rRow) {
        return rRow.m_Activation.Get() == nENABLE && rRow.m_Action.Get() != CNatFwCtrl::eACTION_ACCEPT;
    };
    Rescue([&] {
        // Behind a rule that turns packets away it would help nobody.
        unsigned uPlace = 0;
        while (uPlace < m_localRules.GetRowCount() && !turnsAway(*m_localRules.GetRowAt(uPlace)))
        {
            ++uPlace;
        }
        const bool bListed = EnsureRescueRow(m_localRules, isRescueRule, writeRescueRule, uPlace);
        m_vecRescueRule.assign(bListed ? 0 : 1, stRescue);
    });
}

} // namespace JxTech
