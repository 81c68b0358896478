/*
 * Runs one call from INVITE to its end by answering the events of the SIP services attached to its
 * context. Commands send requests or responses; events move the state on, print a line and finish
 * what a command had to put off. Calls refer to each other by number, looked up anew each time, so
 * a partner that has gone is simply not found. Forks of one INVITE share a flag that lets one
 * answer win. OnEnded is the usual way out and leaves the removal to the owner.
 */
#include "CUaCall.h"

#include "CUa.h"
#include "SipParser/CSipStatusLine.h"
#include "SipUserAgent/Sessions/CSipSessionTimerSvc.h"
#include "SipUserAgent/SipExtensions.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

CUaCall::CUaCall(CUa& rUa, unsigned uNumber) : m_rUa(rUa), m_uNumber(uNumber)
{
    // EvReplacesMatched gets from a context back to its call by this pointer.
    GetContext().SetUserData(this);
    Attach<ISipSessionSvc>(CLSID_CSipSessionSvc, static_cast<ISipSessionMgr*>(this));
    Attach<ISipUpdateSvc>(CLSID_CSipUpdateSvc, static_cast<ISipUpdateMgr*>(this));
    Attach<ISipRedirectionSvc>(CLSID_CSipRedirectionSvc, static_cast<ISipRedirectionMgr*>(this));
    // With 0 the timer service is not attached at all, so neither refreshes nor expiry events come
    // from it.
    if (const unsigned uSeconds = g_stUaSettings.m_uSessionTimerSec; uSeconds != 0)
    {
        CSipSessionTimerSvc::SetGlobalMinSE(1); // Nobody waits for half an hour to see a refresh.
        const CEComPtr<ISipSessionTimerSvc> timer =
            Attach<ISipSessionTimerSvc>(CLSID_CSipSessionTimerSvc, static_cast<ISipSessionTimerMgr*>(this));
        timer->EnableSessionTimer(true, true);
        timer->SetSessionExpires(uSeconds);
    }
    Attach<ISipTransferSvc07>(CLSID_CSipTransferSvc07, static_cast<ISipTransferMgr07*>(this));
    Attach<ISipReplacesSvc>(CLSID_CSipReplacesSvc, static_cast<ISipReplacesMgr*>(this));
    Attach<ISipGlareSvc>(CLSID_CSipGlareSvc, static_cast<ISipGlareMgr*>(this));
    Attach<ISipReliableProvisionalResponseSvc>(CLSID_CSipReliableProvisionalResponseSvc,
                                               static_cast<ISipReliableProvisionalResponseMgr*>(this));
    Attach<ISipGenericSvc>(CLSID_CSipGenericSvc, static_cast<ISipGenericMgr*>(this));
}

CUaCall::~CUaCall() = default;

void CUaCall::OnEnded(const char* pszHow)
{
    // Several paths can end the same call, such as a refusal and a later event. The exchange lets
    // the first one print and ask for removal, and the rest do nothing.
    if (std::exchange(m_eState, EState::eENDED) != EState::eENDED)
    {
        Say("call %u ended %s", m_uNumber, pszHow);
        m_rUa.ForgetCall(m_uNumber);
    }
}

// Commands

JxResult CUaCall::Call(const IUri& rTarget, unsigned uReferredBy)
{
    // 0 for a call of the user's own, else the number of the call whose peer asked for this one
    // and is to hear how it goes.
    m_uReferredBy = uReferredBy;
    const std::unique_ptr<IUri> pAddress = rTarget.GenerateCopy();
    // The cast below holds only for these two types; another URI is copied as it is.
    if (rTarget.GetUriType() == IUri::eSIP || rTarget.GetUriType() == IUri::eSIPS)
    {
        static_cast<CSipUri&>(*pAddress).SetHeaderList(nullptr); // They are for the INVITE.
    }
    SetPeer(rTarget, *pAddress);
    Say("call %u calling %s", m_uNumber, Print(pAddress.get()).c_str());
    const JxResult res = Get<ISipSessionSvc>()->Invite(nullptr, MakeAllow(), m_sdp.MakeOffer(m_direction), m_invite);
    if (JxFailed(res))
    {
        OnEnded("unsent");
    }
    return res;
}

