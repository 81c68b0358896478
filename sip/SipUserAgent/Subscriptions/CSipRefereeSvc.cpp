#include "SipUserAgent/Subscriptions/CSipRefereeSvc.h"

#include "Basic/JxAssert.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipExtensions.h"
#include "SipUserAgent/SipUserAgentResults.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// The beginning of the answer that the referred request got (RFC 3420).
std::unique_ptr<CSipMessageBody> MakeFragment(const CSipStatusLine& rStatusLine, const CHeaderList* pHeaders)
{
    CBlob blob;
    rStatusLine.Serialize(blob);
    if (pHeaders != nullptr && !pHeaders->IsEmpty())
    {
        pHeaders->Serialize(IUri::eABSOLUTE, blob);
        blob.Append(CStringHelper::ms_pszCRLF);
    }
    auto pBody = std::make_unique<CSipMessageBody>();
    pBody->AddBody(std::move(blob), CSipMessageBody::MakeContentType("message", "sipfrag"));
    return pBody;
}

} // namespace

CSipRefereeSvc::CSipRefereeSvc(IEComUnknown* pOuterIEComUnknown) : CSipOwnerSvc(pOuterIEComUnknown)
{
    m_notifier.AddEvent(pszREFER_EVENT, uREFER_EXPIRATION_SEC);
    m_notifier.SetManager(this);
}

JxResult CSipRefereeSvc::ClearCoreSvc()
{
    CSipOwnerSvc::ClearCoreSvc();
    return m_notifier.ClearCoreSvc();
}

// The REFERs and their subscriptions

CSipRefereeSvc::SRefer* CSipRefereeSvc::FindRefer(uint64_t uReferId)
{
    const auto it = std::ranges::find(m_vecstRefers, uReferId, &SRefer::m_uId);
    return it == m_vecstRefers.end() ? nullptr : &*it;
}

// UINT64_MAX: of none, as a CSeq has 32 bits.
uint64_t CSipRefereeSvc::GetReferId(const CString& rstrId) const
{
    uint64_t uReferId = UINT64_MAX;
    if (rstrId.IsEmpty())
    {
        return m_uReferWithoutId.value_or(UINT64_MAX);
    }
    return JxSucceeded(CToken(CToken::eCS_SIP_HEADER, rstrId).GetUint64(uReferId)) ? uReferId : UINT64_MAX;
}

CString CSipRefereeSvc::GetSubscriptionId(uint64_t uReferId) const
{
    CString strId;
    if (m_uReferWithoutId != uReferId)
    {
        strId.Format(0, "%llu", static_cast<unsigned long long>(uReferId));
    }
    return strId;
}

// Being referred

ESipOwnerConfidenceLevel CSipRefereeSvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    if (rPacket.IsRequest(eSIP_METHOD_REFER))
    {
        return eEXPECTED;
    }
    const ESipOwnerConfidenceLevel eLevel = m_notifier.GetOwnerConfidenceLevel(rPacket);
    const bool bKnown = FindRefer(GetReferId(GetSipSubscriptionName(rPacket.GetHeaderList()).m_strId)) != nullptr;
    return eLevel == eEXPECTED && !bKnown ? eEXPECTED_ERROR : eLevel;
}

CReqCtxCoreSvcPtr CSipRefereeSvc::GetOwnerInstance(const CSipPacket& rPacket)
{
    return rPacket.IsRequest(eSIP_METHOD_REFER) ? CReqCtxCoreSvcPtr(this) : m_notifier.GetOwnerInstance(rPacket);
}

void CSipRefereeSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList& rEvents)
{
    rEvents.AddEvent(nullptr, this, false);
}

void CSipRefereeSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rRefer)
{
    const auto control = GetSipEventControl<ISipServerEventControl>(rReqCtx);
    if (m_pMgr == nullptr)
    {
        control->SendResponse(500, "Internal Server Error", nullptr, nullptr);
        return;
    }
    const CSipHeader* const pReferTo = rRefer.GetHeaderList().Get(eHDR_REFER_TO);
    if (pReferTo == nullptr)
    {
        void* const pOpaque = control->GetOpaque();
        control->SendResponse(400, "Bad Request", nullptr, nullptr);
        m_pMgr->EvInvalidRequest(*this, pOpaque, rRefer, resFE_SIPUSERAGENT_MISSING_HEADER);
        return;
    }

    CNameAddr referTo = pReferTo->GetNameAddr();
    if (referTo.GetSipUri() == nullptr && pReferTo->HasRawHeader())
    {
        // Without angle brackets the header has taken a part of the URI for its own parameters.
        const CString strReferTo(pReferTo->GetRawHeader()->View());
        const char* pc = strReferTo.CStr();
        std::unique_ptr<IUri> pUri;
        if (JxSucceeded(CUriFactory::ParseUri(IUri::eALLOW_SPECIAL_CHARACTERS, pc, pUri)))
        {
            referTo.SetUri(std::move(pUri));
        }
    }
    const uint64_t uReferId = GetSipNumber(rRefer.GetHeaderList(), eHDR_CSEQ);
    m_vecstRefers.push_back({uReferId});
    m_pMgr->EvReferred(*this, *control, uReferId, referTo, rRefer);
}

JxResult CSipRefereeSvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRefer, uint16_t uStatusCode,
                                      const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                                      std::unique_ptr<CSipMessageBody> pBody)
{
    const bool bAccepted = JxGetSipStatusClass(uStatusCode) == eSIP_STATUS_CLASS_SUCCESS;
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rRefer, uStatusCode, pszReason == nullptr ? "" : pszReason,
                               bAccepted ? CSipPacket::eCOPY_RECORD_ROUTE : CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    if (bAccepted)
    {
        AddSipContact(GetSelf(), *response);
    }
    const JxResult res = SendAnswer(rReqCtx, rRefer, *response);
    if (JxSucceeded(res) && bAccepted)
    {
        OnAccepted(rRefer, *response);
    }
    else if (response->IsFinalResponse())
    {
        const uint64_t uReferId = GetSipNumber(rRefer.GetHeaderList(), eHDR_CSEQ);
        std::erase_if(m_vecstRefers, [&](const SRefer& rstRefer) { return rstRefer.m_uId == uReferId; });
    }
    return res;
}

void CSipRefereeSvc::OnAccepted(const CSipPacket& rRefer, const CSipPacket& rResponse)
{
    const uint64_t uReferId = GetSipNumber(rRefer.GetHeaderList(), eHDR_CSEQ);
    if (m_eIdParamUsage == eID_PARAM_ABSENT_FOR_FIRST_REFER && m_vecstRefers.size() < 2)
    {
        m_uReferWithoutId = uReferId;
    }
    const CString strId = GetSubscriptionId(uReferId);
    if (JxFailed(m_notifier.CreateSubscription(pszREFER_EVENT, strId, ISipNotifierSvc::uNO_EXPIRATION,
                                               ISipNotifierSvc::eEXPLICIT)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRefereeSvc>,
                 "CSipRefereeSvc(%p)::SendResponse-Unable to create subscription for id \"%s\"", this, strId.CStr());
        return;
    }
    const CEComPtr<ISipUserAgentSvc> userAgent = GetFromContext<ISipUserAgentSvc>();
    if (JX_ASSERT(userAgent.Get() != nullptr))
    {
        userAgent->Establish(rResponse, ESipDirection::eSENT);
        SetTargetFromContact(GetSelf(), rRefer);
    }
}

// Telling what becomes of it

JxResult CSipRefereeSvc::SendReferralStatus(uint64_t uReferId, ISipNotifierSvc::ESubscriptionState eState,
                                            uint32_t uExpirationSec, const CSipStatusLine& rStatusLine,
                                            const CHeaderList* pFragmentHeaders, void* pOpaque,
                                            std::unique_ptr<CHeaderList> pExtraHeaders,
                                            CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (FindRefer(uReferId) == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRefereeSvc>,
                 "CSipRefereeSvc(%p)::SendReferralStatus-No-received REFER corresponds to id %p", this,
                 reinterpret_cast<void*>(uReferId));
        return resFE_INVALID_ARGUMENT;
    }
    return m_notifier.Notify(pszREFER_EVENT, GetSubscriptionId(uReferId), eState, uExpirationSec, pOpaque,
                             std::move(pExtraHeaders), MakeFragment(rStatusLine, pFragmentHeaders), nullptr,
                             rTransaction);
}

