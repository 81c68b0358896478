/*
 * Lets the user agent register, subscribe and exchange single requests beside its calls. Three
 * context classes share CUaContext as their base, and each privately implements the manager
 * interface of one service, so that only the stack reaches the Ev functions. A request starts in
 * Register, Unregister, Subscribe or Send, and its outcome comes back as an event. Progress events
 * are dropped by clearing the client events, while success and failure go to handlers that see the
 * response.
 */
#pragma once

#include "CUaContext.h"
#include "SipUserAgent/ISipGenericSvc.h"
#include "SipUserAgent/ISipRegistrationSvc.h"
#include "SipUserAgent/Subscriptions/ISipSubscriberSvc.h"

namespace JxTech
{

// A forward declaration is enough, as the classes below only hold references to it.
class CUa;

// Answers a request that is no call: 200 to those that want to know whether somebody is here.
void AnswerGenericRequest(ISipServerEventControl& rControl, const CSipPacket& rRequest);
// The headers that say what this side understands.
std::unique_ptr<CHeaderList> MakeAllow();

// The registration of one address.
class CUaRegistration final : public CUaContext, private ISipRegistrationMgr
{
public:
    CUaRegistration(const IUri& rAddress, uint32_t uExpirationSec);

    JxResult Register();
    JxResult Unregister();

private:
    void OnSentAgain(CEComPtr<ISipClientTransaction> transaction) override;
    void EvProgress(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvSuccess(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvFailure(ISipRegistrationSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    // The refresh is the same call as the first registration. Its result is dropped here, so a
    // failure to send does not reach the caller of this event.
    void EvExpiring(ISipRegistrationSvc&, std::unique_ptr<CSipHeader>) override { Register(); }
    void EvExpired(ISipRegistrationSvc&, std::unique_ptr<CSipHeader>) override { Say("registration expired"); }

    const uint32_t m_uExpirationSec;
    bool m_bUnregistering = false;
};

// A subscription to an event of the peer, until it ends.
class CUaSubscription final : public CUaContext, private ISipSubscriberMgr
{
public:
    CUaSubscription(CUa& rUa, const std::string& event, const IUri& rTarget);

    JxResult Subscribe();

private:
    void EvProgress(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                    const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    void EvSuccess(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                   const CSipPacket& rResponse) override;
    // The interval that the event reports goes unused here. The request is just repeated through
    // the control of the event.
    void EvIntervalTooSmall(ISipSubscriberSvc&, ISipClientEventControl& rControl, uint32_t, const CString&,
                            const CString&, const CSipPacket&) override
    {
        SendAgain(rControl);
    }
    void EvFailure(ISipSubscriberSvc&, ISipClientEventControl& rControl, const CString&, const CString&,
                   const CSipPacket& rResponse) override;
    void EvNotified(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                    const CSipPacket& rNotify) override;
    void EvTerminated(ISipSubscriberSvc&, ISipServerEventControl& rControl, const CString&, const CString&,
                      const CSipPacket& rNotify) override;
    // An invalid NOTIFY is passed over without a line of output, and the subscription goes on.
    void EvInvalidNotify(ISipSubscriberSvc&, void*, const CSipPacket&, JxResult) override {}
    void EvExpiring(ISipSubscriberSvc& rSvc, const CString&, const CString&) override;
    void EvExpired(ISipSubscriberSvc&, const CString&, const CString&) override;

    // Held by reference and not owned, so the CUa has to outlive the subscription.
    CUa& m_rUa;
    const std::string m_event;
};

// One request outside of dialogs, sent or received.
class CUaRequest final : public CUaContext, private ISipGenericMgr
{
public:
    explicit CUaRequest(CUa& rUa);

    JxResult Send(const char* pszMethod, const IUri& rTarget);

private:
    void EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest) override;
    void EvProgress(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        rControl.ClearClientEvents();
    }
    // Success and failure end in the same function, which therefore has to tell them apart by the
    // response itself.
    void EvSuccess(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override
    {
        OnResponse(rControl, rResponse);
    }
    void EvFailure(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket& rResponse) override
    {
        OnResponse(rControl, rResponse);
    }
    void OnResponse(ISipClientEventControl& rControl, const CSipPacket& rResponse);

    CUa& m_rUa;
};

} // namespace JxTech
