/*
 * Carries a call from the sent CONNECT through talk, hold and transfer. Connecting becomes Active
 * once the line acknowledges; Active and Held then alternate as the ISDN user holds and retrieves.
 * Each such request takes two steps: the IP side is asked first, and its answer, or a timer,
 * decides what the line hears. The states share their progress through the call context: the hold
 * request, the remote hold flag, the transfer target and a transfer that came too early. During a
 * transfer a call has two IP legs, and events are told apart by their call id.
 */
#include "IsdnInterface/IsdnCallStates.h"

#include "CallManager/CCallManagerHelper.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnIe/TextIes.h"
#include "IsdnInterface/CIsdnResourceManager.h"

namespace JxTech
{

namespace IsdnCall
{

namespace
{

class CConnectingState final : public CDtmfSendingState
{
public:
    explicit CConnectingState(CIsdnCallContext& rCall) : CDtmfSendingState(rCall, "Connecting") {}

    void Timer(unsigned uTimer) override
    {
        // Other timers are just traced. The auto-cancel timer, for one, is stopped on entry to
        // Active, so it may still run out here and must not disturb an answered call.
        uTimer == CIsdnCallContext::eTIMER_DTMF_PAUSE
            ? CDtmfSendingState::Timer(uTimer)
            : IsdnCallTrace(m_rCall, eTRACE_WARNING, "Unhandled layer 4 timer ID %d received by state %s, ignoring.",
                            uTimer, Name());
    }

    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override
    {
        if (const auto* const pTransfer = CallInfoAs<CCallMessageInfoTransfereeTransferRequest>(pInfo))
        {
            // Too early for a transfer, so the request is kept. Its id serves as the flag:
            // Active's EntryAction starts the transfer if it is not zero.
            m_rCall.m_uTransferRequestId = uCallId;
            m_rCall.m_transferTargetProperties = pTransfer->GetTarget();
        }
        else if (const auto* const pDiversion = CallInfoAs<CCallMessageInfoCallDiversion>(pInfo))
        {
            m_rProtocol.SendFacDivertLegInfoRequest(m_rCall, pDiversion->GetDestination());
        }
        else
        {
            CDtmfSendingState::CallMessage(uCallId, pInfo);
        }
    }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        ReadTones(rMessage.m_ies, true);
        rMessage.m_ePrimitive == eISDN_SETUP_COMPLETE_INDICATION ? TransitionTo(eISDN_CALL_ACTIVE)
                                                                 : HandleOther(rMessage);
    }
};

// Three matters can overlap here: a hold by the ISDN user, a hold by the IP side and a transfer to
// a target call. Each handler changes its own flags and leaves it to UpdateTone to derive from
// them what the ISDN user hears.
class CActiveState final : public CDtmfSendingState
{
public:
    explicit CActiveState(CIsdnCallContext& rCall) : CDtmfSendingState(rCall, "Active") {}

    void EntryAction() override
    {
        m_rCall.StopTimer(CIsdnCallContext::eTIMER_ID_AUTO_CANCEL_TIMEOUT);
        // The same object is entered again after Held, so what an earlier stay has left must go.
        m_strKeypad.EraseAll();
        m_bReleaseAfterTransfer = false;
        // Read once for each stay; a changed setting counts from the next entry.
        m_bMusicOnHold = m_rEnv.m_rCallServices.IsServiceEnabled(
            m_rCall.m_rIf.m_id, ICallServicesProvision::eSERVICE_MUSIC_ON_HOLD_STREAMING);
        if (m_rCall.m_eSignalPlaying)
        {
            m_rCall.PlaySignal(eISDN_SIGNAL_TONES_OFF);
        }
        m_rCall.SetBChannelConnected(true);
        m_rCall.SetBearerState(IIsdnInterfaceProvision::eB_CONNECTED);
        if (m_rCall.m_bRemoteHold)
        {
            // The IP side may have put the call on hold while it was in Held, where this is noted
            // in the flag but no NOTIFY goes out. The line hears of it now.
            m_rProtocol.SendNotifyRequest(m_rCall, eNOTIFICATION_REMOTE_HOLD);
        }
        // Taken out by the exchange, so that a return from Held does not start the same transfer
        // again.
        if (const unsigned uRequestId = std::exchange(m_rCall.m_uTransferRequestId, 0))
        {
            StartTransfer(uRequestId, m_rCall.m_transferTargetProperties);
        }
        UpdateTone();
    }

