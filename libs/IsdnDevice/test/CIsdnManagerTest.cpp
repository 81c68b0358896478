#include "IsdnDevice/CIsdnManager.h"

#include "hwc_MbPlk/testing/CMbPlkUnit.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

constexpr char szCARD[] = "/dev/card";
constexpr char szPRI_PORT[] = "/dev/pri0";
constexpr char szBRI_PORT[] = "/dev/bri0";

// A unit whose only ISDN ports are on a card in a slot of its own.
class CIsdnManagerTest : public testing::Test
{
protected:
    void Add(bool bIsdnSignaling)
    {
        m_unit.m_board.Write(szCARD,
                             "pri[0].device=/dev/pri0\npri[0].name=pri0\nbri[0].device=/dev/bri0\nbri[0].name=bri0\n"
                             "bri[1].device=/dev/bri1\nbri[1].name=bri1\n");
        m_unit.m_board.Write(szPRI_PORT, "line_mode=E1 HDB3 CRC4\n");
        m_unit.Start();
        m_stCard.m_uHwType = 101;
        m_stCard.m_strLocation = "Slot 3";
        m_stCard.m_uPortIndex = 3;
        m_stCard.m_strDeviceFile = szCARD;
        With([&](CIsdnManager& r) { r.OnComponentAdded(m_stCard, bIsdnSignaling); });
    }
    void With(const std::function<void(CIsdnManager&)>& call) { m_unit.With<CIsdnManager>(call); }

    CMbPlkUnit m_unit;
    CVornHwComponent::SInstance m_stCard;
};

} // namespace

TEST_F(CIsdnManagerTest, ListsPortsByTheirSignalling)
{
    Add(false);
    const auto spIsdn = QueryCtrl<IIsdnDevicesCtrl>("Dcm");
    CVector<IIsdnDevicesCtrl::SInfo> vecPorts;
    spIsdn->GetCasDevicesInfoS(vecPorts);
    ASSERT_EQ(1u, vecPorts.GetSize());
    EXPECT_EQ("pri0", vecPorts[0]->m_strDriverName);
    EXPECT_EQ("E1", vecPorts[0]->m_strLineType);
    spIsdn->GetIsdnDevicesInfoS(vecPorts);
    ASSERT_EQ(2u, vecPorts.GetSize());
    EXPECT_EQ("Slot 3/Bri2", vecPorts[1]->m_strName);
    EXPECT_EQ("", vecPorts[1]->m_strLineType);
    uint32_t uIsdn = 0;
    uint32_t uCas = 0;
    spIsdn->GetNumberOfIsdnDevicesS(uIsdn);
    spIsdn->GetNumberOfCasDevicesS(uCas);
    EXPECT_EQ(std::pair(2u, 1u), std::pair(uIsdn, uCas));

    With([&](CIsdnManager& r) { r.OnComponentRemoved(m_stCard); });
    spIsdn->GetNumberOfIsdnDevicesS(uIsdn);
    EXPECT_EQ(0u, uIsdn);
}

TEST_F(CIsdnManagerTest, TellsEachSettingToItsDriver)
{
    Add(true);
    struct SCase
    {
        const char* pszName;
        std::function<bool(CIsdnManager&, const char* pszPort)> set;
        const char* pszWritten;
    };
    const SCase astCASES[] = {
        {"feed",
         [](CIsdnManager& r, const char* pszPort) {
             return r.SetPowerFeedingEnable(CString("Slot 3/") + pszPort, true);
         },
         "power_feeding=on"},
        {"starve",
         [](CIsdnManager& r, const char* pszPort) {
             return r.SetPowerFeedingEnable(CString("Slot 3/") + pszPort, false);
         },
         "power_feeding=off"},
        {"activate", [](CIsdnManager& r, const char* pszPort) { return r.SetActivationState("Slot 3", pszPort, true); },
         "activation=on"},
        {"channel", [](CIsdnManager& r, const char* pszPort) { return r.SetDChannelNumber("Slot 3", pszPort, "16"); },
         "D_channel_number=16"},
        {"init", [](CIsdnManager& r, const char* pszPort) { return r.SetCasInitValue("Slot 3", pszPort, "9"); },
         "cas_init_value=9"},
        {"line", [](CIsdnManager& r, const char* pszPort) { return r.SetLineMode("Slot 3", pszPort, "T1", "CAS"); },
         "line_mode=T1 HDB3 CRC4 CAS"},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszName);
        m_unit.m_board.Write(szBRI_PORT, "");
        With([&](CIsdnManager& r) {
            EXPECT_FALSE(rstCase.set(r, "Bri4")) << "no such port";
            EXPECT_TRUE(rstCase.set(r, "Bri1"));
        });
        EXPECT_EQ(rstCase.pszWritten, m_unit.m_board.Read(szBRI_PORT));
    }
}

