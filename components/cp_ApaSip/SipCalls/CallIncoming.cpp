/*
 * Takes an incoming call from its first INVITE to the ACK. EvInvited checks the INVITE, keeps its
 * offer and server event control in members and hands the call to the call manager; the line then
 * answers through Proceed, Progress, Ring and Accept. Proceed reads the kept offer, so provisional
 * responses sent before it carry no body. When these responses are reliable, m_eAfterPrack holds
 * back what the line asks for next until the PRACK arrives. The ACK completes a negotiation that
 * is still open and lets go what waited for it: a BYE, a conference or a re-INVITE.
 */
#include "SipCalls/CCallCx.h"
#include "SipConversions/CImsParser.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

// The INVITE

JxResult CCallCx::CreateServerContext(const CSipPacket& rInvite)
{
    unsigned uIndex = 0;
    if (const JxResult res = CreateContext(uIndex, true, eATTACH_SERVER_LOCATION); JxFailed(res))
    {
        return res;
    }
    // A reference of our own, since the handlers below may release context 0 while the packet is
    // still being received.
    const CEComPtr<ISipContext> context = m_vecpContext[uIndex];
    SipCallTrace(eTRACE_DEBUG, "Context 0x%08X created.", GetTraceId(context.Get()));

    const JxResult res = context->ReceivePacket(rInvite);
    if (JxSucceeded(res))
    {
        NotifyTargetSet(uIndex, &rInvite.GetPeerAddr(), true);
    }
    return res;
}

void CCallCx::EvInvited(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rInvite)
{
    // The peer of a call that we are placing, before it has answered.
    if (m_bCaller)
    {
        // The context stays, unlike after the refusal below: it belongs to the call being placed,
        // which goes on.
        SendErrorResponse(rControl, 491, "Request Pending");
        return;
    }
    if (!CheckInvite(rControl, rInvite))
    {
        ReleaseContext(0);
        return;
    }
    // Must come before the two branches: OfferCall refuses through the control that is kept here,
    // not through rControl.
    KeepInvite(rControl, rInvite);
    m_pReplacedDialog ? HandleReplaces() : OfferCall(rInvite);
}

// False: it has been refused.
bool CCallCx::CheckInvite(ISipServerEventControl& rControl, const CSipPacket& rInvite)
{
    if (RejectUnsupportedRequire(rControl, rInvite))
    {
        return false;
    }
    if (const CSipHeader* const pFrom = rInvite.GetHeaderList().Get(eHDR_FROM))
    {
        // Done ahead of the media check, so that the parties are described even for a call that is
        // refused there.
        DescribeParties(pFrom->GetNameAddr().GetUri(), rInvite.GetRequestLine()->GetRequestUri());
    }
    if (!m_stream.IsMediaNetworkAvailable())
    {
        NotifyCallObserver(ISipCallObserver::eREJECT_CALL_NO_MEDIA_NETWORK_AVAILABLE);
        SendErrorResponse(rControl, 500, "Internal Server Error");
        return false;
    }
    if (!AreContentTypesSupported(m_pStorage, rInvite))
    {
        // The body is of a foreign type, not a bad SDP, hence false: the answer is 415 whatever
        // reject code is configured for offers.
        RejectUnsupportedOffer(rControl, false);
        return false;
    }
    return true;
}

