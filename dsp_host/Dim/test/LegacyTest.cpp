// The older channel requests and their callbacks.

#include "Dim/Legacy/VbdMessages.h"
#include "Dim/test/CKitUser.h"

namespace JxTech
{
namespace
{

using CKitLegacy = CKitTest;

// Makes a present field with reason 0. The text has to fit into the field's bytes, as the copy
// does not check it.
template <size_t uROOM>
DIM_CID_FIELD<uROOM> Field(std::string_view strText)
{
    DIM_CID_FIELD<uROOM> st{true, 0, static_cast<uint8_t>(strText.size())};
    std::ranges::copy(strText, st.bytes.begin());
    return st;
}

// An absent field becomes a dash and its reason, so {false, 'P'} gives "-P". The braces matter:
// with parentheses the string would be 45 copies of the reason, 45 being the code of the dash.
template <size_t uROOM>
std::string ToText(const DIM_CID_FIELD<uROOM>& rst)
{
    return rst.present ? std::string(rst.bytes.begin(), rst.bytes.begin() + rst.length) : std::string{'-', rst.reason};
}

TEST_F(CKitLegacy, ACallGoesThroughItsModesWithWhatItsOpeningStored)
{
    // The callbacks are plain function pointers and cannot capture, so they reach the fixture
    // through the static ms_pUser.
    m_stLegacyResponses.channel_opened = [](uint16_t) { ms_pUser->Note("opened"); };
    m_stLegacyResponses.channel_closed = [](uint16_t) { ms_pUser->Note("closed"); };
    m_stLegacyResponses.digit_detected = [](uint16_t, uint8_t uDigit, uint16_t, uint16_t) {
        ms_pUser->Note({utl_digit_to_char(uDigit)});
    };
    Start(false);
    DIM_OPEN_PARAMS st{9, 9, 1280, 1280, 1, DIM_ENCAP_RTP, 4, 4};
    st.playout = {0, 20, 40, 100};
    st.fax_encap = DIM_ENCAP_UDP;
    ASSERT_EQ(m_legacy.dim_open_channel(0, st), DIM_OK);
    const CWords tdm = TakeWordsOf(eMSG_TDM_CONFIG);
    // The range stops before its end, so this compares words 1 to 3.
    EXPECT_EQ(CWords(&tdm[1], &tdm[4]), (CWords{4, 4, 1}));
    EXPECT_EQ(TakeEvents(), CLines{"opened"});

    ASSERT_EQ(m_legacy.voice_mode(0), DIM_OK);
    // The playout values were given at opening, but they are looked for in the message that
    // entering voice mode sends.
    const CWords playout = TakeWordsOf(eMSG_VP_CONFIG);
    EXPECT_EQ(CWords(&playout[2], &playout[5]), (CWords{20, 40, 100}));
    EXPECT_EQ(Hear(eMSG_DTMF_DIGIT, {15, 1}), CLines{"#"});

    // Opening named RTP for voice and UDP for fax, so this shows that the fax choice was kept
    // apart.
    ASSERT_EQ(m_legacy.fax_mode(0), DIM_OK);
    EXPECT_EQ(TakeWordsOf(eMSG_ENCAP_CONFIG).at(1), 99);

    ASSERT_EQ(m_legacy.close_channel(0), DIM_OK);
    Poll(3);
    EXPECT_EQ(TakeEvents(), CLines{"closed"});
}

TEST_F(CKitLegacy, AHeardCallerIdentityIsPutTogetherFromItsFragments)
{
    m_stLegacyResponses.cid_detect_result = [](uint16_t, int nResult, const DIM_VBD_DATA& rst) {
        ms_pUser->Note(std::to_string(nResult) + " " + ToText(rst.caller.number) + " " + ToText(rst.caller.name));
    };
    m_dsp.m_infoPage[SInfoPage::uCID_FRAGMENT] = 4;
    StartCall(false);
    ASSERT_EQ(m_legacy.dim_cid_detect(0, 0, false, 0, 0, 1), DIM_OK);
    Hear(eMSG_CALLER_ID_RESPONSE, {1});
    // The body has 7 bytes. The first fragment brings 2, 2, '4', '2' and causes no event. The
    // second brings 8, 1, 'P' and a filler byte, and completes the result: number 42, and a name
    // absent for reason 'P'.
    EXPECT_EQ(Hear(eMSG_CALLER_ID_RESPONSE, {0, 0, 0, 0, 0x80, 7, 0x0202, '4' << 8 | '2'}), CLines());
    EXPECT_EQ(Hear(eMSG_CALLER_ID_RESPONSE, {0, 0x8000, 0, 0, 0x80, 7, 0x0801, 'P' << 8}), CLines{"0 42 -P"});
}

TEST(CallerIdBody, IsBuiltForEachFormat)
{
    DIM_VBD_DATA st{.caller = {{'0', '1', '0', '2', '0', '3', '0', '4'}, Field<27>("42"), {false, 'P'}}};
    // Format 0x04 is the eight date digits and then the number, without tags. The others put a tag
    // and a length before each field: \1\010 is tag 1 with 8 bytes, and \10\1P is tag 8 with the
    // reason for the absent name. For 0x480 the number's tag is 3 instead of 2.
    const std::pair<uint32_t, std::string_view> astCASES[] = {
        {0x04, "0102030442"}, {0x80, "\1\01001020304\2\00242\10\1P"}, {0x480, "\1\01001020304\3\00242\10\1P"}};
    for (const auto& [uCode, strBody] : astCASES)
    {
        CCallerIdBody body;
        const auto stRequest = vbd_utl_conv_vbd_info_to_vbd_req2_generate(0, {true, uCode}, st, body);
        ASSERT_TRUE(stRequest);
        EXPECT_EQ(std::string(stRequest->payload.begin(), stRequest->payload.end()), strBody);
    }
}

TEST(CallerIdBody, FromTheLineIsCutToItsRoom)
{
    const std::string strLong = "\2\xFF" + std::string(200, '5');
    // The long body claims 255 bytes but has 200, and is cut to the 27 that the number can hold. A
    // claim of 5 with 2 bytes left yields those 2. In the 0x40 case the doubled 0x10 counts once,
    // so length 2 covers 0x10 and '7'. The literals are split because an escape would otherwise
    // swallow the digits after it.
    const std::tuple<uint16_t, std::string_view, std::string> astCASES[] = {{0x80, strLong, std::string(27, '5')},
                                                                            {0x04, strLong, std::string(27, '5')},
                                                                            {0x80,
                                                                             "\2\5"
                                                                             "12",
                                                                             "12"},
                                                                            {0x04, "01020304O", "-O"},
                                                                            {0x40,
                                                                             "\2\2\x10\x10"
                                                                             "7",
                                                                             "\x10"
                                                                             "7"}};
    for (const auto& [uType, strBody, strNumber] : astCASES)
    {
        const CBytes bytes(strBody.begin(), strBody.end());
        const DIM_VBD_DATA st = vbd_utl_conv_vbd_resp2_to_vbd_info_detect({DIM_VBD_RESP::HEARD, 3, 0, uType, bytes});
        EXPECT_EQ(ToText(st.caller.number), strNumber);
    }
}

} // namespace
} // namespace JxTech
