#include "SipUserAgent/Subscriptions/CSipSubscriberSvc.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"

#include <algorithm>

namespace JxTech
{

// Events

JxResult CSipSubscriberSvc::AddEventType(const CString& rstrEvent, uint32_t uDefaultExpirationSec)
{
    return m_subscriptions.AddEvent(rstrEvent, {uDefaultExpirationSec});
}

JxResult CSipSubscriberSvc::SetMinimumExpiration(const CString& rstrEvent, uint32_t uThresholdSec, bool bAtMostHalf)
{
    SEventInfo* const pstEvent = m_subscriptions.FindEvent(rstrEvent);
    if (pstEvent == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::SetMinimumExpiration-unknown event type", this);
        return resFE_INVALID_ARGUMENT;
    }
    pstEvent->m_uExpiringThresholdMs = uThresholdSec * uMS_PER_SECOND;
    m_bHalfExpirationThreshold = bAtMostHalf;
    return resS_OK;
}

// Subscriptions

bool CSipSubscriberSvc::IsSubscribed(const CString& rstrEvent, const CString& rstrId) const
{
    const SSubscription* const pstSubscription = m_subscriptions.Find(rstrEvent, rstrId);
    return pstSubscription != nullptr && pstSubscription->m_timer.IsRunning() &&
           !pstSubscription->m_bWaitingFinalNotify;
}

JxResult CSipSubscriberSvc::AddSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                            bool bSendsSubscribe, std::unique_ptr<CGenParamList> pEventParams,
                                            SSubscription*& rpSubscription)
{
    if (!GetFromContext<ISipUserAgentSvc>())
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::AddSubscription-missing User-Agent service", this);
        return resFE_INVALID_STATE;
    }
    const SEventInfo* const pstEvent = m_subscriptions.FindEvent(rstrEvent);
    if (pstEvent == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::AddSubscription-Unable to add subscription: unknown event: %s", this,
                 rstrEvent.CStr());
        return resFE_INVALID_ARGUMENT;
    }

    rpSubscription = m_subscriptions.Find(rstrEvent, rstrId);
    if (rpSubscription == nullptr)
    {
        rpSubscription =
            m_subscriptions.Add(*this, SSipSubscriptionName{CToken(CToken::eCS_SIP_HEADER, rstrEvent), rstrId});
        rpSubscription->m_bSendsSubscribe = bSendsSubscribe;
        rpSubscription->m_pEventParams = std::move(pEventParams);
        rpSubscription->m_uExpiringThresholdMs = pstEvent->m_uExpiringThresholdMs;
    }
    else if (rpSubscription->m_timer.IsRunning() ||
             (rpSubscription->m_bNotifyAccepted &&
              (!rstrId.IsEmpty() || rpSubscription->m_eDialogState != EDialogState::eNOT_IN_DIALOG)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::AddSubscription-Unable to add subscription for id = %s", this, rstrId.CStr());
        return resFE_INVALID_ARGUMENT;
    }
    Activate(*rpSubscription, uExpirationSec != 0 ? uExpirationSec : pstEvent->m_uDefaultExpirationSec);
    return resS_OK;
}

void CSipSubscriberSvc::Activate(SSubscription& rstSubscription, uint32_t uExpirationSec)
{
    rstSubscription.m_bNotifyAccepted = false;
    rstSubscription.m_bWaitingFinalNotify = false;
    if (rstSubscription.m_eDialogState == EDialogState::eNOT_IN_DIALOG)
    {
        const CEComPtr<ISipUserAgentSvc> userAgent = GetFromContext<ISipUserAgentSvc>();
        if (JX_ASSERT(userAgent.Get() != nullptr))
        {
            userAgent->EstablishForSentRequest();
            rstSubscription.m_eDialogState = EDialogState::eDIALOG_PENDING;
        }
    }
    ResetExpiration(rstSubscription, uExpirationSec * uMS_PER_SECOND);
}

void CSipSubscriberSvc::ResetExpiration(SSubscription& rstSubscription, uint64_t uDelayMs)
{
    const uint64_t uThresholdMs = rstSubscription.m_uExpiringThresholdMs;
    rstSubscription.m_uExpirationTimeMs = CTimer::GetSystemUpTimeMs() + uDelayMs;
    rstSubscription.m_bExpiringPhase = uThresholdMs != 0 && uDelayMs > uThresholdMs;
    JX_ASSERT(JxSucceeded(
        rstSubscription.m_timer.Start(rstSubscription.m_bExpiringPhase ? uDelayMs - uThresholdMs : uDelayMs)));
}

