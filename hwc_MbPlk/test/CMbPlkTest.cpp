#include "hwc_MbPlk/CMbPlk.h"

#include "DcmCore/CDcmCore.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// A unit with this main board, as the process starts it.
class CMbPlkTest : public testing::Test
{
protected:
    CMbPlkTest()
    {
        InitializeVornStorage(true, false);
        CMixInitializer::Initialize(g_stMixMib);
        CMixManager::Instance()->Initialize(nullptr);
    }
    ~CMbPlkTest() override { CMixInitializer::Finalize(); }

    // Answers the product's name.
    std::string Run(const char* pszFlavor, const std::function<void(CDcmCore&)>& check = {})
    {
        std::string strDriver = m_copy.Read("/dev/userport/userport0");
        m_copy.Write("/dev/userport/userport0", "flavor_id=" + std::string(pszFlavor) + '\n' + strDriver);
        CDcmCore core;
        core.AttachHwComponent(new CMbPlk);
        EXPECT_EQ(resS_OK, core.StartS());
        CVornHwComponent::SInstance stMainboard;
        QueryCtrl<IDcmCtrl>("Dcm")->GetMainboardInstance(stMainboard);
        if (check)
        {
            check(core);
        }
        EXPECT_EQ(resS_OK, core.StopS());
        return std::string(stMainboard.m_strProductName.View());
    }

    const CBoardCopy m_copy;
};

} // namespace

TEST_F(CMbPlkTest, EachFlavourHasItsNameAndObjects)
{
    struct SCase { const char* pszFlavor; const char* pszProduct; bool bBriPorts; bool bPortsConfiguration; };
    constexpr SCase astCASES[] = {
        {"1", "Vorn-B1", true, false}, {"9", "Vorn-P4", false, false}, {"10", "Vorn-P4E", false, true},
        {"11", "Vorn-B1E", true, true}, {"16", "Vorn-B6E", true, true}, {"17", "", false, false},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszFlavor);
        const auto check = [&](CDcmCore&)
        {
            CMixValue value;
            const auto exists = [&](uint16_t uScalar)
            { return JxSucceeded(CMixManager::Instance()->GetScalar(uScalar, &value, true, true, false, nullptr, false)); };
            EXPECT_EQ(rstCase.bBriPorts, exists(MixObject::MbPlkClockReferenceState));
            EXPECT_EQ(rstCase.bPortsConfiguration, exists(MixObject::MbPlkPortsConfiguration));
            EXPECT_TRUE(exists(MixObject::MbPlkResetButtonManagement));
        };
        EXPECT_EQ(rstCase.pszProduct, Run(rstCase.pszFlavor, check));
    }
}

TEST_F(CMbPlkTest, KnowsItsLedsAndPorts)
{
    Run("9", [](CDcmCore& rCore)
    {
        IHardwareDatabase* const pHwDb = rCore.GetHwDb(101);
        ASSERT_NE(nullptr, pHwDb);
        CString strLabel;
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
