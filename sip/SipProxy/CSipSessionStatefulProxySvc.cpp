#include "SipProxy/CSipSessionStatefulProxySvc.h"

#include "SipCore/CSipForkedDialogGrouper.h"
#include "SipTransaction/CSipTransaction.h"

#include <algorithm>

namespace JxTech
{

JxResult CSipSessionStatefulProxySvc::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<ISipSessionStatefulProxySvc>(this, riid, ppInterface)
               ? resS_OK
               : CSipProxySvc::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CSipSessionStatefulProxySvc::SetForkedDialogGrouperMgr(ISipForkedDialogGrouperMgr* pMgr)
{
    if (m_pForkedDialogGrouperMgr != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p):SetForkedDialogGrouperMgr-already set", this);
        return resFE_INVALID_STATE;
    }
    m_pForkedDialogGrouperMgr = pMgr;
    return resS_OK;
}

JxResult CSipSessionStatefulProxySvc::ClearCoreSvc()
{
    const bool bAnswerWaits = m_pstInitialInvite != nullptr && m_pstInitialInvite->m_bFinalResponseGiven &&
                              !m_pstInitialInvite->m_bFinalResponseSent;
    m_pMgr = nullptr;
    m_pstInitialInvite = nullptr;
    m_eDialog = EDialog::eNONE;
    m_lastBye2xx.Reset();
    m_lststForwardablePackets.clear();
    // What is given up here may still ask for what is left.
    for (STransaction& rst : std::exchange(m_lststTransactions, {}))
    {
        ReleaseClient(rst);
        if (rst.m_server)
        {
            rst.m_server->SetOwner(nullptr);
        }
    }
    UnregisterDialogMatcherIfDone();
    return bAnswerWaits ? resSW_SIPCORE_CLEAR_PENDING : resS_OK;
}

// Received requests

JxResult CSipSessionStatefulProxySvc::HandlePacket(const CSipPacket& rPacket)
{
    if (!HasConfig("HandlePacket"))
    {
        return resFE_INVALID_STATE;
    }
    if (rPacket.IsRequest() && rPacket.GetMethod() != eSIP_METHOD_ACK)
    {
        return HandleRequest(rPacket);
    }
    if (ResendForwardablePacket(rPacket))
    {
        return resS_OK;
    }
    if (rPacket.IsResponse())
    {
        return HandleResponse(rPacket);
    }
    CSipProxyHelper::SEvent stEvent;
    stEvent.m_uEvent = CSipProxyHelper::ProcessReceivedRequest(*m_pConfig, rPacket, stEvent.m_updated);
    if (stEvent.m_uEvent != CSipProxyHelper::eTOO_MANY_HOPS)
    {
        CallServerEvent(nullptr, stEvent, rPacket);
    }
    return resS_OK;
}

JxResult CSipSessionStatefulProxySvc::HandleRequest(const CSipPacket& rRequest)
{
    CEComPtr<ISipRequestContext> reqCtx;
    if (const JxResult res = MakeServerTransaction(rRequest, reqCtx); JxFailed(res))
    {
        return res;
    }
    m_lststTransactions.emplace_back(*this, reqCtx);
    reqCtx->HandleReceivedRequest(rRequest);
    return resS_OK;
}

// Events

void CSipSessionStatefulProxySvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                                   CSipCoreEventList& rEvents)
{
    if (rPacket.IsRequest())
    {
        if (rPacket.IsRequest(eSIP_METHOD_INVITE) && m_eDialog == EDialog::eNONE && m_pstInitialInvite == nullptr)
        {
            m_pstInitialInvite = FindByServer(&rReqCtx);
            JoinDialog(rPacket);
        }
        CSipProxyHelper::ProcessServerTransactionPacket(*m_pConfig, rPacket, this, rEvents);
        return;
    }
    TrackDialog(rReqCtx, rPacket, rEvents);
    STransaction* const pst = FindByClient(&rReqCtx);
    const CSipPacketPtr request = pst != nullptr && pst->m_server ? pst->m_server->GetLastReceivedPacket() : nullptr;
    CSipProxyHelper::ProcessClientTransactionPacket(*m_pConfig, rPacket, request.Get(), this, rEvents);
    if (pst != nullptr && rPacket.IsFinalResponse())
    {
        pst->m_clientTimer.Stop();
    }
}

