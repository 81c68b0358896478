// What the requests put on the wire, and what the DSP's reports become.

#include "Dim/test/CKitUser.h"

#include <numeric>

namespace JxTech
{
namespace
{

using CKitRequests = CKitTest;

// Wraps a parameter block as a request for channel 0 that can be made later. The block is copied
// into the function, so the temporary it came from may be gone by then. The interface is fetched
// at the call, since the tables are built before the host is started.
template <class TParams>
std::function<int()> Generic(TParams st)
{
    return [st] {
        return dim_get_interface<DIM_CHAN2_REQ_IF>()->dim_api_gen_req2(0, 0, std::array{DIM_GEN_ELEMENT(&st)});
    };
}

// Levels are in tenths of a decibel, and 30 is full scale, 32767. The second is 200 lower, which
// is 20 dB or a tenth of the amplitude: 3277.
constexpr DIM_TONE_FREQ astTWO[] = {{350, 30}, {440, -170}};
// One more than the four frequencies that a tone message has room for.
constexpr DIM_TONE_FREQ astFIVE[5] = {};
constexpr uint16_t auCADENCE[] = {0x1364, 0x1064, 0x3000};
constexpr DIM_CONNECTION astCONNECTIONS[] = {{0x100, 0, 1}, {0x305, 3, 2}};
constexpr DIM_CONNECTION astTO_NOBODY[] = {{0x100, 0, 9}};

TEST_F(CKitRequests, EachBecomesItsMessage)
{
    struct SCase
    {
        std::function<int()> m_fnRequest;
        uint16_t m_uId;
        CWords m_words;
    };
    // Times are divided by ten on the way, so 100 and 250 become 10 and 25. A 32-bit value is
    // split with its high half first, so 0x10002 becomes 1, 2. Connections are preceded by their
    // count.
    const SCase astCASES[] = {
        {Generic(DIM_TONE_GEN{0x1000, 0, 1, astTWO, auCADENCE}),
         eMSG_TONE_ON,
         {350, 440, 0, 0, 32767, 3277, 0, 0, 0x1001, 0x1364, 0x1064, 0x3000, 0}},
        {Generic(DIM_TONE_GEN{0x1000, 0, 2}), eMSG_TONE_OFF, {0x1002}},
        {Generic(DIM_CONN_REQ{astCONNECTIONS}), eMSG_CONN_REQ2, {2, 0x100, 0, 1, 0x305, 3, 2}},
        {Generic(DIM_PATTERN_GEN{1, true, 0x55}), eMSG_PATTERN_GEN_CTRL, {1, 0}},
        {Generic(DIM_AUTO_COT{1, 2, {100, 250}, {7, 8, 9}}), eMSG_AUTO_COT_REQ2, {5, 10, 25, 7, 8, 9}},
        {Generic(DIM_CHANNEL_RESET{0x10002, 0x30004}), eMSG_CHANNEL_RESET2, {1, 2, 3, 4}},
        {[&] {
             // The older request gives times and a count instead of a cadence, and the host builds
             // the cadence words from them.
             return m_legacy.tone_on(0, {astTWO, 2500, 4000, 3, 1}, 1);
         },
         eMSG_TONE_ON,
         {350, 440, 0, 0, 32767, 3277, 0, 0, 0x1001, 0x13C9, 0x1364, 0x10CB, 0x3002, 0x5000, 0}},
        {[&] {
             return m_legacy.dim_disconnect_tcids(std::array{DIM_TCID_PAIR{1, true, 2, true}});
         },
         eMSG_CONN_REQ2,
         {1, 0x315, 1, 2}},
        {[&] {
             // An empty reply means that the console accepted the command. Its numbers may be
             // decimal or hexadecimal, so "3" and "0x10" arrive as 3 and 16.
             return Command({"msg", "0", "0", "45", "0", "3", "0x10"}).empty() ? DIM_OK : DIM_ERR_REFUSED;
         },
         eMSG_BIDIR_SIL_DET,
         {3, 16}}};

    StartCall();
    for (const auto& [fnRequest, uId, words] : astCASES)
    {
        ASSERT_EQ(fnRequest(), DIM_OK) << uId;
        EXPECT_EQ(TakeWordsOf(uId), words) << uId;
    }
}

TEST_F(CKitRequests, OneThatIsRefusedSendsNothingAndKeepsNothing)
{
    const CBytes digits(31);
    // At three words each and one for the count, these would need 181 words.
    const std::vector<DIM_CONNECTION> vecTooMany(60, astCONNECTIONS[0]);
    const DIM_PROFILE stTooManyCodecs{.encap = DIM_ENCAP_RTP, .num_vp = 18};
    const DIM_CHANNEL_CONFIG stConfig{.profile = &stTooManyCodecs};
    // StartCall has opened channel 0, so opening it again is refused and channel 1 is there to be
    // closed without having been opened. uTCIDS is the first channel number out of range.
    const std::pair<std::function<int()>, int> astCASES[] = {
        {Generic(DIM_TONE_GEN{.freqs = astFIVE}), DIM_ERR_REFUSED},
        {Generic(DIM_DIGIT_REQ{.digits = digits}), DIM_ERR_REFUSED},
        {Generic(DIM_CONN_REQ{astTO_NOBODY}), DIM_ERR_REFUSED},
        {Generic(DIM_CONN_REQ{vecTooMany}), DIM_ERR_REFUSED},
        {Generic(DIM_VBD_REQ{6, DIM_VBD_REQ::GENERATE}), DIM_ERR_REFUSED},
        {Generic(DIM_P2P_MSG{DIM_ENCAP_AAL2}), DIM_ERR_BAD_ENCAP},
        {[&] { return m_channel.dim_api_channel_config2(0, 0, &stConfig); }, DIM_ERR_REFUSED},
        {[&] { return m_channel.dim_api_voice_mode2(0, 0, nullptr); }, DIM_ERR_REFUSED},
        {[&] { return m_channel.dim_api_close_channel2(1, 0, nullptr); }, DIM_ERR_REFUSED},
        {[&] { return m_channel.idle_mode2(0, 0x2000, nullptr); }, DIM_ERR_BAD_TRANS_ID},
        {[&] { return Open(0); }, DIM_ERR_REFUSED},
        {[&] { return Open(uTCIDS); }, DIM_ERR_NO_DSP},
        {[&] { return Open(5000); }, DIM_ERR_NO_DSP}};

    StartCall();
    const size_t uBlocks = gg_blocks_in_use();
    for (int nCase = 0; const auto& [fnRequest, nResult] : astCASES)
    {
        SCOPED_TRACE(nCase++);
        EXPECT_EQ(fnRequest(), nResult);
        EXPECT_EQ(TakeIds(), CWords());
        // A refusal must also give back what was allocated before the fault was found.
        EXPECT_EQ(gg_blocks_in_use(), uBlocks);
    }
}

TEST_F(CKitRequests, ReportsReachTheUserAlsoWhenTheyAreShortOrInACompound)
{
    // Words that are missing read as 0, so an empty digit message becomes digit 0 0. In a compound
    // the third word of each part is its length, header included: 5 for two words of content. A
    // part that claims 9 with 5 left is dropped while the one before it still counts, and a length
    // of 0 ends the compound, as it would not lead on to a next part.
    const std::tuple<uint16_t, CWords, CLines> astCASES[] = {
        {eMSG_TONE_DETECT, {3, 1, 0, Low(-20), 425, 0, 0, 9}, {"0 tone 3 1 -20 425 9"}},
        {eMSG_TONE_DETECT, {7}, {"0 tone 7 1 0 0 0"}},
        {eMSG_DTMF_DIGIT, {}, {"0 digit 0 0"}},
        {eMSG_GEN_DONE, {0, 17}, {"0 exception 17 10"}},
        {eMSG_ERROR_INDICATION, {2050, 0x405}, {"0 exception 5 2050"}},
        {eMSG_COMPOUND_MSG, {99, 0, 5, 1, 1, 99, 0, 5, 2, 0}, {"0 digit 1 1", "0 digit 2 0"}},
        {eMSG_COMPOUND_MSG, {99, 0, 5, 1, 1, 99, 0, 9, 2, 0}, {"0 digit 1 1"}},
        {eMSG_COMPOUND_MSG, {99, 0, 0, 1, 1}, {}},
        {eMSG_DOWNLOAD_RESULT, {0, 5}, {}},
        {9999, {1}, {}}};

    StartCall();
    for (const auto& [uId, words, events] : astCASES)
    {
        EXPECT_EQ(Hear(uId, words), events) << uId;
    }
}

TEST_F(CKitRequests, ALongCallerIdentityGoesInTheFragmentsThatTheDspAsksFor)
{
    CBytes message(200);
    std::iota(message.begin(), message.end(), 0);
    StartCall();
    const size_t uBlocks = gg_blocks_in_use();
    const auto Send = Generic(DIM_VBD_REQ{1, DIM_VBD_REQ::GENERATE, 15, 0, -14, true, 1, 0x80, message});
    ASSERT_EQ(Send(), DIM_OK);
    // The first message is still being sent, and a second one is refused until it has ended.
    EXPECT_EQ(Send(), DIM_ERR_REFUSED);
    CWords words = TakeWordsOf(eMSG_CALLER_ID_CTRL);
    EXPECT_EQ(CWords(&words[0], &words[6]), (CWords{1, 0, 14, 0x80, 200, 0x0001}));
    // Bytes 0 to 107 went out with the first message, so its last word holds 106 and 107.
    EXPECT_EQ(words.back(), 106 << 8 | 107);

    // The DSP asks for 5000 bytes from offset 108, but only 200 - 108 = 92 are left and only those
    // are sent.
    Hear(eMSG_CALLER_ID_RESPONSE, {20, 108, 5000});
    words = TakeWordsOf(eMSG_CALLER_ID_CTRL);
    EXPECT_EQ(CWords(&words[0], &words[6]), (CWords{0xFF, 0, 108, 92, 200, 108 << 8 | 109}));

    // This response ends the sending, and only then is the stored message given back.
    EXPECT_EQ(Hear(eMSG_CALLER_ID_RESPONSE, {9}), CLines{"0 vbd 1 9 0"});
    EXPECT_EQ(gg_blocks_in_use(), uBlocks);
}

TEST_F(CKitRequests, NoTraceShowsAKey)
{
    StartCall();
    XspySetLevel(SPY_ALL_KEYS, 0);
    Command({"opt", "1000"});
    CBytes traced;
    m_fnOnTrace = [&](const DIM_DIAG_TRACE& rst) { traced.insert(traced.end(), rst.data.begin(), rst.data.end()); };
    const DIM_DIAG_TRACE_CONFIG stMessages{1, 0x10, 0x10};
    ASSERT_EQ(m_diagnostics.dim_api_diag_trace_config2(0, 0, &stMessages), DIM_OK);

    ASSERT_EQ(Secure(0, CBytes(16, 0x77), CBytes(14, 0x99)), DIM_OK);
    const CWords words = TakeWordsOf(eMSG_SECURITY_KEY_CTRL);
    // Sixteen bytes of 0x77 make 8 words and fourteen of 0x99 make 7, so the real key did reach
    // the DSP.
    EXPECT_GE(std::ranges::count(words, 0x7777), 8);
    EXPECT_GE(std::ranges::count(words, 0x9999), 7);
    EXPECT_TRUE(WasTraced("SECURITY_KEY_CTRL"));
    EXPECT_FALSE(WasTraced("7777") || WasTraced("9999"));
    // Without this and the check for the message's name, the test would also pass with nothing
    // traced at all.
    EXPECT_FALSE(traced.empty());
    EXPECT_EQ(std::ranges::count(traced, 0x77) + std::ranges::count(traced, 0x99), 0);
}

TEST_F(CKitRequests, TransactionIdsRunOutAndComeBack)
{
    Start();
    CWords ids;
    // Takes ids until none is left. The channel that owns an id is the only one that may free it,
    // as the refusal for channel 1 shows.
    for (uint16_t uId; m_channel.alloc_transaction2(0, &uId, nullptr) == DIM_OK;)
    {
        ids.push_back(uId);
    }
    ASSERT_EQ(ids.size(), 118u);
    EXPECT_EQ(m_channel.free_transaction2(1, ids[0]), DIM_ERR_REFUSED);
    EXPECT_EQ(m_channel.free_transaction2(0, ids[0]), DIM_OK);
    Poll(200);

    uint16_t uNext;
    EXPECT_EQ(m_channel.alloc_transaction2(0, &uNext, nullptr), DIM_OK);
    // Freeing makes room for another id, but the new one has a number that was not among the first
    // 118.
    EXPECT_EQ(std::ranges::count(ids, uNext), 0);
}

TEST_F(CKitRequests, ATransactionEndsByCommitByTimeoutOrWithItsChannel)
{
    StartCall();
    // Uses EXPECT because a fatal assertion cannot stand in a function that returns a value.
    const auto Begin = [&](uint16_t uTimeout) {
        const DIM_TRANS2_PARAMS stParams{.timeout = uTimeout};
        uint16_t uId;
        EXPECT_EQ(m_channel.alloc_transaction2(0, &uId, &stParams), DIM_OK);
        return uId;
    };

    const uint16_t uCommitted = Begin(0);
    EXPECT_EQ(m_channel.idle_mode2(1, uCommitted, nullptr), DIM_ERR_BAD_TRANS_ID);
    ASSERT_EQ(m_channel.commit_transaction2(uCommitted, 0), DIM_OK); // It stands for its TCID.
    Poll(3);
    EXPECT_EQ(TakeEvents(), CLines{"0 transaction 32768 5"});

    Begin(3);
    // The timeout counts in steps of 100, so 3 ends after 300: not yet at 290, but by 490. A
    // timeout of 0 sets no such limit, and the other two transactions end by commit and by
    // closing.
    Poll(290 / m_uPollPeriod);
    EXPECT_EQ(TakeEvents(), CLines());
    Poll(200 / m_uPollPeriod);
    EXPECT_EQ(TakeEvents(), CLines{"0 transaction 32769 16"});

    Begin(0);
    ASSERT_EQ(m_channel.dim_api_close_channel2(0, 0, nullptr), DIM_OK);
    Poll(3);
    EXPECT_EQ(TakeEvents(), (CLines{"0 closed", "0 transaction 32770 8"}));
}

TEST_F(CKitRequests, AnIdleDspIsPoweredDownAndWakesForACall)
{
    // Has to be set before Start, which brings the host up with this configuration.
    m_stConfig.power_ctrl = DIM_CONFIG::POWER_IDLE2;
    Start();
    Poll(7000);
    EXPECT_TRUE(m_dsp.m_bPoweredDown);
    // The request is accepted while the DSP is still powered down, and the polls that follow wake
    // it and finish the opening.
    ASSERT_EQ(Open(0), DIM_OK);
    Poll(10);
    EXPECT_FALSE(m_dsp.m_bPoweredDown);
    EXPECT_EQ(TakeEvents(), CLines{"0 open"});
}

TEST_F(CKitRequests, TheConsoleShowsWhatItIsAskedAndSurvivesAnyWords)
{
    StartCall();
    // Writes 3 words from 0xA in steps of 2, so the dump reads 000A 000C 000E.
    Command({"wr_mem", "0", "0x100", "3", "0", "0", "1", "0xA", "2"});
    EXPECT_TRUE(Command({"dump", "0", "0x100", "3"}).ends_with("00000100: 000A 000C 000E \r\n"));
    // The words 0x504C and 0x4159 of the scripted info page spell PLAY, and 0xB440 is where its
    // incoming packet ring starts.
    EXPECT_NE(Command({"ver"}).find("PLAY"), std::string::npos);
    EXPECT_NE(Command({"hpi_details", "0"}).find("0x0000 b440"), std::string::npos);
    EXPECT_EQ(Command({"msg", "0", "16", "5"}), "bad channel number\n");

    // Each command is tried alone, with 6 first words and with 4 second words after each of them,
    // 15 * 31 = 465 calls in all. The replies do not matter, only that the call still hears a
    // digit afterwards.
    for (const char* pszCommand : {"ver", "stats", "dump", "silence", "cfg", "pt", "tcids", "poll", "gsync", "msg",
                                   "ndu_stat", "prof_define", "lo_details", "hpi_details", "none"})
    {
        Command({pszCommand});
        for (const char* pszFirst : {"0", "all", "9", "70000", "-1", "stats"})
        {
            Command({pszCommand, pszFirst});
            for (const char* pszSecond : {"0", "all", "99", "clear"})
            {
                Command({pszCommand, pszFirst, pszSecond});
            }
        }
    }
    EXPECT_EQ(Hear(eMSG_DTMF_DIGIT, {1, 1}), CLines{"0 digit 1 1"});
}

} // namespace
} // namespace JxTech
