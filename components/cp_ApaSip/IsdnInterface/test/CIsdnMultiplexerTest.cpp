/*
 * Drives a whole ISDN line from both ends and compares what comes out. Messages of the stack go in
 * through Up or SendCCbMessage, the IP side acts through m_rPhone and Tell, and the requests sent
 * to the stack come back as text, while m_bed.Heard gives what the IP side was told. The
 * configuration has to be set before Start or Connect. Tests overwrite m_call to speak for another
 * call, and read m_reserved, m_eTone and m_last for the state left behind. Two plain tests at the
 * end write facilities and read them back without a line.
 */
#include "IsdnInterface/testing/CIsdnBed.h"

#include "IsdnBase/IsdnTrace.h"
#include "IsdnInterface/IsdnFacilities.h"
#include "IsdnRose/CallingName.h"
#include "Kernel/CTimer.h"

#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

// Besides its own expectations every test must leave no call in the table and no channel reserved,
// and must trip no assertion on the way. Some tests therefore end with an event and no
// expectation.
class CIsdnMultiplexerTest : public testing::Test, protected CIsdnBed
{
protected:
    void TearDown() override
    {
        // The line stops before the handler is put back, so an assertion during the shutdown still
        // fails the test. The table and the channels are looked at last, when nothing can change
        // them.
        Stop();
        JxAssertSetTraceHandler(&m_stFormerHandler);
        EXPECT_TRUE(m_bed.LockTable()->IsEmpty());
        EXPECT_TRUE(m_reserved.empty());
    }

private:
    // Must stay declared before m_stFormerHandler: members are initialised in this order, and the
    // initialiser of the next one already installs this handler.
    const SAssertTraceHandler m_stFail{
        [](void*, const char* pszExpression, int, const char*, const char* pszFile, unsigned uLine) {
            ADD_FAILURE_AT(pszFile, uLine) << "Assertion: " << pszExpression;
        },
        nullptr};
    const SAssertTraceHandler m_stFormerHandler = JxAssertSetTraceHandler(&m_stFail);
};

TEST_F(CIsdnMultiplexerTest, SendsThePlainSetupOfATerminal)
{
    Start();
    EXPECT_EQ(Dial(), "Setup Request");
    uint8_t auFrame[64];
    CSpanWriter writer(auFrame);
    size_t uSize = 0;
    // Each element writes itself behind the one before, and uSize adds up the octets, so the dump
    // covers just what was written and not the rest of the buffer.
    for (const auto& rpIe : m_last.m_ies)
    {
        uSize += rpIe->Transmit(writer, m_config);
    }
    EXPECT_EQ(DumpOctets({auFrame, uSize}),
              "04 03 90 90 a3 18 01 81 1e 02 80 81 6c 05 00 80 31 30 31 70 05 80 31 30 30 31 a1 ");
}

TEST_F(CIsdnMultiplexerTest, MovesToTheChannelThatTheNetworkNames)
{
    Start();
    Dial();
    // Channel counts from 0 as the stack does, m_reserved from 1 as the line does. Channel(1) is
    // therefore the reserved channel 2.
    EXPECT_EQ(Up(eISDN_PROCEEDING_INDICATION, Channel(1)), "");
    EXPECT_EQ(m_reserved, std::set{2u});

    // The next call is offered on the lowest again.
    Up(eISDN_RELEASE_INDICATION);
    Dial();
    EXPECT_EQ(m_reserved, std::set{1u});
}

TEST_F(CIsdnMultiplexerTest, GoesToTheChannelOfTheTerminalThatAnswers)
{
    // Several terminals may respond to one call here. The alerting moves it to channel 2, and the
    // terminal that then answers on Channel(0) takes it back to 1.
    m_config.m_eEndpointType = C::eNETWORK_SIDE;
    m_config.m_eConnectionType = C::ePOINT_TO_MULTIPOINT;
    Start();
    Dial();
    Up(eISDN_ALERTING_INDICATION, Channel(1));
    EXPECT_EQ(m_reserved, std::set{2u});
    EXPECT_EQ(Up(eISDN_SETUP_CONFIRM, Channel(0)), "Setup Complete Request");
    EXPECT_EQ(m_reserved, std::set{1u});
}

TEST_F(CIsdnMultiplexerTest, AGracefulLockLetsACallMoveToTheChannelOfItsAnswer)
{
    Start();
    Dial();
    // The last argument tells a graceful lock (false) from a forced one (true). A graceful lock
    // refuses new calls, but one under way must still be able to swap channels.
    m_pMux->SetIsdnIfLockStateA(1, true, false);
    EXPECT_EQ(Up(eISDN_ALERTING_INDICATION, Channel(1)), "");
    EXPECT_EQ(m_reserved, std::set{2u});
}

