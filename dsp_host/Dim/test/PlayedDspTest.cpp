// The kit and the played DSP were each written to the same contract; here they meet.

#include "Dim/test/CKitUser.h"
#include "platform/Device.h"
#include "platform/played/CPlayedEvents.h"
#include "platform/testing/CBoardCopy.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstring>

namespace JxTech
{
namespace
{

// Runs the real host code against a played board, with the DSPs reached through device registers
// and the telephones worked by text commands. The hardware table turns the host's block copies
// into register accesses, and these pointers own the mappings whose raw addresses the host holds
// as handles. Each poll steps the board before the host, so what a DSP has just produced can be
// picked up in the same round. Setting up loads both DSPs and opens channels 0 and 1 for voice,
// and the tests go on from there.
std::unique_ptr<IDspRegisters> g_aupRegisters[2];

// Turns a byte offset into the word address that register 4 takes, so 2 * 0xF000 selects word
// 0xF000. Register 2 then carries the data, and a run of accesses needs only one seek because the
// address moves on with each.
IDspRegisters& Seek(void* pHandle, uint32_t uOffset)
{
    IDspRegisters& rRegisters = *static_cast<IDspRegisters*>(pHandle);
    rRegisters.Write(4, Low(uOffset / 2));
    return rRegisters;
}

const DIM_HW_IF stREGISTERS{
    .hw_open = [](uint16_t uDsp) -> void* {
        const int nFd = OpenDevice(uDsp == 0 ? "/dev/dsp/dsp0" : "/dev/dsp/dsp1", O_RDWR);
        // Mapping a DSP again replaces its former mapping, and handles to that one are no longer
        // valid.
        g_aupRegisters[uDsp] = MapDspRegisters(nFd);
        close(nFd);
        return g_aupRegisters[uDsp].get();
    },
    .hw_copy_dsp2mic =
        [](void* pHandle, void* pTo, uint32_t uOffset, uint32_t uCount, bool bWords) {
            // An odd byte count is rounded up, so 5 bytes take 3 words. The copy out still stops
            // at uCount bytes.
            CWords words((uCount + 1) / 2);
            // The seek stands in the capture and so happens once, before the first read. Inside
            // the body it would go back to the first word each time.
            std::ranges::generate(words, [&rRegisters = Seek(pHandle, uOffset)] { return rRegisters.Read(2); });
            bWords ? void(memcpy(pTo, words.data(), uCount))
                   : dimp_unpack_16to8_be({static_cast<uint8_t*>(pTo), uCount}, words);
        },
    .hw_copy_mic2dsp =
        [](void* pHandle, uint32_t uOffset, const void* pFrom, uint32_t uCount, bool bWords) {
            CWords words((uCount + 1) / 2);
            bWords ? void(memcpy(words.data(), pFrom, uCount))
                   : dimp_pack_8to16_be(words, {static_cast<const uint8_t*>(pFrom), uCount});
            std::ranges::for_each(words,
                                  [&rRegisters = Seek(pHandle, uOffset)](uint16_t u) { rRegisters.Write(2, u); });
        },
    .hw_release = [](void* pHandle) { Seek(pHandle, 2 * 0xF000).Write(2, 0); }};

constexpr DIM_TONE_FREQ astDIAL[] = {{350, -170}, {440, -170}};
// A single entry without an end. The cadence auONCE further down adds 0x5000, and the end of that
// tone is reported.
constexpr uint16_t auFOR_EVER[] = {0x1300};
const DIM_TONE_GEN stDialTone{0x1000, 0, 1, astDIAL, auFOR_EVER};

class CKitOnPlayedBoard : public CKitUser
{
protected:
    void SetUp() override
    {
        Create(stREGISTERS);
        Download();
        ASSERT_EQ(TakeEvents(), (CLines{"ready 0", "ready 1"}));
        Associate();
        for (const uint16_t uTcid : {0, 1})
        {
            ASSERT_EQ(Open(uTcid), DIM_OK);
        }
        Poll(2);
        // Taking the opening events here leaves each test with only its own.
        ASSERT_EQ(TakeEvents(), (CLines{"0 open", "1 open"}));
        // With | both calls are made, and the result is DIM_OK only if both succeed.
        ASSERT_EQ(EnterVoice(0) | EnterVoice(1), DIM_OK);
    }

    // Runs before the fixture's members are destroyed, so the mappings go while the board still
    // exists.
    void TearDown() override { std::ranges::fill(g_aupRegisters, nullptr); }

    void Poll(int nPolls) override
    {
        while (nPolls-- > 0)
        {
            m_board.Step();
            m_common.dim_poll(m_uPollPeriod);
        }
    }

    void Do(std::string_view strCommand, int nPolls = 20)
    {
        EXPECT_EQ(m_board.Do(strCommand), "");
        Poll(nPolls);
    }

    // The wait is empty, so a test has to poll long enough before it asks.
    bool HasTold(std::string_view strEvent) { return m_events.WaitFor(strEvent, {}); }

