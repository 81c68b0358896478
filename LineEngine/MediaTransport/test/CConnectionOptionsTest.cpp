#include "MediaTransport/CConnectionOptions.h"

#include "MediaTransport/testing/MediaBench.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CConnectionOptions, GivesTheDspAPacketThatTheCodecCanMake)
{
    constexpr struct
    {
        HSEVOICECODE uCodec;
        uint8_t uAskedMs;
        TSG_CODING_ID_tag eCoding;
        unsigned uMs;
        uint16_t uBits;
    } astCASES[] = {
        {uVOICE_CODE_PCMA, 20, TSG_CODING_G711_A, 20, 1280},    {uVOICE_CODE_PCMU, 0, TSG_CODING_G711_MU, 20, 1280},
        {uVOICE_CODE_PCMU, 40, TSG_CODING_G711_MU, 20, 1280},   {uVOICE_CODE_PCMU, 45, TSG_CODING_G711_MU, 15, 960},
        {uVOICE_CODE_PCMU, 47, TSG_CODING_G711_MU, 25, 1600},   {uVOICE_CODE_PCMU, 55, TSG_CODING_G711_MU, 30, 1920},
        {uVOICE_CODE_G726_24, 85, TSG_CODING_G726_24, 30, 720}, {uVOICE_CODE_G729, 80, TSG_CODING_G729A, 80, 640},
        {uVOICE_CODE_G729, 90, TSG_CODING_G729A, 30, 240},      {uVOICE_CODE_G729, 45, TSG_CODING_G729A, 20, 160},
        {uVOICE_CODE_G723_53, 20, TSG_CODING_G723_53, 30, 160}, {uVOICE_CODE_G723_63, 60, TSG_CODING_G723_63, 60, 384},
    };
    for (const auto& rstCase : astCASES)
    {
        CConnectionOptions options;
        EXPECT_TRUE(options.SetBasicOptions(1, rstCase.uCodec, rstCase.uAskedMs));
        const CConnectionOptions::SDspKitCodec stCodec = options.GetDspKitCodec();
        EXPECT_EQ(std::tuple(stCodec.m_eCoding, stCodec.m_uFrameBits), std::tuple(rstCase.eCoding, rstCase.uBits));
        EXPECT_EQ(CConnectionOptions::GetPTime(stCodec.m_eCoding, stCodec.m_uFrameBits), rstCase.uMs);
    }
}

TEST(CConnectionOptions, OnlyVoiceKeepsItsActivityDetection)
{
    CConnectionOptions options;
    options.SetBasicOptions(1, uVOICE_CODE_PCMA | 0x4000, 20);
    options.ForceClearChannelMode(uVOICE_CODE_PCMA | 0x4000, 20, false);
    EXPECT_TRUE(options.GetDspKitCodec().m_bVad);
    EXPECT_EQ(options.m_uClearChannelCodec, 0x160u);
}

TEST(CConnectionOptions, RefusesUnknownCodecsAndKeysOfAnotherLength)
{
    CAssertionCount assertions;
    CConnectionOptions options;
    EXPECT_FALSE(options.SetBasicOptions(1, 7, 20));
    EXPECT_EQ(options.GetDspKitCodec().m_eCoding, TSG_CODING_NONE);

    const std::vector<uint8_t> vecSecret(14, 0xAB);
    EXPECT_FALSE(options.SetSrtpTxMasterKey(vecSecret.data(), 14));
    EXPECT_FALSE(options.SetSrtpRxMasterSaltKey(nullptr, 14));
    EXPECT_TRUE(options.SetSrtpTxMasterSaltKey(vecSecret.data(), 14));
    EXPECT_EQ(options.m_aucSrtpTxMasterKey[0], 0);
    EXPECT_EQ(options.m_aucSrtpTxMasterSalt[13], 0xAB);
}

} // namespace JxTech
