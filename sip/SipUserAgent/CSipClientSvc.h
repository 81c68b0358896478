#pragma once

#include "SipCore/ISipClientSvc.h"
#include "SipCore/ISipRequestContext.h"

namespace JxTech
{

// The part of a service that sends requests of its own: makes them from the state of the dialog. It joins a service as
// one of its interfaces: CSipOwnerSvc.h.
class CSipClientSvc : public ISipClientSvc
{
public:
    JxResult SendRequest(void* pOpaque, const CToken& rtokMethod, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                         CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                         ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod) override;
    void ReleaseServiceOpaque(void*) override {}

protected:
    ~CSipClientSvc() = default;

    // The request context of a new request, with its owner and its opaque value: MakeSipRequestContext. Null: it may
    // not be sent now.
    virtual CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken& rtokMethod) = 0;
    // The request could not be sent: no event follows.
    virtual void AbortRequestContext(ISipRequestContext& rReqCtx) = 0;

private:
    JxResult SendNewRequest(ISipRequestContext& rReqCtx, CSipPacket& rRequest, ISipForkedDialogGrouperMgr* pGrouperMgr,
                            const CToken* ptokCreatingMethod);
};

} // namespace JxTech
