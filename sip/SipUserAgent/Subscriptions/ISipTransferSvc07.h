#pragma once

#include "SipUserAgent/Subscriptions/ISipRefereeSvc.h"
#include "SipUserAgent/Subscriptions/ISipReferrerSvc.h"

namespace JxTech
{

class ISipTransferSvc07;
class ISipUserAgentSvc;

inline constexpr SEComGuid CLSID_CSipTransferSvc07{"CSipTransferSvc07"};

class ISipTransferMgr07
{
public:
    // This side transfers the peer. The manager answers the reports on the progress; a 2xx to the last one ends the
    // transfer.
    virtual void EvReferProvisional(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                    const CSipPacket& rResponse) = 0;
    virtual void EvReferAccepted(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                 const CSipPacket& rResponse) = 0;
    virtual void EvReferFailure(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                const CSipPacket& rResponse) = 0;
    virtual void EvReferProgress(ISipTransferSvc07& rSvc, ISipServerEventControl& rControl,
                                 ISipReferrerMgr::ESubscriptionState eState, const CSipStatusLine& rStatusLine,
                                 const CHeaderList* pFragmentHeaders, const CSipPacket& rNotify) = 0;
    virtual void EvReferFinalStatus(ISipTransferSvc07& rSvc, ISipServerEventControl& rControl,
                                    const CSipStatusLine& rStatusLine, const CHeaderList* pFragmentHeaders,
                                    const CSipPacket& rNotify) = 0;
    virtual void EvReferExpired(ISipTransferSvc07& rSvc, unsigned uReferId) = 0;

    // The peer transfers this side. The manager answers the offer; after a 2xx it reports what becomes of it.
    virtual void EvTransferOffered(ISipTransferSvc07& rSvc, ISipServerEventControl& rControl, const CNameAddr& rReferTo,
                                   const CSipPacket& rRefer) = 0;
    virtual void EvStatusReportProgress(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                        const CSipPacket& rResponse) = 0;
    virtual void EvStatusReportSuccess(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                       const CSipPacket& rResponse) = 0;
    virtual void EvStatusReportFailure(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                       const CSipPacket& rResponse) = 0;
    // The peer wants no more reports, by a SUBSCRIBE or, when that is null, by letting time run out.
    virtual void EvFinalStatusRequired(ISipTransferSvc07& rSvc, const CSipPacket* pSubscribe) = 0;

    // A request of either role that was answered already.
    virtual void EvInvalidTransferRequest(ISipTransferSvc07& rSvc, void* pOpaque, const CSipPacket& rRequest,
                                          JxResult resReason) = 0;

protected:
    ~ISipTransferMgr07() = default;
};

// Call transfer, one at a time in each role.
class ISipTransferSvc07 : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipTransferSvc07"};

    virtual JxResult SetManager(ISipTransferMgr07* pMgr) = 0;

    virtual JxResult Transfer(void* pOpaque, const CNameAddr& rReferTo, std::unique_ptr<CHeaderList> pExtraHeaders,
                              std::unique_ptr<CSipMessageBody> pBody,
                              CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    // To the peer of another call, which the new call then replaces. That is called at its contact, or at its address.
    virtual JxResult Transfer(void* pOpaque, ISipUserAgentSvc* pReplaced, std::unique_ptr<CHeaderList> pExtraHeaders,
                              std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction,
                              bool bUseRemoteAddr) = 0;
    // Nobody waits any longer for the outcome. The next transfer may begin.
    virtual void ForgetTransfer() = 0;

    virtual JxResult ReportDeclinedStatus(void* pOpaque, ISipNotifierSvc::ETerminationReason eReason,
                                          uint32_t uRetryAfterSec, std::unique_ptr<CHeaderList> pExtraHeaders,
                                          CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult ReportTryingStatus(void* pOpaque, uint32_t uExpirationSec,
                                        std::unique_ptr<CHeaderList> pExtraHeaders,
                                        CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult ReportUnavailableStatus(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                             CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult ReportProgressStatus(void* pOpaque, uint32_t uExpirationSec, const CSipStatusLine& rStatusLine,
                                          std::unique_ptr<CHeaderList> pExtraHeaders,
                                          CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual JxResult ReportFinalStatus(void* pOpaque, const CSipStatusLine& rStatusLine,
                                       std::unique_ptr<CHeaderList> pExtraHeaders,
                                       CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    virtual void SetIdParamUsage(ISipRefereeSvc::EIdParamUsage eUsage) = 0;

protected:
    ~ISipTransferSvc07() = default;
};

} // namespace JxTech
