/*
 * Drives the machine through its public calls and checks what its owner would see: reports,
 * running timers and the tone. The fixture is at once the owner and the line control, and it
 * records each of these in a member. SProvision supplies the rules, services and timeouts, which a
 * test changes before it calls Reset. Dial feeds keys and timer expiries in the order of its text
 * and hands back the reports made so far. Time does not pass by itself: a timer expires when a
 * test says so.
 */
#include "CommandDigitsInterface/CCommandDigitsInterface.h"

#include "VoicePrompts/CHexAndDigitPlayer.h"

#include <gtest/gtest.h>
#include <map>
#include <set>

namespace JxTech
{

namespace
{

using CDigits = CCommandDigitsInterface;

// A map that cannot be parsed fails the test and prints its text.
CDigitMap Map(const char* pszText)
{
    CDigitMap map;
    EXPECT_TRUE(map.Set(pszText)) << pszText;
    return map;
}

// Answers from plain members, the same for whichever endpoint asks.
struct SProvision : ICallServicesProvision
{
    unsigned GetTimeout(const CCallInterfaceId&, ETimeout eTimeout) override { return m_auTimeoutsMs[eTimeout]; }
    bool IsServiceEnabled(const CCallInterfaceId&, EService eService) override { return m_enabled.contains(eService); }
    void GetServiceTarget(const CCallInterfaceId&, EService eService, CCallProperties& rTarget) override
    {
        // The two names tell in a report which service placed the call.
        rTarget.SetPropertyStr(uCP_E164, eService == eSERVICE_AUTO_CALL ? "auto" : "hotline");
    }
    void GetAllowedCallRules(const CCallInterfaceId&, std::vector<SAllowedCallRule>& rvec) override
    {
        rvec = m_vecAllowed;
    }
    void GetRefuseCallRules(const CCallInterfaceId&, std::vector<SRefuseCallRule>& rvec) override
    {
        // These see the keys as dialled, before any rewriting. That is why 477 is listed beside
        // 77: an allowed rule takes the leading 4 away, and "477123#" must fail all the same.
        rvec = {{Map("900x")}, {Map("(77x.T|477x.T)")}, {Map("9xxT")}};
    }
    void GetVoiceInfoRules(const CCallInterfaceId&, std::vector<SVoiceInfoRule>& rvec) override
    {
        rvec = {{Map("*#*0"), "10.0.0.1"}};
    }
    void GetConfigRules(const CCallInterfaceId&, std::vector<SConfigRule>& rvec) override { rvec = m_vecCodes; }
    bool GetConfigRule(const CCallInterfaceId&, EConfigRuleType eType, SConfigRule& rRule) override
    {
        const auto it = std::ranges::find(m_vecCodes, eType, &SConfigRule::m_eType);
        // The comma expression copies the rule when one is found; otherwise rRule stays as it was.
        return it != m_vecCodes.end() && (rRule = *it, true);
    }
    bool IsEmergencyCallWithoutServices() override { return false; }

    // Indexed by ETimeout. The first three turn up in the tests as the durations of timers 1000,
    // 1001 and 1002.
    unsigned m_auTimeoutsMs[7] = {20000, 60000, 4000, 1500, 5000, 0, 0};
    std::set<EService> m_enabled;
    // The order counts, since the first rule that matches and can be applied wins. "x.T" has to
    // stay last, because a test removes it with pop_back.
    std::vector<SAllowedCallRule> m_vecAllowed = {
        {Map("911"), "x", "help.example", true}, {Map("8xx"), "(5)x", "", false},   {Map("0xx"), "{0}49x", "", false},
        {Map("4xxx.#"), "{4}x{#}", "", false},   {Map("xxx.#"), "x{#}", "", false}, {Map("x.T"), "x", "", false}};
    std::vector<SConfigRule> m_vecCodes = {{Map("*61*"), eCONFIG_FNA_ACTIVATION},
                                           {Map("#61#"), eCONFIG_FNA_DEACTIVATION},
                                           {Map("*70"), eCONFIG_CW_CANCEL},
                                           {Map("*5"), eCONFIG_CCBS_ACTIVATION},
                                           {Map("*6#"), eCONFIG_CCNR_ACTIVATION}};
};

// A line with its owner: it knows what is heard, which timers run, and what was reported.
class CCommandDigitsTest : public testing::Test, protected ICommandDigitsInterfaceMgr, protected IPstnCtrl
{
protected:
    // Plain digits, or the name of a timer that runs and expires: t first digit, T next digit, C completion.
    std::string Dial(std::string_view keys)
    {
        for (const char cKey : keys)
        {
            const size_t uTimer = std::string_view("tCT").find(cKey);
            // The place in "tCT" is added to 1000, so the letters must follow the order of ETimer:
            // t is 1000, C is 1001, T is 1002. A plain key is both pressed and released, so it
            // counts whichever of the two the setting asks for.
            uTimer == std::string_view::npos ? (m_digits.Dtmf(cKey), m_digits.DtmfOff(cKey))
                                             : Expire(CDigits::eTIMER_FIRST_DIGIT + uTimer);
        }
        // Empties the record, so the next call returns only what is reported after this one.
        return std::exchange(m_strReports, {});
    }
    void Expire(unsigned uTimer)
    {
        // Fails the test and returns if the timer is not running. It is removed before the machine
        // hears of it, as the handler may start the same timer again.
        ASSERT_EQ(m_mapTimers.erase(uTimer), 1u) << uTimer << " does not run";
        m_digits.Timer(uTimer);
    }

