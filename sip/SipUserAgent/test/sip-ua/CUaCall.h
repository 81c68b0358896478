/*
 * Carries one call from INVITE to end: the public commands send requests and responses through the
 * services of the SIP stack, and the stack reports back through the private Ev methods. The two
 * sides meet in the state, the kept INVITE and the flags that note what has to wait. A client
 * event is either consumed with ClearClientEvents or leads to SendAgain of CUaContext, which hands
 * the new transaction to OnSentAgain. The manager interfaces are private bases, so that the
 * callbacks are no part of what other code sees of a call.
 */
#pragma once

#include "CUaContext.h"
#include "CUaSdp.h"
#include "SipUserAgent/ISipGenericSvc.h"
#include "SipUserAgent/ISipRedirectionSvc.h"
#include "SipUserAgent/Sessions/ISipGlareSvc.h"
#include "SipUserAgent/Sessions/ISipReliableProvisionalResponseSvc.h"
#include "SipUserAgent/Sessions/ISipReplacesSvc.h"
#include "SipUserAgent/Sessions/ISipSessionSvc.h"
#include "SipUserAgent/Sessions/ISipSessionTimerSvc.h"
#include "SipUserAgent/Sessions/ISipUpdateSvc.h"
#include "SipUserAgent/Subscriptions/ISipTransferSvc07.h"