void CSipSubscriberSvc::LeaveDialog(SSubscription& rstSubscription)
{
    if (std::exchange(rstSubscription.m_eDialogState, EDialogState::eNOT_IN_DIALOG) != EDialogState::eNOT_IN_DIALOG)
    {
        EndSipDialogUsage(GetSelf());
    }
}

void CSipSubscriberSvc::CompleteDialog(SSubscription& rstSubscription, const CSipPacket& rReceived)
{
    const CEComPtr<ISipUserAgentSvc> userAgent = GetFromContext<ISipUserAgentSvc>();
    if (rstSubscription.m_eDialogState == EDialogState::eDIALOG_PENDING && JX_ASSERT(userAgent.Get() != nullptr))
    {
        userAgent->CompleteDialogData(rReceived);
        rstSubscription.m_eDialogState = EDialogState::eIN_DIALOG;
    }
}

void CSipSubscriberSvc::OnTimer(SSubscription& rstSubscription)
{
    // The manager may give the context up, and the subscription with it.
    const SSipSubscriptionName stName = rstSubscription.m_stName;
    if (std::exchange(rstSubscription.m_bExpiringPhase, false))
    {
        JX_ASSERT(JxSucceeded(rstSubscription.m_timer.Start(rstSubscription.m_uExpiringThresholdMs)));
        m_pMgr->EvExpiring(*this, stName.m_tokEvent, stName.m_strId);
        return;
    }
    LeaveDialog(rstSubscription);
    m_pMgr->EvExpired(*this, stName.m_tokEvent, stName.m_strId);
}

JxResult CSipSubscriberSvc::CreateSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                               bool bSendsSubscribe, std::unique_ptr<CGenParamList> pEventParams)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::CreateSubscription-uninitialized manager", this);
        return resFE_INVALID_STATE;
    }
    SSubscription* pstSubscription = nullptr;
    return AddSubscription(rstrEvent, rstrId, uExpirationSec, bSendsSubscribe, std::move(pEventParams),
                           pstSubscription);
}

JxResult CSipSubscriberSvc::AbortSubscription(const CString& rstrEvent, const CString& rstrId)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>, "CSipSubscriberSvc(%p)::AbortSubscription-manager is not set",
                 this);
        return resFE_INVALID_STATE;
    }
    SSubscription* const pstSubscription = m_subscriptions.Find(rstrEvent, rstrId);
    if (pstSubscription == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::AbortSubscription-Subscription \"%s;%s\" does not exist", this,
                 rstrEvent.CStr(), rstrId.CStr());
        return resFE_INVALID_ARGUMENT;
    }
    if (!pstSubscription->m_timer.IsRunning())
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::AbortSubscription-Subscription \"%s;%s\" is already terminated", this,
                 rstrEvent.CStr(), rstrId.CStr());
        return resFE_INVALID_STATE;
    }
    pstSubscription->m_timer.Stop();
    LeaveDialog(*pstSubscription);
    return resS_OK;
}

JxResult CSipSubscriberSvc::ClearCoreSvc()
{
    m_pMgr = nullptr;
    for (const auto& rpSubscription : std::exchange(m_subscriptions.m_vecpSubscriptions, {}))
    {
        if (rpSubscription->m_reqCtx)
        {
            rpSubscription->m_reqCtx->SetOwner(nullptr);
        }
    }
    return resS_OK;
}

// Sending

JxResult CSipSubscriberSvc::CheckReadyToSend(const char* pszOperation)
{
    if (const JxResult res = ValidateSipUserAgent(GetSelf()); JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::%s-User agent incorrectly configured.", this, pszOperation);
        return res;
    }
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>, "CSipSubscriberSvc(%p)::%s-Manager is not set", this,
                 pszOperation);
        return resFE_INVALID_STATE;
    }
    return resS_OK;
}

