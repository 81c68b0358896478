#pragma once

#include "ECom/CEComPtr.h"
#include "SipCore/ISipRequestContext.h"

namespace JxTech
{

// A new request, sent or received, that belongs to a service, and in which the other services of its context take part.
// The service is given by any of its interfaces. Null: the service has no context.
CEComPtr<ISipRequestContext> MakeRequestOfSvc(IEComUnknown* pSvc, ISipReqCtxCoreSvc* pOwner, const CSipPacket& rPacket, ESipDirection eDirection);

} // namespace JxTech