void CSipSessionStatefulProxySvc::CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket)
{
    if (pOpaqueEvent == nullptr)
    {
        CallDialogEvent(rReqCtx, rPacket);
        return;
    }
    CSipProxyHelper::SEvent stEvent = CSipProxyHelper::TakeEvent(pOpaqueEvent);
    if (rPacket.IsResponse())
    {
        CallClientEvent(rReqCtx, stEvent, rPacket);
        return;
    }
    CallServerEvent(GetSipEventControl<ISipServerEventControl>(rReqCtx).Get(), stEvent, rPacket);
}

void CSipSessionStatefulProxySvc::CallClientEvent(ISipRequestContext& rReqCtx, CSipProxyHelper::SEvent& rstEvent,
                                                  const CSipPacket& rResponse)
{
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    STransaction* pst = FindByClient(&rReqCtx);
    const bool bProvisional = rResponse.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_PROVISIONAL;
    if (pst != nullptr && !bProvisional)
    {
        ReleaseClient(*pst);
    }
    if (m_pMgr == nullptr || pst == nullptr || !rstEvent.m_updated ||
        (bProvisional && ResendForwardablePacket(rResponse)))
    {
        control->ClearClientEvents();
        return;
    }
    switch (rstEvent.m_uEvent)
    {
    case CSipProxyHelper::ePROVISIONAL_RESPONSE:
        m_pMgr->EvProvisionalResponse(this, pst, control.Get(), rResponse, *rstEvent.m_updated);
        break;
    case CSipProxyHelper::eSUCCESS_RESPONSE:
        m_pMgr->EvSuccessResponse(this, pst, control.Get(), rResponse, *rstEvent.m_updated);
        break;
    case CSipProxyHelper::eFAILURE_RESPONSE:
        if (pst == m_pstInitialInvite && (pst->m_bFinalResponseGiven || !pst->m_server))
        {
            End(*std::exchange(pst, nullptr));
        }
        m_pMgr->EvFailureResponse(this, pst, control.Get(), rResponse, *rstEvent.m_updated);
        break;
    }
}

void CSipSessionStatefulProxySvc::ClearEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent)
{
    if (pOpaqueEvent == nullptr)
    {
        m_lastBye2xx.Reset();
        return;
    }
    const CSipProxyHelper::SEvent stEvent = CSipProxyHelper::TakeEvent(pOpaqueEvent);
    if (STransaction* const pst = FindByClient(&rReqCtx);
        pst != nullptr && stEvent.m_uEvent != CSipProxyHelper::ePROVISIONAL_RESPONSE)
    {
        ReleaseClient(*pst);
    }
}

void CSipSessionStatefulProxySvc::OnClientTimeout(const STransaction& rst)
{
    CEComPtr<ISipClientTransaction> transaction;
    if (m_pMgr != nullptr && rst.m_client && JxSucceeded(transaction.QueryFrom(rst.m_client.Get())))
    {
        m_pMgr->EvClientTransactionTimeout(this, transaction.Get());
    }
}

void CSipSessionStatefulProxySvc::OnRequestCancelled(ISipRequestContext& rReqCtx, const CSipPacket&)
{
    if (const STransaction* const pst = FindByServer(&rReqCtx); pst != nullptr)
    {
        Cancel(*pst);
    }
}

// Forwarding requests

