/*
 * Runs one subscription on top of the SIP subscriber service, from the first SUBSCRIBE to the last
 * NOTIFY. Initialize opens the services; after that the state machine of the base class calls Send
 * for each request, and the service reports back through the Ev methods, which turn its reports
 * into events or calls of the base class. Derived classes interpret the NOTIFYs and choose the
 * retry. The end can come from either side, so what the server said and whether the own
 * unsubscribe is complete are kept apart and compared in EndIfUnsubscribed.
 */
#include "SipSubscription/CSubscriberCx.h"

#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uREFRESH_BEFORE_END_S = 60;
constexpr unsigned uMAX_RAISES = 3; // Proxies may have minimums of their own.
constexpr uint64_t uSHORTEST_LIFE_MS = 1000;

} // namespace

CSubscriberCx::CSubscriberCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const SNames& rstNames, SIdentity stIdentity,
                             const char* pszEvent)
    : CLeaseCx(rMgr, rStorage, rstNames, std::move(stIdentity)), m_strEvent(pszEvent)
{
}

JxResult CSubscriberCx::Initialize(const SAddresses& rstAddresses)
{
    // The services must be open before GetSvc is used below. The manager is set last, when the
    // event type and its expiration are already known to the service.
    if (const JxResult res = Open(
            rstAddresses,
            {{CLSID_CSipSubscriberSvc, "generic subcriber svc"}, {CLSID_CSipUserAgentSvc, "useragent svc"}}, false);
        JxFailed(res))
    {
        return res;
    }
    const auto subscriber = GetSvc<ISipSubscriberSvc>();
    subscriber->AddEventType(m_strEvent, ms_uEXPIRATION_S);
    subscriber->SetMinimumExpiration(m_strEvent, uREFRESH_BEFORE_END_S, true);
    return subscriber->SetManager(this);
}

// Requests

std::optional<SLeaseFailure::EReason> CSubscriberCx::Send(int nState)
{
    const auto subscriber = GetSvc<ISipSubscriberSvc>();
    CEComPtr<ISipClientTransaction> transaction;
    // The state alone tells the request that ends the subscription from the others.
    if (nState == eSTATE_RELEASING)
    {
        if (JxSucceeded(subscriber->Terminate(m_strEvent, {}, nullptr, CreateHeaders(), nullptr, transaction)))
        {
            return std::nullopt;
        }
        LeaseCxTrace(eTRACE_ERROR, "HandleUnsubscribingActivity - Cannot send UNSUBSCRIBE");
        return SLeaseFailure::eSEND_FAILED;
    }

    // EvSuccess sets m_bSubscribed and EvExpired may clear it, so a request after an expiry can be
    // a new SUBSCRIBE. One call serves both cases, which needs the two methods to have the same
    // signature.
    const auto pfnSend = m_bSubscribed ? &ISipSubscriberSvc::Refresh : &ISipSubscriberSvc::Subscribe;
    if (JxSucceeded(std::invoke(pfnSend, *subscriber, m_strEvent, CString(), ms_uEXPIRATION_S, nullptr, CreateHeaders(),
                                nullptr, nullptr, transaction)))
    {
        return std::nullopt;
    }
    LeaseCxTrace(eTRACE_ERROR, "HandleSubscribingActivity - Cannot send SUBSCRIBE");
    return SLeaseFailure::eSEND_FAILED;
}

void CSubscriberCx::EvProgress(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                               const CSipPacket&)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvProgress");
    rControl.ClearClientEvents();
}

void CSubscriberCx::EvSuccess(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                              const CSipPacket&)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvSuccess");
    m_bSubscribed = true;
    m_uRaises = 0;
    // Nothing happens when this timer runs out; EvExpired only asks whether it is still running.
    m_justGranted.Start(uSHORTEST_LIFE_MS);
    OnSuccess(rControl);

    // The notifier's end may have overtaken its 2xx.
    if (m_eServerEnd && GetCurrentState() == eSTATE_GRANTED)
    {
        Raise(eEVENT_SRVTERM, *m_eServerEnd);
    }
}

// The request that ends the subscription is not repeated: with the server's minimum it would prolong it.
void CSubscriberCx::EvIntervalTooSmall(ISipSubscriberSvc&, ISipClientEventControl& rControl, uint32_t, const CString&,
                                       const CString&, const CSipPacket& rResponse)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvIntervalTooSmall");
    CEComPtr<ISipClientTransaction> transaction;
    // The count goes up only while requesting, and a 2xx sets it back to 0. Three such responses
    // in a row are each followed by a new request; the fourth makes the count 4, which is above
    // uMAX_RAISES, and is handled as a refusal.
    if (GetCurrentState() != eSTATE_REQUESTING || ++m_uRaises > uMAX_RAISES ||
        JxFailed(rControl.ReIssueRequest(nullptr, transaction)))
    {
        OnRefused(rControl, rResponse);
    }
}

void CSubscriberCx::EvFailure(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                              const CSipPacket& rResponse)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvFailure");
    OnRefused(rControl, rResponse);
}

