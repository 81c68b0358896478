#include "SipCalls/CCallCx.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uREFER_SUBSCRIPTION_S = 120;

// Whom an INVITE calls. The method is the REFER's word for what it wants, and may stand in no request of its own.
CNameAddr ToTarget(CNameAddr referTo)
{
    CSipUri* const pUri = referTo.GetSipUri();
    if (pUri != nullptr && pUri->GetParamList() != nullptr)
    {
        pUri->GetParamList()->Remove("method");
    }
    return referTo;
}

} // namespace

// The peer sends the line elsewhere

void CCallCx::EvTransferOffered(ISipTransferSvc07& rSvc, ISipServerEventControl& rControl, const CNameAddr& rReferTo,
                                const CSipPacket& rRefer)
{
    if (RejectUnsupportedRequire(rControl, rRefer))
    {
        return;
    }
    if (m_eRole != eBASIC_CALL || !IsEstablished() || IsHeldLocally() || m_bCallReleased || FindContext(rSvc) != 0)
    {
        SipCallTrace(eTRACE_DEBUG, "Reject the transfer offer. Incompatible state.");
        SendErrorResponse(rControl, 486, "Busy Here");
        return;
    }

    CCallProperties target;
    CSipEngineHelper::ConvertUriToCallProperties(rReferTo, *m_pStorage, target); // The call's record tells the number.
    target.SetPropertyInt(uCP_SIP_INT1, static_cast<int>(m_uCallId));
    target.SetPropertyInt(uCP_SIP_INT2, m_bCaller ? 1 : 0);
    target.SetPropertyStr(uCP_URI, ToSipText(ToTarget(rReferTo)));

    SendResponse(rControl, 202, nullptr);
    m_bTransferUnsettled = true;
    CTransactionPtr transaction;
    m_bNotifyInProgress =
        CheckSent(rSvc.ReportTryingStatus(nullptr, uREFER_SUBSCRIPTION_S, CreateHeaders(true, false), transaction));
    SipCallTrace(eTRACE_DEBUG, "has received a transfer offer.");
    CmSendMessage<CCallMessageInfoTransfereeTransferRequest>(target);
}

void CCallCx::EvInvalidTransferRequest(ISipTransferSvc07&, void*, const CSipPacket&, JxResult)
{
    SipCallTrace(eTRACE_ERROR, "receive and invalid refer request.");
}

bool CCallCx::InviteTransferTarget(CCallCx& rWithTransferor, unsigned uLineId, unsigned uChannelId,
                                   const CCallProperties& rSource, const CCallProperties& rDestination)
{
    SetRole(eTRANSFEREE_TARGET, rWithTransferor.m_uCallId);
    if (!Invite(uLineId, uChannelId, rSource, rDestination, eCALL_TO_TRANSFER_TARGET))
    {
        SetRole(eBASIC_CALL);
        return false;
    }
    rWithTransferor.SetRole(eTRANSFEREE_TRANSFEROR, m_uCallId);
    rWithTransferor.SetMediaActive(false); // The two calls share the channel.
    return true;
}

void CCallCx::RejectTransfer()
{
    if (!m_bTransferUnsettled)
    {
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "has refused to be transferred to C%u.", m_uRelatedCallId);
    SendTransferNotify(CSipStatusLine(603, "Decline"), true);
    if (const CEComPtr<CCallCx> withTarget =
            m_eRole == eTRANSFEREE_TRANSFEROR ? UnlinkRelatedCall() : CEComPtr<CCallCx>())
    {
        withTarget->FinishCall(uCAUSE_NORMAL_UNSPECIFIED);
        SetMediaActive(true);
    }
}

void CCallCx::TransfereeTransferrorCallNoLongerNeeded()
{
    SipCallTrace(
        eTRACE_DEBUG,
        "CCallCx::TransfereeTransferrorCallNoLongerNeeded. Allow %u ms to the transferor to terminate the call.",
        uTRANSFEROR_GRACE_MS);
    m_transferorTimer.Start(uTRANSFEROR_GRACE_MS);
}

void CCallCx::SetMediaActive(bool bActive)
{
    if (!IsEstablished())
    {
        return;
    }
    if (const JxResult res = bActive ? m_mediaNegotiation.ActivateMedia() : m_mediaNegotiation.DeactivateMedia();
        JxFailed(res))
    {
        SipCallTrace(eTRACE_ERROR, "CCallCx::ActivateMedia - Cannot activate media. " SIP_RESULT_FORMAT,
                     SIP_RESULT(res));
    }
}

// The two calls of a transferee

// Both are basic calls again. Answers the other one, when there still is one.
CEComPtr<CCallCx> CCallCx::UnlinkRelatedCall()
{
    CEComPtr<CCallCx> other = FindCall(m_uRelatedCallId);
    if (other && other->m_uRelatedCallId != m_uCallId)
    {
        other.Reset(); // Another dialog has taken its place.
    }
    SetRole(eBASIC_CALL);
    if (other)
    {
        other->SetRole(eBASIC_CALL);
    }
    return other;
}