// Answers the first INVITE of the peer, at once or later. A control is there from EvInvited until
// a final answer has been sent, and outside that time the result is resFE_INVALID_STATE.
JxResult CUaCall::Respond(uint16_t uCode)
{
    if (!m_inviteControl)
    {
        return resFE_INVALID_STATE;
    }
    // While a reliable provisional answer waits for its PRACK, other provisional ones queue up,
    // and a 2xx joins them if some are waiting, to keep the order. After 183, a 180 and then a 200
    // are both queued, but a 486 goes out at once.
    if (m_bUnacknowledged && (uCode < 200 || (uCode < 300 && !m_vecuNextAnswers.empty())))
    {
        m_vecuNextAnswers.push_back(uCode);
        return resS_OK;
    }
    // A peer that can acknowledge it gets every answer by way of the service that sees to it.
    CEComPtr<ISipServerEventControl> control;
    const CEComPtr<ISipReliableProvisionalResponseSvc> reliable = Get<ISipReliableProvisionalResponseSvc>();
    const bool bReliable = reliable && JxSucceeded(reliable->GetReliableServerEventControl(*m_inviteControl, control));
    control = bReliable ? control : m_inviteControl;

    const bool bWithSdp = uCode == 183 || uCode == 200;
    // The answer to the offer goes with 183 and 200 until it has gone out reliably. After an
    // unreliable 183 the 200 carries it again; after a reliable one it must not.
    std::unique_ptr<CSipMessageBody> pSdp = bWithSdp && !m_bDescribed ? m_sdp.MakeAnswer(*m_peerInvite) : nullptr;
    m_bDescribed |= bReliable && pSdp != nullptr;
    const JxResult res = control->SendResponse(uCode, nullptr, MakeAllow(), std::move(pSdp));
    // A final answer or an unreliable one clears the flag, as no PRACK will come for it.
    m_bUnacknowledged = bReliable && uCode < 200 && JxSucceeded(res);
    if (uCode >= 200 && JxSucceeded(res))
    {
        // From here on Bye sends a real BYE instead of refusing.
        m_inviteControl.Reset();
    }
    // A refusal ends the call here even if it could not be sent. A 200 leaves it open until the
    // ACK.
    if (uCode >= 300)
    {
        OnEnded(std::to_string(uCode).c_str());
    }
    return res;
}

JxResult CUaCall::Change(const std::string& direction)
{
    // Kept for later: EvSuccess reads it to tell "held" from "resumed", and a repeat after glare
    // or a refresh offers it again.
    m_direction = direction;
    return Get<ISipSessionSvc>()->Invite(nullptr, MakeAllow(), m_sdp.MakeOffer(direction), m_invite);
}

JxResult CUaCall::Update()
{
    CEComPtr<ISipClientTransaction> transaction;
    return Get<ISipUpdateSvc>()->Update(nullptr, nullptr, m_sdp.MakeOffer(m_direction), transaction);
}

JxResult CUaCall::Refer(const IUri& rTarget)
{
    CEComPtr<ISipClientTransaction> transaction;
    return Get<ISipTransferSvc07>()->Transfer(nullptr, CNameAddr(rTarget), nullptr, nullptr, transaction);
}

// The other call's user agent stands in for a plain address, so that the peer is sent to a dialog
// which its new call is to replace.
JxResult CUaCall::ReferReplace(const CUaCall& rOther)
{
    CEComPtr<ISipClientTransaction> transaction;
    return Get<ISipTransferSvc07>()->Transfer(nullptr, rOther.Get<ISipUserAgentSvc>().Get(), nullptr, nullptr,
                                              transaction, false);
}

