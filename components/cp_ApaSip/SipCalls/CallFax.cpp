/*
 * Moves a call between voice, T.38 and clear channel as fax machines are detected, sending a
 * re-INVITE only when the media already agreed will not do. CallDiscriminatorEvent passes each
 * detection to a handler. A T.38 or clear channel handler that finds another INVITE exchange
 * unfinished sets a pending flag, which SendBufferedReInvite consumes after the exchange. On the
 * way back to voice, m_bFaxSender decides who asks first: the receiver asks at once, the sender
 * starts m_voiceAfterT38Timer.
 */
#include "LineControl/CCallDiscriminatorEvent.h"
#include "SipCalls/CCallCx.h"

namespace JxTech
{

void CCallCx::CallDiscriminatorEvent(const CCallDiscriminatorEvent& rEvent)
{
    SipCallTrace(eTRACE_DEBUG, "CCallCx::CallDiscriminatorEvent. Type: %s. Action: %s. Direction: %s.",
                 rEvent.GetDeviceTypeName(), rEvent.GetActionTypeName(), rEvent.GetDeviceDirectionName());
    if (IsTerminating())
    {
        return;
    }

    const bool bT38 = rEvent.m_eActionType == CCallDiscriminatorEvent::SWITCHING_TO_T38;
    const bool bClearChannel = rEvent.m_eActionType == CCallDiscriminatorEvent::SWITCHING_TO_CLEAR_CHANNEL;
    if ((bT38 || bClearChannel) && rEvent.m_eDeviceType != CCallDiscriminatorEvent::VOICE)
    {
        NotifyCallObserver(ISipCallObserver::eDATA_CALL);
    }

    const bool bOwnMachine = rEvent.m_eDeviceDirection != CCallDiscriminatorEvent::NOT_AVAILABLE;
    if (bOwnMachine)
    {
        // An event without a direction leaves the role alone, because HandleVoiceDetection still
        // needs it when the fax ends.
        m_bFaxSender = rEvent.m_eDeviceDirection == CCallDiscriminatorEvent::SENDER;
    }
    if (bT38)
    {
        // A voice request still due from the previous fax would interrupt the one just detected.
        m_voiceAfterT38Timer.Stop();
        if (IsFaxEndInvite())
        {
            m_eRequestPendingMethod = eSIP_METHOD_UNKNOWN; // The next fax has begun.
        }
    }
    // Without a direction, T.38 is followed only if the stream allows audio and image together.
    // Clear channel needs a direction, and voice is taken up only without one.
    if (bT38 && (bOwnMachine || m_stream.IsAudioAndImageAllowed()))
    {
        HandleT38Detection();
    }
    else if (bClearChannel && bOwnMachine)
    {
        HandleClearChannelDetection();
    }
    else if (rEvent.m_eActionType == CCallDiscriminatorEvent::SWITCHING_TO_VOICE && !bOwnMachine)
    {
        HandleVoiceDetection();
    }
}

// Nothing stands in the way of a new INVITE.
bool CCallCx::IsInviteCompleted() const
{
    // An INVITE that has been answered still counts as open until its ACK, so a handler called in
    // between must set its flag rather than send.
    return m_bAcknowledged && !HasSipClientTransaction() && m_mediaNegotiation.IsReadyToInitiateNewNegotiation();
}

void CCallCx::HandleT38Detection()
{
    if (m_mediaNegotiation.IsT38Session())
    {
        m_stream.ContinueT38();
        return;
    }
    if (!m_stream.MayUseT38())
    {
        return;
    }
    // An image stream in the current offer can be used before the exchange ends, unless that
    // INVITE is the one that ends the fax: it would take T.38 away again, so the detection is kept
    // as pending.
    if (m_stream.IsImageNegotiated() && (IsInviteCompleted() || (m_stream.IsImageOffered() && !IsFaxEndInvite())))
    {
        SipCallTrace(eTRACE_DEBUG, "Already negotiated T38, no re-Invite necessary.");
        m_mediaNegotiation.SetT38Session();
        m_stream.TransitToT38(true);
    }
    else if (!IsInviteCompleted())
    {
        m_bT38Pending = true;
        SipCallTrace(eTRACE_DEBUG, "T38 fax detected during handshake, flag set.");
    }
    else if (m_stream.IsT38InUse())
    {
        SipCallTrace(eTRACE_DEBUG, "Already streaming T38, no re-Invite necessary.");
        m_mediaNegotiation.SetT38Session();
    }
    // The sound goes on until the answer, and when none comes.
    else if (SendInvite(eINVITE_T38))
    {
        SipCallTrace(eTRACE_DEBUG, "T38 re-Invite sent.");
    }
}

void CCallCx::HandleClearChannelDetection()
{
    const EBehaviorOnMachineDetection eBehavior = m_pStorage->GetBehaviorOnMachineDetection();
    if (m_mediaNegotiation.IsT38Session())
    {
        SipCallTrace(eTRACE_WARNING,
                     "Clear channel fax detected during a T.38 session. Ignore it and keep T.38 session.");
        return;
    }
    // With this setting not even the pending flag is set, so nothing is sent later either.
    if (eBehavior == EBehaviorOnMachineDetection::eRE_INVITE_ON_FAX_T38_ONLY)
    {
        return;
    }

    if (!IsInviteCompleted())
    {
        m_bClearChannelPending = true;
        SipCallTrace(eTRACE_DEBUG, "Clear channel fax detected during handshake, flag set.");
    }
    else if (eBehavior != EBehaviorOnMachineDetection::eRE_INVITE_UNCONDITIONAL && m_stream.IsAudioCcNegotiated())
    {
        SipCallTrace(eTRACE_DEBUG, "Clear channel codec already negotiated, no re-Invite necessary.");
    }
    else if (SendInvite(eINVITE_CLEAR_CHANNEL))
    {
        // Records that voice must be restored by us. If the codec was already negotiated, no
        // INVITE went out and none is owed.
        m_bVoiceReInviteOwed = true;
        SipCallTrace(eTRACE_DEBUG, "Clear channel re-Invite sent.");
    }
    else
    {
        SipCallTrace(eTRACE_ERROR, "Could not re-Invite no Clear channel codec enabled.");
        // Unlike a failed switch to T.38, which leaves the audio running, this ends the call.
        FinishCall();
    }
}

// While an INVITE is under way, neither side can hold the call or refresh the session.
void CCallCx::OnFaxInviteOverdue()
{
    if (HasSipClientTransaction() && (IsFaxInvite() || IsFaxEndInvite()))
    {
        SipCallTrace(eTRACE_WARNING, "%s re-INVITE is not answered. Cancelling it.",
                     GetInviteReasonName(m_eLastInviteType));
        GetSipClientTransaction()->CancelRequest(nullptr, nullptr);
        // A cancelled request for voice is tried again, unless a new fax is already waiting.
        if (IsFaxEndInvite() && !m_bT38Pending)
        {
            // The patience doubles up to the retry interval: with a limit of 30000, 10000 would
            // become 20000, then 30000, and stay there.
            m_uVoicePatienceMs = std::min(2 * m_uVoicePatienceMs, uVOICE_RETRY_MS);
            m_voiceAfterT38Timer.Start(uVOICE_RETRY_MS);
        }
    }
}

// Of the two ends of a T.38 session, it is the receiver who asks for voice again.
void CCallCx::HandleVoiceDetection()
{
    // The role is used up here, so the next fax starts as receiver unless its event says
    // otherwise.
    const bool bWasSender = std::exchange(m_bFaxSender, false);
    if (m_stream.IsT38InUse() && bWasSender)
    {
        m_voiceAfterT38Timer.Start(uVOICE_AFTER_T38_MS);
    }
    else if (m_stream.IsT38InUse())
    {
        AskForVoiceAfterT38();
    }
    else if (m_mediaNegotiation.IsAudioCcSession() && std::exchange(m_bVoiceReInviteOwed, false))
    {
        SendInvite(eINVITE_VOICE);
    }
}

void CCallCx::AskForVoiceAfterT38()
{
    // The call may have ended or left T.38 since voice was detected, so both are checked again.
    if (IsTerminating() || !m_stream.IsT38InUse())
    {
        return;
    }
    if (IsInviteCompleted())
    {
        SendInvite(eINVITE_VOICE);
    }
    else
    {
        m_voiceAfterT38Timer.Start(uVOICE_AFTER_T38_MS);
    }
}

// The peer does not want voice after the fax.
bool CCallCx::StayWithT38()
{
    const bool bAsked = IsFaxEndInvite();
    if (bAsked)
    {
        m_mediaNegotiation.Cancel();
        // T.38 was never left, so resuming it is enough. The flag must go, or SendBufferedReInvite
        // would act on the same fax again.
        if (std::exchange(m_bT38Pending, false))
        {
            m_stream.ContinueT38(); // The next fax has begun.
        }
    }
    return bAsked;
}

// What had to wait for the INVITE that has just been completed.
void CCallCx::SendBufferedReInvite()
{
    // Returning here leaves the flags set for the next completed exchange.
    if (!IsEstablished() || !IsInviteCompleted())
    {
        return;
    }
    // One flag is served per pass. If both are set, T.38 goes first and clear channel stays
    // pending.
    if (std::exchange(m_bT38Pending, false))
    {
        SipCallTrace(eTRACE_DEBUG, "Send buffered re-INVITE to switch to T38.");
        HandleT38Detection();
    }
    else if (std::exchange(m_bClearChannelPending, false))
    {
        SipCallTrace(eTRACE_DEBUG, "Send buffered re-INVITE to switch to Clear Channel.");
        HandleClearChannelDetection();
    }
    else if (m_mediaNegotiation.IsSecureAndUnsecureSupported())
    {
        if (!SendInvite(eINVITE_VOICE))
        {
            SipCallTrace(eTRACE_ERROR, "Cannot send re-INVITE to force usage of a SRTP stream.");
            FinishCall();
            return;
        }
        SipCallTrace(eTRACE_DEBUG, "SRTP re-Invite sent.");
    }
}

} // namespace JxTech
