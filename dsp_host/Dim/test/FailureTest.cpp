// DSPs that do not boot, stop answering or talk nonsense.

#include "Dim/test/CKitUser.h"

#include <random>

namespace JxTech
{
namespace
{

// Drives the scripted DSP into failures and checks which event the host reports and how it
// recovers. Most tests start the host, upset the DSP through the shared m_dsp, poll until a
// failure is heard and then load the DSP again. Polling empties the event list each round, so what
// came before the failure is gone. A stopped DSP has to be set running before it is loaded, or the
// download fails in its turn.
class CKitFailure : public CKitTest
{
protected:
    // The last event, once the host has heard of a failure.
    std::string PollUntilFailure()
    {
        // Only the last event of a round is looked at, so a failure followed by another event in
        // the same round is passed over. The limit turns a failure that never comes into "none".
        for (int nPolls = 0; nPolls < 10000; ++nPolls)
        {
            Poll();
            if (const CLines events = TakeEvents(); !events.empty() && events.back().starts_with("failure"))
            {
                return events.back();
            }
        }
        return "none";
    }

    void Restart()
    {
        m_dsp.m_bRuns = true;
        Download();
        ASSERT_EQ(TakeEvents(), (CLines{"ready 1", "ready 0"}));
        Associate();
    }
};

TEST_F(CKitFailure, EachFailureIsReportedWithItsReasonAndTheDspCanBeLoadedAgain)
{
    // With the DSP stopped, nothing takes the requests away and they pile up, which gives reason
    // -1. Stopping it without sending anything gives 7.
    const auto FillRing = [&] {
        m_dsp.m_bRuns = false;
        for (int nMessage = 0; nMessage < 20; ++nMessage)
        {
            m_legacy.dim_cid_deactivate(0);
        }
    };
    const std::pair<std::function<void()>, const char*> astCASES[] = {
        {[&] { m_dsp.m_bRuns = false; }, "failure 0 7"},
        {FillRing, "failure 0 -1"},
        {[&] {
             m_dsp.Send(0, eMSG_ALARM_INDICATION, {0x10, 0});
         },
         "failure 0 2"},
        {[&] {
             m_dsp.Send(1, eMSG_ALARM_INDICATION, {0x4000, 0});
         },
         "failure 0 3"},
        {[&] {
             m_dsp.Send(0, eMSG_STATUS_RESPONSE, {1, 2, 3, 4});
         },
         "failure 0 -19"},
        {[&] {
             m_dsp.Put(m_dsp.m_stMessagesOut, {0, 0x801, 99, 0});
         },
         "failure 0 -5"},
        {[&] {
             // Put writes the words as they stand, where Send is given a channel and an id. The
             // last case sets a ring index to the ring's size, 0x2000, one past the last valid
             // index 0x1FFF.
             m_dsp.Put(m_dsp.m_stPacketsOut, {100, 0x7801, 0, 0});
         },
         "failure 0 -5"},
        {[&] { m_dsp.m_memory[m_dsp.m_stPacketsOut.m_uIndexes] = m_dsp.m_stPacketsOut.m_uSize; }, "failure 0 -5"}};

    Start();
    const size_t uBlocks = gg_blocks_in_use();
    for (const auto& [fnFail, pszEvent] : astCASES)
    {
        SCOPED_TRACE(pszEvent);
        const size_t uResets = m_dsp.m_uResets;
        fnFail();
        ASSERT_EQ(PollUntilFailure(), pszEvent);
        EXPECT_EQ(m_dsp.m_uResets, uResets + 1);
        EXPECT_EQ(Open(1), DIM_ERR_NO_DSP);
        // The failed host must hold as many blocks as the freshly started one, so whatever the
        // failure cut short has been given back.
        EXPECT_EQ(gg_blocks_in_use(), uBlocks);
        Restart();
    }
}

TEST_F(CKitFailure, AChannelWhoseOpeningIsNotAcknowledgedFailsAlone)
{
    StartCall();
    m_dsp.m_bAcknowledges = false;
    ASSERT_EQ(Open(1), DIM_OK);
    // Dividing by the poll period turns a stretch of time into a number of polls.
    Poll(3000 / m_uPollPeriod);
    EXPECT_EQ(TakeEvents(), CLines{"1 fails -12"});
    EXPECT_EQ(Hear(eMSG_DTMF_DIGIT, {1, 1}), CLines{"0 digit 1 1"});
}

TEST_F(CKitFailure, AChannelThatIsGivenBackWhileItClosesDoesNotFailLater)
{
    StartCall();
    ASSERT_EQ(m_channel.dim_api_close_channel2(0, 0, nullptr), DIM_OK);
    // No poll comes between the two requests, so the closing is still unanswered when the channel
    // is given back.
    ASSERT_EQ(m_common.dim_dis_assoc_dsp_channel(0), DIM_OK);
    Poll(3000 / m_uPollPeriod);
    EXPECT_FALSE(WasTraced("Timed out waiting for ack"));
}

TEST_F(CKitFailure, ADownloadFailsForAMissingImageAndForADspThatDoesNotStart)
{
    m_stConfig.no_of_dsps = 1;
    Create(CScriptedDsp::ms_stHardware);
    // A missing image is reported without any polling, while a DSP that does not start is noticed
    // only as time passes.
    Download(5);
    EXPECT_EQ(TakeEvents(), CLines{"failure 0 -4"});

    m_dsp.m_bRuns = false;
    Download();
    EXPECT_EQ(PollUntilFailure(), "failure 0 -1");

    m_dsp.m_bRuns = true;
    Download();
    EXPECT_EQ(TakeEvents(), CLines{"ready 0"});
}

TEST_F(CKitFailure, ADspThatIsKeptForInspectionIsNeitherResetNorLoaded)
{
    Start();
    Command({"opt", "1"});
    const size_t uResets = m_dsp.m_uResets;
    m_dsp.Send(0, eMSG_ALARM_INDICATION, {0x2000});
    EXPECT_EQ(PollUntilFailure(), "failure 0 7");
    Download();
    EXPECT_EQ(TakeEvents(), (CLines{"ready 1", "failure 0 -9"}));
    // The count covers both the failure and the refused download. The option must be cleared
    // before Restart, which expects both DSPs to become ready.
    EXPECT_EQ(m_dsp.m_uResets, uResets);

    Command({"opt", "0"});
    Restart();
}

// What is read outside a buffer shows under the address sanitizer.
TEST_F(CKitFailure, NonsenseFromADspNeverStopsThePollAndLeaksNothing)
{
    Start();
    XspySetLevel(SPY_ALL_KEYS, SPY_OFF);
    const size_t uBlocks = gg_blocks_in_use();
    std::mt19937 random(2);
    // Two words in three lie between 0 and 23, where they can pass for plausible lengths and
    // fields.
    const auto Word = [&] { return Low(random() % 3 == 0 ? random() : random() % 24); };
    // One id in eight comes from the rare list, where repeated entries are drawn more often. The
    // others run from 60 to 139.
    const auto Id = [&] {
        constexpr uint16_t auRARE[] = {700, 701, 702, 1033, 1043, 1052, 0x6000, 0x6000, 108, 108, 108};
        return random() % 8 == 0 ? auRARE[random() % std::size(auRARE)] : Low(60 + random() % 80);
    };

    testing::internal::CaptureStdout();
    int nFailures = 0;
    for (int nRecord = 0; nRecord < 100000; ++nRecord)
    {
        CWords words(random() % 70);
        std::ranges::generate(words, Word);
        if (random() % 500 == 0)
        {
            m_dsp.Put(random() % 2 == 0 ? m_dsp.m_stMessagesOut : m_dsp.m_stPacketsOut, words);
        }
        else
        {
            m_dsp.Send(Low(random() % 7), Id(), words, Low(random() % 2 == 0 ? random() : 0));
        }
        if (random() % 2000 == 0)
        {
            m_dsp.m_memory[random() % 2 == 0 ? m_dsp.m_stMessagesOut.m_uIndexes : m_dsp.m_stPacketsOut.m_uIndexes] =
                Word();
        }
        if (nRecord % 200 == 0)
        {
            m_legacy.dim_cid_detect(0, 0, false, 0, 0, 1);
        }
        Poll();
        TakeEvents();
        if (m_common.dim_get_loaded_image(0) == -1)
        {
            // Only one capture of stdout can be active, so it is ended before a new one begins.
            // This also drops the text gathered so far.
            testing::internal::GetCapturedStdout();
            Download();
            testing::internal::CaptureStdout();
            Associate(++nFailures % 2 == 0);
            Open(0), EnterVoice(0);
            m_dsp.m_vecMessages.clear();
        }
    }
    // The last alarm leaves the DSP failed, so blocks held by open channels do not upset the
    // comparison with the count taken after Start.
    m_dsp.Send(0, eMSG_ALARM_INDICATION, {0x2000});
    EXPECT_NE(PollUntilFailure(), "none");
    testing::internal::GetCapturedStdout();
    EXPECT_GT(nFailures, 100);
    EXPECT_EQ(gg_blocks_in_use(), uBlocks);
}

} // namespace
} // namespace JxTech