    void ExitAction() override
    {
        // Also resets m_eTone. If it stayed at eHOLD, the UpdateTone of the next entry would see
        // no change and the held call would be silent.
        SetTone(CToneProvision::eNONE);
        CDtmfSendingState::ExitAction();
        m_rCall.StopTimer(CIsdnCallContext::eTIMER_END_KEYPAD_RECEPTION);
        ReleaseTarget();
    }

    void DtmfDetected(char cDigit) override { TellMessage<CCallMessageInfoDtmf>(CString(&cDigit, 1)); }

    void Timer(unsigned uTimer) override
    {
        if (uTimer == CIsdnCallContext::eTIMER_HOLD_ANSWER)
        {
            // The IP side may still answer. This mark lets HandleHoldResult see that the line has
            // already had its refusal.
            m_rCall.m_eHoldRequest = EHoldRequest::eREFUSED;
            return RefuseHold(uCAUSE_TIMER_EXPIRY, eISDN_NOTE_HOLD_FAILED);
        }
        if (uTimer != CIsdnCallContext::eTIMER_END_KEYPAD_RECEPTION)
        {
            return CDtmfSendingState::Timer(uTimer);
        }
        IsdnCallTrace(m_rCall, eTRACE_DEBUG, "eTIMER_END_KEYPAD_RECEPTION expired: resetting the cumulated keypads.");
        m_strKeypad.EraseAll();
    }

    void CallProgress(unsigned uCallId, const ICallProgressInfo* pInfo) override
    {
        if (uCallId != Target())
        {
            return IsdnCallTrace(m_rCall, eTRACE_WARNING,
                                 "Receive a unhandled CallProgress for the call %d in the active state.", uCallId);
        }
        const auto* const pProgress = CallInfoAs<CCallProgressInfoProgressing>(pInfo);
        m_bTargetAlerting |= CallInfoAs<CCallProgressInfoRinging>(pInfo) != nullptr;
        // Ringing sets the flag, and a progress with a stream clears it, since the target's own
        // sound then replaces our ringback. A progress without a stream leaves the flag as it is.
        m_bTargetAlerting &= pProgress == nullptr || !pProgress->m_bStreamOn;
        UpdateTone();
    }

    // The target has answered, and takes the place of the transferor.
    void CallConnect(unsigned uCallId, const ICallConnectInfo*) override
    {
        if (uCallId != Target())
        {
            return IsdnCallTrace(m_rCall, eTRACE_WARNING,
                                 "Receive a unhandled CallConnect for the call %d in the active state.", uCallId);
        }
        // The transferor leaves first, while m_uIpCallId still holds his id; only then does the
        // target's id take its place.
        m_rCall.ReleaseIpCall(uCAUSE_NORMAL_CLEARING, std::make_unique<CCallReleaseTransfereeTransferor>());
        m_rCall.LockTable()->ReleaseCall(m_rCall.m_rIf.m_id, m_rCall.m_uIpCallId);
        // Target() becomes 0 in the same step. Otherwise ExitAction would release the new partner
        // as a transfer target still pending.
        m_rCall.m_uIpCallId = std::exchange(Target(), 0);

        // The target knows nothing of what the transferor has left unanswered.
        if (std::exchange(m_rCall.m_eHoldRequest, EHoldRequest::eNONE) == EHoldRequest::eASKED)
        {
            m_rCall.StopTimer(CIsdnCallContext::eTIMER_HOLD_ANSWER);
            RefuseHold(eISDN_CAUSE_WRONG_CALL_STATE, eISDN_NOTE_HOLD_DURING_TRANSFER);
        }

        m_bReleaseAfterTransfer = false;
        // A hold by the transferor ends with him: the line gets its retrieval NOTIFY if there was
        // one. UpdateTone, called from there, also stops a ringback, as there is no target any
        // more.
        SetRemoteHold(false);
    }

