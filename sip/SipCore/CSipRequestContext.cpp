/*
 * Takes one request, or the responses to one, through its core services, then its connection
 * services, and out through a transaction or the transport. The stage and the index of the next
 * part record where a packet stands, so that a part may answer later and ContinueUpdatePacket goes
 * on from there. Failures on the way let the connection services ask for another target; what
 * finally comes of a request reaches the owner as a response, received or made locally. Responses
 * given while another packet is under way wait in a queue that EndSending empties one by one.
 */
#include "SipCore/CSipRequestContext.h"

#include "Basic/JxAssert.h"
#include "Network/ISocket.h"
#include "SipCore/CSipDialogMatcherList.h"
#include "SipCore/CSipForkedDialogGrouper.h"
#include "SipCore/SipCoreResults.h"
#include "SipCore/SipStackObjects.h"
#include "SipTransaction/SipFollowUps.h"

namespace JxTech
{

void CSipRequestContext::Initialize(ISipTransactionMgr* pTransactionMgr, ISipTransportMgr* pTransportMgr)
{
    // Shared by all contexts and needed before the first packet is sent: DoSendPacket refuses to
    // work without both.
    ms_pTransactionMgr = pTransactionMgr;
    ms_pTransportMgr = pTransportMgr;
}

CSipRequestContext::CSipRequestContext(IEComUnknown* pOuterIEComUnknown) : CCoreObject(pOuterIEComUnknown)
{
    ++ms_uReqCtxCount;
}

CSipRequestContext::~CSipRequestContext()
{
    // The context knows this object as an observer by a plain pointer, so it has to be told before
    // the object is gone.
    if (m_context)
    {
        m_context->RemoveObserver(this);
    }
    if (m_reIssueData)
    {
        m_reIssueData->m_clientSvc->ReleaseServiceOpaque(m_reIssueData->m_pOpaqueService);
    }
    // The connection services are held by plain pointers and are given back by this call, unlike
    // the core services, whose smart pointers release them.
    for (ISipReqCtxConnectionSvc* pPart : m_vecpConnectionSvcs)
    {
        pPart->ReleaseRcsConnectionSvc(*this);
    }
    --ms_uReqCtxCount;
}

JxResult CSipRequestContext::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<ISipRequestContext, ISipClientTransaction, ISipClientEventControl, ISipServerEventControl>(
               this, riid, ppInterface)
               ? resS_OK
               : CCoreObject::NonDelegatingQueryIf(riid, ppInterface);
}

// Set-up

JxResult CSipRequestContext::SetParent(IEComUnknown* pParent)
{
    // The old parent is left first, so that this object observes one context at most. A null
    // parent just ends the observing.
    if (m_context)
    {
        m_context->RemoveObserver(this);
    }
    m_context.Reset();
    m_timers.Reset();
    if (pParent != nullptr)
    {
        // A parent may offer timers, a context, both or neither. What it lacks stays null, and the
        // call succeeds all the same.
        m_timers.QueryFrom(pParent);
        if (JxSucceeded(m_context.QueryFrom(pParent)))
        {
            m_context->AddObserver(this);
        }
    }
    return resS_OK;
}

void CSipRequestContext::SetOwner(ISipReqCtxCoreSvc* pOwner)
{
    if (pOwner == m_pOwner.Get())
    {
        return;
    }
    m_pOwner = CReqCtxCoreSvcPtr(pOwner);

    // Without an owner, what was answered and what needs no transaction still goes its way.
    const bool bGoesOn = m_bFinalResponseGiven || m_eSendThrough != ESendThrough::eTRANSACTION;
    // Nothing has to be stopped when there is a new owner or no transaction. A server that has
    // given its final response, or sends without a transaction, may finish alone.
    if (pOwner != nullptr || m_pTransaction == nullptr || (m_eRole == ERole::eSERVER && bGoesOn))
    {
        return;
    }
    FinalizeEvents(); // Nobody will answer the request, or wait for its response.
    if (m_eRole == ERole::eSERVER)
    {
        // Dropped first, so that none of the queued responses is taken up while the transaction is
        // being aborted.
        m_vecResponsesToSend.clear();
        ms_pTransactionMgr->AbortTransaction(m_pTransaction); // Its end is reported.
        return;
    }
    // A detached transaction makes no further report to this object, so the clean-up that a
    // response would have brought is done here. SetTransaction comes last because it gives up the
    // reference by which this object held itself, perhaps the last one.
    ms_pTransactionMgr->DetachTransaction(m_pTransaction);
    GuardAgainstLateAnswers();
    m_cancelTimer.Stop();
    m_bOutcomeExpected = false;
    SetTransaction(nullptr);
}

