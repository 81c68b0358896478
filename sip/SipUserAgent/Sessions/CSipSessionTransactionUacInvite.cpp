/*
 * Carries one outgoing INVITE of a session from its first response until its 2xx can no longer
 * come again. OnPacketReceived takes the responses, establishes the dialog, moves the target and
 * queues the event that CallEvent hands to the manager. A 2xx leads to eANSWERED, from where Ack
 * sends the ACK and leads to eACKNOWLEDGED. A response that comes past the SIP transaction is
 * matched by its Via branch, and HandlePacket may then repeat the ACK. Terminate is the common
 * end: it lets go of the context, carries out a postponed end of the dialog and makes the session
 * forget the object.
 */
#include "SipUserAgent/Sessions/CSipSessionTransactionUacInvite.h"

#include "Basic/JxAssert.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/ISipForkedDialogGrouper.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipUserAgent/Sessions/CSipSessionSvc.h"
#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

namespace
{

// Gives an empty string when the Via header or its branch is missing, so two empty results must
// not be taken for a match.
CString GetBranch(const CSipPacket& rPacket)
{
    const CSipHeader* const pVia = rPacket.GetHeaderList().Get(eHDR_VIA, nullptr, 1);
    const CToken* const ptokBranch = pVia == nullptr ? nullptr : pVia->GetParam("branch");
    return ptokBranch == nullptr ? CString() : CString(*ptokBranch);
}

} // namespace

// Also keeps the context as that of the INVITE. Ack calls the base class version instead, so that
// this one stays in place until the ACK is out.
CEComPtr<ISipRequestContext> CSipSessionTransactionUacInvite::MakeRequestContext(void* pOpaque)
{
    return m_reqCtx = CSipSessionTransaction::MakeRequestContext(pOpaque);
}

// After the ACK everything may be sent, even while the object lives on to repeat it. Before that
// another INVITE is refused as pending, and other methods need a dialog: a BYE passes after a 180,
// but not after a mere 100.
JxResult CSipSessionTransactionUacInvite::AllowSendingRequest(ESipMethod eMethod) const
{
    if (m_eState == EState::eACKNOWLEDGED)
    {
        return resS_OK;
    }
    return eMethod == eSIP_METHOD_INVITE ? resFE_SIPUSERAGENT_REQUEST_PENDING
           : m_bInDialog                 ? resS_OK
                                         : resFE_INVALID_STATE;
}

// Until a 2xx has come, only a BYE is let in. An UPDATE that arrives while the state is eCALLING
// is refused with uREQUEST_PENDING.
SSipRefusal CSipSessionTransactionUacInvite::AllowReceivingRequest(ESipMethod eMethod) const
{
    const bool bAllowed = eMethod == eSIP_METHOD_BYE || m_eState != EState::eCALLING;
    return bAllowed ? SSipRefusal() : SSipRefusal{uREQUEST_PENDING, resFE_SIPUSERAGENT_REQUEST_PENDING};
}

// Tells whether the end of the dialog has to wait for this INVITE, and if so notes that Terminate
// must carry it out. Once the dialog is released the answer is false, so nobody waits for a second
// release. An end that was once final stays final, even if a later call passes false.
bool CSipSessionTransactionUacInvite::IsHoldingSessionDialog(bool bFinal)
{
    m_bEndsDialog = !m_bDialogReleased;
    m_bEndIsFinal |= bFinal;
    return m_bEndsDialog;
}

// Responses

bool CSipSessionTransactionUacInvite::CanHandlePacket(const CSipPacket& rPacket) const
{
    // Before the first response the own branch is empty, and without the test for that a response
    // lacking a branch would match.
    return rPacket.IsResponse() && !m_strBranch.IsEmpty() && GetBranch(rPacket) == m_strBranch;
}

