/*
 * Plays whole telephone conversations against an analog line interface and checks what the line
 * does after the steps. In a script line the steps stand before the '>', separated by commas, and
 * what they must cause stands behind it. A '>' with nothing after it expects nothing to happen,
 * while a line without one lists no result, as where "lift, keys 22" prepares the next line. Calls
 * get the letters A, B, C in the order in which they come up, whoever places them. The tables feed
 * one parameterized test on a CPhoneBench; another test plays random steps and then expects a
 * usable line.
 */
#include "CPhoneBench.h"

namespace JxTech
{

namespace
{

// Without "digits" a flash acts at once, and the situation chooses what it does: after
// strTWO_CALLS it begins a conference, after strWAITING_TAKEN it swaps the two calls, and in
// strCONFERENCE it drops B, who was called last. Hanging up depends on the situation too: after
// strTWO_CALLS it transfers A to B, but in AFlashSwapsThem it releases the active A and rings for
// the held B.
constexpr char szSERVICES[] = "hold waiting second blind attended conference";
// The word "digits" reaches the interface through CPhoneBench::IsFxsFeatureEnabled. With two calls
// a flash then mutes the channel, gives a dial tone and waits for a key: 1 releases the active
// call and resumes the held one, 2 swaps or takes a conference apart, 3 joins the parties and 4
// transfers. Key 9, a second flash or a timeout leaves the calls as they were, so
// DigitsChooseTheCommand expects the same four notes for each of them.
constexpr char szBY_DIGIT[] = "hold waiting second blind attended conference digits";

// One answered call from A. The newline at the end belongs to the string: the scripts below append
// their next steps directly, and without it "lift" and "flash" would run into one word. The
// strings that follow are built from this one while the program starts, so it must stay defined
// before them and before the tables.
const std::string strTALKING = "A calls, lift\n";
// The flash asks A to hold, and "A agrees" is the far end's answer to that request; the number 22
// is keyed after it. TheSecondCallEnds shows the notes on the way: A hold, tone Stutter Dial,
// silence, B setup 22 from 1001. The settings need both "hold" and "second" for this.
const std::string strTWO_CALLS = strTALKING + "flash, A agrees, keys 22, B answers\n"; // A is held.
// Here too A is held and B is active, but B came in as a waiting call and was taken by the flash
// instead of being dialled. That difference counts: with szSERVICES the next flash swaps the
// calls, though "conference" is among the settings.
const std::string strWAITING_TAKEN = strTALKING + "B calls, flash, A agrees\n";
// The parties join one after the other, and the order of the answers follows from that. The flash
// reserves the second channel and asks B to mix on channel 3; when B agrees, A is asked to mix on
// channel 9; when A agrees, the mixing starts. APartyLeaves checks these notes step by step. It
// needs settings without "digits", since the flash must act by itself.
const std::string strCONFERENCE = strTWO_CALLS + "flash, B agrees, A agrees\n";
// The same conference for settings with "digits", where the flash alone would just wait for a
// command and key 3 gives it. The order of the answers is the same, B before A, and so are the
// channels, 3 for B and 9 for A.
const std::string strCONFERENCE_BY_DIGIT = strTWO_CALLS + "flash, keys 3, B agrees, A agrees\n";

// clang-format off
const SLineScript ms_astPLAIN_CALLS[] = {
    {"RingsAndIsAnswered", "watch", R"(
        A calls name=Ann    > channel, in use, state 1, A ringing, ring 555 Ann
        B calls             > B release 17
        lift                > A connect, no ring
        keys 5              > A digit 5
        B answers, B sends 1, B holds, B releases >
        hangup              > A release 16, unused, state 0, no channel)"},
    {"CallsAndIsLeft", "drop-ms=700", R"(
        lift                > channel, tone Dial
        keys 22             > silence, A setup 22 from 1001
        A rings, A rings    > tone Ringback
        A progresses mutely >
        A progresses        > silence
        A answers           >
        A releases          > power off
        wait 699            >
        wait 1              > power on, tone Busy
        wait 30000          > silence
        flash               > tone Dial)"},
    {"TellsWhyACallFailed", "", R"(
        lift, keys 22
        A releases 17       > tone Busy
        hangup, lift, keys 22
        B releases 1        > tone Special Information
        hangup, lift, keys 22
        C releases 41       > tone Network Congestion
        hangup              > silence, no channel)"},
    {"ShowsWhatTheDisplayMay", "", R"(
        A calls pi=restricted name=Ann dr=//127.0.0.1/Bellcore-dr3 > channel, A ringing, ring4 P Private
        A releases          > no ring, no channel
        B calls dr=x from=)" + std::string(1000, '1') + " name=" + std::string(1000, 'n') +
        " > channel, B ringing, ring " + std::string(20, '1') + ' ' + std::string(50, 'n')},
    {"PlaysRingbackToACallerOfItsOwn", "inband", R"(
        A calls             > channel, A progress, ring 555, tone for the far end
        A releases          > silence, no ring, no channel
        B calls group       > channel, B ringing, ring 555)"},
    {"KeepsNoChannelForACallThatIsGone", "", "A calls gone > channel, no channel"},
    {"IsLiftedTooLateForItsRingGroup", "", R"(
        A calls group, A leaves, lift
        A releases          > power off)"},
    {"WaitsForAChannel", "full", R"(
        A calls             > A release 34
        set forward-no-answer, B calls > B release 34 to 701 as cfnr
        lift, wait 5000     >
        unset full, wait 1000 > channel, tone Dial)"},
    {"Forwards", "forward forward-busy forward-no-answer no-answer-ms=20000 cancel-ms=30000", R"(
        A calls             > A release 21 to 700 as cfu
        unset forward, B calls, wait 19999
        C calls             > C release 17 to 702 as cfb
        wait 1              > B release 18 to 701 as cfnr, no ring, no channel
        unset forward-no-answer, D calls, wait 29999
        wait 1              > D release 19, no ring, no channel)"},
    {"SoundsTheFarEndsDigitsInPieces", "", strTALKING + R"(
        A sends 12_3, A sends 4 > dial 12
        dialled, wait 999   >
        wait 1              > dial 34
        dialled, A sends )" + std::string(1000, '7') + " > dial " + std::string(19, '7') + R"(
        dialled, wait 1000  > dial )" + std::string(19, '7') + R"(
        hangup              > A release 16, stop dialling, no channel
        B calls, lift
        dialled, wait 5000  >)"},
    {"KeepsNoEndlessQueueOfDigits", "", strTALKING + "A sends 1, A sends 2" + std::string(4000, '_') + R"(
        A sends )" + std::string(100, '3') + R"(, A sends 4 >
        dialled             > dial 2
        dialled, wait 4000000 > dial 4)"},
    {"LetsTheCalledUserTakeTheCallBack", "hangup-ms=5000", strTALKING + R"(
        hangup, wait 4999, lift, wait 9000 >
        hangup, wait 5000   > A release 16, no channel
        lift, keys 22, B answers
        hangup              > B release 16, no channel)"},
    {"ReversesTheLineInConversation", "supervision=3", R"(
        A calls
        lift                > A connect, no ring, reversed
        A releases          > straight)"},
    {"ReversesTheLineAtRest", "supervision=2", R"(
        lift                > channel, straight, tone Dial
        hangup              > silence, reversed, no channel)"},
    {"RelaysTheFlash", "flash-relay", strTALKING + "flash > A flash"},
    {"IsHeldByTheFarEnd", szSERVICES, strTALKING + R"(
        A holds, A holds    > tone Hold
        A announces 77      > silence, beep 77
        A unannounces       > silence, tone Hold
        A resumes           > silence
        hangup, set music, B calls, lift
        B holds             > music
        B releases          > no music, power off)"},
    {"SetsTheLamp", "lamp message-tone notes", R"(
        lamp-sent           > no channel
        message waits       > note 15, channel, lamp on
        lamp-sent badly     > no channel
        wait 5000           > channel, lamp on
        wait 5000           > no channel
        wait 1795000        > channel, lamp on
        lift                > tone Message Waiting Indicator
        unset lamp, hangup  > silence, lamp off
        lamp-sent, wait 3600000 > no channel)"},
    {"TakesServiceCodes", szSERVICES, R"(
        lift, keys *042
        keys 2              > forward on busy to 22, tone Confirmation
        hangup, lift, keys *0
        keys 3              > forward on no answer off, tone Confirmation
        hangup, lift, keys *0622, A answers
        B calls             > B release 17
        hangup, C calls, lift
        D calls             > beep 555, D waiting)"},
    {"RefusesToForwardToWhatCannotBeSaved", "", "lift, keys *00" + std::string(127, '1') + R"(
        keys #              > forward to )" + std::string(127, '1') + R"(, tone Confirmation
        hangup, lift, keys *00)" + std::string(128, '1') + R"(
        keys #              > tone Network Congestion)"},
};

// Much here turns on who answers a request and how late. In OneWillNotResume A refuses, nothing
// follows for 999 ms, and 1 ms later A is asked again; a second refusal releases A and resumes B,
// and B is released after 60000 ms without an answer. A held caller rings back without limit,
// 600000 ms in the script, whereas a held party whom the user had called is released with 19 after
// cancel-ms: nothing but the ring at 8999, the release at 9000. The same limit applies once a held
// caller holds the line in turn.
const SLineScript ms_astTWO_CALLS[] = {
    {"AWaitingCallerGivesUp", "hold waiting notes forward-no-answer no-answer-ms=5000", strTALKING + R"(
        B calls             > beep 555, B waiting, note 7
        C calls             > C release 17
        B releases          > silence
        wait 60000          >
        D calls, wait 5000  > beep 555, D waiting, note 7, note 10, D release 18 to 701 as cfnr, silence
        E calls             > beep 555, E waiting, note 7)"},
    {"AWaitingCallOutlastsTheActiveOne", "hold waiting digits cancel-ms=9000", strTALKING + R"(
        B calls
        A releases          >
        flash, keys 2       > mute 3, tone Dial, silence, unmute 3, B connect
        wait 60000          >
        C calls, B releases
        wait 9000           > C release 19, silence, power off)"},
    {"AWaitingCallRingsAfterHangingUp", szSERVICES, strTALKING + R"(
        B calls
        hangup              > A release 16, silence, ring
        lift                > B connect, no ring)"},
    {"AHeldCallRingsBackForAsLongAsItTakes", "hold notes forward-no-answer no-answer-ms=5000 cancel-ms=9000", strTALKING + R"(
        flash               > note 0, A hold
        A agrees, hangup    > ring
        wait 600000         >
        lift                > no ring, note 1, A resume
        A agrees, keys 1    > A digit 1)"},
    {"RingsNoLongerForAHeldPartyThatMayNeverHaveAnswered", "hold notes cancel-ms=9000", R"(
        lift, keys 22, A answers, flash, A agrees
        hangup, wait 8999   > ring
        wait 1              > note 17, A release 19, no ring, no channel)"},
    {"TwoWhoHoldEachOtherDoNotRingForEver", "hold notes cancel-ms=9000", strTALKING + R"(
        flash, A agrees, hangup, wait 9000
        A holds, wait 8999  >
        wait 1              > note 17, A release 19, no ring, no channel)"},
    {"AFlashSwapsThem", szSERVICES, strWAITING_TAKEN + R"(
        flash, flash        > B hold
        B agrees            > A resume
        A agrees, keys 1    > A digit 1
        hangup              > A release 16, ring)"},
    {"OneHangsUpDuringASwap", szSERVICES, strWAITING_TAKEN + R"(
        flash, B agrees
        A releases          > B resume)"},
    {"OneWillNotResume", szSERVICES, strWAITING_TAKEN + R"(
        flash, B agrees
        A refuses, wait 999 >
        wait 1              > A resume
        A refuses           > A release 16, B resume
        wait 60000          > B release 16, power off)"},
    {"LiftsAgainBeforeTheHeldPartyHasResumed", szSERVICES, strTALKING + R"(
        flash, A agrees     > A hold, tone Stutter Dial
        flash               > silence, A resume
        hangup, lift        > ring, no ring
        A agrees, keys 1    > A digit 1)"},
    {"LiftsAgainBeforeTheOtherHolds", "hold hangup-ms=5000", strTALKING + R"(
        flash, hangup, lift > A hold
        A agrees            > A resume
        A agrees, keys 1    > A digit 1)"},
    {"OneWillNotHold", szSERVICES, strWAITING_TAKEN + R"(
        flash
        B refuses, keys 1   > B digit 1
        flash, wait 60000   > B hold, B release 16, A resume)"},
    {"ARefusedHoldTurnsTheWaitingCallerAway", szSERVICES, strTALKING + R"(
        B calls, flash
        A refuses           > B release 17)"},
    {"TheSecondCallEnds", szSERVICES, strTALKING + R"(
        flash, A agrees     > A hold, tone Stutter Dial
        keys 22, B releases 17 > silence, B setup 22 from 1001, tone Busy
        flash               > silence, A resume
        A agrees, flash, A agrees, keys 22, C answers
        C releases          > tone Busy
        A releases          > silence, power off)"},
    {"DigitsChooseTheCommand", szBY_DIGIT, strTWO_CALLS + R"(
        flash, keys 9       > mute 3, tone Dial, silence, unmute 3
        flash, flash        > mute 3, tone Dial, silence, unmute 3
        flash, flash-timeout > mute 3, tone Dial, silence, unmute 3
        keys 1              > B digit 1
        flash, press 1
        lets-go 1           > unmute 3, B release 16, A resume)"},
    {"AnEmergencyCallHasNoServices", "hold waiting bare-emergency", R"(
        lift, keys 911, A answers
        B calls             > B release 17
        B releases, flash   >
        hangup, C calls, lift
        flash               > C hold)"},
    {"HangingUpTransfers", szSERVICES, strTWO_CALLS + R"(
        hangup              > A transfer to B
        A agrees            > A release 16, B release 16 transferred, no channel)"},
    {"ARefusedTransferRingsBack", szSERVICES, strTALKING + R"(
        flash, A agrees, keys 22, B rings
        hangup              > silence, A transfer to B
        A refuses           > B release 16 transferred, ring)"},
    {"ARefusedTransferOffHookResumes", szBY_DIGIT, strTWO_CALLS + R"(
        flash, keys 4
        C calls             > C release 17
        A refuses           > B release 16 transferred, A resume)"},
    {"ANewCallLeavesATransferThatWaitsForItsTarget", szSERVICES, strTALKING + R"(
        flash, A agrees, keys 22, B rings, hangup
        C calls             > C release 17
        set forward-busy, D calls > D release 17 to 702 as cfb
        A agrees            > A release 16, B release 16 transferred, no channel)"},
    {"WhoLiftsDuringATransferHasTheHeldPartyBack", szSERVICES, strTALKING + R"(
        flash, A agrees, keys 22, B rings, hangup
        lift                > B release 16 transferred, A resume
        hangup              > ring
        lift, A agrees      > no ring
        keys 1              > A digit 1)"},
    {"WhoLiftsOnceTheTargetHasAnsweredWaitsForTheOutcome", szSERVICES, strTALKING + R"(
        flash, A agrees, keys 22, hangup
        B answers, lift     >
        A refuses           > B release 16 transferred, A resume
        A agrees, flash, A agrees, keys 22, C answers
        hangup, lift, wait 4999 > A transfer to C
        wait 1              > A release 16, C release 16 transferred, power off)"},
    {"ALineIsSoonFreeWhenNobodyTellsTheOutcome", szSERVICES, strTWO_CALLS + R"(
        hangup, B releases, wait 4999 > A transfer to B
        wait 1              > A release 16, no channel)"},
    {"AnAnswerMayCrossTheLifting", szSERVICES, strTALKING + R"(
        flash, A agrees, keys 22, hangup
        lift                > B release 16 transferred, A resume
        A is-transferred    > power off, A release 16)"},
    {"IsTransferredByTheFarEnd", szSERVICES, strTALKING + R"(
        A holds
        A transfers 33      > silence, B setup 33 from
        B rings             > tone Ringback
        B releases 17       > A no transfer, silence, tone Hold
        A transfers 44, C rings
        C answers           > A release 16 transferred, silence
        C transfers 55
        hangup              > C release 16, D release 16, no channel)"},
    {"AWaitingCallerOutlastsATransferThatFails", "hold waiting cancel-ms=9000", strTALKING + R"(
        B calls, A transfers 33, wait 60000
        C releases          > A no transfer, beep
        wait 9000           > B release 19, silence)"},
};

// The second channel is taken for a conference on the unit itself and must come back however it
// ends. When B leaves, A is first moved from channel 9 to 3, and the second channel is freed after
// A has agreed; freeing it earlier would cut A off. Without a free channel, "set full", the flash
// swaps the calls instead. With "server" there is no second channel: call C goes to the server, B
// and then A are transferred to sip:room, and C remains as the user's own call. If C fails with
// 17, A is resumed.
const SLineScript ms_astCONFERENCES[] = {
    {"APartyLeaves", szSERVICES, strTWO_CALLS + R"(
        flash               > second channel, B mixed on 3
        B agrees            > A mixed on 9
        A agrees            > mix
        keys 1              > B digit 1, A digit 1
        B releases          > no mix, A alone on 3
        A agrees            > no second channel)"},
    {"AFlashDropsThePartyCalledLast", szSERVICES, strCONFERENCE + "flash > B release 16, no mix, A alone on 3"},
    {"APartyLeavesWhileTheOtherJoins", szSERVICES, strTWO_CALLS + R"(
        flash, B agrees, B releases
        A agrees            > A alone on 3
        A agrees, keys 1    > no second channel, A digit 1)"},
    {"APartyWillNotJoin", szSERVICES, strTWO_CALLS + R"(
        flash, B agrees
        A refuses           > B alone on 3
        B agrees, B releases > no second channel, tone Busy)"},
    {"WithoutAChannelAFlashSwaps", szSERVICES, strTWO_CALLS + "set full, flash > B hold"},
    {"IsTakenApartAgain", szBY_DIGIT, strCONFERENCE_BY_DIGIT + R"(
        flash, keys 2       > mute 3, mute 9, tone Dial, silence, unmute 3, unmute 9, no mix, A hold
        A agrees            > A quiet on 3
        A agrees            > B alone on 3
        B agrees, keys 1    > no second channel, B digit 1)"},
    {"HangingUpEndsIt", szBY_DIGIT, strCONFERENCE_BY_DIGIT + R"(
        hangup              > B release 16, A release 16, no mix, no second channel, no channel)"},
    {"ATransferGoesOnAfterHangingUp", szBY_DIGIT, strCONFERENCE_BY_DIGIT + R"(
        flash, keys 4
        hangup              >
        A agrees            > no second channel, A transfer to B)"},
    {"LiftingAgainTooSoonEndsBoth", szSERVICES, strCONFERENCE + R"(
        hangup              > no mix, A quiet on 3
        lift                > A release 16, B release 16, no second channel, tone Dial)"},
    {"AServerTakesAllParties", "hold second server", strTWO_CALLS + R"(
        flash, B agrees     > B hold, C setup server from 1001
        C answers           > B transfer to sip:room
        B agrees            > B release 16, A transfer to sip:room, A release 16
        flash, C agrees, keys 33, D answers
        flash, D agrees     > D hold, C resume
        C agrees            > D transfer to sip:room, D release 16)"},
    {"APartyLeavesOnTheWayToTheServer", "hold second server", strTWO_CALLS + R"(
        flash, B agrees, C answers, A releases
        B agrees, keys 1    > B release 16, C digit 1)"},
    {"TheServerFails", "hold second server", strTWO_CALLS + R"(
        flash, B agrees
        C releases 17       > A resume
        A agrees, flash, A agrees, D answers
        A refuses           > D release 16, B resume)"},
};

// "complete" tells the line that the watched party is free, and "poll" makes the line call that
// party to find out. In Expires no channel is free at first; the line tries again after 60000 ms,
// so nothing comes at 59999 and ring3 comes 1 ms later, and an unanswered ring ends after another
// 60000 ms. A poll lasts 60000 ms at most before it is reported unanswered. A second poll during
// the first is abandoned at once, and an incoming call or a "complete" ends a running poll, since
// they need the line.
const SLineScript ms_astCALL_COMPLETIONS[] = {
    {"IsAskedForDuringTheBusyTone", "", R"(
        lift, keys 22, A releases 17
        keys *09            > silence, watch 22 at default busy, tone Confirmation)"},
    {"IsAskedForWhileItRings", "", R"(
        lift, keys 22, A rings
        keys *10            > silence, A release 16, watch 22 at default absent, tone Confirmation)"},
    {"IsAskedForAfterHangingUp", "sound-is-busy", R"(
        lift, keys 22, A progresses, hangup, lift, keys *0
        keys 8              > watch nobody, watch 22 at default busy, tone Confirmation
        hangup, lift, keys *0
        keys 8              > tone Network Congestion)"},
    {"RingsTheUserWhenHeIsFree", "reactivate", R"(
        lift, complete
        hangup              > silence, ring3
        lift                > no ring, A setup 22 from 1001, completed
        A releases 17       > watch nobody, watch 22 at default again, tone Busy)"},
    {"Expires", "full", R"(
        complete, unset full, wait 59999 >
        wait 1              > channel, ring3
        wait 60000          > completion expired, no ring, no channel)"},
    {"APollFindsThePartyFree", "", R"(
        poll                > channel, A setup 22 from 1001
        poll                > poll abandoned
        A progresses        >
        A rings             > ring3
        A answers           > tone for the far end
        lift, keys 1        > silence, no ring, completed, A digit 1)"},
    {"AnExecutionOvertakesThePoll", "", R"(
        poll, A rings, complete
        lift                > no ring, A release 16, poll abandoned, B setup 22 from 1001, completed)"},
    {"APollFails", "", R"(
        poll
        A releases 17       > poll busy, no channel
        poll
        wait 60000          > B release 16, poll unanswered, no channel
        poll, C rings
        cancel              > C release 16, poll cancelled, no ring, no channel
        poll, D rings
        D releases          > completion deactivated, no ring, no channel
        poll
        F calls             > E release 16, poll abandoned, F ringing, ring 555
        poll                > poll abandoned)"},
};

// A line that has just been enabled needs 2000 ms before it gives a dial tone, and until then it
// refuses calls with 17. A gentle lock lets the present call go on, so key 1 still reaches A, and
// takes hold when the user hangs up; "lock now" releases the calls at once. A call completion
// survives even that and rings after the unlock. The relay stays on while it is used: enabling the
// line changes nothing until "relay unused". With relay-ms=500 it is let go 500 ms after its last
// use.
const SLineScript ms_astOUT_OF_SERVICE[] = {
    {"StartsWithTheHandsetLifted", "starting", R"(
        lift, A calls       > A release 17
        wait 2000           > channel, tone Dial)"},
    {"AGentleLockWaitsForTheCall", "voice-info", strTALKING + R"(
        lock, keys 1        > A digit 1
        hangup              > A release 16, no channel
        B calls             > B release 17
        lift                > channel, tone Receiver Off Hook (ROH)
        keys 1              >
        keys *              > silence
        unlock, hangup
        lift                > channel, tone Dial)"},
    {"AForcedLockEndsAllCalls", szSERVICES, strTWO_CALLS + R"(
        lock now            > B release 16, A release 16, tone Busy, silence, power off)"},
    {"AForcedLockPutsOffACallCompletion", "", R"(
        complete
        lock now            > no ring, no channel
        unlock              > channel, ring3)"},
    {"AForcedLockEndsTheCallToATransferTarget", "", strTALKING + R"(
        A transfers 33
        lock now            > A release 16, B release 16, power off)"},
    {"ADisabledLineLosesItsPower", "power-down", R"(
        disable, wait 1999  >
        wait 1              > power off
        enable              > power on
        A calls             > channel, A ringing, ring 555)"},
    {"TheRelayIsNotTakenFromItsUser", "relay", R"(
        disable, wait 2000  > relay on
        relay used, enable  >
        relay unused        > relay off)"},
    {"TheRelayIsAskedForByACode", "relay relay-ms=500", R"(
        lift, keys *0
        press 7             >
        lets-go 7           > no channel, relay on
        wait 1999, relay used, wait 9000 >
        hangup, relay unused, wait 500 > relay off)"},
    {"CallsThatCrossTheStopAreRefused", szSERVICES, strCONFERENCE + R"(
        stop                > no mix, no second channel, B release 16, A release 16, no channel
        A releases, enable, C calls > C release 17)"},
};
// clang-format on

} // namespace

using Telephone = testing::TestWithParam<SLineScript>;

TEST_P(Telephone, Script)
{
    // The bench is a temporary object that lives until the end of this statement, so the checks in
    // its destructor still run inside the test and count against this script.
    CPhoneBench(GetParam().m_pszSettings).Play(GetParam().m_strScript);
}

// No results are listed for the random steps. What is tested is that the line survives them: after
// whatever happened, the next lift must give a channel and a dial tone, as on a fresh line.
TEST(CFxsInterface, KeepsItsSensesWhateverComesNext)
{
    // Four mixtures that lead the same steps down different paths. The first two differ in
    // "digits" alone, so a flash either acts at once or waits for a key. The third has a
    // conference server, a lamp and short times. The fourth relays the flash to the far end and
    // can forward calls, but has neither "hold" nor "waiting".
    for (const char* pszSettings :
         {szSERVICES, szBY_DIGIT, "hold waiting second server lamp cancel-ms=5000 hangup-ms=900",
          "flash-relay forward-no-answer no-answer-ms=5000 power-down sound-is-busy"})
    {
        // Seeds 1 to 5 make up to 20 runs over the four settings, and a fixed seed keeps a failing
        // run repeatable. HasFailure stays true once something failed, so the later settings are
        // skipped as well and the first failure is not buried under others.
        for (unsigned uSeed = 1; uSeed <= 5 && !HasFailure(); ++uSeed)
        {
            // Declared before the bench and therefore destroyed after it, so that a check failing
            // in the bench's destructor is still reported with the settings.
            SCOPED_TRACE(pszSettings);
            CPhoneBench bench(pszSettings);
            // The steps are handed over as a function and not as a list, because which of them
            // make sense changes with the handset: a lifted one cannot be lifted again.
            bench.PlayAtRandom(uSeed, [&] { return bench.GetPossibleSteps(); });
            // The random steps may end with the handset up or down. A second hangup would be an
            // event that no telephone sends, so an empty script is played when it is already down.
            bench.Play(bench.GetContext().m_bOffHook ? "hangup" : "");
            bench.ComeToRest();
            // Both notes are needed. A call that still held the line would keep its channel or
            // ring, and lifting would then answer it instead of giving a dial tone.
            bench.Play("lift > channel, tone Dial");
        }
    }
}

// Calls on a line with at most one party, and their clocks to the millisecond. With drop-ms=700
// the far end's release cuts the power; nothing follows for 699 ms, then 1 ms more brings the
// power back with a busy tone, which ends after 30000 ms. In SoundsTheFarEndsDigitsInPieces the
// '_' in 12_3 is a pause of 1000 ms: 12 is dialled, then 34 once the pause is over. Long strings
// of digits go out 19 at a time.
INSTANTIATE_TEST_SUITE_P(PlainCalls, Telephone, testing::ValuesIn(ms_astPLAIN_CALLS), SLineScript::GetName);
// Transfers belong to this table as well. Once the user has hung up, the outcome frees the line;
// when nobody tells it, 5000 ms do, hence the steps of 4999 and 1.
INSTANTIATE_TEST_SUITE_P(TwoCalls, Telephone, testing::ValuesIn(ms_astTWO_CALLS), SLineScript::GetName);
// A script here must name the settings that fit its opening: strCONFERENCE goes with szSERVICES
// and strCONFERENCE_BY_DIGIT with szBY_DIGIT, or the flash would mean something else.
INSTANTIATE_TEST_SUITE_P(Conference, Telephone, testing::ValuesIn(ms_astCONFERENCES), SLineScript::GetName);
// GetName supplies the last part of the test's name. GoogleTest demands that these parts differ
// within a table and hold no spaces, so a new script needs a name of its own.
INSTANTIATE_TEST_SUITE_P(CallCompletion, Telephone, testing::ValuesIn(ms_astCALL_COMPLETIONS), SLineScript::GetName);
// One script here uses "starting", which makes the bench leave out its usual 2000 ms of waiting,
// so its times count from the moment the line is enabled.
INSTANTIATE_TEST_SUITE_P(OutOfService, Telephone, testing::ValuesIn(ms_astOUT_OF_SERVICE), SLineScript::GetName);

} // namespace JxTech