TEST_F(CIsdnMultiplexerTest, AGracefulLockLetsAHeldCallComeBack)
{
    Connect();
    Tell(std::make_unique<CCallMessageInfoHoldResult>(true));
    m_pMux->SetIsdnIfLockStateA(1, true, false);
    // A held call has given its channel back, so it needs a new one although the line is locked.
    EXPECT_EQ(Up(eISDN_RETRIEVE_INDICATION, Channel(1)), "");
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoResumeResult>(true)), "Retrieve Confirm");
    // From here on the messages belong to another call, a new one, which the lock does refuse,
    // with cause 47.
    m_call = {0, 5, eISDN_INBOUND};
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "Reject Request 47");
}

TEST_F(CIsdnMultiplexerTest, LeavesTheChannelToTheNetworksCallWhenBothHaveChosenIt)
{
    Start();
    Dial();
    m_call = {0, 5, eISDN_INBOUND};
    // Our call sits on the same channel, but no response has confirmed it yet. So it can still
    // move to channel 2, and both calls end up with one.
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Channel(0)), "More Info Request");
    EXPECT_EQ(m_reserved, (std::set{1u, 2u}));
}

TEST_F(CIsdnMultiplexerTest, GivesItsLastChannelToTheNetworksCall)
{
    m_config.m_vecLineChannels = {0};
    Start();
    Dial();
    m_call = {0, 5, eISDN_INBOUND};
    // With a single channel there is nowhere to move to. Our own call is cleared first, with cause
    // 34 for no channel, and only then can the other one be accepted on it.
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Channel(0)),
              "Disconnect Request 34, More Info Request");
    EXPECT_EQ(m_reserved, std::set{1u});
}

TEST_F(CIsdnMultiplexerTest, ClearsAnAnswerThatNamesNoChannel)
{
    Start();
    Dial();
    // This line is a user side, which needs the first response to name the channel; AgreeOnChannel
    // refuses the answer with cause 6.
    EXPECT_EQ(Up(eISDN_SETUP_CONFIRM), "Disconnect Request 6");
}

TEST_F(CIsdnMultiplexerTest, AnswersADisconnectThatCrossesItsOwn)
{
    Connect();
    m_rPhone.HangUp();
    EXPECT_EQ(Sent(), "Disconnect Request 16");
    // Both sides have sent a disconnect, so neither will get a release in answer to its own. The
    // unit must release instead of waiting.
    EXPECT_EQ(Up(eISDN_DISCONNECT_INDICATION), "Release Request 16");
    Up(eISDN_RELEASE_CONFIRM);
    EXPECT_TRUE(m_reserved.empty());
}

// On a user side the IP side stays on the line to hear an announcement, for as long as the network lets it.
TEST_F(CIsdnMultiplexerTest, KeepsADisconnectedCallOnlyForWhatTheDisconnectAnnounces)
{
    const CIsdnIeProgressIndicator announcement(eLOCATION_PUBLIC_LOCAL, ePROGRESS_IN_BAND);
    m_config.m_bSignalIe = true;
    Start();
    for (const bool bAnnounced : {false, true})
    {
        Dial();
        Up(eISDN_ALERTING_INDICATION, Channel(0), announcement, CIsdnIeSignal(eISDN_SIGNAL_RING_BACK_TONE));
        // Empties what the IP side has heard so far, so that the next look shows the effect of the
        // disconnect alone.
        m_bed.Heard();
        m_pMux->SendCCbMessage({m_call, eISDN_DISCONNECT_INDICATION, bAnnounced ? CIsdnIes(announcement) : CIsdnIes()});
        // An empty job on the line's thread: when it returns, the message queued before it has
        // been handled.
        m_thread.OnThread([] {});
        EXPECT_EQ(m_bed.Heard(), bAnnounced ? "A disconnect with sound" : "A disconnect");
        Up(eISDN_RELEASE_INDICATION);
    }
}

TEST_F(CIsdnMultiplexerTest, PassesNoCauseOnThatMeansSomethingElseToTheCallManager)
{
    Start();
    Dial();
    // The first message has a cause element without a useful value, which CheckIeCause turns into
    // 31. The second has no such element at all and counts as normal clearing, 16.
    m_pMux->SendCCbMessage({m_call, eISDN_RELEASE_CONFIRM, CIsdnIes(CIsdnIeCause())});
    m_thread.OnThread([] {});
    EXPECT_EQ(m_bed.Heard(), "A release 31");

    Dial();
    m_pMux->SendCCbMessage({m_call, eISDN_RELEASE_CONFIRM});
    m_thread.OnThread([] {});
    EXPECT_EQ(m_bed.Heard(), "A release 16");
}

TEST_F(CIsdnMultiplexerTest, ASilentExchangeIsOutOfOrderWhereASilentCalledPartyIsNot)
{
    Start();
    for (const bool bProceeds : {false, true})
    {
        Dial();
        if (bProceeds)
        {
            Up(eISDN_PROCEEDING_INDICATION, Channel(0));
        }
        // The same cause 18 both times. Without a response before it, it is reported as 38, so
        // that a hunt can go on to the next line; once a proceeding has named the channel, it
        // stays 18.
        m_pMux->SendCCbMessage(
            {m_call, eISDN_RELEASE_INDICATION, CIsdnIes(CIsdnIeCause(eLOCATION_USER, eISDN_CAUSE_NO_USER_RESPONDING))});
        m_thread.OnThread([] {});
        EXPECT_EQ(m_bed.Heard(), bProceeds ? "A release 18" : "A release 38");
    }
}

