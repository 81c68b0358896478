#include "SipProxy/CSipTransactionStatefulProxySvc.h"

#include "Basic/JxAssert.h"

#include <algorithm>

namespace JxTech
{

// The received request

ESipOwnerConfidenceLevel CSipTransactionStatefulProxySvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    return m_pMgr != nullptr && !m_server && rPacket.IsRequest() && rPacket.GetMethod() != eSIP_METHOD_ACK ? eEXPECTED
                                                                                                           : eUNABLE;
}

JxResult CSipTransactionStatefulProxySvc::HandlePacket(const CSipPacket& rRequest)
{
    if (!HasConfig("HandlePacket") || !JX_ASSERT(!m_server))
    {
        return resFE_INVALID_STATE;
    }
    CEComPtr<ISipRequestContext> reqCtx;
    if (const JxResult res = MakeServerTransaction(rRequest, reqCtx); JxFailed(res))
    {
        return res;
    }
    m_server = reqCtx;
    m_bFinalResponseGiven = false;
    m_bFinalResponseSent = false;
    m_uPending2xx = 0;
    m_uAnswersUnderWay = 0;
    reqCtx->HandleReceivedRequest(rRequest);
    return resS_OK;
}

JxResult CSipTransactionStatefulProxySvc::ClearCoreSvc()
{
    m_pMgr = nullptr;
    for (const SClientContext& rstClient : std::exchange(m_lststClients, {}))
    {
        rstClient.m_reqCtx->SetOwner(nullptr);
    }
    if (const CEComPtr<ISipRequestContext> server = std::move(m_server); server)
    {
        server->SetOwner(nullptr);
    }
    return resS_OK;
}

void CSipTransactionStatefulProxySvc::ReleaseServerIfDone()
{
    if (m_server && m_bFinalResponseGiven && m_lststClients.empty() && m_uPending2xx == 0 && m_uAnswersUnderWay == 0)
    {
        const CEComPtr<ISipRequestContext> server = std::move(m_server);
        server->SetOwner(nullptr);
    }
}

// Events

void CSipTransactionStatefulProxySvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                                       CSipCoreEventList& rEvents)
{
    if (rPacket.IsRequest())
    {
        CSipProxyHelper::ProcessServerTransactionPacket(*m_pConfig, rPacket, this, rEvents);
        return;
    }
    const CSipPacketPtr request = m_server ? m_server->GetLastReceivedPacket() : nullptr;
    CSipProxyHelper::ProcessClientTransactionPacket(*m_pConfig, rPacket, request.Get(), this, rEvents);
    if (rPacket.IsFinalResponse())
    {
        const auto it =
            std::ranges::find(m_lststClients, &rReqCtx, [](const SClientContext& rst) { return rst.m_reqCtx.Get(); });
        if (it != m_lststClients.end())
        {
            it->m_timer.Stop();
        }
    }
}

void CSipTransactionStatefulProxySvc::CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent,
                                                const CSipPacket& rPacket)
{
    CSipProxyHelper::SEvent stEvent = CSipProxyHelper::TakeEvent(pOpaqueEvent);
    if (rPacket.IsResponse())
    {
        CallClientEvent(rReqCtx, stEvent, rPacket);
        return;
    }
    CallServerEvent(GetSipEventControl<ISipServerEventControl>(rReqCtx).Get(), stEvent, rPacket);
}

void CSipTransactionStatefulProxySvc::CallClientEvent(ISipRequestContext& rReqCtx, CSipProxyHelper::SEvent& rstEvent,
                                                      const CSipPacket& rResponse)
{
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    if (rResponse.IsFinalResponse())
    {
        RemoveClient(rReqCtx);
    }
    if (m_pMgr == nullptr || !rstEvent.m_updated)
    {
        control->ClearClientEvents();
        return;
    }
    switch (rstEvent.m_uEvent)
    {
    case CSipProxyHelper::ePROVISIONAL_RESPONSE:
        m_pMgr->EvProvisionalResponse(this, control.Get(), rResponse, *rstEvent.m_updated);
        break;
    case CSipProxyHelper::eSUCCESS_RESPONSE:
        ++m_uPending2xx;
        m_pMgr->EvSuccessResponse(this, control.Get(), rResponse, *rstEvent.m_updated);
        break;
    case CSipProxyHelper::eFAILURE_RESPONSE:
        ReleaseServerIfDone();
        m_pMgr->EvFailureResponse(this, control.Get(), rResponse, *rstEvent.m_updated);
        break;
    }
}