JxResult CSipRequestContext::EnableForkedDialogGrouper(std::shared_ptr<CSipForkedDialogGrouper> pGrouper)
{
    if (pGrouper == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::EnableForkedDialogGrouper-pForkedDialogGrouper is NULL.", this);
        return resFE_INVALID_ARGUMENT;
    }
    // The grouper has to see the request from its first sending on, and there is just one for each
    // context. It is therefore refused after any packet was sent or received.
    if (m_pGrouper != nullptr || m_lastPacketReceived || m_lastPacketSent)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::EnableForkedDialogGrouper- Invalid state (%p, %p, %p)", this,
                 m_pGrouper.get(), m_lastPacketReceived.Get(), m_lastPacketSent.Get());
        return resFE_INVALID_STATE;
    }
    m_pGrouper = std::move(pGrouper);
    return resS_OK;
}

void CSipRequestContext::SetReIssueData(ISipClientSvc* pClientSvc, const CToken& rtokMethod,
                                        const CHeaderList* pExtraHeaders, const CSipMessageBody* pBody,
                                        void* pOpaqueService)
{
    // Set once; a further call asserts and changes nothing. Headers and body are copied, so the
    // caller keeps its own. The opaque value is given back to the service in the destructor.
    if (JX_ASSERT(!m_reIssueData) && pClientSvc != nullptr)
    {
        m_reIssueData.emplace(
            SReIssueData{CEComPtr<ISipClientSvc>::Share(pClientSvc), rtokMethod,
                         pExtraHeaders == nullptr ? nullptr : std::make_unique<CHeaderList>(*pExtraHeaders),
                         pBody == nullptr ? nullptr : std::make_unique<CSipMessageBody>(*pBody), pOpaqueService});
    }
}

void CSipRequestContext::SetTransactionStatistics(ISipTransactionStatistics* pStatistics)
{
    // Kept for a transaction that is created later, and passed on to the one that already runs.
    m_statistics = CEComPtr<ISipTransactionStatistics>::Share(pStatistics);
    if (m_pTransaction != nullptr)
    {
        ms_pTransactionMgr->SetTransactionStatistics(m_pTransaction, pStatistics);
    }
}

void CSipRequestContext::SetTransaction(CSipTransaction* pTransaction)
{
    m_pTransaction = pTransaction;
    // The transaction reports to a plain pointer to this object. The reference to itself keeps the
    // object alive for as long as a transaction is set.
    m_selfForTransaction = CEComPtr<ISipRequestContext>::Share(pTransaction == nullptr ? nullptr : this);
}

// Updating

JxResult CSipRequestContext::UpdatePacket(CSipPacket& rPacket)
{
    // The caller gets the result directly. Its owner is called back only if a part puts the update
    // off.
    return UpdatePacketHelper(rPacket, false);
}

