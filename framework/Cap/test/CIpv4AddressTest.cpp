/*
 * Checks that IPv4 addresses are read from text, written back and ordered by their bytes from the
 * first to the last.
 */
#include "Cap/CIpv4Address.h"

#include <gtest/gtest.h>

using namespace JxTech;

TEST(CIpv4Address, ReadsDottedText)
{
    const struct
    {
        const char* pszText;
        // Null where the text must be refused.
        const char* pszResult;
    } astCASES[] = {
        {"192.168.1.1", "192.168.1.1"},
        {"10.0.0.1 eth0", "10.0.0.1"},
        {"192.168.1.256", nullptr},
        {"1.2.3", nullptr},
        {"1.2.3.4294967297", nullptr},
        {"", nullptr},
        {nullptr, nullptr},
    };
    // 4294967297 is 2 to the power of 32 plus 1 and would pass as 1 if the number wrapped.
    for (const auto& rstCase : astCASES)
    {
        // A known address beforehand shows that a refused text leaves it unchanged.
        CIpv4Address address("7.7.7.7");
        EXPECT_EQ(address.Set(rstCase.pszText), rstCase.pszResult != nullptr);
        char sz[16];
        const size_t uLength = address.GetString(sz, sizeof(sz));
        EXPECT_EQ(uLength, strlen(sz));
        EXPECT_STREQ(sz, rstCase.pszResult == nullptr ? "7.7.7.7" : rstCase.pszResult);
    }
}

TEST(CIpv4Address, OrdersByBytes)
{
    EXPECT_LT(CIpv4Address("10.0.0.1"), CIpv4Address("10.0.1.0"));
    // 200 sets the highest bit, so a signed comparison would put it first.
    EXPECT_GT(CIpv4Address("200.0.0.0"), CIpv4Address("100.255.255.255"));
    // The upper end belongs to the range.
    EXPECT_TRUE(CIpv4Address("10.0.0.5").IsInRange(CIpv4Address("10.0.0.1"), CIpv4Address("10.0.0.5")));
    EXPECT_FALSE(CIpv4Address("10.0.0.6").IsInRange(CIpv4Address("10.0.0.1"), CIpv4Address("10.0.0.5")));
}