void CSipTransactionStatefulProxySvc::ClearEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent)
{
    const CSipProxyHelper::SEvent stEvent = CSipProxyHelper::TakeEvent(pOpaqueEvent);
    if (&rReqCtx != m_server.Get() && stEvent.m_uEvent != CSipProxyHelper::ePROVISIONAL_RESPONSE)
    {
        RemoveClient(rReqCtx);
    }
}

void CSipTransactionStatefulProxySvc::OnTimeout(CEComPtr<ISipRequestContext> reqCtx)
{
    CEComPtr<ISipClientTransaction> transaction;
    if (m_pMgr != nullptr && JxSucceeded(transaction.QueryFrom(reqCtx.Get())))
    {
        m_pMgr->EvClientTransactionTimeout(this, transaction.Get());
    }
}

// Forwarding

JxResult CSipTransactionStatefulProxySvc::ForwardRequest(CSipPacket& rRequest, void* pOpaque,
                                                         CEComPtr<ISipClientTransaction>& rTransaction,
                                                         uint64_t uTimeoutMs)
{
    const char* const pszWhy = m_pMgr == nullptr                     ? "cannot forward request when manager is NULL"
                               : !m_server                           ? "cannot forward request when no request received"
                               : !rRequest.IsRequest()               ? "cannot forward a response"
                               : rRequest.IsRequest(eSIP_METHOD_ACK) ? "cannot forward an ACK request"
                                                                     : nullptr;
    if (pszWhy != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::ForwardRequest-%s", this, pszWhy);
        return m_pMgr == nullptr || !m_server ? resFE_INVALID_STATE : resFE_INVALID_ARGUMENT;
    }
    const CEComPtr<ISipRequestContext> reqCtx = MakeRequestContext(rRequest, ESipDirection::eSENT);
    if (!reqCtx)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::ForwardRequest-unable to create request context", this);
        return resFE_FAIL;
    }
    reqCtx->SetOpaque(pOpaque);
    SClientContext& rstClient = m_lststClients.emplace_back(*this, reqCtx);

    JxResult res = reqCtx->UpdatePacket(rRequest);
    const bool bUpdated = res == resS_OK;
    if (bUpdated)
    {
        res = reqCtx->SendPacketThroughTransaction(rRequest);
    }
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 bUpdated ? "CSipTransactionStatefulProxySvc(%p)::ForwardRequest-unable to send packet %p through "
                            "transaction with request context %p"
                          : "CSipTransactionStatefulProxySvc(%p)::ForwardRequest-unable to update packet %p with "
                            "request context %p",
                 this, &rRequest, reqCtx.Get());
        reqCtx->SetOwner(nullptr);
        RemoveClient(*reqCtx);
        return resFE_FAIL;
    }
    if (uTimeoutMs != 0)
    {
        rstClient.m_timer.Start(uTimeoutMs);
    }
    return rTransaction.QueryFrom(reqCtx.Get());
}

void CSipTransactionStatefulProxySvc::RemoveClient(const ISipRequestContext& rReqCtx)
{
    std::erase_if(m_lststClients,
                  [&](const SClientContext& rstClient) { return rstClient.m_reqCtx.Get() == &rReqCtx; });
}

JxResult CSipTransactionStatefulProxySvc::CancelAllClientTransactions()
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::CancelAllClientTransactions-manager is NULL", this);
        return resFE_INVALID_STATE;
    }
    CancelClients();
    return resS_OK;
}

void CSipTransactionStatefulProxySvc::CancelClients()
{
    std::vector<CEComPtr<ISipClientTransaction>> vecTransactions(m_lststClients.size());
    std::ranges::transform(m_lststClients, vecTransactions.begin(), [](const SClientContext& rstClient) {
        CEComPtr<ISipClientTransaction> transaction;
        transaction.QueryFrom(rstClient.m_reqCtx.Get());
        return transaction;
    });
    for (const CEComPtr<ISipClientTransaction>& rTransaction : vecTransactions)
    {
        rTransaction->CancelRequest(nullptr, nullptr);
    }
}

