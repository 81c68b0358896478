/*
 * Sends and receives UPDATE requests in an established dialog, one at a time in either direction.
 * The pending state is what both directions share: CreateRequestContext and OnPacketReceived set
 * it, and a final response or AbortRequestContext clears it. For a received packet
 * GetOwnerConfidenceLevel and GetOwnerInstance ask FindRefusal whether this service or a refuser
 * takes it. Accepted requests and responses then go through OnPacketReceived to CallEvent and so
 * to the manager. A 2xx in either direction also moves the target of the dialog to the Contact of
 * the peer.
 */
#include "SipUserAgent/Sessions/CSipUpdateSvc.h"

#include "SipCore/CSipCoreEventList.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

namespace
{

constexpr const char* pszUPDATE = "UPDATE";

} // namespace

// Sending

JxResult CSipUpdateSvc::Update(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                               std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (m_pMgr == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    const CEComPtr<IPrivateSipUserAgentSvc> userAgent = GetFromContext<IPrivateSipUserAgentSvc>();
    if (!userAgent)
    {
        return resFE_FAIL;
    }
    if (const JxResult res = userAgent->ValidateConfiguration(); JxFailed(res))
    {
        return res;
    }
    if (userAgent->GetState() != ISipUserAgentSvc::eESTABLISHED)
    {
        return resFE_INVALID_STATE;
    }
    // The dummy Contact needs a list to go into, even if the caller has passed none.
    pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
    ReplaceContactWithDummy(*pExtraHeaders);
    return SendRequest(pOpaque, CToken(CToken::eCS_SIP_HEADER, pszUPDATE), std::move(pExtraHeaders), std::move(pBody),
                       nullptr, rTransaction, nullptr, nullptr, nullptr);
}

// Gives an empty context while another UPDATE, sent or received, is unanswered. Otherwise the
// pending state is taken here, before anything is sent, so a second call cannot slip in between.
CEComPtr<ISipRequestContext> CSipUpdateSvc::CreateRequestContext(void* pOpaque, const CToken&)
{
    if (m_pMgr == nullptr || m_ePending != EPending::eNONE)
    {
        return {};
    }
    m_ePending = EPending::eSENT;
    return MakeRequestContext(pOpaque);
}

// Undoes CreateRequestContext for a request that does not go out; without this the service would
// stay pending and refuse further ones.
void CSipUpdateSvc::AbortRequestContext(ISipRequestContext& rReqCtx)
{
    rReqCtx.SetOwner(nullptr);
    m_ePending = EPending::eNONE;
}

// The peer may have moved.
void CSipUpdateSvc::TakeTarget(const CSipPacket& r2xx)
{
    const CSipHeader* const pContact = r2xx.GetHeaderList().Get(eHDR_CONTACT);
    // The tests run in this order, so the target is set only when there is exactly one Contact. A
    // fault is just traced, and the UPDATE still counts as successful.
    const char* const pszFault = pContact == nullptr                               ? "no Contact header"
                                 : pContact->GetNbNextHeaders() > 0                ? "many Contact headers"
                                 : JxFailed(SetTargetFromContact(GetSelf(), r2xx)) ? "an invalid Contact header"
                                                                                   : nullptr;
    if (pszFault != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUpdateSvc>,
                 "CSipUpdateSvc(%p)::OnPacketReceived-A 2xx response with %s was received.", this, pszFault);
    }
}

// Receiving

ESipOwnerConfidenceLevel CSipUpdateSvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    // An UPDATE that has to be refused is claimed as well, so that GetOwnerInstance can provide
    // the fitting answer.
    return !rPacket.IsRequest(eSIP_METHOD_UPDATE)    ? eUNABLE
           : FindRefusal(rPacket).m_uStatusCode == 0 ? eEXPECTED
                                                     : eEXPECTED_ERROR;
}

