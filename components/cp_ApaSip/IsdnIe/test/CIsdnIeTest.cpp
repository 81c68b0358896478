/*
 * Checks how information elements are read, kept in a list and written, and how the parser sorts
 * the elements of a message. Two large tables hold hex strings: the octets are parsed, the result
 * is transmitted again and the hex is compared, so a row shows what was understood as well as what
 * is sent. Both directions use the same line description, because the switch type affects reading
 * and writing alike.
 */
#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnIe/CIsdnIeBearerCapability.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/CIsdnIeFacility.h"
#include "IsdnIe/CIsdnIeParser.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnIe/TextIes.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

CIsdnInterfaceInfo MakeInfo(ESwitchType eSwitchType = eSWITCH_DSS1_PRI)
{
    CIsdnInterfaceInfo info = MakeLine(false, false, eSwitchType);
    info.m_bFacilityServices = true;
    return info;
}

// uRoom limits the frame, to test elements that do not fit. Only the octets written become hex,
// not the rest of the buffer.
std::string Transmit(const CIsdnIes& rIes, const CIsdnInterfaceInfo& rInfo = MakeInfo(), size_t uRoom = 1024)
{
    std::vector<uint8_t> vecFrame(uRoom);
    CSpanWriter frame(vecFrame);
    for (const std::unique_ptr<CIsdnIe>& rpIe : rIes)
    {
        rpIe->Transmit(frame, rInfo);
    }
    return ToHex(frame.GetWritten());
}

struct SParsed
{
    SParsed(EIsdnMsgType eType, std::string_view hex, const CIsdnInterfaceInfo& rInfo = MakeInfo(),
            EIsdnProtocolDiscriminator ePd = eISDN_PD_Q931)
        : m_stFindings(CIsdnIeParser(rInfo, "", m_valid, m_erroneous).HandleIes(eType, ePd, FromHex(hex)))
    {
    }

    // The order of these members matters: the parser that yields m_stFindings fills both lists, so
    // they have to be constructed before it.
    CIsdnIes m_valid;
    CIsdnIes m_erroneous;
    SIsdnIeFindings m_stFindings;
};

} // namespace

// The elements are added out of order and come out by rising identifier, from 04 to 7e, with the
// one-octet a1 at the end. In the calling number, type 1 and plan 1 give 11, and presentation 1
// with screening 3 gives a3.
TEST(CIsdnIes, BuildsASetupInTheOrderOfTheIdentifiers)
{
    CIsdnIes ies{CIsdnIeSendingComplete(), CIsdnIeProgressIndicator(eLOCATION_USER, ePROGRESS_ORIGIN_NOT_ISDN)};
    ies.Add<CIsdnIeUserUser>().m_strInfo = "Ann";
    ies.Add<CIsdnIeDisplay>().m_strText = "Ann";
    ies.Add<CIsdnIeBearerCapability>().m_eLayer1 = eLAYER1_G711_ALAW;
    auto& rChannel = ies.Add<CIsdnIeChannelIdentification>();
    rChannel.m_eInterfaceType = eCHANNEL_ID_BASIC;
    rChannel.m_bExclusive = true;
    rChannel.AddChannelSet(0);
    auto& rCalled = ies.Add<CIsdnIeCalledPartyNumber>();
    rCalled.m_eTypeOfNumber = eTON_NATIONAL;
    rCalled.m_eNumberingPlan = eNPI_ISDN_TELEPHONY;
    rCalled.SetDigits("12");
    auto& rCalling = ies.Add<CIsdnIeCallingPartyNumber>();
    rCalling.m_eTypeOfNumber = eTON_INTERNATIONAL;
    rCalling.m_eNumberingPlan = eNPI_ISDN_TELEPHONY;
    rCalling.m_ePresentation = ePRESENTATION_RESTRICTED;
    rCalling.m_eScreening = eSCREENING_NETWORK_PROVIDED;
    rCalling.SetDigits("555");

    // The copy has its own elements: the later change to 99 through rCalled does not reach it, and
    // it still sends 31 32.
    const CIsdnIes copy = ies;
    rCalled.SetDigits("99");
    EXPECT_EQ(
        Transmit(copy),
        "04 03 80 90 a3 18 01 89 1e 02 80 83 28 03 41 6e 6e 6c 05 11 a3 35 35 35 70 03 a1 31 32 7e 04 04 41 6e 6e a1");
}