// These two do something only on a call to the target of a transfer.
void CCallCx::RelayTargetProgress(const CSipStatusLine& rStatus)
{
    if (m_eRole != eTRANSFEREE_TARGET)
    {
        return;
    }
    const CEComPtr<CCallCx> withTransferor = FindCall(m_uRelatedCallId);
    if (withTransferor)
    {
        withTransferor->SendTransferNotify(rStatus);
    }
    if (!withTransferor || rStatus.GetClass() != eSIP_STATUS_CLASS_PROVISIONAL)
    {
        UnlinkRelatedCall();
    }
}

void CCallCx::RelayTargetFailure(const CSipStatusLine& rStatus)
{
    if (m_eRole != eTRANSFEREE_TARGET)
    {
        return;
    }
    if (const CEComPtr<CCallCx> withTransferor = UnlinkRelatedCall())
    {
        m_stream.Stop();
        withTransferor->SetMediaActive(true);
        withTransferor->SendTransferNotify(rStatus);
    }
    else if (rStatus.GetCode() != 408)
    {
        CmSendCallRelease(uCAUSE_NORMAL_CLEARING);
    }
}

// The line hangs up on one of its two calls, and so on both.
void CCallCx::AbortTransferOfTransferee()
{
    const bool bWithTransferor = m_eRole == eTRANSFEREE_TRANSFEROR;
    if (const CEComPtr<CCallCx> other =
            bWithTransferor || m_eRole == eTRANSFEREE_TARGET ? UnlinkRelatedCall() : CEComPtr<CCallCx>())
    {
        (bWithTransferor ? *this : *other).SendTransferNotify(CSipStatusLine(487, "Request Terminated"));
        other->FinishCall();
    }
}

// Reports to the transferor

// One at a time: progress that comes meanwhile is dropped, the outcome waits.
void CCallCx::SendTransferNotify(const CSipStatusLine& rStatus, bool bDecline)
{
    const bool bFinal = rStatus.GetClass() != eSIP_STATUS_CLASS_PROVISIONAL;
    m_bTransferUnsettled &= !bFinal;
    if (IsTerminating() || (m_bNotifyInProgress && !bFinal))
    {
        return;
    }
    if (m_bNotifyInProgress)
    {
        SipCallTrace(
            eTRACE_WARNING,
            "Cannot send NOTIFY (%d %s) to the transferor because another NOTIFY is in progress. Send it later.",
            rStatus.GetCode(), rStatus.GetReason().CStr());
        m_bufferedFinalNotify = {rStatus, bDecline};
        return;
    }

    SipCallTrace(eTRACE_DEBUG, "Send NOTIFY (%d %s) to thetransferor.", rStatus.GetCode(), rStatus.GetReason().CStr());
    // Progress is told for the time that is left (0): the stack refuses to prolong the subscription by it.
    const auto transfer = GetSvc<ISipTransferSvc07>();
    CHeadersPtr pHeaders = CreateHeaders(true, false);
    CTransactionPtr transaction;
    m_bNotifyInProgress =
        CheckSent(bDecline ? transfer->ReportDeclinedStatus(nullptr, ISipNotifierSvc::eNO_REASON, 0,
                                                            std::move(pHeaders), transaction)
                  : bFinal ? transfer->ReportFinalStatus(nullptr, rStatus, std::move(pHeaders), transaction)
                           : transfer->ReportProgressStatus(nullptr, 0, rStatus, std::move(pHeaders), transaction));
}

void CCallCx::EvStatusReportProgress(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "has received a notify progress.");
    rControl.ClearClientEvents();
}

void CCallCx::EvStatusReportSuccess(ISipTransferSvc07&, ISipClientEventControl& rControl, const CSipPacket&)
{
    SipCallTrace(eTRACE_DEBUG, "has received a notify success.");
    rControl.ClearClientEvents();
    m_bNotifyInProgress = false;
    if (const std::optional<SFinalNotify> notify = std::exchange(m_bufferedFinalNotify, std::nullopt))
    {
        SipCallTrace(eTRACE_INFO, "Send buffered NOTIFY (%d %s) to the transferor.", notify->m_status.GetCode(),
                     notify->m_status.GetReason().CStr());
        SendTransferNotify(notify->m_status, notify->m_bDecline);
    }
}

void CCallCx::EvStatusReportFailure(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                    const CSipPacket& rResponse)
{
    SipCallTrace(eTRACE_WARNING, "has received a notify failure.");
    EvStatusReportSuccess(rSvc, rControl, rResponse);
}

