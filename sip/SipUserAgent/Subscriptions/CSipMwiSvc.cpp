#include "SipUserAgent/Subscriptions/CSipMwiSvc.h"

#include "SipUserAgent/SipUserAgentResults.h"

namespace JxTech
{

namespace
{

constexpr const char* pszEVENT = "message-summary";
constexpr const char* pszCONTENT_TYPE = "application";
constexpr const char* pszCONTENT_SUBTYPE = "simple-message-summary";
constexpr uint32_t uDEFAULT_EXPIRATION_SEC = 3600;
constexpr uint32_t uDEFAULT_THRESHOLD_SEC = 60;
constexpr uint16_t uNO_SUBSCRIPTION = 481;

std::unique_ptr<CHeaderList> WithAccept(std::unique_ptr<CHeaderList> pHeaders)
{
    pHeaders = pHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pHeaders);
    pHeaders->ReplaceHeaderTypeWith(MakeSipAccept(pszCONTENT_TYPE, pszCONTENT_SUBTYPE));
    return pHeaders;
}

JxResult ToResult(JxResult res)
{
    return JxFailed(res) && res != resFE_SIPCORE_PACKET_UPDATE_FAILED ? resFE_FAIL : res;
}

} // namespace

CSipMwiSvc::CSipMwiSvc(IEComUnknown* pOuterIEComUnknown) : CSipManagedSvc(pOuterIEComUnknown)
{
    m_subscriber.AddEventType(pszEVENT, uDEFAULT_EXPIRATION_SEC);
    m_subscriber.SetMinimumExpiration(pszEVENT, uDEFAULT_THRESHOLD_SEC, false);
    m_subscriber.SetManager(this);
}

JxResult CSipMwiSvc::SetMinimumExpiration(uint32_t uThresholdSec, bool bAtMostHalf)
{
    return m_subscriber.SetMinimumExpiration(pszEVENT, uThresholdSec, bAtMostHalf);
}

JxResult CSipMwiSvc::ClearCoreSvc()
{
    CSipManagedSvc::ClearCoreSvc();
    return m_subscriber.ClearCoreSvc();
}