// What has been understood shows when it is sent again.
TEST(CIsdnIe, ReadsEachFormOrRefusesIt)
{
    struct SCase
    {
        const char* m_pszReceived;
        const char* m_pszSent; // Null when it is refused, empty when it is the same.
        ESwitchType m_eSwitchType = eSWITCH_DSS1_PRI;
    };
    // Where the two strings differ, the second shows the normal form. In "18 06 a9 83 05 05 86 07"
    // channel 5 is named twice and sent once, and 07 is dropped because 86 was marked as the last.
    // "6c 02 a1 35" has no octet 3a and gains 80. The identifier 0c is read as a connected number
    // and sent as 4c.
    constexpr SCase astCASES[] = {
        {"04 02 88 90", ""},
        {"04 02 80 90", "04 03 80 90 bf"},
        {"04 04 88 90 c2 e6", ""},
        {"04 04 88 98 82 a2", "04 03 88 98 a2"},
        {"04 08 88 90 21 00 00 00 80 c2", "04 04 88 90 a1 c2"},
        {"04 05 88 90 21 00 00", "04 03 88 90 a1"},
        {"04 05 88 90 22 00 00", nullptr},
        {"04 07 88 90 21 00 00 00 00", nullptr},
        {"04 02 08 90", nullptr},
        {"04 01 88", nullptr},
        {"08 03 02 80 90", "08 02 82 90"},
        {"08 03 e2 90 01", "08 02 e2 90"},
        {"08 03 02 81 90", nullptr},
        {"08 03 02 01 90", nullptr},
        {"08 02 02 80", nullptr},
        {"14 01 0a", ""},
        {"14 01 4a", nullptr},
        {"18 01 82", ""},
        {"18 01 83", ""},
        {"18 01 8b", nullptr},
        {"18 01 8c", nullptr},
        {"18 01 e9", nullptr},
        {"18 01 a3", "18 02 a3 83"},
        {"18 01 a2", nullptr},
        {"18 03 a9 a3 85", nullptr},
        {"18 06 a9 83 05 05 86 07", "18 04 a9 83 05 86"},
        {"18 05 a9 93 00 01 80", "18 04 a9 83 10 8f"},
        {"18 07 a9 93 00 00 00 03 ff", "18 03 a9 83 81"},
        {"18 04 e9 82 83 85", ""},
        {"1c 09 91 a3 06 02 01 05 02 01 03", ""},
        {"1c 01 92", nullptr},
        {"1c 01 11", nullptr},
        {"1e 02 82 88", ""},
        {"1e 02 82 08", nullptr},
        {"27 01 f9", ""},
        {"28 01 41", nullptr},
        {"28 03 92 41 42", "28 03 b1 41 42", eSWITCH_DMS100},
        {"2c 02 2a 31", ""},
        {"2c 00", nullptr},
        {"34 01 4f", ""},
        {"0c 03 21 83 35", "4c 03 21 83 35"},
        {"6c 02 a1 35", "6c 03 21 80 35"},
        {"6c 01 01", "6c 02 01 80"},
        {"6c 00", "6c 02 00 80"},
        {"6c 03 21 03 35", nullptr},
        {"70 00", nullptr},
        {"79 01 86", ""},
        {"79 01 81", nullptr},
        {"79 01 06", nullptr},
        {"7e 01 04", nullptr},
        {"01 01 c2", ""},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.m_pszReceived);
        const CIsdnInterfaceInfo info = MakeInfo(rstCase.m_eSwitchType);
        const std::vector<uint8_t> vecOctets = FromHex(rstCase.m_pszReceived);
        CIsdnIes ies;
        // The identifier picks the class to create. Parse gets what lies behind identifier and
        // length, and the length octet itself is not looked at here.
        CIsdnIe& rIe = ies.Add(CIsdnIeParser::GetIeType(vecOctets[0], info)->m_pfnCreate());
        ASSERT_EQ(rIe.Parse(CByteReader(std::span(vecOctets).subspan(2)), info), rstCase.m_pszSent != nullptr);
        if (rstCase.m_pszSent != nullptr)
        {
            EXPECT_EQ(Transmit(ies, info), *rstCase.m_pszSent == 0 ? rstCase.m_pszReceived : rstCase.m_pszSent);
        }
    }
}

