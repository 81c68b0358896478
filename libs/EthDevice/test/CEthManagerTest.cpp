#include "EthDevice/CEthManager.h"

#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using CLines = std::vector<std::string>;

CLines GetPortsAndLinks()
{
    const auto spEth = QueryCtrl<IEthDevicesCtrl>("Dcm");
    CVector<IEthDevicesCtrl::SPortInfo> vecPorts;
    CVector<IEthDevicesCtrl::SLinkInfo> vecLinks;
    uint32_t uPorts = 0;
    uint32_t uLinks = 0;
    spEth->GetPortsInfoS(vecPorts);
    spEth->GetNumberOfPortsS(uPorts);
    spEth->GetLinksInfoS(vecLinks);
    spEth->GetNumberOfLinksS(uLinks);
    EXPECT_EQ(vecPorts.GetSize(), uPorts);
    EXPECT_EQ(vecLinks.GetSize(), uLinks);

    CLines lines;
    for (const IEthDevicesCtrl::SPortInfo& rstPort : vecPorts)
    {
        lines.push_back(std::string(rstPort.m_strName) + ' ' + std::string(rstPort.m_strDevice) + ' ' +
                        std::string(rstPort.m_strLinkDevice));
    }
    for (const IEthDevicesCtrl::SLinkInfo& rstLink : vecLinks)
    {
        lines.push_back(std::string(rstLink.m_strDevice));
    }
    return lines;
}

} // namespace

TEST(CEthManager, JoinsTheLinksInABridgeOnRequest)
{
    CMbPlkUnit unit;
    unit.Start();
    EXPECT_EQ((CLines{"ETH1 /dev/eth/network /dev/eth/link0", "ETH2 /dev/eth/computer /dev/eth/link1", "/dev/eth/link0",
                      "/dev/eth/link1"}),
              GetPortsAndLinks());

    for (const char* pszTool : {"brctl", "ifconfig"})
    {
        unit.m_board.PlayProgram(std::string("/sbin/") + pszTool, "echo ${0##*/} \"$@\" >>\"${0%/*}/log\"\n");
    }
    unit.m_board.Write("/dev/eth/link1", "interface=lan1; rm -r x\n");
    unit.m_board.Write("/dev/eth/link2", "no interface\n");
    unit.With<CEthManager>([&](CEthManager& rManager) {
        CVornHwComponent::SInstance stMainboard;
        stMainboard.m_uHwType = 101;
        stMainboard.m_strDeviceFile = "/dev/userport/userport0";
        rManager.OnComponentRemoved(stMainboard);
        unit.m_board.Write("/dev/userport/userport0",
                           unit.m_board.Read("/dev/userport/userport0") + "link[2].device=/dev/eth/link2\n");
        rManager.OnComponentAdded(stMainboard, "eth1-2");
    });
    EXPECT_EQ((CLines{"ETH1 /dev/eth/network /tmp/dev//bridge0-0", "ETH2 /dev/eth/computer /tmp/dev//bridge0-0",
                      "/tmp/dev//bridge0-0"}),
              GetPortsAndLinks());
    EXPECT_EQ("interface=eth1-2", unit.m_board.Read("/tmp/dev/bridge0-0"));
    EXPECT_EQ("brctl addbr eth1-2\nbrctl setfd eth1-2 0\nbrctl addif eth1-2 lan0\nbrctl addif eth1-2 lan1; rm -r "
              "x\nifconfig eth1-2 up\n",
              unit.m_board.Read("/sbin/log"));
}

} // namespace JxTech
