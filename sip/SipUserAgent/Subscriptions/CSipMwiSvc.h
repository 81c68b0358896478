#pragma once

#include "SipUserAgent/Subscriptions/CSipSubscriberSvc.h"
#include "SipUserAgent/Subscriptions/ISipMwiSvc.h"

namespace JxTech
{

// See ISipMwiSvc: a subscription to "message-summary".
class CSipMwiSvc final : public CSipManagedSvc<CSipMwiSvc, ISipMwiSvc, ISipMwiMgr>, private ISipSubscriberMgr
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipMwiSvc;

    explicit CSipMwiSvc(IEComUnknown* pOuterIEComUnknown);

    JxResult SetMinimumExpiration(uint32_t uThresholdSec, bool bAtMostHalf) override;
    JxResult Subscribe(uint32_t uExpirationSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                       CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Unsubscribe(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                         CEComPtr<ISipClientTransaction>& rTransaction) override;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override
    {
        return m_subscriber.GetOwnerConfidenceLevel(rPacket);
    }
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rPacket) override
    {
        return m_subscriber.GetOwnerInstance(rPacket);
    }
    JxResult ClearCoreSvc() override;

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

    void Refuse(ISipServerEventControl& rControl, const CSipPacket& rNotify, uint16_t uCode, const char* pszReason,
                JxResult resReason, std::unique_ptr<CHeaderList> pExtraHeaders = nullptr);

    CSipSubscriberSvc m_subscriber{GetOuterIEComUnknown()};
};

} // namespace JxTech
