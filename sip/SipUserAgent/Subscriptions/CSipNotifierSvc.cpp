#include "SipUserAgent/Subscriptions/CSipNotifierSvc.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr const char* aszTERMINATION_REASONS[] = {"deactivated", "probation", "rejected",
                                                  "timeout",     "giveup",    "noresource"};

CString ToText(uint32_t uValue)
{
    CString strValue;
    strValue.Format(0, "%u", uValue);
    return strValue;
}

std::unique_ptr<CSipHeader> MakeState(const char* pszState)
{
    auto pState = std::make_unique<CSipHeader>(eHDR_SUBSCRIPTION_STATE);
    pState->GetValue() = pszState;
    return pState;
}

} // namespace

// Events

JxResult CSipNotifierSvc::AddEvent(const CString& rstrEvent, uint32_t uDefaultExpirationSec)
{
    return m_subscriptions.AddEvent(rstrEvent, {uDefaultExpirationSec});
}

JxResult CSipNotifierSvc::SetMinimumExpiration(const CString& rstrEvent, uint32_t uMinimumSec)
{
    SEventInfo* const pstEvent = m_subscriptions.FindEvent(rstrEvent);
    if (pstEvent == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>, "CSipNotifierSvc(%p)::SetMinimumExpiration-unknown event type",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    pstEvent->m_uMinimumExpirationSec = uMinimumSec;
    return resS_OK;
}

std::unique_ptr<CHeaderList> CSipNotifierSvc::MakeAllowEvents() const
{
    auto pHeaders = std::make_unique<CHeaderList>();
    for (const auto& [tokEvent, stInfo] : m_subscriptions.m_mapEvents)
    {
        auto pAllowEvents = std::make_unique<CSipHeader>(eHDR_ALLOW_EVENTS);
        pAllowEvents->GetValue() = tokEvent;
        pHeaders->Insert(std::move(pAllowEvents));
    }
    return pHeaders;
}

// Subscriptions

CSipNotifierSvc::SSubscription* CSipNotifierSvc::GetSubscription(const char* pszOperation, const CString& rstrEvent,
                                                                 const CString& rstrId) const
{
    SSubscription* const pstSubscription = m_subscriptions.Find(rstrEvent, rstrId);
    if (pstSubscription == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>, "CSipNotifierSvc(%p)::%s-subscription \"%s;%s\" does not exist",
                 this, pszOperation, rstrEvent.CStr(), rstrId.CStr());
    }
    return pstSubscription;
}

std::vector<std::pair<CString, CString>> CSipNotifierSvc::GetSubscriptions() const
{
    std::vector<std::pair<CString, CString>> vecNames;
    for (const auto& rpSubscription : m_subscriptions.m_vecpSubscriptions)
    {
        if (rpSubscription->m_uExpirationTimeMs != 0)
        {
            vecNames.emplace_back(rpSubscription->m_stName.m_tokEvent, rpSubscription->m_stName.m_strId);
        }
    }
    return vecNames;
}

JxResult CSipNotifierSvc::AddSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                          ESubscriptionType eType, SSubscription*& rpSubscription)
{
    if (!GetFromContext<ISipUserAgentSvc>())
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::AddSubscription-missing User-Agent service", this);
        return resFE_INVALID_STATE;
    }
    if (m_subscriptions.Find(rstrEvent, rstrId) != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::AddSubscription-Unable to add subscription for event=%s; id = %s", this,
                 rstrEvent.CStr(), rstrId.CStr());
        return resFE_INVALID_ARGUMENT;
    }
    rpSubscription =
        m_subscriptions.Add(*this, SSipSubscriptionName{CToken(CToken::eCS_SIP_HEADER, rstrEvent), rstrId}, eType);
    SetExpiration(*rpSubscription, uExpirationSec);
    return resS_OK;
}

JxResult CSipNotifierSvc::CreateSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                             ESubscriptionType eType)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>, "CSipNotifierSvc(%p)::CreateSubscription-uninitialized manager",
                 this);
        return resFE_INVALID_STATE;
    }
    const SEventInfo* const pstEvent = m_subscriptions.FindEvent(rstrEvent);
    if (pstEvent == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>, "CSipNotifierSvc(%p)::CreateSubscription-unknown event type",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    SSubscription* pstSubscription = nullptr;
    return AddSubscription(rstrEvent, rstrId, uExpirationSec != 0 ? uExpirationSec : pstEvent->m_uDefaultExpirationSec,
                           eType, pstSubscription);
}

