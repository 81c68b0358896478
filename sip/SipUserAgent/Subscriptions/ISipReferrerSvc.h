/*
 * Declares the sending side of a REFER: a service that an application calls, and a manager that it
 * implements to hear what happens. Refer gives out a number through ruReferId, and that number
 * then names the referral in Refresh, in Terminate and in the events. Answers to the REFER,
 * answers to a later SUBSCRIBE and the NOTIFYs of the peer reach the manager through separate
 * events.
 */
#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class CSipStatusLine;
class ISipReferrerSvc;

inline constexpr SEComGuid CLSID_CSipReferrerSvc{"CSipReferrerSvc"};

// The REFERs of a service are numbered from 0.
class ISipReferrerMgr
{
public:
    // The numbers differ from those of ISipNotifierSvc::ESubscriptionState, where active is 0 and
    // pending is 1. A value must be translated by name: a cast would swap the two.
    enum ESubscriptionState : unsigned
    {
        ePENDING = 0,
        eACTIVE = 1,
        eTERMINATED = 2
    };

    virtual void EvReferRequestProgress(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                        const CSipPacket& rResponse) = 0;
    virtual void EvReferRequestSuccess(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                       const CSipPacket& rResponse) = 0;
    virtual void EvReferRequestFailure(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                       const CSipPacket& rResponse) = 0;

    // The answers to Refresh and Terminate.
    virtual void EvSubscribeProgress(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                     const CSipPacket& rResponse) = 0;
    virtual void EvSubscribeSuccess(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                    const CSipPacket& rResponse) = 0;
    // The peer found the expiration too short. A new Refresh has to ask for at least uMinimumSec.
    virtual void EvIntervalTooSmall(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, uint32_t uMinimumSec,
                                    unsigned uReferId, const CSipPacket& rResponse) = 0;
    virtual void EvSubscribeFailure(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                    const CSipPacket& rResponse) = 0;

    // What answer the referred request has got so far; the headers that came with it may be null. The manager answers
    // it.
    virtual void EvReferStatus(ISipReferrerSvc& rSvc, ISipServerEventControl& rControl, unsigned uReferId,
                               ESubscriptionState eState, const CSipStatusLine& rStatusLine,
                               const CHeaderList* pFragmentHeaders, const CSipPacket& rNotify) = 0;
    // Unlike EvReferStatus it brings no control, so there is nothing to answer through; resReason
    // tells what was wrong with the NOTIFY.
    virtual void EvInvalidNotify(ISipReferrerSvc& rSvc, void* pOpaque, const CSipPacket& rNotify,
                                 JxResult resReason) = 0;
    // Comes ahead of the end by the time set with SetMinimumExpiration, while a Refresh can still
    // keep the subscription alive.
    virtual void EvExpiring(ISipReferrerSvc& rSvc, unsigned uReferId) = 0;
    virtual void EvExpired(ISipReferrerSvc& rSvc, unsigned uReferId) = 0;

protected:
    // Protected and not virtual: a manager cannot be deleted through this interface, so whoever
    // owns it destroys it by its own type.
    ~ISipReferrerMgr() = default;
};

// Asks the peer to call somebody else, and learns what becomes of it (RFC 3515).
class ISipReferrerSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipReferrerSvc"};

    virtual JxResult SetManager(ISipReferrerMgr* pMgr) = 0;
    // With a threshold of 40 and the flag, a grant of 60 seconds brings EvExpiring 30 seconds
    // before the end, as half of 60 is less than 40. Without the flag it comes 40 seconds before.
    virtual JxResult SetMinimumExpiration(uint32_t uThresholdSec,
                                          bool bAtMostHalf) = 0; // As that of ISipSubscriberSvc.
    // One REFER at a time.
    virtual JxResult Refer(const CNameAddr& rReferTo, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                           std::unique_ptr<CSipMessageBody> pBody, unsigned& ruReferId,
                           CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    // Headers and body are handed over by value, so the caller has lost them even when the call
    // fails; another try needs new ones.
    virtual JxResult Refresh(unsigned uReferId, uint32_t uExpirationSec, void* pOpaque,
                             std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                             CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult Terminate(unsigned uReferId, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                               std::unique_ptr<CSipMessageBody> pBody,
                               CEComPtr<ISipClientTransaction>& rTransaction) = 0;

protected:
    ~ISipReferrerSvc() = default;
};

} // namespace JxTech
