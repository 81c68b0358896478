#include "SipUserAgent/CSipClientSvc.h"

#include "Basic/JxAssert.h"
#include "SipUserAgent/CSipUaForkedDialogGrouper.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipOwnedRequests.h"

namespace JxTech
{

JxResult CSipClientSvc::SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                                    std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                                    CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                                    ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod)
{
    rTransaction.Reset();
    if (ppPacket != nullptr)
    {
        ppPacket->Reset();
    }
    const CEComPtr<ISipRequestContext> reqCtx = CreateRequestContext(pOpaque, rtokMethod);
    if (!reqCtx)
    {
        JxTrace2(nullptr, g_stSipNode<CSipClientSvc>,
                 "CSipClientSvc(%p)::SendRequest- unable to obtain a request context", this);
        return resFE_FAIL;
    }
    reqCtx->SetReIssueData(this, rtokMethod, pExtraHeaders.get(), pBody.get(), pOpaqueService);

    const CNewSipPacketPtr request = CNewSipPacketPtr::Make(rtokMethod, std::move(pExtraHeaders), std::move(pBody));
    const JxResult res = SendNewRequest(*reqCtx, *request, pGrouperMgr, ptokCreatingMethod);
    if (JxFailed(res))
    {
        AbortRequestContext(*reqCtx);
        return res;
    }
    JX_ASSERT(JxSucceeded(rTransaction.QueryFrom(reqCtx.Get())));
    if (ppPacket != nullptr)
    {
        *ppPacket = request;
    }
    return resS_OK;
}

JxResult CSipClientSvc::SendNewRequest(ISipRequestContext& rReqCtx, CSipPacket& rRequest,
                                       ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod)
{
    CEComPtr<IPrivateSipContext> context;
    context.QueryFrom(this);
    CEComPtr<IPrivateSipUserAgentSvc> userAgent;
    userAgent.QueryFrom(this);
    if (!context || !userAgent)
    {
        JxTrace2(nullptr, g_stSipNode<CSipClientSvc>,
                 "CSipClientSvc(%p)::SendRequest- cannot get ISipUserAgentSvc from %p.", this, context.Get());
        return resFE_FAIL;
    }
    if (JxFailed(userAgent->CreateBasicRequest(rRequest)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipClientSvc>, "CSipClientSvc(%p)::SendRequest- error creating the request",
                 this);
        return resFE_FAIL;
    }
    if (pGrouperMgr != nullptr)
    {
        const auto pGrouper = std::make_shared<CSipUaForkedDialogGrouper>(*pGrouperMgr, *context, ptokCreatingMethod);
        if (JxFailed(rReqCtx.EnableForkedDialogGrouper(pGrouper)))
        {
            JxTrace2(
                nullptr, g_stSipNode<CSipClientSvc>,
                "CSipClientSvc(%p)::SendRequest- Failed to enable UA forked dialog grouper %p on ISipRequestContext %p",
                this, pGrouper.get(), &rReqCtx);
            pGrouper->Abort();
            return resFE_FAIL;
        }
    }

    JoinSipServices(rReqCtx, this, rRequest, ESipDirection::eSENT);
    JxResult res = rReqCtx.UpdatePacket(rRequest);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipClientSvc>,
                 "CSipClientSvc(%p)::SendRequest- unable to update the request to send", this);
        return res;
    }
    if (res == resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
    {
        return resS_OK; // The owner sends it later.
    }
    res = rReqCtx.SendPacketThroughTransaction(rRequest);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipClientSvc>,
                 "CSipClientSvc(%p)::SendRequest- unable to send the packet through the transaction manager", this);
        return res;
    }
    return resS_OK;
}

} // namespace JxTech
