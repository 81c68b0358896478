/*
 * Drives the Q.931 call states with scripts in which every line gives an input and the exact
 * messages that must follow it, in order. An empty right side demands silence, which shows that an
 * input is ignored or that a timer no longer runs. Waits that stop one millisecond short pin down
 * the length of a timer. A new CCallScript starts from nothing, while chained Play() calls go on
 * with the same call, often after one of the two shared openings that lead to an active call. In a
 * Status, 14 01 0a reports the active state and 14 01 00 that there is no call.
 */
#include "CCallScript.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

const CIsdnInterfaceInfo g_user = MakeLine(false, false);
const CIsdnInterfaceInfo g_network = MakeLine(true, false);

// The user side acknowledges the Connect by itself, so the call is active after these two lines.
constexpr char szUSER_CALLS[] = R"(
    Setup Request                => > Setup
    < Connect                    => Setup Confirm; > Connect Acknowledge)";

// The Setup needs the element 04 03 80 90 a3; without it the answer is cause 96 with the
// diagnostic 04, as KeepsNothingOfStrayMessages shows.
constexpr char szNETWORK_IS_CALLED[] = R"(
    < Setup | 04 03 80 90 a3     => Setup Indication
    Proceeding Request           => > Call Proceeding
    Setup Response               => > Connect
    < Connect Acknowledge        =>)";

} // namespace

// Digits go out only once the network has asked for them with Setup Acknowledge; the Info Request
// before it sends nothing. Alerting ends the 120000 ms limit that follows Call Proceeding, or the
// wait of 180000 ms would clear the call instead of just reporting T301. That timeout leaves the
// decision to the service, and a late Connect still succeeds.
TEST(CIsdnState, UserCallsDigitByDigit)
{
    CCallScript(g_user).Play(R"(
        Setup Request               => > Setup
        Info Request                =>
        < Setup Acknowledge         => More Info Indication
        Info Request                => > Information
        wait 60000                  =>
        < Call Proceeding           => Proceeding Indication
        < Alerting                  => Alerting Indication
        wait 180000                 => Timeout Indication T301
        < Connect                   => Setup Confirm (0); > Connect Acknowledge
        Disconnect Request #16      => > Disconnect #16
        < Release #16               => Release Indication #16; > Release Complete #16
        calls                       => 0)");
}

// A repeated Setup with the same reference is taken for a copy and stays silent. T302 runs 15000
// ms and starts again with each Information: 14000 + 14999 ms pass without a timeout because the
// second wait counts from the digits, and one more millisecond ends it. The call survives the
// timeout and can still alert and connect.
TEST(CIsdnState, NetworkIsCalledDigitByDigit)
{
    CCallScript(g_network).Play(R"(
        < Setup | 04 03 80 90 a3    => Setup Indication
        < Setup | 04 03 80 90 a3    =>
        Disconnect Request #16      =>
        More Info Request           => > Setup Acknowledge
        wait 14000                  =>
        < Information | 70 02 80 31 => Info Indication
        wait 14999                  =>
        wait 1                      => Timeout Indication T302
        Alerting Request            => > Alerting
        Setup Response              => > Connect
        < Disconnect #16            => Disconnect Indication #16
        Release Request #16         => > Release #16
        < Release Complete          => Release Confirm (0)
        calls                       => 0)");
}