    void CallRelease(unsigned uCallId, unsigned uCause, const ICallReleaseInfo* pInfo) override
    {
        KeepIpAoc(pInfo);
        // Two legs can end here. If the target fails, the transferor is told and the talk goes on.
        // If the transferor leaves while a target is pending, the line stays up: either
        // CallConnect clears m_bReleaseAfterTransfer, or the target fails too and its cause then
        // releases the line.
        if (uCallId == Target())
        {
            m_rCall.LockTable()->ReleaseCall(m_rCall.m_rIf.m_id, std::exchange(Target(), 0));
            if (!m_bReleaseAfterTransfer)
            {
                TellMessage<CCallMessageInfoTransfereeTransferReject>();
            }
        }
        else
        {
            // No NOTIFY goes out for this: the side that held is gone, and the hold tone must not
            // return when the target fails.
            m_rCall.m_bRemoteHold = false;
            m_bReleaseAfterTransfer = true;
        }
        UpdateTone();
        if (m_bReleaseAfterTransfer && Target() == 0)
        {
            HandleIpCallRelease(uCause);
        }
    }

    void CancelCall(unsigned uCause) override
    {
        // Before the base class, which knows nothing of the second leg.
        ReleaseTarget();
        CDtmfSendingState::CancelCall(uCause);
    }

    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override
    {
        switch (pInfo == nullptr ? 0 : pInfo->GetType())
        {
        case ICallMessageInfo::eHOLD:
            // A hold by the IP side is granted at once, since the B channel stays: the line just
            // gets a NOTIFY and hears the hold tone or music.
            TellMessage<CCallMessageInfoHoldResult>(true);
            return SetRemoteHold(true);
        case ICallMessageInfo::eRESUME:
            TellMessage<CCallMessageInfoResumeResult>(true);
            return SetRemoteHold(false);
        case ICallMessageInfo::eHOLD_RESULT:
            return HandleHoldResult(CallInfoAs<CCallMessageInfoHoldResult>(pInfo)->IsSuccess());
        case ICallMessageInfo::eRESUME_RESULT:
            // Answers the resume by which a hold granted too late is undone. Until it comes,
            // HandleHold refuses new holds.
            m_rCall.m_eHoldRequest = EHoldRequest::eNONE;
            return;
        case ICallMessageInfo::eTRANSFEREE_TRANSFER_REQUEST:
            return StartTransfer(uCallId, CallInfoAs<CCallMessageInfoTransfereeTransferRequest>(pInfo)->GetTarget());
        case ICallMessageInfo::eCALL_WAITING_TONE_PLAY:
            return m_rEnv.m_rIsdnCtrl.StartCallWaitingToneA(m_rCall.GetEndpoint(), nullptr);
        case ICallMessageInfo::eCALL_WAITING_TONE_STOP:
            return m_rEnv.m_rIsdnCtrl.StopToneS(m_rCall.GetEndpoint());
        default:
            return CDtmfSendingState::CallMessage(uCallId, pInfo);
        }
    }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        const CIsdnIes& rIes = rMessage.m_ies;
        ReadTones(rIes, true);
        switch (rMessage.m_ePrimitive)
        {
        case eISDN_HOLD_INDICATION:
            return HandleHold();
        case eISDN_INFO_INDICATION:
            // Without a configured keypad sequence there is nothing to compare, so the message
            // counts as unhandled.
            return m_rConfig.m_strHookFlashKeypad.IsEmpty() ? Unhandled(rMessage, eTRACE_WARNING) : HandleKeypad(rIes);
        case eISDN_NOTIFY_INDICATION:
            if (const auto* const pNotification = rIes.GetIe<CIsdnIeNotificationIndicator>())
            {
                IsdnCallRefTrace(m_rCall, eTRACE_DEBUG, "Received NOTIFY (%d), ignored.",
                                 pNotification->m_eDescription);
            }
            return;
        case eISDN_SETUP_COMPLETE_INDICATION:
            if (!m_rConfig.ActsAsNetwork())
            {
                IsdnCallTrace(m_rCall, eTRACE_WARNING, "USER uni-side received CONNECT ACKNOWLEDGE in active state");
            }
            return;
        case eISDN_ABORT_INDICATION:
            return;
        case eISDN_DISCONNECT_INDICATION:
            HandleIsdnAocChargingInfo(rIes);
            // If the IP side has already left and only a transfer kept the line up, nobody listens
            // to what the line plays after its DISCONNECT.
            m_rCall.m_bIpListens &= !m_bReleaseAfterTransfer;
            [[fallthrough]];
        default:
            return HandleOther(rMessage, eTRACE_WARNING);
        }
    }

private:
    // The id lives in the call context and is 0 when no transfer runs. The reference lets callers
    // take it out by an exchange.
    unsigned& Target() const { return m_rCall.m_uTransferTargetCallManSideCallId; }