JxResult CSipRefereeSvc::SendFinalReferralStatus(uint64_t uReferId, ISipNotifierSvc::ETerminationReason eReason,
                                                 uint32_t uRetryAfterSec, const CSipStatusLine& rStatusLine,
                                                 const CHeaderList* pFragmentHeaders, void* pOpaque,
                                                 std::unique_ptr<CHeaderList> pExtraHeaders,
                                                 CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (const JxResult res = ValidateSipUserAgent(GetSelf()); JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRefereeSvc>,
                 "CSipRefereeSvc(%p)::SendFinalReferralStatus-User agent incorrectlyconfigured.", this);
        return res;
    }
    SRefer* const pstRefer = FindRefer(uReferId);
    if (pstRefer == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRefereeSvc>,
                 "CSipRefereeSvc(%p)::SendFinalReferralStatus-No-received REFER corresponds to id %p", this,
                 reinterpret_cast<void*>(uReferId));
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = m_notifier.Terminate(pszREFER_EVENT, GetSubscriptionId(uReferId), eReason, uRetryAfterSec,
                                              pOpaque, std::move(pExtraHeaders),
                                              MakeFragment(rStatusLine, pFragmentHeaders), nullptr, rTransaction);
    pstRefer->m_bFinalStatusSent |= JxSucceeded(res);
    return res;
}

// Events of the subscriptions. Where there is one, a manager has accepted its REFER.

void CSipRefereeSvc::EvSubscribed(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                                  const CString& rstrId, uint32_t, const CSipPacket& rSubscribe)
{
    EvFetched(rSvc, rControl, rstrEvent, rstrId, rSubscribe);
}

// Only a REFER makes such a subscription.
void CSipRefereeSvc::EvFetched(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString&, const CString&,
                               const CSipPacket& rSubscribe)
{
    void* const pOpaque = rControl.GetOpaque();
    rControl.SendResponse(481, "Subscription Does Not Exist", nullptr, nullptr);
    EvInvalidSubscribe(rSvc, pOpaque, rSubscribe, resFE_SIPUSERAGENT_UNKNOWN_SUBSCRIPTION);
}

void CSipRefereeSvc::EvInvalidSubscribe(ISipNotifierSvc&, void* pOpaque, const CSipPacket& rSubscribe,
                                        JxResult resReason)
{
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvInvalidRequest(*this, pOpaque, rSubscribe, resReason);
    }
}

void CSipRefereeSvc::EvRefreshed(ISipNotifierSvc&, ISipServerEventControl& rControl, const CString&,
                                 const CString& rstrId, uint32_t uExpirationSec, const CSipPacket& rSubscribe)
{
    m_pMgr->EvSubscriptionRefreshed(*this, rControl, GetReferId(rstrId), uExpirationSec, rSubscribe);
}

void CSipRefereeSvc::EvUnsubscribed(ISipNotifierSvc&, ISipServerEventControl& rControl, const CString&,
                                    const CString& rstrId, const CSipPacket& rSubscribe)
{
    m_pMgr->EvUnsubscribed(*this, rControl, GetReferId(rstrId), rSubscribe);
}

void CSipRefereeSvc::EvNotifyProgress(ISipNotifierSvc&, ISipClientEventControl& rControl, const CString&,
                                      const CString& rstrId, const CSipPacket& rResponse)
{
    m_pMgr->EvNotifyProgress(*this, rControl, GetReferId(rstrId), rResponse);
}

void CSipRefereeSvc::EvNotifySuccess(ISipNotifierSvc&, ISipClientEventControl& rControl, const CString&,
                                     const CString& rstrId, const CSipPacket& rResponse)
{
    const uint64_t uReferId = GetReferId(rstrId);
    if (SRefer* const pstRefer = FindRefer(uReferId);
        JX_ASSERT(pstRefer != nullptr) && std::exchange(pstRefer->m_bFinalStatusSent, false))
    {
        EndSipDialogUsage(GetSelf());
    }
    m_pMgr->EvNotifySuccess(*this, rControl, uReferId, rResponse);
}

void CSipRefereeSvc::EvNotifyFailure(ISipNotifierSvc&, ISipClientEventControl& rControl, const CString&,
                                     const CString& rstrId, const CSipPacket& rResponse)
{
    m_pMgr->EvNotifyFailure(*this, rControl, GetReferId(rstrId), rResponse);
}

void CSipRefereeSvc::EvExpired(ISipNotifierSvc&, const CString&, const CString& rstrId)
{
    m_pMgr->EvExpired(*this, GetReferId(rstrId));
}

} // namespace JxTech