// Picks the way that suits the phase: an unanswered incoming call is refused with 603, an
// unanswered outgoing one is cancelled, and otherwise a BYE is sent.
JxResult CUaCall::Bye()
{
    if (m_inviteControl)
    {
        return Refuse(603);
    }
    // The flag set here is shared with the forks. Should a 200 cross the CANCEL, EvSuccess finds
    // the call settled, acknowledges the answer and hangs up.
    if (m_eState == EState::eCALLING && m_invite)
    {
        *m_pbSettled = true; // An answer may be on its way.
        return m_invite->CancelRequest(nullptr, nullptr);
    }
    CEComPtr<ISipClientTransaction> transaction;
    const JxResult res = Get<ISipSessionSvc>()->Bye(nullptr, nullptr, nullptr, transaction);
    // The wish is remembered and reported as success; EvAcknowledged or EvSuccess calls Bye again
    // when the pending INVITE is through.
    m_bHangUp = res == resFE_SIPUSERAGENT_REQUEST_PENDING; // Not before the ACK.
    return m_bHangUp ? resS_OK : res;
}

// The peer's INVITE

// An extension that the peer insists on and this side does not know. Null: there is none.
static const CSipHeader* FindUnsupported(const CSipPacket& rInvite)
{
    const CSipHeader* pRequire = rInvite.GetHeaderList().Get(eHDR_REQUIRE);
    // Captures the pointer by reference and so tests the current header. It may run only after the
    // null check in the loop condition.
    const auto isKnown = [&](const char* pszTag) { return pRequire->GetValue().CaseInsCmp(pszTag) == 0; };
    while (pRequire != nullptr && (isKnown("100rel") || isKnown("replaces") || isKnown("timer")))
    {
        pRequire = pRequire->InternalGetNextHeader();
    }
    return pRequire;
}

void CUaCall::EvInvited(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rInvite)
{
    // The extension is named in Unsupported, as a 420 requires. The call was not announced yet, so
    // it is forgotten without the line that OnEnded would print.
    if (const CSipHeader* const pUnsupported = FindUnsupported(rInvite); pUnsupported != nullptr)
    {
        auto pHeaders = std::make_unique<CHeaderList>();
        AddSipOptionTag(*pHeaders, eHDR_UNSUPPORTED, pUnsupported->GetValue().CStr());
        rControl.SendResponse(420, nullptr, std::move(pHeaders), nullptr);
        m_rUa.ForgetCall(m_uNumber);
        return;
    }
    m_eState = EState::eINVITED;
    // The control and the INVITE are shared beyond this event, because the user answers later and
    // MakeAnswer needs the offer then.
    m_inviteControl = CEComPtr<ISipServerEventControl>::Share(&rControl);
    m_peerInvite = CSipPacketPtr::Share(&rInvite);
    const CSipHeader* const pFrom = rInvite.GetHeaderList().Get(eHDR_FROM);
    Say("call %u incoming %s", m_uNumber, pFrom == nullptr ? "" : Print(pFrom->GetNameAddr().GetUri()).c_str());
    // EvReplacesMatched must have run before this for the number to be set.
    if (m_uReplaced != 0)
    {
        Answer(); // Its user talks already.
    }
}

void CUaCall::EvReInvited(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rInvite)
{
    if (const std::string direction = CUaSdp::GetDirection(rInvite); !direction.empty())
    {
        Say("call %u peer %s", m_uNumber, direction.c_str());
    }
    // A change by the peer is accepted at once, without asking the user.
    rControl.SendResponse(200, nullptr, MakeAllow(), m_sdp.MakeAnswer(rInvite));
}

void CUaCall::EvAcknowledged(ISipSessionSvc&, void*, const CSipPacket&)
{
    // ACKs of later INVITEs find the state connected and print nothing. The replaced call is hung
    // up only now that the new one stands; with m_uReplaced 0 none is found, since numbers start
    // at 1.
    if (std::exchange(m_eState, EState::eCONNECTED) != EState::eCONNECTED)
    {
        Say("call %u connected 200", m_uNumber);
        if (CUaCall* const pReplaced = m_rUa.FindCall(m_uReplaced); pReplaced != nullptr)
        {
            pReplaced->Bye();
        }
    }
    if (m_bHangUp)
    {
        Bye();
    }
}

void CUaCall::EvTerminated(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket&)
{
    rControl.SendResponse(200, nullptr, nullptr, nullptr);
    // A BYE can come before the INVITE was answered, and that INVITE still needs a final response
    // of its own.
    if (m_inviteControl)
    {
        m_inviteControl->SendResponse(487, nullptr, nullptr, nullptr);
    }
    OnEnded("BYE");
}

