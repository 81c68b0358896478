#pragma once

#include "SipUserAgent/CSipGenericSvc.h"

namespace JxTech
{

// The owner of one request of the generic service, sent or received.
//
// It contains the request context: who has one has the other, and an answer through it can make a dialog.
class CSipGenericReqCtxCoreSvc final : public CEComDelegatingUnknown,
                                       public ISipDialogServerEventCtrl,
                                       public CSipReqCtxCoreSvc
{
public:
    static constexpr SEComGuid ms_clsid{"CSipGenericReqCtxCoreSvc"};

    // It lives until the request has its end.
    static CEComPtr<CSipGenericReqCtxCoreSvc> Create(CSipGenericSvc& rSvc, void* pOpaque);
    CEComPtr<ISipRequestContext> GetRequestContext();

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    void UninitializeInstance(bool* pbDeleteThis) override;

    JxResult SendDialogEstablishingResponse(uint16_t uStatusCode, const char* pszReason,
                                            std::unique_ptr<CHeaderList> pExtraHeaders,
                                            std::unique_ptr<CSipMessageBody> pBody) override;

    JxResult HandlePacket(const CSipPacket& rPacket) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    void ClearEvent(ISipRequestContext&, void*) override {}
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    void OnPacketReadyToSend(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    void OnRequestCancelled(ISipRequestContext&, const CSipPacket&) override {}
    unsigned AddRcsRef() override { return AddIfRef(); }
    unsigned ReleaseRcsRef() override { return ReleaseIfRef(); }

private:
    explicit CSipGenericReqCtxCoreSvc(CSipGenericSvc& rSvc)
        : CEComDelegatingUnknown(nullptr), m_svc(CEComPtr<CSipGenericSvc>::Share(&rSvc))
    {
    }

    IEComUnknown* GetSvc() const { return static_cast<ISipGenericSvc*>(m_svc.Get()); }
    JxResult EstablishDialog(const CSipPacket& rResponse);

    const CEComPtr<CSipGenericSvc> m_svc;
    CEComPtr<IEComUnknown> m_reqCtx; // The private side of the part.
    bool m_bEstablishes = false;     // The response that is being sent makes a dialog.
};

} // namespace JxTech
