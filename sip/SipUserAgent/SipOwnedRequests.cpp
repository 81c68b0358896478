#include "SipUserAgent/SipOwnedRequests.h"

#include "Basic/JxAssert.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

// It can never be reached (RFC 2606).
static constexpr const char* pszDUMMY_HOST = "placeholder.invalid";

JxResult ReceiveSipRequest(ISipRequestContext& rReqCtx, IEComUnknown* pSvc, const CSipPacket& rRequest)
{
    const JxResult res =
        rReqCtx.CreateServerTransaction(ISipTransactionMgr::eSERVER_WITH_MERGED_REQUEST_DETECTION, rRequest);
    if (JxFailed(res))
    {
        rReqCtx.SetOwner(nullptr);
        return res;
    }
    JoinSipServices(rReqCtx, pSvc, rRequest, ESipDirection::eRECEIVED);
    rReqCtx.HandleReceivedRequest(rRequest);
    return resS_OK;
}

JxResult SendSipResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, CSipPacket& rResponse,
                         const SSipTraceSource& rstSource)
{
    JxResult res = rReqCtx.UpdatePacket(rResponse);
    if (res == resSW_SIPCORE_WAIT_ASYNC_RESPONSE)
    {
        return resS_OK;
    }
    const char* pszStep = "update";
    if (JxSucceeded(res))
    {
        pszStep = "send";
        res = rReqCtx.SendPacketThroughTransaction(rResponse);
    }
    if (JxFailed(res))
    {
        JxTrace2(nullptr, rstSource.m_rstNode,
                 "%s(%p)-Unable to %s (%x) response %p to request %p through request context %p", rstSource.m_pszClass,
                 rstSource.m_pObject, pszStep, res, &rResponse, &rRequest, &rReqCtx);
    }
    if (rResponse.IsFinalResponse())
    {
        rReqCtx.SetOwner(nullptr);
    }
    return JxFailed(res) ? res : resS_OK;
}

JxResult SendUpdatedSipPacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket, const SSipTraceSource& rstSource)
{
    const JxResult res = rReqCtx.SendPacketThroughTransaction(rPacket);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, rstSource.m_rstNode,
                 "%s(%p)::OnPacketUpdated-Unable to send packet %p after asynchronous treatment", rstSource.m_pszClass,
                 rstSource.m_pObject, &rPacket);
    }
    if (rPacket.IsFinalResponse())
    {
        rReqCtx.SetOwner(nullptr);
    }
    return JxFailed(res) ? resFE_FAIL : resS_OK;
}

void ReplaceContactWithDummy(CHeaderList& rHeaders)
{
    auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
    pContact->GetNameAddr().SetSipUri(pszDUMMY_HOST, CHostPort::ms_uUSE_SIP_DEFAULT_DONT_OUTPUT_PORT, "");
    JX_ASSERT(JxSucceeded(rHeaders.ReplaceHeaderTypeWith(std::move(pContact))));
}

JxResult UpdateSipContact(IEComUnknown* pSvc, CSipPacket& rPacket)
{
    CEComPtr<IPrivateSipUserAgentSvc> userAgent;
    return JX_ASSERT(JxSucceeded(userAgent.QueryFrom(pSvc))) ? userAgent->UpdateCurrentContact(rPacket) : resFE_FAIL;
}

JxResult AddSipContact(IEComUnknown* pSvc, CSipPacket& rResponse)
{
    ReplaceContactWithDummy(rResponse.GetHeaderList());
    return UpdateSipContact(pSvc, rResponse);
}

JxResult SetTargetFromContact(IEComUnknown* pSvc, const CSipPacket& rReceived, bool bDropOldHeaders)
{
    CEComPtr<ISipUserAgentSvc> userAgent;
    const CSipHeader* const pContact = rReceived.GetHeaderList().Get(eHDR_CONTACT);
    const IUri* const pUri = pContact == nullptr ? nullptr : pContact->GetNameAddr().GetUri();
    if (pUri == nullptr || !JX_ASSERT(JxSucceeded(userAgent.QueryFrom(pSvc))))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // Headers in the peer's URI would have a say in our requests.
    const std::unique_ptr<IUri> pTarget = pUri->GenerateCopy();
    if (pTarget->GetUriType() == IUri::eSIP || pTarget->GetUriType() == IUri::eSIPS)
    {
        static_cast<CSipUri&>(*pTarget).SetHeaderList(nullptr);
    }
    return userAgent->SetCurrentTarget(pTarget.get(), bDropOldHeaders);
}

} // namespace JxTech
