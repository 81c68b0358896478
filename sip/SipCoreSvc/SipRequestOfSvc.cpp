/*
 * Creates request contexts on behalf of a service and fills them with the services that take part.
 * MakeRequestOfSvc first makes the context with its parent and owner, then lets the SIP context
 * behind the service collect the core and connection services into its two vectors.
 */
#include "SipCoreSvc/SipRequestOfSvc.h"

#include "Basic/JxAssert.h"
#include "SipCore/ISipContext.h"

namespace JxTech
{

CEComPtr<ISipRequestContext> MakeSipRequestContext(IEComUnknown* pSvc, ISipReqCtxCoreSvc* pOwner, void* pOpaque)
{
    CEComPtr<ISipRequestContext> reqCtx;
    if (JX_ASSERT(JxSucceeded(reqCtx.CreateInstance(CLSID_CSipRequestContext))))
    {
        reqCtx->SetParent(pSvc);
        reqCtx->SetOwner(pOwner);
        reqCtx->SetOpaque(pOpaque);
    }
    return reqCtx;
}

void JoinSipServices(ISipRequestContext& rReqCtx, IEComUnknown* pSvc, const CSipPacket& rPacket,
                     ESipDirection eDirection)
{
    CEComPtr<IPrivateSipContext> context;
    // If the service leads to no SIP context, this asserts and both vectors stay as they were.
    if (JX_ASSERT(JxSucceeded(context.QueryFrom(pSvc))))
    {
        context->CollectReqCtxCoreSvc(rPacket, eDirection, rReqCtx.GetReqCtxCoreSvcVector());
        context->CollectReqCtxConnectionSvc(rPacket, eDirection, rReqCtx.GetReqCtxConnectionSvcVector());
    }
}

CEComPtr<ISipRequestContext> MakeRequestOfSvc(IEComUnknown* pSvc, ISipReqCtxCoreSvc* pOwner, const CSipPacket& rPacket,
                                              ESipDirection eDirection)
{
    const CEComPtr<ISipRequestContext> reqCtx = MakeSipRequestContext(pSvc, pOwner, nullptr);
    // A failed creation is handed on as a null pointer.
    if (reqCtx)
    {
        JoinSipServices(*reqCtx, pSvc, rPacket, eDirection);
    }
    return reqCtx;
}

} // namespace JxTech