// The first packet fixes the role: a request makes this a client context and a response a server
// one, and packets of the other kind are refused from then on.
JxResult CSipRequestContext::UpdatePacketHelper(CSipPacket& rPacket, bool bNotifyOwner)
{
    if (!rPacket.IsRequest() && !rPacket.IsResponse())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::UpdatePacketHelper-invalid packet (%p)", this, &rPacket);
        return resFE_INVALID_STATE;
    }
    const ERole eRole = rPacket.IsRequest() ? ERole::eCLIENT : ERole::eSERVER;
    if (m_eRole != ERole::eNONE && m_eRole != eRole)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::UpdatePacketHelper-Attempting to update a %s (%p) with a %s request context",
                 this, rPacket.IsRequest() ? "request" : "response", &rPacket,
                 rPacket.IsRequest() ? "server" : "client");
        return resFE_INVALID_STATE;
    }
    m_eRole = eRole;

    const bool bFinalResponse = rPacket.IsFinalResponse();
    // Another packet is under way. A response waits its turn, and its caller is told so by the
    // same result as for a part that answers later; EndSending takes it up.
    if (m_eStage != EStage::eNONE)
    {
        if (rPacket.IsRequest())
        {
            JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                     "CSipRequestContext(%p)::UpdatePacketHelper-Already asynchronously updating a request", this);
            return resFE_INVALID_STATE;
        }
        // Noted when the response is queued, not when it leaves, so that SetOwner lets it go out
        // even if the owner leaves meanwhile.
        m_bFinalResponseGiven |= bFinalResponse;
        m_vecResponsesToSend.push_back(CNewSipPacketPtr::Share(&rPacket));
        return resSW_SIPCORE_WAIT_ASYNC_RESPONSE;
    }
    // A context sends one request. Further targets for the same request are tried through
    // SendToNewTarget, not through here.
    if (rPacket.IsRequest() && m_lastPacketSent)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::UpdatePacketHelper-Request already sent", this);
        return resFE_INVALID_STATE;
    }

    m_bFinalResponseGiven |= bFinalResponse;
    m_eStage = EStage::eCORE_SVCS;
    m_uNextPart = 0;
    const JxResult res = UpdateWithCoreSvcs(rPacket, bNotifyOwner);
    if (JxFailed(res) && !bNotifyOwner)
    {
        // The caller knows, and may give another answer.
        m_eStage = EStage::eNONE;
        // Takes the mark back only if this packet had set it to be final. A failed 180 keeps an
        // earlier mark, since true and not false stays true; a failed 200 clears it.
        m_bFinalResponseGiven &= !bFinalResponse;
    }
    if (rPacket.IsResponse() && m_eventList.IsProcessingEvents())
    {
        FinalizeEvents(); // Who answers a request is done with it.
    }
    return res;
}

