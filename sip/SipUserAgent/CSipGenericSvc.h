#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipUserAgent/CSipClientSvc.h"
#include "SipUserAgent/ISipGenericSvc.h"

namespace JxTech
{

// See ISipGenericSvc. Each request has an owner of its own: CSipGenericReqCtxCoreSvc.
class CSipGenericSvc final : public CSipManagedSvc<CSipGenericSvc, ISipGenericSvc, ISipGenericMgr, CSipClientSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipGenericSvc;
    using CSipManagedSvc::CSipManagedSvc;

    using CSipClientSvc::SendRequest;
    JxResult SendRequest(const CString& rstrMethod, void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody,
                         CEComPtr<ISipClientTransaction>& rTransaction) override;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    CReqCtxCoreSvcPtr GetOwnerInstance(const CSipPacket& rPacket) override;

    ISipGenericMgr* GetManager() const { return m_pMgr; } // Null: none, or none any more.

private:
    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken& rtokMethod) override;
    void AbortRequestContext(ISipRequestContext& rReqCtx) override { rReqCtx.SetOwner(nullptr); }
};

} // namespace JxTech