TEST_F(CIsdnMultiplexerTest, AnExchangeThatOnlyHasTheCallIsStillTrying)
{
    const CIsdnIeProgressIndicator sound(eLOCATION_PUBLIC_LOCAL, ePROGRESS_IN_BAND);
    const std::tuple<EIsdnPrimitive, CIsdnIes, const char*> aCASES[] = {
        {eISDN_PROCEEDING_INDICATION, {}, "A trying"},
        {eISDN_MORE_INFO_INDICATION, {}, "A trying"},
        {eISDN_PROCEEDING_INDICATION, CIsdnIes(sound), "A progress"},
        {eISDN_PROGRESS_INDICATION, {}, "A progress"},
    };
    Start();
    for (const auto& [ePrimitive, rIes, pszHeard] : aCASES)
    {
        Dial();
        CIsdnIes ies = rIes;
        // The first response has to name a channel, or the call would be cleared with cause 6
        // before the IP side heard of it.
        ies.Add(Channel(0));
        m_pMux->SendCCbMessage({m_call, ePrimitive, std::move(ies)});
        m_thread.OnThread([] {});
        EXPECT_EQ(m_bed.Heard(), pszHeard);
        Up(eISDN_RELEASE_INDICATION);
        m_bed.Heard();
    }
}

TEST_F(CIsdnMultiplexerTest, AHeldCallGivesItsChannelBack)
{
    Connect();
    Up(eISDN_HOLD_INDICATION);
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoHoldResult>(true)), "Hold Confirm");
    EXPECT_TRUE(m_reserved.empty());

    // The call comes back on another channel than it had before the hold, so 2 is reserved now
    // instead of 1.
    Up(eISDN_RETRIEVE_INDICATION, Channel(1));
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoResumeResult>(true)), "Retrieve Confirm");
    EXPECT_EQ(m_reserved, std::set{2u});

    Tell(std::make_unique<CCallMessageInfoHoldResult>(true));
    m_rPhone.HangUp();
    EXPECT_EQ(Sent(), "Disconnect Request 16");
    // T305 runs out while a held call, without a channel, waits for the answer to its disconnect.
    // Nothing is compared here: the checks in TearDown and the assertion handler are the test.
    m_pMux->SendCCbMessage({.m_call = m_call, .m_ePrimitive = eISDN_TIMEOUT_INDICATION, .m_eTimer = eISDN_T305});
}

TEST_F(CIsdnMultiplexerTest, ATransferAnswersTheHoldThatTheFormerSideHasLeftOpen)
{
    Connect();
    EXPECT_EQ(Up(eISDN_HOLD_INDICATION), "");
    Tell(std::make_unique<CCallMessageInfoTransfereeTransferRequest>(CCallProperties()));
    m_rPhone.Answer();
    // The side that was asked to hold is gone after the transfer and will never reply. The answer
    // of the new side must therefore close the open request, with a reject.
    EXPECT_EQ(Sent(), "Hold Reject 101");
}

TEST_F(CIsdnMultiplexerTest, TellsTheTransferorThatTheTargetIsNotCalled)
{
    Connect();
    Tell(std::make_unique<CCallMessageInfoTransfereeTransferRequest>(CCallProperties()));
    m_bed.Heard();
    m_rPhone.HangUp(uCAUSE_RESOURCE_UNAVAILABLE);
    EXPECT_EQ(m_bed.HeardUntil("message"), "A message of another call");
}

TEST_F(CIsdnMultiplexerTest, AHeldCallEndsWithoutSoundSinceItHasNoChannel)
{
    Connect();
    Tell(std::make_unique<CCallMessageInfoHoldResult>(true));
    m_bed.Heard();
    // The same announcement on a call that still has its channel gives a disconnect with sound.
    m_pMux->SendCCbMessage({m_call, eISDN_DISCONNECT_INDICATION,
                            CIsdnIes(CIsdnIeProgressIndicator(eLOCATION_PUBLIC_LOCAL, ePROGRESS_IN_BAND))});
    m_thread.OnThread([] {});
    EXPECT_EQ(m_bed.Heard(), "A disconnect");
    Up(eISDN_RELEASE_INDICATION);
}

TEST_F(CIsdnMultiplexerTest, AnExchangeClearsAHeldCallWithoutATone)
{
    m_config.m_eEndpointType = C::eNETWORK_SIDE;
    Connect();
    Tell(std::make_unique<CCallMessageInfoHoldResult>(true));
    m_rPhone.HangUp();
    EXPECT_EQ(Sent(), "Disconnect Request 16");
    // A progress element would promise the other end a tone, which cannot be sent without a
    // channel.
    EXPECT_EQ(m_last.m_ies.GetIe(eISDN_IE_PROGRESS_INDICATOR), nullptr);
}

