/*
 * Runs the main board with its real device managers on a played board, and checks what each
 * flavour offers and how the settings get to the driver files. Settings are changed through the
 * configuration model; the effect is then read from the files or asked of the core's controllers.
 * Stopping and starting the same unit keeps the stored settings, which is how those that wait for
 * a start are tested.
 */
#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include "EthDevice/IEthDevicesCtrl.h"
#include "GeneratedDefs/MbPlk.h"
#include "IpSyncDevice/IIpSyncDevicesCtrl.h"
#include "IsdnDevice/IIsdnDevicesCtrl.h"
#include "Mix/CMixManager.h"
#include "PotsDevice/IPotsDevicesCtrl.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// The value itself is dropped: a reading that succeeds is the sign that this flavour has the
// object.
bool HasScalar(uint16_t uScalar)
{
    CMixValue value;
    return JxSucceeded(CMixManager::Instance()->GetScalar(uScalar, &value, true, true, false, nullptr, false));
}

JxResult SetScalar(uint16_t uScalar, int32_t nValue)
{
    CMixValue value;
    value.SetInt32(nValue);
    CVornConfigRequestInfo reply;
    return CMixManager::Instance()->SetScalar(uScalar, &value, true, true, true, false, &reply);
}

// Lines for the driver file that announce one BRI port and the device file behind it.
constexpr char szBRI_PORT[] = "bri[0].device=/dev/bri0\nbri[0].name=bri0\n";

} // namespace

TEST(CMbPlk, EachFlavourHasItsNameObjectsAndPorts)
{
    struct SCase
    {
        const char* pszFlavor;
        const char* pszProduct;
        bool bBriPorts;
        bool bPotsPorts;
        bool bPortsConfiguration;
    };
    // The last flavour has no product name and no ports, but must still start and have the setting
    // of the reset button.
    constexpr SCase astCASES[] = {
        {"1", "Vorn-B1", true, false, false},  {"9", "Vorn-P4", false, true, false},
        {"10", "Vorn-P4E", false, true, true}, {"11", "Vorn-B1E", true, false, true},
        {"16", "Vorn-B6E", true, false, true}, {"17", "", false, false, false},
    };
    CMbPlkUnit unit;
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszFlavor);
        // The driver announces a port of both kinds in each round, so it is the flavour that
        // decides which of them appear.
        unit.Start("flavor_id=" + std::string(rstCase.pszFlavor) + "\nfxx[0].device=/dev/fxx0\nfxx[0].name=fxx0\n" +
                   szBRI_PORT);
        CVornHwComponent::SInstance stMainboard;
        QueryCtrl<IDcmCtrl>("Dcm")->GetMainboardInstance(stMainboard);
        EXPECT_EQ(rstCase.pszProduct, stMainboard.m_strProductName);
        EXPECT_EQ(rstCase.bBriPorts, HasScalar(MixObject::MbPlkClockReferenceState));
        EXPECT_EQ(rstCase.bPortsConfiguration, HasScalar(MixObject::MbPlkPortsConfiguration));
        EXPECT_TRUE(HasScalar(MixObject::MbPlkResetButtonManagement));

        CVector<IPotsDevicesCtrl::SInfo> vecPotsPorts;
        CVector<IIsdnDevicesCtrl::SInfo> vecBriPorts;
        QueryCtrl<IPotsDevicesCtrl>("Dcm")->GetDevicesInfoS(vecPotsPorts);
        QueryCtrl<IIsdnDevicesCtrl>("Dcm")->GetIsdnDevicesInfoS(vecBriPorts);
        EXPECT_EQ(rstCase.bPotsPorts, !vecPotsPorts.IsEmpty());
        EXPECT_EQ(rstCase.bBriPorts, !vecBriPorts.IsEmpty());
        unit.Stop();
        // Nothing of one flavour may answer in the next round, so the controller has to be gone
        // after the stop.
        EXPECT_EQ(nullptr, QueryCtrl<IPotsDevicesCtrl>("Dcm"));
    }
}

TEST(CMbPlk, ItsSettingsReachTheDevices)
{
    CMbPlkUnit unit;
    // What is written to a plain file lands over its beginning. The empty lines give way to it, so
    // the state of the power at the end stays readable.
    unit.m_board.Write("/dev/bri0", "\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\n\npower_feeding_state=off\n");
    const std::string strFlavor = "flavor_id=12\n";
    unit.Start(strFlavor + szBRI_PORT);
    EXPECT_EQ("activation=on", unit.m_board.Read("/dev/bri0").substr(0, 13));

    // At once.
    EXPECT_EQ(resS_OK, SetScalar(MixObject::MbPlkClockReference, 200));
    // Exactly the first 21 characters: the text up to the end of its line.
    EXPECT_EQ("clock_reference=bri0\n", unit.m_board.Read("/dev/userport/userport0").substr(0, 21));
    // The value 300 means "bri1", and the driver announced just "bri0".
    EXPECT_NE(resS_OK, SetScalar(MixObject::MbPlkClockReference, 300)) << "there is no such port";

    // At the next start.
    EXPECT_EQ(resS_OK, SetScalar(MixObject::MbPlkPortsConfiguration, 200));
    uint32_t uLinks = 0;
    QueryCtrl<IEthDevicesCtrl>("Dcm")->GetNumberOfLinksS(uLinks);
    // Still two links: the setting is stored, but the running devices keep what they read at their
    // start.
    EXPECT_EQ(2u, uLinks);
    unit.Stop();
    EXPECT_NE(resS_OK, SetScalar(MixObject::MbPlkClockReference, 100)) << "nothing serves it";
    // The programs are put in place before the start, which is when the bridging takes effect.
    unit.m_board.PlayProgram("/sbin/brctl", "");
    unit.m_board.PlayProgram("/sbin/ifconfig", "");
    // The flavour is enough here, because the line of the BRI port is still in the driver file
    // from the first start.
    unit.Start(strFlavor);
    QueryCtrl<IEthDevicesCtrl>("Dcm")->GetNumberOfLinksS(uLinks);
    EXPECT_EQ(1u, uLinks);
    // Start has put "clock_reference=none" at the head of the file again, so "bri0" there can only
    // come from the stored setting.
    EXPECT_EQ("clock_reference=bri0\n", unit.m_board.Read("/dev/userport/userport0").substr(0, 21));
}

TEST(CMbPlk, KnowsItsLedsAndPorts)
{
    CMbPlkUnit unit;
    unit.Start();
    unit.With([](CDcmCore& rCore) {
        IHardwareDatabase* const pHwDb = rCore.GetHwDb(101);
        ASSERT_NE(nullptr, pHwDb);
        CString strLabel;
        // Not 0, so that the 0 expected after the failed lookup shows that the call wrote it. The
        // label is tested likewise: it holds "ETH2" before the lookup that must empty it.
        uint16_t uControl = 7;
        EXPECT_TRUE(pHwDb->GetLedLabel("link2", strLabel));
        EXPECT_EQ("BRI 2", strLabel);
        EXPECT_TRUE(pHwDb->GetPortLabel("computer", strLabel));
        EXPECT_EQ("ETH2", strLabel);
        EXPECT_FALSE(pHwDb->GetLedLabel("link", strLabel));
        EXPECT_EQ("", strLabel);
        EXPECT_FALSE(pHwDb->GetLedControl("link", uControl));
        EXPECT_EQ(0, uControl);
        EXPECT_FALSE(rCore.GetMainboardHwDb()->GetPortLocation(1, strLabel));
    });
}

} // namespace JxTech
