#pragma once

#include "SipCore/ISipClientTransaction.h"

#include <utility>
#include <vector>

namespace JxTech
{

class ISipNotifierSvc;

inline constexpr SEComGuid CLSID_CSipNotifierSvc{"CSipNotifierSvc"};

// A subscription is known by its event and its id, which is often empty. The manager answers the first four.
class ISipNotifierMgr
{
public:
    virtual void EvSubscribed(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                              const CString& rstrId, uint32_t uExpirationSec, const CSipPacket& rSubscribe) = 0;
    // Wants to be notified once.
    virtual void EvFetched(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                           const CString& rstrId, const CSipPacket& rSubscribe) = 0;
    virtual void EvRefreshed(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                             const CString& rstrId, uint32_t uExpirationSec, const CSipPacket& rSubscribe) = 0;
    virtual void EvUnsubscribed(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                                const CString& rstrId, const CSipPacket& rSubscribe) = 0;
    // It was answered already.
    virtual void EvInvalidSubscribe(ISipNotifierSvc& rSvc, void* pOpaque, const CSipPacket& rSubscribe,
                                    JxResult resReason) = 0;

    virtual void EvNotifyProgress(ISipNotifierSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                                  const CString& rstrId, const CSipPacket& rResponse) = 0;
    virtual void EvNotifySuccess(ISipNotifierSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                                 const CString& rstrId, const CSipPacket& rResponse) = 0;
    virtual void EvNotifyFailure(ISipNotifierSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                                 const CString& rstrId, const CSipPacket& rResponse) = 0;
    virtual void EvExpired(ISipNotifierSvc& rSvc, const CString& rstrEvent, const CString& rstrId) = 0;

protected:
    ~ISipNotifierMgr() = default;
};

// Accepts subscriptions to events of this side, and notifies who has subscribed (RFC 3265).
class ISipNotifierSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipNotifierSvc"};

    static constexpr uint32_t uNO_EXPIRATION = 0xFFFFFFFF;

    enum ESubscriptionType : unsigned
    {
        eIMPLICIT = 0,
        eEXPLICIT = 1, // What a SUBSCRIBE makes.
        ePERMANENT = 2 // Never expires.
    };
    enum ESubscriptionState : unsigned
    {
        eACTIVE = 0,
        ePENDING = 1
    };
    enum ETerminationReason : unsigned
    {
        eDEACTIVATED = 0,
        ePROBATION = 1,
        eREJECTED = 2,
        eTIMEOUT = 3,
        eGIVEUP = 4,
        eNORESOURCE = 5,
        eNO_REASON = 6
    };

    virtual JxResult SetManager(ISipNotifierMgr* pMgr) = 0;
    virtual JxResult AddEvent(const CString& rstrEvent, uint32_t uDefaultExpirationSec) = 0;
    virtual JxResult SetMinimumExpiration(const CString& rstrEvent, uint32_t uMinimumSec) = 0;

    // Expirations: 0 stands for the default of the event, or the time that remains.
    virtual JxResult CreateSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                        ESubscriptionType eType) = 0;
    virtual JxResult ExtendImplicitSubscription(const CString& rstrEvent, const CString& rstrId,
                                                uint32_t uExpirationSec) = 0;
    // One NOTIFY at a time for each subscription. The parameters, which may be null, go into its Event header.
    virtual JxResult Notify(const CString& rstrEvent, const CString& rstrId, ESubscriptionState eState,
                            uint32_t uExpirationSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                            std::unique_ptr<CSipMessageBody> pBody, std::unique_ptr<CGenParamList> pEventParams,
                            CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult Terminate(const CString& rstrEvent, const CString& rstrId, ETerminationReason eReason,
                               uint32_t uRetryAfterSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                               std::unique_ptr<CSipMessageBody> pBody, std::unique_ptr<CGenParamList> pEventParams,
                               CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    // Event and id of those that have not ended.
    virtual std::vector<std::pair<CString, CString>> GetSubscriptions() const = 0;

protected:
    ~ISipNotifierSvc() = default;
};

} // namespace JxTech
