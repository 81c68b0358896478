#pragma once

#include "SipUserAgent/CSipAutomaticAnswererReqCtxSvc.h"
#include "SipUserAgent/CSipOwnerSvc.h"
#include "SipUserAgent/Sessions/ISipUpdateSvc.h"

namespace JxTech
{

// See ISipUpdateSvc.
class CSipUpdateSvc final : public CSipOwnerSvc<CSipUpdateSvc, ISipUpdateSvc, ISipUpdateMgr, CSipClientSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipUpdateSvc;
    static constexpr const char* ms_pszNO_SERVER_TRANSACTION = "Error when trying to create the transaction.";
    using CSipOwnerSvc::CSipOwnerSvc;

    JxResult Update(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                    CEComPtr<ISipClientTransaction>& rTransaction) override;

    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rRequest) override;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rUpdate, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;

private:
    enum class EPending
    {
        eNONE,
        eSENT,
        eRECEIVED
    };

    SSipRefusal FindRefusal(const CSipPacket& rUpdate) const;
    void TakeTarget(const CSipPacket& r2xx);
    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken& rtokMethod) override;
    void AbortRequestContext(ISipRequestContext& rReqCtx) override;

    EPending m_ePending = EPending::eNONE;
};

} // namespace JxTech
