/*
 * Checks a network line by scripts, each played on a bench of its own, and then by random steps
 * that must leave it idle. In a script, the steps stand left of the > and the notes they must
 * cause stand right of it, in order. Nothing after the > means that the line must keep quiet,
 * while a row without one states no expectation and merely leads up to the next. A, B and C are
 * calls inside the unit; ring, current, hangup and the like come from the exchange.
 */
#include "FxoInterface/test/CExchangeBench.h"

namespace JxTech
{

namespace
{

// Opens the scripts that begin in conversation. With neither verify nor detect set, the line needs
// no current or dial tone, and the 500 ms are the bench's fourth timeout, after which A is
// connected and can send digits at once. It must stay above the table: objects in one source file
// are initialized in the order of their definition, and the table's rows are joined to this
// string.
const std::string strTALKING = "A calls, wait 500\n";

// clang-format off
const SLineScript ms_astSCRIPTS[] = {
    {"LeadsACallerOn", "watch", R"(
        ring                > channel, in use, state 1
        caller-id, wait 5999 >
        wait 1              > seize, tone Dial
        keys 22             > silence, A setup 22 from 999
        current             >
        B calls             > B release 47
        A rings, A rings    > tone Ringback
        A answers           > silence
        keys 5              > A digit 5
        end-tone            > A release 16, on hook, no channel, unused, state 0)"},
    {"AnswersSoonerForACallerWhoIsKnown", "on-caller-id", R"(
        ring, caller-id, wait 3999
        wait 1              > seize, tone Dial
        dial-tone           > silence, on hook, no channel
        ring, wait 5999     > channel
        wait 1, keys 22     > seize, tone Dial, silence, A setup 22 from 1003)"},
    {"AnswersOnlyWhenTheCalleeDoes", "late auto-call verify", R"(
        current, ring
        wait 6000           > A setup 703 from 1003
        wait 6999, ring, wait 6999 >
        wait 1              > A release 16, no channel
        ring, wait 6000
        wait 900, B answers > seize
        wait 4000, current, wait 60000, keys 1 > B digit 1)"},
    {"CallsAnewForWhoeverRingsNow", "late auto-call", R"(
        ring, caller-id, wait 6000, A rings > channel, A setup 703 from 999, tone Ringback
        ring, caller-id     >
        ring, caller-id 888 > silence, A release 16, B setup 703 from 888
        ring, caller-id P   > B release 16, C setup 703 from
        C answers           > seize
        caller-id 777       >)"},
    {"HangsUpWhenItsCallerWasGone", "late auto-call", R"(
        ring, wait 6000, A answers
        dial-tone           > A release 16, on hook, no channel
        ring, wait 6000, B answers, wait 7000
        dial-tone           >
        hangup              > B release 16, on hook, no channel
        ring, wait 6000, C answers, C sends 1 > channel, C setup 703 from 1003, seize, dial 1
        dial-tone           >)"},
    {"DoesNotAnswerACallerWhoHasGivenUp", "patience=9000", R"(
        ring, wait 6000, ring, wait 3000 > channel, seize, tone Dial
        hangup, ring        > silence, on hook, no channel, channel
        wait 7000           > no channel
        wait 9000           >)"},
    {"TellsACallerWhyHisCallFailed", "end-on-failure", R"(
        ring, wait 6000, keys 22
        A releases 17       > tone Busy
        wait 30000          > silence, on hook, no channel
        ring, wait 6000, keys 0
        wait 30000          > silence, on hook, no channel)"},
    {"DialsANumber", "verify detect", R"(
        current             > link up, on hook
        A calls to=9_5551234 > channel, seize
        current             >
        dial-tone           > A proceed
        wait 499            >
        wait 1              > dial 9
        dialled, wait 999   >
        wait 1              > dial 5551234
        dialled             > A connect
        A releases          > on hook, no channel)"},
    {"APauseEndsWithItsCall", "", R"(
        A calls to=P1, wait 500, A releases, B calls to=22
        wait 5000           > dial 22
        hangup              > B release 16, stop dialling, on hook, no channel)"},
    {"RefusesWhatItCannotDial", "", R"(
        A calls to=55-5     > A release 28
        B calls gone        >
        set full, C calls   > C release 34)"},
    {"FindsItsCableOut", "verify", R"(
        current, A calls
        wait 5000           > on hook, A release 47, no channel, link unknown, seize
        wait 5000           > link down
        current             > link up, on hook)"},
    {"YieldsToACallerItHasSeizedByChance", "detect", R"(
        A calls
        wait 3000           > A release 47, tone Dial
        hangup, set outgoing-only, B calls
        ring                > B release 47, on hook
        wait 7000           > no channel
        set refuse-aloud, C calls
        ring                > C release 47, tone Network Congestion)"},
    {"NobodyCalledWhenTheDialToneIsOnlyLate", "detect auto-call", R"(
        A calls
        wait 3000           > A release 47, B setup 703 from 1003
        dial-tone           > B release 16, on hook, no channel)"},
    {"LetsACallRingOut", "outgoing-only", R"(
        ring, wait 6999, ring, wait 6999, A calls > A release 47
        wait 1, B calls     > channel, seize, B proceed)"},
    {"RefusesAloudWhileLocked", "refuse-aloud voice-info", R"(
        lock, ring, wait 6000 > channel, seize, tone Network Congestion
        keys 1, wait 10000  > silence, on hook, no channel
        ring, wait 6000
        keys *, wait 10000  > silence
        wait 290000         > on hook, no channel)"},
    {"RelaysWhatTheFarEndSends", "", strTALKING + R"(
        A sends 12, A sends 3 > dial 12
        dialled             > dial 3
        dialled, A flashes  > flash
        A holds             > tone Hold
        A releases          > silence, on hook, no channel)"},
    {"EndsASilentCall", "silence=3", strTALKING + R"(
        silent 20000 19999  >
        silent 20000 20000  > A release 16, on hook, no channel)"},
    {"RestsAfterACall", "block", strTALKING + R"(
        A releases, wait 699, B calls > on hook, B release 47
        wait 1              > no channel
        ring, wait 6000, keys 22, C answers
        C releases, wait 100 > on hook, seize
        wait 3000           > on hook
        wait 900            > no channel)"},
    {"IsTransferred", "", strTALKING + R"(
        A transfers 33, B rings > B setup 33 from, tone Ringback
        wait 300000         > B release 18, silence
        A transfers 44
        C releases 47       > A no transfer
        A transfers 44
        D answers, keys 1   > A release 16 transferred, D digit 1
        D transfers 55, D releases
        E releases          > on hook, no channel)"},
    {"AForcedLockEndsTheTransferToo", "", strTALKING + R"(
        A transfers 33, lock
        lock now            > A release 16, on hook, no channel, B release 16)"},
    {"LendsItselfToTheRelay", "relay", R"(
        wait 2000           > port free
        A calls             > channel, port taken, seize, A proceed
        relay on            > A release 16, on hook, no channel
        ring, B calls       > B release 47
        relay off           > link unknown
        stop, wait 2000, C calls > C release 47)"},
};
// clang-format on

} // namespace

using NetworkLine = testing::TestWithParam<SLineScript>;

// Many scripts test a limit from both sides: wait 5999 brings nothing, and wait 1 more makes the
// 6000 ms of patience complete. A new ring does not start patience again, as ring, wait 6000,
// ring, wait 3000 answers at 9000. It does renew the 7000 ms after which a caller counts as gone,
// so wait 6999, ring, wait 6999 still keeps the call. Change a timeout in the bench and these sums
// must follow.
TEST_P(NetworkLine, Script)
{
    // The bench is a temporary that dies at the end of this statement, so the checks in its
    // destructor still count towards this test.
    CExchangeBench(GetParam().m_pszSettings).Play(GetParam().m_strScript);
}

// Looks for a line that gets stuck, rather than for particular answers: after any mixture of steps
// it must find its way back to idle. The settings are chosen to lead through different states,
// such as verifying the line, answering late, and refusing aloud.
TEST(CFxoInterface, KeepsItsSensesWhateverComesNext)
{
    for (const char* pszSettings :
         {"verify detect block end-on-failure", "late auto-call verify", "relay refuse-aloud voice-info"})
    {
        // HasFailure stays true for the rest of the test, so the first failure ends the remaining
        // seeds and those of the later settings too.
        for (unsigned uSeed = 1; uSeed <= 5 && !HasFailure(); ++uSeed)
        {
            // Adds the settings to the message of a failure inside this block, including one from
            // the bench's destructor, since the bench is declared later and therefore dies first.
            SCOPED_TRACE(pszSettings);
            CExchangeBench bench(pszSettings);
            // The steps are passed as a function, not as a list, because they depend on whether
            // the line is seized and waiting for current, which changes as the run goes on.
            bench.PlayAtRandom(uSeed, [&] { return bench.GetPossibleSteps(); });
            bench.ComeToRest();
            // A line that is verifying goes on hook once current flows, as in FindsItsCableOut.
            // The wait equals the longest timeout of the bench, 300000 ms, so that a call still
            // held by one of those timers runs out as well.
            bench.Play("current, wait 300000");
            EXPECT_TRUE(bench.IsIdle());
        }
    }
}

// GetName supplies the names of the tests, which googletest wants unique and made of letters,
// digits and underscores, so a new script needs a name of that kind.
INSTANTIATE_TEST_SUITE_P(All, NetworkLine, testing::ValuesIn(ms_astSCRIPTS), SLineScript::GetName);

} // namespace JxTech
