/*
 * Holds the uses of the stack that are not calls: registration, subscriptions and single requests,
 * along with the stock answers to generic requests. Each is a CUaContext that names its peer with
 * SetPeer, attaches one service with itself as the manager, sends through that service and prints
 * the outcome with Say. Subscriptions and single requests tell their CUa with ForgetUse when they
 * are over; a registration does not, so that it can be renewed and withdrawn.
 */
#include "CUaUses.h"

#include "CUa.h"

namespace JxTech
{

// Makes a new list each time, since its ownership passes on with the message that it is sent in.
std::unique_ptr<CHeaderList> MakeAllow()
{
    auto pAllow = std::make_unique<CSipHeader>(eHDR_ALLOW);
    pAllow->SetRawHeader(
        CRawHeader("INVITE, ACK, CANCEL, BYE, OPTIONS, UPDATE, PRACK, REFER, NOTIFY, SUBSCRIBE, INFO, MESSAGE"));
    auto pHeaders = std::make_unique<CHeaderList>();
    pHeaders->Insert(std::move(pAllow));
    return pHeaders;
}

// Decides by the method alone: what is supported gets 200, the rest the code that tells the sender
// why not. The list of methods goes along except in the last case.
void AnswerGenericRequest(ISipServerEventControl& rControl, const CSipPacket& rRequest)
{
    switch (rRequest.GetRequestLine()->GetMethod())
    {
    case eSIP_METHOD_OPTIONS:
    case eSIP_METHOD_INFO:
    case eSIP_METHOD_MESSAGE:
        Say("received %s", rRequest.GetRequestLine()->GetMethodToken().CStr());
        rControl.SendResponse(200, nullptr, MakeAllow(), nullptr);
        break;
    case eSIP_METHOD_UNKNOWN:
        // The stack does not know the method at all, unlike those with 405, which it knows but
        // which are not served here.
        rControl.SendResponse(501, nullptr, MakeAllow(), nullptr);
        break;
    case eSIP_METHOD_SUBSCRIBE:
        // 489 refuses the event, not the method.
        rControl.SendResponse(489, nullptr, MakeAllow(), nullptr);
        break;
    case eSIP_METHOD_REGISTER:
    case eSIP_METHOD_PUBLISH:
        // The standard demands the Allow header in a 405.
        rControl.SendResponse(405, nullptr, MakeAllow(), nullptr);
        break;
    default:
        rControl.SendResponse(481, nullptr, nullptr, nullptr); // Of a dialog that is not, or no longer, there.
        break;
    }
}

// Registration

CUaRegistration::CUaRegistration(const IUri& rAddress, uint32_t uExpirationSec) : m_uExpirationSec(uExpirationSec)
{
    CSipUri registrar = *CNameAddr(rAddress).GetSipUri();
    registrar.GetUser() = "";
    SetPeer(registrar, rAddress);
    // The cast has to be made here: the manager is a private base, to which Attach, as a member of
    // CUaContext, could not convert.
    Attach<ISipRegistrationSvc>(CLSID_CSipRegistrationSvc, static_cast<ISipRegistrationMgr*>(this));
    const CEComPtr<ISipRegistrationSvc> registration = Get<ISipRegistrationSvc>();
    registration->SetExpiringThreshold(60, ISipRegistrationSvc::eAT_MOST_HALF_EXPIRATION);
    registration->SetLooseContactMatching(true); // Some registrars leave the transport out.
}

JxResult CUaRegistration::Register()
{
    // EvSuccess serves both kinds of request and tells them apart by this flag, so it is set
    // before sending.
    m_bUnregistering = false;
    auto pHeaders = std::make_unique<CHeaderList>();
    auto pExpires = std::make_unique<CSipHeader>(eHDR_EXPIRES);
    pExpires->GetValue() = m_uExpirationSec;
    pHeaders->Insert(std::move(pExpires));
    CEComPtr<ISipClientTransaction> transaction;
    // The service takes ownership of the header, so it gets a copy and the user agent service
    // keeps its contact.
    return Get<ISipRegistrationSvc>()->AddLocalRegistration(
        std::make_unique<CSipHeader>(*Get<ISipUserAgentSvc>()->GetLocalContact()), nullptr, std::move(pHeaders),
        nullptr, transaction);
}

JxResult CUaRegistration::Unregister()
{
    // From here on a success means that the contacts are gone, so EvSuccess does not look for one.
    m_bUnregistering = true;
    CEComPtr<ISipClientTransaction> transaction;
    return Get<ISipRegistrationSvc>()->Clear(nullptr, nullptr, nullptr, transaction);
}

void CUaRegistration::OnSentAgain(CEComPtr<ISipClientTransaction> transaction)
{
    // Only the failure needs a word; if the request is under way, its response brings the event.
    if (!transaction)
    {
        Say("registration unsent");
    }
}

void CUaRegistration::EvSuccess(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    if (m_bUnregistering)
    {
        Say("unregistered");
        return;
    }
    // The registrar lists all contacts of the address.
    const CHostPort own = Get<ISipUserAgentSvc>()->GetLocalContact()->GetNameAddr().GetSipUri()->GetHostPort();
    const CSipHeader* pContact = rResponse.GetHeaderList().Get(eHDR_CONTACT);
    // Other devices may be registered under the same address, so the contact with our host and
    // port is looked for. Contacts without a SIP URI are skipped, and the pointer ends as null if
    // ours is not listed.
    while (pContact != nullptr && (pContact->GetNameAddr().GetSipUri() == nullptr ||
                                   !(pContact->GetNameAddr().GetSipUri()->GetHostPort() == own)))
    {
        pContact = pContact->InternalGetNextHeader();
    }
    // The registrar may grant less than was asked for. The "expires" of our own contact counts
    // first, then the Expires header, then 3600: with "expires=300" at the contact and "Expires:
    // 600" the line says 300.
    const CSipHeader* const pExpires = rResponse.GetHeaderList().Get(eHDR_EXPIRES);
    const CToken* const ptokParam = pContact == nullptr ? nullptr : pContact->GetParam("expires");
    Say("registered %s", ptokParam != nullptr  ? ptokParam->CStr()
                         : pExpires != nullptr ? pExpires->GetValue().CStr()
                                               : "3600");
}

void CUaRegistration::EvFailure(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    Say("registration refused %u", rResponse.GetStatusLine()->GetCode());
}

// Subscriptions

CUaSubscription::CUaSubscription(CUa& rUa, const std::string& event, const IUri& rTarget) : m_rUa(rUa), m_event(event)
{
    // The target serves as the peer's address too, unlike for a registration, where the two
    // differ.
    SetPeer(rTarget, rTarget);
    const CEComPtr<ISipSubscriberSvc> subscriber =
        Attach<ISipSubscriberSvc>(CLSID_CSipSubscriberSvc, static_cast<ISipSubscriberMgr*>(this));
    // Null if the service could not be attached; Attach has printed the error by then.
    if (subscriber)
    {
        subscriber->AddEventType(event.c_str(), 3600);
        subscriber->SetMinimumExpiration(event.c_str(), 60, true);
    }
}

JxResult CUaSubscription::Subscribe()
{
    CEComPtr<ISipClientTransaction> transaction;
    return Get<ISipSubscriberSvc>()->Subscribe(m_event.c_str(), "", 3600, nullptr, nullptr, nullptr, nullptr,
                                               transaction);
}

void CUaSubscription::EvSuccess(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                                const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    const CSipHeader* const pExpires = rResponse.GetHeaderList().Get(eHDR_EXPIRES);
    // The line shows the lifetime that was granted, which can be shorter than the 3600 seconds
    // asked for, or nothing if the response has none.
    Say("subscribed %s %s", m_event.c_str(), pExpires == nullptr ? "" : pExpires->GetValue().CStr());
}

void CUaSubscription::EvFailure(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                                const CSipPacket& rResponse)
{
    rControl.ClearClientEvents();
    Say("subscription %s refused %u", m_event.c_str(), rResponse.GetStatusLine()->GetCode());
    // A refusal ends the subscription. This stays the last step, after the event is consumed,
    // since the object may not outlast it.
    m_rUa.ForgetUse(*this);
}

void CUaSubscription::EvNotified(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                                 const CSipPacket& rNotify)
{
    const CSipHeader* const pState = rNotify.GetHeaderList().Get(eHDR_SUBSCRIPTION_STATE);
    Say("notified %s %s", m_event.c_str(), pState == nullptr ? "" : pState->GetValue().CStr());
    // A NOTIFY is a request, and a notifier that gets no response may drop the subscription.
    rControl.SendResponse(200, nullptr, nullptr, nullptr);
}

void CUaSubscription::EvTerminated(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                                   const CSipPacket&)
{
    // The response has to go out first, while this object and its context are sure to exist.
    rControl.SendResponse(200, nullptr, nullptr, nullptr);
    Say("subscription %s ended", m_event.c_str());
    m_rUa.ForgetUse(*this);
}

// Renews the subscription before it runs out, with the event and id that the service passes in.
void CUaSubscription::EvExpiring(ISipSubscriberSvc& rSvc, const CString& rstrEvent, const CString& rstrId)
{
    CEComPtr<ISipClientTransaction> transaction;
    rSvc.Refresh(rstrEvent, rstrId, 0, nullptr, nullptr, nullptr, nullptr, transaction);
}

void CUaSubscription::EvExpired(ISipSubscriberSvc&, const CString&, const CString&)
{
    Say("subscription %s expired", m_event.c_str());
    // Time has run out without a last NOTIFY, so there is nothing to respond to here.
    m_rUa.ForgetUse(*this);
}

// Single requests

CUaRequest::CUaRequest(CUa& rUa) : m_rUa(rUa)
{
    Attach<ISipGenericSvc>(CLSID_CSipGenericSvc, static_cast<ISipGenericMgr*>(this));
}

// Serves for a single request: the object is given up after the response, or at once if nothing
// could be sent.
JxResult CUaRequest::Send(const char* pszMethod, const IUri& rTarget)
{
    SetPeer(rTarget, rTarget);
    CEComPtr<ISipClientTransaction> transaction;
    const JxResult res = Get<ISipGenericSvc>()->SendRequest(pszMethod, nullptr, MakeAllow(), nullptr, transaction);
    if (JxFailed(res))
    {
        // No response will come to do this later. The result is in a local variable, so it can
        // still be returned, but the caller should not use the object after a failure.
        m_rUa.ForgetUse(*this);
    }
    return res;
}

void CUaRequest::OnResponse(ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    // A response has no request line; its CSeq header repeats the method. For a 200 to OPTIONS the
    // line reads "options 200".
    const CSipHeader* const pCSeq = rResponse.GetHeaderList().Get(eHDR_CSEQ);
    std::string method = pCSeq == nullptr ? "" : pCSeq->GetSecondValue().CStr();
    // The parameter is unsigned because tolower is undefined for negative values, which a plain
    // char can have.
    std::ranges::transform(method, method.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    Say("%s %u", method.c_str(), rResponse.GetStatusLine()->GetCode());
    rControl.ClearClientEvents();
    m_rUa.ForgetUse(*this);
}

void CUaRequest::EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest)
{
    AnswerGenericRequest(rControl, rRequest);
    // A request that arrives in this context also ends its use, once it has been answered.
    m_rUa.ForgetUse(*this);
}

} // namespace JxTech