TEST_F(CIsdnMultiplexerTest, RefusesToHoldACallBeforeItRings)
{
    Start();
    Dial();
    EXPECT_EQ(Up(eISDN_HOLD_INDICATION), "Hold Reject 101");
}

TEST_F(CIsdnMultiplexerTest, RefusesSetupsThatLeadNowhere)
{
    Start();
    // Three reasons to refuse: 96 for no bearer capability, 44 for a channel that the line does
    // not have, and 28 for a number declared complete without any digits.
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION), "Reject Request 96");
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Channel(7)), "Reject Request 44");
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), CIsdnIeSendingComplete()), "Reject Request 28");
    EXPECT_TRUE(m_reserved.empty());

    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "More Info Request");
    // The incomplete number gets the same cause 28, but this call has been acknowledged already,
    // so it takes a disconnect and not a reject.
    EXPECT_EQ(Up(eISDN_INFO_INDICATION, Called("10"), CIsdnIeSendingComplete()), "Disconnect Request 28");
}

TEST_F(CIsdnMultiplexerTest, TheExchangeGetsNoCallThatAPeerHadTheUnitMake)
{
    Start();
    EXPECT_EQ(Dial(true), "");
}

TEST_F(CIsdnMultiplexerTest, APbxGetsTheCallsThatPeersHaveTheUnitMake)
{
    m_config.m_eEndpointType = C::eNETWORK_SIDE;
    Start();
    EXPECT_EQ(Dial(true), "Setup Request");
}

TEST_F(CIsdnMultiplexerTest, SpendsNothingOnACallerWhoHasGivenUpAlready)
{
    Start();
    const auto call = [this](const CIsdnCCbCall& rHandle) {
        m_pMux->SendCCbMessage({rHandle, eISDN_SETUP_INDICATION, CIsdnIes(CIsdnIeBearerCapability())});
    };
    // All three messages are queued from a job on the line's own thread, so none can be handled
    // before the last is in. Sent one by one from outside, the first set-up might be answered
    // before its release arrives.
    m_thread.OnThread([&] {
        call({0, 4, eISDN_INBOUND});
        call(m_call);
        m_pMux->SendCCbMessage({{0, 4, eISDN_INBOUND}, eISDN_RELEASE_INDICATION});
    });
    EXPECT_EQ(Sent(), "More Info Request");
    EXPECT_EQ(m_last.m_call, m_call);
}

TEST_F(CIsdnMultiplexerTest, ALineWithoutAFreeChannelIsBusyForTheExchange)
{
    // The connected call and the dialled one take both channels. The third is refused with 17,
    // user busy, and not with 34, because an exchange forwards a call only when it is told busy.
    Connect();
    Dial();
    m_call = {0, 5, eISDN_INBOUND};
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "Reject Request 17");
}

TEST_F(CIsdnMultiplexerTest, AnswersACallerWhoHangsUpWhileDialling)
{
    Start();
    Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability());
    EXPECT_EQ(Up(eISDN_DISCONNECT_INDICATION), "Release Request 16");
}

TEST_F(CIsdnMultiplexerTest, ItsOwnRestartLetsAnExchangeCallThatHasWokenTheLine)
{
    m_config.m_bRestartOnStartup = true;
    // A minute of T3 cannot run out during the test, so the line is not given up while its links
    // go down further below.
    m_config.m_uT3Ms = 60'000;
    Start();
    Up(eISDN_PHYSICAL_LINK_UP);
    EXPECT_EQ(Up(eISDN_DATA_LINK_UP), "");
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "More Info Request");
    EXPECT_EQ(Up(eISDN_RELEASE_INDICATION), "");

    std::string strSent;
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + 30'000;
    // The restart does not follow the link at once but comes by itself later, so the test polls
    // for it, for 30 seconds at most.
    while (strSent.empty() && CTimer::GetSystemUpTimeMs() < uEndMs)
    {
        strSent = Sent();
    }
    EXPECT_EQ(strSent, "Management Restart Request");

    // An exchange that ignores it is called, and calls, all the same.
    const auto restart = [this] {
        // A restart belongs to the line and not to a call, so it is sent with an empty handle. The
        // handle of the call is put back for the steps that follow.
        const CIsdnCCbCall handle = std::exchange(m_call, {});
        Up(eISDN_MANAGEMENT_RESTART_REQUEST, CIsdnIeRestartIndicator(eRESTART_SINGLE_INTERFACE));
        m_call = handle;
    };
    restart();
    for (const EIsdnPrimitive eRest :
         {eISDN_DATA_LINK_DOWN, eISDN_PHYSICAL_LINK_DOWN, eISDN_PHYSICAL_LINK_UP, eISDN_DATA_LINK_UP})
    {
        Up(eRest);
    }
    // The links come up and the channel turns idle some time after the messages. Looking for a
    // restart before that would prove nothing.
    while (m_thread.OnThread([this] { return m_states[1]; }) != eB_IDLE && CTimer::GetSystemUpTimeMs() < uEndMs)
    {
    }
    EXPECT_EQ(Sent(), ""); // A line that has only rested is not restarted: it would refuse calls meanwhile.
    restart();
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "More Info Request");
}

