/*
 * Turns the address and ports of a rule into numbers and tells whether one end of a packet lies
 * within both.
 */
#include "cp_NatFw/CRuleEnd.h"

#include "Config/Validators.h"
#include "NetLink/CNetworkUtils.h"

namespace JxTech
{

namespace
{

constexpr uint8_t uHOST_PREFIX_LENGTH = 32;

} // namespace

CRuleEnd::CRuleEnd(const CString& rstrAddress, const CString& rstrPorts) : m_stPorts(ReadPorts(rstrPorts))
{
    if (!rstrAddress.IsEmpty())
    {
        ExtractIpAddrMask(rstrAddress, m_address, m_uPrefixLength);
        if (rstrAddress.View().find('/') == std::string_view::npos)
        {
            m_uPrefixLength = uHOST_PREFIX_LENGTH;
        }
    }
}

bool CRuleEnd::Contains(const CSocketAddr& rEnd) const
{
    return rEnd.GetPort() >= m_stPorts.m_uFirst && rEnd.GetPort() <= m_stPorts.m_uLast &&
           CNetworkUtils::CompareSubnets(rEnd, uHOST_PREFIX_LENGTH, m_address, m_uPrefixLength);
}

} // namespace JxTech
