#pragma once

#include "SipCore/ISipClientTransaction.h"
#include "SipParser/CMessageSummary.h"

namespace JxTech
{

class ISipMwiSvc;

inline constexpr SEComGuid CLSID_CSipMwiSvc{"CSipMwiSvc"};

class ISipMwiMgr
{
public:
    // The manager answers both. The summary is null when there is none.
    virtual void EvNotified(ISipMwiSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rNotify,
                            std::unique_ptr<CMessageSummary> pSummary) = 0;
    virtual void EvTerminated(ISipMwiSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rNotify,
                              std::unique_ptr<CMessageSummary> pSummary) = 0;
    virtual void EvInvalidNotify(ISipMwiSvc& rSvc, void* pOpaque, const CSipPacket& rNotify, JxResult resReason) = 0;

    virtual void EvProgress(ISipMwiSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvSuccess(ISipMwiSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvFailure(ISipMwiSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvIntervalTooSmall(ISipMwiSvc& rSvc, ISipClientEventControl& rControl, uint32_t uMinimumSec,
                                    const CSipPacket& rResponse) = 0;
    virtual void EvExpiring(ISipMwiSvc& rSvc) = 0; // Time to subscribe again.
    virtual void EvExpired(ISipMwiSvc& rSvc) = 0;

protected:
    ~ISipMwiMgr() = default;
};

// Learns how many messages wait for the user (RFC 3842).
class ISipMwiSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipMwiSvc"};

    virtual JxResult SetManager(ISipMwiMgr* pMgr) = 0;
    virtual JxResult SetMinimumExpiration(uint32_t uThresholdSec,
                                          bool bAtMostHalf) = 0; // As that of ISipSubscriberSvc.
    // Subscribes, or refreshes the subscription.
    virtual JxResult Subscribe(uint32_t uExpirationSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                               CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    // Without a subscription it asks for the state once.
    virtual JxResult Unsubscribe(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                 CEComPtr<ISipClientTransaction>& rTransaction) = 0;

protected:
    ~ISipMwiSvc() = default;
};

} // namespace JxTech
