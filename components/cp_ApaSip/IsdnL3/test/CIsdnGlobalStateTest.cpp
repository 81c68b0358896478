/*
 * Tests the machine of the global calls through CIsdnL3Bed, mostly restarts asked for by the peer
 * and by this side. Each step feeds in one message, request or span of time and compares the whole
 * log that it causes, so an empty string demands that nothing is sent or reported. Inbound
 * requests concern what the peer began, outbound ones what this side began.
 */
#include "IsdnL3/testing/CIsdnL3Bed.h"

#include <gtest/gtest.h>

namespace JxTech
{

// One restart is handled at a time. That of 65 causes nothing until the one of 64 is confirmed,
// and is then reported in the same step. Each acknowledgement must go to the TEI that its own
// restart came from, and no timer may be left at the end.
TEST(CIsdnGlobalState, AcknowledgesEachRestartToTheTerminalThatSentIt)
{
    constexpr char szALL[] = "08 01 00 46 79 01 86", szB1[] = "08 01 00 46 18 01 89 79 01 80";
    CIsdnL3Bed bus;
    EXPECT_EQ(bus.Receive(64, szALL), "Management Restart Request");
    EXPECT_EQ(bus.Receive(65, szB1), "");
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szALL),
              "Management Restart Confirm 1; 64: 08 01 80 4e 79 01 86; Management Restart Request");
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szB1),
              "Management Restart Confirm 1; 65: 08 01 80 4e 18 01 89 79 01 80");
    EXPECT_FALSE(bus.m_mux.GetNextTimerEvent());
}

// Of the 40 restarts one is in progress and 30 wait, while the other 9 are dropped.
TEST(CIsdnGlobalState, GivesUpOnTheServiceAndKeepsThirtyRestartsWaiting)
{
    CIsdnL3Bed bus(MakeLine(true, false, eSWITCH_DSS1_PRI));
    for (int nCount = 0; nCount < 40; ++nCount)
    {
        bus.Receive(0, "08 02 00 00 46 18 04 a9 83 01 82 79 01 80");
    }
    // This confirms only one of the two channels, so the restart stays open until its time is up,
    // and the acknowledgement then names just that one.
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, "08 00 46 18 03 a9 83 81 79 01 80"), "");
    EXPECT_EQ(bus.Receive(0, "08 02 00 00 7d 14 01 3d"), "Status Management Indication 0");
    EXPECT_EQ(bus.Receive(0, "08 02 00 00 7d"), "Status Management Indication 1");
    EXPECT_EQ(bus.Wait(90000),
              "Timeout Indication; 0: 08 02 80 00 4e 18 03 a9 83 81 79 01 80; Management Restart Request");
    bus.Wait(29 * 90000);
    // The first wait ended restart 1 and the second ended 2 to 30, which leaves number 31. It
    // times out with no request behind it, and without an acknowledgement, as nothing of it was
    // confirmed.
    EXPECT_EQ(bus.Wait(10 * 90000), "Timeout Indication");
}

// The restart names two channels, yet the confirmation of one ends it at once, unlike in the test
// above. When the confirmation has no channel number, a status goes out in place of the
// acknowledgement.
TEST(CIsdnGlobalState, KeepsTheLineClosedForNoChannelThatItLacks)
{
    CIsdnL3Bed bus(MakeLine(true, false, eSWITCH_DSS1_PRI));
    const auto restart = [&](const char* pszConfirmed) {
        bus.Receive(0, "08 02 00 00 46 18 04 a9 83 01 9f 79 01 80");
        return bus.Request(eISDN_INBOUND, eISDN_GLOBAL_RESTART_CONFIRM, pszConfirmed, "", 1);
    };
    EXPECT_EQ(restart("08 00 46 18 03 a9 83 81 79 01 80"),
              "Management Restart Confirm 1; 0: 08 02 80 00 4e 18 03 a9 83 81 79 01 80");
    EXPECT_EQ(restart("08 00 46 18 02 a8 83 79 01 80"),
              "Management Restart Confirm 1; 0: 08 02 80 00 7d 08 02 82 d2 14 01 3e");
}