// Saves what later steps need from the INVITE, since the packet is not at hand when the line calls
// Proceed or Accept.
void CCallCx::KeepInvite(ISipServerEventControl& rControl, const CSipPacket& rInvite)
{
    if (const std::optional<std::string_view> offer = GetSdp(rInvite))
    {
        // The view points into the packet. The bytes are copied into the blob, where they wait
        // until Proceed takes them out.
        m_blobSdpInInvite.emplace().Append(*offer);
    }
    else
    {
        // Without an offer it will be ours to make one, and the option tags of the INVITE are what
        // decides about ANAT in it.
        m_stream.m_eAnatSupport =
            IsSdpAnatOptionPresent(rInvite, true, true, false) ? CStream::eANAT_SUPPORTED : CStream::eANAT_REFUSED;
    }
    if (const CSipUri* const pCalled = rInvite.GetRequestLine()->InternalGetSipUri())
    {
        m_strLocalUser = pCalled->GetUser();
    }
    m_strSipCallId = rInvite.GetHeaderList().Get(eHDR_CALL_ID)->GetValue();

    const auto prack = GetSvc<CPrackSvc>();
    if (prack && (prack->IsReliabilityRequiredByPeer() || prack->IsReliabilitySupportedByPeer()))
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::EvInvited - Make provisional response reliable.");
        // On success the reliable control is the one kept, and each provisional response then
        // waits for the PRACK of the one before.
        m_bReliableProvisional = JxSucceeded(prack->GetReliableServerEventControl(rControl, m_pSipServerEventControl));
    }
    // Reached without PRACK as well as after a failure to get the reliable control: the plain one
    // is kept, so that there is a control to answer the INVITE with in either case.
    if (!m_bReliableProvisional)
    {
        m_pSipServerEventControl = CEComPtr<ISipServerEventControl>::Share(&rControl);
    }
}

void CCallCx::OfferCall(const CSipPacket& rInvite)
{
    // Refuses before anything rings. An INVITE without an offer passes, as there is nothing yet
    // that a line could fail to answer.
    if (m_blobSdpInInvite && !m_stream.CanAnyLineAnswer(m_blobSdpInInvite->View()))
    {
        RejectUnsupportedOffer(*TakeInviteControl(), true);
        ReleaseContext(0);
        return;
    }
    CCallProperties source;
    CCallProperties destination;
    if (!CSipEngineHelper::ConvertSourceAndDestinationToCallProperties(rInvite, *m_pStorage, source, destination))
    {
        SendErrorResponse(*TakeInviteControl(), 416, "Unsupported URI Scheme");
        ReleaseContext(0);
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "User %s was INVITED by %s.", m_strRequestUriDisplay.CStr(), m_strFromDisplay.CStr());
    CSipEngineHelper::AlertInfoToProperties(rInvite, source);
    if (CCallOfPeer::Exists(rInvite.GetHeaderList().Get(eHDR_CALL_ID)->GetValue().View()))
    {
        source.SetPropertyInt(uCP_LED_BY_PEER, 1);
    }

    // False when the call no longer exists in the call manager. Then there is nobody to offer the
    // INVITE to, and it is refused with 500.
    const bool bKnown = WithCall([&](CCall& rCall) {
        rCall.GetSrcCallPeer()->GetProperties().Merge(source);
        rCall.GetDstCallPeer()->GetProperties().Merge(destination);
    });
    if (!bKnown)
    {
        SendErrorResponse(*TakeInviteControl(), 500, "Internal Server Error");
        ReleaseContext(0);
        return;
    }
    NotifyCallObserver(ISipCallObserver::eNEW_INCOMING_CALL);

    CNameAddr called;
    CSipEngineHelper::ConvertCallPropertiesToUri(destination, *m_pStorage, called);
    // Here a failure is merely logged, because Proceed sets the Contact again and does refuse the
    // call if that fails.
    if (!SetContact(called))
    {
        SipCallTrace(eTRACE_ERROR, "EvInvited- Failed to set Contact header.");
    }
    if (const std::optional<std::string_view> xml = GetApplicationBody(rInvite, "vnd.3gpp.cw+xml"))
    {
        CImsParser ims;
        // XML that cannot be parsed, or that lacks the indication, counts as no call waiting; the
        // call itself is not refused for it.
        m_bCallWaitingAlert = JxSucceeded(ims.Parse(*xml)) && ims.GetWaitingIndication().value_or(false);
    }
    // Comes last, because the line may react to the setup with Proceed or Ring, which use the
    // members filled in above.
    m_pStorage->GetCallInterface()->CallSetup(m_uCallId);
}

// The stack has answered an INVITE by itself. When it was the first, no call will come of it.
void CCallCx::ReleaseRefusedInvite()
{
    // All three must hold. A refused re-INVITE finds the state past eIDLE, and a kept control
    // means that an INVITE is still waiting for our answer; in both cases the context is needed.
    if (m_eState == eIDLE && !m_bCaller && !m_pSipServerEventControl)
    {
        ReleaseContext(0);
    }
}

