#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipUserAgent/CSipClientSvc.h"
#include "SipUserAgent/SipOwnedRequests.h"

namespace JxTech
{

// A service that owns requests, received ones and, with CSipClientSvc among its interfaces, its own:
//
//     class CSipUpdateSvc final : public CSipOwnerSvc<CSipUpdateSvc, ISipUpdateSvc, ISipUpdateMgr, CSipClientSvc>
//
// It takes no part in the requests of others. Left to the service: GetOwnerConfidenceLevel, OnPacketReceived,
// CallEvent, and SendResponse, which makes the response and hands it to SendAnswer.
template <typename TSvc, typename TSvcInterface, typename TMgr, typename... TInterfaces>
class CSipOwnerSvc : public CSipManagedSvc<TSvc, TSvcInterface, TMgr, TInterfaces...>
{
public:
    using CSipManagedSvc<TSvc, TSvcInterface, TMgr, TInterfaces...>::CSipManagedSvc;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }

    JxResult HandlePacket(const CSipPacket& rRequest) override
    {
        const JxResult res = ReceiveSipRequest(*MakeRequestContext(nullptr), GetSelf(), rRequest);
        if (JxFailed(res) && res != resFE_DUPLICATE)
        {
            JxTrace2(nullptr, g_stSipNode<TSvc>, "%s(%p)::HandlePacket-%s", TSvc::ms_clsid.m_pszName, this,
                     TSvc::ms_pszNO_SERVER_TRANSACTION);
        }
        return res;
    }
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override
    {
        return SendUpdatedSipPacket(rReqCtx, rPacket, GetTraceSource());
    }
    void OnPacketReadyToSend(ISipRequestContext&, CSipPacket& rPacket) override
    {
        if (rPacket.IsRequest())
        {
            UpdateSipContact(GetSelf(), rPacket);
        }
    }
    void OnRequestCancelled(ISipRequestContext&, const CSipPacket&) override {}
    void ClearEvent(ISipRequestContext&, void*) override {}

protected:
    static constexpr const char* ms_pszNO_SERVER_TRANSACTION = "Unable to create server transaction";

    IEComUnknown* GetSelf() { return static_cast<TSvcInterface*>(this); }
    SSipTraceSource GetTraceSource() const { return {g_stSipNode<TSvc>, TSvc::ms_clsid.m_pszName, this}; }

    CEComPtr<ISipRequestContext> MakeRequestContext(void* pOpaque)
    {
        return MakeSipRequestContext(GetSelf(), this, pOpaque);
    }
    JxResult SendAnswer(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, CSipPacket& rResponse)
    {
        return SendSipResponse(rReqCtx, rRequest, rResponse, GetTraceSource());
    }
};

} // namespace JxTech
