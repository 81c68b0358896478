/*
 * Checks that a CMac takes twelve hexadecimal digits without separators, keeps its former address
 * when a text is refused, and refuses zeros both as text and as bytes. A text keeps its letter
 * case, whereas bytes are written in capitals.
 */
#include "Network/CMac.h"

#include <gtest/gtest.h>

using namespace JxTech;

TEST(CMac, KeepsTheLastValidAddress)
{
    CMac mac;
    EXPECT_STREQ("0A1B2CFFFFFF", mac.GetMacStr().CStr());
    for (const char* psz : {"0A:1B:2C:3D:4E:5F", "000000000000", "0a1b2c3d4e5", "0a1b2c3d4e5f0", "0a1b2c3d4e5g"})
    {
        EXPECT_FALSE(mac.SetMac(CString(psz))) << psz;
    }
    EXPECT_STREQ("0A1B2CFFFFFF", mac.GetMacStr().CStr());

    EXPECT_TRUE(mac.SetMac(CString("0a1b2c3d4e5f")));
    EXPECT_STREQ("0a1b2c3d4e5f", mac.GetMacStr().CStr());
    const CMac::Bytes auMac = {0x0A, 0x1B, 0x2C, 0x3D, 0x4E, 0x5F};
    EXPECT_EQ(auMac, mac.GetMac());

    EXPECT_TRUE(mac.SetMac(auMac.data()));
    EXPECT_STREQ("0A1B2C3D4E5F", mac.GetMacStr().CStr());
    EXPECT_FALSE(mac.SetMac(CMac::Bytes{}.data()));
}