JxResult CSipNotifierSvc::ExtendImplicitSubscription(const CString& rstrEvent, const CString& rstrId,
                                                     uint32_t uExpirationSec)
{
    SSubscription* const pstSubscription = GetSubscription("ExtendImplicitSubscription", rstrEvent, rstrId);
    if (pstSubscription == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (pstSubscription->m_eType != eIMPLICIT)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::ExtendImplicitSubscription-subscription \"%s;%s\" is not implicit", this,
                 rstrEvent.CStr(), rstrId.CStr());
        return resFE_INVALID_STATE;
    }
    SetExpiration(*pstSubscription,
                  uExpirationSec != 0 ? uExpirationSec : m_subscriptions.FindEvent(rstrEvent)->m_uDefaultExpirationSec);
    return resS_OK;
}

void CSipNotifierSvc::SetExpiration(SSubscription& rstSubscription, uint32_t uExpirationSec)
{
    if (uExpirationSec == 0)
    {
        rstSubscription.m_uExpirationTimeMs = 0;
        rstSubscription.m_timer.Stop();
        return;
    }
    if (rstSubscription.m_eType == ePERMANENT)
    {
        rstSubscription.m_uExpirationTimeMs = UINT64_MAX;
        return;
    }
    rstSubscription.m_uExpirationTimeMs = CTimer::GetSystemUpTimeMs() + uExpirationSec * uMS_PER_SECOND;
    JX_ASSERT(JxSucceeded(rstSubscription.m_timer.Start(uExpirationSec * uMS_PER_SECOND)));
}

uint32_t CSipNotifierSvc::GetRemainingSec(const SSubscription& rstSubscription)
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    const uint64_t uRemainingMs =
        rstSubscription.m_uExpirationTimeMs > uNowMs ? rstSubscription.m_uExpirationTimeMs - uNowMs : 0;
    // A second that has begun counts: what was granted just now may be announced whole.
    return static_cast<uint32_t>(
        std::min<uint64_t>((uRemainingMs + uMS_PER_SECOND - 1) / uMS_PER_SECOND, uNO_EXPIRATION));
}

void CSipNotifierSvc::OnTimer(SSubscription& rstSubscription)
{
    rstSubscription.m_uExpirationTimeMs = 0;
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvExpired(*this, rstSubscription.m_stName.m_tokEvent, rstSubscription.m_stName.m_strId);
    }
}

JxResult CSipNotifierSvc::ClearCoreSvc()
{
    m_pMgr = nullptr;
    for (const auto& rpSubscription : m_subscriptions.m_vecpSubscriptions)
    {
        rpSubscription->m_timer.Stop(); // A NOTIFY that is under way still goes its way.
    }
    return resS_OK;
}

// Notifying

JxResult CSipNotifierSvc::Notify(const CString& rstrEvent, const CString& rstrId, ESubscriptionState eState,
                                 uint32_t uExpirationSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                 std::unique_ptr<CSipMessageBody> pBody, std::unique_ptr<CGenParamList> pEventParams,
                                 CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (const JxResult res = ValidateSipUserAgent(GetSelf()); JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::Notify-can't get UserAgentSvc from the context", this);
        return res;
    }
    const SSubscription* const pstSubscription = m_subscriptions.Find(rstrEvent, rstrId);
    if (pstSubscription == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::Notify-subscription\"%s;%s\" does not exist", this, rstrEvent.CStr(),
                 rstrId.CStr());
        return resFE_INVALID_ARGUMENT;
    }
    const uint32_t uRemainingSec = GetRemainingSec(*pstSubscription);
    if (uRemainingSec == 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::Notify-subscription \"%s;%s\" is expired or terminated", this, rstrEvent.CStr(),
                 rstrId.CStr());
        return resFE_INVALID_STATE;
    }
    if (uExpirationSec > uRemainingSec)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::Notify-%u is higher than the remaining time to subscription \"%s;%s\"", this,
                 uExpirationSec, rstrEvent.CStr(), rstrId.CStr());
        return resFE_INVALID_ARGUMENT;
    }
    if (eState != eACTIVE && eState != ePENDING)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::Notify-%i is not a valid subscription state", this, eState);
        return resFE_INVALID_ARGUMENT;
    }
    std::unique_ptr<CSipHeader> pState = MakeState(eState == eACTIVE ? "active" : "pending");
    pState->SetParam("expires", ToText(uExpirationSec != 0 ? uExpirationSec : uRemainingSec));
    return SendNotify(*pstSubscription, std::move(pState), pOpaque, std::move(pExtraHeaders), std::move(pBody),
                      std::move(pEventParams), rTransaction);
}

