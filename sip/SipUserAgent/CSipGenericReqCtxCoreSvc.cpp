#include "SipUserAgent/CSipGenericReqCtxCoreSvc.h"

#include "Basic/JxAssert.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/CoreThread.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

CEComPtr<CSipGenericReqCtxCoreSvc> CSipGenericReqCtxCoreSvc::Create(CSipGenericSvc& rSvc, void* pOpaque)
{
    const auto created = CEComPtr<CSipGenericReqCtxCoreSvc>::Attach(new CSipGenericReqCtxCoreSvc(rSvc));
    JX_ASSERT(
        JxSucceeded(CreateEComInstance(CLSID_CSipRequestContext, created->GetIdentity(), created->m_reqCtx.Receive())));
    if (const CEComPtr<ISipRequestContext> reqCtx = created->GetRequestContext(); reqCtx)
    {
        reqCtx->SetParent(created->GetSvc());
        reqCtx->SetOwner(created.Get());
        reqCtx->SetOpaque(pOpaque);
    }
    return created;
}

CEComPtr<ISipRequestContext> CSipGenericReqCtxCoreSvc::GetRequestContext()
{
    CEComPtr<ISipRequestContext> reqCtx;
    reqCtx.QueryFrom(m_reqCtx.Get());
    return reqCtx;
}

JxResult CSipGenericReqCtxCoreSvc::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    if (OfferIf<ISipDialogServerEventCtrl>(this, riid, ppInterface) ||
        JxSucceeded(CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface)))
    {
        return resS_OK;
    }
    return m_reqCtx ? m_reqCtx->QueryIf(riid, ppInterface) : resFE_TAVIKFW_ECOM_NO_INTERFACE;
}

// Like a CCoreObject, which the request context is: it is deleted by a message of its own, and until then needs this
// one.
void CSipGenericReqCtxCoreSvc::UninitializeInstance(bool* pbDeleteThis)
{
    const JxResult res = PostToCore([this] {
        if (GetReferenceCount() > 1) // Taken by what was still on the stack.
        {
            NonDelegatingReleaseIfRef();
            return;
        }
        m_reqCtx.Reset();
        PostToCore([this] { delete this; });
    });
    *pbDeleteThis = JxFailed(res);
}

JxResult CSipGenericReqCtxCoreSvc::HandlePacket(const CSipPacket& rPacket)
{
    const CEComPtr<ISipRequestContext> reqCtx = GetRequestContext();
    const JxResult res = reqCtx ? ReceiveSipRequest(*reqCtx, GetSvc(), rPacket) : resFE_FAIL;
    if (JxFailed(res) && res != resFE_DUPLICATE)
    {
        JxTrace2(nullptr, g_stSipNode<CSipGenericReqCtxCoreSvc>,
                 "CSipGenericReqCtxCoreSvc(%p)::HandlePacket-Error when trying to create the transaction.", this);
        return resFE_FAIL;
    }
    return res;
}

void CSipGenericReqCtxCoreSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                                CSipCoreEventList& rEvents)
{
    if (rPacket.IsFinalResponse())
    {
        rReqCtx.SetOwner(nullptr);
    }
    rEvents.AddEvent(nullptr, this, false);
}

void CSipGenericReqCtxCoreSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rPacket)
{
    CEComPtr<ISipServerEventControl> server;
    CEComPtr<ISipClientEventControl> client;
    if (!JX_ASSERT(JxSucceeded(server.QueryFrom(&rReqCtx)) && JxSucceeded(client.QueryFrom(&rReqCtx))))
    {
        return;
    }
    ISipGenericMgr* const pMgr = m_svc->GetManager();
    if (pMgr == nullptr)
    {
        rPacket.IsRequest() ? server->SendResponse(500, "Internal Server Error", nullptr, nullptr)
                            : client->ClearClientEvents();
        return;
    }
    if (rPacket.IsRequest())
    {
        pMgr->EvRequest(*m_svc, *server, rPacket);
        return;
    }
    switch (rPacket.GetStatusLine()->GetClass())
    {
    case eSIP_STATUS_CLASS_PROVISIONAL:
        pMgr->EvProgress(*m_svc, *client, rPacket);
        break;
    case eSIP_STATUS_CLASS_SUCCESS:
        pMgr->EvSuccess(*m_svc, *client, rPacket);
        break;
    default:
        pMgr->EvFailure(*m_svc, *client, rPacket);
        break;
    }
}

// Requests

JxResult CSipGenericReqCtxCoreSvc::OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    return SendUpdatedSipPacket(rReqCtx, rPacket, {g_stSipNode<CSipGenericReqCtxCoreSvc>, ms_clsid.m_pszName, this});
}

void CSipGenericReqCtxCoreSvc::OnPacketReadyToSend(ISipRequestContext&, CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        UpdateSipContact(GetSvc(), rPacket);
    }
}

// Responses

JxResult CSipGenericReqCtxCoreSvc::SendDialogEstablishingResponse(uint16_t uStatusCode, const char* pszReason,
                                                                  std::unique_ptr<CHeaderList> pExtraHeaders,
                                                                  std::unique_ptr<CSipMessageBody> pBody)
{
    CEComPtr<ISipServerEventControl> control;
    if (JxFailed(control.QueryFrom(this)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipGenericReqCtxCoreSvc>,
                 "CSipGenericReqCtxCoreSvc(%p)::SendDialogEstablishingResponse-Could not retrieve the server event "
                 "control interface.",
                 this);
        return resFE_FAIL;
    }
    m_bEstablishes = true;
    const JxResult res = control->SendResponse(uStatusCode, pszReason, std::move(pExtraHeaders), std::move(pBody));
    m_bEstablishes = false;
    return res;
}

JxResult CSipGenericReqCtxCoreSvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest,
                                                uint16_t uStatusCode, const char* pszReason,
                                                std::unique_ptr<CHeaderList> pExtraHeaders,
                                                std::unique_ptr<CSipMessageBody> pBody)
{
    const bool bEstablishes = m_bEstablishes && uStatusCode > 100 && uStatusCode < 300;
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rRequest, uStatusCode, pszReason == nullptr ? "" : pszReason,
                               bEstablishes ? CSipPacket::eCOPY_RECORD_ROUTE : CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    // The peer's next request may come before the call below returns.
    const JxResult resDialog = bEstablishes ? EstablishDialog(*response) : resS_OK;
    const JxResult res = SendSipResponse(rReqCtx, rRequest, *response,
                                         {g_stSipNode<CSipGenericReqCtxCoreSvc>, ms_clsid.m_pszName, this});
    return JxFailed(res) ? res : resDialog;
}

JxResult CSipGenericReqCtxCoreSvc::EstablishDialog(const CSipPacket& rResponse)
{
    CEComPtr<ISipUserAgentSvc> userAgent;
    if (JxFailed(userAgent.QueryFrom(GetSvc())))
    {
        JxTrace2(nullptr, g_stSipNode<CSipGenericReqCtxCoreSvc>,
                 "CSipGenericReqCtxCoreSvc(%p)::EstablishDialog-Could not query the User Agent service.", this);
        return resSW_SIPUSERAGENT_DIALOG_NOT_REGISTERED;
    }
    if (userAgent->GetState() == ISipUserAgentSvc::eESTABLISHED)
    {
        return resS_OK;
    }
    const JxResult res = userAgent->Establish(rResponse, ESipDirection::eSENT);
    return JxFailed(res) ? resSW_SIPUSERAGENT_DIALOG_NOT_REGISTERED : res;
}

} // namespace JxTech