// From where it stands. The owner is notified when it did not wait for the end of the update.
JxResult CSipRequestContext::UpdateWithCoreSvcs(CSipPacket& rPacket, bool bNotifyOwner)
{
    JxResult res = resS_OK;
    while (JxSucceeded(res) && m_uNextPart < m_vecCoreSvcs.size())
    {
        // The index moves on before the call. If the second of three parts answers later, the
        // index is already 2, and the continued update runs the third part alone.
        res = m_vecCoreSvcs[m_uNextPart++]->UpdatePacket(*this, rPacket);
        if (res == resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
        {
            return res;
        }
    }
    // The parts are done, so the packet may now be sent. Other success codes of the last part are
    // turned into resS_OK.
    m_eStage = EStage::eUNDER_WAY;
    res = JxFailed(res) ? res : resS_OK;
    if (!bNotifyOwner)
    {
        return res;
    }
    if (JxSucceeded(res))
    {
        // An answer still leaves when its owner has gone meanwhile.
        const CReqCtxCoreSvcPtr pOwner = m_pOwner;
        // The local copy holds the owner during its own call. Without an owner an ACK goes through
        // the transport, as the ACK to a 2xx has no transaction in SIP, and anything else through
        // the transaction.
        res = pOwner                               ? pOwner->OnPacketUpdated(*this, rPacket)
              : rPacket.IsRequest(eSIP_METHOD_ACK) ? SendPacketThroughTransport(rPacket)
                                                   : SendPacketThroughTransaction(rPacket);
    }
    if (JxFailed(res) && m_lastPacketSent.Get() != &rPacket) // Else its sending has dealt with it.
    {
        OnUpdateFailed(rPacket, uSERVICE_UNAVAILABLE);
    }
    return res;
}

// Called by the part that had answered resSW_SIPCORE_WAIT_ASYNC_RESPONSE, with its result. It
// resumes whichever of the two rounds of parts was interrupted.
JxResult CSipRequestContext::ContinueUpdatePacket(JxResult res, CSipPacket& rPacket)
{
    if (!JX_ASSERT(IsUpdating()))
    {
        return resFE_INVALID_STATE;
    }
    if (IsGivenUp(rPacket))
    {
        m_eStage = EStage::eUNDER_WAY;
        return resFE_SIPCORE_REQUEST_CANCELLED;
    }

    // The first call has long returned without a failure, so from here on a failure has to be
    // reported as a response.
    m_bOutcomeExpected = true;
    // A failed connection service does not end the request here, since SendToTargets may find
    // another target. A waiting cancel rules that out and ends the request below.
    if (m_eStage == EStage::eCONNECTION_SVCS && !m_pendingCancel)
    {
        return SendToTargets(rPacket, res);
    }
    if (JxFailed(res) || m_pendingCancel)
    {
        m_eStage = EStage::eUNDER_WAY;
        OnUpdateFailed(rPacket, m_pendingCancel ? uREQUEST_TERMINATED : uSERVICE_UNAVAILABLE);
        return JxFailed(res) ? res : resFE_SIPCORE_REQUEST_CANCELLED;
    }
    return UpdateWithCoreSvcs(rPacket, true);
}

// A request without its owner has nobody who waits for the response. An ACK has none.
bool CSipRequestContext::IsGivenUp(const CSipPacket& rPacket) const
{
    return !m_pOwner && rPacket.IsRequest() && !rPacket.IsRequest(eSIP_METHOD_ACK);
}

// Sending

JxResult CSipRequestContext::SendPacketThroughTransaction(CSipPacket& rPacket)
{
    // The grouper must know the request before it leaves, because answers from several peers may
    // follow at once. If that fails, the packet is not sent.
    if (m_pGrouper != nullptr && !m_pGrouper->IsActiveFor(rPacket) && JxFailed(m_pGrouper->Activate(rPacket)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::SendPacketThroughTransaction- failed to activate dialog grouper %p with "
                 "packet %p.",
                 this, m_pGrouper.get(), &rPacket);
        // The member is emptied before Abort runs, so that anything called from there finds no
        // grouper any more.
        std::exchange(m_pGrouper, nullptr)->Abort();
        return resFE_FAIL;
    }
    const JxResult res = SendPacketHelper(rPacket, ESendThrough::eTRANSACTION);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::SendPacketThroughTransaction- failed to send packet %p.", this, &rPacket);
        if (m_pGrouper != nullptr)
        {
            std::exchange(m_pGrouper, nullptr)->Abort();
        }
    }
    return res;
}

JxResult CSipRequestContext::SendPacketThroughTransport(CSipPacket& rPacket)
{
    return SendPacketHelper(rPacket, ESendThrough::eTRANSPORT);
}

JxResult CSipRequestContext::SendPacketThroughTransportAsIs(CSipPacket& rPacket)
{
    return SendPacketHelper(rPacket, ESendThrough::eTRANSPORT_AS_IS);
}

JxResult CSipRequestContext::SendPacketHelper(CSipPacket& rPacket, ESendThrough eSendThrough)
{
    if (IsUpdating())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::SendPacketHelper-Called when already updating a packet with Core or "
                 "Connection services",
                 this);
        return resFE_INVALID_STATE;
    }
    // Kept for further tries, and so that UpdateWithCoreSvcs can see that this packet got as far
    // as sending. The count of retries starts anew with each packet.
    m_lastPacketSent = CNewSipPacketPtr::Share(&rPacket);
    m_eSendThrough = eSendThrough;
    m_uRetries = 0;
    // As it is means past the connection services too, so no part changes the packet or chooses
    // its target.
    return eSendThrough == ESendThrough::eTRANSPORT_AS_IS ? DoSendPacket(rPacket) : SendToNewTarget(rPacket);
}

// What has gone out stays as it was: the transport may still hold it, on its own thread.
CNewSipPacketPtr CSipRequestContext::CopyLastPacketSent()
{
    m_lastPacketSent = CNewSipPacketPtr::Make(*m_lastPacketSent);
    // The grouper was activated with the packet that this copy replaces, and has to be moved over
    // to it.
    if (m_pGrouper != nullptr)
    {
        m_pGrouper->FollowRequest(*m_lastPacketSent);
    }
    return m_lastPacketSent;
}

