#include "SipCoreSvc/SipRequestOfSvc.h"

#include "Basic/JxAssert.h"
#include "SipCore/ISipContext.h"

namespace JxTech
{

CEComPtr<ISipRequestContext> MakeRequestOfSvc(IEComUnknown* pSvc, ISipReqCtxCoreSvc* pOwner, const CSipPacket& rPacket, ESipDirection eDirection)
{
    CEComPtr<IPrivateSipContext> context;
    CEComPtr<ISipRequestContext> reqCtx;
    if (!JX_ASSERT(JxSucceeded(context.QueryFrom(pSvc))) || JxFailed(reqCtx.CreateInstance(CLSID_CSipRequestContext)))
    {
        return {};
    }
    reqCtx->SetParent(pSvc);
    reqCtx->SetOwner(pOwner);
    context->CollectReqCtxCoreSvc(rPacket, eDirection, reqCtx->GetReqCtxCoreSvcVector());
    context->CollectReqCtxConnectionSvc(rPacket, eDirection, reqCtx->GetReqCtxConnectionSvcVector());
    return reqCtx;
}

} // namespace JxTech