TEST(CIsdnState, NetworkCallsAndUserIsCalled)
{
    // The network side leaves the Connect Acknowledge to the service, which sends it with Setup
    // Complete Request; the user side sends it at once. The long wait shows that no timer is left
    // in an active call.
    CCallScript(g_network).Play(R"(
        Setup Request               => > Setup
        < Call Proceeding           => Proceeding Indication
        < Alerting                  => Alerting Indication
        < Connect                   => Setup Confirm
        Setup Complete Request      => > Connect Acknowledge
        wait 600000                 =>
        < Status Enquiry            => > Status #30 | 14 01 0a)");
    // After the refusal the call is gone at once, so the same reference can open a new one in the
    // next Setup.
    CCallScript(g_user).Play(R"(
        < Setup | 04 03 80 90 a3    => Setup Indication
        Reject Request #17          => > Release Complete #17
        calls                       => 0
        < Setup | 04 03 80 90 a3    => Setup Indication
        Alerting Request            => > Alerting
        Setup Response              => > Connect
        < Connect Acknowledge       => Setup Complete Indication (0)
        wait 600000                 =>)");
}

// Walks through the timers one after the other, reusing the reference as soon as a call has ended.
// A Setup is repeated after 4000 ms and given up after 4000 more. Proceeding allows 120000 ms, a
// Disconnect 30000 and a Release 4000, sent twice, so that 8000 ms end in Release Confirm (1).
// Where cause 102 has a diagnostic, it is the number of the timer in ASCII: 33 30 35 goes with
// T305. The Call Proceeding without the element 18 is answered with a Status and leaves the call
// in state 1.
TEST(CIsdnState, EndsEveryCallWhosePeerFallsSilent)
{
    CCallScript(g_user).Play(R"(
        Setup Request               => > Setup
        wait 3999                   =>
        wait 1                      => > Setup
        wait 4000                   => > Release Complete #102 [33 30 33]; Release Indication #18
        calls                       => 0
        Setup Request               => > Setup
        < Call Proceeding           => > Status #96 [18] | 14 01 01
        < Call Proceeding | 18 01 89 => Proceeding Indication
        wait 120000                 => Release Indication #102; > Disconnect #102 [33 31 30]
        wait 30000                  => > Release #102 [33 31 30] #102 [33 30 35]; Timeout Indication T305
        wait 8000                   => > Release #102 [33 31 30] #102 [33 30 35]; Release Confirm (1)
        < Setup | 04 03 80 90 a3    => Setup Indication
        Setup Response              => > Connect
        wait 4000                   => Timeout Indication T313; > Disconnect #16)");
    // One wait covers both periods of 4000 ms. The network side then sends a Disconnect where the
    // user side ends with Release Complete.
    CCallScript(g_network).Play(R"(
        Setup Request               => > Setup
        wait 8000                   => > Setup; > Disconnect #102 [33 30 33]; Disconnect Indication #18)");
    // With the element 1e 02 80 88 in its Disconnect the network side reports T306, and its
    // Release adds cause 102 without a diagnostic.
    CCallScript(g_network).Play(szNETWORK_IS_CALLED).Play(R"(
        Disconnect Request #17 | 1e 02 80 88 => > Disconnect #17 | 1e 02 80 88
        wait 30000                  => > Release #17 #102; Timeout Indication T306)");
}

// A Disconnect counts as an answer to the Setup, so the Setup is not repeated after 4000 ms. The
// call then stays until the service releases it; nothing is sent to the peer on its own account.
TEST(CIsdnState, TakesADisconnectAsTheOnlyAnswer)
{
    CCallScript(g_user).Play(R"(
        Setup Request                   => > Setup
        < Disconnect #17 | 1e 02 82 88  => Disconnect Indication #17
        wait 600000                     =>
        Release Request #16             => > Release #16)");
}

// When the Disconnects cross, each side goes on to Release, with the cause that it gave first. A
// second Disconnect changes nothing. The peer's Release serves as the answer to our own, so the
// call ends without a Release Complete.
TEST(CIsdnState, ClearsWhenBothSidesDoAtOnce)
{
    CCallScript(g_user).Play(szUSER_CALLS).Play(R"(
        Disconnect Request #16      => > Disconnect #16
        < Disconnect #17            => > Release #16
        < Disconnect #17            =>
        < Release #17               => Release Confirm (0) #17
        calls                       => 0)");
}

// The service may refuse before it has read the Disconnect Indication. Either refusal then has to
// go out as a Release, since the peer is already clearing, and the Release Request that the
// service sends for the indication must not send a second one.
TEST(CIsdnState, AnswersACallerWhoseDisconnectCrossesItsRefusal)
{
    for (const CIsdnInterfaceInfo& rSide : {g_user, g_network})
    {
        for (const char* pszRefusal :
             {"Reject Request #17     => > Release #17", "Disconnect Request #17 => > Release #17"})
        {
            CCallScript(rSide)
                .Play(R"(
                    < Setup | 04 03 80 90 a3 => Setup Indication
                    < Disconnect #16         => Disconnect Indication #16)")
                .Play(pszRefusal)
                .Play(R"(
                    Release Request #16      =>
                    < Release Complete       => Release Confirm (0)
                    calls                    => 0)");
        }
    }
}

TEST(CIsdnState, AnswersWhatDoesNotFitTheActiveCall)
{
    // Each entry starts from a fresh active call. A message that does not fit gets a Status and
    // the call stays. The element 7e is not taken, and the reply names it with cause 99 while the
    // clearing goes on. A Status from the peer is compared with our state: 0a agrees, 01 leads to
    // a Release, and 00 drops the call without a message. "<!" keeps the script from turning the
    // call to inbound, so that Setup and Resume hit the active call itself.
    for (const char* pszScript : {
             "< Alerting                 => > Status #101 | 14 01 0a",
             "< Segment                  => > Status #97 | 14 01 0a",
             "< Restart | 79 01 87       => > Status #98 | 14 01 0a",
             "< User Information         => > Status #97 [20] | 14 01 0a",
             "< Notify                   => > Status #96 [27] | 14 01 0a",
             "< Notify | 27 01 80        => Notify Indication",
             "< Facility                 => > Status #97 [62] | 14 01 0a",
             "< Disconnect               => Disconnect Indication",
             "< Disconnect #16 | 7e 01 04 => > Release #99 [7e]; Release Indication #16",
             "< Release | 7e 01 04       => > Release Complete #99 [7e]; Release Indication\ncalls => 0",
             "< Status #30 | 14 01 0a    => Status Indication (0) #30",
             "< Status #30 | 14 01 01    => Status Indication (1); Release Indication #101; > Release #101",
             "< Status #30 | 14 01 00    => Status Indication (1); Release Indication #41\ncalls => 0",
             "<! Setup                   =>\ncalls => 1",
             "<! Resume                  =>\ncalls => 1",
             "Setup Request              =>\ncalls => 1",
             "Q.931 Restart Request      =>\ncalls => 0",
         })
    {
        CCallScript(g_user).Play(szUSER_CALLS).Play(pszScript);
    }
}

TEST(CIsdnState, KeepsNothingOfStrayMessages)
{
    // What a stray gets depends on its kind: silence, a refusal, a Status with state 0, or a
    // Release. A Release leaves an entry behind until the peer answers or 8000 ms have passed,
    // which is why two entries go on with a second line before the calls are counted.
    for (const char* pszScript : {
             "< Release Complete         =>",
             "< Status #30 | 14 01 00    =>",
             "< Notify | 27 01 80        =>",
             "< Notify                   => > Status #96 [27] | 14 01 00",
             "< Hold                     => > Hold Reject #101",
             "< Status Enquiry           => > Status #30 | 14 01 00",
             "< Release                  => > Release Complete #81",
             "< Setup                    => > Release Complete #96 [04]; Release Indication",
             "< Connect                  => > Release #81\nwait 8000 => > Release #81; Release Confirm (1)",
             "< Status #30 | 14 01 0a    => > Release #101\n< Release Complete => Release Confirm (0)",
             "Alerting Request           =>",
         })
    {
        CCallScript(g_network).Play(pszScript).Play("calls => 0");
    }
    // On a primary rate line the same Status Enquiry is refused with cause 81, not answered with a
    // Status.
    CCallScript(MakeLine(true, false, eSWITCH_DSS1_PRI)).Play("< Status Enquiry => > Release Complete #81");
}

// Each stray Connect makes an entry that waits for its Release Complete. Of the 999 only 256
// remain, and a real Setup must still get through. The loop leaves the reference at 1000, which no
// stray has used, so the last script opens a new call.
TEST(CIsdnState, LeavesRoomForCallsInAFloodOfStrays)
{
    CCallScript script(MakeLine(true, false, eSWITCH_DSS1_PRI));
    for (script.m_handle.m_nCallRef = 1; script.m_handle.m_nCallRef < 1000; ++script.m_handle.m_nCallRef)
    {
        script.Do("< Connect");
    }
    script.Play("calls => 256").Play(szNETWORK_IS_CALLED);
}

// The stray's entry still waits for its Release to be answered when the service takes the same
// reference. The new call must replace it together with its timer: the 60000 ms would otherwise
// bring a second Release and a Release Confirm.
TEST(CIsdnState, TakesTheReferenceOfAStrayForANewCall)
{
    CCallScript(g_user).Play("< Alerting => > Release #81").Play(szUSER_CALLS).Play("wait 60000 =>\ncalls => 1");
}

TEST(CIsdnState, ReleasesACallOnALineThatItDoesNotHave)
{
    CCallScript script(g_user);
    // Only one interface is registered, so no line has this number, and the refusal goes straight
    // back to the service.
    script.m_handle.m_nIfNum = 3;
    script.Play("Setup Request => Release Indication #38");
}

TEST(CIsdnState, CarriesAnActiveCallOverOneFailureOfItsLink)
{
    // A link that returns, by either side's doing, is followed by a Status with the state of the
    // call, so that the peer can compare. Its return also allows the next failure to be survived.
    // Two failures with no return between them end the call.
    CCallScript(g_user).Play(szUSER_CALLS).Play(R"(
        link down                   => > link
        link back                   => > Status #31 | 14 01 0a; Data link Up (0)
        link down                   => > link
        link up                     => > Status #31 | 14 01 0a; Data link Up (0)
        wait 60000                  =>
        link down                   => > link
        link down                   => Release Indication #38; > link; Data Link Down)");
    // The link has 30000 ms to return. A call still being dialled gets no such grace: the return
    // of the link clears it with cause 41.
    CCallScript(g_user).Play(szUSER_CALLS).Play(R"(
        link down                   => > link
        wait 30000                  => Release Indication #38
        Setup Request               => > Setup
        < Setup Acknowledge         => More Info Indication
        link up                     => Disconnect Indication; > Disconnect #41; Data link Up (0))");
}

// No link has been reported up before it fails, so the Setups are not sent again, unlike in the
// next test. The three calls, with references 1 to 3, end with one indication each, and no new
// link is asked for, as none of them is active.
TEST(CIsdnState, ClearsAllOtherCallsOfAFailedLink)
{
    CCallScript script(g_user);
    for (script.m_handle.m_nCallRef = 1; script.m_handle.m_nCallRef <= 3; ++script.m_handle.m_nCallRef)
    {
        script.Do("Setup Request");
    }
    script.Play("link down => Release Indication #38; Release Indication #38; Release Indication #38; Data Link Down");
}

// Once the link was up, its first failure repeats the Setup at once and starts the 4000 ms anew:
// the second wait reaches 6000 ms after the first Setup and stays silent. This is granted once; a
// further failure releases the call.
TEST(CIsdnState, SendsTheSetupOnceMoreThatHasCrossedTheReleaseOfAnIdleLink)
{
    for (const CIsdnInterfaceInfo& rSide : {g_user, g_network})
    {
        CCallScript(rSide).Play(R"(
            link back                    => Data link Up (0)
            Setup Request                => > Setup
            wait 3000                    =>
            link down                    => > Setup
            wait 3000                    =>
            link back                    => Data link Up (0)
            < Call Proceeding | 18 01 89 => Proceeding Indication)");
        CCallScript(rSide).Play(R"(
            link up                      => Data link Up (0)
            Setup Request                => > Setup
            link down                    => > Setup
            link down                    => Release Indication #38; Data Link Down)");
    }
}

// The repeated Setup goes to the TEI of the link that came up last, so the call moves from 64 to
// 65 without the service noticing.
TEST(CIsdnState, FollowsATerminalsNewTei)
{
    CCallScript(MakeLine(false, true)).Play(R"(
        link back 64                => Data link Up (64)
        Setup Request               => >64 Setup
        link back 65                => Data link Up (65)
        wait 4000                   => >65 Setup
        <65 Connect                 => Setup Confirm; >65 Connect Acknowledge
        link down 65                => >65 link)");
}

// Only a Setup to the group, TEI 127, is checked against the numbers. 31 33 is "13" and leaves no
// trace, not even a refusal, since another terminal may own it; 31 32 is "12" and is offered, with
// the answer sent on TEI 64. A Setup without a number, or one sent to TEI 64 itself, is offered as
// well.
TEST(CIsdnState, TerminalTakesOnlyCallsForItsNumbers)
{
    CIsdnInterfaceInfo info = MakeLine(false, true);
    info.m_vecMsns = {"", "12"};
    info.m_nTei = 64;
    for (const char* pszScript : {
             "<127 Setup | 04 03 80 90 a3 70 03 80 31 33 =>\ncalls => 0",
             "<127 Setup | 04 03 80 90 a3 70 03 80 31 32 => Setup Indication\nAlerting Request => >64 Alerting",
             "<127 Setup | 04 03 80 90 a3                => Setup Indication",
             "<64 Setup | 04 03 80 90 a3 70 03 80 31 33  => Setup Indication",
         })
    {
        CCallScript(info).Play(pszScript);
    }
}

TEST(CIsdnState, IgnoresSetupsWhileChannelsRestart)
{
    CCallScript script(g_network);
    // A Restart uses the global call reference 0, not that of a call. The service has not answered
    // it when the Setup arrives.
    script.m_handle = {0, 0, eISDN_INBOUND};
    script.Do("< Restart | 18 01 89 79 01 80");
    script.m_handle.m_nCallRef = 1;
    script.Play("< Setup | 04 03 80 90 a3 =>\ncalls => 0");
}

// Differs from the DSS1 network side in that it acknowledges a Connect by itself, releases without
// a Disconnect before it, and sends nothing for Info and Notify Requests in the active call. Hold
// is unknown here, and the diagnostic 24 is the type of that message.
TEST(CIsdnState, DiffersUnderQsig)
{
    CCallScript(MakeLine(true, false, eSWITCH_QSIG)).Play(R"(
        Setup Request               => > Setup
        Release Request #16         => > Release #16
        < Release Complete          => Release Confirm (0)
        Setup Request               => > Setup
        < Alerting                  => Alerting Indication
        wait 180000                 => Timeout Indication T301
        < Connect                   => Setup Confirm (0); > Connect Acknowledge
        Info Request                =>
        Notify Request              =>
        Progress Request            => > Progress
        < Hold                      => > Status #97 [24] | 14 01 0a)");
}

TEST(CIsdnState, KnowsHoldingOnlyInDss1)
{
    CCallScript(MakeLine(false, false, eSWITCH_NI2)).Play(szUSER_CALLS).Play(R"(
        < Hold                      => > Status #97 [24] | 14 01 0a)");
}

// A refused Suspend leaves the call active, so it can be tried again; an acknowledged one removes
// it, and Resume then begins a new call. The network side offers a Resume to the service but
// declines a Suspend by itself.
TEST(CIsdnState, SuspendsAndResumes)
{
    CCallScript(g_user).Play(szUSER_CALLS).Play(R"(
        Suspend Request             => > Suspend
        < Suspend Reject #29        => Suspend Confirm (1) #29
        Suspend Request             => > Suspend
        < Suspend Acknowledge       => Suspend Confirm (0)
        calls                       => 0
        Resume Request              => > Resume
        < Resume Acknowledge | 18 01 89 => Resume Confirm (0))");
    CCallScript(g_network).Play(R"(
        < Resume                    => Resume Indication
        Reject Request #29          => > Resume Reject #29
        calls                       => 0
        < Resume                    => Resume Indication
        Resume Response             => > Resume Acknowledge
        < Suspend                   => > Suspend Reject #97)");
}

// Requests that do not fit the hold state are refused with cause 101 when they come from the peer.
// When both sides retrieve at once, the network side ignores the peer's message, while the user
// side gives way and passes it to the service. When both hold at once, the network side gives way
// too, and its own request then no longer times out. Clearing the call first aborts what is still
// open.
TEST(CIsdnHoldState, HoldsAndRetrievesAtEitherSidesRequest)
{
    CCallScript(g_network).Play(szNETWORK_IS_CALLED).Play(R"(
        < Retrieve                  => > Retrieve Reject #101
        < Hold                      => Hold Indication
        < Hold                      => > Hold Reject #101
        Hold Confirm                => > Hold Acknowledge
        Hold Request                =>
        Retrieve Request            => > Retrieve
        < Retrieve                  =>
        wait 3999                   => Retrieve Reject
        < Retrieve                  => Retrieve Indication
        Retrieve Confirm            => > Retrieve Acknowledge
        Hold Request                => > Hold
        < Hold                      => Hold Indication
        wait 4000                   =>
        Disconnect Request #16      => Abort Indication; > Disconnect #16
        < Hold                      =>)");
    // A user may not hold before Alerting, so the first request is refused locally and nothing is
    // sent.
    CCallScript(g_user).Play(R"(
        Setup Request               => > Setup
        Hold Request                => Hold Reject
        < Alerting                  => Alerting Indication
        < Hold                      => > Hold Reject #101
        Hold Request                => > Hold
        wait 4000                   => Hold Reject
        Hold Request                => > Hold
        < Hold Acknowledge          => Hold Confirm
        Retrieve Request            => > Retrieve
        < Retrieve                  => Retrieve Indication
        Retrieve Reject #34         => > Retrieve Reject #34
        < Disconnect #16            => Abort Indication; Disconnect Indication #16)");
}

} // namespace JxTech
