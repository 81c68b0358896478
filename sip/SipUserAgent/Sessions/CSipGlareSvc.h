/*
 * Declares the service that sees the requests of both directions and the received responses, and
 * keeps one timer and one flag for the retry after a 491.
 */
#pragma once

#include "SipCore/CSipManagedSvc.h"
#include "SipCore/CoreThread.h"
#include "SipUserAgent/Sessions/ISipGlareSvc.h"

#include <optional>

namespace JxTech
{

// See ISipGlareSvc.
class CSipGlareSvc final : public CSipManagedSvc<CSipGlareSvc, ISipGlareSvc, ISipGlareMgr>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipGlareSvc;
    using CSipManagedSvc::CSipManagedSvc;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override
    {
        // Without a manager it joins no request context, as nobody could be told when to retry.
        return CReqCtxCoreSvcPtr(m_pMgr == nullptr ? nullptr : this);
    }
    JxResult ClearCoreSvc() override;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    void OnRequest(const CSipPacket& rRequest);
    void OnWaited();

    std::optional<bool> m_bCallIdOwner; // Who has sent the first request, as the first received packet tells.
    // Cleared when a 491 starts the timer, set by each later request other than ACK, sent or
    // received.
    bool m_bInterrupted = false;
    CCoreTimer m_timer{[this] { OnWaited(); }};
};

} // namespace JxTech
