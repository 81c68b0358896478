#pragma once

#include "SipUserAgent/Subscriptions/CSipSubscriberSvc.h"
#include "SipUserAgent/Subscriptions/ISipReferrerSvc.h"

namespace JxTech
{

// See ISipReferrerSvc.
//
// Each REFER makes a subscription to the event "refer". Its id is the REFER's CSeq number, but the peer may leave that
// out for the first one: until a NOTIFY settles it, a REFER has both subscriptions.
class CSipReferrerSvc final : public CSipOwnerSvc<CSipReferrerSvc, ISipReferrerSvc, ISipReferrerMgr, CSipClientSvc>,
                              private ISipSubscriberMgr
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipReferrerSvc;

    explicit CSipReferrerSvc(IEComUnknown* pOuterIEComUnknown);

    JxResult SetMinimumExpiration(uint32_t uThresholdSec, bool bAtMostHalf) override;
    JxResult Refer(const CNameAddr& rReferTo, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                   std::unique_ptr<CSipMessageBody> pBody, unsigned& ruReferId,
                   CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Refresh(unsigned uReferId, uint32_t uExpirationSec, void* pOpaque,
                     std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                     CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Terminate(unsigned uReferId, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                       std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) override;

    // A REFER, also one that is sent again. The service's value is its number.
    JxResult SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                         CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                         ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod) override;

    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override
    {
        return m_subscriber.GetOwnerConfidenceLevel(rPacket);
    }
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rPacket) override
    {
        return m_subscriber.GetOwnerInstance(rPacket);
    }
    JxResult ClearCoreSvc() override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;

private:
    void EvProgress(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                    const CString& rstrId, const CSipPacket& rResponse) override;
    void EvSuccess(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                   const CString& rstrId, const CSipPacket& rResponse) override;
    void EvIntervalTooSmall(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, uint32_t uMinimumSec,
                            const CString& rstrEvent, const CString& rstrId, const CSipPacket& rResponse) override;
    void EvFailure(ISipSubscriberSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                   const CString& rstrId, const CSipPacket& rResponse) override;
    void EvNotified(ISipSubscriberSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                    const CString& rstrId, const CSipPacket& rNotify) override;
    void EvTerminated(ISipSubscriberSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                      const CString& rstrId, const CSipPacket& rNotify) override;
    void EvInvalidNotify(ISipSubscriberSvc& rSvc, void* pOpaque, const CSipPacket& rNotify,
                         JxResult resReason) override;
    void EvExpiring(ISipSubscriberSvc& rSvc, const CString& rstrEvent, const CString& rstrId) override;
    void EvExpired(ISipSubscriberSvc& rSvc, const CString& rstrEvent, const CString& rstrId) override;

    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken& rtokMethod) override;
    void AbortRequestContext(ISipRequestContext&) override { EndRequest(); }
    void EndRequest();
    void EndSubscriptions(unsigned uReferId);
    void SettleSubscription(unsigned uReferId, const CString& rstrId);

    // The number of REFERs: of none.
    unsigned FindRefer(const CString& rstrId) const;
    bool IsKnown(const char* pszOperation, unsigned uReferId) const;

    CSipSubscriberSvc m_subscriber{GetOuterIEComUnknown()};
    std::vector<CString> m_vecstrIds;           // Of the REFERs' subscriptions.
    std::optional<unsigned> m_uReferWithoutId;  // That also has the subscription without id.
    CEComPtr<ISipRequestContext> m_referReqCtx; // Null: no REFER is under way.
    unsigned m_uCurrentReferId = 0;
};

} // namespace JxTech