    void SetUp() override
    {
        // The fixture passes itself as PSTN control and as owner. There is no POTS control and no
        // player, so a test of speech has to initialize again.
        m_digits.Initialize({"Port1", CCallInterfaceId::nINT_TYPE_FXO}, 1, 7, this, nullptr, this, nullptr,
                            &m_provision);
    }

    void MakeCallA(CCallProperties called) override { m_strReports += std::string("call ") + called.ToString().CStr(); }
    void ConfigA(ICallServicesProvision::EConfigRuleType eType, std::optional<CCallProperties> target,
                 bool bLast) override
    {
        // Writes the type as its number: "code 2 e164=102" is type 2 with a target. The ending ",
        // then " shows that a call is to follow.
        m_strReports += "code " + std::to_string(eType) + (target ? ' ' + target->ToString() : "").CStr() +
                        (bLast ? "" : ", then ");
    }
    void CommandFailedA() override { m_strReports += "failed"; }
    // Starting a timer that already runs replaces its duration, so it is still listed once.
    void StartTimer(unsigned uTimerId, unsigned uDurationMs) override { m_mapTimers[uTimerId] = uDurationMs; }
    void StopTimer(unsigned uTimerId) override { m_mapTimers.erase(uTimerId); }

    void StartToneA(unsigned uEndPoint, CToneProfile::EEndPointTone eTone, bool bTowardsTelephony,
                    bool bTowardsPacket) override
    {
        // End point 7 is the one given in SetUp; tones must go to the user and not to the packet
        // side.
        EXPECT_TRUE(uEndPoint == 7 && bTowardsTelephony && !bTowardsPacket);
        m_eTone = eTone;
    }
    void StopToneA(unsigned) override { m_eTone.reset(); }

    SProvision m_provision;
    CDigits m_digits;
    std::string m_strReports;
    std::map<unsigned, unsigned> m_mapTimers;
    std::optional<CToneProfile::EEndPointTone> m_eTone;

private:
    bool ReserveChannel(unsigned, bool) override { return true; }
    void FreeChannel(unsigned) override {}
    void DialDtmfStringA(unsigned, const char*, unsigned, unsigned, unsigned) override {}
    void StopDialDtmfStringA(unsigned) override {}
    void StartMusicOnHoldA(unsigned) override {}
    void StopMusicOnHoldA(unsigned) override {}
    bool SetPstnMgr(IPstnMgr*, const unsigned*) override { return true; }
    void TakeLineA(unsigned) override {}
    void ReleaseLineA(unsigned) override {}
    void GenerateFlashA(unsigned) override {}
};

using CTimers = std::map<unsigned, unsigned>;

} // namespace

TEST_F(CCommandDigitsTest, GivesDialToneUntilTheFirstKeyAndCallsAfterAPause)
{
    m_digits.Reset(CDigits::eNORMAL);
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_DIAL);
    // Both timers start with the dial tone.
    EXPECT_EQ(m_mapTimers, (CTimers{{1000, 20000}, {1001, 60000}}));

