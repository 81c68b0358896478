#include "SipUserAgent/Subscriptions/CSipReferrerSvc.h"

#include "Basic/JxAssert.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/Subscriptions/ISipNotifierSvc.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr const char* pszFRAGMENT_TYPE = "message";
constexpr const char* pszFRAGMENT_SUBTYPE = "sipfrag";

// The text of a fragment, for its parser. Some phones end the status line with a mere line feed.
CString GetFragment(const CSipPacket& rNotify)
{
    const CBlob* const pBody = rNotify.GetBody();
    CString strFragment(pBody == nullptr ? std::string_view() : pBody->View());
    const size_t uLineFeed = strFragment.View().find('\n');
    if (uLineFeed != std::string_view::npos && (uLineFeed == 0 || strFragment.View()[uLineFeed - 1] != '\r'))
    {
        strFragment.Insert(static_cast<unsigned>(uLineFeed), 1, "\r");
    }
    return strFragment;
}

} // namespace

CSipReferrerSvc::CSipReferrerSvc(IEComUnknown* pOuterIEComUnknown) : CSipOwnerSvc(pOuterIEComUnknown)
{
    m_subscriber.AddEventType(pszREFER_EVENT, uREFER_EXPIRATION_SEC);
    m_subscriber.SetManager(this);
}

JxResult CSipReferrerSvc::SetMinimumExpiration(uint32_t uThresholdSec, bool bAtMostHalf)
{
    return m_subscriber.SetMinimumExpiration(pszREFER_EVENT, uThresholdSec, bAtMostHalf);
}

JxResult CSipReferrerSvc::ClearCoreSvc()
{
    CSipOwnerSvc::ClearCoreSvc(); // A REFER that is under way still goes its way.
    return m_subscriber.ClearCoreSvc();
}

// The subscriptions

unsigned CSipReferrerSvc::FindRefer(const CString& rstrId) const
{
    const auto uCount = static_cast<unsigned>(m_vecstrIds.size());
    return rstrId.IsEmpty() ? m_uReferWithoutId.value_or(uCount)
                            : static_cast<unsigned>(std::ranges::find(m_vecstrIds, rstrId) - m_vecstrIds.begin());
}

bool CSipReferrerSvc::IsKnown(const char* pszOperation, unsigned uReferId) const
{
    if (uReferId < m_vecstrIds.size())
    {
        return true;
    }
    JxTrace2(nullptr, g_stSipNode<CSipReferrerSvc>, "CSipReferrerSvc(%p)::%s-Invalid opqReferId (%p)", this,
             pszOperation, reinterpret_cast<void*>(uintptr_t{uReferId}));
    return false;
}

JxResult CSipReferrerSvc::Refresh(unsigned uReferId, uint32_t uExpirationSec, void* pOpaque,
                                  std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                  CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    return IsKnown("Refresh", uReferId)
               ? m_subscriber.Refresh(pszREFER_EVENT, m_vecstrIds[uReferId], uExpirationSec, pOpaque,
                                      std::move(pExtraHeaders), std::move(pBody), nullptr, rTransaction)
               : resFE_INVALID_ARGUMENT;
}

JxResult CSipReferrerSvc::Terminate(unsigned uReferId, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                    std::unique_ptr<CSipMessageBody> pBody,
                                    CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    return IsKnown("Terminate", uReferId)
               ? m_subscriber.Terminate(pszREFER_EVENT, m_vecstrIds[uReferId], pOpaque, std::move(pExtraHeaders),
                                        std::move(pBody), rTransaction)
               : resFE_INVALID_ARGUMENT;
}

void CSipReferrerSvc::EndSubscriptions(unsigned uReferId)
{
    m_subscriber.AbortSubscription(pszREFER_EVENT, m_vecstrIds[uReferId]);
    if (m_uReferWithoutId == uReferId)
    {
        m_subscriber.AbortSubscription(pszREFER_EVENT, pszNO_ID);
        m_uReferWithoutId.reset();
    }
}

// The peer has shown which of its two subscriptions a REFER has.
void CSipReferrerSvc::SettleSubscription(unsigned uReferId, const CString& rstrId)
{
    if (m_uReferWithoutId != uReferId || m_vecstrIds[uReferId].IsEmpty())
    {
        return;
    }
    if (rstrId.IsEmpty())
    {
        m_subscriber.AbortSubscription(pszREFER_EVENT, std::exchange(m_vecstrIds[uReferId], CString()));
    }
    else
    {
        m_subscriber.AbortSubscription(pszREFER_EVENT, pszNO_ID);
        m_uReferWithoutId.reset();
    }
}

// Referring