JxResult CSipSubscriberSvc::FindActive(const char* pszOperation, const CString& rstrEvent, const CString& rstrId,
                                       SSubscription*& rpSubscription) const
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>, "CSipSubscriberSvc(%p)::%s-Manager is not set", this,
                 pszOperation);
        return resFE_INVALID_STATE;
    }
    rpSubscription = m_subscriptions.Find(rstrEvent, rstrId);
    if (rpSubscription == nullptr || !IsSubscribed(rstrEvent, rstrId))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>, "CSipSubscriberSvc(%p)::%s-subscription \"%s;%s\" %s", this,
                 pszOperation, rstrEvent.CStr(), rstrId.CStr(),
                 rpSubscription == nullptr ? "does not exist" : "is not active");
        return resFE_INVALID_ARGUMENT;
    }
    return resS_OK;
}

JxResult CSipSubscriberSvc::Subscribe(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                      void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                      std::unique_ptr<CSipMessageBody> pBody,
                                      std::unique_ptr<CGenParamList> pEventParams,
                                      CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    SSubscription* pstSubscription = nullptr;
    JxResult res = CheckReadyToSend("Subscribe");
    res = JxFailed(res)
              ? res
              : AddSubscription(rstrEvent, rstrId, uExpirationSec, true, std::move(pEventParams), pstSubscription);
    if (JxFailed(res))
    {
        return res;
    }
    return SendSubscribe(*pstSubscription, uExpirationSec != 0 ? std::optional(uExpirationSec) : std::nullopt, pOpaque,
                         std::move(pExtraHeaders), std::move(pBody), rTransaction);
}

JxResult CSipSubscriberSvc::Fetch(const CString& rstrEvent, const CString& rstrId, void* pOpaque,
                                  std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                  std::unique_ptr<CGenParamList> pEventParams,
                                  CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    SSubscription* pstSubscription = nullptr;
    JxResult res = CheckReadyToSend("Fetch");
    res = JxFailed(res) ? res : AddSubscription(rstrEvent, rstrId, 0, true, std::move(pEventParams), pstSubscription);
    if (JxFailed(res))
    {
        return res;
    }
    pstSubscription->m_timer.Stop();
    return SendSubscribe(*pstSubscription, 0, pOpaque, std::move(pExtraHeaders), std::move(pBody), rTransaction);
}

JxResult CSipSubscriberSvc::Refresh(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                    void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                    std::unique_ptr<CSipMessageBody> pBody, std::unique_ptr<CGenParamList> pEventParams,
                                    CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    SSubscription* pstSubscription = nullptr;
    if (const JxResult res = FindActive("Refresh", rstrEvent, rstrId, pstSubscription); JxFailed(res))
    {
        return res;
    }
    if (uExpirationSec == 0)
    {
        uExpirationSec = m_subscriptions.FindEvent(rstrEvent)->m_uDefaultExpirationSec;
    }
    if (!pstSubscription->m_bSendsSubscribe)
    {
        ResetExpiration(*pstSubscription, uExpirationSec * uMS_PER_SECOND);
        return resS_OK;
    }
    if (pEventParams != nullptr)
    {
        pstSubscription->m_pEventParams = pEventParams->IsEmpty() ? nullptr : std::move(pEventParams);
    }
    return SendSubscribe(*pstSubscription, uExpirationSec, pOpaque, std::move(pExtraHeaders), std::move(pBody),
                         rTransaction);
}

JxResult CSipSubscriberSvc::Terminate(const CString& rstrEvent, const CString& rstrId, void* pOpaque,
                                      std::unique_ptr<CHeaderList> pExtraHeaders,
                                      std::unique_ptr<CSipMessageBody> pBody,
                                      CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    SSubscription* pstSubscription = nullptr;
    if (const JxResult res = FindActive("Terminate", rstrEvent, rstrId, pstSubscription); JxFailed(res))
    {
        return res;
    }
    pstSubscription->m_timer.Stop();
    if (!pstSubscription->m_bSendsSubscribe)
    {
        LeaveDialog(*pstSubscription);
        return resS_OK;
    }
    return SendSubscribe(*pstSubscription, 0, pOpaque, std::move(pExtraHeaders), std::move(pBody), rTransaction);
}

