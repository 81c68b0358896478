#include "cp_NatFw/CNatProvisionSupplier.h"

#include "Config/Validators.h"
#include "cp_NatFw/RuleTexts.h"

#include <algorithm>
#include <ranges>

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr char szLISTING_FILE[] = "Nat_rules.tmp";

struct SDirection
{
    CNatFwCtrl::SChain m_stChain;
    EAddressForm m_eSourceForm;
    EAddressForm m_eDestinationForm;
};

// In the order of ENatType. The side that is translated may also be one address of the unit.
constexpr SDirection ms_astDIRECTIONS[] = {
    {CNatFwCtrl::ms_stNAT_POSTROUTING, EAddressForm::eSUBNET_OR_HOST, EAddressForm::eSUBNET},
    {CNatFwCtrl::ms_stNAT_PREROUTING, EAddressForm::eSUBNET, EAddressForm::eSUBNET_OR_HOST},
};

bool IsValidNewAddress(const CString& rstrText)
{
    CString strHost;
    CString strPort;
    return !rstrText.IsEmpty() && ExtractIpHostNamePort(rstrText, strHost, strPort, false) &&
           strHost.View().find('/') == std::string_view::npos && IsValidRuleAddress(strHost, EAddressForm::eHOST) &&
           IsValidPort(strPort);
}

// False when there is no host to translate to.
bool ResolveNewAddress(CString& rstrText)
{
    CString strHost;
    CString strPort;
    ExtractIpHostNamePort(rstrText, strHost, strPort, false);
    const CString strAddress = ResolveRuleAddress(strHost, EAddressForm::eHOST).value_or(CString());
    rstrText = strPort.IsEmpty() ? strAddress : strAddress + ':' + strPort;
    return !strAddress.IsEmpty();
}

} // namespace

CNatProvisionSupplier::CNatProvisionSupplier(CNatFwCtrl& rCtrl)
    : CFilterProvisionSupplier(rCtrl, CNatFwCtrl::eNAT, {NatConfigModifiedStatus, NatApplyConfig, NatRollbackConfig})
{
}

void CNatProvisionSupplier::InitializeObjects()
{
    CFilterProvisionSupplier::InitializeObjects();
    AddRules(m_sourceRules, NatInsertSourceRule);
    AddStatus(m_sourceStatus, NatSNatRulesStatus);
    AddRules(m_destinationRules, NatInsertDestinationRule);
    AddStatus(m_destinationStatus, NatDNatRulesStatus);
    Add(m_insertSourceRule);
    Add(m_insertDestinationRule);
    Add(m_applyConfig);
    Add(m_rollbackConfig);
}

// The rules

bool CNatProvisionSupplier::IsValidText(SUnalignedUInt16 uColumnar, const CString& rstrText) const
{
    switch (uColumnar)
    {
    case NatSNatRulesSourceAddress:
    case NatDNatRulesDestinationAddress:
        return IsValidRuleAddress(rstrText, EAddressForm::eSUBNET_OR_HOST);
    case NatSNatRulesDestinationAddress:
    case NatDNatRulesSourceAddress:
        return IsValidRuleAddress(rstrText, EAddressForm::eSUBNET);
    case NatSNatRulesNewAddress:
    case NatDNatRulesNewAddress:
        return IsValidNewAddress(rstrText);
    default:
        return IsValidPort(rstrText);
    }
}

void CNatProvisionSupplier::TakeRules()
{
    const auto takeRules = [this](CNatFwCtrl::ENatType eType, const auto& rTable) {
        std::vector<SNatRule>& rvecRules = m_avecRules[eType];
        rvecRules = m_avecRescueRule[eType];
        for (unsigned u = 0; const auto* pRow = rTable.GetRowAt(u); ++u)
        {
            if (pRow->m_Activation.Get() == nENABLE)
            {
                rvecRules.push_back({ReadMatch(*pRow), pRow->m_NewAddress.Get()});
            }
        }
    };
    takeRules(CNatFwCtrl::eNAT_TYPE_SOURCE, m_sourceRules);
    takeRules(CNatFwCtrl::eNAT_TYPE_DESTINATION, m_destinationRules);
}

bool CNatProvisionSupplier::NamesNetwork(const CString& rstrNetwork) const
{
    return std::ranges::any_of(m_avecRules | std::views::join, [&](const SNatRule& rst) {
        return CFilterProvisionSupplier::NamesNetwork(rst, rstrNetwork) ||
               GetNamedNetwork(rst.m_strNewAddress) == rstrNetwork;
    });
}