    void StartTransfer(unsigned uCallId, const CCallProperties& rTarget)
    {
        // The order of the two tests matters: a running transfer must end the test before the call
        // manager can write a new id over that of the present target.
        if (Target() != 0 ||
            !CCallManagerHelper::CreateTransfereeTargetCall(m_rCall.m_rIf.m_id, uCallId, rTarget, Target()))
        {
            IsdnCallTrace(m_rCall, eTRACE_WARNING,
                          "The transfer request cannot be currently accepted in the active state.");
            return TellMessage<CCallMessageInfoTransfereeTransferReject>();
        }
        // Left from an earlier target; it must go before CallSetup, which may bring the first news
        // of the new one.
        m_bTargetAlerting = false;
        m_rEnv.m_pCallInterface->CallSetup(Target());
    }

    void ReleaseTarget() const
    {
        // The id is cleared first, so a second pass, as from ExitAction after CancelCall, finds
        // nothing left to release.
        if (const unsigned uTarget = std::exchange(Target(), 0))
        {
            m_rEnv.m_pCallInterface->CallRelease(uTarget, uCAUSE_NORMAL_CLEARING, nullptr);
            m_rCall.LockTable()->ReleaseCall(m_rCall.m_rIf.m_id, uTarget);
        }
    }

    void SetRemoteHold(bool bHeld)
    {
        // The NOTIFY goes out on a change alone, so two holds in a row send one. The tone is
        // updated in either case, because the target may have changed meanwhile.
        if (std::exchange(m_rCall.m_bRemoteHold, bHeld) != bHeld)
        {
            m_rProtocol.SendNotifyRequest(m_rCall, bHeld ? eNOTIFICATION_REMOTE_HOLD : eNOTIFICATION_REMOTE_RETRIEVAL);
        }
        UpdateTone();
    }

    void UpdateTone()
    {
        // A target goes before the hold. If the transferor holds and the target rings, ringback
        // replaces the hold music; if the target then fails, the music returns, as m_bRemoteHold
        // is still set.
        if (Target() != 0)
        {
            return SetTone(m_bTargetAlerting ? CToneProvision::eRINGBACK : CToneProvision::eNONE);
        }
        SetTone(m_rCall.m_bRemoteHold ? CToneProvision::eHOLD : CToneProvision::eNONE);
    }