JxResult CSipMwiSvc::Subscribe(uint32_t uExpirationSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                               CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (m_pMgr == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    pExtraHeaders = WithAccept(std::move(pExtraHeaders));
    if (m_subscriber.IsSubscribed(pszEVENT, pszNO_ID))
    {
        return ToResult(m_subscriber.Refresh(pszEVENT, pszNO_ID, uExpirationSec, pOpaque, std::move(pExtraHeaders),
                                             nullptr, nullptr, rTransaction));
    }
    const JxResult res = m_subscriber.Subscribe(pszEVENT, pszNO_ID, uExpirationSec, pOpaque, std::move(pExtraHeaders),
                                                nullptr, nullptr, rTransaction);
    if (JxFailed(res))
    {
        m_subscriber.AbortSubscription(pszEVENT, pszNO_ID); // It would stand in the way of the next attempt.
    }
    return ToResult(res);
}

JxResult CSipMwiSvc::Unsubscribe(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                 CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (m_pMgr == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    pExtraHeaders = WithAccept(std::move(pExtraHeaders));
    return ToResult(
        m_subscriber.IsSubscribed(pszEVENT, pszNO_ID)
            ? m_subscriber.Terminate(pszEVENT, pszNO_ID, pOpaque, std::move(pExtraHeaders), nullptr, rTransaction)
            : m_subscriber.Fetch(pszEVENT, pszNO_ID, pOpaque, std::move(pExtraHeaders), nullptr, nullptr,
                                 rTransaction));
}

// Who has subscribed has set a manager. After the end of the context there are no events.

void CSipMwiSvc::EvProgress(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                            const CSipPacket& rResponse)
{
    m_pMgr->EvProgress(*this, rControl, rResponse);
}

void CSipMwiSvc::EvSuccess(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                           const CSipPacket& rResponse)
{
    m_pMgr->EvSuccess(*this, rControl, rResponse);
}

void CSipMwiSvc::EvIntervalTooSmall(ISipSubscriberSvc&, ISipClientEventControl& rControl, uint32_t uMinimumSec,
                                    const CString&, const CString&, const CSipPacket& rResponse)
{
    m_pMgr->EvIntervalTooSmall(*this, rControl, uMinimumSec, rResponse);
}

void CSipMwiSvc::EvFailure(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                           const CSipPacket& rResponse)
{
    if (rResponse.GetStatusLine()->GetCode() == uNO_SUBSCRIPTION && m_subscriber.IsSubscribed(pszEVENT, pszNO_ID))
    {
        m_subscriber.AbortSubscription(pszEVENT, pszNO_ID); // The server has forgotten it.
    }
    m_pMgr->EvFailure(*this, rControl, rResponse);
}

void CSipMwiSvc::EvExpiring(ISipSubscriberSvc&, const CString&, const CString&)
{
    m_pMgr->EvExpiring(*this);
}
void CSipMwiSvc::EvExpired(ISipSubscriberSvc&, const CString&, const CString&)
{
    m_pMgr->EvExpired(*this);
}

void CSipMwiSvc::EvInvalidNotify(ISipSubscriberSvc&, void* pOpaque, const CSipPacket& rNotify, JxResult resReason)
{
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvInvalidNotify(*this, pOpaque, rNotify, resReason);
    }
}

void CSipMwiSvc::Refuse(ISipServerEventControl& rControl, const CSipPacket& rNotify, uint16_t uCode,
                        const char* pszReason, JxResult resReason, std::unique_ptr<CHeaderList> pExtraHeaders)
{
    void* const pOpaque = rControl.GetOpaque();
    rControl.SendResponse(uCode, pszReason, std::move(pExtraHeaders), nullptr);
    m_pMgr->EvInvalidNotify(*this, pOpaque, rNotify, resReason);
}

void CSipMwiSvc::EvTerminated(ISipSubscriberSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                              const CString& rstrId, const CSipPacket& rNotify)
{
    EvNotified(rSvc, rControl, rstrEvent, rstrId, rNotify);
}

void CSipMwiSvc::EvNotified(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                            const CSipPacket& rNotify)
{
    if (!HasSipContentType(rNotify, pszCONTENT_TYPE, pszCONTENT_SUBTYPE))
    {
        Refuse(rControl, rNotify, 415, "Unsupported Media Type", resFE_SIPUSERAGENT_INVALID_CONTENT,
               WithAccept(nullptr));
        return;
    }
    const ESipSubscriptionState eState = GetSipSubscriptionState(rNotify.GetHeaderList());
    std::unique_ptr<CMessageSummary> pSummary;
    if (const CBlob* const pBody = rNotify.GetBody(); pBody != nullptr && !pBody->IsEmpty())
    {
        pSummary = std::make_unique<CMessageSummary>();
        const CString strBody(pBody->View());
        const char* pc = strBody.CStr();
        if (JxFailed(pSummary->Parse(pc)))
        {
            Refuse(rControl, rNotify, 400, "Missing or invalid message-summary", resFE_SIPUSERAGENT_INVALID_CONTENT);
            return;
        }
    }
    switch (eState)
    {
    case ESipSubscriptionState::eACTIVE:
        if (pSummary == nullptr)
        {
            Refuse(rControl, rNotify, 400, "Missing or invalid message-summary", resFE_SIPUSERAGENT_INVALID_CONTENT);
            return;
        }
        [[fallthrough]];
    case ESipSubscriptionState::ePENDING:
        m_pMgr->EvNotified(*this, rControl, rNotify, std::move(pSummary));
        break;
    case ESipSubscriptionState::eTERMINATED:
        m_pMgr->EvTerminated(*this, rControl, rNotify, std::move(pSummary));
        break;
    default:
        Refuse(rControl, rNotify, 400, "Invalid Subscription-State Header", resFE_INVALID_STATE);
        break;
    }
}

} // namespace JxTech