TEST_F(CIsdnMultiplexerTest, ALineThatRestsGoesOnServing)
{
    // T3 is the time that a line has to come back. It cannot expire here, so a link that goes down
    // must not by itself take the line out of service.
    m_config.m_uT3Ms = 60'000;
    Start();
    Up(eISDN_PHYSICAL_LINK_UP);
    Up(eISDN_PHYSICAL_LINK_DOWN);
    EXPECT_TRUE(m_thread.OnThread([this] { return m_bLineReady; }));
}

TEST_F(CIsdnMultiplexerTest, ALineThatDoesNotComeBackIsDeadAndLosesTheCallThatWaitsForIt)
{
    // Here T3 expires almost at once: the line is lost, and with it the call that has been waiting
    // for the link, cleared with cause 38.
    m_config.m_uT3Ms = 1;
    Start();
    Up(eISDN_PHYSICAL_LINK_UP);
    Dial();
    m_pMux->SendCCbMessage({m_call, eISDN_PHYSICAL_LINK_DOWN});

    std::string strSent;
    const uint64_t uEndMs = CTimer::GetSystemUpTimeMs() + 30'000;
    while (strSent.empty() && CTimer::GetSystemUpTimeMs() < uEndMs)
    {
        strSent = Sent();
    }
    EXPECT_EQ(strSent, "Disconnect Request 38");
    EXPECT_FALSE(m_thread.OnThread([this] { return m_bLineReady; }));
    EXPECT_TRUE(m_reserved.empty());
}

TEST_F(CIsdnMultiplexerTest, ThePeersRestartBlocksAChannelNoLongerThanItsTimer)
{
    Connect();
    // Q.931 uses call reference 0 for what concerns the whole line, so the restart below is not a
    // message of the connected call.
    m_call = {0, 0, eISDN_INBOUND};
    EXPECT_EQ(Up(eISDN_MANAGEMENT_RESTART_REQUEST, CIsdnIeRestartIndicator(), Channel(0)),
              "Q.931 Restart Request 127, Global Restart Confirm");
    EXPECT_EQ(m_states[1], 5);
    // The test reports the end of T317 itself instead of waiting for it. Sent then gives the
    // thread time to handle it before the state is read again.
    m_pMux->SendCCbMessage({.m_call = m_call, .m_ePrimitive = eISDN_TIMEOUT_INDICATION, .m_eTimer = eISDN_T317});
    Sent();
    EXPECT_EQ(m_states[1], 1);
}

TEST_F(CIsdnMultiplexerTest, OnlyAnAcceptedStatusSparesTheCall)
{
    m_config.m_vecAcceptedStatusCauses = {30};
    Connect();
    const auto status = [this](EIsdnIeCauseValue eCause) {
        m_pMux->SendCCbMessage({m_call, eISDN_STATUS_INDICATION, CIsdnIes(CIsdnIeCause(eLOCATION_USER, eCause)), 0});
        return Sent();
    };
    EXPECT_EQ(status(eISDN_CAUSE_STATUS_ENQUIRY_RESPONSE), "");
    EXPECT_EQ(status(eISDN_CAUSE_UNKNOWN_IE), "Disconnect Request 99");
}

TEST_F(CIsdnMultiplexerTest, PlaysDigitsInPortionsThatTheLineEngineTakes)
{
    Connect();
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoDtmf>("12")), "12");
    // The first two digits are still being played, so nothing is sent yet. When the line engine
    // reports their end, the next portion has 29 of the 40 digits, and the other 11 wait for their
    // turn.
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoDtmf>(CString(std::string(40, '3')))), "");
    m_pMux->DialDtmfStringTerminated(1);
    EXPECT_EQ(Sent(), std::string(29, '3'));
}

TEST_F(CIsdnMultiplexerTest, TellsOnceThatTheOtherSideHolds)
{
    m_config.m_bOutgoingNotify = true;
    Connect();
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoHold>()), "Notify Request");
    // Notified once for each change: a second hold in a row says nothing new, but the resume does.
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoHold>()), "");
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoResume>()), "Notify Request");
}

TEST_F(CIsdnMultiplexerTest, GivesNoCallAChannelThatIsOutOfService)
{
    Connect();
    CIsdnIeChangeStatus status;
    status.m_eNewStatus = eCHANNEL_STATUS_OUT_OF_SERVICE;
    EXPECT_EQ(Up(eISDN_MANAGEMENT_SERVICE_REQUEST, status, Channel(0)),
              "Q.931 Restart Request 127, Management Service Confirm");
    Dial();
    // Channel 1 is free again and would be the lowest, so getting 2 shows that it was passed over
    // for being out of service.
    EXPECT_EQ(m_reserved, std::set{2u});
}