    EXPECT_EQ(Dial("1234"), "");
    EXPECT_EQ(m_eTone, std::nullopt);
    // The first key ends timer 1000 and starts 1002, while 1001 goes on running for the whole
    // collection.
    EXPECT_EQ(m_mapTimers, (CTimers{{1001, 60000}, {1002, 4000}}));

    EXPECT_EQ(Dial("T"), "call e164=1234");
    EXPECT_EQ(m_mapTimers, CTimers());
    // After the report the machine is at rest, so even an emergency number is dropped until the
    // next Reset.
    EXPECT_EQ(Dial("911"), "");
}

TEST_F(CCommandDigitsTest, TellsWhatTheKeysMean)
{
    using enum ICallServicesProvision::EService;
    struct SCase
    {
        const char* m_pszKeys;
        const char* m_pszReports;
        std::set<ICallServicesProvision::EService> m_enabled = {};
    };
    // Each case is a collection of its own. In "455123#" the rule "{4}x{#}" takes off the 4 and
    // the #, which leaves 55123; "012" loses its 0 and gains 49. Where a case ends in C, the
    // completion timer expires although the keys might still have become a number. The empty
    // string is the automatic call, reported during Reset itself.
    const SCase astCASES[] = {
        {"911", "call ef=1|e164=911|host=help.example"},
        {"012", "call e164=4912"},
        {"812T", "call e164=812"}, // The first rule cannot remove five keys.
        {"9001", "failed"},
        {"55123#", "call e164=55123"},
        {"77123#", "failed"}, // As after a pause.
        {"477123#", "failed"},
        {"455123#", "call e164=55123"},
        {"1*", "failed"},
        {"t", "failed"},
        {"12C", "failed"},
        {"*6T", "failed"},
        {"#61#", "code 3"},
        {"*61*102T", "code 2 e164=102"},
        {"*61*77123#", "failed"},
        {"*61*t", "failed"},
        {"*7", "failed"},
        {"*70102T", "code 6, then call e164=102", {eSERVICE_CALL_WAITING}},
        {"**", "failed"},
        {"**10*0*0*7*", "call host=10.0.0.7", {eSERVICE_DIRECT_IP_CALL}},
        {"**10*0*0*007#102T", "call e164=102|host=10.0.0.7", {eSERVICE_DIRECT_IP_CALL}},
        {"**10*256", "failed", {eSERVICE_DIRECT_IP_CALL}},
        {"*61***10*0*0*7*", "code 2 host=10.0.0.7", {eSERVICE_DIRECT_IP_CALL}},
        {"**10*0*0*7##61#", "failed", {eSERVICE_DIRECT_IP_CALL}},
        {"", "call e164=auto", {eSERVICE_AUTO_CALL}},
        {"t", "call e164=hotline", {eSERVICE_DELAYED_HOTLINE_FIRST_DTMF}},
        {"*6T", "failed", {eSERVICE_DELAYED_HOTLINE_FIRST_DTMF}},
        {"t", "failed", {eSERVICE_DELAYED_HOTLINE_INTER_DTMF}},
        {"C", "call e164=hotline", {eSERVICE_DELAYED_HOTLINE_INTER_DTMF}},
        {"*6T", "call e164=hotline", {eSERVICE_DELAYED_HOTLINE_INTER_DTMF}},
        {"12C", "call e164=hotline", {eSERVICE_DELAYED_HOTLINE_INTER_DTMF}},
    };
    for (const SCase& rstCase : astCASES)
    {
        // Set before Reset, because the parser loads its rules there.
        m_provision.m_enabled = rstCase.m_enabled;
        m_digits.Reset(CDigits::eNORMAL);
        EXPECT_EQ(Dial(rstCase.m_pszKeys), rstCase.m_pszReports) << rstCase.m_pszKeys;
        // Whatever the outcome, no timer may be left running.
        EXPECT_EQ(m_mapTimers, CTimers()) << rstCase.m_pszKeys;
        // A tone is left over after a failure and after nothing else.
        EXPECT_EQ(m_eTone.has_value(), rstCase.m_pszReports == std::string("failed")) << rstCase.m_pszKeys;
    }
}

