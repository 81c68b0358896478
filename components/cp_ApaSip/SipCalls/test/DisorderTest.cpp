/*
 * Runs the call table through random sequences of events that a seed can repeat. The constructor
 * of SDisorder does the whole run: it draws the settings, brings up two calls in different states,
 * then takes thirty steps in which the line acts, the peer asks, the peer answers or time passes.
 * Each choice comes from one generator, so the order of the draws is part of the sequence. The
 * test makes one such object for each seed and stops at the first that fails.
 */
#include "LineControl/CCallDiscriminatorEvent.h"
#include "SCallsBed.h"

#include <random>

namespace JxTech
{

namespace
{

// The line and the peer do whatever comes to their minds. The bed's end finds what that has left behind.
struct SDisorder : SCallsBed
{
    using CEvent = CCallDiscriminatorEvent;
    using CConference = CCallMessageInfoConferenceCommandRequest;

    // A draw that is added, removed or moved changes all that follow it, and a seed noted earlier
    // then stands for another run.
    explicit SDisorder(unsigned uSeed) : m_random(uSeed)
    {
        // One draw serves both sides, so they have the same support for PRACK.
        m_settings.m_eUacPrackSupport = m_settings.m_eUasPrackSupport = static_cast<EPrackSupport>(Draw(2));
        m_settings.m_eBehaviorOnMachineDetection = static_cast<EBehaviorOnMachineDetection>(Draw(3));
        m_settings.m_bWaitConfirmedDialogForBlindTransfer = Draw(2) == 0;
        m_provision.m_mapT38NotAccepted[488] = static_cast<EBehaviorOnT38InviteNotAccepted>(Draw(4));
        m_provision.m_vecCredentials = {{"", {"user", "secret"}}};
        // The counter is the bed's own channel, so the two calls are on 1 and 2. It is left at 3,
        // where later calls of Dial and Invite begin.
        for (m_uChannel = 1; m_uChannel <= 2; ++m_uChannel)
        {
            // Kinds 0 and 1 are still unanswered when the steps begin; 2 and 3 are connected.
            const unsigned uKind = Draw(4);
            m_vecstCalls.push_back(uKind == 0   ? Dial()
                                   : uKind == 1 ? Invite(Draw(2) == 0 ? Sdp() : "", "Supported: 100rel\r\n")
                                   : uKind == 2 ? ConnectIncoming()
                                                : ConnectOutgoing());
        }
        for (int nStep = 0; nStep < 30; ++nStep)
        {
            // Of ten numbers, three go to the line, three to requests of the peer, three to his
            // answers, and 9 lets time pass.
            const unsigned uWho = Draw(10);
            log << "\n" << thread.GetNowMs() << ": ";
            // The reference points into the vector. LineActs may append a call, which can move the
            // elements, so nothing may use it after the step.
            SCall& rstCall = m_vecstCalls[Draw(m_vecstCalls.size())];
            uWho < 3   ? LineActs(rstCall)
            : uWho < 6 ? PeerAsks(rstCall)
            : uWho < 9 ? PeerAnswers()
                       : Run(Pick({600, 5000, 33000}));
            Run();
        }
    }

    JxResult ReceiveForCore(const CSipPacket& rPacket) override
    {
        log << '(' << GetHeader(rPacket, eHDR_CSEQ) << ") ";
        return SCallsBed::ReceiveForCore(rPacket);
    }

    // The count must not be 0, as it is a divisor. The plain remainder gives the same choice with
    // every standard library, which the distributions of <random> do not promise.
    unsigned Draw(size_t uCount) { return static_cast<unsigned>(m_random() % uCount); }
    template <typename T>
    T Pick(std::initializer_list<T> choices)
    {
        return choices.begin()[Draw(choices.size())];
    }
    std::string AnyBody()
    {
        // The plain body is listed twice and so comes up in two of six draws.
        return Pick<std::string>(
            {"", Sdp(), Sdp(), Sdp("0", "a=inactive\r\n"), Sdp("3"), SdpHead() + "m=image 9 udptl t38\r\n"});
    }