JxResult CSipNotifierSvc::Terminate(const CString& rstrEvent, const CString& rstrId, ETerminationReason eReason,
                                    uint32_t uRetryAfterSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                    std::unique_ptr<CSipMessageBody> pBody, std::unique_ptr<CGenParamList> pEventParams,
                                    CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    const SSubscription* const pstSubscription = GetSubscription("Terminate", rstrEvent, rstrId);
    if (pstSubscription == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    std::unique_ptr<CSipHeader> pState = MakeState("terminated");
    if (eReason < std::size(aszTERMINATION_REASONS))
    {
        pState->SetParam("reason", aszTERMINATION_REASONS[eReason]);
    }
    if (uRetryAfterSec != 0)
    {
        pState->SetParam("retry-after", ToText(uRetryAfterSec));
    }
    return SendNotify(*pstSubscription, std::move(pState), pOpaque, std::move(pExtraHeaders), std::move(pBody),
                      std::move(pEventParams), rTransaction);
}

JxResult CSipNotifierSvc::SendNotify(const SSubscription& rstSubscription, std::unique_ptr<CSipHeader> pState,
                                     void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                     std::unique_ptr<CSipMessageBody> pBody,
                                     std::unique_ptr<CGenParamList> pEventParams,
                                     CEComPtr<ISipClientTransaction>& rTransaction)
{
    pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
    SetSipSubscriptionName(*pExtraHeaders, rstSubscription.m_stName, std::move(pEventParams));
    pExtraHeaders->ReplaceHeaderTypeWith(std::move(pState));
    ReplaceContactWithDummy(*pExtraHeaders);
    const JxResult res =
        SendRequest(pOpaque, CToken(CToken::eCS_SIP_HEADER, JxConvertSipMethod(eSIP_METHOD_NOTIFY)),
                    std::move(pExtraHeaders), std::move(pBody), nullptr, rTransaction, nullptr, nullptr, nullptr);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>,
                 "CSipNotifierSvc(%p)::SendNotifyHelper-unable to send NOTIFY request", this);
    }
    return res;
}

JxResult CSipNotifierSvc::SendRequest(void* pOpaque, const CToken& rtokMethod,
                                      std::unique_ptr<CHeaderList> pExtraHeaders,
                                      std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                                      CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                                      ISipForkedDialogGrouperMgr*, const CToken*)
{
    rTransaction.Reset();
    SSubscription* const pstSubscription =
        pExtraHeaders == nullptr ? nullptr : m_subscriptions.Find(GetSipSubscriptionName(*pExtraHeaders));
    if (!JX_ASSERT(pstSubscription != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (pstSubscription->m_reqCtx)
    {
        JxTrace2(nullptr, g_stSipNode<CSipNotifierSvc>, "CSipNotifierSvc(%p)::SendRequest-NOTIFY request pending",
                 this);
        return resFE_FAIL;
    }
    uint32_t uAnnouncedSec = 0;
    GetSipSubscriptionExpires(*pExtraHeaders, uAnnouncedSec);
    const JxResult res = CSipClientSvc::SendRequest(pOpaque, rtokMethod, std::move(pExtraHeaders), std::move(pBody),
                                                    pOpaqueService, rTransaction, ppPacket, nullptr, nullptr);
    if (JxSucceeded(res))
    {
        pstSubscription->m_uAnnouncedSec = uAnnouncedSec;
        JX_ASSERT(JxSucceeded(pstSubscription->m_reqCtx.QueryFrom(rTransaction.Get())));
    }
    return res;
}

void CSipNotifierSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                       CSipCoreEventList& rEvents)
{
    SSubscription* pstSubscription = nullptr; // Of a response.
    if (rPacket.IsResponse())
    {
        pstSubscription = m_subscriptions.Find(rReqCtx);
        if (pstSubscription == nullptr)
        {
            return;
        }
        if (rPacket.IsFinalResponse())
        {
            EndRequest(*pstSubscription, rPacket.GetStatusLine()->GetClass());
        }
    }
    rEvents.AddEvent(pstSubscription, this, false);
}

void CSipNotifierSvc::EndRequest(SSubscription& rstSubscription, ESipStatusClass eClass)
{
    const CEComPtr<ISipRequestContext> ended = std::move(rstSubscription.m_reqCtx);
    ended->SetOwner(nullptr);
    if (eClass != eSIP_STATUS_CLASS_SUCCESS)
    {
        return;
    }
    if (rstSubscription.m_uAnnouncedSec == 0)
    {
        SetExpiration(rstSubscription, 0);
        if (std::exchange(rstSubscription.m_bUsageEstablished, false))
        {
            EndSipDialogUsage(GetSelf());
        }
    }
    else if (rstSubscription.m_uExpirationTimeMs != 0 && m_pMgr != nullptr) // It may have ended since the NOTIFY.
    {
        SetExpiration(rstSubscription, rstSubscription.m_uAnnouncedSec);
    }
}

void CSipNotifierSvc::CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        OnSubscribe(*GetSipEventControl<ISipServerEventControl>(rReqCtx), rPacket);
    }
    else
    {
        OnResponse(*GetSipEventControl<ISipClientEventControl>(rReqCtx), *static_cast<SSubscription*>(pOpaqueEvent),
                   rPacket);
    }
}