void CUaCall::EvCancelled(ISipSessionSvc&, ISipServerEventControl&, const CSipPacket&)
{
    // This answers the INVITE, not the CANCEL, hence the stored control.
    m_inviteControl->SendResponse(487, nullptr, nullptr, nullptr);
    OnEnded("CANCEL");
}

void CUaCall::EvReInviteCancelled(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket&)
{
    // The stored control belongs to the first INVITE, so a later one is answered through that of
    // the event.
    rControl.SendResponse(487, nullptr, nullptr, nullptr);
}

void CUaCall::EvAckNotReceived(ISipSessionSvc&, void*, const CSipPacket&)
{
    Say("call %u not acknowledged", m_uNumber);
    // A late ACK then neither reports a connection nor hangs up a replaced call.
    m_eState = EState::eCONNECTED;
    Bye();
}

// Our INVITE

void CUaCall::OnSentAgain(CEComPtr<ISipClientTransaction> transaction)
{
    m_invite = std::move(transaction);
    // An empty transaction means that nothing was sent. That is the end of a call still being set
    // up, but a connected one goes on as it was.
    if (!m_invite && m_eState == EState::eCALLING)
    {
        OnEnded("unsent");
    }
}

void CUaCall::EvProgress(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    const uint16_t uCode = rResponse.GetStatusLine()->GetCode();
    // A 100 comes from the next hop and says nothing about the peer, so it is neither printed nor
    // reported to the referrer.
    if (uCode != 100 && m_eState == EState::eCALLING)
    {
        Say("call %u %s %u", m_uNumber, uCode == 180 ? "ringing" : "progress", uCode);
        if (CUaCall* const pReferrer = m_rUa.FindCall(m_uReferredBy); pReferrer != nullptr)
        {
            pReferrer->ReportReferral(uCode);
        }
    }
    rControl.ClearClientEvents();
}

void CUaCall::EvSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    // The ACK for a 2xx is up to this side and goes first, even if the call is hung up a few lines
    // below.
    rSvc.Ack(nullptr, nullptr);
    rControl.ClearClientEvents();
    m_invite.Reset();
    if (std::exchange(m_eState, EState::eCONNECTED) == EState::eCALLING)
    {
        // The old value tells whether another fork or a Bye came first. If two forks answer, the
        // first finds false and stays; the second finds true, and gets its ACK and then a BYE.
        m_bHangUp |= std::exchange(*m_pbSettled, true);
        Say("call %u connected %u", m_uNumber, rResponse.GetStatusLine()->GetCode());
        if (CUaCall* const pReferrer = m_rUa.FindCall(m_uReferredBy); pReferrer != nullptr)
        {
            pReferrer->ReportReferral(200);
        }
    }
    else if (!std::exchange(m_bSilentChange, false))
    {
        Say("call %u %s", m_uNumber, m_direction == "sendonly" ? "held" : "resumed");
    }
    if (m_bHangUp)
    {
        Bye();
    }
}

void CUaCall::EvFailure(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    const uint16_t uCode = rResponse.GetStatusLine()->GetCode();
    rControl.ClearClientEvents();
    m_invite.Reset();
    // Before the call stands, a failure ends it. The referrer hears of it first.
    if (m_eState == EState::eCALLING)
    {
        if (CUaCall* const pReferrer = m_rUa.FindCall(m_uReferredBy); pReferrer != nullptr)
        {
            pReferrer->ReportReferral(uCode);
        }
        OnEnded(std::to_string(uCode).c_str());
        return;
    }
    Say("call %u refused %u", m_uNumber, uCode);
    // Other refusals of a change leave the call as it was.
    if (uCode == 408 || uCode == 481)
    {
        Bye(); // The peer has lost it.
    }
}

void CUaCall::EvByeSuccess(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
    OnEnded("BYE");
}

// Whatever the peer says to the BYE, the call is over for this side.
void CUaCall::EvByeFailure(ISipSessionSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
    OnEnded("BYE");
}

