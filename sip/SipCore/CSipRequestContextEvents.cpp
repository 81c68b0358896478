// How the managers steer a request: its events, its answers and its cancellation.

#include "SipCore/CSipRequestContext.h"

#include "Basic/JxAssert.h"
#include "SipCore/CSipForkedDialogGrouper.h"
#include "SipCore/SipCoreResults.h"
#include "SipTransaction/SipFollowUps.h"

namespace JxTech
{

// Runs the events that WhenIdle put aside, oldest first, for as long as the event list is idle. If
// one of them starts on a new packet and leaves the list busy, the loop stops and the rest wait
// for a later call, such as the one from ClearClientEvents.
void CSipRequestContext::ServeBufferedEvents()
{
    // An event may itself lead back here, for example through ClearClientEvents. The inner call
    // returns at once and the outer loop goes on with what is left, so the order is kept and the
    // stack does not grow.
    if (m_bServingBufferedEvents)
    {
        return; // However many there are, they are not served within one another.
    }
    m_bServingBufferedEvents = true;
    while (!m_lstBufferedEvents.empty() && !m_eventList.IsProcessingEvents())
    {
        // Taken off the list before it runs, so that an event that adds others or leads back here
        // never meets itself at the front again.
        const std::function<void()> event = std::move(m_lstBufferedEvents.front());
        m_lstBufferedEvents.pop_front();
        event();
    }
    m_bServingBufferedEvents = false;
}

// Makes the packet the present one and lets the core parts, in the order of their vector, and then
// the owner put their events on the list. Nothing is called yet; ProcessResponse and
// HandleReceivedRequest do that.
void CSipRequestContext::OfferPacket(const CSipPacket& rPacket)
{
    m_lastPacketReceived = CSipPacketPtr::Share(&rPacket);
    m_eventList.Initialize(*this, rPacket);
    for (const CReqCtxCoreSvcPtr& rpPart : m_vecCoreSvcs)
    {
        rpPart->OnPacketReceived(*this, rPacket, m_eventList);
    }
    // The local copy stays the same even if the owner changes m_pOwner from within the call.
    if (const CReqCtxCoreSvcPtr pOwner = m_pOwner; pOwner)
    {
        pOwner->OnPacketReceived(*this, rPacket, m_eventList);
    }
}

// Calls the first event only. The managers bring on each further one through CallNextClientEvent,
// or end them all with ClearClientEvents.
void CSipRequestContext::ProcessResponse(const CSipPacket& rResponse)
{
    // Success from the grouper means that it took the response, so neither the parts nor the owner
    // here see it, and m_lastPacketReceived stays as it was.
    if (const std::shared_ptr<CSipForkedDialogGrouper> pGrouper = m_pGrouper;
        pGrouper != nullptr && JxSucceeded(pGrouper->OnPacketReceived(rResponse)))
    {
        return; // It belongs to another dialog of the request.
    }
    OfferPacket(rResponse);
    // Without a first event nobody would ever move the list on, and a list left busy would hold
    // back all buffered events.
    if (JxFailed(m_eventList.CallNextEvent()))
    {
        m_eventList.Finalize();
    }
}

void CSipRequestContext::HandleReceivedRequest(const CSipPacket& rRequest)
{
    // The closure shares the packet because it may run long after the caller's reference is gone,
    // when the list is busy with another packet.
    WhenIdle([this, request = CSipPacketPtr::Share(&rRequest)] {
        OfferPacket(*request);
        bool bCalled = false;
        // A request differs from a response here: its events are called one after another without
        // waiting for the managers, until a call fails or the list is no longer processing.
        while (m_eventList.IsProcessingEvents() && JxSucceeded(m_eventList.CallNextEvent()))
        {
            bCalled = true;
            if (!request->IsRequest())
            {
                return; // The manager of this event calls the next one.
            }
        }
        // The events of a request last until it is answered, if it ever is.
        if (!JX_ASSERT(bCalled) || request->IsRequest(eSIP_METHOD_ACK))
        {
            m_eventList.Finalize();
        }
    });
}

void CSipRequestContext::FinalizeEvents()
{
    m_eventList.Finalize();
    if (!m_lstBufferedEvents.empty())
    {
        // Posted, so that the buffered events do not run inside the caller, who may be in the
        // middle of an event. The captured reference keeps the context alive until then; if the
        // buffer is empty by that time, nothing happens.
        PostToCore([this, self = CEComPtr<ISipRequestContext>::Share(this)] { ServeBufferedEvents(); });
    }
}

void CSipRequestContext::EvContextCleared(ISipContext&)
{
    // The managers that were to let the next event come, or to answer the request, are gone.
    FinalizeEvents();
    // A client context keeps its owner, and so does a server one that has no transaction or has
    // given its final response. For the others SendResponse fails once there is no owner.
    if (m_eRole == ERole::eSERVER && m_pTransaction != nullptr && !m_bFinalResponseGiven)
    {
        SetOwner(nullptr);
    }
}

// For the manager that is done with the present response event. Any failure becomes resFE_FAIL,
// and unlike in ProcessResponse the list is not finalized then: the caller still has to clear the
// events.
JxResult CSipRequestContext::CallNextClientEvent()
{
    if (!m_eventList.IsProcessingEvents())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::CallNextClientEvent-Called when not processing events.", this);
        return resFE_FAIL;
    }
    if (JxFailed(m_eventList.CallNextEvent()))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::CallNextClientEvent-Failed on the event list", this);
        return resFE_FAIL;
    }
    return resS_OK;
}

