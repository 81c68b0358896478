/*
 * Answers each operation that a derived part has not overridden by tracing its name, asserting
 * and, where the operation has a result, returning a failure. The bodies all go through
 * RefuseCall.
 */
#include "SipCore/CSipReqCtxCoreSvc.h"

#include "Basic/JxAssert.h"
#include "SipCore/SipCoreResults.h"

namespace JxTech
{

JxResult CSipReqCtxCoreSvc::RefuseCall(const char* pszOperation)
{
    // The trace comes before the assertion, so the operation is named even if the assertion halts
    // the program. The name is a plain string and has to be kept in step with the method.
    JxTrace2(nullptr, g_stSipNode<CSipReqCtxCoreSvc>, "CSipReqCtxCoreSvc(%p)::%s-Should never be called", this,
             pszOperation);
    JX_ASSERT(false);
    return resFE_FAIL;
}

JxResult CSipReqCtxCoreSvc::HandlePacket(const CSipPacket&)
{
    return RefuseCall("HandlePacket");
}
void CSipReqCtxCoreSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList&)
{
    // There is no result to return here, so the trace and the assertion are the only signs.
    RefuseCall("OnPacketReceived");
}
void CSipReqCtxCoreSvc::CallEvent(ISipRequestContext&, void*, const CSipPacket&)
{
    RefuseCall("CallEvent");
}
void CSipReqCtxCoreSvc::ClearEvent(ISipRequestContext&, void*)
{
    RefuseCall("ClearEvent");
}
JxResult CSipReqCtxCoreSvc::UpdatePacket(ISipRequestContext&, CSipPacket&)
{
    return RefuseCall("UpdatePacket");
}
JxResult CSipReqCtxCoreSvc::OnPacketUpdated(ISipRequestContext&, CSipPacket&)
{
    return RefuseCall("OnPacketUpdated");
}
JxResult CSipReqCtxCoreSvc::SendResponse(ISipRequestContext&, const CSipPacket&, uint16_t, const char*,
                                         std::unique_ptr<CHeaderList>, std::unique_ptr<CSipMessageBody>)
{
    return RefuseCall("SendResponse");
}
void CSipReqCtxCoreSvc::OnRequestCancelled(ISipRequestContext&, const CSipPacket&)
{
    RefuseCall("OnRequestCancelled");
}

} // namespace JxTech
