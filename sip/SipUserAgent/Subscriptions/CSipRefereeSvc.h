#pragma once

#include "SipUserAgent/Subscriptions/CSipNotifierSvc.h"
#include "SipUserAgent/Subscriptions/ISipRefereeSvc.h"

#include <optional>

namespace JxTech
{

// See ISipRefereeSvc. Each accepted REFER makes a subscription to the event "refer", whose id is the REFER's number.
class CSipRefereeSvc final : public CSipOwnerSvc<CSipRefereeSvc, ISipRefereeSvc, ISipRefereeMgr>,
                             private ISipNotifierMgr
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipRefereeSvc;

    explicit CSipRefereeSvc(IEComUnknown* pOuterIEComUnknown);

    JxResult SendReferralStatus(uint64_t uReferId, ISipNotifierSvc::ESubscriptionState eState, uint32_t uExpirationSec,
                                const CSipStatusLine& rStatusLine, const CHeaderList* pFragmentHeaders, void* pOpaque,
                                std::unique_ptr<CHeaderList> pExtraHeaders,
                                CEComPtr<ISipClientTransaction>& rTransaction) override;
    JxResult SendFinalReferralStatus(uint64_t uReferId, ISipNotifierSvc::ETerminationReason eReason,
                                     uint32_t uRetryAfterSec, const CSipStatusLine& rStatusLine,
                                     const CHeaderList* pFragmentHeaders, void* pOpaque,
                                     std::unique_ptr<CHeaderList> pExtraHeaders,
                                     CEComPtr<ISipClientTransaction>& rTransaction) override;
    void SetIdParameterUsage(EIdParamUsage eUsage) override { m_eIdParamUsage = eUsage; }

    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRefer, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;

private:
    // A REFER that was not refused.
    struct SRefer
    {
        uint64_t m_uId;
        bool m_bFinalStatusSent = false; // Its answer ends the use of the dialog.
    };

    void EvSubscribed(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                      const CString& rstrId, uint32_t uExpirationSec, const CSipPacket& rSubscribe) override;
    void EvFetched(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                   const CString& rstrId, const CSipPacket& rSubscribe) override;
    void EvRefreshed(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                     const CString& rstrId, uint32_t uExpirationSec, const CSipPacket& rSubscribe) override;
    void EvUnsubscribed(ISipNotifierSvc& rSvc, ISipServerEventControl& rControl, const CString& rstrEvent,
                        const CString& rstrId, const CSipPacket& rSubscribe) override;
    void EvInvalidSubscribe(ISipNotifierSvc& rSvc, void* pOpaque, const CSipPacket& rSubscribe,
                            JxResult resReason) override;
    void EvNotifyProgress(ISipNotifierSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                          const CString& rstrId, const CSipPacket& rResponse) override;
    void EvNotifySuccess(ISipNotifierSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                         const CString& rstrId, const CSipPacket& rResponse) override;
    void EvNotifyFailure(ISipNotifierSvc& rSvc, ISipClientEventControl& rControl, const CString& rstrEvent,
                         const CString& rstrId, const CSipPacket& rResponse) override;
    void EvExpired(ISipNotifierSvc& rSvc, const CString& rstrEvent, const CString& rstrId) override;

    SRefer* FindRefer(uint64_t uReferId);
    uint64_t GetReferId(const CString& rstrId) const;
    CString GetSubscriptionId(uint64_t uReferId) const;
    void OnAccepted(const CSipPacket& rRefer, const CSipPacket& rResponse);

    CSipNotifierSvc m_notifier{GetOuterIEComUnknown()};
    EIdParamUsage m_eIdParamUsage = eID_PARAM_ALWAYS_PRESENT;
    std::optional<uint64_t> m_uReferWithoutId; // Whose subscription has no id.
    std::vector<SRefer> m_vecstRefers;
};

} // namespace JxTech