JxResult CSipSessionStatefulProxySvc::ForwardRequest(CSipPacket& rRequest, void* pOpaque,
                                                     ISipServerEventControl* pControl,
                                                     CEComPtr<ISipClientTransaction>& rTransaction, uint64_t uTimeoutMs)
{
    rTransaction.Reset();
    const bool bAck = rRequest.IsRequest(eSIP_METHOD_ACK);
    STransaction* const pst = bAck ? nullptr : FindByControl(pControl);
    const struct
    {
        bool m_bRefused;
        const char* m_pszWhy;
        JxResult m_res;
    } astREASONS[] = {
        {!rRequest.IsRequest(), "cannot forward a response", resFE_INVALID_ARGUMENT},
        {m_pMgr == nullptr, "cannot forward request when manager is NULL", resFE_INVALID_STATE},
        {!bAck && pst == nullptr, "cannot forward non ACK request when server context not found",
         resFE_INVALID_ARGUMENT},
        {pst != nullptr && pst->m_client, "cannot forward request to more than one destination at the same time",
         resFE_INVALID_STATE},
    };
    for (const auto& rstReason : astREASONS)
    {
        if (rstReason.m_bRefused)
        {
            JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                     "CSipSessionStatefulProxySvc(%p)::ForwardRequest-%s", this, rstReason.m_pszWhy);
            return rstReason.m_res;
        }
    }

    const CEComPtr<ISipRequestContext> reqCtx = MakeRequestContext(rRequest, ESipDirection::eSENT);
    if (!reqCtx)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardRequest-unable to create request context", this);
        return resFE_FAIL;
    }
    reqCtx->SetOpaque(pOpaque);
    JxResult res = reqCtx->UpdatePacket(rRequest);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardRequest-unable to update packet %p with request context %p",
                 this, &rRequest, reqCtx.Get());
    }
    else if (res == resS_OK)
    {
        res = SendRequest(*reqCtx, rRequest, pst != nullptr && pst == m_pstInitialInvite);
    }
    if (JxFailed(res))
    {
        reqCtx->SetOwner(nullptr);
        return resFE_FAIL;
    }
    if (bAck)
    {
        AddForwardablePacket(rRequest, reqCtx);
        return resS_OK;
    }
    pst->m_client = reqCtx;
    if (uTimeoutMs != 0)
    {
        pst->m_clientTimer.Start(uTimeoutMs);
    }
    m_uNbOngoingClientBye += rRequest.IsRequest(eSIP_METHOD_BYE);
    return rTransaction.QueryFrom(reqCtx.Get());
}

JxResult CSipSessionStatefulProxySvc::SendRequest(ISipRequestContext& rReqCtx, CSipPacket& rRequest,
                                                  bool bInitialInvite)
{
    if (bInitialInvite && m_pForkedDialogGrouperMgr != nullptr)
    {
        const auto context = GetFromContext<IPrivateSipContext>();
        if (JxFailed(rReqCtx.EnableForkedDialogGrouper(
                std::make_shared<CSipForkedDialogGrouper>(*m_pForkedDialogGrouperMgr, *context, nullptr))))
        {
            JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                     "CSipSessionStatefulProxySvc(%p)::ForwardRequestHelper-unable to enable forked dialog grouper on "
                     "ISipRequestContext %p for INVITE "
                     "request %p",
                     this, &rReqCtx, &rRequest);
            return resFE_FAIL;
        }
    }
    const bool bAck = rRequest.IsRequest(eSIP_METHOD_ACK);
    const JxResult res =
        bAck ? rReqCtx.SendPacketThroughTransport(rRequest) : rReqCtx.SendPacketThroughTransaction(rRequest);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 bAck ? "CSipSessionStatefulProxySvc(%p)::ForwardRequestHelper-unable to send ACK %p through transport "
                        "with request context %p"
                      : "CSipSessionStatefulProxySvc(%p)::ForwardRequestHelper-unable to send packet %p through "
                        "transaction with request context %p",
                 this, &rRequest, &rReqCtx);
    }
    return res;
}

JxResult CSipSessionStatefulProxySvc::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        const STransaction* const pst = FindByClient(&rReqCtx);
        return SendRequest(rReqCtx, rPacket, pst != nullptr && pst == m_pstInitialInvite);
    }
    STransaction* const pst = FindByServer(&rReqCtx);
    if (pst == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::OnPacketUpdated-%punknown server request context", this, &rReqCtx);
        return resFE_FAIL;
    }
    const JxResult res = SendAnswer(*pst, rPacket);
    if (pst == m_pstInitialInvite && rPacket.GetStatusLine()->GetClass() > eSIP_STATUS_CLASS_SUCCESS)
    {
        End(*pst);
    }
    return res;
}

JxResult CSipSessionStatefulProxySvc::CancelAllClientTransactions(ISipServerEventControl* pControl)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::CancelAllClientTransactions-manager is NULL", this);
        return resFE_INVALID_STATE;
    }
    const STransaction* const pst = FindByControl(pControl);
    if (pst == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::CancelAllClientTransactions-server event control (%p) not found",
                 this, pControl);
        return resFE_INVALID_ARGUMENT;
    }
    Cancel(*pst);
    return resS_OK;
}