// Answers

JxResult CSipTransactionStatefulProxySvc::SendResponse(ISipRequestContext&, const CSipPacket& rRequest,
                                                       uint16_t uStatusCode, const char* pszReason,
                                                       std::unique_ptr<CHeaderList> pExtraHeaders,
                                                       std::unique_ptr<CSipMessageBody> pBody)
{
    // The manager's own answer: a 2xx need not have come from a target.
    return Answer(*CNewSipPacketPtr::Make(rRequest, uStatusCode, pszReason, CSipPacket::eCOPY_RECORD_ROUTE,
                                          std::move(pExtraHeaders), std::move(pBody)));
}

JxResult CSipTransactionStatefulProxySvc::ForwardResponse(CSipPacket& rResponse)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::ForwardResponse-manager is NULL", this);
        return resFE_INVALID_STATE;
    }
    if (!rResponse.IsResponse())
    {
        return resFE_INVALID_ARGUMENT;
    }
    const bool b2xx = rResponse.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS;
    if (b2xx && m_uPending2xx == 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::ForwardResponse-%p is not a valid 2xx to forward", this,
                 &rResponse);
        return resFE_INVALID_ARGUMENT;
    }
    m_uPending2xx -= b2xx;
    const JxResult res = Answer(rResponse);
    m_uPending2xx += b2xx && JxFailed(res);
    return res;
}

JxResult CSipTransactionStatefulProxySvc::CheckMayAnswer(const CSipPacket& rResponse) const
{
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const void* const pvThis = this;
    if (m_bFinalResponseGiven && eClass != eSIP_STATUS_CLASS_SUCCESS)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::ForwardResponse-cannot forward non 2xx response %p because "
                 "final response already sent",
                 pvThis, &rResponse);
        return resFE_INVALID_STATE;
    }
    if (eClass > eSIP_STATUS_CLASS_SUCCESS && !m_lststClients.empty())
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::ForwardResponse-cannot forward final failure response %p "
                 "because of pending client transactions",
                 pvThis, &rResponse);
        return resFE_INVALID_STATE;
    }
    if (!m_server)
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::ForwardResponse-invalid server transaction", pvThis);
        return resFE_INVALID_STATE;
    }
    return resS_OK;
}

JxResult CSipTransactionStatefulProxySvc::Answer(CSipPacket& rResponse)
{
    if (const JxResult res = CheckMayAnswer(rResponse); JxFailed(res))
    {
        return res;
    }
    const CEComPtr<ISipRequestContext> server = m_server;
    const JxResult res = server->UpdatePacket(rResponse);
    if (JxFailed(res))
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
            "CSipTransactionStatefulProxySvc(%p)::ForwardResponse-unable to update response %p with request context %p",
            this, &rResponse, server.Get());
        return resFE_FAIL;
    }
    const bool bFinal = rResponse.IsFinalResponse();
    m_bFinalResponseGiven |= bFinal;
    ++m_uAnswersUnderWay;
    if (res == resS_OK)
    {
        SendAnswer(rResponse);
    }
    if (bFinal)
    {
        CancelClients();
    }
    return resS_OK;
}

JxResult CSipTransactionStatefulProxySvc::SendAnswer(CSipPacket& rResponse)
{
    const CEComPtr<ISipRequestContext> server = m_server;
    const bool bThroughTransport = m_bFinalResponseSent;
    m_bFinalResponseSent |= rResponse.IsFinalResponse();
    const JxResult res = bThroughTransport ? server->SendPacketThroughTransport(rResponse)
                                           : server->SendPacketThroughTransaction(rResponse);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipTransactionStatefulProxySvc>,
                 "CSipTransactionStatefulProxySvc(%p)::SendResponseHelper-Unable to send response %p through %s with "
                 "request context %p.",
                 this, &rResponse, bThroughTransport ? "transport" : "transaction", server.Get());
    }
    --m_uAnswersUnderWay;
    ReleaseServerIfDone();
    return JxFailed(res) ? resFE_FAIL : resS_OK;
}

JxResult CSipTransactionStatefulProxySvc::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    return rPacket.IsRequest() ? rReqCtx.SendPacketThroughTransaction(rPacket) : SendAnswer(rPacket);
}

} // namespace JxTech
