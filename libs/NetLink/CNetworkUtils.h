#pragma once

#include "Network/CSocketAddr.h"

namespace JxTech
{

// What the network side asks of addresses and networks.
class CNetworkUtils
{
public:
    // The last four groups of the IPv6 address that a MAC address gives (modified EUI-64), as "0211:22ff:fe33:4455".
    // The MAC address is 12 hexadecimal digits; pairs that are missing or wrong count as 0.
    static void GetIpv6InterfaceIdFromMacAddress(const CString& rstrMacAddress, CString& rstrInterfaceId);

    // The address with all bits behind the prefix cleared, or set; without port and scope.
    static void GetNetworkAddress(const CSocketAddr& rAddress, uint8_t uPrefixLength, CSocketAddr& rNetwork,
                                  bool bSetHostBits = false);

    // Whether both lie in one subnet under the shorter of the prefixes. Scopes play no part.
    static bool CompareSubnets(const CSocketAddr& rFirst, uint8_t uFirstPrefixLength, const CSocketAddr& rSecond,
                               uint8_t uSecondPrefixLength);

    // An IPv6 address of fe80::/10, which says little without its scope.
    static bool IsLinkLocal(const CSocketAddr& rAddress);

    // The network interface of "Uplink-GU-1": "Uplink". One that has a single network shares its name.
    static CString GetNetworkBaseName(const CString& rstrNetwork);
};

} // namespace JxTech