JxResult CSipRequestContext::ClearClientEvents()
{
    // Events of a received request are left alone, since they last until it is answered. The
    // result is a success all the same.
    if (!m_lastPacketReceived || !m_lastPacketReceived->IsResponse())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::ClearClientEvents-Called when no response was received", this);
        return resS_OK;
    }
    // The list must be finalized first: ServeBufferedEvents does nothing while it is still
    // processing.
    m_eventList.Finalize();
    ServeBufferedEvents();
    return resS_OK;
}

// Sends the request again as a new one through the client service that first issued it, with the
// headers and body that the managers may have exchanged meanwhile. It needs a final response and
// works once per context, as the data is used up even if the send fails.
JxResult CSipRequestContext::ReIssueRequest(void* pOpaque, CEComPtr<ISipClientTransaction>& rTransaction)
{
    if (!m_reIssueData || !m_lastPacketReceived || !m_lastPacketReceived->IsFinalResponse())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::ReIssueRequest-Called while in bad state", this);
        return resFE_FAIL;
    }
    SReIssueData stData = std::move(*m_reIssueData);
    // Moving from an optional leaves it engaged, so it is reset explicitly. This comes before the
    // events are cleared, because buffered events run there and must not find the data again.
    m_reIssueData.reset();
    ClearClientEvents();

    // Holds the grouper during the call, to which addresses obtained from it are passed. Without a
    // grouper both are null; a grouper that groups responses gives only its manager, any other
    // gives its creating method too.
    const std::shared_ptr<CSipForkedDialogGrouper> pGrouper = m_pGrouper;
    const JxResult res = stData.m_clientSvc->SendRequest(
        pOpaque, stData.m_tokMethod, std::move(stData.m_pExtraHeaders), std::move(stData.m_pBody),
        stData.m_pOpaqueService, rTransaction, nullptr, pGrouper == nullptr ? nullptr : &pGrouper->GetMgr(),
        pGrouper == nullptr || pGrouper->IsGroupingResponses() ? nullptr : &pGrouper->GetCreatingMethod());
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::ReIssueRequest- SendRequest failed on the m_pClientSvc (%p)", this,
                 stData.m_clientSvc.Get());
    }
    return res;
}

// Removing is an exchange with null. A caller that passes no ppData has the data destroyed here;
// on failure *ppData becomes null.
template <typename TData>
JxResult CSipRequestContext::RemoveReIssueData(const char* pszOperation, std::unique_ptr<TData> SReIssueData::*pMember,
                                               std::unique_ptr<TData>* ppData)
{
    std::unique_ptr<TData> pRemoved;
    const JxResult res = ExchangeReIssueData(pszOperation, pMember, pRemoved);
    if (ppData != nullptr)
    {
        *ppData = std::move(pRemoved);
    }
    return res;
}

template <typename TData>
JxResult CSipRequestContext::ExchangeReIssueData(const char* pszOperation,
                                                 std::unique_ptr<TData> SReIssueData::*pMember,
                                                 std::unique_ptr<TData>& rpData)
{
    if (!m_reIssueData)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::%s- Invalid state: re-issue data not applicable.", this, pszOperation);
        return resFE_INVALID_STATE;
    }
    // After the swap rpData holds the former value. In the Override methods that is their own
    // parameter, so the replaced headers or body are destroyed when they return, and overriding
    // with null amounts to removing.
    std::swap((*m_reIssueData).*pMember, rpData);
    return resS_OK;
}

JxResult CSipRequestContext::RemoveReIssueMessageBody(std::unique_ptr<CSipMessageBody>* ppBody)
{
    return RemoveReIssueData("RemoveReIssueMessageBody", &SReIssueData::m_pBody, ppBody);
}

JxResult CSipRequestContext::RemoveReIssueExtraHeaders(std::unique_ptr<CHeaderList>* ppExtraHeaders)
{
    return RemoveReIssueData("RemoveReIssueExtraHeaders", &SReIssueData::m_pExtraHeaders, ppExtraHeaders);
}

