/*
 * Checks CCallerIdInfo against exact frames, digit strings and lengths. The tables hold input
 * beside expected output, so a change of format shows as one differing string. Frames are written
 * in hex as type, length, parameters and checksum, where the checksum brings the sum of the bytes
 * to zero modulo 256.
 */
#include "LineControl/CCallerIdInfo.h"

#include "MediaTransport/testing/MediaBench.h"

#include <gtest/gtest.h>

namespace JxTech
{

using enum CCallerIdInfo::EModulationType;

TEST(CCallerIdInfo, BuildsTheMultipleDataMessage)
{
    // The first frame reads 80, length 13 hex for 19 bytes, time (01), number (02), name (07),
    // checksum. A negative message count adds no parameter, 300 is held at FF, and the number
    // "5-1A2" ends before its letter.
    constexpr struct
    {
        const char* pszName;
        const char* pszNumber;
        const char* pszTime;
        int16_t nMessages;
        std::string_view hex;
    } astCASES[] = {
        {"AB", "123", "01231530", -1, "801301083031323331353330020331323307024142AE"},
        {"", "", "", -5, "800304014F29"},
        {"O", "P", "", 300, "800904015008014F1301FFB7"},
        {"", "5-1A2", "", 0, "80080203352D31130100CC"},
    };
    for (const auto& rstCase : astCASES)
    {
        CCallerIdInfo callId;
        callId.SetName(rstCase.pszName);
        callId.SetNumber(rstCase.pszNumber);
        callId.SetTime(rstCase.pszTime);
        callId.SetNetworkMessageSystemStatus(rstCase.nMessages);
        callId.ConvertCallerIdDataToRawData();
        EXPECT_EQ(callId.GetRawData().View(), rstCase.hex);
    }
}

TEST(CCallerIdInfo, BuildsTheLampsMessageAndKnowsHowLongItTakes)
{
    CCallerIdInfo lamp;
    lamp.CreateVMWIRawData(true, false);
    EXPECT_EQ(lamp.GetRawData().View(), "82030B01FF70");
    lamp.SetModulationType(eMODULATION_FSK_BELL);
    // Six bytes of ten bits each, start and stop bit included, take 50 ms at 1200 bit/s.
    EXPECT_EQ(lamp.GetCallerIdLengthMs(0, 0), 406 + 50);

    lamp.SetNumber("1");
    lamp.CreateVMWIRawData(false, true);
    EXPECT_EQ(lamp.GetRawData().View(), "82060201310B010038");
}

TEST(CCallerIdInfo, ShortensTheNameUntilTheMessageFits)
{
    CCallerIdInfo lamp;
    lamp.SetName(std::string(70, 'N').c_str());
    lamp.SetNumber(std::string(40, '1').c_str());
    lamp.SetTime("1", "23", "15", "305");
    lamp.m_bIsVmwi = true;
    lamp.CreateVMWIRawData(true, true);
    lamp.ShortenRawData(102);

    uint8_t auBytes[103];
    ASSERT_EQ(lamp.GetRawDataByte(auBytes), 102u);
    // Of the 102 bytes, type, length and checksum take three, which leaves 99. The lamp parameter
    // is the last one, so its value is at index 100.
    EXPECT_EQ(auBytes[1], 99);
    EXPECT_EQ(auBytes[100], 0xFF);
    EXPECT_EQ(lamp.GetNumber().GetSize(), 32u);
    // The month "1" is padded to "01" and the minutes "305" are cut to "30".
    EXPECT_EQ(lamp.GetTime().View(), "01231530");
}

TEST(CCallerIdInfo, ChecksAGivenFrame)
{
    CAssertionCount assertions;
    CCallerIdInfo callId;
    callId.SetRawData("82030B01FF70", true, false);
    // With the last argument true, the wrong length 99 and checksum 00 are accepted; with false
    // they are checked.
    callId.SetRawData("82990B01FF00", true, true);
    EXPECT_EQ(callId.GetRawData().View(), "82030B01FF70");
    EXPECT_EQ(assertions.Take(), 0u);
    // A wrong checksum, a wrong length whose checksum does fit, and a frame that ends after its
    // type.
    for (const char* pszBroken : {"82030B01FF71", "82040B01FF6F", "82"})
    {
        callId.SetRawData(pszBroken, true, false);
        EXPECT_EQ(assertions.Take(), 1u) << pszBroken;
    }
}

TEST(CCallerIdInfo, DigitsDecodeToTheNumberThatTheyWereMadeOf)
{
    constexpr struct
    {
        CCallerIdInfo::EModulationType eModulation;
        const char* pszNumber;
        std::string_view digits;
        std::string_view decoded;
    } astCASES[] = {
        {eMODULATION_DTMF_ETSI, "(555) 12", "D55512C", "55512"},
        {eMODULATION_DTMF_A1_C, "7", "A17C", "7"},
        {eMODULATION_DTMF_A_HASH, "12", "A12#", "12"},
        {eMODULATION_DTMF_A_HASH, "P", "D1#", "P"},
        {eMODULATION_DTMF_A_HASH, "O", "D2#", "O"},
    };
    for (const auto& rstCase : astCASES)
    {
        CCallerIdInfo callId;
        callId.SetNumber(rstCase.pszNumber);
        callId.SetModulationType(rstCase.eModulation);
        EXPECT_EQ(callId.GetDtmfData().View(), rstCase.digits);

        // Cleared, so that the number compared at the end can only come from the digits.
        callId.SetNumber("");
        // Each proper beginning has to be incomplete: for "A12#" these are "A", "A1" and "A12".
        for (size_t uHeard = 1; uHeard < rstCase.digits.size(); ++uHeard)
        {
            EXPECT_EQ(callId.ConvertDtmfCallerIdToNumber(rstCase.digits.substr(0, uHeard)),
                      CCallerIdInfo::eDTMF_INCOMPLETE);
        }
        EXPECT_EQ(callId.ConvertDtmfCallerIdToNumber("B12#"), CCallerIdInfo::eDTMF_INVALID);
        EXPECT_EQ(callId.ConvertDtmfCallerIdToNumber(rstCase.digits), CCallerIdInfo::eDTMF_COMPLETE);
        EXPECT_EQ(callId.GetNumber().View(), rstCase.decoded);
    }
}

} // namespace JxTech