JxResult CSipSessionTransactionUacInvite::HandlePacket(const CSipPacket& rResponse)
{
    if (!m_reqCtx)
    {
        return HandleFirstResponse(rResponse);
    }
    const uint16_t uStatusCode = rResponse.GetStatusLine()->GetCode();
    switch (m_eState)
    {
    case EState::eCALLING:
        // The temporary pointer keeps the context alive, since a failure response makes Terminate
        // clear m_reqCtx during this call.
        CEComPtr<ISipRequestContext>(m_reqCtx)->HandleReceivedRequest(rResponse);
        return resS_OK;

    case EState::eANSWERED:
        // A second 200 after a 200 is a mere repetition. A 180 that straggles in after the 200
        // differs in its code and fails.
        if (const uint16_t uFirst = m_reqCtx->GetLastReceivedPacket()->GetStatusLine()->GetCode();
            uFirst != uStatusCode)
        {
            JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUacInvite>,
                     "CSipSessionTransactionUacInvite(%p)::HandlePacket- Already received %u and now receives %u (%p)!",
                     this, uFirst, uStatusCode, &rResponse);
            return resFE_FAIL;
        }
        return resS_OK; // The ACK will answer it.

    default:
        break;
    }
    // Ack has put the context of the ACK into m_reqCtx, so the last sent packet is the ACK itself,
    // and it goes out again unchanged.
    const CNewSipPacketPtr ack = m_reqCtx->GetLastSentPacket();
    if (rResponse.GetStatusLine()->GetClass() != eSIP_STATUS_CLASS_SUCCESS || !ack ||
        JxFailed(m_reqCtx->SendPacketThroughTransportAsIs(*ack)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUacInvite>,
                 "CSipSessionTransactionUacInvite(%p)::HandlePacket- Failed to send ACK retransmission.", this);
        return resFE_FAIL;
    }
    return resS_OK;
}

// Of another dialog than that of the INVITE's own context.
JxResult CSipSessionTransactionUacInvite::HandleFirstResponse(const CSipPacket& rResponse)
{
    ISipSessionSvc& rSession = m_rSession.GetSelf();
    CEComPtr<IPrivateSipContext> context;
    context.QueryFrom(&rSession);
    const std::shared_ptr<ISipForkedDialogGrouper> pGrouper = context ? context->GetForkedDialogGrouper() : nullptr;
    const CSipHeader* const pCSeq = rResponse.GetHeaderList().Get(eHDR_CSEQ);
    uint32_t uCSeq = 0;
    if (!JX_ASSERT(pGrouper != nullptr) || pCSeq == nullptr || JxFailed(pCSeq->GetValue().GetUint32(uCSeq)))
    {
        Terminate();
        return resFE_FAIL;
    }
    // Requests in this dialog have to count on from the forked INVITE: if its CSeq was 5, the
    // local one is set to 6.
    m_rSession.GetUserAgent()->SetLocalCSeq(uCSeq + 1);
    // This fills m_reqCtx as well, so the next response goes by the state in HandlePacket and does
    // not come here again.
    const CEComPtr<ISipRequestContext> reqCtx = MakeRequestContext(pGrouper->GetCurrentOpaque());
    JoinSipServices(*reqCtx, &rSession, rResponse, ESipDirection::eRECEIVED);
    reqCtx->HandleReceivedRequest(rResponse);
    return resS_OK;
}