void CCallCx::EvRequestRejected(ISipSessionSvc&, void*, const CSipPacket& rRequest, JxResult)
{
    if (rRequest.IsRequest(eSIP_METHOD_INVITE))
    {
        ReleaseRefusedInvite();
    }
}

void CCallCx::EvRequestIntervalTooSmall(ISipSessionTimerSvc&, void*, const CSipPacket&)
{
    SipCallTrace(eTRACE_WARNING, "Session timer received value is too low.");
    ReleaseRefusedInvite();
}

void CCallCx::EvCancelled(ISipSessionSvc&, ISipServerEventControl& rControl, const CSipPacket& rCancel)
{
    SipCallTrace(eTRACE_DEBUG, "Session cancelled.");
    SendErrorResponse(rControl, 487, "Request Terminated");
    // The 487 was the final response to the INVITE. With the control gone, a late Accept or Ring
    // from the line finds nothing to answer and returns.
    m_pSipServerEventControl.Reset();
    // The cause is the one in the Reason header of the CANCEL if the settings and the line let it
    // count, else normal clearing.
    ReleaseEndedDialog(0, ParseReasonCause(rCancel, uCAUSE_NORMAL_CLEARING));
}

// What the line says to it

bool CCallCx::Proceed(unsigned uLineId, unsigned uChannelId)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::Proceed.");
    if (m_bProceeded)
    {
        // On an ISDN bus another phone may answer than the one that was the first to ring, and on another channel.
        if (uChannelId != 0 && m_stream.SetNewChannelId(uChannelId))
        {
            m_uChannelId = uChannelId;
        }
        return true;
    }
    if (!m_pSipServerEventControl)
    {
        return false;
    }
    SetLineId(uLineId);
    m_uChannelId = m_stream.m_uChannelId = uChannelId;
    SipCallTrace(eTRACE_DEBUG, "Proceed call now.");
    // Set before the offer is read. From here on provisional responses go through the media
    // negotiation, and a PRACK may be negotiated too.
    m_bProceeded = true;

    CCallProperties source;
    CCallProperties destination;
    // The properties are copied out, so that the rest can work without the call. If it is gone,
    // both sets stay empty.
    WithCall([&](CCall& rCall) {
        source = rCall.GetSrcCallPeer()->GetProperties();
        destination = rCall.GetDstCallPeer()->GetProperties();
    });
    CNameAddr called;
    CSipEngineHelper::ConvertCallPropertiesToUri(destination, *m_pStorage, called);
    // Moves the offer out of the member, so it is read once. The local blob has to outlive the
    // view passed to Receive below.
    const std::optional<CBlob> blobOffer = std::exchange(m_blobSdpInInvite, std::nullopt);

    // The order counts: local capabilities must be set before the offer is matched against them.
    // An unusable offer is refused as such and returns at once, while a failure on our side, in
    // the capabilities or the Contact, falls through to the 500 at the end.
    if (!m_stream.SetupLocalCaps(source))
    {
        SipCallTrace(eTRACE_ERROR, " Could not initialize stream, local capabilities invalid.");
    }
    else if (JxFailed(m_mediaNegotiation.Receive(true, blobOffer ? std::optional(blobOffer->View()) : std::nullopt)) ||
             (blobOffer && !m_stream.CanAnswer())) // Nobody shall lift for a call that cannot be answered.
    {
        SipCallTrace(eTRACE_ERROR, "Failed to interpret remote SDP offer.");
        RefuseOffer();
        return false;
    }
    else if (!SetContact(called))
    {
        SipCallTrace(eTRACE_ERROR, "Failed to set Contact header.");
    }
    else
    {
        return true;
    }
    SendErrorResponse(*TakeInviteControl(), 500, "Internal Server Error");
    SessionFailed();
    return false;
}

void CCallCx::RefuseOffer()
{
    // The INVITE gets its 415 or 488 first, and only then is the call ended; SessionFailed is not
    // told why.
    RejectUnsupportedOffer(*TakeInviteControl(), true);
    SessionFailed();
}

