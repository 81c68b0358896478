/*
 * Carries out hold, resume and conference commands from the line, answers re-INVITEs and UPDATEs
 * from the peer, and keeps the session timer alive. A command that needs a re-INVITE gets its
 * result later through ReportInviteResult, which recognises it by m_eLastInviteType; if nothing
 * could be sent, failure is reported at once. Offers from the peer pass the refusal checks first,
 * then NegotiateInRequest, which produces the body and updates the hold state. Refreshes go out as
 * INVITE or UPDATE, and a peer that does not know UPDATE is tried with INVITE.
 */
#include "SipCalls/CCallCx.h"

#include "Crypto/CSecurePrng.h"
#include "SipConversions/SipCauses.h"

#include <string>

namespace JxTech
{

// What the line asks for

void CCallCx::Hold()
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::Hold.");
    // Only a request that never left is reported here. Once the INVITE is out, ReportInviteResult
    // sends the result, so the line does not get two.
    if (!SendHoldInvite(eINVITE_HOLD, "Hold", "hold"))
    {
        CmSendMessage<CCallMessageInfoHoldResult>(false);
    }
}

void CCallCx::Unhold(unsigned uNewChannelId)
{
    // Zero means no change of channel. On channel 5, both 0 and 5 keep it, while 7 moves the
    // stream first and m_uChannelId follows only if that worked.
    if (uNewChannelId == 0 || uNewChannelId == m_uChannelId)
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::Unhold.");
    }
    else if (m_stream.SetNewChannelId(uNewChannelId))
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::Unhold. Change channel ID to %u.", uNewChannelId);
        m_uChannelId = uNewChannelId;
    }
    else
    {
        // The resume goes on regardless, on the old channel.
        SipCallTrace(eTRACE_ERROR, "CCallCx::Unhold. Failed to change to channel ID %u.", uNewChannelId);
    }

    if (!SendHoldInvite(eINVITE_UNHOLD, "Unhold", "unhold"))
    {
        CmSendMessage<CCallMessageInfoResumeResult>(false);
    }
}

// Returns false when no INVITE was sent, and the caller must then report the failure. The two
// strings serve the traces only.
bool CCallCx::SendHoldInvite(EInviteReason eReason, const char* pszOperation, const char* pszVerb)
{
    if (!IsEstablished())
    {
        SipCallTrace(eTRACE_WARNING, "CCallCx::%s - Cannot %s call in state %s.", pszOperation, pszVerb,
                     GetStateName());
        return false;
    }
    if (m_mediaNegotiation.IsT38Session())
    {
        SipCallTrace(eTRACE_WARNING, "CCallCx::%s - Cannot %s a non audio session.", pszOperation, pszVerb);
        return false;
    }
    if (!SendInvite(eReason))
    {
        SipCallTrace(eTRACE_WARNING, "CCallCx::%s - Fail to send the %s re-INVITE.", pszOperation, pszVerb);
        return false;
    }
    return true;
}

// A re-INVITE fails without ending the call only when it has crossed one of the peer, or for want of credentials.
void CCallCx::ReportInviteResult(bool bSuccess, const char* pszReason)
{
    if (!bSuccess && (m_eLastInviteType == eINVITE_HOLD || m_eLastInviteType == eINVITE_UNHOLD))
    {
        SipCallTrace(eTRACE_WARNING, "%s re-INVITE failed because of %s.", GetInviteReasonName(m_eLastInviteType),
                     pszReason);
    }
    else if (bSuccess && m_eLastInviteType >= eINVITE_HOLD && m_eLastInviteType <= eINVITE_CONFERENCE_UNHOLD)
    {
        // The test relies on the order of EInviteReason: whatever lies between eINVITE_HOLD and
        // eINVITE_CONFERENCE_UNHOLD is traced as a resume, except eINVITE_HOLD itself.
        SipCallTrace(eTRACE_DEBUG, "Session %sholded%s.", m_eLastInviteType == eINVITE_HOLD ? "" : "un",
                     m_eLastInviteType == eINVITE_CONFERENCE_UNHOLD ? " for conference" : "");
    }

    // Other re-INVITEs, such as those for fax, voice or the session timer, have no one waiting for
    // a result and send no message.
    if (m_eLastInviteType == eINVITE_HOLD)
    {
        CmSendMessage<CCallMessageInfoHoldResult>(bSuccess);
    }
    else if (m_eLastInviteType == eINVITE_UNHOLD)
    {
        CmSendMessage<CCallMessageInfoResumeResult>(bSuccess);
    }
    else if (m_eLastInviteType == eINVITE_CONFERENCE_UNHOLD)
    {
        ReportConferenceResult(bSuccess, pszReason);
    }
}