void CSipSessionTransactionUacInvite::OnPacketReceived(ISipRequestContext&, const CSipPacket& rResponse,
                                                       CSipCoreEventList& rEvents)
{
    const CReqCtxCoreSvcPtr pSelf(this);
    // Queued before the state changes, as Terminate may detach the context further down and the
    // application still has to hear of this response.
    rEvents.AddEvent(nullptr, this, false);
    m_strBranch = GetBranch(rResponse);

    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const CEComPtr<IPrivateSipUserAgentSvc> userAgent = m_rSession.GetUserAgent();
    if (eClass > eSIP_STATUS_CLASS_SUCCESS)
    {
        // A failed first INVITE takes its early dialog with it, while a failed re-INVITE leaves
        // the dialog as it was.
        if (m_bInitial && std::exchange(m_bInDialog, false))
        {
            EndDialog();
        }
        if (m_pCalled != nullptr)
        {
            userAgent->SetCurrentTarget(m_pCalled.get(), true); // Whoever announced or rang is not called in its place.
        }
        Terminate(); // The request may be sent again from now on.
        return;
    }
    // What the URI of the first target asked for counts for a repeated INVITE, but not beyond.
    const bool bSuccess = eClass == eSIP_STATUS_CLASS_SUCCESS;
    // The copy has to be made before SetTargetFromContact changes the target, and only once: after
    // a 180 and a 183 from different places it still holds the URI that was called first.
    if (m_bInitial && !bSuccess && m_pCalled == nullptr && userAgent->GetCurrentTarget() != nullptr)
    {
        m_pCalled = userAgent->GetCurrentTarget()->GenerateCopy();
    }
    SetTargetFromContact(&m_rSession.GetSelf(), rResponse, bSuccess);
    if (rResponse.GetStatusLine()->GetCode() != 100)
    {
        OnResponseInDialog(rResponse);
    }
    if (bSuccess)
    {
        m_eState = EState::eANSWERED;
        // For this long the object has to stay, even after the ACK, to answer a repeated 2xx.
        m_windowTimer.Start(CSipTransaction::GetTimeoutInDialogMs());
    }
}

// The first response that gets here establishes the dialog. For a re-INVITE m_bInDialog is true
// from the start, so its responses change nothing here.
void CSipSessionTransactionUacInvite::OnResponseInDialog(const CSipPacket& rResponse)
{
    if (!std::exchange(m_bInDialog, true))
    {
        m_rSession.EstablishDialog(rResponse, ESipDirection::eRECEIVED);
        return;
    }
    const CEComPtr<IPrivateSipUserAgentSvc> userAgent = m_rSession.GetUserAgent();
    if (!m_bInitial || rResponse.GetStatusLine()->GetClass() != eSIP_STATUS_CLASS_SUCCESS || !userAgent)
    {
        return;
    }
    // The 2xx settles what the early response left open. Its route is always taken, its To tag
    // only if none is known: after a 180 without a tag that of the 200 counts, after a 180 with
    // one the earlier tag stays.
    userAgent->UpdateRoute(rResponse);
    if (const auto tag = rResponse.GetTag(eHDR_TO); tag && userAgent->GetRemoteTag().IsEmpty())
    {
        userAgent->SetRemoteTag(CString(*tag));
    }
}

void CSipSessionTransactionUacInvite::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rResponse)
{
    TellManager(rReqCtx, rResponse, &ISipSessionMgr::EvProgress, &ISipSessionMgr::EvSuccess,
                &ISipSessionMgr::EvFailure);
}

// Requests

void CSipSessionTransactionUacInvite::OnPacketReadyToSend(ISipRequestContext&, CSipPacket& rPacket)
{
    if (rPacket.GetMethod() == eSIP_METHOD_INVITE)
    {
        UpdateSipContact(&m_rSession.GetSelf(), rPacket);
    }
}

// The ACK of a 2xx belongs to no SIP transaction and goes straight to the transport, whereas the
// INVITE needs a transaction to repeat it and to match its responses.
JxResult CSipSessionTransactionUacInvite::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    const bool bAck = rPacket.GetMethod() == eSIP_METHOD_ACK;
    const JxResult res =
        bAck ? rReqCtx.SendPacketThroughTransport(rPacket) : rReqCtx.SendPacketThroughTransaction(rPacket);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUacInvite>,
                 "CSipSessionTransactionUacInvite(%p)::OnPacketUpdated- Failed to send %s %p (%x).", this,
                 bAck ? "ACK" : "INVITE", &rPacket, res);
    }
    return res;
}

bool CSipSessionTransactionUacInvite::CanSendAck() const
{
    return m_eState == EState::eANSWERED;
}