void CCallCx::Progress(bool bStream, bool bAllow183WithoutSdp)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::Progress with stream %s. Allow 183 without SDP = %s.", bStream ? "on" : "off",
                 bAllow183WithoutSdp ? "yes" : "no");
    const bool bHasProgress = m_eState >= ePROGRESSING && m_eState <= ePROG_RINGING_STREAM;
    // With sound, a response is due unless early sound is already on. Without it, one is due only
    // if a 183 may go without SDP and no progress was reported: Progress(false, true) in
    // ePROG_RINGING sends nothing.
    if (bStream ? !HasEarlySound(m_eState) : bAllow183WithoutSdp && !bHasProgress)
    {
        SendProvisionalResponse(false, bStream);
    }
}

void CCallCx::Ring(bool bStream, bool bAllow180WithSdp, bool bCallWaiting)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::Ring with stream %s. Allow 180 with SDP = %s.", bStream ? "on" : "off",
                 bAllow180WithSdp ? "yes" : "no");
    // Can clear the flag but not set it: the 180 carries the call-waiting alert if the INVITE
    // asked for it and each Ring so far has agreed.
    m_bCallWaitingAlert &= bCallWaiting;

    if (!bAllow180WithSdp && (bStream || HasEarlySound(m_eState)))
    {
        // Where a 180 may not carry SDP, a 183 brings the sound instead. Once early sound is on,
        // Progress finds nothing to add, so such a Ring sends nothing at all.
        Progress(bStream, false);
    }
    else if (m_eState == ePROG_RINGING_STREAM || (m_eState == ePROG_RINGING && !bStream))
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::Ring already in ring state.");
    }
    else
    {
        SendProvisionalResponse(true, bStream);
    }
}

// Sends a 180 or a 183, or notes it for later while a PRACK is due. The state after it is worked
// out from the wanted state, so that a request does not undo an earlier one.
void CCallCx::SendProvisionalResponse(bool bRinging, bool bStream)
{
    if (!m_pSipServerEventControl)
    {
        SipCallTrace(eTRACE_DEBUG, "Cannot send Progressing while the call is connected. This is normal when using "
                                   "early connect. Ignore the event.");
        return;
    }

    // Sound, once wanted, stays; and a 183 does not take back a 180 that said as much.
    const ECallState eBefore = GetWantedState();
    bStream |= HasEarlySound(eBefore);
    const ECallState eRinging = bStream ? ePROG_RINGING_STREAM : ePROG_RINGING;
    // Example: a silent 183 after a silent 180 leaves ePROG_RINGING. A 183 with sound after that
    // same 180 gives ePROG_STREAM, because the 180 did not promise sound.
    const ECallState eAfter = bRinging || eBefore == eRinging ? eRinging : bStream ? ePROG_STREAM : ePROGRESSING;

    if (m_eAfterPrack)
    {
        SipCallTrace(
            eTRACE_DEBUG,
            "Cannot send Progressing because the call did not receive PRACK for the previous provisional response.");
        // One slot is enough, as the latest state includes what was asked before. A buffered
        // accept or release outranks any progress and is left in place.
        m_eAfterPrack = eBefore >= eCONNECTED ? eBefore : eAfter;
        return;
    }

    // While a group of lines rings, no line has read the offer yet: there is nothing to say about media.
    CBodyPtr pBody;
    if (bStream && m_bProceeded)
    {
        m_mediaNegotiation.SetStreamReady();
    }
    const JxResult res =
        m_bProceeded ? m_mediaNegotiation.Send(m_bReliableProvisional, CSipMediaNegotiation::eNT_NONE, false, pBody)
                     : resS_OK;
    if (JxFailed(res))
    {
        SipCallTrace(eTRACE_ERROR, "Cannot accept the INVITE. The intepretation of the offer return error %u-%u.",
                     GetResultPackage(res), GetResultCode(res));
        // The negotiation cannot produce a body for this offer, so waiting for Accept would not
        // help: the INVITE is refused now.
        RefuseOffer();
        return;
    }
    // Before Proceed the state is noted without sound even if sound was asked for. Otherwise a
    // later request with sound would be taken as done, and its SDP would not go out.
    SetState(m_bProceeded ? eAfter : bRinging ? ePROG_RINGING : ePROGRESSING);
    if (m_bReliableProvisional)
    {
        // Marks that a PRACK is due. It equals m_eState, by which SendBufferedResponse sees that
        // nothing new was asked for in the meantime.
        m_eAfterPrack = m_eState;
    }
    // The control is used but not taken: the INVITE still needs its final response.
    SendResponse(*m_pSipServerEventControl, bRinging ? 180 : 183, bRinging ? "Ringing" : "Session Progress",
                 std::move(pBody));
}

