/*
 * Plays scripts of a call offered to several terminals on one bus and checks what the stack does
 * at each step. Left of the arrow stands what happens, right of it what must come of it, and
 * nothing on the right means that nothing may come. A message with < comes from the terminal of
 * that number and one with > goes to it, 127 addressing all of them at once. A number after # is
 * the cause. The scripts build on each other, as a further Play goes on with the same call.
 */
#include "CCallScript.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

const CIsdnInterfaceInfo g_bus = MakeLine(true, true);

// Leaves terminals 64 and 65 ringing, with 66 yet to be heard from, which the tests use as a
// latecomer. Only the first Alerting is indicated to the service; the one from 64 must bring
// nothing more.
constexpr char szTWO_RING[] = R"(
    Setup Request                   => >127 Setup
    <64 Call Proceeding             => Proceeding Indication
    <65 Alerting                    => Alerting Indication
    <64 Alerting                    =>)";

} // namespace

// Terminal 65 wins with its Connect. The late Connect of 66 is released at once, but 64, which
// only rang, is released when the service completes the setup. The count stays at 1 after the
// winner has gone, until 64 has answered its Release.
TEST(IsdnBroadcast, GivesTheCallToTheFirstThatAnswers)
{
    CCallScript(g_bus).Play(szTWO_RING).Play(R"(
        <65 Connect                 => Setup Confirm
        <66 Connect                 => >66 Release #26
        Setup Complete Request      => >65 Connect Acknowledge; >64 Release #26
        <66 Release Complete        =>
        <67 Alerting                => >67 Release #81
        <67 Release | 7e 01 04      =>
        <65 Release #16             => Release Indication #16; >65 Release Complete #16
        calls                       => 1
        <64 Release Complete        =>
        calls                       => 0)");
}

// The loss of the link is not reported by itself. A later Disconnect Request then ends the call in
// one step, with no message to the terminal that is away.
TEST(IsdnBroadcast, EndsAtOnceWhenItsTerminalIsAway)
{
    CCallScript(g_bus).Play(R"(
        Setup Request               => >127 Setup
        <65 Connect                 => Setup Confirm (0)
        Setup Complete Request      => >65 Connect Acknowledge
        link down 65                =>
        Disconnect Request #16      => Release Indication #16
        calls                       => 0)");
}

// The failed link must stay unreported while the call still holds on. Data Link Down is expected
// only behind the Release Indication, whether the call ends by waiting or at the service's
// request.
TEST(IsdnBroadcast, TellsThatTheLinkIsGoneWhenTheLastCallHasOutlastedIt)
{
    for (const char* pszEnd : {"wait 30000             => Release Indication #38; Data Link Down",
                               "Disconnect Request #16 => Release Indication #16; Data Link Down"})
    {
        CCallScript(g_bus)
            .Play(R"(
                link up 65             => Data link Up (65)
                Setup Request          => >127 Setup
                <65 Connect            => Setup Confirm (0)
                Setup Complete Request => >65 Connect Acknowledge
                line down              => Physical Link Down
                link down 65           =>)")
            .Play(pszEnd);
    }
}

// None of these events at a single terminal may reach the service or end the call, whether they
// come from 64, which rings, or from 66, which has not answered the Setup.
TEST(IsdnBroadcast, RingsOnWhateverOneTerminalDoes)
{
    for (const char* pszScript : {
             "<64 Disconnect #21 | 7e 01 04 => >64 Release\n<64 Release Complete =>",
             "<64 Release #21 | 7e 01 04    => >64 Release Complete",
             "link down 64                  =>",
             "<66 Release #17               => >66 Release Complete #17",
             "<66 Information               => >66 Status #101 | 14 01 07",
             "<66 Disconnect #21            => >66 Status #101 | 14 01 06",
             "<66 Status #30 | 14 01 00     =>",
             "<66 Status #30 | 14 01 01     => >66 Release #101\n<66 Release Complete =>",
             "<66 Hold                      => >66 Hold Reject #101",
             "<127 Release                  =>",
         })
    {
        // Each script is played right after the ringing and again after a wait of 6000, since the
        // outcome must not depend on whether late answers are still awaited.
        for (const char* pszBefore : {"", "wait 6000 =>"})
        {
            SCOPED_TRACE(pszScript);
            // The call must still be whole: the expiry of T301 is only reported, and 65 can take
            // the call even after that.
            CCallScript(g_bus).Play(szTWO_RING).Play(pszBefore).Play(pszScript).Play(R"(
                wait 180000             => Timeout Indication T301
                <65 Connect             => Setup Confirm)");
        }
    }
}

