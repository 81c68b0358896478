#include "cp_Dhcp/CDhcpNetwork.h"

#include "Cap/ByteCursor.h"
#include "NetLink/CNetLinkManager.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint32_t uMAX_POOL = 254;

uint32_t ToNumber(const CSocketAddr& rAddress)
{
    return CByteReader(rAddress.GetBytes()).Read<uint32_t>();
}

CSocketAddr ToAddress(uint32_t uNumber)
{
    return CSocketAddr(ToBigEndian(uNumber).data(), sizeof uNumber, CSocketAddr::eINET);
}

} // namespace

std::optional<CDhcpNetwork> CDhcpNetwork::Find(const CString& rstrName)
{
    CSocketAddr address;
    uint8_t uPrefixLength = 0;
    if (!CNetLinkManager::Instance()->GetNetworkIpAddr(rstrName, address, &uPrefixLength) ||
        address.GetAddressFamily() != CSocketAddr::eINET || !address.IsValidAddress())
    {
        return std::nullopt;
    }
    return CDhcpNetwork(address, uPrefixLength);
}

CDhcpNetwork::CDhcpNetwork(const CSocketAddr& rOwnAddress, uint8_t uPrefixLength)
    : m_ownAddress(rOwnAddress), m_uMask(uPrefixLength < 32 ? ~(UINT32_MAX >> uPrefixLength) : UINT32_MAX),
      m_uNetwork(ToNumber(rOwnAddress) & m_uMask)
{
}

CSocketAddr CDhcpNetwork::GetMask() const
{
    return ToAddress(m_uMask);
}

CSocketAddr CDhcpNetwork::GetPoolStart() const
{
    return ToAddress(m_uNetwork + 1);
}

CSocketAddr CDhcpNetwork::GetPoolEnd() const
{
    return ToAddress(m_uNetwork + std::min(~m_uMask, uMAX_POOL));
}

bool CDhcpNetwork::Contains(const CSocketAddr& rAddress) const
{
    return rAddress.GetAddressFamily() == CSocketAddr::eINET && (ToNumber(rAddress) & m_uMask) == m_uNetwork;
}

bool CDhcpNetwork::IsInPool(const CSocketAddr& rAddress) const
{
    const uint32_t uHost = ToNumber(rAddress) & ~m_uMask;
    return Contains(rAddress) && uHost >= 1 && uHost <= uMAX_POOL;
}

} // namespace JxTech