TEST_F(CIsdnManagerTest, AsksTheDriversEachTime)
{
    Add(true);
    m_unit.m_board.Write(szBRI_PORT, "activation=off\npower_feeding_state=none\nline_mode=T1 HDB3 CRC4 CAS\n");
    With([&](CIsdnManager& r) {
        bool bActivated = true;
        EXPECT_TRUE(r.GetActivationState("Slot 3", "Bri1", bActivated));
        EXPECT_FALSE(bActivated);
        CString strText;
        EXPECT_TRUE(r.GetPowerFeedingState("Slot 3/Bri1", strText));
        EXPECT_EQ("none", strText);
        EXPECT_TRUE(r.GetPortSignaling("Slot 3", "Bri1", strText));
        EXPECT_EQ("CAS", strText);
        EXPECT_TRUE(r.GetPriLineType("Slot 3", "Bri1", strText));
        EXPECT_EQ("T1", strText);
        EXPECT_FALSE(r.GetPriLineType("Slot 3", "Bri2", strText)) << "its driver tells nothing";
        EXPECT_EQ("T1", strText);

        EXPECT_TRUE(r.SetCasSignaling("Slot 3", "R2"));
        EXPECT_TRUE(r.GetCasSignaling("Slot 3", strText));
        EXPECT_EQ("R2", strText);
        EXPECT_FALSE(r.SetCasSignaling("Slot 4", "R2"));
        EXPECT_EQ(3, r.GetPortIndex("Slot 3"));
        EXPECT_EQ(0xFF, r.GetPortIndex("Slot 4"));
    });
}

TEST_F(CIsdnManagerTest, TakesTheClockFromAPortOfTheBoard)
{
    Add(true);
    struct SCase
    {
        const char* pszLocation;
        const char* pszReference;
        bool bAccepted;
    };
    constexpr SCase astCASES[] = {
        {"Slot 3", "bri1", true},  {"Slot 3", "none", true}, {"Slot 3", "other", true},
        {"Slot 3", "bri2", false}, {"", "bri1", false},      {"", "none", false},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.pszReference);
        m_unit.m_board.Write(szCARD, "clock_reference=before\n");
        With([&](CIsdnManager& r) {
            EXPECT_EQ(rstCase.bAccepted, r.SetClockReference(rstCase.pszLocation, rstCase.pszReference));
        });
        CString strReference;
        EXPECT_TRUE(QueryCtrl<IIsdnDevicesCtrl>("Dcm")->GetClockReferenceS(3, strReference));
        EXPECT_EQ(rstCase.bAccepted ? rstCase.pszReference : "before", strReference);
    }

    m_unit.m_board.Write(szCARD, "clock_reference=bri0\nclock_reference_used=bri1\n");
    CString strReference;
    EXPECT_TRUE(QueryCtrl<IIsdnDevicesCtrl>("Dcm")->GetClockReferenceS(3, strReference));
    EXPECT_EQ("bri1", strReference);
    EXPECT_FALSE(QueryCtrl<IIsdnDevicesCtrl>("Dcm")->GetClockReferenceS(0, strReference));
    EXPECT_EQ("bri1", strReference);
}

} // namespace JxTech
