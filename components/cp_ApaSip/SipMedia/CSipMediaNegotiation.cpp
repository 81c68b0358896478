/*
 * Runs the offer/answer exchange of a call as a state machine and makes the stream follow the
 * result. Send decides from the state whether an outgoing message carries an offer, an answer, a
 * repetition or nothing, and Receive takes an incoming description as an offer or an answer by the
 * same state. Both a sent and a received answer end in ApplyMediaNegotiation, which starts,
 * pauses, restarts or switches the sound and T.38. The state has to move before that step, which
 * refuses to work on an unfinished exchange. Cancel takes back an exchange that failed.
 */
#include "SipMedia/CSipMediaNegotiation.h"

#include "CallManager/CCallTable.h"
#include "SipConversions/InfoBodies.h"

// The operation and the format are joined by literal concatenation, so both must be string
// literals.
#define NegotiationTrace(eLevel, pszOperation, ...)                                                                    \
    SipCallTraceOf(m_rStream, (eLevel), "CSipMediaNegotiation::" pszOperation " - " __VA_ARGS__)

namespace JxTech
{

namespace
{

const char* YesNo(bool b)
{
    return b ? "yes" : "no";
}

} // namespace

// State

const char* CSipMediaNegotiation::GetCurrentStateName() const
{
    // Indexed by m_eState, so the order must be that of ENegotiationState.
    static constexpr const char* ms_apszNAMES[] = {
        "Idle",           "Sent Unreliable Offer",  "Wait Answer", "Wait Reliable Answer",
        "Received Offer", "Sent Unreliable Answer", "Completed"};
    return ms_apszNAMES[m_eState];
}

// Traces real changes only. Reaching COMPLETE also sets m_bEverCompleted, which is never cleared
// again: Cancel relies on it to know where to go back to.
void CSipMediaNegotiation::SetState(ENegotiationState eState)
{
    // Taken before the exchange below, after which the old name could no longer be found.
    const char* const pszFormer = GetCurrentStateName();
    m_bEverCompleted |= eState == eNS_COMPLETE;
    if (std::exchange(m_eState, eState) != eState)
    {
        SipCallTraceOf(m_rStream, eTRACE_DEBUG, " Negotiation state change from '%s' to '%s'.", pszFormer,
                       GetCurrentStateName());
    }
}

void CSipMediaNegotiation::SetSessionType(ESessionType eType)
{
    // Indexed by ESessionType, so the order must match it.
    static constexpr const char* ms_apszNAMES[] = {"AUDIO", "T38", "AUDIO CC"};
    if (const ESessionType eFormer = std::exchange(m_eSessionType, eType); eFormer != eType)
    {
        SipCallTraceOf(m_rStream, eTRACE_DEBUG, " Session type change from '%s' to '%s'.", ms_apszNAMES[eFormer],
                       ms_apszNAMES[eType]);
    }
}

// A latch that is never released. It starts no sound itself, but lets the next
// ApplyMediaNegotiation do so.
void CSipMediaNegotiation::SetStreamReady()
{
    if (!std::exchange(m_bStreamReady, true))
    {
        NegotiationTrace(eTRACE_DEBUG, "SetStreamReady", "The call is now ready to open the media stream.");
    }
}

void CSipMediaNegotiation::SetT38InviteNotAcceptedFallback()
{
    // Stays set until ApplyAudio uses it up or Cancel drops it for a fax session that goes on.
    // Meanwhile ApplyMediaNegotiation does not skip an answer that changes nothing.
    m_bT38NotAcceptedFallback = true;
    SipCallTraceOf(m_rStream, eTRACE_DEBUG, "Set T38 not accepted fallback flag.");
}

bool CSipMediaNegotiation::IsSecureAndUnsecureSupported() const
{
    // True while the agreed description still leaves both transports open. ApplyMediaNegotiation
    // then leaves the sound alone until another exchange has settled on one.
    return m_rStream.IsAudioNegotiated(eTRANSPORT_RTP) && m_rStream.IsAudioNegotiated(eTRANSPORT_SRTP);
}

// Takes back the exchange under way, whichever side began it. m_bInitialOfferOnHold is kept, so a
// resume that failed can be offered again.
void CSipMediaNegotiation::Cancel()
{
    if (!IsReadyToInitiateNewNegotiation())
    {
        NegotiationTrace(eTRACE_DEBUG, "Cancel", "Current media negotiation is cancelled.");
    }
    m_rStream.OfferRefused();
    // Else our next answer would hold, or resume, what the line knows nothing of.
    if (std::exchange(m_eOfferedHold, eKEEP) != eKEEP)
    {
        // SendOffer noted this value before it changed the description. A refused hold of a call
        // that was not held thus sets the description up as not held again.
        m_rStream.SetupSdpForHold(m_bHeldBeforeOffer);
    }
    if (m_rStream.IsT38InUse()) // The offer for voice has failed: the fax session goes on.
    {
        SetT38Session();
        m_bT38NotAcceptedFallback = false;
    }
    // A refused first offer leads back to IDLE, a refused later one to COMPLETE, where the earlier
    // agreement still counts as negotiated.
    m_eState = m_bEverCompleted ? eNS_COMPLETE : eNS_IDLE;
    m_bT38Offered = false;
}

bool CSipMediaNegotiation::WithdrawInitialResume()
{
    // Once an answer has come the state is no longer WAIT_ANSWER and nothing is withdrawn. After
    // the Cancel below, m_bInitialOfferOnHold still stands, so with the stream ready the next Send
    // that names no offer chooses eNT_UNHOLD again.
    const bool bUnanswered = m_eState == eNS_WAIT_ANSWER && m_bEverCompleted && m_bInitialOfferOnHold;
    if (bUnanswered)
    {
        Cancel();
    }
    return bUnanswered;
}

bool CSipMediaNegotiation::RestorePreviousNegotiation()
{
    // The audio setup comes first, then the backup, and a failure of either stops the rest. The
    // change is passed as true so that applying is not skipped as unchanged. In IDLE this fails,
    // since ApplyMediaNegotiation needs a negotiated state.
    return SetupAudioOffer() && m_rStream.RestoreNegotiationBackup() &&
           JxSucceeded(ApplyMediaNegotiation({true, true}, eKEEP));
}

// Sending

JxResult CSipMediaNegotiation::Send(bool bReliable, ENegotiationType eType, bool bMustAnswer,
                                    std::unique_ptr<CSipMessageBody>& rpBody)
{
    // Indexed by ENegotiationType, so the order must match it.
    static constexpr const char* ms_apszTYPES[] = {"none", "full", "noregen", "hold", "unhold", "cc", "T38"};
    NegotiationTrace(eTRACE_DEBUG, "Send", "State='%s' Reliable=%s Stream=%s Neg=%s MustResp=%s", GetCurrentStateName(),
                     YesNo(bReliable), m_bStreamReady ? "ready" : "idle", ms_apszTYPES[eType], YesNo(bMustAnswer));
    // Emptied first, so that the caller finds no old body after a refusal or when there is nothing
    // to say.
    rpBody.reset();

    // resS_FALSE stays inside this method: it keeps a body from being made and is turned into
    // resS_OK at the end.
    JxResult res = resS_FALSE; // Nothing to say.
    if (IsReadyToInitiateNewNegotiation())
    {
        if (eType != eNT_NONE)
        {
            // A caller that asks for an offer by name thereby declares the stream ready.
            SetStreamReady();
        }
        // While the initial offer is still on hold, a full offer becomes a resume. As a plain full
        // offer it would count as eKEEP, and its answer would neither start the paused sound nor
        // clear m_bInitialOfferOnHold.
        eType = eType == eNT_NONE                            ? ChooseUnaskedOffer(bReliable)
                : eType == eNT_FULL && m_bInitialOfferOnHold ? eNT_UNHOLD
                                                             : eType;
        res = eType == eNT_NONE ? res : SendOffer(bReliable, eType);
    }
    else if (eType != eNT_NONE)
    {
        res = RefuseNewOffer();
    }
    else if (m_eState == eNS_RECEIVED_OFFER && (m_bStreamReady || bMustAnswer))
    {
        // Without a ready stream or bMustAnswer this branch is passed over: the message goes out
        // without a body and the answer stays due.
        res = SendAnswer(bReliable);
    }
    else if (m_eState == eNS_SENT_UNRELIABLE_OFFER || m_eState == eNS_SENT_UNRELIABLE_ANSWER)
    {
        // The description in m_blobSdp is sent once more, unchanged. For example, an answer in a
        // provisional response without PRACK gives SENT_UNRELIABLE_ANSWER; another such response
        // keeps that state, and the final response repeats the answer and gives COMPLETE.
        SetState(!bReliable ? m_eState : m_eState == eNS_SENT_UNRELIABLE_OFFER ? eNS_WAIT_ANSWER : eNS_COMPLETE);
        res = resS_OK;
    }

    if (res == resS_OK)
    {
        rpBody = CreateApplicationBody(CSipMessageBody::ms_pszCONTENT_TYPE_SDP_MEDIA_SUBTYPE, m_blobSdp.View());
    }
    return JxFailed(res) ? res : resS_OK;
}

// To an INVITE without an offer, the first reliable response owes one.
CSipMediaNegotiation::ENegotiationType CSipMediaNegotiation::ChooseUnaskedOffer(bool bReliable)
{
    // With the stream ready, even an unreliable message carries the first offer. Without it, an
    // unreliable message carries none, as the offer can wait for a reliable one.
    if (m_eState == eNS_IDLE && m_bStreamReady)
    {
        return eNT_FULL;
    }
    if (m_eState == eNS_IDLE && bReliable)
    {
        NegotiationTrace(eTRACE_DEBUG, "Send",
                         "Need to generate an offer but the media is not ready. Generate an offer on hold.");
        // Remembered until the hold is ended. For example, a reliable response in IDLE offers
        // hold, its answer gives COMPLETE with the flag still set, and once SetStreamReady has
        // been called the next Send offers the resume.
        m_bInitialOfferOnHold = true;
        return eNT_HOLD;
    }
    // Only COMPLETE can get here with a ready stream, since IDLE has returned a full offer above.
    if (m_bStreamReady && m_bInitialOfferOnHold)
    {
        NegotiationTrace(eTRACE_DEBUG, "Send", "The media is now ready. Unhold the initial offer put on hold.");
        return eNT_UNHOLD;
    }
    return eNT_NONE;
}

// Reached only in states where an exchange is under way, which it leaves untouched. The last text
// serves both states that wait for an answer.
JxResult CSipMediaNegotiation::RefuseNewOffer() const
{
    NegotiationTrace(eTRACE_WARNING, "Send", "Invalid negotiation state. Cannot send a new offer %s.",
                     m_eState == eNS_SENT_UNRELIABLE_OFFER    ? "if the last sent offer was not over a reliable message"
                     : m_eState == eNS_RECEIVED_OFFER         ? "since the call just received an offer"
                     : m_eState == eNS_SENT_UNRELIABLE_ANSWER ? "since no reliable answer has been sent"
                                                              : "since the call did not receive an answer yet");
    return resFE_SIPENGINE_INVALID_NEGOTIATION_STATE;
}

JxResult CSipMediaNegotiation::SendOffer(bool bReliable, ENegotiationType eType)
{
    // Both values must be noted before SetupOffer changes the description: ReceiveAnswer uses the
    // first to pause or resume, and Cancel uses both to undo a refused offer.
    m_eOfferedHold = eType == eNT_HOLD ? ePAUSE : eType == eNT_UNHOLD ? eRESUME : eKEEP;
    m_bHeldBeforeOffer = m_rStream.IsHeldInSdp();
    if (!SetupOffer(eType))
    {
        NegotiationTrace(eTRACE_ERROR, "Send", "Cannot prepare SDP for negotiation. " SIP_RESULT_FORMAT,
                         SIP_RESULT(resFE_SIPENGINE_SDP_SETUP_FAILED));
        return resFE_SIPENGINE_SDP_SETUP_FAILED;
    }

    NegotiationTrace(eTRACE_DEBUG, "Send", "Generate an offer.");
    // What is generated here is kept, since an offer in an unreliable message has to be repeated
    // word for word.
    m_blobSdp.EraseAll();
    if (const JxResult res =
            m_rStream.GenerateOffer(eType == eNT_NOREGEN ? eOFFER_LAST_SENT : eOFFER_FROM_CONFIGURATION, m_blobSdp,
                                    m_eOfferedHold != eKEEP || eType == eNT_CC);
        JxFailed(res))
    {
        NegotiationTrace(eTRACE_ERROR, "Send", "Cannot generate offer. " SIP_RESULT_FORMAT, SIP_RESULT(res));
        return resFE_SIPENGINE_OFFER_FAILED;
    }
    // After an unreliable offer, Receive refuses any description until Send has repeated the offer
    // reliably.
    SetState(bReliable ? eNS_WAIT_ANSWER : eNS_SENT_UNRELIABLE_OFFER);
    return resS_OK;
}

bool CSipMediaNegotiation::SetupOffer(ENegotiationType eType)
{
    // On failure the session type is set to its present value, which changes and traces nothing,
    // so a failed setup does not alter the kind of session.
    const auto Become = [this](bool bSetUp, ESessionType eSession) {
        SetSessionType(bSetUp ? eSession : m_eSessionType);
        return bSetUp;
    };
    switch (eType)
    {
    case eNT_NOREGEN:
        // The last description is used as it stands, so neither the stream's setup nor the session
        // type changes.
        return true;
    case eNT_HOLD:
    case eNT_UNHOLD:
        // After a fax in G.711, which has codecs of its own, the call is one of voice again.
        return Become((!IsAudioCcSession() || SetupAudioOffer()) && m_rStream.SetupSdpForHold(eType == eNT_HOLD),
                      eST_AUDIO);
    case eNT_CC:
        return Become(m_rStream.SetupSdpForClearChannelFax(), eST_AUDIO_CC);
    case eNT_T38:
        return Become(m_rStream.SetupSdpForImageCall(), eST_T38);
    default:
        return SetupFullOffer();
    }
}

bool CSipMediaNegotiation::SetupFullOffer()
{
    // A peer that asks for an offer does not end our hold.
    if (m_eState == eNS_COMPLETE && !IsT38Session() && !m_bT38NotAcceptedFallback && m_rStream.IsLocallyPaused())
    {
        // SendOffer has noted eKEEP for a full offer, so the answer to this repeated hold does not
        // pause the sound a second time.
        return m_rStream.SetupSdpForHold(true);
    }

    // Voice is preferred. An image offer is tried only when the audio setup fails, and the session
    // type follows whichever succeeded.
    const bool bAudio = SetupAudioOffer();
    if (!bAudio && !m_rStream.SetupSdpForImageCall())
    {
        return false;
    }
    // The sound that was paused for T.38 has to be started again.
    m_bT38NotAcceptedFallback |= bAudio && m_rStream.IsT38InUse();
    SetSessionType(bAudio ? eST_AUDIO : eST_T38);
    return true;
}

bool CSipMediaNegotiation::SetupAudioOffer()
{
    // Filled with a copy, so that the table is locked only within the inner block and not while
    // the stream is set up. When the call is no longer in the table the properties stay empty, and
    // the stream falls back on the line's settings.
    CCallProperties caller;
    {
        const CCallTableLock table(m_rStream.m_pStorage->GetCallTable());
        if (const CCall* const pCall = table->GetCall(m_rStream.m_uCallId))
        {
            caller = pCall->GetSrcCallPeer()->GetProperties();
        }
    }
    return m_rStream.SetupSdpForAudioCall(caller);
}

JxResult CSipMediaNegotiation::SendAnswer(bool bReliable)
{
    CStream::SChange stChange;
    m_blobSdp.EraseAll();
    // InterpretOffer has decided whether a new answer is needed. If not, the last description is
    // sent again and stChange stays as it was constructed.
    JxResult res =
        m_bRegenerateAnswer ? m_rStream.GenerateAnswer(m_blobSdp, stChange) : m_rStream.GetLastSentSdp(m_blobSdp);
    if (JxFailed(res))
    {
        NegotiationTrace(eTRACE_ERROR, "Send", "Cannot generate an answer. " SIP_RESULT_FORMAT, SIP_RESULT(res));
        return resFE_SIPENGINE_NO_COMMON_MEDIA;
    }

    // Must come before ApplyMediaNegotiation, which rejects RECEIVED_OFFER. An unreliable answer
    // already counts as negotiated, so its media is applied at once.
    SetState(bReliable ? eNS_COMPLETE : eNS_SENT_UNRELIABLE_ANSWER);
    res = ApplyMediaNegotiation(stChange, eKEEP);
    if (JxFailed(res))
    {
        NegotiationTrace(eTRACE_ERROR, "Send", "Failed to apply media. " SIP_RESULT_FORMAT, SIP_RESULT(res));
    }
    return res;
}

// Receiving

JxResult CSipMediaNegotiation::Receive(bool bReliable, std::optional<std::string_view> sdp)
{
    NegotiationTrace(eTRACE_DEBUG, "Receive", "State='%s' ReceiveSdp=%s Reliable=%s", GetCurrentStateName(),
                     YesNo(sdp.has_value()), YesNo(bReliable));
    if (!sdp)
    {
        // A message without a description matters only if it is reliable and follows a provisional
        // answer: that answer then becomes final. In all other cases the state is set to itself.
        SetState(bReliable && m_eState == eNS_WAIT_RELIABLE_ANSWER ? eNS_COMPLETE : m_eState);
        return resS_OK;
    }

    switch (m_eState)
    {
    case eNS_IDLE:
    case eNS_COMPLETE:
        return ReceiveOffer(*sdp);
    case eNS_WAIT_ANSWER:
    case eNS_WAIT_RELIABLE_ANSWER:
        // WAIT_RELIABLE_ANSWER is included because a provisional answer may be repeated or
        // replaced until a reliable one comes.
        return ReceiveAnswer(bReliable, *sdp);
    case eNS_SENT_UNRELIABLE_OFFER:
        NegotiationTrace(eTRACE_ERROR, "Receive",
                         "Cannot accept SDP because no previous SDP offer has been sent over a reliable message.");
        return resFE_SIPENGINE_INVALID_NEGOTIATION_STATE;
    default:
        NegotiationTrace(
            eTRACE_ERROR, "Receive",
            "Invalid negotiation state. Cannot handle SDP now since the call did not respond yet to the last offer.");
        return resFE_SIPENGINE_INVALID_NEGOTIATION_STATE;
    }
}

JxResult CSipMediaNegotiation::ReceiveOffer(std::string_view sdp)
{
    // m_bRegenerateAnswer is kept for SendAnswer, which may run much later. On failure the state
    // has not moved, so a new exchange can still begin.
    if (const JxResult res = m_rStream.InterpretOffer(sdp, m_bRegenerateAnswer, m_bT38Offered); JxFailed(res))
    {
        NegotiationTrace(eTRACE_ERROR, "Receive", "Failed to interpret remote SDP offer. " SIP_RESULT_FORMAT,
                         SIP_RESULT(res));
        return resFE_SIPENGINE_OFFER_NOT_ACCEPTED;
    }
    // The media is left alone here; it changes only when SendAnswer has made the answer.
    SetState(eNS_RECEIVED_OFFER);
    return resS_OK;
}

JxResult CSipMediaNegotiation::ReceiveAnswer(bool bReliable, std::string_view sdp)
{
    // Another answer to the same offer.
    if (CBlob blobOffer; m_eState == eNS_WAIT_RELIABLE_ANSWER)
    {
        // Called only for its effect on the stream, which gets its last offer back before it reads
        // another answer. The text goes into a local blob and is dropped.
        m_rStream.GenerateOffer(eOFFER_LAST_SENT, blobOffer);
    }

    CStream::SChange stChange;
    JxResult res = m_rStream.InterpretAnswer(sdp, stChange);
    if (JxFailed(res))
    {
        NegotiationTrace(eTRACE_ERROR, "Receive", "Failed to interpret remote SDP answer. " SIP_RESULT_FORMAT,
                         SIP_RESULT(res));
        return resFE_SIPENGINE_ANSWER_NOT_ACCEPTED;
    }

    // Set before the media is applied, as in SendAnswer. A provisional answer is put to use too,
    // so sound can flow before the final response.
    SetState(bReliable ? eNS_COMPLETE : eNS_WAIT_RELIABLE_ANSWER);
    // Cleared by the answer to a hold or resume offer once the stream is ready. If the stream is
    // not ready, the flag survives and the resume is still to come. m_eOfferedHold must be read
    // here, before the next line resets it.
    m_bInitialOfferOnHold &= !m_bStreamReady || m_eOfferedHold == eKEEP;
    // Used up by the first answer, so that another answer to the same offer does not pause or
    // resume again and a later Cancel has no hold to undo.
    res = ApplyMediaNegotiation(stChange, std::exchange(m_eOfferedHold, eKEEP));
    if (JxFailed(res))
    {
        NegotiationTrace(eTRACE_ERROR, "Receive", "Failed to apply media. " SIP_RESULT_FORMAT, SIP_RESULT(res));
    }
    return res;
}

// The stream follows

JxResult CSipMediaNegotiation::ApplyMediaNegotiation(CStream::SChange stChange, EHoldAction eHold)
{
    // ActivateMedia and DeactivateMedia come here too, so they fail as well when nothing has been
    // negotiated.
    if (!IsMediaNegotiated())
    {
        NegotiationTrace(eTRACE_ERROR, "ApplyMediaNegotiation",
                         "Cannot apply media negotiation when the negotiation is incomplete.");
        return resFE_SIPENGINE_INVALID_NEGOTIATION_STATE;
    }
    if (IsSecureAndUnsecureSupported())
    {
        NegotiationTrace(eTRACE_WARNING, "ApplyMediaNegotiation",
                         "Cannot apply media negotiation yet because the RTP and SRTP are negotiated. We will "
                         "re-INVITE to support only one.");
        // Not a failure: the SIP message is still to be sent or accepted, and the sound waits for
        // the next exchange.
        return resS_OK;
    }
    if (!m_bStreamReady)
    {
        NegotiationTrace(eTRACE_DEBUG, "ApplyMediaNegotiation",
                         "Cannot apply media negotiation yet because the stream is not ready.");
        return resS_OK;
    }
    // Spares a running stream when the description repeats what is in use. ActivateMedia and
    // DeactivateMedia bring no change but pass this test by their hold action.
    if (!stChange.m_bMedia && !m_bT38NotAcceptedFallback && eHold == eKEEP)
    {
        return resS_OK;
    }

    if (IsT38Session() && m_rStream.IsImageNegotiated())
    {
        return Check(m_rStream.TransitToT38(true), "TransitToT38");
    }
    if (!m_rStream.IsAudioNegotiated())
    {
        return ApplyWithoutAudio(eHold);
    }
    // Here audio is agreed and image is not, although the session was one of T.38: the peer took
    // only voice.
    if (IsT38Session())
    {
        NegotiationTrace(eTRACE_DEBUG, "ApplyMediaNegotiation",
                         "We are in image session and only audio is supported. Restart in audio RTP.");
        SetAudioSession();
        return Check(m_rStream.RestartInRtp(true), "RestartInRtp");
    }
    // A failure ends here, before the T.38 port is touched.
    if (const JxResult res = ApplyAudio(stChange, eHold); JxFailed(res))
    {
        return res;
    }
    // With image agreed beside audio, and both allowed together, the T.38 port is opened while the
    // sound goes on. Otherwise T.38 is stopped.
    return m_rStream.IsImageNegotiated() && m_rStream.IsAudioAndImageAllowed()
               ? Check(m_rStream.OpenT38Port(), "OpenT38Port")
               : Check(m_rStream.StopT38(false), "StopT38");
}

JxResult CSipMediaNegotiation::ApplyAudio(CStream::SChange stChange, EHoldAction eHold)
{
    // Comes before any hold action, as the sound has to be restarted whatever else was asked. The
    // flag is gone even if the restart fails.
    if (std::exchange(m_bT38NotAcceptedFallback, false))
    {
        return Check(m_rStream.RestartInRtp(IsAudioCcSession()), "RestartInRtp");
    }
    if (eHold == ePAUSE)
    {
        return Check(m_rStream.PauseRtpAndVoice(true), "PauseRtpAndVoice");
    }
    // The first agreement finds the stream not started and starts it; a later one without a resume
    // only updates it.
    if (eHold == eRESUME || !m_rStream.IsStarted())
    {
        return Check(m_rStream.StartRtp(), "StartRtp");
    }
    // A modem does not survive a change of the channel, so it is spared those that it can do without.
    return Check(m_rStream.UpdateRtp(!IsAudioCcSession() || stChange.m_bPath), "UpdateRtp");
}

JxResult CSipMediaNegotiation::ApplyWithoutAudio(EHoldAction eHold)
{
    if (m_rStream.IsImageNegotiated())
    {
        // An image stream that the peer has paused is still switched to T.38, but with false
        // passed, so that the media does not start.
        const bool bPaused = m_rStream.IsTrulyRemotelyPaused();
        NegotiationTrace(eTRACE_DEBUG, "ApplyMediaNegotiation",
                         "We are in audio/CC session and only image is supported. Restart in T38 with media %s.",
                         bPaused ? "PAUSED" : "STARTED");
        SetT38Session();
        return Check(m_rStream.TransitToT38(!bPaused), "TransitToT38");
    }
    // With neither audio nor image, only a plain audio session that the peer has paused may go on;
    // a clear channel or T.38 session fails.
    if (!IsAudioSession() || !m_rStream.IsRemotelyPaused())
    {
        NegotiationTrace(eTRACE_WARNING, "ApplyMediaNegotiation", "No common caps with the received answer/offer.");
        return resFE_SIPENGINE_NO_COMMON_MEDIA;
    }
    // Our own hold is carried out even if the peer disabled all media in its answer.
    if (eHold == ePAUSE)
    {
        return Check(m_rStream.PauseRtpAndVoice(true), "PauseRtpAndVoice");
    }
    NegotiationTrace(eTRACE_WARNING, "ApplyMediaNegotiation", "All media disabled in the received remote hold answer.");
    return resS_OK;
}

// As a default argument, __builtin_LINE() gives the line of the call, so the trace names the step
// that failed. The operation itself has run before Check is entered.
JxResult CSipMediaNegotiation::Check(bool bDone, const char* pszOperation, int nLine) const
{
    if (!bDone)
    {
        NegotiationTrace(eTRACE_ERROR, "ApplyMediaNegotiation", "Call to %s at line %d failed.", pszOperation, nLine);
    }
    return bDone ? resS_OK : resFE_SIPENGINE_MEDIA_OPERATION_FAILED;
}

} // namespace JxTech