void CSipNotifierSvc::OnResponse(ISipClientEventControl& rControl, const SSubscription& rstSubscription,
                                 const CSipPacket& rResponse)
{
    if (m_pMgr == nullptr)
    {
        rControl.ClearClientEvents();
        return;
    }
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    const auto pfnEvent = eClass == eSIP_STATUS_CLASS_PROVISIONAL ? &ISipNotifierMgr::EvNotifyProgress
                          : eClass == eSIP_STATUS_CLASS_SUCCESS   ? &ISipNotifierMgr::EvNotifySuccess
                                                                  : &ISipNotifierMgr::EvNotifyFailure;
    (m_pMgr->*pfnEvent)(*this, rControl, rstSubscription.m_stName.m_tokEvent, rstSubscription.m_stName.m_strId,
                        rResponse);
}

// Being subscribed to

ESipOwnerConfidenceLevel CSipNotifierSvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    if (!rPacket.IsRequest(eSIP_METHOD_SUBSCRIBE))
    {
        return eUNABLE;
    }
    const bool bKnown =
        m_subscriptions.FindEvent(GetSipSubscriptionName(rPacket.GetHeaderList()).m_tokEvent) != nullptr;
    return bKnown ? eEXPECTED : ms_bIgnoreUnknownEvents ? eUNABLE : eEXPECTED_ERROR;
}

