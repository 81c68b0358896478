/*
 * Carries one received INVITE, first or repeated within the dialog, from its arrival to its final
 * answer and, after a 2xx, to the ACK. HandlePacket takes both the INVITE and the ACK into the
 * same request context, and CallEvent passes them on to the manager. Answers go through
 * SendResponse, which builds the packet, and OnPacketUpdated, which sends it and moves the state.
 * A 2xx starts two timers, one that repeats it and one that gives up waiting. A failure response,
 * the ACK or the timeout leads to Terminate, which also carries out an end of the dialog that was
 * put off.
 */
#include "SipUserAgent/Sessions/CSipSessionTransactionUasInvite.h"

#include "Basic/JxAssert.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/ISipTransactionTimerSvc.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipUserAgent/Sessions/CSipSessionSvc.h"
#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

// Only an INVITE may be sent, and only while the 2xx waits for its ACK. A BYE, for example, is
// refused in that state too.
JxResult CSipSessionTransactionUasInvite::AllowSendingRequest(ESipMethod eMethod) const
{
    return eMethod == eSIP_METHOD_INVITE && m_eState == EState::eACCEPTED ? resS_OK
                                                                          : resFE_SIPUSERAGENT_REQUEST_PENDING;
}

// A BYE is always let in, anything else only after the 2xx. An UPDATE that arrives while the phone
// still rings is refused with uSERVER_ERROR and the limit for its Retry-After.
SSipRefusal CSipSessionTransactionUasInvite::AllowReceivingRequest(ESipMethod eMethod) const
{
    constexpr unsigned uMAX_RETRY_AFTER_SEC = 10;
    const bool bAllowed = eMethod == eSIP_METHOD_BYE || m_eState == EState::eACCEPTED;
    return bAllowed ? SSipRefusal()
                    : SSipRefusal{uSERVER_ERROR, resFE_SIPUSERAGENT_REQUEST_PENDING, uMAX_RETRY_AFTER_SEC};
}

bool CSipSessionTransactionUasInvite::CanHandlePacket(const CSipPacket& rPacket) const
{
    // The state is tested first because m_2xx, which is read below, is set only on the way to
    // eACCEPTED.
    if (!rPacket.IsRequest(eSIP_METHOD_ACK) || m_eState != EState::eACCEPTED)
    {
        return false;
    }
    const CSipHeader* const pCSeq = rPacket.GetHeaderList().Get(eHDR_CSEQ);
    const CSipHeader* const pOwnCSeq = m_2xx->GetHeaderList().Get(eHDR_CSEQ);
    uint64_t uCSeq = 0;
    uint64_t uOwnCSeq = 0; // A peer may write one number as 7 and as 007.
    // A missing or unreadable CSeq on either side counts as no match, so two failed readings that
    // both left 0 cannot pass as equal.
    return pCSeq != nullptr && pOwnCSeq != nullptr && JxSucceeded(pCSeq->GetValue().GetUint64(uCSeq)) &&
           JxSucceeded(pOwnCSeq->GetValue().GetUint64(uOwnCSeq)) && uCSeq == uOwnCSeq;
}

// As long as this INVITE is open, the dialog has to wait for it, and Terminate then ends the
// dialog. A final end stays final, even if a later call passes false.
bool CSipSessionTransactionUasInvite::IsHoldingSessionDialog(bool bFinal)
{
    m_bEndsDialog = m_eState != EState::eTERMINATED;
    m_bEndIsFinal |= bFinal;
    return m_bEndsDialog;
}

// Received requests

JxResult CSipSessionTransactionUasInvite::HandlePacket(const CSipPacket& rRequest)
{
    if (rRequest.GetMethod() == eSIP_METHOD_INVITE)
    {
        return HandleInvite(rRequest);
    }
    if (!JX_ASSERT(CanHandlePacket(rRequest)))
    {
        return resFE_FAIL;
    }
    m_reqCtx->HandleReceivedRequest(rRequest);
    return resS_OK;
}

// Takes the target from the Contact of the INVITE before there is any context, so that an INVITE
// with an unusable one never reaches the manager. Either failure ends the object, and the caller
// gets the error code.
JxResult CSipSessionTransactionUasInvite::HandleInvite(const CSipPacket& rInvite)
{
    JxResult res = SetTargetFromContact(&m_rSession.GetSelf(), rInvite);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasInvite>,
                 "CSipSessionTransactionUasInvite(%p)::HandlePacket()- Could not set the current target (%x)", this,
                 res);
        Terminate();
        return res;
    }
    m_reqCtx = MakeRequestContext(nullptr);
    // The temporary pointer holds the context during the call, since an answer given meanwhile may
    // make Terminate clear m_reqCtx.
    res = ReceiveSipRequest(*CEComPtr<ISipRequestContext>(m_reqCtx), &m_rSession.GetSelf(), rInvite);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasInvite>,
                 "CSipSessionTransactionUasInvite(%p)::HandlePacket()- Could not create the transaction (%x); calling "
                 "Terminate.",
                 this, res);
        Terminate();
    }
    return res;
}