void CCallCx::EvFinalStatusRequired(ISipTransferSvc07& rSvc, const CSipPacket*)
{
    SipCallTrace(eTRACE_DEBUG, "final status required.");
    CTransactionPtr transaction;
    CheckSent(rSvc.ReportUnavailableStatus(nullptr, CreateHeaders(true, false), transaction));
}

// As the target: an INVITE takes the place of a call

void CCallCx::EvReplacesMatched(ISipReplacesSvc&, ISipUserAgentSvc& rReplaced, bool bEarlyOnly, const CSipPacket&,
                                void*&)
{
    m_pReplacedDialog = GetInterface<ISipContext>(&rReplaced);
    m_bReplacesEarlyOnly = bEarlyOnly;
}

void CCallCx::EvReplacesFailed(ISipReplacesSvc&, void*, const CSipPacket&, JxResult)
{
    ReleaseRefusedInvite();
}

void CCallCx::HandleReplaces()
{
    // The dialog may also be a subscription, or a call of another gateway.
    const CEComPtr<CCallCx> replaced = m_pCallCxMgr->FindCallCx(*std::exchange(m_pReplacedDialog, {}));
    const bool bAlive =
        replaced && !replaced->IsTerminating() && !replaced->m_bCallReleased && replaced->WithCall([](CCall&) {});
    const bool bTooLate = bAlive && m_bReplacesEarlyOnly && replaced->IsEstablished();
    if (bAlive && !bTooLate && !replaced->IsHeldLocally())
    {
        ReplaceCall(*replaced);
        return;
    }

    if (bTooLate)
    {
        SipCallTrace(eTRACE_ERROR,
                     "CCallCx::EvInvited- cannot replace established call because replacing call had early-only flag.");
    }
    else if (bAlive)
    {
        SipCallTrace(eTRACE_ERROR, "is in an invalid state to be a transfer target.");
    }
    const uint16_t uStatusCode = bAlive ? 486 : 481;
    SipCallTrace(eTRACE_DEBUG, "refused to replace call with C%u. Code: %d.", replaced ? replaced->m_uCallId : 0,
                 uStatusCode);
    SendErrorResponse(*TakeInviteControl(), uStatusCode, bAlive ? "Busy Here" : "Call Leg/Transaction Does Not Exist");
    FinishCall();
}

// This dialog carries the call manager's call from now on, and the old one takes the id that nobody has been offered.
void CCallCx::ReplaceCall(CCallCx& rReplaced)
{
    SipCallTraceOf(rReplaced, eTRACE_DEBUG, "Is the target of a transfer.");
    CCallProperties properties;
    rReplaced.WithCall([&](CCall& rCall) { properties = rCall.GetCallPeer(rReplaced.m_uCallId)->GetProperties(); });

    // What waits for a PRACK is owed to the new caller.
    const ECallState eReached = rReplaced.GetWantedState();
    SetLineId(rReplaced.m_uLineId);
    m_uChannelId = rReplaced.m_uChannelId;
    m_stream.m_bInConference = rReplaced.m_stream.m_bInConference;
    m_bHoldReported = rReplaced.m_bHoldReported;
    rReplaced.m_stream.Stop(); // Its connections go by the call id.

    SipCallTrace(eTRACE_DEBUG, "Transfer: Replacing with call L%u N%u C%u", rReplaced.m_uLineId, rReplaced.m_uChannelId,
                 rReplaced.m_uCallId);
    SetContact(CNameAddr(rReplaced.GetSvc<ISipUserAgentSvc>()->GetLocalAddr()));
    m_pCallCxMgr->SwapCallCx(m_uCallId, rReplaced.m_uCallId);
    rReplaced.FinishCall();

    // While a group of lines rings, the call has no channel yet; the line that answers brings one.
    if (m_uChannelId != 0)
    {
        CatchUp(eReached, properties);
    }
    else if (eReached == ePROG_RINGING)
    {
        Ring(false, true, false);
    }
    SipCallTrace(eTRACE_DEBUG, "Done replacing call.");
}

void CCallCx::CatchUp(ECallState eReached, const CCallProperties& rProperties)
{
    if (!Proceed(m_uLineId, m_uChannelId))
    {
        return;
    }
    switch (eReached)
    {
    case ePROGRESSING:
    case ePROG_STREAM:
        Progress(eReached == ePROG_STREAM, rProperties.GetInt(uCP_ALLOW_183_NO_SDP, 1) != 0);
        return;

    case ePROG_RINGING:
    case ePROG_RINGING_STREAM:
        Ring(eReached == ePROG_RINGING_STREAM, rProperties.GetInt(uCP_ALLOW_180_SDP, 1) != 0, false);
        return;

    default:
        // A call that the line has placed is answered by this INVITE.
        if (eReached < eCONNECTED)
        {
            m_pStorage->GetCallInterface()->CallConnect(m_uCallId, nullptr);
        }
        Accept();
        UpdateHoldState(false);
    }
}

} // namespace JxTech
