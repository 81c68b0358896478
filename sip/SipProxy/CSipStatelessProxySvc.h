#pragma once

#include "SipProxy/CSipProxySvc.h"

namespace JxTech
{

class ISipStatelessProxyMgr;

inline constexpr SEComGuid CLSID_CSipStatelessProxySvc{"CSipStatelessProxySvc"};

class ISipStatelessProxySvc : public ISipProxySvc<ISipStatelessProxyMgr>
{
public:
    static constexpr SEComGuid ms_iid{"ISipStatelessProxySvc"};

    // The updated message of an event, as the manager has completed it. Nobody hears what becomes of it.
    virtual JxResult ForwardRequest(CSipPacket& rRequest) = 0;
    virtual JxResult ForwardResponse(CSipPacket& rResponse) = 0;

protected:
    ~ISipStatelessProxySvc() = default;
};

// Who keeps an updated message longer than the event adds a reference.
class ISipStatelessProxyMgr
{
public:
    virtual void EvRequestToForward(ISipStatelessProxySvc* pSvc, const CSipPacket& rReceived, CSipPacket& rUpdated) = 0;
    virtual void EvRequestForProxy(ISipStatelessProxySvc* pSvc, const CSipPacket& rReceived, CSipPacket& rUpdated) = 0;
    virtual void EvTooManyHops(ISipStatelessProxySvc* pSvc, const CSipPacket& rReceived) = 0;
    virtual void EvResponseToForward(ISipStatelessProxySvc* pSvc, const CSipPacket& rReceived,
                                     CSipPacket& rUpdated) = 0;

protected:
    ~ISipStatelessProxyMgr() = default;
};

// Passes on whatever reaches its context, without transactions: where a response goes stands in its Via.
class CSipStatelessProxySvc final
    : public CSipProxySvc<CSipStatelessProxySvc, ISipStatelessProxySvc, ISipStatelessProxyMgr>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipStatelessProxySvc;
    using CSipProxySvc::CSipProxySvc;

    JxResult ForwardRequest(CSipPacket& rRequest) override { return Forward(rRequest, "ForwardRequest"); }
    JxResult ForwardResponse(CSipPacket& rResponse) override { return Forward(rResponse, "ForwardResponse"); }

    JxResult HandlePacket(const CSipPacket& rPacket) override;
    void OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList&) override {
    } // A request that was not sent.
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override
    {
        return rReqCtx.SendPacketThroughTransport(rPacket);
    }

private:
    void HandleRequest(const CSipPacket& rRequest);
    void HandleResponse(const CSipPacket& rResponse);
    JxResult Forward(CSipPacket& rPacket, const char* pszOperation);
};

} // namespace JxTech