void CUaCall::EvNewSessionNeeded(ISipSessionSvc& rSvc, const CSipPacket& rResponse)
{
    CUaCall& rFork = m_rUa.MakeCall();
    // Set before the response is handed on, so that a 200 handled by the fork already meets the
    // shared flag.
    rFork.m_pbSettled = m_pbSettled;
    Say("call %u fork of %u", rFork.GetNumber(), m_uNumber);
    if (JxFailed(rSvc.HandleOriginalInviteResponseNewSession(nullptr, rFork.Get<ISipSessionSvc>().Get(), rResponse)))
    {
        rFork.OnEnded("unused");
    }
}

void CUaCall::EvRedirected(ISipRedirectionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    // While there is another contact the INVITE is sent again; when they run out, the event is
    // passed on so that the response can be treated as a failure.
    if (JxSucceeded(rSvc.TryNextContact()))
    {
        Say("call %u redirected %u", m_uNumber, rResponse.GetStatusLine()->GetCode());
        SendAgain(rControl);
    }
    else
    {
        rControl.CallNextClientEvent();
    }
}

void CUaCall::EvReadyToRetry(ISipGlareSvc&, bool)
{
    // The call may have ended while it waited to try again after the collision.
    if (m_eState == EState::eCONNECTED)
    {
        Change(m_direction);
    }
}

// Changes by other ways

void CUaCall::EvUpdated(ISipUpdateSvc&, ISipServerEventControl& rControl, const CSipPacket& rUpdate)
{
    Say("call %u updated", m_uNumber);
    // An UPDATE without a direction gets a plain 200, because a body here would answer an offer
    // that was not made.
    rControl.SendResponse(200, nullptr, nullptr,
                          CUaSdp::GetDirection(rUpdate).empty() ? nullptr : m_sdp.MakeAnswer(rUpdate));
}

void CUaCall::EvSuccess(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    Say("call %u update %u", m_uNumber, rResponse.GetStatusLine()->GetCode());
    rControl.ClearClientEvents();
}

void CUaCall::EvFailure(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    Say("call %u update %u", m_uNumber, rResponse.GetStatusLine()->GetCode());
    rControl.ClearClientEvents();
}

void CUaCall::EvRefreshNeeded(ISipSessionTimerSvc&)
{
    Say("call %u refreshing", m_uNumber);
    // The refresh repeats the present direction. The mark is set only if the request went out, or
    // it would swallow the line of the user's next change.
    m_bSilentChange = JxSucceeded(Change(m_direction));
}

void CUaCall::EvSessionExpiring(ISipSessionTimerSvc&)
{
    Say("call %u expiring", m_uNumber);
    Bye();
}

void CUaCall::EvReliableResponseReceived(ISipReliableProvisionalResponseSvc& rSvc, ISipClientEventControl& rControl,
                                         const CSipPacket&)
{
    CEComPtr<ISipClientTransaction> transaction;
    // The PRACK merely acknowledges the response. Passing the event on lets the progress itself be
    // handled as well.
    rSvc.Prack(nullptr, nullptr, nullptr, transaction);
    rControl.CallNextClientEvent();
}

void CUaCall::EvResponseAcknowledged(ISipReliableProvisionalResponseSvc&, ISipServerEventControl& rControl,
                                     const CSipPacket&)
{
    Say("call %u progress acknowledged", m_uNumber);
    rControl.SendResponse(200, nullptr, nullptr, nullptr);
    // Cleared before the loop, or Respond would queue everything again.
    m_bUnacknowledged = false;
    // The queue is taken out first because Respond may append to it meanwhile. With 180, 183 and
    // 200 waiting, the 180 goes out; if it is reliable, 183 and 200 are queued once more until the
    // next PRACK.
    for (const uint16_t uCode : std::exchange(m_vecuNextAnswers, {}))
    {
        Respond(uCode); // Those behind it may have to wait again.
    }
}

void CUaCall::EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest)
{
    AnswerGenericRequest(rControl, rRequest);
}

// Transfer: of the peer

void CUaCall::EvReferAccepted(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    Say("call %u transfer accepted %u", m_uNumber, rResponse.GetStatusLine()->GetCode());
    rControl.ClearClientEvents();
}