JxResult CSipRequestContext::OverrideReIssueMessageBody(std::unique_ptr<CSipMessageBody> pBody)
{
    return ExchangeReIssueData("OverrideReIssueMessageBody", &SReIssueData::m_pBody, pBody);
}

JxResult CSipRequestContext::OverrideReIssueExtraHeaders(std::unique_ptr<CHeaderList> pExtraHeaders)
{
    return ExchangeReIssueData("OverrideReIssueExtraHeaders", &SReIssueData::m_pExtraHeaders, pExtraHeaders);
}

// Received requests

JxResult CSipRequestContext::CreateServerTransaction(ISipTransactionMgr::ETransactionRole eRole,
                                                     const CSipPacket& rRequest)
{
    if (m_eRole == ERole::eCLIENT)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::CreateServerTransaction-Attempting to create a server transaction on a "
                 "client request context with packet %p",
                 this, &rRequest);
    }
    CSipTransaction* pTransaction = nullptr;
    // The context allows one transaction at a time and no change from client to server. It
    // registers itself as the user, so the transaction's events arrive here.
    const JxResult res =
        m_eRole == ERole::eCLIENT || !JX_ASSERT(m_pTransaction == nullptr && ms_pTransactionMgr != nullptr)
            ? resFE_FAIL
            : ms_pTransactionMgr->CreateTransaction(eRole, rRequest, this, m_statistics.Get(), &pTransaction,
                                                    GetTimers());
    if (JxSucceeded(res))
    {
        // The role is set on success only, so a failed attempt does not turn a fresh context into
        // a server.
        m_eRole = ERole::eSERVER;
        SetTransaction(pTransaction);
        return resS_OK;
    }
    // Passed on as it is and without a trace, so that the caller can tell a duplicate from the
    // other failures, which all become resFE_FAIL.
    if (res == resFE_DUPLICATE)
    {
        return res;
    }
    JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
             "CSipRequestContext(%p)::CreateServerTransaction-Failed to create the server transaction for packet %p",
             this, &rRequest);
    return resFE_FAIL;
}

// Checks that an answer is still possible and leaves building and sending it to the owner.
// Provisional responses may be given repeatedly, but nothing after the final one.
JxResult CSipRequestContext::SendResponse(uint16_t uStatusCode, const char* pszReason,
                                          std::unique_ptr<CHeaderList> pExtraHeaders,
                                          std::unique_ptr<CSipMessageBody> pBody)
{
    const CReqCtxCoreSvcPtr pOwner = m_pOwner;
    if (!pOwner || m_bFinalResponseGiven || !JX_ASSERT(m_lastPacketReceived.Get() != nullptr))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::SendResponse-Cannot send response : owner is done with the context or final "
                 "response is already "
                 "sent(m_pOwner=%p, m_bsState=%x).",
                 this, pOwner.Get(), m_bFinalResponseGiven);
        return resFE_FAIL;
    }
    // The temporary pointer holds the request during the call, even if m_lastPacketReceived is
    // replaced meanwhile.
    return pOwner->SendResponse(*this, *CSipPacketPtr(m_lastPacketReceived), uStatusCode, pszReason,
                                std::move(pExtraHeaders), std::move(pBody));
}

void CSipRequestContext::EvRequestCancelled(const CSipPacket& rCancel, CSipTransaction*)
{
    if (m_statistics)
    {
        m_statistics->EvPacketReceived(rCancel, false);
    }
    rCancel.SetExpected();
    // The CANCEL is a request of its own and gets its own server transaction and its own 200. That
    // does not answer the cancelled request, which still needs a final response.
    CSipTransaction* pTransaction = nullptr;
    if (JxFailed(ms_pTransactionMgr->CreateTransaction(ISipTransactionMgr::eSERVER_WITHOUT_MERGED_REQUEST_DETECTION,
                                                       rCancel, nullptr, m_statistics.Get(), &pTransaction,
                                                       GetTimers())))
    {
        return;
    }
    const CNewSipPacketPtr response = CNewSipPacketPtr::Make(rCancel, 200, "OK", CSipPacket::eDONT_COPY_RECORD_ROUTE);
    response->GetHeaderList().Sort();
    ms_pTransactionMgr->SendResponse(*response, pTransaction);
    if (m_statistics)
    {
        m_statistics->EvPacketSent(*response, false);
    }
    // Ignoring a CANCEL only keeps it from the owner; the peer has its 200 by now either way.
    if (const CReqCtxCoreSvcPtr pOwner = m_pOwner; pOwner && !m_bIgnoreCancel)
    {
        pOwner->OnRequestCancelled(*this, rCancel);
    }
}

// Cancellation

