#pragma once

#include "SipCore/CoreThread.h"
#include "SipUserAgent/CSipOwnerSvc.h"
#include "SipUserAgent/Subscriptions/ISipNotifierSvc.h"
#include "SipUserAgent/Subscriptions/SipSubscriptions.h"

namespace JxTech
{

// See ISipNotifierSvc. A subscription that has ended stays: it can still send its last NOTIFY, and is not made anew.
class CSipNotifierSvc final : public CSipOwnerSvc<CSipNotifierSvc, ISipNotifierSvc, ISipNotifierMgr, CSipClientSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipNotifierSvc;
    using CSipOwnerSvc::CSipOwnerSvc;

    // Leaves subscriptions to events that were not added to other services, in place of refusing them.
    static void SetIgnoreUnknownEvents(bool bIgnore) { ms_bIgnoreUnknownEvents = bIgnore; }

    JxResult AddEvent(const CString& rstrEvent, uint32_t uDefaultExpirationSec) override;
    JxResult SetMinimumExpiration(const CString& rstrEvent, uint32_t uMinimumSec) override;
    JxResult CreateSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                ESubscriptionType eType) override;
    JxResult ExtendImplicitSubscription(const CString& rstrEvent, const CString& rstrId,
                                        uint32_t uExpirationSec) override;
    JxResult Notify(const CString& rstrEvent, const CString& rstrId, ESubscriptionState eState, uint32_t uExpirationSec,
                    void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                    std::unique_ptr<CGenParamList> pEventParams,
                    CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Terminate(const CString& rstrEvent, const CString& rstrId, ETerminationReason eReason,
                       uint32_t uRetryAfterSec, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                       std::unique_ptr<CSipMessageBody> pBody, std::unique_ptr<CGenParamList> pEventParams,
                       CEComPtr<ISipClientTransaction>& rTransaction) override;
    std::vector<std::pair<CString, CString>> GetSubscriptions() const override;

    // A NOTIFY, also one that is sent again.
    JxResult SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                         CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                         ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod) override;

    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rSubscribe, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;

private:
    struct SEventInfo
    {
        uint32_t m_uDefaultExpirationSec;
        uint32_t m_uMinimumExpirationSec = 0;
    };

    struct SSubscription
    {
        SSubscription(CSipNotifierSvc& rSvc, SSipSubscriptionName stName, ESubscriptionType eType)
            : m_stName(std::move(stName)), m_eType(eType), m_timer([this, &rSvc] { rSvc.OnTimer(*this); })
        {
        }

        const SSipSubscriptionName m_stName;
        const ESubscriptionType m_eType;
        uint64_t m_uExpirationTimeMs = 0; // 0: it has ended.
        CCoreTimer m_timer;
        CEComPtr<ISipRequestContext> m_reqCtx; // Of a NOTIFY. Null: none is under way.
        uint32_t m_uAnnouncedSec = 0;          // What that one says; 0: that this is the end.
        bool m_bUsageEstablished = false;      // It holds the dialog.
    };

    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken&) override
    {
        return MakeRequestContext(pOpaque);
    }
    void AbortRequestContext(ISipRequestContext& rReqCtx) override { rReqCtx.SetOwner(nullptr); }

    // As it is, with a trace when there is none.
    SSubscription* GetSubscription(const char* pszOperation, const CString& rstrEvent, const CString& rstrId) const;

    JxResult AddSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                             ESubscriptionType eType, SSubscription*& rpSubscription);
    void SetExpiration(SSubscription& rstSubscription, uint32_t uExpirationSec); // 0 ends it.
    static uint32_t GetRemainingSec(const SSubscription& rstSubscription);
    void OnTimer(SSubscription& rstSubscription);

    JxResult SendNotify(const SSubscription& rstSubscription, std::unique_ptr<CSipHeader> pState, void* pOpaque,
                        std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                        std::unique_ptr<CGenParamList> pEventParams, CEComPtr<ISipClientTransaction>& rTransaction);
    void EndRequest(SSubscription& rstSubscription, ESipStatusClass eClass);
    void OnResponse(ISipClientEventControl& rControl, const SSubscription& rstSubscription,
                    const CSipPacket& rResponse);
    void OnSubscribe(ISipServerEventControl& rControl, const CSipPacket& rSubscribe);
    void OnSubscribeAccepted(const CSipPacket& rSubscribe, const CSipPacket& rResponse, uint32_t uExpirationSec);
    std::unique_ptr<CHeaderList> MakeAllowEvents() const;

    static inline bool ms_bIgnoreUnknownEvents = false;

    SSipSubscriptions<SEventInfo, SSubscription> m_subscriptions;
};

} // namespace JxTech
