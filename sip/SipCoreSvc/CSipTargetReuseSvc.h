#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipCoreSvc/CServerLocator.h"

#include <optional>

namespace JxTech
{

class ISipTargetReuseMgr;

inline constexpr SEComGuid CLSID_CSipTargetReuseSvc{"CSipTargetReuseSvc"};

// The targets of a context, in the order in which they are tried. Those who ask for what is not there get resFE_FAIL.
class ISipTargetReuseSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipTargetReuseSvc"};

    using SResolvedTarget = CServerLocator::STarget;
    using CResolvedTargets = std::vector<SResolvedTarget>;

    virtual JxResult GetNextHopUri(CSipUri& rUri) = 0;
    virtual JxResult GetResolvedTargets(CResolvedTargets& rvecstTargets) = 0;
    virtual JxResult SetResolvedTargets(CResolvedTargets vecstTargets) = 0; // Of the present next hop.

    // To which the requests go.
    virtual JxResult GetCurrentTarget(ESipTransport& reTransport, CSocketAddr& rAddress) = 0;
    virtual JxResult GetCurrentTargetIndex(unsigned& ruIndex) = 0;
    virtual JxResult SetCurrentTargetIndex(unsigned uIndex) = 0;
    virtual JxResult ResetCurrentTargetIndex() = 0; // To the first one.
    // Whether it would be tried before the current one.
    virtual bool IsHigherPriorityTarget(ESipTransport eTransport, const CSocketAddr& rAddress) = 0;
    virtual bool IsHigherPriorityTargetIndex(unsigned uIndex) = 0;

    virtual void SetManager(ISipTargetReuseMgr* pMgr) = 0; // May be null.
    // As in ISipServerLocationSvc.
    virtual void SetTransports(unsigned uTransports) = 0;
    virtual JxResult SetTargetListModifier(CServerLocator::CTargetListModifier modifier,
                                           CServerLocator::CTargetListModifier& rPrevious) = 0;

protected:
    ~ISipTargetReuseSvc() = default;
};

class ISipTargetReuseMgr
{
public:
    virtual void EvNextHopUriChanged(ISipTargetReuseSvc& rSvc, const CSipUri& rNextHopUri) = 0;
    // The former current target, or null.
    virtual void EvTargetsResolved(ISipTargetReuseSvc& rSvc, const CSipUri& rNextHopUri,
                                   const ISipTargetReuseSvc::CResolvedTargets& rvecstTargets,
                                   const ISipTargetReuseSvc::SResolvedTarget* pstCurrent) = 0;
    virtual void EvCurrentTargetSelected(ISipTargetReuseSvc& rSvc, ESipTransport eTransport,
                                         const CSocketAddr& rAddress) = 0;
    virtual void EvCurrentTargetFailed(ISipTargetReuseSvc& rSvc, ESipTransport eTransport, const CSocketAddr& rAddress,
                                       JxResult resReason) = 0;

protected:
    ~ISipTargetReuseMgr() = default;
};

// Sends all requests of a context to one server, as long as that one works: in place of CSipServerLocationSvc.
class CSipTargetReuseSvc final : public CSipSharedConnectionSvc<ISipTargetReuseSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipTargetReuseSvc;
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    JxResult GetNextHopUri(CSipUri& rUri) override;
    JxResult GetResolvedTargets(CResolvedTargets& rvecstTargets) override;
    JxResult SetResolvedTargets(CResolvedTargets vecstTargets) override;
    JxResult GetCurrentTarget(ESipTransport& reTransport, CSocketAddr& rAddress) override;
    JxResult GetCurrentTargetIndex(unsigned& ruIndex) override;
    JxResult SetCurrentTargetIndex(unsigned uIndex) override;
    JxResult ResetCurrentTargetIndex() override { return SetCurrentTargetIndex(0); }
    bool IsHigherPriorityTarget(ESipTransport eTransport, const CSocketAddr& rAddress) override;
    bool IsHigherPriorityTargetIndex(unsigned uIndex) override;
    void SetManager(ISipTargetReuseMgr* pMgr) override { m_pMgr = pMgr; }
    void SetTransports(unsigned uTransports) override { m_uTransports = uTransports; }
    JxResult SetTargetListModifier(CServerLocator::CTargetListModifier modifier,
                                   CServerLocator::CTargetListModifier& rPrevious) override;

    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    JxResult OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, JxResult resReason,
                           ERetryState& reRetryState) override;
    void ReleaseRcsConnectionSvc(ISipRequestContext& rReqCtx) override;

private:
    size_t Find(const SResolvedTarget& rstTarget) const; // The number of targets: it is none of them.
    JxResult OnLocated(CSipPacket& rRequest, CServerLocator::CTargets lststTargets);
    void Select(size_t uIndex);
    JxResult GoToCurrentTarget(CSipPacket& rRequest);

    ISipTargetReuseMgr* m_pMgr = nullptr;
    unsigned m_uTransports = 0;
    CServerLocator::CTargetListModifier m_modifier;
    std::optional<CSipUri> m_nextHopUri;
    CResolvedTargets m_vecstTargets; // Of the next hop.
    std::optional<SResolvedTarget> m_current;
    std::vector<const ISipRequestContext*> m_vecpRetrying; // Those that go to the next target now.
    bool m_bSizeLimitUsed = false;
};

} // namespace JxTech