void CUaCall::EvReferFailure(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    Say("call %u transfer refused %u", m_uNumber, rResponse.GetStatusLine()->GetCode());
    rControl.ClearClientEvents();
}

void CUaCall::EvReferProgress(ISipTransferSvc07&, ISipServerEventControl& rControl, ISipReferrerMgr::ESubscriptionState,
                              const CSipStatusLine& rStatusLine, const CHeaderList*, const CSipPacket&)
{
    Say("call %u transfer progress %u", m_uNumber, rStatusLine.GetCode());
    rControl.SendResponse(200, nullptr, nullptr, nullptr);
}

void CUaCall::EvReferFinalStatus(ISipTransferSvc07&, ISipServerEventControl& rControl,
                                 const CSipStatusLine& rStatusLine, const CHeaderList*, const CSipPacket&)
{
    Say("call %u transferred %u", m_uNumber, rStatusLine.GetCode());
    rControl.SendResponse(200, nullptr, nullptr, nullptr);
    // If the transfer failed, this call stays up so that the user can go on talking.
    if (rStatusLine.GetClass() == eSIP_STATUS_CLASS_SUCCESS)
    {
        Bye();
    }
}

// Transfer: by the peer

void CUaCall::EvTransferOffered(ISipTransferSvc07&, ISipServerEventControl& rControl, const CNameAddr& rReferTo,
                                const CSipPacket&)
{
    Say("call %u transfer offered %s", m_uNumber, Print(rReferTo.GetUri()).c_str());
    rControl.SendResponse(202, nullptr, nullptr, nullptr);
    // The REFER is accepted before the first report, and the 100 tells the peer that the new call
    // is being tried.
    ReportReferral(100);
    // The new call gets this one's number and sends its progress here. If it could not even be
    // sent, the peer is told 503, which waits its turn if the 100 is still under way.
    if (JxFailed(m_rUa.MakeCall().Call(*rReferTo.GetUri(), m_uNumber)))
    {
        ReportReferral(503);
    }
}

void CUaCall::ReportReferral(uint16_t uCode)
{
    // One report is under way at a time, and just the latest code waits. If 180 and then 200
    // arrive while the 100 is pending, 180 is overwritten and 200 follows.
    if (m_bReporting)
    {
        m_uNextReport = uCode;
        return;
    }
    const CEComPtr<ISipTransferSvc07> transfer = Get<ISipTransferSvc07>();
    const CSipStatusLine statusLine(uCode, "");
    CEComPtr<ISipClientTransaction> transaction;
    // Codes below 200 are progress and the others are final. A report that could not be sent
    // leaves the flag false, so the next one does not wait for an event that will not come.
    m_bReporting =
        JxSucceeded(uCode < 200 ? transfer->ReportProgressStatus(nullptr, 0, statusLine, nullptr, transaction)
                                : transfer->ReportFinalStatus(nullptr, statusLine, nullptr, transaction));
}

void CUaCall::OnReported(ISipClientEventControl& rControl)
{
    rControl.ClearClientEvents();
    // Has to be cleared before the next report, which would otherwise be put back in the queue.
    // Taking the code out leaves 0, for none.
    m_bReporting = false;
    if (const uint16_t uCode = std::exchange(m_uNextReport, 0); uCode != 0)
    {
        ReportReferral(uCode);
    }
}

void CUaCall::EvReplacesMatched(ISipReplacesSvc&, ISipUserAgentSvc& rReplaced, bool, const CSipPacket&, void*&)
{
    CEComPtr<ISipContext> context;
    context.QueryFrom(&rReplaced);
    // The user data is the pointer stored by the constructor. If the context or its data is
    // missing, m_uReplaced is not touched and the INVITE is handled like an ordinary one.
    if (const CUaCall* const pReplaced = context ? static_cast<CUaCall*>(context->GetUserData()) : nullptr;
        pReplaced != nullptr)
    {
        // EvInvited answers at once because of this number, and EvAcknowledged uses it to hang up
        // the old call.
        m_uReplaced = pReplaced->GetNumber();
        Say("call %u replaces %u", m_uNumber, m_uReplaced);
    }
}

} // namespace JxTech
