#include "PotsDevice/CPotsManager.h"

#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using CLines = std::vector<std::string>;

CLines GetPorts()
{
    CVector<IPotsDevicesCtrl::SInfo> vecPorts{{"old", "old", 9}};
    QueryCtrl<IPotsDevicesCtrl>("Dcm")->GetDevicesInfoS(vecPorts);
    uint32_t uCount = 0;
    QueryCtrl<IPotsDevicesCtrl>("Dcm")->GetNumberOfDevicesS(uCount);
    EXPECT_EQ(vecPorts.GetSize(), uCount);

    CLines lines;
    for (const IPotsDevicesCtrl::SInfo& rstPort : vecPorts)
    {
        lines.push_back(std::string(rstPort.m_strName) + ' ' + std::string(rstPort.m_strDevice) + ' ' +
                        std::to_string(rstPort.m_uPortIndex));
    }
    return lines;
}

} // namespace

TEST(CPotsManager, ListsThePortsOfAllBoards)
{
    CMbPlkUnit unit;
    unit.Start("fxx[0].device=/dev/a\nfxx[1].device=/dev/b\nfxx[0].name=fxx0\nfxx[1].name=fxx1\n");
    const CLines mainboard = {"Port1 /dev/a 0", "Port2 /dev/b 0"};
    EXPECT_EQ(mainboard, GetPorts());

    // With a name that nobody knows, and one that is missing.
    CVornHwComponent::SInstance stBoard;
    stBoard.m_uHwType = 101;
    stBoard.m_strLocation = "Slot 2";
    stBoard.m_uPortIndex = 2;
    stBoard.m_strDeviceFile = "/dev/card";
    unit.m_board.Write(
        "/dev/card",
        "fxx[0].device=/dev/c\nfxx[0].name=fxx3\nfxx[1].device=/dev/d\nfxx[1].name=strange\nfxx[2].device=/dev/e\n");
    unit.With<CPotsManager>([&](CPotsManager& rManager) { rManager.OnComponentAdded(stBoard); });
    EXPECT_EQ((CLines{mainboard[0], mainboard[1], "Slot 2/Port4 /dev/c 2", "Slot 2/ /dev/d 2", "Slot 2/ /dev/e 2"}),
              GetPorts());

    unit.With<CPotsManager>([&](CPotsManager& rManager) { rManager.OnComponentRemoved(stBoard); });
    EXPECT_EQ(mainboard, GetPorts());
}

} // namespace JxTech