void CSipSessionTransactionUasInvite::OnPacketReceived(ISipRequestContext&, const CSipPacket&,
                                                       CSipCoreEventList& rEvents)
{
    rEvents.AddEvent(nullptr, this, false);
}

void CSipSessionTransactionUasInvite::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rRequest)
{
    ISipSessionMgr* const pMgr = m_rSession.GetManager();
    if (rRequest.GetMethod() == eSIP_METHOD_ACK)
    {
        // The transaction ends before the manager hears of the ACK, so a request sent from within
        // EvAcknowledged is no longer held up by it.
        Terminate();
        rReqCtx.FinalizeEvents();
        if (pMgr != nullptr)
        {
            pMgr->EvAcknowledged(m_rSession, rReqCtx.GetOpaque(), rRequest);
        }
        return;
    }

    if (m_eState != EState::eRECEIVED)
    {
        return; // Another service has answered it.
    }
    const auto control = GetSipEventControl<ISipServerEventControl>(rReqCtx);
    if (pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasInvite>,
                 "CSipSessionTransactionUasInvite(%p)::CallEvent- No manager; rejecting INVITE %p.", this, &rRequest);
        control->SendResponse(uSERVER_ERROR, nullptr, nullptr, nullptr);
    }
    else if (m_bReInvite)
    {
        pMgr->EvReInvited(m_rSession, *control, rRequest);
    }
    else
    {
        pMgr->EvInvited(m_rSession, *control, rRequest);
    }
}

// A CANCEL comes too late once the INVITE has its final answer, and is then ignored. Otherwise the
// manager gets the control of the INVITE, with which it can answer it; nothing is answered here.
void CSipSessionTransactionUasInvite::OnRequestCancelled(ISipRequestContext& rReqCtx, const CSipPacket& rCancel)
{
    ISipSessionMgr* const pMgr = m_rSession.GetManager();
    if (m_eState >= EState::eACCEPTED || pMgr == nullptr)
    {
        return;
    }
    const auto control = GetSipEventControl<ISipServerEventControl>(rReqCtx);
    if (m_bReInvite)
    {
        pMgr->EvReInviteCancelled(m_rSession, *control, rCancel);
    }
    else
    {
        pMgr->EvCancelled(m_rSession, *control, rCancel);
    }
}

// Answers

JxResult CSipSessionTransactionUasInvite::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest,
                                                       uint16_t uStatusCode, const char* pszReason,
                                                       std::unique_ptr<CHeaderList> pExtraHeaders,
                                                       std::unique_ptr<CSipMessageBody> pBody)
{
    // True from 101 to 299: a 180 or a 200 gets the Record-Route headers and a Contact, which the
    // peer needs for requests in the dialog, while a 100 or a 486 goes without.
    const bool bForDialog = uStatusCode != 100 && JxGetSipStatusClass(uStatusCode) <= eSIP_STATUS_CLASS_SUCCESS;
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rRequest, uStatusCode, pszReason,
                               bForDialog ? CSipPacket::eCOPY_RECORD_ROUTE : CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    if (bForDialog)
    {
        if (const JxResult res = AddSipContact(&m_rSession.GetSelf(), *response); JxFailed(res))
        {
            JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasInvite>,
                     "CSipSessionTransactionUasInvite(%p)::SendResponse()-Validation of the user agent failed (%x)",
                     this, res);
            return res;
        }
    }
    const JxResult res = rReqCtx.UpdatePacket(*response);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasInvite>,
                 "CSipSessionTransactionUasInvite(%p)::SendResponse()-Could not update the packet (%x)", this, res);
        return res;
    }
    // When the update is still waiting for something, this counts as success and the packet is not
    // sent from here.
    return res == resSW_SIPCORE_WAIT_ASYNC_RESPONSE ? resS_OK : OnPacketUpdated(rReqCtx, *response);
}

