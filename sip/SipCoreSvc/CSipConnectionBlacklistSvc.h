#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCoreSvc/CServerLocator.h"

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipConnectionBlacklistSvc{"CSipConnectionBlacklistSvc"};

class ISipConnectionBlacklistSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipConnectionBlacklistSvc"};

protected:
    ~ISipConnectionBlacklistSvc() = default;
};

// Keeps the packets of a context away from destinations that failed lately, and tells the blacklist how they fare.
//
// It stands behind the service that locates the servers. With CSipServerLocationSvc such a destination is tried only
// when there is no other one; with CSipTargetReuseSvc it is not tried at all.
class CSipConnectionBlacklistSvc final : public CSipSharedConnectionSvc<ISipConnectionBlacklistSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipConnectionBlacklistSvc;
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    JxResult InitializeInstance() override;

    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    void OnSendSuccess(ISipRequestContext& rReqCtx, const CSipPacket& rPacket) override;
    JxResult OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, JxResult resReason,
                           ERetryState& reRetryState) override;

private:
    static void LocationListFilter(CServerLocator::CTargets& rlststTargets);

    bool m_bFilterByLocation = true; // Else packet by packet.
    CServerLocator::CTargetListModifier m_previousListFilter;
};

} // namespace JxTech