// The restart needs both the confirmation from above and the answer of the peer, in either order.
// A second request while one is running is dropped and not queued: no new restart follows the
// confirmation.
TEST(CIsdnGlobalState, EndsItsOwnRestartWhenBothSidesAreDoneOrThePeerIsSilent)
{
    constexpr char szRESTART[] = "08 02 00 00 46 79 01 86";
    CIsdnL3Bed bus(MakeLine(false, false, eSWITCH_DSS1_PRI));
    const auto restart = [&] {
        return bus.Request(eISDN_OUTBOUND, eISDN_MANAGEMENT_RESTART_REQUEST, szRESTART, "18 04 a9 83 01 82");
    };
    EXPECT_EQ(restart(), "0: 08 02 00 00 46 79 01 86; Management Restart Request");
    EXPECT_EQ(restart(), "");
    bus.Receive(0, "08 02 80 00 4e 18 03 a9 83 82 79 01 80");
    bus.Receive(0, "08 02 80 00 4e 18 03 a9 83 81 79 01 80");
    EXPECT_EQ(bus.Request(eISDN_OUTBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szRESTART), "Management Restart Confirm 1");

    restart();
    bus.Request(eISDN_OUTBOUND, eISDN_GLOBAL_RESTART_CONFIRM, szRESTART);
    // The peer has answered for only one of the two channels. That ends the restart as well, but
    // with 0, where the run above, with both, has 1.
    EXPECT_EQ(bus.Receive(0, "08 02 80 00 4e 18 03 a9 83 82 79 01 80"), "Management Restart Confirm 0");

    restart();
    // Silence is met with one repetition, and the second expiry gives up.
    EXPECT_EQ(bus.Wait(120000), "0: 08 02 00 00 46 79 01 86");
    EXPECT_EQ(bus.Wait(120000), "Management Restart Confirm 0");

    restart();
    const CIsdnCall& rCall = bus.m_if.CreateCall(1, eISDN_INBOUND, false, 0);
    EXPECT_EQ(bus.Wait(120000), "Management Restart Confirm 0") << "a repetition would end the call";
    bus.m_if.ReleaseCall(rCall);

    restart();
    EXPECT_EQ(bus.Receive(0, "08 02 80 00 7d 08 02 82 e1 14 01 00"),
              "Status Management Indication 1; Management Restart Confirm 0");

    restart();
    bus.m_global.OnDataLinkChanged(bus.m_if.GetGlobalCall(eISDN_OUTBOUND));
    EXPECT_EQ(bus.TakeLog(), "Management Restart Confirm 0");
    EXPECT_FALSE(bus.m_mux.GetNextTimerEvent());
}

TEST(CIsdnGlobalState, AnswersWhatItCannotUseWithAStatus)
{
    constexpr char szINVALID[] = "0: 08 02 80 00 7d 08 02 82 e4 14 01 00",
                   szOUT_OF_PLACE[] = "0: 08 02 80 00 7d 08 02 82 d1 14 01 00";
    // The cases share one line and run in order, so each also shows that those before it left
    // nothing open. An empty log means that the message is ignored without a status.
    const std::pair<const char*, const char*> aCASES[] = {
        {"08 02 00 00 46", szINVALID},
        {"08 02 00 00 46 79 01 80", szINVALID},
        {"08 02 00 00 46 18 03 a9 83 81 79 01 87", szINVALID},
        {"08 02 00 00 46 18 01 a3 79 01 86", szINVALID},
        {"08 02 00 00 4e 79 01 86", szOUT_OF_PLACE},
        {"08 02 00 00 05", szOUT_OF_PLACE},
        {"08 00 62", ""},
        {"08 02 00 00 7d 14 01 3d", ""},
        {"03 02 00 00 0f 18 03 a9 83 81", szINVALID},
        {"03 02 00 00 07", ""},
        {"03 02 00 00 0f 01 01 c2 18 03 a9 83 81", "Management Service Request"},
    };
    CIsdnL3Bed bus(MakeLine(false, false, eSWITCH_NI2));
    for (const auto& [pszMessage, pszLog] : aCASES)
    {
        EXPECT_EQ(bus.Receive(0, pszMessage), pszLog) << pszMessage;
    }
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_MANAGEMENT_SERVICE_CONFIRM, "03 00 0f 01 01 c2"),
              "0: 03 02 80 00 07 01 01 c2");
    // Under this protocol discriminator the two message types change places: 07 asks and 0f
    // answers, while under 03 it is 0f that asks and 07 that answers.
    EXPECT_EQ(bus.Receive(0, "43 02 00 00 07 01 01 c2 18 03 a9 83 81"), "Management Service Request");
    EXPECT_EQ(bus.Request(eISDN_INBOUND, eISDN_MANAGEMENT_SERVICE_CONFIRM, "43 00 0f 01 01 c2"),
              "0: 43 02 80 00 0f 01 01 c2");

    EXPECT_EQ(CIsdnL3Bed().Receive(64, "08 01 00 46 18 03 a9 83 85 79 01 80"), "64: 08 01 80 7d 08 02 82 e4 14 01 00");
}

} // namespace JxTech