void CSubscriberCx::OnRefused(ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    // The state only picks the word for the trace; OnFailure is called in both cases.
    LeaseCxTrace(eTRACE_ERROR, "Handle%sFailure - Code %d",
                 GetCurrentState() == eSTATE_RELEASING ? "Unsubscribing" : "Subscribing",
                 rResponse.GetStatusLine()->GetCode());
    OnFailure(rControl, rResponse);
}

void CSubscriberCx::EvExpiring(ISipSubscriberSvc&, const CString&, const CString&)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvExpiring");
    Event(eEVENT_EXPIRING);
}

// The stack refreshes nothing that has expired, so it is subscribed anew. Not one that was over as soon as it began, or
// there would be no end to it: its refresh fails, and the owner waits.
void CSubscriberCx::EvExpired(ISipSubscriberSvc&, const CString&, const CString&)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvExpired");
    // An expiry 400 ms after the 2xx finds the timer running, so m_bSubscribed stays and Send
    // would choose Refresh. One after 3600 s clears it, and Send chooses Subscribe.
    if (!m_justGranted.IsRunning())
    {
        m_bSubscribed = false;
    }
    Event(eEVENT_EXPIRED);
}

// Notifications

void CSubscriberCx::EvNotified(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                               const CSipPacket& rNotify)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvNotified");
    // A NOTIFY that is refused for its extensions does not reach InterpretNotify.
    if (!RefuseExtensions(rControl, rNotify))
    {
        Answer(rControl, rNotify);
    }
}

void CSubscriberCx::EvTerminated(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                                 const CSipPacket& rNotify)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvTerminated");
    const SLeaseFailure::ERetry eRetry = ChooseRetry(rNotify);
    // The answer goes out before the event is raised, since the event can bring this context to
    // its end. The last NOTIFY is interpreted like those before it, so a state that it carries is
    // not lost.
    Answer(rControl, rNotify);
    Raise(eEVENT_SRVTERM, eRetry);
}

void CSubscriberCx::EvInvalidNotify(ISipSubscriberSvc&, void*, const CSipPacket&, JxResult)
{
    LeaseCxTrace(eTRACE_DEBUG, "EvInvalidNotify");
}

void CSubscriberCx::Answer(ISipServerEventControl& rControl, const CSipPacket& rNotify)
{
    const SNotifyAnswer stAnswer = InterpretNotify(rNotify);
    rControl.SendResponse(stAnswer.m_uStatusCode, stAnswer.m_pszReason, nullptr, nullptr);
}

// The end

void CSubscriberCx::OnServerTerminated(SLeaseFailure::ERetry eRetry)
{
    // Stored in whatever state the NOTIFY arrives, and before the switch, because
    // EndIfUnsubscribed and a later EvSuccess both read it.
    m_eServerEnd = eRetry;
    switch (GetCurrentState())
    {
    case eSTATE_GRANTED:
        LeaseCxTrace(eTRACE_WARNING, "HandleSubscribedSvrTerm - Subscribtion terminated by the server.");
        return Fail({SLeaseFailure::eSERVER_TERMINATED, eRetry});
    case eSTATE_RELEASING:
        return EndIfUnsubscribed();
    default:
        LeaseCxTrace(eTRACE_WARNING, "HandleRoot - Receive a terminated NOTIFY in the state %s.",
                     GetStateName(GetCurrentState()));
    }
}

void CSubscriberCx::OnReleased()
{
    m_bUnsubscribeCompleted = true;
    EndIfUnsubscribed();
}

// Called from both sides, as the 2xx and the last NOTIFY can come in either order. If the NOTIFY
// is waited for and the 2xx comes first, the first call changes nothing and the second ends the
// context. If it is not waited for, the 2xx is enough, but the NOTIFY alone never is.
void CSubscriberCx::EndIfUnsubscribed()
{
    if (m_bUnsubscribeCompleted && (m_eServerEnd || !WaitsForLastNotify()))
    {
        SetNextState(eSTATE_TERMINATED);
    }
}

// Agrees in each state; the switch only chooses the trace. While releasing,
// m_bUnsubscribeCompleted tells which of the two awaited messages is still missing.
bool CSubscriberCx::AcceptAbort() const
{
    switch (GetCurrentState())
    {
    case eSTATE_GRANTED:
        LeaseCxTrace(eTRACE_ERROR, "HandleSubscribedTerminate - Unexpected force to terminate the subscription.");
        break;
    case eSTATE_RELEASING:
        LeaseCxTrace(eTRACE_WARNING,
                     "HandleUnsubscribingTerminate - Force to terminate the subscription event if the %s.",
                     m_bUnsubscribeCompleted ? "terminated NOTIFY is not received" : "unsubscribe is not completed");
        break;
    default:
        LeaseCxTrace(eTRACE_ERROR, "HandleRoot - Unexpected force to terminate the subscription in the state %s.",
                     GetStateName(GetCurrentState()));
    }
    return true;
}

} // namespace JxTech