TEST(CIsdnIe, CutsWhatIsTooLongAndLeavesOutWhatCannotBeSent)
{
    const std::vector<uint8_t> vecLong(200, '1');
    CIsdnIeCalledPartyNumber number;
    // The first of the 200 octets is taken as type and plan, so 199 are left for digits and 64 are
    // kept.
    number.Parse(CByteReader(vecLong), MakeInfo());
    EXPECT_EQ(number.GetDigits().GetSize(), 64u);

    CIsdnIeCause cause(eLOCATION_USER, eISDN_CAUSE_TIMER_EXPIRY);
    cause.SetDiagnostics(vecLong);
    EXPECT_TRUE(Transmit(CIsdnIes(cause)).starts_with("08 1e 80 e6 31"));

    // An invoke without an operation, and a number without room.
    EXPECT_EQ(Transmit(CIsdnIes(CIsdnIeFacility(), number, CIsdnIeSendingComplete()), MakeInfo(), 60), "a1");
}

TEST(CIsdnIeFacility, TagsAnInvokeByItsOperation)
{
    // The tag follows the operation: 24 is known, 05 is not. The last row announces an invoke of
    // 0x14 octets that never come; the element still counts as valid and just has no tag.
    const std::pair<const char*, EIsdnFacilityTag> aCASES[] = {
        {"1c 17 91 a1 14 02 01 04 02 01 24 30 0c 30 07 a1 05 30 03 02 01 0c 02 01 07",
         eFACILITY_AOC_E_CHARGING_UNIT_IND},
        {"1c 09 91 a1 06 02 01 04 02 01 05", eFACILITY_NONE},
        {"1c 03 91 a1 14", eFACILITY_NONE},
    };
    for (const auto& [pszHex, eTag] : aCASES)
    {
        const SParsed stParsed(eISDN_MSG_FACILITY, pszHex);
        ASSERT_NE(stParsed.m_valid.GetIe<CIsdnIeFacility>(), nullptr) << pszHex;
        EXPECT_EQ(stParsed.m_valid.GetIe<CIsdnIeFacility>()->m_eTag, eTag) << pszHex;
    }
}

TEST(CIsdnIeFacility, NumbersItsInvokesWithinFifteenBits)
{
    // The counter is static and may stand anywhere when this test starts, so ids are drawn until
    // 0x7FFF appears. The bound keeps the loop from running for ever if it never does. After
    // 0x7FFF comes 1, not 0.
    for (int nCount = 0; nCount < 0x8000 && CIsdnIeFacility::GetNextInvokeId() != 0x7FFF; ++nCount)
    {
    }
    EXPECT_EQ(CIsdnIeFacility::GetNextInvokeId(), 1);
}

