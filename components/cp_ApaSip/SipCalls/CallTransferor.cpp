/*
 * Runs the transferor's side of a call transfer and redirects a call that is to be forwarded. A
 * transfer goes to a URI or to another call, and in the second case it may wait until that call
 * answers. When exactly one of the two calls is internal, partners are swapped in the call table
 * and no REFER is sent. Otherwise the roles are set, the REFER goes out and a timer starts; the
 * peer's reports or that timer lead to ReportTransferResult, which makes the calls basic again and
 * tells the call manager.
 */
#include "SipCalls/CCallCx.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipUserAgent/ISipDiversionSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

// The line sends its peer elsewhere

void CCallCx::BlindTransfer(const CString& rstrTarget)
{
    SipCallTrace(eTRACE_DEBUG, "Call blind transfer request to %s.", rstrTarget.CStr());
    // Kept for the trace of the result. While it is not empty, ReportTransferResult takes the
    // transfer for a blind one.
    m_strBlindTransferTarget = rstrTarget;

    CNameAddr target;
    const char* pc = rstrTarget.CStr();
    // An address that parses but holds no SIP URI is refused as well.
    const bool bValid =
        JxSucceeded(target.Parse(pc, CNameAddr::eANGLE_BRACKET_OPTIONAL)) && target.GetSipUri() != nullptr;
    if (const char* const pszObstacle = bValid ? FindTransferObstacle(nullptr) : "target URI is not a valid URI")
    {
        ReportTransferResult(false, pszObstacle);
        return;
    }

    // The role must be set first: OnReferSent may report a failure at once, and only in this role
    // does ReportTransferResult stop the timer and undo the transfer.
    SetRole(eTRANSFEROR_TRANSFEREE);
    CTransactionPtr transaction;
    OnReferSent(
        GetSvc<ISipTransferSvc07>()->Transfer(nullptr, target, CreateHeaders(true, false), nullptr, transaction));
}

// May run twice for one request: a target that is not ready parks it, and ExecutePendingTransfer
// calls this again, so the checks are made afresh.
void CCallCx::TransferToCall(unsigned uTargetCallId)
{
    SipCallTrace(eTRACE_DEBUG, "Call transfer request to call %u.", uTargetCallId);
    ClearPendingTransfer();
    const CEComPtr<CCallCx> target = FindCall(uTargetCallId);
    if (const char* const pszObstacle =
            target && target.Get() != this ? FindTransferObstacle(target.Get()) : "target call don't exist")
    {
        ReportTransferResult(false, pszObstacle);
        return;
    }

    // One of the two never leaves the unit: no peer can be sent there, and none is needed. When neither does, the party
    // may take the target's call over while it still rings.
    const bool bIsInUnit = m_pStorage->IsInternal();
    // An internal call with an outside target gives true != false, hence true; two internal or two
    // outside calls give false.
    const bool bOnlyOneInUnit = bIsInUnit != target->m_pStorage->IsInternal();
    const bool bBothOutside = !bIsInUnit && !bOnlyOneInUnit;
    const bool bNeedsAnswer = bOnlyOneInUnit || (bBothOutside && m_pStorage->IsWaitConfirmedDialogForBlindTransfer());
    // Two internal calls never wait. Two outside calls wait for an answer only if the storage asks
    // for it, but in any case while the target's joining timer runs.
    if ((bNeedsAnswer && !target->IsEstablished()) || (bBothOutside && target->m_joiningTimer.IsRunning()))
    {
        // Each call keeps the other's id, but the timer runs on this one alone.
        // ExecutePendingTransfer tells by it which of the two is waiting.
        m_uPendingTransferCallId = uTargetCallId;
        target->m_uPendingTransferCallId = m_uCallId;
        SipCallTrace(eTRACE_DEBUG, "Call transfer request to call %u is put in the pending state.", uTargetCallId);
        // Widened before the multiplication: 5000000 s make 5000000000 ms, more than 32 bits can
        // hold.
        m_pendingTransferTimer.Start(uint64_t{m_pStorage->GetPendingBlindTransferTimeoutS()} * 1000);
        return;
    }

    if (bOnlyOneInUnit)
    {
        // The outside call gets the new partner and the internal one reports the result, whichever
        // of them was asked to transfer.
        CCallCx& rInUnit = bIsInUnit ? *this : *target;
        const char* const pszFailure = (bIsInUnit ? *target : *this).JoinOtherEndOf(rInUnit);
        rInUnit.ReportTransferResult(pszFailure == nullptr, pszFailure);
        return;
    }

    // Both calls are linked before sending, so that a REFER that fails at once still finds the
    // target and makes both basic again.
    SetRole(eTRANSFEROR_TRANSFEREE, uTargetCallId);
    target->SetRole(eTRANSFEROR_TARGET, m_uCallId);
    CTransactionPtr transaction;
    OnReferSent(GetSvc<ISipTransferSvc07>()->Transfer(nullptr, target->GetSvc<ISipUserAgentSvc>().Get(),
                                                      CreateHeaders(true, false), nullptr, transaction, true));
}

