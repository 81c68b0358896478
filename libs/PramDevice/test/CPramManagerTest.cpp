#include "PramDevice/IPramDeviceCtrl.h"

#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CPramManager, KeepsTheCountOfTheNextStartInTheDevice)
{
    CMbPlkUnit unit;
    unit.m_board.Write("/dev/pram", "KBFC=3\nOTHER=7\n");
    unit.Start();
    const auto spPram = QueryCtrl<IPramDeviceCtrl>("Dcm");
    ASSERT_NE(nullptr, spPram);
    const auto getCounts = [&] {
        uint32_t uThis = 0;
        uint32_t uNext = 0;
        spPram->GetBootCountS(uThis);
        spPram->GetNextBootCountS(uNext);
        return std::pair(uThis, uNext);
    };
    EXPECT_EQ(std::pair(3u, 4u), getCounts());

    spPram->SetNextBootCountS(IPramDeviceCtrl::eBOOT_COUNT_FIRST);
    EXPECT_EQ("KBFC=0\nOTHER=7\n", unit.m_board.Read("/dev/pram"));
    EXPECT_EQ(std::pair(3u, 1u), getCounts());

    spPram->SetNextBootCountS(IPramDeviceCtrl::EBootCount{0});
    EXPECT_EQ("KBFC=0\nOTHER=7\n", unit.m_board.Read("/dev/pram"));

    unit.m_board.Write("/dev/pram", "KBFC=none\n");
    EXPECT_EQ(std::pair(3u, 1u), getCounts());
}

} // namespace JxTech
