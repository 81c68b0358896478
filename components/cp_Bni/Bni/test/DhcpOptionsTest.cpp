#include "Bni/DhcpOptions.h"

#include "Bni/Networks.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

struct SCase
{
    const char* m_pszText;
    const char* m_pszRead;
};

} // namespace

TEST(DhcpOptions, RoutesAreReadUpToTheFirstFault)
{
    constexpr SCase astCASES[] = {
        {"24 192 168 1 192 168 1 254", "192.168.1.0/24 192.168.1.254;"},
        {"0 10 0 0 1  9 10 128 10 0 0 2", "0.0.0.0/0 10.0.0.1;10.128.0.0/9 10.0.0.2;"},
        {"32 1 2 3 4 10 0 0 1 33 1 2 3 4 5 10 0 0 1", "1.2.3.4/32 10.0.0.1;"},
        {"24 192 168 1 192 168 1", ""},
        {"", ""},
    };
    for (const SCase& rst : astCASES)
    {
        CString strRead;
        for (const auto& [destination, router, uPrefixLength] : ExtractClasslessStaticRoutes(rst.m_pszText))
        {
            strRead.Format(strRead.GetSize(), "%s/%u %s;", destination.GetAddress(false).CStr(), uPrefixLength,
                           router.GetAddress(false).CStr());
        }
        EXPECT_STREQ(strRead.CStr(), rst.m_pszRead) << rst.m_pszText;
    }
}

TEST(DhcpOptions, VendorOptionsAreTakenWholeOrNotAtAll)
{
    constexpr SCase astCASES[] = {
        {"01:02:61:62:2:1:63", "1=ab;2=c;"},
        {"01:01:61:01:01:62", "1=a;"},
        {"01:01:61:00:00", "1=a;"},
        {"01:01:61:00:00:02:01:62", ""},
        {"01:01:61:02", ""},
        {"01:05:61", ""},
        {"01:01:61:ff", "1=a;"},
    };
    for (const SCase& rst : astCASES)
    {
        std::string strRead;
        for (const auto& [uCode, rblobValue] : ParseVendorOptions(HexStringToBytes(rst.m_pszText)))
        {
            strRead += std::to_string(uCode) + '=' + std::string(rblobValue.View()) + ';';
        }
        EXPECT_EQ(strRead, rst.m_pszRead) << rst.m_pszText;
    }
}

TEST(DhcpOptions, AMaskCountsUpToItsFirstZero)
{
    constexpr SCase astCASES[] = {{"255.255.240.0", "20"},   {"255.255.0.255", "16"},
                                  {"255.255.255.255", "32"}, {"64", "0"},
                                  {"ffff::", "0"},           {"", "0"}};
    for (const SCase& rst : astCASES)
    {
        EXPECT_EQ(std::to_string(GetMaskPrefixLength(rst.m_pszText)), rst.m_pszRead) << rst.m_pszText;
    }
}

} // namespace JxTech
