#include "cp_NatFw/CNatRulesInForce.h"

#include "Config/Validators.h"
#include "NetLink/CNetworkUtils.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint8_t uHOST_PREFIX_LENGTH = 32;

} // namespace

CNatRulesInForce::SEnds CNatRulesInForce::ReadEnds(const CString& rstrAddress, const CString& rstrPorts)
{
    SEnds st{{}, 0, ReadPorts(rstrPorts)};
    if (!rstrAddress.IsEmpty())
    {
        ExtractIpAddrMask(rstrAddress, st.m_address, st.m_uPrefixLength);
        if (rstrAddress.View().find('/') == std::string_view::npos)
        {
            st.m_uPrefixLength = uHOST_PREFIX_LENGTH;
        }
    }
    return st;
}

bool CNatRulesInForce::Contain(const SEnds& rstEnds, const CSocketAddr& rEnd)
{
    return rEnd.GetPort() >= rstEnds.m_stPorts.m_uFirst && rEnd.GetPort() <= rstEnds.m_stPorts.m_uLast &&
           CNetworkUtils::CompareSubnets(rEnd, uHOST_PREFIX_LENGTH, rstEnds.m_address, rstEnds.m_uPrefixLength);
}

void CNatRulesInForce::Append(const CNatFwCtrl::SNatRule& rstRule)
{
    // Only these have ports.
    const bool bUdp = rstRule.m_nProtocol == CNatFwCtrl::ePROTOCOL_UDP;
    const auto readEnds = [&](const CString& rstrAddress, const CString& rstrPorts) {
        return ReadEnds(rstrAddress, bUdp ? rstrPorts : CString());
    };
    const std::string_view newAddress = rstRule.m_strNewAddress;
    const size_t uColon = std::min(newAddress.find(':'), newAddress.size());
    m_vecRules.push_back({.m_bForUdp = bUdp || rstRule.m_nProtocol == CNatFwCtrl::ePROTOCOL_ALL,
                          .m_stSource = readEnds(rstRule.m_strSourceAddress, rstRule.m_strSourcePort),
                          .m_stDestination = readEnds(rstRule.m_strDestinationAddress, rstRule.m_strDestinationPort),
                          .m_stNew = readEnds(CString(newAddress.substr(0, uColon)),
                                              CString(newAddress.substr(std::min(uColon + 1, newAddress.size()))))});
}

bool CNatRulesInForce::Give(const CSocketAddr& rSource, const CSocketAddr& rDestination, const CSocketAddr& rNew) const
{
    const bool bSource = m_eType == CNatFwCtrl::eNAT_TYPE_SOURCE;
    // The kernel changes the port of a source also by itself, where two would have the same.
    const bool bPortKept = bSource || rNew.IsEqualPort(rDestination);
    const auto it = std::ranges::find_if(m_vecRules, [&](const SRule& rst) {
        return rst.m_bForUdp && Contain(rst.m_stSource, rSource) && Contain(rst.m_stDestination, rDestination);
    });
    if (it == m_vecRules.end())
    {
        return m_bWaiting || (bPortKept && rNew.IsEqualAddress(bSource ? rSource : rDestination));
    }
    return Contain(it->m_stNew, rNew) && (bPortKept || it->m_stNew.m_stPorts.m_uFirst != 0);
}

bool CNatRulesInForce::Name(const CSocketAddr& rAddress) const
{
    return std::ranges::any_of(m_vecRules,
                               [&](const SRule& rst) { return rst.m_stNew.m_address.IsEqualAddress(rAddress); });
}

} // namespace JxTech