    // The order of these members matters: m_events refers to m_board, so it must be built after it
    // and destroyed before it.
    CBoardCopy m_copy;
    CPlayedBoard m_board;
    CPlayedEvents m_events{m_board};
};

TEST_F(CKitOnPlayedBoard, PlaysADialToneAndHearsADigit)
{
    ASSERT_EQ(m_channel.dim_api_tone_gen2(0, 0, &stDialTone), DIM_OK);
    Do("Port1 lift", 100);
    EXPECT_TRUE(HasTold("Port1 hears 350+440"));

    Do("Port1 dial 5", 50);
    EXPECT_EQ(TakeEvents(), (CLines{"0 digit 5 1", "0 digit 5 0"}));
}

// The line engine does not wait long for an opening.
TEST_F(CKitOnPlayedBoard, PlaysAToneThatIsAskedForBeforeItsChannelHasOpened)
{
    // Five polls let the closing finish first. With none, the channel is opened again while its
    // closing is still under way.
    for (const int nPollsWhileClosed : {5, 0})
    {
        ASSERT_EQ(m_channel.dim_api_close_channel2(0, 0, nullptr), DIM_OK);
        Poll(nPollsWhileClosed);
        ASSERT_EQ(Open(0) | EnterVoice(0) | m_channel.dim_api_tone_gen2(0, 0, &stDialTone), DIM_OK);
        Do("Port1 lift", 100);
        EXPECT_TRUE(HasTold("Port1 hears 350+440")) << nPollsWhileClosed;
        Do("Port1 hangup");
    }
}

TEST_F(CKitOnPlayedBoard, ReportsTheEndOfAToneOfDigitsAndOfCallerIdentity)
{
    constexpr DIM_TONE_FREQ astFREQUENCY[] = {{440, -100}};
    constexpr uint16_t auONCE[] = {0x1114, 0x5000};
    constexpr uint8_t auBYTES[] = {1, 2, 3};
    const DIM_TONE_GEN stTone{0x1000, 0, 1, astFREQUENCY, auONCE};
    const DIM_DIGIT_REQ stDigits{.dir = 1, .level1 = -100, .level2 = -100, .timing = {60, 60}, .digits = auBYTES};
    const DIM_VBD_REQ stCaller{1, DIM_VBD_REQ::GENERATE, 15, 0, -14, true, 1, 0x80, auBYTES};

    ASSERT_EQ(m_channel.dim_api_tone_gen2(0, 2, &stTone), DIM_OK);
    ASSERT_EQ(m_channel.digit_req2(1, 1, &stDigits), DIM_OK);
    // The tone and the caller identity share channel 0, so the tone gets time to end first.
    Poll(50);
    ASSERT_EQ(m_channel.dim_api_gen_req2(0, 0, std::array{DIM_GEN_ELEMENT(&stCaller)}), DIM_OK);
    Poll(60);
    EXPECT_EQ(TakeEvents(), (CLines{"0 transaction 2 2", "1 dialled 0", "0 vbd 1 9 0"}));
}

TEST_F(CKitOnPlayedBoard, CarriesVoiceInTheClearAndUnderKeys)
{
    size_t uPacketSize = 0;
    m_fnOnPacket = [&](uint16_t uTcid, const CBytes& rPacket) {
        uPacketSize = rPacket.size();
        // Each channel's packets go to the other, 0 to 1 and 1 to 0, which joins the two ports
        // into a call.
        GivePacket(1 - uTcid, rPacket);
    };
    Do("Port1 lift");
    Do("Port2 lift");
    Do("Port1 tone 1000", 100);
    EXPECT_TRUE(HasTold("Port2 hears 1000"));
    EXPECT_EQ(uPacketSize, 12u + 160);

    // Both channels get the same key and salt, as each must read what the other has secured.
    // Packets then grow from 172 to 182 bytes.
    ASSERT_EQ(Secure(0, CBytes(16, 7), CBytes(14, 9)) | Secure(1, CBytes(16, 7), CBytes(14, 9)), DIM_OK);
    Do("Port2 tone 600", 100);
    EXPECT_TRUE(HasTold("Port1 hears 600"));
    EXPECT_EQ(uPacketSize, 12u + 160 + 10);
}

TEST_F(CKitOnPlayedBoard, AnswersForItsStatisticsAndItsSamples)
{
    std::vector<uint16_t> vecStatistics;
    size_t auSamples[3] = {};
    m_fnOnStatistics = [&](const DIM_STAT_REPORT& rst) { vecStatistics.push_back(rst.stat_id); };
    // The stream id is used as an index, so only 0 to 2 fit.
    m_fnOnTrace = [&](const DIM_DIAG_TRACE& rst) { auSamples[rst.stream_id] += rst.data.size(); };
    const DIM_STAT_REQ stPlayout{1u << DIM_STAT_ID_VP};
    const DIM_DIAG_TRACE_CONFIG stBothWays{1, 3, 3};

    ASSERT_EQ(m_diagnostics.dim_api_diag_trace_config2(0, 0, &stBothWays) | m_channel.stat_req2(0, 1, &stPlayout),
              DIM_OK);
    Poll(11);
    EXPECT_EQ(vecStatistics, CWords{DIM_STAT_ID_VP});
    EXPECT_EQ(auSamples[1], 800u);
    EXPECT_EQ(auSamples[2], 800u);
}

TEST_F(CKitOnPlayedBoard, StaysUpWhileItAnswersAndGoesDownInEachWayThatItFails)
{
    Poll(5000);
    EXPECT_EQ(TakeEvents(), CLines());

    m_board.GetDsp("/dev/dsp/dsp1")->SendAlarm();
    Poll(2);
    EXPECT_EQ(TakeEvents(), CLines{"failure 1 7"});

    m_board.GetDsp("/dev/dsp/dsp0")->WriteBadIndex();
    Poll(2);
    // Channels 2 and 3 are reported too, although only 0 and 1 were opened, and the channels come
    // before the DSP itself. The failure of the other DSP named no channels.
    EXPECT_EQ(TakeEvents(), (CLines{"0 fails -2", "1 fails -2", "2 fails -2", "3 fails -2", "failure 0 -5"}));
}

} // namespace
} // namespace JxTech
