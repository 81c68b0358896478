/*
 * Works on raw address bytes and network names: it forms IPv6 interface identifiers, cuts
 * addresses down to their subnet, recognises link-local ones and shortens names. CompareSubnets
 * builds on GetNetworkAddress; the other functions stand alone, and none keeps state.
 */
#include "NetLink/CNetworkUtils.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

void CNetworkUtils::GetIpv6InterfaceIdFromMacAddress(const CString& rstrMacAddress, CString& rstrInterfaceId)
{
    JX_ASSERT(rstrMacAddress.GetSize() == 12);

    uint8_t auMac[6] = {};
    const std::string_view strDigits = rstrMacAddress;
    for (size_t u = 0; u < std::size(auMac) && 2 * u < strDigits.size(); ++u)
    {
        const std::string_view strPair = strDigits.substr(2 * u, 2);
        std::from_chars(strPair.data(), strPair.data() + strPair.size(), auMac[u], 16);
    }
    constexpr uint8_t uLOCALLY_ADMINISTERED = 0x02; // IPv6 turns its meaning round.
    // For 001122334455 the first byte turns from 0x00 into 0x02, and ff:fe goes into the middle.
    rstrInterfaceId.Format(0, "%02x%02x:%02xff:fe%02x:%02x%02x", auMac[0] ^ uLOCALLY_ADMINISTERED, auMac[1], auMac[2],
                           auMac[3], auMac[4], auMac[5]);
}

void CNetworkUtils::GetNetworkAddress(const CSocketAddr& rAddress, uint8_t uPrefixLength, CSocketAddr& rNetwork,
                                      bool bSetHostBits)
{
    uint8_t auBytes[16];
    unsigned uSize = 0;
    rAddress.GetAddress(sizeof auBytes, auBytes, &uSize);
    // With prefix 20, bytes 0 and 1 stay, byte 2 has 4 network bits and host mask 0x0F, and the
    // later ones get mask 0xFF. For those the unsigned subtraction wraps; max<int> sees a negative
    // number and gives 0.
    for (unsigned u = uPrefixLength / 8; u < uSize; ++u)
    {
        const unsigned uNetworkBits = std::max<int>(uPrefixLength - 8 * u, 0);
        const uint8_t uHostMask = 0xFF >> uNetworkBits;
        auBytes[u] = bSetHostBits ? auBytes[u] | uHostMask : auBytes[u] & ~uHostMask;
    }
    rNetwork = CSocketAddr(auBytes, uSize, rAddress.GetAddressFamily());
}

bool CNetworkUtils::CompareSubnets(const CSocketAddr& rFirst, uint8_t uFirstPrefixLength, const CSocketAddr& rSecond,
                                   uint8_t uSecondPrefixLength)
{
    const uint8_t uPrefixLength = std::min(uFirstPrefixLength, uSecondPrefixLength);
    CSocketAddr first;
    CSocketAddr second;
    GetNetworkAddress(rFirst, uPrefixLength, first);
    GetNetworkAddress(rSecond, uPrefixLength, second);
    return first.IsEqualAddress(second);
}

bool CNetworkUtils::IsLinkLocal(const CSocketAddr& rAddress)
{
    const std::span<const uint8_t> bytes = rAddress.GetBytes();
    // The family is tested first, so the two bytes are read for IPv6 only. The mask lets fe80 to
    // febf through.
    return rAddress.GetAddressFamily() == CSocketAddr::eINET6 && bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80;
}

CString CNetworkUtils::GetNetworkBaseName(const CString& rstrNetwork)
{
    // Without a dash, find gives npos and substr keeps the whole name.
    return CString(rstrNetwork.View().substr(0, rstrNetwork.View().find('-')));
}

} // namespace JxTech