TEST_F(CCommandDigitsTest, RecognisesOnlyWhatTheResetAllows)
{
    struct SCase
    {
        CDigits::EDialToneType m_eTone;
        bool m_bVoice, m_bCcbs, m_bCcnr;
        const char* m_pszKeys;
        const char* m_pszReports;
    };
    // The stutter tone limits the machine to numbers, so "#" fails at once. With one completion
    // flag set the other code is unknown: "*6" fails at the 6 and does not wait for its #. With
    // both flags either code would do.
    constexpr SCase astCASES[] = {
        {CDigits::eSTUTTER, false, false, false, "#", "failed"},
        {CDigits::eSTUTTER, false, false, false, "12T", "call e164=12"},
        {CDigits::eNONE, true, false, false, "1", "failed"},
        {CDigits::eNONE, false, true, false, "*5", "code 9"},
        {CDigits::eNONE, false, true, false, "*6", "failed"},
        {CDigits::eNONE, false, false, true, "*5", "failed"},
        {CDigits::eNONE, false, false, true, "*6#", "code 10"},
        {CDigits::eNONE, false, true, true, "*6#", "code 10"},
        {CDigits::eNONE, false, true, true, "1", "failed"},
    };
    for (const SCase& rstCase : astCASES)
    {
        // A line with an automatic call can ask for a call completion all the same.
        m_provision.m_enabled = rstCase.m_eTone == CDigits::eNONE ? std::set{ICallServicesProvision::eSERVICE_AUTO_CALL}
                                                                  : std::set<ICallServicesProvision::EService>();
        m_digits.Reset(rstCase.m_eTone, rstCase.m_bVoice, rstCase.m_bCcbs, rstCase.m_bCcnr);
        EXPECT_EQ(Dial(rstCase.m_pszKeys), rstCase.m_pszReports) << rstCase.m_pszKeys;
    }
}

TEST_F(CCommandDigitsTest, AsksForTheNumberAfterACodeWithStutterTone)
{
    m_digits.Reset(CDigits::eMESSAGE_WAITING);
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_MESSAGE_WAITING);
    // "*61*" is complete but needs a number, so the machine asks for one: a new dial tone, and
    // both timers from the start.
    Dial("*61*");
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_STUTTER_DIAL);
    EXPECT_EQ(m_mapTimers, (CTimers{{1000, 20000}, {1001, 60000}}));
}

TEST_F(CCommandDigitsTest, StopsItsOwnDialToneAndNoOther)
{
    m_digits.Reset(CDigits::eNORMAL);
    // This Reset asks for no tone, so the dial tone of the one before has to be stopped.
    m_digits.Reset(CDigits::eNONE, false, true);
    EXPECT_EQ(m_eTone, std::nullopt);

    m_eTone = CToneProfile::eTONE_BUSY; // The owner's.
    // The machine plays nothing now, so ending it must leave the busy tone alone.
    m_digits.Terminate();
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_BUSY);
}

TEST_F(CCommandDigitsTest, CountsAKeyOnItsReleaseWhenSoSet)
{
    // With eSERVICE_NONE enabled, pressing the last 1 of 911 reports nothing, and its release
    // brings the call.
    m_provision.m_enabled = {ICallServicesProvision::eSERVICE_NONE};
    m_digits.Reset(CDigits::eNORMAL);
    Dial("91");
    m_digits.Dtmf('1');
    EXPECT_EQ(m_strReports, "");
    m_digits.DtmfOff('1');
    EXPECT_EQ(m_strReports, "call ef=1|e164=911|host=help.example");
}

