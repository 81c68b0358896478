/*
 * Pins down how a CSocketAddr reads, writes and compares IPv4 and IPv6 addresses. A table of texts
 * gives the expected spelling or a refusal, and random addresses are held against inet_ntop as a
 * second opinion. The last two tests cover the zone of local addresses and the difference between
 * comparing an address, its port and its scope. The zone test counts on an interface named lo.
 */
#include "Network/CSocketAddr.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <random>

using namespace JxTech;

namespace
{

struct SText
{
    const char* m_pszText;
    const char* m_pszAddress; // Null: refused.
};

TEST(CSocketAddr, ReadsNumericTexts)
{
    constexpr SText astTEXTS[] = {
        {"192.168.1.10", "192.168.1.10"},
        {"0xC0.0250.1.10", "192.168.1.10"},
        {"3232235786", "192.168.1.10"},
        {"10.1", "10.0.0.1"},
        {"10.1.300", "10.1.1.44"},
        {"1.2.3.4.", "1.2.3.4"},
        {"0", "0.0.0.0"},
        {"10.1.65536", nullptr},
        {"1.2.3.4.5", nullptr},
        {"1.2.3.4..", nullptr},
        {"1..2", nullptr},
        {"1.2.", nullptr},
        {".1", nullptr},
        {"256.1.1.1", nullptr},
        {"4294967296", nullptr},
        {"-1.2.3.4", nullptr},
        {"08.1.1.1", nullptr},
        {"0x.1.1.1", nullptr},
        {"1.2.3.4 ", nullptr},
        {"host", nullptr},
        {"", nullptr},
        {"2001:db8:0:0:0:0:0:1", "2001:db8::1"},
        {"::ffff:192.168.1.1", "::ffff:c0a8:101"},
        {"1:2:3", "1:2:3::"},
        {"1:2:10.0.0.1", "1:2::a00:1"},
        {"1:0:2:0:0:3:0:0", "1:0:2::3:0:0"},
        {"1:2:3:4:5:6:7:8", "1:2:3:4:5:6:7:8"},
        {"::", "::"},
        {"::1", "::1"},
        {"FE80::", "fe80::"},
        {"1:2:3:4:5:6:7:8:9", nullptr},
        {"1:2:3:4:5:6:7:1.2.3.4", nullptr},
        {"1::2::3", nullptr},
        {"1:2:", nullptr},
        {":1", nullptr},
        {":::", nullptr},
        {"10000::", nullptr},
        {"::1.2.3", nullptr},
        {"::1.2.3.4.", nullptr},
        {"::1.2.3.400", nullptr},
        {"::g", nullptr},
        {"[::1]", nullptr},
    };
    for (const SText& rst : astTEXTS)
    {
        SCOPED_TRACE(rst.m_pszText);
        // A known start shows that a refused text leaves the address alone, and that the port
        // stays 7 either way.
        CSocketAddr address(CSocketAddr::eINET_LOOPBACK, 7);
        const JxResult res = address.SetAddress(rst.m_pszText);
        EXPECT_EQ(rst.m_pszAddress != nullptr, JxSucceeded(res));
        EXPECT_STREQ(rst.m_pszAddress != nullptr ? rst.m_pszAddress : "127.0.0.1", address.GetAddress(false).CStr());
        EXPECT_EQ(7, address.GetPort());
    }
    CSocketAddr address;
    // With these arguments, the short form that the table accepts is refused.
    EXPECT_EQ(resFE_FAIL, address.SetAddress("10.1", 0, EJxBase::eDECIMAL, true));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, address.SetAddress("1.2.3.4", 0, EJxBase{7}));
}

TEST(CSocketAddr, AgreesWithTheSystemOnRandomAddresses)
{
    std::mt19937 random(1);
    for (int n = 0; n < 10000; ++n)
    {
        in6_addr stAddress;
        for (uint8_t& ru : stAddress.s6_addr)
        {
            // About two bytes in three are zero, so that runs of zero groups, which :: shortens,
            // come up often.
            ru = random() % 3 == 0 ? static_cast<uint8_t>(random()) : 0;
        }
        char szText[INET6_ADDRSTRLEN];
        inet_ntop(AF_INET6, &stAddress, szText, sizeof szText);
        const CSocketAddr address(szText);
        ASSERT_EQ(0, memcmp(address.GetBytes().data(), &stAddress, sizeof stAddress)) << szText;
        if (strchr(szText, '.') == nullptr)
        {
            ASSERT_STREQ(szText, address.GetAddress(false).CStr());
        }
    }
}

TEST(CSocketAddr, CarriesTheZoneOfLocalAddresses)
{
    const unsigned uLoopback = if_nametoindex("lo");
    const CSocketAddr linkLocal("fe80::1%lo");
    EXPECT_EQ(uLoopback, linkLocal.GetScopeId());
    EXPECT_STREQ("fe80::1%lo", linkLocal.GetAddress(true).CStr());
    EXPECT_STREQ("fe80::1", linkLocal.GetAddress(false).CStr());
    // An unknown interface name does not refuse the address; it yields zone 0.
    EXPECT_STREQ("fe80::1%0", CSocketAddr("fe80::1%no-such").GetAddress(true).CStr());
    EXPECT_STREQ("fec0::1%3", CSocketAddr("fec0::1%3").GetAddress(true).CStr());

    CSocketAddr address("2001:db8::1%3");
    EXPECT_EQ(3u, address.GetScopeId());
    // The zone is kept for a global address but left out of its text.
    EXPECT_STREQ("2001:db8::1", address.GetAddress(true).CStr());
    address.SetAddress("10.0.0.1");
    EXPECT_EQ(0u, address.GetScopeId());
    EXPECT_EQ(resFE_INVALID_STATE, address.SetScopeId(4));
}

TEST(CSocketAddr, ComparesWhatItIsAskedTo)
{
    const CSocketAddr a("192.168.1.1", 5060);
    const CSocketAddr otherPort("192.168.1.1", 5061);
    const CSocketAddr mapped("::ffff:192.168.1.1", 5060);
    EXPECT_TRUE(a.IsEqualAddress(otherPort));
    EXPECT_FALSE(a == otherPort);
    EXPECT_TRUE(a < otherPort);
    EXPECT_FALSE(a.IsEqualAddress(mapped));
    // Equality takes in the zone.
    EXPECT_FALSE(CSocketAddr("fec0::1%1") == CSocketAddr("fec0::1"));

    for (const char* psz : {"0.0.0.0", "255.255.255.255", "::"})
    {
        EXPECT_FALSE(CSocketAddr(psz).IsValidAddress()) << psz;
    }
    EXPECT_TRUE(CSocketAddr("::1").IsValidAddress());
    // The zone number does not count here, only the kind of address; the IPv4 address below does
    // not even match itself.
    EXPECT_TRUE(CSocketAddr("fe80::1").IsEqualScope(CSocketAddr("fe80::2%1")));
    EXPECT_FALSE(CSocketAddr("2001:db8::1").IsEqualScope(CSocketAddr("fe80::1")));
    EXPECT_FALSE(a.IsEqualScope(a));
}

} // namespace