    void SetTone(CToneProvision::EToneScenario eTone)
    {
        const CToneProvision::EToneScenario eOld = std::exchange(m_eTone, eTone);
        // The same tone again must not start anew, as UpdateTone also runs on events that change
        // nothing.
        if (eOld == eTone)
        {
            return;
        }
        // eHOLD may have been music or a plain tone, which m_eTone does not tell, so both are
        // stopped.
        if (eOld == CToneProvision::eHOLD)
        {
            m_rEnv.m_rIsdnCtrl.StopMusicOnHoldA(m_rCall.GetEndpoint());
        }
        if (eOld != CToneProvision::eNONE)
        {
            m_rCall.StopTone();
        }

        if (eTone == CToneProvision::eHOLD && m_bMusicOnHold)
        {
            m_rEnv.m_rIsdnCtrl.StartMusicOnHoldA(m_rCall.GetEndpoint());
        }
        else if (eTone != CToneProvision::eNONE)
        {
            m_rCall.PlayTone(eTone, true, false);
        }
    }

    void HandleHold() const
    {
        // Each refusal answers the line at once. If none applies, the IP side is asked, and the
        // line gets its answer from HandleHoldResult, the timer or Held's EntryAction.
        if (Target() != 0)
        {
            RefuseHold(eISDN_CAUSE_WRONG_CALL_STATE, eISDN_NOTE_HOLD_DURING_TRANSFER);
            return IsdnCallRefTrace(m_rCall, eTRACE_INFO, "Hold rejected, a transfer is currently in progress.");
        }
        if (!CIsdnResourceManager::IsHoldServiceEnabled(m_rCall.m_rIf))
        {
            RefuseHold(eISDN_CAUSE_SERVICE_NOT_AVAILABLE, eISDN_NOTE_HOLD_DISABLED);
            return IsdnCallRefTrace(m_rCall, eTRACE_INFO, "Hold rejected, service disabled.");
        }
        if (m_rCall.m_eHoldRequest == EHoldRequest::eUNDOING)
        {
            return RefuseHold(eISDN_CAUSE_WRONG_CALL_STATE, eISDN_NOTE_HOLD_FAILED);
        }
        AskIpSide<CCallMessageInfoHold>();
    }

    void HandleHoldResult(bool bHeld) const
    {
        // The line already has its refusal if the timer was faster, so a late consent must not
        // lead to Held; the resume named here takes it back.
        if (IsAnswerTooLate<CCallMessageInfoResume>(bHeld))
        {
            return;
        }
        if (!bHeld)
        {
            RefuseHold(eISDN_CAUSE_NO_CALL_SUSPENDED, eISDN_NOTE_HOLD_FAILED);
            return IsdnCallRefTrace(m_rCall, eTRACE_ERROR, "Call %d Hold failed. The call manager refused it.",
                                    m_rCall.m_uIpCallId);
        }
        IsdnCallRefTrace(m_rCall, eTRACE_DEBUG, "Call %d Held successfully.", m_rCall.m_uIpCallId);
        // Must come before the transition, since Held's EntryAction gives the B channel back.
        m_rCall.DeHairpinChannels();
        TransitionTo(eISDN_CALL_HELD);
    }

    void RefuseHold(unsigned uCause, EIsdnNotification eNotification) const
    {
        m_rProtocol.SendHoldReject(m_rCall, uCause);
        m_rCall.m_rIf.Notify(eNotification);
    }

