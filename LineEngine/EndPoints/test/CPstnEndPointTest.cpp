/*
 * Checks how a phone line judges tones, silence, caller data and digits reported to it. The first
 * two tests feed edges straight to a CToneAnalyser and read its verdicts. The others drive an end
 * point made by the bench and compare the entries that Take returns, where "tell" marks what the
 * line passes on. Successive expectations hold only what is new since the last Take, so the order
 * of the steps within a test matters.
 */
#include "EndPoints/test/CEndPointBench.h"

namespace JxTech
{

namespace
{

class CPstnEndPointTest : public CEndPointBench
{
protected:
    // The timestamp has 16 bits, so a time past 65535 starts again from zero: 66000 becomes 464.
    static DIM_TONE_IND Edge(bool bOn, unsigned uAtMs, uint16_t uHz = 425, uint16_t uSecondHz = 0)
    {
        return {.code = 3, .on = bOn, .timestamp = uint16_t(uAtMs), .freq1 = uHz, .freq2 = uSecondHz, .width1 = 20};
    }

    void HearData(uint16_t uType, std::string_view bytes)
    {
        m_pEndPoint->VbdDetectionResult(0, uType, Bytes(bytes.begin(), bytes.end()));
    }
};

} // namespace

TEST_F(CPstnEndPointTest, ACadenceMustFitInEveryStep)
{
    // With steps of 500 ms the match comes at edge 5, when four steps, or two whole cycles of on
    // and off, have been timed.
    const CCountryProperty::SCountryToneDetection stBusy{425, 0xFFFF, 2, 0, {{{true, 500}, {false, 500}}}};
    const struct
    {
        unsigned uStepMs;
        uint16_t uHz;
        unsigned uEdgeOfMatch; // 0: none.
    } astCASES[] = {{500, 425, 5}, {480, 435, 5}, {520, 415, 5}, {521, 425, 0},
                    {479, 425, 0}, {500, 436, 0}, {500, 0, 0}};
    // The rows sit on both sides of the limits. Steps of 480 to 520 ms pass and 479 and 521 fail;
    // 415 to 435 Hz pass and 436 fails. A tone without a frequency fails too.
    for (const auto& rstCase : astCASES)
    {
        CToneAnalyser analyser(FAR_END_DISCONNECT, stBusy);
        unsigned uEdgeOfMatch = 0;
        for (unsigned uEdge = 1; uEdge <= 8; ++uEdge)
        {
            // The DSP's clock wraps on the way.
            const DIM_TONE_IND stEdge = Edge(uEdge % 2 != 0, 64500 + uEdge * rstCase.uStepMs, rstCase.uHz);
            // Adding up the edges shows a second match as well: a verdict at edge 5 and another at
            // edge 7 would give 12, not 5.
            uEdgeOfMatch += analyser.ToneDetect(stEdge, 0) == eTONEDETECT_MATCH ? uEdge : 0;
        }
        EXPECT_EQ(uEdgeOfMatch, rstCase.uEdgeOfMatch) << rstCase.uStepMs << " ms of " << rstCase.uHz;
    }
}

TEST_F(CPstnEndPointTest, ASteadyToneMustLastAndHaveBothFrequencies)
{
    CToneAnalyser analyser(DIALTONE, CCountryProperty::GetToneDetection(CCountryProperty::NORTH_AMERICA1, DIALTONE));
    // One of the two frequencies is not enough, but the next line shows that their order does not
    // matter.
    EXPECT_EQ(analyser.ToneDetect(Edge(true, 0, 350), 1000), eTONEDETECT_FAIL);
    EXPECT_EQ(analyser.ToneDetect(Edge(true, 0, 440, 350), 2000), eTONEDETECT_CONTINUOUS);
    // The tone stopped after 400 ms, so the later check must not count time from the start at
    // 2000.
    EXPECT_EQ(analyser.ToneDetect(Edge(false, 0), 2400), eTONEDETECT_FAIL);
    EXPECT_EQ(analyser.CheckContinuousTone(2500), eTONEDETECT_FAIL);
    EXPECT_EQ(analyser.ToneDetect(Edge(true, 0, 350, 440), 3000), eTONEDETECT_CONTINUOUS);
    // Time is taken from the second argument, as all edges here carry timestamp 0. From 3000 the
    // match is due at 3500, after 500 ms.
    EXPECT_EQ(analyser.CheckContinuousTone(3499), eTONEDETECT_CONTINUOUS);
    EXPECT_EQ(analyser.CheckContinuousTone(3500), eTONEDETECT_MATCH);
    EXPECT_EQ(analyser.ToneDetect(Edge(true, 0, 350, 440), 5000), eTONEDETECT_CONTINUOUS);
    // After MakeSure the same tone must last 3000 ms: begun at 5000, it matches at 8000 and not
    // yet at 7999.
    analyser.MakeSure();
    EXPECT_EQ(analyser.CheckContinuousTone(7999), eTONEDETECT_CONTINUOUS);
    EXPECT_EQ(analyser.CheckContinuousTone(8000), eTONEDETECT_MATCH);
}

TEST_F(CPstnEndPointTest, ListensForDialToneAfterSeizingAndForTheBusyToneInACall)
{
    m_provision.SetDefaultCountry(CCountryProperty::ITALY1);
    CEndPoint& rLine = MakeReserved(eEND_POINT_FXO);
    rLine.TakeLine();
    Report(eFXX_SIGNALING_OFF_HOOK);
    // Before the call a single burst of 200 ms is enough for "tell tone 1". Within a call it is
    // not, as the next test shows.
    rLine.ToneDetected(Edge(true, 0));
    rLine.ToneDetected(Edge(false, 200));
    rLine.StartVoiceCommunication(MakeOptions());
    for (unsigned uEdge = 0; uEdge < 7; ++uEdge)
    {
        rLine.ToneDetected(Edge(uEdge % 2 == 0, 500 * uEdge));
    }
    rLine.GenerateFlash(true); // The call has not agreed to it.
    rLine.GenerateFlash(false);
    Report(eFXX_SIGNALING_POWER_DENIAL, uFXX_UNTIL_FURTHER_NOTICE);
    rLine.ReleaseLine();
    EXPECT_EQ(Take({"tell", "line"}),
              (Log{"line 2", "tell taken", "tell tone 1", "tell tone 2", "line 3", "tell gone", "line 1"}));
}

TEST_F(CPstnEndPointTest, ACallerWhoIsGoneIsHeardByEitherToneHoweverTheLineWasTaken)
{
    m_provision.SetDefaultCountry(CCountryProperty::ITALY1);
    const std::vector<unsigned> vecBusyTone{0, 500, 1000, 1500, 2000, 2500, 3000, 3500};
    // Each cycle is 200 ms on, 200 off, 600 on and 1000 off, so it repeats every 2000 ms.
    const std::vector<unsigned> vecDialTone{0,    200,  400,  1000, 2000, 2200, 2400,
                                            3000, 4000, 4200, 4400, 5000, 6000, 6200};
    // The first edge always turns the tone on and the next ones alternate. The lambda captures
    // this, not an end point, so it follows m_pEndPoint when a later step makes a new one.
    const auto hear = [this](const std::vector<unsigned>& rvecEdgesMs) {
        bool bOn = false;
        for (const unsigned uAtMs : rvecEdgesMs)
        {
            m_pEndPoint->ToneDetected(Edge(bOn = !bOn, uAtMs));
        }
        return Take({"tell"});
    };

    // His call was answered first.
    MakeInCall(eEND_POINT_FXO).TakeLine();
    EXPECT_EQ(hear(vecBusyTone), Log{"tell tone 2"});
    EXPECT_EQ(hear({0, 200}), Log{}) << "It may have been a word.";
    EXPECT_EQ(hear(vecDialTone), Log{"tell tone 1"});
    m_pEndPoint->GenerateFlash(false);
    EXPECT_EQ(hear(vecDialTone), Log{}) << "The exchange was asked for it.";

    // It rings behind the line, or he is to dial.
    MakeReserved(eEND_POINT_FXO).TakeLine();
    // The line's own ringback leaves both tones to be heard, whereas its own dial tone, played
    // further down, keeps a dial tone from being told.
    m_pEndPoint->PlayTone(CToneProfile::eTONE_RINGBACK, true, false);
    EXPECT_EQ(hear(vecBusyTone), Log{"tell tone 2"});
    EXPECT_EQ(hear(vecDialTone), Log{"tell tone 1"});
    m_pEndPoint->PlayTone(CToneProfile::eTONE_DIAL, true, false);
    EXPECT_EQ(hear(vecDialTone), Log{}) << "It is the line's own.";
}

TEST_F(CPstnEndPointTest, SilenceAddsUpWhileTheCallLasts)
{
    // The 10 given here comes back as 10000 in the log, once for two reports of silence.
    m_provision.SetSilenceDetectionTime(2, 10);
    CEndPoint& rLine = MakeInCall(eEND_POINT_FXO);
    rLine.SilencePeriodDetected();
    rLine.SilencePeriodDetected();
    EXPECT_EQ(Take(), (Log{"dsp change tones 1000000", "tell silence 10000", "dsp change tones 1000000"}));
    rLine.StopVoiceCommunication();
    rLine.SilencePeriodDetected();
    EXPECT_EQ(Take({"tell"}), Log{});
}

TEST_F(CPstnEndPointTest, ACallerIsToldOnlyFromAWholeMessage)
{
    using namespace std::literals;
    m_provision.SetDefaultCountry(CCountryProperty::JAPAN1);
    Make(eEND_POINT_FXO);
    Report(eFXX_SIGNALING_START_RING);
    m_pEndPoint->Reserve(false, true);
    EXPECT_EQ(Take({"tell", "dsp listen"}), (Log{"tell ring 2000", "dsp listen"}));

    // A message of type 0x04 is eight digits of date and then the number. Type 0x80 is a row of
    // fields, each a tag, a length and that many bytes. The outcome lists name, number and date.
    // Literals are split after a length where the next character is a hex digit, since "\x08"
    // followed by "01" would be read as one longer escape.
    const struct
    {
        uint16_t uType;
        std::string bytes;
        const char* pszOutcome;
    } astCASES[] = {
        {0x04, "012315305551234", "tell caller ,5551234,01231530"},
        {0x80,
         "\x01\x08"
         "01231530"
         "\x63\x01x"
         "\x02\x02"
         "42"
         "\x07\x03"
         "Bob",
         "tell caller Bob,42,01231530"},
        {0x80,
         "\x04\x01P"
         "\x07\x05"
         "A\r\nB:",
         "tell caller A,P,"},
        {0x80,
         "\x02\x05"
         "42",
         "dsp listen"},
        {0x80, "\x02", "dsp listen"},
        {0x80, "\x07\x3C" + std::string(60, 'N'), "dsp listen"},
        {0x80,
         "\x01\x02"
         "01",
         "dsp listen"},
        {0x04, "01231530", "dsp listen"},
    };
    // A message that is cut short, has a field of the wrong length or lacks its number tells
    // nothing, and the line goes back to "dsp listen". Unknown tags such as 0x63 are skipped by
    // their length, and a name ends at its first line break.
    for (const auto& rstCase : astCASES)
    {
        HearData(rstCase.uType, rstCase.bytes);
        EXPECT_EQ(Take(), Log{rstCase.pszOutcome});
    }
}

TEST_F(CPstnEndPointTest, DigitsOnHookAreACallerAndABrokenOneSpoilsNoOther)
{
    m_provision.SetDefaultCountry(CCountryProperty::BRAZIL1);
    CEndPoint& rLine = MakeReserved(eEND_POINT_FXO);
    const auto hear = [&](std::string_view digits) {
        for (const char cDigit : digits)
        {
            rLine.DigitDetected(cDigit, true);
            rLine.DigitDetected(cDigit, false);
        }
    };
    // No closing C follows, so releasing the line drops these digits and they do not mix with the
    // next caller's.
    hear("A199");
    rLine.ReleaseLine();
    // The 7 comes before the opening A and is ignored. Of A142C only 42 is told as the number.
    hear("7A142C");
    rLine.TakeLine();
    // The line is now taken, so a digit is told as pressed and released instead of being gathered.
    hear("5");
    EXPECT_EQ(Take({"tell"}), (Log{"tell caller ,42,", "tell +5", "tell -5"}));
}

} // namespace JxTech