// Moves the call to the channel of the conference. Each step that fails undoes what went before
// and reports through ReportConferenceResult; a re-INVITE is needed only if the call is on hold or
// has lost its peer.
void CCallCx::ConferenceCommand(unsigned uChannelId, bool bConference, bool bSilentHold)
{
    SipCallTrace(eTRACE_DEBUG, "Conference command request (conference=%d, silent hold=%d).", bConference, bSilentHold);
    if (!IsEstablished() || m_eRole != eBASIC_CALL)
    {
        ReportConferenceResult(false, IsEstablished() ? "not in compatible role" : "call not connected");
        return;
    }
    if (!m_bAcknowledged && !m_mediaNegotiation.IsMediaStreamEstablished())
    {
        SipCallTrace(eTRACE_DEBUG, "The conference waits for the answer in the ACK: there is no sound to mix yet.");
        // The arguments are captured by value, so the later run repeats every check with the same
        // command. The lambda also holds this and must not outlive the call.
        m_deferredConference = [=, this] { ConferenceCommand(uChannelId, bConference, bSilentHold); };
        return;
    }
    if (bSilentHold && !m_stream.PauseRtpAndVoice(true))
    {
        ReportConferenceResult(false, "cannot pause RTP and voice");
        return;
    }
    if (!m_stream.SetNewChannelId(uChannelId))
    {
        // Only a pause made by this command is undone.
        if (bSilentHold && !m_stream.UnPauseRtpAndVoice(false))
        {
            SipCallTrace(eTRACE_ERROR, "CCallCx::ConferenceCommand - Faile to un-pause RTP and voice.");
        }
        ReportConferenceResult(false, "cannot set the new channel ID");
        return;
    }

    // The old channel is saved once the stream has moved, so a later failure can go back. Going
    // from 3 to 8 saves 3 and sets m_uChannelId to 8.
    m_uSavedChannelId = std::exchange(m_uChannelId, uChannelId);
    m_stream.m_bInConference = bConference;
    // A silent hold needs nothing from the peer, and a call that is not held already has its
    // media, so both succeed at once. Otherwise the result waits for the answer to the INVITE.
    if (bSilentHold || !(IsHeldLocally() || m_stream.HasLostPeer()))
    {
        ReportConferenceResult(true);
    }
    else if (!SendInvite(eINVITE_CONFERENCE_UNHOLD))
    {
        ReportConferenceResult(false, "cannot send invite");
    }
}

void CCallCx::ReportConferenceResult(bool bSuccess, const char* pszReason)
{
    // Taking the saved channel and leaving 0 makes sure that it is restored at most once.
    const unsigned uSavedChannelId = std::exchange(m_uSavedChannelId, 0);
    // Success keeps the value set by the command, which may be false when leaving a conference;
    // failure always clears it.
    m_stream.m_bInConference &= bSuccess;
    if (bSuccess)
    {
        SipCallTrace(eTRACE_DEBUG, "Successfully executed conference command.");
    }
    else
    {
        SipCallTrace(eTRACE_WARNING, "Failed to execute conference command because of '%s'.", pszReason);
    }
    // The old channel is set again only after a failure that followed the move. With nothing
    // saved, the stream was never moved and is left alone.
    const bool bChannelLost = !bSuccess && uSavedChannelId != 0 && !m_stream.SetNewChannelId(uSavedChannelId);
    // Read back from the stream, this is right after a success, after a return to the old channel
    // and after a failed return.
    m_uChannelId = m_stream.m_uChannelId;
    CmSendMessage<CCallMessageInfoConferenceCommandResult>(bSuccess);

    // The result is sent before the call is finished, so the line gets its answer first.
    if (bChannelLost)
    {
        SipCallTrace(eTRACE_ERROR, "Failed to restore the old channel ID %u. Terminate the call.", uSavedChannelId);
        FinishCall();
    }
}