JxResult CSipRequestContext::CancelRequest(std::unique_ptr<CHeaderList> pExtraHeaders,
                                           std::unique_ptr<CSipMessageBody> pBody)
{
    if (m_eRole != ERole::eCLIENT || !(m_lastPacketSent || IsUpdating()))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::CancelRequest-Called when no request sent", this);
        return resFE_FAIL;
    }
    // Something was received and the transaction is gone, so there is nothing left to cancel.
    if (m_lastPacketReceived && m_pTransaction == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::CancelRequest- Final response already received", this);
        return resFE_FAIL;
    }
    SCancel stCancel{std::move(pExtraHeaders), std::move(pBody)};
    // The peer has answered, if only provisionally, so it knows the request and the CANCEL can go
    // at once. One that was still waiting is dropped in favour of this.
    if (m_lastPacketReceived)
    {
        m_pendingCancel.reset();
        return CancelRequestHelper(std::move(stCancel));
    }

    // A peer that has not answered yet might not know the request: the CANCEL waits for the first sign of life.
    m_pendingCancel = std::move(stCancel);
    // While the request is still being updated there is no transaction to stop. A success from
    // here means that the CANCEL is noted, not that it was sent; a second call before any answer
    // replaces its headers and body.
    if (m_eCancelBehavior == eSTOP_RETRANSMITTING && m_pTransaction != nullptr &&
        m_lastPacketSent->IsRequest(eSIP_METHOD_INVITE))
    {
        ms_pTransactionMgr->StopRetransmission(m_pTransaction);
    }
    return resS_OK;
}

JxResult CSipRequestContext::CancelRequestHelper(SCancel stCancel)
{
    // A running timer means that a CANCEL is already out, so a second one fails here while the
    // request is still ending.
    const CNewSipPacketPtr cancel = m_cancelTimer.IsRunning() || !JX_ASSERT(m_lastPacketSent.Get() != nullptr)
                                        ? nullptr
                                        : MakeFollowUp(*m_lastPacketSent, "CANCEL", std::move(stCancel.m_pExtraHeaders),
                                                       std::move(stCancel.m_pBody));
    if (!cancel)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::CancelRequestHelper-Called in invalid state", this);
        return resFE_FAIL;
    }
    // It ends by itself and tells nobody: its address may be another's by the time that this request ends.
    if (JxFailed(ms_pTransactionMgr->CreateTransaction(ISipTransactionMgr::eCLIENT, *cancel, nullptr,
                                                       m_statistics.Get(), nullptr, GetTimers())))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRequestContext>,
                 "CSipRequestContext(%p)::CancelRequestHelper-Unable to create a transaction to send the CANCEL", this);
        return resFE_FAIL;
    }
    if (m_statistics)
    {
        m_statistics->EvPacketSent(*cancel, false);
    }
    // Started only once the CANCEL has its transaction, so a failed attempt can be repeated. If
    // the request has not ended after 32000 ms, GiveUpRequest ends it.
    JX_ASSERT(JxSucceeded(m_cancelTimer.Start(uCANCEL_TIMEOUT_MS)));
    return resS_OK;
}

// Ends a request that the peer does not end.
void CSipRequestContext::GiveUpRequest()
{
    // Reached from the timer and from Terminate. Unless the transaction can be detached, nothing
    // is reported here.
    if (m_pTransaction != nullptr && JxSucceeded(ms_pTransactionMgr->DetachTransaction(m_pTransaction)))
    {
        SetTransaction(nullptr);
        GuardAgainstLateAnswers();
        // The managers see a 408 made locally, as if the peer had sent it. The transaction is
        // cleared before, so that whatever they call in return finds the request over.
        ReportFailure(*MakeLocalResponse(*m_lastPacketSent, uREQUEST_TIMEOUT));
    }
}

JxResult CSipRequestContext::Terminate()
{
    // Must come before the check for a transaction: a packet that is still being updated may have
    // none yet, and would go out after a plain success. The empty entry makes IsCancelled true.
    if (m_eRole == ERole::eCLIENT && IsUpdating())
    {
        m_pendingCancel.emplace(); // It will not leave.
        return resS_OK;
    }
    if (m_pTransaction == nullptr)
    {
        return resS_OK;
    }
    if (m_eRole == ERole::eSERVER)
    {
        // Fails if the final response was given already or the owner has let go.
        return SendResponse(uREQUEST_TERMINATED, nullptr, nullptr, nullptr);
    }
    // An INVITE is ended by a CANCEL, and its outcome still comes from the peer or the timer. Any
    // other request is given up on the spot with the local 408.
    if (m_lastPacketSent->IsRequest(eSIP_METHOD_INVITE))
    {
        return m_cancelTimer.IsRunning() ? resS_OK : CancelRequest(nullptr, nullptr);
    }
    GiveUpRequest();
    return resS_OK;
}

} // namespace JxTech