void CCallCx::Accept()
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::Accept");
    if (!m_pSipServerEventControl)
    {
        return;
    }
    if (m_eAfterPrack)
    {
        SipCallTrace(eTRACE_DEBUG, "Cannot send 200 OK because the call did not receive a PRACK for the previous "
                                   "provisional response.Send it later.");
        // The maximum keeps a buffered release, which ranks above eCONNECTED, from being turned
        // back into an accept.
        m_eAfterPrack = std::max(*m_eAfterPrack, eCONNECTED);
        return;
    }

    CBodyPtr pBody;
    m_mediaNegotiation.SetStreamReady();
    if (JxFailed(m_mediaNegotiation.Send(true, CSipMediaNegotiation::eNT_NONE, true, pBody)))
    {
        SipCallTrace(eTRACE_ERROR, "Received invitation refused.");
        RefuseOffer();
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "Received invitation accepted.");
    // Taking the control ends the time for provisional responses; a Ring after this finds none and
    // is ignored.
    SendResponse(*TakeInviteControl(), 200, "OK", std::move(pBody));
    SetState(eCONNECTED);
}

// PRACK

void CCallCx::EvResponseAcknowledged(CPrackSvc&, ISipServerEventControl& rControl, const CSipPacket& rPrack)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvResponseAcknowledged");
    CBodyPtr pBody;
    // When a release is buffered, the INVITE is about to be refused, so the SDP in the PRACK is
    // not looked at.
    const char* const pszFault = m_eAfterPrack == eTERMINATING ? nullptr : NegotiateInPrack(rPrack, pBody);
    // The PRACK is answered even if its SDP was at fault, and before any buffered response to the
    // INVITE goes out.
    SendResponse(rControl, 200, "OK", std::move(pBody));
    if (pszFault != nullptr)
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::EvResponseAcknowledged -%s", pszFault);
        SessionFailed();
        return;
    }
    SendBufferedResponse();
}

// Answers what went wrong, or null.
const char* CCallCx::NegotiateInPrack(const CSipPacket& rPrack, CBodyPtr& rpBody)
{
    const std::optional<std::string_view> sdp = GetSdp(rPrack);
    if (!AreContentTypesSupported(m_pStorage, rPrack))
    {
        return "Receive unsupported content.";
    }
    // No line has read the first offer yet, so there is no negotiation that this SDP could belong
    // to.
    if (!m_bProceeded)
    {
        return nullptr;
    }
    if (JxFailed(m_mediaNegotiation.Receive(true, sdp)))
    {
        return "Cannot accept received SDP.";
    }
    // The 200 of a PRACK carries an answer to the PRACK's own offer, and nothing else (RFC 3262, 5).
    const bool bOffer = sdp && m_mediaNegotiation.IsOfferReceived();
    return bOffer && JxFailed(m_mediaNegotiation.Send(true, CSipMediaNegotiation::eNT_NONE, true, rpBody))
               ? "Cannot generate response."
               : nullptr;
}