JxResult CSipSubscriberSvc::SendSubscribe(SSubscription& rstSubscription, std::optional<uint32_t> uExpirationSec,
                                          void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                          std::unique_ptr<CSipMessageBody> pBody,
                                          CEComPtr<ISipClientTransaction>& rTransaction)
{
    pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
    const CGenParamList* const pParams = rstSubscription.m_pEventParams.get();
    SetSipSubscriptionName(*pExtraHeaders, rstSubscription.m_stName,
                           pParams == nullptr ? nullptr : std::make_unique<CGenParamList>(*pParams));
    if (uExpirationSec)
    {
        SetSipSeconds(*pExtraHeaders, eHDR_EXPIRES, *uExpirationSec);
    }
    ReplaceContactWithDummy(*pExtraHeaders);
    const JxResult res =
        SendRequest(pOpaque, CToken(CToken::eCS_SIP_HEADER, JxConvertSipMethod(eSIP_METHOD_SUBSCRIBE)),
                    std::move(pExtraHeaders), std::move(pBody), nullptr, rTransaction, nullptr, nullptr, nullptr);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::SendSubscribeHelper-unable to send SUBSCRIBE request", this);
        if (!rstSubscription.m_timer.IsRunning() && !rstSubscription.m_reqCtx)
        {
            LeaveDialog(rstSubscription); // Nothing else would end it.
        }
    }
    return res;
}

JxResult CSipSubscriberSvc::SendRequest(void* pOpaque, const CToken& rtokMethod,
                                        std::unique_ptr<CHeaderList> pExtraHeaders,
                                        std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                                        CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                                        ISipForkedDialogGrouperMgr*, const CToken*)
{
    rTransaction.Reset();
    SSubscription* const pstSubscription =
        pExtraHeaders == nullptr ? nullptr : m_subscriptions.Find(GetSipSubscriptionName(*pExtraHeaders));
    if (pstSubscription == nullptr)
    {
        return resFE_INVALID_STATE; // The context was cleared meanwhile.
    }
    if (pstSubscription->m_reqCtx)
    {
        JxTrace2(nullptr, g_stSipNode<CSipSubscriberSvc>,
                 "CSipSubscriberSvc(%p)::SendRequest-SUBSCRIBE request pending", this);
        return resFE_FAIL;
    }

    uint32_t uExpirationSec = m_subscriptions.FindEvent(pstSubscription->m_stName.m_tokEvent)->m_uDefaultExpirationSec;
    GetSipSeconds(*pExtraHeaders, eHDR_EXPIRES, uExpirationSec);
    pstSubscription->m_uRequestedExpirationSec = uExpirationSec;
    if (uExpirationSec != 0 && !pstSubscription->m_timer.IsRunning())
    {
        Activate(*pstSubscription, uExpirationSec); // The refusal of a former request has ended it.
    }

    const JxResult res = CSipClientSvc::SendRequest(pOpaque, rtokMethod, std::move(pExtraHeaders), std::move(pBody),
                                                    pOpaqueService, rTransaction, ppPacket, nullptr, nullptr);
    if (JxSucceeded(res))
    {
        JX_ASSERT(JxSucceeded(pstSubscription->m_reqCtx.QueryFrom(rTransaction.Get())));
    }
    return res;
}

// Responses

void CSipSubscriberSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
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
            EndRequest(*pstSubscription);
        }
    }
    rEvents.AddEvent(pstSubscription, this, false);
}

void CSipSubscriberSvc::EndRequest(SSubscription& rstSubscription)
{
    const CEComPtr<ISipRequestContext> ended = std::move(rstSubscription.m_reqCtx);
    ended->SetOwner(nullptr);
    if (!rstSubscription.m_timer.IsRunning())
    {
        ResetExpiration(rstSubscription, CSipTransaction::ms_uTimeoutTimerMs);
        rstSubscription.m_bWaitingFinalNotify = true;
    }
}

void CSipSubscriberSvc::CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        OnNotify(*GetSipEventControl<ISipServerEventControl>(rReqCtx), rPacket);
        return;
    }
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    if (m_pMgr == nullptr)
    {
        control->ClearClientEvents(); // The subscription is gone too.
        return;
    }
    OnResponse(*control, *static_cast<SSubscription*>(pOpaqueEvent), rPacket);
}