// Sends the response and moves the state. A final response moves it even when sending fails,
// whereas a provisional one that fails leaves it as it was. The code of the failed sending is
// returned in any case.
JxResult CSipSessionTransactionUasInvite::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rResponse)
{
    const CReqCtxCoreSvcPtr pSelf(this);
    const JxResult res = rReqCtx.SendPacketThroughTransaction(rResponse);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionTransactionUasInvite>,
                 "CSipSessionTransactionUasInvite(%p)::OnPacketUpdated()-Could not send the response (%x)", this, res);
    }

    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    if (eClass > eSIP_STATUS_CLASS_SUCCESS)
    {
        if (m_eState == EState::eRINGING && !m_bReInvite)
        {
            // Called on itself to set the two flags by which Terminate ends the dialog, here for
            // good.
            IsHoldingSessionDialog(true); // The early dialog ends with its INVITE.
        }
        Terminate();
    }
    else if (rResponse.GetStatusLine()->GetCode() != 100)
    {
        // Only the first such response makes the dialog: with a 180 and then a 200 it is the 180,
        // as the state is eRINGING by the time of the 200. A re-INVITE already has one.
        if (JxSucceeded(res) && m_eState == EState::eRECEIVED && !m_bReInvite)
        {
            m_rSession.EstablishDialog(rResponse, ESipDirection::eSENT);
        }
        if (eClass == eSIP_STATUS_CLASS_SUCCESS)
        {
            // Also when it could not be sent: the application then hears that nobody has acknowledged it.
            m_2xx = CNewSipPacketPtr::Share(&rResponse);
            m_eState = EState::eACCEPTED;
            m_ackTimer.Start(CSipTransaction::GetTimeoutInDialogMs());
            StartRepeating();
        }
        else if (JxSucceeded(res))
        {
            m_eState = EState::eRINGING;
        }
    }
    return JxFailed(res) ? res : resS_OK;
}

// The repetitions begin at T1 and slow down to T2: with 500 and 4000 ms the waits are 500, 1000,
// 2000, 4000 and 4000 again. Timers set for this context go before the global ones.
void CSipSessionTransactionUasInvite::StartRepeating()
{
    CEComPtr<ISipTransactionTimerSvc> timers;
    timers.QueryFrom(&m_rSession.GetSelf());
    const ISipTransactionMgr::STransactionsTimers* const pstTimers = timers ? timers->GetTransactionsTimers() : nullptr;
    m_repeatTimer.StartDoubling(pstTimers == nullptr ? CSipTransaction::ms_uGlobalT1Ms : pstTimers->m_uT1Ms,
                                pstTimers == nullptr ? CSipTransaction::ms_uGlobalT2Ms : pstTimers->m_uT2Ms);
}

// Runs until Terminate stops the timer. A failed attempt is only traced, because the next one may
// succeed and m_ackTimer sets the limit.
void CSipSessionTransactionUasInvite::Repeat2xx()
{
    // The first one may have been lost with its connection, and have gone another way since.
    if (JxFailed(m_reqCtx->SendPacketThroughTransportAsIs(*m_reqCtx->GetLastSentPacket())))
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipSessionTransactionUasInvite>,
            "CSipSessionTransactionUasInvite(%p)::EvTimerServiceMgrAwaken- Failed to send 2xx retransmission on %p.",
            this, m_reqCtx.Get());
    }
}

void CSipSessionTransactionUasInvite::OnAckTimeout()
{
    const CReqCtxCoreSvcPtr pSelf(this);
    // Has to be read before Terminate, which clears m_reqCtx. The 2xx is not cleared, and pSelf
    // keeps it alive for the event below.
    void* const pOpaque = m_reqCtx->GetOpaque();
    Terminate();
    if (ISipSessionMgr* const pMgr = m_rSession.GetManager(); pMgr != nullptr)
    {
        pMgr->EvAckNotReceived(m_rSession, pOpaque, *m_2xx);
    }
}

// Does its work once. The state changes first, so that calls coming back from the session or the
// context find the end already made, and pSelf keeps the object until the last line is done.
void CSipSessionTransactionUasInvite::Terminate()
{
    if (m_eState == EState::eTERMINATED)
    {
        return;
    }
    const CReqCtxCoreSvcPtr pSelf(this);
    m_eState = EState::eTERMINATED;
    m_repeatTimer.Stop();
    m_ackTimer.Stop();
    if (const CEComPtr<ISipRequestContext> reqCtx = std::move(m_reqCtx); reqCtx)
    {
        reqCtx->SetOwner(nullptr);
    }
    if (m_bEndsDialog)
    {
        m_rSession.EndDialog(*this, m_bEndIsFinal);
    }
    m_rSession.Forget(*this);
}

} // namespace JxTech