// Null when there is none. A blind transfer has no call with its target.
const char* CCallCx::FindTransferObstacle(const CCallCx* pTarget) const
{
    if (m_eRole != eBASIC_CALL)
    {
        return "call with transferee is not in basic call role";
    }
    if (pTarget != nullptr && pTarget->m_eRole != eBASIC_CALL)
    {
        return "call with target is not in basic call role";
    }
    // Only this call has to be established. Whether a ringing target must answer first is decided
    // in TransferToCall.
    if (!IsEstablished())
    {
        return "call with transferee is not connected";
    }
    // Different storages are an obstacle only when both calls are outside; one internal call is
    // enough to pass.
    if (pTarget != nullptr && pTarget->m_pStorage != m_pStorage && !pTarget->m_pStorage->IsInternal() &&
        !m_pStorage->IsInternal())
    {
        return "call with target is on another gateway";
    }
    return pTarget != nullptr && pTarget->IsTerminating() ? "call with target is terminating" : nullptr;
}

// The line that has called the transferor within the unit, or was called by him, takes this call over from him. His two
// calls are left with each other, and he hangs up both. Answers what is in the way, or null.
const char* CCallCx::JoinOtherEndOf(const CCallCx& rInUnit)
{
    const CEComPtr<CCallCx> otherEnd = rInUnit.FindOtherEnd();
    if (!otherEnd || !otherEnd->IsEstablished() || otherEnd->IsHeldLocally() || otherEnd->m_eRole != eBASIC_CALL)
    {
        return "the line is busy with something else";
    }
    if (m_stream.IsT38InUse())
    {
        return "a fax is under way";
    }
    // Nothing has been changed up to here, so a refusal leaves the calls as they were. The lock is
    // a temporary that lasts for this condition only; the steps below run without it.
    if (!CCallTableLock(*m_pStorage->GetCallTable())->SwapPartners(m_uCallId, otherEnd->m_uCallId))
    {
        return "somebody has just hung up";
    }

    SipCallTrace(eTRACE_DEBUG, "Goes on with L%u N%u.", otherEnd->m_uLineId, otherEnd->m_uChannelId);
    otherEnd->m_stream.Stop();                // The channel is free for this call.
    m_stream.m_uLineId = otherEnd->m_uLineId; // The peer goes on asking for the credentials of the former line.
    m_stream.m_bInConference = otherEnd->m_stream.m_bInConference;
    m_bHoldReported = otherEnd->m_bHoldReported;
    m_stream.SetNewChannelId(otherEnd->m_uChannelId);
    m_uChannelId = m_stream.m_uChannelId;
    if (m_stream.IsLocallyPaused() || m_stream.HasLostPeer())
    {
        Unhold(m_uChannelId);
        return nullptr;
    }
    UpdateHoldState(false);
    return nullptr;
}

