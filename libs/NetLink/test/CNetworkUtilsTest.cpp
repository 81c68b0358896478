#include "NetLink/CNetworkUtils.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CNetworkUtils, FormsTheInterfaceIdOfAMacAddress)
{
    constexpr const char* apszCASES[][2] = {
        {"001122334455", "0211:22ff:fe33:4455"},
        {"A0B1C2D3E4F5", "a2b1:c2ff:fed3:e4f5"},
        {"020000000001", "0000:00ff:fe00:0001"},
        {"0011223", "0211:22ff:fe03:0000"},
        {"", "0200:00ff:fe00:0000"},
    };
    for (const auto& [pszMac, pszId] : apszCASES)
    {
        CString strId("before");
        CNetworkUtils::GetIpv6InterfaceIdFromMacAddress(pszMac, strId);
        EXPECT_EQ(pszId, strId);
    }
}

TEST(CNetworkUtils, CutsAddressesAtTheirPrefix)
{
    struct SCase
    {
        const char* pszAddress;
        uint8_t uPrefixLength;
        const char* pszFirst;
        const char* pszLast;
    };
    constexpr SCase astCASES[] = {
        {"192.168.1.77", 26, "192.168.1.64", "192.168.1.127"},
        {"10.1.2.3", 32, "10.1.2.3", "10.1.2.3"},
        {"10.1.2.3", 200, "10.1.2.3", "10.1.2.3"},
        {"10.1.2.3", 0, "0.0.0.0", "255.255.255.255"},
        {"2001:db8:abcd:12::5", 60, "2001:db8:abcd:10::", "2001:db8:abcd:1f:ffff:ffff:ffff:ffff"},
    };
    for (const SCase& rst : astCASES)
    {
        CSocketAddr network;
        CNetworkUtils::GetNetworkAddress(CSocketAddr(rst.pszAddress, 5060), rst.uPrefixLength, network);
        EXPECT_EQ(CSocketAddr(rst.pszFirst), network) << rst.pszAddress;
        CNetworkUtils::GetNetworkAddress(CSocketAddr(rst.pszAddress), rst.uPrefixLength, network, true);
        EXPECT_EQ(CSocketAddr(rst.pszLast), network) << rst.pszAddress;
    }
}

TEST(CNetworkUtils, ComparesSubnetsUnderTheShorterPrefix)
{
    struct SCase
    {
        const char* pszFirst;
        uint8_t uFirst;
        const char* pszSecond;
        uint8_t uSecond;
        bool bSame;
    };
    constexpr SCase astCASES[] = {
        {"192.168.1.10", 24, "192.168.200.1", 16, true},
        {"10.0.0.1", 8, "11.0.0.1", 8, false},
        {"2001:db8::1", 64, "2001:db8:0:5::2", 48, true},
        {"0.0.0.0", 0, "::", 0, false},
    };
    for (const SCase& rst : astCASES)
    {
        EXPECT_EQ(rst.bSame, CNetworkUtils::CompareSubnets(CSocketAddr(rst.pszFirst), rst.uFirst,
                                                           CSocketAddr(rst.pszSecond), rst.uSecond))
            << rst.pszFirst;
    }
}

} // namespace JxTech
