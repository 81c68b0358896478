/*
 * Keeps one chain and its default policy in line with a table of rules. It holds a copy of the
 * active rules and the policy, resolves network names only when it programs the chain, and reads
 * the chain back for the status table. The policy is a scalar outside the table, so it is saved,
 * restored and checked here beside the rows.
 */
#include "cp_NatFw/CFirewallProvisionSupplier.h"

#include "cp_NatFw/RuleTexts.h"

#include <algorithm>

namespace JxTech
{

CFirewallProvisionSupplier::CFirewallProvisionSupplier(CNatFwCtrl& rCtrl, const SFirewall& rstFirewall,
                                                       CMixOwnerInt32Scalar* pDefaultPolicy)
    : CFilterProvisionSupplier(rCtrl, rstFirewall.m_eFeature, rstFirewall.m_stObjects), m_rstFirewall(rstFirewall),
      m_pDefaultPolicy(pDefaultPolicy)
{
}

// The rules

void CFirewallProvisionSupplier::TakeRules()
{
    m_vecRules = GetActiveRules();
    m_nDefaultPolicy = m_pDefaultPolicy->Get();
}

bool CFirewallProvisionSupplier::IsEnabled() const
{
    // Dropping by default filters even without a rule, while accepting by default needs at least
    // one. Rules that wait for a network count too, as the unresolved list is asked.
    return m_nDefaultPolicy == CNatFwCtrl::eACTION_DROP || !m_vecRules.empty();
}

bool CFirewallProvisionSupplier::IsValidText(SUnalignedUInt16 uColumnar, const CString& rstrText) const
{
    if (uColumnar == m_rstFirewall.m_uSourceAddress)
    {
        return IsValidRuleAddress(rstrText, EAddressForm::eSUBNET);
    }
    if (uColumnar == m_rstFirewall.m_uDestinationAddress)
    {
        return IsValidRuleAddress(rstrText, m_rstFirewall.m_eDestinationForm);
    }
    return IsValidPort(rstrText);
}

bool CFirewallProvisionSupplier::NamesNetwork(const CString& rstrNetwork) const
{
    return std::ranges::any_of(
        m_vecRules, [&](const SRule& rst) { return CFilterProvisionSupplier::NamesNetwork(rst, rstrNetwork); });
}

std::vector<CNatFwCtrl::SRule> CFirewallProvisionSupplier::ResolveRules() const
{
    std::vector<SRule> vecRules = m_vecRules;
    // The predicate also writes the addresses, but into the copy. The names in m_vecRules stay, so
    // the next network change can resolve them again.
    std::erase_if(vecRules, [this](SRule& rst) {
        return !Resolve(rst, EAddressForm::eSUBNET, m_rstFirewall.m_eDestinationForm);
    });
    return vecRules;
}

JxResult CFirewallProvisionSupplier::ProgramRules(FIsOutdated&)
{
    std::vector<CVector<CString>> vecRules;
    std::ranges::transform(ResolveRules(), std::back_inserter(vecRules), &WriteRule);

    // Neither the old rules nor the new ones ever stand beside a policy that is more open than their own.
    const auto setPolicy = [this] { return m_rCtrl.SetDefaultPolicy(m_eFeature, m_nDefaultPolicy); };
    // From accept to drop, the policy closes first and the new rules follow. From drop to accept,
    // the new rules are in place before the policy opens.
    const bool bCloses = m_nDefaultPolicy == CNatFwCtrl::eACTION_DROP;
    if (const JxResult res = bCloses ? setPolicy() : resS_OK; JxFailed(res))
    {
        // The old rules stay in use when the policy cannot be closed.
        return res;
    }
    const JxResult res = m_rCtrl.ReplaceRules(m_rstFirewall.m_stChain, vecRules);
    // When it opens, the policy is set even if some rule failed, and the worse of the two results
    // is returned.
    return bCloses ? res : JxRGetWorstOf(res, setPolicy());
}

void CFirewallProvisionSupplier::AddStatus(SUnalignedUInt16 uTable,
                                           CVornMixNumberedTableStub::CCells (*pfnShow)(const SRule&))
{
    const auto count = [this] {
        RefreshStatus();
        return m_vecStatusRules.size();
    };
    // Only the count refreshes the list. The other function just indexes it, so its number must be
    // below the latest count.
    Add(m_rulesStatus, uTable, count, [this, pfnShow](size_t u) { return pfnShow(m_vecStatusRules[u]); });
}

void CFirewallProvisionSupplier::ReadStatus()
{
    // The list is cleared first, so it ends up empty when there are no chains or the listing
    // cannot be made.
    m_rCtrl.GetRules(m_rstFirewall.m_stChain, m_rstFirewall.m_pszListingFile, m_vecStatusRules);
}

// The policy

JxResult CFirewallProvisionSupplier::ValidateScalar(SUnalignedUInt16, const CMixValue& rOld, CMixValue& rNew,
                                                    CVornConfigRequestInfo& rReply, bool bRegistering, bool)
{
    if (bRegistering)
    {
        // "Reject" is an action of rules only, whatever a stored file says.
        if (rNew.GetInt32() != CNatFwCtrl::eACTION_DROP)
        {
            rNew.SetInt32(CNatFwCtrl::eACTION_ACCEPT);
        }
    }
    else if (!rReply.m_bValidateOnly && rOld != rNew)
    {
        BeginEdit();
    }
    return resS_OK;
}

void CFirewallProvisionSupplier::SaveConfig()
{
    m_nSavedDefaultPolicy = m_pDefaultPolicy->Get();
    CFilterProvisionSupplier::SaveConfig();
}

JxResult CFirewallProvisionSupplier::RestoreConfig()
{
    // This precedes the base class, which may take the rules again after a failed apply and would
    // then read the policy of the dropped edits.
    m_pDefaultPolicy->Set(m_nSavedDefaultPolicy, true);
    return CFilterProvisionSupplier::RestoreConfig();
}

} // namespace JxTech