// Who holds the call

void CCallCx::SetHoldState(bool bLocal, bool bRemote)
{
    // A late exchange must not bring a call that is still being set up or already ending into a
    // connected state.
    if (IsEstablished())
    {
        // Both sides holding gives eALL_HOLD, one side gives its own state, and neither gives
        // eCONNECTED. IsEstablished must hold for all four, or a held call could not be resumed.
        SetState(bLocal ? (bRemote ? eALL_HOLD : eLOCAL_HOLD) : (bRemote ? eREMOTE_HOLD : eCONNECTED));
    }
}

// After each exchange. The call manager hears of holds and resumes by turns.
void CCallCx::UpdateHoldState(bool bOfferReceived)
{
    SetHoldState(IsHeldLocally(), m_stream.IsTrulyRemotelyPaused());

    // A peer that we hold answers as if it held us: only its own offers tell.
    if (!IsEstablished() || (IsHeldLocally() && !bOfferReceived))
    {
        return;
    }
    const bool bHeld = IsHeldRemotely();
    // Compares with the last report and stores the new value in one step. Offers that say held,
    // held, resumed thus give one hold and one resume message.
    if (std::exchange(m_bHoldReported, bHeld) == bHeld)
    {
        SipCallTrace(eTRACE_DEBUG, "Don't notify the manager that the call %s by the peer.",
                     bHeld ? "have been put on hold" : "is resumed");
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "Notify the manager that call %s by the peer.",
                 bHeld ? "have been put on hold" : "is resumed");
    bHeld ? CmSendMessage<CCallMessageInfoHold>() : CmSendMessage<CCallMessageInfoResume>();
    if (!bHeld && m_eRole == eTRANSFEREE_TRANSFEROR)
    {
        RejectTransfer(); // The transferor would rather talk to the line himself than wait for the target.
    }
}

// What the peer asks for

// Nothing may start the media again.
bool CCallCx::RejectWhileEnding(IEComUnknown& rSvc, ISipServerEventControl& rControl)
{
    // A call counts as ending also when it is due to terminate after the PRACK, or when the
    // request belongs to a fork that lost. True means the 481 has been sent and the caller must
    // stop.
    const bool bEnding = IsTerminating() || m_eAfterPrack == eTERMINATING || IsLostFork(FindContext(rSvc));
    if (bEnding)
    {
        SendErrorResponse(rControl, 481, nullptr);
    }
    return bEnding;
}

// The body is the answer to the offer, or without one our own offer.
JxResult CCallCx::NegotiateInRequest(std::optional<std::string_view> offer, bool bNotifyOffer, CBodyPtr& rpBody)
{
    // Must come before Receive and Send, so that the offer and our body are both worked out from
    // what the stream supports now.
    m_stream.UpdateStreamSupport();
    JxResult res = m_mediaNegotiation.Receive(true, offer);
    if (JxSucceeded(res))
    {
        res = m_mediaNegotiation.Send(true, offer ? CSipMediaNegotiation::eNT_NONE : CSipMediaNegotiation::eNT_FULL,
                                      true, rpBody);
    }
    // Without an offer from the peer there is nothing to read a hold from yet: its answer comes
    // with the ACK.
    if (JxSucceeded(res) && offer)
    {
        UpdateHoldState(bNotifyOffer);
    }
    return res;
}

