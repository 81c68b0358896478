#include "ApaSip/CApaSipProvisionUtility.h"
#include "platform/testing/CBoardCopy.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

const std::string ms_strANALOG = "dsp[0].device=/dev/dsp0\ndsp[0].timeslot=3\nspi[0].device=/dev/spi\nchipset=c\n";
const std::string ms_strDIGITAL = "dsp[0].device=/dev/dsp1\ndsp[1].device=/dev/dsp0\nD_channel=/dev/d\n";
const std::string ms_strPRI = "type=pri\ntimeslot_first=1\ntimeslot_count=31\n" + ms_strDIGITAL;

class CHardwareInfoTest : public testing::Test
{
protected:
    ~CHardwareInfoTest() override { m_rInventory.Clear(); }

    // The line's id; 0 when it was left out.
    unsigned Add(const char* pszName, const std::string& rstrFile, const char* pszCas = "")
    {
        const CString strPath = CString("/dev/") + pszName;
        m_board.Write(strPath, rstrFile);
        m_rInventory.AddLine(pszName, strPath, pszCas, 2);
        unsigned uLineId = 0;
        m_rInventory.GetLineIdFromLineName(pszName, uLineId);
        return uLineId;
    }

    const CBoardCopy m_board;
    CHardwareInfo& m_rInventory = *CHardwareInfo::Instance();
};

TEST_F(CHardwareInfoTest, NumbersLinesChannelsAndDspGroups)
{
    EXPECT_EQ(Add("Phone", "type=fxs\nslic_channel=1\n" + ms_strANALOG), 1u);
    EXPECT_EQ(Add("Broken", "type=fxs\n" + ms_strANALOG), 0u);
    EXPECT_EQ(Add("Bri", "type=bri\ntimeslot_first=0\ntimeslot_count=2\n" + ms_strDIGITAL), 2u);
    EXPECT_EQ(Add("Pri", ms_strPRI + "line_mode=ISDN\nD_channel_number=16\n"), 3u);
    EXPECT_EQ(Add("Cas", ms_strPRI + "line_mode=E1-CAS\nD_channel_number=\n", "EAM_R2"), 4u);
    EXPECT_EQ(Add("Modeless", ms_strPRI), 5u);

    EXPECT_EQ(m_rInventory.GetLineChannels(1).front().m_uTimeslot, 3);
    EXPECT_EQ(m_rInventory.GetLineChannelIds(2), (std::vector{2u, 3u}));
    EXPECT_EQ(m_rInventory.GetLineChannels(3).at(15).m_uTimeslot, 17);
    EXPECT_EQ(m_rInventory.GetLineChannels(3).front().m_uDspGroup, 1);
    EXPECT_EQ(m_rInventory.GetNumberOfChannels(), 1u + 2 + 30 + 31);
    EXPECT_EQ(m_rInventory.GetDspGroupInfo().size(), 2u);
    EXPECT_EQ(m_rInventory.GetIsdnLinesInfo().size(), 2u);
    EXPECT_EQ(m_rInventory.GetLineNbChannels(6), 0u);

    for (const auto& [pszName, pszId] :
         {std::pair{"Phone", "fxs-Phone"}, {"Pri", "isdn-Pri"}, {"Cas", "r2-Cas"}, {"phone", "-phone"}})
    {
        CCallInterfaceId id;
        EXPECT_EQ(CApaSipProvisionUtility::LineNameToEpId(pszName, id), pszId[0] != '-');
        EXPECT_STREQ(id.ToString().CStr(), pszId);
    }

    CMixKey key;
    unsigned uLineId = 0;
    EXPECT_FALSE(CApaSipProvisionUtility::LineIdToMixKey(6, &key));
    EXPECT_TRUE(CApaSipProvisionUtility::LineIdToMixKey(3, &key) &&
                CApaSipProvisionUtility::MixKeyToLineId(&key, &uLineId));
    EXPECT_EQ(uLineId, 3u);
}

TEST_F(CHardwareInfoTest, LeavesOutALineWhoseFileIsIncomplete)
{
    for (const std::string& rstrFile : {std::string(), "type=FXS\nslic_channel=1\n" + ms_strANALOG,
                                        "type=fxo\n" + ms_strANALOG, "type=fxs\nsig[0].device=/dev/s\n" + ms_strANALOG,
                                        "type=fxs\nslic_channel=1\ndsp[1].timeslot=4\n" + ms_strANALOG,
                                        "type=bri\ntimeslot_first=0\n" + ms_strDIGITAL, ms_strPRI + "line_mode=ISDN\n"})
    {
        EXPECT_EQ(Add("Line", rstrFile), 0u) << rstrFile;
    }
    EXPECT_EQ(Add("Line", "type=fxo\nsig[0].device=/dev/s\n" + ms_strANALOG), 1u);
}

TEST_F(CHardwareInfoTest, OpensTheBypassOfADigitalLineAndRereadsItsDChannel)
{
    const std::string strBri =
        "type=bri\ntimeslot_first=0\ntimeslot_count=2\nbypass[0].device=/dev/relay\n" + ms_strDIGITAL;
    m_board.Write("/dev/relay", "state=on\n");
    Add("Phone", "type=fxs\nslic_channel=1\nbypass[0].device=/dev/relay\n" + ms_strANALOG);
    EXPECT_TRUE(m_rInventory.GetLine(1).m_bBypassPresent);
    EXPECT_EQ(m_board.Read("/dev/relay"), "state=on\n");
    Add("Bri", strBri);
    EXPECT_NE(m_board.Read("/dev/relay").find("state=off"), std::string::npos);

    m_board.Write("/dev/Bri", "D_channel=/dev/other\n" + strBri);
    m_rInventory.RefreshIsdnLineInfo();
    EXPECT_EQ(m_rInventory.GetLine(2).m_strSignalingDevice.View(), "/dev/other");
}

TEST(CApaSipProvisionUtility, ChecksARange)
{
    const std::pair<const char*, JxResult> aCASES[] = {
        {"7-7", resS_OK},
        {"20-10", resFE_MIX_SYNTAX},
        {"1-200", resFE_MIX_VALUE_OUT_OF_RANGE},
        {"0-5", resFE_MIX_VALUE_OUT_OF_RANGE},
        {"300-200", resFE_MIX_VALUE_OUT_OF_RANGE},
        {"5-", resFE_MIX_SYNTAX},
        {"-5", resFE_MIX_SYNTAX},
        {"5", resFE_MIX_SYNTAX},
        {" 5-6", resFE_MIX_SYNTAX},
        {"5-6-7", resFE_MIX_SYNTAX},
        {"1-100000000", resFE_MIX_SYNTAX},
        {"010-20", resS_OK},
    };
    unsigned uMin = 0;
    unsigned uMax = 0;
    for (const auto& [pszText, res] : aCASES)
    {
        EXPECT_EQ(CApaSipProvisionUtility::ValidateUnsignedRange(pszText, 1, 100, &uMin, &uMax), res) << pszText;
    }
    EXPECT_EQ(std::pair(uMin, uMax), std::pair(10u, 20u));
}

} // namespace

} // namespace JxTech