void CSipSubscriberSvc::OnResponse(ISipClientEventControl& rControl, SSubscription& rstSubscription,
                                   const CSipPacket& rResponse)
{
    const SSipSubscriptionName stName = rstSubscription.m_stName;
    const CString& rstrEvent = stName.m_tokEvent;
    const ESipStatusClass eClass = rResponse.GetStatusLine()->GetClass();
    if (eClass == eSIP_STATUS_CLASS_PROVISIONAL)
    {
        m_pMgr->EvProgress(*this, rControl, rstrEvent, stName.m_strId, rResponse);
        return;
    }
    if (eClass == eSIP_STATUS_CLASS_SUCCESS)
    {
        OnSuccess(rstSubscription, rResponse);
        m_pMgr->EvSuccess(*this, rControl, rstrEvent, stName.m_strId, rResponse);
        return;
    }

    // What the peer has accepted before lasts until its end.
    if (rstSubscription.m_eDialogState != EDialogState::eIN_DIALOG)
    {
        rstSubscription.m_timer.Stop();
        LeaveDialog(rstSubscription);
    }
    uint32_t uMinimumSec = 0;
    if (RaiseExpiration(rControl, rstSubscription, rResponse, uMinimumSec))
    {
        m_pMgr->EvIntervalTooSmall(*this, rControl, uMinimumSec, rstrEvent, stName.m_strId, rResponse);
        return;
    }
    m_pMgr->EvFailure(*this, rControl, rstrEvent, stName.m_strId, rResponse);
}

void CSipSubscriberSvc::OnSuccess(SSubscription& rstSubscription, const CSipPacket& rResponse)
{
    uint32_t uGrantedSec = 0;
    if (!rstSubscription.m_bWaitingFinalNotify && GetSipSeconds(rResponse.GetHeaderList(), eHDR_EXPIRES, uGrantedSec) &&
        uGrantedSec != 0)
    {
        const uint64_t uGrantedMs = std::min(uGrantedSec, rstSubscription.m_uRequestedExpirationSec) * uMS_PER_SECOND;
        if (m_bHalfExpirationThreshold)
        {
            rstSubscription.m_uExpiringThresholdMs = std::min(rstSubscription.m_uExpiringThresholdMs, uGrantedMs / 2);
        }
        ResetExpiration(rstSubscription, uGrantedMs);
    }
    SetTargetFromContact(GetSelf(), rResponse);
    CompleteDialog(rstSubscription, rResponse);
}

// The same request, sent again, then asks for what the peer wants. False: it did already, or the peer has said nothing.
bool CSipSubscriberSvc::RaiseExpiration(ISipClientEventControl& rControl, const SSubscription& rstSubscription,
                                        const CSipPacket& rResponse, uint32_t& ruMinimumSec)
{
    constexpr uint16_t uINTERVAL_TOO_BRIEF = 423;
    std::unique_ptr<CHeaderList> pExtraHeaders;
    if (rResponse.GetStatusLine()->GetCode() != uINTERVAL_TOO_BRIEF ||
        !GetSipSeconds(rResponse.GetHeaderList(), eHDR_MIN_EXPIRES, ruMinimumSec) ||
        ruMinimumSec <= rstSubscription.m_uRequestedExpirationSec ||
        JxFailed(rControl.RemoveReIssueExtraHeaders(&pExtraHeaders)) || pExtraHeaders == nullptr)
    {
        return false;
    }
    SetSipSeconds(*pExtraHeaders, eHDR_EXPIRES, ruMinimumSec);
    return JxSucceeded(rControl.OverrideReIssueExtraHeaders(std::move(pExtraHeaders)));
}

// Notifications

ESipOwnerConfidenceLevel CSipSubscriberSvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    if (!rPacket.IsRequest(eSIP_METHOD_NOTIFY))
    {
        return eUNABLE;
    }
    return m_subscriptions.Find(GetSipSubscriptionName(rPacket.GetHeaderList())) != nullptr ? eEXPECTED
                                                                                            : eEXPECTED_ERROR;
}