void CCallCx::SendBufferedResponse()
{
    // Has to be emptied first: Accept and SendProvisionalResponse would otherwise believe that a
    // PRACK is still due and buffer the response again.
    const std::optional<ECallState> eWanted = std::exchange(m_eAfterPrack, std::nullopt);
    if (eWanted == eTERMINATING)
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::EvResponseAcknowledged - Send buffered call release response (%u).",
                     m_uBufferedCause);
        RefuseInvite(m_uBufferedCause);
        EndDialog(m_uBufferedCause);
    }
    else if (eWanted == eCONNECTED)
    {
        SipCallTrace(eTRACE_DEBUG, "CCallCx::EvResponseAcknowledged - Send buffered accept response.");
        Accept();
    }
    else if (eWanted && eWanted != m_eState)
    {
        const bool bRinging = eWanted == ePROG_RINGING || eWanted == ePROG_RINGING_STREAM;
        const bool bStream = HasEarlySound(*eWanted);
        SipCallTrace(eTRACE_DEBUG, "CCallCx::EvResponseAcknowledged - Send buffered %s%s response",
                     bRinging ? "ringing" : "progressing", bStream ? " with stream" : "");
        SendProvisionalResponse(bRinging, bStream);
    }
}

void CCallCx::EvInvalidPrack(CPrackSvc&, void*, const CSipPacket&, JxResult)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvInvalidPrack");
}

void CCallCx::EvReliableProvisionalResponseTimeout(CPrackSvc&, void*)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::EvReliableProvisionalResponseTimeout");
    SessionFailed();
}

// ACK

void CCallCx::EvAcknowledged(ISipSessionSvc&, void*, const CSipPacket& rAck)
{
    // A later ACK, for a re-INVITE, must not report the call as established a second time.
    const bool bFirst = !std::exchange(m_bAcknowledged, true);
    if (IsTerminating())
    {
        // The side that was called may not send a BYE before the ACK to its 200 (RFC 3261, 15), so
        // a release in between was put off until now.
        SendDeferredBye("EvAcknowledged");
        return;
    }
    // A re-INVITE of ours may have overtaken the ACK: it is that one's offer which waits for an answer then.
    if (!m_mediaNegotiation.IsMediaNegotiated() && !HasSipClientTransaction() && !NegotiateInAck(rAck))
    {
        SipCallTrace(eTRACE_ERROR, "Capabilities negotiation failed.");
        SessionFailed();
        return;
    }

    SipCallTrace(eTRACE_DEBUG, "Session established.");
    if (bFirst)
    {
        NotifyCallObserver(ISipCallObserver::eINCOMING_CALL_ESTABLISHED);
    }
    // The member is emptied before the call, so the function runs once, even if it leads to
    // another deferral.
    if (const auto confer = std::exchange(m_deferredConference, nullptr))
    {
        confer();
    }
    SendBufferedReInvite();
}

// Closes a negotiation that is still open at the ACK. False makes the caller end the call.
bool CCallCx::NegotiateInAck(const CSipPacket& rAck)
{
    if (const std::optional<std::string_view> answer = GetSdp(rAck))
    {
        // SDP in an ACK is the answer to the offer in our 200, which was sent because the INVITE
        // came without one.
        const bool bAccepted = ReceiveAnswer(rAck, answer);
        if (bAccepted)
        {
            UpdateHoldState(false);
        }
        return bAccepted;
    }
    // Most phones pass over a second offer in the responses to one INVITE (RFC 3261, 13.2.1).
    if (m_mediaNegotiation.WithdrawInitialResume())
    {
        return SendInvite(eINVITE_VOICE);
    }

    // That of an earlier INVITE owes no answer.
    uint64_t uCSeq = 0;
    if (const CSipHeader* const pCSeq = rAck.GetHeaderList().Get(eHDR_CSEQ))
    {
        pCSeq->GetValue().GetUint64(uCSeq);
    }
    // Example: an ACK with CSeq 1 when the peer's last request had 2 belongs to an older INVITE
    // and is let pass. With equal numbers the answer is really missing. Without a CSeq header
    // uCSeq stays 0 and counts as old.
    if (uCSeq < GetSvc<ISipUserAgentSvc>()->GetRemoteCSeq64())
    {
        return true;
    }
    SipCallTrace(eTRACE_ERROR, "The media negotiation is not completed at the reception of the ACK.");
    return false;
}

void CCallCx::EvAckNotReceived(ISipSessionSvc&, void*, const CSipPacket&)
{
    NotifyCallObserver(ISipCallObserver::eCALL_FAIL_DESTINATION_UNREACHABLE);
    SessionFailed(uCAUSE_TIMER_EXPIRY);
}

} // namespace JxTech
