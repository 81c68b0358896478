#pragma once

#include "SipUserAgent/Subscriptions/ISipNotifierSvc.h"

namespace JxTech
{

class CSipStatusLine;
class ISipRefereeSvc;

inline constexpr SEComGuid CLSID_CSipRefereeSvc{"CSipRefereeSvc"};

// A received REFER is known by its CSeq number.
class ISipRefereeMgr
{
public:
    // The manager answers it. After a 2xx it reports what becomes of it, until the final status.
    virtual void EvReferred(ISipRefereeSvc& rSvc, ISipServerEventControl& rControl, uint64_t uReferId,
                            const CNameAddr& rReferTo, const CSipPacket& rRefer) = 0;
    // The manager answers these too.
    virtual void EvSubscriptionRefreshed(ISipRefereeSvc& rSvc, ISipServerEventControl& rControl, uint64_t uReferId,
                                         uint32_t uExpirationSec, const CSipPacket& rSubscribe) = 0;
    virtual void EvUnsubscribed(ISipRefereeSvc& rSvc, ISipServerEventControl& rControl, uint64_t uReferId,
                                const CSipPacket& rSubscribe) = 0;
    // A REFER or SUBSCRIBE that was answered already.
    virtual void EvInvalidRequest(ISipRefereeSvc& rSvc, void* pOpaque, const CSipPacket& rRequest,
                                  JxResult resReason) = 0;

    virtual void EvNotifyProgress(ISipRefereeSvc& rSvc, ISipClientEventControl& rControl, uint64_t uReferId,
                                  const CSipPacket& rResponse) = 0;
    virtual void EvNotifySuccess(ISipRefereeSvc& rSvc, ISipClientEventControl& rControl, uint64_t uReferId,
                                 const CSipPacket& rResponse) = 0;
    virtual void EvNotifyFailure(ISipRefereeSvc& rSvc, ISipClientEventControl& rControl, uint64_t uReferId,
                                 const CSipPacket& rResponse) = 0;
    virtual void EvExpired(ISipRefereeSvc& rSvc, uint64_t uReferId) = 0;

protected:
    ~ISipRefereeMgr() = default;
};

// Takes REFERs and tells their senders what becomes of them (RFC 3515).
class ISipRefereeSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipRefereeSvc"};

    enum EIdParamUsage : unsigned
    {
        eID_PARAM_ALWAYS_PRESENT = 0,
        eID_PARAM_ABSENT_FOR_FIRST_REFER = 1
    };

    virtual JxResult SetManager(ISipRefereeMgr* pMgr) = 0;
    // The status line, and headers when there are some, of the answer that the referred request got.
    virtual JxResult SendReferralStatus(uint64_t uReferId, ISipNotifierSvc::ESubscriptionState eState,
                                        uint32_t uExpirationSec, const CSipStatusLine& rStatusLine,
                                        const CHeaderList* pFragmentHeaders, void* pOpaque,
                                        std::unique_ptr<CHeaderList> pExtraHeaders,
                                        CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult SendFinalReferralStatus(uint64_t uReferId, ISipNotifierSvc::ETerminationReason eReason,
                                             uint32_t uRetryAfterSec, const CSipStatusLine& rStatusLine,
                                             const CHeaderList* pFragmentHeaders, void* pOpaque,
                                             std::unique_ptr<CHeaderList> pExtraHeaders,
                                             CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual void SetIdParameterUsage(EIdParamUsage eUsage) = 0;

protected:
    ~ISipRefereeSvc() = default;
};

} // namespace JxTech