void CSipSubscriberSvc::OnNotify(ISipServerEventControl& rControl, const CSipPacket& rNotify)
{
    if (m_pMgr == nullptr)
    {
        rControl.SendResponse(500, "Internal Server Error", nullptr, nullptr);
        return;
    }
    const auto refuse = [&](uint16_t uCode, const char* pszReason, JxResult resReason) {
        void* const pOpaque = rControl.GetOpaque();
        rControl.SendResponse(uCode, pszReason, nullptr, nullptr);
        m_pMgr->EvInvalidNotify(*this, pOpaque, rNotify, resReason);
    };

    const SSipSubscriptionName stName = GetSipSubscriptionName(rNotify.GetHeaderList());
    if (m_subscriptions.FindEvent(stName.m_tokEvent) == nullptr)
    {
        refuse(489, "Bad Event", resFE_SIPUSERAGENT_BAD_EVENT);
        return;
    }
    SSubscription* const pstSubscription = m_subscriptions.Find(stName);
    if (pstSubscription == nullptr)
    {
        refuse(481, "Subscription does not exist", resFE_SIPUSERAGENT_UNKNOWN_SUBSCRIPTION);
        return;
    }
    CompleteDialog(*pstSubscription, rNotify);

    const ESipSubscriptionState eState = GetSipSubscriptionState(rNotify.GetHeaderList());
    if (eState == ESipSubscriptionState::eMISSING)
    {
        refuse(400, "Missing Subscription-State Header", resFE_SIPUSERAGENT_MISSING_HEADER);
    }
    else if (eState == ESipSubscriptionState::eTERMINATED)
    {
        m_pMgr->EvTerminated(*this, rControl, stName.m_tokEvent, stName.m_strId, rNotify);
    }
    else if (!pstSubscription->m_timer.IsRunning())
    {
        refuse(481, "Subscription does not exist", resFE_SIPUSERAGENT_SUBSCRIPTION_NOT_ACTIVE);
    }
    else if (pstSubscription->m_bWaitingFinalNotify)
    {
        rControl.SendResponse(481, nullptr, nullptr, nullptr);
    }
    else
    {
        m_pMgr->EvNotified(*this, rControl, stName.m_tokEvent, stName.m_strId, rNotify);
    }
}

JxResult CSipSubscriberSvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rNotify, uint16_t uStatusCode,
                                         const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                                         std::unique_ptr<CSipMessageBody> pBody)
{
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rNotify, uStatusCode, pszReason == nullptr ? "" : pszReason,
                               CSipPacket::eDONT_COPY_RECORD_ROUTE, std::move(pExtraHeaders), std::move(pBody));
    const JxResult res = SendAnswer(rReqCtx, rNotify, *response);
    if (SSubscription* const pstSubscription = m_subscriptions.Find(GetSipSubscriptionName(rNotify.GetHeaderList()));
        pstSubscription != nullptr && response->IsFinalResponse())
    {
        OnNotifyAnswered(*pstSubscription, rNotify, response->GetStatusLine()->GetClass());
    }
    return res;
}

void CSipSubscriberSvc::OnNotifyAnswered(SSubscription& rstSubscription, const CSipPacket& rNotify,
                                         ESipStatusClass eClass)
{
    if (eClass == eSIP_STATUS_CLASS_SUCCESS)
    {
        SetTargetFromContact(GetSelf(), rNotify);
        rstSubscription.m_bNotifyAccepted = true;

        uint32_t uExpiresSec = 0;
        if (GetSipSubscriptionState(rNotify.GetHeaderList()) == ESipSubscriptionState::eTERMINATED)
        {
            rstSubscription.m_timer.Stop();
        }
        else if (rstSubscription.m_timer.IsRunning() &&
                 GetSipSubscriptionExpires(rNotify.GetHeaderList(), uExpiresSec) &&
                 CTimer::GetSystemUpTimeMs() + uExpiresSec * uMS_PER_SECOND < rstSubscription.m_uExpirationTimeMs)
        {
            ResetExpiration(rstSubscription, uExpiresSec * uMS_PER_SECOND); // Never the other way.
        }
    }
    else if (rstSubscription.m_reqCtx)
    {
        if (rstSubscription.m_eDialogState == EDialogState::eIN_DIALOG)
        {
            rstSubscription.m_eDialogState = EDialogState::eDIALOG_PENDING;
        }
        return;
    }
    if (!rstSubscription.m_timer.IsRunning())
    {
        LeaveDialog(rstSubscription);
    }
}

} // namespace JxTech