// Takes a new offer, or makes one if the INVITE has none. The refusals come before any
// negotiation, so a refused request leaves the current media as it is.
void CCallCx::EvReInvited(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rInvite)
{
    m_pReplacedDialog.Reset();
    if (RejectUnsupportedRequire(rControl, rInvite) || RejectWhileEnding(rSvc, rControl))
    {
        return;
    }
    if (!AreContentTypesSupported(m_pStorage, rInvite))
    {
        RejectUnsupportedOffer(rControl, false);
        return;
    }
    // It has overtaken the ACK with the answer to our offer.
    if (!m_mediaNegotiation.IsNegotiationCompleted())
    {
        RejectCrossingOffer(rControl);
        return;
    }

    const std::optional<std::string_view> offer = GetSdp(rInvite);
    // We are about to make the offer, so the refusal of ANAT must be noted before
    // NegotiateInRequest writes it.
    if (!offer && !IsSdpAnatOptionPresent(rInvite, true, true, false))
    {
        m_stream.m_eAnatSupport = CStream::eANAT_REFUSED;
    }
    CBodyPtr pBody;
    const JxResult res = NegotiateInRequest(offer, true, pBody);
    if (JxSucceeded(res))
    {
        SendResponse(rControl, 200, "OK", std::move(pBody));
        return;
    }

    // Without an offer the failure is ours, hence 500. With one, the peer asked for something that
    // we cannot accept.
    if (!offer)
    {
        SendErrorResponse(rControl, 500, "Problems generating SDP offer");
    }
    else if (res == resFE_SIPENGINE_NO_COMMON_MEDIA && m_mediaNegotiation.IsT38Offered() && !m_stream.MayUseT38())
    {
        SendErrorResponse(rControl, 488, "Not Acceptable Here");
    }
    else
    {
        RejectUnsupportedOffer(rControl, true);
    }
    // Closes the failed negotiation. Left open, it would make the next offer look like a crossing
    // one.
    m_mediaNegotiation.Cancel();
}

// SIP ends a cancelled INVITE with 487. The media and the hold state are not touched.
void CCallCx::EvReInviteCancelled(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket&)
{
    SendErrorResponse(rControl, 487, "Request Terminated");
}

void CCallCx::EvUpdated(ISipUpdateSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rUpdate)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvUpdated.");
    const std::optional<std::string_view> offer = GetSdp(rUpdate);
    // An UPDATE without an offer cannot restart the media, so it is answered even while the call
    // is ending.
    if (RejectUnsupportedRequire(rControl, rUpdate) || (offer && RejectWhileEnding(rSvc, rControl)))
    {
        return;
    }
    if (offer && !AreContentTypesSupported(m_pStorage, rUpdate))
    {
        SendErrorResponse(rControl, 488, "Not Acceptable Here");
        return;
    }
    if (offer && !m_mediaNegotiation.IsNegotiationCompleted())
    {
        RejectCrossingOffer(rControl);
        return;
    }

    CBodyPtr pBody;
    // With false, an UPDATE that arrives while we hold the call changes the state but sends no
    // hold or resume message. Without an offer, the 200 goes out with an empty body and the media
    // stays as it is.
    const JxResult res = offer ? NegotiateInRequest(offer, false, pBody) : resS_OK;
    if (JxSucceeded(res))
    {
        SendResponse(rControl, 200, "OK", std::move(pBody));
    }
    else if (res == resFE_SIPENGINE_NO_COMMON_MEDIA)
    {
        SendErrorResponse(rControl, 488, "Not Acceptable Here");
        // The offer is dropped and the call goes on with what was agreed before. Other errors go
        // to SessionFailed.
        m_mediaNegotiation.Cancel();
    }
    else
    {
        SipCallTrace(eTRACE_ERROR, "CCallCx::EvUpdated - Cannot handle offer. See previous error.");
        SendErrorResponse(rControl, 500, "Internal Server Error");
        SessionFailed();
    }
}

// RFC 3311, 5.2.
void CCallCx::RejectCrossingOffer(ISipServerEventControl& rControl)
{
    constexpr unsigned uMAX_RETRY_AFTER_S = 9;

    // Our own offer is still unanswered, so both sides have offered at once. The open negotiation
    // is not cancelled here, because its answer is still to come.
    if (m_mediaNegotiation.IsAnswerNotReceived())
    {
        SendErrorResponse(rControl, 491, "Request Pending");
    }
    else if (m_mediaNegotiation.IsOfferReceived())
    {
        auto pHeaders = std::make_unique<CHeaderList>();
        // The wait is 1 to 9 seconds: a draw of 17 gives 1 + 8 = 9, a draw of 18 gives 1 + 0 = 1.
        pHeaders->Insert(std::make_unique<CSipHeader>(
            "Retry-After", CRawHeader(CString(std::to_string(1 + DrawRandom() % uMAX_RETRY_AFTER_S)))));
        SendErrorResponse(rControl, 500, "Internal Server Error", std::move(pHeaders));
    }
    else
    {
        SipCallTrace(eTRACE_ERROR, "Received UPDATE on invalid negociation state.");
        SendErrorResponse(rControl, 500, "Received UPDATE in invalid media negociation state");
    }
}

