/*
 * Supplies the rules for packets to the unit itself, and gives the same rules to the unit's
 * services as a function they can ask. Each programming of the chain also renews that function,
 * from the same resolved rules and policy. A partial reset puts a rule in place that admits the
 * rescue network, in the table if there is room and otherwise in a list before it.
 */
#include "cp_NatFw/CLfwProvisionSupplier.h"

#include "NetLink/CLocalFirewall.h"
#include "NetLink/CNetLinkManager.h"
#include "cp_NatFw/CRuleEnd.h"

#include <algorithm>

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr int32_t nACCEPT = CNatFwCtrl::eACTION_ACCEPT;

// A rule as it is asked here.
struct SJudge
{
    // Ports are passed on only if the rule can have them, so a port text left over in a row is not
    // used. Drop and reject are alike here: neither admits.
    explicit SJudge(const CNatFwCtrl::SRule& rst)
        : m_nProtocol(rst.m_nProtocol),
          m_source(rst.m_strSourceAddress, HasPorts(rst) ? rst.m_strSourcePort : CString()),
          m_destination(rst.m_strDestinationAddress, HasPorts(rst) ? rst.m_strDestinationPort : CString()),
          m_bAdmits(rst.m_nAction == nACCEPT)
    {
    }

    bool IsFor(uint8_t uProtocol, const CSocketAddr& rSource, const CSocketAddr& rDestination) const
    {
        // Whatever is not TCP is treated as UDP.
        const int32_t nProtocol = uProtocol == IPPROTO_TCP ? CNatFwCtrl::ePROTOCOL_TCP : CNatFwCtrl::ePROTOCOL_UDP;
        return (m_nProtocol == CNatFwCtrl::ePROTOCOL_ALL || m_nProtocol == nProtocol) && m_source.Contains(rSource) &&
               m_destination.Contains(rDestination);
    }

    int32_t m_nProtocol;
    CRuleEnd m_source;
    CRuleEnd m_destination;
    bool m_bAdmits;
};

bool IsOfUnit(const CSocketAddr& rAddress)
{
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    // Asked afresh on each call, since the unit's addresses can change while the rules stay.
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
    // It goes first, so no row can turn the rescue network away before it is reached.
    std::vector<SRule> vecRules = m_vecRescueRule;
    // The loop ends at the first place without a row.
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
    // The services are told even when the chain could not be programmed in full.
    TellServices();
    return res;
}

void CLfwProvisionSupplier::TellServices() const
{
    const std::vector<SRule> vecRules = ResolveRules();
    CLocalFirewall::Instance()->SetRules(
        [vecJudges = std::vector<SJudge>(vecRules.begin(), vecRules.end()),
         nPolicy = GetPolicyInForce()](uint8_t uProtocol, const CSocketAddr& rSource, const CSocketAddr& rDestination) {
            // The first match decides, as in the chain. If rule one drops UDP from a subnet and
            // rule two accepts everything, UDP from there is refused and TCP from there admitted.
            // The policy counts only when no rule matches.
            const auto it = std::ranges::find_if(
                vecJudges, [&](const SJudge& rst) { return rst.IsFor(uProtocol, rSource, rDestination); });
            const bool bAdmitted = it == vecJudges.end() ? nPolicy == nACCEPT : it->m_bAdmits;
            // The rules know IPv4 only, so other families pass, and so does the unit's own
            // traffic. The search through the networks comes last and runs only for an IPv4 source
            // that was refused.
            return bAdmitted || rSource.GetAddressFamily() != CSocketAddr::eINET || IsOfUnit(rSource);
        });
}

CLfwProvisionSupplier::~CLfwProvisionSupplier()
{
    // The function does not depend on this object and would go on refusing after the firewall has
    // stopped.
    CLocalFirewall::Instance()->SetRules(nullptr);
}

CNatFwCtrl::SRule CLfwProvisionSupplier::ReadRule(const CRow& rRow)
{
    // The table has no column for the state. The rescue rule uses the same constant, or the
    // comparison with a row would fail.
    return {ReadMatch(rRow), CNatFwCtrl::eSTATE_ALL, rRow.m_Action.Get()};
}

void CLfwProvisionSupplier::OnPartialReset()
{
    const SRule stRescue{
        {szRESCUE_SUBNET, {}, szRESCUE_ADDRESS, {}, CNatFwCtrl::ePROTOCOL_ALL}, CNatFwCtrl::eSTATE_ALL, nACCEPT};
    // The activation is not compared, so a rescue row that was switched off is found and switched
    // on again instead of being added twice.
    const auto isRescueRule = [&](const CRow& rRow) { return ReadRule(rRow) == stRescue; };
    const auto writeRescueRule = [&](CRow& rRow) {
        WriteMatch(rRow, stRescue);
        rRow.m_Action.Set(stRescue.m_nAction, true);
    };
    // Rows that are not activated do not count, as they never reach the chain.
    const auto turnsAway = [](const CRow& rRow) {
        return rRow.m_Activation.Get() == nENABLE && rRow.m_Action.Get() != nACCEPT;
    };
    Rescue([&] {
        // Behind a rule that turns packets away it would help nobody.
        unsigned uPlace = 0;
        // With the rows accept, drop, accept the place is 1: a new rescue row is appended at 3 and
        // moved up to 1. If no row turns packets away, the place is the end of the table.
        while (uPlace < m_localRules.GetRowCount() && !turnsAway(*m_localRules.GetRowAt(uPlace)))
        {
            ++uPlace;
        }
        const bool bListed = EnsureRescueRow(m_localRules, isRescueRule, writeRescueRule, uPlace);
        // A full table leaves one rule in this list, and success empties it. It must be set before
        // Rescue takes the rules, which read it.
        m_vecRescueRule.assign(bListed ? 0 : 1, stRescue);
    });
}

} // namespace JxTech
