#include "NetLink/RouterAdvertisement.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using CBytes = std::vector<uint8_t>;

CBytes operator+(CBytes first, const CBytes& rSecond)
{
    first.insert(first.end(), rSecond.begin(), rSecond.end());
    return first;
}

const CBytes HEADER = {134, 0, 0, 0, 64, 0x80, 0x07, 0x08, 0, 0, 0, 0, 0, 0, 0, 0}; // M flag, router for 1800 s.
const CBytes MTU = {5, 1, 0, 0, 0, 0, 0x05, 0xDC};

// 2001:db8:1::/64 or another beginning.
CBytes Prefix(uint8_t uFlags, uint8_t uValid, uint8_t uPreferred, CBytes begin = {0x20, 0x01, 0x0D, 0xB8, 0, 1},
              uint8_t uLength = 64)
{
    begin.resize(16);
    return CBytes{3, 4, uLength, uFlags, 0, 0, 0, uValid, 0, 0, 0, uPreferred, 0, 0, 0, 0} + begin;
}

} // namespace

TEST(RouterAdvertisement, IsReadWithThePrefixesThatFormAddresses)
{
    INetLinkEventMgr::SRouterAdvertisement advertisement;
    advertisement.senderAddr = CSocketAddr("fe80::1");
    ASSERT_TRUE(ParseRouterAdvertisement(HEADER + Prefix(0x80, 60, 30) // Not for addresses.
                                             + Prefix(0xC0, 30, 60)    // Preferred for longer than valid.
                                             + Prefix(0xC0, 60, 30, {0xFE, 0x80}) +
                                             Prefix(0xC0, 60, 30, {0x20, 0x01}, 129) + MTU + Prefix(0xC0, 60, 30),
                                         advertisement));
    EXPECT_TRUE(advertisement.bManaged);
    EXPECT_FALSE(advertisement.bOtherConfig);
    EXPECT_EQ(advertisement.senderAddr, advertisement.routerAddr);
    ASSERT_EQ(1u, advertisement.lstPrefixes.GetSize());
    const INetLinkEventMgr::SRouterAdvPrefixInfo& rstPrefix = *advertisement.lstPrefixes[0];
    EXPECT_EQ("2001:db8:1::", rstPrefix.strPrefix);
    EXPECT_EQ(64, rstPrefix.uPrefixLength);
    EXPECT_EQ(60u, rstPrefix.uValidLifetime);
    EXPECT_EQ(30u, rstPrefix.uPreferredLifetime);
}

TEST(RouterAdvertisement, OfNoDefaultRouterStillNamesItsSender)
{
    CBytes message = HEADER;
    message[6] = message[7] = 0;
    INetLinkEventMgr::SRouterAdvertisement advertisement;
    advertisement.senderAddr = CSocketAddr("fe80::1");
    EXPECT_TRUE(ParseRouterAdvertisement(message, advertisement));
    EXPECT_EQ(CSocketAddr(), advertisement.routerAddr);
    EXPECT_EQ(CSocketAddr("fe80::1"), advertisement.senderAddr);
}

TEST(RouterAdvertisement, IsDroppedWhenMalformed)
{
    CBytes code = HEADER;
    code[1] = 1;
    const CBytes prefix = Prefix(0xC0, 60, 30);
    const CBytes aCASES[] = {
        {},
        CBytes(HEADER.begin(), HEADER.end() - 1),
        code,
        HEADER + CBytes{3},
        HEADER + CBytes{3, 0, 0, 0, 0, 0, 0, 0},
        HEADER + CBytes(prefix.begin(), prefix.end() - 1),
        HEADER + prefix + CBytes{5, 255, 0, 0, 0, 0, 0, 0},
    };
    for (const CBytes& rMessage : aCASES)
    {
        INetLinkEventMgr::SRouterAdvertisement advertisement;
        EXPECT_FALSE(ParseRouterAdvertisement(rMessage, advertisement)) << rMessage.size();
    }
}

} // namespace JxTech