void CSipNotifierSvc::OnSubscribe(ISipServerEventControl& rControl, const CSipPacket& rSubscribe)
{
    if (m_pMgr == nullptr)
    {
        rControl.SendResponse(500, "Internal Server Error", nullptr, nullptr);
        return;
    }
    const auto refuse = [&](uint16_t uCode, const char* pszReason, std::unique_ptr<CHeaderList> pHeaders,
                            JxResult resReason) {
        void* const pOpaque = rControl.GetOpaque();
        rControl.SendResponse(uCode, pszReason, std::move(pHeaders), nullptr);
        m_pMgr->EvInvalidSubscribe(*this, pOpaque, rSubscribe, resReason);
    };

    const SSipSubscriptionName stName = GetSipSubscriptionName(rSubscribe.GetHeaderList());
    const SEventInfo* const pstEvent = m_subscriptions.FindEvent(stName.m_tokEvent);
    if (pstEvent == nullptr)
    {
        refuse(489, "Bad Event", MakeAllowEvents(), resFE_SIPUSERAGENT_BAD_EVENT);
        return;
    }
    const SSubscription* const pstSubscription = m_subscriptions.Find(stName);
    if (pstSubscription != nullptr && pstSubscription->m_uExpirationTimeMs == 0)
    {
        refuse(481, "Subscription Does Not Exist", nullptr, resFE_SIPUSERAGENT_SUBSCRIPTION_NOT_ACTIVE);
        return;
    }

    uint32_t uExpirationSec = pstEvent->m_uDefaultExpirationSec;
    GetSipSeconds(rSubscribe.GetHeaderList(), eHDR_EXPIRES, uExpirationSec);
    if (uExpirationSec != 0 && uExpirationSec < pstEvent->m_uMinimumExpirationSec)
    {
        auto pHeaders = std::make_unique<CHeaderList>();
        SetSipSeconds(*pHeaders, eHDR_MIN_EXPIRES, pstEvent->m_uMinimumExpirationSec);
        refuse(423, "Interval Too Brief", std::move(pHeaders), resFE_SIPUSERAGENT_INTERVAL_TOO_BRIEF);
        return;
    }

    if (uExpirationSec != 0)
    {
        const auto pfnEvent =
            pstSubscription != nullptr ? &ISipNotifierMgr::EvRefreshed : &ISipNotifierMgr::EvSubscribed;
        (m_pMgr->*pfnEvent)(*this, rControl, stName.m_tokEvent, stName.m_strId, uExpirationSec, rSubscribe);
    }
    else
    {
        const auto pfnEvent =
            pstSubscription != nullptr ? &ISipNotifierMgr::EvUnsubscribed : &ISipNotifierMgr::EvFetched;
        (m_pMgr->*pfnEvent)(*this, rControl, stName.m_tokEvent, stName.m_strId, rSubscribe);
    }
}

JxResult CSipNotifierSvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rSubscribe, uint16_t uStatusCode,
                                       const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                                       std::unique_ptr<CSipMessageBody> pBody)
{
    // Only for an event that is known; other subscriptions are refused.
    const SEventInfo* const pstEvent =
        m_subscriptions.FindEvent(GetSipSubscriptionName(rSubscribe.GetHeaderList()).m_tokEvent);
    const bool bAccepted = JxGetSipStatusClass(uStatusCode) == eSIP_STATUS_CLASS_SUCCESS && pstEvent != nullptr;
    uint32_t uExpirationSec = 0;
    if (bAccepted)
    {
        pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
        if (!GetSipSeconds(*pExtraHeaders, eHDR_EXPIRES, uExpirationSec))
        {
            uExpirationSec = pstEvent->m_uDefaultExpirationSec;
            GetSipSeconds(rSubscribe.GetHeaderList(), eHDR_EXPIRES, uExpirationSec);
            SetSipSeconds(*pExtraHeaders, eHDR_EXPIRES, uExpirationSec);
        }
    }
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rSubscribe, uStatusCode, pszReason == nullptr ? "" : pszReason,
                               bAccepted ? CSipPacket::eCOPY_RECORD_ROUTE : CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    if (bAccepted)
    {
        AddSipContact(GetSelf(), *response);
    }
    const JxResult res = SendAnswer(rReqCtx, rSubscribe, *response);
    if (JxSucceeded(res) && bAccepted)
    {
        OnSubscribeAccepted(rSubscribe, *response, uExpirationSec);
    }
    return res;
}

void CSipNotifierSvc::OnSubscribeAccepted(const CSipPacket& rSubscribe, const CSipPacket& rResponse,
                                          uint32_t uExpirationSec)
{
    const SSipSubscriptionName stName = GetSipSubscriptionName(rSubscribe.GetHeaderList());
    SSubscription* pstSubscription = m_subscriptions.Find(stName);
    if (pstSubscription != nullptr)
    {
        SetExpiration(*pstSubscription, uExpirationSec);
    }
    else if (JxFailed(AddSubscription(stName.m_tokEvent, stName.m_strId, uExpirationSec, eEXPLICIT, pstSubscription)))
    {
        return;
    }
    const CEComPtr<ISipUserAgentSvc> userAgent = GetFromContext<ISipUserAgentSvc>();
    if (!pstSubscription->m_bUsageEstablished && JX_ASSERT(userAgent.Get() != nullptr))
    {
        pstSubscription->m_bUsageEstablished = JxSucceeded(userAgent->Establish(rResponse, ESipDirection::eSENT));
    }
    SetTargetFromContact(GetSelf(), rSubscribe);
}

} // namespace JxTech
