#pragma once

#include "SipCore/CoreThread.h"
#include "SipUserAgent/CSipOwnerSvc.h"
#include "SipUserAgent/Subscriptions/ISipSubscriberSvc.h"
#include "SipUserAgent/Subscriptions/SipSubscriptions.h"

#include <optional>

namespace JxTech
{

// See ISipSubscriberSvc. A subscription that has ended stays, and serves again for the same event and id.
class CSipSubscriberSvc final
    : public CSipOwnerSvc<CSipSubscriberSvc, ISipSubscriberSvc, ISipSubscriberMgr, CSipClientSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipSubscriberSvc;
    using CSipOwnerSvc::CSipOwnerSvc;

    JxResult AddEventType(const CString& rstrEvent, uint32_t uDefaultExpirationSec) override;
    JxResult SetMinimumExpiration(const CString& rstrEvent, uint32_t uThresholdSec, bool bAtMostHalf) override;
    JxResult CreateSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                                bool bSendsSubscribe, std::unique_ptr<CGenParamList> pEventParams) override;
    JxResult AbortSubscription(const CString& rstrEvent, const CString& rstrId) override;
    JxResult Subscribe(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec, void* pOpaque,
                       std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                       std::unique_ptr<CGenParamList> pEventParams,
                       CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Fetch(const CString& rstrEvent, const CString& rstrId, void* pOpaque,
                   std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                   std::unique_ptr<CGenParamList> pEventParams, CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Refresh(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec, void* pOpaque,
                     std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                     std::unique_ptr<CGenParamList> pEventParams,
                     CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult Terminate(const CString& rstrEvent, const CString& rstrId, void* pOpaque,
                       std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                       CEComPtr<ISipClientTransaction>& rTransaction) override;

    // Whether Refresh and Terminate have something to work on.
    bool IsSubscribed(const CString& rstrEvent, const CString& rstrId) const;

    // A SUBSCRIBE, also one that is sent again.
    JxResult SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                         CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                         ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod) override;

    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rNotify, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;

private:
    struct SEventInfo
    {
        uint32_t m_uDefaultExpirationSec;
        uint64_t m_uExpiringThresholdMs = 0; // 0: EvExpiring never comes.
    };

    enum class EDialogState
    {
        eNOT_IN_DIALOG,
        eDIALOG_PENDING, // It holds the dialog, which the peer has not completed yet.
        eIN_DIALOG
    };

    // Active while its timer runs.
    struct SSubscription
    {
        SSubscription(CSipSubscriberSvc& rSvc, SSipSubscriptionName stName)
            : m_stName(std::move(stName)), m_timer([this, &rSvc] { rSvc.OnTimer(*this); })
        {
        }

        const SSipSubscriptionName m_stName;
        bool m_bSendsSubscribe = true;
        std::unique_ptr<CGenParamList> m_pEventParams;
        uint64_t m_uExpiringThresholdMs = 0;
        uint32_t m_uRequestedExpirationSec = 0; // The peer may grant less.
        EDialogState m_eDialogState = EDialogState::eNOT_IN_DIALOG;
        CEComPtr<ISipRequestContext> m_reqCtx; // Of a SUBSCRIBE. Null: none is under way.
        bool m_bNotifyAccepted = false;
        bool m_bWaitingFinalNotify = false; // It was given up; the peer tells the state once more.
        bool m_bExpiringPhase = false;      // The timer runs for the warning.
        uint64_t m_uExpirationTimeMs = 0;
        CCoreTimer m_timer;
    };

    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken&) override
    {
        return MakeRequestContext(pOpaque);
    }
    void AbortRequestContext(ISipRequestContext& rReqCtx) override { rReqCtx.SetOwner(nullptr); }

    // For Refresh and Terminate.
    JxResult FindActive(const char* pszOperation, const CString& rstrEvent, const CString& rstrId,
                        SSubscription*& rpSubscription) const;
    JxResult CheckReadyToSend(const char* pszOperation);

    JxResult AddSubscription(const CString& rstrEvent, const CString& rstrId, uint32_t uExpirationSec,
                             bool bSendsSubscribe, std::unique_ptr<CGenParamList> pEventParams,
                             SSubscription*& rpSubscription);
    void Activate(SSubscription& rstSubscription, uint32_t uExpirationSec);
    void ResetExpiration(SSubscription& rstSubscription, uint64_t uDelayMs);
    void LeaveDialog(SSubscription& rstSubscription);
    void CompleteDialog(SSubscription& rstSubscription, const CSipPacket& rReceived);
    void OnTimer(SSubscription& rstSubscription);

    // Without an expiration the peer chooses one.
    JxResult SendSubscribe(SSubscription& rstSubscription, std::optional<uint32_t> uExpirationSec, void* pOpaque,
                           std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                           CEComPtr<ISipClientTransaction>& rTransaction);
    void EndRequest(SSubscription& rstSubscription);
    void OnResponse(ISipClientEventControl& rControl, SSubscription& rstSubscription, const CSipPacket& rResponse);
    void OnSuccess(SSubscription& rstSubscription, const CSipPacket& rResponse);
    static bool RaiseExpiration(ISipClientEventControl& rControl, const SSubscription& rstSubscription,
                                const CSipPacket& rResponse, uint32_t& ruMinimumSec);
    void OnNotify(ISipServerEventControl& rControl, const CSipPacket& rNotify);
    void OnNotifyAnswered(SSubscription& rstSubscription, const CSipPacket& rNotify, ESipStatusClass eClass);

    SSipSubscriptions<SEventInfo, SSubscription> m_subscriptions;
    bool m_bHalfExpirationThreshold = false;
};

} // namespace JxTech