TEST_F(CCommandDigitsTest, JudgesAStringAsAWhole)
{
    m_digits.Reset(CDigits::eNONE);
    // The first three keys already match 911, but the string is judged after its last key.
    m_digits.DtmfString("9115551234", true);
    EXPECT_EQ(Dial(""), "call e164=9115551234"); // No emergency call.

    m_digits.Reset(CDigits::eNONE);
    // "911" is allowed without a pause, so the refused "9xxT" does not apply to it.
    m_digits.DtmfString("911#", true);
    EXPECT_EQ(Dial(""), "call e164=911"); // Without the # nobody would wait for a pause either.

    m_digits.Reset(CDigits::eNONE);
    // Without its # this is 9001, which "900x" refuses.
    m_digits.DtmfString("9001#", true);
    EXPECT_EQ(Dial(""), "failed");

    m_digits.Reset(CDigits::eNONE);
    // Parts that are not complete add up; the empty complete string then ends the number 1234.
    m_digits.DtmfString("12", false);
    m_digits.DtmfString("34", false);
    EXPECT_EQ(Dial(""), "");
    m_digits.DtmfString("", true);
    EXPECT_EQ(Dial(""), "call e164=1234");

    m_digits.Reset(CDigits::eNONE);
    // One key more than the 255 that the parser stores.
    m_digits.DtmfString(CString(std::string(256, '1')), true);
    EXPECT_EQ(Dial(""), "failed");

    // Removes "x.T", the rule that a lone end of dialling could match. The machine then stays at
    // IDLE and reports no failure.
    m_provision.m_vecAllowed.pop_back();
    m_digits.Reset(CDigits::eNONE);
    m_digits.DtmfString("", true);
    EXPECT_STREQ(m_digits.GetStateName(), "IDLE");
}

TEST_F(CCommandDigitsTest, HowlsAtAForgottenHandsetAsTheCountryWants)
{
    m_digits.Reset(CDigits::eNORMAL);
    // Both country timeouts are still 0 here, so the busy tone is skipped and the howler starts
    // directly.
    Dial("t");
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_RECEIVER_OFF_HOOK);

    m_provision.m_auTimeoutsMs[ICallServicesProvision::eTIMEOUT_COUNTRY_SHORT] = 50000;
    m_provision.m_auTimeoutsMs[ICallServicesProvision::eTIMEOUT_COUNTRY_LONG] = 240000;
    m_digits.Reset(CDigits::eNORMAL);
    Dial("t");
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_BUSY);
    EXPECT_EQ(m_mapTimers, (CTimers{{1004, 50000}}));
    // Each period ends with its own timer: busy tone for 50000 ms, howler for 240000 ms, then
    // silence.
    Expire(1004);
    EXPECT_EQ(m_eTone, CToneProfile::eTONE_RECEIVER_OFF_HOOK);
    EXPECT_EQ(m_mapTimers, (CTimers{{1005, 240000}}));
    Expire(1005);
    EXPECT_EQ(m_eTone, std::nullopt);
}

TEST_F(CCommandDigitsTest, SpeaksAfterAPauseUntilItIsEnded)
{
    // Its line engine is never reached.
    struct SPlayer : CHexAndDigitPlayer
    {
        explicit SPlayer(ILineCtrl& rLine)
            : CHexAndDigitPlayer(rLine, reinterpret_cast<IPacketCtrl&>(rLine),
                                 reinterpret_cast<IRtpIncomingPacket&>(rLine))
        {
        }
        // Keeps the text, so an empty string means that nothing is being spoken.
        void PlayA(unsigned, const char* pszText) override { m_strSpoken = pszText; }
        void StopA(unsigned) override { m_strSpoken.clear(); }
        std::string m_strSpoken;
    } player(*this);
    // Replaces the setup of the fixture, which has no player.
    m_digits.Initialize({}, 1, 7, this, nullptr, this, &player, &m_provision);

    m_digits.Reset(CDigits::eNORMAL);
    Dial("*#*0");
    // Nothing is spoken before timer 1003 has expired.
    EXPECT_EQ(player.m_strSpoken, "");
    Expire(CDigits::eTIMER_BEFORE_VOICE_INFORMATION);
    // Neither a key nor the completion timer cuts the speech short. That Expire finds timer 1001
    // also shows that it still runs.
    EXPECT_EQ(Dial("1C"), "");
    EXPECT_EQ(player.m_strSpoken, "10.0.0.1");
    m_digits.Terminate();
    EXPECT_EQ(player.m_strSpoken, "");
}

TEST_F(CCommandDigitsTest, DropsEventsUntilItIsStarted)
{
    CDigits digits;
    // Without a provision the machine does not start, so the calls below must leave no report,
    // timer or tone.
    digits.Initialize({}, 1, 7, this, nullptr, this, nullptr, nullptr);
    digits.Reset(CDigits::eNORMAL);
    digits.Dtmf('1');
    digits.Timer(CDigits::eTIMER_FIRST_DIGIT);
    digits.Terminate();
    EXPECT_TRUE(m_strReports.empty() && m_mapTimers.empty() && !m_eTone);
}

} // namespace JxTech