    void HandleKeypad(const CIsdnIes& rIes)
    {
        const auto* const pKeys = rIes.GetIe<CIsdnIeKeypadFacility>();
        if (pKeys == nullptr)
        {
            return IsdnCallTrace(
                m_rCall, eTRACE_WARNING,
                "Received INFORMATION message without any Keypad Facility in state %s. The message is ignored.",
                Name());
        }
        // The sequence may come in pieces. For "*1", a "*" alone does not match yet and starts the
        // timer; a "1" in time completes it and reports the hook flash.
        if (m_strKeypad.GetSize() <= m_rConfig.m_strHookFlashKeypad.GetSize()) // What is longer cannot match any more.
        {
            m_strKeypad += pKeys->GetKeypadFacilityInfo();
        }

        if (m_strKeypad == m_rConfig.m_strHookFlashKeypad)
        {
            TellMessage<CCallMessageInfoHookFlash>();
        }
        else if (m_rConfig.m_uKeypadTimeoutMs != 0)
        {
            // Keeps the digits for the next message. With a timeout of 0 this is skipped and they
            // are erased below, so the whole sequence must come in one message.
            return m_rCall.StartTimer(CIsdnCallContext::eTIMER_END_KEYPAD_RECEPTION, m_rConfig.m_uKeypadTimeoutMs);
        }
        m_rCall.StopTimer(CIsdnCallContext::eTIMER_END_KEYPAD_RECEPTION);
        m_strKeypad.EraseAll();
    }

    CToneProvision::EToneScenario m_eTone = CToneProvision::eNONE;
    CString m_strKeypad;
    bool m_bMusicOnHold = false;
    bool m_bTargetAlerting = false;       // Counts only while there is a target.
    bool m_bReleaseAfterTransfer = false; // The IP side is gone; the line waits for how its transfer ends.
};

class CHeldState final : public CIsdnInterfaceState
{
public:
    explicit CHeldState(CIsdnCallContext& rCall) : CIsdnInterfaceState(rCall, "Held") {}

    void EntryAction() override
    {
        // The channel is given back before the line hears that the hold is good, and not the other
        // way round.
        m_rCall.FreeBearer();
        m_rProtocol.SendHoldConfirm(m_rCall);
    }

    void Timer(unsigned uTimer) override
    {
        if (uTimer != CIsdnCallContext::eTIMER_HOLD_ANSWER)
        {
            return UnhandledTimer(uTimer);
        }
        // The channel stays reserved: the IP side may still begin to speak on it.
        m_rCall.m_eHoldRequest = EHoldRequest::eREFUSED;
        RefuseRetrieve(uCAUSE_TIMER_EXPIRY);
    }

    void CallRelease(unsigned, unsigned uCause, const ICallReleaseInfo*) override { HandleIpCallRelease(uCause); }

    void CallMessage(unsigned uCallId, const ICallMessageInfo* pInfo) override
    {
        switch (pInfo == nullptr ? 0 : pInfo->GetType())
        {
        case ICallMessageInfo::eHOLD:
        case ICallMessageInfo::eRESUME:
            // Just noted; Active's EntryAction passes it on after the retrieval.
            m_rCall.m_bRemoteHold = pInfo->GetType() == ICallMessageInfo::eHOLD;
            return;
        case ICallMessageInfo::eHOLD_RESULT:
            return HandleHeldAgain(CallInfoAs<CCallMessageInfoHoldResult>(pInfo)->IsSuccess());
        case ICallMessageInfo::eRESUME_RESULT:
            return HandleResumeResult(CallInfoAs<CCallMessageInfoResumeResult>(pInfo)->IsSuccess());
        case ICallMessageInfo::eDISCONNECT:
            ReleaseOnDisconnectMessage(uCallId, pInfo);
            return;
        default:
            return CIsdnInterfaceState::CallMessage(uCallId, pInfo);
        }
    }

    void IsdnMessage(const CIsdnCCbMessage& rMessage) override
    {
        if (rMessage.m_ePrimitive == eISDN_RETRIEVE_INDICATION)
        {
            HandleRetrieve(rMessage.m_ies);
        }
        else if (rMessage.m_ePrimitive != eISDN_ABORT_INDICATION)
        {
            HandleOther(rMessage, eTRACE_WARNING);
        }
    }

private:
    void HandleRetrieve(const CIsdnIes& rIes) const
    {
        // The IP side is still being put back on hold after a late resume, and its answer must not
        // be taken for one to this retrieval.
        if (m_rCall.m_eHoldRequest == EHoldRequest::eUNDOING)
        {
            return RefuseRetrieve(eISDN_CAUSE_WRONG_CALL_STATE);
        }
        // A channel may still be reserved from a retrieval that the timer has refused; it is used
        // again, and no second one is taken.
        if (m_rCall.GetIsdnBearer() != nullptr || ReserveChannel(rIes))
        {
            AskIpSide<CCallMessageInfoResume>();
        }
    }