// The caller has already set the transferor's role, so if sending failed, ReportTransferResult
// stops the timer that has just been started.
void CCallCx::OnReferSent(JxResult res)
{
    m_bReferExpired = false;
    m_transferOutcomeTimer.Start(uTRANSFER_OUTCOME_MS);
    if (!CheckSent(res))
    {
        ReportTransferResult(false, "the refer cannot be sent");
    }
}

// The reason is read only on failure and may be null on success. Requests refused before any role
// was set come through here too.
void CCallCx::ReportTransferResult(bool bSuccess, const char* pszReason)
{
    if (!bSuccess)
    {
        SipCallTrace(eTRACE_WARNING, "Failed to transfer to call %u because of '%s'.", m_uRelatedCallId, pszReason);
    }
    else if (m_strBlindTransferTarget.IsEmpty())
    {
        SipCallTrace(eTRACE_DEBUG, "Successfully transferred to call %u.", m_uRelatedCallId);
    }
    else
    {
        SipCallTrace(eTRACE_DEBUG, "Successfully blindly transferred to %s.", m_strBlindTransferTarget.CStr());
    }

    // A request that is refused because the peer is transferring us leaves that transfer alone.
    if (m_eRole == eTRANSFEROR_TRANSFEREE)
    {
        m_transferOutcomeTimer.Stop();
        UnlinkRelatedCall();
    }
    m_strBlindTransferTarget.EraseAll();
    CmSendMessage<CCallMessageInfoTransferorTransferResult>(bSuccess);
}

// What becomes of the REFER

void CCallCx::EvReferProvisional(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "has received a refer progress.");
    rControl.ClearClientEvents();
}

// Acceptance is not the outcome: role and timer stay as they are until a final status, a failure
// or the timeout.
void CCallCx::EvReferAccepted(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "the transferee has accepted the refer.");
    rControl.ClearClientEvents();
}

void CCallCx::EvReferFailure(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "has received a refer failure.");
    rControl.ClearClientEvents();
    ReportTransferResult(false, "transferee rejected the transfer request");
}

// Progress does not restart the outcome timer, which counts from the sending of the REFER.
void CCallCx::EvReferProgress(ISipTransferSvc07&, ISipServerEventControl& rControl, ISipReferrerMgr::ESubscriptionState,
                              const CSipStatusLine& rStatusLine, const CHeaderList*, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "has received a refer progress report: %d '%s'", rStatusLine.GetCode(),
                 rStatusLine.GetReason().CStr());
    SendResponse(rControl, 200, nullptr);
}

void CCallCx::EvReferFinalStatus(ISipTransferSvc07&, ISipServerEventControl& rControl,
                                 const CSipStatusLine& rStatusLine, const CHeaderList*, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "has received a refer final report: %d '%s'.", rStatusLine.GetCode(),
                 rStatusLine.GetReason().CStr());
    // After an expiry the code no longer matters: 603 alone is a failure, but 603 with
    // m_bReferExpired set is a success.
    const bool bSuccess = rStatusLine.GetClass() == eSIP_STATUS_CLASS_SUCCESS || m_bReferExpired;
    SendResponse(rControl, 200, nullptr);
    ReportTransferResult(bSuccess, "target rejected the transfer");
}

// Only leaves a mark for EvReferFinalStatus. If no final status follows, the outcome timer still
// reports a failure.
void CCallCx::EvReferExpired(ISipTransferSvc07&, unsigned)
{
    SipCallTrace(eTRACE_ERROR, "has received a refer expired.");
    m_bReferExpired = true;
}

// Some peers accept a transfer and never speak of it again.
void CCallCx::OnTransferOutcomeTimeout()
{
    GetSvc<ISipTransferSvc07>()->ForgetTransfer();
    ReportTransferResult(false, "the outcome was not told in the allowed time");
}

// A transfer that waits for its target