// A terminal that declines with cause 17 must not make the call busy for the others, whichever of
// the three messages it uses. In the last script 64 never answers its Release, and 65 can ring and
// connect all the same.
TEST(IsdnBroadcast, RingsWhereNobodyIsBusy)
{
    for (const char* pszBusy : {
             "<64 Release Complete #17      =>",
             "<64 Release #17               => >64 Release Complete #17",
             "<64 Disconnect #17            => >64 Release\n<64 Release Complete =>",
             "<64 Disconnect #17            => >64 Release",
         })
    {
        SCOPED_TRACE(pszBusy);
        CCallScript(g_bus).Play("Setup Request => >127 Setup").Play(pszBusy).Play(R"(
            <65 Alerting                => Alerting Indication
            <65 Connect                 => Setup Confirm
            Setup Complete Request      => >65 Connect Acknowledge)");
    }
}

// While late answers may still come, the end is held back: in the first script both terminals are
// gone, yet the indication waits for the 6000 to pass. In the second that time is over, so the
// Disconnect of 65 ends the call at once. The cause reported is not always that of the service or
// of the last to leave: 17 followed by 21 gives 21.
TEST(IsdnBroadcast, EndsWhenTheLastTerminalHasGone)
{
    for (const char* pszScript : {
             R"(<64 Release Complete #17    =>
                <65 Release Complete #21    =>
                wait 6000                   => Release Indication #21)",
             R"(wait 6000                   =>
                <64 Release Complete #17    =>
                <65 Disconnect #21          => Release Indication #21; >65 Release
                wait 8000                   => >65 Release)",
             R"(wait 6000                   =>
                <64 Release Complete #17    =>
                <65 Status #30 | 14 01 01   => Status Indication (1) #30; >65 Release #101
                <65 Release Complete        => Release Indication #17)",
             R"(<65 Connect                 => Setup Confirm
                <65 Release Complete #16    => Release Indication #16; >64 Release #26
                Setup Complete Request      =>
                <64 Release Complete        =>)",
             R"(Disconnect Request #16      => >64 Release #16; >65 Release #16
                <66 Alerting                => >66 Release #102
                <64 Release Complete        =>
                <65 Release Complete        =>
                <66 Release Complete        => Release Indication)",
             R"(wait 6000                   =>
                Disconnect Request #16      => >64 Release #16; >65 Release #16; Release Indication #16
                wait 8000                   => >64 Release; >65 Release)",
             R"(<65 Connect                 => Setup Confirm
                Setup Complete Request      => >65 Connect Acknowledge; >64 Release #26
                <65 Disconnect #16          => Disconnect Indication #16
                <64 Release Complete        =>
                Release Request             => >65 Release
                <65 Release Complete        => Release Confirm (0))",
             "Q.931 Restart Request         =>",
         })
    {
        // The long wait with nothing expected shows that no timer of the ended call goes on to
        // send or report something.
        CCallScript(g_bus).Play(szTWO_RING).Play(pszScript).Play("calls => 0\nwait 600000 =>");
    }
}

// With no answer at all the Setup is repeated once before the call is given up with cause 18.
// Terminals that decline do not shorten the wait. Cause 17 is passed on even when 88 follows it,
// but 88 alone is reported as 18. After a Disconnect Request the indication still comes only at
// the end of the wait, and then without a cause.
TEST(IsdnBroadcast, EndsWhenNoTerminalRings)
{
    for (const char* pszScript : {
             R"(wait 8000                   => >127 Setup; Release Indication #18
                wait 2000                   =>)",
             R"(<64 Release Complete #88    =>
                wait 6000                   => Release Indication #18)",
             R"(<64 Release Complete #17    =>
                <65 Release Complete #88    =>
                wait 6000                   => Release Indication #17)",
             R"(Disconnect Request #16      =>
                wait 6000                   => Release Indication)",
             R"(<64 Disconnect #17          => >64 Release
                <64 Release Complete        =>
                wait 6000                   => Release Indication #17)",
             R"(<64 Setup Acknowledge       => More Info Indication
                More Info Request           => >64 Information
                <64 Call Proceeding         => Proceeding Indication
                wait 10000                  => Release Indication #102; >64 Release #102 [33 31 30]
                <64 Release Complete        =>)",
             "link down 127                 => Release Indication #38; Data Link Down",
         })
    {
        CCallScript(g_bus).Play("Setup Request => >127 Setup").Play(pszScript).Play("calls => 0");
    }
}

// No call has been set up here, so the Connect belongs to none. The answer must go to 64 alone and
// not to 127, and the Release is repeated with the same cause until the terminal completes it.
TEST(IsdnBroadcast, AnswersAStrayMessageOnItsOwnLink)
{
    CCallScript(g_bus).Play(R"(
        <64 Connect                 => >64 Release #81
        wait 4000                   => >64 Release #81
        <64 Release Complete        => Release Confirm (0))");
}

} // namespace JxTech