TEST(CIsdnIeParser, FilesTheElementsThatTheProtocolAllowsAndNamesTheRest)
{
    struct SCase
    {
        EIsdnMsgType m_eType;
        const char* m_pszArea;
        const char* m_pszValid;
        const char* m_pszMissing = "";
        const char* m_pszUnrecognized = "";
        ESwitchType m_eSwitchType = eSWITCH_DSS1_PRI;
    };
    // A malformed mandatory element counts as missing, as "04 01 88" shows. Among the shifts, 96
    // moves everything after it to codeset 6, so both 34 elements are dropped; 9e does so for the
    // next element only; and 98 behind 96 returns to codeset 0 for one element, so only the first
    // 34 is kept. An element cut short by the end of the frame, such as 28 0a with three octets
    // left, is dropped without spoiling those before it.
    constexpr SCase astCASES[] = {
        {eISDN_MSG_SETUP, "04 03 80 90 a3 18 03 a1 83 81 28 03 41 6e 6e 6c 05 21 81 35 35 35 70 04 a1 31 30 30 a1",
         "04 03 80 90 a3 18 03 a1 83 81 28 03 41 6e 6e 6c 05 21 81 35 35 35 70 04 a1 31 30 30 a1"},
        {eISDN_MSG_SETUP, "d2 70 01 80 7d 02 91 81 04 02 88 90 01 01 c2 50 00", "04 02 88 90 70 01 80 d2", "", "01 50"},
        {eISDN_MSG_SETUP, "04 01 88", "", "04"},
        {eISDN_MSG_SETUP, "", "", "04 18 70", "", eSWITCH_QSIG},
        {eISDN_MSG_SETUP, "28 02 b1 41", "28 02 b1 41", "04", "", eSWITCH_DMS100},
        {eISDN_MSG_SETUP, "28 02 b1 41", "", "04", "28", eSWITCH_5ESS},
        {eISDN_MSG_DISCONNECT, "", "", "08", "", eSWITCH_5ESS},
        {eISDN_MSG_PROGRESS, "", ""},
        {eISDN_MSG_PROGRESS, "", "", "1e", "", eSWITCH_QSIG},
        {eISDN_MSG_USER_INFORMATION, "a1 7e 02 04 41", "", "", "7e"},
        {eISDN_MSG_ALERTING, "1e 02 82 88 1e 02 82 81", "1e 02 82 88 1e 02 82 81"},

        // Other codesets.
        {eISDN_MSG_ALERTING, "96 34 01 01 34 01 02", ""},
        {eISDN_MSG_ALERTING, "9e 34 01 01 34 01 02", "34 01 02"},
        {eISDN_MSG_ALERTING, "96 98 34 01 01 34 01 02", "34 01 01"},

        // The frame ends too early.
        {eISDN_MSG_ALERTING, "34 01 01 28 0a 41 42 43", "34 01 01"},
        {eISDN_MSG_ALERTING, "34 01 01 28", "34 01 01"},
        {eISDN_MSG_ALERTING, "34 01 01 96", "34 01 01"},
    };
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(rstCase.m_pszArea);
        const CIsdnInterfaceInfo info = MakeInfo(rstCase.m_eSwitchType);
        const SParsed stParsed(rstCase.m_eType, rstCase.m_pszArea, info);
        EXPECT_EQ(Transmit(stParsed.m_valid, info), rstCase.m_pszValid);
        EXPECT_EQ(ToHex(stParsed.m_stFindings.m_vecMissing), rstCase.m_pszMissing);
        EXPECT_EQ(ToHex(stParsed.m_stFindings.m_vecUnrecognized), rstCase.m_pszUnrecognized);
        // Rows leave 01, 28, 50 and 7e unrecognized, and none of these demands comprehension.
        EXPECT_FALSE(stParsed.m_stFindings.m_bComprehensionRequired);
    }
}

TEST(CIsdnIeParser, KnowsWhatMustBeUnderstoodAndWhatIsSwitchedOff)
{
    std::string strMany = "0e 00";
    for (int nCount = 0; nCount < 100; ++nCount)
    {
        strMany += " 50 00";
    }
    // The 0e raises the flag but is not listed. Of the 100 others 64 are recorded, which is the
    // cap.
    const SParsed stMany(eISDN_MSG_ALERTING, strMany);
    EXPECT_TRUE(stMany.m_stFindings.m_bComprehensionRequired);
    EXPECT_EQ(stMany.m_stFindings.m_vecUnrecognized, std::vector<uint8_t>(64, 0x50));

    // MakeInfo would switch facility services on, so MakeLine is used directly. The element is
    // then neither filed nor reported as missing, even in a FACILITY message.
    const SParsed stOff(eISDN_MSG_FACILITY, "1c 01 91", MakeLine(false, false));
    EXPECT_TRUE(stOff.m_valid.IsEmpty() && stOff.m_stFindings.m_vecMissing.empty());
    EXPECT_EQ(
        SParsed(eISDN_MSG_SERVICE, "01 01 c2", MakeInfo(eSWITCH_NI2), eISDN_PD_MAINTENANCE).m_stFindings.m_vecMissing,
        FromHex("18"));
}

} // namespace JxTech