TEST_F(CIsdnMultiplexerTest, ReleasesWhenTheOtherLineHasBeenDisconnectedToo)
{
    Connect();
    EXPECT_EQ(Up(eISDN_DISCONNECT_INDICATION), "");
    // The exchange has sent its disconnect already, so the line goes straight to the release and
    // sends no disconnect of its own.
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoDisconnect>(false, 16, false, nullptr)), "Release Request 16");
}

TEST_F(CIsdnMultiplexerTest, ARestartOfTheWholeLineEndsHeldCallsAndTakesNoNewOnes)
{
    Connect();
    // A held call has no channel, so a restart that only went through the channels would miss it.
    // The table has to be empty all the same.
    Tell(std::make_unique<CCallMessageInfoHoldResult>(true));
    m_call = {0, 0, eISDN_INBOUND};
    EXPECT_EQ(Up(eISDN_MANAGEMENT_RESTART_REQUEST, CIsdnIeRestartIndicator(eRESTART_SINGLE_INTERFACE)),
              "Q.931 Restart Request 127, Global Restart Confirm");
    EXPECT_TRUE(m_bed.LockTable()->IsEmpty());

    // No longer the global reference 0 but that of a new call. While the restart is under way, it
    // gets no acknowledgement.
    m_call.m_nCallRef = 5;
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "Q.931 Restart Request");
}

TEST_F(CIsdnMultiplexerTest, PlaysTheDialToneUntilTheFirstDigit)
{
    Start();
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "More Info Request");
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_DIAL);
    // The number 1001 comes in two halves. The first ends the dial tone and gets no message in
    // answer, the second completes the number and so brings the proceeding.
    EXPECT_EQ(Up(eISDN_INFO_INDICATION, Called("10")), "");
    EXPECT_EQ(m_eTone, std::nullopt);
    EXPECT_EQ(Up(eISDN_INFO_INDICATION, Called("01")), "Proceeding Request");
}

TEST_F(CIsdnMultiplexerTest, TheRingbackThatASignalHasStartedEndsWithTheAnswer)
{
    m_config.m_bSignalIe = true;
    Start();
    Dial();
    Up(eISDN_ALERTING_INDICATION, Channel(0), CIsdnIeSignal(eISDN_SIGNAL_RING_BACK_TONE));
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_RINGBACK);
    // Needs no channel any more, since the alerting has named it.
    Up(eISDN_SETUP_CONFIRM);
    EXPECT_EQ(m_eTone, std::nullopt);
}

TEST_F(CIsdnMultiplexerTest, TheRingbackGivesWayToTheNetworksAnnouncement)
{
    Start();
    Dial();
    Up(eISDN_ALERTING_INDICATION, Channel(0));
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_RINGBACK);
    // On a user side in-band information means that the network supplies the tones.
    // CheckIeProgressInd clears m_bInbandTones, and the alerting state stops its ringback on that.
    Up(eISDN_PROGRESS_INDICATION, CIsdnIeProgressIndicator(eLOCATION_PUBLIC_LOCAL, ePROGRESS_IN_BAND));
    EXPECT_EQ(m_eTone, std::nullopt);
}

TEST_F(CIsdnMultiplexerTest, DisconnectsTheLineWhenItEndsInTheMiddleOfACall)
{
    Connect();
    m_pMux->TerminateS();
    EXPECT_EQ(Sent(), "Disconnect Request 16");
}

TEST_F(CIsdnMultiplexerTest, AForcedLockEndsACallThatWaitsForItsFacility)
{
    m_config.m_bFacilityServices = true;
    m_config.m_uFacilityWaitingDelayMs = 60'000;
    Start();
    // With facility services on, the call waits up to a minute for its facility and gets no
    // message until then. Since the set-up is still unanswered, the lock ends it with a reject and
    // not with a disconnect.
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Called("1001"), CIsdnIeSendingComplete()), "");
    m_pMux->SetIsdnIfLockStateA(1, true, true);
    EXPECT_EQ(Sent(), "Reject Request 47");
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "Reject Request 47");
}

TEST_F(CIsdnMultiplexerTest, EndsAQsigCallWhoseReleaseCrossesTheConnectAcknowledge)
{
    m_config.m_eSwitchType = eSWITCH_QSIG;
    Start();
    Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Called("1001"), CIsdnIeSendingComplete());
    m_rPhone.Answer();
    EXPECT_EQ(Sent(), "Setup Response");
    m_rPhone.HangUp();
    // The response has been sent, but its acknowledgement is still on the way. The hang-up is only
    // announced for now, with its cause, and the disconnect follows once the set-up is complete.
    EXPECT_EQ(Sent(), "Progress Request 16");
    EXPECT_EQ(Up(eISDN_SETUP_COMPLETE_INDICATION), "Disconnect Request 16");
}

