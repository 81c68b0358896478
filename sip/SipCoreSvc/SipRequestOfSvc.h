#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/ISipRequestContext.h"

namespace JxTech
{

// Requests that belong to a service, sent or received. The service is given by any of its interfaces.

CEComPtr<ISipRequestContext> MakeSipRequestContext(IEComUnknown* pSvc, ISipReqCtxCoreSvc* pOwner, void* pOpaque);
// Lets the other services of the context take part in a new request.
void JoinSipServices(ISipRequestContext& rReqCtx, IEComUnknown* pSvc, const CSipPacket& rPacket,
                     ESipDirection eDirection);
// Both at once.
CEComPtr<ISipRequestContext> MakeRequestOfSvc(IEComUnknown* pSvc, ISipReqCtxCoreSvc* pOwner, const CSipPacket& rPacket,
                                              ESipDirection eDirection);

// What a manager steers the request with: ISipClientEventControl or ISipServerEventControl. Every request has both.
template <typename TControl>
CEComPtr<TControl> GetSipEventControl(ISipRequestContext& rReqCtx)
{
    CEComPtr<TControl> control;
    control.QueryFrom(&rReqCtx);
    return control;
}

} // namespace JxTech