    bool ReserveChannel(const CIsdnIes& rIes) const
    {
        unsigned uCause = uCAUSE_NO_CIRCUIT;
        CIsdnBearer* const pBearer = CIsdnResourceManager::AllocateNewCallFromIsdn(
            m_rCall.m_rIf, CIsdnResourceManager::eHELD_CALL, rIes, uCause);
        if (pBearer == nullptr)
        {
            RefuseRetrieve(uCause);
            IsdnCallRefTrace(m_rCall, eTRACE_ERROR, "Call Retrieve failed. Cannot reserve a bearer.");
            return false;
        }
        m_rCall.SetIsdnBearer(pBearer);
        PreConfigureVoicePath(); // The channel's last call may have had the other law.
        // The endpoint goes into the call before the IP side is asked to resume, so that it is
        // known when the sound starts. The table lock ends with this statement and is not held
        // during the question.
        if (const CCallTableLock table = m_rCall.LockTable(); CCall* const pCall = table->GetCall(m_rCall.m_uIpCallId))
        {
            m_rCall.PublishEndpoint(*pCall);
        }
        return true;
    }

    void RefuseRetrieve(unsigned uCause) const
    {
        m_rProtocol.SendRetrieveReject(m_rCall, uCause);
        m_rCall.m_rIf.Notify(eISDN_NOTE_RETRIEVE_FAILED);
    }

    // After a resume that came too late.
    void HandleHeldAgain(bool bHeld) const
    {
        // If the IP side is back on hold, the reserved channel is no longer needed. If that
        // failed, it keeps the channel, on which it may still speak. The request is closed either
        // way, so a new retrieval can be asked.
        if (std::exchange(m_rCall.m_eHoldRequest, EHoldRequest::eNONE) == EHoldRequest::eUNDOING && bHeld)
        {
            m_rCall.FreeBearer();
        }
    }

    void HandleResumeResult(bool bResumed) const
    {
        if (IsAnswerTooLate<CCallMessageInfoHold>(bResumed))
        {
            // A late refusal frees the reserved channel at once. After a late consent it stays
            // until HandleHeldAgain learns that the call is held again.
            return bResumed ? void() : m_rCall.FreeBearer();
        }
        // Consent is worth nothing without a channel, so this case is rejected like a refusal.
        if (!bResumed || m_rCall.GetIsdnBearer() == nullptr)
        {
            m_rCall.FreeBearer();
            m_rProtocol.SendRetrieveReject(m_rCall, uCAUSE_RESOURCE_UNAVAILABLE);
            return IsdnCallRefTrace(m_rCall, eTRACE_ERROR, "Call Retrieve failed. The call manager refused it.");
        }
        m_rProtocol.SendRetrieveConfirm(m_rCall);
        IsdnCallRefTrace(m_rCall, eTRACE_DEBUG, "Call Retrieve successful.");
        m_rCall.HairpinChannels();
        TransitionTo(eISDN_CALL_ACTIVE);
    }
};

} // namespace

TState CreateConnecting(CIsdnCallContext& rCall)
{
    return std::make_unique<CConnectingState>(rCall);
}

TState CreateActive(CIsdnCallContext& rCall)
{
    return std::make_unique<CActiveState>(rCall);
}

// The state classes are local to this file, so CreateStates gets them through these three
// functions.
TState CreateHeld(CIsdnCallContext& rCall)
{
    return std::make_unique<CHeldState>(rCall);
}

} // namespace IsdnCall

} // namespace JxTech