// There is no event control to answer with, so the request is only traced.
void CCallCx::EvInvalidUpdate(ISipUpdateSvc&, void*, const CSipPacket&, JxResult)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvInvalidUpdate.");
}

// The session timer

void CCallCx::EvRefreshNeeded(ISipSessionTimerSvc& rSvc)
{
    // An INVITE that waits to be sent again after a 491 refreshes the session too.
    if (!IsEstablished() || FindContext(rSvc) != 0 || m_eRequestPendingMethod == eSIP_METHOD_INVITE)
    {
        // Only the session with context 0 is refreshed; timers of other contexts are ignored.
        return;
    }
    // Another request of ours is still open when the refresh falls due, so no second one is
    // started.
    if (HasSipClientTransaction())
    {
        SipCallTrace(eTRACE_ERROR, "Session refresh failed.");
    }
    else if (m_bReInviteRefused ||
             m_pStorage->GetSessionRefreshRequestMethod() == ESessionRefreshRequestMethod::eUPDATE)
    {
        // UPDATE is used by configuration, or because the peer has refused re-INVITEs.
        RefreshByUpdate();
    }
    else
    {
        SendInvite(eINVITE_SESSION_TIMER);
    }
}

void CCallCx::RefreshByUpdate()
{
    // Sent without a body, so the media is not negotiated again. The outcome arrives through the
    // ISipUpdateSvc events below, and the transaction is not kept.
    if (CTransactionPtr transaction; JxFailed(GetSvc<ISipUpdateSvc>()->Update(nullptr, nullptr, nullptr, transaction)))
    {
        SipCallTrace(eTRACE_ERROR, "Send UPDATE failed because the request cannot be sent.");
    }
}

void CCallCx::EvSessionExpiring(ISipSessionTimerSvc& rSvc)
{
    // An expiry in another context must not end this call.
    if (!IsTerminating() && FindContext(rSvc) == 0)
    {
        SessionFailed();
    }
}

void CCallCx::EvProgress(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvProgress.");
}

void CCallCx::EvSuccess(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvSuccess.");
    if (!AreContentTypesSupported(m_pStorage, rResponse))
    {
        SipCallTrace(eTRACE_ERROR, "Received unexpected SDP in response to UPDATE.");
        SessionFailed();
    }
}

void CCallCx::EvFailure(ISipUpdateSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    const uint16_t uStatusCode = rResponse.GetStatusLine()->GetCode();
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvFailure %d", uStatusCode);
    // 405 and 501 say that the peer does not support UPDATE, not that the session is gone.
    const bool bUnknown = uStatusCode == 405 || uStatusCode == 501;
    if (bUnknown)
    {
        NotifyCallObserver(ISipCallObserver::eUPDATE_METHOD_NOT_ALLOWED_BY_PEER);
    }
    if (bUnknown && !m_bReInviteRefused)
    {
        // Falls back to INVITE only if that has not been refused too; otherwise the two methods
        // would take turns failing.
        SendInvite(eINVITE_SESSION_TIMER);
    }
    else if (IsMereRefusal(rResponse))
    {
        GetSvc<ISipSessionTimerSvc>()->RestartTimers(); // He is there.
    }
    else if (uStatusCode == 408 || uStatusCode == 481)
    {
        // After 408 or 481 the peer no longer answers or no longer knows the dialog. The cause
        // mapped from the status code is handed to ParseReasonCause together with the response.
        // Any other code that reaches this point changes nothing.
        SessionFailed(ParseReasonCause(rResponse, MapSipStatusToCause(*m_pStorage, uStatusCode)));
    }
}

} // namespace JxTech
