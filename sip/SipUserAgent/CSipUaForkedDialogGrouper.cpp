/*
 * Passes the identity of the originating user agent on to each new context of a forked request.
 * Both contexts must offer ISipUserAgentSvc, and a failure ends the work before the base class is
 * called.
 */
#include "SipUserAgent/CSipUaForkedDialogGrouper.h"

#include "Basic/JxAssert.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

JxResult CSipUaForkedDialogGrouper::ContextCreated(ISipContext& rNewContext, const CSipPacket& rPacket, void* pOpaque)
{
    const CEComPtr<IPrivateSipContext> originatorContext = GetOriginatorContext();
    CEComPtr<ISipUserAgentSvc> newUserAgent;
    CEComPtr<ISipUserAgentSvc> originator;
    if (!JX_ASSERT(originatorContext && JxSucceeded(newUserAgent.QueryFrom(&rNewContext)) &&
                   JxSucceeded(originator.QueryFrom(originatorContext.Get()))))
    {
        return resFE_INVALID_STATE;
    }
    const JxResult res = newUserAgent->SetCallId(originator->GetCallId());
    if (JxFailed(res))
    {
        return res;
    }
    newUserAgent->SetLocalAddr(originator->GetLocalAddr());
    newUserAgent->SetRemoteAddr(originator->GetRemoteAddr());
    // The remote tag is left out, since in SIP it tells one answering branch from another.
    newUserAgent->SetLocalTag(originator->GetLocalTag());
    return CSipForkedDialogGrouper::ContextCreated(rNewContext, rPacket, pOpaque);
}

} // namespace JxTech
