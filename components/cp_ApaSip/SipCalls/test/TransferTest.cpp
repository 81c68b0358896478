/*
 * Plays call transfers from three sides: the line is referred to a target, the line refers its
 * peer, or an INVITE with Replaces takes over a call. A test plays the far end with Send, Reply
 * and Notify and the line with Tell, Dial and HangUp. It then compares Take(), which lists in
 * order the messages sent and, marked with "<", the events told to the line since the last Take().
 * Many steps therefore depend on an earlier Take() having emptied the list.
 */
#include "SCallsBed.h"

namespace JxTech
{

namespace
{

struct CTransferTest : CCallTest
{
    // The line accepts, and calls the target.
    SCall BeReferred(SCall& rstCall, const std::string& target = "<sip:300@10.0.0.1>")
    {
        Send(rstCall, "REFER", "", "Refer-To: " + target + "\r\n");
        EXPECT_HAS(Last("NOTIFY"), "SIP/2.0 100");
        // The report of 100 is answered here because the next report is held back until then.
        Reply("NOTIFY", 200);
        CCallProperties line = Number("100");
        line.SetPropertyStr(uCP_URI, "sip:100@10.0.0.9"); // Where the peer has called it.
        const SCall stTarget = Dial(m_target, line);
        EXPECT_EQ("202 NOTIFY <transfer INVITE ", Take());
        return stTarget;
    }
    void Notify(SCall& rstCall, const std::string& status, const std::string& state)
    {
        Send(rstCall, "NOTIFY", "SIP/2.0 " + status + "\r\n",
             "Event: refer\r\nSubscription-State: " + state + "\r\nContent-Type: message/sipfrag\r\n");
    }
    // The tags are seen from the gateway, which receives the header: to-tag is its own and
    // from-tag is the peer's. The line end is left to the caller, who may first add a parameter
    // such as ";early-only".
    static std::string Replaces(const SCall& rstCall)
    {
        return "Replaces: " + rstCall.m_callId + ";to-tag=" + rstCall.m_gatewayTag + ";from-tag=peer";
    }
};

} // namespace

TEST_F(CTransferTest, TheTransfereeCallsTheTargetAndReportsHowItGoes)
{
    SCall first = ConnectIncoming();
    // The escapes %3B and %3D stand for ";" and "=", so the part after "?" becomes the header
    // "Replaces: abc;to-tag=1;from-tag=2". Neither it nor the method parameter may show up in To.
    const SCall second = BeReferred(first, "<sip:300@10.0.0.1;method=INVITE?Replaces=abc%3Bto-tag%3D1%3Bfrom-tag%3D2>");
    EXPECT_HAS(Last(), "INVITE sip:300@10.0.0.1 ");
    EXPECT_HAS(Last(), "Replaces: abc;to-tag=1;from-tag=2");
    EXPECT_EQ("<sip:300@10.0.0.1>", After(Last(), "To: "));
    EXPECT_HAS(After(Last(), "From: "), "<sip:100@10.0.0.1:5060>");
    EXPECT_EQ("300", m_target.GetStr(uCP_E164));

    // The outcome waits for the answer to the report before it.
    Reply("INVITE", 180);
    EXPECT_HAS(Last("NOTIFY"), "SIP/2.0 180");
    Reply("INVITE", 200, Sdp());
    // The 200 has no report in this list yet, as the NOTIFY of the 180 is still unanswered. It
    // follows after the Reply below.
    EXPECT_EQ("NOTIFY <ringing ACK <connect ", Take());
    Reply("NOTIFY", 200);
    EXPECT_HAS(Last("NOTIFY"), "SIP/2.0 200");
    EXPECT_HAS(Last("NOTIFY"), "terminated");
    Reply("NOTIFY", 200);

    HangUp(first.m_uId, uCAUSE_NORMAL_CLEARING, std::make_unique<CCallReleaseTransfereeTransferor>());
    // After the line lets go, the transferor has the grace time to hang up itself. One millisecond
    // before its end only the last report has gone out; one after it, the gateway sends the BYE.
    Run(CCallCx::uTRANSFEROR_GRACE_MS - 1);
    EXPECT_EQ("NOTIFY ", Take());
    Run(2);
    EXPECT_EQ("BYE ", Take());
    EXPECT_EQ("both", Sound(second));
}

TEST_F(CTransferTest, WhoIsNamedInsteadOfTheTargetReplacesNoCallThatTheTargetHasTakenOver)
{
    SCall call = ConnectIncoming();
    BeReferred(call, "<sip:300@10.0.0.1?Replaces=abc%3Bto-tag%3D1%3Bfrom-tag%3D2>");
    Reply("INVITE", 302, "", "Contact: <sip:301@10.0.0.1>\r\n");
    EXPECT_HAS(Last("INVITE sip:301@"), "Replaces: abc");
    // The first redirect came before any ringing and kept Replaces. This 180 comes before the
    // second one, and the INVITE to 302 then goes without it.
    Reply("INVITE", 180);
    Reply("INVITE", 302, "", "Contact: <sip:302@10.0.0.1>\r\n");
    EXPECT_EQ(std::string::npos, Last("INVITE sip:302@").find("Replaces: "));
}

TEST_F(CTransferTest, TheFirstCallHasSoundAgainWhenTheTargetRefuses)
{
    SCall first = ConnectIncoming();
    BeReferred(first);
    EXPECT_EQ("none", Sound(first));
    Reply("INVITE", 486);
    EXPECT_EQ("ACK NOTIFY <release:17 ", Take());
    EXPECT_HAS(Last("NOTIFY"), "SIP/2.0 486");
    Reply("NOTIFY", 200);
    EXPECT_EQ("both", Sound(first));
    // The 486 has already been reported, so this rejection sends nothing. In the second round
    // below nothing has been dialled, and the same message produces the 603.
    Tell<CCallMessageInfoTransfereeTransferReject>(first); // The transferor knows.
    EXPECT_EQ("", Take());

    Send(first, "REFER", "", "Refer-To: <sip:300@10.0.0.1>\r\n");
    Reply("NOTIFY", 200);
    Tell<CCallMessageInfoTransfereeTransferReject>(first);
    EXPECT_HAS(Last("NOTIFY"), "SIP/2.0 603");
}

TEST_F(CTransferTest, TheTransferorMayLeaveBeforeTheTargetAnswers)
{
    SCall first = ConnectIncoming();
    const SCall second = BeReferred(first);
    Send(first, "BYE");
    Reply("INVITE", 200, Sdp());
    // No NOTIFY is in the list: once the BYE has ended the first call, the outcome is not
    // reported, yet the new call connects.
    EXPECT_EQ("200 <release:16 ACK <connect ", Take());
    EXPECT_EQ("both", Sound(second));
}

TEST_F(CTransferTest, TheTransferorMayTakeTheLineBackBeforeTheTargetAnswers)
{
    SCall call = ConnectIncoming();
    // Puts the line on hold. The plain offer further down ends the hold and thereby calls off the
    // transfer.
    Send(call, "INVITE", Sdp("8", "a=sendonly\r\n"));
    Send(call, "ACK");
    Take();
    BeReferred(call);
    Reply("INVITE", 180);
    // With the report of 180 answered, the 603 can go out at once when the line is taken back.
    Reply("NOTIFY", 200);
    Take();
    Send(call, "INVITE", Sdp());
    EXPECT_EQ("<resume NOTIFY <release:31 CANCEL 200 ", Take());
    EXPECT_HAS(Last("NOTIFY"), "SIP/2.0 603");
    EXPECT_EQ("both", Sound(call));
}

TEST_F(CTransferTest, TheTransferorHearsTheOutcomeOfABlindTransfer)
{
    SCall call = ConnectOutgoing();
    // Both outcomes run on one call, which shows that a finished transfer leaves it ready for
    // another. The two 200s answer the two NOTIFYs; "100 Trying" alone tells the line nothing.
    for (const auto& [pszStatus, pszResult] : {std::pair{"486 Busy", "<transferred:no "}, {"200 OK", "<transferred "}})
    {
        Tell<CCallMessageInfoTransferorTransferRequest>(call, CString("sip:300@10.0.0.1"));
        EXPECT_HAS(Last("REFER"), "Refer-To: <sip:300@10.0.0.1>");
        Reply("REFER", 202);
        Notify(call, "100 Trying", "active;expires=60");
        Notify(call, pszStatus, "terminated");
        EXPECT_EQ(std::string("REFER 200 200 ") + pszResult, Take());
    }
    // Here the REFER itself is refused. Even the 407 with its challenge ends the transfer without
    // a second REFER.
    for (const auto& [uRefusal, pszHeaders] :
         {std::pair{405, ""}, {407, "Proxy-Authenticate: Digest realm=\"far\",nonce=\"1\"\r\n"}})
    {
        Tell<CCallMessageInfoTransferorTransferRequest>(call, CString("sip:300@10.0.0.1"));
        Reply("REFER", static_cast<uint16_t>(uRefusal), "", pszHeaders);
        EXPECT_EQ("REFER <transferred:no ", Take());
    }
    Tell<CCallMessageInfoTransferorTransferRequest>(call, CString("nonsense"));
    EXPECT_EQ("<transferred:no ", Take());
}

TEST_F(CTransferTest, TheOutcomeMayComeAfterTheTimeThatThePeerHasNamed)
{
    SCall call = ConnectOutgoing();
    Tell<CCallMessageInfoTransferorTransferRequest>(call, CString("sip:300@10.0.0.1"));
    Reply("REFER", 202);
    Notify(call, "100 Trying", "active;expires=60");
    // 70 seconds is past the 60 of "expires", and still the transfer is neither given up nor
    // reported as failed.
    Run(70000);
    Notify(call, "200 OK", "terminated");
    EXPECT_EQ("REFER 200 200 <transferred ", Take());
}

TEST_F(CTransferTest, APeerThatNeverTellsTheOutcomeCanBeTransferredAgain)
{
    SCall call = ConnectOutgoing();
    // The peer is silent altogether in the first round and stops after "100 Trying" in the second.
    // Both end when the outcome time runs out.
    for (const bool bBegins : {false, true})
    {
        Tell<CCallMessageInfoTransferorTransferRequest>(call, CString("sip:300@10.0.0.1"));
        Reply("REFER", 202);
        if (bBegins)
        {
            Notify(call, "100 Trying", "active;expires=60");
        }
        Run(CCallCx::uTRANSFER_OUTCOME_MS);
        EXPECT_EQ(bBegins ? "REFER 200 <transferred:no " : "REFER <transferred:no ", Take());
    }
    // A late outcome is answered with 200 but not told to the line, which has already heard of the
    // failure.
    Notify(call, "200 OK", "terminated");
    EXPECT_EQ("200 ", Take());
}

TEST_F(CTransferTest, AnAttendedTransferWaitsForItsTarget)
{
    m_settings.m_bWaitConfirmedDialogForBlindTransfer = true;
    SCall first = ConnectOutgoing();
    m_uChannel = 2;
    SCall second = Dial();
    Reply("INVITE", 180);
    Tell<CCallMessageInfoTransferorTransferRequest>(first, second.m_uId);
    // The target rings for 31 seconds without answering: the transfer fails and the call to the
    // target is cancelled.
    Run(31000);
    EXPECT_HAS(Take(), "<ringing <transferred:no <release:16 CANCEL ");
    Reply("CANCEL", 200);
    Reply("INVITE", 487);

    second = Dial();
    Reply("INVITE", 180);
    Tell<CCallMessageInfoTransferorTransferRequest>(first, second.m_uId);
    Reply("INVITE", 486);
    EXPECT_HAS(Take(), "<transferred:no ");

    // Asking before or after the target answers has to give the same messages. In both rounds the
    // REFER goes out only after the joining time, not directly with the ACK.
    for (const bool bWhileRinging : {true, false})
    {
        second = Dial();
        Reply("INVITE", 180);
        Take();
        if (bWhileRinging)
        {
            Tell<CCallMessageInfoTransferorTransferRequest>(first, second.m_uId);
        }
        Reply("INVITE", 200, Sdp());
        if (!bWhileRinging)
        {
            Tell<CCallMessageInfoTransferorTransferRequest>(first, second.m_uId);
        }
        EXPECT_EQ("ACK <connect ", Take());
        Run(CCallCx::uTARGET_JOINING_MS);
        EXPECT_HAS(Last("REFER"), "Replaces=" + second.m_callId.substr(0, 8));
        Reply("REFER", 202);
        Notify(first, "200 OK", "terminated");
        EXPECT_EQ("REFER 200 <transferred ", Take());
        HangUp(second.m_uId);
        Reply("BYE", 200);
        Take();
    }
}

TEST_F(CTransferTest, AnInviteTakesThePlaceOfACallUnnoticedByTheLine)
{
    const SCall first = ConnectIncoming();
    // "early-only" allows replacing a call that is not yet answered. This one is, so the INVITE is
    // refused and the first call stays for the next attempt.
    SCall refused = Invite(Sdp(), Replaces(first) + ";early-only\r\n");
    EXPECT_HAS(Take(), "486 ");
    Send(refused, "ACK");

    SCall second = Invite(Sdp("0"), Replaces(first) + "\r\n");
    EXPECT_EQ("BYE 200 ", Take());
    EXPECT_HAS(Last("BYE"), first.m_callId);
    Reply("BYE", 200);
    Send(second, "ACK");
    EXPECT_EQ("both", Sound(second));
    // The line still uses the id of the first call, and the BYE goes to the second: the
    // replacement has taken over the id.
    HangUp(first.m_uId);
    EXPECT_HAS(Last("BYE"), second.m_callId);
}

TEST_F(CTransferTest, AnInviteAnswersACallThatTheLineHasPlaced)
{
    const SCall first = Dial();
    Reply("INVITE", 180);
    Take();
    // The replaced call is the line's own, still ringing at the peer, so it is ended with CANCEL
    // rather than BYE and the line sees a normal connect.
    SCall second = Invite(Sdp(), Replaces(first) + "\r\n");
    EXPECT_EQ("CANCEL <connect 200 ", Take());
    Send(second, "ACK");
    Reply("INVITE", 487);
    EXPECT_EQ("both", Sound(second));
}

} // namespace JxTech
