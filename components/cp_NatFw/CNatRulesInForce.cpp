#include "cp_NatFw/CNatRulesInForce.h"

#include <algorithm>

namespace JxTech
{

void CNatRulesInForce::Append(const CNatFwCtrl::SNatRule& rstRule)
{
    // Only these have ports.
    const bool bUdp = rstRule.m_nProtocol == CNatFwCtrl::ePROTOCOL_UDP;
    const auto makeEnd = [&](const CString& rstrAddress, const CString& rstrPorts) {
        return CRuleEnd(rstrAddress, bUdp ? rstrPorts : CString());
    };
    const std::string_view newAddress = rstRule.m_strNewAddress;
    const size_t uColon = std::min(newAddress.find(':'), newAddress.size());
    m_vecRules.push_back({.m_bForUdp = bUdp || rstRule.m_nProtocol == CNatFwCtrl::ePROTOCOL_ALL,
                          .m_source = makeEnd(rstRule.m_strSourceAddress, rstRule.m_strSourcePort),
                          .m_destination = makeEnd(rstRule.m_strDestinationAddress, rstRule.m_strDestinationPort),
                          .m_new = makeEnd(CString(newAddress.substr(0, uColon)),
                                           CString(newAddress.substr(std::min(uColon + 1, newAddress.size()))))});
}

bool CNatRulesInForce::Give(const CSocketAddr& rSource, const CSocketAddr& rDestination, const CSocketAddr& rNew) const
{
    const bool bSource = m_eType == CNatFwCtrl::eNAT_TYPE_SOURCE;
    // The kernel changes the port of a source also by itself, where two would have the same.
    const bool bPortKept = bSource || rNew.IsEqualPort(rDestination);
    const auto it = std::ranges::find_if(m_vecRules, [&](const SRule& rst) {
        return rst.m_bForUdp && rst.m_source.Contains(rSource) && rst.m_destination.Contains(rDestination);
    });
    if (it == m_vecRules.end())
    {
        return m_bWaiting || (bPortKept && rNew.IsEqualAddress(bSource ? rSource : rDestination));
    }
    return it->m_new.Contains(rNew) && (bPortKept || it->m_new.NamesPort());
}

bool CNatRulesInForce::Name(const CSocketAddr& rAddress) const
{
    return std::ranges::any_of(m_vecRules,
                               [&](const SRule& rst) { return rst.m_new.GetAddress().IsEqualAddress(rAddress); });
}

} // namespace JxTech