// Sends the ACK in a context of its own, which replaces that of the INVITE only on success; a
// failed attempt thus leaves the state at eANSWERED. CanSendAck must be true before the call,
// because the received 2xx is read without a check.
JxResult CSipSessionTransactionUacInvite::Ack(std::unique_ptr<CHeaderList> pExtraHeaders,
                                              std::unique_ptr<CSipMessageBody> pBody)
{
    const CReqCtxCoreSvcPtr pSelf(this);
    const CNewSipPacketPtr ack = CNewSipPacketPtr::Make("ACK", std::move(pExtraHeaders), std::move(pBody));
    const CEComPtr<IPrivateSipUserAgentSvc> userAgent = m_rSession.GetUserAgent();
    if (!userAgent || JxFailed(userAgent->CreateBasicRequest(*ack)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUacInvite>,
                 "CSipSessionTransactionUacInvite(%p)::Ack- ISipUserAgentSvc %p failed to create ACK.", this,
                 userAgent.Get());
        return resFE_FAIL;
    }
    const CSipPacketPtr response = m_reqCtx->GetLastReceivedPacket();
    if (const CSipHeader* const pCSeq = response->GetHeaderList().Get(eHDR_CSEQ); JX_ASSERT(pCSeq != nullptr))
    {
        // An ACK carries the CSeq number of its INVITE, even if other requests have moved the
        // count of the dialog on since.
        ack->GetHeaderList().Get(eHDR_CSEQ)->GetValue() = pCSeq->GetValue();
    }

    const CEComPtr<ISipRequestContext> ackReqCtx = CSipSessionTransaction::MakeRequestContext(nullptr);
    JoinSipServices(*ackReqCtx, &m_rSession.GetSelf(), *ack, ESipDirection::eSENT);
    JxResult res = ackReqCtx->UpdatePacket(*ack);
    // Any other success code means that the packet is not to be sent from here yet. It is no
    // failure either, so the steps below still count the ACK as given.
    if (res == resS_OK)
    {
        res = OnPacketUpdated(*ackReqCtx, *ack);
    }
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUacInvite>,
                 "CSipSessionTransactionUacInvite(%p)::Ack- Unable to send ACK (%x).", this, res);
        ackReqCtx->SetOwner(nullptr); // The application may try again.
        return res;
    }
    std::exchange(m_reqCtx, ackReqCtx)->SetOwner(nullptr);
    m_eState = EState::eACKNOWLEDGED;
    // The application took longer than the window, so OnWindowClosed has already passed without
    // effect and nothing else would end the object.
    if (!m_windowTimer.IsRunning())
    {
        Terminate();
    }
    return resS_OK;
}

// The end

void CSipSessionTransactionUacInvite::OnWindowClosed()
{
    if (m_eState == EState::eACKNOWLEDGED) // Else the ACK ends it.
    {
        Terminate();
    }
}

// Both a failure response and Terminate can come here for the same dialog; the flag lets only the
// first of them release it.
void CSipSessionTransactionUacInvite::EndDialog()
{
    if (!std::exchange(m_bDialogReleased, true))
    {
        m_rSession.EndDialog(*this, m_bEndIsFinal);
    }
}

// May be called repeatedly. The state is set before the calls to other objects, so that a call
// back into this method returns at once, and pSelf keeps the object alive when the session forgets
// it.
void CSipSessionTransactionUacInvite::Terminate()
{
    if (m_eState == EState::eTERMINATED)
    {
        return;
    }
    const CReqCtxCoreSvcPtr pSelf(this);
    m_eState = EState::eTERMINATED;
    m_windowTimer.Stop();
    if (const CEComPtr<ISipRequestContext> reqCtx = std::move(m_reqCtx); reqCtx)
    {
        reqCtx->SetOwner(nullptr);
    }
    if (m_bEndsDialog)
    {
        EndDialog();
    }
    m_rSession.Forget(*this);
}

} // namespace JxTech