namespace JxTech
{

// A declaration is enough, as the call only holds and takes a reference.
class CUa;

// One call: says what happens to it, and does what the commands ask.
class CUaCall final : public CUaContext,
                      private ISipSessionMgr,
                      private ISipUpdateMgr,
                      private ISipRedirectionMgr,
                      private ISipSessionTimerMgr,
                      private ISipTransferMgr07,
                      private ISipReplacesMgr,
                      private ISipGlareMgr,
                      private ISipReliableProvisionalResponseMgr,
                      private ISipGenericMgr
{
public:
    CUaCall(CUa& rUa, unsigned uNumber);
    ~CUaCall() override;

    unsigned GetNumber() const { return m_uNumber; }

    // The call to the target of a REFER tells the call that it came with how it fares.
    JxResult Call(const IUri& rTarget, unsigned uReferredBy = 0);
    // Provisional, as is the 183 of Progress: the INVITE stays open and still needs a final
    // answer.
    JxResult Ring() { return Respond(180); }
    JxResult Progress() { return Respond(183); }
    JxResult Answer() { return Respond(200); }
    // The code goes to Respond as it is, so the caller has to pick a refusing one, from 300 to
    // 699; 200 would do what Answer does.
    JxResult Refuse(uint16_t uCode) { return Respond(uCode); }
    // Asks the peer only to listen. A peer that follows the offer answers with "recvonly", the
    // mirrored word, as CUaSdp::MakeAnswer does on this side.
    JxResult Hold() { return Change("sendonly"); }
    JxResult Resume() { return Change("sendrecv"); }
    JxResult Update();
    JxResult Refer(const IUri& rTarget);
    JxResult ReferReplace(const CUaCall& rOther);
    JxResult Bye();
    // Public because the reporting call is another object than the one that the REFER came with.
    // The code is the SIP status of the new call.
    void ReportReferral(uint16_t uCode);

private:
    enum class EState
    {
        eCALLING,
        eINVITED,
        eCONNECTED,
        eENDED
    };

    // Common path of Ring, Progress, Answer and Refuse, which differ only in the code: below 200
    // it is provisional, from 200 on it is final and settles the INVITE.
    JxResult Respond(uint16_t uCode);
    // Common path of Hold and Resume; the direction is a word of SDP, as CUaSdp::MakeOffer takes
    // it.
    JxResult Change(const std::string& direction); // By a new INVITE.
    void OnAnswered(const char* pszWhat, uint16_t uCode);
    void OnEnded(const char* pszHow);
    // A request that is sent again is a new transaction. A transaction kept in m_invite from
    // before would no longer be the one to cancel.
    void OnSentAgain(CEComPtr<ISipClientTransaction> transaction) override;

    // Responses go out through the control, so it has to be kept while the user decides between
    // ringing, answering and refusing.
    void EvInvited(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rInvite) override;
    // Comes within the dialog and asks to change a session that exists. By the standard, refusing
    // it leaves the call as it was.
    void EvReInvited(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rInvite) override;
    // An ACK is never answered, so there is no event control to respond through.
    void EvAcknowledged(ISipSessionSvc&, void*, const CSipPacket& rAck) override;
    void EvTerminated(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rBye) override;
    // By the standard a CANCEL gets its own response, and the INVITE that it gives up still needs
    // a final one, 487.
    void EvCancelled(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rCancel) override;
    void EvReInviteCancelled(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rCancel) override;
    // Empty since the interface demands the method; the state of the call stays as it is.
    void EvRequestRejected(ISipSessionSvc&, void*, const CSipPacket&, JxResult) override {}
    // EvProgress, EvSuccess and EvFailure exist for sessions, updates and generic requests alike.
    // The type of the first parameter tells the overloads apart, even where it has no name.
    void EvProgress(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    // By the standard the 2xx to an INVITE is acknowledged by the user agent, not by the
    // transaction; until the ACK arrives the peer repeats its response.
    void EvSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvFailure(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    // A provisional response decides nothing here: the event is consumed, and the final response
    // brings EvByeSuccess or EvByeFailure.
    void EvByeProgress(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvByeSuccess(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket&) override;
    void EvByeFailure(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket&) override;
    void EvNewSessionNeeded(ISipSessionSvc& rSvc, const CSipPacket& rResponse) override;
    void EvAckNotReceived(ISipSessionSvc&, void*, const CSipPacket&) override;

    void EvUpdated(ISipUpdateSvc&, ISipServerEventControl& rControl, const CSipPacket& rUpdate) override;
    void EvInvalidUpdate(ISipUpdateSvc&, void*, const CSipPacket&, JxResult) override {}
    void EvProgress(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvSuccess(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvFailure(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;

    void EvRedirected(ISipRedirectionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;

    void EvRequestIntervalTooSmall(ISipSessionTimerSvc&, void*, const CSipPacket&) override {}
    // The request is sent again without a change made here, so a longer interval has to come from
    // the session timer service.
    void EvIntervalTooSmall(ISipSessionTimerSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        SendAgain(rControl);
    }
    void EvRefreshNeeded(ISipSessionTimerSvc&) override;
    void EvSessionExpiring(ISipSessionTimerSvc&) override;

    void EvReferProvisional(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvReferAccepted(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvReferFailure(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    // The peer tells how the transfer fares in requests of its own (NOTIFY). That is why this is a
    // server event, which needs a response, although the REFER was ours.
    void EvReferProgress(ISipTransferSvc07&, ISipServerEventControl& rControl, ISipReferrerMgr::ESubscriptionState,
                         const CSipStatusLine& rStatusLine, const CHeaderList*, const CSipPacket&) override;
    void EvReferFinalStatus(ISipTransferSvc07&, ISipServerEventControl& rControl, const CSipStatusLine& rStatusLine,
                            const CHeaderList*, const CSipPacket&) override;
    void EvReferExpired(ISipTransferSvc07&, unsigned) override {}
    void EvTransferOffered(ISipTransferSvc07&, ISipServerEventControl& rControl, const CNameAddr& rReferTo,
                           const CSipPacket&) override;
    void EvStatusReportProgress(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvStatusReportSuccess(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        OnReported(rControl);
    }
    void EvStatusReportFailure(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        OnReported(rControl);
    }
    // The peer still waits for the outcome of its REFER, so it is told 503 rather than nothing.
    void EvFinalStatusRequired(ISipTransferSvc07&, const CSipPacket*) override { ReportReferral(503); }
    void EvInvalidTransferRequest(ISipTransferSvc07&, void*, const CSipPacket&, JxResult) override {}
    // Reached after a report has succeeded and after it has failed: either way it is over and no
    // longer holds up the next one.
    void OnReported(ISipClientEventControl& rControl);

    void EvReplacesMatched(ISipReplacesSvc&, ISipUserAgentSvc& rReplaced, bool, const CSipPacket&, void*&) override;
    // The call cannot take the place of another, so it ends, with this word as the way it did.
    void EvReplacesFailed(ISipReplacesSvc&, void*, const CSipPacket&, JxResult) override { OnEnded("Replaces"); }

    // When both sides send a change at once, each can be refused with 491 and is to try again
    // after a wait. What was asked for must therefore outlive the refused request, as m_direction
    // does.
    void EvReadyToRetry(ISipGlareSvc&, bool) override;

    // A reliable provisional response has to be acknowledged with a PRACK, or the peer keeps
    // repeating it.
    void EvReliableResponseReceived(ISipReliableProvisionalResponseSvc& rSvc, ISipClientEventControl& rControl,
                                    const CSipPacket&) override;
    // The PRACK is a request itself and needs its own response, hence the server control.
    void EvResponseAcknowledged(ISipReliableProvisionalResponseSvc&, ISipServerEventControl& rControl,
                                const CSipPacket&) override;
    void EvInvalidPrack(ISipReliableProvisionalResponseSvc&, void*, const CSipPacket&, JxResult) override {}
    // Without a PRACK the INVITE cannot go on; the standard asks for a 5xx as its final answer.
    void EvReliableProvisionalResponseTimeout(ISipReliableProvisionalResponseSvc&, void*) override { Refuse(504); }
    void EvPrackProgress(ISipReliableProvisionalResponseSvc&, ISipClientEventControl& rControl,
                         const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvPrackSuccess(ISipReliableProvisionalResponseSvc&, ISipClientEventControl& rControl,
                        const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvPrackFailure(ISipReliableProvisionalResponseSvc&, ISipClientEventControl& rControl,
                        const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }

    void EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest) override;
    void EvProgress(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    // The outcome is consumed without a word, whether success or failure.
    void EvSuccess(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvFailure(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }

    // Has to outlive the call.
    CUa& m_rUa;
    const unsigned m_uNumber;
    EState m_eState = EState::eCALLING;
    // One for each call, as it owns a socket and counts the versions of the descriptions, which
    // must rise within a session.
    CUaSdp m_sdp;
    CEComPtr<ISipClientTransaction> m_invite;         // Of ours, while it can be cancelled.
    CEComPtr<ISipServerEventControl> m_inviteControl; // Of the peer's, until it has its final answer.
    // Holds the offer, from which the SDP answer can still be made when the command to answer
    // comes later.
    CSipPacketPtr m_peerInvite;
    bool m_bDescribed = false;      // The peer's INVITE has its description already.
    bool m_bUnacknowledged = false; // The peer is to acknowledge the last answer before the next one.
    // Codes asked for too early. With a reliable 183 still unacknowledged, the 200 of an Answer
    // has to wait here.
    std::vector<uint16_t> m_vecuNextAnswers;
    // Shared by the branches of our INVITE: one of them has answered, or it was given up.
    std::shared_ptr<bool> m_pbSettled = std::make_shared<bool>(false);
    // By the standard a CANCEL has to wait for a provisional response to the INVITE, so the wish
    // to hang up can come too early to be carried out.
    bool m_bHangUp = false;               // As soon as it is possible.
    std::string m_direction = "sendrecv"; // That the last change asked for.
    bool m_bSilentChange = false;         // It only keeps the session alive.
    unsigned m_uReplaced = 0;             // The call that this one takes the place of.
    // The number of a call. 0 stands for none, which is also the default in Call, so no call may
    // have that number.
    unsigned m_uReferredBy = 0;
    bool m_bReporting = false; // On a call that the peer has asked for: one report at a time.
    // A status code; 0 is none and can stand for "nothing waits".
    uint16_t m_uNextReport = 0;
};

} // namespace JxTech
