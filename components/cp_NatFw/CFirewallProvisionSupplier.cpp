#include "cp_NatFw/CFirewallProvisionSupplier.h"

#include "cp_NatFw/CRuleEnd.h"

#include <algorithm>

namespace JxTech
{

namespace
{

int32_t ToRuleProtocol(uint8_t uProtocol)
{
    switch (uProtocol)
    {
    case IPPROTO_TCP:
        return CNatFwCtrl::ePROTOCOL_TCP;
    case IPPROTO_UDP:
        return CNatFwCtrl::ePROTOCOL_UDP;
    case IPPROTO_ICMP:
        return CNatFwCtrl::ePROTOCOL_ICMP;
    default:
        return CNatFwCtrl::ePROTOCOL_ALL;
    }
}

// A rule as it is asked here.
struct SJudge
{
    explicit SJudge(const CNatFwCtrl::SRule& rst)
        : m_nProtocol(rst.m_nProtocol),
          m_source(rst.m_strSourceAddress, HasPorts(rst) ? rst.m_strSourcePort : CString()),
          m_destination(rst.m_strDestinationAddress, HasPorts(rst) ? rst.m_strDestinationPort : CString()),
          m_bAdmits(rst.m_nAction == CNatFwCtrl::eACTION_ACCEPT)
    {
    }

    bool IsFor(uint8_t uProtocol, const CSocketAddr& rSource, const CSocketAddr& rDestination) const
    {
        return (m_nProtocol == CNatFwCtrl::ePROTOCOL_ALL || m_nProtocol == ToRuleProtocol(uProtocol)) &&
               m_source.Contains(rSource) && m_destination.Contains(rDestination);
    }

    int32_t m_nProtocol;
    CRuleEnd m_source;
    CRuleEnd m_destination;
    bool m_bAdmits;
};

} // namespace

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
    std::erase_if(vecRules, [this](SRule& rst) {
        return !Resolve(rst, EAddressForm::eSUBNET, m_rstFirewall.m_eDestinationForm);
    });
    return vecRules;
}

CLocalFirewall::FAdmits CFirewallProvisionSupplier::MakeJudge() const
{
    std::vector<SRule> vecRules = ResolveRules();
    std::erase_if(vecRules,
                  [](const SRule& rst) { return rst.m_nConnectionState == CNatFwCtrl::eSTATE_ESTABLISHED_OR_RELATED; });
    return [vecJudges = std::vector<SJudge>(vecRules.begin(), vecRules.end()),
            bByDefault = m_nDefaultPolicy == CNatFwCtrl::eACTION_ACCEPT](uint8_t uProtocol, const CSocketAddr& rSource,
                                                                         const CSocketAddr& rDestination) {
        const auto it = std::ranges::find_if(
            vecJudges, [&](const SJudge& rst) { return rst.IsFor(uProtocol, rSource, rDestination); });
        return it == vecJudges.end() ? bByDefault : it->m_bAdmits;
    };
}

JxResult CFirewallProvisionSupplier::ProgramRules(FIsOutdated&)
{
    std::vector<CVector<CString>> vecRules;
    std::ranges::transform(ResolveRules(), std::back_inserter(vecRules), &WriteRule);

    // Neither the old rules nor the new ones ever stand beside a policy that is more open than their own.
    const auto setPolicy = [this] { return m_rCtrl.SetDefaultPolicy(m_eFeature, m_nDefaultPolicy); };
    const bool bCloses = m_nDefaultPolicy == CNatFwCtrl::eACTION_DROP;
    if (const JxResult res = bCloses ? setPolicy() : resS_OK; JxFailed(res))
    {
        return res;
    }
    const JxResult res = m_rCtrl.ReplaceRules(m_rstFirewall.m_stChain, vecRules);
    return bCloses ? res : JxRGetWorstOf(res, setPolicy());
}

void CFirewallProvisionSupplier::AddStatus(SUnalignedUInt16 uTable,
                                           CVornMixNumberedTableStub::CCells (*pfnShow)(const SRule&))
{
    const auto count = [this] {
        RefreshStatus();
        return m_vecStatusRules.size();
    };
    Add(m_rulesStatus, uTable, count, [this, pfnShow](size_t u) { return pfnShow(m_vecStatusRules[u]); });
}

void CFirewallProvisionSupplier::ReadStatus()
{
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
    m_pDefaultPolicy->Set(m_nSavedDefaultPolicy, true);
    return CFilterProvisionSupplier::RestoreConfig();
}

} // namespace JxTech