JxResult CSipRequestContext::SendToNewTarget(CSipPacket& rPacket)
{
    m_eStage = EStage::eCONNECTION_SVCS;
    // Each target starts again at the first connection service, since what an earlier round put
    // into the packet was meant for the earlier target.
    m_uNextPart = 0;
    return SendToTargets(rPacket, resS_OK);
}

// Goes on with the update, and sends the packet; after a failure it tries the next target, as long as there is one. The
// given result is that of the last part.
JxResult CSipRequestContext::SendToTargets(CSipPacket& rPacket, JxResult res)
{
    // The caller gets the first failure, not the last. If the first target fails with X, a retry
    // is granted, and the second fails with Y and is the last, X is returned.
    JxResult resFirstFailure = resS_OK;
    while (true)
    {
        // A failure that came in from ContinueUpdatePacket skips the sending and goes straight to
        // the question of another target.
        if (JxSucceeded(res))
        {
            res = SendToTarget(rPacket);
        }
        // This covers a part that answers later as well. The stage then still names the connection
        // services, and the loop is entered anew from ContinueUpdatePacket.
        if (JxSucceeded(res))
        {
            return res;
        }
        resFirstFailure = JxFailed(resFirstFailure) ? resFirstFailure : res;
        m_eStage = EStage::eUNDER_WAY;
        if (IsGivenUp(rPacket) || !AskForRetry(resFE_SIPCORE_PACKET_UPDATE_FAILED))
        {
            OnUpdateFailed(rPacket, m_uFailureCode);
            return resFirstFailure;
        }
        m_eStage = EStage::eCONNECTION_SVCS;
        m_uNextPart = 0;
        res = resS_OK;
    }
}

JxResult CSipRequestContext::SendToTarget(CSipPacket& rPacket)
{
    while (m_uNextPart < m_vecpConnectionSvcs.size())
    {
        const JxResult res = m_vecpConnectionSvcs[m_uNextPart++]->UpdatePacket(*this, rPacket);
        if (res == resSW_SIPCORE_WAIT_ASYNC_RESPONSE || JxFailed(res))
        {
            return res;
        }
    }
    m_eStage = EStage::eUNDER_WAY;
    // The owner's last look at the packet, after the parts have settled the target. It may let go
    // of this context during the call, which is why IsGivenUp is asked afterwards.
    if (const CReqCtxCoreSvcPtr pOwner = m_pOwner; pOwner)
    {
        pOwner->OnPacketReadyToSend(*this, rPacket);
    }
    return IsGivenUp(rPacket) ? resFE_SIPCORE_REQUEST_CANCELLED : DoSendPacket(rPacket);
}

JxResult CSipRequestContext::DoSendPacket(CSipPacket& rPacket)
{
    if (!JX_ASSERT(ms_pTransactionMgr != nullptr && ms_pTransportMgr != nullptr))
    {
        return resFE_INVALID_STATE;
    }
    // Success here says only that the transport has the packet. What became of it arrives in
    // EvCommandResult.
    if (m_eSendThrough != ESendThrough::eTRANSACTION)
    {
        rPacket.GetHeaderList().Sort();
        m_bOutcomeExpected = true;
        // Taken before SendA, because the answer may come on another thread before that call
        // returns. EvCommandResult takes this reference over.
        AddIfRef(); // Until the transport has answered.
        ms_pTransportMgr->SendA(rPacket, this, nullptr);
        return resS_OK;
    }

    if (rPacket.IsResponse())
    {
        // A response needs the server transaction of its request. Once that has ended there is no
        // way out for it here.
        if (m_pTransaction == nullptr)
        {
            JxTrace2(
                nullptr, g_stSipNode<CSipRequestContext>,
                "CSipRequestContext(%p)::DoSendPacket-Attempting to send a response through an invalid transaction",
                this);
            return resFE_INVALID_ARGUMENT;
        }
        rPacket.GetHeaderList().RemoveHeaderType("X-K4W-Origin");
        rPacket.GetHeaderList().Sort();
        if (JxFailed(ms_pTransactionMgr->SendResponse(rPacket, m_pTransaction)))
        {
            JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                     "CSipRequestContext(%p)::DoSendPacket-Unable to send response %p through transaction %p", this,
                     &rPacket, m_pTransaction);
            return resFE_FAIL;
        }
        // Set only after the transaction has accepted the packet. A failure before that is told by
        // the result and must not be reported a second time as a response.
        m_bOutcomeExpected = true;
        return resS_OK;
    }

    rPacket.GetHeaderList().Sort();
    CSipTransaction* pTransaction = nullptr;
    // Creating the client transaction also starts the sending of the request, so no further call
    // follows. The transaction reports back to this object.
    if (JxFailed(ms_pTransactionMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, rPacket, this, m_statistics.Get(),
                                                       &pTransaction, GetTimers())))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::DoSendPacket-Unable to create the transaction to send the request %p", this,
                 &rPacket);
        return resFE_FAIL;
    }
    SetTransaction(pTransaction);
    m_bOutcomeExpected = true;
    return resS_OK;
}