void CSipSessionStatefulProxySvc::Cancel(const STransaction& rst)
{
    CEComPtr<ISipClientTransaction> transaction;
    if (rst.m_client && JxSucceeded(transaction.QueryFrom(rst.m_client.Get())))
    {
        transaction->CancelRequest(nullptr, nullptr);
    }
}

// Answers

JxResult CSipSessionStatefulProxySvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest,
                                                   uint16_t uStatusCode, const char* pszReason,
                                                   std::unique_ptr<CHeaderList> pExtraHeaders,
                                                   std::unique_ptr<CSipMessageBody> pBody)
{
    STransaction* const pst = FindByServer(&rReqCtx);
    const CNewSipPacketPtr response = CNewSipPacketPtr::Make(
        rRequest, uStatusCode, pszReason, CSipPacket::eCOPY_RECORD_ROUTE, std::move(pExtraHeaders), std::move(pBody));
    return pst != nullptr ? Answer(*pst, *response, false) : resFE_INVALID_STATE;
}

JxResult CSipSessionStatefulProxySvc::ForwardResponse(CSipPacket& rResponse, void* pTransaction)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardResponse-manager is NULL", this);
        return resFE_INVALID_STATE;
    }
    if (rResponse.IsRequest())
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardResponse-rResponse (%p) is a request", this, &rResponse);
        return resFE_INVALID_ARGUMENT;
    }
    STransaction* const pst = Find(pTransaction);
    if (pst == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardResponse-transaction id (%p) not found", this, pTransaction);
        return resFE_INVALID_ARGUMENT;
    }

    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    CEComPtr<ISipRequestContext> server = pst->m_server;
    JxResult res;
    if (server)
    {
        res = Answer(*pst, rResponse, false);
    }
    else
    {
        const CEComPtr<IPrivateSipSessionStatefulProxySvc> originator = GetOriginatorSvc();
        if (!originator || JxFailed(originator->GetInitialServerRequestContext(server)))
        {
            JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                     "CSipSessionStatefulProxySvc(%p)::ForwardResponse-originator not found", this);
            return resFE_INVALID_STATE;
        }
        res = originator->ForwardForkedResponse(rResponse);
        if (JxSucceeded(res) && eClass == eSIP_STATUS_CLASS_SUCCESS)
        {
            End(*pst);
        }
    }
    const bool bReliable =
        eClass == eSIP_STATUS_CLASS_PROVISIONAL && rResponse.GetHeaderList().Get(eHDR_RSEQ, nullptr, 1) != nullptr;
    if (JxSucceeded(res) && rResponse.GetMethod() == eSIP_METHOD_INVITE &&
        (bReliable || eClass == eSIP_STATUS_CLASS_SUCCESS))
    {
        AddForwardablePacket(rResponse, server);
    }
    return res;
}

JxResult CSipSessionStatefulProxySvc::ForwardForkedResponse(CSipPacket& rResponse)
{
    return m_pstInitialInvite != nullptr && m_pstInitialInvite->m_server ? Answer(*m_pstInitialInvite, rResponse, true)
                                                                         : resFE_INVALID_STATE;
}

