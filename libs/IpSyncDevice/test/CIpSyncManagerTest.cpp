#include "IpSyncDevice/CIpSyncManager.h"

#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CIpSyncManager, LoadsTheDriverToReadItsDevices)
{
    CMbPlkUnit unit;
    // The board tells the device only while the driver is there.
    const std::string strBoard = "$(dirname \"$0\")/../dev/userport/userport0";
    unit.m_board.PlayProgram("/sbin/modprobe", "echo \"$@\" >>\"$(dirname \"$0\")/log\"\n"
                                               "if [ \"$1\" = ipsync ]; then echo ipsync[0].device=/dev/sync0 >>\"" +
                                                   strBoard + "\"; else sed -i /^ipsync/d \"" + strBoard + "\"; fi\n");
    unit.m_board.Write("/dev/factory", "AppConfig.IpSync.MaxSlaves=12\n");
    unit.Start("flavor_id=1\n");
    EXPECT_EQ("ipsync\n-r ipsync\n", unit.m_board.Read("/sbin/log"));

    const auto spIpSync = QueryCtrl<IIpSyncDevicesCtrl>("Dcm");
    uint32_t uDevices = 0;
    uint32_t uSlaves = 0;
    CVector<IIpSyncDevicesCtrl::SInfo> vecDevices;
    spIpSync->GetNumberOfDevicesS(uDevices);
    spIpSync->GetMaxSlavesS(uSlaves);
    spIpSync->GetDevicesInfoS(vecDevices);
    EXPECT_EQ(1u, uDevices);
    EXPECT_EQ(12u, uSlaves);
    ASSERT_EQ(1u, vecDevices.GetSize());
    EXPECT_EQ("/dev/sync0", vecDevices[0]->m_strDevice);
    EXPECT_EQ("/dev/userport/userport0", vecDevices[0]->m_strInstanceDevice);

    // Somebody else needs the driver: it stays.
    unit.Stop();
    unit.m_board.Write("/dev/ipsync", "");
    unit.m_board.Write("/sbin/log", "");
    unit.Start("ipsync[0].device=/dev/sync1\n");
    EXPECT_EQ("", unit.m_board.Read("/sbin/log"));
    QueryCtrl<IIpSyncDevicesCtrl>("Dcm")->GetDevicesInfoS(vecDevices);
    ASSERT_EQ(1u, vecDevices.GetSize());
    EXPECT_EQ("/dev/sync1", vecDevices[0]->m_strDevice);
}

} // namespace JxTech