// The parts hear of a failure, the last one first. Answers whether the packet shall go out again.
bool CSipRequestContext::AskForRetry(JxResult resReason)
{
    ISipReqCtxConnectionSvc::ERetryState eRetryState = ISipReqCtxConnectionSvc::eNOT_RETRYING;
    unsigned uRetries = 0;
    // Every part is asked, even after one wants a retry, because each has to learn of the failure.
    for (size_t u = m_vecpConnectionSvcs.size(); u > 0; --u)
    {
        if (m_vecpConnectionSvcs[u - 1]->OnSendFailure(*this, *m_lastPacketSent, resReason, eRetryState) ==
            resSW_SIPCORE_MUST_RETRY)
        {
            ++uRetries;
        }
    }
    if (uRetries > 1 && m_lastPacketSent->IsRequest())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::RequestFailedHelper - More than one service returned a must retry.", this);
    }
    // Several wishes make one retry, and the count rises only if there is a wish. With a limit of
    // 3, the first two wishes would be granted and the third refused.
    return uRetries > 0 && ++m_uRetries < uMAX_RETRIES;
}

void CSipRequestContext::TellSendSuccess()
{
    for (ISipReqCtxConnectionSvc* pPart : m_vecpConnectionSvcs)
    {
        pPart->OnSendSuccess(*this, *m_lastPacketSent);
    }
}

void CSipRequestContext::LeavePacket()
{
    if (!IsUpdating()) // Else a part still goes on with it.
    {
        m_eStage = EStage::eNONE;
    }
    m_bOutcomeExpected = false;
}

void CSipRequestContext::EndSending()
{
    LeavePacket();
    if (!m_vecResponsesToSend.empty())
    {
        // Taken out of the queue before it is processed: if its update fails at once,
        // GiveUpResponse comes back here and must find the next one. The owner is notified, as the
        // original caller was only told to wait.
        const CNewSipPacketPtr response = std::move(m_vecResponsesToSend.front());
        m_vecResponsesToSend.erase(m_vecResponsesToSend.begin());
        UpdatePacketHelper(*response, true);
    }
}

// What became of it

// The packet never left.
void CSipRequestContext::OnUpdateFailed(CSipPacket& rPacket, uint16_t uStatusCode)
{
    // A response is given up, and a request outside a transaction just ends. One within a
    // transaction gets a local response, but only if its sender has not had the failure as a
    // result.
    if (rPacket.IsResponse())
    {
        GiveUpResponse(rPacket, resFE_FAIL);
    }
    else if (m_eSendThrough != ESendThrough::eTRANSACTION)
    {
        EndSending();
    }
    else if (m_bOutcomeExpected)
    {
        ReportFailure(*MakeLocalResponse(rPacket, uStatusCode));
    }
}

// Who sent the request hears of it once; when it was told so by a result, it hears nothing here.
void CSipRequestContext::ReportFailure(const CSipPacket& rResponse)
{
    WhenIdle([this, response = CSipPacketPtr::Share(&rResponse)] {
        m_pendingCancel.reset();
        m_cancelTimer.Stop();
        // The exchange lets just the first report through. It clears the mark even when the owner
        // has gone.
        if (std::exchange(m_bOutcomeExpected, false) && m_pOwner)
        {
            ProcessResponse(*response);
        }
    });
}