JxResult CSipReferrerSvc::Refer(const CNameAddr& rReferTo, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                std::unique_ptr<CSipMessageBody> pBody, unsigned& ruReferId,
                                CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipReferrerSvc>, "CSipReferrerSvc(%p)::Refer-manager must not be NULL", this);
        return resFE_FAIL;
    }
    if (const JxResult res = ValidateSipUserAgent(GetSelf()); JxFailed(res))
    {
        return res;
    }
    auto pReferTo = std::make_unique<CSipHeader>(eHDR_REFER_TO);
    pReferTo->GetNameAddr() = rReferTo;
    pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
    pExtraHeaders->ReplaceHeaderTypeWith(std::move(pReferTo));
    ReplaceContactWithDummy(*pExtraHeaders);

    ruReferId = static_cast<unsigned>(m_vecstrIds.size());
    m_vecstrIds.emplace_back();
    const JxResult res = SendRequest(
        pOpaque, CToken(CToken::eCS_SIP_HEADER, JxConvertSipMethod(eSIP_METHOD_REFER)), std::move(pExtraHeaders),
        std::move(pBody), reinterpret_cast<void*>(uintptr_t{ruReferId}), rTransaction, nullptr, nullptr, nullptr);
    if (JxFailed(res))
    {
        m_vecstrIds.pop_back();
    }
    return res;
}

JxResult CSipReferrerSvc::SendRequest(void* pOpaque, const CToken& rtokMethod,
                                      std::unique_ptr<CHeaderList> pExtraHeaders,
                                      std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                                      CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                                      ISipForkedDialogGrouperMgr*, const CToken*)
{
    CSipPacketPtr refer;
    const JxResult res = CSipClientSvc::SendRequest(pOpaque, rtokMethod, std::move(pExtraHeaders), std::move(pBody),
                                                    pOpaqueService, rTransaction, &refer, nullptr, nullptr);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipReferrerSvc>,
                 "CSipReferrerSvc(%p)::SendRequest - CSipClientSvc::SendRequest failed (%x)", this, res);
        return res;
    }
    m_uCurrentReferId = static_cast<unsigned>(reinterpret_cast<uintptr_t>(pOpaqueService));
    CString& rstrId = m_vecstrIds[m_uCurrentReferId];
    rstrId = refer->GetHeaderList().Get(eHDR_CSEQ)->GetValue();
    m_subscriber.CreateSubscription(pszREFER_EVENT, rstrId, ISipNotifierSvc::uNO_EXPIRATION, true, nullptr);
    if (JxSucceeded(
            m_subscriber.CreateSubscription(pszREFER_EVENT, pszNO_ID, ISipNotifierSvc::uNO_EXPIRATION, true, nullptr)))
    {
        m_uReferWithoutId = m_uCurrentReferId;
    }
    if (ppPacket != nullptr)
    {
        *ppPacket = std::move(refer);
    }
    return resS_OK;
}

CEComPtr<ISipRequestContext> CSipReferrerSvc::CreateRequestContext(void* pOpaque, const CToken&)
{
    return m_referReqCtx ? CEComPtr<ISipRequestContext>() : m_referReqCtx = MakeRequestContext(pOpaque);
}

void CSipReferrerSvc::EndRequest()
{
    if (const CEComPtr<ISipRequestContext> ended = std::move(m_referReqCtx); ended)
    {
        ended->SetOwner(nullptr);
    }
}

void CSipReferrerSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                       CSipCoreEventList& rEvents)
{
    if (!rPacket.IsResponse() || &rReqCtx != m_referReqCtx.Get())
    {
        return;
    }
    if (rPacket.IsFinalResponse())
    {
        EndRequest();
        if (m_pMgr != nullptr && rPacket.GetStatusLine()->GetClass() > eSIP_STATUS_CLASS_SUCCESS)
        {
            EndSubscriptions(m_uCurrentReferId);
        }
    }
    rEvents.AddEvent(reinterpret_cast<void*>(uintptr_t{m_uCurrentReferId}), this, false);
}

void CSipReferrerSvc::CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rResponse)
{
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const CEComPtr<ISipUserAgentSvc> userAgent = GetFromContext<ISipUserAgentSvc>();
    if (eClass == eSIP_STATUS_CLASS_SUCCESS && JX_ASSERT(userAgent.Get() != nullptr) &&
        userAgent->GetState() == ISipUserAgentSvc::eINCOMPLETE)
    {
        userAgent->CompleteDialogData(rResponse);
    }
    if (m_pMgr == nullptr)
    {
        control->ClearClientEvents();
        return;
    }
    const auto pfnEvent = eClass == eSIP_STATUS_CLASS_PROVISIONAL ? &ISipReferrerMgr::EvReferRequestProgress
                          : eClass == eSIP_STATUS_CLASS_SUCCESS   ? &ISipReferrerMgr::EvReferRequestSuccess
                                                                  : &ISipReferrerMgr::EvReferRequestFailure;
    (m_pMgr->*pfnEvent)(*this, *control, static_cast<unsigned>(reinterpret_cast<uintptr_t>(pOpaqueEvent)), rResponse);
}