// The first reason found decides, and a status code of 0 means that there is none. The Contact is
// looked at last, when service and dialog are ready for the request.
SSipRefusal CSipUpdateSvc::FindRefusal(const CSipPacket& rUpdate) const
{
    const CEComPtr<ISipUserAgentSvc> userAgent = GetFromContext<ISipUserAgentSvc>();
    if (m_pMgr == nullptr || !userAgent)
    {
        return {500, resFE_SIPUSERAGENT_NO_USER_AGENT};
    }
    if (userAgent->GetState() != ISipUserAgentSvc::eESTABLISHED)
    {
        return {481, resFE_SIPUSERAGENT_NO_DIALOG};
    }
    if (m_ePending != EPending::eNONE)
    {
        constexpr unsigned uMAX_RETRY_AFTER_SEC = 9;
        // When both sides have sent an UPDATE at once, the peer gets a 491 without Retry-After.
        // When it sends a second before the first is answered, it gets a 500 with one.
        const bool bGlare = m_ePending == EPending::eSENT;
        return {static_cast<uint16_t>(bGlare ? 491 : 500), resFE_SIPUSERAGENT_REQUEST_PENDING,
                bGlare ? 0 : uMAX_RETRY_AFTER_SEC};
    }
    return FindContactRefusal(rUpdate);
}

CReqCtxCoreSvcPtr CSipUpdateSvc::GetOwnerInstance(const CSipPacket& rRequest)
{
    const SSipRefusal stRefusal = FindRefusal(rRequest);
    if (stRefusal.m_uStatusCode == 0)
    {
        return CReqCtxCoreSvcPtr(this);
    }
    // The refuser answers in place of this service, so m_ePending keeps describing the UPDATE that
    // is already under way.
    return MakeSipRefuser(GetSelf(), stRefusal, [this](void* pOpaque, const CSipPacket& rUpdate, JxResult res) {
        if (m_pMgr != nullptr)
        {
            m_pMgr->EvInvalidUpdate(*this, pOpaque, rUpdate, res);
        }
    });
}

void CSipUpdateSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents)
{
    if (rPacket.IsRequest())
    {
        m_ePending = EPending::eRECEIVED;
    }
    else if (rPacket.IsFinalResponse())
    {
        // Cleared before the event is queued, so the manager can send the next UPDATE from within
        // EvSuccess or EvFailure. A provisional response leaves it at eSENT.
        m_ePending = EPending::eNONE;
        rReqCtx.SetOwner(nullptr);
        if (rPacket.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS)
        {
            TakeTarget(rPacket);
        }
    }
    rEvents.AddEvent(nullptr, this, false);
}

void CSipUpdateSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        const auto control = GetSipEventControl<ISipServerEventControl>(rReqCtx);
        if (m_pMgr != nullptr)
        {
            m_pMgr->EvUpdated(*this, *control, rPacket);
        }
        else
        {
            // A request needs an answer even when there is no manager to give one.
            control->SendResponse(500, nullptr, nullptr, nullptr);
        }
        return;
    }

    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    if (m_pMgr == nullptr)
    {
        control->ClearClientEvents();
        return;
    }
    switch (rPacket.GetStatusLine()->GetClass())
    {
    case eSIP_STATUS_CLASS_PROVISIONAL:
        m_pMgr->EvProgress(*this, *control, rPacket);
        break;
    case eSIP_STATUS_CLASS_SUCCESS:
        m_pMgr->EvSuccess(*this, *control, rPacket);
        break;
    default:
        m_pMgr->EvFailure(*this, *control, rPacket);
        break;
    }
}

JxResult CSipUpdateSvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rUpdate, uint16_t uStatusCode,
                                     const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                                     std::unique_ptr<CSipMessageBody> pBody)
{
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rUpdate, uStatusCode, pszReason, CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    if (const JxResult res = AddSipContact(GetSelf(), *response); JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipUpdateSvc>, "CSipUpdateSvc(%p)::SendResponse-UpdateCurrentContact failed.",
                 this);
        return res;
    }
    // The target moves only when the UPDATE is accepted; after a 488, for example, requests still
    // go to the old one.
    if (JxGetSipStatusClass(uStatusCode) == eSIP_STATUS_CLASS_SUCCESS)
    {
        SetTargetFromContact(GetSelf(), rUpdate);
    }
    // A provisional answer keeps the UPDATE pending, so another one is still refused until the
    // final answer.
    if (response->IsFinalResponse())
    {
        m_ePending = EPending::eNONE;
    }
    return SendAnswer(rReqCtx, rUpdate, *response);
}

} // namespace JxTech
