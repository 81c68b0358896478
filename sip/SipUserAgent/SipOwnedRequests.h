#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCoreSvc/SipRequestOfSvc.h"

namespace JxTech
{

// What all services do with the requests that they own, sent or received. A service is given by any of its interfaces.

// Whose traces they are.
struct SSipTraceSource
{
    const SJxTraceNode& m_rstNode;
    const char* m_pszClass;
    const void* m_pObject;
};

// Begins the server transaction of a received request and has its events called. After a failure the owner is done with
// it.
JxResult ReceiveSipRequest(ISipRequestContext& rReqCtx, IEComUnknown* pSvc, const CSipPacket& rRequest);

// Lets the services complete a response and sends it. The owner is done with the request after a final one; when that
// has to wait, OnPacketUpdated follows.
JxResult SendSipResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, CSipPacket& rResponse,
                         const SSipTraceSource& rstSource);

// The owner's part of OnPacketUpdated: sends what had to wait.
JxResult SendUpdatedSipPacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket, const SSipTraceSource& rstSource);

// Requests carry a placeholder until it is known which local address they leave from.
void ReplaceContactWithDummy(CHeaderList& rHeaders);
// Writes the contact that suits the packet's local address in its place. Packets without Contact are left alone.
JxResult UpdateSipContact(IEComUnknown* pSvc, CSipPacket& rPacket);
// Both at once, for a response: its local address is known from the start.
JxResult AddSipContact(IEComUnknown* pSvc, CSipPacket& rResponse);

// The peer wants the next requests of the dialog at this packet's Contact. resFE_INVALID_ARGUMENT: it has none.
JxResult SetTargetFromContact(IEComUnknown* pSvc, const CSipPacket& rReceived, bool bDropOldHeaders = true);

} // namespace JxTech