void CSipRequestContext::EvProvisionalResponse(const CSipPacket& rResponse, CSipTransaction*)
{
    WhenIdle([this, response = CSipPacketPtr::Share(&rResponse)] {
        OnResponse(*response);
        // SIP allows a CANCEL only after a provisional response, so one asked for earlier has
        // waited for this moment. It is taken out of the member before it is sent.
        if (std::optional<SCancel> cancel = std::exchange(m_pendingCancel, std::nullopt))
        {
            CancelRequestHelper(std::move(*cancel));
        }
    });
}

void CSipRequestContext::EvSuccessResponse(const CSipPacket& rResponse, CSipTransaction*)
{
    WhenIdle([this, response = CSipPacketPtr::Share(&rResponse)] {
        // All traces of the running request are cleared before the owner sees the response, so
        // that the owner finds this context finished with it and may go on from there.
        m_bOutcomeExpected = false;
        m_pendingCancel.reset();
        m_cancelTimer.Stop();
        SetTransaction(nullptr);
        if (m_pGrouper != nullptr) // Others may answer too, even when the call is over.
        {
            GuardAgainstLateAnswers(&*response);
        }
        OnResponse(*response);
    });
}

void CSipRequestContext::EvFailureResponse(const CSipPacket& rResponse, CSipTransaction*, JxResult res)
{
    WhenIdle([this, response = CSipPacketPtr::Share(&rResponse), res] { OnRequestFailed(*response, res); });
}

void CSipRequestContext::OnResponse(const CSipPacket& rResponse)
{
    if (!m_pOwner)
    {
        return;
    }
    // The first response proves that the target was reached. The connection services hear of it
    // before the response is processed, and are not told again for later ones.
    if (!m_lastPacketReceived)
    {
        TellSendSuccess();
    }
    ProcessResponse(rResponse);
}

// Of a user agent. A proxy passes late answers on.
void CSipRequestContext::GuardAgainstLateAnswers(const CSipPacket* p2xx) const
{
    // Re-issue data marks the user agent here. Of its requests only an INVITE is guarded, as
    // answers to it may come from several peers.
    if (!m_reIssueData || !m_lastPacketSent->IsRequest(eSIP_METHOD_INVITE) || g_pSipDefaultDialogMatcherList == nullptr)
    {
        return;
    }
    CSipLateAnswers::CSigner sign;
    for (const CReqCtxCoreSvcPtr& rpPart : m_vecCoreSvcs)
    {
        if (!sign)
        {
            // The first core service that offers a signer supplies it, and the rest are not asked.
            sign = rpPart->GetSigner();
        }
    }
    g_pSipDefaultDialogMatcherList->GetLateAnswers().Expect(*m_lastPacketSent, p2xx, std::move(sign));
}

void CSipRequestContext::OnRequestFailed(const CSipPacket& rResponse, JxResult res)
{
    SetTransaction(nullptr);
    if (res == resFE_TIMEOUT || res == resFE_TAVIKFW_NET_SOCK_CONNECTIONLOST) // The peer may have it all the same.
    {
        GuardAgainstLateAnswers();
    }
    // Once any response has come, the target is settled, and the failure goes straight to the
    // owner.
    if (!m_lastPacketReceived && m_pOwner)
    {
        // A peer that answers is there, but for one that says to go elsewhere.
        const bool bUnavailable = rResponse.GetStatusLine()->GetCode() == uSERVICE_UNAVAILABLE &&
                                  ms_eServiceUnavailableHandlingMode == ISipCoreConfig::eTRY_NEXT_TARGET;
        // A success code in res means that the response came from the peer. A 404 thus counts as a
        // target that was reached, while a 503 leads to the next target if the mode says so.
        if (JxSucceeded(res) && !bUnavailable)
        {
            TellSendSuccess();
        }
        else
        {
            const bool bCancelled = IsCancelled();
            // The parts are asked even after a cancel, so that they learn of the failure, but
            // their wish for a retry is then ignored.
            const bool bRetry = AskForRetry(bCancelled ? resFE_SIPCORE_REQUEST_CANCELLED : res);
            if (bRetry && !bCancelled && res != resFE_SIPTRANSACTION_TERMINATED)
            {
                // A peer that keeps silent within a dialog is gone, though it may have further addresses.
                const bool bInDialog = m_lastPacketSent->GetTag(eHDR_TO).has_value();
                // This is what the owner gets if the further targets fail too. With a tag in To a
                // timeout reported as 408 stays 408, and without one it becomes 503.
                m_uFailureCode = bInDialog ? rResponse.GetStatusLine()->GetCode() : uSERVICE_UNAVAILABLE;
                SendToNewTarget(*CopyLastPacketSent()); // It reports its own failure.
                return;
            }
        }
    }
    ReportFailure(rResponse);
}

