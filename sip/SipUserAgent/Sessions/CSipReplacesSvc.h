#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipUserAgent/CSipAutomaticAnswererReqCtxSvc.h"
#include "SipUserAgent/Sessions/ISipReplacesSvc.h"

namespace JxTech
{

// See ISipReplacesSvc.
class CSipReplacesSvc final : public CSipManagedSvc<CSipReplacesSvc, ISipReplacesSvc, ISipReplacesMgr>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipReplacesSvc;
    using CSipManagedSvc::CSipManagedSvc;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rInvite) override;
    void ClearEvent(ISipRequestContext&, void*) override {}
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    SSipRefusal FindReplaced(const CSipPacket& rInvite, CEComPtr<ISipUserAgentSvc>& rReplaced) const;
};

} // namespace JxTech