    void LineActs(const SCall& rstCall)
    {
        // Only a call that the line has dialled has an INVITE of the gateway. Ringing and lifting
        // make sense for the others; for a dialled one these draws do nothing.
        const bool bIncoming = !rstCall.m_invite;
        log << "line of " << rstCall.m_callId << ' ';
        Pick<std::function<void()>>({
            [&] { bIncoming ? Ring(rstCall, Draw(2) == 0) : void(); },
            [&] { bIncoming ? Lift(rstCall) : void(); },
            [&] { HangUp(rstCall.m_uId); },
            [&] { Tell<CCallMessageInfoHold>(rstCall); },
            [&] { Tell<CCallMessageInfoResume>(rstCall); },
            [&] { Tell<CCallMessageInfoTransferorTransferRequest>(rstCall, m_vecstCalls[Draw(2)].m_uId); },
            [&] { Tell<CCallMessageInfoTransfereeTransferReject>(rstCall); },
            [&] {
                // The channel is 4 to 9, apart from 1 to 3 where the calls begin.
                Tell<CConference>(rstCall, 4 + rstCall.m_uId % 6,
                                  Pick({CConference::eCONFERENCE, CConference::eQUIETHOLD}));
            },
            [&] {
                m_calls->CallDiscriminatorEvent(
                    rstCall.m_uId, {CEvent::FAX, Pick({CEvent::SWITCHING_TO_T38, CEvent::SWITCHING_TO_CLEAR_CHANNEL}),
                                    Pick({CEvent::RECEIVER, CEvent::SENDER})});
            },
            [&] {
                m_calls->CallDiscriminatorEvent(rstCall.m_uId, {CEvent::VOICE, CEvent::SWITCHING_TO_VOICE});
            },
            [&] {
                // A transfer target is dialled at most once in a run, because the third call ends
                // the condition on the size.
                m_vecstCalls.size() == 2 && m_target.GetInt(uCP_SIP_INT1) != 0 ? m_vecstCalls.push_back(Dial(m_target))
                                                                               : void();
            },
        })();
    }

    void PeerAsks(SCall& rstCall)
    {
        log << "peer of " << rstCall.m_callId << ' ';
        Pick<std::function<void()>>({
            [&] { Send(rstCall, "INVITE", AnyBody()); },
            [&] { Send(rstCall, "UPDATE", AnyBody()); },
            [&] { Send(rstCall, "ACK", AnyBody()); },
            [&] { Send(rstCall, "ACK"); },
            [&] {
                Send(rstCall, Pick({"CANCEL", "BYE"}));
            },
            [&] {
                // The number comes from the last 18x of the gateway. The appended RSeq stands in
                // when there is none, which gives "RAck: 01 101 INVITE"; the leading zero does not
                // change the value.
                Send(rstCall, "PRACK", AnyBody(),
                     "RAck: 0" + After(Last("SIP/2.0 18") + "RSeq: 1\r", "RSeq: ") + " 101 INVITE\r\n");
            },
            [&] { Send(rstCall, "REFER", "", "Refer-To: <sip:300@10.0.0.1>\r\n"); },
            [&] {
                Send(rstCall, "NOTIFY", "SIP/2.0 200 OK\r\n",
                     "Event: refer\r\nSubscription-State: terminated\r\nContent-Type: message/sipfrag\r\n");
            },
            [&] {
                // The tags are written as the gateway sees them: to-tag is its own, from-tag that
                // of the peer.
                Invite(AnyBody(),
                       "Replaces: " + rstCall.m_callId + ";to-tag=" + rstCall.m_gatewayTag + ";from-tag=peer\r\n");
            },
        })();
    }

    // One of the last requests.
    void PeerAnswers()
    {
        // After seven packets the index is 6, 5 or 4; after one it is 0. The empty list is caught
        // first, since Draw cannot choose among none.
        const CSipPacketPtr request =
            vecSent.empty() ? CSipPacketPtr() : vecSent[vecSent.size() - 1 - Draw(std::min<size_t>(vecSent.size(), 3))];
        // Responses and ACKs get no answer in SIP, so such a draw passes without one.
        if (request && request->IsRequest() && request->GetRequestLine()->GetMethod() != eSIP_METHOD_ACK)
        {
            const auto [uCode, pszHeaders] =
                Pick<std::pair<uint16_t, const char*>>({{100, ""},
                                                        {180, ""},
                                                        {183, "Require: 100rel\r\nRSeq: 1\r\n"},
                                                        {200, ""},
                                                        {200, ""},
                                                        {200, ""},
                                                        {302, "Contact: <sip:4@10.0.0.1>\r\n"},
                                                        {407, "Proxy-Authenticate: Digest realm=\"r\",nonce=\"n\"\r\n"},
                                                        {422, "Min-SE: 4000\r\n"},
                                                        {481, ""},
                                                        {488, ""},
                                                        {491, ""}});
            const std::string body = AnyBody();
            log << "peer " << uCode << " to " << GetHeader(*request, eHDR_CSEQ) << ' '
                << GetHeader(*request, eHDR_CALL_ID) << ' ';
            // One answer in three has another tag, as if a proxy had forked the request to a
            // second phone.
            Respond(uCode, pszHeaders + std::string(body.empty() ? "" : "Content-Type: application/sdp\r\n"),
                    Pick({"peer", "peer", "fork"}), &*request, body);
        }
    }

    std::mt19937 m_random;
    std::vector<SCall> m_vecstCalls;
};

} // namespace

TEST(CDisorderTest, NoOrderOfEventsLeavesAnythingBehind)
{
    // The seeds count down from the given number. A failing seed 57 is repeated first when the
    // variable is 57.
    for (int nSeed = atoi(getenv("VORN_FUZZ_COUNT") ?: "200"); nSeed > 0 && !HasFailure(); --nSeed)
    {
        SCOPED_TRACE(nSeed);
        // The object lives for this statement only, so what its destructor finds is still reported
        // with the seed.
        SDisorder{static_cast<unsigned>(nSeed)};
    }
}

} // namespace JxTech
