#pragma once

#include "Network/CSocketAddr.h"

#include <optional>

namespace JxTech
{

// An IPv4 network of the unit, and its pool: the addresses that may be leased in it, at most the first 254.
class CDhcpNetwork
{
public:
    // None while the network of this name has no IPv4 address.
    static std::optional<CDhcpNetwork> Find(const CString& rstrName);

    CDhcpNetwork(const CSocketAddr& rOwnAddress, uint8_t uPrefixLength);

    const CSocketAddr& GetOwnAddress() const { return m_ownAddress; }
    CSocketAddr GetMask() const;
    CSocketAddr GetPoolStart() const;
    CSocketAddr GetPoolEnd() const;

    bool Contains(const CSocketAddr& rAddress) const;
    bool IsInPool(const CSocketAddr& rAddress) const;

    bool operator==(const CDhcpNetwork&) const = default;

private:
    CSocketAddr m_ownAddress;
    uint32_t m_uMask;
    uint32_t m_uNetwork;
};

} // namespace JxTech