TEST_F(CIsdnMultiplexerTest, SaysThatACallProceedsBeforeAnyOtherNewsButNotToACallerWhoFindsItBusy)
{
    m_config.m_uCallProceedingDelayMs = 60'000;
    Start();
    const auto call = [this] {
        return Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Called("1001"), CIsdnIeSendingComplete());
    };
    EXPECT_EQ(call(), "");
    m_rPhone.Ring();
    // The ringing pulls the proceeding forward that would have waited a minute, and in this order.
    // A busy call below gets none.
    EXPECT_EQ(Sent(), "Proceeding Request, Alerting Request");
    Up(eISDN_RELEASE_INDICATION);

    // The caller is told the same of a line behind this one that has no free channel.
    for (const unsigned uCause : {uCAUSE_USER_BUSY, uCAUSE_NO_CIRCUIT})
    {
        EXPECT_EQ(call(), "");
        m_rPhone.HangUp(uCause);
        EXPECT_EQ(Sent(), "Disconnect Request 17");
        Up(eISDN_RELEASE_INDICATION);
    }
}

TEST_F(CIsdnMultiplexerTest, SaysOnceThatACallProceedsWhileItWaitsForTheName)
{
    m_config.m_eSwitchType = eSWITCH_NI2;
    m_config.m_bFacilityServices = true;
    m_config.m_uFacilityWaitingDelayMs = 60'000;
    Start();
    CIsdnIeFacility announcement;
    announcement.m_eTag = eFACILITY_INFO_FOLLOWING_IND;
    announcement.m_invoke.SetOperation<CIsdnNi2InfoFollowing>().m_nArgument = 0;
    EXPECT_EQ(
        Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Called("1001"), CIsdnIeSendingComplete(), announcement),
        "Proceeding Request");
    // The wait has sent the proceeding already. When the call is then offered, CCallSetupState
    // finds it marked as sent and stays quiet.
    EXPECT_EQ(Up(eISDN_FACILITY_INDICATION), "");
    m_rPhone.Ring();
    EXPECT_EQ(Sent(), "Alerting Request");
}

TEST_F(CIsdnMultiplexerTest, NamesTheCapabilityThatItHasChosenOnce)
{
    CIsdnIeBearerCapability aLaw;
    CIsdnIeBearerCapability uLaw;
    aLaw.m_eLayer1 = eLAYER1_G711_ALAW;
    uLaw.m_eLayer1 = eLAYER1_G711_ULAW;
    Start();
    // Two laws on offer, so the answer must say which is meant. The unit's own order decides for
    // A-law, although u-law comes last in the message.
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, aLaw, uLaw, Called("1001"), CIsdnIeSendingComplete()), "Proceeding Request");
    const auto* const pChosen = m_last.m_ies.GetIe<CIsdnIeBearerCapability>();
    ASSERT_NE(pChosen, nullptr);
    EXPECT_EQ(pChosen->m_eLayer1, eLAYER1_G711_ALAW);
    m_rPhone.Ring();
    EXPECT_EQ(Sent(), "Alerting Request");
    // The choice was named in the first answer and must not be repeated in later ones.
    EXPECT_EQ(m_last.m_ies.GetIe(eISDN_IE_BEARER_CAPABILITY), nullptr);
}

TEST_F(CIsdnMultiplexerTest, GivesOutChannelsInTurn)
{
    m_config.m_vecLineChannels = {1, 2, 3};
    m_eAllocation = eROUND_ROBIN_DESCENDING;
    Start();
    // Each call is over before the next begins, so taking the highest free channel would give 3
    // every time. Only a turn that remembers the last one gives 3, 2, 1 and then 3 again.
    for (const unsigned uChannel : {3, 2, 1, 3})
    {
        Dial();
        EXPECT_EQ(m_reserved, std::set{uChannel});
        Up(eISDN_RELEASE_INDICATION);
    }
}

