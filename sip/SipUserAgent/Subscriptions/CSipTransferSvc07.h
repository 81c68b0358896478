#pragma once

#include "SipUserAgent/Subscriptions/CSipRefereeSvc.h"
#include "SipUserAgent/Subscriptions/CSipReferrerSvc.h"
#include "SipUserAgent/Subscriptions/ISipTransferSvc07.h"

namespace JxTech
{

// See ISipTransferSvc07. It is the manager of both ends of a referral, and takes part in the requests whose answers
// begin or end a transfer.
class CSipTransferSvc07 final : public CSipManagedSvc<CSipTransferSvc07, ISipTransferSvc07, ISipTransferMgr07>,
                                private ISipRefereeMgr,
                                private ISipReferrerMgr
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipTransferSvc07;

    explicit CSipTransferSvc07(IEComUnknown* pOuterIEComUnknown);

    JxResult Transfer(void* pOpaque, const CNameAddr& rReferTo, std::unique_ptr<CHeaderList> pExtraHeaders,
                      std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Transfer(void* pOpaque, ISipUserAgentSvc* pReplaced, std::unique_ptr<CHeaderList> pExtraHeaders,
                      std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction,
                      bool bUseRemoteAddr) override;
    void ForgetTransfer() override { m_eTransferor = ETransferor::eIDLE; }
    JxResult ReportDeclinedStatus(void* pOpaque, ISipNotifierSvc::ETerminationReason eReason, uint32_t uRetryAfterSec,
                                  std::unique_ptr<CHeaderList> pExtraHeaders,
                                  CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult ReportTryingStatus(void* pOpaque, uint32_t uExpirationSec, std::unique_ptr<CHeaderList> pExtraHeaders,
                                CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult ReportUnavailableStatus(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                     CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult ReportProgressStatus(void* pOpaque, uint32_t uExpirationSec, const CSipStatusLine& rStatusLine,
                                  std::unique_ptr<CHeaderList> pExtraHeaders,
                                  CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult ReportFinalStatus(void* pOpaque, const CSipStatusLine& rStatusLine,
                               std::unique_ptr<CHeaderList> pExtraHeaders,
                               CEComPtr<ISipClientTransaction>& rTransaction) override;
    void SetIdParamUsage(ISipRefereeSvc::EIdParamUsage eUsage) override { m_referee.SetIdParameterUsage(eUsage); }

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection) override;
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;
    void OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList&) override {}
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rResponse) override;

private:
    enum class ETransferor
    {
        eIDLE,
        eAWAITING_REPORT,
        eEXPIRED // The report may still come, but nobody need wait for it to transfer again.
    };

    // This side is transferred.
    void EvReferred(ISipRefereeSvc& rSvc, ISipServerEventControl& rControl, uint64_t uReferId,
                    const CNameAddr& rReferTo, const CSipPacket& rRefer) override;
    void EvSubscriptionRefreshed(ISipRefereeSvc& rSvc, ISipServerEventControl& rControl, uint64_t uReferId,
                                 uint32_t uExpirationSec, const CSipPacket& rSubscribe) override;
    void EvUnsubscribed(ISipRefereeSvc& rSvc, ISipServerEventControl& rControl, uint64_t uReferId,
                        const CSipPacket& rSubscribe) override;
    void EvInvalidRequest(ISipRefereeSvc& rSvc, void* pOpaque, const CSipPacket& rRequest, JxResult resReason) override;
    void EvNotifyProgress(ISipRefereeSvc& rSvc, ISipClientEventControl& rControl, uint64_t uReferId,
                          const CSipPacket& rResponse) override;
    void EvNotifySuccess(ISipRefereeSvc& rSvc, ISipClientEventControl& rControl, uint64_t uReferId,
                         const CSipPacket& rResponse) override;
    void EvNotifyFailure(ISipRefereeSvc& rSvc, ISipClientEventControl& rControl, uint64_t uReferId,
                         const CSipPacket& rResponse) override;
    void EvExpired(ISipRefereeSvc& rSvc, uint64_t uReferId) override;

    // This side transfers.
    void EvReferRequestProgress(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                                const CSipPacket& rResponse) override;
    void EvReferRequestSuccess(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                               const CSipPacket& rResponse) override;
    void EvReferRequestFailure(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                               const CSipPacket& rResponse) override;
    void EvSubscribeProgress(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                             const CSipPacket& rResponse) override;
    void EvSubscribeSuccess(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                            const CSipPacket& rResponse) override;
    void EvIntervalTooSmall(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, uint32_t uMinimumSec,
                            unsigned uReferId, const CSipPacket& rResponse) override;
    void EvSubscribeFailure(ISipReferrerSvc& rSvc, ISipClientEventControl& rControl, unsigned uReferId,
                            const CSipPacket& rResponse) override;
    void EvReferStatus(ISipReferrerSvc& rSvc, ISipServerEventControl& rControl, unsigned uReferId,
                       ESubscriptionState eState, const CSipStatusLine& rStatusLine,
                       const CHeaderList* pFragmentHeaders, const CSipPacket& rNotify) override;
    void EvInvalidNotify(ISipReferrerSvc& rSvc, void* pOpaque, const CSipPacket& rNotify, JxResult resReason) override;
    void EvExpiring(ISipReferrerSvc&, unsigned) override {}
    void EvExpired(ISipReferrerSvc& rSvc, unsigned uReferId) override;

    using ReportEvent = void (ISipTransferMgr07::*)(ISipTransferSvc07&, ISipClientEventControl&, const CSipPacket&);
    void TellReport(ReportEvent pfnEvent, ISipClientEventControl& rControl, uint64_t uReferId,
                    const CSipPacket& rResponse);
    bool IsBeingTransferred() const { return m_bTransfereeActive || m_offerReqCtx; }

    JxResult CheckReport(const char* pszOperation) const;
    JxResult ReportProgress(ISipNotifierSvc::ESubscriptionState eState, uint32_t uExpirationSec,
                            const CSipStatusLine& rStatusLine, void* pOpaque,
                            std::unique_ptr<CHeaderList> pExtraHeaders, CEComPtr<ISipClientTransaction>& rTransaction);
    JxResult ReportEnd(ISipNotifierSvc::ETerminationReason eReason, uint32_t uRetryAfterSec,
                       const CSipStatusLine& rStatusLine, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                       CEComPtr<ISipClientTransaction>& rTransaction);

    CSipRefereeSvc m_referee{GetOuterIEComUnknown()};
    CSipReferrerSvc m_referrer{GetOuterIEComUnknown()};

    // The request contexts are held until the application has answered.
    ETransferor m_eTransferor = ETransferor::eIDLE;
    unsigned m_uSentReferId = 0;                      // Of the last REFER.
    CEComPtr<ISipRequestContext> m_finalStatusReqCtx; // The report that ends the transfer.
    bool m_bTransfereeActive = false;
    uint64_t m_uReceivedReferId = 0; // Of the last REFER that was offered.
    CEComPtr<ISipRequestContext> m_offerReqCtx;
};

} // namespace JxTech
