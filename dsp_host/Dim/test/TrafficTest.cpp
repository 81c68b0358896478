// Packets and messages on their way through the rings.

#include "Dim/Core/Instance.h"
#include "Dim/test/CKitUser.h"

#include <deque>
#include <random>
#include <thread>

namespace JxTech
{
namespace
{

using CKitTraffic = CKitTest;

// Level counts in tenths of a dBm, so -100 is -10.0 dBm. The same request without frequencies, as
// in stNO_TONE, ends the tone and reaches the DSP as eMSG_TONE_OFF.
constexpr DIM_TONE_FREQ astFREQUENCY[] = {{440, -100}};
constexpr DIM_TONE_GEN stTONE{0x1000, 0, 1, astFREQUENCY};
constexpr DIM_TONE_GEN stNO_TONE{0x1000, 0, 1};

TEST_F(CKitTraffic, PacketsOfEveryLengthComeThroughBothRingsUnchanged)
{
    StartCall();
    // A fixed seed makes a round that fails come out the same on the next run, so the printed
    // round number is enough to find it again.
    std::mt19937 random(1);
    CBytes noise(2000);
    std::ranges::generate(noise, [&] { return static_cast<uint8_t>(random()); });
    std::vector<CBytes> vecHeard;
    m_fnOnPacket = [&](uint16_t, const CBytes& rPacket) { vecHeard.push_back(rPacket); };

    for (int nRound = 0; nRound < 2000; ++nRound)
    {
        std::vector<CBytes> vecSent;
        while (vecSent.size() < 10)
        {
            const uint8_t* puFirst = &noise[random() % 1000];
            // Lengths run from 13 to 1000 bytes, odd and even. The latest start is 999, so the
            // furthest end is 999 + 1000 = 1999, still inside the 2000 bytes of noise.
            vecSent.emplace_back(puFirst, puFirst + 13 + random() % 988);
            ASSERT_TRUE(GivePacket(0, vecSent.back()) && m_dsp.SendPacket(0, vecSent.back()));
        }
        Poll();
        // The exchange leaves both lists empty for the next round; without it the packets of
        // earlier rounds would spoil the comparison.
        ASSERT_TRUE(std::exchange(m_dsp.m_vecPackets, {}) == vecSent) << nRound;
        ASSERT_TRUE(std::exchange(vecHeard, {}) == vecSent) << nRound;
    }
}

TEST_F(CKitTraffic, PacketsThatMoveByHardwareAreRefusedAndCounted)
{
    m_stConfig.pkt_xfer_mode = 1;
    StartCall();
    // A reference, so the later reads see the live counter, both after the refusal and after the
    // clear.
    const CCounter& rRefused = dim_mcb.m_dsps[0].m_allChannels[0].m_stCounters.from_net_hw_xfer;
    EXPECT_FALSE(GivePacket(0, CBytes(20)));
    EXPECT_EQ(rRefused.Get(), 1u);
    Command({"stats", "0", "0", "clear"});
    EXPECT_EQ(rRefused.Get(), 0u);
}

TEST_F(CKitTraffic, AFullPacketQueueDropsItsOldest)
{
    m_stConfig.to_tele_q_depth = 3;
    StartCall();
    // All five packets are given and the thread is joined before the first poll, so they compete
    // for three places. Packets 1 and 2 give way to 4 and 5, yet giving them still succeeds.
    std::jthread([&] {
        for (uint8_t uNumber = 1; uNumber <= 5; ++uNumber)
        {
            EXPECT_TRUE(GivePacket(0, CBytes(20, uNumber)));
        }
    }).join();
    Poll();
    EXPECT_EQ(m_dsp.m_vecPackets, (std::vector{CBytes(20, 3), CBytes(20, 4), CBytes(20, 5)}));
}

TEST_F(CKitTraffic, AFloodOfPacketsLeavesRoomToEndTheCallAndIsGivenBack)
{
    m_stConfig.to_tele_q_depth = 200;
    StartCall();
    const size_t uBlocks = gg_blocks_in_use();
    std::jthread([&] {
        for (int nPacket = 0; nPacket < 5000; ++nPacket)
        {
            // The answer is ignored, since a flood may well be refused in part.
            GivePacket(Low(nPacket % uTCIDS), CBytes(20));
        }
    }).join();
    // Proves that the flood really holds buffers; otherwise the zero after the close would show
    // nothing.
    EXPECT_GT(m_nBuffersOut, 100);
    EXPECT_EQ(m_channel.dim_api_close_channel2(0, 0, nullptr), DIM_OK);
    Poll(3);
    EXPECT_EQ(TakeEvents(), CLines{"0 closed"});
    EXPECT_EQ(m_nBuffersOut, 0);
    EXPECT_EQ(gg_blocks_in_use(), uBlocks);
}

TEST_F(CKitTraffic, ALongCompoundPassesASmallRingCompleteAndInOrder)
{
    m_dsp.m_stMessagesIn.m_uSize = 65;
    StartCall();
    // The elements keep pointers to the parts. A deque leaves its elements in place when it grows
    // at the end, where a vector would move them.
    std::deque<DIM_PATTERN_GEN> parts;
    std::vector<DIM_GEN_ELEMENT> vecElements;
    std::vector<CWords> vecExpected, vecSeen;
    for (uint16_t uPart = 0; uPart < 40; ++uPart)
    {
        // Valid bits 3 make both fields count, so part 7 arrives as the words {1, 7}. Forty such
        // pairs are 80 words, too many for the small ring at once, hence the several polls.
        vecElements.emplace_back(&parts.emplace_back(3, true, uPart));
        vecExpected.push_back({1, uPart});
    }
    ASSERT_EQ(m_channel.dim_api_gen_req2(0, 0, vecElements), DIM_OK);
    Poll(10);
    std::ranges::transform(TakeMessages(), std::back_inserter(vecSeen), &SSeenMessage::m_words);
    EXPECT_EQ(vecSeen, vecExpected);
}

TEST_F(CKitTraffic, AToneOvertakesWhatIsBeingConfiguredButNotTheEndOfItsCall)
{
    StartCall();
    // DIM_OK is 0, so the OR equals it just when both requests succeed.
    ASSERT_EQ(m_channel.idle_mode2(0, 0, nullptr) | m_channel.dim_api_tone_gen2(0, 0, &stTONE), DIM_OK);
    EXPECT_EQ(TakeIds(), (CWords{eMSG_TONE_ON, eMSG_IDLE_MODE, eMSG_COMMIT_STATE}));

    ASSERT_EQ(m_channel.dim_api_close_channel2(0, 0, nullptr), DIM_OK);
    EXPECT_EQ(TakeIds(), CWords{eMSG_CLOSE_CHANNEL2});
    m_channel.dim_api_tone_gen2(0, 0, &stTONE);
    EXPECT_EQ(TakeIds(), CWords());
}

TEST_F(CKitTraffic, AFullQueueRefusesAndSaysWhenItHasDrained)
{
    StartCall();
    size_t uTaken = 0;
    int nResult;
    // Nothing polls inside the loop, so the queue can only fill. The count taken is compared below
    // with the messages that arrive: the refused request must leave none.
    while ((nResult = m_channel.dim_api_tone_gen2(0, 0, &stNO_TONE)) == DIM_OK)
    {
        ++uTaken;
    }
    EXPECT_EQ(nResult, DIM_ERR_QUEUE_FULL);
    Poll(100);
    EXPECT_EQ(TakeIds(), CWords(uTaken, eMSG_TONE_OFF));
    EXPECT_EQ(TakeEvents(), CLines{"drained 0"});
}

TEST_F(CKitTraffic, AChannelThatIsFloodedLeavesRoomForTheOthers)
{
    StartCall();
    // The second round shows that polling gives back the room that the first flood took.
    for (int nRound = 0; nRound < 2; ++nRound)
    {
        while (m_channel.idle_mode2(0, 0, nullptr) == DIM_OK)
        {
        }
        EXPECT_EQ(m_channel.idle_mode2(1, 0, nullptr), DIM_OK);
        Poll(100);
    }
    EXPECT_EQ(m_channel.idle_mode2(0, 0, nullptr), DIM_OK);
}

TEST_F(CKitTraffic, AnIdlePollReadsFourWordsOfEachDsp)
{
    StartCall();
    // Cleared after the call is set up, so that its reads do not count: 100 polls of 4 words make
    // 400.
    m_dsp.m_uWordsRead = m_secondDsp.m_uWordsRead = 0;
    Poll(100);
    EXPECT_EQ(m_dsp.m_uWordsRead, 400u);
    EXPECT_EQ(m_secondDsp.m_uWordsRead, 400u);
}

TEST_F(CKitTraffic, AChannelThatIsReopenedBeforeItsCloseIsAcknowledgedCarriesVoice)
{
    StartCall();
    // Close, open and voice mode are all requested before the next poll, so the channel is
    // reopened while its close is still on the way. The events must still come in that order.
    ASSERT_EQ(m_channel.dim_api_close_channel2(0, 0, nullptr), DIM_OK);
    ASSERT_EQ(Open(0), DIM_OK);
    ASSERT_EQ(EnterVoice(0), DIM_OK);
    Poll(5);
    EXPECT_EQ(TakeEvents(), (CLines{"0 closed", "0 open"}));
    GivePacket(0, CBytes(20, 1));
    Poll();
    EXPECT_EQ(m_dsp.m_vecPackets, std::vector<CBytes>{CBytes(20, 1)});
}

TEST_F(CKitTraffic, ThreadsRequestAndSendWhileAnotherPolls)
{
    Start();
    const size_t uBlocks = gg_blocks_in_use();
    // The work is copied into the thread, since fnWork ends with this call. What the work itself
    // captures by reference must outlive the thread.
    const auto Repeat = [](auto fnWork) {
        return std::jthread([fnWork](std::stop_token stop) {
            for (uint32_t uTurn = 0; !stop.stop_requested(); ++uTurn)
            {
                fnWork(Low(uTurn % uTCIDS));
                std::this_thread::yield();
            }
        });
    };
    {
        // Leaving the inner block asks each thread to stop and joins it, so the checks below run
        // with no competing requests.
        const std::jthread aThreads[] = {
            Repeat([&](uint16_t uTcid) {
                // An open that is refused turns into a close, which keeps the channels changing
                // between the two states.
                Open(uTcid) == DIM_OK ? EnterVoice(uTcid) : m_channel.dim_api_close_channel2(uTcid, 0, nullptr);
            }),
            Repeat([&](uint16_t uTcid) { m_channel.dim_api_tone_gen2(uTcid, 0, &stNO_TONE); }),
            Repeat([&](uint16_t uTcid) { m_channel.dim_api_tone_gen2(uTcid, 0, &stTONE); }),
            Repeat([&](uint16_t uTcid) { GivePacket(uTcid, CBytes(172)); })};
        // Both counts must be reached. The test's own thread does the polling and is the one that
        // reads these lists.
        while (m_dsp.m_vecMessages.size() < 5000 || m_dsp.m_vecPackets.size() < 200)
        {
            m_dsp.SendPacket(0, CBytes(172));
            Poll();
            std::this_thread::yield();
        }
    }

    Poll(300);
    for (uint16_t uTcid = 0; uTcid < uTCIDS; ++uTcid)
    {
        // The threads may have left the channel open or closed, so the answer is ignored and the
        // events are thrown away. From there an open must succeed and report nothing else.
        m_channel.dim_api_close_channel2(uTcid, 0, nullptr);
        Poll(3);
        TakeEvents();
        EXPECT_EQ(Open(uTcid), DIM_OK);
        Poll(3);
        EXPECT_EQ(TakeEvents(), CLines{std::to_string(uTcid) + " open"});
    }
    EXPECT_EQ(gg_blocks_in_use(), uBlocks);
}

} // namespace
} // namespace JxTech