void CSipRequestContext::EvResponseSent(CSipTransaction*)
{
    TellSendSuccess();
    EndSending();
}

void CSipRequestContext::EvSendFailed(CSipTransaction*, JxResult res)
{
    const CNewSipPacketPtr response = m_lastPacketSent;
    // Failed requests arrive in EvFailureResponse instead, together with a response.
    if (!response || !response->IsResponse())
    {
        return;
    }
    // The connection the request came by may be gone. The copy therefore drops its local address
    // and may open a new connection, and both must be set before the connection services see it.
    if (AskForRetry(res))
    {
        const CNewSipPacketPtr copy = CopyLastPacketSent();
        copy->SetLocalAddr(CSocketAddr());
        copy->AllowNewConnections(true);
        SendToNewTarget(*copy);
        return;
    }
    GiveUpResponse(*response, res);
}

void CSipRequestContext::GiveUpResponse(const CSipPacket& rResponse, JxResult res)
{
    // Without its final response the transaction has nothing left to wait for and is aborted. A
    // lost provisional response is merely dropped, and the next one in the queue follows.
    if (rResponse.IsFinalResponse())
    {
        const CSipHeader* pCSeq = rResponse.GetHeaderList().Get(eHDR_CSEQ);
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::ResponseFailedHelper-Giving up on sending %u response to %s.(Res = %x, Trans "
                 "= %p, Packet = %p)",
                 this, rResponse.GetStatusLine()->GetCode(), pCSeq == nullptr ? "" : pCSeq->GetSecondValue().CStr(),
                 res, m_pTransaction, &rResponse);
        if (m_pTransaction != nullptr)
        {
            ms_pTransactionMgr->AbortTransaction(m_pTransaction);
        }
    }
    EndSending();
}

void CSipRequestContext::EvTransactionTerminated(CSipTransaction*)
{
    // The queued responses have no transaction to leave through any more. LeavePacket is used
    // rather than EndSending, which would take up the next one.
    m_vecResponsesToSend.clear();
    LeavePacket();
    SetTransaction(nullptr);
}

bool CSipRequestContext::EvLeaveAnswered(CSipTransaction*)
{
    // The transaction may finish alone only if nobody owns this context and no packet is under
    // way. True says that this object has let go of it.
    if (m_pOwner || m_eStage != EStage::eNONE)
    {
        return false;
    }
    SetTransaction(nullptr);
    return true;
}

void CSipRequestContext::EvCommandResult(JxResult res, void*)
{
    // Attach takes over the reference from DoSendPacket without adding one. It travels with the
    // task, so this object lives until the result has been handled on the core thread.
    PostToCore([this, self = CEComPtr<ISipRequestContext>::Attach(this), res] { OnTransportResult(res); });
}

void CSipRequestContext::OnTransportResult(JxResult res)
{
    // A success code that does not mean sent is treated as a failure, and the parts then get
    // resFE_FAIL as the reason. A packet sent as it is gets no second try.
    if (JxIsSent(res))
    {
        TellSendSuccess();
    }
    else if (m_eSendThrough != ESendThrough::eTRANSPORT_AS_IS && AskForRetry(JxFailed(res) ? res : resFE_FAIL))
    {
        SendToNewTarget(*CopyLastPacketSent());
        return;
    }
    // Reached after success and after the last failure alike. No response is made up for the
    // owner, since a packet outside a transaction has nobody waiting for one.
    EndSending();
}

} // namespace JxTech
