#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipSubscriberSvc;

inline constexpr SEComGuid CLSID_CSipSubscriberSvc{"CSipSubscriberSvc"};

// A subscription is known by its event and its id, which is often empty.
class ISipSubscriberMgr
{
public:
    virtual void EvProgress(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                            const CString& rstrId, const CSipPacket& rResponse) = 0;
    virtual void EvSuccess(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                           const CString& rstrId, const CSipPacket& rResponse) = 0;
    // The request may be sent again as it is: it asks for the minimum then.
    virtual void EvIntervalTooSmall(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, uint32_t uMinimumSec,
                                    const CString& rstrEvent, const CString& rstrId, const CSipPacket& rResponse) = 0;
    virtual void EvFailure(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                           const CString& rstrId, const CSipPacket& rResponse) = 0;

    // The manager answers both.
    virtual void EvNotified(ISipSubscriberSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                            const CString& rstrId, const CSipPacket& rNotify) = 0;
    virtual void EvTerminated(ISipSubscriberSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                              const CString& rstrId, const CSipPacket& rNotify) = 0;
    virtual void EvInvalidNotify(ISipSubscriberSvc& rSvc, void* pOpaque, const CSipPacket& rNotify,
                                 JxResult resReason) = 0;

    virtual void EvExpiring(ISipSubscriberSvc& rSvc, const CString& rstrEvent,
                            const CString& rstrId) = 0; // Time to refresh it.
    virtual void EvExpired(ISipSubscriberSvc& rSvc, const CString& rstrEvent, const CString& rstrId) = 0;

protected:
    ~ISipSubscriberMgr() = default;
};

// Subscribes to events of the peer (RFC 3265). Expirations: 0 stands for the default of the event.
class ISipSubscriberSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipSubscriberSvc"};

    virtual JxResult SetManager(ISipSubscriberMgr* pMgr) = 0;
    virtual JxResult AddEventType(const CString& rstrEvent, uint32_t uDefaultExpirationSec) = 0;
    // How long before the end EvExpiring comes; with the flag, at most half of what the peer grants.
    virtual JxResult SetMinimumExpiration(const CString& rstrEvent, uint32_t uThresholdSec, bool bAtMostHalf) = 0;

    // A subscription that another request has made, without a SUBSCRIBE. Only with the flag is it refreshed and ended
    // by one.
    virtual JxResult CreateSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                        bool bSendsSubscribe, std::unique_ptr<CGenParamList> pEventParams) = 0;
    // Forgets one, without a request or an event.
    virtual JxResult AbortSubscription(const CString& rstrEvent, const CString& rstrId) = 0;

    // One SUBSCRIBE at a time for each subscription. Headers, body and parameters of the Event header may be null.
    virtual JxResult Subscribe(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec, void* pOpaque,
                               std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                               std::unique_ptr<CGenParamList> pEventParams,
                               CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    // To be notified once.
    virtual JxResult Fetch(const CString& rstrEvent, const CString& rstrId, void* pOpaque,
                           std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                           std::unique_ptr<CGenParamList> pEventParams,
                           CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult Refresh(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec, void* pOpaque,
                             std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                             std::unique_ptr<CGenParamList> pEventParams,
                             CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult Terminate(const CString& rstrEvent, const CString& rstrId, void* pOpaque,
                               std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                               CEComPtr<ISipClientTransaction>& rTransaction) = 0;

protected:
    ~ISipSubscriberSvc() = default;
};

} // namespace JxTech
