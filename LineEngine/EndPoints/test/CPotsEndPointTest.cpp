/*
 * Tests the phone's endpoint with its hook, ringing, caller identity and meter pulses, at two
 * depths. CPotsEndPointTest lets Run play the signalling driver and the DSP, which answer at once
 * what the log shows they were asked. CPotsEndPointOnAChip replaces the driver with the CAS
 * service on a played line chip, and Tick runs that service and Run in turn. Both move in steps of
 * 10 ms and return what happened in its order, so a test can state the whole sequence of rings,
 * tones and data.
 */
#include "EndPoints/test/CEndPointBench.h"
#include "LineChips/testing/CPlayedLineChip.h"

namespace JxTech
{

namespace
{

using enum CCallerIdInfo::ETransmissionType;

constexpr char szTEMPO[] = "text ring_tempo=2000-4000-0-0-0-0-0-0";
// The number "7" that MakeCaller sets is at the end: 37 is its character code and 01 its length.
constexpr char szDATA[] = "dsp data on-hook 80 020137";

class CPotsEndPointTest : public CEndPointBench
{
protected:
    static CCallerIdInfo MakeCaller(CCallerIdInfo::ETransmissionType eType,
                                    CCallerIdInfo::EModulationType eModulation = CCallerIdInfo::eMODULATION_FSK_BELL)
    {
        CCallerIdInfo callId;
        callId.SetNumber("7");
        callId.SetTransmissionType(eType);
        callId.SetModulationType(eModulation);
        return callId;
    }

    // A message for the phone's lamp. It goes out without a ring, and m_bIsVmwi makes the endpoint
    // report it as "tell lamp" rather than "tell caller id".
    static CCallerIdInfo MakeLamp()
    {
        CCallerIdInfo lamp = MakeCaller(eONHOOK_NO_RING_QUIET);
        lamp.CreateVMWIRawData(true, false);
        lamp.m_bIsVmwi = true;
        return lamp;
    }

    // Plays a driver and a DSP that do at once what they are asked, and answers all that has happened.
    Log Run(unsigned uMs)
    {
        Log all;
        // The count is unsigned, so uMs must be a multiple of 10. With 15 it would go from 5 to a
        // huge number instead of ending.
        for (; uMs > 0; uMs -= 10)
        {
            for (const std::string& rstrLine : Take())
            {
                all.push_back(rstrLine.starts_with("line 8") ? "line 8" : rstrLine.substr(0, rstrLine.find('@')));
                if (rstrLine == "line 4" || rstrLine == "line 6 280" || rstrLine == "line 7 300")
                {
                    Report(rstrLine == "line 4" ? eFXX_SIGNALING_STOP_RING : EFxxSignalingType(rstrLine[5] - '0'));
                }
                // At most one answer for a line. What it sets off is logged and picked up in the
                // next step.
                rstrLine.ends_with("reported")     ? m_pEndPoint->ToneComplete()
                : rstrLine.starts_with("dsp data") ? m_pEndPoint->VbdGenerationEvent(9)
                : rstrLine.starts_with("dsp dial") ? m_pEndPoint->DigitGenerationDone(0)
                                                   : void();
            }
            // What this last step logs is not in the result; it stays for the next Take or Run.
            m_thread.Advance(10);
        }
        return all;
    }
};

// The same phone on a chip, with the real CAS service.
class CPotsEndPointOnAChip : public CPotsEndPointTest
{
protected:
    CPotsEndPointOnAChip()
    {
        // The played chip is a member and so already installed when the library opens its device
        // here.
        HWSDK_FXXsetup(1);
        HWSDK_FXXinit(0, {"/dev/spi0", 0, "PEF4264", 0, m_port.m_nFxxFd});
        // Without a signalling object the endpoint works through the CAS service. Port and context
        // must be complete before MakeReserved creates the endpoint.
        m_port.m_pSignaling = nullptr;
        m_port.m_uCasIndex = 0;
        // The callback is a plain function without access to the fixture, so the events go through
        // a static list.
        m_context.m_pfnCasEvent = [](const HSZEVT& rstEvent) { ms_vecEvents.push_back(rstEvent); };
        auto& rPhone = static_cast<CPotsEndPoint&>(MakeReserved(eEND_POINT_FXS));
        rPhone.ConfigureLine();
        rPhone.ConfigureGains();
        m_pService = rPhone.StartCas();
        Tick(100);
    }

