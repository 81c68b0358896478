#pragma once

#include "SipCore/ISipReqCtxCoreSvc.h"

namespace JxTech
{

// The base of the parts: a part writes the operations that are called on it where it stands.
//
// Each of the others fails and says that it should never have been called. Only OnPacketReadyToSend may be left out.
class CSipReqCtxCoreSvc : public ISipReqCtxCoreSvc
{
public:
    JxResult HandlePacket(const CSipPacket& rPacket) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    void ClearEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent) override;
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    void OnPacketReadyToSend(ISipRequestContext&, CSipPacket&) override {}
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    void OnRequestCancelled(ISipRequestContext& rReqCtx, const CSipPacket& rCancel) override;

protected:
    ~CSipReqCtxCoreSvc() = default;

private:
    JxResult RefuseCall(const char* pszOperation);
};

} // namespace JxTech