JxResult CNatProvisionSupplier::ProgramRules(FIsOutdated& risOutdated)
{
    CNatRulesInForce sources(CNatFwCtrl::eNAT_TYPE_SOURCE);
    CNatRulesInForce destinations(CNatFwCtrl::eNAT_TYPE_DESTINATION);
    const JxResult res = JxRGetWorstOf(ProgramChain(sources), ProgramChain(destinations));
    risOutdated = [=](const SConnection& rst) {
        const bool bUdp = rst.m_uProtocol == IPPROTO_UDP;
        if (bUdp && !rst.m_bFromUnit)
        {
            return !destinations.Give(rst.m_source, rst.m_destination, rst.m_newDestination) ||
                   (!rst.m_bToUnit && !sources.Give(rst.m_source, rst.m_newDestination, rst.m_newSource));
        }
        // The others are lost when their address is. An uplink that is gone may come back with the same one. What the
        // unit itself has sent in vain may have slipped out before its rule was there.
        const bool bTranslated = !rst.m_newSource.IsEqualAddress(rst.m_source);
        return (bTranslated || (bUdp && !rst.m_bAnswered)) && !sources.IsEmpty() && !sources.Name(rst.m_newSource);
    };
    return res;
}

JxResult CNatProvisionSupplier::ProgramChain(CNatRulesInForce& rRules)
{
    const CNatFwCtrl::ENatType eType = rRules.GetType();
    const SDirection& rstDirection = ms_astDIRECTIONS[eType];
    std::vector<CVector<CString>> vecRules;
    for (const SNatRule& rstRule : m_avecRules[eType])
    {
        SNatRule stRule = rstRule;
        if (Resolve(stRule, rstDirection.m_eSourceForm, rstDirection.m_eDestinationForm) &&
            ResolveNewAddress(stRule.m_strNewAddress))
        {
            vecRules.push_back(WriteNatRule(stRule, eType));
            rRules.Append(stRule);
        }
        else if (!rstRule.m_strNewAddress.IsEmpty() && rstRule.m_strNewAddress != szRESCUE_ADDRESS)
        {
            rRules.SetWaiting();
        }
    }
    return m_rCtrl.ReplaceRules(rstDirection.m_stChain, vecRules);
}

// Status

void CNatProvisionSupplier::AddStatus(SStatus& rStatus, SUnalignedUInt16 uTable)
{
    const std::vector<SNatRule>& rvecRules = rStatus.m_vecRules;
    const auto count = [this, &rvecRules] {
        RefreshStatus();
        return rvecRules.size();
    };
    Add(rStatus.m_table, uTable, count,
        [&rvecRules](size_t u) { return ShowMatch(rvecRules[u], rvecRules[u].m_strNewAddress); });
}

void CNatProvisionSupplier::ReadStatus()
{
    if (JxSucceeded(m_rCtrl.GetNatRules(CNatFwCtrl::ms_stNAT_POSTROUTING, szLISTING_FILE, m_sourceStatus.m_vecRules)))
    {
        m_rCtrl.GetNatRules(CNatFwCtrl::ms_stNAT_PREROUTING, szLISTING_FILE, m_destinationStatus.m_vecRules);
    }
}

// The partial reset

// It comes first, so that no other rule leads the rescue network's packets astray.
void CNatProvisionSupplier::EnsureRescueRule(CNatFwCtrl::ENatType eType, auto& rTable,
                                             const CNatFwCtrl::SMatch& rstMatch)
{
    const auto isRescueRule = [&](const auto& rRow) {
        return ReadMatch(rRow) == rstMatch && rRow.m_NewAddress.Get() == szRESCUE_ADDRESS;
    };
    const auto writeRescueRule = [&](auto& rRow) {
        WriteMatch(rRow, rstMatch);
        rRow.m_NewAddress.Set(szRESCUE_ADDRESS, true);
    };
    const bool bListed = EnsureRescueRow(rTable, isRescueRule, writeRescueRule, 0);
    m_avecRescueRule[eType].assign(bListed ? 0 : 1, {rstMatch, szRESCUE_ADDRESS});
}

void CNatProvisionSupplier::OnPartialReset()
{
    Rescue([this] {
        EnsureRescueRule(CNatFwCtrl::eNAT_TYPE_SOURCE, m_sourceRules,
                         {szRESCUE_SUBNET, {}, {}, {}, CNatFwCtrl::ePROTOCOL_ALL});
        EnsureRescueRule(CNatFwCtrl::eNAT_TYPE_DESTINATION, m_destinationRules,
                         {{}, {}, szRESCUE_SUBNET, {}, CNatFwCtrl::ePROTOCOL_ALL});
    });
}

} // namespace JxTech