// Events of the subscriptions. Where there is one, a manager has sent its REFER.

void CSipReferrerSvc::EvProgress(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&,
                                 const CString& rstrId, const CSipPacket& rResponse)
{
    m_pMgr->EvSubscribeProgress(*this, rControl, FindRefer(rstrId), rResponse);
}

void CSipReferrerSvc::EvSuccess(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&,
                                const CString& rstrId, const CSipPacket& rResponse)
{
    m_pMgr->EvSubscribeSuccess(*this, rControl, FindRefer(rstrId), rResponse);
}

void CSipReferrerSvc::EvIntervalTooSmall(ISipSubscriberSvc&, ISipClientEventControl& rControl, uint32_t uMinimumSec,
                                         const CString&, const CString& rstrId, const CSipPacket& rResponse)
{
    m_pMgr->EvIntervalTooSmall(*this, rControl, uMinimumSec, FindRefer(rstrId), rResponse);
}

void CSipReferrerSvc::EvFailure(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&,
                                const CString& rstrId, const CSipPacket& rResponse)
{
    m_pMgr->EvSubscribeFailure(*this, rControl, FindRefer(rstrId), rResponse);
}

void CSipReferrerSvc::EvExpiring(ISipSubscriberSvc&, const CString&, const CString& rstrId)
{
    m_pMgr->EvExpiring(*this, FindRefer(rstrId));
}
void CSipReferrerSvc::EvExpired(ISipSubscriberSvc&, const CString&, const CString& rstrId)
{
    m_pMgr->EvExpired(*this, FindRefer(rstrId));
}

void CSipReferrerSvc::EvInvalidNotify(ISipSubscriberSvc&, void* pOpaque, const CSipPacket& rNotify, JxResult resReason)
{
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvInvalidNotify(*this, pOpaque, rNotify, resReason);
    }
}

void CSipReferrerSvc::EvTerminated(ISipSubscriberSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                                   const CString& rstrId, const CSipPacket& rNotify)
{
    EvNotified(rSvc, rControl, rstrEvent, rstrId, rNotify);
}

void CSipReferrerSvc::EvNotified(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&,
                                 const CString& rstrId, const CSipPacket& rNotify)
{
    const auto refuse = [&](uint16_t uCode, const char* pszReason, std::unique_ptr<CHeaderList> pHeaders,
                            JxResult resReason) {
        void* const pOpaque = rControl.GetOpaque();
        rControl.SendResponse(uCode, pszReason, std::move(pHeaders), nullptr);
        m_pMgr->EvInvalidNotify(*this, pOpaque, rNotify, resReason);
    };

    const unsigned uReferId = FindRefer(rstrId);
    if (uReferId >= m_vecstrIds.size())
    {
        refuse(481, "Subscription does not exist", nullptr, resFE_SIPUSERAGENT_UNKNOWN_SUBSCRIPTION);
        return;
    }
    SettleSubscription(uReferId, rstrId);

    if (!HasSipContentType(rNotify, pszFRAGMENT_TYPE, pszFRAGMENT_SUBTYPE))
    {
        auto pHeaders = std::make_unique<CHeaderList>();
        pHeaders->Insert(MakeSipAccept(pszFRAGMENT_TYPE, pszFRAGMENT_SUBTYPE));
        refuse(415, "Unsupported Media Type", std::move(pHeaders), resFE_SIPUSERAGENT_INVALID_CONTENT);
        return;
    }
    const CString strFragment = GetFragment(rNotify);
    const char* pc = strFragment.CStr();
    CSipStatusLine statusLine;
    if (JxFailed(statusLine.Parse(pc)))
    {
        refuse(400, "Missing status-line", nullptr, resFE_SIPUSERAGENT_INVALID_CONTENT);
        return;
    }
    CHeaderList headers; // The whole lines that are there.
    headers.AppendRawData(pc, strFragment.CStr() + strFragment.GetSize());
    headers.CommitRawDataList(nullptr);

    const ESipSubscriptionState eState = GetSipSubscriptionState(rNotify.GetHeaderList());
    m_pMgr->EvReferStatus(*this, rControl, uReferId,
                          eState == ESipSubscriptionState::eTERMINATED ? ISipReferrerMgr::eTERMINATED
                          : eState == ESipSubscriptionState::eACTIVE   ? ISipReferrerMgr::eACTIVE
                                                                       : ISipReferrerMgr::ePENDING,
                          statusLine, headers.IsEmpty() ? nullptr : &headers, rNotify);
}

} // namespace JxTech