JxResult CSipSessionStatefulProxySvc::Answer(STransaction& rst, CSipPacket& rResponse, bool bForked)
{
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const bool b2xx = eClass == eSIP_STATUS_CLASS_SUCCESS;
    if (rst.m_bFinalResponseGiven && !b2xx)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardResponse-cannot forward non 2xx response %p because final "
                 "response already sent",
                 this, &rResponse);
        return resFE_INVALID_STATE;
    }
    if (b2xx && rst.m_client && !bForked)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardResponse-cannot forward success response %p because it was "
                 "not received on transaction %p)",
                 this, &rResponse, static_cast<void*>(&rst));
        return resFE_INVALID_STATE;
    }
    if (eClass > eSIP_STATUS_CLASS_SUCCESS && (rst.m_client || bForked))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardResponse-cannot forward final failure response %p because of "
                 "pending client transactions",
                 this, &rResponse);
        return resFE_INVALID_STATE;
    }
    const JxResult res = rst.m_server->UpdatePacket(rResponse);
    if (JxFailed(res))
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
            "CSipSessionStatefulProxySvc(%p)::ForwardResponse-unable to update response %p with request context %p",
            this, &rResponse, rst.m_server.Get());
        return resFE_FAIL;
    }
    if (res == resS_OK && JxFailed(SendAnswer(rst, rResponse)))
    {
        return resFE_FAIL;
    }
    if (eClass == eSIP_STATUS_CLASS_PROVISIONAL)
    {
        return resS_OK;
    }
    rst.m_bFinalResponseGiven = true;
    if (&rst != m_pstInitialInvite || (!b2xx && rst.m_bFinalResponseSent))
    {
        End(rst); // An answer that had to wait leaves all the same.
    }
    else if (!rst.m_endTimer.IsRunning())
    {
        rst.m_endTimer.Start(CSipTransaction::ms_uTimeoutTimerMs);
    }
    return resS_OK;
}

JxResult CSipSessionStatefulProxySvc::SendAnswer(STransaction& rst, CSipPacket& rResponse)
{
    const bool bThroughTransport = rst.m_bFinalResponseSent;
    rst.m_bFinalResponseSent |= rResponse.IsFinalResponse();
    const JxResult res = bThroughTransport ? rst.m_server->SendPacketThroughTransport(rResponse)
                                           : rst.m_server->SendPacketThroughTransaction(rResponse);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSessionStatefulProxySvc>,
                 "CSipSessionStatefulProxySvc(%p)::ForwardResponseHelper-unable to send response %p through %s with "
                 "request context %p",
                 this, &rResponse, bThroughTransport ? "transport" : "transaction", rst.m_server.Get());
    }
    return JxFailed(res) ? resFE_FAIL : resS_OK;
}

// Transactions

void CSipSessionStatefulProxySvc::ReleaseClient(STransaction& rst)
{
    if (const CEComPtr<ISipRequestContext> client = std::move(rst.m_client); client)
    {
        client->SetOwner(nullptr);
    }
}

void CSipSessionStatefulProxySvc::End(STransaction& rst)
{
    const auto it =
        std::ranges::find(m_lststTransactions, &rst, [](const STransaction& rstOther) { return &rstOther; });
    std::list<STransaction> lststEnded;
    lststEnded.splice(lststEnded.begin(), m_lststTransactions, it);
    if (&rst == m_pstInitialInvite)
    {
        m_pstInitialInvite = nullptr;
    }
    ReleaseClient(rst);
    if (rst.m_server)
    {
        rst.m_server->SetOwner(nullptr);
    }
    UnregisterDialogMatcherIfDone();
}

CSipSessionStatefulProxySvc::STransaction* CSipSessionStatefulProxySvc::Find(const void* pTransaction)
{
    const auto it = std::ranges::find(m_lststTransactions, pTransaction,
                                      [](const STransaction& rst) { return static_cast<const void*>(&rst); });
    return it != m_lststTransactions.end() ? &*it : nullptr;
}

CSipSessionStatefulProxySvc::STransaction* CSipSessionStatefulProxySvc::FindByServer(const ISipRequestContext* pReqCtx)
{
    const auto it =
        std::ranges::find(m_lststTransactions, pReqCtx, [](const STransaction& rst) { return rst.m_server.Get(); });
    return it != m_lststTransactions.end() ? &*it : nullptr;
}

CSipSessionStatefulProxySvc::STransaction* CSipSessionStatefulProxySvc::FindByClient(const ISipRequestContext* pReqCtx)
{
    const auto it =
        std::ranges::find(m_lststTransactions, pReqCtx, [](const STransaction& rst) { return rst.m_client.Get(); });
    return it != m_lststTransactions.end() ? &*it : nullptr;
}

CSipSessionStatefulProxySvc::STransaction* CSipSessionStatefulProxySvc::FindByControl(ISipServerEventControl* pControl)
{
    CEComPtr<ISipRequestContext> reqCtx;
    return pControl != nullptr && JxSucceeded(reqCtx.QueryFrom(pControl)) ? FindByServer(reqCtx.Get()) : nullptr;
}

} // namespace JxTech