// On both calls. Answers the other one, when there still is one.
CEComPtr<CCallCx> CCallCx::ClearPendingTransfer()
{
    // The id is zeroed before the other call is visited, which keeps the mutual calls from going
    // round for ever. If calls 5 and 7 wait for each other, 5 clears its id and visits 7, 7 clears
    // its own and visits 5, and 5 now looks up 0.
    m_pendingTransferTimer.Stop();
    const CEComPtr<CCallCx> other = FindCall(std::exchange(m_uPendingTransferCallId, 0));
    if (other)
    {
        other->ClearPendingTransfer();
    }
    return other;
}

// The peer has answered: it may be the target.
void CCallCx::ExecutePendingTransfer()
{
    if (m_pendingTransferTimer.IsRunning())
    {
        return; // It is the other party, who waits himself.
    }
    // Both calls are cleared before the retry, so TransferToCall may park the request anew.
    if (const CEComPtr<CCallCx> waiting = ClearPendingTransfer())
    {
        waiting->TransferToCall(m_uCallId);
    }
}

// Waiting sets no transfer role, so there is none to undo here. This call goes on; only the target
// is ended.
void CCallCx::OnPendingTransferTimeout()
{
    SipCallTrace(eTRACE_ERROR,
                 "The target was not ready for the call transfer in the allowed time. Abort the call transfer.");
    ReportTransferResult(false, "target exceeded call transfer timeout");
    if (const CEComPtr<CCallCx> target = ClearPendingTransfer())
    {
        target->FinishCall();
    }
}

// The calls that are left over

void CCallCx::TransferrorTargetCallNoLongerNeeded()
{
    // With the delay enabled, the target gets the chance to hang up first.
    if (m_pStorage->IsTransferorTargetReleaseDelayEnable())
    {
        SipCallTrace(eTRACE_DEBUG,
                     "CCallCx::TransferrorTargetCallNoLongerNeeded. Allow %u ms to the target to terminate the call.",
                     uTARGET_GRACE_MS);
        m_targetTimer.Start(uTARGET_GRACE_MS);
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "CCallCx::TransferrorTargetCallNoLongerNeeded. Terminate the call.");
    Terminate(uCAUSE_NORMAL_CLEARING);
}

void CCallCx::OnGraceTimeout(const char* pszPeer)
{
    SipCallTrace(eTRACE_ERROR, "The %s did not terminate the call in the allowed time. Terminate it.", pszPeer);
    Terminate(uCAUSE_NORMAL_CLEARING);
}

// Forwarding

void CCallCx::Forward(const CCallProperties& rDestination)
{
    SipCallTrace(eTRACE_DEBUG, "Call forward request.");

    auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
    // The control is tested first, so the address is converted only when there is an INVITE to
    // answer. The conversion writes straight into the Contact header.
    if (!m_pSipServerEventControl ||
        !CSipEngineHelper::ConvertCallPropertiesToUri(rDestination, *m_pStorage, pContact->GetNameAddr()))
    {
        SipCallTrace(eTRACE_ERROR, "Unable to forward the call.%s",
                     m_pSipServerEventControl ? "The destination is invalid."
                                              : "The SIP server event control is NULL.");
        SessionFailed();
        return;
    }

    if (const auto diversion = GetSvc<ISipDiversionSvc>())
    {
        diversion->SetDiversionReason(
            CSipEngineHelper::ConvertDiversionReason(rDestination.GetInt(uCP_LAST_DIV_REASON)));
        diversion->SetCounter("1");
    }
    // Done before EndDialog, while the call can still tell its destination peer.
    if (const CEComPtr<CCallCx> caller = FindOtherEnd())
    {
        WithCall([&](CCall& rCall) { caller->m_forwarder = rCall.GetDstCallPeer()->GetInterfaceId(); });
    }
    auto pHeaders = std::make_unique<CHeaderList>();
    pHeaders->Insert(std::move(pContact));
    // A 302 leaves it to the caller to try the address in the Contact, so this dialog can end at
    // once.
    SendErrorResponse(*TakeInviteControl(), 302, "Moved Temporarily", std::move(pHeaders));
    EndDialog(uCAUSE_NORMAL_CLEARING);
}

} // namespace JxTech