    ~CPotsEndPointOnAChip() override
    {
        HWSDK_FXXterminate();
        PlayDevice("/dev/spi0", nullptr);
    }

    // With "ring" where a burst begins.
    Log Tick(unsigned uMs)
    {
        Log all;
        for (; uMs > 0; uMs -= 10)
        {
            // The mode is compared around a single run of the service, so a burst counts once,
            // where it begins.
            const bool bRang = IsRinging();
            casBlk(m_pService);
            all.insert(all.end(), IsRinging() && !bRang, "ring");
            // The list is emptied before its events are handled, so an event raised meanwhile
            // waits for the next step.
            for (const HSZEVT& rstEvent : std::exchange(ms_vecEvents, {}))
            {
                m_pEndPoint->CasEvent(rstEvent);
            }
            std::ranges::copy(Run(10), std::back_inserter(all));
        }
        return all;
    }

    bool IsRinging() const { return m_spChip->GetModeCode(0) == 5; }
    void Lift(bool bLifted) { m_spChip->SetStatus(0, bLifted ? CPlayedLineChip::uSTATUS_LIFTED : 0); }

    static inline std::vector<HSZEVT> ms_vecEvents;
    const std::shared_ptr<CPlayedLineChip> m_spChip = CPlayedLineChip::Install(m_board, "/dev/spi0");
    HSZCASSRV* m_pService = nullptr;
};

} // namespace

TEST_F(CPotsEndPointTest, TheLineIsToldItsCountryAndItsGains)
{
    CEndPoint& rPhone = Make(eEND_POINT_FXS);
    // The user's -2.5 is added to the base gain of -3, and -5.5 is rounded to -6. The other
    // direction stays at -3.
    m_provision.SetUserGain(1, -2.5, 0);
    rPhone.ConfigureLine();
    rPhone.ConfigureGains();
    EXPECT_EQ(Take(), (Log{"text impedance=600\ngain=-3 -3\nloop_current=30\nmeter_pulse=16\nring_frequency=20\n"
                           "ring_voltage=45 -15\nring_tempo=2000-4000-0-0\nflash_hook_time=300 1100\n",
                           "text gain=-6 -3\n"}));

    // Another country and the network line's side: its text has neither loop current nor ring
    // voltage.
    m_provision.SetDefaultCountry(CCountryProperty::FRANCE1);
    Make(eEND_POINT_FXO).ConfigureLine();
    EXPECT_EQ(Take(), Log{"text impedance=France\ngain=6 -1\nmeter_pulse=16\nring_frequency=50\n"
                          "ring_tempo=1500-3500-0-0\nflash_hook_time=170 900\n"});
}

TEST_F(CPotsEndPointTest, TheHookIsReportedOnceAndBrokenMessagesAreDropped)
{
    CConnectionOptions options = MakeOptions();
    options.m_bFlashTxValid = options.m_bRtpFlashTx = true;
    CEndPoint& rPhone = MakeInCall(eEND_POINT_FXS, options);
    // Two malformed driver messages, the first cut to seven bytes. Neither may leave a line in the
    // log.
    SendFromDriver({3, 0, 0, 0, 2, 0, 0});
    SendFromDriver({2, 0, 0, 0, 2, 0, 0, 0});
    rPhone.StartMeterPulse(1, 80, 80);
    // The first on hook is no news and the second off hook a repetition, so neither is told. The
    // flash goes to the managers and, as the options ask, to the DSP as an event.
    for (const EFxxSignalingType eType :
         {eFXX_SIGNALING_ON_HOOK, eFXX_SIGNALING_OFF_HOOK, eFXX_SIGNALING_OFF_HOOK, eFXX_SIGNALING_FLASH_HOOK})
    {
        Report(eType);
    }
    rPhone.PowerDenial(true);
    rPhone.PowerDenial(false);
    // Cutting the line's power does not count as hanging up, so this off hook is not told again.
    Report(eFXX_SIGNALING_OFF_HOOK);
    rPhone.StartMeterPulse(2, 80, 90);
    Report(eFXX_SIGNALING_ON_HOOK);
    EXPECT_EQ(Take({"tell", "line", "dsp event"}), (Log{"tell off hook", "dsp event 10800FA0", "tell flash",
                                                        "line 7 -1", "line 7 0", "line 11 2 80 90", "tell on hook"}));

    SendFromDriver({}); // The driver's end.
    // The endpoint has stopped waiting for the socket, since a closed one would wake it without
    // end.
    EXPECT_FALSE(m_thread.WakeSocket());
}

TEST_F(CPotsEndPointTest, EachKindOfCallerIdentityHasItsOrderWithTheRing)
{
    // The order is the rule under test. With eONHOOK_FIRST_RING the data follow the first burst;
    // the other callers' data go out first, after a pulse, a polarity reversal or an alerting tone
    // where the type has one, and the ring follows the report. The lamp ends without a ring.
    const struct
    {
        CCallerIdInfo callId;
        Log happenings;
    } astCASES[] = {
        {MakeCaller(eONHOOK_FIRST_RING), {szTEMPO, "line 4", "line 8", szDATA, "tell caller id 1"}},
        {MakeCaller(eONHOOK_LINE_REVERSAL_RING_PULSE),
         {"text polarity=reverse", "line 6 280", "line 8", szDATA, "tell caller id 1", szTEMPO, "line 4"}},
        {MakeCaller(eONHOOK_DT_AS), {"dsp tone 2130", "line 8", szDATA, "tell caller id 1", szTEMPO, "line 4"}},
        {MakeCaller(eONHOOK_NO_RING_PULSE, CCallerIdInfo::eMODULATION_DTMF_A_HASH),
         {"line 8", "dsp dial 10 7 15 at -60/-40 for 100/100", "tell caller id 1", "tell dialled", szTEMPO, "line 4"}},
        {MakeLamp(), {"line 7 300", "line 8", "dsp data on-hook 82 0B01FF", "tell lamp 1"}},
    };
    for (const auto& rstCase : astCASES)
    {
        MakeReserved(eEND_POINT_FXS).DataTransmission(rstCase.callId, RING_NORMAL);
        EXPECT_EQ(Run(4000), rstCase.happenings);
    }

    m_provision.SetDefaultCountry(CCountryProperty::UAE1); // Its first pause is too short.
    MakeReserved(eEND_POINT_FXS).DataTransmission(MakeCaller(eONHOOK_FIRST_RING), RING_NORMAL);
    // A pause of 200 ms between the bursts cannot hold the data. They go out after a separate
    // pulse, before the normal ring.
    EXPECT_EQ(Run(4000), (Log{"line 6 280", "line 8", szDATA, "tell caller id 1",
                              "text ring_tempo=400-200-400-2000-0-0-0-0", "line 4"}));
}

TEST_F(CPotsEndPointTest, NothingRingsOnceTheCallIsAnsweredOrGone)
{
    for (const bool bAnswered : {true, false})
    {
        CEndPoint& rPhone = MakeReserved(eEND_POINT_FXS);
        rPhone.DataTransmission(MakeCaller(eONHOOK_RING_PULSE), RING_NORMAL);
        // Long enough for the pulse, but the ring that should follow is still to come. Neither an
        // answer nor StopRing may let it start later.
        Run(600);
        bAnswered ? Report(eFXX_SIGNALING_OFF_HOOK) : rPhone.StopRing();
        m_thread.Advance(4000);
        EXPECT_EQ(Take({"line"}), Log{});
    }
}

TEST_F(CPotsEndPointTest, WhoAnswersHearsNoMoreOfWhatIsSaidToThePhone)
{
    MakeReserved(eEND_POINT_FXS)
        .DataTransmission(MakeCaller(eONHOOK_NO_RING_PULSE, CCallerIdInfo::eMODULATION_DTMF_A_HASH), RING_NORMAL);
    Take();
    Report(eFXX_SIGNALING_OFF_HOOK);
    // The handset is at the ear now, so dialled digits and the alerting tone must stop at once.
    EXPECT_EQ(Take({"dsp stops"}), Log{"dsp stops dialling"});

    MakeReserved(eEND_POINT_FXS).DataTransmission(MakeCaller(eONHOOK_DT_AS), RING_NORMAL);
    Take();
    Report(eFXX_SIGNALING_OFF_HOOK);
    EXPECT_EQ(Take({"dsp tone"}), Log{"dsp tone off"});
}

TEST_F(CPotsEndPointTest, ThePhoneRingsAlsoWhenItsDataCannotBeSent)
{
    CCallerIdInfo empty = MakeCaller(eONHOOK_NO_RING_PULSE);
    empty.SetRawData("800080");
    MakeReserved(eEND_POINT_FXS).DataTransmission(empty, RING_NORMAL);
    EXPECT_EQ(Run(100), (Log{"tell caller id 0", szTEMPO, "line 4"}));

    // Made but not reserved: there is no DSP channel for tone or data. The identity is reported as
    // failed and the phone rings all the same.
    Make(eEND_POINT_FXS).DataTransmission(MakeCaller(eONHOOK_DT_AS), RING_NORMAL);
    EXPECT_EQ(Run(100), (Log{"tell caller id 0", szTEMPO, "line 4"}));
}

TEST_F(CPotsEndPointTest, TheAlertingToneGoesBeforeOtherTonesAndItsLossCostsNoRing)
{
    CEndPoint& rPhone = MakeReserved(eEND_POINT_FXS);
    rPhone.DataTransmission(MakeCaller(eONHOOK_DT_AS), RING_NORMAL);
    // The second tone has to wait, since it would cut off the alerting tone. Run sees its start as
    // "dsp tone 440" once a time limit has given up waiting for that report; then data and ring go
    // on as usual.
    rPhone.PlayTone(CToneProfile::eTONE_REMOTE_RINGBACK, false, true);
    EXPECT_EQ(Take({"dsp tone"}).size(), 1u); // Its end is never reported.
    EXPECT_EQ(Run(4000), (Log{"dsp tone 440", "line 8", szDATA, "tell caller id 1", szTEMPO, "line 4"}));
}

TEST_F(CPotsEndPointTest, DataWaitForTheRingAndForThoseBeforeThem)
{
    CEndPoint& rPhone = MakeReserved(eEND_POINT_FXS);
    rPhone.StartRing(RING_NORMAL);
    rPhone.DataTransmission(MakeLamp(), RING_NOT_DEFINED);
    // The lamp's data wait as long as the phone rings; these two seconds show the ring alone.
    EXPECT_EQ(Run(2000), (Log{szTEMPO, "line 4"}));
    rPhone.StopRing();
    Report(eFXX_SIGNALING_POWER_DENIAL);
    m_thread.Advance(300);
    EXPECT_EQ(Take({"line 5", "dsp"}), (Log{"line 5", "dsp data on-hook 82 0B01FF"}));

    // The DSP never reports the end of what is cancelled.
    CCallerIdInfo longest = MakeCaller(eONHOOK_NO_RING_PULSE);
    longest.SetName(std::string(60, 'N').c_str());
    longest.SetNumber(std::string(32, '1').c_str());
    longest.SetTime(1, 2, 3, 4);
    // The lamp's data are still unconfirmed. The caller's data wait for them, and a time limit
    // reports the lamp as failed before they go out.
    rPhone.DataTransmission(longest, RING_NORMAL);
    m_thread.Advance(1500);
    const Log happenings = Take({"tell", "dsp data"});
    ASSERT_EQ(happenings.size(), 2u);
    EXPECT_EQ(happenings[0], "tell lamp 0");
    // The message has 99 bytes, each written as two hex digits.
    EXPECT_EQ(happenings[1].size(), std::strlen("dsp data on-hook 80 ") + 2 * 99);
}

TEST_F(CPotsEndPointTest, AWaitingCallerIsShownToAPhoneThatAnswersTheAlertingTone)
{
    CEndPoint& rPhone = MakeInCall(eEND_POINT_FXS);
    Report(eFXX_SIGNALING_OFF_HOOK);
    rPhone.PlayCallWaitingToneWithCid(MakeCaller(eOFFHOOK_TYPE_2));
    EXPECT_EQ(Run(2400).back(), "dsp tone 2130");
    // The phone answers the alerting tone with 'D', and that releases the data. The digit is meant
    // for the endpoint itself, so it is not told to the managers.
    rPhone.DigitDetected('D', true);
    rPhone.DigitDetected('D', false);
    EXPECT_EQ(Run(100), (Log{"dsp data off-hook 80 020137", "tell caller id 1"}));

    // The next one has no identity, and must not be given the former's.
    rPhone.PlayCallWaitingToneWithCid({});
    EXPECT_EQ(Run(2400).back(), "dsp tone 440");
}

TEST_F(CPotsEndPointOnAChip, RingsWithCallerIdentityUntilTheHandsetIsLifted)
{
    m_pEndPoint->DataTransmission(MakeCaller(eONHOOK_FIRST_RING), RING_NORMAL);
    // The cadence is 2 seconds on and 4 off, so the second burst begins after 6 seconds. The data
    // lie in the pause between.
    EXPECT_EQ(Tick(6500), (Log{"ring", szDATA, "tell caller id 1", "ring"}));
    Lift(true);
    // Lifting cancels what the DSP was given and ends the cadence; no burst follows in 6 seconds.
    EXPECT_EQ(Tick(6000), (Log{"dsp cancel", "tell off hook"}));

    // 500 ms on hook lie between the flash limits of 300 and 1100 ms, so lifting again is a flash.
    // The 1300 ms below exceed the upper limit and count as hanging up.
    Lift(false);
    Tick(500);
    Lift(true);
    EXPECT_EQ(Tick(200), Log{"tell flash"});
    Lift(false);
    EXPECT_EQ(Tick(1300), Log{"tell on hook"});
}

TEST_F(CPotsEndPointOnAChip, WhatComesBeforeTheCadenceComesOnce)
{
    m_pEndPoint->DataTransmission(MakeCaller(eONHOOK_RING_PULSE), RING_NORMAL);
    // The first "ring" is the pulse before the data, the others belong to the cadence. If the
    // pulse were repeated with the cadence, there would be more of them.
    EXPECT_EQ(Tick(8000), (Log{"ring", szDATA, "tell caller id 1", "ring", "ring"}));
    m_pEndPoint->StopRing();
    m_pEndPoint->DataTransmission(MakeCaller(eONHOOK_LINE_REVERSAL_DT_AS), RING_NORMAL);
    EXPECT_EQ(Tick(2000), (Log{"dsp tone 2130", szDATA, "tell caller id 1", "ring"}));
    m_pEndPoint->StopRing();
    m_pEndPoint->DataTransmission(MakeLamp(), RING_NOT_DEFINED);
    EXPECT_EQ(Tick(8000), (Log{"dsp data on-hook 82 0B01FF", "tell lamp 1"}));
}

TEST_F(CPotsEndPointOnAChip, MeterPulsesAddUpAndOneOtherSequenceWaits)
{
    // Meter pulses need a lifted handset, and the service needs some time to notice it.
    Lift(true);
    Tick(500);
    // The second request has the same times as the first and adds a pulse to it. The one of 200 ms
    // differs and waits; the place is then taken, and the one of 300 ms is dropped.
    m_pEndPoint->StartMeterPulse(1, 100, 100);
    m_pEndPoint->StartMeterPulse(1, 100, 100);
    m_pEndPoint->StartMeterPulse(1, 200, 100);
    m_pEndPoint->StartMeterPulse(1, 300, 100);
    std::string strPulses;
    // One sample every 100 ms, taken before the clock moves. "#.#." are the two added pulses, "##"
    // is the 200 ms one, and no "###" follows.
    for (int nStep = 0; nStep < 10; ++nStep, m_thread.Advance(100))
    {
        strPulses += m_spChip->GetModeCode(0) == 6 ? '#' : '.';
    }
    EXPECT_EQ(strPulses, "#.#.##....");
}

} // namespace JxTech