// Also those that no stack and no call manager would send.
TEST_F(CIsdnMultiplexerTest, LeavesNothingBehindAfterEventsInAnyOrder)
{
    static constexpr EIsdnPrimitive aePRIMITIVES[] = {
        eISDN_ABORT_INDICATION,     eISDN_ALERTING_INDICATION,       eISDN_DISCONNECT_INDICATION,
        eISDN_FACILITY_INDICATION,  eISDN_HOLD_INDICATION,           eISDN_INFO_INDICATION,
        eISDN_MORE_INFO_INDICATION, eISDN_PROCEEDING_INDICATION,     eISDN_PROGRESS_INDICATION,
        eISDN_RETRIEVE_INDICATION,  eISDN_SETUP_COMPLETE_INDICATION, eISDN_SETUP_CONFIRM,
        eISDN_STATUS_INDICATION,    eISDN_TIMEOUT_INDICATION};
    // Has its default seed, so each run goes through the same events and a failure can be
    // repeated.
    std::minstd_rand random;
    const std::function<void()> afnEvents[] = {
        [&] { Up(eISDN_SETUP_CONFIRM, Channel(random() % 2)); },
        [&] { Tell(std::make_unique<CCallMessageInfoHoldResult>(random() % 4 != 0)); },
        [&] { Tell(std::make_unique<CCallMessageInfoResumeResult>(random() % 4 != 0)); },
        [&] { Tell(std::make_unique<CCallMessageInfoHold>()); },
        [&] { Tell(std::make_unique<CCallMessageInfoDtmf>("1,2")); },
        [&] { Tell(std::make_unique<CCallMessageInfoDisconnect>(false, 17, false, nullptr)); },
        [&] { Tell(std::make_unique<CCallMessageInfoTransfereeTransferRequest>(CCallProperties())); },
        [&] { m_pMux->SetIsdnIfLockStateA(1, true, random() % 2); }};

    m_config.m_eEndpointType = C::eNETWORK_SIDE;
    Start();
    for (int nCall = 0; nCall < 200; ++nCall)
    {
        Dial();
        for (int nEvent = 0; nEvent < 4; ++nEvent)
        {
            afnEvents[random() % std::size(afnEvents)]();
            // Channel(2) does not exist on this line of two channels, so names that must be
            // refused are in the mix as well.
            m_pMux->SendCCbMessage({m_call, aePRIMITIVES[random() % std::size(aePRIMITIVES)],
                                    CIsdnIes(Channel(random() % 3)), 0, EIsdnL3TimerId(random() % eISDN_T316)});
        }
        // Must end the call from whatever state the events have left it in. The number of the call
        // in the message below tells which round it was.
        Up(eISDN_RELEASE_INDICATION);
        ASSERT_TRUE(m_reserved.empty()) << nCall;
        ASSERT_TRUE(m_bed.LockTable()->IsEmpty()) << nCall;
        // One of the events locks the line. Without this the later rounds would not get a call to
        // work on.
        m_pMux->SetIsdnIfLockStateA(1, false, false);
    }
}

TEST(IsdnFacilities, ARerouteingKeepsItsAddressesAndOctets)
{
    CCallProperties request;
    request.SetPropertyInt(uCP_REROUTE_REASON, 2);
    request.SetPropertyInt(uCP_REROUTE_COUNTER, 1);
    // The length is given because there is a zero octet in the middle. The size of 3 read back
    // below shows that the octets are not cut off there.
    request.SetPropertyStr(uCP_REROUTE_IE, CString(std::string_view("\4\0\x90", 3)));
    request.SetPropertyStr(uCP_REROUTE_CALLED_E164, "777");
    request.SetPropertyStr(uCP_REROUTE_LAST_E164, "1001");
    request.SetPropertyInt(uCP_REROUTE_LAST_PNT, 5);
    request.SetPropertyInt(uCP_REROUTE_LAST_PRIVATE_TON, 4);
    CIsdnIes ies;
    IsdnFacilities::AddCallRerouteing(ies, request);

    CCallProperties read;
    ASSERT_TRUE(IsdnFacilities::CheckFacCallRerouteing(ies.GetIe<CIsdnIeFacility>()->m_invoke, read));
    EXPECT_EQ(read.GetStr(uCP_REROUTE_IE).GetSize(), 3u);

    CCallProperties calling;
    CCallProperties called;
    called.SetPropertyStr(uCP_E164, "1000");
    // The number called until now, 1000, becomes the original diverting one and 777 takes its
    // place, while 1001 stays the last that has diverted.
    IsdnFacilities::HandleRerouteingCallProperties(read, calling, called);
    EXPECT_EQ(called.GetStr(uCP_E164), "777");
    EXPECT_EQ(calling.GetStr(uCP_LAST_DIV_E164), "1001");
    EXPECT_EQ(calling.GetInt(uCP_LAST_DIV_PRIVATE_TON), 4);
    EXPECT_EQ(calling.GetStr(uCP_ORIG_DIV_E164), "1000");
}

TEST(IsdnFacilities, LeavesOutANumberThatDoesNotFit)
{
    // One number that is too long and two with characters that are not digits. Just the bad number
    // is dropped: the operation is still sent, and the other number in it arrives.
    for (const std::string& rstrNumber : {std::string(200, '1'), std::string("+15551234"), std::string("12b")})
    {
        CCallProperties diversion;
        diversion.SetPropertyInt(uCP_DIV_COUNTER, 2);
        diversion.SetPropertyInt(uCP_LAST_DIV_REASON, 1);
        diversion.SetPropertyStr(uCP_LAST_DIV_E164, CString(rstrNumber));
        diversion.SetPropertyStr(uCP_ORIG_DIV_E164, "555");
        CIsdnIes ies;
        IsdnFacilities::AddDivertingLegInfo2(ies, diversion);

        CCallProperties read;
        ASSERT_TRUE(IsdnFacilities::CheckFacDivertLegInfo2(ies.GetIe<CIsdnIeFacility>()->m_invoke, read));
        EXPECT_EQ(read.GetStr(uCP_LAST_DIV_E164), "") << rstrNumber;
        EXPECT_EQ(read.GetStr(uCP_ORIG_DIV_E164), "555");
    }
}

} // namespace

} // namespace JxTech
